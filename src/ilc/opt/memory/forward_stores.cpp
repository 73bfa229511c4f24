// Walks the program with what is known of each memory. That is a set of elements whose distances are known;
// an access to some other place, which may be any of them, begins a new set. So the time doesn't grow with
// the number of stores that a load could have met.
#include "ilc/opt/memory/forward_stores.h"

#include "ilc/opt/memory/location.h"

namespace ilc {
namespace {

class StoreForwarder {
 public:
  explicit StoreForwarder(CFG* cfg)
      : mayMerge_(cfg->compiler->OptFlagIsOn(sc::SCFLAG_MERGE_STORES)),
        sets_(&cfg->compiler->passArena),
        elements_(&cfg->compiler->passArena) {}

  void Run(CFG* cfg) {
    const Block* last = nullptr;
    for (Block* block : cfg->blocks) {
      // What is known holds on where nobody else comes from.
      const bool goesOn =
          last && block->predecessors.size() == 1 && block->predecessors[0] == last && !last->IsCall();
      if (!goesOn) ++path_;
      if (!goesOn || last->successors.size() != 1) ++straight_;
      for (IRInst* inst : block->insts) Visit(inst);
      last = block;
    }
  }

 private:
  // Elements of one memory, at known distances from each other.
  struct Set {
    uint32_t path;  // 0: there is none
    uint32_t number;
    Location place;
    IRInst* before;     // the memory's state before the first store to an element; null: there was none
    uint32_t lastRead;  // when an access may have seen any of them
  };
  struct Element {
    uint32_t set;
    uint32_t offset;
    struct {
      IRInst* value;
      uint8_t channel;
    } known[4];
    IRInst* store;      // the last one to it; null: there was none
    uint32_t straight;  // whoever comes by it comes by all with the same number behind it
    uint32_t stored;    // when
  };
  struct ByPlace {
    static constexpr bool kOrderIsStable = true;
    static uint32_t Hash(const Element& e) { return sc::HashInt32(e.offset + sc::HashInt32(e.set)); }
    static bool Equal(const Element& a, const Element& b) { return a.set == b.set && a.offset == b.offset; }
  };

  static bool IsMemory(RegType type) { return type == RegSMB || type == RegLDS; }
  static constexpr uint32_t kShared = 0;  // what other work-items see, too
  Set& SetOf(const IRInst* state) {
    return sets_[state->destType == RegLDS ? kShared : static_cast<uint32_t>(state->destNumber) + 1];
  }

  void Visit(IRInst* inst) {
    ++now_;
    if (inst->op() == IrPhi) return;
    if (inst->op() == IrScratchLoad || inst->op() == IrLDSRead) {
      const RegType memory = inst->op() == IrLDSRead ? RegLDS : RegSMB;
      if (const int state = StateInputOf(inst, memory)) return Load(inst, state);
    }
    if (inst->op() == IrScratchStore || inst->op() == IrLDSWrite)
      if (StateInputOf(inst, inst->destType)) return Store(inst);
    if (inst->Is(Attr::Fence) || inst->Has<FlatPayload>()) sets_[kShared].path = 0;
    // All other operations may change the memory that they define, and see all of what they read.
    if (IsMemory(inst->destType)) SetOf(inst).path = 0;
    for (int i = 1; i <= inst->NumInputs(); ++i)
      if (inst->GetParm(i) && IsMemory(inst->GetParm(i)->destType)) SetOf(inst->GetParm(i)).lastRead = now_;
  }

  // Group memory is a set for each dword: when a wave's items store to what lies beside it, each may change
  // the other's.
  bool Has(const Set& set, const Location& place) const {
    return set.path == path_ && set.place.IsNear(place) &&
           (&set != sets_.begin() || set.place.offset == place.offset);
  }

  void Begin(Set* set, const Location& place) { *set = {path_, ++setCount_, place, nullptr, 0}; }

  Element* Find(const Set& set, const Location& place) {
    Element key = {};
    key.set = set.number;
    key.offset = place.offset;
    return const_cast<Element*>(elements_.Find(key));
  }
  Element* FindOrCreate(const Set& set, const Location& place) {
    if (Element* known = Find(set, place)) return known;
    Element element = {};
    element.set = set.number;
    element.offset = place.offset;
    elements_.Insert(element);
    return Find(set, place);
  }

  // ---- loads ----

  void Load(IRInst* load, int state) {
    Set& set = SetOf(load->GetParm(state));
    const Location place = LocationOf(load);
    if (!Has(set, place)) {
      set.lastRead = now_;
      if (set.path == path_ || load->op() == IrLDSRead) return;
      Begin(&set, place);
    }
    Element* element = FindOrCreate(set, place);
    if (IRInst* seen = element->store ? element->store : set.before) load->SetParm(state, seen);
    if (ReadValues(load, *element)) return;
    element->stored = 0;  // it isn't overwritten unseen any more
    for (int c = 0; c < 4; ++c)
      if (load->mask[c] == kWritten && !element->known[ChannelOf(load, c)].value)
        element->known[ChannelOf(load, c)] = {load, static_cast<uint8_t>(c)};
  }

  // What lies in the data share has one channel, which a load may put anywhere.
  static int ChannelOf(const IRInst* load, int c) { return load->op() == IrLDSRead ? 0 : c; }

  // Moves take the place of what is known: one for each instruction that has some of it. True if nothing is
  // left to load.
  static bool ReadValues(IRInst* load, const Element& element) {
    SwizzleOrMaskInfo rest = RemoveOneZeroes(load->mask), unknown = kWriteNone;
    if (load->clamp || load->shift != 0 || rest != load->mask) return false;
    for (int c = 0; c < 4; ++c)
      if (rest[c] == kWritten && !element.known[ChannelOf(load, c)].value) std::swap(rest[c], unknown[c]);
    const bool isAllKnown = unknown == kWriteNone;
    for (int first; (first = FindFirstWrittenChannel(rest)) >= 0;) {
      IRInst* source = element.known[ChannelOf(load, first)].value;
      SwizzleOrMaskInfo swizzle = kAnySwizzle;
      for (int c = first; c < 4; ++c) {
        const auto& known = element.known[ChannelOf(load, c)];
        if (rest[c] != kWritten || known.value != source) continue;
        swizzle[c] = known.channel;
        rest[c] = kMasked;
      }
      if (isAllKnown && FindFirstWrittenChannel(rest) < 0) {
        load->mask = MaskFromDefaultSwizzle(swizzle);
        MakeMove(load, source, swizzle);
        return true;
      }
      IRInst* move = NewIRInst(IrMovFloat, load->cfg);
      move->SetDest(RegR, move->id);
      move->mask = MaskFromDefaultSwizzle(swizzle);
      move->SetParm(1, source);
      move->In(1).swizzle = swizzle;
      if (load->HasPWInput()) move->SetPWInput(load->GetPWInput());
      load->block->InsertBefore(load, move);
      load->SetPWInput(move);
    }
    load->mask = unknown;
    return false;
  }

  // ---- stores ----

  static int ValueInputOf(const IRInst* store) { return store->op() == IrLDSWrite ? 2 : 1; }

  void Store(IRInst* store) {
    Set& set = SetOf(store);
    const Location place = LocationOf(store);
    if (!Has(set, place)) Begin(&set, place);
    IRInst* const before = store->GetParm(StateInputOf(store, store->destType));
    if (!set.before) set.before = before;
    Element* element = FindOrCreate(set, place);
    // Nobody has looked since the last one.
    if (element->store && element->stored > set.lastRead && element->straight == straight_)
      Overwrite(element->store, store);
    element->store = store;
    element->stored = now_;
    element->straight = straight_;
    const Operand& data = store->In(ValueInputOf(store));
    for (int c = 0; c < 4; ++c) {
      const bool isWritten = store->op() == IrLDSWrite ? c == 0 : store->mask[c] == kWritten;
      if (!isWritten) continue;
      const int selector = store->op() == IrLDSWrite ? FindBroadcastSwizzle(data.swizzle) : data.swizzle[c];
      const bool isPlain = data.parm() && !data.negate && !data.absolute && SrcChannelHasData(selector);
      element->known[c] = {isPlain ? data.parm() : nullptr, static_cast<uint8_t>(selector & 3)};
    }
  }

  void Overwrite(IRInst* old, IRInst* store) {
    SwizzleOrMaskInfo rest = old->mask;
    for (int c = 0; c < 4; ++c)
      if (store->mask[c] == kWritten || store->op() == IrLDSWrite) rest[c] = kMasked;
    if (rest != kWriteNone && (!mayMerge_ || !AddChannels(store, old, rest))) return;
    old->ReplaceUses(old->GetParm(StateInputOf(old, old->destType)));
    old->Kill();
  }

  const bool mayMerge_;
  sc::Vector<Set> sets_;  // the data share's, and one for each array
  sc::InternalHashTable<Element, ByPlace> elements_;
  uint32_t setCount_ = 0;
  uint32_t path_ = 1;
  uint32_t straight_ = 1;
  uint32_t now_ = 0;
};

}  // namespace

bool AddChannels(IRInst* store, const IRInst* earlier, SwizzleOrMaskInfo channels) {
  const Operand &first = earlier->In(1), &second = store->In(1);
  if (first.negate || first.absolute || second.negate || second.absolute) return false;
  IRInst* data = nullptr;
  for (const Operand* part : {&first, &second}) {
    IRInst* move = NewIRInst(IrMovFloat, store->cfg);
    move->SetDest(RegR, move->id);
    move->mask = part == &first ? channels : store->mask;
    move->CopyOperand(1, *part);
    for (int c = 0; c < 4; ++c)
      if (move->mask[c] != kWritten) move->In(1).swizzle[c] = kAny;
    if (data) move->SetPWInput(data);
    store->block->InsertBefore(store, move);
    data = move;
  }
  store->SetParm(1, data);
  store->In(1).swizzle = kXYZW;
  for (int c = 0; c < 4; ++c)
    if (channels[c] == kWritten) store->mask[c] = kWritten;
  return true;
}

void ForwardStores(CFG* cfg) { StoreForwarder(cfg).Run(cfg); }

}  // namespace ilc
