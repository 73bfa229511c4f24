#pragma once
#include <cstdint>
#include <set>
#include <string>
#include <tuple>

// The settings of a compile stage, which passes find through the context of the IR that they work on.
namespace llvm {
class LLVMContext;

struct KIVLLVMContextHook {
  std::string* StageLog = nullptr;                          // for reports to the user; null: none are wanted
  const std::set<std::string>* PreservedSymbols = nullptr;  // functions that stay external
  bool IsGPU = false;
  bool IsPreLink = false;     // the built-in library is still to come, so any of its functions may be called
  bool WholeProgram = false;  // nothing outside calls a function that isn't a kernel
  bool MayAddVariables = true;  // to constant memory
  bool CPUWorkGroupLevel = false;
  bool EnableLiveness = true;
  bool PrintLiveness = false;
  int32_t RegisterBudget = 128;  // of one work-item
  bool EnableSimplifyLibCalls = true;
  bool FDivToFMul = true;
  bool PromoteAtO0 = true;
  bool EnableLICM = true;
  bool UnsafeMath = false;
  bool NoSignedZeros = false;
  bool FiniteMathOnly = false;
  bool FastRelaxedMath = false;
  int32_t MemCombineMaxVecGen = 64;  // in bytes; 1 or less turns memory combining off
};

// Whether the settings are the same; the connections to the stage, which come first, aren't settings. It
// names every field, so that none can be forgotten.
inline bool haveSameSettings(const KIVLLVMContextHook& one, const KIVLLVMContextHook& other) {
  const auto settings = [](const KIVLLVMContextHook& hook) {
    const auto& [log, symbols, a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p, q] = hook;
    return std::tie(a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p, q);
  };
  return settings(one) == settings(other);
}

// The context doesn't own the record. Without one, passes behave as LLVM's own.
void setKIVLLVMContextHook(LLVMContext& context, KIVLLVMContextHook* hook);
const KIVLLVMContextHook* getKIVLLVMContextHook(const LLVMContext& context);

}  // namespace llvm
