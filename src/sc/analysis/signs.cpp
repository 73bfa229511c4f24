// Follows values that may be negative to what is computed from them.
#include "sc/analysis/signs.h"

#include "sc/ir/inst_classes.h"

namespace sc {
namespace {

bool IsNatural(const SCInst* inst, uint32_t src) {
  return inst->SrcIsImmed(src) && inst->GetSrcImmed(src) <= INT32_MAX;
}

// A larger one may be a negative number without its top bits, which a shift behind it drops anyway.
bool IsSmallNatural(const SCInst* inst, uint32_t src) {
  return inst->SrcIsImmed(src) && inst->GetSrcImmed(src) < 1u << 20;
}

// Whatever it reads.
bool IsNeverNegative(const SCInst* inst) {
  if (inst->Is(op::v_and_b32, op::s_and_b32)) return IsNatural(inst, 0) || IsNatural(inst, 1);
  if (inst->Is(op::v_lshr_b32, op::s_lshr_b32)) return inst->SrcIsImmed(1) && inst->GetSrcImmed(1) % 32 != 0;
  if (inst->Is(op::v_mod_u32)) return IsNatural(inst, 1) && inst->GetSrcImmed(1) != 0;
  return inst->Is(op::sys_input, op::lane_id, op::v_bfe_u32, op::s_bfe_u32, op::ds_read_u8, op::ds_read_u16,
                  op::buffer_load_ubyte, op::buffer_load_ushort, op::flat_load_ubyte, op::flat_load_ushort);
}

// Negative only if a source is. Indices of memories this small are not made by overflows.
bool KeepsSigns(const SCInst* inst) {
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  if (alu && (alu->negateMask || alu->signExtendMask)) return false;
  return inst->Is(op::phi, op::merge, op::v_mov_b32, op::s_mov_b32, op::v_add_i32, op::s_add_i32,
                  op::v_mul_lo_u32, op::v_mul_lo_i32, op::s_mul_i32, op::v_mul_u32_u24, op::v_mad_u32_u24,
                  op::v_lshl_b32, op::s_lshl_b32, op::v_lshr_b32, op::s_lshr_b32, op::v_and_b32,
                  op::s_and_b32, op::v_or_b32, op::s_or_b32, op::v_xor_b32, op::s_xor_b32, op::v_min_u32,
                  op::s_min_u32, op::v_max_u32, op::s_max_u32);
}

// Hands the instructions whose signs it takes to `follow`. True when it may be negative without them.
template <class Follow>
bool IsNegativeByItself(const SCInst* inst, Follow&& follow) {
  if (IsNeverNegative(inst)) return false;
  if (!KeepsSigns(inst)) return true;
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    if (const SCInst* def = inst->GetSrcDef(i); def && def->block)
      follow(def);
    else if (!IsSmallNatural(inst, i))
      return true;
  }
  return false;
}

struct Reader {
  const SCInst* inst;
  const Reader* next;
};

}  // namespace

void Signs::Solve() {
  solved_ = true;
  Arena* arena = negative_.arena();
  const auto** readers = arena->NewArray<const Reader*>(static_cast<uint32_t>(cfg_->compiler->nextInstId));
  Vector<const SCInst*> open(arena, 64);
  const auto note = [&](const SCInst* inst) {
    if (!std::exchange(Negative(inst), true)) open.push_back(inst);
  };
  for (const SCBlock* block : cfg_->blocks)
    for (const SCInst* inst : block->insts) {
      const auto follow = [&](const SCInst* def) {
        readers[def->id] = arena->New<Reader>(Reader{inst, readers[def->id]});
      };
      if (IsNegativeByItself(inst, follow)) note(inst);
    }
  while (!open.empty())
    for (const Reader* reader = readers[open.pop_back()->id]; reader; reader = reader->next)
      note(reader->inst);
}

bool Signs::MayBeNegative(const SCInst* def) {
  if (!solved_) Solve();
  return !def->block || Negative(def);
}

bool Signs::MayBeNegative(const SCInst* reader, uint32_t src) {
  const SCInst* def = reader->GetSrcDef(src);
  return def ? MayBeNegative(def) : !IsSmallNatural(reader, src);
}

void Signs::Add(const SCInst* inst) {
  if (!solved_) return;
  bool readsNegative = false;
  const bool byItself = IsNegativeByItself(inst, [&](const SCInst* def) { readsNegative |= Negative(def); });
  Negative(inst) = byItself || readsNegative;
}

}  // namespace sc
