// The requests of the option "db_ocl", and the traces of entries and exits that obey them.
#include "frontend/host/debug.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <map>
#include <set>
#include <vector>

#include "frontend/host/characters.h"
#include "frontend/host/memory.h"
#include "support/text.h"

namespace fe {
namespace {

// What happens to the debug level inside a function.
struct a_level_request {
  // True for "+=" and "-=", whose number is a change to the level rather than the new level
  // itself.
  bool is_relative = false;
  // Negative only for "-=": "f-=2" is kept as a relative -2.
  int level = 0;
  // Set by a trailing "!", which drops the entry and exit lines but still changes the level.
  bool silent = false;
};

// The `std::less<>` comparators let the sets and maps be searched by a `string_view` or a C string
// without making a `std::string` first.
struct the_debug_requests {
  std::set<std::string, std::less<>> flags;
  std::vector<std::string> names;  // of traced entities
  std::map<std::string, a_level_request, std::less<>> by_function;
};

the_debug_requests& requests() { return run_state<the_debug_requests>(); }

// Leaves `text` untouched when it doesn't match, so that callers can try one alternative after
// another.
bool take(std::string_view& text, std::string_view start) {
  if (!kcl::startsWith(text, start)) return false;
  text.remove_prefix(start.size());
  return true;
}

// The longest run of word characters, which may be empty.
std::string take_name(std::string_view& text) {
  const std::string name(text.begin(), std::find_if_not(text.begin(), text.end(), is_word_char));
  text.remove_prefix(name.size());
  return name;
}

// The 16 bits limit a level to 65535, so negating it later can't overflow an int. On failure
// `level` becomes 0: "70000" is out of range, and its digits are consumed all the same.
bool take_level(std::string_view& text, int& level) {
  uint16_t value = 0;
  const auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), value);
  text.remove_prefix(end - text.data());
  level = value;
  return failure == std::errc();
}

void display_debug_requests() {
  enum an_action { set_level = 1, add_to_level, subtract_from_level, debug_flag, traced_name };
  const auto display = [](const std::string& name, an_action action, int level) {
    f_debug->print("debug request for: %s\naction=%d,  level=%d\n", name.c_str(), action, level);
  };
  for (const auto& [function, request] : requests().by_function) {
    // The sign moves into the action, so "f-=2" is displayed as action 3 with level 2.
    const an_action change = request.level < 0 ? subtract_from_level : add_to_level;
    display(function, request.is_relative ? change : set_level, std::abs(request.level));
  }
  for (const std::string& flag : requests().flags) display(flag, debug_flag, 0);
  for (const std::string& name : requests().names) display(name, traced_name, 0);
}

// name { "," name } ( "=" | "+=" | "-=" ) number [ "!" ]
bool take_level_request(std::string_view& text) {
  // The names are gathered first, and nothing is stored until the whole request has been parsed.
  // "f,g+=2!" stores the same relative, silent 2 for both.
  std::vector<std::string> functions;
  do {
    if (text.empty() || !is_letter(text[0])) return false;
    functions.push_back(take_name(text));
  } while (take(text, ","));

  a_level_request request;
  const bool lowers = take(text, "-");
  request.is_relative = lowers || take(text, "+");
  if (!take(text, "=") || !take_level(text, request.level)) return false;
  if (lowers) request.level = -request.level;
  request.silent = take(text, "!");
  // A later request for the same function replaces the earlier one; they don't add up.
  for (const std::string& function : functions) requests().by_function[function] = request;
  return true;
}

}  // namespace

// Testing `db_active` first spares the lookup, and the making of the tables, in runs without the
// option.
bool debug_flag_is_set(std::string_view name) { return db_active && requests().flags.count(name); }

// Either a number, which sets the level at once, or a list such as "-a,#b,f=2", which sets flag a,
// clears flag b and requests level 2 inside f. Items before a malformed one stay in force.
bool proc_debug_option(std::string_view argument) {
  db_active = true;
  // Looked for now because the loop below consumes the argument.
  const bool is_itself_named = argument.find("proc_debug_option") != argument.npos;
  if (!argument.empty() && is_digit(argument[0])) return take_level(argument, debug_level);
  do {
    if (take(argument, "-")) {
      requests().flags.insert(take_name(argument));
    } else if (take(argument, "#")) {
      requests().flags.erase(take_name(argument));
    } else if (!take_level_request(argument)) {
      return false;
    }
  } while (take(argument, ","));
  if (is_itself_named) display_debug_requests();
  return true;
}

void proc_debug_name_option(std::string_view name) {
  db_active = true;
  requests().names.emplace_back(name);
}

// The name as displays show it may begin with the file of another unit, in brackets, which a traced name
// "[]..." excludes and one that begins with "[" has to repeat. A function's name goes without its parameters,
// unless the traced one has them.
static bool is_traced_name(std::string_view traced, std::string_view name) {
  const bool has_file = kcl::startsWith(name, "[");
  if (kcl::startsWith(traced, "[]")) {
    if (has_file) return false;
    traced.remove_prefix(2);
  } else if (has_file && !kcl::startsWith(traced, "[")) {
    // "[a.c]f" becomes "f". Without a "]", `npos` + 1 wraps to 0 and nothing is removed.
    name.remove_prefix(name.find(']') + 1);
  }
  if (traced.find('(') == traced.npos) name = name.substr(0, name.find('('));
  return traced == name;
}

bool f_db_trace(std::string_view flag, const std::function<std::string()>& display_name) {
  if (!db_active || (!requests().flags.empty() && !debug_flag_is_set(flag))) return false;
  // With no names given, a trace needs at least one flag, and the test above has already found
  // this one among them.
  if (requests().names.empty()) return !requests().flags.empty();
  const std::string name = display_name();
  return std::any_of(requests().names.begin(), requests().names.end(),
                     [&](std::string_view traced) { return is_traced_name(traced, name); });
}

// Setting `name_` is what makes the destructor call `debug_exit`. Only the pointer is kept, so the
// name has to outlive this object.
void a_debug_trace::debug_enter(int level, const char* name) {
  name_ = name;
  saved_level_ = debug_level;
  const auto found = requests().by_function.find(name);
  if (found == requests().by_function.end()) {
    traced_ = debug_level >= level;
    if (traced_) f_debug->print("==> %s\n", name);
    return;
  }
  const a_level_request& request = found->second;
  // At level 3, "f-=2" gives 1 and "f=2" gives 2. A request also overrides `level`: the entry is
  // written however low the debug level is.
  debug_level = request.level + (request.is_relative ? debug_level : 0);
  traced_ = !request.silent;
  if (traced_)
    f_debug->print("==> %s (debug level changed from %d to %d)\n", name, saved_level_, debug_level);
}

void a_debug_trace::debug_exit() {
  if (traced_ && debug_level == saved_level_) {
    f_debug->print("<== %s\n", name_);
  } else if (traced_) {
    f_debug->print("<== %s (debug level changed from %d to %d)\n", name_, debug_level, saved_level_);
  }
  // Done for silent requests too, or the level asked for inside this function would leak into its
  // caller.
  debug_level = saved_level_;
}

}  // namespace fe
