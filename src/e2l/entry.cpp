// Runs the front end, and makes a module of the IL that it hands over. The module lives in a context of its
// own; only its bytes leave the run.
#include <llvm/Bitcode/BitcodeWriter.h>
#include <llvm/IR/Verifier.h>
#include <llvm/Support/raw_ostream.h>

#include "e2l/e2l.h"
#include "e2l/module.h"
#include "e2l/reflection/table.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/frontend.h"
#include "support/left_on_failure.h"

namespace diz2llvm {
namespace {

struct TranslationGivenUp {};

const char* targetTriple() {
  if (settings.kiv_enable_forcetargetstring) return "kivil-applecl-darwin11";
  constexpr const char* kByMarch[] = {"kivil-pc-unknown-kivopencl", "kivil64-pc-unknown-kivopencl",
                                      "i686-pc-linux-kivopencl", "x86_64-pc-linux-kivopencl"};
  return kByMarch[settings.marchAction - march_gpu];
}

// Every scalar is aligned to its size.
std::string dataLayout() {
  const auto scalar = [](const char* name, uint64_t bytes) {
    const std::string bits = std::to_string(bytes * targ_char_bit);
    return name + (":" + bits) + ":" + bits;
  };
  return scalar("e-p", targ_sizeof_pointer) + ":" + std::to_string(targ_sizeof_pointer * targ_char_bit) +
         "-i1:8:8-i8:8:8-i16:16:16-i32:32:32-" + scalar("i64", targ_sizeof_long) +
         "-f32:32:32-f64:64:64-v16:16:16-v24:32:32-v32:32:32-v48:64:64-v64:64:64-v96:128:128-v128:128:128"
         "-v192:256:256-v256:256:256-v512:512:512-v1024:1024:1024-a0:0:64-" +
         (is_64_bit_target() ? "s0:64:64-f80:128:128" : "f80:32:32");
}

// The bitcode goes without the table of symbols that LLVM adds for the linkers of a host.
void writeModule(const llvm::Module& module, std::string& output) {
  if (settings.emitAction == emit_llvmbc) {
    llvm::SmallVector<char, 0> bitcode;
    const kcl::LeftOnFailure<llvm::BitcodeWriter> writer(bitcode);
    writer->writeModule(module);
    writer->writeStrtab();
    output.assign(bitcode.begin(), bitcode.end());
  } else {
    llvm::raw_string_ostream stream(output);
    module.print(stream, nullptr);
  }
}

// Whether all of the program could be translated. If not, its error fails the run.
bool translate(llvm::Module& module, bool namesValues, OclType* reflectedTypes) {
  const kcl::LeftOnFailure<E2lModule> translation(module, namesValues, reflectedTypes);
  try {
    translation->translate(il_header.primary_scope);
    return true;
  } catch (const TranslationGivenUp&) {
    return false;
  }
}

void fillModule(llvm::Module& module, bool namesValues, std::string& output, std::string* typeInfo) {
  module.setTargetTriple(targetTriple());
  module.setDataLayout(dataLayout());

  OclType reflectedTypes;
  const bool reflects = settings.kiv_opencl_enable_typereflection && typeInfo;
  if (!translate(module, namesValues, reflects ? &reflectedTypes : nullptr)) return;

  std::string faults;
  llvm::raw_string_ostream faultStream(faults);
  if (llvm::verifyModule(module, &faultStream))
    return pos_diagnostic(ec_invalid_module, null_source_position, faults);
  if (reflects) {
    reflectedTypes.prepareExport();
    if (!reflectedTypes.exportToBinary(*typeInfo))
      return pos_diagnostic(ec_too_many_reflected_types, null_source_position);
  }
  writeModule(module, output);
}

void opencl_compiler_backend(bool namesValues, std::string& output, std::string* typeInfo) {
  if (settings.emitAction != emit_llvm && settings.emitAction != emit_llvmbc) return;
  const kcl::LeftOnFailure<llvm::LLVMContext> context;
  const kcl::LeftOnFailure<llvm::Module> module(settings.primary_source_file_name, *context);
  fillModule(*module, namesValues, output, typeInfo);
  // To remove instructions that debug information names takes memory, and no destructor may fail.
  module->dropAllReferences();
}

}  // namespace

void cannotTranslate(std::string_view what, a_source_position position) {
  pos_diagnostic(ec_cannot_translate, position.seq != 0 ? position : error_position, what);
  throw TranslationGivenUp();
}

int openclFrontEnd(const FrontEndCommand& command, std::string& output, std::string& log,
                   std::string* typeInfo) {
  output.clear();
  const auto backEnd = [&] { opencl_compiler_backend(command.namesValues, output, typeInfo); };
  return dizcpfe({command.words, command.sourceName, command.source, backEnd, command.changeSettings,
                  command.secondarySources},
                 log);
}

}  // namespace diz2llvm
