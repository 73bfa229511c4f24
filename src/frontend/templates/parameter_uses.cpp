// Looks for parameters in types, also where deduction can't tell them.
#include "frontend/templates/parameter_uses.h"

#include <algorithm>
#include <cstring>
#include <set>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/pattern_text.h"
#include "frontend/types/parameter_packs.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

class a_parameter_search {
 public:
  explicit a_parameter_search(a_template_param_coordinates coordinates, bool skips_expansions = false)
      : name_(coordinates_text(coordinates)), skips_expansions_(skips_expansions) {}
  // Instead, for what begins with the keyword and depends on any of them.
  explicit a_parameter_search(const char* keyword) : name_(keyword), is_keyword_(true) {}

  bool finds_in(const a_type* type) const {
    check_stack();
    type = f_skip_typerefs(type);
    switch (type->kind) {
      case tk_template_param:
        return is_named_in(*type->template_param);
      case tk_pointer:
        return finds_in(type->type_pointed_to);
      case tk_ptr_to_member:
        return finds_in(type->type_pointed_to) || finds_in(type->class_of_which_a_member);
      case tk_array:
        return (type->template_param && is_named_in(*type->template_param)) || finds_in(type->element_type);
      case tk_routine:
        return finds_in(type->return_type) || finds_in_parameters(type);
      case tk_struct:
      case tk_union: {
        const a_template_instance* instance = type->class_type_supplement->instance;
        return instance && type->class_type_supplement->is_dependent && finds_in(*instance);
      }
      default:
        return false;
    }
  }

  bool finds_in_parameters(const a_type* function) const {
    for (const a_param_type* parameter : each(routine_type_info(function)->param_type_list))
      if (!(skips_expansions_ && is_parameter_pack(*parameter)) && finds_in(parameter->type)) return true;
    return false;
  }

  bool finds_in(const a_template_arg& argument) const {
    if (argument.is_pack) return finds_in(argument.pack);
    if (argument.kind == tpk_type) return finds_in(argument.type);
    if (argument.kind == tpk_template) return is_named_as(*argument.templ);
    return argument.constant->kind == ck_template_param && is_named_in(*argument.constant->template_param);
  }

 private:
  // The text of a value has the names of all parameters that it depends on, and doesn't tell which of them it
  // expands.
  bool is_named_in(const a_template_param_type& value) const {
    if (skips_expansions_) return value.text == name_;
    if (is_keyword_) return std::strncmp(value.text, name_.data(), name_.size()) == 0;
    const char* found = std::strstr(value.text, name_.c_str());
    while (found && found[name_.size()] >= '0' && found[name_.size()] <= '9')
      found = std::strstr(found + 1, name_.c_str());
    return found;
  }

  bool finds_in(const a_template_instance& instance) const {
    if (!searched_.insert(&instance).second) return false;
    return is_named_as(*instance.templ) || finds_in(instance.arguments);
  }

  bool finds_in(const a_template_arg_list& arguments) const {
    return std::any_of(arguments.begin(), arguments.end(), [this](const a_template_arg& argument) {
      return !(skips_expansions_ && (argument.is_expansion || argument.pack_element)) && finds_in(argument);
    });
  }

  bool is_named_as(const a_template& templ) const {
    if (templ.kind != templk_template_param) return false;
    return templ.dependent_name ? std::strstr(templ.dependent_name, name_.c_str()) != nullptr
                                : coordinates_text({templ.depth, templ.position}) == name_;
  }

  const std::string name_;
  const bool is_keyword_ = false;
  const bool skips_expansions_ = false;
  // `P<T, T>` doubles at each level that names the one below.
  mutable std::set<const a_template_instance*> searched_;
};

}  // namespace

a_symbol* symbol_of_parameter(const a_template_param& param) {
  constexpr a_symbol_kind kinds[] = {sk_type, sk_constant, sk_class_template};
  return param.name ? alloc_symbol(kinds[param.kind], param.name, param.position)
                    : make_unnamed_symbol(kinds[param.kind], param.position);
}

bool names_parameter(const a_type* type, a_template_param_coordinates coordinates) {
  return a_parameter_search(coordinates).finds_in(type);
}

bool expands_with(const a_type* pattern, a_template_param_coordinates pack) {
  return a_parameter_search(pack, /*skips_expansions=*/true).finds_in(pattern);
}

bool expands_with(const a_template_arg& pattern, a_template_param_coordinates pack) {
  return a_parameter_search(pack, /*skips_expansions=*/true).finds_in(pattern);
}

bool has_dependent_type_of_expression(const a_type* function) {
  for (const char* keyword : {"decltype", "typeof", "__typeof"})
    if (a_parameter_search(keyword).finds_in(function)) return true;
  return false;
}

// template <class... T> void f(T t);
static void check_that_pack_is_expanded(const a_template& templ, size_t index, a_source_position position) {
  const a_template_param& pack = templ.params[index];
  for (const a_param_type* parameter : each(routine_type_info(templ.pattern)->param_type_list))
    if (pack.name && !is_parameter_pack(*parameter) && !pack_element_of(*parameter) &&
        expands_with(parameter->type, {templ.depth, int(index) + 1}))
      return pos_diagnostic(ec_pack_not_expanded, position, pack.name->text());
}

// A conversion is told by its result, and a constructor can't be given arguments.
void check_that_parameters_are_used(const a_template& templ, const a_locator& name) {
  const bool is_conversion = is_conversion_function(name);
  const bool reports_all =
      is_conversion || is_constructor_or_destructor(name) || !settings.distinct_template_signatures;
  bool has_pack = false;
  for (size_t i = 0; i < templ.params.size(); ++i) {
    const a_template_param& param = templ.params[i];
    const a_parameter_search search({templ.depth, int(i) + 1});
    const bool is_told = !param.default_argument.empty() || search.finds_in_parameters(templ.pattern) ||
                         (is_conversion && search.finds_in(f_skip_typerefs(templ.pattern)->return_type));
    if (!is_told && has_pack)
      pos_diagnostic(ec_unusable_pack, param.position, symbol_of_parameter(param), templ.symbol);
    if (!is_told && !param.is_pack && reports_all)
      pos_diagnostic(settings.distinct_template_signatures ? es_warning : es_error,
                     ec_not_used_in_template_function_params, param.position, symbol_of_parameter(param),
                     templ.symbol);
    has_pack |= param.is_pack;
    if (param.is_pack) check_that_pack_is_expanded(templ, i, name.position);
  }
}

}  // namespace fe
