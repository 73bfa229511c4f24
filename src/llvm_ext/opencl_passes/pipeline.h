#pragma once

// Which passes optimise a module, in which order. All of it follows the hook record of the module's context,
// which must have one.
namespace llvm {
class Module;

struct PipelineSettings {
  unsigned level = 3;  // 0 to 4; 5 optimises for size
  bool inlines = true;
  bool printsLiveness = false;
};

// The optimiser's work on a linked program, for the GPU or the CPU.
void optimizeModule(Module& module, const PipelineSettings& settings);

// Level 0 for a debugger: variables become registers, and their constants keep their source lines.
void optimizeForDebugging(Module& module, bool inlines);

// Before the optimiser, for a CPU: records the kernels' natures, and at work-group level gives each a
// delegate.
void prepareForCpu(Module& module, bool workGroupLevel);

// Before the built-in library is linked, while any of its functions may still be called. `nativeNames` lists
// the functions that are to use their native forms; it may be null.
void optimizeBeforeLink(Module& module, const char* nativeNames);

}  // namespace llvm
