// Finds where the sides of each if meet, and copies what they share before that.
#include <algorithm>
#include <utility>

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
    sections_.push_back({loop->header, loop->end, 0});
    while (!sections_.empty())
      if (!NormalizeIFInRegion(sections_.pop_back())) return false;
    for (LoopInfo* child = loop->firstChild; child; child = child->next) open.push_back(child);
  }
  return true;
}

// Takes the ifs one after the other. What lies inside them becomes sections of its own.
bool StructureAnalyzer::NormalizeIFInRegion(const Section& section) {
  isTooDeep_ = section.depth > kMostMasks;
  if (isTooDeep_ || !BuildReversePostOrderInRegion(section)) return false;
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

uint32_t StructureAnalyzer::GetPart(const SCBlock* pred) const {
  if (pred->IsPostLoopFooter()) pred = pred->region->header;
  const BlockPathColor color = GetBlockPathColor(pred);
  return color == PATH_BOTH ? DataOf(pred)->part : color - PATH_0;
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
    SCBlock* part = order_[i];
    const BlockPathColor color = GetBlockPathColor(part);
    const SCBlock* behind = SkipLoop(part);
    if (color == PATH_BOTH) shared->push_back(part);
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
SCBlock* StructureAnalyzer::GetLastOfSide(SCBlock* join, uint32_t side) {
  Vector<SCBlock*> lasts(arena_);
  for (SCBlock* pred : join->preds)
    if (GetPart(pred) == side) lasts.push_back(pred);
  if (lasts.size() < 2) return lasts.empty() ? nullptr : lasts[0];
  return Gather(lasts, join, LoopOf(join));
}

// Lets each side come to the join through one block, and gives the if a join that ends no other region.
bool StructureAnalyzer::NormalizeIfEnd(SCBlock** join, SCBlock** last0, SCBlock** last1) {
  *last0 = GetLastOfSide(*join, 0);
  *last1 = GetLastOfSide(*join, 1);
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
  if (!ColorSides(block, &sides, &shared)) return -1;
  SCBlock* join = order_[sides.join];
  if (join->IsLoopHeader()) return -1;
  const bool isCut = mostIfs_ > 0 && CutDeepIfs(block, sides.join, &shared);
  if (isCut || !AreWorthCopying(shared)) {
    LineUp(LoopOf(block), shared, join);
    sections_.push_back({block, join, depth});
    return static_cast<int>(sides.join);
  }
  for (SCBlock* part : shared) CloneAndRecolorPath(part);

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

// ---- what both sides of an if lead to ----

// Lets the sides meet before they come to anything that they share. Each part of that, which begins where
// paths out of several others come together, gets an if of its own. Lanes have noted the part that they are
// going to, and come by these ifs in the order of the parts:
//
//   if (a && b) X; else Y;  ->  if (a && b) { X; n = 1; } else n = 0; if (n == 0) Y;
//
// A part may only lead to later ones, and each path into one has a block that leads nowhere else.
void StructureAnalyzer::LineUp(LoopInfo* loop, const Vector<SCBlock*>& shared, SCBlock* join) {
  Vector<SCBlock*> parts(arena_);
  const auto place = [&](SCBlock* block) {
    uint32_t part = GetPart(block->GetPredecessor(0));
    bool isStart = DataOf(block)->startsPartOf == currentIf_;
    for (uint32_t i = 1; i < block->NumPreds() && !block->IsLoopHeader(); ++i)
      isStart |= GetPart(block->preds[i]) != part;
    if (isStart) {
      part = 2 + parts.size();
      parts.push_back(block);
    }
    DataOf(block)->part = part;
  };
  for (SCBlock* block : shared) place(block);
  place(join);

  // Behind the sides and behind each part but the last.
  Vector<SCBlock*> meetings(arena_);
  for (uint32_t i = 0; i + 1 < parts.size(); ++i) meetings.push_back(NewBlock(loop, parts[i]));
  meetings.push_back(join);

  const int32_t selector = compiler_->NewTemp(SCREG_VTEMP);
  SCOperand* selected = nullptr;
  Vector<SCBlock*> preds(arena_);
  for (uint32_t i = 0; i < parts.size(); ++i) {
    preds.Assign(parts[i]->preds);
    for (SCBlock* pred : preds) {
      const uint32_t from = GetPart(pred);
      SCBlock* meeting = meetings[from < 2 ? 0 : from - 1];
      if (meeting == join) continue;  // nothing is left to be chosen
      SCBlock* leave = NewBlockOnEdge(pred, parts[i], loop);
      DataOf(leave)->next = DataOf(parts[i])->next;
      selected = Select(selector, leave, i, pred->location);
      MoveEdge(leave, parts[i], meeting);
    }
  }
  for (uint32_t i = 0; i + 1 < parts.size(); ++i) {
    SCBlock* test = NewBlock(loop, parts[i]);
    AddEdge(meetings[i], test);
    AddEdge(test, parts[i]);  // the first side, as it takes an instruction to come to the other one
    Branch(test, selected, SCCMP_NE, i, meetings[i + 1], parts[i]->location);
    NewBlockOnEdge(test, meetings[i + 1], loop);
  }
}

// ---- ifs that lie too deep in each other ----

// Where all paths from each block come together.
void StructureAnalyzer::FindMeetings(uint32_t first, uint32_t join) {
  for (uint32_t i = join; i-- > first;) {
    const SCBlock* block = SkipLoop(order_[i]);
    const int leaves = GetBreakSuccessor(block);
    uint32_t meeting = 0;
    for (int edge = 0; const SCBlock* succ = block->GetSuccessor(edge); ++edge) {
      if (edge == leaves) continue;
      auto other = static_cast<uint32_t>(PlaceInRegion(succ));
      if (meeting == 0) meeting = other;
      while (meeting != other) {
        if (meeting > other) std::swap(meeting, other);
        meeting = DataOf(order_[meeting])->meeting;
      }
    }
    DataOf(order_[i])->meeting = meeting;
  }
}

// Finds the ifs with too many others around them. Those inside are counted anew.
bool StructureAnalyzer::MarkCuts(uint32_t first, uint32_t join) {
  for (uint32_t i = first; i <= join; ++i) DataOf(order_[i])->ifs = UINT32_MAX;
  bool found = false;
  for (uint32_t i = first; i < join; ++i) {
    StructAnalData* data = DataOf(order_[i]);
    if (data->ifs == UINT32_MAX) data->ifs = 0;  // a side begins
    const SCBlock* block = SkipLoop(order_[i]);
    const int leaves = GetBreakSuccessor(block);
    const bool isIf = block->IsFork() && leaves < 0;
    if (isIf && data->ifs >= mostIfs_) {
      DataOf(FindStart(order_[i]))->startsPartOf = currentIf_;
      data->ifs = 0;
      found = true;
    }
    const auto note = [&](SCBlock* next, uint32_t ifs) {
      DataOf(next)->ifs = std::min(DataOf(next)->ifs, ifs);
    };
    for (int edge = 0; SCBlock* succ = block->GetSuccessor(edge); ++edge)
      if (edge != leaves) note(succ, data->ifs + isIf);
    note(order_[data->meeting], data->ifs);
  }
  return found;
}

// What an if tests is computed by the lanes that come to it.
SCBlock* StructureAnalyzer::FindStart(SCBlock* block) const {
  while (block->NumPreds() == 1) {
    SCBlock* pred = block->GetPredecessor(0);
    if (pred->NumSuccs() > 1 || PlaceInRegion(pred) < 0) break;
    block = pred;
  }
  return block;
}

// Lets lanes leave all the ifs around such an if before they come to it: with all that it leads to, it
// becomes a part that both sides share.
bool StructureAnalyzer::CutDeepIfs(const SCBlock* block, uint32_t join, Vector<SCBlock*>* shared) {
  const auto first = static_cast<uint32_t>(PlaceInRegion(block->GetSuccessor(0)));
  if (first == join) return false;
  FindMeetings(first, join);
  if (!MarkCuts(first, join)) return false;
  shared->clear();
  for (uint32_t i = first; i < join; ++i) {
    SCBlock* part = order_[i];
    if (DataOf(part)->startsPartOf == currentIf_) SetBlockPathColor(part, PATH_BOTH);
    if (GetBlockPathColor(part) != PATH_BOTH) continue;
    shared->push_back(part);
    const SCBlock* behind = SkipLoop(part);
    const int leaves = GetBreakSuccessor(behind);
    for (int edge = 0; SCBlock* succ = behind->GetSuccessor(edge); ++edge)
      if (edge != leaves) SetBlockPathColor(succ, PATH_BOTH);
  }
  return true;
}

// A copy is run by the lanes of each side, one after the other. So they would miss what those of the other
// side write there into group memory.
bool StructureAnalyzer::AreWorthCopying(const Vector<SCBlock*>& shared) {
  constexpr uint32_t kMostInstructions = 64;
  constexpr uint32_t kFork = 16;  // what an if among them counts for, as its sides may need copies, too
  uint32_t count = 0;
  for (const SCBlock* block : shared) {
    if (block->IsLoopHeader() || block->calledFunc || GetBreakSuccessor(block) >= 0) return false;
    if (block->IsFork()) count += kFork;
    for (const SCInst* inst : block->insts)
      if (++count > kMostInstructions || inst->AccessDataShare() || inst->Is(op::fence, op::s_barrier))
        return false;
  }
  return true;
}

// The copy serves side 0, the block itself side 1.
void StructureAnalyzer::CloneAndRecolorPath(SCBlock* block) {
  Vector<SCBlock*> preds(arena_);
  for (SCBlock* pred : block->preds)
    if (GetPart(pred) == 0) preds.push_back(pred);

  SCBlock* copy = NewBlock(LoopOf(block), block);
  DataOf(copy)->next = DataOf(block)->next;
  for (const SCInst* inst : block->insts) {
    SCInst* clone = inst->CloneBeforeSSA(&compiler_->instArena, compiler_);
    clone->location = inst->location;
    copy->Append(clone);
    if (cfg_->IsInRootSet(inst)) cfg_->AddToRootSet(clone);
  }
  for (SCBlock* succ : block->succs) AddEdge(copy, succ);
  for (SCBlock* pred : preds) MoveEdge(pred, block, copy);
  SetBlockPathColor(copy, PATH_0);
  SetBlockPathColor(block, PATH_1);
}

}  // namespace sc
