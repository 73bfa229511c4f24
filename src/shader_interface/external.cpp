// A program is checked here, before a compiler sees it.
#include "shader_interface/external.h"

#include <algorithm>
#include <exception>
#include <new>
#include <string_view>

#include "hsail_asm/validator.h"
#include "sc/driver/compile.h"

using namespace sc;

namespace {

HSAIL_ASM::BrigContainer::Bytes Section(const void* data, uint32_t size) { return {data, data ? size : 0}; }

std::string_view Bytes(const HSAIL_ASM::BrigSectionImpl& section) {
  return {reinterpret_cast<const char*>(section.data()), section.size()};
}

int32_t NoSuchDirective(void*, uint32_t, uint64_t*) { return E_SC_NO_SUCH_DIRECTIVE; }

}  // namespace

CompilerExternal::CompilerExternal(const _SC_SC2CLIENT_INTERFACE& client) : client_(client) {
  if (!client_.brigDirectiveAllocOffset) client_.brigDirectiveAllocOffset = NoSuchDirective;
  void* memory = client_.allocSysMem(client_.client, sizeof(CompilerBase));
  if (memory)
    compiler_ = new (memory) CompilerBase(client_, FactsOfInstructionSet(client_.instructionSet).chip);
}

CompilerExternal::~CompilerExternal() {
  if (!compiler_) return;
  compiler_->~CompilerBase();
  client_.freeSysMem(client_.client, compiler_);
}

bool CompilerExternal::IsValid(const HSAIL_ASM::BrigContainer& program, uint32_t serial) {
  const std::array<std::string_view, 4> sections = {Bytes(program.strings()), Bytes(program.directives()),
                                                    Bytes(program.insts()), Bytes(program.operands())};
  if (valid_ && valid_->serial == serial &&
      (serial != 0 || std::equal(sections.begin(), sections.end(), valid_->sections.begin())))
    return true;
  if (!HSAIL_ASM::Validator(program).validate()) return false;
  ValidProgram latest{serial, {}, ProgramOutline(program)};
  if (serial == 0) std::copy(sections.begin(), sections.end(), latest.sections.begin());
  valid_ = std::move(latest);
  return true;
}

void CompilerExternal::TrimSpace() {
  valid_.reset();
  compiler_->TrimSpace();
}

_E_SC_RETURNCODE CompilerExternal::CompileBRIG(const _SC_SRCBRIG* source, _SC_HWSHADER* output) {
  if (!source || !source->state || !output) return E_SC_NOT_INITIALIZED;
  try {
    HSAIL_ASM::BrigContainer program(Section(source->strings, source->stringsSize),
                                     Section(source->directives, source->directivesSize),
                                     Section(source->code, source->codeSize),
                                     Section(source->operands, source->operandsSize), Section(nullptr, 0));
    if (!IsValid(program, source->programSerial)) return E_SC_BAD_PROGRAM;
    const std::vector<uint32_t>& kernels = valid_->outline.kernels;
    if (!std::binary_search(kernels.begin(), kernels.end(), source->kernelDirective))
      return E_SC_NO_SUCH_DIRECTIVE;
    compiler_->outline = &valid_->outline;
    return ConvertErrorCode(sc::CompileBRIG(*compiler_, *source, program, output));
  } catch (const std::bad_alloc&) {
    return E_SC_OUT_OF_MEMORY;
  } catch (const std::exception&) {
    return E_SC_UNCLEAR;
  }
}

// ---- token streams ----

// No compiler reads them yet.
_E_SC_RETURNCODE CompilerExternal::CompileShader(const _SC_SRCSHADER* source, _SC_HWSHADER* output) {
  if (!source || !output) return E_SC_NOT_INITIALIZED;
  return compiler_->targetChip == SCCHIP_NONE ? E_SC_UNKNOWN_CHIP : E_SC_UNSUPPORTED_INSTRUCTION;
}

_E_SC_RETURNCODE CompilerExternal::MergeShaderPair(const _SC_SRCSHADER* first, const _SC_SRCSHADER* second,
                                                   _SC_HWSHADER* output) {
  return second ? CompileShader(first, output) : E_SC_NOT_INITIALIZED;
}
