// Group memory, the global data share, flat memory, and fences.
#include "ilc/il2ir/resources.h"

namespace ilc::il2ir {

using namespace kivil;

void FinishAtomic(Translator& t, const Statement& statement, VRegInfo* memory, bool isWide) {
  if (statement.destinations.empty()) return;
  VRegInfo* before = t.emit.Temp();
  t.emit.Emit(IrProjection, Result(before, isWide ? kPairMask : ScalarMask[0]), {Value(memory)});
  t.Move(statement.destinations[0], Value(before).Swizzled(isWide ? kPair : ScalarSwizzle[0]));
}

namespace {

// ---- group memory and the global data share ----

// Selk's belongs to its work-items: each stores only into its own part, in rows of four dwords. All read.
bool HasOwnersOnly(const Translator& t) { return t.chip.facts.generation == Generation::Selk; }

// The area's place, and in an area with elements that of the element.
Value AddressOf(Translator& t, const Statement& statement, bool isGds) {
  const std::vector<SharedArea>& areas = isGds ? t.gdsAreas : t.ldsAreas;
  const uint32_t id = statement.field(16, 10);
  const auto area =
      std::find_if(areas.begin(), areas.end(), [id](const SharedArea& a) { return a.id == id; });
  if (area == areas.end()) t.cfg->compiler->Error(sc::SCERR_UNDEFINED_LDS, static_cast<int32_t>(id));
  const bool isVector = statement.opcode == il_lds_load_vec || statement.opcode == il_lds_store_vec;
  const Value source = t.Read(statement, 0);
  Value address = source.Channel(0);
  if (area->stride != 1) {
    const Value offset = isVector ? t.Read(statement, 1).Channel(0) : source.Channel(1);
    address = t.emit.Compute(IrMulLowInt, {address, static_cast<int32_t>(area->stride)});
    address = t.emit.Emit(IrAddInt, {address.Channel(0), offset});
  }
  if (area->base != 0)
    address = t.emit.Emit(IrAddInt, {address.Channel(0), static_cast<int32_t>(area->base)});
  return address.Channel(0);
}

bool IsWide(const OpcodeInfo& info) {
  return info.opClass == OpClass::Lds64 || info.opClass == OpClass::Gds64;
}

// Older chips take all operands of the global data share as the channels of one.
void PackOperands(Translator& t, Value* values, size_t& count) {
  VRegInfo* operands = t.emit.Temp();
  for (size_t i = 0; i < count; ++i)
    t.emit.Emit(IrMovFloat, Result(operands, ScalarMask[i]), {values[i].Channel(0)});
  values[0] = Value(operands);
  count = 1;
}

}  // namespace

void AccessShared(Translator& t, const Statement& statement, Op op) {
  const OpcodeInfo& info = t.cfg->ops().Info(op);
  const bool isGds = info.Is(Attr::Gds), isWide = IsWide(info);
  const bool isRead = info.Is(Attr::LdsRead) || info.Is(Attr::GdsRead);
  if (!isGds && HasOwnersOnly(t)) t.Unsupported(statement);
  VRegInfo* memory = t.Register(isGds ? RegGDS : RegLDS);
  Value values[3] = {AddressOf(t, statement, isGds)};
  size_t count = statement.sources.size();
  for (size_t i = 1; i < count; ++i)
    values[i] = t.ReadPlain(statement, i).Swizzled(isWide ? kPair : ScalarSwizzle[0]);
  if (isGds && !t.chip.IsPDFamily()) PackOperands(t, values, count);
  if (!isRead) {
    t.emit.Append(t.emit.Make(op, memory, values, count));
    return FinishAtomic(t, statement, memory, isWide || op == IrLDSCondXchg32B64 || op == IrGDSCondXchg32B64);
  }
  t.WriteTo(statement.destinations[0], op, [&](const Result& result) {
    IRInst* load = t.emit.Make(op, result, values, count);
    AddMemory(load, memory);
    t.emit.Append(load);
  });
}

namespace {

// ---- group memory that belongs to its work-items ----

void CheckOwnMemory(Translator& t) {
  const ComputeInfo& compute = t.cfg->compute;
  if (compute.ldsBytesPerThread == 0 || compute.flatGroupSize == 0)
    t.Fail(sc::SCERR_BAD_PROGRAM, "the memory of work-items or their number isn't declared");
  const int64_t bytes = int64_t{compute.ldsBytesPerThread} * compute.flatGroupSize;
  if (bytes > t.chip.facts.sharedMemoryBytes) t.cfg->compiler->Error(sc::SCERR_LDS_LIMIT);
}

void StoreInRows(Translator& t, const Destination& destination, const Value& data, int32_t dword) {
  constexpr int32_t kRow = 4, kFarthest = 60;
  CheckOwnMemory(t);
  if (dword > kFarthest) t.cfg->compiler->Error(sc::SCERR_LDS_LIMIT);
  VRegInfo* memory = t.Register(RegLDS);
  for (int32_t row = dword / kRow; row <= dword / kRow + 1; ++row) {
    Result result(memory, kWriteNone);
    SwizzleOrMaskInfo swizzle = kAnySwizzle;
    for (int c = 0; c < 4; ++c) {
      const int32_t place = dword + c - row * kRow;
      if (destination.write[c] != Destination::Value || place < 0 || place >= kRow) continue;
      result.mask[place] = kWritten;
      swizzle[place] = static_cast<uint8_t>(c);
    }
    if (result.mask == kWriteNone) continue;
    IRInst* store = t.emit.Make(IrDSStore, result, {data.Swizzled(swizzle)});
    store->Data<MemoryPayload>().offset = row;
    t.emit.Append(store);
  }
}

void LoadFromOwner(Translator& t, const Statement& statement, const Value& item, const Value& dword) {
  CheckOwnMemory(t);
  const Value place(t.emit.Temp());
  t.emit.Emit(IrMovFloat, Result(place.reg, ScalarMask[0]), {item.Channel(0)});
  t.emit.Emit(IrMovFloat, Result(place.reg, ScalarMask[1]), {dword.Channel(0)});
  t.WriteTo(statement.destinations[0], IrDSLoad, [&](const Result& result) {
    IRInst* load =
        t.emit.Make(IrDSLoad, result, {Value(t.Register(RegLDS)), place.Swizzled({{0, 1, kAny, kAny}})});
    load->Data<MemoryPayload>().exchanges = statement.opcode == il_lds_read_vec && statement.field(18, 1);
    t.emit.Append(load);
  });
}

// Each work-item has an element of each area. A store is told a place in that, a load also whose element it
// is.
void AccessOwnVector(Translator& t, const Statement& statement) {
  int32_t first = 0;  // of the area, in each part
  const uint32_t id = statement.field(16, 10);
  const auto isSought = [id](const SharedArea& area) { return area.id == id; };
  const auto area = std::find_if(t.ldsAreas.begin(), t.ldsAreas.end(), isSought);
  if (area == t.ldsAreas.end()) t.cfg->compiler->Error(sc::SCERR_UNDEFINED_LDS, static_cast<int32_t>(id));
  for (auto before = t.ldsAreas.begin(); before != area; ++before)
    first += static_cast<int32_t>(before->stride);
  constexpr int32_t kDwordBytes = 4;
  const Value offset = t.Read(statement, 1).Channel(0);
  if (statement.opcode == il_lds_load_vec) {
    const Value bytes = t.emit.Emit(IrAddInt, {offset, first});
    return LoadFromOwner(t, statement, t.Read(statement, 0), t.emit.Emit(IrLshrInt, {bytes.Channel(0), 2}));
  }
  const Konst known = offset.literal[offset.swizzle[0] & 3];
  if (offset.reg || known.value > static_cast<uint32_t>(t.cfg->compute.ldsBytesPerThread))
    t.Fail(sc::SCERR_UNDEFINED_LITERAL, "the chip stores only to places in group memory that are known");
  StoreInRows(t, statement.destinations[0], t.ReadPlain(statement, 2),
              (first + static_cast<int32_t>(known.value)) / kDwordBytes);
}

// ---- vectors ----

// Up to four dwords, one behind the other.
void AccessVector(Translator& t, const Statement& statement) {
  if (HasOwnersOnly(t)) return AccessOwnVector(t, statement);
  const bool isLoad = statement.opcode == il_lds_load_vec;
  const Destination& destination = statement.destinations[0];
  const Value address = AddressOf(t, statement, false);
  const Value data = isLoad ? Value(t.emit.Temp()) : t.ReadPlain(statement, 2);
  VRegInfo* memory = t.Register(RegLDS);
  for (int c = 0; c < 4; ++c) {
    if (destination.write[c] != Destination::Value) continue;
    IRInst* access = isLoad ? t.emit.Make(IrLDSRead, Result(data.reg, ScalarMask[c]), {address})
                            : t.emit.Make(IrLDSWrite, memory, {address, data.Channel(c)});
    access->Data<LdsPayload>().offset = 4 * c;
    if (isLoad) AddMemory(access, memory);
    t.emit.Append(access);
  }
  if (isLoad) t.Move(destination, data);
}

// ---- group memory by work-items ----

// Each work-item has a part of its own, in which only it stores. All read.
void DeclareOwnMemory(Translator& t, const Statement& statement) {
  constexpr int32_t kDwordBytes = 4;
  ComputeInfo& compute = t.cfg->compute;
  if (!t.ldsAreas.empty())
    t.Fail(sc::SCERR_BAD_PROGRAM, "work-items have no memory besides that of the group");
  compute.ldsBytesPerThread = kDwordBytes * static_cast<int32_t>(statement.control());
}

Value OwnPlace(Translator& t, const Value& item) {
  CheckOwnMemory(t);
  ComputeInfo& compute = t.cfg->compute;
  compute.ldsBytes = compute.ldsBytesPerThread * compute.flatGroupSize;
  return t.emit.Compute(IrMulLowInt, {item, compute.ldsBytesPerThread}).Channel(0);
}

void StoreOwn(Translator& t, const Statement& statement) {
  const auto offset = static_cast<int32_t>(statement.field(18, 6));
  if (HasOwnersOnly(t)) return StoreInRows(t, statement.destinations[0], t.ReadPlain(statement, 0), offset);
  t.cfg->compute.readsThreadIds = true;
  const Value place = OwnPlace(t, Value(t.Register(RegI_TIDF)).Channel(0));
  const Value data = t.ReadPlain(statement, 0);
  VRegInfo* memory = t.Register(RegLDS);
  for (int c = 0; c < 4; ++c) {
    if (statement.destinations[0].write[c] != Destination::Value) continue;
    IRInst* store = t.emit.Make(IrLDSWrite, memory, {place, data.Channel(c)});
    store->Data<LdsPayload>().offset = 4 * (offset + c);
    t.emit.Append(store);
  }
}

// The source has the work-item in x, and in y how many dwords its memory is read from on.
void LoadOwn(Translator& t, const Statement& statement) {
  if (HasOwnersOnly(t)) {
    const Value place = t.ReadPlain(statement, 0);
    return LoadFromOwner(t, statement, place, place.Channel(1));
  }
  if (statement.field(18, 1)) t.Unsupported(statement);  // neighbours exchange their channels
  const Value source = t.Read(statement, 0), data(t.emit.Temp());
  const Value offset = t.emit.Emit(IrLshlInt, {source.Channel(1), 2});
  const Value place = t.emit.Emit(IrAddInt, {OwnPlace(t, source.Channel(0)), offset.Channel(0)}).Channel(0);
  for (int c = 0; c < 4; ++c) {
    if (statement.destinations[0].write[c] != Destination::Value) continue;
    IRInst* load = t.emit.Make(IrLDSRead, Result(data.reg, ScalarMask[c]), {place});
    load->Data<LdsPayload>().offset = 4 * c;
    AddMemory(load, t.Register(RegLDS));
    t.emit.Append(load);
  }
  t.Move(statement.destinations[0], data);
}

// Both modes are the same where work-groups have their memory to themselves.
void DeclareSharing(Translator&, const Statement&) {}

// ---- shared registers ----

void DeclareSharedRegisters(Translator& t, const Statement& statement) {
  constexpr int32_t kMost = 128;
  if (t.chip.common.sharingLanes == 0) t.Unsupported(statement);
  const int32_t count = statement.sources[0].number();
  if (count < 0 || count > kMost) t.Fail(sc::SCERR_BAD_PROGRAM, "there are no so many shared registers");
  t.cfg->compute.sharedRegisters = count;
}

// Of the register that x tells, y becomes z, a number of waves: barriers count them there.
void InitSharedRegister(Translator& t, const Statement& statement) {
  const int32_t lanes = t.chip.common.sharingLanes;
  if (lanes == 0) t.Unsupported(statement);
  const Source& source = statement.sources[0];
  const Value counter(t.cfg->registers.FindOrCreate(RegR, source.number())), start(t.emit.Temp());
  t.emit.Emit(IrMovFloat, Result(start.reg), {-1});
  t.emit.Emit(IrMovFloat, Result(start.reg, ScalarMask[1]), {counter.Channel(2)});
  IRInst* store = t.emit.Make(IrMovFloat, Result(t.Register(RegSR, 0)), {start});
  AddMemory(store, t.emit.Emit(IrMovFloat, {counter.Channel(0)}).reg);
  store->Mark(InstRoot);
  t.emit.Append(store);
  t.emit.Emit(IrAddInt, Result(counter.reg, ScalarMask[0]), {counter, 1});
  t.cfg->compute.sharedRegisters = lanes / t.chip.facts.wavefrontSize / 2 + 32;
}

// ---- counters ----

// The active lanes as bits.
Value ActiveLanes(Translator& t) {
  if (t.chip.IsPDFamily()) return t.emit.Emit(IrBallot, {1});
  const Result lanes(t.emit.Temp(), kPairMask);
  t.flow.Barrier(t.emit.Make(IrLdVpmAcMask, lanes, {}));
  return Value(lanes.reg);
}

// Takes numbers from a counter, or gives them back. The chip counts for all lanes of a wave at once, and
// tells them where it began. Older chips have to be told how many there are.
void Count(Translator& t, const Statement& statement) {
  const bool isAlloc = statement.opcode == il_append_buf_alloc;
  const Value lanes = ActiveLanes(t);
  const Result first(t.emit.Temp(), ScalarMask[0]);
  std::vector<Value> sources;
  if (!t.chip.IsPDFamily()) {
    const Value count = t.emit.Emit(IrBcnt64, {lanes.Swizzled(kPair)}).Channel(0);
    sources.push_back(Value(t.emit.Temp()));
    t.emit.Emit(IrMovFloat, Result(sources[0].reg, ScalarMask[1]), {count});
  }
  IRInst* count = t.emit.Make(isAlloc ? IrGdsAlloc : IrGdsConsume, first, sources.data(), sources.size());
  count->Data<GdsPayload>().counter = static_cast<int32_t>(statement.field(16, 10));
  t.emit.Append(count);
  const Value before = t.emit.Emit(IrMbcnt64, {lanes.Swizzled(kPair)}).Channel(0);
  const Value start = Value(first.reg).Channel(0);
  const Value number = isAlloc ? t.emit.Emit(IrAddInt, {start, before})
                               : t.emit.Emit(IrSubInt, {t.emit.Emit(IrSubInt, {start, 1}), before});
  t.Move(statement.destinations[0], number.Channel(0));
}

}  // namespace

// ---- flat memory ----

void AccessFlat(Translator& t, const Statement& statement, Op op) {
  VRegInfo* memory = t.Register(RegFLAT_ADDR);
  const Value address = t.ReadPlain(statement, 0);
  const auto describe = [&](IRInst* inst) {
    FlatPayload& how = inst->Data<FlatPayload>();
    how.kind = op == IrFlatAtomic ? 0 : statement.field(16, 4);
    how.atomic = op == IrFlatAtomic ? static_cast<int32_t>(statement.field(22, 6)) : 0;
    how.slc = op == IrFlatAddrStore ? statement.field(20, 1) : statement.primaryField(8, 1);
    how.glc = op == IrFlatAddrStore ? statement.field(21, 1) : statement.primaryField(9, 1);
    how.tfe = op != IrFlatAddrStore && statement.primaryField(5, 1);
  };
  if (op == IrFlatAddrLoad) {
    return t.WriteTo(statement.destinations[0], op, [&](const Result& result) {
      IRInst* load = t.emit.Make(op, result, {address, Value(memory)});
      describe(load);
      t.emit.Append(load);
    });
  }
  IRInst* access = t.emit.Make(op, memory, {address, t.ReadPlain(statement, 1), Value(memory)});
  describe(access);
  constexpr uint32_t kFirstWide = 17;  // of the atomics
  const bool isWide = op == IrFlatAtomic && statement.field(22, 6) >= kFirstWide;
  if (isWide) access->Data<FlatPayload>().atomic64 = true;
  t.emit.Append(access);
  FinishAtomic(t, statement, memory, isWide);
}

// ---- fences ----

namespace {

// Accesses before it come before those behind it: it reads the states of the memories and gives them new
// ones.
void Fence(Translator& t, const Statement& statement) {
  IRInst* fence = t.emit.Make(IrFence, t.Register(RegF_T), {});
  FencePayload& how = fence->Data<FencePayload>();
  how.threads = statement.field(16, 1);
  how.lds = statement.field(17, 1);
  how.memory = statement.field(18, 1) || statement.field(20, 2);
  how.sharedRegisters = statement.field(19, 1);
  how.gds = statement.field(22, 1);
  how.kind = statement.field(24, 1);
  const bool ofAllGroups = statement.field(23, 1);
  if (ofAllGroups && t.chip.facts.generation < Generation::Marb) t.Unsupported(statement);

  std::vector<VRegInfo*> memories;
  if (how.lds) memories.push_back(t.Register(RegLDS));
  if (how.gds) memories.push_back(t.Register(RegGDS));
  if (how.memory) {
    const std::vector<VRegInfo*> uavs = StatesOfAll(t);
    memories.insert(memories.end(), uavs.begin(), uavs.end());
    if (VRegInfo* flat = t.cfg->registers.Find(RegFLAT_ADDR, 0)) memories.push_back(flat);
  }
  for (VRegInfo* memory : memories) AddMemory(fence, memory);

  // The lanes of a wave are always at the same place.
  const int32_t groupSize = t.cfg->compute.flatGroupSize;
  how.threads = how.threads && (groupSize == 0 || groupSize > t.chip.facts.wavefrontSize);
  if (how.threads && t.chip.common.sharingLanes != 0) {
    // The first lane waits for those of the other waves.
    const Value item = Value(t.Register(RegI_TIDF)).Channel(0);
    AddMemory(fence, t.emit.Emit(IrAndInt, {item, t.chip.facts.wavefrontSize - 1}).reg);
    // Groups that run side by side have a place each, where their waves are counted.
    if (t.cfg->compute.ldsBytesPerThread != 0)
      AddMemory(fence, t.emit.Emit(IrMovFloat, {Value(t.Register(RegT_BIDF)).Channel(0)}).reg);
    t.cfg->compute.readsThreadIds = true;
  }
  if (how.threads || !t.chip.IsPDFamily())
    t.flow.Barrier(fence);
  else
    t.emit.Append(fence);
  for (VRegInfo* memory : memories) t.emit.Emit(IrProjection, Result(memory), {Value(t.Register(RegF_T))});
  if (!ofAllGroups) return;
  constexpr int32_t kWavesOfEngine = 1280, kWavesOfOlderEngine = 256;
  const int32_t most =
      t.chip.client ? kWavesOfOlderEngine * static_cast<int32_t>(t.chip.client->shaderEngines)
                    : kWavesOfEngine * static_cast<int32_t>(t.cfg->compiler->clientState->shaderEngines);
  const int32_t waves = t.waitingWorkItems != 0 ? t.waitingWorkItems / t.chip.facts.wavefrontSize : most;
  VRegInfo* shared = t.Register(RegGDS);
  IRInst* barrier = t.emit.Make(GwsBarrier, shared, {Value(shared)});
  barrier->Data<GdsPayload>().value = waves - t.cfg->compiler->OptFlagIsOn(sc::SCFLAG_COUNT_OTHER_WAVES);
  t.chip.IsPDFamily() ? t.emit.Append(barrier) : t.flow.Barrier(barrier);
}

constexpr Handler kRows[] = {
    {il_fence, Fence},
    {il_dcl_lds_size_per_thread, DeclareOwnMemory},
    {il_dcl_lds_sharing_mode, DeclareSharing},
    {il_dcl_shared_temp, DeclareSharedRegisters},
    {il_init_shared_registers_2, InitSharedRegister},
    {il_lds_read_vec, LoadOwn},
    {il_lds_write_vec, StoreOwn},
    {il_append_buf_alloc, Count},
    {il_append_buf_consume, Count},
    {il_lds_load_vec, AccessVector},
    {il_lds_store_vec, AccessVector},
};

}  // namespace

const Handlers kMemoryHandlers = kRows;

}  // namespace ilc::il2ir
