/*
 * Takes a kernel from HSAIL text to results. The text is assembled to BRIG, whose sections go to
 * the shader compiler through its client interface, and the object that comes back runs on a
 * simulated machine. Its buffers are then compared with what the host expects. Broken text and
 * kept memory throw, a compile that fails returns its code, and a fault while running becomes part
 * of the returned text.
 */
#include "kernels/compile.h"

#include "hsail_asm/parser.h"
#include "sc/sc_test.h"
#include "wave_state.h"

// The body must leave $s0 as it was, because the end computes the address from it: work-item 5
// stores $s1 at byte 20 of the results.
std::string KernelAround(const std::string& body, const std::string& declarations) {
  return "version 0:95:$full:$large;\n" + declarations + R"(
kernel &k(kernarg_u64 %results) {
  workitemid_u32 $s0, 0;
)" + body +
         R"(
  shl_u32 $s0, $s0, 2;
  cvt_u64_u32 $d0, $s0;
  ld_kernarg_u64 $d1, [%results];
  add_u64 $d0, $d1, $d0;
  st_global_u32 $s1, [$d0];
};
)";
}

CompiledKernel CompileKernel(const std::string& text, TargetChip chip, const CompileSettings& settings) {
  HSAIL_ASM::BrigContainer program;
  std::string errors;
  if (!HSAIL_ASM::assemble(text, program, &errors)) throw std::runtime_error(errors);

  SCClientCompileState state = {};
  state.wavefrontSize = 64;
  state.shaderEngines = 2;
  state.vectorRegisters = settings.vectorRegisters;
  state.scalarRegisters = settings.scalarRegisters;
  state.userDataScalarRegisters = 16;
  state.stageFlags = settings.stageFlags;
  _SC_SRCBRIG source = {};
  source.state = &state;
  for (SCOption option : settings.options) SCSetSCOption(source.u32SCOptions, option, 1);
  // These pointers lead into `program`, which therefore has to live until the compile is over.
  source.directives = program.directives().data(), source.directivesSize = program.directives().size();
  source.operands = program.operands().data(), source.operandsSize = program.operands().size();
  source.strings = program.strings().data(), source.stringsSize = program.strings().size();
  source.code = program.insts().data(), source.codeSize = program.insts().size();
  TestClient client;
  for (const HSAIL_ASM::Directive directive : program.directives()) {
    if (HSAIL_ASM::DirectiveKernel(directive)) source.kernelDirective = directive.brigOffset();
    // Programs that use variables can be compiled here, but not run.
    client.variables[directive.brigOffset()] = uint64_t{1} << 40 | directive.brigOffset();
  }
  // Relies on chips and instruction sets being numbered in the same order from Vessa on, as does
  // the cast to wave::Chip in RunKernel.
  const auto set = static_cast<uint32_t>(E_SC_INSTRUCTION_SET_VESSA + (chip - SCCHIP_VESSA));
  const _SC_SC2CLIENT_INTERFACE interface = client.interface(set);
  const _SC_CLIENT2SC_CAPS caps = {};
  SCExportTable sc;
  SCGetExportFunctions(&sc);
  CompilerExternal* compiler = SCCreate(&interface, &caps);
  CompiledKernel kernel;
  kernel.code = sc.compileBRIG(compiler, &source, &kernel.record.common.head);
  sc.destroy(compiler);
  // Comes before the look at the return code, so that a failed compile has to give back its
  // memory, too.
  if (client.live != 0) throw std::runtime_error("the compiler keeps memory");
  if (kernel.code != E_SC_OK) return kernel;
  const auto* object = static_cast<const uint8_t*>(kernel.record.common.objectHeader);
  kernel.object.assign(object, object + kernel.record.common.codeLenInByte);
  const auto* debugData = static_cast<const uint8_t*>(kernel.record.common.debugData);
  kernel.debugImage.assign(debugData, debugData + kernel.record.common.debugDataSize);
  return kernel;
}

std::string RunKernel(const std::vector<uint8_t>& object, TargetChip chip, const KernelLaunch& launch,
                      uint64_t* executed) {
  wave::Machine machine;
  if (executed) {
    *executed = 0;
    machine.onEnd = [executed](wave::Wave& wave) { *executed += wave.steps; };
  }
  // The kernel works on copies, and the launch keeps what Differences compares them with.
  std::vector<std::vector<uint8_t>> buffers;
  std::vector<uint64_t> addresses;
  for (const KernelArgument& argument : launch.arguments) buffers.push_back(argument.bytes);
  for (size_t i = 0; i < buffers.size(); ++i) {
    const std::string name = "argument " + std::to_string(i);
    // Arguments that aren't buffers get a 0, which keeps the addresses in step with the arguments'
    // numbers.
    addresses.push_back(
        launch.arguments[i].IsBuffer() ? machine.addBuffer(buffers[i].data(), buffers[i].size(), name) : 0);
  }
  std::string text;
  try {
    const auto device = static_cast<wave::Chip>(chip - SCCHIP_VESSA);
    machine.run(wave::readKernel(device, object.data(), object.size()), {launch.size, launch.group},
                launch.ArgumentSegment(addresses));
  } catch (const wave::Fault& fault) {
    // The comparison below still takes place, so the text also shows how far the results got
    // before the fault.
    text = std::string(fault.what()) + "\n";
  }
  for (size_t i = 0; i < buffers.size(); ++i) {
    if (!launch.arguments[i].IsBuffer()) continue;
    const std::string differences = launch.arguments[i].Differences(buffers[i].data());
    if (!differences.empty()) text += "argument " + std::to_string(i) + ":\n" + differences;
  }
  return text;
}
