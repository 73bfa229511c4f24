// The include search, and the order in which files follow each other.
#include "frontend/preproc/includes.h"

#include <algorithm>
#include <cstdlib>
#include <unordered_map>
#include <unordered_set>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/lex/input.h"
#include "frontend/lex/lexer.h"
#include "frontend/preproc/conditionals.h"
#include "frontend/preproc/directives.h"
#include "frontend/preproc/expansion.h"
#include "frontend/preproc/listings.h"
#include "frontend/preproc/macros.h"
#include "frontend/preproc/microsoft_pragmas.h"
#include "frontend/preproc/pragma_recording.h"
#include "frontend/preproc/precompiled_headers.h"
#include "frontend/preproc/stdarg_header.h"
#include "frontend/symbols/symbol_table.h"
#include "support/text.h"

namespace fe {
namespace {

the_include_options& options() { return run_state<the_include_options>(); }

// The primary source is the bottom of the stack, so a preincluded file doesn't count as part of
// it.
bool in_primary_source() { return input_stack().size() == 1; }

// Those that serve quoted names before the search path does: the current file's, and with an option also
// those of the files that include it.
std::vector<std::string_view> directories_of_includers() {
  const std::vector<an_input>& inputs = input_stack();
  if (!options().search_beside_includer || inputs.empty()) return {};
  const size_t count = settings.stack_referenced_include_directories ? inputs.size() : 1;
  std::vector<std::string_view> directories;
  // Runs from the innermost file outwards. With three inputs and a count of 1 it yields only depth
  // 2; with a count of 3 it yields 2, 1 and 0. The primary source stands for an empty directory,
  // whatever its own path says.
  for (size_t depth = inputs.size(); depth-- > inputs.size() - count;)
    directories.push_back(depth == 0 ? "" : directory_of(inputs[depth].path));
  return directories;
}

void trace_search_path(std::string_view event, std::string_view name = {}, std::string_view end = "\n") {
  db_trace("incl_search_path", [&] {
    std::string text = std::string(event).append(name).append(end);
    for (const std::string_view directory : directories_of_includers())
      text.append("  ").append(directory) += '\n';
    for (const an_include_directory& directory : options().search_path) text += "  " + directory.name + '\n';
    return text;
  });
}

// `behind_current_file` serves `#include_next`; `nowhere_else` takes the name as a complete path.
enum class a_search_start { beside_includer, angle_brackets, behind_current_file, nowhere_else };

// One object serves one name, which it only refers to, so the text must outlive it. A search fills
// `found_` step by step, and the caller's input is touched only on success.
class an_include_search {
 public:
  explicit an_include_search(std::string_view name) : name_(name) {}

  // The input is not yet on the stack. False after a message.
  bool find(a_search_start start, an_input& input) {
    if (!search(start)) {
      // When the run only preprocesses, a missing file need not end it, provided that output is
      // written or the mode isn't GNU's. Otherwise the error is a catastrophe.
      const bool may_be_missing =
          settings.do_preprocessing_only && (settings.generate_pp_output || !is_gnu());
      file_open_error(may_be_missing ? es_discretionary_error : es_catastrophe, ec_source, name_, failure_);
      return false;
    }
    input = found_;
    return true;
  }

  // The same without a message.
  bool look(a_search_start start, an_input& input) {
    if (!search(start)) return false;
    input = found_;
    return true;
  }

 private:
  bool search(a_search_start start) {
    // A header found beside its includer is a system header if the current file is one. A hit on
    // the search path replaces this with the directory's own mark.
    found_.is_system_header = curr_input->is_system_header;
    if (kcl::startsWith(name_, "/") || start == a_search_start::nowhere_else)
      return try_path(std::string(name_));
    if (start == a_search_start::beside_includer) {
      const std::vector<std::string_view> directories = directories_of_includers();
      if (std::any_of(directories.begin(), directories.end(),
                      [&](std::string_view directory) { return try_directory(directory); }))
        return true;
    }
    const std::vector<an_include_directory>& path = options().search_path;
    // For `#include_next` this may lie behind the last directory. In a path of three, a file found
    // at index 2 has 3 as its next directory, and the search ends as if the path were empty.
    const size_t first = first_directory(start);
    if (first >= path.size()) catastrophe(ec_empty_include_search_path, {name_});
    for (size_t i = first; i < path.size(); ++i) {
      if (!try_directory(path[i].name)) continue;
      found_.is_system_header = path[i].is_system;
      // Lets an `#include_next` in the found file go on behind this directory instead of finding
      // the same file again.
      found_.next_search_directory = i + 1;
      return true;
    }
    return false;
  }

  static size_t first_directory(a_search_start start) {
    // The directories in front of `first_for_angle_brackets` serve quoted names only.
    if (start == a_search_start::behind_current_file) return curr_input->next_search_directory;
    return start == a_search_start::angle_brackets ? options().first_for_angle_brackets : 0;
  }

  // A name without a suffix is tried with each configured suffix in turn, and bare only if an
  // empty one is among them. A name with a suffix is tried just as it stands.
  bool try_directory(std::string_view directory) {
    const std::string path = combine_dir_and_file_name(directory, name_);
    if (!suffix_of(name_).empty()) return try_path(path);
    return std::any_of(options().suffixes.begin(), options().suffixes.end(),
                       [&](const std::string& suffix) { return try_path(path + suffix); });
  }

  bool try_path(const std::string& path) {
    an_open_failure failure;
    found_.contents = read_source_file(path, failure);
    // The input outlives the search, and `path` doesn't, hence the copy.
    if (found_.contents) found_.path = copy_string(path);
    // A file that is there but can't be read tells more than the places where there is none.
    if (failure.reason != an_open_failure::missing) failure_ = failure;
    return found_.contents;
  }

  std::string_view name_;
  an_input found_;
  // The last failure that was more than a missing file; find reports it if no directory has the
  // file.
  an_open_failure failure_;
};

// Completes the input before it is pushed, because include_file reads the source file back through
// `curr_input`. Every entry gets a record of its own, even if the same file is entered again.
void enter_file(an_input input, bool is_include) {
  a_source_file* file = alloc_record<a_source_file>();
  file->file_name = input.path;
  file->is_include_file = is_include;
  file->from_system_include_dir = input.is_system_header;
  input.source_file = file;
  // The depth outside this file, so that the conditionals it opens can be told from those of its
  // includers.
  input.base_pp_if_stack_depth = pp_if_stack_depth();
  if (!is_include) il_header.primary_source_file = file;
  list_dependency(input.path);
  const std::string_view directory = directory_of(input.path);
  if (is_include) trace_search_path("push_primary_include_search_dir: pushing ", directory);
  push_input_stack(input);
  if (is_include) trace_search_path("push_primary_include_search_dir: after pushing ", directory);
  trace_search_path("push_input_stack: search path after pushing ", input.path, ":\n");
}

void leave_file() {
  const std::vector<an_input>& inputs = input_stack();
  // Taken before the pop, while the file returned to is still the last but one. With two inputs
  // that is the primary source, which again stands for an empty directory.
  const std::string_view directory = inputs.size() > 2 ? directory_of(inputs[inputs.size() - 2].path) : "";
  trace_search_path("pop_primary_include_search_dir: popping to ", directory);
  pop_input_stack();
  trace_search_path("pop_primary_include_search_dir: after popping to ", directory);
  trace_search_path("pop_input_stack: include search path after popping:");
}

// By their files.
struct the_included_headers {
  // enter_definitions_for takes a header's name out when it asks for its definitions.
  std::unordered_map<const a_source_file*, std::string> names;  // as written
  // Files entered so far, so that enter_definitions_for doesn't enter one of them as a header's
  // definitions.
  std::unordered_set<const a_file_contents*> contents;
};

// False if nothing is entered.
bool include_file(std::string_view name, a_search_start start) {
  an_input input;
  if (!an_include_search(name).find(start, input)) return false;
  list_included_file(input.path);
  // Can be decided only after the search, since the guard and the `once` mark belong to the file's
  // contents. The file has been listed as included by then, even if it isn't entered.
  const bool is_suppressed =
      input.contents->once || (input.contents->guard && find_defined_macro(input.contents->guard));
  db_trace("ssiof", [&] {
    return "suppress_subsequent_include_of_file: " + std::string(name) +
           (is_suppressed ? ": yes\n" : ": no\n");
  });
  if (is_suppressed) return false;
  // Only inclusions made directly by the primary source can be taken over by a precompiled header.
  // One that is counts as entered, and leave_precompiled_inclusion goes on from its end.
  if (pch_session && in_primary_source() && enter_precompiled_inclusion(input)) return true;
  enter_file(input, true);
  // `curr_input` is the new file only after enter_file has pushed it.
  run_state<the_included_headers>().names[curr_input->source_file] = name;
  run_state<the_included_headers>().contents.insert(input.contents);
  return true;
}

// Reads each file to its end and drops its tokens, so that just the effects of its directives
// remain.
void process_macro_preincludes() {
  for (const std::string& name : options().macro_preincludes) {
    if (!include_file(name, a_search_start::beside_includer)) continue;
    // Makes leave_source_file answer false at the file's end. The loop below then sees the end of
    // the source instead of running on into the primary source, and the file is left here.
    curr_input->macros_only = true;
    while (next_expanded_token().kind != tok_end_of_source) {
    }
    leave_file();
  }
}

void push_next_preinclude_file() {
  for (std::deque<std::string>& names = options().preincludes; !names.empty();) {
    const bool entered = include_file(names.front(), a_search_start::beside_includer);
    // Stays behind the call, which only refers to the name in the queue.
    names.pop_front();
    if (entered) return;
  }
}

// Leaves OpenCL's words alone, which are macros here, but not for those who name files `<config/local.h>`.
class a_header_name_guard {
 public:
  a_header_name_guard() {
    for (const char* word : {"global", "constant", "local", "private", "read_only", "write_only"}) {
      const a_symbol* symbol = find_macro_symbol(find_symbol_header(word));
      a_macro_def* macro = symbol ? symbol->macro : nullptr;
      // A macro that the program has defined otherwise keeps its meaning; only one that turns
      // `local` into `__local` is held back. One that is being expanded already is left out, since
      // the destructor would switch it on too early.
      if (!macro || macro->is_expanding || macro->replacement.size() != 1 ||
          macro->replacement[0].token.text() != std::string("__") + word)
        continue;
      // While this is set, next_unexpanded_token makes the word inert when it comes out of a
      // macro's replacement, so that it keeps its spelling.
      macro->is_expanding = true;
      words_.push_back(macro);
    }
  }
  ~a_header_name_guard() {
    for (a_macro_def* macro : words_) macro->is_expanding = false;
  }
  // A copy would switch the macros on again while the original still needs them off.
  a_header_name_guard(const a_header_name_guard&) = delete;
  a_header_name_guard& operator=(const a_header_name_guard&) = delete;

 private:
  std::vector<a_macro_def*> words_;
};

// The name with its delimiters; empty if there is none. It may come from macros.
std::string scan_directive_header_name() {
  const std::optional<a_pp_token> written = lex_header_name();
  std::optional<a_header_name_guard> guard;
  // Needed only when the name comes from macros; a name written out in the directive is never
  // expanded.
  if (!written) guard.emplace();
  a_pp_token token = written ? *written : next_expanded_token();
  // Messages about the file now point at its name. Callers that want the directive's own position
  // save it beforehand.
  error_position = token.position;
  // A literal with a prefix, such as L"a.h", starts with another character and is no header name.
  if (written || (token.kind == tok_string_literal && token.start[0] == '"'))
    return std::string(token.text());
  if (token.kind != tok_lt) return {};

  a_pp_token_list tokens{token};
  while (token.kind != tok_gt) {
    token = next_expanded_token();
    // The line ended before the ">". The empty result makes the callers stop with a message.
    if (token.ends_input()) return {};
    tokens.push_back(token);
  }
  return spell_tokens(tokens);
}

}  // namespace

// Must run after the options have added their directories, since the standard one goes last. In
// newer GNU modes, an ordinary directory that is also a system one is then dropped, so that its
// headers are found under the system entry.
void complete_include_search_path() {
  std::vector<an_include_directory>& path = options().search_path;
  const char* chosen = std::getenv("USR_INCLUDE");
  path.push_back({chosen ? chosen : "/usr/include", true});
  if (!is_gnu() || settings.gnu_version <= 30299) return;

  for (size_t i = 0; i < path.size();) {
    const auto repeats = [&](const an_include_directory& other) {
      return other.is_system && is_same_directory(other.name, path[i].name);
    };
    if (path[i].is_system || std::none_of(path.begin(), path.end(), repeats)) {
      ++i;
      continue;
    }
    db_trace("incl_search_path",
             [&] { return "Removing " + path[i].name + ", which duplicates a system incl\n"; });
    diagnostic(ec_incl_dir_both_sys_and_nonsys, path[i].name);
    // The next directory moves to index `i`, so the loop doesn't advance.
    path.erase(path.begin() + i);
    // Keeps the boundary on the same directory. If it is 2 and index 1 goes, it becomes 1; if
    // index 2 itself goes, it stays and means the one that follows.
    if (i < options().first_for_angle_brackets) --options().first_for_angle_brackets;
  }
}

// The primary source is pushed first and the preincluded file on top of it, so the latter is read
// before any of the text. Macro preincludes are read completely before precompiled headers start.
void open_primary_source(std::string_view text) {
  an_input input;
  input.contents = alloc_record<a_file_contents>(text);
  input.path = settings.primary_source_file_name;
  enter_file(input, false);
  process_macro_preincludes();
  start_precompiled_headers(text);
  push_next_preinclude_file();
}

void leave_precompiled_inclusion() { push_next_preinclude_file(); }

// True if reading goes on in the file below or in another preincluded one. At the end of the
// primary source or of a macro preinclude it is false, and the input stays on the stack.
bool leave_source_file() {
  // Comes before the file is popped, while the current input is still the one whose conditionals
  // are checked.
  verify_that_all_pp_ifs_were_closed();
  if (in_primary_source() || curr_input->macros_only) return false;
  leave_file();
  // Back in another header nothing else is due. Preincluded files follow each other only at the
  // level of the primary source.
  if (!in_primary_source()) return true;
  if (pch_session) leave_inclusion();
  push_next_preinclude_file();
  return true;
}

void proc_include_directive(bool is_include_next) {
  // The primary source wasn't found through the search path, so there is no next directory; the
  // directive is carried out as a plain `#include`.
  if (is_include_next && in_primary_source()) {
    diagnostic(ec_include_next_in_primary_source_file);
    is_include_next = false;
  }
  const a_source_position position = error_position;
  const std::string header_name = without_include_alias(scan_directive_header_name());
  // The delimiters count, so this catches `<>` and `""` as well as the empty string for no name.
  if (header_name.size() <= 2) catastrophe(ec_exp_file_name);
  // The rest of the line belongs to the current file and has to be read before another one is
  // pushed.
  check_end_of_directive();

  const std::string_view file_name = std::string_view(header_name).substr(1, header_name.size() - 2);
  // No file is opened for this header; a recorded directive takes its place.
  if (is_stdarg_header(file_name))
    return record_pragma(stdarg_directive(file_name), position, a_pragma_form::directive);

  a_search_start start =
      header_name[0] == '<' ? a_search_start::angle_brackets : a_search_start::beside_includer;
  if (is_include_next) start = a_search_start::behind_current_file;
  include_file(file_name, start);
}

// Includes the header generated for a type library: `"lib/foo.dll"` becomes foo.tlh in the import
// directory and is looked for only there. What follows the name on the line is passed over without
// a warning.
void proc_import_directive() {
  const std::string header_name = scan_directive_header_name();
  if (header_name.size() <= 2) catastrophe(ec_exp_file_name);
  skip_rest_of_directive();
  const std::string library(start_of_file_name(header_name.substr(1, header_name.size() - 2)));
  include_file(
      combine_dir_and_file_name(settings.import_dir_name,
                                library.substr(0, library.size() - suffix_of(library).size()) + ".tlh"),
      a_search_start::nowhere_else);
}

void proc_using_directive() {
  const a_source_position position = error_position;
  // Comes before any scanning, so that the line reaches the output as it was written, with its
  // macros unexpanded.
  if (settings.do_preprocessing_only)
    return list_pragma({make_pp_token("#using " + std::string(rest_of_source_line()), position)}, position);
  if (scan_directive_header_name().size() <= 2) catastrophe(ec_exp_file_name);
  skip_rest_of_directive();
  pos_diagnostic(ec_cppcli_not_enabled, position, "#using");
}

// Looks for the source file that belongs to a header and enters it if it wasn't read before. True
// only if a file was entered.
bool enter_definitions_for(const a_source_file& header) {
  the_included_headers& headers = run_state<the_included_headers>();
  const auto found = headers.names.find(&header);
  if (found == headers.names.end()) return false;
  const std::string name = found->second.substr(0, found->second.size() - suffix_of(found->second).size());
  // Each header is tried once, whether or not a file turns up; a second call returns false above.
  headers.names.erase(found);
  const std::string beside_header =
      combine_dir_and_file_name(directory_of(header.file_name), start_of_file_name(name));
  for (const char* suffix : {".c", ".C", ".cpp", ".CPP", ".cxx", ".CXX", ".cc"}) {
    // For "inc/vec.h" found as /proj/inc/vec.h, this tries /proj/inc/vec.c, then inc/vec.c by the
    // usual search, and then both with the next suffix.
    const std::string names[] = {beside_header + suffix, name + suffix};
    for (const std::string& candidate : names) {
      an_input input;
      if (!an_include_search(candidate).look(a_search_start::beside_includer, input)) continue;
      // The insertion comes first, so the file is noted even if one of the other tests rules it
      // out.
      const bool is_known = !headers.contents.insert(input.contents).second || input.contents->once ||
                            std::string_view(input.path) == settings.primary_source_file_name ||
                            (input.contents->guard && find_defined_macro(input.contents->guard));
      if (!is_known) enter_file(input, true);
      // The first file that exists decides. If it is known already, no other suffix is tried.
      return !is_known;
    }
  }
  return false;
}

}  // namespace fe
