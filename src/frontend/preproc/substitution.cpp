// Argument substitution, and the operators "#" and "##".
#include "frontend/preproc/substitution.h"

#include <algorithm>
#include <utility>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/preproc/expansion.h"

namespace fe {
namespace {

// Text stays for the rest of the run, so it weighs more than the room that it takes on the stack.
constexpr size_t characters_per_token = 4;

// The division rounds down: 11 characters count as 2 tokens, and fewer than 4 cost nothing.
a_pp_token make_charged_token(const std::string& text, a_source_position position) {
  charge_lasting_tokens(text.size() / characters_per_token);
  return make_pp_token(text, position);
}

// Blanks between two tokens shrink to one, and those before the first are dropped. Only tokens
// that contain a quote are escaped: `a  "b\n"` becomes `"a \"b\\n\""`, but a backslash standing
// alone stays as it is.
a_pp_token stringize(a_token_range argument, char quote, a_source_position position) {
  std::string literal(1, quote);
  for (const a_pp_token& token : argument) {
    if (token.space_before && &token != argument.first) literal += ' ';
    const bool is_quoted = token.text().find_first_of("\"'") != std::string_view::npos;
    for (const char c : token.text()) {
      if (is_quoted && (c == quote || c == '\\')) literal += '\\';
      literal += c;
    }
    charge_lasting_tokens(token.length / characters_per_token);
  }
  return make_pp_token(literal + quote, position);
}

// Builds the expansion from left to right in `result_`, one element of the replacement at a time.
// What an element leaves for the next one, an operand for "##" or a space, is kept in the two
// flags. An object serves for one run, which moves the result out.
class a_substitution {
 public:
  a_substitution(const a_symbol* symbol, const a_macro_def& macro, a_macro_arguments& arguments,
                 a_source_position position)
      : symbol_(symbol), macro_(macro), arguments_(arguments), position_(position) {}

  a_pp_token_list run() {
    result_.reserve(macro_.replacement.size());
    for (const a_macro_element& element : macro_.replacement) add_element(element);
    return std::move(result_);
  }

 private:
  void add_element(const a_macro_element& element) {
    switch (element.kind) {
      case a_macro_element::text:
        if (settings.pcc_preprocessing_mode && is_literal_token(element.token.kind))
          return add_literal_with_arguments(element);
        return add(element, {&element.token, &element.token + 1});
      case a_macro_element::expanded_argument:
        if (settings.microsoft_mode) return add_joined(element);
        return add(element, arguments_.expanded(element.parameter));
      case a_macro_element::raw_argument:
        if (is_optional_comma_before(element))
          return add_behind_optional_comma(element, arguments_.raw(element.parameter));
        return add(element, arguments_.raw(element.parameter));
      case a_macro_element::stringized_argument:
      case a_macro_element::charized_argument:
        // Here `#x` with an empty argument gives no token at all, rather than `""`.
        if (settings.microsoft_mode && macro_.parameters.size() == 1 && arguments_.raw(0).empty()) return;
        const char quote = element.kind == a_macro_element::charized_argument ? '\'' : '"';
        const a_pp_token literal = stringize(arguments_.raw(element.parameter), quote, position_);
        // If "L" and the literal join, the last token has been replaced and nothing is left to
        // add. Otherwise the literal follows as a token of its own.
        if (is_behind_wide_prefix(element) && paste(literal)) return;
        return add(element, {&literal, &literal + 1});
    }
  }

  // K&R C finds the parameters in strings too.
  void add_literal_with_arguments(const a_macro_element& element) {
    std::string text;
    for (std::string_view rest = element.token.text(); !rest.empty();) {
      size_t length = 0;
      while (length < rest.size() && is_identifier_char(rest[length])) ++length;
      // A word is a whole run of identifier characters, and anything else goes one character at a
      // time, so the loop always advances. With a parameter x, "x+ax" has its first x replaced,
      // while `ax` stays.
      const std::string_view word = rest.substr(0, std::max<size_t>(length, 1));
      const auto parameter =
          std::find_if(macro_.parameters.begin(), macro_.parameters.end(),
                       [=](const a_symbol_header* header) { return header->name == word; });
      if (parameter == macro_.parameters.end()) {
        text += word;
      } else {
        const a_token_range argument = arguments_.raw(parameter - macro_.parameters.begin());
        text += spell_tokens({argument.begin(), argument.end()});
      }
      rest.remove_prefix(word.size());
    }
    const a_pp_token literal = make_charged_token(text, position_);
    add(element, {&literal, &literal + 1});
  }

  // Microsoft's C reads `L#x` as a wide string.
  bool is_behind_wide_prefix(const a_macro_element& element) const {
    if (!settings.microsoft_mode || element.token.space_before || &element == macro_.replacement.data())
      return false;
    // Looks at the neighbour in memory, so `element` has to be the one inside
    // `macro_.replacement`, never a copy. The test for the first element above keeps this from
    // reaching before the beginning.
    const a_macro_element& prefix = (&element)[-1];
    return prefix.kind == a_macro_element::text && prefix.token.text() == "L";
  }

  // GNU C's `, ## __VA_ARGS__` pastes nothing; the comma goes if the argument is empty. Microsoft's does
  // without the "##".
  bool is_optional_comma_before(const a_macro_element& element) const {
    // The comma has to stand right before the last parameter of a variadic macro, and still be the
    // last token of the result, since add_behind_optional_comma may remove that token.
    const bool has_optional_commas = settings.extended_variadic_macros_allowed || settings.microsoft_mode;
    return has_optional_commas && (element.pasted || settings.microsoft_mode) && macro_.variadic &&
           element.parameter + 1 == macro_.parameters.size() && &element != macro_.replacement.data() &&
           (&element)[-1].token.kind == tok_comma && !result_.empty() && result_.back().kind == tok_comma;
  }

  // A macro that Microsoft's C passes an argument on to takes it for one, whatever commas are in it.
  void add_joined(const a_macro_element& element) {
    const a_token_range expanded = arguments_.expanded(element.parameter);
    // The marks go on a copy, because the argument's own tokens serve for other uses of the same
    // parameter.
    a_pp_token_list argument(expanded.begin(), expanded.end());
    int depth = 0;
    for (a_pp_token& token : argument) {
      depth += (token.kind == tok_lparen) - (token.kind == tok_rparen);
      // Only commas outside parentheses need the mark: in `a, (b, c)` the first one gets it, and
      // the second, at depth 1, is protected by its parentheses already.
      token.joins_arguments = token.kind == tok_comma && depth == 0;
    }
    const a_token_range joined{argument.data(), argument.data() + argument.size()};
    is_optional_comma_before(element) ? add_behind_optional_comma(element, joined) : add(element, joined);
  }

  // With `f(fmt, ## __VA_ARGS__)` and no further arguments the comma goes, which leaves `f(fmt)`.
  // Otherwise clearing the flag keeps add from pasting the first token to the comma.
  void add_behind_optional_comma(const a_macro_element& element, a_token_range argument) {
    if (argument.empty()) result_.pop_back();
    has_left_operand_ = false;
    add(element, argument);
  }

  void add(const a_macro_element& element, a_token_range tokens) {
    // The extra 1 makes empty arguments cost something as well, so long replacements that yield
    // nothing are still counted.
    charge_passing_tokens(1 + (tokens.last - tokens.first));
    if (!element.pasted) has_left_operand_ = false;
    // Kept until a token can take it, so the space before an empty argument passes to the token
    // that follows.
    space_pending_ |= element.token.space_before;
    for (const a_pp_token& token : tokens) {
      const bool is_first = &token == tokens.first;
      // Only the first token of an element can be the right side of a "##"; the others are added
      // as they are.
      if (is_first && has_left_operand_) {
        if (element.kind == a_macro_element::raw_argument && widen_function_name(token)) continue;
        if (paste(token)) continue;
      }
      a_pp_token& added = result_.emplace_back(token);
      added.position = position_;
      added.from_macro = true;
      if (is_first) added.space_before = std::exchange(space_pending_, false);
    }
    // An empty argument leaves the flag alone. In `a ## x ## b` with an empty x, b is therefore
    // still joined to a; if nothing stands before x, b stays by itself.
    has_left_operand_ |= !tokens.empty();
  }

  // In Microsoft's C, "L" makes a wide string of the name of a function, too.
  bool widen_function_name(const a_pp_token& name) {
    if (!settings.microsoft_mode || settings.microsoft_version < 1300 || result_.back().text() != "L")
      return false;
    const std::string_view text = name.text();
    if (text != "__FUNCTION__" && text != "__FUNCDNAME__" && text != "__PRETTY_FUNCTION__") return false;
    // Saved before the "L" is removed, then given to the first of the four new tokens, which lies
    // four places from the end.
    const bool space_before = result_.back().space_before;
    result_.pop_back();
    for (const std::string_view word :
         {std::string_view("__LPREFIX"), std::string_view("("), text, std::string_view(")")})
      result_.push_back(make_charged_token(std::string(word), position_));
    result_[result_.size() - 4].space_before = space_before;
    return true;
  }

  // Joins a token to the last one; false if they make no token, and stay apart.
  bool paste(const a_pp_token& right) {
    a_pp_token& left = result_.back();
    const std::string text = std::string(left.text()).append(right.text());
    a_pp_token joined = make_charged_token(text, position_);
    // A token that doesn't cover the whole text means that the two don't join: `+` and `=` make
    // `+=` with length 2, while `a` and `+` can't make one token of that length. The left token is
    // untouched then.
    if (joined.length != text.size()) {
      if (settings.check_concatenations)
        pos_diagnostic(ec_concat_yields_invalid_token, position_, right.text(), symbol_);
      return false;
    }
    joined.space_before = left.space_before;
    left = joined;
    return true;
  }

  const a_symbol* symbol_;
  const a_macro_def& macro_;
  a_macro_arguments& arguments_;
  a_source_position position_;
  a_pp_token_list result_;
  bool has_left_operand_ = false;  // for a "##" that comes next; an empty argument is none
  bool space_pending_ = false;
};

}  // namespace

// The arguments lie one behind another in one list, and each stores only its end. For `a+b` and
// `c` the ends are 3 and 4, so the second argument begins at 3.
a_token_range a_macro_arguments::raw(size_t index) const {
  return {tokens_.data() + (index ? arguments_[index - 1].end : 0), tokens_.data() + arguments_[index].end};
}

// Expands an argument at its first use and keeps the result for later ones. The range refers to
// storage in this object, so it mustn't outlive it.
a_token_range a_macro_arguments::expanded(size_t index) {
  const a_token_range tokens = raw(index);
  std::optional<a_pp_token_list>& expanded = arguments_[index].expanded;
  if (!expanded) {
    const auto names_macro = [](const a_pp_token& token) {
      return token.header && find_macro_symbol(token.header);
    };
    // Without the name of a macro there is nothing to expand, and the raw tokens serve as they
    // are, without a copy.
    if (std::none_of(tokens.begin(), tokens.end(), names_macro)) return tokens;
    expanded = expand_tokens(tokens.first, tokens.last);
  }
  return {expanded->data(), expanded->data() + expanded->size()};
}

a_pp_token_list substitute(const a_symbol* symbol, const a_macro_def& macro, a_macro_arguments& arguments,
                           a_source_position position) {
  return a_substitution(symbol, macro, arguments, position).run();
}

}  // namespace fe
