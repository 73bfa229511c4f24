// Entries for a source's types, variables, functions and scopes. Variables have a location where a directive
// holds them: arguments, objects on the private stack, and variables of BRIG. Those in registers have none.
#include "llvm_ext/target/brig/debug_info.h"

#include "llvm/CodeGen/LexicalScopes.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/IR/DebugInfoMetadata.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/target/function_info.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/types.h"

namespace llvm {
namespace HSAIL {

using namespace dwarf;

constexpr auto DW_AT_KIVIL_address_space = dwarf::Attribute(0x3ff1);

// ---- what all functions of a unit share ----

class BRIGDwarfCompileUnit {
 public:
  BRIGDwarfCompileUnit(const DICompileUnit& source, DwarfUnit& unit) : unit(unit), source_(source) {
    unit.root.addText(DW_AT_producer, source.getProducer());
    unit.root.addNumber(DW_AT_language, source.getSourceLanguage());
    unit.root.addText(DW_AT_name, source.getFilename());
    unit.root.addText(DW_AT_comp_dir, source.getDirectory());
    fileOf(source.getFile());
  }

  unsigned fileOf(const DIFile* file) {
    unsigned& number = files_[file];
    if (number) return number;
    const StringRef name = file ? file->getFilename() : "", folder = file ? file->getDirectory() : "";
    const bool isWhole = name.startswith("/") || folder.empty() || folder == source_.getDirectory();
    return number = unit.addFile(isWhole ? name.str() : (folder + "/" + name).str());
  }

  // Any node with a name, a file and a line.
  template <class Node>
  DwarfEntry& declare(DwarfEntry& parent, Tag tag, const Node& node, StringRef name = {}) {
    DwarfEntry& entry = parent.addChild(tag);
    entry.addText(DW_AT_name, name.empty() ? node.getName() : name);
    if (node.getLine()) {
      entry.addNumber(DW_AT_decl_file, fileOf(node.getFile()));
      entry.addNumber(DW_AT_decl_line, node.getLine());
    }
    return entry;
  }

  DwarfEntry& addVariable(DwarfEntry& parent, Tag tag, const DIVariable& variable, StringRef location,
                          StringRef name = {}) {
    DwarfEntry& entry = declare(parent, tag, variable, name);
    addType(entry, variable.getType());
    entry.addExpression(DW_AT_location, location);
    return entry;
  }

  DwarfEntry& addSubprogram(const DISubprogram& source) {
    DwarfEntry& entry = declare(unit.root, DW_TAG_subprogram, source);
    entry.addText(DW_AT_MIPS_linkage_name, source.getLinkageName());
    if (source.getType() && source.getType()->getTypeArray().size())
      addType(entry, source.getType()->getTypeArray()[0]);
    if (!source.isLocalToUnit()) entry.addFlag(DW_AT_external);
    return entry;
  }

  // What all inlined copies of a function refer to.
  const DwarfEntry* originOf(const DISubprogram& source) {
    if (const DwarfEntry* known = entries_.lookup(&source)) return known;
    DwarfEntry& entry = addSubprogram(source);
    entry.addNumber(DW_AT_inline, DW_INL_inlined);
    return entries_[&source] = &entry;
  }

  const DwarfEntry* entryOf(const DIType* type) {
    if (!type) return nullptr;
    if (const DwarfEntry* known = entries_.lookup(type)) return known;
    DwarfEntry& entry = declare(unit.root, type->getTag(), *type);
    entries_[type] = &entry;
    if (type->getSizeInBits()) entry.addNumber(DW_AT_byte_size, type->getSizeInBits() / 8);
    if (type->isForwardDecl()) entry.addFlag(DW_AT_declaration);
    if (const auto* basic = dyn_cast<DIBasicType>(type); basic && basic->getEncoding())
      entry.addNumber(DW_AT_encoding, basic->getEncoding());
    if (const auto* derived = dyn_cast<DIDerivedType>(type)) describe(*derived, entry);
    if (const auto* composite = dyn_cast<DICompositeType>(type)) describe(*composite, entry);
    if (const auto* function = dyn_cast<DISubroutineType>(type)) describe(*function, entry);
    return &entry;
  }

  DwarfUnit& unit;
  StringMap<DwarfEntry*> functions;  // that have code

 private:
  void addType(DwarfEntry& entry, const DIType* type) { entry.addReference(DW_AT_type, entryOf(type)); }

  void describe(const DIDerivedType& type, DwarfEntry& entry) {
    addType(entry, type.getBaseType());
    if (const auto space = type.getDWARFAddressSpace()) entry.addNumber(DW_AT_address_class, *space);
  }

  void describe(const DISubroutineType& type, DwarfEntry& entry) {
    const DITypeRefArray types = type.getTypeArray();
    for (unsigned i = 0; i < types.size(); ++i)
      addType(
          i == 0 ? entry : entry.addChild(types[i] ? DW_TAG_formal_parameter : DW_TAG_unspecified_parameters),
          types[i]);
  }

  void describe(const DICompositeType& type, DwarfEntry& entry) {
    addType(entry, type.getBaseType());
    if (type.isVector()) entry.addFlag(DW_AT_GNU_vector);
    for (const DINode* element : type.getElements()) {
      const auto* member = dyn_cast_or_null<DIDerivedType>(element);
      if (member && member->getTag() == DW_TAG_friend) {
        entry.addChild(DW_TAG_friend).addReference(DW_AT_friend, entryOf(member->getBaseType()));
      } else if (member) {
        addMember(*member, entry);
      } else if (const auto* enumerator = dyn_cast_or_null<DIEnumerator>(element)) {
        DwarfEntry& child = entry.addChild(DW_TAG_enumerator);
        child.addText(DW_AT_name, enumerator->getName());
        const APInt& value = enumerator->getValue();
        child.addSigned(
            DW_AT_const_value,
            (enumerator->isUnsigned() ? value.zextOrTrunc(64) : value.sextOrTrunc(64)).getSExtValue());
      } else if (const auto* range = dyn_cast_or_null<DISubrange>(element)) {
        DwarfEntry& child = entry.addChild(DW_TAG_subrange_type);
        const auto* count = range->getCount().dyn_cast<ConstantInt*>();
        if (count && !count->isNegative()) child.addNumber(DW_AT_count, count->getLimitedValue());
      }
    }
  }

  void addMember(const DIDerivedType& member, DwarfEntry& parent) {
    DwarfEntry& entry = declare(parent, member.getTag(), member);
    addType(entry, member.getBaseType());
    if (member.isBitField()) {
      entry.addNumber(DW_AT_bit_size, member.getSizeInBits());
      entry.addNumber(DW_AT_data_bit_offset, member.getOffsetInBits());
    } else {
      entry.addExpression(DW_AT_data_member_location,
                          dwarfOperation(DW_OP_plus_uconst, member.getOffsetInBits() / 8));
    }
  }

  const DICompileUnit& source_;
  DenseMap<const DIFile*, unsigned> files_;
  DenseMap<const DINode*, const DwarfEntry*> entries_;
};

// ---- one function ----

namespace {

const DIGlobalVariable* sourceOf(const GlobalVariable& variable) {
  SmallVector<DIGlobalVariableExpression*, 1> sources;
  variable.getDebugInfo(sources);
  return sources.empty() ? nullptr : sources.front()->getVariable();
}

// The kernel in which the source declares a variable of the module, or nothing, and the name that it has
// there.
std::pair<StringRef, StringRef> placeInSource(const DIGlobalVariable& variable) {
  const auto [kernel, name] = variable.getName().split("_cllocal_");
  if (!name.empty()) return {kernel, name};
  const auto* scope = dyn_cast_or_null<DILocalScope>(variable.getScope());
  return {scope ? scope->getSubprogram()->getName() : "", variable.getName()};
}

class FunctionDescriber {
 public:
  FunctionDescriber(const MachineFunction& function, const BrigPlaces& places, DwarfObject& object,
                    BRIGDwarfCompileUnit& unit)
      : function_(function), places_(places), object_(object), unit_(unit) {
    scopes_.initialize(function);
  }

  void describe() {
    const DISubprogram& source = *function_.getFunction().getSubprogram();
    addLines(source);
    unit_.unit.code.push_back(places_.code);
    DwarfEntry& entry = unit_.addSubprogram(source);
    unit_.functions[source.getName()] = &entry;
    object_.addCode(entry, {places_.code});
    if (scopes_.empty()) return;
    findArrays();
    findVariables(source);
    describe(*scopes_.getCurrentFunctionScope(), entry);
    for (const auto& [name, array] : arrays_)
      if (array.source) unit_.addVariable(entry, DW_TAG_variable, *array.source, array.location, name);
  }

 private:
  // A group or private variable of the module, which the source declares inside of a kernel.
  struct Array {
    const DIGlobalVariable* source;  // null once a scope's variable of that name has taken its place
    std::string location;
  };

  void addLines(const DISubprogram& source) {
    DwarfUnit& lines = unit_.unit;
    for (const MachineBasicBlock& block : function_) {
      for (const MachineInstr& instruction : block) {
        const auto [begin, end] = places_.instructions.lookup(&instruction);
        if (begin == end) continue;
        if (const DILocation* place = instruction.getDebugLoc(); place && place->getLine())
          lines.addLine(begin, unit_.fileOf(place->getFile()), place->getLine(), place->getColumn());
        else if (begin == places_.code.first)
          lines.addLine(begin, unit_.fileOf(source.getFile()), source.getScopeLine(), 0);
      }
    }
    lines.endLines(places_.code.second);
  }

  void findArrays() {
    for (const GlobalValue* global : namedBy(function_.getFunction())) {
      const auto* variable = dyn_cast<GlobalVariable>(global);
      const DIGlobalVariable* source =
          variable && isPerLaunch(variable->getAddressSpace()) ? sourceOf(*variable) : nullptr;
      if (!source) continue;
      arrays_[placeInSource(*source).second] = {source,
                                                object_.addressOf(places_.variables.lookup(variable))};
    }
  }

  void findVariables(const DISubprogram& source) {
    const auto& info = *function_.getInfo<HSAILMachineFunctionInfo>();
    for (const MachineFunction::VariableDbgInfo& object :
         const_cast<MachineFunction&>(function_).getVariableDbgInfo()) {
      if (!object.Var) continue;
      std::string& location = variables_[scopes_.findLexicalScope(object.Loc)][object.Var];
      unsigned space;  // clang writes it into the expression
      const DIExpression* const rest = DIExpression::extractAddressClass(object.Expr, space);
      if (places_.privateStack && !function_.getFrameInfo().isDeadObjectIndex(object.Slot) &&
          (!rest || rest->getNumElements() == 0))
        location = object_.addressOf(places_.privateStack) +
                   dwarfOperation(DW_OP_plus_uconst, info.frameOffsets[object.Slot]);
    }
    for (const MachineBasicBlock& block : function_)
      for (const MachineInstr& instruction : block)
        if (instruction.isDebugValue())
          variables_[scopes_.findLexicalScope(instruction.getDebugLoc())][instruction.getDebugVariable()];
    for (const DINode* node : source.getRetainedNodes())
      if (const auto* variable = dyn_cast<DILocalVariable>(node))
        variables_[scopes_.findLexicalScope(variable->getScope()->getNonLexicalBlockFileScope())][variable];
  }

  // A struct by value lies in its private copy.
  std::string locationOfArgument(StringRef name) const {
    std::string location;
    for (const Argument& argument : function_.getFunction().args()) {
      if (argument.getName() != name || argument.hasByValAttr()) continue;
      const auto& pieces = places_.arguments[argument.getArgNo()];
      for (const BrigPlaces::Piece& piece : pieces)
        location += object_.addressOf(piece.directive) +
                    (pieces.size() > 1 ? dwarfOperation(DW_OP_piece, piece.bytes) : "");
    }
    return location;
  }

  void addVariables(LexicalScope& scope, DwarfEntry& entry) {
    auto variables = variables_[&scope].takeVector();
    // Parameters come first, in their order.
    stable_sort(variables,
                [](const auto& a, const auto& b) { return a.first->getArg() - 1 < b.first->getArg() - 1; });
    for (auto& [variable, location] : variables) {
      if (variable->isParameter() && &scope == scopes_.getCurrentFunctionScope()) {
        if (std::string formal = locationOfArgument(variable->getName()); !formal.empty())
          location = std::move(formal);
      } else if (const auto array = arrays_.find(variable->getName());
                 array != arrays_.end() && location.empty()) {
        location = array->second.location;
        array->second.source = nullptr;
      }
      unit_.addVariable(entry, variable->isParameter() ? DW_TAG_formal_parameter : DW_TAG_variable, *variable,
                        location);
    }
  }

  std::vector<CodeRange> codeOf(LexicalScope& scope) const {
    std::vector<CodeRange> ranges;
    for (const auto& [first, last] : scope.getRanges()) {
      const CodeRange range = {places_.instructions.lookup(first).first,
                               places_.instructions.lookup(last).second};
      if (range.first < range.second) ranges.push_back(range);
    }
    return ranges;
  }

  void describe(LexicalScope& scope, DwarfEntry& entry) {
    addVariables(scope, entry);
    for (LexicalScope* inner : scope.getChildren()) {
      const auto* callee = dyn_cast<DISubprogram>(inner->getScopeNode());
      DwarfEntry& child = entry.addChild(callee ? DW_TAG_inlined_subroutine : DW_TAG_lexical_block);
      if (const DILocation* call = callee ? inner->getInlinedAt() : nullptr) {
        child.addReference(DW_AT_abstract_origin, unit_.originOf(*callee));
        child.addNumber(DW_AT_call_file, unit_.fileOf(call->getFile()));
        child.addNumber(DW_AT_call_line, call->getLine());
      }
      object_.addCode(child, codeOf(*inner));
      describe(*inner, child);
    }
  }

  const MachineFunction& function_;
  const BrigPlaces& places_;
  DwarfObject& object_;
  BRIGDwarfCompileUnit& unit_;
  LexicalScopes scopes_;
  MapVector<StringRef, Array> arrays_;
  MapVector<const LexicalScope*, MapVector<const DILocalVariable*, std::string>>
      variables_;  // with their locations
};

}  // namespace
}  // namespace HSAIL

// ---- the module ----

BRIGDwarfDebug::BRIGDwarfDebug(const Module& module, bool is64Bit) : module_(module), object_(is64Bit) {}
BRIGDwarfDebug::~BRIGDwarfDebug() = default;

HSAIL::BRIGDwarfCompileUnit& BRIGDwarfDebug::unitOf(const DICompileUnit& source) {
  auto& unit = units_[&source];
  if (!unit) unit = std::make_unique<HSAIL::BRIGDwarfCompileUnit>(source, object_.addUnit());
  return *unit;
}

void BRIGDwarfDebug::describe(const MachineFunction& function) {
  const DISubprogram* source = function.getFunction().getSubprogram();
  if (source && source->getUnit()->getEmissionKind() != DICompileUnit::NoDebug)
    HSAIL::FunctionDescriber(function, places, object_, unitOf(*source->getUnit())).describe();
}

std::vector<uint8_t> BRIGDwarfDebug::finish(uint32_t codeSize) {
  DenseMap<const DIGlobalVariable*, const GlobalVariable*> emitted;
  for (const GlobalVariable& variable : module_.globals()) emitted[HSAIL::sourceOf(variable)] = &variable;
  for (const DICompileUnit* source : module_.debug_compile_units()) {
    HSAIL::BRIGDwarfCompileUnit& unit = unitOf(*source);
    for (const DICompositeType* enumeration : source->getEnumTypes()) unit.entryOf(enumeration);
    for (const DIGlobalVariableExpression* global : source->getGlobalVariables()) {
      const GlobalVariable* variable = emitted.lookup(global->getVariable());
      if (variable && HSAIL::isPerLaunch(variable->getAddressSpace())) continue;
      if (const auto [kernel, name] = HSAIL::placeInSource(*global->getVariable());
          !variable && !kernel.empty()) {  // nothing uses it
        if (HSAIL::DwarfEntry* function = unit.functions.lookup(kernel))
          unit.addVariable(*function, dwarf::DW_TAG_variable, *global->getVariable(), "", name);
        continue;
      }
      HSAIL::DwarfEntry& entry =
          unit.addVariable(unit.unit.root, dwarf::DW_TAG_variable, *global->getVariable(),
                           variable ? object_.addressOf(places.variables.lookup(variable)) : "");
      if (!global->getVariable()->isLocalToUnit()) entry.addFlag(dwarf::DW_AT_external);
      if (variable) entry.addNumber(HSAIL::DW_AT_KIVIL_address_space, variable->getAddressSpace());
    }
  }
  return object_.write(codeSize);
}

}  // namespace llvm
