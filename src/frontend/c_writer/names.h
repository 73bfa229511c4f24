// The names that the program's entities have in generated C.
//
// C has one name space for what C++ and blocks keep apart, and a declaration may stand before the place where
// the source has it. So an entity keeps its name only if no other one that can be seen there has it.
// Externals always keep theirs, as other units know them.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "frontend/il/il_def.h"

namespace fe {

// In C++, the static variables of a function: another function initialises them.
bool is_written_at_file_scope(const a_variable* local);

class a_name_table {
 public:
  // Nothing else gets this name. For all externals, before any other name is asked for.
  void reserve(std::string_view name) { file_names_.emplace(name); }

  const std::string& name_of(const a_type* type);  // a tag, or the name of a typedef
  const std::string& name_of(const a_constant* enumerator);
  const std::string& name_of(const a_field* field);
  const std::string& name_of(const a_routine* routine);
  const std::string& name_of(const a_variable* variable);
  const std::string& name_of(const a_label* label);

  // For what the program has no entity for.
  std::string new_temporary_name();

  // The names of the routine before it are free again.
  void begin_routine();

 private:
  using a_name_set = std::unordered_set<std::string>;

  std::string free_name(std::string name, a_name_set& used, const a_name_set* outer = nullptr);
  template <class MakeName>
  const std::string& remember(const void* entity, MakeName make_name);

  std::unordered_map<const void*, std::string> names_;
  a_name_set tags_, file_names_, local_names_, labels_;
  unsigned long temporaries_ = 0;
};

}  // namespace fe
