// Which resources have a say in the alpha of a pixel's colours: from there back to all that it is computed
// from.
#include <algorithm>

#include "ilc/chip/usage.h"

namespace ilc {
namespace {

constexpr int kAlpha = 3;

struct Channel {
  const IRInst* inst;
  int number;
};

// The first input that the result has something of. Choices have nothing of what decides them.
int FirstInput(const IRInst* inst) {
  switch (inst->op()) {
    case IrCndEFloat:
    case IrCndGEFloat:
    case IrCndGTFloat:
    case IrCndEInt:
    case IrCndGTInt:
    case IrCndGEInt:
      return 2;
    default:
      return 1;
  }
}

class AlphaWalk {
 public:
  AlphaWalk(CFG* cfg, uint32_t* resources)
      : cfg_(cfg),
        resources_(resources),
        seen_(&cfg->compiler->passArena, static_cast<uint32_t>(cfg->numInsts)),
        work_(&cfg->compiler->passArena, 64) {}

  void Run() {
    for (const IRInst* inst : cfg_->exit->insts)
      if (inst->destType == RegEC && inst->mask[kAlpha] == kWritten) Read(inst->In(1), kAlpha);
    while (!work_.empty()) {
      const Channel channel = work_.pop_back();
      Follow(channel.inst, channel.number);
    }
  }

 private:
  void Read(const Operand& input, int position) {
    const int channel = input.swizzle[position];
    const IRInst* def = input.parm();
    if (!def || !SrcChannelHasData(channel)) return;
    while (def->mask[channel] == kMasked && def->GetPWInput()) def = def->GetPWInput();
    Visit(def, channel);
  }
  void Visit(const IRInst* def, int channel) {
    uint8_t& seen = seen_[def->id];
    if (seen >> channel & 1) return;
    seen |= ChannelBit(channel);
    work_.push_back({def, channel});
  }

  void Follow(const IRInst* inst, int channel) {
    if (inst->Has<FetchPayload>()) {
      const FetchPayload& how = inst->Data<FetchPayload>();
      if (!how.uavResource && how.resource >= 0 && how.resource < 256)
        resources_[how.resource / 32] |= 1u << how.resource % 32;
      return;
    }
    if (inst->Has<MemoryPayload>()) return FollowMemory(inst, channel);
    if (inst->op() != IrPhi && (!inst->Is(Attr::Alu) || inst->Is(Attr::Lds) || inst->Has<GdsPayload>()))
      return;
    const int last = inst->op() == IrPhi ? inst->NumInputs() : inst->OperationInputs();
    for (int i = FirstInput(inst); i <= last; ++i) {
      switch (inst->info->opClass) {
        case OpClass::Dot2:
        case OpClass::Dot3:
        case OpClass::Dot4:
          for (int position = 0; position < 4; ++position) Read(inst->In(i), position);
          break;
        case OpClass::Double:
          Read(inst->In(i), channel & ~1);
          Read(inst->In(i), channel | 1);
          break;
        default:
          Read(inst->In(i), PositionFor(inst, i, channel));
      }
    }
  }

  // An array hands on what was stored in any of its elements. Its states, and the indices that choose, are
  // inputs like the others.
  void FollowMemory(const IRInst* access, int channel) {
    const bool isStore = access->Is(Attr::MemStore);
    const int element = isStore ? channel : access->Data<MemoryPayload>().swizzle[channel];
    for (int i = 1; i <= access->NumInputs(); ++i) {
      const Operand& input = access->In(i);
      const IRInst* def = input.parm();
      if (!def) continue;
      if (def->destType == RegR || def->IsLoadConst())
        Read(input, isStore && i == 1 ? channel : 0);
      else if (SrcChannelHasData(element))
        Visit(def, element);
    }
  }

  CFG* const cfg_;
  uint32_t* const resources_;
  sc::Vector<uint8_t> seen_;  // channels, by instruction id
  sc::Vector<Channel> work_;
};

}  // namespace

void ReportAlpha(CFG* cfg) {
  if (cfg->shaderType == ShaderType::Pixel)
    AlphaWalk(cfg, cfg->compiler->output->ResourcesAffectAlphaOutput).Run();
}

}  // namespace ilc
