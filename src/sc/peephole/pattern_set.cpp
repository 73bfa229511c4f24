// Finds the rules for an operation.
#include "sc/peephole/pattern_set.h"

#include <cstdlib>

#include "sc/peephole/patterns/families.h"
#include "sc/target/target_info.h"
#include "support/unloading.h"

namespace sc {
namespace {

// No client's memory lives as long as the process.
_SC_SC2CLIENT_INTERFACE HeapClient() {
  _SC_SC2CLIENT_INTERFACE client = {};
  client.allocSysMem = [](void*, uint32_t size) { return std::malloc(size); };
  client.freeSysMem = [](void*, void* memory) {
    std::free(memory);
    return int32_t{0};
  };
  return client;
}

Patterns* ofProcess = nullptr;

__attribute__((destructor)) void ReleasePatterns() {
  if (!kcl::isProcessEnding()) delete ofProcess;
}

}  // namespace

Patterns& Patterns::OfProcess() {
  static Patterns& made = *(ofProcess = new Patterns);
  return made;
}

Patterns::Patterns() : reader_(HeapClient(), SCCHIP_SABREL), patterns_(&reader_.irArena) {
  reader_.target = reader_.irArena.New<TargetInfo>(&reader_);
}

const Patterns::List& Patterns::CreatePatterns(SCOpcode opcode) {
  const std::lock_guard lock(mutex_);
  if (const List* made = lists_[opcode]) return *made;  // meanwhile, by another thread
  auto* list = reader_.irArena.New<List>(&reader_.irArena);
  const uint64_t bit = OpcodeNameBit(SCOpcodeInfoTable::Get(opcode).mnemonic);
  uint32_t next = 0;
  for (const RuleFamily* family : kRuleFamilies)
    for (const Rule& rule : *family) {
      const uint32_t number = next++;
      if (!(rule.rootBits & bit) || !ListHasOpcode(rule.rootOpcodes, opcode)) continue;
      const PeepholePattern*& pattern = patterns_[number];
      if (!pattern) pattern = ReadPattern(rule, &reader_);
      list->push_back(pattern);
    }
  std::sort(list->begin(), list->end(), [](const PeepholePattern* a, const PeepholePattern* b) {
    return a->rule.position < b->rule.position;
  });
  lists_[opcode].store(list, std::memory_order_release);
  return *list;
}

}  // namespace sc
