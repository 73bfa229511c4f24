#pragma once
#include "ilc/bridge/graph.h"
#include "sc/ir/builder.h"

namespace ilc {

// Where the results of the program's instructions lie in the shader compiler's graph: a table by instruction
// and channel.
//
// A channel that an instruction doesn't write is that of the value which it keeps. Phis, the arguments of
// subroutines and what these leave behind are made when somebody reads them, channel by channel, as few
// programs need all four. `Finish` gives them their sources.
class Values {
 public:
  // `b` stands where instructions are written.
  Values(CFG* il, sc::SCCFG* graph, const BlockMap& blocks, const sc::SCBuilder& b);

  // ---- results ----

  // Before an instruction is translated. Its channels are those of an earlier value, where it writes none.
  void Begin(const IRInst* inst) { Entry(inst); }
  // A dword of a register, or a lane mask. That stands for the numbers -1 and 0, or, as a carry, for 1 and 0.
  void Set(const IRInst* inst, int channel, sc::SCOperand* operand, int dword, bool isCarry = false);
  // What an input has at a position, without its modifiers.
  void SetSame(const IRInst* inst, int channel, int i, int position);

  // ---- what inputs read, without their modifiers ----

  sc::SCSource Read(const IRInst* inst, int i, int position) { return Read(Find(inst->In(i), position)); }
  // A value that is a lane mask; null for all others.
  sc::SCOperand* ReadMask(const IRInst* inst, int i, int position, bool* isCarry = nullptr);
  // The bits of a value that is known.
  bool IsKnown(const IRInst* inst, int i, int position, uint32_t* bits);

  // ---- calls ----

  // The instructions of a subroutine's ends, and a call of it. Arguments and results are added to them.
  void SetArguments(const Subroutine* subroutine, sc::SCInst* initArgs) {
    FrameOf(subroutine).initArgs = initArgs;
  }
  void SetResults(const Subroutine* subroutine, sc::SCInst* retValues) {
    FrameOf(subroutine).retValues = retValues;
  }
  void SetCall(const Block* call, sc::SCInst* inst);

  // When all blocks are translated.
  void Finish();

 private:
  struct Value {
    enum Kind : uint8_t { Nothing, Register, Mask, Carry, Constant };
    Kind kind;
    uint8_t channel;
    uint8_t dword;           // of the register
    uint32_t bits;           // of a constant
    const IRInst* owner;     // whose channel it is; null: nobody's
    sc::SCOperand* operand;  // null: it isn't made yet
    sc::SCOperand* number;   // of a mask, as soon as somebody asks for it
  };
  struct Channels {
    Value value[4];
  };
  struct OpenPhi {
    const IRInst* def;
    int channel;
    sc::SCInst* phi;
  };
  // What is handed over in a call, beside memory.
  struct Frame {
    Frame(sc::Arena* arena) : arguments(arena), results(arena) {}
    sc::SCInst* initArgs = nullptr;
    sc::SCInst* retValues = nullptr;
    sc::Vector<Value> arguments;  // channels of the phis at the entry
    sc::Vector<Value> results;    // of what the subroutine computes
    uint32_t passed = 0;          // arguments that the calls have already
    uint32_t returned = 0;        // results that the subroutine gives back already
  };

  Frame& FrameOf(const Subroutine* subroutine) { return *frames_[subroutine->index]; }
  Channels* Entry(const IRInst* inst);
  Value& Own(const Value& value) { return Entry(value.owner)->value[value.channel]; }
  Value Find(const Operand& input, int position);
  Value Latest(Value value);
  sc::SCSource Read(const Value& value);
  sc::SCOperand* Make(Value& value);
  sc::SCOperand* NewPhi(const Value& value);
  sc::SCOperand* NewArgument(const Value& value);
  sc::SCOperand* NewResult(const Value& value);
  sc::SCOperand* NumberOf(Value& mask);
  sc::SCOperand* Undefined(const sc::SCBlock* block);
  // For a reader in this block, or at the end of it.
  void SetSource(sc::SCInst* reader, uint32_t i, const Value& value, const sc::SCBlock* block);
  // Calls and their like read vector registers only.
  void HandOver(sc::SCInst* reader, const Value& value);
  void Fill(const OpenPhi& open);
  bool Pass(const Subroutine* subroutine);

  CFG* const il_;
  sc::SCCFG* const graph_;
  sc::Arena* const arena_;
  const BlockMap& blocks_;
  const sc::SCBuilder& b_;
  sc::Vector<Channels*> table_;  // by instruction id
  sc::Vector<OpenPhi> openPhis_;
  sc::Vector<Frame*> frames_;             // by subroutine
  sc::Vector<sc::SCInst*> calls_;         // by block id
  sc::Vector<sc::SCOperand*> undefined_;  // by the id of a function's first block
};

}  // namespace ilc
