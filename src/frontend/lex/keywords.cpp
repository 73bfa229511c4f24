// Enters the keywords that the language version and the options have.
#include "frontend/lex/keywords.h"

#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/lex/tokens.h"
#include "frontend/preproc/extensions.h"
#include "frontend/symbols/symbol_table.h"

namespace fe {
namespace {

// Beside the spellings of tokens.def.
constexpr std::pair<std::string_view, a_token_kind> other_spellings[] = {
    {"__alignof", tok_alignof},
    {"__alignof__", tok_alignof},
    {"__asm", tok_asm},
    {"__asm__", tok_asm},
    {"__attribute", tok_attribute},
    {"__builtin_types_compatible_p__", tok_builtin_types_compatible},
    {"__complex", tok_complex},
    {"__complex__", tok_complex},
    {"__const", tok_const},
    {"__const__", tok_const},
    {"__imag__", tok_gnu_imag},
    {"__inline", tok_inline},
    {"__inline__", tok_inline},
    {"__kernel", tok_kernel},
    {"__real__", tok_gnu_real},
    {"__restrict__", tok_gnu_restrict},
    {"__signed", tok_signed},
    {"__signed__", tok_signed},
    {"__typeof", tok_typeof},
    {"__volatile", tok_volatile},
    {"__volatile__", tok_volatile},
};

// Operators that have a name in C++.
constexpr std::pair<std::string_view, a_token_kind> named_operators[] = {
    {"and", tok_and_and},
    {"and_eq", tok_and_assign},
    {"bitand", tok_ampersand},
    {"bitor", tok_or},
    {"compl", tok_compl},
    {"not", tok_not},
    {"not_eq", tok_ne},
    {"or", tok_or_or},
    {"or_eq", tok_or_assign},
    {"xor", tok_excl_or},
    {"xor_eq", tok_excl_or_assign},
};

bool is_keyword_at_start(a_token_kind kind) {
  if (is_cplusplus_token(kind) && !is_cplusplus()) return false;
  switch (kind) {
    case tok_nullptr:
      return settings.nullptr_enabled;
    case tok_static_assert:
      return settings.static_assert_enabled;
    case tok_double:
      return cl_khr_fp64_enable;  // else it comes with its extension
    case tok_kernel:
      return settings.kiv_opencl_language_version != opencl_none;
    case tok_vec_step:
      return settings.kiv_opencl_language_version >= opencl_1_1;
    case tok_c99_bool:
    case tok_generic:
      return !is_cplusplus();
    case tok_restrict:
      return settings.restrict_keyword_enabled;
    default:
      return is_keyword_token(kind);
  }
}

}  // namespace

void keyword_init() {
  const a_debug_trace trace(5, "keyword_init");
  for (int kind = 0; kind < tok_last; ++kind) {
    if (is_keyword_at_start(static_cast<a_token_kind>(kind))) enter_keyword(kind, token_names[kind]);
  }
  for (const auto& [spelling, kind] : other_spellings) {
    if (is_keyword_at_start(kind)) enter_keyword(kind, spelling);
  }
  if (is_cplusplus()) {
    enter_keyword(tok_c99_bool, "bool");
    if (!settings.enable_underscore_decltype_only) enter_keyword(tok_decltype, "decltype");
    if (settings.alternative_tokens_allowed) {
      for (const auto& [spelling, kind] : named_operators) enter_keyword(kind, spelling);
    }
  }
  if (settings.nonstd_gnu_keywords_enabled) enter_keyword(tok_typeof, "typeof");
}

}  // namespace fe
