// The tables of modifiers.def.
#include "ilc/kivil/modifiers.h"

#include <algorithm>

#include "support/text.h"

namespace ilc::kivil {
namespace {

// Inherits the words of the rows.
struct Table : Modifier {
// The list is included once for each kind of row, with only the macro defined that is wanted at
// that point. Each NAMES row becomes a constant here, and these must come first, since kModifiers
// takes their addresses.
#define NAMES(name, mark, list) static constexpr NameList k##name = {mark, list};
#include "ilc/kivil/modifiers.def"

  // An Id is the row's position in modifiers.def and so its index in kModifiers. Both come from
  // the same rows, and kGroup and says() depend on that match.
  enum Id {
#define MODIFIER(name, text, place, bit, width, form, names) name,
#include "ilc/kivil/modifiers.def"
  };

  static constexpr Modifier kModifiers[] = {
#define MODIFIER(name, text, place, bit, width, form, names) {text, place, bit, width, form, &k##names},
#include "ilc/kivil/modifiers.def"
  };

  // The pointers lead into kModifiers and aren't copies, so a modifier in several groups is the
  // same object in each, and says() can tell it by its address. The null ends the walk of
  // findInvalidField().
  template <Id... ids>
  static constexpr const Modifier* kGroup[] = {&kModifiers[ids]..., nullptr};

  // modifiersOf() indexes this with the number of a Group, so the GROUP rows have to stand in the
  // order of that enum.
  static constexpr const Modifier* const* kGroups[] = {
#define GROUP(name, words, ...) kGroup<__VA_ARGS__>,
#include "ilc/kivil/modifiers.def"
  };

  static bool says(Id id, const Modifier& modifier) { return &modifier == &kModifiers[id]; }
};

// Takes the text up to the separator off the front of `rest`.
std::string_view cut(std::string_view& rest, char separator) {
  // Without a separator, find() gives npos, and the minimum makes the whole rest the piece.
  const size_t end = std::min(rest.find(separator), rest.size());
  const std::string_view piece = rest.substr(0, end);
  // The separator goes too. With "a/b c" and a blank, the piece is "a/b" and "c" remains. The
  // minimum keeps remove_prefix() within the text when no separator was left.
  rest.remove_prefix(std::min(end + 1, rest.size()));
  return piece;
}

std::optional<uint32_t> wordOf(Modifier::Place place, const Statement& statement) {
  // A statement may have fewer values than a modifier asks for, which counts as a missing word and
  // not as zero.
  const auto value = [&](size_t index) {
    return index < statement.values.size() ? std::optional(statement.values[index]) : std::nullopt;
  };
  switch (place) {
    case Modifier::First:
      return statement.first;
    case Modifier::Primary:
      return statement.primary;
    case Modifier::Secondary:
      return statement.secondary;
    case Modifier::Resource:
      return statement.resource;
    case Modifier::Offsets:
      return statement.offsets;
    case Modifier::Value0:
      return value(0);
    case Modifier::Value1:
      return value(1);
  }
  return {};
}

// Declared ahead because the two checks call each other: an index may hold a register, which is a
// source with indices of its own.
const char* findInvalidIndex(const Operand& operand);

const char* findInvalidSource(const Source& source) {
  if (!source.fileInfo().prefix) return "there are no such registers";
  if (std::any_of(source.select, std::end(source.select),
                  [](uint8_t select) { return select > Source::One; }))
    return "a register has no such component";
  // 0 to 4 are the entries of the divisor tables with which operands are read and written.
  if (source.divideBy > 4) return "a source can't be divided so";
  return findInvalidIndex(source);
}

const char* findInvalidIndex(const Operand& operand) {
  for (const Index* index : {&operand.index, &operand.second}) {
    // Only the four real channels can be used here, while a source's swizzle may also select the
    // constants 0 and 1.
    if (index->component > Source::W) return "an address register has no such component";
    if (!index->baseRegister) continue;
    if (const char* reason = findInvalidSource(*index->baseRegister)) return reason;
  }
  return nullptr;
}

}  // namespace

// Entries are parted by blanks and an entry's spellings by slashes, the first being the one to
// write. With the list "a b/c ?", 1 gives "b", 2 gives an empty name and 3 gives none.
std::optional<std::string_view> NameList::nameOf(uint32_t value) const {
  std::string_view rest = list;
  while (!rest.empty()) {
    std::string_view names = cut(rest, ' ');
    if (value-- != 0) continue;
    const std::string_view name = cut(names, '/');
    return name == "?" ? std::string_view() : name;
  }
  return {};
}

// The result is the entry's position, whichever of its spellings matched: with "a b/c", both "B"
// and "c" give 1. A "?" only holds a place and can't be found.
std::optional<uint32_t> NameList::valueOf(std::string_view name) const {
  std::string_view rest = list;
  for (uint32_t value = 0; !rest.empty(); ++value)
    for (std::string_view names = cut(rest, ' '); !names.empty();)
      if (const std::string_view known = cut(names, '/');
          known != "?" && kcl::equalsIgnoringCase(known, name))
        return value;
  return {};
}

const Modifier* const* modifiersOf(Group group) { return Table::kGroups[static_cast<int>(group)]; }

std::optional<uint32_t> valueOf(const Modifier& modifier, const Statement& statement) {
  const std::optional<uint32_t> word = wordOf(modifier.place, statement);
  if (!word) return {};
  // What an indirect access to a UAV says of it depends on whether that has a type.
  const bool isUntyped = statement.primaryField(1, 1), isPrivate = statement.primaryField(2, 2) == 3;
  if ((Table::says(Table::typedKind, modifier) || Table::says(Table::typedFormat, modifier)) && isUntyped)
    return {};
  // This and the next test exclude each other, so an access has a length or a stride, but not
  // both, and a typed one has neither.
  if (Table::says(Table::untypedLength, modifier) && !(isUntyped && isPrivate)) return {};
  if (Table::says(Table::untypedStride, modifier) && !(isUntyped && !isPrivate)) return {};
  const bool isOfTarget = info(statement.opcode).group == Group::SampleInfo && statement.field(24, 1);
  if (Table::says(Table::resource, modifier) && isOfTarget) return {};
  // The shift binds tighter than the "&": with bit 4 and width 3, the word 0x50 gives 5.
  return *word >> modifier.bit & modifier.mask();
}

// Gives the first fault in the order modifiers, destinations, sources, control field, or null when
// there is none.
const char* findInvalidField(const Statement& statement) {
  for (const Modifier* const* modifier = modifiersOf(info(statement.opcode).group); *modifier; ++modifier) {
    const std::optional<uint32_t> value = valueOf(**modifier, statement);
    // An empty list means that the values have no names to check against. Global flags aren't
    // looked up as a single name even where they have a list.
    const bool hasNames = *(*modifier)->names->list && (*modifier)->form() != Modifier::GlobalFlags;
    if (value && hasNames && !(*modifier)->names->nameOf(*value)) return "a modifier has no such value";
  }
  for (const Destination& destination : statement.destinations) {
    if (!destination.fileInfo().prefix) return "there are no such registers";
    if (destination.shift > 6) return "a result can't be shifted so";
    if (const char* reason = findInvalidIndex(destination)) return reason;
  }
  for (const Source& source : statement.sources)
    if (const char* reason = findInvalidSource(source)) return reason;
  switch (statement.opcode) {
    case il_dcl_stream:
    case il_emit_stream:
    case il_cut_stream:
    case il_emit_cut_sream:
      return statement.control() < 4 ? nullptr : "there are four streams";
    case il_dcl_num_thread_per_group:
    case il_dcl_total_num_thread_group:
      // Subtracting one makes a single comparison of both bounds: 1 to 3 become 0 to 2. That 0 is
      // refused rests on unsigned arithmetic, where it wraps to a huge number.
      return statement.control() - 1 < 3 ? nullptr : "a group has one to three dimensions";
    case il_dcl_raw_uav:
    case il_dcl_struct_uav:
      return statement.control() < 1024 ? nullptr : "there are 1024 UAVs";
    default:
      return nullptr;
  }
}

}  // namespace ilc::kivil
