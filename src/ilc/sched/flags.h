#pragma once

namespace ilc {

// Option flags of the scheduler, by their numbers among all (sc/core/options.h).
enum SchedFlag : int {
  SCHEDFLAG_FOLD_MOVES = 32,      // into what computes the value
  SCHEDFLAG_PLACES = 51,          // short-lived results need no ordinary register
  SCHEDFLAG_SPLIT_PRODUCTS = 53,  // sums of products issue in parts
  SCHEDFLAG_FREE_CHANNELS = 54,   // results find the channel that suits
  SCHEDFLAG_SAVE_REGISTERS = 55,
  SCHEDFLAG_FOLD_QUEUE = 76,        // operations read the queue of group memory themselves
  SCHEDFLAG_SPREAD_CHANNELS = 101,  // also what lives across blocks
  SCHEDFLAG_KEEP_STORES = 214,      // to group memory before a barrier: see drain_stores.h
  SCHEDFLAG_SWITCH_DENORMALS = 218  // see denormals.h
};

}  // namespace ilc
