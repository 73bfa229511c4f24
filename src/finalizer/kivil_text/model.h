#pragma once
#include <cstdint>
#include <iosfwd>
#include <map>
#include <memory>
#include <optional>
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

class DBSection;
class DataSection;
class DummyMacro;
class ILFunc;
class KIVILDwarf;
class MDBlock;
class Macro;
class MainFunc;
class StmtBlock;

class Component {
 public:
  explicit Component(std::string componentName) : name(std::move(componentName)) {}
  virtual ~Component() = default;
  Component(const Component&) = delete;
  Component& operator=(const Component&) = delete;

  // The component as that kind or one derived from it, else null.
  virtual MDBlock* getMetadata() { return nullptr; }
  virtual ILFunc* getIL() { return nullptr; }
  virtual MainFunc* getMain() { return nullptr; }
  virtual StmtBlock* getStmt() { return nullptr; }
  virtual DBSection* getDebug() { return nullptr; }
  virtual Macro* getMacro() { return nullptr; }
  virtual DataSection* getData() { return nullptr; }
  virtual DummyMacro* getDummyMacro() { return nullptr; }

  // Works out what follows from the text, once the component has its place in the unit.
  virtual void process() {}
  // For debugging: to the process's error stream.
  void dump();

  const std::string name;
};

class StmtBlock : public Component {
 public:
  using Component::Component;
  StmtBlock* getStmt() override { return this; }

  // The line of the first statement; the others follow.
  void setLineNum(uint32_t line) { baseLineNum = line; }
  uint32_t getBaseLineNum() const { return baseLineNum; }
  // The line behind the block's last one.
  uint32_t getLineNum() const { return baseLineNum + static_cast<uint32_t>(statements.size()); }

  std::vector<std::string> statements;

 private:
  uint32_t baseLineNum = 0;
};

class MDBlock : public Component {
 public:
  using Component::Component;
  MDBlock* getMetadata() override { return this; }
  void process() override;

  void updateMetadata(KIVILMetadata& metadata) const;

  std::vector<std::unique_ptr<MDType>> records;
  std::map<std::string, const MDType*> recordsByName;  // the last one of each name
};

class ILFunc : public StmtBlock {
 public:
  ILFunc(uint32_t id, std::string functionName) : StmtBlock(std::move(functionName)), funcId(id) {}
  ILFunc* getIL() override { return this; }
  void process() override;

  bool isKernel() const;  // by its name: "__OpenCL..._kernel"
  // The line of a temporary label; -1 when there is none.
  int64_t getTmpLineNumber(const std::string& label) const;

  const uint32_t funcId;
  const MDBlock* mdBlock = nullptr;
  std::set<uint32_t> callees;  // ids; some may have no function
  // Lines by their labels (";.L3"): the last statement of each name, and what the debug sections add.
  std::map<std::string, uint32_t> tmpLineTable;
};

class MainFunc : public StmtBlock {
 public:
  using StmtBlock::StmtBlock;
  MainFunc* getMain() override { return this; }
};

class Macro : public StmtBlock {
 public:
  using StmtBlock::StmtBlock;
  Macro* getMacro() override { return this; }

  std::string openKeyword;
  std::string closeKeyword;
};

class DummyMacro : public Macro {
 public:
  using Macro::Macro;
  DummyMacro* getDummyMacro() override { return this; }
};

class DBSection : public StmtBlock {
 public:
  DBSection() : StmtBlock(std::string()) {}
  DBSection* getDebug() override { return this; }
};

// The number that a whole text is, in decimal; none when it is anything else or needs more than 32 bits.
std::optional<uint32_t> getAsUnsignedInteger(std::string_view text);

// One line of a data section. Values that aren't numbers stay as they stand.
struct Data {
  // Takes the first two values as `offset` and `second`.
  void process();

  std::string name;
  uint32_t offset = 0;
  uint32_t second = 0;
  std::vector<std::string> values;
};

class DataSection : public Component {
 public:
  DataSection(std::string sectionName, uint32_t sectionSize)
      : Component(std::move(sectionName)), size(sectionSize) {}
  DataSection* getData() override { return this; }
  void process() override;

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

  void dump() const;  // for debugging: all components, to the process's error stream

  // ---- for the parser ----
  void addComponents(std::vector<std::unique_ptr<Component>> run);
  void setMain(std::unique_ptr<MainFunc> function) { mainFunc = std::move(function); }

  // ---- what the text holds; the first two own it ----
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
  void process();
  void linkFunctions();

  std::string syntaxError_;
  std::unique_ptr<KIVILDwarf> debugData;
};

std::ostream& operator<<(std::ostream& out, Component& component);
std::ostream& operator<<(std::ostream& out, const CompUnit& unit);

}  // namespace kivil
}  // namespace llvm
