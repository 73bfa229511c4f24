// Warnings and errors, and the option that makes errors of warnings.
#include <ostream>
#include <utility>

#include "hx5/hx5.h"

namespace hx5 {

static void write(hx5_state& ctx, char kind, std::string_view tag, std::string_view message) {
  *ctx.messages << ctx.error_header << '*' << kind << ',' << tag;
  if (ctx.place.file) *ctx.messages << " (" << *ctx.place.file << ':' << ctx.place.line << ')';
  *ctx.messages << ": " << message << std::endl;
}

void et_remark(hx5_state& ctx, std::string_view tag, const std::string& message) {
  write(ctx, 'W', tag, message);
}

void et_warning(hx5_state& ctx, std::string_view tag, const std::string& message) {
  et_remark(ctx, tag, message);
  ++ctx.warning_count;
}

void et_error(std::string_view tag, const std::string& message) { throw hx5_error(tag, message); }

bool et_catch(hx5_state& ctx, const std::function<void()>& operation) {
  try {
    operation();
    return true;
  } catch (const hx5_error& error) {
    write(ctx, 'E', error.tag, error.what());
    ctx.place = {};
    return false;
  }
}

void et_check_warnings(const hx5_state& ctx) {
  if (!ctx.warnings_are_errors || ctx.warning_count == 0) return;
  et_error("WERROR", std::to_string(ctx.warning_count) + (ctx.warning_count == 1 ? " warning" : " warnings") +
                         " encountered - treating warnings as errors.\n");
}

static bool boolean_of(std::string_view value) {
  if (value == "1" || value == "on" || value == "true") return true;
  if (value == "0" || value == "off" || value == "false") return false;
  et_error("OPTION", "'" + std::string(value) + "' is not a valid Boolean value");
}

bool hx5_set_option(hx5_state& ctx, std::string_view name, std::optional<std::string_view> value) {
  return et_catch(ctx, [&] {
    if (name != "Werror") et_error("OPTION", "'" + std::string(name) + "' is not a valid hx5 option");
    ctx.warnings_are_errors = !value || boolean_of(*value);
  });
}

void hx5_set_error_header(hx5_state& ctx, std::string text) { ctx.error_header = std::move(text); }

}  // namespace hx5
