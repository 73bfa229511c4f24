// Group memory, the global data share, UAVs, flat memory, and fences.
#include "ilc/il2ir/resources.h"

namespace ilc::il2ir {

using namespace kivil;

namespace {

constexpr SwizzleOrMaskInfo kPairMask = {{kWritten, kWritten, kMasked, kMasked}};
constexpr SwizzleOrMaskInfo kPair = {{0, 1, 0, 1}};

// An instruction that changes a memory defines the memory's new state. What it found there is read from that.
void FinishAtomic(Translator& t, const Statement& statement, VRegInfo* memory, bool isWide) {
  if (statement.destinations.empty()) return;
  VRegInfo* before = t.emit.Temp();
  t.emit.Emit(IrProjection, Result(before, isWide ? kPairMask : ScalarMask[0]), {Value(memory)});
  t.Move(statement.destinations[0], Value(before).Swizzled(isWide ? kPair : ScalarSwizzle[0]));
}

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
  if (isGds && !t.chip.UseNewIR()) PackOperands(t, values, count);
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
  if (t.chip.UseNewIR()) return t.emit.Emit(IrBallot, {1});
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
  if (!t.chip.UseNewIR()) {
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

// ---- UAVs ----

// What tells which accesses to a UAV come before which. Those with high numbers share one, as fences name
// all.
VRegInfo* StateOf(Translator& t, int32_t uav) {
  constexpr int32_t kMostStates = 12;
  return t.Register(RegUAV, std::min(uav, kMostStates - 1));
}
std::vector<VRegInfo*> StatesOfAll(Translator& t) {
  std::vector<VRegInfo*> states;
  for (uint32_t i = 0; i < t.cfg->uavs.size(); ++i) {
    if (std::as_const(t.cfg->uavs)[i].kind == uav_info::NotDeclared) continue;
    VRegInfo* state = StateOf(t, static_cast<int32_t>(i));
    if (states.empty() || states.back() != state) states.push_back(state);
  }
  return states;
}

// Chips without UAVs have a memory for all of them. It stands behind the last one.
bool HasUavs(const Translator& t) { return t.chip.facts.generation >= Generation::Marb; }

int32_t CommonMemoryOf(Translator& t) {
  const int32_t memory = t.chip.facts.numUavs;
  uav_info& all = t.cfg->uavs[static_cast<uint32_t>(memory)];
  all.kind = uav_info::Raw;
  all.skipUsage = true;
  return memory;
}

struct Uav {
  Uav(Translator& t, const Statement& statement);

  int32_t number;
  int32_t memory;  // that accesses name
  uint8_t elementWidth = 0;
  bool isSigned = false;
  bool address64 = false;
  bool isIndexed;  // the number comes from the last source
};

Uav::Uav(Translator& t, const Statement& statement) : number(static_cast<int32_t>(statement.field(16, 10))) {
  const bool isArena = info(statement.opcode).group == Group::ArenaAccess;
  isIndexed = !isArena && statement.isExtended();
  address64 = !isArena && statement.field(29, 1);
  switch (statement.opcode) {
    case il_uav_byte_load:
    case il_uav_short_load:
      isSigned = true;
      [[fallthrough]];
    case il_uav_ubyte_load:
    case il_uav_ushort_load:
    case il_uav_byte_store:
    case il_uav_short_store: {
      const bool isShort = statement.opcode == il_uav_short_load || statement.opcode == il_uav_ushort_load ||
                           statement.opcode == il_uav_short_store;
      elementWidth = isShort ? ElementShort : ElementByte;
      break;
    }
    case il_uav_arena_load:
    case il_uav_arena_store: {
      constexpr uint8_t kWidths[] = {0, ElementShort, ElementByte, 0};
      elementWidth = kWidths[statement.field(26, 2)];
      break;
    }
    default:
      break;
  }
  const bool isInArena =
      info(statement.opcode).group == Group::UavAtomic && statement.field(31, 1) && !statement.primary;
  if (isArena || isInArena) number = kArenaUav;
  if (number >= t.chip.facts.numUavs) t.Fail(sc::SCERR_BAD_PROGRAM, "the chip has no UAV with such a number");

  const sc::Vector<uav_info>& uavs = t.cfg->uavs;
  if (statement.isIndirect()) {
    // The program says here what the UAV is.
    const uint32_t what = *statement.resource;
    number = std::max(t.chip.facts.numUavs, static_cast<int32_t>(uavs.size()));
    uav_info& uav = t.cfg->uavs[static_cast<uint32_t>(number)];
    uav.isDescription = uav.skipUsage = true;
    if (!statement.primaryField(1, 1)) {
      uav.kind = uav_info::Typed;
      uav.textureType = static_cast<int32_t>(what & 63);
      uav.format = static_cast<int32_t>(what >> 6 & 15);
    } else {
      constexpr uint32_t kPrivate = 3;
      const uint32_t stride = statement.primaryField(2, 2) == kPrivate ? 1 : what >> 2;
      uav.kind = stride == 1 ? uav_info::Raw : uav_info::Structured;
      uav.stride = static_cast<int32_t>(stride);
    }
  } else if (uavs[static_cast<uint32_t>(number)].kind == uav_info::NotDeclared) {
    // The first one that is declared tells for one that isn't.
    for (uint32_t i = 0; i < uavs.size(); ++i)
      if (uavs[i].kind != uav_info::NotDeclared) {
        t.cfg->uavs[static_cast<uint32_t>(number)] = uavs[i];
        break;
      }
    if (uavs[static_cast<uint32_t>(number)].kind == uav_info::NotDeclared)
      t.Fail(sc::SCERR_BAD_PROGRAM, "a UAV isn't declared");
  }
  memory = number;
  if (HasUavs(t)) return;
  const bool isPlain = statement.opcode == il_uav_raw_load || statement.opcode == il_uav_raw_store ||
                       statement.opcode == il_uav_struct_load || statement.opcode == il_uav_struct_store;
  if (!isPlain || isIndexed || uavs[static_cast<uint32_t>(number)].kind == uav_info::Typed)
    t.Unsupported(statement);
  memory = CommonMemoryOf(t);
}

Value AddressOf(Translator& t, const Statement& statement, const Uav& access) {
  const uav_info& uav = t.cfg->uavs[static_cast<uint32_t>(access.number)];
  const Value source = t.ReadPlain(statement, 0);
  const bool hasElements = statement.opcode == il_uav_struct_load || statement.opcode == il_uav_struct_store;
  switch (uav.kind) {
    case uav_info::Raw:
      if (access.address64) return source.Swizzled({{0, 1, kAny, kAny}});
      if (!uav.countsWords && (!hasElements || uav.stride == 0)) return source.Channel(0);
      break;
    case uav_info::Structured:
      if (t.chip.UseNewIR()) return source.Swizzled({{0, 1, kAny, kAny}});
      break;
    default:
      return uav.textureType == Texture1dArray ? source.Swizzled({{0, 1, 1, 3}}) : source;
  }
  // In words, far elements' addresses don't wrap around to near ones.
  const bool countsWords = HasUavs(t) && (uav.kind == uav_info::Structured || uav.countsWords);
  const int32_t stride = countsWords ? uav.stride : 4 * uav.stride;
  const Value element = t.emit.Compute(IrMulLowInt, {source.Channel(0), stride});
  const Value offset = countsWords ? t.emit.Compute(IrLshrInt, {source.Channel(1), 2}) : source.Channel(1);
  return t.emit.Emit(IrAddInt, {element.Channel(0), offset.Channel(0)}).Channel(0);
}

// The client tells how many words the first chips' memory has. What lies behind goes nowhere.
Value CheckBounds(Translator& t, const Value& address) {
  constexpr int32_t kNowhere = -16;
  if (t.cfg->buffers.resourceSizes < 0) t.Fail(sc::SCERR_BAD_PROGRAM, "the client has no buffer with sizes");
  const Value size = t.LoadConstant(t.cfg->buffers.resourceSizes, 0).Channel(0);
  const Value word = t.emit.Emit(IrLshrInt, {address, 2}).Channel(0);
  const Value isOutside = t.emit.Emit(IrSetGEUint, {word, size}).Channel(0);
  return t.emit.Emit(IrCndEInt, {isOutside, address, kNowhere}).Channel(0);
}

// The client tells where a UAV's buffer begins behind the place that its descriptor has.
Value AddOffset(Translator& t, const Statement& statement, const Uav& access, const Value& address) {
  constexpr int32_t kOffsets = 150;
  const uav_info uav = std::as_const(t.cfg->uavs)[static_cast<uint32_t>(access.number)];
  const bool isTyped = uav.kind == uav_info::Typed;
  if ((isTyped && uav.textureType != TextureBuffer) || access.address64 || statement.isIndirect())
    return address;
  Value number(access.number);
  if (access.isIndexed)
    number = t.emit.Emit(IrAddInt, {t.ReadPlain(statement, statement.sources.size() - 1).Channel(0), number});
  IRInst* load = t.emit.Make(IrLdBuffer, t.emit.Temp(), {number.Channel(0)});
  load->Data<FetchPayload>().resource = kOffsets;
  load->Data<FetchPayload>().textureType = TextureBuffer;
  t.emit.Append(load);
  Value offset = Value(load->dest()).Channel(0);
  // Older chips count in words.
  if (!t.chip.UseNewIR() && uav.kind == uav_info::Raw)
    offset = t.emit.Emit(IrLshlInt, {offset, 2}).Channel(0);
  if (!t.chip.UseNewIR() || uav.kind != uav_info::Structured)
    return t.emit.Emit(IrAddInt, {address.Channel(0), offset}).Channel(0);
  VRegInfo* place = t.emit.Temp();
  t.emit.Emit(IrMovFloat, Result(place, ScalarMask[0]), {address.Channel(0)});
  t.emit.Emit(IrAddInt, Result(place, ScalarMask[1]), {address.Channel(1), offset});
  return Value(place).Swizzled({{0, 1, kAny, kAny}});
}

// Where clients say that the chip looks for a layer also in images that have none.
Value NameFirstLayer(Translator& t, const Uav& access, const Value& address) {
  constexpr int32_t kFirst = 0;
  const uav_info& uav = std::as_const(t.cfg->uavs)[static_cast<uint32_t>(access.number)];
  const bool isFlat =
      uav.kind == uav_info::Typed && (uav.textureType == Texture1d || uav.textureType == Texture2d);
  if (!isFlat || t.chip.UseNewIR() || !t.cfg->compiler->OptFlagIsOn(sc::SCFLAG_FIRST_LAYER)) return address;
  VRegInfo* place = t.emit.Temp();
  t.emit.Emit(IrMovFloat, place, {address});
  t.emit.Emit(IrMovFloat, Result(place, ScalarMask[2]), {kFirst});
  return Value(place);
}

// The address with all that the client wants done to it.
Value PlaceOf(Translator& t, const Statement& statement, const Uav& access, bool isLoad = false) {
  const Value address = NameFirstLayer(t, access, AddressOf(t, statement, access));
  const sc::CompilerBase& compiler = *t.cfg->compiler;
  if (!HasUavs(t))
    return compiler.OptFlagIsOn(sc::SCFLAG_CHECK_UAV_BOUNDS) && !t.mayDemandPrecision
               ? CheckBounds(t, address)
               : address;
  // Before the PD family loads find the buffer by a resource, which begins in the right place.
  const bool hasOffset = compiler.OptFlagIsOn(sc::SCFLAG_UAV_OFFSETS) && (t.chip.UseNewIR() || !isLoad);
  return hasOffset ? AddOffset(t, statement, access, address) : address;
}

void Describe(Translator& t, const Statement& statement, const Uav& access, IRInst* inst) {
  constexpr uint32_t kCached = 1, kUncached = 2;
  UavPayload& how = inst->Data<UavPayload>();
  how.uav = static_cast<int16_t>(access.memory);
  how.elementWidth = access.elementWidth;
  how.signExtend = access.isSigned;
  how.address64 = access.address64;
  how.atLevel = statement.opcode == il_uav_load_mip || statement.opcode == il_uav_store_mip;
  const bool isAtomic = info(statement.opcode).group == Group::UavAtomic;
  const uint32_t caching =
      isAtomic ? 0 : statement.field(info(statement.opcode).group == Group::ArenaAccess ? 28 : 26, 2);
  how.cachedResourceLoad = caching == kCached;
  how.glcRequest = caching == kUncached;
  if (!isAtomic) {
    how.format = static_cast<int32_t>(statement.primaryField(4, 4));
    how.numberFormat = static_cast<int32_t>(statement.primaryField(8, 3));
  }
  how.resourceInRegister = access.isIndexed;
  how.wideResource = t.chip.UseNewIR() && statement.isIndirect();
  if (!access.isIndexed) return;
  // An address has two channels.
  const Value index = t.ReadPlain(statement, statement.sources.size() - 1);
  SetSource(inst, inst->AddInput(),
            how.wideResource ? index.Swizzled({{0, 1, kAny, kAny}}) : index.Channel(0));
}

// An access by an index may go to any of them.
void AppendOrdered(Translator& t, const Uav& access, IRInst* inst) {
  if (!access.isIndexed) return t.emit.Append(inst);
  VRegInfo* own = StateOf(t, access.memory);
  const bool isLoad = inst->op() == IrUavLoad;
  const std::vector<VRegInfo*> states = StatesOfAll(t);
  for (VRegInfo* state : states)
    if (state != own) AddMemory(inst, state);
  t.emit.Append(inst);
  for (VRegInfo* state : states)
    if (!isLoad && state != own) t.emit.Emit(IrProjection, state, {Value(own)});
}

// A program may promise that a load lies at a multiple of its size. The client then may have a resource that
// counts by that; 0: it has none.
uint8_t ElementWordsOf(const Translator& t, const Statement& statement, const Uav& access,
                       SwizzleOrMaskInfo loaded) {
  const bool isAligned = statement.opcode != il_uav_arena_load && statement.field(30, 1);
  const uav_info& uav = std::as_const(t.cfg->uavs)[static_cast<uint32_t>(access.number)];
  if (!isAligned || access.isIndexed || statement.isIndirect() || uav.kind == uav_info::Typed ||
      !t.chip.client || !t.cfg->compiler->OptFlagIsOn(sc::SCFLAG_CACHED_ELEMENTS))
    return 1;
  const bool isPair = loaded[1] == kWritten && loaded[2] != kWritten;
  const uint8_t words = loaded[3] == kWritten ? 4 : isPair ? 2 : 1;
  return t.chip.client->cachedResourceConsts[words / 2][access.number] != 0 ? words : 1;
}

void LoadUav(Translator& t, const Statement& statement, const Uav& access, VRegInfo* memory) {
  const Value address = PlaceOf(t, statement, access, true);
  t.WriteTo(statement.destinations[0], IrUavLoad, [&](const Result& result) {
    IRInst* load = t.emit.Make(IrUavLoad, result, {Value(memory), address});
    Describe(t, statement, access, load);
    const bool hasStatus = statement.primaryField(11, 1);
    load->Data<UavPayload>().fetchStatus = hasStatus;
    if (load->Data<UavPayload>().cachedResourceLoad)
      load->Data<UavPayload>().elementWords = ElementWordsOf(t, statement, access, result.mask);
    AppendOrdered(t, access, load);
    if (hasStatus) KeepStatus(t, result);
  });
}

// What lanes keep stands behind the common memory.
int32_t KeptMemoryOf(const Translator& t) { return t.chip.facts.numUavs + 1; }

void DeclareKeptMemory(Translator& t, const Statement& statement) {
  if (HasUavs(t)) t.Unsupported(statement);
  constexpr uint32_t kMostElements = 1 << 12, kChannels = 4;
  const uint32_t elements = statement.sources[0].index.offset;
  if (elements == 0 || elements >= kMostElements)
    t.Fail(sc::SCERR_BAD_PROGRAM, "an array has no possible size");
  uav_info& kept = t.cfg->uavs[static_cast<uint32_t>(KeptMemoryOf(t))];
  kept.kind = uav_info::Typed;
  kept.stride = static_cast<int32_t>(kChannels * elements);
  kept.skipUsage = true;
}

int32_t MemoryOf(Translator& t, RegisterFile file) {
  if (file == RegisterFile::GlobalArray) return CommonMemoryOf(t);
  const int32_t memory = KeptMemoryOf(t);
  if (std::as_const(t.cfg->uavs)[static_cast<uint32_t>(memory)].kind == uav_info::NotDeclared)
    t.Fail(sc::SCERR_BAD_PROGRAM, "an array isn't declared");
  return memory;
}

IRInst* MakeAccess(Translator& t, Op op, const Result& result, const Value& first, RegisterFile file,
                   const Value& element) {
  constexpr int32_t kLog2OfBytes = 4;
  const Value address = file == RegisterFile::GlobalArray
                            ? t.emit.Emit(IrLshlInt, {element.Channel(0), kLog2OfBytes}).Channel(0)
                            : element.Channel(0);
  IRInst* access = t.emit.Make(op, result, {first, address});
  access->Data<UavPayload>().uav = static_cast<int16_t>(MemoryOf(t, file));
  return access;
}

void StoreUav(Translator& t, const Statement& statement, const Uav& access, VRegInfo* memory) {
  const Value address = PlaceOf(t, statement, access);
  Result result = memory;
  // The destination only tells which channels there are.
  if (!statement.destinations.empty())
    for (int c = 0; c < 4; ++c)
      result.mask[c] = statement.destinations[0].write[c] == Destination::Skip ? kMasked : kWritten;
  if (access.elementWidth != 0) result.mask = ScalarMask[0];
  IRInst* store = t.emit.Make(IrUavStore, result, {t.ReadPlain(statement, 1), address});
  Describe(t, statement, access, store);
  AppendOrdered(t, access, store);
}

void AtomicUav(Translator& t, const Statement& statement, Op op, const Uav& access, VRegInfo* memory) {
  const Value address = PlaceOf(t, statement, access);
  const bool isWide = statement.primaryField(12, 1);
  if (isWide && !t.chip.UseNewIR()) t.Unsupported(statement);
  Value data = t.ReadPlain(statement, 1).Swizzled(isWide ? kPair : ScalarSwizzle[0]);
  if (op == IrUavCmpSt) {
    const Value compared = t.Read(statement, 2).Swizzled(isWide ? kPair : ScalarSwizzle[0]);
    VRegInfo* both = t.emit.Temp();
    t.emit.Emit(IrMovFloat, Result(both, isWide ? kPairMask : ScalarMask[0]), {data});
    const SwizzleOrMaskInfo place = isWide ? SwizzleOrMaskInfo{{kMasked, kMasked, kWritten, kWritten}}
                                           : ScalarMask[t.chip.facts.atomicCompareChannel];
    t.emit.Emit(IrMovFloat, Result(both, place), {compared});
    data = Value(both);
  }
  IRInst* atomic = t.emit.Make(op, memory, {data, address});
  Describe(t, statement, access, atomic);
  atomic->Data<UavPayload>().wide = isWide;
  atomic->Data<UavPayload>().returnsOld = !statement.destinations.empty();
  AppendOrdered(t, access, atomic);
  FinishAtomic(t, statement, memory, isWide);
}

}  // namespace

void AccessUav(Translator& t, const Statement& statement, Op op) {
  // Clients may want UAVs that aren't there to hold 0 and keep nothing.
  const bool isNamed = info(statement.opcode).group != Group::ArenaAccess && !statement.isExtended();
  if (t.cfg->compiler->OptFlagIsOn(sc::SCFLAG_ALLOW_UNDECLARED) && isNamed &&
      std::as_const(t.cfg->uavs)[statement.field(16, 10)].kind == uav_info::NotDeclared) {
    if (op != IrUavStore && !statement.destinations.empty()) t.Move(statement.destinations[0], 0);
    return;
  }
  const Uav access(t, statement);
  VRegInfo* memory = StateOf(t, access.memory);
  if (op == IrUavLoad) return LoadUav(t, statement, access, memory);
  if (op == IrUavStore) return StoreUav(t, statement, access, memory);
  AtomicUav(t, statement, op, access, memory);
}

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
  if (how.threads || !t.chip.UseNewIR())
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
  t.chip.UseNewIR() ? t.emit.Append(barrier) : t.flow.Barrier(barrier);
}

constexpr Handler kRows[] = {
    {il_fence, Fence},
    {il_dcl_lds_size_per_thread, DeclareOwnMemory},
    {il_dcl_lds_sharing_mode, DeclareSharing},
    {il_dcl_shared_temp, DeclareSharedRegisters},
    {il_dcl_persistent_array, DeclareKeptMemory},
    {il_init_shared_registers_2, InitSharedRegister},
    {il_lds_read_vec, LoadOwn},
    {il_lds_write_vec, StoreOwn},
    {il_append_buf_alloc, Count},
    {il_append_buf_consume, Count},
    {il_lds_load_vec, AccessVector},
    {il_lds_store_vec, AccessVector},
};

}  // namespace

Value LoadElement(Translator& t, RegisterFile file, const Value& element) {
  VRegInfo* value = t.emit.Temp();
  const Value memory(StateOf(t, MemoryOf(t, file)));
  t.emit.Append(MakeAccess(t, IrUavLoad, value, memory, file, element));
  return Value(value);
}

void StoreElement(Translator& t, RegisterFile file, const Value& element, const Value& value,
                  SwizzleOrMaskInfo channels) {
  const Result memory(StateOf(t, MemoryOf(t, file)), channels);
  t.emit.Append(MakeAccess(t, IrUavStore, memory, value, file, element));
}

const Handlers kMemoryHandlers = kRows;

}  // namespace ilc::il2ir
