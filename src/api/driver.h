#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "kcl.h"

// What compiles, links and disassembly share on their way through the phases.
namespace kcl {

// What comes before every compile and disassembly: parses the options into the binary's option record (an
// absent text counts as empty), sets up its capabilities and fills the empty slots of the phase tables.
kclError prepareCompile(kclCompiler* compiler, const char* optionText, kclBinary* binary);

// Gives the binary an option record when it has none.
void ensureOptions(kclBinary& binary);

// What comes after every successful compile and link: records the library's version in the binary, and
// writes the binary to a file when the options ask for that dump.
kclError finalizeBinary(kclCompiler* compiler, kclBinary* binary);

// The kernel that the options name, or "main".
std::string kernelName(const kclBinary& binary);

// Stores a text as a symbol of the comment section, in place of an older one.
kclError recordComment(kclCompiler& compiler, kclBinary& binary, const std::string& symbol,
                       std::string_view text);

// Removes the HSAIL text that an earlier compile has left, unless it is the present program's.
kclError forgetHsailText(kclCompiler& compiler, kclBinary& binary, std::string_view present = {});

// The front end for one road. Only the library's own entries are exchanged: what a phase library put into the
// table stays.
kclFeLoader chooseFrontEnd(const kclFeLoader& table, kclType from, kclType to);

std::optional<std::string> readFile(const std::string& path);

// Sets a phase up, does the work with what it returned, and winds it up again. The result is the first error.
template <class Work>
kclError runPhase(kclCompiler& compiler, kclBinary& binary, kclLogCallback log, const kclLoaderHeader& phase,
                  Work work) {
  kclError error = KCL_SUCCESS;
  kclLoaderData* data = phase.init(&compiler, &binary, log, &error);
  if (error != KCL_SUCCESS) return error;
  try {
    work(data, &error);
  } catch (...) {
    phase.fini(data);
    throw;
  }
  kclError last = phase.fini(data);
  return error != KCL_SUCCESS ? error : last;
}

}  // namespace kcl
