#include "frontend/fixture.h"

#include <cstdlib>
#include <sstream>

#include "frontend/il_text/debug_display.h"

namespace fe::test {
namespace {

// Empty unless the line is the head of a message.
std::string summaryOf(const std::string& line) {
  const size_t number = line.find(" #");
  if (line.empty() || line[0] == ' ' || number == std::string::npos) return {};
  const size_t lineWord = line.find("\", line ");
  const size_t word = line.rfind(' ', number - 1) + 1;
  std::string severity = line.substr(word, number - word);
  severity[0] = std::tolower(severity[0]);
  return std::to_string(lineWord < number ? std::atoi(&line[lineWord + 8]) : 0) + ": " + severity + ' ' +
         std::to_string(std::atoi(&line[number + 2]));
}

}  // namespace

std::string Compiled::messages() const {
  std::string all;
  std::istringstream lines(log);
  for (std::string line; std::getline(lines, line);) {
    const std::string summary = summaryOf(line);
    if (!summary.empty()) all += (all.empty() ? "" : "; ") + summary;
  }
  return all;
}

Compiled compile(const std::string& source, const Options& options, const std::function<void()>& inspect,
                 const std::function<void()>& change_settings, const SecondarySources& secondary) {
  Options all = {"--support_all_extensions", "--display_error_number", "--no_wrap_diagnostics"};
  all.insert(all.end(), options.begin(), options.end());
  return compileWithOnly(source, all, inspect, change_settings, secondary);
}

Compiled compileWithOnly(const std::string& source, const Options& options,
                         const std::function<void()>& inspect, const std::function<void()>& change_settings,
                         const SecondarySources& secondary) {
  Compiled result;
  const auto backEnd = [&] {
    result.il = db_scope(il_header.primary_scope);
    if (inspect) inspect();
  };
  result.status = dizcpfe({options, "test.cl", source, backEnd, change_settings, secondary}, result.log);
  return result;
}

}  // namespace fe::test
