// What the IL tells of templates. The back end has no use for it.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

struct an_il_template;

enum an_il_template_kind : uint8_t {
  iltk_none,
  iltk_class,
  iltk_function,
  iltk_member_function,
  iltk_static_data_member,
  iltk_member_class,
  iltk_template_template_param,
};

enum an_il_template_param_kind : uint8_t { iltpk_error, iltpk_type, iltpk_nontype, iltpk_template };

struct an_il_template_parameter {
  a_source_correspondence source_corresp;
  an_il_template_parameter* next = nullptr;
  an_il_template_param_kind kind = iltpk_error;
  bool is_pack = false;
  // The parameter, and what it is if nobody says: each by the kind.
  const a_type* ptr = nullptr;
  const a_constant* constant = nullptr;
  const an_il_template* class_template = nullptr;
  const a_type* default_arg_type = nullptr;
  const a_constant* default_arg_constant = nullptr;
  const an_il_template* default_arg_template = nullptr;
};

// One `template <...>`.
struct an_il_template_decl {
  an_il_template_parameter* param_list = nullptr;
  const a_scope* scope = nullptr;
};

// One declaration.
struct an_il_template {
  a_source_correspondence source_corresp;
  an_il_template* next = nullptr;
  an_il_template_kind kind = iltk_none;
  bool is_exported = false;
  bool is_pack = false;  // of a template template parameter, as are the coordinates
  a_template_param_coordinates coordinates;
  an_il_template_decl* template_decl = nullptr;
  // The entity for arguments that nobody knows.
  const a_routine* routine = nullptr;
  const a_type* type = nullptr;
  const an_il_template* canonical_template = nullptr;  // the first declaration
  const an_il_template* definition_template = nullptr;
};

void add_to_templates_list(an_il_template* templ, const a_scope* scope);
// The first of them, or null.
const an_il_template* templates_of_scope(const a_scope* scope);

}  // namespace fe
