/*
 * Compares two executions of one randomly built instruction: the encoded words on the wave
 * executor and the IR on the interpreter. RandomInstruction picks results, sources and modifiers
 * in its constructor, Encode turns them into words, and ExpectSameResult gives both sides the same
 * register contents and compares the destinations lane by lane. Encode has to succeed before
 * ExpectSameResult, which runs the words that it left in the assembler. One random generator,
 * owned by the test, serves the whole sequence, so an added draw changes what follows.
 */
#include <gtest/gtest.h>

#include <random>

#include "sc/emit/device_code.h"
#include "sc/interp.h"
#include "sc/ir/print.h"
#include "wave/wave_state.h"

using namespace sc;

// Encodes instructions with random operands and modifiers, and runs them: the chip has to compute what the
// operation stands for, whatever form it took.

namespace {

constexpr SCOpcode kOperations[] = {
    op::v_mov_b32,     op::v_not_b32,        op::v_bfrev_b32,   op::v_ffbh_u32,     op::v_ffbl_b32,
    op::v_add_i32,     op::v_sub_i32,        op::v_subrev_i32,  op::v_addc_u32,     op::v_subb_u32,
    op::v_subbrev_u32, op::v_and_b32,        op::v_or_b32,      op::v_xor_b32,      op::v_lshl_b32,
    op::v_lshr_b32,    op::v_ashr_i32,       op::v_min_i32,     op::v_max_u32,      op::v_mul_i32_i24,
    op::v_mul_u32_u24, op::v_mul_hi_u32_u24, op::v_mul_lo_u32,  op::v_mul_hi_i32,   op::v_bcnt_u32_b32,
    op::v_bfm_b32,     op::v_bfe_i32,        op::v_bfi_b32,     op::v_alignbit_b32, op::v_mad_u32_u24,
    op::v_med3_i32,    op::v_sad_u32,        op::v_cndmask_b32, op::v_lshl_b64,     op::v_ashr_i64,
    op::v_mov_b64,     op::v_cmp_i32,        op::v_cmp_u32,     op::v_cmp_i64,      op::v_cmp_u64,
    op::v_cmp_f32,     op::v_cmp_f64,        op::v_add_f32,     op::v_sub_f32,      op::v_mul_f32,
    op::v_max_f32,     op::v_trunc_f32,      op::v_cvt_f32_u32, op::v_cvt_u32_f32,  op::v_fma_f32,
    op::v_add_f64,     op::v_mul_f64,        op::v_max_f64,     op::v_fma_f64,      op::s_add_i32,
    op::s_sub_u32,     op::s_mul_i32,        op::s_and_b64,     op::s_orn2_b64,     op::s_lshl_b64,
    op::s_ashr_i32,    op::s_bfe_u32,        op::s_min_i32,     op::s_mov_b32,      op::s_not_b64,
    op::s_add_u64,     op::s_cmpsel_i32,     op::s_cmpsel_u32,
};

class RandomInstruction {
 public:
  RandomInstruction(TargetChip chip, SCOpcode opcode, std::mt19937& random)
      : code_(chip, "v0 = init_opnd"), random_(random), inst_(MakeSCInst(code_.compiler, opcode)) {
    inst_->block = code_.cfg->GetMainEntry();
    ChooseResults();
    for (uint32_t i = 0; i < inst_->NumFunctionalInputs(); ++i) ChooseSource(i);
    // Below(13) gives conditions 0 to 12 for floats, Below(7) gives 0 to 6 for integers.
    if (inst_->IsCmp()) inst_->cond = static_cast<SCCmpCond>(Below(IsFloat() ? 13 : 7));
    if (inst_->Is(op::s_cmpsel_i32, op::s_cmpsel_u32)) inst_->cond = static_cast<SCCmpCond>(1 + Below(6));
    if (SCInstVectorAlu* alu = inst_->AsSCInstVectorAlu(); alu && IsFloat() && !inst_->IsCmp()) {
      alu->clamp = Below(8) == 0;
      // The chip ignores it where denormals are kept.
      if (inst_->GetOutputWidth(0) == 4 && Below(8) == 0)
        alu->outputModifier = static_cast<OutputModifier>(static_cast<int>(Below(4)) - 1);
    }
  }

  // False when the chip can't hold the instruction as it is.
  bool Encode() {
    try {
      code_.assembler.AssembleInst(inst_);
    } catch (const CompileError&) {
      return false;
    }
    code_.assembler.emitter.EmitSOpP(code_.assembler.HwOpcode(op::s_endpgm));
    return true;
  }

  void ExpectSameResult() {
    // The interpreter walks the block, so the instruction has to be in it before Run; Encode took
    // it on its own.
    code_.cfg->GetMainEntry()->Append(inst_);
    IRMemory memory;
    IRGroup group(*code_.cfg, memory, wave::laneCount);
    wave::Kernel kernel;
    kernel.chip = static_cast<wave::Chip>(code_.compiler->targetChip - SCCHIP_VESSA);
    const Vector<uint32_t>& words = code_.assembler.emitter.words;
    kernel.code.assign(words.begin(), words.end());
    SCOPED_TRACE(ToText(*inst_) + "\n" + ListingOf(code_.compiler->targetChip, words.begin(), words.size()));

    wave::Machine machine;
    // Fill draws values while the wave starts and hands them to the group too; the interpreter
    // runs in onEnd, when the wave's registers hold its results.
    machine.onStart = [&](wave::Wave& w) {
      for (const SCInst::src_desc& source : inst_->Srcs())
        if (!source.operand->IsConstant()) Fill(w, group, source.operand);
    };
    machine.onEnd = [&](wave::Wave& w) {
      group.Run();
      for (const SCOperand* dst : inst_->Dsts())
        for (uint32_t lane = 0; lane < wave::laneCount; ++lane) ExpectEqual(w, group, dst, lane);
    };
    machine.run(kernel, {});
  }

 private:
  uint32_t Below(uint32_t limit) { return random_() % limit; }
  bool IsFloat() const { return inst_->Info().inputType == SCTYPE_FLOAT; }
  bool IsScalar() const { return inst_->IsScalar(); }

  SCOperand* Register(SCRegType kind, int32_t num, uint32_t size) {
    return code_.compiler->irArena.New<SCOperand>(kind, num, static_cast<uint16_t>(size));
  }

  void ChooseResults() {
    const auto mask = [&](uint32_t i) {
      if (Below(2))
        inst_->SetDstRegWithSize(i, SCREG_VCC, 0, 8);
      else
        inst_->SetDstRegWithSize(i, SCREG_S_FIX, 6, 8);
    };
    if (inst_->IsCmp() && !IsScalar()) return mask(0);
    // The destination is register 4 three times in four, else 20, where ChooseSource puts source
    // 0.
    const auto size = static_cast<uint16_t>(inst_->GetOutputWidth(0));
    // At times the result overwrites a source.
    inst_->SetDstRegWithSize(0, IsScalar() ? SCREG_S_FIX : SCREG_V_FIX, Below(4) ? 4 : 20, size);
    const bool carries = inst_->Class() == SCInstClass::VectorOp2CarryIn ||
                         inst_->Is(op::v_add_i32, op::v_sub_i32, op::v_subrev_i32);
    if (carries && Below(2)) mask(1);
  }

  void ChooseSource(uint32_t i) {
    const uint32_t width = std::max(4u, (inst_->GetInputWidth(i) + 3) / 4 * 4);
    // Sources start four registers apart, at 20, 24 and 28, so operands of up to 16 bytes don't
    // overlap.
    const int32_t num = 20 + 4 * static_cast<int32_t>(i);
    // A lane mask is a scalar source. It takes vcc if another scalar came before, and from here on
    // scalars_ keeps the other sources of a vector instruction in vector registers or small
    // constants.
    if (!IsScalar() && inst_->InputBool(i)) {
      const bool vcc = scalars_ || Below(2);
      scalars_ = true;
      return inst_->SetSrcOperand(i, vcc ? Register(SCREG_VCC, 0, 8) : Register(SCREG_S_FIX, num, 8));
    }
    if (Below(4) == 0) {
      // Mostly small, at times a literal. Vector instructions read one scalar register or literal.
      const bool literal = !scalars_ && Below(4) == 0;
      scalars_ |= literal;
      return inst_->SetImmedBits(i, Constant(width, literal), static_cast<uint16_t>(width));
    }
    const bool scalar = IsScalar() || (!scalars_ && Below(4) == 0);
    scalars_ |= scalar;
    inst_->SetSrcOperand(i, Register(scalar ? SCREG_S_FIX : SCREG_V_FIX, num, width));
    SCInstVectorAlu* alu = inst_->AsSCInstVectorAlu();
    if (!alu) return;
    if (IsFloat() && Below(4) == 0) alu->SetSrcNegate(i, true);
    if (IsFloat() && Below(4) == 0) alu->SetSrcAbsVal(i, true);
    // Reads part of a register: a size of 1 starts at byte 0 to 3, a size of 2 at byte 0 or 2, so
    // the part stays inside its dword.
    if (!IsFloat() && inst_->GetInputWidth(i) == 4 && Below(8) == 0) {
      const uint16_t size = Below(2) ? 1 : 2;
      inst_->SetSrcOperandSublocSize(i, inst_->GetSrcOperand(i),
                                     static_cast<uint16_t>(size * Below(4 / size)), size);
      alu->SetSrcExtend(i, Below(2) ? SCEXTEND_SIGN : SCEXTEND_ZERO);
    }
  }

  uint64_t Constant(uint32_t width, bool literal) {
    // Of the two values, 0.5 has an inline encoding and 1.75 needs a literal. A float fills the
    // first four bytes and leaves the others zero.
    if (IsFloat()) {
      const double value = literal ? 1.75 : 0.5;
      const auto single = static_cast<float>(value);
      uint64_t bits = 0;
      std::memcpy(&bits, width == 8 ? static_cast<const void*>(&value) : &single, width);
      return bits;
    }
    // Small values run from -16 to 64, the range of inline integers; literals from 100 to 1000099.
    // At width 4 a value of -16 becomes 0xfffffff0.
    const int64_t value = literal ? 100 + Below(1000000) : static_cast<int64_t>(Below(81)) - 16;
    return width == 8 ? static_cast<uint64_t>(value) : static_cast<uint32_t>(value);
  }

  // A register's words: random bits, or a float of moderate size.
  void RandomValue(uint32_t* words, uint32_t size) {
    // Magnitudes run from 0.25 to about 1562.7 in steps of 1/64, which a float holds exactly;
    // zeros, denormals, infinities and NaNs don't occur.
    const double value = (Below(2) ? -1 : 1) * (0.25 + Below(100000) / 64.0);
    const auto single = static_cast<float>(value);
    // v_ffbh_u32 looks at bits, so it gets integer words even if its input type is float.
    const bool isFloat = IsFloat() && !inst_->Is(op::v_ffbh_u32);
    if (isFloat && size == 8)
      std::memcpy(words, &value, 8);
    else if (isFloat)
      std::memcpy(words, &single, 4);
    else
      for (uint32_t i = 0; i < size / 4; ++i) words[i] = Below(3) ? random_() : Below(40);
  }

  static uint32_t FirstCode(const SCOperand* reg) {
    return reg->kind == SCREG_VCC ? 106u : static_cast<uint32_t>(reg->num);
  }

  // Writes one register into the wave and the group. A scalar is drawn once and repeated for each
  // lane, as the interpreter keeps registers per work-item; a vector register is drawn anew for
  // each lane.
  void Fill(wave::Wave& w, IRGroup& group, const SCOperand* reg) {
    std::array<uint32_t, 4> value = {};
    const uint32_t first = FirstCode(reg), words = reg->size / 4u;
    if (!reg->IsVector()) RandomValue(value.data(), reg->size);
    for (uint32_t lane = 0; lane < wave::laneCount; ++lane) {
      if (reg->IsVector()) RandomValue(value.data(), reg->size);
      for (uint32_t i = 0; i < words; ++i)
        (reg->IsVector() ? w.vector[first + i][lane] : w.scalar[first + i]) = value[i];
      group.Set(reg, value, lane);
    }
  }

  void ExpectEqual(wave::Wave& w, const IRGroup& group, const SCOperand* dst, uint32_t lane) {
    const uint32_t first = FirstCode(dst);
    // A mask written by a vector instruction counts only in the bit of the lane at hand, since the
    // interpreter computes it one work-item at a time. Scalar results are compared whole.
    if (!dst->IsVector() && !IsScalar()) {
      EXPECT_EQ(w.pair(first) >> lane & 1, group.Get<uint64_t>(dst, lane) >> lane & 1) << "lane " << lane;
      return;
    }
    const auto expected = group.Get<std::array<uint32_t, 2>>(dst, lane);
    for (uint32_t i = 0; i < dst->size / 4u; ++i)
      EXPECT_EQ(dst->IsVector() ? w.vector[first + i][lane] : w.scalar[first + i], expected[i])
          << "lane " << lane;
  }

  DeviceCode code_;
  std::mt19937& random_;
  SCInst* inst_;
  bool scalars_ = false;  // the vector instruction has its scalar source
};

TEST(RandomInstructions, ComputeWhatTheyStandFor) {
  std::mt19937 random(1);
  for (TargetChip chip : {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL}) {
    int encoded = 0;
    for (SCOpcode opcode : kOperations) {
      for (int round = 0; round < 10; ++round) {
        RandomInstruction instruction(chip, opcode, random);
        if (!instruction.Encode()) continue;
        ++encoded;
        instruction.ExpectSameResult();
        if (HasFailure()) return;
      }
    }
    // Encode may refuse some of the 680 attempts per chip; the bound of 400 keeps the test from
    // passing on refusals.
    EXPECT_GT(encoded, 400) << "on chip " << chip;
  }
}

}  // namespace
