/*
 * Interprets a program with up to 64 work-items in lockstep, as the lanes of one wave.
 * IRGroup::RunAsWave hands its group to IRWave, whose loop takes one instruction at a time: plain
 * ones go through Execute to the lanes that EXEC names, control flow goes through Branch, which
 * moves the shared position or parks lanes on a stack. EXEC, VCC and SCC have their master copy in
 * one map, and scalar results are spread to the registers of all lanes once an instruction has
 * run. AddWaveOps fills in the operation table for scalar compares, lane access and the
 * instructions that save EXEC.
 */
#include <map>
#include <memory>

#include "sc/analysis/liveness_solver.h"
#include "sc/analysis/standalone_liveness.h"
#include "sc/core/compiler.h"
#include "sc/interp.h"
#include "sc/ir/print.h"

using namespace sc;

// Code behind wave control flow: the lanes of a wave share one place in the program, and EXEC says who takes
// part. Scalar registers are kept with every work-item, all with the same value.

namespace {

// These three have one value for the wave, looked up by kind in special_. A null operand counts as
// not special, so callers may pass an absent source or result.
bool IsSpecial(const SCOperand* operand) {
  return operand && (operand->kind == SCREG_EXEC || operand->kind == SCREG_VCC || operand->kind == SCREG_SCC);
}

uint64_t ToU64(const IRValue& value) {
  uint64_t bits;
  std::memcpy(&bits, value.bytes.data(), sizeof(bits));
  return bits;
}
IRValue FromU64(uint64_t bits) {
  IRValue value;
  std::memcpy(value.bytes.data(), &bits, sizeof(bits));
  return value;
}

}  // namespace

class IRWave {
 public:
  // Liveness is solved once per function up front. liveOf_ keeps plain pointers, which stay valid
  // while live_ grows because the adapters are held by unique_ptr.
  explicit IRWave(IRGroup& group) : group_(group), lanes_(group.items_.size()) {
    if (group.items_.size() > 64) throw IRFault("a wave has 64 lanes");
    for (FuncRegion* func : group.cfg_.functions) {
      live_.push_back(
          std::make_unique<StandaloneLivenessAdapter>(&group.cfg_.compiler->passArena, func, true));
      BuildLiveness(*live_.back());
      for (SCBlock* block : live_.back()->Blocks()) liveOf_[block] = live_.back().get();
    }
  }

  void Run() {
    // Drops what an earlier run left: one frame per lane, holding its start registers.
    for (IRGroup::Item& item : group_.items_) {
      item.frames.assign(1, {});
      item.frames[0].registers = item.start;
    }
    SetExec(AllLanes());
    Enter(group_.cfg_.GetMainEntry());
    while (!done_) {
      // Passes at the end of a block count as well, so a loop of empty blocks also reaches the
      // limit.
      if (++group_.steps_ > group_.mostSteps) throw IRFault("the program doesn't end");
      const SCInst* inst = inst_;
      // Null means that block_ is used up: it has no branch, its branch wasn't taken, or a call in
      // it has returned. The phi copies of an untaken branch were already made before it ran, so
      // they are made here just for the other two cases. A call's copies have to wait, because
      // until the return the caller's registers aren't in the top frame.
      if (!inst) {
        const SCInst* last = block_->GetCFInst();
        if (!last || last->Is(op::call)) CopyForPhis();
        Enter(block_->Next());
      } else if (inst->IsCF()) {
        // Branch may leave the position alone, and the next pass then falls through to the
        // following block.
        inst_ = nullptr;
        if (!inst->Is(op::call)) CopyForPhis();
        Branch(*inst);
      } else {
        inst_ = inst->Next();
        Execute(*inst);
      }
    }
  }

 private:
  using Registers = IRGroup::Registers;
  // The top frame, so during a call this gives the callee's registers.
  Registers& RegistersOf(size_t lane) { return group_.items_[lane].frames.back().registers; }
  bool IsActive(size_t lane) const { return exec() >> lane & 1; }
  uint64_t exec() const { return ToU64(special_.at(SCREG_EXEC)); }
  // 4 lanes shift by 60 and give 0xf, 64 lanes shift by 0 and give all ones.
  uint64_t AllLanes() const { return ~uint64_t{0} >> (64 - lanes_); }
  void SetExec(uint64_t lanes) { special_[SCREG_EXEC] = FromU64(lanes); }
  // A lane that has the scalars of the code that runs.
  size_t Leader() const { return exec() ? static_cast<size_t>(__builtin_ctzll(exec())) : 0; }

  // ---- blocks ----

  void Enter(const SCBlock* block) {
    if (!block) throw IRFault("the wave runs out of the program");
    block_ = block;
    inst_ = block->GetFirstAfterPhis();
    if (inst_) ForgetDeadScalars();
  }

  // Their registers may hold something else by now.
  void ForgetDeadScalars() {
    // Erasing a dead scalar makes a later read find no value instead of an outdated one. An
    // operand counts as live if one of its dwords is, and as dead if the liveness has no unit for
    // it. Vector and fixed registers are kept.
    const auto function = liveOf_.find(block_);
    if (function == liveOf_.end()) return;
    const LiveSet& live = function->second->Sets(const_cast<SCBlock*>(block_))->liveIn;
    for (size_t lane = 0; lane < lanes_; ++lane) {
      Registers& registers = RegistersOf(lane);
      for (auto reg = registers.begin(); reg != registers.end();) {
        const SCOperand* operand = reg->first;
        const uint32_t unit = function->second->FirstUnit(operand);
        bool isLive = false;
        for (uint32_t i = 0; unit != StandaloneLivenessAdapter::kNoUnit && i < operand->DwordSize(); ++i)
          isLive |= live.Has(unit + i);
        const bool isTemporary = operand->kind == SCREG_STEMP || operand->kind == SCREG_BOOL;
        reg = isTemporary && !IsPhiOfBlock(operand) && !isLive ? registers.erase(reg) : std::next(reg);
      }
    }
  }

  // Results of the phis of this block were written at the end of the predecessor, just before
  // Enter, and must survive the clearing even if liveIn doesn't list them.
  bool IsPhiOfBlock(const SCOperand* operand) const {
    return operand->Def() && operand->Def()->IsPhi() && operand->Def()->block == block_;
  }

  // As the register allocator will do it: copies stand at the end of the block that the lanes come from.
  void CopyForPhis() {
    // Phis read their sources at the same moment, so all values are gathered before the first is
    // written. Otherwise vt1 = phi vt2 and vt2 = phi vt1 would end up equal instead of exchanged.
    // The pointers need a register container that doesn't move its values when others are added.
    std::vector<std::pair<IRValue*, IRValue>> copies;
    // Copies are made for all successors and not just for the one taken, since a fork can send
    // lanes to both.
    for (const SCBlock* succ : block_->succs) {
      const auto way = static_cast<uint32_t>(succ->WhichPredecessor(block_));
      for (const SCInst* phi = succ->insts.First(); phi && phi->IsPhi(); phi = phi->Next()) {
        if (IsMemoryToken(phi->Dst()->kind)) continue;
        const bool byLane = phi->Dst()->IsVector();
        for (size_t lane = 0; lane < lanes_; ++lane) {
          // A vector phi changes active lanes alone, while a scalar one takes the leader's value
          // into all lanes.
          if (byLane && !IsActive(lane)) continue;
          const IRValue value =
              IROp(group_, static_cast<uint32_t>(byLane ? lane : Leader()), *phi).Bytes(way);
          copies.emplace_back(&RegistersOf(lane)[phi->Dst()], value);
        }
      }
    }
    for (const auto& [reg, value] : copies) *reg = value;
  }

  // ---- instructions ----

  static bool RunsByLane(const SCInst& inst) {
    // These run once, for the leader, although they touch vector registers.
    if (inst.Is(op::v_readfirstlane_b32, op::v_readlane_b32, op::v_writelane_b32)) return false;
    return inst.IsVector() || (inst.Dst() && inst.Dst()->IsVector()) ||
           inst.Is(op::init_args, op::ret_values);
  }

  void Execute(const SCInst& inst) {
    if (inst.Dst() && inst.Dst()->size > IRValue::kMostBytes) return;  // saves the stack of forks
    if (inst.Is(op::init_opnd, op::sys_input)) return Initialize(inst);
    // Lanes parked by a fork would never arrive at the barrier together with the running ones.
    if (inst.IsSyncBarrier() && !stack_.empty()) throw IRFault("lanes are missing at a barrier");
    const bool byLane = RunsByLane(inst);
    // With EXEC empty there is no lane whose scalars could be trusted to be current, so scalar
    // code may run then just to set EXEC, for whole quads, or as a fence or term_opnd.
    if (!exec() && !byLane && !WritesExec(inst) && !inst.Has(SCINST_WHOLE_QUAD) &&
        !inst.Is(op::fence, op::term_opnd))
      throw IRFault("scalar code runs for nobody: " + ToText(inst));
    std::vector<IRValue> masks(inst.NumDsts());
    const size_t leader = Leader();
    // A scalar result of a by-lane instruction is a mask to which lanes add their bits: 0b0001
    // from lane 0 and 0b0100 from lane 2 make 0b0101. Other scalar results are taken from the
    // leader as they are.
    for (size_t lane = 0; lane < lanes_; ++lane) {
      if (byLane ? !IsActive(lane) : lane != leader) continue;
      ReadSpecial(inst, lane);
      RunOne(inst, lane);
      for (uint32_t i = 0; i < inst.NumDsts(); ++i)
        if (IsShared(inst.GetDstOperand(i)))
          masks[i] = byLane ? FromU64(ToU64(masks[i]) | ToU64(RegistersOf(lane)[inst.GetDstOperand(i)]))
                            : RegistersOf(lane)[inst.GetDstOperand(i)];
    }
    // Sharing waits until all lanes have run, so that a register that is both source and result,
    // such as a carry mask, isn't changed under the lanes still to come.
    for (uint32_t i = 0; i < inst.NumDsts(); ++i)
      if (IsShared(inst.GetDstOperand(i))) Share(inst.GetDstOperand(i), masks[i]);
    // The result is a vector register and so isn't covered above, but all lanes must hold the
    // written value, because a later readlane takes it from whichever lane leads then.
    if (inst.Is(op::v_writelane_b32)) Share(inst.Dst(), RegistersOf(leader)[inst.Dst()]);
  }

  void RunOne(const SCInst& inst, size_t lane) {
    const auto workitem = static_cast<uint32_t>(lane);
    // Whatever register it names, s_getreg_b32 yields the number of waiting entries, which a join
    // later compares with. Fences and barriers need no step, as the lanes advance together anyway.
    if (inst.Is(op::s_getreg_b32))
      IROp(group_, workitem, inst).Set(static_cast<uint32_t>(stack_.size()));
    else if (!inst.Is(op::fence, op::s_barrier))
      group_.Step(workitem, inst);
    // A comparison may also write EXEC.
    if (inst.IsVector() && WritesExec(inst))
      RegistersOf(lane)[inst.GetDstOperand(1)] = RegistersOf(lane)[inst.Dst()];
  }

  // Inputs are set for all lanes, whether active or not. Special registers are left out, as their
  // value lives in special_.
  void Initialize(const SCInst& inst) {
    if (IsSpecial(inst.Dst())) return;
    for (size_t lane = 0; lane < lanes_; ++lane) group_.Step(static_cast<uint32_t>(lane), inst);
  }

  static bool WritesExec(const SCInst& inst) {
    for (const SCOperand* dst : inst.Dsts())
      if (dst && dst->kind == SCREG_EXEC) return true;
    return false;
  }

  static bool IsShared(const SCOperand* dst) {
    return dst && !dst->IsVector() && !IsMemoryToken(dst->kind) && dst->kind != SCREG_UNKNOWN;
  }

  // Also reaches inactive lanes, since one of them may lead after EXEC changes. A write to EXEC
  // takes effect here, for the next instruction.
  void Share(const SCOperand* dst, const IRValue& value) {
    if (IsSpecial(dst)) special_[dst->kind] = value;
    for (size_t lane = 0; lane < lanes_; ++lane) RegistersOf(lane)[dst] = value;
  }

  // Registers are keyed by operand, and several operands may stand for the same special register,
  // so the current value is fetched by kind before each use.
  void ReadSpecial(const SCInst& inst, size_t lane) {
    for (const SCInst::src_desc& src : inst.Srcs())
      if (IsSpecial(src.operand)) RegistersOf(lane)[src.operand] = special_[src.operand->kind];
  }

  // ---- branches ----

  void Branch(const SCInst& inst) {
    // A fork has its mask in source 0 and its label in source 1, so it looks up its own target.
    const SCBlock* target = inst.GetSrcOperand(0) ? inst.GetSrcOperand(0)->Label() : nullptr;
    switch (inst.Opcode()) {
      case op::s_branch:
        return Enter(target);
      case op::s_cbranch_execz:
        return JumpIf(exec() == 0, target);
      case op::s_cbranch_execnz:
        return JumpIf(exec() != 0, target);
      case op::s_cbranch_scc0:
        return JumpIf(ToU64(special_[SCREG_SCC]) == 0, target);
      case op::s_cbranch_scc1:
        return JumpIf(ToU64(special_[SCREG_SCC]) != 0, target);
      case op::s_cbranch_vccz:
        return JumpIf(ToU64(special_[SCREG_VCC]) == 0, target);
      case op::s_cbranch_vccnz:
        return JumpIf(ToU64(special_[SCREG_VCC]) != 0, target);
      case op::break_:
      case op::continue_: {
        // The running lanes leave the mask, and the jump is taken once nobody is left in it. With
        // mask 0b1111 and EXEC 0b0011, 0b1100 stays and the code falls through; when EXEC is
        // 0b1100 later, 0 stays and it jumps.
        const SCOperand* mask = inst.GetSrcOperand(1);
        const uint64_t left = IROp(group_, static_cast<uint32_t>(Leader()), inst).U64(1) & ~exec();
        Share(mask, FromU64(left));
        return JumpIf(left == 0, target);
      }
      case op::s_cbranch_fork:
        return Fork(inst);
      case op::s_cbranch_join:
        return Join(inst);
      case op::call:
        // The new frames must be there before Enter, which clears dead scalars in the top frame
        // and would otherwise clear the caller's.
        for (IRGroup::Item& item : group_.items_) {
          item.frames.push_back({});
          item.frames.back().call = &inst;
        }
        return Enter(target);
      case op::ret:
        // Goes back to the call's block with inst_ still null, so Run makes the phi copies and
        // enters the next block. The call has to be read before its frame is popped.
        block_ = group_.items_[0].frames.back().call->block;
        for (IRGroup::Item& item : group_.items_) item.frames.pop_back();
        return;
      case op::s_endpgm:
        done_ = true;
        return;
      default:
        throw IRFault("a wave can't take this branch: " + ToText(inst));
    }
  }

  void JumpIf(bool taken, const SCBlock* target) {
    if (taken) Enter(target);
  }

  struct Waiting {
    uint64_t lanes;
    const SCBlock* block;
  };

  // The smaller group runs first and the larger waits; on a tie the taken side runs. With EXEC
  // 0b1111 and mask 0b0111, lane 3 falls through while the other three wait at the target. Since
  // at most half go on, 64 lanes are down to one after six forks, which is where the limit comes
  // from.
  void Fork(const SCInst& inst) {
    const SCBlock* target = inst.GetSrcOperand(1)->Label();
    const uint64_t mask = IROp(group_, static_cast<uint32_t>(Leader()), inst).U64(0);
    const uint64_t taken = mask & exec(), other = ~mask & exec();
    if (!other) return Enter(target);
    if (!taken) return;
    const bool otherFirst = __builtin_popcountll(other) < __builtin_popcountll(taken);
    stack_.push_back(otherFirst ? Waiting{taken, target} : Waiting{other, block_->Next()});
    if (stack_.size() > 6) throw IRFault("too many lanes wait");
    SetExec(otherFirst ? other : taken);
    if (!otherFirst) Enter(target);
  }

  // Source 0 is the stack depth from before the forks. With depth 0 saved and one fork open, the
  // first join finds 1 and switches to the waiting lanes; the second finds 0 and falls through.
  // EXEC is then still that of the last group.
  void Join(const SCInst& inst) {
    if (IROp(group_, static_cast<uint32_t>(Leader()), inst).U32(0) == stack_.size()) return;
    const Waiting next = stack_.back();
    stack_.pop_back();
    SetExec(next.lanes);
    Enter(next.block);
  }

  IRGroup& group_;
  const size_t lanes_;
  std::map<SCRegType, IRValue> special_;
  std::vector<std::unique_ptr<StandaloneLivenessAdapter>> live_;
  std::unordered_map<const SCBlock*, StandaloneLivenessAdapter*> liveOf_;
  std::vector<Waiting> stack_;
  const SCBlock* block_ = nullptr;
  // Null when the rest of block_ is done.
  const SCInst* inst_ = nullptr;
  bool done_ = false;
};

void IRGroup::RunAsWave() { IRWave(*this).Run(); }

// ---- operations that only this code has ----

void AddWaveOps(IROpTable& table) {
  table[op::s_cmp_u32] = [](IROp& o) { o.Set(uint32_t{Compare(o.inst.cond, o.U32(0), o.U32(1))}); };
  table[op::s_cmp_i32] = [](IROp& o) { o.Set(uint32_t{Compare(o.inst.cond, o.S32(0), o.S32(1))}); };
  // The bit number wraps at 32, so 33 tests bit 1.
  table[op::s_bitcmp0_b32] = [](IROp& o) { o.Set(uint32_t{(o.U32(0) >> (o.U32(1) & 31) & 1) == 0}); };
  table[op::s_bitcmp1_b32] = [](IROp& o) { o.Set(uint32_t{(o.U32(0) >> (o.U32(1) & 31) & 1) != 0}); };
  table[op::s_setreg_imm32_b32] = table[op::s_setreg_b32] = [](IROp&) {};  // instructions know their modes
  // A lane that was written is a value of its own. Which lane that is, CheckAllocation looks after.
  table[op::v_writelane_b32] = table[op::v_readlane_b32] = [](IROp& o) { o.Set(o.U32(0)); };
  // These set the mask as the plain comparisons do; RunOne then copies it to the second result,
  // which is EXEC.
  table[op::v_cmpx_u16] = table[op::v_cmp_u16];
  table[op::v_cmpx_u32] = table[op::v_cmp_u32];
  table[op::v_cmpx_u64] = table[op::v_cmp_u64];
  table[op::v_cmpx_i16] = table[op::v_cmp_i16];
  table[op::v_cmpx_i32] = table[op::v_cmp_i32];
  table[op::v_cmpx_i64] = table[op::v_cmp_i64];
  table[op::v_cmpx_f16] = table[op::v_cmp_f16];
  table[op::v_cmpx_f32] = table[op::v_cmp_f32];
  table[op::v_cmpx_f64] = table[op::v_cmp_f64];
  table[op::v_cmpx_class_f32] = table[op::v_cmp_class_f32];
  table[op::v_cmpx_class_f64] = table[op::v_cmp_class_f64];
  // Source 1 is EXEC.
  table[op::s_and_saveexec_b64] = [](IROp& o) {
    // Both sources are read before the first result is set, because EXEC is source and result.
    // EXEC 0b1100 with mask 0b0101 saves 0b1100 and leaves 0b0100.
    const uint64_t lanes = o.U64(1), mask = o.U64(0);
    o.Set(lanes, 0);
    o.Set(lanes & mask, 1);
  };
  table[op::s_or_saveexec_b64] = [](IROp& o) {
    // The same numbers leave 0b1101 here, so lanes that were off can come back.
    const uint64_t lanes = o.U64(1), mask = o.U64(0);
    o.Set(lanes, 0);
    o.Set(lanes | mask, 1);
  };
}
