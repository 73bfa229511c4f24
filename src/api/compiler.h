#pragma once
#include <cxxabi.h>

#include <new>

#include "kcl.h"
#include "support/cancellation.h"
#include "support/float_environment.h"

// What every exported function does with the records that it is given.
namespace kcl {

// True for a record of this library's layout. An operation of its own clears the log of the one before.
bool kclValidateCompiler(kclCompiler* compiler, bool clearLog);
bool kclValidateTarget(const kclTargetInfo* target);
bool kclValidateBinary(const kclBinary* binary);

// The checks between an operation's plain arguments and its work: clears the log, then answers with the
// error of the first bad record.
inline kclError validateRecords(kclCompiler* compiler, const kclBinary* binary) {
  if (!kclValidateCompiler(compiler, true)) return KCL_ERROR_COMPILER;
  return kclValidateBinary(binary) ? KCL_SUCCESS : KCL_ERROR_BINARY;
}

// No exception leaves the C interface: the body of an exported function that may throw runs in here. Nor do
// the host's settings for floats reach it. A thread that is cancelled meanwhile ends later.
//
// A forced unwinding has no object, and the sanitizer would take the reference to it for a fault.
template <class Body>
__attribute__((no_sanitize("null"))) kclError guarded(Body&& body) {
  const DefaultFloatEnvironment floats;
  const CancellationGuard guard;
  try {
    return body();
  } catch (const abi::__forced_unwind&) {
    throw;  // a callback ends its thread
  } catch (const std::bad_alloc&) {
    return KCL_ERROR_MEMORY;
  } catch (...) {
    return KCL_ERROR_UNKNOWN;
  }
}

}  // namespace kcl
