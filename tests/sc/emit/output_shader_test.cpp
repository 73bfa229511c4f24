/*
 * Checks the header that OutputShader writes in front of a kernel's code, together with the
 * compute record for the client. DescribedKernel translates an HSAIL text, creates its shader info
 * and supplies a small code buffer with room for the header; a test may then change the info
 * before Describe writes and returns the header. One group of tests starts the result on the
 * simulated wave machine and compares the registers with what the translation expects. Others
 * check sizes, exact bytes, debugger fields and the errors for sizes that are too large.
 */
#include <gtest/gtest.h>

#include "sc/brig/hsail.h"
#include "sc/emit/stage_info.h"
#include "sc/ir/cfg.h"
#include "wave.h"
#include "wave_state.h"

using namespace sc;

namespace {

// A kernel that was translated and stands in its code buffer: only its description is missing.
struct DescribedKernel {
  explicit DescribedKernel(const std::string& text, TargetChip chip = SCCHIP_SABREL, uint32_t stageFlags = 0)
      : program(text, chip), compiler(program.compiler()) {
    // The client state is a copy, so the flags can be changed here without touching the program's
    // own. The compiler then points at members of this object, which therefore must not be moved
    // or copied.
    client = *compiler.clientState;
    client.stageFlags = stageFlags;
    compiler.clientState = &client;
    shader.common.head.instructionSet = E_SC_INSTRUCTION_SET_VESSA + (chip - SCCHIP_VESSA);
    compiler.output = &shader.common.head;
    CreateShaderInfo(compiler, state);

    constexpr uint32_t kEndPgm = 0xbf810000;
    // The filler makes header fields that OutputShader leaves alone stand out: a zero found there
    // later must have been written.
    code.assign(sizeof(kiv_kernel_code_t), 0xa5);
    code.resize(code.size() + 4);
    kcl::storeAs(&code[sizeof(kiv_kernel_code_t)], kEndPgm);
    info().objectHeader = code.data();
    info().codeLength = static_cast<uint32_t>(code.size());
    info().RaiseVgprCount(3);
  }

  SCShaderInfo& info() { return *compiler.shaderInfo; }
  // Can be called again after the info was changed, since the header is written anew into the same
  // buffer; the returned copy doesn't change with it.
  kiv_kernel_code_t Describe() {
    OutputShader(compiler, state);
    EXPECT_TRUE(state.written);
    return kcl::loadAs<kiv_kernel_code_t>(code.data());
  }

  HsailProgram program;
  CompilerBase& compiler;
  SCClientCompileState client;
  HSAIL_ASM::BrigContainer empty;
  PassState state{&empty, 0};
  _SC_PD_HWSHADER_CS shader = {};
  std::vector<uint8_t> code;
};

// Whoever starts the kernel knows its registers from the header, and the code from the translation.
void ExpectFilledRegisters(const char* text, TargetChip chip) {
  SCOPED_TRACE(text);
  DescribedKernel kernel(text, chip);
  // Describe has to come before the machine runs, because it puts the header into the code buffer
  // that readKernel gets.
  const uint32_t privateBytes = kernel.Describe().workitem_private_segment_byte_size;
  const KernelInfo& info = *kernel.compiler.kernel;

  uint32_t group = 0;
  wave::Machine machine;
  machine.onStart = [&](wave::Wave& wave) {
    const auto expect = [&](KernelInput input, uint32_t value, size_t word = 0) {
      // An input that the kernel doesn't ask for has no register to look at.
      if (!info.Uses(input)) return;
      EXPECT_EQ(wave.scalar[static_cast<size_t>(info.FirstRegister(input)) + word], value)
          << "of input " << static_cast<int>(input);
    };
    // The size is in the second word of this input, hence the 1.
    expect(KernelInput::FlatScratchInit, privateBytes, 1);
    expect(KernelInput::DispatchId, 1);
    // A grid of 8 by 4 by 2 in groups of 4 by 2 by 1 makes two groups each way, numbered with x
    // fastest: group 5 is x 1, y 0, z 1.
    expect(KernelInput::WorkgroupIdX, group & 1);
    expect(KernelInput::WorkgroupIdY, group >> 1 & 1);
    expect(KernelInput::WorkgroupIdZ, group >> 2);
    if (privateBytes != 0) expect(KernelInput::PrivateSegmentWaveOffset, 0);
    // Lane 7 of a group that is 4 wide sits at x 3 and y 1. Register 0 holds x, and the kernel
    // that reads another id asks for y.
    EXPECT_EQ(wave.vector[info.workitemIds][7], info.workitemIds == 0 ? 3u : 1u);
    ++group;
  };
  const auto device = static_cast<wave::Chip>(chip - SCCHIP_VESSA);
  machine.run(wave::readKernel(device, kernel.code.data(), kernel.code.size()), {{8, 4, 2}, {4, 2, 1}},
              std::vector<uint8_t>(8));
  // Without this count a machine that never starts a wave would pass.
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
  for (TargetChip chip : {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL})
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

// Scratch memory comes in groups of four words, group memory in units that depend on the chip.
TEST(KernelCodeHeader, TellsWhatTheKernelNeeds) {
  DescribedKernel kernel(R"(kernel &k(kernarg_u64 %to, kernarg_u32 %n) {
    requiredworkgroupsize 64, 2, 1;
    private_u32 %p[5];
    group_u8 %g[513];
    ld_kernarg_u64 $d0, [%to];
    ld_private_u32 $s0, [%p];
    st_group_u8 $s0, [%g];
    ld_group_u8 $s0, [%g];
    st_global_u32 $s0, [$d0];
  };)",
                         SCCHIP_BRIMMEL);
  const kiv_kernel_code_t header = kernel.Describe();
  EXPECT_STREQ(header.device_vendor, "KIV");
  EXPECT_STREQ(header.device_name, "Brimmel");
  EXPECT_EQ(header.target_chip, static_cast<int32_t>(E_SC_INSTRUCTION_SET_BRIMMEL));
  // The 256 bytes of the header and one instruction of four bytes.
  EXPECT_EQ(header.size_bytes, 260u);
  EXPECT_EQ(header.kernel_code_entry_byte_offset, 256u);
  EXPECT_EQ(header.hsail_version_minor, 95u);
  EXPECT_EQ(header.hsail_profile, 1);
  EXPECT_EQ(header.hsail_machine_model, 1);
  // Eight bytes for the address and four for %n.
  EXPECT_EQ(header.kernarg_segment_byte_size, 12u);
  // Five words are 20 bytes and round up to two groups of four words, so 32 bytes here and 8 words
  // in the record's ScratchSize.
  EXPECT_EQ(header.workitem_private_segment_byte_size, 32u);
  EXPECT_EQ(header.workgroup_group_segment_byte_size, 513u);
  EXPECT_EQ(header.control_directives.required_workgroup_size[1], 2u);
  EXPECT_EQ(header.workitem_vgpr_count, 3);
  EXPECT_EQ(header.debug_private_segment_buffer_sgpr, 0);

  const _SC_PD_HWSHADER_CS& shader = kernel.shader;
  EXPECT_EQ(shader.common.head.recordSize, 2632u);
  EXPECT_EQ(shader.common.ScratchSize, 8u);
  // 513 bytes are one more than a unit of 512 holds, so two units are needed, while the header
  // keeps the exact 513.
  EXPECT_EQ(shader.COMPUTE_PGM_RSRC2.LDS_SIZE, 2u);
  EXPECT_EQ(shader.COMPUTE_PGM_RSRC2.SCRATCH_EN, 1u);
  EXPECT_EQ(shader.NumThreadX, 64u);
  EXPECT_EQ(shader.NumThreadY, 2u);
  EXPECT_EQ(kernel.info().GetMaxThreadGroupSize(), 128u);
}

TEST(KernelCodeHeader, HasItsBitsWhereRuntimesLook) {
  // Cuts out bytes 236 to 247 of the header, so that the comparison is by position and not by the
  // names of fields.
  const auto bytesOf = [](const DescribedKernel& kernel) {
    return std::vector<uint8_t>(kernel.code.begin() + 236, kernel.code.begin() + 248);
  };
  DescribedKernel kernel("kernel &k() {};");
  auto& info = static_cast<SCShaderInfoHsaCS&>(kernel.info());
  // Clears what the translation asked for, so the first comparison shows the bits that are set
  // regardless.
  info.requests = {};
  info.userSgprCount = 0;
  info.floatMode = {};
  kernel.Describe();
  EXPECT_EQ(bytesOf(kernel), (std::vector<uint8_t>{0, 0, 0x80, 0x08, 0, 0, 0, 0, 0, 0, 0, 0}));

  // Nine requests fill the nine lowest bits, which gives the bytes 0xff and 1.
  info.requests = {true, true, true, true, true, true, {true, true, true}};
  info.workgroupIdEnable[1] = info.readsWorkgroupInfo = info.ieeeMode = true;
  info.workitemIdComponents = 2;
  // Comes out as the bytes 0x45 and 1, low byte first.
  info.exceptions = 0x145;
  info.floatMode = {SCMODE_UP, SCMODE_NEAREST, SCMODE_FLUSH_ALL, SCMODE_FLUSH_NONE};
  info.fbarrierCount = 3;
  EXPECT_EQ(kernel.Describe().workgroup_fbarrier_count, 3u);
  EXPECT_EQ(bytesOf(kernel), (std::vector<uint8_t>{0xff, 1, 0xca, 0x0a, 0x45, 1, 0xc1, 0, 0, 0, 0, 0}));
  // The nine requests together take seventeen registers; the number follows from them, not from
  // the 0 that was stored in userSgprCount above.
  EXPECT_EQ(kernel.shader.COMPUTE_PGM_RSRC2.USER_SGPR, 17u);
}

TEST(KernelCodeHeader, HasWhatDebuggersNeed) {
  DescribedKernel kernel("kernel &k() { private_u32 %p[5]; ld_private_u32 $s0, [%p]; };", SCCHIP_SABREL,
                         SCCLIENT_DEBUG_INFO | SCCLIENT_DEBUG_SUPPORT);
  kernel.compiler.kernel->debugSupport = true;
  // A value that is easy to recognize: it has to turn up in the header as the register of the
  // wave's scratch offset.
  kernel.info().scratchWaveOffsetReg = 7;
  kernel.info().AddScratchBuffer(3, 2);
  const uint32_t firstBuffer = kernel.info().scratchBuffers[1].offset;
  const kiv_kernel_code_t header = kernel.Describe();
  EXPECT_EQ(header.is_debug_supported, 1u);
  EXPECT_EQ(header.debug_wavefront_private_segment_offset_sgpr, 7);
  EXPECT_EQ(header.debug_private_segment_buffer_sgpr, 0xffff);
  const _SC_PD_HWSHADER& common = kernel.shader.common;
  EXPECT_STREQ(common.scratchOffsetName, "scratch_offset");
  // Eight bytes are two offsets, the kernel's own private memory at 0 and the buffer added above.
  ASSERT_EQ(common.scratchOffsetsSize, 8u);
  EXPECT_EQ(common.scratchOffsets[0], 0u);
  EXPECT_EQ(common.scratchOffsets[1], firstBuffer);
}

// Used in place of Describe, which expects that a header was written and so would fail on the
// refused kernels.
ErrorCode ErrorOf(DescribedKernel& kernel) {
  try {
    OutputShader(kernel.compiler, kernel.state);
  } catch (const CompileError& error) {
    return error.code;
  }
  return SCERR_NONE;
}

// Sizes that the record or the chip can't hold must not come out as small ones.
TEST(KernelCodeHeader, RefusesWhatNoChipCanRun) {
  // 512 * 512 bytes are 512 units, which a field of nine bits would hold as 0. (1 << 30) - 4 words
  // are the most whose bytes fit 32 bits in whole groups of four; one word more rounds up to 1 <<
  // 30, whose byte count would wrap to 0.
  const struct {
    TargetChip chip;
    uint32_t groupBytes;
    uint32_t scratchWords;
    ErrorCode error;
  } cases[] = {
      {SCCHIP_VESSA, 32768, 0, SCERR_NONE},           {SCCHIP_VESSA, 32769, 0, SCERR_LDS_LIMIT},
      {SCCHIP_SABREL, 65536, 0, SCERR_NONE},          {SCCHIP_SABREL, 512 * 512, 0, SCERR_LDS_LIMIT},
      {SCCHIP_SABREL, 0, (1u << 30) - 4, SCERR_NONE}, {SCCHIP_SABREL, 0, (1u << 30) - 3, SCERR_SCRATCH_LIMIT},
  };
  for (const auto& c : cases) {
    // One of the two is 0 in each case, so the sum shows the other.
    SCOPED_TRACE(c.groupBytes + c.scratchWords);
    DescribedKernel kernel("kernel &k() {};", c.chip);
    kernel.info().ldsByteSize = c.groupBytes;
    kernel.info().AddScratchBuffer(c.scratchWords, 1);
    EXPECT_EQ(ErrorOf(kernel), c.error);
  }
  DescribedKernel withoutCode("kernel &k() {};");
  // Without a buffer there is nowhere to put the header, which is reported as an internal error
  // and leaves written unset.
  withoutCode.info().objectHeader = nullptr;
  EXPECT_EQ(ErrorOf(withoutCode), SCERR_INTERNAL);
  EXPECT_FALSE(withoutCode.state.written);
}

}  // namespace
