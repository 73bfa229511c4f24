/*
 * Builds small BRIG programs through Brigantine and checks both what lands in the container and
 * which error is reported. The usual path is Program, which opens a program with its version, then
 * startKernel, which opens a body, and then the calls under test, whose results are views that
 * read the container back. Errors go to QuietBrigantine, so a test can look at the failed call's
 * result and at the message afterwards. Order matters because of the scopes: global names need
 * startProgram, while labels and instructions need a kernel or function.
 */
#include "hsail_asm/builder.h"

#include <gtest/gtest.h>

#include <functional>

using namespace HSAIL_ASM;

namespace {

// Remembers the last error and lets the operation go on.
class QuietBrigantine : public Brigantine {
 public:
  using Brigantine::Brigantine;
  // Returning instead of throwing lets the failing call come back with a result that tests can
  // check next to the message. Nothing resets the two fields, so an empty lastError means that no
  // error has occurred since construction.
  void handleError(const SyntaxError& error) override {
    lastError = error.what();
    where = error.where();
  }
  std::string lastError;
  // Has line -1 after an error for which no position was known.
  SourceInfo where;
};

struct Program {
  BrigContainer container;
  // Must stay below the container: members are constructed in this order, and the builder needs a
  // finished container.
  QuietBrigantine brig{container};

  // The model given to version decides how wide addresses are. startProgram comes first, as it
  // opens the global scope.
  explicit Program(BrigMachineModel model = BRIG_MACHINE_LARGE) {
    brig.startProgram();
    brig.version(0, 95, model, BRIG_PROFILE_FULL);
  }
  // Leaves the body open, so a test can add to it at once and calls endBody only where that
  // matters.
  DirectiveKernel startKernel() {
    const auto kernel = brig.declKernel("&kernel");
    brig.startBody();
    return kernel;
  }
};

}  // namespace

TEST(Builder, DeclaresAndDefinesAFunction) {
  Program program;
  Brigantine& brig = program.brig;
  const auto declared = brig.declFunc("&f");
  EXPECT_TRUE(declared.modifier().isDeclaration());

  // A second declaration of the name is no duplicate. It adds a directive that becomes the
  // definition, while the name keeps leading to the first one, as the findSymbol check further
  // down shows.
  const auto function = brig.declFunc("&f");
  for (const char* name : {"%out0", "%out1"})
    brig.addOutputParameter(brig.addVariable(name, BRIG_SEGMENT_ARG, BRIG_TYPE_U32));
  // The section's size is the offset at which the next directive will start, so this is where %in0
  // goes.
  const uint32_t firstInArg = program.container.directives().size();
  for (const char* name : {"%in0", "%in1", "%in2"})
    brig.addInputParameter(brig.addVariable(name, BRIG_SEGMENT_ARG, BRIG_TYPE_U32));
  // Parameters can't be found by name until startBody has opened the function's scope.
  EXPECT_FALSE(brig.findSymbol("%in0"));
  const uint32_t bodyStart = program.container.directives().size();
  ASSERT_TRUE(brig.startBody());
  for (const char* name : {"%out0", "%out1", "%in0", "%in1", "%in2"})
    EXPECT_EQ(DirectiveVariable(brig.findSymbol(name)).name(), name);
  brig.addInst<InstBasic>(BRIG_OPCODE_RET, BRIG_TYPE_NONE);
  brig.addLabel("@end");
  ASSERT_TRUE(brig.endBody());

  // Defining the function clears its own declaration flag, but not that of its parameters.
  EXPECT_FALSE(function.modifier().isDeclaration());
  EXPECT_EQ(function.outArgCount(), 2);
  EXPECT_EQ(function.inArgCount(), 3);
  EXPECT_EQ(function.firstInArgRef(), firstInArg);
  EXPECT_TRUE(function.firstInArg<DirectiveVariable>().modifier().isDeclaration());
  EXPECT_EQ(function.firstScopedDirectiveRef(), bodyStart);
  // The label belongs to the body, so the next top-level directive would start behind it, at the
  // section's end.
  EXPECT_EQ(function.nextTopLevelDirectiveRef(), program.container.directives().size());
  // Offsets begin at 4, so this is the ret. The instruction that endBody appends follows at 4 plus
  // the size of an InstBasic.
  EXPECT_EQ(function.code(), 4u);
  EXPECT_EQ(function.instCount(), 2u);  // with the end of the code block
  EXPECT_EQ(program.container.insts().at(4 + InstBasic::kSize).opcode(), BRIG_OPCODE_CODEBLOCKEND);
  EXPECT_EQ(brig.findSymbol("&f"), declared);
  EXPECT_FALSE(brig.inBody());
  EXPECT_EQ(program.brig.lastError, "");
  brig.endProgram();
  EXPECT_FALSE(brig.findSymbol("&f"));
}

TEST(Builder, LabelsBindEarlierAndLaterReferences) {
  Program program;
  Brigantine& brig = program.brig;
  program.startKernel();
  const SourceInfo where{7, 3};
  // The label doesn't exist yet: the reference holds offset 0 until addLabel fills it in.
  const auto early = brig.createLabelRef("@l", &where);
  const auto list = brig.createLabelTargets("%targets");
  EXPECT_TRUE(brig.appendLabelRef(list, "@l", &where));
  EXPECT_TRUE(brig.appendLabelRef(list, "@m"));
  EXPECT_EQ(early.labelRef(), 0u);
  EXPECT_EQ(list.labels().ref(0), 0u);

  // endBody refuses while a label is missing, reports the position of a reference to it and
  // appends no instruction, so the code section keeps its initial 4 bytes. The body stays open,
  // which is why labels can still be added below.
  EXPECT_FALSE(brig.endBody());
  EXPECT_EQ(program.brig.lastError, "label doesn't exist");
  EXPECT_EQ(program.brig.where.line, 7);
  EXPECT_EQ(program.container.insts().size(), 4u);

  const auto l = brig.addLabel("@l");
  // Only @m is missing now, and its reference was made without a position.
  EXPECT_FALSE(brig.endBody());
  EXPECT_EQ(program.brig.where.line, -1);
  const auto m = brig.addLabel("@m");
  EXPECT_EQ(early.label(), l);
  // A reference made after its label is bound at once.
  EXPECT_EQ(brig.createLabelRef("@l").label(), l);
  ASSERT_EQ(list.labels().size(), 2u);
  EXPECT_EQ(list.labels()[0], l);
  EXPECT_EQ(list.labels()[1], m);
  EXPECT_TRUE(brig.endBody());
}

TEST(Builder, ListsEndBeforeTheirItemIsFull) {
  Program program;
  Brigantine& brig = program.brig;
  program.startKernel();
  brig.addLabel("@l");
  const auto labels = brig.createLabelInit();
  // An entry is a 4-byte offset, so 16379 of them take 65516 bytes, and the fixed fields in front
  // use up what is left below the limit of the item's 16-bit size. The refused append ends the
  // loop before count rises, so count equals the entries accepted. The bound of 20000 ends the
  // loop should appending never fail.
  unsigned count = 0;
  while (brig.appendLabelRef(labels, "@l")) ASSERT_LT(++count, 20000u);
  EXPECT_EQ(count, 16379u);
  EXPECT_EQ(labels.labelCount(), 16379);
  EXPECT_EQ(program.brig.lastError, "LabelList is full");

  const auto arguments = brig.createArgList();
  // Goes to the directives, so the argument list is still the last operand and can grow.
  const auto argument = brig.addVariable("%a", BRIG_SEGMENT_PRIVATE, BRIG_TYPE_U32);
  for (count = 0; brig.appendElement(arguments, argument);) ASSERT_LT(++count, 20000u);
  EXPECT_EQ(count, 16380u);
  EXPECT_EQ(arguments.elements()[16379], argument);
  EXPECT_TRUE(program.container.directives().isWellFormed());
  EXPECT_TRUE(program.container.operands().isWellFormed());
}

TEST(Builder, SymbolsLiveInTheScopeOfTheirNameAndSegment) {
  Program program;
  Brigantine& brig = program.brig;
  const auto global = brig.addVariable("&x", BRIG_SEGMENT_ARG, BRIG_TYPE_U32);
  // The same name in another segment is a separate symbol, not a duplicate; the empty lastError
  // below confirms it.
  const auto second = brig.addVariable("&x", BRIG_SEGMENT_GLOBAL, BRIG_TYPE_U32);
  EXPECT_NE(global, second);
  program.startKernel();
  const auto outer = brig.addArrayVariable("%x", 8, BRIG_SEGMENT_PRIVATE, BRIG_TYPE_U8);
  EXPECT_EQ(outer.dim(), 8u);
  EXPECT_TRUE(outer.modifier().isArray());
  brig.startArgScope();
  // Hides the outer %x until endArgScope, for findSymbol and createRef alike.
  const auto inner = brig.addVariable("%x", BRIG_SEGMENT_ARG, BRIG_TYPE_U32);
  EXPECT_EQ(brig.findSymbol("&x"), global);
  EXPECT_EQ(brig.findSymbol("%x"), inner);
  EXPECT_EQ(brig.createRef("%x", "", 0).symbol(), inner);
  brig.endArgScope();
  EXPECT_EQ(brig.findSymbol("%x"), outer);
  EXPECT_EQ(program.brig.lastError, "");

  Scope& scope = *brig.functionScope();
  // False because %x was already there; its entry now leads to the inner variable.
  EXPECT_FALSE(scope.replaceOtherwiseAdd("%x", inner));
  EXPECT_EQ(scope.get<Directive>("%x"), inner);
  // A symbol of another kind counts as not found.
  EXPECT_FALSE(scope.get<DirectiveLabel>("%x"));

  // An argument scope left open ends with its body.
  brig.startArgScope();
  brig.endBody();
  EXPECT_FALSE(brig.inArgScope());
}

TEST(Builder, AddressesAreAsWideAsTheirSegment) {
  struct Row {
    BrigMachineModel model;
    const char* variable;
    const char* reg;
    // A register decides the type if there is one: $d1 gives B64 and $s1 gives B32, whatever the
    // variable's segment.
    BrigTypeX type;
    // What -4 reads back as: 0xFFFFFFFC when cut to 32 bits in the small model, ~3 when extended
    // to 64 bits. The large model keeps all 64 bits even where the type is B32.
    uint64_t offset;
  };
  const Row rows[] = {
      {BRIG_MACHINE_SMALL, "&group", "", BRIG_TYPE_B32, 0xFFFFFFFC},
      {BRIG_MACHINE_LARGE, "&group", "", BRIG_TYPE_B32, ~uint64_t(3)},
      {BRIG_MACHINE_LARGE, "&group", "$d1", BRIG_TYPE_B64, ~uint64_t(3)},
      {BRIG_MACHINE_LARGE, "&global", "", BRIG_TYPE_B64, ~uint64_t(3)},
      {BRIG_MACHINE_LARGE, "&global", "$s1", BRIG_TYPE_B32, ~uint64_t(3)},
      {BRIG_MACHINE_SMALL, "", "", BRIG_TYPE_B32, 0xFFFFFFFC},
      {BRIG_MACHINE_LARGE, "", "", BRIG_TYPE_B32, ~uint64_t(3)},  // the group segment of the instruction
  };
  for (const Row& row : rows) {
    Program program(row.model);
    Brigantine& brig = program.brig;
    brig.addVariable("&group", BRIG_SEGMENT_GROUP, BRIG_TYPE_U32);
    brig.addVariable("&global", BRIG_SEGMENT_GLOBAL, BRIG_TYPE_U32);
    program.startKernel();
    const auto load = brig.addInst<InstMem>(BRIG_OPCODE_LD, BRIG_TYPE_U32);
    // Has to be set before setOperand, because an address with neither variable nor register takes
    // its width from the instruction's segment.
    load.segment(BRIG_SEGMENT_GROUP);
    const auto address = brig.createRef(row.variable, row.reg, -4);
    brig.setOperand(load, 1, address);
    EXPECT_EQ(address.type(), row.type) << row.variable << row.reg;
    EXPECT_EQ(address.offset(), row.offset) << row.variable << row.reg;
    EXPECT_EQ(address.reg(), row.reg);
    EXPECT_EQ(address.symbol().name(), row.variable);
  }
}

TEST(Builder, BranchesGetTheirDefaultWidthWithTheirTarget) {
  Program program;
  Brigantine& brig = program.brig;
  program.startKernel();
  brig.addLabel("@l");
  const auto branch = [&](BrigOpcode opcode, BrigWidth width) {
    const auto inst = brig.addInst<InstBr>(opcode, BRIG_TYPE_NONE);
    inst.width(width);
    return inst;
  };
  const auto conditional = branch(BRIG_OPCODE_CBR, BRIG_WIDTH_NONE);
  brig.appendOperand(conditional, brig.createOperandReg("$c0"));
  // The condition is no target, so the width stays unset until the label is appended.
  EXPECT_EQ(conditional.width(), BRIG_WIDTH_NONE);
  brig.appendOperand(conditional, brig.createLabelRef("@l"));
  EXPECT_EQ(conditional.width(), BRIG_WIDTH_1);
  const auto direct = branch(BRIG_OPCODE_BRN, BRIG_WIDTH_NONE);
  brig.appendOperand(direct, brig.createLabelRef("@l"));
  EXPECT_EQ(direct.width(), BRIG_WIDTH_ALL);
  // Only BRIG_WIDTH_NONE is replaced by a default; a width that was chosen stays.
  const auto given = branch(BRIG_OPCODE_BRN, BRIG_WIDTH_8);
  brig.appendOperand(given, brig.createLabelRef("@l"));
  EXPECT_EQ(given.width(), BRIG_WIDTH_8);
}

TEST(Builder, OperandsFillTheFirstFreeSlot) {
  Program program;
  Brigantine& brig = program.brig;
  program.startKernel();
  const SourceInfo where{5, 1};
  // appendOperand takes no position, so its error below reports the one given here.
  const auto inst = brig.addInst<InstBasic>(BRIG_OPCODE_MAD, BRIG_TYPE_U32, &where);
  const Operand reg = brig.createOperandReg("$s1");
  brig.setOperand(inst, 0, reg);
  brig.setOperand(inst, 2, reg);
  const Operand vector = brig.createOperandRegVec({"$d1", "$d2", "$d3"});
  EXPECT_EQ(OperandRegVector(vector).type(), BRIG_TYPE_B64);
  EXPECT_EQ(OperandRegVector(vector).regs()[2], "$d3");
  EXPECT_EQ(OperandRegVector(vector).regs().size(), 3u);
  // Slots 0 and 2 are taken, so this goes to 1 and the next two go to 3 and 4.
  brig.appendOperand(inst, vector);
  EXPECT_EQ(inst.operand(1), vector);
  brig.appendOperand(inst, reg);
  brig.appendOperand(inst, reg);
  EXPECT_EQ(program.brig.lastError, "");
  // Slots 0 to 4 are all in use now, and the refused operand must not replace the last one.
  brig.appendOperand(inst, vector);
  EXPECT_EQ(program.brig.lastError, "not more than 5 operands allowed");
  EXPECT_EQ(program.brig.where.line, 5);
  EXPECT_EQ(inst.operand(4), reg);
}

TEST(Builder, ImmediatesHoldBitTypes) {
  BrigContainer container;
  Brigantine brig(container);
  const auto five = brig.createImmed(uint32_t(5), BRIG_TYPE_U32);
  // The value is stored under the bit type of the same width.
  EXPECT_EQ(five.type(), BRIG_TYPE_B32);
  // The length is passed because the value contains zero bytes, at which a C string would end.
  EXPECT_EQ(five.bytes(), SRef("\5\0\0\0", 4));
  EXPECT_EQ(five.size(), 12);
  const uint16_t raw[] = {0x1234, 0x5678};
  // Elements keep their order and each is little-endian: 0x1234 becomes 34 12.
  EXPECT_EQ(brig.createImmed(raw, BRIG_TYPE_U16X2).bytes(), SRef("\x34\x12\x78\x56", 4));
  EXPECT_EQ(brig.createWidthOperand({}).bytes(), SRef("\0\0\0\0", 4));
  EXPECT_EQ(brig.createWaveSz(BRIG_TYPE_U32).type(), BRIG_TYPE_B32);
  // 300 is above 255, the largest U8, and is rejected rather than cut to 44.
  EXPECT_THROW(brig.createImmed(300, BRIG_TYPE_U8), ConversionError);
}

TEST(Builder, DirectivesAreReferredToByTheirKind) {
  Program program;
  Brigantine& brig = program.brig;
  const auto function = brig.declFunc("&f");
  const auto signature = brig.declSignature("&s");
  brig.addFbarrier("&b");
  const auto labels = brig.addVariable("&labels", BRIG_SEGMENT_READONLY, BRIG_TYPE_U64);
  program.startKernel();
  labels.init(brig.createLabelInit());
  brig.createLabelTargets("%t");
  EXPECT_EQ(brig.createFuncRef("&f").ref(), function);
  EXPECT_EQ(brig.createSigRef("&s").ref(), signature);
  // The kind of the directive found picks the kind of operand. Converting to a wrong kind gives a
  // null view, so these conversions test the choice.
  EXPECT_TRUE(OperandFunctionRef(brig.createDirectiveRef("&f")));
  EXPECT_TRUE(OperandFbarrierRef(brig.createDirectiveRef("&b")));
  EXPECT_TRUE(OperandLabelTargetsRef(brig.createDirectiveRef("%t")));
  EXPECT_EQ(OperandLabelVariableRef(brig.createDirectiveRef("&labels")).symbol(), labels);
  EXPECT_EQ(program.brig.lastError, "");
  // The kernel exists as a symbol, but no kind of operand is made for it here.
  EXPECT_FALSE(brig.createDirectiveRef("&kernel"));
  EXPECT_EQ(program.brig.lastError, "invalid symbol reference");
}

TEST(Builder, ReportsMisuse) {
  using Action = std::function<bool(Brigantine&)>;
  struct Row {
    const char* message;
    // Opens &kernel first, whose name also serves the function and signature rows as a symbol of
    // the wrong kind.
    bool inBody;
    // Has to give false. Some actions look at an effect instead of a null view: the vector of one
    // register is still made, with a count of 1, and the kernel keeps an output count of 0.
    Action succeeds;
  };
  const SourceInfo at{4, 2};
  const Row rows[] = {
      {"Nested argument scope is not allowed", true,
       [&](auto& b) { return b.startArgScope() && b.startArgScope(&at); }},
      {"no argument scope available at this location", true,
       [&](auto& b) {
         // Inside a body, an arg variable needs an open argument scope; without one its name isn't
         // entered.
         b.addVariable("%a", BRIG_SEGMENT_ARG, BRIG_TYPE_U32, &at);
         return bool(b.findSymbol("%a"));
       }},
      {"local symbol declared at global scope", false,
       [&](auto& b) { return bool(b.addFbarrier("%b", &at)); }},
      {"duplicate symbol declaration", true,
       [&](auto& b) { return b.addFbarrier("%b") && b.addFbarrier("%b", &at); }},
      {"duplicate symbol declaration", true,
       [&](auto& b) { return b.addFbarrier("%b") && b.createLabelTargets("%b", &at); }},
      {"labeltargets name should be a local symbol", true,
       [&](auto& b) { return bool(b.createLabelTargets("&t", &at)); }},
      {"labeltargets should be declared inside function or kernel scope", false,
       [&](auto& b) { return bool(b.createLabelTargets("%t", &at)); }},
      {"Duplicate label declaration", true,
       [&](auto& b) { return b.addLabel("@l") && b.addLabel("@l", &at); }},
      {"vector operand must contain 2, 3 or 4 registers", true,
       [&](auto& b) { return b.createOperandRegVec({"$s1"}, &at).regCount() != 1; }},
      {"Symbol not found", true, [&](auto& b) { return bool(b.createRef("%none", "", 0, &at)); }},
      {"Unknown function", true, [&](auto& b) { return bool(b.createFuncRef("&kernel", &at)); }},
      {"Unknown signature", true, [&](auto& b) { return bool(b.createSigRef("&kernel", &at)); }},
      {"identifier not found", false, [&](auto& b) { return bool(b.createDirectiveRef("%none", &at)); }},
      {"no function scope available at this location", false,
       [&](auto& b) { return bool(b.addLabel("@l", &at)); }},
      {"no function scope available at this location", false,
       [&](auto& b) { return bool(b.createLabelRef("@l", &at)); }},
      {"no kernel or function to which this could belong", false,
       [&](auto& b) { return bool(b.template addInst<InstBasic>(BRIG_OPCODE_NOP, BRIG_TYPE_NONE, &at)); }},
      {"only a function has output arguments", false,
       [&](auto& b) {
         const auto kernel = b.declKernel("&k");
         b.addOutputParameter(b.addVariable("%o", BRIG_SEGMENT_ARG, BRIG_TYPE_U32, &at));
         return kernel.outArgCount() != 0;
       }},
      {"no global scope available at this location", false,
       [&](auto& b) {
         b.endProgram();
         return bool(b.declKernel("&k", &at));
       }},
  };
  for (const Row& row : rows) {
    // Made anew for each row, so no symbol or message carries over.
    Program program;
    if (row.inBody) program.startKernel();
    EXPECT_FALSE(row.succeeds(program.brig)) << row.message;
    EXPECT_EQ(program.brig.lastError, row.message);
    EXPECT_EQ(program.brig.where.line, 4) << row.message;
    EXPECT_TRUE(program.container.directives().isWellFormed());
  }
}

TEST(Builder, NothingFailsWithoutAProgram) {
  BrigContainer container;
  QuietBrigantine brig(container);
  // Without a version, addresses count as 32 bits wide.
  EXPECT_EQ(brig.getMachineType(), BRIG_TYPE_B32);
  EXPECT_FALSE(brig.startBody());
  EXPECT_FALSE(brig.endBody());
  EXPECT_FALSE(brig.addFbarrier("&b"));
  EXPECT_FALSE(brig.createFuncRef("&f"));
  EXPECT_FALSE(brig.addSymbolToGlobalScope(brig.addVariable("&v", BRIG_SEGMENT_GLOBAL, BRIG_TYPE_U32)));
  EXPECT_FALSE(brig.appendLabelRef(brig.createLabelInit(), "@l"));
  brig.addInputParameter(brig.addVariable("%v", BRIG_SEGMENT_ARG, BRIG_TYPE_U32));
  EXPECT_EQ(brig.lastError, "no kernel or function to which this could belong");
  // The plain builder throws where the quiet one above records the error and returns.
  EXPECT_THROW(Brigantine(container).declFunc("&f"), SyntaxError);
}

TEST(Builder, StoresDebugDataAsOneBlock) {
  BrigContainer container;
  Brigantine brig(container);
  // Even without data a block is written, with its start, string and end but no numeric item.
  brig.storeDWARF(nullptr, 0);
  // Five characters, a zero and five more make 11; the explicit length carries the data past the
  // zero.
  brig.storeDWARF("dwarf\0bytes", 11);
  std::vector<unsigned> kinds;
  for (const Directive item : container.debugInfo()) {
    kinds.push_back(item.kind());
    if (item.kind() == BRIG_DIRECTIVE_BLOCK_NUMERIC) {
      EXPECT_EQ(BlockNumeric(item).data(), SRef("dwarf\0bytes", 11));
    }
  }
  EXPECT_EQ(kinds, (std::vector<unsigned>{BRIG_DIRECTIVE_BLOCK_START, BRIG_DIRECTIVE_BLOCK_STRING,
                                          BRIG_DIRECTIVE_BLOCK_END, BRIG_DIRECTIVE_BLOCK_START,
                                          BRIG_DIRECTIVE_BLOCK_STRING, BRIG_DIRECTIVE_BLOCK_NUMERIC,
                                          BRIG_DIRECTIVE_BLOCK_END}));
}
