#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "hsail_asm/container.h"
#include "kcl.h"

namespace kivcl {
class CompilerStage;
}

// The back end of HSAIL targets: puts BRIG into a binary, makes device code of it, and gives text of both.
// Any stage that has a binary will do. Whatever fails says why in the compiler's build log.
namespace kivcl::HSAIL {

// Makes device code of the kernels that the options select, or of all, and stores it in the binary. A kernel
// that fails ends the work; those before it stay stored.
bool finalize(CompilerStage& stage);

// Assembles a program's text into the binary's BRIG sections.
bool assemble(CompilerStage& stage, std::string_view text);

// Stores a program's sections and what a runtime may ask about each kernel. The first form takes an image of
// BRIG in ELF.
bool insertBRIG(CompilerStage& stage, const std::string& image);
bool insertBRIG(CompilerStage& stage, const HSAIL_ASM::BrigContainer& program);
// Stores only what the program itself says of one kernel: none when it says nothing, false when that fails.
std::optional<bool> insertMetadata(const CompilerStage& stage, const HSAIL_ASM::DirectiveKernel& kernel);

// The text of the binary's BRIG, which the log callback gets, too. Empty when there is none.
std::string disassembleBRIG(CompilerStage& stage);
// The text of an image of BRIG in ELF. Empty when the image is damaged.
std::string disassembleImage(const std::string& image);
// The text of a kernel's device-code image. False when the image is damaged.
bool disassemble(CompilerStage& stage, const void* image, size_t size, std::string& text);

// Write texts to files, for debugging, when the options or the environment ask for it. The kernels of a
// compile share its file: `number` counts them from 0.
bool wantsISADump(const CompilerStage& stage);
void dumpISA(const CompilerStage& stage, std::string_view name, std::string_view text, size_t number = 0,
             size_t count = 1);
void dumpHSAIL(const CompilerStage& stage, std::string_view text);

}  // namespace kivcl::HSAIL

namespace kivcl {

// Destroys the shader compiler that a compiler record keeps between compiles.
void releaseShaderCompiler(kclCompiler& compiler);

}  // namespace kivcl
