// Lays out structs and unions, as the host's compiler would for the same OpenCL types.
#include "frontend/types/layout.h"

#include <algorithm>

#include "frontend/decl/attributes.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/il_text/il_text.h"
#include "frontend/types/empty_bases.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

uint64_t round_up(uint64_t value, uint64_t multiple) { return (value + multiple - 1) / multiple * multiple; }

bool is_packed_in(const a_field& field, const a_type* parent) {
  return field.is_packed || (parent && parent->is_packed);
}

an_alignment limited_by_pack(an_alignment alignment, const a_type* parent, const a_field& field) {
  const bool is_limited = parent && parent->max_member_alignment &&
                          (!field.is_base_subobject || settings.packing_applies_to_base_classes);
  return is_limited ? std::min(alignment, parent->max_member_alignment) : alignment;
}

// A class that is more than plain data keeps its alignment, unless the field itself is packed.
bool resists_packing(const a_field& field) {
  const a_type* type = f_skip_typerefs(skip_array_types(field.type));
  return settings.gpp_mode && settings.gnu_version >= 30400 && !field.is_packed && !field.is_base_subobject &&
         is_class_struct_union_type(type) && !type->is_packed && !type->class_type_supplement->is_pod;
}

// GNU's compilers 3.3 looked at the outermost typedef alone.
an_alignment field_alignment_for(const a_type* type) {
  const bool is_gnu_3_3 = is_gnu() && settings.gnu_version >= 30300 && settings.gnu_version <= 30399;
  if (!is_gnu_3_3 || type->kind != tk_typeref || type->alignment_set_explicitly)
    return alignment_of_type(type);
  return alignment_of_type(f_skip_typerefs(type));
}

an_alignment alignment_in(const a_field& field, const a_type* parent) {
  if (field.alignment) return field.alignment;
  const an_alignment natural = field_alignment_for(field.type);
  const an_alignment packed = is_packed_in(field, parent) ? 1 : limited_by_pack(natural, parent, field);
  return packed < natural && resists_packing(field) ? natural : packed;
}

// Places the fields of one struct or union. Positions are counted in bits.
class a_class_layout {
 public:
  explicit a_class_layout(a_type& type) : type_(type) {}

  // In C++ the bases are the first fields.
  void place_bases() {
    for (a_field* base : each(type_.field_list)) {
      if (!base->is_base_subobject || base->is_virtual_base) continue;
      const a_type* type = f_skip_typerefs(base->type);
      if (!type->is_empty_class) {
        place(*base);
        continue;
      }
      base->offset = empty_bases_.place(base, &type_, end_ / targ_char_bit);
      least_size_ = std::max(least_size_, base->offset + type->size);
    }
  }

  void place(a_field& field) {
    if (is_error_type(field.type)) return;
    check_requested_alignment(field);
    const uint64_t free = type_.kind == tk_union ? 0 : end_;
    const uint64_t start = field.is_bit_field ? start_of_bit_field(field, free) : start_of_field(field, free);
    const uint64_t bits = field.is_bit_field ? field.bit_size : size_of_field(field) * targ_char_bit;
    if (!extend_to(start + bits)) return;
    field.offset = start / targ_char_bit;
    field.offset_bit_remainder = start % targ_char_bit;
  }

  // They lie behind what the class is as a base.
  void place_virtual_bases() {
    a_class_type_supplement& info = *type_.class_type_supplement;
    info.size_without_virtual_base_classes = round_up(end_, targ_char_bit) / targ_char_bit;
    info.alignment_without_virtual_base_classes = alignment_;
    for (const a_base_class* base : each(info.virtual_base_classes)) place(*base->field);
  }

  void finish() {
    apply_requested_alignment();
    type_.alignment = alignment_;
    if (is_cplusplus() && !has_only_empty_arrays()) least_size_ = std::max<a_targ_size_t>(least_size_, 1);
    extend_to(least_size_ * targ_char_bit);
    extend_to(round_up(end_, uint64_t{alignment_} * targ_char_bit));
    type_.size = end_ / targ_char_bit;
  }

 private:
  static a_targ_size_t size_of_field(const a_field& field) {
    const a_type* type = f_skip_typerefs(field.type);
    return field.is_base_subobject && type->class_type_supplement->virtual_base_classes
               ? type->class_type_supplement->size_without_virtual_base_classes
               : type->size;
  }

  // Only a packed field may be aligned to less than its type in GNU's languages.
  void check_requested_alignment(a_field& field) const {
    const an_alignment natural = alignment_of_type(field.type);
    if (field.alignment == 0) {
      const bool is_packed = is_packed_in(field, &type_) || limited_by_pack(natural, &type_, field) < natural;
      if (is_packed && natural > 1 && resists_packing(field))
        pos_diagnostic(ec_no_packing_of_non_POD_field, field.source_corresp.decl_position, field.type);
      return;
    }
    const an_alignment least = resists_packing(field) ? natural : limited_by_pack(natural, &type_, field);
    if (!is_gnu() || field.alignment >= least || is_packed_in(field, &type_)) return;
    pos_diagnostic(ec_alignment_reduction_ignored, field.source_corresp.decl_position);
    field.alignment = least;
  }

  uint64_t start_of_field(const a_field& field, uint64_t free) {
    const an_alignment alignment = alignment_in(field, &type_);
    alignment_ = std::max(alignment_, alignment);
    const uint64_t step = uint64_t{alignment} * targ_char_bit;
    uint64_t start = round_up(free, step);
    while (least_size_ && empty_bases_.clashes(field.type, start / targ_char_bit)) start += step;
    return start;
  }

  // Such a type has no size, in C++ too.
  bool has_only_empty_arrays() const {
    if (!type_.field_list) return false;
    for (const a_field* field : each(type_.field_list))
      if (field->is_base_subobject || size_of_type(field->type) != 0) return false;
    return true;
  }

  // A bit field lies within an aligned container of its declared type, unless the attribute alone packs it.
  uint64_t start_of_bit_field(const a_field& field, uint64_t free) {
    if (field.bit_size == 0) return round_up(free, targ_char_bit);
    const bool is_under_pragma = current_max_alignment_for_class_members() != 0;
    if (is_packed_in(field, &type_) && !field.alignment && !is_under_pragma) return free;

    const an_alignment alignment = limited_by_pack(alignment_in(field, &type_), &type_, field);
    if (field.source_corresp.name) alignment_ = std::max(alignment_, alignment);
    const uint64_t boundary = uint64_t{alignment} * targ_char_bit;
    const bool fits = free % boundary + field.bit_size <= size_of_type(field.type) * targ_char_bit;
    return fits && !field.alignment ? free : round_up(free, boundary);
  }

  bool extend_to(uint64_t end) {
    if (end <= targ_size_t_max * targ_char_bit) {
      end_ = std::max(end_, end);
      return true;
    }
    if (!too_large_) diagnostic(is_cplusplus() ? ec_class_too_large : ec_struct_too_large);
    too_large_ = true;
    return false;
  }

  // In GNU's languages, a packed struct keeps what a member asks for.
  void apply_requested_alignment() {
    if (!type_.alignment_set_explicitly) return;
    if (type_.alignment >= alignment_ || settings.microsoft_mode || (type_.is_packed && !is_gnu()))
      alignment_ = type_.alignment;
    else if (!type_.is_packed)
      pos_diagnostic(is_gnu() ? ec_alignment_reduction_ignored : ec_invalid_alignment_reducing_attr,
                     type_.source_corresp.decl_position);
  }

  a_type& type_;
  an_empty_base_layout empty_bases_;
  a_targ_size_t least_size_ = 0;  // so that the empty bases lie within the class
  uint64_t end_ = 0;
  an_alignment alignment_ = 1;
  bool too_large_ = false;
};

// But for bases that have none either.
bool has_no_data(const a_type* type) {
  for (const a_field* field : each(type->field_list))
    if (!field->is_base_subobject || !f_skip_typerefs(field->type)->is_empty_class) return false;
  return true;
}

}  // namespace

an_alignment alignment_of_field(const a_field* field) {
  const a_scope* scope = field->source_corresp.parent_scope;
  return alignment_in(*field, scope ? scope->assoc_type : nullptr);
}

void do_class_layout(a_type* type) {
  db_trace("dump_layout", [&] { return "Computing layout for " + form_type(type) + '\n'; });
  a_class_layout layout(*type);
  layout.place_bases();
  for (a_field* field : each(type->field_list))
    if (!field->is_base_subobject) layout.place(*field);
  if (is_cplusplus() && type->class_type_supplement->virtual_base_classes) layout.place_virtual_bases();
  layout.finish();
  type->is_empty_class = is_cplusplus() ? has_no_data(type) : type->size == 0;
  type->incomplete = false;
  if (type->is_transparent)
    type->is_transparent = check_transparent_union(type, type->source_corresp.decl_position);
}

}  // namespace fe
