// Templates that are declared with `export`. Another source of the run may define them.
//
// The source that calls such a template has an instance without a body. In the end the source that defines
// the template makes the same instance, with its own names around it, and that stands for the other
// (canonical_entry).
//
// The defining source is also compiled by itself, and linked with the others. So the instances only refer to
// its functions and variables, and in both compiles the private ones get the same external names.
#pragma once

#include "frontend/templates/template.h"

namespace fe {

// Whether two templates, perhaps of different sources, are one: by their places, names, parameters and types.
bool is_same_template(const a_template& a, const a_template& b);

// For each declaration of a template, before a definition is kept. Without the word `export`, a template is
// exported if an earlier declaration, or the class around it, says so.
void declare_export(a_template& templ, bool has_export, bool is_definition, a_source_position position);

// Whether the program declares exported templates whose definitions it lacks.
bool lacks_exported_definitions();

// For the end of a source, whose tokens these are: gives it a module id if it defines exported templates.
void identify_exporting_unit(const a_token_span& source);

// For the end of all sources: has the instances made that lack their bodies. False if there is none left.
bool make_exported_instances();

}  // namespace fe
