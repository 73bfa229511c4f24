#pragma once
#include "support/bytes.h"

// Numbers in as few bytes as they need, as DWARF has them.
namespace kcl {

inline void WriteULEB128(ByteWriter& out, uint64_t value) {
  for (; value >= 0x80; value >>= 7) out.write(static_cast<uint8_t>(value | 0x80));
  out.write(static_cast<uint8_t>(value));
}

inline void WriteSLEB128(ByteWriter& out, int64_t value) {
  for (; value < -0x40 || value >= 0x40; value >>= 7) out.write(static_cast<uint8_t>(value | 0x80));
  out.write(static_cast<uint8_t>(value & 0x7f));
}

// The last byte's upper bit, 0x40, is the sign of a signed number.
inline uint64_t ReadLEB128(ByteReader& in, bool isSigned) {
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

inline uint64_t ReadULEB128(ByteReader& in) { return ReadLEB128(in, false); }
inline int64_t ReadSLEB128(ByteReader& in) { return static_cast<int64_t>(ReadLEB128(in, true)); }

}  // namespace kcl
