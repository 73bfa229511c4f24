// What the hardware hands a kernel, and the values that are computed from that at its start.
#include <algorithm>

#include "sc/brig/translator.h"
#include "sc/target/target_info.h"
#include "support/bytes.h"

namespace sc {

using namespace HSAIL_ASM;

// ---- the debugger's view ----

void BrigTranslator::InjectKernelDebugPrologue() {
  // Dimension y of the work-item's id, for example, goes to byte 16 + 4 * 1 = 20. The work-group's
  // ids take bytes 0 to 11, and the dword at 12 stays unwritten.
  constexpr uint32_t kWorkgroupIds = 0;  // in the debug area
  constexpr uint32_t kWorkitemIds = 16;
  Addr place;
  place.memKind = ADDR_SCRATCH;
  place.spaces = SPACE_PRIVATE;
  const auto store = [&](HSAValue id, uint32_t dim, uint32_t offset) {
    SCInst* value = GenOp(VTemp(4), op::v_mov_b32, Value(id, dim));
    cfg->AddToRootSet(value);
    place.offset = offset + 4 * dim;
    GenMemoryOp(op::buffer_store_dword, {}, place, value);
  };
  for (uint32_t dim = 0; dim < 3; ++dim) {
    store(HSAValue::WorkgroupId, dim, kWorkgroupIds);
    store(HSAValue::WorkitemId, dim, kWorkitemIds);
  }
  SCInst* fence = MakeInst(op::fence);
  AddMemoryTokens(fence, SPACE_GLOBAL | SPACE_PRIVATE, SPACE_GLOBAL | SPACE_PRIVATE);
  AppendToIRList(fence);
}

// ---- a kernel's inputs and what follows from them ----

namespace {

// The dispatch packet.
constexpr uint64_t kPacketHeader = 0;
constexpr uint32_t kDimField = 15 | 2 << 16;  // of the first dword: from bit 15 on, 2 bits
constexpr uint64_t kPacketWorkgroupSizes = 4;
constexpr uint64_t kPacketGridSizes = 12;

// Works by demand. The translated body has asked for some values; Decide adds those that they are
// computed from, then the inputs get registers, and then code for the derived values is appended
// in the order of their dependencies. A value that nobody asked for gets neither, except for
// work-item ids that the hardware delivers anyway.
class KernelSetup {
 public:
  explicit KernelSetup(BrigTranslator& t)
      : t(t), kernel(*t.kernel), controls(kernel.controls), info(*t.info) {
    uint32_t dim;
    // A kernel that is promised to run with 2 dimensions gets maxDim 1. The clamp keeps a 0 from
    // wrapping round and a number above 3 from running past the arrays.
    if (controls.IsRequiredDim(&dim)) maxDim = std::clamp(dim, 1u, 3u) - 1;
    for (LazyOperand& value : fullCount) value = LazyOperand(&t.symbols, SCREG_STEMP, 4);
    for (LazyOperand& value : partialSize) value = LazyOperand(&t.symbols, SCREG_STEMP, 4);
  }

  void Run() {
    // Has to be first: registers are handed out by what is in use at that moment, and an input
    // asked for later would have none.
    Decide();
    DefineTokens();
    DefineScalarInputs();
    DefineWorkitemIds();
    ComputeDescriptors();
    ComputeSizes();
    ComputeCounts();
    Record();
  }

 private:
  LazyOperand& Value(HSAValue value, uint32_t dim = 0) { return kernel.Value(value, dim); }
  bool Uses(HSAValue value, uint32_t dim = 0) { return kernel.Uses(value, dim); }
  // The result of Sc() isn't needed; the call makes the operand exist, and from then on Uses() is
  // true for it.
  void Need(HSAValue value, uint32_t dim = 0) { Value(value, dim).Sc(); }
  bool HasPartialWorkgroups() const { return !controls.IsRequiredNoPartialWorkgroups(); }

  void Decide();
  void DecideSizes(uint32_t dim);

  SCInst* SetKernelInput(SCOperand* operand, SCOpcode opcode, int32_t firstRegister = -1);
  void SetKernelOutput(SCOperand* operand);
  void Assign(KernelInput input, int32_t firstRegister);
  void DefineTokens();
  void DefineScalarInputs();
  void DefineWorkitemIds();

  void ComputeDescriptors();
  void ComputeFlatScratch();
  void ComputeSizes();
  void ComputeDim();
  void ComputeFlatId();
  void LoadSizes(HSAValue size, uint64_t offset, uint32_t type);
  void ComputeCounts();
  void ComputeGridGroups(uint32_t dim);
  void ComputeCurrentWorkgroupSize(uint32_t dim);
  void Record();

  BrigTranslator& t;
  HSAFunction& kernel;
  const ControlDirectivesManager& controls;
  KernelInfo& info;
  uint32_t maxDim = 2;         // the last dimension that a grid may have
  LazyOperand fullCount[3];    // work-groups that have their full size
  LazyOperand partialSize[3];  // work-items of the last one, when it has fewer; else 0
  SCOperand* flatScratchInit = nullptr;
};

// ---- what has to come from outside ----

void KernelSetup::Decide() {
  uint32_t known;
  if (Uses(HSAValue::Dim) && !controls.IsRequiredDim(&known)) Need(HSAValue::DispatchPtr);
  if (Uses(HSAValue::WorkitemFlatId)) {
    for (uint32_t dim = 0; dim <= maxDim; ++dim) Need(HSAValue::WorkitemId, dim);
    // The highest dimension's size doesn't enter the formula in ComputeFlatId: with three
    // dimensions, the sizes of x and y suffice.
    for (uint32_t dim = 0; dim < maxDim; ++dim) Need(HSAValue::WorkgroupSize, dim);
  }
  // Comes before the check for the packet below, since it may ask for the very sizes that have to
  // be read there.
  for (uint32_t dim = 0; dim <= maxDim; ++dim) DecideSizes(dim);
  for (uint32_t dim = 0; dim < 3; ++dim) {
    if ((Uses(HSAValue::WorkgroupSize, dim) && !controls.IsRequiredWorkgroupSize(dim, &known)) ||
        (Uses(HSAValue::GridSize, dim) && !controls.IsRequiredGridSize(dim, &known)))
      Need(HSAValue::DispatchPtr);
  }
  // Spill code is made after this, when no input can be added any more. So private memory is
  // claimed ahead, even for a kernel that has no private variables.
  if (t.compiler->OptFlagIsOn(SCFLAG_SPILL)) {
    Need(HSAValue::PrivateToken);
    Need(HSAValue::PrivateBuffer);
    Need(HSAValue::PrivateWaveOffset);
  }
  if (Uses(HSAValue::FlatScratch)) Need(HSAValue::PrivateWaveOffset);
}

void KernelSetup::DecideSizes(uint32_t dim) {
  uint32_t known;
  if (Uses(HSAValue::GridGroups, dim) && !controls.IsRequiredGridGroups(dim, &known)) {
    fullCount[dim].Sc();
    if (HasPartialWorkgroups()) partialSize[dim].Sc();
  }
  if (Uses(HSAValue::CurrentWorkgroupSize, dim) && !controls.IsRequiredCurrentWorkgroupSize(dim, &known)) {
    Need(HSAValue::WorkgroupSize, dim);
    if (HasPartialWorkgroups()) {
      // The last group is smaller when the grid isn't a multiple of the group's size. It takes the
      // grid's size and the group's id to tell.
      Need(HSAValue::GridSize, dim);
      Need(HSAValue::WorkgroupId, dim);
    }
  }
  if (fullCount[dim].Exists()) {
    Need(HSAValue::GridSize, dim);
    Need(HSAValue::WorkgroupSize, dim);
  }
}

// ---- inputs ----

bool OutlivesPasses(const SCOperand& operand) {
  // A range check on the enumeration: a kind that is inserted between SCREG_V_FIX and
  // SCREG_FLAT_SCRATCH counts as well. SetKernelInput puts the definitions of such operands into
  // the root set.
  return (operand.kind >= SCREG_V_FIX && operand.kind <= SCREG_FLAT_SCRATCH) ||
         operand.kind == SCMEM_VALIDMASK;
}

// Defines an operand at the kernel's start: as what lies in a register then, or as a state of memory.
SCInst* KernelSetup::SetKernelInput(SCOperand* operand, SCOpcode opcode, int32_t firstRegister) {
  // With a register, say s6 for a work-group id, two instructions come about: the opcode defines
  // the fixed register s6, and a merge copies it to the operand that the body uses. Without one,
  // the operand itself is defined.
  SCOperand* defined = operand;
  if (firstRegister >= 0) {
    const SCRegType kind = operand->IsVector() ? SCREG_V_FIX : SCREG_S_FIX;
    defined = t.symbols.CreateScPhys(kind, operand->size, firstRegister);
  }
  SCInst* def = t.GenOp(defined, opcode);
  if (OutlivesPasses(*defined)) t.cfg->AddToRootSet(def);
  if (defined != operand) t.GenOp(operand, op::merge, defined);
  return def;
}

// The use in the exit block keeps the last state of a memory, and with it the stores that led
// there, from counting as unread.
void KernelSetup::SetKernelOutput(SCOperand* operand) {
  BrigBlockScope in(t, kernel.region->exit);
  t.cfg->AddToRootSet(t.GenOp(AnyOperand::NullDst(), op::term_opnd, operand));
}

// Whether work-items may wait for what others write to group memory: by an atomic operation, an ordered load
// or a fence that is no barrier. Then they need the last stores, too, which nobody reads in the program's own
// order.
bool MayWaitForGroup(const SCCFG* cfg) {
  const auto isToken = [](const SCOperand* result) { return result && result->kind == SCMEM_LDS; };
  for (const SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts)
      if (!inst->IsStore() && !inst->IsBarrier() &&
          std::any_of(inst->Dsts().begin(), inst->Dsts().end(), isToken))
        return true;
  return false;
}

void KernelSetup::DefineTokens() {
  // Must be asked before the loop below: init_opnd defines the group token, too, and is neither a
  // store nor a barrier, so it would make the answer true for any kernel that uses group memory.
  const bool groupLasts = Uses(HSAValue::GroupToken) && MayWaitForGroup(t.cfg);
  for (HSAValue token : {HSAValue::GlobalToken, HSAValue::GroupToken, HSAValue::PrivateToken})
    if (Uses(token)) SetKernelInput(Value(token).Sc(), op::init_opnd);
  // What lies in global memory can be read after the kernel's end, so its last state is an output.
  // Private memory ends with its work-item and gets none.
  if (Uses(HSAValue::GlobalToken)) SetKernelOutput(Value(HSAValue::GlobalToken).Sc());
  if (groupLasts) SetKernelOutput(Value(HSAValue::GroupToken).Sc());
}

void KernelSetup::Assign(KernelInput input, int32_t firstRegister) {
  const KernelInputFacts& facts = kKernelInputs[static_cast<int>(input)];
  const SCOpcode opcode = facts.source == KernelInputFacts::User ? op::init_opnd : op::sys_input;
  info.firstRegister[static_cast<int>(input)] = static_cast<int8_t>(firstRegister);
  // The table names FlatScratch as the value so that its use is noticed, but the register pair
  // holds just what it is made from. So no copy is made here, and ComputeFlatScratch derives the
  // value later.
  if (input == KernelInput::FlatScratchInit) {
    flatScratchInit = t.symbols.CreateScPhys(SCREG_S_FIX, 8, firstRegister);
    t.cfg->flatScratchInit = SetKernelInput(flatScratchInit, opcode);
    return;
  }
  SCInst* def = SetKernelInput(Value(facts.value, facts.dim).Sc(), opcode, firstRegister);
  if (input == KernelInput::PrivateSegmentBuffer) t.cfg->scratchBase = def;
  if (input == KernelInput::PrivateSegmentWaveOffset) t.cfg->scratchOffset = def;
}

// A kernel that uses the private buffer, the kernarg address and the work-group id of x gets s0 to
// s3, s4 and s5, and s6; userRegisters is then 6. An input that isn't used leaves no gap.
void KernelSetup::DefineScalarInputs() {
  int32_t next = 0;
  for (int i = 0; i < kKernelInputCount; ++i) {
    const KernelInputFacts& facts = kKernelInputs[i];
    if (facts.source == KernelInputFacts::Vector || !Uses(facts.value, facts.dim)) continue;
    // Beyond the grid's dimensions an id can't be other than 0. A constant serves, and no register
    // is used up.
    if (facts.dim > maxDim) {
      t.GenOp(Value(facts.value, facts.dim), op::s_mov_b32, 0);
      continue;
    }
    Assign(static_cast<KernelInput>(i), next);
    next += facts.registers;
    // System inputs follow the user data in the table, so the last value written here is the total
    // of the user registers.
    if (facts.source == KernelInputFacts::User) info.userRegisters = static_cast<uint32_t>(next);
  }
}

// The hardware delivers the ids of the first dimensions up to a highest one, and always that of x.
void KernelSetup::DefineWorkitemIds() {
  for (uint32_t dim = 0; dim <= maxDim; ++dim)
    if (Uses(HSAValue::WorkitemId, dim)) info.workitemIds = dim;
  // A kernel that reads just z gets v0, v1 and v2 defined, because z lies in v2 whether or not the
  // others are read. An id above the delivered ones that is still asked for belongs to a dimension
  // that the grid doesn't have, so it is 0.
  for (uint32_t dim = 0; dim < 3; ++dim) {
    if (dim <= info.workitemIds)
      Assign(static_cast<KernelInput>(static_cast<uint32_t>(KernelInput::WorkitemIdX) + dim),
             static_cast<int32_t>(dim));
    else if (Uses(HSAValue::WorkitemId, dim))
      t.GenOp(Value(HSAValue::WorkitemId, dim), op::v_mov_b32, 0);
  }
}

// ---- derived values ----

void KernelSetup::ComputeDescriptors() {
  const TargetInfo& target = *t.compiler->target;
  if (Uses(HSAValue::GlobalBuffer)) {
    uint32_t words[4];
    target.EncodeImmediateBuffer(words, 0, true, 1);
    t.GenOp(Value(HSAValue::GlobalBuffer), op::merge, words[0], words[1], words[2], words[3]);
  }
  if (Uses(HSAValue::M0)) t.GenOp(Value(HSAValue::M0), op::s_mov_b32, target.GetTotalLdsSize());
  if (Uses(HSAValue::FlatScratch)) ComputeFlatScratch();
}

// The input says where the dispatch's private memory begins, in bytes, and how much a work-item has. A wave's
// share lies behind the beginning. The register holds the size first, and the place in units of 256 bytes.
void KernelSetup::ComputeFlatScratch() {
  // For a beginning of 0x10000 and a wave offset of 0x2000, the place is 0x12000 >> 8 = 0x120.
  const AnyOperand init = flatScratchInit;
  SCInst* begin = t.GenOp(STemp(4), op::s_add_u32, init.lo32(), Value(HSAValue::PrivateWaveOffset));
  SCInst* place = t.GenOp(STemp(4), op::s_lshr_b32, begin, 8);
  SCInst* both = t.GenOp(STemp(8), op::merge, init.hi32(), place);
  t.GenOp(Value(HSAValue::FlatScratch), op::s_mov_b64, both);
}

void KernelSetup::ComputeSizes() {
  if (Uses(HSAValue::Dim)) ComputeDim();
  LoadSizes(HSAValue::WorkgroupSize, kPacketWorkgroupSizes, BRIG_TYPE_B16);
  if (Uses(HSAValue::WorkitemFlatId)) ComputeFlatId();
  LoadSizes(HSAValue::GridSize, kPacketGridSizes, BRIG_TYPE_B32);
}

void KernelSetup::ComputeDim() {
  uint32_t dim;
  if (controls.IsRequiredDim(&dim)) {
    t.GenOp(Value(HSAValue::Dim), op::s_mov_b32, dim);
    return;
  }
  const Addr header = t.AqlDataAddr(Value(HSAValue::DispatchPtr), kPacketHeader);
  t.GenOp(Value(HSAValue::Dim), op::s_bfe_u32, t.GenLoad(STemp(4), BRIG_TYPE_B32, header), kDimField);
}

// Of all dimensions in use. What the kernel leaves open is read from the packet at once.
void KernelSetup::LoadSizes(HSAValue size, uint64_t offset, uint32_t type) {
  // Dimensions that are unused or fixed stay empty here. With x fixed and y and z open, the load
  // begins at y, which for work-group sizes is offset 4 + 2 = 6.
  AnyOperand dsts[3];
  bool isOpen = false;
  for (uint32_t dim = 0; dim < 3; ++dim) {
    uint32_t known;
    if (!Uses(size, dim)) continue;
    if (size == HSAValue::GridSize ? controls.IsRequiredGridSize(dim, &known)
                                   : controls.IsRequiredWorkgroupSize(dim, &known)) {
      t.GenOp(Value(size, dim), op::s_mov_b32, known);
    } else {
      dsts[dim] = Value(size, dim);
      isOpen = true;
    }
  }
  if (isOpen) t.GenMinimalLoad3(dsts, type, t.AqlDataAddr(Value(HSAValue::DispatchPtr), offset));
}

// x + size of x * (y + size of y * z)
void KernelSetup::ComputeFlatId() {
  // From the innermost bracket outwards. With sizes 8 and 4 and the id (3, 2, 1): 1 * 4 + 2 = 6,
  // then 6 * 8 + 3 = 51.
  AnyOperand id = Value(HSAValue::WorkitemId, maxDim);
  if (maxDim == 0) t.GenOp(Value(HSAValue::WorkitemFlatId), op::v_mov_b32, id);
  for (uint32_t dim = maxDim; dim-- > 0;) {
    SCInst* whole = t.GenOp(VTemp(4), op::v_mul_lo_u32, id, Value(HSAValue::WorkgroupSize, dim));
    const AnyOperand sum = dim == 0 ? AnyOperand(Value(HSAValue::WorkitemFlatId)) : VTemp(4);
    id = t.GenOp(sum, op::v_add_i32, whole, Value(HSAValue::WorkitemId, dim));
  }
}

void KernelSetup::ComputeCounts() {
  for (uint32_t dim = 0; dim <= maxDim; ++dim) {
    if (!fullCount[dim].Exists()) continue;
    const AnyOperand gridSize = Value(HSAValue::GridSize, dim);
    const AnyOperand groupSize = Value(HSAValue::WorkgroupSize, dim);
    // By a variable, lanes divide much faster than the scalar unit.
    if (groupSize.kind() == ANYOPND_IMMED32)
      t.GenOp(fullCount[dim], op::s_div_u32, gridSize, groupSize);
    else
      t.GenOp(fullCount[dim], op::v_readfirstlane_b32, t.GenOp(VTemp(4), op::v_div_u32, gridSize, groupSize));
    if (!partialSize[dim].Exists()) continue;
    // A grid of 100 with groups of 32 has 100 / 32 = 3 full ones and 100 - 3 * 32 = 4 work-items
    // left over.
    SCInst* full = t.GenOp(STemp(4), op::s_mul_i32, fullCount[dim], groupSize);
    t.GenOp(partialSize[dim], op::s_sub_i32, gridSize, full);
  }
  for (uint32_t dim = 0; dim < 3; ++dim) {
    if (Uses(HSAValue::GridGroups, dim)) ComputeGridGroups(dim);
    if (Uses(HSAValue::CurrentWorkgroupSize, dim)) ComputeCurrentWorkgroupSize(dim);
  }
}

void KernelSetup::ComputeGridGroups(uint32_t dim) {
  const AnyOperand groups = Value(HSAValue::GridGroups, dim);
  uint32_t known;
  if (controls.IsRequiredGridGroups(dim, &known)) {
    t.GenOp(groups, op::s_mov_b32, known);
  } else if (HasPartialWorkgroups()) {
    // Turns any remainder into 1: 3 full groups and 4 work-items left over give 4 groups, while a
    // remainder of 0 adds none.
    SCInst* partialCount = t.GenOp(STemp(4), op::s_min_u32, partialSize[dim], 1);
    t.GenOp(groups, op::s_add_i32, fullCount[dim], partialCount);
  } else {
    t.GenOp(groups, op::s_mov_b32, fullCount[dim]);
  }
}

void KernelSetup::ComputeCurrentWorkgroupSize(uint32_t dim) {
  const AnyOperand size = Value(HSAValue::CurrentWorkgroupSize, dim);
  uint32_t known;
  if (controls.IsRequiredCurrentWorkgroupSize(dim, &known)) {
    t.GenOp(size, op::s_mov_b32, known);
  } else if (HasPartialWorkgroups()) {
    // No more than is left of the grid. That takes no division, which is a loop in scalar registers.
    const AnyOperand fullSize = Value(HSAValue::WorkgroupSize, dim);
    // For group 3 of a grid of 100 with groups of 32, 96 work-items come before and 4 are left, so
    // its size is 4; group 0 has 100 left and gets 32. As a group that runs begins inside the
    // grid, the difference is at least 1, and the unsigned minimum is right.
    SCInst* before = t.GenOp(STemp(4), op::s_mul_i32, fullSize, Value(HSAValue::WorkgroupId, dim));
    SCInst* left = t.GenOp(STemp(4), op::s_sub_i32, Value(HSAValue::GridSize, dim), before);
    t.GenOp(size, op::s_min_u32, fullSize, left);
  } else {
    t.GenOp(size, op::s_mov_b32, Value(HSAValue::WorkgroupSize, dim));
  }
}

// ---- the record ----

void KernelSetup::Record() {
  info.kernargSize = t.kernargAllocator.next();
  // Caps instead of cutting off: 2^32 + 16 bytes would otherwise be recorded as 16.
  const auto bytes = [](uint64_t size) {
    return static_cast<uint32_t>(std::min<uint64_t>(size, UINT32_MAX));
  };
  info.groupSize = bytes(t.groupAllocator.next());
  info.privateSize = bytes(kcl::alignUp(t.privateAllocator.next(), 4));
  info.controls = controls.record();
  for (uint32_t dim = 0; dim < 3; ++dim)
    controls.IsRequiredWorkgroupSize(dim, &info.requiredWorkgroupSize[dim]);
  controls.IsMaxFlatWorkgroupSize(&t.compiler->maxGroupSize);
}

}  // namespace

// Comes after the body's translation, as it goes by the values that the body has asked for. The
// code goes into the header, so that it defines them ahead of their uses.
void BrigTranslator::SetKernelResources() {
  symbols.EnterFunction(kernel);
  curInstOffset = kernel->directive.code();
  BrigBlockScope in(*this, kernel->region->header);
  KernelSetup(*this).Run();
  symbols.LeaveFunction();
}

}  // namespace sc
