// Lets the scalar unit find the addresses of its loads by itself, where the first lane told them. Loads whose
// addresses differ by a constant share their sum, as a load adds a constant for nothing.
#include "sc/core/compiler.h"
#include "sc/opt/cfg_passes.h"
#include "sc/opt/memory/scalar_values.h"

namespace sc {
namespace {

struct Place {
  Wide base;
  uint64_t offset;
};

Place TakeConstantsOut(const Wide& address, uint64_t offset = 0) {
  if (address.IsConstant()) return {{}, offset + address.Constant()};
  const SCInst* sum = GetSum(address);
  if (!sum || Subtracts(sum)) return {address, offset};
  const Wide a = GetTerm(sum, 0), b = GetTerm(sum, 1);
  if (a.IsConstant()) return TakeConstantsOut(b, offset + a.Constant());
  if (b.IsConstant()) return TakeConstantsOut(a, offset + b.Constant());
  return {address, offset};
}

// An index without a sign, times an element's size.
bool IsIndexProduct(const Wide& value) {
  const SCInst *low = value.lo.Def(), *high = value.hi.Def();
  if (!low || !high || !low->Is(op::s_mul_i32) || !high->Is(op::v_mul_hi_u32) || !IsPlain(high)) return false;
  const Half a = ReadPart(low, 0, 0), b = ReadPart(low, 1, 0);
  const Half x = ReadPart(high, 0, 0), y = ReadPart(high, 1, 0);
  return (!a.reg || !b.reg) && ((a == x && b == y) || (a == y && b == x));
}

// Can't be below 0, nor a pointer that was packed.
bool IsNatural(const Wide& value) {
  if (!value.hi.reg) return value.hi.value == 0;
  const SCInst* shift = value.IsPair() ? value.lo.Def() : nullptr;
  const bool isShiftedIndex = shift && shift->Is(op::v_lshl_b64, op::s_lshl_b64) && shift->SrcIsImmed(1) &&
                              shift->GetSrcImmed(1) < 8 && ReadPart(shift, 0, 4) == Half{nullptr, 0};
  return isShiftedIndex || IsIndexProduct(value);
}

// A constant in front of the program's own variables, or behind them, may be a pointer and a distance in one.
bool LiesInVariables(const CompileState& compile, uint64_t address) {
  return compile.firstVariable <= address && address < compile.endOfVariables &&
         compile.endOfVariables - compile.firstVariable <= UINT32_MAX;
}

// How many of a sum's terms may be pointers. With two numbers that the program loads, one is a distance,
// which may be below 0, as may all that is neither loaded nor natural.
uint32_t CountPointers(const CompileState& compile, const Wide& value) {
  if (const SCInst* sum = GetSum(value))
    return CountPointers(compile, GetTerm(sum, 0)) + CountPointers(compile, GetTerm(sum, 1));
  if (IsNatural(value)) return 0;
  const bool isPointer = value.IsConstant()
                             ? LiesInVariables(compile, value.Constant())
                             : value.IsPair() && value.lo.Def() && value.lo.Def()->Is(op::s_load_dword);
  return isPointer ? 1 : 2;
}

class ScalarAddresses {
 public:
  explicit ScalarAddresses(SCCFG* cfg)
      : cfg_(cfg), arena_(&cfg->compiler->passArena), values_(cfg), sums_(arena_), bases_(arena_) {}

  bool Run() {
    bool changed = false;
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts) changed |= inst->Is(op::s_load_dword) && ComputeAddress(inst);
    return changed;
  }

 private:
  // What the scalar unit has computed in a block.
  struct Known {
    Wide value;
    uint64_t added;
    const SCBlock* block;
    bool hasShortProducts;
    SCSource result;
  };
  bool IsKnown(const Known* known, const Wide& value, const SCBlock* block) const {
    return known && known->value == value && known->block == block &&
           known->hasShortProducts == hasShortProducts_;
  }

  static uint32_t IndexOf(const Wide& value) {
    return value.IsConstant() ? 0 : (value.hi.reg ? value.hi : value.lo).Def()->id + 1;
  }

  Wide Shorten(const Wide& term) const {
    return hasShortProducts_ && IsIndexProduct(term) ? Wide{term.lo, {nullptr, 0}} : term;
  }

  bool IsScalarSum(const Wide& value, const SCBlock* reader, uint32_t depth = 0) const {
    constexpr uint32_t kDeepest = 4;
    const SCInst* sum = GetSum(value);
    if (!sum) return value.IsConstant() || values_.Find(Shorten(value), reader).isShared;
    return depth < kDeepest && !Subtracts(sum) && IsScalarSum(GetTerm(sum, 0), reader, depth + 1) &&
           IsScalarSum(GetTerm(sum, 1), reader, depth + 1);
  }
  // No object has 4 GB. So the upper half of a product is 0 if only a pointer and natural numbers are added.
  bool CanCompute(const Wide& address, const SCBlock* reader) {
    hasShortProducts_ = false;
    if (IsScalarSum(address, reader)) return true;
    // The address of a variable below 4 GB may stand in any small constant, also in the load's own.
    hasShortProducts_ = cfg_->compiler->firstVariable > UINT32_MAX;
    return hasShortProducts_ && IsScalarSum(address, reader) && CountPointers(*cfg_->compiler, address) == 1;
  }
  ScalarValues::Source FindSource(const Wide& value, const SCBlock* reader) const {
    const SCInst* sum = GetSum(value);
    if (!sum) return values_.Find(Shorten(value), reader);
    return values_.Later(FindSource(GetTerm(sum, 0), reader), FindSource(GetTerm(sum, 1), reader));
  }

  // What a loop doesn't change is computed in front of it, at the end of a block, where all can be read that
  // the block has computed before. `block` is that of the reader.
  SCBlock* FindBlock(const Wide& value, const SCInst* load, SCBlock* block) const {
    const SCInst* last = FindSource(value, load->block).last;
    return last && !last->IsCF() && last->block->LoopDepth() < block->LoopDepth() ? last->block : block;
  }
  SCBuilder BuildIn(SCBlock* block, SCInst* load) const {
    SCBuilder b(cfg_->compiler);
    return block == load->block ? b.Before(load) : b.BeforeCF(block);
  }

  SCSource ComputeSum(const Wide& value, SCInst* load, SCBlock* reader) {
    if (value.IsConstant()) return SCSource(value.Constant());
    SCBlock* const block = FindBlock(value, load, reader);
    const Known* known = sums_[IndexOf(value)];
    if (!IsKnown(known, value, block)) {
      known = arena_->New<Known>(Known{value, 0, block, hasShortProducts_, AddUp(value, load, block)});
      sums_[IndexOf(value)] = known;
    }
    return known->result;
  }
  SCSource AddUp(const Wide& value, SCInst* load, SCBlock* block) {
    SCBuilder b = BuildIn(block, load);
    const SCInst* sum = GetSum(value);
    if (!sum) return ComputeScalar(b, Shorten(value));
    const SCSource first = ComputeSum(GetTerm(sum, 0), load, block);
    return b.sop(op::s_add_u64, first, ComputeSum(GetTerm(sum, 1), load, block));
  }

  // A load adds up to 32 bits, in whole dwords.
  static bool Reaches(uint64_t from, uint64_t to) { return to - from <= UINT32_MAX && (to - from) % 4 == 0; }

  // What the load has to add to. A large constant may be a variable's address, which stays in the sum.
  const Known& FindBase(const Place& place, SCInst* load) {
    constexpr uint64_t kNear = 1 << 20;
    const uint64_t offset = place.offset + load->GetSrcImmed(1);
    SCBlock* const block = FindBlock(place.base, load, load->block);
    const Known*& known = bases_[IndexOf(place.base)];
    if (IsKnown(known, place.base, block) && Reaches(known->added, offset)) return *known;
    constexpr uint64_t kNearest = 0x3fc;  // bits that the load has room for on all chips
    const bool isNear = place.offset + kNear < 2 * kNear && Reaches(0, offset);
    const uint64_t added = isNear ? 0 : offset & ~kNearest;
    SCSource sum = ComputeSum(place.base, load, block);
    if (place.base.IsConstant())
      sum = SCSource(added);
    else if (added != 0)
      sum = BuildIn(block, load).sop(op::s_add_u64, sum, added);
    known = arena_->New<Known>(Known{place.base, added, block, hasShortProducts_, sum});
    return *known;
  }

  bool ComputeAddress(SCInst* load) {
    const SCInst* pair = load->GetSrcDef(0);
    if (!pair || !pair->Is(op::merge) || pair->NumSrcs() != 2 || !load->SrcIsImmed(1)) return false;
    const SCInst *low = pair->GetSrcDef(0), *high = pair->GetSrcDef(1);
    if (!low || !high || !low->Is(op::v_readfirstlane_b32) || !high->Is(op::v_readfirstlane_b32))
      return false;
    const Wide address{ReadPart(low, 0, 0), ReadPart(high, 0, 0)};
    if (!CanCompute(address, load->block)) return false;
    const Place place = TakeConstantsOut(address);
    const Known& base = FindBase(place, load);
    const SCInst* whole = SCBuilder(cfg_->compiler).Before(load).sop(op::s_mov_b64, base.result);
    load->SetSrcOperand(0, whole->Dst());
    load->SetSrcImmed(1, static_cast<uint32_t>(place.offset + load->GetSrcImmed(1) - base.added));
    return true;
  }

  SCCFG* const cfg_;
  Arena* const arena_;
  const ScalarValues values_;
  bool hasShortProducts_ = false;  // in the address that is computed
  Vector<const Known*> sums_;      // by the instruction for the upper half
  Vector<const Known*> bases_;     // the same, with what is too far for a load
};

}  // namespace

bool ComputeScalarAddresses(SCCFG* cfg) { return ScalarAddresses(cfg).Run(); }

}  // namespace sc
