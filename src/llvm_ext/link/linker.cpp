// The library's modules are opened as the index names them. What the program reaches in them is marked, all
// else becomes a declaration, and LLVM's linker does the rest.
#include "llvm_ext/link/linker.h"

#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/ADT/StringSet.h"
#include "llvm/Bitcode/BitcodeReader.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Linker/Linker.h"
#include "llvm_ext/link/library.h"
#include "llvm_ext/link/vector_expansion.h"
#include "llvm_ext/opencl_passes/symbols.h"
#include "llvm_ext/target/types.h"
#include "support/left_on_failure.h"

namespace llvm {
namespace {

// Adds the time that it lives to a sum.
class Timing {
 public:
  explicit Timing(std::chrono::nanoseconds& sum) : sum_(sum) {}
  ~Timing() { sum_ += std::chrono::steady_clock::now() - start_; }

 private:
  std::chrono::nanoseconds& sum_;
  const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

// One round: all that the program's present declarations reach.
class LibraryResolver {
 public:
  LibraryResolver(Module& program, LibraryTimes& times) : program_(program), times_(times) {}

  bool resolve(ArrayRef<StringRef> alsoWanted);  // false when a module can't be read
  bool hasFoundAny() const { return !needed_.empty(); }
  bool link();

 private:
  Module* open(const kiv::LibraryDescriptor& descriptor);
  void request(StringRef name);
  void take(GlobalValue& value);
  void scan(Function& function);
  void keepOnlyNeeded(Module& library) const;

  Module& program_;
  LibraryTimes& times_;
  // Keyed by the descriptor's address, which is the same for each name that leads to one module.
  // Modules are linked in the order they were first asked for, so the result doesn't depend on
  // addresses.
  MapVector<const kiv::LibraryDescriptor*, std::unique_ptr<Module>> libraries_;
  // Definitions in the opened modules that must keep their bodies. It also serves as the visited
  // set that ends recursion among library functions.
  SmallPtrSet<const GlobalValue*, 32> needed_;
  SmallVector<Function*, 32> unscanned_;
  bool isReadable_ = true;
};

// Opens a module once per round and reads no bodies yet; scan() loads them one at a time. After a
// failure the map keeps a null entry, which link() must never meet.
Module* LibraryResolver::open(const kiv::LibraryDescriptor& descriptor) {
  std::unique_ptr<Module>& library = libraries_[&descriptor];
  if (library) return library.get();
  const Timing timing(times_.loading);
  const MemoryBufferRef bitcode(StringRef(descriptor.start, descriptor.size), "");
  if (errorToBool(getLazyBitcodeModule(bitcode, program_.getContext()).moveInto(library))) {
    isReadable_ = false;
    return nullptr;
  }
  // The linker warns when the triples or data layouts of two modules differ, so the library takes
  // on the program's.
  library->setTargetTriple(program_.getTargetTriple());
  library->setDataLayout(program_.getDataLayout());
  return library.get();
}

// Looks up a name that needs a definition. Names that the index doesn't know are passed over
// without an error and stay declarations.
void LibraryResolver::request(StringRef name) {
  const GlobalValue* own = program_.getNamedValue(name);
  // The program's own definition goes before the library's. A local one doesn't count, because
  // other modules can't see it.
  if (own && !own->isDeclaration() && !own->hasLocalLinkage()) return;
  const kiv::LibraryDescriptor* descriptor =
      kiv::findLibraryModule({name.data(), name.size()}, program_.getDataLayout().getPointerSizeInBits());
  Module* library = descriptor ? open(*descriptor) : nullptr;
  GlobalValue* definition = library ? library->getNamedValue(name) : nullptr;
  if (definition && !definition->isDeclaration()) take(*definition);
}

// Marks a definition and queues it if it has a body to scan. A declaration in one library module
// goes back through request(), which may open another module. An alias needs its target marked
// too, or keepOnlyNeeded() would empty the function behind it.
void LibraryResolver::take(GlobalValue& value) {
  if (value.isDeclaration()) return request(value.getName());
  if (!needed_.insert(&value).second) return;
  if (auto* function = dyn_cast<Function>(&value)) unscanned_.push_back(function);
  if (auto* alias = dyn_cast<GlobalAlias>(&value)) take(*alias->getAliaseeObject());
}

void LibraryResolver::scan(Function& function) {
  // The body has to be loaded before its operands can be walked. A failure is only noted here, and
  // resolve() reports it at the end.
  if (errorToBool(function.materialize())) isReadable_ = false;
  for (Instruction& instruction : instructions(function))
    for (Value* operand : instruction.operand_values())
      if (auto* value =
              dyn_cast<GlobalValue>(isa<Constant>(operand) ? operand->stripPointerCasts() : operand))
        take(*value);
}

bool LibraryResolver::resolve(ArrayRef<StringRef> alsoWanted) {
  // Modules are opened while the resolving clock runs, so the loading time of this call must be
  // taken out again. With 10 ms in all, 4 of them loading, a sum of 0 first falls to -4 and then
  // rises to 6 when `timing` is destroyed.
  const std::chrono::nanoseconds loadingBefore = times_.loading;
  const Timing timing(times_.resolving);
  for (const Function& function : program_)
    if (function.isDeclaration() && !function.use_empty()) request(function.getName());
  // These names are looked up even if the program neither declares nor uses them.
  for (const StringRef name : alsoWanted) request(name);
  while (!unscanned_.empty()) scan(*unscanned_.pop_back_val());
  times_.resolving -= times_.loading - loadingBefore;
  return isReadable_;
}

// Strips a module to what was marked. Aliases go first, since an alias can't stand for a function
// that is a mere declaration.
void LibraryResolver::keepOnlyNeeded(Module& library) const {
  for (GlobalAlias& alias : make_early_inc_range(library.aliases()))
    if (!needed_.contains(&alias)) alias.eraseFromParent();
  for (Function& function : library) {
    if (needed_.contains(&function)) continue;
    // LLVM counts a function with an unread body as a definition, so it must lose this flag as
    // well as its body to become a declaration. If something still uses it after linking, the next
    // round finds it.
    function.setIsMaterializable(false);
    function.deleteBody();
    // LLVM doesn't allow a declaration to be in a comdat.
    function.setComdat(nullptr);
  }
}

// May run once, and only after resolve() has returned true. The linker takes over each module and
// destroys it, so the pointers in `needed_` are dangling afterwards.
bool LibraryResolver::link() {
  const Timing timing(times_.linking);
  const kcl::LeftOnFailure<Linker> linker(program_);
  for (auto& [descriptor, library] : libraries_) {
    keepOnlyNeeded(*library);
    // LLVM's linker returns true on an error.
    if (linker->linkInModule(std::move(library))) return false;
  }
  return true;
}

// Its callees may be hidden in constants, so what has come to be used is looked for again when no call is
// left.
bool readFunction(Function& function, SmallVectorImpl<Function*>& called) {
  if (errorToBool(function.materialize())) return false;
  // A callee may be listed several times here, so the caller checks again that it is still unread.
  for (const Instruction& instruction : instructions(function))
    if (const auto* call = dyn_cast<CallBase>(&instruction))
      if (Function* callee = call->getCalledFunction(); callee && callee->isMaterializable())
        called.push_back(callee);
  return true;
}

// A library brings all of its variables along.
void UnlinkGlobals(Module& program, const SmallPtrSetImpl<const GlobalVariable*>& keep) {
  for (GlobalVariable& variable : make_early_inc_range(program.globals())) {
    // Arrays with appending linkage, such as `llvm.used`, have meaning without having users.
    if (keep.contains(&variable) || variable.hasAppendingLinkage()) continue;
    // Constant expressions that nothing uses any more would still count as uses and keep the
    // variable alive.
    variable.removeDeadConstantUsers();
    if (variable.use_empty()) variable.eraseFromParent();
  }
}

// Rows about kernels have one field more in modules that were SPIR. The linker only joins tables of one type.
void giveRowsTheTypeOf(const GlobalVariable& model, GlobalVariable& table) {
  // The caller has made sure that the model is an array. The table is left alone if its rows
  // already fit, if it has no plain array of rows, or if it has users, which would expect the old
  // type.
  auto* rowType = dyn_cast<StructType>(model.getValueType()->getArrayElementType());
  const auto* rows = table.hasInitializer() ? dyn_cast<ConstantArray>(table.getInitializer()) : nullptr;
  if (!rowType || !rows || rows->getType()->getElementType() == rowType || !table.use_empty()) return;

  SmallVector<Constant*, 8> newRows;
  for (const Use& row : rows->operands()) {
    SmallVector<Constant*, 6> fields;
    for (unsigned i = 0; i < rowType->getNumElements(); ++i) {
      Type* type = rowType->getElementType(i);
      // Past the last field this gives null, so a row of five fields gets a zero as its sixth. In
      // the other direction, the sixth field of a row is dropped.
      Constant* field = cast<Constant>(row)->getAggregateElement(i);
      fields.push_back(field && field->getType() == type ? field : Constant::getNullValue(type));
    }
    newRows.push_back(ConstantStruct::get(rowType, fields));
  }
  auto* type = ArrayType::get(rowType, newRows.size());
  auto* newTable = new GlobalVariable(*table.getParent(), type, table.isConstant(), table.getLinkage(),
                                      ConstantArray::get(type, newRows));
  newTable->copyAttributesFrom(&table);
  // The linker joins the tables by name, so the new one must have exactly the old one's.
  newTable->takeName(&table);
  table.eraseFromParent();
}

// SPIR has a `bool` as one bit, other modules have it as a word.
bool isConvertible(Type* from, Type* to) {
  if (from->isPointerTy() && to->isPointerTy())
    return from->getPointerAddressSpace() == to->getPointerAddressSpace();
  const auto isBool = [](Type* type) { return type->isIntegerTy(1) || type->isIntegerTy(32); };
  return from == to || (isBool(from) && isBool(to));
}

// Expects a pair that isConvertible() accepts. An `i1` true becomes 1 as a word, not -1, because
// it is extended with zeros. Equal types give the value back unchanged.
Value* convert(Value* value, Type* type, IRBuilder<>& builder) {
  return type->isIntegerTy() ? builder.CreateZExtOrTrunc(value, type) : builder.CreateBitCast(value, type);
}

// Gives a call the callee's own type. Leaves it when the two have different parameters.
void callDirectly(CallInst& call, Function& callee) {
  FunctionType* type = callee.getFunctionType();
  Type* result = type->getReturnType();
  // Everything is checked before anything is built, so a refused call leaves no stray casts
  // behind.
  if (type->isVarArg() || type->getNumParams() != call.arg_size() || !isConvertible(result, call.getType()))
    return;
  // Both sides must also agree on `byval`, which decides whether the callee gets a copy of the
  // pointed-to memory.
  for (unsigned i = 0; i < call.arg_size(); ++i)
    if (!isConvertible(call.getArgOperand(i)->getType(), type->getParamType(i)) ||
        call.isByValArgument(i) != callee.hasParamAttribute(i, Attribute::ByVal))
      return;

  IRBuilder<> builder(&call);
  SmallVector<Value*, 8> arguments;
  SmallVector<AttributeSet, 8> attributes;
  for (unsigned i = 0; i < call.arg_size(); ++i) {
    arguments.push_back(convert(call.getArgOperand(i), type->getParamType(i), builder));
    attributes.push_back(callee.getAttributes().getParamAttrs(i));
  }
  CallInst* direct = builder.CreateCall(&callee, arguments);
  // LLVM treats a call whose convention differs from the callee's as undefined behaviour.
  direct->setCallingConv(callee.getCallingConv());
  // Attributes of parameters and result follow the callee, whose types the new call has; those of
  // the call as a whole stay.
  direct->setAttributes(AttributeList::get(call.getContext(), call.getAttributes().getFnAttrs(),
                                           callee.getAttributes().getRetAttrs(), attributes));
  direct->setDebugLoc(call.getDebugLoc());
  // The builder still stands before the old call, so a converted result lands after the direct
  // call and ahead of its users.
  if (!call.use_empty())
    call.replaceAllUsesWith(result->isVoidTy() ? direct : convert(direct, call.getType(), builder));
  call.eraseFromParent();
}

}  // namespace

bool readAllFunctions(Module& module) { return !errorToBool(module.materializeAll()); }

// Follows calls from the entry points and from functions that already have a use. Unread bodies
// contribute no uses, so what only they call isn't reached.
bool readReachedFunctions(Module& module) {
  SmallVector<Function*, 32> unread;
  const auto findUnread = [&] {
    for (Function& function : module)
      if (function.isMaterializable() && (isEntryPoint(function) || !function.use_empty()))
        unread.push_back(&function);
    return !unread.empty();
  };
  // The inner loop follows direct calls. The outer one then catches functions that the new bodies
  // use in other ways, and ends when a search finds nothing unread.
  while (findUnread())
    while (!unread.empty())
      if (Function* function = unread.pop_back_val();
          function->isMaterializable() && !readFunction(*function, unread))
        return false;
  // Collected before the flag is cleared, because afterwards these functions look like ordinary
  // declarations.
  SmallVector<Function*, 32> unneeded;
  for (Function& function : module)
    if (function.isMaterializable()) unneeded.push_back(&function);
  // Without the flag, the final read passes over these bodies while it finishes the rest of the
  // module.
  for (Function* function : unneeded) function->setIsMaterializable(false);
  if (!readAllFunctions(module)) return false;
  for (Function* function : unneeded) function->eraseFromParent();
  return true;
}

// At most one inline definition of a name stays external. For an inline, a plain and another
// inline one, in this order, the plain one replaces the first, and both inline ones become
// internal. Two plain ones both stay external.
static void separateInlineFunctions(ArrayRef<Module*> programs) {
  StringMap<Function*> shown;  // the definitions that other programs see
  for (Module* program : programs)
    for (Function& function : *program) {
      if (!function.hasExternalLinkage() || function.isDeclaration()) continue;
      Function*& other = shown[function.getName()];
      if (other && function.hasFnAttribute("inline")) {
        function.setLinkage(GlobalValue::InternalLinkage);
        continue;
      }
      if (other && other->hasFnAttribute("inline")) other->setLinkage(GlobalValue::InternalLinkage);
      other = &function;
    }
}

static void separateSamplers(ArrayRef<Module*> programs) {
  // A name is entered only once the variable has proved to be a defined external sampler, so other
  // variables can't make a sampler internal.
  StringSet<> shown;
  for (Module* program : programs)
    for (GlobalVariable& variable : program->globals())
      if (variable.hasExternalLinkage() && !variable.isDeclaration() &&
          GetOpaqueType(variable.getValueType()) == Sampler && !shown.insert(variable.getName()).second)
        variable.setLinkage(GlobalValue::InternalLinkage);
}

// Must run before the programs are joined, as the linker rejects two external definitions of one
// name.
void separateWhatHeadersDefine(ArrayRef<Module*> programs) {
  separateInlineFunctions(programs);
  separateSamplers(programs);
}

bool linkModules(Module& program, std::unique_ptr<Module> further) {
  // Told before the linker complains of what describes the kernel.
  for (const Function& function : *further) {
    const Function* own = isKernel(function) ? program.getFunction(function.getName()) : nullptr;
    // If either definition is weak, the linker can choose between them.
    if (!own || !own->isStrongDefinitionForLinker() || !function.isStrongDefinitionForLinker()) continue;
    program.getContext().emitError("Both programs define the kernel '" + bareKernelName(function) + "'.");
    return false;
  }
  constexpr StringLiteral kernels = "llvm.global.annotations";
  const GlobalVariable* own = program.getNamedGlobal(kernels);
  GlobalVariable* others = further->getNamedGlobal(kernels);
  // Comes before the link, while both tables still exist. The test for an array is what
  // giveRowsTheTypeOf() relies on.
  if (own && others && own->getValueType()->isArrayTy()) giveRowsTheTypeOf(*own, *others);
  return !Linker::linkModules(program, std::move(further));
}

void matchCallsAndCallees(Module& program) {
  // LLVM names no called function when the callee is behind a cast or its type differs from the
  // call's. The loop steps ahead before the body runs, because callDirectly() erases the call.
  for (Function& function : program)
    for (Instruction& instruction : make_early_inc_range(instructions(function)))
      if (auto* call = dyn_cast<CallInst>(&instruction); call && !call->getCalledFunction())
        if (auto* callee = dyn_cast<Function>(call->getCalledOperand()->stripPointerCasts()))
          callDirectly(*call, *callee);
}

// Library functions may call wide variants that only the expansion makes, so the two take turns.
LibraryResult linkBuiltinLibrary(Module& program, ArrayRef<StringRef> alsoWanted, LibraryTimes& times) {
  // Noted before the first link, so that only variables from the library can be removed at the
  // end.
  SmallPtrSet<const GlobalVariable*, 32> ownVariables;
  for (const GlobalVariable& variable : program.globals()) ownVariables.insert(&variable);
  // Only the first round needs the extra names; later ones follow the declarations that linking
  // and expansion have added.
  for (;; alsoWanted = {}) {
    // Must precede the lookup: a call of a 16-wide form gets bodies for widths 16, 8, 4 and 2, and
    // only the scalar form is left to be found.
    clpVectorExpansion(program);
    // Each round needs a new resolver, since link() uses up the modules of the old one.
    const kcl::LeftOnFailure<LibraryResolver> resolver(program, times);
    if (!resolver->resolve(alsoWanted)) return LibraryResult::Unreadable;
    if (!resolver->hasFoundAny()) break;
    if (!resolver->link()) return LibraryResult::LinkFailed;
  }
  UnlinkGlobals(program, ownVariables);
  return LibraryResult::Linked;
}

void allowMultiplyAdds(Module& program) {
  for (Function& function : program) {
    if (function.hasWeakODRLinkage() && function.getName().startswith("__")) continue;
    for (Instruction& instruction : instructions(function)) {
      // Vectors count by their elements, so a sum of `<4 x double>` is marked as well.
      const unsigned opcode = instruction.getOpcode();
      if ((opcode == Instruction::FAdd || opcode == Instruction::FSub) &&
          instruction.getType()->getScalarType()->isDoubleTy())
        instruction.setHasAllowContract(true);
    }
  }
}

void defineConstantFunction(Module& module, StringRef name, uint32_t value) {
  IRBuilder<> builder(module.getContext());
  auto* function = dyn_cast<Function>(module.getOrInsertFunction(name, builder.getInt32Ty()).getCallee());
  if (!function) return;  // the program has taken the name for something else
  // This also resets the linkage to external, so the weak linkage has to be set after it.
  function->deleteBody();
  function->setLinkage(GlobalValue::WeakODRLinkage);  // linked programs may be linked again
  // Old attributes go first, because one such as `noinline` can't stand beside `alwaysinline`.
  function->setAttributes({});
  for (const Attribute::AttrKind kind : {Attribute::NoUnwind, Attribute::ReadNone, Attribute::AlwaysInline})
    function->addFnAttr(kind);
  builder.SetInsertPoint(BasicBlock::Create(module.getContext(), "entry", function));
  builder.CreateRet(builder.getInt32(value));
}

}  // namespace llvm
