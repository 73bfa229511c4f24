// One walk over a program's directives for all of its kernels.
#include "sc/brig/program_outline.h"

#include "hsail_asm/container.h"

namespace sc {

using namespace HSAIL_ASM;
using namespace Brig;

// Sorts a program's top-level directives into lists of offsets in one pass, stepping over the
// bodies of kernels and functions. Declarations of functions enter no list.
ProgramOutline::ProgramOutline(const BrigContainer& program) {
  for (Directive d = *program.directives().begin(); d;) {
    const DirectiveExecutable executable = d;
    if (const DirectiveVariable variable = d) {
      const bool isPlacedByClient =
          variable.segment() == BRIG_SEGMENT_GLOBAL || variable.segment() == BRIG_SEGMENT_READONLY;
      (isPlacedByClient ? usedOnDemand : common).push_back(d.brigOffset());
    } else if (DirectiveVersion(d)) {
      common.push_back(d.brigOffset());
    } else if (DirectiveKernel(d)) {
      // Must come before the test for executables, since kernels are executables too and would
      // land among the functions.
      kernels.push_back(d.brigOffset());
    } else if (executable && !executable.modifier().isDeclaration()) {
      usedOnDemand.push_back(d.brigOffset());
    }
    d = executable ? executable.nextTopLevelDirective() : program.directives().at(d.brigEnd());
  }
}

}  // namespace sc
