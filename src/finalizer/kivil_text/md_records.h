#pragma once
#include "kcl_kivil_text.h"

namespace llvm {
inline namespace kivil {

// Calls `visit` with the record as its own kind. False for the kinds that only serve as bases: no line gives
// them.
template <class Visit>
bool visitRecord(const MDType& record, Visit visit) {
  const auto as = [&visit](const auto* kind) {
    if (kind) visit(*kind);
    return kind != nullptr;
  };
  return as(record.getMDStrings()) || as(record.getMDMemory()) || as(record.getMDFlag()) ||
         as(record.getMDReflection()) || as(record.getMDConstArg()) || as(record.getMDInt()) ||
         as(record.getMDPrintf()) || as(record.getMDIntList()) || as(record.getMDSampler()) ||
         as(record.getMDImage()) || as(record.getMDCounter()) || as(record.getMDSemaphore()) ||
         as(record.getMDPointer()) || as(record.getMDValue());
}

}  // namespace kivil
}  // namespace llvm
