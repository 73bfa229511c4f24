#pragma once
#include "sc/ir/shader_info.h"

namespace ilc {

// A client's code, which runs before a vertex program, fetches the program's inputs. At the client's wish it
// only tells for each of them which element of its buffer it is, and the program fetches that itself.
inline bool FetchesOwnInputs(const sc::SCShaderInfo& info) {
  return info.IsVertexShader() && info.compiler->OptFlagIsOn(sc::SCFLAG_FETCH_IN_VERTEX_SHADER);
}

}  // namespace ilc
