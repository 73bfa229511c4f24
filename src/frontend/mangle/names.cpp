// The names of functions and variables, with the scopes around them.
#include <algorithm>
#include <unordered_map>
#include <vector>

#include "frontend/classes/object_spaces.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/entity_lists.h"
#include "frontend/mangle/name_encoder.h"
#include "frontend/templates/explicit.h"
#include "frontend/templates/template.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Whatever doubles a name ends here, long before it fills the memory.
constexpr size_t longest_name = 1 << 16;

struct an_operator_code {
  std::string_view name;  // behind "operator"
  std::string_view code;
  std::string_view unary_code = code;
};

constexpr an_operator_code operator_codes[] = {
    {" new", "nw"},    {" delete", "dl"}, {" new[]", "nwa"}, {" delete[]", "dla"}, {"+", "pl", "ps"},
    {"-", "mi", "ng"}, {"*", "ml", "de"}, {"/", "dv"},       {"%", "md"},          {"^", "er"},
    {"&", "ad", "ao"}, {"|", "or"},       {"~", "co"},       {"!", "nt"},          {"=", "as"},
    {"<", "lt"},       {">", "gt"},       {"+=", "apl"},     {"-=", "ami"},        {"*=", "amu"},
    {"/=", "adv"},     {"%=", "amd"},     {"^=", "aer"},     {"&=", "aad"},        {"|=", "aor"},
    {"<<", "ls"},      {">>", "rs"},      {">>=", "ars"},    {"<<=", "als"},       {"==", "eq"},
    {"!=", "ne"},      {"<=", "le"},      {">=", "ge"},      {"&&", "aa"},         {"||", "oo"},
    {"++", "pp"},      {"--", "mm"},      {",", "cm"},       {"->*", "rm"},        {"->", "rf"},
    {"()", "cl"},      {"[]", "vc"},      {"?", "qs"},       {"<?", "mn"},         {">?", "mx"},
};

std::string_view source_name(const a_source_correspondence& entity) {
  const char* name = entity.has_unmangled_name ? entity.unmangled_name_or_mangled_encoding : entity.name;
  return name ? name : "";
}

bool has_qualified_name(const a_scope* scope) {
  return scope && (scope->kind == sck_class_struct_union || scope->kind == sck_namespace);
}

const a_source_correspondence& entity_of(const a_scope* scope) {
  return scope->kind == sck_namespace ? scope->assoc_namespace->source_corresp
                                      : scope->assoc_type->source_corresp;
}

const a_template_instance* instance_of(const a_routine* routine) {
  const a_function_supplement* supplement = function_supplement(routine);
  return supplement ? supplement->instance : nullptr;
}

// Whether a template has made the class, or one around it.
bool belongs_to_instance(const a_scope* scope) {
  for (; scope && scope->kind == sck_class_struct_union; scope = entity_of(scope).parent_scope) {
    const a_template_instance* instance = scope->assoc_type->class_type_supplement->instance;
    if (instance) return !instance->is_explicit_specialization;
  }
  return false;
}

// The places of blocks and classes within their function, each by a walk over its blocks.
class a_local_numbering {
 public:
  size_t number_of(const a_scope* block) { return find(block, block->routine); }
  size_t number_of(const a_type* type) { return find(type, type->source_corresp.parent_scope->routine); }

 private:
  size_t find(const void* entity, const a_routine* routine) {
    if (numbers_.emplace(routine, 0).second) {
      block_count_ = class_count_ = 0;
      number(routine->assoc_scope);
    }
    return numbers_[entity];
  }

  void number(const a_scope* scope) {
    check_stack();
    numbers_[scope] = block_count_++;
    for (const a_type* type : each(scope->types))
      if (is_class_struct_union_type(type)) numbers_[type] = class_count_++;
    for (const a_scope* inner : each(scope->scopes)) number(inner);
  }

  std::unordered_map<const void*, size_t> numbers_;
  size_t block_count_ = 0;
  size_t class_count_ = 0;
};

struct an_unnamed_types {
  std::unordered_map<const a_type*, size_t> numbers;
};

// "__C1", "__E2"
std::string name_of_unnamed(const a_type* type) {
  auto& numbers = run_state<an_unnamed_types>().numbers;
  const size_t number = numbers.emplace(type, numbers.size() + 1).first->second;
  return (type->enum_type ? "__E" : "__C") + std::to_string(number);
}

}  // namespace

void a_name_encoder::add(std::string_view text) {
  text_ += text;
  if (text_.size() > longest_name) pos_catastrophe(ec_mangled_name_too_long, error_position);
}

// ---- scopes ----

// "1N" for a single name, "Q2_1N1A" for more.
void a_name_encoder::add_path(const a_scope* scope, const a_type* innermost) {
  std::vector<const a_scope*> scopes;
  for (; has_qualified_name(scope); scope = entity_of(scope).parent_scope) scopes.push_back(scope);
  const size_t count = scopes.size() + (innermost != nullptr);
  if (count > 1) add("Q" + std::to_string(count) + "_");
  for (auto outer = scopes.rbegin(); outer != scopes.rend(); ++outer) {
    add_with_length([&] {
      if ((*outer)->kind != sck_namespace) return add_last_name((*outer)->assoc_type);
      const std::string_view name = source_name((*outer)->assoc_namespace->source_corresp);
      is_known_to_unit_only_ |= name.empty();
      add(name.empty() ? "__N" : name);
    });
  }
  if (innermost) add_with_length([&] { add_last_name(innermost); });
}

// Of a class or an enumeration, without its scopes.
void a_name_encoder::add_last_name(const a_type* type) {
  check_stack();
  const std::string_view name = source_name(type->source_corresp);
  is_known_to_unit_only_ |= name.empty();
  add(name.empty() ? name_of_unnamed(type) : name);

  const bool is_class = is_class_struct_union_type(type);
  const a_template_instance* instance =
      is_class && type->class_type_supplement ? type->class_type_supplement->instance : nullptr;
  if (instance)
    add_template_arguments(instance->arguments, settings.distinct_template_signatures ? "__tm__" : "__pt__");

  const a_scope* scope = type->source_corresp.parent_scope;
  if (scope && scope->routine && !has_qualified_name(scope))
    add_local_suffix(is_class ? run_state<a_local_numbering>().number_of(type) : 0, scope->routine);
}

void a_name_encoder::add_local_suffix(size_t index, const a_routine* routine) {
  is_known_to_unit_only_ |= routine->source_corresp.name_linkage != nlk_merged;
  add("__L" + std::to_string(index) + "__");
  add_function(routine);
}

// ---- functions ----

void a_name_encoder::add_base_name(const a_routine* routine) {
  switch (special_kind_of(routine)) {
    case sfk_constructor:
      return add("__ct");
    case sfk_destructor:
      return add("__dt");
    case sfk_conversion:
      add("__op");
      return add_type(f_skip_typerefs(routine->type)->return_type);
    case sfk_operator: {
      const std::string_view name =
          source_name(routine->source_corresp).substr(std::string_view("operator").size());
      const an_operator_code* row =
          std::find_if(std::begin(operator_codes), std::end(operator_codes),
                       [=](const an_operator_code& code) { return code.name == name; });
      const size_t operands = list_length(routine_type_info(routine->type)->param_type_list) +
                              (f_skip_typerefs(routine->type)->object_type != nullptr);
      add("__");
      return add(operands == 1 ? row->unary_code : row->code);
    }
    default:
      return add(source_name(routine->source_corresp));
  }
}

// Microsoft's `void B::f();` overrides the function of the base B alone, and there may be others of the name.
void a_name_encoder::add_overridden_class(const a_routine* routine) {
  const a_function_supplement* supplement = function_supplement(routine);
  if (!supplement || !supplement->overridden_alone) return;
  add("O");
  add_type_name(supplement->overridden_in ? supplement->overridden_in
                                          : supplement->overridden_alone->member_of->assoc_type);
}

void a_name_encoder::add_function_without_parameters(const a_routine* routine) {
  add_base_name(routine);
  const a_template_instance* instance =
      settings.distinct_template_signatures ? instance_of(routine) : nullptr;
  if (instance) add_template_arguments(instance->arguments, "__tm__");
  const bool is_specialized = instance
                                  ? instance->is_explicit_specialization && !instance->is_old_specialization
                                  : is_specialized_member(routine->source_corresp.symbol);
  if (is_specialized && settings.distinct_template_signatures) add("__S");
  if (!has_qualified_name(routine->source_corresp.parent_scope)) return;
  add("__");
  add_scopes(routine->source_corresp.parent_scope);
  add_overridden_class(routine);
}

void a_name_encoder::add_function(const a_routine* routine) {
  const a_special_function_kind kind = special_kind_of(routine);
  if (routine->source_corresp.name_linkage == nlk_external)
    return kind == sfk_none ? add(source_name(routine->source_corresp))
                            : add_function_without_parameters(routine);

  const a_scope* scope = routine->source_corresp.parent_scope;
  const a_type* type = f_skip_typerefs(routine->type);
  add_function_without_parameters(routine);
  if (!has_qualified_name(scope)) add("__");
  if (type->object_type)
    add_qualifiers(f_get_type_qualifiers(type->object_type));
  else if (scope && scope->kind == sck_class_struct_union)
    add("S");
  add(type->routine_type_supplement->has_c_linkage ? "FK" : "F");
  add_parameters(type);
  const bool has_result = settings.distinct_template_signatures && kind != sfk_constructor &&
                          kind != sfk_destructor && kind != sfk_conversion &&
                          (instance_of(routine) || belongs_to_instance(scope));
  if (!has_result) return;
  add("_");
  add_type(type->return_type);
}

// ---- variables ----

void a_name_encoder::add_variable(const a_variable* variable) {
  const a_scope* scope = variable->source_corresp.parent_scope;
  add(source_name(variable->source_corresp));
  if (settings.distinct_template_signatures && is_specialized_member(variable->source_corresp.symbol))
    add("__S");
  if (has_qualified_name(scope)) {
    add("__");
    add_scopes(scope);
  } else if (scope && scope->routine) {
    add_local_suffix(run_state<a_local_numbering>().number_of(scope), scope->routine);
  }
}

}  // namespace fe
