// The front end's one entry: OpenCL C in, IL for a back end out.
#pragma once

#include <functional>
#include <string>
#include <vector>

namespace fe {

enum an_exit_status : int {
  exit_compiled = 0,  // perhaps with warnings
  exit_errors = 2,
  exit_terminated = 4,
};

// A source that is read in the same run behind the one that is compiled: it defines templates which that
// declares with `export`, or is only compared with it.
struct a_secondary_source {
  std::string source_name;
  std::string_view source;
  std::vector<std::string> options;  // its "-D", "-U" and "-I"; those of the compilation don't count for it
};

struct a_named_source {
  std::string source_name;
  std::string_view source;
};

struct a_compilation {
  std::vector<std::string> options;  // the words of a command line, without a program or a source file
  std::string source_name;           // for messages and __FILE__; no file of this name is opened
  std::string_view source;
  // Is handed a program without errors, on the run's thread, while `il_header`, the settings and the kernel
  // data are alive. It may report messages as the front end does; its errors fail the run.
  std::function<void()> back_end;
  // Is called when the options have been read, and may change settings that no option reaches.
  std::function<void()> change_settings = {};
  std::vector<a_secondary_source> secondary_sources = {};
  // Are compiled after the first, each by itself. Behind one with errors the back end isn't called again.
  std::vector<a_named_source> further_sources = {};
};

// Compiles on a thread that no other run uses, so that runs share nothing and may overlap. Whatever the run
// has to say is appended to `log`. An exception of the back end's own passes through. The status is that of
// the worst source, and a fatal message ends them all.
an_exit_status dizcpfe(const a_compilation& compilation, std::string& log);

}  // namespace fe
