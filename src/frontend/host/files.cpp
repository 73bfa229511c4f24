// Opening, reading and naming files.
#include "frontend/host/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <map>
#include <memory>
#include <system_error>

#include "frontend/host/characters.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"

namespace fe {
namespace {

// Opens regular files, keeps the text of source files for the whole run, words the failures and
// takes file names apart. Reading and writing both go through `open_regular_file`, which describes
// a failure in an `an_open_failure` that `file_open_error` turns into a diagnostic.
// `read_source_file` looks for the name first and then for the device and inode, so a file reached
// by two names is read once and both share one record. Output files are handed to an `an_output`,
// and `close_output_file` reports what went wrong in writing them.
struct a_file_closer {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using an_open_file = std::unique_ptr<std::FILE, a_file_closer>;

// `by_name` points into `by_identity`, which works because a `std::map` doesn't move its elements
// when others are added. Nothing may be erased from `by_identity` while names refer to it.
struct the_source_files {
  std::map<std::pair<dev_t, ino_t>, a_file_contents> by_identity;
  std::map<std::string, a_file_contents*> by_name;
};

// Has to come right after the failed call, before another one changes `errno`.
an_open_failure last_system_failure() {
  return {errno == ENOENT ? an_open_failure::missing : an_open_failure::system_error, errno};
}

bool is_regular(const struct stat& status, an_open_failure& failure) {
  if (S_ISREG(status.st_mode)) return true;
  failure = {S_ISDIR(status.st_mode) ? an_open_failure::directory : an_open_failure::not_regular};
  return false;
}

// The kind of the file is looked at before it is opened, since opening a device may have effects, and again
// afterwards, since the name may have changed its meaning.
an_open_file open_regular_file(const std::string& name, bool for_writing, struct stat& status,
                               an_open_failure& failure) {
  // `c_str()` would end at an embedded NUL, and a different file would be opened.
  if (name.empty() || name.find('\0') != std::string::npos) {
    failure = {an_open_failure::invalid_name};
    return nullptr;
  }
  // A failing `stat` is no error yet: a file to be written may not exist, and otherwise `open`
  // reports the reason.
  if (stat(name.c_str(), &status) == 0 && !is_regular(status, failure)) return nullptr;

  constexpr mode_t anyone_reads_and_writes = 0666;
  const int access = for_writing ? O_WRONLY | O_CREAT | O_TRUNC : O_RDONLY;
  // `O_NONBLOCK` keeps this from waiting if the name has come to mean a FIFO since the check, and
  // `O_NOCTTY` keeps a terminal from becoming the controlling one.
  const int descriptor =
      open(name.c_str(), access | O_NONBLOCK | O_NOCTTY | O_CLOEXEC, anyone_reads_and_writes);
  an_open_file file(descriptor < 0 ? nullptr : fdopen(descriptor, for_writing ? "w" : "r"));
  if (!file || fstat(descriptor, &status) != 0) {
    failure = last_system_failure();
    // Once `fdopen` succeeds, the stream owns the descriptor and closes it. Only when it fails is
    // the descriptor closed here, after `errno` has been saved.
    if (!file && descriptor >= 0) close(descriptor);
    return nullptr;
  }
  return is_regular(status, failure) ? std::move(file) : nullptr;
}

std::string system_error_text(int error_number) { return std::generic_category().message(error_number); }

std::string reason_text(const an_open_failure& failure) {
  switch (failure.reason) {
    case an_open_failure::not_regular:
      return error_text(ec_not_a_regular_file);
    case an_open_failure::directory:
      return error_text(ec_is_a_directory);
    case an_open_failure::invalid_name:
      return error_text(ec_invalid_file_name);
    default:
      return system_error_text(failure.error_number);
  }
}

}  // namespace

a_file_contents* read_source_file(const std::string& name, an_open_failure& failure) {
  auto& files = run_state<the_source_files>();
  // Only successes are entered, so a name that failed is tried again.
  if (const auto known = files.by_name.find(name); known != files.by_name.end()) return known->second;

  if (debug_level > 1 || debug_flag_is_set("open_source_file")) {
    f_debug->print("About to open %s\n", name.c_str());
  }
  struct stat status;
  const an_open_file file = open_regular_file(name, false, status, failure);
  if (!file) return nullptr;

  a_file_contents& contents = files.by_identity[{status.st_dev, status.st_ino}];
  // Null data marks a record that has just been made or whose reading failed. An empty file gets a
  // pointer that isn't null, and so isn't read twice.
  if (!contents.text.data()) {
    char* text = alloc_array<char>(status.st_size);
    // The size kept is what was really read, which is less than `st_size` if the file has shrunk
    // meanwhile.
    const size_t size = std::fread(text, 1, status.st_size, file.get());
    if (std::ferror(file.get())) {
      failure = last_system_failure();
      return nullptr;
    }
    contents = {{text, size}, status.st_mtime};
  }
  return files.by_name[name] = &contents;
}

void file_open_error(an_error_severity severity, an_error_code kind, std::string_view name,
                     const an_open_failure& failure) {
  if (failure.reason == an_open_failure::missing) {
    diagnostic(severity, ec_cannot_open_file, error_text(kind), name);
  } else {
    diagnostic(severity, ec_cannot_open_file_reason, error_text(kind), name, reason_text(failure));
  }
}

an_output* open_output_file(const std::string& name, an_error_code kind, an_error_severity severity) {
  struct stat status;
  an_open_failure failure;
  an_open_file file = open_regular_file(name, true, status, failure);
  if (!file) file_open_error(severity, kind, name, failure);
  // The `an_output` takes over the stream, and its destructor closes it at the end of the run if
  // nobody has before.
  return alloc_record<an_output>(file.release());
}

void close_output_file(an_output*& output, an_error_code kind) {
  if (!output) return;
  // The caller's pointer is cleared before anything is reported, so a second call does nothing.
  if (const int error_number = std::exchange(output, nullptr)->close()) {
    pos_catastrophe(ec_file_write_error_errno, {}, {error_text(kind), system_error_text(error_number)});
  }
}

// Compares identities, not spellings, so "a" and "a/." are the same. False if either can't be
// examined.
bool is_same_directory(const std::string& a, const std::string& b) {
  struct stat of_a, of_b;
  return stat(a.c_str(), &of_a) == 0 && stat(b.c_str(), &of_b) == 0 && of_a.st_dev == of_b.st_dev &&
         of_a.st_ino == of_b.st_ino;
}

// Without a "/", `npos` + 1 wraps to 0 and the result is empty: "b.c" gives "", "a/b.c" gives
// "a/".
std::string_view directory_of(std::string_view name) { return name.substr(0, name.rfind('/') + 1); }

std::string_view start_of_file_name(std::string_view name) { return name.substr(directory_of(name).size()); }

std::string_view suffix_of(std::string_view name) {
  const std::string_view own_name = start_of_file_name(name);
  // Without a ".", `npos` is cut to the size, which gives an empty suffix. "a.d/b" has none, as
  // only the file's own name counts.
  return own_name.substr(std::min(own_name.rfind('.'), own_name.size()));
}

std::string combine_dir_and_file_name(std::string_view directory, std::string_view name) {
  std::string path(directory);
  // An empty directory adds no "/", which would turn a relative name into an absolute one.
  if (!path.empty() && path.back() != '/') path += '/';
  return path.append(name);
}

std::string quoted_file_name(std::string_view name) {
  std::string literal = "\"";
  for (const char c : name) {
    if (c == '\n') {
      literal += "\\n";
    } else if (is_printable(c)) {
      if (c == '\\' || c == '"') literal += '\\';
      literal += c;
    } else {
      char escape[sizeof "\\377"];
      // Three digits every time, so that a digit after the escape can't be taken for part of it: a
      // tab and "1" become "\0111". The cast keeps bytes above 127 from being printed as huge
      // numbers.
      std::snprintf(escape, sizeof escape, "\\%03o", static_cast<unsigned char>(c));
      literal += escape;
    }
  }
  return literal + '"';
}

std::string format_time(std::time_t time, const char* format) {
  std::tm parts{};
  localtime_r(&time, &parts);
  char text[64];
  // `strftime` returns 0 if the result doesn't fit, which gives an empty string.
  return {text, std::strftime(text, sizeof text, format, &parts)};
}

}  // namespace fe
