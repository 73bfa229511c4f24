// The tree of a parsed name. Substitutions let a node have several parents.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "llvm_ext/spir/demangle/demangle.h"

namespace KivSpir::demangle {

// Ends the parsing or the printing.
struct Failure {
  DemangleStatus status = kInvalidName;
};

// Counts how deep a recursion is, and ends it before the stack does.
class Nesting {
 public:
  explicit Nesting(unsigned& depth) : depth_(depth) {
    if (depth_ == kLimit) throw Failure();
    ++depth_;
  }
  ~Nesting() { --depth_; }
  Nesting(const Nesting&) = delete;

 private:
  static constexpr unsigned kLimit = 256;
  unsigned& depth_;
};

// In the order in which they are printed.
struct Qualifier {
  enum Mode { Any, Member, Type };  // where it is read
  std::string_view code;
  std::string_view text;
  Mode mode;
};
inline constexpr Qualifier kQualifiers[] = {
    {"K", " const", Qualifier::Any},
    {"V", " volatile", Qualifier::Any},
    {"r", " restrict", Qualifier::Any},
    {"R", " &", Qualifier::Member},
    {"O", " &&", Qualifier::Member},
    {"U1R", " read_only", Qualifier::Type},
    {"U1W", " write_only", Qualifier::Type},
    {"U1B", " read_write", Qualifier::Type},
    {"U2A0", " addrspace(0)", Qualifier::Type},
    {"U2A1", " addrspace(1)", Qualifier::Type},
    {"U2A2", " addrspace(2)", Qualifier::Type},
    {"U2A3", " addrspace(3)", Qualifier::Type},
    {"U2A4", " addrspace(4)", Qualifier::Type},
    {"U2A5", " addrspace(5)", Qualifier::Type},
};

struct Node {
  // With what each keeps in its children and its text.
  enum Kind {
    Form,           // printed as `form` says
    List,           // its elements
    Pack,           // the same, as one template argument
    Parameter,      // the template argument that it stands for, once that is known
    Expansion,      // a pattern, printed for each element of the pack that it names
    TemplateId,     // name, list of arguments
    Qualified,      // type; the text follows it
    Indirection,    // pointee; the text is the sign of the pointer or reference
    MemberPointer,  // class, member's type
    Array,          // element, dimension
    Function,       // result or null, name or null, list of parameters
  };

  Kind kind;
  std::string_view form;  // "$0" to "$9" stand for children, "$t" for the text
  std::string text;
  std::vector<Node*> children;

  // What the parser asks of a name.
  Node* baseName = nullptr;  // what its constructors are called, if that isn't all of it
  bool endsWithTemplateArgs = false;
  bool isSpecialMember = false;  // constructors, destructors and conversions, which have no result type
};

std::string print(const Node& root);

}  // namespace KivSpir::demangle
