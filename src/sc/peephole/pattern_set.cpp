// Finds the rules for an operation.
#include "sc/peephole/pattern_set.h"

#include "sc/peephole/patterns/families.h"

namespace sc {

SCPatterns& SCPatterns::InitPatterns(CompilerBase* compiler) {
  if (!compiler->patterns) compiler->patterns = compiler->patternArena.New<SCPatterns>(compiler);
  return *compiler->patterns;
}

const SCPatterns::List* SCPatterns::CreatePatterns(SCOpcode opcode) {
  auto* list = compiler_->patternArena.New<List>(&compiler_->patternArena);
  const uint64_t bit = OpcodeNameBit(SCOpcodeInfoTable::Get(opcode).mnemonic);
  for (const RuleFamily* family : kRuleFamilies)
    for (const Rule& rule : *family) {
      if (!(rule.rootBits & bit) || !ListHasOpcode(rule.rootOpcodes, opcode)) continue;
      const PeepholePattern*& pattern = patterns_[static_cast<size_t>(rule.position)];
      if (!pattern) pattern = ReadPattern(rule, compiler_);
      list->push_back(pattern);
    }
  std::sort(list->begin(), list->end(), [](const PeepholePattern* a, const PeepholePattern* b) {
    return a->rule.position < b->rule.position;
  });
  return list;
}

}  // namespace sc
