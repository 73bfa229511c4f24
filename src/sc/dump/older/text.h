#pragma once
#include <string>

#include "sc/dump/older/format.h"
#include "sc/dump/output.h"

namespace sc::older {

// Collects a line and gives it to the client when it ends.
class LineWriter {
 public:
  explicit LineWriter(const DumpOutput& out) : out_(out) {}

  void Print(const char* text) { line_ += text; }
  void Print(const std::string& text) { line_ += text; }
  template <class... Arguments>
  void Print(const char* format, Arguments... arguments) {
    line_ += Format(format, arguments...);
  }

  void EndLine(const std::string& text = {});
  // Ends the line that has begun, too.
  void PrintOnOwnLine(const std::string& text);

 private:
  DumpOutput out_;
  std::string line_;
};

}  // namespace sc::older
