// The table of register files, by number.
#include "ilc/kivil/registers.h"

#include <array>

namespace ilc::kivil {
namespace {

// Expands registers.def at compile time into 64 entries, one for each value of six bits. A number
// without a definition there keeps a null prefix.
constexpr auto kFiles = [] {
  constexpr int Scalar = RegisterFileInfo::Scalar, Array = RegisterFileInfo::Array,
                Numbered = RegisterFileInfo::Numbered, Unnumbered = RegisterFileInfo::Unnumbered,
                SecondIndex = RegisterFileInfo::SecondIndex, Single = RegisterFileInfo::Single;
  std::array<RegisterFileInfo, 64> files{};
#define REGISTERS(number, name, pixelPrefix, prefix, traits) \
  files[number] = {pixelPrefix, prefix, static_cast<uint8_t>(traits)};
#include "ilc/kivil/registers.def"
#undef REGISTERS
  return files;
}();

}  // namespace

// The mask keeps the index inside the array: 70 reads entry 6.
const RegisterFileInfo& registerFileInfo(uint32_t number) { return kFiles[number & 63]; }

}  // namespace ilc::kivil
