// Compares two entities of different sources that are one.
#pragma once

#include "frontend/symbols/symbol.h"

namespace fe {

// Reports the first property in which they differ, unless it may.
void compare_corresponding_entities(a_symbol& entity, a_symbol& other);

// Reports that an entity isn't what another source has for it. Each place is reported once.
void report_corresp_mismatch(const a_symbol& entity, const a_symbol& other);

// For the end of a class, if other sources may follow: the IL doesn't list its templates and
// using-declarations.
void note_class_members(const a_scope& scope, const a_symbol* first);

}  // namespace fe
