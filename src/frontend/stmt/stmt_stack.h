// The structured statements that are open while a body is scanned, whether the current point can be
// reached, and where the next statement goes.
#pragma once

#include <utility>

#include "frontend/il/il_def.h"
#include "frontend/stmt/control_flow.h"

namespace fe {

struct a_reachability {
  bool stmt_is_reachable = false;
  bool end_is_reachable = false;      // unlike the first, it takes a `noreturn` function at its word
  bool unreachable_reported = false;  // or not to be reported

  // Where two paths meet.
  void operator|=(const a_reachability& other) {
    stmt_is_reachable |= other.stmt_is_reachable;
    end_is_reachable |= other.end_is_reachable;
    unreachable_reported |= other.unreachable_reported;
  }
};

inline constexpr a_reachability reachable{true, true, false};
inline constexpr a_reachability unreachable{};

struct a_switch_in_progress;

// A loop or a switch: what `break` leaves.
struct a_breakable {
  a_breakable* loop = nullptr;                       // the innermost one, this included
  a_switch_in_progress* switch_statement = nullptr;  // likewise
  a_label* break_label = nullptr;                    // made by the first jump to it
  a_label* continue_label = nullptr;
  a_reachability break_flow;

  bool is_loop() const { return loop == this; }
};

// What a `__leave` leaves.
struct a_guarded_block {
  a_label* leave_label = nullptr;  // made by the first jump to it
  a_breakable* breakable_around = nullptr;
  a_source_position first_jump_out;
};

struct a_body_in_progress {
  a_reachability flow;      // at the current point
  a_flow_point flow_point;  // the current point, as jumps see it
  a_statement** next_link = nullptr;
  a_breakable* breakable = nullptr;
  a_guarded_block* guarded_block = nullptr;
  a_statement* decl_statement = nullptr;
  an_il_entity_list_entry** next_entity_link = nullptr;  // in decl_statement
  a_source_position construct_end;                       // of the statement that was scanned last
  uint64_t labels_seen = 0;                              // case labels too
  a_variable* returned_variable = nullptr;               // the object that all returns so far have named
  bool returns_other_objects = false;
  bool follows_statement = false;  // in the innermost block
  bool missing_return_is_warning = false;
  bool inside_statement_expression = false;
  bool directly_in_statement_expression = false;
  bool in_handler_of_constructor = false;  // whose object can't be saved
};

inline thread_local a_body_in_progress curr_body{};

// The program says that control doesn't go on from here.
inline void note_no_return() {
  curr_body.flow.end_is_reachable = false;
  curr_body.flow.unreachable_reported = true;
}

// While it lives, new statements go to one field of a statement. If the field is no block's list and gets
// more than one, `close` puts a block around them.
class a_statement_slot {
 public:
  explicit a_statement_slot(a_statement*& field) : field_(field), outer_link_(curr_body.next_link) {
    curr_body.next_link = &field;
  }
  ~a_statement_slot() { curr_body.next_link = outer_link_; }
  a_statement_slot(const a_statement_slot&) = delete;
  a_statement_slot& operator=(const a_statement_slot&) = delete;

  void close();

 private:
  a_statement*& field_;
  a_statement** outer_link_;
};

// Opens the scope of a block.
void start_block_scope(bool is_loop_body);
// Links the block with its IL scope, if it has one, and closes the scope.
void finish_block_scope(a_statement* block);

// A label without a name, for `break` or `continue`.
a_label* alloc_local_label();
// The label behind the loop or switch.
a_label* break_label_of(a_breakable& target);
// Puts the label at the current point, which can then be reached.
a_statement* define_label(a_label* label, a_source_position position);

// Takes the ";" that ends a statement.
void finish_with_semicolon(a_statement* statement);

}  // namespace fe
