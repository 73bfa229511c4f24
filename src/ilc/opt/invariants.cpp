/*
 * Goes backwards from the instructions that place vertices and marks the arithmetic behind them as
 * precise. Marker keeps two lists, one of instructions and one of blocks, and works until both are
 * empty. An instruction asks for its inputs and its block, and a block asks for what decides
 * whether it is reached. FindRegions has to come first, as blocks look up the region around them
 * in its table.
 */
#include "ilc/opt/invariants.h"

#include <algorithm>
#include <iterator>

namespace ilc {
namespace {

// Whether the rasterizer itself reads such an output.
bool IsForRasterizer(const ComponentSemantic& output) {
  constexpr ImportUsage kUsages[] = {UsagePosition, UsagePointSize, UsageClipDistance, UsageCullDistance};
  return std::find(std::begin(kUsages), std::end(kUsages), output.usage) != std::end(kUsages);
}

// Geometry and hull programs may place vertices by all that they get.
bool FeedsProgram(const CFG* cfg) {
  constexpr uint32_t kToGeometry = 1, kToHull = 3;
  const SCDovrCompileState& client = *cfg->chip->client;
  const uint32_t mode = cfg->shaderType == ShaderType::Vertex   ? client.vsExportMode
                        : cfg->shaderType == ShaderType::Domain ? client.dsExportMode
                                                                : 0;
  return mode == kToGeometry || mode == kToHull;
}

// These are the roots of the search. A geometry program's export is matched by stream and slot
// with the declared outputs; elsewhere the semantics of the written channels decide, unless the
// whole export counts anyway.
bool PlacesVertices(const IRInst* inst) {
  if (inst->op() == IrTfWrite) return true;
  if (inst->op() != IrExportFloat && inst->op() != IrExportRing) return false;
  const InterfacePayload& how = inst->Data<InterfacePayload>();
  if (inst->cfg->shaderType == ShaderType::Geometry) {
    const sc::Vector<StreamOutput>& outputs = inst->cfg->geometry.outputs;
    return std::any_of(outputs.begin(), outputs.end(), [&](const StreamOutput& output) {
      return output.stream == how.stream && output.slot == how.slot && IsForRasterizer(output.semantic);
    });
  }
  if (RegTypeIsPositionExport(inst->destType) || FeedsProgram(inst->cfg)) return true;
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten && IsForRasterizer(how.channel[c])) return true;
  return false;
}

class Marker {
 public:
  explicit Marker(CFG* cfg)
      : cfg_(cfg),
        visit_(cfg->NewVisit()),
        around_(&cfg->compiler->passArena, cfg->numBlocks),
        insts_(&cfg->compiler->passArena, 64),
        blocks_(&cfg->compiler->passArena, 16) {}

  void Run() {
    FindRegions();
    for (const Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts)
        if (PlacesVertices(inst)) Need(inst);
    while (!insts_.empty() || !blocks_.empty()) {
      if (insts_.empty())
        NeedWhatLeadsTo(blocks_.pop_back());
      else
        NeedInputs(insts_.pop_back());
    }
  }

 private:
  // A footer pops before its entry is written and a header pushes after, so both ends of a region
  // belong to what lies around it. With an if inside a loop, the blocks of the if get the if's
  // header, while that header and the if's footer get the loop's header.
  void FindRegions() {
    sc::Vector<Block*> headers(&cfg_->compiler->passArena, 16);
    for (Block* block : cfg_->blocks) {
      if (block->IsIfFooter() || block->Is(BlockKind::PostLoopFooter)) headers.pop_back();
      around_[block->id] = headers.empty() ? nullptr : headers.back();
      if (block->IsIfHeader() || block->IsLoopHeader()) headers.push_back(block);
    }
  }

  void Need(IRInst* inst) {
    if (!inst || inst->visit == visit_) return;
    // Marked when it is listed, not when it is taken, so that cycles through the phis of loops
    // come to an end.
    inst->visit = visit_;
    insts_.push_back(inst);
  }
  void Need(Block* block) {
    if (!block || block->visit == visit_) return;
    block->visit = visit_;
    blocks_.push_back(block);
  }

  void NeedInputs(IRInst* inst) {
    // Integer operations and moves don't round, so they need no mark, but the search still goes on
    // through their inputs.
    inst->precise |=
        inst->Is(Attr::Alu) && !inst->Is(Attr::Move) && !cfg_->ops().GetINSTFlag(inst->op(), InstInt);
    for (int i = 1; i <= inst->NumInputs(); ++i) Need(inst->GetParm(i));
    // A phi's value depends on the edge by which its block was entered. So the predecessors are
    // needed, each with what leads to it.
    if (inst->op() != IrPhi) return Need(inst->block);
    for (Block* from : inst->block->predecessors) Need(from);
  }

  void NeedWhatLeadsTo(Block* block) {
    if (block->IsSubrEntry())
      for (Block* caller : block->subroutine->callers) Need(caller);
    if (block->IsIfHeader()) Need(block->ifRegion->condition);
    if (block->IsLoopHeader()) {
      // How many rounds a loop makes changes its values. That depends on its start instruction and
      // on the ways that lead to its two footers.
      Need(block->loop->start);
      for (const Block* end : {block->loop->postFooter, block->loop->footer})
        for (Block* way : end->predecessors) Need(way);
    }
    // The header found here is itself listed, which brings in its condition and then the next
    // region outwards.
    Need(around_.Get(block->id));
    Need(block->routine);
  }

  CFG* const cfg_;
  const uint32_t visit_;
  sc::Vector<Block*> around_;  // the header of the innermost region, by block id
  sc::Vector<IRInst*> insts_;
  sc::Vector<Block*> blocks_;
};

}  // namespace

void MarkInvariants(CFG* cfg) {
  if (cfg->shaderType != ShaderType::Pixel && cfg->shaderType != ShaderType::Compute) Marker(cfg).Run();
}

}  // namespace ilc
