// Buffers and textures that a program only reads.
#include <algorithm>
#include <optional>

#include "ilc/il2ir/translator.h"

namespace ilc::il2ir {

using namespace kivil;

namespace {

struct Access {
  Access(Translator& t, const Statement& statement)
      : number(static_cast<int32_t>(statement.field(16, 8))),
        isIndexed(statement.isExtended()),
        info(std::as_const(t.cfg->resources)[static_cast<uint32_t>(number)]) {
    if (isIndexed && statement.resource) info.textureType = static_cast<int32_t>(*statement.resource);
    // The first one that is declared tells for those that an index finds.
    for (uint32_t i = 0; isIndexed && !info.declared && i < t.cfg->resources.size(); ++i) {
      const ResourceInfo& other = std::as_const(t.cfg->resources)[i];
      info.declared = other.declared;
      info.stride = other.stride;
      info.normalized = other.normalized;
    }
  }

  int32_t number;
  bool isIndexed;  // the last source is added to the number
  ResourceInfo info;
};

void KeepStatus(Translator& t, const Result& result) {
  const Value status = Value(result.reg).Channel(std::max(0, FindLastWrittenChannel(result.mask)));
  t.emit.Emit(IrProjection, t.Register(RegSAMPLE_RETURN_CODE), {status});
}

Op OpFor(const Access& access, Op indexed) { return access.isIndexed ? indexed : GetOpFromExtOp(indexed); }

// What isn't declared holds zeros.
void Load(Translator& t, const Statement& statement, const Access& access, Op op, const Value& place,
          const FetchPayload& how) {
  if (!access.info.declared) return t.Move(statement.destinations[0], 0);
  t.WriteTo(statement.destinations[0], op, [&](const Result& result) {
    // An index of the sampler may follow that of the resource.
    const size_t index = statement.sources.size() - static_cast<size_t>(statement.extensionSources());
    IRInst* load = access.isIndexed
                       ? t.emit.Make(op, result, {place, t.ReadPlain(statement, index).Channel(0)})
                       : t.emit.Make(op, result, {place});
    FetchPayload& fetch = load->Data<FetchPayload>();
    fetch = how;
    fetch.resource = access.number;
    fetch.textureType = access.info.textureType;
    fetch.indexedAccess = access.isIndexed;
    t.emit.Append(load);
    if (how.fetchStatus) KeepStatus(t, result);
  });
}

void SetOffsets(const Statement& statement, FetchPayload& how) {
  for (int dim = 0; dim < 3; ++dim)
    how.params.offset[dim] =
        static_cast<int16_t>(8 * static_cast<int8_t>(statement.offsets.value_or(0) >> 8 * dim));
}

constexpr int32_t k1dArray = 8;  // its layer lies in z

// A texel, or an element of a buffer whose format the client knows.
void LoadElement(Translator& t, const Statement& statement) {
  const Access access(t, statement);
  Value place = t.ReadPlain(statement, 0);
  FetchPayload how;
  how.fetchStatus = statement.primaryField(5, 1);
  how.halfResult = statement.primaryField(11, 1);
  if (access.info.textureType == kBufferTexture)
    return Load(t, statement, access, OpFor(access, IrLdBufferExt), place, how);
  if (access.info.textureType == k1dArray) place = place.Swizzled({{0, 1, 1, 3}});
  how.coordinates = CoordMode::Unnormalized;
  SetOffsets(statement, how);
  Load(t, statement, access, OpFor(access, IrFetchLoadExt), place, how);
}

// Dwords, or what the access says of their format.
void LoadRaw(Translator& t, const Statement& statement) {
  const bool hasElements = statement.opcode == il_srv_struct_load;
  const Access access(t, statement);
  Value place = t.ReadPlain(statement, 0);
  FetchPayload how;
  how.format = static_cast<int32_t>(statement.primaryField(0, 4));
  how.numberFormat = static_cast<int32_t>(statement.primaryField(4, 3));
  how.fetchStatus = statement.primaryField(7, 1);
  if (t.chip.UseNewIR()) {
    const Op op = hasElements ? IrLdSrvStructBufferPDExt : IrLdSrvBufferPDExt;
    return Load(t, statement, access, OpFor(access, op), place, how);
  }
  // Older chips count in dwords.
  Value dword = t.emit.Emit(IrLshrInt, {place.Channel(hasElements ? 1 : 0), 2});
  if (hasElements) {
    const Value element = t.emit.Compute(IrMulLowInt, {place.Channel(0), access.info.stride});
    dword = t.emit.Emit(IrAddInt, {dword, element.Channel(0)});
  }
  Load(t, statement, access, OpFor(access, IrLdBufferExt), dword.Channel(0), how);
}

void GetStatus(Translator& t, const Statement& statement) {
  t.WriteTo(statement.destinations[0], IrGetSampleReturnCode, [&](const Result& result) {
    t.emit.Emit(IrGetSampleReturnCode, result, {Value(t.Register(RegSAMPLE_RETURN_CODE))});
  });
}

// ---- samples ----

// What follows the coordinates among the sources, in this order.
enum : uint8_t { Compared = 1, Level = 2, Gradients = 4, Offsets = 8, Gather = 16 };

struct Sample {
  kivil::Opcode opcode;
  uint8_t sources;
  // For a resource that an index finds.
  Op op;       // takes a value to compare with and a level or bias in channels of the coordinates ...
  Op newerOp;  // ... unless the chip has a form with inputs of their own
};
constexpr Sample kSamples[] = {
    {il_sample, 0, IrFetchTextureMapExt, IrNone},
    {il_sample_b, Level, IrSample_B_EXT, IrSample_B_EXT_PD},
    {il_sample_g, Gradients, IrSampleG_EXT, IrNone},
    {il_sample_l, Level, IrSample_L_EXT, IrNone},
    {il_sample_c, Compared, IrSampleC_EXT, IrSampleC_EXT_PD},
    {il_sample_c_lz, Compared, IrSampleCLZ_EXT, IrSampleCLZ_EXT_PD},
    {il_sample_c_l, Compared | Level, IrSampleCL_EXT, IrSampleCL_EXT_PD},
    {il_sample_c_g, Compared | Gradients, IrSampleCG_EXT, IrSampleCG_EXT_PD},
    {il_sample_c_b, Compared | Level, IrSampleCB_EXT, IrSampleCB_EXT_PD},
    {il_fetch4, Gather, IrFetch4Ext, IrNone},
    {il_fetch4po, Gather | Offsets, IrGather4_O_EXT, IrNone},
    {il_fetch4c, Gather | Compared, IrGather4_C_EXT, IrGather4_C_EXT_PD},
    {il_fetch4poc, Gather | Compared | Offsets, IrGather4_C_O_EXT, IrGather4_C_O_EXT_PD},
    {il_fetch4_b, Gather | Level, IrGather4_B_EXT, IrGather4_B_EXT_PD},
    {il_fetch4_po_b, Gather | Level | Offsets, IrGather4_B_O_EXT, IrGather4_B_O_EXT_PD},
    {il_fetch4_l, Gather | Level, IrGather4_L_EXT, IrNone},
    {il_fetch4_po_l, Gather | Level | Offsets, IrGather4_L_O_EXT, IrNone},
    {il_fetch4_c_lz, Gather | Compared, IrGather4_C_LZ_EXT, IrGather4_C_LZ_EXT_PD},
    {il_fetch4_po_c_lz, Gather | Compared | Offsets, IrGather4_C_LZ_O_EXT, IrGather4_C_LZ_O_EXT_PD},
};

CoordMode CoordinatesOf(const Statement& statement, const Access& access) {
  constexpr uint32_t kNormalized = 1;
  const uint32_t mode = statement.primaryField(2, 2);
  const bool isNormalized = mode == 0 ? access.info.normalized : mode == kNormalized;
  return isNormalized ? CoordMode::Normalized : CoordMode::Unnormalized;
}

constexpr int32_t kCube = 4, kCubePlusW = 12, kCubeArray = 13;

// A direction becomes a place on a cube's face, from 1 to 2, and the face's number. An array has its faces by
// eights.
void FindFace(Translator& t, const Value& place, bool isArray) {
  const Value face = t.emit.Emit(IrCube, {place.Swizzled({{2, 2, 0, 1}}), place.Swizzled({{1, 0, 2, 2}})});
  const Value scale = t.emit.Compute(IrRecipIEEE, {face.Channel(2).Abs()}).Channel(0);
  t.emit.Emit(IrMulAddFloat, Result(place.reg, {{kWritten, kWritten, kMasked, kMasked}}),
              {face.Swizzled({{1, 0, kAny, kAny}}), scale, 1.5f});
  t.emit.Emit(IrMovFloat, Result(place.reg, ScalarMask[2]), {face.Channel(3)});
  if (!isArray) return;
  const Value cube = t.emit.Emit(IrRoundNearestEven, {place.Channel(3)});
  t.emit.Emit(IrMulAddFloat, Result(place.reg, ScalarMask[2]), {cube.Channel(2), 8.0f, place.Channel(2)});
}

void SampleTexture(Translator& t, const Statement& statement) {
  constexpr int32_t kArrays[] = {8, 9, 10};
  const Sample& sample = *std::find_if(std::begin(kSamples), std::end(kSamples),
                                       [&](const Sample& s) { return s.opcode == statement.opcode; });
  const Access access(t, statement);
  const int32_t type = access.info.textureType;
  const bool isCube = type == kCube || type == kCubePlusW || type == kCubeArray;
  if ((isCube && sample.sources & Gradients) || type == kBufferTexture) t.Unsupported(statement);
  if (!access.info.declared) return t.Move(statement.destinations[0], 0);

  const bool isNewer = t.chip.UseNewIR() && sample.newerOp != IrNone;
  const Value place(t.emit.Temp());
  std::vector<Value> sources = {place};
  const Value coordinates = t.Read(statement, 0);
  t.emit.Emit(IrMovFloat, place.reg, {type == k1dArray ? coordinates.Swizzled({{0, 1, 1, 3}}) : coordinates});
  if (std::find(std::begin(kArrays), std::end(kArrays), type) != std::end(kArrays))
    t.emit.Emit(IrRoundNearestEven, Result(place.reg, ScalarMask[2]), {place.Channel(2)});
  if (isCube) FindFace(t, place, type == kCubeArray);
  size_t next = 1;
  const auto take = [&](uint8_t kind) {
    return sample.sources & kind ? std::optional<Value>(t.Read(statement, next++)) : std::nullopt;
  };
  const std::optional<Value> compared = take(Compared), level = take(Level);
  if (isNewer) {
    if (level) sources.push_back(level->Channel(0));
    if (compared) sources.push_back(compared->Channel(0));
  } else {
    if (compared)
      t.emit.Emit(IrMovFloat, Result(place.reg, ScalarMask[level ? 2 : 3]), {compared->Channel(0)});
    if (level) t.emit.Emit(IrMovFloat, Result(place.reg, ScalarMask[3]), {level->Channel(0)});
  }
  // Gradients, offsets, and the indices of the resource and the sampler.
  const size_t indices = statement.sources.size() - static_cast<size_t>(statement.extensionSources());
  for (; next < indices; ++next) sources.push_back(t.Read(statement, next));
  for (; next < statement.sources.size(); ++next) sources.push_back(t.ReadPlain(statement, next).Channel(0));

  FetchPayload how;
  how.resource = access.number;
  how.indexedAccess = access.isIndexed;
  how.textureType = type;
  how.coordinates = CoordinatesOf(statement, access);
  how.fetchStatus = statement.primaryField(5, 1);
  how.lodClamp = statement.primaryField(6, 1);
  how.lodWarn = statement.primaryField(7, 1);
  how.halfResult = statement.primaryField(11, 1);
  how.params.gatherUsesLod = statement.primaryField(12, 1);
  how.params.unshared = static_cast<int16_t>(statement.primaryField(13, 1));
  how.params.sampler = static_cast<int32_t>(statement.field(24, 4));
  if (sample.sources & Gather)
    how.params.gatherComponent = static_cast<uint8_t>(statement.primaryField(0, 2));
  SetOffsets(statement, how);
  const Op op = OpFor(access, isNewer ? sample.newerOp : sample.op);
  t.WriteTo(statement.destinations[0], op, [&](const Result& result) {
    IRInst* fetch = t.emit.Make(op, result, sources.data(), sources.size());
    fetch->Data<FetchPayload>() = how;
    t.emit.Append(fetch);
    if (how.fetchStatus) KeepStatus(t, result);
  });
}

// ---- queries ----

// The sizes of a texture's level, an array's layers, and in w the number of levels.
void GetSizes(Translator& t, const Statement& statement) {
  const Access access(t, statement);
  const bool ofUav = statement.primaryField(4, 1);
  const auto number = static_cast<uint32_t>(access.number);
  if (access.isIndexed || (ofUav && std::as_const(t.cfg->uavs)[number].kind != uav_info::Typed))
    t.Unsupported(statement);
  if (!ofUav && !access.info.declared) return t.Move(statement.destinations[0], 0);
  const int32_t type = ofUav ? std::as_const(t.cfg->uavs)[number].textureType : access.info.textureType;
  if (type == kBufferTexture) t.Unsupported(statement);
  const Value sizes(t.emit.Temp());
  IRInst* query = t.emit.Make(IrGetResource, sizes.reg, {t.ReadPlain(statement, 0).Channel(0)});
  FetchPayload& how = query->Data<FetchPayload>();
  how.resource = access.number;
  how.textureType = type;
  how.uavResource = ofUav;
  t.emit.Append(query);
  // What the texture lacks is 0.
  constexpr int32_t k1d = 1, k2d = 2, k2dMultisampled = 5;
  const int lacking = type == k1d ? 1 : type == k2d || type == k2dMultisampled || type == k1dArray ? 2 : 4;
  if (type == k1d) t.emit.Emit(IrMovFloat, Result(sizes.reg, ScalarMask[1]), {0});
  if (lacking < 3) t.emit.Emit(IrMovFloat, Result(sizes.reg, ScalarMask[2]), {0});
  if (statement.field(24, 4) == 1) return t.Move(statement.destinations[0], sizes);
  t.Move(statement.destinations[0], t.emit.Compute(IrInt2F, {sizes}));
}

Value GetField(Translator& t, const Statement& statement, uint8_t dword, uint8_t offset, uint8_t width) {
  const Result field(t.emit.Temp(), ScalarMask[0]);
  IRInst* query = t.emit.Make(IrGetBufferInfo, field, {});
  FetchPayload& how = query->Data<FetchPayload>();
  how.resource = static_cast<int32_t>(statement.field(16, 8));
  how.uavResource = statement.primaryField(4, 1);
  how.textureType = kBufferTexture;
  how.infoDword = dword;
  how.infoOffset = offset;
  how.infoWidth = width;
  t.emit.Append(query);
  return Value(field.reg).Channel(0);
}

// How many elements a buffer has, or bytes when it has none.
void GetCount(Translator& t, const Statement& statement) {
  if (statement.isExtended()) t.Unsupported(statement);
  const uint32_t number = statement.field(16, 8);
  const ResourceInfo& resource = std::as_const(t.cfg->resources)[number];
  const uav_info& uav = std::as_const(t.cfg->uavs)[number];
  const bool ofUav = statement.primaryField(4, 1);
  if (ofUav ? uav.kind == uav_info::NotDeclared : !resource.declared)
    return t.Move(statement.destinations[0], 0);
  if ((ofUav && uav.kind != uav_info::Typed ? kBufferTexture
       : ofUav                              ? uav.textureType
                                            : resource.textureType) != kBufferTexture)
    t.Unsupported(statement);

  Value count = GetField(t, statement, 2, 0, 32);
  const bool isRaw = ofUav ? uav.kind == uav_info::Raw : resource.isRaw;
  const int32_t stride = ofUav ? uav.stride : resource.stride;
  if (isRaw && !t.chip.UseNewIR()) {
    count = t.emit.Emit(IrLshlInt, {count, 2});  // older chips count dwords
  } else if (!isRaw && t.chip.facts.numRecordsInBytes) {
    const Value size = stride != 0 ? Value(4 * stride) : GetField(t, statement, 1, 16, 14);
    count = t.emit.Compute(IrDivU32, {count, size});
  }
  t.Move(statement.destinations[0], count.Channel(0));
}

constexpr Handler kRows[] = {
    {il_load, LoadElement},
    {il_srv_raw_load, LoadRaw},
    {il_srv_struct_load, LoadRaw},
    {il_sample_return_code, GetStatus},
    {il_resinfo, GetSizes},
    {il_bufinfo, GetCount},
    {il_sample, SampleTexture},
    {il_sample_b, SampleTexture},
    {il_sample_g, SampleTexture},
    {il_sample_l, SampleTexture},
    {il_sample_c, SampleTexture},
    {il_sample_c_lz, SampleTexture},
    {il_sample_c_l, SampleTexture},
    {il_sample_c_g, SampleTexture},
    {il_sample_c_b, SampleTexture},
    {il_fetch4, SampleTexture},
    {il_fetch4po, SampleTexture},
    {il_fetch4c, SampleTexture},
    {il_fetch4poc, SampleTexture},
    {il_fetch4_b, SampleTexture},
    {il_fetch4_po_b, SampleTexture},
    {il_fetch4_l, SampleTexture},
    {il_fetch4_po_l, SampleTexture},
    {il_fetch4_c_lz, SampleTexture},
    {il_fetch4_po_c_lz, SampleTexture},
};

}  // namespace

const Handlers kResourceHandlers = kRows;

}  // namespace ilc::il2ir
