// Shows expressions, statements and scopes in a form close to C, with nothing left implicit.
#include "frontend/il_text/debug_display.h"

#include "frontend/host/memory.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il_text/il_text.h"

namespace fe {
namespace {

// Writes expressions as strings and statements as indented lines. db_expression recurses through
// the operands and puts each operation in parentheses, so precedence never has to be worked out.
// db_statement and db_scope each start an_il_lister, whose list overloads walk statements, scopes,
// variables and routines, append to one text and keep the current depth. The two halves call each
// other: statements contain expressions, and a statement inside an expression gets a lister of its
// own that starts again at depth zero.
constexpr const char* db_operator_names[] = {
#define OPERATOR(kind, text) text,
#include "frontend/il/operators.def"
    "last"};

// An empty list still gives "()", so a call without arguments remains recognizable as a call.
std::string list_text(const an_expr_node* first) {
  std::string text;
  for (const an_expr_node* node : each(first)) text += db_expression(node) + (node->next ? ", " : "");
  return '(' + text + ')';
}

// The forms with a syntax of their own are tried first; what is left is laid out by the number of
// operands. The outer parentheses come from db_expression.
std::string operation_text(const an_expr_node& node) {
  const an_expr_operator_kind op = node.operation.kind;
  const std::string name = db_operator_names[op];
  const an_expr_node* first = node.operands;
  // The first operand is the function called and the rest of the chain its arguments.
  if (op == eok_call) return db_expression(first) + list_text(first->next);
  if (op == eok_subscript || op == eok_vector_subscript)
    return db_expression(first) + '[' + db_expression(first->next) + ']';
  if (op == eok_vector_proj) return db_expression(first) + name + node.component_selector;
  // The target type is taken from the node itself. This must precede the count of operands, or a
  // cast would be shown as an ordinary unary operator.
  if (is_cast_operation_node(&node)) return '(' + form_type(node.type) + ')' + db_expression(first);
  switch (list_length(first)) {
    case 1:
      return name + ' ' + db_expression(first);
    case 2:
      return db_expression(first) + ' ' + name + ' ' + db_expression(first->next);
    // Three or more operands, or none, are listed like arguments after the operator's name.
    default:
      return name + list_text(first);
  }
}

std::string optional_expression(const an_expr_node* expr) { return expr ? db_expression(expr) : ""; }
std::string optional_initializer(const a_dynamic_init* init) {
  return init ? ':' + db_dynamic_initializer(init) : "";
}

// The arguments stand right after the keyword, apart from the initializer: new(p) T[n]:init. An
// array form without a count has empty brackets, as in delete[](p).
std::string new_delete_text(const a_new_delete_supplement& node) {
  const std::string brackets = node.is_array ? '[' + optional_expression(node.count) + ']' : "";
  if (!node.is_new) return "delete" + brackets + list_text(node.arguments);
  return "new" + list_text(node.arguments) + ' ' + form_type(node.type) + brackets +
         optional_initializer(node.dynamic_init);
}

// The flags are tested before the name, so labels that serve break and continue show their role.
std::string label_name(const a_label& label) {
  if (label.break_label || label.switch_break_label) return "<break>";
  return label.continue_label ? "<continue>" : form_name(label.source_corresp);
}

// Collects the listing of one statement or scope. Use a fresh one for each listing, since the text
// is never cleared.
class an_il_lister {
 public:
  std::string text;

  void list(const a_statement* statement) {
    check_stack();
    // A missing body or initialization adds no line.
    if (!statement) return;
    switch (statement->kind) {
      case stmk_block:
        return list_block(*statement);
      case stmk_if:
        list_nested("if " + db_expression(statement->expr), statement->then_statement);
        if (statement->else_statement) list_nested("else", statement->else_statement);
        return;
      case stmk_while:
        return list_nested("while " + db_expression(statement->expr), statement->loop_statement);
      case stmk_end_test_while:
        // The condition follows the body, at the depth of the "do".
        list_nested("do", statement->loop_statement);
        return line("while " + db_expression(statement->expr));
      case stmk_for:
        // The initialization is a statement and gets lines of its own ahead of the loop, which is
        // why the head starts with "for ;".
        list(statement->for_loop->initialization);
        return list_nested("for ; " + optional_expression(statement->expr) + "; " +
                               optional_expression(statement->for_loop->increment),
                           statement->loop_statement);
      case stmk_try_block:
        line("try");
        // These statements stay at the depth of "try", while the handlers' bodies go one deeper.
        for (const a_statement* inner : each(statement->statements)) list(inner);
        for (const a_handler* handler : each(statement->handlers))
          list_nested("catch " + (handler->parameter ? form_name(handler->parameter->source_corresp) : "..."),
                      handler->statement);
        return;
      case stmk_switch:
        return list_nested("switch " + db_expression(statement->expr), statement->body_statement);
      // Nothing is printed, because list_block shows a block's variables from its scope.
      case stmk_decl:
        return;
      default:
        return line(simple_statement_text(*statement));
    }
  }

  void list(const a_scope& scope) {
    for (const a_variable* variable : each(scope.variables)) list(*variable, "static ");
    for (const a_variable* variable : each(scope.nonstatic_variables)) list(*variable, "");
    // A routine without a scope has no body to list, and the overload for routines reads the scope
    // unchecked.
    for (const a_routine* routine : each(scope.routines))
      if (routine->assoc_scope) list(*routine);
  }

 private:
  static std::string simple_statement_text(const a_statement& statement) {
    switch (statement.kind) {
      case stmk_expr:
        return db_expression(statement.expr);
      case stmk_goto:
        return "goto " + label_name(*statement.label);
      case stmk_assigned_goto:
        return "goto *" + db_expression(statement.expr);
      case stmk_label:
        return label_name(*statement.label) + ':';
      case stmk_return:
        return statement.expr ? "return " + db_expression(statement.expr) : "return";
      case stmk_switch_case:
        return case_text(*statement.case_entry);
      case stmk_init:
        return "init " + form_name(statement.dynamic_init->variable->source_corresp) + " = " +
               db_dynamic_initializer(statement.dynamic_init);
      case stmk_asm:
        return "asm " + form_constant(*statement.asm_entry->asm_string);
      default:
        return ";";
    }
  }

  static std::string case_text(const a_switch_case_entry& entry) {
    // An entry without a value is the default. One with an end of range reads "case 1 ... 5:".
    if (!entry.case_value) return "default:";
    return "case " + form_constant(*entry.case_value) +
           (entry.range_end ? " ... " + form_constant(*entry.range_end) : "") + ':';
  }

  void line(const std::string& content) { text.append(2 * depth_, ' ').append(content).push_back('\n'); }

  // A block as body has its braces one step in and its statements two: under an "if" at depth 0,
  // "{" follows 2 blanks and the statements 4.
  void list_nested(const std::string& head, const a_statement* body) {
    line(head);
    ++depth_;
    list(body);
    --depth_;
  }

  void list_block(const a_statement& block, const a_scope* scope = nullptr) {
    line("{");
    ++depth_;
    // A routine passes its own scope; other blocks use the one attached to them, which may be
    // null. Variables come out before the statements that use them.
    if (!scope) scope = block.block->assoc_scope;
    if (scope) list(*scope);
    for (const a_statement* statement : each(block.statements)) list(statement);
    --depth_;
    line("}");
  }

  void list(const a_variable& variable, const char* storage) {
    // Blocks raise the depth before they list their scope, so depth 0 occurs only for the scope
    // given to db_scope. There the variable's storage class overrides the word passed in, unless
    // it is static.
    const bool is_file_scope = depth_ == 0;
    if (is_file_scope && variable.storage_class != sc_static)
      storage = variable.storage_class == sc_extern ? "extern " : "";
    // The constant may be read just for this kind of initialization; variables initialized
    // otherwise are shown without a value.
    line(storage + form_declaration(variable.type, form_name(variable.source_corresp)) +
         (variable.init_kind == initk_static ? " = " + form_constant(*variable.initializer.constant) : ""));
  }

  // "__kernel" takes precedence over "static". Without a block, the declaration stands alone.
  void list(const a_routine& routine) {
    const char* head = routine.is_ocl_kernel                ? "__kernel "
                       : routine.storage_class == sc_static ? "static "
                                                            : "";
    line(head + form_declaration(routine.type, form_name(routine.source_corresp)));
    if (const a_statement* body = routine.assoc_scope->assoc_block) list_block(*body, routine.assoc_scope);
  }

  // Increases are paired with decreases around the nested call, so a list call leaves the depth as
  // it found it.
  int depth_ = 0;
};

}  // namespace

const char* db_operator_name(an_expr_operator_kind op) { return db_operator_names[op]; }

// The pointer must not be null; callers for which it is optional go through optional_initializer.
// Kinds not named here are read as holding a constant.
std::string db_dynamic_initializer(const a_dynamic_init* init) {
  switch (init->kind) {
    case dik_none:
      return "<no-init>";
    case dik_zero:
      return "<zero-init>";
    case dik_constructor:
      return form_name(init->object->constructor->source_corresp) + list_text(init->object->arguments);
    case dik_bitwise_copy:
    case dik_expression:
      return db_expression(init->expression);
    default:
      return form_constant(*init->constant);
  }
}

std::string db_expression(const an_expr_node* expr) {
  // Operands, initializers and nested statements all lead back here, so deep trees use much stack.
  check_stack();
  switch (expr->kind) {
    case enk_operation:
      return '(' + operation_text(*expr) + ')';
    case enk_constant:
      return form_constant(*expr->constant);
    case enk_variable:
      return form_qualified_name(expr->variable->source_corresp);
    case enk_field:
      return form_name(expr->field->source_corresp);
    case enk_routine:
      return form_qualified_name(expr->routine->source_corresp);
    case enk_temp_init:
      return "temp(" + form_type(expr->type) + "):(" + db_dynamic_initializer(expr->dynamic_init) + ')';
    case enk_statement:
      // The nested listing keeps its line breaks, and its indentation starts from zero whatever
      // surrounds it.
      return '(' + db_statement(expr->statement) + ')';
    case enk_reuse_value:
      return "<reused value>";
    case enk_new_delete:
      return '(' + new_delete_text(*expr->new_delete) + ')';
    case enk_lambda:
      return "lambda" + optional_initializer(expr->lambda->closure_init);
    case enk_typeid:
      return "typeid(" +
             (expr->typeid_operand->expr ? db_expression(expr->typeid_operand->expr)
                                         : form_type(expr->typeid_operand->type)) +
             ')';
    case enk_throw:
      return "throw" + optional_initializer(expr->throw_supplement->dynamic_init);
    case enk_error:
      break;
  }
  return "<error>";
}

std::string db_statement(const a_statement* statement) {
  an_il_lister lister;
  lister.list(statement);
  return lister.text;
}

std::string db_scope(const a_scope* scope) {
  an_il_lister lister;
  lister.list(*scope);
  return lister.text;
}

}  // namespace fe
