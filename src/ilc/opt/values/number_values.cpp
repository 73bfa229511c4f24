// Walks the dominator tree with the instruction that holds each value there, and writes what the numbering
// found.
#include "ilc/opt/values/number_values.h"

#include "ilc/ir/dominators.h"
#include "ilc/opt/values/dot_products.h"
#include "ilc/opt/values/facts.h"
#include "sc/core/walk_dominated.h"

namespace ilc {
namespace {

// Rewrites the program from a finished numbering. Blocks are visited down the dominator tree, and
// holders_ names for a value the first instruction on the current path that has it. Ordinary
// instructions and constant dot products are written anew, as a move from a holder or by the
// definition of the value, and are split where channels need different operations; other readers
// only get their inputs pointed at holders. What a block adds to holders_, vectors_ and facts_ is
// taken back when the walk leaves it, so an entry comes from the block itself or from one that
// dominates it.
class ValueWriter {
 public:
  ValueWriter(CFG* cfg, const Numbering& numbering)
      : cfg_(cfg),
        numbering_(numbering),
        holders_(&cfg->compiler->passArena, 4 * static_cast<uint32_t>(cfg->numInsts)),
        undo_(&cfg->compiler->passArena, 64),
        newest_(&cfg->compiler->passArena, 4 * static_cast<uint32_t>(cfg->numInsts)),
        vectors_(&cfg->compiler->passArena, 64),
        facts_(numbering, &cfg->compiler->passArena, static_cast<uint32_t>(cfg->numInsts)) {}

  // Walk follows the dominator tree, so that must be found first. Each subroutine is walked from
  // its own entry with nothing held at the start, and so can't read a holder from a caller.
  void Run() {
    FindDominators(cfg_);
    for (const Subroutine* subroutine : cfg_->subroutines) Walk(subroutine->entry);
    Walk(cfg_->entry);
  }

 private:
  // Where a value can be read; no instruction: it is a constant.
  struct Place {
    IRInst* inst;
    uint8_t channel;
    uint32_t bits;
  };
  struct Source {
    Place place;
    bool negate;
    bool absolute;
  };
  // An instruction that has a value beside those of others.
  struct Vector {
    IRInst* inst;
    uint32_t slot;    // of the value
    uint32_t before;  // the one before it with this value, as newest_ has it
  };
  // How a channel is to be written.
  struct Form {
    Expression expression;
    Source in[3];
  };

  static uint32_t SlotOf(const Value& value) {
    return 4 * static_cast<uint32_t>(value.leader->id) + value.channel;
  }
  // Facts come first: below a branch they can make a constant of a value that otherwise sits in a
  // register. An undefined channel of a load of constants is read from that very load, since Write
  // doesn't enter such loads in holders_. Fails for a value that nothing on the path holds.
  bool FindPlace(const Value& value, Place* place) const {
    if (value.kind == Value::Unseen) return false;
    uint32_t bits;
    if (facts_.Find(value, &bits)) {
      *place = {nullptr, 0, bits};
      return true;
    }
    *place = value.IsConstant()            ? Place{nullptr, 0, value.bits}
             : value.leader->IsLoadConst() ? Place{value.leader, value.channel, 0}
                                           : holders_[SlotOf(value)];
    return value.IsConstant() || place->inst;
  }

  void Walk(Block* root) {
    // Values that are held in a block are lost with it. So is what its condition told.
    struct Known {
      uint32_t undo, vectors, facts;
    };
    const auto enter = [&](Block* block) {
      const Known before = {undo_.size(), vectors_.size(), facts_.size()};
      // Numbering passes over blocks that aren't reached, so their channels have no values: the
      // code stays as it is and adds nothing.
      if (!numbering_.IsReached(block)) return before;
      facts_.LearnFor(block);
      Write(block);
      return before;
    };
    sc::WalkDominated(root, &cfg_->compiler->passArena, enter, [&](const Known& before) {
      while (undo_.size() > before.undo) holders_[undo_.pop_back()] = {};
      while (vectors_.size() > before.vectors) {
        // The newest goes first. If entries 5 and 7 of this block share a slot, popping 7 puts
        // back 5, and popping 5 puts back what was there before the block.
        const Vector vector = vectors_.pop_back();
        newest_[vector.slot] = vector.before;
      }
      facts_.ForgetAllBut(before.facts);
    });
  }

  void Write(Block* block) {
    for (IRInst* inst : block->insts) {
      if (Numbering::IsOrdinary(inst) || IsKnownDotProduct(inst))
        WriteAnew(inst);
      else if (inst->op() != IrPhi && inst->op() != IrCalleeDef && inst->op() != IrProjection &&
               !inst->Is(Attr::LoopStart))
        WriteReads(inst);
      if (!inst->writesRegister || inst->IsLoadConst()) continue;
      // Only after it is written does an instruction become a holder. Earlier, FindPlace could
      // find its value in itself and turn it into a move from itself.
      Hold(inst);
      KeepVector(inst);
    }
    // A phi input is read at the end of the block it comes from, so it is written here, while that
    // block's holders are in force. Inputs count from 1, predecessors from 0.
    for (Block* successor : block->successors) {
      const int edge = successor->WhichPredecessor(block) + 1;
      for (IRInst* phi = successor->insts.First(); phi && phi->op() == IrPhi; phi = phi->Next())
        ReadHolder(phi, edge);
    }
  }

  // All channels of a dot product are equal, so the first written one speaks for the rest. A
  // constant one needs no definition: FindForm makes a move of it.
  bool IsKnownDotProduct(IRInst* inst) const {
    const int channel = FindFirstWrittenChannel(inst->mask);
    return CountProducts(inst->op()) != 0 && channel >= 0 && numbering_.ValueOf(inst, channel).IsConstant();
  }

  void Hold(IRInst* inst) {
    for (int c = 0; c < 4; ++c) {
      const Value value = numbering_.ValueOf(inst, c);
      // The first holder stays, as it reaches whatever the later ones reach. Constants need none.
      if (value.kind != Value::Channel || holders_[SlotOf(value)].inst) continue;
      holders_[SlotOf(value)] = {inst, static_cast<uint8_t>(c), 0};
      undo_.push_back(SlotOf(value));
    }
  }

  // ---- vectors that several instructions have made ----

  void KeepVector(IRInst* inst) {
    // An instruction that leads all its values is found through holders_ alone. One that also has
    // values of others, say x of its own and y first made elsewhere, is kept here, if it has at
    // least two values and no kept vector has them all.
    if (inst->destType != RegR) return;
    Value values[4];
    uint32_t held = 0, own = 0;
    for (int c = 0; c < 4; ++c) {
      values[c] = numbering_.ValueOf(inst, c);
      const bool isOwn = values[c].kind == Value::Channel && values[c].leader == inst;
      own += isOwn;
      held += !isOwn && values[c].kind != Value::Unseen;
    }
    SwizzleOrMaskInfo ignored;
    if (held == 0 || held + own < 2 || FindVector(values, &ignored)) return;
    for (int c = 0; c < 4; ++c) {
      // A value in two channels is entered once: for (a, a, b, 1.0) only the slots of a and b get
      // an entry.
      if (values[c].kind != Value::Channel || std::find(values, values + c, values[c]) != values + c)
        continue;
      const uint32_t slot = SlotOf(values[c]);
      vectors_.push_back({inst, slot, newest_[slot]});
      newest_[slot] = vectors_.size();
    }
  }

  // The first that has all these values, and where. Unseen ones don't matter.
  IRInst* FindVector(const Value (&values)[4], SwizzleOrMaskInfo* swizzle) const {
    // Follows the chain of one value from the newest vector back, for at most 16 entries. It goes
    // on after a match, so the oldest match among them wins. Without a match the result is null
    // and swizzle is left alone.
    constexpr int kMostTried = 16;
    const Value* first =
        std::find_if(values, values + 4, [](const Value& v) { return v.kind == Value::Channel; });
    if (first == values + 4) return nullptr;
    IRInst* found = nullptr;
    uint32_t next = newest_[SlotOf(*first)];
    for (int i = 0; next != 0 && i < kMostTried; ++i) {
      const Vector vector = vectors_[next - 1];
      next = vector.before;
      SwizzleOrMaskInfo places = kAnySwizzle;
      bool hasAll = true;
      for (int p = 0; p < 4 && hasAll; ++p) {
        if (values[p].kind == Value::Unseen) continue;
        // Stores want each channel in its place.
        int c = p;
        // Tries channel p first, then 0 to 3. Without a match c ends at 3, so the next line has to
        // compare once more.
        for (int i = 0; i < 4 && numbering_.ValueOf(vector.inst, c) != values[p]; ++i) c = i;
        hasAll = numbering_.ValueOf(vector.inst, c) == values[p];
        places[p] = static_cast<uint8_t>(c);
      }
      if (!hasAll) continue;
      found = vector.inst;
      *swizzle = places;
    }
    return found;
  }

  // ---- other readers ----

  void WriteReads(IRInst* inst) {
    if (inst->op() == IrDot4) LeaveOutZero(inst);
    if ((inst->op() == IrCmp1D || inst->op() == IrCmp2) && WriteDecided(inst)) return;
    for (int i = 1; i <= inst->OperationInputs(); ++i) ReadHolder(inst, i);
    if (inst->op() != IrCmp1D) return;
    // Any other number than 0 serves where the tested one isn't 0.
    const RelOp relation = inst->Data<ComparePayload>().relation;
    const Operand& tested = inst->In(1);
    // The fact is about the bare value, so an input with negate or absolute is left out.
    if ((relation == RelIntEq || relation == RelIntNe || relation == RelEqInt || relation == RelNeInt) &&
        !tested.negate && !tested.absolute && facts_.Differs(numbering_.ValueOf(tested, -1), 0))
      SetConstArg(inst, 1, 1);
  }

  // Leaves out the last term where a factor is 0: the term is 0 whatever the other factor is.
  void LeaveOutZero(IRInst* product) {
    const auto isZero = [&](int i) {
      const Value last = numbering_.ValueOf(product->In(i), 3);
      // The shift drops the sign bit, so -0.0, which is 0x80000000, counts as 0 too.
      return last.IsConstant() && last.bits << 1 == 0;
    };
    if (!isZero(1) && !isZero(2)) return;
    product->SetOpCode(IrDot3);
    product->In(1).swizzle[3] = product->In(2).swizzle[3] = kAny;
  }

  // A condition that is always true, or never, compares numbers.
  bool WriteDecided(IRInst* condition) {
    if (!condition->block->IsIfHeader() || condition->block->ifRegion->condition != condition) return false;
    const IfRegion& region = *condition->block->ifRegion;
    const Block* path = numbering_.DecidedPath(region);
    if (!path) return false;
    // Equality of two small integers replaces the test: 0 == 0 leads to thenBlock, 1 == 0 to the
    // other path. IrCmp1D has only the first input and is compared with 0.
    condition->Data<ComparePayload>().relation = condition->op() == IrCmp1D ? RelIntEq : RelEqInt;
    for (int i = 1; i <= condition->OperationInputs(); ++i) {
      condition->In(i).negate = condition->In(i).absolute = false;
      SetConstArg(condition, i, i == 1 && path != region.thenBlock ? 1 : 0);
    }
    return true;
  }

  // All positions that it uses must be known, or be in one instruction.
  void ReadHolder(IRInst* inst, int i) {
    Operand& input = inst->In(i);
    if (!input.parm() || input.parm()->destType != RegR) return;
    Konst bits[4];
    SwizzleOrMaskInfo swizzle = kAnySwizzle;
    IRInst* holder = nullptr;
    bool isFirst = true, isOne = true;
    Value values[4] = {};
    for (int p = 0; p < 4; ++p) {
      if (input.swizzle[p] == kAny) continue;
      Place place;
      values[p] = numbering_.ValueOf(input, p);
      if (!SrcChannelHasData(input.swizzle[p]) || !FindPlace(values[p], &place)) return;
      isOne &= isFirst || place.inst == holder;
      isFirst = false;
      holder = place.inst;
      swizzle[p] = place.channel;
      bits[p] = {Konst::Integer, place.bits};
    }
    if (isFirst) return;
    // Positions with different holders, or constants mixed with held values, need one kept vector
    // that has them all. Otherwise the input stays as it was, as it does for a phi.
    if (!isOne && (inst->op() == IrPhi || !(holder = FindVector(values, &swizzle)))) return;
    if (!holder) return SetConstArg(inst, i, bits);
    inst->SetParm(i, holder);
    input.swizzle = swizzle;
  }

  // ---- operations by channels ----

  void WriteAnew(IRInst* inst) {
    // All forms are found before anything changes, so one channel without a form leaves the
    // instruction whole. If x and z are alike and y isn't, a clone writes x and z, and the
    // instruction writes y with the clone as its PW input. Its readers still find all three
    // channels in it.
    Form forms[4];
    for (int c = 0; c < 4; ++c)
      if (inst->mask[c] == kWritten && !FindForm(inst, c, &forms[c])) return;
    TakeVectors(inst->mask, forms);
    SwizzleOrMaskInfo rest = inst->mask;
    for (int first = 0; first < 4; ++first) {
      if (rest[first] != kWritten) continue;
      SwizzleOrMaskInfo group = kWriteNone;
      for (int c = first; c < 4; ++c) {
        if (rest[c] != kWritten || !AreAlike(forms[first], forms[c])) continue;
        group[c] = kWritten;
        rest[c] = kMasked;
      }
      // The last group stays with the instruction, and keeps what the others have written.
      const bool isLast = FindFirstWrittenChannel(RemoveOneZeroes(rest)) < 0;
      IRInst* writer = inst;
      if (!isLast) {
        writer = Clone(inst);
        writer->SetDest(RegR, writer->id);
        // A clone has no entry in the numbering. Placed before the instruction at hand, it isn't
        // met by the loop in Write, which would ask for its values.
        inst->block->InsertBefore(inst, writer);
        inst->SetPWInput(writer);
      }
      WriteGroup(writer, group, forms);
      if (!isLast) continue;
      for (int c = 0; c < 4; ++c)
        if (IsConstantWrite(inst->mask[c])) group[c] = inst->mask[c];
      inst->mask = group;
    }
  }

  // Where channels are read from several instructions, though one has them all.
  void TakeVectors(SwizzleOrMaskInfo mask, Form (&forms)[4]) const {
    // If x reads a.x and y reads b.y while a kept vector has both values, reading both from that
    // vector lets AreAlike join the channels in one instruction.
    const int first = FindFirstWrittenChannel(mask);
    for (int i = 0; first >= 0 && i < forms[first].expression.count; ++i) {
      Value values[4] = {};
      bool isOne = true, isKnown = false;
      for (int c = first; c < 4; ++c) {
        if (mask[c] != kWritten) continue;
        if (forms[c].expression.op != forms[first].expression.op) return;
        values[c] = forms[c].expression.in[i].value;
        isOne &= forms[c].in[i].place.inst == forms[first].in[i].place.inst;
        isKnown |= !forms[c].in[i].place.inst;
      }
      SwizzleOrMaskInfo swizzle;
      IRInst* vector = isOne || isKnown ? nullptr : FindVector(values, &swizzle);
      for (int c = first; vector && c < 4; ++c)
        if (mask[c] == kWritten) forms[c].in[i].place = {vector, swizzle[c], 0};
    }
  }

  bool FindForm(IRInst* inst, int channel, Form* form) const {
    const Value value = numbering_.ValueOf(inst, channel);
    Place place;
    if (FindPlace(value, &place)) {
      form->expression = {IrMovFloat, 1, 0, false, 0, 0, false, {{value, false, false}, {}, {}}};
      form->in[0] = {place, false, false};
      return true;
    }
    // No holder means that nothing on this path has the value yet. Its leader may sit in a block
    // that doesn't dominate this one; then the value is computed here again.
    const Expression* definition = numbering_.DefinitionOf(value);
    if (!definition) return false;
    uint32_t truth;
    if (facts_.Decide(*definition, &truth)) {
      form->expression = {IrMovFloat, 1, 0, false, 0, 0, false, {Term::OfBits(truth), {}, {}}};
      form->in[0] = {{nullptr, 0, truth}, false, false};
      return true;
    }
    form->expression = *definition;
    for (int i = 0; i < form->expression.count; ++i) {
      const Term& term = form->expression.in[i];
      if (!FindPlace(term.value, &place)) return false;
      form->in[i] = {place, term.negate, term.absolute};
    }
    return true;
  }

  // Whether one instruction can write both. One in the scalar slot has a single result.
  bool AreAlike(const Form& a, const Form& b) const {
    // Other channels or constants don't part two forms: x = a.y + 1.0 and y = a.w + 2.0 fit one
    // add that reads a.yw and the constants 1.0 and 2.0. For a scalar operation these must match
    // as well.
    const Expression &x = a.expression, &y = b.expression;
    const bool isScalar = cfg_->ops().IsScalarOp(x.op);
    if (x.op != y.op || x.shift != y.shift || x.clamp != y.clamp || x.rounding != y.rounding ||
        x.denormals != y.denormals || x.precise != y.precise)
      return false;
    for (int i = 0; i < x.count; ++i) {
      const Source &p = a.in[i], &q = b.in[i];
      if (p.place.inst != q.place.inst || p.negate != q.negate || p.absolute != q.absolute) return false;
      if (isScalar && (p.place.channel != q.place.channel || p.place.bits != q.place.bits)) return false;
    }
    return true;
  }

  void WriteGroup(IRInst* inst, SwizzleOrMaskInfo group, const Form (&forms)[4]) {
    // The group is alike, so its first channel gives the operation, the modifiers and the source
    // instructions for all. Only the source channel or the bits are taken from each channel's own
    // form.
    const int first = FindFirstWrittenChannel(group);
    const Form& form = forms[first];
    const Expression& e = form.expression;
    if (inst->op() != e.op) inst->SetOpCode(e.op);
    inst->mask = group;
    inst->shift = e.shift;
    inst->clamp = e.clamp;
    inst->rounding = e.rounding;
    inst->denormals = e.denormals;
    inst->precise = e.precise;
    const bool isScalar = cfg_->ops().IsScalarOp(e.op);
    for (int i = 1; i <= e.count; ++i) {
      const Source& source = form.in[i - 1];
      Operand& input = inst->In(i);
      input.negate = source.negate;
      input.absolute = source.absolute;
      input.swizzle = kAnySwizzle;
      Konst bits[4];
      for (int c = 0; c < 4; ++c) {
        if (!isScalar && group[c] != kWritten) continue;
        const Place& place = forms[isScalar ? first : c].in[i - 1].place;
        input.swizzle[c] = place.channel;
        bits[c] = {Konst::Integer, place.bits};
      }
      source.place.inst ? inst->SetParm(i, source.place.inst) : SetConstArg(inst, i, bits);
    }
  }

  CFG* const cfg_;
  const Numbering& numbering_;
  sc::Vector<Place> holders_;  // by the slot of a value
  sc::Vector<uint32_t> undo_;
  sc::Vector<uint32_t> newest_;  // by the slot of a value: the last vector that has it, counted from 1
  sc::Vector<Vector> vectors_;
  Facts facts_;
};

}  // namespace

// The numbering is complete before the first change and is only read afterwards. It stays valid
// because an instruction written anew keeps the values its channels had.
void NumberValues(CFG* cfg) {
  Numbering numbering(cfg);
  numbering.Run();
  ValueWriter(cfg, numbering).Run();
}

}  // namespace ilc
