#pragma once
#include "ilc/asm/flow_program.h"
#include "ilc/asm/machine_assembler.h"
#include "ilc/asm/stack_plan.h"
#include "ilc/ir/cfg.h"

namespace ilc {

// Of "p[]", the memory of the first chips whose elements a lane keeps for the programs behind.
inline int32_t KeptElements(const CFG* cfg) {
  constexpr int32_t kChannels = 4;
  const auto memory = static_cast<uint32_t>(cfg->chip->facts.numUavs) + 1;
  if (cfg->chip->facts.generation >= Generation::Marb || memory >= cfg->uavs.size()) return 0;
  return cfg->uavs[memory].stride / kChannels;
}

// A program while it is assembled. Functions for each kind of instruction add its words.
class MachineAssembler {
 public:
  MachineAssembler(CFG* cfg, uint32_t freeConstants);

  AssembledProgram Run();
  // What brings the vertices that the geometry program made to the rasterizer.
  AssembledProgram RunCopyShader();

  CFG* const cfg;
  const HwLimits& chip;
  const RegisterFile registers;
  FlowProgram flow;
  AssembledProgram program;     // what has been found out so far
  const uint32_t waitingReads;  // see FindWaitingReads
  const bool readsMemory;       // that it may have written: its stores are acknowledged
  const bool writesUavs;
  const uint32_t cachedUavs;                 // see FindCachedUavs
  const std::vector<int32_t> scratchStarts;  // of each array in scratch memory; last, the size of all

  int32_t firstArrayRegister = 0;

  int lastExports[words::kExportPlaces] = {-1, -1, -1};  // words; -1: there is none

  int32_t leaveOp = 0;  // what the next predicate does to the lanes where it is false: see LeaveOp

  bool HasUavs() const { return chip.facts.generation >= Generation::Marb; }
  // 0: the access is to another memory.
  int32_t KeptElementsFor(const IRInst* access) const {
    return access->Has<UavPayload>() && access->Data<UavPayload>().uav > chip.facts.numUavs
               ? KeptElements(cfg)
               : 0;
  }
  // An access by an index may go to any of them.
  void NoteUavs(const UavPayload& how, uint32_t* uavs) const {
    *uavs |= 1u << how.uav;
    for (uint32_t i = 0; how.resourceInRegister && i < cfg->uavs.size(); ++i)
      if (cfg->uavs.Get(i).kind != uav_info::NotDeclared) *uavs |= 1u << i;
  }
  bool OptionIsOn(int flag) const { return cfg->compiler->OptFlagIsOn(flag); }
  // What should have been seen to by an earlier step.
  [[noreturn]] void InternalError() const { cfg->compiler->Error(sc::SCERR_INTERNAL); }

  void CountGroup(int operations) {
    ++program.aluInsts;
    ++program.groupsBySize[operations - 1];
  }

  void NoteRingExport() { writesRing_ = true; }
  int AppendExport(words::ExportPlace place, int32_t number, int32_t gpr, const int32_t (&selects)[4]);
  void WriteToBuffers(int32_t slot, int32_t gpr, int32_t stream = 0);

  // A register's number as instruction words have it.
  int32_t RegisterOf(int32_t number) const {
    constexpr int32_t kLast = 127;
    return number < registers.temps ? number : kLast - (number - registers.temps);
  }

 private:
  void AssembleBlock(const Block* block);
  void AssembleGroups(const Block* block);
  void AssembleClauses(const Block* block);
  void CountRegisters();
  void EndProgram();
  void Finish();
  // A clause of a single operation, with the literal that it reads.
  int AppendOperation(words::AluWord word, const uint32_t* literal = nullptr);
  // A clause that moves something to the first channels of a register, all at once.
  struct MoveSource {
    int32_t select;
    int32_t channel = 0;
  };
  int AppendMoves(int32_t gpr, std::initializer_list<MoveSource> sources);

  // Until what the program has stored can be read.
  void WaitForStores();

  // flow.cpp
  void AssembleIfHeader(const Block* block);
  void BeginElse(const Block* block);
  void AssembleIfFooter(const Block* block);
  void AssembleLoopHeader(const Block* block);
  void AssembleLoopFooter(const Block* block);
  int32_t FindLoopConstant(const LoopRegion* loop);
  int32_t FindEndlessConstant();
  void AssembleLeave(const Block* block);
  void LeaveLoop(bool isBreak);
  bool AssembleConditionalLeave(const Block* header);
  void AssembleBarrier(const Block* block);
  void LoadActiveLanes(const IRInst* inst);
  void LoadTime(const IRInst* inst);
  void AwaitOtherWaves(const IRInst* fence);  // shared_barrier.cpp

  // calls.cpp
  int JumpUnless(int32_t constant, bool isSet);
  void AssembleCall(const Block* block);
  void BeginSubroutine(const Block* block);
  void EndSubroutine(const Block* block);
  void SetCallTargets();
  void PartCorner();
  void ClearInputs();
  void CallFetchShader();

  // exports.cpp
  void FinishExports();
  void RotateChannels(int32_t gpr, int32_t by);

  // register_masks.cpp
  bool UsesRegister(const Block* header) const { return plan_.inRegister[header->id]; }
  void CountLanes(Op op, int32_t select, int32_t channel = 0);
  void EnterActiveLanes();
  void SwitchOff(int32_t levels);
  void FindCounter();
  void EndLevel();
  void CountIf(const Block* block);
  void CountLoop(const Block* block);
  void EndCountedIf();
  void EndCountedLoop(const Block* block);

  // Places of words that wait for their targets; -1: there is none.
  struct OpenIf {
    const IfRegion* region;
    int push = -1;
    int jump = -1;                  // or the else
    bool isInverted = false;        // only the second path does something, and the condition is that for it
    bool skipsHelperLanes = false;  // no path is taken for helper lanes alone
    // Of one that all lanes take: the boolean constant that decides, and what it has to be.
    int32_t constant = -1;
    bool wantsSet = false;
  };
  int32_t TakeConstant();  // an integer one that nobody uses
  struct OpenLoop {
    int start;   // its first word
    int levels;  // around it
  };
  struct Call {
    int word;
    const Subroutine* callee;
  };
  const StackPlan plan_;
  bool feedsRasterizer_;  // with vertices
  bool feedsRing_, writesRing_ = false;
  std::vector<OpenIf> ifs_;
  const Block* skippedUntil_ = nullptr;  // blocks before it are assembled already
  std::vector<OpenLoop> loops_;
  std::vector<Call> calls_;
  std::vector<int> entries_;  // of each subroutine
  int levels_ = 0;            // constructs around the block that a register counts
  int32_t counter_ = -1;      // that register, if the routine has one
  int32_t nextCounter_ = 0;
  int32_t turned_ = -1;  // a register for barriers
  bool hasEnded_ = false;
  uint32_t freeConstants_;
};

// What a source field of an ALU operation can name besides registers and constants.
enum SourceSelect : int32_t {
  QueueFirst = 221,  // of the LDS queue; reading takes the value away
  QueueNext = 222,
  SelectZero = 248,
  SelectOne = 249,
  SelectOneInt = 250,
  SelectMinusOneInt = 251,
  SelectHalf = 252,
  SelectLiteral = 253,
  PreviousVector = 254,
  PreviousScalar = 255
};

enum LeaveOp : int32_t { LeaveByBreak = 1, LeaveByContinue = 2 };

// Of the register that counts conditions. Its x has what is to be tested.
constexpr int32_t kCounterChannel = 3;

// alu.cpp
void AssembleAluClause(MachineAssembler& a, const Clause& clause, const std::vector<Group>& groups);

// An operand of a fetch or of memory: a register, and the channel or number for each position.
struct RegisterOperand {
  int32_t gpr = 0;
  int32_t selects[4] = {};  // as kXYZW, or one of these
};
constexpr int32_t kSelectZero = 4, kSelectOne = 5, kSelectMasked = 7;
// The registers of the control flow that choose a resource and a sampler.
constexpr int32_t kResourceIndex = 0, kSamplerIndex = 1;
// fetches.cpp
RegisterOperand RegisterOperandOf(const MachineAssembler& a, const IRInst* inst, int input);
// The register that a fetch writes, and what each of its channels gets.
void SetDestination(const MachineAssembler& a, const IRInst* inst, SwizzleOrMaskInfo swizzle,
                    words::FetchWord& word);
// The resource constant through which a UAV is read.
int32_t ResourceOfUav(const CFG* cfg, int uav, bool isCached = false);
// Of four words from where vertices lie on their way to or from a geometry program.
words::FetchWord NewRingFetch(const MachineAssembler& a, int32_t gpr, int32_t channel, int32_t offset);
void AppendFetch(MachineAssembler& a, const IRInst* inst, std::vector<words::FetchWord>& clause);
// data_share.cpp
words::FetchWord AccessDataShare(MachineAssembler& a, const IRInst* inst);
words::FetchWord StoreInOwnMemory(MachineAssembler& a, const IRInst* inst);
words::FetchWord LoadFromOwner(MachineAssembler& a, const IRInst* inst);
void AssembleWaveSync(MachineAssembler& a, const IRInst* inst);
// textures.cpp
void AppendTextureFetch(MachineAssembler& a, const IRInst* inst, std::vector<words::FetchWord>& clause);

// An element of an array in scratch memory.
struct ScratchElement {
  int32_t number;         // of the first that it may be
  int32_t indexGpr = -1;  // -1: it is that one
  int32_t indexChannel = 0;
};

// exports.cpp
void AssembleExport(MachineAssembler& a, const IRInst* inst);
void AssembleRingExport(MachineAssembler& a, const IRInst* inst);

// memory.cpp
ScratchElement ScratchElementOf(const MachineAssembler& a, const IRInst* inst, const IRInst* array);
// What the control-flow program does by itself.
void AssembleMemoryAccess(MachineAssembler& a, const IRInst* inst);

}  // namespace ilc
