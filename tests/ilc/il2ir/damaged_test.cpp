// Damaged programs are translated, or refused.
#include <gtest/gtest.h>

#include <sstream>

#include "run.h"

namespace ilc {
namespace {

const char* const kProgram = R"(il_cs_2_0
dcl_global_flags refactoringAllowed
dcl_num_thread_per_group 64, 2, 1
dcl_max_thread_per_group 128
dcl_immed_cbcount = 4 1 2 3 4
dcl_literal l0, 1, 2, 3, 4
dcl_indexed_temp_array x2[9]
dcl_lds_id(1) 512
dcl_struct_lds_id(2) 12, 8
dcl_gds_id(1) 64
dcl_raw_uav_id(1)
dcl_struct_uav_id(2) 16
dcl_arena_uav_id(8)
dcl_raw_srv_id(1)
dcl_struct_srv_id(2) 12
def c3, 1.0, 2.0, 3.0, 4.0
mov r0, vAbsTid0
add_x2_sat r1.x01w, r0_neg(x)_bias, c3_abs
mov x2[r1.y+3].xy, cb1[r3.x+2]
mov r2, x2[r1.x]
add r2, icb[r2.x], cb[r1.x+1][4]
uav_raw_load_ext_indirect_untyped_stride(4) r0, r1, r2
uav_arena_store_id(8)_size(byte) r0.x, r1.x
uav_read_cmp_xchg_id(2)_b64 r4, r3.xy, r1, r2
lds_read_add_id(2) r0.x, r1.xy, r2.x
gds_store_id(1) r0.x, r1.x
lds_store_vec_id(2) mem.xy, r3.x, r3.y, r1
srv_struct_load_id(2) r0, r1.xy
load_id(1)_aoffimmi(1, 2, 3) r0, r1
det_matrix(4x4) r1, r2
mmul_matrix(3x4) r1, r2, r3
ddiv r1, r2, r3
u64mod r1, r2, r3
fence_threads_lds_memory
loop i1
  mov r5, x2[al+1]
  whileloop
    break_logicalnz r0
    continue_logicalz r1.x
    switch r0.x
    case 2
      if_logicalnz r1
        break
      endif
    default
      call 7
    endswitch
    ifc_relop(ge) r0.x, r1.x
      ret_dyn
    else
      flat_atomic_op(add) r0, r1, r2
    endif
  endloop
endloop
endmain
func 7
ret_logicalz r3
ret
end
)";

void Translate(const std::vector<uint32_t>& damaged, sc::TargetChip chip) {
  // A copy of the right size shows reads beyond the end.
  const std::vector<uint32_t> tokens(damaged.begin(), damaged.end());
  for (const bool keepsCalls : {false, true}) {
    TestGraph graph(chip);
    kivil::ProgramReader::Options options;
    options.keepCalls = keepsCalls;
    try {
      kivil::ProgramReader program(tokens.data(), tokens.size(), options);
      TranslateProgram(program, graph.get());
      BuildSSA(graph.get());
    } catch (const sc::CompileError&) {
    } catch (const kivil::ProgramFault&) {
    }
  }
}

TEST(Il2Ir, ReadsDamagedPrograms) {
  ASSERT_EQ(kivil::faultsOf(kProgram), "");
  EXPECT_EQ(KivilProgram(kProgram).error, 0);
  const std::vector<uint32_t> tokens = kivil::tokensOf(kProgram);
  for (size_t i = 0; i < tokens.size(); ++i) {
    const sc::TargetChip chip = i % 2 ? sc::SCCHIP_VESSA : sc::SCCHIP_LARROW;
    std::vector<uint32_t> damaged = tokens;
    for (int bit = 0; bit < 32; ++bit) {
      damaged[i] = tokens[i] ^ 1u << bit;
      Translate(damaged, chip);
    }
    damaged[i] = ~0u;
    Translate(damaged, chip);
  }
}

// Statements are missing, so that others stand where they don't belong.
TEST(Il2Ir, ReadsProgramsWithHoles) {
  std::vector<std::string> lines;
  std::istringstream stream(kProgram);
  for (std::string line; std::getline(stream, line);) lines.push_back(line + "\n");
  for (size_t size = 1; size < lines.size(); size *= 2)
    for (size_t hole = 1; hole + size < lines.size(); ++hole) {
      std::string text;
      for (size_t i = 0; i < lines.size(); ++i)
        if (i < hole || i >= hole + size) text += lines[i];
      if (kivil::faultsOf(text).empty()) Translate(kivil::tokensOf(text), sc::SCCHIP_VESSA);
    }
  Translate(kivil::tokensOf("il_cs_2_0\nfunc 2\nret\nend\n"), sc::SCCHIP_VESSA);
}

}  // namespace
}  // namespace ilc
