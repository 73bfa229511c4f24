// Lets comparisons take lanes out of EXEC by themselves. Where lanes have to pass several, each makes it
// narrower.
//
//   b1 = v_cmp_i32.lt i, n; ... exec = s_and_b64 exec, b1  ->  ... vcc, exec = v_cmpx_i32.lt i, n
#include <algorithm>

#include "sc/core/compiler.h"
#include "sc/lower/latepasses.h"
#include "sc/lower/wave_code.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// Turns a mask that narrows EXEC back into the tests it was made from, so that comparisons which
// can write EXEC do so where the narrowing stood. The constructor first counts the reads of each
// value and notes whether VCC carries values to phis or other blocks, which rules out the whole
// pass. Run then goes through the blocks and hands a narrowing to Replace once the old values in
// VCC are no longer needed. Split collects the tests, and Replace writes them out and deletes the
// narrowing with the logic that combined them.
SCOpcode FormForExec(const SCInst* compare) {
  static constexpr SCOpcode kForms[][2] = {{op::v_cmp_class_f16, op::v_cmpx_class_f16},
                                           {op::v_cmp_class_f32, op::v_cmpx_class_f32},
                                           {op::v_cmp_class_f64, op::v_cmpx_class_f64},
                                           {op::v_cmp_f16, op::v_cmpx_f16},
                                           {op::v_cmp_f32, op::v_cmpx_f32},
                                           {op::v_cmp_f64, op::v_cmpx_f64},
                                           {op::v_cmp_i16, op::v_cmpx_i16},
                                           {op::v_cmp_i32, op::v_cmpx_i32},
                                           {op::v_cmp_i64, op::v_cmpx_i64},
                                           {op::v_cmp_u16, op::v_cmpx_u16},
                                           {op::v_cmp_u32, op::v_cmpx_u32},
                                           {op::v_cmp_u64, op::v_cmpx_u64}};
  for (const auto& [plain, writesExec] : kForms)
    if (compare->Is(plain)) return writesExec;
  return op::none;
}

bool ReadsVcc(const SCInst* inst) {
  return std::any_of(inst->Srcs().begin(), inst->Srcs().end(), [](const SCInst::src_desc& source) {
    return source.operand && source.operand->kind == SCREG_VCC;
  });
}

// Who reads the value behind that instruction makes a copy of it necessary.
bool TakesRegisterOf(const SCInst* inst, SCOperand* value) {
  const auto reads = [](const SCInst* reader, const SCOperand* operand) {
    return std::any_of(reader->Srcs().begin(), reader->Srcs().end(),
                       [&](const SCInst::src_desc& source) { return source.operand == operand; });
  };
  // A value without a definition here can't be followed, so nothing is held against it.
  const SCInst* def = value ? value->Def() : nullptr;
  if (!def) return false;
  // With i = phi(0, i2) and i2 = i + 1, a comparison of i that moves behind the addition keeps i
  // alive beside i2, so the two can't share a register.
  return inst->Is(op::merge) ? reads(inst, value) : def->IsPhi() && inst->Dst() && reads(def, inst->Dst());
}

class ExecCompares {
 public:
  explicit ExecCompares(SCCFG* cfg)
      : cfg_(cfg),
        reads_(&cfg->compiler->passArena),
        tests_(&cfg->compiler->passArena),
        logic_(&cfg->compiler->passArena) {
    ForEachRead(cfg, [this](const SCInst* reader, uint32_t src, const SCInst* def) {
      ++reads_[def->id];
      const bool isElsewhere = reader->IsPhi() || def->block != reader->block;
      // The search for the last reader looks at one block only and would miss such a read.
      vccIsShared_ |= isElsewhere && reader->GetSrcOperand(src)->kind == SCREG_VCC;
    });
  }

  void Run() {
    if (vccIsShared_) return;
    for (SCBlock* block : cfg_->blocks) {
      const SCInst* lastReader = FindLastReaderOfVcc(block);
      for (SCInst* inst : block->insts) {
        // A narrowing that is itself the last reader may be replaced, since Replace applies the
        // masks that stay before a comparison overwrites VCC.
        if (inst == lastReader) lastReader = nullptr;
        if (!lastReader && NarrowsExec(inst)) Replace(inst);
      }
    }
  }

 private:
  // Lanes go on that pass it, or those that fail it.
  struct Test {
    SCSource mask;
    bool wantsPass;
    SCInst* compare;  // null: it stays where it is
  };

  static bool NarrowsExec(const SCInst* inst) {
    // The first source must be EXEC as well: exec = saved & mask may bring back lanes that a
    // comparison under the present EXEC can't.
    return inst->Is(op::s_and_b64, op::s_andn2_b64) && inst->NumDsts() == 1 &&
           inst->Dst()->kind == SCREG_EXEC && inst->GetSrcOperand(0)->kind == SCREG_EXEC;
  }
  static const SCInst* FindLastReaderOfVcc(const SCBlock* block) {
    const SCInst* inst = block->insts.Last();
    while (inst && !ReadsVcc(inst)) inst = inst->Prev();
    return inst;
  }

  void Replace(SCInst* narrowing) {
    tests_.clear();
    logic_.clear();
    Split(narrowing, 1, narrowing->Is(op::s_and_b64), narrowing, 0);
    // Nothing has been changed up to here, so the narrowing and its logic stay whole when no
    // comparison can move.
    if (std::none_of(tests_.begin(), tests_.end(), [](const Test& test) { return test.compare; })) return;
    SCBuilder b(cfg_->compiler);
    b.Before(narrowing);
    // Masks that stay come first, because one of them may be in VCC, which the comparisons below
    // write.
    for (const Test& test : tests_)
      if (!test.compare)
        SetActiveLanes(
            b.run(test.wantsPass ? op::s_and_b64 : op::s_andn2_b64, SCSource(narrowing, 0), test.mask));
    for (const Test& test : tests_)
      if (test.compare) WriteExec(b, test.compare, ConditionOf(test.compare, test.wantsPass));
    // Until now it marked the place for the new instructions and supplied their EXEC source.
    narrowing->RemoveAndDelete();
    for (SCInst* inst : logic_) inst->RemoveAndDelete();
  }

  static void WriteExec(SCBuilder& b, SCInst* compare, SCCmpCond cond) {
    compare->block->Remove(compare);
    b.insert(compare);
    compare->SetOpcode(FormForExec(compare));
    compare->cond = cond;
    // The old mask needs no replacement, as its only reader goes away with the narrowing or the
    // logic.
    compare->SetDstRegWithSize(0, SCREG_VCC, 0, 8);
    SetActiveLanes(compare);
  }

  // ---- what a mask consists of ----

  void Split(const SCInst* reader, uint32_t src, bool wantsPass, const SCInst* narrowing, uint32_t depth) {
    constexpr uint32_t kDeepest = 4;
    SCInst* def = reader->GetSrcDef(src);
    // A second reader would still need the mask in its register; a & a also counts as two reads.
    const bool moves = def && def->NumDsts() == 1 && def->Dst()->kind == SCREG_BOOL &&
                       reads_.Get(def->id) == 1 && CanFollowTo(narrowing, def);
    // Lanes that pass a & b pass both, and lanes that fail a | b fail both. So exec & ~(a | b)
    // with b = i < n becomes exec & ~a, then a comparison i >= n. Lanes that pass a | b may fail
    // one of them, so that mask stays in one piece.
    if (moves && depth < kDeepest && def->Is(wantsPass ? op::s_and_b64 : op::s_or_b64)) {
      logic_.push_back(def);
      Split(def, 0, wantsPass, narrowing, depth + 1);
      return Split(def, 1, wantsPass, narrowing, depth + 1);
    }
    tests_.push_back(
        {SCSource(reader, src), wantsPass, moves && CanWriteExec(def, wantsPass) ? def : nullptr});
  }

  static SCCmpCond ConditionOf(const SCInst* compare, bool wantsPass) {
    return wantsPass ? compare->cond : Inverse(compare->cond, compare->Info().inputType);
  }
  bool CanWriteExec(const SCInst* inst, bool wantsPass) const {
    const SCOpcode form = FormForExec(inst);
    // If the inverse comes out as SCCMP_F, the comparison stays and s_andn2_b64 applies its mask.
    if (form == op::none || (!wantsPass && ConditionOf(inst, wantsPass) == SCCMP_F)) return false;
    return cfg_->compiler->target->ComparisonOpcode(form, ConditionOf(inst, wantsPass)) >= 0;
  }

  // Whether it may as well stand where EXEC gets narrower. From far away its sources would take registers for
  // long.
  static bool CanFollowTo(const SCInst* narrowing, const SCInst* inst) {
    constexpr int kFarthest = 32;
    const SCInst* between = PrevOnOnlyPath(narrowing);
    for (int i = 0; between != inst; between = PrevOnOnlyPath(between)) {
      // The path ends where other blocks join or leave. Behind another write of EXEC the
      // comparison would test different lanes from those its mask was made for.
      if (!between || ++i > kFarthest || WritesExec(between)) return false;
      for (const SCInst::src_desc& source : inst->Srcs())
        if (TakesRegisterOf(between, source.operand)) return false;
    }
    return true;
  }

  SCCFG* const cfg_;
  Vector<uint32_t> reads_;  // by the instruction that wrote the value
  bool vccIsShared_ = false;

  // Of the narrowing at hand.
  Vector<Test> tests_;
  Vector<SCInst*> logic_;  // that combines them
};

}  // namespace

void NarrowExecByCompares(SCCFG* cfg) { ExecCompares(cfg).Run(); }

}  // namespace sc
