// A global address is a sum of what all lanes of a wave share, as a pointer, and of what each lane adds, as
// its index. The vector unit would compute all of it. Here the scalar unit computes the shared part, as the
// base of the access's buffer descriptor, which the chip adds for nothing, as it does with a constant:
//
//   buffer_load pointer + 4 * id + 16, {base 0}  ->  buffer_load 4 * id, {base pointer}, offset 16
//
// In a loop the base is what was known before it. What the loop changes for all lanes alike becomes the
// access's scalar offset.
#include <algorithm>
#include <array>

#include "sc/analysis/ranges.h"
#include "sc/core/compiler.h"
#include "sc/ir/access_limits.h"
#include "sc/ir/builder.h"
#include "sc/opt/cfg_passes.h"
#include "sc/opt/memory/scalar_values.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

ValueRange RangeOf(const Half& half) {
  if (!half.reg) return ValueRange::Of(half.value);
  const SCInst* def = half.Def();
  return def && def->Dst() == half.reg && half.value == 0 ? RangeSearch().RangeOfValue(def) : ValueRange{};
}

// What an index may leave in the upper half of an address. A pointer that lost its tag has 8 bits there or
// more.
constexpr int64_t kLargestIndexTop = 127;

// Follows the upper half of a 64-bit value to what it is made of. An index has been extended, which leaves
// few bits, or multiplied. A phi that is met again brings nothing new.
class PointerSearch {
 public:
  bool MayFind(const Half& high) {
    const SCInst* def = high.Def();
    if (!def) return high.reg || high.value != 0;
    if (def->Is(op::v_mul_hi_u32, op::v_mul_hi_i32, op::v_mul_lo_u32, op::v_mul_lo_i32, op::s_mul_i32) ||
        RangeOf(high).Signed().LiesIn(~kLargestIndexTop, kLargestIndexTop))
      return false;
    auto* const end = seen_.begin() + count_;
    if (std::find(seen_.begin(), end, def) != end) return false;
    if (count_ == seen_.size() || (def->IsPhi() && def->block->IsFuncEntry())) return true;
    seen_[count_++] = def;
    if (def->Is(op::v_lshl_b64, op::s_lshl_b64))
      return MayFind(ReadWide(def, 0).hi);  // a pointer may have been packed
    const auto [first, last] = PartsOf(def);
    const bool isWhole = def->IsPhi() || def->Is(op::s_mov_b64, op::s_add_u64);
    for (uint32_t i = first; i < last; ++i)
      if (MayFind(ReadPart(def, i, isWhole ? high.value : 0))) return true;
    return first == last;
  }

 private:
  // The sources that are upper halves of other values; none for what may come from anywhere.
  static std::pair<uint32_t, uint32_t> PartsOf(const SCInst* inst) {
    if (inst->IsPhi()) return {0, inst->NumSrcs()};
    if (inst->Is(op::s_mov_b32, op::s_mov_b64, op::v_readfirstlane_b32)) return {0, 1};
    if (inst->Is(op::s_add_i32, op::s_add_u32, op::s_add_u64, op::s_addc_u32, op::s_sub_i32, op::s_sub_u32,
                 op::s_subb_u32, op::s_cselect_b32))
      return {0, 2};
    if (!IsPlain(inst)) return {0, 0};
    if (inst->Is(op::v_cndmask_b32)) return {1, 3};
    if (inst->Is(op::v_mov_b32)) return {0, 1};
    // The upper half of a shifted number gets less from the lower one than a pointer has.
    if (inst->Is(op::v_alignbit_b32) && inst->SrcIsImmed(2) && inst->GetSrcImmed(2) > 24) return {0, 1};
    const bool combines = inst->Is(op::v_add_i32, op::v_addc_u32, op::v_sub_i32, op::v_subb_u32,
                                   op::v_and_b32, op::v_or_b32, op::v_xor_b32);
    return {0, combines ? 2 : 0};
  }

  std::array<const SCInst*, 16> seen_ = {};
  size_t count_ = 0;
};

constexpr uint32_t kMostTerms = 4;

struct SharedTerm {
  Wide value;
  bool isSubtracted;
  bool operator==(const SharedTerm& other) const {
    return value == other.value && isSubtracted == other.isSubtracted;
  }
};

// A sum's parts.
struct Parts {
  SharedTerm shared[kMostTerms];  // what all lanes add
  uint32_t numShared = 0;
  uint64_t constant = 0;
  bool hasOffset = false;
  Half offset;  // a scalar without sign
  bool hasLanes = false;
  Wide lanes;  // the rest
};

class WaveBases {
 public:
  explicit WaveBases(SCCFG* cfg)
      : cfg_(cfg),
        arena_(&cfg->compiler->passArena),
        scalars_(cfg),
        parts_(arena_),
        merges_(arena_),
        bases_(arena_) {}

  bool Run() {
    bool changed = false;
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts) Collect(inst);
    // Each takes four scalar registers. Others are needed, too.
    constexpr int kOtherRegisters = 32, kRegistersPerBase = 6;
    const int free = cfg_->compiler->target->GetScalarRegisterLimit() - kOtherRegisters;
    const auto most = static_cast<uint32_t>(std::max(free / kRegistersPerBase, 0));
    std::stable_sort(bases_.begin(), bases_.end(),
                     [](const Base* a, const Base* b) { return a->accesses.size() > b->accesses.size(); });
    if (bases_.size() > most) bases_.Truncate(most);
    for (const Base* base : bases_)
      for (const Access& access : base->accesses)
        hasBias_ |= access.parts->hasLanes && (IsFarBelow(access.offset) || MayBeNegative(*access.parts));
    for (Base* base : bases_) changed |= Rewrite(base);
    return changed;
  }

 private:
  struct Access {
    SCInstMemBuf* inst;
    const Parts* parts;
    int64_t offset;
  };
  // Accesses that share their base, but for constants.
  struct Base {
    explicit Base(Arena* arena) : accesses(arena) {}
    Vector<Access> accesses;
  };

  // ---- parts of addresses ----

  static bool HoldLanesIn(const Parts& parts, const SCBlock* reader) {
    return !parts.hasLanes || HoldsIn(parts.lanes, reader);
  }

  // In a loop, only what was known before it is worth a descriptor.
  bool IsShared(const Wide& value, const SCBlock* reader) {
    const ScalarValues::Source source = scalars_.Find(value, reader);
    return source.isShared && source.last &&
           (reader->LoopDepth() == 0 || source.last->block->LoopDepth() < reader->LoopDepth());
  }

  // Whether the value is an offset that all lanes share, but the loop changes it.
  bool IsScalarOffset(const Wide& value, const SCBlock* reader) {
    return reader->LoopDepth() > 0 && value.lo.reg && value.lo.reg->kind == SCREG_STEMP && !value.hi.reg &&
           value.hi.value == 0 && scalars_.Find(value.lo, reader).isShared;
  }

  const Parts* Split(const Wide& value, const SCBlock* reader, uint32_t depth = 0) {
    constexpr uint32_t kDeepest = 16;
    const SCInst* sum = GetSum(value);
    if (!sum || depth > kDeepest) {
      Parts* whole = arena_->New<Parts>();
      if (value.IsConstant())
        whole->constant = value.Constant();
      else if (IsShared(value, reader))
        whole->shared[whole->numShared++] = {value, false};
      else if (IsScalarOffset(value, reader))
        whole->hasOffset = true, whole->offset = value.lo;
      else
        whole->hasLanes = true, whole->lanes = value;
      return whole;
    }
    if (const Parts* known = parts_.Get(sum->id)) return known;
    Parts* parts = Add(value, sum, depth);  // which splits other sums, and makes the list longer
    return parts_[sum->id] = parts;
  }

  Parts* Add(const Wide& value, const SCInst* sum, uint32_t depth) {
    const Parts* terms[] = {Split(GetTerm(sum, 0), sum->block, depth + 1),
                            Split(GetTerm(sum, 1), sum->block, depth + 1)};
    Parts* parts = arena_->New<Parts>();
    const bool tooMany = terms[0]->numShared + terms[1]->numShared > kMostTerms ||
                         (terms[0]->hasOffset && terms[1]->hasOffset);
    const bool isBare = terms[0]->hasLanes && terms[1]->hasLanes &&
                        terms[0]->numShared + terms[1]->numShared == 0 && !terms[0]->hasOffset &&
                        !terms[1]->hasOffset && terms[0]->constant + terms[1]->constant == 0;
    const bool subtracts = Subtracts(sum);
    if (tooMany || isBare || (subtracts && (terms[1]->hasLanes || terms[1]->hasOffset)) ||
        !HoldLanesIn(*terms[0], sum->block) || !HoldLanesIn(*terms[1], sum->block)) {
      parts->hasLanes = true;
      parts->lanes = value;
      return parts;
    }
    for (const Parts* term : terms) {
      const bool isSubtracted = subtracts && term == terms[1];
      parts->constant += isSubtracted ? 0 - term->constant : term->constant;
      for (uint32_t i = 0; i < term->numShared; ++i)
        parts->shared[parts->numShared++] = {term->shared[i].value,
                                             term->shared[i].isSubtracted != isSubtracted};
    }
    parts->hasOffset = terms[0]->hasOffset || terms[1]->hasOffset;
    if (parts->hasOffset) parts->offset = terms[terms[0]->hasOffset ? 0 : 1]->offset;
    parts->hasLanes = terms[0]->hasLanes || terms[1]->hasLanes;
    if (terms[0]->hasLanes && terms[1]->hasLanes)
      parts->lanes = AddLanes(terms[0]->lanes, terms[1]->lanes, sum);
    else
      parts->lanes = terms[terms[0]->hasLanes ? 0 : 1]->lanes;
    return parts;
  }

  Wide AddLanes(const Wide& a, const Wide& b, const SCInst* sum) {
    SCBuilder builder(cfg_->compiler);
    builder.After(const_cast<SCInst*>(sum));
    SCInst* low = builder.vop(op::v_add_i32, Read(a.lo), Read(b.lo));
    SCOperand* carry = builder.add(low, SCREG_BOOL, 8);
    SCInst* high = builder.vop(op::v_addc_u32, Read(a.hi), Read(b.hi), carry);
    for (const SCInst* inst : {low, high}) scalars_.SetPlace(inst, scalars_.PlaceOf(sum));
    return {{low->Dst(), 0}, {high->Dst(), 0}};
  }

  // ---- accesses ----

  static uint32_t OffsetIndex(const SCInstMemBuf* access) {
    return static_cast<uint32_t>(access->ResourceIndex()) + 1;
  }

  // The descriptor of all memory, whose base is 0.
  static const SCInst* GetWholeMemory(const SCInstMemBuf* access) {
    const SCInst* words = access->GetSrcDef(static_cast<uint32_t>(access->ResourceIndex()));
    return words && words->Is(op::merge) && words->NumSrcs() == 4 && words->SrcIsImmed(0) &&
                   words->SrcIsImmed(1) && words->GetSrcImmed(0) == 0 && words->GetSrcImmed(1) == 0
               ? words
               : nullptr;
  }

  void Collect(SCInst* inst) {
    auto* access = inst->As<SCInstMemBuf>();
    if (!access || !access->addr64 || access->scratch || access->SrcIsImmed(0) || !GetWholeMemory(access) ||
        !access->GetSrcOperand(OffsetIndex(access))->IsImmed(0))
      return;
    const Parts* parts = ShareOffset(Split(ReadWide(access, 0), access->block), access);
    const auto isKnown = [&](const SharedTerm& term) {
      return scalars_.Find(term.value, access->block).isShared;
    };
    if ((parts->hasOffset && !HoldsIn(parts->offset, access->block)) || !HoldLanesIn(*parts, access->block))
      return;
    const auto offset = static_cast<int64_t>(parts->constant + access->offset);
    if (parts->numShared == 0 || !std::all_of(parts->shared, parts->shared + parts->numShared, isKnown) ||
        offset <= -kFarthest || offset >= kFarthest || (!parts->hasLanes && MayBeginBelow(*parts, offset)))
      return;
    FindBase(*parts)->accesses.push_back({access, parts, offset});
  }

  // An unrolled loop counts its offset up in each copy, where an access can add the step for nothing. The sum
  // doesn't wrap around: an earlier access has the smaller offset, and no object has 4 GB.
  const Parts* ShareOffset(const Parts* parts, const SCInstMemBuf* access) {
    const SCInst* sum = parts->hasOffset && parts->offset.value == 0 ? parts->offset.Def() : nullptr;
    if (!sum || !sum->Is(op::s_add_i32, op::s_add_u32) || sum->SrcIsImmed(0) || !sum->SrcIsImmed(1))
      return parts;
    const uint64_t total = parts->constant + access->offset + static_cast<uint32_t>(sum->GetSrcImmed(1));
    const Half before = ReadHalf(sum, 0, 0);
    if (total >= kBufferOffsets || static_cast<uint32_t>(sum->GetSrcImmed(1)) >= kBufferOffsets) return parts;
    for (const Base* base : bases_)
      for (const Access& other : base->accesses)
        if (other.inst->block == access->block && other.parts->hasOffset && other.parts->offset == before &&
            HaveSameBase(*other.parts, *parts) && other.parts->hasLanes == parts->hasLanes &&
            (!parts->hasLanes || other.parts->lanes == parts->lanes)) {
          Parts* shared = arena_->New<Parts>(*parts);
          shared->offset = before;
          shared->constant += static_cast<uint32_t>(sum->GetSrcImmed(1));
          return shared;
        }
    return parts;
  }

  static bool HaveSameBase(const Parts& a, const Parts& b) {
    return a.numShared == b.numShared && std::equal(a.shared, a.shared + a.numShared, b.shared);
  }
  Base* FindBase(const Parts& parts) {
    for (Base* base : bases_)
      if (HaveSameBase(*base->accesses[0].parts, parts)) return base;
    bases_.push_back(arena_->New<Base>(arena_));
    return bases_.back();
  }

  // Whether only the scalar offset makes an address of the rest, which may be less than 0. One that goes down
  // begins near 2^32.
  static bool MayBeginBelow(const Parts& parts, int64_t constant) {
    if (!parts.hasOffset || (!IsFarBelow(constant) && !MayBeNegative(parts))) return false;
    const SCInst* first = parts.offset.Def();
    while (first && first->Is(op::s_add_i32, op::s_add_u32) && first->SrcIsImmed(1))
      first = first->GetSrcDef(0);
    if (!first || !first->IsPhi()) return true;
    for (uint32_t i = 0; i < first->NumSrcs(); ++i)
      if (first->SrcIsImmed(i) && first->GetSrcImmed(i) == 0) return false;
    return true;
  }
  static bool IsFarBelow(int64_t constant) { return constant < INT32_MIN; }

  // Whether what the lanes share may be less than 0, which a descriptor's base can't be. A pointer isn't,
  // even with numbers added that have no sign. What the program loads is the pointer if nothing else can be
  // it: with two loaded numbers, one is a distance.
  static bool MayBeNegative(const Parts& parts) {
    uint32_t pointers = 0;
    for (uint32_t i = 0; i < parts.numShared; ++i) {
      const SharedTerm& term = parts.shared[i];
      if (term.isSubtracted) return true;
      if (term.value.IsPair() && term.value.lo.Def()->Is(op::s_load_dword))
        ++pointers;
      else if (!IsNatural(term.value))
        return true;
    }
    return pointers != 1 || PointerSearch().MayFind(parts.lanes.hi);
  }
  // An index without a sign, or such a one times the size of an element.
  static bool IsNatural(const Wide& value) {
    if (RangeOf(value.hi).LiesIn(0, kLargestIndexTop)) return true;
    const SCInst* shift = value.IsPair() ? value.lo.Def() : nullptr;
    return shift && shift->Is(op::v_lshl_b64, op::s_lshl_b64) && shift->SrcIsImmed(1) &&
           shift->GetSrcImmed(1) < 16 && ReadPart(shift, 0, 4) == Half{nullptr, 0};
  }

  // Constants that lie far apart, or below 0, need bases of their own.
  bool Rewrite(Base* base) {
    Vector<Access>& accesses = base->accesses;
    std::stable_sort(accesses.begin(), accesses.end(),
                     [](const Access& a, const Access& b) { return a.offset < b.offset; });
    if (!hasBias_) {
      RewriteRange(accesses, 0, accesses.size(), 0);
      return true;
    }
    const auto hasNoLanes = [](const Access& access) { return !access.parts->hasLanes; };
    const auto* withLanes = std::stable_partition(accesses.begin(), accesses.end(), hasNoLanes);
    const auto first = static_cast<uint32_t>(withLanes - accesses.begin());
    RewriteRange(accesses, 0, first, 0);
    RewriteRange(accesses, first, accesses.size(), kBias);
    return true;
  }

  void RewriteRange(Vector<Access>& accesses, uint32_t i, uint32_t end, uint32_t bias) {
    while (i < end) {
      const int64_t least = accesses[i].offset;
      const int64_t added = least >= 0 && least < kBufferOffsets ? 0 : least;
      SCInst* descriptor = MakeDescriptor(accesses[i], added, bias, FindOnlyBlock(accesses, i, end));
      // Seen without sign, no distance overflows.
      const auto fits = [&](const Access& access) {
        return static_cast<uint64_t>(access.offset) - static_cast<uint64_t>(added) < kBufferOffsets;
      };
      for (; i < end && fits(accesses[i]); ++i) Redirect(accesses[i], descriptor, added);
    }
  }

  // The first of the accesses, when one block outside of loops has them all. Other waves may pass it by.
  SCInst* FindOnlyBlock(const Vector<Access>& accesses, uint32_t i, uint32_t end) {
    SCInst* first = accesses[i].inst;
    for (; i < end; ++i) {
      SCInst* inst = accesses[i].inst;
      if (inst->block != first->block || inst->block->LoopDepth() > 0) return nullptr;
      if (scalars_.PlaceOf(inst) < scalars_.PlaceOf(first)) first = inst;
    }
    return first;
  }

  void Redirect(const Access& access, SCInst* descriptor, int64_t added) {
    SCInstMemBuf* inst = access.inst;
    inst->offset = static_cast<uint32_t>(access.offset - added);
    inst->SetSrcOperand(static_cast<uint32_t>(inst->ResourceIndex()), descriptor->Dst());
    if (const Half& offset = access.parts->offset; access.parts->hasOffset)
      inst->SetSrcOperandSublocSize(OffsetIndex(inst), offset.reg, static_cast<uint16_t>(offset.value), 4);
    if (!access.parts->hasLanes) {
      inst->addr64 = false;
      return inst->SetSrcImmed(0, 0);
    }
    const Wide& lanes = access.parts->lanes;
    if (!hasBias_ && ReadsShortOffset(inst, lanes)) return;
    if (lanes.IsPair() && !hasBias_)
      return inst->SetSrcOperandSublocSize(0, lanes.lo.reg, static_cast<uint16_t>(lanes.lo.value), 8);
    inst->SetSrcOperand(0, MergeLanes(lanes));
  }

  // An address of one register, if that doesn't wrap around with the access's own offset.
  static bool ReadsShortOffset(SCInstMemBuf* inst, const Wide& lanes) {
    if (!RangeOf(lanes.hi).LiesIn(0, 0) || !lanes.lo.reg || !lanes.lo.reg->IsVector()) return false;
    const SCInst::src_desc before = inst->Srcs()[0];
    inst->SetSrcOperandSublocSize(0, lanes.lo.reg, static_cast<uint16_t>(lanes.lo.value), 4);
    if (!IsZeroExtended(inst, 0, 31)) {
      inst->SetSrcOperandSublocSize(0, before.operand, before.subLoc, before.size);
      return false;
    }
    inst->addr64 = false;
    inst->offen = true;
    return true;
  }

  // Which number became these halves when it was shifted to the left; the amount is 0 for none.
  struct ShiftedNumber {
    Wide value;
    uint32_t amount = 0;
  };
  static ShiftedNumber GetShiftedNumber(const Wide& lanes) {
    const SCInst *low = lanes.lo.Def(), *high = lanes.hi.Def();
    if (!low || !high || !IsPlain(low) || !IsPlain(high) || !low->SrcIsImmed(1)) return {};
    const auto amount = static_cast<uint32_t>(low->GetSrcImmed(1));
    if (low->Is(op::v_lshl_b64))
      return lanes.IsPair() ? ShiftedNumber{ReadWide(low, 0), amount} : ShiftedNumber{};
    // One without a sign, half by half.
    const Half value = ReadHalf(low, 0, 0);
    const bool isSame = low->Is(op::v_lshl_b32) && high->Is(op::v_lshr_b32) && high->SrcIsImmed(1) &&
                        high->GetSrcImmed(1) == 32 - amount && ReadHalf(high, 0, 0) == value;
    return isSame ? ShiftedNumber{{value, {nullptr, 0}}, amount} : ShiftedNumber{};
  }

  struct MergedLanes {
    Wide halves;
    SCOperand* whole;
  };
  SCOperand* MergeLanes(const Wide& lanes) {
    SCInst* last = lanes.lo.Def();
    if (!last || (lanes.hi.Def() && scalars_.PlaceOf(lanes.hi.Def()) >= scalars_.PlaceOf(last)))
      last = lanes.hi.Def();
    Vector<MergedLanes>*& made = merges_[last->id];
    if (!made) made = arena_->New<Vector<MergedLanes>>(arena_);
    for (const MergedLanes& merged : *made)
      if (merged.halves == lanes) return merged.whole;
    SCBuilder b = SCBuilder(cfg_->compiler).Behind(last);
    SCOperand* whole = nullptr;
    // Before it is shifted, a number can be changed without a copy.
    const ShiftedNumber number = GetShiftedNumber(lanes);
    if (hasBias_ && number.amount > 0 && number.amount < 32 && kBias >> number.amount != 0) {
      const SCInst* changed = MergeBiased(b, number.value, kBias >> number.amount);
      whole = b.vop(op::v_lshl_b64, changed, number.amount)->Dst();
    } else {
      whole = MergeBiased(b, lanes, hasBias_ ? kBias : 0)->Dst();
    }
    made->push_back({lanes, whole});
    return whole;
  }

  static SCInst* MergeBiased(SCBuilder& b, const Wide& value, uint32_t bias) {
    const SCSource high = !value.hi.reg ? SCSource(value.hi.value - bias)
                          : bias != 0   ? SCSource(b.vop(op::v_add_i32, 0u - bias, Read(value.hi)))
                                        : Read(value.hi);
    return b.merge(SCREG_VTEMP, {Read(value.lo), high});
  }

  // ---- the scalar unit's part ----

  // The chip has no 64-bit difference.
  SCSource Compute(SCBuilder& b, const SharedTerm& term) {
    const SCSource value = ComputeScalar(b, term.value);
    return term.isSubtracted ? b.sop(op::s_add_u64, b.sop(op::s_not_b64, value), uint64_t{1}) : value;
  }

  SCInst* MakeDescriptor(const Access& access, int64_t added, uint32_t bias, SCInst* before) {
    const Parts& parts = *access.parts;
    ScalarValues::Source source{true, nullptr};
    for (uint32_t i = 0; i < parts.numShared; ++i)
      source = scalars_.Later(source, scalars_.Find(parts.shared[i].value, access.inst->block));
    const SCInst* memory = GetWholeMemory(access.inst);
    SCBuilder b(cfg_->compiler);
    before ? b.Before(before) : b.Behind(source.last);
    SCSource base = Compute(b, parts.shared[0]);
    for (uint32_t i = 1; i < parts.numShared; ++i) {
      const SCSource term = Compute(b, parts.shared[i]);
      base = b.sop(op::s_add_u64, base, term);
    }
    if (added != 0) base = b.sop(op::s_add_u64, base, added);
    if (bias == 0) return b.merge(SCREG_STEMP, {base, SCSource(memory, 2), SCSource(memory, 3)});
    const SCSource high = b.sop(op::s_add_i32, base.Hi(), bias);
    return b.merge(SCREG_STEMP, {base.Lo(), high, SCSource(memory, 2), SCSource(memory, 3)});
  }

  SCCFG* const cfg_;
  Arena* const arena_;
  ScalarValues scalars_;
  Vector<Parts*> parts_;                 // of sums, by the instruction for the high half
  Vector<Vector<MergedLanes>*> merges_;  // by the instruction that they stand behind
  Vector<Base*> bases_;
  // A descriptor's base has no sign. Where one might need it, all bases are higher by this, in the upper
  // dword, and the lanes' parts lower.
  static constexpr uint32_t kBias = 1 << 8;
  // A base has 48 bits. What reaches farther only comes to an address with what the lanes add.
  static constexpr int64_t kFarthest = int64_t{kBias} << 32;
  bool hasBias_ = false;
};

// A sum that adds a part of a register, as in table[word >> 24], gets the part from an instruction of its
// own, which it takes anyway. So the sum can be taken apart.
bool ReadPartsFirst(SCCFG* cfg) {
  bool changed = false;
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts) {
      if (!inst->Is(op::v_add_i32) || inst->NumDsts() != 2 || inst->AsSCInstVectorAlu()->signExtendMask != 0)
        continue;
      for (const uint32_t i : {0, 1}) {
        if (inst->SrcIsImmed(i) || inst->GetSrcSize(i) == 4) continue;
        SCInst* part = SCBuilder(cfg->compiler).Before(inst).vop(op::v_mov_b32, SCSource(inst, i));
        inst->SetSrcOperand(i, part->Dst());
        changed = true;
      }
    }
  return changed;
}

}  // namespace

bool MoveBasesToDescriptors(SCCFG* cfg) {
  const bool changed = ReadPartsFirst(cfg);
  return WaveBases(cfg).Run() || changed;
}

}  // namespace sc
