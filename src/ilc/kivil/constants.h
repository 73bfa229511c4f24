// What "def" and "defb" say of constant registers.
#pragma once
#include <array>
#include <unordered_map>

#include "ilc/kivil/statement.h"

namespace ilc::kivil {

// Of several definitions of a register the first holds.
class Constants {
 public:
  using Vector = std::array<uint32_t, 4>;

  void define(const Statement& definition);

  std::optional<bool> findBool(int32_t number) const;
  const Vector* findInt(int32_t number) const;
  const Vector* findFloats(int32_t number) const;
  // A float constant as the source's modifiers show it; none when that can't be told.
  std::optional<std::array<float, 4>> findFloat(const Source& source) const;

 private:
  std::unordered_map<int32_t, bool> bools_;
  std::unordered_map<int32_t, Vector> ints_, floats_;
};

}  // namespace ilc::kivil
