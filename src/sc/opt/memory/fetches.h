#pragma once
#include "sc/ir/cfg.h"

// Ways to load with fewer instructions or into fewer registers. The pass list uses the first for a kernel's
// arguments only, and not the second.
namespace sc {

struct FetchKind;

// Loads of one block that differ only in their offsets, so that neighbours can become one wider load.
class MergeFetch {
 public:
  static bool IsFetch(const SCInst* inst);
  // The others are compared with this fetch, which still has to be added itself. Those that are joined lie at
  // most so many instructions apart.
  explicit MergeFetch(const SCInst* reference, int32_t farthest = 16);

  bool IsInGroup(const SCInst* load) const;
  // `position` counts the block's instructions.
  void AddToGroup(SCInst* load, int32_t position);
  // Returns how many loads fewer there are.
  uint32_t MergeElements();

 private:
  struct Element {
    SCInst* load;
    uint32_t offset;
    uint32_t size;
    int32_t position;
  };
  struct Run {
    const Element* first;
    uint32_t count;

    const Element* begin() const { return first; }
    const Element* end() const { return first + count; }
    uint32_t size() const { return end()[-1].offset + end()[-1].size - first->offset; }
  };

  Run FindRun(uint32_t start) const;
  SCOpcode OpcodeFor(uint32_t size) const;
  SCInst* CreateFetch(const SCInst* like, uint32_t offset, uint32_t size) const;
  void Merge(const Run& run) const;

  const SCInst* const reference_;
  const FetchKind* const kind_;
  const int32_t farthest_;
  Vector<Element> elements_;  // by offset
};

// Lets image samples fetch only the channels that are read. True when one became narrower.
bool ReduceLoadWidths(SCCFG* cfg);

}  // namespace sc
