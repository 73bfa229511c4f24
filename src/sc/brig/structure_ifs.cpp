// Finds where the sides of each if meet, and copies what they share before that.
#include <algorithm>

#include "sc/brig/structure_analyzer.h"
#include "sc/core/compiler.h"

namespace sc {

// ---- sections ----

// The blocks between two blocks, each behind its successors. Loops inside are represented by their headers,
// and breaks are left out. False when a path leads past the end.
bool StructureAnalyzer::BuildPostOrderInRegion(const Section& section, Vector<SCBlock*>* order) const {
  struct Place {
    SCBlock* block;
    SCBlock* behind;  // where its paths begin
    uint32_t left;    // successors to look at
  };
  Vector<Place> path(arena_, 16);
  const auto enter = [&](SCBlock* block) {
    SCBlock* behind = block == section.entry || block == section.end ? block : SkipLoop(block);
    path.push_back({block, behind, block == section.end ? 0 : behind->NumSuccs()});
    return block == section.end || !(block->IsLoopFooter() || block->IsFuncExit());
  };
  cfg_->NewVisit();
  section.entry->Visit();
  enter(section.entry);
  while (!path.empty()) {
    Place& place = path.back();
    if (place.left == 0) {
      order->push_back(path.pop_back().block);
      continue;
    }
    const int edge = static_cast<int>(--place.left);
    SCBlock* succ = place.behind->GetSuccessor(edge);
    if (edge != GetBreakSuccessor(place.behind) && succ->VisitOnce() && !enter(succ)) return false;
  }
  return true;
}

bool StructureAnalyzer::BuildReversePostOrderInRegion(const Section& section) {
  order_.clear();
  if (!BuildPostOrderInRegion(section, &order_)) return false;
  std::reverse(order_.begin(), order_.end());
  ++region_;
  for (uint32_t i = 0; i < order_.size(); ++i) {
    DataOf(order_[i])->region = region_;
    DataOf(order_[i])->number = i;
  }
  return true;
}

int StructureAnalyzer::PlaceInRegion(const SCBlock* block) const {
  const auto* data = block->Data<StructAnalData>();
  return data->region == region_ ? static_cast<int>(data->number) : -1;
}

bool StructureAnalyzer::NormalizeIFs(LoopInfo* root) {
  Vector<LoopInfo*> open(arena_, 16);
  open.push_back(root);
  while (!open.empty()) {
    const LoopInfo* loop = open.pop_back();
    if (GoesTooFar({loop->header, loop->end, 0})) return false;
    sections_.push_back({loop->header, loop->end, 0});
    while (!sections_.empty())
      if (!NormalizeIFInRegion(sections_.pop_back())) return false;
    for (LoopInfo* child = loop->firstChild; child; child = child->next) open.push_back(child);
  }
  return true;
}

// Takes the ifs one after the other. What lies inside them becomes sections of its own.
bool StructureAnalyzer::NormalizeIFInRegion(const Section& section) {
  if (section.depth > kMostMasks || !BuildReversePostOrderInRegion(section)) return false;
  for (uint32_t i = 0; i < order_.size(); ++i) {
    SCBlock* block = order_[i];
    if (!block->IsFork()) continue;
    if (GetBreakSuccessor(block) >= 0) {
      CreateIfWithBreakRegion(block);
      continue;
    }
    const int join = RestructureIf(block, section.depth);
    if (join < 0) return false;
    i = static_cast<uint32_t>(join);
  }
  return true;
}

void StructureAnalyzer::CreateIfWithBreakRegion(SCBlock* block) {
  const int edge = GetBreakSuccessor(block);
  SCBlock* leave = block->GetSuccessor(edge);
  SCBlock* stay = NewBlockOnEdge(block, block->GetSuccessor(1 - edge), LoopOf(block));
  auto* region = compiler_->irArena.New<IfWithBreak>(block, stay);
  for (SCBlock* part : {block, leave, stay}) part->region = region;
}

// ---- one if ----

void StructureAnalyzer::SetBlockPathColor(SCBlock* block, BlockPathColor color) {
  DataOf(block)->coloredFor = currentIf_;
  DataOf(block)->color = color;
}

BlockPathColor StructureAnalyzer::GetBlockPathColor(const SCBlock* block) const {
  const auto* data = block->Data<StructAnalData>();
  return data->coloredFor == currentIf_ ? data->color : PATH_NONE;
}

void StructureAnalyzer::AddBlockPathColor(SCBlock* block, BlockPathColor color) {
  SetBlockPathColor(block, static_cast<BlockPathColor>(GetBlockPathColor(block) | color));
}

// Loops are colored at their headers.
BlockPathColor StructureAnalyzer::GetEffectivePredPathColor(const SCBlock* pred) const {
  return GetBlockPathColor(pred->IsPostLoopFooter() ? pred->region->header : pred);
}

// Follows both sides until they meet for good. False when they don't.
bool StructureAnalyzer::ColorSides(SCBlock* block, Sides* sides, Vector<SCBlock*>* shared) {
  ++currentIf_;
  SetBlockPathColor(block->GetSuccessor(0), PATH_0);
  SetBlockPathColor(block->GetSuccessor(1), PATH_1);
  const int first = PlaceInRegion(block->GetSuccessor(0));
  int join = PlaceInRegion(block->GetSuccessor(1));
  if (first < 0 || join < first) return false;
  for (int i = first; i < join; ++i) {
    SCBlock* part = order_[static_cast<uint32_t>(i)];
    const BlockPathColor color = GetBlockPathColor(part);
    const SCBlock* behind = SkipLoop(part);
    if (color == PATH_BOTH) {
      shared->push_back(part);
      sides->sharesBarrier |= behind != part ? LoopOf(part)->HasBarrier() : StartsWithBarrier(part);
    }
    const int leaves = GetBreakSuccessor(behind);
    sides->hasBreak |= leaves >= 0;
    for (int edge = 0; SCBlock* succ = behind->GetSuccessor(edge); ++edge) {
      if (edge == leaves) continue;
      if (PlaceInRegion(succ) <= i) return false;
      AddBlockPathColor(succ, color);
      join = std::max(join, PlaceInRegion(succ));
    }
  }
  sides->join = static_cast<uint32_t>(join);
  return true;
}

// The block through which a side comes to the join.
SCBlock* StructureAnalyzer::GetLastOfSide(SCBlock* join, BlockPathColor side) {
  Vector<SCBlock*> lasts(arena_);
  for (SCBlock* pred : join->preds)
    if (GetEffectivePredPathColor(pred) == side) lasts.push_back(pred);
  if (lasts.size() < 2) return lasts.empty() ? nullptr : lasts[0];
  return Gather(lasts, join, LoopOf(join));
}

// Lets each side come to the join through one block, and gives the if a join that ends no other region.
bool StructureAnalyzer::NormalizeIfEnd(SCBlock** join, SCBlock** last0, SCBlock** last1) {
  *last0 = GetLastOfSide(*join, PATH_0);
  *last1 = GetLastOfSide(*join, PATH_1);
  if (!*last0 || !*last1) return false;
  if (!(*join)->region) return true;
  Vector<SCBlock*> lasts(arena_);
  lasts.push_back(*last0);
  lasts.push_back(*last1);
  *join = Gather(lasts, *join, LoopOf(*join));
  return true;
}

// Returns the number of the block in which the sides meet, or -1.
int StructureAnalyzer::RestructureIf(SCBlock* block, uint32_t depth) {
  Sides sides = {};
  Vector<SCBlock*> shared(arena_);
  if (!ColorSides(block, &sides, &shared) || sides.sharesBarrier) return -1;
  for (SCBlock* part : shared) {
    if (copies_ < 0) return -1;
    CloneAndRecolorPath(part);
  }

  SCBlock* join = order_[sides.join];
  if (join->IsLoopHeader()) return -1;
  SCBlock* last0;
  SCBlock* last1;
  if (!NormalizeIfEnd(&join, &last0, &last1)) return -1;
  Arena& arena = compiler_->irArena;
  CFRegion* region = nullptr;
  if (sides.hasBreak)
    region = arena.New<IfWithBreak>(block, join);
  else
    region = arena.New<IfThenElse>(block, join);
  block->region = region;
  join->region = region;

  if (last0 != block->GetSuccessor(0)) sections_.push_back({block->GetSuccessor(0), last0, depth + 1});
  if (last1 != block->GetSuccessor(1)) sections_.push_back({block->GetSuccessor(1), last1, depth + 1});
  return static_cast<int>(sides.join);
}

// ---- copies ----

// Looks at all ifs of a loop before the first copy is made: copies take far more time than this. True when
// ifs nest too deeply, or copies would be too many, loops inside counted with their headers alone. What isn't
// plain is left to the analysis itself.
bool StructureAnalyzer::GoesTooFar(const Section& whole) {
  constexpr uint32_t kMostLooks = 20;  // at each block, on average
  int64_t looks = int64_t{kMostLooks} * cfg_->NumBlockIds();
  int64_t left = copies_;
  int64_t largest = 0;  // the last copy may be larger than what is left
  Vector<SCBlock*> shared(arena_);
  Vector<Section> open(arena_, 16);
  open.push_back(whole);
  while (!open.empty()) {
    const Section section = open.pop_back();
    if (!BuildReversePostOrderInRegion(section)) return false;
    // A side of one block is no section for the analysis.
    if (section.depth > kMostMasks && order_.size() > 2) return true;
    looks -= order_.size();
    if (looks < 0) return false;
    for (uint32_t i = 0; i < order_.size(); ++i) {
      SCBlock* block = order_[i];
      if (!block->IsFork() || GetBreakSuccessor(block) >= 0) continue;
      Sides sides = {};
      shared.clear();
      if (!ColorSides(block, &sides, &shared)) return false;
      for (const SCBlock* part : shared) {
        const int64_t size = part->insts.TraverseAllToCount();
        left -= size;
        largest = std::max(largest, size);
      }
      if (left + largest < 0) return true;
      SCBlock* join = order_[sides.join];
      for (SCBlock* side : block->succs)
        if (side != join) open.push_back({side, join, section.depth + 1});
      i = sides.join;
    }
  }
  return false;
}

// The copy serves side 0, the block itself side 1.
void StructureAnalyzer::CloneAndRecolorPath(SCBlock* block) {
  Vector<SCBlock*> preds(arena_);
  for (SCBlock* pred : block->preds)
    if (GetEffectivePredPathColor(pred) == PATH_0) preds.push_back(pred);

  SCBlock* copy = block->IsLoopHeader() ? CloneLoop(LoopOf(block)) : CloneSingle(block);
  for (SCBlock* pred : preds) MoveEdge(pred, block, copy);
  if (copy->IsLoopHeader()) PutBackEdgeLast(LoopOf(copy));
  SetBlockPathColor(copy, PATH_0);
  SetBlockPathColor(block, PATH_1);
}

SCBlock* StructureAnalyzer::CloneBlock(const SCBlock* block, LoopInfo* loop) {
  SCBlock* copy = NewBlock(loop, block);
  for (const SCInst* inst : block->insts) {
    SCInst* clone = inst->CloneBeforeSSA(&compiler_->instArena, compiler_);
    clone->location = inst->location;
    copy->Append(clone);
    if (cfg_->IsInRootSet(inst)) cfg_->AddToRootSet(clone);
    --copies_;
  }
  if (block->calledFunc) AddCallEdge(copy, block->calledFunc, -1);
  return copy;
}

// Each break gets its own edge to the loop's exit.
SCBlock* StructureAnalyzer::CloneSingle(SCBlock* block) {
  SCBlock* copy = CloneBlock(block, LoopOf(block));
  const int leaves = GetBreakSuccessor(block);
  for (int edge = 0; SCBlock* succ = block->GetSuccessor(edge); ++edge) {
    AddEdge(copy, succ);
    if (edge != leaves) continue;
    SCBlock* leave = CloneBlock(succ, LoopOf(succ));
    MoveEdge(copy, succ, leave);
    AddEdge(leave, succ->GetSuccessor(0));
  }
  return copy;
}

SCBlock* StructureAnalyzer::CloneLoop(LoopInfo* original) {
  Vector<SCBlock*> blocks(arena_, 16);
  const auto clone = [&](SCBlock* block, LoopInfo* loop) {
    DataOf(block)->duplicate = CloneBlock(block, loop);
    blocks.push_back(block);
  };
  for (uint32_t i = 0, count = original->blocks.size(); i < count; ++i) {
    const int edge = GetBreakSuccessor(original->blocks[i]);
    if (edge >= 0) clone(original->blocks[i]->GetSuccessor(edge), original->parent);
  }
  clone(original->exit, original->parent);

  struct Pair {
    LoopInfo* original;
    LoopInfo* parent;  // of the copy
  };
  Vector<Pair> open(arena_);
  Vector<Pair> made(arena_);
  open.push_back({original, original->parent});
  while (!open.empty()) {
    const Pair next = open.pop_back();
    auto* copy = arena_->New<LoopInfo>(arena_, nullptr);
    next.parent->InsertChildLoop(copy);
    for (SCBlock* block : next.original->blocks) clone(block, copy);
    made.push_back({next.original, copy});
    for (LoopInfo* child = next.original->firstChild; child; child = child->next)
      open.push_back({child, copy});
  }
  CloneEdges(blocks);
  for (const auto& [from, copy] : made) {
    copy->header = DataOf(from->header)->duplicate;
    copy->end = DataOf(from->end)->duplicate;
    copy->exit = DataOf(from->exit)->duplicate;
    copy->depth = from->depth;
    copy->selector = from->selector;
    PutBackEdgeLast(copy);
    BuildWhileLoopRegion(copy);
  }
  SCBlock* header = DataOf(original->header)->duplicate;
  for (SCBlock* block : blocks) DataOf(block)->duplicate = nullptr;
  return header;
}

// Between the copies of blocks, and from them to what wasn't copied.
void StructureAnalyzer::CloneEdges(const Vector<SCBlock*>& blocks) {
  for (const SCBlock* block : blocks) {
    SCBlock* copy = block->Data<StructAnalData>()->duplicate;
    for (SCBlock* succ : block->succs) {
      AddEdge(copy, succ);
      if (SCBlock* duplicate = DataOf(succ)->duplicate) MoveEdge(copy, succ, duplicate);
    }
  }
}

}  // namespace sc
