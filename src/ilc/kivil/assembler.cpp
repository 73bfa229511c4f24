// Assembles a program's text. A statement begins with a keyword, whose row in the table of instructions tells
// which modifiers and operands follow. An error ends its statement, and reading goes on in the next line.
#include "ilc/kivil/assembler.h"

#include <algorithm>
#include <bitset>
#include <cmath>
#include <unordered_map>
#include <utility>

#include "ilc/kivil/lanes.h"
#include "ilc/kivil/modifiers.h"
#include "ilc/kivil/operand_parser.h"
#include "ilc/kivil/text_cursor.h"
#include "support/text.h"

namespace ilc::kivil {
namespace {

// ---- what words mean ----

struct Keywords {
  std::unordered_map<std::string, Opcode> exact;    // only in small letters
  std::unordered_map<std::string, Opcode> anyCase;  // a digit or another word may follow at once
};

// Built on the first call by including the table of instructions with macros that turn each row
// into an entry. An alias adds a second spelling for an opcode that has its own row.
const Keywords& keywords() {
  static const Keywords all = [] {
    Keywords words;
#define IL(name, number, operands, sources, group, omba, vessa) words.exact.emplace(#name, il_##name);
#define WORD(name, number, operands, sources, group, omba, vessa) words.anyCase.emplace(#name, il_##name);
// Expands to nothing, so these opcodes have no keyword of their own and can be reached only
// through code, as il_dcl_input_custom is in name().
#define HIDDEN(name, number, operands, sources, group, omba, vessa)
#define ALIAS(spelling, name) words.exact.emplace(#spelling, il_##name);
#include "ilc/kivil/instructions.def"
    // Shares its opcode with another declaration. parseStatement looks at the spelling to know
    // which of the two it reads.
    words.anyCase.emplace("dcl_immed_cbcount", il_dcl_cb);
    return words;
  }();
  return all;
}

// A signed number with so many bits; what is out of their range becomes the nearest that isn't.
uint32_t toFixed(double value, int integerBits, int fractionBits) {
  const double limit = 1 << (integerBits - 1), step = 1.0 / (1 << fractionBits);
  const double inRange = std::clamp(value, -limit, limit - 2 * step);
  // The quotient is cut toward zero, then masked so that the sign doesn't spill into neighbouring
  // fields. With 7 and 1 bits, 1.25 becomes 2 and -1.5 becomes -3, which is stored as 0xFD.
  return static_cast<uint32_t>(static_cast<int32_t>(inRange / step)) &
         ((1u << (integerBits + fractionBits)) - 1);
}

// Turns one statement after another into a Statement and writes it out as tokens. The keyword
// fixes the group and the operand letters, modifiers fill bits of the statement's words, and
// operands are appended behind them. What later statements need to know of earlier ones, such as
// which UAVs are raw or arenas, is kept apart from the state that each statement resets.
class Assembler {
 public:
  Assembler(std::string_view text, const std::function<void(const std::string&)>& report)
      : cursor_(text), report_(report) {}

  Assembly run() {
    bool isEmpty = true;
    for (cursor_.skipBlanks(); !cursor_.isAtEnd(); cursor_.skipBlanks()) {
      isEmpty = false;
      tryStatement([this] { parseStatement(); });
    }
    // A text with nothing but blanks is an error too. It goes through tryStatement so that it is
    // counted and reported like the others.
    if (isEmpty) tryStatement([] { fail(); });
    result_.usesGenericIo |= operands_.hasGenericIo;
    result_.readsFog = operands_.readsFog;
    return std::move(result_);
  }

 private:
  // Runs one parser and turns its SyntaxError into a count and two reports. Tokens are appended
  // after a statement's checks, so one that fails a check adds none.
  template <class Parse>
  void tryStatement(Parse parse) {
    // Kept for an error at the end of the text, where nothing is left to quote and the statement's
    // first word is named instead.
    start_ = cursor_;
    try {
      parse();
    } catch (const SyntaxError& error) {
      ++result_.errors;
      const std::string near(cursor_.isAtEnd() ? start_.word() : cursor_.rest().substr(0, nearLength()));
      report_("Error: IL Text Translator(line=" + std::to_string(cursor_.line()) + ") near " + near +
              ":  \n");
      report_("\t" + error.message + std::string(62, ' ') + "\n");
      cursor_.skipLine();
    }
  }

  // At least one character, so that a sign which belongs to no word is still quoted.
  size_t nearLength() const { return std::max<size_t>(cursor_.word().size(), 1); }

  void parseStatement() {
    if (cursor_.accept(';')) return parseComment();
    // This declaration is read and dropped: its number reaches no token.
    if (cursor_.acceptText("dcl_num_blk_per_group")) {
      cursor_.number();
      return;
    }
    if (parseVersion()) return;
    // An error may have left the last statement half filled, so its state is cleared here and not
    // at the end.
    statement_ = {};
    given_.clear();
    resultModifiers_ = {};
    precise_.reset();
    // Must be asked before takeKeyword moves the cursor, because the opcode alone doesn't tell the
    // two spellings apart.
    isImmediateBuffer_ = kcl::equalsIgnoringCase(cursor_.word(), "dcl_immed_cbcount");
    statement_.opcode = takeKeyword();
    // Defaults go in before the modifiers, which may overwrite them. The checks wait until the
    // modifiers are read, as these may stand in different orders.
    begin();
    parseModifiers();
    checkModifiers();
    result_.usesGenericIo |= isGiven("_ieee");
    if (group() >= Group::UavLoad && group() <= Group::UavAtomic) checkUav();
    if (isImmediateBuffer_)
      parseImmediateBuffer();
    else
      parseOperands();
    // The first destination takes these modifiers away, so any still here were written on an
    // instruction without one.
    if (resultModifiers_.hasModifiers) fail("there is no result that modifiers could change");
    // Comes after the checks, so that a declaration with an error in it doesn't mark its UAV.
    noteDeclaration();
    // The precision is a token of its own in front of the instruction, with the channel mask from
    // bit 16 on. Components 0 and 2 give the mask 5.
    if (precise_) result_.tokens.push_back(il_prec | *precise_ << 16);
    write(statement_, result_.tokens);
  }

  void parseComment() {
    statement_ = {};
    statement_.first = statement_.opcode = il_comment;
    const TextCursor begin = cursor_;
    cursor_.skipLine();
    // The text is what the cursor passed over: the rest before the skip, less the rest after it.
    statement_.comment = begin.rest().substr(0, begin.rest().size() - cursor_.rest().size());
    // The limit is 65535 words of 4 bytes, so 262139 bytes still pass and 262140 don't.
    if (statement_.comment.size() >= 0xFFFF * sizeof(uint32_t)) fail("comment too long");
    write(statement_, result_.tokens);
  }

  // "il_cs_2_0", and maybe "_rt" and "_mp".
  bool parseVersion() {
    // The order matters: a name's index is the stage number in the version token, and the test
    // against Version::Geometry relies on it too.
    constexpr const char* kStages[] = {"il_vs", "il_ps", "il_gs", "il_cs", "il_hs", "il_ds"};
    uint32_t stage = 0;
    while (stage < std::size(kStages) && !cursor_.acceptText(kStages[stage])) ++stage;
    if (stage == std::size(kStages)) return false;
    if (hasVersion_) fail("the program has a version already");
    hasVersion_ = true;
    result_.usesGenericIo |= stage >= Version::Geometry;
    // A version without numbers counts as 2.0.
    uint32_t major = 2, minor = 0, properties = 0;
    // The digit behind the underscore tells a version number from "_rt" or "_mp".
    if (cursor_.peek() == '_' && isDigit(cursor_.peek(1))) {
      cursor_.expect('_');
      major = cursor_.number(255, "major version");
      cursor_.expect('_');
      minor = cursor_.number(255, "minor version");
    }
    while (cursor_.isNext("_")) {
      if (cursor_.acceptText("_rt"))
        properties |= 1 << 25;
      else if (cursor_.acceptText("_mp"))
        properties |= 1 << 24;
      else
        fail();
    }
    result_.tokens.push_back(0);
    // For "il_cs_2_0" this is 3 << 16 | 2 << 8 | 0, or 0x30200.
    result_.tokens.push_back(properties | stage << 16 | major << 8 | minor);
    return true;
  }

  // The longest keyword behind which a modifier may begin, or for some keywords a number.
  Opcode takeKeyword() {
    constexpr size_t kLongest = 40;
    const std::string word(cursor_.word().substr(0, kLongest)), small = kcl::lowerCase(word);
    // Tries the whole word first and then drops one character at a time. If "a" and "a_b" were
    // both keywords, "a_b_c" would give "a_b" and leave "_c" to the modifiers.
    for (size_t length = word.size(); length != 0; --length) {
      // The end of the word counts as an underscore, so a keyword without modifiers passes the
      // same test.
      const char next = length < word.size() ? word[length] : '_';
      const auto exact = keywords().exact.find(word.substr(0, length));
      const auto any = keywords().anyCase.find(small.substr(0, length));
      const bool isExact = next == '_' && exact != keywords().exact.end();
      const bool isAny = (next == '_' || isDigit(next)) && any != keywords().anyCase.end();
      if (!isExact && !isAny) continue;
      cursor_.advance(length);
      return isExact ? exact->second : any->second;
    }
    fail();
  }

  Group group() const { return info(statement_.opcode).group; }

  void begin() {
    constexpr uint32_t kGenericUsage = 6, kDefaultStride = 4;
    const std::string_view operands = info(statement_.opcode).operands;
    statement_.first = statement_.opcode;
    // Each 'W' reserves a word that modifiers fill by its place. Numbers read as operands are
    // pushed behind these, so with "WWL" the number becomes values[2].
    statement_.values.assign(std::count(operands.begin(), operands.end(), 'W'), 0);
    switch (statement_.opcode) {
      case il_dcl_input:
      case il_dcl_output:
        statement_.first |= kGenericUsage << 16;
        [[fallthrough]];
      case il_mdef:
        operands_.hasGenericIo = true;
        break;
      case il_dcl_typeless_uav:
        // Holds when no modifier gives another stride, and noteDeclaration then takes the UAV for
        // a raw one.
        statement_.values[0] = kDefaultStride;
        break;
      default:
        break;
    }
  }

  // ---- modifiers ----

  void parseModifiers() {
    while (cursor_.isNext("_")) parseModifier();
    for (const Modifier* const* modifier = modifiersOf(group()); *modifier; ++modifier) {
      // A number without a name is a bare value in parentheses. findModifier can't find it, since
      // an empty text is never longer than the best match, so it is demanded here, once the named
      // ones before it are read. It isn't entered in given_.
      const bool isNumber = !*(*modifier)->text && (*modifier)->form() == Modifier::Number;
      if (isNumber) {
        set(**modifier, parenthesized(**modifier));
        while (cursor_.isNext("_")) parseModifier();
      }
      if ((*modifier)->form() == Modifier::GlobalFlags) parseGlobalFlags(**modifier);
    }
  }

  struct Found {
    const Modifier* modifier = nullptr;
    size_t length = 0;
    uint32_t word = 0;  // the value, where the modifier is a word
  };

  // Of all modifiers that may stand here, the longest is meant.
  Found findModifier() const {
    Found best;
    const auto consider = [&](const Modifier* modifier, std::string_view text, uint32_t word) {
      // Being strictly longer is required, so of two equal matches the first in the table stays.
      if (text.size() > best.length && cursor_.isAt(text)) best = {modifier, text.size(), word};
    };
    for (const Modifier* const* modifier = modifiersOf(group()); *modifier; ++modifier) {
      const std::string_view text = (*modifier)->text;
      // A text with a slash holds two spellings of one modifier.
      const size_t end = std::min(text.find('/'), text.size());
      consider(*modifier, text.substr(0, end), 0);
      if (end != text.size()) consider(*modifier, text.substr(end + 1), 0);
      if ((*modifier)->form() != Modifier::Word) continue;
      // Values are counted up from 0 until there is no name. An empty name is a gap in the
      // numbering, which is passed over without ending the search.
      for (uint32_t word = 0; const std::optional<std::string_view> name = (*modifier)->names->nameOf(word);
           ++word)
        if (!name->empty()) consider(*modifier, "_" + std::string(*name), word);
    }
    return best;
  }

  void parseModifier() {
    const Found found = findModifier();
    // Modifiers of the result compete with the instruction's own. The longer match wins, and on a
    // tie the instruction's. The result isn't read yet, so they wait in resultModifiers_.
    const ResultModifier* result = findResultModifier(cursor_.rest());
    if (result && std::string_view(result->text).size() > found.length) {
      cursor_.acceptText(result->text);
      return result->applyTo(resultModifiers_);
    }
    if (found.modifier) {
      cursor_.advance(found.length);
      const uint32_t value = takeValue(*found.modifier, found.word);
      given_.push_back({found.modifier, value});
      return set(*found.modifier, value);
    }
    if (cursor_.acceptText("_prec")) return parsePrecision();
    if (group() == Group::ReadOther) return readLanes(cursor_, statement_);
    const std::string_view word = cursor_.word();
    // Names just the first of several: of "_foo_bar" the message shows "_foo".
    refuse(word.substr(0, word.find('_', 1)));
  }

  [[noreturn]] void refuse(std::string_view modifier) {
    fail("modifier " + std::string(modifier) + " is not valid for " + info(statement_.opcode).name);
  }

  void parsePrecision() {
    constexpr uint32_t kAllChannels = 15;
    // Without parentheses the whole result is precise. Empty parentheses give the mask 0, which is
    // still a value, so the token is written all the same.
    precise_ = kAllChannels;
    if (cursor_.peek() != '(') return;
    cursor_.advance(1);
    for (precise_ = 0; cursor_.peek() != ')'; cursor_.advance(1)) {
      const int component = componentOf(cursor_.peek());
      if (component < 0) fail();
      *precise_ |= 1 << component;
    }
    cursor_.advance(1);
  }

  uint32_t takeValue(const Modifier& modifier, uint32_t wordValue) {
    switch (modifier.form()) {
      case Modifier::Word:
        return wordValue;
      case Modifier::Arena:
      case Modifier::Flag:
        return 1;
      default:
        return parenthesized(modifier);
    }
  }

  uint32_t parenthesized(const Modifier& modifier) {
    cursor_.expect('(');
    const uint32_t value = argument(modifier);
    cursor_.expect(')');
    return value;
  }

  uint32_t argument(const Modifier& modifier) {
    constexpr uint32_t kLastUav = 1023, kLastCount = 4095, kEndless = 0x1FFF;
    const std::string_view text = modifier.text;
    switch (modifier.form()) {
      case Modifier::Number:
        // The cap at 1023 keeps a UAV's id within the 1024 bits of rawUavs_ and arenas_, which are
        // indexed by it.
        if (kcl::startsWith(text, "_id"))
          return cursor_.number(std::min(modifier.mask(), kLastUav),
                                statement_.opcode == il_dcl_arena_uav ? "dcl_arena_uav_id" : "uav_id");
        return cursor_.number(modifier.mask(), text);
      case Modifier::Hex:
      case Modifier::InitialValue:
        return cursor_.number(modifier.mask(), text);
      case Modifier::Unroll: {
        const uint32_t count = cursor_.number(kLastCount, "unroll factor");
        // Zero means no limit. It is stored as 0x1FFF, which can't be mistaken for a count, since
        // those end at 4095.
        return count == 0 ? kEndless : count;
      }
      case Modifier::Fixed71:
        return toFixed(cursor_.real(), 7, 1);
      case Modifier::Fixed34:
        return toFixed(cursor_.real(), 3, 4);
      case Modifier::TexelOffsets: {
        // Three offsets of 8 bits, the first one lowest: "1.5,0,-1" gives 3, 0 and 0xFE, together
        // 0xFE0003.
        uint32_t offsets = toFixed(cursor_.real(), 7, 1);
        for (int bit = 8; bit <= 16; bit += 8) {
          cursor_.expect(',');
          offsets |= toFixed(cursor_.real(), 7, 1) << bit;
        }
        return offsets;
      }
      case Modifier::CompareWith: {
        const double value = cursor_.real();
        // Names are compared as numbers, so "1" and "1.0" mean the same. The result is the
        // position in the list and not the number itself.
        for (uint32_t i = 0; const std::optional<std::string_view> name = modifier.names->nameOf(i); ++i)
          if (TextCursor(*name).real() == value) return i;
        fail("a comparison has no such value");
      }
      case Modifier::Address64: {
        const uint32_t bits = cursor_.number(64, text);
        if (bits != 32 && bits != 64) fail();
        return bits == 64;
      }
      case Modifier::Kind: {
        const uint32_t kind = name(modifier);
        if (cursor_.accept(',')) {
          if (!cursor_.acceptText("unnorm") && !cursor_.acceptText("unorm")) fail();
          // The second word has no modifier of its own in the table, so its bit is set here
          // directly.
          statement_.first |= 1u << 31;
        }
        return kind;
      }
      default:
        return name(modifier);
    }
  }

  uint32_t name(const Modifier& modifier) {
    const std::string_view rest = cursor_.rest();
    const std::string_view text = rest.substr(0, std::min(rest.find_first_of(",)\n"), rest.size()));
    // This usage is an opcode of its own. The upper half of the first word is kept, and the 0
    // returned goes into the modifier's field. From here on group() and the operand letters are
    // those of the new opcode.
    if (statement_.opcode == il_dcl_input && kcl::equalsIgnoringCase(text, "custom")) {
      statement_.opcode = il_dcl_input_custom;
      statement_.first = (statement_.first & 0xFFFF0000) | il_dcl_input_custom;
      cursor_.advance(text.size());
      return 0;
    }
    const std::optional<uint32_t> value = modifier.names->valueOf(text);
    // Fields with a name for nothing may be left empty.
    if (!value && !text.empty()) fail();
    // set() doesn't cut a value to its field, so one that is too large would change the bits above
    // it.
    if (value.value_or(0) > modifier.mask()) fail(std::string(text) + " is not valid here");
    cursor_.advance(text.size());
    return value.value_or(0);
  }

  std::optional<uint32_t>& optionalWord(Modifier::Place place) {
    switch (place) {
      case Modifier::Primary:
        return statement_.primary;
      case Modifier::Secondary:
        return statement_.secondary;
      case Modifier::Resource:
        return statement_.resource;
      default:
        return statement_.offsets;
    }
  }

  // An optional word comes into being with 0 when it is first asked for. Some callers ignore the
  // result and call this just to make the word exist.
  uint32_t& wordAt(Modifier::Place place) {
    if (place == Modifier::First) return statement_.first;
    if (place >= Modifier::Value0) return statement_.values[place - Modifier::Value0];
    std::optional<uint32_t>& word = optionalWord(place);
    if (!word) word = 0;
    return *word;
  }

  void set(const Modifier& modifier, uint32_t value) {
    uint32_t& word = wordAt(modifier.place);
    // The field is cleared first, so that a default or an earlier value doesn't mix in. With mask
    // 3 at bit 4, the value 2 turns 0x35 into 0x25.
    word = (word & ~(modifier.mask() << modifier.bit)) | value << modifier.bit;
  }

  void parseGlobalFlags(const Modifier& modifier) {
    do {
      cursor_.skipBlanks();
      const std::string_view text = cursor_.word();
      const std::optional<uint32_t> bit = modifier.names->valueOf(text);
      // An unknown word ends the list without an error and stays unread, so a declaration may also
      // have no flags.
      if (!bit) return;
      cursor_.advance(text.size());
      statement_.first |= 1u << (modifier.bit + *bit);
    } while (cursor_.accept('|'));
  }

  // ---- operands ----

  void parseOperands() {
    bool isFirst = true;
    const auto separate = [&] {
      if (!std::exchange(isFirst, false)) cursor_.expect(',');
    };
    // 'W' has no case here, because begin() has made room for those words and the modifiers fill
    // them.
    for (const char* operand = info(statement_.opcode).operands; *operand; ++operand) switch (*operand) {
        case 'D':
          separate();
          // The exchange leaves empty modifiers behind, so they apply to the first destination
          // alone.
          statement_.destinations.push_back(operands_.destination(std::exchange(resultModifiers_, {})));
          break;
        case 'S':
          separate();
          statement_.sources.push_back(operands_.source());
          break;
        case 'L':
          // The brackets set the number off, so no comma is asked for.
          if (statement_.opcode == il_dcl_interface_ptr) {
            cursor_.expect('[');
            statement_.values.push_back(cursor_.number());
            cursor_.expect(']');
          } else {
            separate();
            statement_.values.push_back(cursor_.number());
          }
          break;
        case 'X':
          separate();
          statement_.values.push_back(cursor_.literal(areLiteralsFloats()));
          break;
        case 'N':
          // 14 bits, placed from bit 16 on, which leaves the top two bits of the word alone.
          statement_.first |= cursor_.number(0x3FFF) << 16;
          break;
        case '#':
          parseSizes();
          break;
        case '*':
          parseLists();
          break;
        case 'M':
          parseMacroCall();
          break;
      }
    // How many sources follow depends on the modifiers, so the table's letters can't list them.
    for (int i = statement_.extensionSources(); i != 0; --i) {
      separate();
      statement_.sources.push_back(operands_.source());
    }
  }

  bool areLiteralsFloats() const {
    if (statement_.opcode == il_dcl_max_tessfactor) return true;
    // Looks at the destination, which therefore has to stand before the literals in the row's
    // operands.
    return statement_.opcode == il_def && !statement_.destinations[0].holdsIntegers();
  }

  void parseSizes() {
    do statement_.values.push_back(cursor_.number());
    while (cursor_.accept(','));
    if (statement_.values.size() > 3) fail("a group has at most three dimensions");
    statement_.first |= static_cast<uint32_t>(statement_.values.size()) << 16;
  }

  void parseLists() {
    cursor_.expect('=');
    cursor_.expect('{');
    do {
      // In a do-while loop, continue goes to the condition, so an empty list may be followed by
      // another. "={1,2}{}{3}" gives the values 1, 2 and 3, with no trace of the borders.
      if (cursor_.accept('}')) continue;
      do statement_.values.push_back(cursor_.number());
      while (cursor_.accept(','));
      cursor_.expect('}');
    } while (cursor_.accept('{'));
  }

  void parseImmediateBuffer() {
    cursor_.expect('=');
    const uint32_t count = cursor_.number();
    statement_.first |= 1u << 31;
    // The values have no commas between them. Reading stops at the first thing that is no literal,
    // and the count announced before them is compared afterwards.
    for (cursor_.skipBlanks(); cursor_.isAtLiteral(); cursor_.skipBlanks())
      statement_.values.push_back(cursor_.literal(false));
    if (statement_.values.size() != count)
      fail("the buffer has " + std::to_string(statement_.values.size()) + " values");
  }

  void parseMacroCall() {
    cursor_.expect('(');
    while (!cursor_.accept(')')) {
      // The list itself tells whether a comma is due. Results and sources are counted apart, so
      // each list begins without one.
      if (!statement_.destinations.empty()) cursor_.expect(',');
      statement_.destinations.push_back(operands_.destination(std::exchange(resultModifiers_, {})));
    }
    cursor_.expect(',');
    cursor_.expect('(');
    while (!cursor_.accept(')')) {
      if (!statement_.sources.empty()) cursor_.expect(',');
      statement_.sources.push_back(operands_.source());
    }
    if (statement_.destinations.size() > 0x3FFF || statement_.sources.size() > 0xFFFF)
      fail("too many operands");
  }

  // ---- what an instruction's words demand of each other ----

  std::optional<uint32_t> given(std::string_view text) const {
    for (const Given& each : given_)
      if (each.modifier->text == text) return each.value;
    return {};
  }
  bool isGiven(std::string_view text) const { return given(text).has_value(); }
  std::string withValue(std::string_view text) const {
    return '"' + std::string(text) + '(' + std::to_string(given(text).value_or(0)) + ")\"";
  }

  void checkModifiers() {
    const bool readsResource = group() >= Group::Load && group() <= Group::SampleInfo;
    // "_ext" is itself in given_, so a second modifier has to stand beside it.
    const size_t needed = isGiven("_ext") ? 2 : 1;
    if ((readsResource || group() == Group::FlatLoad || group() == Group::FlatAtomic) &&
        given_.size() < needed)
      fail();
    // Whether a statement is extended is known only when its modifiers are read, so one that came
    // early can't be refused before this point.
    const int wrong = statement_.isExtended() ? Modifier::Unextended : Modifier::Extended;
    for (const Given& each : given_)
      if (each.modifier->flags & wrong) refuse(each.modifier->text);
    // Makes the resource word exist, with 0 if no modifier has filled it.
    if (readsResource && statement_.isExtended() && group() != Group::BufferInfo) wordAt(Modifier::Resource);
    constexpr struct {
      Opcode opcode;
      const char *modifier, *message;
    } kRequired[] = {{il_dcl_user_data, "_api_slot", "Opcode requires api_slot"},
                     {il_ordered_count, "_offset", "Opcode requires offset"},
                     {il_ordered_count, "_cntop", "Opcode requires cntop"},
                     {il_init_semaphore, "_value", "Opcode requires value"}};
    for (const auto& row : kRequired)
      if (row.opcode == statement_.opcode && !isGiven(row.modifier)) fail(row.message);
  }

  void checkUav() {
    // The id is in the first word, from bit 16 on. Raw UAVs and arenas are looked up by it, so
    // their declarations must come earlier in the text.
    const uint32_t uav = statement_.field(16, 10);
    if (isGiven("_addr") && statement_.field(29, 1) && !rawUavs_[uav])
      fail("_addr(64) modifier not allowed on this opcode");
    // Readers know by the declaration alone whether bit 31 announces a word.
    if (isGiven("_arena") && !arenas_[uav])
      fail("UAV id " + std::to_string(uav) + " is not declared as arena");
    if (group() == Group::UavAtomic && arenas_[uav] && statement_.primary)
      fail("an arena has no such modifiers");

    const bool hasType = isGiven("_type") || isGiven("_fmt"),
               hasSize = isGiven("_stride") || isGiven("_length");
    const bool isUntyped = isGiven("_untyped");
    if (!statement_.isIndirect()) {
      if (hasType || hasSize || isUntyped || isGiven("_access"))
        fail("only an _indirect access describes its UAV");
      return;
    }
    // An indirect access has this word even when no modifier fills it.
    wordAt(Modifier::Resource);
    if (isUntyped && hasType)
      fail("typeless UAV access must not specify either " + withValue("_type") + " and " + withValue("_fmt") +
           " instruction modifiers");
    if (!isUntyped && (!isGiven("_type") || hasSize))
      fail("typed UAV access must specify " + withValue("_type") + " but neither " + withValue("_stride") +
           " nor " + withValue("_length"));
    if (!isGiven("_stride") || !isGiven("_length")) return;
    // There is one word for both, which the access tells apart.
    constexpr uint32_t kPrivate = 3;
    // A missing "_access" differs from 3 as well and is refused here.
    if (given("_access") != kPrivate) fail("only a private UAV has a \"_length\" beside its \"_stride\"");
    statement_.resource = given("_length");
  }

  void noteDeclaration() {
    constexpr uint32_t kRawStride = 4;
    const uint32_t uav = statement_.field(16, 10);
    if (statement_.opcode == il_dcl_arena_uav) arenas_.set(uav);
    if (statement_.opcode == il_dcl_raw_uav) rawUavs_.set(uav);
    if (statement_.opcode == il_dcl_typeless_uav && statement_.values[0] == kRawStride) rawUavs_.set(uav);
  }

  TextCursor cursor_, start_{""};
  const std::function<void(const std::string&)>& report_;
  Assembly result_;
  // Works on the same cursor as the Assembler and so has to be declared after it, since members
  // are initialised in this order.
  OperandParser operands_{cursor_};
  bool hasVersion_ = false;
  std::bitset<1024> rawUavs_, arenas_;

  Statement statement_;
  Destination resultModifiers_;  // those that stand before the first destination
  struct Given {
    const Modifier* modifier;
    uint32_t value;
  };
  std::vector<Given> given_;
  std::optional<uint32_t> precise_;  // channels
  bool isImmediateBuffer_ = false;
};

}  // namespace

Assembly assemble(std::string_view text, const std::function<void(const std::string&)>& report) {
  return Assembler(text, report).run();
}

}  // namespace ilc::kivil
