// A grid's run, and the control flow of its waves.
//
// Every push keeps the mask of active lanes, and a pop brings it back. Lanes that have left a loop by `break`
// or `continue` stay out of all masks until its end or its next turn.
#include <algorithm>
#include <utility>

#include "sc/dump/older/format.h"
#include "vliw/textures.h"
#include "vliw/wave.h"

namespace vliw {

// Memory is bound first, under the numbers that programs use for it, and the tables keep only
// pointers, so the caller's data must outlive the run. A run cuts the grid into groups and these
// into waves, then drives the waves in turns from one barrier to the next. Each wave takes one
// control-flow word at a time, which may move next_, narrow or restore the mask of active lanes,
// or change the stacks of masks, loops and return addresses. What goes wrong inside a wave is
// thrown as Trouble and leaves as a Fault that names the word.
constexpr uint32_t kConstantBuffers = 128;  // where fetches find them
constexpr uint32_t kArena = 8;

// With return buffers of their own, UAVs take every second resource, and the one after is for the
// return buffer: UAV 3 has 160, its return buffer 161. With a shared one they lie side by side,
// and UAV 11 moves to 173 because 154 + 11 = 165 is the shared buffer's place.
uint32_t Machine::resourceOf(uint32_t uav) const {
  constexpr uint32_t kFirst = 154, kLastUav = 11, kOfLast = 173;
  if (!sharesReturnBuffer) return kFirst + 2 * uav;
  return uav == kLastUav ? kOfLast : kFirst + uav;
}

// One buffer goes into both tables, so that exports and fetches reach the same bytes. Its stride
// is 4 whatever elementBytes says; that size only matters when a program asks for the number of
// elements.
void Machine::bindUav(uint32_t number, void* data, size_t bytes, uint32_t elementBytes) {
  const Buffer buffer = {static_cast<uint8_t*>(data), bytes, 4, elementBytes};
  uavs[number] = fetchBuffers[resourceOf(number)] = buffer;
  // The views made for the arena alias its bytes with strides of 2 and 1, so index 6 means byte
  // 24, 12 or 6, depending on the UAV. They are entered for exports only, not for fetches.
  if (number != kArena) return;
  // Its shorts and bytes are UAVs, too.
  uavs[kArena + 1] = {buffer.bytes, bytes, 2, 2, wave::Format{wave::dataFormatOf({16, 0, 0, 0}), wave::UINT}};
  uavs[kArena + 2] = {buffer.bytes, bytes, 1, 1, wave::Format{wave::dataFormatOf({8, 0, 0, 0}), wave::UINT}};
}

// Looks up the format of the UAV with this number, so that UAV must have been bound before.
// Otherwise the buffer stays one of plain words.
void Machine::bindReturnBuffer(uint32_t number, void* data, size_t bytes) {
  Buffer buffer = {static_cast<uint8_t*>(data), bytes, 4};
  if (const auto texture = uavTextures.find(number); texture != uavTextures.end())
    buffer.texel = BoundTexels(texture->second).format;
  else if (const auto uav = uavs.find(number); uav != uavs.end())
    buffer.texel = uav->second.texel;
  // Returned values are packed as tightly as the texels they come from: those of two bytes lie two
  // bytes apart, not four.
  if (buffer.texel) buffer.stride = buffer.texel->bytes();
  returnBuffers[number] = fetchBuffers[resourceOf(number) + 1] = buffer;
}

void Machine::bindSharedReturnBuffer(void* data, size_t bytes) {
  constexpr uint32_t kResource = 165;
  fetchBuffers[kResource] = {static_cast<uint8_t*>(data), bytes, 4};
  // Only the UAVs that are in the table by now get the buffer, so this call has to follow those to
  // bindUav.
  for (const auto& uav : uavs) returnBuffers[uav.first] = fetchBuffers[kResource];
}

void Machine::bindConstants(uint32_t number, void* data, size_t bytes) {
  // Constants are addressed by registers of four words, hence the stride of 16: index 3 begins at
  // byte 48.
  fetchBuffers[kConstantBuffers + number] = {static_cast<uint8_t*>(data), bytes, 16};
}

void Machine::bindTexture(uint32_t number, const wave::Descriptor<12>& image, void* texels) {
  Texture& texture = textures[number] = {{}, static_cast<uint8_t*>(texels)};
  // The count is that of the destination, so just as many of the twelve words are copied as a
  // Texture keeps.
  std::copy_n(image.words.begin(), texture.image.words.size(), texture.image.words.begin());
}

// Fetches find the image among the textures, under the UAV's resource number, while exports look
// for it under the UAV's own number. writeUav asks for such an image before it looks for a buffer
// of that number.
void Machine::bindUavTexture(uint32_t number, const wave::Descriptor<12>& image, void* texels) {
  bindTexture(resourceOf(number), image, texels);
  uavTextures[number] = textures[resourceOf(number)];
}

void Machine::bindSampler(uint32_t number, const wave::Descriptor<8>& sampler) {
  std::copy_n(sampler.words.begin(), samplers[number].words.size(), samplers[number].words.begin());
}

namespace {

// The chips tell a work-item its place in different ways. Marb and Quen have it in r0 and that of its group
// in r1; before them, r0 counts the items: x that in its group, y all, w the groups. Or it has only x, the
// lanes of all groups.
void setInputs(const Machine& machine, const Program& program, Wave& wave, const Grid& grid,
               const std::array<uint32_t, 3>& groups, uint32_t group, uint32_t firstItem) {
  const auto& size = grid.group;
  const uint32_t items = size[0] * size[1] * size[2];
  for (int lane = 0; lane < kLanes; ++lane) {
    const uint32_t item = firstItem + lane;
    if (machine.chip.generation >= sc::SCGEN_MARB) {
      // In both rows x runs fastest. With groups of 8 by 4 by 1, item 13 is at 5, 1, 0; with 3 by
      // 2 by 1 groups, group 4 is at 1, 1, 0.
      const uint32_t places[2][3] = {
          {item % size[0], item / size[0] % size[1], item / size[0] / size[1]},
          {group % groups[0], group / groups[0] % groups[1], group / groups[0] / groups[1]}};
      for (int gpr = 0; gpr < 2; ++gpr)
        for (int channel = 0; channel < 3; ++channel) wave.at(gpr, channel)[lane] = places[gpr][channel];
    } else if (program.readsOneId) {
      // Each group begins at a whole wave, so lanes that have no item are counted as well. If a
      // wave had 64 lanes, a group of 65 items would take 128 numbers, and group 2 would begin at
      // 256.
      wave.at(0, 0)[lane] = group * ((items + kLanes - 1) / kLanes * kLanes) + item;
    } else {
      wave.at(0, 0)[lane] = item;
      wave.at(0, 1)[lane] = group * items + item;
      wave.at(0, 3)[lane] = group;
    }
  }
  const uint32_t left = items - firstItem;
  // The last wave of a group may be partly empty: with 10 items left, the mask is 0x3ff. A full
  // wave keeps the mask it was made with, which also avoids a shift by the whole width of the
  // mask.
  if (left < kLanes) wave.active = (uint64_t{1} << left) - 1;
}

}  // namespace

void Machine::run(const Program& program, const Grid& grid) {
  std::array<uint32_t, 3> groups;
  uint32_t items = 1, count = 1;
  for (int i = 0; i < 3; ++i) {
    // Zero is tested first, since the remainder would divide by it. A grid without items passes
    // and simply has no groups to run.
    if (grid.group[i] == 0 || grid.items[i] % grid.group[i] != 0) throw Fault("the grid has no whole groups");
    groups[i] = grid.items[i] / grid.group[i];
    items *= grid.group[i];
    count *= groups[i];
  }
  Code code(chip, program.code);
  // What the exports' cache holds is forgotten between runs, so a later grid may fetch what an
  // earlier one has exported.
  cachedWords.clear();
  // Waves are handed a reference to their group's shared part. Deques leave their elements in
  // place while they grow, which a vector wouldn't.
  struct Running {
    WorkGroup shared;
    std::deque<Wave> waves;
    bool hasEnded = false;
  };
  // Groups run in batches, and a batch ends before the next is made: five groups, two together,
  // give 0 and 1, then 2 and 3, then 4.
  const uint32_t together = std::max(program.groupsTogether, 1u);
  for (uint32_t start = 0; start < count; start += together) {
    std::deque<Running> running;
    for (uint32_t group = start; group < std::min(start + together, count); ++group) {
      Running& made = running.emplace_back(Running{{std::vector<uint8_t>(program.groupBytes)}, {}});
      // A group of a single wave has nobody to wait for, so its loops needn't let others have a
      // turn.
      made.shared.hasSpinningWaves = chip.generation == sc::SCGEN_SELK && items > kLanes;
      for (uint32_t first = 0; first < items; first += kLanes)
        setInputs(*this, program, made.waves.emplace_back(*this, program, code, made.shared, first / kLanes),
                  grid, groups, group, first);
    }
    // Until each has ended, all of them go on to the next barrier.
    for (size_t left = running.size(); left != 0;)
      for (Running& group : running) {
        if (group.hasEnded) continue;
        size_t ended = 0;
        // A wave that has ended says so again at once, so the sum also counts those that ended in
        // earlier rounds.
        for (Wave& wave : group.waves) ended += wave.run();
        // After a round each wave has ended or stands at a barrier, and a mixture would leave some
        // waiting forever. Where waves may spin, a wave can also stop in the middle of a loop, so
        // a mixture proves nothing.
        if (ended != 0 && ended != group.waves.size() && !group.shared.hasSpinningWaves)
          throw Fault("a barrier isn't reached by all waves");
        group.hasEnded = ended == group.waves.size();
        left -= group.hasEnded;
      }
  }
}

Wave::Wave(Machine& machine, const Program& program, Code& code, WorkGroup& group, uint32_t number)
    : machine_(machine),
      program_(program),
      code_(code),
      group_(group),
      number_(number),
      registers_(128),
      scratch_(program.scratchRegisters) {
  constexpr uint32_t kLeftover = 0x7fc0beef;  // a NaN: nobody may rely on what others have left
  for (auto& channels : registers_)
    for (Lanes& lanes : channels) lanes.fill(kLeftover);
}

bool Wave::run() {
  // The limit on steps holds from one barrier to the next. A wave that only paused in a loop goes
  // on counting, or an endless loop that pauses on each turn would never reach the limit.
  if (!std::exchange(spins_, false)) steps_ = 0;
  waits_ = false;
  while (!hasEnded_ && !waits_ && !spins_) {
    // next_ already points behind the word while it is carried out. Jumps overwrite it, and a call
    // can save it as the place to return to.
    const uint32_t at = next_++;
    try {
      if (++steps_ > machine_.maxSteps) throw Trouble{"the program doesn't end"};
      ++machine_.instructions;
      step(code_.wordAt(at));
    } catch (const Trouble& trouble) {
      throw Fault(Format("control-flow word %u: ", at) + trouble.what);
    }
  }
  return hasEnded_;
}

void Wave::step(const CodeWord& word) {
  const sc::ChipGeneration generation = machine_.chip.generation;
  switch (EncodingOf(word)) {
    case CfEncoding::Plain: {
      const CfInst inst = DecodeCf(word, generation);
      if (inst.hasUnknownOp || inst.op == CfOp::None) throw Trouble{"the opcode has no meaning"};
      runPlain(inst);
      hasEnded_ |= inst.endOfProgram;
      return;
    }
    case CfEncoding::Export: {
      const CfExport inst = DecodeCfExport(word, generation);
      runExport(inst);
      hasEnded_ |= inst.endOfProgram;
      return;
    }
    case CfEncoding::Alu:
      break;
  }
  const CfAlu inst = DecodeCfAlu(word, generation);
  // A clause may switch lanes off. For ALU_BREAK and ALU_CONTINUE these are the ones that leave
  // the loop: with 0b1111 before and 0b0101 after, lanes 1 and 3 go.
  const uint64_t before = active;
  switch (inst.op) {
    case AluCfOp::ALU_EXT:
      windows_[2] = inst.windows[0];
      windows_[3] = inst.windows[1];
      std::copy(std::begin(inst.indexModes), std::end(inst.indexModes), indexModes_.begin());
      return;
    case AluCfOp::ALU_PUSH_BEFORE:
      // The mask has to be saved before the clause narrows it, or the pop that belongs to it
      // couldn't bring the lanes back.
      push();
      return runAluClause(inst);
    case AluCfOp::ALU_POP_AFTER:
    case AluCfOp::ALU_POP2_AFTER:
      runAluClause(inst);
      return pop(inst.op == AluCfOp::ALU_POP_AFTER ? 1 : 2);
    case AluCfOp::ALU_ELSE_AFTER:
      runAluClause(inst);
      return invert();
    case AluCfOp::ALU_CONTINUE:
    case AluCfOp::ALU_BREAK:
      runAluClause(inst);
      return leaveLoop(before & ~active, inst.op == AluCfOp::ALU_BREAK);
    default:
      return runAluClause(inst);
  }
}

bool Wave::passes(const CfInst& inst) const {
  if (inst.cond == Condition::None) return true;
  if (inst.cond == Condition::False) return false;
  const auto found = machine_.conditions.find(inst.constant);
  if (found == machine_.conditions.end())
    throw Trouble{Format("boolean constant %d has no value", inst.constant)};
  // Just two conditions are left here, one that wants the constant true and one that wants it
  // false.
  return found->second == (inst.cond == Condition::Bool);
}

void Wave::runPlain(const CfInst& inst) {
  switch (inst.op) {
    case CfOp::NOP:
    case CfOp::END_GM:
      return;
    case CfOp::TEX:
    case CfOp::TC:
      return runFetches(inst, true);
    case CfOp::VTX:
    case CfOp::VTX_TC:
    case CfOp::VC:
    case CfOp::GDS:
      return runFetches(inst, false);
    case CfOp::LOOP_START:
    case CfOp::LOOP_START_DX10:
    case CfOp::LOOP_START_NO_AL:
      return startLoop(inst);
    case CfOp::LOOP_END:
      return endLoop(inst);
    case CfOp::LOOP_BREAK:
    case CfOp::LOOP_CONTINUE:
      // All active lanes leave, so nothing remains to be done in the rest of the body and the jump
      // is always taken.
      leaveLoop(active, inst.op == CfOp::LOOP_BREAK);
      return jumpIf(true, inst);
    case CfOp::JUMP:
      return jumpIf(countingLanes(inst) == 0 || !passes(inst), inst);
    case CfOp::ELSE:
      invert();
      return jumpIf(countingLanes(inst) == 0, inst);
    case CfOp::PUSH:
      // If the push is skipped, no mask is saved; the jump then pops as many as the instruction
      // says, as every jump taken does.
      if (active == 0 || !passes(inst)) return jumpIf(true, inst);
      return push();
    case CfOp::POP:
      pop(inst.popCount);
      // This doesn't go through jumpIf, which would pop the same count a second time.
      if (active == 0) next_ = inst.addr;
      return;
    case CfOp::CALL:
      if (active == 0 || !passes(inst)) return;
      returns_.push_back(next_);
      countStack();
      next_ = inst.addr;
      return;
    case CfOp::CALL_FS:
      return loadFetched();
    case CfOp::EMIT_VERTEX:
    case CfOp::EMIT_CUT_VERTEX:
    case CfOp::CUT_VERTEX:
      return tellVertices(inst);
    case CfOp::RETURN:
      if (returns_.empty()) throw Trouble{"there is nowhere to return to"};
      next_ = returns_.back();
      returns_.pop_back();
      return;
    case CfOp::WAIT_ACK:
      return waitForAcks(inst.addr);
    default:
      throw Trouble{Format("no semantics for operation %d", static_cast<int>(inst.op))};
  }
}

// ---- masks ----

void Wave::jumpIf(bool taken, const CfInst& inst) {
  if (!taken) return;
  next_ = inst.addr;
  if (inst.popCount) pop(inst.popCount);
}

// An entry of the stack has room for four pushes, or for a loop.
void Wave::countStack() {
  // In units of a quarter entry, a push or a call takes one and a loop four. Two entries are 8
  // units: a loop, three pushes and a call fill them, and one more push is Trouble. Callers add
  // their item first, so it is counted too.
  const size_t units = masks_.size() + 4 * loops_.size() + returns_.size();
  if (units > 4 * size_t{program_.stackEntries})
    throw Trouble{Format("the stack has only %u entries", program_.stackEntries)};
}

// Asking the innermost loop is enough, because the mask it was entered with already lacks the
// lanes that had left the loops around it.
uint64_t Wave::stayingLanes(uint64_t lanes) const {
  return loops_.empty() ? lanes : lanes & ~(loops_.back().left | loops_.back().continued);
}

void Wave::push() {
  masks_.push_back(active);
  countStack();
}

void Wave::pop(int count) {
  if (static_cast<size_t>(count) > masks_.size()) throw Trouble{"more is popped than was pushed"};
  if (count == 0) return;
  // Popping several masks brings back the oldest of them: with A, B and C on the stack, a count of
  // 2 restores B and leaves A.
  active = stayingLanes(masks_[masks_.size() - count]);
  masks_.resize(masks_.size() - count);
}

void Wave::invert() {
  if (masks_.empty()) throw Trouble{"there is no mask that could be inverted"};
  // The saved mask stays on the stack for the pop to come. If it is 0b1111 and 0b0011 is active,
  // 0b1100 goes on, less the lanes that have left the loop.
  active = stayingLanes(masks_.back() & ~active);
}

// ---- loops ----

void Wave::startLoop(const CfInst& inst) {
  Loop loop = {active, 0, 0, inst.op != CfOp::LOOP_START_DX10, inst.op == CfOp::LOOP_START, 0, 0, 0};
  if (loop.isCounted) {
    const auto found = machine_.loops.find(inst.constant);
    if (found == machine_.loops.end())
      throw Trouble{Format("integer constant %d has no value", inst.constant)};
    loop.turns = found->second.count;
    loop.index = found->second.start;
    loop.step = found->second.step;
  }
  // A loop that has no turn is never put on the stack, so the jump must lead past its end; endLoop
  // would otherwise close the loop around it.
  if (countingLanes(inst) == 0 || (loop.isCounted && loop.turns == 0)) return jumpIf(true, inst);
  loops_.push_back(loop);
  countStack();
}

void Wave::endLoop(const CfInst& inst) {
  if (loops_.empty()) throw Trouble{"a loop ends that hasn't begun"};
  Loop& loop = loops_.back();
  loop.continued = 0;
  loop.index += loop.step;
  // Lanes that continued are back for the next turn, those that broke off are not.
  active = loop.entered & ~loop.left;
  // The count falls at the end of a turn, so a loop of 3 runs its body three times. Loops without
  // a count go on until no lane is left.
  const bool isDone = loop.isCounted && --loop.turns == 0;
  if (active != 0 && !isDone) {
    // It may be another wave that it waits for.
    spins_ = group_.hasSpinningWaves;
    return jumpIf(true, inst);
  }
  // Lanes that broke off join again behind the loop, so everything that was active at its start
  // goes on.
  active = loop.entered;
  loops_.pop_back();
}

// Loops without an index of their own leave the one around them in its place.
int32_t Wave::loopIndex() const {
  for (auto loop = loops_.rbegin(); loop != loops_.rend(); ++loop)
    if (loop->hasIndex) return loop->index;
  throw Trouble{"there is no loop whose index could be used"};
}

void Wave::leaveLoop(uint64_t lanes, bool forGood) {
  if (loops_.empty()) throw Trouble{"there is no loop to leave"};
  (forGood ? loops_.back().left : loops_.back().continued) |= lanes;
  // After an ALU clause these lanes are off already; for the plain instructions it happens here.
  active &= ~lanes;
}

}  // namespace vliw
