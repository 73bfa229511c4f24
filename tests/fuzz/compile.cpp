// The entry point for libFuzzer. An input is a program in OpenCL C, HSAIL text or a binary's image. A text
// may begin with "//" and options, which take the rest of that line.
#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "e2l/e2l.h"
#include "frame/options.h"
#include "kernels/library.h"

namespace {

struct Input {
  explicit Input(std::string_view text) : program(text) {
    const std::string_view line = text.substr(0, text.find_first_of(std::string_view("\n\0", 2)));
    if (line.substr(0, 2) != "//") return;
    const size_t word = line.find_first_not_of(' ', 2);
    if (word == line.npos || line[word] == '-') options = line.substr(2);
  }

  bool isImage() const { return program.substr(0, 4) == "\177ELF"; }
  bool isHsail() const { return program.find("version 0:") != program.npos; }

  // Blanks behind the options choose among the targets.
  LibraryTarget target() const {
    return {options.size() & 1 ? "Vessa" : "Sabrel", options.size() & 2 ? "hsail" : "hsail-64"};
  }

  std::string_view program;
  std::string options;
};

// The front end's letters can be joined, and its long names cut short.
bool namesOutputFile(std::string_view word) {
  if (word.size() < 2 || word[0] != '-' || word[1] == 'D') return false;
  if (word[1] != '-') return word.find_first_of("oLX") != word.npos;
  const std::string_view name = word.substr(2, word.find('=') - 2);
  for (const std::string_view output : {"output", "list", "xref", "error_output"})
    if (output.substr(0, name.size()) == name) return true;
  return false;
}

// Options load no library: only those of the compiler record do.
bool writesFiles(const std::string& text) {
  kiv::option::Options options;
  kiv::option::parseAllOptions(text, options, false);
  std::vector<std::string> words;
  diz2llvm::splitOptions(options.frontEndOptions, words);
  return options.integer("dump-flags") != 0 || options.isOptionSeen("buildlog") ||
         std::any_of(words.begin(), words.end(), namesOutputFile);
}

// There is no device here. Its memory is the host's, and small.
void* allocateVariables(uint64_t context, size_t size, uint64_t* deviceAddress, size_t) {
  constexpr size_t kDeviceMemory = 16 << 20;
  if (size > kDeviceMemory) return nullptr;
  auto& memory = *reinterpret_cast<std::vector<uint8_t>*>(context);
  memory.resize(size);
  *deviceAddress = 0x10000;
  return memory.data();
}

bool loadVariables(LibraryProgram& program, std::vector<uint8_t>& memory) {
  return kclHsaLoader(
      program.compiler(), program.binary(), reinterpret_cast<uint64_t>(&memory), allocateVariables,
      [](uint32_t* size, uint32_t* alignment) { *size = *alignment = sizeof(uint32_t); },
      [](uint64_t, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, void* sampler) {
        std::fill_n(static_cast<uint8_t*>(sampler), sizeof(uint32_t), 0);
      });
}

void load(LibraryProgram& program, const Input& input) {
  if (input.isImage()) {
    kclBinary* binary = kclReadFromMem(input.program.data(), input.program.size(), nullptr);
    if (!binary) throw std::runtime_error("the image can't be read");
    std::swap(*binary, *program.binary());
    kclBinaryFini(binary);
    return;
  }
  program.Insert(KCL_SECTION_SOURCE, input.program.data(), input.program.size());
  if (input.isHsail())
    return program.Compile(KCL_TYPE_HSAIL_TEXT, (input.options + " -just-kernel=none").c_str());
  program.Compile(KCL_TYPE_OPENCL, input.options.c_str(), KCL_TYPE_CG);
}

// What a runtime asks about a kernel.
void query(LibraryProgram& program, const char* kernel) {
  std::vector<char> answer;
  for (uint32_t query = 0; query != KCL_QUERY_LAST; ++query) {
    size_t size = 0;
    const auto ask = [&](void* data) {
      return kclQueryInfo(program.compiler(), program.binary(), kclQuery(query), kernel, data, &size);
    };
    if (ask(nullptr) != KCL_SUCCESS) continue;
    answer.resize(size);
    ask(answer.data());
  }
  kclDisassemble(program.compiler(), program.binary(), kernel, nullptr);
}

void compile(const Input& input) {
  LibraryProgram program(input.target());
  load(program, input);
  if (input.isImage()) query(program, "&k");
  std::vector<uint8_t> variables;
  if (loadVariables(program, variables)) program.Compile(KCL_TYPE_HSAIL_BINARY, input.options.c_str());
}

}  // namespace

// LLVM's archives aren't built with the sanitizer: they don't lift the poison that our copies of its inline
// functions put on memory.
extern "C" const char* __asan_default_options() { return "allow_user_poisoning=0"; }

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const Input input({reinterpret_cast<const char*>(data), size});
  if (writesFiles(input.options)) return 0;
  try {
    compile(input);
  } catch (const std::runtime_error& refusal) {
    // A refusal is a good answer, but one that comes late may be a fault of an earlier stage.
    if (std::getenv("KCL_FUZZ_LOG")) std::puts(refusal.what());
  }
  return 0;
}
