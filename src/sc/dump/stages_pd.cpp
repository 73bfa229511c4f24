// What each stage's output record has of its own, on the chips of the PD family.
#include <algorithm>
#include <iterator>

#include "sc/dump/records.h"
#include "sc/dump/registers_pd.h"
#include "support/bytes.h"

namespace sc {

const char* UsageName(uint8_t usage) {
  constexpr const char* kNames[] = {"position",
                                    "pointsize",
                                    "color",
                                    "backcolor",
                                    "fog",
                                    "primcoord",
                                    "generic",
                                    "clipdistance",
                                    "culldistance",
                                    "primitiveid",
                                    "vertexid",
                                    "instanceid",
                                    "isfrontface",
                                    "lod",
                                    "coloring",
                                    "node_coloring",
                                    "normal",
                                    "rendertarget_array_index",
                                    "viewport_array_index",
                                    "!UNDEFINED!",
                                    "sample_index",
                                    "edge tessfactor",
                                    "inside tessfactor",
                                    "detail tessfactor",
                                    "density tessfactor",
                                    "streamid"};
  // Breaks the build when a usage is added at the end without its name here. The order isn't
  // checked and must follow the usage numbers.
  static_assert(std::size(kNames) == SCUSAGE_STREAMID + 1);
  return usage < std::size(kNames) ? kNames[usage] : "???";
}

namespace {

// The entries that a list in the record has.
template <class Entry, size_t N, class Print>
void DumpEntries(const DumpOutput& out, const Entry (&entries)[N], uint32_t count, const char* none,
                 Print print) {
  // The text for an empty list goes out as an argument, not as a format.
  if (count == 0) DumpPrint(out, "%s", none);
  // The count comes from the record, so it is capped at the array's size N. With a count of 40 and
  // an array of 32, the first 32 entries are printed and nothing tells of the rest.
  for (uint32_t i = 0; i < std::min<uint32_t>(count, N); ++i) print(i, entries[i]);
}

// Shared by the domain, geometry and hull stages. The heading is printed in every case; below it
// comes the unknown line, the text for an empty list or the entries.
void DumpUsedElements(const DumpOutput& out, const char* heading, const SCUsedElements& elements,
                      const char* none) {
  DumpPrint(out, "%s", heading);
  // When the indices aren't known, the entries are skipped whatever the count says.
  if (elements.indexUnknown) return DumpPrint(out, ";   Unknown usage\n");
  DumpEntries(out, elements.entries, elements.count, none, [&](uint32_t i, const SCUsedElement& element) {
    DumpPrint(out, ";   [%u] vertexIdx %2u, elementIdx %2u, channelMask %2u\n", i, element.vertex,
              element.element, element.mask & 15);
  });
}

// Texts for empty lists that two stages share: the first serves geometry and hull, the second
// domain and hull, the third vertex and pixel.
constexpr const char* kNoInputs = ";   No used inputs\n";
constexpr const char* kNoControlPoints = ";   No used input control point\n";
constexpr const char* kNoMappings = ";    No input mappings\n";

// The array goes by reference, so its length is deduced and a table can grow without a change
// here.
template <size_t N>
void DumpFields(const DumpOutput& out, uint32_t word, const PdRegisterField (&fields)[N]) {
  for (const PdRegisterField& field : fields) {
    // The mask is built from 2u << (width - 1), not 1u << width, because a shift by 32 would be
    // undefined for a field of the whole word. For bits 4 and 5 it is (2 << 1) - 1 = 3, so the
    // word 0x30 yields 3.
    const uint32_t value = word >> field.firstBit & ((2u << (field.lastBit - field.firstBit)) - 1);
    if (field.isAlwaysShown || value != 0) DumpPrint(out, "%s= %u\n", field.label, value);
  }
}

// The register's word, then its fields.
template <class Register, size_t N>
void DumpRegister(const DumpOutput& out, const char* format, const Register& value,
                  const PdRegisterField (&fields)[N]) {
  // Register types differ from one caller to the next, so the value is read as a plain 32-bit
  // word. The format must take exactly that one unsigned value.
  const auto word = kcl::loadAs<uint32_t>(&value);
  DumpPrint(out, format, word);
  DumpFields(out, word, fields);
}

}  // namespace

// ---- vertex and domain ----

namespace {

void DumpVertexInputs(const DumpOutput& out, const _SC_PD_HWSHADER_VS& shader) {
  DumpPrint(out, "; Input Semantic Mappings\n");
  DumpEntries(out, shader.inputs, shader.inputCount, kNoMappings,
              [&](uint32_t i, const SCVertexInput& input) {
                const unsigned first = input.reg;
                DumpPrint(out, ";   [%u] %s, usageIdx %2u, channelMask %2u", i, UsageName(input.usage),
                          input.usageIndex, input.mask);
                // highestComponent counts from 0 and is added to the first register: register 4
                // with 2 prints v[4:6], and with 0 just v4.
                if (input.highestComponent != 0)
                  DumpPrint(out, ", v[%u:%u]\n", first, first + input.highestComponent);
                else
                  DumpPrint(out, ", v%u\n", first);
              });
}

void DumpVertexOutputs(const DumpOutput& out, const _SC_PD_HWSHADER_VS& shader) {
  DumpPrint(out, "; Output Semantic Mappings\n");
  DumpEntries(out, shader.outputs, shader.outputCount, ";    No output mappings\n",
              [&](uint32_t i, const SCShaderOutput& output) {
                // The d16 and pair marks are added only when set, so a plain output ends after its
                // paramIdx.
                DumpPrint(out, ";   [%u] %s, usageIdx %2u, paramIdx %u%s%s\n", i, UsageName(output.usage),
                          output.usageIndex, output.parameter, output.d16 ? " d16" : "",
                          output.pair ? " pair" : "");
              });
}

// Called only when the record's stage is domain, because vertex shaders share the record type but
// not this part.
void DumpDomainInputs(const DumpOutput& out, const _SC_PD_HWSHADER_VS& shader) {
  DumpPrint(out, "; ----------------- DS Data ------------------------\n");
  DumpPrint(out, "; Input Patch Constant Usage\n");
  DumpEntries(out, shader.patchConstants, shader.patchConstantCount, ";   No used input patch constants\n",
              [&](uint32_t i, const SCUsedConstant& constant) {
                // Only the low four bits of the mask are shown, one for each channel.
                DumpPrint(out, ";   [%u] numberIdx %2u, channelMask %2u\n", i, constant.element,
                          constant.mask & 15);
              });
  DumpUsedElements(out, "; Input Control Point Usage\n", shader.controlPoints, kNoControlPoints);
}

void DumpStreamOut(const DumpOutput& out, const SC_VGT_STRMOUT_CONFIG& config) {
  const auto word = kcl::loadAs<uint32_t>(&config);
  DumpPrint(out, "VGT_STRMOUT_CONFIG = 0x%x\n", word);
  // USE_RAST_STREAM_MASK decides whether the mask or the single stream counts, so only one of them
  // is printed. The fields common to both cases follow from the table.
  if (config.USE_RAST_STREAM_MASK)
    DumpPrint(out, "VGT_STRMOUT_CONFIG:RAST_STREAM_MASK = %u\n", config.RAST_STREAM_MASK);
  else
    DumpPrint(out, "VGT_STRMOUT_CONFIG:RAST_STREAM = %u\n", config.RAST_STREAM);
  DumpFields(out, word, kVGT_STRMOUT_CONFIG);
}

}  // namespace

// Serves vertex and domain shaders alike, and the heading says VS for both. Inputs and outputs
// come first, then the part common to all stages, then the registers; the other stages keep to
// this order, too.
void DumpVSDataTravo(const DumpOutput& out, const _SC_PD_HWSHADER_VS& shader) {
  DumpPrint(out, "; ----------------- VS Data ------------------------\n");
  DumpVertexInputs(out, shader);
  DumpVertexOutputs(out, shader);
  if (shader.common.head.shaderStage == SC_STAGE_DOMAIN) DumpDomainInputs(out, shader);
  DumpCommonShaderDataPd(out, shader.common);
  DumpPrint(out, "\n");
  DumpRegister(out, "; SPI_SHADER_PGM_RSRC2_VS = 0x%08X\n", shader.SPI_SHADER_PGM_RSRC2_VS,
               kSPI_SHADER_PGM_RSRC2_VS);
  DumpRegister(out, "; PA_CL_VS_OUT_CNTL       = 0x%08X\n", shader.PA_CL_VS_OUT_CNTL, kPA_CL_VS_OUT_CNTL);
  DumpRegister(out, "; SPI_VS_OUT_CONFIG       = 0x%08X\n", shader.SPI_VS_OUT_CONFIG, kSPI_VS_OUT_CONFIG);
  DumpRegister(out, "; SPI_SHADER_POS_FORMAT     = 0x%08X\n", shader.SPI_SHADER_POS_FORMAT,
               kSPI_SHADER_POS_FORMAT);
  DumpStreamOut(out, shader.VGT_STRMOUT_CONFIG);
  DumpPrint(out, "vgprCompCnt = %u\n", shader.vgprCompCnt);
  DumpPrint(out, "exportVertexSize = %u\n", shader.exportVertexSize);
  DumpPrint(out, "lsStride = %u\n", shader.lsStride);
}

// ---- pixel ----

namespace {

void DumpPixelInputs(const DumpOutput& out, const _SC_PD_HWSHADER_PS& shader) {
  // The input's defaultValue is the index here, so it must lie between 0 and 3; 1 prints
  // {0,0,0,1}.
  constexpr const char* kDefaults[] = {"{0,0,0,0}", "{0,0,0,1}", "{1,1,1,0}", "{1,1,1,1}"};
  DumpPrint(out, "; Input Semantic Mappings\n");
  DumpEntries(out, shader.inputs, shader.inputCount, kNoMappings, [&](uint32_t i, const SCPixelInput& input) {
    DumpPrint(out, ";   [%u] %s, usageIdx %2u, channelMask %2u, param%u%s%s", i, UsageName(input.usage),
              input.usageIndex, input.mask, input.reg, input.d16 ? " d16" : "", input.pair ? " pair" : "");
    DumpPrint(out, ", DefaultVal=%s", kDefaults[input.defaultValue]);
    // The second default belongs to the other half of a pair and is left out for a single input.
    if (input.pair) DumpPrint(out, ", DefaultVal2=%s", kDefaults[input.secondDefaultValue]);
    // Ends the line that the calls above have left open, so it has to run for each input, even one
    // without any of the three marks.
    DumpPrint(out, "%s%s%s\n", input.flatShading ? " FlatShade" : "", input.linear ? " Linear" : "",
              input.custom ? " Custom" : "");
  });
}

void DumpDepthFormat(const DumpOutput& out, uint32_t word) {
  // Values 0 to 9 have names. The remaining six of the 16 places are null, and for these the
  // number is printed alone. The word 4 prints "4; SPI_SHADER_FP16_ABGR".
  constexpr const char* kFormats[16] = {"; SPI_SHADER_ZERO",         "; SPI_SHADER_32_R",
                                        "; SPI_SHADER_32_GR",        "; SPI_SHADER_32_AR",
                                        "; SPI_SHADER_FP16_ABGR",    "; SPI_SHADER_UNORM16_ABGR",
                                        "; SPI_SHADER_SNORM16_ABGR", "; SPI_SHADER_UINT16_ABGR",
                                        "; SPI_SHADER_SINT16_ABGR",  "; SPI_SHADER_32_ABGR"};
  // The mask keeps the index within the 16 places whatever the upper bits hold; those show up only
  // in the whole word.
  const char* name = kFormats[word & 15];
  DumpPrint(out, "; SPI_SHADER_Z_FORMAT     = 0x%08X\n", word);
  DumpPrint(out, "SPZF:Z_EXPORT_FORMAT        = %u%s\n", word & 15, name ? name : "");
}

}  // namespace

void DumpPSDataTravo(const DumpOutput& out, const _SC_PD_HWSHADER_PS& shader) {
  // Ordered by the value of CONSERVATIVE_Z_EXPORT, which is used as the index below.
  constexpr const char* kDepths[] = {"EXPORT_ANY_Z", "EXPORT_LESS_THAN_Z", "EXPORT_GREATER_THAN_Z",
                                     "EXPORT_RESERVED"};
  DumpPrint(out, "; ----------------- PS Data ------------------------\n");
  DumpPixelInputs(out, shader);
  DumpCommonShaderDataPd(out, shader.common);
  DumpPrint(out, "\n");
  DumpRegister(out, "; SPI_SHADER_PGM_RSRC2_PS = 0x%08X\n", shader.SPI_SHADER_PGM_RSRC2_PS,
               kSPI_SHADER_PGM_RSRC2_PS);
  DumpDepthFormat(out, shader.SPI_SHADER_Z_FORMAT);
  DumpRegister(out, "; SPI_PS_IN_CONTROL       = 0x%08X\n", shader.SPI_PS_IN_CONTROL, kSPI_PS_IN_CONTROL);
  DumpRegister(out, "; SPI_PS_INPUT_ADDR       = 0x%08X\n", shader.SPI_PS_INPUT_ADDR, kSPI_PS_INPUT_ADDR);
  DumpRegister(out, "; DB_SHADER_CONTROL       = 0x%08X\n", shader.DB_SHADER_CONTROL, kDB_SHADER_CONTROL);
  // Printed apart from the table of DB_SHADER_CONTROL because the dump adds the name of the value:
  // 1 gives "1; EXPORT_LESS_THAN_Z".
  const uint32_t depth = shader.DB_SHADER_CONTROL.CONSERVATIVE_Z_EXPORT;
  DumpPrint(out, "DB:CONSERVATIVE_Z_EXPORT    = %u; %s\n", depth, kDepths[depth]);
  DumpRegister(out, "; CB_SHADER_MASK          = 0x%08X\n", shader.CB_SHADER_MASK, kCB_SHADER_MASK);
  // This value and the two after it appear only when they aren't 0, so a missing line means 0.
  if (shader.posFloatLocation)
    DumpPrint(out, "\nposFloatLocation            = %u\n", shader.posFloatLocation);
  if (shader.runAtSampleRate) DumpPrint(out, "\nrunAtSampleRate = 1\n");
  if (shader.dx9TexCubeMask) DumpPrint(out, "\ndx9TexCubeMask           = 0x%08X\n", shader.dx9TexCubeMask);
}

// ---- geometry ----

void DumpGSDataTravo(const DumpOutput& out, const _SC_PD_HWSHADER_GS& shader) {
  DumpPrint(out, "; ----------------- GS Data ------------------------\n");
  DumpUsedElements(out, "; Input Usage\n", shader.inputs, kNoInputs);
  DumpCommonShaderDataPd(out, shader.common);
  DumpPrint(out, "\n");
  DumpRegister(out, "; SPI_SHADER_PGM_RSRC2_GS = 0x%08X\n", shader.SPI_SHADER_PGM_RSRC2_GS,
               kSPI_SHADER_PGM_RSRC2_GS);
  DumpRegister(out, "; VGT_GS_OUT_PRIM_TYPE    = 0x%08X\n", shader.VGT_GS_OUT_PRIM_TYPE,
               kVGT_GS_OUT_PRIM_TYPE);
  DumpRegister(out, "; VGT_GS_INSTANCE_CNT     = 0x%08X\n", shader.VGT_GS_INSTANCE_CNT, kVGT_GS_INSTANCE_CNT);
  DumpPrint(out, "; maxOutputVertexCount     = %u\n", shader.maxOutputVertexCount);
  // Streams of size 0 are skipped, but the others keep their number: sizes 16, 0, 8, 0 print
  // streamVertexSize[0] and streamVertexSize[2].
  for (uint32_t i = 0; i < 4; ++i)
    if (shader.streamVertexSize[i])
      DumpPrint(out, "; streamVertexSize[%u] = %u\n", i, shader.streamVertexSize[i]);
  DumpPrint(out, "\n");
}

// ---- hull ----

void DumpHSDataTravo(const DumpOutput& out, const _SC_PD_HWSHADER_HS& shader) {
  DumpPrint(out, "; ----------------- HS Data ------------------------\n");
  // A hull record has two lists of the same type. Each has its own text for being empty, so the
  // dump shows which one lacks entries.
  DumpUsedElements(out, "; Input Usage\n", shader.inputs, kNoInputs);
  DumpUsedElements(out, "; Input Control Point Usage\n", shader.controlPoints, kNoControlPoints);
  DumpCommonShaderDataPd(out, shader.common);
  DumpPrint(out, "\n");
  DumpRegister(out, "; SPI_SHADER_PGM_RSRC2_HS = 0x%08X\n", shader.SPI_SHADER_PGM_RSRC2_HS,
               kSPI_SHADER_PGM_RSRC2_HS);
}

// ---- compute ----

void DumpCSDataTravo(const DumpOutput& out, const _SC_PD_HWSHADER_CS& shader) {
  // Bit 9 of launchModeFlags, 0x200; only programs with it get the kernel code header at the end
  // of the dump.
  constexpr uint32_t kIsAql = 1u << 9;
  constexpr uint32_t kHeaderSize = sizeof(kiv_kernel_code_t);
  const _SC_PD_HWSHADER& common = shader.common;
  DumpPrint(out, "; ----------------- CS Data ------------------------\n");
  DumpCommonShaderDataPd(out, common);
  DumpPrint(out, "\n");
  DumpRegister(out, ";COMPUTE_PGM_RSRC2       = 0x%08X\n", shader.COMPUTE_PGM_RSRC2, kCOMPUTE_PGM_RSRC2);
  // The counts and the flag are left out when they are 0, unlike the fields of the register above
  // that are always shown.
  if (shader.NumGDSBytes) DumpPrint(out, "NumGDSBytes                      = %u\n", shader.NumGDSBytes);
  if (shader.NumThreadX) DumpPrint(out, "NumThreadX                       = %u\n", shader.NumThreadX);
  if (shader.NumThreadY) DumpPrint(out, "NumThreadY                       = %u\n", shader.NumThreadY);
  if (shader.NumThreadZ) DumpPrint(out, "NumThreadZ                       = %u\n", shader.NumThreadZ);
  if (shader.bOrderedAppendEnable) DumpPrint(out, "bOrderedAppendEnable             = TRUE\n");

  // Without the flag the dump ends here, and a header that the record may have isn't mentioned.
  if (!(common.launchModeFlags & kIsAql)) return;
  // The header is read as a whole struct, so the pointer must be set and the size must match
  // exactly before the load. A null pointer leads to the same message as a wrong size.
  if (common.objectHeader && common.objectHeaderByteSize == kHeaderSize)
    DumpKivKernelCodeHeader(out, kcl::loadAs<kiv_kernel_code_t>(common.objectHeader));
  else
    DumpPrint(
        out,
        "; Unable to display HSA/KIV Kernel Code Header as objectHeaderByteSize does not match expected "
        "size of %u bytes\n",
        kHeaderSize);
}

}  // namespace sc
