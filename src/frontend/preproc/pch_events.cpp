#include "frontend/preproc/pch_events.h"

#include <algorithm>

#include "frontend/host/characters.h"

namespace fe {
namespace {

// Reads logical lines, with a blank for each comment and each stretch of white space. It needn't know more of
// C than that: a line that it takes for another one only keeps two sources from sharing.
class a_line_reader {
 public:
  explicit a_line_reader(std::string_view source) : source_(source) {}

  bool at_end() const { return next_ >= source_.size(); }
  a_line_number line() const { return line_; }

  std::string read() {
    std::string text;
    char quote = 0;
    while (!at_end()) {
      if (skip_splice()) continue;
      const char c = source_[next_++];
      if (c == '\n') ++line_;
      if (in_comment_) {
        in_comment_ = !(c == '*' && follows('/'));
        if (!in_comment_) ++next_;
        if (c == '\n') break;
      } else if (c == '\n') {
        break;
      } else if (quote) {
        text += c;
        if (c == '\\' && !at_end() && source_[next_] != '\n') text += source_[next_++];
        if (c == quote) quote = 0;
      } else if (c == '/' && follows('*')) {
        ++next_;
        in_comment_ = true;
        add_blank(text);
      } else if (c == '/' && follows('/')) {
        skip_to_end_of_line();
      } else if (c == ' ' || (c >= '\t' && c <= '\r')) {
        add_blank(text);
      } else {
        if (c == '"' || c == '\'') quote = c;
        text += c;
      }
    }
    if (!text.empty() && text.back() == ' ') text.pop_back();
    return text;
  }

 private:
  bool follows(char c) const { return !at_end() && source_[next_] == c; }

  static void add_blank(std::string& text) {
    if (!text.empty() && text.back() != ' ') text += ' ';
  }

  bool skip_splice() {
    if (source_[next_] != '\\') return false;
    const size_t end = source_.find_first_not_of(" \t\r", next_ + 1);
    if (end == source_.npos || source_[end] != '\n') return false;
    next_ = end + 1;
    ++line_;
    return true;
  }

  void skip_to_end_of_line() {
    while (!at_end() && source_[next_] != '\n')
      if (!skip_splice()) ++next_;
  }

  std::string_view source_;
  size_t next_ = 0;
  a_line_number line_ = 1;
  bool in_comment_ = false;
};

a_pch_event make_event(std::string_view text, a_line_number line) {
  text.remove_prefix(1);
  while (!text.empty() && text[0] == ' ') text.remove_prefix(1);
  const size_t length = std::find_if_not(text.begin(), text.end(), is_word_char) - text.begin();
  std::string_view rest = text.substr(length);
  while (!rest.empty() && rest[0] == ' ') rest.remove_prefix(1);
  return {std::string(text.substr(0, length)), std::string(rest), line};
}

bool is_any_of(const std::string& directive, std::initializer_list<std::string_view> names) {
  return std::find(names.begin(), names.end(), directive) != names.end();
}

bool is_definition(const a_pch_event& event) { return event.directive == "define"; }

bool are_equivalent(const a_pch_event& a, const a_pch_event& b) {
  return a.directive == b.directive && a.text == b.text;
}

}  // namespace

a_pch_event_list scan_pch_events(std::string_view source) {
  a_pch_event_list events;
  size_t depth = 0, covered = 0;
  a_line_reader lines(source);
  while (!lines.at_end()) {
    const std::string text = lines.read();
    if (text.empty()) continue;
    if (text[0] != '#') break;
    events.push_back(make_event(text, lines.line() - 1));
    const std::string& directive = events.back().directive;
    if (directive == "pragma" && events.back().text == "hdrstop") break;
    if (is_any_of(directive, {"if", "ifdef", "ifndef"})) ++depth;
    if (directive == "endif" && depth-- == 0) return {};
    if (depth == 0 && is_any_of(directive, {"endif", "include", "define", "pragma"})) covered = events.size();
  }
  events.resize(covered);
  return events;
}

std::optional<size_t> match_pch_events(const a_pch_event_list& precompiled, const a_pch_event_list& source) {
  std::vector<bool> used(source.size());
  size_t covered = 0;  // all events before it have a partner
  for (const a_pch_event& event : precompiled) {
    size_t partner = covered;
    if (is_definition(event)) {
      while (partner < source.size() && is_definition(source[partner]) &&
             (used[partner] || !are_equivalent(event, source[partner])))
        ++partner;
    }
    if (partner == source.size() || !are_equivalent(event, source[partner])) return std::nullopt;
    used[partner] = true;
    while (covered < source.size() && used[covered]) ++covered;
  }
  return covered;
}

}  // namespace fe
