/*
 * Checks the legalizer in two ways: by the exact text it turns small blocks into, and by whether
 * the results stay the same. For the second, random straight-line blocks are legalized, cleaned of
 * moves, given fixed registers, assembled and run on a simulated wave, while the interpreter runs
 * the untouched text from the same starting values. Random programs with control flow are only
 * interpreted, before and after legalizing. All of this is repeatable, since instructions and
 * register contents come from seeded generators.
 */
#include "sc/lower/legalizer.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

#include "sc/brig/passes.h"
#include "sc/emit/device_code.h"
#include "sc/interp.h"
#include "sc/ir/builder.h"
#include "sc/ir/print.h"
#include "sc/ir/verify.h"
#include "sc/lower/latepasses.h"
#include "sc/lower/random_flow.h"
#include "wave/wave_state.h"

using namespace sc;

namespace {

// ---- what becomes of instructions, as text ----

std::string TextOf(const SCBlock& block) {
  std::string text;
  for (const SCInst* inst : block.insts) text += ToText(*inst) + "\n";
  return text;
}

// Wraps the instructions in a single block B0, legalizes it and returns that block's text. Both
// verifiers return their complaints as text, so joining them and comparing with "" shows whatever
// either one found. EXPECT is used because ASSERT can't stand in a function that returns a value.
std::string Legalized(TargetChip chip, const std::string& instructions) {
  TestCompiler c(chip);
  SCCFG* cfg = ParseIR(c.compiler, "B0\n" + instructions);
  TransformForLegality(cfg);
  EXPECT_EQ(VerifyCFG(*cfg) + VerifyValues(*cfg), "");
  return TextOf(*cfg->GetMainEntry());
}

// The text before has no block header, as Legalized adds it. The text after must match to the
// letter, with a newline behind each instruction and the numbers that new registers get.
struct Case {
  const char* before;
  const char* after;
};

// The short forms take a scalar or a literal only as the first source, so operands swap and the
// operation turns with them: sub becomes subrev, lt becomes gt. A multiply-add with both st2 and
// #3.5 fits no single instruction and splits in two. In the last case four instructions with a
// literal each take 8 dwords; a move with the literal and four short instructions take 6.
TEST(Legalizer, FindsTheShortestForm) {
  const Case cases[] = {
      {"vt9 = v_sub_f32 vt1, st2", "vt9 = v_subrev_f32 st2, vt1\n"},
      {"vt9 = v_add_f32 vt1, -vt2", "vt9 = v_sub_f32 vt1, vt2\n"},
      {"vt9 = v_lshl_b32 vt1, #100", "vt9 = v_lshlrev_b32 #100, vt1\n"},
      {"vt9 = v_mad_f32 vt1, vt2, #3.5", "vt9 = v_madak_f32 vt1, vt2, #3.5\n"},
      {"vt9 = v_mad_f32 -vt1, #3.5, vt2", "vt9 = v_madmk_f32 vt1, #-3.5, vt2\n"},
      {"vt9 = v_mad_f32 vt1, -#3.5, vt2", "vt9 = v_madmk_f32 vt1, #-3.5, vt2\n"},
      {"vt9 = v_mad_f32 vt1, st2, #3.5", "vt10 = v_mul_f32 st2, vt1\nvt9 = v_add_f32 #3.5, vt10\n"},
      {"vcc = v_cmp_i32.lt vt1, st2", "vcc = v_cmp_i32.gt st2, vt1\n"},
      {"vt9 = v_mov_b32 -vt1", "vt9 = v_xor_b32 #0x80000000, vt1\n"},
      // Four instructions with one literal are shorter with a register.
      {"vt9 = v_xor_b32 #1000, vt1\n vt10 = v_xor_b32 #1000, vt2\n vt11 = v_or_b32 #1000, vt3\n"
       "vt12 = v_and_b32 vt1, #1000",
       "vt13 = v_mov_b32 #1000\nvt9 = v_xor_b32 vt13, vt1\nvt10 = v_xor_b32 vt13, vt2\n"
       "vt11 = v_or_b32 vt13, vt3\nvt12 = v_and_b32 vt1, vt13\n"},
  };
  for (const Case& c : cases) EXPECT_EQ(Legalized(SCCHIP_SABREL, c.before), c.after);
}

// New registers count on from the highest number of their own kind: vt10 after vt9, but st0 where
// the text has no scalar. A 64-bit constant is split by halves, so 0x900000007 becomes 7 and 9.
// The 12-byte load grows to 16 because there is no load of three dwords. Byte 3 of vt2 has to be
// shifted down by 24 before a byte store can take it. Results that only scalar registers can
// receive are moved to vector ones afterwards.
TEST(Legalizer, MovesWhatInstructionsCannotRead) {
  const Case cases[] = {
      {"st9 = s_add_u32 #1000, #2000",
       "st10 = s_mov_b32 #2000 {legalizer_move}\nst9 = s_add_u32 #1000, st10\n"},
      {"st9:8 = s_and_b64 st1:8, #0x900000007:8",
       "st10 = s_mov_b32 #7\nst11 = s_mov_b32 #9\nst12:8 = merge st10, st11\n"
       "st9:8 = s_and_b64 st1:8, st12:8\n"},
      {"st9:12 = s_load_dword st1:8, #4094",
       "st10 = s_mov_b32 #4094 {legalizer_move}\nst9:16 = s_load_dword st1:8, st10\n"},
      {"vt9 = buffer_load_dword vt1, st4:16, #4096",
       "st5 = s_mov_b32 #4096 {legalizer_move}\nvt9 = buffer_load_dword vt1, st4:16, st5\n"},
      {"buffer_store_byte vt1, vt2[3:1], st4:16, #0",
       "vt3 = v_lshrrev_b32 #24, vt2\nbuffer_store_byte vt1, vt3, st4:16, #0\n"},
      {"flat_store_dword st1:8, vt1",
       "vt2 = v_mov_b32 st1 {legalizer_move}\nvt3 = v_mov_b32 st1[4:4] {legalizer_move}\n"
       "vt4:8 = merge vt2, vt3\nflat_store_dword vt4:8, vt1\n"},
      {"vt9:8 = s_memtime",
       "st0:8 = s_memtime\nvt10 = v_mov_b32 st0\nvt11 = v_mov_b32 st0[4:4]\nvt9:8 = merge vt10, vt11\n"},
      {"vt9 = v_readfirstlane_b32 vt1", "st0 = v_readfirstlane_b32 vt1\nvt9 = v_mov_b32 st0\n"},
      // It reads VCC, where the mask has to be brought.
      {"vt9 = v_div_fmas_f32 vt1, vt2, vt3, b1", "vt9, vcc = v_div_fmas_f32 vt1, vt2, vt3, b1\n"},
  };
  for (const Case& c : cases) EXPECT_EQ(Legalized(SCCHIP_SABREL, c.before), c.after);
}

// Five dwords are refused, although three are widened to four in the test above. A scalar load
// can't take a vector address, since each lane could have another one. An instruction without
// operands must pass unchanged.
TEST(Legalizer, RefusesWhatHasNoForm) {
  EXPECT_THROW(Legalized(SCCHIP_SABREL, "st9:20 = s_load_dword st1:8, #0"), CompileError);
  EXPECT_THROW(Legalized(SCCHIP_SABREL, "st9 = s_load_dword vt1:8, #0"), CompileError);
  EXPECT_EQ(Legalized(SCCHIP_SABREL, "s_dcache_inv"), "s_dcache_inv\n");
}

// The address vt2 is read once at the top and twice after the filler. With 200 instructions
// between, the old sum is still used; with 300 it is computed again, once for both late reads. The
// fillers then occupy vt10 to vt309, hence the new vt310.
TEST(Legalizer, ComputesFarAddressesAgain) {
  const auto read = [](uint32_t distance) {
    std::string text = "lds0 = init_opnd\nvt2 = v_add_i32 vt1, #100\nvt3 = ds_read_b32 vt2, lds0\n";
    for (uint32_t i = 0; i < distance; ++i) text += "vt" + std::to_string(10 + i) + " = v_not_b32 vt1\n";
    text = Legalized(SCCHIP_SABREL, text + "vt4 = ds_read_b32 vt2, lds0\nvt5 = ds_read_b32 vt2, lds0");
    // Keeps what follows the last filler: "not_b32 vt1" has 11 characters and the newline is the
    // twelfth.
    return text.substr(text.rfind("not_b32 vt1") + 12);
  };
  EXPECT_EQ(read(200), "vt4 = ds_read_b32 vt2, lds0\nvt5 = ds_read_b32 vt2, lds0\n");
  EXPECT_EQ(read(300),
            "vt310 = v_add_i32 #100, vt1\nvt4 = ds_read_b32 vt310, lds0\nvt5 = ds_read_b32 vt310, lds0\n");
}

// ---- what the chip computes afterwards ----

// A block of operations on few registers and constants of all sorts.
class RandomBlock {
 public:
  // Makes 1 to 12 instructions. They are independent of each other: results are numbered from 100,
  // while sources have numbers below 40, so a wrong value points to the instruction that made it.
  explicit RandomBlock(uint32_t seed) : random_(seed) {
    for (uint32_t count = 1 + Below(12); count > 0; --count) Instruction();
  }
  const std::string& text() const { return text_; }

 private:
  struct Operation {
    const char* name;
    char sort;           // i: integers, f: floats, b: bytes of floats too
    const char* widths;  // of the result and the sources, in dwords; m: a lane mask; c: a constant
  };

  // The distribution classes of the standard library may differ between implementations, the raw
  // generator may not. The remainder keeps a seed meaning the same block everywhere.
  uint32_t Below(uint32_t limit) { return random_() % limit; }

  const Operation& Choose() {
    static constexpr Operation kOperations[] = {
        {"v_mov_b32", 'f', "11"},       {"v_mov_b32", 'i', "11"},        {"v_not_b32", 'i', "11"},
        {"v_add_i32", 'i', "111"},      {"v_sub_i32", 'i', "111"},       {"v_subrev_i32", 'i', "111"},
        {"v_and_b32", 'i', "111"},      {"v_xor_b32", 'i', "111"},       {"v_lshl_b32", 'i', "111"},
        {"v_lshr_b32", 'i', "111"},     {"v_ashr_i32", 'i', "111"},      {"v_min_i32", 'i', "111"},
        {"v_mul_u32_u24", 'i', "111"},  {"v_mul_lo_u32", 'i', "111"},    {"v_bfm_b32", 'i', "111"},
        {"v_bfe_i32", 'i', "1111"},     {"v_alignbit_b32", 'i', "1111"}, {"v_mad_u32_u24", 'i', "1111"},
        {"v_cndmask_b32", 'i', "1m11"}, {"v_addc_u32", 'i', "111m"},     {"v_subb_u32", 'i', "111m"},
        {"v_lshl_b64", 'i', "221"},     {"v_ashr_i64", 'i', "221"},      {"v_mov_b64", 'i', "22"},
        {"v_mov_b64", 'f', "22"},       {"v_cmp_i32", 'i', "m11"},       {"v_cmp_u64", 'i', "m22"},
        {"v_cmp_f32", 'f', "m11"},      {"v_cmp_f64", 'f', "m22"},       {"v_add_f32", 'f', "111"},
        {"v_sub_f32", 'f', "111"},      {"v_mul_f32", 'f', "111"},       {"v_max_f32", 'f', "111"},
        {"v_fma_f32", 'f', "1111"},     {"v_mad_f32", 'f', "1111"},      {"v_add_f64", 'f', "222"},
        {"v_fma_f64", 'f', "2222"},     {"v_cvt_f32_u32", 'i', "11"},
    };
    return kOperations[Below(std::size(kOperations))];
  }

  // Writes one line from the width string, whose first character is the result and whose others
  // are the sources. "1m11" with number 105 gives "vt105 = v_cndmask_b32 " and then a mask and two
  // dwords.
  void Instruction() {
    static const char* const kConditions[] = {".eq", ".ne", ".gt", ".ge", ".lt", ".le", ".nlt", ".lg"};
    const Operation& operation = Choose();
    const char* width = operation.widths;
    const std::string num = std::to_string(next_++);
    text_ += *width == 'm' ? "b" + num : "vt" + num + (*width == '2' ? ":8" : "");
    text_ += " = " + std::string(operation.name);
    // The last two conditions exist for floats only, so integers choose among the first six.
    if (*width == 'm') text_ += kConditions[Below(operation.sort == 'f' ? 8 : 6)];
    for (const char* comma = " "; *++width; comma = ", ") text_ += comma + Source(operation.sort, *width);
    // Only 32-bit float results get output modifiers; masks and 64-bit results are left out.
    if (operation.sort == 'f' && operation.widths[0] == '1') text_ += Modifiers();
    text_ += "\n";
  }

  std::string Modifiers() {
    static const char* const kModifiers[] = {" {clamp}", " {omod mul2}", " {omod div2, clamp}"};
    return Below(6) ? "" : kModifiers[Below(3)];
  }

  std::string Source(char sort, char width) {
    if (width == 'm')
      return Below(4) ? "b" + std::to_string(1 + Below(2)) : "#" + std::to_string(int(Below(90)) - 9) + ":8";
    const std::string size = width == '2' ? ":8" : "";
    if (Below(3) == 0) return Constant(sort, width == '2');
    // The number says what the register holds: see Value.
    const uint32_t num = 10 * (sort == 'f') + 20 * (width == '2') + Below(3) + 1;
    // Numbers 1 to 3 hold integers, 11 to 13 floats, 21 to 23 wide integers and 31 to 33 doubles.
    // ValueOf relies on these ranges to fill in sensible values.
    std::string source = (Below(2) ? "vt" : "st") + std::to_string(num) + size;
    if (sort == 'f') {
      if (Below(5) == 0) source = "|" + source + "|";
      if (Below(5) == 0) source = "-" + source;
    } else if (width == '1' && !known_.insert(source).second && Below(3) == 0) {
      // A part is written as byte offset and size, so [3:1] is the top byte. The first read of a
      // register is always whole; only later ones may take a part.
      const char* const kParts[] = {"[0:1]", "[3:1]", "[0:2]", "[2:2]"};
      source += kParts[Below(4)];
      if (Below(2)) source = "sext(" + source + ")";
    }
    return source;
  }

  std::string Constant(char sort, bool wide) {
    // Some of these can be encoded inside an instruction and some need a literal, so both paths of
    // the legalizer are taken.
    static constexpr double kFloats[] = {0.5, -4, 1.75, 1e6};
    // The last constant needs more than 32 bits and is chosen for wide sources only.
    static constexpr int64_t kInts[] = {3, -7, 100, 0x12345678, 0x80000000, 0x123456789a};
    if (sort == 'i')
      return "#" + std::to_string(wide ? kInts[Below(6)] : static_cast<int32_t>(kInts[Below(5)])) +
             (wide ? ":8" : "");
    // The four floats have a low dword of zero when written as doubles. Adding 1e-9 to some of the
    // wide ones fills the low dword, so that the constant can't be rebuilt from its high half
    // alone.
    const double value = kFloats[Below(4)] + (wide && Below(4) == 0 ? 1e-9 : 0);
    const auto single = static_cast<float>(value);
    int64_t bits = 0;
    std::memcpy(&bits, wide ? static_cast<const void*>(&value) : &single, wide ? 8 : 4);
    return "#" + std::to_string(bits) + (wide ? ":8" : "");
  }

  std::mt19937 random_;
  uint32_t next_ = 100;
  std::set<std::string> known_;  // registers that were read as a whole
  std::string text_;
};

// What a register holds before the block. The scalar ones are those of the first lane.
uint64_t ValueOf(const SCOperand& reg, uint32_t lane) {
  // The seed depends only on the register and, for vectors, the lane. The machine and the
  // interpreter can therefore ask separately and get the same value, and a scalar is equal for all
  // lanes.
  std::mt19937_64 random(static_cast<uint64_t>(reg.kind * 1000 + reg.num) * 64 + (reg.IsVector() ? lane : 0));
  random.discard(3);
  const double value = static_cast<double>(random() % 100000) / 64.0 - 700;
  const auto single = static_cast<float>(value);
  // Shifts by 0, 20 or 40, so that small numbers turn up as well as large ones. The float ranges
  // below overwrite these bits.
  uint64_t bits = random() >> (random() % 3 * 20 % 64);
  if (reg.num > 30 && reg.num < 40) std::memcpy(&bits, &value, 8);
  if (reg.num > 10 && reg.num < 20) std::memcpy(&bits, &single, 4);
  return reg.size == 4 ? static_cast<uint32_t>(bits) : bits;
}

// Of all lanes, by kind and number of the register.
using Results = std::map<std::pair<SCRegType, int32_t>, std::vector<uint64_t>>;

// A legal block with each value in a register of its own, run by the chip.
class OnDevice {
 public:
  // The block is looked up in code_, which is why code_ has to be declared before block_.
  OnDevice(TargetChip chip, const std::string& text)
      : code_(chip, text + "s_endpgm"), block_(*code_.cfg->GetMainEntry()) {}

  // Has to come before Run, which gives the registers fixed numbers. The cleanup runs too, so that
  // moves it shares or drops are covered by the comparison of results.
  void Legalize() {
    TransformForLegality(code_.cfg);
    EXPECT_EQ(VerifyCFG(*code_.cfg) + VerifyValues(*code_.cfg), "");
    TransformForMoveCleanup(code_.cfg);
    EXPECT_EQ(VerifyCFG(*code_.cfg) + VerifyValues(*code_.cfg), "");
  }
  std::string Text() const { return TextOf(block_); }

  // The chip's bus brings one scalar value to a vector instruction.
  void ExpectFewScalars() {
    for (const SCInst* inst : block_.insts) {
      if (!inst->IsAlu() || !inst->IsVector()) continue;
      // A register read twice counts once, but its two halves count separately. A literal takes
      // the same bus as a scalar register, so st1 together with a literal makes two and fails.
      std::set<std::pair<uint64_t, uint32_t>> scalars;
      for (uint32_t i = 0; i < inst->NumFunctionalInputs(); ++i) {
        const SCOperand* source = inst->GetSrcOperand(i);
        if (!source->IsVector() && !source->IsImmed())
          scalars.emplace(source->num, source->kind + 100 * inst->GetSrcSubLoc(i));
        else if (IsLiteral(source))
          scalars.emplace(source->Immed(), 0);
      }
      EXPECT_LE(scalars.size(), 1u) << ToText(*inst);
    }
  }

  // Registers are fixed first, since the assembler needs real numbers. The callbacks then fill
  // each register before the first instruction and read it after the last. Results are stored
  // under the old kind and number, by which the caller knows them.
  Results Run() {
    PlaceValues();
    wave::Kernel kernel;
    // The two enumerations have to list the chips in the same order, counted from SCCHIP_VESSA.
    kernel.chip = static_cast<wave::Chip>(code_.compiler->targetChip - SCCHIP_VESSA);
    const Vector<uint32_t>& words = code_.Assemble();
    kernel.code.assign(words.begin(), words.end());
    wave::Machine machine;
    Results results;
    machine.onStart = [&](wave::Wave& w) {
      for (const auto& [reg, was] : places_)
        for (uint32_t lane = 0; lane < wave::laneCount; ++lane) Write(w, *reg, lane, ValueOf(was, lane));
    };
    machine.onEnd = [&](wave::Wave& w) {
      for (const auto& [reg, was] : places_)
        for (uint32_t lane = 0; lane < wave::laneCount; ++lane)
          results[{was.kind, was.num}].push_back(Read(w, *reg, lane));
    };
    machine.run(kernel, {});
    return results;
  }

 private:
  bool IsLiteral(const SCOperand* source) {
    return source->IsImmed() && source->size == 4 &&
           !code_.compiler->target->CanEncodeImmediate32(static_cast<uint32_t>(source->Immed()));
  }

  // Merges are replaced only after their operands are placed, because the copies are addressed by
  // the final number of the result.
  void PlaceValues() {
    for (SCInst* inst : block_.insts) {
      for (const SCInst::src_desc& source : inst->Srcs()) Place(source.operand);
      for (SCOperand* dst : inst->Dsts()) Place(dst);
      if (inst->Is(op::merge)) CopyPieces(inst);
    }
  }

  void Place(SCOperand* reg) {
    if (!reg || !reg->IsTemp()) return;
    // The old kind and number are kept before the operand is changed in place. All readers share
    // the operand, so they follow, and meeting it again does nothing as it is no longer a temp.
    const SCOperand was = *reg;
    int32_t& next = reg->IsVector() ? nextVector_ : nextScalar_;
    reg->kind = reg->IsVector() ? SCREG_V_FIX : SCREG_S_FIX;
    reg->num = next;
    // Scalars always take two registers, so that a 64-bit one starts at an even number as the chip
    // demands. Vectors need no alignment: after vt1 in v0, a 64-bit value takes v1 and v2, and the
    // next one starts at v3.
    next += reg->kind == SCREG_S_FIX || reg->size == 8 ? 2 : 1;
    places_.emplace_back(reg, was);
  }

  // A merge is no machine instruction, so each piece is moved to its dword of the result: piece 0
  // to the register itself, piece 1 to the next one.
  void CopyPieces(SCInst* merge) {
    SCBuilder b = SCBuilder(code_.compiler).Before(merge);
    for (uint32_t i = 0; i < merge->NumSrcs(); ++i) {
      SCInst* copy = b.run(merge->Dst()->IsVector() ? op::v_mov_b32 : op::s_mov_b32, SCSource(merge, i));
      copy->SetDstRegWithSize(0, merge->Dst()->kind, merge->Dst()->num + static_cast<int32_t>(i), 4);
    }
    block_.Remove(merge);
  }

  static uint32_t& Word(wave::Wave& w, const SCOperand& reg, uint32_t lane, uint32_t i) {
    const uint32_t num = static_cast<uint32_t>(reg.num) + i;
    return reg.IsVector() ? w.vector[num][lane] : w.scalar[num];
  }
  static void Write(wave::Wave& w, const SCOperand& reg, uint32_t lane, uint64_t value) {
    for (uint32_t i = 0; i < reg.size / 4u; ++i)
      Word(w, reg, lane, i) = static_cast<uint32_t>(value >> 32 * i);
  }
  static uint64_t Read(wave::Wave& w, const SCOperand& reg, uint32_t lane) {
    uint64_t value = 0;
    // The word is widened before the shift, as shifting 32 bits by 32 is undefined.
    for (uint32_t i = 0; i < reg.size / 4u; ++i) value |= uint64_t{Word(w, reg, lane, i)} << 32 * i;
    return value;
  }

  DeviceCode code_;
  SCBlock& block_;
  std::vector<std::pair<SCOperand*, SCOperand>> places_;  // and what was there
  int32_t nextVector_ = 0;
  int32_t nextScalar_ = 0;
};

// Runs the text both ways and compares each result in each lane. The trace is made before Run, so
// that a failure shows the legalized block with the numbers of the text.
void ExpectSameResults(TargetChip chip, const std::string& text) {
  OnDevice device(chip, text);
  device.Legalize();
  SCOPED_TRACE("on chip " + std::to_string(chip) + "\n" + text + "became\n" + device.Text());
  device.ExpectFewScalars();
  Results results;
  try {
    results = device.Run();
  } catch (const CompileError&) {
    FAIL() << "can't be encoded";
  }

  // The interpreter gets a fresh parse, as the first copy was changed by legalizing.
  TestCompiler c(chip);
  SCCFG* cfg = ParseIR(c.compiler, "B0\n" + text);
  IRMemory memory;
  IRGroup group(*cfg, memory, wave::laneCount);
  for (const SCInst* inst : cfg->GetMainEntry()->insts)
    for (const SCInst::src_desc& source : inst->Srcs())
      for (uint32_t lane = 0; lane < wave::laneCount && !source.operand->IsConstant(); ++lane)
        group.Set(source.operand, ValueOf(*source.operand, lane), lane);
  group.Run();
  for (const SCInst* inst : cfg->GetMainEntry()->insts)
    for (uint32_t lane = 0; lane < wave::laneCount; ++lane) {
      const SCOperand& dst = *inst->Dst();
      // Looks the result up by its number in the text, so the passes have to keep that number; a
      // result that vanished throws here.
      const uint64_t result = results.at({dst.kind, dst.num}).at(lane);
      const auto expected = dst.size == 4 ? group.Get<uint32_t>(&dst, lane) : group.Get<uint64_t>(&dst, lane);
      if (dst.kind == SCREG_BOOL)
        ASSERT_EQ(result >> lane & 1, expected >> lane & 1) << ToText(*inst);
      else
        ASSERT_EQ(result, expected) << ToText(*inst) << " in lane " << lane;
    }
}

TEST(Legalizer, KeepsWhatBlocksCompute) {
  for (TargetChip chip : {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL})
    for (uint32_t seed = 0; seed < 60 && !HasFailure(); ++seed)
      ExpectSameResults(chip, RandomBlock(seed).text());
}

// ---- whole programs ----

constexpr uint32_t kWorkitems = 8;

// The registers match what RandomFlow expects: the address of the output in v0 and v1, the
// work-item's index in v2. Work-item i stores its word at out + 4 * i.
std::vector<uint32_t> ResultsOf(const SCCFG& cfg) {
  IRMemory memory;
  const uint64_t out = memory.Allocate(4 * kWorkitems);
  IRGroup group(cfg, memory, kWorkitems);
  for (uint32_t i = 0; i < kWorkitems; ++i)
    group.vgprs[i] = {static_cast<uint32_t>(out), static_cast<uint32_t>(out >> 32), i};
  group.Run();
  return memory.Get<uint32_t>(out, kWorkitems);
}

TEST(Legalizer, KeepsWhatProgramsCompute) {
  for (bool structured : {true, false})
    for (uint32_t seed = 0; seed < 50 && !HasFailure(); ++seed) {
      TestCompiler c;
      SCCFG* cfg = ParseIR(c.compiler, RandomFlow(seed, structured).Text());
      BuildSSA(cfg);
      // The expected words have to be taken now, since legalizing changes this same graph.
      const std::vector<uint32_t> expected = ResultsOf(*cfg);
      TransformForLegality(cfg);
      ASSERT_EQ(VerifyCFG(*cfg) + VerifyValues(*cfg), "") << ToText(*cfg);
      EXPECT_EQ(ResultsOf(*cfg), expected) << ToText(*cfg);
    }
}

// Lanes that take turns use the same scalar registers.
TEST(Legalizer, CarriesScalarValuesPastOtherLanes) {
  TestCompiler c;
  SCCFG* cfg = ParseIR(c.compiler, R"(
    B0 -> B1
      b1 = v_cmp_u32.eq vt1, #0
    B1 -> B2, B6
      s_cbranch_fork b1, B6
    B2 -> B3, B4
      b2 = v_cmp_u32.lt vt1, #5
      st2:8 = s_load_dword st1:8, #0
      b3 = s_and_b64 b1, b2
      s_cbranch_fork b1, B4
    B3 -> B5
    B4 -> B5
    B5 -> B7
      vt2 = v_cndmask_b32 b2, #1, #2
      vt3 = v_cndmask_b32 b3, #1, #2
      vt4 = v_mov_b32 st2[4:4]
    B6 -> B7
    B7
  )");
  // What B5 reads from B2 has to survive B3 and B4, which different lanes may run one after the
  // other. The loaded pair is kept in vt6 and vt7 and read back from the first lane. The mask b2
  // is simply compared again, as vt1 is still there, while b3 goes through vt5 as 0 or -1.
  TransformForLegality(cfg);
  const std::string text = ToText(*cfg);
  // The parenthesis in "B2 (" finds the header of the block and not its name in a list of
  // successors.
  EXPECT_EQ(text.substr(text.find("B2 ("), text.find("B6 (") - text.find("B2 (")), R"(B2 (B1) -> B3, B4
  b2 = v_cmp_u32.lt vt1, #5
  st2:8 = s_load_dword st1:8, #0
  vt6 = v_mov_b32 st2
  vt7 = v_mov_b32 st2[4:4]
  b3 = s_and_b64 b1, b2
  vt5 = v_cndmask_b32 b3, #0, #-1
  s_cbranch_fork b1, B4
B3 (B2) -> B5
B4 (B2) -> B5
B5 (B3, B4) -> B7
  b4 = v_cmp_u32.lt vt1, #5
  vt2 = v_cndmask_b32 b4, #1, #2
  b5 = v_cmp_i32.ne vt5, #0
  vt3 = v_cndmask_b32 b5, #1, #2
  st3 = v_readfirstlane_b32 vt6
  st4 = v_readfirstlane_b32 vt7
  st5:8 = merge st3, st4
  vt4 = v_mov_b32 st5[4:4]
)");
}

TEST(Legalizer, TakesAScalarForAPhiBeforeTheForkThatLeadsToIt) {
  TestCompiler c;
  SCCFG* cfg = ParseIR(c.compiler, R"(
    B0 -> B1
      b1 = v_cmp_u32.eq vt1, #0
      st2 = s_load_dword st1:8, #0
    B1 -> B2, B3
      s_cbranch_fork b1, B3
    B2 -> B3
    B3
      vt2 = phi st2, #5
  )");
  TransformForLegality(cfg);
  const std::string text = ToText(*cfg);
  // The fork ends its block, so the copy for the edge from B1 has to stand right before it. The
  // constant needs no copy and stays in the phi.
  EXPECT_NE(text.find("vt3 = merge st2\n  s_cbranch_fork"), std::string::npos) << text;
  EXPECT_NE(text.find("vt2 = phi vt3, #5"), std::string::npos) << text;
}

}  // namespace
