#pragma once
#include <array>
#include <cstdint>
#include <deque>
#include <functional>
#include <string>
#include <unordered_map>
#include <vector>

#include "sc/dump/older/decode.h"
#include "sc/dump/older/group.h"
#include "vliw/vliw.h"
#include "wave/half.h"

namespace vliw {

using namespace sc::older;

using Lanes = std::array<uint32_t, kLanes>;

// What is wrong, without the place.
struct Trouble {
  std::string what;
};

// What the waves of a work-group share.
struct WorkGroup {
  std::vector<uint8_t> memory;
  // On Selk, where each work-item has its own part.
  std::vector<std::array<uint32_t, 64>> parts = {};
  bool hasSpinningWaves = false;  // which wait for each other without a barrier
};

// A clause taken apart.
struct AluGroup {
  std::vector<Group::Slot> slots;
  std::array<uint32_t, 4> literals = {};
};
using AluClause = std::vector<AluGroup>;

using GroupSources = std::array<std::array<Lanes, 3>, 5>;  // by slot
using GroupResults = std::array<Lanes, 5>;
// Runs what takes several slots. Gives a bit for each of these.
uint32_t runSpreadOps(const AluGroup& group, const GroupSources& sources, GroupResults* results);

class Code {
 public:
  Code(const sc::ChipFacts& chip, const std::vector<uint32_t>& words) : chip_(chip), words_(words) {}

  CodeWord wordAt(uint64_t index) const;
  FetchWord fetchAt(uint64_t index) const;
  const AluClause& aluClauseAt(uint32_t address, uint32_t count);

 private:
  const sc::ChipFacts& chip_;
  const std::vector<uint32_t>& words_;
  std::unordered_map<uint64_t, AluClause> clauses_;  // by address and count
};

// 64 work-items in step.
class Wave {
 public:
  Wave(Machine& machine, const Program& program, Code& code, WorkGroup& group, uint32_t number);

  Lanes& at(int gpr, int channel) { return registers_[gpr][channel]; }

  // Goes on until the program ends or waits for the group's other waves; true if it has ended.
  bool run();

  uint64_t active = ~uint64_t{0};
  uint32_t firstItem = 0;  // of vertices and pixels
  uint64_t hidden = 0;     // pixels that only run for their neighbours: nothing of them leaves the program
  // A bit for each kind of export (Machine::ExportKind) whose last one came.
  uint32_t finishedExports = 0;

 private:
  // ---- control flow ----
  struct Loop {
    uint64_t entered;    // lanes that came in
    uint64_t left;       // by `break`
    uint64_t continued;  // until the next turn
    bool isCounted;
    bool hasIndex;
    uint32_t turns;
    int32_t index;
    int32_t step;
  };

  void step(const CodeWord& word);
  void runPlain(const CfInst& inst);
  void runAluClause(const CfAlu& inst);
  void push();
  void pop(int count);
  void invert();
  void startLoop(const CfInst& inst);
  void endLoop(const CfInst& inst);
  void leaveLoop(uint64_t lanes, bool forGood);
  int32_t loopIndex() const;
  void jumpIf(bool taken, const CfInst& inst);
  uint64_t stayingLanes(uint64_t lanes) const;
  void countStack();
  bool passes(const CfInst& inst) const;

  // ---- arithmetic ----
  void runGroup(const AluGroup& group);
  void readSource(const AluInst& inst, int index, const AluGroup& group, Lanes* lanes);
  void readRegister(const AluSource& source, Lanes* lanes);
  void readConstant(uint32_t buffer, uint32_t index, int channel, Lanes* lanes);
  void readWindow(const AluSource& source, int window, uint32_t index, Lanes* lanes);
  void write(const AluInst& inst, const Lanes& result, uint64_t lanes);
  void runFedOp(const AluGroup& group, size_t i);
  void interpolate(const AluGroup& group);
  const std::array<std::array<float, 4>, 3>& parameterOf(const AluSource& source) const;
  uint64_t findKilled(const AluInst& inst, const Lanes* sources, Lanes* result) const;
  void setPredicate(const AluInst& inst, const Lanes* sources, Lanes* result);
  void runLdsOp(const AluInst& inst, const Lanes* sources, uint64_t lanes);
  void loadIndex(const AluInst& inst, int unit, const Lanes& value);
  int indexAt(int component, int lane) const;
  int registerOf(int number, Relative relative, int lane) const;
  uint32_t& placeOf(int number, Relative relative, int channel, int lane);
  uint64_t lanesOf(const AluInst& inst) const;

  // ---- memory ----
  void runFetches(const CfInst& inst, bool isTex);
  void fetchBuffer(const VtxInst& inst);
  void fetchTexture(const TexInst& inst);
  std::vector<std::array<Lanes, 4>>& elementsOf(bool isKept, uint32_t count);
  void readScratch(const MemRead& inst);
  void runGdsOp(const GdsInst& inst);
  void runExport(const CfExport& inst);
  void exportItems(const CfExport& inst);
  void leaveItems(const CfExport& inst, std::vector<std::vector<uint32_t>>* items);
  void tellVertices(const CfInst& inst);
  void loadFetched();
  uint64_t writingLanes(const CfExport& inst) const {
    return inst.validPixelMode ? active & ~hidden : active;
  }
  // For whom the program takes a path.
  uint64_t countingLanes(const CfInst& inst) const { return inst.validPixelMode ? active & ~hidden : active; }
  bool reads(const CfExport& inst) const;
  uint32_t numberOf(const CfExport& inst);  // of the acknowledgement that its stores wait for
  uint8_t* wordAt(uint64_t index) const;
  void readWords(const MemRead& inst);
  void storeOwn(const LocalWrite& inst);
  void loadFromOwner(const LocalRead& inst);
  void exportWords(const CfExport& inst);
  void writeUav(const CfExport& inst);
  void writeImage(const CfExport& inst, uint32_t number);
  void writeScratch(const CfExport& inst);
  void writeFetched(const FetchRegister& dst, int lane, const uint32_t (&words)[4]);
  uint64_t fetching_ = ~uint64_t{0};  // lanes that get what the clause fetches
  void waitForAcks(uint32_t outstanding);
  static const uint8_t* wordOf(const uint8_t* address) {
    return address - reinterpret_cast<uintptr_t>(address) % sizeof(uint32_t);
  }
  void noteStore(const uint8_t* address, uint32_t id) { stores_[wordOf(address)] = id; }
  void noteChange(const uint8_t* address, bool isCached, uint32_t id);
  uint8_t* returnPlace(const Machine::Buffer& buffer, uint32_t number) const;
  void checkLoad(const uint8_t* address) const;

  Machine& machine_;
  const Program& program_;
  Code& code_;
  WorkGroup& group_;
  const uint32_t number_;  // among the waves that run at the same time

  std::vector<std::array<Lanes, 4>> registers_;
  std::vector<std::array<Lanes, 4>> scratch_;

  uint32_t next_ = 0;  // control-flow word
  bool hasEnded_ = false;
  bool waits_ = false;
  bool spins_ = false;  // others go on meanwhile
  uint64_t steps_ = 0;
  std::vector<uint64_t> masks_;
  std::vector<Loop> loops_;
  std::vector<uint32_t> returns_;

  // Of the clause that runs.
  std::array<ConstantWindow, 4> windows_ = {};
  std::array<uint8_t, 4> indexModes_ = {};
  std::array<Lanes, 5> previous_;
  uint32_t hasPrevious_ = 0;  // a bit for each unit
  static constexpr int kRegisterIndex = 4;  // behind x to w, where registers have an index of their own
  std::array<Lanes, 5> index_;
  uint32_t hasIndex_ = 0;
  wave::Rounding rounding_ = wave::Rounding::NearestEven;  // of floats
  uint64_t predicate_ = 0;
  std::deque<std::array<Lanes, 2>> queue_;
  int poppedValues_ = 0;
  GroupSources sources_ = {};
  GroupResults results_ = {};

  uint32_t cfIndex_[2] = {};
  std::array<Lanes, 3> offsets_;  // of texels, for the next fetch
  bool hasOffsets_ = false;

  // Stores by address: the number of the acknowledgement that they wait for.
  std::unordered_map<const uint8_t*, uint32_t> stores_;
  uint32_t requested_ = 0, arrived_ = 0;
};

}  // namespace vliw
