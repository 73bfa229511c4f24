// Declares the parameters of a template as names of an instance's arguments.
#include "frontend/templates/scopes.h"

#include <algorithm>

#include "frontend/driver/settings.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/packs.h"

namespace fe {
namespace {

void declare_parameters(const a_template& templ, const a_template_text& text,
                        const a_template_arg_list& arguments, a_template_instance* instance) {
  a_scope* const seen_from = text.seen_from ? text.seen_from : templ.seen_from;
  a_template_instance* around = text.around ? instance_around(seen_from) : nullptr;
  if (around && text.around != &around->source->definition) open_template_scope(*around, text.around);
  if (seen_from->kind != sck_file) reopen_scope(seen_from);
  push_scope(sck_template_declaration);
  if (instance) innermost_scope().instance = instance;
  innermost_scope().template_text = &text;
  innermost_scope().newest_visible = settings.do_dependent_name_processing ? text.decl_seq_number : 0;
  const size_t count =
      text.params ? std::min(arguments.count, text.params->size()) : 0;  // none after an error
  for (size_t i = 0; i < count; ++i) {
    const a_template_param& param = (*text.params)[i];
    if (param.name) declare_argument({param.name, param.position}, arguments[i]);
  }
}

}  // namespace

void declare_argument(a_locator name, const a_template_arg& argument) {
  constexpr a_symbol_kind kinds[] = {sk_type, sk_constant, sk_class_template};
  if (argument.is_pack) return declare_pack(name, argument);
  a_symbol* symbol = enter_symbol(kinds[argument.kind], name, depth_scope_stack, /*quiet=*/true);
  symbol->defined = symbol->referenced = true;
  if (argument.kind == tpk_type)
    symbol->type = type_for_parameter_name(argument.type);
  else if (argument.kind == tpk_nontype)
    symbol->constant = const_cast<a_constant*>(argument.constant);
  else
    symbol->templ = argument.templ;
}

a_template_instance* instance_of_class_scope(const a_scope& scope) {
  if (scope.kind != sck_class_struct_union || !scope.assoc_type) return nullptr;
  a_template_instance* instance = scope.assoc_type->class_type_supplement->instance;
  return instance && !instance->is_explicit_specialization ? instance : nullptr;
}

a_template_instance* instance_around(const a_scope* scope) {
  for (; scope; scope = scope->parent)
    if (a_template_instance* instance = instance_of_class_scope(*scope)) return instance;
  return nullptr;
}

void open_template_scope(const a_template& templ, const a_template_text& text,
                         const a_template_arg_list& arguments, a_template_instance* instance) {
  push_scope(sck_instantiation);
  leave_open_function();
  if (curr_translation_unit) {
    innermost_scope().unit_at_push = curr_translation_unit;
    switch_translation_unit(translation_unit_of(templ.seen_from));
  }
  declare_parameters(templ, text, arguments, instance);
}

void declare_parameters_of_instance(a_template_instance& instance) {
  declare_parameters(*instance.templ, instance.names ? *instance.names : instance.templ->declaration,
                     instance.arguments, &instance);
}

bool is_argument_of_instance(const a_symbol* symbol) {
  const int depth = symbol->member_of ? no_scope_depth : scope_depth_of_symbol(symbol);
  return depth != no_scope_depth && scope_stack[depth].kind == sck_template_declaration;
}

bool names_argument_of_instance(const a_token_span& tokens) {
  if (!innermost_scope().instance) return false;
  for (size_t place = tokens.first; place < tokens.end; ++place) {
    const a_cached_token& token = (*tokens.tokens)[place];
    const a_symbol* symbol = token.kind == tok_identifier ? innermost_ordinary_name(token.header) : nullptr;
    if (symbol && is_argument_of_instance(symbol)) return true;
  }
  return false;
}

a_symbol* class_around_for_template(a_symbol* class_template) {
  for (int depth = innermost_scope().member_scope_depth; depth;
       depth = scope_stack[depth - 1].member_scope_depth) {
    const a_type* type =
        scope_stack[depth].kind == sck_class_struct_union ? scope_stack[depth].type : nullptr;
    const a_template_instance* instance = type ? type->class_type_supplement->instance : nullptr;
    if (instance && instance->templ == class_template->templ) return instance->symbol;
  }
  return class_template;
}

void open_template_scope(a_template_instance& class_instance, const a_template_text* text) {
  const a_template& source = *class_instance.source;
  open_template_scope(source, text ? *text : source.definition, class_instance.bindings, &class_instance);
}

}  // namespace fe
