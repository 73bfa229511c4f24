// Descriptors that a program chooses as it runs.
#include "ilc/bridge/handlers.h"
#include "ilc/chip/usage.h"

namespace ilc {

using namespace sc;

// The register holds either the descriptor's 64-bit address, in two neighbouring positions, or an
// index into the descriptors of a kind. Both pass through Uniform, as scalar instructions do the
// work from here on.
SCSource ChosenDescriptor(IRTranslator& t, const IRInst* inst, int input, const ChosenResource& which,
                          uint32_t dwords) {
  const int position = t.FirstPosition(inst, input);
  if (which.isAddress) {
    const SCSource halves[] = {t.Uniform(t.Read(inst, input, position)),
                               t.Uniform(t.Read(inst, input, position + 1))};
    SCInst* address = t.b.emit(op::merge, SCREG_UNKNOWN, halves, 2);
    t.b.add(address, SCREG_STEMP, 8);
    return t.inputs.DescriptorAt(address, dwords, t.b);
  }
  const SCSource index = t.Uniform(t.Read(inst, input, position));
  // The index counts from which.first: with 4 there and 3 in the register, descriptor 7 is taken.
  // For 0 the addition is left out.
  return t.inputs.Descriptor(
      which.kind, which.first ? SCSource(t.b.sop(op::s_add_i32, index, which.first)) : index, dwords, t.b);
}

// Wide resources bring an address instead of an index and don't count here, though
// ChosenDescriptor serves both. Has comes before Data each time, because an instruction may carry
// another payload.
bool HasChosenResource(const IRInst* inst) {
  if (inst->op() == IrFetchVertex) return false;  // its index chooses an input
  if (inst->Has<UavPayload>())
    return inst->Data<UavPayload>().resourceInRegister && !inst->Data<UavPayload>().wideResource;
  return inst->Has<FetchPayload>() && inst->Data<FetchPayload>().indexedAccess &&
         !inst->Data<FetchPayload>().wideResource;
}

// With tfe the load returns one more dword behind its data, so the result has to grow with it: 16
// bytes become 20. Otherwise the status would land in a register that isn't part of the result.
void AddStatus(IRTranslator& t, const IRInst* inst, SCInst* load) {
  load->As<SCInstMemBuf>()->tfe = true;
  load->Dst()->size = static_cast<uint16_t>(load->Dst()->size + 4);
  t.SetStatus(inst, load);
}

namespace {

// An access by an index may reach any of them.
void MarkUsed(IRTranslator& t, int32_t uav, bool isIndexed, bool isWritten) {
  t.info->pixelWritesUav |= isWritten && t.info->IsPixelShader();
  // A fixed number marks just that one. With an index, uav itself isn't looked at, and every
  // declared one is marked unless it has skipUsage.
  if (!isIndexed) return t.info->SetUavResourceUsage(static_cast<uint32_t>(uav), isWritten);
  for (uint32_t i = 0; i < t.il->uavs.size(); ++i)
    if (t.il->uavs[i].kind != uav_info::NotDeclared && !t.il->uavs[i].skipUsage)
      t.info->SetUavResourceUsage(i, isWritten);
}

}  // namespace

void MarkUavUsed(IRTranslator& t, const UavPayload& how, bool isWritten) {
  MarkUsed(t, how.uav, how.resourceInRegister, isWritten);
}
void MarkUavAsked(IRTranslator& t, const FetchPayload& how) {
  // Questions about a resource never count as writes, and only UAVs are noted here.
  if (how.uavResource) MarkUsed(t, how.resource, how.indexedAccess, false);
}

SCSource UavDescriptor(IRTranslator& t, const IRInst* inst, uint32_t dwords) {
  const UavPayload& how = inst->Data<UavPayload>();
  const auto uav = static_cast<uint32_t>(how.uav);
  if (!how.resourceInRegister) return t.inputs.Descriptor(SC_INTF_UAV, uav, dwords, t.b);
  // If the entry is only a description, the register alone tells the number, and counting starts
  // from 0.
  const bool hasNumber = !t.il->uavs.Get(uav).isDescription;
  // The index is the input right behind those of the operation itself.
  return ChosenDescriptor(t, inst, inst->OperationInputs() + 1,
                          {SC_INTF_UAV, hasNumber ? uav : 0, how.wideResource}, dwords);
}

SCSource ResourceDescriptor(IRTranslator& t, const IRInst* inst, uint32_t dwords) {
  const FetchPayload& how = inst->Data<FetchPayload>();
  const SCInterfaceKind kind = how.uavResource ? SC_INTF_UAV : SC_INTF_RESOURCE;
  const auto number = static_cast<uint32_t>(how.resource);
  if (!how.indexedAccess) return t.inputs.Descriptor(kind, number, dwords, t.b);
  // Here the index is counted among the operation's inputs. What ReadsSampler yields moves its
  // place forward: with three inputs it is input 3, or input 2 if that yields one.
  return ChosenDescriptor(t, inst, inst->OperationInputs() - ReadsSampler(inst),
                          {kind, number, how.wideResource}, dwords);
}

}  // namespace ilc
