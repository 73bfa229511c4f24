#include "ilc/chip/usage.h"

#include <algorithm>

namespace ilc {
namespace {

void Set(uint32_t* bits, uint32_t number) { bits[number / 32] |= 1u << number % 32; }

void ReportConstants(const IRInst* load, _SC_HWSHADER* record) {
  constexpr uint32_t kProgramsOwn = (1u << 15) - 1;  // from which it can choose at run time
  const IRInst* buffer = load->GetParm(1);
  record->constBufUsage |= buffer->op() == IrSetCFIndex ? kProgramsOwn : 1u << (buffer->destNumber & 31);
}

void ReportFetch(const IRInst* inst, _SC_HWSHADER* record) {
  const FetchPayload& fetch = inst->Data<FetchPayload>();
  if (fetch.uavResource) return;
  if (fetch.indexedAccess || inst->info->shape.resourceInput != 0)
    return std::fill(std::begin(record->texResourceUsage), std::end(record->texResourceUsage), ~0u);
  if (fetch.resource < 0 || fetch.resource >= 256) return;
  const auto resource = static_cast<uint32_t>(fetch.resource);
  Set(record->texResourceUsage, resource);
  if (!inst->Is(Attr::TexSample)) return;
  if (ReadsSampler(inst)) {
    const uint32_t sampler = fetch.params.sampler & 31;
    record->texSamplerUsage |= 1u << sampler;
    Set(record->samplerResourceMapping[sampler], resource);
  }
  ++record->numFetchesPerTexResource[resource];
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) Set(record->dstChannelUsesPerResource[c], resource);
}

}  // namespace

bool ReadsSampler(const IRInst* inst) {
  const Op op = inst->op();
  return inst->Is(Attr::TexSample) && op != IrFetchLoad && op != IrFetchLoadExt && op != IrFetchLoadFptr &&
         op != IrFetchLoadFptrExt;
}

void ReportUsage(CFG* cfg) {
  _SC_HWSHADER* record = cfg->compiler->output;
  for (const Block* block : cfg->blocks)
    for (const IRInst* inst : block->insts) {
      if (inst->op() == IrCbLoad) ReportConstants(inst, record);
      if (inst->Has<FetchPayload>()) ReportFetch(inst, record);
    }
}

}  // namespace ilc
