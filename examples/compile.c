/* Compiles a file of HSAIL text as a runtime does, and shows one of its kernels: the device code, the
 * registers and memory that it needs, and its arguments.
 *
 *     compile FILE.hsail KERNEL [CHIP]
 *
 * KERNEL is the kernel's name with its "&". */
#include <inttypes.h>
#include <kcl.h>
#include <kcl_shader.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

/* The library gives texts to callbacks: what was asked for, or the messages of a failure. */
static void print(const char* text, size_t length) { fwrite(text, 1, length, stdout); }

/* ---- From text to device code ---- */

/* There is no device here. Its memory is the host's, at a made-up address, and samplers are a word each. */
static void* allocateVariables(uint64_t context, size_t size, uint64_t* deviceAddress, size_t entryCount) {
  (void)entryCount;
  void** memory = (void**)(uintptr_t)context;
  *deviceAddress = 0x10000;
  return *memory = malloc(size);
}

static void tellSamplerSize(uint32_t* size, uint32_t* alignment) { *size = *alignment = sizeof(uint32_t); }

static void makeSampler(uint64_t context, uint32_t unnormalized, uint32_t filter, uint32_t modeU,
                        uint32_t modeV, uint32_t modeW, void* sampler) {
  (void)context;
  *(uint32_t*)sampler = modeU | modeV << 3 | modeW << 6 | filter << 9 | unnormalized << 10;
}

/* Code holds the addresses of the program's global variables, so these get their places first. A program
 * without any can go from KCL_TYPE_HSAIL_TEXT to KCL_TYPE_ISA in one call. */
static kclError build(kclCompiler* compiler, kclBinary* binary, const char* text, size_t length,
                      void** variables) {
  kclError error = kclInsertSection(compiler, binary, text, length, KCL_SECTION_SOURCE);
  if (error != KCL_SUCCESS) return error;
  error = kclCompile(compiler, binary, "-just-kernel=none", KCL_TYPE_HSAIL_TEXT, KCL_TYPE_ISA, NULL);
  if (error != KCL_SUCCESS) return error;
  if (!kclHsaLoader(compiler, binary, (uintptr_t)variables, allocateVariables, tellSamplerSize, makeSampler))
    return KCL_ERROR_MEMORY;
  return kclCompile(compiler, binary, "", KCL_TYPE_HSAIL_BINARY, KCL_TYPE_ISA, NULL);
}

/* ---- What a launch needs ---- */

static kclError showNeeds(kclCompiler* compiler, kclBinary* binary, const char* kernel) {
  kclError error = KCL_SUCCESS;
  size_t size = 0;
  const char* image = kclGetDeviceBinary(compiler, binary, kernel, &size, &error);
  if (!image) return error;
  _SC_PD_HWSHADER record;
  memcpy(&record, image, sizeof record);
  printf("\ncode object: %" PRIu32 " bytes\n", record.codeLenInByte);
  printf("registers:   %" PRIu32 " vector, %" PRIu32 " scalar\n", record.NumVgprs, record.NumSgprs);

  uint64_t memory[6];
  size = sizeof memory;
  error = kclQueryInfo(compiler, binary, KCL_QUERY_MEMORY_SIZES, kernel, memory, &size);
  if (error != KCL_SUCCESS) return error;
  printf("memory:      %" PRIu64 " bytes for each work-group, %" PRIu64 " for each work-item\n", memory[0],
         memory[2]);

  uint64_t group[3];
  size = sizeof group;
  error = kclQueryInfo(compiler, binary, KCL_QUERY_WORKGROUP_SIZE, kernel, group, &size);
  if (error == KCL_SUCCESS && group[0] != 0)
    printf("work-group:  %" PRIu64 " x %" PRIu64 " x %" PRIu64 "\n", group[0], group[1], group[2]);
  return error;
}

static const char* nameOfType(uint32_t dataType) {
  static const char* const names[] = {"?",   "i1",     "i8",    "i16",   "i32",   "i64",    "u8",
                                      "u16", "u32",    "u64",   "half",  "float", "double", "?",
                                      "?",   "struct", "union", "event", "opaque"};
  return names[dataType < sizeof names / sizeof *names ? dataType : 0];
}

static void showArgument(const kclArgument* argument) {
  printf("  %-12s", argument->name);
  switch (argument->kind) {
    case KCL_ARGUMENT_VALUE:
      printf(" %s", nameOfType(argument->info.value.dataType));
      if (argument->info.value.elements != 1) printf("[%" PRIu32 "]", argument->info.value.elements);
      printf(" at byte %" PRIu32 "\n", argument->info.value.offset);
      break;
    case KCL_ARGUMENT_POINTER:
      printf(" %s* at byte %" PRIu32 "\n", nameOfType(argument->info.pointer.dataType),
             argument->info.pointer.offset);
      break;
    case KCL_ARGUMENT_IMAGE:
      printf(" image at byte %" PRIu32 "\n", argument->info.image.offset);
      break;
    default:
      puts(argument->kind == KCL_ARGUMENT_SAMPLER   ? " sampler"
           : argument->kind == KCL_ARGUMENT_COUNTER ? " counter"
                                                    : " semaphore");
  }
}

/* The first query tells how much room the answer needs. A record of zeros ends the list. */
static kclError showArguments(kclCompiler* compiler, kclBinary* binary, const char* kernel) {
  size_t size = 0;
  kclError error = kclQueryInfo(compiler, binary, KCL_QUERY_ARGUMENTS, kernel, NULL, &size);
  if (error != KCL_SUCCESS) return error;
  kclArgument* arguments = malloc(size);
  if (!arguments) return KCL_ERROR_MEMORY;
  error = kclQueryInfo(compiler, binary, KCL_QUERY_ARGUMENTS, kernel, arguments, &size);
  if (error == KCL_SUCCESS) {
    puts("arguments:");
    for (const kclArgument* argument = arguments; argument->size != 0; ++argument) showArgument(argument);
  }
  free(arguments);
  return error;
}

/* ---- The program ---- */

static kclError compileAndShow(kclCompiler* compiler, const char* text, size_t length, const char* kernel,
                               const char* chip) {
  kclError error = KCL_SUCCESS;
  const kclTargetInfo target = kclGetTargetInfo("hsail-64", chip, &error);
  if (error != KCL_SUCCESS) return error;
  kclBinary* binary = kclBinaryInit(sizeof *binary, &target, NULL, &error);
  if (!binary) return error;

  void* variables = NULL;
  size_t size = 0;
  error = build(compiler, binary, text, length, &variables);
  if (error == KCL_SUCCESS && !kclGetDeviceBinary(compiler, binary, kernel, &size, &error))
    fprintf(stderr, "The program has no kernel %s.\n", kernel);
  if (error == KCL_SUCCESS) error = kclDisassemble(compiler, binary, kernel, print);
  if (error == KCL_SUCCESS) error = showNeeds(compiler, binary, kernel);
  if (error == KCL_SUCCESS) error = showArguments(compiler, binary, kernel);
  free(variables);
  kclBinaryFini(binary);
  return error;
}

static char* readText(const char* path, size_t* length) {
  FILE* file = fopen(path, "rb");
  if (!file) return NULL;
  const long end = fseek(file, 0, SEEK_END) == 0 ? ftell(file) : -1;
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
  kclCompiler* compiler = kclCompilerInit(NULL, &error);
  if (compiler) error = compileAndShow(compiler, text, length, argv[2], argc > 3 ? argv[3] : "Sabrel");
  if (error != KCL_SUCCESS) {
    /* Not every failure leaves messages. Those that do end them with the error's text. */
    const char* log = compiler ? kclGetCompilerLog(compiler) : "";
    fputs(*log ? log : kclGetErrorString(error), stderr);
  }
  if (compiler) kclCompilerFini(compiler);
  free(text);
  return error == KCL_SUCCESS ? 0 : 1;
}
