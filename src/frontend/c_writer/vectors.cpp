// Operations on vectors, as far as GNU C has them in another form.
#include "frontend/c_writer/code.h"
#include "frontend/expr/vector_selector.h"
#include "frontend/il/expr_queries.h"
#include "frontend/opencl/builtin_kinds.h"
#include "frontend/types/layout.h"
#include "frontend/types/passing.h"

namespace fe {
namespace {

// The components that a chain of selections leaves of a vector.
struct a_selection {
  // The vector at the bottom of the chain, which isn't a selection itself.
  const an_expr_node* vector;
  // For each selected component, its index in that vector, or -1 where there is no such component.
  // Empty if the node selects nothing.
  std::vector<int> lanes;

  explicit a_selection(const an_expr_node* node) : vector(node) {
    if (!is_operation(node, eok_vector_proj)) return;
    const a_selection outer(node->operands);
    const a_vector_selection selected = vector_project_parse_selector(
        f_skip_typerefs(node->operands->type)->number_of_elements, node->component_selector);
    vector = outer.vector;
    for (unsigned i = 0; i < selected.count; ++i) {
      const size_t lane = selected.indices[i];
      // Indices count within the outer selection and are mapped through it. If that left lanes 3,
      // 2, 1, index 1 means lane 2, and index 3 lies behind its end and gives -1.
      lanes.push_back(outer.lanes.empty() ? lane : lane < outer.lanes.size() ? outer.lanes[lane] : -1);
    }
  }
};

// Of a vector of three elements, which has room for four.
size_t stored_lanes(const a_type* vector) {
  // With elements of four bytes, a size of 16 gives 4 lanes even if the type has three elements.
  return size_of_type(vector) / size_of_type(array_element_type(vector));
}

}  // namespace

void a_code_writer::write_zero_vector(const a_type* type) {
  text_ << "(";
  types_.write_type(type);
  text_ << "){0}";
}

void a_code_writer::write_vector_part(const an_expr_node* node) {
  const a_selection selection(node);
  if (!is_vector_type(node->type)) {
    // A single component becomes a subscript. An lvalue is written as an object, so that the
    // element can still stand on the left of an assignment.
    selection.vector->is_lvalue ? write_object(selection.vector) : write_operand(selection.vector);
    text_ << "[" << selection.lanes[0] << "]";
    return;
  }
  text_ << "__builtin_shufflevector(";
  write_operand(selection.vector);
  text_ << ", ";
  // The built-in takes two vectors; the zero vector only fills the second place.
  write_zero_vector(selection.vector->type);
  // There has to be an index for each lane stored, not for each component named. Selecting z, y, x
  // into a vector of three gives 2, 1, 0, -1, where -1 leaves the last lane undefined.
  for (size_t i = 0; i < stored_lanes(node->type); ++i)
    text_ << ", " << std::to_string(i < selection.lanes.size() ? selection.lanes[i] : -1);
  text_ << ")";
}

// `int4 *pointer = &vector;`. In a packed struct, a vector isn't aligned as its type promises.
void a_code_writer::write_pointer_to_vector(const std::string& pointer, const an_expr_node* vector) {
  // Writes declarations, so it has to be called inside a statement expression, as both callers do.
  // The new type name keeps nested expressions apart.
  const std::string type = names_.new_temporary_name();
  text_ << "typedef ";
  types_.write_declarator(vector->type, type, true);
  text_ << " __attribute__((__aligned__(1))); " << type << " *" << pointer << " = ";
  write_object_address(vector);
  text_ << "; ";
}

// Each component is assigned by itself. The value is computed before the vector is looked for.
void a_code_writer::write_vector_part_assignment(const an_expr_node* target, const an_expr_node* value) {
  const a_selection selection(target);
  const std::string new_value = names_.new_temporary_name();
  const std::string vector = names_.new_temporary_name();
  text_ << "({";
  // The whole value is saved before any component is stored. For `v.xy = v.yx` with 1, 2 in v, the
  // copy holds 2, 1; reading v again after storing its first element would give 2, 2.
  types_.write_declarator(target->type, new_value, true);
  text_ << " = ";
  write_operand(value);
  text_ << "; ";
  write_pointer_to_vector(vector, selection.vector);
  // A lane of -1 has no place in the vector, so its component isn't stored.
  for (size_t i = 0; i < selection.lanes.size(); ++i)
    if (selection.lanes[i] >= 0)
      text_ << "(*" << vector << ")[" << selection.lanes[i] << "] = " << new_value << "[" << i << "]; ";
  // The last expression is the value of the whole assignment: what was assigned, in the type of
  // the selection.
  text_ << new_value << ";})";
}

// What OpenCL's comparisons and logical operators give is a vector of signed integers.
void a_code_writer::write_vector_test(const an_expr_node* node) {
  const an_expr_node* left = node->operands;
  const an_expr_operator_kind op = node->operation.kind;
  text_ << "(";
  // GNU C picks the result type of a comparison itself. The cast gives it the type the node has,
  // and between vectors it keeps the bits.
  types_.write_type(node->type);
  text_ << ")(";
  if (is_comparison_operator(op)) {
    write_infix(left, infix_text(op));
  } else {
    // Operands are turned into masks of 0 or -1 before they are combined. For 2 && 1, a plain `2 &
    // 1` would be 0, whereas the masks give -1 & -1 = -1. Both sides are evaluated, as `&` and `|`
    // don't stop early.
    const auto write_comparison_with_zero = [&](const an_expr_node* operand) {
      text_ << "(";
      write_operand(operand);
      text_ << (op == eok_not ? " == " : " != ");
      write_zero_vector(operand->type);
      text_ << ")";
    };
    write_comparison_with_zero(left);
    if (op != eok_not) {
      text_ << (op == eok_land ? " & " : " | ");
      write_comparison_with_zero(left->next);
    }
  }
  text_ << ")";
}

// All components get the value. To subtract zero changes no float.
void a_code_writer::write_splat(const an_expr_node* value, const a_type* type) {
  text_ << "(";
  // GNU C spreads a scalar over a vector operand, but wants it to fit the element type, hence the
  // cast. Adding zero instead would turn -0.0 into 0.0.
  types_.write_type(array_element_type(type));
  text_ << ")";
  write_operand(value);
  text_ << " - ";
  write_zero_vector(type);
}

void a_code_writer::write_vector_step(const an_expr_node* node) {
  const an_expr_operator_kind op = node->operation.kind;
  const std::string vector = names_.new_temporary_name();
  const std::string old_value = names_.new_temporary_name();
  text_ << "({";
  // Through the pointer, the operand is evaluated once, although it is read, changed and perhaps
  // read again.
  write_pointer_to_vector(vector, node->operands);
  types_.write_declarator(node->type, old_value, true);
  text_ << " = *" << vector << "; *" << vector
        << (op == eok_post_incr || op == eok_pre_incr ? " += 1; " : " -= 1; ");
  if (op == eok_post_incr || op == eok_post_decr)
    text_ << old_value;
  else
    text_ << "*" << vector;
  text_ << ";})";
}

// False for what is written as for numbers.
bool a_code_writer::write_vector_operation(const an_expr_node* node) {
  const an_expr_node* operand = node->operands;
  const an_expr_operator_kind op = node->operation.kind;
  // Comes before the test of the node's type, because selecting one component gives a scalar.
  if (op == eok_vector_proj) return write_vector_part(node), true;
  // An assignment to one component isn't handled here: its target is written as a subscript, and
  // `v.x = 1` becomes `v[0] = 1`.
  if (op == eok_assign && is_operation(operand, eok_vector_proj) && is_vector_type(operand->type))
    return write_vector_part_assignment(operand, operand->next), true;
  if (!is_vector_type(node->type)) return false;
  if (is_incr_or_decr_operator(op)) return write_vector_step(node), true;
  // Only a cast from a scalar spreads its value; a cast from one vector to another returns false
  // below.
  if (op == eok_cast && !is_vector_type(operand->type)) return write_splat(operand, node->type), true;
  if (is_comparison_operator(op) || op == eok_not || op == eok_land || op == eok_lor)
    return write_vector_test(node), true;
  return false;
}

// Values of another type, the same bits or the nearest numbers, and reordered components. Conversions that
// round or saturate are calls of the built-in library. False for other functions.
bool a_code_writer::write_builtin_call(const an_expr_node* call) {
  const a_routine* routine = routine_from_function_expr(call->operands);
  // Without a known routine, there is no built-in kind to look at.
  if (!routine) return false;
  const an_expr_node* arguments = call->operands->next;
  const std::string_view name = routine->source_corresp.name;
  switch (routine->builtin_function_kind) {
    case bfk_as:
      return write_reinterpretation(arguments, call->type), true;
    case bfk_convert:
      // `convert_int4_sat` and `convert_int4_rte` stay calls, since the plain conversion neither
      // saturates nor takes a rounding mode.
      if (name.find("_sat") != name.npos || name.find("_rt") != name.npos) return false;
      return write_conversion(arguments, call->type), true;
    case bfk_shufflevector:
      text_ << "__builtin_shufflevector(";
      for (const an_expr_node* argument : each(arguments)) {
        write_operand(argument);
        if (argument->next) text_ << ", ";
      }
      text_ << ")";
      return true;
    default:
      return false;
  }
}

void a_code_writer::write_reinterpretation(const an_expr_node* value, const a_type* type) {
  const std::string bits = names_.new_temporary_name();
  text_ << "({union {";
  // C lets one member be stored and another read, which keeps the bits: the float 1.0 read as an
  // int is 1065353216. Both members go by fixed names, while the union variable has a new one for
  // nesting.
  types_.write_declarator(value->type, "from", true);
  text_ << "; ";
  types_.write_declarator(type, "to", true);
  text_ << ";} " << bits << "; " << bits << ".from = ";
  write_operand(value);
  text_ << "; " << bits << ".to;})";
}

void a_code_writer::write_conversion(const an_expr_node* value, const a_type* type) {
  const bool is_vector = is_vector_type(type);
  text_ << (is_vector ? "__builtin_convertvector(" : "((");
  if (is_vector) {
    write_operand(value);
    text_ << ", ";
  }
  types_.write_type(type);
  // Closes the built-in call for a vector, but just the cast for a scalar, whose operand and outer
  // bracket still follow: `__builtin_convertvector(x, int4)` against `((int)x)`.
  text_ << ")";
  if (is_vector) return;
  write_operand(value);
  text_ << ")";
}

}  // namespace fe
