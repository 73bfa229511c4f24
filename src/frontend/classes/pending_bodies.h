// Function bodies that are scanned later than they are read: those within a class, as they see all its
// members; friends' bodies; further object spaces; what the compiler generates; and instances of templates.
//
// Whoever meets such a body passes over it (skip_bracketed_tokens) and adds it here. scan_pending_bodies
// scans what has been added since, one body after the other, so bodies never nest, however many instances
// they ask for: what a body adds comes behind it. It is called at the "}" of an outermost class for the
// class's own members, at the end of a local class's block, and at the end of the source for the instances.
//
// To scan a body is to replay its tokens, reopen the scopes around the function, and go on as for any other
// definition: the routine has been declared when the body is added.
#pragma once

#include "frontend/decl/parse_state.h"
#include "frontend/lex/token_stream.h"

namespace fe {

struct a_template_instance;

struct a_pending_body {
  a_routine* routine = nullptr;
  a_token_span tokens;                      // from the ":" or "{" to the "}"; empty for a generated body
  a_func_info func_info;                    // the parameters' names
  a_scope* scope = nullptr;                 // the class or namespace to reopen, with those around it
  a_template_instance* instance = nullptr;  // binds the template's parameters, and stands in messages
};

void add_pending_body(const a_pending_body& body);

enum class a_body_time { end_of_class, end_of_source };
void scan_pending_bodies(a_body_time time);

}  // namespace fe
