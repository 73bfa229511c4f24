#pragma once
#include <string>
#include <vector>

// From an LLVM module to HSAIL: all that the frame sees of the target.
namespace llvm {
class Module;

namespace HSAIL {

enum class OptimizeForTargetArch { GENERIC, PD };

// Everything that steers one code generation.
struct Settings {
  bool is64Bit = true;
  unsigned optLevel = 2;  // 0 to 3
  bool asText = false;    // HSAIL text in place of a BRIG image
  std::string deviceName = "generic";

  bool lessPreciseMad = false;
  bool preciseQuotients = false;  // of floats, correctly rounded
  bool unsafeMath = false;
  bool noInfinities = false;
  bool noNaNs = false;

  // These have options of LLVM's kind, with their meanings in options.cpp.
  bool experimental = false;
  bool spirMetadata = false;
  OptimizeForTargetArch optimizeFor = OptimizeForTargetArch::PD;
  bool qrnMinMax = true;
  bool branchAnalysis = true;
  bool branchReversal = true;
  int pressureLimit32 = 24;
  int pressureLimit64 = 18;
  bool loopShaping = true;
  bool loopConditionSimplification = true;
  bool loopExitUnification = true;
  unsigned maxLoopExitsToUnify = 5;
  bool uniformOperations = true;
  bool uniformNonConstant = false;
  bool deadStoreElimination = true;
  bool vectorAccesses = true;
  bool moveKernargs = true;
  bool resizeLocalPointers = true;
  bool validate = true;
  bool printBeforeBrig = false;
};

// The settings that LLVM's options and the environment give now. The caller keeps the options from changing.
Settings settingsFromOptions();

// The words for LLVM's options by which the environment steers the scheduler.
std::vector<std::string> schedulerOverrides();

struct Product {
  std::string bytes;    // the BRIG image or the text
  std::string failure;  // why there are none, in lines for the build log
};

// The module must be valid. It is of no further use afterwards.
Product generateCode(Module& module, const Settings& settings);

}  // namespace HSAIL
}  // namespace llvm
