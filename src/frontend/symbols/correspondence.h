// Ties together the entities that several sources of a run declare alike.
//
// Each has a `canonical` entry, which stands for all of them (canonical_entry in il/entry.h). Whoever
// compares entities or follows references to them asks for it.
#pragma once

#include "frontend/symbols/symbol.h"

namespace fe {

// For the end of each source but the first: finds what its entities correspond to in those before it, and
// reports where they differ.
void set_trans_unit_correspondences();

// Whether two classes or enumerations of different sources are one type. While sources are compared, those
// without a name that linkers know become one if what they are compared for calls for it.
bool are_corresponding_types(const a_type& a, const a_type& b);

// Makes one of two complete classes that sources have made of one template.
void unite_classes(const a_type& type, const a_type& other);

// For the comparison. Makes one entity of two, which are compared later.
void make_correspond(a_symbol* symbol, a_symbol* other);

}  // namespace fe
