// From a program to its device code, by the calls that a runtime makes.
#include "runtime.h"

#include <algorithm>
#include <regex>

#include "printf.h"
#include "support/text.h"

namespace wave {
namespace {

// Turns HSAIL, LLVM IR, SPIR or OpenCL C into device code in two compilations, then executes a
// chosen kernel on a simulated machine. The constructor does the compiling: it settles the memory
// model, gets as far as BRIG, notes the first kernel, places the variables and only then finishes
// the code. Each run reads its kernel from that same library program and builds a machine around
// the stored variables. Placing and running must use the same model and first address and add the
// variables first, because the code relies on their address being the same in both.
constexpr std::string_view kernelPrefix = "&__OpenCL_", kernelSuffix = "_kernel";
constexpr const char* variablesName = "of the program's variables";

// HSAIL text with one blank for each run of white space, comments and strings.
std::string bareText(std::string_view text) {
  std::string bare;
  for (size_t at = 0; at < text.size(); ++at) {
    size_t last = at;
    if (!text.compare(at, 2, "//")) {
      last = text.find('\n', at);
    } else if (!text.compare(at, 2, "/*")) {
      last = std::min(text.find("*/", at + 2), text.size()) + 1;
    } else if (text[at] == '"') {
      // A backslash takes the next character with it, so an escaped quote doesn't end the string.
      for (++last; last < text.size() && text[last] != '"'; ++last) last += text[last] == '\\';
    }
    if (last == at && !std::isspace(static_cast<unsigned char>(text[at])))
      bare += text[at];
    else if (!kcl::endsWith(bare, " "))
      bare += ' ';
    // A line comment without a newline leaves npos in `last`; unclamped, the loop's increment
    // would wrap to 0 and scan the text again without end.
    at = std::min(last, text.size());
  }
  return bare;
}

// Searching the bare text keeps a "kernel" in a comment or string from matching. The name keeps
// its "&"; without a kernel it is empty.
std::string firstKernelOfHsail(std::string_view text) {
  const std::string bare = bareText(text);
  std::smatch found;
  return std::regex_search(bare, found, std::regex(R"(\bkernel\s*(&[\w.$]+))")) ? found.str(1) : "";
}

std::string_view sectionOf(LibraryProgram& program, kclSection section) {
  size_t size = 0;
  const void* data = kclExtractSection(program.compiler(), program.binary(), &size, section, nullptr);
  return {static_cast<const char*>(data), data ? size : 0};
}

// BRIG's strings stand behind their lengths.
std::string firstKernelOfBrig(std::string_view strings) {
  // Starts four bytes in, so that a length can always be read in front of a match. For
  // "&__OpenCL_saxpy_kernel" that length is 22; names with the prefix but another ending are
  // passed over.
  for (size_t at = strings.find(kernelPrefix, sizeof(uint32_t)); at != std::string_view::npos;
       at = strings.find(kernelPrefix, at + 1)) {
    const std::string_view name = strings.substr(at, kcl::loadAs<uint32_t>(&strings[at - sizeof(uint32_t)]));
    if (kcl::endsWith(name, kernelSuffix)) return std::string(name);
  }
  return "";
}

// The library turns SPIR into text, whatever its target; any bitcode passes for SPIR there.
std::string textOfModule(std::string_view module) {
  // Anything without a bitcode signature is taken for text already and returned as it is.
  if (!kcl::startsWith(module, "BC") && !kcl::startsWith(module, "\xDE\xC0")) return std::string(module);
  LibraryProgram program("Sabrel");
  program.Insert(KCL_SECTION_SPIR, module.data(), module.size());
  if (kclConvertType(program.compiler(), program.binary(), nullptr, KCL_TYPE_SPIR_BINARY) != KCL_SUCCESS)
    return "";
  return std::string(sectionOf(program, KCL_SECTION_SPIR));
}

// HSAIL tells its model before the first semicolon, the others in the pointer size of their data
// layout, such as "p:32:32". Without a layout line, or after a failed conversion, the searched
// piece is empty and the model is large.
Model modelOf(Language language, std::string_view program) {
  bool isSmall = false;
  if (language == Language::Hsail) {
    const std::string bare = bareText(program);
    isSmall = bare.substr(0, bare.find(';')).find("$small") != std::string::npos;
  } else if (language != Language::OpenCl) {
    const std::string text = textOfModule(program);
    const size_t layout = std::min(text.find("target datalayout"), text.size());
    isSmall = text.substr(layout, text.find('\n', layout) - layout).find("p:32") != std::string::npos;
  }
  return isSmall ? Model::Small : Model::Large;
}

// How a language enters the library: the section that takes the program and the type that
// compiling starts from. The constructor indexes the table with the enumerator's value, so rows
// and enumerators must keep the same order.
struct Road {
  kclSection section;
  kclType type;
};
constexpr Road roads[] = {{KCL_SECTION_SOURCE, KCL_TYPE_HSAIL_TEXT},  // by Language
                          {KCL_SECTION_LLVMIR, KCL_TYPE_LLVMIR_BINARY},
                          {KCL_SECTION_SPIR, KCL_TYPE_SPIR_BINARY},
                          {KCL_SECTION_SOURCE, KCL_TYPE_OPENCL}};

}  // namespace

std::optional<Language> languageOf(std::string_view fileName) {
  constexpr std::pair<const char*, Language> endings[] = {{".hsail", Language::Hsail},
                                                          {".ll", Language::LlvmIr},
                                                          {".bc", Language::LlvmIr},
                                                          {".spir", Language::Spir},
                                                          {".cl", Language::OpenCl}};
  for (const auto& [ending, language] : endings)
    if (kcl::endsWith(fileName, ending)) return language;
  return {};
}

// Code holds the addresses of variables, so the program first becomes BRIG alone, for the loader.
Executable::Executable(Language language, std::string_view program, const Build& build)
    : language_(language),
      chip_(build.chip),
      model_(build.model ? *build.model : modelOf(language, program)),
      firstAddress_(build.firstAddress),
      library_(std::make_unique<LibraryProgram>(
          LibraryTarget{nameOf(chip_), model_ == Model::Small ? "hsail" : "hsail-64"})) {
  const Road& road = roads[static_cast<size_t>(language)];
  // A section can't be empty, but a program may.
  if (program.empty()) program = "\n";
  library_->Insert(road.section, program.data(), program.size());
  if (language == Language::Hsail)
    library_->Compile(road.type, "-just-kernel=none");
  else
    library_->Compile(road.type, build.options.c_str(), KCL_TYPE_CG);
  keepLog();
  firstKernel_ = language == Language::Hsail
                     ? firstKernelOfHsail(program)
                     : firstKernelOfBrig(sectionOf(*library_, KCL_SECTION_BRIG_STRTAB));
  loadVariables();
  // A program in another language that has only variables or plain functions stops at BRIG.
  if (language == Language::Hsail || !firstKernel_.empty())
    library_->Compile(KCL_TYPE_HSAIL_BINARY, build.options.c_str());
  keepLog();
}

// What "-h" shows comes with each step.
void Executable::keepLog() {
  // Messages that the log already contains are not added again.
  const std::string messages = kclGetCompilerLog(library_->compiler());
  if (log.find(messages) == std::string::npos) log += messages;
}

// Every run has a new machine, whose first buffer they are.
void Executable::loadVariables() {
  // The lambda captures nothing, so that it converts to a plain function pointer; the object
  // travels through the loader as the context number instead.
  auto allocate = [](uint64_t context, size_t size, uint64_t* address, size_t) -> void* {
    auto& self = *reinterpret_cast<Executable*>(context);
    self.variables_.resize(size);
    *address =
        Machine(self.model_, self.firstAddress_).addBuffer(self.variables_.data(), size, variablesName);
    return self.variables_.data();
  };
  if (!kclHsaLoader(library_->compiler(), library_->binary(), reinterpret_cast<uint64_t>(this), allocate,
                    tellSamplerSize, makeSampler))
    throw std::runtime_error("the program's variables can't be placed");
}

// An empty name gives the stored first symbol, which is complete already. Otherwise "saxpy"
// becomes "&__OpenCL_saxpy_kernel", while HSAIL names and those with "&" stay as they are.
std::string Executable::symbolOf(const std::string& kernel) {
  if (kernel.empty() && firstKernel_.empty()) throw std::runtime_error("the program has no kernel");
  if (kernel.empty()) return firstKernel_;
  if (language_ == Language::Hsail || kernel[0] == '&') return kernel;
  return std::string(kernelPrefix) + kernel + std::string(kernelSuffix);
}

Kernel Executable::deviceCode(const std::string& kernel) {
  const std::vector<uint8_t> code = library_->DeviceCode(symbolOf(kernel));
  return readKernel(chip_, code.data(), code.size());
}

// Without their names. Literal samplers have records, too, behind those of the parameters.
std::vector<kclArgument> Executable::parametersOf(const std::string& symbol) {
  const auto query = [&](void* data, size_t size) {
    if (kclQueryInfo(library_->compiler(), library_->binary(), KCL_QUERY_ARGUMENTS, symbol.c_str(), data,
                     &size) != KCL_SUCCESS)
      throw std::runtime_error("nothing is known of the arguments of " + symbol);
    return size;
  };
  // The first query has no buffer and only yields the size in bytes. The extra record is zeroed:
  // room for three becomes four.
  std::vector<kclArgument> records(query(nullptr, 0) / sizeof(kclArgument) + 1);
  query(records.data(), records.size() * sizeof(kclArgument));
  // The first record of size 0 ends the parameters; it and all behind it are dropped, samplers
  // included.
  const auto isEnd = [](const kclArgument& record) { return record.size == 0; };
  records.erase(std::find_if(records.begin(), records.end(), isEnd), records.end());
  for (kclArgument& record : records) record.name = record.typeName = nullptr;
  return records;
}

void Executable::run(const std::string& kernel, const Launch& launch,
                     const std::vector<Argument>& arguments) {
  const Kernel code = deviceCode(kernel);
  Machine machine(model_, firstAddress_);
  // Must stay ahead of the launch, which gets the machine with the variables already in it.
  if (!variables_.empty()) machine.addBuffer(variables_.data(), variables_.size(), variablesName);
  // Output gathers over the runs, whereas `instructions` is overwritten by each.
  machine.onSyscall = [&](const Syscall& call) { printed += formatRecord(call); };
  if (language_ == Language::Hsail) {
    instructions = launchKernel(machine, code, launch, arguments, nullptr);
  } else {
    const std::vector<kclArgument> parameters = parametersOf(symbolOf(kernel));
    instructions = launchKernel(machine, code, launch, arguments, &parameters);
  }
}

}  // namespace wave
