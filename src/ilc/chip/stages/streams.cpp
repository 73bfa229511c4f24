#include "ilc/chip/stages/streams.h"

namespace ilc {

namespace {

constexpr uint32_t kSeveral = 2;
constexpr int32_t kSlots = 32;  // that a ring has for a vertex

}  // namespace

Streams::Streams(const CFG* cfg, const Client& client) : drawsSeveral_(client.drawing == kSeveral) {
  const GeometryInfo& geometry = cfg->geometry;
  if (drawsSeveral_)
    drawn_ = client.drawn & 15;
  else if (!client.writesBuffers)
    drawn_ = 1;
  else if (client.drawing != 0 && client.drawn < kCount)
    drawn_ = 1u << client.drawn;
  drawn_ &= geometry.streams;

  uint32_t declared[kCount] = {};
  for (const StreamOutput& output : geometry.outputs) {
    if (output.slot < 0 || output.slot >= kSlots)
      cfg->compiler->Fail(sc::SCERR_BAD_PROGRAM, "a vertex has no such output");
    declared[output.stream] |= 1u << output.slot;
  }
  for (int32_t stream = 0; stream < kCount; ++stream)
    if (IsDrawn(stream)) slots_[stream] = declared[stream];
  for (uint32_t i = 0; client.writesBuffers && i < client.writeCount; ++i) {
    const SCStreamDcl& write = client.writes[i];
    if (write.semanticIndex == ~0u) continue;
    if (write.stream >= kCount || write.semanticIndex >= kSlots)
      cfg->compiler->Fail(sc::SCERR_BAD_PROGRAM, "the client writes an output that no vertex can have");
    slots_[write.stream] |= declared[write.stream] & 1u << write.semanticIndex;
  }
}

int32_t Streams::Drawn() const {
  if (drawn_ == 0) return -1;
  return drawsSeveral_ ? static_cast<int32_t>(drawn_) : __builtin_ctz(drawn_);
}

}  // namespace ilc
