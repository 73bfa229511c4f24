// Recursive descent over a mangled name. The next characters always tell the production, so nothing is read
// twice.
#pragma once
#include <deque>

#include "llvm_ext/spir/demangle/node.h"

namespace KivSpir::demangle {

// A row of the tables from codes to texts.
struct Spelling {
  std::string_view code;
  std::string_view text;
};

class Parser {
 public:
  explicit Parser(std::string_view name) : rest_(name) {}

  // The tree lives as long as the parser. Throws Failure.
  const Node& parse();

 private:
  // ---- input ----
  char peek(size_t ahead = 0) const { return ahead < rest_.size() ? rest_[ahead] : '\0'; }
  bool sees(std::string_view code) const { return rest_.substr(0, code.size()) == code; }
  bool seesOneOf(std::string_view letters, size_t ahead = 0) const {
    return letters.find(peek(ahead)) != letters.npos;
  }
  bool seesDigit(size_t ahead = 0) const { return seesOneOf("0123456789", ahead); }
  std::string_view take(size_t count);
  bool accept(std::string_view code);
  void expect(std::string_view code);
  // The first row whose code comes next, or null.
  template <class Row, size_t count>
  const Row* acceptRow(const Row (&rows)[count]) {
    for (const Row& row : rows)
      if (accept(row.code)) return &row;
    return nullptr;
  }
  std::string_view digits();  // may be none
  std::string_view number();  // with an 'n' for minus
  size_t index(unsigned base);

  // ---- nodes ----
  Node* make(Node::Kind kind, std::vector<Node*> children, std::string_view text = {});
  Node* form(std::string_view form, std::vector<Node*> children = {}, std::string_view text = {});
  Node* word(std::string_view text) { return form("$t", {}, text); }
  Node* substitutable(Node* node) { return substitutions_.emplace_back(node); }
  Node* listUntil(std::string_view end, Node* (Parser::*element)());

  // ---- names.cpp ----
  Node* encoding();
  Node* specialName();
  void callOffset();
  Node* name(std::string& qualifiers);
  Node* qualifiedName();
  Node* unqualifiedName(Node* scope);
  Node* nestedName(std::string& qualifiers);
  Node* prefixComponent(Node* prefix);
  Node* localName(std::string& qualifiers);
  void discriminator();
  Node* sourceName();
  Node* constructorOrDestructor(Node* scope);
  Node* unnamedType();
  Node* substitution();
  Node* nested(Node* scope, Node* name);

  // ---- types.cpp ----
  Node* type() { return typeIn(Qualifier::Type); }
  Node* typeIn(Qualifier::Mode mode, bool takesTemplateArgs = true);
  std::string qualifiers(Qualifier::Mode mode);
  Node* compoundType();
  Node* builtinType();
  Node* openclVector();
  Node* parameters();
  Node* functionType();
  Node* arrayType();
  Node* vectorType();
  Node* declType();
  Node* templateParameter();
  Node* withTemplateArgs(Node* name);
  Node* templateArg();

  // ---- expressions.cpp ----
  Node* operatorName();
  Node* expression();
  Node* operation();
  Node* operands(std::string_view form, std::string_view kinds, std::string_view text = {});
  Node* newExpression(bool isGlobal);
  Node* literal();
  Node* floatLiteral(bool isDouble);
  Node* unresolvedName(bool isGlobal);
  Node* unresolvedType();
  Node* baseUnresolvedName();
  Node* simpleId();

  std::string_view rest_;
  std::deque<Node> nodes_;
  std::vector<Node*> substitutions_;
  std::vector<Node*> templateParameters_;
  std::vector<std::pair<Node*, size_t>> forwardReferences_;  // to template parameters, with their numbers
  bool tagsTemplates_ = true;  // template arguments become the current template parameters
  unsigned depth_ = 0;
};

}  // namespace KivSpir::demangle
