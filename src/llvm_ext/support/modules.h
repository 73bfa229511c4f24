#pragma once
#include <memory>
#include <string>
#include <string_view>

// Modules in and out, and the layout of their data.
namespace llvm {
class LLVMContext;
class Module;

// Reads bitcode or text and verifies it. Null, with the reason added to `log`, when either fails.
std::unique_ptr<Module> readModule(std::string_view data, LLVMContext& context, std::string& log);

// The same for bitcode that has been verified when it was written. The bodies of its functions are read when
// the module is linked; until then nothing else may be done with it.
std::unique_ptr<Module> openModule(std::string_view bitcode, LLVMContext& context, std::string& log);

// False, with the verifier's findings added to `log`, for a module that no pass may see. Faulty debug
// information is only dropped.
bool checkModule(Module& module, std::string& log);

std::string toBitcode(const Module& module);
std::string toText(const Module& module);

// How OpenCL C lays its types out.
std::string openclDataLayout(unsigned pointerBits);

// Changes nothing in the module's layout but the pointers.
void setPointerWidth(Module& module, unsigned bits);

// Where there is none, the passes for loops needn't even be set up.
bool hasLoops(const Module& module);

}  // namespace llvm
