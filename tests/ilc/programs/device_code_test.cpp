// What programs cost: how often a word may stand in their device code. Each row once had more of it.
#include <gtest/gtest.h>

#include <iterator>
#include <regex>
#include <string>

#include "wave/runtime_older_shader.h"
#include "wave/runtime_shader.h"

namespace ilc {
namespace {

// Compiles small pixel programs and counts how often a pattern occurs in their disassembly,
// without running them. A row of the table gives the pattern, a limit for each family of chips and
// a body. The test puts the body between the shared head and an end, compiles it for three older
// chips and, unless the row opts out, for Vessa, and fails where the count is above the limit.
// Lower counts pass, so a better compiler breaks no row.
struct Case {
  const char* name;
  const char* words;  // a regular expression
  int older, newer;   // the most on the chips that issue groups, and on the others; -1: they aren't asked
  const char* body;   // of a pixel program
};

// The bodies use these names without declaring them: two inputs, a texture, four constants, and
// the literals 0, 1, 2 and -1. A change here reaches every row.
constexpr const char* kHead = R"(il_ps_2_0
dcl_input_generic_interp(linear) v1
dcl_input_generic_interp(linear) v2
dcl_resource_id(0)_type(2d)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_cb cb0[4]
dcl_literal l0, 0, 1, 2, -1
)";

// Where the families name a thing differently, one pattern holds both words, as in
// SAMPLE|image_sample. A pattern also matches inside longer words, so a limit of 0 forbids those
// too. Most bodies have several lines, and none ends with a line break.
constexpr Case kCases[] = {
    {"a constant in place of a value", "ALU_PUSH|JUMP", 0, -1, R"(mov r0, v1
lt r2.x, v1.x, v1.y
if_logicalnz r2.x
mov r0, cb0[0]
endif
mov oC0, r0)"},
    {"a constant ends a loop", "SETGE_INT", 0, -1, R"(mov r0, v1
mov r1.x, l0.x
whileloop
ige r1.y, r1.x, cb0[0].x
break_logicalnz r1.y
add r0, r0, v1
iadd r1.x, r1.x, l0.y
endloop
mov oC0, r0)"},
    {"a sample at a place that a constant moves", "JUMP|saveexec", 0, 0, R"(mov r0, v1
lt r2.x, v1.x, v1.y
if_logicalnz r2.x
mul r3, v1, cb0[0]
sample_resource(0)_sampler(0) r0, r3
endif
mov oC0, r0)"},
    {"equal samples", "SAMPLE|image_sample", 1, 1, R"(sample_resource(0)_sampler(0) r1, v1
mul r1.xyz, r1, v2
sample_resource(0)_sampler(0) r2, v1
mul oC0, r1.xyzz, r2.w)"},
    {"gradients that a sample finds by itself", "GRAD|image_sample_d", 0, 0, R"(dsx r1.xy, v1
dsy r2.xy, v1
sample_g_resource(0)_sampler(0) oC0, v1, r1, r2)"},
    {"a point times a row of a matrix", "v_mul", 0, 0, "dp4 oC0, v1.xyz1, v2"},
    {"three coordinates of a sample", "v_mov", 0, 0, "sample_l_resource(0)_sampler(0) oC0, v1, v2.x"},
    {"a constant that a loop would load in each round", "label_\\w+:\\s+s_buffer_load", 0, 0, R"(mov r0, v1
mov r1.x, l0.x
whileloop
ige r1.y, r1.x, cb0[1].x
break_logicalnz r1.y
add r0, r0, v2
iadd r1.x, r1.x, l0.y
endloop
mov oC0, r0)"},
    {"a loop that an else leaves", "LOOP|s_cbranch", 0, 0, R"(mov r0, v1
mov r1.x, l0.x
whileloop
ilt r1.y, r1.x, l0.z
if_logicalnz r1.y
if_logicalnz r1.x
add r0, r0, v2
endif
iadd r1.x, r1.x, l0.y
else
break
endif
endloop
mov oC0, r0)"},
    {"colours that wait for each other", "expcnt", 0, 0, "mov oC0, v1\nmov oC1, v2"},
    {"signs that moves give", "MOV|v_xor", 0, 0, R"(mov r1, v1_neg(xyzw)
dp3 r2, r1, v2
add oC0, r2, r1)"},
    {"a clamp behind a sum of products", "MOV", 0, -1, "mad r0, v1, v2, v2\nmov_sat oC0, r0"},
    {"a clamp behind four dot products", "MOV", 0, -1, R"(dp4 r0.x, v1, cb0[0]
dp4 r0.y, v1, cb0[1]
dp4 r0.z, v1, cb0[2]
dp4 r0.w, v1, cb0[3]
mov_sat oC0, r0)"},
    {"a vector for several products", "MOV", 4, -1, R"(dp4 oC0.x, v1.xyz1, cb0[0]
dp4 oC0.y, v1.xyz1, cb0[1]
dp4 oC0.z, v1.xyz1, cb0[2]
dp4 oC0.w, v1.xyz1, cb0[3])"},
    {"a vector with 0 in w", "MOV", 0, -1, "mov r1.xyz, v1\nmov r1.w, l0.x\ndp4 oC0, r1, cb0[0]"},
    {"what isn't less", "NOT_INT", 0, -1, R"(lt r1.x, v1.x, v2.x
inot r1.x, r1.x
if_logicalnz r1.x
discard_logicalnz l0.w
endif
cmov_logical oC0, r1.x, v1, v2)"},
    {"the least channel kills", "s_andn2_b64|KILLGT", 4, 1, "kill_stage(0) v1\nmov oC0, v1"},
    {"one clause gives up pixels for four reasons", "ALU:", 1, -1, "kill_stage(0) v1\nmov oC0, v1"},
    {"a loop that only counts", "LOOP|s_branch", 0, 0, "loop i0\nadd r0, r0, v1\nendloop\nmov oC0, v1"},
};

int CountIn(const std::string& code, const char* words) {
  // The iterators keep a pointer to the pattern, so it needs a name and must live until the count
  // is done.
  const std::regex pattern(words);
  return static_cast<int>(
      std::distance(std::sregex_iterator(code.begin(), code.end(), pattern), std::sregex_iterator()));
}

TEST(DeviceCode, HasNoMoreThanItNeeds) {
  for (const Case& test : kCases) {
    SCOPED_TRACE(test.name);
    // The line break before end closes the last line of the body.
    const std::string text = std::string(kHead) + test.body + "\nend\n";
    // One limit holds for all three, so it has to suit the chip that needs the most.
    for (const sc::TargetChip chip : {sc::SCCHIP_DRALL, sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR}) {
      const std::string code = wave::OlderShader(text, {chip}).disassembly();
      EXPECT_LE(CountIn(code, test.words), test.older) << code;
    }
    // A limit of 0 is still checked; a negative one leaves the row before Vessa compiles it.
    if (test.newer < 0) continue;
    const std::string code = wave::Shader(text, {wave::Chip::Vessa}).disassembly();
    EXPECT_LE(CountIn(code, test.words), test.newer) << code;
  }
}

}  // namespace
}  // namespace ilc
