// Enters the keywords that the language version and the options have.
#include "frontend/lex/keywords.h"

#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/lex/tokens.h"
#include "frontend/preproc/extensions.h"
#include "frontend/symbols/symbol_table.h"

namespace fe {
namespace {

using a_spelling = std::pair<std::string_view, a_token_kind>;

// Beside the spellings of tokens.def.
constexpr a_spelling other_spellings[] = {
    {"__alignof__", tok_alignof},
    {"__attribute", tok_attribute},
    {"__kernel", tok_kernel},
};

constexpr a_spelling memory_attributes[] = {
    {"near", tok_pointer_modifier}, {"far", tok_pointer_modifier},    {"_near", tok_pointer_modifier},
    {"_far", tok_pointer_modifier}, {"__near", tok_pointer_modifier}, {"__far", tok_pointer_modifier},
};

constexpr a_spelling gnu_spellings[] = {
    {"__alignof", tok_alignof},
    {"__asm", tok_asm},
    {"__asm__", tok_asm},
    {"__builtin_types_compatible_p__", tok_builtin_types_compatible},
    {"__complex", tok_complex},
    {"__complex__", tok_complex},
    {"__const", tok_const},
    {"__const__", tok_const},
    {"__imag__", tok_gnu_imag},
    {"__inline", tok_inline},
    {"__inline__", tok_inline},
    {"__real__", tok_gnu_real},
    {"__restrict__", tok_gnu_restrict},
    {"__signed", tok_signed},
    {"__signed__", tok_signed},
    {"__typeof", tok_typeof},
    {"__volatile", tok_volatile},
    {"__volatile__", tok_volatile},
};

constexpr a_spelling gnu_cplusplus_spellings[] = {
    {"__offsetof", tok_intaddr},
    {"__offsetof__", tok_intaddr},
};

constexpr a_spelling microsoft_spellings[] = {
    {"__asm", tok_asm},
    {"_asm", tok_asm},
    {"_declspec", tok_declspec},
    {"cdecl", tok_calling_convention},
    {"_cdecl", tok_calling_convention},
    {"__fastcall", tok_calling_convention},
    {"_fastcall", tok_calling_convention},
    {"__stdcall", tok_calling_convention},
    {"_stdcall", tok_calling_convention},
    {"__thiscall", tok_calling_convention},
    {"__clrcall", tok_calling_convention},
    {"__inline", tok_inline},
    {"_inline", tok_inline},
    {"__forceinline", tok_inline},
    {"_forceinline", tok_inline},
    {"__alignof", tok_alignof},
    {"_alignof", tok_alignof},
    {"__builtin_alignof", tok_alignof},
    {"__int8", tok_char},
    {"_int8", tok_char},
    {"__int16", tok_short},
    {"_int16", tok_short},
    {"__int32", tok_int},
    {"_int32", tok_int},
    {"_int64", tok_int64},
    {"_assume", tok_assume},
    {"_based", tok_based},
    {"_try", tok_try_guarded},
    {"_except", tok_except},
    {"_finally", tok_finally},
    {"_leave", tok_leave},
    {"__FUNCSIG__", tok_pretty_function_name},
    {"__unaligned", tok_pointer_modifier},
    {"__w64", tok_pointer_modifier},
    {"_w64", tok_pointer_modifier},
};

// Pointers of two sizes, and how the short ones are extended.
constexpr a_spelling microsoft_pointer_sizes[] = {
    {"__ptr32", tok_pointer_modifier}, {"_ptr32", tok_pointer_modifier}, {"__ptr64", tok_pointer_modifier},
    {"_ptr64", tok_pointer_modifier},  {"__sptr", tok_pointer_modifier}, {"_sptr", tok_pointer_modifier},
    {"__uptr", tok_pointer_modifier},  {"_uptr", tok_pointer_modifier},
};

constexpr a_spelling type_traits[] = {
    {"__has_nothrow_assign", tok_type_trait},
    {"__has_nothrow_constructor", tok_type_trait},
    {"__has_nothrow_copy", tok_type_trait},
    {"__has_nothrow_move_assign", tok_type_trait},
    {"__has_trivial_assign", tok_type_trait},
    {"__has_trivial_constructor", tok_type_trait},
    {"__has_trivial_copy", tok_type_trait},
    {"__has_trivial_destructor", tok_type_trait},
    {"__has_trivial_move_assign", tok_type_trait},
    {"__has_trivial_move_constructor", tok_type_trait},
    {"__has_virtual_destructor", tok_type_trait},
    {"__is_abstract", tok_type_trait},
    {"__is_base_of", tok_type_trait},
    {"__is_constructible", tok_type_trait},
    {"__is_convertible_to", tok_type_trait},
    {"__is_empty", tok_type_trait},
    {"__is_enum", tok_type_trait},
    {"__is_literal_type", tok_type_trait},
    {"__is_nothrow_constructible", tok_type_trait},
    {"__is_pod", tok_type_trait},
    {"__is_polymorphic", tok_type_trait},
    {"__is_standard_layout", tok_type_trait},
    {"__is_trivial", tok_type_trait},
    {"__is_trivially_copyable", tok_type_trait},
    {"__is_union", tok_type_trait},
};

constexpr a_spelling microsoft_type_traits[] = {
    {"__has_assign", tok_type_trait},
    {"__has_copy", tok_type_trait},
    {"__has_user_destructor", tok_type_trait},
};

bool has_type_traits() {
  return settings.type_traits_helpers_enabled ||
         (settings.microsoft_mode && settings.microsoft_version >= 1400);
}

// Operators that have a name in C++.
constexpr a_spelling named_operators[] = {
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
    case tok_decltype:
      return settings.decltype_enabled && settings.gpp_mode;
    case tok_typeid:
      return settings.rtti_enabled;
    case tok_explicit:
      return settings.explicit_keyword_enabled;
    case tok_typename:
      return settings.typename_enabled;
    case tok_namespace:
    case tok_using:
      return settings.namespaces_enabled;
    case tok_export:
      return !is_cfront() && !settings.microsoft_mode;
    case tok_true:
    case tok_false:
      return settings.bool_is_keyword;
    case tok_wchar_t:
      return settings.wchar_t_is_keyword;
    case tok_char16_t:
    case tok_char32_t:
      return settings.uliterals_enabled;
    case tok_overload:
      return settings.anachronisms_allowed;
    case tok_pointer_modifier:
      return false;  // they come together
    case tok_thread:
      return settings.thread_local_storage_specifier_enabled;
    case tok_null:
      return settings.gpp_mode;
    case tok_type_trait:
    case tok_underlying_type:
      return has_type_traits();
    case tok_if_exists:
    case tok_if_not_exists:
    case tok_super:
    case tok_declspec:
    case tok_calling_convention:
    case tok_int64:
    case tok_assume:
    case tok_based:
    case tok_try_guarded:
    case tok_except:
    case tok_finally:
    case tok_leave:
    case tok_uuidof:
    case tok_decorated_function_name:
      return settings.microsoft_mode;
    case tok_noop:
    case tok_wide_prefix:
    case tok_identifier_operator:
      return settings.microsoft_mode && settings.microsoft_version > 1299;
    case tok_const:
    case tok_signed:
    case tok_volatile:
      return settings.C_dialect != C_dialect_pcc;
    case tok_double:
      return cl_khr_fp64_enable;  // else it comes with its extension
    case tok_kernel:
      return settings.kiv_opencl_language_version != opencl_none;
    case tok_vec_step:
      return settings.kiv_opencl_language_version >= opencl_1_1;
    case tok_c99_bool:
      return settings.c99_mode || settings.gcc_mode;
    case tok_generic:
      return settings.c99_mode;
    case tok_inline:
      return settings.c99_mode || settings.gcc_mode || is_cplusplus();
    case tok_restrict:
      return settings.restrict_keyword_enabled;
    case tok_gnu_restrict:
      return is_gnu() || (settings.microsoft_mode && settings.microsoft_version > 1399);
    case tok_complex:
    case tok_imaginary_unit:
      return settings.c99_mode || is_gnu();
    case tok_imaginary:
      return settings.c99_mode && !is_gnu();
    case tok_func_name:
      return settings.c99_mode || settings.cpp11_mode || is_gnu();
    case tok_attribute:
      return settings.gnu_attributes_enabled;
    case tok_va_start:
    case tok_va_arg:
    case tok_va_end:
    case tok_va_copy:
      return false;  // they come with their header
    case tok_asm:
      return settings.C_dialect != C_dialect_ansi || (!settings.strict_ansi_mode && !settings.microsoft_mode);
    case tok_builtin_offsetof:
      return is_gnu() && settings.gnu_version >= 40000;
    case tok_builtin_types_compatible:
    case tok_extension:
    case tok_gnu_imag:
    case tok_gnu_real:
    case tok_typeof:
      return is_gnu();
    default:
      return is_keyword_token(kind);
  }
}

}  // namespace

a_type_qualifier_set memory_attribute(std::string_view word) {
  word.remove_prefix(std::min(word.find_first_not_of('_'), word.size()));
  return word == "near" ? TQ_NEAR : word == "far" ? TQ_FAR : TQ_NONE;
}

void keyword_init() {
  const a_debug_trace trace(5, "keyword_init");
  const auto enter_all = [](const auto& spellings) {
    for (const auto& [spelling, kind] : spellings) enter_keyword(kind, spelling);
  };
  for (int kind = 0; kind < tok_last; ++kind) {
    if (is_keyword_at_start(static_cast<a_token_kind>(kind))) enter_keyword(kind, token_names[kind]);
  }
  for (const auto& [spelling, kind] : other_spellings) {
    if (is_keyword_at_start(kind)) enter_keyword(kind, spelling);
  }
  if (il_header.near_and_far_are_enabled) enter_all(memory_attributes);
  if (is_gnu()) enter_all(gnu_spellings);
  if (settings.gpp_mode && settings.gnu_version >= 30400) enter_all(gnu_cplusplus_spellings);
  if (settings.microsoft_mode) enter_all(microsoft_spellings);
  if (settings.microsoft_mode && settings.microsoft_64bit_pointer_extensions_enabled)
    enter_all(microsoft_pointer_sizes);
  if (settings.microsoft_mode && is_cplusplus()) {
    enter_keyword(tok_struct, "__interface");
    enter_keyword(tok_uuidof, "_uuidof");
    if (settings.microsoft_version > 1299) enter_keyword(tok_wchar_t, "__wchar_t");
    if (settings.nullptr_enabled) enter_keyword(tok_nullptr, "__nullptr");
  }
  if (is_cplusplus()) {
    // Without their features, these are names that a program had better not use.
    for (const a_token_kind kind : {tok_typeid, tok_namespace, tok_using, tok_typename})
      if (!is_keyword_at_start(kind)) enter_keyword(tok_identifier, token_names[kind]);
    if (settings.bool_is_keyword && is_microsoft_since(1310)) enter_keyword(tok_c99_bool, "bool");
    if (settings.decltype_enabled && !settings.enable_underscore_decltype_only)
      enter_keyword(tok_decltype, "decltype");
    if (settings.alternative_tokens_allowed) enter_all(named_operators);
    if (has_type_traits()) enter_all(type_traits);
    if (has_type_traits() && settings.microsoft_mode) enter_all(microsoft_type_traits);
  }
  if (settings.nonstd_gnu_keywords_enabled) enter_keyword(tok_typeof, "typeof");
}

}  // namespace fe
