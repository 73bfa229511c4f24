// Modules that have been through the SPIR loader.
#pragma once
#include <gtest/gtest.h>

#include "clang.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/spir/loader.h"
#include "llvm_ext/support/context.h"
#include "llvm_ext/support/modules.h"

inline const KivSpir::Target kGpu{"hsail64-pc-kivopencl", 64};

struct Loaded {
  explicit Loaded(const std::string& spir, const KivSpir::Target& target = kGpu)
      : module(llvm::readModule(spir, *context, log)) {
    if (!module) throw std::runtime_error(log);
    if (KivSpir::loadSpir(*module, target, log)) text = llvm::toText(*module);
  }

  bool has(const std::string& part) const { return text.find(part) != std::string::npos; }

  llvm::OwnedContext context = llvm::createContext();
  std::string log;
  std::unique_ptr<llvm::Module> module;
  std::string text;  // empty when the module was refused
};
