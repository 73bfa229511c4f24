// Goes through a program once, with a stack of the constructs that are open.
#include "ilc/kivil/outline.h"

#include <algorithm>
#include <utility>

namespace ilc::kivil {
namespace {

// Reads the statements one by one, checks their fields and their nesting, and gathers an Outline
// of nodes, calls, functions, constants and free temporaries. scan() appends a node for each
// statement that isn't left out and then calls add(), which opens, extends or closes the construct
// on top of the stack. The helpers take the newest node for the current statement, so that order
// must stay. Any fault is thrown as a ProgramFault. A Scanner serves for one scan, as its result
// is moved out at the end.
class Scanner {
 public:
  explicit Scanner(TokenReader& tokens) : tokens_(tokens) {}

  Outline scan(size_t position) {
    Statement statement;
    for (;;) {
      if (position == tokens_.size()) {
        // The main program's end may be the stream's.
        if (result_.nodes.empty() || result_.nodes.back().opcode != il_endmain)
          fail("the program has no end");
        break;
      }
      const size_t start = position;
      const std::optional<size_t> next = tokens_.read(position, statement);
      if (!next) fail(tokens_.fault());
      // Checked before anything is left out, so bad fields within macros are refused as well.
      if (const char* reason = findInvalidField(statement)) fail(reason);
      position = *next;
      if (isLeftOut(statement)) continue;
      result_.nodes.push_back({static_cast<uint32_t>(start), statement.opcode});
      add(statement);
      if (statement.opcode == il_end) break;
    }
    return std::move(result_);
  }

 private:
  // The values index openCounts_, which needs a place for each of them.
  enum Construct : uint8_t { If, Loop, Switch, Function, Phase };

  struct Open {
    Construct construct;
    uint32_t opener;
    uint32_t last;  // the opener, or the latest else or label
  };

  [[noreturn]] static void fail(const char* reason) { throw ProgramFault{ProgramFault::BadProgram, reason}; }

  // Must see each statement once, since it counts the nesting of macros. The state is taken after
  // a beginning is counted and before an end is, so the statements that open and close a macro are
  // left out along with its body.
  bool isLeftOut(const Statement& statement) {
    if (statement.opcode == il_mdef) ++openMacros_;
    const bool isInMacro = openMacros_ != 0;
    if (statement.opcode == il_mend && openMacros_-- == 0) fail("a macro ends that hasn't begun");
    return isInMacro || statement.opcode == il_comment;
  }

  uint32_t last() const { return static_cast<uint32_t>(result_.nodes.size()) - 1; }

  void add(const Statement& statement) {
    noteTemps(statement);
    switch (statement.opcode) {
      case il_ifc:
      case il_ifnz:
      case il_if_logicalz:
      case il_if_logicalnz:
        return open(If);
      case il_loop:
      case il_whileloop:
        return open(Loop);
      case il_switch:
        return open(Switch);
      case il_hs_cp_phase:
      case il_hs_fork_phase:
      case il_hs_join_phase:
        if (!open_.empty()) fail("a phase stands within control flow");
        return open(Phase);
      case il_func:
        return addFunction(statement.values[0]);
      case il_else:
        // After a first else, `last` is no longer the opener, so a second one is refused. That the
        // construct is an if at all is checked by addPart().
        if (open_.empty() || open_.back().last != open_.back().opener) fail("an else has no if");
        return addPart(If);
      case il_case:
      case il_default:
        return addPart(Switch);
      case il_endif:
        return close(If);
      case il_endloop:
        return close(Loop);
      case il_endswitch:
        return close(Switch);
      case il_endphase:
        return close(Phase);
      case il_endfunc:
        return close(Function);
      case il_endmain:
      case il_end:
        return endMain();
      case il_break:
      case il_breakc:
      case il_break_logicalz:
      case il_break_logicalnz:
        // The counts cover all open constructs, not just the innermost, so a break may stand in an
        // if within a loop.
        if (!isIn(Loop) && !isIn(Switch)) fail("a break stands outside of loops and switches");
        return;
      case il_continue:
      case il_continuec:
      case il_continue_logicalz:
      case il_continue_logicalnz:
        if (!isIn(Loop)) fail("a continue stands outside of loops");
        return;
      case il_mcall:
        throw ProgramFault{ProgramFault::MacroCall, "Macro call should have been expanded",
                           static_cast<int32_t>(statement.control())};
      case il_call:
      case il_callnz:
      case il_call_logicalz:
      case il_call_logicalnz:
        // The label isn't looked up here, because its function may come later in the program.
        result_.calls.push_back({last(), statement.values[0]});
        return;
      case il_fcall:
        result_.callsInterfaces = true;
        return;
      case il_def:
      case il_defb:
        result_.constants.define(statement);
        return;
      default:
        return;
    }
  }

  bool isIn(Construct construct) const { return openCounts_[construct] != 0; }

  void open(Construct construct) {
    open_.push_back({construct, last(), last()});
    ++openCounts_[construct];
  }

  void expectOpen(Construct construct) const {
    if (open_.empty() || open_.back().construct != construct) fail("the program's control flow isn't nested");
  }

  void addPart(Construct construct) {
    expectOpen(construct);
    // Links the previous part to this one, so that the parts of a construct form a chain from its
    // opener.
    result_.nodes[open_.back().last].next = last();
    open_.back().last = last();
  }

  void close(Construct construct) {
    addPart(construct);
    // The closer joins the chain first, then each part before it learns where the construct ends.
    // With an if at 3, an else at 6 and an endif at 9, `next` leads from 3 to 6 to 9, and `end` is
    // 9 for both 3 and 6.
    for (uint32_t node = open_.back().opener; node != last(); node = result_.nodes[node].next)
      result_.nodes[node].end = last();
    open_.pop_back();
    --openCounts_[construct];
  }

  void addFunction(uint32_t label) {
    // The function before has to be closed first, or it would count as open control flow in the
    // next test.
    closeFunction();
    if (!open_.empty()) fail("a function stands within control flow");
    if (!result_.functionOf.emplace(label, last()).second)
      throw ProgramFault{ProgramFault::RepeatedLabel, "Func name appears more than once",
                         static_cast<int32_t>(label)};
    // A main program that ends with "ret" may do without "endmain".
    noteMainEnd();
    result_.functions.push_back(last());
    open(Function);
  }

  // A function may end with its return alone, without an endfunc before what follows.
  void closeFunction() {
    // The current node then serves as the closer, so the function's end is the node that follows
    // its body.
    if (!open_.empty() && open_.back().construct == Function) close(Function);
  }

  void endMain() {
    closeFunction();
    if (!open_.empty()) fail("the program ends within control flow");
    noteMainEnd();
  }

  void noteMainEnd() {
    // Only the first call counts: with an endmain at 12, a function at 13 and the end at 30,
    // mainEnd stays 12.
    if (!std::exchange(isMainOver_, true)) result_.mainEnd = last();
  }

  void noteTemps(const Statement& statement) {
    for (const Destination& destination : statement.destinations) noteTemp(destination);
    for (const Source& source : statement.sources) noteTemp(source);
  }

  void noteTemp(const Operand& operand) {
    if (operand.file == RegisterFile::Temp)
      result_.freeTemp = std::max(result_.freeTemp, operand.number() + 1);
    for (const Index* index : {&operand.index, &operand.second})
      if (index->baseRegister) noteTemp(*index->baseRegister);
  }

  TokenReader& tokens_;
  Outline result_;
  std::vector<Open> open_;
  uint32_t openCounts_[5] = {};
  uint32_t openMacros_ = 0;
  bool isMainOver_ = false;
};

}  // namespace

Outline outline(TokenReader& tokens, size_t position) { return Scanner(tokens).scan(position); }

// Gives the number of nodes that the main program would have with each call replaced by its
// function's body. Sizes are settled from the functions without calls upwards, so a routine is
// added to its callers only once its own size is final. With 100 nodes and two calls of a function
// of 10, which calls one of 5, the function grows to 15 and the program to 130, with depth 2.
std::optional<uint64_t> sizeWithoutCalls(const Outline& outline, uint32_t maxDepth) {
  struct Routine {
    uint64_t size = 0;
    uint32_t depth = 0;
    size_t openCalls = 0;         // whose function's size isn't known yet
    std::vector<size_t> callers;  // one for each call
  };
  std::vector<Routine> routines(1 + outline.functions.size());  // the program, then the functions
  const auto routineAt = [&](uint32_t node) {
    const auto& functions = outline.functions;
    // Functions were noted in the order of the stream, so they are sorted. With functions at 20
    // and 35, node 10 belongs to routine 0, node 20 to 1 and node 40 to 2.
    return static_cast<size_t>(std::upper_bound(functions.begin(), functions.end(), node) -
                               functions.begin());
  };
  routines[0].size = outline.mainEnd;
  for (size_t i = 0; i < outline.functions.size(); ++i)
    routines[i + 1].size = outline.nodes[outline.functions[i]].end - outline.functions[i];
  for (const Outline::Call& call : outline.calls) {
    const auto function = outline.functionOf.find(call.label);
    if (function == outline.functionOf.end()) continue;
    const size_t caller = routineAt(call.node);
    ++routines[caller].openCalls;
    // A function called twice by the same routine lists it twice, which matches the count of open
    // calls and adds the size twice.
    routines[routineAt(function->second)].callers.push_back(caller);
  }

  std::vector<size_t> known;
  for (size_t i = 0; i < routines.size(); ++i)
    if (routines[i].openCalls == 0) known.push_back(i);
  // The list grows during the loop, so it is walked by index; an iterator could become invalid.
  for (size_t i = 0; i < known.size(); ++i) {
    const Routine& callee = routines[known[i]];
    for (const size_t caller : callee.callers) {
      Routine& routine = routines[caller];
      constexpr uint64_t kHuge = uint64_t{1} << 32;
      // Calls of calls can multiply sizes at each level. The cap keeps the sums from overflowing.
      routine.size = std::min(routine.size + callee.size, kHuge);
      routine.depth = std::max(routine.depth, callee.depth + 1);
      if (--routine.openCalls == 0) known.push_back(caller);
    }
  }
  // Routines that call each other in a circle never become known, so open calls remain if the
  // program reaches one. A circle that it doesn't reach has no effect.
  if (routines[0].openCalls != 0 || routines[0].depth > maxDepth) return {};
  return routines[0].size;
}

}  // namespace ilc::kivil
