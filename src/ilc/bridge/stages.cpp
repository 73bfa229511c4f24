// Inputs of graphics programs, and what these hand on.
#include "ilc/bridge/handlers.h"
#include "ilc/bridge/vertex_fetch.h"

namespace ilc {

using namespace sc;

// Reads an input channel by channel. A load with operands names its own point in the triangle: x
// and y come from operand 1, are read once and serve all channels.
void LoadInput(IRTranslator& t, const IRInst* inst) {
  const uint32_t channels = ChannelsRead(inst);
  const bool isElsewhere = inst->op() == IrLoadInterp && inst->NumInputs() > 0;
  const SCSource x = isElsewhere ? t.Read(inst, 1, 0) : 0, y = isElsewhere ? t.Read(inst, 1, 1) : 0;
  for (int c = 0; c < 4; ++c) {
    if (!(channels >> c & 1) || inst->mask[c] != kWritten) continue;
    const StageInputs& stage = t.inputs.stage();
    // The copy gives each result an instruction of its own, since Read may return the same
    // register for several loads.
    SCInst* value =
        t.b.vop(op::v_mov_b32, isElsewhere ? stage.ReadAt(inst, c, x, y, t.b) : stage.Read(inst, c, t.b));
    t.SetResult(inst, c, value);
  }
}

namespace {

// The descriptor of the client's buffer knows the format.
void FetchInput(IRTranslator& t, const IRInst* inst) {
  constexpr SCOpcode kLoads[] = {op::buffer_load_format_x, op::buffer_load_format_xy,
                                 op::buffer_load_format_xyz, op::buffer_load_format_xyzw};
  constexpr uint32_t kDwords = 4;  // of a descriptor
  const uint32_t channels = ChannelsRead(inst);
  // __builtin_clz has no defined result for 0, so this has to come before it.
  if (channels == 0) return;
  const auto number = static_cast<uint32_t>(inst->Data<VertexInputPayload>().input);
  // With FetchesOwnInputs, x is the only channel that DefineVertex gives a register. It holds the
  // number of the element.
  const SCSource element = t.inputs.stage().Read(inst, 0, t.b);
  const SCSource buffer = t.inputs.Descriptor(SC_INTF_VERTEX_BUFFER, number, kDwords, t.b);
  // The highest channel that is read decides how many are loaded. x and z give 5, and 31 - 29 = 2
  // picks the load of xyz; y comes along unused.
  SCInst* load = t.b.vop(kLoads[31 - __builtin_clz(channels)], element, buffer, 0);
  // The element's number is an index, which the descriptor's stride turns into an address, and not
  // an offset in bytes.
  load->As<SCInstMemBuf>()->idxen = true;
  load->As<SCInstMemBuf>()->offen = false;
  for (int c = 0; c < 4; ++c)
    if (channels >> c & 1) t.SetResult(inst, c, load, c);
}

void LoadVertexInput(IRTranslator& t, const IRInst* inst) {
  FetchesOwnInputs(*t.info) ? FetchInput(t, inst) : LoadInput(t, inst);
}

// Notes an export. They are put together when all are known.
void Export(IRTranslator& t, const IRInst* inst) { t.exports.push_back(inst); }

// Loads are translated on the spot. Exports are only listed, and WriteExports makes instructions
// of the list at the end.
constexpr Handler kRows[] = {
    {IrLoadInterp, LoadInput},
    {IrLoad, LoadVertexInput},
    {IrExportFloat, Export},
    {IrExport, Export},
};

// ---- exports ----

// Up to four values for one place. What isn't written has the value that the place gives it, or none.
struct Values4 {
  SCSource value[4] = {0, 0, 0, 0};
  uint32_t written = 0;  // a bit for each

  // A default that is set through this counts as written too, so WithDefaults ends with all four
  // bits set.
  void Set(int place, const SCSource& source) {
    value[place] = source;
    written |= 1u << place;
  }
};
// What an unwritten channel gets: 1 in w and 0 elsewhere.
constexpr float kOrigin[] = {0, 0, 0, 1};

// Walks the noted exports once for each sort of target, so that what goes out follows the order of
// the targets and not that of the program. On the way it fills in the shader's info, which has to
// agree with what was exported.
class ExportWriter {
 public:
  explicit ExportWriter(IRTranslator& t) : t_(t) {}

  void WriteVertex() {
    auto* info = static_cast<SCShaderInfoVS*>(t_.info);
    // Starts as 0, 0, 0, 1, so a position goes out even if the program writes none. If it writes
    // several, the last one counts.
    Values4 position = WithDefaults({}), misc;
    for (const IRInst* inst : t_.exports) {
      if (inst->destType == RegEP) position = WithDefaults(ValuesOf(inst));
      // Size of a point, whether the edge is drawn, image of an array, viewport.
      if (inst->destType == RegES) misc.Set(0, FirstOf(inst));
      if (inst->destType == RegEF) misc.Set(1, FirstOf(inst));
      // These two are parameters as well, so WriteParameters still hands them on.
      for (int c = 0; c < 4; ++c) {
        if (!IsParameter(inst) || inst->mask[c] != kWritten) continue;
        if (UsageIn(inst, c) == UsageRenderTarget) misc.Set(2, t_.Read(inst, 1, c));
        if (UsageIn(inst, c) == UsageViewport) misc.Set(3, t_.Read(inst, 1, c));
      }
    }
    int32_t place = 0;
    // Places are filled without gaps: distances start at 2 behind `misc`, or at 1 when there is
    // none.
    Write(SCEXP_POS, place++, position);
    if (misc.written != 0) Write(SCEXP_POS, place++, misc);
    info->writesMiscVector = misc.written != 0;
    info->writesPointSize = misc.written & 1;
    info->writesEdgeFlag = misc.written >> 1 & 1;
    info->writesRenderTargetIndex = misc.written >> 2 & 1;
    info->writesViewportIndex = misc.written >> 3 & 1;
    WriteDistances(info, place);
    WriteParameters(info);
  }

  void WritePixel() {
    auto* info = static_cast<SCShaderInfoPS*>(t_.info);
    Values4 depth;
    // Depth, stencil and mask are separate outputs of the program but leave in one export, so all
    // are gathered first.
    for (const IRInst* inst : t_.exports) AddDepth(info, depth, inst);
    if (depth.written != 0) Write(SCEXP_DEPTH, 0, depth);
    for (int32_t target = 0; target < 8; ++target) {
      for (const IRInst* inst : t_.exports) {
        if (inst->destType != RegEC || inst->destNumber != target) continue;
        info->writtenTargets |= 1u << target;
        Write(SCEXP_PCOLOR, target, ValuesOf(inst));
      }
    }
    if (!t_.compiler->OptFlagIsOn(sc::SCFLAG_KEEP_TARGETS)) info->skippedTargets = ~info->writtenTargets;
  }

 private:
  static bool IsParameter(const IRInst* inst) { return InfoOf(inst->destType).kind == RegKind::Interpolator; }
  static uint8_t UsageIn(const IRInst* inst, int channel) {
    return inst->Data<InterfacePayload>().channel[channel].usage;
  }
  static uint32_t UsageIndexIn(const IRInst* inst, int channel) {
    return inst->Data<InterfacePayload>().channel[channel].usageIndex;
  }
  // The instruction has to write at least one channel, as FindFirstWrittenChannel gives a negative
  // number otherwise.
  SCSource FirstOf(const IRInst* inst) { return t_.Read(inst, 1, FindFirstWrittenChannel(inst->mask)); }

  Values4 ValuesOf(const IRInst* inst) {
    Values4 values;
    for (int c = 0; c < 4; ++c)
      if (inst->mask[c] == kWritten) values.Set(c, t_.Read(inst, 1, c));
    return values;
  }
  static Values4 WithDefaults(Values4 values) {
    for (int c = 0; c < 4; ++c)
      if (!(values.written >> c & 1)) values.Set(c, kOrigin[c]);
    return values;
  }

  Values4 ParameterOf(const IRInst* inst) {
    Values4 values = ValuesOf(inst);
    // The payload may name a value for an unwritten channel. A negative entry means that it
    // doesn't, and kOrigin steps in: with x and y written and nothing named, z is 0 and w is 1.
    const std::array<int, 4> others = UnwrittenChannelsOf(inst->Data<InterfacePayload>(), values.written);
    for (uint32_t c = 0; c < 4; ++c)
      if (!(values.written >> c & 1))
        values.Set(static_cast<int>(c), others[c] < 0 ? kOrigin[c] : static_cast<float>(others[c]));
    return values;
  }

  void Write(SCRegType kind, int32_t place, const Values4& values) {
    SCInst* inst = t_.b.run(op::exp, values.value[0], values.value[1], values.value[2], values.value[3]);
    // Only these channels count; the zeros in the others are fillers.
    inst->As<SCInstExport>()->channels = static_cast<uint8_t>(values.written);
    inst->SetDstRegWithSize(0, kind, place, 16);
    // Into these, colours are packed.
    for (int i = 0; kind == SCEXP_PCOLOR && i < 3; ++i) t_.b.add(inst, SCREG_VTEMP, 4);
    // Nobody reads the result of an export, so the root set has to keep it alive.
    t_.graph->AddToRootSet(inst);
    if (t_.info->IsPixelShader()) t_.order.Reads(inst, MemoryPixels);
  }

  // To planes that cut vertices off, and those that cut whole triangles off: eight together.
  void WriteDistances(SCShaderInfoVS* info, int32_t place) {
    // Where the channels of the next export start among the eight. If the second one has clip
    // distances in x and y, `clips` is 3 and lands as 0x30.
    uint32_t first = 0;
    for (const IRInst* inst : t_.exports) {
      uint32_t clips = 0, culls = 0;
      for (int c = 0; IsParameter(inst) && c < 4; ++c) {
        if (inst->mask[c] != kWritten) continue;
        clips |= (UsageIn(inst, c) == UsageClipDistance) << c;
        culls |= (UsageIn(inst, c) == UsageCullDistance) << c;
      }
      if ((clips | culls) == 0) continue;
      // Two exports with distances use up all eight, however few channels they write, and a third
      // fails.
      if (first == 8) t_.compiler->Fail(SCERR_BAD_PROGRAM, "there are more than eight distances");
      info->clipDistances |= clips << first;
      info->cullDistances |= culls << first;
      first += 4;
      Write(SCEXP_POS, place++, ValuesOf(inst));
    }
  }

  // Where the client keeps the triangles' parameters in memory, a vertex has room for all that any stage
  // names. It exports only where that is.
  void StoreParameters(SCShaderInfoVS* info) {
    constexpr uint32_t kRing = 44, kPlaceBits = 13, kSlotBytes = 16, kHardwareId = 4, kEngine = 13;
    // The highest index in use decides the room for a vertex. Indexes 0 and 4 make 5 slots, 80
    // bytes with the gaps.
    uint32_t slots = 0;
    for (const IRInst* inst : t_.exports)
      for (int c = 0; IsParameter(inst) && c < 4; ++c)
        if (inst->mask[c] == kWritten) slots = std::max(slots, UsageIndexIn(inst, c) + 1);
    const auto engineBits = static_cast<uint32_t>(t_.target.GetWaveHwIdSeIdSize());
    const SCSource own = t_.b.vop(op::v_bfe_u32, t_.inputs.stage().VertexInGroup(), 0, kPlaceBits);
    // The operand packs the width less one, the first bit and the register. Two bits of width give
    // 1 << 11 | 13 << 6 | 4 = 2884.
    const SCSource engine = t_.b.sop(op::s_getreg_b32, (engineBits - 1) << 11 | kEngine << 6 | kHardwareId);
    // Below the engine's number lie 13 bits for the vertex and 4 for the 16 bytes of a slot.
    // Engine 1, vertex 5 and 3 slots make (8192 + 5) * 16 * 3 = 393456 bytes.
    const SCSource engineStart = t_.b.sop(op::s_lshl_b32, engine, kPlaceBits + 4);
    const SCSource first = t_.b.vop(op::v_add_i32, engineStart, t_.b.vop(op::v_lshl_b32, own, 4));
    const SCSource place = t_.b.vop(op::v_mul_lo_u32, first, slots);
    const SCSource ring = t_.inputs.InternalBuffer(kRing, t_.b);
    for (const IRInst* inst : t_.exports) {
      if (!IsParameter(inst) || FindFirstWrittenChannel(inst->mask) < 0) continue;
      // Here the count only numbers the declarations. It is set to 1 at the end, for the one
      // parameter that is really exported.
      Declare(info, inst, info->parameterExports++);
      // All four channels are stored, so that LoadCorner finds 0, 0, 0, 1 where the program wrote
      // nothing.
      const Values4 values = WithDefaults(ValuesOf(inst));
      const uint32_t slot = UsageIndexIn(inst, FindFirstWrittenChannel(inst->mask));
      for (uint32_t c = 0; c < 4; ++c) {
        SCInst* store = t_.b.run(op::buffer_store_dword, place, values.value[c], ring, 0);
        store->As<SCInstMemBuf>()->offset = kSlotBytes * slot + 4 * c;
        store->As<SCInstMemBuf>()->glc = true;
        t_.order.Writes(store, MemoryRing);
      }
    }
    Values4 places;
    // DefinePixel fetches this for each corner, and LoadCorner adds the slot and the channel to
    // it.
    for (int c = 0; c < 4; ++c) places.Set(c, place);
    Write(SCEXP_PARAM, 0, places);
    info->parameterExports = 1;
  }

  // Outputs of 16 bits. Where two share a place, each channel has that of the second in its upper half.
  Values4 HalvesOf(const IRInst* low, bool isPaired) {
    // 1.0 as a float of 16 bits, for a w that isn't written.
    constexpr uint32_t kOne = 0x3C00;
    const IRInst* high = nullptr;
    // Stays null when the neighbour isn't among the exports; the upper halves are 0 then.
    for (const IRInst* inst : t_.exports)
      if (isPaired && IsParameter(inst) && inst->destNumber == low->destNumber + 1) high = inst;
    Values4 values;
    for (int c = 0; c < 4; ++c) {
      const auto half = [&](const IRInst* inst) {
        return inst->mask[c] == kWritten ? t_.Read(inst, 1, c) : SCSource(c == 3 ? kOne : 0);
      };
      // Only the lower half needs the mask, as the shift drops what the other has above its 16
      // bits. 0x3C00 and 0x4000 become 0x40003C00.
      SCInst* value = t_.b.vop(op::v_and_b32, 0xFFFF, half(low));
      if (high) value = t_.b.vop(op::v_or_b32, value, t_.b.vop(op::v_lshl_b32, half(high), 16));
      values.Set(c, value);
    }
    return values;
  }

  void WriteParameters(SCShaderInfoVS* info) {
    // DefineVertex makes the same test to keep number 1, which StoreParameters needs.
    if (info->IsVertexShader() && info->OffchipPC()) return StoreParameters(info);
    for (const IRInst* inst : t_.exports) {
      if (!IsParameter(inst) || FindFirstWrittenChannel(inst->mask) < 0) continue;
      const InterfacePayload& what = inst->Data<InterfacePayload>();
      // On a chip without this instruction, the halves of a pair get places of their own.
      const bool isPaired = what.paired && t_.target.HasHwOpcode(op::v_interp_p2_f16);
      // HalvesOf picks it up from the output one number below, so it takes no place itself.
      if (isPaired && what.highHalf) continue;
      constexpr uint32_t kMostParameters = 32;  // that the client's record holds
      const uint32_t place = info->parameterExports++;
      if (place >= kMostParameters) t_.compiler->Fail(SCERR_BAD_PROGRAM, "there are too many outputs");
      Declare(info, inst, place, isPaired);
      Write(SCEXP_PARAM, static_cast<int32_t>(place),
            what.half ? HalvesOf(inst, isPaired) : ParameterOf(inst));
    }
    // At least one parameter goes out. A program without any sends ones, and the count becomes 1
    // to match.
    if (info->parameterExports != 0) return;
    Values4 ones;
    for (int c = 0; c < 4; ++c) ones.Set(c, 1.0f);
    Write(SCEXP_PARAM, 0, ones);
    info->parameterExports = 1;
  }

  // Describes an output as DeclarePixelInput describes an input, a pair by its even index. Where
  // DeclarationsOf splits the channels, several declarations share one place.
  void Declare(SCShaderInfoVS* info, const IRInst* inst, uint32_t place, bool isPaired = false) {
    const InterfacePayload& what = inst->Data<InterfacePayload>();
    uint32_t written = 0;
    for (int c = 0; c < 4; ++c) written |= (inst->mask[c] == kWritten) << c;
    for (const Declared& declared : DeclarationsOf(what, written)) {
      _SC_PD_SHADERDCL dcl = {};
      dcl.usage = declared.usage;
      dcl.usageIndex = isPaired ? declared.usageIndex & ~1u : declared.usageIndex;
      dcl.mask = declared.channels;
      dcl.valid = true;
      dcl.d16 = what.half;
      dcl.pair = isPaired;
      info->SetInterpUsage(place, dcl);
    }
  }

  // Value and operation share a channel.
  void AddStencil(Values4& depth, const SCSource& value) {
    // Either may come first. A value of 0x12 and an operation of 3, which AddDepth shifts by 8,
    // make 0x0312.
    depth.Set(1, depth.written & 2 ? SCSource(t_.b.vop(op::v_or_b32, depth.value[1], value)) : value);
  }

  void AddDepth(SCShaderInfoPS* info, Values4& depth, const IRInst* inst) {
    switch (inst->destType) {
      case RegEZ:
        // A filler is still exported, but isn't announced as a depth of the program's own.
        info->exportsDepth = !inst->Data<InterfacePayload>().isFiller;
        return depth.Set(0, FirstOf(inst));
      case RegEZLE:
      case RegEZGE: {
        // The program promised a depth that doesn't lie on the other side of the triangle.
        const bool isBelow = inst->destType == RegEZLE;
        info->exportsDepth = true;
        info->conservativeDepth = isBelow ? 1 : 2;
        const SCSource value = FirstOf(inst);
        // The flag takes the program at its word. Otherwise min or max enforces the promise: with
        // RegEZLE, 0.7 on a triangle at 0.5 becomes 0.5. Depth has a register because
        // LookAtOwnDepth asked for it.
        if (t_.compiler->OptFlagIsOn(SCFLAG_TRUST_DEPTH)) return depth.Set(0, value);
        return depth.Set(0,
                         t_.b.vop(isBelow ? op::v_min_f32 : op::v_max_f32, value, t_.inputs.stage().Depth()));
      }
      case RegEZS:
        info->exportsStencilTest = true;
        return AddStencil(depth, FirstOf(inst));
      case RegSTENCIL_OP:
        info->exportsStencilOp = true;
        return AddStencil(depth, t_.b.vop(op::v_lshl_b32, FirstOf(inst), 8));
      case RegOMSK:
        info->exportsMask = true;
        return depth.Set(2, FirstOf(inst));
      default:
        return;
    }
  }

  IRTranslator& t_;
};

}  // namespace

// Declares an output under its slot, which serves as place and usage index alike, with all four
// channels whatever is written. An output with a negative slot, or one that writes nothing, is
// left out.
void DeclareSlot(SCShaderInfoVS* info, const IRInst* output) {
  const InterfacePayload& what = output->Data<InterfacePayload>();
  const int first = FindFirstWrittenChannel(output->mask);
  if (what.slot < 0 || first < 0) return;
  constexpr int32_t kSlots = 32;
  if (what.slot >= kSlots) info->compiler->Fail(SCERR_BAD_PROGRAM, "there are too many outputs");
  _SC_PD_SHADERDCL dcl = {};
  dcl.usage = UsageOf(what.channel[first]);
  dcl.usageIndex = static_cast<uint32_t>(what.slot);
  dcl.mask = 15;
  dcl.valid = true;
  info->SetInterpUsage(static_cast<uint32_t>(what.slot), dcl);
}

// Runs when the instructions have been translated, since Export only lists things until then. The
// order of the tests matters: programs that hand on to another program return before the writer is
// made, and what is left when pixels are done is a vertex for the rasterizer.
void WriteExports(IRTranslator& t) {
  t.b.AtEnd(t.graph->GetMainExit());
  if (t.info->IsGeomShader()) return EndVertices(t);
  if (t.info->VertexForES() || t.info->DomainForES()) return LeaveInRing(t);
  if (t.info->VertexForLS()) return LeaveForHull(t);
  if (t.info->IsHullShader()) return;  // it has left everything already
  ExportWriter writer(t);
  if (t.info->IsPixelShader()) return writer.WritePixel();
  writer.WriteVertex();
  WriteToBuffers(t);
}

const Handlers kStageHandlers = kRows;

}  // namespace ilc
