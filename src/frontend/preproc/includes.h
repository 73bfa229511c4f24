// Finds included files, and enters and leaves them.
#pragma once

#include <deque>
#include <string>
#include <vector>

namespace fe {

struct a_source_file;

struct an_include_directory {
  std::string name;
  bool is_system = false;
};

// What the options have said.
struct the_include_options {
  std::vector<an_include_directory> search_path;
  size_t first_for_angle_brackets = 0;  // those before it serve only quoted names
  bool search_beside_includer = true;
  std::vector<std::string> suffixes{"", ".stdh"};  // tried for a name without one
  std::vector<std::string> macro_preincludes;
  std::deque<std::string> preincludes;
};

// Appends the system's directory. For GNU, drops those of the user that repeat a system directory.
void complete_include_search_path();

// Starts on the source, whose quoted includes are looked for in the working directory first.
void open_primary_source(std::string_view text);

// At the end of the current file: goes back to its includer. False if the source ends here.
bool leave_source_file();

// Where the tokens of an inclusion came from a precompiled header.
void leave_precompiled_inclusion();

void proc_include_directive(bool is_include_next);
// Microsoft's: what a type library declares has been written into a header, which an option's directory has.
void proc_import_directive();
void proc_using_directive();  // of an assembly

// For the end of the source: enters the file that defines the header's templates, once. It has the header's
// name with another suffix, and lies in the header's directory or on the search path. False if there is none.
bool enter_definitions_for(const a_source_file& header);

}  // namespace fe
