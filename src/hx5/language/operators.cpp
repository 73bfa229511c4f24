// What operators and the other parts of expressions compute. All work on each element of vectors.
#include <algorithm>

#include "hx5/language/program.h"

namespace hx5 {

using O = operation;

static void not_a_number() { et_error("ARITHT", "arithmetics can be done only on floats or ints"); }

// A float counts as zero with either sign: masking the top bit turns -0.0 (0x80000000) into 0. NaN
// keeps other bits and so counts as set.
static bool is_zero(value_kind kind, uint32_t word) {
  return (kind == value_kind::real ? word & 0x7FFFFFFF : word) == 0;
}

// ---- Kinds ----

void program::to_float(value& v) {
  if (!v) et_error("NULLIN", "invalid input can't be promoted");
  if (v.is(value_kind::real)) return;
  if (!v.is(value_kind::integer)) et_error("NFLOAT", "cannot promote to float");
  // The words are rewritten in place and read as signed, so 0xFFFFFFFF becomes -1.0. Integers
  // beyond 24 bits of precision are rounded.
  uint32_t* words = v.edit();
  for (size_t i = 0; i < v.size(); ++i)
    words[i] = as_word(static_cast<float>(static_cast<int32_t>(words[i])));
  v.set_kind(value_kind::real);
}

// Unlike to_float(), this converts nothing: an integer where a float is wanted is an error too.
static void check_kind(const value& v, value_kind kind) {
  if (!v) et_error("NULLIN", "invalid input can't be promoted");
  if (!v.is(kind)) et_error("NOPROM", "bad type");
}

// The kind of the last that isn't an integer.
value_kind program::to_common(value* values, size_t count) {
  // One real among integers turns the integers into floats. With another kind, such as labels,
  // nothing is converted, so a label next to an integer fails in check_kind(). No values at all
  // give integer.
  value_kind common = value_kind::integer;
  for (size_t i = 0; i < count; ++i)
    if (!values[i].is(value_kind::integer)) common = values[i].kind();
  for (size_t i = 0; i < count; ++i) {
    if (common == value_kind::real)
      to_float(values[i]);
    else
      check_kind(values[i], common);
  }
  return common;
}

void program::to_numbers(value& left, value& right) {
  // If right is an integer, left decides; otherwise right does. An integer and a real give real,
  // and to_float() leaves the one that is real already as it is. A real on the right with a
  // register on the left passes the next check and is refused by to_float().
  const value_kind kind = right.is(value_kind::integer) ? left.kind() : right.kind();
  if (kind != value_kind::integer && kind != value_kind::real) not_a_number();
  if (kind == value_kind::integer) return;
  to_float(left);
  to_float(right);
}

// How many results two vectors give: one element goes with all of the other's.
size_t program::paired(size_t left, size_t right, const char* message) {
  // Sizes 4 and 1 give 4, 1 and 4 give 4, 3 and 2 fail. One element against an empty vector gives
  // an empty result, not one element.
  if (right == 1) return left;
  if (left != 1 && left != right) et_error("ASZMIS", message);
  return right;
}

// T is the type in which the words are read, and kind is that of the result. They can differ:
// comparisons read floats and give integers. The operands must have been brought to T's kind
// before.
template <class T, class Operation>
value program::pairwise(value_kind kind, const value& left, const value& right, Operation operation) {
  const size_t size = paired(left.size(), right.size(), "array sizes for operator arguments do not match");
  spend(size);
  value result(memory_, kind, size);
  uint32_t* out = result.edit();
  auto number = [](uint32_t word) {
    T n;
    std::memcpy(&n, &word, sizeof n);
    return n;
  };
  for (size_t i = 0; i < size; ++i) {
    const auto n =
        operation(number(left[left.size() == 1 ? 0 : i]), number(right[right.size() == 1 ? 0 : i]));
    // A result of another width, such as a bool or a double, would not fill exactly one word of
    // the vector.
    static_assert(sizeof n == sizeof *out);
    std::memcpy(out + i, &n, sizeof n);
  }
  return result;
}

// ---- Two operands ----

value program::binary(operation op, value left, value right) {
  // The order of the enumeration picks the group here, so a new operation has to be placed inside
  // the right range. The remainder belongs to the bitwise group, because it takes integers and
  // converts nothing.
  if (op <= O::max) return arithmetic(op, std::move(left), std::move(right));
  if (op <= O::bit_xor) return bitwise(op, left, right);
  return comparison(op, std::move(left), std::move(right));
}

static uint32_t divide(operation op, uint32_t a, uint32_t b) {
  if (b == 0) et_error("DIVZER", "integer division by zero");
  // UINT32_MAX is -1 as a signed number. The lowest int32_t divided by -1 would overflow, so the
  // quotient is made by unsigned negation, which leaves 0x80000000 as it is. Other quotients are
  // cut towards zero: 7 / -2 is -3 and 7 % -2 is 1.
  if (b == UINT32_MAX) return op == O::div ? -a : 0;
  const auto x = static_cast<int32_t>(a), y = static_cast<int32_t>(b);
  return static_cast<uint32_t>(op == O::div ? x / y : x % y);
}

// The operands are taken by value because to_numbers() may convert them. Afterwards both have the
// same kind, so asking left is enough.
value program::arithmetic(operation op, value left, value right) {
  to_numbers(left, right);
  if (left.is(value_kind::real))
    return pairwise<float>(value_kind::real, left, right, [op](float a, float b) {
      switch (op) {
        case O::add:
          return a + b;
        case O::sub:
          return a - b;
        case O::mul:
          return a * b;
        case O::div:
          return a / b;
        case O::min:
          // Comparisons with NaN are false, so b is the result then: min(NaN, 1) is 1, but min(1,
          // NaN) is NaN. The maximum does the same.
          return a < b ? a : b;
        default:
          return a > b ? a : b;
      }
    });
  return pairwise<uint32_t>(value_kind::integer, left, right, [op](uint32_t a, uint32_t b) {
    // Sums, differences and products are made on unsigned words, where overflow wraps around and
    // is defined. Order depends on the sign, so minimum and maximum compare signed numbers.
    const bool is_less = static_cast<int32_t>(a) < static_cast<int32_t>(b);
    switch (op) {
      case O::add:
        return a + b;
      case O::sub:
        return a - b;
      case O::mul:
        return a * b;
      case O::div:
        return divide(op, a, b);
      case O::min:
        return is_less ? a : b;
      default:
        return is_less ? b : a;
    }
  });
}

value program::bitwise(operation op, const value& left, const value& right) {
  check_kind(left, value_kind::integer);
  check_kind(right, value_kind::integer);
  return pairwise<uint32_t>(value_kind::integer, left, right, [op](uint32_t a, uint32_t b) {
    switch (op) {
      case O::mod:
        return divide(op, a, b);
      case O::shl:
        // C++ leaves shifts by 32 or more undefined. The mask keeps the low five bits of the
        // count, so a shift by 33 is one by 1.
        return a << (b & 31);
      case O::shr:
        return a >> (b & 31);
      case O::sar:
        // The sign fills the freed bits: 0x80000000 shifted by 4 gives 0xF8000000 here and
        // 0x08000000 with shr.
        return static_cast<uint32_t>(static_cast<int32_t>(a) >> (b & 31));
      case O::bit_and:
        return a & b;
      case O::bit_or:
        return a | b;
      default:
        return a ^ b;
    }
  });
}

template <class T>
static uint32_t compare(operation op, T a, T b) {
  switch (op) {
    case O::less:
      return a < b;
    case O::greater:
      return a > b;
    case O::less_equal:
      return a <= b;
    case O::greater_equal:
      return a >= b;
    case O::equal:
      return a == b;
    case O::not_equal:
      return a != b;
    case O::both:
      return a != 0 && b != 0;
    case O::either:
      return a != 0 || b != 0;
    // What is left is one_of: exactly one of the two is nonzero. For floats, -0.0 equals 0 and so
    // counts as unset.
    default:
      return (a != 0) != (b != 0);
  }
}

value program::comparison(operation op, value left, value right) {
  to_numbers(left, right);
  if (left.is(value_kind::real))
    return pairwise<float>(value_kind::integer, left, right,
                           [op](float a, float b) { return compare(op, a, b); });
  // Integers are compared as signed, so -1 is less than 0. The result is 0 or 1 of integer kind
  // for floats as well.
  return pairwise<int32_t>(value_kind::integer, left, right,
                           [op](int32_t a, int32_t b) { return compare(op, a, b); });
}

// ---- One operand ----

value program::prefix(operation op, value v) {
  if (op == O::complement) check_kind(v, value_kind::integer);
  // A register isn't a number, but it can be negated: the flag in its code is flipped, so negating
  // twice gives the first code back.
  const bool is_register = op == O::negate && v.is(value_kind::reg);
  // The bit operations are let through because reduce() checks their kind itself, with its own
  // error.
  if (!is_register && !v.is_number() && op != O::bit_and && op != O::bit_or && op != O::bit_xor)
    not_a_number();
  // Operations placed before negate in the enumeration fold the vector into one element; those
  // from negate on work on the elements one by one.
  if (op < O::negate) return reduce(op, v);

  spend(v.size());
  const value_kind kind = v.kind();
  uint32_t* words = v.edit();
  // For bits no branch applies: the words stay and just the kind changes below, so 1.0 becomes
  // 0x3F800000. A float is negated by flipping its sign bit, which turns 0.0 into -0.0.
  for (size_t i = 0; i < v.size(); ++i) {
    if (op == O::complement)
      words[i] = ~words[i];
    else if (op == O::logical_not)
      words[i] = is_zero(kind, words[i]);
    else if (op == O::negate)
      words[i] =
          kind == value_kind::integer ? -words[i] : words[i] ^ (is_register ? reg::negated : 0x80000000);
  }
  // The kind is changed after the loop, since is_zero() had to know what the words were before.
  // Negation keeps the kind.
  if (op != O::negate) v.set_kind(value_kind::integer);
  return v;
}

// All elements in one.
value program::reduce(operation op, const value& v) {
  spend(v.size());
  if (op == O::bit_and || op == O::bit_or || op == O::bit_xor) {
    check_kind(v, value_kind::integer);
    // The start is neutral for the operation, and it is also the result for an empty vector: all
    // bits set for bit_and, 0 for the others.
    uint32_t all = op == O::bit_and ? UINT32_MAX : 0;
    for (uint32_t word : v) all = op == O::bit_and ? all & word : op == O::bit_or ? all | word : all ^ word;
    return value(value_kind::integer, all);
  }
  if (op == O::both || op == O::either || op == O::one_of) {
    size_t set = 0;
    for (uint32_t word : v) set += !is_zero(v.kind(), word);
    // one_of asks for an odd number of set elements, which is what chaining the binary operator
    // gives: [1, 1, 1] gives 1. For an empty vector both gives 1, the other two 0.
    const size_t result = op == O::both ? set == v.size() : op == O::either ? set > 0 : set % 2;
    return value(value_kind::integer, static_cast<uint32_t>(result));
  }

  const bool is_float = v.is(value_kind::real);
  // The type of the start value decides the arithmetic: float, signed for the order of integers,
  // or unsigned so that integer sums and products wrap around.
  auto with = [&](auto all, auto number) {
    if (op == O::mul) all = static_cast<decltype(all)>(1);
    // Starting from 0 would be wrong: the minimum of [3, 5] would come out as 0. An empty vector
    // has no first element and gives 0.
    if ((op == O::min || op == O::max) && v.size() > 0) all = number(v[0]);
    for (uint32_t word : v) {
      const auto n = number(word);
      if (op == O::add) all += n;
      if (op == O::mul) all *= n;
      if (op == O::min && n < all) all = n;
      if (op == O::max && n > all) all = n;
    }
    return all;
  };
  if (is_float) return value(value_kind::real, as_word(with(0.0f, as_float)));
  if (op == O::min || op == O::max)
    return value(value_kind::integer,
                 static_cast<uint32_t>(with(int32_t{0}, [](uint32_t w) { return static_cast<int32_t>(w); })));
  return value(value_kind::integer, with(uint32_t{0}, [](uint32_t w) { return w; }));
}

// ---- Vectors ----

value program::range(const tree& node) {
  const value first = evaluate(node[0]), step = evaluate(node[1]);
  value last;
  if (node.kind == tree_kind::range) {
    last = evaluate(node[2]);
  } else {
    // While a slice or swizzle is evaluated, hint_ is the size of the vector in front of it. With
    // 4 elements an open range ends at 3. A negative hint means there is no such vector.
    if (hint_ < 0) et_error("RANGEL", "open-right ranges can be used only in slices");
    last = value(value_kind::integer, static_cast<uint32_t>(hint_ - 1));
  }
  for (const value& v : {first, step, last})
    if (!v.is(value_kind::integer) || v.size() == 0)
      et_error("RANGEL", "ranges can be defined only over integers");
  // Of longer vectors the first element counts.
  const auto from = static_cast<int32_t>(first[0]), by = static_cast<int32_t>(step[0]),
             to = static_cast<int32_t>(last[0]);
  if (by <= 0) et_error("RANGEL", "the step of a range has to be positive");
  // The ends decide the direction, not the step. The difference is taken in 64 bits, as two
  // int32_t can lie further apart than 32 bits hold. For 5:2:0 it is -5, so 5 / 2 + 1 = 3
  // elements: 5, 3, 1. The last is reached only if the step fits.
  const int64_t distance = int64_t{to} - from;
  const size_t size = static_cast<size_t>((distance < 0 ? -distance : distance) / by) + 1;
  value result(memory_, value_kind::integer, size);
  spend(size);
  uint32_t* out = result.edit();
  const uint32_t increment = distance < 0 ? -step[0] : step[0];
  for (size_t i = 0; i < size; ++i) out[i] = first[0] + static_cast<uint32_t>(i) * increment;
  return result;
}

value program::list(const tree& node) {
  // A single item is passed on with its own kind and size. Longer lists are flattened: [1, [2, 3]]
  // has three elements.
  if (node.count == 1) {
    value only = evaluate(node[0]);
    if (!only) et_error("NULLIN", "invalid input can't be promoted");
    return only;
  }
  std::vector<value> parts;
  size_t size = 0;
  for (uint32_t i = 0; i < node.count; ++i) {
    parts.push_back(evaluate(node[i]));
    size += parts.back().size();
  }
  // The parts are converted before they are copied, since the result has one kind for its words:
  // [1, 2.5] is stored as 1.0 and 2.5.
  const value_kind kind = to_common(parts.data(), parts.size());
  value result(memory_, kind, size);
  spend(size);
  uint32_t* out = result.edit();
  for (const value& part : parts) out = std::copy(part.begin(), part.end(), out);
  return result;
}

uint32_t program::later_register(uint32_t code, uint32_t by) {
  // The last number serves as the mask for the number in the code too. The sum is made in 64 bits,
  // so a huge step can't wrap around and pass the check. As it stays within the mask, adding to
  // the code leaves the bits above the number alone.
  const uint32_t last = reg::last_of(code);
  const uint64_t number = uint64_t{code & last} + by;
  if (number > last) et_error("REGNUM", "there is no register " + std::to_string(number));
  return code + by;
}

value program::registers(const tree& node) {
  value result = list(node[0]);
  check_kind(result, value_kind::integer);
  uint32_t* words = result.edit();
  // Read as unsigned, a negative number is a huge one, which later_register() refuses. The kind is
  // set after the words have become codes.
  for (size_t i = 0; i < result.size(); ++i) words[i] = later_register(node.number | reg::whole, words[i]);
  result.set_kind(value_kind::reg);
  return result;
}

value program::components(const tree& node) {
  constexpr const char* message = "array sizes for swizzle do not match";
  std::vector<value> parts;
  size_t size = 1;
  for (uint32_t i = 0; i < node.count; ++i) {
    parts.push_back(evaluate(node[i]));
    check_kind(parts.back(), value_kind::reg);
    size = paired(size, parts.back().size(), message);
  }
  value result(memory_, value_kind::reg, size);
  uint32_t* out = result.edit();
  // At each position the vectors together may give one component that isn't masked; a second one
  // is an error. Vectors of one element are used again for every position.
  for (size_t i = 0; i < size; ++i) {
    bool is_found = false;
    for (const value& part : parts) {
      const uint32_t code = part[part.size() == 1 ? 0 : i];
      if (reg::component(code) == reg::masked) continue;
      if (is_found) et_error("CSLICE", "component slice resulted in more than 1 component");
      is_found = true;
      out[i] = code;
    }
  }
  return result;
}

// Only the first component counts; the others are evaluated.
value program::swizzle(const tree& node) {
  const value base = evaluate(node[0]);
  // The hint is set once the base is known, so an open range among the components ends at the size
  // of the base. The old hint is put back afterwards, as this swizzle may itself stand inside a
  // slice.
  const int before = std::exchange(hint_, static_cast<int>(base.size()));
  const value component = evaluate(node[1]);
  for (uint32_t i = 2; i < node.count; ++i) evaluate(node[i]);
  hint_ = before;
  check_kind(base, value_kind::reg);
  check_kind(component, value_kind::integer);
  const size_t size = paired(base.size(), component.size(), "array sizes for swizzle do not match");
  value result(memory_, value_kind::reg, size);
  uint32_t* out = result.edit();
  for (size_t i = 0; i < size; ++i) {
    const uint32_t c = component[component.size() == 1 ? 0 : i];
    // The component fills three bits from bit 10 on, so 7 is the greatest that leaves the
    // neighbouring bits alone. The old component is cleared first: a second swizzle replaces the
    // first.
    if (c > 7) et_error("SWIZZX", "swizzle '" + std::to_string(c) + "' has unknown components");
    out[i] = (base[base.size() == 1 ? 0 : i] & ~reg::component_mask) | c << 10;
  }
  return result;
}

value program::new_labels(const tree& node) {
  const value count = evaluate(node[0]);
  if (!count.is(value_kind::integer) || count.size() != 1 || static_cast<int32_t>(count[0]) < 0)
    et_error("BADLSZ", "label array size has to be a nonnegative integer");
  value result(memory_, value_kind::label, count[0]);
  spend(result.size());
  uint32_t* out = result.edit();
  // The counter belongs to the program and goes on from call to call: with 5 as the next label, a
  // count of 3 gives 5, 6, 7 and leaves 8. A count of 0 gives an empty vector.
  for (size_t i = 0; i < result.size(); ++i) out[i] = next_label_++;
  return result;
}

value program::choice(const tree& node) {
  value condition = evaluate(node[0]);
  // Both branches are evaluated whatever the condition is, because the choice is made for each
  // element. They also share one kind: 1 ? 1 : 2.5 gives 1.0.
  value branches[] = {evaluate(node[1]), evaluate(node[2])};
  if (!condition.is_number()) not_a_number();
  const value_kind kind = to_common(branches, 2);
  const auto& [yes, no] = branches;
  constexpr const char* message = "array sizes for operator arguments do not match";
  const size_t size = paired(paired(yes.size(), no.size(), message), condition.size(), message);
  value result(memory_, kind, size);
  spend(size);
  uint32_t* out = result.edit();
  for (size_t i = 0; i < size; ++i) {
    const value& from = is_zero(condition.kind(), condition[condition.size() == 1 ? 0 : i]) ? no : yes;
    out[i] = from[from.size() == 1 ? 0 : i];
  }
  return result;
}

// The numbers between the brackets, none of them negative.
value program::indexes(const tree& node, size_t size) {
  const int before = std::exchange(hint_, static_cast<int>(size));
  value result = list(node);
  hint_ = before;
  if (!result.is(value_kind::integer)) et_error("NUMIDX", "array index/slice must be numeric");
  spend(result.size());
  // With negative numbers refused here, index() can compare the indexes as unsigned.
  for (uint32_t i : result)
    if (static_cast<int32_t>(i) < 0) et_error("NEGIDX", "array index/slice is negative");
  return result;
}

value program::index(const tree& node) {
  const value base = evaluate_present(node[0]);
  const value chosen = indexes(node[1], base.size());
  value result(memory_, base.kind(), chosen.size());
  uint32_t* out = result.edit();
  // A single register is counted on from, not indexed: number 3 with index 2 gives number 5. With
  // several registers, or another kind, the index picks elements and has to be below the size. An
  // index may repeat.
  const bool counts_registers = base.is(value_kind::reg) && base.size() == 1;
  for (uint32_t i : chosen) {
    if (counts_registers) {
      *out++ = later_register(base[0], i);
      continue;
    }
    if (i >= base.size()) et_error("MAXIDX", "array index/slice exceeds size");
    *out++ = base[i];
  }
  return result;
}

}  // namespace hx5
