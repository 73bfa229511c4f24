// Walks the file scope, and makes the module's variables. Each is declared at its first use and initialised
// later, so initialisers may refer to each other in circles.
#include "e2l/module.h"

#include <llvm/IR/Constants.h>

#include "e2l/constants.h"
#include "e2l/debug.h"
#include "e2l/kernels.h"
#include "e2l/reflection/table.h"
#include "frontend/classes/class_traits.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/opencl/kernel_meta.h"

namespace diz2llvm {
namespace {

bool isDefinition(const a_variable* variable) {
  // `extern int x;` is only a declaration, but `extern int x = 1;` defines. A weakref never does,
  // as it is another name for its target.
  return !variable->is_weakref && (variable->storage_class != sc_extern || variable->init_kind != initk_none);
}

bool isReadOnly(const a_variable* variable) {
  const unsigned space = getAddrSpaceId(variable->type);
  if (space == as_constant) return true;
  const a_type_qualifier_set qualifiers = get_original_type_qualifiers(variable->type);
  // The mask must leave const alone: `const volatile int` keeps both bits and fails. `extern const
  // int a;` has no initialiser here and fails too, so that its value isn't taken as known.
  return space != as_local && space != as_region && (qualifiers & (TQ_CONST | TQ_VOLATILE)) == TQ_CONST &&
         variable->init_kind == initk_static && !has_mutable_part(variable->type);
}

// A device has no threads of a host.
llvm::GlobalValue::ThreadLocalMode threadLocalModeOf(const a_variable* variable) {
  const bool isForHost = settings.kiv_opencl_language_version == opencl_none;
  return variable->is_thread_local && isForHost ? llvm::GlobalValue::GeneralDynamicTLSModel
                                                : llvm::GlobalValue::NotThreadLocal;
}

void reflectKernel(OclType& table, std::string_view name, const a_routine* kernel) {
  table.addKernel(name);
  for (const a_variable* parameter : each(kernel->assoc_scope->parameters))
    table.addKernelParamType(name, parameter->type);
}

}  // namespace

E2lModule::E2lModule(llvm::Module& module, bool namesValues, OclType* reflectedTypes)
    : module(module),
      context(module.getContext()),
      layout(module.getDataLayout()),
      namesValues(namesValues),
      types(context, layout),
      debug(settings.kiv_opencl_enable_debuginfo ? std::make_unique<E2lDebug>(module) : nullptr),
      reflectedTypes_(reflectedTypes) {}

// Defined here because `unique_ptr` needs the complete `E2lDebug`, which the header only declares.
E2lModule::~E2lModule() = default;

void E2lModule::translate(const a_scope* fileScope) {
  // Other variables, such as an unused `extern int x;` or `static int x;`, are declared only if
  // something refers to them.
  for (const a_variable* variable : each(fileScope->variables))
    if ((variable->aliased_variable && !variable->is_weakref) || variable->init_kind != initk_none ||
        variable->storage_class == sc_unspecified)
      getGlobal(variable);

  KernelAnnotations annotations(*this);
  for (const a_routine* routine : each(fileScope->routines)) {
    llvm::Function* function = transFuncDef(routine);
    const auto kernelName = OclMeta::decodeKernel(routine);
    if (!function || !kernelName) continue;
    annotations.addKernel(*kernelName, routine, function);
    if (reflectedTypes_) reflectKernel(*reflectedTypes_, *kernelName, routine);
  }

  // An initialiser may name a variable for the first time and so append to this list while the
  // loop runs. The index and the repeated `size()` pick it up, where iterators would be
  // invalidated.
  for (size_t i = 0; i < uninitialised_.size(); ++i) transGlobalVar(uninitialised_[i]);
  initialiseStaticObjects(fileScope);
  annotations.emitAnnotationInfo();
  markCallersOfBarriers();
  if (debug) debug->finalize();
}

// ---- names and linkage ----

llvm::GlobalValue::LinkageTypes linkageOf(a_storage_class storage, bool isWeak) {
  if (storage == sc_static) return llvm::GlobalValue::InternalLinkage;
  return isWeak ? llvm::GlobalValue::WeakAnyLinkage : llvm::GlobalValue::ExternalLinkage;
}

void declareAgain(llvm::GlobalValue* known, llvm::GlobalValue::LinkageTypes linkage) {
  // A strong declaration wins in either order: a plain one after a weak one changes the linkage to
  // external, while a weak one after a plain one changes nothing.
  if (known->hasExternalWeakLinkage()) known->setLinkage(linkage);
}

void setGlobalVisibility(llvm::GlobalValue* global, an_elf_visibility_kind visibility) {
  // LLVM allows local symbols default visibility only.
  if (global->hasLocalLinkage()) return;
  if (visibility == evk_hidden || visibility == evk_internal)
    global->setVisibility(llvm::GlobalValue::HiddenVisibility);
  if (visibility == evk_protected) global->setVisibility(llvm::GlobalValue::ProtectedVisibility);
}

llvm::Constant* castConstantPointer(llvm::Constant* pointer, llvm::Type* type) {
  if (pointer->isNullValue()) return llvm::Constant::getNullValue(type);
  return llvm::ConstantExpr::getPointerBitCastOrAddrSpaceCast(pointer, type);
}

// What other modules see must have its very name; what they don't see makes room.
void E2lModule::claimName(llvm::GlobalValue* global, std::string_view name) {
  llvm::GlobalValue* holder = module.getNamedValue(name);
  // Callers create the global without a name, so that LLVM doesn't add a suffix before this
  // choice. A local one accepts a suffix; an external `f` takes the name from a static `f`, which
  // then gets a changed one. Two that other modules see can't both have it.
  if (!holder || global->hasLocalLinkage()) return global->setName(name);
  if (!holder->hasLocalLinkage()) cannotTranslate("a second entity of this name");
  global->takeName(holder);
  holder->setName(name);
}

llvm::Constant* E2lModule::makeAlias(llvm::Constant* aliasee, std::string_view name, bool isWeak) {
  llvm::Type* type = aliasee->getType();
  auto* alias = llvm::GlobalAlias::create(type->getPointerElementType(), type->getPointerAddressSpace(),
                                          linkageOf(sc_extern, isWeak), "", aliasee, &module);
  claimName(alias, name);
  return alias;
}

// ---- variables ----

llvm::Constant* E2lModule::getGlobal(const a_variable* declared) {
  // Declarations with one canonical entry share a global, but the result has the type of the one
  // asked for: `extern int a[];` and `int a[4];` give one global and two pointer types.
  const a_variable* variable = canonical_entry(declared);
  llvm::Value* global = entities_.lookup(variable);
  if (!global) {
    check_stack();
    const a_variable* aliased = variable->aliased_variable;
    // A weakref makes no symbol and stands for its target; another alias gets a symbol of its own.
    // The map is written only after this, as the recursion may add to it.
    global = !aliased               ? declareGlobalVar(variable)
             : variable->is_weakref ? getGlobal(aliased)
                                    : makeAlias(getGlobal(aliased), linkNameOf(variable), variable->is_weak);
    entities_[variable] = global;
  }
  llvm::Type* type =
      is_void_type(declared->type) ? llvm::Type::getInt8Ty(context) : types.translate(declared->type);
  return castConstantPointer(llvm::cast<llvm::Constant>(global),
                             type->getPointerTo(getAddrSpaceId(declared->type)));
}

// The declarations of one external variable, of which blocks may have their own, share one global.
llvm::GlobalVariable* E2lModule::declareGlobalVar(const a_variable* variable) {
  if (isDefinition(variable)) uninitialised_.push_back(variable);
  const std::string_view name = linkNameOf(variable, "__T");
  // Weak and merged linkage wait for `transGlobalVar`; until then a definition is plainly external
  // or internal.
  const auto linkage =
      isDefinition(variable) ? linkageOf(variable->storage_class, false) : linkageOfDeclaration(variable);
  const bool isExternal = linkage != llvm::GlobalValue::InternalLinkage;
  // Internal variables are never looked up by name: two functions may each have a `static int n`,
  // and these must stay apart.
  if (llvm::GlobalVariable* known = isExternal ? module.getGlobalVariable(name) : nullptr) {
    declareAgain(known, linkage);
    return known;
  }

  llvm::Type* type =
      is_void_type(variable->type) ? llvm::Type::getInt8Ty(context) : types.translate(variable->type);
  auto* global = new llvm::GlobalVariable(module, type, isReadOnly(variable), linkage, nullptr, "", nullptr,
                                          threadLocalModeOf(variable), getAddrSpaceId(variable->type));
  claimName(global, name);
  global->setAlignment(llvm::Align(alignment_of_variable(variable)));
  setGlobalVisibility(global, variable->ELF_visibility);
  return global;
}

void E2lModule::transGlobalVar(const a_variable* variable) {
  error_position = variable->source_corresp.decl_position;
  const unsigned space = getAddrSpaceId(variable->type);
  const bool isPrivate = address_space_of(variable->type) == as_private;
  llvm::Type* type = types.translate(variable->type);
  // Static storage starts as zero, but without an initialiser local, region and private memory
  // starts undefined: `global int x;` gets 0 and `local int x;` gets undef.
  llvm::Constant* value = llvm::Constant::getNullValue(type);
  if (variable->init_kind == initk_static)
    value = transConst(*this, variable->initializer.constant, variable->type);
  else if (variable->init_kind == initk_dynamic)
    cannotTranslate("an initializer that is not constant");
  else if (space == as_local || space == as_region || isPrivate)
    value = llvm::UndefValue::get(type);

  // The entry may be a cast by now, if the variable was retyped through another declaration that
  // shares its global.
  auto* global = llvm::cast<llvm::GlobalVariable>(entities_.lookup(variable)->stripPointerCasts());
  // LLVM wants the initialiser's type to be the global's own, so a new global takes over. The old
  // one gives its attributes, including the thread-local mode, and its name; then its uses move,
  // and with them the handles in `entities_`. Only an unused value may be erased, so that comes
  // last.
  if (value->getType() != global->getValueType()) {
    auto* retyped =
        new llvm::GlobalVariable(module, value->getType(), false, global->getLinkage(), nullptr, "", global,
                                 llvm::GlobalValue::NotThreadLocal, global->getAddressSpace());
    retyped->copyAttributesFrom(global);
    retyped->takeName(global);
    global->replaceAllUsesWith(castConstantPointer(retyped, global->getType()));
    std::exchange(global, retyped)->eraseFromParent();
  }
  global->setInitializer(value);
  global->setConstant(isReadOnly(variable));
  if (variable->section) global->setSection(variable->section);
  global->setLinkage(linkageOfDefinition(variable));
  if (variable->storage_class == sc_static && isPrivate)
    global->setLinkage(llvm::GlobalValue::PrivateLinkage);
  // A tentative `int x;` becomes common, so that the linker merges it with others of its name;
  // `int x = 0;` stays external. LLVM accepts common linkage only for writable globals with a zero
  // initialiser.
  if (global->hasExternalLinkage() && !global->isThreadLocal() && variable->storage_class == sc_unspecified &&
      variable->init_kind == initk_none && value->isNullValue() && !global->isConstant())
    global->setLinkage(llvm::GlobalValue::CommonLinkage);
  if (debug) debug->emitGlobalVariable(variable, global);
}

llvm::GlobalVariable* E2lModule::getConstantVar(llvm::Constant* value, const llvm::Twine& name,
                                                unsigned space) {
  return new llvm::GlobalVariable(module, value->getType(), true, llvm::GlobalValue::InternalLinkage, value,
                                  name, nullptr, llvm::GlobalValue::NotThreadLocal, space);
}

llvm::GlobalVariable* E2lModule::getConstantStrVar(std::string_view text, const llvm::Twine& name) {
  // The string gets a terminating zero: `ab` becomes an array of three bytes.
  return getConstantVar(llvm::ConstantDataArray::getString(context, text), name);
}

}  // namespace diz2llvm
