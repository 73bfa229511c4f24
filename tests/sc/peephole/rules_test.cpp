// Both sides of every rule of pure arithmetic compute the same in the interpreter.
#include <gtest/gtest.h>

#include "sc/interp.h"
#include "sc/ir/print.h"
#include "sc/peephole/pattern_set.h"
#include "sc/peephole/rule_program.h"

namespace {

TEST(PeepholeRules, HaveEachPositionOnce) {
  // The list is sorted, so equal positions would be neighbours and fail the strict comparison.
  for (size_t i = 1; i < AllRules().size(); ++i)
    EXPECT_LT(AllRules()[i - 1]->position, AllRules()[i]->position) << AllRules()[i]->name;
}

TEST(PeepholeRules, AreFiledUnderEachOperationOfTheirRoot) {
  RuleProgram program(SCCHIP_BRIMMEL, "B0\n");
  Patterns patterns;
  // Makes an instruction for each opcode that the root may have and looks it up. A count of 0
  // means the rule would never be tried there, and 2 that it is filed twice.
  for (const Rule* rule : AllRules()) {
    const PeepholePattern& pattern = program.Read(*rule);
    for (const SCOpcode opcode : pattern.srcInsts[pattern.Root()]->opcodes) {
      const Patterns::List& list = patterns.GetPatternsForInst(MakeSCInst(program.compiler, opcode));
      EXPECT_EQ(std::count_if(list.begin(), list.end(), [&](auto* filed) { return &filed->rule == rule; }), 1)
          << rule->name;
    }
  }
}

// Tries one rule on random graphs: interprets a graph, applies the rule, interprets it again with
// the same inputs and compares the results.
class RuleTrial {
 public:
  // Legacy operations in the rule's target decide the chip. The position serves as the seed, so a
  // failure comes back on the next run.
  RuleTrial(const Rule& rule, bool ieee)
      : program_(rule.to.find("_legacy") == std::string_view::npos ? SCCHIP_BRIMMEL : SCCHIP_SABREL, "B0\n",
                 ieee),
        pattern_(program_.Read(rule)),
        instances_(pattern_, !ieee, static_cast<uint32_t>(rule.position)),
        group_(*program_.cfg(), memory_, 1) {
    // The order matters: all_ repeats vector, scalar, mask, and TryOne finds the masks at 2, 5 and
    // 8.
    for (int i = 0; i < 3; ++i) {
      inputs_.vectors.push_back(NewInput(SCREG_VTEMP));
      inputs_.scalars.push_back(NewInput(SCREG_STEMP));
      inputs_.masks.push_back(NewInput(SCREG_BOOL));
    }
  }

  // Returns how many graphs the rule was applied to.
  int Run(int wanted, int tries) {
    int applied = 0;
    // Ends with enough graphs, no tries left or a first failure, so one wrong rule doesn't flood
    // the log.
    for (; applied < wanted && tries > 0 && !testing::Test::HasFailure(); --tries) applied += TryOne();
    return applied;
  }

 private:
  static constexpr int kValuesPerGraph = 12;
  using Values = std::vector<uint64_t>;

  SCOperand* NewInput(SCRegType kind) {
    all_.push_back(program_.compiler->irArena.New<SCOperand>(kind, program_.compiler->NewTemp(kind), 8));
    return all_.back();
  }

  // Most random graphs may miss the rule's conditions, so the match is tested before anything is
  // interpreted.
  bool Fits(SCInst* root) {
    Signs signs(program_.cfg());
    MatchState state(program_.compiler, &signs);
    return MatchPattern(pattern_, root, -1, &state);
  }

  bool TryOne() {
    SCInst* root = instances_.Write(program_.cfg()->GetMainEntry(), inputs_);
    if (!Fits(root)) return false;
    // The operand is kept, not the instruction: the rule may delete the root, and its replacement
    // has to write the same operand.
    const SCOperand* result = root->Dst();
    const std::string before = ToText(*program_.cfg());
    // All expected values must be there before the rule changes the graph, as the old one is gone
    // afterwards.
    std::vector<std::pair<Values, uint64_t>> cases(kValuesPerGraph);
    for (auto& [values, expected] : cases) {
      for (size_t i = 0; i < all_.size(); ++i) values.push_back(instances_.InputValue());
      // Masks get plain random bits in place of numbers made for the graph's constants.
      for (size_t i = 2; i < all_.size(); i += 3) values[i] = masks_();
      expected = Interpret(values, result);
    }
    if (!ApplyRule(pattern_, program_.cfg())) return false;
    for (const auto& [values, expected] : cases)
      if (const uint64_t actual = Interpret(values, result); !instances_.Agree(expected, actual)) {
        ADD_FAILURE() << before << "gives " << std::hex << expected << ", but\n"
                      << ToText(*program_.cfg()) << "gives " << actual << " with " << Described(values);
        break;
      }
    return true;
  }

  uint64_t Interpret(const Values& values, const SCOperand* result) {
    for (size_t i = 0; i < all_.size(); ++i) group_.Set(all_[i], values[i]);
    group_.Run();
    // The group has a single work-item, so just bit 0 of a mask counts. Other results are cut to
    // their size, since eight bytes are read.
    return result->kind == SCREG_BOOL ? group_.Get<uint64_t>(result) & 1
                                      : BytesOfImmed(group_.Get<uint64_t>(result), 0, result->size);
  }

  std::string Described(const Values& values) const {
    std::ostringstream text;
    for (size_t i = 0; i < all_.size(); ++i)
      text << ToText(*all_[i]) << " = " << std::hex << values[i] << "  ";
    return text.str();
  }

  // Members are constructed in this order, and later ones need earlier ones: the pattern is read
  // by the program, the instances refer to the pattern, and the group refers to the graph and the
  // memory.
  RuleProgram program_;
  const PeepholePattern& pattern_;
  RuleInstances instances_;
  RuleInputs inputs_;
  std::vector<SCOperand*> all_;
  std::mt19937_64 masks_;
  IRMemory memory_;
  IRGroup group_;
};

// Rules that read other lanes are left to the device.
std::vector<const Rule*> InterpretedRules() {
  // Patterns are read with this local program, but the pointers returned lead to the rules
  // themselves and outlive it.
  RuleProgram program(SCCHIP_BRIMMEL, "B0\n");
  std::vector<const Rule*> rules;
  for (const Rule* rule : AllRules())
    if (IsArithmetic(program.Read(*rule)) && rule->rootOpcodes != "v_receivelane_b32") rules.push_back(rule);
  return rules;
}

class PeepholeRule : public testing::TestWithParam<const Rule*> {};

// With IEEE arithmetic on all sorts of values; without it, and where a rule needs that, on tame ones.
TEST_P(PeepholeRule, KeepsTheResult) {
  constexpr int kGraphs = 32, kTries = 8000;
  const Rule& rule = *GetParam();
  const bool hasFloats =
      rule.from.find("_f") != std::string_view::npos || rule.from.find("omod") != std::string_view::npos;
  // An exact rule may go through 8000 graphs to find 32 that fit, while others get 32 tries here.
  // A rule that doesn't fit with IEEE arithmetic can still be counted by the second run.
  int applied = RuleTrial(rule, true).Run(kGraphs, rule.exact ? kTries : kGraphs);
  if (hasFloats) applied += RuleTrial(rule, false).Run(kGraphs / 2, kTries / 2);
  EXPECT_GT(applied, 0);
}

INSTANTIATE_TEST_SUITE_P(All, PeepholeRule, testing::ValuesIn(InterpretedRules()),
                         [](const auto& info) { return std::string(info.param->name); });

}  // namespace
