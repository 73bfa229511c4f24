#pragma once
#include <memory>
#include <vector>

#include "hx5/language/value.h"

namespace hx5 {

enum class tree_kind : uint8_t {
  // Expressions. `number` and `type` hold what isn't an item.
  literal,        // a value of one element
  register_pair,  // vcc, exec ...: the first register's code
  capability,     // a chip's capability, which is asked for when the program runs
  variable,       // its slot
  function,       // its place among the functions
  range,          // first, step, last
  open_range,     // first, step
  list,
  registers,   // a list of numbers; the registers' class
  components,  // .[a, b]
  swizzle,     // a register and the component
  call,        // the function, then its arguments
  closure,     // #f(a)
  new_labels,  // how many
  assigned,    // a variable
  prefix,      // an operator
  binary,      // an operator
  choice,      // a ? b : c
  index,       // a value, a list
  assign,
  compound,  // an operator; a += b
  step,      // ++ or --, as add or sub; the item's old value unless `type` is 1
  // Statements
  block,
  while_loop,    // condition, body
  repeat_loop,   // body, condition
  choose,        // condition and block, again and again, then the last block
  for_loop,      // start, condition, step, body
  for_each,      // variable, values, body
  return_value,  // perhaps a value
  print,
  expression,
  instruction,  // operands, then modifiers; the name, and in `type` how many modifiers
  modifier,     // perhaps a value; the name
  define_label,
};

enum class operation : uint8_t {
  add,
  sub,
  mul,
  div,
  min,
  max,
  mod,
  shl,
  shr,
  sar,
  bit_and,
  bit_or,
  bit_xor,
  less,
  greater,
  less_equal,
  greater_equal,
  equal,
  not_equal,
  both,
  either,
  one_of,
  negate,  // the rest only stands in front of one operand
  logical_not,
  complement,
  bits,
};

struct tree {
  tree_kind kind;
  uint8_t type = 0;     // value_kind of a literal, operation of an operator
  uint16_t height = 1;  // of the tree below, so that nothing recurses too deeply
  uint32_t number = 0;
  uint32_t place = 0;  // in the source
  uint32_t count = 0;
  const tree** items = nullptr;

  const tree& operator[](size_t i) const { return *items[i]; }
  operation op() const { return static_cast<operation>(type); }
};

// Trees are made piece by piece and freed together.
class tree_arena {
 public:
  explicit tree_arena(memory_budget& budget) : budget_(budget) {}

  template <class T>
  T* take(size_t count) {
    const size_t words = (count * sizeof(T) + 7) / 8;
    if (words > left_) {
      const size_t size = words > chunk ? words : chunk;
      budget_.take(size * 8);
      chunks_.emplace_back(new uint64_t[size]);
      next_ = chunks_.back().get();
      left_ = size;
    }
    auto* result = reinterpret_cast<T*>(next_);
    next_ += words;
    left_ -= words;
    return result;
  }

 private:
  static constexpr size_t chunk = 8192;
  memory_budget& budget_;
  std::vector<std::unique_ptr<uint64_t[]>> chunks_;
  uint64_t* next_ = nullptr;
  size_t left_ = 0;
};

}  // namespace hx5
