// Buffers and textures that a program only reads.
#include "ilc/il2ir/resources.h"

#include <algorithm>

namespace ilc::il2ir {

using namespace kivil;

// The number must be set before info, which is looked up by it; the order of the members sees to
// that. With an index the number stays the base that the instruction gets, and only info comes
// from a later resource: if 4 and 5 aren't declared but 6 is, number stays 4 and info is that of
// 6.
Access::Access(Translator& t, const Statement& statement)
    : number(static_cast<int32_t>(statement.field(16, 8) + t.starts.textures)),
      isIndexed(statement.isExtended()),
      info(t.cfg->resources.Get(number)) {
  // The next one that is declared tells for those that an index finds.
  for (auto i = static_cast<uint32_t>(number); isIndexed && !info.declared && i < t.cfg->resources.size();
       ++i)
    info = t.cfg->resources.Get(i);
  if (isIndexed && statement.resource) info.textureType = static_cast<int32_t>(*statement.resource);
  // The descriptor is found only at run time, so it counts as declared; otherwise Load would give
  // plain zeros instead of fetching.
  info.declared |= statement.isIndirect();
  // With an index the number is only a base, so its being unbound says nothing of the resource
  // that is read.
  if (!isIndexed && t.constants.isUnbound(number)) info.declared = false;
}

// The address of a descriptor fills two channels on the PD family; in other cases one channel is
// enough.
Value IndexOf(Translator& t, const Statement& statement, size_t i) {
  const Value index = t.ReadPlain(statement, i);
  return statement.isIndirect() && t.chip.IsPDFamily() ? index.Swizzled({{0, 1, kAny, kAny}})
                                                       : index.Channel(0);
}

namespace {
// One-dimensional arrays have their layers in y, right behind the width; the other arrays have the
// height there and the layers in z.
int LayersIn(int32_t textureType) { return textureType == Texture1dArray ? 1 : 2; }  // of the sizes
}  // namespace

bool HasLayersToCheck(const Translator& t, int32_t textureType) {
  return t.cfg->compiler->OptFlagIsOn(sc::SCFLAG_CHECK_LAYERS) &&
         (textureType == Texture1dArray || textureType == Texture2dArray ||
          textureType == Texture2dArrayMultisampled);
}

// IrCndEInt picks its second source where the first is 0, so a count of 0 becomes 1 and 6 stays 6.
// The result goes back into the register of the sizes, which has to be a temporary for that
// reason.
void CountLayers(Translator& t, const Value& sizes, int32_t textureType) {
  const int channel = LayersIn(textureType);
  const Value count = sizes.Channel(channel);
  t.emit.Emit(IrCndEInt, Result(sizes.reg, ScalarMask[channel]), {count, 1, count});
}

// The projection reads a register that the fetch writes, so this must come after the fetch is
// appended. With no channel written, max keeps the channel from going below 0.
void KeepStatus(Translator& t, const Result& result) {
  const Value channel = Value(result.reg).Channel(std::max(0, FindLastWrittenChannel(result.mask)));
  IRInst* status = t.emit.Make(IrProjection, t.Register(RegSAMPLE_RETURN_CODE), {channel});
  status->Data<ProjectionPayload>().status = true;
  t.emit.Append(status);
}

namespace {

void AppendLoad(Translator& t, const Statement& statement, const Access& access, Op op, const Result& result,
                const Value& place, const FetchPayload& how) {
  // An index of the sampler may follow that of the resource.
  const size_t index = statement.sources.size() - static_cast<size_t>(statement.extensionSources());
  IRInst* load = access.isIndexed ? t.emit.Make(op, result, {place, IndexOf(t, statement, index)})
                                  : t.emit.Make(op, result, {place});
  FetchPayload& fetch = load->Data<FetchPayload>();
  // The copy comes first because it overwrites the whole payload; the fields below depend on the
  // access and replace what the caller left in them.
  fetch = how;
  fetch.resource = access.number;
  fetch.textureType = access.info.textureType;
  fetch.indexedAccess = access.isIndexed;
  fetch.wideResource = statement.isIndirect();
  t.emit.Append(load);
  if (how.fetchStatus) KeepStatus(t, result);
}

// What isn't declared holds zeros, as does what the client didn't bind.
void Load(Translator& t, const Statement& statement, const Access& access, Op op, const Value& place,
          const FetchPayload& how) {
  if (!access.info.declared) return t.Move(statement.destinations[0], 0);
  t.WriteTo(statement.destinations[0], op,
            [&](const Result& result) { AppendLoad(t, statement, access, op, result, place, how); });
}

// Behind the last layer an array holds zeros. Gives the texel, or these.
Value CheckLayer(Translator& t, const Statement& statement, const Access& access, const Value& place,
                 const Value& texel) {
  const int32_t type = access.info.textureType;
  // Multisampled arrays are asked for their sizes at level 0; the others at the level in w that
  // the load itself used.
  const Value sizes(t.emit.Temp()), level = type == Texture2dArrayMultisampled ? Value(0) : place.Channel(3);
  AppendLoad(t, statement, access, OpFor(access, IrGetResourceEXT), sizes.reg, level, {});
  CountLayers(t, sizes, type);
  const Value layers = sizes.Channel(LayersIn(type));
  // Compared without sign, a negative layer is a huge number and lies outside too: of 6 layers, 5
  // is inside, while 6 and -1 are not.
  const Value isOutside = t.emit.Emit(IrSetGEUint, {place.Channel(2), layers}).Channel(0);
  return t.emit.Emit(IrCndEInt, {isOutside, texel, 0});
}

}  // namespace

void SetOffsets(uint32_t offsets, FetchPayload& how) {
  // Each byte is signed and counts half texels, and times 8 makes sixteenths of them. 0xFE02 gives
  // 16 for x, which is one whole texel, -16 for y and 0 for z. The highest byte isn't used.
  for (int dim = 0; dim < 3; ++dim)
    how.params.offset[dim] = static_cast<int16_t>(8 * static_cast<int8_t>(offsets >> 8 * dim));
}

namespace {

// A texel, or an element of a buffer whose format the client knows.
void LoadElement(Translator& t, const Statement& statement) {
  const Access access(t, statement);
  Value place = t.ReadPlain(statement, 0);
  FetchPayload how;
  // The older instruction says how it filters.
  const bool isStaged = statement.opcode == il_texldms;
  how.fetchStatus = !isStaged && statement.primaryField(5, 1);
  how.halfResult = !isStaged && statement.primaryField(11, 1);
  if (access.info.textureType == TextureBuffer && statement.opcode != il_load_fptr)
    return Load(t, statement, access, OpFor(access, IrLdBufferExt), place, how);
  // The layer stands in y, but CheckLayer looks for it in z, as it does for the other arrays.
  if (access.info.textureType == Texture1dArray) place = place.Swizzled({{0, 1, 1, 3}});
  how.coordinates = CoordMode::Unnormalized;
  SetOffsets((isStaged ? statement.secondary : statement.offsets).value_or(0), how);
  const Op op = statement.opcode == il_load_fptr ? IrFetchLoadFptrExt : IrFetchLoadExt;
  // An undeclared resource must go to Load, which gives the zeros; the way below would fetch from
  // it and ask for its sizes.
  if (statement.opcode != il_load || !access.info.declared || !HasLayersToCheck(t, access.info.textureType))
    return Load(t, statement, access, OpFor(access, op), place, how);
  const Value texel(t.emit.Temp());
  AppendLoad(t, statement, access, OpFor(access, op), texel.reg, place, how);
  t.Move(statement.destinations[0], CheckLayer(t, statement, access, place, texel));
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
  // The instructions of the PD family take the place as the statement has it, so element and byte
  // offset need no arithmetic here.
  if (t.chip.IsPDFamily()) {
    const Op op = hasElements ? IrLdSrvStructBufferPDExt : IrLdSrvBufferPDExt;
    return Load(t, statement, access, OpFor(access, op), place, how);
  }
  // Older chips count in dwords.
  Value dword = t.emit.Emit(IrLshrInt, {place.Channel(hasElements ? 1 : 0), 2});
  if (hasElements) {
    // An index may go to any resource, but all that it can mean have elements of one size.
    int32_t stride = access.info.stride;
    for (auto i = static_cast<uint32_t>(access.number); stride == 0 && i < t.cfg->resources.size(); ++i)
      stride = t.cfg->resources.Get(i).stride;
    // The stride counts dwords: element 3 with a stride of 5 and a byte offset of 8 becomes 3 * 5
    // + 2, which is dword 17.
    const Value element = t.emit.Compute(IrMulLowInt, {place.Channel(0), stride});
    dword = t.emit.Emit(IrAddInt, {dword, element.Channel(0)});
  }
  Load(t, statement, access, OpFor(access, IrLdBufferExt), dword.Channel(0), how);
}

// Reads the register that KeepStatus fills, so a fetch that asked for its status has to come
// before it.
void GetStatus(Translator& t, const Statement& statement) {
  t.WriteTo(statement.destinations[0], IrGetSampleReturnCode, [&](const Result& result) {
    IRInst* status = t.emit.Make(IrGetSampleReturnCode, result, {});
    SetSource(status, status->AddInput(), Value(t.Register(RegSAMPLE_RETURN_CODE)).Channel(0));
    t.emit.Append(status);
  });
}

constexpr Handler kRows[] = {
    {il_load, LoadElement},     {il_load_fptr, LoadElement},   {il_texldms, LoadElement},
    {il_srv_raw_load, LoadRaw}, {il_srv_struct_load, LoadRaw}, {il_sample_return_code, GetStatus},
};

}  // namespace

const Handlers kResourceHandlers = kRows;

}  // namespace ilc::il2ir
