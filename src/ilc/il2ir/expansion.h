#pragma once
#include <memory>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "ilc/il2ir/translations.h"
#include "ilc/ir/channels.h"
#include "ilc/ir/constant.h"

namespace ilc::il2ir {

// A sequence of instructions in place of one of KIVIL, read from a row of expansions.def.
struct Expansion {
  enum class Place : uint8_t { Source, Destination, Temp, Literal };

  struct Operand {
    Place place = Place::Literal;
    uint8_t number = 0;  // of the source or temporary
    uint8_t row = 0;     // of a matrix: so many registers behind the operand's own
    bool negate = false;
    bool absolute = false;
    SwizzleOrMaskInfo swizzle = kXYZW;
    Konst literal[4];
  };
  struct Step {
    Op op = IrMovFloat;  // IrNone: a loop ends
    Place place = Place::Temp;
    uint8_t number = 0;
    uint8_t row = 0;
    SwizzleOrMaskInfo mask = kWriteAll;
    std::vector<Operand> sources;
  };
  std::vector<Step> steps;
  uint8_t temps = 0;
};

// Reads the rows that a program needs, when it first does.
class Expansions {
 public:
  // `control` is the instruction's control field, which chooses among alternatives.
  const Expansion& Find(ExpansionId id, uint32_t control);

 private:
  std::unordered_map<uint32_t, std::unique_ptr<Expansion>> read_;
};

}  // namespace ilc::il2ir
