#pragma once

namespace ilc {

// Option flags that only this compiler has, by their numbers among all (sc/core/options.h).
enum IlcFlag : int {
  ILCFLAG_UNROLL_COUNTED = 3,  // loops that the program itself counts
  ILCFLAG_STRAIGHT_LOOPS = 7,
  ILCFLAG_VALUES_AGAIN = 29,  // are numbered when loops have changed
  ILCFLAG_REWRITE = 31,
  ILCFLAG_MERGE_STORES = 136,
  ILCFLAG_PAIR_STORES = 166,
  ILCFLAG_MERGE_UAV_STORES = 205
};

}  // namespace ilc
