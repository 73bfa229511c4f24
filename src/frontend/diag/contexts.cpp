// Keeps the guards in a chain, and puts them between the instances.
#include "frontend/diag/contexts.h"

#include <unordered_set>

#include "frontend/diag/diagnostics.h"
#include "frontend/host/memory.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol.h"
#include "frontend/templates/template.h"

namespace fe {
namespace {

thread_local const a_context_guard* innermost_guard = nullptr;

a_message_context context_of(const a_template_instance& instance) {
  if (instance.symbol)
    return {ec_instantiation_context, ec_detected_during_instantiation, instance.symbol, instance.position};
  return {ec_instantiation_of_template, ec_detected_during_instantiation_of_template, instance.templ->symbol,
          instance.position, &instance.arguments};
}

struct the_messages_about_instances {
  std::unordered_set<std::string> texts;
};

// Without "[with T=int]", and the blanks that end its lines.
std::string text_for_all_instances(const std::string& text) {
  const std::string start = std::string(" [") + error_text(ec_with);
  std::string result;
  for (const char c : text)
    if (c != ' ' && c != '\n')
      result += c;
    else if (result.empty() || result.back() != ' ')
      result += ' ';
  for (size_t first = result.find(start); first != std::string::npos; first = result.find(start, first)) {
    const size_t end = result.find("]\"", first);
    result.erase(first, end == std::string::npos ? end : end + 1 - first);
  }
  return result;
}

}  // namespace

a_context_guard::a_context_guard(const a_message_context& context, const a_template_instance* instance,
                                 const a_template_instance* asker)
    : context_(context), instance_(instance), asker_(asker), outer_(innermost_guard) {
  innermost_guard = this;
}

a_context_guard::~a_context_guard() { innermost_guard = outer_; }

bool is_told_of_other_instance(a_source_position position, const std::string& text) {
  if (depth_scope_stack < 0 || !innermost_scope().instance) return false;
  const std::string place = std::to_string(position.seq) + ':' + std::to_string(position.column) + ':';
  return !run_state<the_messages_about_instances>().texts.insert(place + text_for_all_instances(text)).second;
}

std::vector<a_message_context> curr_message_contexts(an_error_severity severity) {
  std::vector<a_message_context> contexts;
  const a_template_instance* instance = depth_scope_stack >= 0 ? innermost_scope().instance : nullptr;
  const a_context_guard* guard = innermost_guard;
  for (;;) {
    if (guard && guard->context_.is_for_errors && severity <= es_warning) {
      guard = guard->outer_;
    } else if (guard && guard->instance_ == instance) {
      contexts.push_back(guard->context_);
      instance = guard->asker_;
      guard = guard->outer_;
    } else if (instance) {
      if (!instance->is_trial) contexts.push_back(context_of(*instance));
      instance = instance->requested_by;
    } else {
      return contexts;
    }
  }
}

}  // namespace fe
