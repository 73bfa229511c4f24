// Places phis on the dominance frontiers of a register's definitions, where the register is live, and then
// walks the dominator tree with the definition of each register that holds there. Callees are analysed before
// their callers, as a call reads and writes what its callee does. Nothing recurses, for programs nest deeply.
#include "ilc/ssa/build_ssa.h"

#include "ilc/ir/dominators.h"
#include "sc/core/live_set.h"
#include "sc/core/walk_dominated.h"

namespace ilc {
namespace {

class SsaBuilder {
 public:
  explicit SsaBuilder(CFG* cfg)
      : cfg_(cfg),
        arena_(&cfg->compiler->passArena),
        universe_(cfg->registers.NumSerials()),
        blocks_(arena_, cfg->numBlocks),
        registers_(arena_, universe_),
        current_(arena_, universe_),
        initial_(arena_, universe_),
        phiRegisters_(arena_),
        undo_(arena_, 64) {}

  void Run() {
    GiveCallsTheirSuccessor();
    sc::Vector<Block*> postOrder(arena_, cfg_->numBlocks);
    FindDominators(cfg_, &postOrder);
    MakeRoutines(postOrder);
    for (Routine* routine : order_) {
      CollectFacts(routine);
      SolveLiveness(routine);
      if (routine->subroutine) ExtendCallers(routine);
    }
    FindFrontiers();
    PlacePhis();
    for (Routine* routine : order_) Rename(routine->entry);
    RemoveUselessPhis(cfg_);
    cfg_->inSsa = true;
  }

 private:
  struct Routine {
    Routine(sc::Arena* arena) : blocks(arena), results(arena) {}
    Block* entry = nullptr;
    Subroutine* subroutine = nullptr;  // null: the program itself
    sc::Vector<Block*> blocks;         // in post order
    sc::LiveSet* writes = nullptr;
    sc::Vector<IRInst*> results;  // by serial: what holds at the exit
    uint32_t openCallees = 0;
  };
  struct BlockFacts {
    BlockFacts(sc::Arena* arena, uint32_t universe, Routine* routine)
        : reads(arena, universe),
          writes(arena, universe),
          liveIn(arena, universe),
          frontier(arena),
          routine(routine) {}
    sc::LiveSet reads;  // before the block writes them
    sc::LiveSet writes;
    sc::LiveSet liveIn;
    sc::Vector<Block*> frontier;
    Routine* routine;
  };
  struct Undo {
    uint32_t serial;
    IRInst* before;
  };

  BlockFacts& Facts(const Block* block) { return *blocks_[block->id]; }
  bool IsReachable(const Block* block) { return blocks_.Get(block->id) != nullptr; }

  // The state of a memory: each write changes the one before.
  static bool IsMemory(const VRegInfo* reg) { return reg->kind() == RegKind::ExportSlot; }
  static bool ReadsItsDestination(const IRInst* inst) {
    if (!inst->writesRegister || inst->op() == IrPhi || inst->op() == IrCalleeDef) return false;
    return IsMemory(inst->dest()) || FindFirstUnwrittenChannel(inst->mask) >= 0;
  }

  // ---- calls ----

  // What a callee leaves is defined at the start of the block behind the call, which no other path may reach.
  void GiveCallsTheirSuccessor() {
    for (Subroutine* subroutine : cfg_->subroutines) {
      for (Block* call : subroutine->callers) {
        if (call->successors.empty() || call->successors[0]->predecessors.size() == 1) continue;
        Block* behind = cfg_->NewBlock();
        cfg_->InsertAfter(call, behind);
        cfg_->SplitEdge(call, call->successors[0], behind);
      }
    }
  }

  void MakeRoutines(const sc::Vector<Block*>& postOrder) {
    sc::Vector<Routine*> bySubroutine(arena_, cfg_->subroutines.size());
    for (Subroutine* subroutine : cfg_->subroutines) {
      auto* routine = arena_->New<Routine>(arena_);
      routine->entry = subroutine->entry;
      routine->subroutine = subroutine;
      bySubroutine.push_back(routine);
    }
    auto* program = arena_->New<Routine>(arena_);
    program->entry = cfg_->entry;

    // A tree's blocks come before its root.
    Routine* routine = program;
    for (uint32_t i = postOrder.size(); i-- > 0;) {
      Block* block = postOrder.begin()[i];
      if (block == cfg_->entry) routine = program;
      if (block->IsSubrEntry()) routine = bySubroutine[block->subroutine->index];
      block->routine = routine->entry;
      blocks_[block->id] = arena_->New<BlockFacts>(arena_, universe_, routine);
    }
    for (Block* block : postOrder) Facts(block).routine->blocks.push_back(block);

    // Callees first.
    for (const Subroutine* callee : cfg_->subroutines)
      for (const Block* call : callee->callers)
        if (IsReachable(call)) ++Facts(call).routine->openCallees;
    for (Routine* each : bySubroutine)
      if (each->openCallees == 0) order_.push_back(each);
    for (uint32_t i = 0; i < order_.size(); ++i)
      for (const Block* call : order_[i]->subroutine->callers)
        if (IsReachable(call) && --Facts(call).routine->openCallees == 0 && Facts(call).routine != program)
          order_.push_back(Facts(call).routine);
    if (order_.size() != cfg_->subroutines.size())
      cfg_->compiler->Fail(sc::SCERR_BAD_PROGRAM, "a subroutine calls itself");
    order_.push_back(program);
  }

  // ---- what is read and written ----

  void CollectFacts(Routine* routine) {
    routine->writes = arena_->New<sc::LiveSet>(arena_, universe_);
    for (Block* block : routine->blocks) {
      BlockFacts& facts = Facts(block);
      const auto reads = [&](VRegInfo* reg) {
        registers_[reg->serial] = reg;
        if (!facts.writes.Has(reg->serial)) facts.reads.Add(reg->serial);
      };
      for (const IRInst* inst : block->insts) {
        for (int i = 1; i <= inst->NumInputs(); ++i)
          if (VRegInfo* reg = inst->In(i).reg()) reads(reg);
        if (!inst->dest()) continue;
        if (ReadsItsDestination(inst)) reads(inst->dest());
        registers_[inst->dest()->serial] = inst->dest();
        facts.writes.Add(inst->dest()->serial);
      }
      routine->writes->operator|=(facts.writes);
    }
  }

  void SolveLiveness(Routine* routine) {
    for (Block* block : routine->blocks) Facts(block).liveIn |= Facts(block).reads;
    // Callers may need all that it changed.
    if (routine->subroutine && IsReachable(routine->subroutine->exit))
      Facts(routine->subroutine->exit).liveIn |= *routine->writes;
    for (bool grew = true; grew;) {
      grew = false;
      for (Block* block : routine->blocks)
        for (const Block* successor : block->successors)
          grew |= Facts(successor).liveIn.AddDifferenceTo(Facts(block).liveIn, Facts(block).writes);
    }
  }

  // The calls of a routine read what is live at its entry, and what it writes is written behind them.
  void ExtendCallers(Routine* callee) {
    for (Block* call : callee->subroutine->callers) {
      if (!IsReachable(call)) continue;
      Facts(call).reads |= Facts(callee->entry).liveIn;
      if (call->successors.empty()) continue;
      callee->writes->ForEach([&](uint32_t serial) {
        IRInst* def = NewIRInst(IrCalleeDef, cfg_);
        def->SetDest(registers_[serial]);
        call->successors[0]->Insert(def);
      });
    }
  }

  // ---- phis ----

  void FindFrontiers() {
    for (Routine* routine : order_) {
      for (Block* block : routine->blocks) {
        if (block->predecessors.size() < 2) continue;
        for (Block* runner : block->predecessors) {
          if (!IsReachable(runner)) continue;
          for (; runner && runner != block->dom.parent; runner = runner->dom.parent) {
            sc::Vector<Block*>& frontier = Facts(runner).frontier;
            if (!frontier.empty() && frontier.back() == block) break;  // and so have all above it
            frontier.push_back(block);
          }
        }
      }
    }
  }

  void PlacePhis() {
    sc::Vector<sc::Vector<Block*>*> writers(arena_, universe_);
    writers.Assign(universe_, nullptr);
    for (Routine* routine : order_)
      for (Block* block : routine->blocks)
        Facts(block).writes.ForEach([&](uint32_t serial) {
          if (!writers[serial]) writers[serial] = arena_->New<sc::Vector<Block*>>(arena_);
          writers[serial]->push_back(block);
        });
    sc::Vector<uint32_t> placed(arena_,
                                cfg_->numBlocks);  // the last register whose phi the block got, plus one
    for (uint32_t serial = 0; serial < universe_; ++serial) {
      for (uint32_t i = 0; writers[serial] && i < writers[serial]->size(); ++i) {
        for (Block* block : Facts((*writers[serial])[i]).frontier) {
          if (placed[block->id] == serial + 1 || !Facts(block).liveIn.Has(serial)) continue;
          placed[block->id] = serial + 1;
          NewPhi(block, serial, block->predecessors.size());
          writers[serial]->push_back(block);
        }
      }
    }
    for (Routine* routine : order_)
      if (routine->subroutine && IsReachable(routine->entry))
        Facts(routine->entry).liveIn.ForEach([&](uint32_t serial) {
          NewPhi(routine->entry, serial, routine->subroutine->callers.size());
        });
  }

  void NewPhi(Block* block, uint32_t serial, uint32_t inputs) {
    IRInst* phi = NewIRInst(IrPhi, cfg_);
    for (uint32_t i = 0; i < inputs; ++i) phi->AddInput();
    phi->SetDest(registers_[serial]);
    phiRegisters_[phi->id] = registers_[serial];
    block->Insert(phi);
  }

  // ---- renaming ----

  IRInst* ValueOf(VRegInfo* reg) {
    if (IRInst* value = current_[reg->serial]) return value;
    // Nobody wrote it on this path: its first value holds since the program began.
    IRInst*& first = initial_[reg->serial];
    if (!first) {
      first = GenerateInitializationCode(reg, cfg_);
      first->NameResult();
    }
    return first;
  }

  void Rename(Block* root) {
    if (!IsReachable(root)) return;
    const auto enter = [&](Block* block) {
      const uint32_t before = undo_.size();
      RenameBlock(block);
      return before;
    };
    // A block's definitions end with it.
    sc::WalkDominated(root, arena_, enter, [&](uint32_t before) {
      while (undo_.size() > before) {
        const Undo undo = undo_.pop_back();
        current_[undo.serial] = undo.before;
      }
    });
  }

  void RenameBlock(Block* block) {
    for (IRInst* inst : block->insts) {
      for (int i = 1; i <= inst->NumInputs(); ++i)
        if (VRegInfo* reg = inst->In(i).reg()) inst->SetParm(i, ValueOf(reg));
      VRegInfo* dest = inst->dest();
      if (!dest) continue;
      if (inst->op() == IrCalleeDef) {
        const Subroutine* callee = block->predecessors[0]->subroutine;
        inst->SetParm(1, Facts(callee->entry).routine->results[dest->serial]);
      } else if (ReadsItsDestination(inst)) {
        IRInst* before = ValueOf(dest);
        if (!IsMemory(dest))
          inst->SetPWInput(before);
        else if (!Reads(inst, before))
          inst->AddResource(before);
      }
      undo_.push_back({dest->serial, current_[dest->serial]});
      current_[dest->serial] = inst;
      inst->NameResult();
    }
    for (Block* successor : block->successors) FillPhis(successor, successor->WhichPredecessor(block) + 1);
    if (block->IsCall()) {
      const Subroutine* callee = block->subroutine;
      FillPhis(callee->entry, callee->callers.Find(block) + 1);
    }
    if (block->Is(BlockKind::SubrExit)) {
      Routine* routine = Facts(block).routine;
      routine->writes->ForEach(
          [&](uint32_t serial) { routine->results[serial] = ValueOf(registers_[serial]); });
    }
  }

  static bool Reads(const IRInst* inst, const IRInst* value) {
    for (int i = 1; i <= inst->NumInputs(); ++i)
      if (inst->GetParm(i) == value) return true;
    return false;
  }

  void FillPhis(Block* block, int edge) {
    for (IRInst* phi = block->insts.First(); phi && phi->op() == IrPhi; phi = phi->Next())
      phi->SetParm(edge, ValueOf(phiRegisters_[phi->id]));
  }

  CFG* cfg_;
  sc::Arena* arena_;
  uint32_t universe_;
  sc::Vector<BlockFacts*> blocks_;      // by block id; null: unreachable
  sc::Vector<Routine*> order_{arena_};  // callees first, the program last
  sc::Vector<VRegInfo*> registers_;     // by serial
  sc::Vector<IRInst*> current_;         // by serial: the definition that holds here
  sc::Vector<IRInst*> initial_;         // by serial: the value before any
  sc::Vector<VRegInfo*> phiRegisters_;  // by instruction id
  sc::Vector<Undo> undo_;
};

// What its inputs have in common. Paths that nobody takes bring nothing.
IRInst* OnlyValue(const IRInst* phi) {
  IRInst* value = nullptr;
  for (int i = 1; i <= phi->NumInputs(); ++i) {
    IRInst* input = phi->GetParm(i);
    if (!input) continue;
    if (!IsStraightSwizzle(phi->In(i).swizzle)) return nullptr;
    if (input == phi || input == value) continue;
    if (value) return nullptr;
    value = input;
  }
  return value;
}

}  // namespace

void RemoveUselessPhis(CFG* cfg) {
  sc::Vector<IRInst*> work(&cfg->compiler->passArena, 64);
  for (Block* block : cfg->blocks)
    for (IRInst* phi = block->insts.First(); phi && phi->op() == IrPhi; phi = phi->Next())
      work.push_back(phi);
  while (!work.empty()) {
    IRInst* phi = work.pop_back();
    IRInst* value = phi->IsAlive() ? OnlyValue(phi) : nullptr;
    // What a subroutine reads from outside goes through its entry's phis.
    if (!value || (phi->block->IsSubrEntry() && !value->IsLoadConst())) continue;
    for (const Operand* use = phi->readers().first(); use; use = use->NextReader())
      if (use->reader()->op() == IrPhi && use->reader() != phi) work.push_back(use->reader());
    phi->ReplaceUses(value);
    phi->Kill();
  }
}

void BuildSSA(CFG* cfg) { SsaBuilder(cfg).Run(); }

}  // namespace ilc
