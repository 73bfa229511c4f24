#include <stdio.h>
#include <string.h>

#include "kcl.h"

/* A phase library that writes down what the driver asks of it. Its module is a number that every phase
 * counts up, so a phase that is left out or gets the wrong module shows. */
static char trace[1024];
static char modules[8];

KCL_API char* phaseTrace(void) { return trace; }

static void note(const char* what, const char* text, size_t size) {
  size_t used = strlen(trace);
  snprintf(trace + used, sizeof trace - used, "%s(%.*s) ", what, (int)size, text);
}

static kclLlvmModule* next(const char* phase, kclLlvmModule* module) {
  char number = (char)('0' + ((char*)module - modules));
  note(phase, &number, 1);
  return (kclLlvmModule*)((char*)module + 1);
}

static kclLoaderData* init(kclCompiler* compiler, kclBinary* binary, kclLogCallback log, kclError* error) {
  (void)binary;
  (void)log;
  *error = KCL_SUCCESS;
  return (kclLoaderData*)compiler;
}
static kclError fini(kclLoaderData* data) { return data ? KCL_SUCCESS : KCL_ERROR_ARGUMENT; }

static kclLlvmModule* toLlvmIr(kclLoaderData* data, const char* source, size_t size, kclLlvmContext* context,
                               kclError* error) {
  (void)data;
  (void)context;
  (void)error;
  note("source", source, size);
  return (kclLlvmModule*)modules;
}
static kclLlvmModule* toModule(kclLoaderData* data, const char* ir, size_t size, kclLlvmContext* context,
                               kclError* error) {
  (void)data;
  (void)context;
  (void)error;
  note("ir", ir, size);
  return (kclLlvmModule*)modules;
}
static kclLlvmModule* linkModules(kclLoaderData* data, kclLlvmModule* module, uint32_t count,
                                  kclLlvmModule** libraries, kclLlvmContext* context, kclError* error) {
  (void)data;
  (void)count;
  (void)libraries;
  (void)context;
  (void)error;
  return next("link", module);
}
static kclLlvmModule* optimize(kclLoaderData* data, kclLlvmModule* module, kclLlvmContext* context,
                               kclError* error) {
  (void)data;
  (void)context;
  (void)error;
  return next("optimize", module);
}
static void* codegen(kclLoaderData* data, kclLlvmModule* module, kclLlvmContext* context, kclError* error) {
  (void)data;
  (void)context;
  (void)error;
  next("codegen", module);
  return "this is no HSAIL";
}
static kclError asmPhase(kclLoaderData* data, const char* text, size_t size) {
  (void)data;
  note("finish", text, size);
  return KCL_SUCCESS;
}

/* The driver, the shader compiler and what is left null here stay the library's own. */
KCL_API kclError kclLoader_OnLoad(void* table, kclPhase phase) {
  kclLoaderHeader* header = table;
  if (phase == KCL_PHASE_CL || phase == KCL_PHASE_SC) return KCL_SUCCESS;
  header->init = init;
  header->fini = fini;
  if (phase == KCL_PHASE_FE) {
    ((kclFeLoader*)table)->toLlvmIr = toLlvmIr;
    ((kclFeLoader*)table)->toModule = toModule;
  }
  if (phase == KCL_PHASE_LINK) ((kclLinkLoader*)table)->link = linkModules;
  if (phase == KCL_PHASE_OPT) ((kclOptLoader*)table)->optimize = optimize;
  if (phase == KCL_PHASE_CG) ((kclCgLoader*)table)->codegen = codegen;
  if (phase == KCL_PHASE_BE) ((kclBeLoader*)table)->asmPhase = asmPhase;
  return KCL_SUCCESS;
}
