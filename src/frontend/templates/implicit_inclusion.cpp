// Scans the files that define what headers declare.
#include "frontend/templates/implicit_inclusion.h"

#include "frontend/classes/pending_bodies.h"
#include "frontend/decl/parse_state.h"
#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/il/il_def.h"
#include "frontend/lex/input.h"
#include "frontend/lex/positions.h"
#include "frontend/preproc/includes.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/templates/instances.h"

namespace fe {
namespace {

bool include_definitions_beside(a_source_position declaration) {
  const a_source_file* header = conv_seq_to_file_and_line(declaration.seq).file;
  if (!header || !header->is_include_file) return false;
  db_trace("implicit_include", [&] {
    return "Attempting implicit include to define:\n" + std::string(header->file_name) + '\n';
  });
  if (!enter_definitions_for(*header)) return false;
  db_trace("show_implicit_include",
           [&] { return "  Including text from '" + std::string(curr_input->path) + "'\n"; });
  get_token();
  scan_declarations_before(tok_end_of_source);
  revisit_member_definitions();
  return true;
}

// Of a class that a template has made.
bool lacks_definition(const a_routine& routine) {
  const a_symbol* member = routine.source_corresp.symbol;
  const a_scope* scope = routine.source_corresp.is_class_member && member ? member->member_of : nullptr;
  return scope && scope->assoc_type->class_type_supplement->instance && !member->defined &&
         !routine.compiler_generated && is_used_function(*member);
}

}  // namespace

bool include_definition_of(const a_template& function_template) {
  return settings.implicit_template_inclusion_mode &&
         include_definitions_beside(function_template.symbol->position);
}

bool include_definitions_of_members() {
  if (!settings.implicit_template_inclusion_mode) return false;
  for (const a_routine* routine = il_header.primary_scope->routines; routine; routine = routine->next)
    if (lacks_definition(*routine) && include_definitions_beside(routine->source_corresp.decl_position))
      return true;
  return false;
}

}  // namespace fe
