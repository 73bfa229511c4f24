// Runs a kernel's device code on the host.
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <fstream>
#include <iostream>
#include <iterator>
#include <regex>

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
         An address has 64 bits, or 32 in a program of the small model.

With HSAIL text, whose global variables get memory of their own:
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
  [[maybe_unused]] int base = text.find_first_of("xX") == std::string::npos ? 10 : 16;
  bool valid = true;
  T value{};
  if constexpr (std::is_same_v<T, float>) {
    value = std::strtof(text.c_str(), &end);
  } else if constexpr (std::is_same_v<T, double>) {
    value = std::strtod(text.c_str(), &end);
  } else if constexpr (std::is_signed_v<T>) {
    long long wide = std::strtoll(text.c_str(), &end, base);
    value = static_cast<T>(wide);
    valid = value == wide;
  } else {
    unsigned long long wide = std::strtoull(text.c_str(), &end, base);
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

// HSAIL text with one blank for each run of white space, comments and strings.
std::string bareText(const std::string& text) {
  std::string bare;
  for (size_t at = 0; at < text.size(); ++at) {
    size_t last = at;
    if (!text.compare(at, 2, "//")) {
      last = text.find('\n', at);
    } else if (!text.compare(at, 2, "/*")) {
      last = std::min(text.find("*/", at + 2), text.size()) + 1;
    } else if (text[at] == '"') {
      for (++last; last < text.size() && text[last] != '"'; ++last) last += text[last] == '\\';
    }
    if (last == at && !std::isspace(static_cast<unsigned char>(text[at])))
      bare += text[at];
    else if (!hasEnding(bare, " "))
      bare += ' ';
    at = std::min(last, text.size());
  }
  return bare;
}

std::string firstKernel(const std::string& bare) {
  std::smatch found;
  if (!std::regex_search(bare, found, std::regex(R"(\bkernel\s*(&[\w.$]+))")))
    throw Misuse("the program has no kernel");
  return found[1];
}

// A program's global variables, as a runtime keeps them.
struct Variables {
  wave::Machine* machine = nullptr;
  std::vector<uint8_t> bytes;

  void place(LibraryProgram& program) {
    auto allocate = [](uint64_t context, size_t size, uint64_t* address, size_t) -> void* {
      auto& self = *reinterpret_cast<Variables*>(context);
      self.bytes.resize(size);
      *address = self.machine->addBuffer(self.bytes.data(), size, "of the program's variables");
      return self.bytes.data();
    };
    // Samplers get room, but no meaning: there are no images here.
    auto samplerSize = [](uint32_t* size, uint32_t* alignment) { *size = *alignment = 16; };
    auto makeSampler = [](uint64_t, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, void*) {};
    if (!kclHsaLoader(program.compiler(), program.binary(), reinterpret_cast<uint64_t>(this), allocate,
                      samplerSize, makeSampler))
      throw Misuse("the program's variables can't be placed");
  }
};

class Command {
 public:
  explicit Command(std::vector<std::string> words) : words_(std::move(words)) {}

  void run() {
    parse();
    wave::Kernel kernel = load();
    for (const std::string& word : argumentWords_) addArgument(word);
    machine_->run(kernel, grid_, arguments_.bytes);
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
        argumentWords_.push_back(word);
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
    uint64_t address = machine_->addBuffer(bytes.data(), bytes.size(), value);
    if (model_ == wave::Model::Small) return arguments_.add(static_cast<uint32_t>(address));
    arguments_.add(address);
  }

  void setUp(wave::Model model) {
    model_ = model;
    variables_.machine = &machine_.emplace(model);
  }

  // Code holds the addresses of variables, so the text first becomes BRIG alone, for the loader.
  wave::Kernel compile(const std::string& text) {
    const std::string bare = bareText(text);
    const bool isSmall = std::regex_search(bare.substr(0, bare.find(';')), std::regex(R"(\$small\b)"));
    setUp(isSmall ? wave::Model::Small : wave::Model::Large);

    LibraryProgram program(LibraryTarget{wave::nameOf(*chip_), isSmall ? "hsail" : "hsail-64"});
    program.Insert(KCL_SECTION_SOURCE, text.data(), text.size());
    program.Compile(KCL_TYPE_HSAIL_TEXT, "-just-kernel=none");
    variables_.place(program);
    program.Compile(KCL_TYPE_HSAIL_BINARY, options_.c_str());
    const std::vector<uint8_t> code =
        program.DeviceCode(kernelName_.empty() ? firstKernel(bare) : kernelName_);
    return wave::readKernel(*chip_, code.data(), code.size());
  }

  wave::Kernel load() {
    std::vector<char> bytes = readFile(program_);
    if (hasEnding(program_, ".hsail")) return compile({bytes.begin(), bytes.end()});
    constexpr size_t vendorAt = 8;
    const bool hasHeader = bytes.size() > vendorAt + 4 && !std::memcmp(bytes.data() + vendorAt, "KIV", 4);
    wave::Kernel kernel =
        hasHeader ? wave::readKernel(*chip_, bytes.data(), bytes.size()) : bareKernel(bytes);
    setUp(kernel.model);
    return kernel;
  }

  wave::Kernel bareKernel(const std::vector<char>& bytes) const {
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

  std::vector<std::string> words_, argumentWords_;
  size_t at_ = 0;
  std::string program_, kernelName_, options_;
  std::optional<wave::Chip> chip_;
  wave::Grid grid_;
  uint32_t groupBytes_ = 0, privateBytes_ = 0;
  wave::Arguments arguments_;
  std::deque<File> files_;  // whose bytes stay where they are
  wave::Model model_ = wave::Model::Large;
  std::optional<wave::Machine> machine_;
  Variables variables_;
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
