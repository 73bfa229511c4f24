// What the instructions on buffers and on images have in common.
#pragma once
#include "descriptors.h"
#include "wave_state.h"

namespace wave {

// `field` is the instruction's, which counts registers in fours.
template <size_t size>
Descriptor<size> readDescriptor(Wave& w, unsigned field) {
  const unsigned first = 4 * field;
  Descriptor<size> descriptor;
  for (unsigned n = 0; n < size; ++n) descriptor.words[n] = w.readScalar(first + n);
  w.hazards.check(Hazard::ScalarToVectorMemory, first, size);
  return descriptor;
}

// From now on the access owns the registers of its result and of its data.
void issueVectorMemory(Wave&, const Instruction&, Order, unsigned resultWords, unsigned dataWords);

}  // namespace wave
