// Running programs: statements, calls and variables.
#include <algorithm>
#include <cstdio>
#include <ostream>

#include "hx5/assemble/instruction.h"
#include "hx5/language/program.h"

namespace hx5 {

using K = tree_kind;

// Counts how deeply evaluations nest.
struct program::deeper {
  // A destructor doesn't run for an object whose constructor throws, so the count is taken back by
  // hand before the error. Statements, expressions, targets and calls share this one count, so
  // mixed nesting is bounded as well.
  explicit deeper(program& p) : program_(p) {
    if (++program_.running_ > max_depth) {
      --program_.running_;
      et_error("NESTED", "calls nest too deeply");
    }
  }
  ~deeper() { --program_.running_; }
  program& program_;
};

// The size of what an index is taken of, while the index is evaluated.
struct program::hint_scope {
  // The old hint is put back on leaving, so an index within an index finds its own size again
  // afterwards. run() sets -1 this way, which keeps a caller's hint out of the function called.
  hint_scope(program& p, int hint) : program_(p), before_(p.hint_) { p.hint_ = hint; }
  ~hint_scope() { program_.hint_ = before_; }
  program& program_;
  int before_;
};

// The variables and labels of a function that runs.
struct program::frame_scope {
  // Opens a new frame at the end of the shared vectors. If the caller has 3 locals from 0 and the
  // function needs 2, the vector grows to 5 and frame_ becomes 3. The memory is charged first, so
  // an error thrown there leaves the frames as they were.
  frame_scope(program& p, size_t locals, size_t labels)
      : program_(p),
        frame_(p.frame_),
        label_frame_(p.label_frame_),
        bytes_(2 * (locals + labels) * sizeof(value)) {
    p.memory_.take(bytes_);
    p.frame_ = p.locals_.size();
    p.locals_.resize(p.frame_ + locals);
    p.label_frame_ = p.labels_.size();
    // Labels get fresh numbers in each frame, so a function expanded twice, or one that calls
    // itself, doesn't define the same label again.
    for (size_t i = 0; i < labels; ++i) p.labels_.emplace_back(value_kind::label, p.next_label_++);
  }
  // The vectors must be cut while the program's frame_ still tells where this frame starts. Were
  // the caller's frame restored first, the caller's own variables would be cut off too.
  ~frame_scope() {
    program_.locals_.resize(program_.frame_);
    program_.labels_.resize(program_.label_frame_);
    program_.frame_ = frame_;
    program_.label_frame_ = label_frame_;
    program_.memory_.give_back(bytes_);
  }
  program& program_;
  // Where the caller's frames start, and how much memory to give back.
  size_t frame_, label_frame_, bytes_;
};

// Directs instructions, labels and settings to one build while a shader is written. The former
// build comes back at the end, so a program can make a shader in the middle of another one.
struct program::build_scope {
  build_scope(program& p, shader_build& build) : program_(p), before_(p.build_) { p.build_ = &build; }
  ~build_scope() { program_.build_ = before_; }
  program& program_;
  shader_build* before_;
};

void program::too_long() { et_error("STEPS", "the program runs too long"); }

static void no_value() { et_error("NULLIN", "invalid input can't be promoted"); }

// ---- Statements ----

void program::execute(const tree& statement) {
  const deeper guard(*this);
  spend();
  // A block is left out, as its statements each set their own place.
  if (statement.kind != K::block) blame(statement.place);
  switch (statement.kind) {
    case K::block:
      return execute_list(statement);
    case K::while_loop:
      return while_loop(statement);
    case K::repeat_loop:
      return repeat_loop(statement);
    case K::for_loop:
      return for_loop(statement);
    case K::for_each:
      return for_each(statement);
    case K::choose:
      return choose(statement);
    case K::instruction:
      return instruction(statement);
    case K::define_label:
      return define_labels(statement);
    case K::return_value:
      // A return only leaves its value in returned_ and raises returns_. The lists and loops
      // around it see the flag and stop, and run() then takes the value and lowers the flag. A
      // return without a value leaves an empty one.
      returned_ = statement.count ? evaluate(statement[0]) : value();
      returns_ = true;
      return;
    case K::print: {
      std::string line;
      for (uint32_t i = 0; i < statement.count; ++i) print(evaluate_present(statement[i]), line);
      spend(500 + line.size());  // writing takes its time
      *ctx_.printed << line << '\n';
      return;
    }
    case K::expression: {
      const K kind = statement[0].kind;
      // Only the outermost node is looked at, so a sum with a call inside it is warned of too. It
      // is still evaluated after the warning, and the high charge lets a loop around such a
      // statement use up its steps quickly.
      if (kind != K::call && kind != K::new_labels && kind != K::step && kind != K::assign &&
          kind != K::compound) {
        spend(10000);
        et_warning(ctx_, "SIDEFX", "expression without side effects used as a statement");
      }
      evaluate(statement[0]);
      return;
    }
    default:  // a declaration with its first value
      evaluate(statement);
  }
}

void program::execute_list(const tree& block) {
  // The flag is tested before each statement, so nothing after a return runs. It also means that a
  // flag left raised would make the next list run nothing at all.
  for (uint32_t i = 0; i < block.count && !returns_; ++i) execute(block[i]);
}

// A vector is true if at least one element isn't zero, so an empty one is false. For reals the
// sign bit is ignored: -0.0 is the word 0x80000000 and counts as false, while 0.5, or 0x3F000000,
// counts as true.
bool program::is_true(const tree& condition) {
  const value result = evaluate(condition);
  if (!result.is_number()) et_error("NOTCND", "bad condition type");
  const uint32_t sign = result.is(value_kind::real) ? 0x80000000 : 0;
  for (uint32_t word : result)
    if (word & ~sign) return true;
  return false;
}

void program::while_loop(const tree& loop) {
  // The flag is tested first, so the condition isn't evaluated again after a return in the body.
  // The body moves the place, which is set back so that errors in the condition point at the loop.
  while (!returns_ && is_true(loop[0])) {
    execute(loop[1]);
    blame(loop.place);
  }
}

void program::repeat_loop(const tree& loop) {
  // The body runs at least once, and the loop ends when the condition becomes true. After a return
  // the condition is not evaluated.
  do execute(loop[0]);
  while (!returns_ && !is_true(loop[1]));
}

// The children are the start, the condition, the step and the body, in this order. A return in the
// body leaves before the step, so the step's side effects don't happen then.
void program::for_loop(const tree& loop) {
  evaluate(loop[0]);
  while (is_true(loop[1])) {
    execute(loop[3]);
    if (returns_) return;
    blame(loop.place);
    evaluate(loop[2]);
  }
}

void program::for_each(const tree& loop) {
  // The vector is evaluated once, before the first round, but the target is looked up anew for
  // each element, so an index in it is evaluated every time. An empty vector runs no round and
  // leaves the target unassigned.
  const value all = evaluate_present(loop[1]);
  for (size_t i = 0; i < all.size() && !returns_; ++i) {
    assign(find_target(loop[0]), value(all.kind(), all[i]));
    execute(loop[2]);
    blame(loop.place);
  }
}

void program::choose(const tree& parts) {
  // Conditions and bodies alternate, and an odd part at the end is the body for when no condition
  // holds. With 5 parts, 0 and 2 are tested and 4 is the fallback. With 4 parts, i ends at 4 and
  // nothing runs.
  uint32_t i = 0;
  for (; i + 1 < parts.count; i += 2)
    if (is_true(parts[i])) return execute(parts[i + 1]);
  if (i < parts.count) execute(parts[i]);
}

void program::instruction(const tree& node) {
  instruction_text text;
  text.name = string(node.number);
  text.place = node.place;
  // The children are the operands followed by the modifiers, and node.type counts the modifiers.
  // With 7 children and a type of 2, children 0 to 4 are operands, and 5 and 6 are modifiers. A
  // modifier without a child gets an empty value.
  const uint32_t operands = node.count - node.type;
  text.operands.reserve(operands);
  for (uint32_t i = 0; i < operands; ++i) text.operands.push_back(evaluate_present(node[i]));
  for (uint32_t i = operands; i < node.count; ++i)
    text.modifiers.push_back(
        {string(node[i].number), node[i].count ? evaluate_present(node[i][0]) : value()});
  spend(100);  // what it costs to encode it
  hx5_gen_opcode(*this, text);
}

void program::define_labels(const tree& definition) {
  // A vector of labels has every one of its elements defined here. A value of another kind, or
  // none, ends in the error.
  const value labels = evaluate(definition[0]);
  if (!labels.is(value_kind::label)) et_error("NLABEL", "non-label used in a label definition");
  for (uint32_t label : labels) build_->define_label(label);
}

// ---- Expressions ----

value program::evaluate(const tree& node) {
  const deeper guard(*this);
  spend();
  switch (node.kind) {
    case K::literal:
      return value(static_cast<value_kind>(node.type), node.number);
    case K::register_pair: {
      value pair(memory_, value_kind::reg, 2);
      uint32_t* codes = pair.edit();
      codes[0] = node.number;
      codes[1] = node.number + 1;
      return pair;
    }
    case K::capability:
      // Numbers from ASIC_SHADER_TYPE up stand for themselves, counted from there. The others are
      // looked up for the chip that is set at this moment, so the same expression can change its
      // value once asic() has been called.
      return value(value_kind::integer, node.number >= ASIC_SHADER_TYPE
                                            ? node.number - ASIC_SHADER_TYPE
                                            : asic_capbyid(ctx_.asic, static_cast<int>(node.number)));
    case K::variable:
      return read(node.number);
    case K::function:
      if (!functions_[node.number].is_defined)
        et_error("UNDEFF",
                 "undefined function reference '" + std::string(functions_[node.number].name->text) + "'");
      return value(value_kind::function, node.number);
    case K::assigned:
      // Asks slot_at() and not read(), which would raise an error for just the variables that this
      // is meant to answer 0 for.
      return value(value_kind::integer, slot_at(node.number) ? 1 : 0);
    case K::range:
    case K::open_range:
      return range(node);
    case K::list:
      return list(node);
    case K::registers:
      return registers(node);
    case K::components:
      return components(node);
    case K::swizzle:
      return swizzle(node);
    case K::closure:
      return make_closure(node[0]);
    case K::new_labels:
      return new_labels(node);
    case K::choice:
      return choice(node);
    case K::index:
      return index(node);
    case K::prefix:
      return prefix(node.op(), evaluate(node[0]));
    case K::binary: {
      // The left side is evaluated in a statement of its own because C++ doesn't fix the order in
      // which arguments are evaluated. Without it, side effects of the two operands could happen
      // in either order.
      value left = evaluate(node[0]);
      return binary(node.op(), std::move(left), evaluate(node[1]));
    }
    case K::assign: {
      // The target is found before the right side is evaluated, so an index in it uses the values
      // from before the right side's side effects. The result is also the value of the expression,
      // which makes assignments chain.
      const target to = find_target(node[0]);
      value result = evaluate(node[1]);
      assign(to, result);
      return result;
    }
    case K::compound: {
      const target to = find_target(node[0]);
      // The right side is evaluated before the target is read. If it calls a function that changes
      // the target, the operation works on the changed value.
      value right = evaluate(node[1]);
      value result = binary(node.op(), read_target(to), std::move(right));
      assign(to, result);
      return result;
    }
    case K::step:
      return step(node);
    case K::call: {
      // The callee comes first and then the arguments from left to right. Each has to have a
      // value, so an empty one can't be passed to stand for an omitted argument.
      const value callee = evaluate_present(node[0]);
      std::vector<value> arguments;
      for (uint32_t i = 1; i < node.count; ++i) arguments.push_back(evaluate_present(node[i]));
      return call(callee, arguments);
    }
    default:
      et_error("INT006", "internal error");
  }
}

value program::evaluate_present(const tree& node) {
  value result = evaluate(node);
  if (!result) no_value();
  return result;
}

value program::step(const tree& node) {
  const target to = find_target(node[0]);
  value old = read_target(to);
  value result = arithmetic(node.op(), old, value(value_kind::integer, 1));
  assign(to, result);
  // node.number tells which value the expression has. If i is 5 and the step adds, i becomes 6
  // either way, and the result is 6 with the number set and 5 without it.
  return node.number ? result : old;
}

// ---- Variables ----

value& program::slot_at(uint32_t slot) {
  const size_t i = slot & slot::number;
  if (slot & slot::global) return globals_[i];
  return slot & slot::label ? labels_[label_frame_ + i] : locals_[frame_ + i];
}

const value& program::read(uint32_t slot) {
  const value& result = slot_at(slot);
  if (!result) et_error("UNDEFV", "variable read before written");
  return result;
}

void program::set_global(std::string_view name, const value& v) {
  symbol& s = find_symbol(name);
  while (depth_ > 0) leave_block();  // left open by an error
  // All blocks have been left by now, so the name is declared at the outermost level and not as a
  // variable of some block.
  declare_variable(s);
  slot_at(slot_of(s)) = v;
}

// Finds where to write without writing. A target is either a whole variable, which needn't have a
// value yet, or a list of elements, each given by a pair of words: the slot and the index in it.
// Indexes are evaluated here, so each find_target() call repeats their side effects.
program::target program::find_target(const tree& node) {
  const deeper guard(*this);
  switch (node.kind) {
    case K::variable:
      return {true, node.number, {}};
    case K::index:
      return indexed_target(node);
    case K::list:
      return listed_target(node);
    case K::choice:
      return chosen_target(node);
    default:
      et_error("LVALUE", "lvalue expected");
  }
}

// A variable as the list of its elements.
program::target program::elements_of(const target& t) {
  if (!t.is_variable) return t;
  const value& v = slot_at(t.slot);
  if (!v) et_error("LSLICE", "cannot obtain an lvalue slice of an unassigned variable");
  value elements(memory_, value_kind::integer, 2 * v.size());
  uint32_t* out = elements.edit();
  // A variable in slot 7 with 3 elements becomes the words 7, 0, 7, 1, 7, 2.
  for (uint32_t i = 0; i < v.size(); ++i) {
    *out++ = t.slot;
    *out++ = i;
  }
  return elements_of(elements);
}

program::target program::indexed_target(const tree& node) {
  const target base = find_target(node[0]);
  if (base.is_variable && !slot_at(base.slot))
    et_error("LSLICE", "cannot obtain an lvalue slice of an unassigned variable");
  // The size is copied out before the index is evaluated, as a call in the index may move or
  // change the variable.
  const size_t size = base.is_variable ? slot_at(base.slot).size() : base.size();
  const value chosen = indexes(node[1], size);
  value elements(memory_, value_kind::integer, 2 * chosen.size());
  uint32_t* out = elements.edit();
  // Each index picks from what the base stands for, so indexes can follow each other. If the base
  // is elements 4 to 7 of slot 3, index 1 copies its second pair, 3 and 5, which is element 5 of
  // the variable.
  for (uint32_t i : chosen) {
    if (i >= size) et_error("MAXIDX", "array index/slice exceeds size");
    *out++ = base.is_variable ? base.slot : base.elements[2 * i];
    *out++ = base.is_variable ? i : base.elements[2 * i + 1];
  }
  return elements_of(elements);
}

program::target program::listed_target(const tree& node) {
  std::vector<target> parts;
  size_t size = 0;
  for (uint32_t i = 0; i < node.count; ++i) {
    parts.push_back(elements_of(find_target(node[i])));
    // This counts words and not elements, so it isn't doubled below. A variable of 2 elements and
    // a single element make 4 + 2 = 6 words.
    size += parts.back().elements.size();
  }
  value elements(memory_, value_kind::integer, size);
  uint32_t* out = elements.edit();
  for (const target& part : parts) out = std::copy(part.elements.begin(), part.elements.end(), out);
  return elements_of(elements);
}

program::target program::chosen_target(const tree& node) {
  value condition = evaluate(node[0]);
  if (!condition.is_number()) et_error("ARITHT", "arithmetics can be done only on floats or ints");
  // From here on a nonzero word means that the condition was false, which is why the tests below
  // pick `no` for it.
  condition = prefix(operation::logical_not, std::move(condition));
  target yes = find_target(node[1]), no = find_target(node[2]);
  // Two whole variables stay whole, so the chosen one may still be unassigned, and the assignment
  // may give it another size or kind. Otherwise both sides have to be split into elements, which
  // needs them to have values.
  if (yes.is_variable && no.is_variable && condition.size() > 0) return condition[0] ? no : yes;

  yes = elements_of(yes);
  no = elements_of(no);
  constexpr const char* message = "array sizes for operator arguments do not match";
  const size_t size = paired(paired(yes.size(), no.size(), message), condition.size(), message);
  value elements(memory_, value_kind::integer, 2 * size);
  uint32_t* out = elements.edit();
  // A side or a condition of one element is used for all positions. With the condition {1, 0},
  // turned into {0, 1} above, two elements in `yes` and one in `no`, the result is the first
  // element of `yes` and then the only one of `no`.
  for (size_t i = 0; i < size; ++i) {
    const target& from = condition[condition.size() == 1 ? 0 : i] ? no : yes;
    const size_t at = from.size() == 1 ? 0 : i;
    *out++ = from.elements[2 * at];
    *out++ = from.elements[2 * at + 1];
  }
  return elements_of(elements);
}

value program::read_target(const target& t) {
  if (t.is_variable) return read(t.slot);
  if (t.size() == 0) return value(memory_, value_kind::integer, 0);
  spend(t.size());
  value_kind common = value_kind::none;
  // The first pass finds the common kind and the second one copies. Integers mixed with reals give
  // reals, whatever their order. Other kinds, such as registers, must all be the same.
  for (size_t i = 0; i < t.size(); ++i) {
    const value_kind kind = read(t.elements[2 * i]).kind();
    const bool are_numbers = common <= value_kind::real && kind <= value_kind::real;
    if (common == value_kind::none || (are_numbers && kind == value_kind::real))
      common = kind;
    else if (common != kind && !are_numbers)
      et_error("LVTYPE", "l-value elements have to share common type");
  }
  value result(memory_, common, t.size());
  uint32_t* out = result.edit();
  for (size_t i = 0; i < t.size(); ++i) {
    const value& from = read(t.elements[2 * i]);
    const uint32_t at = t.elements[2 * i + 1];
    // The variable may have become shorter since the target was found, for example through the
    // right side of a compound assignment, so the index is checked again.
    if (at >= from.size()) et_error("MAXIDX", "array index/slice exceeds size");
    out[i] = common == value_kind::real && from.is(value_kind::integer)
                 ? as_word(static_cast<float>(static_cast<int32_t>(from[at])))
                 : from[at];
  }
  return result;
}

// A whole variable takes a value of any kind and size, even an empty one. Elements keep the kind
// and size of their variable: integers are converted for a real variable, but a real isn't
// accepted by an integer one.
void program::assign(const target& to, const value& v) {
  if (to.is_variable) {
    slot_at(to.slot) = v;
    return;
  }
  if (!v) no_value();
  spend(to.size());
  if (v.size() != 1 && v.size() != to.size())
    et_error("ASZMIS", "array sizes for assignment arguments do not match");
  for (size_t i = 0; i < to.size(); ++i) {
    value& variable = slot_at(to.elements[2 * i]);
    const uint32_t at = to.elements[2 * i + 1];
    if (at >= variable.size()) et_error("MAXIDX", "array index/slice exceeds size");
    // A single value is written to every element of the target. If the target names an element
    // twice, the later word stays.
    uint32_t word = v[v.size() == 1 ? 0 : i];
    if (variable.is(value_kind::real) && v.is(value_kind::integer))
      word = as_word(static_cast<float>(static_cast<int32_t>(word)));
    else if (variable.kind() != v.kind())
      et_error("NOPROM", "bad type");
    variable.edit()[at] = word;
  }
}

// ---- Calls ----

void program::run_top_level(const tree& body) {
  const frame_scope frame(*this, most_outside_, most_labels_);
  execute(body);
  // A return outside of functions ends just this body. With the flag left raised, the next list of
  // statements would run nothing.
  returns_ = false;
}

value program::call(std::string_view name) {
  const function_record& f = functions_[function_of(find_symbol(name))];
  if (!f.is_defined) et_error("UNDEFF", "undefined function reference '" + std::string(name) + "'");
  std::vector<value> none;
  return call(value(value_kind::function, static_cast<uint32_t>(f.name->function)), none);
}

value program::call(const value& callee, std::vector<value>& arguments) {
  if (callee.is(value_kind::closure)) {
    if (!arguments.empty()) et_error("CLSCAL", "closure call parameters are not supported");
    if (callee.size() != 1) et_error("CLSCAL", "vector closure calls are not supported");
    return call_closure(callee[0]);
  }
  if (!callee.is(value_kind::function) || callee.size() == 0) et_error("INT011", "internal error");

  const function_record& f = functions_[callee[0]];
  check_arguments(f, arguments);
  // A vector for a parameter that doesn't take it whole means one call per element, as does a
  // vector of functions. For f({1, 2, 3}, 5) the count is 3, and f(1, 5), f(2, 5) and f(3, 5) are
  // called. An empty vector gives a count of 0, so no call is made.
  bool is_mapped = callee.size() != 1;
  size_t count = callee.size();
  for (size_t i = 0; i < arguments.size(); ++i) {
    if (f.parameters[i] & parameter::whole || arguments[i].size() == 1) continue;
    if (is_mapped && arguments[i].size() != count)
      et_error("VFCALL", "vector function call arguments have to match array size");
    is_mapped = true;
    count = arguments[i].size();
  }
  return is_mapped ? call_each(callee, arguments, count) : run(f, arguments);
}

void program::check_arguments(const function_record& f, const std::vector<value>& arguments) {
  if (arguments.size() > f.parameters.size()) et_error("FUNARG", "too many arguments in call to function");
  auto wrong = [](size_t i, const char* what) { et_error("FUNARG", "argument " + std::to_string(i) + what); };
  for (size_t i = 0; i < f.parameters.size(); ++i) {
    // A missing argument is accepted only for an optional parameter. The messages count arguments
    // from 0.
    if (i >= arguments.size()) {
      if (!(f.parameters[i] & parameter::optional)) wrong(i, " is not optional");
      continue;
    }
    const value& v = arguments[i];
    switch (parameter::class_of(f.parameters[i])) {
      case parameter_class::any:
        break;
      case parameter_class::numeric:
        if (!v.is_number()) wrong(i, " has to be numeric");
        break;
      case parameter_class::reg:
      case parameter_class::temporary:
        if (!v.is(value_kind::reg)) wrong(i, " has to be a register");
        break;
      case parameter_class::function:
        if (!v.is(value_kind::function) && !v.is(value_kind::closure))
          wrong(i, " has to be a function pointer or closure");
        break;
      case parameter_class::integer:
        if (!v.is(value_kind::integer)) wrong(i, " has to be integer");
        break;
    }
  }
}

// One call for each element of the arguments that have several.
value program::call_each(const value& callee, std::vector<value>& arguments, size_t count) {
  // If the callee is a vector, its first function decides which arguments are split. The split
  // arguments are then checked against each function on its own, while a single function has
  // already been checked by call().
  const std::vector<uint32_t> parameters = functions_[callee[0]].parameters;
  value result(memory_, value_kind::unset, count);
  for (size_t i = 0; i < count; ++i) {
    std::vector<value> one = arguments;
    for (size_t a = 0; a < one.size(); ++a)
      if (!(parameters[a] & parameter::whole) && one[a].size() != 1)
        one[a] = value(arguments[a].kind(), arguments[a][i]);
    const function_record& f = functions_[callee[callee.size() == 1 ? 0 : i]];
    if (callee.size() != 1) check_arguments(f, one);
    const value element = run(f, one);
    // A call may return nothing and is then passed over. The first call that returns an element
    // sets the kind of the result. If there is none, the kind stays unset.
    if (!element || element.size() == 0) continue;
    if (element.size() != 1)
      et_error("VFCALL", "vector function call has to return exactly one element per instance");
    if (result.is(value_kind::unset)) result.set_kind(element.kind());
    if (!result.is(element.kind()))
      et_error("VFCALL", "vector function call has to return the same type in each instance");
    result.edit()[i] = element[0];
  }
  return result;
}

value program::run(const function_record& f, std::vector<value>& arguments) {
  const deeper guard(*this);
  const hint_scope no_hint(*this, -1);
  spend();
  if (f.native) {
    // Omitted optional arguments become empty values here, so a native can test a[1] without
    // looking at the size. It gets its name as well, as one native may serve several names, and
    // reads it as a C string, so the text has to end with a zero.
    arguments.resize(f.parameters.size());
    return f.native(*this, f.name->text.data(), arguments);
  }

  // A shader has a clause of its own, but inside another it is expanded in its place.
  const bool opens_clause = f.is_shader && !build_->in_clause();
  if (opens_clause) {
    if (!build_->takes_clauses) et_error("CLCALL", "cf/alu/fetch clauses cannot be called directly");
    build_->start_clause();
  }
  const hx5_place caller = ctx_.place;
  {
    const frame_scope frame(*this, f.locals, f.labels);
    // The parameters are the first locals of the new frame, so f.locals must not be less than
    // their number. Omitted ones stay empty and can be asked for as unassigned. The arguments are
    // moved, so the caller's vector is used up.
    std::move(arguments.begin(), arguments.end(), locals_.begin() + static_cast<ptrdiff_t>(frame_));
    execute(*f.body);
  }
  ctx_.place = caller;
  if (opens_clause) build_->end_clause();
  // A body that ends without a return gives an empty value. Lowering the flag lets the caller's
  // statements go on, and the exchange leaves no old value behind for a later return.
  if (!returns_) return {};
  returns_ = false;
  return std::exchange(returned_, {});
}

// ---- Closures ----

value program::make_closure(const tree& node) {
  // The call isn't made now, but its callee and arguments are evaluated now and bound. A
  // function's name alone is bound without arguments. Another expression is just evaluated, such
  // as a variable that already holds a closure.
  if (node.kind != K::function && node.kind != K::call) return evaluate(node);
  std::vector<value> call;
  if (node.kind == K::function) {
    call.push_back(evaluate(node));
  } else {
    for (uint32_t i = 0; i < node.count; ++i) call.push_back(evaluate_present(node[i]));
  }
  return value(value_kind::closure, keep_closure(std::move(call)));
}

// Keeps each distinct call once and gives its number. f(-0.0) and f(0.0) have different keys and
// so different numbers, but the same `same`: for f(-0.0), the plain f(0.0) is kept first, say as
// 0, then f(-0.0) as 1, with min(0, 1) = 0.
uint32_t program::keep_closure(std::vector<value> call) {
  spend(200);
  std::string key;
  std::vector<value> plain = call;  // with 0.0 for -0.0, and closures that are the same replaced by the first
  bool is_plain = true, is_unique = false;
  for (value& v : plain) {
    // Kind and size go before the words, so that arguments {1}, {2, 3} and {1, 2}, {3} don't get
    // the same key.
    const uint32_t head[] = {static_cast<uint32_t>(v.kind()), static_cast<uint32_t>(v.size())};
    key.append(reinterpret_cast<const char*>(head), sizeof head);
    key.append(reinterpret_cast<const char*>(v.begin()), v.size() * sizeof(uint32_t));
    for (size_t i = 0; i < v.size(); ++i) {
      uint32_t same = v[i];
      if (v.is(value_kind::shader)) is_unique = true;
      if (v.is(value_kind::real)) {
        // Only a NaN differs from itself. A call with one counts as unique, as does a call with a
        // shader or with a closure that is unique itself, and its `same` is then its own number.
        is_unique |= as_float(same) != as_float(same);
        if (same == 0x80000000) same = 0;
      } else if (v.is(value_kind::closure)) {
        is_unique |= closures_[same].is_unique;
        same = closures_[same].same;
      }
      if (same == v[i]) continue;
      is_plain = false;
      v.edit()[i] = same;
    }
  }
  if (auto found = closure_of_.find(key); found != closure_of_.end()) return found->second;

  memory_.take(sizeof(closure) + call.size() * sizeof(value) + 2 * key.size() + 256);
  // The plain call is kept first, as it may be a new one.
  const uint32_t first = is_plain || is_unique ? UINT32_MAX : keep_closure(std::move(plain));
  // The number is taken after the plain call has been kept, as that may have added a closure to
  // the list.
  const auto made = static_cast<uint32_t>(closures_.size());
  closures_.push_back({std::move(call), std::min(first, made), is_unique});
  closure_of_.emplace(std::move(key), made);
  return made;
}

value program::call_closure(uint32_t i) {
  const std::vector<value>& bound = closures_[i].call;
  // The arguments are copied because run() moves them into its frame, and the closure may be
  // called again.
  std::vector<value> arguments(bound.begin() + 1, bound.end());
  return call(bound[0], arguments);
}

void program::refer_to_call(const value& closure, uint32_t place) {
  const auto& [call, same, is_unique] = closures_[closure[0]];
  if (call[0].is(value_kind::function) && !functions_[call[0][0]].is_shader)
    et_error("CALLCT", "bad clause type instantiated");
  build_->refer_to_call(same, is_unique, place);
}

// ---- Shaders ----

hx5_shader program::compile(std::string_view name) {
  const symbol& s = find_symbol(name);
  if (s.function < 0 || !functions_[s.function].is_defined)
    et_error("UNDEFF", "undefined function reference '" + std::string(name) + "'");
  return write_shader(value(value_kind::function, static_cast<uint32_t>(s.function)));
}

hx5_shader program::write_shader(const value& function) {
  shader_build build(memory_);
  build.takes_clauses = true;
  const build_scope scope(*this, build);
  std::vector<value> none;
  call(function, none);
  // The number of calls is read anew in each round, as a call that is written may refer to further
  // ones. If the function refers to B and only B refers to C, the loop starts with one call and
  // ends after two.
  for (size_t i = 0; i < build.calls(); ++i) {
    build.start_call(i);
    call_closure(build.call(i));
  }
  build.takes_clauses = false;

  hx5_shader shader;
  shader.asic = ctx_.asic;
  shader.code = build.link([this](uint32_t place) { blame(place); });
  ctx_.place = {};
  shader.settings = build.settings;
  // A type that the program has set is kept, and a guess is made only without one. If the guess
  // finds none either, no registers are packed.
  if (shader.settings.type == HX5_NO_TYPE) shader.settings.type = hx5_guess_shader_type(shader);
  if (shader.settings.type != HX5_NO_TYPE) pack_registers(shader.settings.type, shader);
  et_check_warnings(ctx_);
  return shader;
}

uint32_t program::make_shader(const value& from) {
  hx5_shader shader;
  // A shader that is passed in is copied into a new entry, so the caller can pack other registers
  // for the copy while the one passed in stays as it was.
  if (from.is(value_kind::shader) && from.size() == 1)
    shader = shaders_[from[0]];
  else if (from.is(value_kind::function) || from.is(value_kind::closure))
    shader = write_shader(from);
  else
    et_error("BADTYP", "shaders can be generated from clauses or closures");
  memory_.take(sizeof shader + shader.code.size() * sizeof(uint32_t));
  shaders_.push_back(std::move(shader));
  return static_cast<uint32_t>(shaders_.size() - 1);
}

// ---- Printing ----

static void print_shader_record(const hx5_shader& shader, hx5_text& out) {
  bprintf(out, "NUM_SGPRS %d\nNUM_VGPRS %d\n", shader.settings.sgpr_count, shader.settings.vgpr_count);
  // Two words go on a line, after the index of the first, which counts words and not bytes. Three
  // words give a line at 000000 with two and a line at 000002 with one, which the last condition
  // ends.
  for (size_t i = 0; i < shader.code.size(); ++i) {
    if (i % 2 == 0) bprintf(out, "@%06zx", i);
    bprintf(out, " %08x", shader.code[i]);
    if (i % 2 == 1 || i + 1 == shader.code.size()) bprintf(out, "\n");
  }
  for (const reg_write& r : shader.registers) bprintf(out, "REG_WRITE %04X %08X\n", r.address, r.value);
}

static void print_register(uint32_t code, hx5_text& out) {
  switch (reg::class_of(code)) {
    case reg::off:
      return bprintf(out, "off ");
    case reg::scalar:
      return bprintf(out, "s%u ", reg::number(code));
    case reg::vector:
      return bprintf(out, "v%u ", reg::number(code));
    default:
      return bprintf(out, "??? ");
  }
}

void program::print(const value& v, std::string& text) const {
  hx5_text out;
  // Only a single element is printed bare, so an empty vector shows as a pair of brackets.
  if (v.size() != 1) bprintf(out, "[ ");
  for (uint32_t word : v) {
    switch (v.kind()) {
      case value_kind::integer:
        bprintf(out, "%d ", static_cast<int>(word));
        break;
      case value_kind::real:
        bprintf(out, "%f ", as_float(word));
        break;
      case value_kind::string:
        bprintf(out, "%s ", strings_[word].c_str());
        break;
      case value_kind::reg:
        print_register(word, out);
        break;
      case value_kind::label:
        bprintf(out, "<@%u> ", word);
        break;
      case value_kind::shader:
        print_shader_record(shaders_[word], out);
        break;
      default:
        bprintf(out, "<?%d> ", static_cast<int>(v.kind()));
    }
  }
  if (v.size() != 1) bprintf(out, "] ");
  text += out.text;
}

}  // namespace hx5
