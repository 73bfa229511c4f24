// Computes with complex numbers part by part.
#include "frontend/lower/complex.h"

#include <array>

#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lower/temporaries.h"
#include "frontend/types/layout.h"

namespace fe {
namespace {

// Replaces complex and imaginary arithmetic by operations on real numbers, and the complex types
// by structs with an array of two, which these values index. lower_complex_operator picks the
// treatment of a node; a_complex_lowering then saves the operands in temporaries, gathers the
// steps in a sequence, and overwrites the node with it. Constants become aggregates of the same
// shape as the struct. The types themselves must be changed last, because float_kind_of looks
// through typerefs and would otherwise arrive at the struct instead of the complex type.
enum a_part : a_targ_size_t { real_part, imaginary_part };

// By a_float_kind; there is no complex half.
constexpr const char* lowered_type_names[] = {nullptr, "_Complex_float", "_Complex_double",
                                              "_Complex_long_double"};
// Filled on first use, so that within a thread all numbers of one kind share a single struct type.
thread_local std::array<a_type*, fk_none> lowered_complex_types{};

a_type* lowered_complex_type(a_float_kind kind) {
  a_type*& type = lowered_complex_types[kind];
  if (type) return type;
  type = alloc_type(tk_struct);
  type->source_corresp.name = lowered_type_names[kind];
  type->field_list = new_il<a_field>();
  type->field_list->source_corresp.name = "_Vals";
  type->field_list->type = make_array_type(float_type(kind), 2);
  type->field_list->compiler_generated = true;
  // The layout comes after the field has its type, as it is computed from that.
  do_class_layout(type);
  return type;
}

a_float_kind float_kind_of(const a_type* type) { return f_skip_typerefs(type)->float_kind; }

// The operand goes into the new tree without being copied, so a caller that needs both parts must
// build it twice.
an_expr_node* part_lvalue(an_expr_node* complex, a_part part) {
  a_field* parts = lowered_complex_type(float_kind_of(complex->type))->field_list;
  return array_element_lvalue_expr(field_lvalue_selection_expr(chain({complex}), parts), part);
}

// Changes the node in place instead of wrapping it, so the lvalue can't be used as such
// afterwards.
an_expr_node* read(an_expr_node* lvalue) {
  lvalue->is_lvalue = false;
  lvalue->type = rvalue_type(lvalue->type);
  return lvalue;
}

// An operand that has been saved, so that its parts can be read as often as needed.
struct a_complex_operand {
  a_variable* saved;

  // Both functions build a new tree at each call, as a node can't stand in two operand lists.
  an_expr_node* re() const { return read(part_lvalue(var_lvalue_expr(saved), real_part)); }
  an_expr_node* im() const { return read(part_lvalue(var_lvalue_expr(saved), imaginary_part)); }
};

// A comparison gives an int; any other result takes the type of the left operand, so both sides
// should have the same type.
an_expr_node* apply(an_expr_operator_kind op, an_expr_node* left, an_expr_node* right) {
  const bool is_test = is_comparison_operator(op);
  return make_operator_node(op, is_test ? integer_type(ik_int) : left->type, chain({left, right}));
}
an_expr_node* times(an_expr_node* left, an_expr_node* right) { return apply(eok_multiply, left, right); }
an_expr_node* negated(an_expr_node* value) { return make_operator_node(eok_negate, value->type, value); }

// Lowers a single node. Steps run in the order in which they are added, and one call of finish
// ends the work by overwriting the node.
class a_complex_lowering {
 public:
  explicit a_complex_lowering(an_expr_node* node) : node_(node) {}

  void lower_cast() {
    an_expr_node* operand = node_->operands;
    const bool is_from_imaginary = is_imaginary_type(operand->type);
    if (is_from_imaginary && is_complex_type(node_->type))
      return finish(node_for_integer_constant(0, ik_int), operand);
    if (is_from_imaginary != is_imaginary_type(node_->type) && !is_complex_type(operand->type) &&
        !is_complex_type(node_->type)) {
      steps_.add(operand);  // the other axis holds nothing of it
      return finish(lowered_zero(node_->type));
    }
    // A real number becomes the real part. The 0 is an int here, and finish casts it to the type
    // of the part.
    if (!is_complex_type(operand->type)) return finish(operand, node_for_integer_constant(0, ik_int));
    const a_complex_operand z{steps_.save(operand)};
    if (is_complex_type(node_->type)) return finish(z.re(), z.im());
    // The part that lies on the target's axis is kept: 3 + 4i becomes 3 as a real number, and 4 as
    // an imaginary one.
    finish(add_cast_if_necessary(is_imaginary_type(node_->type) ? z.im() : z.re(), node_->type));
  }

  // real + imaginary, and so on: the parts are there already.
  void lower_mixed_sum() {
    // The link to the right operand is read before the left one is moved into a step. The left one
    // is also saved first, which keeps the order of evaluation.
    an_expr_node* right = node_->operands->next;
    const an_expr_operator_kind op = node_->operation.kind;
    an_expr_node* first = var_rvalue_expr(steps_.save(node_->operands));
    an_expr_node* second = var_rvalue_expr(steps_.save(right));
    if (op == eok_fjsubtract || op == eok_jfsubtract) second = negated(second);
    // The real operand may be on either side. For 2i - 3 the second is negated and becomes the
    // real part, giving -3 + 2i.
    op == eok_fjadd || op == eok_fjsubtract ? finish(first, second) : finish(second, first);
  }

  void lower_unary() {
    const a_complex_operand z{steps_.save(node_->operands)};
    switch (node_->operation.kind) {
      case eok_real_part:
        return finish(z.re());
      case eok_imag_part:
        return finish(z.im());
      case eok_xconj:
        return finish(z.re(), negated(z.im()));
      default:
        return finish(negated(z.re()), negated(z.im()));
    }
  }

  void lower_binary() {
    const an_expr_operator_kind op = node_->operation.kind;
    an_expr_node* right = node_->operands->next;
    const a_complex_operand a{steps_.save(node_->operands)};
    const a_complex_operand b{steps_.save(right)};
    switch (op) {
      // Two numbers are equal if both parts are, and unequal if one part differs.
      case eok_eq:
      case eok_ne:
        return finish(
            apply(op == eok_eq ? eok_and : eok_or, apply(op, a.re(), b.re()), apply(op, a.im(), b.im())));
      case eok_multiply:
        // (1 + 2i) * (3 + 4i) gives 3 - 8 = -5 and 4 + 6 = 10. Each part is read twice, which the
        // temporaries make possible without evaluating an operand again.
        return finish(apply(eok_subtract, times(a.re(), b.re()), times(a.im(), b.im())),
                      apply(eok_add, times(a.re(), b.im()), times(a.im(), b.re())));
      case eok_divide:
        return divide(a, b);
      default:
        return finish(apply(op, a.re(), b.re()), apply(op, a.im(), b.im()));
    }
  }

 private:
  an_expr_node* choose(a_variable* condition, an_expr_node* one, an_expr_node* other) {
    return make_operator_node(eok_question, one->type, chain({var_rvalue_expr(condition), one, other}));
  }

  // A NaN and a negative zero aren't less than zero, and so come back unchanged.
  a_variable* magnitude(an_expr_node* part) {
    a_variable* value = steps_.save(part);
    a_variable* is_negative = steps_.save(apply(eok_lt, var_rvalue_expr(value), lowered_zero(value->type)));
    return steps_.save(choose(is_negative, negated(var_rvalue_expr(value)), var_rvalue_expr(value)));
  }

  // Both numbers are first divided by the larger part of the divisor, whose square may be out of range. Where
  // that is the imaginary part, they are turned by a right angle before.
  void divide(const a_complex_operand& a, const a_complex_operand& b) {
    // For (1 + 2i) / (3 + 4i), 3 < 4 means turned: larger is 4, smaller 3, the ratio 0.75 and the
    // norm 4 + 3 * 0.75 = 6.25. With along = 2 and across = 1, the real part is (2 + 0.75) / 6.25
    // = 0.44. The difference is 1 - 1.5 = -0.5, which is negated for the imaginary part: 0.5 /
    // 6.25 = 0.08.
    a_variable* real_size = magnitude(b.re());
    a_variable* imaginary_size = magnitude(b.im());
    a_variable* is_turned =
        steps_.save(apply(eok_lt, var_rvalue_expr(real_size), var_rvalue_expr(imaginary_size)));
    a_variable* larger = steps_.save(choose(is_turned, b.im(), b.re()));
    a_variable* smaller = steps_.save(choose(is_turned, b.re(), b.im()));
    a_variable* quotient = steps_.save(apply(eok_divide, var_rvalue_expr(smaller), var_rvalue_expr(larger)));
    // A quotient that differs from itself is a NaN, which 0 / 0 and infinity / infinity give. With
    // a ratio of 0 instead, (1 + 1i) / 0 has two infinite parts; the NaN would have spread to
    // both. Where a part of the divisor is itself a NaN, the sizes don't compare equal and the NaN
    // is kept.
    a_variable* is_extreme = steps_.save(  // two zeros or infinities
        apply(eok_and, apply(eok_eq, var_rvalue_expr(real_size), var_rvalue_expr(imaginary_size)),
              apply(eok_ne, var_rvalue_expr(quotient), var_rvalue_expr(quotient))));
    a_variable* ratio =
        steps_.save(choose(is_extreme, lowered_zero(quotient->type), var_rvalue_expr(quotient)));
    const auto scaled = [&](an_expr_node* part) { return times(part, var_rvalue_expr(ratio)); };
    a_variable* norm =
        steps_.save(choose(is_extreme, var_rvalue_expr(larger),
                           apply(eok_add, var_rvalue_expr(larger), scaled(var_rvalue_expr(smaller)))));
    a_variable* along = steps_.save(choose(is_turned, a.im(), a.re()));
    a_variable* across = steps_.save(choose(is_turned, a.re(), a.im()));
    a_variable* difference =
        steps_.save(apply(eok_subtract, var_rvalue_expr(across), scaled(var_rvalue_expr(along))));
    finish(apply(eok_divide, apply(eok_add, var_rvalue_expr(along), scaled(var_rvalue_expr(across))),
                 var_rvalue_expr(norm)),
           apply(eok_divide,
                 choose(is_turned, negated(var_rvalue_expr(difference)), var_rvalue_expr(difference)),
                 var_rvalue_expr(norm)));
  }

  // The node keeps its address, so whatever points to it sees the lowered value.
  void finish(an_expr_node* value) { overwrite_node(node_, steps_.yield(value)); }

  // Puts the parts together in a temporary of the complex type, which becomes the value of the
  // sequence. The real part is assigned first.
  void finish(an_expr_node* re, an_expr_node* im) {
    a_variable* result = make_local_temporary(rvalue_type(node_->type));
    a_type* part_type = float_type(float_kind_of(result->type));
    steps_.add(make_assignment_expr(part_lvalue(var_lvalue_expr(result), real_part),
                                    add_cast_if_necessary(re, part_type)));
    steps_.add(make_assignment_expr(part_lvalue(var_lvalue_expr(result), imaginary_part),
                                    add_cast_if_necessary(im, part_type)));
    finish(var_rvalue_expr(result));
  }

  an_expr_node* const node_;
  an_expr_sequence steps_;
};

// A product or quotient of which the sign is that of i * i, or of 1 / i.
void lower_negative_result(an_expr_node* node) {
  // 2i * 3i becomes -(2 * 3) = -6, and 6 / 2i becomes -(6 / 2), which is -3 on the imaginary axis.
  const an_expr_operator_kind op = node->operation.kind == eok_jmultiply ? eok_multiply : eok_divide;
  overwrite_node(node, negated(make_operator_node(op, node->type, node->operands)));
}

void lower_complex_projection(an_expr_node* node) {
  // An lvalue isn't saved, since an assignment to its part would then change the temporary and not
  // the object.
  if (!node->operands->is_lvalue) return a_complex_lowering(node).lower_unary();
  an_expr_node* part =
      part_lvalue(node->operands, node->operation.kind == eok_real_part ? real_part : imaginary_part);
  overwrite_node(node, node->is_lvalue ? part : read(part));
}

}  // namespace

// A complex number becomes another one, or the number has to do with the imaginary axis.
static bool leaves_its_axis(const a_type* from, const a_type* to) {
  return is_complex_type(from) || is_complex_type(to) || is_imaginary_type(from) != is_imaginary_type(to);
}

void lower_complex_operator(an_expr_node* node) {
  const an_expr_operator_kind op = node->operation.kind;
  // These operators and the mixed sums have no complex operand, so they must be dealt with before
  // the test that returns without one. The range below relies on the order of the operator kinds.
  if (op == eok_jmultiply || op == eok_jdivide) return lower_negative_result(node);
  if (op >= eok_fjadd && op <= eok_jfsubtract) return a_complex_lowering(node).lower_mixed_sum();
  const bool has_complex_operand = node->operands && is_complex_type(node->operands->type);
  // Also tested before that return, as a cast from a real number can yield a complex one. A cast
  // to void needs no parts.
  if (op == eok_cast && !is_void_type(node->type) && leaves_its_axis(node->operands->type, node->type))
    return a_complex_lowering(node).lower_cast();
  if (!has_complex_operand) return;
  switch (op) {
    case eok_real_part:
    case eok_imag_part:
      return lower_complex_projection(node);
    case eok_negate:
    case eok_xconj:
      return a_complex_lowering(node).lower_unary();
    case eok_add:
    case eok_subtract:
    case eok_multiply:
    case eok_divide:
    case eok_eq:
    case eok_ne:
      // Just the first operand has been tested, but the parts of both are read: the second must be
      // complex too.
      return a_complex_lowering(node).lower_binary();
    default:
      return;
  }
}

// An imaginary constant needs a new kind and nothing else, as its value is a single number
// already. A complex one gets two levels, one for the struct and one for its array: 1 + 2i becomes
// {{1, 2}}. Its values are read before complex_value is cleared.
void lower_c99_complex_constant(a_constant& constant) {
  if (constant.kind == ck_imaginary) constant.kind = ck_float;
  if (constant.kind != ck_complex) return;
  const a_float_kind kind = float_kind_of(constant.type);
  a_constant* parts = alloc_constant(ck_aggregate);
  parts->type = lowered_complex_type(kind)->field_list->type;
  for (const long double value : {constant.complex_value->real, constant.complex_value->imag}) {
    a_constant part;
    set_float_constant(part, value, float_type(kind));
    append_to_aggregate(*parts, alloc_unshared_constant(part));
  }
  constant.kind = ck_aggregate;
  constant.complex_value = nullptr;
  append_to_aggregate(constant, parts);
}

void lower_complex_constant_expr(an_expr_node* node) {
  if (node->constant->kind != ck_complex && node->constant->kind != ck_imaginary) return;
  // The lowering changes a constant in place, so the node first gets a copy of its own.
  node->constant = alloc_unshared_constant(*node->constant);
  lower_c99_complex_constant(*node->constant);
}

an_expr_node* lowered_zero(a_type* type) {
  a_constant zero;
  make_zero_of_proper_type(rvalue_type(type), zero);
  an_expr_node* node = alloc_node_for_constant(zero);
  // The zero may be complex, so it is brought into the lowered form at once.
  lower_complex_constant_expr(node);
  return node;
}

// Changes the type objects themselves, so everything that points to them sees a struct or, for an
// imaginary type, the real type.
void lower_c99_nonreal_float_types() {
  for (const a_float_kind kind : {fk_float, fk_double, fk_long_double}) {
    a_type* type = complex_type(kind);
    type->typeref_type = lowered_complex_type(kind);
    type->kind = tk_typeref;
    a_type* imaginary = imaginary_type(kind);
    imaginary->typeref_type = float_type(kind);
    imaginary->kind = tk_typeref;
  }
}

}  // namespace fe
