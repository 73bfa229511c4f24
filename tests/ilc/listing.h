#pragma once
#include <sstream>
#include <string>

namespace ilc {

// The lines of a listing in which the disassembler has something against the code.
inline std::string ErrorsIn(const std::string& listing) {
  std::istringstream lines(listing);
  std::string errors;
  for (std::string line; std::getline(lines, line);)
    if (line.find("ERROR") != std::string::npos || line.find("Error") != std::string::npos)
      errors += line + "\n";
  return errors;
}

}  // namespace ilc
