// Whatever a pass changes in a function, instruction combining looks at it again.
#include "llvm_ext/llvm_changes/repeated_combining.h"

#include <gtest/gtest.h>

#include <ostream>

#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/ValueSymbolTable.h"
#include "program.h"

namespace {

// No rule applies here, until something changes.
constexpr char kSource[] = R"(
declare i32 @told(i32)
define i32 @program(i32 %x, i32 %y) {
  %test = icmp eq i32 %x, 0
  %quotient = sdiv i32 %x, %y
  %call = call i32 @told(i32 %quotient)
  %product = mul i32 %quotient, %y
  %result = select i1 %test, i32 %y, i32 %product
  ret i32 %result
})";

struct Change {
  const char* name;
  void (*apply)(llvm::Instruction& instruction);
  const char* instruction;  // it changes this one
  const char* gone;         // and then that one goes
};
void PrintTo(const Change& change, std::ostream* out) { *out << change.name; }

class RepeatedCombining : public testing::TestWithParam<Change> {};

TEST_P(RepeatedCombining, SeesTheChange) {
  const auto& [name, apply, instruction, gone] = GetParam();
  Program program(kSource);
  const llvm::RepeatedCombining combining;
  program.run(combining.createPass());
  const std::string settled = program.text();
  program.run(combining.createPass());
  EXPECT_EQ(settled, program.text());
  ASSERT_EQ(1u, program.count(std::string("%") + gone + " ="));

  llvm::Function& function = *program.module().getFunction("program");
  apply(*llvm::cast<llvm::Instruction>(function.getValueSymbolTable()->lookup(instruction)));
  program.run(combining.createPass());
  EXPECT_EQ(0u, program.count(std::string("%") + gone + " =")) << program.text();
}

INSTANTIATE_TEST_SUITE_P(
    Changes, RepeatedCombining,
    testing::Values(Change{"operand", [](llvm::Instruction& test) { test.setOperand(1, test.getOperand(0)); },
                           "test", "test"},
                    Change{"predicate",
                           [](llvm::Instruction& test) {
                             llvm::cast<llvm::CmpInst>(test).setPredicate(llvm::CmpInst::ICMP_ULT);
                           },
                           "test", "test"},
                    Change{"flag", [](llvm::Instruction& quotient) { quotient.setIsExact(); }, "quotient",
                           "product"},
                    Change{"callee",
                           [](llvm::Instruction& call) {
                             llvm::Function* callee = llvm::cast<llvm::CallInst>(call).getCalledFunction();
                             callee->setDoesNotAccessMemory();
                             callee->setDoesNotThrow();
                             callee->setWillReturn();
                           },
                           "call", "call"}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
