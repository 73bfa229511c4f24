#include "ilc/asm/pixel_inputs.h"

#include <algorithm>

#include "ilc/asm/stages.h"

namespace ilc {

PixelInput KindOf(const InterfacePayload& input) {
  if (input.type == RegCoverage_Mask) return PixelInput::Coverage;
  if (input.type == RegLINE_STIPPLE) return PixelInput::LineStipple;
  if (input.type == RegBARY_COORD) return input.noPerspective ? PixelInput::AnyLinearPlace : PixelInput::AnyPlace;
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

// Of the two colours, front and back, for the record's purposes: 0 to 3.
int32_t ColourIndex(const InterfacePayload& what) {
  if (what.type != RegINC0 && what.type != RegINC1) return what.number;
  const bool isSecond = what.type == RegINC1;
  return what.number < 2 ? 2 * what.number + isSecond : what.number;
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
    if (isAssigned && !interpolates) isTaken[static_cast<size_t>(inst->destNumber)] = true;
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

std::vector<InputMeaning> MeaningsOf(const IRInst* input) {
  const InterfacePayload& what = input->Data<InterfacePayload>();
  std::vector<InputMeaning> meanings;
  for (int c = 0; c < 4; ++c) {
    const ComponentSemantic& semantic = what.channel[c];
    if (input->mask[c] == kMasked) continue;
    const bool isColour = semantic.usage == UsagePrimaryColour || semantic.usage == UsageSecondaryColour;
    const int32_t index = isColour ? ColourIndex(what) : semantic.usageIndex;
    auto known = std::find_if(meanings.begin(), meanings.end(), [&](const InputMeaning& meaning) {
      return meaning.usage == semantic.usage && meaning.usageIndex == index;
    });
    if (known == meanings.end()) known = meanings.insert(known, {semantic.usage, index, 0});
    known->channels |= 1 << c;
  }
  return meanings;
}

}  // namespace ilc
