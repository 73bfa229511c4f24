#pragma once
#include <cstddef>
#include <string_view>

// The words of HSAIL text. The longest word that a text begins with counts, whatever follows it.
namespace HSAIL_ASM {

struct WordMatch {
  static constexpr int kNoValue = -1;

  size_t length = 0;  // 0: no word of the list
  int kind = 0;       // ETokens
  int value = kNoValue;
};

WordMatch matchWord(std::string_view text);    // keywords and mnemonics
WordMatch matchSuffix(std::string_view text);  // what follows the underscore of an instruction's suffix
WordMatch matchTargetOption(std::string_view text);
WordMatch matchImageOrder(std::string_view text);
WordMatch matchImageFormat(std::string_view text);

}  // namespace HSAIL_ASM
