// The sources of a run. The first is the one that is compiled. Others are read behind it only if it asks for
// the definitions of exported templates, or to be compared with it.
//
// Each source is a file scope with names of its own, and knows the predeclared names besides. All share one
// IL: what a source declares stands in the IL scope of its file until join_translation_units.
//
// Names are looked up, and entities are made, in the current source. A template belongs to its own, so that
// open_template_scope changes to it until the scope ends.
#pragma once

#include "frontend/il/il_def.h"
#include "frontend/symbols/symbol.h"

namespace fe {

struct a_scope_stack_entry;

struct a_translation_unit {
  a_translation_unit* next = nullptr;
  uint16_t number = 0;  // from 1
  const char* source_name = nullptr;
  a_seq_number first_line = 0;
  a_scope_stack_entry* file_scope = nullptr;
  bool only_for_exported_templates =
      false;                        // its functions and variables are defined when it is compiled itself
  const char* module_id = nullptr;  // of one that exports templates: differs from those of others
};

// Both are null while there is only one source that exports nothing.
inline thread_local a_translation_unit* translation_units = nullptr;
inline thread_local a_translation_unit* curr_translation_unit = nullptr;

void note_first_translation_unit();
// Opens the file scope of another source, which is read next.
void begin_secondary_translation_unit(const char* source_name, bool only_for_exported_templates);
void switch_translation_unit(a_translation_unit* unit);
// The source in which the scope stands.
a_translation_unit* translation_unit_of(const a_scope* scope);
// Null for a position in the first source.
const a_translation_unit* secondary_translation_unit_at(a_source_position position);

// For the end: calls `visit` within each source, the first one last.
template <class Visit>
void for_each_translation_unit(Visit visit) {
  for (a_translation_unit* unit = translation_units ? translation_units->next : nullptr; unit;
       unit = unit->next) {
    switch_translation_unit(unit);
    visit();
  }
  if (translation_units) switch_translation_unit(translation_units);
  visit();
}
// Whether only the exported templates of the current source count: all else it brings when it is compiled
// itself.
inline bool reads_only_exported_templates() {
  return curr_translation_unit && curr_translation_unit->only_for_exported_templates;
}
inline bool has_body_elsewhere(const a_routine& routine) {
  return reads_only_exported_templates() && !routine.is_inline;
}

// Moves the entities of all sources to the first one's IL scope.
void join_translation_units();

// Changes to the source of a scope until this object dies.
class a_translation_unit_guard {
 public:
  explicit a_translation_unit_guard(const a_scope* scope) : outer_(curr_translation_unit) {
    if (outer_) switch_translation_unit(translation_unit_of(scope));
  }
  ~a_translation_unit_guard() {
    if (outer_) switch_translation_unit(outer_);
  }
  a_translation_unit_guard(const a_translation_unit_guard&) = delete;
  a_translation_unit_guard& operator=(const a_translation_unit_guard&) = delete;

 private:
  a_translation_unit* const outer_;
};

// The first symbol of a name chain that the current source knows.
inline a_symbol* known_to_translation_unit(a_symbol* symbol) {
  while (symbol && symbol->translation_unit && symbol->translation_unit != curr_translation_unit->number)
    symbol = symbol->next_in_name_chain;
  return symbol;
}

}  // namespace fe
