/*
 * Compares what dump and dumpItem write with expected strings, down to the spaces. Some containers
 * are assembled from HSAIL, others are built item by item with append, so that a field can hold a
 * value of the test's choice. textOf captures the whole text of an item or a container, and
 * fieldsOf cuts from it the line of fields, which the tests of single items compare.
 */
#include "hsail_asm/dump.h"

#include <gtest/gtest.h>

#include <sstream>

#include "hsail_asm/parser.h"

using namespace HSAIL_ASM;

namespace {

template <class Item>
std::string textOf(const Item& item) {
  std::ostringstream out;
  dumpItem(out, item);
  return out.str();
}

std::string textOf(const BrigContainer& brig) {
  std::ostringstream out;
  dump(brig, out);
  return out.str();
}

// The fields of an item: what stands on its second line.
template <class Item>
std::string fieldsOf(const Item& item) {
  const std::string text = textOf(item);
  const size_t start = text.find("\n\t") + 2;
  // The 1 taken off is the newline that ends the text. An item without fields has an empty second
  // line and gives "".
  return text.substr(start, text.size() - 1 - start);
}

// Sets the type and the raw bytes and leaves other fields as append made them, which is why
// elementCount is 0 in the expected text of a variable's values.
template <class T>
T appendValue(BrigContainer& brig, BrigTypeX type, std::vector<uint8_t> bytes) {
  const T item = brig.append<T>();
  item.type(type);
  if constexpr (std::is_same_v<T, OperandImmed>)
    setImmedImpl(item, bytes.data(), bytes.size(), type);
  else
    item.data({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  return item;
}

}  // namespace

TEST(Dump, ShowsEverySection) {
  BrigContainer brig;
  EXPECT_EQ(textOf(brig), "");
  ASSERT_TRUE(
      assemble("version 0:95:$full:$small;\npragma \"a\\tb\\\"\\xc8\";\n"
               "kernel &k() {\n  ld_v2_global_u32 ($s0, $s1), [$s2-1];\n};",
               brig));
  // Source positions count from 0, so the indented ld stands at 3:2. The kernel's three links all
  // read D@80, the end of the directives: 44 + 36. The offset -1 fills the low half alone, as
  // 4294967295.
  EXPECT_EQ(textOf(brig), R"(
D@4 DirectiveVersion(23) size=28 // 0:0
	code=I@4; profile=BRIG_PROFILE_FULL(1); machineModel=BRIG_MACHINE_SMALL(0); 

D@32 DirectivePragma(18) size=12 // 1:0
	code=I@4; name=S@4="a\tb\"\xc8"; 

D@44 DirectiveKernel(13) size=36 // 2:0
	code=I@4; name=S@16="&k"; inArgCount=0; outArgCount=0; firstInArg=D@80; firstScopedDirective=D@80; nextTopLevelDirective=D@80; instCount=2; allBits=0; linkage=0; isDeclaration=0; 

I@4 InstMem(10) size=36 // 3:2
	opcode=BRIG_OPCODE_LD(73); type=3; operands[0]=O@4; operands[1]=O@20; operands[2]=O@0; operands[3]=O@0; operands[4]=O@0; width=BRIG_WIDTH_1(1); segment=BRIG_SEGMENT_GLOBAL(2); allBits=0; aligned=0; equivClass=0; 

I@40 InstBasic(1) size=28
	opcode=BRIG_OPCODE_CODEBLOCKEND(1); type=0; operands[0]=O@0; operands[1]=O@0; operands[2]=O@0; operands[3]=O@0; operands[4]=O@0; 

O@4 OperandRegVector(3) size=16 // 3:19
	type=15; regCount=2; elementCount=2; regs=; 

O@20 OperandAddress(4) size=24 // 3:31
	symbol=D@0; reg=S@40="$s2"; offsetLo=4294967295; offset=4294967295; offsetHi=0; type=15; 
)");
}

TEST(Dump, ShowsFieldsOfEveryForm) {
  BrigContainer brig;
  const auto variable = brig.append<DirectiveVariable>();
  variable.type(BRIG_TYPE_U32);
  variable.segment(BrigSegment(99));
  // Needs both halves of the field: 2^32 + 5 is shown as dimHi=1, dimLo=5 and, joined, 4294967301.
  variable.dim((uint64_t(1) << 32) + 5);
  SymbolModifier modifier;
  modifier.linkage(BRIG_LINKAGE_EXTERN);
  modifier.isArray(true);
  variable.modifier(modifier);
  EXPECT_EQ(fieldsOf(variable),
            "code=I@0; name=S@0; init=D@0; type=3; segment=?"
            "?(99); align=0; dimLo=5; dim=4294967301; dimHi=1; "
            "allBits=18; linkage=2; isDeclaration=0; isConst=0; isArray=1; isFlexArray=0; ");
  EXPECT_EQ(fieldsOf(brig.append<BlockEnd>()), "");
  EXPECT_EQ(fieldsOf(brig.append<DirectiveSamplerInit>()),
            "allBits=0; filter=0; isUnnormalized=0; boundaryU=BRIG_BOUNDARY_CLAMP(1); "
            "boundaryV=BRIG_BOUNDARY_CLAMP(1); boundaryW=BRIG_BOUNDARY_CLAMP(1); ");
  EXPECT_EQ(fieldsOf(brig.append<DirectiveSignature>()),
            "code=I@0; name=S@0; inArgCount=0; outArgCount=0; args=; ");
  const auto labels = brig.append<DirectiveLabelInit>();
  EXPECT_EQ(fieldsOf(labels), "code=I@0; labelCount=0; labels={  }; ");
  labels.labelCount(1);
  // No directive lies at 77: a label is shown by its offset alone, without a look at the target.
  labels.labels().ref(0, 77);
  EXPECT_EQ(fieldsOf(labels), "code=I@0; labelCount=1; labels={ D@77 }; ");
}

TEST(Dump, ShowsValuesByTheirType) {
  struct Row {
    BrigTypeX type;
    std::vector<uint8_t> bytes;
    const char* text;  // "" when the type has no values
  };
  // Bytes are stored lowest first: {0, 0x3C} is the half 0x3C00, which is 1. Packed values are
  // written from the highest lane down, so 1, 2, 3, 4 becomes (4,3,2,1).
  const Row rows[] = {
      {BRIG_TYPE_S8, {0xFF}, "-1"},
      {BRIG_TYPE_U8, {0xFF}, "255"},
      {BRIG_TYPE_B1, {1}, "1"},
      {BRIG_TYPE_F16, {0, 0x3C}, "1.00000h"},
      {BRIG_TYPE_U8X4, {1, 2, 3, 4}, "_u8x4(4,3,2,1)"},
      {BRIG_TYPE_B128, {9, 0, 0, 0, 0, 0, 0, 0, 1}, "0X00000000000000010000000000000009"},
      {BRIG_TYPE_SAMP, {1, 2, 3, 4, 5, 6, 7, 8}, ""},
  };
  for (Row row : rows) {
    // The row lists nine bytes; the rest of the sixteen are zeros. The loop copies each row, so
    // the const table stays as it is.
    if (row.type == BRIG_TYPE_B128) row.bytes.resize(16);
    BrigContainer brig;
    const std::string number = std::to_string(row.type), text = row.text;
    EXPECT_EQ(fieldsOf(appendValue<OperandImmed>(brig, row.type, row.bytes)),
              "type=" + number + "; byteCount=" + std::to_string(row.bytes.size()) + "; " +
                  (text.empty() ? "" : "value=" + text + "; "));
    EXPECT_EQ(fieldsOf(appendValue<DirectiveVariableInit>(brig, row.type, row.bytes)),
              "code=I@0; elementCount=0; type=" + number + "; " +
                  (text.empty() ? "" : "values={ " + text + " }; "));
  }
}

TEST(Dump, ShowsTenValuesOfABlock) {
  // The number of values comes from the byte count: five bytes hold two whole u16 values and the
  // odd byte isn't shown. Twenty bytes make exactly ten values, which still appear without an
  // ellipsis.
  const auto valuesOf = [](size_t byteCount) {
    BrigContainer brig;
    const std::string text =
        fieldsOf(appendValue<DirectiveVariableInit>(brig, BRIG_TYPE_U16, std::vector<uint8_t>(byteCount)));
    return text.substr(text.find("values"));
  };
  EXPECT_EQ(valuesOf(0), "values={  }; ");
  EXPECT_EQ(valuesOf(5), "values={ 0, 0 }; ");
  EXPECT_EQ(valuesOf(20), "values={ 0, 0, 0, 0, 0, 0, 0, 0, 0, 0 }; ");
  EXPECT_EQ(valuesOf(24), "values={ 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, ...3 elems }; ");
}

TEST(Dump, PassesOverUnknownKinds) {
  BrigContainer brig;
  brig.append<BlockEnd>();
  // The middle item gets a kind that has no name. The dump steps over its four bytes and goes on
  // with the item at 12.
  brig.append<BlockEnd>().set<uint16_t>(2, 24);
  brig.append<BlockEnd>();
  EXPECT_EQ(textOf(brig), "\nD@4 BlockEnd(2) size=4\n\t\n\nD@12 BlockEnd(2) size=4\n\t\n");
}
