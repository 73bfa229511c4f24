#pragma once
#include "sc/ir/builder.h"
#include "sc/opt/memory/wide_values.h"

// What the scalar unit can compute of a 64-bit value, although the lanes do.
namespace sc {

class ScalarValues {
 public:
  explicit ScalarValues(const SCCFG* cfg);

  // The last of the instructions that a value is made of, if the scalar unit can compute it before `reader`;
  // constants need none.
  struct Source {
    bool isShared;
    SCInst* last;
  };
  Source Find(const Half& half, const SCBlock* reader, uint32_t depth = 0) const;
  Source Find(const Wide& value, const SCBlock* reader) const {
    return Later(Find(value.lo, reader), Find(value.hi, reader));
  }
  Source Later(const Source& a, const Source& b) const;

  // Where an instruction stands in the layout.
  uint32_t PlaceOf(const SCInst* inst) const { return places_[inst->id]; }
  void SetPlace(const SCInst* inst, uint32_t place) { places_[inst->id] = place; }

 private:
  Vector<uint32_t> places_;  // by instruction
};

SCSource Read(const Half& half);
// Writes what computes a value that was found.
SCSource ComputeScalar(SCBuilder& b, const Wide& value);

}  // namespace sc
