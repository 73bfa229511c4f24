// Operations on the memory of a group, and on that of all groups.
#include <algorithm>

#include "sc/dump/older/format.h"
#include "support/bytes.h"
#include "vliw/wave.h"

namespace vliw {
namespace {

using Results = std::array<Lanes, 2>;

// The sources are an address, and two more as the operation has them.
Results access(std::vector<uint8_t>& memory, DsOp op, uint32_t offset, const Lanes* sources, uint64_t lanes) {
  // A cell must lie within the memory and be aligned to its own size: address 6 will do for two
  // bytes but not for four. The check is made at each load and store, so a Trouble may leave the
  // stores of earlier lanes in place.
  const auto cell = [&](uint32_t address, uint32_t size) {
    if (!kcl::fits(address, size, memory.size()) || address % size != 0)
      throw Trouble{Format("the data share has no address %u", address)};
    return memory.data() + address;
  };
  Results values = {};
  // Lanes take their turns in ascending order, and each sees what the earlier ones stored. Two
  // lanes that add 1 to the same zero get 0 and 1 back and leave 2.
  for (int lane = 0; lane < kLanes; ++lane) {
    if (!(lanes >> lane & 1)) continue;
    // All three sources are read whatever the operation, so the caller must pass three, even if
    // some are unused.
    const uint32_t address = sources[0][lane], data = sources[1][lane], second = sources[2][lane];
    const auto load = [&](auto type) { return kcl::loadAs<decltype(type)>(cell(address, sizeof type)); };
    const auto store = [&](auto value) { kcl::storeAs(cell(address, sizeof value), value); };
    // The old word is loaded once for all operations on four bytes, plain writes included, so a
    // bad address is caught here. The narrow ones skip this, since their address need not be a
    // multiple of four. The first comparison relies on the numbering of the operations, with the
    // narrow reads from BYTE_READ_RET on.
    const uint32_t old =
        op >= DsOp::BYTE_READ_RET || op == DsOp::BYTE_WRITE || op == DsOp::SHORT_WRITE ? 0 : load(uint32_t{});
    const auto signedOld = static_cast<int32_t>(old), signedData = static_cast<int32_t>(data);
    values[0][lane] = old;
    switch (op) {
      case DsOp::ADD:
      case DsOp::ADD_RET:
        store(old + data);
        break;
      case DsOp::SUB:
      case DsOp::SUB_RET:
        store(old - data);
        break;
      case DsOp::RSUB:
      case DsOp::RSUB_RET:
        store(data - old);
        break;
      case DsOp::INC:
      case DsOp::INC_RET:
        // Counts up to `data` and then starts again: with a limit of 3, 2 becomes 3 and 3 becomes
        // 0.
        store(old >= data ? 0 : old + 1);
        break;
      case DsOp::DEC:
      case DsOp::DEC_RET:
        // Counts down and goes back to the limit from 0, or from anything above it: with a limit
        // of 3, 2 becomes 1, while 0 and 5 both become 3.
        store(old == 0 || old > data ? data : old - 1);
        break;
      case DsOp::MIN_INT:
      case DsOp::MIN_INT_RET:
        store(std::min(signedOld, signedData));
        break;
      case DsOp::MAX_INT:
      case DsOp::MAX_INT_RET:
        store(std::max(signedOld, signedData));
        break;
      case DsOp::MIN_UINT:
      case DsOp::MIN_UINT_RET:
        store(std::min(old, data));
        break;
      case DsOp::MAX_UINT:
      case DsOp::MAX_UINT_RET:
        store(std::max(old, data));
        break;
      case DsOp::AND:
      case DsOp::AND_RET:
        store(old & data);
        break;
      case DsOp::OR:
      case DsOp::OR_RET:
        store(old | data);
        break;
      case DsOp::XOR:
      case DsOp::XOR_RET:
        store(old ^ data);
        break;
      case DsOp::MSKOR:
      case DsOp::MSKOR_RET:
        // `data` names the bits to clear and `second` those to set: 0xff with 0x0f and 0x05 gives
        // 0xf5.
        store((old & ~data) | second);
        break;
      case DsOp::WRITE:
      case DsOp::XCHG_RET:
        store(data);
        break;
      case DsOp::WRITE_REL:  // the second word lies so many words behind the first
        store(data);
        // With address 16 and offset 3 the second word goes to 28. The first is already stored
        // when this address is checked.
        kcl::storeAs(cell(address + 4u * offset, 4), second);
        break;
      case DsOp::CMP_STORE:
      case DsOp::CMP_XCHG_RET:
        // `data` is what the cell is compared with and `second` the new value. The old word is
        // returned either way, which tells the program whether the exchange took place.
        if (old == data) store(second);
        break;
      case DsOp::BYTE_WRITE:
        // The cast sets the width, because `store` writes as many bytes as its argument has; the
        // neighbouring bytes stay as they are.
        store(static_cast<uint8_t>(data));
        break;
      case DsOp::SHORT_WRITE:
        store(static_cast<uint16_t>(data));
        break;
      case DsOp::READ_RET:
        break;
      case DsOp::READ2_RET:
        // Here `data` is a second address, not a value. This is the one operation that fills the
        // second result.
        values[1][lane] = kcl::loadAs<uint32_t>(cell(data, 4));
        break;
      case DsOp::BYTE_READ_RET:
        // Going through int32_t extends the sign, so that the byte 0x80 gives 0xffffff80; the
        // unsigned reads fill up with zeros.
        values[0][lane] = static_cast<uint32_t>(int32_t{load(int8_t{})});
        break;
      case DsOp::UBYTE_READ_RET:
        values[0][lane] = load(uint8_t{});
        break;
      case DsOp::SHORT_READ_RET:
        values[0][lane] = static_cast<uint32_t>(int32_t{load(int16_t{})});
        break;
      case DsOp::USHORT_READ_RET:
        values[0][lane] = load(uint16_t{});
        break;
      default:
        throw Trouble{std::string("no semantics in data shares for ") + NameOf(op)};
    }
  }
  return values;
}

}  // namespace

void Wave::runLdsOp(const AluInst& inst, const Lanes* sources, uint64_t lanes) {
  const DsOpFacts* facts = FactsOf(inst.ldsOp);
  if (!facts || facts->sources == 0) throw Trouble{"the data share has no such operation"};
  // `access` uses the offset for WRITE_REL alone, so for other operations it is refused rather
  // than silently dropped.
  if (inst.ldsOffset && inst.ldsOp != DsOp::WRITE_REL)
    throw Trouble{"no semantics for this offset in the data share"};
  const Results values = access(group_.memory, inst.ldsOp, inst.ldsOffset, sources, lanes);
  // Results go to the queue as a pair, even if the operation has only one; the second is then 0,
  // as are both in lanes that didn't take part.
  if (facts->queued) queue_.push_back(values);
}

void Wave::storeOwn(const LocalWrite& inst) {
  if (!inst.isSimdRelative) throw Trouble{"no semantics for memory that groups share"};
  // The parts of all waves in the group lie in one row, kLanes for each wave: lane 5 of wave 2
  // owns part 2 * kLanes + 5. This is the index by which `loadFromOwner` finds it.
  const size_t first = size_t{number_} * kLanes;
  // The row only grows, so the parts of waves with higher numbers survive if those stored first.
  group_.parts.resize(std::max(group_.parts.size(), first + kLanes));
  for (int lane = 0; lane < kLanes; ++lane) {
    if (!(active >> lane & 1)) continue;
    const int gpr = registerOf(inst.src.gpr, inst.src.relative, lane);
    for (uint32_t c = 0; c < 4; ++c) {
      const Select select = inst.src.selects[c];
      if (select == Select::Masked) continue;
      if (select > Select::W) throw Trouble{"no semantics for a constant in group memory"};
      // A row starts at a multiple of 4 and may be cut off by the stride: with index 4 and stride
      // 6, x and y are stored and an unmasked z is refused. Masked channels are passed over before
      // this check.
      if (inst.index % 4 != 0 || inst.index + c >= inst.stride) throw Trouble{"the row lies in another part"};
      group_.parts[first + static_cast<size_t>(lane)].at(inst.index + c) =
          at(gpr, static_cast<int>(select))[lane];
    }
  }
}

void Wave::loadFromOwner(const LocalRead& inst) {
  if (inst.offset || inst.muxControl || inst.broadcast)
    throw Trouble{"no semantics for this read of group memory"};
  for (int lane = 0; lane < kLanes; ++lane) {
    if (!(active >> lane & 1)) continue;
    const int source = registerOf(inst.src.gpr, inst.src.relative, lane);
    // The first selected channel names the item whose part is read, the second the place in it.
    // Both are copied before anything is written, as the destination may be the same register.
    const uint32_t item = at(source, static_cast<int>(inst.src.selects[0]))[lane],
                   first = at(source, static_cast<int>(inst.src.selects[1]))[lane];
    const int gpr = registerOf(inst.dst.gpr, inst.dst.relative, lane);
    for (uint32_t c = 0; c < 4; ++c) {
      if (!(inst.dstMask >> c & 1)) continue;
      if (item >= group_.parts.size() || first + c >= group_.parts[item].size())
        throw Trouble{"nobody has such a place in group memory"};
      at(gpr, static_cast<int>(c))[lane] = group_.parts[item][first + c];
    }
  }
}

void Wave::runGdsOp(const GdsInst& inst) {
  if (inst.op == MemOp::TF_WRITE) {
    const int gpr = registerOf(inst.src.gpr, inst.src.relative, 0);
    for (int lane = 0; lane < kLanes; ++lane) {
      if (!(active >> lane & 1)) continue;
      // The address counts bytes and the factors are words, so 12 is factor 3. If several lanes
      // name the same factor, the highest lane wins.
      const uint32_t place = at(gpr, static_cast<int>(inst.src.selects[0]))[lane] / 4;
      if (place >= machine_.factors.size()) throw Trouble{"the tessellator has no such factor"};
      machine_.factors[place] = at(gpr, static_cast<int>(inst.src.selects[1]))[lane];
    }
    return;
  }
  const DsOpFacts* facts = FactsOf(inst.dsOp);
  if (inst.hasUnknownOp || inst.op != MemOp::GDS || !facts || facts->global == DsOpFacts::Global::None)
    throw Trouble{"the global data share has no such operation"};
  if (inst.offset != 0) throw Trouble{"no semantics for this offset in the global data share"};
  // Operands that are masked or select zero stay 0 from here; only 1 is refused.
  Lanes sources[3] = {};
  for (int i = 0; i < 3; ++i) {
    const Select select = inst.src.selects[i];
    if (select <= Select::W)
      sources[i] = at(registerOf(inst.src.gpr, inst.src.relative, 0), static_cast<int>(select));
    else if (select == Select::One)
      throw Trouble{"no semantics for 1 as an operand of the global data share"};
  }
  Lanes old = {};
  if (inst.allocConsume) {
    // A counter is changed once for all lanes.
    uint32_t& counter = machine_.counters[inst.uav];
    // Taken before the change, so that every lane gets the same old value.
    old.fill(counter);
    if (active != 0) {
      // The lowest active lane supplies the count. The check above is needed because
      // __builtin_ctzll is undefined for 0; with no active lane the counter stays as it is.
      const uint32_t count = sources[1][static_cast<size_t>(__builtin_ctzll(active))];
      // Anything but ADD_RET subtracts, modulo 2^32: a counter of 10 and a count of 3 leave 13 or
      // 7, and the lanes get 10 in both cases.
      counter += inst.dsOp == DsOp::ADD_RET ? count : 0 - count;
    }
  } else {
    // Shares the code of group memory, but works on the bytes of the machine, which outlive the
    // wave. Only the first result is used.
    old = access(machine_.globalShare, inst.dsOp, 0, sources, active)[0];
  }
  if (facts->global != DsOpFacts::Global::Returns) return;
  for (int lane = 0; lane < kLanes; ++lane)
    if (active >> lane & 1) writeFetched(inst.dst, lane, {old[lane], 0, 0, 0});
}

}  // namespace vliw
