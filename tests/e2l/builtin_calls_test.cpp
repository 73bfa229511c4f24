// Whatever builtin the front end declares, the built-in library or the code generator has it.
#include <gtest/gtest.h>
#include <llvm/IR/Module.h>

#include <map>

#include "e2l/e2l.h"
#include "frontend/builtin_instances.h"
#include "llvm_ext/link/library.h"
#include "llvm_ext/link/vector_expansion.h"
#include "llvm_ext/support/context.h"
#include "llvm_ext/support/modules.h"
#include "llvm_ext/target/intrinsics.h"

namespace {

// A module that calls every instance.
std::string callersOfAll(const fe::test::Options& options) {
  std::string source = fe::test::kEnableBuiltinExtensions;
  int count = 0;
  for (const fe::test::BuiltinInstance& instance : fe::test::allBuiltinInstances(options))
    source += instance.caller("call" + std::to_string(++count));

  diz2llvm::FrontEndCommand command{options, "callers.cl", source};
  command.words.insert(command.words.end(), {"--support_all_extensions", "--emit=llvmbc"});
  std::string bitcode, log;
  EXPECT_EQ(diz2llvm::openclFrontEnd(command, bitcode, log), 0) << log.substr(0, 2000);
  return bitcode;
}

// The definitions of the built-in library, whose modules are read as they are needed.
class Library {
 public:
  Library(llvm::LLVMContext& context, unsigned pointerBits) : context_(context), pointerBits_(pointerBits) {}

  const llvm::Function* find(llvm::StringRef name) {
    const kiv::LibraryDescriptor* stored = kiv::findLibraryModule(name, pointerBits_);
    if (!stored) return nullptr;
    std::unique_ptr<llvm::Module>& module = modules_[stored];
    std::string log;
    if (!module) module = llvm::readModule({stored->start, stored->size}, context_, log);
    return module->getFunction(name);
  }

 private:
  llvm::LLVMContext& context_;
  unsigned pointerBits_;
  std::map<const kiv::LibraryDescriptor*, std::unique_ptr<llvm::Module>> modules_;
};

// Each module has its own structs for images and their like, which only linking unites.
bool arePassedAlike(const llvm::Type* a, const llvm::Type* b) {
  if (!a->isPointerTy() || !b->isPointerTy()) return a == b;
  return a->getPointerAddressSpace() == b->getPointerAddressSpace();
}

bool isDefined(const llvm::Function& function, Library& library) {
  const llvm::FunctionType& type = *function.getFunctionType();
  if (const llvm::HSAIL::Intrinsic* intrinsic = llvm::HSAIL::findIntrinsic(function))
    return intrinsic->fits(type);
  const llvm::Function* definition = library.find(function.getName());
  if (!definition) return false;
  const llvm::FunctionType& defined = *definition->getFunctionType();
  return std::equal(type.subtype_begin(), type.subtype_end(), defined.subtype_begin(), defined.subtype_end(),
                    arePassedAlike);
}

void expectAllDefined(const fe::test::Options& options, unsigned pointerBits) {
  const llvm::OwnedContext context = llvm::createContext();
  std::string log;
  const auto module = llvm::readModule(callersOfAll(options), *context, log);
  ASSERT_TRUE(module) << log;
  clpVectorExpansion(*module);

  Library library(*context, pointerBits);
  int called = 0;
  std::string missing;
  for (const llvm::Function& function : *module) {
    if (!function.isDeclaration() || function.isIntrinsic()) continue;
    ++called;
    const bool isUnknownToOpenCl = function.getName().startswith("__dot3_");
    if (!isUnknownToOpenCl && !isDefined(function, library)) missing += function.getName().str() + ' ';
  }
  EXPECT_GT(called, 4000);
  EXPECT_EQ(missing, "");
}

TEST(BuiltinCalls, AreDefinedForSmallPointers) { expectAllDefined({"--opencl=2.0", "--march=gpu"}, 32); }
TEST(BuiltinCalls, AreDefinedForLargePointers) { expectAllDefined({"--opencl=2.0", "--march=gpu-64"}, 64); }
TEST(BuiltinCalls, AreDefinedWithoutTheTable) {
  expectAllDefined({"--opencl=1.2", "--march=gpu-64", "--no_table_builtin"}, 64);
}

}  // namespace
