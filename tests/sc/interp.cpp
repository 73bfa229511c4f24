/*
 * Executes IR directly, as the reference that encoded instructions are compared with. IRGroup
 * walks the control flow graph for each work-item and keeps its registers in a stack of frames,
 * one for main and one per open call. IROp is the view of one instruction for one work-item:
 * operations from the table read sources and write results through it. RunToBarrier drives an item
 * through CheckTokens, Step and WriteTokens per instruction until it ends or meets a barrier, and
 * Run repeats this over the items in turn. Faults are thrown as IRFault.
 */
#include "sc/interp.h"

#include <cfenv>
#include <cmath>

#include "sc/ir/print.h"
#include "sc/target/target_info.h"

using namespace sc;

// ---- memory ----

uint64_t IRMemory::Allocate(size_t bytes) {
  // A piece starts at least 257 bytes behind the end of the one before, so an access that runs a
  // little over an end finds no memory. With a piece of 10 bytes at a multiple of 256, the next
  // starts 512 bytes after its start: 10 + 512 rounds down to 512.
  const uint64_t address =
      pieces_.empty() ? kBase : (addresses_.back() + pieces_.back().size() + 2 * 256) / 256 * 256;
  pieces_.emplace_back(bytes);
  addresses_.push_back(address);
  return address;
}

uint8_t* IRMemory::At(uint64_t address, size_t bytes) {
  for (size_t i = 0; i < pieces_.size(); ++i) {
    const uint64_t offset = address - addresses_[i];
    // Compares with what is left behind offset instead of adding, which could overflow. An address
    // below the piece makes offset wrap, but fails the first condition.
    if (address >= addresses_[i] && offset <= pieces_[i].size() && bytes <= pieces_[i].size() - offset)
      return pieces_[i].data() + offset;
  }
  throw IRFault("no memory at " + std::to_string(address));
}

// The high half of an address decides: the two apertures lead to group or private memory with the
// low half as offset, other addresses to the allocated pieces.
uint8_t* IROp::Flat(uint64_t address, size_t bytes) const {
  const auto high = static_cast<uint32_t>(address >> 32);
  const auto low = static_cast<uint32_t>(address);
  if (high == IRGroup::kGroupAperture) return Group(low, bytes);
  if (high == IRGroup::kPrivateAperture) return Private(low, bytes);
  return group_.memory_.At(address, bytes);
}

namespace {

uint8_t* Within(std::vector<uint8_t>& memory, uint64_t offset, size_t bytes, const IROp& op) {
  if (offset > memory.size() || bytes > memory.size() - offset) op.Fault("the access leaves its segment");
  return memory.data() + offset;
}

}  // namespace

uint8_t* IROp::Group(uint64_t offset, size_t bytes) const {
  return Within(group_.groupMemory, offset, bytes, *this);
}
uint8_t* IROp::Private(uint64_t offset, size_t bytes) const {
  return Within(group_.privateMemory[workitem], offset, bytes, *this);
}

void IROp::Fault(const std::string& message) const { throw IRFault(message + ": " + ToText(inst)); }

// ---- sources and results ----

IRValue IROp::Descriptor(uint32_t i, size_t size) const {
  // A source of 8 bytes is a pointer to the descriptor in memory; otherwise the source holds the
  // descriptor itself.
  if (inst.GetSrcSize(i) != 8) return Bytes(i);
  IRValue descriptor;
  std::memcpy(descriptor.bytes.data(), Flat(U64(i), size), size);
  return descriptor;
}

// Gives the raw bytes of source i, before sign extension or float modifiers. Immediates supply 8
// bytes whatever the source's size; registers come from the innermost frame, from the part that
// the source selects. Reading a register that has no value yet is a fault.
IRValue IROp::Bytes(uint32_t i) const {
  const SCOperand* operand = inst.GetSrcOperand(i);
  if (!operand) Fault("source " + std::to_string(i) + " is missing");
  IRValue value;
  if (operand->IsImmed()) {
    const uint64_t bits = operand->Immed();
    std::memcpy(value.bytes.data(), &bits, sizeof(bits));
    return value;
  }
  const auto& registers = group_.items_[workitem].frames.back().registers;
  const auto known = registers.find(operand);
  if (known == registers.end()) Fault("source " + std::to_string(i) + " has no value");
  const size_t from = inst.GetSrcSubLoc(i);
  const size_t size = inst.GetSrcSize(i);
  if (from + size > std::max<size_t>(operand->size, 4))
    Fault("source " + std::to_string(i) + " is too short");
  std::memcpy(value.bytes.data(), known->second.bytes.data() + from, size);
  return value;
}

uint64_t IROp::U64(uint32_t i) const {
  const IRValue value = Bytes(i);
  uint64_t bits;
  std::memcpy(&bits, value.bytes.data(), sizeof(bits));
  const uint32_t size = inst.GetSrcSize(i);
  // Clears what lies above the source: a size of 2 keeps 0xffff. A size of 8 is left out because a
  // shift by 64 is undefined.
  if (size < 8) bits &= (uint64_t{1} << 8 * size) - 1;
  const SCInstVectorAlu* alu = inst.AsSCInstVectorAlu();
  if (!alu || alu->GetSrcExtend(i) != SCEXTEND_SIGN) return bits;
  // Moves the sign bit to the top and shifts it back arithmetically: 0x80 of size 1 goes up by 56
  // bits and returns as 0xffffffffffffff80.
  const uint32_t unused = 64 - 8 * size;
  return static_cast<uint64_t>(static_cast<int64_t>(bits << unused) >> unused);
}

namespace {

struct Flush {
  bool result;
  bool inputs;
};
// The listed operations flush in any case. For others the instruction's mode counts if the target
// supports one, and its name gives the result first, then the inputs: DENORM_FLUSH_KEEP flushes
// the result alone. ANY is treated as KEEP, and instructions other than vector ALU ones keep
// denormals.
Flush FlushOf(const SCInst& inst) {
  if (inst.Is(op::v_mad_f32, op::v_mad_legacy_f32, op::v_mac_f32, op::v_madmk_f32, op::v_madak_f32,
              op::v_div_f32))
    return {true, true};
  if (!inst.block->cfg->compiler->target->IsDenormModeSupported(inst.Opcode())) return {false, false};
  const SCInstVectorAlu* alu = inst.AsSCInstVectorAlu();
  switch (alu ? alu->denormMode : DENORM_ANY_ANY) {
    case DENORM_FLUSH_FLUSH:
      return {true, true};
    case DENORM_FLUSH_KEEP:
    case DENORM_FLUSH_ANY:
      return {true, false};
    case DENORM_KEEP_FLUSH:
    case DENORM_ANY_FLUSH:
      return {false, true};
    default:
      return {false, false};
  }
}

template <class T>
T FlushDenormal(T value) {
  // The sign survives: -1e-40f becomes -0.0f.
  return std::fpclassify(value) == FP_SUBNORMAL ? std::copysign(T{0}, value) : value;
}

// `value` is a source or, with i = -1, the result.
template <class T>
T Modify(const SCInst& inst, uint32_t i, T value) {
  const SCInstVectorAlu* alu = inst.AsSCInstVectorAlu();
  // The order matters: absolute value before negation gives -|x|, so 3 and -3 both become -3.
  if (FlushOf(inst).inputs) value = FlushDenormal(value);
  if (alu && alu->GetSrcAbsVal(i)) value = std::fabs(value);
  if (alu && alu->GetSrcNegate(i)) value = -value;
  return value;
}

template <class T>
T FinishResult(const SCInst& inst, T value) {
  const SCInstVectorAlu* alu = inst.AsSCInstVectorAlu();
  if (!alu) return value;
  // Scaling comes first, then flushing, then clamping: 0.75 with SCOMOD_MUL2 becomes 1.5 and is
  // clamped to 1.
  switch (alu->outputModifier) {
    case SCOMOD_MUL2:
      value *= 2;
      break;
    case SCOMOD_MUL4:
      value *= 4;
      break;
    case SCOMOD_DIV2:
      value /= 2;
      break;
    case SCOMOD_NONE:
      break;
  }
  if (FlushOf(inst).result) value = FlushDenormal(value);
  // A NaN fails the comparison and becomes 0.
  if (alu->clamp) value = value > 0 ? std::min(value, T{1}) : T{0};
  return value;
}

}  // namespace

float IROp::F32(uint32_t i) const {
  const uint32_t bits = U32(i);
  float value;
  std::memcpy(&value, &bits, sizeof(value));
  return Modify(inst, i, value);
}
double IROp::F64(uint32_t i) const {
  const uint64_t bits = U64(i);
  double value;
  std::memcpy(&value, &bits, sizeof(value));
  return Modify(inst, i, value);
}
float IROp::Finish(float value) const { return FinishResult(inst, value); }
double IROp::Finish(double value) const { return FinishResult(inst, value); }

// True if no source or output modifier is set, so that an operation may pass bits through without
// float arithmetic. The instruction has to be a vector ALU one: others would give a null pointer
// here.
bool IROp::HandsOnBits() const {
  const SCInstVectorAlu& alu = *inst.AsSCInstVectorAlu();
  return !alu.negateMask && !alu.absMask && !alu.clamp && alu.outputModifier == SCOMOD_NONE;
}

void IROp::SetBytes(const IRValue& value, size_t size, uint32_t i) {
  const SCOperand* dst = inst.GetDstOperand(i);
  if (!dst) Fault("destination " + std::to_string(i) + " is missing");
  if (dst->size != size) Fault("the result has " + std::to_string(size) + " bytes");
  if (size > IRValue::kMostBytes) Fault("the result is too large for the interpreter");
  group_.items_[workitem].frames.back().registers[dst] = value;
}

// ---- the path through the program ----

IRGroup::IRGroup(const SCCFG& cfg, IRMemory& memory, uint32_t workitems)
    : vgprs(workitems),
      privateMemory(workitems, std::vector<uint8_t>(4096)),
      cfg_(cfg),
      memory_(memory),
      items_(workitems) {
  for (const SCBlock* block : cfg.blocks)
    for (const SCInst* inst : block->insts)
      if (inst->Is(op::label)) labels_[inst->GetSrcOperand(0)->num] = inst;
}

const IRValue& IRGroup::Result(const SCOperand* reg, uint32_t workitem) const {
  const Registers& registers = items_[workitem].frames.front().registers;
  const auto found = registers.find(reg);
  if (found == registers.end()) throw IRFault("the register has no value at the end: " + ToText(*reg));
  return found->second;
}

void IRGroup::Run() {
  const SCBlock* entry = cfg_.GetMainEntry();
  if (!entry) throw IRFault("there is no main program");
  for (Item& item : items_) {
    item.frames.assign(1, Frame());
    item.frames[0].registers = item.start;
    item.memoryStates.clear();
    item.done = false;
    Enter(item, nullptr, entry);
  }
  // In a round each unfinished item runs up to its next barrier, so no item passes a barrier
  // before the others have reached one or ended. Between barriers items run one after another;
  // runsBackwards reverses them, with three items to 2, 1, 0.
  for (bool running = true; running;) {
    running = false;
    for (uint32_t next = 0; next < items_.size(); ++next) {
      const uint32_t i = runsBackwards ? static_cast<uint32_t>(items_.size()) - 1 - next : next;
      if (items_[i].done) continue;
      RunToBarrier(i);
      running |= !items_[i].done;
    }
  }
}

void IRGroup::RunToBarrier(uint32_t workitem) {
  Item& item = items_[workitem];
  while (!item.done) {
    if (++steps_ > mostSteps) throw IRFault("the program doesn't end");
    const SCInst* inst = item.inst;
    if (!inst) {
      LeaveBlock(item);
      continue;
    }
    // Advances before Step, so that a jump, call or return can overwrite the place and a barrier
    // resumes behind itself.
    item.inst = inst->Next();
    CheckTokens(item, *inst);
    const bool goesOn = Step(workitem, *inst);
    WriteTokens(item, *inst);
    if (!goesOn) return;
  }
}

// Phis read their sources before any of them writes.
void IRGroup::Enter(Item& item, const SCBlock* from, const SCBlock* to) {
  // Collects the values first: two phis that swap registers holding 1 and 2 must give 2 and 1,
  // while writing at once would give 2 and 2.
  std::vector<std::pair<const SCOperand*, IRValue>> merged;
  const SCInst* inst = to->insts.First();
  for (; inst && inst->IsPhi(); inst = inst->Next()) {
    const int way = to->WhichPredecessor(from);
    const auto workitem = static_cast<uint32_t>(&item - items_.data());
    if (way < 0) throw IRFault("a phi is reached over no edge: " + ToText(*inst));
    merged.emplace_back(inst->Dst(), IROp(*this, workitem, *inst).Bytes(static_cast<uint32_t>(way)));
  }
  for (const auto& [dst, value] : merged) item.frames.back().registers[dst] = value;
  item.block = to;
  // Behind the phis, or null if there is nothing else, in which case RunToBarrier leaves the block
  // next.
  item.inst = inst;
}

void IRGroup::LeaveBlock(Item& item) {
  // Reached when the block's instructions ran out without a jump. The successor with index 0 is
  // the way on then.
  const SCBlock* block = item.block;
  if (block->IsMainExit()) {
    item.done = true;
  } else if (block->IsFuncExit()) {
    Return(item);  // as long as `ret` isn't written
  } else {
    // Bodies without edges end at their function's exit.
    const SCBlock* next = block->NumSuccs() ? block->GetSuccessor(0) : block->Next();
    if (!next) throw IRFault("a block leads nowhere");
    Enter(item, block, next);
  }
}

void IRGroup::Jump(Item& item, const SCOperand& label) {
  if (label.Label()) return Enter(item, item.block, label.Label());
  // A label without a block is looked up by number; execution goes on at the label instruction,
  // even inside a block, and no phis are read.
  const auto found = labels_.find(label.num);
  if (found == labels_.end()) throw IRFault("a label is missing: " + ToText(label));
  item.block = found->second->block;
  item.inst = found->second;
}

namespace {

bool Compares(const IROp& o) {
  if (o.inst.Is(op::if_wv_f32)) return Compare(o.inst.cond, o.F32(0), o.F32(1));
  if (o.inst.Is(op::if_wv_f64)) return Compare(o.inst.cond, o.F64(0), o.F64(1));
  if (o.inst.Is(op::if_wv_bit0, op::if_wv_bit1))
    return (o.U32(0) >> (o.U32(1) & 31) & 1) == uint32_t{o.inst.Is(op::if_wv_bit1)};
  const bool isSigned = o.inst.Is(op::if_wv_i32, op::if_wv_i64);
  const auto holds = [&](auto a, auto b) { return Compare(o.inst.cond, a, b); };
  if (o.inst.GetInputWidth(0) == 8) return isSigned ? holds(o.S64(0), o.S64(1)) : holds(o.U64(0), o.U64(1));
  return isSigned ? holds(o.S32(0), o.S32(1)) : holds(o.U32(0), o.U32(1));
}

}  // namespace

void IRGroup::Branch(uint32_t workitem, const SCInst& inst) {
  Item& item = items_[workitem];
  const IROp source(*this, workitem, inst);
  // For the if operations successor 0 is the way taken when the condition holds, successor 1 the
  // other.
  switch (inst.Opcode()) {
    case op::s_branch:
      return Jump(item, *inst.GetSrcOperand(0));
    case op::s_cbranch_fork:
      if (source.Bit(0)) Jump(item, *inst.GetSrcOperand(1));
      return;
    case op::if_th_bit0:
    case op::if_th_bit1:
    case op::if_wv_vccnz:
    case op::if_wv_vccz: {
      const bool then = source.Bit(0) == inst.Is(op::if_th_bit1, op::if_wv_vccnz);
      return Enter(item, item.block, item.block->GetSuccessor(then ? 0 : 1));
    }
    case op::if_wv_i32:
    case op::if_wv_u32:
    case op::if_wv_i64:
    case op::if_wv_u64:
    case op::if_wv_f32:
    case op::if_wv_f64:
    case op::if_wv_bit0:
    case op::if_wv_bit1:
      return Enter(item, item.block, item.block->GetSuccessor(Compares(source) ? 0 : 1));
    default:
      source.Fault("unknown branch");
  }
}

// ---- calls ----

void IRGroup::Call(Item& item, const SCInst& call) {
  if (item.frames.size() > 100) throw IRFault("calls go too deep");
  // The callee starts with no registers; init_args fills in its parameters, and the stored call
  // tells Return where to go on.
  item.frames.push_back({});
  item.frames.back().call = &call;
  Jump(item, *call.GetSrcOperand(0));
}

void IRGroup::Return(Item& item) {
  const SCInst* call = item.frames.back().call;
  item.frames.pop_back();
  // Has to follow the pop: the call's tokens belong in the caller's frame and name the memory
  // state that the callee left.
  SetTokens(item, *call);
  item.block = call->block;
  item.inst = call->Next();
}

// The call's sources begin with the callee and its description.
void IRGroup::PassArguments(uint32_t workitem, const SCInst& initArgs) {
  Item& item = items_[workitem];
  const SCInst* call = item.frames.back().call;
  // Bytes reads from the innermost frame, so the callee's is set aside while the caller's sources
  // are read, and put back afterwards.
  Frame callee = std::move(item.frames.back());
  item.frames.pop_back();
  const IROp caller(*this, workitem, *call);
  for (uint32_t i = 0; i < initArgs.NumDsts(); ++i) {
    const SCOperand* dst = initArgs.GetDstOperand(i);
    if (dst->kind == SCREG_UNKNOWN) continue;
    if (!caller.Has(i + 2)) caller.Fault("the callee takes more arguments");
    callee.registers[dst] = caller.Bytes(i + 2);
  }
  item.frames.push_back(std::move(callee));
}

// The call's destinations begin with the return address.
void IRGroup::PassResults(uint32_t workitem, const SCInst& retValues) {
  Item& item = items_[workitem];
  const SCInst* call = item.frames.back().call;
  const IROp callee(*this, workitem, retValues);
  // Both frames have to exist still: sources come from the callee's, on top, and results go into
  // the one below. Source 0 lands in destination 1.
  Registers& caller = item.frames[item.frames.size() - 2].registers;
  for (uint32_t i = 0; callee.Has(i); ++i) {
    const SCOperand* dst = call->GetDstOperand(i + 1);
    // Memory tokens stand behind the results among the call's destinations, so meeting one means
    // that the results have run out.
    if (!dst || IsMemoryToken(dst->kind)) callee.Fault("the caller takes fewer results");
    caller[dst] = callee.Bytes(i);
  }
}

// ---- memory tokens ----

// What reads memory has to name its latest state.
void IRGroup::CheckTokens(Item& item, const SCInst& inst) {
  if (!checksTokens || inst.IsPhi() || inst.Is(op::init_args)) return;
  for (const SCInst::src_desc& src : inst.Srcs()) {
    if (!src.operand || !IsMemoryToken(src.operand->kind)) continue;
    const auto state = item.frames.back().registers.find(src.operand);
    if (state == item.frames.back().registers.end()) continue;
    uint32_t known;
    std::memcpy(&known, state->second.bytes.data(), sizeof(known));
    // For example, two stores with tokens of one kind bring its count to 2; a load that names the
    // first store's token holds 1 and is refused.
    if (known != item.memoryStates[src.operand->kind])
      throw IRFault("reads an old state of memory: " + ToText(inst));
  }
}

void IRGroup::WriteTokens(Item& item, const SCInst& inst) {
  if (inst.Is(op::call)) return;  // the callee does it
  // init_opnd gives the token of the initial state, so it counts nothing up.
  if (!inst.Is(op::init_opnd))
    for (const SCOperand* dst : inst.Dsts())
      if (dst && IsMemoryToken(dst->kind)) ++item.memoryStates[dst->kind];
  SetTokens(item, inst);
}

// The instruction's tokens name the latest state.
void IRGroup::SetTokens(Item& item, const SCInst& inst) {
  for (const SCOperand* dst : inst.Dsts()) {
    if (!dst || !IsMemoryToken(dst->kind)) continue;
    const uint32_t state = item.memoryStates[dst->kind];
    std::memcpy(item.frames.back().registers[dst].bytes.data(), &state, sizeof(state));
  }
}

// ---- instructions ----

namespace {

const IROpTable& Operations() {
  // Filled once, on first use, and indexed by opcode; a null entry marks an operation that Step
  // reports as lacking.
  static const IROpTable kTable = [] {
    IROpTable table{};
    AddIntegerOps(table);
    AddFloatOps(table);
    AddMemoryOps(table);
    AddImageOps(table);
    AddLoweredOps(table);
    AddWaveOps(table);
    return table;
  }();
  return kTable;
}

// The host's arithmetic rounds as the instruction asks for.
class HostRounding {
 public:
  explicit HostRounding(const SCInst& inst) {
    const SCInstVectorAlu* alu = inst.AsSCInstVectorAlu();
    if (!alu || alu->roundMode <= SCROUND_NEAREST) return;
    std::fesetround(alu->roundMode == SCROUND_UP     ? FE_UPWARD
                    : alu->roundMode == SCROUND_DOWN ? FE_DOWNWARD
                                                     : FE_TOWARDZERO);
    isChanged_ = true;
  }
  ~HostRounding() {
    // Goes back to nearest rather than to a remembered mode, so nearest has to be in force
    // outside.
    if (isChanged_) std::fesetround(FE_TONEAREST);
  }
  HostRounding(const HostRounding&) = delete;

 private:
  bool isChanged_ = false;
};

}  // namespace

IRValue IRGroup::Input(uint32_t workitem, const SCOperand& reg) const {
  IRValue value;
  const auto num = static_cast<size_t>(reg.num);
  const Registers& start = items_[workitem].start;
  if (reg.kind == SCREG_S_FIX)
    std::memcpy(value.bytes.data(), &sgprs.at(num), reg.size);
  else if (reg.kind == SCREG_V_FIX)
    std::memcpy(value.bytes.data(), &vgprs[workitem].at(num), reg.size);
  else if (const auto known = start.find(&reg); known != start.end())
    value = known->second;
  return value;
}

// Executes one instruction. False means that the item has to wait for the others: at s_barrier, or
// at a fence with a sync barrier.
bool IRGroup::Step(uint32_t workitem, const SCInst& inst) {
  Item& item = items_[workitem];
  IROp operation(*this, workitem, inst);
  switch (inst.Opcode()) {
    case op::label:
    case op::term_opnd:
    case op::s_nop:
    case op::mem_merge:
      return true;
    case op::fence:
      return !inst.IsSyncBarrier();
    case op::s_barrier:
      return false;
    case op::s_endpgm:
      item.done = true;
      return true;
    case op::init_opnd:
    case op::sys_input:
      for (const SCOperand* dst : inst.Dsts())
        if (!IsMemoryToken(dst->kind)) item.frames.back().registers[dst] = Input(workitem, *dst);
      return true;
    case op::call:
      Call(item, inst);
      return true;
    case op::ret:
      Return(item);
      return true;
    case op::init_args:
      PassArguments(workitem, inst);
      return true;
    case op::ret_values:
      PassResults(workitem, inst);
      return true;
    // Return goes by the frame's call, so the address itself may be zero.
    case op::init_ret_addr:
      operation.Set(uint64_t{0});
      return true;
    default:
      break;
  }
  if (inst.IsCF()) {
    Branch(workitem, inst);
    return true;
  }
  const auto run = Operations()[inst.Opcode()];
  if (!run) operation.Fault("the interpreter lacks this operation");
  const HostRounding rounding(inst);
  run(operation);
  return true;
}
