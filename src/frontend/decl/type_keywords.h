// The keywords that name a type together, as in `unsigned long int`.
#pragma once

#include "frontend/il/il_def.h"
#include "frontend/lex/scanner.h"

namespace fe {

enum class a_length { plain, short_int, long_int, long_long_int };

struct a_type_keywords {
  a_token_kind basic = tok_error;  // tok_identifier: the type is named in another way
  a_token_kind sign = tok_error;
  a_length length = a_length::plain;
  a_token_kind domain = tok_error;  // tok_complex or tok_imaginary

  bool has_basic() const { return basic != tok_error; }
  bool is_nonreal() const { return domain != tok_error; }
  bool is_modified() const { return sign != tok_error || length != a_length::plain; }
};

// Null for keywords that don't go together.
a_type* type_for(const a_type_keywords& keywords);

}  // namespace fe
