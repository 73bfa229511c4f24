// Compares instructions with those of patterns.
#include "sc/ir/inst_classes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// Compares fields of an instruction and a pattern, save for those whose flag says that they may differ.
class FieldMatch {
 public:
  // Holds the flags by reference, so they have to outlive the object; FieldsMatch uses it only as
  // a temporary.
  explicit FieldMatch(const MatchFlags& flags) : flags_(flags) {}

  // The outcome gathers in matches_, which a later equal field can't set back to true. That is
  // what lets calls be chained, and lets an earlier call's result be dropped.
  template <class T>
  FieldMatch& Same(uint32_t flag, const T& a, const T& b) {
    if (!(flags_.ignore & flag)) matches_ &= a == b;
    return *this;
  }
  template <class T>
  FieldMatch& Same(const T& a, const T& b) {
    // Flag 0 shares no bit with any ignore mask, so fields compared this way must agree whatever
    // the caller allows.
    return Same(0, a, b);
  }
  operator bool() const { return matches_; }

  // Overloads are chosen by the static type: a class without its own takes that of its nearest
  // base, and this one when nothing nearer fits. Then class and the tests in SCInst::Match decide
  // alone.
  bool Fields(const SCInst&, const SCInst&) { return true; }
  // An operand table never matches, not even another table.
  bool Fields(const SCInstOperandTable&, const SCInstOperandTable&) { return false; }
  bool Fields(const SCInstVectorAlu& a, const SCInstVectorAlu& b);
  bool Fields(const SCInstMemBuf& a, const SCInstMemBuf& b);
  bool Fields(const SCInstDataShare& a, const SCInstDataShare& b);
  bool Fields(const SCInstImage& a, const SCInstImage& b);
  bool Fields(const SCInstExport& a, const SCInstExport& b) {
    // The xor leaves the channels in which the two differ. With 1111 against 0111 that is 1000,
    // which passes only if ignoreChannels has bit 3.
    return ((a.channels ^ b.channels) & ~flags_.ignoreChannels) == 0;
  }
  bool Fields(const SCInstInternalOp0& a, const SCInstInternalOp0& b) {
    return Same(SCMATCH_INPUT_KIND, a.inputKind, b.inputKind)
        .Same(SCMATCH_INPUT_VALUE, a.inputValue, b.inputValue);
  }
  bool Fields(const SCInstInternalMisc& a, const SCInstInternalMisc& b) {
    return Same(SCMATCH_BARRIER, a.syncBarrier, b.syncBarrier);
  }
  bool Fields(const SCInstScalarOppMisc& a, const SCInstScalarOppMisc& b) {
    return Same(SCMATCH_MESSAGE, a.message, b.message).Same(SCMATCH_MESSAGE_OP, a.messageOp, b.messageOp);
  }

 private:
  bool Denormals(const SCInstVectorAlu& a, const SCInstVectorAlu& b) const;

  const MatchFlags& flags_;
  bool matches_ = true;
};

// One opcode that supports a denormal mode never fits one that doesn't. If neither does, the modes
// are left out of it. If both do, replaceability is asked with the pattern's mode first, so
// swapping a and b asks a different question.
bool FieldMatch::Denormals(const SCInstVectorAlu& a, const SCInstVectorAlu& b) const {
  if (flags_.ignore & SCMATCH_DENORM_MODE) return true;
  const TargetInfo& target = *a.arena()->owner()->target;
  const bool matters = target.IsDenormModeSupported(a.Opcode());
  if (matters != target.IsDenormModeSupported(b.Opcode())) return false;
  return !matters || DenormModifierTraits::replaceability[b.denormMode][a.denormMode];
}

bool FieldMatch::Fields(const SCInstVectorAlu& a, const SCInstVectorAlu& b) {
  // The fields without a flag, from interpMode on, have to be equal in every match.
  return Denormals(a, b) && Same(SCMATCH_OUTPUT_MODIFIER, a.outputModifier, b.outputModifier)
                                .Same(SCMATCH_ROUND_MODE, a.roundMode, b.roundMode)
                                .Same(SCMATCH_CLAMP, a.clamp, b.clamp)
                                .Same(SCMATCH_RECEIVE_MODE, a.receiveMode, b.receiveMode)
                                .Same(a.interpMode, b.interpMode)
                                .Same(a.laneControl, b.laneControl)
                                .Same(a.laneDirection, b.laneDirection)
                                .Same(a.boundControl, b.boundControl);
}

bool FieldMatch::Fields(const SCInstMemBuf& a, const SCInstMemBuf& b) {
  return Same(SCMATCH_BUFFER_OFFSET, a.offset, b.offset)
      .Same(SCMATCH_GLC, a.glc, b.glc)
      .Same(SCMATCH_IDXEN, a.idxen, b.idxen)
      .Same(SCMATCH_OFFEN, a.offen, b.offen)
      .Same(SCMATCH_SLC, a.slc, b.slc)
      .Same(SCMATCH_ADDR64, a.addr64, b.addr64)
      .Same(SCMATCH_TFE, a.tfe, b.tfe)
      .Same(SCMATCH_LDS, a.lds, b.lds)
      .Same(SCMATCH_DFMT, a.dfmt, b.dfmt)
      .Same(SCMATCH_NFMT, a.nfmt, b.nfmt);
}

bool FieldMatch::Fields(const SCInstDataShare& a, const SCInstDataShare& b) {
  // The result stays in matches_, so the returns below include it.
  Same(SCMATCH_GDS, a.gds, b.gds).Same(SCMATCH_WAVE_SYNC, a.waveSyncOffset, b.waveSyncOffset);
  // With a single address offset0 goes by SCMATCH_OFFSET, not by SCMATCH_OFFSET0, so a caller has
  // to pick the flag that suits the kind of instruction.
  if (!a.DoubleReference()) return Same(SCMATCH_OFFSET, a.offset0, b.offset0);
  return Same(SCMATCH_OFFSET0, a.offset0, b.offset0).Same(SCMATCH_OFFSET1, a.offset1, b.offset1);
}

bool FieldMatch::Fields(const SCInstImage& a, const SCInstImage& b) {
  return Same(SCMATCH_DIMENSION, a.dimension, b.dimension)
      .Same(SCMATCH_UNORM, a.unorm, b.unorm)
      .Same(SCMATCH_GLC, a.glc, b.glc)
      .Same(SCMATCH_SLC, a.slc, b.slc)
      .Same(SCMATCH_TFE, a.tfe, b.tfe)
      .Same(SCMATCH_LWE, a.lwe, b.lwe)
      .Same(SCMATCH_D16, a.d16, b.d16);
}

template <class T>
bool FieldsMatch(const SCInst& inst, const SCInst& pattern, const MatchFlags& flags) {
  // Null when the pattern belongs to another class, which makes the match fail. The cast of `inst`
  // below needs no such test, because ClassMatches picked T by the instruction's own class.
  const T* other = pattern.As<T>();
  return other && FieldMatch(flags).Fields(static_cast<const T&>(inst), *other);
}

bool ClassMatches(const SCInst& inst, const SCInst& pattern, const MatchFlags& flags) {
  // Each row of inst_classes.def becomes a case, so a new class is covered as soon as it has a row
  // there.
  switch (inst.Class()) {
#define SC_CLASS(name, fields, ...) \
  case SCInstClass::name:           \
    return FieldsMatch<fields>(inst, pattern, flags);
#include "sc/ir/inst_classes.def"
#undef SC_CLASS
  }
  return false;
}

// A pattern of a vector operation fits its scalar twin, too.
bool OpcodeMatches(const SCInst& inst, const SCInst& pattern) {
  // This works one way only: a scalar pattern doesn't fit the vector instruction.
  return inst.Is(pattern.Opcode()) || inst.Is(pattern.Info().scalarTwin);
}

}  // namespace

// Compares the instructions themselves, not what their sources are; negation, absolute value and
// extension of a source are left to MatchModifiers.
bool SCInst::Match(const SCInst* other, const MatchFlags& flags) const {
  if (!(flags.ignore & SCMATCH_OPCODE) && !OpcodeMatches(*this, *other)) return false;
  uint32_t compared = SCINST_MAIN_END | SCINST_ALLOC_COPY;
  // SCINST_NO_MERGE counts only for operations with a float result; others match even if just one
  // side has it.
  if (Info().outputType == SCTYPE_FLOAT) compared |= SCINST_NO_MERGE;
  // The xor keeps the flags that differ, the mask those that matter here.
  if ((this->flags ^ other->flags) & compared) return false;
  // The pattern may have more operands than the instruction, but not fewer.
  if (other->NumSrcs() < NumSrcs() || other->NumDsts() < NumDsts()) return false;
  if (!(flags.ignore & SCMATCH_CONDITION) && cond != other->cond) return false;
  return ClassMatches(*this, *other, flags);
}

// `i` counts this instruction's sources and `j` the pattern's; they may differ, as when sources
// have changed places. The masks in `flags` go by the pattern's index.
bool SCInst::MatchModifiers(uint32_t i, const SCInst* other, uint32_t j, const MatchFlags& flags) const {
  struct Modifiers {
    bool negate = false;
    bool absolute = false;
    SCExtendType extend = SCEXTEND_NONE;

    Modifiers(const SCInst* inst, uint32_t source) {
      const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
      // Other classes keep the defaults, so their sources fit a pattern's source that has no
      // modifiers either.
      if (!alu) return;
      negate = alu->GetSrcNegate(source);
      absolute = alu->GetSrcAbsVal(source);
      extend = alu->GetSrcExtend(source);
    }
  };
  // A mask of 10 in binary lets source 1 differ and no other. Shifting by 32 or more would be
  // undefined, so sources from 32 on must always agree.
  const auto mayDiffer = [j](uint32_t mask) { return j < 32 && (mask >> j & 1); };
  const Modifiers a(this, i);
  const Modifiers b(other, j);
  return (a.negate == b.negate || mayDiffer(flags.negate)) &&
         (a.absolute == b.absolute || mayDiffer(flags.absolute)) &&
         (a.extend == b.extend || mayDiffer(flags.extend));
}

}  // namespace sc
