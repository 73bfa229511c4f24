/*
 * Provides a kernel that computes SHA-256 of one block per work-item, and the launch with the
 * digests it has to give. AddDigest computes them on the host, while KernelText writes the same
 * steps as unrolled HSAIL; both take their constants from RootOfPrime and their turns from the
 * four Sigma objects. Just the compression of one block of 16 words is done, with no padding
 * behind it.
 */
#include "kernels/sha256.h"

#include <algorithm>
#include <cmath>
#include <random>
#include <sstream>

namespace {

constexpr uint32_t kBlockWords = 16, kStateWords = 8, kRounds = 64;

// The constants are the first bits behind the point in the roots of the primes.
uint32_t RootOfPrime(uint32_t index, int degree) {
  uint32_t prime = 1;
  for (uint32_t found = 0; found <= index;) {
    ++prime;
    uint32_t divisor = 2;
    while (prime % divisor) ++divisor;
    found += divisor == prime;
  }
  // fmod keeps the part behind the point, and the factor moves its first 32 bits before it: the
  // square root of 2, 1.41421..., gives 0x6a09e667.
  return static_cast<uint32_t>(std::fmod(std::pow(prime, 1.0L / degree), 1) * 0x1p32);
}
uint32_t Start(uint32_t index) { return RootOfPrime(index, 2); }
uint32_t RoundConstant(uint32_t round) { return RootOfPrime(round, 3); }

// The exclusive or of a word that is turned right by three counts. The schedule shifts by the last.
struct Sigma {
  uint32_t counts[3];
  bool shifts;

  uint32_t operator()(uint32_t x) const {
    // Counts must be 1 to 31, as 0 would shift left by 32, which C++ leaves undefined.
    const auto turned = [x](uint32_t count) { return x >> count | x << (32 - count); };
    return turned(counts[0]) ^ turned(counts[1]) ^ (shifts ? x >> counts[2] : turned(counts[2]));
  }
};
constexpr Sigma kOfEarlyWord = {{7, 18, 3}, true}, kOfLateWord = {{17, 19, 10}, true};
constexpr Sigma kOfA = {{2, 13, 22}, false}, kOfE = {{6, 11, 25}, false};

void AddDigest(const uint32_t* message, std::vector<uint32_t>* digests) {
  std::vector<uint32_t> w(message, message + kBlockWords);
  for (uint32_t i = kBlockWords; i < kRounds; ++i)
    w.push_back(w[i - 16] + kOfEarlyWord(w[i - 15]) + w[i - 7] + kOfLateWord(w[i - 2]));
  std::array<uint32_t, kStateWords> state;
  for (uint32_t i = 0; i < kStateWords; ++i) state[i] = Start(i);
  for (uint32_t i = 0; i < kRounds; ++i) {
    // A copy, so that the new state below is made from the old words alone.
    const auto [a, b, c, d, e, f, g, h] = state;
    const uint32_t sum = h + kOfE(e) + ((e & f) | (~e & g)) + RoundConstant(i) + w[i];
    state = {sum + kOfA(a) + ((a & b) | (a & c) | (b & c)), a, b, c, d + sum, e, f, g};
  }
  for (uint32_t i = 0; i < kStateWords; ++i) digests->push_back(Start(i) + state[i]);
}

// $s1 and $s2 hold what is on its way into a sum.
class KernelText {
 public:
  std::string Write() {
    text_ << "version 0:95:$full:$large;\nkernel &sha256(kernarg_u64 %messages, kernarg_u64 %digests) {\n";
    Emit("workitemabsid_u32", "$s0", 0);
    PointAtOwn("[%messages]", kBlockWords);
    for (uint32_t i = 0; i < kBlockWords; i += 4) Transfer("ld_v4_global_u32", Word, i);
    for (uint32_t i = 0; i < kStateWords; ++i) Emit("mov_b32", State(i), Start(i));
    for (uint32_t i = 0; i < kRounds; ++i) Round(i);
    // After 64 rounds, a multiple of 8, each name is back at the register it began with.
    for (uint32_t i = 0; i < kStateWords; ++i) Add(State(i), Start(i));
    PointAtOwn("[%digests]", kStateWords);
    for (uint32_t i = 0; i < kStateWords; i += 4) Transfer("st_v4_global_u32", State, i);
    return text_.str() + "  ret;\n};\n";
  }

 private:
  static std::string State(uint32_t i) { return "$s" + std::to_string(8 + i % kStateWords); }
  static std::string Word(uint32_t i) { return "$s" + std::to_string(16 + i % kBlockWords); }

  template <class... Sources>
  void Emit(const char* operation, const std::string& first, const Sources&... sources) {
    text_ << "  " << operation << " " << first;
    ((text_ << ", " << sources), ...);
    text_ << ";\n";
  }
  template <class T>
  void Add(const std::string& sum, const T& more) {
    Emit("add_u32", sum, sum, more);
  }

  void PointAtOwn(const char* argument, uint32_t words) {
    // Needs a power of two: 16 words are 64 bytes and a shift by 6, 8 words a shift by 5.
    Emit("shl_u32", "$s1", "$s0", __builtin_ctz(4 * words));
    Emit("cvt_u64_u32", "$d0", "$s1");
    Emit("ld_kernarg_u64", "$d1", argument);
    Emit("add_u64", "$d0", "$d1", "$d0");
  }
  void Transfer(const char* operation, std::string (*name)(uint32_t), uint32_t i) {
    Emit(operation, "(" + name(i), name(i + 1), name(i + 2), name(i + 3) + ")",
         "[$d0+" + std::to_string(4 * i) + "]");
  }

  void AddSigma(const std::string& sum, const Sigma& sigma, const std::string& x) {
    // With x as both halves, bitalign_b32 turns x right by the count. $s1 and $s2 are overwritten,
    // so neither sum nor x may be one of them.
    Emit("bitalign_b32", "$s1", x, x, sigma.counts[0]);
    Emit("bitalign_b32", "$s2", x, x, sigma.counts[1]);
    Emit("xor_b32", "$s1", "$s1", "$s2");
    if (sigma.shifts)
      Emit("shr_u32", "$s2", x, sigma.counts[2]);
    else
      Emit("bitalign_b32", "$s2", x, x, sigma.counts[2]);
    Emit("xor_b32", "$s1", "$s1", "$s2");
    Add(sum, "$s1");
  }

  // The state's words stay in their registers, and their names move on.
  void Round(uint32_t i) {
    if (i >= kBlockWords) {
      // Word(i) still holds word i - 16, so three sums in place make the new one: in round 16,
      // $s16 takes in $s17, $s25 and $s30.
      AddSigma(Word(i), kOfEarlyWord, Word(i - 15));
      Add(Word(i), Word(i - 7));
      AddSigma(Word(i), kOfLateWord, Word(i - 2));
    }
    // h is $s15 in round 0 and $s14 in round 1, the register that was g. Adding kRounds keeps the
    // index from going below zero.
    const auto named = [i](char letter) { return State(letter - 'a' + kRounds - i); };
    const std::string sum = named('h');
    AddSigma(sum, kOfE, named('e'));
    Emit("bitselect_b32", "$s1", named('e'), named('f'), named('g'));
    Add(sum, "$s1");
    Add(sum, RoundConstant(i));
    Add(sum, Word(i));
    // Has to come before a's part is added, as d takes the sum without it.
    Add(named('d'), sum);
    AddSigma(sum, kOfA, named('a'));
    // The majority of three bits: where a and b differ, c decides, and otherwise a does.
    Emit("xor_b32", "$s1", named('a'), named('b'));
    Emit("bitselect_b32", "$s1", "$s1", named('c'), named('a'));
    Add(sum, "$s1");
  }

  std::ostringstream text_;
};

}  // namespace

KernelLaunch Sha256() {
  KernelLaunch launch;
  std::vector<uint32_t> messages(launch.size[0] * kBlockWords), digests;
  // The generator has its default seed, so each call makes the same messages.
  std::generate(messages.begin(), messages.end(), std::mt19937());
  for (size_t at = 0; at < messages.size(); at += kBlockWords) AddDigest(&messages[at], &digests);
  return launch.Buffer(messages).Result(digests);
}

std::string Sha256Text() { return KernelText().Write(); }
