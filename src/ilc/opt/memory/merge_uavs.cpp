#include "ilc/opt/memory/merge_uavs.h"

#include "ilc/opt/dead_code.h"
#include "ilc/opt/memory/addresses.h"
#include "ilc/opt/memory/location.h"
#include "ilc/opt/values/compute.h"

namespace ilc {
namespace {

class UavMerger {
 public:
  UavMerger(CFG* cfg, bool spreadsStores)
      : cfg_(cfg),
        mergesStores_(cfg->compiler->OptFlagIsOn(sc::SCFLAG_MERGE_UAV_STORES) ||
                      (cfg->chip->facts.generation < Generation::Marb &&
                       !cfg->compiler->OptFlagIsOn(sc::SCFLAG_CHECK_UAV_BOUNDS))),
        spreadsStores_(spreadsStores && cfg->chip->facts.generation >= Generation::Marb),
        accesses_(&cfg->compiler->passArena, 16),
        dwords_(&cfg->compiler->passArena, 16) {}

  void Run() {
    for (Block* block : cfg_->blocks) {
      for (IRInst* inst : block->insts) {
        if (IsCandidate(inst))
          Add(inst);
        else if (!LetsPass(inst))
          Merge();
      }
      Merge();
    }
  }

 private:
  // One that an access loads or stores.
  struct Dword {
    uint32_t offset;
    uint32_t order;  // of the access
    IRInst* access;
    int channel;
  };
  // Neighbours, in dwords_.
  struct Group {
    uint32_t first;
    uint32_t count;
    uint32_t stride;
  };

  // Behind a kill fewer pixels store something. Textures and constants are no UAVs.
  static bool LetsPass(const IRInst* inst) {
    if (inst->Is(Attr::TexSample)) return !inst->Data<FetchPayload>().uavResource && !HasEffect(inst);
    return (inst->Is(Attr::Alu) && !inst->Is(Attr::Kill)) || inst->op() == IrPhi ||
           inst->op() == IrLoadConst || inst->op() == IrCbLoad || inst->op() == IrImmedConstLoad;
  }

  bool IsCandidate(const IRInst* inst) const {
    const bool isLoad = inst->op() == IrUavLoad;
    if ((!isLoad && (inst->op() != IrUavStore || !mergesStores_)) || AddressInputOf(inst) == 0) return false;
    const UavPayload& how = inst->Data<UavPayload>();
    const Operand& data = inst->In(1);
    // Of elements with a format of the client's, a store writes one.
    if (!isLoad && cfg_->chip->client->uavFormatMask >> (how.uav & 31) & 1) return false;
    return how.elementWidth == 0 && how.format == 0 && !how.resourceInRegister && !how.indexedAccess &&
           (isLoad ? WritesOneChannel(inst->mask) && !inst->clamp && inst->shift == 0 && how.elementWords == 1
                   : !data.negate && !data.absolute);
  }

  bool IsAlike(const IRInst* a, const IRInst* b) const {
    const UavPayload &x = a->Data<UavPayload>(), &y = b->Data<UavPayload>();
    return a->op() == b->op() && x.uav == y.uav && x.glcRequest == y.glcRequest &&
           x.cachedResourceLoad == y.cachedResourceLoad;
  }

  void Add(IRInst* access) {
    const Location place = LocationOf(access);
    if (!accesses_.empty() && (!IsAlike(access, accesses_[0]) || !place.IsNear(place_))) Merge();
    const UavPayload& how = access->Data<UavPayload>();
    if (accesses_.empty()) {
      place_ = place;
      dword_ = cfg_->uavs.Get(how.uav).countsWords ? 1 : 4;
    }
    const auto stride = dword_ * static_cast<uint32_t>(how.stride);
    for (int c = 0; c < 4; ++c)
      if (access->mask[c] == kWritten)
        dwords_.push_back({place.offset + stride * static_cast<uint32_t>(c), accesses_.size(), access, c});
    accesses_.push_back(access);
  }

  void Merge() {
    if (accesses_.size() > 1) accesses_[0]->op() == IrUavLoad ? MergeLoads() : MergeStores();
    accesses_.clear();
    dwords_.clear();
  }

  // By their distance from the first one. Of the same dword, the latest access comes last.
  void Sort() {
    const uint32_t origin = place_.offset;
    std::sort(dwords_.begin(), dwords_.end(), [origin](const Dword& a, const Dword& b) {
      const auto x = static_cast<int32_t>(a.offset - origin), y = static_cast<int32_t>(b.offset - origin);
      return x != y ? x < y : a.order < b.order;
    });
  }

  // The channel of a group's access that has its k-th dword.
  int ChannelOf(const Group& group, uint32_t k) const {
    return static_cast<int>(dwords_.begin()[group.first + k].offset - dwords_.begin()[group.first].offset) /
           static_cast<int>(group.stride);
  }

  // The largest one.
  Group GroupAt(uint32_t first) const {
    constexpr uint32_t kWidest = 1023;
    const Dword* const dwords = dwords_.begin() + first;
    const uint32_t left = dwords_.size() - first;
    Group best = GroupAt(first, dword_);
    if (!spreadsStores_ || dwords->access->op() != IrUavStore) return best;
    for (uint32_t i = 1; i < std::min(left, 3u); ++i) {
      const uint32_t stride = dwords[i].offset - dwords[i - 1].offset;
      if (stride % dword_ != 0 || stride > kWidest * dword_) continue;
      const Group group = GroupAt(first, stride);
      if (group.count > best.count) best = group;
    }
    return best;
  }
  // How far a load that begins here may go. If that is in front of the buffer, the chip gives 0 for all of
  // it, but the buffer's start lies between two elements, and never in one.
  int64_t RoomAt(uint32_t offset) const {
    Location place = place_;
    place.offset = offset;
    if (ConstantOf(place) >= 0) return INT64_MAX;
    const int64_t element = static_cast<int32_t>(place.scale);
    if (element == 0) return 0;
    const int64_t inElement = static_cast<int32_t>(offset) % element;
    return (inElement < 0 ? 0 : std::abs(element)) - inElement;
  }
  // A store can leave dwords out.
  Group GroupAt(uint32_t first, uint32_t stride) const {
    const Dword* const dwords = dwords_.begin() + first;
    const uint32_t left = dwords_.size() - first;
    const bool mayLeaveOut = dwords->access->op() == IrUavStore;
    const int64_t room = mayLeaveOut ? INT64_MAX : RoomAt(dwords->offset);
    uint32_t count = 1;
    for (; count < left; ++count) {
      const uint32_t distance = dwords[count].offset - dwords->offset;
      if (distance >= room || distance >= 4 * stride || distance % stride != 0 ||
          (!mayLeaveOut && distance != stride * count))
        break;
    }
    return {first, count, stride};
  }

  // An access like `model`, before it, to a group's dwords.
  IRInst* NewAccess(IRInst* model, const Group& group) {
    IRInst* access = Clone(model);
    if (access->destType == RegR) access->SetDest(RegR, access->id);
    access->mask = kWriteNone;
    for (uint32_t k = 0; k < group.count; ++k) access->mask[ChannelOf(group, k)] = kWritten;
    model->block->InsertBefore(model, access);
    access->Data<UavPayload>().offset = 0;
    access->Data<UavPayload>().stride = static_cast<int32_t>(group.stride / dword_);
    Location place = place_;
    place.offset = dwords_[group.first].offset;
    WriteAddress(access, place, access);
    return access;
  }

  void MergeLoads() {
    Sort();
    // The later loads of a dword read what the first one got.
    uint32_t kept = 0;
    for (const Dword& dword : dwords_) {
      if (kept != 0 && dwords_[kept - 1].offset == dword.offset)
        MakeMove(dword.access, dwords_[kept - 1].access, ScalarSwizzle[dwords_[kept - 1].channel]);
      else
        dwords_[kept++] = dword;
    }
    dwords_.Truncate(kept);
    for (uint32_t i = 0; i < dwords_.size();) {
      const Group group = GroupAt(i);
      i += group.count;
      if (group.count == 1) continue;
      const Dword* first = dwords_.begin() + group.first;
      const Dword* earliest = std::min_element(
          first, first + group.count, [](const Dword& a, const Dword& b) { return a.order < b.order; });
      IRInst* load = NewAccess(earliest->access, group);
      load->SetPWInput(nullptr);
      for (uint32_t k = 0; k < group.count; ++k) MakeMove(first[k].access, load, ScalarSwizzle[k]);
    }
  }

  void MergeStores() {
    Sort();
    uint32_t kept = 0;
    for (const Dword& dword : dwords_) {
      if (kept != 0 && dwords_[kept - 1].offset == dword.offset) --kept;
      dwords_[kept++] = dword;
    }
    dwords_.Truncate(kept);
    uint32_t groups = 0;
    for (uint32_t i = 0; i < dwords_.size(); ++groups) i += GroupAt(i).count;
    if (groups >= accesses_.size()) return;

    IRInst* const last = accesses_.back();
    IRInst* state = accesses_[0]->GetParm(StateInputOf(accesses_[0], last->destType));
    for (uint32_t i = 0; i < dwords_.size();) {
      const Group group = GroupAt(i);
      i += group.count;
      IRInst* store = NewAccess(last, group);
      WriteData(store, group);
      if (state) store->SetParm(StateInputOf(store, last->destType), state);
      state = store;
    }
    last->ReplaceUses(state);
    for (IRInst* store : accesses_) store->Kill();
  }

  // Each channel from the store that had it.
  void WriteData(IRInst* store, const Group& group) {
    IRInst* data = nullptr;
    SwizzleOrMaskInfo swizzle = kAnySwizzle;
    bool isOne = true;
    for (uint32_t k = 0; k < group.count; ++k) {
      const Dword& dword = dwords_[group.first + k];
      const Operand& source = dword.access->In(1);
      isOne &= k == 0 || source.parm() == data;
      data = source.parm();
      swizzle[ChannelOf(group, k)] = source.swizzle[dword.channel];
    }
    if (!isOne) {
      Value channels[4] = {};
      for (uint32_t k = 0; k < group.count; ++k) {
        const Dword& dword = dwords_[group.first + k];
        const Operand& source = dword.access->In(1);
        const int c = ChannelOf(group, k);
        channels[c] = Value::Of(source.parm(), source.swizzle[dword.channel]);
        swizzle[c] = static_cast<uint8_t>(c);
      }
      data = Gather(store, channels, store->mask);
    }
    store->SetParm(1, data);
    store->In(1).swizzle = swizzle;
  }

  CFG* const cfg_;
  const bool mergesStores_, spreadsStores_;
  sc::Vector<IRInst*> accesses_;  // to one UAV, near each other
  Location place_;                // of the first one
  uint32_t dword_ = 0;            // what a dword takes in its UAV's addresses
  sc::Vector<Dword> dwords_;
};

}  // namespace

void MergeUavAccesses(CFG* cfg) {
  UavMerger(cfg, cfg->compiler->OptFlagIsOn(sc::SCFLAG_SPREAD_STORES)).Run();
}
void SpreadUavStores(CFG* cfg) { UavMerger(cfg, true).Run(); }

}  // namespace ilc
