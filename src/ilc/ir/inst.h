#pragma once
#include <cassert>
#include <type_traits>

#include "ilc/ir/payload.h"
#include "ilc/opcodes/op.h"
#include "sc/core/list.h"

namespace ilc {

class CFG;
class IRInst;
class VRegInfo;
struct Block;

// One read: an input of an instruction. It reads either a register or, in SSA form, the instruction that
// defines the value. Literals are read as instructions from the start. Each read is a link in the list of
// readers of what it reads, so that lists and counts are always right. Only IRInst's SetParm, SetRegister and
// what stands on them make and drop reads.
class Operand {
 public:
  IRInst* parm() const { return def_; }
  VRegInfo* reg() const { return reg_; }
  IRInst* reader() const { return reader_; }
  // The next read of the same value. Take it before you change this one.
  Operand* NextReader() const { return next_; }

  SwizzleOrMaskInfo swizzle = kXYZW;
  bool negate = false;
  bool absolute = false;  // taken before `negate`

 private:
  friend class IRInst;
  friend class ReaderList;

  IRInst* reader_ = nullptr;
  IRInst* def_ = nullptr;
  VRegInfo* reg_ = nullptr;
  Operand* next_ = nullptr;
  Operand* previous_ = nullptr;
};

// Who reads a value or a register, in the order in which the reads were made.
class ReaderList {
 public:
  Operand* first() const { return first_; }
  uint32_t size() const { return size_; }
  bool empty() const { return size_ == 0; }

 private:
  friend class IRInst;
  void Add(Operand* read);
  void Remove(Operand* read);
  void Moved(Operand* read);  // the neighbours learn its new address

  Operand* first_ = nullptr;
  Operand* last_ = nullptr;
  uint32_t size_ = 0;
};

// What is marked on an instruction. The numbers serve only to keep the flags apart.
enum InstMark : uint32_t {
  InstAlive = 1u << 0,         // stands in a block
  InstExport = 1u << 1,        // its result leaves the shader
  InstGrouped = 1u << 2,       // issues together with the next one
  InstControl = 1u << 3,       // ends its block
  InstRoot = 1u << 4,          // stays without readers
  InstWholeQuads = 1u << 5,    // helper lanes may have to compute it: see groups/whole_quads.h
  InstPreNamed = 1u << 6,      // the destination's number is assigned
  InstPartialWrite = 1u << 8,  // the last input is the value whose channels it keeps
  InstYield = 1u << 10,        // a clause begins here
  InstTransSlot = 1u << 11,    // stands in the fifth slot
  InstInvariant = 1u << 13,    // must compute the same in all shaders
  InstNoSlot = 1u << 15,       // no machine operation
  InstBoundToPrevious = 1u << 30,
  InstCoalescingCopy = 1u << 31
};

// An instruction: one operation, one result of up to four channels, any number of inputs.
//
// Inputs count from 1. First stand the operation's own, then resources (the state of a memory that it reads
// or changes), last at most one partial write: the earlier value, whose channels the result keeps where it
// has none of its own.
class IRInst : public sc::DListNode {
 public:
  const OpcodeInfo* info;
  CFG* cfg;
  Block* block = nullptr;      // null while it stands in none
  int32_t id;                  // its own within a compile; names the temporary that it defines in SSA form
  uint32_t marks = 0;          // InstMark
  uint32_t visit = 0;          // CFG::NewVisit
  mutable uint32_t order = 0;  // Block::Precedes
  int32_t line = -1;           // of the program's text

  // The result. `destType` and `destNumber` name it; before SSA form `dest` is the register that they name.
  RegType destType = RegNone;
  int32_t destNumber = -1;
  int32_t destOffset = 0;  // behind an index
  SwizzleOrMaskInfo mask = kWriteAll;
  bool writesRegister = false;
  bool clamp = false;  // to 0 and 1
  int8_t shift = 0;    // times 2 to this power: -3 to 3
  // What the program asks for in place of the compile's float modes; 0: nothing.
  uint8_t rounding = 0;   // 1 to nearest, 2 up, 3 down, 4 to zero
  uint8_t denormals = 0;  // 1 are flushed, 2 in the result only, 3 in the sources only, 4 are kept
  bool precise = false;

  Op op() const { return info->op; }
  bool Is(Attr attr) const { return info->Is(attr); }
  bool Is(InstMark mark) const { return marks & mark; }
  void Mark(uint32_t bits, bool on = true) { marks = on ? marks | bits : marks & ~bits; }
  bool IsAlive() const { return Is(InstAlive); }
  bool IsLoadConst() const { return op() == IrLoadConst; }

  IRInst* Next() const { return static_cast<IRInst*>(NextNode()); }
  IRInst* Prev() const { return static_cast<IRInst*>(PrevNode()); }

  // Inputs.
  int NumInputs() const { return count_; }
  int OperationInputs() const {
    const int own = info->shape.operationInputs;
    return own < 0 ? count_ - HasPWInput() : own < count_ ? own : count_;
  }
  Operand& In(int i) {
    assert(i >= 1 && i <= count_);
    return inputs_[i - 1];
  }
  const Operand& In(int i) const { return const_cast<IRInst*>(this)->In(i); }
  IRInst* GetParm(int i) const { return i >= 1 && i <= count_ ? In(i).parm() : nullptr; }
  int IndexOf(const Operand& input) const { return static_cast<int>(&input - inputs_) + 1; }

  // Reads `def`, or nothing, in place of what input i read. The input must exist; its swizzle and modifiers
  // stay.
  void SetParm(int i, IRInst* def);
  void SetRegister(int i, VRegInfo* reg);
  // The whole operand of another input, its modifiers too.
  void CopyOperand(int i, const Operand& from);
  void ExchangeSourceOperands(int i, int j);
  // A new last input, or before the partial write.
  int AddInput(IRInst* def = nullptr);
  int AddResource(IRInst* def);
  void RemoveInput(int i);
  void TruncateInputs(int count);

  bool HasPWInput() const { return Is(InstPartialWrite); }
  IRInst* GetPWInput() const { return HasPWInput() ? In(count_).parm() : nullptr; }
  // The value whose channels the result keeps; null takes the input away.
  void SetPWInput(IRInst* def);

  // Readers of the result. Dead code is what no root reaches, not what has no readers.
  const ReaderList& readers() const { return readers_; }
  int NumUses() const { return static_cast<int>(readers_.size()); }
  bool HasSingleUse() const { return readers_.size() == 1; }
  // All that read this instruction read another one from now on.
  void ReplaceUses(IRInst* def);

  // The destination before SSA form.
  VRegInfo* dest() const { return dest_; }
  void SetDest(VRegInfo* reg);
  void SetDest(RegType type, int32_t number);
  // Names the result as SSA form has it: a temporary by the instruction's id, others as their register says.
  void NameResult();

  // Another operation in its place, with all that its shape gives a new instruction, but the same result and
  // inputs: those beyond the new operation's own are dropped, resources and partial write move up.
  void SetOpCode(Op op);

  // Takes it out of its block and drops its reads. Others may still read it.
  void Kill();
  void KillIfNotUsed();

  // What the operation has besides: inst->Data<FetchPayload>().resource.
  template <class T>
  T& Data() {
    assert(info->shape.payload == kPayloadOf<T>);
    return *static_cast<T*>(payload_);
  }
  template <class T>
  const T& Data() const {
    return const_cast<IRInst*>(this)->Data<T>();
  }
  template <class T>
  bool Has() const {
    return info->shape.payload == kPayloadOf<T>;
  }

  // A literal that the compiler knows, in this channel.
  bool KonstIsDefined(int channel) const {
    return IsLoadConst() && destType != RegSMI && Data<LiteralPayload>().value[channel].IsDefined();
  }

 private:
  friend class CFG;
  friend class VRegInfo;
  friend IRInst* NewIRInst(Op op, CFG* cfg);
  friend IRInst* Clone(const IRInst* inst);

  IRInst(const OpcodeInfo* info, CFG* cfg, int32_t id) : info(info), cfg(cfg), id(id) {}
  void Drop(Operand& input);
  void Reserve(int count);
  void NewPayload();
  void InsertInput(int i);

  void* payload_ = nullptr;
  Operand* inputs_ = nullptr;
  int32_t count_ = 0;
  int32_t capacity_ = 0;
  ReaderList readers_;
  VRegInfo* dest_ = nullptr;
};
static_assert(std::is_trivially_destructible_v<IRInst>);

// A new instruction, in no block, with the inputs, marks and payload that its operation begins with.
IRInst* NewIRInst(Op op, CFG* cfg);
// With an id of its own. It reads what the original reads, and nobody reads it.
IRInst* Clone(const IRInst* inst);

// Where the operation looks in the swizzle of input i when it computes this channel. Operations of the scalar
// slot read fixed positions, whatever they write.
int PositionFor(const IRInst* inst, int i, int channel);

}  // namespace ilc
