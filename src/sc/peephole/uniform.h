#pragma once
#include "sc/peephole/uses.h"

// Values that are the same in all lanes.
namespace sc {

// Gives SCINST_UNIFORM to the instructions whose results all lanes share, and to branches that they all take
// the same way. Needs the lists of uses.
void FindUniformInsts(SCCFG* cfg);
// The same for an instruction that is new, and part of what stands for an older one.
void SetUniformFlag(SCInst* inst, bool oldWasUniform);

// Keeps uniform phis in scalar registers, so that the rules can move their readers to the scalar unit.
class UniformPhis {
 public:
  explicit UniformPhis(SCCFG* cfg);

  // Before the rules are applied: makes them scalar on trial, although their sources may be vectors.
  void ConvertUniformPhis();
  // Afterwards: one that still has vector sources reads their first lane, or is a vector again.
  void LegalizeUniformPhis();

 private:
  enum class State : uint8_t { Other, OnTrial, Wanted };

  State& StateOf(const SCInst* phi) { return states_[phi->id]; }
  void KeepScalarPairs();
  void FindWanted();
  bool HasToBeVector(const SCInst* phi);
  void TurnBack(SCInst* phi, Vector<SCInst*>* open);

  SCCFG* const cfg_;
  Arena* const arena_;
  Vector<SCInst*> phis_;
  Vector<State> states_;  // by instruction
};

}  // namespace sc
