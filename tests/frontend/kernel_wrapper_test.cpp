// Functions that the front end writes around a kernel.
#include "frontend/opencl/kernel_wrapper.h"

#include <gtest/gtest.h>

#include "frontend/fixture.h"
#include "frontend/symbols/symbol_table.h"

namespace fe::test {
namespace {

std::vector<std::string> parametersOf(const a_routine* routine) {
  std::vector<std::string> names;
  for (const a_variable* parameter : each(routine->assoc_scope->parameters))
    names.push_back(parameter->source_corresp.name);
  return names;
}

// The call that is the function's first statement.
const an_expr_node* callIn(const a_routine* routine) {
  return routine->assoc_scope->assoc_block->statements->expr;
}

TEST(KernelWrapper, CallsTheKernelWithItsOwnParameters) {
  // One parameter hides the kernel's name.
  const std::string source = "kernel void k(global int* out, int k) { out[0] = k; } kernel void empty() {}";
  bool inspected = false;
  const Compiled compiled = compile(source, {}, [&] {
    inspected = true;
    a_locator name = make_locator("k");
    const a_routine* kernel = name.header->current_symbols[ns_ordinary]->routine;
    const a_routine* wrapper = create_kernel_wrapper("around_k", kernel);
    const std::vector<std::string> names = parametersOf(wrapper);
    ASSERT_EQ(names.size(), 2u);
    EXPECT_EQ(names[0], "out");
    EXPECT_NE(names[1], "k");
    const an_expr_node* call = callIn(wrapper);
    const an_expr_node* callee = call->operands;
    EXPECT_EQ(callee->routine, kernel);
    const an_expr_node* argument = callee->next;
    for (const a_variable* parameter : each(wrapper->assoc_scope->parameters)) {
      ASSERT_NE(argument, nullptr);
      EXPECT_EQ(argument->variable, parameter);
      argument = argument->next;
    }
    EXPECT_EQ(argument, nullptr);

    name = make_locator("empty");
    const a_routine* other =
        create_kernel_wrapper("around_empty", name.header->current_symbols[ns_ordinary]->routine);
    EXPECT_EQ(callIn(other)->operands->next, nullptr);
  });
  EXPECT_TRUE(inspected) << compiled.log;
}

}  // namespace
}  // namespace fe::test
