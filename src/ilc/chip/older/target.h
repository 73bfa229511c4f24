#pragma once
#include "ilc/chip/hw_limits.h"

namespace ilc {

// The chips before the PD family, of the generations Dovr to Quen. The IL compiler makes their code by
// itself.
HwLimits* NewOlderTarget(sc::TargetChip chip, sc::CompilerBase* compiler, const SCDovrCompileState* client);

int32_t WavesOf(const CFG* cfg);  // of a work-group
// So many work-groups run side by side on a SIMD, if group memory and registers allow it. `registers` is what
// each wave takes.
int32_t GroupsPerSimd(const CFG* cfg, int32_t registers);

// Whether two constant buffers are one, which the program reaches under two numbers.
enum class SharedMemory : uint8_t { No, Maybe, Yes };
SharedMemory SharedByBuffers(const HwLimits& chip, int32_t buffer, int32_t other);
// What the client says of that (constantBufferAliases); it has to last as long as the chip.
void SetConstantBufferAliases(HwLimits* chip, const uint32_t* aliases);

}  // namespace ilc
