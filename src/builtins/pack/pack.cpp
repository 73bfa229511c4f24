// The build's program that turns the compiled modules of the built-in library into C++ data, with an index.
//
//     kcl-pack-builtins OUTPUT.cpp NAME MODULE...
//
// NAME is the variable that llvm_ext/link/library_data.h declares for these modules.

#include <llvm/Bitcode/BitcodeWriter.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/Instructions.h>
#include <llvm/IR/Module.h>
#include <llvm/IR/Verifier.h>
#include <llvm/IRReader/IRReader.h>
#include <llvm/Support/SourceMgr.h>

#include <fstream>
#include <iostream>
#include <map>
#include <stdexcept>

namespace {

using namespace llvm;

// ---- one module, made fit for linking into any program ----

// What clang says of its target and of inlining is for the program's optimiser to decide, and that finds the
// barriers itself.
AttributeList withoutClangsChoices(LLVMContext& context, AttributeList attributes) {
  AttributeMask dropped;
  dropped.addAttribute(Attribute::NoInline).addAttribute(Attribute::Convergent);
  dropped.addAttribute(Attribute::NoBuiltin);
  for (const Attribute& attribute : attributes.getFnAttrs())
    if (attribute.isStringAttribute()) dropped.addAttribute(attribute);
  return attributes.removeFnAttributes(context, dropped).addFnAttribute(context, Attribute::NoUnwind);
}

// A call whose convention isn't its callee's counts as unreachable, and programs call with C's.
template <class FunctionOrCall>
void makePlain(FunctionOrCall& value) {
  value.setCallingConv(CallingConv::C);
  value.setAttributes(withoutClangsChoices(value.getContext(), value.getAttributes()));
}

void makePlain(Module& module) {
  for (Function& function : module) {
    makePlain(function);
    if (!function.isDeclaration() && !function.hasLocalLinkage())
      function.setLinkage(Function::WeakODRLinkage);
    for (Instruction& instruction : instructions(function)) {
      instruction.setMetadata(LLVMContext::MD_tbaa, nullptr);
      if (auto* call = dyn_cast<CallInst>(&instruction)) makePlain(*call);
    }
  }
  while (!module.named_metadata_empty()) module.eraseNamedMetadata(&*module.named_metadata_begin());
  module.setSourceFileName("");
}

// A table would make each kernel that reaches it depend on the runtime's loader.
void refuseTables(const Module& module) {
  for (const GlobalVariable& variable : module.globals())
    if (!variable.hasInitializer() || !isa<UndefValue>(variable.getInitializer()))
      throw std::runtime_error(module.getModuleIdentifier() + " has the table " + variable.getName().str());
}

std::unique_ptr<Module> prepare(const std::string& path, LLVMContext& context) {
  SMDiagnostic problem;
  std::unique_ptr<Module> module = parseIRFile(path, problem, context);
  if (!module) throw std::runtime_error(path + ": " + problem.getMessage().str());
  refuseTables(*module);
  makePlain(*module);
  if (verifyModule(*module, &errs())) throw std::runtime_error(path + " is broken");
  return module;
}

// ---- all modules ----

struct Library {
  std::vector<std::string> modules;
  std::map<std::string, size_t> moduleOf;

  void add(const Module& module) {
    for (const Function& function : module)
      if (function.hasWeakODRLinkage() && !moduleOf.emplace(function.getName(), modules.size()).second)
        throw std::runtime_error(function.getName().str() + " is defined twice");
    raw_string_ostream bytes(modules.emplace_back());
    WriteBitcodeToFile(module, bytes);
  }
};

void writeLiteral(std::ostream& out, const std::string& bytes) {
  out << '"' << std::oct;
  for (unsigned char byte : bytes) out << '\\' << unsigned{byte};
  out << std::dec << "\"\n";
}

void writeSource(std::ostream& out, const std::string& variable, const Library& library) {
  out << "#include \"llvm_ext/link/library_data.h\"\nnamespace kiv {\nnamespace {\n";
  for (size_t i = 0; i < library.modules.size(); ++i) {
    out << "alignas(4) const char kModule" << i << "[] = ";
    writeLiteral(out, library.modules[i]);
    out << ";\n";
  }
  out << "const LibraryDescriptor kModules[] = {\n";
  for (size_t i = 0; i < library.modules.size(); ++i)
    out << "{kModule" << i << ", " << library.modules[i].size() << "},\n";

  out << "};\nconst char kNames[] =\n";
  for (const auto& entry : library.moduleOf) out << '"' << entry.first << "\\0\"\n";
  out << ";\nconst StoredLibrary::Entry kIndex[] = {\n";
  size_t offset = 0;
  for (const auto& [name, module] : library.moduleOf) {
    out << '{' << offset << ", " << module << "},\n";
    offset += name.size() + 1;
  }
  out << "};\n}\nconst StoredLibrary " << variable << "{kModules, " << library.modules.size()
      << ", kNames, kIndex, " << library.moduleOf.size() << "};\n}\n";
}

}  // namespace

int main(int argc, char** argv) try {
  if (argc < 4) throw std::runtime_error("usage: kcl-pack-builtins OUTPUT.cpp NAME MODULE...");
  Library library;
  for (int i = 3; i < argc; ++i) {
    LLVMContext context;  // of its own, or struct types would be numbered apart
    library.add(*prepare(argv[i], context));
  }
  std::ofstream out(argv[1]);
  writeSource(out, argv[2], library);
  if (!out.flush()) throw std::runtime_error(std::string("can't write ") + argv[1]);
  return 0;
} catch (const std::exception& problem) {
  std::cerr << "kcl-pack-builtins: " << problem.what() << '\n';
  return 1;
}
