// What the frame needs of the SPIR stage, besides its entries in phases.h.
#pragma once
#include <string_view>

#include "kcl.h"

namespace kcl {

// Replaces the binary's SPIR or LLVM IR, which is `data` and of the kind `from`, by its other form.
kclError convertModule(kclCompiler& compiler, kclBinary& binary, kclType from, std::string_view data);

}  // namespace kcl
