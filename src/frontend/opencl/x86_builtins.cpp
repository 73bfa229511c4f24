// Declares the x86 vector builtins from the signatures in x86_builtins.def.
#include "frontend/opencl/x86_builtins.h"

#include <algorithm>
#include <string>

#include "frontend/driver/settings.h"
#include "frontend/il/make_types.h"
#include "frontend/opencl/builtins.h"
#include "frontend/opencl/predeclared_types.h"
#include "frontend/preproc/predefined_macros.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

struct an_x86_row {
  an_sse_level level;
  std::string_view signature;
  std::string_view names;
};

constexpr an_x86_row x86_rows[] = {
#define X86(level, signature, names) {level, signature, names},
#include "frontend/opencl/x86_builtins.def"
};

struct a_feature_macro {
  an_sse_level level;
  std::string_view name;
};

constexpr a_feature_macro feature_macros[] = {
    {sse_mmx, "__MMX__"},     {sse_1, "__SSE__"},  {sse_1, "__SSE_MATH__"},  {sse_2, "__SSE2__"},
    {sse_2, "__SSE2_MATH__"}, {sse_3, "__SSE3__"}, {sse_ssse3, "__SSSE3__"}, {sse_4_1, "__SSE4_1__"},
    {sse_4_2, "__SSE4_2__"},  {sse_5, "__SSE5__"}, {sse_avx, "__AVX__"},
};

struct a_machine_mode {
  std::string_view name;
  an_element_code element;
};

constexpr a_machine_mode machine_modes[] = {{"qi", ec_char}, {"hi", ec_short}, {"si", ec_int},
                                            {"di", ec_long}, {"sf", ec_float}, {"df", ec_double}};
constexpr size_t mode_name_length = 2;
constexpr int avx_char_width = 32;

// Each level has those below it, but AVX succeeded SSE 4.2 and not SSE 5.
bool has_level(an_sse_level level) {
  return level == sse_5 ? settings.kiv_opencl_sse_level == sse_5 : settings.kiv_opencl_sse_level >= level;
}

bool take_prefix(std::string_view& text, std::string_view prefix) {
  if (text.substr(0, prefix.size()) != prefix) return false;
  text.remove_prefix(prefix.size());
  return true;
}

// "void", a scalar's name, or a vector's: "v", the width and the element's machine mode.
a_type* named_type(std::string_view name) {
  if (name == "void") return void_type();
  for (int code = ec_char; code <= ec_double; ++code)
    if (name == opencl_get_basetype_name(opencl_scalar_type(code))) return opencl_scalar_type(code);

  const std::string_view mode_name = name.substr(name.size() - mode_name_length);
  const a_machine_mode* mode =
      std::find_if(std::begin(machine_modes), std::end(machine_modes),
                   [=](const a_machine_mode& each) { return each.name == mode_name; });
  return get_vector_type(opencl_scalar_type(mode->element), std::stoi(std::string(name.substr(1))));
}

a_type* take_type(std::string_view& text) {
  const a_type_qualifier_set qualifiers = take_prefix(text, "const ") ? TQ_CONST : TQ_NONE;
  const size_t length = text.find_first_of("*,()");
  a_type* type = named_type(text.substr(0, length));
  text.remove_prefix(length);
  return take_prefix(text, "*") ? make_pointer_type(f_make_qualified_type(type, qualifiers)) : type;
}

// "result(parameter, parameter)"
a_type* routine_type_for(std::string_view signature) {
  a_type* type = make_routine_type(take_type(signature));
  take_prefix(signature, "(");
  while (signature != ")") {
    add_param_type(type, take_type(signature));
    take_prefix(signature, ", ");
  }
  return type;
}

void enter_x86_row(const an_x86_row& row) {
  for_each_word(row.names, [&](std::string_view name) {
    enter_opencl_builtin_nonoverloaded(std::string("__builtin_ia32_").append(name),
                                       routine_type_for(row.signature), bfk_x86_vector);
  });
}

// Two vectors, and for each lane of the result its number in them.
void enter_shufflevector_builtins() {
  constexpr std::string_view name = "__builtin_shufflevector";
  for (int code = ec_char; code <= ec_double; ++code) {
    for (const int width : {2, 4, 8, 16}) {
      a_type* vector = opencl_get_vectortype(opencl_scalar_type(code), width);
      a_type* type = make_routine_type(vector, {vector, vector});
      for (int lane = 0; lane < width; ++lane) add_param_type(type, integer_type(ik_int));
      enter_builtin_instance(name, std::string(name) + "_v" + opencl_get_mangledtype_name(vector), type,
                             bfk_shufflevector);
    }
  }
}

void enter_char32() {
  a_type* char32 = enter_opencl_typedef("char32", get_vector_type(integer_type(ik_char), avx_char_width));
  a_type* type = make_routine_type(char32);
  routine_type_info(type)->has_ellipsis = true;
  enter_opencl_builtin_nonoverloaded("as_char32", type, bfk_as);
}

}  // namespace

void enter_x86_vector_builtins() {
  if (settings.kiv_opencl_sse_level == sse_none && !settings.kiv_enable_clang) return;
  for (const a_feature_macro& macro : feature_macros)
    if (has_level(macro.level)) enter_predef_macro("", macro.name);
  for (const an_x86_row& row : x86_rows)
    if (has_level(row.level)) enter_x86_row(row);
  if (settings.kiv_opencl_sse_level == sse_4_2 || settings.kiv_opencl_sse_level == sse_avx)
    enter_opencl_builtin_nonoverloaded("__builtin_popcount", routine_type_for("int(uint)"),
                                       bfk_builtin_popcount);
  enter_shufflevector_builtins();
  if (settings.kiv_opencl_sse_level == sse_avx && settings.kiv_opencl_language_version != opencl_none)
    enter_char32();
}

}  // namespace fe
