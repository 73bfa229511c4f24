#include "ilc/groups/group.h"

namespace ilc {

Group::Group(IRInst* member) : first_(member) {
  while (first_->Prev() && first_->Prev()->Is(InstGrouped)) first_ = first_->Prev();
}

IRInst* Group::last() const {
  IRInst* inst = first_;
  while (inst->Is(InstGrouped)) inst = inst->Next();
  return inst;
}

Group Group::Next() const {
  IRInst* next = last()->Next();
  return next ? Group(next) : Group();
}

Group Group::Previous() const {
  IRInst* before = first_->Prev();
  return before ? Group(before) : Group();
}

bool Group::BeginsClause() const {
  for (const IRInst* inst : *this)
    if (inst->Is(InstYield)) return true;
  return false;
}

void Group::SetBeginsClause(bool on) const {
  for (IRInst* inst : *this) {
    inst->Mark(InstYield, on);
    on = false;
  }
}

void KillMember(IRInst* inst) {
  constexpr uint32_t kOfFirst = InstYield | InstBoundToPrevious;
  IRInst* before = inst->Prev();
  const bool isFirst = !before || !before->Is(InstGrouped);
  if (inst->Is(InstGrouped)) {
    if (isFirst) inst->Next()->Mark(inst->marks & kOfFirst);
  } else if (!isFirst) {
    before->Mark(InstGrouped, false);
  }
  inst->Kill();
}

}  // namespace ilc
