#pragma once
#include <memory>
#include <vector>

#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/Module.h"
#include "support/left_on_failure.h"

// What serves one module after another, like a pass manager: to set it up takes longer than a small kernel's
// way through it.
namespace llvm {

class Tool {
 public:
  virtual ~Tool() = default;
};
using Tools = std::vector<std::unique_ptr<Tool>>;

// Passes keep handles of values, so a tool is the context's own until that is destroyed. Then it waits for
// the next one.
Tools& toolsOf(LLVMContext& context);
void releaseTools(Tools tools);

// Moves the first idle tool that suits to the context's own.
bool takeIdleTool(LLVMContext& context, function_ref<bool(const Tool&)> suits);

// A large module gets new tools, whose tables go with it. So does each while LLVM's options are changed.
bool sharesTools(const Module& module);

// Hands `use` a `Kind` that was made by an equal plan.
template <class Kind, class Use>
auto useTool(Module& module, const typename Kind::Plan& plan, Use use) {
  if (!sharesTools(module)) {
    const kcl::LeftOnFailure<Kind> own(plan);
    return use(*own);
  }
  const auto suits = [&](const Tool& tool) {
    const auto* kind = dynamic_cast<const Kind*>(&tool);
    return kind && kind->plan == plan;
  };
  Tools& tools = toolsOf(module.getContext());
  auto found = find_if(tools, [&](const std::unique_ptr<Tool>& tool) { return suits(*tool); });
  if (found == tools.end()) {
    if (!takeIdleTool(module.getContext(), suits)) tools.push_back(std::make_unique<Kind>(plan));
    found = std::prev(tools.end());
  }
  return use(static_cast<Kind&>(**found));
}

}  // namespace llvm
