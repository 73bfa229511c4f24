#include "ilc/il2ir/translations.h"

#include <array>

namespace ilc::il2ir {
namespace {

constexpr Translation NONE, CONTROL{Translation::Control}, SPECIAL{Translation::Special},
    UAV{Translation::Uav};
constexpr Translation With(Translation::Kind kind, Op op) { return {kind, {}, op}; }
#define IR(op) With(Translation::Single, op)
#define EACH(op) With(Translation::Each, op)
#define LDS(op) With(Translation::Lds, op)
#define GDS(op) With(Translation::Gds, op)
#define UAV(op) With(Translation::Uav, op)
#define FLAT(op) With(Translation::Flat, op)
#define EXPAND(name) \
  Translation { Translation::Expand, ExpansionId::name }

struct Table {
  std::array<Translation, kivil::kOpcodeCount> rows{};
};

constexpr Table kVessa = [] {
  Table table;
#define IL(name, number, operands, sources, group, omba, vessa) table.rows[number] = vessa;
#include "ilc/kivil/instructions.def"
  return table;
}();

// The older chips, as far as they are one.
constexpr Table Older(Generation generation) {
  constexpr Generation Larrow = Generation::Marb, Zindar = Generation::Quen;
  Table table;
#define IL(name, number, operands, sources, group, omba, vessa) \
  table.rows[number] = omba;                                    \
  if (table.rows[number].kind == Translation::Uav) table.rows[number] = vessa;
#define CHIP(chip, name, translation) \
  if (generation == chip) table.rows[kivil::il_##name] = translation;
#include "ilc/kivil/instructions.def"
  return table;
}
constexpr Table kOlder[] = {Older(Generation::Dovr), Older(Generation::Selk), Older(Generation::Marb),
                            Older(Generation::Quen)};

}  // namespace

const Translation& TranslationOf(kivil::Opcode opcode, Generation generation) {
  const Table& table = generation == Generation::PD ? kVessa : kOlder[static_cast<int>(generation)];
  return table.rows[opcode < kivil::kOpcodeCount ? opcode : kivil::il_none];
}

}  // namespace ilc::il2ir
