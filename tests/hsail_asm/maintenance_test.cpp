/*
 * Exercises the passes that rework a filled container: joining declarations to definitions,
 * merging equal registers and gathering debug bytes. Each test appends items in order, runs a pass
 * and reads the references back. An item is a handle to a place in a section, so places are
 * compared, through at(). After optimizeOperands the operands behind a dropped one have moved, so
 * they are reached through a reference, not through the old handle.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "hsail_asm/container.h"

using namespace HSAIL_ASM;

namespace {
// Order of calls matters: a symbol belongs to the module begun last, and definitions are looked up
// with regard to that.
struct Program {
  BrigContainer brig;

  void beginModule() { brig.append<DirectiveVersion>(); }

  template <class T>
  T add(SRef name, BrigLinkage linkage, bool isDeclaration) {
    const T symbol = brig.append<T>();
    symbol.name(name);
    auto modifier = symbol.modifier();
    modifier.linkage(linkage);
    modifier.isDeclaration(isDeclaration);
    symbol.modifier(modifier);
    // The end of the section is where the next directive will land, so a new executable has an
    // empty body. A test that adds a body must set this again afterwards. Variables aren't
    // executables and skip it.
    if (const DirectiveExecutable executable = symbol)
      executable.nextTopLevelDirectiveRef(brig.directives().size());
    return symbol;
  }
  DirectiveFunction declare(SRef name, BrigLinkage linkage = BRIG_LINKAGE_NONE) {
    return add<DirectiveFunction>(name, linkage, true);
  }
  DirectiveFunction define(SRef name, BrigLinkage linkage = BRIG_LINKAGE_NONE) {
    return add<DirectiveFunction>(name, linkage, false);
  }
  OperandFunctionRef refer(const Directive& function) {
    const auto operand = brig.append<OperandFunctionRef>();
    operand.ref(function);
    return operand;
  }
  OperandReg reg(SRef name) {
    const auto operand = brig.append<OperandReg>();
    operand.reg(name);
    return operand;
  }
};

// Offsets count within the item's own section, so comparing a directive's with an operand's says
// nothing.
uint32_t at(const ItemBase& item) { return item.brigOffset(); }
}  // namespace

// A declaration without linkage finds its definition in its own module (&f), and an extern one in
// another module (&g, &v). The static &h doesn't look outside its module, and the extern &nowhere
// doesn't take the static definition in the third one, so both references stay on their
// declarations.
TEST(PatchDecl2Defs, ReferencesFollowTheDefinition) {
  Program p;
  p.beginModule();
  const auto declaredF = p.declare("&f");
  const auto declaredG = p.declare("&g", BRIG_LINKAGE_EXTERN);
  const auto staticH = p.declare("&h", BRIG_LINKAGE_STATIC);
  const auto unknown = p.declare("&nowhere", BRIG_LINKAGE_EXTERN);
  const auto definedF = p.define("&f");
  const auto v = p.add<DirectiveVariable>("&v", BRIG_LINKAGE_EXTERN, true);
  const OperandFunctionRef references[] = {p.refer(declaredF), p.refer(declaredG), p.refer(staticH),
                                           p.refer(unknown), p.refer(definedF)};
  const auto address = p.brig.append<OperandAddress>();
  address.symbol(v);
  const auto list = p.brig.append<OperandFunctionList>();
  // The item needs its room before the two offsets are written, or they would run past its end.
  p.brig.operands().growItem(at(list), 16);
  list.elementCount(2);
  list.elements().ref(0, at(declaredG));
  list.elements().ref(1, at(unknown));

  p.beginModule();
  const auto definedG = p.define("&g", BRIG_LINKAGE_EXTERN);
  const auto definedH = p.define("&h");
  const auto definedV = p.add<DirectiveVariable>("&v", BRIG_LINKAGE_EXTERN, false);
  p.beginModule();
  p.define("&nowhere", BRIG_LINKAGE_STATIC);

  p.brig.patchDecl2Defs();
  const uint32_t expected[] = {at(definedF), at(definedG), at(staticH), at(unknown), at(definedF)};
  for (int i = 0; i < 5; ++i) EXPECT_EQ(references[i].refRef(), expected[i]) << i;
  EXPECT_NE(references[2].refRef(), at(definedH));
  EXPECT_EQ(address.symbolRef(), at(definedV));
  EXPECT_EQ(list.elements().ref(0), at(definedG));
  EXPECT_EQ(list.elements().ref(1), at(unknown));
}

// The second %v is a definition of the same name, but it lies in the body of &f. The walk goes
// from &f straight to its next top-level directive and so doesn't offer it as a match.
TEST(PatchDecl2Defs, SymbolsInsideBodiesStayOut) {
  Program p;
  p.beginModule();
  const auto declared = p.add<DirectiveVariable>("%v", BRIG_LINKAGE_NONE, true);
  const auto function = p.define("&f");
  p.add<DirectiveVariable>("%v", BRIG_LINKAGE_NONE, false);
  // Moves the end of &f behind the variable just added; until then the variable counts as top
  // level.
  function.nextTopLevelDirectiveRef(p.brig.directives().size());
  const auto address = p.brig.append<OperandAddress>();
  address.symbol(declared);
  p.brig.patchDecl2Defs();
  EXPECT_EQ(address.symbolRef(), at(declared));

  // 0 and 4 lead back to before the function, where a walk that followed them would go round for
  // ever, and the last value leads far beyond the section. Reaching the end of the test is the
  // check.
  for (const uint32_t wrong : {0u, 4u, 0xFFFFFFFFu}) {  // the walk still ends
    function.nextTopLevelDirectiveRef(wrong);
    p.brig.patchDecl2Defs();
  }
}

// The second $s1 is dropped and its references go to the first. What lies behind it moves down by
// OperandReg::kSize, so $s2 has a new offset that both the instruction and the list of the control
// directive must follow. The wavesize lies in front and keeps its place.
TEST(OptimizeOperands, StoresEachRegisterOnce) {
  Program p;
  const auto first = p.reg("$s1");
  const auto value = p.brig.append<OperandWavesize>();
  const auto again = p.reg("$s1");
  const auto other = p.reg("$s2");
  const auto inst = p.brig.append<InstBasic>();
  inst.operand(0, again);
  inst.operand(1, value);
  inst.operand(2, other);
  inst.operand(3, first);
  const auto control = p.brig.append<DirectiveControl>();
  control.valueCount(1);
  control.values().ref(0, at(other));
  const uint32_t size = p.brig.operands().size();

  p.brig.optimizeOperands();
  EXPECT_EQ(p.brig.operands().size(), size - OperandReg::kSize);
  EXPECT_TRUE(p.brig.operands().isWellFormed());
  EXPECT_EQ(inst.operandRef(0), at(first));
  EXPECT_EQ(inst.operandRef(1), at(value));
  EXPECT_EQ(OperandReg(inst.operand(2)).reg(), "$s2");
  EXPECT_EQ(inst.operandRef(3), at(first));
  // An operand slot that was not set holds 0, meaning no operand, and must not be mapped to one.
  EXPECT_EQ(inst.operandRef(4), 0u);
  EXPECT_EQ(control.values().ref(0), inst.operandRef(2));
}

// When the second $s1 goes, the wavesize takes its place and $s2 lands exactly at the offset
// written below. A bad reference left as it was would then name $s2, so the pass has to change it
// to something that is neither 0 nor an operand.
TEST(OptimizeOperands, ReferencesToNoOperandStayBad) {
  Program p;
  p.reg("$s1");
  const auto again = p.reg("$s1");
  p.brig.append<OperandWavesize>();
  const auto last = p.reg("$s2");
  const auto inst = p.brig.append<InstBasic>();
  inst.set<uint32_t>(8, at(again) + OperandWavesize::kSize);  // no item begins here until `last` moves
  p.brig.optimizeOperands();
  EXPECT_NE(inst.operandRef(0), 0u);
  EXPECT_FALSE(inst.operand(0));

  // A section that can't be walked keeps its bytes.
  const uint32_t size = p.brig.operands().size();
  last.section()->writableBytes(4)[0] = 1;
  p.brig.optimizeOperands();
  EXPECT_EQ(p.brig.operands().size(), size);
}

TEST(OptimizeOperands, PassesOverItemsTooShortForTheirKind) {
  Program p;
  p.reg("$s1");
  const auto again = p.reg("$s1");
  // Changes the kind but not the size, so the item claims to be an address without the bytes for
  // an address's fields.
  p.brig.append<OperandWavesize>().set<uint16_t>(2, BRIG_OPERAND_ADDRESS);
  kcl::storeAs<uint32_t>(p.brig.insts().writableBytes(p.brig.insts().extend(4)), 4);  // a header alone
  const auto inst = p.brig.append<InstBasic>();
  inst.operand(0, again);
  p.brig.optimizeOperands();
  // The merge still happens around the short items: 4 is the offset of the first operand, the $s1
  // that was kept.
  EXPECT_EQ(inst.operandRef(0), 4u);
}

// Data counts from a string that is exactly "hsa_dwarf_debug" until a block end or a different
// string. That gives "a\0b" and "c", then "d" after the doubled string; the "no" blocks lie
// outside. The longer name "hsa_dwarf_debugger" must not match by its beginning.
TEST(DebugInformation, JoinsTheBlocksThatHoldDwarf) {
  BrigContainer brig;
  // The byte already present shows that extraction adds to the vector and doesn't clear it.
  std::vector<char> bytes = {'>'};
  brig.ExtractDebugInformationToVector(bytes);
  EXPECT_EQ(bytes.size(), 1u);

  const auto addString = [&](SRef text) { brig.appendTo<BlockString>(brig.debugInfo()).string(text); };
  const auto addBytes = [&](SRef data) { brig.appendTo<BlockNumeric>(brig.debugInfo()).data(data); };
  addBytes("no");
  addString("hsa_dwarf_debug");
  // The length is given because the data holds a zero byte, at which a plain C string would end.
  addBytes(SRef("a\0b", 3));
  addBytes("c");
  brig.appendTo<BlockEnd>(brig.debugInfo());
  addBytes("no");
  addString("hsa_dwarf_debug");
  addString("hsa_dwarf_debug");
  addBytes("d");
  addString("hsa_dwarf_debugger");
  addBytes("no");

  brig.ExtractDebugInformationToVector(bytes);
  const std::string expected("a\0bcd", 5);
  EXPECT_EQ(std::string(bytes.begin(), bytes.end()), ">" + expected);
  std::ostringstream out;
  brig.ExtractDebugInformationToStream(out);
  EXPECT_EQ(out.str(), expected);
}
