/*
 * Reports a broken wait-state rule by throwing Trouble. The message joins what the instruction
 * touched with the distance from the recorded slot and the depth the rule demands.
 */
#include "hazards.h"

#include "wave_state.h"

namespace wave {

void Hazards::fail(Hazard hazard, unsigned number) {
  std::string name;
  switch (hazard) {
    case Hazard::VectorToOtherLanes:
      name = "reads v" + std::to_string(number);
      break;
    case Hazard::StoreToVector:
      name = "overwrites the stored v" + std::to_string(number);
      break;
    case Hazard::ScalarToVectorMemory:
      name = "reads scalar register " + std::to_string(number);
      break;
    case Hazard::ExecToOtherLanes:
      name = "reads exec";
      break;
    case Hazard::M0ToDataShare:
      name = "reads m0";
      break;
    case Hazard::ModeToMode:
      name = "writes the hardware register again";
      break;
  }
  // Adjacent instructions have no wait state between them: slot 10 and now_ 11 give 0.
  uint64_t passed = now_ - slot(hazard, number) - 1;
  throw Trouble(name + " after " + std::to_string(passed) + " wait states, but the chip needs " +
                std::to_string(depth(hazard)));
}

}  // namespace wave
