// The last lines of a run that failed.
#include "frontend/diag/termination.h"

#include "frontend/diag/message_text.h"
#include "frontend/driver/settings.h"
#include "frontend/host/output.h"

namespace fe {
namespace {

std::string counted(uint64_t count, an_error_code singular, an_error_code plural) {
  return std::to_string(count) + ' ' + error_text(count == 1 ? singular : plural) + ' ';
}

}  // namespace

void write_signoff() {
  if (!total_errors && !total_catastrophes) return;
  std::string line;
  if (total_errors) line += counted(total_errors, ec_one_error, ec_errors);
  if (total_errors && total_catastrophes) line += std::string(error_text(ec_and)) + ' ';
  if (total_catastrophes) line += counted(total_catastrophes, ec_one_catastrophe, ec_catastrophes);
  const std::string_view name = settings.primary_source_file_name ? settings.primary_source_file_name : "";
  const bool is_named = !name.empty() && name != "-";  // standard input
  const an_error_code where = is_named ? ec_detected_in_compilation_of : ec_detected_in_this_compilation;
  f_error->write(line + a_message_text(error_text(where), {settings.primary_source_file_name}).joined() +
                 '\n');
}

void term_compilation() {
  write_signoff();
  f_error->write("Compilation terminated.\n");
  throw a_terminated_compilation{};
}

}  // namespace fe
