// Lanes that read each other's values, and waves that wait for each other.
#include "ilc/il2ir/translator.h"

namespace ilc::il2ir {

using namespace kivil;

namespace {

// ---- lanes ----

// Words of modifiers have defaults where they are left out.
constexpr uint32_t kDefaultLanes = 1 << 8 | 31 << 12;

void ReadOther(Translator& t, const Statement& statement) {
  constexpr int32_t kRow = 1, kQuad = 6, kMask = 7;
  const uint32_t details = statement.primary.value_or(kDefaultLanes);
  const Value value = t.Read(statement, 0);
  t.WriteTo(statement.destinations[0], IrReadOther, [&](const Result& result) {
    IRInst* read = t.emit.Make(IrReadOther, result, {value});
    LanePayload& how = read->Data<LanePayload>();
    how.mode = static_cast<int32_t>(statement.field(26, 3));
    how.rowMask = 15 & ~(details & 15);
    how.bankMask = 15 & ~(details >> 4 & 15);
    how.bound = statement.field(29, 1);
    if (how.mode <= kRow) {
      how.pattern = static_cast<int32_t>(statement.field(24, 2));
      how.select = details >> 8 & 15;
    } else if (how.mode == kQuad) {
      how.select = static_cast<uint8_t>(statement.field(16, 8));
    } else if (how.mode == kMask) {
      how.pattern = static_cast<int32_t>(details >> 12 & 0xFFFF);
    }
    t.emit.Append(read);
  });
}

// The first source of the lane that the second one names. The third one serves lanes where the fourth isn't
// 0, and those that name a lane which isn't there, unless the instruction counts on the whole wave.
void ReceiveLane(Translator& t, const Statement& statement) {
  if (!t.declaresWaveSize) t.cfg->compiler->Error(sc::SCERR_WAVE_SIZE);
  const Value sources[] = {t.Read(statement, 0), t.Read(statement, 1).Channel(0), t.Read(statement, 2),
                           t.Read(statement, 3).Channel(0)};
  t.WriteTo(statement.destinations[0], IrReceiveLane, [&](const Result& result) {
    IRInst* receive = t.emit.Make(IrReceiveLane, result, sources, std::size(sources));
    receive->Data<LanePayload>().mode = static_cast<int32_t>(statement.field(16, 1));
    t.emit.Append(receive);
  });
}

// ---- semaphores ----

void DeclareSemaphore(Translator& t, const Statement& statement) {
  if (!t.semaphores.emplace(statement.field(16, 10), statement.field(26, 1)).second)
    t.Fail(sc::SCERR_BAD_PROGRAM, "a semaphore is declared twice");
}

void UseSemaphore(Translator& t, const Statement& statement) {
  const auto semaphore = t.semaphores.find(statement.field(16, 10));
  if (semaphore == t.semaphores.end()) t.Fail(sc::SCERR_BAD_PROGRAM, "a semaphore isn't declared");
  const Op op = statement.opcode == il_init_semaphore     ? GwsInit
                : statement.opcode == il_semaphore_signal ? GwsSemaV
                                                          : GwsSemaP;
  VRegInfo* memory = t.Register(RegGDS);
  IRInst* access = op == GwsInit ? t.emit.Make(op, memory, {}) : t.emit.Make(op, memory, {Value(memory)});
  GdsPayload& how = access->Data<GdsPayload>();
  how.counter = static_cast<int32_t>(semaphore->first);
  how.mode = semaphore->second;
  if (op == GwsInit) how.value = static_cast<int32_t>(statement.values[0]);
  t.chip.IsPDFamily() ? t.emit.Append(access) : t.flow.Barrier(access);
}

// Waves count in the order of their start.
void CountInOrder(Translator& t, const Statement& statement) {
  const Value value = t.ReadPlain(statement, 0).Channel(0), base = t.ReadPlain(statement, 1).Channel(0);
  t.WriteTo(statement.destinations[0], IrGdsOrderedCount, [&](const Result& result) {
    IRInst* access = t.emit.Make(IrGdsOrderedCount, result, {value, base});
    GdsPayload& how = access->Data<GdsPayload>();
    how.offset = static_cast<int32_t>(statement.field(16, 8));
    how.mode = static_cast<int32_t>(statement.field(24, 2));
    how.counter = static_cast<int32_t>(statement.field(26, 2));
    t.emit.Append(access);
  });
}

void DeclareWaiting(Translator& t, const Statement& statement) {
  t.waitingWorkItems = static_cast<int32_t>(statement.values[0]);
}

constexpr Handler kRows[] = {
    {il_ordered_count, CountInOrder},     {il_dcl_gws_thread_count, DeclareWaiting},
    {il_read_other, ReadOther},           {il_receivelane, ReceiveLane},
    {il_dcl_semaphore, DeclareSemaphore}, {il_init_semaphore, UseSemaphore},
    {il_semaphore_signal, UseSemaphore},  {il_semaphore_wait, UseSemaphore},
};

}  // namespace

const Handlers kLaneHandlers = kRows;

}  // namespace ilc::il2ir
