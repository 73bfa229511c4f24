#include "ilc/asm/stages.h"

#include <algorithm>

#include "ilc/asm/pixel_inputs.h"

namespace ilc {

PixelInput KindOf(const InterfacePayload& input) {
  if (input.type == RegCoverage_Mask) return PixelInput::Coverage;
  if (input.type == RegLINE_STIPPLE) return PixelInput::LineStipple;
  if (input.type == RegBARY_COORD) return input.noPerspective ? PixelInput::AnyLinearPlace : PixelInput::AnyPlace;
  for (const ComponentSemantic& channel : input.channel) switch (channel.usage) {
      case UsagePosition:
      case UsageWinCoord:
        return PixelInput::Position;
      case UsageFace:
      case UsageIsFrontFace:
        return PixelInput::Face;
      case UsageCoverage:
        return PixelInput::Coverage;
      case UsageSampleIndex:
        return PixelInput::SampleIndex;
      case UsagePrimitiveCoord:
        return PixelInput::PointCoord;
      case UsagePrimitiveType:
        return PixelInput::PrimitiveType;
      case UsageObjectIndex:
        return PixelInput::ObjectIndex;
      default:
        break;
    }
  return PixelInput::Parameter;
}

TriangleWay WayOf(const InterfacePayload& input) {
  const int place = input.atSample ? 0 : input.centroid ? 2 : 1;
  return static_cast<TriangleWay>((input.noPerspective ? LinearSample : PerspectiveSample) + place);
}

Streams StreamsOf(const CFG* cfg) {
  const SCDovrCompileState& client = *cfg->chip->client;
  return {cfg,
          {client.gsStreamIoEnable != 0, client.streamDcls,
           std::min<uint32_t>(client.streamOutputCount, std::size(client.streamDcls)),
           client.rasterizerStreamEnable != 0, client.rasterizerStream}};
}

int32_t ElementsOfVertex(const CFG* cfg, int32_t stream) {
  const Streams streams = StreamsOf(cfg);
  int32_t count = 0;
  for (const StreamOutput& output : cfg->geometry.outputs)
    if (output.stream == stream && streams.Has(stream, output.slot)) count = std::max(count, output.slot + 1);
  return count;
}

namespace {

constexpr int32_t kMostInputs = 32;  // that the client's records hold

class StageFitter {
 public:
  explicit StageFitter(CFG* cfg)
      : cfg_(cfg), generation_(cfg->chip->facts.generation), temps_(cfg->chip->Registers(cfg).temps) {}

  void Run() {
    switch (cfg_->shaderType) {
      case ShaderType::Compute:
        return;
      case ShaderType::Vertex:
        PlaceInputs();
        PlaceVertexInputs();
        return FitOutputs();
      case ShaderType::Geometry:
        if (cfg_->geometry.declaresStreams && generation_ < Generation::Marb)
          Refuse("the chip's vertices can't go to several streams");
        PlaceInputs();
        return FitVertices();
      case ShaderType::Hull:
        FitPatches();
        return PlaceInputs();
      case ShaderType::Domain:
        FitPatches();
        PlaceInputs();
        return FitOutputs();
      case ShaderType::Pixel:
        FitDepth();
        FitColours();
        return FitPixelInputs();
    }
  }

 private:
  [[noreturn]] void Refuse(const char* why) const { cfg_->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, why); }
  [[noreturn]] void RefuseInputs() const { cfg_->compiler->Fail(sc::SCERR_BAD_PROGRAM, "there are too many inputs"); }

  void PutInto(IRInst* load, int32_t number) {
    if (number >= temps_) cfg_->compiler->Error(sc::SCERR_OUT_OF_REGISTERS);
    load->destNumber = number;
    load->Mark(InstPreNamed);
  }

  // Exports for the channels of one place become one. Null: there are none.
  IRInst* Join(IRInst* const (&parts)[4]) {
    IRInst* last = nullptr;
    int count = 0;
    for (IRInst* part : parts) {
      if (!part) continue;
      if (!last || part->block->Precedes(last, part)) last = part;
      ++count;
    }
    if (!last) return nullptr;
    SwizzleOrMaskInfo mask = kWriteNone;
    IRInst* value = nullptr;
    for (int c = 0; c < 4; ++c) {
      if (!parts[c]) continue;
      mask[c] = kWritten;
      const Operand& source = parts[c]->In(1);
      const uint8_t channel = source.swizzle[FindFirstWrittenChannel(parts[c]->mask)];
      if (count == 1) {
        last->In(1).swizzle = kAnySwizzle;
        last->In(1).swizzle[c] = channel;
        break;
      }
      IRInst* move = NewIRInst(IrMovFloat, cfg_);
      move->SetDest(RegR, move->id);
      move->mask = ScalarMask[c];
      move->CopyOperand(1, source);
      move->In(1).swizzle = ScalarSwizzle[channel];
      if (value) move->SetPWInput(value);
      last->block->InsertBefore(last, move);
      value = move;
    }
    last->mask = mask;
    if (!value) return last;
    for (IRInst* part : parts)
      if (part && part != last) part->Kill();
    last->SetParm(1, value);
    last->In(1).swizzle = DefaultSwizzleFromMask(mask);
    last->In(1).negate = last->In(1).absolute = false;
    return last;
  }

  // ---- what the chip tells ----

  void PlaceInputs() {
    constexpr int kAsTheyAre = -1;
    struct Row {
      ShaderType stage;
      RegType type;
      int32_t gpr;
      int channel;
    };
    static constexpr Row kRows[] = {
        {ShaderType::Vertex, RegPRIM, 0, 2},   {ShaderType::Geometry, RegPRIM, 0, 2},
        {ShaderType::Hull, RegPRIM, 0, 0},     {ShaderType::Domain, RegPRIM, 0, 3},
        {ShaderType::Hull, RegOCP_ID, 0, 2},   {ShaderType::Geometry, RegGS_INSTANCE_ID, 1, 3},
        {ShaderType::Domain, RegDOMAIN, 0, kAsTheyAre}};
    for (IRInst* inst : cfg_->entry->insts) {
      if (inst->op() != IrLoadTemp || inst->Is(InstPreNamed)) continue;
      if (inst->destType == RegPD) PutInto(inst, inst->destNumber);
      for (const Row& row : kRows) {
        if (row.stage != cfg_->shaderType || row.type != inst->destType) continue;
        if (row.type == RegGS_INSTANCE_ID && generation_ < Generation::Marb)
          Refuse("the chip runs geometry programs once");
        PutInto(inst, row.gpr);
        if (row.channel != kAsTheyAre) ReadFrom(inst, row.channel);
      }
    }
  }

  // ---- vertices ----

  void FitOutputs() {
    constexpr uint32_t kLocalStage = 3;
    if (FeedsGeometry(cfg_)) return LeaveInMemory();
    if (FeedsRasterizer(cfg_)) return FitVertexExports();
    if (cfg_->shaderType != ShaderType::Vertex || cfg_->chip->client->vsExportMode != kLocalStage ||
        generation_ < Generation::Marb)
      Refuse("the chip's vertices can't go there");
    LeaveInGroup();
  }

  // For a hull program, whose control points they are: one behind the other.
  void LeaveInGroup() {
    constexpr int32_t kElement = 16, kWord = 4;
    constexpr int kNumberChannel = 1;  // of the vertex in its group
    IRInst* number = NewIRInst(IrLoadTemp, cfg_);
    number->SetDest(RegPD, 0);
    PutInto(number, 0);
    cfg_->InsertLoad(number);
    int32_t& slots = cfg_->tessellation.pointSlots;
    for (const IRInst* inst : cfg_->exit->insts)
      if (inst->op() == IrExportFloat) slots = std::max(slots, inst->Data<InterfacePayload>().slot + 1);
    IRInst* first = nullptr;
    for (IRInst* inst : cfg_->exit->insts) {
      if (inst->op() != IrExportFloat) continue;
      const int32_t slot = inst->Data<InterfacePayload>().slot;
      if (!first) {
        first = Compute(inst, IrMulLowInt, inst->In(1));
        first->SetParm(1, number);
        first->In(1).swizzle = ScalarSwizzle[kNumberChannel];
        first->In(1).negate = first->In(1).absolute = false;
        SetConstArg(first, 2, kElement * slots);
      }
      for (int c = 0; slot >= 0 && c < 4; ++c) {
        if (inst->mask[c] != kWritten) continue;
        IRInst* store = NewIRInst(IrLDSWrite, cfg_);
        store->SetDest(RegLDS, 0);
        store->Mark(InstRoot);
        store->SetParm(1, first);
        store->In(1).swizzle = ScalarSwizzle[0];
        store->CopyOperand(2, inst->In(1));
        store->In(2).swizzle = ScalarSwizzle[inst->In(1).swizzle[c]];
        store->Data<LdsPayload>().offset = kElement * slot + kWord * c;
        inst->block->InsertBefore(inst, store);
      }
      inst->Kill();
    }
  }

  // ---- patches ----

  void FitPatches() {
    if (generation_ < Generation::Marb) Refuse("the chip has no tessellator");
    if (cfg_->tessellation.client.memory == PatchMemory::Group) return;
    if (generation_ < Generation::Quen) Refuse("patches can't leave the chip");
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts) {
        if (inst->op() == IrExportRing) CountOutsideWords(inst, 2, inst->Data<InterfacePayload>().number);
        if (inst->op() != IrFetchVertex) continue;
        CountOutsideWords(inst, 1, inst->Data<FetchPayload>().offset);
        inst->Data<FetchPayload>().offset = 0;
      }
  }

  // The group's part of that memory begins where the chip says.
  void CountOutsideWords(IRInst* access, int input, int32_t offset) {
    if (!outside_) {
      outside_ = NewIRInst(IrLoadTemp, cfg_);
      outside_->SetDest(RegPD, 1);
      PutInto(outside_, 1);
      cfg_->InsertLoad(outside_);
    }
    IRInst* bytes = Compute(access, IrAddInt, access->In(input));
    SetConstArg(bytes, 2, offset);
    IRInst* words = Compute(access, IrLshrInt, access->In(input));
    words->SetParm(1, bytes);
    words->In(1).swizzle = ScalarSwizzle[0];
    SetConstArg(words, 2, 2);
    IRInst* place = Compute(access, IrAddInt, access->In(input));
    place->SetParm(1, words);
    place->In(1).swizzle = ScalarSwizzle[0];
    place->SetParm(2, outside_);
    place->In(2).swizzle = ScalarSwizzle[0];
    access->SetParm(input, place);
    access->In(input).swizzle = ScalarSwizzle[0];
  }
  IRInst* outside_ = nullptr;

  // Before the program, the client's own code has loaded them.
  void PlaceVertexInputs() {
    constexpr int32_t kIds = 0;  // the register that has the vertex's number and the instance's
    int32_t next = kIds + 1;
    for (IRInst* inst : cfg_->entry->insts) {
      if (inst->op() == IrLoadTemp && inst->destType == RegPhysical) PutInto(inst, kIds);
      if (inst->op() != IrLoad) continue;
      if (next > kMostInputs || inst->Data<VertexInputPayload>().input >= kMostInputs) RefuseInputs();
      PutInto(inst, next++);
    }
    for (Block* block : cfg_->blocks)
      if (block->Is(BlockKind::SyncBarrier) && block->barrier->op() == IrFetchShaderCall) PassVertexIds(block->barrier);
  }

  // The client's code looks for them where the chip leaves them.
  void PassVertexIds(IRInst* call) {
    const Operand& ids = call->In(1);
    if (ids.parm()->op() == IrLoadTemp) return;
    IRInst* move = NewIRInst(IrMovFloat, cfg_);
    move->mask = kWriteAll;
    move->CopyOperand(1, ids);
    PutInto(move, 0);
    call->block->InsertBefore(call, move);
    call->SetParm(1, move);
  }

  void FitVertexExports() {
    constexpr int kMostDistances = 2;  // exports of four
    IRInst *misc[4] = {}, *distances[kMostDistances] = {};
    int numDistances = 0;
    int32_t parameters = 0;
    for (IRInst* inst : cfg_->exit->insts) {
      if (inst->op() != IrExportFloat || inst->destType == RegEP) continue;
      switch (UsageOfExport(inst)) {
        case UsagePointSize:
          misc[MiscPointSize] = inst;
          break;
        case UsageRenderTarget:
          misc[MiscRenderTarget] = inst;
          break;
        case UsageViewport:
          misc[MiscViewport] = inst;
          break;
        case UsageClipDistance:
        case UsageCullDistance:
          if (numDistances == kMostDistances)
            cfg_->compiler->Fail(sc::SCERR_BAD_PROGRAM, "there are more than eight distances");
          distances[numDistances++] = inst;
          break;
        default:
          if (inst->destType == RegEF) {
            misc[MiscEdgeFlag] = inst;
            break;
          }
          if (parameters == kMostInputs) cfg_->compiler->Fail(sc::SCERR_BAD_PROGRAM, "there are too many outputs");
          inst->SetDest(RegSLOT, parameters++);
      }
    }
    int32_t position = 1;
    if (IRInst* all = Join(misc)) all->SetDest(RegES, position++);
    for (int i = 0; i < numDistances; ++i) distances[i]->SetDest(RegCLD, position++);
  }
  static uint8_t UsageOfExport(const IRInst* inst) {
    return inst->Data<InterfacePayload>().channel[FindFirstWrittenChannel(inst->mask)].usage;
  }

  void LeaveInMemory() {
    for (IRInst* inst : cfg_->exit->insts) {
      if (inst->op() != IrExportFloat) continue;
      const int32_t slot = inst->Data<InterfacePayload>().slot;
      slot < 0 ? inst->Kill() : inst->SetDest(RegMEM, slot);
    }
  }

  // ---- primitives ----

  // Vertices are read and written in elements of four words. What nobody wants isn't written.
  void FitVertices() {
    constexpr int32_t kWords = 4;
    const Streams streams = StreamsOf(cfg_);
    int32_t sizes[Streams::kCount];
    for (int32_t stream = 0; stream < Streams::kCount; ++stream) sizes[stream] = ElementsOfVertex(cfg_, stream);
    for (Block* block : cfg_->blocks) {
      const IRInst* counter = nullptr;  // of vertices, from which the last place was found
      IRInst* place = nullptr;
      for (IRInst* inst : block->insts) {
        if (inst->op() == IrFetchVertex && inst->Data<FetchPayload>().indexedAccess) {
          IRInst* words = Compute(inst, IrMulLowInt, inst->In(2));
          SetConstArg(words, 2, kWords);
          IRInst* sum = Compute(inst, IrAddInt, inst->In(1));
          sum->SetParm(2, words);
          sum->In(2).swizzle = ScalarSwizzle[0];
          inst->SetParm(1, sum);
          inst->In(1).swizzle = ScalarSwizzle[0];
          inst->TruncateInputs(1);
          inst->Data<FetchPayload>().indexedAccess = false;
        }
        Konst stream;
        if (Is(inst, IrEmit, IrCut, IrEmitThenCut) && SrcIsDuplicatedConst(inst, 2, ScalarMask[0], &stream) &&
            !streams.IsWanted(static_cast<int32_t>(stream.value & 3)))
          TakeOut(inst, inst->GetParm(1));
        if (inst->op() != IrExportRing) continue;
        const InterfacePayload& what = inst->Data<InterfacePayload>();
        if (!streams.Has(what.stream, what.slot)) {
          TakeOut(inst, inst->GetParm(3));
          continue;
        }
        const int32_t size = sizes[what.stream];
        Konst count;
        if (SrcIsDuplicatedConst(inst, 2, ScalarMask[0], &count)) {
          SetConstArg(inst, 2, static_cast<int32_t>(count.value) * size);
          continue;
        }
        if (counter != inst->GetParm(2)) {
          counter = inst->GetParm(2);
          place = Compute(inst, IrMulLowInt, inst->In(2));
          SetConstArg(place, 2, size);
        }
        inst->SetParm(2, place);
        inst->In(2).swizzle = ScalarSwizzle[0];
      }
    }
  }

  static bool Is(const IRInst* inst, Op a, Op b, Op c) {
    return inst->op() == a || inst->op() == b || inst->op() == c;
  }
  // Who reads the state that it leaves gets the one from before.
  static void TakeOut(IRInst* inst, IRInst* before) {
    inst->ReplaceUses(before);
    inst->Kill();
  }

  // A new operation before `inst`, on the first channel of a source that it has.
  IRInst* Compute(IRInst* inst, Op op, const Operand& source) {
    IRInst* result = NewIRInst(op, cfg_);
    result->SetDest(RegR, result->id);
    result->mask = ScalarMask[0];
    result->CopyOperand(1, source);
    result->In(1).swizzle = ScalarSwizzle[source.swizzle[0]];
    inst->block->InsertBefore(inst, result);
    return result;
  }

  // ---- what pixels hand on ----

  void FitDepth() {
    IRInst* parts[4] = {};
    for (IRInst* inst : cfg_->exit->insts) {
      if (inst->destType == RegEZLE || inst->destType == RegEZGE) {
        if (generation_ >= Generation::Marb) KeepPromise(inst);
        parts[0] = inst;
      }
      if (inst->destType == RegEZ) parts[0] = inst;
      if (inst->destType == RegEZS) parts[1] = inst;
      if (inst->destType == RegOMSK) parts[2] = inst;
    }
    const RegType kind = parts[0] ? parts[0]->destType : RegEZ;
    if (IRInst* all = Join(parts)) {
      all->Data<InterfacePayload>().type = kind;  // tells what was promised
      all->SetDest(RegEZ, 0);
    }
  }

  // It was promised that the depth doesn't lie on the other side of the triangle's.
  void KeepPromise(IRInst* inst) {
    IRInst* position = nullptr;
    for (IRInst* load : cfg_->entry->insts)
      if (load->op() == IrLoadInterp && KindOf(load->Data<InterfacePayload>()) == PixelInput::Position) position = load;
    if (!position) {
      position = NewIRInst(IrLoadInterp, cfg_);
      position->SetDest(RegWP, 0);
      position->Data<InterfacePayload>().type = RegWP;
      for (ComponentSemantic& channel : position->Data<InterfacePayload>().channel) channel.usage = UsageWinCoord;
      cfg_->InsertLoad(position);
    }
    constexpr int kDepth = 2;
    IRInst* depth = NewIRInst(inst->destType == RegEZLE ? IrMinDx10 : IrMaxDx10, cfg_);
    depth->SetDest(RegR, depth->id);
    depth->mask = ScalarMask[0];
    depth->CopyOperand(1, inst->In(1));
    depth->In(1).swizzle = ScalarSwizzle[inst->In(1).swizzle[FindFirstWrittenChannel(inst->mask)]];
    depth->SetParm(2, position);
    depth->In(2).swizzle = ScalarSwizzle[kDepth];
    inst->block->InsertBefore(inst, depth);
    inst->SetParm(1, depth);
    inst->In(1).swizzle = ScalarSwizzle[0];
    inst->In(1).negate = inst->In(1).absolute = false;
  }

  // Targets that aren't written leave no gap, except on Dovr.
  void FitColours() {
    constexpr int kKeepTargets = 244, kTargets = 8;
    if (generation_ == Generation::Dovr || cfg_->compiler->OptFlagIsOn(kKeepTargets)) return;
    int32_t next = 0;
    for (int32_t target = 0; target < kTargets; ++target)
      for (IRInst* inst : cfg_->exit->insts)
        if (inst->destType == RegEC && inst->destNumber == target) {
          inst->SetDest(RegEC, next++);
          break;
        }
  }

  // ---- what pixels get ----

  // Those that the program interpolates itself have a place among the triangle's parameters, the others one among its
  // registers.
  void FitPixelInputs() {
    const bool interpolates = generation_ >= Generation::Marb;
    MoveInputsToEntry();
    int32_t parameters = 0;
    uint32_t ways = 0;  // a bit for each TriangleWay
    bool isPulled = false;
    for (IRInst* load : cfg_->entry->insts) {
      if (load->op() != IrLoadInterp) continue;
      const PixelInput kind = KindOf(load->Data<InterfacePayload>());
      if (kind == PixelInput::PointCoord) FitPointCoord(load);
      const bool isFog = !interpolates && load->Data<InterfacePayload>().type == RegINFOG;
      if (isFog && cfg_->chip->client->psFogAddrEnable) ReadFrom(load, 0);  // where the chip leaves it
      const uint32_t channels = ChannelsRead(load) | ChannelsEvaluated(load);
      for (int c = 0; c < 4; ++c) load->mask[c] = channels >> c & 1 ? kWritten : kMasked;
      const InterfacePayload& what = load->Data<InterfacePayload>();
      isPulled |= kind == PixelInput::AnyPlace;
      if (kind == PixelInput::AnyLinearPlace) {
        ways |= 1u << LinearCentre;
        load->SetDest(RegLDS_PARAM, 0);  // a pair of coordinates will stand for it
        load->Mark(InstPreNamed);
      }
      if (kind != PixelInput::Parameter && !(kind == PixelInput::PointCoord && interpolates)) continue;
      if (parameters++ == kMostInputs) RefuseInputs();
      if (!what.constant) ways |= 1u << WayOf(what);
    }
    // Two pairs of coordinates share a register. The chip wants to deliver one at least.
    int32_t next = interpolates ? std::max((__builtin_popcount(ways) + 1) / 2, isPulled ? 0 : 1) : parameters;
    const int32_t pulled = isPulled ? next++ : -1;
    int32_t misc = -1, generated = -1;
    for (IRInst* load : cfg_->entry->insts) {
      if (load->op() != IrLoadInterp || load->Is(InstPreNamed)) continue;
      const PixelInput kind = KindOf(load->Data<InterfacePayload>());
      const bool isParameter = kind == PixelInput::Parameter || (kind == PixelInput::PointCoord && interpolates);
      if (isParameter) continue;
      if (!interpolates && kind > PixelInput::PrimitiveType) Refuse("the chip can't deliver such an input");
      if (!interpolates && (kind == PixelInput::PointCoord || kind == PixelInput::PrimitiveType)) {
        if (generated < 0) generated = next++;
        PutInto(load, generated);
        if (kind == PixelInput::PrimitiveType) ReadTypeFromSigns(load);
        continue;
      }
      const bool isMisc = kind >= PixelInput::Face && kind <= PixelInput::ObjectIndex;
      if (isMisc && misc < 0) misc = next++;
      PutInto(load, isMisc ? misc : kind == PixelInput::AnyPlace ? pulled : next++);
      if (const int channel = ChannelOf(kind); channel >= 0) {
        ReadFrom(load, channel);
        load->mask = ScalarMask[channel];
      }
    }
    PlacePixelInputs(cfg_);
    if (interpolates) Interpolate(ways);
  }

  // Where a register has the input; -1: as it is.
  int ChannelOf(PixelInput kind) const {
    switch (kind) {
      case PixelInput::Face:
        return generation_ >= Generation::Marb ? 0 : 3;
      case PixelInput::PrimitiveType:
        return 1;
      case PixelInput::Coverage:
        return 2;
      case PixelInput::ObjectIndex:
      case PixelInput::SampleIndex:
        return 3;
      default:
        return -1;
    }
  }

  // The last two channels have it. The client says how it is interpolated.
  void FitPointCoord(IRInst* load) {
    InterfacePayload& how = load->Data<InterfacePayload>();
    const uint32_t mode = cfg_->chip->client->psParamGenInterpMode;
    how.centroid = mode & 1;
    how.noPerspective = mode & 2;
    IRInst* move = ReadFrom(load, 2);
    move->In(1).swizzle = {{2, 3, 3, 3}};
    move->In(1).absolute = generation_ < Generation::Marb;  // the signs tell something else
  }

  // There a sign tells points, and one lines. The program wants 0, 1, or 2 for triangles.
  void ReadTypeFromSigns(IRInst* load) {
    IRInst* result = nullptr;
    const auto compute = [&](Op op, IRInst* source, int channel) {
      IRInst* inst = NewIRInst(op, cfg_);
      inst->SetDest(RegR, inst->id);
      inst->mask = ScalarMask[0];
      inst->SetParm(1, source);
      inst->In(1).swizzle = ScalarSwizzle[channel];
      result ? cfg_->entry->InsertAfter(result, inst) : cfg_->InsertLoad(inst);
      return result = inst;
    };
    IRInst* first = NewIRInst(IrMovFloat, cfg_);  // who reads the input will read this
    first->SetDest(RegR, first->id);
    first->mask = ScalarMask[0];
    load->ReplaceUses(first);
    IRInst* isLine = compute(IrAndInt, load, 2);
    SetConstArg(isLine, 2, INT32_MIN);
    IRInst* other = compute(IrCndEInt, isLine, 0);
    SetConstArg(other, 2, 2);
    SetConstArg(other, 3, 1);
    IRInst* isPoint = compute(IrAndInt, load, 1);
    SetConstArg(isPoint, 2, INT32_MIN);
    IRInst* type = compute(IrCndEInt, isPoint, 0);
    type->SetParm(2, other);
    type->In(2).swizzle = ScalarSwizzle[0];
    SetConstArg(type, 3, 0);
    first->SetParm(1, type);
    first->In(1).swizzle = ScalarSwizzle[0];
    cfg_->entry->InsertAfter(type, first);
  }

  // Some are wanted in another way than they are declared, and so declared again, where the program wants them. Others
  // are wanted at places of their own.
  void MoveInputsToEntry() {
    sc::Vector<IRInst*> inputs(&cfg_->compiler->passArena);
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts) {
        if (inst->op() != IrLoadInterp) continue;
        if (inst->NumInputs() != 0)
          evaluated_.push_back({inst, nullptr});
        else if (block != cfg_->entry)
          inputs.push_back(inst);
      }
    for (IRInst* input : inputs) {
      input->Remove();
      cfg_->InsertLoad(input);
    }
    if (!evaluated_.empty() && generation_ < Generation::Marb) Refuse("the chip can't tell inputs at any place");
    for (Evaluation& evaluation : evaluated_) evaluation.parameter = ParameterOf(evaluation.inst);
  }

  // The input itself, which the program may not read anywhere else.
  IRInst* ParameterOf(const IRInst* inst) {
    const InterfacePayload& what = inst->Data<InterfacePayload>();
    for (IRInst* load : cfg_->entry->insts) {
      if (load->op() != IrLoadInterp || load->NumInputs() != 0) continue;
      const InterfacePayload& known = load->Data<InterfacePayload>();
      if (known.type == what.type && known.number == what.number && !known.constant) return load;
    }
    IRInst* load = NewIRInst(IrLoadInterp, cfg_);
    load->SetDest(RegR, load->id);
    load->Data<InterfacePayload>() = what;
    cfg_->InsertLoad(load);
    return load;
  }
  uint32_t ChannelsEvaluated(const IRInst* parameter) const {
    uint32_t channels = 0;
    for (const Evaluation& evaluation : evaluated_)
      if (evaluation.parameter == parameter) channels |= ChannelsRead(evaluation.inst);
    return channels;
  }

  // All that read the input get this channel of its register.
  IRInst* ReadFrom(IRInst* load, int channel) {
    IRInst* move = NewIRInst(IrMovFloat, cfg_);
    move->SetDest(RegR, move->id);
    load->ReplaceUses(move);
    move->SetParm(1, load);
    move->In(1).swizzle = ScalarSwizzle[channel];
    cfg_->InsertLoad(move);
    return move;
  }

  static uint32_t ChannelsRead(const IRInst* inst) {
    uint32_t channels = 0;
    for (const Operand* use = inst->readers().first(); use; use = use->NextReader())
      for (int c = 0; c < 4; ++c)
        if (SrcChannelHasData(use->swizzle[c])) channels |= 1u << use->swizzle[c];
    return channels;
  }

  void Interpolate(uint32_t needed) {
    struct {
      IRInst* load;
      int first;  // channel
    } ways[kTriangleWays] = {};
    int32_t pairs = 0;
    IRInst* load = nullptr;
    for (int way = 0; way < kTriangleWays; ++way) {
      if (!(needed >> way & 1)) continue;
      if (pairs % 2 == 0) {
        load = NewIRInst(IrLoadTemp, cfg_);
        load->SetDest(RegBARY_COORD, 0);
        PutInto(load, pairs / 2);
        cfg_->InsertLoad(load);
      }
      ways[way] = {load, 2 * (pairs++ % 2)};
    }
    for (IRInst* input : cfg_->entry->insts) {
      if (input->op() != IrLoadInterp) continue;
      const InterfacePayload& what = input->Data<InterfacePayload>();
      if (KindOf(what) == PixelInput::AnyLinearPlace) {
        TakePair(input, ways[LinearCentre].load, ways[LinearCentre].first);
        continue;
      }
      if (input->destType != RegLDS_PARAM) continue;
      const auto first = static_cast<uint8_t>(ways[WayOf(what)].first);
      if (what.constant)
        TakeFirstCorner(input);
      else
        Interpolate(input, input, ways[WayOf(what)].load, {{first, static_cast<uint8_t>(first + 1), kAny, kAny}});
    }
    for (const Evaluation& evaluation : evaluated_) {
      const Operand& place = evaluation.inst->In(1);
      Interpolate(evaluation.inst, evaluation.parameter, place.parm(),
                  {{place.swizzle[0], place.swizzle[1], kAny, kAny}});
    }
  }

  void TakePair(IRInst* load, IRInst* coordinates, int first) {
    IRInst* move = ReadFrom(load, first);
    move->SetParm(1, coordinates);
    const auto second = static_cast<uint8_t>(first + 1);
    move->In(1).swizzle = {{static_cast<uint8_t>(first), second, second, second}};
  }

  void TakeFirstCorner(IRInst* load) {
    IRInst* value = NewIRInst(IrInterpLoadP0, cfg_);
    value->SetDest(RegR, value->id);
    value->mask = load->mask;
    load->ReplaceUses(value);
    value->SetParm(1, load);
    cfg_->InsertLoad(value);
  }

  // Who reads `load` gets the parameter at these coordinates: in the entry, or where the program wants it.
  void Interpolate(IRInst* load, IRInst* parameter, IRInst* coordinates, SwizzleOrMaskInfo place) {
    constexpr uint32_t kXY = 3;
    const uint32_t channels = ChannelsRead(load);
    const bool isInput = load == parameter;
    IRInst* value = nullptr;
    for (const bool isHigh : {false, true}) {
      if (!(channels & (isHigh ? ~kXY : kXY))) continue;
      IRInst* part = NewIRInst(isHigh ? IrInterpZW : IrInterpXY, cfg_);
      part->SetDest(RegR, part->id);
      for (int c = 0; c < 4; ++c) part->mask[c] = c / 2 == isHigh ? kWritten : kMasked;
      if (value) part->SetPWInput(value);
      if (!isInput)
        load->block->InsertBefore(load, part);
      else if (value)
        cfg_->entry->InsertAfter(value, part);
      else
        cfg_->InsertLoad(part);
      value = part;
      part->SetParm(2, coordinates);
      part->In(2).swizzle = place;
    }
    if (value) load->ReplaceUses(value);
    for (IRInst* part = value; part; part = part->GetPWInput()) {
      part->SetParm(1, parameter);
      part->In(1).swizzle = ScalarSwizzle[0];
    }
    if (!isInput) load->Kill();
  }

  // An input at a place of its own.
  struct Evaluation {
    IRInst* inst;
    IRInst* parameter;
  };
  std::vector<Evaluation> evaluated_;

  CFG* const cfg_;
  const Generation generation_;
  const int32_t temps_;
};

}  // namespace

void FitStages(CFG* cfg) { StageFitter(cfg).Run(); }

}  // namespace ilc
