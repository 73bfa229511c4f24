#include "ilc/chip/constant_file.h"

#include <algorithm>
#include <vector>

#include "sc/core/client_shaders.h"

namespace ilc {
namespace {

bool IsFree(const _SC_CONSTANTUSAGE& free, uint32_t number) {
  return free.words[number / 32] >> number % 32 & 1;
}

void TellClient(const CFG* cfg, uint32_t number, uint32_t component, uint32_t name) {
  SCInternalConstant* constant =
      sc::AppendConstant(sc::ConstantKind::Float, number, component, cfg->compiler->output);
  if (!constant) cfg->compiler->Error(sc::SCERR_NO_CONSTANT);
  constant->sourceType = name & 0xFFFF;
  constant->sourceNumber = name >> 16;
}

}  // namespace

void AssignNamedConstants(CFG* cfg, _SC_CONSTANTUSAGE free) {
  std::vector<IRInst*> named;
  for (Block* block : cfg->blocks)
    for (IRInst* inst : block->insts) {
      if (inst->op() != IrCbLoad || inst->Data<MemoryPayload>().buffer != cfg->buffers.constantRegisters)
        continue;
      const IRInst* element = inst->GetParm(2);
      if (!element || !element->IsLoadConst()) continue;
      const Konst number = element->Data<LiteralPayload>().value[inst->In(2).swizzle[0] & 3];
      if (number.kind == Konst::Named)
        named.push_back(inst);
      else if (number.value < kConstantRegisters)
        free.words[number.value / 32] &= ~(1u << number.value % 32);
    }
  if (named.empty()) return;
  cfg->compiler->output->internalConstantCounts[0] = 0;
  struct Register {
    const IRInst* names;
    SwizzleOrMaskInfo places;
    uint32_t number;
  };
  std::vector<Register> registers;
  uint32_t next = 0;
  for (IRInst* load : named) {
    const IRInst* names = load->GetParm(2);
    const SwizzleOrMaskInfo places = load->In(2).swizzle;
    auto known = std::find_if(registers.begin(), registers.end(), [&](const Register& other) {
      return other.names == names && other.places == places;
    });
    if (known == registers.end()) {
      while (next < kConstantRegisters && !IsFree(free, next)) ++next;
      if (next == kConstantRegisters) cfg->compiler->Error(sc::SCERR_NO_CONSTANT);
      for (int c = 0; c < 4; ++c) {
        const Konst name =
            SrcChannelHasData(places[c]) ? names->Data<LiteralPayload>().value[places[c]] : Konst();
        if (name.kind == Konst::Named) TellClient(cfg, next, static_cast<uint32_t>(c), name.value);
      }
      known = registers.insert(registers.end(), {names, places, next++});
    }
    SetConstArg(load, 2, static_cast<int32_t>(known->number));
  }
}

}  // namespace ilc
