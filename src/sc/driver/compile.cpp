// One compile from its start to its end, whether that is the client's record or an error.
#include "sc/driver/compile.h"

#include <exception>
#include <new>

#include "sc/brig/passes.h"
#include "sc/core/chip.h"
#include "sc/driver/pass_list.h"
#include "sc/emit/stage_info.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// From the graph, in SSA form, to the client's record.
void GenerateCodeUsingNewIR(CompilerBase& compiler, PassState& state) {
  RunPasses(compiler, state);
  // A pass list that runs through without filling the record would otherwise come back as
  // SCERR_NONE, so success depends on `written`, which starts as false in PassState.
  if (!state.written) compiler.Error(SCERR_UNKNOWN);
}

void Compile(CompilerBase& compiler, HSAIL_ASM::BrigContainer& program, uint32_t kernelDirective) {
  if (!FactsOf(compiler.targetChip).takesBrig) compiler.Error(SCERR_UNKNOWN_CHIP);
  // Made in irArena and not in passArena, because the latter is emptied after the translation and
  // behind each pass, while the target has to outlast them.
  compiler.target = compiler.irArena.New<TargetInfo>(&compiler);
  PassState state{&program, kernelDirective};
  TranslateBrig(compiler, state);
  compiler.passArena.ReleaseInternal();
  CreateShaderInfo(compiler, state);
  GenerateCodeUsingNewIR(compiler, state);
}

}  // namespace

ErrorCode CompileBRIG(CompilerBase& compiler, const _SC_SRCBRIG& source, HSAIL_ASM::BrigContainer& program,
                      _SC_HWSHADER* record) {
  ErrorCode result = SCERR_NONE;
  try {
    compiler.clientState = source.state;
    compiler.output = record;
    record->shaderStage = SC_STAGE_COMPUTE;
    record->instructionSet = compiler.client.instructionSet;
    compiler.options.SetOptFlagsWithDriver(source.u32SCOptions, SCOPTMODE_BRIG);
    Compile(compiler, program, source.kernelDirective);
  } catch (const CompileError& error) {
    result = error.code;
  } catch (const std::bad_alloc&) {
    // std::bad_alloc is itself a std::exception, so this handler has to stand before the next one.
    // Otherwise running out of memory would be reported as SCERR_INTERNAL.
    result = SCERR_OUT_OF_MEMORY;
  } catch (const std::exception&) {
    result = SCERR_INTERNAL;
  }
  // Reached after success and after a caught error alike, since the handlers only set `result`.
  compiler.ReleaseSpace(false);
  return result;
}

}  // namespace sc
