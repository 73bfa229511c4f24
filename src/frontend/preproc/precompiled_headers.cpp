#include "frontend/preproc/precompiled_headers.h"

#include <unistd.h>

#include <algorithm>
#include <cassert>
#include <cstdio>
#include <filesystem>

#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/host/files.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/host/text_hash.h"
#include "frontend/lex/input.h"
#include "frontend/lex/lexer.h"
#include "frontend/lex/positions.h"
#include "frontend/preproc/expansion.h"
#include "frontend/preproc/includes.h"
#include "frontend/preproc/macros.h"
#include "frontend/preproc/pragma_recording.h"

namespace fe {
namespace {

the_pch_options& options() { return run_state<the_pch_options>(); }

std::string current_directory() {
  std::error_code error;
  return std::filesystem::current_path(error).string();
}

std::string in_pch_directory(const std::string& name) {
  const std::string& directory = options().directory;
  return directory.empty() || name[0] == '/' ? name : combine_dir_and_file_name(directory + '/', name);
}

std::string default_file_name() {
  const std::string_view source = start_of_file_name(settings.primary_source_file_name);
  return in_pch_directory(std::string(source.substr(0, source.size() - suffix_of(source).size())) + ".pch");
}

void pch_message(an_error_code message, const std::string& file_name) {
  if (options().messages)
    f_error->print(error_text(message), settings.primary_source_file_name, file_name.c_str());
  if (options().messages) f_error->write("\n");
}

bool is_unchanged(const a_pch_source_file& file) {
  an_open_failure failure;
  const a_file_contents* contents = read_source_file(file.path, failure);
  return contents && contents->modification_time == file.modification_time &&
         contents->text.size() == file.size && text_hash(contents->text) == file.hash;
}

// Goes, unless it has got its final name.
struct an_unfinished_file {
  const std::string name;
  ~an_unfinished_file() { std::remove(name.c_str()); }
};

// A file that another program wrote stays.
void remove_pch_file(const std::string& name) {
  an_open_failure failure;
  const a_file_contents* contents = read_source_file(name, failure);
  if (contents && is_pch_file(contents->text)) std::remove(name.c_str());
}

}  // namespace

class a_pch_session {
 public:
  explicit a_pch_session(std::string_view source) {
    header_.current_directory = current_directory();
    header_.primary_source_directory = directory_of(settings.primary_source_file_name);
    header_.options = options().others;
    header_.events = scan_pch_events(source);
    if (header_.events.empty()) return;
    if (options().mode == a_pch_mode::use) use(in_pch_directory(options().file_name), true);
    if (options().mode == a_pch_mode::automatic) find_applicable_file();
    if (!used_file_.empty()) pch_message(ec_using_pch, used_file_);
    creates_ = options().mode != a_pch_mode::use && covered_events_ < header_.events.size();
  }

  // Keeps all of the source that follows.
  a_pch_session() : is_whole_source_(true), recorded_(&header_.inclusions.emplace_back()) {
    recorded_->path = settings.primary_source_file_name;
    first_seq_ = seq_number_last_read();
  }
  std::string text_of_whole_source() {
    record_lines();
    return pch_file_text(header_);
  }

  // Gives the tokens of a whole source.
  explicit a_pch_session(std::vector<a_pch_inclusion> whole_source)
      : is_whole_source_(true), precompiled_(std::move(whole_source)), replayed_(&precompiled_.front()) {
    first_seq_ = seq_number_last_read();
    restore_lines();
  }

  bool is_needed() const { return creates_ || !precompiled_.empty(); }

  bool enter(const an_input& input) {
    if (is_whole_source_ || curr_input->next_line > header_.events.back().line + 1) return false;
    first_seq_ = seq_number_last_read();
    if (next_inclusion_ == precompiled_.size() || precompiled_[next_inclusion_].path != input.path) {
      next_inclusion_ = precompiled_.size();  // nothing behind it can be relied upon
      if (creates_) recorded_ = &header_.inclusions.emplace_back();
      if (creates_) recorded_->path = input.path;
      return false;
    }
    replayed_ = &precompiled_[next_inclusion_++];
    if (creates_) header_.inclusions.push_back(*replayed_);
    next_step_ = next_token_ = 0;
    restore_lines();
    return true;
  }

  void leave() {
    if (!recorded_ || is_whole_source_) return;
    record_lines();
    recorded_ = nullptr;
  }

  // Carries out the steps before the token.
  bool take(a_pp_token& token) {
    while (replayed_ && next_step_ < replayed_->steps.size()) {
      const a_pch_step& step = replayed_->steps[next_step_++];
      a_pp_token_list tokens(replayed_->tokens.begin() + next_token_,
                             replayed_->tokens.begin() + next_token_ + step.token_count);
      next_token_ += step.token_count;
      for (a_pp_token& each_token : tokens) move(each_token.position, first_seq_);
      if (step.kind == a_pch_step_kind::token) {
        token = tokens.front();
        token.inert = true;  // macros have had their turn
        return true;
      }
      a_source_position position = step.position;
      move(position, first_seq_);
      carry_out(step.kind, position, tokens);
    }
    const bool was_replaying = std::exchange(replayed_, nullptr);
    if (was_replaying) leave_precompiled_inclusion();
    return false;
  }

  // The first token of the source itself ends what a precompiled header can have.
  void note_token(const a_pp_token& token) {
    if (is_whole_source_ && token.kind == tok_end_of_source) {
      pch_session = nullptr;
      return;
    }
    if (recorded_) return add_step(a_pch_step_kind::token, token.position, {token});
    if (replayed_) return;
    if (creates_) create();
    pch_session = nullptr;
  }

  void note_directive(a_pch_step_kind kind, a_source_position position, const a_pp_token_list& tokens) {
    const bool is_for_preprocessor = kind == a_pch_step_kind::define || kind == a_pch_step_kind::undefine;
    if (is_whole_source_ && is_for_preprocessor) return;
    if (recorded_ && !tokens.empty()) add_step(kind, position, tokens);
  }

  void note_once(const char* path) { files_with_once_.emplace_back(path); }

  void give_up_creation() { creates_ = false; }

 private:
  static void move(a_source_position& position, a_seq_number by) {
    if (position.seq != 0) position.seq += by;
  }

  void add_step(a_pch_step_kind kind, a_source_position position, const a_pp_token_list& tokens) {
    move(position, -first_seq_);
    recorded_->steps.push_back({kind, position, static_cast<uint32_t>(tokens.size())});
    for (const a_pp_token& token : tokens) {
      recorded_->tokens.push_back(token);
      move(recorded_->tokens.back().position, -first_seq_);
    }
  }

  // ---- lines ----

  void record_lines() {
    const a_source_file* file = nullptr;
    a_line_number next_line = 0;
    for (a_seq_number seq = first_seq_ + 1; seq <= seq_number_last_read(); ++seq) {
      const a_file_and_line place = conv_seq_to_file_and_line(seq);
      if (place.file != file || place.line != next_line) {
        file = place.file;
        recorded_->lines.push_back({file->file_name, place.line, file->from_system_include_dir, {}});
        if (!is_whole_source_) add_file(file->file_name);
      }
      recorded_->lines.back().lines.push_back(*source_line_text(seq));
      next_line = place.line + 1;
    }
  }

  void restore_lines() const {
    for (const a_pch_line_range& range : replayed_->lines) {
      auto* file = alloc_record<a_source_file>();
      file->file_name = copy_string(range.file_name);
      file->is_include_file = !is_whole_source_ || range.file_name != replayed_->path;
      file->from_system_include_dir = range.is_system_header;
      restore_once(range.file_name);
      record_start_of_source_lines(file, range.first_line);
      for (const std::string_view line : range.lines) record_source_line(line);
    }
    record_start_of_source_lines(curr_input->source_file, curr_input->next_line);
  }

  void restore_once(std::string_view path) const {
    for (const a_pch_source_file& file : header_.files) {
      an_open_failure failure;
      if (file.once && file.path == path) read_source_file(file.path, failure)->once = true;
    }
  }

  void add_file(const std::string& path) {
    const auto is_same = [&](const a_pch_source_file& file) { return file.path == path; };
    if (std::any_of(header_.files.begin(), header_.files.end(), is_same)) return;
    an_open_failure failure;
    if (const a_file_contents* contents = read_source_file(path, failure))
      header_.files.push_back(
          {path, contents->modification_time, contents->text.size(), text_hash(contents->text)});
  }

  // ---- using ----

  void carry_out(a_pch_step_kind kind, a_source_position position, a_pp_token_list& tokens) {
    const a_scoped_value at_directive(error_position, position);
    if (kind == a_pch_step_kind::pragma || kind == a_pch_step_kind::pragma_operator)
      for (a_pp_token& token : tokens) token.inert = true;
    switch (kind) {
      case a_pch_step_kind::define:
        return define_macro(tokens);
      case a_pch_step_kind::undefine:
        if (tokens[0].header) undefine_macro(tokens[0].header, tokens[0].position);
        return;
      case a_pch_step_kind::pragma:
        return record_pragma(tokens, position, a_pragma_form::directive);
      default:
        return record_pragma(tokens, position, a_pragma_form::pragma_operator);
    }
  }

  // The reason why the file can't be used, if there is one.
  std::optional<an_error_code> reason_against(const a_pch_file_reader& file, size_t& covered) const {
    if (!file.is_of_this_version()) return ec_invalid_pch_file;
    if (!file.is_complete()) return ec_pch_file_incomplete;
    const a_precompiled_header& other = file.header();
    if (other.current_directory != header_.current_directory) return ec_pch_curr_directory_changed;
    if (other.primary_source_directory != header_.primary_source_directory ||
        !(other.options == header_.options))
      return ec_pch_cmd_line_option_mismatch;
    const std::optional<size_t> events = match_pch_events(other.events, header_.events);
    if (!events) return ec_pch_file_prefix_mismatch;
    covered = *events;
    if (!std::all_of(other.files.begin(), other.files.end(), is_unchanged))
      return ec_pch_header_files_have_changed;
    return std::nullopt;
  }

  // Takes the file unless another one covers more. Tells whether it suits the source.
  bool use(const std::string& name, bool must_exist) {
    an_open_failure failure;
    const a_file_contents* contents = read_source_file(name, failure);
    if (!contents) {
      if (must_exist) file_open_error(es_catastrophe, ec_precompiled_header, name, failure);
      return false;
    }
    a_pch_file_reader file(contents->text);
    size_t covered = 0;
    if (const std::optional<an_error_code> reason = reason_against(file, covered)) {
      if (must_exist || options().verbose) pos_diagnostic(es_warning, *reason, {}, name);
      if (!must_exist && *reason == ec_pch_header_files_have_changed) remove_pch_file(name);
      return false;
    }
    if (covered <= covered_events_) return true;
    auto inclusions = file.read_inclusions();
    if (!inclusions) catastrophe(ec_bad_pch_file);
    precompiled_ = std::move(*inclusions);
    header_.files = file.header().files;
    covered_events_ = covered;
    used_file_ = name;
    return true;
  }

  // The file that this source would make is the best one; else that which covers most of the beginning.
  void find_applicable_file() {
    const std::string default_name = default_file_name();
    if (!use(default_name, false)) {
      std::vector<std::string> names;
      std::error_code error;
      const std::string directory = options().directory.empty() ? "." : options().directory;
      for (const auto& entry : std::filesystem::directory_iterator(directory, error))
        if (entry.path().extension() == ".pch")
          names.push_back(in_pch_directory(entry.path().filename().string()));
      std::sort(names.begin(), names.end());
      for (const std::string& name : names)
        if (name != default_name) use(name, false);
    }
    if (used_file_ != default_name) remove_pch_file(default_name);
  }

  // ---- creating ----

  // Written beside its place, as others may read the present one.
  void create() {
    if (total_errors != 0) return;
    const std::string name =
        options().mode == a_pch_mode::create ? in_pch_directory(options().file_name) : default_file_name();
    an_open_failure failure;
    const a_file_contents* present = read_source_file(name, failure);
    if (present && !present->text.empty() && !is_pch_file(present->text))
      return pos_diagnostic(es_warning, ec_invalid_pch_file, {}, name);
    for (const std::string& path : files_with_once_)
      for (a_pch_source_file& file : header_.files) file.once |= file.path == path;

    pch_message(ec_creating_pch, name);
    const an_unfinished_file unfinished{name + '.' + std::to_string(gettid())};
    an_output* output = open_output_file(unfinished.name, ec_precompiled_header, es_catastrophe);
    output->write(pch_file_text(header_));
    close_output_file(output, ec_pch);
    if (std::rename(unfinished.name.c_str(), name.c_str()) != 0)
      file_open_error(es_catastrophe, ec_precompiled_header, name, {an_open_failure::system_error, errno});
  }

  const bool is_whole_source_ = false;
  a_precompiled_header header_;  // the one that is made; also what the source asks of one that it uses
  bool creates_ = false;
  std::vector<std::string> files_with_once_;
  a_pch_inclusion* recorded_ = nullptr;

  std::vector<a_pch_inclusion> precompiled_;
  std::string used_file_;
  size_t covered_events_ = 0;
  size_t next_inclusion_ = 0;
  const a_pch_inclusion* replayed_ = nullptr;
  size_t next_step_ = 0, next_token_ = 0;
  a_seq_number first_seq_ = 0;  // of the line before the inclusion's first
};

void record_whole_source() { pch_session = alloc_record<a_pch_session>(); }

std::string take_whole_source() {
  a_pch_session& session = *pch_session;
  while (next_preprocessed_token().kind != tok_end_of_source) {
  }
  return session.text_of_whole_source();
}

void replay_whole_source(std::string_view text) {
  auto source = a_pch_file_reader(text).read_inclusions();
  assert(source && source->size() == 1);
  pch_session = alloc_record<a_pch_session>(std::move(*source));
}

void start_precompiled_headers(std::string_view source) {
  const bool is_listing = settings.do_preprocessing_only || settings.list_included_files || f_pp_output ||
                          f_raw_listing || f_xref_info;
  if (options().mode == a_pch_mode::none || is_listing) return;
  auto* session = alloc_record<a_pch_session>(source);
  if (session->is_needed()) pch_session = session;
}

bool enter_precompiled_inclusion(const an_input& input) { return pch_session->enter(input); }
void leave_inclusion() { pch_session->leave(); }
bool take_precompiled_token(a_pp_token& token) { return pch_session->take(token); }
void note_preprocessed_token(const a_pp_token& token) { pch_session->note_token(token); }
void note_directive(a_pch_step_kind kind, a_source_position position, const a_pp_token_list& tokens) {
  pch_session->note_directive(kind, position, tokens);
}
void note_pragma_once(const char* path) { pch_session->note_once(path); }
void give_up_creation_of_precompiled_header() {
  if (pch_session) pch_session->give_up_creation();
}

}  // namespace fe
