// Function bodies that are scanned later than they are read: those of member functions, as they see all
// members of the class and serve several object spaces; friends' bodies; what the compiler generates; and
// instances of templates.
//
// Whoever meets such a body passes over it (skip_function_body) and adds it here. scan_pending_bodies scans
// what has been added since, one body after the other, so bodies never nest, however many instances they ask
// for: what a body adds comes behind it. In a function it takes only the bodies of that function's local
// classes, and it is called before each block ends, as they see the block's names.
//
// To scan a body is to replay its tokens, reopen the scopes around the function, and go on as for any other
// definition: the routine has been declared when the body is added.
#pragma once

#include "frontend/decl/parse_state.h"
#include "frontend/lex/token_stream.h"

namespace fe {

struct a_template_instance;
struct a_template_text;

struct a_pending_body {
  a_routine* routine = nullptr;
  a_token_span tokens;         // from the ":" or "{" to the "}"; empty for a generated body
  a_func_info func_info;       // the parameters' names
  a_source_position position;  // of the function's name
  a_scope* scope = nullptr;    // the class or namespace to reopen, with those around it

  // Within an instance of a template. Without a routine, it is the function's own.
  a_template_instance* instance = nullptr;
  const a_template_text* template_text = nullptr;  // by whose names the body knows the parameters

  an_alignment pack = 0;  // what `#pragma pack` says where the body stands

  bool is_specialization = false;  // of a member of such an instance, by the program

  bool missing_return_is_warning = true;
};

void add_pending_body(const a_pending_body& body);

// Passes over the body that begins at the current token, with a constructor's initialisers.
a_token_span skip_function_body();

// Whether somebody calls the function, takes its address or wants it kept.
bool is_used(const a_routine* routine);
// The same in whatever object space.
bool is_used_function(const a_symbol& function);

// Behind the end of the source: the bodies of instances that are only tried. Others that wait are dropped.
void scan_bodies_of_trials();

enum class a_body_time {
  end_of_definition,  // of an outermost class, a function or a block
  end_of_source,      // of instances, too
};
void scan_pending_bodies(a_body_time time);

}  // namespace fe
