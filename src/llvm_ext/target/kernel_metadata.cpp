// The metadata block of a kernel: lines of fields with colons between them, in the order that the finalizer
// reads.
#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm_ext/target/kernel_info.h"
#include "llvm_ext/target/types.h"

namespace llvm::HSAIL {
namespace {

constexpr uint64_t kSlotBytes = 16;  // offsets count slots; they aren't the places of the arguments
constexpr unsigned kArgumentBuffer = 1;
constexpr unsigned kResourceID = 8;  // the one buffer behind all segments
constexpr unsigned kMaxWriteImages = 8;
constexpr unsigned kUnsizedAlignment = 4;
constexpr unsigned kFirstUnknownSpace = 7;

template <class First, class... Rest>
std::string fields(const First& first, const Rest&... rest) {
  std::string line;
  raw_string_ostream out(line);
  out << first;
  ((out << ':' << rest), ...);
  return line;
}

// A name may hold what would end its field or what the finalizer can't read, such as a dollar sign.
std::string asField(std::string name) {
  constexpr StringLiteral kPunctuation = " !\"#&()*,-./@[\\]`";
  for (char& c : name)
    if (!isAlnum(c) && !kPunctuation.contains(c)) c = '_';
  return name;
}

const char* memoryOf(unsigned addressSpace) {
  switch (addressSpace) {
    case kGlobal:
    case kFirstUnknownSpace:
      return "uav";
    case kConstant:
      return "c";
    case kGroup:
      return "l";
    case kRegion:
      return "r";
    default:
      return "p";
  }
}

// Writes an entry for each argument.
class ArgumentEntries {
 public:
  ArgumentEntries(const DataLayout& layout, std::vector<std::string>& entries)
      : layout_(layout), entries_(entries) {}

  // False when the format can't describe it.
  bool add(KernelArgument argument) {
    argument.name = asField(argument.name);
    const bool isDescribed = argument.type->isPointerTy() ? addPointer(argument) : addValue(argument);
    if (argument.isConst) entries_.push_back(fields("constarg", index_, argument.name));
    ++index_;
    return isDescribed;
  }

 private:
  template <class... Fields>
  void place(uint64_t slots, const Fields&... entry) {
    entries_.push_back(fields(entry..., kArgumentBuffer, offset_));
    offset_ += std::max<uint64_t>(slots, 1) * kSlotBytes;
  }

  bool addValue(const KernelArgument& argument) {
    Type* const type = argument.type;
    if (!type->isIntOrIntVectorTy() && !type->isFPOrFPVectorTy()) return false;
    const unsigned count = type->isVectorTy() ? cast<FixedVectorType>(type)->getNumElements() : 1;
    const uint64_t elementBytes = std::max(type->getScalarSizeInBits() / 8, 4u);
    place(count * elementBytes / kSlotBytes, "value", argument.name,
          HSAILgetTypeName(type, argument.isSigned), count);
    return true;
  }

  bool addPointer(const KernelArgument& argument) {
    Type* const pointee = argument.type->getPointerElementType();
    const OpaqueKind kind = GetOpaqueType(pointee);
    // No caller has private memory that a kernel's argument could point into.
    const bool isByValue = argument.isByValue || argument.type->getPointerAddressSpace() == kPrivate;
    if (isByValue && pointee->isStructTy() && pointee->isSized()) {
      const uint64_t size = layout_.getTypeAllocSize(pointee);
      place(divideCeil(size, kSlotBytes), "value", argument.name, "struct", size);
    } else if (isImage(kind)) {
      addImage(argument, kind);
    } else if (kind == Counter32 || kind == Counter64) {
      place(1, "counter", argument.name, kind == Counter32 ? 32 : 64, counters_++);
    } else if (kind == Semaphore) {
      place(1, "sema", argument.name, semaphores_++);
    } else if (kind == Sampler) {
      place(1, "sampler", argument.name, samplers_++);
    } else {
      return addBuffer(argument);
    }
    return true;
  }

  void addImage(const KernelArgument& argument, OpaqueKind kind) {
    constexpr const char* kGeometries[] = {"1D", "1DA", "1DB", "2D", "2DA", "3D"};
    const std::string access = argument.access == ImageAccess::ReadOnly ? fields("RO", readImages_++)
                               : argument.access == ImageAccess::WriteOnly
                                   ? fields("WO", writeImages_++ % kMaxWriteImages)
                                   : fields("RW", readImages_ + writeImages_);
    place(2, "image", argument.name, kGeometries[kind - Image1D], access);
  }

  bool addBuffer(const KernelArgument& argument) {
    Type* const pointee = argument.type->getPointerElementType();
    const unsigned space = argument.type->getPointerAddressSpace();
    const uint64_t alignment =
        pointee->isSized() ? PowerOf2Ceil(layout_.getTypeAllocSize(pointee)) : kUnsizedAlignment;
    place(1, "pointer", argument.name, HSAILgetTypeName(pointee, argument.isSigned), 1);
    entries_.back() = fields(entries_.back(), memoryOf(space), kResourceID, alignment, "RW",
                             unsigned(argument.isVolatile), unsigned(argument.isRestrict));
    return space != kFirstUnknownSpace;
  }

  const DataLayout& layout_;
  std::vector<std::string>& entries_;
  uint64_t offset_ = 0;
  unsigned index_ = 0;
  unsigned counters_ = 0, semaphores_ = 0, samplers_ = 0, readImages_ = 0, writeImages_ = 0;
};

void addSizes(const HSAILKernel& kernel, const SegmentSizes& sizes, std::vector<std::string>& entries) {
  entries.push_back(fields("memory:private", alignTo(sizes.privateBytes, kSlotBytes)));
  entries.push_back("memory:region:0");
  entries.push_back(fields("memory:local", alignTo(sizes.groupBytes, kSlotBytes)));
  if (const auto& size = kernel.reqGroupSize)
    entries.push_back(fields("cws", (*size)[0], (*size)[1], (*size)[2]));
  if (const auto& size = kernel.reqRegionSize)
    entries.push_back(fields("crs", (*size)[0], (*size)[1], (*size)[2]));
}

}  // namespace

std::vector<std::string> describeKernel(const Function& function, const HSAILKernel& kernel,
                                        const SegmentSizes& sizes, const Settings& settings) {
  std::vector<std::string> entries = {fields("ARGSTART", function.getName()), "version:3:1:104",
                                      fields("device", settings.deviceName),
                                      fields("uniqueid", kernel.uniqueID)};
  if (kernel.isAnnotated) addSizes(kernel, sizes, entries);

  bool isComplete = !kernel.returnsStruct;
  ArgumentEntries arguments(function.getParent()->getDataLayout(), entries);
  for (const KernelArgument& argument : kernel.arguments) isComplete &= arguments.add(argument);

  entries.push_back("function:1:0");
  if (settings.is64Bit) entries.push_back("memory:64bitABI");
  if (!isComplete) entries.push_back(";error:E002:Internal Compiler Error Message!\n");
  entries.push_back(fields("uavid", kResourceID));
  entries.push_back(fields("privateid", kResourceID));
  for (size_t i = 0; i < kernel.typeNames.size(); ++i)
    if (kernel.typeNames[i]) entries.push_back(fields("reflection", i, asField(*kernel.typeNames[i])));
  entries.push_back(fields("ARGEND", function.getName()));
  return entries;
}

}  // namespace llvm::HSAIL
