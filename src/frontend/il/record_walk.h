// Walks over all records of the IL, in whatever way they hang together.
#pragma once

#include <functional>
#include <unordered_set>

#include "frontend/il/record_fields.h"

namespace fe {

// Enters each record once, however many lead to it, and hands it over behind those that belong to it. The
// bodies of functions are walked one by one; what two of them share is entered in the first.
class an_il_record_walk {
 public:
  using a_callback = std::function<void(const a_record&)>;

  an_il_record_walk();

  void walk_file_scope_il(const a_callback& callback) const;
  // The body of a routine that has one.
  void walk_routine_scope_il(const a_routine& routine, const a_callback& callback);

  bool is_in_file_scope(const a_record& record) const { return file_scope_.count(address_of(record)); }

 private:
  std::unordered_set<const void*> file_scope_;
  std::unordered_set<const void*> in_routines_;
};

}  // namespace fe
