// Walks the bases of a class, the virtual ones once.
#include "frontend/classes/class_parts.h"

#include <algorithm>

#include "frontend/classes/virtual_functions.h"
#include "frontend/host/memory.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/types/predicates.h"

namespace fe {

a_class_parts::a_class_parts(const a_type* type) : complete_type_(f_skip_typerefs(type)) {
  add(complete_type_, 0, -1, nullptr);
}

a_class_parts::a_class_parts(const a_class_parts& whole, int part) : complete_type_(whole.complete_type_) {
  add(whole.parts_[part].type, whole.parts_[part].offset, -1, nullptr);
}

a_targ_ptrdiff_t a_class_parts::offset_of_virtual_base(const a_type* type) const {
  for (const a_base_class* base : each(complete_type_->class_type_supplement->virtual_base_classes))
    if (base->type == type) return base->field->offset;
  return 0;
}

int a_class_parts::add(const a_type* type, a_targ_ptrdiff_t offset, int outer, const a_base_class* base) {
  check_stack();
  const int index = int(parts_.size());
  parts_.push_back({type, offset, outer, base, {}});
  for (const a_base_class* direct : each(type->class_type_supplement->base_classes)) {
    const auto is_same_virtual_base = [=](const a_class_part& part) {
      return part.base && part.base->is_virtual && part.type == direct->type;
    };
    const auto known =
        direct->is_virtual ? std::find_if(parts_.begin(), parts_.end(), is_same_virtual_base) : parts_.end();
    const int part = known != parts_.end() ? int(known - parts_.begin())
                     : direct->is_virtual
                         ? add(direct->type, offset_of_virtual_base(direct->type), index, direct)
                         : add(direct->type, offset + a_targ_ptrdiff_t(direct->field->offset), index, direct);
    parts_[index].bases.push_back(part);
  }
  return index;
}

bool a_class_parts::contains(int whole, int part) const {
  if (whole == part) return true;
  const std::vector<int>& bases = parts_[whole].bases;
  return std::any_of(bases.begin(), bases.end(), [=](int base) { return contains(base, part); });
}

a_class_parts::an_overrider a_class_parts::overrider_seen_from(int from, int part, a_symbol* function) const {
  if (from == part) return {part, function};
  if (!contains(from, part)) return {};
  const auto is_seen_through = [&](const a_type* base) {
    for (int other = 0; other < int(parts_.size()); ++other)
      if (parts_[other].type == base && contains(from, other) && contains(other, part)) return true;
    return false;
  };
  if (a_symbol* own = own_override(parts_[from].type, function, is_seen_through)) return {from, own};
  an_overrider best;
  for (const int base : parts_[from].bases) {
    const an_overrider other = overrider_seen_from(base, part, function);
    if (other.part < 0 || other.part == best.part) continue;
    if (best.part < 0 || contains(other.part, best.part))
      best = other;
    else if (!contains(best.part, other.part))
      best.is_ambiguous = true;
  }
  return best;
}

a_class_parts::an_overrider a_class_parts::final_overrider(int part, a_symbol* function) const {
  return overrider_seen_from(0, part, function);
}

an_expr_node* base_in_object(an_expr_node* object, const a_base_class* base) {
  const a_type_qualifier_set qualifiers = f_get_type_qualifiers(object->type);
  an_expr_node* field = field_lvalue_selection_expr(object, base->field);
  if (!base->is_virtual || base->field->is_base_subobject) return field;
  field->is_lvalue = false;
  field->type = rvalue_type(field->type);
  a_type* pointer = make_pointer_type(f_make_qualified_type(base->type, qualifiers));
  return add_indirection_to_node(add_cast(field, pointer));
}

}  // namespace fe
