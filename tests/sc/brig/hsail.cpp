/*
 * Assembles HSAIL text, translates one of its kernels and interprets the resulting graph group by
 * group on simulated memory. The constructor gives global variables their addresses before it
 * translates, so the client already holds them by then. BuildGraph turns the translation into
 * checked SSA form, which changes the graph that later runs use. RunGrid writes the packets and
 * the arguments once into the shared memory, then RunGroup starts one group after another, each
 * with registers of its own.
 */
#include "sc/brig/hsail.h"

#include <algorithm>

#include "hsail_asm/parser.h"
#include "sc/brig/passes.h"
#include "sc/ir/print.h"
#include "sc/ir/verify.h"

using namespace sc;

namespace {

// The number goes down only at kernels, because && stops at a directive that doesn't convert to
// one. With number 1, the first kernel lowers it to 0 and the second is returned.
HSAIL_ASM::DirectiveKernel FindKernel(const HSAIL_ASM::BrigContainer& program, int number) {
  for (HSAIL_ASM::Directive d : program.directives())
    if (HSAIL_ASM::DirectiveKernel kernel = d; kernel && number-- == 0) return kernel;
  throw std::runtime_error("the program has no such kernel");
}

}  // namespace

HsailProgram::HsailProgram(std::string_view text, TargetChip chip, const uint32_t* clientOptions, int kernel)
    : compiler_(chip, clientOptions) {
  const bool hasVersion = text.find("version ") != std::string_view::npos;
  std::string errors;
  if (!HSAIL_ASM::assemble((hasVersion ? "" : "version 0:95:$full:$large;\n") + std::string(text), brig_,
                           &errors))
    throw std::runtime_error(errors);
  PlaceVariables();
  translator_ = TranslateKernel(brig_, FindKernel(brig_, kernel).brigOffset(), compiler_.get());
}

void HsailProgram::BuildGraph(bool structured) {
  InlineAllCalls(*translator_);
  BuildCFG(&cfg());
  EarlierFlow earlier;
  // When no structure is wanted, && skips the analysis and BuildSSA gets an empty EarlierFlow. A
  // failed analysis isn't an error: the graph is marked as unstructured and goes on.
  cfg().structured = structured && AnalyzeStructure(&cfg(), &earlier);
  BuildSSA(&cfg(), earlier);
  FoldAddressOffsets(&cfg());
  // The faults of all three checks are joined, so one exception shows them together, followed by
  // the graph's text.
  const std::string faults = VerifyCFG(cfg()) + VerifyDominators(cfg(), false) + VerifyValues(cfg());
  if (!faults.empty()) throw std::runtime_error(faults + Text());
  RefuseUnsupported(&cfg());
}

// As a runtime does: every global variable gets memory with its first value.
void HsailProgram::PlaceVariables() {
  using namespace HSAIL_ASM;
  for (Directive d : brig_.directives()) {
    const DirectiveVariable variable = d;
    if (variable.segment() != BRIG_SEGMENT_GLOBAL && variable.segment() != BRIG_SEGMENT_READONLY) continue;
    // A dimension of 0 counts as one element: a u32 takes 4 bytes then, and 12 with a dimension of
    // 3.
    const size_t size = std::max<uint64_t>(variable.dim(), 1) * BrigTranslator::GetTypeSize(variable.type());
    const uint64_t address = memory.Allocate(size);
    const SRef data = variable.init<DirectiveVariableInit>().data();
    // The smaller size limits the copy, so a short initializer isn't read past its end and a long
    // one doesn't write past the variable.
    std::copy_n(data.data(), std::min(size, data.size()), memory.At(address, size));
    compiler_.client.variables[d.brigOffset()] = address;
  }
}

// ---- running kernels ----

namespace {

constexpr uint32_t kPrivateSize = 4096;

uint64_t WriteDispatchPacket(IRMemory& memory, const HsailGrid& grid) {
  const uint64_t packet = memory.Allocate(64);
  uint8_t* bytes = memory.At(packet, 64);
  // The highest dimension with more than one work-item decides: {1, 1, 5} has three dimensions,
  // although y is 1.
  const uint32_t dims = grid.size[2] > 1 ? 3 : grid.size[1] > 1 ? 2 : 1;
  kcl::storeAs(bytes, dims << 15);
  for (size_t dim = 0; dim < 3; ++dim) {
    // Group sizes are cut to 16 bits and lie at bytes 4, 6 and 8. Grid sizes keep 32 bits, at
    // bytes 12, 16 and 20.
    kcl::storeAs(bytes + 4 + 2 * dim, static_cast<uint16_t>(grid.group[dim]));
    kcl::storeAs(bytes + 12 + 4 * dim, grid.size[dim]);
  }
  kcl::storeAs(bytes + 24, kPrivateSize);
  kcl::storeAs(bytes + 28, uint32_t{64 * 1024});
  return packet;
}

uint64_t WriteQueue(IRMemory& memory) {
  const uint64_t queue = memory.Allocate(128);
  uint8_t* bytes = memory.At(queue, 128);
  kcl::storeAs(bytes + 28, uint32_t{7});
  kcl::storeAs(bytes + 104, IRGroup::kGroupAperture);
  kcl::storeAs(bytes + 108, IRGroup::kPrivateAperture);
  kcl::storeAs(bytes + 112, uint32_t{31});
  kcl::storeAs(bytes + 116, uint32_t{39});
  return queue;
}

}  // namespace

void HsailProgram::RunGrid(const HsailGrid& grid, const std::vector<uint8_t>& kernargs) {
  const std::map<KernelInput, uint64_t> inputs = {
      {KernelInput::DispatchPtr, WriteDispatchPacket(memory, grid)},
      {KernelInput::QueuePtr, WriteQueue(memory)},
      {KernelInput::KernargSegmentPtr, memory.Put(kernargs)},
      {KernelInput::DispatchId, 42},
  };
  std::array<uint32_t, 3> id;
  // Comparing the start of a group with the grid's size rounds the number of groups up: 100 items
  // in groups of 64 start at 0 and 64. Group sizes must be at least 1, or the loop wouldn't end.
  for (id[2] = 0; id[2] * grid.group[2] < grid.size[2]; ++id[2])
    for (id[1] = 0; id[1] * grid.group[1] < grid.size[1]; ++id[1])
      for (id[0] = 0; id[0] * grid.group[0] < grid.size[0]; ++id[0]) RunGroup(grid, id, inputs);
}

void HsailProgram::RunGroup(const HsailGrid& grid, const std::array<uint32_t, 3>& id,
                            const std::map<KernelInput, uint64_t>& inputs) {
  std::array<uint32_t, 3> size;  // the last groups may be smaller
  // For 100 items in groups of 64, group 1 gets min(64, 100 - 64) = 36. The subtraction can't
  // wrap, as RunGrid passes only groups that start inside the grid.
  for (size_t dim = 0; dim < 3; ++dim)
    size[dim] = std::min(grid.group[dim], grid.size[dim] - id[dim] * grid.group[dim]);
  IRGroup group(cfg(), memory, size[0] * size[1] * size[2]);

  const KernelInfo& info = *compiler().kernel;
  // Inputs that the kernel doesn't use have no register and are skipped. A value of more than one
  // register is split, with its low half first.
  const auto hand = [&](KernelInput input, uint64_t value) {
    if (!info.Uses(input)) return;
    const auto first = static_cast<size_t>(info.FirstRegister(input));
    group.sgprs.at(first) = static_cast<uint32_t>(value);
    if (kKernelInputs[static_cast<size_t>(input)].registers > 1)
      group.sgprs.at(first + 1) = static_cast<uint32_t>(value >> 32);
  };
  for (const auto& [input, value] : inputs) hand(input, value);
  hand(KernelInput::WorkgroupIdX, id[0]);
  hand(KernelInput::WorkgroupIdY, id[1]);
  hand(KernelInput::WorkgroupIdZ, id[2]);
  // Splits the lane's number into x, y and z, with x running fastest. In a group of {4, 2, 1},
  // lane 6 gets x = 2, y = 1, z = 0. The clipped sizes are used, so the lanes of a smaller group
  // stay inside the grid.
  for (uint32_t i = 0; i < group.vgprs.size(); ++i)
    group.vgprs[i] = {i % size[0], i / size[0] % size[1], i / (size[0] * size[1])};
  runGroup(group);
}

std::string HsailProgram::Text() const { return ToText(*compiler_.compiler.cfg); }
