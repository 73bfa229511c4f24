// What the translator must know of kernels and the IL doesn't carry: their attributes, and the arrays that
// their bodies declare. Records are found by the kernel's name in the source.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "frontend/il/il_def.h"

namespace fe {

using a_work_size = std::array<uint64_t, 3>;

// The automatic arrays of one kernel in one address space, laid out one behind the other.
struct an_auto_array_block {
  std::vector<a_variable*> variables;  // the file-scope variables that stand for them
  uint64_t size = 0;
};

struct OclKernel {
  std::optional<a_work_size> reqdWorkGroupSize;
  std::optional<a_work_size> workGroupSizeHint;
  a_work_size workRegionSize{};
  a_type* vecTypeHint = nullptr;
  bool vecTypeHintIsSigned = false;
  an_auto_array_block localArrays;
  an_auto_array_block regionArrays;
  an_auto_array_block privateArrays;
  std::map<std::string, int> constPtrParamSizes;  // `max_constant_size`, by the parameter's name
  std::string coarseRequest;
};

inline constexpr std::string_view kernelNamePrefix = "__OpenCL_";
inline constexpr std::string_view kernelNameSuffix = "_kernel";
inline constexpr std::string_view kernelStubSuffix = "_stub";
inline constexpr std::string_view paramInfoSuffix = "_metadata";

class OclMeta;
// The collector of this run.
inline thread_local OclMeta* oclMetaInstance = nullptr;

class OclMeta {
 public:
  // While it lives, it is the run's collector.
  OclMeta() { oclMetaInstance = this; }
  ~OclMeta() { oclMetaInstance = nullptr; }
  OclMeta(const OclMeta&) = delete;
  OclMeta& operator=(const OclMeta&) = delete;

  void recordKernel(const a_routine* routine);
  // What was recorded under the name before is that of the kernel, which has another one now.
  void renameKernel(const std::string& before, const a_routine* kernel);
  // The record to fill; it is made at its first use, which may come before the kernel's declaration.
  OclKernel& kernelEntry(std::string_view name);
  // Null when nothing was recorded under the name.
  const OclKernel* getKernelEntry(std::string_view name) const;

  // Returns the array's offset in the block of its address space: private, local or region.
  uint64_t recordKernelAutoArray(const a_routine* kernel, a_variable* variable, uint64_t alignment,
                                 uint64_t size, an_address_space space);
  bool hasKernelAutoArray(const a_routine* kernel) const;

  // Gives each kernel of the file scope its long name, by which all later stages know it.
  void cookName(a_scope* file_scope) const;
  // The name in the source of a routine that is a kernel, once the names are cooked.
  static std::optional<std::string_view> decodeKernel(const a_routine* routine);

 private:
  std::set<std::string, std::less<>> recordedKernels;
  std::map<std::string, OclKernel, std::less<>> kernels;
};

}  // namespace fe
