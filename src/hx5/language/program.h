#pragma once
#include <deque>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "hx5/assemble/build.h"
#include "hx5/hx5.h"
#include "hx5/language/tree.h"
#include "hx5/language/value.h"

namespace hx5 {

// A name met in a text, with all that it may stand for.
struct symbol {
  std::string_view text;
  int variable = -1;  // the declaration that is seen now
  int label = -1;     // of the function that is being read
  int function = -1;
  // What the name is on a chip, whatever else is declared. `known_for` tells which chip that was.
  int known_for = -1;
  int token = 0;
  tree_kind tree = tree_kind::literal;
  uint8_t type = 0;
  uint32_t number = 0;
  bool is_deprecated = false;
};

// What a parameter takes.
enum class parameter_class : uint32_t { any, numeric, reg, temporary, function, integer };
namespace parameter {
constexpr uint32_t optional = 0x40000000, whole = 0x80000000;
constexpr uint32_t flags(parameter_class c) { return static_cast<uint32_t>(c) << 24; }
constexpr parameter_class class_of(uint32_t flags) { return static_cast<parameter_class>(flags >> 24 & 7); }
}  // namespace parameter

class program;
using native_function = value (*)(program&, const char* name, std::vector<value>& arguments);

// A function; until its definition is read, a name that waits for one.
struct function_record {
  struct use {
    tree* node;
    uint32_t generation;
  };

  symbol* name;
  bool is_defined = false;
  bool is_shader = false;
  std::vector<uint32_t> parameters;  // flags
  uint32_t locals = 0, labels = 0;
  const tree* body = nullptr;
  native_function native = nullptr;
  std::vector<use> uses;  // before it was defined
};

// Where a variable lives: its number, and in the upper bits which store that counts in.
namespace slot {
constexpr uint32_t global = 0x80000000, label = 0x40000000, number = 0x0FFFFFFF;
}

// The state of the language: what its texts have declared, and their running. Texts, limits and messages are
// those of the context.
class program {
 public:
  explicit program(hx5_state&);

  // ---- Texts ----
  void parse(std::string text, const std::string& file);
  void check_functions();

  symbol& find_symbol(std::string_view name);
  uint32_t keep_string(std::string_view);
  const std::string& string(uint32_t i) const { return strings_[i]; }
  uint32_t keep_place(const hx5_place&);
  function_record& function(uint32_t i) { return functions_[i]; }
  uint32_t function_of(symbol&);

  // ---- Declarations, as the parser meets them ----
  void enter_function();
  void enter_block() { ++depth_; }
  void leave_block();
  void leave_function(function_record&);
  void declare_variable(symbol&);
  void declare_label(symbol&);
  // The slot of a variable or label that is seen.
  uint32_t slot_of(const symbol&) const;
  void define_function(symbol&, function_record&&);
  uint32_t generation() const { return generation_; }

  // ---- Running ----
  value call(std::string_view function);
  hx5_shader compile(std::string_view function);
  void set_global(std::string_view name, const value&);
  void run_top_level(const tree& body);

  value evaluate(const tree&);
  value call(const value& callee, std::vector<value>& arguments);
  // The shader that a function or closure writes, or a copy of one.
  uint32_t make_shader(const value&);
  hx5_shader& shader(uint32_t i) { return shaders_[i]; }
  // From the next word to the code of a call.
  void refer_to_call(const value& closure, uint32_t place);

  void print(const value&, std::string& out) const;

  // A step of the work that a program may cause; `more` counts elements.
  void spend(size_t more = 0) {
    steps_ += 1 + more / 8;
    if (steps_ > ctx_.max_steps) too_long();
  }
  // Before an operation of the interface: an error may have ended the last one anywhere.
  void restart() {
    steps_ = 0;
    hint_ = -1;
    returns_ = false;
  }
  void blame(uint32_t place);

  hx5_state& context() { return ctx_; }
  shader_build& build() { return *build_; }
  memory_budget& memory() { return memory_; }
  tree_arena& trees() { return trees_; }

  static constexpr int max_height = 1000;  // of a tree

 private:
  static constexpr int max_depth = 4000;

  struct declaration {
    symbol* name;
    uint32_t slot;
    int depth;
    int hidden;  // declaration
  };
  // A call that waits: the function and the arguments as they were.
  struct closure {
    std::vector<value> call;
    uint32_t same;   // the closure that is the same call
    bool is_unique;  // it equals none, not even itself
  };
  // An assignable place: a variable, or elements of variables.
  struct target {
    bool is_variable = false;
    uint32_t slot = 0;
    value elements;  // of each its variable's slot and its index there
    size_t size() const { return elements.size() / 2; }
  };
  struct deeper;
  struct hint_scope;
  struct frame_scope;
  struct build_scope;

  [[noreturn]] void too_long();

  // Statements
  void execute(const tree&);
  void execute_list(const tree&);
  void while_loop(const tree&);
  void repeat_loop(const tree&);
  void for_loop(const tree&);
  void for_each(const tree&);
  void choose(const tree&);
  void instruction(const tree&);
  void define_labels(const tree&);
  bool is_true(const tree&);

  // Expressions
  value range(const tree&);
  value list(const tree&);
  value registers(const tree&);
  value components(const tree&);
  value swizzle(const tree&);
  value new_labels(const tree&);
  value choice(const tree&);
  value index(const tree&);
  value indexes(const tree&, size_t size);
  const value& read(uint32_t slot);
  value& slot_at(uint32_t slot);
  value evaluate_present(const tree&);
  uint32_t later_register(uint32_t code, uint32_t by);

  // Operators, in operators.cpp
  value prefix(operation, value);
  value binary(operation, value, value);
  value arithmetic(operation, value, value);
  value comparison(operation, value, value);
  value bitwise(operation, const value&, const value&);
  value reduce(operation, const value&);
  void to_numbers(value& left, value& right);
  template <class T, class Operation>
  value pairwise(value_kind, const value& left, const value& right, Operation);
  void to_float(value&);
  value_kind to_common(value* values, size_t count);
  size_t paired(size_t left, size_t right, const char* message);

  // Assignment
  target find_target(const tree&);
  target elements_of(const target&);
  target elements_of(const value& slots_and_indexes) { return {false, 0, slots_and_indexes}; }
  target indexed_target(const tree&);
  target listed_target(const tree&);
  target chosen_target(const tree&);
  value read_target(const target&);
  void assign(const target&, const value&);
  value step(const tree&);

  // Calls
  value call_each(const value& callee, std::vector<value>& arguments, size_t count);
  value run(const function_record&, std::vector<value>& arguments);
  void check_arguments(const function_record&, const std::vector<value>&);
  value make_closure(const tree&);
  uint32_t keep_closure(std::vector<value> call);
  value call_closure(uint32_t closure);
  hx5_shader write_shader(const value& function);

  void add_natives();
  void close_scope();

  hx5_state& ctx_;
  memory_budget memory_{ctx_.max_memory};
  tree_arena trees_{memory_};
  uint64_t steps_ = 0;
  int running_ = 0;  // nested evaluations
  int hint_ = -1;    // size of the vector that is being indexed

  std::deque<std::string> names_;
  std::unordered_map<std::string_view, symbol> symbols_;
  std::unordered_map<std::string, uint32_t> string_of_;
  std::deque<std::string> strings_;
  std::vector<hx5_place> places_;

  std::deque<function_record> functions_;
  std::vector<declaration> declarations_;
  std::vector<symbol*> label_names_;
  size_t most_labels_ = 0;
  int depth_ = 0;
  uint32_t live_locals_ = 0, most_locals_ = 0;
  uint32_t most_outside_ = 0;  // of a block outside functions
  uint32_t generation_ = 0;

  std::vector<value> globals_;
  std::vector<value> locals_, labels_;  // of all functions that are running
  size_t frame_ = 0, label_frame_ = 0;  // of the innermost
  uint32_t next_label_ = 0;
  bool returns_ = false;
  value returned_;

  std::deque<closure> closures_;
  std::unordered_map<std::string, uint32_t> closure_of_;  // by the words of the call
  std::deque<hx5_shader> shaders_;

  shader_build* build_;
  shader_build no_build_{memory_};  // for settings outside a shader
};

}  // namespace hx5
