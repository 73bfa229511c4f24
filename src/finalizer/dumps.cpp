/*
 * Writes ISA and HSAIL texts to files when the options or the environment ask for it. The two
 * requests are independent: one leads to a file named after the compile's dump root, the other to
 * a file that is only ever appended to. Either can apply alone, or both at once. Failure is
 * reported on standard output and does not reach the caller.
 */
#include <cstdio>
#include <cstdlib>
#include <string>

#include "finalizer/hsail_stage.h"
#include "frame/options.h"
#include "frame/stage.h"

// Texts in files, for debugging.
namespace kivcl::HSAIL {
namespace {

// What the options and the environment say of one kind of text.
struct DumpKind {
  // A single bit, tested against the option's integer value: 1 << 6 is 64, so 64 asks for ISA and
  // 2048 for HSAIL.
  uint32_t flag;          // in the option "dump-flags"
  const char* variable;   // names a file that collects the texts of all compiles
  const char* extension;  // of the file that belongs to one compile
  const char* complaint;
};
constexpr DumpKind kIsa = {1u << 6, "KIV_DEBUG_DUMP_ISA_ALL_KERNELS", ".isa",
                           "Error - Failure in saving ISA file %s.\n"};
constexpr DumpKind kHsail = {1u << 11, "KIV_DEBUG_DUMP_HSAIL_ALL_KERNELS", ".hsail",
                             "Error - Failure in saving HSAIL file %s.\n"};

bool isInOptions(const CompilerStage& stage, const DumpKind& kind) {
  const kiv::option::Options* options = stage.options;
  return options && options->perBuildMarker == 0 && (options->integer("dump-flags") & kind.flag);
}

void write(const DumpKind& kind, const char* path, const char* mode, std::string_view text) {
  FILE* file = std::fopen(path, mode);
  bool isWritten = file && std::fwrite(text.data(), 1, text.size(), file) == text.size();
  // Buffered text may fail to reach the disk until the file is closed, so a failed close counts as
  // a failed write.
  if (file && std::fclose(file) != 0) isWritten = false;
  if (!isWritten) std::printf(kind.complaint, path);
}

}  // namespace

// Lets a caller skip disassembling when neither destination wants the text.
bool wantsISADump(const CompilerStage& stage) {
  return isInOptions(stage, kIsa) || std::getenv(kIsa.variable);
}

// Kernels of one compile share a file: number 0 replaces old content and later numbers append, so
// numbering must start at 0. With a count of 1 the text goes in without its "KERNEL:" heading.
void dumpISA(const CompilerStage& stage, std::string_view name, std::string_view text, size_t number,
             size_t count) {
  if (name.empty() || text.empty()) return;
  const std::string named = "KERNEL: " + std::string(name) + "\n" + std::string(text) + "\n";
  if (isInOptions(stage, kIsa))
    write(kIsa, (stage.options->dumpFileRoot + kIsa.extension).c_str(), number == 0 ? "wb" : "ab",
          count == 1 ? text : named);
  // This file mixes kernels of many compiles, so the heading is written even for a lone kernel.
  if (const char* path = std::getenv(kIsa.variable)) write(kIsa, path, "ab", named);
}

void dumpHSAIL(const CompilerStage& stage, std::string_view text) {
  if (text.empty()) return;
  if (isInOptions(stage, kHsail))
    write(kHsail, (stage.options->dumpFileRoot + kHsail.extension).c_str(), "wb", text);
  if (const char* path = std::getenv(kHsail.variable)) write(kHsail, path, "ab", text);
}

}  // namespace kivcl::HSAIL
