#pragma once
#include <array>
#include <deque>
#include <map>
#include <unordered_map>
#include <vector>

#include "ilc/il2ir/emitter.h"
#include "ilc/il2ir/expansion.h"
#include "ilc/il2ir/flow.h"
#include "ilc/kivil/program_reader.h"

namespace ilc::il2ir {

using kivil::Destination;
using kivil::RegisterFile;
using kivil::Source;
using kivil::Statement;

constexpr int32_t kArenaUav = 8;  // through which the arenas are reached
constexpr int32_t kBufferTexture = 7;

// An area of group memory, or of the global data share, as the program declares it.
struct SharedArea {
  uint32_t id;
  uint32_t base;    // in bytes
  uint32_t stride;  // 1: it has no elements
};

// Takes a program's statements one by one and writes their IR. What a statement becomes stands in
// kivil/instructions.def; the rules that need code are handlers, which the files of this folder list by
// topic.
class Translator {
 public:
  Translator(kivil::ProgramReader& program, CFG* cfg);
  void Run();

  kivil::ProgramReader& program;
  CFG* const cfg;
  const HwLimits& chip;
  Emitter emit;
  Flow flow;

  // ---- operands: operands.cpp ----

  // A source as an operation reads it. What the IR can't say on an input comes first, in instructions of its
  // own.
  Value Read(const Statement& statement, size_t place) {
    return Read(statement.sources[place], statement.opcode, place);
  }
  Value Read(const Source& source, kivil::Opcode opcode, size_t place);
  // The same for what memory instructions take, which know no modifiers.
  Value ReadPlain(const Statement& statement, size_t place);
  // Calls `write` with a result to write to, which `op` does last, and brings the value where the destination
  // says.
  template <class Write>
  void WriteTo(const Destination& destination, Op op, Write&& write) {
    const Store store = BeginStore(destination, op);
    write(store.result);
    EndStore(store);
  }
  void Move(const Destination& destination, const Value& value) {
    WriteTo(destination, IrMovFloat, [&](const Result& result) { emit.Emit(IrMovFloat, result, {value}); });
  }

  VRegInfo* Register(RegType type, int32_t number = 0) { return cfg->registers.FindOrCreate(type, number); }
  // An element of a constant buffer.
  Value LoadConstant(int32_t buffer, const Value& element);

  // ---- inputs and outputs of graphics programs: stage_io.cpp ----

  // What a program hands to the next stage when it ends.
  struct Output {
    Output(RegType type, int32_t number, VRegInfo* value) : type(type), number(number), value(value) {}
    RegType type;
    int32_t number;
    VRegInfo* value;
    SwizzleOrMaskInfo written = kWriteNone;
    ComponentSemantic channel[4];
  };
  const std::deque<Output>& outputs() const { return outputs_; }
  Output& FindOutput(RegType type, int32_t number);
  // Loads it where the program begins.
  IRInst* FindInput(RegType type, int32_t number);
  // Some of a vertex program's inputs are numbers that the chip knows, in this channel.
  void DeclareVertexId(int32_t input, int channel) { vertexIds_[input] = channel; }
  void DeclareSpecialOutput(int32_t number, RegType type, ImportUsage usage);

  // ---- the rest ----

  [[noreturn]] void Fail(sc::ErrorCode code, const char* reason) { cfg->compiler->Fail(code, reason); }
  [[noreturn]] void Unsupported(const Statement& statement);

  // What declarations said.
  kivil::Constants constants;
  std::unordered_map<int32_t, std::array<uint32_t, 4>> literals;
  std::vector<SharedArea> ldsAreas, gdsAreas;
  using Lists = std::unordered_map<uint32_t, std::vector<uint32_t>>;
  Lists functionTables;  // numbers of functions
  Lists interfaces;      // numbers of function tables
  std::unordered_map<uint32_t, bool> semaphores;  // whether they are signed
  bool declaresWaveSize = false;
  bool mayDemandPrecision = false;

 private:
  // On the way to a destination.
  struct Store {
    explicit Store(const Destination& destination) : destination(destination), result(nullptr, kWriteNone) {}
    const Destination& destination;
    Result result;            // what the instruction writes
    VRegInfo* reg = nullptr;  // where it goes from there; null: nowhere
    SwizzleOrMaskInfo mask = kWriteNone;
    int8_t shift = 0;
    bool clamp = false, isDouble = false;
  };
  Store BeginStore(const Destination& destination, Op op);
  void EndStore(const Store& store);

  void Translate(const Statement& statement);
  void TranslateOne(const Statement& statement, const Translation& translation);
  void Expand(const Statement& statement, ExpansionId id);
  Op IeeeForm(const Statement& statement, Op op) const;

  Value Locate(const Source& source);
  Value LocateConstant(const Source& source);
  Value LocateElement(const Source& source);
  Value IndexValue(const kivil::Index& index, int32_t offset);
  void Modify(Value& value, const Source& source, kivil::Opcode opcode, size_t place);
  void ReplaceConstantSelects(Value& value, const Source& source);
  void DivideByComponent(Value& value, int component);
  void Negate(Value& value, const Source& source, kivil::Opcode opcode, size_t place);

  Value ReadInput(const Source& source);
  Value ReadVertex(const Source& source);  // of a geometry program: geometry.cpp
  VRegInfo* WriteOutput(const Destination& destination);
  void AppendExport(const Output& output);
  void FinishOutputs();

  std::map<std::pair<RegType, int32_t>, IRInst*> inputs_;
  std::unordered_map<int32_t, int> vertexIds_;
  std::deque<Output> outputs_;
  std::unordered_map<int32_t, RegType> specialOutputs_;  // the rasterizer's, by the program's numbers
  Expansions expansions_;
  void (*handlers_[kivil::kOpcodeCount])(Translator&, const Statement&) = {};
};

// A rule for one instruction.
struct Handler {
  kivil::Opcode opcode;
  void (*handle)(Translator& t, const Statement& statement);
};
struct Handlers {
  const Handler* first;
  size_t count;
  template <size_t N>
  constexpr Handlers(const Handler (&rows)[N]) : first(rows), count(N) {}
  const Handler* begin() const { return first; }
  const Handler* end() const { return first + count; }
};
extern const Handlers kFlowHandlers, kDeclarationHandlers, kMemoryHandlers, kResourceHandlers,
    kSampleHandlers, kQueryHandlers, kInterfaceHandlers, kLaneHandlers, kStageHandlers, kDerivativeHandlers,
    kGeometryHandlers;

// Rules for whole families of instructions.
void AccessShared(Translator& t, const Statement& statement, Op op);  // group memory, global data share
void AccessUav(Translator& t, const Statement& statement, Op op);
void AccessFlat(Translator& t, const Statement& statement, Op op);

}  // namespace ilc::il2ir
