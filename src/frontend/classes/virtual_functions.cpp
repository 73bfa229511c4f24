// Finds what a function overrides, numbers the functions of a class, and tells which of them have no body.
#include "frontend/classes/virtual_functions.h"

#include <algorithm>
#include <utility>

#include "frontend/classes/class_parts.h"
#include "frontend/classes/member_functions.h"
#include "frontend/classes/object_spaces.h"
#include "frontend/classes/override_checks.h"
#include "frontend/classes/special_members.h"
#include "frontend/decl/attributes.h"
#include "frontend/decl/exception_specifications.h"
#include "frontend/decl/parse_state.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/scanner.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/compare.h"
#include "frontend/types/integers.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Takes a class type, possibly behind typedefs. There is no test for a missing supplement, so
// callers have to exclude other types first.
a_class_type_supplement& info_of(const a_type* type) { return *f_skip_typerefs(type)->class_type_supplement; }

const a_type* class_of(const a_symbol* member) { return member->member_of->assoc_type; }

// A function that names the one it overrides matches that one and, through the recursion, what
// that one overrides in bases of its class; its own name and parameters don't matter then.
// Destructors are matched by their kind, as ~D and ~B have different names. For the rest both the
// name and the signature have to agree.
bool overrides(const a_symbol* function, const a_symbol* overridden) {
  if (const a_symbol* alone = function->function->overridden_alone)
    return overridden == alone ||
           (overrides(alone, overridden) && is_derived_from(class_of(alone), class_of(overridden)));
  if (function->function->special_kind == sfk_destructor)
    return overridden->function->special_kind == sfk_destructor;
  return function->header == overridden->header && member_functions_clash(function, overridden);
}

// The list is linked through the functions themselves, so a function can stand in the list of one
// class and must be appended just once.
template <class Visit>
void for_each_virtual_function(const a_type* class_type, Visit visit) {
  for (a_symbol* function = info_of(class_type).virtual_functions; function;
       function = function->function->next_virtual_function)
    visit(function);
}

// ---- what a declaration overrides ----

const a_type* pointee(const a_type* type) {
  return is_ptr_or_ref_type(type) ? type_pointed_to(type) : nullptr;
}

// Whether the overrider's result can be had where the base's is expected.
bool is_covariant(const a_type* result, const a_type* overridden) {
  // With B a public base of D, D* may replace B*, and D& may replace B&, but D* can't replace B&.
  const a_type* own = pointee(result);
  const a_type* expected = pointee(overridden);
  if (!own || !expected || is_reference_type(result) != is_reference_type(overridden)) return false;
  // The override may drop qualifiers but not add them: B* is accepted for const B*, while const B*
  // for B* leaves the const bit over and fails.
  if (f_get_type_qualifiers(own) & ~f_get_type_qualifiers(expected)) return false;
  if (f_identical_types(own, expected, TCF_IGNORE_QUALIFIERS)) return true;
  const a_base_path path = find_base_path(own, expected);
  // An empty path means that there is no such base. It has to be tested by itself, since all_of is
  // true for an empty range. One step that isn't public is enough to refuse the conversion.
  return !path.steps.empty() && !path.is_ambiguous &&
         std::all_of(path.steps.begin(), path.steps.end(),
                     [](const a_base_class* base) { return base->access == an_access::as_public; });
}

// An erroneous result type passes without a message. In g++ mode a pointer that replaces void*
// gets a message code of its own; other mismatches share the general one.
void check_result(const a_symbol* function, const a_symbol* overridden) {
  a_type* result = return_type_of(function->routine->type);
  a_type* expected = return_type_of(overridden->routine->type);
  if (f_identical_types(result, expected) || is_error_type(result) || is_covariant(result, expected)) return;
  const bool is_pointer_to_void = settings.gpp_mode && is_pointer_type(result) && is_pointer_type(expected) &&
                                  is_void_type(type_pointed_to(expected));
  pos_diagnostic(is_pointer_to_void ? ec_different_return_type_on_virtual_function_override
                                    : ec_bad_return_type_on_virtual_function_override,
                 function->position, expected, overridden);
}

// Tells whether there is one.
bool find_overridden_functions(a_symbol* function, const a_type* class_type) {
  // Goes through direct and indirect bases and doesn't stop at the first match, so one declaration
  // is checked against every virtual function that it overrides.
  bool is_found = false;
  for (const a_type* base : class_and_bases(class_type)) {
    if (base == f_skip_typerefs(class_type)) continue;
    for_each_virtual_function(base, [&](a_symbol* candidate) {
      if (!overrides(function, candidate)) return;
      is_found = true;
      // Looks for another function of this class that already overrides the candidate. The new
      // function isn't in the class's list yet, so it can't be found as its own rival. Two that
      // match by signature alone aren't reported here; at least one must name what it overrides.
      const a_symbol* rival = settings.microsoft_mode ? own_override(class_type, candidate) : nullptr;
      if (rival && (rival->function->overridden_alone || function->function->overridden_alone))
        pos_diagnostic(ec_multiple_overrides, function->position, candidate, rival);
      if (f_find_attribute(ak_final, candidate->routine->source_corresp.attributes))
        pos_diagnostic(ec_override_of_final_function, function->position, candidate);
      else if (candidate->function->is_sealed)
        pos_diagnostic(ec_override_of_sealed_function, function->position, candidate);
      if (function->function->is_deleted != candidate->function->is_deleted)
        pos_diagnostic(function->function->is_deleted ? ec_deleted_function_overrides_nondeleted_function
                                                      : ec_nondeleted_function_overrides_deleted_function,
                       function->position, candidate);
      if (exception_spec_is_less_restrictive(function->routine->type, candidate->routine->type))
        pos_diagnostic(settings.microsoft_mode ? es_warning : es_discretionary_error,
                       ec_exception_spec_override_incompat, function->position, function, candidate);
      // A static member that matches still counts as found, with or without the message. The
      // caller relies on that and then keeps the function from becoming virtual.
      if (function->function->is_static_member && settings.microsoft_bugs) return;
      if (function->function->is_static_member)
        pos_diagnostic(ec_virtual_static_not_allowed, function->position);
      else if (function->function->special_kind != sfk_destructor)
        check_result(function, candidate);
    });
  }
  return is_found;
}

// Plain "0"; some compilers take any zero.
bool is_pure_zero() {
  // In the lenient modes the value decides, so 0x0 passes as well as 0.
  if (curr_token != tok_int_constant) return false;
  const bool is_lenient = settings.gpp_mode || settings.microsoft_mode;
  return is_lenient ? value_of_integer_constant(const_for_curr_token) == 0
                    : const_for_curr_token.is_simple_zero;
}

// = 0
void scan_pure_specifier(a_symbol* function, bool has_error) {
  // Entered with the equals sign as the current token. If no zero follows, the offending token is
  // left for the caller and the flags of the function stay as they were.
  const a_source_position position = pos_curr_token;
  get_token();
  if (!is_pure_zero()) return syntax_error(ec_bad_pure_specifier);
  const an_attribute* final_function =
      f_find_attribute(ak_final, function->routine->source_corresp.attributes);
  if (final_function)
    pos_diagnostic(ec_pure_final_virtual, final_function->position);
  else if (f_find_attribute(ak_final, decl_scope().type->source_corresp.attributes))
    pos_diagnostic(ec_pure_final_virtual, pos_curr_token);
  get_token();
  if (function->function->is_sealed) pos_diagnostic(ec_pure_specifier_on_sealed_member, position);
  // Overwrites what the abstract modifier has set before. A sealed function can't be pure, as
  // nothing could override it, and so it stays an ordinary virtual one after the message.
  function->function->pure_virtual = function->function->is_virtual && !function->function->is_sealed;
  // has_error is set where the virtual keyword itself has been refused, which spares the user a
  // second message for the same declaration.
  if (!function->function->is_virtual && !has_error)
    pos_diagnostic(ec_pure_specifier_on_nonvirtual_function, position);
  if (curr_token == tok_lbrace)
    diagnostic(settings.microsoft_mode ? es_warning : es_discretionary_error, ec_pure_virtual_definition);
}

// Nobody could define it outside its class.
void check_definition_can_follow(const a_symbol* function, const a_type* class_type) {
  // A member of a local class can be defined only inside the class.
  if (innermost_function_scope)
    return pos_diagnostic(ec_local_class_function_def_missing, function->position, function);
  // The enclosing classes matter too: in struct { struct N { virtual void f(); }; } x; N has a
  // name, but no qualified name can reach f from outside.
  for (const a_scope* scope = class_type->assoc_scope; scope && scope->kind == sck_class_struct_union;
       scope = scope->parent)
    if (scope->assoc_type->originally_unnamed)
      return pos_diagnostic(ec_unnamed_class_virtual_function_def_missing, function->position, function);
}

// Appends at the end, because number_functions() hands out numbers in list order and these have to
// follow the declarations. The function counts as referenced at once, since a call through the
// table doesn't name it.
void append_virtual_function(a_class_type_supplement& info, a_symbol* function) {
  a_symbol** link = &info.virtual_functions;
  while (*link) link = &(*link)->function->next_virtual_function;
  *link = function;
  function->routine->source_corresp.referenced = true;
}

// ---- the end of a class ----

// A function that returns another class needs an entry of its own: the base's has a wrapper that converts the
// result.
bool returns_derived_class(const a_symbol* function, const a_symbol* overridden) {
  const a_type* own = pointee(return_type_of(function->routine->type));
  const a_type* expected = pointee(return_type_of(overridden->routine->type));
  return own && expected && is_derived_from(own, expected);
}

// The number that the base's table, which the class continues, has for the function; else 0.
uint16_t inherited_number(const a_type* class_type, const a_symbol* function) {
  // Follows the chain of bases that share the table, nearest first, and takes the first number it
  // finds. Those bases must have been numbered before. Functions of other bases are ignored, as
  // their tables are separate.
  while (const a_base_class* base = base_with_shared_table(class_type)) {
    class_type = base->type;
    uint16_t number = 0;
    for_each_virtual_function(class_type, [&](const a_symbol* overridden) {
      if (number == 0 && overrides(function, overridden) && !returns_derived_class(function, overridden))
        number = overridden->function->virtual_number;
    });
    if (number > 0) return number;
  }
  return 0;
}

// New numbers continue after those of the base whose table is shared. If that base has f as 1 and
// g as 2, a class that declares g and then h gives g the inherited 2 and h the new 3, and its
// highest number becomes 3. Numbers start at 1 because 0 means that there is none.
void number_functions(const a_type* class_type) {
  a_class_type_supplement& info = info_of(class_type);
  const a_base_class* base = base_with_shared_table(class_type);
  info.highest_virtual_function_number = base ? info_of(base->type).highest_virtual_function_number : 0;
  for_each_virtual_function(class_type, [&](a_symbol* function) {
    uint16_t number = inherited_number(class_type, function);
    // The increment happens only for a function without an inherited number. A result of 0 means
    // that the counter has wrapped round; counting resumes at 1 after the message, so that 0 keeps
    // its meaning.
    if (number == 0 && ++info.highest_virtual_function_number == 0) {
      pos_diagnostic(ec_too_many_virtual_functions, function->position);
      info.highest_virtual_function_number = 1;
    }
    if (number == 0) number = info.highest_virtual_function_number;
    function->function->virtual_number = number;
  });
}

// The field goes to the end of the list, so the order of the calls decides the order of the
// generated fields. The name may be null.
a_field* add_field(a_type* class_type, const char* name, a_type* type) {
  a_field* field = new_il<a_field>();
  field->type = type;
  field->source_corresp.name = name;
  field->source_corresp.decl_position = class_type->source_corresp.decl_position;
  field->compiler_generated = true;
  set_parent_scope(field->source_corresp, class_type->assoc_scope);
  a_field** link = &class_type->field_list;
  while (*link) link = &(*link)->next;
  return *link = field;
}

// A virtual base occurs once in an object however many paths lead to it, so a type that is already
// listed is skipped. The entry is a copy: its link, derived class and field belong to this class,
// and the base's own list stays untouched.
void add_virtual_base(a_type* class_type, const a_base_class& base) {
  a_base_class** link = &info_of(class_type).virtual_base_classes;
  for (; *link; link = &(*link)->next)
    if ((*link)->type == base.type) return;
  *link = new_il(base);
  (*link)->next = nullptr;
  (*link)->derived_class = class_type;
}

// It throws what those of the members throw.
void check_exceptions_of_generated_destructor(const a_type* class_type, a_symbol* overridden) {
  // Compares each member's destructor with the overridden one instead of working out a combined
  // specification. Base subobjects and members whose destructors are themselves generated are
  // passed over, and the first conflict ends the search.
  for (const a_field* field : each(class_type->field_list)) {
    const a_type* type = f_skip_typerefs(skip_array_types(field->type));
    const a_symbol* member =
        is_class_struct_union_type(type) && !field->is_base_subobject ? destructor_of(type) : nullptr;
    if (member && !member->function->is_generated &&
        exception_spec_is_less_restrictive(member->routine->type, overridden->routine->type))
      return pos_diagnostic(ec_generated_exception_spec_override_incompat,
                            class_type->source_corresp.decl_position, info_of(class_type).destructor,
                            overridden);
  }
}

// One that overrides a base's is virtual, even if the program hasn't declared it.
void declare_inherited_destructor(a_type* class_type) {
  // Looking at direct bases is enough: a base that inherits a virtual destructor has been given a
  // generated one at its own end. The first base with a virtual destructor settles the matter, and
  // the exceptions are compared with that one alone.
  a_class_type_supplement& info = info_of(class_type);
  if (info.destructor) return;
  for (const a_base_class* base : each(info.base_classes)) {
    a_symbol* destructor = destructor_of(base->type);
    if (!destructor || !destructor->function->is_virtual) continue;
    info.destructor = generate_destructor(class_type);
    info.destructor->function->is_virtual = true;
    append_virtual_function(info, info.destructor);
    check_exceptions_of_generated_destructor(class_type, destructor);
    return;
  }
}

}  // namespace

// Puts the virtual bases of a base before the base itself. If C derives virtually from B, and B
// virtually from A, the list of C is A, B, which is also the order of construction. The lists of
// the bases must be complete by then.
void collect_virtual_bases(a_type* class_type) {
  for (const a_base_class* base : each(info_of(class_type).base_classes)) {
    for (const a_base_class* inherited : each(info_of(base->type).virtual_base_classes))
      add_virtual_base(class_type, *inherited);
    if (base->is_virtual) add_virtual_base(class_type, *base);
  }
}

a_symbol* own_override(const a_type* class_type, const a_symbol* function,
                       const std::function<bool(const a_type* base)>& is_seen_through) {
  // Gives the first match in declaration order, and the function itself counts if it belongs to
  // the class. The predicate is asked only for functions that have overridden_in set; without a
  // predicate each match is accepted.
  a_symbol* found = nullptr;
  for_each_virtual_function(class_type, [&](a_symbol* own) {
    if (found || !(own == function || overrides(own, function))) return;
    const a_type* base = own->function->overridden_in;
    if (!base || !is_seen_through || is_seen_through(base)) found = own;
  });
  return found;
}

static bool says_override(const a_decl_parse_state& state) {
  return state.func_info.is_override || f_find_attribute(ak_override, state.attributes) ||
         f_find_attribute(ak_override, state.specifiers.attributes);
}

// Settles the flags first, then appends the function to the class's list, and reads = 0 last,
// because scan_pure_specifier() needs to know whether the function is virtual and sealed.
void declare_virtual_function(a_decl_parse_state& state, bool is_definition) {
  a_symbol* function = state.symbol;
  a_type* class_type = decl_scope().type;
  a_class_type_supplement& info = info_of(class_type);
  const bool is_refused = is_opencl() && state.specifiers.is_virtual;
  bool is_overrider = false;
  if (is_opencl()) {
    // No overriding is looked for in OpenCL, so the function goes on as an ordinary member. If
    // virtual was written, is_refused quiets the later complaint about = 0.
    function->function->is_virtual = false;
  } else {
    const bool is_constructor = function->function->special_kind == sfk_constructor;
    if ((is_constructor || is_union_type(class_type)) && state.specifiers.is_virtual)
      pos_diagnostic(ec_virtual_not_allowed, state.specifiers.position);
    if (state.specifiers.is_virtual && function->function->is_static_member)
      pos_diagnostic(ec_virtual_static_not_allowed, state.locator.position);
    // Cleared even after a message, so that these functions get no place in the list and no
    // number.
    if (is_constructor || is_union_type(class_type) || function->function->is_static_member)
      function->function->is_virtual = false;
    is_overrider = !is_constructor && info.base_classes && find_overridden_functions(function, class_type);
    // An override is virtual without saying so; a static member that matches a base's function is
    // not.
    if (is_overrider) function->function->is_virtual = !function->function->is_static_member;
  }
  function->function->overrides_base_member = is_overrider;
  function->function->is_sealed = state.func_info.is_sealed;
  function->function->pure_virtual = state.func_info.is_abstract && function->function->is_virtual;
  // Override was promised but nothing matches. On a function that isn't virtual, the attribute
  // form gets a different message from the keyword.
  if (!is_overrider && says_override(state)) {
    if (function->function->is_virtual || state.func_info.is_override)
      pos_diagnostic(ec_override_member_does_not_override, function->position);
    else
      pos_diagnostic(ec_attr_requires_virtual_function, function->position, "override");
  }
  // Under this attribute of the class an override has to be marked as such. Destructors are
  // exempt.
  if (is_overrider && !says_override(state) && function->function->special_kind != sfk_destructor &&
      f_find_attribute(ak_base_check, class_type->source_corresp.attributes))
    pos_diagnostic(ec_missing_override_attr_in_base_check_class, function->position);
  const bool has_modifier = state.func_info.is_abstract || state.func_info.is_sealed ||
                            f_find_attribute(ak_final, function->routine->source_corresp.attributes);
  if (!function->function->is_virtual && has_modifier)
    pos_diagnostic(ec_function_modifier_requires_virtual_function, function->position);
  // Has to come after find_overridden_functions(), which searches this list for rivals and would
  // otherwise meet the function itself.
  if (function->function->is_virtual) append_virtual_function(info, function);
  if (curr_token == tok_assign) scan_pure_specifier(function, is_refused);
  const bool needs_definition = function->function->is_virtual && !function->function->pure_virtual;
  if (needs_definition && !is_definition) check_definition_can_follow(function, class_type);
}

// The first direct base that isn't virtual and has a table pointer lends it to the class. Virtual
// bases don't qualify, as their place in the object depends on the complete class.
const a_base_class* base_with_shared_table(const a_type* class_type) {
  for (const a_base_class* base : each(info_of(class_type).base_classes))
    if (!base->is_virtual && has_table_pointer(base->type)) return base;
  return nullptr;
}

// Calls base_with_shared_table() in turn, one level further down each time, until the bases run
// out. A class whose virtual functions all come from virtual bases has no table pointer by this
// test.
bool has_table_pointer(const a_type* class_type) {
  return info_of(class_type).virtual_functions || base_with_shared_table(class_type);
}

void add_fields_for_virtual_members(a_type* class_type) {
  a_class_type_supplement& info = info_of(class_type);
  // Comes first because it may append the class's first virtual function, which the flag, the
  // numbering and the table pointer below depend on.
  declare_inherited_destructor(class_type);
  info.any_virtual_functions = info.virtual_functions != nullptr;
  // Virtual bases count here, unlike in has_table_pointer(), so the flag can be true for a class
  // that gets no table pointer.
  for (const a_base_class* base : each(info.base_classes))
    info.any_virtual_functions |= info_of(base->type).any_virtual_functions;
  if (!info.any_virtual_functions && !info.virtual_base_classes) return;
  number_functions(class_type);
  // A class that shares its base's table uses the pointer inside that base. One without virtual
  // functions of its own needs no new pointer either.
  if (info.virtual_functions && !base_with_shared_table(class_type))
    info.table_pointer = add_field(class_type, "__vptr", make_pointer_type(void_type()));
  // Each class gets fields for its inherited virtual bases as well as its direct ones. They come
  // after the fields already in the list and after the table pointer. collect_virtual_bases() must
  // have filled the list before.
  for (a_base_class* base : each(info.virtual_base_classes)) {
    base->field = add_field(class_type, nullptr, base->type);
    base->field->is_base_subobject = base->field->is_virtual_base = true;
  }
}

void check_virtual_functions(a_type* class_type) {
  a_class_type_supplement& info = info_of(class_type);
  // The flag is set by add_fields_for_virtual_members(), which therefore has to run first.
  if (!info.any_virtual_functions) return;
  check_hiding_and_partial_overrides(class_type);
  for_each_virtual_function(class_type, [](a_symbol* function) {
    if (function->function->is_generated) routine_for_object_space(function, as_none);
  });
  bool is_reported = false;
  const a_class_parts object(class_type);
  for (int part = 0; part < int(object.parts().size()); ++part)
    for_each_virtual_function(object.parts()[part].type, [&](a_symbol* function) {
      const a_class_parts::an_overrider overrider = object.final_overrider(part, function);
      // What counts is the final overrider: a pure function of a base makes the class abstract
      // unless something overrides it with one that isn't pure. A flag that is already set stays
      // set.
      info.abstract |= overrider.function->function->pure_virtual;
      // The exchange runs only for an ambiguous function, so the first of them is reported and
      // later ones are passed over.
      if (overrider.is_ambiguous && !std::exchange(is_reported, true))
        pos_diagnostic(ec_ambiguous_virtual_function_override, class_type->source_corresp.decl_position,
                       function);
    });
}

// True means that the type can be used: it isn't a class, or the class isn't abstract. Arrays are
// judged by their elements. Otherwise one message is issued, with a note for each function to
// blame.
bool check_not_abstract(const a_type* type, a_source_position position, an_error_code code,
                        an_error_severity severity) {
  a_type* class_type = f_skip_typerefs(skip_array_types(type));
  if (!is_class_struct_union_type(class_type) || !class_type->class_type_supplement ||
      !class_type->class_type_supplement->abstract)
    return true;
  a_diagnostic message(severity, code, position, {class_type});
  bool has_pure_function = false;
  const a_class_parts object(class_type);
  for (int part = 0; part < int(object.parts().size()); ++part)
    for_each_virtual_function(object.parts()[part].type, [&](a_symbol* function) {
      // A pure function that has been overridden has another final overrider and is left out. So
      // the notes name just those that still lack a body in this class.
      if (object.final_overrider(part, function).function != function || !function->function->pure_virtual)
        return;
      message.add_diag_info(
          part == 0 ? ec_pure_virtual_function_line : ec_pure_virtual_without_overrider_line, {function});
      has_pure_function = true;
    });
  // The abstract flag can be set without any pure function, and then the note points to the class
  // itself.
  if (!has_pure_function)
    message.add_diag_info(ec_type_is_declared_abstract_line, {class_type->source_corresp.symbol});
  message.issue();
  return false;
}

}  // namespace fe
