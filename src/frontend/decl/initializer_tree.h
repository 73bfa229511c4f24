// The value of an aggregate while its initializer list is scanned.
//
// Designators may come in any order and override each other, so the members lie in a sparse tree, in runs of
// equal elements. When the list ends, the tree becomes a constant whose members stand in their order.
#pragma once

#include <deque>
#include <map>
#include <optional>
#include <unordered_map>
#include <vector>

#include "frontend/il/il_def.h"

namespace fe {

// One step from an aggregate to a member or, with a range designator, to several.
struct a_member_step {
  a_type* aggregate;
  a_field* field = nullptr;  // of a struct or union
  a_targ_size_t first = 0;   // the index of an element
  a_targ_size_t last = 0;
};
using a_member_path = std::vector<a_member_step>;

class an_initializer_tree {
 public:
  struct a_node;

  // A constant of any type, or a ck_dynamic_init.
  a_node* leaf(a_constant* value);
  a_node* empty_aggregate(a_type* type);

  // Puts `value` where the path leads from `root`, in place of what was there.
  void store(a_node*& root, const a_member_path& path, a_node* value);

  // An array without a bound gets the one that its elements need. The tree mustn't change afterwards.
  a_constant* to_constant(a_node* node);

  bool has_dynamic_member() const { return has_dynamic_member_; }
  // What overridden initializers would have done besides giving a value, or null.
  an_expr_node* overridden_side_effects() const { return overridden_side_effects_; }

  struct a_run {
    a_targ_size_t count;
    a_node* node;
  };
  using a_member_map = std::map<a_targ_size_t, a_run>;

  struct a_node {
    explicit a_node(a_type* type) : type(type) {}

    a_type* type;
    a_constant* value = nullptr;  // of a leaf; of any node once it has been made a constant
    a_member_map members;         // by index, or by the field's place in its struct
    a_field* union_member = nullptr;
    bool is_shared = false;  // by several runs, so it is copied before it is changed
  };

 private:
  void store(a_node*& slot, const a_member_path& path, size_t depth, a_node* value);
  a_node* opened(a_node* node, a_type* type);
  void explode_string(a_node& node, const a_constant& string);
  void explode_aggregate(a_node& node, const a_constant& aggregate);
  void discard(const a_node* node);
  a_targ_size_t place_of(const a_field* field, const a_type* parent);

  void append_elements(a_constant& array, const a_node& node);
  void append_fields(a_constant& aggregate, const a_node& node);

  // Most initializers are one value. An empty deque has memory already.
  std::optional<a_node> first_node_;
  std::optional<std::deque<a_node>> further_nodes_;
  std::unordered_map<const a_field*, a_targ_size_t> field_places_;
  an_expr_node* overridden_side_effects_ = nullptr;
  bool has_dynamic_member_ = false;
};

// A member of an aggregate that is computed at run time.
a_constant* make_dynamic_member(an_expr_node* expr);

}  // namespace fe
