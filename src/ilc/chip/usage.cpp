#include "ilc/chip/usage.h"

#include <algorithm>
#include <iterator>

#include "ilc/chip/constant_file.h"

namespace ilc {
namespace {

void Set(uint32_t* bits, uint32_t number) { bits[number / 32] |= 1u << number % 32; }

bool IsKnown(const Operand& input, uint32_t* value) {
  const int from = FindBroadcastSwizzle(input.swizzle);
  if (!input.parm() || !SrcChannelHasData(from) || !input.parm()->KonstIsDefined(from)) return false;
  *value = input.parm()->Data<LiteralPayload>().value[from].value;
  return true;
}

// An index may go to any behind the first one, which a sum tells.
void ReportRegisters(const IRInst* load, _SC_HWSHADER* record) {
  uint32_t number = 0;
  const bool isKnown = IsKnown(load->In(2), &number);
  const IRInst* sum = load->GetParm(2);
  if (!isKnown && sum && sum->op() == IrAddInt && !IsKnown(sum->In(1), &number)) IsKnown(sum->In(2), &number);
  number += static_cast<uint32_t>(load->Data<MemoryPayload>().offset);
  if (number < kConstantRegisters)
    Set((isKnown ? record->fConstantUsage : record->fArrayConstantUsage).words, number);
}

void ReportConstants(const IRInst* load, _SC_HWSHADER* record) {
  constexpr uint32_t kProgramsOwn = (1u << 15) - 1;  // from which it can choose at run time
  const IRInst* buffer = load->GetParm(1);
  const ClientBuffers& buffers = load->cfg->buffers;
  if (buffer->op() != IrSetCFIndex && buffer->destNumber == buffers.constantRegisters)
    ReportRegisters(load, record);
  uint32_t number;
  if (load->cfg->chip->IsPDFamily() && buffer->op() != IrSetCFIndex &&
      buffer->destNumber == buffers.integerRegisters && IsKnown(load->In(2), &number) &&
      number < kConstantRegisters)
    Set(record->iConstantUsage.words, number);
  if (IsConstantFile(buffer)) return;
  record->constBufUsage |= buffer->op() == IrSetCFIndex ? kProgramsOwn : 1u << (buffer->destNumber & 31);
}

// Of one channel of four texels.
bool IsGather(Op op) {
  return (op >= IrFetch4 && op <= IrGather4_C_O) || (op >= IrGather4_C_PD && op <= IrGather4_B_O_EXT_PD) ||
         (op >= IrGather4_B && op <= IrGather4_C_LZ_O);
}

void ReportFetch(const IRInst* inst, _SC_HWSHADER* record) {
  constexpr uint32_t kChosenSamplers = 16;
  const FetchPayload& fetch = inst->Data<FetchPayload>();
  if (fetch.uavResource) return;
  // An index may choose any resource, and any sampler.
  const bool isChosen = fetch.indexedAccess || inst->info->shape.resourceInput != 0;
  if (!isChosen && (fetch.resource < 0 || fetch.resource >= 256)) return;
  const auto resource = static_cast<uint32_t>(fetch.resource);
  const auto mark = [&](uint32_t(&resources)[8]) {
    if (isChosen)
      std::fill(std::begin(resources), std::end(resources), ~0u);
    else
      Set(resources, resource);
  };
  mark(record->texResourceUsage);
  if (!inst->Is(Attr::TexSample)) return;
  if (IsGather(inst->op())) mark(record->fetch4ResourceUsage);
  if (ReadsSampler(inst)) {
    const uint32_t first = isChosen ? 0 : fetch.params.sampler & 31, count = isChosen ? kChosenSamplers : 1;
    for (uint32_t sampler = first; sampler < first + count; ++sampler) {
      record->texSamplerUsage |= 1u << sampler;
      mark(record->samplerResourceMapping[sampler]);
    }
  }
  if (!isChosen) ++record->numFetchesPerTexResource[resource];
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) mark(record->dstChannelUsesPerResource[c]);
}

// ---- constants that a client may know before the shader runs ----

// A component of a constant buffer that an input reads. Null: it reads something else.
const IRInst* ConstantRead(const Operand& input, int position, uint32_t* index, uint32_t* component) {
  const IRInst* load = input.parm();
  const int selector = position < 0 ? FindBroadcastSwizzle(input.swizzle) : input.swizzle[position];
  if (!load || load->op() != IrCbLoad || !SrcChannelHasData(selector)) return nullptr;
  const Operand& element = load->In(2);
  const int from = FindBroadcastSwizzle(element.swizzle);
  if (!SrcChannelHasData(from) || !element.parm() || !element.parm()->KonstIsDefined(from)) return nullptr;
  *index = element.parm()->Data<LiteralPayload>().value[from].value;
  *component = static_cast<uint32_t>(selector);
  return load->GetParm(1);
}

// x to the power of a constant register, as 2 to the power of c * log2(x).
bool FindPower(const IRInst* power, uint32_t* constant, const IRInst** x) {
  const IRInst* product = power->GetParm(1);
  if (power->op() != IrExp || !product || product->op() != IrMulFloat || product->shift != 0 ||
      product->clamp)
    return false;
  for (const int i : {1, 2}) {
    uint32_t component;
    const IRInst *buffer = ConstantRead(product->In(i), -1, constant, &component),
                 *logarithm = product->GetParm(3 - i);
    if (!buffer || buffer->destNumber != power->cfg->buffers.constantRegisters || !logarithm ||
        (logarithm->op() != IrLogIEEE && logarithm->op() != IrLogClamp))
      continue;
    *x = logarithm->GetParm(1);
    return true;
  }
  return false;
}

// Two channels of one power.
void ReportPower(const IRInst* power, _SC_HWSHADER* record) {
  uint32_t constant, before;
  const IRInst *x, *other;
  if (power->op() != IrExp || !power->HasPWInput() || !FindPower(power, &constant, &x) ||
      !FindPower(power->GetPWInput(), &before, &other) || constant != before || x != other || constant >= 256)
    return;
  Set(record->powerConstants.words, constant);
  ++record->powerCount;
}

// What ifs compare with a number: for equality, by one of >= and <, or by one of > and <=.
enum ConstantUse : uint8_t { UsedAsLimit, UsedForEquality, UsedInGreaterOrEqual, UsedInGreater };

void AddUse(const IRInst* buffer, uint32_t index, uint32_t component, ConstantUse how, _SC_HWSHADER* record) {
  constexpr uint32_t kLastIndex = (1u << 14) - 1;  // that the record has room for
  if (index > kLastIndex) return;
  const SCConstantBufferUse use = {static_cast<uint32_t>(buffer->destNumber) & 255, index & kLastIndex,
                                   component & 3, how};
  SCConstantBufferUse* const end = record->constantBufferUses + record->constantBufferUseCount;
  for (SCConstantBufferUse* known = record->constantBufferUses; known != end; ++known)
    if (known->buffer == use.buffer && known->index == use.index && known->component == use.component) {
      if (use.use == 0) known->use = 0;
      return;
    }
  if (record->constantBufferUseCount < std::size(record->constantBufferUses))
    *end = use, ++record->constantBufferUseCount;
}

// By relation, from RelEqInt on.
constexpr ConstantUse kUses[] = {UsedForEquality,      UsedForEquality, UsedInGreater, UsedInGreaterOrEqual,
                                 UsedInGreaterOrEqual, UsedInGreater,   UsedInGreater, UsedInGreaterOrEqual,
                                 UsedInGreaterOrEqual, UsedInGreater};

RelOp RelationOf(const IRInst* test) {
  switch (test->op()) {
    case IrSetEInt:
    case IrSetNEInt:
      return RelEqInt;
    case IrSetGTInt:
    case IrSetGTUint:
      return RelGtInt;
    case IrSetGEInt:
    case IrSetGEUint:
      return RelGeInt;
    case IrCmp2:
      return test->Data<ComparePayload>().relation;
    default:
      return RelNone;
  }
}

bool Leaves(const Block* block) { return block->Is(BlockKind::Break) || block->Is(BlockKind::Continue); }

void ReportCondition(const IfRegion* region, _SC_HWSHADER* record) {
  const Block* first = region->thenBlock;
  if (region->isStatic || Leaves(first) || (first->successors.size() == 1 && Leaves(first->successors[0])))
    return;
  const IRInst* test = region->condition;
  int position = 0;
  if (test->OperationInputs() == 1) {
    position = FindBroadcastSwizzle(test->In(1).swizzle);
    test = test->GetParm(1);
  }
  if (!test || !SrcChannelHasData(position)) return;
  const RelOp relation = RelationOf(test);
  uint32_t index, component;
  if (relation < RelEqInt || relation == RelNone || !test->GetParm(2) || !test->GetParm(2)->IsLoadConst())
    return;
  const IRInst* buffer = ConstantRead(test->In(1), position, &index, &component);
  if (!buffer || buffer->op() == IrSetCFIndex || IsConstantFile(buffer)) return;
  AddUse(buffer, index, component, kUses[relation - RelEqInt], record);
}

// Whether an input is this number, which may have been moved.
bool IsNumber(const Operand& input, uint32_t bits) {
  const Operand* source = &input;
  if (input.parm() && input.parm()->op() == IrMovFloat) source = &input.parm()->In(1);
  const int selector = FindBroadcastSwizzle(source->swizzle);
  return source->parm() && SrcChannelHasData(selector) && source->parm()->KonstIsDefined(selector) &&
         source->parm()->Data<LiteralPayload>().value[selector].value == bits;
}

// A float that counts 0, 1, 2 and so on.
bool IsCounter(const IRInst* phi) {
  constexpr uint32_t kOne = 0x3F800000;
  if (!phi || phi->op() != IrPhi || !phi->block->IsLoopHeader() || phi->NumInputs() != 2) return false;
  for (const int i : {1, 2}) {
    const IRInst* next = phi->GetParm(i);
    if (!next || next->op() != IrAddFloat || !IsNumber(phi->In(3 - i), 0)) continue;
    if ((next->GetParm(1) == phi && IsNumber(next->In(2), kOne)) ||
        (next->GetParm(2) == phi && IsNumber(next->In(1), kOne)))
      return true;
  }
  return false;
}

// The number of rounds that a loop makes, if a constant buffer has it as an integer.
void ReportLimit(const Block* end, _SC_HWSHADER* record) {
  const Block* way = end->predecessors.size() == 1 ? end->predecessors[0] : nullptr;
  const Block* header = way && way->predecessors.size() == 1 ? way->predecessors[0] : nullptr;
  if (!header || !header->IsIfHeader()) return;
  const IRInst* test = header->ifRegion->condition;
  if (test->OperationInputs() == 1) test = test->GetParm(1);
  if (!test || test->OperationInputs() != 2) return;
  for (const int i : {1, 2}) {
    const IRInst* limit = test->GetParm(i);
    uint32_t index, component;
    if (!limit || limit->op() != IrInt2F || !IsCounter(test->GetParm(3 - i))) continue;
    const IRInst* buffer = ConstantRead(limit->In(1), -1, &index, &component);
    if (buffer && buffer->destNumber != end->cfg->buffers.constantRegisters)
      AddUse(buffer, index, component, UsedAsLimit, record);
  }
}

}  // namespace

bool ReadsSampler(const IRInst* inst) {
  const Op op = inst->op();
  return inst->Is(Attr::TexSample) && op != IrFetchLoad && op != IrFetchLoadExt && op != IrFetchLoadFptr &&
         op != IrFetchLoadFptrExt;
}

void ReportUsage(CFG* cfg) {
  _SC_HWSHADER* record = cfg->compiler->output;
  for (const Block* block : cfg->blocks) {
    if (block->Is(BlockKind::Break) && !cfg->chip->IsPDFamily()) ReportLimit(block, record);
    if (block->IsIfHeader() && !cfg->chip->IsPDFamily()) ReportCondition(block->ifRegion, record);
    for (const IRInst* inst : block->insts) {
      if (!cfg->chip->IsPDFamily()) ReportPower(inst, record);
      if (inst->op() == IrCbLoad) ReportConstants(inst, record);
      if ((inst->destType == RegI || inst->destType == RegB) && inst->destNumber >= 0 &&
          inst->destNumber < kConstantRegisters)
        Set((inst->destType == RegI ? record->iConstantUsage : record->bConstantUsage).words,
            static_cast<uint32_t>(inst->destNumber));
      if (inst->Has<FetchPayload>()) ReportFetch(inst, record);
    }
  }
}

}  // namespace ilc
