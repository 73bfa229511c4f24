// A hash of texts that is the same in every run (FNV-1a), for files and names that runs share.
#pragma once

#include <cstdint>
#include <string_view>

namespace fe {

constexpr uint64_t hash_of_no_text = 0xcbf29ce484222325;

constexpr uint64_t text_hash(std::string_view text, uint64_t hash_before = hash_of_no_text) {
  for (const char c : text) hash_before = (hash_before ^ static_cast<unsigned char>(c)) * 0x100000001b3;
  return hash_before;
}

}  // namespace fe
