// What the client gets of an assembled program.
#include <algorithm>
#include <cmath>

#include "ilc/asm/records.h"
#include "ilc/chip/older/target.h"
#include "sc/core/client_shaders.h"

namespace ilc {
namespace {

float PackingOf(const AssembledProgram& program) {
  float groups = 0, operations = 0;
  for (int i = 0; i < 5; ++i) {
    const auto count = static_cast<float>(program.groupsBySize[i]);
    groups += count;
    operations += count * static_cast<float>(i + 1);
  }
  return groups == 0 ? 0 : operations / groups;
}

// How much the chip should slow down: programs that keep the ALU full draw the most power.
struct ThrottleFactors {
  float otherTolerance;  // of fewer fetches than the balance wants
  float density;         // instructions in each clause
  float densitySlope;
};

float ThrottleRate(const AssembledProgram& program, Generation generation) {
  constexpr float kLevels = 5, kThreshold = 0.8f, kTolerance = 0.2f, kDivisor = 4, kDensest = 16;
  constexpr uint32_t kLeastFetches = 2, kLeastInsts = 8;
  const ThrottleFactors factors =
      generation >= Generation::Marb ? ThrottleFactors{1.3f, 5, 1} : ThrottleFactors{0.75f, 6, 2};
  const float rate = PackingOf(program);
  if (!(rate / kLevels > kThreshold) || program.fetches < kLeastFetches || program.aluInsts < kLeastInsts)
    return 0;
  const auto insts = static_cast<float>(program.aluInsts), clauses = static_cast<float>(program.aluClauses);
  const float balance = 1 - insts / static_cast<float>(program.fetches) / kDivisor;
  const float tolerance = balance >= 0 ? kTolerance : factors.otherTolerance;
  const float densest = std::min(kDensest, factors.density + factors.densitySlope * clauses);
  if (!(tolerance > std::fabs(balance) && insts / clauses > densest)) return 0;
  return (rate - kThreshold * kLevels) / (kLevels - kThreshold * kLevels) *
         ((tolerance - std::fabs(balance)) / tolerance);
}

void DescribeCode(const AssembledProgram& program, const CFG* cfg, _SC_DOVR_HWSHADER* record) {
  constexpr uint32_t kWord = 8;
  const CodeImage& code = program.code;
  record->CodeLen = static_cast<uint32_t>(code.words.size() * sizeof(uint32_t));
  record->MaxScratchRegsNeeded = static_cast<uint32_t>(program.scratchRegisters);
  record->PGM_END_CF = code.flowEnd / kWord;
  record->PGM_END_ALU = code.aluEnd / kWord;
  record->PGM_END_FETCH = code.fetchEnd / kWord;
  record->AluPacking = PackingOf(program);
  record->AluClauses = program.aluClauses;
  record->powerThrottleRate = ThrottleRate(program, cfg->chip->facts.generation);
  record->cachedResourceConstMask |= program.cachedUavs;
  if (program.samplesLevels) record->usesSampleL = 1;

  SingleShaderStats& statistics = record->head.statistics;
  statistics = {};
  statistics.instructions = program.flowWords + program.aluInsts + program.fetches;
  statistics.vectorRegisters = static_cast<uint32_t>(program.registers);
  statistics.clauseRegisters = static_cast<uint32_t>(program.clauseRegisters);
  statistics.GprPoolSize = cfg->chip->Registers(cfg).temps;
  statistics.vectorAlu = program.aluInsts;
  statistics.vectorMemory = program.fetches;
  statistics.fetchedConstBuffers = program.fetchedBuffers;
  statistics.cachedConstBuffers = program.cachedBuffers;
}

void SetConstants(const AssembledProgram& program, const CFG* cfg, _SC_HWSHADER* record) {
  record->internalConstantCounts[static_cast<size_t>(sc::ConstantKind::Int)] = 0;
  const auto add = [&](int32_t number, uint32_t component) {
    SCInternalConstant* constant =
        sc::AppendConstant(sc::ConstantKind::Int, static_cast<uint32_t>(number), component, record);
    // A loop whose number of turns the client doesn't hear of would run as it likes.
    if (!constant) cfg->compiler->Error(sc::SCERR_NO_CONSTANT);
    return constant;
  };
  for (const AssembledProgram::LoopConstant& loop : program.loopConstants) {
    const int32_t values[] = {loop.count, loop.first, loop.step};
    for (uint32_t component = 0; component < 3; ++component)
      add(loop.number, component)->value = static_cast<uint32_t>(values[component]);
  }
  // Placed integers have a source, the program's constant, in place of a value.
  if (!program.placedIntegers.empty()) record->iConstantUsage = {};
  for (const AssembledProgram::PlacedInteger& placed : program.placedIntegers) {
    record->iConstantUsage.words[0] |= 1u << placed.number;
    for (uint32_t component = 0; component < 3; ++component) {
      SCInternalConstant* constant = add(placed.number, component);
      constant->sourceType = RegI;
      constant->sourceNumber = static_cast<uint32_t>(placed.name);
    }
  }
}

// The client makes a buffer of the constants that lie in the program.
void SetOwnConstants(const CFG* cfg, _SC_HWSHADER* record) {
  const sc::Vector<uint32_t>& constants = cfg->immediateBuffer;
  record->tablesSize = constants.size() * static_cast<uint32_t>(sizeof(uint32_t));
  void* table = cfg->compiler->VessaClientBuffer(record->tablesSize);
  if (!table) cfg->compiler->Fail(sc::SCERR_BAD_PROGRAM, "the client can't keep the program's constants");
  std::copy(constants.begin(), constants.end(), static_cast<uint32_t*>(table));
  record->tables = table;
}

uint32_t CountGroups(const ComputeInfo& compute) {
  return static_cast<uint32_t>(compute.gridSize[0]) * static_cast<uint32_t>(compute.gridSize[1]) *
         static_cast<uint32_t>(compute.gridSize[2]);
}

void Describe(const AssembledProgram& program, const CFG* cfg, _SC_DOVR_HWSHADER_CS* record) {
  record->common.head.recordSize = sizeof *record;
  record->SQ_PGM_RESOURCES = ResourcesOf(program, cfg);
  record->hasSlowSetup = cfg->compute.readsThreeIds ||
                         (!cfg->compute.readsOneId && cfg->compiler->OptFlagIsOn(sc::SCFLAG_THREE_IDS));
  record->NumThreadPerGroup = static_cast<uint32_t>(cfg->compute.flatGroupSize);
  record->TotalNumThreadGroup = CountGroups(cfg->compute);
  const int32_t groups = GroupsPerSimd(cfg, program.registers);
  record->NumWavefrontPerSIMD = static_cast<uint32_t>(WavesOf(cfg) * groups);
  record->SetBufferForNumGroup = program.readsGridSize;
  record->NumSharedGprUser = static_cast<uint32_t>(cfg->compute.sharedRegisters);
  record->NumSharedGprTotal =
      record->NumSharedGprUser + (cfg->compute.hasBarrier ? static_cast<uint32_t>(groups) : 0);
  record->IsMaxNumWavePerSIMD = cfg->compute.hasBarrier || cfg->compute.ldsBytesPerThread != 0;
}

void Describe(const AssembledProgram& program, const CFG* cfg, _SC_MARB_HWSHADER_CS* record) {
  const ComputeInfo& compute = cfg->compute;
  record->common.head.recordSize = sizeof *record;
  record->SQ_PGM_RESOURCES = ResourcesOf(program, cfg);
  record->SQ_PGM_RESOURCES_2 = FloatModesOf(cfg);
  record->SQ_LDS_ALLOC = static_cast<uint32_t>(compute.ldsBytes / 4) | static_cast<uint32_t>(WavesOf(cfg))
                                                                           << 14;
  record->NumThreadPerGroupFlattened = static_cast<uint32_t>(compute.flatGroupSize);
  record->NumThreadPerGroup_x = static_cast<uint32_t>(compute.groupSize[0]);
  record->NumThreadPerGroup_y = static_cast<uint32_t>(compute.groupSize[1]);
  record->NumThreadPerGroup_z = static_cast<uint32_t>(compute.groupSize[2]);
  record->TotalNumThreadGroup = CountGroups(compute);
  record->SetBufferForNumGroup = program.readsGridSize;
  record->NumGDSBytes = static_cast<uint32_t>(compute.gdsBytes);
  DescribeUavs(program, cfg, &record->uavs);
}

// Only the first generations' records have it.
uint32_t* AliasMatrixOf(_SC_HWSHADER* record, ShaderType type) {
  switch (type) {
    case ShaderType::Compute:
      return reinterpret_cast<_SC_DOVR_HWSHADER_CS*>(record)->cbAliasMatrix;
    case ShaderType::Pixel:
      return reinterpret_cast<_SC_DOVR_HWSHADER_PS*>(record)->cbAliasMatrix;
    case ShaderType::Geometry:
      return reinterpret_cast<_SC_DOVR_HWSHADER_GS*>(record)->cbAliasMatrix;
    default:
      return reinterpret_cast<_SC_DOVR_HWSHADER_VS*>(record)->cbAliasMatrix;
  }
}

}  // namespace

uint32_t ResourcesOf(const AssembledProgram& program, const CFG* cfg) {
  const int32_t perEntry = cfg->chip->facts.groups.stackUnitsPerEntry;
  const int32_t entries = (program.stackUnits + perEntry - 1) / perEntry;
  return static_cast<uint32_t>(program.registers & 0xFF) | static_cast<uint32_t>(entries & 0xFF) << 8;
}

// Which results keep denormals.
uint32_t FloatModesOf(const CFG* cfg) {
  constexpr uint32_t kFloats = 0x30, kDoubles = 0xC0;
  const sc::CompilerBase& compiler = *cfg->compiler;
  return (compiler.OptFlagIsOn(sc::SCFLAG_KEEP_DENORMALS_F32) ? kFloats : 0) |
         (cfg->keepsDoubleDenormals ? kDoubles : 0);
}

void DescribeUavs(const AssembledProgram& program, const CFG* cfg, SCMarbUavs* uavs) {
  const auto places = [&](int group) { return static_cast<uint32_t>(program.returnPlaces[group]); };
  if (cfg->compiler->OptFlagIsOn(sc::SCFLAG_GLOBAL_RETURN_BUFFER)) {
    uavs->GlobalRtnBufSlot = places(0);
    uavs->GlobalRtnBufSlotShort = places(1);
    uavs->GlobalRtnBufSlotByte = places(2);
  } else {
    for (uint32_t i = 0; i < std::size(uavs->UavRtnBufInfoTbl); ++i) {
      const uav_info& uav = cfg->uavs[i];
      const bool isUsed = program.returningUavs >> i & 1;
      SCUavReturnBuffer& buffer = uavs->UavRtnBufInfoTbl[i];
      buffer.stride =
          isUsed ? *std::max_element(program.returnPlaces, std::end(program.returnPlaces)) & 0xFF : 0;
      if (!isUsed) continue;
      buffer.isTypedUav = uav.kind == uav_info::Typed;
      buffer.dataType = uav.format & 15;
    }
  }
  uavs->RatOpIsUsed = program.uavs;
  uavs->RatAtomicOpIsUsed = program.atomicUavs;
}

void OutputProgram(const AssembledProgram& program, CFG* cfg, _SC_HWSHADER* record) {
  auto* common = reinterpret_cast<_SC_DOVR_HWSHADER*>(record);
  SetConstants(program, cfg, record);
  record->tables = nullptr;
  record->tablesSize = 0;
  if (program.readsOwnConstants) SetOwnConstants(cfg, record);
  const std::vector<uint32_t>& words = program.code.words;
  void* code = cfg->compiler->VessaCodeBuffer(static_cast<uint32_t>(words.size() * sizeof(uint32_t)),
                                              const_cast<void**>(&common->code));
  std::copy(words.begin(), words.end(), static_cast<uint32_t*>(code));
  DescribeCode(program, cfg, common);
  if (cfg->chip->facts.generation < Generation::Marb)
    std::copy(std::begin(program.meetingBuffers), std::end(program.meetingBuffers),
              AliasMatrixOf(record, cfg->shaderType));
  if (cfg->shaderType != ShaderType::Compute) return DescribeStage(program, cfg, record);
  if (cfg->chip->facts.generation >= Generation::Marb)
    Describe(program, cfg, reinterpret_cast<_SC_MARB_HWSHADER_CS*>(record));
  else
    Describe(program, cfg, reinterpret_cast<_SC_DOVR_HWSHADER_CS*>(record));
}

}  // namespace ilc
