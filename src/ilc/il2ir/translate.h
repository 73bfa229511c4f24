#pragma once
#include "ilc/ir/cfg.h"
#include "ilc/kivil/program_reader.h"

namespace ilc {

// Fills an empty graph with a program, on registers. A program that can't be translated ends the compile. A
// fault that the reader finds on the way comes through as a ProgramFault.
void TranslateProgram(kivil::ProgramReader& program, CFG* cfg);
// The same for a vertex program and one that goes on with its outputs: another vertex program, or a geometry
// program that makes one vertex of each.
void TranslatePair(kivil::ProgramReader& first, kivil::ProgramReader& second, CFG* cfg);

}  // namespace ilc
