#include <regex>

#include "../groups/start.h"
#include "ilc/opt/memory/merge_uavs.h"
#include "run.h"

namespace ilc {
namespace {

// Results in r2.
const struct {
  const char* name;
  const char* body;
} kPrograms[] = {
    {"results that keep channels", kKeptChannels},
    {"constants in many windows", R"(iadd r3, cb0[1], cb0[2]
ixor r3, r3, cb1[20].wzyx
ixor r3, r3, cb1[500]
ixor r3, r3, cb0[3]
iadd r2, r3, cb0[5].xxyy
)"},
    {"a constant by its number", "iand r4.x, r1.x, l0.y\niadd r2, r1, cb1[r4.x + 7]\n"},
    {"group memory", kGroupMemory},
    {"doubles", R"(f2d r3.xy, l1.x
f2d r3.zw, l1.y
dmul r4.xy, r3.xy, r3.zw
dadd r4.zw, r3.zw, r4.xy
d2f r2.x, r4.xy
d2f r2.y, r4.zw
mov r2.zw, r1
)"},
};

TEST(GroupPrograms, FindWhatTheyRead) {
  for (const auto& program : kPrograms)
    for (const sc::TargetChip chip : {sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR})
      for (const bool inGroups : {false, true}) {
        SCOPED_TRACE(program.name + std::string(" on ") + sc::FactsOf(chip).name +
                     (inGroups ? " in groups" : ""));
        GroupProgram(kStart + std::string(program.body) + "uav_raw_store_id(0) mem0, r0.x, r2\nend\n", chip,
                     inGroups)
            .ExpectSame([](Interp& interp) {
              std::vector<uint32_t> numbers(256), constants(2400);
              for (uint32_t i = 0; i < 256; ++i) numbers[i] = i * 0x01234567;
              for (uint32_t i = 0; i < 2400; ++i) constants[i] = 0x3F800000 + i * 0x1000;
              interp.uavs[0] = Bytes(numbers);
              interp.constants[0] = interp.constants[1] = Bytes(constants);
            });
      }
}

// One export has up to four words, any equal distance apart.
TEST(GroupPrograms, StoreWordsThatLieApart) {
  constexpr struct {
    const char* offsets;  // of four stores from the lane's own word
    const char* wanted;   // exports, in this order
  } kCases[] = {
      {"0, 256, 512, 768", "xyzw 256"},
      {"768, 0, 256, 0", "xy_w 256"},
      {"0, 512, 768, 768", "x_zw 256"},
      {"0, 256, 1024, 5000", "xy__ 256 xy__ 3976"},
      {"0, 5120, 10240, 15360", "x___ 4 x___ 4 x___ 4 x___ 4"},  // further apart than an export can tell
  };
  for (const auto& test : kCases)
    for (const sc::TargetChip chip : {sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR})
      for (const bool isCached : {false, true}) {
        SCOPED_TRACE(test.offsets + std::string(" on ") + sc::FactsOf(chip).name +
                     (isCached ? ", cached" : ""));
        std::string text = std::string("il_cs_2_0\ndcl_num_thread_per_group 64, 1, 1\ndcl_raw_uav_id(0)\n") +
                           "dcl_literal l0, " + test.offsets + "\ndcl_literal l1, 2, 7, 16380, 5\n" +
                           "ishl r0.x, vAbsTid0.x, l1.x\nimul r1, vAbsTid0.x, l1\niadd r2, r0.x, l0\n";
        for (const char c : {'x', 'y', 'z', 'w'})
          text += std::string("uav_raw_store_id(0) mem0.x___, r2.") + c + ", r1." + c + "\n";
        if (isCached) text += "uav_add_id(0) l1.z, l1.x\n";
        GroupProgram program(text + "end\n", chip);
        SpreadUavStores(program.cfg());
        program.ExpectSame([](Interp& interp) { interp.uavs[0] = Bytes(std::vector<uint32_t>(4096)); });
        if (isCached) continue;
        const std::string listing = ListingOf(program.code, chip);
        const std::regex store(R"(RAT\(0\)\[R\d+\](\.[xyzw_]+)?, R\d+, ARRAY_SIZE\((\d+)\))");
        std::string exports;
        for (std::sregex_iterator i(listing.begin(), listing.end(), store), end; i != end; ++i)
          exports += (i->length(1) ? i->str(1).substr(1) : "xyzw") + " " + i->str(2) + " ";
        EXPECT_EQ(exports, test.wanted + std::string(" ")) << listing;
      }
}

}  // namespace
}  // namespace ilc
