#pragma once
#include <iosfwd>

#include "hsail_asm/container.h"

// BRIG as it is stored: each item with its place, kind and fields. For the developer who looks for what is
// wrong with a program; damaged items are passed over, and the walk of a section ends where a size leads
// nowhere.
namespace HSAIL_ASM {

void dump(const BrigContainer& container, std::ostream& out);
void dump(const BrigContainer& container);  // to the standard output

void dumpItem(std::ostream& out, const Directive& directive);
void dumpItem(std::ostream& out, const Inst& inst);
void dumpItem(std::ostream& out, const Operand& operand);

}  // namespace HSAIL_ASM
