/*
 * Turns the header of a `for each` loop into the condition, advance and element of an ordinary
 * loop. The target in front of `in` is scanned first, then the collection, which is held in a
 * variable together with its end and its beginning. These are initialised at the current point,
 * before the loop. The condition and the advance become expressions on the two places, while the
 * target makes the element into a statement that is stored apart, to run in each iteration.
 */
#include "frontend/stmt/for_each.h"

#include "frontend/classes/object_spaces.h"
#include "frontend/classes/special_members.h"
#include "frontend/decl/auto_types.h"
#include "frontend/decl/declarations.h"
#include "frontend/decl/parse_state.h"
#include "frontend/diag/error_trap.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/calls.h"
#include "frontend/expr/casts.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/member_access.h"
#include "frontend/expr/operand_checks.h"
#include "frontend/expr/operators.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/scanner.h"
#include "frontend/lower/array_loops.h"
#include "frontend/overload/constructors.h"
#include "frontend/overload/initialization.h"
#include "frontend/overload/operator_functions.h"
#include "frontend/overload/user_conversions.h"
#include "frontend/stmt/statements.h"
#include "frontend/stmt/stmt_stack.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

constexpr std::string_view kIn = "in";

void initialize(a_variable* variable, an_operand value) {
  a_type* type = variable->type;
  const a_source_position position = value.position;
  a_dynamic_init* init = nullptr;
  if (is_reference_type(type) || is_class_struct_union_type(type)) {
    if (f_skip_typerefs(value.type) != f_skip_typerefs(type))
      prep_initializer_operand(value, type, ec_bad_initializer_type);
    init = initialize_object_from(value, type);
  } else {
    prep_initializer_operand(value, type, ec_bad_initializer_type);
    init = alloc_dynamic_init(dik_expression);
    init->expression = make_node_from_operand(value);
  }
  // Without an initialization the variable stays, but no statement is made for it.
  if (!init) return;
  add_destructor(init, type, position);
  add_init_statement(variable, init, position);
}

an_operand refer_to(a_variable* variable, a_source_position position) {
  an_operand operand = make_lvalue_variable_operand(variable);
  set_operand_positions(operand, position, position);
  return operand;
}

// The variable is initialised at the current point, so the order of the calls to this function is
// the order in which the values are computed at run time.
a_variable* hold(const an_operand& value, a_type* type) {
  a_variable* variable = make_variable(type, sc_auto, ensure_il_scope_exists(innermost_scope()));
  initialize(variable, value);
  return variable;
}

// The place in the collection, which moves from its beginning to its end.
class an_iteration {
 public:
  explicit an_iteration(an_operand collection) : position_(collection.position) {
    a_type* type = collection.type;
    if (collection.is_error()) return;
    if (is_incomplete_type(type) || !(is_array_type(type) || has_begin_and_end(type))) {
      pos_diagnostic(ec_for_each_incompatible_type, position_, type);
      return;
    }
    // An object that was made for the loop lives as long.
    const bool is_new =
        is_class_struct_union_type(type) && (!collection.is_lvalue() || lies_in_new_object(collection));
    // Any other collection is held by reference, so the loop walks the original and not a copy:
    // for `int a[3]` the variable is an `int (&)[3]`. Either way the collection's expression is
    // evaluated once, here.
    const an_operand all =
        refer_to(hold(collection, is_new ? rvalue_type(type) : make_reference_type(type)), position_);
    is_array_type(type) ? begin_array(all) : begin_object(all);
  }

  // Both `begin_array` and `begin_object` set `place_` last, so if it is there, `end_` is too.
  // After an error in the constructor it stays null, and the operands below must not be asked for,
  // as they use the variables unchecked.
  bool has_begun() const { return place_; }

  an_operand condition() const {
    an_operand place = refer_to(place_, position_), end = refer_to(end_, position_);
    an_operand result = apply(ec_missing_notequal_on_for_each_type, [&] {
      if (std::optional<an_operand> call = call_binary_operator_function(tok_ne, place, end, position_))
        return *call;
      do_operand_transformations(place);
      do_operand_transformations(end);
      return do_comparison_operator({eok_ne, position_, place, end});
    });
    // An overloaded `!=` may return an object of a class, which has to become a `bool` before it
    // can control the loop.
    convert_object_to_bool(result);
    do_operand_transformations(result);
    check_boolean_controlling_expr(result);
    return result;
  }

  an_operand advance() const {
    an_operand place = refer_to(place_, position_);
    return apply(ec_missing_incr_on_for_each_type, [&] {
      if (std::optional<an_operand> call = call_prefix_operator_function(tok_plus_plus, place, position_))
        return *call;
      return do_unary_operation(eok_pre_incr, place, rvalue_type(place.type), position_);
    });
  }

  an_operand element() const {
    an_operand place = refer_to(place_, position_);
    return apply(ec_missing_indirect_on_for_each_type, [&] {
      if (std::optional<an_operand> call = call_prefix_operator_function(tok_star, place, position_))
        return *call;
      dereference(place, position_);
      return place;
    });
  }

 private:
  static a_symbol* find_function(const a_type* type, const char* name) {
    a_symbol* member = find_member(f_skip_typerefs(type)->assoc_scope, find_symbol_header(name));
    return member && member->is_function() ? member : nullptr;
  }
  static bool has_begin_and_end(const a_type* type) {
    return is_class_struct_union_type(type) && !is_union_type(type) && find_function(type, "begin") &&
           find_function(type, "end");
  }

  // Also one of arrays is a row of its innermost elements.
  void begin_array(an_operand all) {
    a_type* element = f_make_qualified_type(skip_array_types(all.type), f_get_type_qualifiers(all.type));
    // The count has to be taken while `all` still has its array type, since the cast below makes
    // it a pointer. For `int a[2][3]` the element is `int` and the count 6, so the loop runs from
    // the first `int` to the place 6 behind it.
    an_expr_node* count = innermost_elements_in(all.type);
    do_operand_transformations(all);
    cast_operand(make_pointer_type(element), all, false);
    // The node is copied because `all` is used again for `place_`, so that the two initialisations
    // don't share it.
    end_ = hold(make_expression_operand(make_operator_node(
                    eok_padd, all.type, chain({copy_node(make_node_from_operand(all)), count}))),
                all.type);
    place_ = hold(all, all.type);
  }

  void begin_object(const an_operand& all) {
    const an_operand end = call(all, "end"), begin = call(all, "begin");
    if (end.is_error() || begin.is_error()) return;
    a_type* type = rvalue_type(begin.type);
    // One type serves both variables, so `begin` and `end` have to agree in it. A result such as
    // `int` is refused, being neither a class nor a pointer.
    if (f_skip_typerefs(type) != f_skip_typerefs(rvalue_type(end.type)) ||
        !(is_class_struct_union_type(type) || is_pointer_type(type)))
      return pos_diagnostic(ec_for_each_incompatible_type, position_, all.type);
    // At run time `end` is called before `begin`, and only once: an end that moves while the body
    // runs is not followed.
    end_ = hold(end, type);
    place_ = hold(begin, type);
  }

  // Selection has succeeded if exactly one candidate is left, which must also be a nonstatic
  // member. A static function, no match or an ambiguity is reported and gives an error operand, at
  // which `begin_object` stops before it makes a variable.
  an_operand call(const an_operand& object, const char* name) const {
    a_symbol* functions = find_function(object.type, name);
    an_arg_operand_list no_arguments;
    a_candidate_list candidates;
    add_candidates(candidates, functions, {no_arguments, &object});
    select_best_candidate(candidates);
    if (candidates.size() == 1 && is_nonstatic_member_function(candidates[0].function)) {
      an_operand function = make_function_operand(candidates[0].function, position_);
      set_object(function, object);
      return make_call(function, no_arguments, position_);
    }
    if (candidates.size() == 1)
      pos_diagnostic(ec_for_each_static_function, position_, candidates[0].function);
    else if (candidates.empty())
      pos_diagnostic(ec_for_each_no_matching_overload, position_, functions);
    else
      report_failed_selection(candidates, functions, {no_arguments, &object}, position_);
    return make_error_operand();
  }

  // The operator of the place. If it has none, the message says what the loop needs.
  template <class Operator>
  an_operand apply(an_error_code message, Operator operate) const {
    {
      const an_error_trap trap;
      const an_operand result = operate();
      if (!trap.has_caught()) return result;
    }
    // This stands outside the block of the trap, which would otherwise catch this message as well.
    pos_diagnostic(message, position_, place_->type);
    return make_error_operand();
  }

  const a_source_position position_;
  a_variable* place_ = nullptr;
  a_variable* end_ = nullptr;
};

// A variable of the loop, or one from before.
struct an_element_target {
  a_variable* declared = nullptr;
  an_operand assigned = make_error_operand();

  void take(an_operand element) {
    if (element.is_error() || (!declared && assigned.is_error())) return;
    // The target was scanned before the collection, so `auto` can be settled only now, and the
    // type must be read after this.
    if (declared && has_auto_type(declared->type))
      declared->type =
          deduce_auto_type(declared->type, element, element.position, ec_inconsistent_deduction_of_auto);
    a_type* type = declared ? declared->type : assigned.type;
    const a_type* object = is_reference_type(type) ? type_pointed_to(type) : type;
    // An element of another type is converted as by `static_cast`, so elements of type `long` can
    // be given to a `short`. For a reference the type behind it is compared, so `int&` over `int`
    // elements needs no cast.
    if (!f_types_are_compatible(object, element.type, TCF_IGNORE_QUALIFIERS))
      apply_cplusplus_cast(rvalue_type(type), element, ck_static_cast, element.position);
    if (element.is_error() || is_error_type(type)) return;
    if (declared) return initialize(declared, element);
    std::optional<an_operand> call =
        call_binary_operator_function(tok_assign, assigned, element, element.position);
    an_expr_node* assignment = make_node_from_operand(
        call ? *call : do_simple_assignment_operator({eok_assign, element.position, assigned, element}));
    set_expr_result_not_used(assignment);
    add_statement_at_stmt_pos(stmk_expr, element.position)->expr = assignment;
  }
};

an_element_target scan_target() {
  an_element_target target;
  // `in` is recognised by its spelling. In `x in v` it follows the first identifier, which then
  // names an existing variable; in `T x in v` the second token is `x`, so a declaration is
  // scanned.
  if (curr_token != tok_identifier || peek_token().text != kIn) {
    target.declared = iterator_declaration();
    return target;
  }
  a_locator name = locator_for_curr_id;
  const a_symbol* symbol = normal_id_lookup(name);
  target.assigned = scan_identifier();
  if (!target.assigned.is_error() && !target.assigned.is_lvalue())
    error_in_operand(ec_invalid_prev_decl_iterator, target.assigned, symbol);
  return target;
}

}  // namespace

bool at_for_each() { return has_microsoft_of(1400) && peek_token().text == "each"; }

a_for_each_header scan_for_each_header() {
  get_token();
  required_token(tok_lparen, ec_exp_lparen);
  const a_stop_token parenthesis(tok_rparen);
  return in_expr_context(ek_normal, [] {
    a_for_each_header header{error_node(), error_node(), nullptr};
    const uint64_t errors_before = total_errors;
    an_element_target target = scan_target();
    if (!loop_identifier(kIn)) {
      // If the target has already caused an error, the missing `in` may be its consequence and
      // gets no message of its own.
      total_errors == errors_before ? syntax_error(ec_exp_in) : flush_tokens();
      loop_token(tok_rparen);
      return header;
    }
    // The constructor adds its statements here, before the caller makes the loop's own statement,
    // so they run once. Arrays are kept as such, because the iteration needs their bounds.
    const an_iteration iteration(scan_rvalue(prec_comma, keep_for_conversion | keep_arrays));
    required_token(tok_rparen, ec_exp_rparen);
    if (!iteration.has_begun()) return header;
    header.condition = make_node_from_operand(iteration.condition());
    const an_operand advance = iteration.advance();
    if (advance.is_error()) return header;
    header.advance = make_node_from_operand(advance);
    set_expr_result_not_used(header.advance);
    // From here on statements go to `header.element` instead of the current point. If the slot
    // were opened before the iteration is made, its variables would be initialised anew each time
    // round.
    const a_statement_slot slot(header.element);
    target.take(iteration.element());
    return header;
  });
}

}  // namespace fe
