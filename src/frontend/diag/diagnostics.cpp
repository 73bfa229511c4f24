// Composes a message of header, body and source line, writes it, and counts it.
#include "frontend/diag/diagnostics.h"

#include <algorithm>

#include "frontend/diag/contexts.h"
#include "frontend/diag/error_trap.h"
#include "frontend/diag/message_text.h"
#include "frontend/diag/severity.h"
#include "frontend/diag/termination.h"
#include "frontend/driver/settings.h"
#include "frontend/host/characters.h"
#include "frontend/host/output.h"
#include "frontend/lex/positions.h"
#include "frontend/symbols/translation_units.h"

namespace fe {
namespace {

constexpr size_t supplement_indentation = 12;
constexpr size_t context_indentation = 10;

struct a_severity_row {
  an_error_code word;
  an_error_code capitalised_word;  // at the start of a line
  char listing_letter;
};

const a_severity_row& row_of(an_error_severity severity) {
  static constexpr a_severity_row rows[] = {
      {ec_remark, ec_Remark, 'R'},
      {ec_warning, ec_Warning, 'W'},
      {ec_error, ec_Error, 'E'},
      {ec_error, ec_Error, 'E'},
      {ec_catastrophe, ec_Catastrophe, 'C'},
      {ec_command_line_error, ec_Command_line_error, 'C'},
  };
  return rows[severity - es_remark];
}

std::string location_text(a_source_position position) {
  const a_file_and_line place = conv_seq_to_file_and_line(position.seq);
  if (!place.file) return {};
  if (place.at_end_of_source) return std::string(error_text(ec_At_end_of_source)) + ": ";
  std::string text = '"' + std::string(place.file_name()) + "\", " + error_text(ec_line) + ' ';
  text += std::to_string(place.line);
  if (position.column && (brief_diagnostics || !source_line_text(position.seq))) {
    text += std::string(" (") + error_text(ec_column) + ' ' + std::to_string(position.column) + ')';
  }
  return text + ": ";
}

std::string header_text(an_error_severity severity, an_error_code code, a_source_position position) {
  std::string text = location_text(position);
  text += error_text(text.empty() ? row_of(severity).capitalised_word : row_of(severity).word);
  if (display_error_number) {
    text += " #" + std::to_string(code);
    if (severity < es_error) text += error_text(ec_discretionary_suffix);
  }
  return text + ": ";
}

std::string body_line(const std::string& head, const a_message_text& body, size_t indentation) {
  const bool wraps = !brief_diagnostics && !do_not_wrap_diagnostics;
  return head + (wraps ? body.wrapped(head.size(), indentation) : body.joined()) + '\n';
}

std::string listing_line(char letter, a_source_position position, const a_message_text& body) {
  if (!f_raw_listing) return {};
  const a_file_and_line place = conv_seq_to_file_and_line(position.seq);
  return letter + (" \"" + std::string(place.file_name())) + "\" " + std::to_string(place.line) + ' ' +
         std::to_string(position.column) + ' ' + body.joined() + '\n';
}

// The line of the source, and one with a caret below the column. Of a generated line of megabytes only the
// surroundings are shown, or the log would grow with the square of its length.
std::string source_excerpt(a_source_position position) {
  constexpr size_t surroundings = 512;
  const std::optional<std::string_view> whole_line = source_line_text(position.seq);
  if (!whole_line) return {};
  const size_t caret = std::min<size_t>(position.column ? position.column - 1 : 0, whole_line->size());
  const size_t start = caret - std::min(caret, surroundings);

  std::string line(whole_line->substr(start, 2 * surroundings));
  std::replace_if(
      line.begin(), line.end(), [](char c) { return c == '\r' || c == '\0'; }, ' ');
  std::string below = line.substr(0, caret - start);
  std::replace_if(
      below.begin(), below.end(), [](char c) { return c != '\t'; }, ' ');
  return "  " + line + "\n  " + below + (position.column ? "^\n" : "\n");
}

void end_run_if_due(an_error_severity severity) {
  if (severity >= es_catastrophe) term_compilation();
  if (total_errors + total_catastrophes < error_limit) return;
  f_error->print("%s\n", error_text(ec_error_limit_reached));
  if (f_raw_listing) f_raw_listing->write("C \"\" 0 0 error limit reached\n");
  term_compilation();
}

void write_diagnostic(an_error_severity severity, const std::string& text, const std::string& listing_text) {
  f_error->write(brief_diagnostics ? text : text + '\n');
  if (f_raw_listing) f_raw_listing->write(listing_text);
  if (severity > es_warning) ++(severity <= es_error ? total_errors : total_catastrophes);
  end_run_if_due(severity);
}

// Options and pragmas have no say about these messages, whose texts end where the word begins.
void report_command_line_word(an_error_severity severity, an_error_code code, std::string_view word) {
  const a_message_text body("%s1%s2", {error_text(code), word});
  write_diagnostic(severity, body_line(header_text(severity, code, {}), body, 0),
                   listing_line(row_of(severity).listing_letter, {}, body));
}

}  // namespace

a_diagnostic::a_diagnostic(an_error_severity severity, an_error_code code, a_source_position position,
                           an_insert_list inserts)
    : position_(position),
      severity_(an_error_trap::severity_behind_trap(decide_severity(code, severity, position))) {
  if (severity_ == es_none) return;
  if (curr_command_line_macro_def) command_line_error(ec_bad_cmd_line_macro, curr_command_line_macro_def);
  const a_message_text body(error_text(code), inserts, position);
  text_ = body_line(header_text(severity_, code, position), body, 0);
  listing_text_ = listing_line(row_of(severity_).listing_letter, position, body);
}

a_diagnostic::a_diagnostic(an_error_code code, a_source_position position, an_insert_list inserts)
    : a_diagnostic(listed_severity(code), code, position, inserts) {}

void a_diagnostic::add_line(size_t indentation, an_error_code code, an_insert_list inserts) {
  const a_message_text body(error_text(code), inserts, position_);
  text_ += body_line(std::string(indentation, ' '), body, indentation);
  listing_text_ += listing_line(to_lower(row_of(severity_).listing_letter), position_, body);
}

void a_diagnostic::add_diag_info(an_error_code code, an_insert_list inserts) {
  if (severity_ != es_none) add_line(supplement_indentation, code, inserts);
}

void a_diagnostic::add_contexts() {
  const std::vector<a_message_context> contexts =
      is_cplusplus() ? curr_message_contexts(severity_) : std::vector<a_message_context>();
  const a_translation_unit* unit = secondary_translation_unit_at(position_);
  const size_t count = contexts.size() + (unit ? 1 : 0);
  if (count == 0) return;
  if (count == 1) {
    if (unit) return add_line(context_indentation, ec_detected_in_secondary_unit, {unit->source_name});
    const a_message_context& context = contexts[0];
    return add_line(context_indentation, context.text_if_one,
                    {context.symbol, context.position, context.arguments});
  }
  add_line(context_indentation, ec_detected_during, {});
  const size_t half = settings.context_limit / 2;
  const size_t omitted =
      settings.context_limit > 0 && settings.context_limit + 1 < count ? count - 2 * half : 0;
  for (size_t i = 0; i < contexts.size(); ++i) {
    if (omitted > 0 && i == half) {
      add_diag_info(ec_contexts_not_shown, {std::to_string(omitted)});
      i += omitted;
      if (i >= contexts.size()) break;
    }
    add_diag_info(contexts[i].text, {contexts[i].symbol, contexts[i].position, contexts[i].arguments});
  }
  if (unit) add_diag_info(ec_secondary_unit_context, {unit->source_name});
}

void a_diagnostic::issue() {
  if (severity_ == es_none) return;
  if (is_cplusplus() && severity_ < es_catastrophe && is_told_of_other_instance(position_, text_)) return;
  if (!brief_diagnostics) text_ += source_excerpt(position_);
  if (is_cplusplus() || translation_units) add_contexts();
  write_diagnostic(severity_, text_, listing_text_);
}

void pos_catastrophe(an_error_code code, a_source_position position, an_insert_list inserts) {
  a_diagnostic(es_catastrophe, code, position, inserts).issue();
  __builtin_unreachable();
}

void catastrophe(an_error_code code, an_insert_list inserts) {
  pos_catastrophe(code, error_position, inserts);
}

void command_line_error(an_error_code code, std::string_view word) {
  report_command_line_word(es_command_line_error, code, word);
  __builtin_unreachable();
}

void embedded_cplusplus_noncompliance_diagnostic(a_source_position position, an_error_code code) {
  if (settings.report_embedded_cplusplus_noncompliance) pos_diagnostic(code, position);
}

void command_line_warning(an_error_code code, std::string_view word) {
  if (error_threshold <= es_warning) report_command_line_word(es_warning, code, word);
}

}  // namespace fe
