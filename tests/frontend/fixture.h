// Runs a source through the front end, without a translator behind it.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "frontend/frontend.h"

namespace fe::test {

using Options = std::vector<std::string>;

struct Compiled {
  an_exit_status status;
  std::string log;  // of the file "test.cl"; each message has its number, and its text on one line
  std::string il;   // the finished IL as text; empty unless the program compiled

  // The messages in short: "3: error 20; 7: warning 177". One without a line has 0.
  std::string messages() const;
};

// Sources that are read behind the one that is compiled.
using SecondarySources = std::vector<a_secondary_source>;

// The target has all extensions. `inspect` is called where a back end would be, on the run's thread;
// `change_settings` when the options have been read.
Compiled compile(const std::string& source, const Options& options = {},
                 const std::function<void()>& inspect = {}, const std::function<void()>& change_settings = {},
                 const SecondarySources& secondary = {});

// With no other options than these.
Compiled compileWithOnly(const std::string& source, const Options& options,
                         const std::function<void()>& inspect = {},
                         const std::function<void()>& change_settings = {},
                         const SecondarySources& secondary = {});

}  // namespace fe::test
