// Each read of a register waits for those who wrote its channels. So a vector that several instructions
// complete doesn't hold up who needs only a part of it, and they issue in whatever order suits.
#include "ilc/sched/graph.h"

#include <algorithm>
#include <utility>

namespace ilc {
namespace {

constexpr int32_t kQueueLatency = 5;  // of group memory

// Bit c stands for channel c: writing the first and third gives 1 | 4 = 5.
ChannelSet WrittenBy(const IRInst* inst) {
  ChannelSet channels = 0;
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] != kMasked) channels |= ChannelBit(c);
  return channels;
}

ChannelSet ReadThrough(SwizzleOrMaskInfo swizzle) {
  const RequiredChannels read = MarkReadChannels(swizzle);
  return static_cast<ChannelSet>(read[0] | read[1] << 1 | read[2] << 2 | read[3] << 3);
}

// Constants and undefined values have a register type here but make no reader wait for a register.
bool IsInRegister(const IRInst* inst) {
  return inst && RegTypeIsGpr(inst->destType) && !inst->IsLoadConst() && !inst->Is(Attr::Undefined);
}
// The previous value, whose unwritten channels a partial write keeps, is the last input.
bool IsPreviousValue(const IRInst* reader, int input) {
  return reader->HasPWInput() && input == reader->NumInputs();
}

bool TakesFromQueue(const IRInst* inst) {
  return inst->Is(Attr::Move) && inst->GetParm(1) && inst->GetParm(1)->Is(Attr::Lds);
}

// A memory, the address register, or what chooses a constant buffer.
bool IsState(const IRInst* def) {
  return def->destType != RegNone && def->destType != RegLDS_Q && !IsArrayElement(def) &&
         !RegTypeIsGpr(def->destType) && !RegTypeIsConst(def->destType);
}

// Calls visit(node, channels) for the instructions of its register on which a reader of the value waits.
template <class Visit>
void ForEachWriter(SchedNode* value, ChannelSet channels, Visit&& visit) {
  const PartialWriteGroup* group = value->pwGroup;
  if (!group) return visit(value, channels);
  // If A writes x, B writes y and a reader wants xyz, it visits A for x, B for y, and the first
  // member again for the inherited z. A read of no channels still visits the first member, so that
  // the order is kept.
  ChannelSet rest = channels;
  for (SchedNode* member : group->members) {
    // Members are listed by id while the graph is built. Those behind the value belong to later
    // values, so its readers don't wait for them. A part made by SplitOff shares its node's id and
    // is still found.
    if (!member || member->id > value->id) break;
    const ChannelSet own = WrittenBy(member->inst) & channels;
    rest &= ~own;
    if (own) visit(member, own);
  }
  // What they inherit is there with any of them.
  if (rest || !channels) visit(group->members[0], rest);
}

}  // namespace

DependenceGraph::DependenceGraph(CFG* cfg, sc::Arena* arena)
    : arena_(arena),
      nodes_(arena),
      inputDefNodes_(arena),
      byId_(arena),
      inputById_(arena),
      defined_(arena),
      states_(arena),
      stateReaders_(arena) {
  byId_.Assign(static_cast<uint32_t>(cfg->numInsts), nullptr);
  inputById_.Assign(static_cast<uint32_t>(cfg->numInsts), nullptr);
  defined_.Assign(static_cast<uint32_t>(cfg->numInsts), 0);
  // Reverse post-order comes to a previous value before the instruction that keeps it, so
  // DefinedBy finds its entry filled. An instruction defines what it writes and what it inherits.
  for (const Block* block : cfg->ReversePostOrder())
    for (const IRInst* inst : block->insts)
      defined_[inst->id] = WrittenBy(inst) | (inst->HasPWInput() ? DefinedBy(inst->GetPWInput()) : 0);
}

// Replaces the graph of the block before. It also changes instructions: AddNode drops previous
// values that aren't needed and gives joined partial writes one register. Once the final order
// stands, NameWriters must bring links and readers in line with it.
void DependenceGraph::Build(Block* block) {
  // Clears just the entries that the last block used, since the tables span the whole program.
  // This has to happen while the lists still hold those nodes.
  for (SchedNode* node : nodes_) byId_[node->inst->id] = nullptr;
  for (SchedNode* node : inputDefNodes_) inputById_[node->inst->id] = nullptr;
  nodes_.clear();
  inputDefNodes_.clear();
  states_.clear();
  stateReaders_.clear();
  lastAccess_ = lastTaker_ = lastRoot_ = earlyKill_ = nullptr;
  block_ = block;
  for (IRInst* inst : block->insts) {
    if (inst->op() == IrPhi || inst->Is(InstControl)) continue;
    // An instruction without a slot is a node only if it depends on another node. Otherwise its
    // readers treat it like a value from outside the block.
    bool isNode = SlotNeedOf(inst) != SlotNeed::None;
    for (int i = 1; i <= inst->NumInputs() && !isNode; ++i) isNode = NodeOf(inst->GetParm(i));
    if (isNode) AddNode(inst);
  }
}

// The access is set before any edge is added, because AddEdge uses it to redirect edges. Inputs
// are read before the instruction's own state is written, so it waits for the state as it was
// before.
void DependenceGraph::AddNode(IRInst* inst) {
  SchedNode* node = arena_->New<SchedNode>(inst, static_cast<int32_t>(nodes_.size()));
  nodes_.push_back(node);
  byId_[inst->id] = node;
  const IRInst* left = TakesFromQueue(inst) ? inst->GetParm(1) : AddressOf(inst);
  if (left) node->access = NodeOf(left);
  // Only takers that need a slot count.
  if (node->access && SlotNeedOf(inst) != SlotNeed::None) ++node->access->takers;
  // The last input is left out if it is a previous value; AddPartialWrite handles that one.
  for (int i = 1; i <= inst->NumInputs() - inst->HasPWInput(); ++i)
    if (inst->GetParm(i)) AddRead(node, i);
  // Nobody reads which pixels were given up, so that a group may do it for several reasons.
  const bool isKill = inst->Is(Attr::Kill);
  if (isKill) inst->SetPWInput(nullptr);
  if (inst->HasPWInput()) AddPartialWrite(node);
  if (IsState(inst) && !isKill) WriteState(StateOf(inst->destType, inst->destNumber), node);
  if (inst->op() == IrSetCFIndex)
    WriteState(StateOf(RegA, 0), node);  // on some chips it passes through there
  if (AddressOf(inst)) ReadState(StateOf(RegA, 0), node);
  AddQueueOrder(node);
  // Roots and exports form one chain, so an edge from the latest is enough to keep them all in
  // order. Two kills in a row have latency 0 and may issue together. Group memory has its order
  // from the queue instead.
  if (!node->access && !inst->Is(Attr::Lds) && (inst->Is(InstRoot) || inst->Is(InstExport))) {
    const int32_t latency = isKill && lastRoot_ && lastRoot_->inst->Is(Attr::Kill) ? 0 : 1;
    if (lastRoot_) AddEdge(lastRoot_, node, DepType::DepOrder, latency);
    lastRoot_ = node;
  }
  node->isGlobal = IsReadElsewhere(inst);
  BeginWithKills(node);
}

// Pixels that are given up by what is known at once fetch nothing.
void DependenceGraph::BeginWithKills(SchedNode* node) {
  constexpr int32_t kBehindFetch = 1 << 16, kFew = 4;
  const auto isFetch = [](const SchedNode* other) { return other->inst->Is(Attr::Texture); };
  // Comes before the depth is computed, so that this edge counts too.
  if (isFetch(node) && earlyKill_) AddEdge(earlyKill_, node, DepType::DepOrder, 1);
  // Depth is the longest way through the block, in latencies. Behind a kill's three chained
  // operations of latency 1, with depths 0, 1 and 2, it is 3, within the limit of 4, so later
  // fetches wait for that kill. A direct fetch input sets 65536, far beyond the limit, and edges
  // pass that on.
  for (const DepEdge* edge = node->preds; edge; edge = edge->nextPred)
    if (edge->src->id >= 0)
      node->depth =
          std::max(node->depth, isFetch(edge->src) ? kBehindFetch : edge->src->depth + edge->latency);
  if (node->inst->Is(Attr::Kill) && node->depth <= kFew) earlyKill_ = node;
}

// Phis and control instructions count as elsewhere even in this block: they are no nodes, so the
// value must last to the block's end.
bool DependenceGraph::IsReadElsewhere(const IRInst* inst) const {
  for (const Operand* use = inst->readers().first(); use; use = use->NextReader()) {
    const IRInst* reader = use->reader();
    if (reader->block != block_ || reader->op() == IrPhi || reader->Is(InstControl)) return true;
  }
  return false;
}

SchedNode* DependenceGraph::FindOrCreateInputDefNode(IRInst* inst) {
  // One node for each outside value, made at its first read. Its id of -1 tells the rest of the
  // graph that it has no place in this block's order and nobody needs to wait for it.
  SchedNode*& node = inputById_[inst->id];
  if (!node) {
    node = arena_->New<SchedNode>(inst, -1);
    node->isGlobal = IsReadElsewhere(inst);
    inputDefNodes_.push_back(node);
  }
  return node;
}

// What an access left must be taken soon. So all else that the taker waits for is there before the access.
void DependenceGraph::AddEdge(SchedNode* src, SchedNode* dst, DepType type, int32_t latency,
                              ChannelSet channels) {
  // Results leave the queue one after the other, whenever their accesses were.
  const auto areTogether = [](const SchedNode* a, const SchedNode* b) {
    return a && (a == b || (FillsQueue(a->inst) && FillsQueue(b->inst)));
  };
  // If T takes the result of access A and also reads V, the edge goes from V to A. Once A issues,
  // V no longer holds up T. Edges between takers of the same access, or of two accesses that fill
  // the queue, stay as they are: redirected, they would make the later access wait for the earlier
  // taker.
  if (dst->access && src != dst->access && !areTogether(src->access, dst->access)) dst = dst->access;
  DepEdge* edge = arena_->New<DepEdge>();
  *edge = {src, dst, type, channels, latency, src->succs, dst->preds};
  src->succs = dst->preds = edge;
  // Values from outside are there already and aren't waited for.
  dst->pendingPreds += src->id >= 0;
  if (type != DepType::DepFlow) return;
  // Counts flow edges for each channel, so a reader of two channels counts once in each.
  for (int c = 0; c < 4; ++c) src->usesLeft[c] += channels >> c & 1;
}

// ---- values ----

void DependenceGraph::AddRead(SchedNode* node, int input) {
  const Operand& operand = node->inst->In(input);
  const IRInst* def = operand.parm();
  SchedNode* value = NodeOf(def);
  // Channels that nobody defined are left out, so a wide swizzle doesn't wait for more than there
  // is.
  if (IsInRegister(def)) {
    if (!value) value = FindOrCreateInputDefNode(operand.parm());
    return AddChannelReads(value, node, ReadThrough(operand.swizzle) & DefinedBy(def), DepType::DepFlow);
  }
  if (value && node->access == value && FillsQueue(def))
    return AddEdge(value, node, DepType::DepFlow, kQueueLatency);
  // What takes no slot issues with what it stands for.
  if (value) AddEdge(value, node, DepType::DepFlow, SlotNeedOf(node->inst) != SlotNeed::None);
  // For a constant from a chosen buffer, or an array element, what can change is the index. So the
  // read is tied to the instruction that set the index.
  const bool isChosen = def->destType == Regkc && def->GetParm(1)->op() == IrSetCFIndex;
  if (isChosen || IsArrayElement(def)) def = def->GetParm(1);
  if (IsState(def)) ReadState(StateOf(def->destType, def->destNumber), node);
}

void DependenceGraph::AddChannelReads(SchedNode* value, SchedNode* node, ChannelSet channels, DepType type) {
  ForEachWriter(value, channels,
                [&](SchedNode* writer, ChannelSet own) { AddEdge(writer, node, type, 1, own); });
}

void DependenceGraph::AddPartialWrite(SchedNode* node) {
  IRInst* before = node->inst->GetPWInput();
  // Nothing is kept if all earlier channels are overwritten: with xy before and xyz written, 3 &
  // ~7 is 0, and the link can go.
  if ((DefinedBy(before) & ~WrittenBy(node->inst)) == 0) return node->inst->SetPWInput(nullptr);
  SchedNode* value = NodeOf(before);
  // Members of a group don't wait for each other through this link. What they overwrite together
  // is what the first member had as its previous value, and each needs that itself, since any of
  // them may issue first.
  if (value && Join(node, value)) before = node->pwGroup->members[0]->inst->GetPWInput();
  if (!before) return;
  // The channels that it keeps are copied to its register before it issues, unless both are one.
  if (NodeOf(before)) AddChannelReads(NodeOf(before), node, DefinedBy(before), DepType::DepFlow);
  AddOverwrites(node, before);
}

// Has two instructions write one register, if the later one changes nothing that anybody reads.
bool DependenceGraph::Join(SchedNode* node, SchedNode* before) {
  IRInst *inst = node->inst, *last = before->inst;
  if (!IsInRegister(inst) || !IsInRegister(last) || inst->Is(InstPreNamed) || last->Is(InstPreNamed) ||
      inst->destType != last->destType)
    return false;
  const PartialWriteGroup* known = before->pwGroup;
  const ChannelSet written = known ? known->written : WrittenBy(last), own = WrittenBy(inst);
  const ChannelSet inherited = DefinedBy(last) & ~written;
  if (own & written) return false;
  // A group grows only at its end. Joining from an older member would mix two different
  // continuations of the same value.
  if (known &&
      (known->count == PartialWriteGroup::kMostMembers || known->members[known->count - 1] != before))
    return false;
  // Writing over an inherited channel destroys the old content for readers of earlier members. It
  // is allowed only if each of those has no reader but the next in the chain.
  if (own & inherited) {
    if (!last->HasSingleUse()) return false;
    for (int i = 0; known && i < known->count; ++i)
      if (!known->members[i]->inst->HasSingleUse()) return false;
  }
  PartialWriteGroup* group = before->pwGroup;
  if (!group) {
    group = before->pwGroup = arena_->New<PartialWriteGroup>();
    group->members[group->count++] = before;
    group->written = written;
  }
  group->members[group->count++] = node;
  group->written |= own;
  node->pwGroup = group;
  inst->SetDest(inst->destType, last->destNumber);
  return true;
}

// Who wants what a channel held before should read it first. Then both values can have one register.
void DependenceGraph::AddOverwrites(SchedNode* node, IRInst* before) {
  constexpr int kMostReaders = 32;
  // Bounds the work for a value with very many readers.
  int left = kMostReaders;
  for (const Operand* use = before->readers().first(); use && left > 0; use = use->NextReader(), --left) {
    SchedNode* reader = NodeOf(use->reader());
    // Only readers in this block that stand before the overwriting instruction matter.
    if (!reader || reader->id >= node->id || reader->inst->op() == IrPhi) continue;
    if (IsPreviousValue(reader->inst, reader->inst->IndexOf(*use))) continue;
    // Latency 0: reader and overwriter may issue together.
    if (ReadThrough(use->swizzle) & WrittenBy(node->inst)) AddEdge(reader, node, DepType::DepAnti, 0);
  }
}

// ---- memories ----

DependenceGraph::State& DependenceGraph::StateOf(RegType type, int32_t number) {
  // A state is a register type with a number. A new one has no writer yet, and firstReader 0 means
  // that it has no readers.
  for (State& state : states_)
    if (state.type == type && state.number == number) return state;
  states_.push_back({type, number, nullptr, 0});
  return states_.back();
}

// Not all accesses name the one that changed the memory last, but all stand behind it.
void DependenceGraph::ReadState(State& state, SchedNode* node) {
  if (state.writer) AddEdge(state.writer, node, DepType::DepOrder, SlotNeedOf(node->inst) != SlotNeed::None);
  // The readers of all states share one vector and are linked by index plus one, so that 0 can end
  // a list. The first reader ever added stands at index 0 and is known as 1.
  stateReaders_.push_back({node, state.firstReader});
  state.firstReader = stateReaders_.size();
}

void DependenceGraph::WriteState(State& state, SchedNode* node) {
  // An index for constants holds from the next clause on.
  const int32_t latency = node->inst->op() == IrSetCFIndex;
  if (state.writer) AddEdge(state.writer, node, DepType::DepOrder, 1);
  for (uint32_t i = state.firstReader; i != 0; i = stateReaders_[i - 1].next)
    if (stateReaders_[i - 1].node != node)
      AddEdge(stateReaders_[i - 1].node, node, DepType::DepAnti, latency);
  state.writer = node;
  // Later writers wait for this one, which already waits for these readers, so the list can start
  // again.
  state.firstReader = 0;
}

// Results leave the queue as they came.
void DependenceGraph::AddQueueOrder(SchedNode* node) {
  // Accesses form one chain and takers another. With both in program order, each taker finds its
  // own result at the front.
  if (FillsQueue(node->inst)) {
    if (lastAccess_) AddEdge(lastAccess_, node, DepType::DepOrder, 1);
    lastAccess_ = node;
  } else if (node->access && FillsQueue(node->access->inst)) {
    if (lastTaker_) AddEdge(lastTaker_, node, DepType::DepOrder, 1);
    lastTaker_ = node;
  }
}

// ---- channels ----

void DependenceGraph::TransformFlexibleScalar(SchedNode* node, int before) {
  // The mask must have its new channel already; before is the old one, as MoveWrite returns it.
  // Swizzles of readers, edges, the defined channels and the use counts all follow here, and
  // skipping one would leave a reader waiting for or reading the old channel.
  const int channel = WrittenChannel(node->inst->mask);
  if (before == channel) return;
  for (Operand* use = node->inst->readers().first(); use; use = use->NextReader()) {
    SwizzleOrMaskInfo& swizzle = use->swizzle;
    for (int i = 0; i < 4; ++i)
      if (swizzle[i] == before) swizzle[i] = static_cast<uint8_t>(channel);
  }
  for (DepEdge* edge = node->succs; edge; edge = edge->nextSucc)
    if (edge->channels) edge->channels = ChannelBit(channel);
  defined_[node->inst->id] = ChannelBit(channel);
  node->usesLeft[channel] = std::exchange(node->usesLeft[before], 0);
}

// Moves one channel of an operation into an instruction of its own that can issue separately. The
// part gets the node's readyCycle but no incoming edges, so what it reads must be there already.
SchedNode* DependenceGraph::SplitOff(SchedNode* node, int channel) {
  const ChannelSet own = ChannelBit(channel);
  PartialWriteGroup* group = node->pwGroup;
  if (!group) {
    group = node->pwGroup = arena_->New<PartialWriteGroup>();
    group->members[group->count++] = node;
  }
  IRInst* inst = Clone(node->inst);
  inst->SetDest(node->inst->destType, node->inst->destNumber);
  inst->mask = ScalarMask[channel];
  node->inst->mask[channel] = kMasked;
  // Each half stops reading operand channels that only the other half needs.
  for (int i = 1; i <= inst->OperationInputs(); ++i)
    for (int c = 0; c < 4; ++c) (c == channel ? node->inst : inst)->In(i).swizzle[c] = kAny;
  node->inst->block->InsertBefore(node->inst, inst);

  // It takes the node's id, so ForEachWriter treats both as equally old. From here on ids are no
  // longer indices into nodes_.
  SchedNode* part = arena_->New<SchedNode>(inst, node->id);
  part->priority = node->priority;
  part->readyCycle = node->readyCycle;
  part->isGlobal = node->isGlobal;
  part->pwGroup = group;
  std::swap(part->usesLeft[channel], node->usesLeft[channel]);
  nodes_.push_back(part);
  byId_[inst->id] = part;
  // The part stands directly behind its node, which keeps the members sorted by id.
  SchedNode** place = std::find(group->members, group->members + group->count, node) + 1;
  std::copy_backward(place, group->members + group->count, group->members + group->count + 1);
  *place = part;
  ++group->count;

  // Who reads what the part writes waits for the part.
  for (DepEdge** link = &node->succs; *link;) {
    // Edges that don't carry the channel stay. One that carries nothing else moves over, and its
    // reader waits for as many as before. A shared one is divided: for xy with y split off, 3
    // becomes 1 here and 2 on a new edge, and the reader waits for one more.
    DepEdge* edge = *link;
    if (edge->type != DepType::DepFlow || !(edge->channels & own)) {
      link = &edge->nextSucc;
    } else if (edge->channels == own) {
      *link = edge->nextSucc;
      edge->src = part;
      edge->nextSucc = part->succs;
      part->succs = edge;
    } else {
      edge->channels &= ~own;
      DepEdge* other = arena_->New<DepEdge>(*edge);
      other->src = part;
      other->channels = own;
      other->nextSucc = part->succs;
      other->nextPred = edge->dst->preds;
      part->succs = edge->dst->preds = other;
      ++edge->dst->pendingPreds;
      link = &edge->nextSucc;
    }
  }
  return part;
}

// Adds an instruction that computes an input for a reader already in the graph. It takes the
// reader's id and priority, and the new edge makes the reader wait again.
SchedNode* DependenceGraph::AddNodeOnFly(IRInst* inst, SchedNode* reader) {
  reader->inst->block->InsertBefore(reader->inst, inst);
  SchedNode* node = arena_->New<SchedNode>(inst, reader->id);
  node->priority = reader->priority;
  nodes_.push_back(node);
  byId_[inst->id] = node;
  defined_[inst->id] = WrittenBy(inst);
  AddEdge(node, reader, DepType::DepFlow, 1, WrittenBy(inst));
  return node;
}

// ---- names ----

void DependenceGraph::NameWriters() {
  // Call this when the block's order is final. Each member's value holds what the members before
  // it wrote, so a reader must name the latest one that it needs. If B (y) now stands before A
  // (x), a reader of xy that named B must name A.
  struct Read {
    IRInst* reader;
    int input;
    IRInst* value;
  };
  // Changes are collected first, because renaming an input alters the lists of readers that are
  // being walked.
  sc::Vector<Read> reads(arena_);
  const auto isMember = [](const PartialWriteGroup* group, const IRInst* inst) {
    for (const SchedNode* member : group->members)
      if (member && member->inst == inst) return true;
    return false;
  };
  for (SchedNode* node : nodes_) {
    if (!node->pwGroup) continue;
    for (const Operand* use = node->inst->readers().first(); use; use = use->NextReader()) {
      IRInst* reader = use->reader();
      const int input = reader->IndexOf(*use);
      const bool keeps = IsPreviousValue(reader, input);
      // Links between members are rebuilt below.
      if (keeps && isMember(node->pwGroup, reader)) continue;
      SchedNode* latest = nullptr;
      ForEachWriter(node, keeps ? DefinedBy(node->inst) : ReadThrough(use->swizzle),
                    [this, &latest](SchedNode* writer, ChannelSet) {
                      if (!latest || block_->Precedes(latest->inst, writer->inst)) latest = writer;
                    });
      if (latest && latest != node) reads.push_back({reader, input, latest->inst});
    }
  }
  for (const Read& read : reads) {
    if (IsPreviousValue(read.reader, read.input))
      read.reader->SetPWInput(read.value);
    else
      read.reader->SetParm(read.input, read.value);
  }
  for (SchedNode* node : nodes_) {
    PartialWriteGroup* group = node->pwGroup;
    // Sorting may put another member first, and the group then comes up again when that node is
    // reached. The result is the same, since that member holds the outer previous value by then.
    if (!group || group->members[0] != node) continue;
    IRInst* before = node->inst->GetPWInput();
    std::sort(group->members, group->members + group->count,
              [this](const SchedNode* a, const SchedNode* b) { return block_->Precedes(a->inst, b->inst); });
    // The earliest member keeps the value from before the group, and each other member keeps the
    // one ahead of it. For x, then y, with nothing before, the defined channels grow from 1 to 3.
    for (int i = 0; i < group->count; ++i) {
      IRInst* inst = group->members[i]->inst;
      inst->SetPWInput(before);
      defined_[inst->id] = WrittenBy(inst) | (before ? DefinedBy(before) : 0);
      before = inst;
    }
  }
}

}  // namespace ilc
