// The rows that describe OpenCL's builtin functions.
#pragma once

#include "frontend/opencl/builtin_row.h"

namespace fe {

struct the_builtin_rows {
  const a_builtin_row* begin() const;
  const a_builtin_row* end() const;
};

}  // namespace fe
