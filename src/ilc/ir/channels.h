#pragma once
#include <cstdint>

namespace ilc {

// Values have four channels: x, y, z, w. Each input names the channel that feeds each position, each result
// what happens to each channel.

// In a swizzle 0 to 3 stand for x to w; these are the others.
constexpr uint8_t kAny = 4;  // the position isn't used
constexpr uint8_t kZero = 5;
constexpr uint8_t kOne = 6;

// In a write mask.
constexpr uint8_t kWritten = 0;
constexpr uint8_t kMasked = 1;  // keeps its earlier value
constexpr uint8_t kWriteZero = 2;
constexpr uint8_t kWriteOne = 3;

// A swizzle or a write mask, one byte for each channel.
struct SwizzleOrMaskInfo {
  uint8_t c[4];

  constexpr uint8_t operator[](int i) const { return c[i]; }
  constexpr uint8_t& operator[](int i) { return c[i]; }
  friend constexpr bool operator==(SwizzleOrMaskInfo a, SwizzleOrMaskInfo b) {
    return a.c[0] == b.c[0] && a.c[1] == b.c[1] && a.c[2] == b.c[2] && a.c[3] == b.c[3];
  }
  friend constexpr bool operator!=(SwizzleOrMaskInfo a, SwizzleOrMaskInfo b) { return !(a == b); }
};

// A channel is needed where its byte isn't 0.
struct RequiredChannels {
  uint8_t c[4];

  constexpr uint8_t operator[](int i) const { return c[i]; }
  constexpr uint8_t& operator[](int i) { return c[i]; }
  constexpr bool None() const { return !(c[0] | c[1] | c[2] | c[3]); }
  friend constexpr bool operator==(RequiredChannels a, RequiredChannels b) {
    for (int i = 0; i < 4; ++i)
      if (!a.c[i] != !b.c[i]) return false;
    return true;
  }
};

constexpr SwizzleOrMaskInfo kXYZW = {{0, 1, 2, 3}};
constexpr SwizzleOrMaskInfo kAnySwizzle = {{kAny, kAny, kAny, kAny}};
constexpr SwizzleOrMaskInfo ScalarSwizzle[4] = {
    {{0, 0, 0, 0}}, {{1, 1, 1, 1}}, {{2, 2, 2, 2}}, {{3, 3, 3, 3}}};

constexpr SwizzleOrMaskInfo kWriteAll = {{kWritten, kWritten, kWritten, kWritten}};
constexpr SwizzleOrMaskInfo kWriteNone = {{kMasked, kMasked, kMasked, kMasked}};
constexpr SwizzleOrMaskInfo ScalarMask[4] = {{{0, 1, 1, 1}}, {{1, 0, 1, 1}}, {{1, 1, 0, 1}}, {{1, 1, 1, 0}}};

// A set of channels may also be a byte with a bit for each, x lowest.
constexpr uint8_t ChannelBit(int channel) { return static_cast<uint8_t>(1 << channel); }

// How the selectors and codes are written: "x", "_", "0" ...
constexpr char kSwizzleLetters[] = "xyzw_01";

constexpr bool SrcChannelHasData(int selector) { return selector >= 0 && selector < 4; }
constexpr bool IsConstantWrite(int code) { return code == kWriteZero || code == kWriteOne; }

// Swizzles.

// What the reader of `outer` gets when it reads something that reads by `inner`.
constexpr SwizzleOrMaskInfo CombineSwizzle(SwizzleOrMaskInfo inner, SwizzleOrMaskInfo outer) {
  for (int i = 0; i < 4; ++i)
    if (SrcChannelHasData(outer[i])) outer[i] = inner[outer[i]];
  return outer;
}
// The first selector that is used, or -1.
constexpr int FindBroadcastSwizzle(SwizzleOrMaskInfo s) {
  for (int i = 0; i < 4; ++i)
    if (s[i] != kAny) return s[i];
  return -1;
}
// All positions that are used have one selector.
constexpr bool IsBroadcastSwizzle(SwizzleOrMaskInfo s) {
  for (int i = 0; i < 4; ++i)
    if (s[i] != kAny && s[i] != FindBroadcastSwizzle(s)) return false;
  return true;
}
constexpr bool UsesOneChannel(SwizzleOrMaskInfo s) {
  return IsBroadcastSwizzle(s) && FindBroadcastSwizzle(s) >= 0;
}
// No position reads another channel than its own.
constexpr bool IsStraightSwizzle(SwizzleOrMaskInfo s) {
  for (int i = 0; i < 4; ++i)
    if (s[i] != kAny && s[i] != i) return false;
  return true;
}
constexpr SwizzleOrMaskInfo ReplaceWildcardWithDuplicate(SwizzleOrMaskInfo s) {
  const int first = FindBroadcastSwizzle(s);
  for (int i = 0; i < 4; ++i)
    if (s[i] == kAny && first >= 0) s[i] = static_cast<uint8_t>(first);
  return s;
}
constexpr SwizzleOrMaskInfo WildcardUnrequiredSwizzle(SwizzleOrMaskInfo s, RequiredChannels required) {
  for (int i = 0; i < 4; ++i)
    if (!required[i]) s[i] = kAny;
  return s;
}

// Write masks.

constexpr SwizzleOrMaskInfo RemoveOneZeroes(SwizzleOrMaskInfo m) {
  for (int i = 0; i < 4; ++i)
    if (IsConstantWrite(m[i])) m[i] = kMasked;
  return m;
}
// The following three leave constant writes of `m` alone.
constexpr SwizzleOrMaskInfo AndMasks(SwizzleOrMaskInfo m, SwizzleOrMaskInfo n) {
  for (int i = 0; i < 4; ++i)
    if (!IsConstantWrite(m[i]) && n[i] == kMasked) m[i] = kMasked;
  return m;
}
constexpr SwizzleOrMaskInfo OrMasks(SwizzleOrMaskInfo m, SwizzleOrMaskInfo n) {
  for (int i = 0; i < 4; ++i)
    if (!IsConstantWrite(m[i]) && n[i] == kWritten) m[i] = kWritten;
  return m;
}
constexpr SwizzleOrMaskInfo SubMasks(SwizzleOrMaskInfo m, SwizzleOrMaskInfo n) {
  for (int i = 0; i < 4; ++i)
    if (!IsConstantWrite(m[i]) && m[i] == n[i]) m[i] = kMasked;
  return m;
}
constexpr int FindFirstWrittenChannel(SwizzleOrMaskInfo m) {
  for (int i = 0; i < 4; ++i)
    if (m[i] != kMasked) return i;
  return -1;
}
constexpr int FindFirstUnwrittenChannel(SwizzleOrMaskInfo m) {
  for (int i = 0; i < 4; ++i)
    if (m[i] == kMasked) return i;
  return -1;
}
constexpr int FindLastWrittenChannel(SwizzleOrMaskInfo m) {
  for (int i = 3; i >= 0; --i)
    if (m[i] != kMasked) return i;
  return -1;
}
// The only channel that isn't masked, if the result goes there; else -1.
constexpr int WrittenChannel(SwizzleOrMaskInfo m) {
  const int first = FindFirstWrittenChannel(m);
  return first >= 0 && first == FindLastWrittenChannel(m) && m[first] == kWritten ? first : -1;
}
constexpr bool WritesOneChannel(SwizzleOrMaskInfo m) { return WrittenChannel(m) >= 0; }
constexpr bool IsSplitRgbAlpha(SwizzleOrMaskInfo m) { return (m[0] && m[1] && m[2]) || m[3]; }

// From one to another.

// The channels that the first `positions` name.
constexpr RequiredChannels MarkReadChannels(SwizzleOrMaskInfo s, int positions = 4) {
  RequiredChannels required = {};
  for (int i = 0; i < 4 && i < positions; ++i)
    if (SrcChannelHasData(s[i])) required[s[i]] = 1;
  return required;
}
constexpr RequiredChannels MarkUnmaskedChannels(SwizzleOrMaskInfo m) {
  RequiredChannels required = {};
  for (int i = 0; i < 4; ++i) required[i] = m[i] != kMasked;
  return required;
}
constexpr SwizzleOrMaskInfo MaskFromDefaultSwizzle(SwizzleOrMaskInfo s) {
  for (int i = 0; i < 4; ++i) s[i] = s[i] == kAny ? kMasked : kWritten;
  return s;
}
constexpr SwizzleOrMaskInfo DefaultSwizzleFromMask(SwizzleOrMaskInfo m) {
  for (int i = 0; i < 4; ++i) m[i] = m[i] == kWritten ? static_cast<uint8_t>(i) : kAny;
  return m;
}

}  // namespace ilc
