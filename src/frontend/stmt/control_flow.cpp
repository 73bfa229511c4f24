// Finds the initialisations that a jump bypasses.
//
// A passage runs from an initialisation to the end of its block, or is a statement expression. Passages
// nest, so those around a point form a chain that all later points share. A jump enters those at the head
// of its target's chain that begin behind the jump or have ended before it; so a check costs no more than
// what it reports.
#include "frontend/stmt/control_flow.h"

#include <algorithm>

#include "frontend/diag/diagnostics.h"
#include "frontend/diag/severity.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/walk.h"
#include "frontend/stmt/statements.h"
#include "frontend/stmt/stmt_stack.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/predicates.h"

namespace fe {

struct a_passage {
  a_passage* enclosing;
  uint64_t start_time;
  const a_variable* variable;  // null for a block that no jump may enter
  an_error_code refusal;       // of such a jump
  bool keeps_temporary;        // that is destroyed with the variable
  bool has_ended;
  bool reported_for_switch;
};

struct a_forward_goto {
  a_forward_goto* next;
  a_flow_point point;
  a_source_position position;
};

struct a_label_jumps {
  bool is_defined;
  a_flow_point point;
  a_forward_goto* first_goto;
  a_forward_goto* last_goto;
};

namespace {

// Else a thousand jumps past a thousand variables would fill the log with a million lines.
constexpr size_t most_listed_for_goto = 32;

a_passage* begin_passage(a_passage* enclosing, const a_variable* variable,
                         an_error_code refusal = ec_branch_past_initialization) {
  return alloc_record<a_passage>(enclosing, ++curr_body.flow_point.time, variable, refusal, false, false,
                                 false);
}

// Whether the variable, or a member of it, is a reference to a temporary that has to be destroyed.
bool keeps_temporary(a_dynamic_init* init) {
  struct a_search final : an_il_walker {
    bool enter_expr(an_expr_node* node) override {
      const an_object_init* object = node->kind == enk_temp_init ? node->dynamic_init->object : nullptr;
      if (object && object->destructor && object->lives_as_long_as_reference) terminate();
      return true;
    }
    bool enter_statement(a_statement*) override { return false; }
  } search;
  if (is_cplusplus() && (is_reference_type(init->variable->type) || init->kind == dik_nonconstant_aggregate))
    search.traverse(init);
  return search.terminated();
}

an_error_code refusal_of_jump_into(a_flow_block_kind kind) {
  switch (kind) {
    case a_flow_block_kind::try_block:
      return ec_branch_into_try_block;
    case a_flow_block_kind::handler:
      return ec_branch_into_handler;
    default:
      return ec_branch_into_statement_expr;
  }
}

void end_passages(a_passage*& innermost, a_passage* remaining) {
  for (; innermost != remaining; innermost = innermost->enclosing) innermost->has_ended = true;
}

// `passage` is one around the jump's target; the later of jump and target is the current point.
bool is_entered_from(const a_flow_point& jump, const a_passage* passage) {
  return passage && (passage->start_time > jump.time || passage->has_ended);
}

bool report_branch_into_closed_block(const a_flow_point& jump, const a_flow_point& target,
                                     a_source_position position) {
  if (!is_entered_from(jump, target.closed_block)) return false;
  pos_diagnostic(target.closed_block->refusal, position);
  return true;
}

// An object of a class would be used, or only destroyed, without having been constructed.
an_error_severity severity_of_bypass(const a_passage* passage, bool by_switch) {
  const a_type* type = f_skip_typerefs(skip_array_types(passage->variable->type));
  if (!is_cplusplus()) return es_warning;
  const bool is_object =
      passage->keeps_temporary ||
      (is_class_struct_union_type(type) &&
       (by_switch ? !type->class_type_supplement->has_trivial_destructor : !settings.microsoft_mode));
  if (is_object) return es_error;
  return settings.strict_ansi_mode ? strict_severity() : es_warning;
}

// Each run of entities of the same severity has a message of its own.
void report_bypassed(std::vector<const a_passage*>& passages, a_source_position position, bool by_switch) {
  std::sort(passages.begin(), passages.end(),
            [](const a_passage* a, const a_passage* b) { return a->start_time < b->start_time; });
  for (auto passage = passages.begin(); passage != passages.end();) {
    const an_error_severity severity = severity_of_bypass(*passage, by_switch);
    a_diagnostic message(severity, ec_branch_past_initialization, position);
    for (; passage != passages.end() && severity_of_bypass(*passage, by_switch) == severity; ++passage)
      message.add_diag_info(ec_bypassed_entity, {(*passage)->variable->source_corresp.symbol});
    message.issue();
  }
}

void check_jump(const a_flow_point& jump, const a_flow_point& target, a_source_position position) {
  if (report_branch_into_closed_block(jump, target, position)) return;
  std::vector<const a_passage*> bypassed;
  for (const a_passage* passage = target.initializations;
       is_entered_from(jump, passage) && bypassed.size() < most_listed_for_goto; passage = passage->enclosing)
    bypassed.push_back(passage);
  report_bypassed(bypassed, position, false);
}

a_label_jumps& jumps_to(const a_label* label) {
  a_label_jumps*& jumps = label->source_corresp.symbol->jumps;
  if (!jumps) jumps = alloc_record<a_label_jumps>();
  return *jumps;
}

}  // namespace

a_flow_block::a_flow_block(a_flow_block_kind kind) : start_(curr_body.flow_point) {
  if (kind != a_flow_block_kind::plain)
    curr_body.flow_point.closed_block =
        begin_passage(curr_body.flow_point.closed_block, nullptr, refusal_of_jump_into(kind));
}

a_flow_block::~a_flow_block() {
  end_passages(curr_body.flow_point.initializations, start_.initializations);
  end_passages(curr_body.flow_point.closed_block, start_.closed_block);
}

void update_init_statement_control_flow(a_statement* statement) {
  const a_variable* variable = statement->dynamic_init->variable;
  if (!variable || !variable->source_corresp.symbol || has_static_storage(variable)) return;
  a_passage* passage = begin_passage(curr_body.flow_point.initializations, variable);
  passage->keeps_temporary = keeps_temporary(statement->dynamic_init);
  curr_body.flow_point.initializations = passage;
}

void check_goto(a_label* label, a_source_position position) {
  a_label_jumps& jumps = jumps_to(label);
  if (jumps.is_defined) return check_jump(curr_body.flow_point, jumps.point, position);
  auto* jump = alloc_record<a_forward_goto>(nullptr, curr_body.flow_point, position);
  (jumps.last_goto ? jumps.last_goto->next : jumps.first_goto) = jump;
  jumps.last_goto = jump;
}

void check_gotos_to_label(a_label* label) {
  a_label_jumps& jumps = jumps_to(label);
  jumps.is_defined = true;
  jumps.point = curr_body.flow_point;
  for (const a_forward_goto* jump : each(jumps.first_goto))
    check_jump(jump->point, curr_body.flow_point, jump->position);
}

a_switch_jumps::a_switch_jumps(a_source_position position)
    : start_(curr_body.flow_point), position_(position) {}

void a_switch_jumps::add_case_label() {
  if (report_branch_into_closed_block(start_, curr_body.flow_point, position_)) return;
  for (a_passage* passage = curr_body.flow_point.initializations;
       is_entered_from(start_, passage) && !passage->reported_for_switch; passage = passage->enclosing) {
    passage->reported_for_switch = true;
    bypassed_.push_back(passage);
  }
}

void a_switch_jumps::report() { report_bypassed(bypassed_, position_, true); }

}  // namespace fe
