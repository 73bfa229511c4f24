// The demangler's entry, and what all productions of its parser use.
#include <cstdlib>
#include <cstring>

#include "llvm_ext/spir/demangle/parser.h"

namespace KivSpir {
namespace demangle {

// Turns a mangled name into text in two stages: the parser builds a tree of nodes that it owns,
// and print walks that tree. After "_Z", parse reads an encoding, otherwise a bare type; apart
// from a suffix that starts with ".", leftover input is a failure. Only then does it link the
// template parameters that were used ahead of their arguments, to the arguments recorded last.
// demangleInto keeps the parser alive until the text is made and turns exceptions into the status
// that __cxa_demangle reports.
const Node& Parser::parse() {
  const bool isEncoding = accept("_Z");
  Node* root = isEncoding ? encoding() : type();
  // The suffix stays visible: "_Z1fv.1" gives "f() (.1)".
  if (isEncoding && sees(".")) root = form("$0 ($t)", {root}, take(rest_.size()));
  if (!rest_.empty()) throw Failure();
  for (const auto& [reference, number] : forwardReferences_) {
    if (number >= templateParameters_.size()) throw Failure();
    reference->children = {templateParameters_[number]};
  }
  return *root;
}

std::string_view Parser::take(size_t count) {
  if (count > rest_.size()) throw Failure();
  const std::string_view taken = rest_.substr(0, count);
  rest_.remove_prefix(count);
  return taken;
}

bool Parser::accept(std::string_view code) {
  if (!sees(code)) return false;
  take(code.size());
  return true;
}

void Parser::expect(std::string_view code) {
  if (!accept(code)) throw Failure();
}

std::string_view Parser::digits() {
  size_t count = 0;
  while (seesDigit(count)) ++count;
  return take(count);
}

std::string_view Parser::number() {
  // Kept so that the result spans the sign as well: "n8" is handed back as "n8".
  const char* const start = rest_.data();
  accept("n");
  if (digits().empty()) throw Failure();
  return {start, static_cast<size_t>(rest_.data() - start)};
}

// "_" is 0, and a number before it one more than it says.
size_t Parser::index(unsigned base) {
  constexpr size_t kBeyondAnyTable = 1 << 24;
  if (accept("_")) return 0;
  size_t value = 0;
  do {
    const size_t digit = std::string_view("0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ").find(take(1));
    // A character that isn't listed gives npos, which fails the first test too. The limit is
    // tested before the multiplication, so value can't overflow. In base 36, "0_" is 1 and "10_"
    // is 37.
    if (digit >= base || value > kBeyondAnyTable) throw Failure();
    value = value * base + digit;
  } while (!accept("_"));
  return value + 1;
}

Node* Parser::make(Node::Kind kind, std::vector<Node*> children, std::string_view text) {
  // A deque leaves its elements in place when it grows at the end, so node pointers stay valid.
  return &nodes_.emplace_back(Node{kind, {}, std::string(text), std::move(children)});
}

Node* Parser::form(std::string_view form, std::vector<Node*> children, std::string_view text) {
  Node* node = make(Node::Form, std::move(children), text);
  // Only a view is kept, so the pattern must outlive the node; callers pass literals or table
  // entries. The text, by contrast, is copied.
  node->form = form;
  return node;
}

Node* Parser::listUntil(std::string_view end, Node* (Parser::*element)()) {
  std::vector<Node*> elements;
  while (!accept(end)) elements.push_back((this->*element)());
  return make(Node::List, std::move(elements));
}

}  // namespace demangle

namespace {

DemangleStatus demangleInto(const char* name, char*& buffer, size_t* size) try {
  if (!name || (buffer && !size)) return kInvalidArguments;
  demangle::Parser parser(name);
  const std::string text = print(parser.parse());
  const size_t needed = text.size() + 1;
  if (!buffer || *size < needed) {
    // With a null buffer this allocates. If it fails, the caller's old buffer is untouched and
    // still the caller's.
    void* grown = std::realloc(buffer, needed);
    if (!grown) return kOutOfMemory;
    buffer = static_cast<char*>(grown);
    if (size) *size = needed;
  }
  std::memcpy(buffer, text.c_str(), needed);
  return kDemangled;
} catch (const demangle::Failure& failure) {
  return failure.status;
} catch (const std::bad_alloc&) {
  return kOutOfMemory;
}

}  // namespace

char* __cxa_demangle(const char* mangledName, char* buffer, size_t* size, int* status) noexcept {
  const DemangleStatus result = demangleInto(mangledName, buffer, size);
  if (status) *status = result;
  return result == kDemangled ? buffer : nullptr;
}

}  // namespace KivSpir
