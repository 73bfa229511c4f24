// Operations that write where their results are wanted.
#include "ilc/sched/channels.h"

#include <regex>

#include "../asm/run.h"
#include "../groups/start.h"

namespace ilc {
namespace {

// The bodies compute in r3 to r6 and then copy to r2. A move disappears when the operation before
// it can write r2 itself, in the channel that the move would have filled.
constexpr struct {
  const char* name;
  const char* body;  // r1 is what the lane finds in memory, r2 the result
  int moves;         // that are left
} kCases[] = {
    {"each to another channel",
     "iadd r3.x, r1.x, r1.z\nixor r4.x, r1.w, r1.y\niadd r5.x, r1.y, r1.w\nimul r6.x, r1.x, r1.y\n"
     "mov r2.x, r4.x\nmov r2.y, r3.x\nmov r2.z, r5.x\nmov r2.w, r6.x",
     0},
    {"several at once", "ixor r3, r1, r1.yzwx\nmov r2, r3.wxzy", 0},
    {"one to all", "iadd r3.x, r1.x, r1.z\nmov r2, r3.x", 0},
    {"it is read twice",
     "ixor r3.x, r1.x, r1.z\nixor r4.x, r1.y, r1.z\nmov r2.x, r4.x\nmov r2.yz, r3.x\niadd r2.w, r3.x, r4.x",
     2},
};

TEST(FoldMoves, LeavesWhatNoOperationCanWrite) {
  for (const auto& test : kCases)
    for (const sc::TargetChip chip : {sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR}) {
      SCOPED_TRACE(test.name + std::string(" on ") + sc::FactsOf(chip).name);
      GroupProgram program(kStart + std::string(test.body) + "\nuav_raw_store_id(0) mem0, r0.x, r2\nend\n",
                           chip, true);
      // The factor is odd, so all 256 words differ and a result that lands in the wrong channel
      // shows up.
      program.ExpectSame([](Interp& interp) {
        std::vector<uint32_t> numbers(256);
        for (uint32_t i = 0; i < 256; ++i) numbers[i] = i * 0x01234567;
        interp.uavs[0] = Bytes(numbers);
      });
      const std::string listing = ListingOf(program.code, chip);
      // The space after the name keeps out longer names that begin with MOV.
      const std::regex move(R"(\bMOV )");
      // The {} becomes a default-constructed iterator, which marks the end of the matches.
      EXPECT_EQ(std::distance(std::sregex_iterator(listing.begin(), listing.end(), move), {}), test.moves)
          << listing;
    }
}

// Besides its body the loop has a comparison before the break and the counter's addition after it.
// Four operations of the body and that addition fill one group of five slots but need two groups
// of four, which with the comparison's group makes 2 or 3. The second body comes down to four
// operations once the copy in r7.x is gone.
constexpr struct {
  const char* name;
  const char* body;        // of a loop; r3 to r6 hold numbers
  int withTrans, without;  // groups in it, by whether the chip has a fifth slot
} kLoops[] = {
    {"numbers on their own",
     "iadd r3.x, r3.x, r1.x\nixor r4.x, r4.x, r1.z\nior r5.x, r5.x, r1.y\nishl r6.x, r6.x, l0.y", 2, 3},
    {"numbers that change places",
     "mov r7.x, r3.x\nmov r3.x, r4.x\nmov r4.x, r5.x\nmov r5.x, r6.x\niadd r6.x, r6.x, r7.x", 2, 3},
};

TEST(SpreadChannels, LetsLoopsIssueMoreAtOnce) {
  for (const auto& test : kLoops)
    for (const sc::TargetChip chip : {sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR}) {
      SCOPED_TRACE(test.name + std::string(" on ") + sc::FactsOf(chip).name);
      GroupProgram program(kStart + std::string(R"(mov r2.x, l0.x
mov r3.x, r1.x
mov r4.x, r1.y
mov r5.x, r1.z
mov r6.x, r1.w
whileloop
ige r8.x, r2.x, r1.w
break_logicalnz r8.x
iadd r2.x, r2.x, l0.y
)") + test.body +
                               "\nendloop\nmov r3.y, r4.x\nmov r3.z, r5.x\nmov r3.w, r6.x\n"
                               "uav_raw_store_id(0) mem0, r0.x, r3\nend\n",
                           chip, true);
      program.ExpectSame([](Interp& interp) {
        std::vector<uint32_t> numbers(256);
        // Every fourth number ends up in r1.w, which bounds the loop, so it is kept between 0 and
        // 6: number 3 gives 3, number 7 gives 0. The other numbers would make the loop run for
        // ages.
        for (uint32_t i = 0; i < 256; ++i) numbers[i] = i % 4 == 3 ? i % 7 : i * 0x01234567;
        interp.uavs[0] = Bytes(numbers);
      });
      const std::string listing = ListingOf(program.code, chip);
      // ENDLOOP contains LOOP too, but the first match is the loop's start, as that comes earlier
      // in the listing.
      const size_t begin = listing.find("LOOP"), end = listing.find("ENDLOOP");
      const std::string loop = listing.substr(begin, end - begin);
      // Matches a line that has a number before its slot letter, so a group counts once, however
      // many operations it holds.
      const std::regex group(R"(\n +\d+ +[xyzwt]: )");
      EXPECT_EQ(std::distance(std::sregex_iterator(loop.begin(), loop.end(), group), {}),
                chip == sc::SCCHIP_LARROW ? test.withTrans : test.without)
          << listing;
    }
}

}  // namespace
}  // namespace ilc
