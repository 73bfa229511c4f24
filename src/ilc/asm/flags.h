#pragma once

namespace ilc {

enum AsmFlag : int {
  ASMFLAG_MERGE_CLAUSES = 125,  // ALU clauses without anything between them
};

}  // namespace ilc
