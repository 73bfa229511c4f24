// Samples of textures.
#include <algorithm>
#include <optional>

#include "ilc/il2ir/resources.h"

namespace ilc::il2ir {

using namespace kivil;

namespace {

// What follows the coordinates among the sources, in this order. Older instructions name the texture's stage
// and say how they filter, which is the sampler's business here.
enum : uint8_t { Compared = 1, Level = 2, Gradients = 4, Offsets = 8, Gather = 16, Staged = 32 };

// Ties an opcode to the sources that its statement carries and to the operations that do the work.
// SampleTexture takes the sources by these bits, and Describe looks at Staged and Gather to know
// which fields of the statement to decode.
struct Sample {
  kivil::Opcode opcode;
  uint8_t sources;
  // For a resource that an index finds.
  Op op;       // takes a value to compare with and a level or bias in channels of the coordinates ...
  // With IrNone the PD family uses the form above as well, and a level then goes into w of the
  // coordinates.
  Op newerOp;  // ... unless the chip has a form with inputs of their own
};
// The bits must match the sources that a statement has, or SampleTexture takes each later source
// for something else. The forms with "lz" have no Level because no source holds one. All
// operations here are the indexed ones, which OpFor turns into the plain ones where there is no
// index.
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
    {il_texld, Staged, IrFetchTextureMapExt, IrNone},
    {il_texldb, Staged | Level, IrSample_B_EXT, IrSample_B_EXT_PD},
    {il_texldd, Staged | Gradients, IrSampleG_EXT, IrNone},
};

// The opcode must have a row in the table, since what the search finds is dereferenced at once.
// GetLevel asks for il_sample for this reason, as its own opcodes have no row.
const Sample& SampleFor(Opcode opcode) {
  return *std::find_if(std::begin(kSamples), std::end(kSamples),
                       [=](const Sample& sample) { return sample.opcode == opcode; });
}

int32_t SamplerOf(Translator& t, uint32_t number) {
  constexpr uint32_t kSamplers = 32;
  number += t.starts.samplers;
  // If the second program's samplers start at 16, its sampler 15 becomes 31 and passes, while 16
  // would become 32 and fails.
  if (number >= kSamplers && t.starts.samplers != 0)
    t.Fail(sc::SCERR_BAD_PROGRAM, "the second program's samplers lie behind the last one");
  return static_cast<int32_t>(number);
}

FetchPayload Describe(Translator& t, const Statement& statement, const Sample& sample, const Access& access) {
  constexpr uint32_t kNormalized = 1;
  FetchPayload how;
  how.resource = access.number;
  how.indexedAccess = access.isIndexed;
  how.wideResource = statement.isIndirect();
  how.textureType = access.info.textureType;
  how.coordinates = access.info.normalized ? CoordMode::Normalized : CoordMode::Unnormalized;
  // These have one number for both texture and sampler, in the field from which Access takes the
  // resource. They return early, before the bits of the primary word are read in their newer
  // meaning.
  if (sample.sources & Staged) {
    how.params.sampler = SamplerOf(t, statement.field(16, 8));
    SetOffsets(statement.secondary.value_or(0), how);
    return how;
  }
  // Mode 0 keeps what the declaration of the resource said; 1 asks for normalized coordinates and
  // other modes for unnormalized ones.
  if (const uint32_t mode = statement.primaryField(2, 2); mode != 0)
    how.coordinates = mode == kNormalized ? CoordMode::Normalized : CoordMode::Unnormalized;
  how.fetchStatus = statement.primaryField(5, 1);
  how.lodClamp = statement.primaryField(6, 1);
  how.lodWarn = statement.primaryField(7, 1);
  how.halfResult = statement.primaryField(11, 1);
  how.params.gatherUsesLod = statement.primaryField(12, 1);
  how.params.unshared = static_cast<int16_t>(statement.primaryField(13, 1));
  how.params.sampler = SamplerOf(t, statement.field(24, 4));
  if (sample.sources & Gather)
    how.params.gatherComponent = static_cast<uint8_t>(statement.primaryField(0, 2));
  SetOffsets(statement.offsets.value_or(0), how);
  return how;
}

// ---- cubes ----

// Where a direction meets its cube.
struct Face {
  // OnFace needs these values as IrCube gave them, because FindFace overwrites the direction in
  // place.
  Value face;   // the place's second and first coordinate, twice the largest component, the face's number
  Value scale;  // by that component
};

// The direction becomes a place on the face, from 1 to 2, and the face's number. An array has its faces by
// eights.
Face FindFace(Translator& t, const Value& place, bool isArray) {
  const Value face = t.emit.Emit(IrCube, {place.Swizzled({{2, 2, 0, 1}}), place.Swizzled({{1, 0, 2, 2}})});
  // Twice the largest component is the divisor, so a coordinate between minus and plus that
  // component ends up between -0.5 and 0.5, and 1.5 moves it to between 1 and 2. With a largest
  // component of 2 the scale is 0.25, and a coordinate of -1 becomes 1.25.
  const Value scale = t.emit.Compute(IrRecipIEEE, {face.Channel(2).Abs()}).Channel(0);
  t.emit.Emit(IrMulAddFloat, Result(place.reg, {{kWritten, kWritten, kMasked, kMasked}}),
              {face.Swizzled({{1, 0, kAny, kAny}}), scale, 1.5f});
  t.emit.Emit(IrMovFloat, Result(place.reg, ScalarMask[2]), {face.Channel(3)});
  if (isArray) {
    // The cube's number is still in w here. SampleTexture may later put a level or a value to
    // compare with there, so the face has to be found first. Cube 2 and face 3 give 2 * 8 + 3 =
    // 19.
    const Value cube = t.emit.Emit(IrRoundNearestEven, {place.Channel(3)});
    t.emit.Emit(IrMulAddFloat, Result(place.reg, ScalarMask[2]), {cube.Channel(2), 8.0f, place.Channel(2)});
  }
  return {face, scale};
}

// How the place on the face moves where the direction moves so.
Value OnFace(Translator& t, const Face& cube, const Value& gradient) {
  // Follows the quotient rule: a place on the face is a coordinate divided by twice the largest
  // component, and both of them change with the direction. The result has two channels, in the
  // order of the place's own x and y.
  const Value number = cube.face.Channel(3);
  // The faces go along x, y and z, two by two.
  const Value isX = t.emit.Emit(IrAddFloat, {-number, 1.5f}).Channel(0),
              isY = t.emit.Emit(IrAddFloat, {-number, 3.5f}).Channel(0);
  // Turning the gradient by the sign of the largest component lets opposite faces share one
  // formula below. It also makes "away" the change of that component's size, whether it is
  // positive or negative.
  const Value sign = t.emit.Emit(IrCndGEFloat, {cube.face.Channel(2), 1.0f, -1.0f}).Channel(0);
  const Value turned = t.emit.Emit(IrMulFloat, {gradient, sign});
  // Picks by the face's number: 0 and 1 leave 1.5 minus the number at 0 or above and take x, 2 and
  // 3 do so with 3.5 and take y, and 4 and 5 take z.
  const auto choose = [&](const Value& x, const Value& y, const Value& z) {
    const Value other = t.emit.Emit(IrCndGEFloat, {isY, y, z}).Channel(0);
    return t.emit.Emit(IrCndGEFloat, {isX, x, other}).Channel(0);
  };
  const Value away = choose(turned.Channel(0), turned.Channel(1), turned.Channel(2));
  // The first is the change of the coordinate along the face's x, the second along its y. Both
  // must agree with the signs that IrCube gives its coordinates, or gradients point the wrong way
  // on some faces.
  const Value moves[] = {choose(-turned.Channel(2), gradient.Channel(0), turned.Channel(0)),
                         choose(-gradient.Channel(1), turned.Channel(2), -gradient.Channel(1))};
  const Value result(t.emit.Temp());
  // IrCube has the second coordinate in x and the first in y, hence 1 - c. With a largest
  // component of 2 and a coordinate of 1, scale and place are both 0.25. If only the largest
  // component grows, by 1, the move is -2 * 0.25 = -0.5, and times the scale -0.125.
  for (int c = 0; c < 2; ++c) {
    // What moves away from the middle shrinks.
    const Value place = t.emit.Emit(IrMulFloat, {cube.face.Channel(1 - c), cube.scale}).Channel(0);
    const Value shrunk = t.emit.Emit(IrMulFloat, {away, -2.0f}).Channel(0);
    const Value move = t.emit.Emit(IrMulAddFloat, {shrunk, place, moves[c]}).Channel(0);
    t.emit.Emit(IrMulFloat, Result(result.reg, ScalarMask[c]), {move, cube.scale});
  }
  return result;
}

// ---- the instructions ----

// The coordinates as the chip takes them, in a temporary.
Value PlaceOf(Translator& t, const Statement& statement, int32_t type) {
  // The temporary is needed because FindFace, ShiftGather and SampleTexture write into single
  // channels of the place.
  const Value place(t.emit.Temp()), coordinates = t.Read(statement, 0);
  t.emit.Emit(IrMovFloat, place.reg,
              {type == Texture1dArray ? coordinates.Swizzled({{0, 1, 1, 3}}) : coordinates});
  if (type == Texture1dArray || type == Texture2dArray || type == Texture2dArrayMultisampled) {
    const Result layer(place.reg, ScalarMask[2]);
    // Halves go to the even layer, so 2.5 becomes 2 and 3.5 becomes 4. Arrays of cubes aren't
    // handled here, since FindFace rounds their number itself.
    t.emit.Emit(IrRoundNearestEven, layer, {place.Channel(2)});
    // Has to follow the rounding: 2.6 becomes layer 3 and then 3.5, the middle of that layer.
    if (t.cfg->compiler->OptFlagIsOn(sc::SCFLAG_INSIDE_LAYERS))
      t.emit.Emit(IrAddFloat, layer, {place.Channel(2), 0.5f});
  }
  return place;
}

// Clients may want the four texels behind the place, and not those around it. The place then counts texels.
bool ShiftGather(Translator& t, const Statement& statement, const Access& access, const Value& place) {
  // An index is ruled out because the query below names its resource by a fixed number.
  if (!t.chip.IsPDFamily() || statement.opcode != il_fetch4 || access.isIndexed || access.info.IsCube() ||
      !t.cfg->compiler->OptFlagIsOn(sc::SCFLAG_SHIFTED_GATHER))
    return false;
  const Value sizes(t.emit.Temp());
  IRInst* query = t.emit.Make(IrGetResource, sizes.reg, {0});
  query->Data<FetchPayload>().resource = access.number;
  query->Data<FetchPayload>().textureType = access.info.textureType;
  t.emit.Append(query);
  const Value texels = t.emit.Compute(IrInt2F, {sizes});
  // On a texture 8 texels wide, 0.25 becomes 0.25 * 8 + 0.5 = 2.5. The place is changed in its own
  // register, so sources that already hold it see the new value, and the caller must switch the
  // coordinates to unnormalized when this gives true.
  t.emit.Emit(IrMulAddFloat, Result(place.reg, {{kWritten, kWritten, kMasked, kMasked}}),
              {place, texels, 0.5f});
  return true;
}

// Builds the place first, then adds the other sources in the order that the operation wants, and
// last makes the fetch. Since the place is one register that several steps change, these steps
// must be emitted before the fetch that reads it.
void SampleTexture(Translator& t, const Statement& statement) {
  // A bias may be the level itself.
  constexpr Sample kWithLevel = {il_texldb, Staged | Level, IrSample_L_EXT, IrNone};
  const bool hasLevel = statement.opcode == il_texldb && statement.field(25, 1);
  const Sample& sample = hasLevel ? kWithLevel : SampleFor(statement.opcode);
  const Access access(t, statement);
  const int32_t type = access.info.textureType;
  if (type == TextureBuffer) t.Unsupported(statement);
  if (!access.info.declared) return t.Move(statement.destinations[0], 0);

  const Value place = PlaceOf(t, statement, type);
  const std::optional<Face> face =
      access.info.IsCube() ? std::optional<Face>(FindFace(t, place, type == TextureCubeArray)) : std::nullopt;
  std::vector<Value> sources = {place};
  // Source 0 was read by PlaceOf. From here on "next" is the first source not yet used, and take
  // moves it on only for kinds that the instruction has.
  size_t next = 1;
  const auto take = [&](uint8_t kind) {
    return sample.sources & kind ? std::optional<Value>(t.Read(statement, next++)) : std::nullopt;
  };
  // The value to compare with comes before the level in the statement, so the order of these two
  // calls matters.
  const std::optional<Value> compared = take(Compared), level = take(Level);
  // Older instructions have it in w, as the chip does.
  const int levelIn = sample.sources & Staged ? 3 : 0;
  const bool isNewer = t.chip.IsPDFamily() && sample.newerOp != IrNone;
  if (isNewer) {
    // The newer forms want the level in front of the value to compare with, the other way round
    // than the statement has them.
    if (level) sources.push_back(level->Channel(levelIn));
    if (compared) sources.push_back(compared->Channel(0));
  } else {
    if (compared)
      t.emit.Emit(IrMovFloat, Result(place.reg, ScalarMask[level ? 2 : 3]), {compared->Channel(0)});
    if (level) t.emit.Emit(IrMovFloat, Result(place.reg, ScalarMask[3]), {level->Channel(levelIn)});
  }
  // Gradients, offsets, and the indices of the resource and the sampler.
  const size_t indices = statement.sources.size() - static_cast<size_t>(statement.extensionSources());
  // Only gradients of cubes need work: they come as moves of the direction, while the fetch needs
  // moves on the face. Offsets pass as they are.
  for (; next < indices; ++next) {
    const Value source = t.Read(statement, next);
    sources.push_back(face && sample.sources & Gradients ? OnFace(t, *face, source) : source);
  }
  // These go through IndexOf and not Read, because the address of a descriptor may need two
  // channels.
  for (; next < statement.sources.size(); ++next) sources.push_back(IndexOf(t, statement, next));

  FetchPayload how = Describe(t, statement, sample, access);
  const Op op = OpFor(access, isNewer ? sample.newerOp : sample.op);
  if (ShiftGather(t, statement, access, place)) {
    how.coordinates = CoordMode::Unnormalized;
    // The texels may still have to change their order, so they can't go straight to the
    // destination.
    const Value texels(t.emit.Temp());
    IRInst* fetch = t.emit.Make(op, texels.reg, sources.data(), sources.size());
    fetch->Data<FetchPayload>() = how;
    t.emit.Append(fetch);
    if (how.fetchStatus) KeepStatus(t, texels.reg);
    const bool keepsOrder = t.cfg->compiler->OptFlagIsOn(sc::SCFLAG_KEEP_GATHER_ORDER);
    // Without the flag x gets the fetched z, y the fetched x and z the fetched y, while w stays.
    return t.Move(statement.destinations[0], keepsOrder ? texels : texels.Swizzled({{2, 0, 1, 3}}));
  }
  t.WriteTo(statement.destinations[0], op, [&](const Result& result) {
    IRInst* fetch = t.emit.Make(op, result, sources.data(), sources.size());
    fetch->Data<FetchPayload>() = how;
    t.emit.Append(fetch);
    if (how.fetchStatus) KeepStatus(t, result);
  });
}

// Of a sampler the client tells by how much it changes the level, and the least and the highest one that it
// takes; of a resource, in y, on which level it begins.
void LimitLevel(Translator& t, const Access& access, int32_t sampler, const Value& level) {
  // The caller has made sure that this buffer exists and that no index is in play, since the
  // sampler and the resource are looked up by fixed numbers.
  const Value limits = t.LoadConstant(t.cfg->buffers.samplerLevels, sampler);
  const Value first = t.LoadConstant(t.cfg->buffers.sampleInfo, access.number).Channel(1),
              sizes(t.emit.Temp());
  IRInst* query = t.emit.Make(IrGetResource, sizes.reg, {0});
  query->Data<FetchPayload>().resource = access.number;
  query->Data<FetchPayload>().textureType = access.info.textureType;
  t.emit.Append(query);
  const Value count = t.emit.Emit(IrInt2F, {sizes.Channel(3)}).Channel(0);
  // Levels count from 0, so a texture with 6 of them ends at level 5.
  const Value last = t.emit.Emit(IrAddFloat, {count, -1.0f}).Channel(0);
  const Value moved = t.emit.Emit(IrAddFloat, {level.Channel(1), limits.Channel(0)}).Channel(0);
  // Must come before the limits, which start from the new y. If 5 is asked for, the sampler adds
  // 0.5 and the resource begins on level 1, y becomes 4.5. With limits of 0 and 3 and 6 levels, x
  // then becomes 3.
  t.emit.Emit(IrAddFloat, Result(level.reg, ScalarMask[1]), {moved, -first});
  const Value least = t.emit.Emit(IrMaxFloat, {level.Channel(1), limits.Channel(1)}).Channel(0);
  const Value most = t.emit.Emit(IrMinFloat, {limits.Channel(2), last}).Channel(0);
  t.emit.Emit(IrMinFloat, Result(level.reg, ScalarMask[0]), {least, most});
}

// The level that a sample would take: in x as the texture has it, in y as the coordinates ask for it.
void GetLevel(Translator& t, const Statement& statement) {
  const Access access(t, statement);
  const int32_t type = access.info.textureType;
  if (type == TextureBuffer) t.Unsupported(statement);
  if (!access.info.declared) return t.Move(statement.destinations[0], 0);
  const Value place = PlaceOf(t, statement, type), levels(t.emit.Temp());
  // Only the change to the place matters here; there are no gradients that would need the face.
  if (access.info.IsCube()) FindFace(t, place, type == TextureCubeArray);
  constexpr SwizzleOrMaskInfo kFirst = {{kWritten, kWritten, kMasked, kMasked}};
  IRInst* query = t.emit.Make(IrGetDX101LOD, Result(levels.reg, kFirst), {place});
  query->Data<FetchPayload>() = Describe(t, statement, SampleFor(il_sample), access);
  t.emit.Append(query);
  const Value result(t.emit.Temp());
  // The query gives the two levels in the opposite order to the one the program expects, so x and
  // y change places.
  t.emit.Emit(IrMovFloat, Result(result.reg, kFirst), {levels.Swizzled({{1, 0, kAny, kAny}})});
  t.emit.Emit(IrMovFloat, Result(result.reg, {{kMasked, kMasked, kWritten, kWritten}}), {0});
  // The sampler's number comes from the query's own payload, where Describe has already added the
  // start of the program's samplers.
  if (t.cfg->compiler->OptFlagIsOn(sc::SCFLAG_LIMIT_LEVELS) && t.cfg->buffers.samplerLevels >= 0 &&
      !access.isIndexed)
    LimitLevel(t, access, query->Data<FetchPayload>().params.sampler, result);
  t.Move(statement.destinations[0], result);
}

constexpr Handler kRows[] = {
    {il_sample, SampleTexture},         {il_sample_b, SampleTexture},    {il_sample_g, SampleTexture},
    {il_sample_l, SampleTexture},       {il_sample_c, SampleTexture},    {il_sample_c_lz, SampleTexture},
    {il_sample_c_l, SampleTexture},     {il_sample_c_g, SampleTexture},  {il_sample_c_b, SampleTexture},
    {il_fetch4, SampleTexture},         {il_fetch4po, SampleTexture},    {il_fetch4c, SampleTexture},
    {il_fetch4poc, SampleTexture},      {il_fetch4_b, SampleTexture},    {il_fetch4_po_b, SampleTexture},
    {il_fetch4_l, SampleTexture},       {il_fetch4_po_l, SampleTexture}, {il_fetch4_c_lz, SampleTexture},
    {il_fetch4_po_c_lz, SampleTexture}, {il_texld, SampleTexture},       {il_texldb, SampleTexture},
    {il_texldd, SampleTexture},         {il_getlod, GetLevel},           {il_lod, GetLevel},
};

}  // namespace

// The texture has one turn in a row, from 0 on, and the sampler goes round.
void LookUpSine(Translator& t, Op op, const Result& result, const Value& angle) {
  const SCDovrCompileState& client = *t.chip.client;
  // Half a texel leads to the middle of the first entry, which is 0.5 / 256 for a table of 256. A
  // cosine is the sine a quarter of a turn further on, and as the texture spans one turn, that is
  // 0.25.
  const float start = 0.5f / static_cast<float>(client.sinTableSize) + (op == IrCos ? 0.25f : 0.0f);
  const auto resource = static_cast<int32_t>(client.sinTableTexture);
  // The program didn't declare this texture itself, so it is entered among the resources here.
  ResourceInfo& info = t.cfg->resources[client.sinTableTexture];
  info.declared = true;
  info.textureType = Texture1d;
  Value sines[4];  // by the angle's channels
  for (int c = 0; c < 4; ++c) {
    if (result.mask[c] != kWritten) continue;
    // Channels of the result that read the same channel of the angle share one fetch: for an angle
    // of x, x, x, x the table is read once, and the copies below do the rest.
    Value& sine = sines[angle.swizzle[c] & 3];
    if (!sine.reg) {
      const Value place(t.emit.Temp());
      t.emit.Emit(IrMovFloat, place.reg, {0.0f});  // also the level
      t.emit.Emit(IrAddFloat, Result(place.reg, ScalarMask[0]), {angle.Channel(c), start});
      sine = Value(t.emit.Temp());
      IRInst* fetch = t.emit.Make(GetOpFromExtOp(IrSample_L_EXT), Result(sine.reg, ScalarMask[0]), {place});
      FetchPayload& how = fetch->Data<FetchPayload>();
      how.resource = resource;
      how.textureType = Texture1d;
      how.coordinates = CoordMode::Normalized;
      how.params.sampler = static_cast<int32_t>(client.sinTableSampler);
      t.emit.Append(fetch);
    }
    Result channel = result;
    channel.mask = ScalarMask[c];
    t.emit.Emit(IrMovFloat, channel, {sine.Channel(0)});
  }
}

const Handlers kSampleHandlers = kRows;

}  // namespace ilc::il2ir
