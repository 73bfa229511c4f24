// An expression is built together with its value. One whose value would be undefined or inexact is thrown
// away, and built again from other operands.
#include "expression_model.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <functional>
#include <random>

namespace model {
namespace {

using Wide = __int128;

struct Undefined {};

const Scalar* integerOf(unsigned size, bool isSigned) {
  for (const Scalar& scalar : kScalars)
    if (scalar.size == size && scalar.isSigned == isSigned) return &scalar;
  return nullptr;
}
const Scalar* const kInt = integerOf(4, true);

long double wrap(Wide value, const Scalar& type) {
  const Wide range = Wide{1} << 8 * type.size;
  value &= range - 1;
  return type.isSigned && value >= range / 2 ? value - range : value;
}

long double round(long double value, const Scalar& type) {
  return type.size == 4 ? static_cast<long double>(static_cast<float>(value)) : static_cast<double>(value);
}

void require(bool isDefined) {
  if (!isDefined) throw Undefined();
}

Value convert(const Value& value, Type type) {
  Value result{type, {}};
  for (unsigned i = 0; i < type.lanes; ++i) {
    const long double lane = value.lanes[value.type.lanes == 1 ? 0 : i];
    if (type.scalar->isFloat) {
      result.lanes.push_back(round(lane, *type.scalar));
      continue;
    }
    require(std::fabs(lane) <= 0x1p64L);
    result.lanes.push_back(wrap(Wide(lane), *type.scalar));
    require(!value.type.scalar->isFloat || result.lanes.back() == std::trunc(lane));
  }
  return result;
}

Type promoted(Type type) { return type.lanes == 1 && type.scalar->size < 4 ? Type{kInt, 1} : type; }

// From int on, the table of scalars is ordered as the usual conversions prefer them.
Type commonType(Type a, Type b) {
  if (a.lanes > 1 || b.lanes > 1) return a.lanes > 1 ? a : b;
  return {std::max(promoted(a).scalar, promoted(b).scalar), 1};
}

Type truthType(Type type) {
  return {type.lanes == 1 ? kInt : integerOf(type.scalar->size, true), type.lanes};
}

// Exact results are the same with and without fused operations, and with an approximate reciprocal.
long double floatArithmetic(char op, long double a, long double b, const Scalar& type) {
  int exponent = 0;
  require(op != '/' || std::fabs(std::frexp(b, &exponent)) == 0.5L);
  require(std::fabs(a) < 0x1p20L && std::fabs(b) < 0x1p20L);
  const long double result = op == '+' ? a + b : op == '-' ? a - b : op == '*' ? a * b : a / b;
  require(round(result, type) == result);
  return result;
}

long double integerArithmetic(char op, Wide a, Wide b, const Scalar& type) {
  const unsigned count = b & (8 * type.size - 1);
  const auto product = [](unsigned __int128 x, unsigned __int128 y) { return Wide(x * y); };
  if (op == '<') return wrap(product(a, Wide{1} << count), type);
  if (op == '>') return wrap(a >> count, type);
  if (op == '&' || op == '|' || op == '^') return wrap(op == '&' ? a & b : op == '|' ? a | b : a ^ b, type);
  const bool divides = op == '/' || op == '%';
  require(!divides || (b != 0 && wrap(a / b, type) == static_cast<long double>(a / b)));
  const Wide result = op == '+'   ? a + b
                      : op == '-' ? a - b
                      : op == '*' ? product(a, b)
                      : op == '/' ? a / b
                                  : a % b;
  require(!type.isSigned || type.size < 4 || Wide(wrap(result, type)) == result);
  return wrap(result, type);
}

bool test(const std::string& op, long double a, long double b) {
  if (op == "&&") return a && b;
  if (op == "||") return a || b;
  if (op == "!=") return a != b;
  return (op[0] == '<' && a < b) || (op[0] == '>' && a > b) || (op.back() == '=' && a == b);
}

const std::vector<std::string> kArithmetic = {"+", "-", "*", "/"};
const std::vector<std::string> kIntegerOnly = {"%", "&", "|", "^", "<<", ">>"};
const std::vector<std::string> kTests = {"<", ">", "<=", ">=", "==", "!=", "&&", "||"};

Value compute(const std::string& op, const Value& left, const Value& right) {
  const bool isTest = std::count(kTests.begin(), kTests.end(), op);
  const bool isShift = op == "<<" || op == ">>";
  const Type type = isShift ? promoted(left.type) : commonType(left.type, right.type);
  const Value a = convert(left, type);
  const Value b = convert(right, type);
  Value result{isTest ? truthType(type) : type, {}};
  for (unsigned i = 0; i < type.lanes; ++i) {
    if (isTest)
      result.lanes.push_back(test(op, a.lanes[i], b.lanes[i]) ? (type.lanes > 1 ? -1 : 1) : 0);
    else if (type.scalar->isFloat)
      result.lanes.push_back(floatArithmetic(op[0], a.lanes[i], b.lanes[i], *type.scalar));
    else
      result.lanes.push_back(integerArithmetic(op[0], Wide(a.lanes[i]), Wide(b.lanes[i]), *type.scalar));
  }
  return result;
}

struct Expression {
  std::string text;
  Value value;
};

Expression binary(const Expression& left, const std::string& op, const Expression& right) {
  return {"(" + left.text + " " + op + " " + right.text + ")", compute(op, left.value, right.value)};
}

Expression unary(char op, const Expression& operand) {
  const Value value = convert(operand.value, promoted(operand.value.type));
  const Value minusOne{{kInt, 1}, {-1}};
  const Value zero{{kInt, 1}, {0}};
  return {std::string("(") + op + operand.text + ")", op == '+'   ? value
                                                      : op == '-' ? compute("*", value, minusOne)
                                                      : op == '~' ? compute("^", value, minusOne)
                                                                  : compute("==", value, zero)};
}

Expression cast(Type type, const Expression& operand) {
  return {"((" + type.name() + ")" + operand.text + ")", convert(operand.value, type)};
}

// A vector condition chooses by the top bit of each lane.
Expression conditional(const Expression& condition, const Expression& yes, const Expression& no) {
  const Type type = commonType(yes.value.type, no.value.type);
  Value result = convert(no.value, type);
  const Value chosen = convert(yes.value, type);
  for (unsigned i = 0; i < type.lanes; ++i)
    if (condition.value.type.lanes > 1 ? condition.value.lanes[i] < 0 : condition.value.lanes[0] != 0)
      result.lanes[i] = chosen.lanes[i];
  return {"(" + condition.text + " ? " + yes.text + " : " + no.text + ")", result};
}

class Generator {
 public:
  Generator(Type type, unsigned seed) : type_(type), random_(seed) {
    operators_ = kArithmetic;
    if (!type.scalar->isFloat) operators_.insert(operators_.end(), kIntegerOnly.begin(), kIntegerOnly.end());
  }

  std::vector<Case> run(unsigned nested) {
    for (const std::string& op : operators_) {
      add([&] { return binary(operand(type_), op, operand(type_, op == "/")); });
      addAssignment(op);
    }
    for (const std::string& op : kTests) add([&] { return binary(operand(type_), op, partner()); });
    for (const char op : std::string(type_.scalar->isFloat ? "+-!" : "+-!~"))
      add([&] { return unary(op, operand(type_)); });
    for (const Scalar& source : kScalars) add([&] { return cast(type_, operand({&source, 1})); });
    add([&] { return conditional(operand(truthType(type_)), operand(type_), partner()); });
    add([&] { return conditional(operand({kInt, 1}), partner(), operand(type_)); });
    for (unsigned i = 0; i < nested; ++i) add([&] { return tree(3); });
    return cases_;
  }

 private:
  unsigned below(size_t bound) { return random_() % bound; }

  // Small values and the ends of the range are as likely as any other.
  long double randomLane(const Scalar& scalar, bool isDivisor) {
    if (scalar.isFloat)
      return isDivisor ? std::ldexp(below(2) ? 1 : -1, int(below(5)) - 2) : (int(below(33)) - 16) / 4.0L;
    const Wide small = int(below(19)) - 9;
    const Wide edge = small + (Wide{1} << (8 * scalar.size - 1));
    const bool mayBeLarge = below(type_.lanes) == 0;
    const Wide value = !mayBeLarge || below(2) ? small : below(2) ? edge : Wide(random_());
    return wrap(value == 0 && isDivisor ? 3 : value, scalar);
  }

  Expression operand(Type type, bool isDivisor = false) {
    Value value{type, {}};
    for (unsigned i = 0; i < type.lanes; ++i) value.lanes.push_back(randomLane(*type.scalar, isDivisor));
    operands_.push_back(value);
    return {"x" + std::to_string(operands_.size() - 1), value};
  }

  // What may stand beside the type under any of its operators: itself, or a scalar of another type.
  Expression partner(bool isDivisor = false) {
    const size_t scalars = std::size(kScalars) - (type_.scalar->isFloat ? 0 : 2);
    return operand(below(2) ? type_ : Type{&kScalars[below(scalars)], 1}, isDivisor);
  }

  Expression tree(unsigned depth) {
    if (depth == 0) return operand(type_);
    const Expression left = tree(depth - 1);
    const std::string& op = operators_[below(operators_.size())];
    switch (below(5)) {
      case 0:
        return unary("-+"[below(2)], left);
      case 1: {
        const Expression condition = binary(left, kTests[below(kTests.size())], partner());
        const Expression yes = tree(depth - 1);
        return conditional(condition, yes, operand(type_));
      }
      case 2:
        return binary(left, op, tree(depth - 1));
      default:
        return binary(left, op, partner(op == "/"));
    }
  }

  void addCase(const std::function<Case()>& build) {
    for (;;) {
      operands_.clear();
      try {
        cases_.push_back(build());
        return;
      } catch (const Undefined&) {
      }
    }
  }

  void add(const std::function<Expression()>& build) {
    addCase([&] {
      const Expression expression = build();
      return Case{operands_, expression.value.type.name() + " r = " + expression.text + ";",
                  expression.value};
    });
  }

  void addAssignment(const std::string& op) {
    addCase([&] {
      const Expression target = operand(type_);
      const Expression right = partner(op == "/");
      const Value result = convert(compute(op, target.value, right.value), type_);
      return Case{operands_, type_.name() + " r = " + target.text + "; r " + op + "= " + right.text + ";",
                  result};
    });
  }

  const Type type_;
  std::mt19937_64 random_;
  std::vector<std::string> operators_;
  std::vector<Value> operands_;
  std::vector<Case> cases_;
};

}  // namespace

std::string Value::literal() const {
  std::string text;
  for (const long double lane : lanes) {
    char digits[40];
    if (type.scalar->isFloat)
      snprintf(digits, sizeof digits, "%a%s", static_cast<double>(lane), type.scalar->size == 4 ? "f" : "");
    else
      snprintf(digits, sizeof digits, "0x%llxUL", static_cast<unsigned long long>(Wide(lane)));
    text += (text.empty() ? "(" : ", (") + std::string(type.scalar->name) + ")" + digits;
  }
  return "((" + type.name() + ")(" + text + "))";
}

std::vector<uint8_t> Value::bytes() const {
  std::vector<uint8_t> all;
  for (const long double lane : lanes) {
    const float single = lane;
    const double twice = lane;
    const uint64_t integer = type.scalar->isFloat ? 0 : uint64_t(Wide(lane));
    const void* bits = !type.scalar->isFloat    ? static_cast<const void*>(&integer)
                       : type.scalar->size == 4 ? static_cast<const void*>(&single)
                                                : &twice;
    all.insert(all.end(), static_cast<const uint8_t*>(bits),
               static_cast<const uint8_t*>(bits) + type.scalar->size);
  }
  return all;
}

std::vector<Case> generateCases(Type type, unsigned nested, unsigned seed) {
  return Generator(type, seed).run(nested);
}

}  // namespace model
