/*
 * Checks the text that the disassembler makes of machine words, one instruction at a time through
 * hx5_disasm_inst and whole shaders through hx5_disasm. A test sets up a Context for one chip,
 * gives it words and compares the text or the messages that come back. Where only the wording
 * counts, squeeze first takes out the columns and line ends. The tests without HX5_DISASM_SWEEP
 * also check which words are reached from the start and from added entry points. The last ones run
 * random words and several threads through the same calls.
 */
#include <gtest/gtest.h>

#include <random>
#include <sstream>
#include <thread>

#include "hx5/hx5.h"
#include "hx5/isa.h"
#include "instructions.h"

using namespace hx5;

namespace {

// A context whose messages are kept.
struct Context {
  // Both members are built before this body runs, so the state can be given the address of the
  // stream. That address is also why a Context must stay where it is: a moved one would still
  // write to the old stream.
  explicit Context(const char* asic = "PD") {
    ctx->messages = &messages;
    hx5_setasic(*ctx, asic);
  }

  // Both words are handed over even for a one-word instruction, so that a literal or a second half
  // is there when the first word asks for it. A refused word comes back as "".
  std::string line(uint32_t word, uint32_t next, uint32_t flags = 0, uint64_t address = 0) {
    uint32_t words[] = {word, next};
    return hx5_disasm_inst(*ctx, words, 0, address, flags).value_or("");
  }

  // Takes its own copy of the words, which lives until the return and so outlasts the image built
  // over it. The image starts at word 0, hence label numbers equal indexes into the words.
  std::string listing(std::vector<uint32_t> words, uint32_t flags, int type = HX5_NO_TYPE) {
    hx5_vm image = hx5_vm_new_ptr(0, words.size(), words.data());
    return hx5_disasm(*ctx, image, 0, "main", type, {}, words.size(), flags).value_or("");
  }

  std::unique_ptr<hx5_state> ctx = hx5_new();
  std::ostringstream messages;
};

// Single blanks between words, none at the ends.
std::string squeeze(const std::string& text) {
  // Reading with >> splits at line ends as well as blanks, so a listing of many lines becomes one
  // line.
  std::istringstream in(text);
  std::string result, word;
  while (in >> word) result += (result.empty() ? "" : " ") + word;
  return result;
}

// Each stands at word 4, from which branches count.
TEST(Disasm, WritesInstructions) {
  // Bit i of a row's generations belongs to asic_names[i]: a NEW row, 12, is tried for i = 2 and
  // 3. Address 16 is word 4, so 0xBF82FFFB, a branch by -5, goes to 4 + 1 - 5 = 0 and reads
  // label_0000.
  for (int i = 0; i < 4; ++i) {
    Context context(asic_names[i]);
    for (const auto& c : instructions) {
      if (!(c.in >> i & 1)) continue;
      EXPECT_EQ(squeeze(context.line(c.word, c.next, HX5_DISASM_NO_ADDRESS, 16)), c.text)
          << asic_names[i] << std::hex << " " << c.word << " " << c.next;
    }
  }
}

constexpr uint32_t s_endpgm = 0xBF810000;

TEST(Disasm, LinesUpOpcodesOperandsAndAddresses) {
  // Needs more than 32 bits. PD writes the low eight digits and OX twelve, with four blanks fewer
  // before the comment, so that the words behind the address stay in one column.
  uint64_t high = 0x123456789C;
  EXPECT_EQ(Context("PD").line(s_endpgm, 0, 0, high),
            "  s_endpgm                                                  // 3456789C: BF810000\n");
  EXPECT_EQ(Context("OX").line(s_endpgm, 0, 0, high),
            "  s_endpgm                                              // 00123456789C: BF810000\n");
  EXPECT_EQ(Context("FN").line(0x7E0202FF, 0x1234, 0, 4),
            "  v_mov_b32     v1, 0x00001234                          // 000000000004: 7E0202FF 00001234\n");
}

TEST(Disasm, ListsAShader) {
  const std::vector<uint32_t> loop = {
      0xBE8003FF, 0xBF820001,  // s_mov_b32 s0, a literal that would be a branch to word 3
      0x80808100,              // s_sub_u32 s0, s0, 1
      0xBF078000,              // s_cmp_lg_u32 s0, 0
      0xBF85FFFD,              // s_cbranch_scc1 to word 2
      s_endpgm,
      0xBF820000,  // s_branch to what follows
  };
  // The name is given in small letters and printed in capitals. Word 4 branches by -3, to 4 + 1 -
  // 3 = 2. The literal in word 1 must not be read as a branch, or a label_0003 would appear, and
  // the last branch needs a label behind the final word.
  Context context("sabrel");
  EXPECT_EQ(context.listing(loop, HX5_DISASM_SWEEP | HX5_DISASM_NO_ADDRESS, HX5_CS),
            "shader main\n"
            "  asic(SABREL)\n"
            "  type(CS)\n"
            "\n"
            "  s_mov_b32     s0, 0xbf820001\n"
            "label_0002:\n"
            "  s_sub_u32     s0, s0, 1\n"
            "  s_cmp_lg_u32  s0, 0\n"
            "  s_cbranch_scc1  label_0002\n"
            "  s_endpgm      \n"
            "  s_branch      label_0007\n"
            "label_0007:\n"
            "end\n");
  EXPECT_EQ(context.listing({}, HX5_DISASM_SWEEP), "");
}

TEST(Disasm, FollowsTheCode) {
  const std::vector<uint32_t> code = {
      0xBF840002,  // 0: s_cbranch_scc0 to 3
      0xBF820002,  // 1: s_branch to 4
      0x80000000,  // 2: not reached
      s_endpgm,    // 3
      0xBE802000,  // 4: s_setpc_b64 s[0:1] of PD and OX
      s_endpgm,    // 5
      0x80010000,  // 6: not reached, but an entry point
      s_endpgm,    // 7
  };
  // Without HX5_DISASM_SWEEP a word is listed only if control can get there. Word 0 leads on to 1
  // and to 0 + 1 + 2 = 3, word 1 only to 4, so word 2 is left out.
  uint32_t flags = HX5_DISASM_NO_HEADER | HX5_DISASM_NO_ADDRESS;
  std::string start =
      "shader main\n\n"
      "  s_cbranch_scc0  label_0003\n"
      "  s_branch      label_0004\n"
      "label_0003:\n"
      "  s_endpgm      \n"
      "label_0004:\n";
  // Only PD's listings go on behind a jump to an address in registers.
  EXPECT_EQ(Context("PD").listing(code, flags), start + "  s_setpc_b64   s[0:1]\n  s_endpgm      \nend\n");
  EXPECT_EQ(Context("OX").listing(code, flags), start + "  s_setpc_b64   s[0:1]\nend\n");

  Context context("FN");
  hx5_setentrypoint(*context.ctx, 6);
  std::vector<uint32_t> with_jump = code;
  // FN has another opcode number for s_setpc_b64, so word 4 is replaced. The entry point at 6 then
  // brings in words 6 and 7, while word 5 stays out.
  with_jump[4] = 0xBE801D00;
  EXPECT_EQ(context.listing(with_jump, flags),
            start + "  s_setpc_b64   s[0:1]\n  s_add_u32     s1, s0, s0\n  s_endpgm      \nend\n");
  hx5_clearentrypoints(*context.ctx);
  EXPECT_EQ(context.listing(with_jump, flags), start + "  s_setpc_b64   s[0:1]\nend\n");
}

TEST(Disasm, CountsLabelsFromTheBase) {
  Context context("FN");
  const uint32_t code[] = {0x80000000, 0xBF82FFFE, s_endpgm};  // the branch goes to the first word
  // The base counts words and the printed addresses count bytes: 0x100 * 4 = 0x400. The label is
  // the distance from the base, hence label_0000 and not label_0100. The closing s_endpgm is not
  // listed, as the branch before it always jumps back.
  hx5_vm image = hx5_vm_new_ptr(0x100, 3, code);
  EXPECT_EQ(hx5_disasm(*context.ctx, image, 0x100, "f", HX5_NO_TYPE, "// text", 0, HX5_DISASM_NO_HEADER),
            "shader f\n"
            "// text\n"
            "label_0000:\n"
            "  s_add_u32     s0, s0, s0                              // 000000000400: 80000000\n"
            "  s_branch      label_0000                              // 000000000404: BF82FFFE\n"
            "end\n");
}

TEST(Disasm, TellsTheShadersSettings) {
  Context context("FN");
  // Refers to the settings inside the context, so later changes reach the next listing. They
  // outlast the change to PD below.
  hx5_shader_settings& s = context.ctx->shader_settings;
  s.sgpr_count = 16;
  s.scratch_en = 1;
  s.s_scratch = 9;
  s.dispatch_draw_en = 1;
  s.oc_lds_en = 1;
  s.s_vs_state = 7;
  s.s_offchip_lds = 8;
  s.so_base_en[2] = 1;
  s.s_so_base_offset[2] = 5;
  s.group_size[0] = s.group_size[1] = s.group_size[2] = 4;
  s.alloc_lds = 512;
  s.vertex_size[3] = 6;

  // Cuts the text before the only instruction and leaves the header. The search relies on squeeze
  // having put one blank before s_endpgm.
  auto header = [&](int type, uint32_t flags) {
    std::string text = squeeze(context.listing({s_endpgm}, flags | HX5_DISASM_NO_ADDRESS, type));
    return text.substr(0, text.find(" s_endpgm"));
  };
  EXPECT_EQ(
      header(HX5_CS, 0),
      "shader main asic(FN) type(CS) sgpr_count(16) scratch_en(1) // s_scratch in s9 dispatch_draw_en(1) "
      "// s_global_wave_id in s0 so_base2_en(1) // s_so_base_offset2 in s5 oc_lds_en(1) // s_offchip_lds "
      "in s8 group_size3d(4, 4, 4) alloc_lds(512) vertex_size(3, 6)");
  s.scratch_en = s.so_base_en[2] = 0;
  hx5_setasic(*context.ctx, "PD");
  EXPECT_EQ(header(HX5_VS, HX5_DISASM_NO_ASIC | HX5_DISASM_NO_GPR_COUNTS),
            "shader main type(VS) oc_lds_en(1) // s_vs_state in s7, s_offchip_lds in s8 vertex_size(3, 6)");
  EXPECT_EQ(header(HX5_PS, HX5_DISASM_NO_HEADER), "shader main");
}

TEST(Disasm, AsksForComments) {
  Context context("PD");
  hx5_vm comments;
  // Gives word 1 the id 42, which the first callback turns into text. Each line of that text gets
  // its own "//" before the instruction. Word 0 has no id and gets no comment, and the second
  // callback's nullopt adds nothing.
  hx5_vm_write(comments, 1, 42);
  hx5_setcomments(
      *context.ctx, &comments, [](uint32_t id) { return "before " + std::to_string(id) + "\nmore"; },
      [](uint32_t) { return std::nullopt; });
  uint32_t flags = HX5_DISASM_NO_HEADER | HX5_DISASM_NO_ADDRESS;
  EXPECT_EQ(context.listing({0xBF800000, s_endpgm}, flags | HX5_DISASM_COMMENTS),
            "shader main\n\n"
            "  s_nop         0x0000\n"
            "  // before 42\n  // more\n"
            "  s_endpgm      \nend\n");
  EXPECT_EQ(context.listing({0xBF800000, s_endpgm}, flags).find("//"), std::string::npos);
}

TEST(Disasm, RefusesWordsWithoutEncoding) {
  Context context("PD");
  uint32_t words[] = {0xFFFFFFFF, 0};
  // This text is put before the message as it stands, so its closing blank is needed to part the
  // two.
  hx5_set_error_header(*context.ctx, "kernel f: ");
  EXPECT_FALSE(hx5_disasm_inst(*context.ctx, words, 0, 0, 0));
  EXPECT_EQ(context.messages.str(),
            "kernel f: *E,ENCODE: No encoding found for instruction pattern 0xffffffff\n");
  EXPECT_EQ(squeeze(context.line(s_endpgm, 0, HX5_DISASM_NO_ADDRESS)), "s_endpgm") << "after the error";
}

// Every word that may be an instruction stands in the listing once, in its order.
TEST(Disasm, ListsEveryWordOfAnyCode) {
  // A fixed seed gives the same words in each run. The generator goes on from chip to chip, so the
  // order of asic_names decides which words a chip gets.
  std::mt19937 random(1);
  for (const char* asic : asic_names) {
    const hx5_isa& isa = hx5_get_isa(asics[find_asic(asic)].backend);
    std::vector<uint32_t> code(20000);
    for (uint32_t& word : code) word = random();

    Context context(asic);
    std::istringstream listing(context.listing(code, HX5_DISASM_SWEEP));
    std::vector<uint32_t> listed, expected;
    for (std::string line; std::getline(listing, line);) {
      size_t comment = line.find("// ");
      if (comment == std::string::npos) continue;
      // Reads what follows the address: "// 000000000004: 7E0202FF 00001234" gives two words.
      // Lines without a comment, such as labels, were passed over above.
      std::istringstream words(line.substr(line.find(": ", comment) + 1));
      for (uint32_t word; words >> std::hex >> word;) listed.push_back(word);
    }

    for (size_t i = 0; i < code.size();) {
      hx5_inst inst = isa.decode(code[i], 0);
      // Steps over a whole instruction, so a literal is not decoded by itself. Words without an
      // encoding are passed over but not expected. If the last word wants a second one, the
      // listing shows 0 for it.
      for (uint32_t n = 0; n < inst.length; ++n, ++i)
        if (inst.encoding) expected.push_back(i < code.size() ? code[i] : 0);
    }
    EXPECT_EQ(listed, expected) << asic;
    EXPECT_NE(context.listing(code, 0), "");
  }
}

TEST(Disasm, RunsInSeveralThreads) {
  std::vector<uint32_t> code(2000, 0x80808100);
  auto list = [&](const char* asic) { return Context(asic).listing(code, HX5_DISASM_SWEEP); };
  std::string result[4];
  std::vector<std::thread> threads;
  // The index is captured by value because the loop changes it while threads run. Each thread has
  // its own Context and its own result, and results are read only after the joins.
  for (int i = 0; i < 4; ++i) threads.emplace_back([&, i] { result[i] = list(asic_names[i]); });
  for (std::thread& thread : threads) thread.join();
  for (int i = 0; i < 4; ++i) EXPECT_EQ(result[i], list(asic_names[i]));
}

}  // namespace
