// Private arrays move into the vector registers that are left, where they fit and their accesses gain by it.
#include "sc/regalloc/scratch.h"

#include <algorithm>
#include <tuple>

#include "sc/core/interference.h"
#include "sc/ir/builder.h"
#include "sc/ir/lanes.h"
#include "sc/ir/shader_info.h"
#include "sc/regalloc/regalloc.h"
#include "sc/target/target_info.h"

namespace sc {

namespace {

// ---- registers that there is only one of ----

// Code for an array may write them while the program has something in them.
enum SpecialRegister : uint8_t { kNone = 0, kVcc = 1, kM0 = 2, kScc = 4, kAll = 7 };

uint8_t SpecialRegisterOf(const SCOperand* operand) {
  switch (operand ? operand->kind : SCREG_UNKNOWN) {
    case SCREG_VCC:
      return kVcc;
    case SCREG_M_FIX:
      return kM0;
    case SCREG_SCC:
      return kScc;
    default:
      return kNone;
  }
}

// The special registers that are needed before an instruction, given those needed behind it.
uint8_t LiveBefore(const SCInst* inst, uint8_t live) {
  if (inst->Has(SCINST_NO_CODE)) return live;
  for (const SCOperand* dst : inst->Dsts()) live = static_cast<uint8_t>(live & ~SpecialRegisterOf(dst));
  for (const SCInst::src_desc& src : inst->Srcs()) live |= SpecialRegisterOf(src.operand);
  // Functions may hand something over.
  if (inst->Is(op::call, op::hcall, op::ret, op::s_trap)) live |= kVcc | kM0;
  return live;
}

class SpecialLiveness {
 public:
  explicit SpecialLiveness(SCCFG* cfg) : blocks_(&cfg->compiler->passArena, cfg->NumBlockIds()) {
    for (SCBlock* block : cfg->blocks) blocks_[block->id] = {Before(block, kNone), Before(block, kAll), 0};
    for (bool changed = true; changed;) {
      changed = false;
      for (SCBlock* block : cfg->blocks.Reversed()) {
        Effect& effect = blocks_[block->id];
        const uint8_t live = effect.needs | (effect.passes & Behind(block));
        changed |= live != effect.live;
        effect.live = live;
      }
    }
  }

  uint8_t Behind(const SCBlock* block) {
    const SCWaveSuccessors preds(block);
    uint8_t live = kNone;
    for (const SCBlock* pred : {preds.next, preds.target})
      if (pred) live |= blocks_[pred->id].live;
    return live;
  }

 private:
  struct Effect {
    uint8_t needs;   // whatever comes behind the block
    uint8_t passes;  // when what comes behind needs it
    uint8_t live;
  };

  static uint8_t Before(const SCBlock* block, uint8_t live) {
    for (const SCInst* inst : block->insts.Reversed()) live = LiveBefore(inst, live);
    return live;
  }

  Vector<Effect> blocks_;
};

// ---- arrays and accesses ----

// A scratch buffer that may move into registers.
struct TransformScratchElement {
  uint32_t begin;  // in bytes
  uint32_t dwords;
  uint32_t number;
  bool suits;
  int64_t gain;  // of moving it, summed up over the accesses
  uint32_t indexed;
  SCOperand* registers;  // null: stays in memory

  uint32_t end() const { return begin + 4 * dwords; }
};

bool TouchesScratch(const SCInst* inst) {
  for (const SCInst::src_desc& src : inst->Srcs())
    if (src.operand && src.operand->kind == SCMEM_SCRATCH) return true;
  for (const SCOperand* dst : inst->Dsts())
    if (dst && dst->kind == SCMEM_SCRATCH) return true;
  return false;
}

// Only tells which state of memory others mean.
bool IsBookkeeping(const SCInst* inst) { return inst->Is(op::phi, op::merge, op::mem_merge, op::init_opnd); }

// An access to one dword that belongs to its work-item alone; else null.
const SCInstMemBuf* GetDwordAccess(const SCInst* inst) {
  if (!inst->Is(op::buffer_load_dword, op::buffer_store_dword) || inst->Has(SCINST_WHOLE_QUAD))
    return nullptr;
  const auto* access = inst->As<SCInstMemBuf>();
  if (!access->scratch || access->idxen || access->addr64 || access->tfe || access->lds) return nullptr;
  const bool isVector = inst->IsStore() || (inst->Dst() && inst->Dst()->kind == SCREG_V_FIX);
  return isVector ? access : nullptr;
}

// The address, when it is the same constant for all lanes; else null.
const SCOperand* GetConstantAddress(const SCInstMemBuf* access) {
  if (access->SrcIsImmed(0)) return access->GetSrcOperand(0);
  const SCInst* move = access->GetSrcDef(0);
  const bool isPlain =
      move && move->Is(op::v_mov_b32) && !WritesPartOfRegister(move) && !InstHasSrcModifiers(move, 0);
  return isPlain && move->SrcIsImmed(0) ? move->GetSrcOperand(0) : nullptr;
}

// Lanes may access different places.
bool IsIndexed(const SCInstMemBuf* access) { return access->offen && !GetConstantAddress(access); }

// The address is a copy of a scalar.
bool IsCopyOfScalar(const SCInst* address) {
  return address && address->Is(op::v_mov_b32) && !WritesPartOfRegister(address) &&
         !InstHasSrcModifiers(address, 0) && address->GetSrcOperand(0)->kind == SCREG_S_FIX;
}

// Whether the lanes that computed the address have the same one.
bool HasUniformAddress(const SCInstMemBuf* access) {
  const SCInst* address = access->GetSrcDef(0);
  return IsCopyOfScalar(address) || (address && address->Has(SCINST_UNIFORM));
}

// Whether all lanes that are active share their place.
bool IsUniform(const SCInstMemBuf* access) {
  const SCInst* address = access->GetSrcDef(0);
  if (!HasUniformAddress(access) || address->block != access->block || WritesPartOfRegister(address))
    return false;
  while (address && address != access && !WritesExec(address)) address = address->Next();
  return address == access;
}

// Where the scalar unit can compute an index from what the address is a copy of.
enum class IndexPlace : uint8_t { AtAccess, AtCopy, Nowhere };
IndexPlace FindIndexPlace(const SCInstMemBuf* access, uint8_t live) {
  const SCInst* copy = access->GetSrcDef(0);
  if (!IsCopyOfScalar(copy) || copy->block != access->block) return IndexPlace::Nowhere;
  const int32_t reg = copy->GetSrcOperand(0)->num + copy->GetSrcSubLoc(0) / 4;
  const auto overwrites = [&](const SCOperand* dst) {
    return dst && dst->kind == SCREG_S_FIX && dst->num <= reg && reg < dst->num + (dst->size + 3) / 4;
  };
  bool isThere = true, hasOthers = false;
  live = LiveBefore(access, live);
  for (const SCInst* inst = access->Prev(); inst != copy; inst = inst->Prev()) {
    if (!inst) return IndexPlace::Nowhere;
    isThere &= std::none_of(inst->Dsts().begin(), inst->Dsts().end(), overwrites);
    hasOthers |= TouchesScratch(inst);
    live = LiveBefore(inst, live);
  }
  if (isThere) return IndexPlace::AtAccess;
  return hasOthers || (live & kScc) ? IndexPlace::Nowhere : IndexPlace::AtCopy;
}

// The part of the place that is the same for all lanes.
uint64_t ConstantOffset(const SCInstMemBuf* access) {
  const SCOperand* address = access->offen ? GetConstantAddress(access) : nullptr;
  return access->offset + (address ? static_cast<uint32_t>(address->Immed()) : uint64_t{0});
}

// An index that was made for larger elements leads only to every so many dwords.
uint32_t StrideOf(const SCInst* access) {
  const SCInst* shift = access->GetSrcDef(0);
  if (!shift || !shift->Is(op::v_lshlrev_b32) || !shift->SrcIsImmed(0) || WritesPartOfRegister(shift))
    return 1;
  const uint64_t bits = shift->GetSrcImmed(0) & 31;
  return bits > 2 ? 1u << (bits - 2) : 1;
}

// ---- the transformation ----

class ScratchTransformer {
 public:
  ScratchTransformer(SCCFG* cfg, AllocatedRegisters& allocator)
      : cfg_(cfg),
        compiler_(cfg->compiler),
        allocator_(allocator),
        liveness_(cfg),
        arrays_(&compiler_->passArena),
        borrowed_(&compiler_->passArena),
        unread_(&compiler_->passArena),
        reads_(&compiler_->passArena) {}

  bool TransformScratch() {
    ListArrays();
    Visit(&ScratchTransformer::NoticeAccess);
    const bool any = !others_ && Place();
    if (any) CountReads();
    if (any) Visit(&ScratchTransformer::Replace);
    if (any && !compiler_->EnableDebugSupport()) RemoveUnread();
    const bool removed = RemoveSetup();
    AssignScalars();
    return removed || any;
  }

 private:
  // Calls the function for whatever touches scratch memory, with the special registers that are needed
  // behind.
  void Visit(void (ScratchTransformer::*visit)(SCInst*, uint8_t)) {
    for (SCBlock* block : cfg_->blocks) {
      uint8_t live = liveness_.Behind(block);
      for (SCInst* inst : block->insts.Reversed()) {
        const uint8_t before = LiveBefore(inst, live);
        if (TouchesScratch(inst)) (this->*visit)(inst, live);
        live = before;
      }
    }
  }

  // ---- which arrays move ----

  void ListArrays() {
    for (const SCScratchBuffer& buffer : compiler_->shaderInfo->scratchBuffers) {
      const uint64_t dwords = uint64_t{buffer.count} * buffer.elementSize;
      const bool isSmall = dwords > 0 && dwords < GetNumRegs(compiler_, SCREGS_VECTOR);
      arrays_.push_back({4 * buffer.offset, isSmall ? static_cast<uint32_t>(dwords) : 0, arrays_.size(),
                         isSmall, 0, 0, nullptr});
    }
  }

  TransformScratchElement* GetElement(const SCInstMemBuf* access) {
    const uint64_t offset = ConstantOffset(access);
    for (TransformScratchElement& array : arrays_)
      if (offset >= array.begin && offset < array.end()) return &array;
    return nullptr;
  }

  void NoticeAccess(SCInst* inst, uint8_t live) {
    if (IsBookkeeping(inst)) return;
    const SCInstMemBuf* access = GetDwordAccess(inst);
    TransformScratchElement* array = access ? GetElement(access) : nullptr;
    if (!array) {
      others_ = true;
      return;
    }
    array->indexed += IsIndexed(access);
    array->gain += GainOf(access, *array);
    // Loops over the lanes count in SCC.
    if (ConstantOffset(access) % 4 != 0 || (IsIndexed(access) && (live & kScc))) array->suits = false;
  }

  // Whether an element is chosen from few. Otherwise a loop serves the lanes that share an index.
  bool IsSelect(const SCInstMemBuf* access, const TransformScratchElement& array) const {
    constexpr uint32_t kMostSelects = 8;
    const uint32_t limit = compiler_->clientState->fastDynamicIndexingLimit;
    return array.dwords / StrideOf(access) <= (limit ? limit : kMostSelects);
  }

  // What an access saves in registers, in instructions. Where each lane has an index of its own, a wave soon
  // means every place of the array. A store by selection writes them all, so it counts as the loop would.
  int64_t GainOf(const SCInstMemBuf* access, const TransformScratchElement& array) const {
    constexpr int64_t kMemoryAccess = 16, kSelect = 2, kIteration = 8;
    const uint32_t places =
        IsIndexed(access) && !HasUniformAddress(access) ? array.dwords / StrideOf(access) : 0;
    const int64_t gain =
        kMemoryAccess - places * (access->IsLoad() && IsSelect(access, array) ? kSelect : kIteration);
    return gain * (int64_t{1} << 3 * std::min(access->block->LoopDepth(), 6u));
  }

  void SortCandidates() {
    VectorSort(arrays_.begin(), arrays_.size(),
               [](const TransformScratchElement& a, const TransformScratchElement& b) {
                 const auto key = [](const TransformScratchElement& array) {
                   return std::make_tuple(array.dwords, -array.gain, array.number);
                 };
                 return key(a) < key(b) ? -1 : 1;
               });
  }

  // False when no array moves.
  bool Place() {
    uint32_t next = allocator_.GetHighestAssignedRegVector() + 1;
    if (!ReserveRegisters(&next)) return false;
    SortCandidates();
    bool any = false;
    for (TransformScratchElement& array : arrays_) {
      if (!array.suits || array.gain <= 0) continue;
      // Branches were laid out for less code.
      constexpr uint32_t kMostIndexed = 256;
      indexed_ += array.indexed;
      if (next + array.dwords > GetNumRegs(compiler_, SCREGS_VECTOR) || indexed_ > kMostIndexed) continue;
      SCInst* begin = MakeSCInst(compiler_, op::init_opnd);
      begin->SetDstRegWithSize(0, SCREG_V_FIX, static_cast<int32_t>(next),
                               static_cast<uint16_t>(4 * array.dwords));
      cfg_->GetMainEntry()->Insert(begin);
      array.registers = begin->Dst();
      next += array.dwords;
      any = true;
    }
    return any;
  }

  // What code with an index needs for itself.
  bool ReserveRegisters(uint32_t* nextVector) {
    const bool any = std::any_of(arrays_.begin(), arrays_.end(), [](const TransformScratchElement& array) {
      return array.suits && array.indexed != 0;
    });
    if (!any) return true;
    address_ = static_cast<int32_t>((*nextVector)++);
    value_ = static_cast<int32_t>((*nextVector)++);

    BitSet taken(&compiler_->passArena, GetNumRegs(compiler_, SCREGS_SCALAR));
    taken.AddAll(allocator_.assigned[SCREGS_SCALAR]);
    for (int32_t role = 0; role < kScalarRoles; ++role)
      if (TakeScalars(&taken, role) < 0) return false;
    return *nextVector < GetNumRegs(compiler_, SCREGS_VECTOR);
  }

  // ---- scalar registers for code with an index, see op::read_array ----

  enum ScalarRole : int32_t { kMask, kActive, kLeft, kGroupIndex, kSavedM0, kScalarRoles };
  static uint16_t DwordsFor(int32_t role) { return role < kGroupIndex ? 2 : 1; }

  static int32_t TakeScalars(BitSet* taken, int32_t role) {
    const int32_t first = FirstClearRun(*taken, DwordsFor(role), DwordsFor(role));
    if (first >= 0) taken->AddRun(static_cast<uint32_t>(first), DwordsFor(role));
    return first;
  }

  // Gives the instruction another result, whose number is its role for now.
  void Borrow(SCInst* inst, ScalarRole role) {
    inst->SetDstRegWithSize(inst->NumDsts(), SCREG_STEMP, role, static_cast<uint16_t>(4 * DwordsFor(role)));
    borrowed_.push_back(inst->GetDstOperand(inst->NumDsts() - 1));
  }

  // In the end, when those may be free that led to scratch memory.
  void AssignScalars() {
    if (borrowed_.empty()) return;
    allocator_.FindAssignedRegisters();
    for (int32_t role = 0; role < kScalarRoles; ++role) {
      int32_t reg = -1;
      for (SCOperand* operand : borrowed_) {
        if (operand->kind != SCREG_STEMP || operand->num != role) continue;
        if (reg < 0) reg = TakeScalars(&allocator_.assigned[SCREGS_SCALAR], role);
        operand->kind = SCREG_S_FIX;
        operand->num = reg;
      }
    }
  }

  // ---- accesses ----

  void Replace(SCInst* inst, uint8_t live) {
    const SCInstMemBuf* access = IsBookkeeping(inst) ? nullptr : GetDwordAccess(inst);
    const TransformScratchElement* array = access ? GetElement(access) : nullptr;
    if (!array || !array->registers) return;
    const uint32_t byte = static_cast<uint32_t>(ConstantOffset(access)) - array->begin;
    SCBuilder b(compiler_);
    b.Before(inst);
    if (inst->IsLoad())
      Load(b, access, *array, byte, live);
    else
      Store(b, access, *array, byte, live);
    inst->RemoveAndDelete();
  }

  void Load(SCBuilder& b, const SCInstMemBuf* load, const TransformScratchElement& array, uint32_t byte,
            uint8_t live) {
    const SCSource elements(array.registers);
    if (!IsIndexed(load)) {
      b.into(load->Dst(), op::v_mov_b32, elements.Bytes(byte, 4));
    } else if (!IsUniform(load) && IsSelect(load, array)) {
      SelectRead(b, load, array, byte, live);
    } else {
      SCInst* index = IndexOf(b, load, byte, live);
      SCInst* read = b.into(load->Dst(), op::read_array, index, elements, array.dwords);
      read->Set(SCINST_UNIFORM, IsUniform(load));
      read->Set(SCINST_IN_BOUNDS, load->Has(SCINST_IN_BOUNDS));
      AddLoopRegisters(read, live);
    }
  }

  void Store(SCBuilder& b, const SCInstMemBuf* store, const TransformScratchElement& array, uint32_t byte,
             uint8_t live) {
    const SCSource value(store, 1);
    const int32_t first = array.registers->num;
    if (!IsIndexed(store)) {
      Write(b.run(op::v_mov_b32, value), first + static_cast<int32_t>(byte / 4));
      return;
    }
    if (!IsUniform(store) && IsSelect(store, array)) return SelectWritten(b, store, array, byte, live);
    SCInst* index = IndexOf(b, store, byte, live);
    SCInst* write = b.run(op::write_array, index, value, array.dwords, array.registers);
    write->SetDstRegWithSize(0, SCREG_V_FIX, first, array.registers->size);
    write->Set(SCINST_UNIFORM, IsUniform(store));
    write->Set(SCINST_IN_BOUNDS, store->Has(SCINST_IN_BOUNDS));
    AddLoopRegisters(write, live);
  }

  static SCInst* Write(SCInst* inst, int32_t reg) {
    inst->SetDstRegWithSize(0, SCREG_V_FIX, reg, 4);
    return inst;
  }

  // An index can be compared as it is before it becomes an address, when that takes place in its own register
  // and for this access only. The instruction is removed in the end.
  SCInst* FindNeedlessShift(const SCInstMemBuf* access) const {
    SCInst* shift = access->GetSrcDef(0);
    const bool isPlain = shift && shift->Is(op::v_lshlrev_b32) && shift->block == access->block &&
                         shift->NumDsts() == 1 && shift->Dst()->Def() == shift && shift->SrcIsImmed(0) &&
                         !shift->SrcIsImmed(1) && !WritesPartOfRegister(shift) &&
                         !InstHasSrcModifiers(shift, 1);
    if (!isPlain || !access->Has(SCINST_IN_BOUNDS) || compiler_->EnableDebugSupport()) return nullptr;
    const SCOperand* index = shift->GetSrcOperand(1);
    const bool isInPlace = index->kind == SCREG_V_FIX && shift->Dst()->kind == SCREG_V_FIX &&
                           shift->GetSrcSubLoc(1) == 0 && index->num == shift->Dst()->num;
    return isInPlace && shift->GetSrcImmed(0) < 32 && reads_.Get(shift->id) == 1 ? shift : nullptr;
  }

  // How an access tells the dwords that it may lead to from each other: by its address, or by the index that
  // this is made of.
  struct Choice {
    SCSource address;
    uint64_t unit;  // the index is shifted by it
    uint32_t byte;
    uint32_t stride;
    SCInst* savedVcc;

    uint32_t First() const { return byte / 4 % stride; }
  };

  Choice BeginChoice(SCBuilder& b, const SCInstMemBuf* access, uint32_t byte, uint8_t live) {
    SCOperand* vcc = compiler_->irArena.New<SCOperand>(SCREG_VCC, 0, uint16_t{8});
    SCInst* saved = live & kVcc ? b.run(op::s_mov_b64, vcc) : nullptr;
    if (saved) Borrow(saved, kMask);
    SCInst* const shift = FindNeedlessShift(access);
    if (shift) unread_.push_back(shift);
    return {shift ? SCSource(shift, 1) : SCSource(access, 0), shift ? shift->GetSrcImmed(0) : 0, byte,
            StrideOf(access), saved};
  }

  static void EndChoice(SCBuilder& b, const Choice& choice) {
    if (choice.savedVcc) b.run(op::s_mov_b64, choice.savedVcc)->SetDstRegWithSize(0, SCREG_VCC, 0, 8);
  }

  // The lanes whose access leads to a dword.
  static SCInst* Compare(SCBuilder& b, const Choice& choice, uint32_t dword) {
    SCInst* isHere = b.run(op::v_cmp_i32, (4 * dword - choice.byte) >> choice.unit, choice.address);
    isHere->cond = SCCMP_EQ;
    isHere->SetDstRegWithSize(0, SCREG_VCC, 0, 8);
    return isHere;
  }

  void SelectRead(SCBuilder& b, const SCInstMemBuf* load, const TransformScratchElement& array, uint32_t byte,
                  uint8_t live) {
    const Choice choice = BeginChoice(b, load, byte, live);
    uint32_t dword = choice.First();
    SCSource chosen(0);
    // An index that stays inside and matches no later element is that of the first one.
    if (load->Has(SCINST_IN_BOUNDS) && dword + choice.stride < array.dwords) {
      chosen = SCSource(array.registers).Dword(dword);
      dword += choice.stride;
    }
    for (; dword < array.dwords; dword += choice.stride) {
      SCInst* isHere = Compare(b, choice, dword);
      const SCSource element = SCSource(array.registers).Dword(dword);
      if (array.dwords - dword > choice.stride)
        chosen = SCSource(Write(b.run(op::v_cndmask_b32, isHere, chosen, element), value_));
      else
        b.into(load->Dst(), op::v_cndmask_b32, isHere, chosen, element);
    }
    EndChoice(b, choice);
  }

  // Each dword takes the value where the address leads to it, and else keeps its own.
  void SelectWritten(SCBuilder& b, const SCInstMemBuf* store, const TransformScratchElement& array,
                     uint32_t byte, uint8_t live) {
    const Choice choice = BeginChoice(b, store, byte, live);
    for (uint32_t dword = choice.First(); dword < array.dwords; dword += choice.stride) {
      SCInst* isHere = Compare(b, choice, dword);
      const SCSource element = SCSource(array.registers).Dword(dword);
      Write(b.run(op::v_cndmask_b32, isHere, element, SCSource(store, 1)),
            array.registers->num + static_cast<int32_t>(dword));
    }
    EndChoice(b, choice);
  }

  // The dword's number in the array.
  SCInst* IndexOf(SCBuilder b, const SCInstMemBuf* access, uint32_t byte, uint8_t live) {
    SCInst* def = access->GetSrcDef(0);
    if (def) unread_.push_back(def);
    const IndexPlace place = IsUniform(access) ? FindIndexPlace(access, live) : IndexPlace::Nowhere;
    if (place == IndexPlace::Nowhere) return GenerateAddShiftRightByTwoWithoutVcc(b, access, byte);
    if (place == IndexPlace::AtCopy) b.Before(def);
    SCSource address(def, 0);
    if (byte != 0) {
      SCInst* sum = b.run(op::s_add_i32, address, byte);
      Borrow(sum, kGroupIndex);
      address = SCSource(sum);
    }
    SCInst* index = b.run(op::s_lshr_b32, address, 2);
    Borrow(index, kGroupIndex);
    return index;
  }

  // Most additions write VCC. This one doesn't, and its 24 bits are enough.
  SCInst* GenerateAddShiftRightByTwoWithoutVcc(SCBuilder& b, const SCInstMemBuf* access, uint32_t byte) {
    constexpr uint32_t kLargestInline = 64;
    SCSource address(access, 0);
    if (byte != 0) {
      const SCSource offset =
          byte > kLargestInline ? SCSource(Write(b.run(op::v_mov_b32, byte), address_)) : SCSource(byte);
      address = SCSource(Write(b.run(op::v_mad_i32_i24, address, 1, offset), address_));
    }
    return Write(b.run(op::v_lshrrev_b32, 2, address), address_);
  }

  void AddLoopRegisters(SCInst* inst, uint8_t live) {
    for (ScalarRole role : {kGroupIndex, kLeft, kMask}) Borrow(inst, role);
    inst->SetDstRegWithSize(inst->NumDsts(), SCREG_V_FIX, value_, 4);
    Borrow(inst, kActive);
    if (live & kM0) Borrow(inst, kSavedM0);
  }

  // What has only made addresses.
  void CountReads() {
    reads_.clear();
    ForEachRead(cfg_, [this](const SCInst*, uint32_t, const SCInst* def) { ++reads_[def->id]; });
  }

  void RemoveUnread() {
    CountReads();
    while (!unread_.empty()) {
      SCInst* inst = unread_.pop_back();
      if (!inst->IsLinked() || reads_.Get(inst->id) > 0 || !inst->IsAlu() || inst->NumDsts() != 1 ||
          inst->Dst()->Def() != inst || WritesExec(inst))
        continue;
      for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
        if (SCInst* def = inst->GetSrcDef(i); def && --reads_[def->id] == 0) unread_.push_back(def);
      inst->RemoveAndDelete();
    }
  }

  // ---- what leads to scratch memory ----

  bool RemoveSetup() {
    for (SCBlock* block : cfg_->blocks)
      for (const SCInst* inst : block->insts)
        if (TouchesScratch(inst) && !IsBookkeeping(inst) && !inst->Is(op::fence, op::term_opnd)) return false;
    SCShaderInfo* info = compiler_->shaderInfo;
    info->scratchBuffers.clear();
    if (!cfg_->scratchBase && !cfg_->scratchOffset) return false;
    // Flat addresses are made with the wave's offset.
    allocator_.RemoveUnusedScratchInit(cfg_->flatScratchInit != nullptr, true);
    info->privateSegmentBufferReg = info->scratchWaveOffsetReg = -1;
    return true;
  }

  SCCFG* const cfg_;
  CompilerBase* const compiler_;
  AllocatedRegisters& allocator_;
  SpecialLiveness liveness_;
  Vector<TransformScratchElement> arrays_;
  bool others_ = false;  // accesses that may mean any array
  uint32_t indexed_ = 0;

  // Registers for code with an index, see op::read_array.
  int32_t address_ = -1;
  int32_t value_ = -1;
  Vector<SCOperand*> borrowed_;
  Vector<SCInst*> unread_;  // what made the addresses of accesses that are gone
  Vector<uint32_t> reads_;  // by the instruction that wrote the value
};

}  // namespace

bool TransformScratch(SCCFG* cfg, AllocatedRegisters& allocator) {
  return ScratchTransformer(cfg, allocator).TransformScratch();
}

}  // namespace sc
