#pragma once
#include <algorithm>

#include "sc/brig/hsail.h"
#include "sc/emit/stage_info.h"
#include "sc/ir/verify.h"
#include "sc/opt/cfg_passes.h"

// The graph of a kernel whose body finds its work-item's number in $s0 and leaves a result in $s1.
class Translated {
 public:
  explicit Translated(const std::string& body)
      : program_("kernel &k(kernarg_u64 %out) { workitemid_u32 $s0, 0;\n" + body +
                 "\nld_kernarg_u64 $d0, [%out]; st_global_u32 $s1, [$d0]; };") {
    program_.BuildGraph(true);
    CompilerBase& compiler = program_.compiler();
    compiler.output = &record_;
    compiler.shaderInfo = compiler.irArena.New<SCShaderInfoCS>(&compiler);
  }

  SCCFG* cfg() { return &program_.cfg(); }
  SCShaderInfo& info() { return *program_.compiler().shaderInfo; }

  // Runs a pass, which has to leave a sound graph, and takes away the code that is dead then.
  template <class Pass>
  Translated& Run(Pass pass) {
    pass(cfg());
    const std::string faults = VerifyCFG(*cfg()) + VerifyValues(*cfg()) + VerifyDominators(*cfg(), false);
    if (!faults.empty()) throw std::runtime_error(faults + program_.Text());
    EliminateDeadCode(cfg());
    return *this;
  }

  // In the layout's order.
  std::vector<SCInst*> Find(SCOpcode opcode) {
    std::vector<SCInst*> found;
    for (const SCBlock* block : cfg()->blocks)
      for (SCInst* inst : block->insts)
        if (inst->Is(opcode)) found.push_back(inst);
    return found;
  }
  size_t Count(SCOpcode opcode) { return Find(opcode).size(); }
  size_t CountInLoops(SCOpcode opcode) {
    const std::vector<SCInst*> found = Find(opcode);
    return std::count_if(found.begin(), found.end(),
                         [](const SCInst* inst) { return inst->block->LoopDepth(); });
  }

  // The first one, or null.
  WhileLoop* Loop() {
    for (const SCBlock* block : cfg()->blocks)
      if (block->IsLoopHeader()) return block->region->AsWhileLoop();
    return nullptr;
  }

 private:
  _SC_HWSHADER record_ = {};
  HsailProgram program_;
};
