#pragma once

namespace ilc {

// Option flags that only this compiler has, by their numbers among all (sc/core/options.h).
enum IlcFlag : int {
  ILCFLAG_UNROLL_COUNTED = 3,  // loops that the program itself counts
  ILCFLAG_STRAIGHT_LOOPS = 7,
  ILCFLAG_DIVIDE_BY_PRODUCTS = 10,
  ILCFLAG_REASSOCIATE = 20,
  ILCFLAG_PLACE_FETCHES = 26,
  ILCFLAG_KEEP_SAMPLES = 27,  // in the ifs where they stand
  ILCFLAG_FLATTEN_IFS = 28,
  ILCFLAG_VALUES_AGAIN = 29,  // are numbered when loops have changed
  ILCFLAG_REWRITE = 31,
  ILCFLAG_COMBINE_FLOATS = 33,
  ILCFLAG_CHAINS = 34,  // of one operation
  ILCFLAG_JOIN_WRITES = 35,
  ILCFLAG_POWERS = 36,  // that a product can compute
  ILCFLAG_DISTRIBUTE = 65,
  ILCFLAG_COMBINE_BITS = 75,
  ILCFLAG_DOT_PRODUCT_AND_SUM = 104,
  ILCFLAG_SCALED_DOT_PRODUCTS = 105,
  ILCFLAG_MERGE_STORES = 136,
  ILCFLAG_SUMS_OF_CHANNELS = 147,
  ILCFLAG_SUMS_INTO_PRODUCTS = 149,
  ILCFLAG_SCALED_SUMS = 150,
  ILCFLAG_PRODUCTS_OF_POWERS = 151,
  ILCFLAG_DOT_PRODUCTS = 152,
  ILCFLAG_KILLS = 153,
  ILCFLAG_COMPARE_IN_CONDITIONS = 154,
  ILCFLAG_FLOAT_TRUTHS = 155,  // comparisons give 1.0 themselves
  ILCFLAG_CLAMP = 157,         // in place of minimum and maximum
  ILCFLAG_LENGTHS = 158,
  ILCFLAG_DIFFERENCES = 161,
  ILCFLAG_COMPARE_WITH_HALF = 162,
  ILCFLAG_CHOICES = 163,
  ILCFLAG_PAIR_STORES = 166,
  ILCFLAG_MERGE_UAV_STORES = 205
};

}  // namespace ilc
