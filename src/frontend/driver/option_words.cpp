// Matches the words of a command line with the table of options.
#include "frontend/driver/option_words.h"

#include <array>

#include "frontend/diag/diagnostics.h"
#include "support/text.h"

namespace fe {
namespace {

class an_option_reader {
 public:
  an_option_reader(const std::vector<std::string>& words, const an_option_descriptor* table, size_t rows)
      : words_(words), first_(table), last_(table + rows) {
    for (const an_option_descriptor* row = first_; row != last_; ++row)
      if (row->letter) by_letter_[row->letter] = row;
  }

  std::vector<an_applied_option> run() {
    while (next_ < words_.size()) {
      word_ = words_[next_++];
      // The source isn't named here, so that a word which is no option has no meaning.
      if (word_.size() < 2 || word_[0] != '-' || word_ == "--")
        command_line_error(ec_cl_invalid_option, word_);
      word_[1] == '-' ? read_long_option(word_.substr(2)) : read_letters(word_.substr(1));
    }
    return std::move(applied_);
  }

 private:
  void apply(const an_option_descriptor& option, std::string_view argument) {
    option.apply(argument);
    applied_.push_back({option.name, argument});
  }

  void read_long_option(std::string_view text) {
    const size_t equals_sign = text.find('=');
    const an_option_descriptor* option = find_by_name(text.substr(0, equals_sign));
    if (!option || !option->apply) return command_line_warning(ec_cl_invalid_option, word_);
    if (!option->takes_arg) return apply(*option, {});
    if (equals_sign + 1 == text.size()) command_line_error(ec_cl_invalid_option, word_);
    apply(*option, equals_sign == text.npos ? take_argument_word() : text.substr(equals_sign + 1));
  }

  void read_letters(std::string_view letters) {
    while (!letters.empty()) {
      const an_option_descriptor* option = by_letter_[static_cast<unsigned char>(letters[0])];
      if (!option) return command_line_warning(ec_cl_invalid_option, word_);
      letters.remove_prefix(1);
      if (option->takes_arg) return apply(*option, letters.empty() ? take_argument_word() : letters);
      apply(*option, {});
    }
  }

  std::string_view take_argument_word() {
    if (next_ == words_.size()) command_line_error(ec_cl_invalid_option, word_);
    return words_[next_++];
  }

  const an_option_descriptor* find_by_name(std::string_view name) const {
    std::vector<const an_option_descriptor*> candidates;
    for (const an_option_descriptor* row = first_; row != last_; ++row) {
      if (!name.empty() && row->name[0] != name[0]) continue;
      if (row->name == name) return row;
      if (kcl::startsWith(row->name, name)) candidates.push_back(row);
    }
    if (candidates.size() > 1) {
      a_diagnostic ambiguity(es_command_line_error, ec_cl_ambiguous_option, {}, {name});
      for (const an_option_descriptor* row : candidates)
        ambiguity.add_diag_info(ec_cl_option_candidate, {row->name});
      ambiguity.issue();
    }
    return candidates.empty() ? nullptr : candidates[0];
  }

  const std::vector<std::string>& words_;
  const an_option_descriptor* first_;
  const an_option_descriptor* last_;
  std::array<const an_option_descriptor*, 256> by_letter_{};
  size_t next_ = 0;
  std::string_view word_;
  std::vector<an_applied_option> applied_;
};

}  // namespace

std::vector<an_applied_option> apply_options(const std::vector<std::string>& words,
                                             const an_option_descriptor* table, size_t rows) {
  return an_option_reader(words, table, rows).run();
}

}  // namespace fe
