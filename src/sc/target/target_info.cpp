// The chips' compares and their inline constants.
#include "sc/target/target_info.h"

#include <algorithm>

#include "sc/ir/cfg.h"

namespace sc {
namespace {

// TargetInfo's constructor calls this before anything else, so a chip whose generation isn't
// SCGEN_PD is reported before any of its facts are used.
const ChipFacts& FactsFor(CompilerBase* compiler) {
  const ChipFacts& chip = FactsOf(compiler->targetChip);
  if (chip.generation != SCGEN_PD) compiler->Error(SCERR_UNKNOWN_CHIP);
  return chip;
}

// ---- compares ----

// The chips number compares in blocks: behind the block's first number each condition has its place, which is
// the same in all blocks of a sort.
struct CompareSort {
  // Each entry is an offset from a block's first number. The order must follow SCCmpCond, and a
  // condition added behind SCCMP_NLG needs a longer array and a new bound in ComparisonOpcode.
  int8_t places[SCCMP_NLG + 1];  // by SCCmpCond; -1: there is no such compare
  // Listed by place, not by condition. The first null ends the list, so a sort with an empty list
  // stays out of the tables of names and compares.
  const char* suffixes[16];
  // Exchanging twice has to lead back: lt at place 1 maps to gt at 4, which maps to 1, while eq at
  // 2 maps to itself.
  int8_t mirrored[16];  // the place that gives the same when the sources change places
};

// Negated compares also hold when a source is a NaN. That is why index 2, which is ne for
// integers, takes place 13, neq, and not place 5, lg, which is false for NaNs.
constexpr CompareSort kFloat = {
    {0, 2, 13, 4, 6, 1, 3, 5, 11, 9, 14, 12, 10},
    {"f", "lt", "eq", "le", "gt", "lg", "ge", "o", "u", "nge", "nlg", "ngt", "nle", "neq", "nlt", "tru"},
    {0, 4, 2, 6, 1, 5, 3, 7, 8, 12, 10, 14, 9, 13, 11, 15}};
// Integers have no NaNs, so the conditions from index 7 on have no numbers of their own here.
constexpr CompareSort kInt = {{0, 2, 5, 4, 6, 1, 3, -1, -1, -1, -1, -1, -1},
                              {"f", "lt", "eq", "le", "gt", "ne", "ge", "t"},
                              {0, 4, 2, 6, 1, 5, 3, 7}};
// Nobody exchanges the sources of these, so they aren't listed by number.
constexpr CompareSort kShort = {{0, 2, 5, 4, 6, 1, 3, -1, -1, -1, -1, -1, -1}, {}, {}};
constexpr CompareSort kScalar = {{-1, 0, -1, 2, 3, 4, 5, -1, -1, -1, -1, -1, -1}, {}, {}};
// The empty braces make each place 0 rather than -1, so ComparisonOpcode answers with the block's
// first number.
constexpr CompareSort kClass = {{}, {}, {}};  // one, whatever the condition

enum Encoding { kOld, kNew };  // of Vessa and Sabrel, of Brimmel and Quor

struct CompareBlock {
  SCOpcode opcode;
  const CompareSort& sort;
  int16_t first[2];  // by Encoding; -1: the chips have none
  const char* prefix;
  const char* type;
};

// Vector and scalar compares are numbered apart: v_cmp_f32 and s_cmp_i32 both start at 0 in the
// old encoding. The tables are indexed by number alone, so giving the scalar sort suffixes would
// overwrite vector entries.
constexpr CompareBlock kCompares[] = {
    {op::v_cmp_f16, kFloat, {-1, 32}, "v_cmp_", "_f16"},
    {op::v_cmpx_f16, kFloat, {-1, 48}, "v_cmpx_", "_f16"},
    {op::v_cmp_f32, kFloat, {0, 64}, "v_cmp_", "_f32"},
    {op::v_cmpx_f32, kFloat, {16, 80}, "v_cmpx_", "_f32"},
    {op::v_cmp_f64, kFloat, {32, 96}, "v_cmp_", "_f64"},
    {op::v_cmpx_f64, kFloat, {48, 112}, "v_cmpx_", "_f64"},
    {op::v_cmp_i32, kInt, {128, 192}, "v_cmp_", "_i32"},
    {op::v_cmpx_i32, kInt, {144, 208}, "v_cmpx_", "_i32"},
    {op::v_cmp_u32, kInt, {192, 200}, "v_cmp_", "_u32"},
    {op::v_cmpx_u32, kInt, {208, 216}, "v_cmpx_", "_u32"},
    {op::v_cmp_i64, kInt, {160, 224}, "v_cmp_", "_i64"},
    {op::v_cmpx_i64, kInt, {176, 240}, "v_cmpx_", "_i64"},
    {op::v_cmp_u64, kInt, {224, 232}, "v_cmp_", "_u64"},
    {op::v_cmpx_u64, kInt, {240, 248}, "v_cmpx_", "_u64"},
    {op::v_cmp_i16, kShort, {-1, 160}, "", ""},
    {op::v_cmpx_i16, kShort, {-1, 176}, "", ""},
    {op::v_cmp_u16, kShort, {-1, 168}, "", ""},
    {op::v_cmpx_u16, kShort, {-1, 184}, "", ""},
    {op::v_cmp_class_f16, kClass, {-1, 20}, "", ""},
    {op::v_cmpx_class_f16, kClass, {-1, 21}, "", ""},
    {op::v_cmp_class_f32, kClass, {136, 16}, "", ""},
    {op::v_cmpx_class_f32, kClass, {152, 17}, "", ""},
    {op::v_cmp_class_f64, kClass, {168, 18}, "", ""},
    {op::v_cmpx_class_f64, kClass, {184, 19}, "", ""},
    {op::s_cmp_i32, kScalar, {0, 0}, "", ""},
    {op::s_cmpsel_i32, kScalar, {0, 0}, "", ""},
    {op::s_cmp_u32, kScalar, {6, 6}, "", ""},
    {op::s_cmpsel_u32, kScalar, {6, 6}, "", ""},
};

Encoding EncodingOf(const ChipFacts& chip) { return chip.newCompares ? kNew : kOld; }

// The mnemonics of an encoding's compares, by their numbers.
struct CompareNames {
  char text[256][16];
};

// Returns the end of the text and writes no terminator, so that calls can be nested to append.
constexpr char* Write(char* out, const char* text) {
  while (*text) *out++ = *text++;
  return out;
}

constexpr CompareNames MakeNames(Encoding encoding) {
  // These zeros terminate the names. The longest, such as v_cmpx_nge_f32, have 14 characters and
  // fit into the 16 bytes with their terminator.
  CompareNames names{};
  for (const CompareBlock& block : kCompares) {
    for (int i = 0; i < 16 && block.first[encoding] >= 0 && block.sort.suffixes[i]; ++i) {
      char* name = names.text[block.first[encoding] + i];
      Write(Write(Write(name, block.prefix), block.sort.suffixes[i]), block.type);
    }
  }
  return names;
}

// The names need static storage because the entries of kCompareTables point into them.
constexpr CompareNames kNames[] = {MakeNames(kOld), MakeNames(kNew)};

using CompareTable = std::array<CompareOpEntry, 256>;

// An entry's index is its number. In the old encoding v_cmp_lt_f32 is 0 + 1 and its swapped number
// 0 + 4, v_cmp_gt_f32; in the new one they are 65 and 68. Numbers outside the listed blocks keep
// -1 and a null name.
constexpr CompareTable MakeCompares(Encoding encoding) {
  CompareTable table{};
  for (const CompareBlock& block : kCompares) {
    const int first = block.first[encoding];
    for (int i = 0; i < 16 && first >= 0 && block.sort.suffixes[i]; ++i) {
      CompareOpEntry& entry = table[first + i];
      entry.opcode = static_cast<int16_t>(first + i);
      entry.swapped = static_cast<int16_t>(first + block.sort.mirrored[i]);
      entry.name = kNames[encoding].text[first + i];
    }
  }
  return table;
}

constexpr CompareTable kCompareTables[] = {MakeCompares(kOld), MakeCompares(kNew)};

// ---- inline constants ----

// The bits of 0.5, -0.5, 1, -1, 2, -2, 4, -4 and 1 / (2 pi), in the order of their codes.
template <class T>
using FloatBits = std::array<T, 9>;
constexpr FloatBits<uint16_t> kHalfs = {0x3800, 0xb800, 0x3c00, 0xbc00, 0x4000,
                                        0xc000, 0x4400, 0xc400, 0x3118};
constexpr FloatBits<uint32_t> kFloats = {0x3f000000, 0xbf000000, 0x3f800000, 0xbf800000, 0x40000000,
                                         0xc0000000, 0x40800000, 0xc0800000, 0x3e22f983};
constexpr FloatBits<uint64_t> kDoubles = {0x3fe0000000000000, 0xbfe0000000000000, 0x3ff0000000000000,
                                          0xbff0000000000000, 0x4000000000000000, 0xc000000000000000,
                                          0x4010000000000000, 0xc010000000000000, 0x3fc45f306dc9c882};

// Codes 128 to 192 stand for 0 to 64, 193 to 208 for -1 to -16, and those from 240 on for the
// floats. Floats are matched by their bits: 0x3f800000, a 32-bit 1.0, gives 242, while negative
// zero gives kLiteral.
template <class T>
int EncodeInline(T value, const FloatBits<T>& floats, bool inverseTwoPi) {
  constexpr int kZero = 128, kMinusOne = 193, kOneHalf = 240;
  if (value <= 64) return kZero + static_cast<int>(value);
  // The complement of -1 is 0 and that of -16 is 15. Without the cast, ~ on 16 bits would yield a
  // negative int, which passes the next test for any value.
  const T complement = static_cast<T>(~value);
  if (complement < 16) return kMinusOne + static_cast<int>(complement);
  // 1 / (2 pi) has to stay last in the arrays, since chips without it just search one element
  // less.
  const size_t count = floats.size() - (inverseTwoPi ? 0 : 1);
  for (size_t i = 0; i < count; ++i)
    if (floats[i] == value) return kOneHalf + static_cast<int>(i);
  return TargetInfo::kLiteral;
}

}  // namespace

// The class must declare facts before compares_, because members are initialized in that order and
// facts choose the table.
TargetInfo::TargetInfo(CompilerBase* compiler)
    : facts(FactsFor(compiler)), compiler_(compiler), compares_(kCompareTables[EncodingOf(facts)]) {}

// ---- registers ----

// Clients don't know it for all devices. All that this compiler serves have 64 lanes.
int TargetInfo::GetWaveFrontSize() const {
  const uint32_t size = compiler_->clientState->wavefrontSize;
  return size != 0 ? static_cast<int>(size) : 64;
}

// With 256 registers and waves of 64, a group of 1024 makes 16 waves, four to a unit, which leaves
// 64 each. A group of 2560 puts ten on a unit, and 256 / 10 = 25 is rounded down to 24. If the
// group or wave size is 0, the limit is only rounded.
int TargetInfo::GetVectorRegisterLimit() const {
  uint64_t limit = compiler_->clientState->vectorRegisters;
  const uint64_t waveSize = compiler_->clientState->wavefrontSize;
  if (compiler_->maxGroupSize != 0 && waveSize != 0) {
    // The waves of a group run at the same time, spread over four units with registers of their own.
    // A program may name a bound above the largest group that they can hold.
    constexpr uint64_t kMostWaves = 40;
    const uint64_t waves = std::min((compiler_->maxGroupSize + waveSize - 1) / waveSize, kMostWaves);
    // Rounding up finds the fullest unit: five waves put two on one of them.
    limit /= (waves + 3) / 4;
  }
  return static_cast<int>(limit / 4 * 4);
}

// Flat scratch takes two registers. Without a cfg nothing is subtracted, so a limit read early may
// be two higher than a later one.
int TargetInfo::GetScalarRegisterLimit() const {
  const bool usesFlatScratch = compiler_->cfg && compiler_->cfg->flatScratchInit;
  const int limit = static_cast<int>(compiler_->clientState->scalarRegisters) - (usesFlatScratch ? 2 : 0);
  if (limit < 0) compiler_->Error(SCERR_OUT_OF_REGISTERS);
  return limit;
}

// ---- operations ----

bool TargetInfo::OpcodeIsSupported(SCOpcode opcode) const {
  return SCOpcodeInfoTable::Get(opcode).chips >> facts.column & 1;
}

// For v_cmp_f32 and the condition at index 2 this gives 0 + 13 in the old encoding and 64 + 13 =
// 77 in the new. The result is also -1 when the encoding lacks the block, as with v_cmp_f16 in the
// old one.
int TargetInfo::ComparisonOpcode(SCOpcode opcode, SCCmpCond cond) const {
  // Keeps the index within places.
  if (cond > SCCMP_NLG) return -1;
  for (const CompareBlock& block : kCompares) {
    if (block.opcode != opcode) continue;
    const int first = block.first[EncodingOf(facts)];
    const int place = block.sort.places[cond];
    return first < 0 || place < 0 ? -1 : first + place;
  }
  return -1;
}

// ---- floats ----

int TargetInfo::GetWidthOfFloatingInput(SCOpcode opcode) const {
  const SCOpcodeInfo& info = SCOpcodeInfoTable::Get(opcode);
  // The first source speaks for all of them.
  const int width = info.inputWidths[0];
  return info.inputType == SCTYPE_FLOAT && (width == 2 || width == 4 || width == 8) ? width : 0;
}

int TargetInfo::GetWidthOfFloatingOutput(SCOpcode opcode) const {
  if (opcode == op::v_cvt_pkrtz_f16_f32) return 2;  // two of them
  const SCOpcodeInfo& info = SCOpcodeInfoTable::Get(opcode);
  return info.outputType == SCTYPE_FLOAT ? info.outputWidth : 0;
}

bool TargetInfo::IsDenormModeSupported(SCOpcode opcode) const {
  if (SCOpcodeInfoTable::Get(opcode).flags & SCOP_DENORMS) return true;
  const bool convertsHalfs =
      opcode == op::v_cvt_f16_f32 || opcode == op::v_cvt_f32_f16 || opcode == op::v_cvt_pkrtz_f16_f32;
  return convertsHalfs && SupportsF16DenormModes();
}

// Inputs and output are looked up apart because a conversion can need both fields: a 4-byte input
// gives SCMODE_F32, a 2-byte output SCMODE_F16_F64 where the chip has modes for 16-bit floats.
ModeFields TargetInfo::OperandsControlledBy(SCOpcode opcode) const {
  const auto fieldOf = [this](int width) {
    switch (width) {
      case 2:
        return SupportsF16DenormModes() ? SCMODE_F16_F64 : SCMODE_F32;
      case 4:
        return SCMODE_F32;
      case 8:
        return SCMODE_F16_F64;
      default:
        return SCMODE_NONE;
    }
  };
  return {fieldOf(GetWidthOfFloatingInput(opcode)), fieldOf(GetWidthOfFloatingOutput(opcode))};
}

// ---- constants ----

int TargetInfo::EncodeImmediate16(uint16_t value) const {
  // Without inlineInverseTwoPi even 0 is a literal here, unlike in the wider encoders.
  return facts.inlineInverseTwoPi ? EncodeInline(value, kHalfs, true) : kLiteral;
}

int TargetInfo::EncodeImmediate32(uint32_t value) const {
  return EncodeInline(value, kFloats, facts.inlineInverseTwoPi);
}

int TargetInfo::EncodeImmediate64(uint64_t value) const {
  return EncodeInline(value, kDoubles, facts.inlineInverseTwoPi);
}

// A value of 0 also gives 0, so callers should ask EncodeImmediate64 first, which has the code 128
// for it.
uint32_t TargetInfo::EncodeImm64AsLiteral(SCOpcodeType type, uint64_t value) const {
  const auto low = static_cast<uint32_t>(value);
  const auto high = static_cast<uint32_t>(value >> 32);
  switch (type) {
    case SCTYPE_INT:
      // The literal's sign is extended: 0xffffffff80000000 gives 0x80000000, but 0x80000000 with a
      // zero upper half can't be made.
      return high == (low >> 31 ? 0xffffffff : 0) ? low : 0;
    case SCTYPE_UINT:
      return high == 0 ? low : 0;
    case SCTYPE_FLOAT:
      // The literal becomes the upper half, so 1.5, 0x3ff8000000000000, gives 0x3ff80000.
      return low == 0 ? high : 0;
    default:
      return 0;
  }
}

void TargetInfo::EncodeImmediateBuffer(uint32_t words[4], uint64_t address, bool translate,
                                       MTYPE memoryType) const {
  words[0] = static_cast<uint32_t>(address);
  // Only the address's lower 48 bits are kept, and the upper half of this word stays zero.
  words[1] = static_cast<uint32_t>(address >> 32) & 0xffff;
  words[2] = 0xffffffff;  // records
  words[3] = 0x00027fac;  // x, y, z, w of 32-bit floats
  // With translate and a memory type of 3 the word becomes 0x19027fac. The mask keeps larger types
  // out of the bits above 29.
  if (facts.typedMemory) words[3] |= (translate ? 1u << 24 : 0) | (memoryType & 7) << 27;
}

}  // namespace sc
