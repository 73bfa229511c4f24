/* Compiles a file of HSAIL text and shows the device code of one of its kernels.
 *
 *     compile FILE.hsail KERNEL [CHIP]
 *
 * KERNEL is the kernel's name with its "&". */
#include <kcl.h>
#include <stdio.h>
#include <stdlib.h>

static void print(const char* text, size_t length) { fwrite(text, 1, length, stdout); }

static char* readText(const char* path, size_t* length) {
  FILE* file = fopen(path, "rb");
  if (!file) return NULL;
  fseek(file, 0, SEEK_END);
  const long end = ftell(file);
  rewind(file);
  char* text = end < 0 ? NULL : malloc((size_t)end + 1);
  *length = text ? fread(text, 1, (size_t)end, file) : 0;
  fclose(file);
  return text;
}

int main(int argc, char** argv) {
  if (argc < 3) {
    fprintf(stderr, "usage: %s FILE.hsail KERNEL [CHIP]\n", argv[0]);
    return 2;
  }
  size_t length = 0;
  char* text = readText(argv[1], &length);
  if (!text) {
    perror(argv[1]);
    return 1;
  }

  kclError error = KCL_SUCCESS;
  kclBinary* binary = NULL;
  kclCompiler* compiler = kclCompilerInit(NULL, &error);
  const kclTargetInfo target = kclGetTargetInfo("hsail-64", argc > 3 ? argv[3] : "Sabrel", &error);
  if (error == KCL_SUCCESS) binary = kclBinaryInit(sizeof *binary, &target, NULL, &error);
  if (error == KCL_SUCCESS) error = kclInsertSection(compiler, binary, text, length, KCL_SECTION_SOURCE);
  if (error == KCL_SUCCESS)
    error = kclCompile(compiler, binary, "", KCL_TYPE_HSAIL_TEXT, KCL_TYPE_ISA, print);
  if (error == KCL_SUCCESS) error = kclDisassemble(compiler, binary, argv[2], print);
  if (error != KCL_SUCCESS) fprintf(stderr, "%s", kclGetErrorString(error));

  if (binary) kclBinaryFini(binary);
  if (compiler) kclCompilerFini(compiler);
  free(text);
  return error == KCL_SUCCESS ? 0 : 1;
}
