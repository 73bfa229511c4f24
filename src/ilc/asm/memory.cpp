// Accesses to memory by the control-flow program itself.
#include <algorithm>

#include "ilc/asm/assembler.h"
#include "ilc/asm/return_buffers.h"

namespace ilc {

using namespace words;

namespace {

// ---- UAVs ----

enum RatOp : int8_t { RatNop = 0, RatStoreTyped = 1 };
constexpr int kReturns = 32;  // added for an operation that gives the value from before

constexpr struct {
  Op op;
  int8_t code;
} kRatOps[] = {{IrUavCmpSt, 4}, {IrUavAdd, 7},      {IrUavSub, 8},     {IrUavRsub, 9}, {IrUavMin, 10},
               {IrUavUmin, 11}, {IrUavMax, 12},     {IrUavUmax, 13},   {IrUavAnd, 14}, {IrUavOr, 15},
               {IrUavXor, 16},  {IrUavIncUint, 18}, {IrUavDecUint, 19}};

int32_t RatOpOf(const MachineAssembler& a, const IRInst* inst, const uav_info& uav, bool isCached) {
  constexpr int32_t kExchangeAndReturn = 34;
  const bool returns = inst->Data<UavPayload>().returnsOld;
  switch (inst->op()) {
    case IrUavStore:
      return uav.kind == uav_info::Typed || (isCached && a.OptionIsOn(sc::SCFLAG_TYPED_CACHED_STORES))
                 ? int32_t{RatStoreTyped}
                 : a.flow.encode.codes.ratStoreDword;
    case IrUavStoreCombined:
      return a.flow.encode.codes.ratStoreDword;
    case IrUavReadNop:
      return RatNop + kReturns;
    case IrUavReadXchg:
      return kExchangeAndReturn;
    default:
      break;
  }
  for (const auto& row : kRatOps)
    if (row.op == inst->op()) return row.code + (returns ? kReturns : 0);
  a.cfg->compiler->Fail(sc::SCERR_BAD_PROGRAM, "the chip has no such access to a UAV");
}

int32_t MaskBits(SwizzleOrMaskInfo mask) {
  int32_t bits = 0;
  for (int c = 0; c < 4; ++c) bits |= (mask[c] == kWritten) << c;
  return bits;
}

void WriteUav(MachineAssembler& a, const IRInst* inst) {
  constexpr int32_t kAllChannels = 15;
  const Encoder& encode = a.flow.encode;
  const UavPayload& how = inst->Data<UavPayload>();
  const uav_info& uav = a.cfg->uavs.Get(how.uav);
  const bool isStore = inst->op() == IrUavStore, isCached = a.cachedUavs >> how.uav & 1;
  const RegisterOperand data = RegisterOperandOf(a, inst, 1), address = RegisterOperandOf(a, inst, 2);

  CFWord word;
  encode.Set(word, ExpRatId, how.uav);
  encode.Set(word, ExpRatInst, RatOpOf(a, inst, uav, isCached));
  if (how.resourceInRegister) encode.Set(word, ExpRatIdxMode, 1 + kResourceIndex);
  encode.Set(word, ExpRatType, ExportIndexed | (a.readsMemory ? int32_t{ExportAcknowledged} : 0));
  encode.Set(word, ExpRatRwGpr, data.gpr);
  encode.Set(word, ExpRatIdxGpr, address.gpr);
  encode.Set(word, CFEValidPixelMode, 1);
  encode.Set(word, CFEInst, isCached ? encode.codes.cfRat : encode.codes.cfRatCacheless);
  encode.Set(word, ExportBarrier, 1);
  encode.Set(word, ExportMark, a.readsMemory && !(isCached && a.OptionIsOn(sc::SCFLAG_UNMARKED_RAT_WRITES)));
  encode.Set(word, ECompMask, isCached ? kAllChannels : MaskBits(inst->mask));
  constexpr int32_t kWord = 4;
  if (isStore && uav.kind != uav_info::Typed) encode.Set(word, ExportArraySize, kWord * how.stride);
  a.flow.Append(word);

  a.NoteUavs(how, &a.program.uavs);
  if (!isStore) a.NoteUavs(how, &a.program.atomicUavs);
  if (!how.returnsOld) return;
  a.NoteUavs(how, &a.program.returningUavs);
  int32_t& places = a.program.returnPlaces[ReturnGroupOf(how.uav)];
  places = std::max(places, how.returnBuffer);
}

// ---- memory without a buffer ----

// A load that is no fetch can't choose channels.
void CheckChannels(const MachineAssembler& a, const IRInst* load, SwizzleOrMaskInfo swizzle) {
  for (int c = 0; c < 4; ++c)
    if (load->mask[c] == kWritten && swizzle[c] != c) a.InternalError();
}

// The chips before Marb have one memory for all UAVs, and one for what lanes keep. Dovr also reads them so.
void AccessWords(MachineAssembler& a, const IRInst* inst, int32_t gpr) {
  constexpr int32_t kFourWords = 3;
  const Encoder& encode = a.flow.encode;
  const bool isLoad = inst->Is(Attr::UavLoad),
             isAwaited = a.readsMemory && a.chip.facts.groups.acknowledgesStores;
  if (isLoad) CheckChannels(a, inst, inst->Data<UavPayload>().swizzle);
  CFWord word;
  const int32_t kept = a.KeptElementsFor(inst);
  encode.Set(word, CFEInst, kept != 0 ? encode.codes.cfReduction : a.cfg->ops().HwOpcode(IrScatter));
  encode.Set(word, ExportArraySize, kept);
  encode.Set(word, ExportBarrier, 1);
  encode.Set(word, EType,
             ExportIndexed | (isLoad      ? int32_t{ExportRead}
                              : isAwaited ? int32_t{ExportAcknowledged}
                                          : 0));
  encode.Set(word, CFEValidPixelMode, !isLoad && a.cfg->shaderType == ShaderType::Pixel);
  encode.Set(word, EIndexGpr, RegisterOperandOf(a, inst, 2).gpr);
  encode.Set(word, ERwGpr, gpr);
  encode.Set(word, EElemSize, kFourWords);
  encode.Set(word, ECompMask, MaskBits(inst->mask));
  a.flow.Append(word);
}

// The same with the memory that each lane has for itself.
void AccessScratch(MachineAssembler& a, const IRInst* inst) {
  constexpr int32_t kFourWords = 3;
  const Encoder& encode = a.flow.encode;
  const bool isLoad = inst->op() == IrScratchLoad, isAwaited = a.chip.facts.groups.acknowledgesStores;
  if (isLoad) CheckChannels(a, inst, inst->Data<MemoryPayload>().swizzle);
  const ScratchElement element = ScratchElementOf(a, inst, isLoad ? inst->GetParm(1) : inst);
  CFWord word;
  encode.Set(word, CFEInst, a.cfg->ops().HwOpcode(IrScratchStore));
  encode.Set(word, ExportBarrier, 1);
  encode.Set(word, ExportArrayBase, element.number);
  encode.Set(word, ExportArraySize, a.scratchStarts.back() - 1);
  encode.Set(word, EType,
             (isLoad      ? int32_t{ExportRead}
              : isAwaited ? int32_t{ExportAcknowledged}
                          : 0) |
                 (element.indexGpr >= 0 ? int32_t{ExportIndexed} : 0));
  if (element.indexGpr >= 0) encode.Set(word, EIndexGpr, element.indexGpr);
  encode.Set(word, ERwGpr, isLoad ? a.RegisterOf(inst->destNumber) : RegisterOperandOf(a, inst, 1).gpr);
  encode.Set(word, EElemSize, kFourWords);
  encode.Set(word, ECompMask, MaskBits(inst->mask));
  if (a.chip.facts.generation >= Generation::Marb) encode.Set(word, ExportMark, 1);
  constexpr int32_t kMostAtOnce = 4;
  FlowProgram::Burst burst;
  if (!isLoad && element.indexGpr < 0 && a.OptionIsOn(sc::SCFLAG_BURST_MEMORY)) burst.most = kMostAtOnce;
  a.flow.AppendExport(word, burst);
}

}  // namespace

ScratchElement ScratchElementOf(const MachineAssembler& a, const IRInst* inst, const IRInst* array) {
  constexpr int32_t kFarthest = 8191;
  const auto number = static_cast<size_t>(array->destNumber);
  if (number + 1 >= a.scratchStarts.size()) a.InternalError();
  const int64_t first = int64_t{a.scratchStarts[number]} + inst->Data<MemoryPayload>().offset;
  Konst index;
  const bool isKnown = SrcIsDuplicatedConst(inst, 2, ScalarMask[0], &index);
  const int64_t element = first + (isKnown ? int64_t{index.value} : 0);
  // What lies beyond the array may be anything, but not another lane's.
  if (element < 0 || element > kFarthest) a.cfg->compiler->Error(sc::SCERR_SCRATCH_LIMIT);
  ScratchElement result = {static_cast<int32_t>(element)};
  if (!isKnown) {
    const RegisterOperand operand = RegisterOperandOf(a, inst, 2);
    result.indexGpr = operand.gpr;
    result.indexChannel = operand.selects[0];
  }
  return result;
}

void AssembleMemoryAccess(MachineAssembler& a, const IRInst* inst) {
  if (inst->op() == IrEmit || inst->op() == IrCut || inst->op() == IrEmitThenCut) {
    const int message = a.flow.AppendInst(a.cfg->ops().HwOpcode(inst->op()));
    Konst stream;
    if (!SrcIsDuplicatedConst(inst, 2, ScalarMask[0], &stream)) a.InternalError();
    if (stream.value != 0) a.flow.encode.Set(a.flow[message], Count, static_cast<int32_t>(stream.value));
    return;
  }
  switch (inst->info->shape.slot) {
    case AsmSlot::GeomExport:
      // Patches that lie outside the chip.
      if (inst->Data<InterfacePayload>().type == RegG)
        return AccessWords(a, inst, RegisterOperandOf(a, inst, 1).gpr);
      return AssembleRingExport(a, inst);
    case AsmSlot::Export:
      return AssembleExport(a, inst);
    case AsmSlot::UavStoreOp:
      return a.HasUavs() ? WriteUav(a, inst) : AccessWords(a, inst, RegisterOperandOf(a, inst, 1).gpr);
    case AsmSlot::UavOrRbufLoad:
      return AccessWords(a, inst, a.RegisterOf(inst->destNumber));
    case AsmSlot::MemStore:
    case AsmSlot::MemLoadAlu:
      return AccessScratch(a, inst);
    default:
      a.cfg->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION,
                            (std::string("the chip can't do the operation ") + inst->info->name).c_str());
  }
}

}  // namespace ilc
