#pragma once
#include <string>

#include "hsail_asm/container.h"
#include "kcl.h"

// The BRIG in a binary, and the way over its items.
namespace kivcl {

// Calls `visit` with every item of the section, in order; `visit` returns false to stop. Gives false, before
// any call, when the items' sizes don't lead to the section's end.
template <class Section, class Visit>
bool walkItems(const Section& section, Visit visit) {
  if (!section.isWellFormed()) return false;
  for (const auto item : section)
    if (!visit(item)) break;
  return true;
}

// Where a binary keeps a section of BRIG.
struct BrigSymbol {
  kclSection section;
  std::string name;
};
BrigSymbol brigSymbol(HSAIL_ASM::BrigSectionId section);

// A section of BRIG as the binary holds it: null and 0 when it doesn't.
HSAIL_ASM::BrigContainer::Bytes storedBrigSection(kclCompiler* compiler, kclBinary* binary,
                                                  HSAIL_ASM::BrigSectionId section);

// The program that a binary holds, in the binary's own memory and without its debug information.
class StoredBrig {
 public:
  StoredBrig(kclCompiler* compiler, kclBinary* binary);

  // False when the binary lacks one of the program's sections.
  bool isComplete() const;
  const HSAIL_ASM::BrigContainer& program() const { return program_; }

 private:
  HSAIL_ASM::BrigContainer program_;
};

}  // namespace kivcl
