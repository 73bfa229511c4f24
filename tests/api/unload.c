#include <dlfcn.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>

#include "kcl.h"

/* A host that loads the library at run time. Argument: the library's path. */

static void ownHandler(int signal) { (void)signal; }

static int hasOwnHandler(void) {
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

static kclCompiler* compiler;
static kclError (*compilerFini)(kclCompiler*);

static void releaseCompiler(void) {
  if (compiler && compilerFini(compiler) != KCL_SUCCESS) _Exit(1);
}

/* What the host has registered before it loads the library runs after the library's own destructors. */
static const char* keepCompilerUntilExit(const char* path) {
  atexit(releaseCompiler);
  void* library = dlopen(path, RTLD_NOW);
  kclCompiler* (*compilerInit)(const kclCompilerOptions*, kclError*) = dlsym(library, "kclCompilerInit");
  compilerFini = dlsym(library, "kclCompilerFini");
  const kclCompilerOptions options = {.commonLibrary = path};
  compiler = compilerInit(&options, NULL);
  return compiler ? NULL : "there is no compiler";
}

int main(int count, char** arguments) {
  if (count != 2 || signal(SIGFPE, ownHandler) == SIG_ERR) return 1;
  const char* failure = loadAndUnload(arguments[1]);
  if (!failure) failure = loadAndUnload(arguments[1]);
  if (!failure) failure = keepCompilerUntilExit(arguments[1]);
  if (failure) puts(failure);
  return failure != NULL;
}
