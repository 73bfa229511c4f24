// Operands as text.
#pragma once
#include <string>

#include "ilc/kivil/statement.h"

namespace ilc::kivil {

// Some register files have other prefixes in pixel programs.
std::string textOf(const Destination& operand, bool isPixelProgram);
std::string textOf(const Source& operand, bool isPixelProgram);
// What stands before the destination.
std::string textOfResultModifiers(const Destination& operand);

}  // namespace ilc::kivil
