// Texts and token streams of KIVIL for tests.
#pragma once
#include <string>
#include <vector>

#include "ilc/kivil/assembler.h"
#include "ilc/kivil/disassembler.h"

namespace ilc::kivil {

// The messages of a text that can't be assembled; empty when all is well.
inline std::string faultsOf(const std::string& text) {
  std::string messages;
  const int errors = assemble(text, [&](const std::string& piece) { messages += piece; }).errors;
  return errors == 0 ? "" : messages;
}

inline std::vector<uint32_t> tokensOf(const std::string& text) {
  return assemble(text, [](const std::string&) {}).tokens;
}

inline std::string textOf(const std::vector<uint32_t>& tokens) {
  std::string text;
  disassemble(tokens.data(), tokens.size(), [&](const std::string& line) { text += line; });
  return text;
}

}  // namespace ilc::kivil
