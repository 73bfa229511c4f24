/* Compiles a compute program in KIVIL as a driver does, and shows its device code and where that expects its
 * buffers. For Vessa and Brimmel only the instruction set changes; SCDovrCompileState in
 * kcl_shader_compiler.h tells what the older chips want.
 *
 *     kivil FILE */
#include <kcl_shader_compiler.h>
#include <stdlib.h>
#include <string.h>

/* ---- What the compiler asks of its client. All get the client's pointer, here none. ---- */

static void* allocate(void* client, uint32_t size) { return (void)client, malloc(size); }
static int32_t release(void* client, void* memory) { return (void)client, free(memory), 0; }
static void* allocateResult(void* client, uint32_t size, void** address) {
  return *address = allocate(client, size); /* lives as long as the process */
}
static int32_t queryRegistry(void* client, const char* key, uint32_t* value) {
  return (void)client, (void)key, (void)value, 0; /* no settings */
}
static FILE* openFile(void* client, const char* name, int32_t mode) {
  return (void)client, (void)name, (void)mode, NULL;
}
static int32_t closeFile(void* client, FILE* file) { return (void)client, fclose(file); }
static uint32_t writeFile(void* client, FILE* file, const void* data, uint32_t size, uint32_t count) {
  return (void)client, (uint32_t)fwrite(data, size, count, file);
}
static uint32_t readFile(void* client, FILE* file, void* data, uint32_t size) {
  return (void)client, (uint32_t)fread(data, 1, size, file);
}
static int32_t print(void* client, const char* prefix, const char* format, va_list arguments) {
  return (void)client, (void)prefix, vprintf(format, arguments);
}

/* ---- From text to tokens ---- */

typedef struct {
  void* words;
  uint32_t size;
} Tokens;

static void keepTokens(void* tokens, void* words, uint32_t size) {
  Tokens* kept = tokens;
  kept->words = malloc(size);
  if (kept->words) memcpy(kept->words, words, kept->size = size);
}
static int32_t report(void* tokens, const char* message) { return (void)tokens, fputs(message, stderr); }

/* ---- From tokens to device code ---- */

static _E_SC_RETURNCODE compile(const SCExportTable* sc, const Tokens* tokens, _SC_PD_HWSHADER_CS* record) {
  const _SC_SC2CLIENT_INTERFACE client = {.instructionSet = E_SC_INSTRUCTION_SET_SABREL,
                                          .allocSysMem = allocate,
                                          .freeSysMem = release,
                                          .queryRegistry = queryRegistry,
                                          .outputDebugString = print,
                                          .openFile = openFile,
                                          .closeFile = closeFile,
                                          .writeFile = writeFile,
                                          .readFile = readFile,
                                          .allocShaderMem = allocateResult,
                                          .allocRetainedSysMem = allocateResult};
  const _SC_CLIENT2SC_CAPS caps = {0};
  CompilerExternal* compiler = sc->create(&client, &caps, 0);
  if (!compiler) return E_SC_UNKNOWN_CHIP;

  /* What lies where is the driver's choice: here up to 16 registers that hold the buffers' descriptors, or
   * the addresses of tables of these. */
  static _SC_PD_USER_DATA_ELEMENT elements[16];
  const SCClientCompileState state = {
      .wavefrontSize = 64,
      .shaderEngines = 2,
      .vectorRegisters = 256,
      .scalarRegisters = 102,
      .userDataScalarRegisters = 16,
      .apiResourceLimit = 160,
      .samplerLimit = 16,
      .constBufferLimit = 20,
      .uavLimit = 1024,
      .launchModeFlags = SCLAUNCH_IMMEDIATES | SCLAUNCH_TABLES,
      .hwShaderStage = SCHW_COMPUTE,
      .computeConstBufferId = 19, /* the driver's own, with the launch's size */
      .userElementCapacity = 16,
      .userElements = elements};
  const _SC_SRCSHADER source = {.state = &state, .tokens = tokens->words, .tokensSize = tokens->size};
  const _E_SC_RETURNCODE code = sc->compileShader(compiler, &source, &record->common.head);
  sc->destroy(compiler);
  return code;
}

int main(int argc, char** argv) {
  static char text[1 << 16];
  FILE* file = argc == 2 ? fopen(argv[1], "r") : NULL;
  if (!file || fread(text, 1, sizeof text - 1, file) == 0) return fputs("usage: kivil FILE\n", stderr), 2;
  fclose(file);

  Tokens tokens = {NULL, 0};
  const _XLT_SOURCE source = {.text = text};
  const _XLT_CALLBACKS callbacks = {.clientData = &tokens, .printfFn = report, .outputBufferFn = keepTokens};
  if (!ILXltText2Stream(&source, &callbacks, NULL, NULL)) return 1;

  SCExportTable sc;
  if (SCCheckCompatibility(SC_INTERFACE_VERSION, sizeof sc) != E_SC_OK) return 1;
  SCGetExportFunctions(&sc);
  static _SC_PD_HWSHADER_CS record;
  const _E_SC_RETURNCODE code = compile(&sc, &tokens, &record);
  free(tokens.words);
  if (code != E_SC_OK) return fprintf(stderr, "%s\n", sc.getErrorMessage(code)), 1;

  sc.dumpHwShader(NULL, &record.common.head, record.common.objectHeader, NULL, print);
  for (uint32_t i = 0; i < record.common.userElementCount; ++i) {
    const _SC_PD_USER_DATA_ELEMENT* element = &record.common.userElements[i];
    printf("s%u and on, %u registers: class %u, number %u\n", element->firstRegister, element->registerCount,
           element->dataClass, element->value & 0xFFFFFF);
  }
  return 0;
}
