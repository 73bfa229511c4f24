// Where variables lie, and the conversions between their addresses and flat ones.
#include <algorithm>
#include <utility>

#include "sc/brig/handlers.h"
#include "sc/target/target_info.h"
#include "support/bytes.h"

namespace sc {

using namespace HSAIL_ASM;

// ---- declarations ----

constexpr uint64_t kLargestArgument = UINT16_MAX / 4 * 4;  // stands for all larger ones, too

uint16_t BrigTranslator::BrigToIsaMemory(uint32_t segment) const {
  switch (segment) {
    case BRIG_SEGMENT_KERNARG:
      return 4;
    case BRIG_SEGMENT_GROUP:
      return 2;
    case BRIG_SEGMENT_PRIVATE:
    case BRIG_SEGMENT_SPILL:
      return 1;
    case BRIG_SEGMENT_ARG:
      return 5;
    default:
      // Global and readonly variables come here, too. Whether they are reached by flat
      // instructions decides between the two numbers.
      return flatForGlobal ? 6 : 0;
  }
}

uint16_t BrigTranslator::GetArgumentSize(DirectiveVariable argument) {
  // A dimension of 0 still counts as one element. The upper bound keeps the product below from
  // overflowing.
  const uint64_t elements = std::clamp<uint64_t>(argument.dim(), 1, kLargestArgument);
  // Bits become bytes, rounded up to whole dwords: 3 elements of 8 bits take 3 bytes and get 4.
  const uint64_t size = kcl::alignUp(elements * getBitSize(argument.type()) / 8, 4);
  // The cap of 65532 is a multiple of 4 that fits into 16 bits. A result equal to it means this
  // size or more.
  return static_cast<uint16_t>(std::min(size, kLargestArgument));
}

// Each argument is aligned to its size, which leaves gaps, and caller and callee have values of their own.
uint32_t BrigTranslator::GetArgumentRoom() const {
  const auto registers = static_cast<uint32_t>(compiler->target->GetVectorRegisterLimit());
  // A quarter of the registers at 4 bytes each: a limit of 256 leaves 64 registers, which is 256
  // bytes. DeclareVariable puts larger arguments of calls into memory.
  return 4 * (registers / 4);
}

namespace {

uint64_t SizeOf(const DirectiveVariable& directive) {
  const uint64_t elements = std::max<uint64_t>(directive.dim(), 1);
  // Too many elements give the largest number instead of a product that might wrap around.
  // MayLieInRegisters turns that size down.
  return elements <= UINT32_MAX ? elements * BrigTranslator::GetTypeSize(directive.type()) : UINT64_MAX;
}

// Where the client placed a variable.
uint64_t GetGlobalOffset(BrigTranslator& t, const DirectiveVariable& directive, uint64_t size) {
  const _SC_SC2CLIENT_INTERFACE& client = t.compiler->client;
  uint64_t offset = 0;
  if (client.brigDirectiveAllocOffset(client.client, directive.brigOffset(), &offset) != 0)
    t.Fail(SCERR_NO_SUCH_DIRECTIVE, "brig_directive_alloc_offset failed in GetGlobalOffset");
  // The two bounds grow to enclose each variable placed here, from the lowest offset to the end of
  // the one that reaches furthest.
  t.compiler->firstVariable = std::min(t.compiler->firstVariable, offset);
  t.compiler->endOfVariables = std::max(t.compiler->endOfVariables, offset + size);
  return offset;
}

uint64_t Allocate(BrigTranslator& t, const DirectiveVariable& directive, uint64_t size) {
  const uint32_t align = std::max<uint32_t>(t.GetTypeNaturalAlignment(directive.type()), directive.align());
  switch (directive.segment()) {
    case BRIG_SEGMENT_GLOBAL:
    case BRIG_SEGMENT_READONLY:
      return GetGlobalOffset(t, directive, size);
    case BRIG_SEGMENT_KERNARG:
      return t.kernargAllocator.AllocateSegmentVariable(size, align);
    case BRIG_SEGMENT_GROUP:
      return t.groupAllocator.AllocateSegmentVariable(size, align);
    case BRIG_SEGMENT_PRIVATE:
    // Private and spill variables, and arguments that AllocateArgumentInMemory places, share one
    // allocator, so their offsets don't collide.
    case BRIG_SEGMENT_SPILL:
      return t.privateAllocator.AllocateSegmentVariable(size, align);
    case BRIG_SEGMENT_ARG:
      return t.argAllocator.AllocateSegmentVariable(size, align);
    default:
      return 0;
  }
}

// What debuggers are told about variables of a segment. Without a name they aren't told.
struct DebugFacts {
  const char* typeName = nullptr;
  KernelSymbol::Kind kind = KernelSymbol::Variable;
};
// An argument is a formal one in the function's scope and an actual one in a call's block. In
// other scopes it gets no name, so DeclareVariable adds no symbol.
DebugFacts DebugFactsOf(uint32_t segment, HSAScope::ScopeKind scope) {
  switch (segment) {
    case BRIG_SEGMENT_GLOBAL:
    case BRIG_SEGMENT_READONLY:
      return {"global/read_only", KernelSymbol::GlobalVariable};
    case BRIG_SEGMENT_KERNARG:
      return {"kernel_arg", KernelSymbol::FormalParameter};
    case BRIG_SEGMENT_GROUP:
      return {"group", KernelSymbol::Variable};
    case BRIG_SEGMENT_PRIVATE:
    case BRIG_SEGMENT_SPILL:
      return {"scratch", KernelSymbol::Variable};
    case BRIG_SEGMENT_ARG:
      if (scope == HSAScope::FunctionScope) return {"formal_arg", KernelSymbol::FormalParameter};
      if (scope == HSAScope::ArgumentScope) return {"actual_arg", KernelSymbol::Variable};
      return {};
    default:
      return {};
  }
}

}  // namespace

// Calls copy whole dwords.
void BrigTranslator::AllocateArgumentInMemory(DirectiveVariable directive, HSAVariable* argument) {
  constexpr uint32_t kAlignment = 16;
  const uint16_t size = GetArgumentSize(directive);
  // GetArgumentSize returns this value for larger arguments, too, so the true size is unknown and
  // even an exact fit is refused.
  if (size == kLargestArgument) Fail(SCERR_SCRATCH_LIMIT, "An argument of a call is too large");
  argument->Allocate(privateAllocator.AllocateSegmentVariable(size, kAlignment), size);
}

// A debugger looks for all variables in memory.
bool BrigTranslator::MayLieInRegisters(const HSAVariable& spilled, uint64_t size) const {
  // The limit of 1 MiB also bounds the array of operands that DeclareVariable makes, one entry for
  // 4 bytes.
  constexpr uint64_t kLargest = 1 << 20;
  return !spilled.needsMemory && size <= kLargest && !compiler->EnableDebugSupport();
}

// What a call's block declares besides arguments belongs to the function, as its name does.
HSAVariable* BrigTranslator::DeclareVariable(DirectiveVariable directive) {
  const uint32_t segment = directive.segment();
  const HSAScope::ScopeKind scope = symbols.scope()->kind;
  const bool isArgument = segment == BRIG_SEGMENT_ARG;
  HSAScope* owner =
      scope == HSAScope::ArgumentScope && !isArgument ? &symbols.function()->scope : symbols.scope();
  HSAVariable* variable = owner->Variable(directive);
  // A repeated declaration stops here, so storage is assigned and the debug symbol added only
  // once.
  if (std::exchange(variable->declared, true)) return variable;
  // This has to come before the choice of memory below: an argument that is already allocated is
  // described as private and gets neither another place nor registers.
  if (isArgument && scope == HSAScope::ArgumentScope && GetArgumentSize(directive) > GetArgumentRoom())
    AllocateArgumentInMemory(directive, variable);

  // Such a variable takes no private memory. Its offset is 0 and its contents are tracked by
  // dword, so 16 bytes have 4 entries.
  if (segment == BRIG_SEGMENT_SPILL && MayLieInRegisters(*variable, SizeOf(directive))) {
    variable->Allocate(0, SizeOf(directive));
    variable->dwords = compiler->passArena.NewArray<SCOperand*>(static_cast<uint32_t>(variable->size / 4));
    return variable;
  }
  // An argument moved to memory keeps its segment in the program, but its address is a private
  // one.
  const uint16_t memory = BrigToIsaMemory(variable->allocated ? uint32_t{BRIG_SEGMENT_PRIVATE} : segment);
  if (!variable->allocated) {
    variable->Allocate(Allocate(*this, directive, SizeOf(directive)), SizeOf(directive));
    // Only arguments without a place in private memory get registers. ForgetArgument tells the two
    // cases apart by them.
    if (isArgument) variable->CreateSc(&symbols, SCREG_VTEMP, GetArgumentSize(directive));
  }
  if (scope == HSAScope::ArgumentScope) ForgetArgument(directive, *variable);

  const DebugFacts debug = DebugFactsOf(segment, scope);
  if (compiler->GenerateDebugInfo() && debug.typeName)
    info->symbols.push_back({debug.kind, directive.name(), directive.brigOffset(), variable->size,
                             variable->offset, memory, debug.typeName, GetTypeBits(directive.type())});
  return variable;
}

// Looks from the current scope first. A module's variable, whose name starts with &, may be
// declared by its first use; another one has to be declared before.
const HSAVariable* BrigTranslator::UseVariable(DirectiveVariable directive) {
  HSAScope* scope = symbols.scope();
  if (const HSAVariable* variable = scope->LookupVariable(directive)) return variable;
  // Uses of a declaration name the definition, which may still be to come.
  if (directive.name().substr(0, 1) != "&")
    Fail(SCERR_BAD_PROGRAM, "A variable is used outside of its scope");
  // DeclareVariable takes owner and kind from the current scope, so the global one has to be
  // current meanwhile. Otherwise the variable would belong to the function or block that happens
  // to use it first.
  symbols.EnterScope(symbols.globalScope());
  const HSAVariable* variable = DeclareVariable(directive);
  symbols.EnterScope(scope);
  return variable;
}

// Otherwise the first write would seem to keep what the register held before, all the way from the start.
void BrigTranslator::ForgetArgument(DirectiveVariable directive, const HSAVariable& argument) {
  // Arguments in memory have no registers to forget.
  if (!argument.sc) return;
  // Arrays and packed values can be written in parts, and such a write keeps the rest. The
  // undefined value gives it something to keep that was made here.
  if (directive.modifier().isArray() || isPackedType(directive.type())) GenOp(argument.sc, op::undefined);
}

// ---- flat addresses ----

// Group and private memory appear in the flat address space at places that the queue's record names. A 64-bit
// address has the place in its high half. A 32-bit one counts from the place on; the size of the segment
// stands in the dispatch packet.

namespace {

enum class SegmentKind { None, Global, Kernarg, Group, Private };

// Spill and arg variables count as private memory. Segments without a case give None, which the
// handlers below refuse.
SegmentKind KindOf(InstSeg inst) {
  switch (inst.segment()) {
    case BRIG_SEGMENT_GLOBAL:
    case BRIG_SEGMENT_READONLY:
      return SegmentKind::Global;
    case BRIG_SEGMENT_KERNARG:
      return SegmentKind::Kernarg;
    case BRIG_SEGMENT_GROUP:
      return SegmentKind::Group;
    case BRIG_SEGMENT_PRIVATE:
    case BRIG_SEGMENT_SPILL:
    case BRIG_SEGMENT_ARG:
      return SegmentKind::Private;
    default:
      return SegmentKind::None;
  }
}

// Only for group and private. The dword loaded is the high half of a 64-bit flat address, or the
// start of the range for a 32-bit one.
AnyOperand GenApertureBase(BrigTranslator& t, SegmentKind segment) {
  const uint64_t offset = segment == SegmentKind::Group ? 104 : 108;
  return t.GenLoad(STemp(4), BRIG_TYPE_B32, t.AqlDataAddr(t.Value(HSAValue::QueuePtr), offset));
}

// Asking for the private size also turns off two optimizations for the whole compilation.
AnyOperand GenApertureSize(BrigTranslator& t, SegmentKind segment) {
  // Variables that have moved into registers would lie outside of it.
  if (segment == SegmentKind::Private)
    for (OptFlag flag : {SCFLAG_REFINE_MEMORY, SCFLAG_TRANSFORM_SCRATCH}) t.compiler->ResetOptFlag(flag);
  // The private size comes first in the packet, whereas in the queue's record the group's place
  // comes first.
  const uint64_t offset = segment == SegmentKind::Group ? 28 : 24;
  return t.GenLoad(STemp(4), BRIG_TYPE_B32, t.AqlDataAddr(t.Value(HSAValue::DispatchPtr), offset));
}

// Tests base <= address < base + size, unsigned. With base 0x10000 and size 0x100, 0x100ff is
// inside and 0x10100 is not. Only 32-bit addresses are tested this way.
SCInst* GenAddrIsInAperture(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& address,
                            SegmentKind segment) {
  const AnyOperand base = GenApertureBase(t, segment);
  const AnyOperand size = GenApertureSize(t, segment);
  SCInst* end = t.GenOp(VTemp(4), op::v_add_i32, base, size);
  SCInst* below = t.GenOp(op::v_cmp_u32, address, end, SCCMP_LT);
  SCInst* above = t.GenOp(op::v_cmp_u32, address, base, SCCMP_GE);
  return t.GenOp(dst, op::s_and_b64, above, below);
}

AnyOperand KernargAddress(BrigTranslator& t) {
  // The pointer is cut to the width of a flat address, so sums and differences with it have
  // matching operands.
  return t.Value(HSAValue::KernargAddress).Piece(0, t.largeModel ? 8 : 4);
}

void LoadAddress(BrigTranslator& t, InstAddr inst) {
  // Arguments of calls may lie in registers.
  if (inst.segment() == BRIG_SEGMENT_ARG) return t.Unsupported(inst, MissingPart::Address);
  const AnyOperand address = t.GenAddrValue(t.DecomposeAddrOperand(inst, 1));
  // The computed address may be wider than the destination, as for segments with 32-bit addresses.
  t.GenMovTruncate(t.GenBrigOperand(inst, 0), address);
}

void SegmentToFlat(BrigTranslator& t, InstSeg inst) {
  const SegmentKind segment = KindOf(inst);
  const AnyOperand dst = t.GenBrigOperand(inst, 0);
  const AnyOperand src = t.GenBrigOperand(inst, 1);
  switch (segment) {
    case SegmentKind::None:
      return t.Unsupported(inst, MissingPart::Address);
    case SegmentKind::Global:
      t.GenMov(dst, src);
      return;
    case SegmentKind::Kernarg:
      // Offset 0 is the start of the arguments itself, so the addition can be left out.
      if (src.IsImmed(0))
        t.GenMov(dst, KernargAddress(t));
      else
        t.GenOpWithCarry(dst, op::v_add_i32, op::v_addc_u32, src, KernargAddress(t));
      return;
    case SegmentKind::Group:
    case SegmentKind::Private:
      // For offset 0x40 and a loaded base of 0x20000000, the large model joins them to
      // 0x2000000000000040, and the small one adds them to 0x20000040.
      t.GenOp(dst, t.largeModel ? op::merge : op::v_add_i32, src.lo32(), GenApertureBase(t, segment));
      return;
  }
}

// Undoes SegmentToFlat case by case. It doesn't test whether the address lies in the segment; that
// is what IsInSegment answers.
void FlatToSegment(BrigTranslator& t, InstSeg inst) {
  const SegmentKind segment = KindOf(inst);
  const AnyOperand dst = t.GenBrigOperand(inst, 0);
  const AnyOperand src = t.GenBrigOperand(inst, 1);
  switch (segment) {
    case SegmentKind::None:
      return t.Unsupported(inst, MissingPart::Address);
    case SegmentKind::Global:
      t.GenMov(dst, src);
      return;
    case SegmentKind::Kernarg:
      // The difference needs the borrow, as the kernarg address can have 64 bits.
      t.GenOpWithCarry(dst, op::v_sub_i32, op::v_subb_u32, src, KernargAddress(t));
      return;
    case SegmentKind::Group:
    case SegmentKind::Private:
      // In the large model the low half already is the offset, so the base needn't be loaded.
      if (t.largeModel)
        t.GenMovTruncate(dst, src.lo32());
      else
        t.GenOp(dst, op::v_sub_i32, src.lo32(), GenApertureBase(t, segment));
      return;
  }
}

// With 64 bits, an address is global when its bits from 47 on are all equal.
void IsGlobal(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& address) {
  if (t.largeModel) {
    // Bits 47 to 63 are bits 15 to 31 of the high half. All ones means at least 0xffff8000, and
    // all zeros at most 0x7fff. So 0x00007fffffffffff is global and 0x0000800000000000 isn't.
    SCInst* high = t.GenOp(op::v_cmp_u32, address.hi32(), 0xffff8000u, SCCMP_GE);
    SCInst* low = t.GenOp(op::v_cmp_u32, address.hi32(), 0x7fffu, SCCMP_LE);
    t.GenOp(dst, op::s_or_b64, low, high);
  } else {
    // A 32-bit address shows no segment by its bits, so global is whatever lies in neither of the
    // two ranges.
    SCInst* group = GenAddrIsInAperture(t, BTemp(), address, SegmentKind::Group);
    SCInst* inPrivate = GenAddrIsInAperture(t, BTemp(), address, SegmentKind::Private);
    t.GenOp(dst, op::s_nor_b64, inPrivate, group);
  }
}

void IsInSegment(BrigTranslator& t, InstSeg inst) {
  const SegmentKind segment = KindOf(inst);
  const AnyOperand dst = t.GenBrigOperand(inst, 0);
  const AnyOperand src = t.GenBrigOperand(inst, 1);
  switch (segment) {
    case SegmentKind::None:
      return t.Unsupported(inst, MissingPart::Address);
    case SegmentKind::Global:
    // Kernarg memory has no range of its own here, so the answer for it is the same as for global
    // memory.
    case SegmentKind::Kernarg:
      return IsGlobal(t, dst, src);
    case SegmentKind::Group:
    case SegmentKind::Private:
      // With 64 bits the high half alone decides. The size isn't loaded, so the optimizations that
      // GenApertureSize turns off stay on.
      if (t.largeModel)
        t.GenOp(dst, op::v_cmp_u32, src.hi32(), GenApertureBase(t, segment), SCCMP_EQ);
      else
        GenAddrIsInAperture(t, dst, src, segment);
      return;
  }
}

// Ties each opcode to its handler. LoadAddress takes an InstAddr and the others an InstSeg, so a
// new row needs a handler for its opcode's format.
constexpr BrigHandler kRows[] = {
    BrigHandler::Of<LoadAddress>(BRIG_OPCODE_LDA),
    BrigHandler::Of<IsInSegment>(BRIG_OPCODE_SEGMENTP),
    BrigHandler::Of<FlatToSegment>(BRIG_OPCODE_FTOS),
    BrigHandler::Of<SegmentToFlat>(BRIG_OPCODE_STOF),
};

}  // namespace

const BrigHandlers kVariableHandlers = kRows;

}  // namespace sc
