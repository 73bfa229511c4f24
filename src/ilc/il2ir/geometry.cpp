// Geometry programs: the vertices that they read, and those that they make.
//
// The stage before leaves its outputs in a ring; the chip tells for each vertex of the primitive where it lies. A new
// vertex is what the outputs hold when it is emitted.
#include <algorithm>

#include "ilc/il2ir/translator.h"

namespace ilc::il2ir {

using namespace kivil;

namespace {

constexpr int32_t kMostVertices = 6;
constexpr int32_t kPatches = 5;  // the first topology of patches
constexpr int32_t kVerticesOf[kPatches] = {1, 2, 3, 4, 6};

// Where a vertex lies in the ring.
Value PlaceOf(Translator& t, int32_t vertex) {
  constexpr int8_t kRegisters[kMostVertices] = {0, 0, 0, 1, 1, 1}, kChannels[kMostVertices] = {0, 1, 3, 0, 1, 2};
  return Value(t.Register(RegPD, kRegisters[vertex]), ScalarSwizzle[kChannels[vertex]]);
}

}  // namespace

// The first index is the vertex's, the second one names the input.
Value Translator::ReadVertex(const Source& source) {
  constexpr int32_t kElementShift = 8;  // the chip keeps the same channel of 64 vertices together
  const int32_t topology = cfg->geometry.inputTopology;
  if (topology < 0 || topology >= kPatches)
    Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, "geometry programs can't read patches");
  const Value vertex = IndexValue(source.index, source.number() + static_cast<int32_t>(source.index.offset));
  const Value input =
      IndexValue(source.second, source.second.number + static_cast<int32_t>(source.second.offset));
  Value place = PlaceOf(*this, 0);
  if (!vertex.reg) {
    const auto number = static_cast<int32_t>(vertex.literal[0].value);
    if (number < 0 || number >= kVerticesOf[topology])
      Fail(sc::SCERR_BAD_PROGRAM, "the primitive has no such vertex");
    place = PlaceOf(*this, number);
  } else {
    for (int32_t i = 1; i < kVerticesOf[topology]; ++i) {
      const Value isOther = emit.Emit(IrXorInt, {vertex.Channel(0), i}).Channel(0);
      place = emit.Emit(IrCndEInt, {isOther, PlaceOf(*this, i), place}).Channel(0);
    }
  }
  if (input.reg) {
    const Value offset = emit.Emit(IrLshlInt, {input.Channel(0), kElementShift});
    place = emit.Emit(IrAddInt, {place, offset.Channel(0)}).Channel(0);
  }
  VRegInfo* temp = emit.Temp();
  IRInst* fetch = emit.Make(IrFetchVertex, temp, {place});
  fetch->Data<FetchPayload>().elements = input.reg ? 0 : static_cast<int32_t>(input.literal[0].value);
  emit.Append(fetch);
  return Value(temp);
}

namespace {

void ExportVertex(Translator& t, int32_t stream) {
  VRegInfo* ring = t.Register(RegMEM);
  for (const Translator::Output& output : t.outputs()) {
    if (FindFirstWrittenChannel(output.written) < 0) continue;
    IRInst* inst =
        t.emit.Make(IrExportRing, Result(ring, output.written), {Value(output.value)});
    SetSource(inst, inst->AddInput(), Value(ring).Channel(0));
    InterfacePayload& how = inst->Data<InterfacePayload>();
    std::copy_n(output.channel, 4, how.channel);
    how.type = output.type;
    how.number = output.number;
    how.stream = stream;
    t.emit.Append(inst);
  }
}

void EmitOrCut(Translator& t, const Statement& statement) {
  if (t.cfg->shaderType != ShaderType::Geometry) t.Unsupported(statement);
  const bool hasStream = statement.opcode == il_emit_stream || statement.opcode == il_cut_stream ||
                         statement.opcode == il_emit_cut_sream;
  const int32_t stream = hasStream ? static_cast<int32_t>(statement.control()) : 0;
  const bool cuts = statement.opcode == il_cut || statement.opcode == il_cut_stream;
  const bool emits = statement.opcode == il_emit || statement.opcode == il_emit_stream;
  if (!cuts) ExportVertex(t, stream);
  VRegInfo* ring = t.Register(RegMEM);
  IRInst* message = t.emit.Make(cuts ? IrCut : emits ? IrEmit : IrEmitThenCut, Result(ring, ScalarMask[0]),
                                {Value(ring).Channel(0)});
  SetSource(message, message->AddInput(), stream);
  message->Mark(InstRoot);
  t.emit.Append(message);
  GeometryInfo& geometry = t.cfg->geometry;
  geometry.emitsInLoop |= t.flow.IsInLoop();
  geometry.emitsInBranch |= t.flow.InnermostIf() != nullptr;
}

constexpr Handler kRows[] = {
    {il_emit, EmitOrCut},
    {il_cut, EmitOrCut},
    {il_emitcut, EmitOrCut},
    {il_emit_stream, EmitOrCut},
    {il_cut_stream, EmitOrCut},
    {il_emit_cut_sream, EmitOrCut},
};

}  // namespace

const Handlers kGeometryHandlers = kRows;

}  // namespace ilc::il2ir
