// Whether a message is shown, and how severely: what options and pragmas can change about it.
#pragma once

#include "frontend/diag/diagnostics.h"

namespace fe {

inline thread_local an_error_severity error_threshold = es_warning;  // the lowest that is shown
inline thread_local uint64_t error_limit = 100;

inline thread_local bool brief_diagnostics = false;
inline thread_local bool do_not_wrap_diagnostics = false;
inline thread_local bool display_error_number = false;

// The text of the "-D" option that is being read. Any error is blamed on it.
inline thread_local const char* curr_command_line_macro_def = nullptr;

enum class a_severity_change { restore_default, show_once, suppress, to_remark, to_warning, to_error };

// A permanent change also moves the default. False if there is no such message.
bool set_severity_for_error_number(uint64_t number, a_severity_change change, bool permanent);
bool set_severity_for_error_tag(std::string_view tag, a_severity_change change, bool permanent);

void set_default_severities();

// The severity that messages.def gives it.
an_error_severity listed_severity(an_error_code code);

// Of what only strict mode reports.
an_error_severity strict_severity();

// The severity with which the message is to be shown now; es_none if it isn't.
an_error_severity decide_severity(an_error_code code, an_error_severity severity, a_source_position position);

}  // namespace fe
