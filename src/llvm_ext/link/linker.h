#pragma once
#include <chrono>
#include <memory>
#include <string>

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"

// Joins modules, and gives a program the functions of the built-in library that it calls.
namespace llvm {
class Module;

// A header brings its `inline` functions and its samplers to several programs, of which each keeps its own.
// Others see the function that isn't inline, or else the first.
void separateWhatHeadersDefine(ArrayRef<Module*> programs);
// False when the two can't be joined; the context has been told why.
bool linkModules(Module& program, std::unique_ptr<Module> further);
// Modules that were made apart may have types of their own for one struct, or for `bool`. The linker then
// leaves calls that look indirect, which this makes direct ones.
void matchCallsAndCallees(Module& program);

// Read the functions of a module whose bodies are still in its bitcode: all of them, or those that kernels
// and variables reach. The others go. False when the bitcode is damaged.
bool readAllFunctions(Module& module);
bool readReachedFunctions(Module& module);

enum class LibraryResult { Linked, Unreadable, LinkFailed };

struct LibraryTimes {
  std::chrono::nanoseconds loading{}, resolving{}, linking{};
};

// Links what the program's declarations and the names in `alsoWanted` lead to, and nothing else; the bodies
// of other functions aren't even read. The width of the program's pointers picks the library.
LibraryResult linkBuiltinLibrary(Module& program, ArrayRef<StringRef> alsoWanted, LibraryTimes& times);

// Lets the program's sums of doubles take a product in unrounded. Before the library comes, whose functions
// count on each rounding; those that an earlier link brought are left alone. (Of floats, the chip rounds the
// product.)
void allowMultiplyAdds(Module& program);

// Gives `i32 name()` a body that returns the value, in place of any that an earlier link gave it.
void defineConstantFunction(Module& module, StringRef name, uint32_t value);

// A kernel with a local array must not be called by another kernel. False, and why, when one is.
bool KIVCheckLocalArrayUsage(const Module& module, std::string* message);

}  // namespace llvm
