#pragma once
#include <cstdint>
#include <vector>

#include "hsail_asm/validate.h"

// What is declared, and where it can be seen, at one point of the walk over a program's definitions.
namespace HSAIL_ASM {

// Offsets that a scope collects. Leaving the scope costs as much as it has collected.
class ScopeSet {
 public:
  explicit ScopeSet(uint32_t sectionSize) : offsets_(sectionSize) {}

  // False when it was there.
  bool insert(uint32_t offset) {
    if (!offsets_.insert(offset)) return false;
    members_.push_back(offset);
    return true;
  }
  bool contains(uint32_t offset) const { return offsets_.contains(offset); }
  const std::vector<uint32_t>& members() const { return members_; }
  void clear() {
    for (const uint32_t offset : members_) offsets_.erase(offset);
    members_.clear();
  }

 private:
  OffsetSet offsets_;
  std::vector<uint32_t> members_;
};

// Directives by the string offsets of their names: a program holds each string once.
class SymbolTable {
 public:
  explicit SymbolTable(const BrigContainer& container)
      : directives_(container.directives()), byName_(container.strings().size() / 4 + 1) {}

  // The null view for a name that isn't there.
  Directive find(uint32_t name) const { return directives_.at(byName_[name / 4]); }
  void set(uint32_t name, const Directive& directive) {
    if (byName_[name / 4] == 0) names_.push_back(name);
    byName_[name / 4] = directive.brigOffset();
  }
  const std::vector<uint32_t>& names() const { return names_; }
  void clear() {
    for (const uint32_t name : names_) byName_[name / 4] = 0;
    names_.clear();
  }

 private:
  const DirectiveSection& directives_;
  std::vector<uint32_t> byName_;
  std::vector<uint32_t> names_;
};

enum ScopeDepth { SCOPE_TOPLEVEL, SCOPE_BODY, SCOPE_ARG };

enum class VariableRole { kPlain, kFunctionArgument, kKernelArgument };

// What a directive says of the symbol that it declares, whatever its kind.
namespace BrigHelper {
uint32_t getName(const Directive& symbol);  // the offset of its string
BrigLinkage getSymLinkage(const Directive& symbol);
inline bool isStatic(const Directive& symbol) { return getSymLinkage(symbol) == BRIG_LINKAGE_STATIC; }
bool isDecl(const Directive& symbol);
}  // namespace BrigHelper

class ValidatorContext {
 public:
  explicit ValidatorContext(const ValidatorImpl& state);

  // ---- where the walk stands ----
  // Symbols that the whole program, or the module that begins, will declare. A reference must lead to the
  // definition, wherever that stands.
  void announceLinked(const Directive& symbol) { announce(containerDefs_, symbol); }
  void announceStatic(const Directive& symbol) { announce(moduleStaticDefs_, symbol); }
  void leaveModule();
  void enterBody() { scopeDepth_ = SCOPE_BODY; }
  void leaveBody();
  void enterArgScope(const Directive& start);
  void leaveArgScope(const Directive& end);

  // ---- declarations ----
  void addGlobalSym(const Directive& symbol);
  void defineVar(const Directive& symbol, VariableRole role = VariableRole::kPlain);
  void defineLabel(const DirectiveLabel& label);

  // ---- uses ----
  void checkLabelUse(const DirectiveLabel& label);
  // The labels of a label list.
  template <class List>
  void checkLabelUses(const List& list) {
    if (!scope().labelLists.insert(list.brigOffset())) return;
    for (unsigned i = 0; i < list.labels().size(); ++i) checkLabelUse(list.labels()[i]);
  }
  void checkSymUse(const Operand& user, const Directive& symbol) const;
  void checkVarUse(const Operand& user, const Directive& variable) const;
  void useFunction(const DirectiveFunction& function) {
    usedFunctions_.insert(BrigHelper::getName(function));
  }

  // One call may stand in each argument scope. Its input arguments are gone after it.
  void enterCall(const Inst& call);
  // Whether the current argument scope declares the variable.
  bool isLocalArgument(const Directive& variable) const { return arg_.vars.contains(variable.brigOffset()); }

 private:
  struct Scope {
    explicit Scope(const BrigContainer& container);
    void clear();
    ScopeSet labelDefs, labelUses, labelLists, vars;  // directives
    ScopeSet names;                                   // strings
  };

  Scope& scope() { return scopeDepth_ == SCOPE_ARG ? arg_ : body_; }
  void settleLabels(const Scope& scope) const;
  void announce(SymbolTable& table, const Directive& symbol);
  void validateDecl(const Directive& symbol, SymbolTable& table) const;
  void validateCallArgScope(const Inst& call, const OperandArgumentList& list, bool areOutputs);

  const ValidatorImpl& state_;
  ScopeDepth scopeDepth_ = SCOPE_TOPLEVEL;
  Directive argScopeStart_;
  unsigned argScopeCalls_ = 0;
  Scope body_;
  Scope arg_;
  ScopeSet labelNames_;  // of the body with its argument scopes
  ScopeSet callInputArgs_;
  ScopeSet callOutputArgs_;
  ScopeSet usedFunctions_;  // names
  SymbolTable moduleSyms_;
  SymbolTable linkedSyms_;
  SymbolTable moduleStaticDefs_;
  SymbolTable containerDefs_;
};

}  // namespace HSAIL_ASM
