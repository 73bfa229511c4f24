#pragma once
#include <cstdint>

namespace sc {

class SCInst;

// The dword that a source reads is known to be its low bits, widened by zeros or by their sign.
bool IsZeroExtended(const SCInst* reader, uint32_t src, uint32_t bits);
bool IsSignExtended(const SCInst* reader, uint32_t src, uint32_t bits);

}  // namespace sc
