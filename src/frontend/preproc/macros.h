// Macro definitions. A definition never changes; a redefinition gives its symbol another one.
#pragma once

#include "frontend/lex/pp_token.h"

namespace fe {

// A token of a replacement list, or a place for an argument.
struct a_macro_element {
  enum a_kind : uint8_t { text, expanded_argument, raw_argument, stringized_argument, charized_argument };

  a_pp_token token;  // for an argument, the parameter's name
  a_kind kind = text;
  bool pasted = false;  // "##" joins it to the element before
  uint32_t parameter = 0;
};

// Macros whose expansion is computed.
enum class a_special_macro : uint8_t {
  none,
  line,
  file,
  base_file,
  counter,
  timestamp,
  stdc,
  defined,
  pragma_operator,
  microsoft_pragma_operator
};

struct a_macro_def {
  std::vector<const a_symbol_header*> parameters;  // of a variadic macro, the last takes all the rest
  std::vector<a_macro_element> replacement;
  a_special_macro special = a_special_macro::none;
  bool function_like = false;
  bool variadic = false;
  bool cannot_be_redefined = false;
  bool unlisted = false;
  bool is_expanding = false;  // its expansion is being rescanned
};

// The macro as `#ifdef` sees it: the operators `defined` and `_Pragma` don't count.
a_symbol* find_defined_macro(const a_symbol_header* header);

a_symbol* enter_macro(a_symbol_header* name, a_macro_def definition, a_source_position position);

// Reads the rest of a #define.
void proc_define();
// The same for tokens that have been read, from the macro's name on.
void define_macro(a_pp_token_list tokens);
// Carries out a "-D" option: `name`, `name=text` or `name(parameters)=text`.
void define_command_line_macro(std::string_view text);
void undefine_macro(a_symbol_header* name, a_source_position position);

// Writes a #define for each macro to the preprocessing output.
void gen_pp_output_for_macro_definitions();

}  // namespace fe
