#pragma once
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>

namespace hx5 {

// What a program may still allocate, its values, its trees and the code that it writes together. Asking for
// more is an error, raised before anything is allocated.
class memory_budget {
 public:
  explicit memory_budget(size_t bytes) : left_(bytes) {}
  void take(size_t bytes) {
    if (bytes > left_) exhausted();
    left_ -= bytes;
  }
  void give_back(size_t bytes) { left_ += bytes; }

 private:
  [[noreturn]] static void exhausted();
  size_t left_;
};

// What somebody has taken of a budget, until he is gone.
class memory_share {
 public:
  explicit memory_share(memory_budget& budget) : budget_(&budget) {}
  memory_share(memory_share&& other) noexcept
      : budget_(other.budget_), bytes_(std::exchange(other.bytes_, 0)) {}
  memory_share& operator=(memory_share&&) = delete;
  ~memory_share() { budget_->give_back(bytes_); }
  void take(size_t bytes) {
    budget_->take(bytes);
    bytes_ += bytes;
  }

 private:
  memory_budget* budget_;
  size_t bytes_ = 0;
};

// The numbers are those that `print` shows of a kind without text of its own.
enum class value_kind : uint8_t {
  integer = 0,
  real = 1,
  string = 2,  // place in the program's strings, as for functions, closures and shaders
  reg = 3,     // register code
  unset = 20,  // elements of a call for each element, none of which returned anything
  function = 21,
  constant = 36,  // a format
  label = 37,
  asic = 41,
  closure = 44,
  shader = 45,
  none = 255,  // no value at all
};

// A value of the language: a vector of elements of one kind, each a 32-bit word. One element lies in the
// value itself. Copies share their elements until one of them is changed.
class value {
 public:
  value() = default;
  value(value_kind kind, uint32_t word) : kind_(kind), count_(1) { one_ = word; }
  // All elements are 0.
  value(memory_budget&, value_kind, size_t count);
  value(const value& other) : kind_(other.kind_), count_(other.count_), many_(other.many_) {
    if (is_shared()) ++many_->holders;
  }
  value(value&& other) noexcept : kind_(other.kind_), count_(other.count_), many_(other.many_) {
    other.count_ = 0;
    other.kind_ = value_kind::none;
  }
  value& operator=(value other) noexcept {
    std::swap(kind_, other.kind_);
    std::swap(count_, other.count_);
    std::swap(many_, other.many_);
    return *this;
  }
  ~value() {
    if (is_shared() && --many_->holders == 0) free_block();
  }

  explicit operator bool() const { return kind_ != value_kind::none; }
  value_kind kind() const { return kind_; }
  bool is(value_kind kind) const { return kind_ == kind; }
  bool is_number() const { return kind_ == value_kind::integer || kind_ == value_kind::real; }
  void set_kind(value_kind kind) { kind_ = kind; }

  size_t size() const { return count_; }
  const uint32_t* begin() const { return count_ == 1 ? &one_ : count_ ? many_->words : nullptr; }
  const uint32_t* end() const { return begin() + count_; }
  uint32_t operator[](size_t i) const { return begin()[i]; }
  // The elements to write to, which are then no other value's.
  uint32_t* edit();

 private:
  struct block {
    memory_budget* budget;
    uint32_t holders;
    uint32_t words[1];
  };
  static size_t bytes_of(size_t count) { return offsetof(block, words) + count * sizeof(uint32_t); }
  static block* new_block(memory_budget&, size_t count);
  bool is_shared() const { return count_ > 1; }
  void free_block();

  value_kind kind_ = value_kind::none;
  uint32_t count_ = 0;
  union {
    uint32_t one_;
    block* many_ = nullptr;
  };
};

inline float as_float(uint32_t word) {
  float number;
  std::memcpy(&number, &word, sizeof number);
  return number;
}
inline uint32_t as_word(float number) {
  uint32_t word;
  std::memcpy(&word, &number, sizeof word);
  return word;
}

// A register's code: its number, the component selected, its class and two modifiers.
namespace reg {
constexpr uint32_t number_mask = 0x3FF, component_mask = 0x1C00, whole = 0x1000;
constexpr uint32_t negated = 0x80000, absolute = 0x100000;
constexpr uint32_t class_mask = 0x1E000, subclass_mask = 0x1E380;
constexpr uint32_t vector = 0, off = 0x4000, system = 0x6000, parameter = 0x8000, special = 0xA000,
                   scalar = 0xC000, exported = 0xE000;
constexpr uint32_t mrt = 0xE000, mrtz = 0xE080, pos = 0xE100, param = 0xE180, attr = 0xE280, null = 0xE300;
constexpr uint32_t p10 = 0x8000, p20 = 0x8080, p0 = 0x8100;
constexpr uint32_t masked = 6;  // the component "_"

constexpr uint32_t component(uint32_t code) { return (code & component_mask) >> 10; }
constexpr uint32_t number(uint32_t code) { return code & number_mask; }
constexpr uint32_t class_of(uint32_t code) { return code & class_mask; }
// Behind it lie the codes of the next kind.
constexpr uint32_t last_of(uint32_t code) {
  return class_of(code) == exported || class_of(code) == parameter ? 0x7F : number_mask;
}
}  // namespace reg

}  // namespace hx5
