#include "ilc/asm/flow_program.h"

#include <algorithm>

#include "ilc/ir/cfg.h"

namespace ilc {

using namespace words;

FlowProgram::FlowProgram(const CFG* cfg) : encode(cfg->chip->facts.generation), cfg_(cfg) {}

int FlowProgram::Append(const CFWord& word) {
  code.flow.push_back(word);
  arrivals_.clear();
  return size() - 1;
}

int FlowProgram::AppendInst(int32_t inst) {
  CFWord word;
  encode.Set(word, CFInst, inst);
  encode.Set(word, CFBarrier, 1);
  return Append(word);
}

void FlowProgram::PointHere(int index) {
  encode.Set((*this)[index], Addr, size());
  arrivals_.push_back(index);
}

void FlowProgram::Enter(int units) {
  stack_.depth += units;
  stack_.most = std::max(stack_.most, stack_.depth);
}

void FlowProgram::Push() {
  constexpr int kReserve = 2;
  Enter(1);
  ++stack_.pushes;
  stack_.reserve = kReserve;
}

bool FlowProgram::FoldElse() {
  const sc::CompilerBase& compiler = *cfg_->compiler;
  if (!compiler.OptFlagIsOn(sc::SCFLAG_MERGE_FLOW) || foldable_ != size() - 1 || IsTarget()) return false;
  CFWord& last = code.flow.back();
  if (encode.Get(last, CFAInst) != ClauseAlu) return false;
  encode.Set(last, CFAInst, ClauseElseAfter);
  return true;
}

// What leads here pops, too.
bool FlowProgram::FoldPop() {
  if (size() == 0) return false;
  CFWord& last = code.flow.back();
  const GroupFacts& groups = cfg_->chip->facts.groups;
  const auto canPop = [&](const CFWord& word) {
    return encode.Get(word, PopCount) < MostPops(word, encode, groups);
  };
  const bool isClause = encode.Get(last, CFEncoding) >= 2;
  if (isClause) {
    if (!cfg_->compiler->OptFlagIsOn(sc::SCFLAG_MERGE_FLOW) || foldable_ != size() - 1) return false;
    const int32_t inst = encode.Get(last, CFAInst);
    if (inst != ClauseAlu && inst != ClausePopAfter) return false;
  } else if (!cfg_->compiler->OptFlagIsOn(sc::SCFLAG_MERGE_POPS) || encode.Get(last, CFInst) != CfPop ||
             !canPop(last)) {
    return false;
  }
  for (const int arrival : arrivals_)
    if (!canPop((*this)[arrival])) return false;
  for (const int arrival : arrivals_)
    encode.Set((*this)[arrival], PopCount, encode.Get((*this)[arrival], PopCount) + 1);
  if (isClause)
    encode.Set(last, CFAInst, encode.Get(last, CFAInst) == ClauseAlu ? ClausePopAfter : ClausePop2After);
  else
    encode.Set(last, PopCount, encode.Get(last, PopCount) + 1);
  return true;
}

void FlowProgram::Pop() {
  if (FoldPop()) return EndPush();
  const int pop = AppendInst(CfPop);
  encode.Set((*this)[pop], PopCount, 1);
  encode.Set((*this)[pop], Addr, size());
  EndPush();
}

void FlowProgram::EndPush() {
  Leave(1);
  --stack_.pushes;
}

// ---- clauses ----

namespace {

struct Window {
  int32_t mode = 0;  // how many lines of 16 constants it shows
  int32_t bank = 0;
  int32_t line = 0;
  int32_t index = 0;  // 1, 2: an index register is added to the bank

  explicit Window(const ConstWindow& window) {
    constexpr int32_t kLine = 16;
    if (window.size == 0) return;
    mode = window.size / kLine;
    line = window.first / kLine;
    if (window.buffer->op() == IrSetCFIndex)
      index = window.buffer->destNumber + 1;
    else
      bank = window.buffer->destNumber;
  }
};

void SetWindow(const Encoder& encode, CFWord& word, int place, const Window& window) {
  encode.Set(word, AKcacheMode0 + place, window.mode);
  encode.Set(word, AKcacheBank0 + place, window.bank);
  encode.Set(word, AKcacheAddr0 + place, window.line);
}

}  // namespace

int FlowProgram::AppendAluClause(const Clause& clause, const std::vector<AluWord>& words) {
  const Window windows[] = {Window(clause.window(0)), Window(clause.window(1)), Window(clause.window(2)),
                            Window(clause.window(3))};
  const bool isExtended = windows[2].mode || windows[3].mode ||
                          std::any_of(std::begin(windows), std::end(windows), [](auto& w) { return w.index != 0; });
  if (isExtended) {
    CFWord word;
    encode.Set(word, CFAInst, ClauseExtended);
    encode.Set(word, AluBarrier, cfg_->compiler->OptFlagIsOn(sc::SCFLAG_EXTENSION_BARRIER));
    for (int i = 0; i < 2; ++i) SetWindow(encode, word, i, windows[i + 2]);
    for (int i = 0; i < 4; ++i) encode.Set(word, AKcacheCfIndex0 + i, windows[i].index);
    Append(word);
  }
  CFWord word;
  encode.Set(word, CFAInst, ClauseAlu);
  encode.Set(word, AluBarrier, 1);
  encode.Set(word, AluAddr, static_cast<int32_t>(code.alu.size()));
  encode.Set(word, ACount, static_cast<int32_t>(words.size()) - 1);
  for (int i = 0; i < 2; ++i) SetWindow(encode, word, i, windows[i]);
  code.alu.insert(code.alu.end(), words.begin(), words.end());
  return Append(word);
}

int FlowProgram::AppendFetchClause(int32_t inst, const std::vector<FetchWord>& words) {
  CFWord word;
  const auto count = static_cast<int32_t>(words.size()) - 1;
  encode.Set(word, CFInst, inst);
  encode.Set(word, CFBarrier, 1);
  encode.Set(word, Count, count);
  encode.Set(word, Addr, static_cast<int32_t>(code.fetches.size()));
  code.fetches.insert(code.fetches.end(), words.begin(), words.end());
  return Append(word);
}

}  // namespace ilc
