// Walks through a program with a stack of frames. A frame is a range of statements; where it ends, its kind
// tells what follows. Leaving statements out means moving a frame to its end.
#include "ilc/kivil/program_reader.h"

#include <algorithm>
#include <utility>

namespace ilc::kivil {
namespace {

// Hands out a program one statement at a time. `next` runs steps until something waits in
// `pending_`; a step lets the innermost frame handle a node, go to its next case or close, which
// may put none, one or several statements. Handlers move the outer frame behind a construct before
// they push a frame for its inside, so that the outer one goes on at the right node later. Jumps
// only move frames to their ends, and closing those still writes the closing statements. `cases_`
// and `callDepth_` keep pace with the switch and call frames.
constexpr uint32_t kMaxCallDepth = 32;
constexpr uint64_t kMaxSizeWithoutCalls = 1 << 15;
// Cases that fall through repeat statements, so that a short program may be a very long one.
constexpr size_t kMaxRepeatedSteps = 1 << 20;

[[noreturn]] void fail(const char* reason) { throw ProgramFault{ProgramFault::BadProgram, reason}; }

// Keeps the control field.
void setOpcode(Statement& statement, Opcode opcode) {
  // The opcode stands twice, and writing a statement takes it from `first`, so both must change
  // together. The upper half survives: the comparison of a "breakc" is still there when it has
  // become an "ifc".
  statement.opcode = opcode;
  statement.first = (statement.first & 0xFFFF0000) | opcode;
}

}  // namespace

// The members are set up in the order of their declaration, which this needs: `findProgram` reads
// `tokens_`, and the outline starts two words behind `program_`, after the opening word and the
// version.
ProgramReader::ProgramReader(const uint32_t* tokens, size_t count, const Options& options)
    : tokens_(tokens, count),
      options_(options),
      program_(findProgram()),
      outline_(outline(tokens_, program_ + 2)),
      maxSteps_(outline_.nodes.size() + kMaxRepeatedSteps) {
  const std::optional<uint64_t> size = sizeWithoutCalls(outline_, kMaxCallDepth);
  const uint64_t limit =
      outline_.nodes.size() + (options.mayBeLong ? kMaxRepeatedSteps / 2 : kMaxSizeWithoutCalls);
  // Calls that can't be unfolded within the limit stay, even if the client didn't ask for it. That
  // also keeps recursion out of `handleCall`, which would push frames without end.
  options_.keepCalls |= outline_.callsInterfaces || !size || *size > limit;
  push(Frame::Main, 0, outline_.mainEnd, 0);
}

size_t ProgramReader::findProgram() {
  const std::optional<size_t> program = tokens_.findProgram();
  if (!program) fail(tokens_.fault());
  return *program;
}

bool ProgramReader::next(Statement& statement) {
  while (pending_.empty()) {
    if (frames_.empty()) return false;
    if (++steps_ > maxSteps_) fail("the program's cases unfold to too many statements");
    step();
  }
  statement = std::move(pending_.front());
  pending_.pop_front();
  return true;
}

Statement ProgramReader::read(uint32_t node) {
  Statement statement;
  tokens_.read(outline_.nodes[node].position, statement);
  return statement;
}

Statement ProgramReader::make(Opcode opcode, uint32_t node) {
  Statement statement;
  statement.first = statement.opcode = opcode;
  statement.tokens = tokens_.tokens() + outline_.nodes[node].position;
  return statement;
}

void ProgramReader::step() {
  Frame& frame = frames_.back();
  // A switch frame is at its end from the start, and has to be caught before the test for that.
  if (frame.kind == Frame::Switch) return stepSwitch();
  if (frame.next >= frame.end) return close();
  // `next` moves on before the handler runs: handlers overwrite it to jump behind a construct, and
  // a push may move the frames and leave this reference dangling.
  handle(frame.next++);
}

void ProgramReader::handle(uint32_t index) {
  const Outline::Node& node = outline_.nodes[index];
  switch (node.opcode) {
    case il_ifc:
    case il_ifnz:
    case il_if_logicalz:
    case il_if_logicalnz:
      return handleIf(index);
    case il_loop:
    case il_whileloop:
      put(read(index));
      frames_.back().next = node.end + 1;
      return push(Frame::Loop, index + 1, node.end, index);
    case il_switch:
      return handleSwitch(index);
    case il_hs_cp_phase:
    case il_hs_fork_phase:
    case il_hs_join_phase:
      put(read(index));
      frames_.back().next = node.end + 1;
      return push(Frame::Phase, index + 1, node.end, index);
    case il_case:
    case il_default:
      return passLabels();  // the case above falls through

    case il_break:
      return handleBreak(index);
    case il_continue:
      put(read(index));
      return skipRest();
    case il_ret:
    case il_ret_dyn:
      return handleReturn(index);
    case il_call:
      return handleCall(index, read(index).values[0]);
    case il_breakc:
      return handleConditionalJump(index, il_ifc);
    case il_callnz:
      return handleConditionalJump(index, il_ifnz);
    case il_continuec:
      return handleConditionalJump(index, il_ifc);
    case il_break_logicalz:
    case il_continue_logicalz:
    case il_ret_logicalz:
    case il_call_logicalz:
      return handleConditionalJump(index, il_if_logicalz);
    case il_break_logicalnz:
    case il_continue_logicalnz:
    case il_ret_logicalnz:
    case il_call_logicalnz:
      return handleConditionalJump(index, il_if_logicalnz);

    case il_def:
    case il_defb:
      if (!options_.dropDefinitions) put(read(index));
      return;
    case il_kill:
      return handleKill(index);
    case il_init_shared_registers:
      return initSharedRegisters(index);
    case il_init_shared_registers_2:
      fail("the program has an instruction that only its reader makes");
    default:
      return put(read(index));
  }
}

// What follows a frame's last statement.
void ProgramReader::close() {
  const Frame frame = frames_.back();
  const Outline::Node& opener = outline_.nodes[frame.opener];
  // The same frame goes on with the other side. With the if at node 4, its else at 7 and its endif
  // at 10, it covers 5 and 6, then 8 and 9; the second time its end is no else, and the endif is
  // put.
  if (frame.kind == Frame::If && outline_.nodes[frame.end].opcode == il_else) {
    put(read(frame.end));
    frames_.back().next = frame.end + 1;
    frames_.back().end = opener.end;
    return;
  }
  if (frame.kind == Frame::Phase) return closePhase();
  frames_.pop_back();
  switch (frame.kind) {
    case Frame::If:
    case Frame::Loop:
      return put(read(opener.end));
    case Frame::Jump:
      return put(make(il_endif, frame.opener));
    case Frame::Case:
      return put(make(il_end_case, frame.end));
    case Frame::Call: {
      // The number must be that of the "ret_dyn" inside, so the depth goes down only afterwards.
      // Calls that follow each other at one depth share a number.
      if (frame.hasDynamicReturn) {
        put(make(il_endfunc, frame.opener));
        pending_.back().values = {callDepth_};
      }
      --callDepth_;
      return;
    }
    case Frame::Function:
      put(make(il_ret, frame.opener));
      break;
    case Frame::Main:
      if (options_.keepCalls) put(make(il_endmain, frame.end));
      break;
    default:
      return;
  }
  if (!options_.keepCalls || nextFunction_ == outline_.functions.size()) return;
  const uint32_t function = outline_.functions[nextFunction_++];
  put(read(function));
  push(Frame::Function, function + 1, outline_.nodes[function].end, function);
}

// Fork phases that follow each other are one: they don't see each other's results, as join phases do. What
// returns early leaves its own phase alone.
void ProgramReader::closePhase() {
  Frame& phase = frames_.back();
  const Outline::Node& next = outline_.nodes[phase.end + 1];
  if (next.opcode == il_hs_fork_phase && !phase.hasDynamicReturn &&
      read(phase.end + 1).first == read(phase.opener).first) {
    // With a phase at nodes 5 to 9 and the next at 10 to 14, the frame goes on at 11 and ends at
    // 14, and the outer frame goes on at 15. `next` needs the old end, the outer frame the new
    // one.
    phase.next = phase.end + 2;
    phase.end = next.end;
    frames_[frames_.size() - 2].next = phase.end + 1;
    return;
  }
  if (phase.hasDynamicReturn) {
    put(make(il_endfunc, phase.end));
    pending_.back().values = {0};
  }
  put(read(phase.end));
  frames_.pop_back();
}

// ---- switches ----

void ProgramReader::handleSwitch(uint32_t index) {
  constexpr size_t kManyCases = 16;
  const Outline::Node& node = outline_.nodes[index];
  frames_.back().next = node.end + 1;
  put(read(index));
  push(Frame::Switch, node.end, node.end, index);
  std::vector<std::pair<int32_t, uint32_t>> cases;  // values and labels
  for (uint32_t label = node.next; label != node.end; label = outline_.nodes[label].next) {
    if (outline_.nodes[label].opcode == il_default)
      frames_.back().defaultLabel = label;
    else
      cases.emplace_back(static_cast<int32_t>(read(label).values[0]), label);
  }
  if (cases.size() >= kManyCases) {
    // Pairs with the same value are ordered by label, so that the earlier one comes first and
    // survives: of (3, 8), (-1, 5) and (3, 2), what is left is (-1, 5) and (3, 2).
    std::sort(cases.begin(), cases.end());
    // Of two with one value, the first is taken.
    const auto isRepeated = [](const auto& a, const auto& b) { return a.first == b.first; };
    cases.erase(std::unique(cases.begin(), cases.end(), isRepeated), cases.end());
    for (const auto& [value, label] : cases) pending_.back().values.push_back(static_cast<uint32_t>(value));
  }
  cases_.emplace_back();
  for (size_t i = cases.size(); i-- > 0;) cases_.back().push_back(cases[i].second);
}

void ProgramReader::stepSwitch() {
  Frame& frame = frames_.back();
  const uint32_t end = frame.end;
  if (std::vector<uint32_t>& cases = cases_.back(); !cases.empty()) {
    const uint32_t label = cases.back();
    cases.pop_back();
    put(read(label));
    // The frame reaches to the endswitch and not to the next label, so that statements fall
    // through until a break ends it.
    return push(Frame::Case, label + 1, end, label);
  }
  // A label is never node 0, since its switch stands before it, so 0 can mean that there is none.
  // Setting it makes the next visit close the switch.
  if (const uint32_t last = std::exchange(frame.defaultLabel, 0)) {
    put(read(last));
    return push(Frame::Default, last + 1, end, last);
  }
  cases_.pop_back();
  put(read(end));
  frames_.pop_back();
}

// Thousands may share their statements, so that together they are one step.
void ProgramReader::passLabels() {
  // With 2000 labels on the same statements, single steps over them would add up to 1999 + 1998 +
  // ... = 1999000, well above the million or so that `kMaxRepeatedSteps` allows.
  uint32_t& next = frames_.back().next;
  while (outline_.nodes[next].opcode == il_case || outline_.nodes[next].opcode == il_default) ++next;
}

// ---- ifs ----

void ProgramReader::handleIf(uint32_t index) {
  const Outline::Node& node = outline_.nodes[index];
  const bool hasElse = node.next != node.end;
  Statement condition = read(index);
  frames_.back().next = node.end + 1;
  const bool mayDecide = options_.decideConditions && !options_.dropDefinitions;
  const std::optional<bool> isTrue = mayDecide ? decide(condition) : std::nullopt;
  if (!isTrue) {
    put(std::move(condition));
    return push(Frame::If, index + 1, node.next, index);
  }
  // Neither the if nor its else and endif are put. When the condition is false and there is no
  // else, nothing is pushed and the whole if is gone.
  if (*isTrue)
    push(Frame::Known, index + 1, node.next, index);
  else if (hasElse)
    push(Frame::Known, node.next + 1, node.end, index);
}

std::optional<bool> ProgramReader::decide(const Statement& condition) const {
  const Source& source = condition.sources[0];
  const bool isPlain = source.index.base == Index::Base::None;
  if (condition.opcode == il_ifnz && source.file == RegisterFile::BoolConst && isPlain)
    return constants().findBool(source.number());
  if (condition.opcode != il_ifc) return {};
  const auto left = constants().findFloat(source), right = constants().findFloat(condition.sources[1]);
  if (!left || !right) return {};
  const float a = (*left)[0], b = (*right)[0];
  switch (condition.field(16, 3)) {
    case 0:
      return a != b;
    case 1:
      return a == b;
    case 2:
      return a >= b;
    case 3:
      return a > b;
    case 4:
      return a <= b;
    case 5:
      return a < b;
    default:
      return {};
  }
}

// ---- jumps ----

void ProgramReader::handleConditionalJump(uint32_t index, Opcode condition) {
  Statement statement = read(index);
  const uint32_t label = statement.values.empty() ? 0 : statement.values[0];
  statement.values.clear();
  setOpcode(statement, condition);
  put(std::move(statement));
  // An empty frame, pushed before the jump is handled. It tells `handleBreak` and `handleReturn`
  // that the jump is conditional, and `skipRest` stops at it, so that what follows the jump is
  // still handed out. A call's statements come in a frame on top of it, and so before the endif.
  push(Frame::Jump, 0, 0, index);
  switch (outline_.nodes[index].opcode) {
    case il_callnz:
    case il_call_logicalz:
    case il_call_logicalnz:
      return handleCall(index, label);
    case il_ret_logicalz:
    case il_ret_logicalnz:
      return handleReturn(index);
    case il_continuec:
    case il_continue_logicalz:
    case il_continue_logicalnz:
      put(make(il_continue, index));
      return skipRest();
    default:
      return handleBreak(index);
  }
}

// Leaves out what follows a jump in its frame.
void ProgramReader::skipRest() {
  // A side that is always taken doesn't make the jump conditional, so the frame around it ends
  // too.
  size_t frame = frames_.size() - 1;
  while (frames_[frame].kind == Frame::Known) --frame;
  leave(frame);
}

void ProgramReader::leave(size_t frame) {
  // The frames aren't popped here: each closes in a later step and puts what closes it. An if at
  // its first side goes on with its else.
  for (; frame < frames_.size(); ++frame) frames_[frame].next = frames_[frame].end;
}

void ProgramReader::handleBreak(uint32_t index) {
  size_t frame = frames_.size() - 1;
  bool isInIf = false;
  // Relies on the order of `Kind`, where loops and the parts of a switch come last.
  for (; frames_[frame].kind < Frame::Loop; --frame) isInIf |= frames_[frame].kind != Frame::Known;
  const bool isInLoop = frames_[frame].kind == Frame::Loop;
  if (!isInLoop && !isInIf) return leave(frame);  // the case ends here
  put(make(isInLoop ? il_break : il_break_switch, index));
  skipRest();
}

void ProgramReader::handleReturn(uint32_t index) {
  size_t function = frames_.size() - 1;
  bool isInFlow = false;
  uint32_t loops = 0;
  for (; frames_[function].kind > Frame::Call; --function) {
    isInFlow |= frames_[function].kind != Frame::Known;
    loops += frames_[function].kind == Frame::Loop;
  }
  if (!isInFlow) return leave(function);
  // Makes the end of a call or phase put the "endfunc" that belongs to this return.
  frames_[function].hasDynamicReturn = true;
  put(make(il_ret_dyn, index));
  // From two loops inside a call within a call, the values are 2 and 2.
  pending_.back().values = {frames_[function].kind == Frame::Call ? callDepth_ : 0, loops};
  skipRest();
}

void ProgramReader::handleCall(uint32_t index, uint32_t label) {
  const auto function = outline_.functionOf.find(label);
  if (function == outline_.functionOf.end())
    throw ProgramFault{ProgramFault::UndefinedLabel, "There is a call to an undefined label",
                       static_cast<int32_t>(label)};
  if (options_.keepCalls) {
    put(make(il_call, index));
    pending_.back().values = {label};
    return;
  }
  ++callDepth_;
  push(Frame::Call, function->second + 1, outline_.nodes[function->second].end, index);
}

// ---- what takes several statements ----

// "_sample" asks for the texel at the source's place.
void ProgramReader::handleKill(uint32_t index) {
  constexpr uint32_t kSample = 1 << 24, kStage = 0xFF << 16;
  Statement kill = read(index);
  if (kill.first & kSample) {
    // Copied while it still has the kill's source. Of the control field the fetch keeps the stage
    // alone: with 0x0103 in the upper half, it gets 0x0003.
    Statement fetch = kill;
    fetch.first &= kStage;
    setOpcode(fetch, il_texld);
    Destination texel;
    // No statement of the program names this temporary, so the texel overwrites nothing.
    texel.index.number = outline_.freeTemp;
    fetch.destinations = {texel};
    put(std::move(fetch));
    kill.first &= ~kSample;
    Source source;
    source.index.number = outline_.freeTemp;
    kill.sources = {source};
  }
  put(std::move(kill));
}

// A loop over them. Its counter, which `il_init_shared_registers_2` reads, is a temporary of its own.
void ProgramReader::initSharedRegisters(uint32_t index) {
  const auto operand = [](auto result, RegisterFile file, int32_t number) {
    result.file = file;
    result.index.number = number;
    return result;
  };
  const auto component = [&](Source::Select select) {
    Source source = operand(Source(), RegisterFile::Temp, outline_.freeTemp);
    source.hasModifiers = true;
    std::fill(source.select, std::end(source.select), select);
    return source;
  };
  const auto buffer = [&](uint32_t offset) {
    Source source = operand(Source(), RegisterFile::ConstBuffer, 0);
    source.index.hasOffset = true;
    source.index.offset = offset;
    return source;
  };
  const auto add = [&](Opcode opcode, std::vector<Source> sources) -> Statement& {
    put(make(opcode, index));
    pending_.back().sources = std::move(sources);
    return pending_.back();
  };
  const Destination counter = operand(Destination(), RegisterFile::Temp, outline_.freeTemp);
  Destination flag = counter;
  std::fill(flag.write, flag.write + 3, Destination::Skip);

  // x and y come from the start of constant buffer 0, and w takes the result of x >= y. The test
  // stands before the work, so that with x = y = 0 the loop does nothing.
  add(il_dcl_cb, {buffer(1)});
  add(il_mov, {buffer(0)}).destinations = {counter};
  add(il_whileloop, {});
  add(il_ige, {component(Source::X), component(Source::Y)}).destinations = {flag};
  add(il_if_logicalnz, {component(Source::W)});
  add(il_break, {});
  add(il_endif, {});
  add(il_init_shared_registers_2, {component(Source::X)});
  add(il_endloop, {});
}

}  // namespace ilc::kivil
