// Lines of a listing on their way to the client.
#include "sc/dump/older/text.h"

namespace sc::older {

void LineWriter::EndLine(const std::string& text) {
  line_ += text;
  DumpPrint(out_, "%s\n", line_.c_str());
  line_.clear();
}

void LineWriter::PrintOnOwnLine(const std::string& text) { EndLine("\n" + text); }

}  // namespace sc::older
