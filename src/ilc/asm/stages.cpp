#include "ilc/asm/stages.h"

#include <algorithm>

#include "ilc/asm/pixel_inputs.h"

namespace ilc {

PixelInput KindOf(const InterfacePayload& input) {
  if (input.type == RegCoverage_Mask) return PixelInput::Coverage;
  if (input.type == RegLINE_STIPPLE || input.type == RegBARY_COORD) return PixelInput::Unknown;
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
      case UsagePrimitiveType:
      case UsageObjectIndex:
        return PixelInput::Unknown;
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
        PlaceVertexInputs();
        return FitOutputs();
      case ShaderType::Geometry:
        if (cfg_->geometry.declaresStreams && generation_ < Generation::Marb)
          Refuse("the chip's vertices can't go to several streams");
        PlaceInputs();
        return FitVertices();
      case ShaderType::Hull:
        CheckPatches();
        return PlaceInputs();
      case ShaderType::Domain:
        CheckPatches();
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
        {ShaderType::Geometry, RegPRIM, 0, 2}, {ShaderType::Geometry, RegGS_INSTANCE_ID, 1, 3},
        {ShaderType::Hull, RegPRIM, 0, 0},     {ShaderType::Hull, RegOCP_ID, 0, 2},
        {ShaderType::Domain, RegPRIM, 0, 3},   {ShaderType::Domain, RegDOMAIN, 0, kAsTheyAre}};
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

  void CheckPatches() {
    if (generation_ < Generation::Marb) Refuse("the chip has no tessellator");
    if (cfg_->tessellation.client.memory != PatchMemory::Group) Refuse("patches can't leave the chip yet");
  }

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
    for (IRInst* load : cfg_->entry->insts) {
      if (load->op() != IrLoadInterp) continue;
      const uint32_t channels = ChannelsRead(load);
      for (int c = 0; c < 4; ++c) load->mask[c] = channels >> c & 1 ? kWritten : kMasked;
      const InterfacePayload& what = load->Data<InterfacePayload>();
      if (KindOf(what) != PixelInput::Parameter) continue;
      if (parameters++ == kMostInputs) RefuseInputs();
      if (!what.constant) ways |= 1u << WayOf(what);
    }
    // Two pairs of coordinates share a register. The chip wants to deliver one at least.
    int32_t next = interpolates ? std::max((__builtin_popcount(ways) + 1) / 2, 1) : parameters, misc = -1;
    for (IRInst* load : cfg_->entry->insts) {
      if (load->op() != IrLoadInterp || load->Is(InstPreNamed)) continue;
      const PixelInput kind = KindOf(load->Data<InterfacePayload>());
      if (kind == PixelInput::Parameter) continue;
      if (kind == PixelInput::Unknown || (!interpolates && kind > PixelInput::Face))
        Refuse("the chip can't deliver such an input yet");
      const bool isMisc = kind == PixelInput::Face || kind == PixelInput::Coverage;
      if (isMisc && misc < 0) misc = next++;
      PutInto(load, isMisc ? misc : next++);
      constexpr int kX = 0, kZ = 2, kW = 3;
      if (kind != PixelInput::Position)
        ReadFrom(load, kind == PixelInput::Coverage ? kZ : kind == PixelInput::Face && interpolates ? kX : kW);
    }
    PlacePixelInputs(cfg_);
    if (interpolates) Interpolate(ways);
  }

  // Some are wanted in another way than they are declared, and so declared again, where the program wants them.
  void MoveInputsToEntry() {
    sc::Vector<IRInst*> inputs(&cfg_->compiler->passArena);
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts)
        if (inst->op() == IrLoadInterp && block != cfg_->entry) inputs.push_back(inst);
    for (IRInst* input : inputs) {
      if (input->NumInputs() != 0) Refuse("the chip's inputs can't be had at any place yet");
      input->Remove();
      cfg_->InsertLoad(input);
    }
  }

  // All that read the input get this channel of its register.
  void ReadFrom(IRInst* load, int channel) {
    IRInst* move = NewIRInst(IrMovFloat, cfg_);
    move->SetDest(RegR, move->id);
    load->ReplaceUses(move);
    move->SetParm(1, load);
    move->In(1).swizzle = ScalarSwizzle[channel];
    cfg_->InsertLoad(move);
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
      if (input->destType != RegLDS_PARAM) continue;
      const InterfacePayload& what = input->Data<InterfacePayload>();
      what.constant ? TakeFirstCorner(input) : Interpolate(input, ways[WayOf(what)].load, ways[WayOf(what)].first);
    }
  }

  void TakeFirstCorner(IRInst* load) {
    IRInst* value = NewIRInst(IrInterpLoadP0, cfg_);
    value->SetDest(RegR, value->id);
    value->mask = load->mask;
    load->ReplaceUses(value);
    value->SetParm(1, load);
    cfg_->InsertLoad(value);
  }

  void Interpolate(IRInst* load, IRInst* coordinates, int first) {
    constexpr uint32_t kXY = 3;
    const uint32_t channels = ChannelsRead(load);
    IRInst* value = nullptr;
    for (const bool isHigh : {false, true}) {
      if (!(channels & (isHigh ? ~kXY : kXY))) continue;
      IRInst* part = NewIRInst(isHigh ? IrInterpZW : IrInterpXY, cfg_);
      part->SetDest(RegR, part->id);
      for (int c = 0; c < 4; ++c) part->mask[c] = c / 2 == isHigh ? kWritten : kMasked;
      if (value) {
        part->SetPWInput(value);
        cfg_->entry->InsertAfter(value, part);
      } else {
        cfg_->InsertLoad(part);
      }
      value = part;
      part->SetParm(2, coordinates);
      part->In(2).swizzle = {{static_cast<uint8_t>(first), static_cast<uint8_t>(first + 1), kAny, kAny}};
    }
    if (!value) return;
    load->ReplaceUses(value);
    for (IRInst* part = value; part; part = part->GetPWInput()) {
      part->SetParm(1, load);
      part->In(1).swizzle = ScalarSwizzle[0];
    }
  }

  CFG* const cfg_;
  const Generation generation_;
  const int32_t temps_;
};

}  // namespace

void FitStages(CFG* cfg) { StageFitter(cfg).Run(); }

}  // namespace ilc
