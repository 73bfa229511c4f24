#include <algorithm>
#include <iterator>

#include "finalizer/kernel_metadata.h"
#include "finalizer/metadata.h"
#include "frame/devices.h"

// From the metadata that stand in a program to the record that a binary stores for runtimes.
namespace kivcl {
namespace {

using llvm::argTypeRec;
using llvm::KIVILMetadata;
using llvm::printfFmtRec;

constexpr uint32_t kFirstHsaFamily = 110;

kcl::KernelArgument store(const argTypeRec& argument) {
  kcl::KernelArgument stored;
  stored.name = argument.argName;
  stored.typeName = argument.typeName;
  stored.record.isConstant = argument.isConst;
  stored.record.kind = argument.argKind;
  stored.record.info = argument.info;
  return stored;
}

uint32_t flagsOf(const KIVILMetadata& metadata, const kclMetadata& header, bool isOlderFamily) {
  const bool usesMemory = std::any_of(std::begin(header.memorySizes), std::end(header.memorySizes),
                                      [](uint64_t size) { return size != 0; });
  const bool flags[] = {
      metadata.compilerWrite,
      metadata.dataReqd,
      metadata.hasCws,
      metadata.lws != 0,
      metadata.packedReg,
      metadata.abi64,
      !metadata.printfs.empty(),
      isOlderFamily,
      usesMemory,
      isOlderFamily && metadata.hwPrivateSize != 0,
      metadata.hasCrs,
      metadata.gws,
      metadata.swGws,
  };
  uint32_t bits = 0;
  for (size_t bit = 0; bit < std::size(flags); ++bit) bits |= uint32_t{flags[bit]} << bit;
  return bits;
}

kclMetadata headerOf(const KIVILMetadata& metadata, bool isOlderFamily) {
  kclMetadata header = kclMetadata();
  std::copy(metadata.version.begin(), metadata.version.end(), header.version);
  header.uniqueId = metadata.uniqueId;
  const uint32_t resourceIds[] = {metadata.uavId, metadata.privateId, 1, 1, 2};
  std::copy(std::begin(resourceIds), std::end(resourceIds), header.resourceIds);
  if (metadata.hasCws) std::copy(metadata.cws.begin(), metadata.cws.end(), header.workgroupSize);
  if (metadata.hasCrs) std::copy(metadata.crs.begin(), metadata.crs.end(), header.secondSize);
  const uint32_t memorySizes[] = {metadata.hwLocalSize, metadata.localSize,    metadata.hwPrivateSize,
                                  metadata.privateSize, metadata.hwRegionSize, metadata.regionSize};
  std::copy(std::begin(memorySizes), std::end(memorySizes), header.memorySizes);
  header.flags = flagsOf(metadata, header, isOlderFamily);
  return header;
}

}  // namespace

std::vector<uint8_t> serializeMetadata(const kclTargetInfo& target, const KIVILMetadata& metadata) {
  kcl::KernelMetadata stored;
  stored.header = headerOf(metadata, kcl::getFamilyEnum(&target) < kFirstHsaFamily);
  stored.kernelName = metadata.kernelName;
  stored.deviceName = metadata.device;
  for (const argTypeRec& argument : metadata.args) stored.arguments.push_back(store(argument));
  for (const printfFmtRec& format : metadata.printfs)
    stored.printfs.push_back({format.id, format.argSizes, format.format});
  return kcl::writeMetadata(stored);
}

}  // namespace kivcl
