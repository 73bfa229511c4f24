#pragma once
#include <algorithm>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

#include "../graph.h"
#include "../interp.h"
#include "ilc/bridge/translate.h"
#include "ilc/ir/parse.h"
#include "ilc/ssa/build_ssa.h"
#include "sc/driver/pass_list.h"
#include "sc/emit/stage_info.h"
#include "wave/wave_state.h"

namespace ilc {

// How a client hands a program its inputs.
struct DeviceClient {
  uint32_t launchModeFlags = SCLAUNCH_IMMEDIATES | SCLAUNCH_TABLES;
  uint32_t userRegisters = 16;
  uint32_t uavSplit = 0;
  uint32_t constBufferSplit = 0;
  uint32_t vectorRegisters = 256;
  int optimisation = 2;                               // level
  std::vector<_SC_PD_USER_DATA_ELEMENT> places = {};  // its own; empty: the compiler's
};

// A program's device code, and a client that runs it in the wave executor:
//
//   DeviceProgram program(graph, {});
//   program.uavs[0] = Bytes(numbers);
//   program.Run({2, 1, 1});  // groups
//
// The graph, in SSA form, is used up.
class DeviceProgram {
 public:
  DeviceProgram(TestGraph& graph, const DeviceClient& how) : compiler_(graph.compiler), how_(how) {
    SCClientCompileState& state = compiler_.state;
    state.launchModeFlags = how.launchModeFlags;
    state.userDataScalarRegisters = how.userRegisters;
    state.vectorRegisters = how.vectorRegisters;
    state.hwShaderStage = 6;
    state.apiResourceLimit = 128;
    state.constBufferLimit = 19;
    state.constBufferSplit = how.constBufferSplit;
    state.uavLimit = 1024;
    state.uavSplit = how.uavSplit;
    state.userElements = elements_;
    state.userElementCapacity = std::size(elements_);
    if (!how.places.empty()) {
      state.launchModeFlags |= SCLAUNCH_CLIENT_PLACES;
      state.userElementCapacity = static_cast<uint32_t>(how.places.size());
      std::copy(how.places.begin(), how.places.end(), elements_);
    }
    if (how.launchModeFlags & (SCLAUNCH_IMMEDIATES_EXT | SCLAUNCH_TABLES_EXT)) {
      state.extUserElements = extElements_;
      state.extUserElementCapacity = std::size(extElements_);
      state.extUserTableSize = sizeof extTable_;
    }
    const uint32_t options[4] = {how.optimisation == 0   ? 1u << SCOption_C0
                                 : how.optimisation == 1 ? 1u << SCOption_C1
                                                         : 0};
    compiler_->options.InitTargetOptFlags(compiler_->targetChip);
    compiler_->options.SetOptFlagsWithDriver(options, SCOPTMODE_IL);
    compiler_->output = &record.common.head;
    for (uint32_t i = 0; i < graph->uavs.size(); ++i)
      if (graph->uavs[i].kind == uav_info::Structured)
        uavStrides[static_cast<int>(i)] = 4 * static_cast<uint32_t>(graph->uavs[i].stride);
      else if (graph->uavs[i].kind == uav_info::Typed)
        uavStrides[static_cast<int>(i)] = 4;
    TranslateToSC(graph.get());
    PassState passes;
    RunPasses(*compiler_.get(), passes);
  }

  void Run(Interp::Dim groups) {
    wave::Kernel kernel;
    kernel.chip = static_cast<wave::Chip>(compiler_->targetChip - SCCHIP_VESSA);
    const auto* words = static_cast<const uint32_t*>(record.common.objectHeader);
    kernel.code.assign(words, words + record.common.codeLenInByte / 4);
    const SC_COMPUTE_PGM_RSRC2& resources = record.COMPUTE_PGM_RSRC2;
    kernel.groupBytes = record.common.LDSByteSize;
    kernel.privateBytes = 4 * record.common.ScratchSize;
    kernel.vectorRegisters = std::max(record.common.NumVgprs, 3u);
    kernel.scalarRegisters = std::max<uint32_t>(record.common.NumSgprs, 16);
    kernel.itemIdDimensions = resources.TIDIG_COMP_CNT + 1;
    kernel.floatMode = static_cast<uint8_t>(record.common.FloatMode);
    kernel.dx10Clamp = record.common.dx10Clamp;
    kernel.ieeeMode = record.common.IeeeMode;
    // The executor's own start registers are replaced by the client's, but for the place in scratch memory.
    kernel.kernargPointer = false;
    kernel.groupId = {};
    kernel.privateSegmentBuffer = kernel.privateOffset = resources.SCRATCH_EN;

    wave::Machine machine;
    machine.maxSteps = 10'000'000;
    LayOutMemory(machine);
    const uint32_t sizes[3] = {std::max(record.NumThreadX, 1u), std::max(record.NumThreadY, 1u),
                               std::max(record.NumThreadZ, 1u)};
    const uint32_t counts[3] = {static_cast<uint32_t>(groups.x), static_cast<uint32_t>(groups.y),
                                static_cast<uint32_t>(groups.z)};
    uint32_t started = 0;
    const uint32_t waves = (sizes[0] * sizes[1] * sizes[2] + 63) / 64;
    machine.onStart = [&](wave::Wave& w) {
      const uint32_t group = started++ / waves;
      Start(w, {group % counts[0], group / counts[0] % counts[1], group / counts[0] / counts[1]});
    };
    machine.run(kernel, {{counts[0] * sizes[0], counts[1] * sizes[1], counts[2] * sizes[2]},
                         {sizes[0], sizes[1], sizes[2]}});
  }

  std::map<int, std::vector<uint8_t>> uavs;
  std::map<int, std::vector<uint8_t>> constants;
  std::map<int, std::vector<uint8_t>> buffers;        // that are only read
  std::map<int, uint32_t> uavStrides, bufferStrides;  // of those with elements, in bytes
  _SC_PD_HWSHADER_CS record = {};

 private:
  using Words = std::vector<uint32_t>;

  static Words Descriptor(uint64_t address, uint32_t bytes, uint32_t stride) {
    constexpr uint32_t kOneFloat = 0x27FAC;
    return {static_cast<uint32_t>(address), static_cast<uint32_t>(address >> 32) | stride << 16,
            stride ? bytes / stride : bytes, kOneFloat};
  }

  void LayOutMemory(wave::Machine& machine) {
    const auto show = [&](std::vector<uint8_t>& bytes, const char* name) {
      return machine.addBuffer(bytes.data(), bytes.size(), name);
    };
    for (auto& [number, bytes] : uavs)
      descriptors_[{IMM_UAV, number}] =
          Descriptor(show(bytes, "a UAV"), static_cast<uint32_t>(bytes.size()), uavStrides[number]);
    for (auto& [number, bytes] : buffers)
      descriptors_[{IMM_RESOURCE, number}] =
          Descriptor(show(bytes, "a buffer"), static_cast<uint32_t>(bytes.size()), bufferStrides[number]);
    for (auto& [number, bytes] : constants)
      descriptors_[{IMM_CONST_BUFFER, number}] =
          Descriptor(show(bytes, "a constant buffer"), static_cast<uint32_t>(bytes.size()), 16);
    uavTable_ = Table(machine, IMM_UAV, 8, how_.uavSplit, 1024);
    resourceTable_ = Table(machine, IMM_RESOURCE, 8, 0, 128);
    constantTable_ = Table(machine, IMM_CONST_BUFFER, 4, how_.constBufferSplit, 19);
    internalAddress_ = machine.addBuffer(internalTable_, sizeof internalTable_, "the internal table");
    extAddress_ = machine.addBuffer(extTable_, sizeof extTable_, "extended user data");
    for (uint32_t i = 0; i < record.common.extUserElementCount; ++i) {
      const Words words = WordsOf(extElements_[i]);
      std::copy(words.begin(), words.end(), extTable_ + extElements_[i].firstRegister);
    }
  }

  // All descriptors of a kind, at the places of their numbers; if the table is split, in parts.
  uint64_t Table(wave::Machine& machine, int kind, uint32_t entryWords, uint32_t split, uint32_t limit) {
    tables_.emplace_back(entryWords * limit);
    Words& entries = tables_.back();
    for (const auto& [key, words] : descriptors_)
      if (key.first == kind)
        std::copy(words.begin(), words.end(), entries.begin() + key.second * static_cast<int>(entryWords));
    uint64_t address = machine.addBuffer(entries.data(), 4 * entries.size(), "a table");
    if (split != 0) {
      tables_.emplace_back();
      Words& parts = tables_.back();
      for (uint32_t first = 0; first < limit; first += split) {
        parts.push_back(static_cast<uint32_t>(address + 4 * entryWords * first));
        parts.push_back(static_cast<uint32_t>((address + 4 * entryWords * first) >> 32));
      }
      address = machine.addBuffer(parts.data(), 4 * parts.size(), "a table's parts");
    }
    return address;
  }

  static Words Pointer(uint64_t address) {
    return {static_cast<uint32_t>(address), static_cast<uint32_t>(address >> 32)};
  }

  Words WordsOf(const _SC_PD_USER_DATA_ELEMENT& element) {
    const int number = static_cast<int>(element.value & 0xFFFFFF);
    switch (element.dataClass) {
      case IMM_UAV:
      case IMM_RESOURCE:
      case IMM_CONST_BUFFER:
        return descriptors_.at({element.dataClass, number});
      case IMM_ALU_FLOAT_CONST: {
        const auto* first =
            reinterpret_cast<const uint32_t*>(constants.at(number >> 20).data()) + (number & 0xFFFFF);
        return {first, first + (element.registerCount & 0xFFFFFF)};
      }
      case PTR_RESOURCE_TABLE:
        return Pointer(resourceTable_);
      case PTR_UAV_TABLE:
        return Pointer(uavTable_);
      case PTR_CONST_BUFFER_TABLE:
        return Pointer(constantTable_);
      case PTR_INTERNAL_GLOBAL_TABLE:
        return Pointer(internalAddress_);
      case PTR_EXTENDED_USER_DATA:
        return Pointer(extAddress_);
      default:
        throw std::runtime_error("the client has no " + std::to_string(element.dataClass));
    }
  }

  void Start(wave::Wave& w, const std::array<uint32_t, 3>& group) {
    const SC_COMPUTE_PGM_RSRC2& resources = record.COMPUTE_PGM_RSRC2;
    uint32_t scratchOffset = 0;
    if (resources.SCRATCH_EN) {
      std::copy_n(w.scalar, 4, internalTable_ + 4);
      scratchOffset = w.scalar[4];
    }
    std::fill_n(w.scalar, 102, wave::leftover);
    for (uint32_t i = 0; i < record.common.userElementCount; ++i) {
      const Words words = WordsOf(elements_[i]);
      std::copy(words.begin(), words.end(), w.scalar + elements_[i].firstRegister);
    }
    uint32_t next = resources.USER_SGPR;
    const uint32_t enabled[] = {resources.TGID_X_EN, resources.TGID_Y_EN, resources.TGID_Z_EN};
    for (size_t dim = 0; dim < 3; ++dim)
      if (enabled[dim]) w.scalar[next++] = group[dim];
    if (resources.SCRATCH_EN) w.scalar[next] = scratchOffset;
  }

  TestCompiler& compiler_;
  DeviceClient how_;
  _SC_PD_USER_DATA_ELEMENT elements_[16] = {};
  _SC_PD_USER_DATA_ELEMENT extElements_[64] = {};
  std::map<std::pair<int, int>, Words> descriptors_;
  std::deque<Words> tables_;
  uint32_t internalTable_[64] = {};
  uint32_t extTable_[256] = {};
  uint64_t uavTable_ = 0, resourceTable_ = 0, constantTable_ = 0, internalAddress_ = 0, extAddress_ = 0;
};

// What a program makes of its inputs, on a chip and in the interpreter.
struct Memories {
  std::map<int, std::vector<uint8_t>> uavs;
  std::map<int, std::vector<uint8_t>> constants;
};
inline Memories RunOnDevice(const std::string& text, sc::TargetChip chip, const DeviceClient& client,
                            Memories memories, Interp::Dim groups) {
  TestGraph graph(chip);
  const std::string error = ParseIR(text, graph.get());
  if (!error.empty()) throw std::runtime_error(error + " in\n" + text);
  BuildSSA(graph.get());
  DeviceProgram program(graph, client);
  program.uavs = std::move(memories.uavs);
  program.constants = std::move(memories.constants);
  program.Run(groups);
  return {std::move(program.uavs), std::move(program.constants)};
}
inline Memories RunInInterpreter(const std::string& text, Memories memories, Interp::Dim groups) {
  TestGraph graph;
  const std::string error = ParseIR(text, graph.get());
  if (!error.empty()) throw std::runtime_error(error + " in\n" + text);
  BuildSSA(graph.get());
  Interp interp(graph.get());
  interp.uavs = std::move(memories.uavs);
  interp.constants = std::move(memories.constants);
  interp.Run(groups);
  return {std::move(interp.uavs), std::move(interp.constants)};
}

}  // namespace ilc
