// Segments of address spaces, kinds of opaque types, and the test for kernels.
#include "llvm_ext/target/types.h"

#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/Function.h"

namespace llvm {
namespace {

struct OpaqueNames {
  const char* structName;
  const char* metadataName;
};

// By OpaqueKind.
constexpr OpaqueNames kOpaqueNames[] = {
    {nullptr, "struct"},
    {"struct._image1d_t", "image1d"},
    {"struct._image1d_array_t", "image1d_array"},
    {"struct._image1d_buffer_t", "image1d_buffer"},
    {"struct._image2d_t", "image2d"},
    {"struct._image2d_array_t", "image2d_array"},
    {"struct._image3d_t", "image3d"},
    {"struct._counter32_t", "counter32"},
    {"struct._counter64_t", "counter64"},
    {"struct._sema_t", "semaphore"},
    {"struct._sampler_t", "sampler"},
    {"struct._event_t", "event"},
    {nullptr, "opaque"},
};

// A context that holds several modules tells their structs apart by a number behind the name.
StringRef withoutNumber(StringRef name) {
  const auto [stem, suffix] = name.rsplit('.');
  return !suffix.empty() && all_of(suffix, isDigit) ? stem : name;
}

const char* integerName(unsigned bits, bool isSigned) {
  switch (bits) {
    case 8:
      return isSigned ? "i8" : "u8";
    case 16:
      return isSigned ? "i16" : "u16";
    case 32:
      return isSigned ? "i32" : "u32";
    case 64:
      return isSigned ? "i64" : "u64";
    default:
      return "unknown";
  }
}

}  // namespace

Brig::BrigSegment HSAIL::segmentOf(unsigned addressSpace) {
  constexpr Brig::BrigSegment kSegments[] = {Brig::BRIG_SEGMENT_PRIVATE, Brig::BRIG_SEGMENT_GLOBAL,
                                             Brig::BRIG_SEGMENT_READONLY, Brig::BRIG_SEGMENT_GROUP};
  return addressSpace < std::size(kSegments) ? kSegments[addressSpace] : Brig::BRIG_SEGMENT_FLAT;
}

Brig::BrigSegment HSAIL::segmentOfVariable(unsigned addressSpace) {
  return segmentOf(addressSpace < kFlat ? addressSpace : kGlobal);
}

OpaqueKind GetOpaqueType(const Type* type) {
  if (type->isPointerTy()) type = type->getPointerElementType();
  const auto* structure = dyn_cast<StructType>(type);
  if (!structure || !structure->isOpaque()) return NotOpaque;
  const StringRef name = withoutNumber(structure->getName());
  for (unsigned kind = Image1D; kind < UnknownOpaque; ++kind)
    if (name == kOpaqueNames[kind].structName) return OpaqueKind(kind);
  return UnknownOpaque;
}

const char* HSAILgetTypeName(const Type* type, bool isSigned) {
  while (!type->isStructTy() && type->getNumContainedTypes() > 0) type = type->getContainedType(0);
  if (type->isStructTy()) return kOpaqueNames[GetOpaqueType(type)].metadataName;
  if (type->isIntegerTy()) return integerName(type->getIntegerBitWidth(), isSigned);
  if (type->isHalfTy()) return "half";
  if (type->isFloatTy()) return "float";
  return type->isDoubleTy() ? "double" : "unknown";
}

bool isKernelFunc(const Function& function) {
  const StringRef name = function.getName();
  return function.getCallingConv() == CallingConv::SPIR_KERNEL ||
         (name.startswith("__OpenCL_") && name.endswith("_kernel"));
}

}  // namespace llvm
