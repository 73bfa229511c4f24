// The copy shader of a geometry program. It runs for each vertex that the program made, reads its outputs where they
// were left, and hands them to the rasterizer.
#include <algorithm>

#include "ilc/asm/assembler.h"
#include "ilc/asm/stages.h"

namespace ilc {

using namespace words;

namespace {

constexpr int32_t kAll[4] = {0, 1, 2, 3};

// What the rasterizer itself reads comes first.
bool IsPosition(const StreamOutput& output) {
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

int32_t FirstChannel(const StreamOutput& output) { return output.channels == 0 ? 0 : __builtin_ctz(output.channels); }

int MiscChannelOf(const StreamOutput& output) {
  return output.semantic.usage == UsageRenderTarget ? MiscRenderTarget
         : output.semantic.usage == UsageViewport   ? MiscViewport
                                                    : MiscPointSize;
}
bool IsMisc(const StreamOutput& output) {
  return IsPosition(output) && output.semantic.usage != UsagePosition &&
         output.semantic.usage != UsageClipDistance && output.semantic.usage != UsageCullDistance;
}

}  // namespace

std::vector<StreamOutput> CopiedOutputs(const CFG* cfg) {
  std::vector<StreamOutput> outputs(cfg->geometry.outputs.begin(), cfg->geometry.outputs.end());
  std::stable_sort(outputs.begin(), outputs.end(), [](const StreamOutput& a, const StreamOutput& b) {
    return IsPosition(a) != IsPosition(b) ? IsPosition(a) : a.slot < b.slot;
  });
  return outputs;
}

bool IsParameter(const StreamOutput& output) {
  return output.semantic.usage != UsagePosition && output.semantic.usage != UsagePointSize;
}

AssembledProgram MachineAssembler::RunCopyShader() {
  constexpr int32_t kSlotBytes = 16, kFirstPosition = 60, kFirstGpr = 1;
  constexpr size_t kMostFetches = 8;
  feedsRasterizer_ = true;
  program = {};
  const std::vector<StreamOutput> outputs = CopiedOutputs(cfg);
  const auto isRead = [](const StreamOutput& output) { return output.slot >= 0; };
  program.registers = kFirstGpr + static_cast<int32_t>(std::count_if(outputs.begin(), outputs.end(), isRead));
  if (program.registers > registers.Total()) cfg->compiler->Error(sc::SCERR_OUT_OF_REGISTERS);

  // Register 0 tells where the vertex lies.
  std::vector<FetchWord> fetches;
  const auto flush = [&] {
    if (fetches.empty()) return;
    const Codes& codes = flow.encode.codes;
    flow.AppendFetchClause(
        chip.facts.generation == Generation::Dovr ? codes.cfVertexFetch : int16_t{CfTex}, fetches);
    program.fetches += static_cast<uint32_t>(fetches.size());
    fetches.clear();
  };
  for (size_t i = 0; i < outputs.size(); ++i) {
    FetchWord word = NewRingFetch(*this, 0, 0, kSlotBytes * outputs[i].slot);
    flow.encode.Set(word, DstGpr, kFirstGpr + static_cast<int32_t>(i));
    for (int c = 0; c < 4; ++c) flow.encode.Set(word, DstSelX + c, c);
    fetches.push_back(word);
    if (fetches.size() == kMostFetches) flush();
  }
  flush();

  const auto gprOf = [&](const StreamOutput& output) {
    return kFirstGpr + static_cast<int32_t>(&output - outputs.data());
  };
  // What isn't written of a position has the place of the origin.
  const auto selectsOf = [](const StreamOutput& output, int32_t (&selects)[4]) {
    constexpr int32_t kOrigin[4] = {kSelectZero, kSelectZero, kSelectZero, kSelectOne};
    for (int c = 0; c < 4; ++c) selects[c] = output.channels >> c & 1 ? c : kOrigin[c];
  };
  int32_t selects[4], position = kFirstPosition;
  const StreamOutput* misc[4] = {};
  bool hasPosition = false, hasMisc = false;
  for (const StreamOutput& output : outputs) {
    if (IsMisc(output)) misc[MiscChannelOf(output)] = &output;
    hasMisc |= IsMisc(output);
    if (output.semantic.usage != UsagePosition) continue;
    selectsOf(output, selects);
    AppendExport(ExportPosition, position, gprOf(output), selects);
    WriteToBuffers(output.slot, gprOf(output));
    hasPosition = true;
  }
  if (!hasPosition) {
    std::fill(selects, selects + 4, kSelectZero);
    AppendExport(ExportPosition, position, 0, selects);
  }
  ++position;
  if (hasMisc) {
    // They are brought together in register 0, whose x is still needed.
    std::vector<AluWord> moves;
    constexpr int32_t kPlaces[4] = {1, 0, 2, 3};
    std::fill(selects, selects + 4, kSelectZero);
    for (int c = 0; c < 4; ++c) {
      if (!misc[c]) continue;
      AluWord move;
      flow.encode.Set(move, AluInst, cfg->ops().HwOpcode(IrMovFloat));
      flow.encode.Set(move, AluSel0, gprOf(*misc[c]));
      flow.encode.Set(move, AluChan0, FirstChannel(*misc[c]));
      flow.encode.Set(move, AluSel1, SelectZero);
      flow.encode.Set(move, AluDstChan, kPlaces[c]);
      flow.encode.Set(move, AluDstWriteMask, 1);
      flow.encode.Set(move, AluLast, 1);
      moves.push_back(move);
      CountGroup(1);
      selects[c] = kPlaces[c];
    }
    flow.AppendAluClause(Clause(cfg), moves);
    AppendExport(ExportPosition, position++, 0, selects);
  }
  for (const StreamOutput& output : outputs)
    if (output.semantic.usage == UsageClipDistance || output.semantic.usage == UsageCullDistance)
      AppendExport(ExportPosition, position++, gprOf(output), kAll);
  int32_t parameter = 0;
  for (const StreamOutput& output : outputs) {
    if (!IsParameter(output)) continue;
    selectsOf(output, selects);
    AppendExport(ExportParameter, parameter++, gprOf(output), selects);
    WriteToBuffers(output.slot, gprOf(output));
  }
  Finish();
  return std::move(program);
}

AssembledProgram AssembleCopyShader(CFG* cfg) { return MachineAssembler(cfg, 0).RunCopyShader(); }

}  // namespace ilc
