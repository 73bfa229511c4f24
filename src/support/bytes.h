#pragma once
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

// Little-endian bytes in and out. Readers never leave their range: they say so instead.
namespace kcl {

// True when `count` bytes from `offset` on lie within `size` bytes; no sum that could wrap.
constexpr bool fits(uint64_t offset, uint64_t count, uint64_t size) {
  return offset <= size && count <= size - offset;
}

constexpr uint64_t alignUp(uint64_t value, uint64_t alignment) {
  return (value + alignment - 1) / alignment * alignment;
}

template <class T>
T loadAs(const void* from) {
  static_assert(std::is_trivially_copyable_v<T>);
  T value;
  std::memcpy(&value, from, sizeof value);
  return value;
}

template <class T>
void storeAs(void* to, const T& value) {
  static_assert(std::is_trivially_copyable_v<T>);
  std::memcpy(to, &value, sizeof value);
}

// Walks over bytes from outside. A read past the end yields zero and leaves `ok()` false for good.
class ByteReader {
 public:
  ByteReader(const void* data, size_t size) : data_(static_cast<const uint8_t*>(data)), size_(size) {}

  bool ok() const { return ok_; }
  size_t offset() const { return offset_; }
  size_t remaining() const { return size_ - offset_; }

  bool seek(uint64_t offset) {
    if (offset > size_) return fail();
    offset_ = static_cast<size_t>(offset);
    return true;
  }
  bool skip(uint64_t count) { return count <= remaining() ? seek(offset_ + count) : fail(); }

  template <class T>
  T read() {
    if (remaining() < sizeof(T)) return fail(), T{};
    T value = loadAs<T>(data_ + offset_);
    offset_ += sizeof(T);
    return value;
  }

  std::string_view readBytes(uint64_t count) {
    if (count > remaining()) return fail(), std::string_view{};
    std::string_view bytes(reinterpret_cast<const char*>(data_ + offset_), static_cast<size_t>(count));
    offset_ += static_cast<size_t>(count);
    return bytes;
  }

 private:
  bool fail() {
    ok_ = false;
    offset_ = size_;
    return false;
  }

  const uint8_t* data_;
  size_t size_;
  size_t offset_ = 0;
  bool ok_ = true;
};

class ByteWriter {
 public:
  size_t size() const { return bytes_.size(); }
  const std::vector<uint8_t>& bytes() const { return bytes_; }
  std::vector<uint8_t> take() { return std::move(bytes_); }

  template <class T>
  void write(const T& value) {
    static_assert(std::is_trivially_copyable_v<T>);
    writeBytes(&value, sizeof value);
  }
  void writeBytes(const void* data, size_t size) {
    const auto* from = static_cast<const uint8_t*>(data);
    bytes_.insert(bytes_.end(), from, from + size);
  }
  void writeText(std::string_view text) { writeBytes(text.data(), text.size()); }
  void alignTo(size_t alignment) { bytes_.resize(alignUp(bytes_.size(), alignment)); }
  // Writes over bytes that are there already.
  template <class T>
  void patch(size_t offset, const T& value) {
    storeAs(bytes_.data() + offset, value);
  }

 private:
  std::vector<uint8_t> bytes_;
};

}  // namespace kcl
