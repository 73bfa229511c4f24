// Reads, transforms and runs the modules of tests.
#include "program.h"

#include <fstream>
#include <sstream>

#include "llvm/ExecutionEngine/ExecutionEngine.h"
#include "llvm/ExecutionEngine/MCJIT.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/PassInfo.h"
#include "llvm/PassRegistry.h"
#include "llvm/Support/Host.h"
#include "llvm/Support/TargetSelect.h"
#include "llvm_ext/opencl_passes/passes.h"
#include "llvm_ext/opencl_passes/pipeline.h"
#include "llvm_ext/support/modules.h"
#include "llvm_ext/support/options.h"

Program::Program(const std::string& text) {
  hook.IsGPU = hook.WholeProgram = true;
  hook.StageLog = &log;
  setKIVLLVMContextHook(*context_, &hook);
  module_ = readModule(text, *context_, log);
  if (!module_) throw std::runtime_error(log);
  if (module_->getDataLayoutStr().empty()) module_->setDataLayout(llvm::openclDataLayout(64));
}

Program::~Program() = default;

Program& Program::verify() {
  std::string findings;
  if (!checkModule(*module_, findings)) throw std::runtime_error(findings + text());
  return *this;
}

Program& Program::run(llvm::Pass* pass) {
  llvm::legacy::PassManager manager;
  manager.add(llvm::createKIVAliasAnalysisPass());
  manager.add(pass);
  manager.run(*module_);
  return verify();
}

Program& Program::run(const std::string& passes, const std::vector<std::string>& options) {
  const llvm::OptionScope scope(options);
  if (!scope.refusal().empty()) throw std::runtime_error(scope.refusal());
  std::istringstream words(passes);
  for (std::string name; words >> name;) {
    const llvm::PassInfo* info = llvm::PassRegistry::getPassRegistry()->getPassInfo(llvm::StringRef(name));
    if (!info) throw std::runtime_error("there is no pass " + name);
    run(info->createPass());
  }
  return *this;
}

Program& Program::optimize(unsigned level, const std::vector<std::string>& options) {
  const llvm::OptionScope scope(options);
  if (!scope.refusal().empty()) throw std::runtime_error(scope.refusal());
  optimizeModule(*module_, {level});
  return verify();
}

std::string Program::text() const { return toText(*module_); }

size_t Program::count(const std::string& part) const { return occurrences(part, text()); }

// The host knows none of SPIR's calling conventions.
void* Program::addressOf(const std::string& name) {
  if (!engine_) {
    llvm::InitializeNativeTarget();
    llvm::InitializeNativeTargetAsmPrinter();
    for (llvm::Function& function : *module_) {
      function.setCallingConv(llvm::CallingConv::C);
      for (llvm::Instruction& instruction : instructions(function))
        if (auto* call = llvm::dyn_cast<llvm::CallInst>(&instruction))
          call->setCallingConv(llvm::CallingConv::C);
    }
    module_->setTargetTriple(llvm::sys::getProcessTriple());
    engine_.reset(llvm::EngineBuilder(std::move(module_)).setOptLevel(llvm::CodeGenOpt::None).create());
    for (const auto& [symbol, address] : provided_)
      engine_->addGlobalMapping(symbol, reinterpret_cast<uint64_t>(address));
    engine_->finalizeObject();
    engine_->runStaticConstructorsDestructors(false);
  }
  const uint64_t address = engine_->getGlobalValueAddress(name);
  if (!address) throw std::runtime_error("the program has no " + name);
  return reinterpret_cast<void*>(address);
}

std::string readText(const std::string& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

size_t occurrences(const std::string& part, const std::string& text) {
  return llvm::StringRef(text).count(part);
}

std::string with(std::string text, const std::string& what, const std::string& replacement) {
  for (size_t at = text.find(what); at != std::string::npos; at = text.find(what, at + replacement.size()))
    text.replace(at, what.size(), replacement);
  return text;
}
