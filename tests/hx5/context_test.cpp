#include <gtest/gtest.h>

#include <sstream>

#include "hx5/hx5.h"

using namespace hx5;

namespace {

TEST(Context, SelectsChips) {
  auto ctx = hx5_new();
  std::ostringstream messages;
  ctx->messages = &messages;
  EXPECT_STREQ(hx5_getasic(*ctx), "PD");
  EXPECT_TRUE(hx5_setasic(*ctx, "vessa"));
  EXPECT_FALSE(hx5_setasic(*ctx, "nothing"));
  EXPECT_STREQ(hx5_getasic(*ctx), "VESSA");
  EXPECT_EQ(messages.str(), "*E,SPASIC: unknown ASIC 'nothing' specified\n");

  et_warning(*ctx, "DEPREC", "old");
  EXPECT_EQ(ctx->warning_count, 1);
  EXPECT_NE(messages.str().find("*W,DEPREC: old\n"), std::string::npos);
}

TEST(Context, TellsWhatItsChipCanDo) {
  auto ctx = hx5_new();
  for (size_t row = 0; row < asics.size(); ++row) {
    hx5_setasic(*ctx, asics[row].name);
    EXPECT_EQ(hx5_asicinfo(*ctx, "ASIC_THREAD_SIZE"), 64);
    EXPECT_EQ(hx5_asicinfo(*ctx, "ASIC_FED_INSTRUCTIONS"), row <= 1 || row == 13) << row;
  }
}

TEST(Context, TreatsWarningsAsErrorsOnRequest) {
  const std::string encountered = " encountered - treating warnings as errors.\n\n";
  const struct {
    const char* option;
    std::optional<std::string_view> value;
    int warnings;
    std::string error;
  } cases[] = {
      {"Werror", {}, 1, "*E,WERROR: 1 warning" + encountered},
      {"Werror", "on", 2, "*E,WERROR: 2 warnings" + encountered},
      {"Werror", "true", 0, ""},
      {"Werror", "0", 1, ""},
      {"Werror", "TRUE", 1, "*E,OPTION: 'TRUE' is not a valid Boolean value\n"},
      {"werror", "1", 1, "*E,OPTION: 'werror' is not a valid hx5 option\n"},
  };
  for (const auto& c : cases) {
    auto ctx = hx5_new();
    std::ostringstream warnings, errors;
    ctx->messages = &warnings;
    for (int i = 0; i < c.warnings; ++i) et_warning(*ctx, "DEPREC", "old");
    ctx->messages = &errors;
    bool isSet = hx5_set_option(*ctx, c.option, c.value);
    EXPECT_EQ(hx5_close(std::move(ctx)) && isSet, c.error.empty());
    EXPECT_EQ(errors.str(), c.error);
  }
}

// First address and length of each segment.
std::map<uint64_t, size_t> segments(const hx5_vm& image) {
  std::map<uint64_t, size_t> result;
  for (const auto& [first, words] : image.segments) result[first] = words.size();
  return result;
}

TEST(Image, JoinsSegmentsThatTouch) {
  using Segments = std::map<uint64_t, size_t>;
  hx5_vm image;
  EXPECT_EQ(hx5_vm_read(image, 5), 0u);
  EXPECT_FALSE(hx5_vm_present(image, 5));

  constexpr uint64_t last = ~uint64_t{0};
  hx5_vm_write(image, 0, 1);
  hx5_vm_write(image, last, 4);
  hx5_vm_write(image, 200, 3);
  EXPECT_EQ(segments(image), (Segments{{0, 64}, {192, 64}, {last - 63, 64}}));
  hx5_vm_write(image, 100, 2);
  EXPECT_EQ(segments(image), (Segments{{0, 128}, {192, 64}, {last - 63, 64}}));
  hx5_vm_write(image, 130, 9);
  EXPECT_EQ(segments(image), (Segments{{0, 256}, {last - 63, 64}}));

  const std::pair<uint64_t, uint32_t> words[] = {{0, 1}, {100, 2}, {130, 9}, {200, 3}, {last, 4}, {255, 0}};
  for (auto [address, word] : words) EXPECT_EQ(hx5_vm_read(image, address), word) << address;
  EXPECT_TRUE(hx5_vm_present(image, 255));
  EXPECT_FALSE(hx5_vm_present(image, 256));
}

TEST(Image, IsFilledOnDemand) {
  int asked = 0;
  hx5_vm image = hx5_vm_new_fill([&](hx5_vm& vm, uint64_t address) {
    ++asked;
    if (address < 64) hx5_vm_write(vm, address, 0xBF810000);
  });
  EXPECT_FALSE(hx5_vm_present(image, 64));
  auto ctx = hx5_new();
  auto text =
      hx5_disasm(*ctx, image, 0, "f", HX5_NO_TYPE, {}, 0, HX5_DISASM_NO_HEADER | HX5_DISASM_NO_ADDRESS);
  EXPECT_EQ(text, "shader f\n\n  s_endpgm      \nend\n");
  EXPECT_EQ(asked, 2);
}

TEST(Text, KnowsItsColumn) {
  hx5_text out;
  bprintf(out, "%s\nab", std::string(1000, 'x').c_str());
  EXPECT_EQ(out.column, 2);
  btab(out, 5);
  EXPECT_EQ(out.column, 5);
  btab(out, 5);
  EXPECT_EQ(out.column, 6);
  bcmt(out, "one\ntwo", "// ", "  // ", "\n");
  EXPECT_EQ(out.column, 6);
  EXPECT_EQ(bget(out), std::string(1000, 'x') + "\nab    // one\n  // two\n");
  EXPECT_EQ(out.text, "");
  EXPECT_EQ(out.column, 0);
}

}  // namespace
