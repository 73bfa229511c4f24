// The fields that a text writes between an instruction's keyword and its operands.
#pragma once
#include <optional>
#include <string_view>

#include "ilc/kivil/statement.h"

namespace ilc::kivil {

// The names of a field's values.
struct NameList {
  const char* mark;  // stands in texts for a value without a name
  const char* list;  // as in modifiers.def

  // None for a value that the field may not have, empty for one that texts leave out.
  std::optional<std::string_view> nameOf(uint32_t value) const;
  // In any case of letters.
  std::optional<uint32_t> valueOf(std::string_view name) const;
};

struct Modifier {
  enum Place : uint8_t { First, Primary, Secondary, Resource, Offsets, Value0, Value1 };
  enum Form : uint16_t {
    Flag,
    Number,
    Hex,
    Name,
    Word,
    Fixed71,
    Fixed34,
    Kind,          // a resource's kind, and maybe "unnorm", which is bit 31 of the first word
    CompareWith,   // a float of the list
    Unroll,        // a count; 0 has a code of its own
    TexelOffsets,  // three numbers
    Arena,         // bit 31, without the word that it announces elsewhere
    Address64,     // only for raw UAVs
    LanePattern,
    InitialValue,
    GlobalFlags,
    FormMask = 0xFF,
    IfSet = 0x100,
    Direct = 0x200,
    Extended = 0x400,
    Unextended = 0x800,
    Unwritten = 0x1000
  };

  const char* text;
  Place place;
  uint8_t bit, width;
  uint16_t flags;
  const NameList* names;

  Form form() const { return static_cast<Form>(flags & FormMask); }
  uint32_t mask() const { return width == 32 ? ~0u : (1u << width) - 1; }
};

// Ends with null.
const Modifier* const* modifiersOf(Group group);

// The modifier's value in the statement; none where it says nothing: its word isn't there, or the statement
// tells it otherwise.
std::optional<uint32_t> valueOf(const Modifier& modifier, const Statement& statement);

}  // namespace ilc::kivil
