#include "frontend/preproc/pch_file.h"

#include <cstring>
#include <type_traits>

#include "frontend/host/memory.h"
#include "support/text.h"

namespace fe {
namespace {

// The number behind the front end's version is that of this form.
constexpr char version_line[] = "DIZ C/C++ version 4.4 (1)\n";
constexpr std::string_view version_text(version_line, sizeof version_line);  // with its terminator

enum a_token_flag : uint8_t { tf_space_before = 1, tf_from_macro = 2 };

class a_pch_file_writer {
 public:
  std::string text{version_text};

  template <class Number>
  void number(Number value) {
    static_assert(std::is_integral_v<Number>);
    text.append(reinterpret_cast<const char*>(&value), sizeof value);
  }

  // With the number of its bytes, of which the last is a terminator.
  void string(std::string_view value) {
    number<uint64_t>(value.size() + 1);
    text.append(value) += '\0';
  }

  template <class List, class Write>
  void list(const List& items, Write write_item) {
    number<uint64_t>(items.size());
    for (const auto& item : items) write_item(item);
  }

  void token(const a_pp_token& token) {
    string(token.text());
    number(token.position.seq);
    number(token.position.column);
    number<uint8_t>((token.space_before ? tf_space_before : 0) | (token.from_macro ? tf_from_macro : 0));
  }

  void inclusion(const a_pch_inclusion& inclusion) {
    string(inclusion.path);
    list(inclusion.lines, [&](const a_pch_line_range& range) {
      string(range.file_name);
      number<uint64_t>(range.first_line);
      number<uint8_t>(range.is_system_header);
      list(range.lines, [&](std::string_view line) { string(line); });
    });
    list(inclusion.steps, [&](const a_pch_step& step) {
      number(static_cast<uint8_t>(step.kind));
      number(step.position.seq);
      number(step.position.column);
      number(step.token_count);
    });
    list(inclusion.tokens, [&](const a_pp_token& each_token) { token(each_token); });
  }
};

}  // namespace

bool is_pch_file(std::string_view text) {
  return kcl::startsWith(text, version_text.substr(0, version_text.find('(')));
}

std::string pch_file_text(const a_precompiled_header& header) {
  a_pch_file_writer file;
  file.number<uint32_t>(1);  // it is complete
  file.string(header.current_directory);
  file.string(header.primary_source_directory);
  file.list(header.options, [&](const a_pch_option& option) {
    file.string(option.name);
    file.string(option.argument);
  });
  file.list(header.events, [&](const a_pch_event& event) {
    file.string(event.directive);
    file.string(event.text);
    file.number<uint64_t>(event.line);
  });
  file.list(header.files, [&](const a_pch_source_file& source) {
    file.string(source.path);
    file.number(source.modification_time);
    file.number(source.size);
    file.number(source.hash);
    file.number<uint8_t>(source.once);
  });
  file.list(header.inclusions, [&](const a_pch_inclusion& inclusion) { file.inclusion(inclusion); });
  return std::move(file.text);
}

// ---- reading ----

// A read beyond the end gives zero, and so does every later one.
template <class Number>
Number a_pch_file_reader::number() {
  Number value = 0;
  ok_ &= unread_.size() >= sizeof value;
  if (!ok_) return 0;
  std::memcpy(&value, unread_.data(), sizeof value);
  unread_.remove_prefix(sizeof value);
  return value;
}

std::string_view a_pch_file_reader::string() {
  const uint64_t length = number<uint64_t>();
  ok_ &= length > 0 && length <= unread_.size() && unread_[length - 1] == '\0';
  if (!ok_) return {};
  const std::string_view text = unread_.substr(0, length - 1);
  unread_.remove_prefix(length);
  return text;
}

// The items are read as long as there are any, whatever their number.
template <class Read>
auto a_pch_file_reader::list(Read read_item) {
  std::vector<decltype(read_item())> items;
  for (uint64_t count = number<uint64_t>(); count > 0 && ok_; --count) items.push_back(read_item());
  return items;
}

a_pch_file_reader::a_pch_file_reader(std::string_view text) : unread_(text) {
  is_of_this_version_ = kcl::startsWith(text, version_text);
  if (!is_of_this_version_) return;
  unread_.remove_prefix(version_text.size());
  is_complete_ = number<uint32_t>() != 0;
  header_.current_directory = string();
  header_.primary_source_directory = string();
  const auto text_item = [&] { return std::string(string()); };
  header_.options = list([&] {
    a_pch_option option;
    option.name = text_item();
    option.argument = text_item();
    return option;
  });
  header_.events = list([&] {
    a_pch_event event;
    event.directive = text_item();
    event.text = text_item();
    event.line = number<uint64_t>();
    return event;
  });
  header_.files = list([&] {
    a_pch_source_file file;
    file.path = text_item();
    file.modification_time = number<int64_t>();
    file.size = number<uint64_t>();
    file.hash = number<uint64_t>();
    file.once = number<uint8_t>() != 0;
    return file;
  });
  is_complete_ &= ok_;
}

// Its kind isn't in the file: the text tells it, as it does in a source.
a_pp_token a_pch_file_reader::token() {
  const std::string_view text = string();
  a_pp_token token;
  if (!text.empty()) token = cut_pp_token(text);
  ok_ &= token.length == text.size() && text.find('\n') == text.npos;
  token.position.seq = number<a_seq_number>();
  token.position.column = number<a_column_number>();
  const uint8_t flags = number<uint8_t>();
  token.space_before = flags & tf_space_before;
  token.from_macro = flags & tf_from_macro;
  if (ok_) look_up_identifier(token);
  return token;
}

a_pch_inclusion a_pch_file_reader::inclusion() {
  a_pch_inclusion inclusion;
  inclusion.path = string();
  inclusion.lines = list([&] {
    a_pch_line_range range;
    range.file_name = string();
    range.first_line = number<uint64_t>();
    range.is_system_header = number<uint8_t>() != 0;
    range.lines = list([&] { return string(); });
    return range;
  });
  uint64_t tokens_of_steps = 0;
  inclusion.steps = list([&] {
    a_pch_step step{};
    const uint8_t kind = number<uint8_t>();
    ok_ &= kind < static_cast<uint8_t>(a_pch_step_kind::last);
    step.kind = static_cast<a_pch_step_kind>(kind);
    step.position.seq = number<a_seq_number>();
    step.position.column = number<a_column_number>();
    step.token_count = number<uint32_t>();
    ok_ &= step.token_count > 0;
    tokens_of_steps += step.token_count;
    return step;
  });
  inclusion.tokens = list([&] { return token(); });
  ok_ &= inclusion.tokens.size() == tokens_of_steps;

  size_t line_count = 0;
  for (const a_pch_line_range& range : inclusion.lines) line_count += range.lines.size();
  for (const a_pch_step& step : inclusion.steps) ok_ &= step.position.seq <= line_count;
  for (const a_pp_token& each_token : inclusion.tokens) ok_ &= each_token.position.seq <= line_count;
  return inclusion;
}

std::optional<std::vector<a_pch_inclusion>> a_pch_file_reader::read_inclusions() {
  auto inclusions = list([&] { return inclusion(); });
  ok_ &= unread_.empty();
  return ok_ ? std::optional(std::move(inclusions)) : std::nullopt;
}

}  // namespace fe
