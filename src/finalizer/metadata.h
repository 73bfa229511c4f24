#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

#include "hsail_asm/container.h"
#include "kcl_kivil_text.h"

struct kiv_kernel_code_t;

namespace llvm {
inline namespace kivil {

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
