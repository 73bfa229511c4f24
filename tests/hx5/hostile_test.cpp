/*
 * Feeds the assembler programs that would run, nest or grow without end, and programs cut off at
 * each possible place. Both tests go through Language, which assembles a text and collects its
 * messages. The first wants a certain error and a context that still works afterwards; the second
 * wants output or an error, but not both and not neither.
 */
#include <gtest/gtest.h>

#include "language.h"

using namespace hx5;

namespace {

std::string repeated(size_t count, const std::string& text) {
  std::string result;
  while (count--) result += text;
  return result;
}

// Each would take all time or memory, or the whole stack.
TEST(Hostile, EndsWithAMessage) {
  const std::string shader = "shader main\ntype(CS)\n";
  // The tag names the limit that must stop the text. In x = [x, x] the array doubles with each
  // pass, so memory ends before steps do. The call f(x) with a million elements has no loop, so it
  // meets STEPS only if work on elements counts too.
  const struct {
    const char* tag;
    std::string text;
  } cases[] = {
      {"STEPS", "while 1\nend\n"},
      {"STEPS", shader + "while 1\ns_nop 0\nend\nend\n"},
      {"STEPS", "var x = zeros(1000000)\nfunction f(a)\nreturn a\nend\nx = f(x)\n"},
      {"NESTED", "function f\nf()\nend\nf()\n"},
      {"NESTED", "function f(x)\nf([x, x])\nend\nf(1)\n"},
      {"NESTED", "print " + repeated(100000, "(")},
      {"NESTED", "print " + repeated(100000, "-") + "1\n"},
      {"NESTED", "print 1" + repeated(100000, "+1") + "\n"},
      {"NESTED", "print a" + repeated(100000, "[0]") + "\n"},
      {"NESTED", repeated(100000, "if 1\n")},
      {"MEMORY", "var x = [1, 2]\nwhile 1\nx = [x, x]\nend\n"},
      {"MEMORY", "var x = zeros(2000000000)\n"},
      {"MEMORY", "print [0:2147483647]\n"},
      {"MEMORY", "label x[2000000000]\n"},
      {"MEMORY", "#include \"/dev/zero\"\n"},
      {"MEMORY", "function f(a)\nend\nvar c = #f(1)\nwhile 1\nc = #f(c)\nend\n"},
      {"MEMORY", "shader f(a)\ns_branch #f(a + 1)\nend\n" + shader + "s_branch #f(1)\nend\n"},
      {"RELOCS", shader + repeated(40000, "s_branch L\n") + "L:\nend\n"},
      {"SYNTAX", repeated(300000, "/* ")},
  };
  for (const auto& [tag, text] : cases) {
    Language language;
    // Smaller limits are reached sooner, which keeps the endless cases short.
    language.ctx->max_steps /= 50;
    language.ctx->max_memory /= 32;
    EXPECT_TRUE(language.assemble(text).empty());
    // Searching backwards from position 0 can match only at the start, so the wanted error must be
    // the first message.
    EXPECT_EQ(language.messages.str().rfind(std::string("*E,") + tag, 0), 0u)
        << text.substr(0, 80) << "\n"
        << language.messages.str().substr(0, 200);
    // The context is still good.
    EXPECT_EQ(language.run("print 1 + 1\n"), "2 \n") << text.substr(0, 80);
  }
}

// Uses every construct once.
constexpr const char* sample = R"(#include "/dev/null"
var table = [1:3, 7]   /* a
comment */
function twice(reg r, (n), all[])
  var i
  for var k = 0; k < 2; k++
    v_add_f32 r, r, abs(-r) mul:2 clamp
  end
  for i in all[1:]
    if i > 2
      return i
    elsif assigned(n)
      return n
    else
      i = i ? 1.5e1 : 0x1f
    end
  end
end
shader sub(a)
  s_mov_b32 s0, a
  s_endpgm
end
shader main
  type(CS)
  label skip[2]
  repeat
    table[0] += 1 << 2
  until table[0] > 9
  s_branch #sub(5)
  skip:
  s_cbranch_scc0 done
  tbuffer_load_format_x v0, v1, s[4:7], 0 offen format:[BUF_DATA_FORMAT_32,BUF_NUM_FORMAT_FLOAT]
  twice(v[2], 1, table)
  v_cndmask_b32 v0, v1, v2, vcc
done:
  s_waitcnt vmcnt(0) & lgkmcnt(0)
  print "text\n", v0.x, .[v1.y], -table, #twice
  s_endpgm
end
)";

TEST(Hostile, AnyPartOfAProgramIsReadOrRefused) {
  const std::string whole = sample;
  Language language;
  EXPECT_FALSE(language.assemble(whole).empty()) << language.messages.str();
  for (size_t size = 0; size < whole.size(); ++size) {
    // A new Language for each length, since messages left by a shorter part would count as this
    // one's.
    Language first;
    const bool is_refused = first.assemble(whole.substr(0, size)).empty();
    EXPECT_EQ(is_refused, first.messages.str().find("*E,") != std::string::npos) << size;
  }
}

}  // namespace
