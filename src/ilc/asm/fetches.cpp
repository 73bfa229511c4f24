// Words of fetch clauses: buffers and UAVs.
#include "ilc/asm/assembler.h"
#include "ilc/asm/return_buffers.h"

namespace ilc {

using namespace words;

namespace {

constexpr int32_t kNoIndexOffset = 2;       // a fetch by the index alone
// Constant buffer 3 is therefore fetched as 131.
constexpr int32_t kFirstConstBuffer = 128;  // constant buffers stand behind the resources

FetchWord NewFetch(const Encoder& encode) {
  FetchWord word;
  encode.Set(word, Pad, kPadding);
  return word;
}

}  // namespace

// A fetch names one register and four selects, so all channels have to fit that. They may come
// from the same register, be the constants 0 or 1.0 (0x3F800000 as bits), or be undefined. Two
// registers or another constant are an internal error.
RegisterOperand RegisterOperandOf(const MachineAssembler& a, const IRInst* inst, int input) {
  constexpr int32_t kUnset = -1;
  RegisterOperand operand;
  int32_t number = kUnset;
  for (int c = 0; c < 4; ++c) {
    const Place place = PlaceOf(inst, input, c);
    operand.selects[c] = place.channel;
    if (place.kind == Place::Kind::Inline && (place.value == 0 || place.value == 0x3F800000))
      operand.selects[c] = place.value == 0 ? kSelectZero : kSelectOne;
    else if (place.kind == Place::Kind::Undefined)
      operand.selects[c] = kUnset;
    else if (place.kind != Place::Kind::Register || (number != kUnset && number != place.number))
      a.InternalError();
    else
      number = place.number;
  }
  // An operand made of constants alone has no register to name.
  if (number == kUnset) a.InternalError();
  operand.gpr = a.RegisterOf(number);
  // Positions that nobody needs read what the others do.
  int32_t any = 0;
  // Goes from w down to x, so the lowest defined channel wins. For y, undefined, zero, x the
  // undefined one reads y.
  for (int c = 3; c >= 0; --c)
    if (operand.selects[c] != kUnset) any = operand.selects[c];
  for (int32_t& select : operand.selects)
    if (select == kUnset) select = any;
  return operand;
}

// The table turns the codes of a swizzle into selects: 0 to 3 are channels, then come masked, zero
// and one. Channels that the instruction doesn't write are masked whatever the swizzle says.
void SetDestination(const MachineAssembler& a, const IRInst* inst, SwizzleOrMaskInfo swizzle,
                    FetchWord& word) {
  const Encoder& encode = a.flow.encode;
  encode.Set(word, DstGpr, a.RegisterOf(inst->destNumber));
  for (int c = 0; c < 4; ++c) {
    constexpr int32_t kSelects[] = {0, 1, 2, 3, kSelectMasked, kSelectZero, kSelectOne};
    encode.Set(word, DstSelX + c, inst->mask[c] == kWritten ? kSelects[swizzle[c]] : kSelectMasked);
  }
}

// Cached reads come first, then the numbers that the client gives, and then fixed ones. Without a
// global return buffer a UAV takes two numbers, the second for its return buffer: UAV 3 has 160
// and 161. With it they lie close together, and UAV 11 moves to 173 because 165 is where the
// return buffers start.
int32_t ResourceOfUav(const CFG* cfg, int uav, bool isCached) {
  constexpr int32_t kFirst = 154, kLastUav = 11, kOfLast = 173;
  const SCDovrCompileState& client = *cfg->chip->client;
  if (isCached) return static_cast<int32_t>(client.cachedResourceConsts[0][uav]);
  if (cfg->compiler->OptFlagIsOn(sc::SCFLAG_CLIENT_UAV_RESOURCES))
    return static_cast<int32_t>(client.dynamicUavResourceConsts[uav]);
  if (!cfg->compiler->OptFlagIsOn(sc::SCFLAG_GLOBAL_RETURN_BUFFER)) return kFirst + 2 * uav;
  return uav == kLastUav ? kOfLast : kFirst + uav;
}

// Reads one element of 16 bytes at the address in the given channel plus a byte offset. Callers
// set the destination themselves, and the copy shader also replaces the fetch size when it pairs
// neighbours.
FetchWord NewRingFetch(const MachineAssembler& a, int32_t gpr, int32_t channel, int32_t offset) {
  constexpr int32_t kRing = 159, kBytes = 16;
  const Encoder& encode = a.flow.encode;
  FetchWord word = NewFetch(encode);
  encode.Set(word, FetchType, kNoIndexOffset);
  encode.Set(word, BufferId, kRing);
  encode.Set(word, SrcGpr, gpr);
  encode.Set(word, SrcSelX, channel);
  encode.Set(word, Offset, offset);
  encode.Set(word, UseConstFields, 1);
  if (a.chip.facts.groups.hasMegaFetch) {
    encode.Set(word, MegaFetch, 1);
    encode.Set(word, MegaFetchCount, kBytes - 1);
  }
  return word;
}

namespace {

// Declared early because LoadBuffer needs it for the inputs of domain programs.
FetchWord LoadWords(const MachineAssembler& a, const IRInst* inst, int addressInput,
                    SwizzleOrMaskInfo swizzle);

// ---- buffers ----

// How many words it takes to fill the channels that are read.
int CountWords(const Encoder& encode, const FetchWord& word) {
  // The highest channel read decides, not how many there are: reading just z takes 3 words, since
  // x and y lie before it. Selects from 4 on are constants or masks and need no data.
  int count = 0;
  for (int c = 0; c < 4; ++c) {
    const int32_t select = encode.Get(word, DstSelX + c);
    if (select < 4) count = std::max(count, select + 1);
  }
  return count;
}

// A cache of vertices, where the chip has one, reads as many bytes as it is told.
void SetBytes(const MachineAssembler& a, int32_t bytes, FetchWord& word) {
  // The count is stored less one, so bytes must be at least 1. Chips without this feature leave
  // the fields as they are.
  if (!a.chip.facts.groups.hasMegaFetch) return;
  a.flow.encode.Set(word, MegaFetch, 1);
  a.flow.encode.Set(word, MegaFetchCount, bytes - 1);
}

// Whether it is the first word that fills a single channel. Such words of neighbouring lanes are read at
// once.
bool IsCoalesced(const MachineAssembler& a, const FetchWord& word) {
  // Constants count as written here, so a word that fills x from memory and y with zero doesn't
  // qualify.
  int written = 0, firsts = 0;
  for (int c = 0; c < 4; ++c) {
    const int32_t select = a.flow.encode.Get(word, DstSelX + c);
    written += select != kSelectMasked;
    firsts += select == 0;
  }
  return a.chip.facts.groups.hasCoalescedRead && written == 1 && firsts == 1;
}

// Indexed by the count of words less one, so a count must be from 1 to 4.
constexpr int32_t kFormats[] = {14, 30, 48, 35};  // floats, by their number

// Floats of so many words, in place of the format that the client's constant has.
void SetWordFormat(const MachineAssembler& a, int count, FetchWord& word) {
  a.flow.encode.Set(word, UseConstFields, 0);
  a.flow.encode.Set(word, VfetchDataFormat, kFormats[count - 1]);
}

// Uses just the first channel of the address. The format comes from the client's constant unless
// SetWordFormat replaces it.
FetchWord NewBufferFetch(const MachineAssembler& a, const IRInst* inst, int addressInput, int32_t buffer) {
  const Encoder& encode = a.flow.encode;
  FetchWord word = NewFetch(encode);
  const RegisterOperand address = RegisterOperandOf(a, inst, addressInput);
  encode.Set(word, FetchType, kNoIndexOffset);
  encode.Set(word, BufferId, buffer);
  encode.Set(word, SrcGpr, address.gpr);
  encode.Set(word, SrcSelX, address.selects[0]);
  encode.Set(word, UseConstFields, 1);
  return word;
}

FetchWord LoadConstants(MachineAssembler& a, const IRInst* inst) {
  constexpr int32_t kElement = 16;
  // With an index register, input 1 is the instruction that sets it and the number of the buffer
  // is in the payload. Otherwise input 1 names the buffer itself.
  const IRInst* buffer = inst->GetParm(1);
  const bool isIndexed = buffer->op() == IrSetCFIndex;
  const int32_t number = isIndexed ? inst->Data<MemoryPayload>().buffer : buffer->destNumber;
  FetchWord word = NewBufferFetch(a, inst, 2, number + kFirstConstBuffer);
  // The mode is the index register's number plus one, as an access without an index leaves the
  // field unset.
  if (isIndexed) a.flow.encode.Set(word, VBufferIndexMode, buffer->destNumber + 1);
  // An indexed access may reach any buffer, so all bits are set. A plain one marks its own.
  a.program.fetchedBuffers |= isIndexed ? ~0u : 1u << (number & 31);
  a.program.readsGridSize |= !isIndexed && number == a.cfg->buffers.groupInfo;
  SetDestination(a, inst, inst->Data<MemoryPayload>().swizzle, word);
  // Asks for a whole element, however few of its channels are read.
  SetBytes(a, kElement, word);
  return word;
}

// How many elements a buffer has.
FetchWord GetBufferInfo(MachineAssembler& a, const IRInst* inst) {
  // There is no address to set, as the size belongs to the whole buffer. The payload tells whether
  // its number is a resource or a UAV, which needs translating and is recorded in the program.
  const Encoder& encode = a.flow.encode;
  const FetchPayload& how = inst->Data<FetchPayload>();
  const int code = a.cfg->ops().HwOpcode(inst->op());
  if (code < 0)
    a.cfg->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, "the chip doesn't tell the sizes of buffers");
  FetchWord word = NewFetch(encode);
  encode.Set(word, VtxInst, code);
  encode.Set(word, BufferId, how.uavResource ? ResourceOfUav(a.cfg, how.resource) : how.resource);
  encode.Set(word, UseConstFields, 1);
  if (how.indexedAccess) encode.Set(word, VBufferIndexMode, 1 + kResourceIndex);
  if (how.uavResource) a.program.uavs |= 1u << how.resource;
  SetDestination(a, inst, how.swizzle, word);
  return word;
}

FetchWord LoadBuffer(MachineAssembler& a, const IRInst* inst) {
  constexpr int32_t kWordSize = 4, kProgramsOwn = 143;
  const FetchPayload& how = inst->Data<FetchPayload>();
  const bool isProgramsOwn = inst->op() == IrImmedConstLoad;
  if (inst->op() == IrGetBufferInfo || inst->op() == IrGetBufferInfoExt) return GetBufferInfo(a, inst);
  // Domain programs find their vertices in memory, the other ones in the ring, so the type of the
  // program is checked before the ring fetch below.
  if (inst->op() == IrFetchVertex && a.cfg->shaderType == ShaderType::Domain)
    return LoadWords(a, inst, 1, kXYZW);
  if (inst->op() == IrFetchVertex) {
    constexpr int32_t kElement = 16;
    const RegisterOperand place = RegisterOperandOf(a, inst, 1);
    // The payload counts elements of 16 bytes: 2 elements give offset 32.
    FetchWord word = NewRingFetch(a, place.gpr, place.selects[0], kElement * how.elements);
    SetDestination(a, inst, kXYZW, word);
    if (IsCoalesced(a, word)) a.flow.encode.Set(word, VFetchCoalescedRead, 1);
    return word;
  }
  if (inst->op() != IrLdBuffer && inst->op() != IrLdBufferExt && !isProgramsOwn)
    a.cfg->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, "the chip has no such access to a buffer");
  FetchWord word = NewBufferFetch(a, inst, 1, isProgramsOwn ? kProgramsOwn : how.resource);
  if (how.indexedAccess) a.flow.encode.Set(word, VBufferIndexMode, 1 + kResourceIndex);
  SetDestination(a, inst, how.swizzle, word);
  // A swizzle of zeros and ones alone reads no channel. The count is raised to 1 because the sizes
  // and formats are derived from count - 1.
  const int count = std::max(1, CountWords(a.flow.encode, word));
  // The program's own constants return early, since their buffer isn't one whose description can
  // be looked up in the resources.
  if (isProgramsOwn) {
    a.program.readsOwnConstants = true;
    SetBytes(a, kWordSize * count, word);
    return word;
  }
  const ResourceInfo& buffer = a.cfg->resources.Get(how.resource);
  // Typed buffers keep the client's format. A raw or structured one that fills two channels gets
  // format 30 and reads 8 bytes.
  if (count > 1 && (buffer.isRaw || buffer.stride != 0)) SetWordFormat(a, count, word);
  SetBytes(a, kWordSize * count, word);
  return word;
}

// ---- UAVs ----

// The buffer in which exports leave what they found.
int32_t ReturnBufferOf(const MachineAssembler& a, int uav) {
  // Without the global buffer, the return buffer is the neighbour of the UAV's own number,
  // matching the steps of two in ResourceOfUav.
  constexpr int32_t kFirst = 155, kGlobal = 165, kShorts = 6, kBytes = 7, kOtherTexels = 5;
  constexpr int32_t kByFormat[] = {kOtherTexels, 3, 2, kOtherTexels, 4, 1};
  const SCDovrCompileState& client = *a.chip.client;
  const bool clientSays = a.OptionIsOn(sc::SCFLAG_CLIENT_UAV_RESOURCES);
  if (!a.OptionIsOn(sc::SCFLAG_GLOBAL_RETURN_BUFFER))
    return clientSays ? static_cast<int32_t>(client.dynamicUavResourceConsts[uav]) + 1 : kFirst + 2 * uav;
  const uav_info& info = a.cfg->uavs.Get(uav);
  // Guards the table: formats outside it fall back to kOtherTexels.
  const bool isKnown = info.format >= 0 && info.format < static_cast<int32_t>(std::size(kByFormat));
  const int32_t group = ReturnGroupOf(uav);
  // The group of the UAV goes before its kind, and the kind before its format. A typed UAV of
  // group 0 with format 1 gets number 3, thus resource 168 unless the client gives its own.
  const int32_t number = group != 0                     ? (group == 1 ? kShorts : kBytes)
                         : info.kind != uav_info::Typed ? 0
                         : isKnown                      ? kByFormat[info.format]
                                                        : kOtherTexels;
  return clientSays ? static_cast<int32_t>(client.dynamicUavGlobalRtnBufConsts[number]) : kGlobal + number;
}

FetchWord LoadUav(MachineAssembler& a, const IRInst* inst) {
  constexpr int32_t kWordSize = 4;
  const UavPayload& how = inst->Data<UavPayload>();
  const bool isReturned = inst->op() == IrRbufLoad;
  // Elements of several words have cached constants of their own, by half their size: 2 words use
  // list 1, and 4 words list 2. ResourceOfUav reads list 0.
  const int32_t buffer =
      isReturned ? ReturnBufferOf(a, how.uav)
      : how.elementWords > 1
          ? static_cast<int32_t>(a.chip.client->cachedResourceConsts[how.elementWords / 2][how.uav])
          : ResourceOfUav(a.cfg, how.uav, how.cachedResourceLoad);
  FetchWord word = NewBufferFetch(a, inst, 2, buffer);
  if (how.resourceInRegister) a.flow.encode.Set(word, VBufferIndexMode, 1 + kResourceIndex);
  SetDestination(a, inst, how.swizzle, word);
  // At least the whole element is read, even if the swizzle takes less of it.
  const int count = std::max<int>(how.elementWords, CountWords(a.flow.encode, word));
  const uav_info& uav = a.cfg->uavs.Get(how.uav);
  if (count > 1 && uav.kind != uav_info::Typed) SetWordFormat(a, count, word);
  SetBytes(a, kWordSize * count, word);
  a.NoteUavs(how, &a.program.uavs);
  // The remainder is taken before the shift, so UAV 33 shares bit 1.
  if (how.cachedResourceLoad) a.program.cachedUavs |= 1u << how.uav % 32;
  return word;
}

// ---- memory without a buffer ----

// Of the memory that chips before Marb have for all UAVs, and where patches may lie.
FetchWord LoadWords(const MachineAssembler& a, const IRInst* inst, int addressInput,
                    SwizzleOrMaskInfo swizzle) {
  constexpr int32_t kFourWords = 3;
  const Encoder& encode = a.flow.encode;
  const RegisterOperand address = RegisterOperandOf(a, inst, addressInput);
  // A number other than zero selects a reduction read of that size. It takes the four-word format
  // and is never coalesced, while a scatter read fits its format to the channels that are read.
  const int32_t kept = a.KeptElementsFor(inst);
  FetchWord word = NewFetch(encode);
  encode.Set(word, VtxInst, kMemoryInst);
  encode.Set(word, MemOp, kept != 0 ? ReadReduction : ReadScatter);
  encode.Set(word, MemArraySize, kept);
  // Sizes are stored less one, so 3 stands for four words.
  encode.Set(word, MrElemSize, kFourWords);
  encode.Set(word, MrUncached, 1);
  encode.Set(word, MrIndexed, 1);
  encode.Set(word, MrSrcGpr, address.gpr);
  encode.Set(word, MrSrcSelX, address.selects[0]);
  if (!a.HasUavs()) encode.Set(word, MrMemReqSize, 1);
  SetDestination(a, inst, swizzle, word);
  // Counts the selects that SetDestination has just put into the word, so it can't be moved before
  // that call.
  encode.Set(word, MrDataFormat, kFormats[kept != 0 ? 3 : std::max(1, CountWords(encode, word)) - 1]);
  encode.Set(word, MrMegaFetch, 1);
  if (kept == 0 && IsCoalesced(a, word)) encode.Set(word, MrCoalescedRead, 1);
  return word;
}

FetchWord LoadScratch(MachineAssembler& a, const IRInst* inst) {
  constexpr int32_t kFourWords = 3, kFourFloats = 35;
  const Encoder& encode = a.flow.encode;
  // The element has a fixed number and perhaps a register that is added as an index. A negative
  // register means that there is none, and the index fields stay unset.
  const ScratchElement element = ScratchElementOf(a, inst, inst->GetParm(1));
  FetchWord word = NewFetch(encode);
  encode.Set(word, VtxInst, kMemoryInst);
  encode.Set(word, MemOp, ReadScratch);
  encode.Set(word, MrElemSize, kFourWords);
  encode.Set(word, MrUncached, 1);
  encode.Set(word, MemArrayBase, element.number);
  // The last entry of scratchStarts is the size of the whole area, and the word takes it less one.
  encode.Set(word, MemArraySize, a.scratchStarts.back() - 1);
  if (element.indexGpr >= 0) {
    encode.Set(word, MrIndexed, 1);
    encode.Set(word, MrSrcGpr, element.indexGpr);
    encode.Set(word, MrSrcSelX, element.indexChannel);
  }
  if (a.chip.facts.generation < Generation::Marb) encode.Set(word, MrMemReqSize, 1);
  encode.Set(word, MrDataFormat, kFourFloats);
  encode.Set(word, MrMegaFetch, 1);
  SetDestination(a, inst, inst->Data<MemoryPayload>().swizzle, word);
  return word;
}

}  // namespace

// Picks the encoder by the slot of the instruction. The encoders called here give back one word,
// apart from texture fetches, which get the clause and append to it themselves.
void AppendFetch(MachineAssembler& a, const IRInst* inst, std::vector<FetchWord>& clause) {
  switch (inst->info->shape.slot) {
    case AsmSlot::MemLoad:
      return clause.push_back(LoadConstants(a, inst));
    case AsmSlot::MemLoadViaVtxFetch:
      return clause.push_back(LoadScratch(a, inst));
    case AsmSlot::UavOrRbufLoad:
      // Where the chip has no UAVs as buffers, the same load is a read of plain memory. In both
      // cases input 2 is the address.
      return clause.push_back(a.HasUavs() ? LoadUav(a, inst)
                                          : LoadWords(a, inst, 2, inst->Data<UavPayload>().swizzle));
    case AsmSlot::TextureFetch:
      return AppendTextureFetch(a, inst, clause);
    case AsmSlot::VertexFetch:
      return clause.push_back(LoadBuffer(a, inst));
    case AsmSlot::DSStore:
      return clause.push_back(StoreInOwnMemory(a, inst));
    case AsmSlot::DSLoad:
      return clause.push_back(LoadFromOwner(a, inst));
    case AsmSlot::GdsOp:
      return clause.push_back(AccessDataShare(a, inst));
    default:
      a.InternalError();
  }
}

}  // namespace ilc
