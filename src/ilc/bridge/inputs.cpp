/*
 * Works out which descriptors, tables, constants and hardware registers a program reads, gives
 * them places in user data, and defines the registers at the main entry. The constructor does this
 * once: a scan of the instructions fills data_ and the needs flags, places are assigned, and
 * nextScalar_ then numbers the scalar registers one after another. Later queries take a builder
 * and emit their loads there. They start from a register value kept in an item and go through
 * extended tables or descriptor tables where necessary. Most queries look up what the scan asked
 * for, and raise SCERR_USER_DATA when it has no place.
 */
#include "ilc/bridge/inputs.h"

#include <functional>

#include "ilc/chip/usage.h"
#include "sc/ir/inst_classes.h"
#include "sc/target/target_info.h"

namespace ilc {

using namespace sc;

// The order of the steps is fixed. Scalars are numbered as user data, then ids or stage inputs,
// then the wave order, then the scratch offset, and each step takes nextScalar_ where the one
// before left it.
Inputs::Inputs(CFG* il, SCCFG* graph, SCShaderInfo* info, const BlockMap& blocks)
    : il_(il),
      graph_(graph),
      info_(info),
      start_(il->compiler),
      data_(&il->compiler->passArena),
      stage_(il, graph, info),
      scratchPlaces_(&il->compiler->passArena),
      privatePlaces_(&il->compiler->passArena) {
  start_.AtEnd(graph->GetMainEntry());
  for (const Block* block : blocks.order())
    for (const IRInst* inst : block->insts) LookAt(inst);
  // Has to precede PlaceUserData, because it can still ask for the stream-out buffers, the ring
  // size and the internal table.
  LayOutScratch();
  PlaceUserData();
  DefineUserData();
  constexpr uint32_t kParameters = 44;
  // InternalBuffer reads the internal table through its defined value, so this can't move above
  // DefineUserData. Dword 44 is byte 176 of the table.
  if (info->IsPixelShader() && info->OffchipPC())
    stage_.SetParameterRing(InternalBuffer(kParameters, start_));
  if (info->IsComputeShader())
    DefineIds(static_cast<SCShaderInfoCS*>(info));
  else
    stage_.Define(start_, nextScalar_);
  // The flag in info and the register belong together: the flag is set exactly when a scalar is
  // taken for the wave order.
  if (needsWaveOrder_) {
    (info->IsComputeShader() ? info->readsWorkgroupInfo : info->readsWaveCount) = true;
    waveOrder_ = start_.merge(SCREG_STEMP, {SystemInput(SCREG_S_FIX, nextScalar_++)});
  }
  DefineScratch();
  // nextScalar_ is one past the highest scalar in use, which makes it the count. DefineScratch may
  // still take one, so this stays last.
  info_->RaiseSgprCount(static_cast<uint32_t>(nextScalar_));
}

// ---- what the program needs ----

namespace {

constexpr uint32_t kBufferDwords = 4;
constexpr uint32_t kImageDwords = 8;
constexpr uint32_t kSamplerDwords = 4;

// Only typed UAVs that aren't texture buffers are images with eight dwords; the other kinds make
// do with a buffer's four.
uint32_t DwordsOf(const uav_info& uav) {
  return uav.kind == uav_info::Typed && uav.textureType != TextureBuffer ? kImageDwords : kBufferDwords;
}

}  // namespace

// Four dwords need both a plain 1D or 2D texture and the client's flag. Any other type gets eight,
// whatever the flag says.
uint32_t Inputs::ImageDwords(int32_t textureType) const {
  const bool isPlane = textureType == Texture1d || textureType == Texture2d;
  return isPlane && info_->client().stageFlags & SCCLIENT_SHORT_PLANES ? kBufferDwords : kImageDwords;
}

// The last dword of an image's descriptor may be left out.
uint32_t Inputs::DwordsHandedOver(uint32_t dwords) const {
  // Four-dword descriptors pass through unchanged. When an image is handed over short, Descriptor
  // puts a zero in place of the missing dword.
  return dwords == kImageDwords ? ImmedUserDataDWSize(SC_INTF_RESOURCE, HasShortImages()) : dwords;
}

// A limit of 0 means that there are no internal resources. With a limit of 128, resource 130 is
// internal and has number 2 in its own table.
bool Inputs::IsInternal(uint32_t resource) const {
  const uint32_t limit = info_->client().apiResourceLimit;
  return limit != 0 && resource >= limit;
}

// Channels is a mask with bit 0 for x, so 5 means x and z. The flags only accumulate over the
// scan, and DefineIds turns them into registers afterwards.
void Inputs::LookAtRegister(RegType type, uint32_t channels) {
  for (int dim = 0; dim < 3; ++dim) {
    const bool isUsed = channels >> dim & 1;
    needsWorkitemId_[dim] |= isUsed && type == RegI_TID;
    needsGroupId_[dim] |= isUsed && type == RegT_BID;
  }
}

void Inputs::LookAtConstants(const IRInst* load) {
  const IRInst* buffer = load->GetParm(1);
  // Without a buffer number that is known now, any buffer may be meant, so the whole table is
  // needed.
  if (!buffer || buffer->op() == IrSetCFIndex) return data_.NeedTable(SC_INTF_CONST_BUFFER);
  const auto number = static_cast<uint32_t>(buffer->destNumber);
  SCInterfaceIdDescriptor* item = data_.Need(SC_INTF_CONST_BUFFER, number, kBufferDwords);
  // A single constant register is handed over by itself.
  constexpr uint32_t kConstantRegisters = 256;
  Konst index;
  // The element is the constant index plus the load's own offset: index 10 with offset 2 is
  // element 12. A negative sum wraps to a large unsigned number, fails the limit below, and falls
  // back to the descriptor.
  if (buffer->destNumber == il_->buffers.constantRegisters &&
      SrcIsDuplicatedConst(load, 2, kWriteAll, &index)) {
    const uint32_t element = index.value + static_cast<uint32_t>(load->Data<MemoryPayload>().offset);
    if (element < kConstantRegisters) {
      item->FindOrCreateOffset(element)->preloadable = true;
      return;
    }
  }
  // One buffer can have both preloadable elements and a need for its descriptor, when some loads
  // have a constant index and others don't.
  item->needsDescriptor = true;
}

void Inputs::LookAtFetch(const IRInst* inst) {
  const FetchPayload& how = inst->Data<FetchPayload>();
  if (how.wideResource) return;
  // The index is only known at run time, so no single item can be named and the tables are needed.
  // Sampler and resource are asked for separately, as each has its own table.
  if (how.indexedAccess) {
    if (ReadsSampler(inst)) data_.NeedTable(SC_INTF_SAMPLER);
    return data_.NeedTable(how.uavResource ? SC_INTF_UAV : SC_INTF_RESOURCE);
  }
  const bool isImage = inst->Is(Attr::Texture);
  constexpr int32_t kStages = 32;
  // The mask has one bit for each of 32 resources; a shift by 32 or more would be undefined, hence
  // the limit. LookAt has already turned away negative numbers.
  if (info_->IsPixelShader() && !how.uavResource && how.resource < kStages &&
      il_->resources.Get(how.resource).IsCube())
    static_cast<SCShaderInfoPS*>(info_)->cubeMask |= 1u << how.resource;
  const auto number = static_cast<uint32_t>(how.resource);
  // Only images that are read as resources can have the short form for planes; an image UAV keeps
  // the full eight dwords.
  const uint32_t dwords = !isImage          ? kBufferDwords
                          : how.uavResource ? kImageDwords
                                            : ImageDwords(how.textureType);
  if (how.uavResource)
    data_.Need(SC_INTF_UAV, number, DwordsHandedOver(dwords));
  else if (IsInternal(number))
    data_.Need(SC_INTF_INTERNAL_RESOURCE, number - info_->client().apiResourceLimit,
               DwordsHandedOver(dwords));
  else
    data_.Need(SC_INTF_RESOURCE, number, DwordsHandedOver(dwords));
  if (ReadsSampler(inst))
    data_.Need(SC_INTF_SAMPLER, static_cast<uint32_t>(how.params.sampler), kSamplerDwords);
}

// Called for each load from the immediate buffer, but only the first call copies. The copy goes to
// irArena and not to passArena, where this class keeps its own lists, because info_ holds on to
// it.
void Inputs::HandOverOwnConstants() {
  auto* info = static_cast<StageInfo*>(info_);
  if (info->ownConstants) return;
  Arena* arena = &il_->compiler->irArena;
  auto* constants = arena->New<Vector<uint32_t>>(arena, il_->immediateBuffer.size());
  for (const uint32_t constant : il_->immediateBuffer) constants->push_back(constant);
  info->ownConstants = constants;
}

// The first branch that matches wins, so their order matters. User data and booleans are also read
// with IrLoadTemp, and have to be caught before the branch that takes the remaining register loads
// of compute shaders.
void Inputs::LookAt(const IRInst* inst) {
  if (inst->Has<UavPayload>()) {
    const UavPayload& how = inst->Data<UavPayload>();
    if (how.uav < 0) il_->compiler->Error(SCERR_BAD_PROGRAM);
    if (how.wideResource) return;
    if (how.resourceInRegister) return data_.NeedTable(SC_INTF_UAV);
    const uav_info& uav = il_->uavs.Get(how.uav);
    // A private UAV lies in scratch memory, where LayOutScratch gives it a place, and needs no
    // descriptor.
    if (uav.privateBytes != 0) return;
    data_.Need(SC_INTF_UAV, static_cast<uint32_t>(how.uav), DwordsHandedOver(DwordsOf(uav)));
  } else if (inst->Has<FetchPayload>() && inst->Data<FetchPayload>().resource >= 0) {
    LookAtFetch(inst);
  } else if (inst->op() == IrImmedConstLoad) {
    data_.Need(SC_INTF_CONST_BUFFER, info_->client().immedConstBufferId, kBufferDwords)->needsDescriptor =
        true;
    HandOverOwnConstants();
  } else if (inst->op() == IrCbLoad) {
    LookAtConstants(inst);
  } else if (inst->op() == IrLoadTemp && inst->destType == RegUD) {
    const uint32_t channels = ChannelsRead(inst);
    // Also protects the line below, since __builtin_clz is undefined for 0.
    if (channels == 0) return;
    // The item reaches from x to the highest channel read. For x and z the mask is 5, clz gives
    // 29, and the size is 3 dwords, including the unread y.
    data_.Need(SC_INTF_GENERIC_USER_DATA, static_cast<uint32_t>(inst->destNumber),
               32 - static_cast<uint32_t>(__builtin_clz(channels)));
  } else if (inst->op() == IrLoadTemp && inst->destType == RegB) {
    // 32 booleans share a dword, so number 37 is in word 1. Booleans divides the same way to find
    // it again.
    data_.Need(SC_INTF_ALU_BOOL32_CONST, static_cast<uint32_t>(inst->destNumber) / 32, 1);
  } else if (inst->op() == IrLoadTemp && info_->IsComputeShader()) {
    LookAtRegister(inst->destType, ChannelsRead(inst));
  } else if (stage_.LookAt(inst)) {
    if (inst->op() != IrLoad) return;
    // The client's code fetches a vertex's inputs from its buffers.
    data_.FindOrCreateKind(SC_INTF_FETCH_SHADER);
    data_.FindOrCreateKind(SC_INTF_VERTEX_BUFFER);
  } else if (inst->op() == IrGdsOrderedCount) {
    needsWaveOrder_ = true;
  } else if (inst->Is(Attr::Gds) && inst->op() != IrTfWrite) {
    // Alloc and consume work on counters, other accesses on memory. The two ranges are separate
    // kinds, and GdsRange has to be asked for the one registered here.
    const bool counts = inst->op() == IrGdsAlloc || inst->op() == IrGdsConsume;
    data_.FindOrCreateKind(counts ? SC_INTF_GDS_COUNTER_RANGE : SC_INTF_GDS_MEMORY_RANGE);
  }
}

// ---- user data ----

void Inputs::PlaceUserData() {
  const SCClientCompileState& client = info_->client();
  // Here the client has chosen the places already. Both of its lists are taken over as they are,
  // and nothing is written back to them.
  if (client.launchModeFlags & SCLAUNCH_CLIENT_PLACES) {
    const auto take = [&](const void* elements, uint32_t count) {
      if (!data_.TakeClientPlaces(static_cast<const _SC_PD_USER_DATA_ELEMENT*>(elements), count,
                                  client.scalarRegisters))
        il_->compiler->Error(SCERR_USER_DATA);
    };
    take(client.userElements, client.userElementCapacity);
    take(client.extUserElements, client.extUserElementCapacity);
    info_->placedUserElements = client.userElementCapacity;
    info_->placedExtUserElements = client.extUserElementCapacity;
    return;
  }
  const bool hasTable = client.extUserElements != nullptr;
  // Without an array for the table's elements, the capacity passed for them is 0. The table's size
  // is divided by 4, so 64 becomes 16.
  if (!data_.Place({client.userDataScalarRegisters, client.firstUserScalarRegister,
                    client.userElementCapacity, hasTable ? client.extUserElementCapacity : 0,
                    client.extUserTableSize / 4, client.launchModeFlags}))
    il_->compiler->Error(SCERR_USER_DATA);
  // The client has to fill the extended table itself, so it is told what lies where. The count
  // also serves as the index for writing.
  data_.ForEachTableElement([&](const _SC_PD_USER_DATA_ELEMENT& element) {
    static_cast<_SC_PD_USER_DATA_ELEMENT*>(client.extUserElements)[info_->placedExtUserElements++] = element;
  });
}

void Inputs::DefineUserData() {
  // Each item in registers gets a definition of its fixed scalars, 4 bytes for each dword, and a
  // temporary made from it. Item returns that temporary later, so the queries don't touch the
  // fixed registers.
  data_.ForEachRegisterItem([this](SCInterfaceBase* item, uint32_t number) {
    auto* def = start_.run(op::init_opnd)->As<SCInstInternalOp0>();
    def->SetDstRegWithSize(0, SCREG_S_FIX, static_cast<int32_t>(item->start),
                           static_cast<uint16_t>(4 * item->size));
    def->inputKind = item->dataClass;
    def->inputValue = number;
    item->value = start_.merge(SCREG_STEMP, {def})->Dst();
    const bool isForFetches =
        item->dataClass == InputFetchShader || item->dataClass == InputVertexBufferTable;
    // The client's fetch code uses these two, which the program's own instructions don't show. The
    // root set keeps them from being removed as unused.
    if (isForFetches) graph_->AddToRootSet(def);
  });
  // What the hardware supplies follows directly behind user data, so numbering goes on from here.
  nextScalar_ = static_cast<int32_t>(data_.nextRegister);
  info_->userSgprCount = data_.nextRegister;
}

// ---- what the hardware supplies ----

SCInst* Inputs::SystemInput(SCRegType kind, int32_t number) {
  SCInst* input = start_.run(op::sys_input);
  input->SetDstRegWithSize(0, kind, number, 4);
  graph_->AddToRootSet(input);
  return input;
}

// The hardware delivers the ids of the first dimensions up to a highest one, and always that of x.
void Inputs::DefineIds(SCShaderInfoCS* info) {
  // The last dimension that is needed wins, so the field holds the index of the highest one, not a
  // count; hence the <= below. If only z is needed it becomes 2, and v0 to v2 are all defined.
  for (int dim = 0; dim < 3; ++dim)
    if (needsWorkitemId_[dim]) info->workitemIdComponents = static_cast<uint32_t>(dim);
  for (int dim = 0; dim <= static_cast<int>(info->workitemIdComponents); ++dim)
    workitemId_[dim] = start_.merge(SCREG_VTEMP, {SystemInput(SCREG_V_FIX, dim)});
  // Unlike the ids above, each group id is enabled by itself and they are packed. With x and z
  // needed they take two neighbouring scalars, with no gap for y.
  for (int dim = 0; dim < 3; ++dim) {
    info->workgroupIdEnable[dim] = needsGroupId_[dim];
    if (needsGroupId_[dim])
      groupId_[dim] = start_.merge(SCREG_STEMP, {SystemInput(SCREG_S_FIX, nextScalar_++)});
  }
}

// ---- buffers of the driver's own ----

namespace {

// Rings, and the memory where patches and their factors lie.
bool UsesInternalBuffers(const SCShaderInfo& info) {
  // With geometry on chip there is no such ring to read; a geometry shader then gets the ring's
  // start from SC_INTF_LDS_ESGS_SIZE instead.
  const bool isForGeometry = info.VertexForES() || info.DomainForES() || info.IsGeomShader();
  return (isForGeometry && !info.GetOnchipGs()) || info.IsHullShader() ||
         (info.IsDomainShader() && info.GetOffchipHs()) ||
         ((info.IsVertexShader() || info.IsPixelShader()) && info.OffchipPC());
}

}  // namespace

// The place is counted in dwords and the load in bytes. It works only where LayOutScratch asked
// for the internal table, that is, for scratch or for a case in UsesInternalBuffers.
SCSource Inputs::InternalBuffer(uint32_t dword, SCBuilder& b) {
  const SCInterfaceKindDescriptor* table = data_.FindKind(SC_INTF_INTERNAL_GLOBAL_TABLE);
  if (!table || !table->placed) il_->compiler->Error(SCERR_USER_DATA);
  return Load(Item(*table, table->size, b), 4 * dword, kBufferDwords, b);
}

// LayOutScratch asks for this value only for geometry shaders with on-chip geometry; in other
// programs the call ends in an error.
SCSource Inputs::RingStart(SCBuilder& b) {
  const SCInterfaceKindDescriptor* size = data_.FindKind(SC_INTF_LDS_ESGS_SIZE);
  if (!size || !size->placed) il_->compiler->Error(SCERR_USER_DATA);
  return Item(*size, 1, b);
}

// The order is a field inside a register whose layout depends on the stage: 11 bits from bit 6 for
// compute, the low 12 bits for pixels. A compute word of 0x1240 gives 73. Needs a program with
// IrGdsOrderedCount, as waveOrder_ is null otherwise.
SCSource Inputs::WaveOrder(SCBuilder& b) const {
  if (info_->IsComputeShader()) return b.sop(op::s_and_b32, b.sop(op::s_lshr_b32, waveOrder_, 6), 0x7FF);
  if (info_->IsPixelShader()) return b.sop(op::s_and_b32, waveOrder_, 0xFFF);
  return waveOrder_;
}

SCSource Inputs::UserValue(uint32_t number, int channel, SCBuilder& b) {
  const SCInterfaceIdDescriptor* item = data_.FindId(SC_INTF_GENERIC_USER_DATA, number);
  if (!item || !item->placed) il_->compiler->Error(SCERR_USER_DATA);
  return Item(*item, item->size, b).Dword(static_cast<uint32_t>(channel));
}

SCSource Inputs::Booleans(uint32_t number, SCBuilder& b) {
  const SCInterfaceIdDescriptor* item = data_.FindId(SC_INTF_ALU_BOOL32_CONST, number / 32);
  if (!item || !item->placed) il_->compiler->Error(SCERR_USER_DATA);
  return Item(*item, 1, b);
}

// ---- scratch memory ----

void Inputs::LayOutScratch() {
  // Counts units of 16 bytes, arrays first and private UAVs behind them. Arrays of 3 and 5
  // elements and a private UAV of 20 bytes get places 0, 48 and 128; the UAV takes 2 units, so the
  // total is 10 units or 40 dwords.
  uint32_t next = 0;
  for (int32_t elements : il_->scratchSizes) {
    // Empty arrays and UAVs that aren't private get an entry too, so that the lists can be indexed
    // by the array's or UAV's number.
    scratchPlaces_.push_back(16 * next);
    next += static_cast<uint32_t>(std::max(elements, 0));
  }
  for (const uav_info& uav : il_->uavs) {
    privatePlaces_.push_back(16 * next);
    next += (static_cast<uint32_t>(uav.privateBytes) + 15) / 16;
  }
  if (next != 0) info_->AddScratchBuffer(1, 4 * next);
  // Spilling and debugging may need scratch memory even when the program declares none.
  needsScratch_ =
      next != 0 || il_->compiler->OptFlagIsOn(SCFLAG_SPILL) || il_->compiler->EnableDebugSupport();
  const bool isLast =
      info_->IsVertexShaderLike() && !info_->VertexForLS() && !info_->VertexForES() && !info_->DomainForES();
  if (isLast && info_->GSStreamIOEnabled()) data_.FindOrCreateKind(SC_INTF_SO_BUFFER);
  if (info_->IsGeomShader() && info_->GetOnchipGs()) data_.FindOrCreateKind(SC_INTF_LDS_ESGS_SIZE);
  if (needsScratch_ || UsesInternalBuffers(*info_)) data_.FindOrCreateKind(SC_INTF_INTERNAL_GLOBAL_TABLE);
}

// The client's internal table has a descriptor of each stage's scratch memory.
void Inputs::DefineScratch() {
  const SCInterfaceKindDescriptor* table = data_.FindKind(SC_INTF_INTERNAL_GLOBAL_TABLE);
  if (!table || !needsScratch_) return;
  // On this path no scalar is taken, and scratchOffset_ stays null.
  if (!table->placed) {
    // A client that places everything itself may leave it out, if no array and no spill needs it.
    for (const int32_t elements : il_->scratchSizes)
      if (elements > 0) il_->compiler->Error(SCERR_USER_DATA);
    for (const uav_info& uav : il_->uavs)
      if (uav.privateBytes != 0) il_->compiler->Error(SCERR_USER_DATA);
    return;
  }
  const uint32_t place = info_->IsComputeShader() ? 16 : 0;  // in bytes
  Load(Item(*table, table->size, start_), place, kBufferDwords, start_);
  // Takes the load just emitted, so nothing may be added to the main entry between the two lines.
  graph_->scratchBase = graph_->GetMainEntry()->insts.Last();
  graph_->AddToRootSet(graph_->scratchBase);
  graph_->scratchOffset = SystemInput(SCREG_S_FIX, nextScalar_++);
  scratchOffset_ = start_.merge(SCREG_STEMP, {graph_->scratchOffset});
}

// ---- descriptors ----

Inputs::Limits Inputs::LimitsOf(SCInterfaceKind kind) const {
  const SCClientCompileState& client = info_->client();
  switch (kind) {
    case SC_INTF_RESOURCE:
      return {client.apiResourceLimit, client.resourceSplit};
    case SC_INTF_INTERNAL_RESOURCE:
      return {client.internalResourceLimit, client.internalResourceSplit};
    case SC_INTF_SAMPLER:
      return {client.samplerLimit, client.samplerSplit};
    case SC_INTF_CONST_BUFFER:
      return {client.constBufferLimit, client.constBufferSplit};
    case SC_INTF_UAV:
      return {client.uavLimit, client.uavSplit};
    default:
      // A split of 0 makes FromTable treat the kind as one undivided table.
      return {0, 0};
  }
}

// A base of 16 bytes is a buffer descriptor, a smaller one a plain pointer, and each needs its own
// load instruction. The offset is in bytes.
SCSource Inputs::Load(const SCSource& table, const SCSource& offset, uint32_t dwords, SCBuilder& b) {
  SCInst* load = b.run(table.size() == 16 ? op::s_buffer_load_dword : op::s_load_dword, table, offset);
  return b.add(load, SCREG_STEMP, static_cast<uint16_t>(4 * dwords));
}

// Table 0 means that the item is in registers, and dwords is then ignored. Otherwise the table's
// own item is fetched first, which may lie in another table. The recursion ends because a table
// has to lie in one with a lower number.
SCSource Inputs::Item(const SCInterfaceBase& item, uint32_t dwords, SCBuilder& b) {
  if (item.table == 0) return SCSource(item.value);
  const SCInterfaceIdDescriptor* table = data_.FindId(SC_INTF_EXTENDED_USER_DATA, item.table);
  if (!table || !table->placed || table->table >= item.table) il_->compiler->Error(SCERR_USER_DATA);
  return Load(Item(*table, table->size, b), 4 * item.start, dwords, b);
}

namespace {

// A number that is known now, or one in a register.
struct Index {
  Index(uint32_t value) : isKnown(true), value(value), source(value) {}
  Index(const SCSource& source) : isKnown(false), value(0), source(source) {}

  // Computes at once when the number is known and emits a scalar instruction otherwise. FromTable
  // can thus be written once for both: a known 5 times 32 becomes the literal 160.
  template <class Compute>
  Index With(SCBuilder& b, SCOpcode opcode, uint32_t operand, Compute&& compute) const {
    return isKnown ? Index(compute(value, operand)) : Index(SCSource(b.sop(opcode, source, operand)));
  }
  Index Times(uint32_t factor, SCBuilder& b) const {
    return With(b, op::s_mul_i32, factor, std::multiplies<uint32_t>());
  }

  bool isKnown;
  uint32_t value;
  SCSource source;
};

}  // namespace

SCSource Inputs::Descriptor(SCInterfaceKind kind, uint32_t id, uint32_t dwords, SCBuilder& b) {
  if (kind == SC_INTF_RESOURCE && IsInternal(id))
    return FromTable<Index>(SC_INTF_INTERNAL_RESOURCE, id - info_->client().apiResourceLimit, dwords, b);
  const SCInterfaceIdDescriptor* item = data_.FindId(kind, id);
  if (item && item->placed && IsImmediate(item->dataClass)) {
    // The item can be smaller than what is asked for, and reading past its size would pick up
    // whatever follows it.
    const SCSource descriptor = Item(*item, std::min(dwords, item->size), b);
    const bool isShort = dwords == kImageDwords && descriptor.size() < 4 * kImageDwords;
    return isShort ? SCSource(b.merge(SCREG_STEMP, {descriptor, 0})) : descriptor;
  }
  return FromTable<Index>(kind, id, dwords, b);
}

// An index in a register can't select among items placed singly, so this goes to the table, which
// the scan requested with NeedTable.
SCSource Inputs::Descriptor(SCInterfaceKind kind, const SCSource& index, uint32_t dwords, SCBuilder& b) {
  return FromTable<Index>(kind, index, dwords, b);
}

// Index is the template's parameter here and hides the struct above, which callers pass for it.
// The header can so declare this without knowing the struct.
template <class Index>
SCSource Inputs::FromTable(SCInterfaceKind kind, const Index& index, uint32_t dwords, SCBuilder& b) {
  const SCInterfaceKindDescriptor* table = data_.FindKind(kind);
  if (!table || !table->placed) il_->compiler->Error(SCERR_USER_DATA);
  // Also decides how Load reads from the base later: 4 dwords make a 16-byte descriptor, 2 a
  // pointer.
  const uint32_t pointerDwords = table->entriesAreBufferDescriptors ? 4 : 2;
  const uint32_t entryBytes = 4 * ImmedUserDataDWSize(kind, HasShortImages());
  SCSource base = Item(*table, table->size, b);
  const Limits limits = LimitsOf(kind);
  // User data holds the address of a place that in turn holds the table's address, so one more
  // load is needed.
  if (IsIndirect(table->dataClass)) {
    base = Load(base, 0, pointerDwords, b);
  } else if (limits.split != 0 && limits.split != limits.entries) {
    // Part and entry are found by shift and mask, which works for powers of two only. With a split
    // of 64, index 133 is entry 5 of part 2.
    if (limits.split & (limits.split - 1)) il_->compiler->Error(SCERR_USER_DATA);
    const auto shift = static_cast<uint32_t>(__builtin_ctz(limits.split));
    const Index part = index.With(b, op::s_lshr_b32, shift, [](uint32_t i, uint32_t n) { return i >> n; });
    base = Load(base, part.Times(4 * pointerDwords, b).source, pointerDwords, b);
    const Index entry = index.With(b, op::s_and_b32, limits.split - 1, std::bit_and<uint32_t>());
    return Load(base, entry.Times(entryBytes, b).source, dwords, b);
  }
  return Load(base, index.Times(entryBytes, b).source, dwords, b);
}

namespace {

// Whether the buffer's elements follow each other in one extended table, and how many there are.
uint32_t CountNeighbours(const SCInterfaceIdDescriptor& buffer) {
  // Only the first element may start after channel x and only the last may end before w; any gap,
  // other table, or element in registers gives 0. An empty list gives 0 as well.
  const SCInterfaceOffsetDescriptor* before = nullptr;
  for (const SCInterfaceOffsetDescriptor* element : buffer.offsets) {
    const bool isNext =
        !before || (element->offset == before->offset + 1 && element->table == before->table &&
                    element->start == before->start + before->size && element->channel == 0 &&
                    before->channel + before->size == 4);
    if (!element->placed || element->table == 0 || !isNext) return 0;
    before = element;
  }
  return buffer.offsets.size();
}

}  // namespace

SCSource Inputs::IndexedBuffer(uint32_t buffer, SCBuilder& b) {
  constexpr uint32_t kElementBytes = 16, kStride = kElementBytes << 16, kFormat = 0x24FAC;
  const SCInterfaceIdDescriptor* item = data_.FindId(SC_INTF_CONST_BUFFER, buffer);
  const uint32_t count = item && !item->placed ? CountNeighbours(*item) : 0;
  // The descriptor is built by hand only if the client placed none for this buffer but its
  // elements lie in a row.
  if (count == 0 || !il_->compiler->OptFlagIsOn(SCFLAG_CONSTANTS_IN_USER_DATA))
    return Descriptor(SC_INTF_CONST_BUFFER, buffer, kBufferDwords, b);
  // The address is moved back so that the program's own indices fit. If element 5 lies at dword 8
  // with all channels, the start is 32 - 80 = -48 bytes, and index 5 reaches byte 32 again.
  const SCInterfaceOffsetDescriptor& first = *item->offsets.begin()[0];
  const SCInterfaceIdDescriptor* table = data_.FindId(SC_INTF_EXTENDED_USER_DATA, first.table);
  if (!table || !table->placed) il_->compiler->Error(SCERR_USER_DATA);
  // Element 0 may lie before the table, where nobody looks.
  const int64_t start = 4 * (int64_t{first.start} - first.channel) - int64_t{kElementBytes} * first.offset;
  const SCSource pointer = Item(*table, table->size, b);
  const SCSource place = b.sop(op::s_add_u64, pointer.Bytes(0, 8), start);
  // The upper half of the address shares its dword with the stride, which starts at bit 16, so the
  // address bits there are cleared first.
  const SCSource high = b.sop(op::s_or_b32, b.sop(op::s_and_b32, place.Hi(), 0xFFFF), kStride);
  // Counted from element 0 because the address was moved back: 3 elements from number 5 on make 8
  // records, or 128 bytes on chips that count bytes.
  const uint32_t records = first.offset + count;
  const uint32_t size =
      FactsOf(il_->compiler->targetChip).recordsAreBytes ? kElementBytes * records : records;
  return b.merge(SCREG_STEMP, {place.Lo(), high, size, kFormat});
}

SCSource Inputs::GdsRange(SCInterfaceKind kind, SCBuilder& b) {
  const SCInterfaceKindDescriptor* range = data_.FindKind(kind);
  if (!range || !range->placed) il_->compiler->Error(SCERR_USER_DATA);
  return Item(*range, 1, b);
}

bool Inputs::FindConstant(uint32_t buffer, uint32_t offset, int channel, SCBuilder& b, SCSource* value) {
  const SCInterfaceIdDescriptor* id = data_.FindId(SC_INTF_CONST_BUFFER, buffer);
  const SCInterfaceOffsetDescriptor* constant = id ? id->FindOffset(offset) : nullptr;
  if (!constant || !constant->placed) return false;
  // Unsigned on purpose of the check below: for a constant that holds y and z, channel x wraps to
  // a huge number and w gives 2, so both fail against a size of 2.
  const uint32_t dword = static_cast<uint32_t>(channel) - constant->channel;
  if (dword >= constant->size) return false;
  if (constant->table == 0) {
    *value = SCSource(constant->value).Dword(dword);
    return true;
  }
  // A copy is moved to the wanted dword, so that Item loads just that one and the recorded place
  // stays as it is.
  SCInterfaceBase piece = *constant;
  piece.start += dword;
  *value = Item(piece, 1, b);
  return true;
}

}  // namespace ilc
