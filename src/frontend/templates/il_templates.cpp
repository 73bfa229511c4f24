// A record tells of one declaration. With the setting `prototype_instantiations_in_il` it also has the
// parameters and what the template makes of them, as long as each stands for itself.
#include "frontend/templates/il_templates.h"

#include <unordered_map>

#include "frontend/diag/error_trap.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/template_records.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/instances.h"
#include "frontend/templates/parameters.h"
#include "frontend/templates/template_ids.h"
#include "frontend/templates/trials.h"

namespace fe {
namespace {

struct the_records {
  std::unordered_map<const a_template*, an_il_template*> first;
};

a_source_correspondence correspondence(const char* name, a_source_position position) {
  a_source_correspondence entity;
  entity.name = name;
  entity.decl_position = position;
  return entity;
}

an_il_template_decl* make_decl(const a_template& templ, const a_template_param_list& params);

an_il_template* make_shape(const a_template_param& param) {
  auto* shape = alloc_record<an_il_template>();
  shape->source_corresp = correspondence(param.name ? param.name->name : nullptr, param.position);
  shape->kind = iltk_template_template_param;
  shape->is_pack = param.is_pack;
  shape->coordinates = {param.shape->depth, param.shape->position};
  shape->template_decl = make_decl(*param.shape, param.shape->params);
  return shape;
}

void set_default(an_il_template_parameter& record, const a_template_arg& argument) {
  if (argument.kind == tpk_type) record.default_arg_type = argument.type;
  if (argument.kind == tpk_nontype) record.default_arg_constant = argument.constant;
  if (argument.kind == tpk_template)
    record.default_arg_template = run_state<the_records>().first[argument.templ];
}

an_il_template_decl* make_decl(const a_template& templ, const a_template_param_list& params) {
  check_stack();
  auto* decl = alloc_record<an_il_template_decl>();
  decl->scope = templ.scope;
  an_il_template_parameter** link = &decl->param_list;
  std::vector<a_template_arg> arguments;
  for (const a_template_param& param : params) {
    auto* record = *link = alloc_record<an_il_template_parameter>();
    link = &record->next;
    record->source_corresp = correspondence(param.name ? param.name->name : nullptr, param.position);
    record->is_pack = param.is_pack;
    const a_template_arg itself = parameter_as_argument(templ, param, int(arguments.size()) + 1);
    if (param.kind == tpk_type) record->ptr = itself.type;
    if (param.kind == tpk_nontype) record->constant = itself.constant;
    if (param.kind == tpk_template) record->class_template = make_shape(param);
    record->kind = an_il_template_param_kind(iltpk_type + param.kind);
    const an_error_trap trap;
    const bool has_default = !param.default_argument.empty() && &params == &templ.params;
    const a_template_arg* argument = has_default ? default_template_argument(templ, arguments) : nullptr;
    if (argument) set_default(*record, *argument);
    arguments.push_back(itself);
  }
  return decl;
}

a_template_arg_list own_parameters(const a_template& templ) {
  std::vector<a_template_arg> arguments;
  for (const a_template_param& param : templ.params) {
    const a_template_arg itself = parameter_as_argument(templ, param, int(arguments.size()) + 1);
    arguments.push_back(param.is_pack ? make_pack_argument(param.kind, {itself}) : itself);
  }
  return keep_template_arguments(arguments);
}

const a_type* prototype_class(const a_template& templ) {
  a_template& primary = const_cast<a_template&>(templ.primary ? *templ.primary : templ);
  const a_template_arg_list arguments = templ.primary ? templ.specialized_for : own_parameters(templ);
  return class_for_template_arguments(primary, arguments, templ.symbol->position)->type;
}

const a_routine* prototype_routine(const a_template& templ) {
  auto* routine = new_il<a_routine>();
  routine->source_corresp = correspondence(templ.symbol->name(), templ.symbol->position);
  routine->source_corresp.parent_scope = templ.scope;
  routine->type = templ.pattern;
  routine->storage_class = sc_extern;
  return routine;
}

an_il_template* add_record(const a_template& templ, const a_template_text& text, an_il_template_kind kind,
                           const char* name, a_source_position position) {
  auto* record = alloc_record<an_il_template>();
  record->source_corresp = correspondence(name, position);
  record->source_corresp.is_class_member = templ.scope->kind == sck_class_struct_union;
  record->source_corresp.parent_scope = templ.scope;
  record->kind = kind;
  record->is_exported = templ.is_exported;
  record->canonical_template = record;
  if (settings.prototype_instantiations_in_il)
    record->template_decl =
        make_decl(templ, text.params == templ.declaration.params ? templ.params : *text.params);
  add_to_templates_list(record, templ.scope);
  return record;
}

void add_template(const a_template& templ) {
  if (!templ.declaration.exists()) return;
  const bool is_function = templ.kind == templk_function;
  const an_il_template_kind kind = is_function ? iltk_function : iltk_class;
  const char* name = templ.symbol->name();
  an_il_template* first = add_record(templ, templ.declaration, kind, name, templ.symbol->position);
  run_state<the_records>().first[&templ] = first;
  if (settings.prototype_instantiations_in_il && is_function) first->routine = prototype_routine(templ);
  if (settings.prototype_instantiations_in_il && templ.kind == templk_class)
    first->type = prototype_class(templ);
  if (!templ.definition.exists()) return;
  first->definition_template = first;
  if (templ.definition.params == templ.declaration.params) return;
  an_il_template* definition = add_record(templ, templ.definition, kind, name, templ.symbol->position);
  definition->canonical_template = first;
  definition->routine = first->routine;
  definition->type = first->type;
  first->definition_template = definition->definition_template = definition;
}

// The token behind the last "::" before the parameters or the value: that of the member's name.
const a_cached_token& name_of_member(const a_token_span& definition) {
  size_t name = definition.first;
  for (size_t place = definition.first; place + 1 < definition.end; ++place) {
    const a_token_kind kind = (*definition.tokens)[place].kind;
    if (kind == tok_colon_colon) name = place + 1;
    if (kind == tok_lparen || kind == tok_assign || kind == tok_lbrace) break;
  }
  return (*definition.tokens)[name];
}

void add_member_definition(const a_template& owner, const a_template_text& text) {
  const bool has_body = (*text.tokens.tokens)[text.tokens.end - 1].kind == tok_rbrace;
  const an_il_template_kind kind = text.is_member_class ? iltk_member_class
                                   : has_body           ? iltk_member_function
                                                        : iltk_static_data_member;
  const a_cached_token& name = name_of_member(text.tokens);
  an_il_template* record =
      add_record(owner, text, kind, name.header ? name.header->name : nullptr, name.position);
  record->definition_template = record;
  record->source_corresp.is_class_member = true;
}

}  // namespace

void put_templates_into_il() {
  const a_scoped_value pattern(in_template_pattern, true);
  const std::vector<a_template*>& templates = declared_templates();
  for (size_t i = 0, count = templates.size(); i < count; ++i) {
    add_template(*templates[i]);
    for (const a_template_text& text : templates[i]->member_definitions)
      add_member_definition(*templates[i], text);
  }
}

}  // namespace fe
