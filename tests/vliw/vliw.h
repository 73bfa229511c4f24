// Runs device code of the chips before the PD family on the host, for tests: a whole grid, work-group after
// work-group, or some side by side.
//
//   vliw::Machine machine(SCCHIP_LARROW);
//   machine.bindUav(11, numbers.data(), numbers.size() * 4);
//   machine.run({code}, {{1024, 1, 1}, {64, 1, 1}});
//
// A program that goes wrong ends with a Fault. So does one that breaks the hardware's rules or leaves what
// its record tells: groups that don't fit the units and ports, registers and stack entries beyond the counts,
// reads of memory whose store may not have arrived.
#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <stdexcept>
#include <string>
#include <unordered_set>
#include <vector>

#include "sc/core/chip.h"
#include "wave/descriptors.h"
#include "wave/formats.h"

namespace vliw {

constexpr int kLanes = 64;

// Tells the place in the control flow, and what is wrong.
struct Fault : std::runtime_error {
  using std::runtime_error::runtime_error;
};

struct Program {
  std::vector<uint32_t> code;
  // As the shader's record tells.
  unsigned registers = 128;
  unsigned clauseRegisters = 0;  // counted from the last one down
  int discarded = -1;  // a register that it hasn't: results that nobody reads from a register go there
  unsigned stackEntries = 255;
  uint32_t groupBytes = 0;
  bool readsOneId = false;  // before Marb: a work-item's place is told by one number
  uint32_t scratchRegisters = 0;
  uint32_t groupsTogether = 1;  // that run side by side
};

struct Grid {
  std::array<uint32_t, 3> items = {64, 1, 1};
  std::array<uint32_t, 3> group = {64, 1, 1};
};

struct LoopConstant {
  uint32_t count;
  int32_t start;
  int32_t step;
};

class Machine {
 public:
  explicit Machine(sc::TargetChip chip) : chip(sc::FactsOf(chip)) {}

  // The memory must outlive every run. UAVs count words, constant buffers four of them.
  void bindUav(uint32_t number, void* data, size_t bytes, uint32_t elementBytes = 4);
  // Where exports to the UAV leave what they find. Images must be bound before.
  void bindReturnBuffer(uint32_t number, void* data, size_t bytes);
  // That of all UAVs, if the client wants one.
  void bindSharedReturnBuffer(void* data, size_t bytes);
  void bindConstants(uint32_t number, void* data, size_t bytes);
  void bindTexture(uint32_t number, const wave::Descriptor<12>& image, void* texels);
  void bindUavTexture(uint32_t number, const wave::Descriptor<12>& image, void* texels);
  void bindSampler(uint32_t number, const wave::Descriptor<8>& sampler);

  void run(const Program& program, const Grid& grid);

  // The same for so many vertices or pixels. Four pixels in a row make a quad. Those that are hidden run,
  // too, but nothing of them leaves the program.
  void runItems(const Program& program, uint32_t count, const std::vector<bool>& hidden = {});
  using Item = std::array<uint32_t, 4>;
  std::map<uint32_t, std::vector<Item>> inputs;  // by register
  std::map<uint32_t, std::vector<Item>>
      fetched;  // by register: what the client's own code loads for a vertex
  std::map<uint32_t, std::array<std::array<float, 4>, 3>> parameters;  // of the triangle's corners
  struct Exported {
    Item words = {};
    uint32_t written = 0;  // a bit for each
  };
  // What items leave in memory for the next stage, in words, and what a geometry program says of its
  // vertices: 'v' for each that is complete, 'c' at the end of a strip. Streams have each their own.
  static constexpr int kStreams = 4;
  std::vector<std::vector<uint32_t>> left[kStreams];
  std::vector<std::string> messages[kStreams];
  std::map<uint32_t, std::vector<std::vector<uint32_t>>> streamed;  // into buffers, by their number and item
  std::vector<uint8_t> groupMemory;  // before and behind such a run, whose items are one group
  std::vector<uint32_t> factors;     // for the tessellator
  enum ExportKind { Pixels, Positions, Parameters };
  std::map<std::pair<ExportKind, uint32_t>, std::vector<Exported>> exported;  // by kind and place

  const sc::ChipFacts& chip;
  std::map<uint32_t, std::array<uint32_t, 4>> constants;  // of the constant file
  std::map<uint32_t, LoopConstant> loops;
  // On Selk. They keep their values from one run to the next.
  std::map<uint32_t, std::array<std::array<uint32_t, 64>, 4>> sharedRegisters;
  // On the first chips. A lane finds there what it kept in the waves before.
  std::vector<std::array<std::array<uint32_t, 64>, 4>> kept;
  std::map<uint32_t, bool> conditions;
  std::vector<uint8_t> globalShare;
  std::map<uint32_t, uint32_t> counters;  // of all groups

  // Control-flow words that one wave may execute before it counts as hanging.
  uint64_t maxSteps = 10'000'000;
  uint64_t instructions = 0;  // of all waves: groups, fetches and control-flow words
  uint64_t groups = 0;

  bool sharesReturnBuffer = false;  // to be set before UAVs are bound

  // For the executor's own parts.
  struct Buffer {
    uint8_t* bytes = nullptr;
    size_t size = 0;
    uint32_t stride = 4;
    uint32_t element = 4;                    // by which a program counts it
    std::optional<wave::Format> texel = {};  // what a place has, if that isn't just words
  };
  struct Texture {
    wave::Descriptor<8> image;
    uint8_t* texels;
  };
  std::map<uint32_t, Buffer> fetchBuffers;  // by the number that fetches have
  uint32_t resourceOf(uint32_t uav) const;  // through which it is read
  std::map<uint32_t, Buffer> uavs, returnBuffers;
  std::map<uint32_t, Texture> textures, uavTextures;
  std::map<uint32_t, wave::Descriptor<4>> samplers;
  std::map<uint32_t, uint32_t> sampleCounts;  // by texture
  // Words that the run has changed in the exports' cache, which fetches and other stores don't see.
  std::unordered_set<const uint8_t*> cachedWords;
};

}  // namespace vliw
