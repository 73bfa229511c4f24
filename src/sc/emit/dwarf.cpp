// Debug sections end a text with a zero byte.
#include "sc/emit/dwarf.h"

namespace sc {

namespace llvm_sc {

void WriteCString(kcl::ByteWriter& out, std::string_view text) {
  out.writeText(text.substr(0, text.find('\0')));
  out.write(uint8_t{0});
}

std::string ReadCString(kcl::ByteReader& in) {
  std::string text;
  while (const char c = in.read<char>()) text += c;
  return text;
}

}  // namespace llvm_sc

}  // namespace sc
