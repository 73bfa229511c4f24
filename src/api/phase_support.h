#pragma once
#include <cstddef>
#include <new>

#include "frame/stage.h"
#include "kcl.h"

// What the entries of all phases do alike.
namespace kcl {

inline std::nullptr_t fail(kclError* error, kclError code) {
  if (error) *error = code;
  return nullptr;
}

template <class Stage>
kclLoaderData* makeStage(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  auto* stage = new (std::nothrow) Stage(compiler, binary, log);
  if (!stage) return fail(error, KCL_ERROR_MEMORY);
  if (error) *error = KCL_SUCCESS;
  return stage->asLoaderData();
}

// The loader data must come from `makeStage` of that class, or of one derived from it.
template <class Stage>
Stage& stageAs(kclLoaderData* data) {
  return *static_cast<Stage*>(kivcl::CompilerStage::from(data));
}

inline kclError destroyStage(kclLoaderData* data) {
  if (!data) return KCL_ERROR_ARGUMENT;
  delete kivcl::CompilerStage::from(data);
  return KCL_SUCCESS;
}

}  // namespace kcl
