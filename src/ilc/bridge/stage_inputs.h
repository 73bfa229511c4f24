#pragma once
#include "ilc/bridge/graph.h"
#include "ilc/chip/stages/usages.h"
#include "sc/emit/stage_info.h"
#include "sc/ir/builder.h"

namespace ilc {

// What the hardware has for a whole wave of a graphics program, each in a scalar register.
enum class WaveInput : uint8_t {
  OffchipOffset,  // into the memory where patches lie
  FactorOffset,   // into that of the tessellator's factors
  StreamInfo,     // how many vertices are written to buffers, or which patches lie outside the chip
  StreamIndex,    // where the first of them goes ...
  StreamOffset,   // ... in each of four buffers
  InputRing = StreamOffset + 4,  // where a wave's vertices lie for a geometry program ...
  OutputRing,                    // ... and where the program leaves its own
  GeometryWave,                  // its number, for messages
  Count
};

// What the hardware puts into registers for a pixel, a vertex or a primitive.
//
// A pixel has coordinates within its triangle, a pair for each way of taking them, and numbers of its own.
// Its other inputs are parameters of the triangle's corners, which instructions reach by way of M0. A
// vertex's inputs were fetched by the client's code, which runs first.
class StageInputs {
 public:
  StageInputs(CFG* il, sc::SCCFG* graph, sc::SCShaderInfo* info);

  // Before the registers are defined, for each instruction. False when it loads no input.
  bool LookAt(const IRInst* inst);
  // `start` writes where the program begins.
  void Define(sc::SCBuilder& start, int32_t& nextScalar);

  // The memory where a triangle's parameters lie, if they do.
  void SetParameterRing(const sc::SCSource& ring) { parameterRing_ = ring; }

  // A channel of an input. A load that reads something itself wants the input at that place of the triangle.
  sc::SCSource Read(const IRInst* load, int channel, sc::SCBuilder& b) const;
  sc::SCSource ReadAt(const IRInst* load, int channel, const sc::SCSource& x, const sc::SCSource& y,
                      sc::SCBuilder& b) const;
  sc::SCSource Of(WaveInput input) const { return waveInputs_[static_cast<size_t>(input)]; }
  sc::SCSource StreamOffset(uint32_t buffer) const {
    return waveInputs_[static_cast<size_t>(WaveInput::StreamOffset) + buffer];
  }
  // Of a vertex that a hull program reads.
  sc::SCSource VertexInGroup() const { return numbers_[1]; }
  // Of the pixel, as the depth buffer would have it.
  sc::SCSource Depth() const { return registers_[kDepth][0]; }

 private:
  static constexpr int kKinds = 16, kDepth = 10;

  void LookAtOwnDepth();
  void LookAtPixelInput(const IRInst* load);
  void TakeHandedOnId();
  void LookAtVertexInput(const IRInst* load);
  void DefinePixel(sc::SCBuilder& start, int32_t& nextScalar);
  void DefineVertex(sc::SCBuilder& start);
  void DefineWaveInputs(sc::SCBuilder& start, int32_t& nextScalar);
  int NumberOf(const IRInst* load, int channel) const;
  sc::SCInst* SystemInput(sc::SCBuilder& start, sc::SCRegType kind, int32_t number);
  void PreferCentre(int centroid, int centre, sc::SCInst* primitive, sc::SCBuilder& start);
  int32_t PlaceOf(const InterfacePayload& what);
  bool HaveOnePlace(const InterfacePayload& a, const InterfacePayload& b) const;
  sc::SCSource ReadHalfAt(const IRInst* load, const sc::SCInst* parameter, const sc::SCSource& x,
                          const sc::SCSource& y, sc::SCBuilder& b) const;
  void DeclarePixelInputs(sc::SCShaderInfoPS* info);
  sc::SCSource LoadCorner(const IRInst* load, int channel, uint32_t corner, sc::SCBuilder& b) const;
  sc::SCInst* ParameterOf(const IRInst* load, int channel) const;
  sc::SCSource Interpolate(const IRInst* load, int channel, sc::SCBuilder& b) const;

  CFG* const il_;
  sc::SCCFG* const graph_;
  sc::SCShaderInfo* const info_;
  uint32_t kinds_ = 0;  // a bit for each that a pixel needs
  sc::SCInst* registers_[kKinds][3] = {};
  // Of the triangle, each in a place of its own.
  struct PixelInput {
    const InterfacePayload* what;
    const InterfacePayload* how[4];  // each channel is taken; null: nobody reads it
  };
  sc::Vector<PixelInput> pixelInputs_;
  // The primitive's number, when an earlier stage hands it on: x of an input behind those of the program.
  int32_t idPlace_ = -1;
  int32_t nextInput_ = 0;
  sc::SCSource parameterRing_ = 0;
  sc::SCInst* corners_[3] = {};         // their places there
  sc::SCOperand* m0_ = nullptr;         // finds the triangle's parameters
  sc::Vector<sc::SCInst*> parameters_;  // of the corners, four for each input
  sc::Vector<int32_t> places_;          // of inputs, by the number of their load, plus one
  sc::Vector<const IRInst*> vertexInputs_;
  sc::Vector<sc::SCInst*> vertexRegisters_;  // four for each input; null: nobody reads it
  // Other numbers: of a vertex, or where those of a primitive lie.
  static constexpr int kNumbers = 8;
  sc::SCInst* numbers_[kNumbers] = {};
  uint32_t numbersRead_ = 0;  // a bit for each
  sc::SCInst* waveInputs_[static_cast<size_t>(WaveInput::Count)] = {};
};

// The channels of a value that are read.
uint32_t ChannelsRead(const IRInst* inst);

}  // namespace ilc
