// The productions of operators, expressions and literals.
#include <charconv>
#include <cstdio>
#include <cstring>

#include "llvm_ext/spir/demangle/parser.h"

namespace KivSpir::demangle {
namespace {

// The operands are letters: e an expression, t a type, p a template parameter, u an unresolved name, and l
// expressions up to an "E".
struct Operator {
  std::string_view code;
  std::string_view symbol;  // behind "operator" in a name; none: it can't be one
  std::string_view form;    // none: it can't be an expression
  std::string_view operands;
};

// The symbol does double duty: it is the text behind "operator" in a name and the "$t" of the
// expression, so "pl" gives "operator+" and "(a) + (b)". The row for "gt" is written out because
// its outer parentheses keep the sign from reading as the end of a template argument list.
constexpr Operator binary(std::string_view code, std::string_view symbol) {
  return {code, symbol, "($0) $t ($1)", "ee"};
}
constexpr Operator unary(std::string_view code, std::string_view symbol) {
  return {code, symbol, "$t($0)", "e"};
}

// clang-format off
constexpr Operator kOperators[] = {
    binary("aa", "&&"), binary("an", "&"), binary("aN", "&="), binary("aS", "="), binary("cm", ","),
    binary("dv", "/"), binary("dV", "/="), binary("eo", "^"), binary("eO", "^="), binary("eq", "=="),
    binary("ge", ">="), binary("le", "<="), binary("ls", "<<"), binary("lS", "<<="), binary("lt", "<"),
    binary("mi", "-"), binary("mI", "-="), binary("ml", "*"), binary("mL", "*="), binary("ne", "!="),
    binary("oo", "||"), binary("or", "|"), binary("oR", "|="), binary("pm", "->*"), binary("pl", "+"),
    binary("pL", "+="), binary("rm", "%"), binary("rM", "%="), binary("rs", ">>"), binary("rS", ">>="),
    unary("ad", "&"), unary("de", "*"), unary("co", "~"), unary("ng", "-"), unary("nt", "!"), unary("ps", "+"),
    {"gt", ">", "(($0) > ($1))", "ee"},
    {"pp", "++", "($0)$t", "e"},
    {"mm", "--", "($0)$t", "e"},
    {"qu", "?", "($0) ? ($1) : ($2)", "eee"},
    {"st", " sizeof", "sizeof ($0)", "t"},
    {"sz", " sizeof", "sizeof ($0)", "e"},
    {"at", " alignof", "alignof ($0)", "t"},
    {"az", " alignof", "alignof ($0)", "e"},
    {"cl", "()", "$0($1)", "el"},
    {"pt", "->", "$0->$1", "eu"},
    {"dl", " delete", "delete $0", "e"},
    {"da", " delete[]", "delete[] $0", "e"},
    {"ix", "[]", {}, {}},
    {"nw", " new", {}, {}},
    {"na", " new[]", {}, {}},
    {"sZ", {}, "sizeof...($0)", "p"},
    {"dc", {}, "dynamic_cast<$0>($1)", "te"},
    {"sc", {}, "static_cast<$0>($1)", "te"},
    {"cc", {}, "const_cast<$0>($1)", "te"},
    {"rc", {}, "reinterpret_cast<$0>($1)", "te"},
    {"ti", {}, "typeid($0)", "t"},
    {"te", {}, "typeid($0)", "e"},
    {"tw", {}, "throw $0", "e"},
    {"tr", {}, "throw", ""},
    {"dt", {}, "$0.$1", "eu"},
    {"ds", {}, "$0.*$1", "ee"}};

// These codes start with those of the postfix forms, "pp" and "mm", so operation has to try this
// table before kOperators.
constexpr Spelling kPrefixOperators[] = {{"pp_", "++"}, {"mm_", "--"}};
constexpr Spelling kTruthValues[] = {{"b0", "false"}, {"b1", "true"}};

struct IntegerLiteral {
  std::string_view code;
  std::string_view form;
  // Whether a leading 'n' is turned into a minus sign.
  bool isSigned;
};
// The form gives the value a suffix where C++ has one and a cast elsewhere: "j5" becomes "5u", and
// "sn3" becomes "(short)-3".
constexpr IntegerLiteral kIntegerLiterals[] = {
    {"c", "(char)$t", true},     {"a", "(signed char)$t", true},        {"h", "(unsigned char)$t", false},
    {"s", "(short)$t", true},    {"t", "(unsigned short)$t", false},    {"w", "(wchar_t)$t", false},
    {"i", "$t", true},           {"j", "$tu", false},
    {"l", "$tl", true},          {"m", "$tul", false},
    {"x", "$tll", true},         {"y", "$tull", false},
    {"n", "(__int128)$t", true}, {"o", "(unsigned __int128)$t", false}};
// clang-format on

template <class Float, class Bits>
double valueOf(Bits bits) {
  Float value;
  // Copies the bits unchanged instead of converting the number. Both types must have the same
  // size, which is why floatLiteral narrows to uint32_t for a float.
  std::memcpy(&value, &bits, sizeof(value));
  return value;
}

}  // namespace

Node* Parser::operatorName() {
  if (accept("cv")) {
    // Template arguments that follow belong to the operator, not to its target type, so the type
    // must leave them unread. In "cvT_IiE" the "I" starts the arguments of the conversion itself,
    // and "T_" is a forward reference to them.
    Node* conversion = form("operator $0", {typeIn(Qualifier::Member, /*takesTemplateArgs=*/false)});
    conversion->isSpecialMember = true;
    return conversion;
  }
  const Operator* row = acceptRow(kOperators);
  if (!row || row->symbol.empty()) throw Failure();
  // Symbols that are words bring their own blank: "nw" gives "operator new", "pl" gives
  // "operator+".
  return form("operator$t", {}, row->symbol);
}

Node* Parser::expression() {
  const Nesting nesting(depth_);
  // These are valid codes without support here, so they get their own status. The test has to come
  // first: the row for "sZ" would match "sZf" and then fail as an invalid name.
  if (sees("fp") || sees("fL") || sees("sZf")) throw Failure{kUnsupportedConstruct};
  if (sees("T")) return templateParameter();
  if (accept("sp")) return make(Node::Expansion, {expression()});
  if (accept("L")) {
    Node* value = literal();
    // literal leaves the closing "E" to its caller.
    expect("E");
    return value;
  }
  const bool isGlobal = accept("gs");
  // The rows for "nw" and "na" have no form, so operation would reject them; their parts are read
  // separately.
  if (sees("nw") || sees("na")) return newExpression(isGlobal);
  if (seesDigit() || sees("sr") || sees("on") || sees("dn")) return unresolvedName(isGlobal);
  // Besides new and names, which are handled above, only delete may follow "gs": "gsdl" gives
  // "::delete ".
  if (isGlobal && !sees("dl") && !sees("da")) throw Failure();
  return form(isGlobal ? "::$0" : "$0", {operation()});
}

Node* Parser::operation() {
  if (const Spelling* row = acceptRow(kPrefixOperators)) return operands("$t($0)", "e", row->text);
  // The braces below make the evaluation run from left to right, so the type is read before its
  // operands. A "_" starts a list up to "E", and without it there is one expression:
  // "cvi_Li1ELi2EE" gives "(int)(1, 2)".
  if (accept("cv"))
    return form("($0)($1)", {type(), accept("_") ? listUntil("E", &Parser::expression) : expression()});
  const Operator* row = acceptRow(kOperators);
  if (!row || row->form.empty()) throw Failure();
  return operands(row->form, row->operands, row->symbol);
}

Node* Parser::operands(std::string_view pattern, std::string_view kinds, std::string_view text) {
  // One child for each letter, read in that order, so "$0" in the pattern is the first letter's
  // operand. For "cl" the letters are "el": "cl1fLi1EE" gives "f(1)".
  std::vector<Node*> children;
  for (const char kind : kinds)
    children.push_back(kind == 'e'   ? expression()
                       : kind == 't' ? type()
                       : kind == 'p' ? templateParameter()
                       : kind == 'u' ? unresolvedName(accept("gs"))
                                     : listUntil("E", &Parser::expression));
  return form(pattern, std::move(children), text);
}

// ("nw" | "na") expression... "_" type ["pi" expression...] "E"
Node* Parser::newExpression(bool isGlobal) {
  // take(2) also moves past the code, which the caller has seen but not consumed.
  const std::string keyword = std::string(isGlobal ? "::new" : "new") + (take(2) == "na" ? "[]" : "");
  // Null prints nothing. Both branches consume the "_", the list as its end, so the type comes
  // next either way.
  Node* placement = accept("_") ? nullptr : form("($0)", {listUntil("_", &Parser::expression)});
  Node* allocated = type();
  Node* initializer = accept("pi") ? operands("($0)", "l") : nullptr;
  // With an initializer, the list has already consumed the closing "E". So "nw_iE" gives "new
  // int", and "nwLi1E_ipiLi2EE" gives "new(1) int(2)".
  if (!initializer) expect("E");
  return form("$t$0 $1$2", {placement, allocated, initializer}, keyword);
}

// What stands between "L" and "E".
Node* Parser::literal() {
  if (const Spelling* row = acceptRow(kTruthValues)) return word(row->text);
  if (const IntegerLiteral* row = acceptRow(kIntegerLiterals)) {
    // number throws if there are no digits, so value[0] exists.
    std::string value(number());
    if (row->isSigned && value[0] == 'n') value[0] = '-';
    return form(row->form, {}, value);
  }
  if (seesOneOf("fd")) return floatLiteral(take(1) == "d");
  // "b0" and "b1" were taken above, so any other "b" is malformed; "e", a long double, is refused
  // as well.
  if (seesOneOf("be")) throw Failure();
  // A function or object as the value: "_Z1fv" gives "f()".
  if (accept("_Z") || accept("Z")) return encoding();
  Node* literalType = type();
  const std::string_view value = digits();
  // Something behind the digits is a literal form that isn't handled, which is told apart from a
  // malformed name.
  if (!sees("E")) throw Failure{kUnsupportedConstruct};
  // A type without a value stands for itself: "Dn" gives "std::nullptr_t", while "3Foo1" gives
  // "(Foo)1".
  return value.empty() ? literalType : form("($0)$t", {literalType}, value);
}

// The bits in hexadecimal, from the highest; zeros at the end may be left out.
Node* Parser::floatLiteral(bool isDouble) {
  std::string written;
  const size_t width = isDouble ? 16 : 8;
  while (written.size() < width && seesOneOf("0123456789abcdef")) written += take(1);
  // Puts the omitted zeros back. For a float, "3f8" becomes "3f800000", which is 1.0; without them
  // the digits would land in the low bits.
  written.resize(width, '0');
  uint64_t bits = 0;
  // There are exactly 8 or 16 hexadecimal digits by now, so this can neither fail nor overflow.
  std::from_chars(written.data(), written.data() + width, bits, 16);
  char text[32];
  std::snprintf(text, sizeof(text), "%a",
                isDouble ? valueOf<double>(bits) : valueOf<float>(static_cast<uint32_t>(bits)));
  return form(isDouble ? "$t" : "$tf", {}, text);
}

// base | "sr" unresolved-type base | "srN" unresolved-type [template-args] simple-id... "E" base
//      | "sr" simple-id... "E" base
Node* Parser::unresolvedName(bool isGlobal) {
  Node* scope = nullptr;
  if (accept("sr")) {
    const bool isNested = accept("N");
    // Whether a list of simple-ids that ends with "E" follows. A lone type after "sr" has none,
    // and the base comes right behind it.
    const bool hasLevels = isNested || seesDigit();
    if (!seesDigit()) scope = unresolvedType();
    // If a digit came next, no type was read and this test can't hold, so scope isn't null here.
    if (isNested && sees("I")) scope = withTemplateArgs(scope);
    while (hasLevels && !accept("E")) scope = nested(scope, simpleId());
  }
  // nested returns the base alone if scope is null. "sr1A1BE1f" first builds A::B and then gives
  // "A::B::f".
  return form(isGlobal ? "::$0" : "$0", {nested(scope, baseUnresolvedName())});
}

Node* Parser::unresolvedType() {
  // Already in the table, so it isn't entered again; the other types are, which keeps the numbers
  // of later substitutions right.
  if (sees("S")) return substitution();
  return substitutable(sees("T") ? templateParameter() : declType());
}

// simple-id | "on" operator-name [template-args] | "dn" (simple-id | unresolved-type)
Node* Parser::baseUnresolvedName() {
  if (accept("dn")) return form("~$0", {seesDigit() ? simpleId() : unresolvedType()});
  if (!accept("on")) return simpleId();
  Node* name = operatorName();
  return sees("I") ? withTemplateArgs(name) : name;
}

Node* Parser::simpleId() {
  Node* name = sourceName();
  return sees("I") ? withTemplateArgs(name) : name;
}

}  // namespace KivSpir::demangle
