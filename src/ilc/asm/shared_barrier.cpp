// A barrier where the chip has none. The waves of a group have a shared register: y counts those that still
// have to come, and x turns over when the last one has. Only the first lane of each wave counts and waits.
// Groups that run side by side have their registers one behind the other.
#include "ilc/asm/assembler.h"

namespace ilc {

using namespace words;

void MachineAssembler::AwaitOtherWaves(const IRInst* fence) {
  const Operand *lane = nullptr, *number = nullptr;
  for (int i = 1; i <= fence->NumInputs(); ++i)
    if (RegTypeIsGpr(fence->GetParm(i)->destType)) (lane ? number : lane) = &fence->In(i);
  const int32_t groups = number ? GroupsPerSimd(cfg, program.registers) : 1;
  const IndexMode mode = groups > 1 ? SharedByAddress : Shared;
  const int32_t shared = cfg->compute.sharedRegisters, wave = chip.facts.wavefrontSize;
  const auto waves = static_cast<float>((cfg->compute.flatGroupSize + wave - 1) / wave);
  constexpr int32_t kTurns = 0, kMissing = 1;  // channels
  constexpr int32_t kPlace = 1;                // where `turned_` has the group's place among these registers
  constexpr int32_t kWherePassed = 3;

  const auto operation = [&](Op op, int32_t select, int32_t channel, int32_t other) {
    AluWord word;
    flow.encode.Set(word, AluInst, cfg->ops().HwOpcode(op));
    flow.encode.Set(word, AluSel0, select);
    flow.encode.Set(word, AluChan0, channel);
    flow.encode.Set(word, AluSel1, other);
    return word;
  };
  const auto test = [&](AluWord word) {
    flow.encode.Set(word, AluUpdatePred, 1);
    flow.encode.Set(word, AluUpdateExecuteMask, 1);
    return word;
  };
  const auto readShared = [&](AluWord word) {
    flow.encode.Set(word, AluRel0, 1);
    flow.encode.Set(word, AluIndexMode, mode);
    return word;
  };
  const auto write = [&](AluWord word, int32_t gpr, int32_t channel) {
    flow.encode.Set(word, AluDstGpr, gpr);
    flow.encode.Set(word, AluDstChan, channel);
    flow.encode.Set(word, AluDstWriteMask, 1);
    return word;
  };
  const auto writeShared = [&](AluWord word, int32_t channel) {
    flow.encode.Set(word, AluDstRel, 1);
    flow.encode.Set(word, AluIndexMode, mode);
    return write(word, shared, channel);
  };
  const auto last = [&](AluWord word) {
    flow.encode.Set(word, AluLast, 1);
    return word;
  };

  flow.EndClause();
  const AluWord isFirst =
      test(operation(IrPredSetEInt, RegisterOf(lane->parm()->destNumber), lane->swizzle[0] & 3, SelectZero));
  flow.encode.Set(flow[AppendOperation(isFirst)], CFAInst, ClausePushBefore);
  flow.Push();
  const int skip = flow.AppendInst(CfJump), push = flow.AppendInst(CfPush);
  flow.encode.Set(flow[skip], PopCount, 1);
  flow.encode.Set(flow[push], Addr, push + 1);
  flow.Push();

  const AluWord loadAddress = last(operation(IrMovaFloorInt, turned_, kPlace, SelectZero));
  std::vector<AluWord> words;
  if (groups > 1) {
    AluWord place =
        operation(IrAndInt, RegisterOf(number->parm()->destNumber), number->swizzle[0] & 3, SelectLiteral);
    words = {last(write(place, turned_, kPlace)), {{static_cast<uint32_t>(groups - 1), 0}}, loadAddress};
    CountGroup(1);
    CountGroup(1);
  }

  // The last wave turns the register over for all, and makes it ready for the next barrier.
  AluWord literal;
  literal.word[0] = NumberRep::OfFloat(waves).bits;
  AluWord turned = write(readShared(operation(IrNotInt, shared, kTurns, SelectZero)), turned_, 0);
  AluWord missing =
      writeShared(readShared(test(operation(IrPredSetPop, shared, kMissing, SelectOne))), kMissing);
  AluWord turn = writeShared(operation(IrMovFloat, turned_, 0, SelectZero), kTurns);
  AluWord restart = writeShared(operation(IrMovFloat, SelectLiteral, 0, SelectZero), kMissing);
  for (AluWord* word : {&turn, &restart}) flow.encode.Set(*word, AluPredSel, kWherePassed);
  const AluWord keep = write(operation(IrMovFloat, turned_, 0, SelectZero), turned_, 0);
  words.insert(words.end(), {turned, last(missing), turn, last(restart), literal, last(keep)});
  flow.AppendAluClause(Clause(cfg), words);
  CountGroup(2);
  CountGroup(2);
  CountGroup(1);

  // The others wait for that.
  const int other = flow.AppendInst(CfElse);
  flow.Enter(chip.facts.groups.stackUnitsPerLoop);
  const int loop = flow.AppendInst(CfLoopStartDX10);
  flow.encode.Set(flow[loop], CfConst, FindEndlessConstant());
  const AluWord isOld = last(test(readShared(operation(IrPredSetNEInt, shared, kTurns, turned_))));
  words = {isOld};
  if (groups > 1) words.insert(words.begin(), loadAddress);
  for (size_t i = 0; i < words.size(); ++i) CountGroup(1);
  flow.encode.Set(flow[flow.AppendAluClause(Clause(cfg), words)], CFAInst, ClauseBreak);
  const int end = flow.AppendInst(CfLoopEnd);
  flow.encode.Set(flow[end], Addr, loop + 1);
  flow.encode.Set(flow[end], CfConst, FindEndlessConstant());
  flow.Leave(chip.facts.groups.stackUnitsPerLoop);
  flow.PointHere(other);
  flow.PointHere(loop);
  const int pop = flow.AppendInst(CfPop);
  flow.encode.Set(flow[pop], PopCount, 2);
  flow.encode.Set(flow[pop], Addr, pop + 1);
  flow.PointHere(skip);
  flow.EndPush();
  flow.EndPush();
}

}  // namespace ilc
