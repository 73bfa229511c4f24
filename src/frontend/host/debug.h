// Traces for the front end's developers, which the option "db_ocl" asks for. They go to `f_debug`.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "frontend/host/output.h"

namespace fe {

inline thread_local int debug_level = 0;
inline thread_local bool db_active = false;

bool debug_flag_is_set(std::string_view name);

// Writes what `make_text` returns if the flag asks for it.
template <class MakeText>
void db_trace(std::string_view flag, MakeText make_text) {
  if (db_active && debug_flag_is_set(flag)) f_debug->write(make_text());
}

// False for a malformed argument.
bool proc_debug_option(std::string_view argument);

// Whether a trace about an entity is wanted: one that the flag asks for, if any flag is set, and that is
// about an entity whose name the option "db_ocl_name" has given, if it has given any. `display_name` makes
// the name as displays show it, and is only called when there are names.
bool f_db_trace(std::string_view flag, const std::function<std::string()>& display_name);
void proc_debug_name_option(std::string_view name);

// Writes the entry to a function and the exit from it when the debug level is at least `level`, and applies
// what the options ask for inside a function of this name.
class a_debug_trace {
 public:
  a_debug_trace(int level, const char* name) {
    if (db_active) debug_enter(level, name);
  }
  ~a_debug_trace() {
    if (name_) debug_exit();
  }
  a_debug_trace(const a_debug_trace&) = delete;
  a_debug_trace& operator=(const a_debug_trace&) = delete;

 private:
  void debug_enter(int level, const char* name);
  void debug_exit();

  const char* name_ = nullptr;
  int saved_level_ = 0;
  bool traced_ = false;
};

}  // namespace fe
