// Reporting. A message is one call with its name, a place and the values of its inserts; its severity and its
// text stand in messages.def. The calls without `pos_` report at `error_position`.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <variant>

#include "frontend/il/entry.h"

namespace fe {

enum an_error_code : uint16_t {
#define MESSAGE(number, name, severity, strict, text) ec_##name = number,
#define PHRASE(number, name, text) ec_##name = number,
#include "frontend/diag/messages.def"
};

enum an_error_severity : uint8_t {
  es_none = 2,  // suppressed
  es_remark,
  es_warning,
  es_discretionary_error,  // an error that options and pragmas may lower
  es_error,
  es_catastrophe,
  es_command_line_error,
};

// Where the construct that is being scanned begins.
inline thread_local a_source_position error_position{};

inline thread_local uint64_t total_errors = 0;
inline thread_local uint64_t total_catastrophes = 0;

struct a_template_arg_list;

// The value for a "%s", "%t", "%n" or "%p", or the arguments for a "%na". The inserts of each kind are
// numbered in the order given.
struct an_insert {
  an_insert(const char* text) : value(std::string_view(text ? text : "")) {}
  an_insert(std::string_view text) : value(text) {}
  an_insert(const std::string& text) : value(std::string_view(text)) {}
  an_insert(const a_type* type) : value(type) {}
  an_insert(const a_symbol* symbol) : value(symbol) {}
  an_insert(a_source_position position) : value(position) {}
  an_insert(const a_template_arg_list* arguments) : value(arguments) {}

  std::variant<std::string_view, const a_type*, const a_symbol*, a_source_position,
               const a_template_arg_list*>
      value;
};
using an_insert_list = std::initializer_list<an_insert>;

const char* error_text(an_error_code code);

// A message that may have further lines. Nothing is shown before `issue`.
class a_diagnostic {
 public:
  a_diagnostic(an_error_severity severity, an_error_code code, a_source_position position,
               an_insert_list inserts = {});
  a_diagnostic(an_error_code code, a_source_position position, an_insert_list inserts = {});
  void add_diag_info(an_error_code code, an_insert_list inserts = {});
  void issue();

 private:
  void add_line(size_t indentation, an_error_code code, an_insert_list inserts);
  // For whom what is being scanned is scanned.
  void add_contexts();

  a_source_position position_;
  an_error_severity severity_;  // es_none: it is dropped
  std::string text_;
  std::string listing_text_;
};

template <class... Inserts>
void pos_diagnostic(an_error_code code, a_source_position position, const Inserts&... inserts) {
  a_diagnostic(code, position, {an_insert(inserts)...}).issue();
}
template <class... Inserts>
void diagnostic(an_error_code code, const Inserts&... inserts) {
  pos_diagnostic(code, error_position, inserts...);
}

// For a message that is an error in one place and a warning in another.
template <class... Inserts>
void pos_diagnostic(an_error_severity severity, an_error_code code, a_source_position position,
                    const Inserts&... inserts) {
  a_diagnostic(severity, code, position, {an_insert(inserts)...}).issue();
}
template <class... Inserts>
void diagnostic(an_error_severity severity, an_error_code code, const Inserts&... inserts) {
  pos_diagnostic(severity, code, error_position, inserts...);
}

// These end the run.
[[noreturn]] void pos_catastrophe(an_error_code code, a_source_position position,
                                  an_insert_list inserts = {});
[[noreturn]] void catastrophe(an_error_code code, an_insert_list inserts = {});
[[noreturn]] void command_line_error(an_error_code code, std::string_view word = {});

void command_line_warning(an_error_code code, std::string_view word);

// A discretionary error, if an option asks what "Embedded C++" lacks.
void embedded_cplusplus_noncompliance_diagnostic(a_source_position position, an_error_code code);

}  // namespace fe
