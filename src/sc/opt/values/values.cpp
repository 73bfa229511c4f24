// The records on registers, and how an instruction gives way to a value that is there already.
#include "sc/opt/values/values.h"

#include "sc/opt/cfg_passes.h"

namespace sc {

// The notes lie in the arena, so only the pointers to them are cleared; otherwise the next user of
// phaseData would take a stale note for its own.
ValueTable::~ValueTable() {
  for (SCOperand* reg : noted_) reg->phaseData = nullptr;
}

ValueNote& ValueTable::PropOf(SCOperand* reg) {
  // Any pointer found here is taken for a ValueNote, so registers must come without phase data
  // from elsewhere.
  if (!reg->phaseData) {
    noted_.push_back(reg);
    reg->phaseData = noted_.arena()->New<ValueNote>();
  }
  return *reg->Data<ValueNote>();
}

// Each register in the list has its note already, so PropOf adds nothing to the list during the
// loop.
void ValueTable::ForgetHolders() {
  for (SCOperand* reg : noted_) PropOf(reg).available = nullptr;
}

ValueInput ValueTable::InputOf(const SCInst* inst, uint32_t src) {
  const auto [operand, size, subLoc] = inst->Srcs()[src];
  const CurrentValue value =
      operand->IsImmed() ? CurrentValue::Constant(operand->Immed()) : PropOf(operand).value;
  // A register's piece keeps its place, while a constant is cut to the bytes read and its place
  // set to 0. So the upper word of 0x0000000500000007 compares equal to a plain 5 of 4 bytes.
  if (!value.IsConstant()) return {value, subLoc, size};
  return {CurrentValue::Constant(BytesOfImmed(value.bits, subLoc, size)), 0, size};
}

std::optional<uint64_t> ValueTable::ConstantOf(const SCInst* inst, uint32_t src) {
  const CurrentValue value = InputOf(inst, src).value;
  return value.IsConstant() ? std::optional(value.bits) : std::nullopt;
}

ValueRange ValueTable::RangeOf(const SCInst* inst, uint32_t src) {
  if (!ReadsPlainWord(inst, src)) return {};
  const CurrentValue value = InputOf(inst, src).value;
  return value.IsConstant() ? ValueRange::Of(static_cast<uint32_t>(value.bits)) : value.leader->range;
}

// Only registers of one word get a range, so that no piece of a wider one has any.
void ValueTable::TryEvalBoundary(const SCInst* inst) {
  if (inst->NumDsts() != 1 || !inst->Dst() || inst->Dst()->size != 4) return;
  ValueNote& prop = PropOf(inst->Dst());
  // Ranges are read through the leader, so only a leader's note needs one. A register known to be
  // constant has a null leader and stops here, too.
  if (prop.value.leader != &prop) return;
  std::array<ValueRange, 3> sources;
  // Sources that don't exist, and those of instructions outside the ALU, keep the default range,
  // which excludes nothing.
  for (uint32_t i = 0; i < sources.size() && i < inst->NumSrcs() && inst->IsAlu(); ++i)
    sources[i] = RangeOf(inst, i);
  prop.range = RangeOfResult(inst, sources);
}

bool ReadsPlainWord(const SCInst* inst, uint32_t src) {
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  // Either word of an 8-byte register qualifies: place 4 passes, place 2 doesn't.
  return inst->GetSrcSize(src) == 4 && inst->GetSrcSubLoc(src) % 4 == 0 &&
         !(alu && (alu->GetSrcNegate(src) || alu->GetSrcAbsVal(src)));
}

bool ModifiesResult(const SCInst* inst) {
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  return alu && (alu->clamp || alu->outputModifier != SCOMOD_NONE || alu->dstWidth < 4);
}

namespace {

SCOpcode CopyFor(const SCOperand* result) {
  if (result->kind == SCMEM_UAV) return op::mem_merge;
  if (result->size == 4) return result->IsVector() ? op::v_mov_b32 : op::s_mov_b32;
  if (result->size == 8) return result->IsVector() ? op::v_mov_b64 : op::s_mov_b64;
  return op::merge;
}

}  // namespace

// The copy takes result and location from the instruction, so it is built before the removal.
// Callers must not touch `inst` afterwards.
void ReplaceByCopy(SCInst* inst, const SCSource& value) {
  SCBuilder b(inst->block->cfg->compiler);
  b.Behind(inst);
  SCInst* copy = b.into(inst->Dst(), CopyFor(inst->Dst()), value);
  copy->location = inst->location;
  inst->RemoveAndDelete();
}

void ReadPastFolded(SCInst* inst) {
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) SimpleCopyPropagation(inst, i);
}

bool HoldsIn(const SCOperand* operand, const SCBlock* block) {
  // Only a scalar register with a known definition depends on the blocks; any other operand holds
  // everywhere.
  return !operand->IsScalar() || !operand->Def() || ScalarHoldsIn(operand->Def()->block, block);
}

bool IsExecuted(const SCBlock* block) { return block->Data<BlockExecuteFlag>()->executed; }

}  // namespace sc
