#pragma once
#include <cstdint>
#include <string>
#include <vector>

// Kernels of any length. Each shape leans on another weakness that a compiler may have.
struct KernelShape {
  const char* name;
  std::string (*text)(uint32_t instructions);  // about so many
};

extern const std::vector<KernelShape> kKernelShapes;
