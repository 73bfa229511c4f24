/* Compiles a program as a runtime does, and shows one of its kernels: the device code, the registers and
 * memory that it needs, and its arguments.
 *
 *     compile FILE KERNEL [CHIP]
 *
 * FILE holds OpenCL C (.cl), SPIR for 64 bits (.spir), LLVM IR (.ll, .bc) or HSAIL text (.hsail). KERNEL is
 * the kernel's name in the source; in HSAIL it begins with "&". */
#include <inttypes.h>
#include <kcl.h>
#include <kcl_shader.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

/* The library gives texts to callbacks: what was asked for, or the messages of a failure. */
static void print(const char* text, size_t length) { fwrite(text, 1, length, stdout); }

/* ---- From a program to device code ---- */

/* Where a binary holds each kind of program, and how far it is compiled before its variables are placed. */
typedef struct {
  const char* ending;
  kclSection section;
  kclType type;
  kclType beforeLoading;
  const char* options;
} Language;

static const Language languages[] = {
    {".cl", KCL_SECTION_SOURCE, KCL_TYPE_OPENCL, KCL_TYPE_CG, ""},
    {".spir", KCL_SECTION_SPIR, KCL_TYPE_SPIR_BINARY, KCL_TYPE_CG, ""},
    {".ll", KCL_SECTION_LLVMIR, KCL_TYPE_LLVMIR_TEXT, KCL_TYPE_CG, ""},
    {".bc", KCL_SECTION_LLVMIR, KCL_TYPE_LLVMIR_BINARY, KCL_TYPE_CG, ""},
    {".hsail", KCL_SECTION_SOURCE, KCL_TYPE_HSAIL_TEXT, KCL_TYPE_ISA, "-just-kernel=none"},
};

static const Language* languageOf(const char* path) {
  const char* ending = strrchr(path, '.');
  for (size_t i = 0; ending && i < sizeof languages / sizeof *languages; ++i)
    if (strcmp(ending, languages[i].ending) == 0) return &languages[i];
  return NULL;
}

/* There is no device here: memory is the host's, at a made-up address, and descriptors are made up, too. */
static void* allocateVariables(uint64_t context, size_t size, uint64_t* deviceAddress, size_t entryCount) {
  (void)entryCount;
  void** memory = (void**)(uintptr_t)context;
  *deviceAddress = 0x10000;
  return *memory = malloc(size);
}

static void tellSamplerSize(uint32_t* size, uint32_t* alignment) {
  *size = sizeof(kclSamplerObject);
  *alignment = 16;
}

static void makeSampler(uint64_t context, uint32_t unnormalized, uint32_t filter, uint32_t modeU,
                        uint32_t modeV, uint32_t modeW, void* sampler) {
  (void)context;
  const kclSamplerObject object = {{modeU | modeV << 3 | modeW << 6 | filter << 9 | unnormalized << 10}, {0}};
  memcpy(sampler, &object, sizeof object);
}

/* Warnings come with success; the messages of a failure are left to the caller. */
static kclError compile(kclCompiler* compiler, kclBinary* binary, const char* options, kclType from,
                        kclType to) {
  const kclError error = kclCompile(compiler, binary, options, from, to, NULL);
  if (error == KCL_SUCCESS) fputs(kclGetCompilerLog(compiler), stderr);
  return error;
}

/* Code holds the addresses of the program's constants, strings and samplers, so these get their places first.
 * A program without any can go to KCL_TYPE_ISA in one call. A program's own options, as "-g" or "-O0", go
 * into both compiles. */
static kclError build(kclCompiler* compiler, kclBinary* binary, const Language* language, const char* text,
                      size_t length, void** variables) {
  kclError error = kclInsertSection(compiler, binary, text, length, language->section);
  if (error != KCL_SUCCESS) return error;
  error = compile(compiler, binary, language->options, language->type, language->beforeLoading);
  if (error != KCL_SUCCESS) return error;
  if (!kclHsaLoader(compiler, binary, (uintptr_t)variables, allocateVariables, tellSamplerSize, makeSampler))
    return KCL_ERROR_MEMORY;
  return compile(compiler, binary, "", KCL_TYPE_HSAIL_BINARY, KCL_TYPE_ISA);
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

  kiv_kernel_code_t header; /* the record's pointers are offsets in the image */
  memcpy(&header, image + (uintptr_t)record.objectHeader, sizeof header);
  printf("memory:      %" PRIu32 " bytes for each work-group, %" PRIu32 " for each work-item\n",
         header.workgroup_group_segment_byte_size, header.workitem_private_segment_byte_size);

  uint64_t group[3];
  size = sizeof group;
  error = kclQueryInfo(compiler, binary, KCL_QUERY_WORKGROUP_SIZE, kernel, group, &size);
  if (error == KCL_SUCCESS && group[0] != 0)
    printf("work-group:  %" PRIu64 " x %" PRIu64 " x %" PRIu64 "\n", group[0], group[1], group[2]);
  return error;
}

/* Structs are passed by a pointer. */
typedef struct {
  const char* name;
  size_t size;
} DataType;

static DataType dataTypeOf(uint32_t number) {
  static const DataType types[] = {
      [KCL_DATA_I1] = {"i1", 1},         [KCL_DATA_I8] = {"i8", 1},       [KCL_DATA_I16] = {"i16", 2},
      [KCL_DATA_I32] = {"i32", 4},       [KCL_DATA_I64] = {"i64", 8},     [KCL_DATA_U8] = {"u8", 1},
      [KCL_DATA_U16] = {"u16", 2},       [KCL_DATA_U32] = {"u32", 4},     [KCL_DATA_U64] = {"u64", 8},
      [KCL_DATA_HALF] = {"half", 2},     [KCL_DATA_FLOAT] = {"float", 4}, [KCL_DATA_DOUBLE] = {"double", 8},
      [KCL_DATA_STRUCT] = {"struct", 8}, [KCL_DATA_UNION] = {"union", 8}, [KCL_DATA_EVENT] = {"event", 8},
      [KCL_DATA_OPAQUE] = {"opaque", 8}};
  const DataType unknown = {"?", 8};
  return number < sizeof types / sizeof *types && types[number].name ? types[number] : unknown;
}

/* The place of an argument in the kernel's argument segment, whose end so far moves behind it. */
static size_t placeArgument(const kclArgument* argument, size_t* end) {
  size_t size = 8, alignment = 8; /* of a pointer, for "hsail-64" */
  if (argument->kind == KCL_ARGUMENT_VALUE) {
    const uint32_t type = argument->info.value.dataType;
    size = alignment = dataTypeOf(type).size;
    if (type != KCL_DATA_STRUCT && type != KCL_DATA_UNION) size *= argument->info.value.elements;
  }
  if (argument->kind == KCL_ARGUMENT_IMAGE) size = sizeof(kclImageObject), alignment = 16;
  if (argument->kind == KCL_ARGUMENT_SAMPLER) size = sizeof(kclSamplerObject), alignment = 16;
  const size_t place = (*end + alignment - 1) / alignment * alignment;
  *end = place + size;
  return place;
}

static void showArgument(const kclArgument* argument, size_t place) {
  printf("  byte %4zu  %-16s", place, argument->name);
  switch (argument->kind) {
    case KCL_ARGUMENT_VALUE:
      printf(" %s", dataTypeOf(argument->info.value.dataType).name);
      if (argument->info.value.elements != 1) printf("[%" PRIu32 "]", argument->info.value.elements);
      puts("");
      break;
    case KCL_ARGUMENT_POINTER:
      printf(" %s*\n", dataTypeOf(argument->info.pointer.dataType).name);
      break;
    case KCL_ARGUMENT_IMAGE:
      puts(" image");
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
    size_t end = 0;
    puts("arguments:");
    for (const kclArgument* argument = arguments; argument->size != 0; ++argument)
      showArgument(argument, placeArgument(argument, &end));
  }
  free(arguments);
  return error;
}

/* ---- The program ---- */

static void listChips(void) {
  const char* names[64];
  size_t count = 0;
  kclGetDeviceInfo("hsail-64", NULL, &count);
  if (count > sizeof names / sizeof *names || kclGetDeviceInfo("hsail-64", names, &count) != KCL_SUCCESS)
    return;
  fputs("The chips are", stderr);
  for (size_t i = 0; i < count; ++i) fprintf(stderr, " %s", names[i]);
  fputs(".\n", stderr);
}

static kclError compileAndShow(kclCompiler* compiler, const Language* language, const char* text,
                               size_t length, const char* kernel, const char* chip) {
  kclError error = KCL_SUCCESS;
  const kclTargetInfo target = kclGetTargetInfo("hsail-64", chip, &error);
  if (error != KCL_SUCCESS) {
    listChips();
    return error;
  }
  kclBinary* binary = kclBinaryInit(sizeof *binary, &target, NULL, &error);
  if (!binary) return error;

  void* variables = NULL;
  error = build(compiler, binary, language, text, length, &variables);
  size_t size = 0;
  if (error == KCL_SUCCESS) kclGetDeviceBinary(compiler, binary, kernel, &size, &error); /* is there any? */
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
  const Language* language = argc < 3 ? NULL : languageOf(argv[1]);
  if (!language) {
    fprintf(stderr, "usage: %s FILE.{cl,spir,ll,bc,hsail} KERNEL [CHIP]\n", argv[0]);
    return 2;
  }
  size_t length = 0;
  char* text = readText(argv[1], &length);
  if (!text) {
    perror(argv[1]);
    return 1;
  }

  /* The library knows a kernel by its name in HSAIL. */
  char kernel[1024];
  snprintf(kernel, sizeof kernel, argv[2][0] == '&' ? "%s" : "&__OpenCL_%s_kernel", argv[2]);

  kclError error = KCL_SUCCESS;
  kclCompiler* compiler = kclCompilerInit(NULL, &error);
  if (compiler)
    error = compileAndShow(compiler, language, text, length, kernel, argc > 3 ? argv[3] : "Sabrel");
  if (error != KCL_SUCCESS) {
    /* Not every failure leaves messages. */
    const char* log = compiler ? kclGetCompilerLog(compiler) : "";
    fprintf(stderr, "%s\n", *log ? log : kclGetErrorString(error));
  }
  if (compiler) kclCompilerFini(compiler);
  free(text);
  return error == KCL_SUCCESS ? 0 : 1;
}
