#pragma once
#include "sc/core/compiler.h"

namespace ilc {

// What an attempt to compile a program may do.
struct CompileMode {
  bool inlineCalls = true;  // a function's statements stand in place of its calls
  bool mayBeLong = false;   // even if the program gets very long
  // Of the chips that issue groups: less of it leaves the allocator more freedom.
  enum Schedule : uint8_t { Full, WithoutPlaces, Plain } schedule = Full;
  bool arraysInRegisters = true;
  bool unrollsLoops = true;
  // Loops whose turns are counted run without tests, but need the stack of execution masks.
  bool countsLoops = true;
  uint32_t stepsLeftOut = 0;  // of the optimiser: those that let values live longer
};

// Decides after an error whether the program is worth another attempt, in another mode.
class RetryManager {
 public:
  RetryManager(const sc::Options& options, bool issuesGroups);

  const CompileMode& mode() const { return mode_; }
  void NoteCalls(bool areKept) { hasCalls_ = areKept; }
  // Switches off what the mode leaves out.
  void Restrict(sc::Options& options) const;
  bool DecideOnRetry(sc::ErrorCode error);

 private:
  CompileMode mode_;
  bool hasCalls_ = false;
  const bool issuesGroups_;
  int32_t attemptsLeft_;
};

// Compiles token streams of KIVIL: from the statements to the IL compiler's own IR (il2ir), through its steps
// (pipeline.cpp), and on to device code. One serves a client handle. Nothing is thrown by these two; they
// return SCERR_NONE and the filled record, or what went wrong.
class Compiler : public sc::CompilerBase {
 public:
  using sc::CompilerBase::CompilerBase;

  sc::ErrorCode CompileShader(const _SC_SRCSHADER& source, _SC_HWSHADER* record);
  // Two shaders that run as one.
  sc::ErrorCode MergeShaderPair(const _SC_SRCSHADER& first, const _SC_SRCSHADER& second,
                                _SC_HWSHADER* record);

 private:
  // `second` is null, or goes on with the results of the first.
  sc::ErrorCode CompileShaders(const _SC_SRCSHADER& source, const _SC_SRCSHADER* second,
                               _SC_HWSHADER* record);
  void Compile(const _SC_SRCSHADER& source, const _SC_SRCSHADER* second, RetryManager& retry,
               _SC_HWSHADER* record);
};

}  // namespace ilc
