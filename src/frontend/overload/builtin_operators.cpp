// Finds the built-in forms of an operator that suit class objects.
//
// A form has a letter for each operand, which stands for a category of types. A class object suits a letter
// if one of its conversion functions gives such a type. Behind "=" the operands have to meet in one type, so
// there is a candidate for each type that they offer.
#include "frontend/overload/builtin_operators.h"

#include <algorithm>

#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/il/make_types.h"
#include "frontend/overload/user_conversions.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

struct a_category {
  char letter;
  const char* name;
  bool (*has)(const a_type*);
};

constexpr a_category kCategories[] = {
    {'A', "arithmetic",
     [](const a_type* type) { return is_arithmetic_type(type) && !is_scoped_enum_type(type); }},
    {'a', "arithmetic", [](const a_type* type) { return is_arithmetic_type(type) && !is_enum_type(type); }},
    {'I', "integer", [](const a_type* type) { return is_integral_type(type) && !is_scoped_enum_type(type); }},
    {'i', "integer", [](const a_type* type) { return is_integral_type(type) && !is_scoped_enum_type(type); }},
    {'D', "integer", [](const a_type* type) { return is_integral_type(type) && !is_scoped_enum_type(type); }},
    {'B', "bool", [](const a_type* type) { return is_scalar_type(type) && !is_scoped_enum_type(type); }},
    {'E', "enum", is_enum_type},
    {'M', "pointer-to-member", is_ptr_to_member_type},
    {'O', "pointer-to-object",
     [](const a_type* type) { return is_pointer_type(type) && is_object_type(type_pointed_to(type)); }},
    {'F', "pointer-to-function",
     [](const a_type* type) { return is_pointer_type(type) && is_function_type(type_pointed_to(type)); }},
    {'P', "pointer", is_pointer_type},
};

const a_category& category(char letter) {
  return *std::find_if(std::begin(kCategories), std::end(kCategories),
                       [=](const a_category& each) { return each.letter == letter; });
}

// The forms are separated by ";". Behind an "L" the first operand has to be an lvalue.
struct an_operator_row {
  a_token_kind token;
  const char* binary;
  const char* unary = "";
};

constexpr const char* kRelational = "AA;=PP;=EE";
constexpr const char* kEquality = "AA;=PP;=MM;=EE";

constexpr an_operator_row kOperators[] = {
    {tok_plus, "AA;OD;DO", "A;P"},
    {tok_minus, "AA;OD;=OO", "A"},
    {tok_star, "AA", "O;F"},
    {tok_divide, "AA"},
    {tok_remainder, "II"},
    {tok_excl_or, "II"},
    {tok_ampersand, "II"},
    {tok_or, "II"},
    {tok_shift_left, "II"},
    {tok_shift_right, "II"},
    {tok_compl, "", "I"},
    {tok_not, "", "B"},
    {tok_lt, kRelational},
    {tok_gt, kRelational},
    {tok_le, kRelational},
    {tok_ge, kRelational},
    {tok_eq, kEquality},
    {tok_ne, kEquality},
    {tok_and_and, "BB"},
    {tok_or_or, "BB"},
    {tok_plus_assign, "LaA;OD"},
    {tok_minus_assign, "LaA;OD"},
    {tok_times_assign, "LaA"},
    {tok_divide_assign, "LaA"},
    {tok_remainder_assign, "LiI"},
    {tok_excl_or_assign, "LiI"},
    {tok_and_assign, "LiI"},
    {tok_or_assign, "LiI"},
    {tok_shift_left_assign, "LiI"},
    {tok_shift_right_assign, "LiI"},
    {tok_plus_plus, "Lai;Oi", "La;O"},
    {tok_minus_minus, "Lai;Oi", "La;O"},
    {tok_arrow_star, "OM"},
    {tok_lbracket, "OD;DO"},
    {tok_quest_mark, "AA;=PP;=MM"},
    {tok_minimum, "AA;=PP;=EE"},
    {tok_maximum, "AA;=PP;=EE"},
};

bool is_class(const an_operand& operand) { return is_class_struct_union_type(operand.type); }

// Arrays and functions have become pointers.
a_type* type_as_value(const an_operand& operand) {
  if (is_array_type(operand.type)) return type_after_array_to_pointer_transformation(operand.type);
  return operand.state == os_function ? make_pointer_type(operand.type) : rvalue_type(operand.type);
}

// How well a type that isn't a class suits its letter.
a_match_level level_for(char letter, a_type* type) {
  if (letter == 'B') return is_bool_type(type) ? ml_exact : ml_std_conversion;
  if (!is_integral_type(type)) return ml_exact;
  a_type* promoted = type_after_integral_promotion(type);
  if (letter == 'D') {
    const a_type* difference = integer_type(targ_ptrdiff_t_int_kind);
    return f_identical_types(type, difference)       ? ml_exact
           : f_identical_types(promoted, difference) ? ml_promotion
                                                     : ml_std_conversion;
  }
  const bool may_promote = letter == 'A' || letter == 'I';
  return may_promote && (is_enum_type(type) || !f_identical_types(type, promoted)) ? ml_promotion : ml_exact;
}

// Of a class object the type of the other operand is wanted. If it doesn't suit the letter, or the functions
// lead to it equally well, any type will do.
a_conversion convert_class_object(char letter, const an_operand& object, const an_operand* other,
                                  bool is_lvalue) {
  if (letter == 'B') return find_user_conversion(object, bool_type(), a_conversion_context::direct);
  if (letter == 'D')
    return find_user_conversion(object, integer_type(targ_ptrdiff_t_int_kind), a_conversion_context::copy);
  const a_type_test test = category(letter).has;
  a_conversion to_other;
  if (other && !is_class(*other) && test(type_as_value(*other)))
    to_other = find_conversion_to_builtin_type(object, {type_as_value(*other), test, is_lvalue});
  if (to_other.level != ml_none && !to_other.is_ambiguous) return to_other;
  const a_conversion to_any = find_conversion_to_builtin_type(object, {nullptr, test, is_lvalue});
  return to_any.level != ml_none ? to_any : to_other;
}

a_conversion suit(char letter, const an_operand& operand, const an_operand* other, bool is_lvalue) {
  if (is_class(operand)) return convert_class_object(letter, operand, other, is_lvalue);
  a_conversion conversion;
  a_type* type = type_as_value(operand);
  if (!category(letter).has(type)) return conversion;
  conversion.level = level_for(letter, type);
  conversion.standard.boolean_conversion = letter == 'B' && !is_arithmetic_type(type);
  return conversion;
}

void add_form(a_candidate_list& candidates, const char* form, const an_arg_operand_list& operands,
              bool needs_lvalue, bool index_is_converted) {
  a_candidate_function candidate;
  candidate.builtin_form = form;
  for (size_t i = 0; i < operands.size(); ++i) {
    const an_operand* other = operands.size() == 2 ? &operands[1 - i] : nullptr;
    candidate.conversions.push_back(suit(form[i], operands[i], other, needs_lvalue && i == 0));
    a_match_level& level = candidate.conversions.back().level;
    if (level == ml_none) return;
    if (form[i] == 'D' && index_is_converted && !is_class(operands[i])) level = ml_std_conversion;
  }
  candidates.push_back(std::move(candidate));
}

// The type that pointers to both can lead to, with the qualifiers of both; or null.
a_type* composite_pointee(a_type* a, a_type* b) {
  const bool is_related = f_types_are_compatible(a, b, TCF_IGNORE_QUALIFIERS);
  const bool has_void = (is_void_type(a) || is_void_type(b)) && address_space_of(a) == address_space_of(b) &&
                        !is_function_type(a) && !is_function_type(b);
  if (!is_related && !has_void) return nullptr;
  return type_plus_qualifiers_from_second_type(is_void_type(b) ? b : a, is_void_type(b) ? a : b);
}

// Also the pointer that holds either of two.
void offer(std::vector<a_type*>& types, a_type* type) {
  const auto is_known = [&](a_type* known) {
    return std::any_of(types.begin(), types.end(),
                       [=](a_type* each) { return f_identical_types(each, known); });
  };
  const size_t count = types.size();
  for (size_t i = 0; is_pointer_type(type) && i < count; ++i) {
    a_type* pointee = composite_pointee(type_pointed_to(types[i]), type_pointed_to(type));
    if (!pointee) continue;
    a_type* composite = make_pointer_type(pointee);
    if (!is_known(composite)) types.push_back(composite);
  }
  if (!is_known(type)) types.push_back(type);
}

std::vector<a_type*> types_offered(const char* form, const an_arg_operand_list& operands) {
  std::vector<a_type*> types;
  for (size_t i = 0; i < operands.size(); ++i) {
    const auto offer_if_suitable = [&](a_type* type) {
      if (category(form[i]).has(type)) offer(types, type);
    };
    if (!is_class(operands[i])) offer_if_suitable(type_as_value(operands[i]));
    for (const a_conversion_function* function : conversion_functions_of(operands[i].type))
      offer_if_suitable(
          rvalue_type(is_reference_type(function->type) ? type_pointed_to(function->type) : function->type));
  }
  return types;
}

void add_form_for_common_type(a_candidate_list& candidates, const char* form,
                              const an_arg_operand_list& operands) {
  for (a_type* type : types_offered(form, operands)) {
    a_candidate_function candidate;
    candidate.builtin_form = form;
    for (const an_operand& operand : operands) {
      a_conversion conversion = find_conversion(operand, type, a_conversion_context::copy);
      if (conversion.level == ml_none) break;
      if (!is_class(operand) && !f_identical_types(type_as_value(operand), type))
        conversion.level = ml_std_conversion;
      candidate.conversions.push_back(conversion);
    }
    if (candidate.conversions.size() == operands.size()) candidates.push_back(std::move(candidate));
  }
}

}  // namespace

void add_builtin_operators(a_candidate_list& candidates, a_token_kind op,
                           const an_arg_operand_list& operands) {
  const auto row = std::find_if(std::begin(kOperators), std::end(kOperators),
                                [=](const an_operator_row& each) { return each.token == op; });
  if (row == std::end(kOperators)) return;
  const char* forms = operands.size() == 1 ? row->unary : row->binary;
  const bool needs_lvalue = *forms == 'L';
  if (needs_lvalue && !is_class(operands[0]) && !operands[0].is_lvalue()) return;
  forms += needs_lvalue;
  for (; *forms; forms += forms[operands.size()] == ';' ? operands.size() + 1 : operands.size()) {
    if (*forms == '=')
      add_form_for_common_type(candidates, ++forms, operands);
    else
      add_form(candidates, forms, operands, needs_lvalue,
               op == tok_lbracket && settings.special_subscript_cost);
  }
}

void convert_for_builtin_operator(an_arg_operand_list& operands, const a_candidate_function& chosen) {
  for (size_t i = 0; i < operands.size(); ++i) {
    if (is_class(operands[i])) apply_conversion(operands[i], chosen.conversions[i]);
    if (!operands[i].is_error()) continue;
    for (an_operand& other : operands) conv_to_error_operand(other);  // one message is enough
    return;
  }
}

std::string form_builtin_operator(std::string_view op, const char* form) {
  const std::string first = category(form[0]).name;
  if (form[1] == '\0' || form[1] == ';') return std::string(op) + ' ' + first;
  const std::string second = category(form[1]).name;
  if (op == "[]") return first + '[' + second + ']';
  return op == "?" ? "expression ? " + first + " : " + second : first + ' ' + std::string(op) + ' ' + second;
}

}  // namespace fe
