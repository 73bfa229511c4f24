/*
 * Collects a machine program's control flow one word at a time, with the ALU and fetch words its
 * clauses refer to by index. Assemblers append a word, keep its index, and call PointHere once the
 * place that it leads to is next to be written. Until the next append, arrivals_ lists the words
 * that lead to the end, and the folds consult it before they change the last word instead of
 * adding one. ALU clauses grow in a similar way while open_ still describes the last word.
 * SpaceOut moves all places, so it has to come after everything else.
 */
#include "ilc/asm/flow_program.h"

#include <algorithm>
#include <utility>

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
  // Whatever leads here then arrives at the empty word and goes on to the jump.
  if (inst == CfJump && IsTarget() && cfg_->chip->facts.groups.jumpsNeedNops) Append({});
  CFWord word;
  encode.Set(word, CFInst, inst);
  encode.Set(word, CFBarrier, 1);
  return Append(word);
}

// Lengthens the export before it if the new one continues it, and otherwise appends the word. With
// a step of 1, an export of register 2 to place 5 is continued by one of register 3 to place 6.
int FlowProgram::AppendExport(const CFWord& word, const Burst& burst) {
  if (size() == 0 || IsTarget()) return Append(word);
  CFWord& last = code.flow.back();
  // Only exports have the same opcode.
  const int32_t count = encode.Get(last, EBurstCount) + 1, first = encode.Get(last, ExportArrayBase);
  const bool isExport =
      encode.Get(last, CFEInst) == encode.Get(word, CFEInst) && encode.Get(last, CFEncoding) < 2;
  // The stored count is one less than the number of exports. If burst.most is 4, a stored 3 means
  // a full burst, and the next export begins a new word.
  if (!isExport || count >= burst.most) return Append(word);
  const int32_t base = first + count * burst.step, gpr = encode.Get(last, ERwGpr) + count;
  if (base != encode.Get(word, ExportArrayBase) || gpr != encode.Get(word, ERwGpr)) return Append(word);
  // With a step of 4, a burst that begins at 8 may grow (8 / 4 is even), but one that begins at 4
  // may not.
  if (burst.beginsEven && first / burst.step % 2 != 0) return Append(word);
  // All else has to be the same.
  CFWord same = last;
  encode.Set(same, EBurstCount, 0);
  encode.Set(same, ExportArrayBase, base);
  encode.Set(same, ERwGpr, gpr);
  // A different barrier doesn't keep exports apart; the burst keeps that of its first export.
  encode.Set(same, ExportBarrier, encode.Get(word, ExportBarrier));
  if (burst.hasSize) encode.Set(same, ExportArraySize, 0);
  if (burst.sizeStep)
    encode.Set(same, ExportArraySize, encode.Get(last, ExportArraySize) + count * burst.sizeStep);
  if (same.word[0] != word.word[0] || same.word[1] != word.word[1]) return Append(word);
  encode.Set(last, EBurstCount, count);
  if (burst.hasSize) encode.Set(last, ExportArraySize, count);
  return size() - 1;
}

// Sets the address to the next word to be appended, so call it before that append. The entry in
// arrivals_ tells the folds that a path comes in behind the last word without running it.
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
  // Popping doesn't take this back: one push anywhere keeps the reserve for the whole program.
  stack_.reserve = kReserve;
}

// Lets the last clause switch to the other path by itself. BeginElse points the if's jump here
// first, and lanes that jump would miss a switch inside the clause, so this succeeds only for ifs
// without a jump.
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
    // A clause pops twice at most: ClauseAlu becomes ClausePopAfter, and that becomes
    // ClausePop2After.
    if (inst != ClauseAlu && inst != ClausePopAfter) return false;
  } else if (!cfg_->compiler->OptFlagIsOn(sc::SCFLAG_MERGE_POPS) || encode.Get(last, CFInst) != CfPop ||
             !canPop(last)) {
    return false;
  }
  // Words that lead here skip the last word and its pop, so each must pop once more itself. All
  // are checked before the first is changed, because a refusal must leave the flow as it was.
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
  // Set directly, not with PointHere: as an arrival, this word would have its count raised twice
  // when FoldPop folds another pop into it.
  encode.Set((*this)[pop], Addr, size());
  EndPush();
}

// Only does the accounting. Call it alone where a clause already pops by itself, as
// LoadActiveLanes does.
void FlowProgram::EndPush() {
  Leave(1);
  --stack_.pushes;
}

// ---- clauses ----

namespace {

struct Window {
  int32_t mode = 0;  // how many lines of 16 constants it shows, or kAtLoopIndex
  int32_t bank = 0;
  int32_t line = 0;
  int32_t index = 0;  // 1, 2: an index register is added to the bank

  explicit Window(const ConstWindow& window) {
    constexpr int32_t kLine = 16, kAtLoopIndex = 3;
    if (window.size == 0) return;
    mode = window.isInLoop ? kAtLoopIndex : window.size / kLine;
    line = window.first / kLine;
    if (window.buffer->op() == IrSetCFIndex)
      index = window.buffer->destNumber + 1;
    else
      bank = window.buffer->destNumber;
  }
};

constexpr AluField kSelects[] = {AluSel0, AluSel1, AluSel2}, kChannels[] = {AluChan0, AluChan1, AluChan2};
constexpr int32_t kLiteralSelect = 253;

// Whether the clause needs a second word for its windows.
bool IsExtended(const ConstWindow (&windows)[Clause::kMostWindows]) {
  // The clause's own word holds windows 0 and 1 and has no field for an index register.
  return windows[2].size != 0 || windows[3].size != 0 ||
         std::any_of(std::begin(windows), std::end(windows),
                     [](const ConstWindow& window) { return Window(window).index != 0; });
}

void SetWindow(const Encoder& encode, CFWord& word, int place, const Window& window) {
  encode.Set(word, AKcacheMode0 + place, window.mode);
  encode.Set(word, AKcacheBank0 + place, window.bank);
  encode.Set(word, AKcacheAddr0 + place, window.line);
}

// Calls visit(word) for each operation, but not for the literals behind groups.
template <class Visit>
void ForEachOperation(const Encoder& encode, std::vector<AluWord>& words, Visit&& visit) {
  int32_t literals = 0;  // of the group
  for (size_t i = 0; i < words.size(); ++i) {
    AluWord& word = words[i];
    const int sources = encode.Get(word, AluEncoding) == 0 ? 2 : 3;
    // Literals are counted before the visit, which may change the selects.
    for (int k = 0; k < sources; ++k)
      if (encode.Get(word, kSelects[k]) == kLiteralSelect)
        literals = std::max(literals, encode.Get(word, kChannels[k]) + 1);
    const bool isLast = encode.Get(word, AluLast) != 0;
    visit(word, sources);
    if (!isLast) continue;
    // Two literals share a word. If the highest channel used is 2, the group has three literals,
    // and (3 + 1) / 2 = 2 words are skipped.
    i += static_cast<size_t>(literals + 1) / 2;
    literals = 0;
  }
}

// The window that shows the constants, or can after growing upwards. -1: there is none.
int FindRoom(const CFG* cfg, const ConstWindow& wanted, const ConstWindow (&windows)[Clause::kMostWindows]) {
  constexpr int32_t kMost = 32;
  const int count = cfg->chip->facts.groups.constWindows;
  // Two windows mustn't show the same constants.
  const auto mayMeet = [&](const ConstWindow& window) {
    // Either window may grow to 32 constants, so both are compared at that size: those at 0 and 16
    // may meet, those at 0 and 32 can't.
    return wanted.first < window.first + kMost && window.first < wanted.first + kMost;
  };
  const auto shared = [&](const ConstWindow& window) {
    const bool isApart = window.size == 0 || window.isInLoop != wanted.isInLoop;
    return isApart ? SharedMemory::No : SharedByBuffers(cfg, window.buffer, wanted.buffer);
  };
  // If the buffers may or may not be the same, overlapping ranges could show the same constants
  // twice, so the clauses stay apart.
  for (int i = 0; i < count; ++i)
    if (shared(windows[i]) == SharedMemory::Maybe && mayMeet(windows[i])) return -1;
  for (int i = 0; i < count; ++i) {
    const ConstWindow& window = windows[i];
    if (shared(window) != SharedMemory::Yes) continue;
    // A window at 0 can take in constants 16 to 31. One at 16 can't take in 0 to 15, since a lower
    // start would shift the selects already written for it.
    if (wanted.first >= window.first && wanted.first + wanted.size <= window.first + kMost) return i;
    if (mayMeet(window)) return -1;
  }
  for (int i = 0; i < count; ++i)
    if (windows[i].size == 0) return i;
  return -1;
}

}  // namespace

// The place is that of the clause word. If the windows need an extension, its word must already
// stand right before it; otherwise the word there belongs to something else and isn't touched.
void FlowProgram::SetWindows(int place, const ConstWindow (&windows)[Clause::kMostWindows]) {
  const Window all[] = {Window(windows[0]), Window(windows[1]), Window(windows[2]), Window(windows[3])};
  for (int i = 0; i < 2; ++i) SetWindow(encode, (*this)[place], i, all[i]);
  if (!IsExtended(windows)) return;
  for (int i = 0; i < 2; ++i) SetWindow(encode, (*this)[place - 1], i, all[i + 2]);
  for (int i = 0; i < 4; ++i) encode.Set((*this)[place - 1], AKcacheCfIndex0 + i, all[i].index);
}

// Adds a clause to the one before it, if that has room for its words and constants.
bool FlowProgram::Extend(const Clause& clause, std::vector<AluWord>* words) {
  if (!cfg_->compiler->OptFlagIsOn(sc::SCFLAG_MERGE_CLAUSES) || open_.place != size() - 1 || size() == 0 ||
      IsTarget() || encode.Get(code.flow.back(), CFAInst) != ClauseAlu)
    return false;
  // ACount holds one less than the number of words: a stored 9 and 5 new words make 15, stored as
  // 14.
  const int32_t count = encode.Get(code.flow.back(), ACount) + 1 + static_cast<int32_t>(words->size());
  if (count > Clause::kMostWords) return false;
  // Works on a copy, so that a failure further down leaves the open clause, the flow and the new
  // words unchanged.
  OpenClause merged = open_;
  int32_t moves[Clause::kMostWindows] = {};  // of selects
  for (int i = 0; i < Clause::kMostWindows; ++i) {
    const ConstWindow& wanted = clause.window(i);
    if (wanted.size == 0) continue;
    const int place = FindRoom(cfg_, wanted, merged.windows);
    if (place < 0) return false;
    ConstWindow& window = merged.windows[place];
    if (window.size == 0)
      window = wanted;
    else if (wanted.first + wanted.size > window.first + window.size)
      window.size = 32;
    // Selects count from the start of their window. If constants from 16 on join a window at 0 in
    // the same place, their selects move up by 16.
    moves[i] = kWindowSelects[place] - kWindowSelects[i] + wanted.first - window.first;
  }
  const bool wasExtended = IsExtended(open_.windows);
  if (IsExtended(merged.windows) && !wasExtended) {
    // Whoever leads to the clause finds its first word in the old place.
    const CFWord last = code.flow.back();
    code.flow.back() = ExtensionWord();
    code.flow.push_back(last);
    merged.place = size() - 1;
  }
  ForEachOperation(encode, *words, [&](AluWord& word, int sources) {
    for (int k = 0; k < sources; ++k) {
      const int32_t select = encode.Get(word, kSelects[k]);
      for (int i = 0; i < Clause::kMostWindows; ++i)
        if (select >= kWindowSelects[i] && select < kWindowSelects[i] + 32) {
          encode.Set(word, kSelects[k], select + moves[i]);
          break;
        }
    }
  });
  encode.Set(code.flow.back(), ACount, count - 1);
  open_ = merged;
  SetWindows(open_.place, open_.windows);
  // The open clause is the last one, so its words end where code.alu ends and stay in one run.
  code.alu.insert(code.alu.end(), words->begin(), words->end());
  return true;
}

CFWord FlowProgram::ExtensionWord() const {
  CFWord word;
  encode.Set(word, CFAInst, ClauseExtended);
  encode.Set(word, AluBarrier, cfg_->compiler->OptFlagIsOn(sc::SCFLAG_EXTENSION_BARRIER));
  return word;
}

int FlowProgram::AppendAluClause(const Clause& clause, std::vector<AluWord> words, bool isOpen) {
  if (Extend(clause, &words)) {
    if (!isOpen) open_.place = foldable_ = -1;
    // The clause may have moved down by one to make room for an extension word, so this can differ
    // from the index returned for it earlier.
    return size() - 1;
  }
  OpenClause next;
  for (int i = 0; i < Clause::kMostWindows; ++i) next.windows[i] = clause.window(i);
  // Has to come right before the clause, where SetWindows looks for it.
  if (IsExtended(next.windows)) Append(ExtensionWord());
  CFWord word;
  encode.Set(word, CFAInst, ClauseAlu);
  encode.Set(word, AluBarrier, 1);
  encode.Set(word, AluAddr, static_cast<int32_t>(code.alu.size()));
  encode.Set(word, ACount, static_cast<int32_t>(words.size()) - 1);
  code.alu.insert(code.alu.end(), words.begin(), words.end());
  next.place = Append(word);
  SetWindows(next.place, next.windows);
  open_ = next;
  if (!isOpen) open_.place = -1;
  return next.place;
}

int FlowProgram::AppendFetchClause(int32_t inst, const std::vector<FetchWord>& words) {
  CFWord word;
  // Stored as one less than the number, so the list mustn't be empty. The address counts in
  // code.fetches, not in the flow.
  const auto count = static_cast<int32_t>(words.size()) - 1;
  encode.Set(word, CFInst, inst);
  encode.Set(word, CFBarrier, 1);
  encode.Set(word, Count, count);
  encode.Set(word, Addr, static_cast<int32_t>(code.fetches.size()));
  code.fetches.insert(code.fetches.end(), words.begin(), words.end());
  return Append(word);
}

// Clauses and exports have the empty word behind them, all others before them. So a target's place only
// doubles.
void FlowProgram::SpaceOut() {
  std::vector<CFWord> spaced;
  spaced.reserve(2 * code.flow.size());
  for (size_t i = 0; i < code.flow.size(); ++i) {
    CFWord word = code.flow[i];
    const int32_t form = encode.Get(word, CFEncoding), inst = encode.Get(word, CFInst);
    if (form >= 2 && encode.Get(word, CFAInst) == ClauseExtended) {
      // An extension belongs to the clause behind it.
      spaced.insert(spaced.end(), {word, code.flow[++i], {}, {}});
    } else if (form != 0 || inst == CfTex || inst == encode.codes.cfVertexFetch ||
               inst == encode.codes.cfGds) {
      // The word behind the export is now an empty one, so the form that relies on the next word
      // has to go.
      if (form == 1 && inst == encode.codes.cfExportDoneEndIsNext)
        encode.Set(word, CFInst, encode.codes.cfExportDone);
      spaced.insert(spaced.end(), {word, {}});
    } else {
      // A jump to word 5 now leads to 10, the empty word before the old word 5, which is at 11.
      // Clauses keep their addresses, which refer to other tables.
      if (inst != encode.codes.cfWaveSync) encode.Set(word, Addr, 2 * encode.Get(word, Addr));
      spaced.insert(spaced.end(), {{}, word});
    }
  }
  code.flow = std::move(spaced);
}

}  // namespace ilc
