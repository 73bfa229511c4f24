// Reads rows of expansions.def.
#include "ilc/il2ir/expansion.h"

#include <cassert>
#include <charconv>
#include <cstring>
#include <string>

namespace ilc::il2ir {
namespace {

// ExpansionId is the index into this table, so its values have to keep the order of the rows in
// expansions.def.
constexpr const char* kTexts[] = {
#define EXPANSION(name, ...) __VA_ARGS__,
#include "ilc/il2ir/expansions.def"
#undef EXPANSION
};

// Fields of the control field.
struct Field {
  std::string_view name;
  uint8_t bit, width;
};
// Several fields share the low bits: what these mean depends on the name that a row uses.
constexpr Field kFields[] = {{"zero", 0, 2}, {"relation", 0, 3}, {"value", 6, 3}, {"bit", 0, 3},
                             {"flag", 0, 1}, {"norm", 2, 1},     {"shape", 0, 3}};

// Leaves of each "{field: a | b | c}" the part that the field's value counts to; the last one serves for
// higher ones.
std::string Choose(std::string_view text, uint32_t control) {
  // With "{zero: a | b | c}" a control of 1 leaves " b ", and 3 leaves " c", as there is no fourth
  // part. The blanks may stay, since Reader skips them.
  std::string chosen;
  for (;;) {
    const size_t open = text.find('{');
    chosen += text.substr(0, open);
    if (open == std::string_view::npos) return chosen;
    const size_t colon = text.find(':', open), close = text.find('}', open);
    const std::string_view name = text.substr(open + 1, colon - open - 1);
    // The name has to match one in kFields exactly, for the search has no other end.
    const Field* field = std::begin(kFields);
    while (field->name != name) ++field;
    std::string_view parts = text.substr(colon + 1, close - colon - 1);
    // The shift binds tighter than the mask: for `value`, a control of 0x80 gives 2, which drops
    // two parts.
    for (uint32_t value = control >> field->bit & ((1u << field->width) - 1); value != 0; --value) {
      const size_t bar = parts.find('|');
      if (bar == std::string_view::npos) break;
      parts.remove_prefix(bar + 1);
    }
    chosen += parts.substr(0, parts.find('|'));
    text.remove_prefix(close + 1);
  }
}

// A Reader serves for one text, as Read() gives the expansion away. at_ and the names in temps_
// point into the string, which has to outlive it. Take() skips the blanks behind what it takes,
// but Word() doesn't: its callers look at the character right behind a name, such as a dot.
class Reader {
 public:
  explicit Reader(const std::string& text) : at_(text.c_str()) {}

  std::unique_ptr<Expansion> Read() {
    for (Skip(); *at_; Take(';')) ReadStep();
    expansion_->temps = static_cast<uint8_t>(temps_.size());
    return std::move(expansion_);
  }

 private:
  void Skip() {
    while (*at_ == ' ' || *at_ == '\n') ++at_;
  }
  bool Take(char c) {
    if (*at_ != c) return false;
    ++at_;
    Skip();
    return true;
  }
  std::string_view Word() {
    const char* first = at_;
    while (std::isalnum(static_cast<unsigned char>(*at_)) || *at_ == '_') ++at_;
    const std::string_view word(first, static_cast<size_t>(at_ - first));
    assert(!word.empty());
    return word;
  }

  // Sources are called a, b, c and e, the destination d. A number behind the letter tells the row of a
  // matrix.
  template <class T>
  void ReadName(T& operand) {
    // The position in here is the source's number: "b2" is source 1 with row 2.
    constexpr std::string_view kSources = "abce";
    const std::string_view word = Word();
    const bool isNamed =
        word.size() == 1 || (word.size() == 2 && std::isdigit(static_cast<unsigned char>(word[1])));
    const size_t source = isNamed ? kSources.find(word[0]) : std::string_view::npos;
    if (isNamed && (source != std::string_view::npos || word[0] == 'd')) {
      operand.place = word[0] == 'd' ? Expansion::Place::Destination : Expansion::Place::Source;
      operand.number = word[0] == 'd' ? 0 : static_cast<uint8_t>(source);
      operand.row = word.size() == 2 ? static_cast<uint8_t>(word[1] - '0') : 0;
      return;
    }
    // Other words are temporaries, numbered from 0 as they first appear. "t1" is one as well, and
    // its digit tells no row.
    operand.place = Expansion::Place::Temp;
    size_t number = 0;
    while (number < temps_.size() && temps_[number] != word) ++number;
    if (number == temps_.size()) temps_.push_back(word);
    operand.number = static_cast<uint8_t>(number);
  }

  void ReadStep() {
    expansion_->steps.emplace_back();
    Expansion::Step& step = expansion_->steps.back();
    // The first letters decide here, so a temporary that is written to can't have a name that
    // begins with "end" or "Ir".
    if (std::string_view(at_, 3) == "end") {
      step.op = IrNone;
      Word();
      return;
    }
    if (std::string_view(at_, 2) != "Ir") {
      ReadName(step);
      if (Take('.')) {
        // Letters add to an empty mask: ".xz" writes just these two. Without a dot the step keeps
        // kWriteAll.
        step.mask = kWriteNone;
        for (const char letter : Word()) step.mask[ChannelOf(letter)] = kWritten;
      }
      Skip();
      Take('=');
    }
    // Without an operation the step keeps IrMovFloat, so "d = a" is a move.
    if (std::string_view(at_, 2) == "Ir") {
      step.op = OpByName(std::string(Word()).c_str());
      assert(step.op != IrNone);
      Skip();
      if (*at_ == ';' || !*at_) return;
    }
    do step.sources.push_back(ReadOperand());
    while (Take(','));
  }

  static int ChannelOf(char letter) { return letter == 'w' ? 3 : letter - 'x'; }

  Expansion::Operand ReadOperand() {
    Expansion::Operand operand;
    // A minus belongs to a number only when a digit follows at once; otherwise it negates the
    // operand.
    const bool isNumber = std::isdigit(static_cast<unsigned char>(*at_)) ||
                          (*at_ == '-' && std::isdigit(static_cast<unsigned char>(at_[1])));
    if (isNumber || *at_ == '(') {
      ReadLiteral(operand);
      return operand;
    }
    operand.negate = Take('-');
    operand.absolute = Take('|');
    ReadName(operand);
    if (*at_ == '.') {
      ++at_;
      const std::string_view channels = Word();
      // A short swizzle repeats its last letter: ".xy" becomes xyyy.
      for (size_t i = 0; i < 4; ++i)
        operand.swizzle[static_cast<int>(i)] =
            static_cast<uint8_t>(ChannelOf(channels[std::min(i, channels.size() - 1)]));
    }
    if (operand.absolute) Take('|');
    Skip();
    return operand;
  }

  void ReadLiteral(Expansion::Operand& operand) {
    if (!Take('(')) {
      operand.literal[0] = ReadNumber();
      for (Konst& channel : operand.literal) channel = operand.literal[0];
      return;
    }
    for (Konst& channel : operand.literal) {
      channel = ReadNumber();
      Take(',');
    }
    Take(')');
  }

  // A float, or an integer with an "i" behind it.
  Konst ReadNumber() {
    Konst number;
    const char* end = at_ + std::strlen(at_);
    if (std::string_view(at_, 2) == "0x") {
      number.kind = Konst::Integer;
      at_ = std::from_chars(at_ + 2, end, number.value, 16).ptr;
    } else {
      // Integers can pass through here because a double holds each int32_t exactly, which a float
      // doesn't.
      double value;
      at_ = std::from_chars(at_, end, value).ptr;
      number =
          *at_ == 'i' ? Konst::OfInt(static_cast<int32_t>(value)) : Konst::OfFloat(static_cast<float>(value));
    }
    Take('i');
    Skip();
    return number;
  }

  const char* at_;
  std::unique_ptr<Expansion> expansion_ = std::make_unique<Expansion>();
  std::vector<std::string_view> temps_;
};

}  // namespace

const Expansion& Expansions::Find(ExpansionId id, uint32_t control) {
  const char* text = kTexts[static_cast<int>(id)];
  const bool hasAlternatives = std::string_view(text).find('{') != std::string_view::npos;
  // A row without alternatives reads the same for each control, so it gets one entry. `control`
  // has to fit into the low 16 bits, or it would run into the id.
  const uint32_t key = static_cast<uint32_t>(id) << 16 | (hasAlternatives ? control : 0);
  std::unique_ptr<Expansion>& expansion = read_[key];
  // The chosen text lives until the end of this statement, which is long enough for the Reader.
  // The expansion has its own allocation, so references to it survive the growth of the map.
  if (!expansion) expansion = Reader(Choose(text, control)).Read();
  return *expansion;
}

}  // namespace ilc::il2ir
