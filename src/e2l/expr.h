// Turns expressions into instructions. An expression is asked for its value or for the object that holds it;
// aggregates are only ever objects, and are copied as bytes.
#pragma once

#include "e2l/function.h"

namespace diz2llvm {

class E2lExpr {
 public:
  explicit E2lExpr(E2lFunction& function)
      : function_(function), builder_(function.builder), unit_(function.unit) {}

  // Null for an expression of type void.
  llvm::Value* translate(const an_expr_node* node);
  llvm::Value* translateToBool(const an_expr_node* node);
  // What has no storage of its own gets a temporary.
  EValue transLvalue(const an_expr_node* node);
  // These two take expressions of any type.
  void transInto(const an_expr_node* node, const EValue& destination);
  void discard(const an_expr_node* node);

  EValue transVarDecl(const a_variable* variable);

 private:
  using Arguments = llvm::SmallVector<llvm::Value*, 8>;

  // Values.
  llvm::Value* transValue(const an_expr_node* node);
  llvm::Value* transOperation(const an_expr_node* node);
  llvm::Value* transBinary(const an_expr_node* node);
  llvm::Value* transPointerSum(const an_expr_node* node);
  llvm::Value* transAssignment(const an_expr_node* node);
  llvm::Value* transIncrement(const an_expr_node* node);
  llvm::Value* transAddressOf(const an_expr_node* operand);
  llvm::Value* transCast(const an_expr_node* node);
  llvm::Value* transCondOp(const an_expr_node* node, const EValue* destination = nullptr);
  llvm::Value* transLogicalOp(const an_expr_node* node);
  llvm::Value* transShortCircuit(const an_expr_node* node);
  llvm::Value* transVarArgOperation(const an_expr_node* node);
  llvm::Value* transFetchedArgument(llvm::Value* list, const an_expr_node* node);
  llvm::Value* addressOfNextArgument(llvm::Value* list, llvm::Type* type);

  // Objects.
  EValue transObjectOperation(const an_expr_node* node);
  EValue rvalue2lvalue(const an_expr_node* node);
  EValue transAddressable(const an_expr_node* node);
  EValue transDeref(const an_expr_node* pointer, const a_type* type);
  EValue transArraySubscript(const an_expr_node* node);
  EValue transMemberExpr(const an_expr_node* node);
  EValue transVectorProj(const an_expr_node* node);
  EValue transVectorSubscript(const an_expr_node* node);
  EValue transAggregateCast(const an_expr_node* node);

  // Calls. An aggregate result goes to `destination`.
  llvm::Value* transCall(const an_expr_node* node, const EValue* destination = nullptr);
  llvm::Value* transOrdinaryCall(const an_expr_node* node, llvm::Value* callee, const EValue* destination);
  llvm::Value* transBuiltin(const an_expr_node* node, const a_routine* builtin);
  llvm::Value* transBuiltinConv(const an_expr_node* node, const a_routine* builtin);
  llvm::Value* transBuiltinShuffleVector(const an_expr_node* arguments);
  llvm::Value* transArgument(const an_expr_node* argument);
  Arguments transArguments(const an_expr_node* first);

  E2lFunction& function_;
  E2lBuild& builder_;
  E2lModule& unit_;
};

// The lanes that a node of kind eok_vector_proj selects.
llvm::SmallVector<int, 4> selectedLanes(const an_expr_node* projection);

}  // namespace diz2llvm
