// Names the step of the shader compiler that makes a number wrong. The interpreter of tests/sc runs a kernel
// behind each step, and the kernel has to write what it writes as translated.
//
//   build/bench-steps FILE [CHIP [KERNEL]]
//
// FILE is OpenCL C or HSAIL text. 64 work-items get buffers of numbers that can be indices, and then of any.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <iterator>
#include <random>
#include <regex>

#include "kernels/corpus.h"
#include "kernels/library.h"
#include "sc/brig/hsail.h"
#include "sc/brig/passes.h"
#include "sc/driver/pass_list.h"
#include "sc/emit/stage_info.h"
#include "support/text.h"
#include "wave.h"

namespace {

std::string HsailOf(const std::string& file) {
  std::ifstream in(file);
  if (!in) throw std::runtime_error("can't read " + file);
  const std::string text(std::istreambuf_iterator<char>(in), {});
  if (!kcl::endsWith(file, ".cl")) return text;
  LibraryProgram program("Sabrel");
  program.Insert(KCL_SECTION_SOURCE, text.data(), text.size());
  program.Compile(KCL_TYPE_OPENCL, "-fbin-cg", KCL_TYPE_CG);
  size_t size = 0;
  const void* hsail = kclExtractSection(program.compiler(), program.binary(), &size, KCL_SECTION_CG, nullptr);
  return {static_cast<const char*>(hsail), size};
}

// ---- what a kernel gets ----

void AddArgument(KernelLaunch& launch, const std::string& type, bool isBuffer, bool areIndices) {
  const auto add = [&](auto value) {
    using T = decltype(value);
    if (!isBuffer) return void(launch.Value(value));
    std::mt19937 random(static_cast<uint32_t>(launch.arguments.size()));  // no buffer passes for another
    std::vector<T> numbers((1 << 16) / sizeof(T));
    for (T& number : numbers)
      number = std::is_integral_v<T> ? static_cast<T>(random() >> (areIndices ? 26 : 0))
                                     : static_cast<T>(random() >> 22) / 16 - 16;
    constexpr double kTolerance = 1e-3;  // divisions round otherwise once they are expanded
    launch.Buffer(numbers, numbers, kTolerance);
  };
  if (type == "float" || type == "f32") return add(1.5f);
  if (type == "double" || type == "f64") return add(1.5);
  if (kcl::endsWith(type, "64")) return add(uint64_t{16});
  if (kcl::endsWith(type, "16") || type == "half") return add(uint16_t{16});
  if (kcl::endsWith(type, "8")) return add(uint8_t{16});
  add(uint32_t{16});
}

// As its metadata want it. HSAIL that was written by hand has none: there, 64 bits are an address.
KernelLaunch LaunchOf(const std::string& text, const std::string& kernel, bool areIndices) {
  KernelLaunch launch;
  uint64_t groupMemory = 1 << 15;  // behind the kernel's own variables
  const size_t metadata = text.find("\"ARGSTART:" + kernel + "\"");
  const bool isByHand = metadata == std::string::npos;
  const size_t begin = isByHand ? text.find("kernel &" + kernel + "(") : metadata;
  const size_t end = text.find(isByHand ? ")" : "\"ARGEND:", begin);
  const std::regex entry(isByHand ? R"(()()kernarg_(\w+)())"
                                  : R"re("(value|pointer|image|sampler):(\w*):(\w+):(\d*)[^"]*)re");
  for (std::sregex_iterator i(text.begin() + begin, text.begin() + end, entry), last; i != last; ++i) {
    const std::string kind = i->str(1), type = i->str(3);
    const bool isAddress = isByHand && type == "u64";
    const bool isBuffer = kind == "pointer" || type == "struct" || isAddress;
    if (kind == "image" || kind == "sampler") throw std::runtime_error("the interpreter has no images");
    if (kcl::startsWith(i->str(2), "global_offset_"))
      launch.Value(uint64_t{0});
    else if (isBuffer && i->str().find(":l:") != std::string::npos)
      launch.Value(std::exchange(groupMemory, groupMemory + (1 << 13)));
    else
      for (int count = isBuffer || isByHand ? 1 : std::stoi(i->str(4)); count > 0; --count)
        AddArgument(launch, !isAddress ? type : areIndices ? "u32" : "f32", isBuffer, areIndices);
  }
  return launch;
}

// ---- the steps ----

class Trial {
 public:
  Trial(const std::string& text, TargetChip chip, int kernel, std::vector<KernelLaunch> launches)
      : program_(text, chip, nullptr, kernel), start_(program_.memory), launches_(std::move(launches)) {
    program_.runGroup = [this](IRGroup& group) {
      group.checksTokens = false;
      group.mostSteps = 2'000'000;
      group.runsBackwards = runsBackwards_;
      runsWaves_ ? group.RunAsWave() : group.Run();
    };
    std::string fault;
    KeepLaunches([&](KernelLaunch& launch) { return (fault = Run(launch, true)).empty(); });
    if (launches_.empty()) throw std::runtime_error("the interpreter can't run it: " + fault);
  }

  // Names the first step that changes the results, and tells how.
  std::string FindStep() {
    CompilerBase& compiler = program_.compiler();
    SCCFG& cfg = program_.cfg();
    InlineAllCalls(program_.translator());
    BuildCFG(&cfg);
    EarlierFlow earlier;
    cfg.structured = AnalyzeStructure(&cfg, &earlier);
    if (!cfg.structured) compiler.SwitchOffStructuredPasses();
    BuildSSA(&cfg, earlier);
    if (Changes("graph")) return change_;
    FoldAddressOffsets(&cfg);
    if (Changes("address offsets")) return change_;
    _SC_PD_HWSHADER_CS record = {};
    compiler.output = &record.common.head;
    PassState state;
    CreateShaderInfo(compiler, state);
    for (const Pass& pass : GetPasses()) {
      if (!std::strcmp(pass.name, "wave control flow") && !BeginWaves())
        return "no step before wave control flow changes the results, but the order of work-items does";
      RunPass(pass, compiler, state);
      if (compiler.allocatedRegisters) break;  // which the interpreter doesn't share among values
      if (Changes(pass.name)) return change_;
    }
    return "no step changes the results";
  }

 private:
  template <class Wanted>
  void KeepLaunches(Wanted wanted) {
    launches_.erase(std::stable_partition(launches_.begin(), launches_.end(), wanted), launches_.end());
  }

  // Work-items of a wave take turns after each instruction. That suits only those whose order doesn't matter.
  bool BeginWaves() {
    runsBackwards_ = true;
    KeepLaunches([&](KernelLaunch& launch) { return Run(launch).empty(); });
    runsWaves_ = true;
    return !launches_.empty();
  }

  bool Changes(const std::string& step) {
    program_.compiler().passArena.ReleaseInternal();
    for (KernelLaunch& launch : launches_)
      if (const std::string how = Run(launch); !how.empty()) return change_ = step + ": " + how, true;
    return false;
  }

  // Tells what is wrong with the results. Those of the first run are right.
  std::string Run(KernelLaunch& launch, bool isFirst = false) try {
    constexpr uint64_t kBefore = 1 << 14;  // many kernels read a little before their buffers, too
    program_.memory = start_;
    std::vector<uint64_t> addresses;
    for (const KernelArgument& argument : launch.arguments)
      addresses.push_back(argument.IsBuffer() ? program_.memory.Put(argument.bytes) + kBefore : 0);
    program_.RunGrid({launch.size, launch.group}, launch.ArgumentSegment(addresses));
    for (size_t i = 0; i < addresses.size(); ++i) {
      KernelArgument& argument = launch.arguments[i];
      if (!argument.IsBuffer()) continue;
      const uint8_t* bytes = program_.memory.At(addresses[i] - kBefore, argument.bytes.size());
      if (isFirst) argument.expected.assign(bytes, bytes + argument.bytes.size());
      const std::string differences = argument.Differences(bytes);
      if (!differences.empty()) return "argument " + std::to_string(i) + "\n" + differences;
    }
    return "";
  } catch (const IRFault& fault) {
    return fault.what();
  }

  HsailProgram program_;
  const IRMemory start_;
  std::vector<KernelLaunch> launches_;
  bool runsBackwards_ = false, runsWaves_ = false;
  std::string change_;
};

std::string Try(const std::string& text, TargetChip chip, const std::string& kernel, int number) try {
  return Trial(text, chip, number, {LaunchOf(text, kernel, true), LaunchOf(text, kernel, false)}).FindStep();
} catch (const CompileError& error) {
  return "error " + std::to_string(error.code);
} catch (const std::runtime_error& error) {
  return error.what();
}

}  // namespace

int main(int argc, char** argv) try {
  if (argc < 2) throw std::runtime_error("usage: bench-steps FILE [CHIP [KERNEL]]");
  const auto chip = wave::findChip(argc > 2 ? argv[2] : "Sabrel");
  if (!chip) throw std::runtime_error(std::string("there is no chip ") + argv[2]);
  const auto target = static_cast<TargetChip>(SCCHIP_VESSA + static_cast<int>(*chip));
  const std::string text = HsailOf(argv[1]);
  const std::regex kernels(R"(\bkernel &([\w.$]+))");
  int number = 0, tried = 0;
  for (std::sregex_iterator i(text.begin(), text.end(), kernels), last; i != last; ++i, ++number) {
    const std::string name = i->str(1);
    if (argc > 3 && name != argv[3] && name != std::string("__OpenCL_") + argv[3] + "_kernel") continue;
    std::printf("%s: %s\n", name.c_str(), Try(text, target, name, number).c_str());
    ++tried;
  }
  if (!tried) throw std::runtime_error("there is no such kernel");
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
