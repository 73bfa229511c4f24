// Builds LLVM's debug metadata beside the code.
#include "e2l/debug.h"

#include <llvm/ADT/StringExtras.h>
#include <llvm/IR/Constants.h>
#include <llvm/IR/Module.h>
#include <llvm/Support/FileSystem.h>
#include <llvm/Support/Path.h>

#include "frontend/lex/positions.h"

namespace diz2llvm {
namespace {

using namespace llvm::dwarf;
using llvm::DINode;
using llvm::DIType;

struct BasicType {
  const char* name;
  TypeKind encoding;
};
// By an_integer_kind and a_float_kind.
constexpr BasicType kIntegers[] = {
    {"char", DW_ATE_signed_char},
    {"char", DW_ATE_signed_char},
    {"unsigned char", DW_ATE_unsigned_char},
    {"short", DW_ATE_signed},
    {"unsigned short", DW_ATE_unsigned},
    {"int", DW_ATE_signed},
    {"unsigned int", DW_ATE_unsigned},
    {"long", DW_ATE_signed},
    {"unsigned long", DW_ATE_unsigned},
    {"long long", DW_ATE_signed},
    {"unsigned long long", DW_ATE_unsigned},
};
constexpr const char* kFloats[] = {"half", "float", "double", "long double"};

uint64_t bitsOf(const a_type* type) { return size_of_type(type) * targ_char_bit; }
uint32_t alignmentBitsOf(const a_type* type) { return alignment_of_type(type) * targ_char_bit; }

}  // namespace

E2lDebug::E2lDebug(llvm::Module& module)
    : builder(module),
      theCU(builder.createCompileUnit(
          settings.C_dialect == C_dialect_cplusplus ? DW_LANG_C_plus_plus : DW_LANG_C89,
          getOrCreateFile(module.getName()), "clc", false, "", 0)) {
  module.addModuleFlag(llvm::Module::Warning, "Debug Info Version", llvm::DEBUG_METADATA_VERSION);
}

// Also when the translation is given up: the builder's unfinished nodes belong to nobody.
void E2lDebug::finalize() {
  if (!std::exchange(finalized, true)) builder.finalize();
}

// ---- places ----

llvm::DIFile* E2lDebug::getOrCreateFile(llvm::StringRef name) {
  llvm::DIFile*& file = files[name];
  if (!file) {
    llvm::SmallString<256> path(name);
    llvm::sys::fs::make_absolute(path);
    file = builder.createFile(llvm::sys::path::filename(path), llvm::sys::path::parent_path(path));
  }
  return file;
}

E2lDebug::E2lSource E2lDebug::resolve(a_source_position position) {
  const a_file_and_line place = conv_seq_to_file_and_line(position.seq);
  if (!place.file) return {theCU->getFile(), 0, 0};
  return {getOrCreateFile(place.file_name()), static_cast<unsigned>(place.line), position.column};
}

llvm::DIScope* E2lDebug::contextOf(const a_scope* scope, llvm::DIFile* file) {
  if (scope && scope->kind == sck_class_struct_union) return transType(scope->assoc_type);
  if (!scope || scope->kind != sck_namespace) return file;
  check_stack();
  return builder.createNameSpace(contextOf(scope->parent, file),
                                 sourceName(scope->assoc_namespace->source_corresp), false);
}

// A function may go on in an included file, or behind a #line.
llvm::DILocation* E2lDebug::locationOf(a_source_position position) {
  const E2lSource source = resolve(position);
  llvm::DILocalScope* scope = scopeStack.back();
  if (source.line != 0 && source.file != scope->getFile())
    scope = builder.createLexicalBlockFile(scope, source.file);
  return llvm::DILocation::get(scope->getContext(), source.line, source.column, scope);
}

void E2lDebug::emitFunctionBegin(const a_routine* routine, llvm::Function* function) {
  const E2lSource source = resolve(routine->assoc_scope->assoc_block->position);
  llvm::DISubprogram* subprogram = builder.createFunction(
      contextOf(routine->source_corresp.parent_scope, source.file), sourceName(routine->source_corresp),
      linkName(routine->source_corresp), source.file, source.line,
      transFuncType(f_skip_typerefs(routine->type)), source.line, DINode::FlagZero,
      llvm::DISubprogram::toSPFlags(function->hasLocalLinkage(), true, false));
  function->setSubprogram(subprogram);
  scopeStack.push_back(subprogram);
}

void E2lDebug::emitRegionBegin(a_source_position position) {
  const E2lSource source = resolve(position);
  scopeStack.push_back(
      builder.createLexicalBlock(scopeStack.back(), source.file, source.line, source.column));
}

// ---- variables ----

void E2lDebug::emitGlobalVariable(const a_variable* variable, llvm::GlobalVariable* global) {
  const E2lSource source = resolve(variable->source_corresp.decl_position);
  global->addDebugInfo(builder.createGlobalVariableExpression(
      theCU, linkName(variable->source_corresp, global->getName()), "", source.file, source.line,
      transType(f_skip_typerefs(variable->type)), true));
}

void E2lDebug::emitLocalVariable(const a_variable* variable, unsigned number, llvm::Value* storage,
                                 llvm::BasicBlock* block) {
  if (variable->lowering_generated || (number == 0 && !variable->source_corresp.name)) return;
  const a_source_position position = variable->source_corresp.decl_position;
  const E2lSource source = resolve(position);
  const std::string_view name = linkName(variable->source_corresp);
  DIType* type = transType(variable->type);
  llvm::DILocalVariable* described =
      number
          ? builder.createParameterVariable(scopeStack.back(), name, number, source.file, source.line, type)
          : builder.createAutoVariable(scopeStack.back(), name, source.file, source.line, type);
  builder.insertDeclare(storage, described, builder.createExpression(), locationOf(position), block);
}

// ---- types ----

DIType* E2lDebug::transType(const a_type* type) {
  if (DIType* known = typeCache.lookup(type)) return known;
  check_stack();
  DIType* described = transNewType(type);
  return typeCache[type] = described;
}

// Null for void.
DIType* E2lDebug::transNewType(const a_type* type) {
  switch (type->kind) {
    case tk_integer:
      if (type->enum_type) return transEnumType(type);
      return builder.createBasicType(kIntegers[type->int_kind].name, bitsOf(type),
                                     kIntegers[type->int_kind].encoding);
    case tk_float:
      return builder.createBasicType(kFloats[type->float_kind], bitsOf(type), DW_ATE_float);
    case tk_pointer:
      if (type->is_reference)
        return builder.createReferenceType(DW_TAG_reference_type, transType(type->type_pointed_to));
      return builder.createPointerType(transType(type->type_pointed_to), bitsOf(type), alignmentBitsOf(type),
                                       getPointeeAddrSpaceId(type));
    case tk_routine:
      return transFuncType(type);
    case tk_array:
      return transArrayType(type);
    case tk_struct:
    case tk_union:
      return transStructUnionType(type);
    case tk_typeref:
      return transTyperefType(type);
    case tk_vector:
      return transVectorType(type);
    default:
      return nullptr;
  }
}

DIType* E2lDebug::transEnumType(const a_type* type) {
  std::vector<llvm::Metadata*> enumerators;
  for (const a_constant* constant : each(type->enum_info.constant_list))
    enumerators.push_back(builder.createEnumerator(
        linkName(constant->source_corresp), constant->integer_value, !astTypeIsSigned(constant->type)));
  const E2lSource source = resolve(type->source_corresp.decl_position);
  return builder.createEnumerationType(source.file, sourceName(type->source_corresp), source.file,
                                       source.line, bitsOf(type), alignmentBitsOf(type),
                                       builder.getOrCreateArray(enumerators), nullptr);
}

// Still without members, which may refer to it.
llvm::DICompositeType* E2lDebug::createComposite(unsigned tag, const a_type* type, llvm::StringRef name) {
  const E2lSource source = resolve(type->source_corresp.decl_position);
  const a_scope* scope = type->source_corresp.parent_scope;
  llvm::DIScope* context =
      scope && scope->kind == sck_namespace ? contextOf(scope, source.file) : source.file;
  auto* composite = llvm::DICompositeType::getDistinct(
      theCU->getContext(), tag, name, source.file, source.line, context, nullptr, bitsOf(type),
      alignmentBitsOf(type), 0, type->incomplete ? DINode::FlagFwdDecl : DINode::FlagZero, nullptr, 0,
      nullptr);
  typeCache[type] = composite;
  return composite;
}

void E2lDebug::transTemplateArguments(const a_template_arg_list& arguments, std::string& name,
                                      std::vector<llvm::Metadata*>& described) {
  for (const a_template_arg& argument : arguments) {
    if (&argument != arguments.begin()) name += ',';
    if (argument.is_pack) {
      transTemplateArguments(argument.pack, name, described);
    } else if (argument.kind == tpk_type) {
      DIType* type = transType(argument.type);
      const std::string typeName = type ? type->getName().str() : "";
      name += typeName;
      described.push_back(builder.createTemplateTypeParameter(theCU, typeName, type, false));
    } else if (argument.kind == tpk_nontype && argument.constant->kind == ck_integer) {
      const a_type* type = f_skip_typerefs(argument.constant->type);
      const bool isSigned = astTypeIsSigned(type);
      auto* value = llvm::ConstantInt::get(llvm::Type::getIntNTy(theCU->getContext(), bitsOf(type)),
                                           argument.constant->integer_value, isSigned);
      const std::string number = llvm::toString(value->getValue(), 10, isSigned);
      name += number;
      described.push_back(builder.createTemplateValueParameter(theCU, number, transType(type), false, value));
    }
  }
}

DIType* E2lDebug::transStructUnionType(const a_type* type) {
  const a_class_type_supplement* info = type->class_type_supplement;
  std::string name(sourceName(type->source_corresp));
  std::vector<llvm::Metadata*> arguments;
  if (info && info->instance) {
    name += '<';
    transTemplateArguments(info->instance->arguments, name, arguments);
    name += '>';
    if (DIType* known = typeCache.lookup(type)) return known;  // an argument has it as a member
  }
  const unsigned tag = type->kind == tk_union            ? DW_TAG_union_type
                       : info && info->declared_as_class ? DW_TAG_class_type
                                                         : DW_TAG_structure_type;
  llvm::DICompositeType* composite = createComposite(tag, type, name);
  std::vector<llvm::Metadata*> members;
  for (const a_field* field : each(type->field_list)) members.push_back(transMember(composite, field));
  for (const an_il_entity_list_entry* entry : each(info ? info->friends : nullptr))
    if (entry->kind == iek_type)
      members.push_back(builder.createFriend(
          composite, transType(f_skip_typerefs(static_cast<const a_type*>(entry->entity)))));
  builder.replaceArrays(composite, builder.getOrCreateArray(members),
                        arguments.empty() ? llvm::DINodeArray() : builder.getOrCreateArray(arguments));
  return composite;
}

DIType* E2lDebug::transMember(llvm::DIScope* owner, const a_field* field) {
  const E2lSource source = resolve(field->source_corresp.decl_position);
  const a_type* type = f_skip_typerefs(field->type);
  return builder.createMemberType(owner, linkName(field->source_corresp), source.file, source.line,
                                  bitsOf(type), alignmentBitsOf(type), field->offset * targ_char_bit,
                                  DINode::FlagZero, transType(type));
}

// A struct with the members s0 to sf.
DIType* E2lDebug::transVectorType(const a_type* type) {
  llvm::DICompositeType* composite =
      createComposite(DW_TAG_structure_type, type, sourceName(type->source_corresp));
  const a_type* element = type->element_type;
  std::vector<llvm::Metadata*> members;
  for (uint64_t i = 0; i < type->number_of_elements; ++i)
    members.push_back(builder.createMemberType(composite, "s" + llvm::utohexstr(i, true), theCU->getFile(), 0,
                                               bitsOf(element), alignmentBitsOf(element), i * bitsOf(element),
                                               DINode::FlagZero, transType(element)));
  builder.replaceArrays(composite, builder.getOrCreateArray(members));
  return composite;
}

DIType* E2lDebug::transTyperefType(const a_type* type) {
  DIType* underlying = transType(type->typeref_type);
  if (type->qualifiers & TQ_CONST) return builder.createQualifiedType(DW_TAG_const_type, underlying);
  if (type->qualifiers & TQ_VOLATILE) return builder.createQualifiedType(DW_TAG_volatile_type, underlying);
  if (type->qualifiers & TQ_RESTRICT) return builder.createQualifiedType(DW_TAG_restrict_type, underlying);
  if (type->qualifiers != TQ_NONE || !type->source_corresp.name) return underlying;
  return builder.createTypedef(underlying, type->source_corresp.name, theCU->getFile(), 0, theCU);
}

llvm::DISubroutineType* E2lDebug::transFuncType(const a_type* type) {
  std::vector<llvm::Metadata*> types = {transType(type->return_type)};
  for (const a_param_type* parameter : each(routine_type_info(type)->param_type_list))
    types.push_back(transType(parameter->type));
  return builder.createSubroutineType(builder.getOrCreateTypeArray(types));
}

DIType* E2lDebug::transArrayType(const a_type* type) {
  std::vector<llvm::Metadata*> ranges;
  const a_type* level = type;
  for (; level->kind == tk_array; level = f_skip_typerefs(level->element_type))
    ranges.push_back(builder.getOrCreateSubrange(
        0, is_incomplete_array_type(level) ? -1 : static_cast<int64_t>(level->number_of_elements)));
  return builder.createArrayType(bitsOf(type), alignmentBitsOf(type), transType(level),
                                 builder.getOrCreateArray(ranges));
}

}  // namespace diz2llvm
