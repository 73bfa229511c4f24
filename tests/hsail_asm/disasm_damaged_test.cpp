/*
 * Damages the sections of a valid program in turn and prints them each time, to see that
 * disassembler and dump come to an end with bounded output. SetUp assembles the program once per
 * test and keeps its sections as plain bytes. The tests overwrite a word or cut a section short,
 * call print, and restore the bytes before the next section is damaged, so exactly one section is
 * wrong at a time.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "hsail_asm/disasm.h"
#include "hsail_asm/dump.h"
#include "hsail_asm/parser.h"

// Neither the disassembler nor the dump may trust a word of what they print.
using namespace HSAIL_ASM;

namespace {

// Every kind of directive, instruction and operand.
constexpr char kProgram[] = R"(version 0:95:$full:$large;
extension "kiv:qrn";
file 1 "a.cl";
pragma "p";
block "rti" blocknumeric_u8 1, 2; blockstring "s"; endblock;
global_u32 &words[2] = {1, 2};
global_f16x4 &packed = _f16x4(1.0h, 2.0h, 3.0h, 4.0h);
global_rwimg &image = {width = 4, format = float, order = r};
global_samp &sampler = {filter = linear, coord = normalized, boundaryU = wrap, boundaryV = wrap, boundaryW = wrap};
fbarrier &gate;
signature &type(arg_u32)(arg_u8[4]);
function &twice(arg_u32 %out)(arg_u32 %in, arg_u8 %rest[]) {
  // Comment
  ld_arg_u32 $s0, [%in];
  add_ftz_f32 $s0, $s0, 1.5f;
};
kernel &main(kernarg_u64 %to) {
  requiredgridsize 64, WAVESIZE, 1;
  labeltargets %targets = {@one, @two};
  global_u64 %table[2] = {@one, @two};
  loc 1 2 3;
@one:
  { arg_u32 %a; arg_u8 %b[4]; call $d0 (%a) (%a, %b) [&twice]; call $d0 (%a) (%a, %b) &type; call &twice (%a) (%a, %b); }
  cmp_eq_b1_f32 $c0, $s0, 1.0f;
  cvt_s32_f32 $s0, $s1;
  cbr $c0, @one;
  brn $d0, %targets;
  brn $d0, %table;
@two:
  ld_v2_global_u32 ($s0, $s1), [&words][$d0+4];
  lda_global_u64 $d0, [&words];
  atomic_add_global_u32 $s0, [$d0], WAVESIZE;
  atomicimage_add_1d_u32_rwimg_u32 $s0, $d0, $s1, $s2;
  rdimage_v4_1d_f32_rwimg_f32 ($s0, $s1, $s2, $s3), [&image], [&sampler], $s0;
  initfbar &gate;
  countlane_u32_b1 $s0, $c0;
  stof_group_u64_u32 $d0, $s0;
  popcount_u32_b32 $s0, $s1;
};)";

// The debug section is handed to the reader too, but stays undamaged.
constexpr BrigSectionId kPrinted[] = {BRIG_SECTION_STRING, BRIG_SECTION_DIRECTIVE, BRIG_SECTION_CODE,
                                      BRIG_SECTION_OPERAND};

class DamagedBrig : public testing::Test {
 protected:
  void SetUp() override {
    BrigContainer brig;
    std::string report;
    // A fatal failure in SetUp keeps the test body from running on empty sections.
    ASSERT_TRUE(assemble(kProgram, brig, &report)) << report;
    for (int id = 0; id < BRIG_SECTION_COUNT; ++id) {
      const BrigSectionImpl& section = *brig.sectionById(id);
      sections_[id].assign(section.data(), section.data() + section.size());
    }
  }

  // Prints the sections as a reader sees them that has them in memory of its own; gives the texts' length.
  size_t print() const {
    // The container is built anew from the current bytes on each call, so nothing is carried over
    // from an earlier damaged run.
    const auto bytes = [this](BrigSectionId id) {
      return BrigContainer::Bytes{sections_[id].data(), sections_[id].size()};
    };
    const BrigContainer brig(bytes(BRIG_SECTION_STRING), bytes(BRIG_SECTION_DIRECTIVE),
                             bytes(BRIG_SECTION_CODE), bytes(BRIG_SECTION_OPERAND),
                             bytes(BRIG_SECTION_DEBUG));
    std::ostringstream text, errors, dumped;
    Disassembler disassembler(brig);
    // Has to be set before run, since the check below compares the result with what was logged: 1
    // if there is a message, otherwise 0.
    disassembler.log(errors);
    const int result = disassembler.run(text);
    EXPECT_EQ(result, errors.str().empty() ? 0 : 1);
    dump(brig, dumped);
    return text.str().size() + dumped.str().size();
  }

  std::vector<uint8_t> sections_[BRIG_SECTION_COUNT];
};

TEST_F(DamagedBrig, AnyWordMayBeWrong) {
  // Taken before any damage, as the measure for the limit below.
  const size_t length = print();
  for (const BrigSectionId id : kPrinted) {
    for (size_t at = 0; at < sections_[id].size(); at += 4) {
      uint8_t* word = sections_[id].data() + at;
      const auto sound = kcl::loadAs<uint32_t>(word);
      // Zero, a tiny value, the largest one, and an offset or count that is slightly off. Added to
      // a large word, the 4 wraps around, which is defined for unsigned numbers.
      for (const uint32_t wrong : {0u, 1u, 0xFFFFFFFFu, sound + 4}) {
        kcl::storeAs(word, wrong);
        // A wrong count or offset may change the output but not multiply it; four times the sound
        // length is the limit.
        ASSERT_LT(print(), 4 * length) << "section " << id << " at " << at << ": " << wrong;
      }
      // Without this, the damage would add up from word to word.
      kcl::storeAs(word, sound);
    }
  }
}

TEST_F(DamagedBrig, AnySectionMayEndEarly) {
  for (const BrigSectionId id : kPrinted) {
    const std::vector<uint8_t> whole = sections_[id];
    // Steps of 7 start with the empty section and cut at every remainder modulo 4: 0, 7, 14 and 21
    // leave 0, 3, 2 and 1.
    for (size_t size = 0; size < whole.size(); size += 7) {
      sections_[id] = {whole.begin(), whole.begin() + static_cast<ptrdiff_t>(size)};
      // Asks for a buffer that ends with the data, so that a memory checker can notice a read past
      // the end.
      sections_[id].shrink_to_fit();
      // The length doesn't matter here; print has to return, with a result that agrees with its
      // log.
      print();
    }
    sections_[id] = whole;
  }
}

}  // namespace
