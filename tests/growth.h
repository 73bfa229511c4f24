// How time grows with the length of the work, for tests that hold on a busy machine.
#pragma once

#include <gtest/gtest.h>
#include <malloc.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>

// What this process has taken of the processors; waiting for them is free.
inline double processorSeconds() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

// Holds one piece of work against eight that have an eighth of its length. It takes about as long as they do
// together, but up to eight times as long where each part is compared with all others. `secondsFor(length)`
// does the work and tells what it took.
//
// Other processes slow down what runs beside them. So both sides take turns, each for about the same time,
// and the best of each counts.
template <class SecondsFor>
testing::AssertionResult growsByLength(SecondsFor secondsFor, int length, double most = 3) {
  // The heap keeps what it has: from some length on, new pages would take more time than the work.
  mallopt(M_TRIM_THRESHOLD, 1 << 30);
  mallopt(M_MMAP_THRESHOLD, 32 << 20);
  constexpr int kTimes = 8, kRounds = 5;
  double pieces = 1e9, whole = 1e9;
  for (int round = 0; round < kRounds; ++round) {
    double sum = 0;
    for (int i = 0; i < kTimes; ++i) sum += secondsFor(length);
    pieces = std::min(pieces, sum);
    whole = std::min(whole, secondsFor(kTimes * length));
    if (std::getenv("KCL_TIMES"))
      std::printf("%d x %d: %.4f s, %d: %.4f s\n", kTimes, length, pieces, kTimes * length, whole);
    if (whole < most * pieces) return testing::AssertionSuccess();
  }
  return testing::AssertionFailure() << kTimes << " x " << length << ": " << pieces << " s, "
                                     << kTimes * length << ": " << whole << " s";
}
