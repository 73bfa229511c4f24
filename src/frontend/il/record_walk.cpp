// The records that wait lie on a list, not on the stack: types and scopes lead to each other in long chains.
#include "frontend/il/record_walk.h"

#include <algorithm>
#include <vector>

namespace fe {
namespace {

class a_child_list final : public a_field_reader {
 public:
  explicit a_child_list(const a_record& record) { read_fields(record, *this); }
  void child(const a_record& record) override { records.push_back(record); }

  std::vector<a_record> records;
};

// `enter` tells whether a record that was reached is new.
template <class Enter>
void walk(const a_record& start, Enter enter, const an_il_record_walk::a_callback& callback) {
  struct a_step {
    a_record record;
    bool is_end;
  };
  std::vector<a_step> waiting = {{start, false}};
  while (!waiting.empty()) {
    const a_step step = waiting.back();
    if (step.is_end) callback(step.record);
    if (step.is_end || !enter(address_of(step.record))) {
      waiting.pop_back();
      continue;
    }
    waiting.back().is_end = true;
    const std::vector<a_record> children = a_child_list(step.record).records;
    std::for_each(children.rbegin(), children.rend(), [&](const a_record& child) {
      waiting.push_back({child, false});
    });
  }
}

void walk_file_scope(std::unordered_set<const void*>& entered,
                     const an_il_record_walk::a_callback& callback) {
  const auto enter = [&](const void* record) { return entered.insert(record).second; };
  if (il_header.primary_source_file) walk(il_header.primary_source_file, enter, callback);
  walk(il_header.primary_scope, enter, callback);
}

}  // namespace

an_il_record_walk::an_il_record_walk() {
  walk_file_scope(file_scope_, [](const a_record&) {});
}

void an_il_record_walk::walk_file_scope_il(const a_callback& callback) const {
  std::unordered_set<const void*> entered;
  walk_file_scope(entered, callback);
}

void an_il_record_walk::walk_routine_scope_il(const a_routine& routine, const a_callback& callback) {
  const auto enter = [&](const void* record) {
    return !file_scope_.count(record) && in_routines_.insert(record).second;
  };
  walk(routine.assoc_scope, enter, callback);
}

}  // namespace fe
