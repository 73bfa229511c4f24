#pragma once
#include "kcl.h"

// What the device table tells about a target.
namespace kcl {

// The numbers of the target's row; 0 for an unknown architecture.
uint32_t getLibraryType(const kclTargetInfo* target);
uint32_t getChipEnum(const kclTargetInfo* target);
uint32_t getFamilyEnum(const kclTargetInfo* target);

// The name of the target's chip, or of its architecture when the chip is unknown.
const char* getDeviceName(const kclTargetInfo* target);

}  // namespace kcl
