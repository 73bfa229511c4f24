// The vector forms of the builtins that the built-in library has for scalars only.
#pragma once

namespace llvm {
class Module;
}

// Gives a body to each such form that the module uses: it calls the form of half the width on each half. The
// scalar forms are left as declarations.
void clpVectorExpansion(llvm::Module& module);
