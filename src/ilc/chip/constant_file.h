#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// On Dovr and Selk constant registers lie in a file that operations read by themselves. In the IR it is a
// constant buffer with this number.
constexpr int32_t kConstantFile = 32, kConstantRegisters = 256;

inline bool IsConstantFile(const IRInst* buffer) {
  return buffer && buffer->destType == Regcb && buffer->destNumber == kConstantFile;
}

// Some constants only the client knows. The program reads them under their names; here they get registers
// that nobody uses, of those that the client leaves to the program, and the client hears of it.
void AssignNamedConstants(CFG* cfg, _SC_CONSTANTUSAGE free);

}  // namespace ilc
