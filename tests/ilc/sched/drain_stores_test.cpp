/*
 * Checks how DrainStores() changes stores to group memory that a barrier follows. Each program is
 * read, put into SSA form and written down as a line of access names before and after the pass. On
 * one chip a store turns into an operation that returns a value, or gets a read behind it; on the
 * other chip the line must stay the same.
 */
#include "ilc/sched/drain_stores.h"

#include <gtest/gtest.h>

#include "../il2ir/run.h"
#include "../steps.h"

namespace ilc {
namespace {

// The accesses to group memory in the order of the program.
std::string AccessesOf(CFG* cfg) {
  std::string text;
  for (const Block* block : cfg->blocks) {
    for (const IRInst* inst : block->insts)
      if (inst->Is(Attr::Lds)) text += std::string(text.empty() ? "" : " ") + inst->info->name;
    // The mark follows the accesses of its own block, so what stands left of it was issued before
    // the barrier.
    if (block->Is(BlockKind::SyncBarrier)) text += " |";
  }
  return text;
}

TEST(StoresBeforeBarriers, ReturnWhatWasThere) {
  // The accesses are those expected on SCCHIP_ZINDAR. A store that another access follows stays a
  // plain write, and a byte store gets a read of its own instead of an exchange.
  const struct {
    const char* name;
    const char* body;
    const char* accesses;
  } kCases[] = {
      {"the last store", "lds_store_id(1) r1.x, r2.x\nlds_add_id(1) r1.y, r2.x\nfence_threads_lds\n",
       "IrLDSWrite IrLDSReadAdd |"},
      {"each path's", R"(if_logicalnz r2.x
lds_store_id(1) r1.x, r2.x
else
lds_umax_id(1) r1.x, r2.x
endif
fence_threads_lds
)",
       "IrLDSReadXchg IrLDSReadUMax |"},
      {"a byte", "lds_store_byte_id(1) r1.x, r2.x\nfence_threads_lds\n", "IrLDSWriteByte IrLDSReadUByte |"},
      {"none behind a load", "lds_store_id(1) r1.x, r2.x\nlds_load_id(1) r2.y, r1.x\nfence_threads_lds\n",
       "IrLDSWrite IrLDSRead |"},
      {"each barrier's",
       "lds_store_id(1) r1.x, r2.x\nfence_threads_lds\nlds_store_id(1) r1.x, r2.y\nfence_threads_lds\n",
       "IrLDSReadXchg | IrLDSReadXchg |"},
  };
  for (const auto& c : kCases)
    for (const sc::TargetChip chip : {sc::SCCHIP_ZINDAR, sc::SCCHIP_LARROW}) {
      KivilProgram program(R"(il_cs_2_0
dcl_num_thread_per_group 128
dcl_raw_uav_id(0)
dcl_lds_id(1) 1024
dcl_literal l0, 2, 3, 4, 5
ishl r1, vTidInGrp0.x, l0
uav_raw_load_id(0) r2, r1.x
)" + std::string(c.body) + "uav_raw_store_id(0) mem, r1.x, r2\nend\n",
                           chip);
      ASSERT_EQ(program.error, 0);
      SetOptions(program.graph);
      CFG* cfg = program.graph.get();
      BuildSSA(cfg);
      // Has to be taken now, since the pass changes the graph in place.
      const std::string before = AccessesOf(cfg);
      DrainStores(cfg);
      EXPECT_EQ(AccessesOf(cfg), chip == sc::SCCHIP_ZINDAR ? c.accesses : before) << c.name;
    }
}

}  // namespace
}  // namespace ilc
