// The productions of encodings and names.
#include <charconv>
#include <utility>

#include "llvm_ext/spir/demangle/parser.h"

namespace KivSpir::demangle {
namespace {

// Reads the names of functions, variables and special objects such as vtables. encoding is the way
// in: it takes a special name, or a name and then the signature if one follows. name chooses among
// nested, local, substituted and plain names, which lead to identifiers, operators, constructors
// and unnamed types. They share the table of substitutions, and later codes refer to entries by
// position, so prefixes must be entered in the order in which they are read. nested hands what the
// parser asks about the last component up to the combined name.
constexpr Spelling kSpecialOfType[] = {
    {"TV", "vtable for "}, {"TT", "VTT for "}, {"TI", "typeinfo for "}, {"TS", "typeinfo name for "}};
constexpr Spelling kSpecialOfName[] = {{"GV", "guard variable for "}, {"GR", "reference temporary for "}};

constexpr std::string_view kString = "std::string";
constexpr Spelling kStandardNames[] = {{"Sa", "std::allocator"}, {"Sb", "std::basic_string"},
                                       {"Ss", kString},          {"Si", "std::istream"},
                                       {"So", "std::ostream"},   {"Sd", "std::iostream"}};

// For the scope "A<int>" this is "A", so its constructor prints as "A<int>::A".
Node* baseNameOf(Node* name) { return name->baseName ? name->baseName : name; }

}  // namespace

// special-name | name [[result] parameters]
Node* Parser::encoding() {
  const Nesting nesting(depth_);
  if (seesOneOf("TG")) return specialName();
  std::string memberQualifiers;
  Node* entity = name(memberQualifiers);
  // An "E" ends an enclosing construct and a "." starts a suffix. Anything else is a signature,
  // which the name of a variable lacks.
  if (!rest_.empty() && !seesOneOf("E.")) {
    // Template arguments within the signature must not replace the function's own. In
    // "_Z1fIiEv1AIT_E", "T_" has to stay int although it stands in the arguments of A.
    const bool tagged = std::exchange(tagsTemplates_, false);
    // The result is encoded only for template instances, and for special members not even then:
    // "_Z1fi" gives "f(int)".
    Node* result = entity->endsWithTemplateArgs && !entity->isSpecialMember ? type() : nullptr;
    entity = make(Node::Function, {result, entity, parameters()});
    tagsTemplates_ = tagged;
  }
  return make(Node::Qualified, {entity}, memberQualifiers);
}

Node* Parser::specialName() {
  if (const Spelling* row = acceptRow(kSpecialOfType)) return form("$t$0", {type()}, row->text);
  if (const Spelling* row = acceptRow(kSpecialOfName)) return form("$t$0", {qualifiedName()}, row->text);
  if (accept("TC")) {
    // The complete type comes first in the code but last in the text: "TC1A0_1B" gives
    // "construction vtable for B-in-A".
    Node* whole = type();
    number();
    expect("_");
    return form("construction vtable for $0-in-$1", {type(), whole});
  }
  expect("T");
  const char* const kind = sees("c") ? "covariant return" : sees("v") ? "virtual" : "non-virtual";
  // A covariant thunk has two offsets, the others one. Their numbers are checked but not shown:
  // "_ZThn8_N1A1fEv" gives "non-virtual thunk to A::f()".
  if (accept("c")) callOffset();
  callOffset();
  return form("$t thunk to $0", {encoding()}, kind);
}

// "h" number "_" | "v" number "_" number "_"
void Parser::callOffset() {
  if (!accept("h")) {
    expect("v");
    number();
    expect("_");
  }
  number();
  expect("_");
}

// nested-name | local-name | substitution template-args | ["St"] unqualified-name [template-args]
// The qualifiers of a member function belong behind its parameters, so they are handed back.
Node* Parser::name(std::string& qualifiers) {
  const Nesting nesting(depth_);
  accept("L");
  if (accept("N")) return nestedName(qualifiers);
  if (accept("Z")) return localName(qualifiers);
  if (sees("S") && !sees("St")) return withTemplateArgs(substitution());
  const bool isStandard = accept("St");
  if (isStandard) accept("L");
  Node* unscoped = nested(isStandard ? word("std") : nullptr, unqualifiedName(nullptr));
  // A template's name is entered ahead of its arguments, so that it can be reused with others. A
  // plain name isn't entered here; typeIn does that when it is used as a type.
  return sees("I") ? withTemplateArgs(substitutable(unscoped)) : unscoped;
}

Node* Parser::qualifiedName() {
  std::string qualifiers;
  Node* entity = name(qualifiers);
  return qualifiers.empty() ? entity : make(Node::Qualified, {entity}, qualifiers);
}

Node* Parser::unqualifiedName(Node* scope) {
  if (seesDigit()) return sourceName();
  if (seesOneOf("CD")) return constructorOrDestructor(scope);
  return accept("U") ? unnamedType() : operatorName();
}

Node* Parser::nested(Node* scope, Node* name) {
  if (!scope) return name;
  Node* node = form("$0::$1", {scope, name});
  node->baseName = baseNameOf(name);
  node->endsWithTemplateArgs = name->endsWithTemplateArgs;
  node->isSpecialMember = name->isSpecialMember;
  return node;
}

// "N" qualifiers ["St"] component... "E". Every prefix may be substituted, but not the whole.
Node* Parser::nestedName(std::string& memberQualifiers) {
  memberQualifiers = qualifiers(Qualifier::Member);
  Node* prefix = accept("St") ? word("std") : nullptr;
  for (;;) {
    // Must be asked before the component is consumed. A prefix that starts as a substitution needs
    // no new entry.
    const bool isKnown = sees("S") && !prefix;
    prefix = prefixComponent(prefix);
    accept("M");
    // Leaves before the entry below, so in "N1A1B1CE" A becomes "S_", A::B becomes "S0_", and the
    // whole gets no number.
    if (accept("E")) return prefix;
    if (!isKnown) substitutable(prefix);
  }
}

Node* Parser::prefixComponent(Node* prefix) {
  if (sees("I") && prefix) return withTemplateArgs(prefix);
  if (sees("S")) return nested(prefix, substitution());
  if (sees("T")) return nested(prefix, templateParameter());
  // Has to precede unqualifiedName, which takes a "D" for a destructor.
  if (sees("Dt") || sees("DT")) return nested(prefix, declType());
  accept("L");
  return nested(prefix, unqualifiedName(prefix));
}

// "Z" encoding "E" (name | "s") [discriminator]
Node* Parser::localName(std::string& qualifiers) {
  Node* function = encoding();
  expect("E");
  if (sees("d")) throw Failure{kUnsupportedConstruct};
  Node* entity = accept("s") ? word("string literal") : name(qualifiers);
  // Tells apart equal names within one function. It is read but not shown: "_ZZ1fvE1x_0" gives
  // "f()::x".
  discriminator();
  return nested(function, entity);
}

void Parser::discriminator() {
  if (accept("__")) {
    number();
    expect("_");
  } else if (sees("_") && seesDigit(1)) {
    take(2);
  }
}

// length identifier
Node* Parser::sourceName() {
  const std::string_view written = digits();
  size_t length = 0;
  std::from_chars(written.data(), written.data() + written.size(), length);
  // from_chars leaves length at 0 if there are no digits or the number overflows, so both cases
  // end here as well.
  if (length == 0) throw Failure();
  constexpr std::string_view kAnonymous = "_GLOBAL__N";
  const std::string_view identifier = take(length);
  return word(identifier.substr(0, kAnonymous.size()) == kAnonymous ? "(anonymous namespace)" : identifier);
}

// "C1" to "C3" | "D0" to "D2"
Node* Parser::constructorOrDestructor(Node* scope) {
  const bool isDestructor = sees("D");
  // Without a scope there is no class to take the name from.
  if (!scope || !seesOneOf(isDestructor ? "012" : "123", 1)) throw Failure();
  take(2);
  // The short name would hide what the constructor is called. The node can be changed in place,
  // since each "Ss" makes a new one and printing comes later.
  if (scope->text == kString) {
    scope->text = "std::basic_string<char, std::char_traits<char>, std::allocator<char> >";
    scope->baseName = word("basic_string");
  }
  Node* node = form(isDestructor ? "~$0" : "$0", {baseNameOf(scope)});
  node->isSpecialMember = true;
  return node;
}

// "Ut" [number] "_" | "Ul" parameters "E" [number] "_"
Node* Parser::unnamedType() {
  // The number is shown as written: "Ut_" gives "'unnamed'" and "Ut0_" gives "'unnamed0'".
  Node* node;
  if (accept("t")) {
    node = form("'unnamed$t'", {}, digits());
  } else {
    expect("l");
    const std::vector<Node*>& types = parameters()->children;
    expect("E");
    node = form("'lambda$t'($0)", {types.empty() ? nullptr : types.back()}, digits());
  }
  expect("_");
  return node;
}

// "S" [seq-id] "_", or one of the standard's names
Node* Parser::substitution() {
  // Has to come before the index, whose digits don't include lower-case letters. These names take
  // no place in the table.
  if (const Spelling* row = acceptRow(kStandardNames)) return word(row->text);
  expect("S");
  const size_t entry = index(36);
  if (entry >= substitutions_.size()) throw Failure();
  return substitutions_[entry];
}

}  // namespace KivSpir::demangle
