// A pointer that walks through memory is a sum of constants behind each step, and an unrolled loop has many:
//
//   p1 = p + 4; load p1; p2 = p1 + 4; load p2  ->  load p, offset 4; load p, offset 8; p2 = p + 8
#include "sc/core/compiler.h"
#include "sc/ir/access_limits.h"
#include "sc/ir/builder.h"
#include "sc/opt/cfg_passes.h"
#include "sc/opt/memory/wide_values.h"

namespace sc {
namespace {

struct Step {
  Wide from;
  uint64_t distance;
};

class PointerSteps {
 public:
  explicit PointerSteps(SCCFG* cfg)
      : cfg_(cfg), carryReads_(&cfg->compiler->passArena), windows_(&cfg->compiler->passArena) {
    for (const SCBlock* block : cfg->blocks)
      for (const SCInst* inst : block->insts)
        for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
          if (const SCInst* def = inst->GetSrcDef(i); def && inst->GetSrcOperand(i) != def->Dst())
            ++CarryReads(def);
  }

  bool Run() {
    for (SCBlock* block : cfg_->blocks) {
      windows_.clear();
      for (SCInst* inst : block->insts) {
        if (inst->Is(op::v_addc_u32) && inst->Dst())
          changed_ |= Shorten(inst);
        else if (auto* access = inst->As<SCInstMemBuf>())
          Note(access);
      }
      for (const Window& window : windows_) Use(window);
    }
    return changed_;
  }

 private:
  // Accesses whose offsets from one register, and so the sums for it, are alike but for the lowest bits.
  struct Access {
    SCInstMemBuf* inst;
    uint64_t distance;
  };
  struct Window {
    Step start;
    Vector<Access>* accesses;
  };

  uint32_t& CarryReads(const SCInst* inst) { return carryReads_[static_cast<uint32_t>(inst->id)]; }

  static Step FindStep(Wide value) {
    constexpr int kMostSums = 64;
    uint64_t distance = 0;
    for (int i = 0; i < kMostSums; ++i) {
      const SCInst* sum = GetSum(value);
      if (!sum) break;
      const Wide terms[] = {GetTerm(sum, 0), GetTerm(sum, 1)};
      const int constant = terms[1].IsConstant() ? 1 : 0;
      if (!terms[constant].IsConstant() || terms[1 - constant].IsConstant() || Subtracts(sum)) break;
      distance += terms[constant].Constant();
      value = terms[1 - constant];
    }
    return {value, distance};
  }

  // So that a loop's next pointer doesn't need those between. Behind those before it, the sum has two steps
  // at most. Another reader of the carry would get a wrong one.
  bool Shorten(SCInst* high) {
    SCInst* low = high->GetSrcDef(2);
    if (!low || !low->Is(op::v_add_i32) || CarryReads(low) != 1 || CarryReads(high) != 0) return false;
    const Wide whole{{low->Dst(), 0}, {high->Dst(), 0}};
    const SCInst* sum = GetSum(whole);
    if (!sum) return false;
    const Step step = FindStep(whole);
    const SCInst* phi = step.from.lo.Def();
    if (!phi || !phi->IsPhi() || step.distance == 0 || step.from == GetTerm(sum, 0) ||
        step.from == GetTerm(sum, 1) || !HoldsIn(step.from, high->block))
      return false;
    Write(low, step.from.lo, static_cast<uint32_t>(step.distance));
    Write(high, step.from.hi, static_cast<uint32_t>(step.distance >> 32));
    return true;
  }
  static void Write(SCInst* sum, const Half& half, uint32_t constant) {
    if (half.reg)
      sum->SetSrcOperandSublocSize(0, half.reg, static_cast<uint16_t>(half.value), 4);
    else
      sum->SetSrcImmed(0, half.value);
    sum->SetSrcImmed(1, constant);
  }

  void Note(SCInstMemBuf* access) {
    if (!access->addr64 || access->scratch || access->SrcIsImmed(0)) return;
    const Step step = FindStep(ReadWide(access, 0));
    if (step.distance == 0 || !step.from.lo.reg || !step.from.hi.reg || !HoldsIn(step.from, access->block))
      return;
    const uint64_t distance = step.distance + access->offset,
                   start = distance / kBufferOffsets * kBufferOffsets;
    for (const Window& window : windows_)
      if (window.start.distance == start && window.start.from == step.from)
        return window.accesses->push_back({access, distance});
    Arena* arena = windows_.arena();
    windows_.push_back({{step.from, start}, arena->New<Vector<Access>>(arena)});
    windows_.back().accesses->push_back({access, distance});
  }

  // Alone, an access that lies far from the register is best served by its own sum.
  void Use(const Window& window) {
    const Vector<Access>& accesses = *window.accesses;
    const auto [from, start] = window.start;
    if (start != 0 && accesses.size() == 1) return;
    SCBuilder b(cfg_->compiler);
    b.Before(accesses[0].inst);
    const SCSource lo = SCSource(from.lo.reg).Bytes(from.lo.value, 4);
    const SCSource hi = SCSource(from.hi.reg).Bytes(from.hi.value, 4);
    Half address = from.lo;
    if (start != 0) {
      SCInst* low = b.vop(op::v_add_i32, lo, static_cast<uint32_t>(start));
      SCOperand* carry = b.add(low, SCREG_BOOL, 8);
      SCInst* high = b.vop(op::v_addc_u32, hi, static_cast<uint32_t>(start >> 32), carry);
      address = {b.merge(SCREG_VTEMP, {low, high})->Dst(), 0};
    } else if (!from.IsPair()) {
      address = {b.merge(SCREG_VTEMP, {lo, hi})->Dst(), 0};
    }
    for (const auto& [inst, distance] : accesses) {
      inst->offset = static_cast<uint32_t>(distance - start);
      inst->SetSrcOperandSublocSize(0, address.reg, static_cast<uint16_t>(address.value), 8);
    }
    changed_ = true;
  }

  SCCFG* const cfg_;
  Vector<uint32_t> carryReads_;  // of an instruction's further results, by its id
  Vector<Window> windows_;       // of a block
  bool changed_ = false;
};

}  // namespace

bool ShortenPointerSteps(SCCFG* cfg) { return PointerSteps(cfg).Run(); }

}  // namespace sc
