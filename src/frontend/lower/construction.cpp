// Constructors and destructors are functions that take the object's address first. A lowered constructor
// returns that address, and a lowered destructor takes an `int` behind it.
#include "frontend/lower/construction.h"

#include "frontend/classes/object_spaces.h"
#include "frontend/classes/virtual_functions.h"
#include "frontend/driver/settings.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lower/array_loops.h"
#include "frontend/lower/exceptions.h"
#include "frontend/lower/init_lower.h"
#include "frontend/lower/inline_copy.h"
#include "frontend/lower/member_functions.h"
#include "frontend/lower/objects.h"
#include "frontend/lower/temporaries.h"
#include "frontend/lower/virtual_tables.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/compare.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// The zero is made after the operands were lowered, so a null pointer to a member function has to
// be lowered here, or it would keep its old form.
an_expr_node* zero_of(a_type* type) {
  a_constant zero;
  make_zero_of_proper_type(rvalue_type(type), zero);
  lower_member_function_constant(zero);
  return alloc_node_for_constant(zero);
}

// Those of a class with virtual bases are also told whether the object is a part of another.
bool is_told_of_completeness(const a_routine* routine) {
  // A destructor is told whatever its class, because the same argument also says whether to free
  // the storage. complete_special_member_signatures() asks this function too, so that calls and
  // signatures agree on the extra `int`.
  return special_kind_of(routine) == sfk_destructor ||
         (special_kind_of(routine) == sfk_constructor &&
          has_virtual_bases(f_skip_typerefs(f_skip_typerefs(routine->type)->object_type)));
}

// The operands are the callee, the object's address, the written arguments and, if the constructor
// wants it, the completeness flag. `target` is copied and may be used again, but `arguments` is
// linked in as it is.
an_expr_node* constructor_call(an_expr_node* target, a_routine* constructor, an_expr_node* arguments,
                               bool is_base = false) {
  an_expr_node* callee = function_rvalue_expr(constructor);
  callee->next = add_address_of_to_node(copy_expr_tree(target));
  callee->next->next = arguments;
  if (is_told_of_completeness(constructor)) {
    // The search starts at the address, so that the flag also finds its place if there are no
    // arguments: S(a, b) gives &x, a, b, 2 and S() gives &x, 2.
    an_expr_node* last = callee->next;
    while (last->next) last = last->next;
    // With 0, the constructor of a base leaves the virtual bases to the complete object's
    // constructor.
    last->next = is_base ? node_for_integer_constant(0, ik_int) : complete_object_argument();
  }
  return make_operator_node(eok_call, void_type(), callee);
}

// An array that is copied gives an element to each of the new array's elements.
an_expr_node* arguments_for_element(an_expr_node* arguments, const an_expr_node* array, a_variable* index) {
  // Only an array with the same innermost element type counts as the source of a copy, whatever
  // its qualifiers. Other arguments go to the constructor of each element unchanged.
  const bool is_copy = arguments && is_array_type(arguments->type) &&
                       f_identical_types(skip_array_types(arguments->type), skip_array_types(array->type),
                                         TCF_IGNORE_QUALIFIERS);
  if (!is_copy) return arguments;
  an_expr_node* element = element_at(first_element_address(arguments), index);
  an_expr_node* address = add_address_of_to_node(element);
  // Only the first argument is replaced, so that b[i] is built from a[i]. Those behind it stay.
  address->next = arguments->next;
  return address;
}

an_expr_node* construction(an_expr_node* target, const an_object_init& object) {
  if (!is_array_type(target->type))
    return constructor_call(target, object.constructor, object.arguments, object.is_base);
  // One index serves the loop, the guard, and the source of a copy, so all of them speak of the
  // same element.
  a_variable* index = make_lowered_temporary(integer_type(targ_size_t_int_kind));
  an_expr_node* first = first_element_address(target);
  // The temporaries in the arguments are taken out before the step is built, since they are made
  // anew for each element and have to end with it, not behind the loop.
  const std::vector<a_dynamic_init*> temporaries = take_temporaries_of_arguments(&object);
  an_element_guard guard(first, index, object.destructor, temporaries);
  an_expr_node* step = constructor_call(element_at(first, index), object.constructor,
                                        arguments_for_element(object.arguments, target, index));
  step = guard.end_element(end_temporaries_behind(step, temporaries));
  // Nested arrays are run through as one row: an S[2][3] takes a single loop over 6 elements.
  return guard.around(loop_over_elements(index, innermost_elements_in(target->type), false, step));
}

// An object that a function returns is built in its place, as a copy of the bits would move it.
an_expr_node* assignment_to_new(an_expr_node* target, an_expr_node* value) {
  // In C, and for what isn't a class, a plain assignment will do. For classes in C++ the target is
  // handed down to whatever makes the value, so that no temporary comes between them.
  if (is_class_struct_union_type(target->type) && is_cplusplus()) {
    if (value->kind == enk_temp_init) {
      an_expr_node* construction = initialization_of(target, *value->dynamic_init);
      // Callers put the result into larger expressions, so they get an empty one instead of null
      // if there is nothing to do.
      return construction ? construction : discarded(nullptr);
    }
    if (is_operation(value, eok_question)) {
      an_expr_node* condition = value->operands;
      // Both branches are fetched before chain() links the nodes anew.
      an_expr_node* if_false = condition->next->next;
      an_expr_node* if_true = condition->next;
      // `S x = c ? f() : S(1)` becomes `c ? (x = f()) : (construct x from 1)`, so only the chosen
      // branch touches x. One branch gets a copy of the target, as a node can't stand in two
      // places.
      return make_operator_node(
          eok_question, void_type(),
          chain({condition, discarded(assignment_to_new(copy_expr_tree(target), if_true)),
                 discarded(assignment_to_new(target, if_false))}));
    }
    if (is_operation(value, eok_comma)) {
      // Only the last operand gives the value: (g(), S(1)) still calls g() first and then builds
      // the target from 1.
      an_expr_node* last = value->operands->next;
      return make_comma_node(value->operands, assignment_to_new(target, last));
    }
  }
  an_expr_node* assignment = make_assignment_expr(target, value);
  // Tells this apart from an assignment to an object that already lives.
  assignment->operation.initializes = is_cplusplus();
  return assignment;
}

// The node is copied, so that the one that designates the source object remains an lvalue.
an_expr_node* value_of_object(an_expr_node* object) {
  an_expr_node* value = copy_node(object);
  value->is_lvalue = false;
  value->type = rvalue_type(value->type);
  return value;
}

// Null means that there is nothing to assign. initialization_of() may still put zeroing in front.
an_expr_node* initial_assignment(an_expr_node* target, a_dynamic_init& init) {
  switch (init.kind) {
    case dik_none:
      return nullptr;
    case dik_zero:
      return assignment_to_new(target, zero_of(target->type));
    case dik_constant:
      return assignment_to_new(target, alloc_node_for_allocated_constant(init.constant));
    case dik_expression:
      return assignment_to_new(target, init.expression);
    case dik_nonconstant_aggregate:
      return aggregate_initialization(target, init);
    case dik_constructor:
      return construction(target, *init.object);
    case dik_bitwise_copy:
      return assignment_to_new(target, value_of_object(init.expression));
  }
  return nullptr;
}

}  // namespace

// Bit 1 stands for the virtual bases, and bit 0 for the storage.
an_expr_node* complete_object_argument(bool frees_storage) {
  // This gives 2, or 3 if the storage is to be freed. A base is told 0 instead, so a test for
  // nonzero is enough to learn whether the virtual bases are to be handled.
  return node_for_integer_constant(frees_storage ? 3 : 2, ik_int);
}

// What runs is, in this order, the zeroing, the preparation and the constructor or assignment. It
// is put together from the back, and each part that isn't needed is left out.
an_expr_node* initialization_of(an_expr_node* target, a_dynamic_init& init) {
  an_expr_node* rest = initial_assignment(copy_expr_tree(target), init);
  // The preparation is copied because the separate life of a virtual base can hold the same tree.
  if (rest && init.object && init.object->preparation && init.kind == dik_constructor)
    rest = make_comma_node(copy_expr_tree(init.object->preparation), rest);
  if (!init.object || !init.object->value_initialization) return rest;
  // Value initialisation clears the whole object first, so the constructor must come behind it, or
  // its work would be wiped out.
  an_expr_node* zeroing = assignment_to_new(copy_expr_tree(target), zero_of(target->type));
  return rest ? make_comma_node(zeroing, rest) : zeroing;
}

// A destructor that is a member function is called for each innermost element. Any other function
// gets the address of the whole array, once.
an_expr_node* destruction_of(an_expr_node* target, a_routine* destructor, bool is_base) {
  if (is_array_type(target->type) && f_skip_typerefs(destructor->type)->object_type) {
    a_variable* index = make_lowered_temporary(integer_type(targ_size_t_int_kind));
    // Elements are destroyed in the reverse order of their construction, hence the other flag than
    // in construction(). They are complete objects, so `is_base` isn't passed on.
    return loop_over_elements(index, innermost_elements_in(target->type), true,
                              destruction_of(element_at(first_element_address(target), index), destructor));
  }
  an_expr_node* callee = function_rvalue_expr(destructor);
  callee->next = add_address_of_to_node(copy_expr_tree(target));
  // Only a real destructor has the `int` parameter. Another function that is run at the end takes
  // the address alone.
  if (special_kind_of(destructor) == sfk_destructor)
    callee->next->next = is_base ? node_for_integer_constant(0, ik_int) : complete_object_argument();
  return make_operator_node(eok_call, void_type(), callee);
}

// The result is an lvalue whose address can be taken. A new temporary is made only if the value
// doesn't already sit in a variable that lowering made.
an_expr_node* object_of_value(an_expr_node* value) {
  if (value->is_lvalue) return value;
  if (value->kind == enk_variable && value->variable->lowering_generated)
    return var_lvalue_expr(value->variable);
  // The temporary is filled inside the last operand, so for (a, v) the operand a is still
  // evaluated before v.
  if (is_operation(value, eok_comma))
    return make_comma_node(value->operands, object_of_value(value->operands->next));
  a_variable* temporary = make_lowered_temporary(rvalue_type(value->type));
  // The comma fills the temporary and then designates it, so the expression can stand wherever the
  // value stood.
  return make_comma_node(assignment_to_new(var_lvalue_expr(temporary), value), var_lvalue_expr(temporary));
}

// Adds the parameter to the body only. The routine's type gets its `int` in
// complete_special_member_signatures().
static a_variable* add_completeness_parameter(a_scope* body) {
  a_variable* parameter = alloc_variable(sc_auto);
  parameter->type = integer_type(ik_int);
  parameter->is_parameter = parameter->lowering_generated = true;
  add_to_parameters_list(parameter, body);
  return parameter;
}

namespace {

a_statement* block_with_members(const a_scope* body) {
  // In a function try block the members belong inside the `try`, or its handlers would miss
  // exceptions from their initialisation. An ordinary `try` that happens to come first isn't
  // marked as one, and then the body's own block is taken. An empty body has no first statement.
  const a_statement* first = body->assoc_block->statements;
  a_statement* block = first && first->kind == stmk_try_block ? first->statements : nullptr;
  return block && block->block->is_function_try_block ? block : body->assoc_block;
}

// Of a virtual destructor, which has been told whether to free the object's memory.
bool frees_storage(const a_constructor_init* part) {
  // An entry that names no field, base or place stands for the storage. Callers look for it at the
  // head of the list, which may be empty.
  return part && !part->field && !part->base_class && !part->place;
}

a_variable* add_completeness_parameter_if_any(a_scope* body, const a_type* class_type) {
  // A body that doesn't read the flag gets its parameter later, from
  // complete_special_member_signatures(). The conditions there must match these.
  const bool is_read = has_virtual_bases(class_type) || frees_storage(body->constructor_inits);
  return is_read ? add_completeness_parameter(body) : nullptr;
}

// Puts statements in front of a constructor's or destructor's body.
class a_body_beginning {
 public:
  // The initialisers build on one another: the class type is needed for the argument, and the
  // argument for the tables. The fields must therefore stay declared in this order.
  explicit a_body_beginning(a_scope* body)
      : body_(body),
        link_(&block_with_members(body)->statements),
        class_type_(f_skip_typerefs(type_pointed_to(body->parameters->type))),
        is_constructor_(special_kind_of(body->routine) == sfk_constructor),
        argument_(add_completeness_parameter_if_any(body, class_type_)),
        completeness_(has_virtual_bases(class_type_) ? argument_ : nullptr),
        tables_(var_rvalue_expr(body->parameters), class_type_, completeness_) {}

  // A destructor's first life ends last, so there the tables are set before all.
  void write() {
    // A class with virtual bases needs the tables even if it has no virtual functions.
    const bool has_tables = class_type_->class_type_supplement->any_virtual_functions || completeness_;
    // For a constructor with bases A and B and a member m the order is: find the tables, A, B,
    // point to the tables, m, body. A destructor points to them right after finding them.
    if (has_tables) add(tables_.find_tables(is_constructor_));
    bool is_set = !has_tables;
    for (const a_constructor_init* part : each(body_->constructor_inits)) {
      // The constructor of a base points the object to the base's own tables, so this class's must
      // follow the last base. They must precede the first member, whose initialiser may call
      // virtual functions.
      if (!is_set && (!is_constructor_ || !part->base_class)) is_set = add(tables_.point_to_tables());
      add_initialization(*part);
    }
    // Reached without members, when no entry of the loop has set the tables.
    if (!is_set) add(tables_.point_to_tables());
  }

 private:
  // Returns true even for null, so that write() can note the step as done although it took no
  // statement.
  bool add(a_statement* statement) {
    if (!statement) return true;
    // Generated statements without a position take that of the body.
    if (statement->position.seq == 0)
      statement->position = statement->end_position = body_->assoc_block->position;
    // Inserts before the body's first own statement, then moves the link behind the new one.
    // Adding a and then b in front of s gives a, b, s.
    statement->next = *link_;
    *link_ = statement;
    link_ = &statement->next;
    return true;
  }

  void add_freeing_of_storage(a_routine* deallocation, a_source_position position) {
    const a_param_type* parameter = routine_type_info(deallocation->type)->param_type_list;
    an_expr_node* callee = function_rvalue_expr(deallocation);
    callee->next = add_cast(var_rvalue_expr(body_->parameters), parameter->type);
    // A deallocation function with a second parameter is also told the size of the class.
    if (parameter->next) callee->next->next = size_constant(size_of_type(class_type_));
    // This initialises nothing and only has something to do at its end. As the first life it ends
    // last, when members and bases are already destroyed and the memory is no longer needed.
    a_dynamic_init* life = alloc_dynamic_init(dik_none);
    life->object = alloc_record<an_object_init>();
    life->object->place = add_indirection_to_node(var_rvalue_expr(body_->parameters));
    // Picks out bit 0: an argument of 3 gives 1 and frees the storage, 2 gives 0 and keeps it.
    an_expr_node* is_wanted = make_operator_node(
        eok_and, argument_->type, chain({var_rvalue_expr(argument_), node_for_integer_constant(1, ik_int)}));
    life->object->exit = make_operator_node(
        eok_question, void_type(),
        chain({is_wanted, make_operator_node(eok_call, void_type(), callee), discarded(nullptr)}));
    a_statement* statement = alloc_statement(stmk_init);
    statement->dynamic_init = life;
    statement->position = statement->end_position = position;
    add(statement);
  }

  void add_initialization(const a_constructor_init& part) {
    // The entry for the storage carries the deallocation function in the field for the destructor.
    if (!is_constructor_ && frees_storage(&part))
      return add_freeing_of_storage(part.initializer->object->destructor, part.position);
    a_dynamic_init* init = part.initializer;
    if (!init->object) init->object = alloc_record<an_object_init>();
    an_expr_node* self = var_rvalue_expr(body_->parameters);
    // A part without a place of its own is a field of the object that `this` points to.
    init->object->place = part.place ? part.place : field_lvalue_selection_expr(self, part.field);
    // Makes the calls pass 0, so that the base doesn't handle virtual bases a second time.
    init->object->is_base = part.base_class != nullptr;
    a_statement* statement = alloc_statement(stmk_init);
    statement->dynamic_init = init;
    statement->position = statement->end_position = part.position;
    if (part.base_class) init->object->preparation = tables_.preparation_of_base(part.base_class);
    if (!part.base_class || !part.base_class->is_virtual) return void(add(statement));
    if (!is_constructor_) {
      // A destructor adds the life unconditionally, and the flag decides at its end whether the
      // virtual base is destroyed.
      init->object->is_constructed = completeness_;
      return void(add(statement));
    }
    // A constructor builds a virtual base only if it was told that the object is complete.
    // Otherwise the constructor of the enclosing object has done so already.
    a_statement* when_complete = alloc_statement(stmk_if);
    when_complete->position = when_complete->end_position = part.position;
    when_complete->expr = var_rvalue_expr(completeness_);
    when_complete->then_statement = alloc_statement(stmk_block);
    when_complete->then_statement->statements = statement;
    add(when_complete);
    // The life that began inside the conditional block would not last for the rest of the
    // constructor, so one is added behind it.
    add_life_of_virtual_base(*init->object, part.position);
  }

  // An exception destroys it even though its construction is conditional.
  void add_life_of_virtual_base(an_object_init& base, a_source_position position) {
    if (!base.ends_by_exception_only) return;
    a_dynamic_init* life = alloc_dynamic_init(dik_none);
    life->object = alloc_record<an_object_init>();
    life->object->place = copy_expr_tree(base.place);
    life->object->preparation = base.preparation;
    // The destructor moves to the new life. If both kept it, the base would be destroyed twice.
    life->object->destructor = std::exchange(base.destructor, nullptr);
    // If the base wasn't built here, an exception must not destroy it here either.
    life->object->is_constructed = completeness_;
    life->object->is_base = life->object->ends_by_exception_only = true;
    a_statement* statement = alloc_statement(stmk_init);
    statement->dynamic_init = life;
    statement->position = statement->end_position = position;
    add(statement);
  }

  a_scope* const body_;
  // Where the next statement is to be linked in.
  a_statement** link_;
  const a_type* const class_type_;
  const bool is_constructor_;
  // Null if the body has no use for the flag.
  a_variable* const argument_;
  a_variable* const completeness_;  // the same, if the class has virtual bases
  a_table_setup tables_;
};

}  // namespace

void place_member_initializations(a_scope* body) {
  const a_special_function_kind kind = special_kind_of(body->routine);
  if (kind == sfk_constructor || kind == sfk_destructor) a_body_beginning(body).write();
}

// Must run when the bodies have their member initialisations, because it adds the parameter just
// where place_member_initializations() did without it.
void complete_special_member_signatures() {
  for (a_routine* routine : each(il_header.primary_scope->routines)) {
    const a_special_function_kind kind = special_kind_of(routine);
    a_type* type = f_skip_typerefs(routine->type);
    // Matches the rule that a lowered constructor returns the address it was given.
    if (kind == sfk_constructor) type->return_type = make_pointer_type(type->object_type);
    if (!is_told_of_completeness(routine)) continue;
    add_param_type(type, integer_type(ik_int));
    a_scope* body = routine->assoc_scope;
    // These bodies got the parameter earlier, and a second one would no longer fit the type. A
    // routine that is only declared has no body, and only its type changes.
    const bool has_parameter = has_virtual_bases(f_skip_typerefs(type->object_type)) ||
                               (body && frees_storage(body->constructor_inits));
    if (body && !has_parameter) add_completeness_parameter(body);
  }
}

void skip_temporary(a_dynamic_init& init) {
  // Each turn peels off one temporary, so S(S(1)) takes two and leaves the constructor with the
  // argument 1. A temporary that is used as an lvalue is an object in its own right and stays.
  while (init.kind == dik_expression && init.expression->kind == enk_temp_init &&
         !init.expression->is_lvalue) {
    const a_dynamic_init& inner = *init.expression->dynamic_init;
    // A temporary whose value is used again elsewhere must still be made.
    if (!inner.object || inner.is_reused_value) return;
    // The variable keeps its own record, with what is to happen at the end of its life, and takes
    // over only how the temporary was to be built.
    an_object_init* object = init.object ? init.object : alloc_record<an_object_init>();
    object->constructor = inner.object->constructor;
    object->arguments = inner.object->arguments;
    object->value_initialization = inner.object->value_initialization;
    init.object = object;
    init.kind = inner.kind;
    init.constant = inner.constant;
    init.expression = inner.expression;
  }
}

}  // namespace fe
