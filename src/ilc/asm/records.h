#pragma once
#include "ilc/asm/machine_assembler.h"
#include "kcl_shader_dovr.h"

namespace ilc {

// What the records of all stages have.
uint32_t ResourcesOf(const AssembledProgram& program, const CFG* cfg);  // SQ_PGM_RESOURCES
uint32_t FloatModesOf(const CFG* cfg);                                  // SQ_PGM_RESOURCES_2
void DescribeUavs(const AssembledProgram& program, const CFG* cfg, SCMarbUavs* uavs);

// The record of a vertex, geometry or pixel program, apart from what all programs have.
void DescribeStage(const AssembledProgram& program, CFG* cfg, _SC_HWSHADER* record);

}  // namespace ilc
