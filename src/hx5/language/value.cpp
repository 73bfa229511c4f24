#include "hx5/language/value.h"

#include <cstdlib>
#include <new>

#include "hx5/hx5.h"

namespace hx5 {

void memory_budget::exhausted() { et_error("MEMORY", "the program needs too much memory"); }

value::block* value::new_block(memory_budget& budget, size_t count) {
  budget.take(bytes_of(count));
  auto* made = static_cast<block*>(std::calloc(1, bytes_of(count)));
  if (!made) throw std::bad_alloc();
  made->budget = &budget;
  made->holders = 1;
  return made;
}

void value::free_block() {
  many_->budget->give_back(bytes_of(count_));
  std::free(many_);
}

value::value(memory_budget& budget, value_kind kind, size_t count) : kind_(kind) {
  if (count > 1) many_ = new_block(budget, count);
  count_ = static_cast<uint32_t>(count);
}

uint32_t* value::edit() {
  if (count_ == 1) return &one_;
  if (count_ == 0) return nullptr;
  if (many_->holders > 1) {
    block* own = new_block(*many_->budget, count_);
    std::memcpy(own->words, many_->words, count_ * sizeof(uint32_t));
    --many_->holders;
    many_ = own;
  }
  return many_->words;
}

}  // namespace hx5
