/* Lists the chips that the shader compiler knows: the first revision of each in its family. */
#include <kcl_shader_compiler.h>

int main(void) {
  SCExportTable sc;
  if (SCCheckCompatibility(SC_INTERFACE_VERSION, sizeof sc) != E_SC_OK) return 1;
  if (SCGetExportFunctions(&sc) != E_SC_OK) return 1;
  for (uint32_t family = 0; family < 256; ++family) {
    uint32_t latest = E_SC_INSTRUCTION_SET_UNKNOWN;
    for (uint32_t revision = 0; revision < 256; ++revision) {
      const uint32_t set = sc.getInstructionSet(family, revision);
      if (set != latest) printf("family %u, revision %u: instruction set %u\n", family, revision, set);
      latest = set;
    }
  }
  return 0;
}
