#include "kcl.h"

/* A phase library that refuses every table. */
KCL_API kclError kclLoader_OnLoad(void* table, kclPhase phase) {
  (void)table;
  (void)phase;
  return KCL_ERROR_LIBRARY;
}
