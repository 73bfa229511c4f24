// Checks what a jump enters without passing its beginning: the scope of an initialised variable, a statement
// expression, or a part of a try statement.
#pragma once

#include <vector>

#include "frontend/il/il_def.h"

namespace fe {

struct a_passage;

// A point of the body, with all passages that it lies in.
struct a_flow_point {
  uint64_t time = 0;  // the number of passages that have begun before it
  a_passage* initializations = nullptr;
  a_passage* closed_block = nullptr;
};

enum class a_flow_block_kind { plain, statement_expression, try_block, handler };

// The passages that begin while it lives end with it.
class a_flow_block {
 public:
  explicit a_flow_block(a_flow_block_kind kind = a_flow_block_kind::plain);
  ~a_flow_block();
  a_flow_block(const a_flow_block&) = delete;
  a_flow_block& operator=(const a_flow_block&) = delete;

 private:
  a_flow_point start_;
};

void check_goto(a_label* label, a_source_position position);
// The label is defined at the current point.
void check_gotos_to_label(a_label* label);

// The jumps from a switch to its labels, which are reported together.
class a_switch_jumps {
 public:
  explicit a_switch_jumps(a_source_position position);
  void add_case_label();
  void report();

 private:
  a_flow_point start_;
  a_source_position position_;
  std::vector<const a_passage*> bypassed_;
};

}  // namespace fe
