// Addresses that lie before their pointer, far from it, or in a loop whose counter wraps around.
#include <gtest/gtest.h>

#include "runtime.h"

namespace {

// One group of 64 work-items. The 14 is also written out in find, as the distance between the
// results of two lanes, and has to change with it.
constexpr int kLanes = 64, kCases = 14;

// Each writes the number of the element that it should find.
constexpr const char* kSource = R"(
kernel void find(global const int* p, global const long* far, global int* found, int step, long away) {
  int i = get_global_id(0);
  global const int* middle = p + 256;
  global int* out = found + i * 14;
  out[0] = middle[-i - 1];
  out[1] = middle[i - step * 2];
  int sum = 0;
  for (int k = 3; k >= -3; k--) sum += middle[k * step + i] - 256;
  out[2] = sum;
  global const int* before = p - away;
  out[3] = before[far[i]];
  int last = 0;
  for (uchar k = 250; k != 4; k++) last = middle[k - i];
  out[4] = last;
  uint wrapped = i - 5u;
  int rounds = 0;
  for (int k = 0; k < 3; k++) rounds += p[wrapped + 5u + k];
  out[5] = rounds;
  out[6] = p[511 - i];
  out[7] = p[(far[i] | 1L << 55) - ((1L << 55) + 0x180000000)];
  out[8] = p[(((away >> 31) % 16) << 31) - 0x180000000 + 5];
  uint word = (uint)p[i] * 0x1010000;
  out[9] = ((global const uchar*)p)[word >> 24];
  out[10] = ((global const uchar*)p)[word >> 16 & 0xff];
  // These have few bits.
  out[11] = p[get_local_id(0) * 4 + 3] + middle[get_local_id(0)];
  out[12] = p[(word >> 24) + 5];
  out[13] = middle[(get_local_id(0) << 2) - 200];
}

// Only the lanes have pointers; what they share is a distance.
kernel void choose(global const uchar* a, global const uchar* b, global int* found, long bytes) {
  int i = get_global_id(0);
  global const uchar* from = i & 1 ? a + 1024 : b + 512;
  found[i] = from[bytes];
  int sum = 0;
  for (global const uchar* p = from; p != from + 4 * i; p += 4) sum += *(global const int*)(p + bytes);
  found[i + 64] = sum;
  found[i + 128] = ((global const uchar*)((ulong)from & 0xffffffffffff))[bytes];
  local ulong packed[64];
  packed[i ^ 1] = (ulong)from >> 2;
  barrier(CLK_LOCAL_MEM_FENCE);
  found[i + 192] = ((global const uchar*)(packed[i] << 2))[bytes];
}

// Through group memory with constant steps and others, and from both ends.
kernel void walk(global int* found, local int* tile, int count, int step) {
  int i = get_local_id(0), ahead = 0, back = 0, far = 0, rows = 0;
  for (int k = i; k < 512; k += get_local_size(0)) tile[k] = k;
  barrier(CLK_LOCAL_MEM_FENCE);
  for (int k = 0; k < count; k++) ahead += tile[k + 1] * tile[k + i + 200] - tile[k];
  for (int k = count; k > 0; k--) back += tile[k - 1] * 3 + tile[i + k];
  for (int k = i; k < 256; k += step) far += tile[k] * tile[511 - k];
  for (int row = 0; row < count; row++)
    for (int k = 1; k < step; k++) rows += tile[row * 16 + k] ^ tile[(row + i) * 4 + k - 1];
  found[i] = ahead;
  found[i + 64] = back;
  found[i + 128] = far;
  found[i + 192] = rows;
}

// One access more lies outside when the others reach the first element, or a number without its upper bits, or
// one of four bits that got a sign.
kernel void edge(global uint* found, int before) {
  local uint words[64];
  local uchar bytes[64];
  int i = get_local_id(0);
  words[i] = bytes[i] = i;
  barrier(CLK_LOCAL_MEM_FENCE);
  uint down = 0;
  for (int k = i; k >= 0; k--) {
    down = down * 3 + words[k];
    if (k > 0) down ^= words[k - 1];
  }
  found[i] = down;
  uint cut = before;
  found[i + 64] = bytes[(cut >> 2) * 12 + 20];
  found[i + 128] = bytes[((cut + (i & 15)) >> 1) * 6 + 24];
  found[i + 192] = bytes[((int)((uint)i << 28) >> 28) + 8];
}

// Forwards and back by steps of all sizes.
kernel void stride(global const uint* from, global uint* found) {
  int i = get_global_id(0);
  global const uint *p = from + i, *q = from + 32000 + i, *r = p;
  uint sum = 0;
  for (int k = 0; k < 32; k++) {
    sum = sum * 5 + *p + *q * 3 + r[k & 3];
    p += 999;
    q -= 1000;
    r++;
  }
  found[i] = sum;
}

// Down to the first element, and on from the last one. The pointers step in front of the arrays.
kernel void below(global const uint* from, global uint* found) {
  local uint tile[32];
  struct { uint words[9]; } rows[6], *row;
  int i = get_local_id(0);
  if (i < 32) tile[i] = from[i];
  for (int k = 0; k < 54; k++) rows[k / 9].words[k % 9] = from[i + k];
  barrier(CLK_LOCAL_MEM_FENCE);
  uint down = 0, rowsDown = 0, around = 0;
  for (local uint* p = tile + i % 32; p >= tile; --p) down = down * 3 + *p;
  for (row = rows + i % 6; row >= rows; --row) rowsDown = rowsDown * 3 + row->words[i % 9];
  local uint* ring = tile;
  for (int k = 0; k < 40; k++) {
    around = around * 3 + *ring;
    if (--ring < tile) ring = tile + 31;
  }
  found[i] = down;
  found[i + 64] = rowsDown;
  found[i + 128] = around;
  found[i + 192] = (size_t)(tile + i % 32) <= (size_t)-4096 && (size_t)(rows + i % 6) <= (size_t)-4096;
}

// In each round, any place may be another's of the round before.
kernel void chase(global const uint* from, global uint* found) {
  int i = get_global_id(0);
  uint own[16], sum = 0, *p = own + 6, *q = own + 14, *best = own + 13;
  for (int k = 0; k < 16; k++) own[k] = from[i + k];
  for (int k = 0; k < 40; k++) {
    if (sum & 2) p = best; else best = p;
    if (*p != 8) p = q, sum ^= *best;
    if (from[k] > 133) *p = k; else p = best;
  }
  found[i] = sum + *p;
}
)";

struct Addresses : testing::TestWithParam<wave::Chip> {};
INSTANTIATE_TEST_SUITE_P(Chips, Addresses,
                         testing::Values(wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel),
                         [](const auto& info) { return nameOf(info.param); });

// Runs each kernel with and without optimisation and computes the same numbers on the host. The
// kernels share `found`, and each check looks only at places that the kernel before it has just
// written.
TEST_P(Addresses, ReachWhatTheProgramMeans) {
  constexpr int kStep = 37;
  // This is 0x180000000, the constant that find subtracts, so that the large parts cancel out. It
  // doesn't fit in 32 bits: an address computed with fewer bits would miss the element.
  constexpr int64_t kAway = int64_t{3} << 31;
  std::vector<int> elements(512), found(kLanes * kCases);
  std::vector<int64_t> far(kLanes);
  // Each element holds its own number, so a wrong result tells which place was read instead.
  for (size_t i = 0; i < elements.size(); ++i) elements[i] = static_cast<int>(i);
  // With p - away as its base, far[i] leads to element 3 * i. The same holds for out[7], where the
  // extra bit 55 is added and taken away again.
  for (int i = 0; i < kLanes; ++i) far[i] = kAway + 3 * i;
  for (const char* options : {"", "-O0"}) {
    wave::Executable program(wave::Language::OpenCl, kSource, {GetParam(), options});
    program.run("find", {{kLanes}, {kLanes}}, {elements, far, found, kStep, kAway});
    for (int i = 0; i < kLanes; ++i) {
      // Bytes 4 * n to 4 * n + 3 belong to element n, whose small number lies in the lowest one.
      // Byte 8 therefore holds 2, while bytes 9 to 11 hold 0.
      const int byte = i % 4 == 0 ? i / 4 : 0;  // the one at this place
      // Element numbers, with 256 for `middle`. The fifth comes from a uchar counter that runs
      // from 250 over 255 to 3, so its last read is middle[3 - i], or 259 - i. The third adds k *
      // step for k from 3 to -3, which cancels out and leaves 7 * i.
      const std::vector<int> expected = {
          255 - i, 256 + i - 2 * kStep, 7 * i, 3 * i,     256 + 3 - i, 3 * i + 3, 511 - i, 3 * i, 5, byte,
          byte,    5 * i + 259,         i + 5, 4 * i + 56};
      EXPECT_EQ(std::vector<int>(&found[i * kCases], &found[i * kCases] + kCases), expected) << i << options;
    }
    // The distance is in bytes: -148, or 37 elements back.
    program.run("choose", {{kLanes}, {kLanes}}, {elements, elements, found, int64_t{-4 * kStep}});
    for (int i = 0; i < kLanes; ++i) {
      // Odd lanes start at byte 1024, element 256, and even ones at byte 512, element 128. This
      // gives 219 and 91, which both fit in the single byte that the kernel reads.
      const int first = (i % 2 ? 256 : 128) - kStep;
      EXPECT_EQ(found[i], first) << i << options;
      EXPECT_EQ(found[i + 64], i * first + i * (i - 1) / 2) << i << options;
      EXPECT_EQ(found[i + 128], first) << i << options;
      // A lane stores its pointer at i ^ 1, so each one reads through its neighbour's, and the two
      // starting points change places.
      EXPECT_EQ(found[i + 192], (i % 2 ? 128 : 256) - kStep) << i << options;
    }

    constexpr int kCount = 23, kStride = 7;
    // 2048 bytes are the 512 numbers of `tile`. With these counts the largest index apart from 511
    // - k is 22 * 16 + 6 = 358, so a larger count or step needs a look at the bounds.
    program.run("walk", {{kLanes}, {kLanes}}, {found, wave::Argument::local(2048), kCount, kStride});
    for (int i = 0; i < kLanes; ++i) {
      int ahead = 0, back = 0, far = 0, rows = 0;
      // tile[k] is k, so the host uses the index wherever the kernel reads.
      for (int k = 0; k < kCount; ++k) ahead += (k + 1) * (k + i + 200) - k;
      for (int k = kCount; k > 0; --k) back += (k - 1) * 3 + i + k;
      for (int k = i; k < 256; k += kStride) far += k * (511 - k);
      for (int row = 0; row < kCount; ++row)
        for (int k = 1; k < kStride; ++k) rows += (row * 16 + k) ^ ((row + i) * 4 + k - 1);
      const std::vector<int> sums = {found[i], found[i + 64], found[i + 128], found[i + 192]};
      EXPECT_EQ(sums, (std::vector<int>{ahead, back, far, rows})) << i << options;
    }

    // The highest place read is 32000 + 63, by the pointer that goes down. It ends at 1000 + i,
    // after 31 steps of 1000.
    std::vector<uint32_t> numbers(33000), sums(kLanes);
    for (uint32_t i = 0; i < numbers.size(); ++i) numbers[i] = i * i;
    program.run("stride", {{kLanes}, {kLanes}}, {numbers, sums});
    for (uint32_t i = 0; i < kLanes; ++i) {
      uint32_t sum = 0;
      for (uint32_t k = 0; k < 32; ++k)
        sum = sum * 5 + numbers[i + 999 * k] + numbers[32000 + i - 1000 * k] * 3 + numbers[i + k + k % 4];
      EXPECT_EQ(sums[i], sum) << i << options;
    }

    program.run("below", {{kLanes}, {kLanes}}, {numbers, found});
    for (uint32_t i = 0; i < kLanes; ++i) {
      uint32_t down = 0, rowsDown = 0, around = 0;
      // The counter is unsigned and so runs one above the index, since k >= 0 would never end the
      // loop.
      for (uint32_t k = i % 32 + 1; k > 0; --k) down = down * 3 + numbers[k - 1];
      // A row holds nine numbers, so row k - 1 starts at i + (k - 1) * 9 in the source.
      for (uint32_t k = i % 6 + 1; k > 0; --k) rowsDown = rowsDown * 3 + numbers[i + (k - 1) * 9 + i % 9];
      // The ring goes down from 0 and on from 31: k = 0, 1, 2 read places 0, 31, 30. Adding 64
      // keeps the difference positive for all 40 rounds.
      for (uint32_t k = 0; k < 40; ++k) around = around * 3 + numbers[(64 - k) % 32];
      EXPECT_EQ(static_cast<uint32_t>(found[i]), down) << i << options;
      EXPECT_EQ(static_cast<uint32_t>(found[i + 64]), rowsDown) << i << options;
      EXPECT_EQ(static_cast<uint32_t>(found[i + 128]), around) << i << options;
      EXPECT_EQ(found[i + 192], 1) << i << options;
    }

    program.run("chase", {{kLanes}, {kLanes}}, {numbers, found});
    for (uint32_t i = 0; i < kLanes; ++i) {
      std::vector<uint32_t> own(numbers.begin() + i, numbers.begin() + i + 16);
      // Pointers are indices into `own` here: p starts at 6, best at 13, and q stays at 14.
      uint32_t sum = 0, p = 6, best = 13;
      for (uint32_t k = 0; k < 40; ++k) {
        (sum & 2 ? p : best) = sum & 2 ? best : p;
        if (own[p] != 8) p = 14, sum ^= own[best];
        // The numbers are squares, so rounds 0 to 11 take the second way, and from 12 on, with
        // 144, each round writes through p.
        if (numbers[k] > 133)
          own[p] = k;
        else
          p = best;
      }
      EXPECT_EQ(static_cast<uint32_t>(found[i]), sum + own[p]) << i << options;
    }

    // As unsigned this is 2^32 - 3, and the indices rely on wrapping: shifted right by 2 and times
    // 12 it is -12 modulo 2^32, so adding 20 gives byte 8.
    constexpr uint32_t kBefore = -3;
    program.run("edge", {{kLanes}, {kLanes}}, {found, static_cast<int>(kBefore)});
    for (uint32_t i = 0; i < kLanes; ++i) {
      uint32_t down = 0;
      // The kernel has one more round, for k = 0, which multiplies by 3 and adds words[0], a zero.
      // That is the down * 3 below. For i = 1 the loop gives 1, and the result is 3.
      for (uint32_t k = i; k > 0; --k) down = (down * 3 + k) ^ (k - 1);
      // The last place takes four bits of i as a signed number: 7 leads to 15, but 8 means -8 and
      // leads to 0.
      const std::vector<uint32_t> places = {down * 3, (kBefore >> 2) * 12 + 20,
                                            ((kBefore + i % 16) >> 1) * 6 + 24, (i + 8) % 16};
      for (uint32_t part = 0; part < 4; ++part)
        EXPECT_EQ(static_cast<uint32_t>(found[i + 64 * part]), places[part]) << i << options;
    }
  }
}

}  // namespace
