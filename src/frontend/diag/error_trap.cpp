// Counts the messages that a trap catches.
#include "frontend/diag/error_trap.h"

namespace fe {
namespace {

thread_local an_error_trap* innermost_trap = nullptr;

}  // namespace

an_error_trap::an_error_trap() : outer_(innermost_trap) { innermost_trap = this; }
an_error_trap::~an_error_trap() { innermost_trap = outer_; }

an_error_trap_pause::an_error_trap_pause() : traps_(innermost_trap) { innermost_trap = nullptr; }
an_error_trap_pause::~an_error_trap_pause() { innermost_trap = traps_; }

an_error_severity an_error_trap::severity_behind_trap(an_error_severity severity) {
  if (!innermost_trap || severity >= es_catastrophe) return severity;
  if (severity > es_warning) ++innermost_trap->errors_;
  return es_none;
}

}  // namespace fe
