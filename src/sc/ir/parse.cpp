// Reads the IR's text.
#include "sc/ir/parse.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

#include "sc/ir/inst_fields.h"
#include "sc/ir/reaching_names.h"

namespace sc {
namespace {

// ---- characters ----

// What is left of a line.
class Scanner {
 public:
  // A comment is cut off first, then the spaces at the end, so AtEnd and the test for a last ':'
  // see only the text that counts. Without "//", find gives npos and the whole line stays.
  explicit Scanner(std::string_view line) : rest_(line.substr(0, line.find("//"))) {
    while (!rest_.empty() && std::isspace(static_cast<unsigned char>(rest_.back()))) rest_.remove_suffix(1);
    SkipSpace();
  }

  bool AtEnd() const { return rest_.empty(); }
  std::string_view rest() const { return rest_; }

  // Compares characters, not words: Eat("from") also takes the start of "fromage". Use EatWord
  // where that matters. Spaces behind the token go with it, so each later read starts at a visible
  // character.
  bool Eat(std::string_view token) {
    if (rest_.substr(0, token.size()) != token) return false;
    rest_.remove_prefix(token.size());
    SkipSpace();
    return true;
  }
  void Expect(std::string_view token) {
    if (!Eat(token)) Fail("expected '" + std::string(token) + "'");
  }
  // Letters, digits and what else a name may hold; empty when none stand here.
  std::string_view Word(std::string_view others = "_") {
    size_t length = 0;
    while (length < rest_.size() && (std::isalnum(static_cast<unsigned char>(rest_[length])) ||
                                     others.find(rest_[length]) != std::string_view::npos))
      ++length;
    const std::string_view word = rest_.substr(0, length);
    rest_.remove_prefix(length);
    SkipSpace();
    return word;
  }
  bool EatWord(std::string_view wanted) {
    // Reads ahead on a copy, so nothing is used up when the word is another one.
    Scanner ahead = *this;
    if (ahead.Word() != wanted) return false;
    *this = ahead;
    return true;
  }
  int64_t Number() { return ToNumber(Word("-")); }

  int64_t ToNumber(std::string_view word) const {
    const std::string text(word);
    char* end = nullptr;
    // Hexadecimal numbers are read unsigned, so that 0xffffffffffffffff keeps all its bits;
    // strtoll would stop at the largest signed value. The base is given outright, so "010" is ten
    // and not eight.
    const bool isHex = text.find('x') != std::string::npos;
    const int64_t value = isHex ? static_cast<int64_t>(std::strtoull(text.c_str(), &end, 16))
                                : std::strtoll(text.c_str(), &end, 10);
    // An empty text needs its own test, because there the end pointer stands at the terminating
    // zero as if all had been read.
    if (text.empty() || *end) Fail("expected a number");
    return value;
  }

  [[noreturn]] void Fail(const std::string& what) const {
    // The message shows what is still unread; EachLine puts the line's number in front.
    throw std::runtime_error(what + " before '" + std::string(rest_) + "'");
  }

 private:
  void SkipSpace() {
    while (!rest_.empty() && std::isspace(static_cast<unsigned char>(rest_[0]))) rest_.remove_prefix(1);
  }

  std::string_view rest_;
};

// "B12" is a block's name.
std::optional<uint32_t> BlockId(std::string_view word) {
  // At most six digits, so atoi can't overflow and the largest id is 999999.
  if (word.size() < 2 || word[0] != 'B' || word.size() > 7) return std::nullopt;
  if (word.find_first_not_of("0123456789", 1) != std::string_view::npos) return std::nullopt;
  return static_cast<uint32_t>(std::atoi(std::string(word.substr(1)).c_str()));
}

// ---- the graph ----

using Name = SCReachingNames::Name;

// One operand as written, on either side of the '='. Registers stay names until ConnectSources,
// because their definitions may stand further down or in blocks not yet connected.
struct Source {
  Name name;
  SCOperand* constant = nullptr;       // null: a register
  std::optional<uint32_t> definition;  // its number, when the text names it
  uint16_t from = 0;
  uint16_t size = 0;
  bool negate = false;
  bool absolute = false;
  bool signExtend = false;
};

// An instruction whose sources still wait for their definitions.
struct Reader {
  SCInst* inst;
  std::vector<Source> sources;
  // Empty when the text says neither "root" nor "no root"; then IsRootByNature decides.
  std::optional<bool> isRoot;
};

// What a block's line says that can be used only once all lines are read: regions and functions
// may be named before they appear.
struct Notes {
  CFRegion* headed = nullptr;
  std::optional<std::string> region;  // the header of the region around
  std::string calls;
  bool listsPredecessors = false;
};

class IrParser {
 public:
  IrParser(CompilerBase& compiler, std::string_view text)
      : compiler_(compiler), cfg_(compiler.irArena.New<SCCFG>(&compiler)) {
    // Cuts the text into views, so it has to stay alive while the parser works. Empty lines are
    // kept, or the line numbers in messages would be wrong.
    for (size_t start = 0; start < text.size();) {
      const size_t end = std::min(text.find('\n', start), text.size());
      lines_.push_back(text.substr(start, end - start));
      start = end + 1;
    }
  }

  SCCFG* Parse() {
    // Set before anything is read, as the compiler is handed on to whatever makes instructions
    // below.
    compiler_.cfg = cfg_;
    table_ = static_cast<SCInstOperandTable*>(
        MakeSCInstInArena(&compiler_.irArena, &compiler_, op::sc_opnd_table));
    // The first pass only collects blocks, so that in the second a branch can name a block further
    // down. The steps behind the passes go from the outside in: edges, regions, calls, and last
    // the sources, whose lookup needs the finished graph.
    EachLine([this](Scanner& line) { FindBlock(line); });
    MakeBlocks();
    EachLine([this](Scanner& line) { ReadLine(line); });
    EndFunction();
    ConnectPredecessors();
    NestRegions();
    ConnectCalls();
    ConnectSources();
    return cfg_;
  }

 private:
  template <class Read>
  void EachLine(Read&& read) {
    for (size_t i = 0; i < lines_.size(); ++i) {
      Scanner line(lines_[i]);
      if (line.AtEnd()) continue;
      try {
        read(line);
      } catch (const std::runtime_error& error) {
        // Only errors from within a line get its number; those thrown by the steps after the two
        // passes name the block, region or function instead, where they can.
        throw std::runtime_error("line " + std::to_string(i + 1) + ": " + error.what());
      }
    }
  }

  // ---- functions and blocks ----

  void FindBlock(Scanner& line) {
    const std::optional<uint32_t> id = BlockId(line.Word());
    if (!id) return;
    // The set holds each id once, so a failed insertion means that a second line describes the
    // block.
    if (!known_.insert(*id).second) line.Fail("this block exists");
    layout_.push_back(*id);
  }

  void MakeBlocks() {
    // The set is sorted, so its last element is the highest id.
    const uint32_t count = known_.empty() ? 0 : *known_.rbegin() + 1;
    for (uint32_t id = 0; id < count; ++id) blocks_.push_back(cfg_->CreateBlockAtEnd());
    // Blocks are created for all ids up to the highest, so that blocks_[id] works, then all are
    // unlinked and only those in the text come back, in its order. With B3 and B0 there are four
    // blocks: the list holds B3, B0, while B1 and B2 stay unlinked.
    for (SCBlock* block : blocks_) block->DListNode::Remove();
    for (const uint32_t id : layout_) cfg_->blocks.Append(blocks_[id]);
    notes_.resize(count);
  }

  void ReadLine(Scanner& line) {
    Scanner ahead = line;
    const std::string_view word = ahead.Word();
    if (const auto id = BlockId(word)) {
      // Goes on behind the block's name, while the other two cases need the line from its start.
      ReadBlock(blocks_[*id], ahead);
    } else if (line.rest().back() == ':') {
      EndFunction();
      ReadFunction(line);
    } else {
      ReadInst(line);
    }
  }

  SCBlock* ReadBlockName(Scanner& line) {
    const std::optional<uint32_t> id = BlockId(line.Word());
    // An id from a gap has a block in blocks_, but an unlinked one, so the range alone wouldn't be
    // enough.
    if (!id || *id >= blocks_.size() || !blocks_[*id]->IsLinked()) line.Fail("expected a block of this text");
    return blocks_[*id];
  }

  void ReadBlockNames(Scanner& line, Vector<SCBlock*>* blocks) {
    do blocks->push_back(ReadBlockName(line));
    while (line.Eat(","));
  }

  void ReadFunction(Scanner& line) {
    // Header and exit stay null unless the line gives them, as in "name from B0 to B5:";
    // EndFunction fills them in.
    func_ = compiler_.irArena.New<FuncRegion>(&compiler_.irArena, nullptr, nullptr);
    funcNames_.emplace_back(line.Word());
    func_->isMain = funcNames_.back() == "main";
    // Number, place in funcNames_ and place in cfg_->functions are the same; ConnectCalls relies
    // on the last two going in step.
    func_->number = static_cast<int32_t>(funcNames_.size()) - 1;
    cfg_->functions.Append(func_);
    if (line.Eat("from")) {
      func_->header = ReadBlockName(line);
      line.Expect("to");
      func_->exit = ReadBlockName(line);
    }
    line.Expect(":");
  }

  void EndFunction() {
    // Nothing is open before the first function, nor at the end of an empty text.
    if (!func_) return;
    if (!block_) throw std::runtime_error("a function needs a block");
    // Without "from ... to ..." a function goes from its first block in the text to its last.
    if (!func_->header) func_->header = firstBlock_;
    if (!func_->exit) func_->exit = block_;
    func_ = nullptr;
    // An instruction behind the next function's line then fails until a block begins, rather than
    // landing in the previous function.
    block_ = nullptr;
  }

  void ReadBlock(SCBlock* block, Scanner& line) {
    // A text may start with a block straight away; it then belongs to a function "main".
    if (!func_) {
      Scanner main("main:");
      ReadFunction(main);
    }
    if (!block_) firstBlock_ = block;
    block_ = block;
    // Holds the function only for now: NestRegions reads it to see where the next function begins
    // and then puts the innermost region in its place.
    block->region = func_;
    Notes& notes = notes_[block->id];
    if (line.Eat("(")) {
      notes.listsPredecessors = true;
      // Goes straight into preds, so the order written here is the one kept. ConnectPredecessors
      // later checks it against the successors.
      ReadBlockNames(line, &block->preds);
      line.Expect(")");
    }
    // Notes follow the last successor without a comma: a comma here would ask for one more block.
    if (line.Eat("->")) ReadBlockNames(line, &block->succs);
    if (line.Eat("~>")) ReadBlockNames(line, &block->seqSuccs);
    while (!line.AtEnd()) {
      ReadNote(block, &notes, line);
      if (!line.Eat(",") && !line.AtEnd()) line.Fail("expected ','");
    }
  }

  void ReadNote(SCBlock* block, Notes* notes, Scanner& line) {
    Arena* arena = &compiler_.irArena;
    const std::string_view word = line.Word();
    const auto place = [&](const char* name) {
      line.Expect(name);
      return ReadBlockName(line);
    };
    if (word == "loop") {
      // Read in a statement of its own, because C++ leaves open in which order the arguments of a
      // call are evaluated, and "footer" stands before "exit" in the text.
      SCBlock* footer = place("footer");
      notes->headed = arena->New<WhileLoop>(block, place("exit"), footer, 1);
    } else if (word == "if") {
      notes->headed = arena->New<IfThenElse>(block, place("exit"));
    } else if (word == "break_if") {
      notes->headed = arena->New<IfWithBreak>(block, place("stay"));
    } else if (word == "table") {
      // Unrolling and "simple_exit" change a loop already noted, so "loop" has to come before them
      // on the line; otherwise they count as unknown notes.
      notes->headed = arena->New<JumpTableRegion>(arena, block, place("exit"));
    } else if (word == "unroll" && notes->headed && notes->headed->IsWhileLoop()) {
      notes->headed->AsWhileLoop()->unrollFactor = static_cast<int32_t>(line.Number());
    } else if (word == "simple_exit" && notes->headed && notes->headed->IsWhileLoop()) {
      notes->headed->AsWhileLoop()->simpleExit = true;
    } else if (word == "in") {
      notes->region = line.Word();
    } else if (word == "calls") {
      notes->calls = line.Word();
    } else if (word == "whole_quad") {
      block->wholeQuad = true;
    } else if (word == "non_residential") {
      block->nonResidential = true;
    } else {
      line.Fail("unknown note on a block: " + std::string(word));
    }
  }

  void ConnectPredecessors() {
    std::vector<std::vector<SCBlock*>> found(blocks_.size());
    for (SCBlock* block : cfg_->blocks) {
      // A block that names the same successor twice is entered twice, as each edge counts.
      for (SCBlock* succ : block->succs) found[succ->id].push_back(block);
      for (SCBlock* succ : block->seqSuccs) succ->seqPreds.push_back(block);
    }
    for (SCBlock* block : cfg_->blocks) {
      // Without a list the predecessors stand in the order of the blocks in the text. A list may
      // reorder them but must name just the same edges: for edges from B1 and B2, "(B2, B1)" is
      // fine and "(B2)" is an error.
      std::vector<SCBlock*>& preds = found[block->id];
      if (!notes_[block->id].listsPredecessors)
        for (SCBlock* pred : preds) block->preds.push_back(pred);
      else if (!std::is_permutation(preds.begin(), preds.end(), block->preds.begin(), block->preds.end()))
        throw std::runtime_error("the predecessors of B" + std::to_string(block->id) + " don't lead to it");
    }
  }

  void NestRegions() {
    SCRegionNesting nesting;
    const CFRegion* func = nullptr;
    cfg_->structured = true;
    for (SCBlock* block : cfg_->blocks) {
      const Notes& notes = notes_[block->id];
      // Compared before block->region is overwritten below; a change means that a new function
      // begins and no region of the last one is open any more.
      if (block->region != func) nesting.Restart(block->region);
      func = block->region;
      CFRegion* around = nesting.Enter(notes.headed);
      // An "in" note overrules what the nesting found.
      if (notes.region) around = FindRegion(*notes.region);
      // A block that heads a region belongs to that region itself, and the region to the one
      // around.
      block->region = notes.headed ? notes.headed : around;
      if (notes.headed) notes.headed->parent = around;
      // Loops count from 1: one inside a loop of depth 1 gets 2. The headers around come first, so
      // their parents are already set when LoopDepth is asked.
      if (notes.headed && notes.headed->IsWhileLoop())
        notes.headed->AsWhileLoop()->depth = around ? around->LoopDepth() + 1 : 1;
      // A block with several ways out but no region that explains them makes the whole graph
      // unstructured.
      if (block->NumSuccs() > 1 && !notes.headed) cfg_->structured = false;
      nesting.Leave(block);
    }
  }

  CFRegion* FindRegion(const std::string& header) const {
    // "in none" puts a block outside of all regions, which differs from having no note.
    if (header == "none") return nullptr;
    const std::optional<uint32_t> id = BlockId(header);
    // Regions headed by the block go before functions: if B0 begins both a function and a loop,
    // "B0" means the loop.
    if (id && *id < blocks_.size() && notes_[*id].headed) return notes_[*id].headed;
    for (FuncRegion* func : cfg_->functions)
      if (id && func->header->id == *id) return func;
    throw std::runtime_error("no region begins with '" + header + "'");
  }

  void ConnectCalls() {
    for (SCBlock* block : cfg_->blocks) {
      const std::string& calls = notes_[block->id].calls;
      if (calls.empty()) continue;
      FuncRegion* callee = cfg_->functions.First();
      // Walks names and functions in step, so funcNames_[i] exists as long as callee isn't null.
      // Of two functions with one name the first is called.
      for (size_t i = 0; callee && funcNames_[i] != calls; ++i) callee = callee->Next();
      if (!callee) throw std::runtime_error("there is no function " + calls);
      AddCallEdge(block, callee, -1);
    }
  }

  // ---- instructions ----

  void ReadInst(Scanner& line) {
    if (!block_) line.Fail("an instruction needs a block");
    std::vector<Source> results;
    // Results and sources are written alike, so only the '=' tells whether the line starts with
    // results.
    if (line.rest().find('=') != std::string_view::npos) {
      do results.push_back(ReadSource(line));
      while (line.Eat(","));
      for (const Source& result : results)
        if (result.constant) line.Fail("a constant can't be a result");
      line.Expect("=");
    }
    const std::string_view mnemonic = line.Word();
    const SCOpcode opcode = SCOpcodeInfoTable::Find(mnemonic);
    SCInst* inst = opcode == op::sc_op_unknown ? nullptr : MakeSCInst(&compiler_, opcode);
    if (!inst) line.Fail("no operation is called '" + std::string(mnemonic) + "'");
    // Word stops at the '.', which leaves the condition to be read apart from the mnemonic.
    if (line.Eat(".")) inst->cond = static_cast<SCCmpCond>(ReadValue(line, NamesOf(inst->cond)));
    for (uint32_t i = 0; i < results.size(); ++i) Define(inst, i, results[i]);

    // Entered before the fields are read, since ReadField notes "root" in the last reader.
    readers_.push_back({inst, {}, {}});
    if (!line.AtEnd() && line.rest()[0] != '{') {
      do readers_.back().sources.push_back(ReadSource(line));
      while (line.Eat(","));
    }
    if (line.Eat("{")) {
      do ReadField(inst, line);
      while (line.Eat(","));
      line.Expect("}");
    }
    if (!line.AtEnd()) line.Fail("expected the line's end");
    // The flags as the text gives them are put back after Append, so they stand whatever inserting
    // does to them.
    const uint32_t flags = inst->flags;
    block_->Append(inst);
    inst->flags = flags;
  }

  void Define(SCInst* inst, uint32_t i, const Source& result) {
    // A "_" keeps its place without a result: in "_, x = ..." x is still result 1.
    if (result.name.first == SCREG_UNKNOWN && !result.size) return;  // there is none in this place
    SCRegType kind = result.name.first;
    if (kind == SCIMP_PARAM && inst->IsExport()) kind = SCEXP_PARAM;  // the two have one name
    inst->SetDstRegWithSize(i, kind, result.name.second, result.size);
  }

  static int ReadValue(Scanner& line, const SCValueNames& names) {
    int value = 0;
    const std::string_view word = line.Word();
    if (!names.Find(word, &value)) line.Fail("unknown value " + std::string(word));
    return value;
  }

  Source ReadSource(Scanner& line) {
    Source source;
    // The marks come in a fixed order, as in -|sext(x)|, and are closed in reverse below. A minus
    // before '#' is the modifier, one behind it belongs to the number.
    source.negate = line.Eat("-");
    source.absolute = line.Eat("|");
    source.signExtend = line.Eat("sext(");
    if (line.Eat("#"))
      ReadImmed(line, &source);
    else
      ReadName(line, &source);
    if (line.Eat("'")) source.definition = static_cast<uint32_t>(line.Number());
    if (line.Eat("[")) {
      // The brackets hold the first byte and the size, not the end: [4:2] is bytes 4 and 5. This
      // size replaces the one after the name.
      source.from = static_cast<uint16_t>(line.Number());
      line.Expect(":");
      source.size = static_cast<uint16_t>(line.Number());
      line.Expect("]");
    }
    if (source.signExtend) line.Expect(")");
    if (source.absolute) line.Expect("|");
    return source;
  }

  static uint16_t ReadSize(Scanner& line, uint32_t usual) {
    return static_cast<uint16_t>(line.Eat(":") ? line.Number() : usual);
  }

  void ReadImmed(Scanner& line, Source* source) {
    const std::string word(line.Word(".+-"));
    source->size = ReadSize(line, 4);
    source->constant = compiler_.irArena.New<SCOperand>(SCOPND_IMMED, 0, source->size);
    // Has to be known first, since 'e' is also a hexadecimal digit: 0x1e5 is no float.
    const bool isHex = word.find('x') != std::string::npos;
    if (isHex || word.find_first_of(".e") == std::string::npos) {
      uint64_t bits = static_cast<uint64_t>(line.ToNumber(word));
      // A negative decimal is cut to its size, so -1 in two bytes becomes 0xffff. Eight bytes are
      // left out because a shift by 64 would be undefined.
      if (!isHex && source->size < 8) bits &= (uint64_t{1} << (8 * source->size)) - 1;
      source->constant->SetImmed(bits);
      return;
    }
    if (source->size == 8)
      source->constant->SetImmed(FloatBits<double, uint64_t>(line, word));
    else
      source->constant->SetImmed(FloatBits<float, uint32_t>(line, word));
  }

  template <class Float, class Bits>
  static Bits FloatBits(const Scanner& line, const std::string& word) {
    Float value = 0;
    const char* end = word.data() + word.size();
    const std::from_chars_result read = std::from_chars(word.data(), end, value);
    // The whole word has to be a number in range: "1.0.0" stops at the second point and fails.
    if (read.ptr != end || read.ec != std::errc()) line.Fail("no number: " + word);
    Bits bits;
    std::memcpy(&bits, &value, sizeof(bits));
    return bits;
  }

  void ReadName(Scanner& line, Source* source) {
    const std::string_view word = line.Word("_-");
    if (word == "_") return;
    // Splits the digits at the end from the name: "B12" becomes "B" and 12. If the word is all
    // digits, npos + 1 wraps to 0 and the name is empty, which FindKind turns down.
    const size_t digits = word.find_last_not_of("0123456789") + 1;
    size_t length = digits;
    // A '-' before the digits belongs to the number, which allows -1.
    if (length > 0 && word[length - 1] == '-') --length;
    const int32_t num = length < word.size() ? static_cast<int32_t>(line.ToNumber(word.substr(length))) : 0;
    const std::string_view kindName = word.substr(0, length);
    // The upper limit also keeps `num + 1` below from overflowing.
    if (num < -1 || num > 1000000) line.Fail("unlikely number in " + std::string(word));

    if (kindName == "B" || kindName == "L") {
      source->size = 4;
      source->constant = compiler_.irArena.New<SCOperand>(SCOPND_LABEL, num, uint16_t{4});
      // "L" makes a label that isn't tied to a block; "B" needs one that the text contains.
      if (kindName == "L") return;
      const auto id = static_cast<uint32_t>(num);
      // From -1 the cast makes a huge id, so it fails here as well.
      if (id >= blocks_.size() || !blocks_[id]->IsLinked()) line.Fail("no such block: " + std::string(word));
      source->constant->SetLabel(blocks_[id]);
      return;
    }
    const SCRegType kind = FindKind(line, kindName);
    source->name = {kind, num};
    source->size = ReadSize(line, SCOperand::UnitSize(kind));
    if (kind == SCOPND_SUBRDESCRIPTOR) source->constant = MakeSubrOperand(line, num);
    if (!IsTempReg(kind)) return;
    int32_t& next = compiler_.nextTemp[kind - SCREG_VTEMP];
    // Keeps NewTemp from handing out a number that the text uses: after temporary 7 the next is at
    // least 8.
    next = std::max(next, num + 1);
  }

  static SCRegType FindKind(const Scanner& line, std::string_view name) {
    for (int32_t kind = 0; kind <= SCOPND_SUBRDESCRIPTOR; ++kind) {
      const char* known = GetOpndStr(static_cast<SCRegType>(kind), false);
      // Where two kinds share a name the lower one wins; Define sorts this out for exports.
      if (known && name == known) return static_cast<SCRegType>(kind);
    }
    line.Fail("no operand is called '" + std::string(name) + "'");
  }

  SCOperand* MakeSubrOperand(const Scanner& line, int32_t id) {
    if (id > 1000) line.Fail("too many subroutines");
    auto* operand = compiler_.irArena.New<SCOperand>(SCOPND_SUBRDESCRIPTOR, id, uint16_t{4});
    while (static_cast<int32_t>(cfg_->subrs.size()) <= id) cfg_->AppendNewSubrDescriptor();
    // Subroutines are made on demand up to this id: id 2 on an empty list appends three. For -1
    // the signed comparison above appends none and the operand holds null.
    operand->SetSubr(id < 0 ? nullptr : cfg_->subrs[id]);
    return operand;
  }

  // ---- fields ----

  void ReadField(SCInst* inst, Scanner& line) {
    // "no" is taken as a whole word, so a field whose name merely begins with it isn't cut.
    const bool on = !line.EatWord("no");
    const std::string_view name = line.Word();
    if (name == "root") {
      readers_.back().isRoot = on;
      return;
    }
    // Flags that every instruction has are tried before the fields of its class.
    for (const SCFlagName& flag : kInstFlagNames) {
      if (name != flag.name) continue;
      inst->Set(flag.flag, on);
      return;
    }
    bool known = false;
    // The class tells the real type, which makes the cast to it right.
    switch (inst->Class()) {
#define SC_CLASS(name_, fields, ...)                               \
  case SCInstClass::name_:                                         \
    known = SetField(static_cast<fields&>(*inst), name, on, line); \
    break;
#include "sc/ir/inst_classes.def"
#undef SC_CLASS
    }
    if (!known) line.Fail("this instruction has no field '" + std::string(name) + "'");
  }

  template <class T>
  static bool SetField(T& inst, std::string_view wanted, bool on, Scanner& line) {
    bool known = false;
    WalkFields(inst, [&](const char* name, auto member) {
      // Once a field has matched, the rest are passed over, so the value is read from the line
      // just once.
      if (known || wanted != name) return;
      known = true;
      auto& value = inst.*member;
      using Value = std::remove_reference_t<decltype(value)>;
      // A bool needs no value behind its name: the name alone sets it and "no" clears it. An enum
      // takes a value's name, the rest a number.
      if constexpr (std::is_same_v<Value, bool>)
        value = on;
      else if constexpr (std::is_enum_v<Value>)
        value = static_cast<Value>(ReadValue(line, NamesOf(value)));
      else
        value = static_cast<Value>(line.Number());
    });
    return known;
  }

  // ---- from names to definitions ----

  void ConnectSources() {
    // Built only now, when all instructions stand in their blocks and all edges exist.
    SCReachingNames names(*cfg_);
    for (const Reader& reader : readers_) {
      for (uint32_t i = 0; i < reader.sources.size(); ++i)
        ConnectSource(names, reader.inst, i, reader.sources[i]);
      // What the text says about being a root goes before the operation's nature, in both
      // directions.
      if (reader.isRoot.value_or(IsRootByNature(*reader.inst))) cfg_->AddToRootSet(reader.inst);
    }
  }

  void ConnectSource(SCReachingNames& names, SCInst* inst, uint32_t i, const Source& source) {
    SCOperand* operand = source.constant;
    // A "_" has size 0 and no constant, so it leaves a null operand in its place.
    if (!operand && source.size) {
      // A number behind the name picks that definition; otherwise the one that reaches this source
      // is looked up. The source's index goes along with the instruction.
      operand = source.definition ? names.GetDefinition(source.name, *source.definition)
                                  : names.Find(*inst, i, source.name);
      // A register that is read but that no definition reaches still needs an operand, so the
      // operand table supplies it.
      if (!operand) operand = MakeUndefined(source);
    }
    inst->SetSrcOperand(i, operand);
    inst->SetSrcSize(i, source.size);
    inst->SetSrcSubLoc(i, source.from);
    SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
    // Only vector ALU instructions store modifiers.
    if (!alu) return;
    alu->SetSrcNegate(i, source.negate);
    alu->SetSrcAbsVal(i, source.absolute);
    alu->SetSrcExtend(i, source.signExtend ? SCEXTEND_SIGN : SCEXTEND_NONE);
  }

  SCOperand* MakeUndefined(const Source& source) {
    SCOperand* operand = table_->FindOrCreateOperand(source.name.first, source.name.second, source.size);
    // The table finds operands by kind and number alone, so a later read may need more bytes than
    // the first. After [0:4], a read of [4:4] widens the operand to 8.
    operand->size = std::max(operand->size, static_cast<uint16_t>(source.from + source.size));
    return operand;
  }

  CompilerBase& compiler_;
  SCCFG* cfg_;
  // Owns the registers that are read without a definition.
  SCInstOperandTable* table_ = nullptr;
  std::vector<std::string_view> lines_;

  // In the order of the text, which becomes the order of cfg_->blocks.
  std::vector<uint32_t> layout_;  // ids of blocks
  std::set<uint32_t> known_;
  std::vector<SCBlock*> blocks_;  // by id
  std::vector<Notes> notes_;      // by block id
  std::vector<std::string> funcNames_;

  // Where the reader stands.
  FuncRegion* func_ = nullptr;
  // The current function's default header, kept until EndFunction.
  SCBlock* firstBlock_ = nullptr;
  SCBlock* block_ = nullptr;

  // In the order of the text; worked off by ConnectSources.
  std::vector<Reader> readers_;
};

}  // namespace

// Throws std::runtime_error at the first mistake in the text. The result lies in the compiler's
// irArena and is also set as compiler.cfg.
SCCFG* ParseIR(CompilerBase& compiler, std::string_view text) { return IrParser(compiler, text).Parse(); }

}  // namespace sc
