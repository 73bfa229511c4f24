#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "kcl.h"
#include "support/elf_image.h"

// BIF, the container of every representation of a program: an ELF image whose sections have fixed names and
// whose symbols name the pieces that belong to a kernel or to the program.
namespace kcl {

// ---- Sections ----

struct BifSection {
  std::string_view name;
  uint64_t alignment;
  uint32_t type;   // as in the ELF section header
  uint64_t flags;  // likewise
  std::string_view description;
};

// By section number. Four numbers share ".text": in an image they mean the same section.
extern const std::array<BifSection, KCL_SECTION_NONE> kBifSections;

// ---- Names of symbols ----

enum oclBIFSymbolID : uint32_t {
  BIF_SYMBOL_COMPILER_OPTIONS = 0,
  BIF_SYMBOL_KIVIL_COMPILER_OPTIONS = 1,
  BIF_SYMBOL_HSAIL_COMPILER_OPTIONS = 2,
  BIF_SYMBOL_LINKER_OPTIONS = 3,
  BIF_SYMBOL_KERNEL_METADATA = 4,
  BIF_SYMBOL_KERNEL = 5,
  BIF_SYMBOL_KERNEL_STUB = 6,
  BIF_SYMBOL_GLOBAL_DATA = 7,
  BIF_SYMBOL_ISA_METADATA = 8,
  BIF_SYMBOL_ISA_BINARY = 9,
  BIF_SYMBOL_KIVIL_TEXT = 10,
  BIF_SYMBOL_KIVIL_BINARY = 11,
  BIF_SYMBOL_HSAIL_TEXT = 12,
  BIF_SYMBOL_BRIG_CODE = 13,
  BIF_SYMBOL_KIVIL_FUNCTION_METADATA = 14,
  BIF_SYMBOL_ISA_TEXT = 15,
  BIF_SYMBOL_BRIG_OPERANDS = 16,
  BIF_SYMBOL_BRIG_DIRECTIVES = 17,
  BIF_SYMBOL_BRIG_STRING_TABLE = 18,
  BIF_SYMBOL_X86_BARRIER = 19,
  BIF_SYMBOL_KIVIL_HEADER = 20,
  BIF_SYMBOL_DEBUG_DATA = 21,
  BIF_SYMBOL_DEBUG_IL_TEXT = 22,
  BIF_SYMBOL_DEBUG_IL_BINARY = 23,
  BIF_SYMBOL_WHOLE_CPU_ASSEMBLY_SECTION = 24,
  BIF_SYMBOL_WHOLE_CPU_CODE_SECTION = 25,
};

// How the symbols of one kind are named: prefix, the kernel's name or nothing, suffix. Without prefix and
// suffix the row stands for a whole section.
struct oclBIFSymbolStruct {
  oclBIFSymbolID kind;
  std::string_view prefix;
  std::string_view suffix;
  kclSection gpuSection;  // KCL_SECTION_NONE: images for such targets don't hold the kind
  kclSection cpuSection;

  kclSection section(bool cpu) const { return cpu ? cpuSection : gpuSection; }
  std::string name(std::string_view kernel = {}) const;
  // What stands between prefix and suffix; none when the name isn't one of this row's.
  std::optional<std::string_view> kernelOf(std::string_view name) const;
};

struct BifSymbolTable {
  const oclBIFSymbolStruct* first;
  size_t count;

  const oclBIFSymbolStruct* begin() const { return first; }
  const oclBIFSymbolStruct* end() const { return first + count; }
  // Null when the layout doesn't have the kind.
  const oclBIFSymbolStruct* find(oclBIFSymbolID kind) const;
};

extern const BifSymbolTable kBif30Symbols;
extern const BifSymbolTable kBif2xSymbols;  // 2.0 and 2.1

// The row of a kind in the 3.0 layout, the one that the library works on.
const oclBIFSymbolStruct& bifSymbol(oclBIFSymbolID kind);

// ---- The container ----

enum _bif_platform_enum_0_8 : uint32_t {
  BIF_PLATFORM_2X_GPU = 0,  // e_machine is 1001 + a chip number of the 2.x layouts
  BIF_PLATFORM_2X_CPU = 1,  // e_machine is 2001 + the options word of the CPU
  BIF_PLATFORM_30 = 2,      // e_machine is the number itself
};

constexpr uint16_t kMachineX86 = 3, kMachineX86_64 = 62, kMachineKivil = 0x4154, kMachineKivil64 = 0x4155;
constexpr uint16_t kMachineHsail = 0xAF5A, kMachineHsail64 = 0xAF5B;
// The machines of the 3.0 layout by KCL_ARCH_...; an unknown architecture counts as x86-64.
constexpr std::array<uint16_t, 7> kBifMachines = {kMachineX86_64, kMachineX86,    kMachineKivil,
                                                  kMachineHsail,  kMachineX86_64, kMachineHsail64,
                                                  kMachineKivil64};

enum BifVersion : uint32_t { BIF_VERSION_20 = 1, BIF_VERSION_21 = 2, BIF_VERSION_30 = 3 };

class SymbolIter;

// Sections and symbols in memory. What goes in is copied. Pointers that come out stay valid, with the same
// bytes behind them, as long as the container lives, whatever is removed or replaced meanwhile. A section
// begins aligned and has a zero behind its end; symbols read from an image lie in it as they lay there.
//
// The symbol table and the tables of names are the container's own: they can be read like other sections, but
// not replaced or removed.
class bifbase {
 public:
  // Opens an image, or makes an empty one of the given ELF class and data encoding when there is none.
  // Without callbacks memory comes from malloc. Check `failed` before anything else.
  bifbase(uint8_t elfClass, uint8_t elfEncoding, const void* image = nullptr, size_t size = 0,
          kclAllocCallback alloc = nullptr, kclFreeCallback free = nullptr);
  bifbase(const bifbase& source);
  bifbase& operator=(const bifbase&) = delete;
  virtual ~bifbase();

  // True when the image couldn't be read, copied or converted.
  bool failed() const { return failed_; }
  // The layout (BifVersion) that the container was made for or, after `detectBIFVersion`, that its header
  // tells.
  uint32_t version() const { return version_; }
  void detectBIFVersion();

  // Writes the image into memory from the allocation callback, which the caller releases. Null on failure.
  void* serialize(size_t* size) const;

  // Sections. Setting one replaces its contents and removes the symbols in it, as removing it does.
  bool isSection(kclSection section) const { return getSectionDesc(section) != 0; }
  const void* getSection(kclSection section, size_t* size);
  bool addSection(kclSection section, const void* data, size_t size);
  bool removeSection(kclSection section);

  // Symbols: a name and its data in a section. Adding one replaces the one of that name in that section;
  // removing the last one of a section removes the section, removing a null name the whole section.
  bool isSymbol(kclSection section, const char* name) const { return name && findSymbol(section, name) != 0; }
  const void* getSymbol(kclSection section, const char* name, size_t* size) const;
  bool addSymbol(kclSection section, const char* name, const void* data, size_t size);
  bool removeSymbol(kclSection section, const char* name);
  // The section of the first symbol of that name; KCL_SECTION_NONE when there is none.
  kclSection getSectionID(const char* name) const;
  SymbolIter symbol_begin() const;
  SymbolIter symbol_end() const;

  // Notes, found again by their names.
  bool addNote(const char* name, const void* description, uint32_t nameSize, uint32_t descriptionSize);
  const void* getNote(const char* name, size_t* size);

  // The ELF header.
  uint16_t getType() const { return image_.type; }
  void setType(uint16_t type) { image_.type = type; }
  uint32_t getFlags() const { return image_.flags; }
  void setFlags(uint32_t flags) { image_.flags = flags; }
  // The low 16 bits of the flags, which hold the target's chip in the 3.0 layout.
  uint32_t getChip() const { return image_.flags & 0xFFFF; }
  void setElfFlags(uint32_t chip) { image_.flags = (image_.flags & ~0xFFFFu) | (chip & 0xFFFF); }
  void setTarget(uint16_t number, uint32_t platform);
  // False, with both left alone, when the machine is none of ours.
  bool getTarget(uint16_t* number, uint32_t* platform) const;

  // Prints the container to the standard error stream.
  void dump() const;

 protected:
  void convertBIF30To20();
  void convertBIF2XTo30();

  uint32_t version_ = BIF_VERSION_30;
  bool failed_ = false;

 private:
  friend class SymbolIter;

  // Holds every byte that the image refers to, and releases it at the end.
  class Memory {
   public:
    Memory(kclAllocCallback alloc, kclFreeCallback free);
    Memory(const Memory& other) : Memory(other.alloc_, other.free_) {}
    ~Memory();

    void* allocate(size_t size) const { return alloc_(size); }
    // A copy of the data with a zero behind it; null when there is no memory left.
    const void* keep(const void* data, size_t size);

   private:
    kclAllocCallback alloc_;
    kclFreeCallback free_;
    std::vector<void*> buffers_;
  };

  bool InitRaw(const void* image, size_t size);
  void InitElf();
  bool isHsail2x() const;
  bool isTable(kclSection section) const;
  uint32_t getSectionDesc(kclSection section) const;  // its index in the image; 0: absent
  uint32_t newSection(kclSection section);
  uint32_t findSymbol(kclSection section, std::string_view name) const;
  const void* symbolData(const ElfSymbol& symbol) const;
  bool hasSymbols(uint32_t section) const;

  bool canMoveSymbols() const;
  std::vector<std::pair<std::string, std::string>> collectOrigSymbols() const;
  void convertItems(const BifSymbolTable& from, const BifSymbolTable& to);
  bool moveSymbol(kclSection from, const std::string& name, kclSection to, const char* newName);
  bool moveSection(kclSection from, kclSection to, const std::string& name);
  void convertSymbols(const BifSymbolTable& from, const BifSymbolTable& to, bool cpu);
  void convertSections(const BifSymbolTable& from, const BifSymbolTable& to, bool cpu);

  Memory memory_;
  ElfImage image_;
};

// Walks the symbols in the order of the table:
//
//   for (SymbolIter symbol = bif.symbol_begin(); symbol != bif.symbol_end(); ++symbol) use(symbol.name());
class SymbolIter {
 public:
  SymbolIter(const bifbase& container, uint32_t index) : container_(&container), index_(index) {}

  SymbolIter& operator++() { return ++index_, *this; }
  SymbolIter& operator--() { return --index_, *this; }
  bool operator==(const SymbolIter& other) const { return index_ == other.index_; }
  bool operator!=(const SymbolIter& other) const { return index_ != other.index_; }

  const std::string& name() const { return symbol().name; }
  // Null when the data doesn't lie within the section.
  const void* getData() const { return container_->symbolData(symbol()); }
  size_t size() const { return symbol().size; }

 private:
  const ElfSymbol& symbol() const { return container_->image_.symbol(index_); }

  const bifbase* container_;
  uint32_t index_;
};

// ---- The layouts ----

// Each makes a copy of a container of any layout, converted to its own.

class bif20 : public bifbase {
 public:
  explicit bif20(const bifbase& source);
};

class bif21 : public bifbase {
 public:
  explicit bif21(const bifbase& source);
};

class bif30 : public bifbase {
 public:
  explicit bif30(const bifbase& source);
};

}  // namespace kcl
