#include "sc/opt/memory/fetches.h"

#include <gtest/gtest.h>

#include "sc/opt/opt_test.h"

namespace {

// With the block's first fetch as the one that the others have to match.
std::string Merged(const std::string& loads, int32_t distance = 1) {
  const auto merge = [distance](SCCFG* cfg) {
    std::optional<MergeFetch> group;
    int32_t position = 0;
    for (SCInst* inst : cfg->blocks.Last()->insts) {
      if (!group && MergeFetch::IsFetch(inst)) group.emplace(inst);
      if (group && group->IsInGroup(inst)) group->AddToGroup(inst, position += distance);
    }
    group->MergeElements();
  };
  const std::string after = After(
      merge, ("B0 -> B1\n vt0 = init_opnd\n st0:16 = init_opnd\n uav0 = init_opnd\nB1\n" + loads).c_str());
  return after.substr(after.find("B1\n") + 3);
}

std::string ThreeLoads(const std::string& opcode) {
  const std::string load = " = " + opcode + " vt0, st0:16, #0, uav0";
  return "  vt1" + load + " {offset 4}\n  vt2" + load + "\n  vt3" + load + " {offset 8}\n";
}

TEST(MergeFetch, JoinsAsManyNeighboursAsOneLoadTakes) {
  EXPECT_EQ(Merged(ThreeLoads("buffer_load_dword")),
            "  vt4:8 = buffer_load_dwordx2 vt0, st0:16, #0, uav0\n  vt2 = merge vt4\n  vt1 = merge vt4[4:4]\n"
            "  vt3 = buffer_load_dword vt0, st0:16, #0, uav0 {offset 8}\n");
  EXPECT_EQ(Merged(ThreeLoads("tbuffer_load_format_x")),
            "  vt4:12 = tbuffer_load_format_xyz vt0, st0:16, #0, uav0\n  vt2 = merge vt4\n"
            "  vt1 = merge vt4[4:4]\n  vt3 = merge vt4[8:4]\n");
  EXPECT_EQ(Merged("st1 = s_buffer_load_dword st0:16, #20\n st2 = s_buffer_load_dword st0:16, #16\n"),
            "  st3:8 = s_buffer_load_dword st0:16, #16\n  st2 = merge st3\n  st1 = merge st3[4:4]\n");
}

TEST(MergeFetch, LeavesLoadsThatAreFarApartOrHaveAStoreBetween) {
  EXPECT_EQ(Merged(ThreeLoads("buffer_load_dword"), 20), ThreeLoads("buffer_load_dword"));
  const std::string after = Merged(R"(
    vt1 = buffer_load_dword vt0, st0:16, #0, uav0
    uav0 = buffer_store_dword vt0, vt1, st0:16, #0, uav0 {offset 4}
    vt2 = buffer_load_dword vt0, st0:16, #0, uav0 {offset 4})");
  EXPECT_EQ(after.find("merge"), after.npos) << after;
}

TEST(ReduceLoadWidths, KeepsTheChannelsThatAreRead) {
  const auto text = [](const char* size, const char* fields, const char* pieces) {
    return std::string("B0\n  vt0 = init_opnd\n  vt1") + size + " = image_sample vt0 {" + fields +
           "}\n  s_endpgm " + pieces + "\n";
  };
  EXPECT_EQ(After(ReduceLoadWidths, text(":16", "dmask 15", "vt1[4:4], vt1[12:4]").c_str()),
            text(":8", "dmask 10", "vt1, vt1[4:4]"));
  EXPECT_EQ(After(ReduceLoadWidths, text(":8", "dmask 12", "vt1[4:4]").c_str()), text("", "dmask 8", "vt1"));
  EXPECT_EQ(After(ReduceLoadWidths, text(":20", "dmask 15, tfe", "vt1[16:4]").c_str()),
            text(":8", "dmask 8, tfe", "vt1[4:4]"));
}

}  // namespace
