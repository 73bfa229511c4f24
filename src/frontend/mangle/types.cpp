// The codes of types and of values. A vector, for instance, is "a4_f", and a pointer to a global one
// "Paga4_f".
#include <algorithm>

#include "frontend/classes/object_spaces.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/constants.h"
#include "frontend/mangle/name_encoder.h"
#include "frontend/templates/template.h"
#include "frontend/types/compare.h"
#include "frontend/types/floats.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

constexpr std::string_view integer_codes[] = {"c", "Sc", "Uc", "s", "Us", "i", "Ui", "l", "Ul", "L", "UL"};
constexpr std::string_view character_codes[] = {"c", "w", "g", "k"};
constexpr std::string_view float_codes[] = {"h", "f", "d", "r"};

}  // namespace

void a_name_encoder::add_qualifiers(a_type_qualifier_set qualifiers) {
  constexpr std::string_view address_space_codes[] = {"ap", "ag", "ac", "al", "ap", "", "", ""};
  if (qualifiers == TQ_NONE) return;
  if (qualifiers & TQ_CONST) add("C");
  if (qualifiers & TQ_VOLATILE) add("V");
  add(address_space_codes[address_space_in(qualifiers)]);
}

void a_name_encoder::add_type(const a_type* type) {
  check_stack();
  a_type_qualifier_set qualifiers = TQ_NONE;
  for (; type->kind == tk_typeref; type = type->typeref_type) qualifiers |= type->qualifiers;
  if (type->kind == tk_routine && routine_type_info(type)->does_not_return) qualifiers |= TQ_VOLATILE;
  add_qualifiers(qualifiers);

  switch (type->kind) {
    case tk_void:
      return add("v");
    case tk_integer:
      if (type->enum_type) return add_type_name(type);
      if (type->character_kind) return add(character_codes[type->character_kind]);
      return add(type->bool_type ? "b" : integer_codes[type->int_kind]);
    case tk_float:
      return add(float_codes[type->float_kind]);
    case tk_complex:
    case tk_imaginary:
      add(type->kind == tk_complex ? "x" : "q");
      return add(float_codes[type->float_kind]);
    case tk_pointer:
      add(type->is_rvalue_reference ? "E" : type->is_reference ? "R" : "P");
      return add_type(type->type_pointed_to);
    case tk_ptr_to_member:
      add("M");
      add_type(type->class_of_which_a_member);
      if (const a_type* member = f_skip_typerefs(type->type_pointed_to);
          member->kind == tk_routine && member->object_type)
        add_qualifiers(f_get_type_qualifiers(member->object_type));
      return add_type(type->type_pointed_to);
    case tk_routine:
      add(type->routine_type_supplement->has_c_linkage ? "FK" : "F");
      add_parameters(type);
      add("_");
      return add_type(type->return_type);
    case tk_array:
      add("A" + std::to_string(type->number_of_elements) + "_");
      return add_type(type->element_type);
    case tk_vector:
      add("a" + std::to_string(type->number_of_elements) + "_");
      return add_type(type->element_type);
    case tk_struct:
    case tk_union:
      return add_type_name(type);
    case tk_nullptr:
      return add("n");
    default:
      return add("?");
  }
}

// A type that an earlier parameter has isn't repeated: "T1" is that of the first, and "N31" that of the first
// three times.
void a_name_encoder::add_parameters(const a_type* routine_type) {
  constexpr size_t most_in_run = 9;  // and the last parameter that can be referred to
  const a_routine_type_supplement* info = routine_type_info(routine_type);
  const a_type* earlier[most_in_run];
  size_t count = 0;
  for (const a_param_type* parameter = info->param_type_list; parameter; parameter = parameter->next) {
    const a_type** end = earlier + std::min(count, most_in_run);
    const a_type** same = std::find_if(
        earlier, end, [&](const a_type* type) { return f_identical_types(type, parameter->type); });
    if (count < most_in_run) earlier[count] = parameter->type;
    ++count;
    if (same == end) {
      add_type(parameter->type);
      continue;
    }
    size_t run = 1;
    for (; run < most_in_run && parameter->next && f_identical_types(*same, parameter->next->type); ++run) {
      parameter = parameter->next;
      if (count < most_in_run) earlier[count] = parameter->type;
      ++count;
    }
    add(run == 1 ? "T" : "N" + std::to_string(run));
    add(std::to_string(same - earlier + 1));
  }
  if (count == 0) add("v");
  if (info->has_ellipsis) add("e");
}

// Template arguments.

void a_name_encoder::add_template_arguments(const a_template_arg_list& arguments, std::string_view marker) {
  add(marker);
  add_with_length([&] {
    add("_");
    for (const a_template_arg& argument : arguments) add_template_argument(argument);
  });
}

void a_name_encoder::add_template_argument(const a_template_arg& argument) {
  check_stack();
  if (argument.is_pack) return add_template_arguments(argument.pack, "__pk__");
  switch (argument.kind) {
    case tpk_type:
      return add_type(argument.type);
    case tpk_nontype:
      add("X");
      return add_typed_constant(*argument.constant);
    case tpk_template:
      return add_with_length([&] {
        const std::string_view name = argument.templ->symbol->name();
        add_with_length([&] { add(name); });
        if (!argument.templ->scope || argument.templ->scope->kind == sck_file) return;
        add("__");
        add_scopes(argument.templ->scope);
      });
  }
}

// Values.

void a_name_encoder::add_typed_constant(const a_constant& constant) {
  if (constant.kind != ck_address) {
    add("C");
    add_type(constant.type);
  }
  add_constant(constant);
}

// "L_3_n12" is -12, and "L3n12" where templates and other functions share their names.
void a_name_encoder::add_counted(std::string digits) {
  std::replace(digits.begin(), digits.end(), '-', 'n');
  const std::string count = std::to_string(digits.size());
  if (settings.distinct_template_signatures)
    add("L_" + count + "_" + digits);
  else
    add("L" + count + (count.size() > 1 ? "_" : "") + digits);
}

void a_name_encoder::add_constant(const a_constant& constant) {
  switch (constant.kind) {
    case ck_integer:
      return add_counted(is_signed_integral_type(constant.type)
                             ? std::to_string(static_cast<int64_t>(constant.integer_value))
                             : std::to_string(constant.integer_value));
    case ck_float: {
      std::string digits = fp_to_string(f_skip_typerefs(constant.type)->float_kind, constant.float_value);
      const size_t exponent = std::min(digits.find_first_of("eE"), digits.size());
      size_t end = exponent;
      while (end >= 3 && digits[end - 1] == '0' && digits[end - 2] != '.') --end;
      digits.erase(end, exponent - end);
      std::replace(digits.begin(), digits.end(), '.', 'd');
      std::replace(digits.begin(), digits.end(), '+', 'p');
      return add_counted(digits);
    }
    case ck_address:
      return add_address(constant);
    case ck_ptr_to_member:
      return add_member_address(constant);
    default:
      return;
  }
}

void a_name_encoder::add_address(const a_constant& constant) {
  if (constant.address.kind == abk_constant) {
    add("C");
    return add_type(constant.address.constant->type);
  }
  const auto note_linkage = [&](const a_source_correspondence& entity) {
    is_known_to_unit_only_ |= entity.name_linkage == nlk_internal;
  };
  add_with_length([&] {
    if (constant.address.kind == abk_variable) {
      note_linkage(constant.address.variable->source_corresp);
      add_variable(constant.address.variable);
    } else if (constant.address.kind == abk_routine) {
      note_linkage(constant.address.routine->source_corresp);
      add_function_without_parameters(constant.address.routine);
    }
  });
}

void a_name_encoder::add_member_address(const a_constant& constant) {
  const a_member_address& member = *constant.member_address;
  const bool is_function = is_function_type(type_pointed_to(constant.type));
  if (!is_function) return add_counted(std::to_string(member_address_value(member)));
  std::string adjustment = std::to_string(member.offset);
  std::replace(adjustment.begin(), adjustment.end(), '-', 'n');
  add("LM" + adjustment + "_");
  const a_function_supplement* supplement = member.routine ? function_supplement(member.routine) : nullptr;
  const int number = !member.routine                        ? 0
                     : supplement && supplement->is_virtual ? supplement->virtual_number
                                                            : -1;
  add_counted(std::to_string(number));
  add("_");
  add_with_length([&] {
    if (member.routine) add_function_without_parameters(member.routine);
  });
}

}  // namespace fe
