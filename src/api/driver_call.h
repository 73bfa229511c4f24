#pragma once
#include "api/compiler.h"

// How an exported operation on a binary reaches the driver's table: first the records are checked, then the
// entry gets the same arguments.
namespace kcl {

template <class Entry, class... Arguments>
kclError callDriver(Entry kclClLoader::*entry, kclCompiler* compiler, kclBinary* binary,
                    Arguments... arguments) {
  const kclError error = validateRecords(compiler, binary);
  return error == KCL_SUCCESS ? (compiler->cl.*entry)(compiler, binary, arguments...) : error;
}

// For entries that return data. `argumentError` is what the operation found wrong with its plain arguments.
template <class Entry, class... Arguments>
const void* callDriverForData(kclError* error, kclError argumentError, Entry kclClLoader::*entry,
                              kclCompiler* compiler, kclBinary* binary, Arguments... arguments) {
  kclError result = argumentError != KCL_SUCCESS ? argumentError : validateRecords(compiler, binary);
  const void* data = nullptr;
  if (result == KCL_SUCCESS) data = (compiler->cl.*entry)(compiler, binary, arguments..., &result);
  if (error) *error = result;
  return result == KCL_SUCCESS ? data : nullptr;
}

}  // namespace kcl
