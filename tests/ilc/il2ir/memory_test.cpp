// Accesses to memories, the numbers of work-items, and programs with faults.
#include <gtest/gtest.h>

#include <set>

#include "../bridge/device.h"
#include "ilc/il2ir/translations.h"
#include "run.h"

namespace ilc {
namespace {

using il2ir::Translation;
using kivil::Opcode;

// In the interpreter, and on the chips that have code.
std::vector<uint8_t> RunProgram(KivilProgram& program, const std::function<void(Interp&)>& setUp) {
  // The interpreter's memory is the reference. On PD chips a program without GDS registers also
  // runs through DeviceProgram, and UAV 0 must come out the same. A difference is a non-fatal
  // failure, so the caller still gets the interpreter's result and checks it against its own
  // numbers.
  const std::vector<uint8_t> result = program.Run(1, setUp).uavs[0];
  // The executor has no global data share.
  if (program.graph->chip->facts.generation != Generation::PD || program.graph->registers.Find(RegGDS, 0))
    return result;
  // This second interpreter is never run; it only holds fresh memories, because the run above has
  // already written to its own. As setUp is called twice, it must fill in the same contents both
  // times and must not depend on what it did before.
  Interp memories(program.graph.get());
  setUp(memories);
  DeviceProgram device(program.graph, {});
  device.uavs = memories.uavs;
  device.buffers = memories.buffers;
  // Strides by buffer number: 12 bytes for the structured buffer 2 and 4 bytes for the typed
  // buffer 3, as HaveBuffersThatAreOnlyRead declares them. A test that declares other strides
  // under these numbers has to change this too.
  device.bufferStrides = {{2, 12}, {3, 4}};
  device.Run({1, 1, 1});
  EXPECT_EQ(device.uavs[0], result) << "on the device";
  return result;
}

// Searches the whole opcode table by name and skips entries that have no name. A name that isn't
// there gives il_none, which HaveAtomics relies on to pass over combinations that don't exist.
Opcode OpcodeOf(const std::string& name) {
  for (int i = 0; i < kivil::kOpcodeCount; ++i)
    if (const char* other = kivil::info(static_cast<Opcode>(i)).name; other && name == other)
      return static_cast<Opcode>(i);
  return kivil::il_none;
}

// ---- atomics ----

// One in any memory, by the part of its names that is the same.
struct Atomic {
  // The middle of the opcode's name: "add" stands for lds_add, gds_read_add64, uav_add and so on.
  const char* name;
  // Gives the value that the memory holds afterwards. For the compare forms a is what is compared
  // and b is what is stored, whatever order the instruction takes them in.
  uint32_t (*compute)(uint32_t old, uint32_t a, uint32_t b);
  uint64_t (*compute64)(uint64_t old, uint64_t a, uint64_t b);
};
// The expression is variadic so that the commas in calls such as std::min<S>(old, a) get through
// the preprocessor. S is the signed twin of T, for the signed minimum and maximum. The casts to
// void stop warnings about operands that an expression doesn't use.
#define FUNCTION(T, ...)                                             \
  [](T old, T a, T b) -> T {                                         \
    using S [[maybe_unused]] = std::make_signed_t<T>;                \
    return (void)old, (void)a, (void)b, static_cast<T>(__VA_ARGS__); \
  }
#define ATOMIC(name, ...) \
  { name, FUNCTION(uint32_t, __VA_ARGS__), FUNCTION(uint64_t, __VA_ARGS__) }
// The expressions serve both widths, so they must be right for uint32_t and uint64_t. The counting
// ones wrap at a: with a = 2, "inc" goes 0, 1, 2, 0 and "dec" goes 2, 1, 0, 2. "wrap_rtn_b32" with
// a = 5 and b = 3 takes 7 to 2 and 4 to 7.
constexpr Atomic kAtomics[] = {
    ATOMIC("add", old + a),
    ATOMIC("sub", old - a),
    ATOMIC("rsub", a - old),
    ATOMIC("min", std::min<S>(old, a)),
    ATOMIC("max", std::max<S>(old, a)),
    ATOMIC("umin", std::min(old, a)),
    ATOMIC("umax", std::max(old, a)),
    ATOMIC("and", old& a),
    ATOMIC("or", old | a),
    ATOMIC("xor", old ^ a),
    ATOMIC("inc", old >= a ? 0 : old + 1),
    ATOMIC("uinc", old >= a ? 0 : old + 1),
    ATOMIC("dec", old == 0 || old > a ? a : old - 1),
    ATOMIC("udec", old == 0 || old > a ? a : old - 1),
    ATOMIC("mskor", (old & ~a) | b),
    ATOMIC("xchg", a),
    ATOMIC("cmp", old == a ? b : old),
    ATOMIC("cmp_store", old == a ? b : old),
    ATOMIC("cmp_xchg", old == a ? b : old),
    ATOMIC("wrap_rtn_b32", old >= a ? old - a : old + b),
};

// Each work-item has a place of its own in the memory, and the old value and two operands of 64 bits.
std::string AtomicProgram(const std::string& name, bool isWide) {
  // The first three letters pick the memory, and with it the spelling of the plain loads and
  // stores around the atomic.
  const std::string memory = name.substr(0, 3);
  const bool isUav = memory == "uav", isCompare = name.find("cmp") != std::string::npos;
  // The operand table tells the form: a leading D is a destination, so "returns" means that the
  // old value comes back. Besides it there are the address and one or two values, hence 4 or 3
  // operands when there are two values. The name must exist.
  const std::string_view operands = kivil::info(OpcodeOf(name)).operands;
  const bool returns = operands[0] == 'D', hasTwo = operands.size() == (returns ? 4u : 3u);
  // Work-item n uses 8 bytes at 8n in the tested memory and 32 bytes at 32n in UAV 0. Item 3 has
  // r0.x = 24, r20.x = 28 for the upper half, r0.y = 96 and r0.z = 112. The old value arrives in
  // r1.xy, the first operand in r1.zw and the second in r2.xy. The 64 items fill the declared 512
  // bytes exactly.
  std::string text = R"(il_cs_2_0
dcl_num_thread_per_group 64, 1, 1
dcl_raw_uav_id(0)
dcl_raw_uav_id(1)
dcl_lds_id(1) 512
dcl_gds_id(1) 512
dcl_literal l0, 3, 5, 16, 4
ishl r0, vTidInGrp0.x, l0.xyyy
iadd r0.z, r0.y, l0.z
iadd r20.x, r0.x, l0.w
uav_raw_load_id(0) r1, r0.y
uav_raw_load_id(0) r2, r0.z
mov r9, r1
)";
  // The value is stored and loaded as two separate halves of 32 bits, so that programs for narrow
  // and wide atomics differ in the atomic alone, and a narrow one can be seen to leave the upper
  // half as it was.
  const std::string store = isUav ? "uav_raw_store_id(1) mem.x, " : memory + "_store_id(1) ",
                    load = isUav ? "uav_raw_load_id(1) " : memory + "_load_id(1) ";
  text += store + "r0.x, r1.x\n" + store + "r20.x, r1.y\n";
  // For UAVs the width is a suffix of the instruction, not a part of the opcode's name. An atomic
  // that returns nothing leaves r9.xy as the copy of r1 made earlier.
  text += name + "_id(1)" + (isUav && isWide ? "_b64" : "") + (returns ? " r9.xy, r0.x" : " r0.x");
  // UAVs take what is stored before what is compared.
  text += isUav && isCompare ? ", r2.xy, r1.zw" : std::string(", r1.zw") + (hasTwo ? ", r2.xy" : "");
  // Reading the memory back after the atomic puts the new value in r9.zw. The first 16 bytes of an
  // item's record in UAV 0 thus become the returned value and the new value, while the 16 bytes
  // with the second operand stay as they were.
  text += "\n" + load + "r10.x, r0.x\n" + load + "r11.x, r20.x\n";
  return text + R"(mov r9.z, r10.x
mov r9.w, r11.x
uav_raw_store_id(0) mem, r0.y, r9
end
)";
}

// The parameter is the chip that the programs are compiled for.
class Memories : public testing::TestWithParam<sc::TargetChip> {};
INSTANTIATE_TEST_SUITE_P(Il2Ir, Memories, testing::Values(sc::SCCHIP_VESSA, sc::SCCHIP_LARROW));

TEST_P(Memories, HaveAtomics) {
  // Values where signed and unsigned order differ, where 32 bits overflow, and where just one half
  // of 64 bits is set. Small ones repeat often enough for the compare forms to meet equal
  // operands.
  const std::vector<uint64_t> values = {
      0, 1, 2, 100, 0xFFFFFFFF, 0x80000000, 0x100000000, 0x8000000000000001, ~uint64_t{0}};
  std::vector<uint64_t> memory(64 * 4);
  uint32_t random = 99;
  // A fixed seed gives the same memory in each run, so a failure can be repeated. Dividing by
  // 65536 drops the low bits, which have short periods in such a generator. The first step gives
  // 1873839200, then 28592, and 28592 % 9 = 8 chooses the value with all bits set.
  for (uint64_t& value : memory)
    value = values[(random = random * 1103515245 + 12345) / 65536 % values.size()];

  std::set<std::string> tried;
  for (const Atomic& atomic : kAtomics) {
    for (const std::string prefix : {"lds_", "gds_", "uav_", "lds_read_", "gds_read_", "uav_read_"}) {
      for (const bool isWide : {false, true}) {
        const bool isUav = prefix[0] == 'u';
        // LDS and GDS have opcodes of their own for 64 bits, with "64" at the end. UAVs keep the
        // name, and AtomicProgram is told the width.
        const std::string name = prefix + atomic.name + (isWide && !isUav ? "64" : "");
        if (OpcodeOf(name) == kivil::il_none) continue;
        // Noted before the check for support, so names that a chip refuses count as tried in the
        // loop at the end.
        tried.insert(name);
        SCOPED_TRACE(name);
        KivilProgram program(AtomicProgram(name, isWide), GetParam());
        const HwLimits& chip = *program.graph->chip;
        // Where the generation has no translation, or a wide UAV atomic is asked of a chip outside
        // the PD family, the program must be refused with this very error rather than be compiled
        // to something else.
        if (il2ir::TranslationOf(OpcodeOf(name), chip.facts.generation).kind == Translation::None ||
            (isWide && isUav && !chip.IsPDFamily())) {
          EXPECT_EQ(program.error, sc::SCERR_UNSUPPORTED_INSTRUCTION);
          continue;
        }
        std::vector<uint64_t> results;
        // Without results there is nothing to compare, so both handlers go on to the next name. A
        // compile error is accepted for a single name and reported for others; other exceptions
        // are always failures.
        try {
          results = Numbers<uint64_t>(RunProgram(program, [&](Interp& run) {
            run.uavs[0] = Bytes(memory);
            // 512 bytes for 64 items of 8 bytes. The program stores the old values itself before
            // the atomic, so zeros will do.
            run.uavs[1] = run.gds = std::vector<uint8_t>(512);
          }));
        } catch (const sc::CompileError& failure) {
          // Which Vessa lacks.
          EXPECT_EQ(name, "lds_wrap_rtn_b32") << "error " << failure.code;
          continue;
        } catch (const std::exception& failure) {
          ADD_FAILURE() << failure.what();
          continue;
        }
        // Told from the name here, while AtomicProgram tells it from the operand table; the two
        // have to agree for the check of the old value to make sense.
        const bool returns = prefix.size() > 4 || name.find("_rtn") != std::string::npos;
        for (size_t i = 0; i < memory.size(); i += 4) {
          const uint64_t old = memory[i], a = memory[i + 1], b = memory[i + 2];
          const uint64_t low =
              atomic.compute(static_cast<uint32_t>(old), static_cast<uint32_t>(a), static_cast<uint32_t>(b));
          // A narrow atomic may change the lower half only. With old = 0xFFFFFFFF and a = 1, "add"
          // must give 0 when narrow, with no carry into the upper half, and 0x100000000 when wide.
          const uint64_t expected = isWide ? atomic.compute64(old, a, b) : (old >> 32 << 32 | low);
          ASSERT_EQ(results[i + 1], expected) << "from " << old << ", " << a << ", " << b;
          if (!returns) continue;
          // A narrow atomic returns 32 bits, so the upper half of the returned pair isn't
          // compared.
          const uint64_t mask = isWide ? ~uint64_t{0} : 0xFFFFFFFF;
          ASSERT_EQ(results[i] & mask, old & mask) << "was there before";
        }
      }
    }
  }

  // All there are, but for the conditional exchange, which the interpreter lacks.
  for (int number = 0; number < kivil::kOpcodeCount; ++number) {
    // Keeps the table above complete: an atomic that gains a translation for PD fails here until
    // kAtomics and the prefixes can spell its name. Loads and stores are left out by their names.
    const auto opcode = static_cast<Opcode>(number);
    const auto kind = il2ir::TranslationOf(opcode, Generation::PD).kind;
    if (kind != Translation::Lds && kind != Translation::Gds && kind != Translation::Uav) continue;
    const std::string name = kivil::info(opcode).name;
    const bool isAtomic = name.find("load") == std::string::npos && name.find("_store") == std::string::npos;
    EXPECT_TRUE(!isAtomic || tried.count(name) || name.find("condxchg") != std::string::npos) << name;
  }
}

// ---- bytes, shorts and elements ----

// Each work-item has 16 bytes in the memory under test, r0.x is their address, and it loads r1 and stores r9.
std::string ProgramWith(const std::string& declarations, const std::string& body) {
  // The items' addresses are 16 apart, and r2 holds the address plus 1, 2, 3 and 4, from the
  // swizzle l0.yzwx. r9 starts as l0, so channels that the body doesn't write are still defined.
  // The body must end with a line break, because the final store is appended directly to it.
  return "il_cs_2_0\ndcl_num_thread_per_group 64, 1, 1\ndcl_raw_uav_id(0)\n" + declarations + R"(
dcl_literal l0, 4, 1, 2, 3
dcl_literal l1, 4, 8, 12, 7
ishl r0.x, vTidInGrp0.x, l0.x
uav_raw_load_id(0) r1, r0.x
iadd r2, r0.xxxx, l0.yzwx
mov r9, l0
)" + body +
         "uav_raw_store_id(0) mem, r0.x, r9\nend\n";
}

std::vector<uint32_t> Numbers256() {
  // 256 words are 1024 bytes, four words for each of the 64 items. The odd multiplier makes them
  // all different modulo 2^32, so a value read from a wrong place shows.
  std::vector<uint32_t> numbers(256);
  for (uint32_t i = 0; i < 256; ++i) numbers[i] = i * 0x9E3779B1;
  return numbers;
}

TEST_P(Memories, HaveBytesAndShorts) {
  // The texts do the same thing in LDS, in a raw UAV and in an arena: the word x, then the byte y
  // at offset 1, then the short z at offset 2. The stores overlap, so their order matters. The
  // loads then take the word, a signed and an unsigned byte, and a signed and an unsigned short.
  const std::string kTexts[] = {
      R"(lds_store_id(3) r0.x, r1.x
lds_store_byte_id(3) r2.x, r1.y
lds_store_short_id(3) r2.y, r1.z
lds_load_id(3) r9.x, r0.x
lds_load_byte_id(3) r9.y, r2.x
lds_load_ubyte_id(3) r9.z, r2.z
lds_load_short_id(3) r9.w, r2.y
lds_load_ushort_id(3) r10.x, r2.y
)",
      R"(uav_raw_store_id(3) mem.x, r0.x, r1.x
uav_byte_store_id(3) mem.x, r2.x, r1.y
uav_short_store_id(3) mem.x, r2.y, r1.z
uav_raw_load_id(3) r9.x, r0.x
uav_byte_load_id(3) r9.y, r2.x
uav_ubyte_load_id(3) r9.z, r2.z
uav_short_load_id(3) r9.w, r2.y
uav_ushort_load_id(3) r10.x, r2.y
)",
      R"(uav_arena_store_id(8)_size(dword) r0.x, r1.x
uav_arena_store_id(8)_size(byte) r2.x, r1.y
uav_arena_store_id(8)_size(short) r2.y, r1.z
uav_arena_load_id(8)_size(dword) r9.x, r0.x
uav_byte_load_id(8) r9.y, r2.x
uav_arena_load_id(8)_size(byte) r9.z, r2.z
uav_short_load_id(8) r9.w, r2.y
uav_arena_load_id(8)_size(short) r10.x, r2.y
)"};
  std::vector<std::string> texts(std::begin(kTexts), std::end(kTexts));
  texts.push_back(texts[0]);
  // Turns the copy of the LDS text into one for GDS. The loop ends because "gds_" doesn't contain
  // "lds_".
  for (size_t at; (at = texts.back().find("lds_")) != std::string::npos;) texts.back().replace(at, 4, "gds_");
  const std::vector<uint32_t> memory = Numbers256();
  for (const std::string& text : texts) {
    SCOPED_TRACE(text);
    // Five values are loaded but four channels are stored, so the unsigned short in r10.x is
    // folded into r9.x. The small LDS declared first means that LDS 3 isn't the only one the
    // program has.
    KivilProgram program(ProgramWith("dcl_lds_id(1) 64\ndcl_lds_id(3) 1024\ndcl_gds_id(3) "
                                     "1024\ndcl_raw_uav_id(3)\ndcl_arena_uav_id(8)",
                                     text + "ixor r9.x, r9.x, r10.x\n"),
                         GetParam());
    // The arena text is refused here as well, since it also has a uav_byte load.
    if (GetParam() == sc::SCCHIP_LARROW && text.find("uav_byte") != std::string::npos) {
      EXPECT_EQ(program.error, sc::SCERR_UNSUPPORTED_INSTRUCTION);
      continue;
    }
    const auto results = Numbers<uint32_t>(RunProgram(program, [&](Interp& run) {
      run.uavs[0] = Bytes(memory);
      run.uavs[3] = run.uavs[8] = run.gds = std::vector<uint8_t>(1024);
    }));
    for (size_t i = 0; i < memory.size(); i += 4) {
      const uint32_t x = memory[i], y = memory[i + 1], z = memory[i + 2];
      // For item 1 the low parts are x = 0xC4, y = 0x75 and z = 0xDA26, so the word is 0xDA2675C4.
      // Folding in 0xDA26 gives 0xDA26AFE2, and the other channels are 0x75, 0xDA and 0xFFFFDA26.
      const uint32_t word = (x & 0xFF) | (y & 0xFF) << 8 | z << 16;
      const std::vector<uint32_t> expected = {word ^ (z & 0xFFFF),
                                              static_cast<uint32_t>(static_cast<int8_t>(y)), z >> 8 & 0xFF,
                                              static_cast<uint32_t>(static_cast<int16_t>(z))};
      ASSERT_EQ(std::vector<uint32_t>(&results[i], &results[i] + 4), expected);
    }
  }
}

TEST_P(Memories, HaveOneElementForAllChannelsInAnArena) {
  const std::vector<uint32_t> memory = Numbers256();
  // r1.z is stored 4 bytes after the item's address, and then all of r1 at the address itself. If
  // the second store wrote one element per channel, r1.y would overwrite r1.z. The order of the
  // stores is what makes that visible.
  KivilProgram program(ProgramWith("dcl_arena_uav_id(8)", R"(uav_arena_store_id(8)_size(dword) r2.w, r1.z
uav_arena_store_id(8)_size(dword) r0.x, r1
uav_arena_load_id(8)_size(dword) r9, r0.x
uav_arena_load_id(8)_size(dword) r9.zw, r2.w
)"),
                       GetParam());
  const auto results = Numbers<uint32_t>(RunProgram(program, [&](Interp& run) {
    run.uavs[0] = Bytes(memory);
    run.uavs[8] = std::vector<uint8_t>(1024);
  }));
  // A load gives its one element to all the channels it writes: x and y get the item's word 0, z
  // and w its word 2. So i = 5 expects memory[4] and i = 7 expects memory[6].
  for (size_t i = 0; i < memory.size(); ++i) EXPECT_EQ(results[i], memory[(i & ~size_t{3}) | (i & 2)]) << i;
}

// Only a stream can say it: "cb1[r0.x]" becomes the constant that r0.x names, in the buffer behind r2.x.
std::vector<uint32_t> ChooseBuffers(const std::vector<uint32_t>& tokens) {
  kivil::TokenReader reader(tokens.data(), tokens.size());
  // The tokens up to this position are copied unchanged; the statements after it are decoded and
  // written again. The results of findProgram and read are used unchecked, so the stream must be
  // well formed.
  size_t position = *reader.findProgram() + 2;
  std::vector<uint32_t> changed(tokens.begin(), tokens.begin() + static_cast<ptrdiff_t>(position));
  while (position < tokens.size()) {
    kivil::Statement statement;
    position = *reader.read(position, statement);
    if (statement.opcode == kivil::il_mov && statement.sources[0].file == kivil::RegisterFile::ConstBuffer) {
      kivil::Source& source = statement.sources[0];
      // The old index, r0.x, becomes the second one, which picks the constant. Its number is
      // cleared because the buffer's number came along with the copy and would otherwise be added
      // to the constant's.
      source.hasSecond = true;
      source.second = source.index;
      source.second.number = 0;
      // Copied and not changed in place, because the second index still refers to the same base
      // register and must go on naming r0.x. The copy keeps the channel and changes the register
      // to r2.
      kivil::Source chooser = *source.index.baseRegister;
      chooser.index.number = 2;
      source.index.baseRegister = std::make_shared<const kivil::Source>(chooser);
    }
    kivil::write(statement, changed);
  }
  return changed;
}

TEST_P(Memories, ConstantBuffersAreChosenByARegister) {
  // r2.x is 1 and is added to the number in cb1, so buffer 2 must be read. r0.x is the lowest bit
  // of the item's number and picks one of its two constants.
  const std::vector<uint32_t> tokens = ChooseBuffers(kivil::tokensOf(R"(il_cs_2_0
dcl_num_thread_per_group 64, 1, 1
dcl_raw_uav_id(0)
dcl_cb cb1[2]
dcl_cb cb2[2]
dcl_literal l0, 4, 1, 0, 0
mov r0, vTidInGrp0.x
ishl r1.x, r0.x, l0.x
iand r0.x, r0.x, l0.y
mov r2.x, l0.y
mov r9, cb1[r0.x]
uav_raw_store_id(0) mem, r1.x, r9
end
)"));
  TestGraph graph(GetParam());
  kivil::ProgramReader program(tokens.data(), tokens.size(), {});
  TranslateProgram(program, graph.get());
  BuildSSA(graph.get());
  Interp run(graph.get());
  run.uavs[0] = std::vector<uint8_t>(1024);
  // Buffer 1 holds other numbers than buffer 2, so ignoring r2.x would show.
  run.constants[1] = Bytes(std::vector<uint32_t>{1, 2, 3, 4, 5, 6, 7, 8});
  run.constants[2] = Bytes(std::vector<uint32_t>{11, 12, 13, 14, 15, 16, 17, 18});
  run.Run({1, 1, 1});
  const std::vector<uint32_t> results = Numbers<uint32_t>(run.uavs[0]);
  // Even items store 11 to 14 and odd ones 15 to 18: word 5 is the second channel of item 1 and
  // must be 16.
  for (uint32_t i = 0; i < results.size(); ++i) EXPECT_EQ(results[i], 11 + i % 8) << i;
}

// Neighbours of 12 bytes don't touch each other, whatever lies before them.
TEST_P(Memories, HaveElements) {
  // Whatever the form of the access, item n puts x at offset 4 of element n and y at offset 8,
  // then adds z to y, in the memory or after the load. Item 2 thus uses bytes 28 and 32 of the
  // structure's memory. Subtracting the negated z must give the same sum.
  const std::string kTexts[] = {
      R"(lds_store_id(2) r3.xy, r1.x
lds_store_id(2) r3.xz, r1.y
lds_add_id(2) r3.xz, r1.z
lds_load_id(2) r9.x, r3.xy
lds_load_id(2) r9.y, r3.xz
)",
      R"(lds_store_vec_id(2) mem.xy, r3.x, r3.y, r1
lds_load_vec_id(2) r9.xy, r3.x, r3.y
iadd r9.y, r9.y, r1.z
)",
      R"(uav_struct_store_id(2) mem.xy, r3.xy, r1
uav_add_id(2) r3.xz, r1.z
uav_struct_load_id(2) r9.xy, r3.xy
)",
      R"(uav_struct_store_id(2) mem.xy, r3.xy, r1
uav_sub_id(2) r3.xz, r1.z_neg(xyzw)
uav_struct_load_id(2) r9.xy, r3.xy
)",
      // The index is added to the UAV's number.
      R"(uav_struct_store_ext_id(1) mem.xy, r3.xy, r1, l0.y
uav_add_ext_id(1) r3.xz, r1.z, l0.y
uav_struct_load_ext_id(2) r9.xy, r3.xy, r3.w
)",
      // The access says what the UAV is.
      R"(uav_struct_store_ext_indirect_untyped_stride(12) mem.xy, r3.xy, r1, l0.z
uav_struct_load_ext_indirect_untyped_stride(12) r9.xy, r3.xy, l0.z
iadd r9.y, r9.y, r1.z
)"};
  std::vector<std::string> texts(std::begin(kTexts), std::end(kTexts));
  texts.push_back(texts[0]);
  for (size_t at; (at = texts.back().find("lds_")) != std::string::npos;) texts.back().replace(at, 4, "gds_");
  const std::vector<uint32_t> memory = Numbers256();
  for (const std::string& text : texts) {
    SCOPED_TRACE(text);
    // The newer chips want the address of its descriptor.
    if (text.find("_indirect") != std::string::npos && GetParam() >= sc::SCCHIP_VESSA) continue;
    // r3.x is the element, r3.y the offset 4 and r3.z the offset 8. r3.w must come out as 0
    // although the modifier negates the x channel, because one text adds it to the number of UAV
    // 2.
    const std::string place =
        "mov r3, l1.xxyy\nmov r3.x, vTidInGrp0.x\nmov r3.w, r0_neg(x).0000\niadd r9.zw, r1, r1\n";
    KivilProgram program(
        ProgramWith("dcl_lds_id(1) 64\ndcl_struct_lds_id(2) 12, 64\ndcl_gds_id(1) 64\n"
                    "dcl_struct_gds_id(2) 12, 64\ndcl_struct_uav_id(2) 12\ndcl_struct_uav_id(1) 12",
                    place + text),
        GetParam());
    const auto results = Numbers<uint32_t>(RunProgram(program, [&](Interp& run) {
      run.uavs[0] = Bytes(memory);
      // The GDS needs 64 bytes for the one declared first and 64 elements of 12 bytes after it,
      // which is 64 * 13 = 832. UAV 2 gets the same size, more than its elements take up.
      run.uavs[2] = run.gds = std::vector<uint8_t>(64 * 13);
    }));
    for (size_t i = 0; i < memory.size(); i += 4) {
      const std::vector<uint32_t> expected = {memory[i], memory[i + 1] + memory[i + 2]};
      ASSERT_EQ(std::vector<uint32_t>(&results[i], &results[i] + 2), expected);
    }
  }
}

// Raw, structured, and with a format that the client knows; those that aren't declared hold zeros.
TEST_P(Memories, HaveBuffersThatAreOnlyRead) {
  KivilProgram program(
      ProgramWith("dcl_raw_srv_id(1)\ndcl_struct_srv_id(2) 12\n"
                  "dcl_resource_id(3)_type(buffer)_fmtx(uint)_fmty(uint)_fmtz(uint)_fmtw(uint)",
                  R"(mov r3.x, vTidInGrp0.x
mov r3.y, l0.x
srv_raw_load_id(1) r9.x, r0.x
srv_struct_load_id(2) r9.y, r3.xy
srv_raw_load_id(9) r9.w, r0.x
load_id(3) r4.x, r3.xxxx
mov r9.z, r4.x
)"),
      GetParam());
  const std::vector<uint32_t> memory = Numbers256();
  const auto results = Numbers<uint32_t>(RunProgram(program, [&](Interp& run) {
    // The buffers have the same contents, so the kind of access alone decides which word an item
    // gets. Buffer 9 is neither declared nor filled, and its channel must be 0.
    run.uavs[0] = run.buffers[1] = run.buffers[2] = run.buffers[3] = Bytes(memory);
  }));
  for (size_t i = 0; i < 64; ++i) {
    const std::vector<uint32_t> expected = {memory[4 * i], memory[3 * i + 2], memory[i], 0};
    ASSERT_EQ(std::vector<uint32_t>(&results[4 * i], &results[4 * i] + 4), expected);
  }
}

// What may have changed a memory comes between two loads from it.
TEST(Il2Ir, OrdersAccesses) {
  // A store with an index from a register may reach any UAV, so it must count as a change to UAV 2
  // although it names UAV 1. A store to UAV 1 without an index, or a fence for LDS, must leave the
  // state of UAV 2 alone.
  for (const auto& [between, isOrdered] : std::map<std::string, bool>{
           {"uav_raw_store_id(2) mem.x, r0.x, r1", true},
           {"uav_raw_store_id(1) mem.x, r0.x, r1", false},
           {"uav_raw_store_ext_id(1) mem.x, r0.x, r1, r1.y", true},
           {"uav_add_ext_id(1) r0.x, r1.x, r1.y", true},
           {"fence_memory", true},
           {"fence_lds", false},
       }) {
    KivilProgram program(
        ProgramWith("dcl_raw_uav_id(1)\ndcl_raw_uav_id(2)",
                    "uav_raw_load_id(2) r9.x, r0.x\n" + between + "\nuav_raw_load_id(2) r9.y, r0.x\n"));
    ASSERT_EQ(program.error, 0) << between;
    BuildSSA(program.graph.get());
    // The second operand of a UAV load is the state of memory that it reads. Two different states
    // keep the loads in order around what lies between; a shared one means that nothing in between
    // counted as a change.
    std::set<const IRInst*> states;
    for (const Block* block : program.graph->blocks)
      for (const IRInst* inst : block->insts)
        if (inst->op() == IrUavLoad && inst->Data<UavPayload>().uav == 2) states.insert(inst->GetParm(1));
    EXPECT_EQ(states.size() == 2, isOrdered) << between;
  }
}

TEST(Il2Ir, CountsInTheGlobalDataShare) {
  KivilProgram program(ProgramWith("", R"(append_buf_alloc_id(2) r9.x
append_buf_alloc_id(1) r9.y
append_buf_consume_id(2) r9.z
)"));
  // The number in the instruction picks the 32-bit counter: 1 names the one with 100, and 2 the
  // one with 1000. The first isn't named, so it must still be 7.
  const std::vector<uint32_t> counters = {7, 100, 1000};
  Interp run = program.Run(1, [&](Interp& run) {
    run.uavs[0] = Bytes(Numbers256());
    run.gds = Bytes(counters);
  });
  // 64 items each add one to counter 1, giving 164. Counter 2 goes up and down again within an
  // item: the allocation returns 1000, the value before, and the consumption returns 1000, the
  // value after. This holds because the interpreter finishes both in one item before the next
  // begins.
  EXPECT_EQ(Numbers<uint32_t>(run.gds), (std::vector<uint32_t>{7, 164, 1000}));
  const auto results = Numbers<uint32_t>(run.uavs[0]);
  for (uint32_t i = 0; i < 64; ++i)
    ASSERT_EQ(std::vector<uint32_t>(&results[4 * i], &results[4 * i] + 3),
              (std::vector<uint32_t>{1000, 100 + i, 1000}));
}

// ---- work-items ----

TEST_P(Memories, AreReachedByTheNumbersOfWorkItems) {
  constexpr Interp::Dim kGroups = {3, 2, 2};
  struct Case {
    const char* declarations;
    int size[3];
  };
  // The sizes come from the program, or from the client.
  for (const Case& test :
       {Case{"dcl_num_thread_per_group 4, 2, 3\ndcl_total_num_thread_group 3, 2, 2", {4, 2, 3}},
        Case{"dcl_num_thread_per_group 4, 2, 3", {4, 2, 3}},
        Case{"dcl_max_thread_per_group 64", {64, 1, 1}}}) {
    SCOPED_TRACE(test.declarations);
    // A record is 48 bytes, placed by the item's number in the whole dispatch: its numbers within
    // the group, then the group's, then those in the dispatch, with the flat number last in each
    // four.
    KivilProgram program(std::string("il_cs_2_0\n") + test.declarations + R"(
dcl_raw_uav_id(0)
dcl_literal l0, 48, 16, 32, 0
imul r0.x, vAbsTidFlat0.x, l0.x
iadd r0.yz, r0.xxxx, l0
mov r1.xyz, vTidInGrp0
mov r1.w, vTidInGrpFlat0.x
mov r2.xyz, vThreadGrpId0
mov r2.w, vThreadGrpIdFlat0.x
mov r3.xyz, vAbsTid0
mov r3.w, vAbsTidFlat0.x
uav_raw_store_id(0) mem, r0.x, r1
uav_raw_store_id(0) mem, r0.y, r2
uav_raw_store_id(0) mem, r0.z, r3
end
)",
                         GetParam());
    ASSERT_EQ(program.error, 0);
    const int* size = test.size;
    const int items = 12 * size[0] * size[1] * size[2];
    std::vector<int> expected;
    for (int group = 0; group < 12; ++group) {
      // The first dimension runs fastest. Group 7 is (1, 0, 1), and item 13 of a group of 4 by 2
      // by 3 is (1, 1, 1). Its place in the dispatch is (5, 1, 4), and its flat number is 7 * 24 +
      // 13 = 181.
      const int g[3] = {group % 3, group / 3 % 2, group / 6};
      for (int item = 0; item < items / 12; ++item) {
        const int i[3] = {item % size[0], item / size[0] % size[1], item / size[0] / size[1]};
        expected.insert(expected.end(), {i[0], i[1], i[2], item, g[0], g[1], g[2], group});
        for (int dim = 0; dim < 3; ++dim) expected.push_back(g[dim] * size[dim] + i[dim]);
        expected.push_back(group * items / 12 + item);
      }
    }
    // The client's constants: the numbers of groups and their product, then the size of a group
    // and its product. With dcl_max_thread_per_group the program gives just a limit, so the true
    // size has to come from here.
    const std::vector<int> client = {3, 2, 2, 12, size[0], size[1], size[2], size[0] * size[1] * size[2]};
    // The same graph runs as translated and then in SSA form. The order can't be turned round,
    // because BuildSSA changes the graph in place.
    for (const bool inSsa : {false, true}) {
      if (inSsa) BuildSSA(program.graph.get());
      Interp run(program.graph.get());
      run.uavs[0].resize(expected.size() * sizeof(int));
      run.constants[kGroupInfo] = Bytes(client);
      run.Run(kGroups);
      EXPECT_EQ(Numbers<int>(run.uavs[0]), expected);
    }
  }
}

// ---- faults ----

TEST(Il2Ir, RefusesFaultyPrograms) {
  struct Case {
    const char* text;
    int error;
  };
  // Faults must give the same error when calls are kept as when they are not, so the programs are
  // translated both ways below.
  kivil::ProgramReader::Options keeping;
  keeping.keepCalls = true;
  // Sizes of 65536 by 65536 multiply to 2^32, which is 0 in 32 bits; they must be refused and not
  // pass as empty. The two GDS declarations are there for their sum. Declaring a literal twice is
  // tested with values that differ in the last channel.
  for (const Case& test : {
           Case{"call 7", sc::SCERR_UNDEFINED_LABEL},
           Case{"mov r0, l3", sc::SCERR_UNDEFINED_LITERAL},
           Case{"mov r0, b32", 7},
           Case{"mov r0, i32", 9},
           Case{"dcl_literal l1, 1, 2, 3, 4\ndcl_literal l1, 1, 2, 3, 5", sc::SCERR_AMBIGUOUS_LITERAL},
           Case{"lds_load_id(1) r0.x, r1.x", sc::SCERR_UNDEFINED_LDS},
           Case{"dcl_lds_id(1) 40000", sc::SCERR_LDS_LIMIT},
           Case{"dcl_struct_lds_id(1) 65536, 65536", sc::SCERR_LDS_LIMIT},
           Case{"dcl_gds_id(1) 20000\ndcl_gds_id(2) 20000", sc::SCERR_GDS_LIMIT},
           Case{"mov x1[0], r0", sc::SCERR_BAD_PROGRAM},
           Case{"mov r0, x1[0]", sc::SCERR_BAD_PROGRAM},
           Case{"uav_raw_load_id(3) r0, r1.x", sc::SCERR_BAD_PROGRAM},
           Case{"dcl_num_thread_per_group 65536, 65536, 1", sc::SCERR_BAD_PROGRAM},
           Case{"dcl_num_thread_per_group 0, 1, 1", sc::SCERR_BAD_PROGRAM},
           Case{"dcl_wavesize 32", sc::SCERR_WAVE_SIZE},
           Case{"mov o0, r0", sc::SCERR_BAD_PROGRAM},
           Case{"noise r0, r1", sc::SCERR_UNSUPPORTED_INSTRUCTION},
           Case{"mov r0, i[a0.x+2]", sc::SCERR_UNSUPPORTED_INSTRUCTION},
       }) {
    const std::string text = "il_cs_2_0\n" + std::string(test.text) + "\nend\n";
    // The constructor doesn't let the fault escape as an exception here but leaves its number in
    // error, so one loop can go through all the cases.
    EXPECT_EQ(KivilProgram(text).error, test.error) << text;
    EXPECT_EQ(KivilProgram(text, sc::SCCHIP_VESSA, keeping).error, test.error) << text << "with calls";
  }
}

}  // namespace
}  // namespace ilc
