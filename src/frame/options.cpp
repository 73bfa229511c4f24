#include "frame/options.h"

#include <algorithm>
#include <iterator>

#include "frame/option_table.h"

// The option record: its defaults, its values by name, and what the driver adds.
namespace kiv::option {

ParsedOptions::ParsedOptions() : values_(optionCount) {
  for (size_t i = 0; i < optionCount; ++i) {
    values_[i].number = optionTable[i].initial;
    if (optionTable[i].initialText) values_[i].text = optionTable[i].initialText;
  }
}

bool ParsedOptions::boolean(std::string_view name) const { return integer(name) != 0; }
uint32_t ParsedOptions::integer(std::string_view name) const { return values_[optionIndex(name)].number; }
bool ParsedOptions::isOptionSeen(std::string_view name) const { return values_[optionIndex(name)].seen; }

const char* ParsedOptions::text(std::string_view name) const {
  const std::string& text = values_[optionIndex(name)].text;
  return text.empty() ? nullptr : text.c_str();
}

void Options::setDumpFileRoot(std::string_view deviceName) {
  dumpFileRoot = text("dump-prefix");
  dumpFileRoot += "_" + std::to_string(buildIdentity) + "_";
  dumpFileRoot += deviceName;
}

void Options::setPerBuildInfo(std::string_view deviceName, int marker, bool computeLimit) {
  perBuildMarker = marker;
  setDumpFileRoot(deviceName);
  derivedWaveLimit = -1;
  if (!computeLimit) return;

  constexpr int assumedSize[] = {256, 1, 1};
  if (workGroupSize[0] == -1) std::copy(std::begin(assumedSize), std::end(assumedSize), workGroupSize);
  int waves = workGroupSize[0] / 64;
  derivedWaveLimit = waves <= 1 ? 128 : 256 / waves;
}

bool Options::equals(const Options& other, bool skipFrontEnd) const {
  for (size_t i = 0; i < optionCount; ++i) {
    const Value &mine = values_[i], &theirs = other.values_[i];
    if (!(optionTable[i].use & Stored)) continue;
    if (mine.number != theirs.number || mine.text != theirs.text) return false;
  }
  return (skipFrontEnd || frontEndOptions == other.frontEndOptions) && llvmOptions == other.llvmOptions &&
         std::equal(std::begin(workGroupSize), std::end(workGroupSize), other.workGroupSize) &&
         derivedWaveLimit == other.derivedWaveLimit;
}

void Options::setOptionVariablesAs(const Options& other) {
  for (size_t i = 0; i < optionCount; ++i) {
    if (!(optionTable[i].use & Stored) || !other.values_[i].seen) continue;
    values_[i].number = other.values_[i].number;
    values_[i].text = other.values_[i].text;
  }
}

}  // namespace kiv::option
