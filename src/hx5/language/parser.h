#pragma once
#include <initializer_list>
#include <vector>

#include "hx5/language/scanner.h"

namespace hx5 {

// Reads a text: functions become the program's, and what stands outside them comes back as a block.
class parser {
 public:
  parser(program&, scanner&);
  const tree& parse();

 private:
  using nodes = std::vector<const tree*>;
  struct nested;

  // ---- Tokens. The next one is read only when it is asked for, as its kind depends on declarations. ----
  const token& peek();
  token next();
  bool accept(int kind);
  token expect(std::initializer_list<int> kinds);
  // Behind an expression, where so many operators may stand that a message names nothing.
  token expect_after_expression(std::initializer_list<int> kinds);
  void end_of_line() { expect({EOL}); }
  void end_of_expression() { expect_after_expression({EOL}); }
  [[noreturn]] void unexpected(std::initializer_list<int> expected = {});

  // ---- Functions ----
  void function_definition();
  void parameters(function_record&);
  void parameter(function_record&);

  // ---- Statements. None comes back for an empty line or a bare declaration. ----
  tree* statement();
  tree* statement_by_kind();
  tree* variable();
  tree* label();
  tree* for_statement();
  const tree* loop_body();
  tree* counted_loop(const tree* start, bool has_scope);
  tree* if_statement();
  tree* while_statement();
  tree* repeat_statement();
  tree* print_statement();
  tree* return_statement();
  tree* instruction();
  tree* modifier();
  tree* expression_statement();
  tree* label_definition(const tree& name);
  // Up to the token that ends them, which isn't taken.
  const tree* statements(std::initializer_list<int> ends);
  void notice_asic(const tree&);

  // ---- Expressions ----
  const tree* expression(int level = 1);
  const tree* operand();
  const tree* suffixes(const tree*);
  const tree* identifier(const token&);
  const tree* choice(const tree* condition);
  const tree* components(const tree* of);
  const tree* slices();
  const tree* slice();
  void expressions(nodes&);

  tree* make(tree_kind, const nodes& = {}, uint32_t number = 0, uint8_t type = 0);
  const tree* literal(uint32_t number) { return make(tree_kind::literal, {}, number); }
  const tree* variable_of(const symbol&);

  program& program_;
  scanner& scanner_;
  token token_;
  bool has_token_ = false;
  int depth_ = 0;
  int blocks_ = 0;  // around the statement; outside all of them there are no labels
};

}  // namespace hx5
