// Every instance of every builtin, as the front end declares it.
#pragma once

#include <string>
#include <vector>

#include "frontend/fixture.h"

namespace fe::test {

struct BuiltinInstance {
  std::string name;
  std::string linkName;
  std::string result;
  std::vector<std::string> parameters;

  // The source of a function that hands its parameters to the instance and returns the result.
  std::string caller(const std::string& callerName) const;
};

// Enables the extensions that bring builtins, but for those of the region space, which no source can name.
extern const char kEnableBuiltinExtensions[];

// Those with a fixed number of parameters that a source with the extensions above can call.
std::vector<BuiltinInstance> allBuiltinInstances(Options options);

}  // namespace fe::test
