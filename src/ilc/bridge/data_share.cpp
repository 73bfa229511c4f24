// The memory of a work-group.
#include "ilc/bridge/handlers.h"

namespace ilc {

using namespace sc;

namespace {

void SetOffset(SCInst* inst, const IRInst* from) {
  auto* access = inst->As<SCInstDataShare>();
  access->SetOffset(static_cast<uint32_t>(from->Data<LdsPayload>().offset));
}

// The address comes first, then one or two values. What is returned goes to all channels that are written,
// or, if it is wide, to pairs of them.
void Access(IRTranslator& t, const IRInst* inst) {
  const SCOpcode opcode = t.OpcodeOf(inst);
  const SCOpcodeInfo& info = SCOpcodeInfoTable::Get(opcode);
  const int count = inst->OperationInputs();
  SCSource sources[3] = {t.Read(inst, 1, t.FirstPosition(inst, 1)), 0, 0};
  const bool isWide = info.memReadWidth >= 8 || info.memWriteWidth >= 8;
  for (int i = 2; i <= count; ++i) {
    const int position = t.FirstPosition(inst, i);
    sources[i - 1] = isWide ? t.ReadWide(inst, i, position, 2) : t.Read(inst, i, position);
  }
  // The chip names the value to compare with first.
  const bool returns = inst->Is(Attr::LdsRead) || inst->Is(Attr::LdsReturn);
  SCInst* access =
      t.b.emit(opcode, returns ? SCREG_VTEMP : SCREG_UNKNOWN, sources, static_cast<uint32_t>(count));
  SetOffset(access, inst);
  inst->Is(Attr::LdsRead) ? t.order.Reads(access, MemoryLds) : t.order.Writes(access, MemoryLds);
  if (!returns) return;
  const bool isPair = access->Dst()->size == 8;
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) t.SetResult(inst, c, access, isPair ? c & 1 : 0);
}

constexpr Handler kRows[] = {
#define LDS(name) \
  { IrLDS##name, Access }
    LDS(Read),       LDS(Write),      LDS(Add),       LDS(Inc),       LDS(Dec),        LDS(Sub),
    LDS(RSub),       LDS(Min),        LDS(Max),       LDS(UMin),      LDS(UMax),       LDS(And),
    LDS(Or),         LDS(Xor),        LDS(Mskor),     LDS(Cmp),       LDS(ReadAdd),    LDS(ReadInc),
    LDS(ReadDec),    LDS(ReadSub),    LDS(ReadRSub),  LDS(ReadMin),   LDS(ReadMax),    LDS(ReadUMin),
    LDS(ReadUMax),   LDS(ReadAnd),    LDS(ReadOr),    LDS(ReadXor),   LDS(ReadMskor),  LDS(ReadXchg),
    LDS(CmpXchg),    LDS(ReadByte),   LDS(ReadShort), LDS(ReadUByte), LDS(ReadUShort), LDS(WriteByte),
    LDS(WriteShort), LDS(Read64),     LDS(Write64),   LDS(Add64),     LDS(Sub64),      LDS(RSub64),
    LDS(Inc64),      LDS(Dec64),      LDS(Min64),     LDS(Max64),     LDS(UMin64),     LDS(UMax64),
    LDS(And64),      LDS(Or64),       LDS(Xor64),     LDS(Mskor64),   LDS(Cmp64),      LDS(ReadAdd64),
    LDS(ReadSub64),  LDS(ReadRSub64), LDS(ReadInc64), LDS(ReadDec64), LDS(ReadMin64),  LDS(ReadMax64),
    LDS(ReadUMin64), LDS(ReadUMax64), LDS(ReadAnd64), LDS(ReadOr64),  LDS(ReadXor64),  LDS(ReadMskor64),
    LDS(ReadXchg64), LDS(CmpXchg64),
#undef LDS
};

}  // namespace

const Handlers kDataShareHandlers = kRows;

}  // namespace ilc
