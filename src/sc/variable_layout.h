#pragma once
#include <cstdint>
#include <cstdlib>

#include "hsail_asm/names.h"

// The bytes that the shader compiler gives variables of BRIG's types. A client that describes a kernel's
// arguments has to count the same.
namespace sc {

inline uint32_t SCVariableTypeSize(uint32_t type) {
  if (type != Brig::BRIG_TYPE_SAMP && type != Brig::BRIG_TYPE_ROIMG && type != Brig::BRIG_TYPE_RWIMG)
    return HSAIL_ASM::getBitSize(type) / 8;
  // A variable holds the object itself, or its address when different lanes may use different ones.
  if (std::getenv("NON_UNIFORM_IMG_SAMP")) return 8;
  return type == Brig::BRIG_TYPE_SAMP ? 32 : 48;
}

inline uint32_t SCVariableTypeAlignment(uint32_t type) {
  const bool isHandle =
      type == Brig::BRIG_TYPE_SAMP || type == Brig::BRIG_TYPE_ROIMG || type == Brig::BRIG_TYPE_RWIMG;
  return isHandle ? 16 : SCVariableTypeSize(type);
}

}  // namespace sc
