// Gives a variable another value until the end of a scope.
#pragma once

#include <utility>

namespace fe {

template <class Value>
class a_scoped_value {
 public:
  template <class Other>
  a_scoped_value(Value& variable, Other&& value)
      : variable_(variable), saved_(std::exchange(variable, std::forward<Other>(value))) {}
  ~a_scoped_value() { variable_ = std::move(saved_); }
  a_scoped_value(const a_scoped_value&) = delete;
  a_scoped_value& operator=(const a_scoped_value&) = delete;

 private:
  Value& variable_;
  Value saved_;
};

}  // namespace fe
