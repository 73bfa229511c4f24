// The body of a message: its text with the inserts filled in, on one line or wrapped.
#pragma once

#include <string>
#include <vector>

#include "frontend/diag/diagnostics.h"

namespace fe {

// With its class or namespace, and the arguments if a template has made it.
std::string form_symbol_name(const a_symbol& symbol);

class a_message_text {
 public:
  // Positions among the inserts are told as seen from `position`.
  a_message_text(std::string_view format, an_insert_list inserts, a_source_position position = {});

  std::string joined() const;
  // For a line that is filled up to `column`, in a group of lines that is indented by `indentation`.
  std::string wrapped(size_t column, size_t indentation) const;

 private:
  struct a_piece {
    std::string text;
    bool keep_together = false;
  };

  void add_insert(std::string_view& format, an_insert_list inserts);
  void add_quoted(std::string_view text);
  void add_symbol(const a_symbol& symbol, char form, bool with_position);
  void add_arguments(const a_template_arg_list* arguments);
  std::string position_text(a_source_position position) const;

  a_source_position position_;
  std::vector<a_piece> pieces_;
};

}  // namespace fe
