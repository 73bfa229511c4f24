// Lays out structs and unions, as the host's compiler would for the same OpenCL types.
#include "frontend/types/layout.h"

#include <algorithm>

#include "frontend/decl/attributes.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

uint64_t round_up(uint64_t value, uint64_t multiple) { return (value + multiple - 1) / multiple * multiple; }

bool is_packed_in(const a_field& field, const a_type* parent) {
  return field.is_packed || (parent && parent->is_packed);
}

an_alignment limited_by_pack(an_alignment alignment, const a_type* parent) {
  return parent && parent->max_member_alignment ? std::min(alignment, parent->max_member_alignment)
                                                : alignment;
}

an_alignment alignment_in(const a_field& field, const a_type* parent) {
  if (field.alignment) return field.alignment;
  return is_packed_in(field, parent) ? 1 : limited_by_pack(alignment_of_type(field.type), parent);
}

// Places the fields of one struct or union. Positions are counted in bits.
class a_class_layout {
 public:
  explicit a_class_layout(a_type& type) : type_(type) {}

  void place(a_field& field) {
    if (is_error_type(field.type)) return;
    check_requested_alignment(field);
    const uint64_t free = type_.kind == tk_union ? 0 : end_;
    const uint64_t start = field.is_bit_field ? start_of_bit_field(field, free) : start_of_field(field, free);
    const uint64_t bits = field.is_bit_field ? field.bit_size : size_of_type(field.type) * targ_char_bit;
    if (!extend_to(start + bits)) return;
    field.offset = start / targ_char_bit;
    field.offset_bit_remainder = start % targ_char_bit;
  }

  void finish() {
    apply_requested_alignment();
    type_.alignment = alignment_;
    extend_to(round_up(end_, uint64_t{alignment_} * targ_char_bit));
    type_.size = end_ / targ_char_bit;
  }

 private:
  // Only a packed field may be aligned to less than its type.
  void check_requested_alignment(a_field& field) const {
    const an_alignment natural = alignment_of_type(field.type);
    if (field.alignment == 0 || field.alignment >= natural || is_packed_in(field, &type_)) return;
    pos_diagnostic(ec_alignment_reduction_ignored, field.source_corresp.decl_position);
    field.alignment = natural;
  }

  uint64_t start_of_field(const a_field& field, uint64_t free) {
    const an_alignment alignment = alignment_in(field, &type_);
    alignment_ = std::max(alignment_, alignment);
    return round_up(free, uint64_t{alignment} * targ_char_bit);
  }

  // A bit field lies within an aligned container of its declared type, unless the attribute alone packs it.
  uint64_t start_of_bit_field(const a_field& field, uint64_t free) {
    if (field.bit_size == 0) return round_up(free, targ_char_bit);
    const bool is_under_pragma = current_max_alignment_for_class_members() != 0;
    if (is_packed_in(field, &type_) && !field.alignment && !is_under_pragma) return free;

    const an_alignment alignment = limited_by_pack(alignment_in(field, &type_), &type_);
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
    if (!too_large_) diagnostic(ec_struct_too_large);
    too_large_ = true;
    return false;
  }

  void apply_requested_alignment() {
    if (!type_.alignment_set_explicitly) return;
    if (type_.alignment >= alignment_ || type_.is_packed)
      alignment_ = type_.alignment;
    else
      pos_diagnostic(ec_alignment_reduction_ignored, type_.source_corresp.decl_position);
  }

  a_type& type_;
  uint64_t end_ = 0;
  an_alignment alignment_ = 1;
  bool too_large_ = false;
};

}  // namespace

an_alignment alignment_of_field(const a_field* field) {
  const a_scope* scope = field->source_corresp.parent_scope;
  return alignment_in(*field, scope ? scope->assoc_type : nullptr);
}

void do_class_layout(a_type* type) {
  a_class_layout layout(*type);
  for (a_field* field : each(type->field_list)) layout.place(*field);
  layout.finish();
  type->is_empty_class = type->size == 0;
  type->incomplete = false;
  if (type->is_transparent)
    type->is_transparent = check_transparent_union(type, type->source_corresp.decl_position);
}

}  // namespace fe
