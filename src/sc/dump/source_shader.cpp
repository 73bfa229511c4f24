// The record that a client hands in with a program of the older road.
#include <iterator>

#include "sc/dump/output.h"
#include "support/text.h"

namespace sc {

using kcl::ShFloatToString;

namespace {

// The place of a stage here is also its index into the counts and lists of the constants.
constexpr const char* kStages[] = {"VS", "PS", "GS"};

// Including the list with SC_OPTION defined turns each option into a string with the SCOption_
// prefix. The names are looked up by option number, so the list's order has to match the
// numbering.
constexpr const char* sc_option_names[] = {
#define SC_OPTION(name) "SCOption_" #name,
#include "kcl_shader_options.def"
#undef SC_OPTION
};
// Catches a differing number of names, but not a differing order.
static_assert(std::size(sc_option_names) == SCOption_COUNT);

// The overloads let the DumpConstants template print a list of any of the three kinds; the
// element's type picks one.
void DumpConstant(const DumpOutput& out, uint32_t number, const SCSourceIntConstant& constant) {
  DumpPrint(out, "SC_SHADERSTATE: i%d = Count(%d), LoopStart(%d), LoopStep(%d)\n", number, constant.count,
            constant.loopStart, constant.loopStep);
}
void DumpConstant(const DumpOutput& out, uint32_t number, uint32_t constant) {
  DumpPrint(out, "SC_SHADERSTATE: b%d = %s\n", number, constant ? "TRUE" : "FALSE");
}
void DumpConstant(const DumpOutput& out, uint32_t number, const SCSourceFloatConstant& constant) {
  DumpPrint(out, "SC_SHADERSTATE: c%d = (%s,%s,%s,%s)\n", number, ShFloatToString(constant.x).c_str(),
            ShFloatToString(constant.y).c_str(), ShFloatToString(constant.z).c_str(),
            ShFloatToString(constant.w).c_str());
}

// How many constants the stages have, then the constants. A heading leaves its line open.
template <class Constants>
void DumpConstants(const DumpOutput& out, const char* kind, const char* heading, const Constants& constants) {
  for (int stage = 0; stage < 3; ++stage)
    DumpPrint(out, "SC_SHADERSTATE: u32Num%s%sConst = %d\n", kind, kStages[stage], constants.counts[stage]);
  for (int stage = 0; stage < 3; ++stage) {
    const auto* list = constants.lists[stage];
    // A stage with a count but no list still has its count printed above.
    if (constants.counts[stage] == 0 || !list) continue;
    DumpPrint(out, "\nSC_SHADERSTATE: *** %s %s Constants", heading, kStages[stage]);
    for (uint32_t i = 0; i < constants.counts[stage]; ++i) DumpConstant(out, i, list[i]);
  }
}

// Prints the set bits of a 256-bit set on one line, such as "name = [0, 5, 37]", and nothing at
// all for an empty set.
void DumpConstantUsage(const DumpOutput& out, const char* name, const _SC_CONSTANTUSAGE& usage) {
  bool isOpen = false;
  for (int constant = 0; constant < 256; ++constant) {
    // Constant 37 is bit 5 of word 1. The % binds tighter than the shift, and the shift tighter
    // than the &.
    if (!(usage.words[constant / 32] >> constant % 32 & 1)) continue;
    if (isOpen)
      DumpPrint(out, ", %d", constant);
    else
      DumpPrint(out, "%s = [%d", name, constant);
    isOpen = true;
  }
  if (isOpen) DumpPrint(out, "]\n");
}

void DumpOptions(const DumpOutput& out, const uint32_t* words) {
  for (int word = 0; word < 4; ++word) {
    DumpPrint(out, "u32SCOptions[%d] = 0x%08X", word, words[word]);
    // Word 1 stands for options 32 to 63. The second bound keeps the last word from reading past
    // the names.
    for (int option = 32 * word; option < 32 * word + 32 && option < SCOption_COUNT; ++option)
      if (SCGetSCOption(words, option)) DumpPrint(out, " %s", sc_option_names[option]);
    DumpPrint(out, "\n");
  }
}

}  // namespace

void DumpSrcShaderData(void* user, const _SC_SRCSHADER* shader, DumpPrintFunc print) {
  if (!print || !shader) return;
  const DumpOutput out = {user, print};
  // Turning floats into text can take memory. If that runs out, the lines printed so far stay and
  // a message follows.
  DumpGuarded(out, [&] {
    DumpPrint(out, "; ------------- SC_SRCSHADER Dump ------------------\n");
    DumpConstants(out, "Int", "Integer", shader->intConstants);
    DumpConstants(out, "Bool", "Bool", shader->boolConstants);
    DumpConstants(out, "Float", "Float", shader->floatConstants);
    DumpConstantUsage(out, "fConstantsAvailable", shader->fConstantsAvailable);
    DumpConstantUsage(out, "iConstantsAvailable", shader->iConstantsAvailable);
    DumpConstantUsage(out, "bConstantsAvailable", shader->bConstantsAvailable);
    DumpOptions(out, shader->u32SCOptions);
  });
}

}  // namespace sc
