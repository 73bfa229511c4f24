// The numbers of primitives. Mostly the chip tells them, but not always to the program that wants them. Then
// programs pass them on: the patches of a group have a place for theirs in its memory, and a geometry program
// finds it among the outputs of the domain program before it.
#include <algorithm>

#include "ilc/il2ir/translator.h"

namespace ilc::il2ir {
namespace {

// Elements of the client's buffer. On older chips it says itself which ones.
constexpr int32_t kPatchNumbers = 2;

}  // namespace

bool Translator::GetsPassedId() const {
  const auto isOn = [this](int option) { return cfg->compiler->OptFlagIsOn(option); };
  switch (cfg->shaderType) {
    case ShaderType::Domain:
      return isOn(sc::SCFLAG_VERTICES_NAME_PRIMITIVES) || isOn(sc::SCFLAG_HULLS_NAME_PRIMITIVES);
    case ShaderType::Hull:
      return !chip.IsPDFamily() &&
             (isOn(sc::SCFLAG_VERTICES_NAME_PRIMITIVES) || isOn(sc::SCFLAG_HULLS_NAME_PRIMITIVES));
    case ShaderType::Geometry:
      return !chip.IsPDFamily() && isOn(sc::SCFLAG_DOMAINS_NAME_PRIMITIVES);
    default:
      return false;
  }
}

Value Translator::PrimitiveId() {
  return GetsPassedId() ? PatchPlace(PatchArea::PrimitiveId) : Value(Register(RegPRIM)).Channel(0);
}

// ---- in the memory of a group ----

Translator::PatchNumbers Translator::LoadPatchNumbers() {
  const int32_t buffer = cfg->tessellation.client.buffer;
  if (buffer < 0) Fail(sc::SCERR_BAD_PROGRAM, "the client doesn't tell the sizes of patches");
  if (chip.IsPDFamily()) {
    const Value numbers = LoadConstant(buffer, kPatchNumbers);
    return {numbers.Channel(1), numbers.Channel(2), numbers.Channel(2), numbers.Channel(3)};
  }
  const Value numbers = LoadConstant(buffer, static_cast<int32_t>(chip.client->primIdInfoConstIndex));
  return {numbers.Channel(0), numbers.Channel(1), numbers.Channel(2), numbers.Channel(3)};
}

Value Translator::PlaceOfId(const PatchNumbers& numbers, const Value& patch) {
  return emit.Emit(IrAddInt, {numbers.first, Multiply(patch, numbers.stride)}).Channel(0);
}

// The first vertex of each patch knows the patch's number by its own.
void Translator::PassOnVertexIds() {
  if (chip.IsPDFamily() || chip.facts.generation < Generation::Marb) return;
  constexpr uint32_t kToHull = 3;
  if (chip.client->vsExportMode != kToHull ||
      !cfg->compiler->OptFlagIsOn(sc::SCFLAG_VERTICES_NAME_PRIMITIVES))
    return;
  VRegInfo* ids = Register(RegPhysical);
  const Value vertex = Value(ids).Channel(0), inGroup = Value(ids).Channel(1);
  const PatchNumbers numbers = LoadPatchNumbers();
  IRInst* isFirst = emit.Make(IrCmp1D, nullptr, {Divide(kivil::il_umod, inGroup, numbers.vertices)});
  isFirst->Data<ComparePayload>().relation = RelIntEq;
  flow.OpenIf(isFirst);
  const Value patch = Divide(kivil::il_udiv, inGroup, numbers.vertices);
  StoreInGroup(PlaceOfId(numbers, patch), 0, Divide(kivil::il_udiv, vertex, numbers.vertices), 0);
  flow.CloseIf();
  TakeIdFromIndices(ids);
  flow.Barrier(emit.Make(IrFetchShaderCall, nullptr, {Value(ids)}));
}

// So that patches follow each other, the chip counts vertices and leaves it to the program to look into the
// buffer of indices.
void Translator::TakeIdFromIndices(VRegInfo* ids) {
  const auto indices = static_cast<int32_t>(chip.client->indexBufferFetchConstId);
  if (indices < 0) return;
  const Value vertex = Value(ids).Channel(0);
  // Whether there are indices, where they begin and end.
  const Value range =
      LoadConstant(cfg->tessellation.client.buffer, static_cast<int32_t>(chip.client->vertexIndexConstIndex));
  const Value place = emit.Emit(IrAddInt, {vertex, range.Channel(1)}).Channel(0);
  const Value isBehind = emit.Emit(IrSetGEUint, {place, range.Channel(2)}).Channel(0);
  VRegInfo* index = emit.Temp();
  IRInst* load = emit.Make(IrLdBuffer, Result(index, ScalarMask[0]), {place});
  load->Data<FetchPayload>().resource = indices;
  emit.Append(load);
  const Value known = emit.Emit(IrCndEInt, {isBehind, Value(index).Channel(0), 0}).Channel(0);
  emit.Emit(IrCndEInt, Result(ids, ScalarMask[0]), {range.Channel(0), vertex, known});
}

void Translator::PassOnHullIds() {
  if (!GetsPassedId()) return;
  emit.block = cfg->entry;
  const PatchNumbers numbers = LoadPatchNumbers();
  const Value place = PlaceOfId(numbers, Value(Register(RegPD)).Channel(1));
  const Result id(PatchPlace(PatchArea::PrimitiveId).reg, ScalarMask[0]);
  if (cfg->compiler->OptFlagIsOn(sc::SCFLAG_VERTICES_NAME_PRIMITIVES)) {
    emit.Emit(IrMovFloat, id, {LoadFromGroup(place, 0, 0, emit.Temp()).Channel(0)});
  } else {
    emit.Emit(IrMovFloat, id, {Divide(kivil::il_umod, Value(Register(RegPRIM)).Channel(0), numbers.divisor)});
    StoreInGroup(place, 0, Value(id.reg), 0);
  }
  emit.block = nullptr;
}

// ---- among outputs ----

// Pixels may want to know it where the rasterizer doesn't tell them, and geometry programs behind a domain
// program where the chip doesn't.
void Translator::HandOnPrimitiveId() {
  constexpr uint32_t kPassesPrimitiveIds = 1 << 0;  // of the client's stage flags
  constexpr uint32_t kToGeometry = 1, kWithId = 2;  // of older clients' export modes
  const bool isDomain = cfg->shaderType == ShaderType::Domain;
  const SCClientCompileState* client = cfg->compiler->clientState;
  const uint32_t mode = client ? 0 : isDomain ? chip.client->dsExportMode : chip.client->vsExportMode;
  const bool isForGeometry =
      isDomain && (client ? client->hwShaderStage == SCHW_EXPORT : mode == kToGeometry);
  const bool isForPixels = client ? client->stageFlags & kPassesPrimitiveIds : mode == kWithId;
  if (!isForPixels && !(isForGeometry && cfg->compiler->OptFlagIsOn(sc::SCFLAG_DOMAINS_NAME_PRIMITIVES)))
    return;
  int32_t number = 0;
  for (const Output& output : outputs_)
    number = std::max(number, (output.type == RegPIVO ? output.number : output.slot) + 1);
  Output& id = FindOutput(RegPIVO, number);
  id.written = isForGeometry ? kWriteAll : ScalarMask[0];
  id.channel[0].usage = UsagePrimitiveId;
  id.channel[0].usageIndex = static_cast<uint16_t>(number);
  emit.Emit(IrMovFloat, Result(id.value, id.written), {PrimitiveId()});
}

// The client has asked the domain program where it is.
void Translator::TakeIdFromVertex(const Value& vertex) {
  if (!patchPlaces_[static_cast<size_t>(PatchArea::PrimitiveId)]) return;
  emit.block = cfg->entry;
  const int32_t buffer = cfg->tessellation.client.buffer;
  const Value slot =
      LoadConstant(buffer, static_cast<int32_t>(chip.client->dsPrimIdExportSlotConstIndex)).Channel(0);
  const Value id = emit.Emit(IrFetchVertex, {emit.Emit(IrAddInt, {slot, vertex}).Channel(0)});
  emit.Emit(IrMovFloat, Result(PatchPlace(PatchArea::PrimitiveId).reg, ScalarMask[0]), {id.Channel(0)});
  emit.block = nullptr;
}

}  // namespace ilc::il2ir
