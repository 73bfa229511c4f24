// Sizes and alignments of types, the layout of structs and unions, and `#pragma pack`.
#pragma once

#include "frontend/types/predicates.h"

namespace fe {

struct a_pending_pragma;

inline a_targ_size_t size_of_type(const a_type* type) { return f_skip_typerefs(type)->size; }

// An aligned typedef has its own.
an_alignment alignment_of_type(const a_type* type);
an_alignment alignment_of_variable(const a_variable* variable);
an_alignment alignment_of_field(const a_field* field);

// Computes size and alignment from the kind and the parts, unless the size is set already.
void set_type_size(a_type* type);

// An array that is too large is reported, unless `suppress_error`, and becomes an error type: then false.
bool set_array_type_size(a_type* array_type, bool suppress_error = false);

// Gives the fields their offsets and completes the type. `max_member_alignment` must be set.
void do_class_layout(a_type* type);

// The `max_member_alignment` of a struct or union whose definition begins now.
an_alignment current_max_alignment_for_class_members();
// What `#pragma pack` limits alignments to; 0: nothing.
an_alignment& pragma_pack_alignment();

// A power of two, at most targ_maximum_pack_alignment.
bool check_pack_alignment_value(uint64_t value);

void pack_pragma(const a_pending_pragma& pragma);

}  // namespace fe
