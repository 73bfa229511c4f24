// Carries the channels that are needed from the roots to what defines them, and then narrows masks and
// swizzles.
#include "ilc/opt/unread_channels.h"

#include <iterator>

#include "ilc/opt/dead_code.h"
#include "ilc/opt/values/numbering.h"

namespace ilc {
namespace {

using Positions = uint8_t;  // or channels; bit 0 is x
constexpr Positions kX = 1, kY = 2, kZ = 4, kW = 8, kXY = kX | kY, kXYZ = kXY | kZ, kAll = kXYZ | kW;

// By the type of the texture.
constexpr Positions kCoordinates[] = {
    kXYZ,      // unknown
    kX,        // 1d
    kXY,       // 2d
    kXYZ,      // 3d
    kXYZ,      // cubemap
    kXY,       // 2dmsaa
    kAll,      // 4c
    kX,        // buffer
    kX | kZ,   // 1darray
    kXYZ,      // 2darray
    kXYZ,      // 2darraymsaa
    kXY | kW,  // 2d_plus_w
    kAll,      // cubemap_plus_w
    kXYZ,      // cubemaparray
};

Positions CoordinatesOf(const IRInst* fetch) {
  const FetchPayload& how = fetch->Data<FetchPayload>();
  if (how.textureType < 0 || static_cast<size_t>(how.textureType) >= std::size(kCoordinates)) return kAll;
  const bool readsMore = how.lodClamp || how.mipLoad || how.params.gatherUsesLod;
  return kCoordinates[how.textureType] | fetch->info->shape.coordinates | (readsMore ? kW : 0);
}

// Of an image in a UAV. With this flag the chip looks for a layer in all of them.
Positions PlacesOf(const IRInst* access) {
  const UavPayload& how = access->Data<UavPayload>();
  const uav_info& uav = access->cfg->uavs.Get(how.uav);
  if (uav.kind != uav_info::Typed || how.resourceInRegister || how.atLevel) return kAll;
  if (uav.textureType == TextureBuffer) return kX;
  const bool isFlat = (uav.textureType == Texture1d || uav.textureType == Texture2d) &&
                      !access->cfg->compiler->OptFlagIsOn(sc::SCFLAG_FIRST_LAYER);
  return isFlat ? kCoordinates[uav.textureType] : kXYZ;
}

Positions WrittenBy(const IRInst* inst) {
  Positions written = 0;
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] != kMasked) written |= static_cast<Positions>(1 << c);
  return written;
}

// Loads that can leave out channels.
bool LoadsByChannels(const IRInst* inst) {
  if (inst->Is(Attr::TexSample)) return !inst->Data<FetchPayload>().fetchStatus;
  switch (inst->op()) {
    case IrUavLoad:
    case IrCbLoad:
    case IrImmedConstLoad:
    case IrScratchLoad:
    case IrLdBuffer:
    case IrLdBufferExt:
    case IrLdSrvBufferPD:
    case IrLdSrvBufferPDExt:
    case IrLdSrvStructBufferPD:
    case IrLdSrvStructBufferPDExt:
      return !inst->Has<FetchPayload>() || !inst->Data<FetchPayload>().fetchStatus;
    case IrFetchVertex:
      return !inst->cfg->chip->IsPDFamily();
    default:
      return false;
  }
}

// Stores put each position of their data in a place of its own.
bool StoresByChannels(const IRInst* inst) {
  if (inst->op() == IrScratchStore) return true;
  if (inst->op() != IrUavStore) return false;
  const UavPayload& how = inst->Data<UavPayload>();
  return how.elementWidth == 0 && how.format == 0 && inst->cfg->uavs.Get(how.uav).kind != uav_info::Typed;
}

class ChannelNeeds {
 public:
  explicit ChannelNeeds(CFG* cfg)
      : cfg_(cfg),
        needed_(&cfg->compiler->passArena, static_cast<uint32_t>(cfg->numInsts)),
        work_(&cfg->compiler->passArena, 64) {}

  void Run() {
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts)
        if (HasEffect(inst)) Need(inst, kAll);
    while (!work_.empty()) {
      const IRInst* inst = work_.pop_back();
      for (int i = 1; i <= inst->NumInputs(); ++i)
        if (IRInst* def = inst->GetParm(i)) Need(def, ChannelsOf(inst->In(i), PositionsRead(inst, i)));
    }
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts)
        if (NeededOf(inst)) Narrow(inst);
  }

 private:
  Positions NeededOf(const IRInst* inst) const { return needed_[inst->id]; }

  void Need(IRInst* inst, Positions channels) {
    Positions& needed = needed_[inst->id];
    // A memory's state and the like are needed whole.
    if (channels == 0 && inst->destType != RegR) channels = kAll;
    if ((channels & ~needed) == 0) return;
    needed |= channels;
    work_.push_back(inst);
  }

  // Where the input is looked at, for the channels of the result that are needed.
  Positions PositionsRead(const IRInst* inst, int i) const {
    const Positions needed = NeededOf(inst), written = WrittenBy(inst);
    if (inst->op() == IrPhi) return needed;
    if (inst->HasPWInput() && i == inst->NumInputs()) return static_cast<Positions>(needed & ~written);
    if (ReadsByChannels(inst)) return needed & written;
    if (i > inst->OperationInputs()) return kAll;
    switch (inst->info->opClass) {
      case OpClass::Dot2:
        return i == 3 ? kZ : kXY;
      case OpClass::Dot3:
        return kXYZ;
      case OpClass::Dp3Add:
        return i == 3 ? kW : kXYZ;
      case OpClass::Texture:
        // Gradients stand behind the coordinates, but for chips that want a value to compare with first.
        if (inst->Is(Attr::ExplicitGradients) && !cfg_->chip->IsPDFamily() && (i == 2 || i == 3))
          return CoordinatesOf(inst) & kXYZ;
        return i == 1 ? CoordinatesOf(inst) : kAll;
      case OpClass::Buffer:
        return i == 1 && (inst->op() == IrLdBuffer || inst->op() == IrLdBufferExt) ? kX : kAll;
      case OpClass::UavLoad:
        return i == 2 ? PlacesOf(inst) : kAll;
      case OpClass::UavStore:
        if (i == 2) return PlacesOf(inst);
        [[fallthrough]];
      default:
        return i == 1 && StoresByChannels(inst) ? written : kAll;
    }
  }
  bool ReadsByChannels(const IRInst* inst) const {
    return Numbering::IsOrdinary(inst) && !cfg_->ops().IsScalarOp(inst->op());
  }
  static Positions ChannelsOf(const Operand& input, Positions positions) {
    Positions channels = 0;
    for (int p = 0; p < 4; ++p)
      if (positions >> p & 1 && SrcChannelHasData(input.swizzle[p])) channels |= ChannelBit(input.swizzle[p]);
    return channels;
  }

  void Narrow(IRInst* inst) {
    for (int i = 1; i <= inst->NumInputs(); ++i) {
      const bool isKept = inst->HasPWInput() && i == inst->NumInputs();
      const Positions positions = PositionsRead(inst, i);
      if (isKept && positions == 0) {
        inst->SetPWInput(nullptr);
        break;
      }
      ReadPast(inst, i, positions);
      if (isKept || (inst->op() == IrPhi && !HandsOverInput(inst, i))) continue;
      for (int p = 0; p < 4; ++p)
        if (!(positions >> p & 1)) inst->In(i).swizzle[p] = kAny;
    }
    if (!Numbering::IsOrdinary(inst) && !LoadsByChannels(inst)) return;
    // One that only keeps what was there stays as it is: its readers have gone past it.
    const Positions used = NeededOf(inst) & WrittenBy(inst);
    for (int c = 0; used && c < 4; ++c)
      if (!(used >> c & 1)) inst->mask[c] = kMasked;
  }

  // To a function. Phis read whole values, but the chip is asked only for those channels that somebody reads.
  static bool HandsOverInput(const IRInst* phi, int i) {
    return phi->block->IsSubrEntry() && phi->GetParm(i) && phi->GetParm(i)->Is(Attr::LoadInterp);
  }

  void ReadPast(IRInst* inst, int i, Positions positions) const {
    const Positions channels = ChannelsOf(inst->In(i), positions);
    IRInst* def = inst->GetParm(i);
    if (!def || channels == 0 || def->destType != RegR) return;
    while (def->GetPWInput() && def->GetPWInput()->destType == RegR && !(WrittenBy(def) & channels))
      def = def->GetPWInput();
    if (def != inst->GetParm(i)) inst->SetParm(i, def);
  }

  CFG* const cfg_;
  sc::Vector<Positions> needed_;  // channels, by instruction id
  sc::Vector<IRInst*> work_;
};

}  // namespace

void RemoveUnreadChannels(CFG* cfg) {
  ChannelNeeds(cfg).Run();
  RemoveDeadCode(cfg);
}

}  // namespace ilc
