// Reads the installation's macros. A line: the modes that have the macro, "yes" if it can't be redefined, its
// name and its value, as in "gcc,!cpp no unix 1".
#include "frontend/preproc/predefined_macro_file.h"

#include <algorithm>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/host/files.h"
#include "frontend/lex/lexer.h"
#include "frontend/preproc/macros.h"
#include "frontend/preproc/predefined_macros.h"
#include "frontend/symbols/symbol_table.h"

namespace fe {
namespace {

// The table is built anew at each call, so it shows the settings as they are while the file is
// read. A name that isn't in it ends the run, so a misspelt mode can't pass for one that is off.
bool has_mode(std::string_view name) {
  const std::pair<std::string_view, bool> modes[] = {
      {"gnu", is_gnu()},
      {"gcc", settings.gcc_mode},
      {"gpp", settings.gpp_mode},
      {"microsoft", settings.microsoft_mode},
      {"strict", settings.strict_ansi_mode},
      {"cpp", is_cplusplus()},
      {"all", true},
  };
  for (const auto& [mode, is_on] : modes)
    if (mode == name) return is_on;
  catastrophe(ec_bad_macro_mode_name, {name});
}

// Compares spellings token by token, so blanks between tokens don't matter: `long  int` equals
// `long int`. With both ends given, lists of different lengths are unequal.
bool has_text(const a_macro_def& macro, std::string_view text) {
  const a_pp_token_list tokens = tokenize(text, {});
  return std::equal(tokens.begin(), tokens.end(), macro.replacement.begin(), macro.replacement.end(),
                    [](const a_pp_token& token, const a_macro_element& element) {
                      return token.text() == element.token.text();
                    });
}

// Takes one line apart from the left. `rest_` begins at a word or is empty whenever a method hands
// over to the next, since each word is removed along with the blanks behind it.
class a_line_reader {
 public:
  a_line_reader(std::string_view line, uint64_t number) : rest_(line), number_(number) { skip_blanks(); }

  void read() {
    if (rest_.empty() || rest_[0] == '#') return;
    // The answer is kept until flag and name have been checked, so a malformed line is refused
    // even in modes that it isn't meant for.
    const bool applies = read_modes();
    const std::string_view flag = read_word();
    if (flag != "yes" && flag != "no") refuse(ec_bad_cannot_redefine_value);
    const std::string_view name = read_word();
    if (name.empty()) refuse(ec_missing_macro_name);
    if (!applies) return;
    // A macro that exists already comes back unchanged. Comparing its text with the line's accepts
    // a repetition and refuses a conflicting value.
    if (!has_text(*enter_predef_macro(rest_, name, flag == "yes")->macro, rest_))
      catastrophe(ec_bad_predef_macro_redef, {name});
    db_trace("predef_macro_entry", [&] {
      return "  macro_name=" + std::string(name) + ", value=" + std::string(rest_) +
             ", mode_value=1, cannot redefine=" + std::string(flag) + '\n';
    });
  }

 private:
  [[noreturn]] void refuse(an_error_code reason) const {
    catastrophe(ec_bad_predef_macro_line, {std::to_string(number_), error_text(reason)});
  }

  void skip_blanks() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t"), rest_.size())); }

  // Up to a blank; the next word follows.
  std::string_view read_word() {
    const std::string_view word = rest_.substr(0, rest_.find_first_of(" \t"));
    rest_.remove_prefix(word.size());
    skip_blanks();
    return word;
  }

  // One of them is enough.
  bool read_modes() {
    // For "gcc,!cpp" the line applies in gcc mode, and also wherever C++ is off. In C++ without
    // gcc mode neither entry holds, and the line is passed over.
    std::string_view modes = read_word();
    if (rest_.empty()) refuse(ec_missing_cannot_redefine_flag);
    // Each further round drops the comma. Behind a trailing comma, as in "gcc,", the next mode is
    // empty and is refused.
    for (bool applies = false;; modes.remove_prefix(1)) {
      std::string_view mode = modes.substr(0, modes.find(','));
      if (mode.empty()) refuse(ec_missing_mode);
      modes.remove_prefix(mode.size());
      const bool wanted = mode[0] != '!';
      if (!wanted) mode.remove_prefix(1);
      // `|=` evaluates has_mode even when an earlier entry has matched, so unknown names are found
      // in any place.
      applies |= has_mode(mode) == wanted;
      if (modes.empty()) return applies;
    }
  }

  std::string_view rest_;
  uint64_t number_;
};

}  // namespace

// Macros keep views of the lines, so the contents of the file have to stay in memory for the rest
// of the run.
void read_predefined_macro_file() {
  const std::string directory = combine_dir_and_file_name(settings.diz_base_directory, "lib");
  const std::string name = combine_dir_and_file_name(directory, "predefined_macros.txt");
  an_open_failure failure;
  const a_file_contents* file = read_source_file(name, failure);
  if (!file) return file_open_error(es_catastrophe, ec_predefined_macro, name, failure);
  std::string_view text = file->text;
  for (uint64_t number = 1; !text.empty(); ++number) {
    const std::string_view line = text.substr(0, text.find('\n'));
    db_trace("predef_macro_entry", [&] { return "Predef macro line: " + std::string(line) + '\n'; });
    a_line_reader(line, number).read();
    // The last line may lack its newline; the smaller number keeps the removal within the text.
    text.remove_prefix(std::min(line.size() + 1, text.size()));
  }
}

}  // namespace fe
