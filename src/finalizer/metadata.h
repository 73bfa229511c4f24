#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "hsail_asm/container.h"
#include "kcl.h"

struct kiv_kernel_code_t;

// What a runtime asks about a kernel: its arguments, printf formats, memory sizes and work-group size.
namespace llvm {
inline namespace kivil {

// One argument of a kernel.
struct argTypeRec {
  uint32_t argKind = 0;  // KCL_ARGUMENT_...
  std::string argName;
  std::array<uint32_t, 10>
      words{};  // their use depends on the kind: see updateMetadata and serializeMetadata
  std::string typeName;
  bool isConst = false;
};

struct printfFmtRec {
  uint32_t id = 0;
  std::vector<uint32_t> argSizes;
  std::string format;  // may hold any bytes
};

struct KIVILMetadata {
  std::string kernelName;
  std::array<uint32_t, 3> version{};
  std::string device;
  std::set<std::string> errors;
  std::set<std::string> warnings;
  uint32_t localSize = 0;
  uint32_t privateSize = 0;
  uint32_t regionSize = 0;
  uint32_t hwLocalSize = 0;
  uint32_t hwPrivateSize = 0;
  uint32_t hwRegionSize = 0;
  bool compilerWrite = false;
  bool dataReqd = false;
  bool packedReg = false;
  uint32_t uniqueId = 0;
  bool abi64 = false;
  std::vector<argTypeRec> args;
  std::map<uint32_t, std::string> reflection;  // type names by the argument's index
  std::map<std::string, uint32_t> constArgs;   // by the argument's name
  uint32_t uavId = 0;
  uint32_t privateId = 0;
  uint32_t printfId = 0;
  uint32_t cbId = 0;
  std::vector<printfFmtRec> printfs;
  bool hasCws = false;
  std::array<uint32_t, 3> cws{};  // the work-group size that the source demands
  bool hasCrs = false;
  std::array<uint32_t, 3> crs{};
  uint32_t lws = 0;
  bool gws = false;
  bool swGws = false;
};

// The number by which arguments name their type ("i32", "float"); 0 for others than the known ones.
uint32_t typeCodeOf(std::string_view type);

}  // namespace kivil
}  // namespace llvm

namespace kivcl {

// The form in which a binary stores the record (kclMetadata and what follows it).
std::vector<uint8_t> serializeMetadata(const kclTargetInfo& target, const llvm::KIVILMetadata& metadata);

// The same for a compiled kernel whose BRIG carries no metadata: its arguments, the memory that it uses and
// the work-group size that it demands.
llvm::KIVILMetadata describeKernel(const kclTargetInfo& target, const HSAIL_ASM::DirectiveKernel& kernel,
                                   const kiv_kernel_code_t& code);

}  // namespace kivcl
