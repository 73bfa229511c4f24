/*
 * Turns the list in reg_types.def into a table of flags and kinds, which InfoOf indexes with the
 * register type itself.
 */
#include "ilc/ir/reg_type.h"

#include <cassert>

namespace ilc {
namespace {

// Derives from RegTypeInfo so that the list can name flags such as Gpr without qualification.
struct Rows : RegTypeInfo {
  // Rows are found by position, so the list must run from 0 to 124 in order; RegNone gets the last
  // row.
  static constexpr RegTypeInfo kRows[] = {
#define REG_TYPE(number, name, flags, kind) {flags, RegKind::kind},
#include "ilc/ir/reg_types.def"
#undef REG_TYPE
      {0, RegKind::None}};
};

}  // namespace

const RegTypeInfo& InfoOf(RegType type) {
  assert(type >= 0 && type <= RegNone);
  return Rows::kRows[type];
}

}  // namespace ilc
