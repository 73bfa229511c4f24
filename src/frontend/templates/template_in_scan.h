// What the scanners of class templates and function templates share.
#pragma once

#include "frontend/templates/template.h"

namespace fe {

class a_delayed_access_check;

// A declaration behind `template <parameters>`.
struct a_template_in_scan {
  // In the scope that receives declarations.
  a_template_in_scan(const a_template_param_list* params, bool has_export);

  a_template* make_template(a_template_kind kind, a_symbol* symbol) const;

  const bool has_export;
  a_template_text text;
  const a_scope* const declared_in;
  a_type* friend_of = nullptr;                                   // the class that befriends the template
  const a_delayed_access_check* access_in_parameters = nullptr;  // what a member's class may allow
};

// Null after an error.
a_template* scan_function_template(a_template_in_scan& scanned);

// Up to the "{" of a definition, past a constructor's initialisers. Where it is missing, a kernel behind them
// keeps its own.
void skip_tokens_before_body();

// Of a definition whose tokens have been passed over. A bracket that isn't closed has taken the rest of the
// source along; it is reported, and the definition is dropped.
bool has_closing_brackets(const a_token_span& definition);

// The rest of a declaration in error.
void skip_declaration();

}  // namespace fe
