#pragma once
#include "ilc/bridge/graph.h"
#include "sc/emit/stage_info.h"
#include "sc/ir/builder.h"

namespace ilc {

// What the hardware puts into registers for a pixel or a vertex.
//
// A pixel has coordinates within its triangle, a pair for each way of taking them, and numbers of its own. Its
// other inputs are parameters of the triangle's corners, which instructions reach by way of M0. A vertex's
// inputs were fetched by the client's code, which runs first.
class StageInputs {
 public:
  StageInputs(CFG* il, sc::SCCFG* graph, sc::SCShaderInfo* info);

  // Before the registers are defined, for each instruction. False when it loads no input.
  bool LookAt(const IRInst* inst);
  // `start` writes where the program begins.
  void Define(sc::SCBuilder& start, int32_t& nextScalar);

  // A channel of an input.
  sc::SCSource Read(const IRInst* load, int channel, sc::SCBuilder& b) const;
  // Of the pixel, as the depth buffer would have it.
  sc::SCSource Depth() const { return registers_[kDepth][0]; }

 private:
  static constexpr int kKinds = 16, kDepth = 10;

  void LookAtPixelInput(const IRInst* load);
  void LookAtVertexInput(const IRInst* load);
  void DefinePixel(sc::SCBuilder& start, int32_t& nextScalar);
  void DefineVertex(sc::SCBuilder& start);
  sc::SCInst* SystemInput(sc::SCBuilder& start, sc::SCRegType kind, int32_t number);
  void PreferCentre(int centroid, int centre, sc::SCInst* primitive, sc::SCBuilder& start);
  sc::SCSource Interpolate(const IRInst* load, int channel, sc::SCBuilder& b) const;

  CFG* const il_;
  sc::SCCFG* const graph_;
  sc::SCShaderInfo* const info_;
  uint32_t kinds_ = 0;                            // a bit for each that a pixel needs
  sc::SCInst* registers_[kKinds][2] = {};         // their first two
  sc::SCOperand* m0_ = nullptr;                   // finds the triangle's parameters
  sc::Vector<sc::SCInst*> parameters_;            // of the corners, four for each input
  sc::Vector<int32_t> places_;                    // of inputs, by the number of their load, plus one
  sc::Vector<const IRInst*> vertexInputs_;
  sc::Vector<sc::SCInst*> vertexRegisters_;  // four for each input; null: nobody reads it
  sc::SCInst* vertexIds_[4] = {};
  uint32_t vertexIdChannels_ = 0;
};

// The client's name for what an input or output means.
SCUsage UsageOf(const ComponentSemantic& semantic);
// The channels of a value that are read.
uint32_t ChannelsRead(const IRInst* inst);

}  // namespace ilc
