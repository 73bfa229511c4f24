#include "ilc/chip/marb/target.h"

namespace ilc {
namespace {

constexpr ChipFacts Facts() {
  ChipFacts chip;
  chip.generation = Generation::Marb;
  chip.numUavs = 12;
  chip.sharedMemoryBytes = 32768;
  chip.ieeeFloatMath = true;
  chip.atomicCompareChannel = 3;
  return chip;
}

class MarbTarget final : public HwLimits {
 public:
  explicit MarbTarget(sc::CompilerBase* compiler) : HwLimits(Facts(), compiler) {}
};

}  // namespace

HwLimits* NewMarbTarget(sc::CompilerBase* compiler) { return compiler->irArena.New<MarbTarget>(compiler); }

}  // namespace ilc
