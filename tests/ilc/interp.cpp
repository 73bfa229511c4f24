// Work-items run one after the other, each up to its next barrier.
#include "interp.h"

#include <algorithm>
#include <cfenv>
#include <cmath>

#include "ilc/groups/place.h"
#include "ilc/ir/print.h"
#include "ilc/regalloc/ranges.h"

namespace ilc {
namespace {

float AsFloat(uint32_t bits) { return NumberRep{bits}.AsFloat(); }
uint32_t AsBits(float number) { return NumberRep::OfFloat(number).bits; }

}  // namespace

struct Interp::Group {
  Interp::Dim id, count;
  std::vector<uint8_t> lds;
};

static Interp::Dim GroupSizeOf(const ComputeInfo& compute) {
  const int32_t* size = compute.groupSize;
  return {std::max(1, size[0] ? size[0] : compute.flatGroupSize), std::max(1, size[1]), std::max(1, size[2])};
}

struct Interp::Item {
  enum State { Running, AtBarrier, Done };

  Interp& interp;
  Group& group;
  Dim local;
  State state = Running;

  Block* block;
  Block* from = nullptr;
  IRInst* inst;
  std::map<const VRegInfo*, Value> registers;
  std::map<const IRInst*, Value> values;
  std::map<std::pair<bool, int>, Value> named;  // by whether it was allocated, and number
  struct Result {
    std::pair<bool, int> name;
    size_t channel;
    uint32_t bits;
  };
  std::vector<Result> results;  // of the group that runs
  std::map<const LoopRegion*, int64_t> iterations;
  std::map<int, std::vector<Value>> scratch;
  std::vector<Block*> calls;

  Item(Interp& interp, Group& group, Dim local)
      : interp(interp), group(group), local(local), block(interp.cfg_->entry), inst(block->insts.First()) {}

  [[noreturn]] void Fail(const std::string& what) const {
    throw std::runtime_error(what + (inst ? ": " + ToText(*inst) : "") + " in B" + std::to_string(block->id));
  }

  // ---- operands ----

  Value Garbage() const { return {interp.garbage, interp.garbage, interp.garbage, interp.garbage}; }

  // What the chip or the driver supplies.
  Value InitialValue(RegType type, int32_t) const {
    const Dim size = GroupSizeOf(interp.cfg_->compute);
    const auto word = [](int number) { return static_cast<uint32_t>(number); };
    const int sizes[3] = {size.x, size.y, size.z};
    const int flat = local.x + sizes[0] * (local.y + sizes[1] * local.z);
    switch (type) {
      case RegI_TID:
        return {word(local.x), word(local.y), word(local.z), 0};
      case RegI_TIDF:
        if (interp.cfg_->compute.readsOneId) {
          const uint32_t items = word(sizes[0] * sizes[1] * sizes[2]), wave = 64;
          return {InitialValue(RegT_BIDF, 0)[0] * ((items + wave - 1) / wave * wave) + word(flat)};
        }
        if (interp.cfg_->chip->facts.generation < Generation::Marb)  // the first chips have them all there
          return {word(flat), InitialValue(RegA_TIDF, 0)[0], 0, InitialValue(RegT_BIDF, 0)[0]};
        return {word(flat), word(flat), word(flat), word(flat)};
      case RegA_TID:
        return {word(local.x + group.id.x * sizes[0]), word(local.y + group.id.y * sizes[1]),
                word(local.z + group.id.z * sizes[2]), 0};
      case RegT_BID:
        return {word(group.id.x), word(group.id.y), word(group.id.z), 0};
      case RegT_BIDF:
      case RegA_TIDF: {
        const int number = group.id.x + group.count.x * (group.id.y + group.count.y * group.id.z);
        const uint32_t id = word(type == RegT_BIDF ? number : number * sizes[0] * sizes[1] * sizes[2] + flat);
        return {id, id, id, id};
      }
      default:
        return Garbage();
    }
  }

  static std::pair<bool, int> NameOf(const IRInst* inst) {
    return {inst->Is(InstPreNamed), inst->destNumber};
  }

  // Registers of arrays.
  std::pair<bool, int> ElementOf(const IRInst* access) const {
    constexpr int kFirst = 1 << 16;
    const IRInst* address = AddressOf(access);
    const int number = access->destOffset + (address ? static_cast<int>(values.at(address)[0]) : 0);
    if (number < 0 || number >= interp.cfg_->arrayRegisters)
      Fail("there is no element " + std::to_string(number));
    return {true, kFirst + number};
  }

  // What a projection sees of a constant buffer.
  Value Constant(const IRInst* projection) const {
    const IRInst* buffer = projection->GetParm(1);
    const int number =
        buffer->op() == IrSetCFIndex ? static_cast<int>(values.at(buffer)[0]) : buffer->destNumber;
    const auto found = interp.constants.find(number);
    if (found == interp.constants.end()) Fail("no constant buffer " + std::to_string(number));
    const std::vector<uint8_t>& memory = found->second;
    Value value = Garbage();
    for (size_t c = 0; c < 4; ++c) {
      const size_t place = 16 * static_cast<size_t>(projection->destOffset) + 4 * c;
      if (place + 4 <= memory.size()) std::memcpy(&value[c], memory.data() + place, 4);
    }
    return value;
  }

  Value Fetch(const Operand& input) const {
    if (input.parm()) {
      const IRInst* def = input.parm();
      if (def->IsLoadConst()) {
        Value value = Garbage();
        for (int c = 0; c < 4; ++c)
          if (def->KonstIsDefined(c))
            value[static_cast<size_t>(c)] = def->Data<LiteralPayload>().value[c].value;
        return value;
      }
      if (def->destType == Regkc) return Constant(def);
      if (IsArrayElement(def) || (interp.isScheduled && IsInRegister(def))) {
        const auto found = named.find(IsArrayElement(def) ? ElementOf(def) : NameOf(def));
        return found == named.end() ? Garbage() : found->second;
      }
      const auto found = values.find(def);
      return found == values.end() ? Garbage() : found->second;
    }
    if (!input.reg()) return Garbage();
    const auto found = registers.find(input.reg());
    return found == registers.end() ? InitialValue(input.reg()->type, input.reg()->number) : found->second;
  }

  // Where the operation's numbers have their sign.
  uint32_t Sign(int channel) const {
    const std::string_view name = inst->info->name;
    if (name.find("16") != std::string_view::npos && inst->op() != IrFlt32ToFlt16) return 0x8000;
    const bool isDouble = inst->info->opClass == OpClass::Double && inst->op() != IrFlt32To64;
    return isDouble && channel % 2 == 0 ? 0 : 0x80000000;
  }

  // As the operation sees it, modifiers and all.
  Value Read(int i) const {
    const Operand& input = inst->In(i);
    const Value source = Fetch(input);
    Value value;
    for (int c = 0; c < 4; ++c) {
      const int selector = input.swizzle[c];
      uint32_t bits = selector < 4        ? source[static_cast<size_t>(selector)]
                      : selector == kZero ? 0
                      : selector == kOne  ? 0x3F800000
                                          : interp.garbage;
      if (input.absolute) bits &= ~Sign(c);
      if (input.negate) bits ^= Sign(c);
      value[static_cast<size_t>(c)] = bits;
    }
    return value;
  }

  static void ClampDouble(uint32_t* pair) {
    double number;
    std::memcpy(&number, pair, sizeof number);
    number = number > 0 ? std::min(number, 1.0) : 0;
    std::memcpy(pair, &number, sizeof number);
  }

  // Fetches bring words to other channels.
  const SwizzleOrMaskInfo& OrderOfResult() const {
    if (inst->op() == IrCbLoad) return inst->Data<MemoryPayload>().swizzle;
    if (inst->op() == IrUavLoad) return inst->Data<UavPayload>().swizzle;
    return inst->op() == IrLdBuffer || inst->op() == IrImmedConstLoad ? inst->Data<FetchPayload>().swizzle
                                                                      : kXYZW;
  }

  bool Fetches(size_t word) const {
    for (int c = 0; c < 4; ++c)
      if (inst->mask[c] == kWritten && OrderOfResult()[c] == static_cast<int>(word)) return true;
    return false;
  }

  void Write(Value result) {
    const Value fetched = result;
    const SwizzleOrMaskInfo& order = OrderOfResult();
    for (int c = 0; c < 4; ++c)
      if (SrcChannelHasData(order[c])) result[static_cast<size_t>(c)] = fetched[order[c]];
    const bool isDouble = inst->info->opClass == OpClass::Double;
    if (isDouble && inst->clamp)
      for (size_t c = 0; c < 4; c += 2) ClampDouble(&result[c]);
    Value kept = Garbage();
    if (inst->HasPWInput())
      kept = Fetch(inst->In(inst->NumInputs()));
    else if (inst->dest() && registers.count(inst->dest()))
      kept = registers[inst->dest()];
    for (int c = 0; c < 4; ++c) {
      uint32_t& bits = result[static_cast<size_t>(c)];
      switch (inst->mask[c]) {
        case kWritten:
          if (inst->shift) bits = AsBits(std::ldexp(AsFloat(bits), inst->shift));
          if (inst->clamp && !isDouble) {
            const float number = AsFloat(bits);
            bits = AsBits(number > 0 ? std::min(number, 1.0f) : 0.0f);  // a NaN becomes 0
          }
          break;
        case kMasked:
          bits = kept[static_cast<size_t>(c)];
          break;
        default:
          bits = inst->mask[c] == kWriteOne ? 0x3F800000 : 0;
      }
    }
    if (inst->dest()) registers[inst->dest()] = result;
    values[inst] = result;
    if (!interp.isScheduled || !IsInRegister(inst)) return;
    const IRInst* before = inst->GetPWInput();
    const bool isMoved = before && NameOf(before) != NameOf(inst);
    for (int c = 0; c < 4; ++c)
      if (inst->mask[c] != kMasked || isMoved)
        results.push_back({NameOf(inst), static_cast<size_t>(c), result[static_cast<size_t>(c)]});
  }

  void WriteElement() {
    const Value value = Read(1);
    for (size_t c = 0; c < 4; ++c)
      if (inst->mask[static_cast<int>(c)] == kWritten) results.push_back({ElementOf(inst), c, value[c]});
  }

  void FinishGroup() {
    for (const Result& result : results)
      named.emplace(result.name, Garbage()).first->second[result.channel] = result.bits;
    results.clear();
  }

  // ---- memory ----

  template <class T = uint32_t>
  T* At(std::vector<uint8_t>& memory, uint64_t offset) const {
    if (offset + sizeof(T) > memory.size())
      Fail("access at byte " + std::to_string(offset) + " of " + std::to_string(memory.size()));
    if (offset % sizeof(T)) Fail("misaligned access at byte " + std::to_string(offset));
    return reinterpret_cast<T*>(memory.data() + offset);
  }

  uint64_t UavAddress(const Value& address, int uav) const {
    const uav_info& info = interp.cfg_->uavs[static_cast<uint32_t>(uav)];
    const auto extra = static_cast<uint32_t>(inst->Data<UavPayload>().offset);
    if (info.kind == uav_info::Structured)
      return uint64_t{address[0]} * static_cast<uint32_t>(info.stride) * 4 + address[1] + extra;
    return uint64_t{address[0]} * (info.kind == uav_info::Typed || info.countsWords ? 4 : 1) + extra;
  }

  // Gives what was there before, in each channel, or in pairs of them.
  Value Share(std::vector<uint8_t>& memory, uint64_t address, Op op, const Value& a, const Value& b) {
    const SharedAccess* access = FindSharedAccess(op);
    if (!access) Fail("no meaning");
    const auto wide = [](const Value& v) { return v[0] | uint64_t{v[1]} << 32; };
    uint64_t old = 0;
    const auto run = [&](auto* place) {
      old = static_cast<uint64_t>(*place);
      if (access->isSigned)
        old = static_cast<uint64_t>(
            int64_t{static_cast<std::make_signed_t<std::remove_pointer_t<decltype(place)>>>(*place)});
      if (access->compute)
        *place = static_cast<std::remove_pointer_t<decltype(place)>>(access->compute(old, wide(a), wide(b)));
    };
    switch (access->bytes) {
      case 1:
        run(At<uint8_t>(memory, address));
        break;
      case 2:
        run(At<uint16_t>(memory, address));
        break;
      case 4:
        run(At<uint32_t>(memory, address));
        break;
      default:
        run(At<uint64_t>(memory, address));
    }
    const auto low = static_cast<uint32_t>(old), high = static_cast<uint32_t>(old >> 32);
    return access->bytes == 8 ? Value{low, high, low, high} : Value{low, low, low, low};
  }

  void Uav() {
    const UavPayload& how = inst->Data<UavPayload>();
    const bool isDescribed = interp.cfg_->uavs[static_cast<uint32_t>(how.uav)].isDescription;
    const int uav = (isDescribed ? 0 : how.uav) +
                    (how.resourceInRegister ? static_cast<int>(Read(inst->OperationInputs() + 1)[0]) : 0);
    // The first chips have one memory for all.
    constexpr int kAll = 12;
    const bool isShared = uav == kAll && interp.cfg_->chip->facts.generation < Generation::Marb;
    const auto found = isShared ? interp.uavs.begin() : interp.uavs.find(uav);
    if (found == interp.uavs.end()) Fail("no UAV " + std::to_string(uav));
    std::vector<uint8_t>& memory = found->second;
    const uint64_t address = UavAddress(Read(2), how.uav);
    const bool isLoad = inst->op() == IrUavLoad;
    if (how.elementWidth == ElementByte || how.elementWidth == ElementShort) {
      const bool isByte = how.elementWidth == ElementByte;
      const Op load = isByte           ? how.signExtend ? IrLDSReadByte : IrLDSReadUByte
                      : how.signExtend ? IrLDSReadShort
                                       : IrLDSReadUShort;
      const Op store = isByte ? IrLDSWriteByte : IrLDSWriteShort;
      const Value old = Share(memory, address, isLoad ? load : store, isLoad ? Value() : Read(1), {});
      if (isLoad) Write(old);
      return;
    }
    if (isLoad || inst->op() == IrUavStore) {
      Value data = isLoad ? Garbage() : Read(1);
      for (size_t c = 0; c < 4; ++c) {
        if (isLoad ? !Fetches(c) : inst->mask[static_cast<int>(c)] != kWritten) continue;
        uint32_t* word = At(memory, address + 4 * c * static_cast<uint32_t>(how.stride));
        isLoad ? data[c] = *word : * word = data[c];
      }
      if (isLoad) Write(data);
      return;
    }
    const Value data = Read(1);
    const Op op = SharedAccessOf(inst->op(), how.wide);
    if (inst->op() != IrUavCmpSt) return Write(Share(memory, address, op, data, {}));
    const uint32_t compared = data[interp.cfg_->chip->facts.atomicCompareChannel];
    Write(Share(memory, address, op, how.wide ? Value{data[2], data[3]} : Value{compared}, data));
  }

  // Elements of one dword each, or dwords from an address on.
  void Buffer() {
    const FetchPayload& how = inst->Data<FetchPayload>();
    const std::string_view name = inst->info->name;
    const bool isIndexed = name.find("Ext") != std::string_view::npos,
               isRaw = name.find("SrvBuffer") != std::string_view::npos,
               isStructured = name.find("SrvStruct") != std::string_view::npos;
    const int number = how.resource + (isIndexed ? static_cast<int>(Read(2)[0]) : 0);
    const auto found = interp.buffers.find(number);
    if (found == interp.buffers.end()) Fail("no buffer " + std::to_string(number));
    const Value place = Read(1);
    uint64_t address = isRaw ? place[0] : uint64_t{place[0]} * 4;
    if (isStructured)
      address =
          address * static_cast<uint32_t>(interp.cfg_->resources[static_cast<uint32_t>(number)].stride) +
          place[1];
    Value data = Garbage();
    for (size_t c = 0; c < 4; ++c)
      if (Fetches(c)) data[c] = *At(found->second, address + 4 * c);
    Write(data);
  }

  void Lds() {
    const uint64_t address = uint64_t{Read(1)[0]} + static_cast<uint32_t>(inst->Data<LdsPayload>().offset);
    const int inputs = inst->OperationInputs();
    if (inst->op() == IrLDSWriteRel) {
      const auto distance = static_cast<uint32_t>(inst->Data<LdsPayload>().distance);
      Share(group.lds, address, IrLDSWrite, Read(2), {});
      Share(group.lds, address + distance, IrLDSWrite, Read(3), {});
      return;
    }
    if (inst->op() == IrLDSRead2) {
      const uint64_t second = uint64_t{Read(2)[0]} + static_cast<uint32_t>(inst->Data<LdsPayload>().offset);
      return Write(
          {Share(group.lds, address, IrLDSRead, {}, {})[0], Share(group.lds, second, IrLDSRead, {}, {})[0]});
    }
    const Value old =
        Share(group.lds, address, inst->op(), inputs > 1 ? Read(2) : Value(), inputs > 2 ? Read(3) : Value());
    if (inst->Is(Attr::LdsRead) || inst->Is(Attr::LdsReturn)) Write(old);
  }

  void Gds() {
    if (inst->op() == IrGdsAlloc || inst->op() == IrGdsConsume) {
      uint32_t* counter = At(interp.gds, 4 * static_cast<uint64_t>(inst->Data<GdsPayload>().counter));
      const uint32_t old = *counter;
      *counter += inst->op() == IrGdsAlloc ? 1 : -1;
      return Write({old, old, old, old});
    }
    Value in[3] = {Read(1)};
    const int inputs = std::min(3, inst->NumInputs() - inst->HasPWInput());
    if (interp.cfg_->chip->IsPDFamily())
      for (int i = 1; i < inputs; ++i) in[i] = Read(i + 1);
    else
      in[1] = {in[0][1]}, in[2] = {in[0][2]};
    const Value old = Share(interp.gds, in[0][0], inst->op(), in[1], in[2]);
    if (inst->Is(Attr::GdsRead) || inst->Is(Attr::GdsReturn) || inst->op() == IrGDSWrapRtnB32) Write(old);
  }

  void Memory() {
    const MemoryPayload& how = inst->Data<MemoryPayload>();
    if (inst->op() == IrCbLoad) {
      const Operand& buffer = inst->In(1);
      const bool isChosen = buffer.reg() ? buffer.reg()->type == RegCF_INDEX
                                         : buffer.parm() && buffer.parm()->op() == IrSetCFIndex;
      const int number = isChosen        ? static_cast<int>(Read(1)[0])
                         : buffer.reg()  ? buffer.reg()->number
                         : buffer.parm() ? buffer.parm()->destNumber
                                         : how.buffer;
      const auto found = interp.constants.find(number);
      if (found == interp.constants.end()) Fail("no constant buffer " + std::to_string(number));
      const uint64_t address = 16 * (uint64_t{Read(2)[0]} + static_cast<uint32_t>(how.offset));
      Value result = Garbage();
      for (size_t c = 0; c < 4; ++c)
        if (Fetches(c)) result[c] = *At(found->second, address + 4 * c);
      return Write(result);
    }
    std::vector<Value>& array = scratch[how.buffer];
    const int sizes = static_cast<int>(interp.cfg_->scratchSizes.size());
    if (array.empty())
      array.resize(how.buffer < sizes
                       ? static_cast<size_t>(interp.cfg_->scratchSizes[static_cast<uint32_t>(how.buffer)])
                       : 4096,
                   Garbage());
    const int64_t index = static_cast<int32_t>(Read(2)[0]) + int64_t{how.offset};
    if (index < 0 || index >= static_cast<int64_t>(array.size())) Fail("index " + std::to_string(index));
    Value& element = array[static_cast<size_t>(index)];
    if (inst->op() == IrScratchLoad) return Write(element);
    const Value data = Read(1);
    for (int c = 0; c < 4; ++c)
      if (inst->mask[c] == kWritten) element[static_cast<size_t>(c)] = data[static_cast<size_t>(c)];
  }

  // ---- operations ----

  float Dot(const Value& a, const Value& b, int count, bool legacy) const {
    float sum = 0;
    for (size_t c = 0; c < static_cast<size_t>(count); ++c) {
      const float x = AsFloat(a[c]), y = AsFloat(b[c]);
      sum += legacy && (x == 0 || y == 0) ? 0.0f : x * y;
    }
    return sum;
  }

  // ---- graphics ----

  void LoadInput(RegType type, int number) {
    const auto input = interp.inputs.find({type, number});
    if (input == interp.inputs.end()) Fail("there is no input " + std::to_string(number));
    Write(input->second);
  }

  void Export() {
    const InterfacePayload& how = inst->Data<InterfacePayload>();
    const Value value = Read(1);
    Value& exported = interp.exports.try_emplace({how.type, how.number}, Garbage()).first->second;
    for (int c = 0; c < 4; ++c)
      if (inst->mask[c] == kWritten) exported[static_cast<size_t>(c)] = value[static_cast<size_t>(c)];
  }

  static Value OfFloats(float x, float y, float z, float w) {
    return {NumberRep::OfFloat(x).bits, NumberRep::OfFloat(y).bits, NumberRep::OfFloat(z).bits,
            NumberRep::OfFloat(w).bits};
  }

  void Kill(Op comparison) { interp.isKilled |= FindChannelOp(comparison)(Read(1)[0], Read(2)[0], 0) != 0; }

  void Execute() {
    const Op op = inst->op();
    if (IsArrayStore(inst)) return WriteElement();
    if (inst->Is(Attr::MoveToAddress)) return Write(Read(1));
    switch (inst->info->shape.payload) {
      case Payload::Uav:
        return Uav();
      case Payload::Lds:
        return Lds();
      case Payload::Memory:
        return Memory();
      default:
        if (inst->Is(Attr::Gds)) return Gds();
    }
    switch (op) {
      case IrLoadConst:
        return;
      case IrLoad:
        return LoadInput(RegV, inst->Data<VertexInputPayload>().input);
      case IrLoadInterp:
        return LoadInput(inst->Data<InterfacePayload>().type, inst->Data<InterfacePayload>().number);
      case IrExportFloat:
        return Export();
      case IrSampleL:  // what is there tells where it was looked for
        return Write(Read(1));
      case IrGetResource:
        return Write({64, 32, 8, 1});
      case IrCube: {
        // From zzxy: the coordinates on the face, twice the largest component, and the face's number.
        const Value a = Read(1);
        const float x = AsFloat(a[2]), y = AsFloat(a[3]), z = AsFloat(a[0]);
        const float ax = std::fabs(x), ay = std::fabs(y), az = std::fabs(z);
        if (az >= ax && az >= ay) return Write(OfFloats(-y, z < 0 ? -x : x, 2 * z, z < 0 ? 5 : 4));
        if (ay >= ax) return Write(OfFloats(y < 0 ? -z : z, x, 2 * y, y < 0 ? 3 : 2));
        return Write(OfFloats(-y, x < 0 ? z : -z, 2 * x, x < 0 ? 1 : 0));
      }
      case IrKillEInt:
        return Kill(IrSetEInt);
      case IrKillNEInt:
        return Kill(IrSetNEInt);
      case IrKillGTInt:
        return Kill(IrSetGTInt);
      case IrKillGEInt:
        return Kill(IrSetGEInt);
      case IrKillGTUint:
        return Kill(IrSetGTUint);
      case IrKillGEUint:
        return Kill(IrSetGEUint);
      case IrKillEFloat:
        return Kill(IrSetE_Dx10);
      case IrKillNEFloat:
        return Kill(IrSetNE_Dx10);
      case IrKillGTFloat:
        return Kill(IrSetGTDx10);
      case IrKillGEFloat:
        return Kill(IrSetGE_Dx10);
      case IrUndefined:
      case IrLoadTemp:
      case IrMemInit:
        return Write(inst->destType == RegNone ? Garbage() : InitialValue(inst->destType, inst->destNumber));
      case IrMerge:
      case IrPhi:  // done with the edge
        return;
      // Each work-item is a wave of its own.
      case IrBallot:
        return Write({Read(1)[0] != 0, 0, Read(1)[0] != 0, 0});
      case IrMbcnt64:
        return Write({});
      case IrReadFirstLane:
        return Write(Read(1));
      case IrLdBuffer:
      case IrLdBufferExt:
      case IrLdSrvBufferPD:
      case IrLdSrvBufferPDExt:
      case IrLdSrvStructBufferPD:
      case IrLdSrvStructBufferPDExt:
        return Buffer();
      case IrCalleeDef:
        return Write(Read(1));
      case IrProjection:
        return inst->destType == Regkc || IsArrayElement(inst) ? void() : Write(Read(1));
      case IrImmedConstLoad: {
        const sc::Vector<uint32_t>& numbers = interp.cfg_->immediateBuffer;
        const uint32_t first = 4 * Read(1)[0];
        if (first >= numbers.size()) Fail("element " + std::to_string(first / 4));
        return Write({numbers[first], numbers[first + 1], numbers[first + 2], numbers[first + 3]});
      }
      case IrDot3:
      case IrDot3IEEE:
      case IrDot4:
      case IrDot4IEEE: {
        const bool legacy = op == IrDot3 || op == IrDot4;
        const uint32_t sum = AsBits(Dot(Read(1), Read(2), op == IrDot3 || op == IrDot3IEEE ? 3 : 4, legacy));
        return Write({sum, sum, sum, sum});
      }
      // Four bytes from four floats; four sums of bytes' distances as one.
      case IrF2u4: {
        const Value a = Read(1);
        uint32_t bytes = 0;
        for (size_t c = 0; c < 4; ++c)
          bytes = FindChannelOp(IrF2uByte)(a[c], static_cast<uint32_t>(c), bytes);
        return Write({bytes, bytes, bytes, bytes});
      }
      case IrSad4: {
        const Value a = Read(1), b = Read(2);
        uint32_t sum = Read(3)[0];
        for (size_t c = 0; c < 4; ++c) sum = FindChannelOp(IrSad)(a[c], b[c], sum);
        return Write({sum, sum, sum, sum});
      }
      // Mantissa and exponent.
      case IrFREXP64: {
        const Value a = Read(1);
        const uint64_t number = a[0] | uint64_t{a[1]} << 32,
                       mantissa = FindWideOp(IrFREXPMant64)(number, 0, 0);
        const auto exponent = static_cast<uint32_t>(FindWideOp(IrFREXPExp64)(number, 0, 0));
        return Write(
            {static_cast<uint32_t>(mantissa), static_cast<uint32_t>(mantissa >> 32), exponent, exponent});
      }
      case IrDot3F16:
      case IrDot4F16: {
        const Value a = Read(1), b = Read(2);
        uint32_t sum = FindChannelOp(IrMulFlt16)(a[0], b[0], 0);
        for (size_t c = 1; c < (op == IrDot3F16 ? 3u : 4u); ++c)
          sum = FindChannelOp(IrFmaF16)(a[c], b[c], sum);
        return Write({sum, sum, sum, sum});
      }
      // Counters of conditions want 0 where it holds, and otherwise 1.0.
      case IrPredSetEQ64:
      case IrPredSetGE64:
      case IrPredSetGT64: {
        const WideOp holds = FindWideOp(op == IrPredSetEQ64   ? IrSetE64
                                        : op == IrPredSetGE64 ? IrSetGE64
                                                              : IrSetGT64);
        const Value a = Read(1), b = Read(2);
        Value result;
        for (size_t c = 0; c < 4; ++c) {
          const size_t low = c & 2;
          const uint64_t x = a[low] | uint64_t{a[low + 1]} << 32, y = b[low] | uint64_t{b[low + 1]} << 32;
          result[c] = holds(x, y, 0) ? 0 : 0x3F800000;
        }
        return Write(result);
      }
      case IrDp3Add: {
        const uint32_t sum = AsBits(Dot(Read(1), Read(2), 3, true) + AsFloat(Read(3)[3]));
        return Write({sum, sum, sum, sum});
      }
      case IrDot2Add:
      case IrDot2AddIEEE: {
        const uint32_t sum = AsBits(Dot(Read(1), Read(2), 2, op == IrDot2Add) + AsFloat(Read(3)[2]));
        return Write({sum, sum, sum, sum});
      }
      default:
        break;
    }

    const int inputs = std::min(3, inst->OperationInputs());
    Value in[3] = {};
    for (int i = 0; i < inputs; ++i) in[i] = Read(i + 1);
    Value result = Garbage();
    if (const WideOp wide = FindWideOp(op)) {
      const auto pair = [](const Value& v, size_t c) { return v[c] | uint64_t{v[c + 1]} << 32; };
      for (size_t c = 0; c < 4; c += 2) {
        const uint64_t bits = wide(pair(in[0], c), pair(in[1], c), pair(in[2], c));
        result[c] = static_cast<uint32_t>(bits);
        result[c + 1] = static_cast<uint32_t>(bits >> 32);
      }
      return Write(result);
    }
    const ChannelOp compute = FindChannelOp(op);
    if (!compute) Fail("no meaning");
    if (interp.cfg_->ops().IsScalarOp(op)) {
      result.fill(compute(in[0][3], in[1][0], in[2][1]));
    } else {
      for (size_t c = 0; c < 4; ++c) result[c] = compute(in[0][c], in[1][c], in[2][c]);
    }
    Write(result);
  }

  // ---- control flow ----

  static bool Holds(RelOp relation, uint32_t a, uint32_t b) {
    const float x = AsFloat(a), y = AsFloat(b);
    const auto s = static_cast<int32_t>(a), t = static_cast<int32_t>(b);
    switch (relation) {
      case RelEq:
        return x == y;
      case RelNe:
        return !(x == y);
      case RelGt:
        return x > y;
      case RelGe:
        return x >= y;
      case RelLt:
        return x < y;
      case RelLe:
        return x <= y;
      case RelIntEq:
      case RelEqInt:
        return a == b;
      case RelIntNe:
      case RelNeInt:
        return a != b;
      case RelGtInt:
        return s > t;
      case RelGeInt:
        return s >= t;
      case RelLtInt:
        return s < t;
      case RelLeInt:
        return s <= t;
      case RelGtUint:
        return a > b;
      case RelGeUint:
        return a >= b;
      case RelLtUint:
        return a < b;
      case RelLeUint:
        return a <= b;
      default:
        return false;
    }
  }

  bool Condition() {
    inst = block->ifRegion->condition;
    // A compare reads the first channel that it uses.
    const auto value = [this](int i) {
      const int used = FindFirstWrittenChannel(MaskFromDefaultSwizzle(inst->In(i).swizzle));
      return Read(i)[static_cast<size_t>(std::max(0, used))];
    };
    return Holds(inst->Data<ComparePayload>().relation, value(1), inst->OperationInputs() > 1 ? value(2) : 0);
  }

  Block* NextBlock() {
    switch (block->kind) {
      case BlockKind::Exit:
        return nullptr;
      case BlockKind::IfHeader:
        return Condition() ? block->ifRegion->thenBlock : block->ifRegion->elseBlock;
      case BlockKind::LoopHeader: {
        LoopRegion* loop = block->loop;
        int64_t& done = iterations[loop];
        done = from == loop->footer ? done + 1 : 0;
        if (loop->isWhile) return block->successors[0];
        inst = loop->start;
        return done < static_cast<int32_t>(Read(1)[0]) ? block->successors[0] : block->successors[1];
      }
      case BlockKind::JumpTableHeader: {
        inst = block->table->inst;
        const auto selector = static_cast<int32_t>(Read(1)[0]);
        const int found = block->table->offsets.Find(selector);
        return found < 0 ? block->table->footer : block->successors[static_cast<uint32_t>(found)];
      }
      case BlockKind::Call:
        calls.push_back(block);
        return block->subroutine->entry;
      case BlockKind::SubrExit: {
        if (calls.empty()) Fail("a return without a call");
        Block* call = calls.back();
        calls.pop_back();
        from = call;
        return call->successors[0];
      }
      default:
        if (block->successors.empty()) Fail("no way on");
        return block->successors[0];
    }
  }

  void Enter(Block* next) {
    Block* source = block->Is(BlockKind::SubrExit) ? from : block;
    // All phis read before any is written.
    std::vector<std::pair<IRInst*, Value>> phis;
    const int edge =
        next->IsSubrEntry() ? next->subroutine->callers.Find(source) : next->WhichPredecessor(source);
    for (IRInst* phi = next->insts.First(); phi && phi->op() == IrPhi; phi = phi->Next()) {
      if (interp.isScheduled && IsInRegister(phi)) continue;
      inst = phi;
      phis.emplace_back(phi, Read(edge + 1));
    }
    for (auto& [phi, value] : phis) {
      inst = phi;
      Write(value);
    }
    from = source;
    block = next;
    inst = next->insts.First();
  }

  void RunToBarrier() {
    state = Running;
    for (;;) {
      if (++interp.steps_ > interp.maxSteps) Fail("it doesn't end");
      if (!inst) {
        Block* next = NextBlock();
        if (!next) {
          state = Done;
          return;
        }
        Enter(next);
        continue;
      }
      if (inst->Is(InstControl) && !inst->Is(Attr::Fence) && inst->info->shape.payload != Payload::Gds) {
        inst = inst->Next();  // NextBlock sees to it
        continue;
      }
      if (inst->op() == IrFence) {
        const bool waits = inst->Data<FencePayload>().threads;
        inst = inst->Next();
        if (!waits) continue;
        state = AtBarrier;
        return;
      }
      IRInst* done = inst;
      constexpr int kRoundings[] = {FE_TONEAREST, FE_TONEAREST, FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO};
      std::fesetround(kRoundings[done->rounding]);
      Execute();
      std::fesetround(FE_TONEAREST);
      if (!done->Is(InstGrouped)) FinishGroup();
      inst = done->Next();
    }
  }
};

void Interp::Run(Dim groups) {
  steps_ = 0;
  const ComputeInfo& compute = cfg_->compute;
  const Dim size = GroupSizeOf(compute);
  if (const int buffer = cfg_->buffers.groupInfo; buffer >= 0 && constants.count(buffer) == 0)
    constants[buffer] = Bytes(std::vector<int>{groups.x, groups.y, groups.z, 0, size.x, size.y, size.z, 0});
  Group group;
  group.count = groups;
  for (group.id.z = 0; group.id.z < groups.z; ++group.id.z) {
    for (group.id.y = 0; group.id.y < groups.y; ++group.id.y) {
      for (group.id.x = 0; group.id.x < groups.x; ++group.id.x) {
        group.lds.assign(static_cast<size_t>(compute.ldsBytes), 0xA5);
        std::vector<Item> items;
        Dim local;
        for (local.z = 0; local.z < size.z; ++local.z)
          for (local.y = 0; local.y < size.y; ++local.y)
            for (local.x = 0; local.x < size.x; ++local.x) items.emplace_back(*this, group, local);
        for (size_t waiting = items.size(); waiting != 0;) {
          waiting = 0;
          for (Item& item : items) {
            if (item.state == Item::Done) continue;
            item.RunToBarrier();
            waiting += item.state == Item::AtBarrier;
          }
          if (waiting != 0 && waiting != items.size())
            throw std::runtime_error("a barrier that not all reach");
        }
      }
    }
  }
}

}  // namespace ilc
