#include "frame/devices.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "api/compiler.h"

namespace {

kclTargetInfo targetOf(uint32_t arch, uint32_t chip) { return {sizeof(kclTargetInfo), arch, chip}; }

void expectTarget(const kclTargetInfo& target, uint32_t arch, uint32_t chip) {
  EXPECT_EQ(target.size, sizeof(kclTargetInfo));
  EXPECT_EQ(target.arch, arch);
  EXPECT_EQ(target.chip, chip);
}

TEST(Devices, AreFoundByName) {
  const struct {
    const char *arch, *chip;
    uint32_t foundArch, foundChip;
  } cases[] = {
      {"hsail", "Sabrel", KCL_ARCH_HSAIL, 22},
      {"hsail-64", "Vessa", KCL_ARCH_HSAIL_64, 23},
      {"hsail", "Dornal", 0, 0},
      {nullptr, "Vessa", KCL_ARCH_KIVIL, 40},
      {nullptr, "Atom", KCL_ARCH_X86, 53},
      {"x86-64", "Haswell", KCL_ARCH_X86_64, 12},
      {"x86", "Corei7_AVX", KCL_ARCH_X86, 24},
      {"kivil", "Brimmel", KCL_ARCH_KIVIL, 72},
      {"kivil64", "Sabrel", KCL_ARCH_KIVIL_64, 27},
      {"kivil", "brimmel", 0, 0},
      {"HSAIL", "Sabrel", 0, 0},
      {"UnknownFamily", "UnknownChip", 0, 0},
      {nullptr, "UnknownChip", 0, 0},
      {"hsail", nullptr, 0, 0},
      {nullptr, nullptr, 0, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.arch ? c.arch : "any") + " " + (c.chip ? c.chip : "none"));
    kclError error = KCL_ERROR_UNKNOWN;
    expectTarget(kclGetTargetInfo(c.arch, c.chip, &error), c.foundArch, c.foundChip);
    EXPECT_EQ(error, c.foundArch ? KCL_SUCCESS : KCL_ERROR_TARGET);
    expectTarget(kclGetTargetInfo(c.arch, c.chip, nullptr), c.foundArch, c.foundChip);
  }
}

TEST(Devices, AreFoundByRow) {
  const struct {
    const char* arch;
    uint32_t chip;
    uint32_t foundArch;
  } cases[] = {
      {"hsail", 22, KCL_ARCH_HSAIL},
      {"hsail", 21, 0},
      {"hsail", 24, 0},
      {"hsail", 0xFFFFFFFF, 0},
      {"kivil", 74, KCL_ARCH_KIVIL},
      {"kivil", 0, 0},
      {"x86", 53, KCL_ARCH_X86},
      {"arm", 1, 0},
      {nullptr, 1, 0},
      {"x86-64", 21, 0},
      {"x86-64", 27, KCL_ARCH_X86_64},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.chip);
    kclError error = KCL_ERROR_UNKNOWN;
    const kclTargetInfo target = kclGetTargetInfoFromChipID(c.arch, c.chip, &error);
    expectTarget(target, c.foundArch, c.foundArch ? c.chip : 0);
    EXPECT_EQ(error, c.foundArch ? KCL_SUCCESS : KCL_ERROR_TARGET);
  }
}

// Whatever a caller makes up, an answer comes; only rows of the table make a valid target.
TEST(Devices, AnswerForEveryTarget) {
  const struct {
    kclTargetInfo target;
    const char *arch, *family, *chip, *device;
    uint32_t library, chipId, familyId;
    uint64_t options;
    bool isValid;
  } cases[] = {
      {targetOf(3, 22), "hsail", "OX", "Sabrel", "Sabrel", 16, 20, 120, 0, true},
      {targetOf(2, 72), "kivil", "FN", "Brimmel", "Brimmel", 14, 1, 130, 0x3082b, true},
      {targetOf(6, 1), "kivil64", "PD", "Vessa", "Vessa", 12, 1, 110, 0x1092b, true},
      {targetOf(1, 23), "x86", "SandyBridge", "Corei7_AVX", "Corei7_AVX", 9, 0, 1, 3, true},
      {targetOf(3, 0), "hsail", "UnknownFamily", "UnknownChip", "hsail", 0, 0, 0, 0, true},
      {targetOf(3, 24), "hsail", "UnknownFamily", "UnknownChip", "UnknownChip", 0, 0, 0, 0, false},
      {targetOf(2, 75), "kivil", "UnknownFamily", "UnknownChip", "UnknownChip", 0, 0, 0, 0, false},
      {targetOf(0, 0), "UnknownFamily", "UnknownFamily", "UnknownChip", "UnknownFamily", 0, 0, 0, 0, false},
      {targetOf(7, 0), nullptr, "UnknownFamily", "UnknownChip", "", 0, 0, 0, 0, false},
      {targetOf(~0u, ~0u), nullptr, "UnknownFamily", "UnknownChip", "UnknownChip", 0, 0, 0, 0, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::to_string(c.target.arch) + ":" + std::to_string(c.target.chip));
    EXPECT_STREQ(kclGetArchitecture(c.target), c.arch);
    EXPECT_STREQ(kclGetFamily(c.target), c.family);
    EXPECT_STREQ(kclGetChip(c.target), c.chip);
    EXPECT_EQ(kclGetChipOptions(c.target), c.options);
    EXPECT_STREQ(kcl::getDeviceName(&c.target), c.device);
    EXPECT_EQ(kcl::getLibraryType(&c.target), c.library);
    EXPECT_EQ(kcl::getChipEnum(&c.target), c.chipId);
    EXPECT_EQ(kcl::getFamilyEnum(&c.target), c.familyId);
    EXPECT_EQ(kcl::kclValidateTarget(&c.target), c.isValid);
  }
}

TEST(Devices, AreListed) {
  size_t count = 0;
  EXPECT_EQ(kclGetArchInfo(nullptr, &count), KCL_SUCCESS);
  EXPECT_EQ(count, 6u);
  std::vector<const char*> names(6);
  count = 3;
  EXPECT_EQ(kclGetArchInfo(names.data(), &count), KCL_SUCCESS);
  EXPECT_STREQ(names[2], "hsail");
  EXPECT_EQ(names[3], nullptr);
  EXPECT_EQ(kclGetArchInfo(names.data(), nullptr), KCL_SUCCESS);
  EXPECT_STREQ(names[5], "kivil64");
  EXPECT_EQ(kclGetArchInfo(nullptr, nullptr), KCL_ERROR_ARGUMENT);

  // Each name that is listed is one that can be looked up.
  for (const char* arch : names) {
    EXPECT_EQ(kclGetDeviceInfo(arch, nullptr, &count), KCL_SUCCESS);
    std::vector<const char*> chips(count);
    EXPECT_EQ(kclGetDeviceInfo(arch, chips.data(), nullptr), KCL_SUCCESS);
    for (const char* chip : chips) EXPECT_STREQ(kclGetChip(kclGetTargetInfo(arch, chip, nullptr)), chip);
  }
  EXPECT_EQ(kclGetDeviceInfo("hsail", nullptr, &count), KCL_SUCCESS);
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(kclGetDeviceInfo("arm", nullptr, &count), KCL_SUCCESS);
  EXPECT_EQ(count, 0u);
  EXPECT_EQ(kclGetDeviceInfo("hsail", nullptr, nullptr), KCL_ERROR_ARGUMENT);
  EXPECT_EQ(kclGetDeviceInfo(nullptr, nullptr, &count), KCL_ERROR_ARGUMENT);
}

}  // namespace
