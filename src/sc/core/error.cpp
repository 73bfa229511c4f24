// What the client is told of a failed compile.
#include "sc/core/error.h"

#include <iterator>

namespace sc {
namespace {

// By ErrorCode.
constexpr uint8_t kReturnCodes[] = {0,  1,  2,  20, 5,  6,  7,  8,  9,  10, 5,  11, 12,
                                    4,  13, 14, 5,  15, 16, 17, 18, 19, 21, 5,  5,  22,
                                    23, 24, 25, 5,  5,  26, 27, 28, 5,  29, 30, 31, 32};
// One byte per entry makes the size equal the number of entries, so a new ErrorCode without a row
// here stops the build. A row in the wrong place still compiles: the order has to follow the
// enum's values.
static_assert(sizeof kReturnCodes == SCERR_COUNT);

// Shared by entry 1 of the table and by the fallback for codes beyond its end, so both give the
// same text.
constexpr const char* kUnknownError = "Unknown shader compiler error";

// By return code.
constexpr const char* kMessages[] = {
    "",
    kUnknownError,
    "Shader compiler had memory allocation problem",
    "Failed to initiate the compiler",
    "Likely a problem in input program, however cannot be more specific",
    "May be a problem in input program, or a problem due to SC, however cannot be more specific",
    "More texture stages than hw allows",
    "More loop nesting than hw allows",
    "More boolean const than hw allows",
    "More float const than hw allows",
    "More integer const than hw allows",
    "More tex indirect level than hw allows, for Vintle",
    "Unknown chip",
    "if/brk/continue hw cannot support",
    "Use loop relative indexing on something hw cannot supports",
    "Vertex shader needs a position export",
    "GPGPU, hw cannot provide thread-id",
    "GPGPU, hw cannot support double-fp or memory export",
    "GPGPU, exceed the local data storage limit",
    "Client does not give enough gpr even to hold shader inputs",
    "Not enough gprs to compile the shader",
    "Missing streamout dcls for gs emit stream",
    "Shader refers to undefined literal",
    "There is a call to an undefined label",
    "Func name appears more than once",
    "Macro call should have been expanded",
    "Size of the type of data structure used to hold value too small",
    "Not enough scratch space for spilling",
    "Shader uses an IL instruction not supported on this target",
    "BRIG directive not found",
    "2 different literals defined with the same name and different values",
    "Shader refers to undefined lds id",
    "Shader uses receivelane but dooesn't declare correct wave size",
};

}  // namespace

// Several errors share a code, so the way back is ambiguous: SCERR_INTERNAL, SCERR_NO_CONSTANT and
// SCERR_USER_DATA all become 5. SCERR_OUT_OF_REGISTERS, 3, becomes 20, whose message is "Not
// enough gprs to compile the shader".
_E_SC_RETURNCODE ConvertErrorCode(int32_t error) {
  // The parameter is a plain signed integer, so both ends need a check before it can index the
  // table.
  if (error < 0 || error >= SCERR_COUNT) return E_SC_UNCLEAR;
  return static_cast<_E_SC_RETURNCODE>(kReturnCodes[error]);
}

}  // namespace sc

// Takes a converted return code, not an ErrorCode. The text is a string literal, never null, and
// the caller must not free it.
extern "C" const char* SCGetErrorMessage(uint32_t code) {
  // Code 0 gives an empty string. The table ends at 32, so 33 and above, including a negative
  // number turned unsigned, get the fallback.
  return code < std::size(sc::kMessages) ? sc::kMessages[code] : sc::kUnknownError;
}
