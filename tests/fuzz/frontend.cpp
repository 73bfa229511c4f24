// The entry point for libFuzzer that only parses. It starts no LLVM, so it tries many more programs than the
// other one. An input's first letter chooses the language. Most inputs are made by moving tokens about, as
// random bytes seldom get past the scanner.
#include "frontend/frontend.h"

#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <random>

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t max_size);

namespace {

// What follows "-x clc++", and what "-Wf," words make of it.
const std::vector<std::string> kLanguages[] = {
    {"--c++"},
    {"--c++", "--c++11"},
    {"--c++", "--g++"},
    {"--c++", "--g++", "--c++11"},
    {"--c++", "--strict"},
    {"--c++", "--microsoft"},
    {"--c++", "--microsoft_version=1600", "--c++11"},
    {"--c++", "--cfront_3.0"},
    {"--c++", "--opencl=0", "--exceptions"},
    {"--c++", "--opencl=0", "--exceptions", "--g++", "--c++11"},
    {"--c++", "--opencl=0", "--instantiate=all", "--dep_name"},
    {"--opencl=1.2"},
};

std::vector<std::string> tokensOf(std::string_view text) {
  const auto isWord = [](char c) { return std::isalnum(uint8_t(c)) || c == '_'; };
  std::vector<std::string> tokens;
  for (size_t i = 0; i < text.size(); ++i) {
    if (i > 0 && isWord(text[i]) && isWord(text[i - 1]))
      tokens.back() += text[i];
    else
      tokens.emplace_back(1, text[i]);
  }
  return tokens;
}

}  // namespace

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize, unsigned seed) {
  std::minstd_rand random(seed);
  std::vector<std::string> tokens = tokensOf({reinterpret_cast<const char*>(data), size});
  if (tokens.size() < 3 || random() % 4 == 0) return LLVMFuzzerMutate(data, size, maxSize);
  for (size_t changes = 1 + random() % 3; changes > 0 && tokens.size() > 2; --changes) {
    const size_t length = 1 + random() % 4, place = 1 + random() % (tokens.size() - 1);
    const auto first = tokens.begin() + place;
    const auto end = first + std::min(length, tokens.size() - place);
    const size_t other = 1 + random() % (tokens.size() - 1);
    switch (random() % 4) {
      case 0:
        tokens.erase(first, end);
        break;
      case 1: {
        const std::vector<std::string> copies(first, end);
        tokens.insert(tokens.begin() + other, copies.begin(), copies.end());
        break;
      }
      case 2:
        *first = tokens[other];
        break;
      default:
        std::swap(*first, tokens[other]);
    }
  }
  std::string text;
  for (const std::string& token : tokens) text += token;
  text.resize(std::min(text.size(), maxSize));
  std::memcpy(data, text.data(), text.size());
  return text.size();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  const size_t language = (data[0] - 'a') & 0xFF;
  if (language >= std::size(kLanguages)) return -1;
  const std::string_view program(reinterpret_cast<const char*>(data) + 1, size - 1);
  std::string log;
  fe::dizcpfe({kLanguages[language], "fuzz.cl", program, [] {}}, log);
  if (std::getenv("KCL_FUZZ_LOG")) std::puts(log.c_str());
  return 0;
}
