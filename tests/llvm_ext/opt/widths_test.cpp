// Numbers of 64 bits that are computed in 32, as they fit.
#include <gtest/gtest.h>

#include "growth.h"
#include "program.h"

namespace {

TEST(Widths, AreThoseThatNumbersNeed) {
  const std::string quotient = "%a = zext i32 %i to i64\n%b = sext i32 %j to i64\n%r = udiv i64 %a, %b";
  const std::string remainder =
      "%n = lshr i32 %i, 1\nbr label %a\na: %s = phi i32 [1, %0], [%d, %a]\n%d = shl i32 %s, 1\n"
      "%r = urem i32 %n, %d\nbr i1 %c, label %a, label %b\nb:";
  const std::string element = R"(%a = zext i32 %i to i64
    %b = sext i32 %j to i64
    %m = mul i64 %a, %b
    %n = add i64 %m, 3
    %q = getelementptr TYPE, TYPE addrspace(1)* null, i64 %n
    %r = load TYPE, TYPE addrspace(1)* %q)";
  const std::string sum = with(with(element, "mul", "add"), "TYPE", "i32");
  const std::string shifted = R"(%a = zext i32 %i to i64
    %b = and i64 %a, 255
    %m = lshr i64 %a, 4
    %n = add i64 %m, %b
    %q = getelementptr i32, i32 addrspace(1)* null, i64 %n
    %r = load i32, i32 addrspace(1)* %q)";
  const std::string neighbour =
      "%a = zext i32 %i to i64\n%n = add i64 %a, 1\n%b = sext i32 %j to i64\n%r = urem i64 %n, %b";
  const std::string used = neighbour + R"(
    BETWEEN%q = getelementptr i32, i32 addrspace(1)* null, i64 %a
    %e = load i32, i32 addrspace(1)* %q)";
  const std::string place = R"(%g = call i32 @__hsail_get_group_id(i32 0)
    %s = call i32 @__hsail_get_local_size(i32 0)
    %l = call i32 @__hsail_get_local_id(i32 0)
    %a = zext i32 %g to i64
    %b = zext i32 %s to i64
    %m = mul i64 %b, %a
    %d = zext i32 %l to i64
    %n = add i64 %m, %d)";
  const std::string walk = R"(%s = sext i32 %i to i64
    %k = sext i32 %j to i64
    br label %a
    a: %p = phi i64 [%s, %0], [%n, %a]
    %q = getelementptr i32, i32 addrspace(1)* null, i64 %p
    BETWEEN%e = load i32, i32 addrspace(1)* %q
    %n = add i64 %p, 1
    %t = icmp ult i64 %n, %k
    br i1 %t, label %a, label %b
    b:)";
  const std::string search = R"(%s = sext i32 %j to i64
    br label %a
    a: %l = phi i64 [0, %0], [%m, %a]
    %h = phi i64 [%s, %0], [%o, %a]
    %d = sub i64 %h, %l
    %f = lshr i64 %d, 1
    %p = add i64 %f, %l
    %q = getelementptr i32, i32 addrspace(1)* null, i64 %p
    %e = load i32, i32 addrspace(1)* %q
    %g = icmp ult i32 %e, %i
    %n = add i64 %p, 1
    %m = select i1 %g, i64 %n, i64 %l
    %o = select i1 %g, i64 %h, i64 %p
    %t = icmp ult i64 %m, %o
    br i1 %t, label %a, label %b
    b:)";
  const std::string conversion =
      "%w = zext <2 x i32> %v to <2 x i64>\n%r = uitofp <2 x i64> %w to <2 x float>";
  const std::string queries =
      "declare i32 @__hsail_get_group_id(i32)\ndeclare i32 @__hsail_get_local_size(i32)\n"
      "declare i32 @__hsail_get_local_id(i32)\n";
  const struct {
    std::string body;
    const char* result;
  } cases[] = {
      {quotient, "udiv i32"},
      {with(quotient, "sext", "zext"), "udiv i32"},
      {with(quotient, "zext i32 %i to i64", "add i64 1, 4294967295"), "udiv i64"},
      {remainder, "and i32 %n"},
      {with(remainder, "urem", "srem"), "and i32 %n"},
      {with(with(remainder, "urem", "srem"), "lshr i32 %i", "add i32 %i"), "srem"},
      {with(remainder, "[1, %0]", "[3, %0]"), "urem"},
      {with(remainder, "urem", "udiv"), "lshr i32 %n"},
      {with(remainder, "urem", "sdiv"), "lshr i32 %n"},
      {with(with(remainder, "urem", "sdiv"), "lshr i32 %i", "add i32 %i"), "sdiv"},
      {with(with(remainder, "urem", "udiv"), "[1, %0]", "[3, %0]"), "udiv"},
      {neighbour, "urem i32"},
      {with(neighbour, "sext", "zext"), "urem i32"},
      {with(neighbour, "%a, 1", "%a, 2"), "urem i64"},
      {with(used, "BETWEEN", ""), "add i32 %2, 1"},
      {with(used, "BETWEEN", "call void (...) @use()\n"), "= call i32 @llvm.umin"},
      {conversion, "uitofp <2 x i32>"},
      {shifted, "lshr i32 %i, 4"},
      {with(shifted, "i64 %a, 4", "i64 %b, 4"), "lshr i32"},
      {with(shifted, "lshr i64 %a", "ashr i64 %a"), "add i64"},
      {place, "add nuw i32"},
      {with(place, "local_id(i32 0)", "local_id(i32 1)"), "add i64"},
      {search, "%7 = select i1 %g, i32"},
      {with(search, "sext i32 %j", "zext i32 %j"), "%7 = select i1 %g, i32"},
      {with(search, "%q = get", "call void (...) @use()\n%q = get"), "%m = select i1 %g, i64"},
      {with(walk, "BETWEEN", ""), "phi i32"},
      {with(with(walk, "BETWEEN", ""), "%p, 1", "%p, %k"), "phi i64"},
      {with(walk, "BETWEEN", "call void (...) @use()\n"), "phi i64"},
      {with(with(walk, "BETWEEN", ""), "sext i32 %i", "zext i32 %i"), "phi i64"},
      {with(element, "TYPE", "i32"), "mul i32 %i, %j"},
      {with(element, "TYPE", "i16"), "mul i64"},
      {with(element, "TYPE", "i32") + "\n%t = icmp eq i64 %m, 5", "add i64 %m, 3"},
      {with(with(element, "TYPE", "i32"), "%m, 3", "%m, %a") + "\n%t = icmp eq i64 %m, 5",
       "trunc i64 %m to i32"},
      {sum, "add i32 %i, %j"},
      {"br label %x\nx:\n" + sum + "\nbr i1 %c, label %x, label %y\ny:", "add i64 %a, %b"},
      {with(element, "TYPE", "i32") + "\ncall void (...) @use(i32 addrspace(1)* %q)", "mul i64"},
  };
  for (const auto& [body, result] : cases) {
    Program program(queries +
                    "declare void @use(...)\ndefine void @f(i32 %i, i32 %j, i1 %c, <2 x i32> %v) {\n" + body +
                    "\nret void\n}");
    program.hook.IsGPU = true;
    EXPECT_EQ(program.run("kiv-instcombine").count(result), 1u) << program.text();
  }
}

// What a number indexes is looked for close to it, not among all instructions of its block.
TEST(Widths, AreFoundInLongBlocks) {
  const auto secondsFor = [](int count) {
    std::string body;
    for (int i = 0; i < count; ++i)
      body += with(R"(%i_ = add i32 %i, _
        %x_ = zext i32 %i_ to i64
        %s_ = add i64 %x_, 1
        %r_ = urem i64 %s_, %n
        %a_ = getelementptr i32, i32 addrspace(1)* %p, i64 %r_
        %v_ = load i32, i32 addrspace(1)* %a_
        %b_ = getelementptr i32, i32 addrspace(1)* %p, i64 %x_
        store i32 %v_, i32 addrspace(1)* %b_
        )",
                   "_", std::to_string(i));
    Program program("define void @f(i32 addrspace(1)* %p, i32 %i, i32 %j) {\n%n = zext i32 %j to i64\n" +
                    body + "ret void\n}");
    program.hook.IsGPU = true;
    const double start = processorSeconds();
    program.run("kiv-instcombine");
    return processorSeconds() - start;
  };
  EXPECT_TRUE(growsByLength(secondsFor, 500));
}

}  // namespace
