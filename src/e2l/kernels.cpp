// Writes a record for each kernel, and tables of its parameters by property.
#include "e2l/kernels.h"

#include <llvm/IR/Constants.h>

#include "e2l/cpu/cpu.h"
#include "frontend/opencl/opencl_types.h"

namespace diz2llvm {
namespace {

using llvm::Constant;

// The tables that list the names of the parameters with some property.
struct ParameterProperty {
  const char* table;
  bool (*holds)(a_type* type);
};
// Each entry makes one table per kernel, and a parameter goes into every table whose test holds:
// `global const int* restrict p` is in `readonlypointer`, `restrictpointer` and `argtypeconst`
// alike.
constexpr ParameterProperty kProperties[] = {
    {"sampler", is_opencl_sampler},
    {"readonlypointer",
     [](a_type* type) { return isRestrictPointer(type) && (pointeeQualifiers(type) & TQ_CONST); }},
    {"signedOrSignedpointee",
     [](a_type* type) { return astTypeIsSigned(is_pointer_type(type) ? type_pointed_to(type) : type); }},
    {"restrictpointer", [](a_type* type) { return isRestrictPointer(type); }},
    {"volatilepointer",
     [](a_type* type) {
       // What counts is the pointee: `volatile int* p` is listed, `int* volatile p` and a plain
       // `volatile int` are not.
       return is_pointer_type(type) && is_or_has_volatile_qualified_type(type_pointed_to(type));
     }},
    {"argtypeconst",
     [](a_type* type) {
       // For a pointer the pointee decides, so `const int*` is listed and `int* const` is not;
       // other types go by their own const.
       return is_pointer_type(type) ? (pointeeQualifiers(type) & TQ_CONST) != 0
                                    : is_const_qualified_type(type);
     }},
};

// "RWG64,1,1"; nothing for a size that isn't given.
std::string sizeAttribute(const char* tag, const a_work_size& size) {
  if (size == a_work_size{}) return "";
  return tag + std::to_string(size[0]) + "," + std::to_string(size[1]) + "," + std::to_string(size[2]);
}

}  // namespace

std::string getArgTypeName(const a_type* declared) {
  check_stack();
  // Typedefs are kept, so one is spelled by its own name and not by what it stands for. Pointers
  // recurse and add a star at each level: a pointer to a pointer to `struct S` gives `struct S**`.
  a_type* type = skip_typerefs_not_typedefs(declared);
  if (const an_image_info* image = get_image_type_info(type)) return image->name;
  const std::string name(linkName(type->source_corresp));
  const a_class_type_supplement* info = type->class_type_supplement;
  switch (type->kind) {
    case tk_typeref:
      return name;
    case tk_struct:
      return (info && info->declared_as_class ? "class " : "struct ") + name;
    case tk_union:
      return "union " + name;
    case tk_pointer:
      return getArgTypeName(type->type_pointed_to) + "*";
    case tk_void:
      return "void";
    case tk_integer:
    case tk_float:
    case tk_vector:
      return type->enum_type ? "enum " + name : opencl_get_type_name(type);
    default:
      // Other kinds give an empty string, which `argtypename` still lists, so that later entries
      // keep their places.
      return "";
  }
}

Constant* KernelAnnotations::untyped(Constant* pointer) const {
  // An array needs elements of one type, but functions, strings and variables may lie in different
  // address spaces; as `i8*` in the default space they all fit.
  return castConstantPointer(pointer, llvm::Type::getInt8PtrTy(unit_.context));
}

Constant* KernelAnnotations::text(std::string_view text, const char* name) const {
  return untyped(unit_.getConstantStrVar(text, name));
}

void KernelAnnotations::addKernel(std::string_view name, const a_routine* routine, llvm::Function* function) {
  const OclKernel& kernel = oclMetaInstance->kernelEntry(name);
  // Either way the kernel also gets an annotation record below. The tables read the names of the
  // function's arguments, so the function must have been translated before this call.
  if (settings.kiv_opencl_enable_llvmmeta) {
    emitCpuKernelRecord(unit_, name, routine, kernel);
    addStubFunction(unit_, name, routine, function);
  } else {
    emitParameterMeta(routine, *function, kernel);
  }
  addKernelAnnotationInfo(function, kernel);
}

// The tables name the parameters as the translated function does, where also those without names differ.
void KernelAnnotations::emitParameterMeta(const a_routine* routine, const llvm::Function& function,
                                          const OclKernel& kernel) {
  // `entryOf` gives null for a parameter that the table doesn't list.
  const auto emitTable = [&](const char* table, const auto& entryOf) {
    Constants entries;
    // The iterator moves in step with the parameters, also past those a table leaves out, because
    // the increment is in the call's argument. This needs a function with one argument per
    // parameter and no hidden one in front.
    const llvm::Argument* argument = function.arg_begin();
    for (const a_variable* parameter : each(routine->assoc_scope->parameters))
      if (Constant* entry = entryOf(parameter, (argument++)->getName())) entries.push_back(entry);
    emitMetaDataAnnotation(entries,
                           "llvm." + llvm::Twine(table) + ".annotations." + routine->source_corresp.name,
                           linkageOf(sc_extern, routine->is_weak));
  };
  const auto numbered = [&](llvm::StringRef name, int number) -> Constant* {
    // Zero or less stands for a parameter without the property, such as one missing from
    // `constPtrParamSizes`, and yields no entry.
    if (number <= 0) return nullptr;
    Constant* value = llvm::ConstantInt::get(llvm::Type::getInt32Ty(unit_.context), number);
    return llvm::ConstantStruct::getAnon({text(name), value}, true);
  };

  emitTable("image", [&](const a_variable* parameter, llvm::StringRef name) {
    return numbered(name, analyze_image_type(parameter->type));
  });
  emitTable("constpointer", [&](const a_variable*, llvm::StringRef name) {
    const auto size = kernel.constPtrParamSizes.find(name.str());
    return numbered(name, size == kernel.constPtrParamSizes.end() ? 0 : size->second);
  });
  emitTable("argtypename", [&](const a_variable* parameter, llvm::StringRef) {
    return text(getArgTypeName(parameter->type));
  });
  for (const ParameterProperty& property : kProperties)
    emitTable(property.table, [&](const a_variable* parameter, llvm::StringRef name) {
      return property.holds(parameter->type) ? text(name) : nullptr;
    });
}

llvm::GlobalVariable* KernelAnnotations::emitVariableList(const an_auto_array_block& arrays,
                                                          const char* name) {
  Constants addresses;
  // `getGlobal` may declare a variable here for the first time, so kernels have to be added before
  // the module initialises its variables. If one is given another type later, just this list's
  // initialiser changes, and the queued record stays valid.
  for (const a_variable* variable : arrays.variables) addresses.push_back(untyped(unit_.getGlobal(variable)));
  auto* type = llvm::ArrayType::get(llvm::Type::getInt8PtrTy(unit_.context), addresses.size());
  return unit_.getConstantVar(llvm::ConstantArray::get(type, addresses), name, as_none);
}

void KernelAnnotations::addKernelAnnotationInfo(llvm::Function* function, const OclKernel& kernel) {
  // A kernel with a required size of 64,1,1, a hint of 32,1,1 and no region size gets
  // `RWG64,1,1HWG32,1,1`: the tags alone separate the parts.
  const std::string attributes = sizeAttribute("RWG", kernel.reqdWorkGroupSize.value_or(a_work_size{})) +
                                 sizeAttribute("HWG", kernel.workGroupSizeHint.value_or(a_work_size{})) +
                                 sizeAttribute("RWR", kernel.workRegionSize);
  Constants fields = {untyped(function), text(attributes, "sgv"), text("", "fgv"),
                      untyped(emitVariableList(kernel.localArrays, "lvgv"))};
  emitVariableList(kernel.regionArrays, "rvgv");
  // The setting must not change between kernels: with it a record has one more field, and the
  // final array takes the type of its first record for all.
  if (settings.kiv_opencl_enable_pvt_space) {
    llvm::GlobalVariable* list = emitVariableList(kernel.privateArrays, "pvgv");
    list->setLinkage(llvm::GlobalValue::PrivateLinkage);
    fields.push_back(untyped(list));
  }
  fields.push_back(llvm::ConstantInt::get(llvm::Type::getInt32Ty(unit_.context), 0));
  records_.push_back(llvm::ConstantStruct::getAnon(fields));
  if (!kernel.coarseRequest.empty())
    coarseRecords_.push_back(
        llvm::ConstantStruct::getAnon({untyped(function), text(kernel.coarseRequest, "coarse")}));
}

void KernelAnnotations::emitMetaDataAnnotation(const Constants& elements, const llvm::Twine& name,
                                               llvm::GlobalValue::LinkageTypes linkage) {
  // Without elements there is no first one to take the type from, and no table is made.
  if (elements.empty()) return;
  auto* type = llvm::ArrayType::get(elements[0]->getType(), elements.size());
  auto* table = new llvm::GlobalVariable(unit_.module, type, false, linkage,
                                         llvm::ConstantArray::get(type, elements), name);
  table->setSection("llvm.metadata");
}

void KernelAnnotations::emitAnnotationInfo() {
  // The linker joins appending arrays of one name from several modules. The records are gathered
  // until now because an array's length is part of its type.
  emitMetaDataAnnotation(records_, "llvm.global.annotations", llvm::GlobalValue::AppendingLinkage);
  emitMetaDataAnnotation(coarseRecords_, "llvm.coarse.annotations", llvm::GlobalValue::AppendingLinkage);
}

}  // namespace diz2llvm
