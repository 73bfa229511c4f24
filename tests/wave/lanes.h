#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <tuple>
#include <utility>

#include "half.h"
#include "wave_state.h"

// Vector instructions as functions of one lane:
//
//   table["v_add_f32"] = lanes([](float a, float b) { return a + b; });
//
// The function's types say how operands are read and the result is written. Parameters stand for the sources
// in their order; those listed below come after them and mean something else.
namespace wave {

using Table = std::map<std::string, Operation, std::less<>>;

void addScalarOperations(Table&);
void addProgramOperations(Table&);
void addScalarMemoryOperations(Table&);
void addIntegerOperations(Table&);
void addFloatOperations(Table&);
void addHalfOperations(Table&);
void addConversions(Table&);
void addCompares(Table&);
void addLaneOperations(Table&);
void addSharedMemoryOperations(Table&);
void addVectorMemoryOperations(Table&);
void addImageOperations(Table&);
void addGraphicsOperations(Table&);

// The lane's bit in the scalar pair that is the source.
struct Bit {
  bool set;
};
struct Lane {
  unsigned number;
};
// What the instruction and the mode register ask for.
struct Modes {
  const Wave& wave;
  bool clamp;

  double widen(Half x) const {
    bool flushed = !(x.bits & 0x7C00) && !wave.keepsHalfSources();
    return toDouble(flushed ? Half{static_cast<uint16_t>(x.bits & 0x8000)} : x);
  }
  Half narrow(double x) const { return toHalf(x, wave.halfRounding(), wave.keepsHalfResults()); }
};
struct Quad {
  uint32_t words[4];
};

// A result that comes with a bit for the lane, as a sum with its carry.
template <class T>
struct Marked {
  T value;
  bool bit;
};

template <class T>
struct Operand {
  static constexpr unsigned words = (sizeof(T) + 3) / 4;
  static constexpr unsigned bits = sizeof(T) * 8;
  static constexpr Wave::Type type = std::is_floating_point_v<T> || std::is_same_v<T, Half>
                                         ? Wave::Type::Float
                                     : std::is_signed_v<T> ? Wave::Type::Signed
                                                           : Wave::Type::Unsigned;
};

// A source's words, lane by lane: all lanes' first words, then their second ones. Uses the buffer unless they
// stand in registers as they are.
const uint32_t* fetch(Wave&, const Instruction&, unsigned index, unsigned words, unsigned bits, Wave::Type,
                      uint32_t* buffer);

// Applies output modifiers and writes the active lanes.
void finish(Wave&, const Instruction&, unsigned words, unsigned bits, Wave::Type, uint32_t* result);

// Lanes that the instruction may write: those of EXEC that no modifier excludes.
uint64_t writtenLanes(Wave&, const Instruction&);

// A bit for each word that isn't zero; such words are all ones.
uint64_t packBits(const uint32_t* words);

struct Place {
  Wave& wave;
  const Instruction& instruction;
  unsigned index;
};

template <class T>
class Source {
 public:
  Source(const Place& p)
      : rows_(fetch(p.wave, p.instruction, p.index, Operand<T>::words, Operand<T>::bits, Operand<T>::type,
                    buffer_)) {}
  Source(const Source&) = delete;

  T operator[](unsigned lane) const {
    if constexpr (Operand<T>::words == 1) return loadAs<T>(rows_ + lane);
    if constexpr (Operand<T>::words == 2) {
      uint64_t value = uint64_t{rows_[laneCount + lane]} << 32 | rows_[lane];
      return loadAs<T>(&value);
    }
    T value{};
    for (unsigned w = 0; w < Operand<T>::words; ++w)
      storeAs(reinterpret_cast<uint32_t*>(&value) + w, rows_[w * laneCount + lane]);
    return value;
  }

 private:
  alignas(64) uint32_t buffer_[Operand<T>::words * laneCount];
  const uint32_t* rows_;
};

template <>
class Source<Bit> {
 public:
  Source(const Place& p) : bits_(p.wave.source64(p.instruction, p.index)) {}
  Bit operator[](unsigned lane) const { return {(bits_ >> lane & 1) != 0}; }

 private:
  uint64_t bits_;
};

template <>
class Source<Lane> {
 public:
  Source(const Place&) {}
  Lane operator[](unsigned lane) const { return {lane}; }
};

template <>
class Source<Modes> {
 public:
  Source(const Place& p) : modes_{p.wave, p.instruction.clamp} {}
  const Modes& operator[](unsigned) const { return modes_; }

 private:
  Modes modes_;
};

template <class T>
void storeLane(uint32_t* rows, unsigned lane, const T& value) {
  if constexpr (sizeof(T) < 4) {
    using Small = std::conditional_t<sizeof(T) == 2, uint16_t, uint8_t>;
    rows[lane] = loadAs<Small>(&value);
  } else {
    for (unsigned w = 0; w < Operand<T>::words; ++w)
      rows[w * laneCount + lane] = loadAs<uint32_t>(reinterpret_cast<const char*>(&value) + w * 4);
  }
}

template <class T>
constexpr bool isMarked = false;
template <class T>
constexpr bool isMarked<Marked<T>> = true;

// A compare's result: the mask, and EXEC as well for those that narrow it.
void finishCompare(Wave&, const Instruction&, uint64_t lanes, bool narrows);

template <class F, class R, class... A, size_t... K>
void runLanes(Wave& wave, const Instruction& i, const F& f, R (F::*)(A...) const, std::index_sequence<K...>) {
  std::tuple<Source<std::decay_t<A>>...> sources(Place{wave, i, K}...);
  if constexpr (isMarked<R>) {
    using T = decltype(R::value);
    alignas(64) uint32_t result[Operand<T>::words * laneCount];
    uint64_t marks = 0;
    for (unsigned l = 0; l < laneCount; ++l) {
      R value = f(std::get<K>(sources)[l]...);
      storeLane(result, l, value.value);
      marks |= uint64_t{value.bit} << l;
    }
    marks &= writtenLanes(wave, i);
    finish(wave, i, Operand<T>::words, Operand<T>::bits, Operand<T>::type, result);
    wave.writeMask(i.mask, marks);
  } else {
    alignas(64) uint32_t result[Operand<R>::words * laneCount];
    for (unsigned l = 0; l < laneCount; ++l) storeLane(result, l, f(std::get<K>(sources)[l]...));
    finish(wave, i, Operand<R>::words, Operand<R>::bits, Operand<R>::type, result);
  }
}

template <bool narrows, class F, class... A, size_t... K>
void compareLanes(Wave& wave, const Instruction& i, const F& f, bool (F::*)(A...) const,
                  std::index_sequence<K...>) {
  std::tuple<Source<std::decay_t<A>>...> sources(Place{wave, i, K}...);
  alignas(64) uint32_t result[laneCount];
  for (unsigned l = 0; l < laneCount; ++l) result[l] = f(std::get<K>(sources)[l]...) ? ~0u : 0;
  finishCompare(wave, i, packBits(result), narrows);
}

template <class F>
struct Signature : Signature<decltype(&F::operator())> {};
template <class F, class R, class... A>
struct Signature<R (F::*)(A...) const> {
  using First = std::tuple_element_t<0, std::tuple<A..., void>>;
  static constexpr size_t parameters = sizeof...(A);
  template <class T>
  static constexpr bool has = std::is_same_v<R, T> || std::is_same_v<R, Marked<T>> ||
                              (std::is_same_v<std::decay_t<A>, T> || ...);
  static constexpr Floats floats = has<double>  ? Floats::Double
                                   : has<float> ? Floats::Single
                                   : has<Half>  ? Floats::Exact
                                                : Floats::Any;
};

// The function has no state, so one copy serves all calls.
template <class F>
Operation lanes(F f, Floats floats = Signature<F>::floats) {
  static const F kept = f;
  return {[](Wave& w, const Instruction& i) {
            runLanes(w, i, kept, &F::operator(), std::make_index_sequence<Signature<F>::parameters>());
          },
          floats};
}

template <bool narrows, class F>
Operation compare(F f) {
  static const F kept = f;
  return {[](Wave& w, const Instruction& i) {
            compareLanes<narrows>(w, i, kept, &F::operator(),
                                  std::make_index_sequence<Signature<F>::parameters>());
          },
          Signature<F>::floats};
}

}  // namespace wave
