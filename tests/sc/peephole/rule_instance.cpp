// Graphs that rules look for, made from the rules themselves.
#include "sc/peephole/rule_instance.h"

#include <cmath>

#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"
#include "sc/peephole/uniform.h"
#include "wave/half.h"

// Built on the first call and kept from then on. The pointers lead into the families themselves,
// so the same rule has the same address wherever it turns up, and tests compare rules that way.
const std::vector<const Rule*>& AllRules() {
  static const std::vector<const Rule*> rules = [] {
    std::vector<const Rule*> all;
    for (const RuleFamily* family : kRuleFamilies)
      for (const Rule& rule : *family) all.push_back(&rule);
    // std::sort isn't stable: two rules with one position would come in no fixed order.
    // HaveEachPositionOnce checks that there are none.
    std::sort(all.begin(), all.end(), [](const Rule* a, const Rule* b) { return a->position < b->position; });
    return all;
  }();
  return rules;
}

// Tries the instructions in block order and rewrites the first match. The match state hands the
// instructions it found to BuildTargets and to the removal after it.
bool ApplyRule(const PeepholePattern& pattern, SCCFG* cfg) {
  const UseLists uses(cfg);
  Signs signs(cfg);
  MatchState state(cfg->compiler, &signs);
  for (const SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts) {
      if (!MatchPattern(pattern, inst, -1, &state)) continue;
      BuildTargets(&state);
      // The targets are built before anything is removed. This loop deletes just the instructions
      // that a target takes over and leaves the other matched ones alone.
      for (const PatternInst* target : pattern.tgtInsts)
        if (target->takesOver != PatternInst::kNone) state.insts[target->takesOver]->RemoveAndDelete();
      // The search can't go on from here, as the lists that both loops walk have just been
      // changed.
      return true;
    }
  return false;
}

// Asks the prototype of each source instruction, not its other opcodes. One that is neither an ALU
// operation nor a merge or lane_id rejects the whole pattern.
bool IsArithmetic(const PeepholePattern& pattern) {
  return std::all_of(pattern.srcInsts.begin(), pattern.srcInsts.end(), [](const PatternInst* inst) {
    return inst->prototype->IsAlu() || inst->prototype->Is(op::merge, op::lane_id);
  });
}

// ---- graphs ----

SCInst* RuleInstances::Write(SCBlock* block, const RuleInputs& inputs) {
  // The members set from here on describe one graph. Only random_ runs on from graph to graph, so
  // a seed determines the whole series.
  inputs_ = &inputs;
  // One draw for the whole graph: the search for a float width below and WriteInst must get the
  // same opcode for an instruction.
  alternative_ = Below(1000);
  // Half of the graphs are Mixed, a quarter Small and a quarter Bytes.
  style_ = Pick({Style::Mixed, Style::Mixed, Style::Small, Style::Bytes});
  insts_.clear();
  values_.assign(PeepholePattern::kMostLetters, {});
  constants_.clear();
  floatWidth_ = 0;
  // The width must be known before any instruction is written, since constants and computed inputs
  // depend on it. The first operation on floats decides: 64-bit before 32-bit gives 8.
  for (const PatternInst* wanted : pattern_.srcInsts) {
    const SCOpcodeInfo& info = SCOpcodeInfoTable::Get(wanted->Opcode(alternative_));
    if (info.inputType == SCTYPE_FLOAT && !floatWidth_) floatWidth_ = info.inputWidths[0];
  }

  // What the last graph or a rule left in the block would otherwise be matched and run along with
  // the new graph.
  for (SCInst* inst : block->insts) block->Remove(inst);
  SCBuilder b(block->cfg->compiler);
  b.AtEnd(block);
  // Operands refer to earlier results by index, so a pattern has to list producers before their
  // users, with the root last.
  for (const PatternInst* wanted : pattern_.srcInsts) insts_.push_back(WriteInst(*wanted, b));
  SCInst* const root = insts_.back();
  resultWidth_ = root->GetOutputWidth(0);
  // A move has no float type of its own, but in a graph of floats it hands one on. This is asked
  // after the writing, because Computed may have set floatWidth_ meanwhile.
  isFloat_ =
      root->Info().outputType == SCTYPE_FLOAT || (floatWidth_ && root->Is(op::v_mov_b32, op::v_mov_b64));
  isLegacy_ = std::any_of(insts_.begin(), insts_.end(), [](const SCInst* inst) {
    return std::string_view(inst->Info().mnemonic).find("legacy") != std::string_view::npos;
  });
  return root;
}

// The instruction joins the block last: SetSource may insert operations that compute its operands,
// and those have to stand before it.
SCInst* RuleInstances::WriteInst(const PatternInst& wanted, SCBuilder& b) {
  SCInst* inst = MakeSCInst(b.block()->cfg->compiler, wanted.Opcode(alternative_));
  SetAttributes(wanted, inst);
  for (uint32_t i = 0; i < wanted.numSrcs; ++i) SetSource(inst, i, wanted.srcs[i], b);
  // Swaps the operands half of the time, so that rules are also tried on the other order.
  // v_addc_u32 has a carry as its third input, which a rebuild from two sources would lose. The
  // builder inserts the new instruction at once, so it is taken out again until the end.
  if ((inst->Info().flags & SCOP_COMMUTES) && !inst->Is(op::v_addc_u32) && OneIn(2)) {
    const SCSource first(inst, 0), second(inst, 1);
    SCInst* swapped = b.run(inst->Opcode(), second, first);
    b.block()->Remove(swapped);
    SetAttributes(wanted, inst = swapped);
  }

  const bool isLogic = inst->IsScalar() && inst->Info().inputType == SCTYPE_BITS && inst->OutputBool();
  // Logic on masks is scalar too, so the boolean case comes first. v_readfirstlane_b32 is a vector
  // operation with a scalar result.
  const SCRegType kind = isLogic || inst->Class() == SCInstClass::VectorOpc      ? SCREG_BOOL
                         : inst->IsScalar() || inst->Is(op::v_readfirstlane_b32) ? SCREG_STEMP
                                                                                 : SCREG_VTEMP;
  b.add(inst, kind, inst->Is(op::merge) || inst->GetOutputWidth(0) == 8 ? 8 : 4);
  return b.insert(inst);
}

// Sets what the pattern demands, then draws what its ignore flags leave open. Attributes without a
// setter are passed over.
void RuleInstances::SetAttributes(const PatternInst& wanted, SCInst* inst) {
  for (const PatternAttribute* attribute : wanted.attributes)
    if (attribute->set) attribute->set(*inst, nullptr);
  const uint32_t free = wanted.matchFlags.ignore;
  // Below(n) ends at n - 1, so the draw runs from 1 up to and including the condition named. 0 is
  // never drawn.
  if (free & SCMATCH_CONDITION)
    inst->cond =
        static_cast<SCCmpCond>(1 + Below(inst->Info().inputType == SCTYPE_FLOAT ? SCCMP_NLG : SCCMP_LE));
  SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  if (!alu) return;
  if (alu->Info().inputType == SCTYPE_FLOAT) alu->denormMode = Pick({DENORM_FLUSH_FLUSH, DENORM_KEEP_KEEP});
  if (free & SCMATCH_CLAMP) alu->clamp = OneIn(2);
  // RuleTrial makes tame graphs when IEEE arithmetic is off, so output modifiers are drawn for
  // those programs alone.
  if ((free & SCMATCH_OUTPUT_MODIFIER) && tame_)
    alu->outputModifier = Pick({SCOMOD_NONE, SCOMOD_MUL2, SCOMOD_MUL4, SCOMOD_DIV2});
}

void RuleInstances::SetSource(SCInst* inst, uint32_t i, const PatternOperand& wanted, SCBuilder& b) {
  const uint16_t size = ConstantSize(inst, i);
  if (wanted.role == PatternOperand::Fixed) {
    // Remembered so that Word can draw constants related to this one.
    constants_.push_back(static_cast<uint32_t>(wanted.value));
    return inst->SetImmedBits(i, BytesOfImmed(wanted.value, 0, size), size);
  }
  if (wanted.role == PatternOperand::Result) {
    inst->SetSrcOperand(i, insts_[wanted.index]->Dst());
    if (wanted.part == PatternOperand::Piece)
      inst->SetSrcOperandSublocSize(i, inst->GetSrcOperand(i), wanted.from, wanted.size);
  } else {
    // The first place where a letter stands decides its value and size; later places read the same
    // operand. If it doesn't suit them, the match fails and RuleTrial drops the graph.
    SCInst::src_desc& value = values_[wanted.slot];
    if (!value.operand) value = NewValue(inst, i, wanted.kinds, b);
    inst->SetSrcOperandSublocSize(i, value.operand, value.subLoc, value.size);
  }
  if (SCInstVectorAlu* alu = inst->AsSCInstVectorAlu()) {
    alu->SetSrcNegate(i, wanted.carriesModifiers ? OneIn(2) : wanted.negate);
    alu->SetSrcAbsVal(i, wanted.carriesModifiers ? OneIn(2) : wanted.absolute);
  }
}

SCInst::src_desc RuleInstances::NewValue(SCInst* inst, uint32_t i, PatternOperand::Kinds kinds,
                                         SCBuilder& b) {
  const uint16_t size = ConstantSize(inst, i);
  const bool isLogic = inst->IsScalar() && inst->Info().inputType == SCTYPE_BITS;
  // Operands that hold one bit per lane read one of the eight-byte masks, and never a computed
  // value.
  if (kinds != PatternOperand::Constant && inst->InputBool(i) && (inst->IsVector() || isLogic))
    return {inputs_->masks[Below(inputs_->masks.size())], 8, 0};
  const bool mayBeConstant = kinds == PatternOperand::Any || kinds == PatternOperand::NotInVectors;
  if (kinds == PatternOperand::Constant || (mayBeConstant && OneIn(8))) {
    // Setting the immediate gives an operand that can be returned, so that the letter's other
    // places get the same constant.
    inst->SetImmedBits(i, BytesOfImmed(Constant(inst, i), 0, size), size);
    return inst->Srcs()[i];
  }
  const bool isScalar = inst->IsScalar() || kinds == PatternOperand::InScalars ||
                        kinds == PatternOperand::NotInVectors ||
                        (kinds != PatternOperand::InVectors && OneIn(8));
  const std::vector<SCOperand*>& registers = isScalar ? inputs_->scalars : inputs_->vectors;
  // Inputs have eight bytes. A four-byte value takes either half, at byte 0 or 4, and an
  // eight-byte one starts at 0.
  const SCInst::src_desc input = {registers[Below(registers.size())], size,
                                  static_cast<uint16_t>(size == 8 ? 0 : 4 * Below(2))};
  return !isScalar && OneIn(3) ? SCInst::src_desc{Computed(input, b), size, 0} : input;
}

// Some rules ask what made a value: one whose range is known, or an operation on floats.
SCOperand* RuleInstances::Computed(const SCInst::src_desc& input, SCBuilder& b) {
  const SCSource value = SCSource(input.operand).Bytes(input.subLoc, input.size);
  // A pattern that starts with a move may have no float operation to take a width from. Setting it
  // here makes the value a sum of floats, and later constants, inputs and comparisons follow.
  if (input.size == 8 && pattern_.srcInsts[0]->prototype->Is(op::v_mov_b64)) floatWidth_ = 8;
  if (input.size == 4 && pattern_.srcInsts[0]->prototype->Is(op::v_mov_b32)) floatWidth_ = 4;
  if (floatWidth_ == input.size)
    return b.vop(input.size == 8 ? op::v_add_f64 : op::v_add_f32, value, value)->Dst();
  if (floatWidth_ || input.size == 8)
    return b.vop(input.size == 8 ? op::v_mov_b64 : op::v_mov_b32, value)->Dst();
  // From 21 to 25 bits remain. With 24, the field extract keeps bits 0 to 23 and the shift goes
  // right by 8, so an unsigned result stays below 1 << 24.
  const uint32_t bits = 21 + Below(5);
  SCInst* narrow = OneIn(2) ? b.vop(Pick({op::v_bfe_i32, op::v_bfe_u32}), value, 0, bits)
                            : b.vop(Pick({op::v_ashr_i32, op::v_lshr_b32}), value, 32 - bits);
  if (OneIn(2)) return narrow->Dst();
  // The range now has to be worked out through a second operation with a constant.
  const SCOpcode opcode = Pick({op::v_and_b32, op::v_xor_b32, op::v_add_i32, op::v_max_u32, op::v_min_i32});
  return b.vop(opcode, narrow, Word())->Dst();
}

// ---- values ----

uint64_t RuleInstances::Constant(const SCInst* inst, uint32_t i) {
  const bool isAmount = inst->GetInputWidth(i) == 1 || (inst->Is(op::v_bfe_i32, op::v_bfe_u32) && i > 0);
  uint64_t value;
  // The first case that fits wins. A scalar field extract packs its offset into the low bits and
  // its width from bit 16 on: 8 << 16 | 5 takes eight bits from bit 5. Untamed float graphs let
  // one constant in four through to the integer cases.
  if (inst->Is(op::v_perm_b32) && i == 2)
    value = Selector();
  else if (inst->Is(op::s_bfe_i32, op::s_bfe_u32, op::s_bfe_i64, op::s_bfe_u64) && i == 1)
    value = Pick({0u, 8u, 31u}) << 16 | Pick({0u, 0u, 5u, 28u, 32u, 60u});
  else if (floatWidth_ && (tame_ || !OneIn(4)))
    value = Float(floatWidth_);
  else if (isAmount && style_ != Style::Small)
    value = style_ == Style::Bytes ? 8 * Below(5) : OneIn(2) ? Below(40) : Word();
  else if (inst->GetInputWidth(i) == 8)
    value = OneIn(3) ? uint64_t{1} << Below(64) : uint64_t{Word()} << 32 | (OneIn(3) ? 0 : Word());
  else
    value = Word();
  // Keeps the low word alone: 1 << 40 is remembered as 0.
  constants_.push_back(static_cast<uint32_t>(value));
  return value;
}

uint32_t RuleInstances::Word() {
  if (style_ == Style::Small) return Below(5);
  if (style_ == Style::Bytes && !OneIn(4))
    return Pick({0xffu, 0xff00u, 0xff0000u, 0xff000000u, 0xffffu, 0xffff0000u, 0xffffff00u, 0xf0u, 0u});
  // Rules often compare two constants. After an 8, 32 - k gives the 24 that completes a rotation.
  // Pick's whole list is evaluated before the choice, so each entry must be defined for every k,
  // hence the test for 0 before __builtin_ctz.
  if (!constants_.empty() && OneIn(2)) {
    const uint32_t k = constants_[Below(constants_.size())];
    return Pick({k, k + 1, k - 1, ~k, 0 - k, 32 - k, 16 - k, LowBits(k % 32), ~LowBits(k % 32),
                 FieldBits(k, Below(32)), k ? static_cast<uint32_t>(__builtin_ctz(k)) : 0});
  }
  const auto any = static_cast<uint32_t>(random_());
  const uint32_t corner =
      Pick({0u, 1u, ~0u, 0x7fffffffu, 0x80000000u, 0x800000u, 0xffffffu, 7u, 15u, 32u, 48u});
  // Corners get two of the eight places. 0 - Below(64) wraps to small negative numbers, such as
  // 0xfffffffb for 5.
  return Pick({corner, corner, any, Below(64), 0 - Below(64), 1u << any % 32, LowBits(any % 32),
               FieldBits(any, Below(32))});
}

uint32_t RuleInstances::Selector() {
  // A count of 4 keeps to one source, bytes 0 to 3 or 4 to 7. A count of 8 mixes both, as (4 + 7)
  // % 8 wraps to 3. Selector 12 yields a zero byte.
  const uint32_t first = Pick({0u, 4u}), count = Pick({4u, 8u});
  uint32_t selector = 0;
  for (int byte = 0; byte < 4; ++byte)
    selector = selector << 8 | (OneIn(32) ? Below(16) : OneIn(2) ? 12 : (first + Below(count)) % 8);
  return selector;
}

uint64_t RuleInstances::Float(uint32_t width) {
  const double tame = Pick({0.0, 0.0, 1.0, 1.0, -1.0, 0.5, 2.0, -2.5, 3.0});
  // Each lies below the smallest normal number of its width, which is 2^-1022, 2^-126 or 2^-14,
  // and is still representable there.
  const double denormal = width == 8 ? 0x1p-1070 : width == 4 ? 0x1p-140 : 0x1p-20;
  const double value =
      tame_ || OneIn(2)
          ? tame
          : Pick({-0.0, double{INFINITY}, -double{INFINITY}, double{NAN}, denormal, -denormal, 0.1, 1e30});
  if (width == 2) return wave::toHalf(value, wave::Rounding::NearestEven, true).bits;
  return width == 4 ? FloatBits(static_cast<float>(value)) : kcl::loadAs<uint64_t>(&value);
}

uint64_t RuleInstances::InputValue() {
  if (floatWidth_ == 8) return Float(8);
  const auto word = [&]() -> uint64_t {
    // Bit 20 lies above the half's sixteen bits. Setting it now and then shows up rules that let
    // the upper bits into the result.
    if (floatWidth_ == 2 && !tame_) return Float(2) | Below(2) << 20;
    if (floatWidth_ || tame_) return Float(floatWidth_ ? floatWidth_ : 4);
    return OneIn(2) ? static_cast<uint32_t>(random_()) : Word();
  };
  // Drawn in a statement of its own, because C++ doesn't fix which operand of | is evaluated
  // first, and the series must not depend on that.
  const uint64_t low = word();
  return word() << 32 | low;
}

// All NaNs are alike. So are the zeros, where IEEE arithmetic isn't asked for or the operation has none.
// Legacy operations take denormals for zeros, too, even if they hand them on.
bool RuleInstances::Agree(uint64_t before, uint64_t after) const {
  // Integers and masks have to agree bit for bit.
  if (before == after || !isFloat_) return before == after;
  const auto number = [&](uint64_t bits) -> double {
    if (resultWidth_ == 2) return wave::toDouble({static_cast<uint16_t>(bits)});
    if (resultWidth_ == 8) return kcl::loadAs<double>(&bits);
    const float value = FloatOfBits(static_cast<uint32_t>(bits));
    return isLegacy_ && std::fpclassify(value) == FP_SUBNORMAL ? 0 : value;
  };
  // A NaN equals nothing, itself included, so NaNs are asked about first. The == lets -0.0 pass
  // for 0.0, whose bits differ.
  return (std::isnan(number(before)) && std::isnan(number(after))) ||
         ((tame_ || isLegacy_) && number(before) == number(after));
}
