// The walk through a program: its directives, the bodies of the kernel and its functions, their instructions.
#include "sc/brig/translator.h"

#include <algorithm>
#include <charconv>

#include "sc/brig/handlers.h"
#include "sc/target/target_info.h"
#include "support/text.h"

namespace sc {

using namespace HSAIL_ASM;

namespace {

constexpr uint32_t kDebugAreaSize = 32;  // at the start of private memory, for a debugger

}  // namespace

// Accesses by descriptor cost less: it adds what the wave shares of an address, and a constant. Not
// each chip has one with a 64-bit address, and it takes four scalar registers.
static bool PrefersFlatAddresses(const CompilerBase* compiler, bool largeModel) {
  constexpr int kFewScalars = 48;
  const TargetInfo& target = *compiler->target;
  // Flat access needs a chip that has it and no option against it. The small model then takes it
  // in any case, the large one only without wide descriptors or with fewer than 48 scalar
  // registers: given wide descriptors, a limit of 104 says no and one of 40 says yes.
  return !compiler->OptFlagIsOn(SCFLAG_BUFFER_FOR_GLOBAL) && target.OpcodeIsSupported(op::flat_load_dword) &&
         (!largeModel || !target.facts.wideBuffers || target.GetScalarRegisterLimit() < kFewScalars);
}

// The graph and the kernel's record are stored in the compiler as the members are set up. The
// symbol table reads compiler->cfg when it describes a function, so the graph must exist before
// the first function is entered.
BrigTranslator::BrigTranslator(BrigContainer& program, uint32_t kernelOffset, CompilerBase* compiler)
    : compiler(compiler),
      cfg(compiler->cfg = compiler->irArena.New<SCCFG>(compiler)),
      program(program),
      symbols(compiler),
      info(compiler->kernel = compiler->irArena.New<KernelInfo>(&compiler->irArena)),
      privateAllocator(compiler, SCERR_SCRATCH_LIMIT),
      groupAllocator(compiler, SCERR_LDS_LIMIT),
      argAllocator(compiler, SCERR_BAD_PROGRAM),
      kernargAllocator(compiler, SCERR_BAD_PROGRAM),
      calledFunctions(&compiler->passArena),
      kernelDirective_(program.directives().at(kernelOffset)),
      pointsToGroup_(&compiler->passArena) {
  // A directive of another kind converts to an empty one, so an offset that names no kernel ends
  // here, too. Fail doesn't return.
  if (!kernelDirective_ || kernelDirective_.modifier().isDeclaration())
    Fail(SCERR_NO_SUCH_DIRECTIVE, "The kernel to compile has no body");
  kernel = symbols.Function(kernelDirective_);
  info->debugSupport = compiler->EnableDebugSupport();
  // This must come before any private variable is placed: the area takes bytes 0 to 31, and later
  // variables lie behind it.
  if (info->debugSupport) privateAllocator.AllocateSegmentVariableAtFixedOffset(0, kDebugAreaSize);
}

void BrigTranslator::Fail(ErrorCode code, const char* message) { compiler->Fail(code, message); }

// ---- the program ----

BrigTranslator* TranslateKernel(BrigContainer& program, uint32_t kernelOffset, CompilerBase* compiler) {
  auto* translator = compiler->passArena.New<BrigTranslator>(program, kernelOffset, compiler);
  translator->Translate();
  return translator;
}

void BrigTranslator::Translate() {
  // The order counts: ChooseDirectives reads the functions that are entered here, and declarations
  // depend on the choice of which arguments and spill variables lie in registers.
  FindCalledFunctions();
  FindFirstGlobalWrite();
  const std::vector<uint32_t> directives =
      compiler->outline ? ChooseDirectives(*compiler->outline) : ChooseDirectives(ProgramOutline(program));
  for (const uint32_t offset : directives) VisitTopLevel(program.directives().at(offset));
  EndProgram();
}

void BrigTranslator::EndProgram() {
  // Calls come first: callers take over what their callees use from outside, and only then is it
  // known which inputs the kernel needs.
  SetupFunctionCalls();
  SetKernelResources();
}

// A program may have many kernels. Each pays only for the functions and global variables that it uses, unless
// a debugger is to be told of all.
std::vector<uint32_t> BrigTranslator::ChooseDirectives(const ProgramOutline& outline) const {
  std::vector<uint32_t> chosen = outline.common;
  for (const HSAFunction* function : symbols.functions())
    if (!function->directive.modifier().isDeclaration()) chosen.push_back(function->directive.brigOffset());
  if (compiler->GenerateDebugInfo())
    chosen.insert(chosen.end(), outline.usedOnDemand.begin(), outline.usedOnDemand.end());
  // Sorting restores the order of the program and puts equal offsets side by side, as `unique`
  // needs: 8, 200, 120, 40, 120 becomes 8, 40, 120, 200. A function left in twice would be given a
  // second body.
  std::sort(chosen.begin(), chosen.end());
  chosen.erase(std::unique(chosen.begin(), chosen.end()), chosen.end());
  return chosen;
}

// The conversions give an empty directive when the kind differs, so they serve as tests. Whatever
// is neither a version nor a variable is taken for a kernel or function.
void BrigTranslator::VisitTopLevel(const Directive& directive) {
  if (const DirectiveVersion version = directive)
    VisitDirective(version);
  else if (const DirectiveVariable variable = directive)
    DeclareVariable(variable);
  else
    VisitExecutable(directive);
}

void BrigTranslator::VisitDirective(const DirectiveVersion& version) {
  info->hsailMajor = version.hsailMajor();
  info->hsailMinor = version.hsailMinor();
  info->fullProfile = version.profile() == BRIG_PROFILE_FULL;
  info->largeModel = largeModel = version.machineModel() == BRIG_MACHINE_LARGE;
  // The choice depends on the model, so it must follow the line that sets largeModel.
  flatForGlobal = PrefersFlatAddresses(compiler, largeModel);
}

// ---- kernels and functions ----

// Of a function that the kernel never calls, debuggers learn only the name: its variables have no place.
void BrigTranslator::VisitExecutable(const DirectiveExecutable& executable) {
  HSAFunction* function = symbols.FindFunction(executable);
  if (compiler->GenerateDebugInfo())
    info->symbols.push_back({function == kernel ? KernelSymbol::Kernel : KernelSymbol::Function,
                             executable.name(), executable.brigOffset(), 0, 0, 0, nullptr, 0});
  if (!function) return;
  StartExecutable(function);
  VisitBody(executable);
  EndExecutable();
}

// Frames the function with entry, body and exit blocks that share one region, and leaves curBlock
// at the body. Only the edge into the body is made here; the others follow from labels and
// branches once all is translated.
void BrigTranslator::StartExecutable(HSAFunction* function) {
  const DirectiveExecutable executable = function->directive;
  symbols.EnterFunction(function);
  argAllocator.Reset();

  SCBlock* entry = cfg->CreateBlockAtEnd();
  function->body = cfg->CreateBlockAtEnd();
  SCBlock* exit = cfg->CreateBlockAtEnd();
  AddEdge(entry, function->body);
  auto* region = compiler->irArena.New<FuncRegion>(&compiler->irArena, entry, exit);
  region->isMain = function == kernel;
  region->subr = function->subr;
  entry->region = function->body->region = exit->region = region;
  function->region = region;
  cfg->functions.Append(region);

  curInstOffset = executable.code();
  for (auto [block, label] : {std::pair(entry, HSAValue::EntryLabel), std::pair(exit, HSAValue::ExitLabel)}) {
    // Each label goes into its own block. The scope then puts the earlier block back, which is why
    // the body is made current by hand below.
    BrigBlockScope in(*this, block);
    GenOp(AnyOperand(), op::label, Value(label));
  }
  curBlock = function->body;
  DeclareArguments(function);
  if (compiler->EnableDebugSupport()) InjectKernelDebugPrologue();
}

void BrigTranslator::EndExecutable() {
  symbols.LeaveFunction();
  // Nothing can be emitted until the next function sets a block of its own.
  curBlock = nullptr;
}

// Only arguments with a register enter `outputs` and `inputs`, so a place in these lists is a slot
// of init_args or ret_values, not the argument's number: if the second of three inputs lies in
// memory, the third takes slot 1. The two instructions are made here but not yet appended to a
// block.
void BrigTranslator::DeclareArguments(HSAFunction* function) {
  ForEachOutput(function->directive, [&](DirectiveVariable argument) {
    HSAVariable* output = DeclareVariable(argument);
    if (output->sc) function->outputs.push_back(output);
    ForgetArgument(argument, *output);
  });
  ForEachInput(function->directive, [&](DirectiveVariable argument) {
    if (HSAVariable* input = DeclareVariable(argument); input->sc) function->inputs.push_back(input);
  });
  if (function == kernel) return;
  function->initArgs = MakeInst(op::init_args);
  for (uint32_t i = 0; i < function->inputs.size(); ++i)
    GenDstOperand(function->inputs[i]->sc, function->initArgs, i);
  function->retValues = MakeInst(op::ret_values);
  GenDstOperand(AnyOperand::NullDst(), function->retValues, 0);
  for (uint32_t i = 0; i < function->outputs.size(); ++i)
    GenSrcOperand(function->outputs[i]->sc, function->retValues, i);
}

// ---- bodies ----

namespace {

// Whether a directive stands before the instruction at that place, or before none: some don't say.
bool BelongsBefore(const Directive& directive, uint32_t code) {
  const uint32_t place = getCode(directive);
  return place == code || place == 0;
}

}  // namespace

// Merges the local directives with the instructions. Given instructions at 40, 56 and 72 and
// directives for 0, 40 and 72, the first two directives are visited before 40 and the third before
// 72. A directive that must wait also holds back those behind it, so their order is kept.
void BrigTranslator::VisitBody(const DirectiveExecutable& executable) {
  const DirectiveSection& directives = program.directives();
  const uint32_t end = executable.nextTopLevelDirectiveRef();
  const auto next = [&](const Directive& d) {
    return d.brigEnd() < end ? directives.at(d.brigEnd()) : Directive();
  };
  // A reference at or past `end` lies outside this function, which then has no local directives.
  // The empty directive ends the loops below.
  Directive local =
      executable.firstScopedDirectiveRef() < end ? executable.firstScopedDirective() : Directive();
  ForEachInst(executable, [&](const Inst& inst) {
    for (; local && BelongsBefore(local, inst.brigOffset()); local = next(local)) VisitLocal(local);
    VisitInst(inst);
  });
  // What is left stands behind the last instruction, such as a closing label.
  for (; local; local = next(local)) VisitLocal(local);
}

void BrigTranslator::VisitLocal(const Directive& directive) {
  switch (directive.kind()) {
    case BRIG_DIRECTIVE_ARG_SCOPE_START:
      StartArgScope(directive);
      break;
    case BRIG_DIRECTIVE_ARG_SCOPE_END:
      EndArgScope(directive);
      break;
    case BRIG_DIRECTIVE_CONTROL:
      VisitDirective(DirectiveControl(directive));
      break;
    case BRIG_DIRECTIVE_LABEL:
      GenOp(AnyOperand(), op::label, symbols.function()->Label(directive));
      break;
    case BRIG_DIRECTIVE_PRAGMA:
      VisitDirective(DirectivePragma(directive));
      break;
    case BRIG_DIRECTIVE_VARIABLE:
      DeclareVariable(directive);
      break;
    case BRIG_DIRECTIVE_BLOCK_STRING:
      VisitDescription(BlockString(directive).string());
      break;
    default:
      break;
  }
}

// Code generators describe the kernel's arguments, each in a line like
// "pointer:data:i32:1:1:64:l:8:4:RW:0:0", where "l" is group memory.
void BrigTranslator::VisitDescription(std::string_view line) {
  constexpr std::string_view kArguments[] = {"value", "pointer", "image", "counter", "sema", "sampler"};
  constexpr int kMemoryField = 6;
  if (symbols.function() != kernel) return;
  const std::string_view kind = line.substr(0, line.find(':'));
  if (std::find(std::begin(kArguments), std::end(kArguments), kind) != std::end(kArguments)) {
    // Drops six fields, which leaves "l:8:4:RW:0:0" of the example. When no colon is left, `find`
    // gives npos, the minimum picks the last character instead, and the whole rest goes. An empty
    // line stays empty: size() - 1 wraps to npos, and the + 1 brings it back to 0.
    for (int i = 0; i < kMemoryField; ++i) line.remove_prefix(std::min(line.find(':'), line.size() - 1) + 1);
    pointsToGroup_.push_back(kind == "pointer" && line.substr(0, 2) == "l:");
  }
  // The closing line applies what was gathered, matching by position. If the numbers differ,
  // positions mean nothing and no argument is marked.
  if (kind != "ARGEND" || pointsToGroup_.size() != kernelDirective_.inArgCount()) return;
  uint32_t i = 0;
  ForEachInput(kernelDirective_, [&](DirectiveVariable argument) {
    symbols.scope()->Variable(argument)->isGroupPointer = pointsToGroup_[i++];
  });
}

// "unroll 4" behind a label speaks of the loop that begins there.
void BrigTranslator::VisitDirective(const DirectivePragma& pragma) {
  constexpr std::string_view kUnroll = "unroll ";
  const std::string_view text = pragma.name();
  SCInst* label = curBlock->insts.Last();
  uint32_t factor = 0;
  if (!kcl::startsWith(text, kUnroll) || !label || !label->Is(op::label)) return;
  // The factor stays 0 when there are no digits or the number doesn't fit, and the test below
  // drops it then. "unroll 40000" is above 32767 and is dropped as well, not clipped.
  std::from_chars(text.data() + kUnroll.size(), text.data() + text.size(), factor);
  if (factor > 0 && factor <= INT16_MAX) label->SetSrcImmed(1, factor);
}

void BrigTranslator::VisitDirective(const DirectiveControl& control) {
  ControlDirectivesManager& controls = symbols.function()->controls;
  uint32_t values[3] = {};
  // Grid and workgroup sizes take all three values; the other controls look at the first at most.
  for (uint32_t i = 0; i < 3; ++i) values[i] = DirectiveValue(control.values()[i]);
  switch (control.control()) {
    case BRIG_CONTROL_ENABLEBREAKEXCEPTIONS:
      return controls.SetEnableBreakExceptions(values[0]);
    case BRIG_CONTROL_ENABLEDETECTEXCEPTIONS:
      return controls.SetEnableDetectExceptions(values[0]);
    case BRIG_CONTROL_MAXDYNAMICGROUPSIZE:
      return controls.SetMaxDynamicGroupSize(values[0]);
    case BRIG_CONTROL_MAXFLATGRIDSIZE:
      return controls.SetMaxFlatGridSize(values[0]);
    case BRIG_CONTROL_MAXFLATWORKGROUPSIZE:
      return controls.SetMaxFlatWorkgroupSize(values[0]);
    case BRIG_CONTROL_REQUESTEDWORKGROUPSPERCU:
      return controls.SetRequestedWorkgroupsPerCu(values[0]);
    case BRIG_CONTROL_REQUIREDDIM:
      return controls.SetRequiredDim(values[0]);
    case BRIG_CONTROL_REQUIREDGRIDSIZE:
      return controls.SetRequiredGridSize(values[0], values[1], values[2]);
    case BRIG_CONTROL_REQUIREDWORKGROUPSIZE:
      return controls.SetRequiredWorkgroupSize(values[0], values[1], values[2]);
    case BRIG_CONTROL_REQUIRENOPARTIALWORKGROUPS:
      return controls.SetRequireNoPartialWorkgroups();
  }
}

// ---- instructions ----

namespace {

bool HandlesDenormals(BrigOpcode opcode) {
  switch (opcode) {
    case BRIG_OPCODE_ABS:
    case BRIG_OPCODE_ADD:
    case BRIG_OPCODE_CEIL:
    case BRIG_OPCODE_COPYSIGN:
    case BRIG_OPCODE_DIV:
    case BRIG_OPCODE_FLOOR:
    case BRIG_OPCODE_FMA:
    case BRIG_OPCODE_FRACT:
    case BRIG_OPCODE_MAX:
    case BRIG_OPCODE_MIN:
    case BRIG_OPCODE_MUL:
    case BRIG_OPCODE_MULHI:
    case BRIG_OPCODE_NEG:
    case BRIG_OPCODE_RINT:
    case BRIG_OPCODE_SQRT:
    case BRIG_OPCODE_SUB:
    case BRIG_OPCODE_TRUNC:
    case BRIG_OPCODE_CMP:
    case BRIG_OPCODE_CVT:
      return true;
    default:
      return false;
  }
}

FloatMode FloatModeOf(const Inst& inst) {
  if (!HandlesDenormals(inst.opcode())) return FloatMode::None;
  constexpr uint32_t kElement = BRIG_TYPE_PACK_32 - 1;  // the bits of a packed type that name its elements
  const auto modeOf = [](bool isFloat, bool flush) {
    return !isFloat ? FloatMode::None : flush ? FloatMode::Flush : FloatMode::Keep;
  };
  // Either type may make a comparison a float one: f32 operands with a b1 result count through the
  // source type.
  if (const InstCmp cmp = inst)
    return modeOf(isFloatType(cmp.type() & kElement) || isFloatType(cmp.sourceType() & kElement),
                  cmp.modifier().ftz());
  // Only the source decides: f32 to s32 has a mode, s32 to f32 has none.
  if (const InstCvt cvt = inst) return modeOf(isFloatType(cvt.sourceType()), cvt.modifier().ftz());
  if (const InstMod mod = inst) return modeOf(isFloatType(mod.type() & kElement), mod.modifier().ftz());
  // The remaining forms are read without an ftz modifier, so floats keep their denormals.
  return modeOf(isFloatType(inst.type()), false);
}

}  // namespace

void BrigTranslator::VisitInst(const Inst& inst) {
  curInstOffset = inst.brigOffset();
  floatMode = FloatModeOf(inst);
  const InstMod mod = inst;
  // The pack modifier decides, whatever the opcode. A packed type without one goes to the opcode's
  // handler.
  if (mod && mod.pack() != BRIG_PACK_NONE)
    GenPackedOperation(mod);
  else
    VisitInstruction(*this, inst);
  // Labels and other code emitted between instructions must not inherit this one's mode.
  floatMode = FloatMode::None;
}

}  // namespace sc
