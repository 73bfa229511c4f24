#include "finalizer/hsail_stage.h"

#include <malloc.h>

#include <algorithm>
#include <sstream>
#include <vector>

#include "finalizer/brig_walk.h"
#include "finalizer/kernel_metadata.h"
#include "finalizer/metadata.h"
#include "finalizer/sc_compile.h"
#include "frame/bif/bif.h"
#include "frame/log.h"
#include "frame/options.h"
#include "frame/records.h"
#include "frame/stage.h"
#include "hsail_asm/brig_io.h"
#include "hsail_asm/disasm.h"
#include "hsail_asm/validator.h"

// From the BRIG in a binary to each kernel's device code.
namespace kivcl::HSAIL {
namespace {

using namespace HSAIL_ASM;

// Empty when the program is damaged.
std::string textOf(const BrigContainer& program) {
  std::ostringstream text;
  text.exceptions(std::ios::badbit);  // a stream would hide that memory ran out
  std::ostringstream problems;
  Disassembler disassembler(program);
  disassembler.log(problems);
  return disassembler.run(text) == 0 ? text.str() : "";
}

// Which kernels to compile: all, or the first of some name. Front ends put a kernel's name between words of
// theirs.
class KernelFilter {
 public:
  explicit KernelFilter(const char* name) : name_(name ? name : "main") {}
  bool selectsAll() const { return name_ == "main"; }
  bool selects(std::string_view kernel) const {
    return selectsAll() || kernel == name_ || kernel == "&__OpenCL_" + name_ + "_kernel" ||
           kernel == "&__AMP_" + name_ + "_kernel";
  }

 private:
  std::string name_;
};

bool fail(const CompilerStage& stage, const std::string& message) {
  kcl::appendLogToCL(stage.compiler, message);
  return false;
}

// The line that says what is wrong with a program; empty when nothing is.
std::string faultOf(const BrigContainer& program) {
  Validator validator(program);
  return validator.validate() ? "" : validator.getErrorMsg() + "\n";
}

// ---- one kernel after the other ----

class Finalizer {
 public:
  Finalizer(CompilerStage& stage, const BrigContainer& program, size_t kernelCount)
      : stage_(stage),
        program_(program),
        kernelCount_(kernelCount),
        sc_(stage.compiler, stage.binary),
        isDebug_(stage.options && stage.options->boolean("g")),
        level_(stage.options && stage.options->integer("O") == 0 ? 0 : -1) {
    sc_.keepToOneProgram();
  }

  bool finalize(const DirectiveKernel& kernel);

 private:
  void dump();
  std::string symbolName(kcl::oclBIFSymbolID kind) const;
  bool store(kcl::oclBIFSymbolID kind, const void* data, size_t size) const;
  void forget(kcl::oclBIFSymbolID kind) const;
  bool storeCode();
  void forgetCode() const;
  bool storeMetadata(const DirectiveKernel& kernel) const;

  CompilerStage& stage_;
  const BrigContainer& program_;
  const size_t kernelCount_;
  size_t dumpCount_ = 0;
  scCompilePD sc_;
  const bool isDebug_;
  const scCompilePD::OptLevel level_;
  std::string name_;  // of the kernel in work
};

bool Finalizer::finalize(const DirectiveKernel& kernel) {
  name_ = kernel.name();
  if (!sc_.Finalize(program_, kernel.brigOffset(), level_, isDebug_)) {
    // The shader compiler tells only that a program is wrong, not why.
    return fail(stage_,
                faultOf(program_) + sc_.BuildLog() + ".\nError compiling program for kernel " + name_ + ".");
  }
  dump();
  if (!storeMetadata(kernel)) return false;
  if (kcl::checkFlag(kcl::kclutGetCaps(stage_.binary), KCL_CAP_KEEP_EXE)) return storeCode();
  forgetCode();
  return true;
}

void Finalizer::dump() {
  if (!wantsISADump(stage_)) return;
  const std::string root = stage_.options ? stage_.options->dumpFileRoot : "";
  dumpISA(stage_, root + "_" + name_, sc_.Disassemble(), dumpCount_++, kernelCount_);
}

std::string Finalizer::symbolName(kcl::oclBIFSymbolID kind) const {
  const kcl::oclBIFSymbolStruct& symbol = kcl::bifSymbol(kind);
  // The kernels' debug data share a row with that of the program, which has the prefix.
  return kind == kcl::BIF_SYMBOL_DEBUG_DATA ? std::string(symbol.suffix) + name_ : symbol.name(name_);
}

bool Finalizer::store(kcl::oclBIFSymbolID kind, const void* data, size_t size) const {
  return stage_.compiler->cl.insertSymbol(stage_.compiler, stage_.binary, data, size,
                                          kcl::bifSymbol(kind).gpuSection,
                                          symbolName(kind).c_str()) == KCL_SUCCESS;
}

void Finalizer::forget(kcl::oclBIFSymbolID kind) const {
  stage_.compiler->cl.removeSymbol(stage_.compiler, stage_.binary, kcl::bifSymbol(kind).gpuSection,
                                   symbolName(kind).c_str());
}

// Of an earlier compile, with all that describes it.
void Finalizer::forgetCode() const {
  for (const kcl::oclBIFSymbolID kind : {kcl::BIF_SYMBOL_ISA_BINARY, kcl::BIF_SYMBOL_ISA_METADATA,
                                         kcl::BIF_SYMBOL_DEBUG_DATA, kcl::BIF_SYMBOL_ISA_TEXT})
    forget(kind);
}

bool Finalizer::storeCode() {
  const std::vector<uint8_t> code = sc_.getBinary();
  forgetCode();
  if (!store(kcl::BIF_SYMBOL_ISA_BINARY, code.data(), code.size()))
    return fail(stage_, "Error inserting EXE binary into ELF for " + name_ + ".");
  const auto options = sc_.getMetadata();
  if (!store(kcl::BIF_SYMBOL_ISA_METADATA, options.data(), sizeof options))
    return fail(stage_, "Error inserting EXE metadata into ELF for " + name_ + ".");
  if (!isDebug_) return true;
  const std::vector<uint8_t> debugData = sc_.getDebugBinary();
  return (!debugData.empty() && store(kcl::BIF_SYMBOL_DEBUG_DATA, debugData.data(), debugData.size())) ||
         fail(stage_, "Error inserting debug data into ELF for " + name_ + ".");
}

// Code generators write what a runtime asks about a kernel into the program, and it is stored by now, without
// the kernel's name, unless the program came as BRIG. For other programs it follows from the kernel, anew
// each time.
bool Finalizer::storeMetadata(const DirectiveKernel& kernel) const {
  const kcl::oclBIFSymbolStruct& symbol = kcl::bifSymbol(kcl::BIF_SYMBOL_KERNEL_METADATA);
  size_t size = 0;
  kclError error = KCL_SUCCESS;
  const void* data = stage_.compiler->cl.extractSymbol(stage_.compiler, stage_.binary, &size,
                                                       symbol.gpuSection, symbol.name(name_).c_str(), &error);
  if (error == KCL_ERROR_MEMORY) throw std::bad_alloc();
  const auto stored = kcl::deserializeCLMetadata(data, data ? size : 0);
  if (stored && stored->kernelName != name_) return true;
  if (const std::optional<bool> inserted = insertMetadata(stage_, kernel)) return *inserted;
  const kclTargetInfo& target = stage_.binary->target;
  const std::vector<uint8_t> record =
      serializeMetadata(target, describeKernel(target, kernel, sc_.kernelCode()));
  return store(kcl::BIF_SYMBOL_KERNEL_METADATA, record.data(), record.size()) ||
         fail(stage_, "Error inserting IL metadata into ELF for " + name_ + ".");
}

bool finalizeAll(CompilerStage& stage, const BrigContainer& program,
                 const std::vector<DirectiveKernel>& kernels) {
  Finalizer finalizer(stage, program, kernels.size());
  return std::all_of(kernels.begin(), kernels.end(),
                     [&](const DirectiveKernel& kernel) { return finalizer.finalize(kernel); });
}

constexpr uint32_t kLargeProgram = 4 << 20;  // bytes of instructions

}  // namespace

bool finalize(CompilerStage& stage) {
  const StoredBrig brig(stage.compiler, stage.binary);
  if (!brig.isComplete()) return fail(stage, "Error: the binary has no BRIG to compile.");
  const KernelFilter filter(stage.options ? stage.options->text("just-kernel") : nullptr);
  std::vector<DirectiveKernel> kernels;
  walkItems(brig.program().directives(), [&](const DirectiveKernel& kernel) {
    if (kernel && filter.selects(kernel.name())) kernels.push_back(kernel);
    return kernels.empty() || filter.selectsAll();
  });
  // The shader compiler checks the programs that it sees. Damage may also hide the kernels from it.
  if (kernels.empty()) {
    const std::string fault = faultOf(brig.program());
    if (!fault.empty()) return fail(stage, fault + "Error: the binary's BRIG is damaged.");
  }
  const bool finalized = finalizeAll(stage, brig.program(), kernels);
  // The shader compiler leaves hundreds of megabytes free behind a large program.
  if (brig.program().insts().size() > kLargeProgram) malloc_trim(0);
  return finalized;
}

// ---- text ----

std::string disassembleBRIG(CompilerStage& stage) {
  const StoredBrig brig(stage.compiler, stage.binary);
  std::string text = brig.isComplete() ? textOf(brig.program()) : "";
  if (!text.empty()) kcl::callLog(stage.logCallback, text.c_str(), text.size());
  return text;
}

std::string disassembleImage(const std::string& image) {
  std::ostringstream errors;
  BrigContainer program;
  const auto from = BrigIO::memoryReadingAdapter(image.data(), image.size(), errors);
  return BrigIO::load(program, FILE_FORMAT_PLAIN, *from) == 0 ? textOf(program) : "";
}

bool disassemble(CompilerStage& stage, const void* image, size_t size, std::string& text) {
  scCompilePD sc(stage.compiler, stage.binary);
  if (!sc.setBinary(image, size)) return false;
  text = sc.Disassemble();
  return true;
}

}  // namespace kivcl::HSAIL
