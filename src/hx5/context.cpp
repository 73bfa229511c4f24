// The context, and the functions by which a caller sets it up and has code listed.
#include <iostream>
#include <utility>

#include "hx5/disasm.h"
#include "hx5/hx5.h"

namespace hx5 {

// Creates and configures a context, and turns the printing functions of the disassembler into
// calls that return text. Operations that may fail run inside et_catch, so a caller sees false or
// an empty optional. The two listing functions share the context's text buffer through text_of, so
// one context serves one listing at a time.
const char* hx5_version() { return "internal"; }

std::unique_ptr<hx5_state> hx5_new() {
  auto ctx = std::make_unique<hx5_state>();
  ctx->printed = &std::cout;
  ctx->messages = &std::cerr;
  return ctx;
}

bool hx5_close(std::unique_ptr<hx5_state> ctx) {
  return et_catch(*ctx, [&] { et_check_warnings(*ctx); });
}

bool hx5_setasic(hx5_state& ctx, std::string_view name) {
  return et_catch(ctx, [&] {
    // Looked up into a local first, so an unknown name leaves the ASIC chosen before.
    int asic = find_asic(name);
    if (asic < 0) et_error("SPASIC", "unknown ASIC '" + std::string(name) + "' specified");
    ctx.asic = asic;
  });
}

const char* hx5_getasic(const hx5_state& ctx) { return asics[ctx.asic].name; }

int hx5_asicinfo(const hx5_state& ctx, std::string_view capability) {
  return asic_capbyname(ctx.asic, capability);
}

void hx5_setcomments(hx5_state& ctx, hx5_vm* image, hx5_comment_fn before, hx5_comment_fn after) {
  // Only the pointer is kept: the image has to outlive its use by later listings.
  ctx.comments = image;
  ctx.comment_before = std::move(before);
  ctx.comment_after = std::move(after);
}

void hx5_setentrypoint(hx5_state& ctx, uint64_t address) { ctx.entry_points.push_back(address); }
void hx5_clearentrypoints(hx5_state& ctx) { ctx.entry_points.clear(); }

// What an operation writes into the context's text; nothing after an error.
static std::optional<std::string> text_of(hx5_state& ctx, const std::function<void()>& operation) {
  // Cleared before the operation, so that what a failed one left behind doesn't get into the next
  // text.
  ctx.out = {};
  if (!et_catch(ctx, operation)) return {};
  return bget(ctx.out);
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

}  // namespace hx5
