#pragma once
#include <sstream>
#include <string>

#include "hx5/hx5.h"

namespace hx5 {

// A context that keeps what programs print and what messages tell.
struct Language {
  explicit Language(const char* asic = "PD") {
    ctx->messages = &messages;
    ctx->printed = &printed;
    hx5_setasic(*ctx, asic);
  }

  // What the text prints, or its messages.
  std::string run(const std::string& text) {
    printed.str({});
    messages.str({});
    hx5_parse_string(*ctx, text);
    return printed.str() + messages.str();
  }

  // The words of the shader "main"; none, with a message, after an error.
  std::vector<uint32_t> assemble(const std::string& text) {
    messages.str({});
    if (!hx5_parse_string(*ctx, text)) return {};
    auto shader = hx5_compile(*ctx, "main");
    return shader ? shader->code : std::vector<uint32_t>();
  }

  std::unique_ptr<hx5_state> ctx = hx5_new();
  std::ostringstream messages, printed;
};

}  // namespace hx5
