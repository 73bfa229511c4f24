// Turns statements into blocks and branches. `break` and `continue` arrive as jumps to labels.
#pragma once

#include "e2l/function.h"

namespace diz2llvm {

class E2lStmt {
 public:
  explicit E2lStmt(E2lFunction& function) : function_(function), builder_(function.builder) {}

  void translate(const a_statement* statement);  // may be null
  // With `result` the block is a statement expression, whose last statement gives its value.
  void transCompoundStmt(const a_statement* statement, const EValue* result = nullptr);

 private:
  struct CaseRange {
    llvm::ConstantInt* first;
    llvm::ConstantInt* last;
    llvm::BasicBlock* block;
  };
  struct Switch {
    const a_type* type;
    llvm::SwitchInst* instruction;
    std::vector<CaseRange> ranges;
    llvm::BasicBlock* lastLabel = nullptr;  // labels in a row share a block
    unsigned blocks = 0;
  };

  void enterScope(const a_scope* scope, a_source_position position);
  void leaveScope();
  void transDynamicInit(const a_dynamic_init* init);
  void transIfStmt(const a_statement* statement);
  void transLoopBody(const a_statement* loop);
  void transWhileStmt(const a_statement* statement);
  void transDoStmt(const a_statement* statement);
  void transForStmt(const a_statement* statement);
  void transSwitchStmt(const a_statement* statement);
  void transCaseStmt(const a_switch_case_entry* entry);
  void transCaseRanges(const Switch& finished);
  void transReturnStmt(const a_statement* statement);
  void branchOn(const an_expr_node* condition, llvm::BasicBlock* whenTrue, llvm::BasicBlock* whenFalse);
  void emitGotoBasicBlock(llvm::BasicBlock* target);

  E2lFunction& function_;
  E2lBuild& builder_;
  Switch* currentSwitch_ = nullptr;
};

}  // namespace diz2llvm
