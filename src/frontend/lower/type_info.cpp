// Makes the descriptions as constants. The library's functions read them, so their form is fixed.
#include "frontend/lower/type_info.h"

#include <deque>
#include <map>
#include <vector>

#include "frontend/classes/member_functions.h"
#include "frontend/classes/virtual_functions.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/il_text/il_text.h"
#include "frontend/lower/lowered_types.h"
#include "frontend/lower/temporaries.h"
#include "frontend/lower/virtual_tables.h"
#include "frontend/mangle/mangle.h"
#include "frontend/types/compare.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// The bits of a base's flags.
constexpr int bf_virtual = 1, bf_last = 2, bf_public = 4, bf_direct = 16;

// Builds the constants that describe types to the library, for exceptions, `dynamic_cast` and
// `typeid`. A request for a description returns its variable at once and queues the type; the
// value is made later by `define_type_infos`. Describing a class requests its bases, which may
// queue further types, so the queue takes the place of recursion. The two lowering functions
// replace their node by an expression that uses such variables. Requests have to come before the
// final run over the queue, or their variables stay without a value.
struct a_type_info_type {
  a_type* type = nullptr;
  a_type* base_type = nullptr;  // of an entry for a base class
};

// Both structs are made at the first call and kept for the run. Their fields fix the order in
// which `define` and `bases_of` append values.
const a_type_info_type& type_info_type() {
  auto& info = run_state<a_type_info_type>();
  if (info.type) return info;
  a_type* any = make_pointer_type(void_type());
  info.type = make_lowered_struct("__type_info", {{"__vptr", any}, {"name", any}, {"id", any}, {"bc", any}});
  info.base_type = make_lowered_struct(
      "__base_class_spec",
      {{"tinfo", any}, {"offset", integer_type(ik_short)}, {"flags", integer_type(ik_unsigned_char)}});
  return info;
}

struct the_type_infos {
  std::map<const a_type*, a_variable*> by_type;
  std::vector<const a_type*> derived_types;  // with records; each may have been made several times
  // Types whose variable exists but has no value yet, in the order of the requests.
  std::deque<const a_type*> undefined;
};

a_constant* null_pointer() {
  a_constant null;
  make_zero_of_proper_type(make_pointer_type(void_type()), null);
  return alloc_unshared_constant(null);
}

// Addresses in the records are all typed `void*`, to fit their fields.
a_constant* address(a_variable* variable) {
  a_constant address;
  set_variable_address_constant(variable, address, true);
  address.type = make_pointer_type(void_type());
  return alloc_unshared_constant(address);
}

a_constant* number(a_targ_ptrdiff_t value, an_integer_kind kind) {
  a_constant constant;
  set_integer_constant(constant, value, kind);
  return alloc_unshared_constant(constant);
}

a_constant* bases_of(const a_type* type) {
  // What isn't a class, or has no bases, gets a null pointer for its list.
  if (!is_class_struct_union_type(type) || !type->class_type_supplement->base_classes) return null_pointer();
  const a_base_class* first = type->class_type_supplement->base_classes;
  a_variable* list = make_static_array(type_info_type().base_type, list_length(first));
  for (const a_base_class* base : each(first)) {
    a_constant* entry = alloc_constant(ck_aggregate);
    entry->type = type_info_type().base_type;
    // Only the address of the base's variable is needed, so it doesn't matter that its value may
    // still be queued.
    append_to_aggregate(*entry, address(type_info_for(base->type)));
    append_to_aggregate(*entry, table_entry_number(base->field->offset, type));
    // No count is stored with the list, so the flag on the last entry marks its end. A last,
    // public base that isn't virtual gets 16 + 2 + 4 = 22; a public virtual one with another
    // behind it gets 16 + 1 + 4 = 21.
    append_to_aggregate(*entry,
                        number(bf_direct | (base->is_virtual ? bf_virtual : 0) | (base->next ? 0 : bf_last) |
                                   (base->access == an_access::as_public ? bf_public : 0),
                               ik_unsigned_char));
    append_to_aggregate(*list->initializer.constant, entry);
  }
  return address(list);
}

// The field holds a pointer, so the string needs a variable whose address can be taken.
a_constant* text(const std::string& value) {
  a_constant* string = make_string_constant(value);
  a_variable* variable = make_variable(string->type, sc_static, il_header.primary_scope);
  variable->lowering_generated = true;
  variable->init_kind = initk_static;
  variable->initializer.constant = string;
  return address(variable);
}

// Units that are linked have their own descriptions of a type, but they share this object. A local class is
// known to one unit only.
a_constant* identity_of(const a_type* type, const std::string& name) {
  if ((is_class_struct_union_type(type) && !class_has_linkage(type)) || is_known_to_unit_only(type))
    return null_pointer();
  // Only the address matters, so a zeroed `char` will do. The merged linkage makes the units share
  // one object, which a static variable couldn't.
  a_variable* identity = make_variable(integer_type(ik_char), sc_unspecified, il_header.primary_scope);
  identity->source_corresp.name = copy_string("__TID_" + name);
  identity->source_corresp.name_linkage = nlk_merged;
  identity->source_corresp.referenced = identity->lowering_generated = true;
  identity->init_kind = initk_zero;
  return address(identity);
}

void define(const a_type* type, a_variable* info) {
  const std::string name = mangled_type(type);
  info->source_corresp.name = copy_string("__T_" + name);
  info->init_kind = initk_static;
  a_constant* value = info->initializer.constant = alloc_constant(ck_aggregate);
  value->type = info->type;
  // The values follow the fields of `__type_info`: `__vptr`, `name`, `id`, `bc`.
  append_to_aggregate(*value, null_pointer());
  append_to_aggregate(*value, text(form_type(type)));
  append_to_aggregate(*value, identity_of(type, name));
  append_to_aggregate(*value, bases_of(type));
}

}  // namespace

a_variable* type_info_for(const a_type* type) {
  the_type_infos& infos = run_state<the_type_infos>();
  type = canonical_entry(f_skip_typerefs(type));
  // A reference into the map, so the assignments below fill the entry. It stays valid through
  // other insertions, as a `std::map` doesn't move its elements.
  a_variable*& info = infos.by_type[type];
  if (info) return info;
  if (!is_class_struct_union_type(type)) {
    // Two separate records for `int*` must lead to one description, so types other than classes
    // are also compared by structure. A match is stored under the new key too, which spares the
    // search next time.
    for (const a_type* known : infos.derived_types)
      if (f_identical_types(known, type)) return info = infos.by_type[known];
    infos.derived_types.push_back(type);
  }
  info = make_variable(type_info_type().type, sc_static, il_header.primary_scope);
  info->lowering_generated = true;
  // The variable is already in the map, so further requests find it and the type is queued only
  // once.
  infos.undefined.push_back(type);
  return info;
}

// The library walks the object's bases. A null pointer stays null.
void lower_dynamic_cast(an_expr_node* node) {
  a_type* any = make_pointer_type(void_type());
  const a_type* target = type_pointed_to(node->type);
  const a_type* source = type_pointed_to(node->operands->type);
  const bool is_reference = node->operation.kind == eok_ref_dynamic_cast;
  an_expr_sequence steps;
  // The operand is used for the test, the table and an argument, but may be evaluated only once.
  a_variable* pointer = steps.save(node->operands);
  const an_object_table object = table_of_object(var_rvalue_expr(pointer));
  an_expr_node* null = node_for_integer_constant(0, targ_size_t_int_kind);
  // A cast to `void*` has no class to look for, and passes null in place of a description. The
  // null is copied because the original node goes into the last operand below, and a node can
  // stand in one place only.
  an_expr_node* wanted = is_void_type(target) ? add_cast(copy_expr_tree(null), any)
                                              : add_cast(var_addr_expr(type_info_for(target)), any);
  // Finding the table reads through the pointer, so the call stands in the branch that is taken
  // when the pointer isn't null. References have a function of their own, as their failure can't
  // be reported by a null result.
  an_expr_node* call = runtime_call(
      is_reference ? "__dynamic_cast_ref" : "__dynamic_cast", any,
      {add_cast(object.place, any), add_cast(object.table, any), wanted,
       add_cast(var_rvalue_expr(pointer), any), add_cast(var_addr_expr(type_info_for(source)), any)});
  overwrite_node(
      node, steps.yield(make_operator_node(
                eok_question, node->type,
                chain({var_rvalue_expr(pointer), add_cast(call, node->type), add_cast(null, node->type)}))));
}

// The table of an object with virtual functions leads to the description.
void lower_typeid(an_expr_node* node) {
  const a_typeid_operand& operand = *node->typeid_operand;
  a_type* pointer_type = make_pointer_type(node->type);
  an_expr_sequence steps;
  an_expr_node* info = nullptr;
  if (operand.expr) {
    a_type* any = make_pointer_type(void_type());
    // The operand is evaluated once and its address kept, as both the test and the table need it.
    a_variable* object = steps.save(add_address_of_to_node(operand.expr));
    an_expr_node* table = add_cast(table_of_object(var_rvalue_expr(object)).table, any);
    an_expr_node* null = add_cast(node_for_integer_constant(0, targ_size_t_int_kind), any);
    // A null address passes a null table on, instead of reading the table through it.
    info =
        runtime_call("__get_typeid", any,
                     {make_operator_node(eok_question, any, chain({var_rvalue_expr(object), table, null}))});
  } else {
    // The type is known at compile time, so there are no steps, and `yield` returns the address
    // alone.
    info = var_addr_expr(type_info_for(operand.type));
  }
  an_expr_node* result = add_indirection_to_node(steps.yield(add_cast(info, pointer_type)));
  // The surrounding expression was built for the old node, so the new one must agree on being an
  // lvalue.
  result->is_lvalue = node->is_lvalue;
  overwrite_node(node, result);
}

// Defining a type may append others, so the end is tested anew each time. For a class D with a
// base B the queue goes from [D] to [D, B] and then [B]. The front is removed only after its
// definition, which still uses it; appending to a deque leaves references to its elements valid.
void define_type_infos() {
  the_type_infos& infos = run_state<the_type_infos>();
  for (; !infos.undefined.empty(); infos.undefined.pop_front())
    define(infos.undefined.front(), infos.by_type[infos.undefined.front()]);
}

}  // namespace fe
