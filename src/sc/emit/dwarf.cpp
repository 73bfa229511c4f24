#include "sc/emit/dwarf.h"

// A LEB128 number has seven bits in each byte, the lowest first; the eighth says that more follow.

namespace llvm_sc {

namespace {

// The last byte's upper bit, 0x40, is the sign of a signed number.
uint64_t ReadLEB128(kcl::ByteReader& in, bool isSigned) {
  uint64_t value = 0;
  uint32_t shift = 0;
  uint8_t byte;
  do {
    byte = in.read<uint8_t>();
    if (shift >= 64) continue;
    value |= uint64_t{byte & 0x7fu} << shift;
    shift += 7;
  } while (byte & 0x80);
  return isSigned && (byte & 0x40) && shift < 64 ? value | ~uint64_t{0} << shift : value;
}

}  // namespace

void WriteULEB128(kcl::ByteWriter& out, uint64_t value) {
  for (; value >= 0x80; value >>= 7) out.write(static_cast<uint8_t>(value | 0x80));
  out.write(static_cast<uint8_t>(value));
}

void WriteSLEB128(kcl::ByteWriter& out, int64_t value) {
  for (; value < -0x40 || value >= 0x40; value >>= 7) out.write(static_cast<uint8_t>(value | 0x80));
  out.write(static_cast<uint8_t>(value & 0x7f));
}

void WriteCString(kcl::ByteWriter& out, std::string_view text) {
  out.writeText(text.substr(0, text.find('\0')));
  out.write(uint8_t{0});
}

uint64_t ReadULEB128(kcl::ByteReader& in) { return ReadLEB128(in, false); }
int64_t ReadSLEB128(kcl::ByteReader& in) { return static_cast<int64_t>(ReadLEB128(in, true)); }

std::string ReadCString(kcl::ByteReader& in) {
  std::string text;
  while (const char c = in.read<char>()) text += c;
  return text;
}

}  // namespace llvm_sc
