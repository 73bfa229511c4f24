#include "sc/analysis/register_room.h"

#include <algorithm>

#include "sc/core/compiler.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

struct Registers {
  uint32_t all;       // for the waves that run side by side
  uint32_t unit;      // a wave gets multiples of it
  uint32_t reserved;  // the scheduler and the allocator take some more than what is live
};
constexpr Registers kVectors = {256, 4, 8}, kScalars = {512, 8, 12};

uint32_t LeftOf(const Registers& registers, uint32_t used, int limit) {
  constexpr uint32_t kMostWaves = 10;
  for (uint32_t waves = kMostWaves; waves > 0; --waves) {
    const uint32_t most =
        std::min(registers.all / waves / registers.unit * registers.unit, static_cast<uint32_t>(limit));
    if (used <= most) return std::max(most, used + registers.reserved) - used - registers.reserved;
  }
  return 0;
}

}  // namespace

bool RegisterRoom::Take(const CFRegion* loop, uint32_t Pressure::*kind) {
  // To count what lives in each block of a very large program takes longer than all other steps.
  constexpr uint32_t kMostBlocks = 10000;
  if (cfg_->NumBlockIds() > kMostBlocks) return false;
  uint32_t& left = In(loop).*kind;
  return left > 0 && left--;
}

Pressure& RegisterRoom::In(const CFRegion* loop) {
  if (blocks_.empty()) ComputeBlockPressureForCFG(cfg_, &blocks_, true);
  Pressure*& left = loops_[loop->header->id];
  if (left) return *left;
  Pressure most{0, 0};
  for (const SCBlock* block = loop->header; block != loop->exit; block = block->Next()) {
    most.scalars = std::max(most.scalars, blocks_[block->id].scalars);
    most.vectors = std::max(most.vectors, blocks_[block->id].vectors);
  }
  const TargetInfo& target = *cfg_->compiler->target;
  left = cfg_->compiler->passArena.New<Pressure>();
  left->vectors = LeftOf(kVectors, most.vectors, target.GetVectorRegisterLimit());
  left->scalars = LeftOf(kScalars, most.scalars, target.GetScalarRegisterLimit());
  return *left;
}

}  // namespace sc
