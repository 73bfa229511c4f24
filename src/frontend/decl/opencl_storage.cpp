// OpenCL's rules for the storage classes and address spaces of variables. A kernel's __local variable belongs
// to the work-group and not to the call, so a variable of the file scope holds it.
#include "frontend/decl/opencl_storage.h"

#include <string>
#include <utility>

#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/opencl/kernel_meta.h"
#include "frontend/opencl/opencl_types.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/arguments.h"
#include "frontend/types/folding.h"
#include "frontend/types/layout.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

bool storage_class_is_allowed(a_storage_class storage_class) {
  if (storage_class == sc_unspecified || settings.kiv_opencl_enable_relaxlang) return true;
  return settings.kiv_opencl_language_version >= opencl_1_2 && at_namespace_scope() &&
         (storage_class == sc_extern || storage_class == sc_static);
}

// The type with the address space as its only qualifier, or as that of its elements. In C++ it stays `const`,
// which decides the linkage.
a_type* moved_to_address_space(a_type* type, an_address_space space) {
  std::vector<a_targ_size_t> bounds;
  for (; is_array_type(type); type = array_element_type(type)) {
    bounds.push_back(f_skip_typerefs(type)->number_of_elements);
  }
  const a_type_qualifier_set kept = is_cplusplus() ? f_get_type_qualifiers(type) & TQ_CONST : TQ_NONE;
  type = f_make_qualified_type(make_unqualified_type(type), kept | getAddressSpaceQualifier(space));
  for (auto bound = bounds.rbegin(); bound != bounds.rend(); ++bound) type = make_array_type(type, *bound);
  return type;
}

void check_program_scope_variable(a_decl_parse_state& state) {
  const an_address_space space = address_space_of(state.type);
  if (space == as_constant) return;
  const bool is_const = (get_original_type_qualifiers(state.type) & ~TQ_ADDRESS_SPACE) == TQ_CONST;
  if (!is_const || (space != as_none && space != as_private)) {
    return pos_diagnostic(ec_opencl_sema_globalvar_error, state.locator.position);
  }
  // `const sampler_t` is the standard's own way to write it.
  if (!is_opencl_sampler(state.type))
    pos_diagnostic(ec_opencl_sema_globalvar_corrected, state.locator.position);
  state.type = moved_to_address_space(state.type, as_constant);
}

an_address_space check_automatic_variable(a_decl_parse_state& state) {
  const a_routine* routine = innermost_function_scope->routine;
  // A kernel may have been made for `local int`, to keep its variables there. One that is no template has
  // chosen the argument itself.
  const bool has_buffers_space = innermost_scope().instance && address_space_of(state.type) == as_global;
  if (!routine->is_ocl_kernel || has_buffers_space) state.type = type_without_space_of_argument(state.type);
  const an_address_space space = address_space_of(state.type);
  if (space == as_none || space == as_private) {
    const bool is_explicit =
        settings.kiv_opencl_enable_pvt_space && !is_x86_target() && !is_pointer_type(state.type);
    if (is_explicit) state.type = f_make_qualified_type(state.type, getAddressSpaceQualifier(as_private));
    return as_none;
  }
  const bool in_outermost_block = decl_scope().kind == sck_function;
  if (routine->is_ocl_kernel && space == as_constant && in_outermost_block) {
    state.storage_class = sc_static;
    return as_none;
  }
  if (!routine->is_ocl_kernel || (space != as_local && space != as_region)) {
    pos_diagnostic(ec_bad_storage_class_for_named_address_space_variable, state.locator.position);
    return as_none;
  }
  if (space == as_local && routine->called)
    pos_diagnostic(ec_opencl_sema_localstorage, state.locator.position);
  return space;
}

// How the storage of an address space is named, and which builtin finds it on a CPU.
struct a_storage_names {
  const char* infix;
  const char* address_builtin;
};

a_storage_names storage_names(an_address_space space) {
  if (space == as_region) return {"_clregion_", "__kiv_get_region_mem_addr"};
  return {"_cllocal_", "__kiv_get_local_mem_addr"};
}

// On a CPU the work-group's memory is found at run time.
void opencl_cpu_process_auto_array(a_variable* reference, uint64_t offset, an_address_space space) {
  a_locator locator = make_locator(storage_names(space).address_builtin);
  const a_symbol* builtin = file_scope_id_lookup(locator);
  if (!builtin || builtin->kind != sk_routine) {
    return pos_diagnostic(ec_undefined_identifier, reference->source_corresp.decl_position,
                          locator.header->name);
  }
  builtin->routine->called = true;
  an_expr_node* call = make_operator_node(eok_call, return_type_of(builtin->routine->type),
                                          chain({function_rvalue_expr(builtin->routine),
                                                 node_for_integer_constant(offset, targ_size_t_int_kind)}));
  a_dynamic_init* init = alloc_dynamic_init(dik_expression);
  init->expression = add_cast(call, reference->type);
  add_init_statement(reference, init, reference->source_corresp.decl_position);
}

void bind_to_storage(a_variable* reference, a_variable* storage) {
  a_constant address;
  set_variable_address_constant(storage, address, true);
  implicit_cast(address, reference->type);
  reference->init_kind = initk_static;
  reference->initializer.constant = alloc_unshared_constant(address);
}

}  // namespace

an_address_space apply_opencl_storage_rules(a_decl_parse_state& state) {
  const bool allowed = !is_opencl() || storage_class_is_allowed(state.storage_class);
  if (!allowed) pos_diagnostic(ec_opencl_sema_storageclass_var, state.specifiers.position);
  if (state.storage_class == sc_unspecified && !at_namespace_scope()) state.storage_class = sc_auto;
  if (!is_opencl() || !allowed || is_error_type(state.type) || state.locator.error_name) return as_none;

  if (analyze_image_type(state.type) != not_an_image) {
    pos_diagnostic(ec_opencl_sema_nonparam_image, state.locator.position);
    state.type = error_type();
  } else if (state.storage_class == sc_unspecified || state.storage_class == sc_extern) {
    check_program_scope_variable(state);
  } else if (state.storage_class != sc_static && innermost_function_scope) {
    return check_automatic_variable(state);
  }
  return as_none;
}

void make_kernel_scope_storage_variable(a_variable* variable, an_address_space space) {
  const a_source_correspondence& declared = variable->source_corresp;
  if (space == as_local && decl_scope().kind != sck_function) {
    pos_diagnostic(ec_cannot_be_declared_in_scope, declared.decl_position, declared.symbol);
  }
  const a_routine* routine = innermost_function_scope->routine;
  a_type* type = variable->type;
  a_variable* storage = make_variable(type, sc_static, il_header.primary_scope);
  storage->alignment = std::exchange(variable->alignment, 0);
  a_source_correspondence& names = storage->source_corresp;
  names.name =
      copy_string(std::string(routine->source_corresp.name) + storage_names(space).infix + declared.name);
  names.name_linkage = nlk_internal;
  names.decl_position = declared.decl_position;

  variable->type = make_reference_type(type);
  const uint64_t offset = oclMetaInstance->recordKernelAutoArray(
      routine, storage, alignment_of_variable(storage), size_of_type(type), space);
  if (is_x86_target()) {
    opencl_cpu_process_auto_array(variable, offset, space);
  } else {
    bind_to_storage(variable, storage);
  }
}

}  // namespace fe
