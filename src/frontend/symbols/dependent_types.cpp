// Arrays that wait for the struct, union or enumeration of their elements to be completed.
#include "frontend/diag/diagnostics.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/layout.h"

namespace fe {

struct a_dependent_type_fixup {
  a_dependent_type_fixup* next;
  a_type* array_type;
  a_source_position position;
};

void add_to_dependent_type_fixup_list(a_type* incomplete_type, a_type* array_type,
                                      a_source_position position) {
  a_symbol* tag = incomplete_type->source_corresp.symbol;
  if (!tag) return;
  tag->dependent_type_fixups =
      alloc_record<a_dependent_type_fixup>(tag->dependent_type_fixups, array_type, position);
}

// One pass is enough, as an array of arrays has the size of its element set first.
void check_dependent_type_fixup_list(a_symbol* tag) {
  if (!tag) return;
  for (const a_dependent_type_fixup* fixup : each(std::exchange(tag->dependent_type_fixups, nullptr))) {
    const a_scoped_value position(error_position, fixup->position);
    if (fixup->array_type->kind == tk_array) set_array_type_size(fixup->array_type);
  }
}

}  // namespace fe
