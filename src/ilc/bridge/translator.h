#pragma once
#include <unordered_map>

#include "ilc/bridge/graph.h"
#include "ilc/bridge/inputs.h"
#include "ilc/bridge/memory_order.h"
#include "ilc/bridge/values.h"
#include "ilc/chip/stages/streams.h"
#include "sc/emit/stage_info.h"
#include "sc/target/target_info.h"

// Turns a program in the IL compiler's IR into one in the shader compiler's. `Run` walks the blocks; for each
// instruction it calls the handler of its operation (handlers.h), which writes instructions with `b`:
//
//   void Countbits(IRTranslator& t, const IRInst* inst) {
//     t.ForEachChannel(inst, [&](int c) { return t.b.vop(op::v_bcnt_u32_b32, t.Read(inst, 1, c), 0); });
//   }
//
// Write at most one call inside another: C++ doesn't say which argument it looks at first.
//
// Handlers don't see memory tokens: they say which memory an instruction accesses, and its place in the
// program tells the order (memory_order.h).
namespace ilc {

namespace op = sc::op;
using sc::SCBlock;
using sc::SCInst;
using sc::SCOpcode;
using sc::SCOperand;
using sc::SCSource;

class IRTranslator {
 public:
  IRTranslator(CFG* il, const Streams* streams);
  void Run();

  // ---- what instructions read: operands.cpp ----

  // Input i at a position of its swizzle: 32 bits, with the input's modifiers.
  SCSource Read(const IRInst* inst, int i, int position);
  // The same as source j of an operation, which may take care of the modifiers itself.
  SCSource ReadFor(SCOpcode opcode, uint32_t j, const IRInst* inst, int i, int position);
  // Several dwords, from a position on; the sign is in the last one.
  SCSource ReadWide(const IRInst* inst, int i, int position, int dwords);
  // A value that is known, modifiers and all.
  bool IsKnown(const IRInst* inst, int i, int position, uint32_t* bits);
  // The first position that the input uses.
  static int FirstPosition(const IRInst* inst, int i);
  // The first active lane's value, in a scalar register.
  SCSource Uniform(const SCSource& value) { return b.sop(op::v_readfirstlane_b32, value); }

  // ---- results ----

  void SetResult(const IRInst* inst, int channel, const SCInst* result, int dword = 0) {
    values.Set(inst, channel, result->Dst(), dword);
  }
  // The last dword of what a fetch gives is its status, when the program asks for it.
  void SetStatus(const IRInst* fetch, const SCInst* load) { statuses_[fetch->id] = load; }
  const SCInst* FindStatus(const IRInst* fetch) const {
    const auto found = statuses_.find(fetch->id);
    return found == statuses_.end() ? nullptr : found->second;
  }
  // Calls `emit` for each channel that the instruction writes; it gives the channel's value.
  template <class Emit>
  void ForEachChannel(const IRInst* inst, Emit&& emit, int dword = 0) {
    for (int c = 0; c < 4; ++c)
      if (inst->mask[c] == kWritten) SetResult(inst, c, emit(c), dword);
  }

  // ---- the rest ----

  // The shader compiler's operation for one of the IR. Ends the compile where there is none, or the chip
  // lacks it.
  SCOpcode OpcodeOf(const IRInst* inst);
  SCOpcode Supported(SCOpcode opcode, const IRInst* inst);
  [[noreturn]] void Unsupported(const IRInst* inst);

  CFG* const il;
  sc::CompilerBase* const compiler;
  const sc::TargetInfo& target;
  sc::SCCFG* const graph;
  sc::SCShaderInfo* const info;
  sc::SCBuilder b;  // writes behind what the current block has
  BlockMap blocks;
  Values values;
  Inputs inputs;
  MemoryOrder order;
  const Streams* const streams;       // of a geometry program
  sc::Vector<const IRInst*> exports;  // what the program hands on at its end
  // Instructions that read their quad's other pixels: from the first to the last of a group.
  struct QuadReads {
    sc::SCInst* first;
    sc::SCInst* last;
  };
  sc::Vector<QuadReads> quadReads;

 private:
  std::unordered_map<int32_t, const SCInst*> statuses_;  // by the fetch's number

  void FrameSubroutines();
  void EndSubroutines();
  void Translate(const Block* block);
  void PassOutsideValues();
};

}  // namespace ilc
