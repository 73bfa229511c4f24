#pragma once
#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>

// The build options that the library understands.
namespace kiv::option {

enum Type : uint8_t { Boolean, Integer, Text };

// How an option is written. Those that take a value combine the places where it may stand.
enum Syntax : uint8_t {
  Switch = 0,         // -name
  FSwitch = 1 << 0,   // -fname, -fno-name
  MSwitch = 1 << 1,   // -mname, -mno-name
  Joined = 1 << 2,    // -nameVALUE
  Equals = 1 << 3,    // -name=VALUE
  Space = 1 << 4,     // -name VALUE
  Optional = 1 << 5,  // the value may be left out
};

// The summary of options has three levels. Each lists the options of those before it as well.
enum Level : uint8_t { Public, Support, All };

enum Use : uint8_t {
  Stored = 1 << 0,       // has a value in the option record
  Alias = 1 << 1,        // sets other options instead
  FrontEnd = 1 << 2,     // is handed to the front end as it stands
  ProgramLink = 1 << 3,  // allowed when a program is linked
  LibraryLink = 1 << 4,  // allowed when a library is linked
  Unread = 1 << 5,       // is only taken, as runtimes hand it over: nothing depends on it
};

struct OptionDescriptor {
  const char* name;  // after one dash
  Type type;
  uint8_t syntax;
  Level level;
  const char* help;
  uint8_t use = Stored;
  uint32_t initial = 0;  // of a boolean or an integer
  uint32_t maximum = 0;  // of an integer
  const char* initialText = nullptr;
  const char* longName = nullptr;  // after two dashes
};

inline constexpr OptionDescriptor optionTable[] = {
    {"cl-single-precision-constant", Boolean, Switch, Public,
     "Treat double precision floating-point constants as single precision"},
    {"cl-denorms-are-zero", Boolean, Switch, Public, "Allow denormalized numbers to be flushed to zero",
     Stored | ProgramLink | Unread},
    {"cl-opt-disable", Boolean, Switch, Public, "Disable optimization (equivalent to -O0)", Alias},
    {"cl-strict-aliasing", Boolean, Switch, Public, "Assume the strictest aliasing rules", Stored | Unread},
    {"cl-mad-enable", Boolean, Switch, Public,
     "Allow a * b + c to be replaced by a mad with reduced accuracy"},
    {"cl-no-signed-zeros", Boolean, Switch, Public, "Ignore the sign of zero", Stored | ProgramLink},
    {"cl-unsafe-math-optimizations", Boolean, Switch, Public,
     "Allow optimizations that may violate IEEE 754 and assume valid operands", Stored | ProgramLink},
    {"cl-finite-math-only", Boolean, Switch, Public,
     "Assume that no operand and no result is a NaN or an infinity", Stored | ProgramLink},
    {"cl-fast-relaxed-math", Boolean, Switch, Public,
     "Equivalent to -cl-finite-math-only -cl-unsafe-math-optimizations", Stored | ProgramLink},
    {"cl-fp32-correctly-rounded-divide-sqrt", Boolean, Switch, Public,
     "Round single precision divide and sqrt correctly"},
    {"w", Boolean, Switch, Public, "Suppress all warnings"},
    {"Werror", Boolean, Switch, Public, "Treat warnings as errors"},
    {"cl-std", Text, Equals, Public, "CL version supported", Stored, 0, 0, "CL1.2"},
    {"spir-std", Text, Equals, Public, "SPIR version supported", Stored | Unread, 0, 0, "1.2"},
    {"D", Text, Joined | Space, Public, "Predefine name as macro", FrontEnd},
    {"cl-kernel-arg-info", Boolean, Switch, Public, "Store information about kernel arguments",
     Stored | Unread},
    {"cl-internal-kernel", Boolean, Switch, Support, "Compile a kernel of the runtime's own"},
    {"I", Text, Joined | Space, Public, "Add directroy dir for header file search", FrontEnd},
    {"create-library", Boolean, Switch, Public, "Link a library of compiled binaries", Stored | LibraryLink},
    {"enable-link-options", Boolean, Switch, Public,
     "Allow the options of a program link to change the library's behaviour", Stored | LibraryLink | Unread},
    {"h", Text, Optional | Equals, Support, "Show a description of options", Stored, 0, 0, nullptr, "help"},
    {"g", Boolean, Switch, Public, "Generate debug information"},
    {"alias", Boolean, FSwitch, Support, "Enable alias analysis", Stored | Unread},
    {"m64", Boolean, Switch, Support, "Generate code for 64-bit pointers"},
    {"m32", Boolean, Switch, Support, "Generate code for 32-bit pointers", Alias},
    {"per-pointer-uav", Boolean, FSwitch, Public, "Use a UAV for each pointer", Stored | Unread},
    {"bin-source", Boolean, FSwitch, Support, "Keep the source in the binary"},
    {"only-bin-source", Boolean, FSwitch, Support, "Keep nothing but the source in the binary",
     Stored | Unread},
    {"bin-llvmir", Boolean, FSwitch, Support, "Keep the LLVM IR in the binary", Stored, 1},
    {"bin-spir", Boolean, FSwitch, Support, "Keep SPIR in the binary", Stored, 1},
    {"bin-cg", Boolean, FSwitch, Support, "Keep the output of the code generator in the binary", Stored, 1},
    {"bin-kivil", Boolean, FSwitch, Support, "Keep KIVIL in the binary"},
    {"bin-hsail", Boolean, FSwitch, All, "Keep HSAIL in the binary"},
    {"bin-exe", Boolean, FSwitch, Support, "Keep the executable in the binary", Stored, 1},
    {"bin-bif30", Boolean, FSwitch, Public, "Write the binary in the BIF 3.0 layout", Stored | Unread},
    {"bin-as", Boolean, FSwitch, Support, "Keep the x86 assembly in the binary"},
    {"bin-disasm", Boolean, FSwitch, Support, "Keep the disassembly in the binary"},
    {"bin-encrypt", Boolean, FSwitch, Public, "Write an encrypted binary", Stored | Unread},
    {"bin-gpu64", Boolean, FSwitch, All, "Write a 64-bit binary for the GPU", Stored | Unread},
    {"debug-linker", Boolean, FSwitch, All, "Debug the linker", Stored | Unread},
    {"Wf,", Text, Joined, Support, "Pass the comma-separated options to the front end"},
    {"x", Text, Space, Public, "-x clc|clc++|spir"},
    {"Wb,", Text, Joined, Support, "Pass the comma-separated options to the back end"},
    {"O", Integer, Optional | Joined, Public,
     "Set optimization level to <number>(0|1|2|3|4|5(-Os equivalent))", Stored, 3, 5},
    {"srt", Integer, Equals, Support, "Size up to which aggregates are replaced by scalars", Stored | Unread,
     128, (1 << 30) - 1, nullptr, "sr-threshold"},
    {"apt", Integer, Equals, Support, "Size up to which private arrays are promoted", Stored | Unread, 3,
     (1 << 30) - 1, nullptr, "ap-threshold"},
    {"unroll-count", Integer, Equals, Support,
     "Unroll loops this many times; 0 leaves the choice to the compiler", Stored | Unread, 0, (1 << 30) - 1},
    {"unroll-threshold", Integer, Equals, Support, "Size up to which loops are unrolled", Stored | Unread,
     100, (1 << 30) - 1},
    {"unroll-allow-partial", Boolean, Switch, Support, "Allow loops to be unrolled in part", Stored | Unread,
     1},
    {"licm", Boolean, Equals, Support, "Enable loop-invariant code motion", Stored, 1},
    {"mem2reg", Boolean, Equals, Support, "Enable the promotion of memory to registers", Stored | Unread, 1},
    {"aa", Boolean, Equals, Support, "Enable alias analysis in the optimizer", Stored | Unread, 1},
    {"ebb", Boolean, Equals, Support, "Enable extended basic blocks", Stored | Unread, 1},
    {"bfo", Boolean, Equals, Support, "Enable the optimization of bit fields", Stored | Unread, 1},
    {"image-support", Boolean, MSwitch, Support, "Support images", Stored, 1},
    {"fast-fma", Boolean, MSwitch, Support, "Assume that double precision fma is fast"},
    {"fast-fmaf", Boolean, MSwitch, Support, "Assume that single precision fma is fast"},
    {"memcombine-max-vec-gen", Integer, Equals, Support,
     "Maximum width (#bytes) of vector loads/stores generated by memory\n\t    access combining. Set it to 1 "
     "to disable memory access combining.",
     Stored, 64, UINT32_MAX},
    {"SRAE-threshold", Integer, Equals, Support,
     "Maximum size of the local array element aggregrates that\n\t     will be scalar replaced.", Stored,
     1024, UINT32_MAX},
    {"liveness", Boolean, Equals, Support, "Enable liveness analysis", Stored, 1},
    {"prt-opt-liveness", Boolean, Equals, Support, "Print the result of liveness analysis"},
    {"wgs", Text, Equals, Support, "Work group size (ie 256,1,1)."},
    {"buildlog", Text, Equals, Support, "Write the build log into this file", Stored | Unread},
    {"fdiv2fmul", Boolean, Equals, Support, "Replace divisions by a constant with multiplications", Stored,
     1},
    {"stack-alignment", Integer, Equals, Support, "Alignment of the stack in bytes", Stored | Unread, 64,
     UINT32_MAX},
    {"slc", Boolean, Equals, Support, "Simplify calls of library functions", Stored, 1, 0, nullptr,
     "simplifylibcall"},
    {"inline", Boolean, FSwitch, All, "Enable inlining", Stored, 1},
    {"sc-keep-calls", Boolean, FSwitch, Support, "Keep function calls in the shader compiler",
     Stored | Unread},
    {"sc-selective-inline", Boolean, FSwitch, Support, "Let the shader compiler choose what to inline",
     Stored | Unread, 1},
    {"user-no-inline", Boolean, FSwitch, Support, "Honour noinline attributes in the program",
     Stored | ProgramLink | Unread, 1},
    {"lib-no-inline", Boolean, FSwitch, Support, "Honour noinline attributes in the library",
     Stored | ProgramLink | Unread, 1},
    {"ilcth", Integer, Equals, Support, "Cost up to which calls are inlined", Stored | ProgramLink | Unread,
     1000, UINT32_MAX, nullptr, "inline-cost-threshold"},
    {"ilsth", Integer, Equals, Support, "Size up to which functions are inlined",
     Stored | ProgramLink | Unread, 200, UINT32_MAX, nullptr, "inline-size-threshold"},
    {"ilkth", Integer, Equals, Support, "Size up to which kernels grow by inlining",
     Stored | ProgramLink | Unread, 800000, UINT32_MAX, nullptr, "inline-kernel-size-threshold"},
    {"def-res-id", Boolean, FSwitch, Support, "Use the default resource id", Stored | ProgramLink | Unread,
     1},
    {"stack-uav", Boolean, FSwitch, Support, "Use a UAV for the stack", Stored | ProgramLink | Unread},
    {"use-debugil", Boolean, Switch, Support, "Use the debug information of the binary", Stored | Unread},
    {"kernel", Text, Equals, Support, "Name of the kernel to compile"},
    {"just-kernel", Text, Equals, Support, "Compile this kernel only"},
    {"enable-dump", Boolean, FSwitch, Support, "Enable dump files", Stored, 1},
    {"dump-prefix", Text, Equals, Support, "Prefix of dump file names", Stored, 0, 0, "_temp"},
    {"dump-flags", Integer, Equals, Support, "Dump files to write, a bit for each kind", Stored, 0,
     UINT32_MAX},
    {"save-temps", Text, Optional | Equals, Public, "Store temporary files in the current directory", Alias},
    {"save-temps-all", Text, Optional | Equals, All, "Store all temporary files in the current directory",
     Alias},
    {"o", Text, Space, Support, "Store the binary into file with prefix 'prefix'", Alias},
    {"cl", Text, Optional | Equals, Support,
     "Specify the CL library(without extension) to load and run compiler library from.", LibraryLink | Unread,
     0, 0, nullptr, "--load-cl-dll"},
    {"fe", Text, Optional | Equals, Support, "Specify the front-end library(without extension) to load.",
     LibraryLink | Unread, 0, 0, nullptr, "--load-fe-dll"},
    {"use-opt", Text, Optional | Equals, Support, "Specify the optimizer library(without extension) to load.",
     ProgramLink | Unread, 0, 0, nullptr, "--load-opt-dll"},
    {"use-link", Text, Optional | Equals, Support, "Specify the linker library(without extension) to load.",
     ProgramLink | Unread, 0, 0, nullptr, "--load-link-dll"},
    {"cg", Text, Optional | Equals, Support, "Specify the code-generator library(without extension) to load.",
     LibraryLink | Unread, 0, 0, nullptr, "--load-cg-dll"},
    {"be", Text, Optional | Equals, Support, "Specify the back-end library(without extension) to load.",
     LibraryLink | Unread, 0, 0, nullptr, "--load-be-dll"},
    {"-sc", Text, Optional | Equals, Support,
     "Specify the shader-compiler library(without extension) to load.", FrontEnd, 0, 0, nullptr,
     "--load-sc-dll"},
    {"use-jit", Boolean, FSwitch, Public, "Use just-in-time compilation on the CPU"},
    {"force-jit", Boolean, FSwitch, Public, "Use just-in-time compilation even when debugging"},
    {"time", Boolean, Switch, Support, "Report the time that each phase takes"},
    {"force-llvm", Boolean, FSwitch, Support, "Force the use of LLVM", Stored | Unread},
    {"disable-avx", Boolean, FSwitch, Public, "Don't use AVX instructions", Stored | Unread},
    {"mad-enable", Boolean, FSwitch, Support, "Use mad instructions"},
    {"fma-enable", Boolean, FSwitch, Public, "Use fma instructions", Stored | Unread},
    {"fuse-native", Text, Optional | Equals, Public,
     "Replace these math functions with their native versions"},
    {"wg-level", Boolean, FSwitch, All, "Execute whole work-groups on the CPU", Stored, 1},
    {"verify-hwspir", Boolean, Switch, Support, "Verify SPIR against the rules of the device",
     Stored | Unread},
    {"verify-lwspir", Boolean, Switch, Support, "Verify SPIR against the rules of the specification",
     Stored | Unread},
    {"sc-dev-format", Boolean, Switch, All, "Use the shader compiler's development format", Stored | Unread},
    {"aa-for-barrier", Boolean, FSwitch, All, "Use alias analysis for barriers", Stored | Unread, 1},
    {"limit-vector-registers", Integer, Equals, Support, "Maximum number of vector registers; 0: no limit",
     Stored, 0, UINT32_MAX},
    {"limit-scalar-registers", Integer, Equals, Support, "Maximum number of scalar registers; 0: no limit",
     Stored, 0, UINT32_MAX},
    {"workaround-QXT731845", Boolean, Equals, Support,
     "Work around a scalar-register fault of Brimmel and Zeltra", Stored, 1},
};
inline constexpr size_t optionCount = sizeof optionTable / sizeof optionTable[0];

// The option's place in the table. A name that isn't there is a mistake of the caller.
constexpr size_t optionIndex(std::string_view name) {
  for (size_t i = 0; i < optionCount; ++i)
    if (name == optionTable[i].name) return i;
  throw std::logic_error("no such option");
}

// The text that "-h" asks for.
std::string describeOptions(Level level);

}  // namespace kiv::option
