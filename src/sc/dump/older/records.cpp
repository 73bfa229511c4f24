// What the output records say, by stage. Marb and Quen have further registers and describe their UAVs.
#include "sc/dump/older/records.h"

#include <algorithm>
#include <iterator>

#include "sc/dump/older/registers.h"
#include "sc/dump/records.h"

namespace sc::older {
namespace {

class RecordDump {
 public:
  RecordDump(const DumpOutput& out, const ChipFacts& chip) : out_(out), chip_(chip) {}

  void Dump(const _SC_DOVR_HWSHADER_VS& shader);
  void Dump(const _SC_MARB_HWSHADER_VS& shader);
  void Dump(const _SC_DOVR_HWSHADER_PS& shader);
  void Dump(const _SC_MARB_HWSHADER_PS& shader);
  void Dump(const _SC_DOVR_HWSHADER_GS& shader);
  void Dump(const _SC_MARB_HWSHADER_GS& shader);
  void Dump(const _SC_DOVR_HWSHADER_CS& shader);
  void Dump(const _SC_MARB_HWSHADER_CS& shader);

 private:
  template <class... Values>
  void Print(const char* format, Values... values) const {
    DumpPrint(out_, format, values...);
  }
  template <class Value>
  void PrintIfSet(const char* format, Value value) const {
    if (value) Print(format, value);
  }
  template <size_t N>
  void PrintWords(const char* format, const uint32_t (&words)[N]) const {
    for (size_t i = 0; i < N; ++i) Print(format, static_cast<int>(i), words[i]);
  }
  template <size_t N>
  void PrintFields(uint32_t word, const RegisterField (&fields)[N]) const;
  // The whole word first.
  template <size_t N>
  void PrintRegister(const char* format, uint32_t word, const RegisterField (&fields)[N]) const {
    Print(format, word);
    PrintFields(word, fields);
  }

  void DumpCommon(const _SC_DOVR_HWSHADER& shader) const;
  void DumpResourceUsage(const _SC_HWSHADER& head) const;
  void DumpResources(uint32_t word) const;
  void DumpResources(uint32_t word, uint32_t second) const;
  void DumpUavs(const SCMarbUavs& uavs) const;

  void DumpInfo(const SCDovrVertexInfo& info) const;
  void DumpInfo(const SCDovrPixelInfo& info) const;
  void DumpInfo(const SCDovrGeometryInfo& info) const;
  void DumpInfo(const SCDovrComputeInfo& info) const;
  void DumpOutputs(const _SC_DovrVSSHADERDCL_OUT (&outputs)[48], uint32_t count) const;
  void DumpSelects(const uint32_t (&selects)[4]) const;
  void DumpPixelInput(const _SC_DovrPSSHADERDCL_IN& input, uint32_t number) const;

  void DumpOutputControl(uint32_t word) const;
  void DumpMergeFlags(uint32_t flags) const;
  void DumpStreamOut(const SCDovrStreamOut& streamOut) const;
  void DumpStreamOutConfig(uint32_t word) const;
  void DumpShaderMask(uint32_t word) const;
  void DumpExportMode(uint32_t word) const;

  const DumpOutput& out_;
  const ChipFacts& chip_;
};

const char* ToText(uint32_t flag) { return flag ? "true" : "false"; }

template <size_t N>
void RecordDump::PrintFields(uint32_t word, const RegisterField (&fields)[N]) const {
  const auto own = chip_.generation >= SCGEN_MARB ? RegisterField::Marb : RegisterField::Dovr;
  for (const RegisterField& field : fields) {
    if (field.layout != RegisterField::All && field.layout != own) continue;
    Print("%s= %u\n", field.label, word >> field.firstBit & ((2u << (field.lastBit - field.firstBit)) - 1));
  }
}

// ---- what all stages have ----

void RecordDump::DumpCommon(const _SC_DOVR_HWSHADER& shader) const {
  const float packing = shader.AluPacking >= 0 && shader.AluPacking <= 5 ? shader.AluPacking : 0;
  const int whole = static_cast<int>(packing);
  Print("\nGprPoolSize = %d\n", shader.head.statistics.GprPoolSize);
  Print("CodeLen                 = %u;Bytes\n", shader.CodeLen);
  Print("PGM_END_CF              = %u; words(64 bit)\n", shader.PGM_END_CF);
  Print("PGM_END_ALU             = %u; words(64 bit)\n", shader.PGM_END_ALU);
  Print("PGM_END_FETCH           = %u; words(64 bit)\n", shader.PGM_END_FETCH);
  Print("MaxScratchRegsNeeded    = %u\n", shader.MaxScratchRegsNeeded);
  if (shader.usesSampleL) Print("SAMPLE_L/SAMPLE_C_L found in the shader\n");
  Print(";AluPacking              = %d.%d\n", whole,
        static_cast<int>((packing - static_cast<float>(whole)) * 10));
  Print(";AluClauses              = %d\n", shader.AluClauses);
  DumpResourceUsage(shader.head);
  DumpConstants(out_, shader.head);
}

void RecordDump::DumpResourceUsage(const _SC_HWSHADER& head) const {
  PrintWords("; texResourceUsage[%d]     = 0x%08X\n", head.texResourceUsage);
  PrintWords("; fetch4ResourceUsage[%d]  = 0x%08X\n", head.fetch4ResourceUsage);
  Print("; texSamplerUsage         = 0x%08X\n", head.texSamplerUsage);
  Print("; constBufUsage           = 0x%08X\n", head.constBufUsage);
  for (int i = 0; i < 32; ++i)
    for (int j = 0; j < 8; ++j)
      if (const uint32_t word = head.samplerResourceMapping[i][j])
        Print("; samplerResourceMapping[%d][%d] = 0x%08X\n", i, j, word);
  for (int i = 0; i < 256; ++i)
    if (const uint32_t fetches = head.numFetchesPerTexResource[i])
      Print("; numFetchesPerTexResource[%d] = 0x%08X\n", i, fetches);
  for (int i = 0; i < 4; ++i)
    for (int j = 0; j < 8; ++j)
      if (const uint32_t word = head.dstChannelUsesPerResource[i][j])
        Print("; dstChannelUsesPerResource[%d][%d] = 0x%08X\n", i, j, word);
  PrintWords("ResourcesAffectAlphaOutput[%d]  = 0x%08X\n", head.ResourcesAffectAlphaOutput);

  PrintIfSet(";ConstBuff Const Usages (total %d):\n", head.constantBufferUseCount);
  const auto count = std::min<size_t>(head.constantBufferUseCount, std::size(head.constantBufferUses));
  for (size_t i = 0; i < count; ++i) {
    const SCConstantBufferUse use = head.constantBufferUses[i];
    Print(";  cb%d[%d] = comp: %d, usage: %d\n", unsigned{use.buffer}, unsigned{use.index},
          unsigned{use.component}, unsigned{use.use});
  }
}

void RecordDump::DumpResources(uint32_t word) const {
  PrintRegister(";SQ_PGM_RESOURCES        = 0x%08X\n", word, kSQ_PGM_RESOURCES);
}

void RecordDump::DumpResources(uint32_t word, uint32_t second) const {
  DumpResources(word);
  Print(";SQ_PGM_RESOURCES_2      = 0x%08X\n", second);
}

void RecordDump::DumpUavs(const SCMarbUavs& uavs) const {
  for (int i = 0; i < 12; ++i) {
    const SCUavReturnBuffer buffer = uavs.UavRtnBufInfoTbl[i];
    if (buffer.stride == 0) continue;
    Print("; UavRtnBufInfoTbl[%d] stride = %d isTypedUav = %d dataType = %d\n", i, unsigned{buffer.stride},
          unsigned{buffer.isTypedUav}, unsigned{buffer.dataType});
  }
  PrintIfSet("; GlobalRtnBufSlot = 0x%X\n", uavs.GlobalRtnBufSlot);
  PrintIfSet("; GlobalRtnBufSlotShort = 0x%X\n", uavs.GlobalRtnBufSlotShort);
  PrintIfSet("; GlobalRtnBufSlotByte = 0x%X\n", uavs.GlobalRtnBufSlotByte);
  PrintIfSet("; RatOpIsUsed = 0x%X\n", uavs.RatOpIsUsed);
  PrintIfSet("; RatAtomicOpIsUsed = 0x%X\n", uavs.RatAtomicOpIsUsed);
}

// ---- inputs and outputs ----

constexpr const char* kUndefined = "!UNDEFINED!";
constexpr const char* kNoMappings = ";    No input mappings\n";

const char* NameOfUsage(uint8_t usage) {
  return usage <= SCUSAGE_SAMPLE_INDEX ? UsageName(usage) : kUndefined;
}

const char* NameOfSemanticMode(uint32_t mode) {
  constexpr const char* kNames[] = {"UNKNOWN!!", "DovrVSOUTPUT_COMPONENT_SEMANTICS",
                                    "DovrVSOUTPUT_VECTOR_SEMANTICS", "DovrVSOUTPUT_USE_BEST_MODE"};
  return kNames[mode < std::size(kNames) ? mode : 0];
}

void RecordDump::DumpSelects(const uint32_t (&selects)[4]) const {
  constexpr char kLetters[] = "xyzwst01_";
  char text[5] = {};
  for (int i = 0; i < 4; ++i) {
    if (selects[i] >= std::size(kLetters) - 1) return Print(".%s", kUndefined);
    text[i] = kLetters[selects[i]];
  }
  Print(".%s", text);
}

void RecordDump::DumpOutputs(const _SC_DovrVSSHADERDCL_OUT (&outputs)[48], uint32_t count) const {
  Print("; \n; Output Semantic Mappings\n");
  if (count == 0) Print(";    No output mappings\n");
  for (uint32_t i = 0; i < std::min<size_t>(count, std::size(outputs)); ++i) {
    const _SC_DovrVSSHADERDCL_OUT& output = outputs[i];
    Print("SLOT%d = %s%u", output.slot, NameOfUsage(output.usage), output.usageIndex);
    DumpSelects(output.selects);
    Print("\n");
  }
}

void RecordDump::DumpInfo(const SCDovrVertexInfo& info) const {
  constexpr const char* kTypes[] = {"IL_pos", "IL_pointsize", "IL_color",  "IL_backcolor",
                                    "IL_fog", "IL_unknown",   "IL_generic"};
  constexpr const char* kModes[] = {"OFF", "SCENARIO_A", "SCENARIO_B", "SCENARIO_G"};
  Print("; \n; Input Semantic Mappings\n");
  if (info.inputCount == 0) Print(kNoMappings);
  for (uint32_t i = 0; i < std::min<size_t>(info.inputCount, std::size(info.inputs)); ++i) {
    const _SC_DovrVSSHADERDCL_IN& input = info.inputs[i];
    Print("VIN R%d = %s%d original V%d;(vertex number for GS-B merging %d)\n", input.gpr,
          input.type < std::size(kTypes) ? kTypes[input.type] : "IL_unknown", input.usageIndex,
          input.originalIndex, input.vertex);
  }
  DumpOutputs(info.outputs, info.outputCount);
  Print("\nVS_EXPORT_COUNT         = %u\n", info.exportCount - 1);
  Print("MemExportSize           = %u; Bytes\n", info.MemExportSize);
  Print("VsOutSemanticMode       = %s\n", NameOfSemanticMode(info.VsOutSemanticMode));
  Print("GS_MODE                 = %s\n", info.GS_MODE == 0 && info.isPointSprite ? "PointSprite"
                                          : info.GS_MODE < std::size(kModes)      ? kModes[info.GS_MODE]
                                                                                  : "!UNKNOWN!");
  Print("UsesVertexId            = %u\n", info.UsesVertexId != 0);
  Print("UsesPrimId              = %u\n", info.UsesPrimId != 0);
}

void RecordDump::DumpPixelInput(const _SC_DovrPSSHADERDCL_IN& input, uint32_t number) const {
  constexpr const char* kDefaults[] = {"{0,0,0,0}", "{0,0,0,1}", "{1,1,1,0}", "{1,1,1,1}"};
  constexpr uint32_t kXyzw[] = {0, 1, 2, 3};
  Print(chip_.generation == SCGEN_MARB ? "IN    PARAM%d" : "IN    R%d", input.gpr);
  Print(" = %s%u V%d", NameOfUsage(input.usage), input.usageIndex, number);
  if (!std::equal(std::begin(kXyzw), std::end(kXyzw), input.selects)) DumpSelects(input.selects);
  Print("   DefaultVal=%s%s%s%s%s\n", kDefaults[input.defaultValue], input.isFlat ? " FlatShade" : "",
        input.atSample ? " lsample" : "", input.atCentroid ? " Centroid" : "",
        input.isLinear ? " Linear" : "");
}

void RecordDump::DumpInfo(const SCDovrPixelInfo& info) const {
  Print("; Input Semantic Mappings\n");
  if (info.inputCount == 0) Print(kNoMappings);
  for (uint32_t i = 0; i < std::min<size_t>(info.inputCount, std::size(info.inputs)); ++i)
    DumpPixelInput(info.inputs[i], i);
  Print("\n");
  if (info.SampleFreq) Print("SampleFreq = 1\n");
  PrintIfSet("MaxReductionBufferSize = %d\n", info.MaxReductionBufferSize);
  Print("NumTexStages         = %u\n\n", info.NumTexStages);
  Print("TexCubeMaskBits      = 0x%08X\n", info.TexCubeMaskBits);
}

void RecordDump::DumpInfo(const SCDovrGeometryInfo& info) const {
  Print("\nMemExportVertexSize     = %u;DWORDs\n", info.MemExportVertexSize);
  Print("MaxOutputVertexCount    = %u\n", info.MaxOutputVertexCount);
  Print("UsesPrimId              = %u\n", info.UsesPrimId != 0);
}

void RecordDump::DumpInfo(const SCDovrComputeInfo& info) const {
  Print("; Input Semantic Mappings\n");
  if (info.inputCount == 0) Print(kNoMappings);
  for (uint32_t i = 0; i < std::min<size_t>(info.inputCount, std::size(info.inputs)); ++i)
    Print("IN R%d = Thread Info. V%d\n", info.inputs[i].gpr, i);
}

// ---- registers of several stages ----

void RecordDump::DumpOutputControl(uint32_t word) const {
  constexpr struct {
    const char* label;
    int bit;
  } kFlags[] = {{"USE_VTX_POINT_SIZE         ", 16}, {"USE_VTX_EDGE_FLAG          ", 17},
                {"USE_VTX_RENDER_TARGET_INDX ", 18}, {"USE_VTX_VIEWPORT_INDX      ", 19},
                {"USE_VTX_KILL_FLAG          ", 20}, {"VS_OUT_MISC_VEC_ENA        ", 21},
                {"VS_OUT_MISC_SIDE_BUS_ENA   ", 24}, {"VS_OUT_CCDIST0_VEC_ENA     ", 22},
                {"VS_OUT_CCDIST1_VEC_ENA     ", 23}};
  for (int i = 0; i < 16; ++i)
    if (word >> i & 1) Print("%s_DIST_ENA%d  = %u\n", i < 8 ? "CLIP" : "CULL", i % 8, i % 8);
  for (const auto& [label, bit] : kFlags)
    if (word >> bit & 1) Print("%s= 1\n", label);
}

void RecordDump::DumpMergeFlags(uint32_t flags) const {
  constexpr struct {
    int bit;
    const char* text;
  } kFlags[] = {{1, "Mergable: GS-A"},
                {2, "Mergable: GS-B"},
                {3, "Mergable: GS-PointSprite"},
                {4, "Mergable: can enable reuse"},
                {5, "Mergable: gs input is indexed"},
                {16, "Not Mergable: GS has flow control"},
                {17, "Not Mergable: GS has cut and kill"},
                {18, "Not Mergable: GS amplifies/reduces geometry"},
                {20, "Not Mergable: GS has heterogenous output"},
                {21, "Not Mergable: GS needs too many fetches from neighbours"},
                {22, "Not Mergable: GS has emits in unrolled loops"},
                {23, "Not Mergable: GS uses too many resources"},
                {24, "Not Mergable: GS uses scratch reg or immediate cb"},
                {25, "Not Mergable: GS uses input both as restricted and as flat"},
                {26, "Not Mergable: GS has too many outputs"}};
  Print("MergeFlags              = 0x%08X \n", flags);
  for (const auto& [bit, text] : kFlags)
    if (flags >> bit & 1) Print(";    %s\n", text);
}

void RecordDump::DumpStreamOut(const SCDovrStreamOut& streamOut) const {
  Print("; \nStreamOutEnable = %d \n", streamOut.enable != 0);
  if (!streamOut.enable) return;
  Print("StreamOutDecls = %d\n", streamOut.declarationCount);
  const auto count = std::min<size_t>(streamOut.declarationCount, std::size(streamOut.declarations));
  for (size_t i = 0; i < count; ++i) {
    const _SC_DovrGSSTREAMIODCL_OUT& it = streamOut.declarations[i];
    Print("STREAM   %d: index = %u, memOffset = %d, outputSlot = %d, writeMask = 0x%X\n", static_cast<int>(i),
          it.index, it.memOffset, it.outputSlot, it.writeMask);
  }
  const auto& strides = streamOut.strides;
  Print("StreamOutStride = ( %d, %d, %d, %d ) ; DWORDs\n", strides[0], strides[1], strides[2], strides[3]);
}

void RecordDump::DumpStreamOutConfig(uint32_t word) const {
  Print("VGT_STRMOUT_CONFIG = 0x%x\n", word);
  Print("VGT_STRMOUT_CONFIG:RAST_STREAM = %u\n", word >> 4 & 7);
  for (int i = 0; i < 4; ++i) Print("VGT_STRMOUT_CONFIG:STREAMOUT_%d_EN = %u\n", i, word >> i & 1);
}

void RecordDump::DumpShaderMask(uint32_t word) const {
  Print("; CB_SHADER_MASK       = 0x%08X\n", word);
  for (int i = 0; i < 8; ++i)
    if (const uint32_t enable = word >> 4 * i & 15) Print("CB:OUTPUT%d_ENABLE       = %u\n", i, enable);
}

// Colours count twice; depth, stencil and mask together are the last bit.
void RecordDump::DumpExportMode(uint32_t word) const {
  const uint32_t colors = word >> 1 & 15;
  Print("; SQ_PGM_EXPORTS_PS\n");
  Print("SQ_PGM_EXPORTS_PS:PS_EXPORT_MODE = 0x%08X ; (%u color%s%s)\n", word & 31, colors,
        colors > 1 ? "s" : "", word & 1 ? " + Z" : "");
}

// ---- the stages ----

void RecordDump::Dump(const _SC_DOVR_HWSHADER_VS& shader) {
  Print("; ----------------- VS Data ------------------------\n");
  DumpInfo(shader.info);
  DumpCommon(shader.common);
  Print("\n");
  DumpResources(shader.SQ_PGM_RESOURCES);
  Print("PA_CL_VS_OUT_CNTL       = 0x%08X\n", shader.PA_CL_VS_OUT_CNTL);
  DumpOutputControl(shader.PA_CL_VS_OUT_CNTL);
  DumpMergeFlags(shader.MergeFlags);
  DumpStreamOut(shader.streamOut);
}

void RecordDump::Dump(const _SC_MARB_HWSHADER_VS& shader) {
  Print("; ----------------- VS Data ------------------------\n");
  DumpInfo(shader.info);
  DumpCommon(shader.common);
  Print("\n");
  DumpResources(shader.SQ_PGM_RESOURCES, shader.SQ_PGM_RESOURCES_2);
  Print("PA_CL_VS_OUT_CNTL       = 0x%08X\n", shader.PA_CL_VS_OUT_CNTL);
  DumpOutputControl(shader.PA_CL_VS_OUT_CNTL);
  DumpStreamOutConfig(shader.VGT_STRMOUT_CONFIG);
  Print("\nu32LsStride = %d\n", shader.u32LsStride);
  Print("u32HsNumInputCP = %d\n", shader.u32HsNumInputCP);
  Print("u32HsNumOutputCP = %d\n", shader.u32HsNumOutputCP);
  Print("u32HsNumPatchConst = %d\n", shader.u32HsNumPatchConst);
  Print("u32HsCPStride = %d\n", shader.u32HsCPStride);
  Print("u32HsNumThread = %d\n", shader.u32HsNumThread);
  Print("u32HsTessFactorStride= %d\n", shader.u32HsTessFactorStride);
  Print("HsTessFactorBufferTFMajor = %d\n", shader.HsTessFactorBufferTFMajor);
  Print("u32TsDomain = %d\n", shader.u32TsDomain);
  Print("u32TsPartition = %d\n", shader.u32TsPartition);
  Print("u32TsOutputPrimitive = %d\n", shader.u32TsOutputPrimitive);
  Print("f32TsMaxTessFactor = %g\n", static_cast<double>(shader.f32TsMaxTessFactor));
  Print("u32PrimIdExportSlot = %d\n\n", shader.u32PrimIdExportSlot);
  DumpUavs(shader.uavs);
}

void RecordDump::Dump(const _SC_DOVR_HWSHADER_PS& shader) {
  Print("; ----------------- PS Data ------------------------\n");
  DumpInfo(shader.info);
  DumpCommon(shader.common);
  Print("\n");
  DumpResources(shader.SQ_PGM_RESOURCES);
  PrintRegister("; SPI_PS_IN_CONTROL_0  = 0x%08X\n", shader.SPI_PS_IN_CONTROL_0, kSPI_PS_IN_CONTROL_0);
  PrintRegister("; SPI_PS_IN_CONTROL_1  = 0x%08X\n", shader.SPI_PS_IN_CONTROL_1, kSPI_PS_IN_CONTROL_1);
  Print("; SPI_INPUT_Z\n");
  PrintFields(shader.SPI_INPUT_Z, kSPI_INPUT_Z);
  DumpShaderMask(shader.CB_SHADER_MASK);
  Print("CB_SHADER_CONTROL:bitmap      = ");
  for (int i = 7; i >= 0; --i) Print("%u", shader.CB_SHADER_CONTROL >> i & 1);
  PrintRegister("\n; DB_SHADER_CONTROL    = 0x%08X\n", shader.DB_SHADER_CONTROL, kDB_SHADER_CONTROL);
  DumpExportMode(shader.SQ_PGM_EXPORTS_PS);
  Print("; bHasFogMerge         = 0x%08X\n\n", shader.bHasFogMerge);
}

void RecordDump::Dump(const _SC_MARB_HWSHADER_PS& shader) {
  Print("; ----------------- PS Data ------------------------\n");
  DumpInfo(shader.info);
  DumpCommon(shader.common);
  Print("\n");
  DumpResources(shader.SQ_PGM_RESOURCES, shader.SQ_PGM_RESOURCES_2);
  Print("SQ_LDS_ALLOC_PS:SIZE     = 0x%08X\n", shader.SQ_LDS_ALLOC_PS & 0x1fff);
  PrintRegister("; SPI_PS_IN_CONTROL_0  = 0x%08X\n", shader.SPI_PS_IN_CONTROL_0, kSPI_PS_IN_CONTROL_0);
  PrintRegister("; SPI_PS_IN_CONTROL_1  = 0x%08X\n", shader.SPI_PS_IN_CONTROL_1, kSPI_PS_IN_CONTROL_1);
  PrintRegister("; SPI_PS_IN_CONTROL_2 = 0x%08X\n", shader.SPI_PS_IN_CONTROL_2, kSPI_PS_IN_CONTROL_2);
  PrintRegister("; SPI_BARYC_CNTL      = 0x%08X\n", shader.SPI_BARYC_CNTL, kSPI_BARYC_CNTL);
  Print("; SPI_INPUT_Z\n");
  PrintFields(shader.SPI_INPUT_Z, kSPI_INPUT_Z);
  DumpShaderMask(shader.CB_SHADER_MASK);
  PrintRegister("; DB_SHADER_CONTROL    = 0x%08X\n", shader.DB_SHADER_CONTROL, kDB_SHADER_CONTROL);
  DumpExportMode(shader.SQ_PGM_EXPORTS_PS);
  Print("\n");
  DumpUavs(shader.uavs);
}

void RecordDump::Dump(const _SC_DOVR_HWSHADER_GS& shader) {
  Print("; ----------------- GS Data ------------------------\n");
  DumpInfo(shader.info);
  DumpCommon(shader.common);
  Print("\n");
  DumpResources(shader.SQ_PGM_RESOURCES);
  Print("VGT_GS_OUT_PRIM_TYPE = 0x%08X\n", shader.VGT_GS_OUT_PRIM_TYPE);
  Print(";    OUTPRIM_TYPE         = %u\n", shader.VGT_GS_OUT_PRIM_TYPE & 63);
  DumpMergeFlags(shader.MergeFlags);
  Print("; MergeFetchFlags         = 0x%08X\n\n", shader.MergeFetchFlags);
}

void RecordDump::Dump(const _SC_MARB_HWSHADER_GS& shader) {
  Print("; ----------------- GS Data ------------------------\n");
  DumpInfo(shader.info);
  DumpCommon(shader.common);
  Print("\n");
  DumpResources(shader.SQ_PGM_RESOURCES, shader.SQ_PGM_RESOURCES_2);
  Print("VGT_GS_OUT_PRIM_TYPE = 0x%08X\n", shader.VGT_GS_OUT_PRIM_TYPE);
  Print(";    OUTPRIM_TYPE         = %u\n", shader.VGT_GS_OUT_PRIM_TYPE & 63);
  Print("VGT_GS_INSTANCE_CNT = 0x%08X\n", shader.VGT_GS_INSTANCE_CNT);
  Print(";    ENABLE      = %u\n", shader.VGT_GS_INSTANCE_CNT & 1);
  Print(";    CNT         = %u\n\n", shader.VGT_GS_INSTANCE_CNT >> 2 & 127);
  DumpUavs(shader.uavs);
}

void RecordDump::Dump(const _SC_DOVR_HWSHADER_CS& shader) {
  Print("; ----------------- CS Data ------------------------\n");
  DumpInfo(shader.info);
  DumpCommon(shader.common);
  Print("\n");
  DumpResources(shader.SQ_PGM_RESOURCES);
  PrintIfSet("; NumSharedGprUser = %d\n", shader.NumSharedGprUser);
  PrintIfSet("; NumSharedGprTotal = %d\n", shader.NumSharedGprTotal);
  Print(shader.hasSlowSetup == 1 ? "; CS Setup Mode = Slow (i.e setup R0.xyzw)\n"
                                 : "; CS Setup Mode = Fast (i.e setup R0.x)\n");
  PrintIfSet("; NumThreadPerGroup = %d\n", shader.NumThreadPerGroup);
  PrintIfSet("; TotalNumThreadGroup = %d\n", shader.TotalNumThreadGroup);
  PrintIfSet("; NumWavefrontPerSIMD = %d\n", shader.NumWavefrontPerSIMD);
  Print("; IsMaxNumWavePerSIMD = %s\n", ToText(shader.IsMaxNumWavePerSIMD));
  Print("; SetBufferForNumGroup = %s\n\n", ToText(shader.SetBufferForNumGroup));
}

void RecordDump::Dump(const _SC_MARB_HWSHADER_CS& shader) {
  Print("; ----------------- CS Data ------------------------\n");
  DumpInfo(shader.info);
  DumpCommon(shader.common);
  Print("\n");
  DumpResources(shader.SQ_PGM_RESOURCES, shader.SQ_PGM_RESOURCES_2);
  Print("SQ_LDS_ALLOC:SIZE        = 0x%08X\n", shader.SQ_LDS_ALLOC & 0x3fff);
  PrintIfSet("; NumGDSBytes = %d\n", shader.NumGDSBytes);
  PrintIfSet("; NumSharedGprUser = %d\n", shader.NumSharedGprUser);
  PrintIfSet("; NumSharedGprTotal = %d\n", shader.NumSharedGprTotal);
  DumpUavs(shader.uavs);
  PrintIfSet("; NumThreadPerGroupFlattened = %d\n", shader.NumThreadPerGroupFlattened);
  PrintIfSet("; NumThreadPerGroup_x = %d\n", shader.NumThreadPerGroup_x);
  PrintIfSet("; NumThreadPerGroup_y = %d\n", shader.NumThreadPerGroup_y);
  PrintIfSet("; NumThreadPerGroup_z = %d\n", shader.NumThreadPerGroup_z);
  PrintIfSet("; TotalNumThreadGroup = %d\n", shader.TotalNumThreadGroup);
  Print("; SetBufferForNumGroup = %s\n", ToText(shader.SetBufferForNumGroup));
}

// The record in the form that the chip's generation has.
template <class Dovr, class Marb>
void DumpAs(const DumpOutput& out, const ChipFacts& chip, const _SC_HWSHADER& shader) {
  const bool isMarb = chip.generation >= SCGEN_MARB;
  if (shader.recordSize < (isMarb ? sizeof(Marb) : sizeof(Dovr)))
    return DumpPrint(out, "The shader's record is damaged: it is too short.\n");
  RecordDump dump(out, chip);
  if (isMarb)
    dump.Dump(reinterpret_cast<const Marb&>(shader));
  else
    dump.Dump(reinterpret_cast<const Dovr&>(shader));
}

}  // namespace

void DumpRecord(const DumpOutput& out, const ChipFacts& chip, const _SC_HWSHADER& shader) {
  switch (shader.shaderStage) {
    case SC_STAGE_VERTEX:
    case SC_STAGE_HULL:
    case SC_STAGE_DOMAIN:
      return DumpAs<_SC_DOVR_HWSHADER_VS, _SC_MARB_HWSHADER_VS>(out, chip, shader);
    case SC_STAGE_PIXEL:
      return DumpAs<_SC_DOVR_HWSHADER_PS, _SC_MARB_HWSHADER_PS>(out, chip, shader);
    case SC_STAGE_COMPUTE:
      return DumpAs<_SC_DOVR_HWSHADER_CS, _SC_MARB_HWSHADER_CS>(out, chip, shader);
    default:
      return DumpAs<_SC_DOVR_HWSHADER_GS, _SC_MARB_HWSHADER_GS>(out, chip, shader);
  }
}

}  // namespace sc::older
