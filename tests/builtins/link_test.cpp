// What a program meets when it links the library.
#include "kernels.h"
#include "math_kernel.h"

namespace {

// Tables would have to be placed by the runtime's loader first.
TEST(Library, MathematicsNeedsNoLoader) {
  for (const char* level : {"-O0", "-O3"}) {
    LibraryProgram program("Vessa");
    compileMathKernel(program, level);
    EXPECT_FALSE(program.DeviceCode("&__OpenCL_k_kernel").empty());
  }
}

TEST(Library, WhatItLacksIsNamedInTheLog) {
  for (const std::string name : {"get_region_id", "semaphore_wait", "__atomic_inc_counter32"}) {
    try {
      compile("int " + name + "(int); kernel void k(global int* p) { *p = " + name + "(0); }");
      ADD_FAILURE() << name << " was found";
    } catch (const std::runtime_error& refusal) {
      EXPECT_PRED_FORMAT2(testing::IsSubstring, name, refusal.what());
    }
  }
}

}  // namespace
