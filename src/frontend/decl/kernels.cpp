// What OpenCL asks of the return type and the parameters of a function, above all of a kernel.
#include <algorithm>
#include <unordered_set>

#include "frontend/decl/parse_state.h"
#include "frontend/host/memory.h"
#include "frontend/opencl/opencl_types.h"
#include "frontend/preproc/extensions.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// A pointer that a kernel finds in memory means something only where the host shares its addresses.
bool is_shared_pointer(const a_type* pointer) {
  const bool shares_addresses =
      settings.kiv_opencl_language_version >= opencl_2_0 || opencl_pragma_kiv_svm_enabled();
  return shares_addresses && address_space_of(type_pointed_to(pointer)) == as_global;
}

an_error_code objection_to_pointer_target(const a_type* target) {
  if (is_pointer_type(target)) {
    return is_shared_pointer(target) ? ec_no_error : ec_opencl_sema_kerneldecl_otherarg;
  }
  if (is_class_struct_union_type(target)) {
    for (const a_field* field : each(f_skip_typerefs(target)->field_list)) {
      if (is_pointer_type(field->type) && !is_shared_pointer(field->type))
        return ec_opencl_sema_kerneldecl_otherarg;
    }
    return ec_no_error;
  }
  const an_address_space space = address_space_of(target);
  return space == as_none || space == as_private ? ec_opencl_sema_kerneldecl_pointerarg : ec_no_error;
}

bool is_opaque(a_type* type) {
  return analyze_image_type(type) != not_an_image || is_opencl_event(type) || is_opencl_sampler(type) ||
         is_opencl_counter32(type) || is_opencl_counter64(type) || is_opencl_sema(type);
}

// The host can't know their sizes.
bool has_device_size(const a_type* type) {
  const a_type* name = skip_typerefs_not_is_ocltype(type);
  return is_bool_type(type) || is_half_type(type) || name == get_opencl_sizet() ||
         name == get_opencl_ptrdifft() || name == get_opencl_intptrt() || name == get_opencl_uintptrt();
}

// `accepted` has the structs that were looked into already.
an_error_code objection_to_argument(a_type* type, std::unordered_set<const a_type*>& accepted) {
  check_stack();
  if (is_opaque(type)) return ec_no_error;
  if (is_reference_type(type)) return ec_opencl_sema_kerneldecl_otherarg;
  if (is_pointer_type(type)) return objection_to_pointer_target(type_pointed_to(type));
  if (has_device_size(type)) return ec_opencl_sema_kerneldecl_otherarg;
  if (!accepted.insert(f_skip_typerefs(type)).second) return ec_no_error;
  for (const a_field* field : each(f_skip_typerefs(type)->field_list)) {
    const an_error_code objection = objection_to_argument(field->type, accepted);
    if (objection != ec_no_error) return objection;
  }
  return ec_no_error;
}

// What is wrong inside a struct is only a warning.
bool check_kernel_parameter_type(a_source_position position, a_type* type) {
  std::unordered_set<const a_type*> accepted;
  const an_error_code objection = objection_to_argument(type, accepted);
  if (objection == ec_no_error) return true;
  pos_diagnostic(is_class_struct_union_type(type) ? es_warning : es_error, objection, position);
  return is_class_struct_union_type(type);
}

// Such a kernel gets a copy of one struct, and what it writes there is lost.
bool is_copied_for_kernel(a_type* type) {
  if (is_opaque(type) || !is_pointer_type(type)) return false;
  const a_type* target = type_pointed_to(type);
  const an_address_space space = address_space_of(target);
  return is_class_struct_union_type(target) && (space == as_none || space == as_private);
}

void check_kernel_parameters(const a_decl_parse_state& state, bool is_definition) {
  const std::vector<a_param_id>& ids = state.func_info.param_ids;
  size_t index = 0;
  for (const a_param_type* parameter : each(routine_type_info(state.type)->param_type_list)) {
    const a_source_position position =
        index < ids.size() ? ids[index++].locator.position : state.locator.position;
    if (!check_kernel_parameter_type(position, parameter->type)) return;
    if (is_definition && is_copied_for_kernel(parameter->type))
      pos_diagnostic(es_warning, ec_opencl_sema_kerneldecl_pointerarg, position);
  }
}

}  // namespace

void check_opencl_routine(const a_decl_parse_state& state, bool is_definition) {
  const bool is_printf = state.is_named() && state.locator.header->text() == "printf";
  // C++ programs declare `char test(...)` to ask under sizeof which function would be called.
  const bool may_be_called = is_definition || !is_cplusplus();
  if (routine_type_info(state.type)->has_ellipsis && may_be_called && !is_printf &&
      !settings.kiv_opencl_enable_relaxlang)
    pos_diagnostic(ec_ellipsis_not_allowed, state.locator.position);
  a_type* result = f_skip_typerefs(state.type)->return_type;
  if (!state.specifiers.is_kernel) {
    if (analyze_image_type(result) != not_an_image)
      pos_diagnostic(ec_opencl_sema_return_image, state.locator.position);
  } else if (is_void_type(result)) {
    check_kernel_parameters(state, is_definition);
  } else if (!is_error_type(result)) {
    pos_diagnostic(ec_opencl_sema_kerneldecl_returnvoid, state.locator.position);
  }
}

}  // namespace fe
