// What the compiler is doing on its own account, and for whom: messages about it say so behind their line.
//
// An instance of a template is known from the scope in which it is scanned. For everything else that the
// program doesn't spell out, whoever scans it holds an a_context_guard meanwhile.
#pragma once

#include <string>
#include <vector>

#include "frontend/diag/diagnostics.h"

namespace fe {

struct a_template_arg_list;
struct a_template_instance;

struct a_message_context {
  an_error_code text;         // among several
  an_error_code text_if_one;  // "detected during ..."
  const a_symbol* symbol;
  a_source_position position;                      // of whoever asked for it
  const a_template_arg_list* arguments = nullptr;  // with which the symbol is shown
  bool is_for_errors = false;                      // and not for warnings
};

class a_context_guard {
 public:
  // `instance` is the innermost that is scanned meanwhile, and `asker` the one that stands behind this
  // context.
  a_context_guard(const a_message_context& context, const a_template_instance* instance,
                  const a_template_instance* asker);
  ~a_context_guard();
  a_context_guard(const a_context_guard&) = delete;

 private:
  friend std::vector<a_message_context> curr_message_contexts(an_error_severity severity);

  a_message_context context_;
  const a_template_instance* instance_;
  const a_template_instance* asker_;
  const a_context_guard* outer_;
};

// The innermost first.
std::vector<a_message_context> curr_message_contexts(an_error_severity severity);

// Whether another instance of a template has had this message at this place. A mistake in the template shows
// in all of them, but needs to be told once.
bool is_told_of_other_instance(a_source_position position, const std::string& text);

}  // namespace fe
