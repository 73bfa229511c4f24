// Walks the control flow of a program and lists it. The main program comes first; behind its end lie the
// subroutines that it calls.
#include "sc/dump/older/disassemble.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "sc/dump/older/listing.h"

namespace sc::older {
namespace {

// Goes through the control-flow words in order, one ListNext at a time, which sorts each word by
// encoding and hands it to ListAlu, ListExport or ListPlain. These report back through the
// members: whether the end is reached, which subroutine lies farthest, which writes lack a mark. A
// result of false stops the walk at once. An object serves for one Run, as nothing is reset.
class Walk {
 public:
  Walk(const DumpOutput& out, const ChipFacts& chip, const CodeToList& code, CodeStatistics* statistics)
      : list_(out, chip, code, statistics), text_(list_.text) {}

  bool Run();

 private:
  bool ListNext();
  bool ListSubroutines();
  bool CheckMarks();
  void CountGroups();
  void Indent(int levels);

  bool ListPlain(const CodeWord& word);
  bool ListInst(const CodeWord& word, const CfInst& inst);
  bool ListAlu(const CodeWord& word);
  bool ListExport(const CodeWord& word);

  void ListNop(const CfInst& inst);
  void ListStackInst(const CfInst& inst);
  void ListJump(const CfInst& inst);
  void ListLoop(const CfInst& inst);
  void ListEmit(const CfInst& inst);
  void ListWaitAck(const CfInst& inst);
  void ListJumpTable(const CodeWord& word);
  void ListWaveSync(const CodeWord& word);
  bool ListPlainExport(const CfExport& inst);
  bool ListMemoryExport(const CfExport& inst);
  bool ListRat(const CfExport& inst);
  void ListBuffer(const CfExport& inst);
  void NoteMark(const CfExport& inst);

  // A barrier is the usual case, so only its absence is listed.
  void PrintNoBarrier(bool barrier) {
    if (!barrier) text_.Print("NO_BARRIER ");
  }

  // Must stay above text_, which refers to a part of it and is initialized after it.
  Listing list_;
  LineWriter& text_;
  // Only ListNext moves it on; clauses don't. After the walk it is the number of control-flow
  // words.
  uint32_t next_ = 0;  // number of the next word
  int indentLevel_ = 0;
  // The highest target of the calls listed so far, -1 without any. It has 64 bits to hold both -1
  // and any address.
  int64_t lastCallTarget_ = -1;
  bool isAtEnd_ = false;
  // Set by each RETURN; ListSubroutines clears it before it waits for one.
  bool hasReturned_ = false;
  std::optional<CfAlu> extension_;  // waits for its clause

  // By the type of the export, 0 to 2.
  bool hasLastExport_[3] = {};  // of pixels, positions, parameters
  // This and the two below are only collected during the walk; CheckMarks judges them at the end,
  // since a read may come after the write.
  bool hasUnmarkedWrite_ = false;
  bool hasUnmarkedScratchWrite_ = false;
  bool hasUnmarkedAckWrite_ = false;
};

// ---- the way through the program ----

bool Walk::Run() {
  const CodeToList& code = list_.code;
  text_.EndLine();
  text_.EndLine(Format("%s; --------  Disassembly --------------------", code.name ? code.name : ""));
  while (!isAtEnd_)
    if (!ListNext()) return false;
  if (!ListSubroutines()) return false;
  // Before CheckMarks, so that the statistics are filled even if a mark is missing.
  CountGroups();
  return CheckMarks();
}

bool Walk::ListNext() {
  // Widened before the multiplication: word 0x20000000 lies at byte 2^32, which would wrap to 0 in
  // 32 bits.
  const uint64_t offset = uint64_t{next_} * 8;
  if (!list_.program.Has(offset, 8)) {
    list_.Report("Error: The program has no end.");
    return false;
  }
  // The number of the word being listed, while next_ already points behind it.
  list_.cfNumber = next_++;
  const CodeWord word = list_.program.CodeAt(offset);
  const CfEncoding encoding = EncodingOf(word);
  // An ALU word must leave before the check below, because it is the one that may use a waiting
  // extension.
  if (encoding == CfEncoding::Alu) return ListAlu(word);
  if (extension_) list_.Report("ERROR: extended alu cf is not completed\n");
  // Dropped after the report, so that it can't reach a later clause. The walk goes on.
  extension_.reset();
  return encoding == CfEncoding::Export ? ListExport(word) : ListPlain(word);
}

bool Walk::ListSubroutines() {
  // Say the main program ends at word 9 and calls 12 and 20. Words 10 to 19 are listed on the way
  // to 20, then everything up to the next RETURN. If that part calls 30, the target grows and the
  // loop runs again; targets below next_ are already listed.
  while (lastCallTarget_ >= next_) {
    const int64_t target = lastCallTarget_;
    while (next_ < target)
      if (!ListNext()) return false;
    // Subroutines passed on the way have set it with their own returns.
    hasReturned_ = false;
    while (!hasReturned_)
      if (!ListNext()) return false;
  }
  return true;
}

void Walk::CountGroups() {
  uint32_t slots = 0;
  // Entry n counts the groups with more than n slots, so the sum is the number of slots and entry
  // 0 that of groups. Groups of 5 and 3 slots give 2, 2, 2, 1, 1: 8 slots in 2 groups, a packing
  // of 4.
  for (const uint32_t groups : list_.groupsBySlots) slots += groups;
  const uint32_t groups = list_.groupsBySlots[0];
  // A program without arithmetic gets 0 instead of a division by zero.
  list_.statistics.aluPacking = groups ? static_cast<float>(slots) / static_cast<float>(groups) : 0;
  list_.statistics.cfCount = next_;
}

// Who reads memory that the shader writes must wait for the writes, so these ask for an acknowledgement.
bool Walk::CheckMarks() {
  // Older chips have no mark, so there the flags are set by ordinary writes and mean nothing.
  if (!list_.IsMarbOrLater()) return true;
  // Only the first that applies is reported. Plain unmarked writes matter just if the shader also
  // reads memory; the other two are errors by themselves.
  const char* error =
      list_.readsMemory && hasUnmarkedWrite_
          ? "ERROR: Shader reads uav or scatter, missing setting MARK bit on scatter or uav writes "
      : hasUnmarkedScratchWrite_ ? "ERROR: Missing setting MARK bit on scratch writes "
      : hasUnmarkedAckWrite_     ? "ERROR: Missing setting MARK bit on ack'ed writes "
                                 : nullptr;
  if (!error) return true;
  list_.Report(Format("%s\n", error));
  return false;
}

void Walk::Indent(int levels) {
  constexpr int kWidth = 4;
  constexpr int kMostBlanks = 254;
  // An end of a loop without a start leaves the level at 0 instead of below.
  indentLevel_ = std::max(indentLevel_ + levels, 0);
  // Only the blanks are limited, not the level: level 64 gives 254 instead of 256, and leaving the
  // loops still counts back correctly.
  list_.indent.assign(std::min(indentLevel_ * kWidth, kMostBlanks), ' ');
}

// ---- words without a clause ----

bool Walk::ListPlain(const CodeWord& word) {
  const CfInst inst = DecodeCf(word, list_.chip.generation);
  if (inst.hasUnknownOp) list_.Report("ERROR: ConvertCfRawBitsToCfNormalStruct - invalid cf inst\n");
  isAtEnd_ |= inst.endOfProgram;
  // The result is kept until the end mark is printed, so that END_OF_PROGRAM follows the
  // instruction's own lines even if they failed.
  const bool goesOn = ListInst(word, inst);
  if (inst.endOfProgram) text_.EndLine("END_OF_PROGRAM");
  return goesOn;
}

bool Walk::ListInst(const CodeWord& word, const CfInst& inst) {
  // Only clauses can stop the walk, as their words may fail to be listed. All else returns true at
  // the bottom.
  switch (inst.op) {
    case CfOp::NOP:
      ListNop(inst);
      break;
    case CfOp::TEX:
    case CfOp::TC:
      return ListTexClause(list_, inst);
    case CfOp::VTX:
    case CfOp::VC:
    case CfOp::VTX_TC:
      return ListVtxClause(list_, inst);
    case CfOp::GDS:
      return ListGdsClause(list_, inst);
    case CfOp::LOOP_START:
    case CfOp::LOOP_END:
    case CfOp::LOOP_START_DX10:
    case CfOp::LOOP_START_NO_AL:
    case CfOp::LOOP_CONTINUE:
    case CfOp::LOOP_BREAK:
      ListLoop(inst);
      break;
    case CfOp::JUMP:
    case CfOp::ELSE:
    case CfOp::CALL:
    case CfOp::CALL_FS:
    case CfOp::RETURN:
      ListJump(inst);
      break;
    case CfOp::PUSH:
    case CfOp::PUSH_ELSE:
    case CfOp::POP:
    case CfOp::KILL:
    case CfOp::END_GM:
      ListStackInst(inst);
      break;
    case CfOp::EMIT_VERTEX:
    case CfOp::EMIT_CUT_VERTEX:
    case CfOp::CUT_VERTEX:
      ListEmit(inst);
      break;
    case CfOp::WAIT_ACK:
      ListWaitAck(inst);
      break;
    // This and the wave sync get the raw word, because they have fields that CfInst lacks.
    case CfOp::JUMPTABLE:
      ListJumpTable(word);
      break;
    case CfOp::GLOBAL_WAVE_SYNC:
      ListWaveSync(word);
      break;
    // Other opcodes leave no line, but the walk continues behind them.
    default:
      break;
  }
  return true;
}

void Walk::ListNop(const CfInst& inst) {
  list_.StartCfLine();
  text_.Print("NOP ");
  PrintNoBarrier(inst.barrier);
  text_.EndLine();
}

void Walk::ListStackInst(const CfInst& inst) {
  // ListInst sends five opcodes here; what is none of these four is END_GM.
  const bool isPush = inst.op == CfOp::PUSH;
  const bool isPushElse = inst.op == CfOp::PUSH_ELSE;
  const bool isPop = inst.op == CfOp::POP;
  const bool isKill = inst.op == CfOp::KILL;
  list_.StartCfLine();
  if (isPop)
    text_.Print("POP (%d) ", inst.popCount);
  else
    text_.Print(isPush ? "PUSH " : isPushElse ? "PUSH_ELSE " : isKill ? "KILL " : "END ");
  // The condition is printed by the test itself, so the order matters: for POP and END it must not
  // be called at all. The constant follows only if PrintCondition returns true.
  if ((isPush || isPushElse || isKill) && list_.PrintCondition(inst.cond))
    text_.Print(" CF_CONST(%d) ", inst.constant);
  if (isPush || isPushElse || isPop) text_.Print("ADDR(%u) ", inst.addr);
  if (isPush && inst.popCount) text_.Print("POP_CNT(%d) ", inst.popCount);
  if (isPush && inst.validPixelMode) text_.Print("VPM ");
  text_.EndLine();
}

void Walk::ListJump(const CfInst& inst) {
  list_.StartCfLine();
  switch (inst.op) {
    case CfOp::JUMP:
      text_.Print(inst.cond != Condition::None ? "CJUMP " : "JUMP ");
      break;
    case CfOp::ELSE:
      text_.Print("ELSE");
      break;
    case CfOp::CALL:
      text_.Print("CALL CALL_COUNT(%d) ", inst.callCount);
      // The farthest target is enough, since ListSubroutines lists all that lies before it.
      lastCallTarget_ = std::max<int64_t>(lastCallTarget_, inst.addr);
      break;
    case CfOp::CALL_FS:
      text_.Print("CALL_FS");
      break;
    // RETURN, the only one left of those that ListInst sends here.
    default:
      text_.Print("RET");
      hasReturned_ = true;
      // A fetch shader ends with its return, so this also stops the loop in Run.
      isAtEnd_ |= list_.code.isFetchShader;
      break;
  }
  text_.Print(" ");
  if (list_.PrintCondition(inst.cond)) text_.Print(" CF_CONST(%d) ", inst.constant);
  if (inst.popCount) text_.Print("POP_CNT(%d) ", inst.popCount);
  if (inst.op == CfOp::JUMP || inst.op == CfOp::ELSE || inst.op == CfOp::CALL)
    text_.Print("ADDR(%u) ", inst.addr);
  if (inst.validPixelMode) text_.Print("VALID_PIX ");
  PrintNoBarrier(inst.barrier);
  text_.EndLine();
}

void Walk::ListLoop(const CfInst& inst) {
  // In the order of CfOp from LOOP_START on. The six opcodes must stay consecutive there, or the
  // names shift.
  constexpr struct {
    const char* name;
    const char* target;
  } kNames[] = {
      {"LOOP_AL", "FAIL_JUMP_ADDR"},    {"ENDLOOP", "PASS_JUMP_ADDR"}, {"LOOP_DX10", "FAIL_JUMP_ADDR"},
      {"LOOP_NO_AL", "FAIL_JUMP_ADDR"}, {"CONTINUE", "ADDR"},          {"BREAK", "ADDR"}};
  const auto& names = kNames[static_cast<int>(inst.op) - static_cast<int>(CfOp::LOOP_START)];
  const bool isJump = inst.op == CfOp::LOOP_CONTINUE || inst.op == CfOp::LOOP_BREAK;
  const bool isEnd = inst.op == CfOp::LOOP_END;
  // Before the line is started, so that ENDLOOP stands at the level of its loop's start. For the
  // same reason a start indents only after its own line.
  if (isEnd) Indent(-1);
  list_.StartCfLine();
  text_.Print("%s ", names.name);
  // Continue and break name no loop constant, only where they go.
  if (!isJump) text_.Print("i%d ", inst.constant);
  text_.Print("%s(%u) ", names.target, inst.addr);
  if (inst.popCount) text_.Print("POP_CNT(%d) ", inst.popCount);
  if (inst.validPixelMode) text_.Print("VALID_PIX ");
  PrintNoBarrier(inst.barrier);
  text_.EndLine();
  if (!isJump && !isEnd) Indent(1);
}

void Walk::ListEmit(const CfInst& inst) {
  list_.StartCfLine();
  text_.Print(inst.op == CfOp::EMIT_VERTEX ? "EMIT " : inst.op == CfOp::CUT_VERTEX ? "CUT " : "EMIT_CUT ");
  if (list_.IsMarbOrLater()) text_.Print("%d ", inst.count);  // the stream
  PrintNoBarrier(inst.barrier);
  text_.EndLine();
}

void Walk::ListWaitAck(const CfInst& inst) {
  // Just a message: the instruction is still listed and the walk goes on.
  if (list_.chip.generation < SCGEN_SELK)
    text_.PrintOnOwnLine("ERROR: CF WaitForAck is valid for Tarsk and later");
  list_.StartCfLine();
  // The address field holds a number of acknowledgements here.
  text_.Print("WAIT_ACK:  Outstanding_acks <= %u ", inst.addr);
  text_.EndLine();
}

void Walk::ListJumpTable(const CodeWord& word) {
  constexpr const char* kSelects[] = {"CONST_A", "CONST_B", "CONST_C", "CONST_D", "INDEX_0", "INDEX_1"};
  // On older chips it stays zeroed, so that after the report a line with address 0 and CONST_A is
  // still printed.
  CfJumpTable inst{};
  if (list_.IsMarbOrLater())
    inst = DecodeCfJumpTable(word, list_.chip.generation);
  else
    list_.Report("ERROR: JUMPTABLE OP is for Marb+ only\n");
  list_.StartCfLine();
  text_.Print("JUMPTABLE: ADDR(%u) ", inst.addr);
  if (inst.select < std::size(kSelects))
    text_.Print(" DovPLUS_CF_JUMPTABLE_SEL_%s ", kSelects[inst.select]);
  else
    text_.Print(" !UNDEFINED! ");
  // Selects 0 to 3 take the index from a constant; 4 and 5 take it from an index register and need
  // no number.
  if (inst.select < 4) text_.Print(" CF_CONST(%d) ", inst.constant);
  PrintNoBarrier(inst.barrier);
  if (inst.wholeQuadMode) text_.Print(" WHOLE_QUAD ");
  if (inst.validPixelMode) text_.Print(" VPM ");
  // The result isn't needed, as the constant has been printed above if there is one.
  list_.PrintCondition(inst.cond);
  text_.EndLine();
}

void Walk::ListWaveSync(const CodeWord& word) {
  constexpr const char* kOps[] = {"SEMA_V  ", "SEMA_P  ", "BARRIER ", "INIT    "};
  // The null entry is not reached, because an index mode of 0 prints nothing.
  constexpr const char* kIndexes[] = {nullptr, "0", "1", "MIX"};
  CfWaveSync inst{};
  if (list_.IsMarbOrLater())
    inst = DecodeCfWaveSync(word);
  else
    list_.Report("ERROR: GWS OP is for Marb up only\n");
  list_.StartCfLine();
  text_.Print("GLOBAL_WAVE_SYNC: %s", kOps[inst.op]);
  text_.Print("RESOURCE_ID=%d %s ", inst.resource, inst.isSigned ? "SIGNED" : "UNSIGNED");
  if (inst.resourceIndexMode) text_.Print("RSRC_INDEX=%s ", kIndexes[inst.resourceIndexMode]);
  if (inst.valueIndexMode) text_.Print("VAL_INDEX=%s ", kIndexes[inst.valueIndexMode]);
  // Depends on the order in Op: BARRIER and INIT are 2 and 3, and the semaphore operations below
  // them show no value.
  if (inst.op >= CfWaveSync::BARRIER) text_.Print("VALUE=%d ", inst.value);
  PrintNoBarrier(inst.barrier);
  list_.PrintCondition(inst.cond);
  text_.EndLine();
}

// ---- arithmetic clauses ----

bool Walk::ListAlu(const CodeWord& word) {
  const CfAlu inst = DecodeCfAlu(word, list_.chip.generation);
  const bool isExtension = inst.op == AluCfOp::ALU_EXT;
  // An extension goes through here as well, along with any extension still waiting before it.
  const bool goesOn = ListAluClause(list_, inst, extension_ ? &*extension_ : nullptr);
  // After the call, which gets a pointer into the old value. An extension now waits for the next
  // word; any other clause leaves nothing behind.
  extension_ = isExtension ? std::optional<CfAlu>(inst) : std::nullopt;
  return goesOn;
}

// ---- exports and writes to memory ----

bool Walk::ListExport(const CodeWord& word) {
  const CfExport inst = DecodeCfExport(word, list_.chip.generation);
  const char* name = NameOf(inst.op);
  if (inst.hasUnknownOp) list_.Report("ERROR: ConvertCfRawBitsToCfExpStruct - invalid export op\n");
  isAtEnd_ |= inst.endOfProgram;

  // Only the first of these chips has them all.
  constexpr RatOp kMarbOnly[] = {
      RatOp::STORE_RAW, RatOp::STORE_RAW_FDENORM, RatOp::CMPXCHG_FLT,     RatOp::CMPXCHG_FDENORM,
      RatOp::MSKOR,     RatOp::XCHG_FDENORM_RTN,  RatOp::CMPXCHG_FLT_RTN, RatOp::CMPXCHG_FDENORM_RTN,
      RatOp::MSKOR_RTN};
  // Reported but still listed, with the operation's usual name.
  if (inst.IsRat() && list_.chip.generation == SCGEN_QUEN &&
      std::find(std::begin(kMarbOnly), std::end(kMarbOnly), inst.ratOp) != std::end(kMarbOnly)) {
    list_.Report(
        Format("ERROR: ConvertCfRawBitsToCfExpStruct rat op %s is not supported on post Thornwick targets\n",
               NameOf(inst.ratOp)));
  }

  list_.StartCfLine();
  bool goesOn = false;
  // Relies on EXP_DONE_END_IS_NEXT_GM being the last valid opcode. Beyond it nothing is known
  // about the layout, so the walk ends here.
  if (static_cast<int>(inst.op) > static_cast<int>(ExportOp::EXP_DONE_END_IS_NEXT_GM)) {
    list_.Report("ERROR: invalid export opcode");
  } else {
    text_.Print(name ? name : "UNDEF");
    // The result is returned only at the end, so a failed export still gets its suffixes and its
    // line is closed.
    goesOn = inst.IsPlain() ? ListPlainExport(inst) : ListMemoryExport(inst);
    // Shown as encoded, one less than the number of exports: 3 stands for four.
    if (inst.burstCount) text_.Print("  BRSTCNT(%d) ", inst.burstCount);
    if (!inst.barrier) text_.Print("  NO_BARRIER ");
    if (inst.wholeQuadMode) text_.Print(" WHOLE_QUAD ");
    if (inst.validPixelMode) text_.Print(" VPM ");
    text_.EndLine();
  }
  if (inst.endOfProgram) text_.EndLine("END_OF_PROGRAM");
  return goesOn;
}

bool Walk::ListPlainExport(const CfExport& inst) {
  constexpr struct {
    const char* name;
    const char* plural;
    // Positions are numbered from 60, so an array base of 61 is listed as POS1.
    int first;
  } kTargets[] = {{"PIX", "pixel", 0}, {"POS", "pos", 60}, {"PARAM", "param", 0}};
  text_.Print(": ");
  if (inst.type >= std::size(kTargets)) {
    text_.Print("UKNOWN");
    return false;
  }
  const auto& target = kTargets[inst.type];
  text_.Print("%s%d, ", target.name, inst.arrayBase - target.first);
  // Once a target has had its last export, another one to it stops the walk. The three targets are
  // tracked apart.
  if (hasLastExport_[inst.type]) {
    list_.Report(Format("ERROR: The last export on %s has already been specified.", target.plural));
    return false;
  }
  hasLastExport_[inst.type] = inst.op != ExportOp::EXP;
  text_.Print("R%d", inst.gpr);
  // The usual order x, y, z, w is left out.
  if (!AreInOrder(inst.selects)) list_.PrintMasks(inst.selects);
  return true;
}

bool Walk::ListMemoryExport(const CfExport& inst) {
  // The combined GM form counts as a UAV write for the decoder but is listed like a buffer.
  const bool isRat = inst.IsRat() && inst.op != ExportOp::MEM_RAT_COMBINED_GM;
  // The same test as in ListBuffer, which prints the register of a read in front of the address;
  // here it would appear twice.
  const bool isRead = !isRat && list_.chip.generation == SCGEN_DOVR && inst.type >= 2;
  const bool isVector = inst.op == ExportOp::MEM_SCRATCH || inst.op == ExportOp::MEM_REDUCTION;
  if (!isRat)
    ListBuffer(inst);
  else if (!ListRat(inst))
    return false;

  if (inst.compMask != 15) {
    text_.Print(".");
    // Bit 0 is x: a mask of 5 prints as x_z_.
    for (int i = 0; i < 4; ++i) text_.Print("%c", inst.compMask >> i & 1 ? "xyzw"[i] : '_');
  }
  text_.Print(", ");
  if (!isRead) text_.Print("R%d, ", inst.gpr);
  if (inst.op != ExportOp::MEM_EXPORT && (!isRat || inst.arraySize)) {
    text_.Print("ARRAY_SIZE(%d", inst.arraySize);
    // The real size here, but the encoded one below: an elemSize of 1 gives 2 in ARRAY_SIZE and
    // ELEM_SIZE(1).
    if (!isVector && inst.elemSize) text_.Print(",%d", inst.elemSize + 1);
    text_.Print(") ");
  }
  if (inst.elemSize) text_.Print("ELEM_SIZE(%d) ", inst.elemSize);
  NoteMark(inst);
  return true;
}

void Walk::NoteMark(const CfExport& inst) {
  // A marked write prints this and leaves all flags as they are.
  if (inst.mark) return text_.Print(" MARK ");
  // One write can set two flags: an unmarked scratch write of type 2 sets its own and the one for
  // acknowledged writes, of which CheckMarks reports the first.
  switch (inst.op) {
    case ExportOp::MEM_REDUCTION:
    case ExportOp::MEM_EXPORT:
    case ExportOp::MEM_RAT_CACHELESS:
    case ExportOp::MEM_RAT_COMBINED_CACHELESS:
      hasUnmarkedWrite_ = true;
      break;
    case ExportOp::MEM_SCRATCH:
      hasUnmarkedScratchWrite_ = true;
      break;
    default:
      break;
  }
  // Writes through the cache are acknowledged without a mark, too.
  if (inst.type >= 2 && inst.op != ExportOp::MEM_RAT) hasUnmarkedAckWrite_ = true;
}

bool Walk::ListRat(const CfExport& inst) {
  const char* name = NameOf(inst.ratOp);
  // Relies on DEC_UINT_RTN being the last operation. Numbers up to it that have no name are listed
  // as UNDEF and don't stop the walk.
  if (static_cast<int>(inst.ratOp) > static_cast<int>(RatOp::DEC_UINT_RTN)) {
    list_.Report("ERROR: invalid export RAT opcode");
    return false;
  }
  if (!name) name = "UNDEF";
  text_.Print("_%s%s", name, inst.type >= 2 ? "_ACK: " : ": ");
  text_.Print("RAT(%d", inst.ratId);
  // Mode 1 is index register 0, hence the - 1; mode 0 means no index.
  if (inst.ratIndexMode) text_.Print("+idx%d", inst.ratIndexMode - 1);
  text_.Print(")");
  const bool isCombined = inst.op == ExportOp::MEM_RAT_COMBINED_CACHELESS;
  if (!isCombined) text_.Print("[R%d]", inst.indexGpr);

  const char* kMask = "ERROR: Combined cacheless mem_RAT has incorrect comp_mask: ";
  const bool isDword = inst.ratOp == RatOp::STORE_DWORD_GM;
  // By the letters of the mask, 9 is x and w, and 11 is x, y and w. A wrong mask is reported
  // without stopping the walk.
  if (isCombined && inst.compMask != 9 && inst.compMask != 11) {
    text_.PrintOnOwnLine(kMask);
    list_.Report(Format("expected_mask = 0x9 or 0xb; actual_mask = 0x%x", inst.compMask));
  }
  // STORE_TYPED gets only the first pair of lines; an operation that is none of the three gets the
  // second pair, too.
  if (isCombined && inst.ratOp != RatOp::STORE_RAW && !isDword) {
    const char* kOp = "ERROR: Cacheless mem_RAT has incorrect rat op: ";
    text_.PrintOnOwnLine(kOp);
    text_.PrintOnOwnLine(Format("expect_rat_op = %s or %s, actual_rat_op, %s", NameOf(RatOp::STORE_RAW),
                                NameOf(RatOp::STORE_DWORD_GM), name));
    if (inst.ratOp != RatOp::STORE_TYPED) {
      text_.PrintOnOwnLine(kOp);
      text_.PrintOnOwnLine(Format("expect_rat_op = %s, %s or %s, actual_rat_op, %s",
                                  NameOf(RatOp::STORE_TYPED), NameOf(RatOp::STORE_RAW),
                                  NameOf(RatOp::STORE_DWORD_GM), name));
    }
  }
  // STORE_DWORD_GM may have a partial mask on chips other than Marb; everything else needs all
  // four channels.
  if (inst.op == ExportOp::MEM_RAT && inst.compMask != 15 &&
      (list_.chip.generation == SCGEN_MARB || !isDword)) {
    text_.PrintOnOwnLine(kMask);
    list_.Report(Format("expected_mask = 0xf; actual_mask = 0x%x", inst.compMask));
  }
  return true;
}

void Walk::ListBuffer(const CfExport& inst) {
  const bool isRead = list_.chip.generation == SCGEN_DOVR && inst.type >= 2;
  // The type is two flags: the low bit for an index register, the high one for an acknowledgement,
  // or for a read on Dovr. Type 3 gives _WRITE_IND_ACK on the later chips and _READ_IND on Dovr.
  const bool isIndexed = inst.type % 2;
  text_.Print(isRead ? "_READ" : "_WRITE");
  if (isIndexed) text_.Print("_IND");
  if (inst.type >= 2 && !isRead) text_.Print("_ACK");
  text_.Print(": ");
  if (isRead) text_.Print("R%d, ", inst.gpr);
  // Scratch and reduction addresses count vectors, the others dwords, so the prefix tells the unit
  // of the array base.
  const bool isVector = inst.op == ExportOp::MEM_SCRATCH || inst.op == ExportOp::MEM_REDUCTION;
  text_.Print("%s_PTR[%d", isVector ? "VEC" : "DWORD", inst.arrayBase);
  if (isIndexed) text_.Print("+R%d.x", inst.indexGpr);
  text_.Print("]");
}

}  // namespace

bool Disassemble(const DumpOutput& out, const ChipFacts& chip, const CodeToList& code,
                 CodeStatistics* statistics) {
  // Before the Walk exists, so that empty code leaves no header in the listing. A false from Run
  // can come after lines have been printed, even after a whole listing if only marks are missing.
  if (!code.words || code.byteLength == 0) return false;
  return Walk(out, chip, code, statistics).Run();
}

}  // namespace sc::older
