#pragma once
#include <random>
#include <vector>

#include "sc/ir/builder.h"
#include "sc/peephole/rule.h"

using namespace sc;

// All rules, by their position.
const std::vector<const Rule*>& AllRules();

// Applies one rule, and no other, at the first instruction where it fits. False when there is none.
bool ApplyRule(const PeepholePattern& pattern, SCCFG* cfg);

// Its graphs have neither accesses nor branches, and so can be made from the rule alone.
bool IsArithmetic(const PeepholePattern& pattern);

// What the graphs read. Each has eight bytes.
struct RuleInputs {
  std::vector<SCOperand*> vectors, scalars, masks;
};

// Makes graphs at random that have the shape which a rule looks for. Their constants are those that programs
// have, and related to each other, so that now and then the rule's conditions hold.
class RuleInstances {
 public:
  // Tame floats are small multiples of a half, which all ways of computing agree on.
  RuleInstances(const PeepholePattern& pattern, bool tame, uint32_t seed)
      : pattern_(pattern), tame_(tame), random_(seed) {}

  // Fills the block with a graph and returns its root.
  SCInst* Write(SCBlock* block, const RuleInputs& inputs);
  // For an input: a value that is likely to meet the last graph's constants and corners.
  uint64_t InputValue();
  // Whether a result of the last graph's root may stand for another.
  bool Agree(uint64_t before, uint64_t after) const;

 private:
  uint32_t Below(size_t limit) { return static_cast<uint32_t>(random_() % limit); }
  bool OneIn(uint32_t count) { return Below(count) == 0; }
  template <class T>
  T Pick(std::initializer_list<T> values) {
    return values.begin()[Below(values.size())];
  }

  SCInst* WriteInst(const PatternInst& wanted, SCBuilder& b);
  void SetAttributes(const PatternInst& wanted, SCInst* inst);
  void SetSource(SCInst* inst, uint32_t i, const PatternOperand& wanted, SCBuilder& b);
  SCInst::src_desc NewValue(SCInst* inst, uint32_t i, PatternOperand::Kinds kinds, SCBuilder& b);
  SCOperand* Computed(const SCInst::src_desc& input, SCBuilder& b);
  uint64_t Constant(const SCInst* inst, uint32_t i);
  uint32_t Word();
  uint32_t Selector();
  uint64_t Float(uint32_t width);

  const PeepholePattern& pattern_;
  const bool tame_;
  std::mt19937_64 random_;

  // Of the last graph.
  const RuleInputs* inputs_ = nullptr;
  uint32_t alternative_ = 0;
  enum class Style { Mixed, Small, Bytes } style_ = Style::Mixed;
  std::vector<SCInst*> insts_;
  std::vector<SCInst::src_desc> values_;  // by the slots of letters
  std::vector<uint32_t> constants_;
  uint32_t floatWidth_ = 0;  // 0: it has no floats
  // The last graph's result. A compile may remove the instruction.
  uint32_t resultWidth_ = 0;
  bool isFloat_ = false;
  bool isLegacy_ = false;
};
