#include "sc/emit/shader_info.h"

// Not built yet: until then no compile ends well.
void SCShaderInfoVS::OutputShader(_SC_HWSHADER*) { compiler->Error(SCERR_INTERNAL); }
void SCShaderInfoPS::OutputShader(_SC_HWSHADER*) { compiler->Error(SCERR_INTERNAL); }
void SCShaderInfoGS::OutputShader(_SC_HWSHADER*) { compiler->Error(SCERR_INTERNAL); }
