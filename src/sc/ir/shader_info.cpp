// What the passes tell about a shader, and the answers that follow from it.

#include "sc/ir/shader_info.h"

#include <algorithm>

#include "sc/ir/inst_classes.h"

namespace sc {

// Collects what passes learn about one shader and turns it into answers and totals for the client.
// Construction clears the client's statistics record, so it has to come before the first register
// count is raised; from then on each raise writes its new maximum through to that record.
// Declarations of inputs and outputs end in one bounded append, whether they come as a fetched
// vertex slot, a plain declaration or an interpolated value that is routed by stage. Scratch
// buffers and user data elements are kept in the order of their arrival, until the elements are
// sorted.
SCShaderInfo::SCShaderInfo(CompilerBase* compiler, SCShaderStage stage)
    : compiler(compiler),
      statistics(&compiler->output->statistics),
      scratchBuffers(&compiler->irArena, 2),
      userElements(&compiler->irArena, 2),
      floatMode(),
      inputDcls(&compiler->irArena),
      outputDcls(&compiler->irArena),
      inputUsage(&compiler->irArena),
      stage_(stage) {
  *statistics = {};
  if (compiler->OptFlagIsOn(SCFLAG_KEEP_DENORMALS_F32)) floatMode.denorm32 = SCMODE_FLUSH_NONE;
  if (compiler->OptFlagIsOn(SCFLAG_KEEP_DENORMALS_F64)) floatMode.denorm16_64 = SCMODE_FLUSH_NONE;
}

bool SCShaderInfo::RequireIEEECompliance() const { return !compiler->OptFlagIsOn(SCFLAG_NO_IEEE); }

// The client's count is cut to the length of its array, so that GetStreamDcl() can't index past
// the end; what lies beyond reads as an all-zero declaration.
uint32_t SCShaderInfo::GetNumStreamDcls() const {
  return static_cast<uint32_t>(std::min<size_t>(client().streamDclCount, std::size(client().streamDcls)));
}

// ---- registers and memory ----

void SCShaderInfo::RaiseVgprCount(uint32_t count) {
  vgprCount = std::max(vgprCount, count);
  statistics->vectorRegisters = vgprCount;
}

void SCShaderInfo::RaiseSgprCount(uint32_t count) {
  sgprCount = std::max(sgprCount, count);
  statistics->scalarRegisters = sgprCount;
}

// The offset is computed before the element is appended, so buffers lie one behind the other: 4
// elements of 2 words start at 0, and the next buffer starts at 8.
void SCShaderInfo::AddScratchBuffer(uint32_t count, uint32_t elementSize) {
  scratchBuffers.push_back({count, elementSize, GetTotalScratchSize()});
}

// Only the last buffer is looked at, because its offset already contains all sizes before it. The
// list must therefore stay in the order in which it was filled.
uint32_t SCShaderInfo::GetTotalScratchSize() const {
  if (scratchBuffers.empty()) return 0;
  const SCScratchBuffer& last = scratchBuffers.end()[-1];
  return last.count * last.elementSize + last.offset;
}

void SCShaderInfo::AddUserDataElement(const _SC_PD_USER_DATA_ELEMENT& element, bool used) {
  userElements.push_back({element, used});
}

void SCShaderInfo::SortUserElements() {
  std::stable_sort(userElements.begin(), userElements.end(), [](const auto& a, const auto& b) {
    const auto key = [](const SCUserElement& e) {
      return std::make_pair(e.element.firstRegister, e.element.registerCount);
    };
    return key(a) < key(b);
  });
}

void SCShaderInfo::SetUavResourceUsage(uint32_t slot, bool written) {
  // The array has 128 bytes and so 1024 bits: slot 1023 is the last that fits. Slot 37 becomes bit
  // 5 of word 1.
  if (slot >= 8 * sizeof(uavUsed)) compiler->Error(SCERR_INTERNAL);
  const uint32_t bit = 1u << slot % 32;
  uavUsed[slot / 32] |= bit;
  if (written) uavWritten[slot / 32] |= bit;
}

// ---- inputs and outputs ----

namespace {

void Append(CompilerBase* compiler, Vector<_SC_PD_SHADERDCL>& dcls, uint32_t most, _SC_PD_SHADERDCL dcl) {
  if (dcls.size() >= most) compiler->Error(SCERR_INTERNAL);
  dcl.valid = true;
  dcls.push_back(dcl);
}

// Counts the components instead of finding the topmost bit: a mask of 1011 has three and gives 2,
// not 3. An empty mask wraps around to the largest uint32_t.
uint32_t HighestOfCount(uint32_t mask) { return static_cast<uint32_t>(__builtin_popcount(mask & 15)) - 1; }

constexpr uint32_t kMostInputs = 32;
constexpr uint32_t kMostOutputs = 33;

}  // namespace

// The swizzle has a byte for each component.
void SCShaderInfo::SetVertexInputSlot(uint32_t slot, uint32_t reg, uint32_t swizzle) {
  constexpr uint32_t kUnused = 1;
  _SC_PD_SHADERDCL dcl = {};
  dcl.usage = SCUSAGE_GENERIC;
  dcl.usageIndex = slot;
  dcl.reg = reg;
  for (uint32_t i = 0; i < 4; ++i) {
    // Here the position counts, not the number. A swizzle of 0x01010504 has bytes 4, 5, 1 and 1
    // from the lowest up, so the mask becomes 3 and the highest component 1.
    if ((swizzle >> 8 * i & 0xff) == kUnused) continue;
    dcl.mask |= 1u << i;
    dcl.highestComponent = i;
  }
  Append(compiler, inputDcls, kMostInputs, dcl);
}

void SCShaderInfo::SetInputDcl(const _SC_PD_SHADERDCL& dcl) {
  Append(compiler, inputDcls, kMostInputs, dcl);
  // Append() took a copy, so the value is set in the list's new last element; what the caller
  // filled in for it is replaced.
  inputDcls.back().highestComponent = HighestOfCount(dcl.mask);
}

void SCShaderInfo::SetOutputDcl(const _SC_PD_SHADERDCL& dcl) {
  Append(compiler, outputDcls, kMostOutputs, dcl);
  outputDcls.back().highestComponent = HighestOfCount(dcl.mask);
}

// The same number is an input register for a pixel shader and an output parameter for the stages
// before it. Compute shaders have neither, and the call does nothing for them.
void SCShaderInfo::SetInterpUsage(uint32_t reg, const _SC_PD_SHADERDCL& dcl) {
  _SC_PD_SHADERDCL placed = dcl;
  if (IsPixelShader()) {
    placed.reg = reg;
    SetInputDcl(placed);
  } else if (!IsComputeShader()) {
    placed.parameter = reg;
    SetOutputDcl(placed);
    highestOutputSlot = std::max(highestOutputSlot, static_cast<int32_t>(reg));
  }
}

void SCShaderInfo::SetInputUsageValidFlag(int32_t instId, bool valid) {
  if (SCInputUsage* usage = GetInputUsage(instId)) usage->valid = valid;
}

}  // namespace sc
