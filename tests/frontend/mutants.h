// Damages good sources systematically.
#pragma once

#include <regex>
#include <string>
#include <vector>

namespace fe::test {

// The source with one token left out, written twice or exchanged with the next, for each token that the
// stride meets.
inline std::vector<std::string> mutantsOf(const std::string& source, size_t stride) {
  const std::regex token(R"(\w+|::|<<|>>|&&|[^\w\s])");
  std::vector<std::string> mutants;
  size_t count = 0;
  for (std::sregex_iterator i(source.begin(), source.end(), token), end; i != end; ++i) {
    if (count++ % stride != 0) continue;
    const std::string text = i->str();
    const size_t start = i->position(), behind = start + text.size();
    mutants.push_back(source.substr(0, start) + source.substr(behind));
    mutants.push_back(source.substr(0, behind) + ' ' + source.substr(start));
    const auto next = std::next(i);
    if (next != end)
      mutants.push_back(source.substr(0, start) + next->str() + ' ' + text +
                        source.substr(next->position() + next->length()));
  }
  return mutants;
}

}  // namespace fe::test
