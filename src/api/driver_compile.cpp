#include <malloc.h>

#include <algorithm>
#include <cstdlib>
#include <deque>
#include <initializer_list>
#include <iterator>
#include <mutex>
#include <optional>
#include <sstream>
#include <string>
#include <string_view>

#include "api/compiler.h"
#include "api/driver.h"
#include "api/llvm/context.h"
#include "api/llvm/spir_stage.h"
#include "api/phases.h"
#include "finalizer/hsail_stage.h"
#include "frame/bif/bif.h"
#include "frame/devices.h"
#include "frame/log.h"
#include "frame/options.h"
#include "frame/records.h"
#include "frame/stage.h"

// The built-in driver of a compile: chooses the phases between two representations and runs them one after
// the other.
namespace kcl {
namespace {

enum Stage : uint8_t { FrontEnd, Linker, Optimizer, CodeGenerator, BackEnd, DeviceCode, Beyond };

// The stage that takes a representation in, by kclType. A compile runs every stage from that of its source
// up to, but without, that of its target.
constexpr Stage stageOf[] = {
    FrontEnd,              // default
    FrontEnd,              // OpenCL
    Linker,     Linker,    // LLVM IR
    Linker,     Linker,    // SPIR
    FrontEnd,   Beyond,    // KIVIL
    FrontEnd,   Beyond,    // HSAIL
    BackEnd,    BackEnd,   // x86
    BackEnd,               // output of the code generator
    FrontEnd,              // source
    DeviceCode, FrontEnd,  // ISA, reserved
    Linker,                // RenderScript
};
static_assert(std::size(stageOf) == KCL_TYPE_RENDERSCRIPT + 1);

bool isAnyOf(uint32_t value, std::initializer_list<uint32_t> values) {
  return std::find(values.begin(), values.end(), value) != values.end();
}

bool suitsArchitecture(kclType type, const kclTargetInfo& target) {
  if (isAnyOf(type, {KCL_TYPE_X86_TEXT, KCL_TYPE_X86_BINARY})) return isX86(target);
  if (isAnyOf(type, {KCL_TYPE_KIVIL_TEXT, KCL_TYPE_KIVIL_BINARY})) return isKivil(target);
  return !isAnyOf(type, {KCL_TYPE_HSAIL_TEXT, KCL_TYPE_HSAIL_BINARY}) || isHsail(target);
}

// Kinds 2 to 11 come in pairs of a text and a binary form.
bool isOtherForm(kclType from, kclType to) {
  return to >= KCL_TYPE_LLVMIR_TEXT && to <= KCL_TYPE_X86_BINARY && from == (to ^ 1u);
}

bool isSource(kclType type) { return isAnyOf(type, {KCL_TYPE_DEFAULT, KCL_TYPE_OPENCL, KCL_TYPE_SOURCE}); }
bool isModuleText(kclType type) { return isAnyOf(type, {KCL_TYPE_LLVMIR_TEXT, KCL_TYPE_SPIR_TEXT}); }
bool isAssembly(kclType type) { return isAnyOf(type, {KCL_TYPE_KIVIL_TEXT, KCL_TYPE_HSAIL_TEXT}); }
bool isSpir(kclType type) { return isAnyOf(type, {KCL_TYPE_SPIR_TEXT, KCL_TYPE_SPIR_BINARY}); }

// BRIG has been through the code generator already: the back end takes it from the binary.
Stage sourceStage(kclType from) { return from == KCL_TYPE_HSAIL_BINARY ? BackEnd : stageOf[from]; }

kclSection sectionOf(kclType type) {
  if (isSpir(type)) return KCL_SECTION_SPIR;
  if (type == KCL_TYPE_HSAIL_BINARY) return KCL_SECTION_BRIG_CODE;
  switch (stageOf[type]) {
    case FrontEnd:
      return KCL_SECTION_SOURCE;
    case BackEnd:
      return KCL_SECTION_CG;
    case DeviceCode:
      return KCL_SECTION_ISA;
    case Beyond:
      return KCL_SECTION_INTERNAL;
    default:
      return KCL_SECTION_LLVMIR;
  }
}

// Files of HSAIL text that take the place of the code generator's output, for debugging. Each compile takes
// the next name of the list in the environment, which starts anew after its last.
std::optional<std::string> nextDebugInput(const kclBinary& binary) {
  static std::mutex lock;
  static std::deque<std::string> names;
  const char* list = std::getenv("KIV_DEBUG_HSAIL_TEXT_INPUT");
  if (!list || !*list) return std::nullopt;
  if (kclutGetOptions(&binary)->optionText.find("-cl-internal-kernel") != std::string::npos)
    return std::nullopt;
  std::lock_guard guard(lock);
  if (names.empty()) {
    std::istringstream words(list);
    for (std::string name; std::getline(words, name, ';');)
      if (!name.empty()) names.push_back(name);
  }
  if (names.empty()) return "";
  std::string name = std::move(names.front());
  names.pop_front();
  return name;
}

template <class Entry>
void choose(Entry& slot, Entry own, Entry chosen) {
  if (slot == own) slot = chosen;
}

// Behind the code generation of a larger BRIG, it takes less time to give free memory back to the system than
// to go without it.
constexpr size_t kLargeProgram = size_t{4} << 20;

// One compile, from its input to the products that its phases leave in the binary.
class Compile {
 public:
  Compile(kclCompiler& compiler, kclBinary& binary, kclLogCallback log)
      : compiler_(compiler), binary_(binary), log_(log) {}

  kclError run(const char* optionText, kclType from, kclType to);

 private:
  kclError readInput(kclType& from);
  kclError readSection(kclSection section);
  bool holds(kclType type);
  kclError recordOptions(const char* optionText, kclType from);

  template <class Work>
  kclError run(const kclLoaderHeader& phase, Work work) {
    return runPhase(compiler_, binary_, log_, phase, work);
  }
  template <class Work>
  kclError runWithModule(const kclLoaderHeader& phase, Work work) {
    const kclError error = checkLlvmOf(compiler_, phase);
    return error == KCL_SUCCESS ? run(phase, work) : error;
  }
  const kclLoaderHeader& codeGenerator() const {
    return headerFor(compiler_.cg, ownCodeGenerator, &kclCgLoader::codegen);
  }
  kclError runFrontEnd(const kclFeLoader& fe, Stage first, Stage end);
  kclError link();
  kclError optimize();
  kclError generateCode();
  kclError generateBrig();
  kclError generateHsail();
  kclError readDebugInput(const std::string& name);
  kclError assembleHsail();
  kclError finish();
  kclError writeModuleAsText(kclType type);
  void keepOnlyDeviceCode();

  kclCompiler& compiler_;
  kclBinary& binary_;
  const kclLogCallback log_;
  std::string text_;  // the input, later HSAIL text
  CompileContext context_;
  kclLlvmModule* module_ = nullptr;  // travels between the phases
  size_t brigSize_ = 0;              // that the code generator made
};

kclError Compile::readSection(kclSection section) {
  size_t size = 0;
  kclError error = KCL_SUCCESS;
  const void* data = compiler_.cl.extractSection(&compiler_, &binary_, &size, section, &error);
  if (error != KCL_SUCCESS) return error;
  if (!data || size == 0) return KCL_ERROR_ELF;
  text_.assign(static_cast<const char*>(data), size);
  return KCL_SUCCESS;
}

// Without a source representation, takes the one nearest to device code.
kclError Compile::readInput(kclType& from) {
  if (from != KCL_TYPE_DEFAULT) return readSection(sectionOf(from));
  kclError error = KCL_SUCCESS;
  for (kclType type :
       {KCL_TYPE_ISA, KCL_TYPE_CG, KCL_TYPE_LLVMIR_BINARY, KCL_TYPE_SPIR_BINARY, KCL_TYPE_SOURCE}) {
    error = readSection(sectionOf(type));
    if (error == KCL_SUCCESS) return from = type, error;
    if (error == KCL_ERROR_MEMORY) return error;
  }
  return error;
}

bool Compile::holds(kclType type) {
  if (!suitsArchitecture(type, binary_.target)) return false;
  size_t size = 0;
  kclError error = KCL_SUCCESS;
  if (isAssembly(type)) {
    std::string kernel = kernelName(binary_);
    return compiler_.cl.retrieveType(&compiler_, &binary_, kernel.c_str(), &size, type, &error) && size != 0;
  }
  const void* data = compiler_.cl.extractSection(&compiler_, &binary_, &size, sectionOf(type), &error);
  if (error != KCL_SUCCESS || !data || size == 0) return false;
  return stageOf[type] != Linker || isModuleText(type) != isBitcode({static_cast<const char*>(data), size});
}

kclError Compile::recordOptions(const char* optionText, kclType from) {
  std::string symbol = isSource(from) ? bifSymbol(BIF_SYMBOL_COMPILER_OPTIONS).name()
                       : from == KCL_TYPE_KIVIL_TEXT
                           ? bifSymbol(BIF_SYMBOL_KIVIL_COMPILER_OPTIONS).name(kernelName(binary_))
                           : bifSymbol(BIF_SYMBOL_HSAIL_COMPILER_OPTIONS).name(kernelName(binary_));
  if (!optionText || !*optionText || checkFlag(kclutGetCaps(&binary_), KCL_CAP_ENCRYPTED)) {
    compiler_.cl.removeSymbol(&compiler_, &binary_, KCL_SECTION_COMMENT, symbol.c_str());
    return KCL_SUCCESS;
  }
  return recordComment(compiler_, binary_, symbol, optionText);
}

kclError Compile::run(const char* optionText, kclType from, kclType to) {
  if (!suitsArchitecture(from, binary_.target)) return KCL_ERROR_BINARY;
  if (isOtherForm(from, to)) {
    const char* kernel = kclutGetOptions(&binary_)->text("kernel");
    return compiler_.cl.convertType(&compiler_, &binary_, kernel, from);
  }
  if (to == KCL_TYPE_DEFAULT) to = KCL_TYPE_ISA;
  if (to != KCL_TYPE_ISA && from >= KCL_TYPE_KIVIL_TEXT && from <= KCL_TYPE_X86_BINARY)
    return KCL_ERROR_ARGUMENT;

  kclError error = readInput(from);
  if (error != KCL_SUCCESS) return error;
  Stage first = sourceStage(from);
  Stage end = stageOf[to];
  if (end < first) return KCL_ERROR_ARGUMENT;
  if (end == first) return holds(to) ? KCL_SUCCESS : KCL_ERROR_UNSUPPORTED;
  if (!suitsArchitecture(to, binary_.target)) return KCL_ERROR_UNSUPPORTED;

  // The front ends of KIVIL and HSAIL text go all the way to device code by themselves.
  if (isAssembly(from)) end = Linker;
  if (first == FrontEnd) error = recordOptions(optionText, from);
  if (from == KCL_TYPE_HSAIL_TEXT) forgetHsailText(compiler_, binary_, text_);
  kclutGetOptions(&binary_)->mayAddVariables = end <= BackEnd;

  auto runs = [&](Stage stage) { return error == KCL_SUCCESS && first <= stage && stage < end; };
  if (error == KCL_SUCCESS && first <= CodeGenerator)
    error = runFrontEnd(chooseFrontEnd(compiler_.fe, from, to), first, end);
  if (runs(Linker)) error = link();
  if (runs(Optimizer)) error = optimize();
  if (runs(CodeGenerator)) error = generateCode();
  if (runs(BackEnd)) error = finish();
  if (error != KCL_SUCCESS) return error;

  if (isModuleText(to)) error = writeModuleAsText(to);
  const bool madeDeviceCode = end > BackEnd || isAssembly(from);
  if (madeDeviceCode && checkFlag(kclutGetCaps(&binary_), KCL_CAP_ENCRYPTED)) keepOnlyDeviceCode();
  return error == KCL_SUCCESS ? finalizeBinary(&compiler_, &binary_) : error;
}

// ---- The phases ----

kclError Compile::runFrontEnd(const kclFeLoader& fe, Stage first, Stage end) {
  const bool makesModule = first != FrontEnd || end != Linker || !fe.toIsa;
  const kclError error = makesModule ? checkLlvmOf(compiler_, fe.header) : KCL_SUCCESS;
  if (error != KCL_SUCCESS) return error;
  return run(fe.header, [&](kclLoaderData* data, kclError* error) {
    if (first != FrontEnd)
      module_ = fe.toModule(data, text_.data(), text_.size(), context_.get(), error);
    else if (end == Linker && fe.toIsa)
      *error = fe.toIsa(data, text_.data(), text_.size());
    else if (fe.toLlvmIr)
      module_ = fe.toLlvmIr(data, text_.data(), text_.size(), context_.get(), error);
    else
      *error = KCL_ERROR_SYSTEM;
  });
}

kclError Compile::link() {
  const kclLoaderHeader& linker = headerFor(compiler_.link, ownLinker, &kclLinkLoader::link);
  return runWithModule(linker, [&](kclLoaderData* data, kclError* error) {
    module_ = compiler_.link.link(data, module_, 0, nullptr, context_.get(), error);
  });
}

kclError Compile::optimize() {
  const kclLoaderHeader& optimizer = headerFor(compiler_.opt, ownOptimizer, &kclOptLoader::optimize);
  return runWithModule(optimizer, [&](kclLoaderData* data, kclError* error) {
    module_ = compiler_.opt.optimize(data, module_, context_.get(), error);
  });
}

kclError Compile::generateCode() {
  kclError error = KCL_SUCCESS;
  if (std::optional<std::string> name = nextDebugInput(binary_)) {
    error = readDebugInput(*name);
    if (error == KCL_SUCCESS) error = assembleHsail();
  } else {
    error = brigLoweringDisabled() ? generateHsail() : generateBrig();
  }
  if (error == KCL_SUCCESS) kclutGetBIF(&binary_)->setType(elf::kTypeExecutable);
  context_.release();
  // The back end works on the caller's thread, which has another heap.
  if (brigSize_ > kLargeProgram) malloc_trim(0);
  return error;
}

// HSAIL text from a file, for debugging, takes the place of what the code generator would make.
kclError Compile::readDebugInput(const std::string& name) {
  std::optional<std::string> text = readFile(name);
  if (!text || text->empty()) {
    appendLogToCL(&compiler_, "ERROR: KIV_DEBUG_HSAIL_TEXT_INPUT file does not exist.");
    return KCL_ERROR_UNKNOWN;
  }
  text_ = std::move(*text);
  if (!checkFlag(kclutGetCaps(&binary_), KCL_CAP_KEEP_CG)) return forgetHsailText(compiler_, binary_);
  const oclBIFSymbolStruct& symbol = bifSymbol(BIF_SYMBOL_HSAIL_TEXT);
  return compiler_.cl.insertSymbol(&compiler_, &binary_, text_.data(), text_.size(), symbol.gpuSection,
                                   symbol.name("main").c_str());
}

kclError Compile::generateHsail() {
  kclError error = runWithModule(codeGenerator(), [&](kclLoaderData* data, kclError* error) {
    void* text = compiler_.cg.codegen(data, module_, context_.get(), error);
    if (text)
      text_ = static_cast<const char*>(text);
    else if (*error == KCL_SUCCESS)
      *error = KCL_ERROR_CODEGEN;
  });
  return error == KCL_SUCCESS ? assembleHsail() : error;
}

kclError Compile::assembleHsail() {
  kivcl::CompilerStage stage(&compiler_, &binary_, log_);
  if (HSAILAssemble(stage.asLoaderData(), text_.data(), text_.size()) == KCL_SUCCESS) return KCL_SUCCESS;
  appendLogToCL(&compiler_, "ASSEMBLER_FAILURE");
  return KCL_ERROR_UNKNOWN;
}

kclError Compile::generateBrig() {
  return runWithModule(codeGenerator(), [&](kclLoaderData* data, kclError* error) {
    void* image = compiler_.cg.codegen(data, module_, context_.get(), error);
    if (*error != KCL_SUCCESS) return;
    kivcl::CompilerStage stage(&compiler_, &binary_, log_);
    const auto* brig = static_cast<std::string*>(image);
    brigSize_ = brig ? brig->size() : 0;
    if (!brig || !kivcl::HSAIL::insertBRIG(stage, *brig)) *error = KCL_ERROR_CODEGEN;
  });
}

kclError Compile::finish() {
  const kclLoaderHeader& backEnd = headerFor(compiler_.be, ownBackEnd, &kclBeLoader::asmPhase);
  // The library's own back end takes a program's BRIG from the binary.
  if (isHsail(binary_.target) && compiler_.be.asmPhase == ownBackEnd.asmPhase) std::string().swap(text_);
  return run(backEnd, [&](kclLoaderData* data, kclError* error) {
    *error = compiler_.be.asmPhase(data, text_.data(), text_.size());
  });
}

// The front end has stored the module as bitcode, if the binary keeps it.
kclError Compile::writeModuleAsText(kclType type) {
  const kclType binaryForm = isSpir(type) ? KCL_TYPE_SPIR_BINARY : KCL_TYPE_LLVMIR_BINARY;
  if (!holds(binaryForm)) return KCL_SUCCESS;
  const kclError error = readSection(sectionOf(binaryForm));
  return error == KCL_SUCCESS ? convertModule(compiler_, binary_, binaryForm, text_) : error;
}

void Compile::keepOnlyDeviceCode() {
  for (kclSection section : {KCL_SECTION_SOURCE, KCL_SECTION_LLVMIR, KCL_SECTION_SPIR, KCL_SECTION_CG,
                             KCL_SECTION_BRIG_CODE, KCL_SECTION_BRIG_DIRECTIVES, KCL_SECTION_BRIG_OPERANDS,
                             KCL_SECTION_BRIG_STRTAB, KCL_SECTION_DEBUG_HSA})
    compiler_.cl.removeSection(&compiler_, &binary_, section);
}

}  // namespace

kclFeLoader chooseFrontEnd(const kclFeLoader& table, kclType from, kclType to) {
  kclFeLoader fe = table;
  fe.header = isAssembly(from)          ? headerFor(table, ownFrontEnd, &kclFeLoader::toIsa)
              : stageOf[from] == Linker ? headerFor(table, ownFrontEnd, &kclFeLoader::toModule)
                                        : headerFor(table, ownFrontEnd, &kclFeLoader::toLlvmIr);
  if (isSpir(from)) {
    choose(fe.header.init, &OCLInit, &SPIRInit);
    choose(fe.header.fini, &OCLFini, &SPIRFini);
    choose(fe.toModule, &OCLFEToModule, &SPIRToModule);
  } else if (from == KCL_TYPE_RENDERSCRIPT) {
    choose(fe.toModule, &OCLFEToModule, &RSLLVMIRToModule);
  } else if (from == KCL_TYPE_KIVIL_TEXT) {
    choose(fe.header.init, &OCLInit, &KIVILInit);
    choose(fe.header.fini, &OCLFini, &KIVILFini);
    choose(fe.toIsa, &OCLFEToISA, &KIVILFEToISA);
  } else if (from == KCL_TYPE_HSAIL_TEXT) {
    choose(fe.header.init, &OCLInit, &HSAILFEInit);
    choose(fe.header.fini, &OCLFini, &HSAILFEFini);
    choose(fe.toIsa, &OCLFEToISA, &HSAILFEToISA);
  } else if (isSource(from) && stageOf[to] == Linker) {
    if (isSpir(to)) choose(fe.toLlvmIr, &OCLFEToLLVMIR, &OCLFEToSPIR);
    if (to != KCL_TYPE_RENDERSCRIPT) fe.toIsa = nullptr;
  }
  return fe;
}

kclError if_kclCompile(kclCompiler* compiler, kclBinary* binary, const char* optionText, kclType from,
                       kclType to, kclLogCallback log) {
  if (!compiler || !binary || !binary->options) return KCL_ERROR_ARGUMENT;
  return guarded([&] { return Compile(*compiler, *binary, log).run(optionText, from, to); });
}

}  // namespace kcl
