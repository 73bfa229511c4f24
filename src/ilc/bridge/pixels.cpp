// What pixels do in quads, and how they come to an end.
#include "ilc/bridge/handlers.h"

namespace ilc {

using namespace sc;

namespace {

// ---- derivatives ----

// Which of its quad's pixels each lane asks, two bits for each lane: the value there, less the value here.
// The quad's rows are lanes 0 and 1, and 2 and 3.
struct Neighbours {
  uint32_t there;
  uint32_t here;
};
constexpr uint32_t kInQuads = 0x8000;
constexpr uint32_t Lanes(uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
  return kInQuads | a | b << 2 | c << 4 | d << 6;
}
constexpr Neighbours kWholeX = {Lanes(1, 1, 1, 1), Lanes(0, 0, 0, 0)};
constexpr Neighbours kWholeY = {Lanes(2, 2, 2, 2), Lanes(0, 0, 0, 0)};
constexpr Neighbours kFineX = {Lanes(1, 1, 3, 3), Lanes(0, 0, 2, 2)};
constexpr Neighbours kFineY = {Lanes(2, 3, 2, 3), Lanes(0, 1, 0, 1)};

SCInst* AskLanes(IRTranslator& t, const SCSource& value, uint32_t lanes) {
  SCInst* other = t.b.vop(op::ds_swizzle_b32, value);
  other->As<SCInstDataShare>()->SetOffset(lanes);
  return other;
}

void Derivative(IRTranslator& t, const IRInst* inst) {
  const bool isFine = inst->Data<InterpolationPayload>().fine;
  const Neighbours& neighbours =
      inst->op() == IrDsx ? (isFine ? kFineX : kWholeX) : (isFine ? kFineY : kWholeY);
  SCSource values[4] = {0, 0, 0, 0};
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) values[c] = t.b.vop(op::v_mov_b32, t.Read(inst, 1, c));
  IRTranslator::QuadReads reads = {};
  t.ForEachChannel(inst, [&](int c) {
    SCInst* there = AskLanes(t, values[c], neighbours.there);
    if (!reads.first) reads.first = there;
    SCInst* here = AskLanes(t, values[c], neighbours.here);
    return reads.last = t.b.vop(op::v_sub_f32, there, here);
  });
  if (!reads.first || !t.info->IsPixelShader()) return;
  t.quadReads.push_back(reads);
  t.info->runsWholeQuads = true;
}

// ---- kills ----

void Kill(IRTranslator& t, const IRInst* inst) {
  const bool isFloat = inst->op() == IrKillGTFloat;
  const SCCmpCond condition = isFloat ? SCCMP_GT : inst->op() == IrKillEInt ? SCCMP_EQ : SCCMP_NE;
  const int position = FindFirstWrittenChannel(inst->mask);
  const SCSource a = t.Read(inst, 1, position);
  SCInst* killed = t.b.cmp(isFloat ? op::v_cmp_f32 : op::v_cmp_i32, condition, a, t.Read(inst, 2, position));
  SCInst* kill = t.b.run(op::killnz, killed);
  t.order.Writes(kill, MemoryPixels);
  t.graph->AddToRootSet(kill);
  static_cast<SCShaderInfoPS*>(t.info)->kills = true;
}

constexpr Handler kRows[] = {
    {IrDsx, Derivative}, {IrDsy, Derivative}, {IrKillEInt, Kill}, {IrKillNEInt, Kill}, {IrKillGTFloat, Kill},
};

// Samples that name no level of detail find it by how their coordinates change.
bool FindsLevel(const SCInst* inst) {
#define FORMS(name) \
  case op::name:    \
  case op::name##_o:
  switch (inst->Opcode()) {
    FORMS(image_sample)
    FORMS(image_sample_cl)
    FORMS(image_sample_b)
    FORMS(image_sample_b_cl)
    FORMS(image_sample_c)
    FORMS(image_sample_c_cl)
    FORMS(image_sample_c_b)
    FORMS(image_sample_c_b_cl)
    FORMS(image_gather4)
    FORMS(image_gather4_cl)
    FORMS(image_gather4_b)
    FORMS(image_gather4_b_cl)
    FORMS(image_gather4_c)
    FORMS(image_gather4_c_cl)
    case op::image_get_lod:
      return true;
    default:
      return false;
  }
#undef FORMS
}

}  // namespace

void WakeQuads(IRTranslator& t) {
  for (const SCBlock* block : t.graph->blocks)
    for (const SCInst* inst : block->insts) t.info->runsWholeQuads |= FindsLevel(inst);
  // Where only some pixels of a quad run, the others come back for as long as somebody looks at them.
  for (const IRTranslator::QuadReads& reads : t.quadReads) {
    SCBlock* block = reads.first->block;
    if (block->region->IsFuncRegion()) continue;
    t.graph->SplitBlockBefore(block, reads.last->Next());
    t.graph->SplitBlockBefore(block, reads.first)->wholeQuad = true;
  }
}

const Handlers kPixelHandlers = kRows;

}  // namespace ilc
