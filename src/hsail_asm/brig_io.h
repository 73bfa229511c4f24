#pragma once
#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <memory>
#include <string>

#include "hsail_asm/container.h"

// BRIG programs in ELF images, read and written through adapters, so that an image may lie anywhere.
//
//   const auto from = BrigIO::fileReadingAdapter("copy.brig", errors);
//   if (!from || BrigIO::load(container, FILE_FORMAT_AUTO, *from)) return fail(errors.str());
namespace HSAIL_ASM {

// Whatever fails says why on `errs`; the messages end without a line break.
class IOAdapter {
 public:
  explicit IOAdapter(std::ostream& errors) : errs(errors) {}
  virtual ~IOAdapter() = default;
  IOAdapter(const IOAdapter&) = delete;
  IOAdapter& operator=(const IOAdapter&) = delete;

  std::ostream& errs;
};

class ReadAdapter : public virtual IOAdapter {
 public:
  explicit ReadAdapter(std::ostream& errors) : IOAdapter(errors) {}
  // Reads exactly `count` bytes; 0 when it did, else 1.
  virtual int pread(void* to, size_t count, uint64_t offset) = 0;
};

class WriteAdapter : public virtual IOAdapter {
 public:
  explicit WriteAdapter(std::ostream& errors) : IOAdapter(errors) {}
  // Writes all of the bytes behind those written before; 0 when it did, else 1.
  virtual int write(const void* data, size_t count) = 0;
};

class ReadWriteAdapter : public ReadAdapter, public WriteAdapter {
 public:
  explicit ReadWriteAdapter(std::ostream& errors)
      : IOAdapter(errors), ReadAdapter(errors), WriteAdapter(errors) {}
};

enum FileFormat {
  FILE_FORMAT_AUTO,   // reading only: whichever of the others it is
  FILE_FORMAT_PLAIN,  // the sections alone
  FILE_FORMAT_BIF,    // the sections as a binary container names them, with symbols
};

namespace BrigIO {
std::ostream& defaultErrs();

// The memory belongs to the caller and outlives the adapter.
std::unique_ptr<ReadAdapter> memoryReadingAdapter(const void* data, size_t size, std::ostream& errs);
std::unique_ptr<WriteAdapter> memoryWritingAdapter(void* buffer, size_t capacity, std::ostream& errs);
// Null when the file can't be opened.
std::unique_ptr<ReadAdapter> fileReadingAdapter(const std::string& path, std::ostream& errs);
std::unique_ptr<WriteAdapter> fileWritingAdapter(const std::string& path, std::ostream& errs);

// Both give 0, or 1 for a failure. A section that the image lacks or has empty stays as it is in the
// container; after a failure some may be loaded and others not. What the sections hold is left to the
// validator.
int load(BrigContainer& container, FileFormat format, ReadAdapter& from);
int save(const BrigContainer& container, FileFormat format, WriteAdapter& to);
}  // namespace BrigIO

}  // namespace HSAIL_ASM
