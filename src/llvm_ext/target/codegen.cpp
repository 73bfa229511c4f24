// One code generation from start to end: the module is brought into the shape that selection expects,
// checked, and run through the machine's passes into the printer.
#include "llvm_ext/target/codegen.h"

#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/CodeGen/Passes.h"
#include "llvm/CodeGen/SelectionDAGNodes.h"
#include "llvm/CodeGen/TargetPassConfig.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/InitializePasses.h"
#include "llvm_ext/support/modules.h"
#include "llvm_ext/support/tools.h"
#include "llvm_ext/target/brig/printer.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/target.h"

namespace llvm::HSAIL {
namespace {

// Beyond this, LLVM's optimising passes on machine code take too long.
constexpr size_t kMostBlocksToOptimize = 10000;

// What LLVM makes once for the process is made when the library is loaded: the locks would stay closed if
// memory ended.
__attribute__((constructor)) void setUp() {
  PassRegistry& registry = *PassRegistry::getPassRegistry();
  initializeCore(registry);
  initializeCodeGen(registry);
  initializeRegAllocScoringPass(registry);

  struct Node : SDNode {
    using SDNode::getSDVTList;  // from tables of all types
  };
  LLVMContext context;
  Node::getSDVTList(MVT::i32);
  Node::getSDVTList(EVT::getIntegerVT(context, 24));
  context.getOptPassGate();
}

void adoptMachineModel(Module& module, bool is64Bit) {
  const unsigned pointerBits = is64Bit ? 64 : 32;
  module.setTargetTriple(tripleFor(is64Bit));
  if (module.getDataLayoutStr().empty()) module.setDataLayout(openclDataLayout(pointerBits));
  setPointerWidth(module, pointerBits);
}

// LLVM takes each function's float options from its attributes. It may not regroup sums: those of the library
// hold what rounding has lost of others.
void setFloatAttributes(Function& function, const Settings& settings) {
  function.addFnAttr("unsafe-fp-math", toStringRef(false));
  function.addFnAttr("no-infs-fp-math", toStringRef(settings.noInfinities));
  function.addFnAttr("no-nans-fp-math", toStringRef(settings.noNaNs));
  function.addFnAttr("no-signed-zeros-fp-math", toStringRef(settings.unsafeMath));
}

// LLVM would leave out the arguments of a naked function, and guard a stack that the device doesn't have.
void dropFrameAttributes(Function& function) {
  for (const Attribute::AttrKind kind : {Attribute::Naked, Attribute::SafeStack, Attribute::StackProtect,
                                         Attribute::StackProtectReq, Attribute::StackProtectStrong})
    function.removeFnAttr(kind);
}

void prepare(Module& module, HSAILModuleInfo& info, HSAILTargetMachine& machine) {
  const Settings& settings = machine.subtarget().settings;
  resolveAliases(module);
  separateCalledKernels(module);
  removeUnreachableGlobals(module);
  convertPrintf(module);
  insertGlobalOffsets(module, info);
  copyByValueArguments(module);
  makeAddressTablesPrivate(module);
  limitAlignments(module);
  initializePrivateVariables(module);
  for (Function& function : module) {
    if (function.isDeclaration()) continue;
    lowerUnselectable(function, machine.getTargetTransformInfo(function));
    if (!settings.experimental) separateChosenHandles(function);
    propagateImageOperands(function);
    packFloatsToBytes(function);
    setFloatAttributes(function, settings);
    dropFrameAttributes(function);
  }
  lowerIntrinsicCalls(module);
  removeUnreachableGlobals(module);
  findVariableOwners(module, info);
  reserveNullAddresses(module, info);
  cleanUpIdentifiers(module);
}

// The last step for a function, whose code is in BRIG: its IR makes room for the next one's. What remains
// tells a definition from a declaration.
struct DiscardBody : FunctionPass {
  static inline char ID;
  DiscardBody() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Discard the IR of a finished function"; }
  bool runOnFunction(Function& function) override {
    if (any_of(function, [](const BasicBlock& block) { return block.hasAddressTaken(); })) return false;
    for (BasicBlock& block : function) block.dropAllReferences();
    while (!function.empty()) function.begin()->eraseFromParent();
    new UnreachableInst(function.getContext(), BasicBlock::Create(function.getContext(), "", &function));
    return true;
  }
};

// Names every field, so that none can be forgotten.
bool areEqual(const Settings& one, const Settings& other) {
  const auto fields = [](const Settings& settings) {
    const auto& [a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p, q, r, s, t, u, v, w, x, y, z, a2, b2, c2] =
        settings;
    return std::tie(a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p, q, r, s, t, u, v, w, x, y, z, a2, b2, c2);
  };
  return fields(one) == fields(other);
}

struct CodeGeneratorPlan {
  bool operator==(const CodeGeneratorPlan& other) const {
    return areEqual(settings, other.settings) && dataLayout == other.dataLayout;
  }

  Settings settings;
  std::string dataLayout;
};

class CodeGenerator : public Tool {
 public:
  using Plan = CodeGeneratorPlan;
  explicit CodeGenerator(const Plan& plan) : plan(plan) {}

  Product run(Module& module);

  const Plan plan;

 private:
  legacy::PassManager& passesFor(const ModuleShape& shape);

  HSAILModuleInfo info_;
  HSAILTargetMachine machine_{plan.dataLayout, plan.settings, info_};
  std::optional<BRIGAsmPrinter> printer_;
  std::unique_ptr<legacy::PassManager> passes_[2][2][2];  // by the module's shape
};

legacy::PassManager& CodeGenerator::passesFor(const ModuleShape& shape) {
  std::unique_ptr<legacy::PassManager>& passes = passes_[shape.hasLoops][shape.isLarge][shape.multipliesSums];
  if (passes) return *passes;
  passes = std::make_unique<legacy::PassManager>();
  // There is no C library: a function called "sqrt" is the program's own.
  TargetLibraryInfoImpl library(machine_.getTargetTriple());
  library.disableAllFunctions();
  passes->add(new TargetLibraryInfoWrapperPass(library));

  TargetPassConfig* config = machine_.configurePasses(*passes, shape);
  config->setDisableVerify(true);
  passes->add(config);
  passes->add(new MachineModuleInfoWrapperPass(&machine_));
  config->addISelPasses();
  config->addMachinePasses();
  config->setInitialized();
  passes->add(BRIGAsmPrinter::createPass(printer_));
  passes->add(createFreeMachineFunctionPass());
  passes->add(new DiscardBody);
  return *passes;
}

Product CodeGenerator::run(Module& module) {
  info_ = readAnnotations(module, plan.settings);
  prepare(module, info_, machine_);
  if (std::string reasons = findRefusals(module, plan.settings); !reasons.empty())
    return {"", std::move(reasons)};
  printer_.emplace(module, machine_.subtarget());
  passesFor(ModuleShape(module)).run(module);
  Product product = printer_->finish();
  printer_.reset();
  return product;
}

}  // namespace

Product generateCode(Module& module, const Settings& wanted) {
  Settings settings = wanted;
  if (any_of(module, [](const Function& function) { return function.size() > kMostBlocksToOptimize; }))
    settings.optLevel = 0;
  adoptMachineModel(module, settings.is64Bit);
  return useTool<CodeGenerator>(module, {settings, module.getDataLayoutStr()},
                                [&](CodeGenerator& generator) { return generator.run(module); });
}

}  // namespace llvm::HSAIL
