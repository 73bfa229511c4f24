#pragma once
#include <array>
#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "hsail_asm/container.h"
#include "sc/brig/translator.h"
#include "sc/interp.h"
#include "sc/sc_test.h"
#include "support/bytes.h"

using namespace sc;

// How a kernel is started.
struct HsailGrid {
  std::array<uint32_t, 3> size = {1, 1, 1};  // in work-items
  std::array<uint32_t, 3> group = {1, 1, 1};
};

// A program that was translated from HSAIL text. How far the translation goes is the caller's choice: the
// steps of sc/brig/passes.h may follow.
//
//   HsailProgram program("kernel &k(kernarg_u64 %to, kernarg_u32 %count) { ... };");
//   EXPECT_EQ(program.Text(), R"(...)");
//   const uint64_t to = program.memory.Allocate(400);
//   program.Run({{100, 1, 1}, {64, 1, 1}}, to, 100u);
//
// Text without a version gets the usual one. The kernel to compile is the first, unless a number is given.
class HsailProgram {
 public:
  explicit HsailProgram(std::string_view text, TargetChip chip = SCCHIP_SABREL,
                        const uint32_t* clientOptions = nullptr, int kernel = 0);

  // Makes the graph and brings it into SSA form, with regions when that is possible and wanted. Throws when
  // the graph isn't sound.
  void BuildGraph(bool structured = false);
  std::string Text() const;

  // Runs the kernel with arguments that have the types of its parameters.
  template <class... Arguments>
  void Run(const HsailGrid& grid, const Arguments&... arguments) {
    std::vector<uint8_t> kernargs;
    (Append(&kernargs, arguments), ...);
    RunGrid(grid, kernargs);
  }
  // With the bytes of the kernel's argument segment.
  void RunGrid(const HsailGrid& grid, const std::vector<uint8_t>& kernargs);

  CompilerBase& compiler() { return *compiler_.get(); }
  SCCFG& cfg() { return *compiler_->cfg; }
  BrigTranslator& translator() { return *translator_; }

  IRMemory memory;
  std::function<void(IRGroup&)> runGroup = &IRGroup::Run;

 private:
  template <class T>
  static void Append(std::vector<uint8_t>* kernargs, const T& argument) {
    const size_t at = kcl::alignUp(kernargs->size(), alignof(T));
    kernargs->resize(at + sizeof(T));
    kcl::storeAs(kernargs->data() + at, argument);
  }
  void PlaceVariables();
  void RunGroup(const HsailGrid& grid, const std::array<uint32_t, 3>& id,
                const std::map<KernelInput, uint64_t>& inputs);

  HSAIL_ASM::BrigContainer brig_;
  TestCompiler compiler_;
  BrigTranslator* translator_;
};

// A few instructions, which run on registers alone:
//
//   HsailOps ops("add_u32 $s0, $s1, $s2;");
//   ops.Set("$s1", 5u);
//   ops.Set("$s2", 7u);
//   ops.Run();
//   EXPECT_EQ(ops.Get<uint32_t>("$s0"), 12u);
//
// Set others and run again to try more values. Control registers hold a mask, whose lowest bit counts.
class HsailOps {
 public:
  explicit HsailOps(const std::string& instructions, TargetChip chip = SCCHIP_SABREL)
      : program_("kernel &k() {" + instructions + "};", chip), group_(program_.cfg(), program_.memory, 1) {}

  template <class T>
  void Set(const char* reg, const T& value) {
    group_.Set(Reg(reg), value);
  }
  void Run() { group_.Run(); }
  template <class T>
  T Get(const char* reg) {
    return group_.Get<T>(Reg(reg));
  }
  std::string Text() const { return program_.Text(); }

 private:
  SCOperand* Reg(const char* name) { return program_.translator().kernel->Reg(name); }

  HsailProgram program_;
  IRGroup group_;
};
