// The lines of generated C. They are kept short, and `#line` tells the C compiler where each comes from.
//
// The layout for the front end's developers, which comes with any debug option, gives each construct a line
// of its own and indents it, and has comments that tell what the IL knows.
#pragma once

#include <string>
#include <string_view>

#include "frontend/host/debug.h"
#include "frontend/host/output.h"
#include "frontend/lex/positions.h"

namespace fe {

class a_c_text {
 public:
  explicit a_c_text(an_output& output) : output_(output) {}

  // A token, or a few that belong together. It goes to a new line if this one would become too long.
  a_c_text& operator<<(std::string_view text);
  a_c_text& operator<<(a_targ_size_t number);

  // Between a type and the name that it is given, if there is one behind it.
  void write_blank_before_name() { blank_is_due_ = true; }

  void end_line();
  void end_line_unless_empty();

  // A preprocessor line of its own.
  void write_directive_line(std::string_view text);

  // In the debug layout only.
  void write_comment(const std::string& text);

  // For the beginning of a construct of the source. One without a position stays on the line.
  void set_output_position(a_source_position position);

  const bool has_debug_layout = db_active;
  size_t indent = 0;  // of the constructs, in the debug layout

 private:
  void write(std::string_view text);
  void write_line_directive(a_line_number line, const char* file);
  void go_to_line(a_line_number line, const char* file);

  an_output& output_;
  size_t column_ = 0;
  bool blank_is_due_ = false;
  // What the line that is being written stands for.
  const char* line_file_ = "";
  a_line_number current_line_ = 0;
  bool line_known_ = false;
};

}  // namespace fe
