// Subroutines. Their descriptors tell where arguments, results and the return address lie, which registers a
// call changes, and which spill slots are taken.
#include <algorithm>

#include "sc/core/interference.h"
#include "sc/ir/builder.h"
#include "sc/regalloc/allocation.h"
#include "sc/regalloc/constraints.h"
#include "sc/target/target_info.h"

namespace sc {

namespace {

SCInst* FindFirst(SCBlock* block, SCOpcode opcode) {
  SCInst* inst = block->insts.First();
  while (inst && !inst->Is(opcode)) inst = inst->Next();
  return inst;
}

RegGroup GroupOf(const SCRegisterRange& place) { return GroupOf(place.kind); }

// Hands out registers from the first on, each value at a multiple of its size.
class BoundaryRegisters {
 public:
  explicit BoundaryRegisters(const AllocationState& alloc, const RegContext& context)
      : taken_{BitSet(alloc.arena, GetNumRegs(alloc.compiler, SCREGS_SCALAR)),
               BitSet(alloc.arena, GetNumRegs(alloc.compiler, SCREGS_VECTOR))} {
    for (RegGroup group : {SCREGS_SCALAR, SCREGS_VECTOR}) {
      taken_[group].AddAll(alloc.relativeRegs[group]);
      const uint32_t end = alloc.available.ColoringRegAvail(group, context);
      taken_[group].AddRun(end, taken_[group].size() - end);
    }
  }

  void Take(const SCRegisterRange& place) {
    if (GroupOf(place) != SCREGS_NONE)
      taken_[GroupOf(place)].AddRun(static_cast<uint32_t>(place.first),
                                    static_cast<uint32_t>(place.size) / 4);
  }
  // False when there is no room.
  bool Place(const SCOperand* value, SCRegisterRange* place) {
    const RegGroup group = GroupOf(value->kind);
    if (group == SCREGS_NONE) return true;
    const uint32_t dwords = value->DwordSize();
    const int32_t first = FirstClearRun(taken_[group], dwords, dwords);
    if (first < 0) return false;
    *place = {FixedKind(group), first, static_cast<int32_t>(4 * dwords)};
    Take(*place);
    return true;
  }

 private:
  BitSet taken_[2];
};

void Pin(DstDesc* desc, const SCRegisterRange& place) {
  if (GroupOf(place) != SCREGS_NONE) desc->Pin(GroupOf(place), place.first);
}

// What the callee uses and changes, its caller does, too.
void MergeSubrDescriptorRegs(const SubrDescriptor& callee, SubrDescriptor* caller) {
  caller->clobberedScalars.AddAll(callee.clobberedScalars);
  caller->clobberedVectors.AddAll(callee.clobberedVectors);
  caller->usedScalars.AddAll(callee.usedScalars);
  caller->usedVectors.AddAll(callee.usedVectors);
}

void RaiseFixedCounts(const SubrDescriptor& subr, RegContext* context) {
  for (RegGroup group : {SCREGS_SCALAR, SCREGS_VECTOR})
    context->fixedCount[group] = std::max(
        context->fixedCount[group], static_cast<uint32_t>(subr.GetHighestPhyRegister(FixedKind(group))));
}

}  // namespace

// ---- where a function finds its arguments and leaves its results ----

bool RegisterAllocator::AllocateFunctionBoundaries() {
  for (RegContext* function : functions)
    if (!function->func->isMain && !AllocateOneFunctionBoundary(*function)) return false;
  return true;
}

bool RegisterAllocator::AllocateOneFunctionBoundary(RegContext& function) {
  SubrDescriptor* subr = function.Subr();
  BoundaryRegisters arguments(*this, function);
  if (SCInst* args = FindFirst(function.func->header, op::init_args))
    for (uint32_t i = 0; i < args->NumDsts(); ++i) {
      if (!arguments.Place(args->GetDstOperand(i), &subr->arguments[i])) return false;
      Pin(&RegData(args)->dsts[i], subr->arguments[i]);
    }
  if (SCInst* address = FindFirst(function.func->header, op::init_ret_addr)) {
    if (!arguments.Place(address->Dst(), &subr->returnAddress)) return false;
    Pin(&RegData(address)->dsts[0], subr->returnAddress);
  }

  BoundaryRegisters results(*this, function);
  results.Take(subr->returnAddress);
  if (SCInst* values = FindFirst(function.func->exit, op::ret_values))
    for (uint32_t i = 0; i < values->NumSrcs(); ++i) {
      const SCOperand* value = values->GetSrcOperand(i);
      if (!results.Place(value, &subr->results[i])) return false;
      if (GroupOf(value->kind) != SCREGS_NONE)
        Pin(&RegData(value->Def())->dsts[GetDstIdOfSrcDef(values, i)], subr->results[i]);
    }
  return true;
}

// ---- calls ----

void RegisterAllocator::ConnectCallsInFuncReg(RegContext& function) {
  RaiseFixedCounts(*function.Subr(), &function);
  for (SCBlock* block : function.calls) ConnectCallReg(function, block);
  for (SCInst* trap : function.traps) ConnectTrapReg(trap);
}

void RegisterAllocator::ConnectCallReg(RegContext& function, SCBlock* block) {
  SCInst* call = block->GetCFInst();
  const SubrDescriptor& callee = *GetSubrDescriptor(call);
  for (uint32_t i = 0; i < callee.arguments.size(); ++i)
    if (GroupOf(callee.arguments[i]) != SCREGS_NONE)
      ConstrainSrcToPhysical(compiler, call, i + 2, GroupOf(callee.arguments[i]), callee.arguments[i].first);
  Pin(&RegData(call)->dsts[0], callee.returnAddress);
  for (uint32_t i = 0; i < callee.results.size(); ++i) {
    if (GroupOf(callee.results[i]) == SCREGS_NONE) continue;
    // The copy of the result runs when the call is over.
    SCInst* copy = CopyDestination(compiler, call, i + 1);
    MoveToStart(copy, block->GetSuccessor(0));
    Pin(&RegData(call)->dsts[i + 1], callee.results[i]);
  }
  AllocateLastUse(compiler, call);
  RaiseFixedCounts(callee, &function);
}

void RegisterAllocator::ConnectTrapReg(SCInst* trap) {
  const SubrDescriptor& callee = *GetSubrDescriptor(trap);
  for (uint32_t i = 0; i < callee.arguments.size(); ++i)
    ConstrainSrcToPhysical(compiler, trap, i + 2, GroupOf(callee.arguments[i]), callee.arguments[i].first);
  for (uint32_t i = 0; i < callee.results.size(); ++i)
    ConstrainDstToPhysical(compiler, trap, i, GroupOf(callee.results[i]), callee.results[i].first);
  AllocateLastUse(compiler, trap);
}

void RegisterAllocator::MergeCallees() {
  for (const SCInst* trap : context->traps)
    MergeSubrDescriptorRegs(*GetSubrDescriptor(trap), context->Subr());
  for (const SCBlock* block : context->calls) {
    MergeSubrDescriptorRegs(*GetSubrDescriptor(block->GetCFInst()), context->Subr());
    const int32_t end = RegData(block->calledFunc->header)->context->SlotsEnd(group);
    context->SlotsBegin(group) = context->SlotsEnd(group) = std::max(context->SlotsBegin(group), end);
  }
}

// ---- registers that a function leaves as it found them ----

namespace {

// Writes instructions that have their records.
class RecordedBuilder {
 public:
  explicit RecordedBuilder(AllocationState& alloc) : b(alloc.compiler), alloc_(alloc) {}

  SCInst* Emit(SCOpcode opcode, SCRegType kind, int32_t num, uint16_t size,
               const SCOperand* source = nullptr) {
    SCInst* inst = source ? b.run(opcode, SCSource(const_cast<SCOperand*>(source))) : b.run(opcode);
    inst->SetDstRegWithSize(0, kind, num, size);
    MakeRecord(alloc_.compiler, inst);
    return inst;
  }
  // A new value of the current group.
  SCInst* EmitValue(SCOpcode opcode, const SCOperand* source = nullptr) {
    return Emit(opcode, TempKind(alloc_.group), GetNewTempId(alloc_.compiler, alloc_.group), 4, source);
  }

  SCBuilder b;

 private:
  AllocationState& alloc_;
};

}  // namespace

// Copies the registers to values that live until the function returns, and may be spilled like others.
bool RegisterAllocator::InsertCalleeSaveCode() {
  const uint32_t end = available.SpillingRegAvail(group);
  const uint32_t count = available.GetNumCalleeSavedRegs(*context) + 1;
  SCInst* ret = context->func->exit->GetCFInst();
  if (context->func->isMain || count > end || !ret) return false;
  if (context->func->exit->preds.empty()) return false;  // it never returns
  // Arguments, results and the return address may lie that high.
  const auto firstFree = static_cast<uint32_t>(context->Subr()->GetHighestPhyRegister(FixedKind(group)));
  const uint32_t first = std::max(end - count, firstFree);
  if (first >= end) return false;
  const SCOpcode move = GetMovOpc(TempKind(group), 1);
  Vector<SCInst*> saved(arena, count);

  RecordedBuilder entry(*this);
  entry.b.AfterPhis(context->func->header);
  for (uint32_t reg = first; reg < end; ++reg) {
    SCInst* found = entry.EmitValue(op::init_opnd);
    RegData(found)->dsts[0].Pin(group, static_cast<int32_t>(reg));
    saved.push_back(entry.EmitValue(move, found->Dst()));
  }

  // The return reads them, so that nothing is put there in the meantime.
  RecordedBuilder exit(*this);
  exit.b.Before(ret);
  for (uint32_t reg = first; reg < end; ++reg) {
    SCInst* restored = exit.EmitValue(move, saved[reg - first]->Dst());
    RegData(restored)->dsts[0].Pin(group, static_cast<int32_t>(reg));
    ret->SetSrcOperand(ret->NumSrcs(), restored->Dst());
  }
  AllocateLastUse(compiler, ret);

  context->firstCalleeSave[group] = static_cast<int32_t>(first);
  context->endCalleeSave[group] = static_cast<int32_t>(end);
  return true;
}

}  // namespace sc
