#pragma once
#include <optional>

#include "sc/ir/cfg.h"

// Values that change by the same amount in each iteration of a loop, and the passes that make use of them.
// These take the graph as the translation leaves it, before anybody reads past copies.
namespace sc {

// Replaces products of an induction variable and a value that its loop doesn't change by new induction
// variables. True when there was one.
bool ReduceStrength(SCCFG* cfg);

// Gives addresses in group memory that advance with a loop counters of their own. Stands behind the passes
// that look for uniform values.
bool CountGroupAddresses(SCCFG* cfg);

// Lets loops with a known number of iterations count them in a scalar register and, under SCFLAG_UNROLL,
// unrolls them. Returns how many were unrolled.
int ConvertCountedLoops(SCCFG* cfg);

// ---- what the passes ask ----

// A phi of a loop's header, to which each iteration adds something that the loop doesn't change.
struct InductionVariable {
  WhileLoop* loop;
  SCInst* phi;
  SCInst* update;    // adds or subtracts
  uint32_t stepSrc;  // the update's source that isn't the variable

  bool IsFloat() const { return update->Info().inputType == SCTYPE_FLOAT; }
  bool Subtracts() const { return update->Is(op::v_sub_i32, op::s_sub_i32, op::v_sub_f32); }
};

// The sources of a loop header's phis.
constexpr uint32_t kEntryEdge = 0;
constexpr uint32_t kBackEdge = 1;

// The variable whose phi or update an instruction is.
std::optional<InductionVariable> FindInductionVariable(SCInst* inst);

inline uint32_t DwordOf(const SCInst::src_desc& immediate) {
  return static_cast<uint32_t>(BytesOfImmed(immediate.operand->Immed(), immediate.subLoc, 4));
}
// What a source reads once copies, and phis of one value, are looked through.
SCInst::src_desc OriginOf(const SCInst* inst, uint32_t src);
// The instruction whose whole first result a source passes on unchanged; null when there is none.
SCInst* OriginDefOf(const SCInst* inst, uint32_t src);
// The dword that a source always has, before its modifiers.
std::optional<uint32_t> ConstantOf(const SCInst* inst, uint32_t src);
// What to read before a loop in place of a source that is the same in all its iterations.
std::optional<SCInst::src_desc> InvariantOf(const SCInst* inst, uint32_t src, const WhileLoop* loop);

// One result, which is neither clamped nor scaled nor put into a part of its register.
bool HasPlainResult(const SCInst* inst);
bool IsInLoop(const SCBlock* block, const WhileLoop* loop);
bool IsHeaderPhi(const SCInst* inst, const WhileLoop* loop);

// The block that stands before a loop and leads only there; it is made if need be.
SCBlock* MakePreheader(WhileLoop* loop);

// The if that is a loop's only exit edge, when every iteration comes by it and its break does nothing else.
IfWithBreak* FindExitTest(const WhileLoop* loop);

constexpr int32_t kMostTrips = 4095;
// How often the test lets lanes stay before they leave. Nothing when that is unknown or above kMostTrips.
std::optional<int32_t> ComputeTripCount(const WhileLoop* loop, const IfWithBreak* test);

// ---- how far to unroll ----

struct LoopSize {
  int32_t instructions = 0;
  int32_t vectorAlu = 0;  // among them
};

// How many iterations become one: all of them, a divisor of their number, or nothing for a loop that stays as
// it is. `budget` bounds the instructions of the result.
std::optional<int32_t> ComputeUnrollFactor(const WhileLoop* loop, LoopSize size, int32_t trips,
                                           int32_t budget);

}  // namespace sc
