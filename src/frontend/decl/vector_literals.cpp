// Scans the components of a vector literal, as in `(float4)(v.xy, 0.0f, 1.0f)` or `(float4)(x)`.
#include "frontend/decl/initializer_tree.h"
#include "frontend/decl/parse_state.h"
#include "frontend/expr/expr.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/types/compare.h"
#include "frontend/types/folding.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Scans the parenthesized components of a vector literal and builds its initialization. Each
// component is converted and appended to one aggregate, while count_ tracks how many lanes have a
// value. At the closing parenthesis that count decides: all lanes filled gives the aggregate, a
// single lane is spread over the whole vector, and anything else is an error. If all the
// components are constant, the result is a constant, and otherwise one that is computed when the
// program runs. An object serves for a single scan.
class a_vector_literal_scanner {
 public:
  a_vector_literal_scanner(a_type* type, bool constant_context)
      : value_(alloc_constant(ck_aggregate)),
        element_type_(array_element_type(type)),
        lanes_(f_skip_typerefs(type)->number_of_elements),
        constant_context_(constant_context) {
    value_->type = make_unqualified_type(type);
  }

  a_dynamic_init* scan() {
    // While these live, error recovery inside a component stops at a comma or the closing
    // parenthesis.
    const a_stop_token parenthesis(tok_rparen), comma(tok_comma);
    get_token();
    while (curr_token != tok_rparen) {
      get_vector_initializer_component();
      if (!loop_token(tok_comma)) break;
    }
    if (curr_token != tok_rparen)
      in_error_ = true;  // even if the parenthesis is found further on
    else if (count_ != lanes_ && count_ != 1)
      report(ec_too_less_initializer_values, pos_curr_token);
    // The parenthesis is asked for first, so it is consumed even if a component was wrong.
    if (!required_token(tok_rparen, ec_exp_rparen) || in_error_) return nullptr;
    // A vector of one lane satisfies both counts and is taken as an aggregate.
    return count_ == lanes_ ? as_aggregate() : as_splat();
  }

 private:
  // Only the first error of a literal is shown, as later ones often follow from it.
  void report(an_error_code message, a_source_position position) {
    if (!in_error_) pos_diagnostic(message, position);
    in_error_ = true;
  }

  // A scalar, or a vector of the literal's elements.
  void get_vector_initializer_component() {
    an_operand operand;
    scan_initializer_operand(operand, constant_context_);
    // A vector with other elements isn't taken apart. It is converted like a scalar, to the
    // element type.
    const bool is_vector = !operand.is_error() && is_vector_type(operand.type) &&
                           f_identical_types(array_element_type(operand.type), element_type_);
    a_type* type = is_vector ? make_unqualified_type(operand.type) : element_type_;
    const a_targ_size_t lanes = is_vector ? f_skip_typerefs(type)->number_of_elements : 1;
    // For `(float4)(v.xy, 0.0f, 1.0f)` the count goes from 2 to 3 to 4. A fifth lane is reported
    // before its component is appended.
    count_ += lanes;
    if (count_ > lanes_) return report(ec_too_many_initializer_values, operand.position);

    const an_initializer_value component = convert_initializer_operand(operand, type, constant_context_);
    if (component.expr) {
      // A vector that is computed stays one member, for all the lanes that it fills.
      append_to_aggregate(*value_, make_dynamic_member(component.expr));
      is_constant_ = false;
    } else if (component.constant->kind == ck_error) {
      in_error_ = true;
    } else if (!is_vector) {
      append_to_aggregate(*value_, component.constant);
    } else {
      // A constant vector is split, so a constant aggregate has one member for each lane. Each
      // lane gets a constant of its own, because the members are linked to one another.
      for (a_targ_size_t lane = 0; lane != lanes; ++lane) {
        append_to_aggregate(*value_,
                            alloc_unshared_constant(vector_constant_lane(*component.constant, lane)));
      }
    }
  }

  a_dynamic_init* as_aggregate() const {
    const a_constant* first = value_->first_constant;
    // One computed vector that fills all the lanes, as in `(float4)(v)`, needs no aggregate around
    // it.
    if (!is_constant_ && !first->next && is_vector_type(first->type)) return first->dynamic_init;
    a_dynamic_init* init = alloc_dynamic_init(is_constant_ ? dik_constant : dik_nonconstant_aggregate);
    init->constant = value_;
    return init;
  }

  a_dynamic_init* as_splat() {
    const a_constant* only = value_->first_constant;
    if (!is_constant_) {
      // A reference, so the casts below replace the expression inside the member that is returned.
      an_expr_node*& expr = only->dynamic_init->expression;
      // A vector of one lane is first made a scalar, so that the second cast spreads a scalar over
      // the lanes.
      if (is_vector_type(expr->type)) expr = add_cast(expr, element_type_);
      expr = add_cast(expr, value_->type);
      return only->dynamic_init;
    }
    // For `(float4)(1.0f)` the count starts at 1, and three copies bring it to 4. The original is
    // already the first member.
    for (; count_ != lanes_; ++count_) append_to_aggregate(*value_, alloc_unshared_constant(*only));
    return as_aggregate();
  }

  a_constant* const value_;
  a_type* const element_type_;
  const a_targ_size_t lanes_;
  const bool constant_context_;
  a_targ_size_t count_ = 0;  // of the lanes that have a value
  bool is_constant_ = true;
  bool in_error_ = false;
};

}  // namespace

// The current token must be the opening parenthesis, which scan skips unseen. Null means that an
// error was found.
a_dynamic_init* scan_vector_literal_initializer(a_type* vector_type, bool constant_context) {
  return a_vector_literal_scanner(vector_type, constant_context).scan();
}

}  // namespace fe
