// Makes operands of a class's members, with the object that they belong to.
#include "frontend/expr/member_access.h"

#include "frontend/classes/class_parts.h"
#include "frontend/classes/lambdas.h"
#include "frontend/classes/object_spaces.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operations.h"
#include "frontend/expr/operators.h"
#include "frontend/expr/ref_entries.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/scanner.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// A member's symbol is joined here with the object it is used on. select_member does this for a
// given object: it goes to the base named by a qualifier, then to the base that owns the member,
// and selects a field or attaches the object to a function. make_implicit_member_operand first has
// to find an object, which is `*this` or, where only types matter, an invented variable, and then
// uses select_member too. Steps into bases go through follow, which replaces the object by its
// base part one step at a time.
a_variable* this_parameter() {
  // The first test must come first, since the second uses the depth as an index. A function whose
  // scope number is below the innermost scope's limit lies outside it, and its locals, `this`
  // among them, can't be used.
  const bool is_hidden =
      depth_innermost_function_scope == no_scope_depth ||
      scope_stack[depth_innermost_function_scope].number < innermost_scope().hides_locals_below;
  // `this` is looked for in the first parameter only. Static and ordinary functions don't have it
  // there.
  a_variable* first = is_hidden ? nullptr : innermost_function_scope->parameters;
  return first && first->is_this_parameter ? first : nullptr;
}

an_operand make_this_operand(a_variable* parameter) {
  return make_expression_operand(var_rvalue_expr(parameter));
}

bool needs_object(const a_symbol* member) {
  return member->kind == sk_field || is_nonstatic_member_function(member);
}

// Of an overload set, or of a template, some may be static.
bool can_use_object(const a_symbol* member) {
  // Which function is meant isn't known yet, so the object is kept for the later choice. The class
  // scope is asked for because sets of ordinary functions never use one.
  const bool has_choice = member->kind == sk_overloaded_function || member->kind == sk_function_template;
  return needs_object(member) ||
         (has_choice && member->member_of && member->member_of->kind == sck_class_struct_union);
}

// A field, or functions of which one at least is called on an object.
bool has_nonstatic_member(a_symbol* member) {
  return needs_object(member) || (member->is_function() && find_overload(member, [](a_symbol* function) {
                                    // An overload may stand for a function of another class, and
                                    // what it stands for decides. A template counts as nonstatic,
                                    // since it may be.
                                    function = skip_projection(function);
                                    return function->kind == sk_function_template ||
                                           is_nonstatic_member_function(function);
                                  }));
}

bool belongs_to(const a_symbol* member, const a_type* type) {
  return type->assoc_scope == member->member_of || is_derived_from(type, member->member_of->assoc_type);
}

void follow(const a_base_path& path, an_operand& object) {
  // A base part can only be taken from something that stays in place, so a plain value is first
  // held in a temporary unless it becomes part of an object anyway.
  if (!object.is_lvalue() && !becomes_part_of_object(object)) hold_in_temporary(object, object.type);
  for (const a_base_class* step : path.steps) {
    // Where a virtual base lies depends on the whole object, so it is reached by an expression of
    // its own. An ordinary base is simply a field.
    if (step->is_virtual)
      replace_operand(object, make_expression_operand(base_in_object(make_node_from_operand(object), step)));
    else
      object = make_field_operand(object, step->field, false);
  }
}

}  // namespace

bool is_accessible(const a_base_path& path) {
  // No steps means that the class is its own base here. Otherwise access is asked from the class
  // where the path starts to the base where it ends.
  return path.steps.empty() || has_access_to_base(path.steps.front()->derived_class, path.steps.back()->type);
}

std::optional<an_operand> value_of_this(bool is_needed) {
  a_variable* parameter = this_parameter();
  if (!parameter) return std::nullopt;
  // In a lambda's body the function's own `this` would be that of the closure, so the captured one
  // is returned. is_needed matters only here.
  if (a_lambda_class* lambda = lambda_with_body(innermost_function_scope->routine))
    return captured_this(*lambda, is_needed);
  return make_this_operand(parameter);
}

void select_base(an_operand& object, const a_type* base) {
  const a_base_path path = find_base_path(object.type, base);
  if (path.is_ambiguous) return error_in_operand(ec_ambiguous_base_class, object, base);
  // An inaccessible base is reported, but the object still becomes that part, so later checks see
  // the right class. Only ambiguity makes the object an error.
  if (!is_access_ignored && !is_accessible(path))
    pos_diagnostic(ec_inaccessible_base_class, object.position, base);
  follow(path, object);
}

// The steps from the class to a virtual base, which other parts of that class don't make ambiguous.
static bool find_virtual_base(const a_type* type, const a_type* base,
                              std::vector<const a_base_class*>& steps) {
  for (const a_base_class* step : each(type->class_type_supplement->base_classes)) {
    // The vector works as a stack: a step is pushed before its own bases are searched and popped
    // if they lead nowhere. On success it holds the whole path, such as B, V for a class with base
    // B that has a virtual base V.
    steps.push_back(step);
    if ((step->is_virtual && step->type == base) || find_virtual_base(step->type, base, steps)) return true;
    steps.pop_back();
  }
  return false;
}

void select_listed_base(an_operand& object, const a_base_class* base) {
  a_base_path path;
  if (!base->is_virtual)
    path.steps.push_back(base);
  else
    find_virtual_base(f_skip_typerefs(object.type), base->type, path.steps);
  follow(path, object);
}

const a_type* class_of_whole_object(const an_operand& object) {
  const a_type* type = object.type;
  const an_expr_node* node = object.kind == ok_expression ? object.expr : nullptr;
  // This undoes the field steps of follow from the inside out. An A selected from a B that was
  // selected from a D leads back to D. It stops at the first field that isn't a base.
  while (node && is_operation(node, eok_dot_field) && node->operands->next->field->is_base_subobject) {
    node = node->operands;
    type = node->type;
  }
  return f_skip_typerefs(type);
}

void select_owner_of(const a_symbol* member, an_operand& object) {
  const a_type* owner = member->member_of->assoc_type;
  // The class itself is by far the simplest case and needs no path. Unlike select_base, the rest
  // of this function doesn't check access to the base.
  if (object.is_error() || f_skip_typerefs(object.type) == owner) return;
  const a_base_path path = find_base_path(object.type, owner);
  if (path.is_ambiguous) return error_in_operand(ec_ambiguous_base_class, object, owner);
  follow(path, object);
}

an_operand select_member(const an_operand& whole, a_symbol* member, const a_locator& name) {
  an_operand object = whole;
  // This asks about the class of the object as written, so it must come before a qualifier narrows
  // the object to a base.
  if (needs_object(member)) check_protected_access(member, f_skip_typerefs(whole.type), pos_curr_token);
  const a_type* named_class = name.qualified ? name.qualified->class_type : nullptr;
  // A static function may belong to a base that the object has twice.
  if (named_class && has_nonstatic_member(member) && is_derived_from(object.type, named_class))
    select_base(object, named_class);
  if (object.is_error()) return object;
  // Access below is judged from this class. It is set after select_base has run, so with a
  // qualifier it is the named class, and the old value returns at the end.
  const a_scoped_value naming(naming_class, f_skip_typerefs(object.type));
  if (member->kind == sk_field) {
    ref_entry(member, pos_curr_token);
    select_owner_of(member, object);
    return object.is_error() ? object : select_field(object, member, /*through_pointer=*/false);
  }
  an_operand operand = operand_for_symbol(member);
  // Static data and other members that can't use an object remain operands of their own.
  if (can_use_object(member)) set_object(operand, object);
  // This must follow set_object, which sets the flag to true.
  operand.is_virtual_call = !named_class;  // `a.A::f()` is A's own
  return operand;
}

void set_object(an_operand& function, const an_operand& object) {
  // The function gets a copy, so what the caller does with its object afterwards doesn't change
  // the call.
  function.object = alloc_record<an_operand>(object);
  taking_address_of_lvalue(*function.object);
  function.is_virtual_call = true;
}

// Nobody looks at it.
static an_operand make_object_of_class(a_type* type) {
  a_variable* object = alloc_variable(sc_auto);
  object->type = type;
  return make_lvalue_variable_operand(object);
}

// The class with the function's qualifiers, which decide on what a member is and which overload is called.
static a_type* type_of_declared_object() {
  a_type* type = class_of_declared_function();
  return type ? f_make_qualified_type(type, qualifiers_of_declared_function) : nullptr;
}

an_operand make_implicit_member_operand(a_symbol* member, const a_locator& name) {
  // `*this` is no constant, so a nonstatic member is refused before any object is looked for.
  if (needs_object(member) && expr_stack->is_constant_expression()) {
    pos_diagnostic(ec_expr_not_constant, pos_curr_token);
    return make_error_operand();
  }
  // This first look only finds out whether the member belongs to the class of `this`. It is asked
  // for as not needed, and only once the member fits is it asked for again as needed.
  const std::optional<an_operand> pointer = value_of_this(/*is_needed=*/false);
  if (pointer && belongs_to(member, f_skip_typerefs(type_pointed_to(pointer->type)))) {
    an_operand object = *value_of_this();
    if (object.is_error()) return object;
    dereference(object, object.position);
    an_operand operand = select_member(object, member, name);
    operand.has_implicit_object = true;
    return operand;
  }
  // In the type behind "->" there is no `this` parameter yet. An invented object with the
  // function's qualifiers takes its place, so a member of a const function has a const type there
  // too.
  a_type* declared = type_of_declared_object();
  if (declared && can_use_object(member) && belongs_to(member, f_skip_typerefs(declared)) &&
      !name.error_name) {
    an_operand operand = select_member(make_object_of_class(declared), member, name);
    operand.has_implicit_object = true;
    return operand;
  }
  if (!needs_object(member)) return operand_for_symbol(member);
  // Without evaluation, as in sizeof(A::x), the type of the member is enough. Before C++11 this is
  // allowed for fields only.
  const bool asks_for_type_only =
      !expr_stack->potentially_evaluated && (settings.cpp11_mode || member->kind == sk_field);
  if (asks_for_type_only && !name.error_name) {
    // The older modes that mind this report it, as an error that can be lowered in strict mode and
    // as a warning otherwise, and then go on as C++11 does.
    if (!settings.cpp11_mode && (settings.strict_ansi_mode || is_gnu() || settings.microsoft_mode))
      pos_diagnostic(settings.strict_ansi_mode ? es_discretionary_error : es_warning,
                     ec_member_ref_requires_object, pos_curr_token);
    return select_member(make_object_of_class(member->member_of->assoc_type), member, name);
  }
  pos_diagnostic(ec_member_ref_requires_object, pos_curr_token);
  return make_error_operand();
}

a_type* class_of_declared_function() {
  int depth = depth_scope_stack;
  // Both conditions are needed: a prototype scope is innermost and nothing there is evaluated.
  if (scope_stack[depth].kind != sck_func_prototype || expr_stack->potentially_evaluated) return nullptr;
  // Template parameter scopes may lie between the prototype and its class, so both kinds are left
  // until another one is found. If that isn't a class, the function is no member and the result is
  // null.
  while (scope_stack[depth].kind == sck_func_prototype || scope_stack[depth].kind == sck_template_declaration)
    --depth;
  const a_scope_stack_entry& scope = scope_stack[depth];
  return scope.kind == sck_class_struct_union ? scope.il_scope->assoc_type : nullptr;
}

an_operand scan_this() {
  const a_source_range range{pos_curr_token, end_pos_curr_token};
  std::optional<an_operand> pointer = value_of_this();
  // The declared function's class is asked for only if there is no real `this`. The node merely
  // carries the pointer type.
  if (a_type* type = pointer ? nullptr : type_of_declared_object())
    pointer = make_operand_of_type(make_pointer_type(type), *alloc_expr_node(enk_temp_init));
  const bool is_in_lambda = innermost_function_scope && lambda_with_body(innermost_function_scope->routine);
  if (!pointer) pos_diagnostic(is_in_lambda ? ec_this_in_lambda : ec_this_used_incorrectly, range.start);
  an_operand operand = pointer ? *pointer : make_error_operand();
  // The token is consumed after an error too, so that scanning goes on behind `this`.
  get_token();
  set_operand_positions(operand, range.start, range.end);
  return operand;
}

}  // namespace fe
