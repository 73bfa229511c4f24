// Ties together the entities that several sources of a run declare alike.
//
// Each has a `canonical` entry, which stands for all of them (canonical_entry in il/entry.h). Whoever compares
// entities or follows references to them asks for it.
#pragma once

namespace fe {

// For the end of each source but the first: finds what its entities correspond to in those before it, and reports
// where they differ.
void set_trans_unit_correspondences();

}  // namespace fe
