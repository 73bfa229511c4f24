// Answers in place of what isn't built yet. Each gives way to the real function as soon as there is one.
#include "sc/emit/assembler.h"

#define PENDING __attribute__((weak))

#define SC_CLASS(name, fields, ...)                          \
  PENDING void SCAssembler::SCAssemble##name(fields* inst) { \
    BadInstruction("this class can't be encoded yet", inst); \
  }
#include "sc/ir/inst_classes.def"
#undef SC_CLASS

PENDING void SCBlockHazards::Advance(int) {}
