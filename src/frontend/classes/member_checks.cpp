// Checks data members whose type isn't all that counts.
#include "frontend/classes/member_checks.h"

#include <algorithm>
#include <string>
#include <utility>

#include "frontend/classes/special_members.h"
#include "frontend/decl/parse_state.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/expr/expr.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/integers.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

constexpr int widest_padding = 1 << 16;

int bits_for(a_wide_integer value) {
  int bits = 0;
  for (; value != 0; value /= 2) ++bits;
  return bits;
}

// Tells whether the field is signed. It warns if an enumerator has more bits than the field.
bool check_enum_bit_field_width(const a_type* type, a_wide_integer width, a_source_position position) {
  a_wide_integer least = 0, greatest = 0;
  for (const a_constant* constant : each(type->enum_info.constant_list)) {
    if (constant->kind != ck_integer) continue;
    least = std::min(least, value_of_integer_constant(*constant));
    greatest = std::max(greatest, value_of_integer_constant(*constant));
  }
  const bool is_signed = least < 0;
  const int needed = std::max(is_signed ? bits_for(-(least + 1)) + 1 : 0, bits_for(greatest) + is_signed);
  if (width < needed) pos_diagnostic(ec_enum_bit_field_too_small, position);
  return is_signed;
}

bool is_signed_bit_field(const a_type* type, a_wide_integer width, a_source_position position) {
  const a_type* bare = f_skip_typerefs(type);
  if (bare->enum_type) return check_enum_bit_field_width(bare, width, position);
  if (bare->explicitly_signed || bare->int_kind == ik_signed_char) return true;
  return is_signed_integral_type(bare) && !bare->bool_type && !is_cfront() &&
         !targ_plain_int_bit_field_is_unsigned && width != 1;
}

// C++ takes more bits than the type has: those above it hold no value.
void pad_bit_field(a_field* field, a_wide_integer excess) {
  const int size = int(size_of_type(field->type)) * targ_char_bit;
  for (a_field** link = &field->next; excess > 0; excess -= size, link = &(*link)->next) {
    a_field* padding = new_il(*field);
    padding->source_corresp.name = nullptr;
    padding->bit_size = uint8_t(std::min<a_wide_integer>(excess, size));
    padding->next = nullptr;
    *link = padding;
  }
}

bool is_type(const a_symbol* member) { return member->is_tag() || member->kind == sk_type; }

void check_anonymous_union_symbols() {
  bool has_hidden = false, has_function = false;
  const bool is_lenient = settings.microsoft_mode || is_cfront();
  for (const a_symbol* member = innermost_scope().symbols; member; member = member->next_in_scope) {
    if (member->is_injected_class_name) continue;
    if (member->access != an_access::as_public && !std::exchange(has_hidden, true))
      pos_diagnostic(ec_anon_union_member_access, member->position);
    if (member->is_function() && !std::exchange(has_function, true))
      pos_diagnostic(ec_anon_union_member_function, member->position);
    if (member->kind == sk_class_template)
      pos_diagnostic(ec_anon_union_class_member_template, member->position);
    const bool may_be_unnamed = settings.allow_anon_types_in_anon_unions || is_gnu();
    if (is_type(member) && !is_lenient && !(is_unnamed_symbol(member) && may_be_unnamed))
      pos_diagnostic(ec_type_decl_in_anon_union, member->position);
  }
}

}  // namespace

void apply_bit_field_size(a_field* field, bool is_named) {
  get_token();
  const a_source_position position = pos_curr_token;
  const a_constant constant = scan_integral_constant_expression();
  if (constant.kind != ck_integer || is_error_type(field->type)) return;
  if (!is_integral_type(field->type)) return pos_diagnostic(ec_bad_bit_field_type, position);
  const a_type* bare = f_skip_typerefs(field->type);
  const bool is_standard = bare->int_kind == ik_int || bare->int_kind == ik_unsigned_int || bare->bool_type;
  if (!is_cplusplus() && (!is_standard || bare->enum_type))
    pos_diagnostic(ec_nonstd_bit_field_type, position);

  const a_wide_integer most = a_wide_integer(size_of_type(field->type)) * targ_char_bit;
  a_wide_integer width = value_of_integer_constant(constant);
  const bool may_exceed = is_cplusplus() || (settings.gcc_mode && settings.gnu_version < 30400);
  if (width < 0 || width > widest_padding || (width > most && !may_exceed))
    return pos_diagnostic(ec_bad_bit_field_size, position);
  if (width == 0 && is_named)
    return pos_diagnostic(is_cfront() ? es_warning : es_error, ec_zero_length_bit_field_must_be_unnamed,
                          position);
  if (is_opencl()) return pos_diagnostic(ec_opencl_sema_bitfield, position);
  const a_wide_integer excess = std::max<a_wide_integer>(0, width - most);
  if (excess > 0) {
    pos_diagnostic(ec_extra_bits_ignored, position, std::to_string(uint64_t(most)));
    if (!is_cplusplus()) return;
    width = most;
  }
  field->is_bit_field = true;
  field->bit_size = uint8_t(width);
  field->bit_field_is_signed = is_signed_bit_field(field->type, width, position);
  if (is_named && field->bit_field_is_signed && width == 1 && !bare->enum_type)
    pos_diagnostic(ec_signed_one_bit_field, position);
  pad_bit_field(field, excess);
}

bool is_valid_union_field(const a_type* type, bool is_of_anonymous_struct, a_source_position position) {
  const a_type* bare = f_skip_typerefs(skip_array_types(type));
  if (!is_class_struct_union_type(bare) || !bare->class_type_supplement ||
      bare->class_type_supplement->is_dependent)
    return true;
  const bool has_constructors =
      bare->class_type_supplement->constructors || !has_trivial_default_constructor(bare);
  const bool is_destroyed = !has_trivial_destructor(bare), is_assigned = !has_trivial_assignment(bare);
  if (!has_constructors && !is_destroyed && !is_assigned) return true;
  if (is_of_anonymous_struct) {
    pos_diagnostic(ec_bad_nonstd_anonymous_union_field, position, bare);
    return true;
  }
  const bool is_allowed = settings.cfront_2_1_mode && !has_constructors && !is_destroyed;
  pos_diagnostic(is_allowed ? es_warning : es_error, ec_bad_union_field, position, bare);
  return is_allowed;
}

void share_anonymous_symbols() {
  if (is_union_type(innermost_scope().type)) check_anonymous_union_symbols();
  for (const a_symbol* member = innermost_scope().symbols; member; member = member->next_in_scope) {
    const bool is_name = !is_unnamed_symbol(member) && !member->is_injected_class_name;
    if (is_name && (is_type(member) || member->kind == sk_constant))
      enter_copy_of_symbol(member, depth_scope_stack - 1, true);
  }
}

}  // namespace fe
