/*
 * Turns a device's family and chip number into the limits and sizes kept in the devState objects.
 * The constructors look the pair up in tables of chip ranges, and each lookup names the value to
 * use when no row matches. devStateSMQ adds stack and register limits to the base facts, while
 * devStatePD may lower the scalar register limit for particular chips.
 */
#include <cstdint>

#include "finalizer/older_sc_compile.h"
#include "frame/options.h"

// Facts about devices that the shader compiler asks its client for.
namespace kivcl {
namespace {

constexpr uint32_t kLast = UINT32_MAX;

// A value for some chips of a family. The first row that matches holds.
struct ChipRange {
  // Both ends of the range belong to it.
  uint32_t family;
  uint32_t firstChip;
  uint32_t lastChip;
  uint32_t value;
};

// For example, family 71 with chip 30 misses the row 0 to 20 and matches 21 to 40, which gives 32.
constexpr ChipRange kWavefrontSizes[] = {
    {70, 0, kLast, 64}, {105, 0, kLast, 64}, {110, 0, kLast, 64}, {120, 0, kLast, 64}, {100, 0, kLast, 64},
    {71, 0, 20, 16},    {71, 21, 40, 32},    {71, 41, 60, 64},    {71, 61, 80, 16},    {71, 81, kLast, 32},
    {72, 0, 20, 16},    {72, 21, 40, 32},    {72, 41, 60, 64},    {72, 61, 80, 16},    {72, 81, kLast, 32},
    {75, 0, kLast, 16}, {85, 0, kLast, 16},  {81, 1, 20, 64},     {81, 21, 60, 32},    {81, 61, kLast, 64},
    {82, 1, 20, 64},    {82, 21, 60, 32},    {82, 61, kLast, 64}, {90, 0, 59, 64},     {90, 60, kLast, 32},
    {91, 0, 59, 64},    {91, 60, kLast, 32}, {95, 1, 32, 64},     {95, 33, 254, 32},   {125, 1, 254, 64},
    {130, 0, 39, 64},
};

// Order matters for family 95: chips 1 to 254 take the first row, and the row for the whole family
// then catches the rest with 0.
constexpr ChipRange kShaderEngines[] = {
    {95, 1, 254, 1}, {95, 0, kLast, 0}, {100, 0, 39, 2},     {110, 0, 39, 2},    {90, 0, 19, 2},
    {91, 0, 19, 2},  {120, 0, 19, 4},   {120, 20, kLast, 2}, {105, 0, kLast, 2},
};

// Chips before the PD family. Those with more registers need none of a clause's own.
constexpr ChipRange kStackEntries[] = {{81, 1, kLast, 512}, {90, 0, 39, 512},      {91, 0, 39, 512},
                                       {100, 0, 39, 512},   {100, 80, kLast, 512}, {105, 1, 254, 512}};
constexpr ChipRange kRegisters[] = {
    {81, 1, 254, 256}, {100, 0, 19, 256}, {100, 80, kLast, 256}, {105, 1, 254, 256}};

template <size_t count>
uint32_t valueOf(const ChipRange (&ranges)[count], uint32_t family, uint32_t chip, uint32_t otherwise) {
  for (const ChipRange& range : ranges)
    if (range.family == family && chip >= range.firstChip && chip <= range.lastChip) return range.value;
  return otherwise;
}

}  // namespace

// A chip without a row gets wavefront size 0 and one shader engine. The lookups read the members
// family and chip, so these must be declared before the values derived from them.
devStateBase::devStateBase(uint32_t familyNumber, uint32_t chipNumber)
    : family(familyNumber),
      chip(chipNumber),
      wavefrontSize(valueOf(kWavefrontSizes, family, chip, 0)),
      shaderEngines(valueOf(kShaderEngines, family, chip, 1)) {}

// The clause limit follows from the register limit: 256 gives 0, and the default of 248 gives 4.
devStateSMQ::devStateSMQ(uint32_t familyNumber, uint32_t chipNumber)
    : devStateBase(familyNumber, chipNumber),
      stackEntryLimit(valueOf(kStackEntries, family, chip, 256)),
      registerLimit(valueOf(kRegisters, family, chip, 248)),
      clauseRegisterLimit(registerLimit == 256 ? 0 : 4) {}

bool needChipWorkaround(const kiv::option::Options* options, uint32_t family, uint32_t chip) {
  // Without options the workaround is on, so a missing options object can't disable it.
  const bool isWanted = !options || options->boolean("workaround-QXT731845");
  return isWanted && family == 130 && (chip == 1 || chip == 20);
}

devStatePD::devStatePD(uint32_t familyNumber, uint32_t chipNumber, const kiv::option::Options* options)
    : devStateBase(familyNumber, chipNumber) {
  // Other chips keep the limit that the class starts with.
  if (needChipWorkaround(options, family, chip)) scalarRegisterLimit = 78;
}

}  // namespace kivcl
