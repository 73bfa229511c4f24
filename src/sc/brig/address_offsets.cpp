#include "sc/brig/any_operand.h"
#include "sc/brig/passes.h"
#include "sc/core/bitset.h"
#include "sc/core/compiler.h"
#include "sc/ir/cfg.h"

namespace sc {

// Moves constants that are added to addresses of group and private memory into the accesses, which add them
// for nothing. Their sum doesn't wrap around, so the rest of the address must not be negative.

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
  if (inst->Is(op::v_and_b32)) return IsNatural(inst, 0) || IsNatural(inst, 1);
  if (inst->Is(op::v_lshr_b32)) return inst->SrcIsImmed(1) && inst->GetSrcImmed(1) % 32 != 0;
  if (inst->Is(op::v_mod_u32)) return IsNatural(inst, 1) && inst->GetSrcImmed(1) != 0;
  return inst->Is(op::sys_input, op::lane_id, op::v_bfe_u32, op::s_bfe_u32, op::ds_read_u8, op::ds_read_u16,
                  op::buffer_load_ubyte, op::buffer_load_ushort, op::flat_load_ubyte, op::flat_load_ushort);
}

// Negative only if a source is. Indices of memories this small are not made by overflows.
bool KeepsSigns(const SCInst* inst) {
  if (inst->Is(op::v_mov_b32)) return !inst->AsSCInstVectorAlu()->GetSrcNegate(0);
  return inst->Is(op::phi, op::merge, op::s_mov_b32, op::v_add_i32, op::v_mul_lo_u32, op::v_mul_lo_i32,
                  op::s_mul_i32, op::v_mul_u32_u24, op::v_mad_u32_u24, op::v_lshl_b32, op::v_lshr_b32,
                  op::v_and_b32, op::v_or_b32, op::v_xor_b32, op::v_min_u32, op::v_max_u32);
}

// Which instructions' results may be negative.
class Signs {
 public:
  explicit Signs(const SCCFG& cfg)
      : arena_(&cfg.compiler->passArena),
        negative_(arena_, static_cast<uint32_t>(cfg.compiler->nextInstId)),
        readers_(arena_->NewArray<Reader*>(static_cast<uint32_t>(cfg.compiler->nextInstId))),
        open_(arena_, 64) {
    for (const SCBlock* block : cfg.blocks)
      for (const SCInst* inst : block->insts) Visit(inst);
    while (!open_.empty())
      for (const Reader* reader = readers_[open_.pop_back()->id]; reader; reader = reader->next)
        NoteNegative(reader->inst);
  }

  bool MayBeNegative(const SCInst* inst) const { return negative_.Has(static_cast<uint32_t>(inst->id)); }

 private:
  struct Reader {
    const SCInst* inst;
    const Reader* next;
  };

  void Visit(const SCInst* inst) {
    if (IsNeverNegative(inst)) return;
    if (!KeepsSigns(inst)) return NoteNegative(inst);
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      if (const SCInst* def = inst->SrcIsImmed(i) ? nullptr : inst->GetSrcDef(i))
        readers_[def->id] = arena_->New<Reader>(Reader{inst, readers_[def->id]});
      else if (!IsSmallNatural(inst, i))
        NoteNegative(inst);
    }
  }

  void NoteNegative(const SCInst* inst) {
    if (MayBeNegative(inst)) return;
    negative_.Add(static_cast<uint32_t>(inst->id));
    open_.push_back(inst);
  }

  Arena* arena_;
  BitSet negative_;
  Reader** readers_;  // by instruction
  Vector<const SCInst*> open_;
};

// The sum of a register and a constant that gives an access its address, when the constant fits into it.
const SCInst* GetFoldableSum(const SCInst* inst) {
  const auto* share = inst->As<SCInstDataShare>();
  const auto* buffer = inst->As<SCInstMemBuf>();
  if ((!share && !(buffer && buffer->scratch)) || inst->SrcIsImmed(0)) return nullptr;
  const SCInst* sum = inst->GetSrcDef(0);
  if (!sum || !sum->Is(op::v_add_i32) || sum->SrcIsImmed(0) || !sum->SrcIsImmed(1)) return nullptr;
  const uint64_t offset = sum->GetSrcImmed(1) + (share ? share->offset0 : buffer->offset);
  return offset < (share ? kDataShareOffsets : kBufferOffsets) ? sum : nullptr;
}

void Fold(SCInst* access, const SCInst* sum) {
  const auto offset = static_cast<uint32_t>(sum->GetSrcImmed(1));
  if (auto* share = access->As<SCInstDataShare>())
    share->offset0 += offset;
  else
    access->As<SCInstMemBuf>()->offset += offset;
  access->SetSrcOperandSublocSize(0, sum->GetSrcOperand(0), sum->GetSrcSubLoc(0), 4);
}

}  // namespace

void SCFoldAddressOffsets(SCCFG* cfg) {
  Vector<SCInst*> accesses(&cfg->compiler->passArena);
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts)
      if (GetFoldableSum(inst)) accesses.push_back(inst);
  if (accesses.empty()) return;
  const Signs signs(*cfg);
  for (SCInst* access : accesses)
    if (const SCInst* sum = GetFoldableSum(access); !signs.MayBeNegative(sum)) Fold(access, sum);
}

}  // namespace sc
