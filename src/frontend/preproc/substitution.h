// Puts the arguments of an invocation into a macro's replacement list.
#pragma once

#include <optional>

#include "frontend/preproc/macros.h"

namespace fe {

struct a_token_range {
  const a_pp_token* first;
  const a_pp_token* last;

  const a_pp_token* begin() const { return first; }
  const a_pp_token* end() const { return last; }
  bool empty() const { return first == last; }
};

class a_macro_arguments {
 public:
  void add(const a_pp_token& token) { tokens_.push_back(token); }
  void end_argument() { arguments_.push_back({tokens_.size(), std::nullopt}); }

  size_t count() const { return arguments_.size(); }
  bool is_empty() const { return tokens_.empty() && arguments_.empty(); }
  bool at_start_of_argument() const {
    return tokens_.size() == (arguments_.empty() ? 0 : arguments_.back().end);
  }

  a_token_range raw(size_t index) const;
  // With its macros expanded. That happens once, and only if it is asked for.
  a_token_range expanded(size_t index);

 private:
  struct an_argument {
    size_t end;
    std::optional<a_pp_token_list> expanded;
  };

  a_pp_token_list tokens_;
  std::vector<an_argument> arguments_;
};

// The tokens to rescan, placed at the position of the invocation.
a_pp_token_list substitute(const a_symbol* symbol, const a_macro_def& macro, a_macro_arguments& arguments,
                           a_source_position position);

}  // namespace fe
