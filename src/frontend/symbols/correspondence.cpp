#include "frontend/symbols/correspondence.h"

namespace fe {

void set_trans_unit_correspondences() {}

}  // namespace fe
