#include "frontend/expr/old_fields.h"

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/operators.h"
#include "frontend/expr/ref_entries.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/scanner.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

struct a_found_field {
  a_type* type = nullptr;  // of the struct
  a_symbol* symbol = nullptr;
};

a_symbol* find_own_field(const a_type* type) {
  const bool has_fields = is_class_struct_union_type(type) && !is_incomplete_type(type);
  return has_fields ? find_in_member_table(f_skip_typerefs(type)->assoc_scope, locator_for_curr_id.header)
                    : nullptr;
}

a_targ_size_t offset_in_struct(const a_symbol* field) {
  a_targ_size_t offset = 0;
  for (; field && field->kind == sk_field; field = field->anonymous_parent) offset += field->field->offset;
  return offset;
}

bool are_alike(const a_symbol* a, const a_symbol* b) {
  return offset_in_struct(a) == offset_in_struct(b) &&
         a->field->offset_bit_remainder == b->field->offset_bit_remainder &&
         f_identical_types(a->field->type, b->field->type);
}

// Null after an error.
a_found_field find_field_of_any_struct() {
  a_found_field found;
  for (int depth = depth_scope_stack; depth >= 0; --depth) {
    const a_scope* scope = scope_stack[depth].il_scope;
    for (a_type* type = scope ? scope->types : nullptr; type; type = type->next) {
      a_symbol* field = find_own_field(type);
      if (!field) continue;
      if (found.symbol && !are_alike(field, found.symbol)) {
        pos_diagnostic(ec_pcc_field_ambiguity, pos_curr_token, found.symbol, field);
        return {};
      }
      if (!found.symbol) found = {type, field};
    }
  }
  if (!found.symbol) pos_diagnostic(ec_not_a_field_name, pos_curr_token, locator_for_curr_id.header->text());
  return found;
}

}  // namespace

std::optional<an_operand> select_field_of_any_struct(an_operand& object, bool through_pointer) {
  const bool is_old = settings.C_dialect == C_dialect_pcc;
  if ((!is_old && !settings.SVR4_C_mode) || is_cplusplus() || object.is_error()) return std::nullopt;
  if (through_pointer) do_operand_transformations(object);
  const bool is_place = through_pointer
                            ? is_pointer_type(object.type) || (is_old && is_integral_type(object.type))
                            : object.is_lvalue();
  const a_type* type =
      is_pointer_type(object.type) && through_pointer ? type_pointed_to(object.type) : object.type;
  if (!is_place || find_own_field(type)) return std::nullopt;

  const a_found_field found = find_field_of_any_struct();
  if (!found.symbol) {
    conv_to_error_operand(object);
    return object;
  }
  pos_diagnostic(through_pointer ? ec_old_fashioned_ptr_field_selection : ec_old_fashioned_field_selection,
                 pos_curr_token);
  if (!through_pointer) take_address_of_lvalue(object, pos_curr_token);
  const a_type_qualifier_set qualifiers =
      is_pointer_type(object.type) ? f_get_type_qualifiers(type_pointed_to(object.type)) : TQ_NONE;
  cast_operand(make_pointer_type(f_make_qualified_type(found.type, qualifiers)), object, false);
  ref_entry(found.symbol, pos_curr_token);
  return object.is_error() ? object : select_field(object, found.symbol, /*through_pointer=*/true);
}

}  // namespace fe
