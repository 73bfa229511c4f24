// The tables of the messages' texts and tags.
#include "frontend/diag/catalogue.h"

#include <algorithm>
#include <unordered_map>

#include "frontend/diag/diagnostics.h"
#include "frontend/diag/severity.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"

namespace fe {
namespace {

struct a_tag_row {
  const char* tag;
  unsigned number;
};

constexpr a_tag_row tag_rows[] = {
#define MESSAGE(number, name, severity, strict, text) {#name, number},
#define PHRASE(number, name, text)
#include "frontend/diag/messages.def"
#define RESERVED(number, name) {#name, number},
#include "frontend/diag/reserved_tags.def"
};

// Few runs name a tag, so the index is made when one does.
struct the_tag_index {
  the_tag_index() {
    for (const a_tag_row& row : tag_rows) numbers.emplace(row.tag, row.number);
  }
  std::unordered_map<std::string_view, unsigned> numbers;
};

// What only strict mode calls an error may be a warning there.
an_error_severity strict_severity(an_error_severity severity, an_error_severity strict) {
  return settings.strict_errors_are_warnings && strict != severity ? es_warning : strict;
}

}  // namespace

const char* error_text(an_error_code code) {
  switch (unsigned{code}) {
#define PHRASE(number, name, text) \
  case ec_##name:                  \
    return text;
#define MESSAGE(number, name, severity, strict, text) PHRASE(number, name, text)
#include "frontend/diag/messages.def"
#define RESERVED(number, name) case number:  // no message may have it
#include "frontend/diag/reserved_tags.def"
    break;
  }
  return error_text(ec_no_error);
}

an_error_severity listed_severity(an_error_code code) {
  switch (unsigned{code}) {
#define MESSAGE(number, name, severity, strict, text) \
  case ec_##name:                                     \
    return settings.strict_ansi_mode ? strict_severity(es_##severity, es_##strict) : es_##severity;
#define PHRASE(number, name, text)
#include "frontend/diag/messages.def"
    default:
      return es_error;
  }
}

bool is_error_number(uint64_t number) {
  constexpr unsigned last_without_gaps = 2360;
  return number > 0 && (number <= last_without_gaps ||
                        std::any_of(std::begin(tag_rows), std::end(tag_rows),
                                    [=](const a_tag_row& row) { return row.number == number; }));
}

std::optional<unsigned> error_number_for_tag(std::string_view tag) {
  const auto& numbers = run_state<the_tag_index>().numbers;
  const auto found = numbers.find(tag);
  return found == numbers.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace fe
