// The parts of an object that are bases, each with its place in the whole. A virtual base is one part,
// however many classes are derived from it.
#pragma once

#include <vector>

#include "frontend/symbols/symbol.h"

namespace fe {

struct a_class_part {
  const a_type* type;
  a_targ_ptrdiff_t offset = 0;         // in the complete object
  int outer = -1;                      // the part that has this one as a direct base; of the whole -1
  const a_base_class* base = nullptr;  // how
  std::vector<int> bases;              // as the class lists them
};

class a_class_parts {
 public:
  // Of a complete object.
  explicit a_class_parts(const a_type* type);
  // Of one of its parts, whose virtual bases lie where the whole object has them.
  a_class_parts(const a_class_parts& whole, int part);

  const std::vector<a_class_part>& parts() const { return parts_; }
  const a_type* complete_type() const { return complete_type_; }

  // What a call of a part's virtual function calls.
  struct an_overrider {
    int part = -1;
    a_symbol* function = nullptr;
    bool is_ambiguous = false;
  };
  an_overrider final_overrider(int part, a_symbol* function) const;

  // Whether the second is a base of the first, or the same.
  bool contains(int whole, int part) const;

 private:
  int add(const a_type* type, a_targ_ptrdiff_t offset, int outer, const a_base_class* base);
  a_targ_ptrdiff_t offset_of_virtual_base(const a_type* type) const;
  an_overrider overrider_seen_from(int from, int part, a_symbol* function) const;

  const a_type* const complete_type_;
  std::vector<a_class_part> parts_;
};

// The base's part of an object: a field, or for a virtual base what the pointer to it leads to.
an_expr_node* base_in_object(an_expr_node* object, const a_base_class* base);

}  // namespace fe
