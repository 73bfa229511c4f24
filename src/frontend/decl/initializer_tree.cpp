// Stores the members of an aggregate in any order, and lists them in theirs.
#include "frontend/decl/initializer_tree.h"

#include <algorithm>
#include <cstring>

#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/types/layout.h"

namespace fe {
namespace {

using a_member_map = an_initializer_tree::a_member_map;

// Afterwards no run reaches over from below the index.
void split_runs_at(a_member_map& members, a_targ_size_t index) {
  auto above = members.lower_bound(index);
  if (above == members.begin()) return;
  auto& [first, run] = *std::prev(above);
  if (first + run.count <= index) return;
  run.node->is_shared = true;
  members.emplace_hint(above, index, an_initializer_tree::a_run{first + run.count - index, run.node});
  run.count = index - first;
}

a_constant* zero_of(a_type* type) {
  a_constant zero;
  make_zero_of_proper_type(make_unqualified_type(type), zero);
  return alloc_unshared_constant(zero);
}

a_constant* repeated(a_constant* member, a_targ_size_t count) {
  if (count == 1) return member;
  a_constant* repeat = alloc_constant(ck_init_repeat);
  repeat->type = member->type;
  repeat->constant = member;
  repeat->count = count;
  return repeat;
}

a_field* first_field(const a_type* type) {
  return next_initializable_field(f_skip_typerefs(type)->field_list);
}

a_type* array_type_with_bound(a_type* type, const a_member_map& members) {
  const a_targ_size_t bound = members.empty() ? 0 : members.rbegin()->first + members.rbegin()->second.count;
  a_type* array = alloc_type(tk_array);
  array->element_type = array_element_type(type);
  array->number_of_elements = bound;
  array->bound_is_zero = bound == 0;
  return set_array_type_size(array) ? array : error_type();
}

}  // namespace

// A new object becomes the member, which the whole destroys.
static a_dynamic_init* take_over_object(const an_expr_node* value) {
  const bool is_object = value->kind == enk_temp_init && !value->is_lvalue && value->dynamic_init->object &&
                         !value->dynamic_init->is_reused_value;
  if (!is_object) return nullptr;
  value->dynamic_init->object->destructor = nullptr;
  return value->dynamic_init;
}

a_constant* make_dynamic_member(an_expr_node* expr) {
  a_constant* member = alloc_constant(ck_dynamic_init);
  member->type = expr->type;
  member->dynamic_init = take_over_object(expr);
  if (member->dynamic_init) return member;
  member->dynamic_init = alloc_dynamic_init(dik_expression);
  member->dynamic_init->expression = expr;
  return member;
}

an_initializer_tree::a_node* an_initializer_tree::leaf(a_constant* value) {
  a_node* node = empty_aggregate(value->type);
  node->value = value;
  has_dynamic_member_ |= value->kind == ck_dynamic_init;
  return node;
}

an_initializer_tree::a_node* an_initializer_tree::empty_aggregate(a_type* type) {
  if (first_node_ && !further_nodes_) further_nodes_.emplace();
  return first_node_ ? &further_nodes_->emplace_back(type) : &first_node_.emplace(type);
}

void an_initializer_tree::store(a_node*& root, const a_member_path& path, a_node* value) {
  value->is_shared = std::any_of(path.begin(), path.end(),
                                 [](const a_member_step& step) { return step.first != step.last; });
  store(root, path, 0, value);
}

void an_initializer_tree::store(a_node*& slot, const a_member_path& path, size_t depth, a_node* value) {
  check_stack();
  if (depth == path.size()) {
    discard(slot);
    slot = value;
    return;
  }
  const a_member_step& step = path[depth];
  slot = opened(slot, step.aggregate);
  a_member_map& members = slot->members;
  if (is_union_type(step.aggregate) && slot->union_member != step.field) {
    discard(slot);
    members.clear();
    slot->union_member = step.field;
  }

  a_targ_size_t index = step.field ? place_of(step.field, step.aggregate) : step.first;
  const a_targ_size_t end = index + (step.last - step.first) + 1;
  split_runs_at(members, index);
  split_runs_at(members, end);
  while (index != end) {
    auto run = members.lower_bound(index);
    if (run == members.end() || run->first != index) {
      const a_targ_size_t gap_end = run == members.end() ? end : std::min(end, run->first);
      run = members.emplace_hint(run, index, a_run{gap_end - index, nullptr});
    }
    store(run->second.node, path, depth + 1, value);
    index += run->second.count;
  }
}

// The node as one whose members may be changed.
an_initializer_tree::a_node* an_initializer_tree::opened(a_node* node, a_type* type) {
  if (node && !node->value && !node->is_shared) return node;
  a_node* fresh = empty_aggregate(type);
  if (!node) return fresh;
  if (!node->value) {
    fresh->members = node->members;
    fresh->union_member = node->union_member;
    for (auto& [index, run] : fresh->members) run.node->is_shared = true;
  } else if (node->value->kind == ck_string) {
    explode_string(*fresh, *node->value);
  } else if (node->value->kind == ck_aggregate) {
    explode_aggregate(*fresh, *node->value);
  } else {
    discard(node);
  }
  return fresh;
}

void an_initializer_tree::explode_string(a_node& node, const a_constant& string) {
  a_type* element = make_unqualified_type(array_element_type(node.type));
  const a_targ_size_t size = size_of_type(element);
  for (a_targ_size_t index = 0; index != string.length / size; ++index) {
    an_integer_value code = 0;
    std::memcpy(&code, string.value + index * size, size);
    a_constant character;
    set_integer_constant(character, code, element);
    node.members[index] = {1, leaf(alloc_unshared_constant(character))};
  }
}

void an_initializer_tree::explode_aggregate(a_node& node, const a_constant& aggregate) {
  if (is_union_type(node.type)) node.union_member = first_field(node.type);
  a_targ_size_t index = 0;
  for (a_constant* member : each(aggregate.first_constant)) {
    if (member->kind == ck_designator) {
      node.union_member = member->field;
      continue;
    }
    const bool repeats = member->kind == ck_init_repeat;
    const a_run run{repeats ? member->count : 1, leaf(repeats ? member->constant : member)};
    run.node->is_shared = true;
    node.members[index] = run;
    index += run.count;
  }
}

void an_initializer_tree::discard(const a_node* node) {
  check_stack();
  if (!node || node->is_shared) return;  // what is shared is constant
  for (const auto& [index, run] : node->members) discard(run.node);
  if (!node->value || node->value->kind != ck_dynamic_init) return;
  an_expr_node* expr = node->value->dynamic_init->expression;
  if (!node_has_side_effects(expr)) return;
  overridden_side_effects_ =
      overridden_side_effects_ ? make_comma_node(overridden_side_effects_, expr) : expr;
}

a_targ_size_t an_initializer_tree::place_of(const a_field* field, const a_type* parent) {
  if (is_union_type(parent)) return 0;
  if (!field_places_.count(field)) {
    a_targ_size_t place = 0;
    for (a_field* each_field = first_field(parent); each_field;
         each_field = next_initializable_field(each_field->next)) {
      field_places_[each_field] = place++;
    }
  }
  return field_places_[field];
}

a_constant* an_initializer_tree::to_constant(a_node* node) {
  check_stack();
  if (!node->value) {
    a_constant* aggregate = alloc_constant(ck_aggregate);
    aggregate->type =
        is_incomplete_array_type(node->type) ? array_type_with_bound(node->type, node->members) : node->type;
    if (is_class_struct_union_type(node->type)) {
      append_fields(*aggregate, *node);
    } else {
      append_elements(*aggregate, *node);
    }
    node->value = aggregate;
  }
  // Each list links its own copy.
  return node->is_shared ? alloc_unshared_constant(*node->value) : node->value;
}

void an_initializer_tree::append_elements(a_constant& array, const a_node& node) {
  a_targ_size_t next = 0;
  for (const auto& [index, run] : node.members) {
    if (index != next)
      append_to_aggregate(array, repeated(zero_of(array_element_type(node.type)), index - next));
    append_to_aggregate(array, repeated(to_constant(run.node), run.count));
    next = index + run.count;
  }
}

void an_initializer_tree::append_fields(a_constant& aggregate, const a_node& node) {
  a_field* field = first_field(node.type);
  if (node.union_member && node.union_member != field) {
    a_constant* designator = alloc_constant(ck_designator);
    designator->field = field = node.union_member;
    designator->type = field->type;
    append_to_aggregate(aggregate, designator);
  }
  a_targ_size_t next = 0;
  for (const auto& [place, run] : node.members) {
    for (; next <= place; ++next, field = next_initializable_field(field->next)) {
      append_to_aggregate(aggregate, next == place ? to_constant(run.node) : zero_of(field->type));
    }
  }
}

}  // namespace fe
