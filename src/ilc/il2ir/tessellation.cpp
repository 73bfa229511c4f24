// Hull programs, which make control points and constants for the patches that they get, and domain programs,
// which read them.
//
// Both lie in the memory of a group: first the points that the group's patches come with, then those that its
// program makes, then the constants of each patch. What lies where follows from the client's sizes and from
// what the program declares, so the places are registers that get their values in the program's entry, when
// it has been read.
//
// The client may also want the new points and constants in a memory outside the chip, at the same places.
// There the domain program finds them: always, or when the patches become so many vertices that groups of
// other parts of the chip shall help. The first word behind the constants counts for that.
#include <algorithm>

#include "ilc/il2ir/translator.h"

namespace ilc::il2ir {

using namespace kivil;

namespace {

constexpr int32_t kSlotBytes = 16;  // an element with its four channels

// The tessellator's factors of a patch, by its domain: lines, triangles, quads.
constexpr int32_t kEdges[] = {2, 3, 4}, kFactors[] = {2, 4, 6};

bool IsInside(uint32_t usage) { return usage == 22; }
bool IsFactor(uint32_t usage) { return usage >= 21 && usage <= 24; }

constexpr int32_t kJoinPhase = 3;
constexpr uint32_t kOtherConstant = 4;  // beside the kinds of factors

int FirstDeclaredChannel(const Destination& output) {
  const auto* channel = std::find(std::begin(output.write), std::end(output.write), Destination::Value);
  return channel == std::end(output.write) ? 0 : static_cast<int>(channel - output.write);
}

int32_t Known(const Value& value) { return static_cast<int32_t>(value.literal[0].value); }

}  // namespace

Value Translator::PatchPlace(PatchArea area) {
  VRegInfo*& place = patchPlaces_[static_cast<size_t>(area)];
  if (!place) place = emit.Temp();
  return Value(place).Channel(0);
}

Value Translator::Multiply(const Value& a, const Value& b) {
  return emit.Compute(chip.facts.signed24BitMultiply ? IrMulInt24 : IrMulLowInt, {a, b}).Channel(0);
}

// ---- reading ----

// An element of a control point, or a constant of the patch.
Value Translator::ReadPatch(const Source& source) {
  const bool isHull = cfg->shaderType == ShaderType::Hull;
  const bool isConstant = source.file == RegisterFile::PatchConst;
  const bool isOwn = isHull && source.file == RegisterFile::OutputControlPoint;
  const Value first = IndexValue(source.index, source.number() + static_cast<int32_t>(source.index.offset));
  const Value element =
      isConstant
          ? first
          : IndexValue(source.second, source.second.number + static_cast<int32_t>(source.second.offset));
  Value address = PatchPlace(isConstant         ? PatchArea::Constants
                             : isHull && !isOwn ? PatchArea::InputPoints
                                                : PatchArea::OutputPoints);
  if (!isConstant && (first.reg || Known(first) != 0)) {
    const Value stride = PatchPlace(isHull && !isOwn ? PatchArea::InputStride : PatchArea::OutputStride);
    address = emit.Emit(IrAddInt, {address, Multiply(first.Channel(0), stride)}).Channel(0);
  }
  int32_t offset = 0;
  if (element.reg)
    address =
        emit.Emit(IrAddInt, {address, emit.Emit(IrLshlInt, {element.Channel(0), 4}).Channel(0)}).Channel(0);
  else
    offset = kSlotBytes * Known(element);
  if (offset < 0 || offset >= kSlotBytes * InputUsage::kUnknown)
    Fail(sc::SCERR_BAD_PROGRAM, "a patch has no such element");

  const auto indexOf = [](const Value& index) { return index.reg ? InputUsage::kUnknown : Known(index); };
  const InputUsage::Kind kind = isConstant         ? InputUsage::PatchConstant
                                : isHull && !isOwn ? InputUsage::InputPoint
                                                   : InputUsage::OutputPoint;
  const int32_t usage = cfg->FindInputUsage({kind, indexOf(first), isConstant ? 0 : indexOf(element)});
  if (isHull) {
    cfg->tessellation.readsOwn |= isOwn || isConstant;
    return LoadFromGroup(address, offset, usage, emit.Temp());
  }
  return LoadFromPatch(address, offset, usage);
}

// For a domain program, out of the memory where the patches lie.
Value Translator::LoadFromPatch(const Value& address, int32_t offset, int32_t usage) {
  const PatchMemory memory = cfg->tessellation.client.memory;
  VRegInfo* result = emit.Temp();
  if (memory == PatchMemory::Group) return LoadFromGroup(address, offset, usage, result);
  if (memory == PatchMemory::Either) {
    IRInst* test = emit.Make(IrCmp1D, nullptr, {PatchPlace(PatchArea::IsOutside)});
    test->Data<ComparePayload>().relation = RelIntEq;
    flow.OpenIf(test);
    LoadFromGroup(address, offset, usage, result);
    flow.Else();
  }
  IRInst* load = emit.Make(IrFetchVertex, result, {address});
  load->Data<FetchPayload>().offset = offset;
  load->Data<FetchPayload>().usage = usage;
  emit.Append(load);
  if (memory == PatchMemory::Either) flow.CloseIf();
  return Value(result);
}

Value Translator::LoadFromGroup(const Value& address, int32_t offset, int32_t usage, VRegInfo* result) {
  for (int c = 0; c < 4; ++c) {
    IRInst* load = emit.Make(IrLDSRead, Result(result, ScalarMask[c]), {address});
    load->Data<LdsPayload>().offset = offset + 4 * c;
    load->Data<LdsPayload>().usage = usage;
    AddMemory(load, Register(RegLDS));
    emit.Append(load);
  }
  return Value(result);
}

// ---- patches without points ----

// In the client's buffer: the number of the first factor among a patch's constants.
constexpr int32_t kFirstFactor = 2;

void Translator::SkipEmptyPatches() {
  if (!cfg->compiler->OptFlagIsOn(sc::SCFLAG_SKIP_EMPTY_PATCHES) || chip.facts.generation != Generation::PD)
    return;
  skipsEmptyPatches_ = isInPatch_ = true;
  const Value first = LoadConstant(cfg->tessellation.client.buffer, kFirstFactor).Channel(0);
  const Value offset = emit.Emit(IrLshlInt, {first, 4}).Channel(0);
  const Value address = emit.Emit(IrAddInt, {PatchPlace(PatchArea::Constants), offset}).Channel(0);
  IRInst* test = emit.Make(IrCmp1D, nullptr, {LoadFromPatch(address, 0, 0).Channel(0)});
  test->Data<ComparePayload>().relation = RelIntNe;
  flow.OpenIf(test);
  // What the program doesn't write of the position.
  Value origin(0.0f);
  origin.literal[3] = Konst::OfFloat(1.0f);
  emit.Emit(IrMovFloat, FindOutput(RegEP, 0).value, {origin});
}

void Translator::EndOfPatches() {
  constexpr auto kNoNumber = static_cast<int32_t>(0xFFE00000);
  if (!std::exchange(isInPatch_, false)) return;
  flow.Else();
  emit.Emit(IrMovFloat, FindOutput(RegEP, 0).value, {kNoNumber});
  flow.CloseIf();
}

// ---- writing ----

IRInst* Translator::StoreInGroup(const Value& address, int32_t offset, const Value& value, int channel) {
  IRInst* store = emit.Make(IrLDSWrite, Register(RegLDS), {address, value.Channel(channel)});
  store->Data<LdsPayload>().offset = offset;
  store->Mark(InstRoot);
  emit.Append(store);
  return store;
}

void Translator::StoreOutside(const Value& address, int32_t offset, const Value& value,
                              SwizzleOrMaskInfo mask) {
  VRegInfo* memory = Register(RegG);
  IRInst* store = emit.Make(IrExportRing, Result(memory, mask), {value});
  SetSource(store, store->AddInput(), address);
  SetSource(store, store->AddInput(), Value(memory).Channel(0));
  store->Data<InterfacePayload>().type = RegG;
  store->Data<InterfacePayload>().number = offset;
  emit.Append(store);
}

// What a hull program writes is there at once, for its own later phases.
void Translator::StoreHullOutput(const Destination& destination, VRegInfo* value, SwizzleOrMaskInfo mask) {
  TessellationInfo& tessellation = cfg->tessellation;
  const bool isConstant = phase_ > 1 || destination.file == RegisterFile::PatchConst;
  const int32_t slot = destination.number() + static_cast<int32_t>(destination.index.offset);
  const Value element = IndexValue(destination.index, slot);
  if (slot < 0 || slot >= InputUsage::kUnknown) Fail(sc::SCERR_BAD_PROGRAM, "a patch has no such output");
  int32_t& slots = isConstant ? tessellation.constantSlots : tessellation.pointSlots;
  slots = std::max(slots, slot + 1);

  Value address = PatchPlace(isConstant ? PatchArea::Constants : PatchArea::OutputPoints);
  if (!isConstant) address = emit.Emit(IrAddInt, {address, PatchPlace(PatchArea::OwnPoint)}).Channel(0);
  int32_t offset = kSlotBytes * slot;
  if (element.reg) {
    address = emit.Emit(IrAddInt, {address, emit.Emit(IrLshlInt, {element, 4}).Channel(0)}).Channel(0);
    offset = 0;
  }
  for (int c = 0; c < 4; ++c)
    if (mask[c] == kWritten) groupStores_.push_back(StoreInGroup(address, offset + 4 * c, Value(value), c));
  if (tessellation.client.memory == PatchMemory::Outside) StoreOutside(address, offset, Value(value), mask);
  if (!isConstant) return;

  for (const Factors& factors : factors_)
    if (factors.first >= 0 && mask[factors.channel] == kWritten)
      StoreFactor(factors, element.Channel(0), Value(value).Channel(factors.channel));
}

// Stores for the tessellator what is a factor. An index may also lead to another constant of its phase.
void Translator::StoreFactor(const Factors& factors, const Value& number, const Value& value) {
  const bool isKnown = !number.reg;
  if (isKnown && (Known(number) < factors.first || Known(number) > factors.last)) return;
  if (!isKnown && phaseConstants_ != 0 && !(phaseConstants_ & factors.kind)) return;
  const bool mayBeOther = !isKnown && phaseConstants_ != factors.kind;
  if (mayBeOther) {
    const Value isFactor =
        emit.Emit(IrSetGTUint, {factors.last - factors.first + 1, Add(number, -factors.first)});
    IRInst* test = emit.Make(IrCmp1D, nullptr, {isFactor.Channel(0)});
    test->Data<ComparePayload>().relation = RelIntNe;
    flow.OpenIf(test);
  }
  const Value own = chip.IsPDFamily() ? emit.Emit(IrLshlInt, {number, 2}).Channel(0)
                                      : Multiply(number, PatchPlace(PatchArea::FactorStride));
  WriteFactor(emit.Emit(IrAddInt, {PatchPlace(factors.area), own}), value);
  if (cfg->tessellation.client.memory == PatchMemory::Either)
    emit.Emit(IrAddFloat, Result(FactorSum(), ScalarMask[0]), {Value(FactorSum()), value});
  if (mayBeOther) flow.CloseIf();
}

void Translator::WriteFactor(const Value& address, const Value& value) {
  VRegInfo* pair = emit.Temp();
  emit.Emit(IrMovFloat, Result(pair, ScalarMask[0]), {address.Channel(0)});
  emit.Emit(IrMovFloat, Result(pair, ScalarMask[1]), {value.Channel(0)});
  emit.Emit(IrTfWrite, Result(Register(RegTF_BUF), ScalarMask[0]), {Value(pair)});
}

VRegInfo* Translator::FactorSum() {
  if (!factorSum_) factorSum_ = emit.Temp();
  return factorSum_;
}

void Translator::DeclareHullOutput(const Statement& statement) {
  const Destination& output = statement.destinations[0];
  const uint32_t usage = statement.field(16, 5);
  const bool isConstant = phase_ > 1 || output.file == RegisterFile::PatchConst;
  TessellationInfo& tessellation = cfg->tessellation;
  int32_t& slots = isConstant ? tessellation.constantSlots : tessellation.pointSlots;
  slots = std::max(slots, output.number() + 1);
  if (!isConstant) return;
  Factors& factors = factors_[IsInside(usage)];
  phaseConstants_ |= IsFactor(usage) ? factors.kind : kOtherConstant;
  if (!IsFactor(usage)) return;
  const int32_t number = output.number();
  if (factors.first < 0) factors.channel = FirstDeclaredChannel(output);
  factors.first = factors.first < 0 ? number : std::min(factors.first, number);
  factors.last = std::max(factors.last, number);
}

// ---- phases ----

namespace {

IRInst* IsLess(Translator& t, const Value& a, const Value& b) {
  const Value isLess = t.emit.Emit(IrSetGTInt, {b, a});
  IRInst* test = t.emit.Make(IrCmp1D, nullptr, {isLess.Channel(0)});
  test->Data<ComparePayload>().relation = RelIntNe;
  return test;
}

}  // namespace

// The lanes of a patch wait for each other, and see what all have written.
void Translator::JoinPatchLanes() {
  VRegInfo* memory = Register(RegLDS);
  IRInst* fence = emit.Make(IrFence, Register(RegF_T), {});
  fence->Data<FencePayload>().threads = fence->Data<FencePayload>().lds = true;
  AddMemory(fence, memory);
  flow.Barrier(fence);
  emit.Emit(IrProjection, Result(memory), {Value(Register(RegF_T))});
}

// The first phase makes control points, one for each lane of a patch. In the others the lanes share the
// instances.
void Translator::BeginPhase(int32_t kind, int32_t instances) {
  TessellationInfo& tessellation = cfg->tessellation;
  const int32_t before = std::exchange(phase_, kind);
  phaseConstants_ = 0;
  if (kind == 1) return;
  // Only what the first phase makes takes more than one lane.
  tessellation.threads = tessellation.pointSlots > 0 ? std::max(tessellation.outputPoints, 1) : 1;
  const bool mayReadLast = before != kind || kind == kJoinPhase;
  if (before != 0 && mayReadLast && tessellation.threads > 1) JoinPatchLanes();
  phaseInstances_ = std::max(instances, 1);
  const int32_t lanes = tessellation.threads;
  emit.Emit(IrMovFloat, Result(Register(RegPHASE_IID), ScalarMask[0]),
            {lanes > 1 ? Value(Register(RegOCP_ID)).Channel(0) : Value(0)});
  if (phaseInstances_ > lanes) flow.OpenLoop(emit.Make(IrWhileStart, nullptr, {}));
  if (phaseInstances_ > lanes || phaseInstances_ % lanes != 0)
    flow.OpenIf(IsLess(*this, Value(Register(RegPHASE_IID)).Channel(0), phaseInstances_));
}

void Translator::EndPhase() {
  if (phase_ <= 1) return;
  const int32_t lanes = cfg->tessellation.threads;
  VRegInfo* instance = Register(RegPHASE_IID);
  if (phaseInstances_ > lanes) {
    emit.Emit(IrAddInt, Result(instance, ScalarMask[0]), {Value(instance).Channel(0), lanes});
    flow.Else();
    flow.Break();
    flow.CloseIf();
    flow.CloseLoop();
  } else if (phaseInstances_ % lanes != 0) {
    flow.CloseIf();
  }
}

// ---- the end of a hull program ----

// What has to be told the tessellator, and brought out of the chip.
void Translator::FinishHull() {
  TessellationInfo& tessellation = cfg->tessellation;
  const PatchMemory memory = tessellation.client.memory;
  if (tessellation.pointSlots > 0) tessellation.threads = std::max(tessellation.outputPoints, 1);
  if (memory == PatchMemory::Group) return;
  // Nobody looks for them in the group then.
  for (IRInst* store : groupStores_)
    if (memory == PatchMemory::Outside && !tessellation.readsOwn && store->block) store->Kill();
  constexpr int32_t kIsOutside = INT32_MIN;
  const Value patch = Value(Register(RegPD)).Channel(1), lane = Value(Register(RegOCP_ID)).Channel(0);
  const Value isFirst = emit.Emit(IrOrInt, {patch, lane}).Channel(0);
  const auto openIf = [&](const Value& value, RelOp relation) {
    IRInst* test = emit.Make(IrCmp1D, nullptr, {value});
    test->Data<ComparePayload>().relation = relation;
    flow.OpenIf(test);
  };
  Value control(kIsOutside);
  if (memory == PatchMemory::Either) {
    const Value counter = PatchPlace(PatchArea::End);
    openIf(isFirst, RelIntEq);
    StoreInGroup(counter, 0, 0, 0);
    flow.CloseIf();
    JoinPatchLanes();
    const Value rounded = emit.Compute(IrRoundNearestEven, {Value(FactorSum()).Channel(0)});
    const Value own = emit.Compute(IrF2UInt, {rounded.Channel(0)});
    emit.Emit(IrLDSAdd, Register(RegLDS), {counter, own.Channel(0)});
    JoinPatchLanes();
    VRegInfo* sum = emit.Temp();
    IRInst* load = emit.Make(IrLDSRead, Result(sum, ScalarMask[0]), {counter});
    AddMemory(load, Register(RegLDS));
    emit.Append(load);
    const Value count = emit.Compute(IrUInt2F, {Value(sum).Channel(0)});
    const Value isMore =
        emit.Emit(IrSetGTDx10, {count.Channel(0), PatchPlace(PatchArea::Threshold)}).Channel(0);
    control = emit.Emit(IrAndInt, {isMore, kIsOutside}).Channel(0);
    openIf(isMore, RelIntNe);
    CopyOutside();
    flow.CloseIf();
  }
  openIf(isFirst, RelIntEq);
  if (chip.IsPDFamily())
    WriteFactor(0, control);
  else  // where the buffer of factors begins, and the patches outside
    WriteFactor(Value(Register(RegPD)).Channel(3),
                emit.Emit(IrOrInt, {Value(Register(RegPD, 1)).Channel(0), control}));
  flow.CloseIf();
}

// All lanes of the group copy the points and constants that were made, an element at a time.
void Translator::CopyOutside() {
  TessellationInfo& tessellation = cfg->tessellation;
  const Value lane = Value(Register(RegOCP_ID)).Channel(0), patch = Value(Register(RegPD)).Channel(1);
  const int32_t lanes = tessellation.threads;
  VRegInfo* place = emit.Temp();
  const Value number = emit.Emit(IrAddInt, {Multiply(patch, lanes), lane}).Channel(0);
  const Value own = emit.Emit(IrLshlInt, {number, 4}).Channel(0);
  emit.Emit(IrAddInt, Result(place, ScalarMask[0]), {PatchPlace(PatchArea::FirstOutput), own});
  const Value step = Multiply(PatchPlace(PatchArea::Patches), kSlotBytes * lanes);
  flow.OpenLoop(emit.Make(IrWhileStart, nullptr, {}));
  flow.OpenIf(IsLess(*this, Value(place).Channel(0), PatchPlace(PatchArea::End)));
  VRegInfo* element = emit.Temp();
  LoadFromGroup(Value(place).Channel(0), 0, 0, element);
  StoreOutside(Value(place).Channel(0), 0, Value(element), kWriteAll);
  emit.Emit(IrAddInt, Result(place, ScalarMask[0]), {Value(place).Channel(0), step});
  flow.Else();
  flow.Break();
  flow.CloseIf();
  flow.CloseLoop();
}

// ---- what lies where ----

Value Translator::Add(const Value& a, const Value& b) { return emit.Emit(IrAddInt, {a, b}).Channel(0); }

// Only what the program reads is computed.
void Translator::SetPatchPlace(PatchArea area, const Value& value) {
  if (VRegInfo* place = patchPlaces_[static_cast<size_t>(area)])
    emit.Emit(IrMovFloat, Result(place, ScalarMask[0]), {value});
}

Value Translator::LoadSize(const TessellationClient::Place& place) {
  return LoadConstant(cfg->tessellation.client.buffer, place.element).Channel(place.channel);
}

void Translator::LayOutPatches() {
  if (std::none_of(std::begin(patchPlaces_), std::end(patchPlaces_), [](VRegInfo* place) { return place; }) &&
      !factorSum_)
    return;
  if (cfg->tessellation.client.buffer < 0)
    Fail(sc::SCERR_BAD_PROGRAM, "the client doesn't tell the sizes of patches");
  emit.block = cfg->entry;
  if (factorSum_) emit.Emit(IrMovFloat, Result(factorSum_, ScalarMask[0]), {0.0f});
  if (cfg->shaderType == ShaderType::Domain)
    LayOutPatch();
  else
    LayOutPatchesOfGroup();
  emit.block = nullptr;
}

// The one that a domain program has vertices of.
void Translator::LayOutPatch() {
  const TessellationClient& client = cfg->tessellation.client;
  Value patch = Value(Register(RegPD)).Channel(2);
  if (client.memory != PatchMemory::Group) patch = emit.Emit(IrAndInt, {patch, INT32_MAX}).Channel(0);
  SetPatchPlace(PatchArea::OutputStride, LoadSize(client.pointStride));
  SetPatchPlace(PatchArea::OutputPoints,
                Add(LoadSize(client.points), Multiply(patch, LoadSize(client.patchSize))));
  SetPatchPlace(PatchArea::Constants,
                Add(LoadSize(client.constants), Multiply(patch, LoadSize(client.constantSize))));
  if (IsPlaceRead(PatchArea::PrimitiveId)) {
    const Value place = PlaceOfId(LoadPatchNumbers(), patch);
    SetPatchPlace(PatchArea::PrimitiveId, LoadFromGroup(place, 0, 0, emit.Temp()).Channel(0));
  }
  if (IsPlaceRead(PatchArea::IsOutside))
    SetPatchPlace(PatchArea::IsOutside,
                  chip.IsPDFamily()
                      ? Value(Register(RegPD, 2)).Channel(2)
                      : emit.Emit(IrAndInt, {Value(Register(RegPD)).Channel(2), INT32_MIN}).Channel(0));
}

// Lays out the patches that a hull program gets and makes.
void Translator::LayOutPatchesOfGroup() {
  const TessellationInfo& tessellation = cfg->tessellation;
  const TessellationClient& client = tessellation.client;
  if (tessellation.domain < 0 || tessellation.domain >= 3)
    Fail(sc::SCERR_BAD_PROGRAM, "there is no such domain");
  const Value patch = Value(Register(RegPD)).Channel(1), patches = LoadSize(client.patches),
              inputStride = LoadSize(client.inputStride),
              inputSize = Multiply(inputStride, tessellation.inputPoints),
              firstOutput = Multiply(patches, inputSize);
  const int32_t outputStride = kSlotBytes * tessellation.pointSlots,
                outputSize = outputStride * tessellation.outputPoints,
                constantSize = kSlotBytes * tessellation.constantSlots;
  const Value firstConstant = Add(firstOutput, Multiply(patches, outputSize));
  SetPatchPlace(PatchArea::InputStride, inputStride);
  SetPatchPlace(PatchArea::InputPoints, Multiply(patch, inputSize));
  SetPatchPlace(PatchArea::Patches, patches);
  SetPatchPlace(PatchArea::FirstOutput, firstOutput);
  SetPatchPlace(PatchArea::OutputStride, outputStride);
  SetPatchPlace(PatchArea::OutputPoints, Add(firstOutput, Multiply(patch, outputSize)));
  SetPatchPlace(PatchArea::OwnPoint, Multiply(Value(Register(RegOCP_ID)).Channel(0), outputStride));
  SetPatchPlace(PatchArea::Constants, Add(firstConstant, Multiply(patch, constantSize)));
  SetPatchPlace(PatchArea::End, Add(firstConstant, Multiply(patches, constantSize)));
  if (IsPlaceRead(PatchArea::Threshold)) SetPatchPlace(PatchArea::Threshold, LoadSize(client.threshold));
  LayOutFactors(patch, patches);
}

// The tessellator's buffer begins with a word about the whole group, if patches may lie outside.
void Translator::LayOutFactors(const Value& patch, const Value& patches) {
  const TessellationInfo& tessellation = cfg->tessellation;
  const int32_t begin = tessellation.client.memory == PatchMemory::Group ? 0 : 4;
  Value factors = Add(Multiply(patch, 4 * kFactors[tessellation.domain]), begin), stride(4);
  if (!chip.IsPDFamily()) {
    // The buffer is that of many groups. Of small patches it has the first factors of all, then the second
    // ones.
    constexpr int32_t kFewThreads = 3;
    if (tessellation.threads <= kFewThreads) {
      factors = Add(Multiply(patch, 4), begin);
      stride = Multiply(patches, 4);
    }
    factors = Add(factors, Value(Register(RegPD)).Channel(3));
    SetPatchPlace(PatchArea::FactorStride, stride);
  }
  SetPatchPlace(PatchArea::EdgeFactors, Add(factors, Multiply(stride, -std::max(factors_[0].first, 0))));
  SetPatchPlace(PatchArea::InsideFactors,
                Add(factors, Multiply(stride, kEdges[tessellation.domain] - std::max(factors_[1].first, 0))));
}

namespace {

void BeginPhase(Translator& t, const Statement& statement) {
  if (t.cfg->shaderType != ShaderType::Hull) t.Unsupported(statement);
  const int32_t kind = statement.opcode == il_hs_cp_phase ? 1 : statement.opcode == il_hs_fork_phase ? 2 : 3;
  t.BeginPhase(kind, static_cast<int32_t>(statement.control()));
}
void EndPhase(Translator& t, const Statement&) { t.EndPhase(); }

constexpr Handler kRows[] = {
    {il_hs_cp_phase, BeginPhase},
    {il_hs_fork_phase, BeginPhase},
    {il_hs_join_phase, BeginPhase},
    {il_endphase, EndPhase},
};

}  // namespace

const Handlers kTessellationHandlers = kRows;

}  // namespace ilc::il2ir
