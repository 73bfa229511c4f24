// Instructions that steer the program: branches, waits, barriers, the mode register.
#include "lanes.h"

namespace wave {

namespace {

// ---- Branches ----

void jump(Wave& w, const Instruction& i) { w.pc = i.next + static_cast<uint32_t>(int32_t{i.immediate}); }

template <class F>
Operation branchIf(F f) {
  // The condition lies in a static variable, so the operation below captures nothing. Each lambda
  // has a type of its own and thus its own copy of this function and variable; two conditions of
  // one type would share the first one's value.
  static const F kept = f;
  return {[](Wave& w, const Instruction& i) {
    if (kept(w)) jump(w, i);
  }};
}

// The program counter counts words of four bytes, whereas addresses in registers count bytes.
uint64_t address(const Wave& w, uint32_t at) { return w.group.codeAddress + uint64_t{at} * 4; }
void jumpTo(Wave& w, uint64_t target) {
  // A target below the code wraps around to a huge offset, so the one comparison with the size
  // catches both sides.
  uint64_t offset = target - w.group.codeAddress;
  if (target % 4 || offset / 4 >= w.group.kernel.code.size())
    throw Trouble("jumps to " + hex(target) + ", outside the code");
  w.pc = static_cast<uint32_t>(offset / 4);
}

void addBranches(Table& t) {
  t["s_branch"] = {jump};
  t["s_cbranch_scc0"] = branchIf([](Wave& w) { return !w.scc; });
  t["s_cbranch_scc1"] = branchIf([](Wave& w) { return w.scc; });
  t["s_cbranch_vccz"] = branchIf([](Wave& w) { return w.readScalarPair(VCC) == 0; });
  t["s_cbranch_vccnz"] = branchIf([](Wave& w) { return w.readScalarPair(VCC) != 0; });
  t["s_cbranch_execz"] = branchIf([](Wave& w) { return w.exec() == 0; });
  t["s_cbranch_execnz"] = branchIf([](Wave& w) { return w.exec() != 0; });
  // Nobody debugs here.
  t["s_cbranch_cdbgsys"] = t["s_cbranch_cdbguser"] = t["s_cbranch_cdbgsys_or_user"] =
      t["s_cbranch_cdbgsys_and_user"] = branchIf([](Wave&) { return false; });

  t["s_getpc_b64"] = {
      [](Wave& w, const Instruction& i) { w.writeScalarPair(i.destination, address(w, i.next)); }};
  t["s_setpc_b64"] = {[](Wave& w, const Instruction& i) { jumpTo(w, w.source64(i, 0)); }};
  t["s_swappc_b64"] = {[](Wave& w, const Instruction& i) {
    // The target is read before the return address is written, because both may name the same pair
    // of registers.
    uint64_t target = w.source64(i, 0);
    w.writeScalarPair(i.destination, address(w, i.next));
    jumpTo(w, target);
  }};
}

// ---- Branches that lanes take apart, and their joins ----

// The stack of lanes that still have to run lies in scalar registers, four for each entry. Its height is part
// of the mode register.
constexpr unsigned stackShift = 29;
void setStackHeight(Wave& w, unsigned height) {
  // The height takes bits 29 to 31 of the mode, so it runs from 0 to 7; the other bits are kept.
  w.setMode((w.mode & ~(7u << stackShift)) | (height & 7) << stackShift);
}

// The smaller half of the lanes runs first, so that the stack stays low.
void fork(Wave& w, uint64_t condition, uint64_t target, uint64_t next) {
  uint64_t taken = condition & w.exec(), other = ~condition & w.exec();
  // Lanes that agree need no entry on the stack. If they all take the branch the wave jumps, and
  // if none does it simply goes on.
  if (other == 0) return jumpTo(w, target);
  if (taken == 0) return;
  // With 40 lanes taking the branch and 24 not, the 24 go on first and the target is stored with
  // the 40. On a tie the lanes that take it go first.
  bool otherFirst = __builtin_popcountll(other) < __builtin_popcountll(taken);
  unsigned height = w.mode >> stackShift;
  // An entry is the address to resume at, then the lanes to resume with. At height 2 these are
  // s[8:9] and s[10:11].
  w.writeScalarPair(height * 4, otherFirst ? target : next);
  w.writeScalarPair(height * 4 + 2, otherFirst ? taken : other);
  setStackHeight(w, height + 1);
  w.setPair(EXEC, otherFirst ? other : taken);
  if (!otherFirst) jumpTo(w, target);
}

void addForks(Table& t) {
  t["s_cbranch_g_fork"] = {
      [](Wave& w, const Instruction& i) { fork(w, w.source64(i, 0), w.source64(i, 1), address(w, i.next)); }};
  t["s_cbranch_i_fork"] = {[](Wave& w, const Instruction& i) {
    // The immediate counts words and may be negative. It is widened with its sign first, so that
    // the unsigned sum wraps to an address before this instruction.
    uint64_t target = address(w, i.next) + static_cast<uint64_t>(int64_t{i.immediate} * 4);
    fork(w, w.readScalarPair(i.destination), target, address(w, i.next));
  }};
  t["s_cbranch_join"] = {[](Wave& w, const Instruction& i) {
    unsigned height = w.mode >> stackShift;
    // The operand is the height from before the fork. After a fork at height 0 the first half
    // arrives with height 1, takes the entry and resumes the other half; that one arrives with
    // height 0 and goes on past the join.
    if (height == (w.source32(i, 0) & 7)) return;
    setStackHeight(w, --height);
    jumpTo(w, w.readScalarPair(height * 4));
    w.setPair(EXEC, w.readScalarPair(height * 4 + 2));
  }};
}

// ---- Hardware registers ----

// Private memory has words of four bytes, those of a wave's lanes side by side.
std::vector<uint8_t> privateBytes(Wave& w, unsigned lane, uint32_t begin, uint32_t end) {
  // The limit is one lane's share of the wave's memory. An end equal to it is allowed, since the
  // end itself isn't read.
  if (begin > end || end > w.group.privateWaveBytes / laneCount)
    throw Trouble("names bytes outside the work-item's private memory");
  // The waves of a group have their private memory one after another, by their index.
  const uint64_t base = w.group.privateAddress + uint64_t{w.index} * w.group.privateWaveBytes;
  std::vector<uint8_t> bytes;
  // Consecutive words of a lane lie laneCount words apart, so the bytes are fetched one by one.
  // With 64 lanes, byte 5 of lane 3 is at (1 * 64 + 3) * 4 + 1 = 269.
  for (uint32_t at = begin; at < end; ++at)
    bytes.push_back(*w.group.memory.at(base + (at / 4 * laneCount + lane) * 4 + at % 4, 1, false));
  return bytes;
}

// Geometry programs tell of vertices and primitives. M0 says whose they are.
void sendMessage(Wave& w, const Instruction& i) {
  w.hazards.check(Hazard::M0ToDataShare);
  constexpr uint32_t geometry = 2, geometryDone = 3, cut = 1, emit = 2;
  // The cast to 16 bits keeps a negative immediate from filling the upper bits.
  const auto what = static_cast<uint16_t>(i.immediate);
  const uint32_t message = what & 15, operation = what >> 4 & 3;
  // Other messages are accepted without effect, and without a look at M0.
  if (message != geometry && message != geometryDone) return;
  if (w.readScalar(M0) != w.geometryWave) throw Trouble("has another wave's number in M0");
  // An immediate of 0x122 is message 2 with operation 2, an emit without a cut, and has 1 in bits
  // 8 and 9. The lanes that are on at this moment are recorded with it.
  w.messages.push_back({(operation & emit) != 0, (operation & cut) != 0, message == geometryDone,
                        static_cast<uint32_t>(what >> 8 & 3), w.exec()});
}

// The system's handler takes its operands in v0 and v1, and answers in v0.
void trap(Wave& w, const Instruction& i) {
  constexpr uint16_t syscallTrap = 64;
  if (static_cast<uint16_t>(i.immediate) != syscallTrap || !w.group.onSyscall)
    throw Trouble("stops the wave");
  // Reads up to the zero byte, which isn't part of the text. Every byte is looked up in memory by
  // itself, as the length isn't known beforehand.
  const auto readString = [&](uint64_t address) {
    std::string text;
    while (const uint8_t byte = *w.group.memory.at(address++, 1, false)) text += static_cast<char>(byte);
    return text;
  };
  for (unsigned lane = 0; lane < laneCount; ++lane) {
    // The handler is called once for each lane that is on, in the order of the lanes. Lanes that
    // are off keep their v0.
    if (!(w.exec() >> lane & 1)) continue;
    w.group.onSyscall(
        {privateBytes(w, lane, w.readVector(0, 1)[lane], w.readVector(1, 1)[lane]), readString});
    w.writeVector(0, 1)[lane] = 0;
  }
}

enum : unsigned { modeRegister = 1, statusRegister = 2, trapRegister = 3, idRegister = 4 };

struct HardwareField {
  unsigned id, shift;
  uint32_t mask;
};
HardwareField hardwareField(const Instruction& i) {
  auto bits = static_cast<uint16_t>(i.immediate);
  // The field holds the width less one, so it spans 1 to 32. A shift by 32 is undefined in C++,
  // hence the case of its own for the full mask. An immediate of 1 | 1 << 11 gives register 1,
  // shift 0 and mask 3.
  unsigned width = (bits >> 11) + 1u;
  return {bits & 63u, bits >> 6 & 31u, width == 32 ? ~0u : (1u << width) - 1};
}

uint32_t readHardware(const Wave& w, unsigned id) {
  constexpr unsigned execZero = 9, vccZero = 10, valid = 16;
  if (id == modeRegister) return w.mode;
  if (id == trapRegister) return w.trapStatus;
  // The device has one compute unit, whose four SIMD units take a work-group's waves in turn.
  if (id == idRegister) return w.index / 4 | w.index % 4 << 4;
  // SCC is bit 0. This register is put together on each read from the wave's state, so nothing has
  // to keep a copy up to date.
  if (id == statusRegister)
    return w.scc | (w.exec() == 0) << execZero | (w.pair(VCC) == 0) << vccZero | 1u << valid;
  throw Trouble("reads the hardware register " + std::to_string(id) + ", which the executor doesn't have");
}

void writeHardware(Wave& w, const Instruction& i, uint32_t value) {
  // The check is for earlier writes, so it comes before this write is noted. Both happen for the
  // trap register too.
  w.hazards.check(Hazard::ModeToMode);
  w.hazards.note(Hazard::ModeToMode);
  HardwareField field = hardwareField(i);
  uint32_t mask = field.mask << field.shift;
  // Replaces the field and keeps the bits around it; a value too wide for the field is cut. With
  // mask 3 and shift 0, writing 1 turns 0xC0 into 0xC1.
  auto changed = [&](uint32_t old) { return (old & ~mask) | (value << field.shift & mask); };
  if (field.id == modeRegister) return w.setMode(changed(w.mode));
  if (field.id == trapRegister) return void(w.trapStatus = changed(w.trapStatus));
  throw Trouble("writes the hardware register " + std::to_string(field.id) +
                ", which the executor doesn't have");
}

void addHardwareRegisters(Table& t) {
  t["s_getreg_b32"] = {[](Wave& w, const Instruction& i) {
    HardwareField field = hardwareField(i);
    w.writeScalar(i.destination, readHardware(w, field.id) >> field.shift & field.mask);
  }};
  // This instruction has its source register in the destination's field, and reads it.
  t["s_setreg_b32"] = {
      [](Wave& w, const Instruction& i) { writeHardware(w, i, w.readScalar(i.destination)); }};
  t["s_setreg_imm32_b32"] = {[](Wave& w, const Instruction& i) { writeHardware(w, i, i.raw.second()); }};
  t["s_setvskip"] = {[](Wave& w, const Instruction& i) {
    constexpr uint32_t skips = 1u << 28;
    // The second operand picks a bit of the first, by its low five bits: 8 and 3 give a set bit.
    bool set = w.source32(i, 0) >> (w.source32(i, 1) & 31) & 1;
    w.setMode(set ? w.mode | skips : w.mode & ~skips);
  }};
}

// ---- Indexed registers ----

// M0 holds the index in its low byte and in bits 12 to 15 which operands it is added to.
constexpr uint32_t indexes = 1u << 27;
// Only the low byte changes, so the choice of operands in bits 12 to 15 survives a new index.
void setIndex(Wave& w, uint32_t index) { w.scalar[M0] = (w.readScalar(M0) & ~0xFFu) | (index & 0xFF); }
void setIndexed(Wave& w, uint32_t operands) {
  w.scalar[M0] = (w.readScalar(M0) & ~0xF000u) | (operands & 15) << 12;
}

void addIndexing(Table& t) {
  t["s_set_gpr_idx_on"] = {[](Wave& w, const Instruction& i) {
    setIndex(w, w.source32(i, 0));
    // The second source is taken as the bare number in the instruction, not as a register to read:
    // 8 sets bit 15 of M0.
    setIndexed(w, i.source[1]);
    w.setMode(w.mode | indexes);
  }};
  // M0 keeps its index and operands; only the bit in the mode ends their use.
  t["s_set_gpr_idx_off"] = {[](Wave& w, const Instruction&) { w.setMode(w.mode & ~indexes); }};
  t["s_set_gpr_idx_idx"] = {[](Wave& w, const Instruction& i) { setIndex(w, w.source32(i, 0)); }};
  t["s_set_gpr_idx_mode"] = {
      [](Wave& w, const Instruction& i) { setIndexed(w, static_cast<uint16_t>(i.immediate)); }};
}

}  // namespace

// Enters the operations of this group into the table under their instructions' names.
void addProgramOperations(Table& t) {
  addBranches(t);
  addForks(t);
  addHardwareRegisters(t);
  addIndexing(t);

  t["s_waitcnt"] = {[](Wave& w, const Instruction& i) {
    // Three bounds are packed in here: bits 0 to 3, 4 to 6 and 8 to 11. 0x7F gives 15, 7 and 0,
    // which waits for the last counter alone, as the first two bounds are at their highest.
    unsigned bounds = static_cast<uint16_t>(i.immediate);
    w.wait(bounds & 15, bounds >> 4 & 7, bounds >> 8 & 15);
  }};
  // The immediate is one less than the number of wait states, since the instruction itself counts
  // as one: s_nop 1 makes two.
  t["s_nop"] = {
      [](Wave& w, const Instruction& i) { w.hazards.pass(static_cast<uint16_t>(i.immediate) & 15); }};
  t["s_sendmsg"] = {sendMessage};
  t["s_barrier"] = {[](Wave& w, const Instruction&) { w.reachBarrier(); }};
  t["s_endpgm"] = t["s_endpgm_saved"] = {[](Wave& w, const Instruction&) { w.state = Wave::Ended; }};
  t["s_trap"] = {trap};
  // A wave can't be halted and resumed here, so these end the run with a message rather than being
  // passed over.
  t["s_sethalt"] = t["s_sendmsghalt"] =
      t["s_setkill"] = {[](Wave&, const Instruction&) { throw Trouble("stops the wave"); }};
  // These have no effect on results in this executor, so they are accepted and do nothing.
  for (const char* name : {"s_sleep", "s_setprio", "s_icache_inv", "s_incperflevel", "s_decperflevel",
                           "s_ttracedata", "s_wakeup"})
    t[name] = {[](Wave&, const Instruction&) {}};
}

}  // namespace wave
