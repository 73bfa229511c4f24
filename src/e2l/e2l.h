// OpenCL C in, an LLVM module out: the front end with the translator as its back end.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "frontend/frontend.h"

namespace diz2llvm {

struct FrontEndCommand {
  std::vector<std::string> words;  // the front end's options
  std::string sourceName;          // for messages, __FILE__ and the module; no such file is opened
  std::string_view source;
  // Is called when the options have been read, and may change settings that no option reaches.
  std::function<void()> changeSettings = {};
  std::vector<fe::a_secondary_source> secondarySources = {};  // they are read in the same run
  bool namesValues = true;  // of LLVM's values, only variables, functions and kernels' parameters need names
};

// Appends the words of a text of options for the front end. False when a quote stays open.
bool splitOptions(std::string_view text, std::vector<std::string>& words);

// Compiles on a large stack and gives the front end's status: 0, or 2 after errors, or 4 when the run
// was cut short. `output` receives the module as bitcode or text, `typeInfo` the types of the kernels'
// arguments if the options ask for them; messages are appended to `log`.
int openclFrontEnd(const FrontEndCommand& command, std::string& output, std::string& log,
                   std::string* typeInfo = nullptr);

}  // namespace diz2llvm
