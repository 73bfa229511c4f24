#include "frontend/il/template_records.h"

#include <unordered_map>

#include "frontend/host/memory.h"

namespace fe {
namespace {

struct a_template_list {
  an_il_template* first = nullptr;
  an_il_template* last = nullptr;
};

struct the_template_lists {
  std::unordered_map<const a_scope*, a_template_list> by_scope;
};

}  // namespace

void add_to_templates_list(an_il_template* templ, const a_scope* scope) {
  a_template_list& list = run_state<the_template_lists>().by_scope[scope];
  (list.last ? list.last->next : list.first) = templ;
  list.last = templ;
}

const an_il_template* templates_of_scope(const a_scope* scope) {
  const auto& lists = run_state<the_template_lists>().by_scope;
  const auto list = lists.find(scope);
  return list == lists.end() ? nullptr : list->second.first;
}

}  // namespace fe
