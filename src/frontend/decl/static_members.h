// Static data members: variables that a class declares, and that one unit defines.
#pragma once

#include "frontend/decl/parse_state.h"

namespace fe {

// static int n;    static const int n = 1;
void declare_static_data_member(a_decl_parse_state& state);

// int A::n = 1;
bool defines_static_data_member(const a_decl_parse_state& state);
void define_static_data_member(a_decl_parse_state& state);

}  // namespace fe
