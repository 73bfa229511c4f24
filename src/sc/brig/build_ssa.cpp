#include <algorithm>

#include "sc/analysis/dominators.h"
#include "sc/brig/passes.h"
#include "sc/core/compiler.h"

namespace {

// A register that may be written at several places. While SSA form is built its operands know it.
struct Variable : SCOpndPhaseData {
  Variable(Arena* arena, const SCOperand* operand)
      : kind(operand->kind), num(operand->num), size(operand->size), writers(arena), readers(arena) {}

  const SCRegType kind;
  const int32_t num;
  const uint16_t size;
  Vector<SCBlock*> writers;
  Vector<SCBlock*> readers;    // those that read it before they write it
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
      : arena_(&cfg->compiler->passArena), byKind_(arena_), all_(arena_), linked_(arena_) {
    for (SCBlock* block : cfg->blocks) {
      for (const SCInst* inst : block->insts) {
        for (const SCInst::src_desc& src : inst->Srcs()) NoteRead(Find(src.operand), block);
        for (SCOperand* dst : inst->Dsts()) NoteWrite(Find(dst), block);
      }
    }
  }

  // In the order in which they were found.
  const Vector<Variable*>& all() const { return all_; }

  void Link(SCOperand* operand, Variable* variable) {
    operand->phaseData = variable;
    linked_.push_back(operand);
  }
  void Unlink() {
    for (SCOperand* operand : linked_) operand->phaseData = nullptr;
  }

 private:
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

  static bool EndsWith(Vector<SCBlock*>& blocks, const SCBlock* block) {
    return !blocks.empty() && blocks.back() == block;
  }
  static void NoteRead(Variable* variable, SCBlock* block) {
    if (variable && !EndsWith(variable->writers, block) && !EndsWith(variable->readers, block))
      variable->readers.push_back(block);
  }
  static void NoteWrite(Variable* variable, SCBlock* block) {
    if (variable && !EndsWith(variable->writers, block)) variable->writers.push_back(block);
  }

  Arena* arena_;
  Vector<Vector<Variable*>*> byKind_;  // and by number
  Vector<Variable*> all_;
  Vector<SCOperand*> linked_;
};

// ---- phis ----

// Puts phis where definitions meet and somebody still reads the variable. Definitions meet where the
// dominance of one of them ends. Lists of these places could grow with the square of the program, so they are
// looked up for each variable: from the deepest definition on, the tree below is searched for edges to blocks
// that lie no deeper. The search keeps to where the variable is live, and enters no block twice.
class PhiPlacer {
 public:
  PhiPlacer(SCCFG* cfg, VariableTable& variables)
      : compiler_(cfg->compiler),
        dominators_(cfg, false),
        variables_(variables),
        notes_(compiler_->passArena.NewArray<Notes>(cfg->NumBlockIds())),
        open_(&compiler_->passArena, 64),
        stack_(&compiler_->passArena, 64) {
    for (const SCBlock* block : cfg->blocks) notes_[block->id].depth = dominators_.DomDepth(block);
  }

  void Place(Variable* variable) {
    if (variable->writers.empty() || HasOneDefinition(*variable)) return;
    ++round_;
    for (SCBlock* block : variable->writers) Open(block);
    FindLive(*variable);
    while (!open_.empty()) {
      std::pop_heap(open_.begin(), open_.end());
      Search(open_.pop_back(), variable);
    }
  }

 private:
  struct Notes {
    uint32_t depth;
    // The last round in which the block ...
    uint32_t defines;
    uint32_t live;  // at its start
    uint32_t searched;
    uint32_t merges;
  };
  struct Def {
    uint32_t depth;
    SCBlock* block;
    bool operator<(const Def& other) const { return depth < other.depth; }
  };

  // That reaches all readers by itself.
  bool HasOneDefinition(const Variable& variable) const {
    const SCBlock* writer = variable.writers[0];
    for (const SCBlock* reader : variable.readers)
      if (variable.writers.size() > 1 || reader == writer || !dominators_.DominatesFast(writer, reader))
        return false;
    return true;
  }

  bool Is(const SCBlock* block, uint32_t Notes::*note) const { return notes_[block->id].*note == round_; }
  // True the first time in a round.
  bool Note(const SCBlock* block, uint32_t Notes::*note) {
    return std::exchange(notes_[block->id].*note, round_) != round_;
  }

  void Open(SCBlock* block) {
    if (!Note(block, &Notes::defines)) return;
    open_.push_back({notes_[block->id].depth, block});
    std::push_heap(open_.begin(), open_.end());
  }

  void FindLive(const Variable& variable) {
    for (SCBlock* reader : variable.readers)
      if (Note(reader, &Notes::live)) stack_.push_back(reader);
    while (!stack_.empty())
      for (SCBlock* pred : stack_.pop_back()->preds)
        if (!Is(pred, &Notes::defines) && Note(pred, &Notes::live)) stack_.push_back(pred);
  }

  void Search(const Def& def, Variable* variable) {
    if (Note(def.block, &Notes::searched)) stack_.push_back(def.block);
    while (!stack_.empty()) {
      SCBlock* block = stack_.pop_back();
      for (SCBlock* succ : block->succs)
        if (Is(succ, &Notes::live) && notes_[succ->id].depth <= def.depth && Note(succ, &Notes::merges))
          Merge(succ, variable);
      for (SCBlock* child = block->dom.firstChild; child; child = child->dom.next)
        if (Is(child, &Notes::live) && Note(child, &Notes::searched)) stack_.push_back(child);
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
  const SCDomInquirer dominators_;
  VariableTable& variables_;
  Notes* notes_;  // by block
  uint32_t round_ = 0;
  Vector<Def> open_;  // a heap, the deepest first
  Vector<SCBlock*> stack_;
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
  VariableTable variables(cfg);
  PhiPlacer placer(cfg, variables);
  for (Variable* variable : variables.all()) placer.Place(variable);
  Renamer renamer(cfg, variables);
  for (const FuncRegion* func : cfg->functions) {
    renamer.Run(func->header);
    // No way leads to the end of a function that runs forever.
    if (func->exit->preds.empty()) renamer.Run(func->exit);
  }
  variables.Unlink();
}
