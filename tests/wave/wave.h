#pragma once
#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

// Runs device code on the host, for tests: a whole grid, work-group after work-group, with everything that a
// compute kernel can see of the hardware.
//
//   wave::Machine machine;
//   uint64_t address = machine.addBuffer(numbers.data(), numbers.size() * 4, "numbers");
//   wave::Arguments arguments;
//   arguments.add(address);
//   machine.run(kernel, {{1024, 1, 1}, {64, 1, 1}}, arguments.bytes);
//
// A program that goes wrong ends with a Fault. What hardware would quietly get wrong is a fault, too: a
// register that is used before its load has arrived, an address outside every buffer, a misaligned atomic.
namespace wave {

enum class Chip : uint8_t { Vessa, Sabrel, Brimmel };

const char* nameOf(Chip);
// By its name, whatever its letters' case.
std::optional<Chip> findChip(std::string_view name);

// How long addresses are: 32 or 64 bits.
enum class Model : uint8_t { Small, Large };

// Names the instruction, its place in the code and what is wrong.
struct Fault : std::runtime_error {
  using std::runtime_error::runtime_error;
};

struct Kernel {
  Chip chip = Chip::Vessa;
  Model model = Model::Large;
  std::vector<uint32_t> code;

  uint32_t groupBytes = 0;    // of group memory for a work-group
  uint32_t privateBytes = 0;  // of private memory for a work-item
  unsigned vectorRegisters = 256;
  unsigned scalarRegisters = 102;

  // What registers hold before the first instruction. Scalar registers are filled in this order from s0 on,
  // without gaps.
  bool privateSegmentBuffer = false;  // four registers
  bool dispatchPointer = false;       // two registers, as the next four
  bool queuePointer = false;
  bool kernargPointer = true;
  bool flatScratchInit = false;
  bool dispatchId = false;
  std::array<bool, 3> groupCount = {};               // work-groups of the grid in x, y, z
  std::array<bool, 3> groupId = {true, true, true};  // the work-group's place in the grid
  bool groupInfo = false;                            // waves of the work-group
  bool privateOffset = false;                        // of the wave within the private segment buffer
  unsigned itemIdDimensions = 3;                     // v0: x, v1: y, v2: z within the work-group

  bool endsBuffers = false;  // loads outside a buffer give 0, and stores there vanish; else they are faults

  uint8_t floatMode = 0xC0;  // rounding and denormals, as the MODE register has them in bits 0 to 7
  bool dx10Clamp = true;
  bool ieeeMode = false;
};

// The kernel of a code object: the header of 256 bytes that tells all this, and the code behind it.
// Throws a Fault when the object is damaged.
Kernel readKernel(Chip, const void* object, size_t size);

// The kernel's arguments, each at a multiple of its size.
struct Arguments {
  std::vector<uint8_t> bytes;

  template <class T>
  void add(T value) {
    static_assert(std::is_arithmetic_v<T>);
    const auto* from = reinterpret_cast<const uint8_t*>(&value);
    bytes.resize((bytes.size() + sizeof value - 1) / sizeof value * sizeof value);
    bytes.insert(bytes.end(), from, from + sizeof value);
  }
};

struct Grid {
  std::array<uint32_t, 3> items = {64, 1, 1};
  std::array<uint32_t, 3> group = {64, 1, 1};
  uint32_t dimensions = 0;  // 0: as many as its sizes need
};

// What one work-item asks of the system, as `printf` does.
struct Syscall {
  std::vector<uint8_t> record;  // the private bytes from its first operand up to its second
  std::function<std::string(uint64_t address)> readString;  // of global memory, up to a zero
};

struct Wave;
class Memory;

class Machine {
 public:
  // Kernels of the small model need a machine of that model, whose memory lies below four gigabytes.
  // That of the large one lies above, unless the first buffer's address is given.
  explicit Machine(Model = Model::Large, uint64_t firstAddress = 0);
  ~Machine();

  // Shows the caller's bytes to the device, at an address aligned to 256. They must outlive every run.
  uint64_t addBuffer(void* bytes, size_t size, std::string name);

  void run(const Kernel&, const Grid&, const std::vector<uint8_t>& arguments = {});

  // Instructions that one wave may execute before it counts as hanging.
  uint64_t maxSteps = 100'000'000;

  // See a wave's registers (wave_state.h) before its first instruction and after its last.
  std::function<void(Wave&)> onStart;
  std::function<void(Wave&)> onEnd;

  // Serves `syscall`, lane after lane, and its result is 0. Without it the instruction is a fault.
  std::function<void(const Syscall&)> onSyscall;

 private:
  std::unique_ptr<Memory> memory_;
};

}  // namespace wave
