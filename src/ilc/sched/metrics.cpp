#include "ilc/sched/metrics.h"

#include <algorithm>

namespace ilc {

void SlotUse::Add(const IRInst* inst) {
  const SlotNeed need = SlotNeedOf(inst);
  int written = 0;
  for (int c = 0; c < 4; ++c) written += inst->mask[c] != kMasked;
  if (need == SlotNeed::None) return;
  if (need == SlotNeed::Alone) {
    ++vectors;
    scalars += hasTrans;
  } else if (need == SlotNeed::Trans && hasTrans) {
    ++scalars;
  } else if ((need == SlotNeed::Channels && written < 4) || need == SlotNeed::Pairs) {
    flexible += written;
  } else {
    ++vectors;
  }
}

int SlotUse::ComputeResourceHeight() const {
  if (!hasTrans) return vectors > flexible ? vectors : (4 * vectors + flexible) / 4;
  if (vectors > scalars && vectors - scalars > flexible) return vectors;
  if (vectors <= scalars && 4 * (scalars - vectors) > flexible) return scalars;
  return (4 * vectors + scalars + flexible) / 5;
}

bool LikelyHighRegisterPressure(const BlockFigures& block, ShaderType type, int registers) {
  constexpr int kFewRegisters = 90, kMostValues = 17;
  const int longBlock = block.hasTrans ? 91 : 100;
  if (type != ShaderType::Pixel && type != ShaderType::Geometry)
    return block.resourceHeight >= longBlock || block.widest + block.inputs > kMostValues;
  if (type == ShaderType::Pixel) {
    if (block.resourceHeight > 32 && block.longestPath < 5 * block.fetches &&
        block.resourceHeight < 4 * block.fetches)
      return true;
    if (registers < kFewRegisters) return ClassifyPS(block);
  }
  if (7 * block.widest >= registers) return true;
  return block.longestPath >= 16 && 6 * block.longestPath < block.resourceHeight;
}

bool LikelyExportBound(int height, int fetches, int exports) {
  constexpr int kMostWork[] = {10, 21, 37, 52, 72, 94, 119, 142},
                kMostFetches[] = {3, 7, 11, 16, 22, 29, 37, 44};
  if (exports == 0) return false;
  const int i = std::min(exports, 8) - 1;
  return height - fetches - exports <= kMostWork[i] && fetches <= kMostFetches[i];
}

namespace {

// Log-likelihoods by the bucket of a figure.
constexpr float kPrior = -2.2422519f;
constexpr float kByRatio[] = {-2.3566523f, -1.7751616f, -0.9836032f, 0.13298419f, 2.1972246f,
                              2.8390784f,  2.8033605f,  3.701302f,   3.8066626f,  3.988984f};
constexpr float kByHeight[] = {-4.1629972f, -3.277534f, -3.3992774f, -1.873221f,  -0.9569303f,
                               0.85009664f, 0.6106167f, 0.8013065f,  0.47868913f, 0.85781866f,
                               0.9076665f,  1.0926583f, 2.7627208f,  3.74355f,    3.5204065f,
                               3.74355f,    2.8272593f, 2.1341121f,  2.8272593f,  3.2327244f,
                               2.1341121f,  2.1341121f, 1.4409649f,  1.4409649f,  2.8272593f};
constexpr float kByFetches[] = {-3.3028586f, -3.370856f,  -2.2997503f,  -1.2011381f, -0.06843554f,
                                0.41413075f, 0.03433338f, 0.010935785f, 0.396739f,   0.30877024f,
                                0.20868677f, 2.2599576f,  1.723814f,    4.2340384f,  1.7491318f,
                                2.606582f,   3.9463563f,  3.4073598f,   4.1005073f,  4.9271855f};
constexpr float kByInputs[] = {-0.9607005f,  -0.83532166f, -0.33897537f, -0.3227734f, 0.11778303f,
                               -0.16251893f, 0.51669073f,  1.1611327f,   2.698f,      3.9019728f};

template <int N>
float Odds(const float (&table)[N], int figure) {
  return table[std::clamp(figure - 1, 0, N - 1)];
}

}  // namespace

bool ClassifyPS(const BlockFigures& block) {
  const int path = std::max(block.longestPath, 1);
  float score = Odds(kByHeight, (block.resourceHeight + 5) / 10);
  score += kPrior;
  score += Odds(kByRatio, (path + 4 * block.resourceHeight) / (2 * path));
  score += Odds(kByFetches, block.widest);
  score += Odds(kByInputs, block.inputs);
  return score > 0;
}

}  // namespace ilc
