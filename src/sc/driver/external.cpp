// The client's handle. A program is checked here, before the compiler sees it.
#include "sc/driver/external.h"

#include <algorithm>
#include <exception>
#include <new>
#include <string_view>

#include "hsail_asm/validator.h"
#include "sc/driver/compile.h"

namespace sc {
namespace {

// By ErrorCode.
constexpr uint8_t kReturnCodes[] = {0,  1,  2,  20, 5,  6,  7,  8,  9,  10, 5,  11, 12,
                                    4,  13, 14, 5,  15, 16, 17, 18, 19, 21, 5,  5,  22,
                                    23, 24, 25, 5,  5,  26, 27, 28, 5,  29, 30, 31, 32};
// The table is read by index, so a new ErrorCode needs its entry at the matching place. This
// notices a missing entry, but not two that are swapped.
static_assert(sizeof kReturnCodes == SCERR_COUNT);

// A null pointer makes an empty section, whatever size the client gave with it.
HSAIL_ASM::BrigContainer::Bytes Section(const void* data, uint32_t size) { return {data, data ? size : 0}; }

// Only a view: it holds as long as the section's memory does.
std::string_view Bytes(const HSAIL_ASM::BrigSectionImpl& section) {
  return {reinterpret_cast<const char*>(section.data()), section.size()};
}

int32_t NoSuchDirective(void*, uint32_t, uint64_t*) { return E_SC_NO_SUCH_DIRECTIVE; }

}  // namespace

_E_SC_RETURNCODE ConvertErrorCode(int32_t error) {
  if (error < 0 || error >= SCERR_COUNT) return E_SC_UNCLEAR;
  return static_cast<_E_SC_RETURNCODE>(kReturnCodes[error]);
}

}  // namespace sc

using namespace sc;

CompilerExternal::CompilerExternal(const _SC_SC2CLIENT_INTERFACE& client) : client_(client) {
  if (!client_.brigDirectiveAllocOffset) client_.brigDirectiveAllocOffset = NoSuchDirective;
  void* memory = client_.allocSysMem(client_.client, sizeof(CompilerBase));
  if (memory) compiler_ = new (memory) CompilerBase(client_, TargetChipOf(client_.instructionSet));
}

CompilerExternal::~CompilerExternal() {
  if (!compiler_) return;
  compiler_->~CompilerBase();
  client_.freeSysMem(client_.client, compiler_);
}

bool CompilerExternal::IsValid(const HSAIL_ASM::BrigContainer& program, uint32_t serial) {
  const std::array<std::string_view, 4> sections = {Bytes(program.strings()), Bytes(program.directives()),
                                                    Bytes(program.insts()), Bytes(program.operands())};
  // A serial number other than 0 is taken at its word: the same number means the same program, and
  // no bytes are compared. Without one, all four sections must be equal.
  if (valid_ && valid_->serial == serial &&
      (serial != 0 || std::equal(sections.begin(), sections.end(), valid_->sections.begin())))
    return true;
  // A bad program leaves valid_ as it was, so the good one before it is still known.
  if (!HSAIL_ASM::Validator(program).validate()) return false;
  ValidProgram latest{serial, {}, ProgramOutline(program)};
  // Copied because the views point into the client's memory, which may change between calls. With
  // a serial number the copies would never be read, so they are left out.
  if (serial == 0) std::copy(sections.begin(), sections.end(), latest.sections.begin());
  valid_ = std::move(latest);
  return true;
}

void CompilerExternal::TrimSpace() {
  valid_.reset();
  compiler_->TrimSpace();
}

_E_SC_RETURNCODE CompilerExternal::CompileShader(const _SC_SRCSHADER* source, _SC_HWSHADER* output) {
  if (!source || !output) return E_SC_NOT_INITIALIZED;
  inShaders_.fill(source);
  outShaders_.fill(output);
  return ConvertErrorCode(compiler_->CompileShader(output, source->tokens, source->u32SCOptions, this));
}

_E_SC_RETURNCODE CompilerExternal::MergeShaderPair(const _SC_SRCSHADER* first, const _SC_SRCSHADER* second,
                                                   _SC_HWSHADER* output) {
  if (!first || !second || !output) return E_SC_NOT_INITIALIZED;
  // The first shader answers for both the vertex and the pixel stage, the second for the geometry
  // stage.
  inShaders_[SC_STAGE_VERTEX] = inShaders_[SC_STAGE_PIXEL] = first;
  inShaders_[SC_STAGE_GEOMETRY] = second;
  outShaders_[SC_STAGE_VERTEX] = output;
  return ConvertErrorCode(compiler_->MergeShaderPair(output, first->tokens, second->tokens,
                                                     first->u32SCOptions, second->u32SCOptions, this));
}

_E_SC_RETURNCODE CompilerExternal::CompileBRIG(const _SC_SRCBRIG* source, _SC_HWSHADER* output) {
  if (!source || !source->state || !output) return E_SC_NOT_INITIALIZED;
  inShaders_.fill(nullptr);
  outShaders_.fill(output);
  try {
    HSAIL_ASM::BrigContainer program(Section(source->strings, source->stringsSize),
                                     Section(source->directives, source->directivesSize),
                                     Section(source->code, source->codeSize),
                                     Section(source->operands, source->operandsSize), Section(nullptr, 0));
    if (!IsValid(program, source->programSerial)) return E_SC_BAD_PROGRAM;
    const std::vector<uint32_t>& kernels = valid_->outline.kernels;
    // The search needs the outline's kernels in ascending order. An offset at which no kernel
    // stands is refused before the compiler starts.
    if (!std::binary_search(kernels.begin(), kernels.end(), source->kernelDirective))
      return E_SC_NO_SUCH_DIRECTIVE;
    // Set anew for each compile, since IsValid may just have replaced the outline.
    compiler_->outline = &valid_->outline;
    // The `sc::` is needed, as the member of the same name hides the free function.
    return ConvertErrorCode(sc::CompileBRIG(*compiler_, *source, program, output));
  } catch (const std::bad_alloc&) {
    // sc::CompileBRIG has handlers of its own. These are for the steps before it, such as
    // validation and the copying of sections.
    return E_SC_OUT_OF_MEMORY;
  } catch (const std::exception&) {
    return E_SC_UNCLEAR;
  }
}
