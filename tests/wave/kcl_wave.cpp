// Runs a kernel's device code on the host.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <fstream>
#include <iostream>
#include <iterator>
#include <sstream>

#include "kernels/library.h"
#include "wave.h"

namespace {

constexpr const char* help =
    R"(kcl-wave FILE --chip NAME --grid X[,Y,Z] --group X[,Y,Z] ARG...

Compiles a kernel and runs its device code on the host.

FILE     HSAIL text, in a file whose name ends in ".hsail"; or device code: a kernel's code object, or bare
         instruction words (little-endian). Bare words start with the address of the arguments in s[0:1], the
         work-group's id in s2, s3 and s4 and the work-item's id in v0, v1 and v2.
--chip   Vessa, Sabrel or Brimmel
--grid   the work-items of the grid
--group  the work-items of a work-group
ARG      the kernel's arguments in their order:
           u32:5  s32:-1  u64:7  f32:1.5  f64:0.1
           in:FILE     the address of a buffer with the file's bytes
           inout:FILE  the same, written back afterwards

With HSAIL text:
--kernel '&NAME'   the kernel to run; otherwise the first one
--options TEXT     options for the compiler

With bare words:
--group-bytes N    of group memory for a work-group
--private-bytes N  of private memory for a work-item, whose buffer then comes first, in s[0:3], and the
                   wave's place in it last, in s9
)";

struct Misuse : std::runtime_error {
  using std::runtime_error::runtime_error;
};

struct File {
  std::string name;
  std::vector<char> bytes;
  bool written;
};

std::vector<char> readFile(const std::string& name) {
  std::ifstream in(name, std::ios::binary);
  if (!in) throw Misuse("can't read " + name);
  return {std::istreambuf_iterator<char>(in), {}};
}

void writeFile(const File& file) {
  std::ofstream out(file.name, std::ios::binary | std::ios::trunc);
  out.write(file.bytes.data(), static_cast<std::streamsize>(file.bytes.size()));
  if (!out.flush()) throw Misuse("can't write " + file.name);
}

template <class T>
T number(const std::string& text) {
  char* end = nullptr;
  errno = 0;
  bool valid = true;
  T value{};
  if constexpr (std::is_same_v<T, float>) {
    value = std::strtof(text.c_str(), &end);
  } else if constexpr (std::is_same_v<T, double>) {
    value = std::strtod(text.c_str(), &end);
  } else if constexpr (std::is_signed_v<T>) {
    long long wide = std::strtoll(text.c_str(), &end, 0);
    value = static_cast<T>(wide);
    valid = value == wide;
  } else {
    unsigned long long wide = std::strtoull(text.c_str(), &end, 0);
    value = static_cast<T>(wide);
    valid = value == wide && text.find('-') == std::string::npos;
  }
  bool isInteger = std::is_integral_v<T>;
  if (text.empty() || *end || !valid || (isInteger && errno))
    throw Misuse("\"" + text + "\" is no such number");
  return value;
}

std::array<uint32_t, 3> triple(const std::string& text) {
  std::array<uint32_t, 3> result = {1, 1, 1};
  size_t from = 0;
  for (uint32_t& value : result) {
    size_t comma = text.find(',', from);
    value = number<uint32_t>(text.substr(from, comma - from));
    if (comma == std::string::npos) return result;
    from = comma + 1;
  }
  throw Misuse("\"" + text + "\" has more than three numbers");
}

bool hasEnding(const std::string& text, const std::string& ending) {
  return text.size() >= ending.size() &&
         text.compare(text.size() - ending.size(), ending.size(), ending) == 0;
}

// The name behind the first "kernel" at the start of a line.
std::string firstKernel(const std::string& text) {
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    std::istringstream words(line);
    std::string first, name;
    if (words >> first && first == "kernel" && std::getline(words >> std::ws, name, '('))
      return name.substr(0, name.find_last_not_of(" \t") + 1);
  }
  throw Misuse("the program's kernel has to be named by --kernel");
}

class Command {
 public:
  explicit Command(std::vector<std::string> words) : words_(std::move(words)) {}

  void run() {
    parse();
    wave::Kernel kernel = load();
    machine_.run(kernel, grid_, arguments_.bytes);
    for (const File& file : files_)
      if (file.written) writeFile(file);
  }

 private:
  std::string next(const std::string& option) {
    if (at_ == words_.size()) throw Misuse(option + " needs a value");
    return words_[at_++];
  }

  void parse() {
    bool hasGrid = false, hasGroup = false;
    while (at_ < words_.size()) {
      std::string word = words_[at_++];
      if (word == "--chip") {
        std::string name = next(word);
        chip_ = wave::findChip(name);
        if (!chip_) throw Misuse("there is no chip " + name);
      } else if (word == "--kernel") {
        kernelName_ = next(word);
      } else if (word == "--options") {
        options_ = next(word);
      } else if (word == "--grid") {
        grid_.items = triple(next(word));
        hasGrid = true;
      } else if (word == "--group") {
        grid_.group = triple(next(word));
        hasGroup = true;
      } else if (word == "--group-bytes") {
        groupBytes_ = number<uint32_t>(next(word));
      } else if (word == "--private-bytes") {
        privateBytes_ = number<uint32_t>(next(word));
      } else if (word.rfind("--", 0) == 0) {
        throw Misuse("there is no option " + word);
      } else if (program_.empty()) {
        program_ = word;
      } else {
        addArgument(word);
      }
    }
    if (program_.empty() || !chip_ || !hasGrid || !hasGroup)
      throw Misuse("a file, --chip, --grid and --group are needed; see --help");
  }

  void addArgument(const std::string& word) {
    size_t colon = word.find(':');
    std::string kind = word.substr(0, colon),
                value = colon == std::string::npos ? "" : word.substr(colon + 1);
    if (kind == "u32") return arguments_.add(number<uint32_t>(value));
    if (kind == "s32") return arguments_.add(number<int32_t>(value));
    if (kind == "u64") return arguments_.add(number<uint64_t>(value));
    if (kind == "f32") return arguments_.add(number<float>(value));
    if (kind == "f64") return arguments_.add(number<double>(value));
    if (kind != "in" && kind != "inout") throw Misuse("\"" + word + "\" is no argument; see --help");
    files_.push_back({value, readFile(value), kind == "inout"});
    std::vector<char>& bytes = files_.back().bytes;
    arguments_.add(machine_.addBuffer(bytes.data(), bytes.size(), value));
  }

  wave::Kernel compile(const std::string& text) const {
    const std::string name = kernelName_.empty() ? firstKernel(text) : kernelName_;
    constexpr const char* chips[] = {"Vessa", "Sabrel", "Brimmel"};
    const char* chip = chips[static_cast<size_t>(*chip_)];
    const std::vector<uint8_t> code = LibraryProgram(text, chip, options_.c_str()).DeviceCode(name);
    return wave::readKernel(*chip_, code.data(), code.size());
  }

  wave::Kernel load() const {
    std::vector<char> bytes = readFile(program_);
    if (hasEnding(program_, ".hsail")) return compile({bytes.begin(), bytes.end()});
    constexpr size_t vendorAt = 8;
    if (bytes.size() > vendorAt + 4 && !std::memcmp(bytes.data() + vendorAt, "KIV", 4))
      return wave::readKernel(*chip_, bytes.data(), bytes.size());
    if (bytes.empty() || bytes.size() % 4) throw Misuse(program_ + " holds no instruction words");

    wave::Kernel kernel;
    kernel.chip = *chip_;
    kernel.code.resize(bytes.size() / 4);
    std::memcpy(kernel.code.data(), bytes.data(), bytes.size());
    kernel.groupBytes = groupBytes_;
    kernel.privateBytes = privateBytes_;
    kernel.privateSegmentBuffer = kernel.privateOffset = privateBytes_ != 0;
    return kernel;
  }

  std::vector<std::string> words_;
  size_t at_ = 0;
  std::string program_, kernelName_, options_;
  std::optional<wave::Chip> chip_;
  wave::Grid grid_;
  uint32_t groupBytes_ = 0, privateBytes_ = 0;
  wave::Arguments arguments_;
  std::deque<File> files_;  // whose bytes stay where they are
  wave::Machine machine_;
};

}  // namespace

int main(int argc, char** argv) {
  std::vector<std::string> words(argv + 1, argv + argc);
  for (const std::string& word : words)
    if (word == "--help") return std::fputs(help, stdout) < 0;
  try {
    Command(std::move(words)).run();
  } catch (const std::exception& problem) {
    std::cerr << "kcl-wave: " << problem.what() << "\n";
    return 1;
  }
  return 0;
}
