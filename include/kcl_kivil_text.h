#pragma once
#include <array>
#include <cstdint>
#include <iosfwd>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "kcl.h"

// KIVIL compile units as text: their functions, macros, debug and data sections, and each kernel's metadata.
// For C++17.
//
//   llvm::CompUnit unit(text);
//   if (!unit.syntaxError().empty()) return fail(unit.syntaxError());
//   for (unsigned i = 0; i < unit.getNumKernels(); ++i) use(unit.getKernelStr(i), unit.getKernelMDStruct(i));
namespace llvm {
// The names below are also likely ones for LLVM's own classes; the inline namespace keeps the two apart when
// they are linked into one program.
inline namespace kivil __attribute__((visibility("default"))) {

  // ---- what a runtime asks about a kernel ----

  // One argument of a kernel.
  struct argTypeRec {
    uint32_t argKind = 0;  // KCL_ARGUMENT_...
    std::string argName;
    decltype(kclArgument::info) info{};  // the kind says which of its records is filled
    std::string typeName;
    bool isConst = false;
  };

  struct printfFmtRec {
    uint32_t id = 0;
    std::vector<uint32_t> argSizes;
    std::string format;  // may hold any bytes
  };

  struct KIVILMetadata {
    std::string kernelName;
    std::array<uint32_t, 3> version{};
    std::string device;
    std::set<std::string> errors;
    std::set<std::string> warnings;
    uint32_t localSize = 0;
    uint32_t privateSize = 0;
    uint32_t regionSize = 0;
    uint32_t hwLocalSize = 0;
    uint32_t hwPrivateSize = 0;
    uint32_t hwRegionSize = 0;
    bool compilerWrite = false;
    bool dataReqd = false;
    bool packedReg = false;
    uint32_t uniqueId = 0;
    bool abi64 = false;
    std::vector<argTypeRec> args;
    std::map<uint32_t, std::string> reflection;  // type names by the argument's index
    std::map<std::string, uint32_t> constArgs;   // by the argument's name
    uint32_t uavId = 0;
    uint32_t privateId = 0;
    uint32_t printfId = 0;
    uint32_t cbId = 0;
    std::vector<printfFmtRec> printfs;
    bool hasCws = false;
    std::array<uint32_t, 3> cws{};  // the work-group size that the source demands
    bool hasCrs = false;
    std::array<uint32_t, 3> crs{};
    uint32_t lws = 0;
    bool gws = false;
    bool swGws = false;
  };

  // ---- the lines of a metadata block ----

  struct MDStrings;
  struct MDMemory;
  struct MDFlag;
  struct MDInt;
  struct MDReflection;
  struct MDConstArg;
  struct MDIntList;
  struct MDArg;
  struct MDSampler;
  struct MDCBArg;
  struct MDPrintf;
  struct MDImage;
  struct MDSemaphore;
  struct MDCounter;
  struct MDValue;
  struct MDPointer;

  class MDType {
   public:
    explicit MDType(std::string recordName) : name(std::move(recordName)) {}
    virtual ~MDType() = default;

    // The record as that kind or one derived from it, else null.
    virtual const MDStrings* getMDStrings() const { return nullptr; }
    virtual const MDMemory* getMDMemory() const { return nullptr; }
    virtual const MDFlag* getMDFlag() const { return nullptr; }
    virtual const MDInt* getMDInt() const { return nullptr; }
    virtual const MDReflection* getMDReflection() const { return nullptr; }
    virtual const MDConstArg* getMDConstArg() const { return nullptr; }
    virtual const MDIntList* getMDIntList() const { return nullptr; }
    virtual const MDArg* getMDArg() const { return nullptr; }
    virtual const MDSampler* getMDSampler() const { return nullptr; }
    virtual const MDCBArg* getMDCBArg() const { return nullptr; }
    virtual const MDPrintf* getMDPrintf() const { return nullptr; }
    virtual const MDImage* getMDImage() const { return nullptr; }
    virtual const MDSemaphore* getMDSemaphore() const { return nullptr; }
    virtual const MDCounter* getMDCounter() const { return nullptr; }
    virtual const MDValue* getMDValue() const { return nullptr; }
    virtual const MDPointer* getMDPointer() const { return nullptr; }

    // The number of the record's kind, and how dumps call it.
    virtual unsigned typeID() const { return 13; }
    static const char* typeIDToName(unsigned typeID);

    // For debugging: to the process's error stream.
    void dump() const;

    // With its semicolon (";uniqueid"), except for constant arguments, reflections and memory flags: theirs
    // is the text behind the number or the keyword.
    std::string name;
  };

#define MD_KIND(Class, Base, number)                        \
  using Base::Base;                                         \
  const Class* get##Class() const override { return this; } \
  unsigned typeID() const override { return number; }

  struct MDStrings : MDType {
    MD_KIND(MDStrings, MDType, 0)
    std::string value;
  };
  struct MDIntList : MDType {
    MD_KIND(MDIntList, MDType, 1)
    std::vector<uint32_t> values;
  };
  struct MDMemory : MDType {
    MD_KIND(MDMemory, MDType, 2)
    std::string memory;  // "hwlocal"
    uint32_t size = 0;
  };
  struct MDFlag : MDType {
    MD_KIND(MDFlag, MDType, 3)
  };
  struct MDInt : MDType {
    MD_KIND(MDInt, MDType, 4)
    uint32_t value = 0;
  };
  struct MDPrintf : MDIntList {
    MD_KIND(MDPrintf, MDIntList, 5)
    std::string format;
  };
  struct MDArg : MDType {
    MD_KIND(MDArg, MDType, 6)
    std::string argName;
  };
  struct MDCBArg : MDArg {
    MD_KIND(MDCBArg, MDArg, 7)
    uint32_t constantBuffer = 0;
    uint32_t offset = 0;
  };
  struct MDSampler : MDArg {
    MD_KIND(MDSampler, MDArg, 8)
    uint32_t id = 0;
    bool negatedFlag = false;  // the line says the opposite
    uint32_t value = 0;
  };
  struct MDImage : MDCBArg {
    MD_KIND(MDImage, MDCBArg, 9)
    std::string dimension;  // "2DA"
    std::string access;     // "RO"
    uint32_t id = 0;
  };
  struct MDCounter : MDCBArg {
    MD_KIND(MDCounter, MDCBArg, 10)
    uint32_t width = 0;  // in bits
    uint32_t id = 0;
  };
  struct MDValue : MDCBArg {
    MD_KIND(MDValue, MDCBArg, 11)
    std::string type;  // "i32"
    uint32_t elements = 0;
  };
  struct MDPointer : MDValue {
    MD_KIND(MDPointer, MDValue, 12)
    std::string memory;  // "uav"
    uint32_t buffer = 0;
    uint32_t alignment = 0;
    std::string access = "RW";
    uint32_t isVolatile = 0;
    uint32_t isRestrict = 0;
  };
  struct MDSemaphore : MDCBArg {
    MD_KIND(MDSemaphore, MDCBArg, 14)
    uint32_t id = 0;
  };
  struct MDReflection : MDInt {
    MD_KIND(MDReflection, MDInt, 15)
  };
  struct MDConstArg : MDInt {
    MD_KIND(MDConstArg, MDInt, 16)
  };
#undef MD_KIND

  // The record as its line, in the form of its own kind.
  std::ostream& operator<<(std::ostream& out, const MDType& record);

  // ---- a unit's components ----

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

  // ---- debug sections ----

  // The text of the debug sections can't be assembled.
  struct KIVILDwarfError : std::runtime_error {
    using std::runtime_error::runtime_error;
  };

  // A compile unit's debug sections, whose text is that of an assembler, as the DWARF sections that it
  // describes. The address of a function is its line in the compile unit.
  class KIVILDwarf {
   public:
    enum DwarfSection {
      DEBUG_INFO,
      DEBUG_ABBREV,
      DEBUG_LINE,
      DEBUG_PUBNAMES,
      DEBUG_PUBTYPES,
      DEBUG_LOC,
      DEBUG_ARANGES,
      DEBUG_RANGES,
      DEBUG_MACINFO,
      DEBUG_STR,
      DEBUG_FRAME,
      DEBUG_STATIC_FUNC,
      DEBUG_STATIC_VARS,
      DEBUG_WEAKNAMES,
      SECTION_COUNT,
    };

    // Throws a KIVILDwarfError. The functions learn their labels.
    KIVILDwarf(const std::vector<DBSection*>& debugSections, const std::vector<ILFunc*>& functions);

    const std::vector<uint8_t>& getDwarfBitstream(DwarfSection section) const {
      return sections_[section].bytes;
    }
    // The text between the section's begin and end labels.
    const std::string& getDwarfString(DwarfSection section) const { return sections_[section].text; }

    // The offset or line that a label stands for; none when there is no such label.
    std::optional<uint32_t> tokenToValue(const std::string& label) const;
    // The formula with numbers in place of its labels. Throws a KIVILDwarfError when there is no such label.
    std::string tokenToFormula(std::string_view formula) const;
    // Numbers, plus, minus and parentheses; none when there is anything else.
    static std::optional<uint32_t> evalFormula(std::string_view formula);

    void dump() const;  // for debugging: to the process's error stream

   private:
    class Assembler;

    struct Section {
      std::vector<uint8_t> bytes;
      std::string text;
    };

    std::array<Section, SECTION_COUNT> sections_;
    std::map<std::string, uint32_t> labels_;
  };

  std::ostream& operator<<(std::ostream& out, const KIVILDwarf& dwarf);

}  // namespace )
}  // namespace llvm
