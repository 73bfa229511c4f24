/*
 * Loads the compiler library with dlopen and checks what it leaves behind in a host. First it is
 * loaded and unloaded twice, and each time the host's handler of SIGFPE has to be replaced and
 * then restored. Then it stays loaded while a thread compiles without end, main returns, and an
 * exit handler compiles once more. The host's handler must be installed before the first load, and
 * its exit handler registered before the last.
 */
#include <dlfcn.h>
#include <pthread.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>

#include "kcl.h"

/* A host that loads the library at run time. Argument: the library's path. */

static void ownHandler(int signal) { (void)signal; }

static int hasOwnHandler(void) {
  /* Without a new action, sigaction just reports the current one. */
  struct sigaction action;
  return sigaction(SIGFPE, NULL, &action) == 0 && action.sa_handler == ownHandler;
}

/* The library's handler of SIGFPE has to go with its code. */
static const char* loadAndUnload(const char* path) {
  void* library = dlopen(path, RTLD_NOW);
  if (!library) return dlerror();
  if (hasOwnHandler()) return "the library has installed no handler";
  dlclose(library);
  return hasOwnHandler() ? NULL : "the library has left its handler behind";
}

/* Filled by dlsym, since this host isn't linked to the library. Both `compile` and the thread call
   through it, so it must be complete before either runs. */
static struct {
  kclCompiler* (*compilerInit)(const kclCompilerOptions*, kclError*);
  kclError (*compilerFini)(kclCompiler*);
  kclTargetInfo (*getTargetInfo)(const char*, const char*, kclError*);
  kclBinary* (*binaryInit)(size_t, const kclTargetInfo*, const kclBinaryOptions*, kclError*);
  kclError (*binaryFini)(kclBinary*);
  kclError (*insertSection)(kclCompiler*, kclBinary*, const void*, size_t, kclSection);
  kclError (*compile)(kclCompiler*, kclBinary*, const char*, kclType, kclType, kclLogCallback);
} kcl;

/* Returns nonzero if the kernel compiles and its binary can be released. The release comes first
   in the last condition, so it also happens after a failed compile. */
static int compile(kclCompiler* compiler) {
  const char source[] = "kernel void k(global float* o) { o[get_global_id(0)] = sin(o[0]); }";
  const kclTargetInfo target = kcl.getTargetInfo("hsail-64", "Sabrel", NULL);
  kclBinary* binary = kcl.binaryInit(sizeof(kclBinary), &target, NULL, NULL);
  const int compiles =
      kcl.insertSection(compiler, binary, source, sizeof source - 1, KCL_SECTION_SOURCE) == KCL_SUCCESS &&
      kcl.compile(compiler, binary, "", KCL_TYPE_OPENCL, KCL_TYPE_ISA, NULL) == KCL_SUCCESS;
  return kcl.binaryFini(binary) == KCL_SUCCESS && compiles;
}

static void* compileForEver(void* unused) {
  kclCompiler* compiler = kcl.compilerInit(NULL, NULL);
  while (compile(compiler)) continue;
  /* Ends the process at once with a failure, without exit handlers. The thread is still compiling
     when main returns, so the loop also runs alongside those. */
  _Exit(1);
  return unused;
}

static kclCompiler* compiler;

static void compileAtExit(void) {
  /* No compiler means that an earlier check failed and main reports it. _Exit sets the status here
     because calling exit again inside an exit handler is undefined. */
  if (compiler && (!compile(compiler) || kcl.compilerFini(compiler) != KCL_SUCCESS)) _Exit(1);
}

/* What the host has registered before it loads the library runs behind all that the library could register.
 */
static const char* compileUntilTheEnd(const char* path) {
  atexit(compileAtExit);
  void* library = dlopen(path, RTLD_NOW);
  kcl.compilerInit = dlsym(library, "kclCompilerInit");
  kcl.compilerFini = dlsym(library, "kclCompilerFini");
  kcl.getTargetInfo = dlsym(library, "kclGetTargetInfo");
  kcl.binaryInit = dlsym(library, "kclBinaryInit");
  kcl.binaryFini = dlsym(library, "kclBinaryFini");
  kcl.insertSection = dlsym(library, "kclInsertSection");
  kcl.compile = dlsym(library, "kclCompile");
  const kclCompilerOptions options = {.commonLibrary = path};
  compiler = kcl.compilerInit(&options, NULL);
  if (!compiler || !compile(compiler)) return "no program compiles";
  pthread_t thread;
  return pthread_create(&thread, NULL, compileForEver, NULL) == 0 ? NULL : "there is no thread";
}

int main(int count, char** arguments) {
  if (count != 2 || signal(SIGFPE, ownHandler) == SIG_ERR) return 1;
  const char* failure = loadAndUnload(arguments[1]);
  /* The second round shows that the library can install its handler anew after it has been
     unloaded. */
  if (!failure) failure = loadAndUnload(arguments[1]);
  if (!failure) failure = compileUntilTheEnd(arguments[1]);
  if (failure) puts(failure);
  return failure != NULL;
}
