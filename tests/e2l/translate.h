#pragma once
#include <gtest/gtest.h>

#include "e2l/e2l.h"

// A source through the front end and the translator alone.
struct Translation {
  explicit Translation(const std::string& source, std::vector<std::string> words = {}) {
    words.insert(words.begin(), {"--opencl=1.2", "--march=gpu-64", "--support_all_extensions"});
    status = diz2llvm::openclFrontEnd({words, "t.cl", source}, text, log, &typeInfo);
  }

  // The line of the module's text in which a part stands first.
  std::string lineWith(const std::string& part) const {
    const size_t place = text.find(part);
    if (place == text.npos) return "(none: " + log + ")";
    const size_t start = text.rfind('\n', place) + 1;
    return text.substr(start, text.find('\n', place) - start);
  }
  bool has(const std::string& part) const { return text.find(part) != text.npos; }

  int status;
  std::string text, log, typeInfo;
};
