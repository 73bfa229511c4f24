// A program is checked here, before a compiler sees it.
#include "shader_interface/external.h"

#include <algorithm>
#include <exception>
#include <new>
#include <string_view>

#include "hsail_asm/validator.h"
#include "ilc/compiler.h"
#include "sc/driver/compile.h"
#include "support/host_call.h"

using namespace sc;

namespace {

// A null pointer makes an empty section, whatever size the client gives.
HSAIL_ASM::BrigContainer::Bytes Section(const void* data, uint32_t size) { return {data, data ? size : 0}; }

std::string_view Bytes(const HSAIL_ASM::BrigSectionImpl& section) {
  return {reinterpret_cast<const char*>(section.data()), section.size()};
}

// Takes the place of a missing callback, so that a call gets an error code instead of going
// through a null pointer.
int32_t NoSuchDirective(void*, uint32_t, uint64_t*) { return E_SC_NO_SUCH_DIRECTIVE; }

}  // namespace

void* Allocate(const _SC_SC2CLIENT_INTERFACE& client, uint32_t size) {
  return kcl::callHost([&] { return client.allocSysMem(client.client, size); });
}

CompilerExternal::CompilerExternal(const _SC_SC2CLIENT_INTERFACE& client) : client_(client) {
  // This must come before NewCompiler, which passes client_ on to the compiler.
  if (!client_.brigDirectiveAllocOffset) client_.brigDirectiveAllocOffset = NoSuchDirective;
  compiler_ = NewCompiler<CompilerBase>();
}

CompilerExternal::~CompilerExternal() {
  Delete(shaders_);
  Delete(compiler_);
}

template <class Compiler>
Compiler* CompilerExternal::NewCompiler() const {
  void* memory = Allocate(client_, sizeof(Compiler));
  const TargetChip chip = FactsOfInstructionSet(client_.instructionSet).chip;
  return memory ? new (memory) Compiler(client_, chip) : nullptr;
}

// The destructor of CompilerBase has to be virtual, as shaders_ arrives here as its base. The base
// must also lie at the object's start, because freeSysMem needs the address that Allocate
// returned.
void CompilerExternal::Delete(CompilerBase* compiler) const {
  if (!compiler) return;
  compiler->~CompilerBase();
  client_.freeSysMem(client_.client, compiler);
}

// Only the latest valid program is remembered. A nonzero serial alone identifies it, so changed
// bytes need a new serial; with serial 0 the four sections are compared. A program that fails
// leaves the remembered one in place.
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
  // There is no shader compiler until the first token stream arrives.
  if (shaders_) shaders_->TrimSpace();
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
    // The search needs the outline's kernels in ascending order.
    if (!std::binary_search(kernels.begin(), kernels.end(), source->kernelDirective))
      return E_SC_NO_SUCH_DIRECTIVE;
    // The outline belongs to valid_, which another program replaces and TrimSpace drops, so the
    // pointer is set anew for each compile.
    compiler_->outline = &valid_->outline;
    return ConvertErrorCode(sc::CompileBRIG(*compiler_, *source, program, output));
  } catch (const std::bad_alloc&) {
    return E_SC_OUT_OF_MEMORY;
  } catch (const std::exception&) {
    return E_SC_UNCLEAR;
  }
}

// ---- token streams ----

ilc::Compiler* CompilerExternal::ShaderCompiler() {
  // Made at first use, so a client that compiles only BRIG never allocates it. If the allocation
  // fails, the pointer stays null and the next call tries again.
  if (!shaders_) shaders_ = NewCompiler<ilc::Compiler>();
  return shaders_;
}

_E_SC_RETURNCODE CompilerExternal::CompileShader(const _SC_SRCSHADER* source, _SC_HWSHADER* output) {
  if (!source || !source->state || !source->tokens || !output) return E_SC_NOT_INITIALIZED;
  ilc::Compiler* compiler = ShaderCompiler();
  // A null compiler can only mean that its allocation failed, hence the code.
  return compiler ? ConvertErrorCode(compiler->CompileShader(*source, output)) : E_SC_OUT_OF_MEMORY;
}

_E_SC_RETURNCODE CompilerExternal::MergeShaderPair(const _SC_SRCSHADER* first, const _SC_SRCSHADER* second,
                                                   _SC_HWSHADER* output) {
  if (!first || !second || !output || !first->state || !first->tokens || !second->tokens)
    return E_SC_NOT_INITIALIZED;
  ilc::Compiler* compiler = ShaderCompiler();
  return compiler ? ConvertErrorCode(compiler->MergeShaderPair(*first, *second, output)) : E_SC_OUT_OF_MEMORY;
}
