// Tries something out: while a trap is open, messages are counted and not given.
//
//   an_error_trap trap;
//   scan_something();
//   if (trap.has_caught()) ...
//
// It serves deduction, substitution and questions like `__is_constructible`. What is tried out reports errors
// as always, so nobody needs to ask first. An error inside doesn't fail the run; a fatal one still ends it.
#pragma once

#include "frontend/diag/diagnostics.h"

namespace fe {

class an_error_trap {
 public:
  an_error_trap();
  ~an_error_trap();
  an_error_trap(const an_error_trap&) = delete;
  an_error_trap& operator=(const an_error_trap&) = delete;

  bool has_caught() const { return errors_ > 0; }

  // For the reporter: the severity that is left for a message, es_none if a trap has caught it.
  static an_error_severity severity_behind_trap(an_error_severity severity);

 private:
  an_error_trap* outer_;
  size_t errors_ = 0;
};

// For what is made for good, as a class, though somebody is only trying something out: its errors are given.
class an_error_trap_pause {
 public:
  an_error_trap_pause();
  ~an_error_trap_pause();
  an_error_trap_pause(const an_error_trap_pause&) = delete;
  an_error_trap_pause& operator=(const an_error_trap_pause&) = delete;

 private:
  an_error_trap* const traps_;
};

}  // namespace fe
