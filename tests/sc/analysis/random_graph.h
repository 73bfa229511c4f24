#pragma once
#include <random>
#include <string>

// The text of a graph without any order in it: loops with several entries, blocks that nothing leads to or
// that lead nowhere. The last block is the exit. `code` gives each block's instructions.
template <class Code>
std::string RandomGraph(std::mt19937& random, uint32_t blocks, Code&& code) {
  std::string text;
  for (uint32_t i = 0; i + 1 < blocks; ++i) {
    const uint32_t first = 1 + random() % (blocks - 1);
    const uint32_t second = 1 + random() % (blocks - 1);
    text += "B" + std::to_string(i) + " -> B" + std::to_string(first);
    if (second != first) text += ", B" + std::to_string(second);
    text += "\n";
    text += code();
  }
  text += "B" + std::to_string(blocks - 1) + "\n";
  return text += code();
}
