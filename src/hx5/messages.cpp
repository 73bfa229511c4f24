#include <ostream>

#include "hx5/hx5.h"

static void write(hx5_state& ctx, char kind, std::string_view tag, std::string_view message) {
  *ctx.messages << ctx.error_header << '*' << kind << ',' << tag << ": " << message << std::endl;
}

void et_warning(hx5_state& ctx, std::string_view tag, const std::string& message) {
  write(ctx, 'W', tag, message);
  ++ctx.warning_count;
}

void et_error(std::string_view tag, const std::string& message) { throw hx5_error(tag, message); }

void et_report(hx5_state& ctx, const hx5_error& error) { write(ctx, 'E', error.tag, error.what()); }
