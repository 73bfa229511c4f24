// One function for each kind of statement. Behind each the builder stands in a block without a terminator;
// what no path reaches is dropped when the routine is finished.
#include "e2l/stmt.h"

#include "e2l/constants.h"
#include "e2l/cpu/cpu.h"
#include "e2l/debug.h"
#include "e2l/expr.h"
#include "frontend/lex/positions.h"

namespace diz2llvm {
namespace {

using llvm::BasicBlock;

// Twice what C promises. The optimiser's work for each loop covers all the loops in it.
constexpr unsigned kDeepestLoop = 256;
// Each takes a fifth of a millisecond on its way to device code.
constexpr unsigned kMostCases = 32768;

// The file and line of a loop, a flag that says "requested", and the count: 0 for all rounds.
llvm::MDNode* unrollRequest(E2lBuild& builder, const a_statement* loop) {
  const a_file_and_line place = conv_seq_to_file_and_line(loop->position.seq);
  const auto number = [&](uint64_t value) { return llvm::ConstantAsMetadata::get(builder.getInt32(value)); };
  return llvm::MDNode::get(builder.getContext(),
                           {llvm::MDString::get(builder.getContext(), place.file_name()), number(place.line),
                            number(1), number(loop->for_loop->unrollfactor)});
}

}  // namespace

void E2lStmt::translate(const a_statement* statement) {
  if (!statement) return;
  check_stack();
  function_.emitStopPoint(statement->position);
  switch (statement->kind) {
    case stmk_expr:
      return E2lExpr(function_).discard(statement->expr);
    case stmk_block:
      return transCompoundStmt(statement);
    case stmk_init:
      return transDynamicInit(statement->dynamic_init);
    case stmk_if:
      return transIfStmt(statement);
    case stmk_while:
      return transWhileStmt(statement);
    case stmk_end_test_while:
      return transDoStmt(statement);
    case stmk_for:
      return transForStmt(statement);
    case stmk_switch:
      return transSwitchStmt(statement);
    case stmk_switch_case:
      return transCaseStmt(statement->case_entry);
    case stmk_label:
      // A label and the gotos to it ask for the block by the same label, so a goto may come before
      // its label has been translated.
      return builder_.continueIn(function_.getLabelBB(statement->label));
    case stmk_goto:
      return emitGotoBasicBlock(function_.getLabelBB(statement->label));
    case stmk_return:
      return transReturnStmt(statement);
    case stmk_asm:
      if (!is_x86_target()) cannotTranslate("an asm statement");
      return transAsmStmt(function_, statement->asm_entry);
    case stmk_try_block:
      cannotTranslate("a try block");
    case stmk_assigned_goto:
      cannotTranslate("a computed goto");
    case stmk_decl:
    // Nothing is emitted for a declaration: enterScope declares the variables of a block, and
    // their initialisation arrives as a stmk_init statement.
    case stmk_empty:
      return;
  }
}

// ---- blocks and declarations ----

void E2lStmt::enterScope(const a_scope* scope, a_source_position position) {
  // The region is opened before the locals are declared, so that they belong to it. Each call
  // needs its leaveScope.
  if (function_.unit.debug) function_.unit.debug->emitRegionBegin(position);
  function_.emitStopPoint(position);
  function_.declareLocals(scope);
}

void E2lStmt::leaveScope() {
  if (function_.unit.debug) function_.unit.debug->emitRegionEnd();
}

void E2lStmt::transCompoundStmt(const a_statement* statement, const EValue* result) {
  const a_scope* scope = statement->block->assoc_scope;
  const bool hasOwnScope = scope && scope->kind != sck_function;
  if (hasOwnScope) enterScope(scope, statement->position);
  for (const a_statement* inner : each(statement->statements)) {
    // Only the last statement can give the value, and a block in that place hands the task on: in
    // ({ a; { b; c; } }) it is c that is written to `result`. If the last statement is of another
    // kind, nothing is written.
    const bool givesValue = result && !inner->next;
    if (givesValue && inner->kind == stmk_expr) {
      function_.emitStopPoint(inner->position);
      E2lExpr(function_).transInto(inner->expr, *result);
    } else if (givesValue && inner->kind == stmk_block) {
      // This path doesn't pass through translate, so it has to check the stack itself.
      check_stack();
      transCompoundStmt(inner, result);
    } else {
      translate(inner);
    }
  }
  if (hasOwnScope) leaveScope();
}

void E2lStmt::transDynamicInit(const a_dynamic_init* init) {
  // In these cases the variable is left without a value.
  if (!init || init->kind == dik_none) return;
  const EValue variable = E2lExpr(function_).transVarDecl(init->variable);
  switch (init->kind) {
    case dik_expression:
      return E2lExpr(function_).transInto(init->expression, variable);
    case dik_zero:
      return builder_.emitStoreConstant(llvm::Constant::getNullValue(variable.storedType()), variable);
    default:
      return builder_.emitStoreConstant(transConst(function_.unit, init->constant, variable.type), variable);
  }
}

// ---- branches and loops ----

void E2lStmt::branchOn(const an_expr_node* condition, BasicBlock* whenTrue, BasicBlock* whenFalse) {
  llvm::Value* holds = E2lExpr(function_).translateToBool(condition);
  // A constant condition gives a plain branch, so `while (1)` has no edge from its test to its
  // exit. The side not taken is still translated, because a label in it may be the target of a
  // jump.
  if (const auto* known = llvm::dyn_cast<llvm::ConstantInt>(holds))
    builder_.CreateBr(known->isOne() ? whenTrue : whenFalse);
  else
    builder_.CreateCondBr(holds, whenTrue, whenFalse);
}

void E2lStmt::transIfStmt(const a_statement* statement) {
  BasicBlock* end = builder_.createBlock("if.end");
  BasicBlock* then = builder_.createBlock("if.then");
  // Without an else the false edge leads straight to the end.
  BasicBlock* otherwise = statement->else_statement ? builder_.createBlock("if.else") : end;
  branchOn(statement->expr, then, otherwise);
  builder_.continueIn(then);
  translate(statement->then_statement);
  if (statement->else_statement) {
    // This branch has to come before the builder moves on, or the first part would run into the
    // else part.
    builder_.emitBranchTo(end);
    builder_.continueIn(otherwise);
    translate(statement->else_statement);
  }
  builder_.continueIn(end);
}

void E2lStmt::transLoopBody(const a_statement* loop) {
  // The count is kept in the function and not in this object. 256 loops within each other pass;
  // the next one inside them is refused.
  if (++function_.loopDepth > kDeepestLoop) cannotTranslate("a loop at this depth", loop->position);
  translate(loop->loop_statement);
  --function_.loopDepth;
}

void E2lStmt::transWhileStmt(const a_statement* statement) {
  BasicBlock* test = builder_.createBlock("while.cond");
  BasicBlock* exit = builder_.createBlock("while.exit");
  BasicBlock* body = builder_.createBlock("while.body");
  // The test has a block of its own because it is entered both from above and from the end of the
  // body.
  builder_.continueIn(test);
  branchOn(statement->expr, body, exit);
  builder_.continueIn(body);
  transLoopBody(statement);
  builder_.emitBranchTo(test);
  builder_.continueIn(exit);
}

void E2lStmt::transDoStmt(const a_statement* statement) {
  BasicBlock* exit = builder_.createBlock("do.exit");
  BasicBlock* body = builder_.createBlock("do.body");
  builder_.continueIn(body);
  transLoopBody(statement);
  // The condition gets a block of its own behind the body; from there the branch goes back to the
  // body or on to the exit.
  builder_.continueIn(builder_.createBlock("do.cond"));
  branchOn(statement->expr, body, exit);
  builder_.continueIn(exit);
}

void E2lStmt::transForStmt(const a_statement* statement) {
  const a_for_loop* loop = statement->for_loop;
  // The scope covers the whole loop, including condition and increment, so it is left only behind
  // the exit block.
  if (loop->for_init_scope) enterScope(loop->for_init_scope, statement->position);
  translate(loop->initialization);

  BasicBlock* test = builder_.createBlock("for.cond");
  BasicBlock* exit = builder_.createBlock("for.exit");
  BasicBlock* body = builder_.createBlock("for.body");
  builder_.continueIn(test);
  if (statement->expr)
    branchOn(statement->expr, body, exit);
  else
    builder_.CreateBr(body);
  // A negative factor means that there is no request. The metadata goes on the terminator of the
  // block where the condition ended, which need not be `test`, since a condition may open blocks
  // of its own. It must be set before the builder moves to the body.
  if (loop->unrollfactor >= 0)
    builder_.GetInsertBlock()->getTerminator()->setMetadata("LoopPragmaInfo",
                                                            unrollRequest(builder_, statement));

  builder_.continueIn(body);
  transLoopBody(statement);
  builder_.continueIn(builder_.createBlock("for.inc"));
  function_.emitStopPoint(loop->increment ? loop->increment->expr_range.end : statement->position);
  if (loop->increment) E2lExpr(function_).discard(loop->increment);
  builder_.emitBranchTo(test);
  builder_.continueIn(exit);
  if (loop->for_init_scope) leaveScope();
}

// ---- switch ----

void E2lStmt::transSwitchStmt(const a_statement* statement) {
  function_.emitStopPoint(statement->expr->expr_range.end);
  llvm::Value* selector = E2lExpr(function_).translate(statement->expr);
  // This is the default target until a default label replaces it, so a value without a case leaves
  // the switch.
  BasicBlock* exit = builder_.createBlock("switch.defaultdefault");
  Switch state{statement->expr->type, builder_.CreateSwitch(selector, exit), {}};
  // Case labels register with the innermost switch. `state` lives on the stack, so the outer one
  // has to be put back before this function returns.
  Switch* outer = std::exchange(currentSwitch_, &state);
  // The switch has ended its block. What stands before the first label lands in this one, which no
  // branch enters.
  builder_.continueIn(builder_.createBlock("switch.body"));
  translate(statement->body_statement);
  currentSwitch_ = outer;

  // The body's end must jump past the range tests. Those can be built only now, because the
  // default label may be the last thing in the body.
  builder_.emitBranchTo(exit);
  transCaseRanges(state);
  builder_.continueIn(exit);
}

void E2lStmt::transCaseStmt(const a_switch_case_entry* entry) {
  // A case without a switch here belongs to one outside the statement expression that is being
  // translated.
  if (!currentSwitch_) cannotTranslate("a jump into a statement expression");
  BasicBlock* block = builder_.GetInsertBlock();
  // In `case 1: case 2: f();` the second label finds the block of the first still empty and shares
  // it. Once the block holds an instruction, the next label gets a new one, entered from above by
  // falling through.
  const bool followsLabel = block == currentSwitch_->lastLabel && block->empty();
  if (!followsLabel) {
    // Blocks are counted and not labels, so labels in a row count once.
    if (++currentSwitch_->blocks > kMostCases) cannotTranslate("a switch of this size");
    block = builder_.createBlock(entry->case_value ? "switch.case" : "switch.default");
    builder_.continueIn(block);
    currentSwitch_->lastLabel = block;
  }
  // LLVM wants case values of the same type as the selector, so the constants are translated in
  // the type of the switch.
  const auto valueOf = [&](const a_constant* constant) {
    return llvm::cast<llvm::ConstantInt>(transConst(function_.unit, constant, currentSwitch_->type));
  };
  if (!entry->case_value)
    currentSwitch_->instruction->setDefaultDest(block);
  else if (!entry->range_end)
    currentSwitch_->instruction->addCase(valueOf(entry->case_value), block);
  else
    currentSwitch_->ranges.push_back({valueOf(entry->case_value), valueOf(entry->range_end), block});
}

// Ranges are tested one after the other on the path to the default.
void E2lStmt::transCaseRanges(const Switch& finished) {
  llvm::Value* selector = finished.instruction->getCondition();
  // Each test is put in front of the default as it stands. With the ranges 1...5 and 10...20 and a
  // default D, the first test fails over to D and the second to the first, so the switch goes to
  // the test for 10...20 first. Single cases are taken by the switch itself, before any range.
  for (const CaseRange& range : finished.ranges) {
    builder_.continueIn(builder_.createBlock("switch.range"));
    // The type decides whether the comparison is signed. A range whose first value exceeds its
    // last matches nothing.
    llvm::Value* fromFirst = builder_.emitCompare(eok_ge, selector, range.first, finished.type);
    llvm::Value* toLast = builder_.emitCompare(eok_le, selector, range.last, finished.type);
    builder_.CreateCondBr(builder_.CreateAnd(fromFirst, toLast, "tmp"), range.block,
                          finished.instruction->getDefaultDest());
    finished.instruction->setDefaultDest(builder_.GetInsertBlock());
  }
}

// ---- jumps ----

void E2lStmt::emitGotoBasicBlock(BasicBlock* target) {
  builder_.emitBranchTo(target);
  // Code behind a jump needs a block to go to, since nothing may follow a terminator. Unless a
  // label follows, no path reaches it.
  builder_.continueIn(builder_.createBlock(""));
}

void E2lStmt::transReturnStmt(const a_statement* statement) {
  // Without a return slot the expression is still evaluated for its effects, as for `return f();`
  // in a function that returns nothing. Every return then jumps to the one return block.
  if (statement->expr && function_.returnSlot().address)
    E2lExpr(function_).transInto(statement->expr, function_.returnSlot());
  else if (statement->expr)
    E2lExpr(function_).discard(statement->expr);
  emitGotoBasicBlock(function_.returnBlock());
}

}  // namespace diz2llvm
