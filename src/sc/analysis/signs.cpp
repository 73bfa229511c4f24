// Tells which indices of group and private memory can't be negative. Few have known bounds, so this rests on
// a promise: a program doesn't make them by overflows. Where only sums, products and shifts to the left lead
// from numbers without a sign to an index, it has none either. All values on such a way are honest.
//
// The promise is about the index, and tells nothing of an honest value's size or upper bits:
//
//   (x << 20) >> 20   may be negative, as a bit of x may have come to the top
//   (x >> 2) * 12     is (x & ~3) * 3, whatever sign x had, as products wrap around. So what a shift to the
//                     right leaves is only known to have 30 bits, say. It is honest when these are few.
#include "sc/analysis/signs.h"

#include <algorithm>
#include <cassert>

#include "sc/analysis/ranges.h"
#include "sc/ir/inst_classes.h"

namespace sc {
namespace {

// A value's class: honest, or else how many bits it has. With 32 it may be negative.
constexpr uint8_t kHonest = 0, kHonestBits = 20, kNegative = 32;

constexpr uint8_t OfBits(uint32_t bits) {
  return bits <= kHonestBits ? kHonest : static_cast<uint8_t>(std::min<uint32_t>(bits, kNegative));
}

uint32_t CountBits(int64_t number) {
  uint32_t bits = 0;
  for (; number != 0; number >>= 1) ++bits;
  return bits;
}

// What the instruction makes of its sources, whose classes `classOf` knows.
template <class ClassOf>
uint8_t Classify(const SCInst* inst, ClassOf&& classOf) {
  if (inst->Is(op::sys_input, op::lane_id)) return kHonest;
  if (inst->Is(op::s_load_dword)) return inst->Has(SCINST_IN_BOUNDS) ? kHonest : kNegative;
  // Such operations make a sign of upper bits, of which the promise tells nothing.
  if (inst->Is(op::v_ashr_i32, op::s_ashr_i32, op::v_mul_hi_i32)) return kNegative;
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  if (alu && (alu->negateMask || alu->signExtendMask)) return kNegative;
  std::array<ValueRange, 3> ranges;
  std::array<uint8_t, 3> classes = {};
  uint8_t largest = kHonest;
  const uint32_t first = inst->Is(op::v_cndmask_b32) ? 1 : 0;
  for (uint32_t i = first; i < inst->NumSrcs() && (alu || inst->IsAlu() || inst->Is(op::phi, op::merge));
       ++i) {
    const uint8_t found = classOf(i);
    largest = std::max(largest, found);
    if (i >= classes.size()) continue;
    classes[i] = found;
    if (inst->SrcIsImmed(i))
      ranges[i] = ValueRange::Of(static_cast<uint32_t>(inst->GetSrcImmed(i)));
    else if (found != kNegative)
      ranges[i].most = found == kHonest ? INT32_MAX : (int64_t{1} << found) - 1;
  }
  const uint8_t a = classes[0], b = classes[1];
  if (inst->Is(op::phi, op::merge, op::v_mov_b32, op::s_mov_b32, op::v_mov_b64, op::s_mov_b64, op::v_or_b32,
               op::s_or_b32, op::v_xor_b32, op::s_xor_b32, op::v_max_u32, op::s_max_u32, op::v_cndmask_b32))
    return largest;
  // In a loop it is added again and again.
  if (inst->Is(op::v_add_i32, op::s_add_i32) && std::min(a, b) == kHonest) return largest;
  if (inst->Is(op::v_lshl_b32, op::s_lshl_b32, op::v_mul_lo_u32, op::v_mul_lo_i32, op::s_mul_i32,
               op::v_mul_u32_u24, op::v_mad_u32_u24) &&
      largest == kHonest)
    return kHonest;
  const uint8_t known = OfBits(CountBits(RangeOfResult(inst, ranges).Unsigned().most));
  if (known == kNegative) return known;
  // Some results are never larger than a source.
  if (inst->Is(op::v_and_b32, op::s_and_b32, op::v_min_u32, op::s_min_u32, op::v_mul_hi_u32))
    return std::min({known, a, b});
  if (inst->Is(op::v_lshr_b32, op::s_lshr_b32, op::v_bfe_u32, op::s_bfe_u32, op::v_mod_u32))
    return std::min(known, a);
  return known;
}

struct Source {
  const SCInst* inst;
  uint32_t src;

  const SCInst* Def() const { return inst->GetSrcDef(src); }
};

// What merges put where the source reads.
Source SkipMerges(Source source) {
  uint32_t from = source.inst->GetSrcSubLoc(source.src);
  const uint32_t size = source.inst->GetSrcSize(source.src);
  while (const SCInst* merge = source.Def()) {
    if (!merge->Is(op::merge)) break;
    uint32_t i = 0;
    while (i < merge->NumSrcs() && from >= merge->GetSrcSize(i)) from -= merge->GetSrcSize(i++);
    if (i == merge->NumSrcs() || from + size > merge->GetSrcSize(i)) break;
    source = {merge, i};
    from += merge->GetSrcSubLoc(i);
  }
  return source;
}

}  // namespace

// A larger constant may be a negative number without its top bits, which a shift behind it drops anyway.
uint8_t Signs::ClassOf(const SCInst* reader, uint32_t src) {
  const Source source = SkipMerges({reader, src});
  if (const SCInst* def = source.Def()) return def->block ? Class(def) : kNegative;
  return source.inst->SrcIsImmed(source.src) && source.inst->GetSrcImmed(source.src) < 1u << kHonestBits
             ? kHonest
             : kNegative;
}

uint8_t Signs::Classify(const SCInst* inst) {
  return sc::Classify(inst, [&](uint32_t i) { return ClassOf(inst, i); });
}

struct Signs::Reader {
  const SCInst* inst;  // null at the end
  const Reader* next;
};

// All are honest until something tells otherwise. The classes only rise.
void Signs::Solve(const SCInst* wanted) {
  if (readers_ && (graphChanges_ || !wanted || readers_[wanted->id])) return;
  static constexpr Reader kEnd = {};
  Arena* arena = classes_.arena();
  if (!readers_) readers_ = arena->NewArray<const Reader*>(static_cast<uint32_t>(cfg_->compiler->nextInstId));
  Vector<const SCInst*> found(arena, 64), open(arena, 64);
  const auto find = [&](const SCInst* inst) {
    if (readers_[inst->id]) return;
    readers_[inst->id] = &kEnd;
    found.push_back(inst);
  };
  if (graphChanges_) {
    for (const SCBlock* block : cfg_->blocks)
      for (const SCInst* inst : block->insts) find(inst);
  } else if (wanted) {
    find(wanted);
  }
  for (uint32_t i = 0; i < found.size(); ++i) {
    const SCInst* const reader = found[i];
    sc::Classify(reader, [&](uint32_t src) {
      if (const SCInst* def = SkipMerges({reader, src}).Def(); def && def->block) {
        find(def);
        readers_[def->id] = arena->New<Reader>(Reader{reader, readers_[def->id]});
      }
      return kHonest;
    });
  }
  // A phi of thousands of inputs isn't looked at again for each of them.
  const auto update = [&](const SCInst* inst) {
    if (Class(inst) == kNegative) return;
    const uint8_t now = Classify(inst);
    if (now > std::exchange(Class(inst), std::max(now, Class(inst)))) open.push_back(inst);
  };
  // Sources come first in the graph, and last in what was found from their readers.
  for (uint32_t i = 0; i < found.size(); ++i) update(found[graphChanges_ ? i : found.size() - 1 - i]);
  while (!open.empty())
    for (const Reader* reader = readers_[open.pop_back()->id]; reader->inst; reader = reader->next)
      update(reader->inst);
}

bool Signs::MayBeNegative(const SCInst* def) {
  Solve(def->block ? def : nullptr);
  return !def->block || Class(def) == kNegative;
}

bool Signs::MayBeNegative(const SCInst* reader, uint32_t src) {
  const SCInst* const def = SkipMerges({reader, src}).Def();
  Solve(def && def->block ? def : nullptr);
  return ClassOf(reader, src) == kNegative;
}

void Signs::Add(const SCInst* inst) {
  assert(graphChanges_);
  if (readers_) Class(inst) = Classify(inst);
}

}  // namespace sc
