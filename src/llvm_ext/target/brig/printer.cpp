// The beginning and the end of a module in BRIG.
#include "llvm_ext/target/brig/printer.h"

#include <malloc.h>

#include <sstream>

#include "hsail_asm/brig_io.h"
#include "hsail_asm/disasm.h"
#include "hsail_asm/validator.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/Debug.h"

namespace llvm {

using namespace HSAIL_ASM;

namespace {

constexpr char kPassName[] = "BRIG Container Filler";
constexpr uint16_t kHsailMajor = 0, kHsailMinor = 95;
constexpr uint32_t kLargeProgram = 4 << 20;

// Collects in memory what BrigIO::save writes. Each call appends, so an image that arrives in
// several pieces ends up whole and in order.
class StringWriteAdapter : public WriteAdapter {
 public:
  explicit StringWriteAdapter(std::ostream& errors) : IOAdapter(errors), WriteAdapter(errors) {}
  int write(const void* data, size_t count) override {
    written.append(static_cast<const char*>(data), count);
    return 0;
  }

  std::string written;
};

// Disassembler::run and BrigIO::save both report failure by a nonzero result. Either way the
// product's bytes stay empty, and the messages gathered in the shared error stream go into the
// failure text.
HSAIL::Product writeOut(const BrigContainer& container, bool asText) {
  std::ostringstream text, errors;
  Disassembler disassembler(container);
  disassembler.log(errors);
  StringWriteAdapter image(errors);
  if (asText ? disassembler.run(text) : BrigIO::save(container, FILE_FORMAT_PLAIN, image))
    return {"", "Error: the BRIG container can't be written: " + errors.str() + "\n"};
  return {asText ? text.str() : std::move(image.written), ""};
}

}  // namespace

// An exception must not pass through LLVM's frames.
template <class Step>
void BRIGAsmPrinter::attempt(Step step) {
  try {
    // Once failure_ is set, every later step is skipped, so the first message is the one that is
    // kept. Only SyntaxError is caught here.
    if (failure_.empty()) step();
  } catch (const SyntaxError& error) {
    failure_ = std::string(error.what()) + " Caught exception from libHSAIL\n";
  }
}

// Holds a reference to the optional and not to the printer in it. The code generator keeps its
// pass managers for later modules, but makes a new printer before each run and destroys it
// afterwards, so the printer may be looked up only while a function is being run on.
class BRIGAsmPrinter::Pass : public MachineFunctionPass {
 public:
  explicit Pass(std::optional<BRIGAsmPrinter>& printer) : MachineFunctionPass(ID), printer_(printer) {}
  StringRef getPassName() const override { return kPassName; }
  void getAnalysisUsage(AnalysisUsage& usage) const override {
    usage.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(usage);
  }
  bool runOnMachineFunction(MachineFunction& function) override {
    printer_->attempt([&] { printer_->emitFunction(function); });
    return false;
  }

 private:
  static inline char ID;
  std::optional<BRIGAsmPrinter>& printer_;
};

BRIGAsmPrinter::BRIGAsmPrinter(const Module& module, const HSAILSubtarget& subtarget)
    : module_(module), subtarget_(subtarget) {
  if (subtarget.settings.printBeforeBrig) dbgs() << "*** IR Dump Before " << kPassName << " ***" << module;
  // This must be in place before the prologue, since emitGlobalVariable records each variable's
  // offset in it.
  if (!module.debug_compile_units().empty() && !subtarget.settings.asText)
    debug_.emplace(module, subtarget.settings.is64Bit);
  attempt([&] { emitPrologue(); });
}

FunctionPass* BRIGAsmPrinter::createPass(std::optional<BRIGAsmPrinter>& printer) { return new Pass(printer); }

void BRIGAsmPrinter::emitPrologue() {
  builder_.startProgram();
  builder_.version(kHsailMajor, kHsailMinor,
                   subtarget_.settings.is64Bit ? BRIG_MACHINE_LARGE : BRIG_MACHINE_SMALL, BRIG_PROFILE_FULL);
  builder_.addExtension("kiv:qrn");
  builder_.addExtension("IMAGE");
  // Variables that belong to kernels are left out here. Functions with a body are declared before
  // any body is emitted, so a call may come before the definition of its callee.
  for (const GlobalVariable& variable : module_.globals())
    if (!subtarget_.moduleInfo.variablesOfKernels.count(&variable)) emitGlobalVariable(variable);
  for (const Function& function : module_)
    if (!function.isDeclaration() && !isKernelFunc(function)) declareFunction(function);
}

HSAIL::Product BRIGAsmPrinter::finish() {
  // The machine code of a large function leaves hundreds of megabytes free, in the heap of a thread that
  // nobody else takes memory from.
  if (container_.insts().size() > kLargeProgram) malloc_trim(0);
  attempt([&] {
    builder_.endProgram();
    if (debug_) {
      // The debug information is given the size of the instruction section, so it can be finished
      // only when every function has been emitted.
      const std::vector<uint8_t> object = debug_->finish(container_.insts().size());
      builder_.storeDWARF(object.data(), object.size());
    }
    container_.optimizeOperands();
  });
  // A container that was left half built by an error is neither validated nor written.
  if (!failure_.empty()) return {"", failure_};
  Validator validator(container_);
  if (subtarget_.settings.validate && !validator.validate(Validator::kWholeProgram, /*withItemText=*/true))
    return {"", validator.getErrorMsg() + "\n Brig container validation has failed in BRIGAsmPrinter\n"};
  return writeOut(container_, subtarget_.settings.asText);
}

}  // namespace llvm
