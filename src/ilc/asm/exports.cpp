// What a graphics program hands to the next stage.
#include <algorithm>
#include <iterator>

#include "ilc/asm/assembler.h"
#include "ilc/asm/flags.h"

namespace ilc {

using namespace words;

namespace {

constexpr int32_t kFirstPosition = 60, kDepth = 61;

struct Target {
  ExportPlace place;
  int32_t number;
  int32_t others[4];  // what channels have that the program doesn't write
};

constexpr int32_t kNothing[4] = {kSelectMasked, kSelectMasked, kSelectMasked, kSelectMasked},
                  kOrigin[4] = {kSelectZero, kSelectZero, kSelectZero, kSelectOne};

void Fill(int32_t (&others)[4], const int32_t (&with)[4]) { std::copy(with, with + 4, others); }

// Whichever channel was the last to mean something new decides.
void SetParameter(const IRInst* inst, Target* target) {
  const ComponentSemantic* channels = inst->Data<InterfacePayload>().channel;
  Fill(target->others, kNothing);
  for (int c = 0; c < 4; ++c) {
    bool isNew = inst->mask[c] == kWritten;
    for (int before = 0; before < c && isNew; ++before)
      isNew = inst->mask[before] != kWritten || channels[before].usage != channels[c].usage ||
              channels[before].usageIndex != channels[c].usageIndex;
    if (!isNew || channels[c].usage == UsageColour) continue;
    if (channels[c].usage == UsagePrimaryColour)
      std::fill(target->others, target->others + 4, kSelectOne);
    else if (channels[c].usage == UsageSecondaryColour)
      std::fill(target->others, target->others + 4, kSelectZero);
    else
      Fill(target->others, kOrigin);
  }
}

Target TargetOf(MachineAssembler& a, const IRInst* inst) {
  Target target = {ExportPosition, kFirstPosition + inst->destNumber, {}};
  switch (inst->destType) {
    case RegEP:
      Fill(target.others, kOrigin);
      return target;
    case RegES:
    case RegCLD:
      std::fill(target.others, target.others + 4, kSelectZero);
      return target;
    case RegSLOT:
      target = {ExportParameter, inst->destNumber, {}};
      SetParameter(inst, &target);
      return target;
    case RegEC:
    case RegEZ:
      target = {ExportPixel, inst->destType == RegEZ ? kDepth : inst->destNumber, {}};
      Fill(target.others, kNothing);
      return target;
    default:
      a.cfg->compiler->Fail(sc::SCERR_UNSUPPORTED_INSTRUCTION, "the chip has no such output");
  }
}

// Exports needn't wait for those right before them.
int AppendExport(MachineAssembler& a, const Target& target, int32_t gpr, const int32_t (&selects)[4]) {
  const Encoder& encode = a.flow.encode;
  const int last = a.flow.size() - 1;
  const bool isBehindExport = last >= 0 && std::find(a.lastExports, std::end(a.lastExports), last) !=
                                               std::end(a.lastExports);
  CFWord word;
  encode.Set(word, CFEInst, a.cfg->ops().HwOpcode(IrExportFloat));
  encode.Set(word, ExportBarrier, !isBehindExport);
  encode.Set(word, EType, target.place);
  encode.Set(word, ExportArrayBase, target.number);
  encode.Set(word, ERwGpr, gpr);
  for (int c = 0; c < 4; ++c) encode.Set(word, ESelX + c, selects[c]);
  return a.lastExports[target.place] = a.flow.Append(word);
}

}  // namespace

void AssembleExport(MachineAssembler& a, const IRInst* inst) {
  const Target target = TargetOf(a, inst);
  const RegisterOperand source = RegisterOperandOf(a, inst, 1);
  int32_t selects[4];
  for (int c = 0; c < 4; ++c) selects[c] = inst->mask[c] == kWritten ? source.selects[c] : target.others[c];
  AppendExport(a, target, source.gpr, selects);
}

// The chip wants parameters of every vertex, and to know the last export of each kind.
void MachineAssembler::FinishExports() {
  const bool isVertex = cfg->shaderType == ShaderType::Vertex;
  if (isVertex && lastExports[ExportParameter] < 0) AppendExport(*this, {ExportParameter, 0, {}}, 0, kNothing);
  for (const int place : lastExports)
    if (place >= 0) flow.encode.Set(flow[place], CFEInst, flow.encode.codes.cfExportDone);
  if (!isVertex || !OptionIsOn(ASMFLAG_CLAUSE_BEHIND_EXPORTS)) return;
  AluWord nop;
  flow.encode.Set(nop, AluInst, flow.encode.codes.aluNop);
  AppendOperation(nop);
}

}  // namespace ilc
