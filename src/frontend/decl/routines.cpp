// Declares functions.
#include "frontend/classes/member_functions.h"
#include "frontend/classes/object_spaces.h"
#include "frontend/classes/pending_bodies.h"
#include "frontend/classes/special_definitions.h"
#include "frontend/decl/attribute_lists.h"
#include "frontend/decl/default_arguments.h"
#include "frontend/decl/dll_attributes.h"
#include "frontend/decl/exception_specifications.h"
#include "frontend/decl/linkage.h"
#include "frontend/decl/operator_functions.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/diag/severity.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/mangle/mangle.h"
#include "frontend/opencl/builtin_kinds.h"
#include "frontend/opencl/kernel_meta.h"
#include "frontend/preproc/pragmas.h"
#include "frontend/stmt/statements.h"
#include "frontend/symbols/hidden_friends.h"
#include "frontend/symbols/inline_definitions.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/templates/declarations.h"
#include "frontend/templates/guiding_declarations.h"
#include "frontend/templates/instances.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// An attribute may stand with the specifiers, where it holds for all declarators, or with this
// declarator. Either place counts.
bool has_attribute(const a_decl_parse_state& state, an_attribute_kind kind) {
  return f_find_attribute(kind, state.attributes) || f_find_attribute(kind, state.specifiers.attributes);
}

// Builtins.

bool is_builtin(const a_symbol* symbol) {
  // A set of overloads counts without a look at its members. A single routine counts only while it
  // has a builtin kind, so one that take_over_builtin has cleared is an ordinary function from
  // then on.
  return symbol && (symbol->kind == sk_overloaded_function ||
                    (symbol->kind == sk_routine && symbol->routine->builtin_function_kind != bfk_none));
}

// The builtin of the name that has this type, or null.
a_symbol* matching_builtin(a_symbol* builtin, const a_type* type) {
  if (builtin->kind == sk_routine)
    return f_types_are_compatible(builtin->routine->type, type) ? builtin : nullptr;
  // In C a type without a prototype can be compatible with several overloads, so it selects none
  // of them and the set is treated as not matched.
  if (!routine_type_info(type)->prototyped) return nullptr;
  for (a_symbol* member = builtin->overloads; member; member = member->next_in_name_chain) {
    if (f_types_are_compatible(member->routine->type, type)) return member;
  }
  return nullptr;
}

// A declaration with a builtin's name declares that builtin again, or else hides all of the name. In C++ it
// joins those that have other parameters.
a_redecl_info look_past_builtin(const a_decl_parse_state& state, const a_redecl_info& info) {
  a_symbol* builtin = info.linked_symbol;
  // The result replaces the caller's info. With a match, find_or_make_routine goes on to redeclare
  // the builtin's own routine; without one there is no linked symbol left, and a new routine is
  // made.
  if (a_symbol* match = matching_builtin(builtin, state.type)) return {match, nullptr};
  pos_diagnostic(ec_builtin_function_hidden, state.locator.position, builtin);
  // Only this builtin leaves the set. The remaining functions are handed back, so that
  // enter_routine_symbol adds the new routine to them as a further overload.
  if (builtin->in_overload_set) {
    remove_from_overload_set(builtin, info.functions);
    return {nullptr, nullptr, info.functions};
  }
  remove_symbol(builtin);
  return {};
}

// The program's own body for a builtin is called like any other, and is no business of the library's.
void take_over_builtin(const a_decl_parse_state& state, a_routine* routine) {
  // With `overloadable` the routine keeps its builtin kind and its name, and the body is simply
  // attached to it.
  if (has_attribute(state, ak_overloadable)) return;
  routine->builtin_function_kind = bfk_none;
  // redeclare_routine calls this before it merges the storage classes, so the merge already starts
  // from sc_static.
  routine->storage_class = sc_static;
  routine->source_corresp.name = state.locator.header->name;
  routine->source_corresp.has_unmangled_name = false;
}

// Redeclarations.

// Null if the name stands for something else.
a_routine* earlier_routine(const a_redecl_info& info) {
  // The linked symbol decides alone if there is one: when it isn't a routine the answer is null,
  // even if an external symbol exists. The external symbol serves for a function that was declared
  // where this scope can't see it.
  if (const a_symbol* symbol = info.linked_symbol)
    return symbol->kind == sk_routine ? symbol->routine : nullptr;
  const a_symbol* external = info.external_symbol;
  return external && external->kind == sk_extern_routine ? external->extern_descr->routine : nullptr;
}

// What attributes said about an earlier declaration holds for the later ones.
void copy_gnu_type_properties(a_type* type, const a_type* earlier_type) {
  // Writes into the new type, so the caller must pass one that no typedef shares. The flags are
  // only ever added, whereas an explicit calling convention or a format property of the earlier
  // type replaces the new one's.
  a_routine_type_supplement& now = *routine_type_info(type);
  const a_routine_type_supplement& earlier = *routine_type_info(earlier_type);
  now.does_not_return |= earlier.does_not_return;
  now.is_const |= earlier.is_const;
  now.result_should_be_used |= earlier.result_should_be_used;
  if (earlier.explicit_calling_convention) {
    now.explicit_calling_convention = true;
    now.calling_convention = earlier.calling_convention;
  }
  if (earlier.arg_pragma != af_none) {
    now.arg_pragma = earlier.arg_pragma;
    now.fmt_arg = earlier.fmt_arg;
  }
  // The lists are walked side by side and may differ in length, for instance when one type has no
  // prototype. The walk ends with the shorter one.
  a_param_type* parameter = now.param_type_list;
  for (const a_param_type* before = earlier.param_type_list; before && parameter; before = before->next) {
    parameter->nonnull |= before->nonnull;
    parameter = parameter->next;
  }
}

// The first declaration must say which parameters carry dependencies.
void check_dependencies_of_parameters(const a_routine* routine, const a_type* type) {
  // This needs the routine's type as the earlier declarations left it, so it has to run before
  // reconcile_routine_types replaces that type. Parameters beyond the end of the earlier list are
  // not reported.
  const a_param_type* earlier = routine_type_info(routine->type)->param_type_list;
  for (const a_param_type* parameter : each(routine_type_info(type)->param_type_list)) {
    const an_attribute* attribute = f_find_attribute(ak_carries_dependency, parameter->attributes);
    if (attribute && earlier && !f_find_attribute(ak_carries_dependency, earlier->attributes))
      pos_diagnostic(ec_carries_dependency_not_on_first_decl, attribute->position,
                     routine->source_corresp.symbol);
    if (earlier) earlier = earlier->next;
  }
}

// The definition's type is the one that stays, because the body's parameters are made from it.
void reconcile_routine_types(a_routine* routine, const a_decl_parse_state& state, bool is_definition) {
  // These checks come before the return below, so a redeclaration behind the body is checked too,
  // although it no longer changes the type.
  if (is_cplusplus()) {
    check_dependencies_of_parameters(routine, state.type);
    merge_default_arguments(state.type, routine->type, state.locator.position);
    check_exception_specification(state.type, routine->source_corresp.symbol, state.locator.position);
  }
  // The routine already has a body, whose parameters belong to its present type. Another type
  // would no longer fit them. A replaced inline body has been discarded by now, so it doesn't stop
  // here.
  if (routine->assoc_scope) return;
  // False only if the earlier type has a prototype and the new one has none. After `int f(int);`
  // the definition `int f(a) int a; {}` is then merged with the earlier type instead of replacing
  // it, and the prototype survives.
  const bool is_stronger =
      routine_type_info(state.type)->prototyped || !routine_type_info(routine->type)->prototyped;
  const bool loses_prototype = !is_cplusplus() && !f_types_are_compatible(routine->type, state.type);
  const bool takes_over = routine->compiler_generated || loses_prototype || (is_definition && is_stronger);
  // Incompatible types in C have no composite, so there the new type is taken as it is. A
  // composite is copied, because the next step writes into it.
  a_type* type =
      takes_over ? state.type : copy_type(f_skip_typerefs(composite_type(routine->type, state.type)));
  copy_gnu_type_properties(type, routine->type);
  routine->type = type;
}

// A second body is an error, unless the first was `extern inline` and so only meant for inlining.
bool may_be_defined(a_decl_parse_state& state, const a_routine* routine) {
  // Asked last in find_or_make_routine, because it reports and changes the locator. If it refuses,
  // the second body goes to a routine of its own and the first one stays untouched. The error name
  // then keeps that routine out of the overload set.
  if (!routine->assoc_scope) return true;
  const bool replaces = routine->definition_for_inlining_only && !has_c99_inline_rules();
  pos_diagnostic(replaces ? es_warning : es_error, ec_already_defined, state.locator.position,
                 routine->source_corresp.symbol);
  state.locator.error_name = !replaces;
  return replaces;
}

// Gives the routine a symbol in the current scope: as a further overload if the name already has
// functions there, else as a symbol of its own. A name in error never joins the overloads, where
// it could disturb later calls.
void enter_routine_symbol(a_decl_parse_state& state, a_routine* routine, a_symbol* functions) {
  if (functions && !state.locator.error_name) {
    // Only reported while the name stands for one builtin. Once it is a set, further overloads
    // join without a message.
    if (is_builtin(functions) && functions->kind == sk_routine)
      pos_diagnostic(ec_builtin_function_overloaded, state.locator.position, functions);
    state.symbol = enter_overloaded_symbol(state.locator, functions);
  } else {
    state.symbol = enter_local_symbol(sk_routine, state.locator);
  }
  state.symbol->routine = routine;
  if (state.locator.qualified && state.locator.qualified->special_kind == sfk_operator) {
    state.symbol->function = alloc_record<a_function_supplement>();
    state.symbol->function->special_kind = sfk_operator;
  }
  // A declaration in a block gives the routine its symbol only if it has none yet. One at
  // namespace scope always takes that place, since a block's symbol is of no use outside of the
  // block.
  if (!routine->source_corresp.symbol || at_namespace_scope())
    set_source_corresp(routine->source_corresp, state.symbol);
}

// Brings an existing routine up to date with a further declaration. The order matters: an old
// inline body must go before the types are reconciled, or the routine would still count as defined
// and keep its old type.
void redeclare_routine(a_decl_parse_state& state, a_routine* routine, const a_redecl_info& info,
                       bool is_definition) {
  if (is_definition) {
    if (routine->assoc_scope) discard_inline_body(routine);
    if (routine->builtin_function_kind != bfk_none) take_over_builtin(state, routine);
    move_to_end_of_routines_list(routine);
  }
  reconcile_routine_types(routine, state, is_definition);
  // The external symbol keeps a type of its own, which must follow the routine's, as that may just
  // have been replaced. An explicit declaration also ends the state that decl_default_function has
  // set.
  if (info.external_symbol) {
    info.external_symbol->extern_descr->type = routine->type;
    info.external_symbol->extern_descr->implicitly_declared = false;
  }
  routine->storage_class = merged_storage_class(routine->storage_class, state.storage_class,
                                                state.storage_class != sc_static, state.locator.position);
  routine->compiler_generated = false;
  // This compares with the earlier declarations, so it depends on decl_routine calling
  // apply_inline_rules, which sets is_inline, only afterwards.
  if (state.specifiers.is_inline && routine->called && !routine->is_inline) {
    pos_diagnostic(ec_called_function_redeclared_inline, state.locator.position,
                   routine->source_corresp.symbol);
  }
  // Without a linked symbol the routine was found through its external symbol or as a template's
  // instance, and this scope still needs a symbol for it.
  state.symbol = info.linked_symbol;
  if (!state.symbol) enter_routine_symbol(state, routine, info.functions);
}

// External linkage alone doesn't suffice, because name_kernel gives it also to the kernels whose
// name it has mangled. Builtins don't count either.
bool has_bare_name(const a_routine* routine) {
  const a_source_correspondence& name = routine->source_corresp;
  return name.name_linkage == nlk_external && !name.has_unmangled_name &&
         routine->builtin_function_kind == bfk_none;
}

// The linker knows a kernel and a function of C by its bare name, whatever namespace it is in. Null if no
// other has the name.
const a_symbol* function_with_bare_name(const a_decl_parse_state& state, const a_routine* declared) {
  // The routine itself must be skipped: new_routine asks before its external symbol exists, but
  // name_kernel asks afterwards and would find the kernel clashing with itself.
  const a_symbol* other = known_to_translation_unit(state.locator.header->current_symbols[ns_extern]);
  for (; other; other = known_to_translation_unit(other->next_in_name_chain)) {
    const a_routine* routine = other->kind == sk_extern_routine ? other->extern_descr->routine : nullptr;
    if (routine && routine != declared && has_bare_name(routine)) return other;
  }
  return nullptr;
}

// Two functions can't share a bare name. In g++ mode it is only a warning if the other one is in a
// different namespace, as with `extern "C" void f(int)` in one and `extern "C" void f(char*)` in
// another. For a kernel it is an error there too.
void check_unmangled_name(const a_decl_parse_state& state, const a_routine* declared) {
  if (state.locator.error_name) return;
  const a_symbol* other = function_with_bare_name(state, declared);
  if (!other) return;
  const bool is_elsewhere = other->member_of != innermost_namespace_scope();
  const bool is_lenient = is_elsewhere && !state.specifiers.is_kernel && settings.gpp_mode;
  pos_diagnostic(is_lenient ? es_warning : es_error, ec_overloaded_function_linkage, state.locator.position,
                 other->extern_descr->routine->source_corresp.symbol);
}

// The host asks for the first of a kernel's overloads by the bare name. The others have mangled ones.
bool overloads_kernel(const a_decl_parse_state& state, const a_routine* declared) {
  // After `kernel void f(global int*)`, which keeps the name `f`, a `kernel void f(global float*)`
  // in the same namespace is such an overload and gets a mangled name. If either has C linkage, or
  // the namespaces differ, this is false and name_kernel reports the clash instead.
  const a_symbol* other = function_with_bare_name(state, declared);
  return other && other->extern_descr->routine->is_ocl_kernel && !other->extern_descr->has_c_linkage &&
         !in_c_linkage_specification && other->member_of == innermost_namespace_scope();
}

// Must run after record_name_linkage, whose result it overrides: a kernel is external even in C++.
// Kernels that come later find this one through has_bare_name, which relies on that linkage.
void name_kernel(const a_decl_parse_state& state, a_routine* kernel) {
  a_source_correspondence& name = kernel->source_corresp;
  if (is_cplusplus() && !state.locator.error_name && !name.has_unmangled_name) {
    if (overloads_kernel(state, kernel)) {
      set_mangled_name(name, mangled_function_name(kernel));
    } else {
      check_unmangled_name(state, kernel);
    }
  }
  name.name_linkage = nlk_external;
}

// Makes the routine and, if the name has linkage, the external symbol by which later declarations
// find it. The symbol in the current scope is left to the caller.
a_routine* new_routine(const a_decl_parse_state& state) {
  // Attributes change the type, which must not be a typedef's.
  a_type* type = state.func_info.from_declarator ? state.type : copy_type(f_skip_typerefs(state.type));
  a_routine* routine = make_routine(type, state.storage_class);
  if (is_cplusplus()) {
    set_parent_scope(routine->source_corresp, innermost_namespace_scope());
    add_default_arguments_to_check(type, state.locator.position);
    // The linkage isn't recorded yet, so the surrounding `extern "C"` is asked directly. A static
    // function is exempt, as the linker never has to tell its name from others.
    if (in_c_linkage_specification && state.storage_class != sc_static) check_unmangled_name(state, routine);
  }
  if (auto* external = create_external_symbol_for_linked_entity(state, sk_extern_routine)) {
    external->routine = routine;
  }
  return routine;
}

// Decides whether the declaration continues an existing routine or begins a new one. After an
// error it begins a new one, so that scanning can go on without damage to the earlier routine.
a_routine* find_or_make_routine(a_decl_parse_state& state, bool is_definition) {
  a_redecl_info info = find_linked_symbol(state.locator, state.type);
  if (!check_qualified_declaration(state, info.linked_symbol, is_definition)) info = {};
  if (is_builtin(info.linked_symbol)) info = look_past_builtin(state, info);
  a_routine* routine = earlier_routine(info);
  const bool is_new = !info.linked_symbol && !info.external_symbol;
  // With guiding declarations, `int max(int, int);` behind `template<class T> T max(T, T);`
  // declares the instance for int and not a separate function. This is only tried if nothing was
  // linked.
  a_template_instance* instance = settings.guiding_decls_allowed && is_new && info.functions
                                      ? instance_for_declaration(state, info.functions)
                                      : nullptr;
  if (instance) routine = function_of_instance(*instance)->routine;
  // An instance has no earlier declaration to be reconciled with, so it skips that test. For the
  // others the test must fail when there is no earlier routine, since what follows dereferences
  // it.
  if ((instance || reconcile_with_earlier_declaration(state, info, routine ? routine->type : nullptr)) &&
      (!is_definition || may_be_defined(state, routine))) {
    redeclare_routine(state, routine, info, is_definition);
    if (instance) take_over_instance(*instance, state.symbol);
  } else {
    routine = new_routine(state);
    enter_routine_symbol(state, routine, info.functions);
  }
  return routine;
}

// Under C99 a body serves only for inlining as long as each declaration says `inline` without
// `extern`. After `inline int f() {...}` a plain `int f();` clears the flag, and because that is
// no longer the first declaration, a later `inline` can't set it again.
void apply_c99_inline_rules(const a_decl_parse_state& state, a_routine* routine) {
  const bool is_first = state.symbol->decl_seq_number == 0;
  routine->definition_for_inlining_only =
      state.specifiers.is_inline && state.specifiers.storage_class == sc_unspecified &&
      at_namespace_scope() && (is_first || routine->definition_for_inlining_only);
}

// But for C99's rules, `inline` is GNU C89's: only an `extern inline` definition leaves the external one to
// another source.
void apply_inline_rules(const a_decl_parse_state& state, a_routine* routine, bool is_definition) {
  const bool says_gnu_inline = has_attribute(state, ak_gnu_inline);
  const bool is_c99_inline = has_c99_inline_rules() && !says_gnu_inline && !routine->gnu_c89_inline;
  // Stands before the return for declarations without `inline`, because just those can turn an
  // inline definition into an external one.
  if (is_c99_inline) apply_c99_inline_rules(state, routine);
  if (!state.specifiers.is_inline) return;
  if (routine->gnu_c89_inline && !says_gnu_inline) {
    pos_diagnostic(ec_missing_gnu_inline_attr_on_redeclaration, state.locator.position,
                   routine->source_corresp.decl_position);
  } else if (says_gnu_inline && routine->is_inline && !routine->gnu_c89_inline) {
    pos_diagnostic(ec_first_decl_not_gnu_inline, state.locator.position);
  }
  // The return leaves is_inline unset, so the function stays the ordinary one that it was when it
  // was defined.
  if (settings.cpp11_mode && settings.strict_ansi_mode && state.symbol->defined && !routine->is_inline) {
    pos_diagnostic(ec_first_inline_after_definition, state.locator.position, state.symbol,
                   routine->source_corresp.decl_position);
    return;
  }
  if (routine->never_inline && !routine->is_inline)
    pos_diagnostic(ec_inline_gnu_noinline_conflict, state.locator.position);
  routine->is_inline = true;
  // In C++ several sources may hold the same inline function, so its linkage becomes one that
  // merges them. Names with another linkage, such as those of C, keep theirs.
  if (is_cplusplus() && !says_gnu_inline) {
    if (routine->source_corresp.name_linkage == nlk_cplusplus)
      routine->source_corresp.name_linkage = nlk_merged;
    return;
  }
  // This asks the specifiers and not the state, because settle_storage_class has already turned
  // the `extern` of a definition into sc_unspecified. The routine's own class still tells of an
  // earlier `static`.
  if (is_definition && !is_c99_inline && state.specifiers.storage_class == sc_extern &&
      routine->storage_class != sc_static) {
    routine->definition_for_inlining_only = true;
  }
}

// Callers rely on these, so the first declaration must have them.
void check_std_attributes_of_redeclaration(const a_decl_parse_state& state, const a_routine* routine) {
  // Must run before attach_decl_attributes, so that the routine is still seen without the
  // attributes of this declaration.
  for (an_attribute* list : {state.specifiers.attributes, state.attributes}) {
    for (an_attribute* attribute : each(list)) {
      const bool is_missing =
          attribute->kind == ak_noreturn
              ? !routine_type_info(routine->type)->does_not_return
              : attribute->kind == ak_carries_dependency &&
                    !f_find_attribute(attribute->kind, routine->source_corresp.attributes);
      if (!attribute->is_std || !is_missing) continue;
      if (attribute->kind == ak_noreturn)
        pos_diagnostic(ec_attr_must_also_appear_in_first_declaration, attribute->position, attribute->name);
      else
        pos_diagnostic(ec_carries_dependency_not_on_first_decl, attribute->position, state.symbol);
      // It has had its message, and with this kind it no longer takes effect when the attributes
      // are attached.
      attribute->kind = ak_unrecognized;
    }
  }
}

// The function-declarator step.

void check_main_function(a_decl_parse_state& state) {
  const a_source_position position = state.locator.position;
  a_routine_type_supplement& type = *routine_type_info(state.type);
  if (is_cplusplus() && (in_c_linkage_specification || in_cplusplus_linkage_specification))
    pos_diagnostic(es_warning, ec_linkage_specifier_not_allowed, position);
  // The specification is removed from the type itself, so the declaration that follows is made as
  // if it hadn't been written.
  if (type.has_exception_specification) {
    pos_diagnostic(es_warning, ec_exception_specification_not_allowed, position);
    type.has_exception_specification = false;
    type.exception_types = nullptr;
  }
  const auto is_int = [](const a_type* type) { return f_identical_types(type, integer_type(ik_int)); };
  if (!is_int(return_type_of(state.type))) pos_diagnostic(ec_bad_return_type_on_main, position);
  if (state.specifiers.is_inline) pos_diagnostic(ec_inline_main, position);
  const a_param_type* first = routine_type_info(state.type)->param_type_list;
  // `int main()` needs no more checks. With parameters there must be exactly two: `int main(int)`
  // passes the test of its type, but is reported for its number.
  if (!first) return;
  if (!is_int(first->type)) pos_diagnostic(ec_main_first_param_not_int, position, first->type);
  a_type* argv_type = make_pointer_type(make_pointer_type(integer_type(plain_char_int_kind)));
  if (first->next && !f_identical_types(first->next->type, argv_type)) {
    pos_diagnostic(ec_main_second_param_wrong_type, position, first->next->type);
  }
  if (list_length(first) != 2) pos_diagnostic(ec_main_wrong_num_params, position);
}

// typedef const void T; T f();
void check_void_result(const a_decl_parse_state& state) {
  // Only qualifiers that come in through a typedef are meant. If one was written among the
  // specifiers, this says nothing. A definition gets a second message.
  const a_type* result = f_skip_typerefs(state.type)->return_type;
  if (is_cplusplus() || !settings.strict_ansi_mode || !is_void_type(result) ||
      !f_get_type_qualifiers(result) || state.specifiers.has_qualifier)
    return;
  pos_diagnostic(strict_severity(), ec_qualified_void_return_type, state.locator.position);
  if (curr_token == tok_lbrace)
    pos_diagnostic(strict_severity(), ec_type_qualifier_on_void_return_type, state.locator.position);
}

// In C++ only the file scope has a `main`, and a static one counts, so that it can be reported. In
// C a static `main` is an ordinary function, but a declaration in a block counts, which is why
// decl_routine asks for the scope again.
bool declares_main(const a_decl_parse_state& state) {
  if (!state.is_named() || state.locator.header->text() != "main" || state.specifiers.is_kernel) return false;
  return is_cplusplus() ? decl_scope().kind == sck_file : state.storage_class != sc_static;
}

// In `int f(a) int a; {}` the declarations of the parameters stand before the brace, so behind an
// identifier list the start of a declaration also announces a body.
bool body_follows(const a_decl_parse_state& state) {
  if (!at_namespace_scope() || innermost_function_scope) return false;
  return curr_token == tok_lbrace || curr_token == tok_try ||
         (state.func_info.has_identifier_list && is_decl_start());
}

an_error_severity severity_of_static_in_block() {
  if (is_cplusplus()) return es_error;
  if (settings.strict_ansi_mode) return strict_severity();
  return settings.gcc_mode && settings.gnu_version >= 40000 ? es_discretionary_error : es_warning;
}

}  // namespace

// A permitted `static` returns at once and stays. After a message the function goes on as if it
// had no such class: `static void f();` in a block ends as sc_extern.
void settle_storage_class(a_decl_parse_state& state, bool is_definition) {
  const a_source_position position = state.specifiers.position;
  if (state.storage_class == sc_static) {
    if (is_opencl() && settings.kiv_opencl_language_version < opencl_1_2 &&
        !settings.kiv_opencl_enable_relaxlang) {
      pos_diagnostic(ec_opencl_sema_storageclass_rout, position);
    } else if (!at_namespace_scope()) {
      pos_diagnostic(severity_of_static_in_block(), ec_block_scope_function_must_be_extern, position);
    } else {
      return;
    }
  } else if (state.storage_class != sc_extern && state.storage_class != sc_unspecified) {
    pos_diagnostic(ec_bad_function_storage_class, position);
  }
  // Functions in an unnamed namespace are local to their source, even when declared `extern`.
  // Kernels are excepted, because the host must find them by name.
  const bool is_hidden = !state.specifiers.is_kernel && in_unnamed_namespace();
  state.storage_class = is_hidden ? sc_static : is_definition ? sc_unspecified : sc_extern;
}

// The routine keeps its symbol and type but counts as only declared. Since `inline` is forgotten
// too, apply_inline_rules decides anew from the definition that replaces the body.
void discard_inline_body(a_routine* routine) {
  routine->assoc_scope = nullptr;
  routine->defined = routine->is_inline = routine->inlinable = false;
  routine->definition_for_inlining_only = routine->suppress_inline_body = false;
}

// The routine is in the list from here on, though only as a declaration without symbol, scope or
// linkage. Those are for the caller to add.
a_routine* make_routine(a_type* type, a_storage_class storage_class) {
  a_routine* routine = new_il<a_routine>();
  routine->type = type;
  routine->storage_class = storage_class;
  routine->source_corresp.referenced = false;
  add_to_routines_list(routine);
  return routine;
}

// The common path of declarations, definitions and implicit declarations. The storage class must
// be settled before. The routine and its symbol come first, then the linkage, which the inline
// rules and name_kernel may still change, and the attributes last.
void decl_routine(a_decl_parse_state& state, bool is_definition) {
  if (is_opencl()) check_opencl_routine(state, is_definition);
  if (state.locator.qualified && state.locator.qualified->special_kind == sfk_operator) {
    check_operator_function(state, /*has_object=*/false);
    check_scope_of_allocation_function(state);
  }
  a_routine* routine = find_or_make_routine(state, is_definition);
  // A function that only a friend declaration has named stays hidden from ordinary lookup until it
  // is declared outside of the class.
  if (!state.specifiers.is_friend) show_friend(state.symbol);
  if (settings.guiding_decls_allowed) settle_guiding_declaration(state, is_definition);
  if (declares_main(state) && decl_scope().kind == sck_file) il_header.main_routine = routine;
  record_name_linkage(routine->source_corresp, routine->storage_class, state.locator.position);
  check_constituent_types_have_linkage(routine->source_corresp, routine->type, state.locator.position);
  apply_inline_rules(state, routine, is_definition);
  if (state.specifiers.is_kernel) {
    name_kernel(state, routine);
    routine->is_ocl_kernel = true;
    oclMetaInstance->recordKernel(routine);
  } else if (state.specifiers.follows_unknown_word &&
             is_void_type(f_skip_typerefs(routine->type)->return_type)) {
    routine->is_ocl_kernel = true;  // its variables may lie in local memory
  }
  check_dll_attributes(state, routine->source_corresp, is_definition);
  if (state.symbol->decl_seq_number) check_std_attributes_of_redeclaration(state, routine);
  record_symbol_declaration(is_definition ? rk_declaration | rk_definition : rk_declaration, state.symbol,
                            state.locator.position);
  attach_decl_attributes(state, routine, iek_routine);
  record_asm_name(state, routine->asm_name, routine->assoc_scope != nullptr);
  update_for_default_ELF_visibility(routine->ELF_visibility);
  // Comes behind the attributes, as one of them may have made the function deprecated, and such a
  // function may use deprecated types without a warning.
  if (!routine->source_corresp.is_deprecated)
    warn_about_use_of_deprecated_type(state.type, state.locator.position);
}

bool declare_function_declarator(a_decl_parse_state& state) {
  if (decl_scope().kind == sck_class_struct_union) return define_member_function(state);
  if (in_explicit_specialization() && at_namespace_scope()) return declare_function_specialization(state);
  // A member of a class in error: nobody knows what its body means.
  if (is_cplusplus() && state.locator.error_name && state.locator.qualified) {
    // A ":" begins the initializers of a constructor. The skipped body still counts as a
    // definition, so the caller ends the declaration there.
    const bool has_body = curr_token == tok_lbrace || curr_token == tok_colon || curr_token == tok_try;
    if (has_body) skip_function_body();
    return has_body;
  }
  // With `typedef void F() const;` the declaration `F f;` gets here. The qualifiers are taken off
  // a copy, because the typedef must keep them for member functions.
  if (is_qualified_function_type(state.type)) {
    pos_diagnostic(ec_bad_qualified_function_type, state.locator.position);
    state.type = copy_type(f_skip_typerefs(state.type));
    state.type->object_type = nullptr;
  }
  if (state.func_info.convention == a_written_convention::thiscall)
    pos_diagnostic(ec_thiscall_requires_nonstatic_member, state.locator.position);
  if (state.func_info.object_qualifiers)
    pos_diagnostic(ec_function_qualifier_on_nonmember, state.func_info.object_qualifiers_position);
  // Both tokens are taken here. Otherwise the "=" would be left for the end of this function and
  // be reported again as an initializer.
  if (is_cplusplus() && curr_token == tok_assign && next_token() == tok_default &&
      !settings.defaulted_special_members_enabled) {
    pos_diagnostic(ec_invalid_function_to_be_defaulted, state.locator.position);
    get_token();
    get_token();
  }
  check_void_result(state);
  const a_special_definition special = scan_special_definition();
  const bool is_definition = body_follows(state);
  // Must come before settle_storage_class, which would keep the `static`. After the message `main`
  // is treated as an external function.
  if (is_cplusplus() && declares_main(state) && state.storage_class == sc_static) {
    pos_diagnostic(ec_static_not_allowed, state.specifiers.position);
    state.storage_class = sc_unspecified;
  }
  settle_storage_class(state, is_definition);
  if (is_cplusplus()) check_exception_types(state, is_definition);
  report_missing_type_specifier(state, declares_main(state) ? an_untyped_role::main_function
                                       : is_definition      ? an_untyped_role::function_definition
                                                            : an_untyped_role::declaration);
  if (declares_main(state)) check_main_function(state);
  if (is_definition) {
    function_definition(state);
    return true;
  }

  if (state.func_info.has_identifier_list)
    pos_diagnostic(settings.gcc_mode ? es_warning : es_error, ec_param_id_list_needs_function_def,
                   state.locator.position);
  decl_routine(state, false);
  process_curr_construct_pragmas(state.symbol);
  record_entity_in_decl_stmt_if_needed(state.symbol);
  if (special == a_special_definition::defaulted)
    pos_diagnostic(ec_invalid_function_to_be_defaulted, state.locator.position);
  if (special == a_special_definition::deleted) {
    if (declares_main(state)) pos_diagnostic(ec_deleted_main, state.locator.position);
    delete_function(state);
  }
  // With `typedef void F(); F f(1);` the "(" can't be a parameter list and was taken as the start
  // of an initializer, so the rest is skipped up to its ")".
  if (state.has_parenthesized_initializer) {
    pos_diagnostic(ec_lparen_after_function, state.locator.position, state.symbol);
    flush_to_closing_paren();
    // The value is scanned only to get past it. Without a variable it is dropped.
    loop_token(tok_rparen);
  } else if (loop_token(tok_assign)) {
    pos_diagnostic(ec_cannot_initialize, state.locator.position, state.symbol);
    initializer(nullptr);
  }
  return false;
}

// Declares a name as if `extern` had been written, without the checks of
// declare_function_declarator. The state refers to the specifiers, so both must live until the
// end. It works on a copy of the locator, and the caller's receives only the new symbol.
a_symbol* decl_implicit_extern(a_locator& locator, a_type* type) {
  a_decl_specifiers specifiers;
  specifiers.type = type;
  specifiers.storage_class = sc_extern;
  specifiers.position = locator.position;
  a_decl_parse_state state(specifiers, a_decl_context::ordinary);
  state.locator = locator;
  state.locator.symbol = nullptr;
  if (is_function_type(type)) {
    decl_routine(state, false);
  } else {
    decl_variable(state, false);
  }
  return locator.symbol = state.symbol;
}

// C's implicit declaration: a call of an undeclared `f` acts as if `extern int f();` stood before
// it. The mark on the external symbol lasts until redeclare_routine meets an explicit declaration.
a_symbol* decl_default_function(a_symbol* undefined) {
  a_type* type = alloc_type(tk_routine);
  type->return_type = integer_type(ik_int);
  a_locator locator = make_locator(undefined->header->text(), undefined->position);
  a_symbol* symbol = decl_implicit_extern(locator, type);
  // make_routine starts with an unreferenced routine, but this one exists only because it is being
  // used.
  symbol->routine->source_corresp.referenced = true;
  if (a_symbol* external = find_external_symbol(locator)) external->extern_descr->implicitly_declared = true;
  return symbol;
}

}  // namespace fe
