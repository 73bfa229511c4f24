// A grid's run: what waves start with, and how they take turns.
#include <immintrin.h>

#include <algorithm>
#include <cstring>

#include "wave_state.h"

namespace wave {

namespace {

using Triple = std::array<uint32_t, 3>;

constexpr uint32_t maxItems = 2048;  // of a work-group

uint32_t product(const Triple& t) { return t[0] * t[1] * t[2]; }

// The host's arithmetic goes back to what it was, whatever way a wave ends.
struct KeepHostFloats {
  // Read when a slice begins and written back by the destructor, so a Trouble thrown in the middle
  // of an instruction restores it as well.
  unsigned control = _mm_getcsr();
  ~KeepHostFloats() { _mm_setcsr(control); }
};

// Instructions are taken apart when they are first reached, so that data between them does no harm.
class Program {
 public:
  explicit Program(const Kernel& kernel) : kernel_(kernel), instructions_(kernel.code.size()) {}

  // An empty step marks a word that hasn't been decoded. The vector keeps its size, so references
  // handed out earlier stay valid, and later waves find the instruction ready. Trouble from here
  // gets its position from runOne.
  const Instruction& at(uint32_t word) {
    if (word >= instructions_.size()) throw Trouble("the program runs past its end");
    Instruction& instruction = instructions_[word];
    if (!instruction.step) instruction = decode(kernel_.chip, kernel_.code, word);
    return instruction;
  }

 private:
  const Kernel& kernel_;
  std::vector<Instruction> instructions_;
};

bool isVector(const Instruction& i) { return i.raw.encoding->id >= hx5_enc::VOP1; }
bool isVectorArithmetic(const Instruction& i) {
  return i.raw.encoding->id >= hx5_enc::VOP1 && i.raw.encoding->id <= hx5_enc::VOP3;
}

// Modes that few programs use: vector instructions are skipped, or M0 is added to their registers' numbers.
constexpr uint32_t indexes = 1u << 27, skips = 1u << 28;
// Skipping is looked at first and needs no more than a return, as runSlice has already moved the
// pc on.
void stepWithMode(Wave& w, const Instruction& i) {
  if (w.mode & skips && isVector(i)) return;
  if (!(w.mode & indexes) || !isVectorArithmetic(i)) return i.step(w, i);

  // The decoded instruction is kept in Program and shared by the waves, so the numbers are changed
  // in a copy.
  Instruction indexed = i;
  uint32_t m0 = w.readScalar(M0);
  auto add = [&](uint16_t& code, unsigned bit) {
    // Codes below VECTOR, such as scalar registers, stay. With M0 = 0x1003 only bit 12 is set, so
    // source 0 goes from v2 to v5 while the other sources and the destination remain.
    if (code >= VECTOR && m0 >> bit & 1) code = static_cast<uint16_t>(code + (m0 & 0xFF));
  };
  for (unsigned n = 0; n < 3; ++n) add(indexed.source[n], 12 + n);
  add(indexed.destination, 15);
  i.step(w, indexed);
}

// Runs on until the wave ends, waits at a barrier or has had its share.
void runSlice(Wave& w, Program& program, uint64_t maxSteps) {
  // A wave that loops until another one writes to memory would never end without this limit; after
  // its share it stays Running and has its next turn in the following round.
  constexpr uint64_t share = 10000;
  KeepHostFloats keep;
  w.forgetFloats();
  for (uint64_t n = 0; n < share && w.state == Wave::Running; ++n) {
    // Set before the instruction is looked up, so that a failed decode is reported at its own word
    // too.
    w.lastPc = w.pc;
    const Instruction& i = program.at(w.pc);
    // Counts over the wave's whole life, not per slice. With maxSteps = 100 the hundredth
    // instruction still runs, and the next one throws before it has any effect.
    if (++w.steps > maxSteps)
      throw Trouble("is more than the " + std::to_string(maxSteps) + "th instruction");
    w.use(i.floats);
    // Moved on before the step, so that a step which sets the pc itself, as a branch must, has the
    // last word.
    w.pc = i.next;
    w.hazards.pass(1);
    if (w.mode & (indexes | skips))
      stepWithMode(w, i);
    else
      i.step(w, i);
  }
}

// One run's memory beside the caller's buffers, and all that waves are started with.
class Run {
 public:
  // Order matters: the number of the caller's buffers is noted before fillPackets adds more,
  // checkLimits comes before the divisions by group sizes, and private_ gets its final size before
  // its address is handed out.
  Run(Memory& memory, const Kernel& kernel, const Grid& grid, const std::vector<uint8_t>& arguments,
      const Machine& machine)
      : memory_(memory),
        kernel_(kernel),
        grid_(grid),
        machine_(machine),
        program_(kernel),
        arguments_(arguments),
        code_(kernel.code),
        buffers_(memory.count()) {
    checkLimits();
    // Rounds up without a sum that could wrap: 100 items in groups of 64 give 99 / 64 + 1 = 2.
    for (unsigned d = 0; d < 3; ++d) groups_[d] = (grid.items[d] - 1) / grid.group[d] + 1;
    maxWaves_ = (product(grid.group) + laneCount - 1) / laneCount;
    // Whole words for each lane: 5 private bytes become 8, which makes 512 for a wave of 64 lanes.
    privateWaveBytes_ = (kernel.privateBytes + 3) / 4 * 4 * laneCount;
    private_.resize(size_t{privateWaveBytes_} * maxWaves_);
    fillPackets();
  }
  ~Run() { memory_.shrink(buffers_); }

  void all() {
    Triple id;
    for (id[2] = 0; id[2] < groups_[2]; ++id[2])
      for (id[1] = 0; id[1] < groups_[1]; ++id[1])
        for (id[0] = 0; id[0] < groups_[0]; ++id[0]) group(id);
  }

 private:
  void checkLimits() const {
    constexpr uint32_t maxPrivateBytes = 1 << 20;
    uint32_t maxGroupBytes = kernel_.chip == Chip::Vessa ? 32768 : 65536;
    uint64_t items = 1;
    for (unsigned d = 0; d < 3; ++d) {
      if (!grid_.items[d] || !grid_.group[d]) throw Fault("The grid and its work-groups need a work-item.");
      items *= grid_.group[d];
      if (items > maxItems)
        throw Fault("A work-group has more than " + std::to_string(maxItems) + " work-items.");
    }
    if (kernel_.model != memory_.model)
      throw Fault("The kernel's addresses aren't as long as the machine's.");
    if (kernel_.groupBytes > maxGroupBytes)
      throw Fault("The kernel wants more group memory than the chip has.");
    if (kernel_.privateBytes > maxPrivateBytes)
      throw Fault("The kernel wants more than a megabyte of private memory for each work-item.");
  }

  // The memory keeps a pointer to the vector's storage, so the vector mustn't grow while the
  // region exists. Without `writable`, a program that writes there gets a Trouble.
  template <class T>
  uint64_t show(std::vector<T>& bytes, const char* name, bool writable = false) {
    return memory_.add(bytes.data(), bytes.size() * sizeof(T), name, writable);
  }

  void fillPackets() {
    codeAddress_ = show(code_, "the code");
    kernargAddress_ = show(arguments_, "the kernel's arguments");
    privateAddress_ = show(private_, "private memory", true);

    uint32_t dimensions = 1;
    for (uint32_t d = 1; d < 3; ++d)
      if (grid_.items[d] > 1 || grid_.group[d] > 1) dimensions = d + 1;
    storeAs(&packet_[0], std::max(dimensions, grid_.dimensions) << 15);
    for (unsigned d = 0; d < 3; ++d) {
      storeAs(&packet_[4 + 2 * d], static_cast<uint16_t>(grid_.group[d]));
      storeAs(&packet_[12 + 4 * d], grid_.items[d]);
    }
    storeAs(&packet_[24], kernel_.privateBytes);
    storeAs(&packet_[28], kernel_.groupBytes);
    storeAs(&packet_[32], codeAddress_);
    storeAs(&packet_[40], kernargAddress_);
    packetAddress_ = show(packet_, "the dispatch packet");

    storeAs(&queue_[104], groupAperture);
    storeAs(&queue_[108], privateAperture);
    storeAs(&queue_[116], maxItems / laneCount - 1);  // the highest id of a wave
    queueAddress_ = show(queue_, "the queue's record");
  }

  // Partial at the end of a grid that isn't a multiple of it.
  Triple sizeOf(const Triple& id) const {
    Triple size;
    for (unsigned d = 0; d < 3; ++d)
      size[d] = std::min(grid_.group[d], grid_.items[d] - id[d] * grid_.group[d]);
    return size;
  }

  void group(const Triple& id) {
    Group group{memory_, kernel_, {}, global_, privateAddress_,   privateWaveBytes_, codeAddress_,
                time_,   {},      {}, {},      machine_.onSyscall};
    constexpr uint8_t garbage = 0xDB;
    group.shared.assign(kernel_.groupBytes, garbage);
    group.writers.resize(kernel_.groupBytes);
    std::fill(private_.begin(), private_.end(), garbage);

    Triple size = sizeOf(id);
    unsigned count = (product(size) + laneCount - 1) / laneCount;
    std::vector<std::unique_ptr<Wave>>& waves = group.waves;
    for (unsigned n = 0; n < count; ++n) {
      waves.push_back(std::make_unique<Wave>(group, n));
      start(*waves.back(), id, size, count);
      if (machine_.onStart) machine_.onStart(*waves.back());
    }
    while (runWaves(waves, id)) {
    }
    for (const auto& wave : waves) time_ += wave->steps;
    if (machine_.onEnd)
      for (const auto& wave : waves) machine_.onEnd(*wave);
  }

  // Lets every wave run for a while; false when all have ended.
  bool runWaves(std::vector<std::unique_ptr<Wave>>& waves, const Triple& id) {
    bool runs = false, waits = false;
    for (auto& wave : waves) {
      if (wave->state == Wave::Running) runOne(*wave, id);
      runs |= wave->state == Wave::Running;
      waits |= wave->state == Wave::AtBarrier;
    }
    // A barrier opens only when no wave is running any more; waves that have ended don't hold it
    // up. While wave 1 runs, wave 0 stays AtBarrier and is passed over.
    if (runs || !waits) return runs;
    for (auto& wave : waves)
      if (wave->state == Wave::AtBarrier) wave->state = Wave::Running;
    return true;
  }

  void runOne(Wave& wave, const Triple& id) {
    try {
      runSlice(wave, program_, machine_.maxSteps);
    } catch (const Trouble& trouble) {
      uint32_t at = wave.lastPc;
      // The pc may lie past the end, and then there's no name to show. Otherwise the first word is
      // enough for the name, so the second is given as 0.
      hx5_inst inst = at < code_.size() ? isaOf(kernel_.chip).decode(code_[at], 0) : hx5_inst{};
      std::string name = inst.opcode ? std::string(" ") + inst.opcode->name : "";
      throw Fault(hex(uint64_t{at} * 4) + name + ": " + trouble.what() + " (work-group " +
                  std::to_string(id[0]) + "," + std::to_string(id[1]) + "," + std::to_string(id[2]) +
                  ", wave " + std::to_string(wave.index) + ")");
    }
  }

  // Registers are handed out without gaps, in the order of the calls below, so this order is the
  // kernel's register layout. If only kernargPointer and groupId[0] are wanted, the address goes
  // to s0 and s1 and the id to s2.
  void start(Wave& w, const Triple& id, const Triple& size, unsigned waves) {
    unsigned next = 0;
    auto put = [&](bool wanted, uint32_t value) {
      if (wanted) w.scalar[next++] = value;
    };
    auto putPair = [&](bool wanted, uint64_t value) {
      put(wanted, static_cast<uint32_t>(value));
      put(wanted, static_cast<uint32_t>(value >> 32));
    };
    for (uint32_t word : privateResource()) put(kernel_.privateSegmentBuffer, word);
    putPair(kernel_.dispatchPointer, packetAddress_);
    putPair(kernel_.queuePointer, queueAddress_);
    putPair(kernel_.kernargPointer, kernargAddress_);
    putPair(kernel_.flatScratchInit, uint64_t{kernel_.privateBytes} << 32);
    putPair(kernel_.dispatchId, 1);
    for (unsigned d = 0; d < 3; ++d) put(kernel_.groupCount[d], groups_[d]);
    for (unsigned d = 0; d < 3; ++d) put(kernel_.groupId[d], id[d]);
    put(kernel_.groupInfo, waves);
    put(kernel_.privateOffset, w.index * privateWaveBytes_);

    uint64_t lanes = 0;
    for (unsigned l = 0; l < laneCount; ++l) {
      uint32_t flat = w.index * laneCount + l;
      // Only the last wave can be partly filled; lanes without an item stay out of EXEC. 36 items
      // set its low 36 bits.
      if (flat >= product(size)) break;
      lanes |= uint64_t{1} << l;
      // The first dimension runs fastest. In a group of 4 x 2 x 2, item 13 is 13 % 4 = 1, 13 / 4 %
      // 2 = 1, 13 / 4 / 2 = 1.
      Triple item = {flat % size[0], flat / size[0] % size[1], flat / size[0] / size[1]};
      for (unsigned d = 0; d < std::min(kernel_.itemIdDimensions, 3u); ++d) w.vector[d][l] = item[d];
    }
    w.setPair(EXEC, lanes);
    w.setMode(kernel_.floatMode | kernel_.dx10Clamp << 8 | kernel_.ieeeMode << 9);
  }

  // Elements of four bytes, those of the 64 lanes side by side.
  std::array<uint32_t, 4> privateResource() const {
    // Word n of lane l stands at byte (n * 64 + l) * 4 of the wave's part: lane 5's second word is
    // at 276.
    constexpr uint32_t swizzles = 1u << 31, asFloats = 0x27FAC;
    constexpr uint32_t elementOf4 = 1 << 19, strideOf64 = 3 << 21, addsLane = 1 << 23;
    return {static_cast<uint32_t>(privateAddress_), static_cast<uint32_t>(privateAddress_ >> 32) | swizzles,
            static_cast<uint32_t>(private_.size()), asFloats | elementOf4 | strideOf64 | addsLane};
  }

  Memory& memory_;
  const Kernel& kernel_;
  const Grid& grid_;
  const Machine& machine_;
  Program program_;
  Triple groups_;
  unsigned maxWaves_;

  std::vector<uint8_t> arguments_, private_, packet_ = std::vector<uint8_t>(64),
                                             queue_ = std::vector<uint8_t>(256);
  std::vector<uint8_t> global_ = std::vector<uint8_t>(65536);
  std::vector<uint32_t> code_;
  size_t buffers_;
  uint32_t privateWaveBytes_;
  uint64_t codeAddress_, kernargAddress_, privateAddress_, packetAddress_, queueAddress_;
  uint64_t time_ = 0;
};

}  // namespace

Machine::Machine(Model model, uint64_t firstAddress)
    : memory_(std::make_unique<Memory>(model, firstAddress)) {}
Machine::~Machine() = default;

// The bytes stay the caller's and must outlive the runs that use them; a run removes only regions
// that it added itself.
uint64_t Machine::addBuffer(void* bytes, size_t size, std::string name) {
  return memory_->add(bytes, size, std::move(name), true);
}

// The Run is a temporary, so its regions are gone when this returns, and also when a wave ends in
// a Fault.
void Machine::run(const Kernel& kernel, const Grid& grid, const std::vector<uint8_t>& arguments) {
  Run(*memory_, kernel, grid, arguments, *this).all();
}

}  // namespace wave
