#pragma once
#include <elf.h>

#include <cstdint>
#include <optional>
#include <string_view>

#include "finalizer/multi_binary/encoding.h"

// The image of a multi-binary record: an ELF file whose parts have fixed forms. Headers come first, then for
// each encoding its notes and, directly behind them, its code, constants, symbols and names.
namespace kcl::pemabi {

constexpr uint8_t kIdent[] = {0x7F, 'E', 'L', 'F', ELFCLASS32, ELFDATA2LSB, EV_CURRENT, 100, 1};
constexpr uint16_t kMachine = 125;
constexpr uint32_t kDictionary = 0x70000002;  // the type of its program header

struct DictionaryEntry {
  uint32_t machine;
  uint32_t type;
  uint32_t offset;  // of the encoding's notes
  uint32_t size;    // of all its parts
  uint32_t reserved;
};

// ---- headers ----

constexpr std::string_view kSectionNames("\0.shstrtab\0.text\0.data\0.symtab\0.strtab\0", 40);

// Where they stand, for so many encodings.
struct Headers {
  explicit Headers(size_t encodings)
      : programCount(static_cast<uint32_t>(2 * encodings + 1)),
        sectionCount(static_cast<uint32_t>(4 * encodings + 2)),
        dictionary(static_cast<uint32_t>(sizeof(Elf32_Ehdr) + programCount * sizeof(Elf32_Phdr))),
        dictionarySize(static_cast<uint32_t>(encodings * sizeof(DictionaryEntry))),
        sectionNames(dictionary + dictionarySize),
        sections(sectionNames + static_cast<uint32_t>(kSectionNames.size())),
        end(sections + static_cast<uint32_t>(sectionCount * sizeof(Elf32_Shdr))) {}

  uint32_t programCount;
  uint32_t sectionCount;
  uint32_t dictionary;
  uint32_t dictionarySize;
  uint32_t sectionNames;
  uint32_t sections;
  uint32_t end;
};

// ---- notes ----

constexpr char kNoteName[8] = "KIVTESK";

// A constant is named by two words in the notes; its value lies with the code.
struct ConstantIndex {
  uint32_t index;
  uint32_t size = 16;
};
enum ConstantKind : uint32_t { kBoolean = 1, kInteger = 2, kFloat = 3 };

// Shows a visitor the notes in their order: the type of each and the field that it holds.
template <class Encoding, class Visitor>
void visitNotes(Encoding& encoding, Visitor& visitor) {
  visitor.list(2, 4, encoding.inputCount, encoding.inputs);
  visitor.list(3, 4, encoding.outputCount, encoding.outputs);
  visitor.list(16, 16, encoding.uavCount, encoding.uavs);
  visitor.word(4, encoding.condOut);
  visitor.constants(5, kFloat);
  visitor.constants(6, kInteger);
  visitor.constants(7, kBoolean);
  visitor.word(8, encoding.earlyExit);
  visitor.list(9, 4, encoding.globalBufferCount, encoding.globalBuffers);
  visitor.list(10, 8, encoding.constantBufferCount, encoding.constantBuffers);
  visitor.list(11, 8, encoding.inputSamplerCount, encoding.inputSamplers);
  visitor.word(13, encoding.scratchRegisterCount);
  visitor.list(12, 4, encoding.persistentBufferCount, encoding.persistentBuffers);
  visitor.list(1, 8, encoding.programInfoCount, encoding.programInfos);
  visitor.list(14, 12, encoding.subConstantBufferCount, encoding.subConstantBuffers);
  visitor.word(15, encoding.uavMailboxSize);
  visitor.bytes(17, encoding.uavMask);
}

// ---- values of constants ----

constexpr uint32_t kConstantsSize = 4736;

// Where a constant has its value, and how long that is. Those with high indices have none.
struct ConstantPlace {
  uint32_t offset;
  uint32_t size;
};
constexpr std::optional<ConstantPlace> placeOf(const PEMabiLiteralConstant& constant) {
  const uint32_t index = constant.index;
  if (constant.kind == kFloat && index < 256) return ConstantPlace{16 * index, 16};
  if (constant.kind == kInteger && index < 32) return ConstantPlace{4096 + 16 * index, 16};
  if (constant.kind == kBoolean && index < 32) return ConstantPlace{4608 + 4 * index, 4};
  return std::nullopt;
}

}  // namespace kcl::pemabi
