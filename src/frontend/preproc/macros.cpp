// Reads macro definitions, and keeps the table of macros.
#include "frontend/preproc/macros.h"

#include <algorithm>
#include <unordered_map>

#include "frontend/diag/diagnostics.h"
#include "frontend/diag/severity.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/host/output.h"
#include "frontend/host/scoped_value.h"
#include "frontend/lex/lexer.h"
#include "frontend/preproc/precompiled_headers.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/symbol_table.h"

namespace fe {
namespace {

// Turns the tokens of a definition into a parameter list and a list of replacement elements, and
// enters the result in the symbol table. Directives and command-line options differ in how they
// gather tokens and in the "=" sign, but share one parser and the same check against an earlier
// definition. The parser is a cursor over the tokens: the parameters have to be read first, since
// the replacement is matched against them. When there is preprocessed output, macros are also
// remembered in order of entry, so that their definitions can be written out again.
struct the_macro_list {
  std::vector<const a_symbol*> symbols;  // in the order of their entry; some have been undefined since
};

// Parses what follows a macro's name.
class a_definition_parser {
 public:
  // The last token ends the input.
  explicit a_definition_parser(const a_pp_token* first) : next_(first) {}

  // "(" [ name { "," name } ] [ [ "," ] "..." ] ")"
  void parse_parameters() {
    // A parenthesis behind white space belongs to the replacement: "#define f (x)" makes an
    // object-like macro whose text is "(x)".
    if (next_->kind != tok_lparen || next_->space_before) return;
    ++next_;
    definition_.function_like = true;
    if (take(tok_rparen)) return;
    // An ellipsis ends the loop, so only the closing parenthesis may follow it. After an error the
    // rest of the list is skipped, and the replacement is still parsed from behind it.
    do {
      if (!parse_parameter()) return skip_parameters(ec_exp_identifier);
    } while (!definition_.variadic && take(tok_comma));
    if (!take(tok_rparen)) skip_parameters(ec_exp_rparen);
  }

  // In an option, "=" stands between the head and the text. The blank behind it keeps "==" from forming.
  // GNU's languages do without the sign.
  void skip_equals_sign(const a_pp_token& name) {
    if (take(tok_assign)) return;
    if (!is_gnu()) command_line_error(ec_bad_cmd_line_macro, curr_command_line_macro_def);
    if (!next_->space_before)
      pos_diagnostic(ec_equals_assumed_in_cmd_line_macro_def, next_->position, name.text());
  }

  // Call it after parse_parameters(), as it looks at the token behind the head. "#define A+1" is
  // reported; a parameter list needs no blank behind it, and an empty replacement has nothing to
  // part.
  void check_space_behind_name(const a_pp_token& name) const {
    const bool is_strict_c = settings.strict_ansi_mode && !is_cplusplus();
    if (is_strict_c && next_->kind == tok_error && !next_->space_before) {
      pos_diagnostic(ec_nonstd_character_at_start_of_macro_def, next_->position);
    } else if (!definition_.function_like && !next_->ends_input() && !next_->space_before) {
      pos_diagnostic(ec_white_space_required_after_macro_name, next_->position, name.text());
    }
  }

  // Stores no element for "##"; the element behind it is marked as pasted instead. Call it once,
  // as it moves the definition out of the parser.
  a_macro_def parse_replacement() {
    std::vector<a_macro_element>& replacement = definition_.replacement;
    bool pasted = false;
    while (!next_->ends_input()) {
      const a_pp_token& token = *next_++;
      if (token.kind == tok_paste) {
        pasted = check_paste(token);
        // The operands of a paste take the argument as it was written, not expanded. The left one
        // is already stored by now, so it is changed afterwards; check_paste() has made sure that
        // it exists.
        if (pasted) leave_unexpanded(replacement.back());
      } else if (std::optional<a_macro_element> element = parse_element(token)) {
        // The exchange uses up the mark, so in "a ## b c" only b is pasted.
        element->pasted = std::exchange(pasted, false) || touches_last_element(token);
        if (element->pasted) leave_unexpanded(*element);
        // White space before the first element or around a paste has no meaning. Dropping it lets
        // definitions that differ only there compare as equal.
        if (element->pasted || replacement.empty()) element->token.space_before = false;
        replacement.push_back(*element);
      }
    }
    return std::move(definition_);
  }

 private:
  bool take(a_token_kind kind) {
    if (next_->kind != kind) return false;
    ++next_;
    return true;
  }

  bool parse_parameter() {
    if (next_->kind == tok_ellipsis && settings.variadic_macros_allowed) {
      // The ellipsis is not consumed here but by the take() below, which the name __VA_ARGS__
      // permits.
      add_parameter(find_symbol_header("__VA_ARGS__"));
    } else if (next_->kind == tok_identifier) {
      check_not_va_args(*next_);
      add_parameter(next_->header);
      ++next_;
    } else {
      return false;
    }
    const bool has_unnamed = definition_.parameters.back()->name == std::string_view("__VA_ARGS__");
    // A named parameter with an ellipsis, as in "args...", is taken only with the extension.
    // Without it the ellipsis stays and is reported as a missing parenthesis.
    definition_.variadic = (has_unnamed || settings.extended_variadic_macros_allowed) && take(tok_ellipsis);
    return true;
  }

  void add_parameter(const a_symbol_header* name) {
    // The number is the parameter's index in `parameters`: for (x, y) x gets 0 and y gets 1. A
    // duplicate is reported and not appended, which keeps numbers and indexes in agreement.
    if (parameter_numbers_.emplace(name, definition_.parameters.size()).second) {
      definition_.parameters.push_back(name);
    } else {
      pos_diagnostic(ec_duplicate_macro_param_name, next_->position);
    }
  }

  void skip_parameters(an_error_code message) {
    pos_diagnostic(message, next_->position);
    while (!next_->ends_input() && !take(tok_rparen)) ++next_;
  }

  static void check_not_va_args(const a_pp_token& token) {
    if (token.is_identifier("__VA_ARGS__")) pos_diagnostic(ec_VA_ARGS_not_allowed, token.position);
  }

  // In K&R C nothing parts tokens but white space, and a comment is none.
  bool touches_last_element(const a_pp_token& token) const {
    return settings.pcc_preprocessing_mode && !token.space_before && !definition_.replacement.empty();
  }

  bool check_paste(const a_pp_token& token) const {
    if (definition_.replacement.empty()) {
      pos_diagnostic(ec_paste_cannot_be_first, token.position);
    } else if (next_->ends_input()) {
      pos_diagnostic(ec_paste_cannot_be_last, token.position);
    } else {
      return true;
    }
    return false;
  }

  static void leave_unexpanded(a_macro_element& element) {
    if (element.kind == a_macro_element::expanded_argument) element.kind = a_macro_element::raw_argument;
  }

  std::optional<a_macro_element> argument_element(const a_pp_token& token,
                                                  a_macro_element::a_kind kind) const {
    // Also the quick way out for object-like macros, which have no parameters.
    if (parameter_numbers_.empty()) return std::nullopt;
    const auto found = parameter_numbers_.find(token.header);
    if (found == parameter_numbers_.end()) return std::nullopt;
    return a_macro_element{token, kind, false, found->second};
  }

  std::optional<a_macro_element> parse_element(const a_pp_token& token) {
    // In an object-like macro "#" is an ordinary token.
    if (token.kind == tok_sharp && definition_.function_like) return parse_stringizing(token);
    if (auto element = argument_element(token, a_macro_element::expanded_argument)) return element;
    // Reached only if the name is no parameter here, so __VA_ARGS__ in a variadic macro passes
    // without a message.
    check_not_va_args(token);
    return a_macro_element{token};
  }

  std::optional<a_macro_element> parse_stringizing(const a_pp_token& sharp) {
    // Microsoft's "#@" makes a character constant.
    const bool charizes = settings.microsoft_mode && next_->text() == "@" && !next_->space_before;
    if (charizes) ++next_;
    // The element carries the parameter's token, not the sign; the kind alone records which
    // operator stood before it.
    std::optional<a_macro_element> element = argument_element(
        *next_, charizes ? a_macro_element::charized_argument : a_macro_element::stringized_argument);
    if (element) {
      // The blank that counts is the one before "#", as the operator and its operand make one
      // element.
      element->token.space_before = sharp.space_before;
      ++next_;
    } else {
      // The cursor stays on the offending token, which the caller's loop then parses as an
      // ordinary one; the "#" is dropped.
      pos_diagnostic(ec_exp_macro_param, next_->position);
    }
    return element;
  }

  const a_pp_token* next_;
  a_macro_def definition_;
  std::unordered_map<const a_symbol_header*, uint32_t> parameter_numbers_;
};

// Only the presence of white space counts, not its amount: "x + y" equals "x  + y" but not "x+y".
// Argument numbers need no comparison, because same_definition() compares the parameter lists and
// the spelling then settles them.
bool same_element(const a_macro_element& a, const a_macro_element& b) {
  return a.kind == b.kind && a.pasted == b.pasted && a.token.space_before == b.token.space_before &&
         a.token.text() == b.token.text();
}

bool same_definition(const a_macro_def& a, const a_macro_def& b) {
  return a.special == b.special && a.function_like == b.function_like && a.variadic == b.variadic &&
         a.parameters == b.parameters &&
         std::equal(a.replacement.begin(), a.replacement.end(), b.replacement.begin(), b.replacement.end(),
                    same_element);
}

// Tells whether the new definition is to replace the macro's.
bool check_redefinition(const a_symbol* macro, const a_macro_def& definition, a_source_position position) {
  // An identical definition never replaces. A different one replaces an ordinary macro, with a
  // message; for a protected one GNU also replaces, Microsoft's mode warns and keeps the old, and
  // otherwise only an option gets its way.
  const bool is_protected = macro->macro->cannot_be_redefined;
  if (same_definition(*macro->macro, definition)) {
    if (is_protected && !is_gnu() && !curr_command_line_macro_def)
      pos_diagnostic(ec_cannot_redef_predef_macro, position, macro);
    return false;
  }
  if (!is_protected) {
    const bool is_strict = settings.strict_ansi_mode && !settings.strict_errors_are_warnings;
    pos_diagnostic(curr_command_line_macro_def || is_strict ? es_error : es_warning, ec_bad_macro_redef,
                   position, macro);
  } else if (is_gnu()) {
    pos_diagnostic(ec_predef_macro_redefined, position, macro);
  } else if (settings.microsoft_mode) {
    pos_diagnostic(es_warning, ec_cannot_redef_predef_macro, position, macro);
    return false;
  } else {
    pos_diagnostic(ec_cannot_redef_predef_macro, position, macro);
    return curr_command_line_macro_def != nullptr;
  }
  return true;
}

void define_macro(const a_pp_token& name, a_macro_def definition) {
  a_symbol* macro = find_macro_symbol(name.header);
  if (!macro) {
    macro = enter_macro(name.header, std::move(definition), name.position);
  } else if (check_redefinition(macro, definition, name.position)) {
    // The symbol stays and only its definition is exchanged, so the macro keeps its place in
    // the_macro_list.
    macro->macro = alloc_record<a_macro_def>(std::move(definition));
    macro->position = name.position;
  } else {
    return;
  }
  // A position without a sequence number, such as an option's, lies in no source line and is not
  // recorded.
  if (name.position.seq) record_symbol_declaration(rk_declaration | rk_definition, macro, name.position);
}

// Spells the definition from its elements, putting back the operators that the parser turned into
// marks and kinds.
std::string definition_text(const a_symbol& symbol) {
  const a_macro_def& macro = *symbol.macro;
  std::string text = std::string("#define ") + symbol.name();
  if (macro.function_like) {
    text += '(';
    for (const a_symbol_header* parameter : macro.parameters) {
      if (parameter != macro.parameters.front()) text += ',';
      // The unnamed variable parameter has no spelling of its own: f(a, ...) comes out as
      // "f(a,...)", a named one as "f(args...)".
      if (parameter->text() != "__VA_ARGS__") text += parameter->text();
    }
    text += macro.variadic ? "...)" : ")";
  }
  text += ' ';
  for (const a_macro_element& element : macro.replacement) {
    if (element.token.space_before) text += ' ';
    if (element.pasted) text += "##";
    if (element.kind == a_macro_element::stringized_argument) text += '#';
    if (element.kind == a_macro_element::charized_argument) text += "#@";
    text += element.token.text();
  }
  return text + '\n';
}

}  // namespace

a_symbol* find_defined_macro(const a_symbol_header* header) {
  a_symbol* symbol = find_macro_symbol(header);
  if (!symbol) return nullptr;
  const a_special_macro special = symbol->macro->special;
  // Relies on the order of the enumeration: the special macros from `defined` onwards are treated
  // as if there were no such macro.
  return special >= a_special_macro::defined ? nullptr : symbol;
}

a_symbol* enter_macro(a_symbol_header* name, a_macro_def definition, a_source_position position) {
  a_locator locator{name, position};
  a_symbol* symbol = enter_symbol(sk_macro, locator, no_scope_depth);
  symbol->macro = alloc_record<a_macro_def>(std::move(definition));
  // Symbols are collected only if there is an output at this time;
  // gen_pp_output_for_macro_definitions() knows of no others.
  if (f_pp_output) run_state<the_macro_list>().symbols.push_back(symbol);
  return symbol;
}

void proc_define() {
  const a_pp_token name = lex_token();
  if (name.kind != tok_identifier) return pos_diagnostic(ec_exp_identifier, name.position);

  // __VA_ARGS__ is let through while the tokens are read; whether it stands in a proper place is
  // checked by the parser.
  const a_scoped_value parser_checks(va_args_allowed, true);
  a_pp_token_list tokens{name};
  for (a_pp_token token; !(token = lex_token()).ends_input();) tokens.push_back(token);
  // Has to come before define_macro(), which takes the tokens away.
  if (pch_session) note_directive(a_pch_step_kind::define, name.position, tokens);
  define_macro(std::move(tokens));
}

// The list must begin with the macro's name. An end token is added just behind the last one: if
// that is at column 11 and one character long, a missing parenthesis is reported at column 12.
void define_macro(a_pp_token_list tokens) {
  a_pp_token end;  // where whatever is missing belongs
  end.position = tokens.back().position;
  end.position.column += tokens.back().length;
  tokens.push_back(end);
  // Taken only after the push_back, which may move the elements and would leave an earlier
  // reference dangling.
  const a_pp_token& name = tokens.front();
  a_definition_parser parser(&tokens[1]);
  parser.parse_parameters();
  parser.check_space_behind_name(name);
  define_macro(name, parser.parse_replacement());
}

void define_command_line_macro(std::string_view text) {
  if (text.find('\n') != text.npos) command_line_error(ec_cl_invalid_macro_definition, text);
  // While this is set, messages can quote the option, and check_redefinition() applies the rules
  // for options.
  const a_scoped_value blamed(curr_command_line_macro_def, copy_string(text));
  // Without a sign, npos plus 1 wraps to 0, which reads as false below. For "A=2" it is 2, and the
  // line becomes "A= 2"; a bare "A" becomes "A=1", or "A 1" for GNU.
  const size_t behind_equals_sign = text.find('=') + 1;
  std::string line;
  line.reserve(text.size() + 2);
  if (behind_equals_sign)
    line.append(text.substr(0, behind_equals_sign)).append(" ").append(text.substr(behind_equals_sign));
  else
    line.append(text).append(is_gnu() ? " 1" : "=1");

  // The tokens refer to the text they were cut from, so they get a copy that does not go away with
  // `line`.
  a_pp_token_list tokens = tokenize(copy_string(line), {});
  // The end token that the parser needs. It also keeps front() valid if there were no tokens.
  tokens.emplace_back();
  const a_pp_token& name = tokens.front();
  if (name.kind != tok_identifier) command_line_error(ec_bad_cmd_line_macro, text);

  a_definition_parser parser(&tokens[1]);
  parser.parse_parameters();
  parser.skip_equals_sign(name);
  define_macro(name, parser.parse_replacement());
}

// An unknown name is ignored. The protection applies only to a position in the source and not for
// GNU: Microsoft's mode warns and goes on to remove the macro, while otherwise the message is
// given and the macro stays.
void undefine_macro(a_symbol_header* name, a_source_position position) {
  a_symbol* macro = find_macro_symbol(name);
  if (!macro) return;
  if (position.seq && !is_gnu() && macro->macro->cannot_be_redefined) {
    pos_diagnostic(settings.microsoft_mode ? es_warning : es_discretionary_error,
                   ec_cannot_undef_predef_macro, position);
    if (!settings.microsoft_mode) return;
  }
  // The reference is recorded while the symbol is still in the table.
  if (position.seq) record_symbol_reference(rk_reference, macro, position);
  remove_symbol(macro);
}

void gen_pp_output_for_macro_definitions() {
  for (const a_symbol* symbol : run_state<the_macro_list>().symbols) {
    // A name that was undefined and defined again has two entries, and only the later symbol is
    // still found under it. The comparison thus leaves out undefined macros and writes each name
    // once.
    if (find_macro_symbol(symbol->header) == symbol && !symbol->macro->unlisted) {
      f_pp_output->write(definition_text(*symbol));
    }
  }
}

}  // namespace fe
