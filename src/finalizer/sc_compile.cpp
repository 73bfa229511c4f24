#include "finalizer/sc_compile.h"

#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

#include "finalizer/client_callbacks.h"
#include "frame/log.h"
#include "frame/options.h"
#include "frame/records.h"

// What the compile objects of all chip generations share.
namespace kivcl {

ClientMemory allocateClientMemory(const kclCompiler* compiler, size_t size) {
  auto* memory = static_cast<uint8_t*>(kcl::kclutAlloc(compiler)(size));
  if (!memory) throw std::bad_alloc();
  std::memset(memory, 0, size);
  return {memory, {kcl::kclutFree(compiler)}};
}

// ---- the records ----

scStateBase::scStateBase(kclCompiler* compilerRecord, kclBinary* binaryRecord, const devStateBase& device,
                         uint32_t outputSize)
    : compiler(compilerRecord),
      binary(binaryRecord),
      outputRecord_(allocateClientMemory(compiler, outputSize)) {
  output()->recordSize = outputSize;
  setupClientInterface(device);
  setupSCCaps(device);
  for (int option : {SCOption_FLOAT_DO_NOT_REASSOC, SCOption_FLOAT_DO_NOT_DIST, SCOption_IGNORE_SAMPLE_L_BUG})
    setOption(option, true);
}

void scStateBase::setupClientInterface(const devStateBase& device) {
  client.chipFamily = device.family;
  client.chipRevision = device.chip;
  client.reserved[7] = 1;
  setupClientFunctions(client);
}

// The client claims no capabilities; the chip alone decides.
void scStateBase::setupSCCaps(const devStateBase& device) {
  client.instructionSet = exports().getInstructionSet(device.family, device.chip);
}

void scStateBase::setOption(int option, bool on) {
  exports().setSCOption(srcShader.u32SCOptions, option, on);
  exports().setSCOption(srcBrig.u32SCOptions, option, on);
}

uint32_t scStateBase::registerLimit(const char* option, uint32_t limit, const char* warning) const {
  const kiv::option::Options* options = binary ? kcl::kclutGetOptions(binary) : nullptr;
  const uint32_t wanted = options ? options->integer(option) : 0;
  if (wanted > limit) kcl::appendLogToCL(compiler, warning);
  return wanted == 0 || wanted > limit ? limit : wanted;
}

// ---- compile objects ----

scCompileImpl::scCompileImpl(std::unique_ptr<scStateBase> state, std::string targetChip)
    : state_(std::move(state)), targetChip_(std::move(targetChip)) {
  allocateSC();
}

void scCompileImpl::allocateSC() {
  state_->client.client = this;
  instance_ = state_->exports().create(&state_->client, &state_->caps, 0);
}

scCompileImpl::~scCompileImpl() {
  if (instance_) state_->exports().destroy(instance_);
}

void* scCompileImpl::allocateOutput(uint32_t size) {
  try {
    outputMemory_.push_back(allocateClientMemory(state_->compiler, size));
    return outputMemory_.back().get();
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

void* scCompileImpl::copyOutput(std::string_view content) {
  if (content.empty()) return nullptr;
  outputMemory_.push_back(allocateClientMemory(state_->compiler, content.size()));
  return std::memcpy(outputMemory_.back().get(), content.data(), content.size());
}

std::array<uint32_t, 4> scCompileImpl::getMetadata() const {
  std::array<uint32_t, 4> options;
  std::memcpy(options.data(), state_->srcShader.u32SCOptions, sizeof options);
  return options;
}

std::string scCompileImpl::collectDebugPrint(const std::function<void(const SCExportTable&)>& print) {
  debugPrint_.clear();
  isDebugPrintLost_ = false;
  print(state_->exports());
  if (isDebugPrintLost_) throw std::bad_alloc();
  return std::move(debugPrint_);
}

std::string scCompileImpl::Disassemble() {
  return collectDebugPrint([this](const SCExportTable& sc) {
    appendDebugPrint("ShaderType = IL_SHADER_COMPUTE\nTargetChip = " + targetChip_ + "\n");
    sc.dumpSrcShaderData(this, &state_->srcShader, scClientOutputDebugString);
    sc.dumpHwShader(this, state_->output(), code(), nullptr, scClientOutputDebugString);
    sc.dumpHwShaderData(this, state_->output(), scClientOutputDebugString);
  });
}

// ---- the older road ----

bool scCompileImpl::Compile(const _il_binary_rec& tokens) {
  state_->srcShader.tokens = tokens.tokens;
  state_->srcShader.tokensSize = static_cast<uint32_t>(tokens.size);
  return state_->exports().compileShader(instance_, &state_->srcShader, state_->output()) == E_SC_OK;
}

std::string scCompileImpl::Stream2Text(const _il_binary_rec& tokens) {
  return collectDebugPrint([&](const SCExportTable& sc) {
    sc.dumpILShader(this, tokens.tokens, static_cast<uint32_t>(tokens.size), scClientOutputDebugString);
  });
}

bool scCompileImpl::ILMacroExpand(_il_binary_rec& tokens) {
  constexpr uint16_t firstTokenOfMacros = 345;
  if (tokens.size < 2 || *static_cast<const uint16_t*>(tokens.tokens) != firstTokenOfMacros) return true;
  struct {
    uint32_t status;
    void* tokens;
    uint32_t size;
  } expanded{};
  const _SC_SC2CLIENT_INTERFACE& client = state_->client;
  state_->exports().ilMacroExpand(this, tokens.tokens, static_cast<uint32_t>(tokens.size), client.allocSysMem,
                                  0, &expanded);
  if (expanded.status > 1 || !expanded.tokens) {
    client.freeSysMem(this, expanded.tokens);
    return false;
  }
  client.freeSysMem(this, tokens.tokens);
  tokens = {expanded.tokens, expanded.size};
  return true;
}

}  // namespace kivcl
