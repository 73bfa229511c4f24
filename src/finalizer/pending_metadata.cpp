#include "finalizer/kernel_metadata.h"
#include "finalizer/kivil_text/model.h"

// Until the library can read and write kernel metadata, there is none.
#define PENDING __attribute__((weak))

namespace llvm {
inline namespace kivil {
PENDING CompUnit::CompUnit(std::string_view) : syntaxError_("kernel metadata can't be read yet") {}
PENDING CompUnit::~CompUnit() = default;
PENDING KIVILMetadata CompUnit::getKernelMDStruct(unsigned) const { return {}; }
}  // namespace kivil
}  // namespace llvm

namespace kivcl {
PENDING std::vector<uint8_t> serializeMetadata(const kclTargetInfo&, const llvm::KIVILMetadata&) {
  return kcl::writeMetadata({});
}
PENDING llvm::KIVILMetadata describeKernel(const HSAIL_ASM::DirectiveKernel&) { return {}; }
}  // namespace kivcl
