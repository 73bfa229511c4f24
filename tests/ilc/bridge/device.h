#pragma once
#include <algorithm>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

#include "../graph.h"
#include "../interp.h"
#include "../steps.h"
#include "ilc/bridge/translate.h"
#include "ilc/ir/parse.h"
#include "ilc/ssa/build_ssa.h"
#include "sc/driver/pass_list.h"
#include "sc/emit/stage_info.h"
#include "wave/runtime_shader.h"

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
  DeviceProgram(TestGraph& graph, const DeviceClient& how)
      : driver_(ClientOf(graph.compiler->targetChip, how)) {
    sc::CompilerBase& compiler = *graph.compiler.get();
    const uint32_t options[4] = {how.optimisation == 0   ? 1u << SCOption_C0
                                 : how.optimisation == 1 ? 1u << SCOption_C1
                                                         : 0};
    compiler.options.InitTargetOptFlags(compiler.targetChip);
    compiler.options.SetOptFlagsWithDriver(options, SCOPTMODE_IL);
    compiler.clientState = &driver_.state;
    compiler.output = &driver_.record.common.head;
    for (uint32_t i = 0; i < graph->uavs.size(); ++i)
      if (graph->uavs[i].kind == uav_info::Structured)
        uavStrides_[static_cast<int>(i)] = 4 * static_cast<uint32_t>(graph->uavs[i].stride);
      else if (graph->uavs[i].kind == uav_info::Typed)
        uavStrides_[static_cast<int>(i)] = 4;
    RunOptimiser(graph.get());
    TranslateToSC(graph.get());
    PassState passes;
    RunPasses(compiler, passes);
  }

  void Run(Interp::Dim groups) {
    for (auto& [number, bytes] : uavs)
      driver_.bind(IMM_UAV, static_cast<uint32_t>(number), bytes.data(), bytes.size(), uavStrides_[number]);
    for (auto& [number, bytes] : buffers)
      driver_.bind(IMM_RESOURCE, static_cast<uint32_t>(number), bytes.data(), bytes.size(),
                   bufferStrides[number]);
    for (auto& [number, bytes] : constants)
      driver_.bind(IMM_CONST_BUFFER, static_cast<uint32_t>(number), bytes.data(), bytes.size());
    const _SC_PD_HWSHADER_CS& record = driver_.record;
    const auto items = [](int32_t count, uint32_t size) {
      return static_cast<uint32_t>(count) * std::max(size, 1u);
    };
    driver_.run({items(groups.x, record.NumThreadX), items(groups.y, record.NumThreadY),
                 items(groups.z, record.NumThreadZ)});
  }

  std::map<int, std::vector<uint8_t>> uavs;
  std::map<int, std::vector<uint8_t>> constants;
  std::map<int, std::vector<uint8_t>> buffers;  // that are only read
  std::map<int, uint32_t> bufferStrides;        // of those that have elements, in bytes

 private:
  static wave::ShaderClient ClientOf(sc::TargetChip chip, const DeviceClient& how) {
    wave::ShaderClient client;
    client.chip = static_cast<wave::Chip>(chip - SCCHIP_VESSA);
    client.launchModeFlags = how.launchModeFlags | (how.places.empty() ? 0 : SCLAUNCH_CLIENT_PLACES);
    client.userRegisters = how.userRegisters;
    client.uavSplit = how.uavSplit;
    client.constBufferSplit = how.constBufferSplit;
    client.vectorRegisters = how.vectorRegisters;
    client.places = how.places;
    return client;
  }

  wave::ShaderDriver driver_;
  std::map<int, uint32_t> uavStrides_;  // of those that have elements, in bytes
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
