// The grammar: a function for each construct, and a table of the operators' levels.
#include "hx5/language/parser.h"

namespace hx5 {
namespace {

using K = tree_kind;
using O = operation;

// From the loosest to the tightest. An operand takes in all operators of its level and above.
enum level : int {
  // The values are compared as numbers, and + 1 stands for the next tighter level: EITHER + 1 is
  // BOTH. A level put in between changes what such sums mean.
  ASSIGNMENT = 1,
  CLOSURE,
  CHOICE,
  EITHER,
  BOTH,
  BIT_OR,
  BIT_AND,
  EQUALITY,
  ORDER,
  SHIFT,
  SUM,
  PRODUCT,
  NOT,
  SUFFIX,
};

// One row tells expression() which node to build for a token. The operation ends up in the type of
// the node.
struct binary_operator {
  int token;
  level at;
  K kind;
  O operation = O::add;
  // If set, the right operand may hold operators of the same level: a = b = c is a = (b = c).
  // Otherwise it stops before them: a - b - c is (a - b) - c.
  bool groups_right = false;
};
constexpr binary_operator binary_operators[] = {
    {'=', ASSIGNMENT, K::assign, O::add, true},
    {CADD, ASSIGNMENT, K::compound, O::add, true},
    {CSUB, ASSIGNMENT, K::compound, O::sub, true},
    {CMUL, ASSIGNMENT, K::compound, O::mul, true},
    {CDIV, ASSIGNMENT, K::compound, O::div, true},
    {CSHL, ASSIGNMENT, K::compound, O::shl, true},
    {CSHR, ASSIGNMENT, K::compound, O::shr, true},
    {CSAR, ASSIGNMENT, K::compound, O::sar, true},
    {CBAND, ASSIGNMENT, K::compound, O::bit_and, true},
    {CBOR, ASSIGNMENT, K::compound, O::bit_or, true},
    {CBXOR, ASSIGNMENT, K::compound, O::bit_xor, true},
    {CAND, ASSIGNMENT, K::compound, O::both, true},
    {COR, ASSIGNMENT, K::compound, O::either, true},
    {CXOR, ASSIGNMENT, K::compound, O::one_of, true},
    {CMIN, ASSIGNMENT, K::compound, O::min, true},
    {CMAX, ASSIGNMENT, K::compound, O::max, true},
    {MIN, CHOICE, K::binary, O::min, true},
    {MAX, CHOICE, K::binary, O::max, true},
    {DOR, EITHER, K::binary, O::either},
    {DXOR, EITHER, K::binary, O::one_of},
    {DAND, BOTH, K::binary, O::both},
    {'|', BIT_OR, K::binary, O::bit_or},
    {'^', BIT_OR, K::binary, O::bit_xor},
    {'&', BIT_AND, K::binary, O::bit_and},
    {DEQ, EQUALITY, K::binary, O::equal},
    {NEQ, EQUALITY, K::binary, O::not_equal},
    {'<', ORDER, K::binary, O::less},
    {'>', ORDER, K::binary, O::greater},
    {LEQ, ORDER, K::binary, O::less_equal},
    {GEQ, ORDER, K::binary, O::greater_equal},
    {SHL, SHIFT, K::binary, O::shl},
    {SHR, SHIFT, K::binary, O::shr},
    {SAR, SHIFT, K::binary, O::sar},
    {'+', SUM, K::binary, O::add},
    {'-', SUM, K::binary, O::sub},
    {'*', PRODUCT, K::binary, O::mul},
    {'/', PRODUCT, K::binary, O::div},
    {'%', PRODUCT, K::binary, O::mod},
};

// The operand of a prefix reaches as far as tighter operators do: -a * b is -(a * b).
struct prefix_operator {
  int token;
  // The lowest level the operand may take in, as passed to expression(). It is an int because the
  // sum of a level and 1 is one.
  int operand;  // level
  O operation;
};
// Some tokens are in the table above as well; the position decides. Where an operand is due, this
// table is asked. SUFFIX is tighter than the binary operators, so !a + b is (!a) + b, while !a[0]
// is !(a[0]).
constexpr prefix_operator prefix_operators[] = {
    {MIN, CHOICE, O::min},         {MAX, CHOICE, O::max},          {DOR, EITHER + 1, O::either},
    {DXOR, EITHER + 1, O::one_of}, {DAND, BOTH + 1, O::both},      {'|', BIT_OR + 1, O::bit_or},
    {'^', BIT_OR + 1, O::bit_xor}, {'&', BIT_AND + 1, O::bit_and}, {'+', SUM + 1, O::add},
    {'-', SUM + 1, O::negate},     {'*', PRODUCT + 1, O::mul},     {'!', SUFFIX, O::logical_not},
    {'~', SUFFIX, O::complement},  {BITS, SUFFIX, O::bits},
};

template <class Rows>
auto find_row(const Rows& rows, int token) {
  for (const auto& row : rows)
    if (row.token == token) return &row;
  // The cast gives both returns the same pointer type, which auto needs. A null pointer says that
  // the token has no row.
  return static_cast<decltype(&rows[0])>(nullptr);
}

}  // namespace

// Counts how deeply the text nests.
struct parser::nested {
  explicit nested(parser& p) : parser_(p) {
    // Both expression() and statements() hold a guard while they call themselves through other
    // functions. The limit keeps deeply nested text from using up the stack.
    if (++parser_.depth_ > program::max_height) et_error("NESTED", "the text nests too deeply");
  }
  ~nested() { --parser_.depth_; }
  parser& parser_;
};

parser::parser(program& p, scanner& s) : program_(p), scanner_(s) {}

// ---- Tokens ----

const token& parser::peek() {
  // A token is read when it is first asked for, not earlier. This matters because declarations and
  // set_asic() can come between two tokens.
  if (!has_token_) token_ = scanner_.next();
  has_token_ = true;
  return token_;
}

token parser::next() {
  peek();
  // The token stays in token_, so setting the flag again is enough to put it back, as operand()
  // does. The caller gets a copy, since the next peek() overwrites it.
  has_token_ = false;
  return token_;
}

bool parser::accept(int kind) {
  if (peek().kind != kind) return false;
  has_token_ = false;
  return true;
}

// The order of the kinds is that of the error message. unexpected() must not return, as there is
// no token to give back.
token parser::expect(std::initializer_list<int> kinds) {
  for (int kind : kinds)
    if (peek().kind == kind) return next();
  unexpected(kinds);
}

// Behind an expression an operator could follow too, so the error names the token found and lists
// none that were expected.
token parser::expect_after_expression(std::initializer_list<int> kinds) {
  for (int kind : kinds)
    if (peek().kind == kind) return next();
  unexpected();
}

void parser::unexpected(std::initializer_list<int> expected) {
  std::string message = "syntax error, unexpected " + token_name(peek().kind);
  // The first kind is joined with ", expecting ", later ones with " or ". With no kinds the
  // message ends behind the unexpected token.
  const char* separator = ", expecting ";
  for (int kind : expected) {
    message += separator + token_name(kind);
    separator = " or ";
  }
  et_error("SYNTAX", "at token '" + std::string(peek().text) + "'\n    parse error: " + message + "\n");
}

tree* parser::make(K kind, const nodes& items, uint32_t number, uint8_t type) {
  // Nodes and their item arrays are taken from the program's trees, so the parser frees none of
  // them, and the vector of items can go after the call.
  tree* node = program_.trees().take<tree>(1);
  *node = {};
  node->kind = kind;
  node->type = type;
  node->number = number;
  node->place = scanner_.tree_place();
  node->count = static_cast<uint32_t>(items.size());
  if (!items.empty()) {
    node->items = program_.trees().take<const tree*>(items.size());
    std::copy(items.begin(), items.end(), node->items);
    // A node is one higher than its highest item. Items may be null and are skipped.
    for (const tree* item : items)
      if (item && item->height >= node->height) node->height = static_cast<uint16_t>(item->height + 1);
    // The guard on nesting doesn't see a chain such as a + b + c, which grows in a loop, yet its
    // tree gets one level higher with each operator. Hence the second check.
    if (node->height > program::max_height) et_error("NESTED", "the text nests too deeply");
  }
  return node;
}

// ---- Functions ----

static bool starts_statement(int kind) {
  // parse() and statements() ask here before they call statement(). A token that is to begin a
  // statement or an operand has to be listed here or among the prefixes, or it is refused before
  // its own case is reached.
  constexpr int others[] = {EOL, VAR,      LABEL, FOR,  IF,   WHILE, REPEAT, PRINT, RETURN,   OPCODE, OPCODE0,
                            NUM, VARIDENT, IDENT, INCR, DECR, '(',   '[',    '.',   ASSIGNED, RSLICE, '#'};
  for (int other : others)
    if (kind == other) return true;
  return find_row(prefix_operators, kind) != nullptr;
}

const tree& parser::parse() {
  nodes outside;
  while (peek().kind != END_OF_INPUT) {
    // Functions are taken up only here. Their tokens don't start a statement, so a definition
    // inside a block is a syntax error. They go to the program and leave nothing in the tree of
    // the outer lines.
    if (peek().kind == FUNCTION || peek().kind == SHADER)
      function_definition();
    else if (!starts_statement(peek().kind))
      unexpected({END_OF_INPUT});
    else if (const tree* line = statement())
      outside.push_back(line);
  }
  return *make(K::block, outside);
}

void parser::function_definition() {
  function_record function{};
  function.is_shader = next().kind == SHADER;
  symbol& name = *expect({IDENT}).name;
  // Parameters and body are read between entering and leaving the function, so that their
  // variables belong to it. The record is complete only after leave_function() and is then moved
  // away.
  program_.enter_function();
  if (peek().kind != EOL) {
    // Brackets need at least one parameter; a function without any is written without them.
    expect({'('});
    parameters(function);
  }
  end_of_line();
  ++blocks_;
  function.body = statements({END});
  --blocks_;
  next();
  end_of_line();
  program_.leave_function(function);
  program_.define_function(name, std::move(function));
}

void parser::parameters(function_record& function) {
  do parameter(function);
  while (accept(','));
  expect({')'});
}

void parser::parameter(function_record& function) {
  using C = parameter_class;
  // Brackets around a single parameter make it optional. They enclose its class and its [] as
  // well, so the closing one is expected last.
  const bool is_optional = accept('(');
  C kind = C::any;
  switch (peek().kind) {
    case REG:
      kind = C::reg;
      break;
    case TEMP:
      kind = C::temporary;
      break;
    case PARAM:
      kind = C::numeric;
      break;
    case FUNCTION:
      kind = C::function;
      break;
  }
  if (kind != C::any) next();
  // Without a class the token could have been a class or a name, so the error lists nothing.
  // Behind a class just a name can follow, and expect() says so.
  if (peek().kind != IDENT && kind == C::any) unexpected();
  symbol& name = *expect({IDENT}).name;
  uint32_t flags = parameter::flags(kind) | (is_optional ? parameter::optional : 0);
  if (accept('[')) {
    expect({']'});
    flags |= parameter::whole;
  }
  peek();  // is read before the name is declared
  program_.declare_variable(name);
  if (is_optional) expect({')'});
  // The flags are added in the order in which the parameters are declared.
  function.parameters.push_back(flags);
}

// ---- Statements ----

const tree* parser::statements(std::initializer_list<int> ends) {
  const nested guard(*this);
  nodes all;
  for (;;) {
    // The token that ends the block is left for the caller, which may have to tell END from ELSE.
    // The end of the input starts no statement, so a block without its end fails here instead of
    // looping on.
    for (int end : ends)
      if (peek().kind == end) return make(K::block, all);
    if (!starts_statement(peek().kind)) unexpected(ends);
    if (const tree* one = statement()) all.push_back(one);
  }
}

// An error in a statement is told of the line where it begins.
tree* parser::statement() {
  // The first token has to be read before the place is asked for. make() notes the place reached
  // when a node is built, which for a statement over several lines is its end, so it is replaced
  // below.
  peek();
  const uint32_t place = scanner_.tree_place();
  tree* result = statement_by_kind();
  if (result) result->place = place;
  return result;
}

tree* parser::statement_by_kind() {
  switch (peek().kind) {
    case EOL:
      next();
      return nullptr;
    case VAR:
      return variable();
    case LABEL:
      return label();
    case FOR:
      return for_statement();
    case IF:
      return if_statement();
    case WHILE:
      return while_statement();
    case REPEAT:
      return repeat_statement();
    case PRINT:
      return print_statement();
    case RETURN:
      return return_statement();
    case OPCODE:
    case OPCODE0:
      return instruction();
    default:
      return expression_statement();
  }
}

// The slot is looked up while parsing, so the name has to be declared first and its block must
// still be open.
const tree* parser::variable_of(const symbol& name) { return make(K::variable, {}, program_.slot_of(name)); }

tree* parser::variable() {
  next();
  symbol& name = *expect({IDENT, VARIDENT}).name;
  const tree* start = nullptr;
  if (peek().kind != EOL) {
    // The line end can't match here, as it was ruled out above; it is listed for the error
    // message.
    expect({EOL, '='});
    start = expression();
    end_of_expression();
  } else {
    end_of_line();
  }
  // Declared after its start value was read, so in var x = x + 1 the x on the right is not yet the
  // new one. Without a start value there is no tree.
  program_.declare_variable(name);
  return start ? make(K::assign, {variable_of(name), start}) : nullptr;
}

tree* parser::label() {
  next();
  symbol& name = *expect({IDENT}).name;
  const tree* count = nullptr;
  if (peek().kind != EOL) {
    expect({EOL, '['});
    count = expression();
    expect_after_expression({']'});
  }
  end_of_line();
  program_.declare_variable(name);
  // A label without a size is a vector of one. The labels are made when the assignment runs, so in
  // a loop every pass makes new ones.
  if (!count) count = literal(1);
  return make(K::assign, {variable_of(name), make(K::new_labels, {count})});
}

tree* parser::for_statement() {
  next();
  // Without VAR the loop uses something that exists already, and the token behind the first
  // expression tells a counted loop from one over values.
  if (!accept(VAR)) {
    const tree* first = expression();
    if (accept(';')) return counted_loop(first, false);
    expect_after_expression({IN});
    const tree* values = expression();
    end_of_expression();
    program_.enter_block();
    return make(K::for_each, {first, values, loop_body()});
  }

  symbol& name = *expect({IDENT}).name;
  if (expect({IN, '='}).kind == '=') {
    // The start is read before the block is entered and the name declared, so it can't refer to
    // the loop's own variable. The values of the other form are read early for the same reason.
    const tree* start = expression();
    expect_after_expression({';'});
    program_.enter_block();
    program_.declare_variable(name);
    return counted_loop(make(K::assign, {variable_of(name), start}), true);
  }
  const tree* values = expression();
  end_of_expression();
  program_.enter_block();
  program_.declare_variable(name);
  // Looked up before loop_body() leaves the block in which the variable is declared.
  const tree* variable = variable_of(name);
  return make(K::for_each, {variable, values, loop_body()});
}

// Up to the line that ends the loop, and the block that was entered for its variables.
const tree* parser::loop_body() {
  // While blocks_ is above zero, a name followed by a colon can define a label;
  // expression_statement() asks for it.
  ++blocks_;
  const tree* body = statements({END});
  next();
  end_of_line();
  --blocks_;
  program_.leave_block();
  return body;
}

// From the condition on.
tree* parser::counted_loop(const tree* start, bool has_scope) {
  const tree* condition = expression();
  expect_after_expression({';'});
  const tree* step = expression();
  end_of_expression();
  // loop_body() leaves one block, so one must be open by now. With a variable of its own the loop
  // has entered it already, before the condition and the step, which may use the variable.
  if (!has_scope) program_.enter_block();
  return make(K::for_loop, {start, condition, step, loop_body()});
}

tree* parser::if_statement() {
  // Conditions and blocks take turns, and a block without a condition comes last for else. So if,
  // elsif and else give five parts, and an odd count means that there is an else.
  nodes parts;
  ++blocks_;
  while (peek().kind == IF || peek().kind == ELSIF) {
    next();
    parts.push_back(expression());
    end_of_expression();
    // A variable of a block is still seen by the condition behind it.
    if (parts.size() > 1) program_.leave_block();
    // One block is open at a time: the first condition makes parts 1 long and leaves nothing, the
    // second makes it 3 long and leaves the block before. The last one is left at the end.
    program_.enter_block();
    parts.push_back(statements({END, ELSE, ELSIF}));
  }
  if (accept(ELSE)) {
    end_of_line();
    program_.leave_block();
    program_.enter_block();
    parts.push_back(statements({END}));
  }
  next();
  end_of_line();
  --blocks_;
  program_.leave_block();
  return make(K::choose, parts);
}

tree* parser::while_statement() {
  next();
  // Read before the block is entered, so the condition doesn't see variables of the body.
  const tree* condition = expression();
  end_of_expression();
  program_.enter_block();
  return make(K::while_loop, {condition, loop_body()});
}

tree* parser::repeat_statement() {
  next();
  end_of_line();
  program_.enter_block();
  ++blocks_;
  const tree* body = statements({UNTIL});
  next();
  // Here the block is still open: unlike that of a while loop, this condition can use variables
  // declared in the body.
  const tree* condition = expression();
  end_of_expression();
  --blocks_;
  program_.leave_block();
  return make(K::repeat_loop, {body, condition});
}

tree* parser::print_statement() {
  next();
  nodes values;
  expressions(values);
  end_of_line();
  return make(K::print, values);
}

tree* parser::return_statement() {
  next();
  nodes values;
  if (peek().kind != EOL) values.push_back(expression());
  end_of_expression();
  return make(K::return_value, values);
}

tree* parser::instruction() {
  // Kept as a copy, because the name is needed after the operands have been read.
  const token name = next();
  nodes items;
  if (name.kind == OPCODE) expressions(items);
  // Operands and modifiers share one list, operands first. The node's type holds the number of
  // modifiers: five items with a type of 2 are three operands and two modifiers. As the type has
  // eight bits, more than 255 are refused.
  const size_t operands = items.size();
  while (peek().kind != EOL) items.push_back(modifier());
  end_of_line();
  const size_t modifiers = items.size() - operands;
  if (modifiers > UINT8_MAX) et_error("OPMODS", "too many modifiers");
  return make(K::instruction, items, program_.keep_string(name.name->text), static_cast<uint8_t>(modifiers));
}

tree* parser::modifier() {
  const int kind = peek().kind;
  // Opcodes and declared variables are accepted too, so a modifier keeps working when its name has
  // another meaning elsewhere.
  if (kind != IDENT && kind != OPCODE && kind != VARIDENT) unexpected({EOL});
  const uint32_t name = program_.keep_string(next().name->text);
  if (!accept(':')) return make(K::modifier, {}, name);
  return make(K::modifier, {expression()}, name);
}

tree* parser::expression_statement() {
  const tree* value = expression();
  // What stands before the colon may be a whole expression, such as an element of a vector of
  // labels. Outside blocks the colon is left and becomes a syntax error.
  if (blocks_ > 0 && accept(':')) return label_definition(*value);
  end_of_expression();
  notice_asic(*value);
  return make(K::expression, {value});
}

// A name that nothing has declared becomes a label. Uses that came before are told.
tree* parser::label_definition(const tree& name) {
  const tree* label = &name;
  // Undeclared names are parsed as functions, see identifier(). If no function has been defined by
  // that name, it is declared as a label now and the tree refers to its variable instead.
  if (name.kind == K::function && !program_.function(name.number).is_defined) {
    symbol& s = *program_.function(name.number).name;
    program_.declare_label(s);
    label = variable_of(s);
  }
  tree* definition = make(K::define_label, {label});
  if (peek().kind == EOL) {
    next();
    return definition;
  }
  // A statement on the label's line. It can't have a label of its own.
  const int blocks = std::exchange(blocks_, 0);
  // This is null for a variable without a start value; then the definition stands alone.
  const tree* rest = statement();
  blocks_ = blocks;
  return rest ? make(K::block, {definition, rest}) : definition;
}

// The names behind a line asic(NAME) are those of that chip, though the line runs later.
void parser::notice_asic(const tree& call) {
  // The function and one argument make two items. The argument has to be a literal of the asic
  // kind: with a variable the chip isn't known yet, and the scanner stays as it is.
  if (call.kind != K::call || call.count != 2 || call[0].kind != K::function) return;
  if (program_.function(call[0].number).name->text != "asic") return;
  if (call[1].kind == K::literal && call[1].type == static_cast<uint8_t>(value_kind::asic))
    scanner_.set_asic(static_cast<int>(call[1].number));
}

// ---- Expressions ----

void parser::expressions(nodes& all) {
  // Values are added behind what the list holds already; suffixes() puts the called function there
  // first.
  do all.push_back(expression());
  while (accept(','));
}

const tree* parser::expression(int lowest) {
  const nested guard(*this);
  const tree* left = operand();
  // Operators of the given level or tighter are taken in, and looser ones are left to the caller.
  // In a - b * c + d the minus reads its right side from PRODUCT on, gets b * c and stops at the
  // plus. The loop then makes (a - b * c) the left side of the plus.
  for (;;) {
    const int kind = peek().kind;
    if (kind == '?' && lowest <= CHOICE) {
      next();
      left = choice(left);
    } else if ((kind == INCR || kind == DECR) && lowest <= ASSIGNMENT) {
      next();
      // The number 0 marks a step written behind its operand; operand() sets 1 for one in front.
      left = suffixes(make(K::step, {left}, 0, static_cast<uint8_t>(kind == INCR ? O::add : O::sub)));
    } else if (const binary_operator* o = find_row(binary_operators, kind); o && o->at >= lowest) {
      next();
      const tree* right = expression(o->groups_right ? o->at : o->at + 1);
      left = make(o->kind, {left, right}, 0, static_cast<uint8_t>(o->operation));
    } else {
      return left;
    }
  }
}

const tree* parser::choice(const tree* condition) {
  // The colon closes the middle part, so it may hold a looser expression. The last part starts at
  // CHOICE: it takes in a further choice, but stops before an assignment.
  const tree* yes = expression();
  expect_after_expression({':'});
  return make(K::choice, {condition, yes, expression(CHOICE)});
}

const tree* parser::operand() {
  const token t = next();
  // Returned without suffixes(), as the operand has taken its suffixes itself: -a[0] negates the
  // element.
  if (const prefix_operator* o = find_row(prefix_operators, t.kind))
    return make(K::prefix, {expression(o->operand)}, 0, static_cast<uint8_t>(o->operation));

  const tree* value = nullptr;
  switch (t.kind) {
    case INCR:
    case DECR: {
      const tree* variable = expression(ASSIGNMENT);
      return make(K::step, {variable}, 1, static_cast<uint8_t>(t.kind == INCR ? O::add : O::sub));
    }
    case '#':
      return make(K::closure, {expression(CHOICE)});
    case NUM:
      // The token says itself which kind of node it makes, with its number and type.
      value = make(t.tree, {}, t.number, t.type);
      break;
    case IDENT:
    case VARIDENT:
      value = identifier(t);
      break;
    case '(':
      // Brackets leave no node of their own; they only shape the tree.
      value = expression();
      expect_after_expression({')'});
      break;
    case '[':
      value = slices();
      break;
    case RSLICE:
      value = make(K::registers, {slices()}, t.number);
      break;
    case '.':
      expect({'['});
      value = components(nullptr);
      break;
    case ASSIGNED: {
      expect({'('});
      const symbol& name = *expect({VARIDENT}).name;
      expect({')'});
      value = make(K::assigned, {}, program_.slot_of(name));
      break;
    }
    default:
      // unexpected() names the token that peek() gives. Without this it would read on and name the
      // one behind.
      has_token_ = true;  // again
      unexpected();
  }
  return suffixes(value);
}

const tree* parser::suffixes(const tree* value) {
  // Each suffix wraps what came before, from left to right: f(a)[0] is an index of a call.
  for (;;) {
    if (accept('(')) {
      nodes call = {value};
      if (peek().kind != ')') expressions(call);
      expect({')'});
      value = make(K::call, call);
    } else if (accept('[')) {
      value = make(K::index, {value, slices()});
    } else if (accept('.')) {
      if (accept('['))
        value = components(value);
      else
        value = make(K::swizzle, {value, literal(expect({SWIZZLE, '['}).number)});
    } else {
      return value;
    }
  }
}

const tree* parser::identifier(const token& t) {
  if (t.kind == VARIDENT) return variable_of(*t.name);
  const uint32_t i = program_.function_of(*t.name);
  tree* use = make(K::function, {}, i);
  function_record& function = program_.function(i);
  // The use is recorded while the meaning of the name is open, since it may still turn out to be a
  // label. That is why the tree is not const here.
  if (!function.is_defined) function.uses.push_back({use, program_.generation()});
  return use;
}

// One to four, up to the closing bracket. Of a value, the first says which component is meant.
const tree* parser::components(const tree* of) {
  nodes all;
  if (of) all.push_back(of);
  // With a value in front the list holds five items, else four. After the fourth component a comma
  // is not taken, so the closing bracket is missed and reported.
  const size_t most = all.size() + 4;
  do all.push_back(expression());
  while (all.size() < most && accept(','));
  expect({']'});
  return make(of ? K::swizzle : K::components, all);
}

const tree* parser::slices() {
  nodes all;
  do all.push_back(slice());
  while (accept(','));
  expect({']'});
  // Even a single slice gets a list node, so those who evaluate it find the same shape.
  return make(K::list, all);
}

// first, first:last, first:step:last, and those without a last.
const tree* parser::slice() {
  const tree* first = expression();
  if (!accept(':')) return first;
  auto ends = [&] { return peek().kind == ',' || peek().kind == ']'; };
  // The step is put second in each form, 1 if it isn't written, so evaluation needs no further
  // cases: 2:5 becomes 2, 1, 5 and 0:2:6 stays 0, 2, 6. Without a last number the node has two
  // items and the size of the vector decides.
  if (ends()) return make(K::open_range, {first, literal(1)});
  const tree* second = expression();
  if (!accept(':')) return make(K::range, {first, literal(1), second});
  if (ends()) return make(K::open_range, {first, second});
  return make(K::range, {first, second, expression()});
}

}  // namespace hx5
