#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "kcl.h"

/* A runtime's view of the library: only its header, only its exported functions. Arguments: the library's own
 * path, and that of a phase library that refuses to serve. */

#define CHECK(condition)                                             \
  do {                                                               \
    if (!(condition)) {                                              \
      printf("%s:%d: failed: %s\n", __FILE__, __LINE__, #condition); \
      exit(1);                                                       \
    }                                                                \
  } while (0)

/* Memory of an allocator that malloc's own free can't release. */
enum { HEAD = 32 };
static long liveBlocks = 0;

static void* countingAlloc(size_t size) {
  char* memory = malloc(size + HEAD);
  if (!memory) return NULL;
  ++liveBlocks;
  return memory + HEAD;
}
static void countingFree(void* memory) {
  if (!memory) return;
  --liveBlocks;
  free((char*)memory - HEAD);
}
static void* failingAlloc(size_t size) {
  (void)size;
  return NULL;
}

static kclCompiler* createCompiler(const kclCompilerOptions* options) {
  kclError error = KCL_ERROR_UNKNOWN;
  kclCompiler* compiler = kclCompilerInit(options, &error);
  CHECK(compiler);
  CHECK(error == KCL_SUCCESS);
  CHECK(kclCompilerVersion(compiler, NULL) == 3);
  CHECK(strcmp(kclGetCompilerLog(compiler), "") == 0);
  return compiler;
}

static void releaseInEitherOrder(void) {
  for (int first = 0; first < 2; ++first) {
    kclCompiler* compilers[2] = {createCompiler(NULL), createCompiler(NULL)};
    CHECK(kclCompilerFini(compilers[first]) == KCL_SUCCESS);
    CHECK(kclCompilerFini(compilers[1 - first]) == KCL_SUCCESS);
    CHECK(kclCompilerFini(createCompiler(NULL)) == KCL_SUCCESS);
  }
}

static void useAllocator(kclCompilerOptions options) {
  options.size = sizeof options;
  options.alloc = countingAlloc;
  options.free = countingFree;
  kclCompiler* compiler = createCompiler(&options);
  CHECK(liveBlocks > 0);
  CHECK(kclCompile(compiler, NULL, "", KCL_TYPE_OPENCL, KCL_TYPE_ISA, NULL) == KCL_ERROR_BINARY);
  CHECK(strcmp(kclGetCompilerLog(compiler), "An invalid binary was detected.\n") == 0);
  CHECK(kclCompilerFini(compiler) == KCL_SUCCESS);
  CHECK(liveBlocks == 0);

  options.alloc = failingAlloc;
  kclError error = KCL_SUCCESS;
  CHECK(!kclCompilerInit(&options, &error));
  CHECK(error == KCL_ERROR_MEMORY);
}

static void missingLibraryChangesNothing(void) {
  kclCompilerOptions options = {0};
  options.size = 64; /* ends before the callbacks */
  options.commonLibrary = "/nowhere/libphase.so";
  kclCompiler* compiler = createCompiler(&options);
  CHECK(compiler->fe.header.builtIn && compiler->be.header.builtIn);
  CHECK(kclCompilerFini(compiler) == KCL_SUCCESS);
}

static void libraryServesItself(const char* path) {
  kclCompilerOptions options = {0};
  options.commonLibrary = path;
  kclCompiler* compiler = createCompiler(&options);
  kclCompiler* plain = createCompiler(NULL);
  CHECK(!compiler->cl.header.builtIn && !compiler->fe.header.builtIn && !compiler->sc.header.builtIn);
  CHECK(compiler->cl.compile == plain->cl.compile);
  CHECK(memcmp(compiler->sc.exports, plain->sc.exports, 18 * sizeof(void*)) == 0);
  CHECK(kclCompilerFini(plain) == KCL_SUCCESS);
  CHECK(kclCompilerFini(compiler) == KCL_SUCCESS);
  useAllocator(options);
}

/* Without a place for the error the failure has to show all the same, and nothing may stay behind. */
static void brokenLibraryFails(const char* path) {
  kclCompilerOptions options = {0};
  options.size = sizeof options;
  options.beLibrary = path;
  options.alloc = countingAlloc;
  options.free = countingFree;
  kclError error = KCL_SUCCESS;
  CHECK(!kclCompilerInit(&options, &error));
  CHECK(error == KCL_ERROR_SYSTEM);
  CHECK(!kclCompilerInit(&options, NULL));
  CHECK(liveBlocks == 0);
}

int main(int count, char** arguments) {
  CHECK(count == 3);
  kclCompilerOptions plain = {0};
  releaseInEitherOrder();
  useAllocator(plain);
  missingLibraryChangesNothing();
  libraryServesItself(arguments[1]);
  brokenLibraryFails(arguments[2]);
  return 0;
}
