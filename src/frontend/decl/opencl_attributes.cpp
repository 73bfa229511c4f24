// The attributes of kernels, of their parameters and of images, and the limit on a work-group's size.
#include <algorithm>
#include <cstdlib>

#include "frontend/decl/attribute_handlers.h"
#include "frontend/driver/settings.h"
#include "frontend/il/make_types.h"
#include "frontend/opencl/builtin_kinds.h"
#include "frontend/opencl/kernel_meta.h"
#include "frontend/opencl/opencl_types.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/integers.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

constexpr int gpu_work_group_size = 256;
constexpr int small_gpu_work_group_size = 128;
constexpr int largest_work_group_size = 1024;

thread_local int max_work_group_size = gpu_work_group_size;

OclKernel& kernel_entry(const a_routine* kernel) {
  return oclMetaInstance->kernelEntry(kernel->source_corresp.name);
}

void record_work_size(const an_attribute_use& use, const a_work_size& size) {
  OclKernel& kernel = kernel_entry(use.routine());
  if (use.attribute.kind == ak_reqd_work_group_size) kernel.reqdWorkGroupSize = size;
  if (use.attribute.kind == ak_work_group_size_hint) kernel.workGroupSizeHint = size;
  if (use.attribute.kind == ak_reqd_work_region_size) kernel.workRegionSize = size;
}

bool is_constant_pointer_parameter_of_kernel(const a_variable* variable) {
  return variable->is_parameter && variable->source_corresp.enclosing_routine->is_ocl_kernel &&
         is_pointer_type(variable->type) && get_pointee_address_space(variable->type) == as_constant;
}

}  // namespace

void setMaxWorkGroupSize(a_work_group_device device) {
  const bool is_cpu = device == a_work_group_device::cpu;
  if (const char* text = std::getenv(is_cpu ? "CPU_MAX_WORKGROUP_SIZE" : "GPU_MAX_WORKGROUP_SIZE")) {
    max_work_group_size = int(std::clamp<long>(std::strtol(text, nullptr, 10), 0, largest_work_group_size));
  } else if (is_cpu) {
    max_work_group_size = largest_work_group_size;
  } else {
    max_work_group_size =
        device == a_work_group_device::gpu ? gpu_work_group_size : small_gpu_work_group_size;
  }
}

void apply_work_size(an_attribute_use& use) {
  a_work_size size{1, 1, 1};
  auto dimension = size.begin();
  for (const an_attribute_arg* argument : each(use.attribute.arguments)) {
    const std::optional<int> extent = use.integer(*argument, 1);
    if (!extent) break;
    *dimension++ = *extent;
  }
  record_work_size(use, size);
  if (a_wide_integer(size[0]) * size[1] * size[2] > max_work_group_size) {
    pos_diagnostic(ec_opencl_work_group_size_too_large, use.attribute.position);
  }
}

void apply_vec_type_hint(an_attribute_use& use) {
  OclKernel& kernel = kernel_entry(use.routine());
  kernel.vecTypeHint = use.attribute.arguments->type;
  const a_type* element = skip_vector_type(kernel.vecTypeHint);
  kernel.vecTypeHintIsSigned = is_signed_integral_type(element) || is_floating_type(element);
}

void apply_coarse(an_attribute_use& use) { kernel_entry(use.routine()).coarseRequest = use.string(); }

// These two wait on a parameter until a definition makes a variable of it.

void apply_max_constant_size(an_attribute_use& use) {
  const a_variable* variable = use.variable();
  if (!variable) return;
  if (!is_constant_pointer_parameter_of_kernel(variable))
    return use.reject(es_warning, ec_attribute_not_allowed);
  if (const std::optional<int> size = use.integer(*use.attribute.arguments, 1)) {
    const a_source_correspondence& parameter = variable->source_corresp;
    kernel_entry(parameter.enclosing_routine).constPtrParamSizes[parameter.name] = *size;
  }
}

void apply_pointer_target_aligned(an_attribute_use& use) {
  if (!use.variable()) return;
  // A multiple of 12 is a multiple of 4, and of no larger power of two.
  if (const std::optional<int> multiple = use.integer(*use.attribute.arguments, 1)) {
    use.variable()->pointer_target_alignment = *multiple & -*multiple;
  }
}

void apply_mangled_name(an_attribute_use& use) {
  if (!is_cplusplus()) return use.reject(es_warning, ec_attribute_not_allowed);
  a_source_correspondence& routine = use.routine()->source_corresp;
  const std::string before = routine.name ? routine.name : "";
  set_mangled_name(routine, use.attribute.arguments->token);
  if (use.routine()->is_ocl_kernel) oclMetaInstance->renameKernel(before, use.routine());
  routine.name_linkage = nlk_external;
}

void apply_overloadable(an_attribute_use& use) {
  if (!is_opencl_builtin_kind(use.routine()->builtin_function_kind)) use.reject(ec_attribute_not_allowed);
}

// This is what `read_only` and `write_only` stand for.
void apply_annotate(an_attribute_use& use) {
  const an_image_access access = get_opencl_imagetype_access_code(use.string());
  if (access == not_an_image || analyze_image_type(use.type()) != unannotated_image) {
    return use.reject(ec_attributes_ignored);
  }
  use.entity = get_opencl_annotated_imagetype(skip_typerefs_not_is_ocltype(use.type()), access);
}

}  // namespace fe
