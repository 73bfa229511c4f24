// Hash functions for the tables of hash.h.
#include "sc/core/hash.h"

namespace sc {
namespace {

// HashBytes adds its input to three words of state, twelve bytes a round, with mix between rounds
// and finish after the last one to twelve bytes. The integer hashes keep no state and use shifts
// and odd multipliers. The tables pick a bucket by a hash's low bits, so high bits of a key have
// to be brought down. The rotation count must lie between 1 and 31.
constexpr uint32_t rotate(uint32_t value, int by) { return value << by | value >> (32 - by); }

void mix(uint32_t& a, uint32_t& b, uint32_t& c) {
  a -= c, a ^= rotate(c, 4), c += b;
  b -= a, b ^= rotate(a, 6), a += c;
  c -= b, c ^= rotate(b, 8), b += a;
  a -= c, a ^= rotate(c, 16), c += b;
  b -= a, b ^= rotate(a, 19), a += c;
  c -= b, c ^= rotate(b, 4), b += a;
}

void finish(uint32_t& a, uint32_t& b, uint32_t& c) {
  c ^= b, c -= rotate(b, 14);
  a ^= c, a -= rotate(c, 11);
  b ^= a, b -= rotate(a, 25);
  c ^= b, c -= rotate(b, 16);
  a ^= c, a -= rotate(c, 4);
  b ^= a, b -= rotate(a, 14);
  c ^= b, c -= rotate(b, 24);
}

// Up to four bytes as the sum of signed bytes in their places.
uint32_t word(const int8_t* bytes, uint32_t count) {
  uint32_t sum = 0;
  // A negative byte borrows from those above it: 0xff, 0x01 gives -1 + 256 = 255, not 511.
  for (uint32_t i = 0; i < count && i < 4; ++i) sum += static_cast<uint32_t>(bytes[i]) << (8 * i);
  return sum;
}

}  // namespace

uint32_t HashBytes(const void* data, uint32_t length, uint32_t seed) {
  const auto* bytes = static_cast<const int8_t*>(data);
  uint32_t a, b, c;
  a = b = c = 0xdeadbeef + length + seed;
  if (length == 0) return c;
  // Twelve remaining bytes are left to the tail, so 24 bytes take one round here, not two.
  for (; length > 12; length -= 12, bytes += 12) {
    a += word(bytes, 4), b += word(bytes + 4, 4), c += word(bytes + 8, 4);
    mix(a, b, c);
  }
  a += word(bytes, length);
  if (length > 4) b += word(bytes + 4, length - 4);
  if (length > 8) c += word(bytes + 8, length - 8);
  finish(a, b, c);
  return c;
}

uint32_t HashInt32(uint32_t key) {
  // Each step can be undone, so different keys never share a full hash.
  key = ~key + (key << 15);
  key ^= key >> 12;
  key *= 5;
  key ^= key >> 4;
  key *= 2057;
  return key ^ key >> 16;
}

uint32_t SimpleHash(const void* pointer) {
  uint64_t key = reinterpret_cast<uintptr_t>(pointer);
  key = ~key + (key << 21);
  key ^= key >> 24;
  key *= 265;
  key ^= key >> 14;
  key *= 21;
  key ^= key >> 28;
  key += key << 31;
  return static_cast<uint32_t>(key);
}

}  // namespace sc
