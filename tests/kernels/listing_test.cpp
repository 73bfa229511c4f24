#include <gtest/gtest.h>

#include <cstring>
#include <regex>

#include "hx5/hx5.h"
#include "kernels/compile.h"

// The listing of a kernel's device code is a program: assembled again, it computes the same.

namespace {

// The distance to a function is a literal that counts bytes. If it's small, the assembler takes the chip's
// constant, which has no word of its own: an idle instruction keeps the function in its place.
std::string KeepDistances(const std::string& listing) {
  static const std::regex small(
      R"((s_getpc_b64[^\n]*\n *s_(add|sub)_u32 [^\n/]*, 0x000000([0-3].|40)\b[^\n]*\n))");
  return std::regex_replace(listing, small, "$1s_nop 0\n");
}

// Assembles what the code's listing says. The text names its chip.
std::vector<uint32_t> AssembleListing(const std::vector<uint32_t>& code, const char* asic) {
  auto context = hx5::hx5_new();
  hx5::hx5_setasic(*context, asic);
  hx5::hx5_vm image = hx5::hx5_vm_new_ptr(0, code.size(), code.data());
  const auto listing =
      hx5::hx5_disasm(*context, image, 0, "main", hx5::HX5_CS, {}, code.size(), hx5::HX5_DISASM_SWEEP);
  auto reader = hx5::hx5_new();
  if (!listing || !hx5::hx5_parse_string(*reader, KeepDistances(*listing))) return {};
  const auto shader = hx5::hx5_compile(*reader, "main");
  return shader ? shader->code : std::vector<uint32_t>();
}

TEST(Listing, AssemblesToTheSameCode) {
  const struct {
    TargetChip chip;
    const char* asic;
  } chips[] = {{SCCHIP_VESSA, "VESSA"}, {SCCHIP_SABREL, "SABREL"}};
  for (const auto& [chip, asic] : chips) {
    for (const CorpusKernel& kernel : kCorpus) {
      SCOPED_TRACE(std::string(kernel.name) + " for " + asic);
      CompiledKernel compiled = CompileKernel(kernel.Text(), chip);
      ASSERT_EQ(compiled.code, E_SC_OK);
      const auto device = static_cast<wave::Chip>(chip - SCCHIP_VESSA);
      const std::vector<uint32_t> code =
          wave::readKernel(device, compiled.object.data(), compiled.object.size()).code;
      const std::vector<uint32_t> again = AssembleListing(code, asic);
      if (again == code) continue;

      // Another encoding of some instruction, as a literal that is a constant of the chip; then the numbers
      // count.
      ASSERT_FALSE(again.empty());
      compiled.object.resize(compiled.object.size() - code.size() * 4 + again.size() * 4);
      std::memcpy(compiled.object.data() + compiled.object.size() - again.size() * 4, again.data(),
                  again.size() * 4);
      EXPECT_EQ(RunKernel(compiled.object, chip, kernel.launch()), "");
    }
  }
}

}  // namespace
