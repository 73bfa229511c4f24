// Writes types and arguments for patterns.
#include "frontend/templates/pattern_text.h"

#include <algorithm>
#include <set>
#include <unordered_map>

#include "frontend/host/memory.h"
#include "frontend/il_text/il_text.h"
#include "frontend/templates/arguments.h"
#include "frontend/types/parameter_packs.h"
#include "frontend/types/predicates.h"

namespace fe {

std::string coordinates_text(a_template_param_coordinates coordinates) {
  return '\1' + std::to_string(coordinates.depth) + '.' + std::to_string(coordinates.position);
}

namespace {

// Of classes, by their arguments. Those may double at each level.
struct the_class_texts {
  std::unordered_map<const a_template_instance*, std::string> by_instance;
};

// Each parameter that the text names, once.
std::string parameters_in(const std::string& text) {
  std::set<std::string> names;
  for (size_t first = text.find('\1'); first != std::string::npos; first = text.find('\1', first + 1)) {
    const size_t end = text.find_first_not_of("0123456789.", first + 1);
    names.insert(text.substr(first, std::min(end, text.size()) - first));
  }
  std::string result;
  for (const std::string& name : names) result += name + ',';
  return result;
}

std::string text_of_class(const a_template_instance& instance) {
  auto& texts = run_state<the_class_texts>().by_instance;
  const auto found = texts.find(&instance);
  if (found != texts.end()) return found->second;
  const std::string parameters = parameters_in(text_in_pattern(instance.arguments));
  return texts[&instance] =
             instance.templ->symbol->name() + std::to_string(texts.size()) + '<' + parameters + '>';
}

std::string text_in_pattern(const a_type* type) {
  check_stack();
  const a_type* bare = f_skip_typerefs(type);
  const std::string qualifiers = std::to_string(f_get_type_qualifiers(type));
  if (bare->kind == tk_template_param) return qualifiers + bare->template_param->text;
  if (is_class_struct_union_type(bare) && bare->class_type_supplement->instance)
    return qualifiers + text_of_class(*bare->class_type_supplement->instance);
  if (!f_underlying_type_of_derived_type(bare)) return form_type(type);
  if (is_function_type(bare)) {
    std::string text = text_in_pattern(bare->return_type) + '(';
    for (const a_param_type* parameter : each(bare->routine_type_supplement->param_type_list))
      text += text_in_pattern(parameter->type) + (is_parameter_pack(*parameter) ? "...," : ",");
    return text + ')';
  }
  const std::string part = text_in_pattern(f_underlying_type_of_derived_type(bare));
  if (bare->kind == tk_array)
    return part + '[' +
           (bare->template_param ? bare->template_param->text : std::to_string(bare->number_of_elements)) +
           ']';
  if (is_ptr_to_member_type(bare))
    return qualifiers + part + text_in_pattern(bare->class_of_which_a_member) + "::*";
  return qualifiers + part + (is_rvalue_reference_type(bare) ? "&&" : is_reference_type(bare) ? "&" : "*");
}

}  // namespace

std::string text_in_pattern(const a_template_arg_list& arguments) {
  std::string text;
  for (const a_template_arg& argument : arguments) {
    if (argument.is_pack)
      text += text_in_pattern(argument.pack);
    else if (argument.kind == tpk_type)
      text += text_in_pattern(argument.type);
    else if (argument.kind == tpk_nontype && argument.constant->kind == ck_template_param)
      text += argument.constant->template_param->text;
    else
      text += form_template_arguments({&argument, 1});
    text += argument.is_expansion ? "...," : ",";
  }
  return text;
}

}  // namespace fe
