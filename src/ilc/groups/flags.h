#pragma once

namespace ilc {

enum GroupFlag : int {
  GROUPFLAG_CONSTANTS_WITH_TEXTURES = 127,  // constants that are fetched come by the way of textures
  GROUPFLAG_FILL = 180                      // slots that have nothing to do get an operation without a result
};

}  // namespace ilc
