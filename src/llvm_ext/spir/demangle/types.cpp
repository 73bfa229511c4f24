// The productions of types and template arguments, with SPIR's and OpenCL's forms.
#include <utility>

#include "llvm_ext/spir/demangle/parser.h"

namespace KivSpir::demangle {
namespace {

// clang-format off
constexpr Spelling kBuiltinTypes[] = {
    {"v", "void"}, {"w", "wchar_t"}, {"b", "bool"}, {"c", "char"}, {"a", "signed char"}, {"h", "unsigned char"},
    {"s", "short"}, {"t", "unsigned short"}, {"i", "int"}, {"j", "unsigned int"}, {"l", "long"},
    {"m", "unsigned long"}, {"x", "long long"}, {"y", "unsigned long long"}, {"n", "__int128"},
    {"o", "unsigned __int128"}, {"f", "float"}, {"d", "double"}, {"e", "long double"}, {"g", "__float128"},
    {"z", "..."}, {"Dd", "decimal64"}, {"De", "decimal128"}, {"Df", "decimal32"}, {"Dh", "decimal16"},
    {"Di", "char32_t"}, {"Ds", "char16_t"}, {"Da", "auto"}, {"Dn", "std::nullptr_t"},
    {"u3i1d", "image1d_t"}, {"u3i1b", "image1d_buffer_t"}, {"u3i1a", "image1d_array_t"}, {"u3i2d", "image2d_t"},
    {"u3i2b", "image2d_buffer_t"}, {"u3i3d", "image3d_t"}, {"u2ev", "event_t"}, {"u2sa", "sampler_t"},
    {"u2sz", "spir_size_t"}, {"u2pd", "spir_ptrdiff_t"}};

constexpr Spelling kVectorCounts[] = {{"u2v2", "2"}, {"u2v3", "3"}, {"u2v4", "4"}, {"u2v8", "8"}, {"u3v16", "16"}};
constexpr Spelling vector_element_names[] = {
    {"b", "bool"}, {"c", "uchar"}, {"a", "char"}, {"h", "uchar"}, {"s", "short"}, {"t", "ushort"}, {"i", "int"},
    {"j", "uint"}, {"l", "long"}, {"m", "ulong"}, {"f", "float"}, {"d", "double"}, {"Dh", "half"}};

// "R" and "O" are also qualifiers of member functions, but only in Member mode, so a type's
// qualifiers leave them for this table.
constexpr Spelling kIndirections[] = {{"P", "*"}, {"R", "&"}, {"O", "&&"}};
constexpr Spelling kDomains[] = {{"C", " complex"}, {"G", " imaginary"}};
// clang-format on

}  // namespace

// All but builtin types and bare substitutions may be substituted later.
Node* Parser::typeIn(Qualifier::Mode mode, bool takesTemplateArgs) {
  const Nesting nesting(depth_);
  // Compared by length, because a passed-over "U" consumes input without giving any text.
  const size_t before = rest_.size();
  const std::string text = qualifiers(mode);
  // All the qualifiers together make one entry, and it follows those of the inner type. In "PKc",
  // "char const" is entered first and "char const*" second.
  if (rest_.size() != before) return substitutable(make(Node::Qualified, {type()}, text));
  if (Node* builtin = builtinType()) return builtin;

  Node* head;
  if (sees("T"))
    head = substitutable(templateParameter());
  else if (sees("S") && !sees("St"))
    head = substitution();
  else
    return substitutable(compoundType());
  // With arguments the result is a new type and gets an entry of its own, besides the one that a
  // template parameter already has.
  return takesTemplateArgs && sees("I") ? substitutable(withTemplateArgs(head)) : head;
}

// Among a type's qualifiers, a "U" that starts none is passed over: its name is then read as a class, and
// what it qualifies as a further type.
std::string Parser::qualifiers(Qualifier::Mode mode) {
  // One flag for each row makes the order of the text independent of the input, and repeats
  // harmless: "VK" gives " const volatile".
  bool isPresent[std::size(kQualifiers)] = {};
  for (size_t before = 0; before != rest_.size();) {
    before = rest_.size();
    for (size_t i = 0; i < std::size(kQualifiers); ++i)
      if (kQualifiers[i].mode == Qualifier::Any || kQualifiers[i].mode == mode)
        isPresent[i] |= accept(kQualifiers[i].code);
    // Tried only after a pass that found nothing, since several rows start with "U" themselves.
    // Consuming it changes the length and so causes another pass.
    if (before == rest_.size() && mode == Qualifier::Type) accept("U");
  }
  std::string text;
  for (size_t i = 0; i < std::size(kQualifiers); ++i)
    if (isPresent[i]) text += kQualifiers[i].text;
  return text;
}

Node* Parser::compoundType() {
  if (const Spelling* row = acceptRow(kIndirections)) return make(Node::Indirection, {type()}, row->text);
  if (const Spelling* row = acceptRow(kDomains)) return form("$0$t", {type()}, row->text);
  if (accept("F")) return functionType();
  if (accept("A")) return arrayType();
  // Member mode lets the qualifiers of a member function, "R" and "O" included, be read as such:
  // "M1AKFvvE" gives "void (A::*)() const".
  if (accept("M")) return make(Node::MemberPointer, {type(), typeIn(Qualifier::Member)});
  // This and "Dv" must come before the test for "D", as declType fails on any code but its own
  // two.
  if (accept("Dp")) return make(Node::Expansion, {type()});
  if (accept("Dv")) return vectorType();
  if (sees("D")) return declType();
  if (!accept("U")) return qualifiedName();
  // Reached only from Member mode, because in Type mode qualifiers has consumed each leading "U".
  const std::string vendorQualifier = ' ' + sourceName()->text;
  return make(Node::Qualified, {type()}, vendorQualifier);
}

// Null when none comes next.
Node* Parser::builtinType() {
  if (const Spelling* row = acceptRow(kBuiltinTypes)) return word(row->text);
  // Must precede the general "u", which would read "u2v4" as a type called "v4".
  if ((sees("u2v") && seesDigit(3)) || (sees("u3v") && seesDigit(3) && seesDigit(4))) return openclVector();
  return accept("u") ? sourceName() : nullptr;
}

Node* Parser::openclVector() {
  const Spelling* count = acceptRow(kVectorCounts);
  // Both tables have to match, so a count such as 5 is a failure. "u2v4f" gives "float4".
  const Spelling* element = count ? acceptRow(vector_element_names) : nullptr;
  if (!element) throw Failure();
  return word(std::string(element->text).append(count->text));
}

// One type or more; a list that starts with void is empty.
Node* Parser::parameters() {
  // Asked before the loop, which still has to consume the "v".
  const bool isEmpty = sees("v");
  std::vector<Node*> types;
  do types.push_back(type());
  while (!rest_.empty() && !seesOneOf("E."));
  if (isEmpty) types.clear();
  return make(Node::List, std::move(types));
}

// "F" ["Y"] result parameters "E"
Node* Parser::functionType() {
  accept("Y");
  Node* result = type();
  // As in encoding, template arguments among the parameters must not become the current ones. The
  // result has been read before this takes effect.
  const bool tagged = std::exchange(tagsTemplates_, false);
  Node* function = make(Node::Function, {result, nullptr, parameters()});
  tagsTemplates_ = tagged;
  expect("E");
  return function;
}

// "A" [number | expression] "_" type. A dimension of 0 isn't shown.
Node* Parser::arrayType() {
  // For "A_i" and "A0_i" no digits are left, so the dimension is empty and both give "int []".
  Node* dimension = accept("0") || seesDigit() || sees("_") ? word(digits()) : expression();
  expect("_");
  return make(Node::Array, {type(), dimension});
}

// "Dv" number "_p" | "Dv" [number | expression] "_" type
Node* Parser::vectorType() {
  const bool isCounted = seesDigit();
  Node* dimension = isCounted || sees("_") ? word(digits()) : expression();
  expect("_");
  // Only a counted vector can be one of pixels: "Dv4_p" gives "pixel vector[4]" and "Dv4_f" gives
  // "float vector[4]".
  return form("$0 vector[$1]", {isCounted && accept("p") ? word("pixel") : type(), dimension});
}

// ("Dt" | "DT") expression "E"
Node* Parser::declType() {
  if (!accept("Dt")) expect("DT");
  Node* node = form("decltype($0)", {expression()});
  expect("E");
  return node;
}

// "T" [number] "_"
Node* Parser::templateParameter() {
  expect("T");
  const size_t number = index(10);
  // Bound to the argument itself, so later changes to the table don't affect this node.
  if (number < templateParameters_.size()) return make(Node::Parameter, {templateParameters_[number]});
  // Has no children until parse links it, which must happen before anything is printed.
  return forwardReferences_.emplace_back(make(Node::Parameter, {}), number).first;
}

// "I" template-arg... "E"
Node* Parser::withTemplateArgs(Node* name) {
  expect("I");
  std::vector<Node*> arguments;
  do {
    // Repeated for each argument, because a nested template leaves its own arguments here. In
    // "1AI1BIiET_E", "T_" would otherwise be taken for B's int.
    if (tagsTemplates_) templateParameters_.clear();
    arguments.push_back(templateArg());
  } while (!accept("E"));
  // Has to copy before the next statement moves the arguments away. The list read last wins: in
  // "_ZN1AIiE1fIcEEvT_", "T_" is char.
  if (tagsTemplates_) templateParameters_ = arguments;
  Node* node = make(Node::TemplateId, {name, make(Node::List, std::move(arguments))});
  // Keeps the innermost name, so a constructor of "N::A<int>" is called "A".
  node->baseName = name->baseName ? name->baseName : name;
  node->endsWithTemplateArgs = true;
  node->isSpecialMember = name->isSpecialMember;
  return node;
}

// type | "X" expression "E" | literal | "J" template-arg... "E"
Node* Parser::templateArg() {
  const Nesting nesting(depth_);
  // Becomes a single argument, so it takes one parameter number however many elements it has. "JE"
  // is an empty pack, which prints nothing.
  if (accept("J")) return make(Node::Pack, listUntil("E", &Parser::templateArg)->children);
  // expression consumes the "L" and the closing "E" itself, unlike the case of "X" below.
  if (sees("L")) return expression();
  if (!accept("X")) return type();
  Node* node = expression();
  expect("E");
  return node;
}

}  // namespace KivSpir::demangle
