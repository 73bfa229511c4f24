#pragma once
#include <cstdint>
#include <iosfwd>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "finalizer/kivil_text/md_records.h"
#include "finalizer/metadata.h"

// A KIVIL compile unit, read from its text: functions, macros, debug and data sections, and each kernel's
// metadata.
//
//   llvm::CompUnit unit(text);
//   if (!unit.syntaxError().empty()) return fail(unit.syntaxError());
//   for (unsigned i = 0; i < unit.getNumKernels(); ++i) use(unit.getKernelMDStruct(i));
namespace llvm {
// The names below are also likely ones for LLVM's own classes; the inline namespace keeps the two apart when
// they are linked into one library.
inline namespace kivil {

class KIVILDwarf;

class Component {
 public:
  explicit Component(std::string componentName) : name(std::move(componentName)) {}
  virtual ~Component() = default;
  Component(const Component&) = delete;
  Component& operator=(const Component&) = delete;

  // The component as that kind or one derived from it, else null.
  template <class Kind>
  Kind* as() {
    return dynamic_cast<Kind*>(this);
  }
  template <class Kind>
  const Kind* as() const {
    return dynamic_cast<const Kind*>(this);
  }

  const std::string name;
};

class StmtBlock : public Component {
 public:
  using Component::Component;

  // The line behind the block's last one.
  uint32_t getLineNum() const { return baseLineNum + static_cast<uint32_t>(statements.size()); }

  std::vector<std::string> statements;
  uint32_t baseLineNum = 0;  // of the first statement; the others follow
};

class MDBlock : public Component {
 public:
  using Component::Component;

  // The last record of that name, null when there is none.
  const MDType* record(std::string_view recordName) const;
  void updateMetadata(KIVILMetadata& metadata) const;

  std::vector<std::unique_ptr<MDType>> records;
};

class ILFunc : public StmtBlock {
 public:
  ILFunc(uint32_t id, std::string functionName) : StmtBlock(std::move(functionName)), funcId(id) {}

  bool isKernel() const;  // by its name: "__OpenCL..._kernel"
  // The line of a temporary label (";.L3"), the last one when several have that name; -1 when there is none.
  int64_t getTmpLineNumber(std::string_view label) const;

  const uint32_t funcId;
  const MDBlock* mdBlock = nullptr;
  std::set<uint32_t> callees;  // ids; some may have no function
};

class MainFunc : public StmtBlock {
 public:
  using StmtBlock::StmtBlock;
};

class Macro : public StmtBlock {
 public:
  using StmtBlock::StmtBlock;
  std::string openKeyword;
  std::string closeKeyword;
};

class DummyMacro : public Macro {
 public:
  using Macro::Macro;
};

class DBSection : public StmtBlock {
 public:
  DBSection() : StmtBlock(std::string()) {}
};

// One line of a data section. Values that aren't numbers stay as they stand.
struct Data {
  std::string name;
  uint32_t offset = 0;
  uint32_t second = 0;
  std::vector<std::string> values;
};

class DataSection : public Component {
 public:
  DataSection(std::string sectionName, uint32_t sectionSize)
      : Component(std::move(sectionName)), size(sectionSize) {}

  const uint32_t size;  // in bytes
  std::vector<Data> dataLines;
};

// The initial content of one data section.
struct KIVILDataSection {
  uint32_t sectionId = 0;
  std::vector<uint8_t> bytes;
};

class CompUnit {
 public:
  // Reads as much of the text as there is before a syntax error.
  explicit CompUnit(std::string_view text);
  ~CompUnit();
  CompUnit(const CompUnit&) = delete;
  CompUnit& operator=(const CompUnit&) = delete;

  // Empty when the whole text was read.
  const std::string& syntaxError() const { return syntaxError_; }

  // ---- kernels, by their number: below getNumKernels() ----
  unsigned getNumKernels() const { return static_cast<unsigned>(kernels.size()); }
  bool empty() const { return kernels.empty(); }
  const std::string& getKernelName(unsigned kernel) const { return kernels[kernel]->name; }
  KIVILMetadata getKernelMDStruct(unsigned kernel) const;
  std::string getKernelStr(unsigned kernel) const;
  std::string getKernelMD(unsigned kernel) const;

  // ---- the whole unit ----
  KIVILMetadata getMDStruct() const;  // of the first metadata block alone
  std::string getILStr() const;
  std::string getMD() const;
  std::vector<KIVILDataSection> getDataSections() const;  // std::length_error: too large together
  // Made at the first request. Throws a KIVILDwarfError when the debug sections are wrong.
  const KIVILDwarf& getDebugData();

  // The ids of a function and of all that it calls, directly or not.
  std::set<uint32_t> getAllDepFuncs(const ILFunc& function) const;
  // Null when the unit has no function of that id.
  const ILFunc* function(uint32_t id) const;

  // Printed statements carry their line numbers from now on.
  void setLineNumberDisplay(bool display) { lineNumberDisplay = display; }

  // ---- what the text holds; the parser fills the first two, the rest refers to them ----
  std::vector<std::unique_ptr<Component>> components;  // in text order
  std::unique_ptr<MainFunc> mainFunc;

  std::vector<ILFunc*> functions;
  std::vector<ILFunc*> kernels;
  std::map<uint32_t, ILFunc*> funcsById;  // the last one of each id
  std::vector<Macro*> macros;             // without dummy macros
  std::vector<DBSection*> debugSections;
  std::vector<DataSection*> dataSections;
  std::vector<MDBlock*> mdBlocks;
  DummyMacro* dummyMacro = nullptr;  // the last one
  bool lineNumberDisplay = false;

 private:
  void sortComponents();
  void numberLines();
  void linkFunctions();

  std::string syntaxError_;
  std::shared_ptr<KIVILDwarf> debugData_;
};

std::ostream& operator<<(std::ostream& out, const Component& component);
std::ostream& operator<<(std::ostream& out, const CompUnit& unit);

// For debugging: to the process's error stream, with all components.
void dump(const Component& component);
void dump(const CompUnit& unit);

}  // namespace kivil
}  // namespace llvm
