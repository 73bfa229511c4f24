#include <algorithm>

#include "sc/analysis/dominators.h"
#include "sc/brig/passes.h"
#include "sc/core/compiler.h"

namespace {

// A register that may be written at several places. While SSA form is built its operands know it.
struct Variable : SCOpndPhaseData {
  Variable(Arena* arena, const SCOperand* operand)
      : kind(operand->kind), num(operand->num), size(operand->size), defs(arena) {}

  const SCRegType kind;
  const int32_t num;
  const uint16_t size;
  Vector<SCBlock*> defs;       // the blocks that write it
  bool merges = false;         // different definitions may reach a reader
  SCOperand* value = nullptr;  // in force where the renaming stands
  // What those read who come before any definition, and the root below which it holds.
  SCOperand* undefined = nullptr;
  const SCBlock* undefinedRoot = nullptr;
};

Variable* VariableOf(const SCOperand* operand) { return operand ? operand->Data<Variable>() : nullptr; }

// ---- who reads and writes what ----

class VariableTable {
 public:
  explicit VariableTable(SCCFG* cfg)
      : arena_(&cfg->compiler->passArena), byKind_(arena_), all_(arena_), linked_(arena_), reads_(arena_) {
    for (SCBlock* block : cfg->blocks) {
      for (const SCInst* inst : block->insts) {
        for (const SCInst::src_desc& src : inst->Srcs()) NoteRead(Find(src.operand), block);
        for (SCOperand* dst : inst->Dsts()) NoteWrite(Find(dst), block);
      }
    }
  }

  // In the order in which they were found.
  const Vector<Variable*>& all() const { return all_; }

  void FindMerges(const SCDomInquirer& dominators) {
    for (const Read& read : reads_) {
      const Vector<SCBlock*>& defs = read.variable->defs;
      if (defs.empty() || read.variable->merges) continue;
      const bool hasOneDef = defs.size() == 1 && defs[0] != read.block;
      read.variable->merges = !hasOneDef || !dominators.DominatesFast(defs[0], read.block);
    }
  }

  void Link(SCOperand* operand, Variable* variable) {
    operand->phaseData = variable;
    linked_.push_back(operand);
  }
  void Unlink() {
    for (SCOperand* operand : linked_) operand->phaseData = nullptr;
  }

 private:
  // In a block that didn't write the variable before.
  struct Read {
    Variable* variable;
    SCBlock* block;
  };

  // Equal kinds and numbers are one register, even where its operands are several.
  Variable* Find(SCOperand* operand) {
    if (!operand || operand->IsConstant() || operand->kind == SCREG_UNKNOWN) return nullptr;
    if (Variable* known = VariableOf(operand)) return known;
    Vector<Variable*>*& numbers = byKind_[static_cast<uint32_t>(operand->kind)];
    if (!numbers) numbers = arena_->New<Vector<Variable*>>(arena_, 16);
    Variable*& variable = (*numbers)[static_cast<uint32_t>(operand->num)];
    if (!variable) all_.push_back(variable = arena_->New<Variable>(arena_, operand));
    Link(operand, variable);
    return variable;
  }

  static bool WasWrittenIn(const SCBlock* block, Variable* variable) {
    return !variable->defs.empty() && variable->defs.back() == block;
  }
  void NoteRead(Variable* variable, SCBlock* block) {
    if (variable && !WasWrittenIn(block, variable)) reads_.push_back({variable, block});
  }
  void NoteWrite(Variable* variable, SCBlock* block) {
    if (variable && !WasWrittenIn(block, variable)) variable->defs.push_back(block);
  }

  Arena* arena_;
  Vector<Vector<Variable*>*> byKind_;  // and by number
  Vector<Variable*> all_;
  Vector<SCOperand*> linked_;
  Vector<Read> reads_;
};

// ---- phis ----

// Puts phis where definitions meet. Those are the blocks where the dominance of a definition ends, and where
// that of the phis ends. Lists of them could grow with the square of the program, so they are looked up for
// each variable: from the deepest definition on, the tree below is searched for edges to blocks that lie no
// deeper. No block is searched twice for a variable.
class PhiPlacer {
 public:
  PhiPlacer(SCCFG* cfg, const SCDomInquirer& dominators, VariableTable& variables)
      : compiler_(cfg->compiler),
        dominators_(dominators),
        variables_(variables),
        marks_(compiler_->passArena.NewArray<Marks>(cfg->NumBlockIds())),
        open_(&compiler_->passArena, 64),
        below_(&compiler_->passArena, 64) {}

  void Place(Variable* variable) {
    ++round_;
    for (SCBlock* block : variable->defs) Open(block);
    while (!open_.empty()) {
      std::pop_heap(open_.begin(), open_.end());
      Search(open_.pop_back(), variable);
    }
  }

 private:
  struct Marks {  // the last round in which the block was ...
    uint32_t opened;
    uint32_t searched;
    uint32_t merged;
  };
  struct Def {
    uint32_t depth;
    SCBlock* block;
    bool operator<(const Def& other) const { return depth < other.depth; }
  };

  // True the first time in a round.
  bool Mark(const SCBlock* block, uint32_t Marks::*mark) {
    return std::exchange(marks_[block->id].*mark, round_) != round_;
  }

  void Open(SCBlock* block) {
    if (!Mark(block, &Marks::opened)) return;
    open_.push_back({dominators_.DomDepth(block), block});
    std::push_heap(open_.begin(), open_.end());
  }

  void Search(const Def& def, Variable* variable) {
    if (Mark(def.block, &Marks::searched)) below_.push_back(def.block);
    while (!below_.empty()) {
      SCBlock* block = below_.pop_back();
      for (SCBlock* succ : block->succs)
        if (dominators_.DomDepth(succ) <= def.depth && Mark(succ, &Marks::merged)) Merge(succ, variable);
      for (SCBlock* child = block->dom.firstChild; child; child = child->dom.next)
        if (Mark(child, &Marks::searched)) below_.push_back(child);
    }
  }

  void Merge(SCBlock* block, Variable* variable) {
    SCInst* phi = MakeSCInst(compiler_, op::phi);
    phi->SetDstRegWithSize(0, variable->kind, variable->num, variable->size);
    variables_.Link(phi->Dst(), variable);
    block->Insert(phi);
    Open(block);
  }

  CompilerBase* compiler_;
  const SCDomInquirer& dominators_;
  VariableTable& variables_;
  Marks* marks_;  // by block
  uint32_t round_ = 0;
  Vector<Def> open_;  // a heap, the deepest first
  Vector<SCBlock*> below_;
};

// ---- names ----

// Where a block's edges arrive among the predecessors of their ends.
class EdgePlaces {
 public:
  explicit EdgePlaces(SCCFG* cfg)
      : first_(cfg->compiler->passArena.NewArray<uint32_t>(cfg->NumBlockIds())),
        places_(&cfg->compiler->passArena) {
    uint32_t edges = 0;
    for (const SCBlock* block : cfg->blocks) {
      first_[block->id] = edges;
      edges += block->NumSuccs();
    }
    places_.Reserve(edges);
    for (const SCBlock* block : cfg->blocks)
      for (uint32_t i = 0; i < block->NumPreds(); ++i) {
        const SCBlock* pred = block->preds[i];
        places_[first_[pred->id] + static_cast<uint32_t>(pred->WhichSuccessor(block))] = i;
      }
  }
  uint32_t Of(const SCBlock* from, uint32_t succ) { return places_[first_[from->id] + succ]; }

 private:
  uint32_t* first_;
  Vector<uint32_t> places_;
};

// Gives every definition an operand of its own, and hands it to those whom it reaches.
class Renamer {
 public:
  Renamer(SCCFG* cfg, VariableTable& variables)
      : compiler_(cfg->compiler),
        variables_(variables),
        edges_(cfg),
        hidden_(&compiler_->passArena, 64),
        path_(&compiler_->passArena, 64) {}

  // Renames the blocks that the root dominates.
  void Run(SCBlock* root) {
    root_ = root;
    Enter(root);
    while (!path_.empty()) {
      Place& place = path_.back();
      if (SCBlock* child = place.nextChild) {
        place.nextChild = child->dom.next;
        Enter(child);
      } else {
        RestoreValues(path_.pop_back().hidden);
      }
    }
  }

 private:
  struct Hidden {  // a value that another one took the place of
    Variable* variable;
    SCOperand* value;
  };
  struct Place {
    SCBlock* nextChild;
    uint32_t hidden;  // values that were hidden before the block
  };

  void Enter(SCBlock* block) {
    path_.push_back({block->dom.firstChild, hidden_.size()});
    for (SCInst* inst : block->insts) {
      if (!inst->IsPhi()) RenameSources(inst);
      for (uint32_t i = 0; i < inst->NumDsts(); ++i) Define(inst, i);
    }
    for (uint32_t i = 0; i < block->NumSuccs(); ++i) {
      SCInst* phi = block->succs[i]->insts.First();
      for (; phi && phi->IsPhi(); phi = phi->Next())
        phi->SetSrcOperand(edges_.Of(block, i), ValueOf(VariableOf(phi->Dst())));
    }
  }

  void RestoreValues(uint32_t before) {
    while (hidden_.size() > before) {
      const Hidden hidden = hidden_.pop_back();
      hidden.variable->value = hidden.value;
    }
  }

  void RenameSources(SCInst* inst) {
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      const SCOperand* operand = inst->GetSrcOperand(i);
      if (operand && !operand->IsConstant() && VariableOf(operand))
        inst->ReplaceSrcOperand(i, ValueOf(VariableOf(operand)));
    }
  }

  void Define(SCInst* inst, uint32_t i) {
    const SCOperand* operand = inst->GetDstOperand(i);
    Variable* variable = VariableOf(operand);
    if (!variable) return;
    hidden_.push_back({variable, variable->value});
    variable->value = MakeResult(inst, i, *variable, operand->size);
    variables_.Link(variable->value, variable);
  }

  // Registers that aren't temporary keep their number.
  SCOperand* MakeResult(SCInst* inst, uint32_t i, const Variable& variable, uint16_t size) {
    const int32_t num = IsTempReg(variable.kind) ? compiler_->NewTemp(variable.kind) : variable.num;
    inst->SetDstRegWithSize(i, variable.kind, num, size);
    return inst->GetDstOperand(i);
  }

  SCOperand* ValueOf(Variable* variable) {
    if (variable->value) return variable->value;
    if (variable->undefinedRoot != root_) {
      SCInst* init = MakeSCInst(compiler_, op::init_opnd);
      variable->undefined = MakeResult(init, 0, *variable, variable->size);
      variable->undefinedRoot = root_;
      root_->Insert(init);
    }
    return variable->undefined;
  }

  CompilerBase* compiler_;
  VariableTable& variables_;
  EdgePlaces edges_;
  SCBlock* root_ = nullptr;
  Vector<Hidden> hidden_;
  Vector<Place> path_;  // from the root to the block whose children are being renamed
};

}  // namespace

void SCBuildSSA(SCCFG* cfg) {
  SCDominator(cfg).CalcDom();
  const SCDomInquirer dominators(cfg, false);
  VariableTable variables(cfg);
  variables.FindMerges(dominators);
  PhiPlacer placer(cfg, dominators, variables);
  for (Variable* variable : variables.all())
    if (variable->merges) placer.Place(variable);
  Renamer renamer(cfg, variables);
  for (const FuncRegion* func : cfg->functions) {
    renamer.Run(func->header);
    // No way leads to the end of a function that runs forever.
    if (func->exit->preds.empty()) renamer.Run(func->exit);
  }
  variables.Unlink();
}
