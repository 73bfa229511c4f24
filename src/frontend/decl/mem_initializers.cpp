// Scans `: base(1), member(2)`, and finds what happens to the bases and members that no such list names.
#include "frontend/decl/mem_initializers.h"

#include <algorithm>
#include <vector>

#include "frontend/classes/object_spaces.h"
#include "frontend/classes/special_members.h"
#include "frontend/decl/declarations.h"
#include "frontend/decl/temporary_lives.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/member_access.h"
#include "frontend/expr/operators.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/token_stream.h"
#include "frontend/lower/array_loops.h"
#include "frontend/lower/temporaries.h"
#include "frontend/overload/candidates.h"
#include "frontend/overload/constructors.h"
#include "frontend/overload/operator_functions.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/templates/packs.h"
#include "frontend/templates/trials.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// The first parameter of the function being compiled is `this`, so its scope must be the innermost
// one on the stack when this is called.
const a_type* type_of_this() {
  return f_skip_typerefs(type_pointed_to(innermost_function_scope->parameters->type));
}

// The objects of a generated function that copies. What is wrong with them is reported at their class.
an_operand place_at_class(an_operand object) {
  const a_source_position position = type_of_this()->source_corresp.decl_position;
  set_operand_positions(object, position, position);
  return object;
}
an_operand this_object() {
  return place_at_class(make_expression_operand(
      add_indirection_to_node(var_rvalue_expr(innermost_function_scope->parameters))));
}
// The parameter behind `this` is the object to copy from. It must exist, so constructors come here
// only if `copies_object` was true.
an_operand source_object() {
  return place_at_class(make_lvalue_variable_operand(innermost_function_scope->parameters->next));
}

// The list of parameter types doesn't count `this`. A generated default constructor therefore has
// an empty list and counts as one that doesn't copy.
bool copies_object(const a_routine* routine) {
  const a_function_supplement* function = function_supplement(routine);
  return function && function->is_generated && routine_type_info(routine->type)->param_type_list;
}

// Virtual bases are excluded because `for_each_part` takes them from a list of their own and would
// otherwise visit them twice. An unnamed bit-field such as `int : 3;` has no value to set up and
// is no part either.
bool is_part(const a_field* field) {
  if (field->compiler_generated) return field->is_base_subobject && !field->is_virtual_base;
  return field->is_anonymous_parent_object || field->source_corresp.name;
}

// In the order of their construction: virtual bases, the others, members.
template <class Visit>
void for_each_part(const a_type* class_type, Visit visit) {
  // For `struct D : A, virtual V { int m; };` the visits are V, A, m. The visitor gets a null base
  // for a member.
  const a_class_type_supplement& info = *class_type->class_type_supplement;
  for (a_base_class* base : each(info.virtual_base_classes)) visit(base->field, base);
  // The bases are followed in step with the fields and never from the start again. This relies on
  // both lists having the same order, and on each base field that is visited having its entry
  // further on; the loop has no other end.
  a_base_class* base = info.base_classes;
  for (a_field* field : each(class_type->field_list)) {
    if (!is_part(field)) continue;
    while (field->is_base_subobject && base->field != field) base = base->next;
    visit(field, field->is_base_subobject ? base : nullptr);
  }
}

class a_constructor_list {
 public:
  // Makes a part for each base and member before the list is read. A part whose initializer is
  // still null after the list wasn't named there.
  explicit a_constructor_list(const a_routine* constructor)
      : class_type_(type_of_this()),
        copies_(copies_object(constructor)),
        is_generated_(constructor->compiler_generated) {
    for_each_part(class_type_, [&](a_field* field, a_base_class* base) {
      a_constructor_init* part = new_il<a_constructor_init>();
      part->position = is_generated_ ? class_type_->source_corresp.decl_position : pos_curr_token;
      part->field = field;
      part->base_class = base;
      parts_.push_back(part);
    });
  }

  // The order of the steps matters. Defaults are filled in once the whole list is known, and the
  // search for missing values must come after them, as a const object with a default constructor
  // has its value by then.
  a_constructor_init* scan() {
    if (curr_token == tok_colon) {
      const a_stop_token comma(tok_comma), brace(tok_lbrace);
      do {
        get_token();
        // An item such as `Bases(x)...` is scanned once for each element of the pack, and not at
        // all if the pack is empty.
        a_pack_expansion expansion({tok_comma, tok_lbrace});
        if (!expansion) scan_item();
        while (expansion.go_to_next_element()) scan_item();
      } while (curr_token == tok_comma);
    }
    for (a_constructor_init* part : parts_)
      if (!part->initializer) part->initializer = copies_ ? copy(*part) : default_initialization(*part);
    report_uninitialized_members();
    return chain_parts();
  }

 private:
  // A part lies in the same address space as the object around it, so a member of a `__global`
  // object is initialized as a `__global` one.
  a_type* type_of(const a_constructor_init& part) const {
    const a_type* object = type_pointed_to(innermost_function_scope->parameters->type);
    return f_make_qualified_type(part.field->type, f_get_type_qualifiers(object) & TQ_ADDRESS_SPACE);
  }

  // name ( arguments )
  void scan_item() {
    const a_source_position position = pos_curr_token;
    // `A() : (1)` is read as an initializer for the base if there is exactly one. With none or
    // several, the error below is given and the parentheses are skipped, so that the list can go
    // on.
    if (curr_token == tok_lparen && settings.anachronisms_allowed && only_base()) {
      diagnostic(ec_base_class_init_anachronism, only_base()->base_class->type);
      return scan_arguments_for(only_base(), position);
    }
    if (curr_token == tok_lparen) {
      diagnostic(ec_missing_base_class_or_member_name);
      skip_bracketed_tokens();
      return;
    }
    if (!scan_qualified_name()) return syntax_error(ec_exp_identifier);
    // The part has to be found before the next token is read, because the lookup works on the
    // current identifier.
    a_constructor_init* part = part_for_name();
    get_token();
    scan_arguments_for(part, position);
  }

  // The one to which `A() : (arguments)` once belonged; null if there are several.
  a_constructor_init* only_base() const {
    a_constructor_init* base = nullptr;
    for (a_constructor_init* part : parts_) {
      if (!part->base_class) continue;
      if (base) return nullptr;
      base = part;
    }
    return base;
  }

  // A null part means that the name was wrong. The arguments are scanned all the same, to find
  // their own errors and to leave the tokens at the next item, but nothing is kept.
  void scan_arguments_for(a_constructor_init* part, a_source_position position) {
    if (!required_token(tok_lparen, ec_exp_lparen)) return;
    a_type* type = part ? type_of(*part) : error_type();
    a_dynamic_init* initializer = in_expr_context(ek_normal, [&]() -> a_dynamic_init* {
      const a_stop_token parenthesis(tok_rparen);
      an_arg_operand_list arguments = scan_argument_expression_list();
      close_parenthesis();
      // Set after the arguments have been scanned, so that it holds for the choice of the
      // constructor and not for the expressions written between the parentheses.
      const a_scoped_value derived(naming_class, class_type_);
      // With empty parentheses an array takes the ordinary way below; with arguments it can at
      // best be copied.
      if (part && is_array_type(type) && !arguments.empty())
        return copy_array(*part, type, arguments, position);
      return part ? initialize_from_arguments(type, arguments, position) : nullptr;
    });
    if (!part) return;
    // After an error the part still gets an initializer that does nothing. Left null, it would be
    // initialized by default in `scan`, and perhaps reported once more as a member without a
    // value.
    part->initializer = initializer ? initializer : alloc_dynamic_init(dik_none);
    extend_lives_of_temporaries(part->initializer, type, /*is_static=*/false);
    // Must be set before `check_order`, which reports at this position.
    part->position = position;
    check_order(part);
  }

  // GNU C++ copies an array of objects.
  static a_dynamic_init* copy_array(const a_constructor_init& part, a_type* type,
                                    an_arg_operand_list& arguments, a_source_position position) {
    // There is at least one argument, as the caller has tested. A copy needs exactly one, an
    // lvalue of the same array type apart from qualifiers, whose elements have constructors; other
    // modes than that of GNU C++ refuse even this.
    an_operand& source = arguments[0];
    const bool is_copy = arguments.size() == 1 && source.is_lvalue() &&
                         f_identical_types(source.type, type, TCF_IGNORE_QUALIFIERS) &&
                         has_constructors(skip_array_types(type));
    if (settings.gpp_mode && is_copy) return copy_member(source, type);
    if (!source.is_error())
      pos_diagnostic(settings.gpp_mode ? ec_bad_array_member_initialization : ec_array_member_initialization,
                     position, symbol_of(part));
    // The caller turns null into an initializer that does nothing.
    return nullptr;
  }

  // What the current token names, or null after an error.
  a_constructor_init* part_for_name() {
    const a_locator& name = locator_for_curr_id;
    if (name.error_name) return nullptr;
    // A member is preferred to a base of the same name. A qualified name can only mean a base.
    a_constructor_init* part = is_qualified(name) ? nullptr : member_part(name);
    if (!part) part = base_part();
    // The class may get members that aren't known yet, so a name that isn't found is no error
    // here.
    if (!part && may_have_unknown_members(class_type_)) return nullptr;
    if (!part) {
      report_wrong_name(name);
    } else if (part->initializer) {
      if (part->base_class)
        pos_diagnostic(ec_base_class_already_initialized, pos_curr_token, part->base_class->type);
      else
        pos_diagnostic(ec_member_already_initialized, pos_curr_token, part->field->source_corresp.symbol);
      // The first initializer stays; the arguments of the second are scanned and dropped.
      return nullptr;
    }
    return part;
  }

  // Called when neither a member nor a base was found. A type from which the class derives must
  // then be an indirect base that isn't virtual, since the virtual ones have parts at every depth.
  // A qualified name that does name a member, as in `C::m(1)`, gets a message of its own.
  void report_wrong_name(const a_locator& name) {
    const a_symbol* symbol = curr_type_symbol();
    const bool is_member =
        is_qualified(name) && find_class_member(class_type_->assoc_scope, name.header, a_sought::any).symbol;
    if (symbol && is_derived_from(class_type_, f_skip_typerefs(symbol->type)))
      pos_diagnostic(ec_indirect_nonvirtual_base_class_not_allowed, pos_curr_token);
    else if (!symbol && is_member)
      pos_diagnostic(ec_qualified_name_not_allowed, pos_curr_token);
    else
      pos_diagnostic(ec_not_a_field_or_base_class, pos_curr_token, name.header->text(), class_type_);
  }

  // A union has room for one member.
  void check_union_of(const a_symbol* member) {
    // With `union { int a; float b; };` in the class, `: a(1), b(2)` finds the same holder twice
    // and is reported at `b`. For a direct member the holder is null, and the class itself is the
    // union in question.
    const a_symbol* holder = member->anonymous_parent;
    const a_type* type = holder ? holder->field->type : class_type_;
    if (!is_union_type(type) || settings.microsoft_mode) return;
    if (std::find(initialized_unions_.begin(), initialized_unions_.end(), holder) !=
        initialized_unions_.end())
      pos_diagnostic(ec_union_already_initialized, pos_curr_token);
    initialized_unions_.push_back(holder);
  }

  a_constructor_init* member_part(const a_locator& name) {
    a_symbol* member = find_class_member(class_type_->assoc_scope, name.header).symbol;
    // An inherited member is found by the lookup too, but it is for the base to initialize it.
    if (!member || member->kind != sk_field || member->member_of != class_type_->assoc_scope) return nullptr;
    check_union_of(member);
    // Unnamed members can be nested, and `parts_` starts with a part for the outermost one only,
    // so the search goes by that one.
    const a_symbol* outermost = member;
    while (outermost->anonymous_parent) outermost = outermost->anonymous_parent;
    const auto place = std::find_if(parts_.begin(), parts_.end(), [=](const a_constructor_init* part) {
      return part->field == outermost->field;
    });
    if (place == parts_.end()) return nullptr;  // a property
    if (outermost == member) return *place;
    // The member of an anonymous one has a part of its own, with the way to it.
    for (a_constructor_init* part : anonymous_members_)
      if (part->field == member->field) return part;
    a_constructor_init* part = new_il<a_constructor_init>();
    part->field = member->field;
    part->place = select_field(this_object(), member, false).expr;
    anonymous_members_.push_back(part);
    parts_.insert(place + 1, part);
    return part;
  }

  // Bases are compared by type, so a typedef of the base works as well. With `struct B : virtual
  // A` and `struct C : A, B`, the name `A` fits two parts of C; this is reported, and the last one
  // found is used.
  a_constructor_init* base_part() {
    const a_symbol* symbol = curr_type_symbol();
    const a_qualified_name* name = locator_for_curr_id.qualified;
    if (name && name->special_kind == sfk_constructor)
      symbol = name->class_type->source_corresp.symbol;  // C::C
    const a_type* type = symbol ? f_skip_typerefs(symbol->type) : nullptr;
    a_constructor_init* found = nullptr;
    for (a_constructor_init* part : parts_) {
      if (!part->base_class || part->base_class->type != type) continue;
      if (found) pos_diagnostic(ec_ambiguous_base_class, pos_curr_token, type);
      found = part;
    }
    return found;
  }

  // A reader of the list may expect its order.
  void check_order(const a_constructor_init* part) {
    const auto place_of = [&](const a_constructor_init* sought) {
      return std::find(parts_.begin(), parts_.end(), sought);
    };
    // With members `a` and `b`, the list `: b(1), a(2)` is remarked on at `a`, whose part stands
    // before that of `b`. One remark for each constructor is enough.
    if (last_written_ && place_of(part) < place_of(last_written_) && !order_is_reported_) {
      pos_diagnostic(es_remark, ec_out_of_order_ctor_init, part->position, symbol_of(*part),
                     symbol_of(*last_written_));
      order_is_reported_ = true;
    }
    last_written_ = part;
  }

  static a_symbol* symbol_of(const a_constructor_init& part) {
    return part.base_class ? part.base_class->type->source_corresp.symbol : part.field->source_corresp.symbol;
  }

  a_dynamic_init* default_initialization(a_constructor_init& part) {
    // Nothing is done by default for an unnamed struct or union, nor for the parts that were made
    // for their members.
    if (part.place || part.field->is_anonymous_parent_object) return nullptr;
    const a_type* type = skip_array_types(part.field->type);
    // A trivial constructor leaves the const member without a value, and nothing can assign one
    // later. For generated constructors this isn't said.
    if (!is_generated_ && is_class_struct_union_type(type) && has_trivial_default_constructor(type) &&
        f_skip_typerefs(type)->any_const_member)
      part.base_class
          ? pos_diagnostic(ec_uninitialized_base_class_with_const_member, part.position, type)
          : pos_diagnostic(ec_uninitialized_field_with_const_member, part.position, symbol_of(part));
    const a_scoped_value derived(naming_class, class_type_);
    return in_expr_context(ek_normal, [&] { return initialize_by_default(type_of(part), part.position); });
  }

  // An unnamed struct or union is copied as a whole here, unlike in the default case.
  a_dynamic_init* copy(const a_constructor_init& part) {
    return in_expr_context(ek_normal, [&] {
      an_operand source = source_object();
      if (part.base_class)
        select_listed_base(source, part.base_class);
      else
        source = make_field_operand(source, part.field, false);
      return copy_member(source, type_of(part));
    });
  }

  // Constructors that copy give each part a value, and a union needn't initialize every member, so
  // both are passed over. All the members that lack a value go into one message.
  void report_uninitialized_members() {
    if (copies_ || is_union_type(class_type_)) return;
    std::vector<const a_field*> missing;
    bool has_reference = false;
    for (const a_constructor_init* part : parts_) {
      const a_type* type = part->field->type;
      // For an array the qualifiers of its elements count.
      const bool needs_value = is_reference_type(type) || is_const_qualified_type(skip_array_types(type));
      if (part->initializer || !needs_value) continue;
      missing.push_back(part->field);
      has_reference |= is_reference_type(type);
    }
    if (missing.empty()) return;
    const a_symbol* constructor = innermost_function_scope->routine->source_corresp.symbol;
    const bool is_old_gnu = settings.gpp_mode && settings.gnu_version < 30400;
    // A reference without a target is an error in every mode, and so is whatever a generated
    // constructor can't do. A const member in a written constructor is judged more mildly, and old
    // GNU C++ only warns.
    a_diagnostic message(has_reference || is_generated_ ? es_error
                         : is_old_gnu                   ? es_warning
                                                        : es_discretionary_error,
                         is_generated_ ? ec_cannot_initialize_fields : ec_missing_initializer_on_fields,
                         is_generated_ ? class_type_->source_corresp.decl_position : pos_curr_token,
                         {is_generated_ ? an_insert(class_type_) : an_insert(constructor)});
    for (const a_field* field : missing)
      message.add_diag_info(is_reference_type(field->type) ? ec_reference_member_line : ec_const_member_line,
                            {field->source_corresp.symbol});
    message.issue();
  }

  // The object itself destroys its parts, unless an exception prevents it.
  void guard(const a_constructor_init& part) {
    // If a later part throws, those already built must be destroyed, and the object's own
    // destructor won't run for them. The destructor noted here is thus for that case only; without
    // exceptions it is removed, or the part would be destroyed twice.
    a_dynamic_init* init = part.initializer;
    const a_scoped_value derived(naming_class, class_type_);
    if (exceptions_are_enabled()) add_destructor(init, part.field->type, part.position);
    if (!init->object) return;
    init->object->ends_by_exception_only = exceptions_are_enabled();
    if (!exceptions_are_enabled()) init->object->destructor = nullptr;
  }

  // Of those for which something is to be done.
  a_constructor_init* chain_parts() {
    // `link` is the place where the next part has to be entered, at first `first` itself. Parts
    // without an initializer are left out, and the others keep the order of `parts_`.
    a_constructor_init* first = nullptr;
    a_constructor_init** link = &first;
    for (a_constructor_init* part : parts_) {
      if (!part->initializer) continue;
      guard(*part);
      *link = part;
      link = &part->next;
    }
    return first;
  }

  const a_type* const class_type_;
  const bool copies_;
  const bool is_generated_;
  std::vector<a_constructor_init*> parts_;  // in the order of their construction
  std::vector<a_constructor_init*> anonymous_members_;
  std::vector<const a_symbol*> initialized_unions_;  // the unnamed members; null for the class itself
  // Null until the first item is complete; defaults never change it.
  const a_constructor_init* last_written_ = nullptr;
  bool order_is_reported_ = false;
};

// The object's memory goes last. Null unless the destructor is virtual.
a_constructor_init* storage_to_free(a_type* class_type, a_source_position position) {
  // Null as well when OpenCL is compiled, or if no deallocation function is found.
  const a_function_supplement* destructor = function_supplement(innermost_function_scope->routine);
  if (settings.kiv_opencl_language_version != opencl_none || !destructor || !destructor->is_virtual)
    return nullptr;
  const a_scoped_value derived(naming_class, class_type);
  a_routine* deallocation = deallocation_for_destructor(class_type, position);
  if (!deallocation) return nullptr;
  a_constructor_init* part = new_il<a_constructor_init>();
  part->initializer = alloc_dynamic_init(dik_none);
  part->initializer->object = alloc_record<an_object_init>();
  // The freeing is dressed up as the destruction of a part, with the deallocation function in
  // place of a destructor. The part has neither a field nor a base, so readers of the list must
  // expect both to be null.
  part->initializer->object->destructor = deallocation;
  part->position = position;
  return part;
}

// They are destroyed in the reverse order.
a_constructor_init* parts_to_destroy() {
  // The list is in the order of construction and is worked off from its end. For a base A and a
  // member m it holds the memory, A, m: first m is destroyed, then A, and then the memory is
  // freed.
  const a_type* object = type_pointed_to(innermost_function_scope->parameters->type);
  a_type* class_type = f_skip_typerefs(const_cast<a_type*>(object));
  const a_source_position position = innermost_function_scope->routine->compiler_generated
                                         ? class_type->source_corresp.decl_position
                                         : pos_curr_token;
  a_constructor_init* first = storage_to_free(class_type, position);
  a_constructor_init** link = first ? &first->next : &first;
  for_each_part(class_type, [&](a_field* field, a_base_class* base) {
    a_type* type = f_make_qualified_type(field->type, f_get_type_qualifiers(object) & TQ_ADDRESS_SPACE);
    a_dynamic_init* life = alloc_dynamic_init(dik_none);
    const a_scoped_value derived(naming_class, class_type);
    add_destructor(life, type, position);
    // A part whose type needs no destructor gets no entry.
    if (!life->object) return;
    a_constructor_init* part = new_il<a_constructor_init>();
    part->field = field;
    part->base_class = base;
    part->initializer = life;
    part->position = position;
    *link = part;
    link = &part->next;
  });
  return first;
}

an_expr_node* assignment_of_value(an_expr_node* target, an_expr_node* source) {
  // The expression is made a value instead of an lvalue. That happens on a copy, so that the
  // caller's node stays as it was.
  source = copy_node(source);
  source->is_lvalue = false;
  source->type = rvalue_type(source->type);
  return make_operator_node(eok_assign, rvalue_type(target->type), chain({target, source}));
}

// The object is more than its base, but here the base's own function is meant.
void call_own_function(an_expr_node* assignment) {
  // Goes down through the first operands, as the call may be wrapped in other operations. If the
  // base's `operator=` is virtual, a virtual call would come out at the derived class's function,
  // perhaps the very one being generated. A plain assignment contains no such call and is left
  // alone.
  while (assignment->kind == enk_operation && assignment->operation.kind != eok_dot_member_call)
    assignment = assignment->operands;
  if (assignment->kind == enk_operation) assignment->operation.is_virtual_call = false;
}

// Declared ahead because arrays and their elements call each other.
an_expr_node* assignment_of(an_operand target, an_operand source, a_source_position position);

// One loop runs over the innermost elements, however many dimensions there are: `A a[2][3]` takes
// 6 passes with a single index. The element is no array any more, so the nested `assignment_of`
// goes on to the operator of the class.
an_expr_node* assignment_of_elements(const an_operand& target, const an_operand& source,
                                     a_source_position position) {
  a_variable* index = make_lowered_temporary(integer_type(targ_size_t_int_kind));
  an_expr_node* to = element_at(first_element_address(target.expr), index);
  an_expr_node* from = element_at(first_element_address(source.expr), index);
  return loop_over_elements(index, innermost_elements_in(target.type), false,
                            assignment_of(place_at_class(make_expression_operand(to)),
                                          place_at_class(make_expression_operand(from)), position));
}

// Reports why the class can't do it.
bool check_assignment_of_member(const an_operand& target, const an_operand& source,
                                a_source_position position) {
  // The overloads are tried here only for the sake of the message; the call itself is made by
  // `assignment_of`. One candidate left means success, several mean ambiguity. With none, a const
  // source points to an operator that takes its argument by a reference to non-const.
  a_candidate_list candidates;
  const an_arg_operand_list arguments{source};
  add_candidates(candidates, assignments_of(target.type),
                 {arguments, &target, nullptr, a_conversion_context::standard});
  select_best_candidate(candidates);
  if (candidates.size() == 1) return true;
  pos_diagnostic(!candidates.empty()                    ? ec_ambiguous_assignment_operator
                 : is_const_qualified_type(source.type) ? ec_missing_const_assignment_operator
                                                        : ec_no_suitable_assignment_operator,
                 position, f_skip_typerefs(target.type));
  return false;
}

an_expr_node* assignment_of(an_operand target, an_operand source, a_source_position position) {
  if (target.is_error() || source.is_error()) return error_node();
  // Tested before arrays, so an array of plain values is assigned in one piece, without a loop.
  if (has_trivial_assignment(target.type)) return assignment_of_value(target.expr, source.expr);
  if (is_array_type(target.type)) return assignment_of_elements(target, source, position);
  if (!check_assignment_of_member(target, source, position)) return error_node();
  const std::optional<an_operand> call = call_binary_operator_function(tok_assign, target, source, position);
  return call ? make_node_from_operand(*call) : assignment_of_value(target.expr, source.expr);
}

}  // namespace

// The function's scope must be the innermost one. For a written constructor the current token must
// be the colon, or what follows if there is no list. Functions of other kinds give null.
a_constructor_init* member_initializations(const a_routine* routine) {
  const a_special_function_kind kind = special_kind_of(routine);
  if (kind == sfk_constructor) return a_constructor_list(routine).scan();
  return kind == sfk_destructor ? parts_to_destroy() : nullptr;
}

void add_member_assignments(a_statement* body) {
  const a_source_position position = type_of_this()->source_corresp.decl_position;
  // The assignments go in front of the statements that the body already has, such as a final
  // `return`. As `link` moves on behind each new one, they stay in the order of the parts.
  a_statement** link = &body->statements;
  // If the check fails, the body stays as it is.
  if (!check_members_to_assign(type_of_this(), position)) return;
  for_each_part(type_of_this(), [&](a_field* field, const a_base_class* base) {
    // Used for both sides, so that target and source are narrowed to the same part: a base by
    // conversion, a member by selection.
    const auto part_of = [&](an_operand object) {
      if (!base) return make_field_operand(object, field, false);
      select_listed_base(object, base);
      return object;
    };
    an_expr_node* assignment = in_expr_context(
        ek_normal, [&] { return assignment_of(part_of(this_object()), part_of(source_object()), position); });
    if (base) call_own_function(assignment);
    set_expr_result_not_used(assignment);
    a_statement* statement = alloc_expr_statement(assignment);
    statement->next = *link;
    *link = statement;
    link = &statement->next;
  });
}

}  // namespace fe
