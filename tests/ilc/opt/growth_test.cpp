// Programs that only a generator writes: their time grows with their length, on a small stack.
#include "growth.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include "../il2ir/run.h"
#include "../steps.h"

namespace ilc {
namespace {

// Each # becomes the number of the repetition, modulo 1000 so that it stays within the 1000
// elements of x0. Two repetitions of "mov x0[#], r4" name x0[0] and x0[1]. The search starts anew
// after each replacement and ends because digits hold no #.
std::string Repeat(int count, const std::string& text) {
  std::string all;
  for (int i = 0; i < count; ++i) {
    std::string part = text;
    for (size_t at; (at = part.find('#')) != std::string::npos;)
      part.replace(at, 1, std::to_string(i % 1000));
    all += part;
  }
  return all;
}

// Four steps, as l1.x is 4. The counter is set back in front of the loop, so each copy in a row
// runs in full.
const std::string kLoop =
    "mov r5.x, l0.x\nwhileloop\nige r20.x, r5.x, l1.x\nbreak_logicalnz r20.x\nimul r6, r5.x, r1\n"
    "iadd r4, r4, r6\niadd r5.x, r5.x, l0.y\nendloop\n";

struct Shape {
  const char* name;
  std::string (*text)(int count);
  int count;
};

// The counts are the base lengths, which the test multiplies by its factor. An index that is
// computed is masked with l0.w, which is 3, so it stays within the array.
const Shape kShapes[] = {
    {"loops in a row", [](int count) { return Repeat(count, kLoop); }, 100},
    {"counted loops in a row",
     [](int count) { return Repeat(count, "loop i0\niadd r4, r4, r1\nixor r4, r4.yzwx, r1\nendloop\n"); },
     200},
    {"breaks in a loop",
     [](int count) {
       return "whileloop\n" + Repeat(count, "break_logicalnz r4.x\nixor r4, r4, r1\n") + "endloop\n";
     },
     200},
    {"stores and loads of an array",
     [](int count) {
       return Repeat(count,
                     "iand r6.x, r4.x, l0.w\nmov x0[#], r4\nmov x0[r6.x].y, r1\niadd r4, r4.yzwx, x0[#]\n");
     },
     300},
    {"stores and loads at known places",
     [](int count) { return Repeat(count, "mov x0[#].xy, r4\nmov x0[#].z, r1\niadd r4.w, r4.x, x0[#].y\n"); },
     300},
    {"channels of a register",
     [](int count) { return Repeat(count, "iadd r4.x, r4.y, r1.x\nixor r4.yz, r4.xw, r1.y\n"); }, 500},
    {"short ifs in a row",
     [](int count) { return Repeat(count, "if_logicalnz r4.x\niadd r4, r4.yzwx, r1\nendif\n"); }, 300},
    {"short ifs in each other",
     [](int count) {
       return Repeat(count, "if_logicalnz r4.x\nixor r4, r4.yzwx, r1\n") + Repeat(count, "endif\n");
     },
     200},
    {"a long sum",
     [](int count) { return Repeat(count, "ixor r5, r1, l1.x\nimul r5, r5, r4.wzyx\niadd r6, r6, r5\n"); },
     400},
};

// A thread gets a single pointer, so this carries the graph in and the time out.
struct Run {
  CFG* cfg;
  double seconds;
};

void* Optimise(void* argument) {
  Run* run = static_cast<Run*>(argument);
  // The clock is read inside the thread, right around the optimiser, so that reading the program
  // and starting the thread do not count.
  const double start = processorSeconds();
  RunOptimiser(run->cfg);
  run->seconds = processorSeconds() - start;
  return nullptr;
}

double SecondsFor(const std::string& body, sc::TargetChip chip) {
  KivilProgram program(
      "il_cs_2_0\ndcl_num_thread_per_group 64, 1, 1\ndcl_raw_uav_id(0)\ndef i0, 3, 0, 1, 0\n"
      "dcl_indexed_temp_array x0[1000]\ndcl_literal l0, 0, 1, 2, 3\ndcl_literal l1, 4, 5, 7, 31\n"
      "mov r1, vTidInGrp0.xyzx\niadd r4, r1, l0\n" +
          body + "\nishl r1.x, r1.x, l1.x\nuav_raw_store_id(0) mem, r1.x, r4\nendmain\nend\n",
      chip);
  EXPECT_EQ(program.error, 0);
  SetOptions(program.graph);
  Run run = {program.graph.get(), 0};
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  // With 256 KiB, a recursion that goes deeper with the program's length runs out of stack here,
  // where the main thread's larger one might hide it.
  pthread_attr_setstacksize(&attributes, 256 << 10);
  pthread_t thread;
  EXPECT_EQ(pthread_create(&thread, &attributes, Optimise, &run), 0);
  // The thread works on run and on the program's graph, both local to this function, so it has to
  // end before the time is read and they go away.
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
  return run.seconds;
}

// Eight times the length may take up to five times as long as the parts do, as such a graph no longer fits
// into the processor's cache. KCL_LONGER_PROGRAMS=20 takes programs of that many times the length.
TEST(Optimiser, TakesTimeByLength) {
  const char* const longer = std::getenv("KCL_LONGER_PROGRAMS");
  const int factor = longer ? std::atoi(longer) : 1;
  for (const sc::TargetChip chip : {sc::SCCHIP_VESSA, sc::SCCHIP_LARROW})
    for (const Shape& shape : kShapes) {
      // Each measurement builds a new program, since the optimiser changes the graph it is given
      // and a second run over it would find less to do.
      const auto secondsFor = [&](int count) { return SecondsFor(shape.text(count), chip); };
      EXPECT_TRUE(growsByLength(secondsFor, factor * shape.count, 5)) << shape.name;
    }
}

}  // namespace
}  // namespace ilc
