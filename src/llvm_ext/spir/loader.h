// Rewrites SPIR, and RenderScript by way of SPIR, into the IR that our front end would have made.
#pragma once
#include <string>

namespace llvm {
class Module;
}

namespace KivSpir {

struct Target {
  std::string triple;
  unsigned pointerBits;
};

// Both take a verified module and leave one. They give false, with the reason added to `log`, for a module
// that they can't serve; that module is then of no further use.
bool loadSpir(llvm::Module& module, const Target& target, std::string& log);
bool loadRenderScript(llvm::Module& module, const Target& target, std::string& log);

// Turns the integers that SPIR has for samplers into pointers, wherever a program passes them. For whole
// programs, as modules must agree on the types of functions until they are linked.
void passSamplersAsPointers(llvm::Module& program);

// Lets floats be divided, and their square roots taken, with correct rounding. For modules that have been
// loaded.
void roundCorrectly(llvm::Module& module);

}  // namespace KivSpir
