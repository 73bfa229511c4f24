// Modules of several sources as one.
#pragma once
#include <gtest/gtest.h>

#include <deque>
#include <string>
#include <vector>

#include "runtime.h"

inline std::string linkedUnits(const std::vector<std::string>& modules) {
  std::deque<LibraryProgram> programs;
  std::vector<kclBinary*> others;
  for (const std::string& module : modules) {
    programs.emplace_back("Vessa").Insert(KCL_SECTION_LLVMIR, module.data(), module.size());
    if (programs.size() > 1) others.push_back(programs.back().binary());
  }
  kclCompiler* compiler = programs.front().compiler();
  kclBinary* binary = programs.front().binary();
  EXPECT_EQ(kclLink(compiler, binary, others.size(), others.data(), KCL_TYPE_LLVMIR_BINARY, "", nullptr),
            KCL_SUCCESS);
  size_t size = 0;
  const void* code = kclExtractSection(compiler, binary, &size, KCL_SECTION_LLVMIR, nullptr);
  return {static_cast<const char*>(code), size};
}
