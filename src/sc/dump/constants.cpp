// The constants that a shader reads, defines or has got from the compiler, on all chips.
#include "sc/dump/records.h"
#include "support/bytes.h"

namespace sc {
namespace {

// Walks the masks word by word and prints the words that aren't zero, so the kinds appear side by
// side for each range of 32 constants. Word 2 covers constants 64 to 95, and eight words cover
// 256.
void DumpConstantUsage(const DumpOutput& out, const _SC_HWSHADER& shader) {
  const struct {
    const char* format;
    // A reference, so the table doesn't copy the masks out of the record.
    const _SC_CONSTANTUSAGE& usage;
  } kinds[] = {{";bConstantUsage[b%d to b%d]  = 0x%08X\n", shader.bConstantUsage},
               {";iConstantUsage[i%d to i%d]  = 0x%08X\n", shader.iConstantUsage},
               {";fConstantUsage[c%d to c%d]  = 0x%08X\n", shader.fConstantUsage},
               {";fArrayConstantUsage[c%d to c%d]  = 0x%08X\n", shader.fArrayConstantUsage}};
  for (int word = 0; word < 8; ++word)
    for (const auto& [format, usage] : kinds)
      if (usage.words[word] != 0) DumpPrint(out, format, 32 * word, 32 * word + 31, usage.words[word]);
}

// Reads the bits as a float instead of converting the number: 0x3F800000 gives 1. The result is a
// double because %g takes one.
double AsFloat(uint32_t bits) { return kcl::loadAs<float>(&bits); }

// The record has lists of floats, integers and booleans.
void DumpDefinedConstants(const DumpOutput& out, const _SC_HWSHADER& shader) {
  // The kind selects both the count and the list, 0 for floats, 1 for integers and 2 for booleans.
  // An empty list prints no heading either.
  const auto dump = [&](int kind, const char* heading, auto print) {
    const uint32_t count = shader.definedConstantCounts[kind];
    if (count != 0) DumpPrint(out, "%s", heading);
    for (uint32_t i = 0; i < count; ++i) print(shader.definedConstants[kind][i]);
  };
  dump(0, ";Def'ed float constants:\n", [&](const SCDefinedConstant& c) {
    DumpPrint(out, ";  c[%d] = (%g, %g, %g, %g)\n", c.number, AsFloat(c.x), AsFloat(c.y), AsFloat(c.z),
              AsFloat(c.w));
  });
  // Integers show three components, where floats show four and booleans one.
  dump(1, ";Def'ed int constants:\n", [&](const SCDefinedConstant& c) {
    DumpPrint(out, ";  i[%d] = (0x%08X, 0x%08X, 0x%08X)\n", c.number, c.x, c.y, c.z);
  });
  dump(2, ";Def'ed int constants:\n",
       [&](const SCDefinedConstant& c) {  // booleans have no heading of their own
         DumpPrint(out, ";  b[%d] = 0x%08X\n", c.number, c.x);
       });
}

// Uses the same numbering of kinds as DumpDefinedConstants, and takes the register letter from
// "cib" by it.
void DumpInternalConstants(const DumpOutput& out, const _SC_HWSHADER& shader) {
  constexpr const char* kKinds[] = {"float", "int", "bool"};
  for (int kind = 0; kind < 3; ++kind) {
    const uint32_t count = shader.internalConstantCounts[kind];
    if (count != 0) DumpPrint(out, ";Internal %s constants:\n", kKinds[kind]);
    for (uint32_t i = 0; i < count; ++i) {
      const SCInternalConstant& c = shader.internalConstants[kind][i];
      // The line stays open, since the value at its end is printed differently by kind.
      DumpPrint(out, ";  %c[%d] = comp: %d, src_type: %d, src_num: %d, ", "cib"[kind], c.number, c.component,
                c.sourceType, c.sourceNumber);
      // Just the float kind has its bits read as a float; the others show the raw word.
      if (kind == 0)
        DumpPrint(out, "src_val: %g\n", AsFloat(c.value));
      else
        DumpPrint(out, "src_val: 0x%08X\n", c.value);
    }
  }
}

}  // namespace

void DumpConstants(const DumpOutput& out, const _SC_HWSHADER& shader) {
  DumpConstantUsage(out, shader);
  DumpDefinedConstants(out, shader);
  DumpInternalConstants(out, shader);
}

}  // namespace sc
