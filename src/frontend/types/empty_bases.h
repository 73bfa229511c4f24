// Where base classes without data lie. They take no room of their own, but two parts of an object that are of
// one class have different addresses.
#pragma once

#include <vector>

#include "frontend/il/il_def.h"

namespace fe {

class an_empty_base_layout {
 public:
  // In bytes: at the beginning of the class, or else from `end` on. The bases before it have been placed.
  a_targ_size_t place(const a_field* base, const a_type* derived, a_targ_size_t end);

  // Whether a part of the type would meet an empty base of the same class there.
  bool clashes(const a_type* type, a_targ_size_t offset) const;

 private:
  struct a_part {
    const a_type* type;
    a_targ_size_t offset;
  };
  static void add_parts(const a_type* type, a_targ_size_t offset, std::vector<a_part>& parts);

  std::vector<a_part> placed_;
};

}  // namespace fe
