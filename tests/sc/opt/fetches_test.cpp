/*
 * Runs the optimisations of loads on small IR texts: joining neighbouring fetches, dropping
 * channels that nobody reads, and sharing repeated loads of descriptors and samplers. The results
 * are compared whole where the output is short, and searched for the telling instructions
 * otherwise. MergeFetch is no pass of its own, so Merged collects the group for it and then has it
 * merge.
 */
#include "sc/opt/memory/fetches.h"

#include <gtest/gtest.h>

#include "sc/brig/kernel_info.h"
#include "sc/opt/opt_test.h"

namespace {

// With the block's first fetch as the one that the others have to match.
std::string Merged(const std::string& loads, int32_t distance = 1) {
  // Does by hand what a pass would: the first fetch founds the group, each later instruction is
  // asked whether it belongs before it is added, and the merge comes after the walk, so the list
  // isn't changed under the loop. The last block has to contain a fetch, or there is no group to
  // merge.
  const auto merge = [distance](SCCFG* cfg) {
    std::optional<MergeFetch> group;
    // Stands for the place in the block. It moves by distance for each member, so a distance of 20
    // puts three loads at 20, 40 and 60.
    int32_t position = 0;
    for (SCInst* inst : cfg->blocks.Last()->insts) {
      if (!group && MergeFetch::IsFetch(inst)) group.emplace(inst);
      if (group && group->IsInGroup(inst)) group->AddToGroup(inst, position += distance);
    }
    group->MergeElements();
  };
  // The operands are defined in a block before, which leaves the loads alone in the block that is
  // merged.
  const std::string after = After(
      merge, ("B0 -> B1\n vt0 = init_opnd\n st0:16 = init_opnd\n uav0 = init_opnd\nB1\n" + loads).c_str());
  return after.substr(after.find("B1\n") + 3);
}

std::string ThreeLoads(const std::string& opcode) {
  const std::string load = " = " + opcode + " vt0, st0:16, #0, uav0";
  // The offsets come as 4, 0 and 8, so the load that founds the group isn't the one with the
  // lowest address.
  return "  vt1" + load + " {offset 4}\n  vt2" + load + "\n  vt3" + load + " {offset 8}\n";
}

TEST(MergeFetch, JoinsAsManyNeighboursAsOneLoadTakes) {
  // Here one load takes two neighbours: offsets 0 and 4 become the two halves of vt4, and the load
  // at 8 stays. The format load below takes all three.
  EXPECT_EQ(Merged(ThreeLoads("buffer_load_dword")),
            "  vt4:8 = buffer_load_dwordx2 vt0, st0:16, #0, uav0\n  vt2 = merge vt4\n  vt1 = merge vt4[4:4]\n"
            "  vt3 = buffer_load_dword vt0, st0:16, #0, uav0 {offset 8}\n");
  EXPECT_EQ(Merged(ThreeLoads("tbuffer_load_format_x")),
            "  vt4:12 = tbuffer_load_format_xyz vt0, st0:16, #0, uav0\n  vt2 = merge vt4\n"
            "  vt1 = merge vt4[4:4]\n  vt3 = merge vt4[8:4]\n");
  // For scalar loads the offset is an operand, and the merged load starts at the lower one, 16,
  // though it came second.
  EXPECT_EQ(Merged("st1 = s_buffer_load_dword st0:16, #20\n st2 = s_buffer_load_dword st0:16, #16\n"),
            "  st3:8 = s_buffer_load_dword st0:16, #16\n  st2 = merge st3\n  st1 = merge st3[4:4]\n");
}

TEST(MergeFetch, LeavesLoadsThatAreFarApartOrHaveAStoreBetween) {
  EXPECT_EQ(Merged(ThreeLoads("buffer_load_dword"), 20), ThreeLoads("buffer_load_dword"));
  // The store writes the address that the second load reads and defines uav0 anew, so that load
  // can't move up to the first.
  const std::string after = Merged(R"(
    vt1 = buffer_load_dword vt0, st0:16, #0, uav0
    uav0 = buffer_store_dword vt0, vt1, st0:16, #0, uav0 {offset 4}
    vt2 = buffer_load_dword vt0, st0:16, #0, uav0 {offset 4})");
  EXPECT_EQ(after.find("merge"), after.npos) << after;
}

TEST(ReduceLoadWidths, KeepsTheChannelsThatAreRead) {
  // Builds the input as well as the expected output. A piece such as vt1[12:4] is four bytes from
  // byte 12 on.
  const auto text = [](const char* size, const char* fields, const char* pieces) {
    return std::string("B0\n  vt0 = init_opnd\n  vt1") + size + " = image_sample vt0 {" + fields +
           "}\n  s_endpgm " + pieces + "\n";
  };
  // Bytes 4 and 12 are channels 1 and 3, so the mask becomes 0b1010 = 10. The result shrinks to
  // two words, and the piece at 12 moves to 4.
  EXPECT_EQ(After(ReduceLoadWidths, text(":16", "dmask 15", "vt1[4:4], vt1[12:4]").c_str()),
            text(":8", "dmask 10", "vt1, vt1[4:4]"));
  // The result has just the channels in the mask, packed: with 0b1100 the word at 4 is channel 3,
  // which alone is mask 8.
  EXPECT_EQ(After(ReduceLoadWidths, text(":8", "dmask 12", "vt1[4:4]").c_str()), text("", "dmask 8", "vt1"));
  // tfe adds a word after the channels, here at byte 16. One channel is kept although none is
  // read, so that word moves to 4.
  EXPECT_EQ(After(ReduceLoadWidths, text(":20", "dmask 15, tfe", "vt1[16:4]").c_str()),
            text(":8", "dmask 8, tfe", "vt1[4:4]"));
}

// Each branch has loaded what it reads. Pointers stay alone.
TEST(ArgumentLoads, BringEachDescriptorOnce) {
  // st2 repeats st1 and can be shared, while st3 has another offset. st5 repeats st4 too, but with
  // 8 bytes it is a pointer.
  const std::string after = After(JoinArgumentLoads, R"(
    B0 -> B1
      st0:8 = init_opnd
      st1:32 = s_load_dword st0:8, #32
      st2:32 = s_load_dword st0:8, #32
      st3:32 = s_load_dword st0:8, #64
      st4:8 = s_load_dword st0:8, #96
      st5:8 = s_load_dword st0:8, #96
    B1
      vt1 = image_load v0, st2:32
      vt2 = image_load v0, st3:32)");
  EXPECT_NE(after.find("st2:32 = merge st1:32\n"), after.npos) << after;
  // The reader in the other block has to take st1 directly, not through the merge that replaced
  // the load of st2.
  EXPECT_NE(after.find("vt1 = image_load v0, st1:32\n  vt2 = image_load v0, st3:32\n"), after.npos) << after;
  EXPECT_NE(after.find("st5:8 = s_load_dword"), after.npos) << after;
}

TEST(SampleCoordinates, TakeOneLoadOfASamplerForAllBranches) {
  // The kernel has to be set before the pass runs, and it lives no longer than this call.
  const auto pass = [](SCCFG* cfg) {
    KernelInfo kernel(&cfg->compiler->passArena);
    cfg->compiler->kernel = &kernel;
    ComputeSampleScalesFirst(cfg);
  };
  // B3 and B4 load the same sampler at offset 0, but neither runs before the other, so a shared
  // load has to stand above both. The one at offset 16 is another sampler.
  const std::string after = After(pass, R"(
    B0 -> B1
      vt0:8 = init_opnd
      st0:32 = init_opnd
      b1 = init_opnd
    B1 (B0, B5) -> B2, B7  loop footer B5 exit B8
    B2 (B1) -> B3, B4  if exit B5
      if_th_bit1 b1
    B3 (B2) -> B5
      st1:16 = s_load_dword #0x500000000:8, #0
      vt1 = image_sample vt0:8, st0:32, st1:16 {dmask 1}
    B4 (B2) -> B5
      st2:16 = s_load_dword #0x500000000:8, #0
      vt2 = image_sample vt0:8, st0:32, st2:16 {dmask 1}
      st3:16 = s_load_dword #0x500000000:8, #16
      vt3 = image_sample vt0:8, st0:32, st3:16 {dmask 1}
    B5 (B3, B4) -> B1
    B7 (B1) -> B8
    B8 (B7) -> B9
    B9 (B8))");
  // st1 was loaded in B3, which doesn't lead to B4; reading it here shows that the load has moved
  // up.
  EXPECT_NE(after.find("vt2 = image_sample vt0:8, st0:32, st1:16"), after.npos) << after;
  EXPECT_NE(after.find("vt3 = image_sample vt0:8, st0:32, st3:16"), after.npos) << after;
}

}  // namespace
