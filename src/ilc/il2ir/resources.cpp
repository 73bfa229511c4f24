// Buffers and textures that a program only reads.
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
      info.declared = std::as_const(t.cfg->resources)[i].declared;
      info.stride = std::as_const(t.cfg->resources)[i].stride;
    }
  }

  int32_t number;
  bool isIndexed;  // the last source is added to the number
  ResourceInfo info;
};

// What isn't declared holds zeros.
void Load(Translator& t, const Statement& statement, const Access& access, Op op, const Value& place,
          const FetchPayload& how) {
  if (!access.info.declared) return t.Move(statement.destinations[0], 0);
  t.WriteTo(statement.destinations[0], op, [&](const Result& result) {
    IRInst* load = t.emit.Make(op, result, {place});
    FetchPayload& fetch = load->Data<FetchPayload>();
    fetch = how;
    fetch.resource = access.number;
    fetch.textureType = access.info.textureType;
    if (access.isIndexed)
      SetSource(load, load->AddInput(), t.ReadPlain(statement, statement.sources.size() - 1).Channel(0));
    t.emit.Append(load);
    if (!how.fetchStatus) return;
    const Value status = Value(result.reg).Channel(std::max(0, FindLastWrittenChannel(result.mask)));
    t.emit.Emit(IrProjection, t.Register(RegSAMPLE_RETURN_CODE), {status});
  });
}

// A texel, or an element of a buffer whose format the client knows.
void LoadElement(Translator& t, const Statement& statement) {
  constexpr int32_t k1dArray = 8;  // its layer lies in z
  const Access access(t, statement);
  Value place = t.ReadPlain(statement, 0);
  FetchPayload how;
  how.fetchStatus = statement.primaryField(5, 1);
  how.halfResult = statement.primaryField(11, 1);
  if (access.info.textureType == kBufferTexture)
    return Load(t, statement, access, access.isIndexed ? IrLdBufferExt : IrLdBuffer, place, how);
  if (access.info.textureType == k1dArray) place = place.Swizzled({{0, 1, 1, 3}});
  how.coordinates = CoordMode::Unnormalized;
  for (int dim = 0; dim < 3; ++dim)
    how.params.offset[dim] =
        static_cast<int16_t>(8 * static_cast<int8_t>(statement.offsets.value_or(0) >> 8 * dim));
  Load(t, statement, access, access.isIndexed ? IrFetchLoadExt : IrFetchLoad, place, how);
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
    const Op op = hasElements ? IrLdSrvStructBufferPD : IrLdSrvBufferPD,
             indexed = hasElements ? IrLdSrvStructBufferPDExt : IrLdSrvBufferPDExt;
    return Load(t, statement, access, access.isIndexed ? indexed : op, place, how);
  }
  // Older chips count in dwords.
  Value dword = t.emit.Emit(IrLshrInt, {place.Channel(hasElements ? 1 : 0), 2});
  if (hasElements) {
    const Value element = t.emit.Compute(IrMulLowInt, {place.Channel(0), access.info.stride});
    dword = t.emit.Emit(IrAddInt, {dword, element.Channel(0)});
  }
  Load(t, statement, access, access.isIndexed ? IrLdBufferExt : IrLdBuffer, dword.Channel(0), how);
}

void GetStatus(Translator& t, const Statement& statement) {
  t.WriteTo(statement.destinations[0], IrGetSampleReturnCode, [&](const Result& result) {
    t.emit.Emit(IrGetSampleReturnCode, result, {Value(t.Register(RegSAMPLE_RETURN_CODE))});
  });
}

constexpr Handler kRows[] = {
    {il_load, LoadElement},
    {il_srv_raw_load, LoadRaw},
    {il_srv_struct_load, LoadRaw},
    {il_sample_return_code, GetStatus},
};

}  // namespace

const Handlers kResourceHandlers = kRows;

}  // namespace ilc::il2ir
