// Gives every value one definition: finds who writes and reads each register, places phis, renames.
#include <algorithm>

#include "sc/analysis/dominators.h"
#include "sc/brig/passes.h"
#include "sc/core/compiler.h"
#include "sc/core/scc_walker.h"
#include "sc/core/walk_dominated.h"

namespace sc {

namespace {

// A register that may be written at several places. While SSA form is built its operands know it.
struct Symbol : SCOpndPhaseData {
  Symbol(Arena* arena, const SCOperand* operand)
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

Symbol* SymbolOf(const SCOperand* operand) { return operand ? operand->Data<Symbol>() : nullptr; }

// ---- who reads and writes what ----

class SymbolTable {
 public:
  explicit SymbolTable(SCCFG* cfg) : arena_(&cfg->compiler->passArena), byKind_(arena_), all_(arena_) {
    for (SCBlock* block : cfg->blocks) {
      for (const SCInst* inst : block->insts) {
        for (const SCInst::src_desc& src : inst->Srcs()) AddUse(FindOrCreate(src.operand), block);
        for (SCOperand* dst : inst->Dsts()) AddDef(FindOrCreate(dst), block);
      }
    }
  }

  // In the order in which they were found.
  const Vector<Symbol*>& all() const { return all_; }

 private:
  // Equal kinds and numbers are one register, even where its operands are several.
  Symbol* FindOrCreate(SCOperand* operand) {
    if (!operand || operand->IsConstant() || operand->kind == SCREG_UNKNOWN) return nullptr;
    if (Symbol* known = SymbolOf(operand)) return known;
    Vector<Symbol*>*& numbers = byKind_[operand->kind];
    if (!numbers) numbers = arena_->New<Vector<Symbol*>>(arena_, 16);
    Symbol*& symbol = (*numbers)[operand->num];
    if (!symbol) all_.push_back(symbol = arena_->New<Symbol>(arena_, operand));
    operand->phaseData = symbol;
    return symbol;
  }

  static bool EndsWith(Vector<SCBlock*>& blocks, const SCBlock* block) {
    return !blocks.empty() && blocks.back() == block;
  }
  static void AddUse(Symbol* symbol, SCBlock* block) {
    if (symbol && !EndsWith(symbol->writers, block) && !EndsWith(symbol->readers, block))
      symbol->readers.push_back(block);
  }
  static void AddDef(Symbol* symbol, SCBlock* block) {
    if (symbol && !EndsWith(symbol->writers, block)) symbol->writers.push_back(block);
  }

  Arena* arena_;
  Vector<Vector<Symbol*>*> byKind_;  // and by number
  Vector<Symbol*> all_;
};

// ---- phis ----

// Numbers blocks so that no path leads to a higher number; those of a loop have the same.
class PathOrder final : public SccWalker<SCBlock> {
 public:
  explicit PathOrder(SCCFG* cfg) : SccWalker(cfg->compiler), cfg_(cfg) { Run(); }
  uint32_t Of(const SCBlock* block) const { return ComponentOf(block); }

 private:
  void SearchAll() override {
    for (SCBlock* block : cfg_->blocks) Search(block);
  }
  uint32_t NumEdges(const SCBlock* block) const override { return block->NumSuccs(); }
  SCBlock* TargetOf(const SCBlock* block, uint32_t edge) const override { return block->succs[edge]; }
  void ProcessComponent() override {}

  SCCFG* cfg_;
};

// Puts phis where definitions meet and somebody still reads the symbol. Definitions meet where the
// dominance of one of them ends. Lists of these places could grow with the square of the program, so they are
// looked up for each symbol: from the deepest definition on, the tree below is searched for edges to blocks
// that lie no deeper. The search keeps to where the symbol is live, and enters no block twice. Above all
// definitions nobody asks whether it's live: with an edge that passes them, it would be up to the entry.
//
// Where the earlier edges are known, a vector register is live only where some lane has a value in it that
// this lane still reads. On other edges the phis get a gap, which JoinPhis fills.
class PhiPlacer {
 public:
  PhiPlacer(SCCFG* cfg, const EarlierFlow& earlier, SCOperand* gap)
      : compiler_(cfg->compiler),
        earlier_(earlier),
        gap_(gap),
        dominators_(cfg, false),
        notes_(compiler_->passArena.NewArray<Notes>(cfg->NumBlockIds())),
        links_(compiler_->passArena.NewArray<Links>(cfg->NumBlockIds())),
        neighbours_(&compiler_->passArena, 4 * cfg->NumBlockIds()),
        open_(&compiler_->passArena, 64),
        stack_(&compiler_->passArena, 64) {
    const PathOrder pathOrder(cfg);
    for (SCBlock* block : cfg->blocks) {
      notes_[block->id].depth = dominators_.DepthOf(block);
      notes_[block->id].order = pathOrder.Of(block);
      Links& links = links_[block->id];
      links.block = block;
      links.preds = neighbours_.size();
      for (const SCBlock* pred : block->preds) neighbours_.push_back(pred->id);
      links.succs = neighbours_.size();
      for (const SCBlock* succ : block->succs) neighbours_.push_back(succ->id);
      links.children = neighbours_.size();
      for (const SCBlock* child = block->dom.firstChild; child; child = child->dom.next)
        neighbours_.push_back(child->id);
      links.end = neighbours_.size();
    }
  }

  void InsertPhis(Symbol* symbol) {
    if (symbol->writers.empty() || HasOneDefinition(*symbol)) return;
    ++iteration_;
    for (const SCBlock* block : symbol->writers) Open(block->id);
    knowsLanes_ = earlier_.numBlocks > 0 && symbol->kind == SCREG_VTEMP;
    isOlder_ = false;
    if (!knowsLanes_) {
      FindLive(*symbol, &Notes::live);
    } else {
      FindEarlierLive(*symbol);
      FindLive(*symbol, &Notes::wanted);
      FindBrought(*symbol);
    }
    while (!open_.empty()) {
      std::pop_heap(open_.begin(), open_.end());
      Search(open_.pop_back(), symbol);
    }
  }

 private:
  struct Notes {
    uint32_t depth;
    uint32_t order;  // on paths
    // The last iteration in which the block ...
    uint32_t defines;
    uint32_t live;    // at its start
    uint32_t wanted;  // by a reader behind it, which may get it from elsewhere
    uint32_t earlierLive;
    uint32_t searched;
    uint32_t merges;
  };
  // Where a block's neighbours begin in their list. Each symbol has its own walk, and the blocks themselves
  // lie too far apart for that.
  struct Links {
    SCBlock* block;
    uint32_t preds;
    uint32_t succs;
    uint32_t children;
    uint32_t end;
  };
  struct Def {
    uint32_t depth;
    uint32_t block;
    bool operator<(const Def& other) const { return depth < other.depth; }
  };

  // Whether the only definition reaches all readers by itself.
  bool HasOneDefinition(const Symbol& symbol) const {
    const SCBlock* writer = symbol.writers[0];
    for (const SCBlock* reader : symbol.readers)
      if (symbol.writers.size() > 1 || reader == writer || !dominators_.Dominates(writer, reader))
        return false;
    return true;
  }

  bool Is(uint32_t block, uint32_t Notes::*note) const { return notes_[block].*note == iteration_; }
  // True the first time in an iteration.
  bool Note(uint32_t block, uint32_t Notes::*note) {
    return std::exchange(notes_[block].*note, iteration_) != iteration_;
  }

  void Open(uint32_t block) {
    if (!Note(block, &Notes::defines)) return;
    open_.push_back({notes_[block].depth, block});
    std::push_heap(open_.begin(), open_.end());
  }

  // By the earlier edges. Readers in copies of blocks stand in the older blocks, too.
  void FindEarlierLive(const Symbol& symbol) {
    const auto add = [&](const SCBlock* block) {
      if (Note(block->id, &Notes::earlierLive)) stack_.push_back(block->id);
    };
    for (const SCBlock* writer : symbol.writers) isOlder_ |= writer->id < earlier_.numBlocks;
    for (const SCBlock* reader : symbol.readers)
      if (reader->id < earlier_.numBlocks) add(reader);
    while (!stack_.empty())
      for (const SCBlock* pred : *earlier_.preds[stack_.pop_back()])
        if (!Is(pred->id, &Notes::defines)) add(pred);
  }

  bool MayBeWanted(uint32_t block) const {
    const SCBlock* next = isOlder_ ? earlier_.next[block] : nullptr;
    return !next || Is(next->id, &Notes::earlierLive);
  }

  // Follows the definitions to where somebody wants the symbol.
  void FindBrought(const Symbol& symbol) {
    for (const SCBlock* writer : symbol.writers) stack_.push_back(writer->id);
    while (!stack_.empty()) {
      const Links& links = links_[stack_.pop_back()];
      for (uint32_t i = links.succs; i < links.children; ++i)
        if (const uint32_t succ = neighbours_[i]; Is(succ, &Notes::wanted) && Note(succ, &Notes::live))
          stack_.push_back(succ);
    }
  }

  void FindLive(const Symbol& symbol, uint32_t Notes::*note) {
    uint32_t highest = 0;
    for (const SCBlock* writer : symbol.writers) highest = std::max(highest, notes_[writer->id].order);
    const auto add = [&](uint32_t block) {
      if (notes_[block].order <= highest && MayBeWanted(block) && Note(block, note)) stack_.push_back(block);
    };
    for (const SCBlock* reader : symbol.readers) add(reader->id);
    while (!stack_.empty()) {
      const Links& links = links_[stack_.pop_back()];
      for (uint32_t i = links.preds; i < links.succs; ++i)
        if (const uint32_t pred = neighbours_[i]; !Is(pred, &Notes::defines)) add(pred);
    }
  }

  void Search(const Def& def, Symbol* symbol) {
    if (Note(def.block, &Notes::searched)) stack_.push_back(def.block);
    while (!stack_.empty()) {
      const Links& links = links_[stack_.pop_back()];
      for (uint32_t i = links.succs; i < links.children; ++i)
        if (const uint32_t succ = neighbours_[i];
            Is(succ, &Notes::live) && notes_[succ].depth <= def.depth && Note(succ, &Notes::merges))
          InsertPhiNode(succ, symbol);
      for (uint32_t i = links.children; i < links.end; ++i)
        if (const uint32_t child = neighbours_[i]; Is(child, &Notes::live) && Note(child, &Notes::searched))
          stack_.push_back(child);
    }
  }

  void InsertPhiNode(uint32_t block, Symbol* symbol) {
    SCInst* phi = MakeSCInst(compiler_, op::phi);
    phi->SetDstRegWithSize(0, symbol->kind, symbol->num, symbol->size);
    phi->Dst()->phaseData = symbol;
    links_[block].block->Insert(phi);
    if (knowsLanes_) LeaveOut(phi);
    Open(block);
  }

  // Marks the inputs that no lane needs. The renaming gives the others their values.
  void LeaveOut(SCInst* phi) {
    const Vector<SCBlock*>& preds = phi->block->preds;
    for (uint32_t i = 0; i < preds.size(); ++i)
      if (!Is(preds[i]->id, &Notes::live) && !Is(preds[i]->id, &Notes::defines)) phi->SetSrcOperand(i, gap_);
  }

  CompilerBase* compiler_;
  const EarlierFlow& earlier_;
  SCOperand* gap_;
  // Of the symbol in question: whether the earlier edges tell which lanes need it, and whether it was there
  // before the structure analysis.
  bool knowsLanes_ = false;
  bool isOlder_ = false;
  const BlockDominators dominators_;
  Notes* notes_;  // by block
  Links* links_;  // by block
  Vector<uint32_t> neighbours_;
  uint32_t iteration_ = 0;
  Vector<Def> open_;  // a heap, the deepest first
  Vector<uint32_t> stack_;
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
  explicit Renamer(SCCFG* cfg) : compiler_(cfg->compiler), edges_(cfg), hidden_(&compiler_->passArena, 64) {}

  // Renames the blocks that the root dominates.
  void Rename(SCBlock* root) {
    root_ = root;
    WalkDominated(
        root, &compiler_->passArena, [this](SCBlock* block) { return Enter(block); },
        [this](uint32_t before) { RestoreValues(before); });
  }

 private:
  struct Hidden {  // a value that another one took the place of
    Symbol* symbol;
    SCOperand* value;
  };

  // Gives how many values were hidden before the block.
  uint32_t Enter(SCBlock* block) {
    const uint32_t before = hidden_.size();
    for (SCInst* inst : block->insts) {
      if (!inst->IsPhi()) RenameSources(inst);
      for (uint32_t i = 0; i < inst->NumDsts(); ++i) Define(inst, i);
    }
    for (uint32_t i = 0; i < block->NumSuccs(); ++i) {
      SCInst* phi = block->succs[i]->insts.First();
      const uint32_t place = phi && phi->IsPhi() ? edges_.Of(block, i) : 0;
      for (; phi && phi->IsPhi(); phi = phi->Next())
        if (place >= phi->NumSrcs() || !phi->GetSrcOperand(place))
          phi->SetSrcOperand(place, ValueOf(SymbolOf(phi->Dst())));
    }
    return before;
  }

  void RestoreValues(uint32_t before) {
    while (hidden_.size() > before) {
      const Hidden hidden = hidden_.pop_back();
      hidden.symbol->value = hidden.value;
    }
  }

  void RenameSources(SCInst* inst) {
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      const SCOperand* operand = inst->GetSrcOperand(i);
      if (operand && !operand->IsConstant() && SymbolOf(operand))
        inst->ReplaceSrcOperand(i, ValueOf(SymbolOf(operand)));
    }
  }

  void Define(SCInst* inst, uint32_t i) {
    const SCOperand* operand = inst->GetDstOperand(i);
    Symbol* symbol = SymbolOf(operand);
    if (!symbol) return;
    hidden_.push_back({symbol, symbol->value});
    symbol->value = MakeResult(inst, i, *symbol, operand->size);
    symbol->value->phaseData = symbol;
  }

  // Registers that aren't temporary keep their number.
  int32_t NextNumber(const Symbol& symbol) {
    return IsTempReg(symbol.kind) ? compiler_->NewTemp(symbol.kind) : symbol.num;
  }

  SCOperand* MakeResult(SCInst* inst, uint32_t i, const Symbol& symbol, uint16_t size) {
    inst->SetDstRegWithSize(i, symbol.kind, NextNumber(symbol), size);
    return inst->GetDstOperand(i);
  }

  void CreateFakeInitAtEntry(Symbol* symbol) {
    // An input would hold registers from the start, before any can be spilled. What the program never wrote
    // needn't be kept at all.
    const bool isProgramsOwn = symbol->kind == SCREG_VTEMP || symbol->kind == SCREG_BOOL;
    SCInst* init = MakeSCInst(compiler_, isProgramsOwn ? op::undefined : op::init_opnd);
    symbol->undefined = MakeResult(init, 0, *symbol, symbol->size);
    symbol->undefinedRoot = root_;
    root_->Insert(init);
  }

  SCOperand* ValueOf(Symbol* symbol) {
    if (symbol->value) return symbol->value;
    if (symbol->undefinedRoot != root_) CreateFakeInitAtEntry(symbol);
    return symbol->undefined;
  }

  CompilerBase* compiler_;
  EdgePlaces edges_;
  SCBlock* root_ = nullptr;
  Vector<Hidden> hidden_;
};

// All operands that are still in use stand in some instruction.
void ForgetSymbols(SCCFG* cfg) {
  for (const SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts) {
      for (const SCInst::src_desc& src : inst->Srcs())
        if (src.operand) src.operand->phaseData = nullptr;
      for (SCOperand* dst : inst->Dsts())
        if (dst) dst->phaseData = nullptr;
    }
}

}  // namespace

void BuildSSA(SCCFG* cfg, const EarlierFlow& earlier) {
  FindDominators(cfg);
  SymbolTable symbols(cfg);
  SCInst* nothing = MakeSCInst(cfg->compiler, op::undefined);
  nothing->SetDstRegWithSize(0, SCREG_VTEMP, 0, 4);
  PhiPlacer placer(cfg, earlier, nothing->Dst());
  for (Symbol* symbol : symbols.all()) placer.InsertPhis(symbol);
  Renamer renamer(cfg);
  for (const FuncRegion* func : cfg->functions) {
    renamer.Rename(func->header);
    // No path leads to the end of a function that runs forever.
    if (func->exit->preds.empty()) renamer.Rename(func->exit);
  }
  ForgetSymbols(cfg);
  if (earlier.numBlocks == 0) return;
  JoinPhis(cfg, nothing->Dst());
  ForgetSymbols(cfg);
}

}  // namespace sc
