#include <algorithm>
#include <cstdlib>
#include <limits>
#include <optional>

#include "frame/option_table.h"
#include "frame/options.h"

// Reads option strings. Words end at blanks; other white space is part of a word.
namespace kiv::option {
namespace {

// Which names an option may have where it stands.
enum class Naming { Short, Long, F, M };

struct Match {
  size_t row;
  std::string_view value;  // empty: none
  size_t length;           // of the option's text, from its name to the end of its value
};

bool isNamed(const OptionDescriptor& option, Naming naming, std::string_view name) {
  switch (naming) {
    case Naming::Short:
      return !(option.syntax & (FSwitch | MSwitch)) && name == option.name;
    case Naming::Long:
      return option.longName && name == option.longName;
    case Naming::F:
      return option.syntax == FSwitch && name == option.name;
    case Naming::M:
      return option.syntax == MSwitch && name == option.name;
  }
  return false;
}

size_t nameLength(std::string_view text, Naming naming) {
  // "-Wf,a=b": the comma belongs to the name, the value follows.
  bool passesOn = text.size() > 3 && text[0] == 'W' && text[1] >= 'a' && text[1] <= 'z' && text[2] == ',';
  if (passesOn && naming == Naming::Short) return 3;
  return std::min(text.find_first_of(" ="), text.size());
}

struct Name {
  size_t row;
  size_t length;
};

std::optional<Name> findName(std::string_view text, Naming naming) {
  std::string_view name = text.substr(0, nameLength(text, naming));
  for (size_t row = 0; row < optionCount; ++row)
    if (isNamed(optionTable[row], naming, name)) return Name{row, name.size()};
  if (naming != Naming::Short) return std::nullopt;

  // "-DNAME": the value follows the name at once. No such name begins with another one.
  for (size_t row = 0; row < optionCount; ++row) {
    std::string_view key = optionTable[row].name;
    if (optionTable[row].syntax & Joined && name.substr(0, key.size()) == key) return Name{row, key.size()};
  }
  return std::nullopt;
}

std::optional<size_t> valueEnd(std::string_view text, size_t begin, Type type) {
  if (type != Text || text[begin] != '"') return std::min(text.find(' ', begin), text.size());
  size_t quote = text.find('"', begin + 1);
  if (quote == text.npos) return std::nullopt;
  size_t end = quote + 1;
  if (end < text.size() && text[end] != ' ') return std::nullopt;
  return end;
}

// Finds the option at the beginning of the text, which starts after the dashes.
std::optional<Match> matchOption(std::string_view text, Naming naming) {
  std::optional<Name> name = findName(text, naming);
  if (!name) return std::nullopt;
  const OptionDescriptor& option = optionTable[name->row];
  bool needsValue = option.syntax & (Joined | Equals | Space) && !(option.syntax & Optional);

  size_t begin = name->length;
  char next = begin < text.size() ? text[begin] : ' ';
  if (next == ' ') {
    if (!needsValue) return Match{name->row, {}, begin};
    if (!(option.syntax & Space)) return std::nullopt;
    begin = text.find_first_not_of(' ', begin);
  } else if (next == '=') {
    if (!(option.syntax & Equals)) return std::nullopt;
    ++begin;
  } else if (!(option.syntax & Joined)) {
    return std::nullopt;
  }
  if (begin >= text.size()) return std::nullopt;

  std::optional<size_t> end = valueEnd(text, begin, option.type);
  if (!end) return std::nullopt;
  return Match{name->row, text.substr(begin, *end - begin), *end};
}

// Decimal, or as in C with 0x or 0 before it. A number that is too large becomes one that no option allows.
int64_t readNumber(const char*& text) {
  char* end;
  int64_t number = std::strtoll(text, &end, 0);
  text = end;
  return number;
}

}  // namespace

// One parse. Functions that return a text return what is wrong with an option; it is empty when all is well.
class OptionParser {
 public:
  OptionParser(std::string_view text, ParsedOptions& options, bool forLink)
      : text_(text), options_(options), forLink_(forLink) {}

  bool run();

 private:
  using Value = ParsedOptions::Value;
  enum class LinkKind { Undecided, Program, Library };

  bool readOption(std::string_view text, size_t& length);
  bool reject(std::string_view word, const char* reason);
  bool isAllowedInLink(const OptionDescriptor& option);

  std::string set(const Match& match, bool negated);
  std::string readValue(const Match& match, bool negated, Value& value);
  std::string readWorkGroupSize(const std::string& text);
  std::string applyEffects(size_t row, Value& value);
  std::string chooseLanguage(const std::string& language);
  void chooseDumps(uint32_t flags, const Value& prefix);
  void imply(size_t row, uint32_t number) { options_.values_[row] = {number, {}, true}; }

  void postParseInit();
  void splitLlvmOptions();

  std::string_view text_;
  ParsedOptions& options_;
  const bool forLink_;
  LinkKind linkKind_ = LinkKind::Undecided;
};

bool parseAllOptions(std::string_view text, Options& options, bool forLink) {
  ParsedOptions fresh;
  fresh.optionText = text;  // which may be the old record's own
  static_cast<ParsedOptions&>(options) = std::move(fresh);
  return OptionParser(options.optionText, options, forLink).run();
}

bool OptionParser::run() {
  size_t length = 0;
  for (size_t at = text_.find_first_not_of(' '); at < text_.size();
       at = text_.find_first_not_of(' ', at + length))
    if (!readOption(text_.substr(at), length)) return false;

  if (options_.isOptionSeen("h")) {
    std::string_view level = options_.text("h");
    options_.message = describeOptions(level == "all" ? All : level == "support" ? Support : Public);
  }
  splitLlvmOptions();
  if (linkKind_ == LinkKind::Library && !options_.isOptionSeen("create-library")) {
    options_.message = "Invalid option: library link options used without -create-library";
    return false;
  }
  postParseInit();
  return true;
}

// Reads the option at the beginning of the text and tells its length.
bool OptionParser::readOption(std::string_view text, size_t& length) {
  if (text[0] != '-') return reject(text, "  (expected - at the beginning)");
  size_t name = text.substr(0, 2) == "--" ? 2 : 1;
  if (name == text.size() || text[name] == ' ' || text[name] == '=')
    return reject(text, "  (expected an option name)");

  std::optional<Match> match = matchOption(text.substr(name), name == 1 ? Naming::Short : Naming::Long);
  bool negated = false;
  if (!match && (text[name] == 'f' || text[name] == 'm')) {
    Naming naming = text[name] == 'f' ? Naming::F : Naming::M;
    ++name;
    negated = text.substr(name, 3) == "no-";
    if (negated) name += 3;
    match = matchOption(text.substr(name), naming);
  }
  if (!match) return reject(text, "");

  const OptionDescriptor& option = optionTable[match->row];
  length = name + match->length;
  std::string words(text.substr(0, length));
  if (forLink_) {
    if (!isAllowedInLink(option)) return reject(text, "  (bad link-time option)");
  } else {
    if (option.use & FrontEnd) options_.frontEndOptions += " " + words;
    if (!(option.use & (Stored | Alias))) return true;
  }

  std::string error = set(*match, negated);
  if (error.empty()) return true;
  options_.message = "Invalid option: " + words + "\n    " + error;
  return false;
}

bool OptionParser::reject(std::string_view word, const char* reason) {
  options_.message = "Invalid option: ";
  options_.message += word.substr(0, word.find(' '));
  options_.message += reason;
  options_.message += "\n";
  return false;
}

// The first option decides what is linked.
bool OptionParser::isAllowedInLink(const OptionDescriptor& option) {
  if (linkKind_ == LinkKind::Undecided)
    linkKind_ = option.use & LibraryLink ? LinkKind::Library : LinkKind::Program;
  return option.use & Stored && option.use & (linkKind_ == LinkKind::Library ? LibraryLink : ProgramLink);
}

std::string OptionParser::set(const Match& match, bool negated) {
  Value value;
  value.seen = true;
  std::string error = readValue(match, negated, value);
  if (error.empty()) error = applyEffects(match.row, value);
  if (error.empty()) options_.values_[match.row] = std::move(value);
  return error;
}

std::string OptionParser::readValue(const Match& match, bool negated, Value& value) {
  const OptionDescriptor& option = optionTable[match.row];
  value.text = match.value;
  if (value.text.empty()) {
    if (option.type == Boolean) {
      value.number = !negated;
    } else if (!(option.syntax & Optional)) {
      return "Value is missing\n";
    } else {
      value.number = option.initial;
      if (match.row == optionIndex("fuse-native")) value.text = "all";
      if (match.row == optionIndex("h")) value.text = "public";
    }
    return {};
  }
  if (option.type == Text) return {};

  const char* end = value.text.c_str();
  int64_t number = readNumber(end);
  if (end != value.text.c_str() + value.text.size()) return "Value is wrong\n";
  int64_t maximum = option.type == Boolean ? 1 : option.maximum;
  if (number < 0 || number > maximum)
    return option.type == Boolean ? "Value should be either 0 or 1\n"
                                  : "Value should be in [0, " + std::to_string(maximum) + "]\n";
  value = {static_cast<uint32_t>(number), {}, true};
  return {};
}

// What an option does beyond keeping its value.
std::string OptionParser::applyEffects(size_t row, Value& value) {
  std::string& frontEnd = options_.frontEndOptions;
  switch (row) {
    case optionIndex("cl-opt-disable"):
      imply(optionIndex("O"), 0);
      break;
    case optionIndex("m32"):
      imply(optionIndex("m64"), 0);
      break;
    case optionIndex("save-temps"):
      chooseDumps(0x187f, value);
      break;
    case optionIndex("save-temps-all"):
      chooseDumps(0x1fff, value);
      break;
    case optionIndex("o"):
      chooseDumps(0x80, value);
      break;

    case optionIndex("cl-single-precision-constant"):
      frontEnd += " --single_precision_constant";
      break;
    case optionIndex("cl-fp32-correctly-rounded-divide-sqrt"):
      frontEnd += " --precise_fp32_divide_sqrt";
      break;
    case optionIndex("w"):
      frontEnd += " --no_warnings";
      break;
    case optionIndex("Werror"):
      frontEnd += " --werror";
      break;
    case optionIndex("g"):
      frontEnd += " -g";
      break;
    case optionIndex("cl-fast-relaxed-math"):
      frontEnd += " -D__FAST_RELAXED_MATH__=1";
      imply(optionIndex("cl-finite-math-only"), 1);
      imply(optionIndex("cl-unsafe-math-optimizations"), 1);
      [[fallthrough]];
    case optionIndex("cl-unsafe-math-optimizations"):
      imply(optionIndex("cl-no-signed-zeros"), 1);
      imply(optionIndex("cl-mad-enable"), 1);
      break;

    case optionIndex("Wf,"):
      std::replace(value.text.begin(), value.text.end(), ',', ' ');
      frontEnd += " " + value.text;
      break;
    case optionIndex("Wb,"):
      std::replace(value.text.begin(), value.text.end(), ',', ' ');
      options_.llvmOptions += " " + value.text;
      break;

    case optionIndex("h"):
      if (value.text != "all" && value.text != "support" && value.text != "public")
        return "-h/--help only supports values all|support|public\n";
      break;
    case optionIndex("x"):
      return chooseLanguage(value.text);
    case optionIndex("wgs"):
      return readWorkGroupSize(value.text);
  }
  return {};
}

void OptionParser::chooseDumps(uint32_t flags, const Value& prefix) {
  Value& dumps = options_.values_[optionIndex("dump-flags")];
  dumps = {dumps.seen ? dumps.number | flags : flags, {}, true};
  if (!prefix.text.empty()) options_.values_[optionIndex("dump-prefix")] = prefix;
}

std::string OptionParser::chooseLanguage(const std::string& language) {
  if (language == "clc" || language == "clc++")
    options_.frontEndOptions += " --" + language.substr(2);
  else if (language != "il" && language != "cgil" && language != "spir")
    return "-x only supports values clc, clc++ and spir\n";
  return {};
}

// x[,y[,z]]; a comma may end the text, and a dimension that isn't given is 1.
std::string OptionParser::readWorkGroupSize(const std::string& text) {
  int size[] = {1, 1, 1};
  const char* at = text.c_str();
  const char* end = at + text.size();
  for (int dimension = 0; at != end; ++dimension) {
    const char* begin = at;
    int64_t number = readNumber(at);
    bool isNumber = at != begin && number >= 0 && number <= std::numeric_limits<int>::max();
    if (dimension == 3 || !isNumber || (at != end && *at != ','))
      return "Wrong option value -wgs=" + text + "\n";
    size[dimension] = static_cast<int>(number);
    if (at != end) ++at;
  }
  std::copy(size, size + 3, options_.workGroupSize);
  return {};
}

void OptionParser::postParseInit() {
  auto number = [this](size_t row) -> uint32_t& { return options_.values_[row].number; };
  if (!options_.boolean("enable-dump")) number(optionIndex("dump-flags")) = 0;
  number(optionIndex("use-jit")) =
      options_.boolean("force-jit") || (options_.boolean("use-jit") && !options_.boolean("g"));
}

void OptionParser::splitLlvmOptions() {
  const std::string& words = options_.llvmOptions;
  size_t end = 0;
  for (size_t at = words.find_first_not_of(' '); at != words.npos; at = words.find_first_not_of(' ', end)) {
    if (options_.llvmArguments.empty()) options_.llvmArguments.push_back("llvmOptCodegen");
    end = std::min(words.find(' ', at), words.size());
    options_.llvmArguments.push_back(words.substr(at, end - at));
  }
}

}  // namespace kiv::option
