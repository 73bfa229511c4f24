// The level is log2 of the distance, in texels, that the coordinates go from one pixel to the next.
#include "ilc/opt/memory/sample_levels.h"

#include <initializer_list>
#include <iterator>

namespace ilc {
namespace {

struct Sample {
  Op withGradients;
  Op withLevel;
  int gradients;  // their first input
};
constexpr Sample kSamples[] = {
    {IrSampleG, IrSampleL, 2}, {IrSampleCG, IrSampleCL, 2}, {IrSampleCG_PD, IrSampleCL_PD, 3}};

// Along which a texture has levels, by its type. 0: it has none.
constexpr int8_t kDimensions[] = {0, 1, 2, 3, 2, 0, 0, 0, 1, 2, 0, 0, 0, 2};

bool IsKnownForAll(const IRInst* inst) {
  switch (inst->op()) {
    case IrLoadConst:
    case IrMemInit:
    case IrDsx:
    case IrDsy:
      return true;
    case IrCbLoad:
      return inst->GetParm(2) && inst->GetParm(2)->IsLoadConst();
    default:
      return false;
  }
}

bool DiffersByPixel(const IRInst* inst) {
  return inst->op() == IrPhi || inst->Is(Attr::Fetch) || inst->Is(Attr::LoadInterp) || inst->Is(Attr::Load);
}

// Whether an input depends on such a value.
bool DependsOnPixel(IRInst* sample, int first, int last) {
  CFG* cfg = sample->cfg;
  const uint32_t seen = cfg->NewVisit();
  sc::Vector<IRInst*> work(&cfg->compiler->passArena, 16);
  for (int i = first; i <= last; ++i) work.push_back(sample->GetParm(i));
  while (!work.empty()) {
    IRInst* inst = work.pop_back();
    if (!inst || inst->visit == seen) continue;
    inst->visit = seen;
    if (IsKnownForAll(inst)) continue;
    if (DiffersByPixel(inst)) return true;
    for (int i = 1; i <= inst->NumInputs(); ++i) work.push_back(inst->GetParm(i));
  }
  return false;
}

// Writes instructions before the sample.
class LevelWriter {
 public:
  explicit LevelWriter(IRInst* sample) : sample_(sample) {}

  // What is read of a value: one of its channels, or each channel's own.
  struct Part {
    IRInst* value;
    int channel = -1;
  };
  IRInst* Compute(Op op, SwizzleOrMaskInfo mask, std::initializer_list<Part> parts) {
    IRInst* inst = New(op, mask);
    int i = 0;
    for (const Part& part : parts) {
      inst->SetParm(++i, part.value);
      inst->In(i).swizzle = part.channel < 0 ? DefaultSwizzleFromMask(mask) : ScalarSwizzle[part.channel];
    }
    return inst;
  }
  IRInst* New(Op op, SwizzleOrMaskInfo mask) {
    IRInst* inst = NewIRInst(op, sample_->cfg);
    inst->SetDest(RegR, inst->id);
    inst->mask = mask;
    inst->line = sample_->line;
    sample_->block->InsertBefore(sample_, inst);
    return inst;
  }

  // As floats. Some chips convert one channel at a time.
  IRInst* Sizes(int dimensions) {
    IRInst* sizes = New(IrGetResource, kWriteAll);
    SetConstArg(sizes, 1, 0);
    FetchPayload& how = sizes->Data<FetchPayload>();
    how.resource = sample_->Data<FetchPayload>().resource;
    how.textureType = sample_->Data<FetchPayload>().textureType;
    IRInst* floats = nullptr;
    for (int c = 0; c < dimensions; ++c) {
      IRInst* next = Compute(IrInt2F, ScalarMask[c], {{sizes, c}});
      if (floats) next->SetPWInput(floats);
      floats = next;
    }
    return floats;
  }

  // Of a gradient, in texels.
  IRInst* SquaredLength(int input, IRInst* sizes, int dimensions) {
    SwizzleOrMaskInfo mask = kWriteNone;
    for (int c = 0; c < dimensions; ++c) mask[c] = kWritten;
    IRInst* texels = Compute(IrMulIEEE, mask, {{nullptr}, {sizes}});
    texels->CopyOperand(1, sample_->In(input));
    IRInst* squares = Compute(IrMulIEEE, mask, {{texels}, {texels}});
    IRInst* sum = squares;
    for (int c = 1; c < dimensions; ++c) sum = Compute(IrAddFloat, ScalarMask[0], {{sum, 0}, {squares, c}});
    return sum;
  }

 private:
  IRInst* const sample_;
};

}  // namespace

void SampleByLevel(IRInst* sample) {
  const Sample* row = nullptr;
  for (const Sample& known : kSamples)
    if (known.withGradients == sample->op()) row = &known;
  const FetchPayload& how = sample->Data<FetchPayload>();
  const int32_t type = how.textureType;
  if (!row || type < 0 || type >= static_cast<int32_t>(std::size(kDimensions)) || kDimensions[type] == 0 ||
      !sample->cfg->ops().IsOpcodeSupported(row->withLevel))
    return;
  // Older chips have one place for what they compare with and for the third coordinate.
  const bool compares = row->withLevel == IrSampleCL;
  if (compares && (type == Texture3d || type >= Texture2dArray)) return;
  if (!DependsOnPixel(sample, row->gradients, row->gradients + 1)) return;

  LevelWriter write(sample);
  const int dimensions = kDimensions[type];
  IRInst* sizes = write.Sizes(dimensions);
  IRInst* x = write.SquaredLength(row->gradients, sizes, dimensions);
  IRInst* y = write.SquaredLength(row->gradients + 1, sizes, dimensions);
  IRInst* longest = write.Compute(IrMaxFloat, ScalarMask[0], {{x, 0}, {y, 0}});
  IRInst* logarithm = write.Compute(IrLogIEEE, ScalarMask[0], {{longest, 0}});
  IRInst* level = write.Compute(IrMulIEEE, ScalarMask[0], {{logarithm, 0}, {nullptr}});
  SetConstArg(level, 2, 0.5f);  // the root

  constexpr int kCompared = 2, kLevel = 3;
  if (row->withLevel == IrSampleCL_PD) {
    // The level stands before the value to compare with.
    sample->CopyOperand(3, sample->In(2));
    sample->SetParm(2, level);
    sample->In(2).swizzle = ScalarSwizzle[0];
    sample->In(2).negate = sample->In(2).absolute = false;
  } else {
    IRInst* place = write.New(IrMovFloat, kWriteAll);
    place->CopyOperand(1, sample->In(1));
    if (compares) place->In(1).swizzle[kCompared] = place->In(1).swizzle[kLevel];
    place->In(1).swizzle[kLevel] = kAny;
    place->mask[kLevel] = kMasked;
    IRInst* whole = write.Compute(IrMovFloat, ScalarMask[kLevel], {{level, 0}});
    whole->SetPWInput(place);
    sample->SetParm(1, whole);
    sample->In(1).swizzle = kXYZW;
    sample->In(1).negate = sample->In(1).absolute = false;
  }
  sample->SetOpCode(row->withLevel);
}

}  // namespace ilc
