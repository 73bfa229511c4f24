// What the lists of fields are written with.
#pragma once

#include <algorithm>
#include <string_view>

#include "frontend/il/record_fields.h"

// A field's name and what it holds, as two arguments.
#define FIELD(name) #name, record.name

namespace fe {

// Names the enumerators of a kind: `names` has them by their values, with blanks between.
struct an_enumeration {
  std::string_view bad;  // for a value without a name
  std::string_view names;

  constexpr std::string_view operator()(size_t value) const {
    std::string_view rest = names;
    while (value-- && !rest.empty()) rest.remove_prefix(std::min(rest.find(' '), rest.size() - 1) + 1);
    return rest.empty() ? bad : rest.substr(0, rest.find(' '));
  }
};

inline constexpr an_enumeration type_kind{
    "**BAD TYPE KIND**",
    "tk_error tk_void tk_integer tk_float tk_imaginary tk_complex tk_pointer tk_routine tk_array "
    "tk_struct tk_union tk_typeref tk_vector tk_ptr_to_member tk_template_param tk_nullptr "
    "tk_unknown"};

void read_text(a_field_reader& fields, const char* name, const char* text, const char* kind = "other-text");
void read_entities(a_field_reader& fields, const char* name, const an_il_entity_list_entry* first);

// Those of function bodies.
void read(const an_expr_node& record, a_field_reader& fields);
void read(const a_lambda& record, a_field_reader& fields);
void read(const a_lambda_capture& record, a_field_reader& fields);
void read(const a_switch_case_entry& record, a_field_reader& fields);
void read(const a_handler& record, a_field_reader& fields);
void read(const a_statement& record, a_field_reader& fields);
void read(const a_dynamic_init& record, a_field_reader& fields);
void read(const a_constructor_init& record, a_field_reader& fields);

}  // namespace fe
