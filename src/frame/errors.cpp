#include <iterator>

#include "kcl.h"

// The texts of the error codes.
namespace {

constexpr const char* errorTexts[] = {
    "Success.\n",
    "Unknown error occured.\n",
    "An argument is invalid.\n",
    "Memory allocation failure.\n",
    "A system error occurred.\n",
    "An unsupported object was encountered.\n",
    "An error with the ELF object was encountered.\n",
    "An invalid file was specified.\n",
    "Compiler is invalid.\n",
    "Target is invalid.\n",
    "An invalid binary was detected.\n",
    "An invalid option was specified.\n",
    "An invalid type was specified.\n",
    "Specified section is invalid.\n",
    "Specified symbol is invalid.\n",
    "Specified query is invalid.\n",
    "Frontend phase failed compilation.\n",
    "LLVMIR that was generated is invalid.\n",
    "Linker phase failed compilation.\n",
    "Optimization phase failed compilation.\n",
    "Codegen phase failed compilation.\n",
    "ISA generation phase failed.\n",
    "Source passed in is invalid.\n",
    "The loaded library produced an error.\n",
    "The SPIR binary is invalid for this target.\n",
    "The SPIR LW verification pass failed.\n",
    "The SPIR HW verification pass failed.\n",
    "Unknown error occured.\n",
};
static_assert(std::size(errorTexts) == KCL_ERROR_LAST + 1);

}  // namespace

const char* kclGetErrorString(kclError error) {
  return error < std::size(errorTexts) ? errorTexts[error] : "Invalid error code.\n";
}
