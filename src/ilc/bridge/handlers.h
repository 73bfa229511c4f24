#pragma once
#include "ilc/bridge/translator.h"

namespace ilc {

// Which function translates which operation. Most operations compute channel by channel, or whole 64-bit
// values; the row of the chip (opcodes/chip_ops.def) names their instruction, and `Alu` serves them all.
// `AccessDataShare` does the same for the memory of groups and that which they share. The others have a row
// here. Each file of handlers exports a list:
//
//   void Barrier(IRTranslator& t, const IRInst* inst) { ... }
//   constexpr Handler kRows[] = {{IrFence, Barrier}};
//   const Handlers kMemoryHandlers = kRows;
struct Handler {
  Op op;
  void (*run)(IRTranslator& t, const IRInst* inst);
};

struct Handlers {
  template <size_t N>
  constexpr Handlers(const Handler (&rows)[N]) : first(rows), count(N) {}
  const Handler* begin() const { return first; }
  const Handler* end() const { return first + count; }

  const Handler* first;
  size_t count;
};

extern const Handlers kAluHandlers;          // alu.cpp
extern const Handlers kLaneHandlers;         // lanes.cpp
extern const Handlers kMemoryHandlers;       // memory.cpp: UAVs, scratch memory, fences
extern const Handlers kBufferHandlers;       // buffers.cpp: what a program only reads
extern const Handlers kImageHandlers;        // images.cpp
extern const Handlers kDataShareHandlers;    // data_share.cpp
extern const Handlers kConstantHandlers;     // constants.cpp: constant buffers, values that the chip supplies
extern const Handlers kControlFlowHandlers;  // control_flow.cpp: tests, loops, jump tables
extern const Handlers kPixelHandlers;        // pixels.cpp: derivatives, kills
extern const Handlers kStageHandlers;        // stages.cpp: inputs and outputs of graphics programs
extern const Handlers kRingHandlers;         // rings.cpp: vertices that geometry programs read and make
extern const Handlers kPatchHandlers;        // patches.cpp: what the tessellator needs

void Alu(IRTranslator& t, const IRInst* inst);
void AccessDataShare(IRTranslator& t, const IRInst* inst);
// Texels of a UAV.
void LoadImage(IRTranslator& t, const IRInst* inst);
void StoreImage(IRTranslator& t, const IRInst* inst);
// What a vertex or pixel program gets.
void LoadInput(IRTranslator& t, const IRInst* inst);
// When all blocks are translated.
void WriteExports(IRTranslator& t);
// The same where a geometry program runs next, where a hull program does, and at the end of the former.
void LeaveInRing(IRTranslator& t);
void LeaveForHull(IRTranslator& t);
void WriteToBuffers(IRTranslator& t);
void EndVertices(IRTranslator& t);
// Outside the chip.
void LoadPatch(IRTranslator& t, const IRInst* inst);
void StorePatch(IRTranslator& t, const IRInst* inst);
// Tells the client what an output is that the next stage finds by its number.
void DeclareSlot(sc::SCShaderInfoVS* info, const IRInst* output);
// Of an input that an instruction reads of a vertex or patch.
void NoteInputUsage(IRTranslator& t, int32_t usage, const SCInst* load, uint32_t channels);
// When these have their values, too.
void WakeQuads(IRTranslator& t);
// Loads constants that lie side by side at once.
void JoinConstantLoads(sc::SCCFG* graph);
void AtomicImage(IRTranslator& t, const IRInst* inst, bool returnsOld);

// ---- resources.cpp ----

// A resource that an input tells: by a number to which `first` is added, or by its descriptor's address.
struct ChosenResource {
  SCInterfaceKind kind;
  uint32_t first;
  bool isAddress;
};
SCSource ChosenDescriptor(IRTranslator& t, const IRInst* inst, int input, const ChosenResource& which,
                          uint32_t dwords);
// Whether its resource is chosen by an index. The assembler guards such accesses.
bool HasChosenResource(const IRInst* inst);
// Of the resource that a fetch or a query names, and of the UAV of an access.
SCSource ResourceDescriptor(IRTranslator& t, const IRInst* inst, uint32_t dwords);
SCSource UavDescriptor(IRTranslator& t, const IRInst* inst, uint32_t dwords);
// A load from a buffer gives its status behind its channels.
void AddStatus(IRTranslator& t, const IRInst* inst, SCInst* load);
// Tells the client which UAVs an access may reach.
void MarkUavUsed(IRTranslator& t, const UavPayload& how, bool isWritten);
// The same for a query.
void MarkUavAsked(IRTranslator& t, const FetchPayload& how);

}  // namespace ilc
