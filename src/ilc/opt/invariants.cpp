#include "ilc/opt/invariants.h"

namespace ilc {
namespace {

bool PlacesVertices(const IRInst* inst) {
  if (inst->op() == IrExportRing) return inst->Data<InterfacePayload>().channel[0].usage == UsagePosition;
  return inst->op() == IrTfWrite || (inst->Is(InstExport) && RegTypeIsPositionExport(inst->destType));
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
    inst->visit = visit_;
    insts_.push_back(inst);
  }
  void Need(Block* block) {
    if (!block || block->visit == visit_) return;
    block->visit = visit_;
    blocks_.push_back(block);
  }

  void NeedInputs(IRInst* inst) {
    inst->precise |=
        inst->Is(Attr::Alu) && !inst->Is(Attr::Move) && !cfg_->ops().GetINSTFlag(inst->op(), InstInt);
    for (int i = 1; i <= inst->NumInputs(); ++i) Need(inst->GetParm(i));
    if (inst->op() != IrPhi) return Need(inst->block);
    for (Block* from : inst->block->predecessors) Need(from);
  }

  void NeedWhatLeadsTo(Block* block) {
    if (block->IsSubrEntry())
      for (Block* caller : block->subroutine->callers) Need(caller);
    if (block->IsIfHeader()) Need(block->ifRegion->condition);
    if (block->IsLoopHeader()) {
      Need(block->loop->start);
      for (const Block* end : {block->loop->postFooter, block->loop->footer})
        for (Block* way : end->predecessors) Need(way);
    }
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
