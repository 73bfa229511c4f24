// Each value is traced from its uses back to its definition, so the work is as large as the live ranges are.
#include "llvm_ext/opencl_passes/liveness.h"

#include "llvm/ADT/DenseSet.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/ModuleSlotTracker.h"
#include "llvm/Support/Debug.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm_ext/opencl_passes/passes.h"
#include "llvm_ext/support/hook.h"
#include "llvm_ext/support/pass.h"

namespace llvm {
namespace {

// Values are traced in the order of their numbers, so only the last of a set can be the one at hand.
bool add(std::vector<unsigned>& set, unsigned number) {
  if (!set.empty() && set.back() == number) return false;
  set.push_back(number);
  return true;
}

bool contains(const std::vector<unsigned>& set, unsigned number) {
  return std::binary_search(set.begin(), set.end(), number);
}

void printList(raw_ostream& out, ArrayRef<unsigned> set, const std::vector<std::string>& names,
               unsigned indent) {
  constexpr size_t kLineLength = 70;
  size_t column = indent;
  for (const unsigned number : set) {
    out << names[number] << ", ";
    column += names[number].size() + 2;
    if (column <= kLineLength) continue;
    (out << '\n').indent(indent);
    column = indent;
  }
  if (set.empty() || column != indent) out << '\n';
}

bool needsLiveness(const Function& function) {
  const KIVLLVMContextHook* hook = getKIVLLVMContextHook(function.getContext());
  if (!hook || !hook->EnableLiveness) return false;
  const size_t values = function.arg_size() + count_if(instructions(function), [](const Instruction& each) {
                          return !each.use_empty();
                        });
  return values >= static_cast<uint32_t>(hook->RegisterBudget);
}

class LiveOutCounter {
 public:
  explicit LiveOutCounter(const Function& function) {
    for (const BasicBlock& block : function) blocks_[&block];
    for (const BasicBlock& block : function)
      for (const BasicBlock* predecessor : predecessors(&block))
        notesOf(&block).predecessors.push_back(&notesOf(predecessor));
    for (const Argument& argument : function.args()) trace(argument, nullptr);
    for (const Instruction& instruction : instructions(function))
      trace(instruction, &notesOf(instruction.getParent()));
  }

  size_t countOf(const BasicBlock& block) { return notesOf(&block).count; }

 private:
  struct Notes {
    SmallVector<Notes*, 2> predecessors;
    const Value* last = nullptr;  // that was found to be live behind the block
    size_t count = 0;
  };

  Notes& notesOf(const BasicBlock* block) { return blocks_.find(block)->second; }

  void trace(const Value& value, const Notes* home) {
    for (const Use& use : value.uses()) {
      const auto* user = cast<Instruction>(use.getUser());
      const auto* phi = dyn_cast<PHINode>(user);
      Notes& block = notesOf(phi ? phi->getIncomingBlock(use) : user->getParent());
      if (phi)
        open_.push_back(&block);
      else if (&block != home)
        append_range(open_, block.predecessors);
    }
    while (!open_.empty()) {
      Notes& block = *open_.pop_back_val();
      if (std::exchange(block.last, &value) == &value) continue;
      ++block.count;
      if (&block != home) append_range(open_, block.predecessors);
    }
  }

  MapVector<const BasicBlock*, Notes> blocks_;  // all of them, before anybody points to one
  SmallVector<Notes*, 64> open_;
};

}  // namespace

std::optional<DenseMap<const BasicBlock*, size_t>> countLiveOut(const Function& function) {
  if (!needsLiveness(function)) return {};
  LiveOutCounter counter(function);
  DenseMap<const BasicBlock*, size_t> counts;
  for (const BasicBlock& block : function) counts[&block] = counter.countOf(block);
  return counts;
}

LivenessAnalysis::LivenessAnalysis(const Function& function) : function_(&function) {
  for (const Argument& argument : function.args()) values_.push_back(&argument);
  for (const Instruction& instruction : instructions(function))
    if (!instruction.use_empty()) values_.push_back(&instruction);
  for (const BasicBlock& block : function) blocks_[&block];
  for (unsigned number = 1; number < values_.size(); ++number) trace(number);
}

std::optional<LivenessAnalysis> LivenessAnalysis::calculateLiveness(const Function& function) {
  if (!needsLiveness(function)) return {};
  return LivenessAnalysis(function);
}

void LivenessAnalysis::trace(unsigned number) {
  const Value* value = values_[number];
  numbers_[value] = number;
  const BasicBlock* home = isa<Instruction>(value) ? cast<Instruction>(value)->getParent() : nullptr;
  add(home ? blocks_[home].defs : blocks_[&function_->getEntryBlock()].liveIn, number);

  SmallVector<const BasicBlock*, 16> liveOutOf;
  for (const Use& use : value->uses()) {
    const auto* user = cast<Instruction>(use.getUser());
    const BasicBlock* block = user->getParent();
    const auto* phi = dyn_cast<PHINode>(user);
    const bool isFirstUse = add(blocks_[block].uses, number);
    if (phi || block != home) add(blocks_[block].liveIn, number);
    if (isa<ReturnInst>(user)) add(blocks_[block].liveOut, number);
    if (phi)
      liveOutOf.push_back(phi->getIncomingBlock(use));
    else if (block != home && (isFirstUse || !block->phis().empty()))
      append_range(liveOutOf, predecessors(block));
  }
  while (!liveOutOf.empty()) {
    const BasicBlock* block = liveOutOf.pop_back_val();
    if (!add(blocks_[block].liveOut, number) || block == home) continue;
    add(blocks_[block].liveIn, number);
    append_range(liveOutOf, predecessors(block));
  }
}

LivenessAnalysis::FatPoint LivenessAnalysis::getFatPoint(const BasicBlock& block) const {
  const BasicBlockLiveInfo& info = infoOf(block);
  FatPoint fattest{info.liveIn.size(), &block.front()};
  DenseSet<unsigned> live(info.liveOut.begin(), info.liveOut.end());
  for (const Instruction& instruction : reverse(block)) {
    if (!contains(info.liveIn, numberOf(&instruction))) live.erase(numberOf(&instruction));
    for (const Value* operand : instruction.operand_values())
      if (const unsigned number = numberOf(operand)) live.insert(number);
    if (live.size() > fattest.liveValues) fattest = {live.size(), &instruction};
  }
  return fattest;
}

LivenessAnalysis::FatPoint LivenessAnalysis::getFatPoint() const {
  FatPoint fattest{0, &function_->getEntryBlock().front()};
  for (const BasicBlock& block : *function_)
    if (const FatPoint point = getFatPoint(block); point.liveValues > fattest.liveValues) fattest = point;
  return fattest;
}

void LivenessAnalysis::printBlock(raw_ostream& out, const BasicBlock& block,
                                  const std::vector<std::string>& names) const {
  const BasicBlockLiveInfo& info = infoOf(block);
  out << "\n  BB " << block.getName() << '\n';
  for (const auto& [title, set] : {std::pair{"Ins", &info.liveIn},
                                   {"Defs", &info.defs},
                                   {"Uses", &info.uses},
                                   {"Outs", &info.liveOut}}) {
    out << "    " << title << " (" << set->size() << ") : ";
    printList(out, *set, names, 6);
  }
  if (block.phis().empty()) return;
  for (const BasicBlock* predecessor : predecessors(&block)) {
    std::vector<unsigned> byOtherEdges;
    copy_if(info.liveIn, std::back_inserter(byOtherEdges),
            [&](unsigned number) { return !contains(infoOf(*predecessor).liveOut, number); });
    out << "\n    PHI Nodes Mask Bit Vectors (reversed):\n      Pred : " << predecessor->getName()
        << "\n           ";
    printList(out, byOtherEdges, names, 8);
  }
}

void LivenessAnalysis::print(raw_ostream& out) const {
  ModuleSlotTracker slots(function_->getParent());
  slots.incorporateFunction(*function_);
  std::vector<std::string> names(values_.size());
  for (size_t number = 1; number < names.size(); ++number) {
    raw_string_ostream name(names[number]);
    values_[number]->printAsOperand(name, /*PrintType=*/false, slots);
  }
  const FatPoint fattest = getFatPoint();
  out << "<liveness> Function: " << function_->getName() << "\n  #Basic Blocks: " << function_->size()
      << "\n  #Values: " << values_.size() << "\n  #Fat Point: BB ("
      << fattest.instruction->getParent()->getName() << ") " << fattest.liveValues << '\n';
  for (const BasicBlock& block : *function_) printBlock(out, block, names);
  out << "<liveness> End of Function: " << function_->getName() << "\n\n";
}

Pass* createKIVLivenessPrinterPass() {
  return makeFunctionPass(PassId::LivenessPrinter, preservesAll, [](Function& function) {
    if (const std::optional<LivenessAnalysis> liveness = LivenessAnalysis::calculateLiveness(function))
      liveness->print(dbgs());
    return false;
  });
}

}  // namespace llvm
