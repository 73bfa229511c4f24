/*
 * Builds the shader compiler's graph and shader description from a program in the IL compiler's
 * IR. TranslateToSC sets up the target, the graph and the description, which IRTranslator then
 * takes from the compiler, and Run does the work in a fixed order. Each instruction goes through a
 * table, indexed by operation, to a handler that appends code to the current block. Subroutines
 * get their frames before any block is translated; values that they use from outside become
 * arguments once the code stands. Records that only the translation needs lie in passArena, while
 * what later passes read lies in irArena.
 */
#include "ilc/bridge/translator.h"

#include <cassert>
#include <cstring>

#include "ilc/bridge/handlers.h"
#include "ilc/bridge/join_values.h"
#include "ilc/bridge/translate.h"
#include "ilc/ir/print.h"
#include "sc/ir/structure.h"
#include "sc/ir/subr_descriptor.h"

namespace ilc {

using namespace sc;

// ---- operations ----

namespace {

struct ScOps {
  static constexpr SCOpcode none = op::none;
  struct Row {
    Op op;
    SCOpcode opcode;
  };
};
constexpr ScOps::Row kScOps[] = {
#define CHIP_OP(name, flags, besides, selkCode, marbCode, quenCode, scName) {name, op::scName},
#include "ilc/opcodes/chip_ops.def"
};

// What serves each operation, made once.
struct OpRow {
  // Both fields keep these defaults where no table names the operation. A null run sends Translate
  // on to AccessDataShare or Alu, and op::none makes OpcodeOf end the compile.
  SCOpcode opcode = op::none;
  void (*run)(IRTranslator& t, const IRInst* inst) = nullptr;
};
struct OpRows {
  OpRows() {
    for (const ScOps::Row& row : kScOps) rows[row.op].opcode = row.opcode;
    // Handlers set only run, so an operation can have an opcode as well. Where two tables name the
    // same operation, the later one wins.
    for (const Handlers& handlers :
         {kAluHandlers, kLaneHandlers, kMemoryHandlers, kBufferHandlers, kImageHandlers, kDataShareHandlers,
          kConstantHandlers, kControlFlowHandlers, kPixelHandlers, kStageHandlers, kRingHandlers,
          kPatchHandlers})
      for (const Handler& handler : handlers) rows[handler.op].run = handler.run;
  }
  OpRow rows[kOpCount];
};
const OpRow& RowOf(Op op) {
  static const OpRows rows;
  return rows.rows[op];
}

}  // namespace

void IRTranslator::Unsupported(const IRInst* inst) {
  const std::string reason = std::string("The chip has no code for ") + inst->info->name;
  compiler->Fail(SCERR_UNSUPPORTED_INSTRUCTION, reason.c_str());
}

SCOpcode IRTranslator::Supported(SCOpcode opcode, const IRInst* inst) {
  if (opcode == op::none) Unsupported(inst);
  return opcode;
}

SCOpcode IRTranslator::OpcodeOf(const IRInst* inst) { return Supported(RowOf(inst->op()).opcode, inst); }

// ---- the program ----

IRTranslator::IRTranslator(CFG* il, const Streams* streams)
    : il(il),
      compiler(il->compiler),
      target(*compiler->target),
      graph(compiler->cfg),
      info(compiler->shaderInfo),
      b(compiler),
      blocks(il, graph),
      values(il, graph, blocks, b),
      inputs(il, graph, info, blocks),
      order(graph),
      streams(streams),
      exports(&compiler->passArena),
      quadReads(&compiler->passArena) {}

// The order matters. FrameSubroutines comes first because init_args must stand ahead of the
// translated code and because calls read the descriptors it makes. WriteExports waits until the
// blocks have been walked, as handlers collect the exports on the way. PassOutsideValues needs the
// ret_values that EndSubroutines adds, and it rewrites only the sources that exist when it runs.
void IRTranslator::Run() {
  FrameSubroutines();
  for (const Block* block : blocks.order()) Translate(block);
  if (!info->IsComputeShader()) WriteExports(*this);
  blocks.AppendTests();
  EndSubroutines();
  values.Finish();
  JoinValues(graph);
  PassOutsideValues();
  if (info->IsPixelShader()) WakeQuads(*this);
  order.Finish();
  JoinConstantLoads(graph);
  assert(!compiler->OptFlagIsOn(SCFLAG_INDUCTION) || LoopsLeaveByHeader(*graph));
}

void IRTranslator::Translate(const Block* block) {
  SCBlock* to = blocks.Of(block);
  b.AtEnd(to);
  for (const IRInst* inst : block->insts) {
    // Remembers the block's end before the handler runs, so that the walks back from the new end
    // stop after what was appended for this instruction. In a block that was empty this is null,
    // and they stop at its start.
    const SCInst* last = to->insts.Last();
    values.Begin(inst);
    // What the program's control flow needs stands in its blocks.
    const Payload payload = inst->info->shape.payload;
    if (const OpRow& row = RowOf(inst->op()); row.run)
      row.run(*this, inst);
    else if (payload == Payload::Lds || payload == Payload::Gds)
      AccessDataShare(*this, inst);
    else
      Alu(*this, inst);
    if (HasChosenResource(inst))
      for (SCInst* made = to->insts.Last(); made && made != last; made = made->Prev())
        made->Set(SCINST_INDEXED_RESOURCE, made->ResourceBuffer() || made->ResourceImage());
    if (inst->line < 0) continue;
    for (SCInst* made = to->insts.Last(); made && made != last; made = made->Prev())
      made->location = inst->line;
  }
  // The call goes behind the block's own instructions. Source 0 is the callee's entry and source 1
  // its descriptor, so arguments are appended from source 2 on. The 8 bytes of scalar temporary
  // that it defines match the return address that init_ret_addr defines in the callee.
  if (!block->IsCall()) return;
  const SCBlock* callee = blocks.Of(block->subroutine->entry);
  SCInst* call = b.run(op::call);
  call->SetDstRegWithSize(0, SCREG_STEMP, compiler->NewTemp(SCREG_STEMP), 8);
  call->SetSrcLabel(0, const_cast<SCBlock*>(callee));
  call->SetSrcSubrDescriptor(1, callee->region->AsFuncRegion()->subr);
  graph->AddToRootSet(call);
  values.SetCall(block, call);
}

// ---- subroutines ----

void IRTranslator::FrameSubroutines() {
  for (const Subroutine* subroutine : il->subroutines) {
    SCBlock* entry = blocks.Of(subroutine->entry);
    if (!entry) continue;
    SubrDescriptor* subr = graph->AppendNewSubrDescriptor();
    subr->kind = SCSUBR_FUNCTION;
    subr->returnAddress = {SCREG_UNKNOWN, 0, 8};
    entry->region->AsFuncRegion()->subr = subr;
    // The entry block has no translated code yet, so writing at its end puts this in front of the
    // body. It's made even if there turn out to be no arguments, as PassOutsideValues searches for
    // it without a check for the block's end.
    SCInst* arguments = b.AtEnd(entry).run(op::init_args);
    SCInst* address = b.run(op::init_ret_addr);
    address->SetDstRegWithSize(0, SCREG_STEMP, compiler->NewTemp(SCREG_STEMP), 8);
    graph->AddToRootSet(arguments);
    graph->AddToRootSet(address);
    values.SetArguments(subroutine, arguments);
  }
}

void IRTranslator::EndSubroutines() {
  for (const Subroutine* subroutine : il->subroutines) {
    SCBlock* exit = blocks.Of(subroutine->exit);
    if (!exit) continue;
    SCInst* results = b.AtEnd(exit).run(op::ret_values);
    results->SetDstRegWithSize(0, SCREG_UNKNOWN, 0, 4);
    graph->AddToRootSet(results);
    values.SetResults(subroutine, results);
  }
}

namespace {

// What a function knows a value as that is defined elsewhere.
struct PassedValue : SCOpndPhaseData {
  // One record per value is enough, as PassOutsideValues finishes a function before it starts the
  // next. When func differs, the record is overwritten.
  const FuncRegion* func;
  SCOperand* argument;
};

// Gives func its own operand for a value defined outside. The first request adds a destination to
// init_args and the value as a source to each call of func, so both lists grow in step; later
// requests from the same function get the same argument back. Parameters are read again in the
// function's header instead and don't burden the calls.
SCOperand* ArgumentFor(SCOperand* outside, const FuncRegion* func, SCInst* initArgs) {
  CompilerBase* compiler = func->header->cfg->compiler;
  auto* passed = outside->Data<PassedValue>();
  if (!passed) outside->phaseData = passed = compiler->passArena.New<PassedValue>();
  if (passed->func == func) return passed->argument;
  passed->func = func;
  if (outside->kind == SCIMP_PARAM) {
    // A parameter is no value, but names an input by its number.
    SCInst* parameter = SCBuilder(compiler).AfterPhis(func->header).run(op::sys_input);
    parameter->SetDstRegWithSize(0, SCIMP_PARAM, outside->num, 4);
    return passed->argument = parameter->Dst();
  }
  passed->argument = SCBuilder(compiler).add(initArgs, outside->kind, outside->size);
  for (SCBlock* caller : func->callSites) {
    SCInst* call = caller->GetCFInst();
    call->SetSrcOperand(call->NumSrcs(), outside);
  }
  return passed->argument;
}

}  // namespace

// Descriptors and the like are defined in the main program. Callees come first, as callers hand on what these
// need.
void IRTranslator::PassOutsideValues() {
  // Say main defines v and calls f, f calls g, and g uses v. In g's turn v becomes an argument of
  // g, and the call in f gets v as a source. In f's turn that source is itself found to come from
  // outside, so v becomes an argument of f and the call in main gets it. In the other order f
  // would be done before its call needed v.
  for (FuncRegion* func : graph->functions.Reversed()) {
    if (func->isMain) continue;
    SCInst* initArgs = func->header->insts.First();
    while (!initArgs->Is(op::init_args)) initArgs = initArgs->Next();
    SCInst* retValues = nullptr;
    for (SCBlock* block = func->header; block != func->exit->Next(); block = block->Next()) {
      for (SCInst* inst : block->insts) {
        if (inst->Is(op::ret_values)) retValues = inst;
        for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
          const SCInst* def = inst->GetSrcDef(i);
          // Sources without a definition stay as they are, and so do those that the function
          // defines itself.
          if (!def || def->block->GetOwningFunc() == func) continue;
          inst->ReplaceSrcOperand(i, ArgumentFor(inst->GetSrcOperand(i), func, initArgs));
        }
      }
    }
    for (const SCOperand* argument : initArgs->Dsts())
      func->subr->arguments.push_back({SCREG_UNKNOWN, 0, argument->size});
    for (const SCInst::src_desc& result : retValues->Srcs())
      func->subr->results.push_back({SCREG_UNKNOWN, 0, result.size});
    // Gives init_args a destination even when nothing is passed. This must follow the loop over
    // its destinations, or the descriptor would list an argument that no call hands over.
    if (initArgs->NumDsts() == 0) initArgs->SetDstRegWithSize(0, SCREG_UNKNOWN, 0, 4);
  }
  // The records lie in passArena, which is released after the translation, and a later user of
  // phaseData would take them for its own.
  for (SCBlock* block : graph->blocks)
    for (SCInst* inst : block->insts)
      for (SCOperand* dst : inst->Dsts())
        if (dst) dst->phaseData = nullptr;
}

// ---- the way in ----

namespace {

SCShaderInfo* NewShaderInfo(const CFG* cfg) {
  CompilerBase* compiler = cfg->compiler;
  switch (cfg->shaderType) {
    case ShaderType::Vertex:
      return compiler->irArena.New<SCShaderInfoVS>(compiler);
    case ShaderType::Pixel:
      return compiler->irArena.New<SCShaderInfoPS>(compiler);
    case ShaderType::Geometry:
      return compiler->irArena.New<SCShaderInfoGS>(compiler);
    case ShaderType::Hull:
      return compiler->irArena.New<SCShaderInfoHS>(compiler);
    case ShaderType::Domain:
      return compiler->irArena.New<SCShaderInfoDS>(compiler);
    case ShaderType::Compute:
      return compiler->irArena.New<SCShaderInfoCS>(compiler);
    default:
      compiler->Fail(SCERR_UNSUPPORTED_INSTRUCTION, "programs of this stage can't be translated");
  }
}

// What the record says of the vertices that a program makes.
const Streams* DescribeVertices(const CFG* cfg, SCShaderInfoGS* info) {
  const GeometryInfo& geometry = cfg->geometry;
  const SCClientCompileState& client = info->client();
  const auto* streams = info->compiler->irArena.New<Streams>(
      cfg, Streams::Client{info->GSStreamIOEnabled(), client.streamDcls, info->GetNumStreamDcls(),
                           client.rasterizerMultiStream, client.rasterizerStream});
  constexpr int32_t kPatches = 5;
  // Topologies from 5 up are patches and leave inputPrimitive as it was.
  if (geometry.inputTopology < kPatches)
    info->inputPrimitive = static_cast<SCShaderInfoGS::InputPrimitive>(geometry.inputTopology);
  info->maxOutputVertices = static_cast<uint32_t>(geometry.maxVertices);
  info->instanceCount = static_cast<uint32_t>(std::max(0, geometry.instances));
  info->severalStreams = geometry.declaresStreams;
  info->rasterizerStream = streams->Drawn();
  info->highestOutputSlot = -1;
  for (int32_t i = 0; i < Streams::kCount; ++i) {
    // The & 3 keeps the index within the four entries: topology 2 gives 2, while 3 gives 0, as 0
    // does.
    constexpr uint32_t kPrimitives[] = {0, 1, 2, 0};
    info->streams[i].primitiveType = kPrimitives[geometry.topology[i] & 3];
    if (geometry.streams >> i & 1 && streams->IsWanted(i)) info->activeStreams |= 1u << i;
  }
  for (const StreamOutput& output : geometry.outputs) {
    if (!streams->Has(output.stream, output.slot)) continue;
    _SC_PD_SHADERDCL dcl = {};
    dcl.usage = UsageOf(output.semantic);
    dcl.usageIndex = output.semantic.usageIndex;
    dcl.parameter = static_cast<uint32_t>(output.slot);
    dcl.mask = output.channels;
    dcl.valid = true;
    SCShaderInfoGS::Stream& stream = info->streams[output.stream];
    info->SetOutputSlotForStream(static_cast<uint32_t>(output.stream), dcl.parameter);
    // If the program declares no streams, each output kept gets its usage recorded; otherwise only
    // those of the drawn stream do.
    if (!geometry.declaresStreams || streams->IsDrawn(output.stream))
      info->SetInterpUsage(dcl.parameter, dcl);
    if (stream.dclCount == std::size(stream.dcls))
      info->compiler->Fail(SCERR_BAD_PROGRAM, "a stream has too many outputs");
    stream.dcls[stream.dclCount++] = dcl;
  }
  return streams;
}

void DescribePatches(const TessellationInfo& tessellation, SCShaderInfoHS* info) {
  const auto inputs = static_cast<uint32_t>(tessellation.inputPoints),
             outputs = static_cast<uint32_t>(tessellation.outputPoints);
  const uint32_t words[] = {inputs,
                            outputs,
                            static_cast<uint32_t>(tessellation.constantSlots),
                            16 * static_cast<uint32_t>(tessellation.pointSlots),
                            static_cast<uint32_t>(tessellation.threads),
                            static_cast<uint32_t>(tessellation.domain),
                            static_cast<uint32_t>(tessellation.partitioning),
                            static_cast<uint32_t>(tessellation.outputTopology)};
  std::copy(std::begin(words), std::end(words), info->tessellation);
  // Entries 0 to 7 are whole numbers; this one holds the float's bits unconverted, so 64.0 is
  // stored as 0x42800000.
  std::memcpy(&info->tessellation[8], &tessellation.maxFactor, sizeof(float));
}

// What the peephole pass would save them isn't worth its time.
bool IsSmall(const CFG* cfg) {
  constexpr int kMostInPixels = 4, kMostInVertices = 19;
  const bool isPixel = cfg->shaderType == ShaderType::Pixel;
  if (!isPixel && cfg->shaderType != ShaderType::Vertex) return false;
  // Each ALU instruction takes one off. A pixel program with 4 ends at 0 and is small; a fifth
  // makes it -1. A single branch or loop rules a program out, whatever its size.
  int left = isPixel ? kMostInPixels : kMostInVertices;
  for (const Block* block : cfg->blocks) {
    if (block->IsIfHeader() || block->IsLoopHeader()) return false;
    for (const IRInst* inst : block->insts) left -= inst->Is(Attr::Alu);
  }
  return left >= 0;
}

}  // namespace

void TranslateToSC(CFG* cfg) {
  CompilerBase* compiler = cfg->compiler;
  if (FactsOf(compiler->targetChip).generation != SCGEN_PD) compiler->Error(SCERR_UNKNOWN_CHIP);
  // The translator's constructor dereferences the target and copies the pointers to the graph and
  // the description, so all three must be set before it is made.
  compiler->target = compiler->irArena.New<TargetInfo>(compiler);
  compiler->cfg = compiler->irArena.New<SCCFG>(compiler);
  SCShaderInfo* info = compiler->shaderInfo = NewShaderInfo(cfg);
  const ComputeInfo& compute = cfg->compute;
  std::copy_n(compute.groupSize, 3, info->workgroupSize);
  if (compute.groupSize[0] == 0) info->workgroupSize[0] = static_cast<uint32_t>(compute.flatGroupSize);
  compiler->maxGroupSize = info->GetMaxThreadGroupSize();
  info->ldsByteSize = static_cast<uint32_t>(compute.ldsBytes);
  info->gdsByteSize = static_cast<uint32_t>(compute.gdsBytes);
  info->dx10Clamp = true;
  info->flatPtr32 = compute.addressesHave32Bits;

  const Streams* streams =
      info->IsGeomShader() ? DescribeVertices(cfg, static_cast<SCShaderInfoGS*>(info)) : nullptr;
  if (info->IsPixelShader()) static_cast<SCShaderInfoPS*>(info)->earlyDepth = cfg->earlyDepth;
  if (info->IsHullShader()) DescribePatches(cfg->tessellation, static_cast<SCShaderInfoHS*>(info));
  IRTranslator(cfg, streams).Run();
  if (compiler->OptFlagIsOn(SCFLAG_SKIP_PEEPHOLE_IN_SMALL) && IsSmall(cfg))
    compiler->ResetOptFlag(SCFLAG_PEEPHOLE);
  // Must come after Run: the translator's exports and quadReads lie in this arena too. The
  // description and the streams come from irArena and aren't touched.
  compiler->passArena.ReleaseInternal();
}

}  // namespace ilc
