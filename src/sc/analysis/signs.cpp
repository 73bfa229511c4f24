// Follows how large values may be to what is computed from them. Indices of memories this small are not made
// by overflows, so sums and products of honest numbers are honest. A number that lost its upper bits isn't:
// where it was negative, (x >> 2) * 12 is (x & ~3) * 3, as products wrap around.
#include "sc/analysis/signs.h"

#include <algorithm>
#include <cassert>

#include "sc/ir/inst_classes.h"

namespace sc {
namespace {

// A value's class: honest, or any number of so many bits, or one that may be negative.
constexpr uint8_t kHonest = 0, kHonestBits = 20, kNegative = 32;

constexpr uint8_t OfBits(uint32_t bits) {
  return bits <= kHonestBits ? kHonest : static_cast<uint8_t>(std::min<uint32_t>(bits, kNegative));
}

uint32_t CountBits(uint64_t number) {
  uint32_t bits = 0;
  for (; number != 0; number >>= 1) ++bits;
  return bits;
}

// Such a source bounds an index, and is no part of it.
bool IsBound(const SCInst* inst, uint32_t src) {
  return inst->SrcIsImmed(src) && inst->GetSrcImmed(src) <= INT32_MAX;
}

// In a loop it is added again and again.
uint8_t OfSum(uint8_t a, uint8_t b) {
  return a == kHonest || b == kHonest ? std::max(a, b) : OfBits(std::max(a, b) + 1u);
}

// `bits` are those of the factor; 0 when it is no constant.
uint8_t OfProduct(uint8_t value, uint8_t factor, uint32_t bits) {
  if (value == kHonest && factor == kHonest) return kHonest;
  return value == kNegative || factor != kHonest || bits == 0 ? kNegative : OfBits(value + bits);
}

uint8_t OfShifted(uint8_t value, uint32_t right) {
  if (value == kHonest || right == 0) return value;
  return OfBits(std::max<uint32_t>(value, right) - right);
}

// What the instruction makes of its sources, whose classes `classOf` knows.
template <class ClassOf>
uint8_t Classify(const SCInst* inst, ClassOf&& classOf) {
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  if (alu && (alu->negateMask || alu->signExtendMask)) return kNegative;
  const auto constant = [&](uint32_t i) { return inst->SrcIsImmed(i) ? inst->GetSrcImmed(i) : 0; };
  const auto boundOf = [&](uint32_t i) {
    return IsBound(inst, i) ? OfBits(CountBits(constant(i))) : classOf(i);
  };
  const auto product = [&] {
    const uint32_t factor = inst->SrcIsImmed(0) ? 0 : 1;
    return OfProduct(classOf(1 - factor), classOf(factor), CountBits(constant(factor)));
  };

  if (inst->Is(op::s_load_dword)) return inst->Has(SCINST_IN_BOUNDS) ? kHonest : kNegative;
  if (inst->Is(op::sys_input, op::lane_id, op::ds_read_u8, op::ds_read_u16, op::buffer_load_ubyte,
               op::buffer_load_ushort, op::flat_load_ubyte, op::flat_load_ushort))
    return kHonest;
  if (inst->Is(op::v_and_b32, op::s_and_b32, op::v_min_u32, op::s_min_u32)) {
    const auto isSmall = [&](uint32_t i) { return IsBound(inst, i) && boundOf(i) == kHonest; };
    return isSmall(0) || isSmall(1) ? kHonest : std::min(boundOf(0), boundOf(1));
  }
  if (inst->Is(op::v_mod_u32)) return constant(1) != 0 ? std::min(classOf(0), boundOf(1)) : kNegative;
  if (inst->Is(op::v_bfe_u32, op::s_bfe_u32)) {
    constexpr uint32_t kMost = 31;
    const uint64_t width = inst->Is(op::v_bfe_u32) ? constant(2) % 32 : constant(1) >> 16 & 127;
    return std::min(classOf(0), OfBits(width == 0 || width > kMost ? kMost : static_cast<uint32_t>(width)));
  }
  if (inst->Is(op::v_lshr_b32, op::s_lshr_b32)) return OfShifted(classOf(0), constant(1) % 32);
  if (inst->Is(op::v_lshl_b32, op::s_lshl_b32))
    return OfProduct(classOf(0), classOf(1), inst->SrcIsImmed(1) ? constant(1) % 32 + 1 : 0);
  if (inst->Is(op::v_mul_lo_u32, op::v_mul_lo_i32, op::s_mul_i32, op::v_mul_u32_u24)) return product();
  if (inst->Is(op::v_mad_u32_u24)) return OfSum(product(), classOf(2));
  if (inst->Is(op::v_add_i32, op::s_add_i32)) return OfSum(classOf(0), classOf(1));
  if (!inst->Is(op::phi, op::merge, op::v_mov_b32, op::s_mov_b32, op::v_mov_b64, op::s_mov_b64, op::v_or_b32,
                op::s_or_b32, op::v_xor_b32, op::s_xor_b32, op::v_max_u32, op::s_max_u32))
    return kNegative;
  uint8_t largest = kHonest;
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) largest = std::max(largest, classOf(i));
  return largest;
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
  const auto update = [&](const SCInst* inst) {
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
