// Fetches from buffers, and writes to memory.
#include <algorithm>
#include <cstring>

#include "sc/dump/older/format.h"
#include "support/bytes.h"
#include "vliw/textures.h"
#include "vliw/wave.h"

namespace vliw {

// Carries out fetch clauses and exports lane by lane, on buffers, images, scratch memory and plain
// words. runFetches and runExport choose the handler; fetches bring their words to registers
// through writeFetched, and exports move data between registers and memory. Stores are noted under
// a number, and loads are checked against the numbers that waitForAcks has let arrive, so a
// program that reads too early is stopped instead of getting a value by luck. A second check, on
// the words that the exports' cache holds, finds accesses that pass it by.
void Wave::runFetches(const CfInst& inst, bool isTex) {
  // The count is one less than the number of fetches, so 0 means one; the loop below includes its
  // end for the same reason.
  machine_.instructions += uint64_t{inst.count} + 1;
  fetching_ = inst.validPixelMode ? ~hidden : ~uint64_t{0};
  for (uint32_t i = 0; i <= inst.count; ++i) {
    // A fetch takes two places in the code: with addr 10, the third is at 14.
    const FetchWord word = code_.fetchAt(uint64_t{inst.addr} + 2 * i);
    const sc::ChipGeneration generation = machine_.chip.generation;
    const TexInst texture = DecodeTex(word, generation);
    // The order of the tests matters. RD_SCRATCH stands in for words that aren't memory
    // instructions, just to fail both tests for local memory, and IsMemInst is asked again
    // afterwards. Even in a texture clause, VTX_FETCH and GET_BUFFER_RESINFO go to buffers.
    if (inst.op == CfOp::GDS)
      runGdsOp(DecodeGds(word));
    else if (const MemOp op = IsMemInst(word) ? DecodeMemRead(word, generation).op : MemOp::RD_SCRATCH;
             op == MemOp::LOCAL_DS_WRITE)
      storeOwn(DecodeLocalWrite(word));
    else if (op == MemOp::LOCAL_DS_READ)
      loadFromOwner(DecodeLocalRead(word));
    else if (IsMemInst(word))
      readScratch(DecodeMemRead(word, generation));
    else if (isTex && texture.op != TexOp::VTX_FETCH && texture.op != TexOp::GET_BUFFER_RESINFO)
      fetchTexture(texture);
    else
      fetchBuffer(DecodeVtx(word, generation));
  }
}

// Selects choose among the words read, 0 and 1.
void Wave::writeFetched(const FetchRegister& dst, int lane, const uint32_t (&words)[4]) {
  constexpr uint32_t kOneBits = 0x3f800000;
  // Only the clause's own mask is tested here; callers have to leave out inactive lanes
  // themselves.
  if (!(fetching_ >> lane & 1)) return;
  const int gpr = registerOf(dst.gpr, dst.relative, lane);
  for (int channel = 0; channel < 4; ++channel) {
    const Select select = dst.selects[channel];
    // A masked channel keeps what the register held, unlike Zero, which clears it.
    if (select == Select::Masked) continue;
    if (select > Select::One) throw Trouble{"a destination select has no meaning"};
    // One gives the bits of 1.0f, also when the other channels are integers.
    at(gpr, channel)[lane] = select == Select::Zero  ? 0
                             : select == Select::One ? kOneBits
                                                     : words[static_cast<int>(select)];
  }
}

void Wave::fetchBuffer(const VtxInst& inst) {
  if (inst.op != VtxOp::FETCH && inst.op != VtxOp::GET_BUFFER_RESINFO)
    throw Trouble{"no semantics for this fetch"};
  uint32_t number = inst.buffer;
  // Mode 0 means no index; 1 and 2 choose the first and the second index register.
  if (inst.bufferIndexMode) number += cfIndex_[inst.bufferIndexMode - 1];
  const auto found = machine_.fetchBuffers.find(number);
  if (found == machine_.fetchBuffers.end()) throw Trouble{Format("there is no buffer fc%u", number)};
  const Machine::Buffer& buffer = found->second;
  for (int lane = 0; lane < kLanes; ++lane) {
    if (!(active >> lane & 1)) continue;
    if (inst.op == VtxOp::GET_BUFFER_RESINFO) {
      // The answer is in elements, not strides: 4096 bytes with elements of 16 give 256. Only the
      // first word carries it.
      writeFetched(inst.dst, lane, {static_cast<uint32_t>(buffer.size / buffer.element), 0, 0, 0});
      continue;
    }
    const int source = registerOf(inst.src.gpr, inst.src.relative, lane);
    const uint32_t index = at(source, static_cast<int>(inst.src.selects[0]))[lane];
    // Computed in 64 bits, so a huge index ends up out of range instead of wrapping round to a
    // valid place. Index 3 with a stride of 16 and an offset of 4 is byte 52.
    const uint64_t first = uint64_t{index} * buffer.stride + inst.offset;
    uint32_t words[4] = {};
    if (buffer.texel) {
      // A typed buffer has to hold the whole texel, or the fetch is Trouble; the words of untyped
      // ones are judged one by one.
      if (!kcl::fits(first, buffer.stride, buffer.size)) throw Trouble{"there is no such texel"};
      checkLoad(buffer.bytes + first);
      const wave::Components texel = buffer.texel->load(buffer.bytes + first);
      writeFetched(inst.dst, lane, {texel[0], texel[1], texel[2], texel[3]});
      continue;
    }
    for (int i = 0; i < 4; ++i) {
      // With 20 bytes and a start at 12, the words at 12 and 16 are read, and the other two stay
      // 0.
      if (!kcl::fits(first + 4 * i, 4, buffer.size)) continue;  // reads as 0
      const uint8_t* address = buffer.bytes + first + 4 * i;
      bool isWanted = false;
      // Words that no select asks for never reach a register, so it doesn't matter if their stores
      // are still under way.
      for (const Select select : inst.dst.selects) isWanted |= select == static_cast<Select>(i);
      if (isWanted) checkLoad(address);
      if (isWanted && machine_.cachedWords.count(address))
        throw Trouble{"a fetch doesn't see what the exports' cache holds"};
      words[i] = kcl::loadAs<uint32_t>(address);
    }
    writeFetched(inst.dst, lane, words);
  }
}

// ---- scratch memory: registers of four words, for each lane its own ----

// Another memory of this kind belongs to the chip's lanes, not to a wave.
std::vector<std::array<Lanes, 4>>& Wave::elementsOf(bool isKept, uint32_t count) {
  if (!isKept) return scratch_;
  // It grows on demand and never shrinks. It is part of the machine and Machine::run doesn't clear
  // it, so later waves find what earlier ones have left.
  if (machine_.kept.size() < count) machine_.kept.resize(count);
  return machine_.kept;
}

void Wave::readScratch(const MemRead& inst) {
  if (inst.op == MemOp::RD_SCATTER) return readWords(inst);
  if (inst.op != MemOp::RD_SCRATCH && inst.op != MemOp::RD_REDUC)
    throw Trouble{"no semantics for this read of memory"};
  const auto& elements = elementsOf(inst.op == MemOp::RD_REDUC, inst.arraySize);
  for (int lane = 0; lane < kLanes; ++lane) {
    // Both masks are needed before the index is read, because the register of a lane that is off
    // may hold anything, and the range check would stop the program for it.
    if (!((active & fetching_) >> lane & 1)) continue;
    uint64_t index = inst.arrayBase;
    if (inst.indexed)
      index +=
          at(registerOf(inst.src.gpr, inst.src.relative, lane), static_cast<int>(inst.src.selects[0]))[lane];
    if (index >= elements.size()) throw Trouble{"the address is beyond the scratch memory"};
    uint32_t words[4];
    for (int i = 0; i < 4; ++i) {
      const uint32_t& word = elements[index][i][lane];
      // The word's address in the simulator serves as its identity, the same one under which
      // writeScratch notes the store.
      checkLoad(reinterpret_cast<const uint8_t*>(&word));
      words[i] = word;
    }
    writeFetched(inst.dst, lane, words);
  }
}

// Dovr reads memory by exports, which are done when the next one begins.
bool Wave::reads(const CfExport& inst) const {
  return machine_.chip.generation == sc::SCGEN_DOVR && inst.type >= 2;
}

uint32_t Wave::numberOf(const CfExport& inst) {
  if (machine_.chip.generation == sc::SCGEN_DOVR) return 0;
  // Stores without an acknowledgement get the highest number, which no wait reaches, so the wave
  // can't read them back. On Dovr the number is 0, which counts as arrived from the start.
  return inst.mark || inst.type >= 2 ? ++requested_ : ~0u;
}

void Wave::writeScratch(const CfExport& inst) {
  auto& elements = elementsOf(inst.op == ExportOp::MEM_REDUCTION, inst.arraySize);
  // One number covers the whole instruction, with all its lanes and bursts.
  const uint32_t id = numberOf(inst);
  for (uint32_t burst = 0; burst <= inst.burstCount; ++burst) {
    for (int lane = 0; lane < kLanes; ++lane) {
      if (!(active >> lane & 1)) continue;
      // Element and register advance together: with arrayBase 4, gpr 2 and a burstCount of 1, r2
      // belongs to element 4 and r3 to element 5. Odd types add an index of the lane's own.
      uint64_t index = inst.arrayBase + burst;
      if (inst.type % 2) index += at(registerOf(inst.indexGpr, Relative::None, lane), 0)[lane];
      if (index >= elements.size()) throw Trouble{"the address is beyond the scratch memory"};
      const int gpr = registerOf(static_cast<int>(inst.gpr + burst), Relative::None, lane);
      for (int i = 0; i < 4; ++i) {
        if (!(inst.compMask >> i & 1)) continue;
        uint32_t& word = elements[index][i][lane];
        // The same instruction can run the other way, from memory to the register; nothing is
        // stored then, so nothing is noted.
        if (reads(inst)) {
          at(gpr, i)[lane] = word;
          continue;
        }
        word = at(gpr, i)[lane];
        noteStore(reinterpret_cast<const uint8_t*>(&word), id);
      }
    }
  }
}

// ---- the memory that chips without UAVs have for all of them: words ----

uint8_t* Wave::wordAt(uint64_t index) const {
  if (machine_.uavs.empty()) throw Trouble{"there is no memory"};
  const Machine::Buffer& memory = machine_.uavs.begin()->second;
  // Beyond the end there is no address: callers read 0 there and drop what they would write.
  return kcl::fits(index * 4, 4, memory.size) ? memory.bytes + index * 4 : nullptr;
}

void Wave::readWords(const MemRead& inst) {
  // Only the plain form is known, in which the register alone gives the address, counted in words.
  if (!inst.indexed || inst.arrayBase != 0) throw Trouble{"no semantics for this read of memory"};
  for (int lane = 0; lane < kLanes; ++lane) {
    if (!((active & fetching_) >> lane & 1)) continue;
    const uint64_t first =
        at(registerOf(inst.src.gpr, inst.src.relative, lane), static_cast<int>(inst.src.selects[0]))[lane];
    uint32_t words[4] = {};
    for (int i = 0; i < 4; ++i) {
      const uint8_t* address = wordAt(first + static_cast<uint64_t>(i));
      if (!address) continue;
      const Select channel = static_cast<Select>(i);
      // As in fetchBuffer, only the channels that are selected need their stores to have arrived.
      if (std::find(inst.dst.selects, inst.dst.selects + 4, channel) != inst.dst.selects + 4)
        checkLoad(address);
      words[i] = kcl::loadAs<uint32_t>(address);
    }
    writeFetched(inst.dst, lane, words);
  }
}

void Wave::exportWords(const CfExport& inst) {
  if (inst.type % 2 == 0 || inst.arrayBase != 0) throw Trouble{"no semantics for this access to memory"};
  const uint32_t id = numberOf(inst);
  for (int lane = 0; lane < kLanes; ++lane) {
    // Exports ask writingLanes, not the mask of fetches, which belongs to the last fetch clause.
    if (!(writingLanes(inst) >> lane & 1)) continue;
    const uint64_t first = at(registerOf(inst.indexGpr, Relative::None, lane), 0)[lane];
    const int gpr = registerOf(inst.gpr, Relative::None, lane);
    for (int i = 0; i < 4; ++i) {
      if (!(inst.compMask >> i & 1)) continue;
      uint8_t* address = wordAt(first + static_cast<uint64_t>(i));
      if (reads(inst)) {
        // A read past the end still writes its register, with 0, so no old value survives in it.
        at(gpr, i)[lane] = address ? kcl::loadAs<uint32_t>(address) : 0;
      } else if (address) {
        kcl::storeAs(address, at(gpr, i)[lane]);
        noteStore(address, id);
      }
    }
  }
}

// ---- UAVs ----

void Wave::runExport(const CfExport& inst) {
  // Exports to UAVs are told apart first; the remaining tests look at the opcode alone.
  if (inst.IsRat()) return writeUav(inst);
  if (inst.op == ExportOp::MEM_SCRATCH || inst.op == ExportOp::MEM_REDUCTION) return writeScratch(inst);
  if (inst.op == ExportOp::MEM_EXPORT) return exportWords(inst);
  if (inst.IsPlain()) return exportItems(inst);
  constexpr ExportOp kRings[] = {ExportOp::MEM_RING, ExportOp::MEM_RING1, ExportOp::MEM_RING2,
                                 ExportOp::MEM_RING3};
  for (int stream = 0; stream < Machine::kStreams; ++stream)
    if (inst.op == kRings[stream]) return leaveItems(inst, &machine_.left[stream]);
  // Later chips have four buffers for each stream.
  const bool hasStreams = machine_.chip.generation >= sc::SCGEN_MARB;
  // The distance from the first opcode gives the buffer. On later chips 16 opcodes follow each
  // other, four for each stream: the one at distance 6 is buffer 2 of stream 1 and goes to
  // streamed[2]. Before, there are four, one for each stream.
  const int buffer = static_cast<int>(inst.op) -
                     static_cast<int>(hasStreams ? ExportOp::MEM_STREAM0_BUF0 : ExportOp::MEM_STREAM0);
  if (buffer >= 0 && buffer < (hasStreams ? 16 : 4))
    return leaveItems(inst, &machine_.streamed[static_cast<uint32_t>(buffer % 4)]);
  throw Trouble{std::string("no semantics for ") + (NameOf(inst.op) ? NameOf(inst.op) : "an unknown export")};
}

namespace {

// What an atomic operation makes of the word in memory.
uint32_t combine(RatOp op, uint32_t old, uint32_t data, uint32_t compared) {
  // Only the signed minimum and maximum need these: 0xffffffff is -1 for MIN_INT and the largest
  // value for MIN_UINT.
  const auto a = static_cast<int32_t>(old), b = static_cast<int32_t>(data);
  constexpr int kReturning = static_cast<int>(RatOp::ADD_RTN) - static_cast<int>(RatOp::ADD);
  // An operation that returns the old value computes the same as its plain form, so it is moved
  // down to that one. This relies on the distance in the enum being the same for all of them.
  // XCHG_RTN is left out and has a case of its own.
  if (op >= RatOp::NOP_RTN && op != RatOp::XCHG_RTN)
    op = static_cast<RatOp>(static_cast<int>(op) - kReturning);
  switch (op) {
    case RatOp::NOP:
      return old;
    case RatOp::XCHG_RTN:
      return data;
    case RatOp::CMPXCHG_INT:
      return old == compared ? data : old;
    case RatOp::ADD:
      return old + data;
    case RatOp::SUB:
      return old - data;
    case RatOp::RSUB:
      return data - old;
    case RatOp::MIN_INT:
      return static_cast<uint32_t>(std::min(a, b));
    case RatOp::MIN_UINT:
      return std::min(old, data);
    case RatOp::MAX_INT:
      return static_cast<uint32_t>(std::max(a, b));
    case RatOp::MAX_UINT:
      return std::max(old, data);
    case RatOp::AND:
      return old & data;
    case RatOp::OR:
      return old | data;
    case RatOp::XOR:
      return old ^ data;
    case RatOp::INC_UINT:
      // Counts from 0 to data and starts again: with data 3, memory goes 0, 1, 2, 3, 0.
      return old >= data ? 0 : old + 1;
    case RatOp::DEC_UINT:
      // The way back: with data 3, memory goes 3, 2, 1, 0, 3. A value above data also becomes
      // data.
      return old == 0 || old > data ? data : old - 1;
    default:
      throw Trouble{std::string("no semantics for ") +
                    (NameOf(op) ? NameOf(op) : "an unknown operation on a UAV")};
  }
}

}  // namespace

void Wave::writeUav(const CfExport& inst) {
  const uint32_t number = inst.ratId + (inst.ratIndexMode ? cfIndex_[inst.ratIndexMode - 1] : 0);
  if (machine_.uavTextures.count(number)) return writeImage(inst, number);
  const auto found = machine_.uavs.find(number);
  if (found == machine_.uavs.end()) throw Trouble{Format("there is no UAV %d", inst.ratId)};
  const Machine::Buffer& uav = found->second;
  const bool isStore = inst.ratOp == RatOp::STORE_TYPED || inst.ratOp == RatOp::STORE_RAW ||
                       inst.ratOp == RatOp::STORE_DWORD_GM;
  const Machine::Buffer* returned = nullptr;
  // Every operation from NOP_RTN on hands back the old value, so it needs a place for that before
  // any lane begins.
  if (inst.ratOp >= RatOp::NOP_RTN) {
    const auto buffer = machine_.returnBuffers.find(found->first);
    if (buffer == machine_.returnBuffers.end())
      throw Trouble{Format("UAV %u has no return buffer", found->first)};
    returned = &buffer->second;
  }
  // Only stores that don't go through the cache can write up to four words for a lane. Everything
  // else takes the first channel.
  const int words = isStore && inst.op != ExportOp::MEM_RAT ? 4 : 1;
  // Quen has the value to compare with in z, the other chips in w.
  const int compareChannel = machine_.chip.generation == sc::SCGEN_QUEN ? 2 : 3;
  // The number is taken once, before the lanes, so a single acknowledgement stands for all they
  // write.
  const uint32_t id = inst.mark || inst.type >= 2 ? ++requested_ : ~0u;
  for (int lane = 0; lane < kLanes; ++lane) {
    if (!(writingLanes(inst) >> lane & 1)) continue;
    const uint64_t first = at(registerOf(inst.indexGpr, Relative::None, lane), 0)[lane];
    const int gpr = registerOf(inst.gpr, Relative::None, lane);
    for (int i = 0; i < words; ++i) {
      if (!(inst.compMask >> i & 1)) continue;
      // The lane's y channel says which element of the return buffer is its own.
      uint8_t* place = returned ? returnPlace(*returned, at(gpr, 1)[lane]) : nullptr;
      // The array size spaces a lane's words: 4 puts them next to each other, 8 leaves a gap of
      // one between them.
      const uint64_t index = first + i * uint64_t{inst.arraySize} / 4;
      if (!kcl::fits(index * uav.stride, uav.stride, uav.size)) {  // goes nowhere
        // The program still gets an answer for an access out of range: the old value counts as 0.
        if (place) std::memset(place, 0, uav.stride);
        continue;
      }
      uint8_t* address = uav.bytes + index * uav.stride;
      if (place) {
        // The old value has to be saved before the store below replaces it.
        std::memcpy(place, address, uav.stride);
        noteStore(place, id);
      }
      // This one only reads, so the word is neither noted as changed nor put in the cache.
      if (inst.ratOp == RatOp::NOP_RTN) continue;
      const uint32_t data = at(gpr, i)[lane];
      noteChange(address, inst.op == ExportOp::MEM_RAT, id);
      if (uav.texel)
        uav.texel->store(address, {data, 0, 0, 0});
      else
        kcl::storeAs(address, isStore ? data
                                      : combine(inst.ratOp, kcl::loadAs<uint32_t>(address), data,
                                                at(gpr, compareChannel)[lane]));
    }
  }
}

uint8_t* Wave::returnPlace(const Machine::Buffer& buffer, uint32_t number) const {
  const uint64_t place = uint64_t{number} * buffer.stride;
  // Unlike an access outside the UAV, which is dropped, a return place out of range stops the
  // program. Number 5 with a stride of 4 needs 24 bytes.
  if (!kcl::fits(place, buffer.stride, buffer.size)) throw Trouble{"the return buffer is too small"};
  return buffer.bytes + place;
}

void Wave::noteChange(const uint8_t* address, bool isCached, uint32_t id) {
  noteStore(address, id);
  // Both sets are kept by words, so stores of single bytes or shorts count for the whole word
  // around them.
  const uint8_t* word = wordOf(address);
  // Exports through the cache may follow each other on a word. Once it is held there, a store by
  // another way is Trouble until the next run.
  if (isCached)
    machine_.cachedWords.insert(word);
  else if (machine_.cachedWords.count(word))
    throw Trouble{"a store passes by the exports' cache, which holds the word"};
}

// A texel at the coordinates x, y and z.
void Wave::writeImage(const CfExport& inst, uint32_t number) {
  const BoundTexels texels(machine_.uavTextures.at(number));
  const int compareChannel = machine_.chip.generation == sc::SCGEN_QUEN ? 2 : 3;
  const auto returned = machine_.returnBuffers.find(number);
  const bool returns = inst.ratOp >= RatOp::NOP_RTN;
  if (returns && returned == machine_.returnBuffers.end())
    throw Trouble{Format("UAV %u has no return buffer", number)};
  // The atomic operations below load and store a whole uint32_t, which in a smaller texel would
  // spill into its neighbours. Typed stores and plain reads go by the format's own size.
  if (inst.ratOp != RatOp::STORE_TYPED && inst.ratOp != RatOp::NOP_RTN && texels.format.bytes() != 4)
    throw Trouble{"atomic operations are for texels of one word"};
  const uint32_t id = inst.mark || inst.type >= 2 ? ++requested_ : ~0u;
  for (int lane = 0; lane < kLanes; ++lane) {
    if (!(writingLanes(inst) >> lane & 1)) continue;
    const int address = registerOf(inst.indexGpr, Relative::None, lane);
    const int data = registerOf(inst.gpr, Relative::None, lane);
    // The place comes from the descriptor's layout, not from a stride, so neighbours in x needn't
    // be neighbours in memory.
    const wave::TexelPlace place =
        wave::placeOf(texels.placed({at(address, 0)[lane], at(address, 1)[lane], at(address, 2)[lane], 0}));
    uint8_t* texel = texels.at(place);
    if (inst.ratOp == RatOp::STORE_TYPED) {
      texels.format.store(texel,
                          {at(data, 0)[lane], at(data, 1)[lane], at(data, 2)[lane], at(data, 3)[lane]});
    } else {
      if (returns) {
        uint8_t* to = returnPlace(returned->second, at(data, 1)[lane]);
        // As with buffers, the old texel is copied out before combine changes it.
        std::memcpy(to, texel, texels.format.bytes());
        noteStore(to, id);
      }
      if (inst.ratOp == RatOp::NOP_RTN) continue;
      kcl::storeAs(texel, combine(inst.ratOp, kcl::loadAs<uint32_t>(texel), at(data, 0)[lane],
                                  at(data, compareChannel)[lane]));
    }
    noteStore(texel, id);
  }
}

// ---- what has arrived ----

void Wave::waitForAcks(uint32_t outstanding) {
  // At most this many requests may still be open: after 5 requests, a wait for 2 lets numbers 1 to
  // 3 arrive. The test keeps the difference from wrapping below zero, and the maximum keeps a
  // later, weaker wait from taking anything back.
  if (requested_ > outstanding) arrived_ = std::max(arrived_, requested_ - outstanding);
}

void Wave::checkLoad(const uint8_t* address) const {
  const auto store = stores_.find(wordOf(address));
  // Words this wave hasn't stored to pass. For the others the number noted last decides: with 3
  // arrived, a store numbered 3 may be read and one numbered 4 may not.
  if (store != stores_.end() && store->second > arrived_)
    throw Trouble{"memory is read whose store may not have arrived"};
}

}  // namespace vliw
