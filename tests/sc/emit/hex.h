/*
 * Writes bytes, from a given index on, as two-digit lowercase hex with single spaces between them;
 * an index at or past the end gives an empty string.
 */
#pragma once
#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

// "01 fb 0e"
inline std::string Hex(const std::vector<uint8_t>& bytes, size_t from = 0) {
  std::string text;
  for (size_t i = from; i < bytes.size(); ++i) {
    // Two digits, a space and the terminator fill the four bytes exactly.
    char byte[4];
    std::snprintf(byte, sizeof byte, "%02x ", bytes[i]);
    text += byte;
  }
  return text.empty() ? text : text.substr(0, text.size() - 1);
}
