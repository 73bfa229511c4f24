// Prints the tree. A type's text has a left and a right part, around the place where a declared name would
// stand.
#include "llvm_ext/spir/demangle/node.h"

namespace KivSpir::demangle {
namespace {

// Walks the parsed tree and appends its text to one string. whole prints a node's left part and
// then its right part; both switch on the node's kind, after resolved has followed template
// parameters to their arguments. Function and array types put parameters and dimensions into the
// right part, which for lists and forms is empty. While expansion repeats a pattern, it sets the
// current pack and index that resolved reads, and it puts the outer ones back afterwards. step and
// Nesting bound the work, the text and the depth by throwing Failure.
class Printer {
 public:
  void whole(const Node& node) {
    left(node);
    right(node);
  }

  std::string out;

 private:
  // Substitutions let a short name stand for a text of any length, or for any number of empty ones.
  static constexpr size_t kLongestText = 1 << 16;
  static constexpr size_t kMostSteps = 1 << 18;

  void step() {
    if (++steps_ > kMostSteps || out.size() > kLongestText) throw Failure();
  }

  const Node& resolved(const Node& node);
  const Node& unqualified(const Node& node);
  bool is(Node::Kind kind, const Node& node) { return unqualified(node).kind == kind; }
  bool leadsToFunction(const Node& type);
  const Node* packOf(const Node& pattern);

  void left(const Node& node);
  void right(const Node& node);
  void form(const Node& node);
  template <class PrintElement>
  void separated(size_t count, PrintElement printElement);
  void expansion(const Node& pattern);
  void functionLeft(const Node* result, const Node* name);
  void arrayRight(const Node& element, const Node& dimension);

  unsigned depth_ = 0;
  size_t steps_ = 0;
  // Null outside an expansion; packIndex_ counts only while this is set.
  const Node* expandedPack_ = nullptr;
  size_t packIndex_ = 0;
};

const Node& Printer::resolved(const Node& start) {
  const Node* node = &start;
  // Counting each round also ends a parameter that leads back to itself.
  for (step(); node->kind == Node::Parameter; step()) {
    node = node->children[0];
    // If "T_" stands for the pack of int and char, it is char while packIndex_ is 1. A pack that
    // isn't being expanded stays whole and prints as a list.
    if (node == expandedPack_) node = node->children[packIndex_];
  }
  return *node;
}

const Node& Printer::unqualified(const Node& start) {
  const Node* node = &resolved(start);
  while (node->kind == Node::Qualified) node = &resolved(*node->children[0]);
  return *node;
}

// Whether the type's left part ends inside the parenthesis of a function type, as "void (*" does.
// A name then follows without a blank: "void (*f(int))(char)".
bool Printer::leadsToFunction(const Node& type) {
  const Node* node = &unqualified(type);
  while (node->kind == Node::Indirection && node->text == "*") node = &unqualified(*node->children[0]);
  if (node->kind == Node::MemberPointer) return is(Node::Function, *node->children[1]);
  if (node->kind == Node::Indirection) return is(Node::Function, *node->children[0]);
  return node->kind == Node::Function;
}

const Node* Printer::packOf(const Node& pattern) {
  // Follows only the first child of each node, which can be null, as for a function without a
  // result. The first parameter on that path decides; if it isn't bound to a pack, there is
  // nothing to repeat.
  for (const Node* node = &pattern; node && !node->children.empty(); node = node->children[0]) {
    step();
    if (node->kind == Node::Parameter)
      return node->children[0]->kind == Node::Pack ? node->children[0] : nullptr;
  }
  return nullptr;
}

void Printer::form(const Node& node) {
  for (size_t i = 0; i < node.form.size(); ++i) {
    if (node.form[i] != '$')
      out += node.form[i];
    else if (node.form[++i] == 't')
      out += node.text;
    else if (const Node* child = node.children[node.form[i] - '0'])
      whole(*child);
  }
}

// An element that prints nothing gets no comma.
template <class PrintElement>
void Printer::separated(size_t count, PrintElement printElement) {
  // Where the list begins. An element gets a comma only if something was printed since then, and
  // the comma is taken back if the element turns out empty. So int, an empty pack and char give
  // "int, char".
  const size_t start = out.size();
  for (size_t i = 0; i < count; ++i) {
    const size_t before = out.size();
    if (before != start) out += ", ";
    const size_t afterComma = out.size();
    printElement(i);
    if (out.size() == afterComma) out.resize(before);
  }
}

void Printer::expansion(const Node& pattern) {
  const Node* pack = packOf(pattern);
  if (!pack) return whole(pattern);
  // Expansions can nest, so the outer position is restored at the end. With a pack of int and
  // char, the pattern "T_*" gives "int*, char*".
  const Node* const outerPack = expandedPack_;
  const size_t outerIndex = packIndex_;
  separated(pack->children.size(), [&](size_t i) {
    expandedPack_ = pack;
    packIndex_ = i;
    whole(pattern);
  });
  expandedPack_ = outerPack;
  packIndex_ = outerIndex;
}

void Printer::functionLeft(const Node* result, const Node* name) {
  const size_t start = out.size();
  if (result) left(*result);
  // The result is dereferenced only if it printed something, so it can't be null there.
  if (out.size() != start && !(name && leadsToFunction(*result))) out += ' ';
  if (name)
    left(*name);
  else
    out += '(';
}

void Printer::left(const Node& given) {
  const Nesting nesting(depth_);
  const Node& node = resolved(given);
  const std::vector<Node*>& child = node.children;
  switch (node.kind) {
    case Node::List:
    case Node::Pack:
      return separated(child.size(), [&](size_t i) { whole(*child[i]); });
    case Node::Expansion:
      return expansion(*child[0]);
    case Node::TemplateId:
      whole(*child[0]);
      out += '<';
      whole(*child[1]);
      // Keeps two closing brackets apart: "A<B<int> >".
      out += out.back() == '>' ? " >" : ">";
      return;
    case Node::Qualified:
      left(*child[0]);
      // A function's qualifiers belong behind its parameters, so right prints them.
      if (!is(Node::Function, node)) out += node.text;
      return;
    case Node::Indirection:
      left(*child[0]);
      // A pointer to an array needs parentheses, which right closes: "PA3_i" gives "int (*) [3]".
      out += (is(Node::Array, *child[0]) ? " (" : "") + node.text;
      return;
    case Node::MemberPointer:
      left(*child[1]);
      whole(*child[0]);
      out += "::*";
      // Prints the right part here, so right does nothing for this kind: "M1AFviE" gives "void
      // (A::*)(int)".
      return right(*child[1]);
    case Node::Array:
      return left(*child[0]);
    case Node::Function:
      return functionLeft(child[0], child[1]);
    default:
      return form(node);
  }
}

void Printer::arrayRight(const Node& element, const Node& dimension) {
  out += " [";
  whole(dimension);
  out += ']';
  const size_t blank = out.size();
  right(element);
  // The nested dimension starts with a blank of its own, which is removed: "A2_A3_i" gives "int
  // [2][3]".
  if (is(Node::Array, element)) out.erase(blank, 1);
}

void Printer::right(const Node& given) {
  const Nesting nesting(depth_);
  const Node& node = resolved(given);
  const std::vector<Node*>& child = node.children;
  switch (node.kind) {
    case Node::Qualified:
      right(*child[0]);
      if (is(Node::Function, node)) out += node.text;
      return;
    case Node::Indirection:
      if (is(Node::Array, *child[0])) out += ')';
      return right(*child[0]);
    case Node::Array:
      return arrayRight(*child[0], *child[1]);
    case Node::Function:
      // Without a name, functionLeft has opened a parenthesis that is closed here. "PFviE" has
      // "void (*" on the left and ")(int)" on the right.
      out += child[1] ? "(" : ")(";
      whole(*child[2]);
      out += ')';
      // The result's right part encloses the whole declaration, so it comes last.
      if (child[0]) right(*child[0]);
      return;
    default:
      return;
  }
}

}  // namespace

std::string print(const Node& root) {
  Printer printer;
  printer.whole(root);
  return std::move(printer.out);
}

}  // namespace KivSpir::demangle
