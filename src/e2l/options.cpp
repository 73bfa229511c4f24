// From a text of options to the words that the front end reads.
#include "e2l/options.h"

#include "e2l/e2l.h"

namespace diz2llvm {
namespace {

constexpr std::string_view kBlockBegin = "--kiv-options-begin";
constexpr std::string_view kBlockEnd = "--kiv-options-end";

constexpr std::string_view kStandardOptions[] = {
    "-cl-single-precision-constant",
    "-cl-denorms-are-zero",
    "-cl-fp32-correctly-rounded-divide-sqrt",
    "-cl-opt-disable",
    "-cl-mad-enable",
    "-cl-no-signed-zeros",
    "-cl-unsafe-math-optimizations",
    "-cl-finite-math-only",
    "-cl-fast-relaxed-math",
    "-w",
    "-Werror",
    "-cl-kernel-arg-info",
    "-create-library",
    "-enable-link-options",
};

constexpr std::string_view kBlanks = " \t";

// Takes a word off the front of the text. Quotes keep blanks in it; a backslash protects a quote or another
// backslash.
bool takeWord(std::string_view& text, std::string& word) {
  if (text.substr(0, 2) == "\\\"") text.remove_prefix(1);
  bool quoted = false;
  for (; !text.empty() && (quoted || kBlanks.find(text[0]) == kBlanks.npos); text.remove_prefix(1)) {
    if (text[0] == '"') {
      quoted = !quoted;
      continue;
    }
    if (text.substr(0, 2) == "\\\"" || text.substr(0, 2) == "\\\\") text.remove_prefix(1);
    word += text[0];
  }
  return !quoted;
}

}  // namespace

// Both markers have to be there, the end after the beginning, or the whole text stays in
// frontEndOptions and the other members stay empty. For "-a --kiv-options-begin -w
// --kiv-options-end" the front end keeps "-a " and the block is " -w ".
OclOption::OclOption(std::string_view options) : frontEndOptions(options) {
  const size_t begin = options.find(kBlockBegin);
  const size_t end = begin == options.npos ? begin : options.find(kBlockEnd, begin + kBlockBegin.size());
  if (end == options.npos) return;
  internalOptions = options.substr(0, end).substr(begin + kBlockBegin.size());
  // frontEndOptions is still an exact copy of options here, so the positions found there hold.
  frontEndOptions.erase(begin, end + kBlockEnd.size() - begin);

  extendedOptions = internalOptions;
  // Each option is sought as plain text and only its first place is cut out; the blanks around it
  // stay. The list follows the order of the table, and its views point at the table's literals, so
  // they outlive the text.
  for (const std::string_view option : kStandardOptions) {
    const size_t place = extendedOptions.find(option);
    if (place == extendedOptions.npos) continue;
    standardOptionList.push_back(option);
    extendedOptions.erase(place, option.size());
  }
}

bool splitOptions(std::string_view text, std::vector<std::string>& words) {
  const OclOption options(text);
  std::string_view rest = options.frontEndOptions;
  for (size_t start; (start = rest.find_first_not_of(kBlanks)) != rest.npos;) {
    rest.remove_prefix(start);
    // The word is added before it is read, so after an open quote the caller finds the unfinished
    // word at the end of the list.
    if (!takeWord(rest, words.emplace_back())) return false;
  }
  return true;
}

}  // namespace diz2llvm
