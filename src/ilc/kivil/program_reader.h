// Hands out a program's statements for translation, with simpler control flow than the stream has:
//
//   - In place of a call stand the function's statements, unless calls are kept, as they are where the
//   program
//     would be far too long without them. A function from whose inner statements "ret_dyn" returns ends with
//     "endfunc"; the values of both hold the same number, and that of the return the loops that it leaves.
//   - Conditional breaks, continues, returns and calls are an if with the jump in it.
//   - A switch is "switch", its cases, maybe "default" with its statements, and "endswitch". Each case is
//     "case", its statements and `il_end_case`. Where a case falls through, the next one's statements follow
//     in it, and come again in their own case. Many cases come in the order of their values, which "switch"
//     lists then.
//   - What can't be reached is left out, as is the other side of an if whose condition is known.
//
// Comments, uncalled functions and definitions of macros don't appear.
#pragma once
#include <deque>

#include "ilc/kivil/outline.h"

namespace ilc::kivil {

class ProgramReader {
 public:
  struct Options {
    bool keepCalls = false;         // the functions then follow behind "endmain", each from "func" to "ret"
    bool mayBeLong = false;         // without calls: then only endless programs keep them
    bool dropDefinitions = false;   // constant registers are the client's
    bool decideConditions = false;  // by the constants that the program defines, if they aren't dropped
  };

  // The constructor and `next` throw a ProgramFault.
  ProgramReader(const uint32_t* tokens, size_t count, const Options& options);
  bool next(Statement& statement);

  Version version() const { return Version(tokens_.tokens()[program_ + 1]); }
  const Constants& constants() const { return outline_.constants; }
  // Constants that the client knows: before the first statement is taken.
  void fallBackOn(const Constants* others) { outline_.constants.fallBackOn(others); }
  bool keepsCalls() const { return options_.keepCalls; }
  bool hasFunction(uint32_t label) const { return outline_.functionOf.count(label) != 0; }
  // Where the statement stands in the stream, in words. Those that were made stand where their reason does.
  size_t positionOf(const Statement& statement) const { return statement.tokens - tokens_.tokens(); }

 private:
  // A piece of the program that is being handed out. The innermost is the last.
  struct Frame {
    enum Kind : uint8_t {
      Main,
      Function,
      Phase,
      Call,
      Known,  // the side of an if that is always taken
      If,
      Jump,  // an if that was made for a jump
      Loop,
      Switch,
      Case,
      Default
    };

    Kind kind;
    uint32_t next, end;  // nodes
    uint32_t opener;
    uint32_t defaultLabel = 0;  // of a switch: its default, which comes last
    bool hasDynamicReturn = false;
  };

  size_t findProgram();
  Statement read(uint32_t node);
  Statement make(Opcode opcode, uint32_t node);
  void put(Statement statement) { pending_.push_back(std::move(statement)); }
  void push(Frame::Kind kind, uint32_t next, uint32_t end, uint32_t opener) {
    frames_.push_back({kind, next, end, opener});
  }

  void step();
  void handle(uint32_t node);
  void close();
  void closePhase();
  void handleSwitch(uint32_t node);
  void stepSwitch();
  void passLabels();

  void handleIf(uint32_t node);
  std::optional<bool> decide(const Statement& condition) const;
  void handleConditionalJump(uint32_t node, Opcode condition);
  void handleBreak(uint32_t node);
  void handleReturn(uint32_t node);
  void handleCall(uint32_t node, uint32_t label);
  void handleKill(uint32_t node);
  void initSharedRegisters(uint32_t node);

  void leave(size_t frame);
  void skipRest();

  TokenReader tokens_;
  Options options_;
  size_t program_;
  Outline outline_;
  size_t maxSteps_, steps_ = 0;
  size_t nextFunction_ = 0;
  uint32_t callDepth_ = 0;
  std::vector<Frame> frames_;
  std::vector<std::vector<uint32_t>> cases_;  // to come of each switch, from the last one to the next
  std::deque<Statement> pending_;
};

}  // namespace ilc::kivil
