// Lists the defaults of all settings, and facts about the target and the host.
#include "frontend/driver/configuration.h"

#include <algorithm>
#include <map>
#include <string>
#include <utility>

#include "frontend/driver/settings.h"
#include "frontend/host/output.h"
#include "frontend/host/scoped_value.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

using an_item_list = std::map<std::string, std::string>;  // an item without a value isn't configured

std::string form_value(std::string_view text) { return '"' + std::string(text) + '"'; }
std::string form_value(const char* text) { return text ? form_value(std::string_view(text)) : ""; }
template <class Number>
std::string form_value(Number number) {
  return std::to_string(static_cast<long long>(number));
}
template <class Value>
std::string form_value(const std::optional<Value>& value) {
  return value ? form_value(*value) : "";
}

std::string name_of_default(std::string name) {
  std::transform(name.begin(), name.end(), name.begin(),
                 [](char c) { return c >= 'a' && c <= 'z' ? char(c - 'a' + 'A') : c; });
  return "DEFAULT_" + name;
}

// As a run without options has them.
void add_default_settings(an_item_list& items) {
  const a_scoped_value defaults(settings, a_settings());
  settings.gcc_mode = true;
#define SETTING(type, name, value)
#define LANGUAGE_SETTING(name, value, option) settings.name = value;
#define DERIVED_SETTING(name, value) settings.name = value;
#include "frontend/driver/settings.def"
#define SETTING(type, name, value) items[name_of_default(#name)] = form_value(settings.name);
#define LANGUAGE_SETTING(name, value, option) SETTING(bool, name, value)
#define DERIVED_SETTING(name, value) SETTING(bool, name, value)
#include "frontend/driver/settings.def"
}

}  // namespace

void dump_configuration() {
  an_item_list items = {
      {"ABI_CHANGES_FOR_ARRAY_NEW_AND_DELETE", "1"},
      {"BITS_IN_AN_INTEGER_VALUE", "64"},
      {"DEFAULT_GNU_COMPATIBILITY", "1"},
      {"DEFAULT_INCLUDE_FILE_SUFFIX_LIST", "\"::stdh:\""},
      {"DEFAULT_TMPDIR", "\"/tmp\""},
      {"DEFAULT_USR_INCLUDE", "\"/usr/include\""},
      {"FILE_NAME_FOR_STDIN", "\"-\""},
      {"IL_VERSION_NUMBER", "\"4.4\""},
      {"PREDEFINED_MACRO_FILE_NAME", "\"predefined_macros.txt\""},
      {"TARG_CHAR_BIT", form_value(targ_char_bit)},
      {"TARG_MAXIMUM_INTRINSIC_ALIGNMENT", form_value(targ_maximum_intrinsic_alignment)},
      {"TARG_MAXIMUM_PACK_ALIGNMENT", form_value(targ_maximum_pack_alignment)},
      {"TARG_SIZEOF_LONG", form_value(targ_sizeof_long)},
      {"TARG_SIZEOF_POINTER", form_value(targ_sizeof_pointer)},
      {"WRITE_SIGNOFF_MESSAGE", "1"},
  };
  add_default_settings(items);
  f_error->print(
      "/* Configuration data for DIZ C/C++ Front End */\n/* version 4.4, built on %s at %s. */\n\n", __DATE__,
      __TIME__);
  for (const auto& [name, value] : items)
    value.empty() ? f_error->print("/*      %s not defined */\n", name.c_str())
                  : f_error->print("#define %s %s\n", name.c_str(), value.c_str());
}

}  // namespace fe
