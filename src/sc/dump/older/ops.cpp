// The rows of ops.def, found by number and by opcode.
#include "sc/dump/older/ops.h"

#include <algorithm>
#include <array>

namespace sc::older {
namespace {

struct Opcode {
  uint16_t number;
  int16_t dovr;  // and Selk
  int16_t marb;  // and Quen
};

// Numbers by opcode, for both encodings.
template <size_t kSize>
class Opcodes {
 public:
  template <size_t kRows>
  constexpr Opcodes(const Opcode (&rows)[kRows], uint16_t none) {
    for (size_t i = 0; i < kSize; ++i) numbers_[0][i] = numbers_[1][i] = none;
    for (const Opcode& row : rows) {
      Add(0, row.dovr, row.number);
      Add(1, row.marb, row.number);
    }
  }
  constexpr OpNumber Find(uint32_t opcode, ChipGeneration generation) const {
    const int encoding = generation >= SCGEN_MARB;
    if (opcode >= sizes_[encoding]) return {static_cast<uint16_t>(opcode), true};
    return {numbers_[encoding][opcode], false};
  }

 private:
  constexpr void Add(int encoding, int opcode, uint16_t number) {
    if (opcode < 0) return;
    numbers_[encoding][opcode] = number;
    if (sizes_[encoding] <= static_cast<uint32_t>(opcode)) sizes_[encoding] = opcode + 1;
  }

  uint16_t numbers_[2][kSize] = {};
  uint32_t sizes_[2] = {};
};

constexpr Opcode kCfRows[] = {
#define OLDER_CF_OP(number, id, dovr, marb) {number, dovr, marb},
#include "sc/dump/older/ops.def"
};
constexpr Opcode kExportRows[] = {
#define OLDER_EXPORT_OP(number, id, name, dovr, marb) {number, dovr, marb},
#include "sc/dump/older/ops.def"
};
constexpr Opcode kOp2Rows[] = {
#define OLDER_OP2(number, id, name, dovr, marb, ...) {number, dovr, marb},
#include "sc/dump/older/ops.def"
};
constexpr Opcode kOp3Rows[] = {
#define OLDER_OP3(number, id, name, dovr, marb, ...) {number, dovr, marb},
#include "sc/dump/older/ops.def"
};
constexpr Opcode kTexRows[] = {
#define OLDER_TEX_OP(number, id, name, dovr, marb) {number, dovr, marb},
#include "sc/dump/older/ops.def"
};
constexpr Opcode kMemRows[] = {
#define OLDER_MEM_OP(number, id, name, dovr, marb) {number, dovr, marb},
#include "sc/dump/older/ops.def"
};

constexpr Opcodes<64> kCfOpcodes(kCfRows, kNoOp8);
constexpr Opcodes<128> kExportOpcodes(kExportRows, kNoOp8);
constexpr Opcodes<256> kOp2Opcodes(kOp2Rows, kNoOp16);
constexpr Opcodes<32> kOp3Opcodes(kOp3Rows, kNoOp16);
constexpr Opcodes<32> kTexOpcodes(kTexRows, kNoOp8);
constexpr Opcodes<8> kMemOpcodes(kMemRows, static_cast<uint16_t>(MemOp::None));

// Rows by number.
template <size_t kSize>
using Names = std::array<const char*, kSize>;

template <size_t kSize>
const char* Find(const Names<kSize>& names, size_t number) {
  return number < kSize ? names[number] : nullptr;
}

template <class Row, size_t kSize>
const Row* Find(const std::array<Row, kSize>& rows, size_t number, bool (*isThere)(const Row&)) {
  return number < kSize && isThere(rows[number]) ? &rows[number] : nullptr;
}

constexpr Names<95> kExportNames = [] {
  Names<95> names{};
#define OLDER_EXPORT_OP(number, id, name, ...) names[number] = name;
#include "sc/dump/older/ops.def"
  return names;
}();
constexpr Names<52> kRatNames = [] {
  Names<52> names{};
#define OLDER_RAT_OP(number, id, name) names[number] = name;
#include "sc/dump/older/ops.def"
  return names;
}();
constexpr Names<38> kTexNames = [] {
  Names<38> names{};
#define OLDER_TEX_OP(number, id, name, ...) names[number] = name;
#include "sc/dump/older/ops.def"
  return names;
}();
constexpr Names<10> kMemNames = [] {
  Names<10> names{};
#define OLDER_MEM_OP(number, id, name, ...) names[number] = name;
#include "sc/dump/older/ops.def"
  return names;
}();
constexpr Names<64> kDsNames = [] {
  Names<64> names{};
#define OLDER_DS_OP(number, id, name, ...) names[number] = name;
#include "sc/dump/older/ops.def"
  return names;
}();

constexpr auto kOp2Facts = [] {
  std::array<AluOpFacts, 227> facts{};
#define OLDER_OP2(number, id, name, dovr, marb, sources, type, unit, effect) \
  facts[number] = {name, sources, SourceType::type, AluUnit::unit, AluEffect::effect};
#include "sc/dump/older/ops.def"
  return facts;
}();
constexpr auto kOp3Facts = [] {
  std::array<AluOpFacts, 42> facts{};
#define OLDER_OP3(number, id, name, dovr, marb, type, unit) \
  facts[number] = {name, 3, SourceType::type, AluUnit::unit, AluEffect::Plain};
#include "sc/dump/older/ops.def"
  return facts;
}();
constexpr auto kDsFacts = [] {
  std::array<DsOpFacts, 64> facts{};
#define OLDER_DS_OP(number, id, name, sources, queued, global) \
  facts[number] = {sources, queued, DsOpFacts::Global::global};
#include "sc/dump/older/ops.def"
  return facts;
}();

bool HasName(const AluOpFacts& facts) { return facts.name != nullptr; }

}  // namespace

OpNumber CfOpOf(uint32_t opcode, ChipGeneration generation) { return kCfOpcodes.Find(opcode, generation); }
OpNumber ExportOpOf(uint32_t opcode, ChipGeneration generation) {
  return kExportOpcodes.Find(opcode, generation);
}
OpNumber Op2Of(uint32_t opcode, ChipGeneration generation) { return kOp2Opcodes.Find(opcode, generation); }
OpNumber Op3Of(uint32_t opcode, ChipGeneration generation) { return kOp3Opcodes.Find(opcode, generation); }
OpNumber TexOpOf(uint32_t opcode, ChipGeneration generation) { return kTexOpcodes.Find(opcode, generation); }
OpNumber MemOpOf(uint32_t opcode, ChipGeneration generation) { return kMemOpcodes.Find(opcode, generation); }
bool HasDsOp(uint32_t opcode) { return Find(kDsNames, opcode) != nullptr; }

const char* NameOf(ExportOp op) { return Find(kExportNames, static_cast<size_t>(op)); }
const char* NameOf(RatOp op) { return Find(kRatNames, static_cast<size_t>(op)); }
const char* NameOf(TexOp op) { return Find(kTexNames, static_cast<size_t>(op)); }
const char* NameOf(MemOp op) { return Find(kMemNames, static_cast<size_t>(op)); }
const char* NameOf(DsOp op) { return Find(kDsNames, static_cast<size_t>(op)); }

const AluOpFacts* FactsOf(Op2 op) { return Find(kOp2Facts, static_cast<size_t>(op), HasName); }
const AluOpFacts* FactsOf(Op3 op) { return Find(kOp3Facts, static_cast<size_t>(op), HasName); }
const DsOpFacts* FactsOf(DsOp op) {
  return HasDsOp(static_cast<uint32_t>(op)) ? &kDsFacts[static_cast<size_t>(op)] : nullptr;
}

}  // namespace sc::older
