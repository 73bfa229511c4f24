// Declarations that wait for a struct, union or enumeration to be completed: arrays for their size, and in
// C++ whatever an abstract class isn't allowed for.
#include "frontend/symbols/dependent_types.h"

#include <vector>

#include "frontend/classes/virtual_functions.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/layout.h"

namespace fe {

struct a_dependent_type_fixup {
  a_dependent_type_fixup* next;
  a_type* array_type;  // null for the other uses
  a_source_position position;
  an_error_code abstract_class_message;
};

namespace {

void add_fixup(const a_type* incomplete_type, a_type* array_type, a_source_position position,
               an_error_code message) {
  if (a_symbol* tag = incomplete_type->source_corresp.symbol)
    tag->dependent_type_fixups =
        alloc_record<a_dependent_type_fixup>(tag->dependent_type_fixups, array_type, position, message);
}

}  // namespace

void add_to_dependent_type_fixup_list(a_type* incomplete_type, a_type* array_type,
                                      a_source_position position) {
  add_fixup(incomplete_type, array_type, position, ec_array_of_abstract_class);
}

void check_not_abstract_when_complete(const a_type* incomplete_class, a_source_position position,
                                      an_error_code message) {
  add_fixup(incomplete_class, nullptr, position, message);
}

// One pass is enough, as an array of arrays has the size of its element set first.
void check_dependent_type_fixup_list(a_symbol* tag) {
  if (!tag) return;
  std::vector<const a_dependent_type_fixup*> fixups;  // the newest first
  for (const a_dependent_type_fixup* fixup : each(std::exchange(tag->dependent_type_fixups, nullptr))) {
    const a_scoped_value position(error_position, fixup->position);
    if (fixup->array_type && fixup->array_type->kind == tk_array) set_array_type_size(fixup->array_type);
    fixups.push_back(fixup);
  }
  if (!is_cplusplus()) return;
  for (auto fixup = fixups.rbegin(); fixup != fixups.rend(); ++fixup)
    check_not_abstract(tag->type, (*fixup)->position, (*fixup)->abstract_class_message);
}

}  // namespace fe
