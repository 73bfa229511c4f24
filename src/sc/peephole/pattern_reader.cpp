// Reads the two graphs of a rule. rule.h tells the notation.
#include <charconv>

#include "sc/peephole/pattern.h"
#include "sc/peephole/predicates.h"
#include "sc/peephole/rule.h"

namespace sc {
namespace {

// ---- attributes ----

template <class Holder, class T>
Holder* HolderOf(T Holder::*, SCInst& inst) {
  // Holder is deduced from the class that declares the field, so a row of the table needs to name
  // only the field and its value.
  return inst.As<Holder>();
}

// Field and value are template arguments, so each pair becomes a plain function that fits the
// pointer in PatternAttribute. The second parameter is there for the words that depend on the
// compare.
template <auto field, auto value>
void Set(SCInst& inst, const SCInst*) {
  HolderOf(field, inst)->*field = value;
}

// A lane move is told by two fields, so one word has to set both.
template <SCLaneControl control, SCLaneDirection direction>
void SetLanes(SCInst& inst, const SCInst*) {
  inst.AsSCInstVectorAlu()->laneControl = control;
  inst.AsSCInstVectorAlu()->laneDirection = direction;
}

// A row either frees bits or sets a field. Freed bits widen what the matcher accepts; a set field
// goes into the prototype that a found instruction is compared with.
constexpr PatternAttribute kAttributes[] = {
    {"EQ", 0, Set<&SCInst::cond, SCCMP_EQ>},
    {"NE", 0, Set<&SCInst::cond, SCCMP_NE>},
    {"GT", 0, Set<&SCInst::cond, SCCMP_GT>},
    {"GE", 0, Set<&SCInst::cond, SCCMP_GE>},
    {"LT", 0, Set<&SCInst::cond, SCCMP_LT>},
    {"LE", 0, Set<&SCInst::cond, SCCMP_LE>},
    {"NGE", 0, Set<&SCInst::cond, SCCMP_NGE>},
    {"NLE", 0, Set<&SCInst::cond, SCCMP_NLE>},
    {"any cond", SCMATCH_CONDITION, nullptr},
    {"same cond", 0, [](SCInst& inst, const SCInst* compare) { inst.cond = compare->cond; }},
    {"inverse", 0,
     [](SCInst& inst, const SCInst* compare) {
       // The opposite depends on the input type: with a NaN both `a < b` and `a >= b` are false,
       // so GE is the opposite of LT for integers but not for floats.
       inst.cond = Inverse(compare->cond, compare->Info().inputType);
     }},
    {"mirrored", 0, [](SCInst& inst, const SCInst* compare) { inst.cond = Mirrored(compare->cond); }},

    {"clamp", 0, Set<&SCInstVectorAlu::clamp, true>},
    {"any clamp", SCMATCH_CLAMP, nullptr},
    {"any omod", SCMATCH_OUTPUT_MODIFIER, nullptr},
    {"round zero", 0, Set<&SCInstVectorAlu::roundMode, SCROUND_ZERO>},
    {"any round", SCMATCH_ROUND_MODE, nullptr},

    {"mode 1", 0, Set<&SCInstVectorAlu::receiveMode, uint8_t{1}>},
    {"any mode", SCMATCH_RECEIVE_MODE, nullptr},
    {"wave_shl", 0, SetLanes<SCLANE_WAVE_MOVE, SCLANE_SHIFT_LEFT>},
    {"wave_shr", 0, SetLanes<SCLANE_WAVE_MOVE, SCLANE_SHIFT_RIGHT>},
    {"wave_rol", 0, SetLanes<SCLANE_WAVE_MOVE, SCLANE_ROTATE_LEFT>},
    {"wave_ror", 0, SetLanes<SCLANE_WAVE_MOVE, SCLANE_ROTATE_RIGHT>},
    {"row_shl", 0, SetLanes<SCLANE_ROW_MOVE, SCLANE_SHIFT_LEFT>},
    {"row_shr", 0, SetLanes<SCLANE_ROW_MOVE, SCLANE_SHIFT_RIGHT>},
    {"row_ror", 0, SetLanes<SCLANE_ROW_MOVE, SCLANE_ROTATE_RIGHT>},

    {"idxen", 0, Set<&SCInstMemBuf::idxen, true>},
    {"offen", 0, Set<&SCInstMemBuf::offen, true>},
    {"no offen", 0, Set<&SCInstMemBuf::offen, false>},
    {"any address", SCMATCH_IDXEN | SCMATCH_OFFEN | SCMATCH_ADDR64, nullptr},
    {"any format", SCMATCH_DFMT | SCMATCH_NFMT, nullptr},

    {"2D", 0, Set<&SCInstImage::dimension, 2u>},
    {"3D", 0, Set<&SCInstImage::dimension, 3u>},
    {"any dimension", SCMATCH_DIMENSION, nullptr},
    {"d16", 0, Set<&SCInstImage::d16, true>},
    {"any d16", SCMATCH_D16, nullptr},
};

// The lists decide on the operation and the rules on the denormal mode. Offsets and cache controls of an
// access go on to the new one.
constexpr uint32_t kAlwaysFree = SCMATCH_OPCODE | SCMATCH_DENORM_MODE | SCMATCH_GDS | SCMATCH_OFFSET |
                                 SCMATCH_OFFSET0 | SCMATCH_OFFSET1 | SCMATCH_BUFFER_OFFSET | SCMATCH_GLC |
                                 SCMATCH_SLC | SCMATCH_TFE | SCMATCH_LWE | SCMATCH_UNORM;

// The word has to be equal to the last character, inner spaces included. The result points into
// the constant table, so a pattern can keep it.
const PatternAttribute* FindAttribute(std::string_view word) {
  const auto* found = std::find_if(std::begin(kAttributes), std::end(kAttributes),
                                   [&](const PatternAttribute& attribute) { return attribute.word == word; });
  assert(found != std::end(kAttributes));
  return found;
}

// ---- words ----

std::string_view Trimmed(std::string_view text) {
  // For text of blanks alone the search gives npos; the minimum turns that into the length, and
  // everything is removed.
  text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
  // On empty text npos + 1 wraps round to 0, which gives an empty result again.
  return text.substr(0, text.find_last_not_of(' ') + 1);
}

// Leaves the text as it was when the word isn't there, so callers can try several words in turn.
// Text shorter than the word just compares unequal.
bool Take(std::string_view& text, std::string_view word) {
  if (text.substr(0, word.size()) != word) return false;
  text.remove_prefix(word.size());
  return true;
}

// Setting the bit of ' ' maps capitals to small letters ('A' 0x41 becomes 0x61), while digits and
// '-' stay below 'a'.
bool IsLetter(char c) { return (c | ' ') >= 'a' && (c | ' ') <= 'z'; }

// from_chars doesn't take a "0x" itself, so it is removed first. Reading stops at the first
// character that is no digit; with no digits, or a number beyond 64 bits, the value stays 0.
uint64_t ReadDigits(std::string_view text) {
  const int base = Take(text, "0x") ? 16 : 10;
  uint64_t value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value, base);
  return value;
}

// Floats are single ones, with one digit behind the point.
uint64_t ReadConstant(std::string_view text) {
  // The sign is kept apart because the whole part of -0.5 is 0 and would lose it. "-0.5" gives
  // whole 0 and the rest "5", so (10 * 0 + 5) / 10 = 0.5, which is negated before its bits are
  // taken. Without a point, "-16" wraps to 2^64 - 16, so narrower reads of its low bytes are right
  // too.
  const bool negative = Take(text, "-");
  const uint64_t whole = ReadDigits(TakeUpTo(text, '.'));
  if (text.empty()) return negative ? 0 - whole : whole;
  const float magnitude = static_cast<float>(10 * whole + ReadDigits(text)) / 10;
  return FloatBits(negative ? -magnitude : magnitude);
}

// Moves the text past a suffix that it knows. Otherwise the text stays in place, for ReadPart to
// go on from there.
PatternOperand::Kinds ReadKinds(std::string_view& text) {
  if (Take(text, ":v")) return PatternOperand::InVectors;
  if (Take(text, ":s")) return PatternOperand::InScalars;
  if (Take(text, ":r")) return PatternOperand::InRegisters;
  return Take(text, ":u") ? PatternOperand::NotInVectors : PatternOperand::Any;
}

// "[*]" has to be tried before "[", which would match it as well. The second number of a piece is
// its size, not its end: "[2:2]" is the upper two bytes of a dword.
void ReadPart(std::string_view& text, PatternOperand* operand) {
  if (Take(text, "[*]")) operand->part = PatternOperand::AnyPiece;
  if (!Take(text, "[")) return;
  operand->part = PatternOperand::Piece;
  operand->from = static_cast<uint8_t>(ReadDigits(TakeUpTo(text, ':')));
  operand->size = static_cast<uint8_t>(ReadDigits(TakeUpTo(text, ']')));
}

// ---- graphs ----

class PatternReader {
 public:
  // The pattern is made in the arena and outlives the reader. It refers to the rule instead of
  // copying it, so the rule has to live as long.
  PatternReader(const Rule& rule, CompilerBase* compiler)
      : compiler_(compiler),
        arena_(&compiler->irArena),
        pattern_(arena_->New<PeepholePattern>(rule, arena_)) {}

  // The order matters: letters of the new graph are looked up in the old one, and placing needs
  // every takesOver. Within a graph, an instruction has to come after those whose results it
  // reads, since Name sees only what has been added already.
  const PeepholePattern* Read() {
    const Rule& rule = pattern_->rule;
    for (std::string_view text = rule.from; !text.empty();) AddSource(ReadInst(TakeUpTo(text, ';')));
    inTarget_ = true;
    for (std::string_view text = rule.to; !text.empty();) AddTarget(ReadInst(TakeUpTo(text, ';')));
    PlaceTargets();
    // Until here the benefit is the time of the old instructions less that of the new ones; a
    // number in the rule replaces it. The matcher still subtracts the cost of what stays.
    if (rule.benefit != Rule::kComputedBenefit) pattern_->benefit = rule.benefit;
    // MatchState holds found and new instructions in arrays of this length.
    assert(pattern_->srcInsts.size() <= PeepholePattern::kMostInsts);
    assert(pattern_->tgtInsts.size() <= PeepholePattern::kMostInsts);
    return pattern_;
  }

 private:
  // opcodes [attribute, ...] source, ... -> result
  PatternInst* ReadInst(std::string_view text) {
    auto* inst = arena_->New<PatternInst>(arena_);
    text = Trimmed(text);
    ListOpcodes(TakeUpTo(text, ' '), &inst->opcodes);
    if (Take(text, "["))
      for (std::string_view words = TakeUpTo(text, ']'); !words.empty();)
        inst->attributes.push_back(FindAttribute(Trimmed(TakeUpTo(words, ','))));

    // Without an arrow the minimum gives the length, so the whole rest is sources, and `result`
    // stays 0.
    const size_t arrow = std::min(text.find("->"), text.size());
    for (std::string_view sources = Trimmed(text.substr(0, arrow)); !sources.empty();) {
      const std::string_view source = Trimmed(TakeUpTo(sources, ','));
      if (source == "...")
        inst->hasRest = true;
      else
        inst->srcs.at(inst->numSrcs++) = ReadOperand(source);
    }
    text.remove_prefix(arrow);
    if (Take(text, "-> ")) {
      inst->result = text[0];
      inst->makesMask = text.substr(1) == ":b";
    }
    return inst;
  }

  // Prefixes are taken in the order ~ - | #. "~-|a:v|" sets all three flags, names a, limits it to
  // vectors and leaves "|" for the assertion at the end.
  PatternOperand ReadOperand(std::string_view text) {
    PatternOperand operand;
    operand.carriesModifiers = Take(text, "~");
    operand.negate = Take(text, "-");
    operand.absolute = Take(text, "|");
    const bool isConstant = Take(text, "#");
    // A minus before '#' has become a modifier by now, while one behind it belongs to the number:
    // "#-1" is a constant with all 64 bits set.
    if (!IsLetter(text[0])) {
      operand.role = PatternOperand::Fixed;
      operand.value = ReadConstant(text);
      return operand;
    }
    Name(text[0], &operand);
    text.remove_prefix(1);
    operand.kinds = isConstant ? PatternOperand::Constant : ReadKinds(text);
    ReadPart(text, &operand);
    assert(text == (operand.absolute ? "|" : ""));
    return operand;
  }

  // Decides what a letter stands for. Computed and Fresh operands return early without a slot, as
  // the match finds no place where they are read. A Result goes on to get one, because the matcher
  // notes there who reads it.
  void Name(char letter, PatternOperand* operand) {
    const auto is = [operand](PatternOperand::Role role, int index) {
      operand->role = role;
      operand->index = static_cast<uint8_t>(index);
    };
    for (int i = 0; inTarget_ && i < 2; ++i)
      if (pattern_->rule.lets[i].name == letter) return is(PatternOperand::Computed, i);
    // Old results are looked up before new ones, so a letter that names both counts as the old
    // one.
    if (const int def = PeepholePattern::Defining(pattern_->srcInsts, letter); def >= 0) {
      is(PatternOperand::Result, def);
      NoteRead(pattern_->srcInsts[def]);
    } else if (const int made = PeepholePattern::Defining(pattern_->tgtInsts, letter); made >= 0) {
      return is(PatternOperand::Fresh, made);
    }
    auto& letters = pattern_->letters;
    // Slots are given in the order in which letters are first read, and only by the old graph. A
    // new instruction that reads an unknown letter fails the assertion in SlotOf.
    if (!inTarget_ && std::find(letters.begin(), letters.end(), letter) == letters.end())
      letters.at(pattern_->numLetters++) = letter;
    operand->slot = static_cast<uint8_t>(pattern_->SlotOf(letter));
  }

  // Counts the reads that the old graph accounts for. If it reads a result twice, maxUses is 2,
  // and a third use in the program tells CostOfKept that the instruction has to stay.
  void NoteRead(PatternInst* def) const {
    if (inTarget_)
      def->readByTarget = true;
    else
      ++def->maxUses;
  }

  void AddSource(PatternInst* inst) {
    inst->prototype = MakePrototype(*inst);
    MatchFlags& flags = inst->matchFlags;
    flags.ignore = kAlwaysFree;
    for (const PatternAttribute* attribute : inst->attributes) flags.ignore |= attribute->frees;
    // Bit i stands for source i: "~a, b, ~c" gives 5. The same mask serves for negation, absolute
    // value and extension, so '~' covers all three.
    for (uint32_t i = 0; i < inst->numSrcs; ++i)
      flags.negate |= uint32_t{inst->srcs[i].carriesModifiers} << i;
    flags.absolute = flags.extend = flags.negate;

    // Taken before the instruction is added, so the size is the index that it is about to get.
    if (pattern_->compare == PatternInst::kNone && (flags.ignore & SCMATCH_CONDITION))
      pattern_->compare = static_cast<int>(pattern_->srcInsts.size());
    // The prototype has the first opcode of the list, so its time stands for all the alternatives.
    pattern_->benefit += static_cast<int>(inst->prototype->TimeCost());
    pattern_->srcInsts.push_back(inst);
  }

  void AddTarget(PatternInst* inst) {
    const SCInst* prototype = MakePrototype(*inst);
    const Vector<PatternInst*>& sources = pattern_->srcInsts;
    // One without a result stands for a root without one.
    inst->takesOver = PeepholePattern::Defining(sources, inst->result);
    // The matcher charges nothing for an instruction that is taken over, and it no longer accepts
    // the scalar twin in its place.
    if (inst->takesOver != PatternInst::kNone) sources[inst->takesOver]->takenOver = true;
    // Runs to the front without stopping, so of several old instructions with a rest and the same
    // class the first one becomes the model.
    for (uint32_t i = sources.size(); inst->hasRest && i-- > 0;)
      if (sources[i]->hasRest && sources[i]->prototype->Class() == prototype->Class())
        inst->model = static_cast<int>(i);
    pattern_->benefit -= static_cast<int>(prototype->TimeCost());
    pattern_->tgtInsts.push_back(inst);
  }

  // New instructions stand before the next one whose result is taken over.
  void PlaceTargets() {
    // Goes backwards and carries the last place along. If three new instructions take over
    // nothing, 1 and the root 3, they get the places 1, 1 and 3. The last one has to take over the
    // root, or those at the end would have no place of their own.
    int place = static_cast<int>(pattern_->Root());
    assert(pattern_->tgtInsts.back()->takesOver == place);
    for (uint32_t i = pattern_->tgtInsts.size(); i-- > 0;) {
      PatternInst* inst = pattern_->tgtInsts[i];
      if (inst->takesOver != PatternInst::kNone) place = inst->takesOver;
      inst->place = place;
    }
  }

  // An instruction with the attributes and modifiers, and with room for the operands, but without any.
  SCInst* MakePrototype(const PatternInst& inst) const {
    constexpr uint32_t kMostWithRest = 8;
    constexpr uint16_t kAnyWidth = 8;
    // One opcode is enough for a whole list, since kAlwaysFree leaves the opcode out of the
    // comparison.
    SCInst* prototype = MakeSCInstInArenaWithId(arena_, compiler_, inst.Opcode(0), 0);
    // No compare has been found yet, so the prototype stands in for it, and "same cond" leaves its
    // condition unchanged.
    for (const PatternAttribute* attribute : inst.attributes)
      if (attribute->set) attribute->set(*prototype, prototype);
    prototype->SetDstOperand(inst.hasRest ? kMostWithRest : 0, nullptr);
    if (inst.hasRest) prototype->SetSrcOperand(kMostWithRest, nullptr);
    for (uint32_t i = 0; i < inst.numSrcs; ++i) {
      prototype->SetSrcSize(i, kAnyWidth);
      // Modifiers are set on vector ALU instructions alone; for others they stay just in the
      // PatternOperand.
      if (SCInstVectorAlu* alu = prototype->AsSCInstVectorAlu()) {
        alu->SetSrcNegate(i, inst.srcs[i].negate);
        alu->SetSrcAbsVal(i, inst.srcs[i].absolute);
      }
    }
    return prototype;
  }

  CompilerBase* const compiler_;
  Arena* const arena_;
  PeepholePattern* const pattern_;
  // While false, new letters get slots and reads count towards maxUses; afterwards letters can
  // also mean lets and new results.
  bool inTarget_ = false;
};

}  // namespace

// Each call reads the text anew and takes more arena memory.
const PeepholePattern* ReadPattern(const Rule& rule, CompilerBase* compiler) {
  return PatternReader(rule, compiler).Read();
}

}  // namespace sc
