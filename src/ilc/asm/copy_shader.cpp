// The copy shader of a geometry program. It runs for each vertex that the program made, reads its elements
// where they were left, and hands them to the rasterizer and to the client's buffers. Register 0 tells where
// the vertex lies.
#include <algorithm>

#include "ilc/asm/assembler.h"
#include "ilc/asm/stages.h"

namespace ilc {

using namespace words;

namespace {

// What the rasterizer itself reads comes first.
bool IsPosition(const StreamOutput& output) {
  // Point size, distances, render target and viewport count as position here, though pixels may
  // read some of them as well. CopiedElements sorts by this answer, and Copy relies on that order
  // to finish the positions before the plain parameters.
  switch (output.semantic.usage) {
    case UsagePosition:
    case UsagePointSize:
    case UsageClipDistance:
    case UsageCullDistance:
    case UsageRenderTarget:
    case UsageViewport:
      return true;
    default:
      return false;
  }
}

// The lowest set bit of the mask: channels 0b0100 give 2. An empty mask is caught first, since
// __builtin_ctz is undefined for zero.
int32_t FirstChannel(const StreamOutput& output) {
  return output.channels == 0 ? 0 : __builtin_ctz(output.channels);
}

// An output's place in the vector of sundries; -1: it isn't one of them.
int MiscChannelOf(const StreamOutput& output) {
  // The result is an index into misc_, and at the same time the channel of the exported vector
  // that the value ends up in.
  switch (output.semantic.usage) {
    case UsagePointSize:
      return MiscPointSize;
    case UsageRenderTarget:
      return MiscRenderTarget;
    case UsageViewport:
      return MiscViewport;
    default:
      return -1;
  }
}

// Selects that pass a register on unchanged, used for the vectors of distances.
constexpr int32_t kAll[4] = {0, 1, 2, 3};

}  // namespace

// Outputs are filtered by stream, sorted, and then merged, so that an element stands for one fetch
// of a slot. A slot that holds both position and other outputs gives two elements, one in each
// part of the list, and is fetched twice.
std::vector<CopiedElement> CopiedElements(const CFG* cfg, int32_t stream) {
  const Streams streams = StreamsOf(cfg);
  std::vector<StreamOutput> outputs;
  for (const StreamOutput& output : cfg->geometry.outputs)
    if (output.stream == stream && streams.Has(stream, output.slot)) outputs.push_back(output);
  // Positions go to the front, and within each half the slots ascend. With a position in slot 3
  // and others in 0 and 1, the order is 3, 0, 1. The sort is stable, so outputs that share a slot
  // keep their declared order.
  std::stable_sort(outputs.begin(), outputs.end(), [](const StreamOutput& a, const StreamOutput& b) {
    return IsPosition(a) != IsPosition(b) ? IsPosition(a) : a.slot < b.slot;
  });
  std::vector<CopiedElement> elements;
  for (const StreamOutput& output : outputs) {
    // After the sort, outputs of the same slot and kind are neighbours, so comparing with the last
    // element is enough to merge them.
    if (elements.empty() || elements.back().slot != output.slot ||
        elements.back().isPosition != IsPosition(output))
      elements.push_back({output.slot, IsPosition(output)});
    CopiedElement& element = elements.back();
    element.outputs.push_back(output);
    element.channels |= output.channels;
    // One output that pixels can read makes the whole element a parameter. Clip distances, render
    // target and viewport therefore are position and parameter at once, while position and point
    // size alone are not.
    element.isParameter |= output.semantic.usage != UsagePosition && output.semantic.usage != UsagePointSize;
  }
  return elements;
}

namespace {

class CopyShader {
 public:
  explicit CopyShader(MachineAssembler& a) : a_(a), encode_(a.flow.encode), streams_(StreamsOf(a.cfg)) {}

  // Without declared streams there is one copy and no test. Otherwise the wanted streams follow
  // one another, each under its own mask.
  void Run() {
    const GeometryInfo& geometry = a_.cfg->geometry;
    if (!geometry.declaresStreams) return Copy(0);
    bool isFirst = true;
    for (int32_t stream = 0; stream < Streams::kCount; ++stream) {
      if (!(geometry.streams >> stream & 1) || !streams_.IsWanted(stream)) continue;
      const int jump = Select(stream, isFirst);
      Copy(stream);
      // Waves that jump over the copy have to undo the push from Select too, so the jump is aimed
      // before the pop is added.
      a_.flow.PointHere(jump);
      a_.flow.Pop();
      // Cleared behind a stream that was really copied, not behind a skipped one, because the
      // first Select also splits register 0 for those that follow.
      isFirst = false;
    }
  }

 private:
  struct Parameter {
    const CopiedElement* element;
    int32_t gpr;
  };

  // Only vertices of the stream go on. Their places have it in the highest bits. Gives the jump for waves
  // without any.
  int Select(int32_t stream, bool isFirst) {
    // Bits 30 and 31 have the stream, the lower ones the place. For 0x80000005 the mask leaves
    // place 5 in x, and the shift by 30 puts stream 2 into y.
    constexpr int32_t kPlaceBits = 30, kStream = 1;  // the channel
    std::vector<AluWord> words;
    // Both operations form one group, as just the second is marked last. So the shift still reads
    // the undivided x that the first operation overwrites.
    if (isFirst) {
      AluWord place, number;
      encode_.Set(place, AluInst, a_.cfg->ops().HwOpcode(IrAndInt));
      encode_.Set(place, AluSel1, SelectLiteral);
      encode_.Set(place, AluDstWriteMask, 1);
      encode_.Set(number, AluInst, a_.cfg->ops().HwOpcode(IrLshrInt));
      encode_.Set(number, AluSel1, SelectLiteral);
      encode_.Set(number, AluChan1, 1);
      encode_.Set(number, AluDstChan, kStream);
      encode_.Set(number, AluDstWriteMask, 1);
      encode_.Set(number, AluLast, 1);
      // The two literals belong to the group before them: the mask is the first, and the shift
      // count the second, which AluChan1 = 1 picks.
      words = {place, number, {{(1u << kPlaceBits) - 1, kPlaceBits}}};
      a_.CountGroup(2);
    }
    // Compares y of register 0 with the number of the stream, and narrows the execution mask to
    // the vertices where they are equal.
    AluWord test;
    encode_.Set(test, AluInst, a_.cfg->ops().HwOpcode(IrPredSetEInt));
    encode_.Set(test, AluChan0, kStream);
    encode_.Set(test, AluSel1, SelectLiteral);
    encode_.Set(test, AluUpdatePred, 1);
    encode_.Set(test, AluUpdateExecuteMask, 1);
    encode_.Set(test, AluLast, 1);
    words.push_back(test);
    // A literal word holds two values, so the second is filled with zero.
    words.push_back({{static_cast<uint32_t>(stream), 0}});
    a_.CountGroup(1);
    const int clause = a_.flow.AppendAluClause(Clause(a_.cfg), words);
    // The clause must save the mask before its own test changes it. Run takes this back with Pop.
    encode_.Set(a_.flow[clause], CFAInst, ClausePushBefore);
    a_.flow.Push();
    // The jump has no target yet. The caller gets its place in the flow and aims it when the copy
    // is complete.
    return a_.flow.AppendInst(CfJump);
  }

  // A few elements at a time. Those of the position have to stay until all of them are there.
  void Copy(int32_t stream) {
    // Elements are loaded in batches from register 1 on, as register 0 has to keep the address for
    // later fetches.
    constexpr uint32_t kMostFetches = 8;
    const std::vector<CopiedElement> elements = CopiedElements(a_.cfg, stream);
    const uint32_t limit = a_.chip.client->copyShaderTempLimit;
    // One register of the limit goes to the address: a limit of 5 allows 4 elements. With 0 the
    // unsigned subtraction wraps to the largest number, so the 8 wins. A limit of 1 would leave
    // none, and the loop wouldn't advance, hence the special case.
    const size_t most = limit == 1 ? 1 : std::min(limit - 1, kMostFetches);  // 0: there is no limit
    const bool isDrawn = streams_.IsDrawn(stream) || a_.cfg->geometry.streams == 0;
    if (isDrawn) BeginPositions(elements);
    int32_t first = 1;
    for (size_t i = 0, count; i < elements.size(); i += count) {
      count = std::min(most, elements.size() - i);
      Fetch(&elements[i], count, first);
      // The first register behind this batch, which is also the count of registers used so far.
      const int32_t next = first + static_cast<int32_t>(count);
      UseRegisters(next);
      std::vector<Parameter> parameters;
      for (int32_t gpr = first; gpr < next; ++gpr) {
        const CopiedElement& element = elements[i + static_cast<size_t>(gpr - first)];
        // A stream that isn't drawn goes to the client's buffers alone.
        if (!isDrawn) {
          a_.WriteToBuffers(element.slot, gpr, stream);
          continue;
        }
        // The pointers kept in copies_ refer to the local list of elements. EndPositions empties
        // copies_ within this same call, before the list goes away.
        if (element.isPosition) ExportPosition(element, gpr, stream);
        (element.isPosition ? copies_ : parameters).push_back({&element, gpr});
      }
      // While positions remain, the next batch loads behind this one. With 20 elements, 10 of them
      // positions, and batches of 8, the registers are 1 to 8, then 9 to 16. Then the positions
      // are complete, and the last 4 elements reuse 9 to 12.
      const bool goesOn = i + count < elements.size() && elements[i + count].isPosition;
      if (goesOn) {
        first = next;
        continue;
      }
      // Later batches come here too, but by then hasMisc_ is false and copies_ is empty, so
      // nothing goes out twice.
      if (isDrawn) EndPositions(next, stream);
      ExportParameters(parameters, stream);
    }
  }

  // Takes a count, not a number: if register 8 is the highest, the caller passes 9. The maximum is
  // kept because batches reuse registers.
  void UseRegisters(int32_t count) {
    a_.program.registers = std::max(a_.program.registers, count);
    if (count > a_.registers.Total()) a_.cfg->compiler->Error(sc::SCERR_OUT_OF_REGISTERS);
  }

  // The chip can fetch two neighbours at once.
  void Fetch(const CopiedElement* elements, size_t count, int32_t gpr) {
    // Element i lands in register gpr + i. Slots 3, 4, 5 become a pair and a single: the first
    // word asks for 32 bytes, the second rides along with MegaFetch off, and the third asks for
    // its own 16.
    constexpr int32_t kSlotBytes = 16;
    const bool hasMegaFetch = a_.chip.facts.groups.hasMegaFetch;
    std::vector<FetchWord> fetches;
    bool isSecond = false;
    for (size_t i = 0; i < count; ++i) {
      // The address is x of register 0, which Select has already freed from the stream's bits. The
      // offset is in bytes.
      FetchWord word = NewRingFetch(a_, 0, 0, kSlotBytes * elements[i].slot);
      encode_.Set(word, DstGpr, gpr + static_cast<int32_t>(i));
      for (int c = 0; c < 4; ++c) encode_.Set(word, DstSelX + c, c);
      const bool isFirst = !isSecond && i + 1 < count && elements[i + 1].slot == elements[i].slot + 1;
      // Replaces what NewRingFetch has set for a single element. Counts are stored less one, so 32
      // bytes are written as 31.
      if (hasMegaFetch) {
        encode_.Set(word, MegaFetch, !isSecond);
        encode_.Set(word, MegaFetchCount, (isFirst ? 2 * kSlotBytes : kSlotBytes) - 1);
      }
      isSecond = isFirst;
      fetches.push_back(word);
    }
    a_.flow.AppendFetchClause(
        a_.chip.facts.generation == Generation::Dovr ? encode_.codes.cfVertexFetch : int16_t{CfTex}, fetches);
    a_.program.fetches += static_cast<uint32_t>(fetches.size());
  }

  // ---- positions ----

  void BeginPositions(const std::vector<CopiedElement>& elements) {
    // Looks through all elements before the first export, because whether there are sundries
    // decides the numbers of the distance vectors.
    bool hasPosition = false;
    hasMisc_ = false;
    for (const CopiedElement& element : elements)
      for (const StreamOutput& output : element.outputs) {
        hasPosition |= output.semantic.usage == UsagePosition;
        hasMisc_ |= MiscChannelOf(output) >= 0;
      }
    constexpr int32_t kOrigin[4] = {kSelectZero, kSelectZero, kSelectZero, kSelectZero};
    // The position is exported even if the program has none, with zeros in all four channels.
    if (!hasPosition) a_.AppendExport(words::ExportPosition, kFirstPosition, 0, kOrigin);
  }

  // The position goes out at once. Sundries are just noted in misc_, since they may be spread over
  // several batches, and EndPositions joins them.
  void ExportPosition(const CopiedElement& element, int32_t gpr, int32_t stream) {
    bool hasDistances = false;
    for (const StreamOutput& output : element.outputs) {
      const int channel = MiscChannelOf(output);
      if (channel >= 0) misc_[channel] = {gpr, FirstChannel(output)};
      hasDistances |=
          output.semantic.usage == UsageClipDistance || output.semantic.usage == UsageCullDistance;
      if (output.semantic.usage != UsagePosition) continue;
      int32_t selects[4];
      SelectChannels(output.channels, selects);
      a_.AppendExport(words::ExportPosition, kFirstPosition, gpr, selects);
    }
    // The sundries own number 61 if there are any, so distances start at 62 with them and at 61
    // without. The flag counts as 0 or 1 in the sum.
    if (hasDistances)
      a_.AppendExport(words::ExportPosition, kFirstPosition + 1 + hasMisc_ + distances_++, gpr, kAll);
    // Elements that are parameters as well reach the buffers through ExportParameters, and would
    // be written twice if they weren't left out here.
    if (!element.isParameter) a_.WriteToBuffers(element.slot, gpr, stream);
  }

  // All sundries come from one register.
  void EndPositions(int32_t freeGpr, int32_t stream) {
    if (hasMisc_) {
      int32_t gpr = -1, selects[4];
      bool isOne = true;
      // Finds out whether the noted values share a register. Unused places have a negative
      // register and don't count.
      for (const Place& place : misc_) {
        isOne = isOne && (place.gpr < 0 || gpr < 0 || place.gpr == gpr);
        if (place.gpr >= 0) gpr = place.gpr;
      }
      std::vector<AluWord> moves;
      for (int c = 0; c < 4; ++c) {
        // From a single register the export can pick the channels itself. Otherwise the moves
        // below gather value c in channel c of the free register, so the select is c. Absent
        // values read zero.
        selects[c] = misc_[c].gpr < 0 ? kSelectZero : isOne ? misc_[c].channel : c;
        if (misc_[c].gpr < 0 || isOne) continue;
        AluWord move;
        encode_.Set(move, AluInst, a_.cfg->ops().HwOpcode(IrMovFloat));
        encode_.Set(move, AluSel0, misc_[c].gpr);
        encode_.Set(move, AluChan0, misc_[c].channel);
        encode_.Set(move, AluSel1, SelectZero);
        encode_.Set(move, AluDstGpr, freeGpr);
        encode_.Set(move, AluDstChan, c);
        encode_.Set(move, AluDstWriteMask, 1);
        encode_.Set(move, AluLast, 1);
        moves.push_back(move);
        a_.CountGroup(1);
      }
      // The extra register is claimed just when the moves need it.
      if (!isOne) {
        UseRegisters(freeGpr + 1);
        a_.flow.AppendAluClause(Clause(a_.cfg), moves);
      }
      a_.AppendExport(words::ExportPosition, kFirstPosition + 1, isOne ? gpr : freeGpr, selects);
      // Keeps the calls for later batches from exporting the vector again.
      hasMisc_ = false;
    }
    ExportParameters(copies_, stream);
    copies_.clear();
  }

  // What isn't written has the place of the origin.
  static void SelectChannels(uint32_t channels, int32_t (&selects)[4]) {
    // Channels 0b0011 give x, y, zero, one.
    constexpr int32_t kOrigin[4] = {kSelectZero, kSelectZero, kSelectZero, kSelectOne};
    for (int c = 0; c < 4; ++c) selects[c] = channels >> c & 1 ? c : kOrigin[c];
  }

  void ExportParameters(const std::vector<Parameter>& parameters, int32_t stream) {
    // The exports come first and the buffer writes after them. AppendExport drops the barrier only
    // directly behind another export, which a buffer write in between would prevent.
    for (const Parameter& parameter : parameters) {
      if (!parameter.element->isParameter) continue;
      int32_t selects[4];
      SelectChannels(parameter.element->channels, selects);
      // Parameters are numbered by their order of export, not by slot: slots 2, 5 and 7 get 0, 1
      // and 2. The count runs on over the batches.
      a_.AppendExport(ExportParameter, parameters_++, parameter.gpr, selects);
    }
    for (const Parameter& parameter : parameters)
      if (parameter.element->isParameter) a_.WriteToBuffers(parameter.element->slot, parameter.gpr, stream);
  }

  static constexpr int32_t kFirstPosition = 60;
  // A negative register means that no output supplies this channel.
  struct Place {
    int32_t gpr = -1, channel = 0;
  };

  MachineAssembler& a_;
  const Encoder& encode_;
  const Streams streams_;
  // Of the stream that is drawn.
  bool hasMisc_ = false;
  Place misc_[4];
  // Both count over all batches of the drawn stream and so must not restart in Copy.
  int32_t distances_ = 0, parameters_ = 0;
  std::vector<Parameter> copies_;  // of positions that pixels can read, too
};

}  // namespace

// FinishExports depends on the two flags: a program that feeds the rasterizer must export a
// parameter, and this one must not get a write to the ring.
AssembledProgram MachineAssembler::RunCopyShader() {
  feedsRasterizer_ = StreamsOf(cfg).Drawn() >= 0 || cfg->geometry.streams == 0;
  feedsRing_ = false;
  program = {};
  // Register 0 comes with the address, so it counts even if nothing is fetched.
  program.registers = 1;
  CopyShader(*this).Run();
  Finish();
  // The program is a member, which a plain return would copy.
  return std::move(program);
}

AssembledProgram AssembleCopyShader(CFG* cfg) { return MachineAssembler(cfg, 0).RunCopyShader(); }

}  // namespace ilc
