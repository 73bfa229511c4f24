// The optional passes change no result, and do what they are there for.
#include <random>

#include "kernels.h"

namespace target_test {
namespace {

using Words = std::vector<uint32_t>;
std::string number(uint64_t n) { return std::to_string(n); }

// The empty entry is the default. The others switch passes off, apart from the last, which
// switches two on. The string broken over two lines is a single entry with four words.
const char* const kSwitches[] = {"",
                                 "-Wb,-disable-hsail-cfg-opts",
                                 "-Wb,-disable-loop-cond-simpl",
                                 "-Wb,-disable-loop-exit-unify",
                                 "-Wb,-disable-branch-analysis",
                                 "-Wb,-disable-branch-cond-reversion",
                                 "-Wb,-hsail-enable-dse=0,-hsail-enable-vec-ld-st=0,-hsail-enable-move-"
                                 "kernargs=0,-hsail-resize-local-pointers=0",
                                 "-Wb,-hsail-enable-uniform-ops,-hsail-enable-uniform-nonconst"};

// Each run starts from a fresh copy of the memory, so no switch sees the results of another. All
// work-items form one group. The kernel must have two parameters, a buffer and a local pointer;
// the local memory gets as many bytes as the buffer.
void checkWithEachSwitch(const std::string& text, const Words& before, const Words& wanted, uint32_t items) {
  for (const char* options : kSwitches) {
    Words memory = before;
    compile(text, {wave::Chip::Sabrel, options, wave::Model::Large})
        .run("k", {{items}, {items}}, {memory, wave::Argument::local(before.size() * 4)});
    // The assertion leaves only this function, so a caller with several seeds goes on with the
    // next one.
    ASSERT_EQ(memory, wanted) << options << "\n" << text;
  }
}

// Two loops in each other. Each step changes a value, and may leave by it for one of three ends.
TEST(Passes, KeepTheResultsOfLoopsWithSeveralExits) {
  // The IR and the function host below describe the same loops and have to be changed together.
  // The outer loop counts %i, the inner one %j, and each round of the inner loop goes through all
  // four steps.
  constexpr uint32_t kSteps = 4, kEnds = 3, kItems = 64;
  for (unsigned seed = 1; seed <= 4; ++seed) {
    std::minstd_rand random(seed);
    // A step turns v into v * factor + j. If that is below limit, it leaves for the given end and
    // takes v * factor along.
    struct Step {
      uint32_t factor, limit, end;
    } steps[kSteps];
    std::string body =
        "br label %outer\nouter:\n%i = phi i32 [0, %entry], [%nextI, %latch]\n%o = phi i32 [%id, %entry], "
        "[%v4, %latch]\nbr label %step0\n"
        "step0:\n%j = phi i32 [0, %outer], [%nextJ, %step4]\n%v0 = phi i32 [%o, %outer], [%v4, %step4]\n";
    std::string ends[kEnds];
    for (uint32_t n = 0; n < kSteps; ++n) {
      // An odd factor can be undone modulo 2^32, so values don't collapse to zero. The limit stays
      // below 2^28, so about one value in 16 at most leaves at a step. The first three steps go to
      // the ends 0, 1 and 2, which gives each end's phi at least one source.
      steps[n] = {uint32_t(random()) | 1, uint32_t(random()) / 8, n < kEnds ? n : uint32_t(random() % kEnds)};
      body += substitute(
          "%m$n = mul i32 %v$n, $f\n%v$p = add i32 %m$n, %j\n%c$n = icmp ult i32 %v$p, $l\nbr i1 %c$n, label "
          "%end$e, label %step$p\nstep$p:\n",
          {{"n", number(n)},
           {"p", number(n + 1)},
           {"f", number(steps[n].factor)},
           {"l", number(steps[n].limit)},
           {"e", number(steps[n].end)}});
      ends[steps[n].end] += "[%m" + number(n) + ", %step" + number(n) + "],";
    }
    // The latch is a further way to end 0, with %i as its value.
    ends[0] += "[%i, %latch],";
    // %moreJ tests %j before its increment, so the inner loop runs %i + 2 times: with %i = 0 for
    // %j = 0 and 1. That is why the host loops while j <= i + 1.
    body +=
        "%nextJ = add i32 %j, 1\n%moreJ = icmp ule i32 %j, %i\nbr i1 %moreJ, label %step0, label %latch\n"
        "latch:\n%nextI = add i32 %i, 1\n%moreI = icmp ult i32 %v4, 3000000000\nbr i1 %moreI, label %outer, "
        "label %end0\n";
    // %v1 is the value after the first step, which every way out has passed, so each end may use
    // it. substr cuts the comma behind the last source of the phi.
    for (uint32_t e = 0; e < kEnds; ++e)
      body += substitute(
          "end$e:\n%r$e = phi i32 $in\n%s$e = xor i32 %r$e, %v1\n%at$e = getelementptr [3 x i32], [3 x i32] "
          "addrspace(1)* %out, i32 %id, i32 $e\n"
          "store volatile i32 %s$e, i32 addrspace(1)* %at$e\nbr label %done\n",
          {{"e", number(e)}, {"in", ends[e].substr(0, ends[e].size() - 1)}});

    // A work-item reaches one end only, so its other two words must stay 0.
    Words wanted(kItems * kEnds);
    // Unsigned arithmetic wraps in C++ as mul and add do in IR, so the host needs no masks.
    const auto host = [&](uint32_t id) {
      for (uint32_t i = 0, value = id, first = 0;; ++i) {
        for (uint32_t j = 0; j <= i + 1; ++j) {
          for (const Step& step : steps) {
            const uint32_t product = value * step.factor;
            value = product + j;
            // Keeps what the IR calls %v1: the value after the first step of the current round.
            if (&step == steps) first = value;
            if (value < step.limit) return wanted[id * kEnds + step.end] = product ^ first;
          }
        }
        // Matches %moreI: the outer loop goes on only below 3000000000, and otherwise the latch
        // leaves for end 0.
        if (value >= 3000000000) return wanted[id * kEnds] = i ^ first;
      }
    };
    for (uint32_t id = 0; id < kItems; ++id) host(id);
    const std::string text =
        kernel("[3 x i32] addrspace(1)* %out, i32 addrspace(3)* %unused", body + "done:");
    checkWithEachSwitch(text, Words(wanted.size()), wanted, kItems);
    // Makes sure that the pass really has something to do in these loops, and that its switch
    // turns it off. Otherwise the equal results above would say nothing about it.
    EXPECT_GT(countOf(generate(text).text, "unified_loop_exit"), 0u);
    EXPECT_EQ(countOf(generate(text, true, {"-disable-loop-exit-unify"}).text, "unified_loop_exit"), 0u);
  }
}

// What is computed between two ifs doesn't wait until behind the second, where all its sources would have to
// live as well.
TEST(Passes, LeaveInstructionsBetweenIfs) {
  // Both ifs test the same %odd, and only the last block needs %product, so it could be computed
  // behind the second if. The volatile stores keep both arms alive, and their constants 1 and 2
  // tell the arms apart in the output.
  const std::string text = generate(kernel("i32 addrspace(1)* %out", R"(
    br label %loop
  loop:
    %i = phi i32 [0, %entry], [%nextI, %last]
    %sum = phi i32 [%id, %entry], [%nextSum, %last]
    %odd = trunc i32 %i to i1
    br i1 %odd, label %a, label %between
  a:
    store volatile i32 1, i32 addrspace(1)* %out
    br label %between
  between:
    %product = mul i32 %sum, %id
    br i1 %odd, label %b, label %last
  b:
    store volatile i32 2, i32 addrspace(1)* %out
    br label %last
  last:
    %nextSum = add i32 %product, %i
    %nextI = add i32 %i, 1
    %more = icmp ult i32 %i, %id
    br i1 %more, label %loop, label %end
  end:
    store i32 %nextSum, i32 addrspace(1)* %out)"))
                               .text;
  // The multiplication has to come before the store of 2, which marks the second if.
  EXPECT_LT(text.find("mul_"), text.rfind("st_global_u32\t2")) << text;
}

// Only one side reads what was loaded. But there each work-item has its own %i, or memory has changed.
TEST(Passes, LoadInFrontOfABranch) {
  // In the first row all work-items in the loop share %i, so one wide load serves them, but they
  // leave it in different rounds. In the second row the atomic operation changes what %found was
  // read from: if 7 was there, a load behind the branch would give 12.
  const std::pair<const char*, const char*> rows[] = {{R"(
    br label %search
  search:
    %i = phi i32 [0, %entry], [%next, %search]
    %p = getelementptr i32, i32 addrspace(2)* %table, i32 %i
    %found = load i32, i32 addrspace(2)* %p
    %next = add i32 %i, 1
    %isThere = icmp ugt i32 %i, %id
    br i1 %isThere, label %then, label %search)",
                                                       "ld_width(all)_readonly"},
                                                      {R"(
    %found = load i32, i32 addrspace(1)* %out
    %old = call i32 @__atomic_add_gi32(i32 addrspace(1)* %out, i32 5)
    %isSmall = icmp ult i32 %old, 100
    br i1 %isSmall, label %then, label %end)",
                                                       "ld_global"}};
  for (const auto& [body, load] : rows) {
    const std::string text =
        generate(kernel("i32 addrspace(1)* %out, i32 addrspace(2)* %table",
                        std::string(body) +
                            "\nthen:\nstore i32 %found, i32 addrspace(1)* %out\nbr label %end\nend:"))
            .text;
    // A load that is missing altogether fails here too, since npos is below nothing.
    EXPECT_LT(text.find(load), text.find("cbr")) << text;
  }
}

// Loads and stores of bytes and words through two pointers, which turn out to overlap.
TEST(Passes, KeepTheOrderOfAliasingAccesses) {
  // The second pointer starts 4 bytes behind the first, the largest offset is 28 and an access
  // takes up to 4 bytes, so the last byte touched is below 36. The two extra words make room for
  // that.
  constexpr uint32_t kWords = 8;
  for (unsigned seed = 1; seed <= 6; ++seed) {
    std::minstd_rand random(seed);
    Words before(kWords + 2);
    std::generate(before.begin(), before.end(), random);
    // values mirrors the IR: values[k] is what %v followed by k must hold. %v0 is %id, which is 0
    // in the only work-item.
    Words wanted = before, values = {0};
    std::string body =
        "%shift = add i32 %id, 4\n%base0 = getelementptr i8, i8 addrspace(1)* %out, i32 0\n"
        "%base1 = getelementptr i8, i8 addrspace(1)* %out, i32 %shift\n%v0 = add i32 %id, 0\n";
    // base, size and isStore carry over from one access to the next, so runs of similar neighbours
    // arise, which is what the joining of loads and stores looks for.
    for (uint32_t n = 0, base = 0, offset = 0, size = 4, isStore = 0; n < 60; ++n) {
      if (random() % 3 == 0) isStore = random() % 2;
      if (random() % 5 == 0) base = random() % 2, size = random() % 3 ? 4 : 1;
      // Two times in three this is the element behind the last one. It wraps after eight elements:
      // with words, 28 / 4 + 1 = 8 leads back to offset 0. Being a multiple of the size, it keeps
      // words aligned.
      offset = (random() % 3 ? offset / size + 1 : random()) % kWords * size;
      uint8_t* const place = reinterpret_cast<uint8_t*>(wanted.data()) + 4 * base + offset;
      // Picks one of the last four values, or of fewer at the beginning, so the index can't fall
      // below 0.
      const size_t source = values.size() - 1 - random() % std::min<size_t>(values.size(), 4);
      const bool isSigned = random() % 2;
      std::string access =
          "%p$n = getelementptr i8, i8 addrspace(1)* %base$b, i32 $o\n%q$n = bitcast i8 addrspace(1)* %p$n "
          "to $T addrspace(1)*\n";
      // The host does each access on wanted at once, in the order in which the text is written.
      // This is the order that the compiled kernel must appear to keep.
      if (isStore) {
        access += std::string("%t$n = ") + (size == 4 ? "bitcast" : "trunc") +
                  " i32 %v$s to $T\nstore $T %t$n, $T addrspace(1)* %q$n\n";
        // For a byte this copies the lowest byte of the value, as trunc does, since the host is
        // little-endian.
        std::memcpy(place, &values[source], size);
      } else {
        // The new value's number is the size of values before push_back, so the text has to be
        // made first. The bitcast from i32 to i32 changes nothing and just gives the value its
        // name.
        access += "%t$n = load $T, $T addrspace(1)* %q$n\n%v" + number(values.size()) +
                  (size == 4  ? " = bitcast"
                   : isSigned ? " = sext"
                              : " = zext") +
                  " $T %t$n to i32\n";
        // A byte 0x80 becomes 0xffffff80 by sext and 0x80 by zext.
        values.push_back(size == 4 ? kcl::loadAs<uint32_t>(place) : isSigned ? int8_t(*place) : *place);
      }
      body += substitute(access, {{"n", number(n)},
                                  {"b", number(base)},
                                  {"o", number(offset)},
                                  {"s", number(source)},
                                  {"T", size == 4 ? "i32" : "i8"}});
    }
    // One work-item makes %shift 4. The compiler can't tell this from the text, so it has to allow
    // for overlaps. A wrong load shows only when its value is stored later on.
    checkWithEachSwitch(kernel("i8 addrspace(1)* %out, i32 addrspace(3)* %unused", body), before, wanted, 1);
  }
}

// Runs the same copy with and without "volatile", which goes into both the load and the store.
TEST(Passes, JoinNeighboursButNotVolatileOnes) {
  const auto copy = [](const std::string& kind) {
    return generate(kernel("<4 x float> addrspace(1)* %a, <4 x float> addrspace(1)* %b",
                           "%v = load " + kind +
                               " <4 x float>, <4 x float> addrspace(1)* %a\n%w = fadd <4 x float> %v, %v\n"
                               "store " +
                               kind + " <4 x float> %w, <4 x float> addrspace(1)* %b"))
        .text;
  };
  // One load and one store of four elements each.
  EXPECT_EQ(countOf(copy(""), "_v4_global_f32"), 2u) << copy("");
  EXPECT_EQ(countOf(copy("volatile"), "_v4_"), 0u);
  // LLVM stores constant floats as integers.
  const std::string point =
      generate(kernel("<4 x float> addrspace(1)* %a, <3 x float> %p",
                      "%v = shufflevector <3 x float> %p, <3 x float> <float 1.0, float "
                      "0.0, float 0.0>, <4 x i32> <i32 0, i32 1, i32 2, i32 3>\nstore <4 x "
                      "float> %v, <4 x float> addrspace(1)* %a"))
          .text;
  // The shuffle puts 1.0 behind the three elements of %p. The constant may arrive as the integer
  // 0x3f800000, and must still join the three floats in one store.
  EXPECT_EQ(countOf(point, "st_v4_global"), 1u) << point;
}

// generate compiles for 64 bits by default, so global addresses are wide here while group
// addresses are not.
TEST(Passes, ComputeGroupAddressesIn32Bits) {
  const std::string text =
      generate(
          kernel("i32 addrspace(3)* %a",
                 "%p = getelementptr i32, i32 addrspace(3)* %a, i32 %id\nstore i32 1, i32 addrspace(3)* %p"))
          .text;
  // The scaling of %id by 4 and its addition to %a must both stay narrow.
  EXPECT_EQ(countOf(text, "shl_u64") + countOf(text, "add_u64"), 0u) << text;
}

// Where %id is large and %n negative, the difference wraps around.
TEST(Passes, ChooseDifferencesByTheirTerms) {
  // The first arms look like min(%d, 0). But for %id = 2000000000 and %n = -2000000000, %c is
  // false and the result is 0, while %d wraps to -294967296, which a minimum would choose. The
  // second arms look like a maximum in the same way.
  for (const char* arms : {"i32 %d, i32 0", "i32 0, i32 %d"}) {
    const std::string text =
        generate(kernel("i32 addrspace(1)* %a, i32 %n",
                        "%c = icmp slt i32 %id, %n\n%d = sub nsw i32 %id, %n\n%r = select i1 %c, " +
                            std::string(arms) + "\nstore i32 %r, i32 addrspace(1)* %a"))
            .text;
    EXPECT_EQ(countOf(text, "min_s32") + countOf(text, "max_s32"), 0u) << text;
  }
}

// The shader compiler doesn't know that %l is below 256, so it can't take 256 out of a `|`.
TEST(Passes, AddWhatLiesBeyondACallsRange) {
  // With %l in 0 to 255, `add` and `or` agree: 255 + 256 and 255 | 256 are both 511. LLVM may
  // therefore turn one into the other, and the generator has to come back to the addition. The
  // metadata stands behind the kernel's closing brace.
  const std::string text = generate(kernel("i32 addrspace(1)* %a", R"(
  %l = call i32 @__hsail_get_local_id(i32 0), !range !0
  %sum = add i32 %l, 256
  store i32 %sum, i32 addrspace(1)* %a)") +
                                    "!0 = !{i32 0, i32 256}\n")
                               .text;
  EXPECT_EQ(countOf(text, "add_u32"), 1u) << text;
}

TEST(Passes, TestALoopsCountAsItIsAfterTheStep) {
  // first, step and test are pieces of the loop, and selected is what the output must contain just
  // once. The loops are only compiled and never run, so it doesn't matter that some may not end.
  struct Row {
    const char *first, *step, *test, *selected;
  };
  // Each test of %old can be made on %new instead. In the fourth row, %old < 4 holds just when
  // %old >> 1 is below 2. In the last row %old goes 3, 8 and so on up to 28, where %last is 32 and
  // ends the loop, so %new ends at 33. In the row before it, %last ends at 255 and %new at 256.
  const Row rows[] = {{"0", "add nuw i32 %old, 1", "ult i32 %old, %n", "cmp_ne_b1_u32"},
                      {"7", "add nsw i32 %old, 3", "slt i32 %old, 30", "cmp_lt_b1_s32"},
                      {"%id", "add i32 %old, -1", "ne i32 %old, 0", "cmp_ne_b1_u32"},
                      {"%id", "lshr i32 %old, 1", "ult i32 %old, 4", "cmp_lt_b1_u32"},
                      {"0", "add i32 %old, 8\n%last = or i32 %old, 7", "ult i32 %last, 255", ", 256;"},
                      {"3", "add i32 %old, 5\n%last = add i32 %old, 4", "slt i32 %last, 30", ", 33;"}};
  for (const Row& row : rows) {
    const std::string body = substitute(
        "br label %loop\nloop:\n%old = phi i32 [$first, %entry], [%new, %loop]\n%p = getelementptr i32, i32 "
        "addrspace(1)* %a, i32 %old\nstore i32 %old, i32 addrspace(1)* %p\n%new = $step\n%more = icmp "
        "$test\nbr i1 %more, label %loop, label %end\nend:",
        {{"first", row.first}, {"step", row.step}, {"test", row.test}});
    const std::string text = generate(kernel("i32 addrspace(1)* %a, i32 %n", body)).text;
    EXPECT_EQ(countOf(text, row.selected), 1u) << text;
    // If the test still read %old behind the step, old and new value would live at the same time
    // and the loop would need a copy. No mov_b32 from the loop's label on shows that they share a
    // register.
    EXPECT_EQ(countOf(text.substr(text.find("@BB0_1")), "mov_b32"), 0u) << text;
  }
}

// The body computes %index, by which a constant is loaded.
std::string widthOfLoad(const std::string& body, const char* alignment = "4") {
  // @f is there for the one body that calls it. The loaded value is added to itself and stored, so
  // the load has a use and stays.
  const std::string text =
      generate(
          "define internal i32 @f(i32 %x) {\nret i32 %x\n}\n" +
              kernel(
                  "float addrspace(2)* %table, i32 %n, i32 addrspace(1)* %counter, float addrspace(1)* %out",
                  body +
                      "\n%p = getelementptr float, float addrspace(2)* %table, i32 %index\n%v = load float, "
                      "float addrspace(2)* %p, align " +
                      alignment + "\n%w = fadd float %v, %v\nstore float %w, float addrspace(1)* %out"),
          true, {"-hsail-enable-uniform-ops"})
          .text;
  // Returns what stands between "ld" and "_readonly_f32": "_width(all)" for
  // ld_width(all)_readonly_f32, and nothing for ld_readonly_f32.
  const size_t end = text.find("_readonly_f32");
  const size_t begin = text.rfind("ld", end) + 2;
  return text.substr(begin, end - begin);
}

// A width promises that so many neighbouring work-items load from the same address, so a wrong one
// would hand them a value that belongs to another.
TEST(UniformLoads, HaveTheWidthOfTheirAddress) {
  EXPECT_EQ(widthOfLoad("%index = mul i32 %n, 3"), "_width(all)");
  EXPECT_EQ(widthOfLoad("%index = call i32 @__hsail_get_group_id(i32 0)"), "_width(WAVESIZE)");
  // The index is the same as in the first case, but a float aligned to only 2 bytes gets no width.
  EXPECT_EQ(widthOfLoad("%index = mul i32 %n, 3", "2"), "");
  // None of these may get a width. The index is the work-item's own, comes out of a call, of an
  // atomic operation or of private memory, leaves a loop in different rounds, or is chosen by a
  // branch on %id. In the last body the phi's other source is undef, but that doesn't make %m
  // known to work-items that skipped its block.
  for (const char* body :
       {"%index = add i32 %id, 0", "%index = call i32 @f(i32 %n)",
        "%index = call i32 @__atomic_add_gi32(i32 addrspace(1)* %counter, i32 1)",
        "%own = alloca i32\nstore volatile i32 %id, i32* %own\n%index = load i32, i32* %own",
        "br label %loop\nloop:\n%i = phi i32 [0, %entry], [%index, %loop]\n%index = add i32 %i, 1\n%more = "
        "icmp ult i32 %i, %id\n"
        "br i1 %more, label %loop, label %done\ndone:",
        "%odd = trunc i32 %id to i1\nbr i1 %odd, label %then, label %done\nthen:\nbr label "
        "%done\ndone:\n%index = phi i32 [%n, %entry], [1, %then]",
        "%odd = trunc i32 %id to i1\nbr i1 %odd, label %then, label %done\nthen:\n%m = mul i32 "
        "%n, 3\nbr label %done\ndone:\n%index = phi i32 [undef, %entry], [%m, %then]"})
    EXPECT_EQ(widthOfLoad(body), "") << body;
}

}  // namespace
}  // namespace target_test
