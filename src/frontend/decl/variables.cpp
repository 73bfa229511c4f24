// Declares variables.
#include <algorithm>
#include <string>

#include "frontend/classes/class_traits.h"
#include "frontend/classes/special_members.h"
#include "frontend/classes/virtual_functions.h"
#include "frontend/decl/attribute_lists.h"
#include "frontend/decl/auto_types.h"
#include "frontend/decl/dll_attributes.h"
#include "frontend/decl/exception_specifications.h"
#include "frontend/decl/linkage.h"
#include "frontend/decl/opencl_storage.h"
#include "frontend/decl/static_members.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/extasm.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/token_stream.h"
#include "frontend/overload/constructors.h"
#include "frontend/preproc/pragmas.h"
#include "frontend/stmt/statements.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/inline_definitions.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/redeclarations.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/declarations.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Turns one declarator into a variable with a symbol, a storage class and, where needed, an
// initialization. declare_variable_declarator settles storage class and type in the parse state,
// and decl_variable then either finds an earlier variable with linkage to merge with or makes a
// new one. The symbol is entered before the initializer is scanned, so the initializer can name
// the variable. After that comes either the written initializer or construction by default, and
// the complaint about a missing one only if no constructor runs. The steps share the parse state
// and change its type and storage class, so their order matters.
void enter_variable_symbol(a_decl_parse_state& state, a_variable* variable) {
  state.symbol = enter_local_symbol(sk_variable, state.locator);
  state.symbol->variable = variable;
  if (!variable->source_corresp.symbol || at_namespace_scope())
    set_source_corresp(variable->source_corresp, state.symbol);
}

a_variable* new_variable(const a_decl_parse_state& state) {
  a_variable* variable = alloc_variable(state.storage_class);
  variable->type = state.type;
  variable->source_corresp.referenced = false;
  return variable;
}

// for (int i = 0; ...) where Microsoft's old rule makes `i` known behind the loop, too.
void warn_of_hidden_name_around_loop(const a_locator& name) {
  if (!settings.microsoft_mode || !settings.use_nonstandard_for_init_scope || !is_cplusplus() ||
      !name.header || innermost_scope().declares != a_declared_part::for_init)
    return;
  // Has to look before the loop's variable is entered, or it would find that variable instead of
  // the hidden one.
  const a_symbol* hidden = peek_id_lookup(name.header);
  // Only a name from the scope directly around the innermost one matters, since that is where the
  // loop's variable would become known, too.
  if (!hidden || hidden->scope_number != scope_stack[depth_scope_stack - 1].number ||
      is_known_behind_loop(hidden))
    return;
  a_diagnostic message(ec_for_init_hides_declaration, name.position);
  message.add_diag_info(ec_for_init_hidden_declaration, {hidden->position});
  message.issue();
}

// For variables in a function that are not `extern`. They have no earlier declaration to merge
// with, so a new variable is made without a search.
void declare_local_variable(a_decl_parse_state& state) {
  warn_of_hidden_name_around_loop(state.locator);
  a_variable* variable = new_variable(state);
  enter_variable_symbol(state, variable);
  add_to_variables_list(variable, il_scope_for_declaration(variable->source_corresp));
  if (state.storage_class != sc_static) return;
  innermost_function_scope->routine->contains_local_static_variable = true;
  note_static_in_inline_definition(variable, state.locator.position);
}

// Null if the name stands for something else.
a_variable* earlier_variable(const a_redecl_info& info) {
  // A symbol that is linked decides alone: if it is no variable or has no linkage, the external
  // symbol isn't consulted.
  if (const a_symbol* symbol = info.linked_symbol) {
    const bool has_linkage =
        symbol->kind == sk_variable && symbol->variable->source_corresp.name_linkage != nlk_none;
    return has_linkage ? symbol->variable : nullptr;
  }
  const a_symbol* external = info.external_symbol;
  return external && external->kind == sk_extern_variable ? external->extern_descr->variable : nullptr;
}

// Merges the declaration into the variable that exists, so all its symbols share one a_variable.
void redeclare_variable(a_decl_parse_state& state, a_variable* variable, const a_redecl_info& info) {
  if (!at_namespace_scope()) {
    // In a block, the type from before is kept in a fixup. This has to happen before
    // variable->type is replaced below.
    an_etype_fixup* fixup = alloc_etype_fixup();
    fixup->earlier_type = variable->type;
    fixup->variable = variable;
  }
  if (is_cplusplus() && variable->source_corresp.symbol)
    check_exception_specification_of_pointer(state.type, variable->source_corresp.symbol,
                                             state.locator.position);
  // The composite type joins what both declarations know: `extern int a[];` followed by `int
  // a[3];` gives an array of three.
  variable->type = composite_type(variable->type, state.type);
  if (info.external_symbol) info.external_symbol->extern_descr->type = variable->type;
  variable->storage_class =
      merged_storage_class(variable->storage_class, state.storage_class,
                           state.specifiers.storage_class == sc_extern, state.locator.position);
  state.symbol = info.linked_symbol;
  // Without a linked symbol the variable was found through its external symbol, so this scope
  // still needs a symbol of its own.
  if (!state.symbol) enter_variable_symbol(state, variable);
}

// In C++, a constant needs no `static` to stand in a header, and an `extern` to be seen by others.
bool is_private_to_unit(const a_decl_parse_state& state) {
  if (in_unnamed_namespace()) return true;
  // `const int n = 1;` is private, but `extern const int n = 1;` is not. For the latter the caller
  // has already made storage_class unspecified, so it takes the specifiers to tell that `extern`
  // was written.
  return state.storage_class == sc_unspecified && state.specifiers.storage_class != sc_extern &&
         is_const_qualified_type(skip_array_types(state.type));
}

void declare_variable_with_linkage(a_decl_parse_state& state, bool has_initializer) {
  // `extern int x = 1;` at namespace scope is a definition, and from here on it is handled as one.
  if (has_initializer && at_namespace_scope() && state.storage_class == sc_extern)
    state.storage_class = sc_unspecified;
  const a_redecl_info info = find_linked_symbol(state.locator);
  a_variable* variable = earlier_variable(info);
  const bool is_definition = has_initializer || state.storage_class != sc_extern;
  if (is_cplusplus() && variable && is_definition && variable->storage_class != sc_extern) {
    pos_diagnostic(ec_already_defined, state.locator.position, variable->source_corresp.symbol);
    // Marks the name as faulty, so the test below doesn't merge the two definitions and a separate
    // variable takes the second one.
    state.locator.error_name = true;
  }
  if (variable) check_qualified_declaration(state, variable->source_corresp.symbol, is_definition);
  // Only for a first declaration; a later one gets its storage class by merging with the earlier.
  if (is_cplusplus() && !variable && is_private_to_unit(state)) state.storage_class = sc_static;
  if (!state.locator.error_name &&
      reconcile_with_earlier_declaration(state, info, variable ? variable->type : nullptr)) {
    redeclare_variable(state, variable, info);
    if (has_initializer) {
      // Definitions stand in their order.
      remove_from_variables_list(variable, il_header.primary_scope);
      add_to_variables_list(variable, il_header.primary_scope);
    }
  } else {
    // Also reached when an earlier variable exists but can't be reconciled with this declaration;
    // the earlier one then stays as it was.
    variable = new_variable(state);
    enter_variable_symbol(state, variable);
    if (is_cplusplus()) set_parent_scope(variable->source_corresp, innermost_namespace_scope());
    add_to_variables_list(variable, il_header.primary_scope);
    // Later declarations that have no linked symbol find the variable through this record, by way
    // of earlier_variable.
    if (auto* external = create_external_symbol_for_linked_entity(state, sk_extern_variable)) {
      external->variable = variable;
    }
  }
  // Linkage follows from the final storage class, so this comes after merging and after sc_static
  // has been set.
  record_name_linkage(variable->source_corresp, variable->storage_class, state.locator.position);
  check_constituent_types_have_linkage(variable->source_corresp, variable->type, state.locator.position);
}

// With `register`, the name has to be that of a register. Without it, the name is one for the
// linker, which only a variable in static storage can have and which must not be a register's.
void apply_asm_name(const a_decl_parse_state& state, a_variable* variable, bool has_initializer) {
  if (!state.asm_name) return;
  const char* register_name = name_to_register(state.asm_name);
  if (state.specifiers.storage_class == sc_register) {
    if (!register_name) pos_diagnostic(ec_bad_reg_name, state.asm_name_position, state.asm_name);
    if (has_initializer && at_namespace_scope())
      pos_diagnostic(ec_register_mapped_variable_cannot_have_initializer, state.locator.position);
    const a_type* type = f_skip_typerefs(skip_array_types(state.type));
    if (is_cplusplus() && is_class_struct_union_type(type) && !type->class_type_supplement->is_pod)
      pos_diagnostic(ec_register_mapped_variable_must_be_POD, state.locator.position);
    // This is null after the error about a bad register name.
    variable->asm_name = register_name;
  } else if (!has_static_storage(variable)) {
    pos_diagnostic(ec_asm_name_on_auto_variable, state.asm_name_position);
  } else if (register_name) {
    pos_diagnostic(ec_register_name_on_nonregister, state.asm_name_position);
  } else {
    record_asm_name(state, variable->asm_name, variable->init_kind != initk_none);
  }
}

unsigned declaration_kind(const a_decl_parse_state& state, bool has_initializer) {
  // An initializer makes a definition even of `extern int x = 1;`, so it is asked about first.
  if (has_initializer) return rk_declaration | rk_definition;
  // In an unnamed namespace, `extern` leaves a variable private.
  if (state.storage_class == sc_extern || state.specifiers.storage_class == sc_extern) return rk_declaration;
  // `int x;` at namespace scope also gets rk_keep_position, unlike the same declaration in a
  // function.
  return rk_declaration | rk_definition | (at_namespace_scope() ? rk_keep_position : 0u);
}

// The error that an initializer of this variable is, if any.
an_error_code objection_to_initializer(const a_decl_parse_state& state, const a_variable* variable,
                                       an_address_space moved_to) {
  // The order decides which message is given: an `extern` in a block and a variable moved to
  // another address space can't be initialized at all, whatever init_kind says.
  if (!at_namespace_scope() && state.storage_class == sc_extern) return ec_cannot_initialize;
  if (moved_to != as_none) return ec_cannot_initialize;
  return variable->init_kind == initk_none ? ec_no_error : ec_already_initialized;
}

// int a(1) __attribute__((...));    Few versions of the compiler looked at them.
void scan_attributes_behind_initializer(a_variable* variable) {
  // Taken before the scan, which moves past the attributes that the message is about.
  const a_source_position position = pos_curr_token;
  // The attributes are scanned for every version, so their tokens are gone even where they are
  // refused.
  an_attribute* attributes = scan_attributes(al_postfix);
  if (settings.gnu_version >= 30100 && settings.gnu_version < 30400)
    attach_attributes(attributes, variable, iek_variable);
  else
    pos_diagnostic(ec_attribute_after_parenthesized_initializer, position);
}

void scan_variable_initializer(const a_decl_parse_state& state, a_variable* variable,
                               an_address_space moved_to) {
  const an_error_code objection = objection_to_initializer(state, variable, moved_to);
  if (objection != ec_no_error) pos_diagnostic(objection, state.locator.position, state.symbol);
  if (curr_token == tok_assign) get_token();
  // After an objection the initializer is still parsed, but with no variable to receive it. That
  // consumes its tokens and leaves an earlier initialization untouched.
  initializer(objection == ec_no_error ? variable : nullptr, state.has_parenthesized_initializer);
  if (state.has_parenthesized_initializer && settings.gpp_mode && curr_token == tok_attribute)
    scan_attributes_behind_initializer(variable);
}

// int a[2] {1, 2};
bool starts_list_initializer(const a_type* type) {
  // An older g++ version, or another mode, leaves the brace alone, and the declaration counts as
  // having no initializer.
  if (!settings.gpp_mode || settings.gnu_version < 40400 || curr_token != tok_lbrace) return false;
  if (!is_array_type(type) && !is_class_struct_union_type(type)) return false;
  if (!settings.cpp11_mode) diagnostic(ec_list_initializer_nonstandard_in_current_mode);
  return true;
}

void check_for_missing_initializer(const a_decl_parse_state& state) {
  // An `extern` declaration without an initializer defines nothing, so nothing is missing.
  if (state.storage_class == sc_extern) return;
  if (is_reference_type(state.type))
    return pos_diagnostic(ec_missing_initializer_on_reference, state.locator.position, state.symbol);
  // Elements count instead of their array, so an array of empty classes passes below just as a
  // single one does.
  const a_type* object_type = f_skip_typerefs(skip_array_types(state.type));
  if (is_cplusplus() && is_class_struct_union_type(object_type) && object_type->is_empty_class) return;
  const bool in_constant_space = address_space_of(state.type) == as_constant;
  // What lies in the constant address space can't be assigned later, so it is treated like `const`
  // even where that isn't written.
  const bool is_const = is_const_qualified_type(state.type) || in_constant_space;
  const bool is_member_of_gnu_instance =
      settings.gpp_mode && innermost_scope().instance && state.locator.qualified;
  if (is_opencl() && in_constant_space && state.storage_class != sc_auto) {
    // For OpenCL this is an error in C, too, and at namespace scope, where the next branch would
    // let C pass.
    pos_diagnostic(es_error, ec_missing_initializer_on_const, state.locator.position, state.symbol);
  } else if (is_const && (is_cplusplus() || !at_namespace_scope())) {
    // For a class the message asks for a default constructor, because this is reached only when no
    // constructor has given the object a value.
    if (is_cplusplus() && is_class_struct_union_type(object_type))
      pos_diagnostic(es_error, ec_missing_default_constructor_on_const, state.locator.position, state.symbol,
                     state.type);
    else
      pos_diagnostic(is_cplusplus() && !is_member_of_gnu_instance ? es_error : es_warning,
                     ec_missing_initializer_on_const, state.locator.position, state.symbol);
  } else if (!is_const && (is_cplusplus() || !at_namespace_scope()) &&
             has_const_member(skip_array_types(state.type))) {
    // The object itself isn't `const`, but a member is, and that member could not be set later.
    pos_diagnostic(is_cplusplus() ? ec_var_with_uninitialized_member : ec_var_with_uninitialized_field,
                   state.locator.position, state.symbol);
  }
}

// Such an object keeps what its compiler-made constructor leaves in it.
void check_constructor_of_const_object(const a_decl_parse_state& state, const a_dynamic_init* init) {
  // Either step may be null: there may be no initialization, or one that involves no constructed
  // object.
  const a_routine* constructor = init && init->object ? init->object->constructor : nullptr;
  if (constructor && constructor->compiler_generated && is_const_qualified_type(skip_array_types(state.type)))
    pos_diagnostic(ec_missing_default_constructor_on_const, state.locator.position, state.symbol, state.type);
}

// Tells whether a constructor gives the object its value.
bool construct_by_default(const a_decl_parse_state& state, a_variable* variable) {
  const a_source_position position = state.locator.position;
  // False also means that the caller goes on to check_for_missing_initializer, which lets `extern`
  // pass at once.
  if (state.storage_class == sc_extern || is_error_type(state.type)) return false;
  const bool is_constructed = !has_trivial_default_constructor(state.type);
  const bool is_local_memory = address_space_of(state.type) == as_local;
  // Such memory has no owner who could construct what lies there.
  if (is_constructed && is_local_memory)
    pos_diagnostic(ec_cannot_translate, position, "the construction of an object in local memory");
  // No initialization is made for these, but the answer still tells whether the type has a
  // constructor that does something.
  if (is_local_memory || is_reference_type(variable->type)) return is_constructed;
  const bool is_static = has_static_storage(variable);
  // A static object with nothing to construct still needs an entry if its destructor does
  // something. OpenCL leaves it out even then.
  if (is_static && !is_constructed && (is_opencl() || has_trivial_destructor(variable->type))) return false;
  a_type* type = is_static ? type_without_named_address_space_qualifiers(variable->type) : variable->type;
  a_dynamic_init* init = in_expr_context(ek_normal, [&] { return initialize_by_default(type, position); });
  check_constructor_of_const_object(state, init);
  // A static object keeps the initialization with the variable, while a local one is initialized
  // by a statement at this point of the function.
  if (init && is_static)
    initialize_static_object(variable, init, position);
  else if (init)
    add_init_statement(variable, init, position);
  if (is_constructed) mark_variable_value_set(state.symbol);
  return is_constructed;
}

// A tentative definition may still be completed, and an initializer gives an array its bound.
void check_complete_type(a_decl_parse_state& state, bool has_initializer) {
  if (!is_incomplete_type(state.type)) return;
  if (has_initializer) {
    // `int a[] = {1, 2};` passes, since the initializer supplies the bound. An array of an
    // incomplete class doesn't, as its elements have no size.
    if (is_incomplete_array_type(state.type) && !is_incomplete_type(array_element_type(state.type))) return;
  } else if (state.storage_class == sc_extern) {
    // The type may be completed elsewhere. Only `extern void` in C++ falls through to the error,
    // as void can't be completed.
    if (!is_cplusplus() || !is_void_type(state.type)) return;
  } else if (at_namespace_scope() && !is_cplusplus() && !is_void_type(state.type)) {
    // In strict C, a static tentative definition of incomplete type is reported, but it keeps its
    // type and is declared normally.
    if (settings.strict_ansi_mode && state.storage_class == sc_static)
      pos_diagnostic(es_discretionary_error, ec_incomplete_type_not_allowed, state.locator.position);
    return;
  }
  pos_diagnostic(ec_incomplete_type_not_allowed, state.locator.position);
  // With the error type in place, later steps such as construct_by_default give up early instead
  // of reporting the same variable again.
  state.type = error_type();
}

// The attribute's function is called with the variable's address where its life ends.
void begin_life_with_cleanup(a_variable* variable, a_source_position position) {
  // The kind dik_none sets no value. The record is there only to carry the cleanup routine as the
  // object's destructor.
  a_dynamic_init* life = alloc_dynamic_init(dik_none);
  life->variable = variable;
  life->object = alloc_record<an_object_init>();
  life->object->destructor = variable->cleanup_routine;
  add_statement_at_stmt_pos(stmk_init, position)->dynamic_init = life;
}

// [[align(16)]]
const an_attribute* find_std_alignment(const an_attribute* list) {
  for (const an_attribute* attribute : each(list))
    if (attribute->is_std && attribute->kind == ak_aligned) return attribute;
  return nullptr;
}

// The definition must have it, and all declarations that do must agree.
void check_alignment_of_redeclaration(const a_decl_parse_state& state, const a_variable& variable,
                                      bool is_definition) {
  // Reads the attributes that the variable has so far, so it must run before
  // attach_decl_attributes adds those of this declaration.
  const an_attribute* earlier = find_std_alignment(variable.source_corresp.attributes);
  const an_attribute* own = find_std_alignment(state.specifiers.attributes);
  // The attributes among the specifiers win, and those of the declarator are looked at only if
  // there is none.
  if (!own) own = find_std_alignment(state.attributes);
  if (earlier && own) {
    const auto value = [](const an_attribute* attribute) {
      // An alignment without an argument stands for the target's largest one, so it agrees with
      // another that states that value. The values are compared as strings because the message
      // shows them as such.
      return std::to_string(attribute->arguments ? attribute->arguments->constant->integer_value
                                                 : targ_maximum_intrinsic_alignment);
    };
    if (value(own) != value(earlier))
      pos_diagnostic(ec_inconsistent_alignment, own->position, value(own), value(earlier));
  } else if (own ? state.symbol->defined && !is_definition : earlier && is_definition) {
    // Two cases end here: a mere declaration asks for an alignment after the variable was defined
    // without one, or the definition lacks the one that an earlier declaration has. The main
    // position is that of the attribute, and the other is that of the declaration without it.
    pos_diagnostic(ec_variable_align_attr_not_on_definition, (own ? own : earlier)->position,
                   own ? variable.source_corresp.decl_position : state.locator.position);
  }
}

}  // namespace

// Declares the variable but doesn't initialize it; has_initializer only tells what is coming. On
// return state.symbol is set, and its variable may be one from an earlier declaration.
void decl_variable(a_decl_parse_state& state, bool has_initializer) {
  // An `extern` in a function has linkage, too, and so has to look for an earlier variable.
  if (!innermost_function_scope || state.storage_class == sc_extern) {
    declare_variable_with_linkage(state, has_initializer);
  } else {
    declare_local_variable(state);
  }
  a_variable* variable = state.symbol->variable;
  check_dll_attributes(state, variable->source_corresp, has_initializer);
  if (state.specifiers.is_thread_local) {
    if (!has_static_storage(variable))
      pos_diagnostic(ec_cannot_use_thread_local_storage, state.locator.position);
    // After the error the flag is cleared, so only variables in static storage carry it.
    variable->is_thread_local = has_static_storage(variable);
  }
  const unsigned kind = declaration_kind(state, has_initializer);
  // Must come before the attributes are attached and before the symbol is recorded as defined,
  // since it compares this declaration with the state before it.
  check_alignment_of_redeclaration(state, *variable, kind & rk_definition);
  attach_decl_attributes(state, variable, iek_variable);
  apply_asm_name(state, variable, has_initializer);
  update_for_default_ELF_visibility(variable->ELF_visibility);
  warn_about_use_of_deprecated_type(state.type, state.locator.position);
  record_symbol_declaration(kind, state.symbol, state.locator.position);
  // new_variable has cleared this flag, and a volatile variable counts as referenced even if no
  // use of it follows.
  if (is_or_has_volatile_qualified_type(state.type)) variable->source_corresp.referenced = true;
}

// For a variable that is already declared. The check for a missing initializer runs only if no
// constructor has done the work.
void initialize_variable_by_default(a_decl_parse_state& state, a_variable* variable) {
  if (!construct_by_default(state, variable)) check_for_missing_initializer(state);
}

void declare_variable_declarator(a_decl_parse_state& state) {
  if (defines_static_data_member(state)) return define_static_data_member(state);
  if (is_cplusplus() && in_explicit_specialization() && !state.locator.qualified) {
    // An explicit specialization has to name its member with a qualifier, so `template<> int x;`
    // is refused and the rest of the declarator skipped.
    report_undeclared_member(state.locator);
    skip_tokens_before({tok_semicolon});
    return;
  }
  if ((state.storage_class == sc_register || state.storage_class == sc_auto) && at_namespace_scope()) {
    // `register int r asm("...");` is the one use of these two classes that is valid outside
    // functions. It becomes `extern`, since it names a register and defines no storage.
    const bool is_in_named_register = state.storage_class == sc_register && state.asm_name;
    if (!is_in_named_register) pos_diagnostic(ec_bad_file_scope_storage_class, state.specifiers.position);
    state.storage_class = is_in_named_register ? sc_extern : sc_unspecified;
  }
  // In `extern "C" int x;` the linkage directly precedes the declaration and makes it a mere
  // declaration, as `extern` would.
  if (state.specifiers.follows_linkage && state.storage_class == sc_unspecified)
    state.storage_class = sc_extern;
  // starts_list_initializer comes last because it may issue a message of its own.
  const bool has_initializer =
      curr_token == tok_assign || state.has_parenthesized_initializer || starts_list_initializer(state.type);
  if (!has_initializer && is_cplusplus()) check_use_of_auto_type(state);
  // May replace the type with the error type, so it has to run before the variable is made from
  // state.type.
  check_complete_type(state, has_initializer);
  if (is_cplusplus() && !is_array_type(state.type)) check_not_abstract(state.type, state.locator.position);
  // Works on the state before the variable exists. Its result says which address space the
  // variable has to move to, or as_none.
  const an_address_space moved_to = apply_opencl_storage_rules(state);
  decl_variable(state, has_initializer);
  process_curr_construct_pragmas(state.symbol);
  record_entity_in_decl_stmt_if_needed(state.symbol);

  a_variable* variable = state.symbol->variable;
  if (moved_to != as_none) make_kernel_scope_storage_variable(variable, moved_to);
  if (has_initializer) {
    scan_variable_initializer(state, variable, moved_to);
  } else if (!is_cplusplus() || !construct_by_default(state, variable)) {
    // In C no construction is tried, so this is reached for every variable without an initializer.
    check_for_missing_initializer(state);
  }
  // Static storage starts out as zero, so such a variable has a value even if nothing is written.
  if (has_initializer || moved_to != as_none || has_static_storage(variable))
    mark_variable_value_set(state.symbol);
  // Stands behind the initialization, so the statement that begins the cleanup follows the one
  // that sets the value.
  if (variable->cleanup_routine) begin_life_with_cleanup(variable, state.locator.position);
}

}  // namespace fe
