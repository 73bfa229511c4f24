/*
 * Adapts the programs that run before the pixel stage to the chip: incoming values are tied to the
 * registers where the chip leaves them, and results go where the next stage reads them. FitStages
 * hands pixel programs to FitPixels and the others to a VertexFitter, whose Run picks the steps by
 * shader type. Vertex and domain results become exports, values in memory or stores into group
 * memory, depending on who takes them. Geometry programs have their vertex counts and indices
 * scaled and unwanted streams dropped, with the layout taken from StreamsOf and ElementsOfVertex.
 * Combinations that the chip generation lacks are refused on the way.
 */
#include "ilc/asm/stages.h"

#include <algorithm>
#include <vector>

#include "ilc/asm/stage_fitter.h"

namespace ilc {

Streams StreamsOf(const CFG* cfg) {
  const SCDovrCompileState& client = *cfg->chip->client;
  return {cfg,
          {client.gsStreamIoEnable != 0, client.streamDcls, StreamOutputCount(client),
           client.rasterizerStreamEnable != 0, client.rasterizerStream}};
}

// The result reaches up to the highest slot that the stream has, so gaps count: slots 0 and 3 give
// 4. A stream with no such output gives 0. FitVertices scales vertex counts by this number.
int32_t ElementsOfVertex(const CFG* cfg, int32_t stream) {
  const Streams streams = StreamsOf(cfg);
  int32_t count = 0;
  for (const StreamOutput& output : cfg->geometry.outputs)
    if (output.stream == stream && streams.Has(stream, output.slot)) count = std::max(count, output.slot + 1);
  return count;
}

namespace {

// One object serves one program, as the load kept in outside_ belongs to that program's graph.
class VertexFitter : StageFitter {
 public:
  explicit VertexFitter(CFG* cfg) : StageFitter(cfg) {}

  void Run() {
    switch (cfg_->shaderType) {
      case ShaderType::Vertex:
        PlaceInputs();
        PlaceVertexInputs();
        return FitOutputs();
      case ShaderType::Geometry:
        if (cfg_->geometry.declaresStreams && generation_ < Generation::Marb)
          Refuse("the chip's vertices can't go to several streams");
        if (cfg_->geometry.instances > 1 && generation_ < Generation::Marb)
          Refuse("the chip runs geometry programs once");
        PlaceInputs();
        return FitVertices();
      // Patches come first, so a chip without a tessellator is refused before any register is
      // given out. There is no FitOutputs step here: FitPatches handles the ring exports itself.
      case ShaderType::Hull:
        FitPatches();
        return PlaceInputs();
      case ShaderType::Domain:
        FitPatches();
        PlaceInputs();
        return FitOutputs();
      default:
        return;
    }
  }

 private:
  // ---- what the chip tells ----

  void PlaceInputs() {
    constexpr int kTwo = -1;  // the first ones
    // For one stage, a value of this type arrives in this channel of this general register. Pairs
    // of stage and type without a row are left as they were.
    struct Row {
      ShaderType stage;
      RegType type;
      int32_t gpr;
      int channel;
    };
    static constexpr Row kRows[] = {
        {ShaderType::Vertex, RegPRIM, 0, 2},     {ShaderType::Geometry, RegPRIM, 0, 2},
        {ShaderType::Hull, RegPRIM, 0, 0},       {ShaderType::Domain, RegPRIM, 0, 3},
        {ShaderType::Hull, RegOCP_ID, 0, 2},     {ShaderType::Geometry, RegGS_INSTANCE_ID, 1, 3},
        {ShaderType::Domain, RegDOMAIN, 0, kTwo}};
    for (IRInst* inst : cfg_->entry->insts) {
      if (inst->op() != IrLoadTemp || inst->Is(InstPreNamed)) continue;
      // These loads carry their register in their own number, so number 1 is tied to register 1.
      // No row below has this type.
      if (inst->destType == RegPD) PutInto(inst, inst->destNumber);
      for (const Row& row : kRows) {
        if (row.stage != cfg_->shaderType || row.type != inst->destType) continue;
        if (row.type == RegGS_INSTANCE_ID && generation_ < Generation::Marb)
          Refuse("the chip runs geometry programs once");
        PutInto(inst, row.gpr);
        // The marker for two channels is negative and no channel, hence the max. The swizzle then
        // set on the reading instruction takes x and y and repeats y, so both coordinates come
        // through.
        IRInst* value = ReadFrom(inst, std::max(row.channel, 0));
        if (row.channel == kTwo) value->In(1).swizzle = {{0, 1, 1, 1}};
      }
    }
  }

  // ---- vertices ----

  void FitOutputs() {
    constexpr uint32_t kLocalStage = 3;
    // The order decides: a geometry program that follows takes precedence over the rasterizer.
    // Only a vertex program in the client's local mode may get past both tests.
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
    // PlaceInputs has already run by now, so this new load has to be given its register here.
    IRInst* number = NewIRInst(IrLoadTemp, cfg_);
    number->SetDest(RegPD, 0);
    PutInto(number, 0);
    cfg_->InsertLoad(number);
    // The size of a vertex must be final before the first store, because it becomes a constant in
    // the address below. Taking the maximum also keeps a larger count that was there before.
    int32_t& slots = cfg_->tessellation.pointSlots;
    for (const IRInst* inst : cfg_->exit->insts)
      if (inst->op() == IrExportFloat) slots = std::max(slots, inst->Data<InterfacePayload>().slot + 1);
    IRInst* first = nullptr;
    for (IRInst* inst : cfg_->exit->insts) {
      if (inst->op() != IrExportFloat) continue;
      const int32_t slot = inst->Data<InterfacePayload>().slot;
      if (!first) {
        // Byte address of this vertex, computed once ahead of the first export and shared by all
        // stores. With 3 slots a vertex takes 48 bytes, so vertex 2 begins at 96. Compute starts
        // from the export's operand, so the parameter, swizzle and modifiers are all replaced to
        // read the vertex's number instead.
        first = Compute(inst, IrMulLowInt, inst->In(1));
        first->SetParm(1, number);
        first->In(1).swizzle = ScalarSwizzle[kNumberChannel];
        first->In(1).negate = first->In(1).absolute = false;
        SetConstArg(first, 2, kElement * slots);
      }
      int pending = -1;  // a channel that waits for another: stores take two
      // Pairs up written channels, even across gaps. With x and z written, x waits, y is skipped,
      // and z completes a pair 8 bytes apart. With xyz, the pair xy goes out first and z waits
      // until c is 3, where it is stored alone. A lone w never waits, since no channel follows it.
      // A negative slot stores nothing, though the export is still removed.
      for (int c = 0; slot >= 0 && c < 4; ++c) {
        const bool isWritten = inst->mask[c] == kWritten;
        if (isWritten && pending < 0 && c < 3) {
          pending = c;
          continue;
        }
        if (!isWritten && (c < 3 || pending < 0)) continue;
        const bool isPair = isWritten && pending >= 0;
        const int channel = pending >= 0 ? pending : c;
        IRInst* store = NewIRInst(isPair ? IrLDSWriteRel : IrLDSWrite, cfg_);
        store->SetDest(RegLDS, 0);
        store->Mark(InstRoot);
        store->SetParm(1, first);
        store->In(1).swizzle = ScalarSwizzle[0];
        for (int i = 0; i <= isPair; ++i) {
          store->CopyOperand(2 + i, inst->In(1));
          // The channel is looked up through the export's own swizzle, so the store takes the
          // component that the export would have written there.
          store->In(2 + i).swizzle = ScalarSwizzle[inst->In(1).swizzle[i == 0 ? channel : c]];
        }
        // Slot 2 with channels x and z gives offset 32 and distance 8, so the second word lands at
        // byte 40.
        store->Data<LdsPayload>().offset = kElement * slot + kWord * channel;
        if (isPair) store->Data<LdsPayload>().distance = kWord * (c - channel);
        inst->block->InsertBefore(inst, store);
        pending = -1;
      }
      inst->Kill();
    }
  }

  // ---- patches ----

  void FitPatches() {
    if (generation_ < Generation::Marb) Refuse("the chip has no tessellator");
    // Patches that stay in group memory need no change of address.
    if (cfg_->tessellation.client.memory == PatchMemory::Group) return;
    if (generation_ < Generation::Quen) Refuse("patches can't leave the chip");
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts) {
        if (inst->op() == IrExportRing) CountOutsideWords(inst, 2, inst->Data<InterfacePayload>().number);
        if (inst->op() != IrFetchVertex) continue;
        CountOutsideWords(inst, 1, inst->Data<FetchPayload>().offset);
        // The offset is now part of the computed address; left in place, it would be counted
        // twice.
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
    // All three steps are built from the access's old operand, so that operand may only be
    // replaced at the end.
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
  // Null until the first access needs it; later accesses in the same program share the one load.
  IRInst* outside_ = nullptr;

  // Before the program, the client's own code has loaded them.
  void PlaceVertexInputs() {
    constexpr int32_t kIds = 0;  // the register that has the vertex's number and the instance's
    // Inputs take registers 1, 2 and so on in the order of their loads, not by their input
    // numbers. Register 0 stays free for the ids.
    int32_t next = kIds + 1;
    for (IRInst* inst : cfg_->entry->insts) {
      if (inst->op() == IrLoadTemp && inst->destType == RegPhysical) PutInto(inst, kIds);
      if (inst->op() != IrLoad) continue;
      if (next > kMostInputs || inst->Data<VertexInputPayload>().input >= kMostInputs) RefuseInputs();
      PutInto(inst, next++);
    }
    for (Block* block : cfg_->blocks)
      if (block->Is(BlockKind::SyncBarrier) && block->barrier->op() == IrFetchShaderCall)
        PassVertexIds(block->barrier);
  }

  // The client's code looks for them where the chip leaves them.
  void PassVertexIds(IRInst* call) {
    const Operand& ids = call->In(1);
    // Ids that come straight from a load need no copy. Otherwise they are moved to register 0
    // right before the call.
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
    std::vector<IRInst*> exports, parameters;
    // Gathered before anything is changed, as TakePart inserts new exports into the same list, and
    // those must not be split or numbered again.
    for (IRInst* inst : cfg_->exit->insts)
      if (inst->op() == IrExportFloat && inst->destType != RegEP) exports.push_back(inst);
    for (IRInst* inst : exports) {
      if (inst->destType == RegEF || inst->destType == RegES) {
        misc[inst->destType == RegEF ? MiscEdgeFlag : MiscPointSize] = inst;
        continue;
      }
      // Pixels can have all the others, too.
      parameters.push_back(inst);
      if (IRInst* part = TakePart(inst, UsageRenderTarget)) misc[MiscRenderTarget] = part;
      if (IRInst* part = TakePart(inst, UsageViewport)) misc[MiscViewport] = part;
      // Clip and cull distances of one output share a single export, so a mix of the two uses up
      // only one of the places.
      IRInst* part = TakePart(inst, UsageClipDistance, UsageCullDistance);
      if (part && numDistances == kMostDistances)
        cfg_->compiler->Fail(sc::SCERR_BAD_PROGRAM, "there are more than eight distances");
      if (part) distances[numDistances++] = part;
    }
    if (parameters.size() > kMostInputs)
      cfg_->compiler->Fail(sc::SCERR_BAD_PROGRAM, "there are too many outputs");
    for (size_t i = 0; i < parameters.size(); ++i) parameters[i]->SetDest(RegSLOT, static_cast<int32_t>(i));
    // Numbers are given without gaps: with a joined export it takes 1 and the distances 2 and 3;
    // without one, the distances start at 1.
    int32_t position = 1;
    // Of what they join, only the size goes to the client's buffers from here.
    const int32_t slot = misc[MiscPointSize] ? misc[MiscPointSize]->Data<InterfacePayload>().slot : -1;
    if (IRInst* all = Join(misc)) {
      all->SetDest(RegES, position++);
      all->Data<InterfacePayload>().slot = slot;
    }
    for (int i = 0; i < numDistances; ++i) distances[i]->SetDest(RegCLD, position++);
  }
  // Another export of the channels that mean one of these; null: there are none.
  template <class... Usages>
  IRInst* TakePart(IRInst* inst, Usages... usages) {
    const InterfacePayload& what = inst->Data<InterfacePayload>();
    SwizzleOrMaskInfo mask = kWriteNone;
    // A channel is taken if it is written and its usage matches any of those given. The original
    // export keeps all its channels, since it still goes out as a parameter.
    for (int c = 0; c < 4; ++c)
      if (inst->mask[c] == kWritten && ((what.channel[c].usage == usages) || ...)) mask[c] = kWritten;
    if (FindFirstWrittenChannel(mask) < 0) return nullptr;
    IRInst* part = NewIRInst(IrExportFloat, cfg_);
    part->mask = mask;
    part->CopyOperand(1, inst->In(1));
    part->Data<InterfacePayload>() = what;
    part->Data<InterfacePayload>().slot = -1;  // the other one goes to the client's buffers
    inst->block->InsertAfter(inst, part);
    return part;
  }

  void LeaveInMemory() {
    for (IRInst* inst : cfg_->exit->insts) {
      if (inst->op() != IrExportFloat) continue;
      const int32_t slot = inst->Data<InterfacePayload>().slot;
      // An output without a slot has no place in that memory, so it is dropped.
      slot < 0 ? inst->Kill() : inst->SetDest(RegMEM, slot);
    }
  }

  // ---- primitives ----

  // Vertices are read and written in elements of four words. What nobody wants isn't written.
  void FitVertices() {
    constexpr int32_t kWords = 4;
    const Streams streams = StreamsOf(cfg_);
    // Elements per vertex for each stream, worked out once, before any export is changed or
    // removed.
    int32_t sizes[Streams::kCount];
    for (int32_t stream = 0; stream < Streams::kCount; ++stream)
      sizes[stream] = ElementsOfVertex(cfg_, stream);
    for (Block* block : cfg_->blocks) {
      // Both start afresh in each block: a product computed in one block need not have been
      // computed on the way to another.
      const IRInst* counter = nullptr;  // of vertices, from which the last place was found
      IRInst* place = nullptr;
      for (IRInst* inst : block->insts) {
        if (inst->op() == IrFetchVertex && inst->Data<FetchPayload>().indexedAccess) {
          // Folds the index into the address: index 3 adds 12 words. The second input is then cut
          // off and the flag cleared, so that the index isn't applied again.
          IRInst* words = Multiply(inst, inst->In(2), kWords);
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
          // Later readers of the export's state are linked to its third input, which keeps the
          // chain of states whole.
          TakeOut(inst, inst->GetParm(3));
          continue;
        }
        const int32_t size = sizes[what.stream];
        Konst count;
        // A known count needs no instruction: count 2 with 5 elements per vertex becomes the
        // constant 10.
        if (IsKnown(inst->In(2), &count)) {
          SetConstArg(inst, 2, static_cast<int32_t>(count.value) * size);
          continue;
        }
        if (size == 1) continue;
        // Successive exports with the same counter reuse one product, which stands before the
        // first of them.
        if (counter != inst->GetParm(2)) {
          counter = inst->GetParm(2);
          place = Multiply(inst, inst->In(2), size);
        }
        inst->SetParm(2, place);
        inst->In(2).swizzle = ScalarSwizzle[0];
      }
    }
  }

  // A number that may come by way of moves.
  static bool IsKnown(const Operand& number, Konst* value) {
    constexpr int kMostMoves = 16;
    const Operand* from = &number;
    int channel = number.swizzle[0];
    for (int i = 0; i < kMostMoves && !from->negate && !from->absolute && SrcChannelHasData(channel); ++i) {
      const IRInst* def = from->parm();
      if (!def) return false;
      if (def->IsLoadConst()) {
        *value = def->Data<LiteralPayload>().value[channel];
        return value->IsDefined();
      }
      if (!RegTypeIsGpr(def->destType)) return false;
      if (def->mask[channel] != kWritten) {
        if (!def->HasPWInput()) return false;
        // This move left the channel alone, so its value comes from the last input, which holds
        // the previous contents; the channel stays the same.
        from = &def->In(def->NumInputs());
        continue;
      }
      if (def->op() != IrMovFloat || def->clamp || def->shift != 0) return false;
      from = &def->In(1);
      channel = from->swizzle[channel];
    }
    return false;
  }

  // Numbers of vertices and elements, which aren't large.
  IRInst* Multiply(IRInst* inst, const Operand& number, int32_t by) {
    const bool isPower = (by & (by - 1)) == 0, hasShortForm = generation_ >= Generation::Marb;
    IRInst* product = Compute(inst,
                              isPower        ? IrLshlInt
                              : hasShortForm ? IrMulAddUint24
                                             : IrMulLowInt,
                              number);
    SetConstArg(product, 2, isPower ? __builtin_ctz(static_cast<uint32_t>(by)) : by);
    if (!isPower && hasShortForm) SetConstArg(product, 3, 0);
    return product;
  }

  static bool Is(const IRInst* inst, Op a, Op b, Op c) {
    return inst->op() == a || inst->op() == b || inst->op() == c;
  }
  // Removes an instruction. Who reads the state that it leaves gets the one from before.
  static void TakeOut(IRInst* inst, IRInst* before) {
    inst->ReplaceUses(before);
    inst->Kill();
  }
};

}  // namespace

// Types that Run has no case for pass through unchanged.
void FitStages(CFG* cfg) { cfg->shaderType == ShaderType::Pixel ? FitPixels(cfg) : VertexFitter(cfg).Run(); }

}  // namespace ilc
