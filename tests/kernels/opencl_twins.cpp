/*
 * Finds the corpus kernels that have a .cl file under tests/kernels, and measures a kernel in
 * either language: compile, run with the kernel's own launch, check the results, then report
 * registers, scratch and executed instructions.
 */
#include "kernels/opencl_twins.h"

#include <filesystem>

#include "source_path.h"

std::vector<CorpusKernel> KernelsWithTwins() {
  std::vector<CorpusKernel> kernels;
  for (const CorpusKernel& kernel : kCorpus)
    if (std::filesystem::exists(sourcePath("tests/kernels/") + kernel.name + ".cl"))
      kernels.push_back(kernel);
  return kernels;
}

RunCosts CostsOf(const CorpusKernel& kernel, wave::Language language, wave::Chip chip) {
  wave::Executable program(language, language == wave::Language::Hsail ? kernel.Text() : kernel.File(".cl"),
                           {chip});
  KernelLaunch launch = kernel.launch();
  std::vector<wave::Argument> arguments;
  // A buffer is passed by its bytes, which hold the results after the run; other arguments go in
  // as raw values.
  for (KernelArgument& argument : launch.arguments)
    arguments.push_back(argument.IsBuffer()
                            ? wave::Argument(argument.bytes)
                            : wave::Argument::bytes(argument.bytes.data(), argument.bytes.size()));
  program.run("", {{launch.size.begin(), launch.size.end()}, {launch.group.begin(), launch.group.end()}},
              arguments);

  // The costs of a wrong result mean nothing, so a difference throws before they are returned.
  for (const KernelArgument& argument : launch.arguments)
    if (const std::string differences = argument.Differences(argument.bytes.data()); !differences.empty())
      throw std::runtime_error(kernel.name + (": " + differences));
  const wave::Kernel code = program.deviceCode("");
  return {code.vectorRegisters, code.privateBytes, program.instructions};
}
