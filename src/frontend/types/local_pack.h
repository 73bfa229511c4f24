// What is scanned later than it stands has the `#pragma pack` of its place. Those within it end with it.
#pragma once

#include "frontend/symbols/symbol.h"

namespace fe {

class a_local_pack {
 public:
  // `owner` is the function, or the instance of a class template.
  a_local_pack(an_alignment value, const a_symbol* owner);
  ~a_local_pack();
  a_local_pack(const a_local_pack&) = delete;
  a_local_pack& operator=(const a_local_pack&) = delete;
};

}  // namespace fe
