#pragma once
#include <optional>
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

// A section of BRIG as the binary holds it: null and 0 when it doesn't.
HSAIL_ASM::BrigContainer::Bytes storedBrigSection(kclCompiler* compiler, kclBinary* binary,
                                                  HSAIL_ASM::BrigSectionId section);

// The program that a binary holds. It lies in the binary, which must stay as it is meanwhile, or outlive all
// uses: what a binary gives out stays valid.
class StoredBrig {
 public:
  StoredBrig(kclCompiler* compiler, kclBinary* binary);

  // False when the binary lacks one of the four sections that make a program. That of the debug information
  // may be missing.
  bool isComplete() const;
  const HSAIL_ASM::BrigContainer& program() const { return program_; }

 private:
  HSAIL_ASM::BrigContainer program_;
};

}  // namespace kivcl
