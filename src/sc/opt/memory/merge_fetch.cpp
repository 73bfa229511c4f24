// Joins loads of neighbouring addresses into wider ones.
#include <cstdlib>
#include <tuple>

#include "sc/ir/builder.h"
#include "sc/opt/memory/fetches.h"

namespace sc {

// The loads of one, two, three and four dwords. Scalar loads have one operation for all widths.
struct FetchKind {
  SCOpcode byDwords[4];
};

namespace {

constexpr FetchKind kFetchKinds[] = {
    {{op::s_buffer_load_dword, op::none, op::none, op::none}},
    {{op::s_load_dword, op::none, op::none, op::none}},
    {{op::tbuffer_load_format_x, op::tbuffer_load_format_xy, op::tbuffer_load_format_xyz,
      op::tbuffer_load_format_xyzw}},
    {{op::buffer_load_dword, op::buffer_load_dwordx2, op::none, op::buffer_load_dwordx4}},
};

constexpr uint32_t kScalarOffsetSrc = 1;

const FetchKind* KindOf(const SCInst* inst) {
  for (const FetchKind& kind : kFetchKinds)
    for (SCOpcode opcode : kind.byDwords)
      if (inst->Is(opcode)) return &kind;
  return nullptr;
}

auto FieldsOf(const SCInstMemBuf* load) {
  return std::tie(load->glc, load->slc, load->idxen, load->offen, load->addr64, load->rangeCheck, load->dfmt,
                  load->nfmt);
}

bool ReadTheSame(const SCInst* a, const SCInst* b, uint32_t src) {
  if (a->SrcIsImmed(src)) return b->GetSrcOperand(src)->IsImmed(a->GetSrcImmed(src));
  return a->GetSrcOperand(src) == b->GetSrcOperand(src) && a->GetSrcSubLoc(src) == b->GetSrcSubLoc(src) &&
         a->GetSrcSize(src) == b->GetSrcSize(src);
}

}  // namespace

// The dwords of private memory don't follow one another, and an ordered load defines a token.
bool MergeFetch::IsFetch(const SCInst* inst) {
  if (!KindOf(inst) || inst->NumDsts() != 1) return false;
  const auto* buffer = inst->As<SCInstMemBuf>();
  return buffer ? !buffer->lds && !buffer->tfe && !buffer->scratch : inst->SrcIsImmed(kScalarOffsetSrc);
}

MergeFetch::MergeFetch(const SCInst* reference, int32_t farthest)
    : reference_(reference),
      kind_(KindOf(reference)),
      farthest_(farthest),
      elements_(&reference->block->cfg->compiler->passArena) {}

bool MergeFetch::IsInGroup(const SCInst* load) const {
  if (!IsFetch(load) || KindOf(load) != kind_ || load->NumSrcs() != reference_->NumSrcs()) return false;
  const auto* buffer = load->As<SCInstMemBuf>();
  if (buffer && FieldsOf(buffer) != FieldsOf(reference_->As<SCInstMemBuf>())) return false;
  for (uint32_t i = 0; i < load->NumSrcs(); ++i)
    if ((buffer || i != kScalarOffsetSrc) && !ReadTheSame(load, reference_, i)) return false;
  return true;
}

void MergeFetch::AddToGroup(SCInst* load, int32_t position) {
  const auto* buffer = load->As<SCInstMemBuf>();
  const auto offset = buffer ? buffer->offset : static_cast<uint32_t>(load->GetSrcImmed(kScalarOffsetSrc));
  const Element* behind = std::partition_point(
      elements_.begin(), elements_.end(), [&](const Element& element) { return element.offset < offset; });
  elements_.InsertAt(static_cast<uint32_t>(behind - elements_.begin()),
                     {load, offset, load->Dst()->size, position});
}

uint32_t MergeFetch::MergeElements() {
  uint32_t saved = 0;
  for (uint32_t start = 0; start < elements_.size();) {
    const Run run = FindRun(start);
    if (run.count > 1) Merge(run);
    saved += run.count - 1;
    start += run.count;
  }
  return saved;
}

// The longest run of neighbours that one load can fetch, without holding registers for too long.
MergeFetch::Run MergeFetch::FindRun(uint32_t start) const {
  constexpr uint32_t kMostLoads = 16;
  Run run = {elements_.begin() + start, 1};
  while (run.end() != elements_.end() && run.count < kMostLoads &&
         run.end()->offset == run.first->offset + run.size())
    ++run.count;
  while (run.count > 1 && (std::abs(run.end()[-1].position - run.first->position) > farthest_ ||
                           OpcodeFor(run.size()) == op::none))
    --run.count;
  return run;
}

SCOpcode MergeFetch::OpcodeFor(uint32_t size) const {
  constexpr uint32_t kWidestScalar = 64;
  if (reference_->IsScalar())
    return size <= kWidestScalar && (size & (size - 1)) == 0 ? reference_->Opcode() : op::none;
  return size % 4 == 0 && size / 4 <= std::size(kind_->byDwords) ? kind_->byDwords[size / 4 - 1] : op::none;
}

SCInst* MergeFetch::CreateFetch(const SCInst* like, uint32_t offset, uint32_t size) const {
  SCInst* fetch = like->Clone(like->arena(), like->block->cfg->compiler);
  fetch->SetOpcode(OpcodeFor(size));
  fetch->Set(SCINST_IN_BOUNDS, false);
  fetch->Dst()->size = static_cast<uint16_t>(size);
  if (auto* buffer = fetch->As<SCInstMemBuf>())
    buffer->offset = offset;
  else
    fetch->SetSrcImmed(kScalarOffsetSrc, offset);
  return fetch;
}

// The wide load stands where the earliest stood, and the others' results become pieces of it.
void MergeFetch::Merge(const Run& run) const {
  SCInst* earliest = std::min_element(run.begin(), run.end(), [](const Element& a, const Element& b) {
                       return a.position < b.position;
                     })->load;
  SCCFG* cfg = earliest->block->cfg;
  SCBuilder b(cfg->compiler);
  SCInst* fetch = b.After(earliest).insert(CreateFetch(earliest, run.first->offset, run.size()));
  for (const Element& element : run) {
    if (cfg->IsInRootSet(element.load)) cfg->AddToRootSet(fetch);
    if (element.load->Has(SCINST_NO_MERGE)) fetch->Set(SCINST_NO_MERGE);
    b.into(element.load->Dst(), op::merge,
           SCSource(fetch).Bytes(element.offset - run.first->offset, element.size));
  }
  for (const Element& element : run) element.load->RemoveAndDelete();
}

}  // namespace sc
