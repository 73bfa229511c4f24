#include <gtest/gtest.h>

#include "sc/brig/hsail.h"
#include "sc/emit/shader_info.h"
#include "sc/ir/cfg.h"
#include "wave.h"
#include "wave_state.h"

namespace {

// A kernel that was translated and stands in its code buffer: only its description is missing.
struct DescribedKernel {
  explicit DescribedKernel(const std::string& text, SCTargetChip chip = SCCHIP_SABREL,
                           uint32_t stageFlags = 0)
      : program(text, chip), compiler(program.compiler()) {
    client = *compiler.clientState;
    client.stageFlags = stageFlags;
    compiler.clientState = &client;
    shader.common.head.instructionSet = E_SC_INSTRUCTION_SET_VESSA + (chip - SCCHIP_VESSA);
    compiler.output = &shader.common.head;
    SCCreateShaderInfo(compiler, state);

    constexpr uint32_t kEndPgm = 0xbf810000;
    code.assign(sizeof(kiv_kernel_code_t), 0xa5);
    code.resize(code.size() + 4);
    kcl::storeAs(&code[sizeof(kiv_kernel_code_t)], kEndPgm);
    info().objectHeader = code.data();
    info().codeLength = static_cast<uint32_t>(code.size());
    info().RaiseVgprCount(3);
  }

  SCShaderInfo& info() { return *compiler.shaderInfo; }
  kiv_kernel_code_t Describe() {
    SCOutputShader(compiler, state);
    EXPECT_TRUE(state.written);
    return kcl::loadAs<kiv_kernel_code_t>(code.data());
  }

  HsailProgram program;
  CompilerBase& compiler;
  SCClientCompileState client;
  HSAIL_ASM::BrigContainer empty;
  SCPassState state{empty, 0};
  _SC_PD_HWSHADER_CS shader = {};
  std::vector<uint8_t> code;
};

// Whoever starts the kernel knows its registers from the header, and the code from the translation.
void ExpectFilledRegisters(const char* text, SCTargetChip chip) {
  SCOPED_TRACE(text);
  DescribedKernel kernel(text, chip);
  const uint32_t privateBytes = kernel.Describe().workitem_private_segment_byte_size;
  const KernelInfo& info = *kernel.compiler.kernel;

  uint32_t group = 0;
  wave::Machine machine;
  machine.onStart = [&](wave::Wave& wave) {
    const auto expect = [&](KernelInput input, uint32_t value, size_t word = 0) {
      if (!info.Uses(input)) return;
      EXPECT_EQ(wave.scalar[static_cast<size_t>(info.FirstRegister(input)) + word], value)
          << "of input " << static_cast<int>(input);
    };
    expect(KernelInput::FlatScratchInit, privateBytes, 1);
    expect(KernelInput::DispatchId, 1);
    expect(KernelInput::WorkgroupIdX, group & 1);
    expect(KernelInput::WorkgroupIdY, group >> 1 & 1);
    expect(KernelInput::WorkgroupIdZ, group >> 2);
    if (privateBytes != 0) expect(KernelInput::PrivateSegmentWaveOffset, 0);
    EXPECT_EQ(wave.vector[info.workitemIds][7], info.workitemIds == 0 ? 3u : 1u);
    ++group;
  };
  const auto device = static_cast<wave::Chip>(chip - SCCHIP_VESSA);
  machine.run(wave::readKernel(device, kernel.code.data(), kernel.code.size()), {{8, 4, 2}, {4, 2, 1}},
              std::vector<uint8_t>(8));
  EXPECT_EQ(group, 8u);
}

TEST(KernelCodeHeader, FillsTheRegistersThatTheCodeReads) {
  const char* kernels[] = {
      "kernel &k() {};",
      R"(kernel &k(kernarg_u64 %to) {
        ld_kernarg_u64 $d0, [%to];
        workgroupid_u32 $s0, 2;
        st_global_u32 $s0, [$d0];
      };)",
      R"(kernel &k(kernarg_u64 %to) {
        private_u32 %p[5];
        ld_kernarg_u64 $d0, [%to];
        dispatchid_u64 $d1;
        st_global_u64 $d1, [$d0];
        workgroupid_u32 $s0, 0;
        workgroupid_u32 $s1, 1;
        workitemid_u32 $s2, 1;
        st_private_u32 $s0, [%p];
        st_global_u32 $s1, [$d0];
        st_global_u32 $s2, [$d0];
      };)",
  };
  for (SCTargetChip chip : {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL})
    for (const char* text : kernels) ExpectFilledRegisters(text, chip);
  // Vessa has no flat addresses.
  ExpectFilledRegisters(R"(kernel &k(kernarg_u64 %to) {
        private_u32 %p[5];
        ld_kernarg_u64 $d0, [%to];
        ld_u32 $s0, [$d0];
        dispatchid_u64 $d1;
        st_u64 $d1, [$d0];
        st_private_u32 $s0, [%p];
      };)",
                        SCCHIP_SABREL);
}

}  // namespace
