#include "ilc/asm/pixel_inputs.h"

#include <algorithm>

#include "ilc/asm/stages.h"

namespace ilc {

PixelInput KindOf(const InterfacePayload& input) {
  if (input.type == RegCoverage_Mask) return PixelInput::Coverage;
  if (input.type == RegLINE_STIPPLE) return PixelInput::LineStipple;
  if (input.type == RegBARY_COORD)
    return input.noPerspective ? PixelInput::AnyLinearPlace : PixelInput::AnyPlace;
  for (const ComponentSemantic& channel : input.channel) switch (channel.usage) {
      case UsagePosition:
      case UsageWinCoord:
        return PixelInput::Position;
      case UsageFace:
      case UsageIsFrontFace:
        return PixelInput::Face;
      case UsageCoverage:
        return PixelInput::Coverage;
      case UsageSampleIndex:
        return PixelInput::SampleIndex;
      case UsagePrimitiveCoord:
        return PixelInput::PointCoord;
      case UsagePrimitiveType:
        return PixelInput::PrimitiveType;
      case UsageObjectIndex:
        return PixelInput::ObjectIndex;
      default:
        break;
    }
  return PixelInput::Parameter;
}

bool HasFog(const InterfacePayload& input) {
  bool hasFog = input.type == RegINFOG;
  for (const ComponentSemantic& channel : input.channel) hasFog |= channel.usage == UsageFog;
  return hasFog;
}

TriangleWay WayOf(const InterfacePayload& input) {
  const int place = input.atSample ? 0 : input.centroid ? 2 : 1;
  return static_cast<TriangleWay>((input.noPerspective ? LinearSample : PerspectiveSample) + place);
}

namespace {

// What the hardware computes for a pixel comes behind what the program before handed on.
int RankOf(const IRInst* input) {
  switch (input->Data<InterfacePayload>().type) {
    case RegINFOG:
      return 1;
    case RegPRIMC:
    case RegPRIMT:
      return 2;
    case RegAP:
      return 3;
    case RegLINE_STIPPLE:
      return 4;
    default:
      return 0;
  }
}

}  // namespace

void PlacePixelInputs(CFG* cfg) {
  constexpr int32_t kMostSlots = 33;
  const bool interpolates = cfg->chip->facts.generation >= Generation::Marb;
  const int32_t places = interpolates ? kMostSlots : cfg->chip->Registers(cfg).temps;
  std::vector<IRInst*> inputs;
  std::vector<bool> isTaken(static_cast<size_t>(std::max(places, 0)));
  for (IRInst* inst : cfg->entry->insts) {
    if (inst->op() == IrLoadInterp) inputs.push_back(inst);
    const bool isAssigned = inst->Is(InstPreNamed) && RegTypeIsGpr(inst->destType);
    if (isAssigned && !interpolates) isTaken[inst->destNumber] = true;
  }
  std::stable_sort(inputs.begin(), inputs.end(),
                   [](const IRInst* a, const IRInst* b) { return RankOf(a) < RankOf(b); });
  for (IRInst* input : inputs) {
    if (input->Is(InstPreNamed)) continue;
    const auto free = std::find(isTaken.begin(), isTaken.end(), false);
    if (free == isTaken.end())
      cfg->compiler->Fail(interpolates ? sc::SCERR_UNKNOWN : sc::SCERR_INPUT_REGISTERS,
                          "a pixel has too many inputs");
    *free = true;
    input->SetDest(interpolates ? RegLDS_PARAM : RegR, static_cast<int32_t>(free - isTaken.begin()));
    input->Mark(InstPreNamed);
  }
}

}  // namespace ilc
