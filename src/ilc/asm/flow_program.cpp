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

void FlowProgram::Pop() {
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
