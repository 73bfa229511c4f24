#pragma once
#include <cstdint>

#include "hsail_asm/brig.h"

// What LLVM's types, address spaces and function names mean to the HSAIL target.
namespace llvm {
class Function;
class Type;

template <class T, class... Choices>
constexpr bool isOneOf(T value, Choices... choices) {
  return ((value == choices) || ...);
}

namespace HSAIL {

enum AddressSpace : unsigned { kPrivate, kGlobal, kConstant, kGroup, kFlat, kRegion };

// No variable of BRIG is aligned to more bytes.
constexpr uint64_t kMaxAlignment = 16;

// The segment through which the address space is accessed.
Brig::BrigSegment segmentOf(unsigned addressSpace);
// The segment in which a variable of the address space lies.
Brig::BrigSegment segmentOfVariable(unsigned addressSpace);
// Whether each work-item or work-group has its own copy of such a variable.
inline bool isPerLaunch(unsigned addressSpace) { return addressSpace == kPrivate || addressSpace == kGroup; }

}  // namespace HSAIL

enum OpaqueKind {
  NotOpaque,
  Image1D,
  Image1DArray,
  Image1DBuffer,
  Image2D,
  Image2DArray,
  Image3D,
  Counter32,
  Counter64,
  Semaphore,
  Sampler,
  Event,
  UnknownOpaque
};

// The kind of a struct without a body, or of a pointer to one.
OpaqueKind GetOpaqueType(const Type* type);
inline bool isImage(OpaqueKind kind) { return kind >= Image1D && kind <= Image3D; }
inline bool isImageOrSampler(OpaqueKind kind) { return isImage(kind) || kind == Sampler; }

// What a kernel's metadata calls the innermost element of the type.
const char* HSAILgetTypeName(const Type* type, bool isSigned);

bool isKernelFunc(const Function& function);

}  // namespace llvm
