// What the output records of all stages have, on the chips of the PD family.
#include <string>

#include "sc/dump/records.h"
#include "support/bytes.h"

namespace sc {
namespace {

// By SCUserDataClass.
constexpr const char* kUserDataClasses[] = {
    "IMM_RESOURCE",
    "IMM_SAMPLER",
    "IMM_CONST_BUFFER",
    "IMM_VERTEX_BUFFER",
    "IMM_UAV",
    "IMM_ALU_FLOAT_CONST",
    "IMM_ALU_BOOL32_CONST",
    "IMM_GDS_COUNTER_RANGE",
    "IMM_GDS_MEMORY_RANGE",
    "IMM_GWS_BASE",
    "IMM_WORK_ITEM_RANGE",
    "IMM_WORK_GROUP_RANGE",
    "IMM_DISPATCH_ID",
    "IMM_SCRATCH_BUFFER",
    "IMM_HEAP_BUFFER",
    "IMM_KERNEL_ARG",
    "SUB_PTR_FETCH_SHADER",
    "PTR_RESOURCE_TABLE",
    "PTR_INTERNAL_RESOURCE_TABLE",
    "PTR_SAMPLER_TABLE",
    "PTR_CONST_BUFFER_TABLE",
    "PTR_VERTEX_BUFFER_TABLE",
    "PTR_SO_BUFFER_TABLE",
    "PTR_UAV_TABLE",
    "PTR_INTERNAL_GLOBAL_TABLE",
    "PTR_EXTENDED_USER_DATA",
    "PTR_INDIRECT_RESOURCE",
    "PTR_INDIRECT_INTERNAL_RESOURCE",
    "PTR_INDIRECT_UAV",
    "IMM_CONTEXT_BASE",
    "IMM_LDS_ESGS_SIZE",
    "IMM_GLOBAL_OFFSET",
    "IMM_GENERIC_USER_DATA",
};
// DumpUserDataElementPd uses the class as an index into the table. This catches a missing or
// surplus name at build time, but not two names in the wrong order.
static_assert(std::size(kUserDataClasses) == IMM_GENERIC_USER_DATA + 1);

// By bit of the launch mode's flags.
constexpr const char* kLaunchModeFlags[] = {
    "immediateSupport     = TRUE\n",  "srdTableSupport      = TRUE\n",  "immediateSupportExt  = TRUE\n",
    "srdTableSupportExt   = TRUE\n",  "indirectResource     = TRUE;\n", "indirectIntResource  = TRUE;\n",
    "indirectUav          = TRUE;\n", "externalInterface    = TRUE;\n", "sevenDwordImageSRD   = TRUE;\n",
    "isAql                = TRUE;\n",
};

// Prints the raw word, then a line for each known bit that is set, then what is left over. With
// flags 0x405, bits 0 and 2 give immediateSupport and immediateSupportExt, and bit 10 goes to the
// reserved line.
void DumpLaunchMode(const DumpOutput& out, uint32_t flags) {
  if (flags == 0) return;
  DumpPrint(out, "\n; launchModeFlags    = 0x%08X\n", flags);
  // The position in the table is the bit's number, so a new name belongs at the end or at its
  // bit's place.
  for (size_t bit = 0; bit < std::size(kLaunchModeFlags); ++bit)
    if (flags >> bit & 1) DumpPrint(out, "%s", kLaunchModeFlags[bit]);
  // Shifted down by the ten known bits, so the number printed counts from bit 10: flags of 0x400
  // show as 0x00000001.
  const uint32_t reserved = flags >> std::size(kLaunchModeFlags);
  if (reserved != 0) DumpPrint(out, "reserved             = 0x%08X;\n", reserved);
}

// What the element's value means for its class.
void DumpUserDataValue(const DumpOutput& out, const _SC_PD_USER_DATA_ELEMENT& element) {
  const uint32_t value = element.value;
  // Which bits count depends on the class, so the common fields are cut out first and each case
  // uses the ones that apply. For 0x87000010 the slot is 16, the length is 8 dwords and bit 31 is
  // set.
  const uint32_t slot = value & 0xffffff;
  // Seven bits hold the length less one, so 0 stands for one dword and 127 for 128.
  const uint32_t dwords = (value >> 24 & 0x7f) + 1;
  switch (element.dataClass) {
    case IMM_RESOURCE:
    case IMM_SAMPLER:
    case IMM_CONST_BUFFER:
    case IMM_VERTEX_BUFFER:
    case IMM_UAV:
    case IMM_ALU_BOOL32_CONST:
    case IMM_GENERIC_USER_DATA:
      return DumpPrint(out, " %u", slot);
    case IMM_ALU_FLOAT_CONST:
      // Three fields in one word: twelve bits on top, eighteen in the middle and two for the
      // component. The value 0x00300016 prints as "3:5 in z".
      return DumpPrint(out, ", %u:%u in %c", value >> 20, value >> 2 & 0x3ffff, "xyzw"[value & 3]);
    case IMM_KERNEL_ARG:
      // Here the whole word is the offset, with no bits set aside.
      return DumpPrint(out, ", DirectiveOffset=%u", value);
    case PTR_EXTENDED_USER_DATA:
      return DumpPrint(out, ", ReferencedExtUserElements=%u", slot);
    case PTR_INDIRECT_RESOURCE:
    case PTR_INDIRECT_INTERNAL_RESOURCE:
    case PTR_INDIRECT_UAV:
      // Bit 31 tells the two kinds of pointer apart, which is why the length above is masked to
      // seven bits.
      return DumpPrint(out, ", Pointer=%s, Element=%u dwords",
                       value >> 31 ? "4 dword descriptor" : "2 dword address", dwords);
    default:
      // This relies on the order of the enumeration: the table classes lie next to each other
      // between these two. A class outside the range, such as IMM_GWS_BASE, gets no value printed.
      if (element.dataClass >= PTR_RESOURCE_TABLE && element.dataClass <= PTR_INTERNAL_GLOBAL_TABLE)
        DumpPrint(out, ", Element=%u dwords", dwords);
  }
}

// Builds one line from three pieces: the name, the value by DumpUserDataValue, and the registers
// or offsets. Just the last piece ends the line, so nothing may print a line break before it.
void DumpUserDataElementPd(const DumpOutput& out, const _SC_PD_USER_DATA_ELEMENT& element, uint32_t index,
                           bool isExtended) {
  const uint32_t first = element.firstRegister;
  // The low 24 bits are the count. The top byte is a separate number, which the heading of an
  // extended element shows as its first index.
  const uint32_t count = element.registerCount & 0xffffff;
  const char* name =
      element.dataClass < std::size(kUserDataClasses) ? kUserDataClasses[element.dataClass] : "???";
  if (isExtended)
    DumpPrint(out, ";  extUserElements %d[%d] = %s", element.registerCount >> 24, index, name);
  else
    DumpPrint(out, ";  userElements[%d]      = %s", index, name);
  DumpUserDataValue(out, element);
  // One register is printed alone, more as an inclusive range: first 4 and count 4 give s[4:7].
  // Extended elements lie in memory, so the same numbers are dword offsets there.
  if (count == 1)
    DumpPrint(out, isExtended ? ", offset %u dwords\n" : ", s%u\n", first);
  else
    DumpPrint(out, isExtended ? ", offset %u:%u dwords\n" : ", s[%u:%u]\n", first, first + count - 1);
}

// These lines appear for zeros as well, unlike the header size and the usage words.
void DumpRegisters(const DumpOutput& out, const _SC_PD_HWSHADER& shader) {
  DumpPrint(out, "NumVgprs             = %u;\n", shader.NumVgprs);
  DumpPrint(out, "NumSgprs             = %u;\n", shader.NumSgprs);
  DumpPrint(out, "FloatMode            = %u;\n", shader.FloatMode);
  DumpPrint(out, "IeeeMode             = %u;\n", shader.IeeeMode);
  DumpPrint(out, "FlatPtr32            = %u;\n", shader.FlatPtr32);
  DumpPrint(out, "ScratchSize          = %u dwords/thread;\n", shader.ScratchSize);
  DumpPrint(out, "LDSByteSize          = %u bytes/workgroup (compile time only);\n", shader.LDSByteSize);
  DumpPrint(out, "ScratchWaveOffsetReg = s%u;\n", shader.ScratchWaveOffsetReg);
}

// The length is deduced from the array, so one function serves arrays of different sizes. Words of
// zero are skipped while the others keep their own index. The format must take an int and then an
// unsigned number; the cast is there because a size_t doesn't match %d.
template <size_t N>
void DumpUsage(const DumpOutput& out, const char* format, const uint32_t (&words)[N]) {
  for (size_t i = 0; i < N; ++i)
    if (words[i] != 0) DumpPrint(out, format, static_cast<int>(i), words[i]);
}

void DumpResourceUsage(const DumpOutput& out, const _SC_HWSHADER& shader) {
  DumpUsage(out, "; texResourceUsage[%d]     = 0x%08X\n", shader.texResourceUsage);
  DumpUsage(out, "; fetch4ResourceUsage[%d]  = 0x%08X\n", shader.fetch4ResourceUsage);
  DumpUsage(out, "; uavResourceUsage[%d]  = 0x%08X\n", shader.uavResourceUsage);
  DumpUsage(out, "; uavReadOnlyUsage[%d]  = 0x%08X\n", shader.uavReadOnlyUsage);
  // The last two are single masks, not arrays, and are printed even when they are zero.
  DumpPrint(out, "; texSamplerUsage         = 0x%08X\n", shader.texSamplerUsage);
  DumpPrint(out, "; constBufUsage           = 0x%08X\n", shader.constBufUsage);
}

}  // namespace

// The PD fields come first, in the order of the text. The functions for resources and constants
// take shader.head, the part of the record that isn't special to this family.
void DumpCommonShaderDataPd(const DumpOutput& out, const _SC_PD_HWSHADER& shader) {
  DumpPrint(out, "\ncodeLenInByte        = %u bytes;\n", shader.codeLenInByte);
  if (shader.objectHeaderByteSize != 0)
    DumpPrint(out, "objectHeaderByteSize = %u bytes;\n", shader.objectHeaderByteSize);
  DumpLaunchMode(out, shader.launchModeFlags);
  DumpPrint(out, "\nuserElementCount     = %u;\n", shader.userElementCount);
  for (uint32_t i = 0; i < shader.userElementCount; ++i)
    DumpUserDataElementPd(out, shader.userElements[i], i, false);
  DumpPrint(out, "extUserElementCount  = %u;\n", shader.extUserElementCount);
  for (uint32_t i = 0; i < shader.extUserElementCount; ++i)
    DumpUserDataElementPd(out, shader.extUserElements[i], i, true);
  DumpRegisters(out, shader);
  DumpResourceUsage(out, shader.head);
  DumpConstants(out, shader.head);
}

}  // namespace sc
