/*
 * Checks that the validator refuses damaged programs with the right message and blames the right
 * item. Most cases assemble kProgram anew, apply one small change straight to its sections, and
 * compare the whole error text with the section and offset of the item which the change returns.
 * the() finds items by number or name; in() and put() build changes from it. Later tests refuse
 * bare sections, damage each word of a saved image, and let hundreds of calls share long lists.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <sstream>

#include "hsail_asm/brig_io.h"
#include "hsail_asm/disasm.h"
#include "hsail_asm/dump.h"
#include "hsail_asm/parser.h"
#include "hsail_asm/validator.h"

// Programs that no text can give: a good one with an item changed by hand.
using namespace HSAIL_ASM;

namespace {

const std::string kVersion = "version 0:95:$full:$large;\n";

// The tests pick items by position or by the first match of a name, so order matters. Function 0
// is the declaration of &f and 1 its definition; the first "%in" belongs to the declaration; &last
// comes after the kernel and has no body. A line added in front of an item of the same kind shifts
// the numbers. The program must stay valid, as each case expects just the error it puts in.
const std::string kProgram = kVersion + R"(
extension "IMAGE";
extension "kiv:qrn";
// A comment
file 1 "a.cl";
block "rti" blocknumeric_u32 1, 2; endblock;
global_u32 &numbers[3] = {1, 2};
global_u32 &number = 7;
global_roimg &image = {width = 3};
global_samp &sampler = {filter = linear, coord = normalized, boundaryU = clamp, boundaryV = clamp, boundaryW = clamp};
signature &sig(arg_u32)(arg_u32);
function &f(arg_u32 %out)(arg_u32 %in);
function &f(arg_u32 %out)(arg_u32 %in) {
  ld_arg_u32 $s0, [%in];
  ret;
};
kernel &k(kernarg_u32 %arg) {
  requireddim 3;
  loc 1 10;
  labeltargets %targets = {@first, @second};
  global_u64 %table[2] = {@first, @second};
  private_u32 %in;
  private_u32 %other;
  private_u32 %unused;
  fbarrier %fb;
  atomic_add_global_u32 $s0, [&number], 1;
  atomicimage_add_1d_u32_rwimg_u32 $s0, $d1, $s1, $s3;
  barrier;
@first:
  brn @second;
@second:
  cmp_eq_b1_u32 $c0, $s0, 1;
  cvt_f32_u32 $s0, $s1;
  rdimage_v4_1d_f32_roimg_f32 ($s0, $s1, $s2, $s3), $d1, $d2, $s4;
  add_ftz_f32 $s0, $s0, $s1;
  mov_u32 $s0, WAVESIZE;
  qrn_max3_s32 $s0, $s1, $s2, $s3;
  initfbar %fb;
  ldc_u64 $d0, &f;
  cbr $c0, $d0, %targets;
  cbr $c0, $d0, %table;
  {
    arg_u32 %in;
    arg_u32 %out;
    call $d0 (%out) (%in) &sig;
  }
  {
    arg_u32 %to;
    arg_u32 %from;
    ld_private_u32 $s0, [%other];
    call $d0 (%to) (%from) [&f];
  }
};
function &last()();
)";

std::string complaintOf(const BrigContainer& program) {
  Validator validator(program);
  return validator.validate() ? "" : validator.getErrorMsg();
}

using Change = std::function<ItemBase(BrigContainer&)>;  // gives the item to blame
struct Damage {
  std::string message;
  Change change;
};

void expectComplaints(const std::vector<Damage>& cases) {
  // Indexed by section id, so the order has to follow the ids.
  constexpr const char* kSections[] = {".strtab", ".directives", ".code", ".operands"};
  for (const auto& [message, change] : cases) {
    SCOPED_TRACE(message);
    BrigContainer program;
    std::string report;
    ASSERT_TRUE(assemble(kProgram, program, &report)) << report;
    // The change must run before the check. Its item is a section and an offset, so the place can
    // still be told after the item's own name or kind was overwritten.
    const ItemBase blamed = change(program);
    EXPECT_EQ(complaintOf(program), std::string("Error in ") + kSections[blamed.section()->id()] +
                                        " section, at offset " + std::to_string(blamed.brigOffset()) + ":\n" +
                                        message);
  }
}

// The items of a kind are counted from 0, the last one is -1.
template <class T>
T the(const BrigContainer& program, int index = 0) {
  std::vector<T> items;
  auto& section = const_cast<BrigSectionImpl&>(*program.sectionById(T::kSection));
  // The first 4 bytes hold the size of the section, the items follow. Each item starts with its
  // own 16-bit size, which leads to the next one; a size of 0 would keep the loop in place, so
  // search before sizes are damaged.
  for (uint32_t at = 4; at < section.size(); at += kcl::loadAs<uint16_t>(section.data() + at))
    if (const T item = typename T::Family(&section, at)) items.push_back(item);
  // A negative index counts from the end: with three items, -1 becomes 2. Anything out of range,
  // or a kind that does not occur, makes at() throw.
  return items.at(index < 0 ? items.size() + index : index);
}
template <class T>
SRef nameOf(const T& item) {
  return item.name();
}
SRef nameOf(const OperandAddress& address) { return address.symbol().name(); }
template <class T>
T the(const BrigContainer& program, SRef name) {
  // Gives the first match, so "&f" finds the declaration rather than the definition. A name that
  // does not occur ends the loop by the exception from the<T>(). Each step collects the items
  // anew, which is quadratic but matters little for a program this small.
  int i = 0;
  while (nameOf(the<T>(program, i)) != name) ++i;
  return the<T>(program, i);
}

// Changes an item, and expects it to be blamed. `which` is a number or a name.
template <class T, class Which, class Action>
Change in(Which which, Action action) {
  // Captures by value, since the change is run later, when the arguments of in() are gone. The
  // item is looked up when the change runs, in the program of that case, and before the action can
  // rename it.
  return [=](BrigContainer& program) {
    const T item = the<T>(program, which);
    action(item);
    return item;
  };
}
template <class T, class Action>
Change in(Action action) {
  return in<T>(0, action);
}
template <class T, class Number>
Change put(unsigned at, Number value) {
  // The type of the value decides how many bytes are overwritten: a uint8_t touches one, a plain 0
  // is an int and clears four. A value of the wrong width would spill into neighbouring fields and
  // may bring another message.
  return in<T>([=](const T& item) { item.template set<Number>(at, value); });
}

// An edit of an item's modifier.
template <class Edit>
auto modifier(Edit edit) {
  // Reads the bits, lets the edit change them and writes them back, so the bits it does not touch
  // stay. Being generic, one edit such as makeExtern serves variables and kernels alike.
  return [=](const auto& item) {
    auto bits = item.modifier();
    edit(bits);
    item.modifier(bits);
  };
}
constexpr auto makeExtern = [](auto& bits) { bits.linkage(BRIG_LINKAGE_EXTERN); };
// Sets both bits, as the flexible bit without the array bit is itself an invalid symbol modifier.
constexpr auto makeFlexible = [](auto& bits) { bits.isArray(true), bits.isFlexArray(true); };
constexpr auto makeStatic = [](auto& bits) { bits.linkage(BRIG_LINKAGE_STATIC); };

template <class T>
T addDirective(BrigContainer& program) {
  const T directive = program.append<T>();
  // Lets the directive stand after the last instruction, so that the 'code' values stay in order
  // and the case gets to its own error. The field is at byte 4; a directive of 4 bytes, with size
  // and kind only, has none.
  if (directive.size() > 4) directive.template set<uint32_t>(4, program.insts().size());
  return directive;
}
BlockStart addBlock(BrigContainer& program) {
  const auto start = addDirective<BlockStart>(program);
  start.name("rti");
  program.append<BlockString>().string("text");
  return start;
}

std::vector<uint8_t> imageOf(const BrigContainer& program, FileFormat format) {
  struct Collector : WriteAdapter {
    explicit Collector(std::ostream& errors) : IOAdapter(errors), WriteAdapter(errors) {}
    int write(const void* data, size_t count) override {
      bytes.insert(bytes.end(), static_cast<const uint8_t*>(data), static_cast<const uint8_t*>(data) + count);
      return 0;
    }
    std::vector<uint8_t> bytes;
  } image(BrigIO::defaultErrs());
  EXPECT_EQ(BrigIO::save(program, format, image), 0);
  return image.bytes;
}

}  // namespace

TEST(ValidatorDamage, ChecksTheLayoutOfItems) {
  // An item begins with a 16-bit size at byte 0 and a 16-bit kind at byte 2, and the first rows
  // break these. The others break references in three ways: 0 where an item is required, an offset
  // outside the section, and one that is no start of an item. The section's size is already
  // outside, but a code offset may equal it for directives after the last instruction, so the
  // label's row goes 4 further.
  expectComplaints({
      {"Invalid item kind", put<DirectiveComment>(2, uint16_t(24))},
      {"Invalid item kind", put<InstBasic>(2, uint16_t(0))},
      {"Invalid item kind", put<OperandReg>(2, uint16_t(13))},
      {"Item size must be a multiple of 4", put<DirectiveComment>(0, uint16_t(13))},
      {"Invalid item size", put<DirectiveComment>(0, uint16_t(8))},
      {"Item does not fit in section", put<InstBasic>(0, uint16_t(0xFFFC))},

      {"Invalid offset to code section: DirectiveKernel.code cannot be 0", put<DirectiveKernel>(4, 0)},
      {"Invalid offset to code section: DirectiveLabel.code is out of section",
       in<DirectiveLabel>([](auto label) { label.code(label.container()->insts().size() + 4); })},
      {"Invalid offset to string section: DirectiveBlockStart.name cannot be 0", put<BlockStart>(8, 0)},
      {"Invalid offset to string section: DirectivePragma.name points at the middle of an item",
       [](BrigContainer& program) {
         const auto pragma = addDirective<DirectivePragma>(program);
         pragma.nameRef(2);
         return pragma;
       }},
      {"Invalid offset to directives section: DirectiveVariable.init is out of section",
       in<DirectiveVariable>([](auto item) { item.initRef(item.container()->directives().size()); })},
      {"Invalid offset to directives section: DirectiveFunction.firstInArg cannot be 0",
       put<DirectiveFunction>(16, 0)},
      {"Invalid offset to directives section: OperandLabelRef.ref cannot be 0", put<OperandLabelRef>(4, 0)},
      {"Invalid offset to operands section: Inst.operands[*] is out of section", in<InstBasic>([](auto inst) {
         // Operand offsets take 4 bytes each from byte 8 on, so byte 24 is number 4, counted from
         // 0. It gets the first offset past the operands.
         inst.template set<uint32_t>(24, inst.container()->operands().size());
       })},
      {"Invalid offset to operands section: Inst.operands[*] points at the middle of an item",
       put<InstBasic>(8, 5)},
  });
}

TEST(ValidatorDamage, ChecksTheValuesOfFields) {
  // Field widths matter here: segment, memoryOrder, memoryScope and atomicOperation of an atomic
  // are one byte each at 28 to 31, so a wider number would change several at once. The symbol
  // modifier 32 is the flexible bit alone, refused because the array bit is missing.
  expectComplaints({
      {"Invalid opcode value = 136", put<InstBasic>(4, uint16_t(136))},
      {"Invalid data type value = 21", put<InstBasic>(6, uint16_t(21))},
      {"Invalid segment value = 10", put<InstAtomic>(28, uint8_t(10))},
      {"Invalid memoryOrder value = 6", put<InstAtomic>(29, uint8_t(6))},
      {"Invalid memoryScope value = 4", put<InstAtomic>(30, uint8_t(4))},
      {"Invalid atomicOperation value = 13", put<InstAtomic>(31, uint8_t(13))},
      {"Invalid reserved field value = 255", put<InstAtomic>(32, uint8_t(255))},
      {"Invalid geometry value = 6", put<InstAtomicImage>(32, uint8_t(6))},
      {"Invalid memoryFence value = 4", put<InstBar>(31, uint8_t(4))},
      {"Invalid width value = 35", put<InstBr>(28, uint8_t(35))},
      {"Invalid compare operation value = 28", put<InstCmp>(32, uint8_t(28))},
      {"Invalid pack value = 13", put<InstCmp>(33, uint8_t(13))},
      {"Invalid ALU modifier value = 32", put<InstMod>(28, uint16_t(32))},
      {"Invalid memory modifier value = 2", put<InstMem>(30, uint16_t(2))},

      {"Invalid control type value = 11", put<DirectiveControl>(8, uint16_t(11))},
      {"Invalid DirectiveFile; file id must be positive", put<DirectiveFile>(8, 0)},
      {"Invalid DirectiveLoc; file id must be positive", put<DirectiveLoc>(8, 0)},
      {"Invalid executable modifier value = 8", put<DirectiveKernel>(32, uint8_t(8))},
      {"Invalid linkage value = 3", put<DirectiveKernel>(32, uint8_t(3))},
      {"Invalid image initializer; 'array' value must be positive", put<DirectiveImageInit>(20, 0)},
      {"Invalid image order value = 18", put<DirectiveImageInit>(24, uint8_t(18))},
      {"Invalid image format value = 17", put<DirectiveImageInit>(25, uint8_t(17))},
      {"Invalid sampler modifier value = 128", put<DirectiveSamplerInit>(4, uint8_t(128))},
      {"Invalid sampler boundary value = 6", put<DirectiveSamplerInit>(7, uint8_t(6))},
      {"Invalid symbol modifier value = 64", put<DirectiveVariable>(28, uint8_t(64))},
      {"Invalid symbol modifier value ('flex' = 1, but 'array' = 0) = 32",
       put<DirectiveVariable>(28, uint8_t(32))},
      {"Invalid machine model value = 2", put<DirectiveVersion>(25, uint8_t(2))},
      {"Invalid version profile value = 2", put<DirectiveVersion>(24, uint8_t(2))},
  });
}

// Not always the one that is stored first.
TEST(ValidatorDamage, TellsOneOfTwoBadFields) {
  // One write covers two or more fields here, low byte first: 0x0302 at byte 24 sets the profile
  // to 2 and the machine model to 3, and the machine model is reported. The 64-bit write at 20
  // puts 0 into 'array' and 18 into the image order behind it. The messages therefore depend on
  // the order in which the validator checks fields, and change with it.
  expectComplaints({
      {"Invalid machine model value = 3", put<DirectiveVersion>(24, uint16_t(0x0302))},
      {"Invalid alignment value = 3", put<DirectiveVariable>(18, uint16_t(0x030A))},
      {"Invalid image initializer; 'array' value must be positive",
       put<DirectiveImageInit>(20, uint64_t(18) << 32)},
      {"Invalid memoryOrder value = 255", put<InstBar>(28, ~0u)},
      {"Invalid segment value = 255", put<InstMem>(28, ~0u)},
      {"Empty blocknumeric, expected at least one value", put<BlockNumeric>(8, uint64_t(0))},
  });
}

TEST(ValidatorDamage, ChecksTheProgramAsAWhole) {
  expectComplaints({
      {"Identical entries in string section are not allowed",
       [](BrigContainer& program) {
         StringSection& strings = program.strings();
         for (int i = 0; i < 2; ++i) {
           uint8_t* entry = strings.writableBytes(strings.extend(8));
           // A length of 3 in the first 4 bytes, then "abc"; the eighth byte copied is the
           // literal's closing NUL, which serves as padding. Both entries are well formed and
           // wrong only as a pair, and the first of them is blamed.
           std::memcpy(entry, "\3\0\0\0abc", 8);
         }
         return ItemBase(&strings, strings.size() - 16);
       }},
      {"Padding bytes at the end of string elements must be 0",
       [](BrigContainer& program) {
         StringSection& strings = program.strings();
         // The length is still 3, so the "d" falls on the padding byte.
         std::memcpy(strings.writableBytes(strings.extend(8)), "\3\0\0\0abcd", 8);
         return ItemBase(&strings, strings.size() - 8);
       }},
      {"Item does not fit in section",  // with its padding, this length would wrap to a size of 4
       [](BrigContainer& program) {
         StringSection& strings = program.strings();
         // 4 + 0xFFFFFFFD is 1 in 32 bits, rounded up to 4: exactly the bytes that are there. The
         // true size shows only in wider arithmetic or in a check made before adding.
         kcl::storeAs(strings.writableBytes(strings.extend(4)), 0xFFFFFFFDu);
         return ItemBase(&strings, strings.size() - 4);
       }},
      {"Unsupported major HSAIL version", in<DirectiveVersion>([](auto item) { item.hsailMajor(1); })},
      {"Unsupported minor HSAIL version", in<DirectiveVersion>([](auto item) { item.hsailMinor(99); })},
      {"Unsupported major BRIG version", in<DirectiveVersion>([](auto item) { item.brigMajor(1); })},
      {"Unsupported minor BRIG version", in<DirectiveVersion>([](auto item) { item.brigMinor(5); })},
      {"Directives must be ordered with respect to 'code' values",
       in<DirectiveLabel>(1, [](auto label) { label.code(4); })},
      {"Instruction does not belong to any kernel/function",
       [](BrigContainer& program) {
         // Appended behind the last body, so no kernel or function counts it among its
         // instructions. Opcode and type are set to a valid pair, which leaves its place as the
         // only error.
         const auto inst = program.append<InstBasic>();
         inst.opcode(BRIG_OPCODE_RET);
         inst.type(BRIG_TYPE_NONE);
         return inst;
       }},
  });
}

TEST(ValidatorDamage, ChecksDirectives) {
  const auto nameIs = [](SRef name) { return [=](auto item) { item.name(name); }; };
  // An empty name fails on its prefix, a lone "@" on what should follow it. The element count
  // 0x40000002 tests 32-bit arithmetic: times 4 bytes it would wrap to 8, just the size of the two
  // values in the program.
  expectComplaints({
      {"Invalid identifier prefix", in<DirectiveLabel>(nameIs("%label"))},
      {"Invalid identifier prefix", in<DirectiveLabel>(nameIs(""))},
      {"Invalid identifier", in<DirectiveLabel>(nameIs("@"))},
      {"Invalid identifier", in<DirectiveLabel>(nameIs("@1"))},
      {"Invalid identifier", in<DirectiveLabel>(nameIs("@a-b"))},
      {"Comment must start with \"//\"", in<DirectiveComment>(nameIs("/ text"))},
      {"Invalid block section name, expected \"rti\"", in<BlockStart>(nameIs("rti2"))},
      {"Empty blocknumeric, expected at least one value",
       in<BlockNumeric>([](auto block) { block.elementCount(0); })},
      {"Invalid offset to string section: BlockNumeric.data cannot be 0", put<BlockNumeric>(12, 0)},
      {"Expected size of BlockNumeric.data does not match actual data size",
       in<BlockNumeric>([](auto block) { block.elementCount(0x40000002); })},

      {"Control directive has an invalid operand",
       in<DirectiveControl>([](auto control) { control.values().ref(0, 0); })},
      {"Control directive has an invalid operand",
       in<DirectiveControl>([](auto control) { control.values().ref(0, control.values().ref(0) + 4); })},
      {"Control directive has an invalid operand", in<DirectiveControl>([](auto control) {
         control.values().ref(0, the<OperandReg>(*control.container()).brigOffset());
       })},
      {"Invalid DirectiveControl size", in<DirectiveControl>([](auto control) {
         // The kind changes together with the count, since this control takes three values while
         // requireddim takes one. The item itself keeps its room for one, so its size no longer
         // fits.
         control.control(BRIG_CONTROL_REQUIREDGRIDSIZE);
         control.valueCount(3);
       })},
      {"Invalid operand type, expected u32", in<OperandImmed>([](auto value) { value.type(BRIG_TYPE_U32); })},

      {"Empty list of labels", in<DirectiveLabelTargets>([](auto list) { list.labelCount(0); })},
      {"Invalid DirectiveLabelList size", in<DirectiveLabelTargets>([](auto list) { list.labelCount(3); })},
      {"Invalid offset to directives section: DirectiveLabelInit.labels[*] cannot be 0",
       in<DirectiveLabelInit>([](auto list) { list.labels().ref(1, 0); })},
      {"Invalid reference to label", in<DirectiveLabelTargets>([](auto list) { list.labels().ref(1, 4); })},
  });
}

TEST(ValidatorDamage, ChecksVariables) {
  const auto typeIs = [](BrigTypeX type) { return [=](auto item) { item.type(type); }; };
  const auto dimIs = [](uint64_t dim) { return [=](auto item) { item.dim(dim); }; };
  // The first initializer gives two values for &numbers[3]: 4 values exceed the array, 1 fits but
  // disagrees with the 8 bytes of data, and 0 calls for no data at all.
  const auto elementsAre = [](uint32_t count) { return [=](auto item) { item.elementCount(count); }; };
  expectComplaints({
      {"Invalid symbol type", in<DirectiveVariable>(typeIs(BRIG_TYPE_NONE))},
      {"Variable definition cannot be extern", in<DirectiveVariable>(modifier(makeExtern))},
      {"Variable declaration cannot be static", in<DirectiveVariable>(modifier([](auto& bits) {
         makeStatic(bits);
         bits.isDeclaration(true);
       }))},
      {"Static variables must be defined or declared in global, group, private, or readonly segments",
       in<DirectiveVariable>([](auto item) {
         // &numbers is global, where static is allowed; only together with another segment does
         // this become an error.
         modifier(makeStatic)(item);
         item.segment(BRIG_SEGMENT_EXTSPACE0);
       })},
      {"Scalars must have dim = 0", in<DirectiveVariable>("&number", dimIs(1))},
      {"Array definitions must have dim > 0", in<DirectiveVariable>("&numbers", dimIs(0))},
      {"Flexible arrays must have dim = 0",
       [=](BrigContainer& program) {
         // Finds the parameter in the declaration of &f, as the first "%in". The dimension has to
         // change too, because a flexible array with dim 0 meets the rule.
         const auto argument = the<DirectiveVariable>(program, "%in");
         modifier(makeFlexible)(argument);
         argument.dim(2);
         return argument;
       }},

      {"Invalid initializer type", in<DirectiveVariable>([](auto item) { item.initRef(4); })},
      {"Images and Samplers cannot be initialized with VariableInit",
       in<DirectiveVariable>("&number", typeIs(BRIG_TYPE_ROIMG))},
      {"Images and Samplers cannot be initialized with LabelInit",
       [](BrigContainer& program) {
         // Both the type and the initializer have to change. With its own initializer, the
         // variable would be refused for VariableInit instead.
         const auto variable = the<DirectiveVariable>(program, "&number");
         variable.type(BRIG_TYPE_SAMP);
         variable.init(the<DirectiveLabelInit>(program));
         return variable;
       }},
      {"Variables and Samplers cannot be initialized with ImageInit",
       in<DirectiveVariable>("&image", typeIs(BRIG_TYPE_U64))},
      {"Variables and Images cannot be initialized with SamplerInit",
       in<DirectiveVariable>("&sampler", typeIs(BRIG_TYPE_RWIMG))},
      {"Invalid number of labels, must match array size", in<DirectiveVariable>("%table", dimIs(3))},
      {"Invalid DirectiveVariableInit type, expected b8, b16, b32, b64 or b128",
       in<DirectiveVariableInit>(typeIs(BRIG_TYPE_U32))},
      {"Invalid initializer type; does not match variable type",
       in<DirectiveVariableInit>(typeIs(BRIG_TYPE_B64))},
      {"Invalid initializer; too many initial values", in<DirectiveVariableInit>(elementsAre(4))},
      {"Empty initializer must have data = 0", in<DirectiveVariableInit>(elementsAre(0))},
      {"Expected size of DirectiveVariableInit.data does not match actual data size",
       in<DirectiveVariableInit>(elementsAre(1))},
  });
}

TEST(ValidatorDamage, ChecksFunctions) {
  const auto argument = [](auto edit) {
    return [=](const DirectiveSignature& item) {
      // Arguments are parts of the signature and not items of their own, so the edit goes through
      // the first argument while the signature is what gets blamed.
      const DirectiveSignatureArgument first = item.args()[0];
      auto bits = first.modifier();
      edit(bits);
      first.modifier(bits);
    };
  };
  const auto instCountIs = [](uint32_t count) { return [=](auto item) { item.instCount(count); }; };
  const auto endsAt = [](uint32_t offset) {
    return [=](auto item) { item.nextTopLevelDirectiveRef(offset); };
  };
  expectComplaints({
      {"Invalid DirectiveSignature size", in<DirectiveSignature>([](auto item) { item.inArgCount(2); })},
      {"Signature arguments cannot be defined, only declared",
       in<DirectiveSignature>(argument([](auto& bits) { bits.isDeclaration(false); }))},
      {"Signature arguments must have linkage none", in<DirectiveSignature>(argument(makeExtern))},
      {"Signature arguments cannot be const",
       in<DirectiveSignature>(argument([](auto& bits) { bits.isConst(true); }))},
      {"Array declarations must have dim > 0",
       in<DirectiveSignature>(argument([](auto& bits) { bits.isArray(true); }))},

      {"Kernels cannot have output parameters", in<DirectiveKernel>([](auto item) { item.outArgCount(1); })},
      {"Invalid reference to first argument",
       in<DirectiveFunction>([](auto item) { item.firstInArgRef(4); })},
      {"Invalid reference to first scoped directive",
       in<DirectiveKernel>([](auto item) { item.firstScopedDirectiveRef(4); })},
      {"Invalid reference to next toplevel directive", in<DirectiveKernel>(endsAt(4))},
      {"Insufficient number of parameters",
       in<DirectiveFunction>("&last", [](auto item) { item.inArgCount(1); })},
      {"Invalid directive, expected kernel/function parameter",
       [](BrigContainer& program) {
         // Behind the declaration of &f come "%out", "%in" and then its definition. Counting two
         // inputs makes the definition stand where a parameter is expected, so it gets the blame.
         the<DirectiveFunction>(program).inArgCount(2);
         return the<DirectiveFunction>(program, 1);
       }},
      {"Kernels cannot be extern", in<DirectiveKernel>(modifier(makeExtern))},
      {"Kernels cannot be static", in<DirectiveKernel>(modifier(makeStatic))},
      {"Kernel must have at least one instruction", in<DirectiveKernel>(instCountIs(0))},
      {"Function declaration cannot have a body", in<DirectiveFunction>(instCountIs(1))},
      {"Function definition must have at least one instruction", in<DirectiveFunction>(1, instCountIs(0))},
      {"Declarations must not have scoped directives", in<DirectiveFunction>([](auto item) {
         item.nextTopLevelDirectiveRef(item.container()->directives().size());
       })},
      {"Directive is not allowed inside kernel or function",
       [](BrigContainer& program) {
         // The definition of &f now reaches to the end of the section and so over the kernel,
         // which may not stand inside another function.
         the<DirectiveFunction>(program, 1).nextTopLevelDirectiveRef(program.directives().size());
         return the<DirectiveKernel>(program);
       }},
      {"Flexible array may only be defined as the last function argument",
       in<DirectiveVariable>("%other", modifier(makeFlexible))},
      {"Kernel/function body has insufficient number of instructions",
       in<DirectiveKernel>(instCountIs(0xFFFFFFFF))},
      {"Kernel/function body has instructions of another kernel/function",
       [](BrigContainer& program) {
         // The body of &f has three instructions: ld, ret and the closing codeblockend. A fourth
         // is taken from the kernel that follows, and the kernel is the one blamed.
         the<DirectiveFunction>(program, 1).instCount(4);
         return the<DirectiveKernel>(program);
       }},
  });
}

TEST(ValidatorDamage, ChecksOperands) {
  const auto typeIs = [](BrigTypeX type) { return [=](auto item) { item.type(type); }; };
  const auto second = [](SRef name) {
    return [=](const OperandRegVector& vector) {
      // Writes the name's offset straight into the list, so the vector keeps its type and its
      // other registers, which are 32 bits wide.
      vector.regs().ref(1, vector.container()->strings().addString(name));
    };
  };
  // Byte 4 of these operands is the reference, and offset 4 of the directives is the version
  // statement. So the reference leads to a real item, but of the wrong kind.
  const auto leadsToVersion = [](auto reference) { reference.template set<uint32_t>(4, 4); };
  expectComplaints({
      {"Invalid type of immediate operand", in<OperandImmed>(1, typeIs(BRIG_TYPE_U32))},
      {"Immediate operand size does not match its type", in<OperandImmed>(1, typeIs(BRIG_TYPE_B64))},
      {"Invalid OperandImmed size",
       [](BrigContainer& program) {
         // Number 0 is the value of requireddim, so number 1 is the first that an instruction
         // uses. Type and byte count are made to agree; what stays wrong is that the item has room
         // for 4 bytes, not 8.
         const auto value = the<OperandImmed>(program, 1);
         value.type(BRIG_TYPE_B64);
         value.byteCount(8);
         return value;
       }},
      {"Immediate value of b1 type must be either 0 or 1",
       [](BrigContainer& program) {
         const auto value = the<OperandImmed>(program, 1);
         value.type(BRIG_TYPE_B1);
         value.byteCount(1);
         value.set<uint8_t>(8, 2);
         return value;
       }},
      {"Invalid wavesize type", in<OperandWavesize>(typeIs(BRIG_TYPE_U32))},
      {"Invalid register type", in<OperandReg>(typeIs(BRIG_TYPE_B64))},

      {"Vector must include 2, 3 or 4 registers", in<OperandRegVector>([](auto item) { item.regCount(1); })},
      {"Invalid OperandRegVector size",
       [](BrigContainer& program) {
         const auto vector = program.append<OperandRegVector>();
         vector.type(BRIG_TYPE_B32);
         vector.regCount(2);
         return vector;
       }},
      {"Invalid vector type, expected b1, b32 or b64", in<OperandRegVector>(typeIs(BRIG_TYPE_B128))},
      {"Registers in a vector must have the same type as the vector",
       in<OperandRegVector>(typeIs(BRIG_TYPE_B64))},
      {"All registers in a vector must be of the same type", in<OperandRegVector>(second("$d1"))},
      {"Invalid register index", in<OperandRegVector>(second("$s128"))},
      {"Invalid offset to string section: OperandRegVector.regs[*] cannot be 0",
       in<OperandRegVector>([](auto vector) { vector.regs().ref(3, 0); })},

      {"Invalid address type; must be b32 or b64", in<OperandAddress>(typeIs(BRIG_TYPE_U64))},
      {"Address type does not match segment address size",
       in<OperandAddress>("&number", typeIs(BRIG_TYPE_B32))},
      {"Invalid symbol reference", in<OperandAddress>(leadsToVersion)},
      {"Register type does not match address type",
       in<OperandAddress>("&number", [](auto address) { address.reg("$s1"); })},

      {"Invalid OperandList size", in<OperandArgumentList>([](auto list) { list.elementCount(2); })},
      {"List of functions must include at least one element",
       in<OperandFunctionList>([](auto list) { list.elementCount(0); })},
      {"Invalid offset to directives section: OperandFunctionList.elements[*] is out of section",
       in<OperandFunctionList>([](auto list) { list.elements().ref(0, 0xFFFFFFFC); })},
      {"Invalid element kind",
       [](BrigContainer& program) {
         the<OperandArgumentList>(program).elements().ref(0, 4);
         return the<DirectiveVersion>(program);
       }},

      {"Invalid reference to fbarrier", in<OperandFbarrierRef>(leadsToVersion)},
      {"Invalid reference to function", in<OperandFunctionRef>(leadsToVersion)},
      {"Invalid reference to label", in<OperandLabelRef>(leadsToVersion)},
      {"Invalid reference to labeltargets", in<OperandLabelTargetsRef>(leadsToVersion)},
      {"Invalid reference to signature", in<OperandSignatureRef>(leadsToVersion)},
      {"Invalid reference to variable", in<OperandLabelVariableRef>(leadsToVersion)},
  });
}

TEST(ValidatorDamage, KnowsRegisterNames) {
  // A number out of range is an index error: c ends at 7, s at 127, d at 63, q at 31. Leading
  // zeros, a missing number and more than three digits spoil the name instead, so "$s999" and
  // "$s1000" give different messages.
  const std::pair<const char*, const char*> cases[] = {
      {"$s0", ""},
      {"$s127", ""},
      {"$s128", "Invalid register index"},
      {"$s999", "Invalid register index"},
      {"$s01", "Invalid register name"},
      {"$s", "Invalid register name"},
      {"$x1", "Invalid register name"},
      {"s11", "Invalid register name"},
      {"$s1x", "Invalid register name"},
      {"$s1000", "Invalid register name"},
      {"$c8", "Invalid register index"},
      {"$d64", "Invalid register index"},
      {"$q32", "Invalid register index"},
      {"$q31", "Invalid register type"},
  };
  for (const auto& [name, message] : cases) {
    BrigContainer program;
    ASSERT_TRUE(assemble(kVersion, program));
    // Created as "$s1", the operand has a 32-bit type that the new name does not change. That is
    // why "$q31", good in name and index, ends in a type error.
    Brigantine(program).createOperandReg("$s1").reg(name);
    const std::string complaint = complaintOf(program);
    // Cuts off the first line with section and offset. Without a complaint find() gives npos, and
    // npos + 1 is 0, so the empty text stays empty.
    EXPECT_EQ(complaint.substr(complaint.find('\n') + 1), message) << name;
  }
}

TEST(ValidatorDamage, ChecksScopes) {
  const auto nameIs = [](SRef name) { return [=](auto item) { item.name(name); }; };
  const auto kindIs = [](unsigned kind) { return [=](auto item) { item.template set<uint16_t>(2, kind); }; };
  const auto opcodeIs = [](BrigOpcode opcode) { return [=](auto inst) { inst.opcode(opcode); }; };
  // addBlock and addDirective<BlockEnd> serve as changes directly, since they take a program and
  // return an item. In the rows on names, &last is declared too late to be visible in the kernel,
  // and "&f" finds the declaration, where a reference must use the definition.
  expectComplaints({
      {"Version statements have incompatible major numbers",
       [](BrigContainer& program) {
         const auto version = addDirective<DirectiveVersion>(program);
         const DirectiveVersion first = the<DirectiveVersion>(program);
         // Copies everything from byte 8 on; the first 8 bytes, with size, kind and code offset,
         // stay those of the new item. Then only the major number differs from the first version.
         std::memcpy(program.directives().writableBytes(version.brigOffset() + 8),
                     program.directives().data() + first.brigOffset() + 8, 20);
         version.hsailMajor(1);
         return version;
       }},
      {"QRN extension is not enabled",
       [](BrigContainer& program) {
         the<DirectiveExtension>(program, 1).name("other");
         // The qrn_ instructions have opcodes from 0x8000 up. The first one in the program,
         // qrn_max3_s32, is blamed once its extension goes by another name.
         for (const Inst inst : program.insts())
           if (inst.opcode() >= 0x8000) return inst;
         return Inst();
       }},

      // blocks
      {"Nested block sections are not allowed",
       [](BrigContainer& program) {
         addBlock(program);
         return addBlock(program);
       }},
      {"Block sections may include only blockstring and blocknumeric directives",
       [](BrigContainer& program) {
         addBlock(program);
         const auto comment = addDirective<DirectiveComment>(program);
         comment.name("//");
         return comment;
       }},
      {"Block section without endblock", addBlock},
      {"endblock without starting block directive", addDirective<BlockEnd>},
      {"blocknumeric is allowed only inside block sections",
       [](BrigContainer& program) {
         const auto block = program.append<BlockNumeric>();
         block.type(BRIG_TYPE_U8);
         block.elementCount(1);
         block.data("1");
         return block;
       }},
      {"blockstring is allowed only inside block sections",
       [](BrigContainer& program) {
         const auto block = program.append<BlockString>();
         block.string("text");
         return block;
       }},

      // bodies
      {"Each kernel/function must end with instruction codeblockend",
       in<InstBasic>(-1, opcodeIs(BRIG_OPCODE_RET))},
      {"Instruction codeblockend is allowed only at the end of kernel/function",
       in<InstBasic>(opcodeIs(BRIG_OPCODE_CODEBLOCKEND))},
      {"Invalid directive code offset; must refer an instruction in the same code block",
       in<DirectiveArgScopeEnd>(-1, [](auto end) { end.code(end.container()->insts().size()); })},
      {"Nested argument scope is not allowed",
       in<DirectiveArgScopeEnd>(kindIs(BRIG_DIRECTIVE_ARG_SCOPE_START))},
      {"Unpaired argument scope brackets", in<DirectiveArgScopeStart>(kindIs(BRIG_DIRECTIVE_ARG_SCOPE_END))},
      {"Unpaired argument scope brackets",
       [](BrigContainer& program) {
         // Ends the kernel just before its last closing bracket, so the start of that scope stays
         // open and is blamed.
         const auto end = the<DirectiveArgScopeEnd>(program, -1);
         the<DirectiveKernel>(program).nextTopLevelDirective(end);
         return the<DirectiveArgScopeStart>(program, -1);
       }},
      {"Duplicate label name", in<DirectiveLabel>(1, nameIs("@first"))},

      // names
      {"Variables starting with '%' must be defined in kernels or functions",
       in<DirectiveVariable>("&number", nameIs("%number"))},
      {"Identifiers starting with '&' must be defined outside of kernels and functions",
       in<DirectiveFbarrier>(nameIs("&fb"))},
      {"Arg segment variables must be defined as function parameters or in an arg scope",
       in<DirectiveVariable>("%unused", [](auto variable) { variable.segment(BRIG_SEGMENT_ARG); })},
      {"Identifier is not defined/declared or is not visible in the current scope",
       [](BrigContainer& program) {
         // This address is in &f, while "%to" lives in an argument scope of the kernel.
         const auto address = the<OperandAddress>(program, "%in");
         address.symbol(the<DirectiveVariable>(program, "%to"));
         return address;
       }},
      {"Identifier is not defined/declared or is not visible in the current scope",
       in<OperandFunctionRef>(
           [](auto reference) { reference.ref(the<DirectiveFunction>(*reference.container(), "&last")); })},
      {"Invalid reference to identifier; must refer definition (or first declaration if not defined)",
       in<OperandFunctionRef>(
           [](auto reference) { reference.ref(the<DirectiveFunction>(*reference.container(), "&f")); })},
      {"Invalid reference to symbol hidden in arg scope by an argument",
       [](BrigContainer& program) {
         // The new name hides the private "%other" of the kernel, which the load in the same scope
         // still refers to.
         the<DirectiveVariable>(program, "%to").name("%other");
         return the<OperandAddress>(program, "%other");
       }},
      {"Variable cannot be used as both an input and an output argument",
       [](BrigContainer& program) {
         // List 0 holds the outputs of the first call, list 1 its inputs. Afterwards both hold
         // "%out", and the variable itself is blamed.
         const DirectiveVariable output = the<OperandArgumentList>(program).elements()[0];
         the<OperandArgumentList>(program, 1).elements().ref(0, output.brigOffset());
         return output;
       }},
  });
}

TEST(ValidatorDamage, RefusesSectionsWithoutTheirSize) {
  // A section without items: its size, 4, stored low byte first, counts the size field itself.
  const uint8_t empty[] = {4, 0, 0, 0};
  const auto check = [&](const std::vector<uint8_t>& directives) {
    const BrigContainer::Bytes none{empty, sizeof empty};
    return complaintOf(BrigContainer(none, {directives.data(), directives.size()}, none, none, none));
  };
  const std::string head = "Error in .directives section, at offset ";
  EXPECT_EQ(check({}), head + "0:\nSection must start with 32-bit section size");
  EXPECT_EQ(check({3, 0, 0}), head + "0:\nSection must start with 32-bit section size");
  EXPECT_EQ(check({5, 0, 0, 0}), head + "0:\nSection must start with 32-bit section size");
  // In the checks before this one the size is missing, cut short or untrue. Here it is right, but
  // the 2 bytes after it are too few for an item's size and kind. The last check has a correct
  // layout and fails for want of a version.
  EXPECT_EQ(check({6, 0, 0, 0, 4, 0}), head + "4:\nLast item does not fit in section");
  EXPECT_EQ(check({4, 0, 0, 0}), head + "0:\nProgram must start with Version directive");
}

// From an image to its texts. What the validator lets pass can be printed without a complaint.
TEST(ValidatorDamage, SurvivesEveryDamagedWord) {
  BrigContainer program;
  ASSERT_TRUE(assemble(kProgram, program));
  ASSERT_EQ(complaintOf(program), "");
  for (const FileFormat format : {FILE_FORMAT_PLAIN, FILE_FORMAT_BIF}) {
    // One buffer serves all rounds, and each word is put back after its turn, so every image tried
    // has exactly one damaged word.
    std::vector<uint8_t> image = imageOf(program, format);
    unsigned unloaded = 0, refused = 0, passed = 0;
    for (size_t at = 0; at + 4 <= image.size(); at += 4) {
      const auto word = kcl::loadAs<uint32_t>(image.data() + at);
      for (const uint32_t other : {0u, 1u, 0xFFFFFFFFu}) {
        if (other == word) continue;
        kcl::storeAs(image.data() + at, other);
        BrigContainer loaded;
        std::ostringstream text;
        const bool isLoaded =
            BrigIO::load(loaded, format, *BrigIO::memoryReadingAdapter(image.data(), image.size(), text)) ==
            0;
        // Validation, printing and dumping run even when loading failed or the program was
        // refused: they must cope with whatever got loaded.
        Validator validator(loaded);
        const bool isValid = validator.validate(Validator::kWholeProgram, true);
        EXPECT_EQ(validator.getErrorMsg().empty(), isValid);
        const bool isPrinted = Disassembler(loaded).run(text) == 0;
        // One direction only: a refused program may still be printable, but one that passed must
        // print without error.
        EXPECT_TRUE(isPrinted || !isValid) << other << " at " << at;
        dump(loaded, text);
        ++(!isLoaded ? unloaded : isValid ? passed : refused);
      }
      kcl::storeAs(image.data() + at, word);
    }
    // Lower bounds rather than exact counts: they show that each of the three outcomes really
    // occurred, so the loop tested more than failed loads.
    EXPECT_GT(unloaded, 10u);
    EXPECT_GT(refused, 1000u);
    EXPECT_GT(passed, 10u);
  }
}

// Many calls over the same lists: few bytes, and hundreds of functions times hundreds of arguments for each.
TEST(ValidatorDamage, CallsMayNotShareLongLists) {
  std::string formals, locals, actuals, functions;
  for (int i = 0; i < 100; ++i) {
    const std::string comma = i ? ", " : "";
    formals += comma + "arg_u32 %a" + std::to_string(i);
    locals += "arg_u32 %a" + std::to_string(i) + ";";
    actuals += comma + "%a" + std::to_string(i);
    functions += comma + "&f";
  }
  // One call with 100 arguments and 100 candidate functions. The 300 calls added next are empty
  // and become long only when they are given the first one's lists.
  std::string text = kVersion + "function &f()(" + formals + "); kernel &k() { {" + locals + "call $d0 () (" +
                     actuals + ") [" + functions + "]; }";
  for (int i = 0; i < 300; ++i) text += "{ call $d0 (); }";
  BrigContainer program;
  ASSERT_TRUE(assemble(text + "};", program));
  const Inst first = program.insts().at(4);
  // Points the operands that hold lists at those of the first call, found at offset 4, and leaves
  // out number 1, the register. 301 calls times 100 functions times 100 arguments would mean about
  // three million comparisons for a small program, so such sharing is refused.
  for (const Inst inst : program.insts())
    if (inst.opcode() == BRIG_OPCODE_CALL)
      for (const unsigned i : {0, 2, 3}) inst.operand(i, first.operand(i));
  EXPECT_NE(complaintOf(program).find("Calls share too long lists of functions or arguments"),
            std::string::npos);
}
