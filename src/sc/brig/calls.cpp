// Calls, and the frames of the functions that are called. Arguments and results lie in registers while there
// is room. The others have fixed places in private memory, where callers store and load them.
#include <algorithm>
#include <vector>

#include "sc/brig/handlers.h"
#include "sc/ir/subr_descriptor.h"
#include "sc/target/target_info.h"
#include "support/bytes.h"

namespace sc {

using namespace HSAIL_ASM;

// ---- calls ----

void BrigTranslator::StartArgScope(DirectiveArgScopeStart) {
  Arena* arena = &compiler->passArena;
  symbols.EnterScope(arena->New<HSAScope>(arena, HSAScope::ArgumentScope, symbols.scope()));
}

void BrigTranslator::EndArgScope(DirectiveArgScopeEnd) {
  if (symbols.scope()->kind == HSAScope::ArgumentScope) symbols.LeaveScope();
}

namespace {

// A variable that is made for a call.
HSAVariable NewRegister(BrigTranslator& t, uint16_t size) {
  HSAVariable variable;
  variable.CreateSc(&t.symbols, SCREG_VTEMP, size);
  return variable;
}

const HSAVariable& FindActual(BrigTranslator& t, DirectiveVariable directive) {
  const HSAVariable* variable = t.symbols.scope()->LookupVariable(directive);
  if (!variable || directive.segment() != BRIG_SEGMENT_ARG)
    t.Fail(SCERR_BAD_PROGRAM, "An argument of a call isn't declared where the call stands");
  return *variable;
}

// Null for an argument in a register.
const HSAVariable* PlaceInMemory(const HSAFunction* function, DirectiveVariable formal) {
  const HSAVariable* variable = function->scope.FindVariable(formal);
  return variable && !variable->sc ? variable : nullptr;
}

uint32_t DwordsOf(const HSAVariable& argument) {
  return argument.sc ? argument.sc->DwordSize() : static_cast<uint32_t>(argument.size / 4);
}

Addr AddressOfDword(const HSAVariable& argument, uint32_t i) {
  Addr addr;
  addr.memKind = ADDR_SCRATCH;
  addr.spaces = SPACE_PRIVATE;
  addr.offset = argument.offset + 4 * i;
  return addr;
}

// One of the two lies in memory. What the source is too short for becomes 0.
void CopyArgument(BrigTranslator& t, const HSAVariable& to, const HSAVariable& from) {
  std::vector<AnyOperand> dwords;
  for (uint32_t i = 0; i < DwordsOf(to); ++i) {
    AnyOperand dword = 0;
    if (i < DwordsOf(from))
      dword = from.sc ? AnyOperand(from.sc).Dword(i)
                      : t.GenLoad(VTemp(4), BRIG_TYPE_B32, AddressOfDword(from, i));
    if (to.sc)
      dwords.push_back(dword);
    else
      t.GenStore(&dword, 1, BRIG_TYPE_B32, AddressOfDword(to, i));
  }
  if (to.sc) t.GenOpList(to.sc, op::merge, dwords.data(), DwordsOf(to));
}

void PassArguments(BrigTranslator& t, SCInst* call, const HSAFunction* callee, OperandArgumentList actuals) {
  if (actuals.elements().size() != callee->directive.inArgCount())
    t.Fail(SCERR_BAD_PROGRAM, "A call has other arguments than its function");
  uint32_t count = 0;
  ForEachInput(callee->directive, [&](DirectiveVariable formal) {
    const HSAVariable& actual = FindActual(t, actuals.elements()[count++]);
    if (const HSAVariable* place = PlaceInMemory(callee, formal)) return CopyArgument(t, *place, actual);
    // Of an array whose length it leaves open, the callee has room for one element.
    const uint16_t size = t.GetArgumentSize(formal);
    const HSAVariable passed = actual.sc ? actual : NewRegister(t, size);
    if (!actual.sc) CopyArgument(t, passed, actual);
    t.GenSrcOperand(AnyOperand(passed.sc).Piece(0, std::min(size, passed.sc->size)), call, call->NumSrcs());
  });
}

// A call may drop the results, but those in registers need a place all the same.
void TakeResults(BrigTranslator& t, SCInst* call, const HSAFunction* callee, OperandArgumentList actuals) {
  uint32_t count = 0;
  ForEachOutput(callee->directive, [&](DirectiveVariable formal) {
    const HSAVariable* actual =
        count < actuals.elements().size() ? &FindActual(t, actuals.elements()[count++]) : nullptr;
    if (const HSAVariable* place = PlaceInMemory(callee, formal)) {
      if (actual) CopyArgument(t, *actual, *place);
      return;
    }
    const HSAVariable result = actual && actual->sc ? *actual : NewRegister(t, t.GetArgumentSize(formal));
    t.GenDstOperand(result.sc, call, call->NumDsts());
    if (actual && !actual->sc) CopyArgument(t, *actual, result);
  });
}

// Destinations: the return address, the results. Sources: the callee and its description, the arguments.
// What the callee needs from outside follows when that is known.
void GenSCCall(BrigTranslator& t, InstBr inst) {
  const OperandFunctionRef target = inst.operand(1);
  if (!target) return t.Unsupported(inst, MissingPart::Address);
  if (target.ref().modifier().isDeclaration()) t.Fail(SCERR_UNDEFINED_LABEL, "Call of undefined function");
  HSAFunction* callee = t.symbols.Function(target.ref());

  SCInst* call = t.MakeInst(op::call);
  t.GenDstOperand(STemp(8), call, 0);
  t.GenSrcOperand(callee->Value(HSAValue::EntryLabel), call, 0);
  t.GenSrcOperand(callee->subr, call, 1);
  PassArguments(t, call, callee, inst.operand(2));
  t.cfg->AddToRootSet(t.AppendToIRList(call));
  TakeResults(t, call, callee, inst.operand(0));
  t.symbols.function()->AddCallSite(callee, call);
}

constexpr BrigHandler kRows[] = {BrigHandler::Of<GenSCCall>(BRIG_OPCODE_CALL)};

}  // namespace

const BrigHandlers kCallHandlers = kRows;

// ---- who calls whom ----

namespace {

void LayOutInterface(BrigTranslator& t, HSAFunction* function) {
  const auto into = [&](Vector<SCRegisterRange>& registers) {
    return [&, room = t.GetArgumentRoom()](DirectiveVariable argument) mutable {
      const uint16_t size = t.GetArgumentSize(argument);
      if (size > room) return t.AllocateArgumentInMemory(argument, function->scope.Variable(argument));
      registers.push_back({SCREG_UNKNOWN, 0, size});
      room -= size;
    };
  };
  ForEachInput(function->directive, into(function->subr->arguments));
  ForEachOutput(function->directive, into(function->subr->results));
}

// Whether an access to a spill variable could as well name registers.
bool NamesWholeDwords(const InstMem& access, const OperandAddress& address) {
  const DirectiveVariable variable = address.symbol();
  const OperandRegVector vector = access.operand(0);
  const uint64_t bits = getBitSize(access.type());
  const uint64_t size = bits / 8 * (vector ? vector.regCount() : 1);
  const uint64_t limit = std::max<uint64_t>(variable.dim(), 1) * BrigTranslator::GetTypeSize(variable.type());
  return address.reg().empty() && address.offset() % 4 == 0 && bits % 32 == 0 &&
         kcl::fits(address.offset(), size, limit);
}

void NoteSpillAccess(HSAFunction* function, const Inst& inst) {
  for (uint32_t i = 0; i < 2; ++i) {
    const OperandAddress address = inst.operand(i);
    if (!address || !address.symbol()) continue;
    const bool isPlain = inst.opcode() == BRIG_OPCODE_LD || inst.opcode() == BRIG_OPCODE_ST;
    if (!isPlain || !NamesWholeDwords(inst, address))
      function->scope.Variable(address.symbol())->needsMemory = true;
  }
}

}  // namespace

void BrigTranslator::FindCalledFunctions() {
  for (uint32_t next = 0; next < symbols.functions().size(); ++next) {
    HSAFunction* function = symbols.functions()[next];
    if (function != kernel) LayOutInterface(*this, function);
    ForEachInst(function->directive, [&](const Inst& inst) {
      if (getSegment(inst) == BRIG_SEGMENT_SPILL) NoteSpillAccess(function, inst);
      if (inst.opcode() != BRIG_OPCODE_CALL) return;
      if (const OperandFunctionRef callee = inst.operand(1)) symbols.Function(callee.ref());
    });
  }
}

namespace {

// Fills BrigTranslator::calledFunctions. Frames lie in registers, of which each function has its own, so a
// function can't be called again while it runs.
void BuildPostOrderCallGraph(BrigTranslator& t) {
  struct Place {
    HSAFunction* function;
    uint32_t nextCall;
  };
  enum class State : uint8_t { New, Open, Done };
  Vector<Place> path(&t.compiler->passArena);
  InternalAssociatedList<HSAFunction*, State> states(&t.compiler->passArena);
  path.push_back({t.kernel, 0});
  while (!path.empty()) {
    auto& [function, nextCall] = path.back();
    if (nextCall == function->calls.size()) {
      states.Replace(function, State::Done);
      t.calledFunctions.push_back(function);
      path.pop_back();
      continue;
    }
    HSAFunction* callee = function->calls[nextCall++].callee;
    const State state = states.Lookup(callee);
    if (state == State::Open) t.Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Recursive calls aren't supported");
    if (state == State::Done) continue;
    states.Replace(callee, State::Open);
    path.push_back({callee, 0});
  }
}

// ---- what functions need from outside ----

bool IsLabel(HSAValue value) { return value == HSAValue::EntryLabel || value == HSAValue::ExitLabel; }

void TakeNeeds(HSAFunction* caller, HSAFunction* callee) {
  for (uint32_t i = 0; i < kHSAValueCount; ++i)
    if (!IsLabel(static_cast<HSAValue>(i)) && callee->values[i].Exists()) caller->values[i].Sc();
}

// Whether callers hand a value over as an argument. Memory tokens go other ways, and the rest lies in
// registers that all functions share.
bool IsPassed(LazyOperand& value) {
  return value.Exists() && (value.Sc()->kind == SCREG_VTEMP || value.Sc()->kind == SCREG_STEMP);
}

// ---- frames ----

void FrameEntry(BrigTranslator& t, HSAFunction* function) {
  BrigBlockScope in(t, function->region->header);
  SCInst* initArgs = function->initArgs;
  for (LazyOperand& value : function->values)
    if (IsPassed(value)) function->AddFormalArg(value.Sc());
  for (const MemoryToken& facts : kMemoryTokens) {
    if (!function->Uses(facts.token)) continue;
    t.cfg->AddToRootSet(t.GenOp(t.Value(facts.token), op::init_opnd));
    t.GenSrcOperand(t.Value(facts.token), initArgs, initArgs->NumSrcs());
  }
  if (initArgs->NumDsts() == 0) t.GenDstOperand(AnyOperand::NullDst(), initArgs, 0);
  t.cfg->AddToRootSet(t.AppendToIRList(initArgs));
  t.cfg->AddToRootSet(t.GenOp(STemp(8), op::init_ret_addr));
  // The callers' definition would be dropped where they don't need it themselves.
  if (function->Uses(HSAValue::M0))
    t.GenOp(t.Value(HSAValue::M0), op::s_mov_b32, t.compiler->target->GetTotalLdsSize());
}

// The jump back is written together with the main program's end, when the graph becomes that of a wave.
void FrameExit(BrigTranslator& t, HSAFunction* function) {
  BrigBlockScope in(t, function->region->exit);
  for (const MemoryToken& facts : kMemoryTokens)
    if (function->Uses(facts.token))
      t.cfg->AddToRootSet(t.GenOp(AnyOperand::NullDst(), op::term_opnd, t.Value(facts.token)));
  t.cfg->AddToRootSet(t.AppendToIRList(function->retValues));
}

// In the order in which the callee's frame takes them.
void PassNeeds(BrigTranslator& t, const HSACall& call) {
  for (uint32_t i = 0; i < kHSAValueCount; ++i)
    if (IsPassed(call.callee->values[i]))
      t.GenSrcOperand(t.symbols.function()->values[i], call.inst, call.inst->NumSrcs());
  for (const MemoryToken& facts : kMemoryTokens)
    if (call.callee->Uses(facts.token)) t.AddMemoryTokens(call.inst, facts.space, facts.space);
  // Callees share this register. The call reads it, so that its definition stays.
  if (call.callee->Uses(HSAValue::FlatScratch))
    t.GenSrcOperand(t.Value(HSAValue::FlatScratch), call.inst, call.inst->NumSrcs());
}

}  // namespace

void BrigTranslator::SetupFunctionCalls() {
  BuildPostOrderCallGraph(*this);
  for (HSAFunction* function : calledFunctions)
    for (const HSACall& call : function->calls) TakeNeeds(function, call.callee);
  for (HSAFunction* function : calledFunctions) {
    symbols.EnterFunction(function);
    curInstOffset = function->directive.code();
    if (function != kernel) {
      FrameEntry(*this, function);
      FrameExit(*this, function);
    }
    for (const HSACall& call : function->calls) PassNeeds(*this, call);
    symbols.LeaveFunction();
  }
}

}  // namespace sc
