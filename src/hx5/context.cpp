#include <iostream>

#include "hx5/disasm.h"
#include "hx5/hx5.h"

std::unique_ptr<hx5_state> hx5_new() {
  auto ctx = std::make_unique<hx5_state>();
  ctx->messages = &std::cerr;
  return ctx;
}

bool hx5_setasic(hx5_state& ctx, std::string_view name) {
  int asic = find_asic(name);
  if (asic < 0) {
    et_report(ctx, {"SPASIC", "unknown ASIC '" + std::string(name) + "' specified"});
    return false;
  }
  ctx.asic = asic;
  return true;
}

const char* hx5_getasic(const hx5_state& ctx) { return asics[ctx.asic].name; }

// What an operation writes into the context's text; nothing after an error.
template <class Operation>
static std::optional<std::string> text_of(hx5_state& ctx, Operation operation) {
  ctx.out = {};
  try {
    operation();
    return bget(ctx.out);
  } catch (const hx5_error& error) {
    et_report(ctx, error);
    return {};
  }
}

std::optional<std::string> hx5_disasm(hx5_state& ctx, hx5_vm& image, uint64_t base, std::string_view name,
                                      int type, std::string_view text, uint64_t count, uint32_t flags) {
  return text_of(ctx, [&] { print_shader(ctx, image, {base, name, type, text, count, flags}); });
}

std::optional<std::string> hx5_disasm_inst(hx5_state& ctx, const uint32_t words[2], uint64_t base,
                                           uint64_t address, uint32_t flags) {
  return text_of(ctx, [&] {
    print_line(ctx, hx5_get_isa(asics[ctx.asic].backend).decode(words[0], words[1]), base, address, flags);
  });
}
