#pragma once
#include <array>
#include <cstdint>
#include <cstring>
#include <ostream>
#include <string>
#include <type_traits>
#include <vector>

// Kernels as programs have them, each with what it shall compute. However a kernel is compiled and run, it
// gets the arguments of its launch, and afterwards its buffers hold what the host expects.

struct KernelArgument {
  std::vector<uint8_t> bytes;     // a value, or what the buffer holds at the start
  std::vector<uint8_t> expected;  // what the buffer holds in the end; empty for a value
  // How to compare and show the buffer's elements.
  enum Type : uint8_t { Bits, Float, Double } type = Bits;
  size_t elementSize = 1;
  double tolerance = 0;  // how far a result may be off, relative to it

  bool IsBuffer() const { return !expected.empty(); }
  // Says where the buffer differs from what is expected; nothing when it doesn't.
  std::string Differences(const uint8_t* actual) const;
};

struct KernelLaunch {
  std::array<uint32_t, 3> size = {64, 1, 1};  // in work-items
  std::array<uint32_t, 3> group = {64, 1, 1};
  std::vector<KernelArgument> arguments{};

  // The argument segment, with the address of each buffer. `addresses` has one for each argument.
  std::vector<uint8_t> ArgumentSegment(const std::vector<uint64_t>& addresses) const;

  template <class T>
  KernelLaunch& Value(T value) {
    arguments.push_back({BytesOf(std::vector<T>{value}), {}});
    return *this;
  }
  // A buffer that the kernel leaves as it is, and one that it changes.
  template <class T>
  KernelLaunch& Buffer(const std::vector<T>& data) {
    return Buffer(data, data);
  }
  template <class T>
  KernelLaunch& Buffer(const std::vector<T>& before, const std::vector<T>& after, double tolerance = 0) {
    const auto type = std::is_same_v<T, float>    ? KernelArgument::Float
                      : std::is_same_v<T, double> ? KernelArgument::Double
                                                  : KernelArgument::Bits;
    arguments.push_back({BytesOf(before), BytesOf(after), type, sizeof(T), tolerance});
    return *this;
  }
  template <class T>
  KernelLaunch& Result(const std::vector<T>& after, double tolerance = 0) {
    return Buffer(std::vector<T>(after.size()), after, tolerance);
  }

 private:
  template <class T>
  static std::vector<uint8_t> BytesOf(const std::vector<T>& values) {
    std::vector<uint8_t> bytes(values.size() * sizeof(T));
    std::memcpy(bytes.data(), values.data(), bytes.size());
    return bytes;
  }
};

struct CorpusKernel {
  const char* name;  // of the kernel and, when it isn't written by `text`, of its file
  KernelLaunch (*launch)();
  std::string (*text)() = nullptr;
  // Tight limits: it gets by with so few registers, if need be by spilling.
  uint32_t fewVectors = 12;
  uint32_t fewScalars = 16;

  std::string Text() const;
  std::string File(const char* ending) const;
};
inline std::ostream& operator<<(std::ostream& out, const CorpusKernel& kernel) { return out << kernel.name; }

extern const std::vector<CorpusKernel> kCorpus;
