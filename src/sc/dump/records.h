#pragma once
#include "kcl_shader.h"
#include "sc/dump/output.h"

namespace sc {

// The fields of output records. The records' lengths have been checked.
void DumpVSDataTravo(const DumpOutput& out, const _SC_PD_HWSHADER_VS& shader);  // domain shaders, too
void DumpPSDataTravo(const DumpOutput& out, const _SC_PD_HWSHADER_PS& shader);
void DumpGSDataTravo(const DumpOutput& out, const _SC_PD_HWSHADER_GS& shader);
void DumpHSDataTravo(const DumpOutput& out, const _SC_PD_HWSHADER_HS& shader);
void DumpCSDataTravo(const DumpOutput& out, const _SC_PD_HWSHADER_CS& shader);

// The part that all stages have.
void DumpCommonShaderDataPd(const DumpOutput& out, const _SC_PD_HWSHADER& shader);

void DumpConstants(const DumpOutput& out, const _SC_HWSHADER& shader);
const char* UsageName(uint8_t usage);  // of an input or output

void DumpKivKernelCodeHeader(const DumpOutput& out, const kiv_kernel_code_t& header);

}  // namespace sc
