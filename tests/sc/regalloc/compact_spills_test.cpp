/*
 * Makes random programs that store values in spill slots and load them again, lets
 * ReallocateSpills assign the slots anew, and compares what the programs compute before and after.
 * The generator writes IR text with nested branches and loops, and keeps account of the slots that
 * are filled on all paths, so that it loads only from these. The test then hands the allocator
 * records of the stores and loads as if it had made them itself. Besides equal results, it wants
 * fewer slots over all programs together.
 */
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "sc/interp.h"
#include "sc/ir/inst_classes.h"
#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/regalloc/allocation.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

constexpr uint32_t kSlots = 16;
// Slot 5 lies at byte 4 * 1023 = 4092, which still fits. Slot 6 lies at 4096 and needs its address
// in a register.
constexpr uint32_t kAreaBegin = 1018;  // in dwords. Some slots lie beyond what an offset can tell.
constexpr uint32_t kLargestOffset = 4095;

// A program that keeps values in spill slots, and puts those that it reads again behind v0:8.
class SpillingProgram {
 public:
  explicit SpillingProgram(uint32_t seed) : random_(seed) {
    Begin(NewBlock());
    Line("v0:8 = init_opnd");
    Line("v2 = sys_input");
    Steps(40, 0);
    const uint32_t last = NewBlock();
    LeadTo(last);
    Begin(last);
    Line("s_endpgm #0");
  }

  std::string Text() const {
    std::string text;
    for (const Block& block : blocks_) text += block.head + "\n" + block.body;
    return text;
  }
  // Counts the loads in the text. Each has its own dword in the output, so a load inside a loop
  // writes the same one again in each iteration.
  uint32_t results = 0;

 private:
  struct Block {
    std::string head;
    std::string body;
  };

  uint32_t NewBlock() {
    blocks_.push_back({});
    return static_cast<uint32_t>(blocks_.size() - 1);
  }
  static std::string B(uint32_t block) { return "B" + std::to_string(block); }
  std::string NewValue() { return "vt" + std::to_string(next_++); }
  void Line(const std::string& text) { blocks_[current_].body += "  " + text + "\n"; }
  // Sets the head anew, so it has to come before any edges are added to the block.
  void Begin(uint32_t block, const std::string& preds = "") {
    current_ = block;
    blocks_[block].head = B(block) + preds;
  }
  void LeadTo(uint32_t block) { blocks_[current_].head += " -> " + B(block); }

  void Access(const std::string& operation, uint32_t slot) {
    const uint32_t offset = 4 * (kAreaBegin + slot);
    if (offset <= kLargestOffset)
      return Line(operation + ", s4:16, #0 {scratch, no offen, offset " + std::to_string(offset) + "}");
    const std::string address = NewValue();
    Line(address + " = v_mov_b32 #" + std::to_string(offset));
    // Puts the address in place of the first #0: `buffer_store_dword #0, vt5` becomes
    // `buffer_store_dword vt6, vt5`. The later #0 is added only afterwards and stays.
    Line(std::string(operation).replace(operation.find("#0"), 2, address) + ", s4:16, #0 {scratch}");
  }
  void Step() {
    const uint32_t slot = random_() % kSlots;
    // A slot that may be empty on some path is stored to first, because a load would read
    // something undefined. Filled ones are stored to again about one time in three, which begins a
    // new value in the slot.
    if (!stored_.count(slot) || random_() % 3 == 0) {
      const std::string value = NewValue();
      Line(value + " = v_add_i32 " + iteration_ + ", #" + std::to_string(random_() % 1000));
      Access("buffer_store_dword #0, " + value, slot);
      stored_.insert(slot);
      return;
    }
    const std::string value = NewValue(), low = NewValue(), address = NewValue();
    Access(value + " = buffer_load_dword #0", slot);
    Line(low + " = v_add_i32 v0, #" + std::to_string(4 * results++));
    Line(address + ":8 = merge " + low + ", v0:8[4:4]");
    Line("flat_store_dword " + address + ":8, " + value);
  }

  void Steps(uint32_t count, uint32_t depth) {
    for (uint32_t i = 0; i < count; ++i) {
      // At depth 3 the choice is 16, which is neither a branch nor a loop, so the nesting ends.
      const uint32_t choice = depth < 3 ? random_() % 16 : 16;
      if (choice == 0)
        If(depth + 1);
      else if (choice == 1)
        Loop(depth + 1);
      else
        Step();
    }
  }

  void If(uint32_t depth) {
    const uint32_t header = NewBlock(), then = NewBlock();
    LeadTo(header);
    Begin(header);
    Line("b1" + std::to_string(header) + " = v_cmp_u32.lt v2, #" + std::to_string(random_() % 8));
    Line("if_th_bit1 b1" + std::to_string(header));
    const std::set<uint32_t> before = stored_;
    Begin(then);
    Steps(random_() % 8, depth);
    // Branches and loops inside may have moved on to other blocks, so the edge to the join starts
    // from wherever the steps ended.
    const uint32_t thenEnd = current_;
    std::set<uint32_t> both;
    // Keeps the slots filled by the first side. The second side starts again from those filled
    // before the branch, since it sees none of the first side's stores.
    std::swap(both, stored_);
    stored_ = before;
    const uint32_t other = NewBlock();
    Begin(other);
    Steps(random_() % 8, depth);
    const uint32_t join = NewBlock();
    LeadTo(join);
    blocks_[thenEnd].head += " -> " + B(join);
    // Written only now, as the numbers of the other side and the join weren't known before the
    // first side was complete.
    blocks_[header].head += " -> " + B(then) + ", " + B(other) + "  if exit " + B(join);
    // After the join, a slot counts as filled only if both sides leave it filled.
    for (auto it = stored_.begin(); it != stored_.end();)
      it = both.count(*it) ? std::next(it) : stored_.erase(it);
    Begin(join);
  }

  // Three iterations.
  void Loop(uint32_t depth) {
    const std::string first = NewValue(), counter = NewValue(), next = NewValue(), outer = iteration_;
    Line(first + " = v_mov_b32 #0");
    const uint32_t before = current_, header = NewBlock(), test = NewBlock(), leave = NewBlock(),
                   stay = NewBlock();
    LeadTo(header);
    Begin(test);
    Line("b1" + std::to_string(test) + " = v_cmp_u32.lt #1, " + counter);
    Line("if_th_bit1 b1" + std::to_string(test));
    blocks_[test].head += " -> " + B(leave) + ", " + B(stay) + "  break_if stay " + B(stay);
    const std::set<uint32_t> stored = stored_;
    // Values stored in the body depend on the counter, so a slot that wrongly keeps the value of
    // another iteration changes the result.
    iteration_ = counter;
    Begin(stay);
    Steps(2 + random_() % 8, depth);
    Line(next + " = v_add_i32 " + counter + ", #1");
    iteration_ = outer;
    // The way out leads through the test in front of the body, so what the body stores can't be
    // counted on afterwards.
    stored_ = stored;
    const uint32_t footer = NewBlock(), exit = NewBlock();
    LeadTo(footer);
    Begin(footer);
    LeadTo(header);
    // The header is put together last, when its footer, its exit and both inputs of the phi have
    // their names. This replaces the block as a whole.
    blocks_[header] = {B(header) + " (" + B(before) + ", " + B(footer) + ") -> " + B(test) +
                           "  loop footer " + B(footer) + " exit " + B(exit),
                       "  " + counter + " = phi " + first + ", " + next + "\n"};
    Begin(leave);
    LeadTo(exit);
    Begin(exit);
  }

  std::mt19937 random_;
  std::vector<Block> blocks_;
  std::set<uint32_t> stored_;  // slots that hold something, whichever path was taken
  std::string iteration_ = "v2";
  uint32_t current_ = 0;
  uint32_t next_ = 1;
};

std::vector<uint32_t> Compute(const SCCFG& cfg, uint32_t results) {
  IRMemory memory;
  IRGroup group(cfg, memory, 4);
  std::vector<uint64_t> out;
  for (uint32_t i = 0; i < 4; ++i) {
    // One dword more than needed, so that the size isn't zero for a program without loads.
    out.push_back(memory.Allocate(4 * (results + 1)));
    // v2 is 0, 2, 4 and 6 in the four lanes. Branches compare it with a number below 8, so lanes
    // often part ways.
    group.vgprs[i] = {static_cast<uint32_t>(out[i]), static_cast<uint32_t>(out[i] >> 32), 2 * i};
    group.privateMemory[i].resize(4 * (kAreaBegin + kSlots));
  }
  group.Run();
  std::vector<uint32_t> values;
  for (uint64_t address : out)
    for (uint32_t value : memory.Get<uint32_t>(address, results)) values.push_back(value);
  return values;
}

// Tells the allocator what it would know of its own spill code.
void ReallocateSpills(SCCFG* cfg) {
  AllocatedRegisters result(cfg);
  AllocationState alloc(&result);
  FuncRegion* func = cfg->functions.First();
  func->subr = cfg->AppendNewSubrDescriptor();
  // All slots are in use at first. Afterwards the test reads from here how many are left.
  func->subr->spillEnd = kSlots;
  alloc.spillArea.offset = kAreaBegin;
  alloc.group = SCREGS_VECTOR;
  alloc.context = alloc.arena->New<RegContext>(alloc.arena, func);
  for (RegGroup group : {SCREGS_SCALAR, SCREGS_VECTOR})
    BuildRegionPostOrder(group == SCREGS_SCALAR, func->header, func->exit, &alloc.context->blocks[group]);
  for (SCBlock* block : cfg->blocks) {
    block->phaseData = alloc.arena->New<BlockRegAllocData>(alloc.arena);
    RegData(block)->context = alloc.context;
    for (SCInst* inst : block->insts) {
      MakeRecord(alloc.compiler, inst);
      const auto* access = inst->As<SCInstMemBuf>();
      if (!access) continue;
      SCInst* address = inst->GetSrcDef(0);
      // Only the far slots have an instruction for their address; for the others source 0 is a
      // plain #0. The mark tells the allocator that this move belongs to the spill code.
      if (address) RegData(address)->spillAddress = true;
      const auto offset = static_cast<uint32_t>(address ? address->GetSrcImmed(0) : access->offset);
      RegData(inst)->spillRange = 0;
      // Turns the byte offset back into a slot: 4096 / 4 - 1018 = 6.
      RegData(inst)->spillSlot = static_cast<int32_t>(offset / 4 - kAreaBegin);
    }
  }
  sc::ReallocateSpills(alloc);
}

TEST(CompactSpills, SlotsAreSharedByValuesThatDontMeet) {
  int32_t slots = 0;
  for (uint32_t seed = 0; seed < 200 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    const SpillingProgram program(seed);
    TestCompiler c;
    SCCFG* cfg = ParseIR(*c.get(), program.Text());
    // Computed first, because reallocation changes the graph in place.
    const std::vector<uint32_t> expected = Compute(*cfg, program.results);
    ReallocateSpills(cfg);
    EXPECT_EQ(Compute(*cfg, program.results), expected) << program.Text() << ToText(*cfg);
    slots += cfg->functions.First()->subr->spillEnd;
    for (const SCBlock* block : cfg->blocks)
      for (const SCInst* inst : block->insts)
        if (const auto* access = inst->As<SCInstMemBuf>(); access && !access->offen) {
          EXPECT_LE(access->offset, kLargestOffset) << ToText(*inst);
        }
  }
  // Bounds the sum and not the single program, as one program may need all its slots. The limit is
  // 2800 of 3200, or 14 of 16 on average.
  EXPECT_LT(slots, 200 * static_cast<int32_t>(kSlots) * 7 / 8);
}

}  // namespace
