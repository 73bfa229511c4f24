// Statements, and the bodies of routines.
#include "frontend/c_writer/attributes.h"
#include "frontend/c_writer/code.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/walk.h"
#include "frontend/il_text/il_text.h"
#include "frontend/types/passing.h"

namespace fe {
namespace {

// What a body needs declared at its top, in the order in which it is met.
class a_local_finder final : an_il_walker {
 public:
  explicit a_local_finder(const a_routine* routine) { traverse(routine->assoc_scope->assoc_block); }

  std::vector<const a_variable*> variables;
  std::vector<const an_expr_node*> calls;  // that return an object which has no place yet
  const a_variable* result = nullptr;

 private:
  void add(const a_variable* variable) {
    if (variable->is_function_result) result = variable;
    if (variable->is_function_result || variable->is_parameter || has_static_storage(variable)) return;
    if (known_.insert(variable).second) variables.push_back(variable);
  }

  bool enter_expr(an_expr_node* node) override {
    if (node->kind == enk_variable) add(node->variable);
    if (is_operation(node, eok_assign) && builds_result_in_target(node)) known_.insert(node->operands->next);
    if (is_operation(node, eok_call) && is_passed_by_address(node->type) && known_.insert(node).second)
      calls.push_back(node);
    return true;
  }

  bool enter_constant(a_constant* constant) override {
    if (constant->kind == ck_address && constant->address.kind == abk_variable)
      add(constant->address.variable);
    return true;
  }

  bool enter_statement(a_statement* statement) override {
    if (statement->kind == stmk_init && statement->dynamic_init->variable)
      add(statement->dynamic_init->variable);
    return true;
  }

  std::unordered_set<const void*> known_;
};

bool writes_nothing(const a_statement* statement) { return !statement || statement->kind == stmk_decl; }

const a_statement* last_of(const a_statement* statements) {
  while (statements && statements->next) statements = statements->next;
  return statements;
}

}  // namespace

void a_code_writer::write_condition(const an_expr_node* condition) {
  text_ << "(";
  write_expression(condition);
  text_ << ")";
}

void a_code_writer::write_body(const a_statement* statement) {
  const a_scoped_value deeper(text_.indent, text_.indent + 2);
  if (writes_nothing(statement))
    text_ << ";";
  else
    write_statement(statement);
}

void a_code_writer::write_statement(const a_statement* statement) {
  check_stack();
  if (writes_nothing(statement)) return;
  text_.set_output_position(statement->position);
  switch (statement->kind) {
    case stmk_expr:
      if (const auto value = value_temporaries_.find(statement); value != value_temporaries_.end())
        text_ << value->second << " = ";
      write_expression(statement->expr);
      text_ << ";";
      return;
    case stmk_if:
      return write_if(statement);
    case stmk_while:
      text_ << "while ";
      write_condition(statement->expr);
      return write_body(statement->loop_statement);
    case stmk_end_test_while:
      text_ << "do ";
      write_body(statement->loop_statement);
      text_ << " while ";
      write_condition(statement->expr);
      text_ << ";";
      return;
    case stmk_for:
      return write_for(statement);
    case stmk_switch:
      text_ << "switch ";
      write_condition(statement->expr);
      return write_body(statement->body_statement);
    case stmk_switch_case:
      return write_switch_case(statement);
    case stmk_goto:
      text_ << "goto " << names_.name_of(statement->label) << ";";
      return;
    case stmk_assigned_goto:
      text_ << "goto *";
      write_operand(statement->expr);
      text_ << ";";
      return;
    case stmk_label:
      text_ << names_.name_of(statement->label) << ":" << form_label_attributes(statement->label) << ";";
      return;
    case stmk_return:
      return write_return(statement);
    case stmk_block:
      text_ << "{";
      write_block_contents(statement);
      text_.set_output_position(statement->block->final_position);
      text_ << "}";
      return;
    case stmk_init:
      return write_dynamic_init(statement->dynamic_init);
    case stmk_asm:
      return write_asm_entry(statement->asm_entry);
    case stmk_empty:
    case stmk_decl:
      text_ << ";";
      return;
    case stmk_try_block:
      cannot_write("a try block", statement->position);
  }
}

// An `else` belongs to the last `if` before it.
void a_code_writer::write_if(const a_statement* statement) {
  text_ << "if ";
  write_condition(statement->expr);
  const bool needs_braces = statement->else_statement &&
                            !(statement->then_statement && statement->then_statement->kind == stmk_block);
  if (needs_braces) text_ << "{";
  write_body(statement->then_statement);
  if (needs_braces) text_ << "}";
  if (!statement->else_statement) return;
  text_ << " else ";
  write_body(statement->else_statement);
}

void a_code_writer::write_for(const a_statement* statement) {
  const a_for_loop& loop = *statement->for_loop;
  const bool has_beginning = loop.initialization || loop.for_init_scope;
  if (has_beginning) {
    text_ << "{";
    if (loop.for_init_scope) write_scope_entry(loop.for_init_scope);
    if (loop.initialization) write_block_contents(loop.initialization);
    text_.set_output_position(statement->position);
  }
  text_ << "for (; ";
  if (statement->expr) write_expression(statement->expr);
  text_ << "; ";
  if (loop.increment) write_expression(loop.increment);
  text_ << ")";
  write_body(statement->loop_statement);
  if (has_beginning) text_ << "}";
}

void a_code_writer::write_switch_case(const a_statement* statement) {
  const a_switch_case_entry& entry = *statement->case_entry;
  text_ << (entry.case_value ? "case " : "default");
  if (entry.case_value) write_constant(entry.case_value);
  if (entry.range_end) {
    text_ << " ... ";
    write_constant(entry.range_end);
  }
  text_ << ":";
  if (writes_nothing(statement->next)) text_ << ";";
}

// What the body has built as its result is returned without being mentioned.
void a_code_writer::write_return(const a_statement* statement) {
  const a_type* type = f_skip_typerefs(routine_->type)->return_type;
  if (is_passed_by_address(type)) {
    if (statement->expr) {
      text_ << "{*" << result_name << " = ";
      write_operand(statement->expr);
      text_ << "; return;}";
    } else {
      text_ << "return;";
    }
    return;
  }
  text_ << "return";
  if (statement->expr) {
    text_ << " ";
    write_expression(statement->expr);
  } else if (has_result_variable_) {
    text_ << " " << result_name;
  }
  text_ << ";";
}

// ---- blocks ----

// The scope of a function's body is entered with the function.
void a_code_writer::write_block_contents(const a_statement* block) {
  if (block->kind != stmk_block) return write_statement(block);
  const a_scoped_value deeper(text_.indent, text_.indent + 2);
  const a_scope* scope = block->block->assoc_scope;
  if (scope && scope->kind != sck_function) write_scope_entry(scope);
  for (const a_statement* statement : each(block->statements)) write_statement(statement);
}

// An automatic variable may have a constant value whenever its block is entered.
void a_code_writer::write_scope_entry(const a_scope* scope) {
  for (const a_variable* variable : each(scope->variables)) write_static_local(variable);
  for (const a_variable* variable : each(scope->nonstatic_variables)) {
    if (variable->init_kind == initk_static) write_initialization(variable, variable->initializer.constant);
    if (variable->init_kind == initk_zero) write_initialization(variable, nullptr);
  }
}

void a_code_writer::write_static_local(const a_variable* variable) {
  if (is_written_at_file_scope(variable)) return;
  text_.set_output_position(variable->source_corresp.decl_position);
  text_ << (variable->storage_class == sc_extern ? "extern " : "static ");
  write_variable_declaration(variable, variable->storage_class != sc_extern);
}

void a_code_writer::write_variable_declaration(const a_variable* variable, bool with_initializer) {
  const bool is_constant = has_static_storage(variable) && variable->init_kind == initk_static;
  if (variable->is_thread_local) text_ << "__thread ";
  types_.write_declarator(variable->type, names_.name_of(variable), !is_constant);
  if (variable->asm_name) text_ << form_asm_name(variable->asm_name);
  text_ << form_variable_attributes(variable);
  if (with_initializer && variable->init_kind == initk_static) {
    text_ << " = ";
    write_initializer(variable->initializer.constant, variable->type);
  }
  if (with_initializer && variable->init_kind == initk_zero) text_ << " = {0}";
  text_ << ";";
}

// Without a constant it is zero.
void a_code_writer::write_initialization(const a_variable* variable, const a_constant* constant) {
  text_.set_output_position(variable->source_corresp.decl_position);
  const bool has_parts = is_class_struct_union_type(variable->type) || is_vector_type(variable->type);
  if (!constant) {
    text_ << "(void)memset((char *)&";
    write_variable(variable);
    text_ << ", 0, sizeof(";
    write_variable(variable);
    text_ << "))";
  } else if (is_array_type(variable->type)) {
    text_ << "(void)memcpy((char *)&";
    write_variable(variable);
    text_ << ", (char *)&";
    write_compound_literal(constant, variable->type);
    text_ << ", sizeof(";
    write_variable(variable);
    text_ << "))";
  } else {
    write_variable(variable);
    text_ << " = ";
    has_parts ? write_compound_literal(constant, variable->type)
              : write_initializer(constant, variable->type);
  }
  text_ << ";";
}

void a_code_writer::write_dynamic_init(const a_dynamic_init* init) {
  switch (init->kind) {
    case dik_none:
      text_ << ";";
      return;
    case dik_zero:
      return write_initialization(init->variable, nullptr);
    case dik_expression:
      write_variable(init->variable);
      text_ << " = ";
      write_operand(init->expression);
      text_ << ";";
      return;
    default:
      return write_initialization(init->variable, init->constant);
  }
}

// The last statement gives the value, however many blocks are around it. GNU C wants it in the outermost one.
void a_code_writer::write_statement_expression(const an_expr_node* node) {
  const a_statement* last = last_of(node->statement->statements);
  const bool is_hidden = last && last->kind == stmk_block && !is_void_type(node->type);
  while (last && last->kind == stmk_block) last = last_of(last->statements);
  std::string value;
  text_ << "({";
  if (is_hidden && last && last->kind == stmk_expr) {
    value = value_temporaries_[last] = names_.new_temporary_name();
    types_.write_declarator(node->type, value, true);
    text_ << ";";
  }
  write_block_contents(node->statement);
  if (!value.empty()) text_ << value << ";";
  text_ << "})";
}

// ---- routines ----

void a_code_writer::write_routine_body(const a_routine* routine) {
  routine_ = routine;
  object_temporaries_.clear();
  value_temporaries_.clear();
  const a_scope* scope = routine->assoc_scope;
  const a_local_finder locals(routine);
  text_ << " {";
  const a_type* result = f_skip_typerefs(routine->type)->return_type;
  has_result_variable_ = locals.result && !is_passed_by_address(result);
  if (has_result_variable_) {
    types_.write_declarator(result, result_name, true);
    text_ << ";";
  }
  for (const a_variable* variable : locals.variables) {
    text_.set_output_position(variable->source_corresp.decl_position);
    write_variable_declaration(variable, false);
  }
  for (const an_expr_node* call : locals.calls) {
    const std::string& name = object_temporaries_[call] = names_.new_temporary_name();
    types_.write_declarator(call->type, name, true);
    text_ << ";";
  }
  write_scope_entry(scope);
  write_block_contents(scope->assoc_block);
  text_.set_output_position(scope->assoc_block->block->final_position);
  text_ << "}";
}

// ---- inline assembly ----

void a_code_writer::write_asm_entry(const an_asm_entry* entry) {
  text_ << "__asm__" << (entry->is_volatile ? " volatile" : "") << "(";
  write_constant(entry->asm_string);
  if (entry->operands || entry->clobbers || entry->gnu_asm_form) {
    for (const bool is_output : {true, false}) {
      std::string_view separator = " : ";
      for (const an_asm_operand* operand : each(entry->operands)) {
        if (operand->is_output_operand != is_output) continue;
        text_ << std::exchange(separator, ", ");
        if (operand->name) text_ << "[" << operand->name << "] ";
        text_ << '"' + std::string(operand->constraints_string) + '"' << " (";
        is_output ? write_object(operand->expr) : write_expression(operand->expr);
        text_ << ")";
      }
      if (separator == " : ") text_ << separator;
    }
    std::string_view separator = " : ";
    for (const a_named_register_list* clobber : each(entry->clobbers))
      text_ << std::exchange(separator, ", ") << '"' + std::string(clobber->name) + '"';
  }
  text_ << ");";
}

}  // namespace fe
