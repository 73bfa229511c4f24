// What is asked of the single shader stages.
#include "sc/emit/stage_info.h"

#include <algorithm>

#include "sc/brig/kernel_info.h"

namespace sc {

// ---- vertices ----

bool SCShaderInfoVS::NextStreamWrite(uint32_t semanticIndex, uint32_t stream, uint32_t& i,
                                     StreamWrite* write) const {
  // The bounds test comes first, so a number past the last declaration gives false and ends the
  // merging loop.
  const auto belongs = [&](uint32_t n) {
    return n < GetNumStreamDcls() && GetStreamSemanticIndex(n) == semanticIndex && GetStreamId(n) == stream;
  };
  // Shifts the trailing zeros out and tests whether only ones are left: 0b0110 gives 3, and 3 & 4
  // is 0; 0b1010 gives 5, and 5 & 6 is 4. The mask must not be 0, for which __builtin_ctz is
  // undefined.
  const auto isContiguous = [](uint32_t mask) {
    const uint32_t run = mask >> __builtin_ctz(mask);
    return (run & (run + 1)) == 0;
  };
  // The caller keeps i between calls. Every declaration is first copied to *write, so its content
  // means something only when the result is true.
  while (i < GetNumStreamDcls()) {
    *write = {GetStreamSlot(i) & 3, GetStreamOffset(i), GetStreamWriteMask(i) & 15};
    uint32_t& mask = write->mask;
    if (!belongs(i++) || mask == 0) continue;
    for (; belongs(i) && (GetStreamSlot(i) & 3) == write->buffer; ++i) {
      // Mask 0b0011 at offset 4 can be joined by 0b0100 at offset 6: two components are two
      // dwords, and the union 0b0111 has no gap.
      const uint32_t more = GetStreamWriteMask(i) & 15;
      const bool follows =
          GetStreamOffset(i) == write->offset + static_cast<uint32_t>(__builtin_popcount(mask)) &&
          !(more & mask) && more > mask && isContiguous(mask | more);
      // Leaves i at this declaration, with which the next call begins.
      if (!follows) break;
      mask |= more;
    }
    return true;
  }
  return false;
}

uint32_t SCShaderInfoVS::GetRasterizedStream() const {
  // One past the last of the four streams.
  constexpr uint32_t kNone = 4;
  return rasterizerStream < 0 ? kNone : static_cast<uint32_t>(rasterizerStream) & 7;
}

// Where the vertices lie in the ring, and behind these the number of the instance.
uint32_t SCShaderInfoGS::GetInputRegisterCount() const {
  // The instance number is in the last register, so its use makes all eight count, whatever the
  // primitive is.
  if (instanceCount != 0) return 8;
  return inputPrimitive == TriangleWithNeighbours ? 7 : inputPrimitive == LineWithNeighbours ? 5 : 0;
}

uint32_t SCShaderInfoGS::GetStreamOutBuffers() const {
  return streamOutBuffers[0] | streamOutBuffers[1] | streamOutBuffers[2] | streamOutBuffers[3];
}

void SCShaderInfoGS::SetOutputSlotForStream(uint32_t stream, uint32_t slot) {
  if (stream >= 4 || slot >= 32) compiler->Error(SCERR_INTERNAL);
  // Keeps the maximum, so the order of the calls doesn't matter.
  streams[stream].highestOutputSlot = std::max(streams[stream].highestOutputSlot, static_cast<int32_t>(slot));
}

uint32_t SCShaderInfoGS::GetNumOutputStreamVertexElements(uint32_t stream) const {
  // A stream without outputs still has -1 and gives 0. With a single stream the argument plays no
  // part.
  return severalStreams ? static_cast<uint32_t>(streams[stream].highestOutputSlot + 1)
                        : GetNumOutputVertexElements();
}

// ---- compute ----

// Sizes that are open in y and z count as 1.
uint32_t SCShaderInfoCS::GetMaxThreadGroupSize() const {
  // An open size in x is not raised: {64, 0, 0} gives 64, but {0, 0, 0} gives 0.
  return workgroupSize[0] * std::max(workgroupSize[1], 1u) * std::max(workgroupSize[2], 1u);
}

// Keeps a reference to the kernel info, which therefore has to outlive this object.
SCShaderInfoHsaCS::SCShaderInfoHsaCS(CompilerBase* compiler, const KernelInfo& kernel)
    : SCShaderInfoCS(compiler), kernel(kernel) {
  std::copy_n(kernel.requiredWorkgroupSize, 3, workgroupSize);
  workgroupIdEnable[0] = kernel.Uses(KernelInput::WorkgroupIdX);
  workgroupIdEnable[1] = kernel.Uses(KernelInput::WorkgroupIdY);
  workgroupIdEnable[2] = kernel.Uses(KernelInput::WorkgroupIdZ);
  workitemIdComponents = kernel.workitemIds;
  requests.privateSegmentBuffer = kernel.Uses(KernelInput::PrivateSegmentBuffer);
  requests.dispatchPtr = kernel.Uses(KernelInput::DispatchPtr);
  requests.queuePtr = kernel.Uses(KernelInput::QueuePtr);
  requests.kernargSegmentPtr = kernel.Uses(KernelInput::KernargSegmentPtr);
  requests.dispatchId = kernel.Uses(KernelInput::DispatchId);
  requests.flatScratchInit = kernel.Uses(KernelInput::FlatScratchInit);
  // User registers are filled even when the code doesn't read them in the end.
  userSgprCount = kernel.userRegisters;
  RaiseSgprCount(userSgprCount);

  flatPtr32 = !kernel.largeModel;
  ldsByteSize = kernel.groupSize;
  // Rounds up to whole dwords, so 5 bytes take 2. The sum is made in 64 bits, because 0xffffffff +
  // 3 would wrap in 32 and leave no buffer.
  const auto privateWords = static_cast<uint32_t>((uint64_t{kernel.privateSize} + 3) / 4);
  if (privateWords) AddScratchBuffer(1, privateWords);
}

uint32_t SCShaderInfoHsaCS::Requests::RegisterCount() const {
  // The buffer descriptor takes four registers, each pointer or id two, each count one. A segment
  // buffer and a kernarg pointer make 6.
  return 4u * privateSegmentBuffer +
         2u * (dispatchPtr + queuePtr + kernargSegmentPtr + dispatchId + flatScratchInit) +
         gridWorkgroupCount[0] + gridWorkgroupCount[1] + gridWorkgroupCount[2];
}

void CreateShaderInfo(CompilerBase& compiler, PassState&) {
  // Needs compiler.kernel to be set. The info lies in the IR arena.
  compiler.shaderInfo = compiler.irArena.New<SCShaderInfoHsaCS>(&compiler, *compiler.kernel);
}

// ---- pixels ----

SCShaderInfoPS::SCShaderInfoPS(CompilerBase* compiler) : StageInfo(compiler, SC_STAGE_PIXEL) {
  // Variants start out full of these, so words that no export replaces do nothing.
  constexpr uint32_t kVectorNop = 0x7e000000;
  for (SCExportPatchTable& table : exports) {
    table.position = -1;
    for (auto& variant : table.variants) std::fill(std::begin(variant), std::end(variant), kVectorNop);
  }
}

uint32_t SCShaderInfoPS::ZExportFormat(bool depth, bool stencil, bool mask, bool alpha) {
  // Stencil goes to G, the mask to B and alpha to A. AR has no room for stencil, so stencil with
  // alpha needs all four channels, whereas depth with alpha fits AR.
  if (mask || (stencil && alpha)) return SPI_SHADER_32_ABGR;
  if (alpha) return SPI_SHADER_32_AR;
  if (stencil) return SPI_SHADER_32_GR;
  return depth ? SPI_SHADER_32_R : SPI_SHADER_ZERO;
}

}  // namespace sc
