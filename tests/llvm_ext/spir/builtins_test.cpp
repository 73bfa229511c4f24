// Every builtin finds its function in the library, and every function of the library becomes device code.
#include <map>

#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm_ext/link/library_data.h"
#include "llvm_ext/link/vector_expansion.h"
#include "llvm_ext/target/intrinsics.h"
#include "modules.h"
#include "runtime.h"

namespace {

using namespace llvm;

std::unique_ptr<Module> open(const kiv::LibraryDescriptor& stored, LLVMContext& context) {
  std::string log;
  return readModule({stored.start, stored.size}, context, log);
}

const kiv::StoredLibrary& libraryFor(unsigned pointerBits) {
  return pointerBits == 64 ? kiv::kLibrary64 : kiv::kLibrary32;
}

std::string textOf(const Type& type) {
  std::string text;
  raw_string_ostream(text) << type;
  return text;
}

// The types of the library's functions. Each module has a context of its own, so that structs keep their
// names.
class Definitions {
 public:
  explicit Definitions(const kiv::StoredLibrary& library) {
    for (const kiv::LibraryDescriptor& stored : makeArrayRef(library.modules, library.moduleCount)) {
      modules_.push_back(open(stored, *contexts_.emplace_back(createContext())));
      for (const Function& function : *modules_.back())
        if (function.hasWeakODRLinkage()) types_[function.getName().str()] = textOf(*function.getType());
    }
  }

  void expectAllFor(const Module& module) const {
    for (const Function& function : module) {
      const std::string name = function.getName().str();
      if (!function.isDeclaration() || function.isIntrinsic() || name == "__hsail_get_global_offset" ||
          name == "__option_mask")  // the linker defines it
        continue;
      if (const auto found = types_.find(name); found != types_.end()) {
        EXPECT_EQ(textOf(*function.getType()), found->second) << name;
      } else {
        const HSAIL::Intrinsic* intrinsic = HSAIL::findIntrinsic(function);
        EXPECT_TRUE(intrinsic && intrinsic->fits(*function.getFunctionType())) << name;
      }
    }
  }

  void expectAllForThemselves() const {
    for (const auto& module : modules_) expectAllFor(*module);
  }

 private:
  std::vector<OwnedContext> contexts_;
  std::vector<std::unique_ptr<Module>> modules_;
  std::map<std::string, std::string> types_;
};

// A function for each of clang's declarations, which hands its parameters on.
std::string callersOfAllBuiltins(const std::string& options, size_t& count) {
  std::string source = "#pragma OPENCL EXTENSION cl_khr_3d_image_writes : enable\n";
  const std::string header = runClang("", "-target spir64 -E -P " + options);
  constexpr StringLiteral kMark = "__attribute__((overloadable))";
  for (StringRef declaration : split(header, ';')) {
    if (!declaration.contains(kMark)) continue;
    const auto [head, list] = declaration.rtrim(") \n").rsplit('(');
    const StringRef name = head.rtrim().substr(head.rtrim().find_last_of(" )\n") + 1);
    std::vector<std::string> parameters, arguments;
    for (StringRef parameter : split(list, ',')) {
      parameter = parameter.trim();
      if (parameter == "void") continue;
      const StringRef last = parameter.substr(parameter.find_last_of(" *") + 1);
      const bool isNamed = last != parameter && last != "int" && last != "long" && !last.endswith("_t");
      arguments.push_back("p" + std::to_string(arguments.size()));
      parameters.push_back(parameter.drop_back(isNamed ? last.size() : 0).str() + " " + arguments.back());
    }
    source += "void call" + std::to_string(count++) + "(" + join(parameters, ", ") + ") { " + name.str() +
              "(" + join(arguments, ", ") + "); }\n";
  }
  return source;
}

// The library's functions that each function calls.
std::map<std::string, std::string> calleesIn(const Module& module) {
  std::map<std::string, std::string> callees;
  for (const Function& function : module)
    for (const Instruction& instruction : instructions(function))
      if (const auto* call = dyn_cast<CallInst>(&instruction); call && !isa<IntrinsicInst>(call))
        callees[function.getName().str()] += call->getCalledFunction()->getName().str() + ' ';
  return callees;
}

std::map<std::string, std::string> calleesOfOurFrontEnd(const std::string& source) {
  LibraryProgram program("Sabrel");
  program.Insert(KCL_SECTION_SOURCE, source.data(), source.size());
  program.Compile(KCL_TYPE_OPENCL, "", KCL_TYPE_LLVMIR_BINARY);
  size_t size = 0;
  const void* bitcode =
      kclExtractSection(program.compiler(), program.binary(), &size, KCL_SECTION_LLVMIR, nullptr);
  const OwnedContext context = createContext();
  std::string log;
  return calleesIn(*readModule({static_cast<const char*>(bitcode), size}, *context, log));
}

class PointerWidths : public testing::TestWithParam<unsigned> {};
INSTANTIATE_TEST_SUITE_P(Library, PointerWidths, testing::Values(32, 64));

TEST_P(PointerWidths, EveryOverloadFindsItsFunction) {
  std::string extensions = "-cl-no-stdinc -include opencl-c.h -Xclang -cl-ext=-all";
  for (const char* name : {"fp64", "3d_image_writes", "int64_base_atomics", "int64_extended_atomics",
                           "global_int32_base_atomics", "global_int32_extended_atomics",
                           "local_int32_base_atomics", "local_int32_extended_atomics"})
    extensions += std::string(",+cl_khr_") + name;
  size_t count = 0;
  const std::string source = callersOfAllBuiltins(extensions, count);
  EXPECT_GT(count, 8000u);
  const Loaded loaded(spirOf(source, "-w -Xclang -disable-llvm-passes " + extensions, GetParam()),
                      {"hsail", GetParam()});
  ASSERT_EQ(loaded.log, "");
  if (GetParam() == 64) {  // the small model has no atomics of 64 bits
    EXPECT_EQ(calleesIn(*loaded.module), calleesOfOurFrontEnd(source));
  }
  clpVectorExpansion(*loaded.module);
  const Definitions definitions(libraryFor(GetParam()));
  definitions.expectAllFor(*loaded.module);
  definitions.expectAllForThemselves();
}

// The kernel has the function's parameters, but for private pointers, and one more for the result.
void addKernelFor(const Function& builtin, Module& module) {
  IRBuilder<> builder(module.getContext());
  const auto isPrivate = [](Type* type) {
    return type->isPointerTy() && type->getPointerAddressSpace() == 0;
  };
  Type* const result = builtin.getReturnType();
  const bool keepsResult = !result->isVoidTy() && !result->isPointerTy();
  std::vector<Type*> types = builtin.getFunctionType()->params();
  erase_if(types, isPrivate);
  if (keepsResult) types.push_back(result->getPointerTo(1));
  Function* kernel =
      Function::Create(FunctionType::get(builder.getVoidTy(), types, false), Function::ExternalLinkage,
                       "__OpenCL_" + builtin.getName() + "_kernel", module);
  builder.SetInsertPoint(BasicBlock::Create(module.getContext(), "", kernel));
  std::vector<Value*> arguments;
  Argument* next = kernel->arg_begin();
  for (Type* type : builtin.getFunctionType()->params()) {
    if (!isPrivate(type))
      arguments.push_back(next++);
    else
      arguments.push_back(
          builder.CreateBitCast(builder.CreateAlloca(builder.getInt64Ty(), builder.getInt32(16)), type));
  }
  Value* value =
      builder.CreateCall(module.getOrInsertFunction(builtin.getName(), builtin.getFunctionType()), arguments);
  if (keepsResult) builder.CreateStore(value, next);
  builder.CreateRetVoid();
}

// Every 41st function, or with KCL_ALL_BUILTINS set each of them.
TEST_P(PointerWidths, FunctionsBecomeDeviceCode) {
  const kiv::StoredLibrary& library = libraryFor(GetParam());
  const size_t stride = getenv("KCL_ALL_BUILTINS") ? 1 : 41;
  size_t count = 0;
  for (const kiv::LibraryDescriptor& stored : makeArrayRef(library.modules, library.moduleCount)) {
    const OwnedContext context = createContext();
    const std::unique_ptr<Module> family = open(stored, *context);
    Module kernels("kernels", *context);
    kernels.setDataLayout(openclDataLayout(GetParam()));
    for (const Function& function : *family) {
      // The small model has no atomics of 64 bits.
      const StringRef name = function.getName();
      if (GetParam() == 32 && name.startswith("__atom") && name.endswith("64")) continue;
      if (function.hasWeakODRLinkage() && ++count % stride == 0) addKernelFor(function, kernels);
    }
    if (kernels.empty()) continue;
    for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel}) try {
        wave::Executable program(wave::Language::LlvmIr, toBitcode(kernels), {chip});
        for (const Function& kernel : kernels)
          if (!kernel.isDeclaration()) program.deviceCode("&" + kernel.getName().str());
      } catch (const std::exception& problem) {
        ADD_FAILURE() << kernels.begin()->getName().str() << " or a later one: " << problem.what();
      }
  }
  EXPECT_GT(count, 5000u);
}

}  // namespace
