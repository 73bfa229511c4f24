#include "frame/log.h"

#include <cstring>
#include <limits>

#include "frame/records.h"
#include "support/host_call.h"

// The build log lies in memory from the compiler record's callback.
namespace kcl {

void appendLogToCL(kclCompiler* compiler, std::string_view message) {
  if (!compiler || message.empty()) return;
  std::string_view log = compiler->log ? std::string_view(compiler->log, compiler->logLength) : "";
  size_t newline = log.empty() ? 0 : 1;
  if (message.size() > std::numeric_limits<uint32_t>::max() - log.size() - newline) return;
  size_t length = log.size() + newline + message.size();
  auto* text = static_cast<char*>(allocate(kclutAlloc(compiler), length + 1));
  if (!text) return;
  std::memcpy(text, log.data(), log.size());
  if (newline) text[log.size()] = '\n';
  std::memcpy(text + log.size() + newline, message.data(), message.size());
  text[length] = '\0';
  clearLog(*compiler);
  compiler->log = text;
  compiler->logLength = static_cast<uint32_t>(length);
}

void clearLog(kclCompiler& compiler) {
  const kclFreeCallback release = kclutFree(&compiler);
  if (compiler.log) release(compiler.log);
  compiler.log = nullptr;
  compiler.logLength = 0;
}

void callLog(kclLogCallback log, const char* text, size_t size) {
  if (log) callHost([&] { log(text, size); });
}

void reportFailure(kclCompiler* compiler, kclError error, kclLogCallback log) {
  const char* text = kclGetErrorString(error);
  appendLogToCL(compiler, text);
  if (compiler && compiler->log) text = compiler->log;
  callLog(log, text, std::strlen(text));
}

}  // namespace kcl
