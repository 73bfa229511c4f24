/*
 * Runs a set of common OpenCL kernels, checks their results and tells how many instructions they
 * take per unit of work. Each run function makes its input, computes the expected output on the
 * host, runs the kernel by name, throws if the two differ and returns an instruction count. The
 * table gives each kernel its run function and two amounts of work, and costOf turns the counts
 * for these into a cost per unit. One executable, compiled from everyday.cl, serves all of the
 * kernels.
 */
#include "kernels/everyday.h"

#include <array>
#include <cmath>
#include <fstream>
#include <iterator>
#include <stdexcept>

#include "source_path.h"

namespace {

// Most launches have this many work-items in a single group, and the buffers are sized to match.
constexpr uint32_t kLanes = 64;

template <class T>
std::vector<T> numbers(size_t count, int modulus = 17) {
  std::vector<T> made(count);
  for (size_t i = 0; i < count; ++i)
    made[i] = static_cast<T>(static_cast<int>(i * 7 % modulus) - modulus / 3);
  return made;
}

// `close` is how far a result may be off, relative to its size.
template <class T>
void expectAll(const std::vector<T>& actual, const std::vector<T>& expected, double close = 0) {
  // Only as many elements as are expected get compared, so the actual buffer may be longer. The
  // condition is negated because a NaN makes the comparison false and must count as wrong.
  for (size_t i = 0; i < expected.size(); ++i)
    if (const double off = std::abs(double(actual[i]) - double(expected[i]));
        !(off <= close * std::abs(double(expected[i]))))
      throw std::runtime_error("element " + std::to_string(i) + " is " + std::to_string(actual[i]) +
                               ", not " + std::to_string(expected[i]));
}

double runSaxpy(wave::Executable& program, int) {
  const std::vector<float> x = numbers<float>(4 * kLanes);
  std::vector<float> input = x, y = numbers<float>(4 * kLanes, 23), expected = y;
  // The kernel overwrites y, so the expected values are taken from it before the run. Each of the
  // 64 work-items handles 4 elements.
  for (size_t i = 0; i < y.size(); ++i) expected[i] = 3 * x[i] + y[i];
  program.run("saxpy4", {{kLanes}, {kLanes}}, {input, y, 3.0f, kLanes});
  expectAll(y, expected);
  return program.instructions;
}

double runProduct(wave::Executable& program, int tiles) {
  constexpr int kTile = 16;
  const int n = kTile * tiles;
  std::vector<float> a = numbers<float>(n * n), b = numbers<float>(n * n, 13), c(n * n), expected(n * n);
  for (int row = 0; row < n; ++row)
    for (int k = 0; k < n; ++k)
      for (int column = 0; column < n; ++column)
        expected[row * n + column] += a[row * n + k] * b[k * n + column];
  const auto size = static_cast<uint32_t>(n);
  program.run("matmul", {{size, size}, {kTile, kTile}}, {a, b, c, n});
  expectAll(c, expected);
  // Divides by the number of waves, so that a larger matrix doesn't cost more just for having more
  // elements. With 2 tiles n is 32, and 1024 work-items make 16 waves. What still grows is the
  // length of the sums, by 16 products for each tile.
  return program.instructions / (double(n * n) / kLanes);
}

double runBodies(wave::Executable& program, int count) {
  // There are at least 64 bodies in the buffer, since each of the 64 work-items has one of its own
  // even if count is smaller.
  std::vector<float> bodies = numbers<float>(4 * std::max<int>(count, kLanes), 101), forces(bodies.size());
  std::vector<float> expected(4 * kLanes);
  for (uint32_t i = 0; i < kLanes && int(i) < count; ++i)
    for (int j = 0; j < count; ++j) {
      // The square starts at 1, the same value that the kernel gets as its last argument. It keeps
      // the division finite when a body meets itself and all the differences are 0.
      float d[3], square = 1;
      for (int k = 0; k < 3; ++k) d[k] = bodies[4 * j + k] - bodies[4 * i + k], square += d[k] * d[k];
      const float inverse = 1 / std::sqrt(square);
      for (int k = 0; k < 3; ++k)
        expected[4 * i + k] += d[k] * (bodies[4 * j + 3] * inverse * inverse * inverse);
    }
  program.run("nbody", {{kLanes}, {kLanes}}, {bodies, forces, count, 1.0f});
  // Forces are computed for the first 64 bodies only, so the rest of the buffer is cut off. The
  // fourth number of each force is expected to be 0.
  forces.resize(expected.size());
  for (size_t i = 0; i < forces.size(); ++i)
    if (std::abs(forces[i] - expected[i]) > 0.01f) throw std::runtime_error("a force is wrong");
  return program.instructions;
}

double runFilter(wave::Executable& program, int) {
  // With 5 rows, a window of 5 by 5 fits at one height only, so the output is a single row. The
  // rightmost column read is 63 + 4 = 67, well inside the width of 100.
  constexpr int kWidth = 100, kHeight = 5;
  std::vector<float> in = numbers<float>(kWidth * kHeight), out(in.size()), weights = numbers<float>(25, 7);
  std::vector<float> expected(kLanes);
  for (uint32_t x = 0; x < kLanes; ++x)
    for (int j = 0; j < 5; ++j)
      for (int i = 0; i < 5; ++i) expected[x] += weights[j * 5 + i] * in[j * kWidth + x + i];
  program.run("conv5", {{kLanes, 1}, {kLanes, 1}}, {in, out, weights, kWidth, kHeight});
  expectAll(out, expected);
  return program.instructions;
}

double runBlur(wave::Executable& program, int) {
  // The first pixel is in column 1 of row 1, so that its neighbours on all sides exist. The launch
  // starts at {1, 1} to match. No width is passed, so kWidth has to agree with the one that blur3
  // uses.
  constexpr int kWidth = 1024, kFirst = kWidth + 1;
  // The expected output covers the whole image, with zeros around the computed pixels, so a write
  // outside them is noticed.
  std::vector<int> in = numbers<int>(3 * kWidth), out(in.size()), expected(in.size());
  for (int at = kFirst; at < kFirst + int(kLanes); ++at)
    for (int row = -kWidth; row <= kWidth; row += kWidth)
      for (int i = -1; i <= 1; ++i) expected[at] += in[at + row + i];
  program.run("blur3", {{kLanes, 1}, {kLanes, 1}, {1, 1}}, {in, out});
  expectAll(out, expected);
  return program.instructions;
}

double runSharpening(wave::Executable& program, int) {
  constexpr int kWidth = 100, kFirst = kWidth + 1;
  std::vector<float> in = numbers<float>(3 * kWidth), out(in.size()), expected(in.size());
  for (int at = kFirst; at < kFirst + int(kLanes); ++at) {
    // The loop below takes the centre away again along with its 8 neighbours, which leaves 9 times
    // the centre minus the neighbours. Where all pixels are equal, the result is the pixel itself.
    expected[at] = 10 * in[at];
    for (int row = -kWidth; row <= kWidth; row += kWidth)
      for (int i = -1; i <= 1; ++i) expected[at] -= in[at + row + i];
  }
  program.run("sharpen", {{kLanes, 1}, {kLanes, 1}, {1, 1}}, {in, out, kWidth});
  expectAll(out, expected);
  return program.instructions;
}

double runSum(wave::Executable& program, int rounds) {
  std::vector<float> x = numbers<float>(rounds * kLanes), sums(kLanes), expected(kLanes);
  // Lane i adds up elements i, i + 64, i + 128 and so on, so each round adds one element per lane.
  for (size_t i = 0; i < x.size(); ++i) expected[i % kLanes] += x[i];
  program.run("stride_sum", {{kLanes}, {kLanes}}, {x, sums, rounds * int(kLanes)});
  expectAll(sums, expected);
  return program.instructions;
}

double runGroupSum(wave::Executable& program, int rounds) {
  // Here rounds is the logarithm of the group's size: 1 gives 2 work-items and 6 gives 64. The
  // cost is therefore that of doubling the group. The local buffer has 4 bytes, one float, for
  // each work-item.
  const uint32_t size = 1u << rounds;
  std::vector<float> x = numbers<float>(size), sum(1), expected(1);
  for (const float number : x) expected[0] += number;
  program.run("group_sum", {{size}, {size}}, {x, sum, wave::Argument::local(4 * size)});
  expectAll(sum, expected);
  return program.instructions;
}

double runHistogram(wave::Executable& program, int rounds) {
  std::vector<uint8_t> x(rounds * kLanes);
  std::vector<uint32_t> counts(256), expected(256);
  // Fills x and counts the value in one go. All values are below 251, so the last five counters
  // must stay 0.
  for (size_t i = 0; i < x.size(); ++i) ++expected[x[i] = static_cast<uint8_t>(i * i % 251)];
  program.run("first_histogram", {{kLanes}, {kLanes}}, {x, counts, rounds * int(kLanes)});
  expectAll(counts, expected);
  // Both kernels count into the same buffer, so it has to be cleared or the second would be
  // checked against leftovers of the first. The count returned is read after the second one, which
  // also gets local memory for 256 counters.
  counts.assign(256, 0);
  program.run("histogram", {{kLanes}, {kLanes}},
              {x, counts, rounds * int(kLanes), wave::Argument::local(4 * counts.size())});
  expectAll(counts, expected);
  return program.instructions;
}

double runSparse(wave::Executable& program, int perRow) {
  std::vector<int> rows(kLanes + 1), columns(kLanes * perRow);
  std::vector<float> values = numbers<float>(columns.size()), x = numbers<float>(kLanes, 11), y(kLanes),
                     expected(kLanes);
  // Row i has its entries from rows[i] up to rows[i + 1], which is why there is one more element
  // than there are rows. All rows have the same length, so the lanes finish together.
  for (uint32_t i = 0; i <= kLanes; ++i) rows[i] = static_cast<int>(i) * perRow;
  for (size_t i = 0; i < columns.size(); ++i) {
    columns[i] = static_cast<int>(i * 5 % kLanes);
    expected[i / perRow] += values[i] * x[columns[i]];
  }
  program.run("spmv", {{kLanes}, {kLanes}}, {rows, columns, values, x, y, int(kLanes)});
  expectAll(y, expected);
  return program.instructions;
}

double runStencil(wave::Executable& program, int layers) {
  // The grid has a border one cell wide on each side, so the six neighbours of each computed cell
  // exist. Each work-item goes through all the layers at its own x, and one more layer is one more
  // point for it.
  constexpr int kWidth = kLanes + 2, kHeight = 3, kLayer = kWidth * kHeight;
  std::vector<double> in = numbers<double>(kLayer * (layers + 2)), out(in.size()), expected(in.size());
  for (int z = 1; z <= layers; ++z)
    for (uint32_t x = 1; x <= kLanes; ++x) {
      const size_t i = z * kLayer + kWidth + x;
      expected[i] = 2 * in[i] + 3 * (in[i - 1] + in[i + 1] + in[i - kWidth] + in[i + kWidth] +
                                     in[i - kLayer] + in[i + kLayer]);
    }
  program.run("stencil7", {{kLanes, 1}, {kLanes, 1}}, {in, out, kWidth, kHeight, layers + 2, 2.0, 3.0});
  expectAll(out, expected);
  return program.instructions;
}

double runMandelbrot(wave::Executable& program, int limit) {
  constexpr float kScale = 0;  // nobody leaves early
  std::vector<int> rounds(kLanes);
  program.run("mandel", {{kLanes, 1}, {kLanes, 1}}, {rounds, int(kLanes), kScale, limit});
  // With a scale of 0 all work-items compute the same point and stay in the loop for the full
  // limit.
  expectAll(rounds, std::vector<int>(kLanes, limit));
  return program.instructions;
}

// One block, without the sums with the start values.
double runHash(wave::Executable& program, int) {
  std::vector<uint32_t> messages(16 * kLanes), digests(5 * kLanes), expected;
  for (size_t i = 0; i < messages.size(); ++i) messages[i] = static_cast<uint32_t>(i * 0x9e3779b9);
  const auto rotated = [](uint32_t x, int bits) { return x << bits | x >> (32 - bits); };
  for (uint32_t item = 0; item < kLanes; ++item) {
    std::vector<uint32_t> w(&messages[16 * item], &messages[16 * item] + 16);
    std::array<uint32_t, 5> s = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0};
    for (int i = 0; i < 80; ++i) {
      // The first 16 words are the message itself. Each later one is made from four earlier ones,
      // so w grows to 80 words as the rounds need them.
      if (i >= 16) w.push_back(rotated(w[i - 3] ^ w[i - 8] ^ w[i - 14] ^ w[i - 16], 1));
      const uint32_t parity = s[1] ^ s[2] ^ s[3], chosen = (s[1] & s[2]) | (~s[1] & s[3]),
                     most = (s[1] & s[2]) | (s[1] & s[3]) | (s[2] & s[3]);
      const uint32_t added = i < 20   ? chosen + 0x5a827999
                             : i < 40 ? parity + 0x6ed9eba1
                             : i < 60 ? most + 0x8f1bbcdc
                                      : parity + 0xca62c1d6;
      // The right side is worked out completely from the old state before s is assigned, so no
      // element is read after it has changed.
      s = {rotated(s[0], 5) + added + s[4] + w[i], s[0], rotated(s[1], 30), s[2], s[3]};
    }
    expected.insert(expected.end(), s.begin(), s.end());
  }
  program.run("sha1", {{kLanes}, {kLanes}}, {messages, digests});
  expectAll(digests, expected);
  return program.instructions;
}

double runTextLength(wave::Executable& program, int length) {
  std::vector<uint8_t> text(200 * kLanes, 'a');
  std::vector<int> lengths(kLanes), expected(kLanes);
  for (uint32_t item = 0; item < kLanes; ++item) {
    // Every eighth text has the full length, and the others are shorter so that lanes stop at
    // different times: for a length of 10, item 8 gets 10 and item 13 gets 3. The length must be
    // above 0 for the remainder and below 200 for the final 'e' to stay within the item's own
    // text.
    expected[item] = item % 8 == 0 ? length : static_cast<int>(item) % length;
    text[200 * item + expected[item]] = 'e';
  }
  program.run("text_length", {{kLanes}, {kLanes}}, {text, lengths});
  expectAll(lengths, expected);
  return program.instructions;
}

double runNearest(wave::Executable& program, int count) {
  std::vector<float> points = numbers<float>(4 * kLanes, 101), centres = numbers<float>(4 * count, 97);
  std::vector<int> labels(kLanes), expected(kLanes);
  for (uint32_t item = 0; item < kLanes; ++item) {
    const auto distance = [&](int i) {
      float square = 0;
      for (int k = 0; k < 4; ++k) square += std::pow(points[4 * item + k] - centres[4 * i + k], 2.0f);
      return square;
    };
    for (int i = 1; i < count; ++i)
      if (distance(i) < distance(expected[item])) expected[item] = i;
  }
  program.run("nearest", {{kLanes}, {kLanes}}, {points, centres, labels, count});
  expectAll(labels, expected);
  return program.instructions;
}

double runKeyedHash(wave::Executable& program, int count) {
  std::vector<uint64_t> words = numbers<uint64_t>(kLanes * count, 101), hashes(kLanes), expected;
  const auto rotated = [](uint64_t x, int bits) { return x << bits | x >> (64 - bits); };
  for (uint32_t item = 0; item < kLanes; ++item) {
    uint64_t a = 0x736f6d6570736575, b = 0x646f72616e646f6d, c = 0x6c7967656e657261, d = 0x7465646279746573;
    for (int i = 0; i < count; ++i) {
      // The words of the items are interleaved: word i of an item is 64 elements after its word i
      // - 1.
      const uint64_t word = words[i * kLanes + item];
      d ^= word;
      // Two rounds follow each word, between the two places where it is mixed in. After the last
      // word the four parts are combined at once, with no closing rounds.
      for (int round = 0; round < 2; ++round) {
        a += b, b = rotated(b, 13) ^ a, a = rotated(a, 32);
        c += d, d = rotated(d, 16) ^ c;
        a += d, d = rotated(d, 21) ^ a;
        c += b, b = rotated(b, 17) ^ c, c = rotated(c, 32);
      }
      a ^= word;
    }
    expected.push_back(a ^ b ^ c ^ d);
  }
  program.run("siphash", {{kLanes}, {kLanes}}, {words, hashes, count});
  expectAll(hashes, expected);
  return program.instructions;
}

}  // namespace

// The last two numbers are the amounts of work that costOf passes to the run function. A first
// amount of 0 marks kernels whose run function ignores the amount. The others must suit their
// function: text_length, for one, has to stay below 200.
const std::vector<EverydayKernel> kEverydayKernels = {
    {"saxpy4", "wave", 27, runSaxpy, 0, 1},          {"matmul", "16 products", 46, runProduct, 2, 6},
    {"nbody", "pair", 21, runBodies, 64, 192},       {"conv5", "pixel", 80, runFilter, 0, 1},
    {"stride_sum", "element", 8, runSum, 1, 65},     {"histogram", "element", 9, runHistogram, 1, 65},
    {"spmv", "non-zero", 12, runSparse, 8, 40},      {"stencil7", "point", 27, runStencil, 10, 50},
    {"mandel", "round", 12, runMandelbrot, 20, 120}, {"sha1", "block", 900, runHash, 0, 1},
    {"nearest", "centre", 17, runNearest, 8, 40},    {"siphash", "word", 59, runKeyedHash, 8, 40},
    {"blur3", "pixel", 49, runBlur, 0, 1},           {"sharpen", "pixel", 44, runSharpening, 0, 1},
    {"group_sum", "round", 17, runGroupSum, 1, 6},   {"text_length", "letter", 8, runTextLength, 10, 190},
};

double costOf(const EverydayKernel& kernel, wave::Executable& program) {
  const double many = kernel.run(program, kernel.many);
  // Subtracting the smaller run cancels what a kernel spends once, such as its setup, and leaves
  // the cost of one more unit. For stride_sum the difference between 65 rounds and 1 is divided by
  // 64. With few at 0 there is nothing to subtract, and the whole count is the cost.
  return kernel.few == 0 ? many : (many - kernel.run(program, kernel.few)) / (kernel.many - kernel.few);
}

wave::Executable compileEverydayKernels(wave::Chip chip) {
  std::ifstream file(sourcePath("tests/kernels/everyday.cl"));
  // The empty braces stand for the iterator at the end of the stream, so the whole file is read as
  // one string.
  return {wave::Language::OpenCl, std::string(std::istreambuf_iterator<char>(file), {}), {chip}};
}
