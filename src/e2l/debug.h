// Describes the unit for debuggers: types, functions with their blocks, variables, and the places of
// instructions.
#pragma once

#include <llvm/IR/DIBuilder.h>

#include "e2l/il.h"
#include "frontend/templates/template.h"

namespace diz2llvm {

class E2lDebug {
 public:
  // The module's name is that of the source.
  explicit E2lDebug(llvm::Module& module);
  ~E2lDebug() { finalize(); }
  void finalize();

  // Functions and blocks are regions, which nest.
  void emitFunctionBegin(const a_routine* routine, llvm::Function* function);
  void emitRegionBegin(a_source_position position);
  void emitRegionEnd() { scopeStack.pop_back(); }
  // Within the innermost region.
  llvm::DILocation* locationOf(a_source_position position);

  void emitGlobalVariable(const a_variable* variable, llvm::GlobalVariable* global);
  // `number` counts parameters from 1, and is 0 for other variables.
  void emitLocalVariable(const a_variable* variable, unsigned number, llvm::Value* storage,
                         llvm::BasicBlock* block);

 private:
  struct E2lSource {
    llvm::DIFile* file;
    unsigned line;
    unsigned column;
  };
  E2lSource resolve(a_source_position position);
  llvm::DIFile* getOrCreateFile(llvm::StringRef name);
  // The namespace or class that an entity belongs to; else its file.
  llvm::DIScope* contextOf(const a_scope* scope, llvm::DIFile* file);

  llvm::DIType* transType(const a_type* type);
  llvm::DIType* transNewType(const a_type* type);
  llvm::DIType* transEnumType(const a_type* type);
  llvm::DIType* transStructUnionType(const a_type* type);
  llvm::DIType* transMember(llvm::DIScope* owner, const a_field* field);
  // Appends what the class is made from to its name: "<int,3>".
  void transTemplateArguments(const a_template_arg_list& arguments, std::string& name,
                              std::vector<llvm::Metadata*>& described);
  llvm::DIType* transTyperefType(const a_type* type);
  llvm::DISubroutineType* transFuncType(const a_type* type);
  llvm::DIType* transVectorType(const a_type* type);
  llvm::DIType* transArrayType(const a_type* type);
  llvm::DICompositeType* createComposite(unsigned tag, const a_type* type, llvm::StringRef name);

  llvm::DIBuilder builder;
  llvm::StringMap<llvm::DIFile*> files;
  llvm::DICompileUnit* theCU;
  llvm::DenseMap<const a_type*, llvm::DIType*> typeCache;
  std::vector<llvm::DILocalScope*> scopeStack;
  bool finalized = false;
};

}  // namespace diz2llvm
