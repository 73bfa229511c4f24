#pragma once
#include <map>
#include <vector>

#include "sc/ir/cfg.h"

namespace sc {

// Tells which definition a name stands for in the IR's text. Registers and memory tokens may have several: a
// name in a source then means the one that reaches the place.
class SCReachingNames {
 public:
  using Name = std::pair<SCRegType, int32_t>;

  // The instructions have their results already.
  explicit SCReachingNames(const SCCFG& cfg);

  // The definition that source i of an instruction sees under a name, null when there is none.
  SCOperand* Find(const SCInst& reader, uint32_t i, const Name& name);
  // Definitions of a name are counted from 1, in the order of the text. Null and 0 when there is none.
  SCOperand* GetDefinition(const Name& name, uint32_t number) const;
  uint32_t GetNumber(const SCOperand& operand) const;

 private:
  // Instructions are counted in the order of the text.
  struct Definition {
    SCOperand* operand;
    uint32_t place;
  };
  struct Range {
    uint32_t first = 0;
    uint32_t end = 0;
  };

  SCOperand* FindInBlock(const Name& name, const SCBlock& block, uint32_t before) const;
  SCOperand* FindAbove(const Name& name, const SCBlock& block);

  std::map<Name, std::vector<Definition>> definitions_;
  std::map<std::pair<Name, uint32_t>, SCOperand*> atEntry_;  // by name and block id, as far as known
  std::vector<uint32_t> places_;                             // by instruction id
  std::vector<Range> blocks_;                                // by block id
};

}  // namespace sc
