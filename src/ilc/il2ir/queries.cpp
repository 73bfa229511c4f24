// What a program can learn of its resources: sizes, levels and samples.
#include <algorithm>

#include "ilc/il2ir/resources.h"

namespace ilc::il2ir {

using namespace kivil;

namespace {

// What is asked for: a resource, or a UAV with "_uav".
struct Asked {
  Asked(Translator& t, const Statement& statement);

  int32_t number;
  bool ofUav;
  bool isDeclared, isRaw = false, isTyped = false;
  int32_t textureType = TextureBuffer;
  int32_t stride = 0;  // of its elements, in dwords; 0: the descriptor tells
};

Asked::Asked(Translator& t, const Statement& statement)
    : number(static_cast<int32_t>(statement.field(16, 8))), ofUav(statement.primaryField(4, 1)) {
  if (!ofUav) {
    const Access access(t, statement);
    const ResourceInfo& info = access.info;
    number = access.number;
    isDeclared = info.declared;
    isRaw = info.isRaw;
    isTyped = !isRaw && info.stride == 0;
    textureType = info.textureType;
    stride = info.stride;
  } else {
    // The next one that is declared tells for those that an index finds.
    const sc::Vector<uav_info>& uavs = t.cfg->uavs;
    auto found = static_cast<uint32_t>(number);
    const auto isMissing = [&] { return uavs[found].kind == uav_info::NotDeclared; };
    while (statement.isExtended() && isMissing() && found + 1 < uavs.size()) ++found;
    const uav_info& uav = uavs[found];
    isDeclared = !isMissing();
    isRaw = uav.kind == uav_info::Raw;
    isTyped = uav.kind == uav_info::Typed;
    if (isTyped) textureType = uav.textureType;
    stride = uav.stride;
    if (statement.resource) textureType = static_cast<int32_t>(*statement.resource);
  }
  if (statement.isExtended()) stride = 0;  // each has its own
  isDeclared |= statement.isIndirect();
}

IRInst* MakeQuery(Translator& t, const Statement& statement, const Asked& asked, Op op, const Result& result,
                  std::vector<Value> sources) {
  if (asked.ofUav && asked.number >= t.chip.facts.numUavs)
    t.Fail(sc::SCERR_BAD_PROGRAM, "the chip has no UAV with such a number");
  const bool isIndexed = statement.isExtended();
  // An index of a sampler follows that of the resource.
  const size_t index = statement.sources.size() - static_cast<size_t>(statement.extensionSources());
  if (isIndexed) sources.push_back(IndexOf(t, statement, index));
  IRInst* query = t.emit.Make(isIndexed ? op : GetOpFromExtOp(op), result, sources.data(), sources.size());
  FetchPayload& how = query->Data<FetchPayload>();
  how.resource = asked.number;
  how.uavResource = asked.ofUav;
  how.textureType = asked.textureType;
  how.indexedAccess = isIndexed;
  how.wideResource = statement.isIndirect();
  return query;
}

// ---- sizes ----

// The sizes of a texture's level, an array's layers, and in w the number of levels.
void GetSizes(Translator& t, const Statement& statement) {
  const Asked asked(t, statement);
  if (!asked.isDeclared && !asked.ofUav) return t.Move(statement.destinations[0], 0);
  const int32_t type = asked.textureType;
  if (type == TextureBuffer) t.Unsupported(statement);
  const Value sizes(t.emit.Temp());
  t.emit.Append(
      MakeQuery(t, statement, asked, IrGetResourceEXT, sizes.reg, {t.ReadPlain(statement, 0).Channel(0)}));
  // What the texture lacks is 0.
  const int lacking = type == Texture1d                                                              ? 1
                      : type == Texture2d || type == Texture2dMultisampled || type == Texture1dArray ? 2
                                                                                                     : 4;
  if (type == Texture1d) t.emit.Emit(IrMovFloat, Result(sizes.reg, ScalarMask[1]), {0});
  if (lacking < 3) t.emit.Emit(IrMovFloat, Result(sizes.reg, ScalarMask[2]), {0});
  if (!asked.ofUav && HasLayersToCheck(t, type)) CountLayers(t, sizes, type);
  if (statement.field(24, 4) == 1) return t.Move(statement.destinations[0], sizes);
  t.Move(statement.destinations[0], t.emit.Compute(IrInt2F, {sizes}));
}

Value GetField(Translator& t, const Statement& statement, const Asked& asked, uint8_t dword, uint8_t offset,
               uint8_t width) {
  const Result field(t.emit.Temp(), ScalarMask[0]);
  IRInst* query = MakeQuery(t, statement, asked, IrGetBufferInfoExt, field, {});
  FetchPayload& how = query->Data<FetchPayload>();
  how.infoDword = dword;
  how.infoOffset = offset;
  how.infoWidth = width;
  t.emit.Append(query);
  return Value(field.reg).Channel(0);
}

// How many elements a buffer has, or bytes when it has none.
void GetCount(Translator& t, const Statement& statement) {
  const Asked asked(t, statement);
  if (!asked.isDeclared) return t.Move(statement.destinations[0], 0);
  if (asked.textureType != TextureBuffer) t.Unsupported(statement);
  Value count = GetField(t, statement, asked, 2, 0, 32);
  if (asked.isRaw && !t.chip.IsPDFamily()) {
    count = t.emit.Emit(IrLshlInt, {count, 2});  // older chips count dwords
  } else if (!asked.isRaw && t.chip.common.recordsAreBytes) {
    const Value size = asked.stride != 0 ? Value(4 * asked.stride) : GetField(t, statement, asked, 1, 16, 14);
    count = t.emit.Compute(IrDivU32, {count, size});
  }
  t.Move(statement.destinations[0], count.Channel(0));
}

// ---- samples ----

// The client has a buffer that tells of each resource how many samples its texels have, and where their
// places begin in another buffer. Behind the resources stand the render targets.
constexpr int32_t kRenderTargets = 128;

int32_t ResourceOf(const Translator& t, const Statement& statement) {
  return static_cast<int32_t>(statement.field(16, 8) + t.starts.textures);
}

Value SamplesOf(Translator& t, const Statement& statement) {
  if (t.cfg->buffers.sampleInfo < 0)
    t.Fail(sc::SCERR_BAD_PROGRAM, "the client has no buffer that tells of samples");
  const bool ofTarget = statement.field(24, 1);
  const Value number = ofTarget ? kRenderTargets : ResourceOf(t, statement);
  if (!statement.isExtended()) return t.LoadConstant(t.cfg->buffers.sampleInfo, number);
  if (statement.isIndirect()) t.Unsupported(statement);  // it has no number
  const size_t index = statement.sources.size() - static_cast<size_t>(statement.extensionSources());
  return t.LoadConstant(t.cfg->buffers.sampleInfo,
                        t.emit.Emit(IrAddInt, {IndexOf(t, statement, index), number}));
}

void CountSamples(Translator& t, const Statement& statement) {
  const bool ofTarget = statement.field(24, 1);
  if (!ofTarget && !statement.isExtended() && !t.cfg->resources.Get(ResourceOf(t, statement)).declared)
    return t.Move(statement.destinations[0], 0);
  const Value samples(t.emit.Temp());
  if (!t.chip.IsPDFamily() && !ofTarget) {
    const Result count(samples.reg, ScalarMask[0]);
    t.emit.Append(MakeQuery(t, statement, Asked(t, statement), IrGetSampleInfoExt, count, {}));
  } else {
    t.emit.Emit(IrMovFloat, Result(samples.reg, ScalarMask[0]), {SamplesOf(t, statement).Channel(0)});
  }
  const bool isInteger = statement.field(25, 1);
  if (!isInteger) t.emit.Emit(IrInt2F, Result(samples.reg, ScalarMask[0]), {samples.Channel(0)});
  t.emit.Emit(IrMovFloat, Result(samples.reg, {{kMasked, kWritten, kWritten, kWritten}}), {0});
  t.Move(statement.destinations[0], samples);
}

Value PlaceOfSample(Translator& t, const Value& samples, const Value& sample) {
  if (t.cfg->buffers.samplePlaces < 0)
    t.Fail(sc::SCERR_BAD_PROGRAM, "the client has no buffer with the places of samples");
  const Value exists = t.emit.Emit(IrSetGTUint, {samples.Channel(0), sample});
  const int first = t.chip.IsPDFamily() ? 1 : 2;
  const Value number = t.emit.Emit(IrAddInt, {samples.Channel(first), sample});
  const Value place = t.emit.Emit(IrCndEInt, {exists, 0, number});
  return t.LoadConstant(t.cfg->buffers.samplePlaces, place);
}

// Where a sample lies within its texel. One that the texel hasn't got is the first of all places.
void FindSample(Translator& t, const Statement& statement) {
  const Value samples = SamplesOf(t, statement);
  const Value found = PlaceOfSample(t, samples, t.Read(statement, 0).Channel(0));
  const Value result(t.emit.Temp());
  t.emit.Emit(IrMovFloat, Result(result.reg, {{kWritten, kWritten, kMasked, kMasked}}), {found});
  t.emit.Emit(IrMovFloat, Result(result.reg, {{kMasked, kMasked, kWritten, kWritten}}), {0});
  t.Move(statement.destinations[0], result);
}

// Where the older chips run a wave, which their ALU reads as it stands.
void FindPlaceOfWave(Translator& t, const Statement& statement) {
  const RegType type = statement.opcode == il_cu_id ? RegSIMD_ID : RegWAVE_ID;
  t.Move(statement.destinations[0], Value(t.Register(type)).Channel(0));
}

constexpr Handler kRows[] = {
    {il_cu_id, FindPlaceOfWave}, {il_wave_id, FindPlaceOfWave}, {il_resinfo, GetSizes},
    {il_bufinfo, GetCount},      {il_sampleinfo, CountSamples}, {il_samplepos, FindSample},
};

}  // namespace

Value PlaceInPixel(Translator& t, const Value& sample) {
  if (t.cfg->buffers.sampleInfo < 0)
    t.Fail(sc::SCERR_BAD_PROGRAM, "the client has no buffer that tells of samples");
  return PlaceOfSample(t, t.LoadConstant(t.cfg->buffers.sampleInfo, kRenderTargets), sample);
}

const Handlers kQueryHandlers = kRows;

}  // namespace ilc::il2ir
