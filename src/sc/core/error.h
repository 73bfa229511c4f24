#pragma once
#include <cstdint>

#include "sc/client.h"

namespace sc {

// What can end a compile.
enum ErrorCode : int32_t {
  SCERR_NONE = 0,
  SCERR_UNKNOWN = 1,
  SCERR_OUT_OF_MEMORY = 2,
  SCERR_OUT_OF_REGISTERS = 3,
  SCERR_INTERNAL = 4,  // the program's fault or the compiler's
  SCERR_TEXTURE_LIMIT = 5,
  SCERR_LOOP_NESTING = 6,
  SCERR_FLOAT_CONSTANTS = 8,
  SCERR_NO_CONSTANT = 10,  // the client left too few to the compiler
  SCERR_UNKNOWN_CHIP = 12,
  SCERR_BAD_PROGRAM = 13,
  SCERR_IF_NESTING = 14,
  SCERR_NO_LOOP = 16,     // what a loop counts is read outside of loops
  SCERR_NO_DOUBLES = 19,  // nor exports to memory
  SCERR_LDS_LIMIT = 20,
  SCERR_INPUT_REGISTERS = 21,  // the client leaves too few for what the shader is given
  SCERR_UNDEFINED_LITERAL = 25,
  SCERR_UNDEFINED_LABEL = 26,
  SCERR_GDS_LIMIT = 29,
  SCERR_USER_DATA = 30,  // what the shader asks for finds no place in the client's registers and tables
  SCERR_SCRATCH_LIMIT = 32,
  SCERR_UNSUPPORTED_INSTRUCTION = 33,
  SCERR_NO_SUCH_DIRECTIVE = 35,
  SCERR_AMBIGUOUS_LITERAL = 36,
  SCERR_UNDEFINED_LDS = 37,
  SCERR_WAVE_SIZE = 38,
  SCERR_COUNT = 39
};

// The way out of a compile that can't go on. CompilerBase::Error throws it, CompilerBase::CompileBRIG catches
// it. What lies in arenas needs no unwinding; what stands on the stack gets it.
struct CompileError {
  ErrorCode code;
  int32_t value;
};

// The return code that the client sees; it has fewer of them.
_E_SC_RETURNCODE ConvertErrorCode(int32_t error);

}  // namespace sc
