/*
 * Runs kernels that load and store in the segments of HSAIL and checks the bytes that come back,
 * then looks at the instructions chosen for such accesses. CopyAll writes one kernel per Place,
 * with a copy for each type and vector length, and ExpectCopies runs it and walks the results in
 * the same order; both must skip the same types and count results alike. Arguments of calls are
 * tested with and without inlining. The later tests read the translated body or the printed
 * program to see how accesses are joined, split, made scalar, offset and ordered.
 */
#include <gtest/gtest.h>

#include "sc/brig/hsail.h"
#include "sc/ir/print.h"

using namespace sc;

namespace {

struct Type {
  const char* name;
  char reg;  // s, d or q
  uint32_t size;
  bool isSigned = false;
};
// The sign matters for integers narrower than a register, as only these are extended. Halves (f16)
// count as unsigned and get zeros above them.
constexpr Type kTypes[] = {
    {"u8", 's', 1},  {"s8", 's', 1, true},  {"u16", 's', 2},       {"s16", 's', 2, true},
    {"f16", 's', 2}, {"u32", 's', 4},       {"s32", 's', 4, true}, {"f32", 's', 4},
    {"u64", 'd', 8}, {"s64", 'd', 8, true}, {"f64", 'd', 8},       {"b128", 'q', 16},
};
// A b128 fills a $q register by itself and is copied without a vector form.
constexpr uint32_t MostElements(const Type& type) { return type.size == 16 ? 1 : 4; }

// "$s4", or "($s4, $s5)" for a vector.
std::string Registers(const Type& type, uint32_t count) {
  std::string list;
  // Numbers start at 4 to stay clear of $d0, $d1, $d2 and $s1, which hold addresses throughout the
  // kernel.
  for (uint32_t i = 0; i < count; ++i)
    list += (i ? ", $" : "$") + std::string(1, type.reg) + std::to_string(4 + i);
  return count > 1 ? "(" + list + ")" : list;
}

std::vector<uint8_t> Pattern(size_t size) {
  std::vector<uint8_t> bytes(size);
  // Keeps bits 24 to 31 of the product, which gives neighbouring bytes different values, with the
  // top bit sometimes set and sometimes not, so that both kinds of extension show. The first bytes
  // are 0x9e, 0x3c and 0xda.
  for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<uint8_t>((i + 1) * 2654435761u >> 24);
  return bytes;
}

// What the registers hold after a load.
std::vector<uint8_t> Extended(const uint8_t* memory, const Type& type, uint32_t count) {
  std::vector<uint8_t> registers;
  for (uint32_t i = 0; i < count; ++i) {
    const uint8_t* element = memory + i * type.size;
    registers.insert(registers.end(), element, element + type.size);
    // Memory is little-endian, so the sign is in the element's last byte. The padding below then
    // fills the dword: 0x9e becomes 9e ff ff ff as s8 but 9e 00 00 00 as u8. Elements of 4 bytes
    // or more need no padding.
    const bool negative = type.isSigned && element[type.size - 1] & 0x80;
    while (registers.size() % 4) registers.push_back(negative ? 0xff : 0);
  }
  return registers;
}

// A way of writing an address. $d1 points to 256 bytes of global memory; $d2 and $s1 hold `index`, to which
// $d1 is added where it says so.
struct Place {
  const char* what;
  const char* segment;  // as in "_group"
  const char* address;
  // May be negative. $s1 gets its lower 32 bits.
  int64_t index = 0;
  bool fromPointer = false;
  // Instructions that run once, after the parameters are loaded and before the first copy.
  const char* setUp = "";
  // Types below this size are left out of the kernel and of the check, without using up a result.
  uint32_t smallest = 1;  // bytes of the elements that are copied
};
// However the address is written, it ends in a range that is free for the copy. Below a pointer,
// 4200 - 4072 gives $d1 + 128, and far behind one, -5000 + 5128 gives the same. In group memory
// -65536 + 65600 wraps around to 64, with an offset too large for 16 bits.
constexpr Place kPlaces[] = {
    {"global, by pointer", "_global", "[$d1+128]"},
    {"global, below a pointer", "_global", "[$d2-4072]", 4200, true},
    {"global, far behind a pointer", "_global", "[$d2+5128]", -5000, true},
    {"global, by name", "_global", "[&global][16]"},
    {"global, by name and register", "_global", "[&global][$d2-16]", 32},
    {"group, by name", "_group", "[%group][16]"},
    {"group, by register", "_group", "[%group][$s1-16]", 48},
    {"group, far away", "_group", "[$s1+65600]", -65536},
    {"private, by name", "_private", "[%private][16]"},
    {"private, by register", "_private", "[%private][$s1+16]", 48},
    {"private, below a register", "_private", "[$s1-32]", 64},
    {"spill", "_spill", "[%spill]"},
    {"spill, in registers", "_spill", "[%spill]", 0, false, "", 4},
    {"flat, in global memory", "", "[$d1+128]"},
    {"flat, in group memory", "", "[$d2]", 0, false,
     "lda_group_u32 $s1, [%group][16]; stof_group_u64_u32 $d2, $s1;"},
    {"flat, in private memory", "", "[$d2+16]", 0, false,
     "lda_private_u32 $s1, [%private]; stof_private_u64_u32 $d2, $s1;"},
};

// Room for one result in bytes. The largest, four elements of 8 bytes, takes 32, and the 45
// results of a place take 45 * 64 = 2880 of the 4096 bytes provided.
constexpr uint32_t kResultSize = 64;

// Copies elements from a part of $d0 to the place and from there to a result behind the first 256 bytes of
// $d1.
std::string CopyElements(const Place& place, const Type& type, uint32_t count, uint32_t result) {
  // Input and output use the same stride, so result 2 is read at $d0 + 128 and written at $d1 +
  // 256 + 128.
  const std::string from = std::to_string(result * kResultSize);
  const std::string registers = Registers(type, count);
  const std::string vector = count > 1 ? "_v" + std::to_string(count) : "";
  const std::string ending = std::string("_") + type.name + " " + registers + ", ";
  // Narrow registers are written as a whole, to show their extension.
  const std::string whole = type.size < 4 ? "_u32 " + registers + ", " : ending;
  // Load the input, store it to the place, load it back and store what the registers then hold.
  // The place is used again by the next copy, so the final store must come before that.
  return "ld" + vector + "_global" + ending + "[$d0+" + from + "];\n" +    //
         "st" + vector + place.segment + ending + place.address + ";\n" +  //
         "ld" + vector + place.segment + ending + place.address + ";\n" +  //
         "st" + vector + "_global" + whole + "[$d1+" + std::to_string(256 + result * kResultSize) + "];\n";
}

std::string CopyAll(const Place& place) {
  // The variables are aligned to 16 bytes for the b128 copies. %index is read twice, whole into
  // $d2 and its lower half into $s1, because group and private addresses have 32 bits.
  std::string text = R"(
      align 16 global_u8 &global[128];
      kernel &k(kernarg_u64 %in, kernarg_u64 %out, kernarg_u64 %index) {
        align 16 group_u8 %group[256];
        align 16 private_u8 %private[256];
        align 16 spill_u8 %spill[64];
        ld_kernarg_u64 $d0, [%in];
        ld_kernarg_u64 $d1, [%out];
        ld_kernarg_u64 $d2, [%index];
        ld_kernarg_u32 $s1, [%index];
      )";
  text += place.setUp;
  // Numbers the copies across types and lengths; ExpectCopies counts the same way to find them.
  uint32_t result = 0;
  for (const Type& type : kTypes)
    for (uint32_t count = 1; type.size >= place.smallest && count <= MostElements(type); ++count)
      text += CopyElements(place, type, count, result++);
  return text + "};";
}

void ExpectCopies(const Place& place, TargetChip chip, const uint32_t* clientOptions = nullptr) {
  SCOPED_TRACE(place.what);
  HsailProgram program(CopyAll(place), chip, clientOptions);
  const std::vector<uint8_t> in = Pattern(4096);
  // The first 256 bytes are the place that global and flat addresses lead to, the rest takes the
  // results.
  const uint64_t out = program.memory.Allocate(4096 + 256);
  // Unsigned wraparound makes negative indices work: -5000 added to the pointer lies 5000 bytes
  // below it. The output must be allocated before this, as its address goes into the index.
  const uint64_t index = static_cast<uint64_t>(place.index) + (place.fromPointer ? out : 0);
  program.Run({}, program.memory.Put(in), out, index);
  uint32_t offset = 0;
  for (const Type& type : kTypes) {
    // Leaves the offset alone, since CopyAll gave this type no results.
    if (type.size < place.smallest) continue;
    for (uint32_t count = 1; count <= MostElements(type); ++count, offset += kResultSize) {
      // Elements narrower than a dword come back as whole registers, so the expected bytes may be
      // more than were read from the input.
      const std::vector<uint8_t> expected = Extended(in.data() + offset, type, count);
      EXPECT_EQ(program.memory.Get<uint8_t>(out + 256 + offset, expected.size()), expected)
          << count << " of " << type.name;
    }
  }
}

TEST(BrigMemory, KeepsValuesOfAllTypesInAllSegments) {
  for (const Place& place : kPlaces) ExpectCopies(place, SCCHIP_SABREL);
}

TEST(BrigMemory, ReachesGlobalMemoryOnAllChips) {
  uint32_t throughBuffer[4] = {};
  SCSetSCOption(throughBuffer, SCOption_USE_BUFFER_FOR_HSA_GLOBAL, 1);
  for (const Place& place : kPlaces) {
    // Made a std::string because comparing two const char* would compare their addresses.
    if (place.segment != std::string("_global")) continue;
    // Runs with default options, the other two chips with global memory forced through buffers.
    ExpectCopies(place, SCCHIP_VESSA);
    ExpectCopies(place, SCCHIP_SABREL, throughBuffer);
    ExpectCopies(place, SCCHIP_BRIMMEL, throughBuffer);
  }
}

// The address is read before any result is written.
TEST(BrigMemory, ResultsMayReplaceTheirAddress) {
  // Each of the three loads with a vector form or a store after it reuses an address register: $d1
  // is both the pointer and the first element, and later $s1 is both the group address and the
  // first of four results. A load split into parts would read the later ones from a wrong address
  // if it wrote $d1 or $s1 too early.
  HsailProgram program(R"(
      kernel &k(kernarg_u64 %in, kernarg_u64 %out, kernarg_u32 %place) {
        ld_kernarg_u64 $d1, [%in];
        ld_kernarg_u64 $d0, [%out];
        ld_kernarg_u32 $s1, [%place];
        ld_v2_u64 ($d1, $d2), [$d1];
        st_v2_group_u64 ($d1, $d2), [$s1];
        ld_v4_group_u32 ($s1, $s2, $s3, $s4), [$s1];
        st_v4_global_u32 ($s1, $s2, $s3, $s4), [$d0];
      };)");
  const std::vector<uint32_t> in = {8, 64, 128, 256};
  const uint64_t out = program.memory.Allocate(16);
  program.Run({}, program.memory.Put(in), out, 32u);
  // The four words went through group memory at address 32 and came back unchanged.
  EXPECT_EQ(program.memory.Get<uint32_t>(out, 4), in);
}

// ---- arguments of calls ----

// They lie in registers, but are accessed like memory: by element, and cut to their type.
TEST(BrigMemory, ArgumentsOfCallsKeepTheirTypes) {
  // Both ways of calling must agree: with the callee's code merged into the kernel, and with a
  // real call.
  for (const int inlined : {0, 1}) {
    uint32_t clientOptions[4] = {};
    SCSetSCOption(clientOptions, SCOption_HSA_INLINE_ALL, inlined);
    // Offsets in brackets are bytes, so [%b][2] is the second element. The 64-bit store at
    // [%out][16] covers the last two elements of an s32 array, which shows that an access needn't
    // match the declared type.
    HsailProgram program(R"(
        function &f(arg_s32 %out[6])(arg_u8 %a, arg_s16 %b[3], arg_u64 %c, arg_s8 %d, arg_b128 %e) {
          ld_arg_u8 $s0, [%a];
          ld_arg_s16 $s1, [%b][2];
          ld_v2_arg_s16 ($s2, $s3), [%b][2];
          ld_arg_u64 $d2, [%c];
          st_v2_arg_s32 ($s0, $s1), [%out][4];
          st_arg_s32 $s3, [%out];
          ld_arg_s8 $s0, [%d];
          ld_arg_b128 $q2, [%e];
          st_arg_s32 $s0, [%out][12];
          st_arg_u64 $d2, [%out][16];
        };
        kernel &k(kernarg_u64 %data, kernarg_u32 %x, kernarg_u32 %y, kernarg_u32 %z) {
          ld_kernarg_u64 $d0, [%data];
          ld_kernarg_u32 $s0, [%x];
          ld_kernarg_u32 $s1, [%y];
          ld_kernarg_u32 $s2, [%z];
          {
            arg_u8 %a;
            arg_s16 %b[3];
            arg_u64 %c;
            arg_s8 %d;
            arg_b128 %e;
            arg_s32 %out[6];
            st_arg_u8 $s0, [%a];
            st_arg_s16 $s0, [%b];
            st_arg_s16 $s1, [%b][2];
            st_arg_s16 $s2, [%b][4];
            st_arg_u64 $d0, [%c];
            st_arg_s8 $s1, [%d];
            call &f(%out)(%a, %b, %c, %d, %e);
            ld_v4_arg_s32 ($s4, $s5, $s6, $s7), [%out];
            ld_arg_u64 $d1, [%out][16];
          }
          st_v4_global_s32 ($s4, $s5, $s6, $s7), [$d0];
          st_global_u64 $d1, [$d0+16];
        };)",
                         SCCHIP_SABREL, clientOptions);
    program.BuildGraph();
    const uint64_t data = program.memory.Allocate(24);
    // The upper bits are there to be cut off. %a keeps 0x01 of the first number; %b gets 0x5601,
    // 0xfff0 and 0x8000, the latter two being -16 and -0x8000; %d keeps 0xf0, again -16.
    program.Run({}, data, 0x12345601u, 0x1234fff0u, 0x56788000u);
    // In order: the third element of %b, then %a, the second element of %b, and %d.
    EXPECT_EQ(program.memory.Get<int32_t>(data, 4), (std::vector<int32_t>{-0x8000, 1, -16, -16}));
    // %c carried the pointer itself through the call and back.
    EXPECT_EQ(program.memory.Get<uint64_t>(data + 16), data);
  }
}

// %a and %out are too large for registers; of %open the callee takes the first element.
TEST(BrigMemory, ArgumentsBeyondTheRegistersLieInMemory) {
  for (const int inlined : {0, 1}) {
    uint32_t clientOptions[4] = {};
    SCSetSCOption(clientOptions, SCOption_HSA_INLINE_ALL, inlined);
    // The accesses sit at the far ends: byte 300 is the last of %a, and 264 + 16 = 280 is the size
    // of %out. The u32 load from [%c][8] takes the lower half of its second u64. %open has no size
    // in the callee, so its 100 elements are known to the caller alone.
    HsailProgram program(R"(
        function &f(arg_u32 %out[70])(arg_u8 %a[301], arg_u32 %b[2], arg_u64 %c[2], arg_u32 %open[]) {
          ld_arg_u8 $s0, [%a][300];
          ld_arg_u32 $s1, [%b][4];
          ld_arg_u32 $s2, [%c][8];
          ld_arg_u32 $s3, [%open];
          st_v4_arg_u32 ($s0, $s1, $s2, $s3), [%out][264];
        };
        kernel &k(kernarg_u64 %data) {
          {
            arg_u8 %a[301];
            arg_u32 %b[2];
            arg_u64 %c[2];
            arg_u32 %open[100];
            arg_u32 %out[70];
            st_arg_u8 1, [%a][300];
            st_arg_u32 2, [%b][4];
            st_arg_u64 3, [%c][8];
            st_arg_u32 4, [%open];
            call &f(%out)(%a, %b, %c, %open);
            ld_v4_arg_u32 ($s4, $s5, $s6, $s7), [%out][264];
          }
          ld_kernarg_u64 $d0, [%data];
          st_v4_global_u32 ($s4, $s5, $s6, $s7), [$d0];
        };)",
                         SCCHIP_SABREL, clientOptions);
    program.BuildGraph();
    const uint64_t data = program.memory.Allocate(16);
    program.Run({}, data);
    EXPECT_EQ(program.memory.Get<int32_t>(data, 4), (std::vector<int32_t>{1, 2, 3, 4}));
  }
}

TEST(BrigMemory, RefusesWhatCantBeReached) {
  // In order: an address without a segment on a chip that can't take it, an argument indexed by a
  // register, the address of an argument, and a store of an image handle.
  const std::pair<TargetChip, const char*> kCases[] = {
      {SCCHIP_VESSA, "kernel &k() { ld_u32 $s0, [$d0]; st_global_u32 $s0, [$d1]; };"},
      {SCCHIP_SABREL, "kernel &k() { { arg_u32 %a[4]; st_arg_u32 5, [%a][$s0]; } };"},
      {SCCHIP_SABREL, "kernel &k() { { arg_u32 %a; lda_arg_u32 $s0, [%a]; } st_global_u32 $s0, [$d0]; };"},
      {SCCHIP_SABREL, "global_roimg &image; kernel &k() { st_global_roimg $d0, [&image]; };"},
  };
  for (const auto& [chip, text] : kCases) {
    HsailProgram program(text, chip);
    // The error has to come from BuildGraph; one thrown by the constructor above would escape the
    // check.
    EXPECT_THROW(program.BuildGraph(), CompileError) << text;
  }
}

// ---- which accesses are used ----

// The operations of a kernel's body.
std::string Operations(const std::string& text) {
  // Variables are aligned to 16 bytes, so offsets in the cases decide alone whether an access is
  // aligned.
  HsailProgram program(
      "align 16 global_u8 &global[64]; align 16 readonly_u8 &fixed[64];"
      "kernel &k(kernarg_u32 %arg) { align 16 group_u8 %group[64]; align 16 private_u8 %private[64];" +
          text + "};",
      SCCHIP_SABREL);
  std::string names;
  // Reads the kernel's body block as the translator left it, in order, labels and fences included.
  for (const SCInst* inst : program.translator().kernel->body->insts)
    names += (names.empty() ? "" : " ") + std::string(inst->Info().mnemonic);
  return names;
}

TEST(BrigMemory, TakesNoMoreAccessesThanNeeded) {
  // An access is as wide as its alignment and segment permit. Four bytes from private offset 1 go
  // out as a byte at 1, a short at 2 and a byte at 4. Two dwords of group memory are joined at
  // offset 8 but not at 4, nor behind a register of unknown value. A width of 32 is less than a
  // wave of 64, so it doesn't permit a scalar load. In the case with labels the store is written
  // after the load, but the branch back to @b leads from it to the load again.
  const std::pair<const char*, const char*> kCases[] = {
      {"ld_group_u8 $s0, [%group];", "ds_read_u8"},
      {"ld_v4_global_u8 ($s0, $s1, $s2, $s3), [&global];",
       "buffer_load_dword v_bfe_u32 v_bfe_u32 v_bfe_u32 v_bfe_u32"},
      {"ld_v4_global_u32 ($s0, $s1, $s2, $s3), [&global];",
       "buffer_load_dwordx4 v_mov_b32 v_mov_b32 v_mov_b32 v_mov_b32"},
      {"st_v3_global_u32 ($s0, $s1, $s2), [&global];", "merge buffer_store_dwordx2 buffer_store_dword"},
      // A flat address may lead to private memory, which gives one dword at a time.
      {"ld_v2_u32 ($s0, $s1), [$d0];", "flat_load_dword v_add_i32 v_addc_u32 merge flat_load_dword"},
      {"ld_private_u64 $d0, [%private];", "buffer_load_dword buffer_load_dword merge"},
      {"st_v2_group_u16 ($s0, $s1), [%group];", "v_lshl_b32 v_bfi_b32 ds_write_b32"},
      // Elsewhere than in global memory the address has to be a multiple of the access's size.
      {"ld_v2_group_u32 ($s0, $s1), [%group][8];", "ds_read_b64 v_mov_b32 v_mov_b32"},
      {"ld_v2_group_u32 ($s0, $s1), [%group][4];", "ds_read_b32 ds_read_b32"},
      {"st_v2_group_u32 ($s0, $s1), [$s2];", "ds_write_b32 ds_write_b32"},
      {"st_v4_private_u8 ($s0, $s1, $s2, $s3), [%private][1];",
       "buffer_store_byte v_and_b32 v_lshl_b32 v_bfi_b32 buffer_store_short buffer_store_byte"},
      {"ld_v2_u8 ($s0, $s1), [$d0];", "flat_load_ubyte v_add_i32 v_addc_u32 merge flat_load_ubyte"},
      {"ld_kernarg_u32 $s0, [%arg];", "s_load_dword v_mov_b32"},
      // What all lanes read alike comes through scalar registers, unless the kernel may have written it.
      {"ld_width(all)_readonly_u32 $s0, [&fixed];", "s_mov_b64 s_load_dword v_mov_b32"},
      {"ld_width(WAVESIZE)_readonly_u32 $s0, [$d0];",
       "v_readfirstlane_b32 v_readfirstlane_b32 merge s_load_dword v_mov_b32"},
      {"ld_width(32)_readonly_u32 $s0, [&fixed];", "buffer_load_dword"},
      {"ld_width(all)_global_u32 $s0, [&global]; st_global_u32 1, [$d0];",
       "s_mov_b64 s_load_dword v_mov_b32 buffer_store_dword"},
      {"st_global_u32 1, [$d0]; ld_width(all)_global_u32 $s0, [&global];",
       "buffer_store_dword buffer_load_dword"},
      {"barrier; ld_width(all)_global_u32 $s0, [&global];", "fence buffer_load_dword"},
      {"@a: ld_width(all)_global_u32 $s0, [&global]; @b: cbr $c0, @a; st_global_u32 1, [$d0]; brn @b;",
       "label buffer_load_dword label s_cbranch_fork buffer_store_dword s_branch"},
  };
  for (const auto& [text, operations] : kCases) EXPECT_EQ(Operations(text), operations) << text;
}

// The chip's sum of register and offset doesn't wrap around.
TEST(BrigMemory, OffsetsStayInAccessesWhoseRegisterIsNotNegative) {
  // %first takes 16 bytes, so %g begins at 16. An offset of 24 means that the 8 of the address
  // stayed in the instruction; 16 means that it was added to the register beforehand. The answer
  // depends on whether the top bit can be set: a value shifted right by 16 and multiplied by 12
  // reaches at most 0xbfff4, but shifted by only 2 it may overflow. With 0x3fffffff added,
  // work-item 0 gets 0xfffffffc after the shift to the left, which is negative.
  const std::pair<const char*, uint32_t> kCases[] = {
      {"workitemid_u32 $s0, 0; workgroupsize_u32 $s1, 0; mad_u32 $s0, $s1, 4, $s0;", 24},
      {"ld_global_u32 $s0, [$d0]; and_b32 $s0, $s0, 60;", 24},
      {"mov_b32 $s0, 0; @loop: add_u32 $s0, $s0, 4; cbr $c0, @loop;", 24},
      {"mov_b32 $s0, 0; @loop: add_u32 $s0, $s0, -4; cbr $c0, @loop;", 16},
      {"ld_global_u32 $s0, [$d0];", 16},
      {"workitemid_u32 $s0, 0; sub_u32 $s0, 0, $s0;", 16},
      // A number without its upper bits may stand for a negative one.
      {"ld_global_u32 $s0, [$d0]; shr_u32 $s0, $s0, 2;", 24},
      {"ld_global_u32 $s0, [$d0]; shr_u32 $s0, $s0, 2; mul_u32 $s0, $s0, 12;", 16},
      {"ld_global_u32 $s0, [$d0]; shr_u32 $s0, $s0, 16; mul_u32 $s0, $s0, 12;", 24},
      {"mov_b32 $s0, 0; ld_global_u32 $s1, [$d0]; shr_u32 $s1, $s1, 2; @loop: add_u32 $s0, $s0, $s1; cbr "
       "$c0, "
       "@loop;",
       16},
      {"workitemid_u32 $s0, 0; add_u32 $s0, $s0, 0x3fffffff; shl_u32 $s0, $s0, 2;", 16},
      // What a shift to the left pushed to the top becomes a sign.
      {"workitemid_u32 $s0, 0; shl_u32 $s0, $s0, 28; shr_s32 $s0, $s0, 26;", 16},
      {"workitemid_u32 $s0, 0; shl_u32 $s0, $s0, 28; min_s32 $s0, $s0, 3; shr_s32 $s0, $s0, 26;", 16},
      {"workitemid_u32 $s0, 0; shl_u32 $s0, $s0, 28; mulhi_s32 $s0, $s0, 64;", 16},
  };
  for (const auto& [address, offset] : kCases) {
    HsailProgram program("kernel &k() { group_u8 %first[16]; group_u8 %g[64];" + std::string(address) +
                         "st_group_u32 1, [%g][$s0+8]; };");
    program.BuildGraph();
    // Searches the whole printed program, so the group store must be what carries the offset.
    EXPECT_NE(program.Text().find("{offset " + std::to_string(offset) + "}"), std::string::npos)
        << program.Text();
  }
}

// The low bits of an address count, whether they come from the register or from the offset.
TEST(BrigMemory, ReadsUniformValuesAtAnyPlace) {
  // $d0 is 6 bytes into the input. Adding 2 gives byte 8, a multiple of 4 although neither part is
  // one; adding 1 gives bytes 7 to 10, which lie in two dwords; subtracting 2 gives byte 4.
  HsailProgram program(R"(
      kernel &k(kernarg_u64 %in, kernarg_u64 %out) {
        ld_kernarg_u64 $d0, [%in];
        ld_kernarg_u64 $d1, [%out];
        ld_width(all)_readonly_u32 $s0, [$d0+2];
        ld_v4_width(all)_readonly_u8 ($s1, $s2, $s3, $s4), [$d0+1];
        ld_width(all)_readonly_u32 $s5, [$d0-2];
        st_v4_global_u32 ($s0, $s1, $s4, $s5), [$d1];
      };)");
  const std::vector<uint8_t> in = Pattern(64);
  const uint64_t out = program.memory.Allocate(16);
  // Shifts the pointer off its alignment, so that the low bits come from the register.
  program.Run({}, program.memory.Put(in) + 6, out);
  const auto at = [&](size_t offset) { return kcl::loadAs<uint32_t>(in.data() + offset); };
  // Of the four bytes loaded, the first and the last are checked, one from either dword.
  EXPECT_EQ(program.memory.Get<uint32_t>(out, 4), (std::vector<uint32_t>{at(8), in[7], in[10], at(4)}));
}

TEST(BrigMemory, OrdersAccessesByWhichWorkitemsMeet) {
  HsailProgram program(R"(
      kernel &k() {
        atomic_add_global_ar_cmp_u32 $s0, [$d0], 1;
        atomic_ld_global_acq_sys_b32 $s0, [$d0];
        atomicnoret_st_global_rel_wg_b32 [$d0], $s0;
        st_global_u8 $s0, [$d0];
      };)");
  const SCInst* inst = program.translator().kernel->body->insts.First();
  // One entry per access, in the kernel's order. The plain store at the end asks for no order and
  // no scope.
  const std::pair<MemoryOrderEnum, MemoryScopeEnum> kExpected[] = {
      {SCORDER_ACQUIRE_RELEASE, SCSCOPE_COMPONENT},
      {SCORDER_ACQUIRE, SCSCOPE_SYSTEM},
      {SCORDER_RELEASE, SCSCOPE_WORKGROUP},
      {SCORDER_NONE, SCSCOPE_NONE},
  };
  for (const auto& [order, scope] : kExpected) {
    while (inst->Is(op::fence)) inst = inst->Next();  // which keep accesses to group memory on their side
    // Names the instruction in failures, as the loop's checks look alike for all four accesses.
    SCOPED_TRACE(ToText(*inst));
    EXPECT_EQ(inst->As<SCInstHsaMem>()->order, order);
    EXPECT_EQ(inst->As<SCInstHsaMem>()->scope, scope);
    // Nothing may pass it, and it stays although nobody reads its result.
    EXPECT_EQ(inst->GetDstOperand(inst->NumDsts() - 1)->kind, SCMEM_UAV);
    // Without this an atomic whose result is unused could be removed as dead code.
    EXPECT_TRUE(program.cfg().IsInRootSet(inst));
    inst = inst->Next();
  }
}

}  // namespace
