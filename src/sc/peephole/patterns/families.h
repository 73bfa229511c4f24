#pragma once
#include "sc/peephole/rule.h"

// The rules, one family to a file.
namespace sc {

extern const RuleFamily kMultiplyAddRules;
extern const RuleFamily kMultiplyRules;
extern const RuleFamily kMergeRules;
extern const RuleFamily kMaskLogicRules;
extern const RuleFamily kSelectRules;
extern const RuleFamily kCompareRules;
extern const RuleFamily kSelectFoldingRules;
extern const RuleFamily kOffsetRules;
extern const RuleFamily kBufferAccessRules;
extern const RuleFamily kHalfAndImageRules;
extern const RuleFamily kScalarUnitRules;
extern const RuleFamily kShiftRules;
extern const RuleFamily kBitFieldRules;
extern const RuleFamily kMaskRules;
extern const RuleFamily kLogicRules;
extern const RuleFamily kSumRules;
extern const RuleFamily kMinMaxRules;
extern const RuleFamily kOutputModifierRules;
extern const RuleFamily kPermuteRules;
extern const RuleFamily kLaneRules;

inline constexpr const RuleFamily* kRuleFamilies[] = {
    &kMultiplyAddRules, &kMultiplyRules,      &kMergeRules,          &kMaskLogicRules,    &kSelectRules,
    &kCompareRules,     &kSelectFoldingRules, &kOffsetRules,         &kBufferAccessRules, &kHalfAndImageRules,
    &kScalarUnitRules,  &kShiftRules,         &kBitFieldRules,       &kMaskRules,         &kLogicRules,
    &kSumRules,         &kMinMaxRules,        &kOutputModifierRules, &kPermuteRules,      &kLaneRules,
};

}  // namespace sc
