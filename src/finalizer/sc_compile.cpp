/*
 * Sets up the records that the shader compiler reads and fills, keeps a shader compiler in the
 * compiler record for reuse, and implements the operations that compile objects share. A compile
 * object builds its state first, then takes a handle out of the record, and its destructor puts
 * the handle back. Meanwhile the pieces of the output gather in outputMemory_ and printed text in
 * debugPrint_. The compiler record has to outlive the compile objects made on it, as their
 * destructors still write to it.
 */
#include "finalizer/sc_compile.h"

#include <cstdlib>
#include <cstring>
#include <new>
#include <tuple>
#include <utility>

#include "finalizer/client_callbacks.h"
#include "finalizer/hsail_stage.h"
#include "frame/log.h"
#include "frame/options.h"
#include "frame/records.h"

// What the compile objects of all chip generations share.
namespace kivcl {

// The release callback travels with the pointer as its deleter, so the block goes back to the
// record whose allocator gave it.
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
  // No binary, no options and a value of 0 all count as no wish and give the limit. With a limit
  // of 102, a wish for 64 gives 64, while 200 logs the warning and gives 102.
  const uint32_t wanted = options ? options->integer(option) : 0;
  if (wanted > limit) kcl::appendLogToCL(compiler, warning);
  return wanted == 0 || wanted > limit ? limit : wanted;
}

// ---- the shader compiler between compiles ----

namespace {

// Hands the old pointer to the caller as its owner. A caller who drops the result thereby destroys
// the handle that rested there.
std::unique_ptr<ShaderCompilerHandle> exchangeResting(kclCompiler& compiler, ShaderCompilerHandle* handle) {
  return std::unique_ptr<ShaderCompilerHandle>(
      static_cast<ShaderCompilerHandle*>(std::exchange(compiler.reserved, handle)));
}

}  // namespace

// The handle outlives the state it was made from, so it copies the client interface and the export
// table: take compares the copies later, and the destructor calls destroy from the table that made
// the instance.
ShaderCompilerHandle::ShaderCompilerHandle(scStateBase& state)
    : compiler(state.compiler), client_(state.client), exports_(state.exports()) {
  state.client.client = this;
  instance = exports_.create(&state.client, &state.caps, 0);
}

ShaderCompilerHandle::~ShaderCompilerHandle() {
  if (instance) exports_.destroy(instance);
}

std::unique_ptr<ShaderCompilerHandle> ShaderCompilerHandle::take(scStateBase& state) {
  // Leaves the record's place empty, so two living compile objects can't share a handle.
  std::unique_ptr<ShaderCompilerHandle> handle = exchangeResting(*state.compiler, nullptr);
  const auto chipOf = [](const _SC_SC2CLIENT_INTERFACE& client) {
    return std::tie(client.chipFamily, client.chipRevision, client.instructionSet);
  };
  // Reuse needs an instance, equal family, revision and instruction set, and the same create
  // function. Otherwise the resting handle is destroyed once the new one is built.
  if (!handle || !handle->instance || chipOf(handle->client_) != chipOf(state.client) ||
      handle->exports_.create != state.exports().create)
    handle.reset(new ShaderCompilerHandle(state));
  // The constructor did this for a new handle, but a reused one has yet to be entered in this
  // state.
  state.client.client = handle.get();
  return handle;
}

void ShaderCompilerHandle::rest(std::unique_ptr<ShaderCompilerHandle> handle) {
  // Read before release empties the pointer. Of two objects on one record, the one that ends last
  // leaves its handle there and destroys the other's.
  kclCompiler& compiler = *handle->compiler;
  handle->user = nullptr;
  exchangeResting(compiler, handle.release());
}

void releaseShaderCompiler(kclCompiler& compiler) { exchangeResting(compiler, nullptr); }

// ---- compile objects ----

scCompileImpl::scCompileImpl(std::unique_ptr<scStateBase> state, std::string targetChip)
    : state_(std::move(state)),
      handle_(ShaderCompilerHandle::take(*state_)),
      targetChip_(std::move(targetChip)) {
  // Above, take needs the finished state, so state_ has to stay declared before handle_.
  handle_->user = this;
}

scCompileImpl::~scCompileImpl() { ShaderCompilerHandle::rest(std::move(handle_)); }

void* scCompileImpl::allocateOutput(uint32_t size) {
  // The shader compiler calls this, so failure is reported as null and no std::bad_alloc passes
  // through its code. That covers the growth of the list as well as the block.
  try {
    outputMemory_.push_back(allocateClientMemory(state_->compiler, size));
    return outputMemory_.back().get();
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

void* scCompileImpl::copyOutput(std::string_view content) {
  // setBinary relies on this null for pieces that have no bytes.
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
  // Thrown only after the shader compiler has returned. The text gathered so far stays behind,
  // which is why each call clears it first.
  if (isDebugPrintLost_) throw std::bad_alloc();
  return std::move(debugPrint_);
}

std::string scCompileImpl::Disassemble() {
  return collectDebugPrint([this](const SCExportTable& sc) {
    appendDebugPrint("ShaderType = IL_SHADER_COMPUTE\nTargetChip = " + targetChip_ + "\n");
    sc.dumpSrcShaderData(handle_.get(), &state_->srcShader, scClientOutputDebugString);
    sc.dumpHwShader(handle_.get(), state_->output(), code(), nullptr, scClientOutputDebugString);
    sc.dumpHwShaderData(handle_.get(), state_->output(), scClientOutputDebugString);
  });
}

// ---- the older road ----

bool scCompileImpl::Compile(const _il_binary_rec& tokens) {
  // The record keeps the caller's pointer, not a copy of the tokens.
  state_->srcShader.tokens = tokens.tokens;
  state_->srcShader.tokensSize = static_cast<uint32_t>(tokens.size);
  return state_->exports().compileShader(handle_->instance, &state_->srcShader, state_->output()) == E_SC_OK;
}

std::string scCompileImpl::Stream2Text(const _il_binary_rec& tokens) {
  return collectDebugPrint([&](const SCExportTable& sc) {
    sc.dumpILShader(handle_.get(), tokens.tokens, static_cast<uint32_t>(tokens.size),
                    scClientOutputDebugString);
  });
}

bool scCompileImpl::Text2Stream(const std::string& text, _il_binary_rec& tokens) {
  std::vector<uint8_t> stream;
  _XLT_CALLBACKS callbacks{};
  callbacks.clientData = &stream;
  callbacks.outputBufferFn = [](void* copy, void* data, uint32_t size) {
    // Replaces what an earlier call delivered, so the last buffer counts.
    const auto* bytes = static_cast<const uint8_t*>(data);
    static_cast<std::vector<uint8_t>*>(copy)->assign(bytes, bytes + size);
  };
  const _XLT_SOURCE source = {text.c_str(), static_cast<uint32_t>(text.size() + 1)};
  if (!ILXltText2Stream(&source, &callbacks, nullptr, nullptr)) return false;
  // The stream moves from the local vector to the client's allocator, because its owner releases
  // it through the record's callback. Until this succeeds, tokens keeps its old value.
  void* memory = state_->client.allocSysMem(handle_.get(), static_cast<uint32_t>(stream.size()));
  if (!memory) return false;
  tokens = {std::memcpy(memory, stream.data(), stream.size()), stream.size()};
  return true;
}

// Macros are defined in front of the program, where only comments may precede them.
static bool definesMacros(const _il_binary_rec& stream) {
  constexpr uint16_t kComment = 15, kMacro = 345;
  const auto* tokens = static_cast<const uint32_t*>(stream.tokens);
  const size_t count = stream.size / sizeof(uint32_t);
  // The low half of a comment's second word counts the words after it. For 15, 3, a, b, c, 345 the
  // loop moves from 0 to 5 and finds the macro there. A length that runs past the end leaves the
  // index at or beyond count, which means no macros.
  size_t at = 0;
  while (at + 1 < count && static_cast<uint16_t>(tokens[at]) == kComment) at += 2 + (tokens[at + 1] & 0xFFFF);
  return at < count && static_cast<uint16_t>(tokens[at]) == kMacro;
}

bool scCompileImpl::ILMacroExpand(_il_binary_rec& tokens) {
  if (!definesMacros(tokens)) return true;
  SCExpandedTokens expanded{};
  const _SC_SC2CLIENT_INTERFACE& client = state_->client;
  state_->exports().ilMacroExpand(handle_.get(), tokens.tokens, static_cast<uint32_t>(tokens.size / 4),
                                  client.allocSysMem, 0, &expanded);
  if (expanded.status > 1 || !expanded.tokens) {
    client.freeSysMem(handle_.get(), expanded.tokens);
    return false;
  }
  // On success the old stream is released here, so it must come from the client's allocator and
  // other pointers to it become invalid. After a failure the caller still owns it unchanged.
  client.freeSysMem(handle_.get(), tokens.tokens);
  tokens = {expanded.tokens, expanded.size};
  return true;
}

}  // namespace kivcl
