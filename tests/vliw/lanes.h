// Arithmetic operations as functions of one lane:
//
//   table[Op2::ADD] = lanes([](float a, float b) { return a + b; });
#pragma once
#include <map>
#include <utility>

#include "support/bytes.h"
#include "vliw/wave.h"

namespace vliw {

struct Operation {
  void (*run)(const Lanes* sources, Lanes* result) = nullptr;
  bool givesFloat = false;
};

using Table2 = std::map<Op2, Operation>;
using Table3 = std::map<Op3, Operation>;

void addFloatOperations(Table2& two, Table3& three, sc::ChipGeneration generation);
void addIntegerOperations(Table2& two, Table3& three);
uint32_t byteDifferences(uint32_t a, uint32_t b);  // their sum

template <class F, class R, class... A, size_t... K>
void runLanes(const F& f, R (F::*)(A...) const, const Lanes* sources, Lanes* result,
              std::index_sequence<K...>) {
  for (int lane = 0; lane < kLanes; ++lane) {
    const R value = f(kcl::loadAs<A>(&sources[K][lane])...);
    kcl::storeAs(&(*result)[lane], value);
  }
}

template <class R, class F, class... A>
constexpr bool isFloat(R (F::*)(A...) const) {
  return std::is_same_v<R, float>;
}
template <class R, class F, class... A>
constexpr auto sourcesOf(R (F::*)(A...) const) {
  return std::index_sequence_for<A...>();
}

// The function has no state, so one copy serves all calls.
template <class F>
Operation lanes(F f) {
  static const F kept = f;
  return {[](const Lanes* sources, Lanes* result) {
            runLanes(kept, &F::operator(), sources, result, sourcesOf(&F::operator()));
          },
          isFloat(&F::operator())};
}

}  // namespace vliw
