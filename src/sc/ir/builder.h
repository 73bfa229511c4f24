#pragma once
#include <initializer_list>

#include "sc/ir/cfg.h"
#include "sc/ir/inst_classes.h"

namespace sc {

// What an instruction shall read: a register, an instruction's result, an immediate, or a piece of one of
// these, possibly negated or without its sign.
class SCSource {
 public:
  SCSource(SCOperand* operand) : operand_(operand), size_(operand->size) {}
  SCSource(const SCInst* def) : SCSource(def->Dst()) {}
  template <class T, std::enable_if_t<std::is_integral_v<T> && !std::is_same_v<T, bool>, int> = 0>
  SCSource(T value)
      : immed_(sizeof(T) > 4 ? static_cast<uint64_t>(value) : static_cast<uint32_t>(value)),
        size_(sizeof(T) > 4 ? 8 : 4) {}
  SCSource(float value);
  SCSource(double value);
  // What source i of an instruction reads, with its modifiers.
  SCSource(const SCInst* reader, uint32_t i);

  SCSource Bytes(uint32_t from, uint32_t size) const;
  SCSource Dword(uint32_t i) const { return Bytes(4 * i, 4); }
  SCSource Lo() const { return Dword(0); }
  SCSource Hi() const { return Dword(1); }
  SCSource operator-() const;
  SCSource Abs() const;

  uint32_t size() const { return size_; }

 private:
  friend class SCBuilder;

  SCOperand* operand_ = nullptr;  // null: an immediate
  uint64_t immed_ = 0;
  uint16_t size_;
  uint16_t subLoc_ = 0;
  bool negate_ = false;
  bool absolute_ = false;
  bool signExtend_ = false;
};

// Writes instructions at a place in a block, one behind the other. What emits them reads like what is
// emitted:
//
//   SCBuilder b(compiler);
//   b.Before(inst);
//   SCInst* high = b.vop(op::v_mul_hi_u32, x, reciprocal);
//   SCInst* rest = b.vop(op::v_sub_i32, x, b.vop(op::v_mul_lo_u32, high, y));
//   SCInst* enough = b.cmp(op::v_cmp_u32, SCCMP_GE, rest, y);
//   b.into(inst->Dst(), op::v_cndmask_b32, enough, high, b.vop(op::v_add_i32, high, 1));
//
// Write at most one call inside another: C++ doesn't say which argument it looks at first.
class SCBuilder {
 public:
  explicit SCBuilder(CompilerBase* compiler) : compiler_(compiler) {}

  SCBuilder& Before(SCInst* inst) { return At(inst->block, inst); }
  SCBuilder& After(SCInst* inst) { return At(inst->block, inst->Next()); }
  SCBuilder& AtEnd(SCBlock* block) { return At(block, nullptr); }
  SCBuilder& AfterPhis(SCBlock* block) { return At(block, block->GetFirstAfterPhis()); }
  SCBuilder& BeforeCF(SCBlock* block) { return At(block, block->GetCFInst()); }
  // At the first place where a result can be read. Phis stand together, and a call ends its block.
  SCBuilder& Behind(SCInst* def) {
    if (def->IsPhi()) return AfterPhis(def->block);
    return def->IsCF() ? AfterPhis(def->block->GetSuccessor(0)) : After(def);
  }

  SCBlock* block() const { return block_; }

  // An operation whose result is a new vector register, scalar register or lane mask, as wide as the
  // operation says. `add` gives the instruction another result.
  template <class... Sources>
  SCInst* vop(SCOpcode opcode, const Sources&... sources) {
    return Emit(opcode, SCREG_VTEMP, {SCSource(sources)...});
  }
  template <class... Sources>
  SCInst* sop(SCOpcode opcode, const Sources&... sources) {
    return Emit(opcode, SCREG_STEMP, {SCSource(sources)...});
  }
  template <class... Sources>
  SCInst* mask(SCOpcode opcode, const Sources&... sources) {
    return Emit(opcode, SCREG_BOOL, {SCSource(sources)...});
  }
  SCInst* cmp(SCOpcode opcode, SCCmpCond cond, const SCSource& a, const SCSource& b) {
    SCInst* inst = mask(opcode, a, b);
    inst->cond = cond;
    return inst;
  }
  // As many sources as there are.
  SCInst* emit(SCOpcode opcode, SCRegType kind, const SCSource* sources, uint32_t count);
  SCOperand* add(SCInst* inst, SCRegType kind, uint16_t size);

  // An operation whose result takes the place of an older one for all its readers.
  template <class... Sources>
  SCInst* into(SCOperand* result, SCOpcode opcode, const Sources&... sources) {
    SCInst* inst = Emit(opcode, SCREG_UNKNOWN, {SCSource(sources)...});
    inst->SetDstOperand(0, result);
    return inst;
  }
  // An operation without a result, such as a branch.
  template <class... Sources>
  SCInst* run(SCOpcode opcode, const Sources&... sources) {
    return Emit(opcode, SCREG_UNKNOWN, {SCSource(sources)...});
  }

  // One value from pieces, the lowest first.
  SCInst* merge(SCRegType kind, std::initializer_list<SCSource> pieces);

  // Puts an instruction made elsewhere here.
  SCInst* insert(SCInst* inst);

 private:
  SCBuilder& At(SCBlock* block, SCInst* next) {
    block_ = block;
    next_ = next;
    return *this;
  }
  // With kind SCREG_UNKNOWN the instruction has no destination yet.
  SCInst* Emit(SCOpcode opcode, SCRegType kind, std::initializer_list<SCSource> sources) {
    return emit(opcode, kind, sources.begin(), static_cast<uint32_t>(sources.size()));
  }
  void SetSource(SCInst* inst, uint32_t i, const SCSource& source);

  CompilerBase* compiler_;
  SCBlock* block_ = nullptr;
  SCInst* next_ = nullptr;  // null: the block's end
};

}  // namespace sc
