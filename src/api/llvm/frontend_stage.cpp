// The stage that compiles OpenCL C: it tells the front end what the device is, and loads the module that
// comes back.
#include <strings.h>

#include <fstream>
#include <map>

#include "api/llvm/stage.h"
#include "api/phase_support.h"
#include "api/phases.h"
#include "e2l/e2l.h"
#include "frame/devices.h"
#include "frame/log.h"
#include "frame/options.h"
#include "frame/os.h"
#include "frame/records.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/support/modules.h"
#include "support/large_stack.h"

namespace kivcl {
namespace {

using Words = std::vector<std::string>;

// The source stays in memory, under one name: equal input gives equal logs and modules.
constexpr const char* kSourceName = "program.cl";

constexpr uint32_t kOpenCL10Family = 81;

// What the built-in library serves.
constexpr const char* kExtensions[] = {"cl_khr_fp64",
                                       "cl_kiv_fp64",
                                       "cl_khr_byte_addressable_store",
                                       "cl_khr_global_int32_base_atomics",
                                       "cl_khr_global_int32_extended_atomics",
                                       "cl_khr_local_int32_base_atomics",
                                       "cl_khr_local_int32_extended_atomics",
                                       "cl_khr_3d_image_writes",
                                       "cl_khr_subgroups",
                                       "cl_kiv_c11_atomics",
                                       "cl_kiv_printf",
                                       "cl_kiv_media_ops",
                                       "cl_kiv_media_ops2",
                                       "cl_kiv_popcnt",
                                       "cl_kiv_vec3"};
// deviceMacros adds these only where pointers have 64 bits.
constexpr const char* kExtensionsOfWideTargets[] = {"cl_khr_int64_base_atomics",
                                                    "cl_khr_int64_extended_atomics"};

// Both widths of HSAIL share one macro, while KIVIL has one for each. An architecture that isn't
// listed counts as x86-64.
const char* architectureMacro(uint32_t arch) {
  switch (arch) {
    case KCL_ARCH_X86:
      return "__X86__";
    case KCL_ARCH_KIVIL:
      return "__KIVIL__";
    case KCL_ARCH_KIVIL_64:
      return "__KIVIL_64__";
    case KCL_ARCH_HSAIL:
    case KCL_ARCH_HSAIL_64:
      return "__HSAIL__";
    default:
      return "__X86_64__";
  }
}

// A word that defines a macro or takes its definition back, or two words: "-DN=1", "-D N=1".
struct MacroWords {
  // Reads the word at `at`, and the next one if the macro stands there. "-DN=1" gives count 1,
  // text "N=1" and name "N"; "-D" followed by "N=1" gives the same with count 2. Any other word
  // keeps count 1 and an empty name, so callers can step over it.
  MacroWords(const Words& words, size_t at)
      : isDefinition(words[at].compare(0, 2, "-D") == 0), isRemoval(words[at].compare(0, 2, "-U") == 0) {
    if (!isDefinition && !isRemoval) return;
    // A bare "-D" as the last word counts as one, which keeps the next line from reading past the
    // end.
    count = words[at].size() > 2 || at + 1 == words.size() ? 1 : 2;
    text = count == 1 ? words[at].substr(2) : words[at + 1];
    // "-DN" means "-DN=1". Spelling it out lets takeBackRedefined see the two as equal.
    if (text.find('=') == text.npos) text += "=1";
    // Cutting at the parenthesis too makes "F(x)=x" known as "F".
    name = text.substr(0, text.find_first_of("=("));
  }

  const bool isDefinition, isRemoval;
  size_t count = 1;
  std::string text, name;
};

bool definesMacro(const Words& words, const std::string& name) {
  for (size_t i = 0; i < words.size(); ++i)
    if (const MacroWords macro(words, i); macro.isDefinition && macro.name == name) return true;
  return false;
}

// A runtime's options stand beside the program's. Where both define a macro, the later definition holds.
// Gives the names of such macros.
Words takeBackRedefined(Words& words) {
  // Rebuilds the words with a "-U" before each definition that changes a macro: "-DN=1 -DN=2"
  // becomes "-DN=1 -UN -DN=2", and N is reported. A macro that changes twice is reported twice.
  Words redefined, result;
  std::map<std::string, std::string> definitions;
  for (size_t i = 0; i < words.size();) {
    const MacroWords macro(words, i);
    // After the options' own "-U" a new definition is no clash, so "-DN=1 -UN -DN=2" passes
    // unchanged and unreported.
    if (macro.isRemoval) definitions.erase(macro.name);
    if (macro.isDefinition) {
      const auto [known, isNew] = definitions.try_emplace(macro.name, macro.text);
      if (!isNew && known->second != macro.text) {
        result.push_back("-U" + macro.name);
        redefined.push_back(macro.name);
        known->second = macro.text;
      }
    }
    // Moves one or two words, so a "-D" stays next to its macro. This has to come last, since
    // MacroWords reads the words before they are emptied.
    for (const size_t end = i + macro.count; i < end; ++i) result.push_back(std::move(words[i]));
  }
  words = std::move(result);
  return redefined;
}

// Compiles one source per call of compileCommand. Options and device become the words of a
// command, the front end fills `output` with bitcode, and `module` is loaded from that into the
// caller's context. Last, the binary's sections are brought in line with the result.
class OCLFrontend : public LLVMCompilerStage {
 public:
  using LLVMCompilerStage::LLVMCompilerStage;

  // `section` is where the binary gets the module.
  bool compileCommand(std::string_view source, kclSection section);

 private:
  bool getFrontendCommand(diz2llvm::FrontEndCommand& command);
  bool appendCLVersionFlag(Words& words);
  Words deviceMacros() const;
  // Goes straight to the compiler's log, on the caller's thread, whereas errors gather in `log`.
  void warn(const std::string& message) const {
    kcl::runOnCallersThread([&] { kcl::appendLogToCL(compiler, "Warning: " + message); });
  }
  std::string keepSourceForDebugger(std::string_view source);
  void dumpPreprocessed(diz2llvm::FrontEndCommand command) const;
  void keepSection(kclSection section, bool keeps, std::string_view contents = {});

  bool has(uint32_t capability) const { return kcl::checkFlag(kcl::kclutGetCaps(binary), capability); }
  // Whatever is neither HSAIL nor KIVIL counts as a CPU.
  bool isForCpu() const { return !kcl::isHsail(binary->target) && !kcl::isKivil(binary->target); }
};

// A version that this library doesn't know gets a warning. What is no version at all is refused, as OpenCL
// asks.
bool OCLFrontend::appendCLVersionFlag(Words& words) {
  const std::string version = options->text("cl-std") ? options->text("cl-std") : "";
  // The prefix may be in either case, but the versions below must match exactly. So "2.0" is
  // refused, while "cl1.2" and "CL3.0" get the warning and are compiled as 1.2.
  if (!version.empty() && strncasecmp(version.c_str(), "CL", 2) != 0) {
    log += "Error: invalid value for -cl-std: " + version + "\n";
    return false;
  }
  const bool isKnown = version == "CL1.0" || version == "CL1.1" || version == "CL1.2" || version == "CL2.0";
  if (!isKnown) warn("invalid value for -cl-std, defaulting to CL1.2");
  words.push_back("--opencl=" + (isKnown ? version.substr(2) : "1.2"));
  // For this family the word for 1.0 is added behind the first one, whatever version was asked
  // for.
  if (binary->target.arch == KCL_ARCH_KIVIL && kcl::getFamilyEnum(&binary->target) == kOpenCL10Family)
    words.push_back("--opencl=1.0");
  return true;
}

Words OCLFrontend::deviceMacros() const {
  // These are bare names; getFrontendCommand defines each as 1, unless the options define it
  // themselves.
  Words macros = {"__KIV__", architectureMacro(binary->target.arch),
                  "__" + std::string(kcl::getDevice(binary->target).chip) + "__",
                  isForCpu() ? "__CPU__" : "__GPU__"};
  // Either the binary's capability or the runtime's option is enough, here and for the two macros
  // below.
  if (has(KCL_CAP_IMAGES) || options->boolean("image-support")) macros.push_back("__IMAGE_SUPPORT__");
  if (has(KCL_CAP_FAST_FMA) || options->boolean("fast-fma")) macros.push_back("FP_FAST_FMA");
  if (has(KCL_CAP_FAST_FMA) || options->boolean("fast-fmaf")) macros.push_back("FP_FAST_FMAF");
  macros.insert(macros.end(), std::begin(kExtensions), std::end(kExtensions));
  if (pointerBits() == 64)
    macros.insert(macros.end(), std::begin(kExtensionsOfWideTargets), std::end(kExtensionsOfWideTargets));
  return macros;
}

// A runtime may define the device's macros itself; its word holds then.
bool OCLFrontend::getFrontendCommand(diz2llvm::FrontEndCommand& command) {
  Words given;
  if (!diz2llvm::splitOptions(options->frontEndOptions, given)) {
    log += "Error: a quote in the options for the front end is not closed.\n";
    return false;
  }
  // The call rewrites `given` even when "w" is set; that option silences only the warning.
  for (const std::string& macro : takeBackRedefined(given))
    if (!options->boolean("w")) warn("the options define " + macro + " again, the last definition holds");

  Words& words = command.words;
  words.push_back("--emit=llvmbc");
  if (!appendCLVersionFlag(words)) return false;
  for (const std::string& macro : deviceMacros())
    if (!definesMacro(given, macro)) words.push_back("-D" + macro + "=1");
  const bool isWide = pointerBits() == 64;
  words.push_back(std::string("--march=") +
                  (isForCpu() ? (isWide ? "x86-64" : "x86") : (isWide ? "gpu-64" : "gpu")));
  // The given words follow the device's macros, so a "-U" among them can still take one of those
  // back. Put first, it would have nothing to remove.
  words.insert(words.end(), given.begin(), given.end());
  return true;
}

// A debugger of programs for the CPU reads their source from a file. Gives the name to compile under.
std::string OCLFrontend::keepSourceForDebugger(std::string_view source) {
  const std::string base = isForCpu() && options->boolean("g") ? kiv::Os::getTempFileName() : "";
  // When there is no name or the file can't be written, the compile goes on under the in-memory
  // name. The stream is a temporary that closes with this condition, so the file is complete
  // before its name is used.
  if (base.empty() || !(std::ofstream(base + ".cl", std::ios::binary) << source)) return kSourceName;
  return options->debugSourceName = base + ".cl";
}

void OCLFrontend::dumpPreprocessed(diz2llvm::FrontEndCommand command) const {
  if (!wantsDump(Dump::Preprocessed)) return;
  // The command is a copy, so these words don't reach the caller's. The front end runs a second
  // time and writes to the file; its messages are dropped and don't appear in the log twice.
  command.words.insert(command.words.end(), {"-E", "-o", options->dumpFileRoot + ".i"});
  std::string nothing, messages;
  diz2llvm::openclFrontEnd(command, nothing, messages);
}

// Has three outcomes: a section that isn't kept is removed, one with contents is inserted, and one
// that is kept but comes with no contents is left as it is. The source section relies on the last.
void OCLFrontend::keepSection(kclSection section, bool keeps, std::string_view contents) {
  if (!keeps)
    compiler->cl.removeSection(compiler, binary, section);
  else if (!contents.empty() && compiler->cl.insertSection(compiler, binary, contents.data(), contents.size(),
                                                           section) != KCL_SUCCESS)
    throw std::bad_alloc();  // a container has no other reason to refuse these sections
}

bool OCLFrontend::compileCommand(std::string_view source, kclSection section) {
  diz2llvm::FrontEndCommand command;
  if (!getFrontendCommand(command)) return false;
  command.sourceName = keepSourceForDebugger(source);
  command.source = source;
  command.namesValues = isForCpu() || wantsNames();
  dump(Dump::Source, ".cl", source);

  const Stopwatch stopwatch;
  const bool compiled = diz2llvm::openclFrontEnd(command, output, log) == 0;
  dumpPreprocessed(command);
  reportTime("    OpenCL FE time: " + stopwatch.elapsed() + "us\n");

  // The front end can succeed and still leave no bitcode. That counts as a failure, and needs a
  // line here because the front end reported none.
  if (compiled && output.empty()) log += "Error: with these options the front end makes no module.\n";
  // Both a failed compile and an empty output end with a null module, which also clears sections
  // below. Otherwise release() gives up the pointer, because the context owns the module from then
  // on.
  if (!compiled || output.empty())
    module = nullptr;
  else if (isForCpu() || options->boolean("g"))
    module = loadBitcode(output);
  else
    module = openModule(output, *context, log).release();
  kcl::runOnCallersThread([&] {
    keepSection(KCL_SECTION_SOURCE, has(KCL_CAP_KEEP_SOURCE));  // only now: the source may lie in it
    // Without a module the section is removed, so a failed compile leaves no IR from an earlier
    // one.
    keepSection(KCL_SECTION_LLVMIR, module && has(KCL_CAP_KEEP_LLVMIR), output);
    // Another section, such as SPIR, is kept whenever there is a module, whatever the capabilities
    // say. LLVM IR is excluded because the line above has already settled it by capability.
    if (section != KCL_SECTION_LLVMIR) keepSection(section, module, output);
  });
  return module != nullptr;
}

// Both entry points come here and differ only in the section they name.
kclLlvmModule* compileSource(kclLoaderData* data, const char* source, size_t size, kclSection section,
                             kclLlvmContext* context, kclError* error) {
  if (!data || !source) return kcl::fail(error, KCL_ERROR_ARGUMENT);
  auto& stage = kcl::stageAs<OCLFrontend>(data);
  // compileCommand uses the options without looking, so a stage that has none must stop here.
  if (!stage.options) return kcl::fail(error, KCL_ERROR_OPTION);
  // A runtime may store text with the zero that ends it.
  if (size > 0 && source[size - 1] == '\0') --size;
  return stage.runForModule(context, KCL_ERROR_FRONTEND, error, [&] {
    return stage.compileCommand({source, size}, section);
  });
}

}  // namespace
}  // namespace kivcl

namespace kcl {

kclLoaderData* OCLInit(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  return makeStage<kivcl::OCLFrontend>(compiler, binary, log, error);
}

kclLlvmModule* OCLFEToLLVMIR(kclLoaderData* data, const char* source, size_t size, kclLlvmContext* context,
                             kclError* error) {
  return kivcl::compileSource(data, source, size, KCL_SECTION_LLVMIR, context, error);
}

// The module is the same, in this library's own conventions. The SPIR stage knows it by its triple.
kclLlvmModule* OCLFEToSPIR(kclLoaderData* data, const char* source, size_t size, kclLlvmContext* context,
                           kclError* error) {
  return kivcl::compileSource(data, source, size, KCL_SECTION_SPIR, context, error);
}

}  // namespace kcl
