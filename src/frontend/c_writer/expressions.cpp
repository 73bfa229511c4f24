// Expressions, and the objects that they stand for.
#include "frontend/c_writer/code.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/preproc/stdarg_header.h"
#include "frontend/types/compare.h"
#include "frontend/types/layout.h"
#include "frontend/types/passing.h"

namespace fe {
namespace {

const char* prefix_text(an_expr_operator_kind op) {
  switch (op) {
    case eok_indirect:
    case eok_ref_indirect:
      return "*";
    case eok_negate:
      return "-";
    case eok_unary_plus:
      return "+";
    case eok_complement:
      return "~";
    case eok_not:
      return "!";
    default:
      return nullptr;
  }
}

const char* va_text(an_expr_operator_kind op) {
  switch (op) {
    case eok_va_start:
      return "__builtin_va_start(";
    case eok_va_arg:
      return "__builtin_va_arg(";
    case eok_va_copy:
      return "__builtin_va_copy(";
    default:
      return "__builtin_va_end(";
  }
}

bool is_field_selection(const an_expr_node* node) {
  return is_operation(node, eok_dot_field) || is_operation(node, eok_points_to_field);
}

const an_expr_node* selected_vector(const an_expr_node* node) {
  while (is_operation(node, eok_vector_proj)) node = node->operands;
  return node;
}

// Whether it is written as what C calls an lvalue.
bool is_c_lvalue(const an_expr_node* node) {
  if (node->kind == enk_constant)
    return node->constant->kind == ck_string || node->constant->kind == ck_aggregate;
  if (node->kind != enk_operation) return node->kind == enk_variable || node->kind == enk_routine;
  switch (node->operation.kind) {
    case eok_indirect:
    case eok_ref_indirect:
    case eok_subscript:
    case eok_points_to_field:
      return true;
    case eok_vector_proj:
      return !is_vector_type(node->type) && is_c_lvalue(selected_vector(node));
    case eok_dot_field:
    case eok_vector_subscript:
    case eok_parens:
    case eok_lvalue:
      return is_c_lvalue(node->operands);
    default:
      return false;
  }
}

// It binds more tightly than any operator before it, or adds nothing to its operand.
bool is_postfix(const an_expr_node* node) {
  switch (node->operation.kind) {
    case eok_dot_field:
    case eok_points_to_field:
    case eok_subscript:
    case eok_vector_subscript:
    case eok_vector_proj:
    case eok_call:
    case eok_array_to_pointer:
    case eok_parens:
    case eok_lvalue:
      return true;
    default:
      return false;
  }
}

}  // namespace

const char* infix_text(an_expr_operator_kind op) {
  switch (op) {
    case eok_add:
    case eok_padd:
      return " + ";
    case eok_subtract:
    case eok_psubtract:
    case eok_pdiff:
      return " - ";
    case eok_multiply:
      return " * ";
    case eok_divide:
      return " / ";
    case eok_remainder:
      return " % ";
    case eok_shiftl:
      return " << ";
    case eok_shiftr:
      return " >> ";
    case eok_and:
      return " & ";
    case eok_or:
      return " | ";
    case eok_xor:
      return " ^ ";
    case eok_eq:
      return " == ";
    case eok_ne:
      return " != ";
    case eok_gt:
      return " > ";
    case eok_lt:
      return " < ";
    case eok_ge:
      return " >= ";
    case eok_le:
      return " <= ";
    case eok_land:
      return " && ";
    case eok_lor:
      return " || ";
    case eok_comma:
      return ", ";
    default:
      return nullptr;
  }
}

void cannot_write(std::string_view what, a_source_position position) {
  pos_catastrophe(ec_cannot_translate, position, {what});
}

bool builds_result_in_target(const an_expr_node* assignment) {
  const an_expr_node* value = assignment->operands->next;
  return assignment->operation.initializes && is_operation(value, eok_call) &&
         is_passed_by_address(value->type);
}

void a_code_writer::write_operand(const an_expr_node* node) {
  const bool needs_parentheses = node->kind == enk_operation && !is_postfix(node);
  if (needs_parentheses) text_ << "(";
  write_expression(node);
  if (needs_parentheses) text_ << ")";
}

void a_code_writer::write_expression(const an_expr_node* node) {
  check_stack();
  switch (node->kind) {
    case enk_operation:
      return write_operation(node);
    case enk_constant:
      return write_constant(node->constant);
    case enk_variable:
      return write_variable(node->variable);
    case enk_routine:
      text_ << names_.name_of(node->routine);
      return;
    case enk_statement:
      return write_statement_expression(node);
    default:
      cannot_write("this expression", node->expr_range.start);
  }
}

void a_code_writer::write_infix(const an_expr_node* left, std::string_view op) {
  write_operand(left);
  text_ << op;
  write_operand(left->next);
}

void a_code_writer::write_operation(const an_expr_node* node) {
  const an_expr_node* operand = node->operands;
  const an_expr_operator_kind op = node->operation.kind;
  if (write_vector_operation(node)) return;
  if (const char* infix = infix_text(op)) return write_infix(operand, infix);
  if (const char* prefix = prefix_text(op)) {
    text_ << prefix;
    return write_operand(operand);
  }
  switch (op) {
    case eok_parens:
    case eok_lvalue:
      return write_operand(operand);
    case eok_array_to_pointer:
      return write_object(operand);
    case eok_address_of:
    case eok_reference_to:
      if (!f_identical_types(type_pointed_to(node->type), operand->type, TCF_IGNORE_QUALIFIERS)) {
        text_ << "(";
        types_.write_type(node->type);
        text_ << ")";
      }
      return write_object_address(operand);
    case eok_cast:
    case eok_bool_cast:
      return write_cast(node);
    case eok_lvalue_cast:
    case eok_lvalue_adjust:
      return write_object(node);
    case eok_post_incr:
    case eok_post_decr:
      write_object(operand);
      text_ << (op == eok_post_incr ? "++" : "--");
      return;
    case eok_pre_incr:
    case eok_pre_decr:
      text_ << (op == eok_pre_incr ? "++" : "--");
      return write_object(operand);
    case eok_assign:
      return write_assignment(node);
    case eok_question:
      write_infix(operand, " ? ");
      text_ << " : ";
      return write_operand(operand->next->next);
    case eok_subscript:
    case eok_vector_subscript:
      is_vector_type(operand->type) ? write_object(operand) : write_operand(operand);
      text_ << "[";
      write_expression(operand->next);
      text_ << "]";
      return;
    case eok_dot_field:
    case eok_points_to_field:
      return write_field(node, false);
    case eok_call:
      if (write_builtin_call(node)) return;
      return object_temporaries_.count(node) ? write_call_to_temporary(node, "") : write_call(node, [] {});
    case eok_va_start:
    case eok_va_arg:
    case eok_va_end:
    case eok_va_copy:
      text_ << va_text(op);
      write_va_list(operand);
      if (op == eok_va_copy || op == eok_va_start) text_ << ", ";
      if (op == eok_va_copy) write_va_list(operand->next);
      if (op == eok_va_start) text_ << names_.name_of(routine_->assoc_scope->last.parameter);
      if (op == eok_va_arg) {
        text_ << ", ";
        types_.write_type(node->type);
      }
      text_ << ")";
      return;
    default:
      cannot_write("this operator", node->operator_position);
  }
}

// A struct is cast to itself, or to a union with such a member.
void a_code_writer::write_cast(const an_expr_node* node) {
  const an_expr_node* operand = node->operands;
  if (is_class_struct_union_type(node->type) && f_skip_typerefs(node->type) == f_skip_typerefs(operand->type))
    return write_operand(operand);
  text_ << "(";
  types_.write_type(node->type);
  text_ << ")";
  const bool is_cut_pointer = is_ptr_or_ref_type(operand->type) && is_integral_type(node->type) &&
                              size_of_type(node->type) < size_of_type(operand->type);
  if (is_cut_pointer) text_ << "(unsigned long)";
  write_operand(operand);
}

// C has no assignment of arrays.
void a_code_writer::write_assignment(const an_expr_node* node) {
  const an_expr_node* target = node->operands;
  const an_expr_node* value = target->next;
  if (builds_result_in_target(node)) return write_call(value, [&] { write_object_address(target); });
  // What has no data may share its place with what has.
  if (f_skip_typerefs(target->type)->is_empty_class) return write_operand(value);
  if (!is_array_type(target->type)) {
    write_object(target);
    text_ << " = ";
    return write_operand(value);
  }
  text_ << "(void)memcpy((char *)";
  write_object_address(target);
  text_ << ", (char *)";
  if (value->kind == enk_constant) {
    text_ << "&";
    write_compound_literal(value->constant, target->type);
  } else {
    write_object_address(value);
  }
  text_ << ", " << size_of_type(target->type) << ")";
}

// ---- objects ----

void a_code_writer::write_variable(const a_variable* variable) {
  const std::string_view name = variable->is_function_result ? result_name : names_.name_of(variable);
  const bool is_place = variable->is_function_result || variable->is_parameter;
  if (is_place && is_passed_by_address(variable->type))
    text_ << "(*" << name << ")";
  else
    text_ << name;
}

// In an object that isn't an lvalue of C, it is reached through a pointer, unless only its value is wanted.
void a_code_writer::write_field(const an_expr_node* selection, bool as_object) {
  const an_expr_node* object = selection->operands;
  const a_field* field = object->next->field;
  const bool through_pointer = is_operation(selection, eok_points_to_field);
  if (is_found_by_offset(field)) {
    text_ << "(*(";
    types_.write_pointer_to(field->type);
    text_ << ")((char *)";
    through_pointer ? write_operand(object) : write_object_address(object);
    text_ << " + " << field->offset << "))";
    return;
  }
  const bool is_object = as_object && !through_pointer;
  const bool takes_address = is_object && !is_c_lvalue(object) && !is_field_selection(object);
  if (takes_address)
    write_object_address(object);
  else
    is_object ? write_object(object) : write_operand(object);
  text_ << (through_pointer || takes_address ? "->" : ".") << names_.name_of(field);
}

// The list may be known by another type: the front end's own, or that of its address.
void a_code_writer::write_va_list(const an_expr_node* list) {
  text_ << "*(" << builtin_va_list_name << " *)";
  write_object_address(list);
}

void a_code_writer::write_object(const an_expr_node* node) {
  if (is_field_selection(node)) return write_field(node, true);
  if (is_c_lvalue(node)) return write_operand(node);
  text_ << "(*";
  write_object_address(node);
  text_ << ")";
}

void a_code_writer::write_object_address(const an_expr_node* node) {
  check_stack();
  if (node->kind == enk_operation) {
    const an_expr_node* operand = node->operands;
    switch (node->operation.kind) {
      case eok_parens:
      case eok_lvalue:
        return write_object_address(operand);
      case eok_indirect:
      case eok_ref_indirect:
        return write_operand(operand);
      case eok_lvalue_cast:
      case eok_lvalue_adjust:
        text_ << "((";
        types_.write_pointer_to(node->type);
        text_ << ")";
        write_object_address(operand);
        text_ << ")";
        return;
      case eok_comma:
        text_ << "(";
        write_operand(operand);
        text_ << ", ";
        write_object_address(operand->next);
        text_ << ")";
        return;
      case eok_question:
        text_ << "(";
        write_operand(operand);
        text_ << " ? ";
        write_object_address(operand->next);
        text_ << " : ";
        write_object_address(operand->next->next);
        text_ << ")";
        return;
      default:
        break;
    }
  }
  if (object_temporaries_.count(node)) {
    write_call_to_temporary(node, "&");
  } else if (is_field_selection(node) || is_c_lvalue(node)) {
    text_ << "&";
    write_object(node);
  } else {
    text_ << "(";
    types_.write_declarator(node->type, "[1]", true);
    text_ << "){";
    write_operand(node);
    text_ << "}";
  }
}

// ---- calls ----

// Whether a temporary object is built for the argument.
static bool makes_object(const an_expr_node* argument) {
  while (argument->kind == enk_operation &&
         (argument->operation.kind == eok_cast || argument->operation.kind == eok_address_of ||
          argument->operation.kind == eok_reference_to))
    argument = argument->operands;
  return is_operation(argument, eok_comma) ||
         (is_operation(argument, eok_call) && is_passed_by_address(argument->type));
}

// Objects end in the reverse order of their construction, which C would choose as it likes.
void a_code_writer::write_call_with_ordered_arguments(const an_expr_node* call) {
  const std::string prefix = "__a" + std::to_string(++argument_depth_) + '_';
  const auto name = [&](int i) {
    return prefix + std::to_string(i);
  };  // in one piece: a line may end anywhere else
  text_ << "({ ";
  int count = 0;
  for (const an_expr_node* argument : each(call->operands->next)) {
    text_ << "__auto_type " << name(count++) << " = ";
    is_passed_by_address(argument->type) ? write_object_address(argument) : write_operand(argument);
    text_ << "; ";
  }
  write_operand(call->operands);
  text_ << "(";
  for (int i = 0; i < count; ++i) text_ << (i ? ", " : "") << name(i);
  text_ << "); })";
  --argument_depth_;
}

// An object that a function builds lies where `place` points to.
template <class WritePlace>
void a_code_writer::write_call(const an_expr_node* call, WritePlace write_place) {
  const an_expr_node* callee = call->operands;
  int objects = 0;
  for (const an_expr_node* argument : each(callee->next)) objects += makes_object(argument);
  if (objects > 1 && !is_passed_by_address(call->type)) return write_call_with_ordered_arguments(call);
  write_operand(callee);
  text_ << "(";
  std::string_view separator = "";
  if (is_passed_by_address(call->type)) {
    write_place();
    separator = ", ";
  }
  for (const an_expr_node* argument : each(callee->next)) {
    text_ << std::exchange(separator, ", ");
    is_passed_by_address(argument->type) ? write_object_address(argument) : write_operand(argument);
  }
  text_ << ")";
}

void a_code_writer::write_call_to_temporary(const an_expr_node* call, std::string_view prefix) {
  const std::string& temporary = object_temporaries_.at(call);
  text_ << "(";
  write_call(call, [&] { text_ << "&" << temporary; });
  text_ << ", " << prefix << temporary << ")";
}

}  // namespace fe
