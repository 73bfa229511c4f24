// Sets and compares constants, and keeps the table through which equal ones are shared.
#include "frontend/il/constants.h"

#include <cmath>
#include <cstring>
#include <functional>
#include <string_view>
#include <tuple>

#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/hash_table.h"
#include "frontend/types/compare.h"
#include "frontend/types/floats.h"
#include "frontend/types/integers.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Fills constant records in place, compares them and enters them into the IL. A setter first
// clears the record for its kind and then stores type and value, so a caller can set the same
// record again. Entering a shareable constant hashes it and searches this table, one per thread,
// for an interchangeable record before a copy is made. Two degrees of equality are in use:
// eq_constants asks for compatible types and equal values, while sharing also asks for the same
// history, such as casts and spelling.
thread_local a_hash_table<a_constant> shareable_constants;

// The common start of the four address setters. It must run before the caller stores the entity,
// because it clears the record. The type becomes a pointer to object_type.
void set_address_constant(a_constant& constant, an_address_base_kind kind, a_type* object_type) {
  clear_constant(constant, ck_address);
  constant.address.kind = kind;
  constant.type = make_pointer_type(object_type);
}

std::string_view bytes_of(const a_constant& string) { return {string.value, string.length}; }

// The lists are equal if both end together. With three members against two, b runs out first and
// the pointers differ; two empty lists are equal. An aggregate {1} thus differs from {1, 0},
// although missing members are zero. Nested aggregates recurse, hence the stack check.
bool same_members(const a_constant* a, const a_constant* b) {
  check_stack();
  for (; a && b; a = a->next, b = b->next)
    if (!eq_constants(*a, *b)) return false;
  return a == b;
}

// Of two constants of one kind.
bool same_value(const a_constant& a, const a_constant& b) {
  switch (a.kind) {
    case ck_error:
      return true;
    case ck_integer:
      return a.integer_value == b.integer_value;
    case ck_string:
      return bytes_of(a) == bytes_of(b);
    case ck_float:
    case ck_imaginary:
      // The operator == wouldn't do: it takes 0.0 and -0.0 as equal and a NaN as different from
      // itself.
      return fp_same_representation(a.float_value, b.float_value);
    case ck_complex:
      return fp_same_representation(a.complex_value->real, b.complex_value->real) &&
             fp_same_representation(a.complex_value->imag, b.complex_value->imag);
    case ck_address:
      // Entities are compared by identity. The addresses of two string constants with the same
      // text are equal only if both point to one string record.
      return addressed_entity(a) == addressed_entity(b) && a.address.offset == b.address.offset;
    case ck_dynamic_init:
      return a.dynamic_init == b.dynamic_init;
    case ck_aggregate:
      return same_members(a.first_constant, b.first_constant);
    case ck_init_repeat:
      return a.count == b.count && same_members(a.constant, b.constant);
    case ck_designator:
      return a.field == b.field;
    case ck_ptr_to_member:
      return a.member_address->field == b.member_address->field &&
             a.member_address->routine == b.member_address->routine &&
             a.member_address->offset == b.member_address->offset;
    case ck_template_param:
      return std::strcmp(a.template_param->text, b.template_param->text) == 0;
  }
  return false;
}

// The tuple holds references into the constant, so it is meant for a comparison on the spot and
// mustn't outlive the record.
auto history_of(const a_constant& c) {
  return std::tie(c.character_kind, c.implicit_cast, c.explicit_cast_applied, c.non_arithmetic,
                  c.is_simple_zero, c.from_undefined_preproc_id);
}

// Whether one record can stand for both. The types of long strings aren't unique.
bool interchangeable_constants(const a_constant& a, const a_constant& b) {
  return a.kind == b.kind && history_of(a) == history_of(b) &&
         (a.type == b.type || (a.kind == ck_string && f_identical_types(a.type, b.type))) && same_value(a, b);
}

// The hash takes in nothing of the value of the remaining kinds, and aggregates chain their
// members. A kind added here needs its value in hash_constant too.
bool is_shareable(const a_constant& constant) {
  return constant.kind == ck_integer || constant.kind == ck_float || constant.kind == ck_string ||
         constant.kind == ck_address;
}

// Interchangeable constants must get equal hashes. Strings hash their bytes alone, because two of
// them may match with different type records. Narrowing to double may give two long doubles one
// hash; the comparison after the lookup tells them apart, as it does for constants that differ in
// history.
uint32_t hash_constant(const a_constant& constant) {
  if (constant.kind == ck_string) return std::hash<std::string_view>()(bytes_of(constant));
  const double real = static_cast<double>(constant.float_value);
  const uint64_t words[] = {constant.integer_value, std::hash<double>()(real),
                            reinterpret_cast<uintptr_t>(addressed_entity(constant)),
                            static_cast<uint64_t>(constant.address.offset),
                            reinterpret_cast<uintptr_t>(constant.type)};
  return std::hash<std::string_view>()({reinterpret_cast<const char*>(words), sizeof words});
}

}  // namespace

void set_integer_constant(a_constant& constant, an_integer_value value, an_integer_kind kind) {
  set_integer_constant(constant, value, integer_type(kind));
}

void set_integer_constant(a_constant& constant, an_integer_value value, a_type* type) {
  // The bits are taken as signed here: a value with all bits set becomes -1.0, not
  // 18446744073709551615.
  if (is_real_floating_type(type)) return set_float_constant(constant, static_cast<int64_t>(value), type);
  const bool is_integer = is_integral_type(type);
  clear_constant(constant, ck_integer);
  constant.type = type;
  // A pointer type has no integer kind, so its value is wrapped to that of the target's size_t.
  // The cast mark keeps is_zero_constant from taking a null pointer for an arithmetic zero.
  constant.implicit_cast = !is_integer;
  constant.integer_value =
      wrap_to_integer_kind(value, is_integer ? f_skip_typerefs(type)->int_kind : targ_size_t_int_kind);
}

void set_float_constant(a_constant& constant, long double value, a_type* type) {
  clear_constant(constant, is_imaginary_type(type) ? ck_imaginary : ck_float);
  constant.type = type;
  constant.float_value = fp_change_kind(value, f_skip_typerefs(type)->float_kind).value;
}

void set_error_constant(a_constant& constant) {
  clear_constant(constant, ck_error);
  constant.type = error_type();
}

// Cases that return leave the type to the setter they call; those that break get it at the end. A
// type without a zero here, such as a routine type, yields the error constant.
void make_zero_of_proper_type(a_type* type, a_constant& constant) {
  switch (kind_of(type)) {
    case tk_integer:
    case tk_pointer:
    case tk_nullptr:
      return set_integer_constant(constant, 0, type);
    case tk_float:
    case tk_imaginary:
      return set_float_constant(constant, 0, type);
    case tk_complex:
      clear_constant(constant, ck_complex);
      break;
    case tk_ptr_to_member:
      clear_constant(constant, ck_ptr_to_member);
      // A new record has neither field nor routine, which makes it the null pointer to member.
      constant.member_address = new_il<a_member_address>();
      break;
    case tk_array:
    case tk_struct:
    case tk_union:
    case tk_vector:
      clear_constant(constant, ck_aggregate);
      break;
    default:
      return set_error_constant(constant);
  }
  constant.type = type;
}

void set_constant_address_constant(a_constant* target, a_constant& constant) {
  set_address_constant(constant, abk_constant, target->type);
  constant.address.constant = target;
}

void set_variable_address_constant(a_variable* variable, a_constant& constant, bool mark_taken) {
  set_address_constant(constant, abk_variable, variable->type);
  constant.address.variable = variable;
  if (mark_taken) set_variable_address_taken(variable);
}

void set_routine_address_constant(a_routine* routine, a_constant& constant, bool mark_taken) {
  set_address_constant(constant, abk_routine, routine->type);
  constant.address.routine = routine;
  if (mark_taken) routine->address_taken = true;
}

void set_label_address_constant(a_label* label, a_constant& constant) {
  set_address_constant(constant, abk_label, void_type());
  constant.address.label = label;
  label->address_taken = true;
}

void append_to_aggregate(a_constant& aggregate, a_constant* member) {
  (aggregate.last_constant ? aggregate.last_constant->next : aggregate.first_constant) = member;
  aggregate.last_constant = member;
  // Cuts the member off from any list it was in; otherwise the rest of that list would join the
  // aggregate beyond last_constant.
  member->next = nullptr;
}

a_targ_ptrdiff_t member_address_value(const a_member_address& member) {
  // One is added so that a member at offset 0 differs from null. A field at 4 in a class at 8
  // gives 13, a field at 0 without displacement gives 1, and no field gives 0.
  return member.field ? member.offset + static_cast<a_targ_ptrdiff_t>(member.field->offset) + 1 : 0;
}

const void* addressed_entity(const a_constant& constant) {
  if (constant.kind != ck_address) return nullptr;
  switch (constant.address.kind) {
    case abk_routine:
      return constant.address.routine;
    case abk_variable:
      return constant.address.variable;
    case abk_constant:
      return constant.address.constant;
    case abk_label:
      return constant.address.label;
  }
  return nullptr;
}

bool is_address_of_string_constant(const a_constant& constant) {
  // The kind of base is tested before the pointer is read, because the bases share a union.
  return constant.kind == ck_address && constant.address.kind == abk_constant &&
         constant.address.constant->kind == ck_string;
}

bool is_zero_constant(const a_constant& constant) {
  switch (constant.kind) {
    case ck_integer:
      // The 0 that make_zero_of_proper_type gives for a pointer type has implicit_cast set and so
      // isn't a zero here. Floats have no such test, and -0.0 counts as zero.
      return !constant.implicit_cast && constant.integer_value == 0;
    case ck_float:
    case ck_imaginary:
      return constant.float_value == 0;
    case ck_complex:
      return constant.complex_value->real == 0 && constant.complex_value->imag == 0;
    default:
      return false;
  }
}

bool eq_constants(const a_constant& a, const a_constant& b) {
  if (a.kind != b.kind) return false;
  const bool types_agree =
      a.type && b.type ? f_types_are_compatible(a.type, b.type, TCF_IGNORE_QUALIFIERS) : a.type == b.type;
  return types_agree && same_value(a, b);
}

a_constant* alloc_shareable_constant(const a_constant& constant) {
  // Other kinds get a record of their own at each call, so equal values may have different
  // addresses.
  if (!is_shareable(constant)) return alloc_unshared_constant(constant);
  const uint32_t hash = hash_constant(constant);
  a_constant* shared = shareable_constants.find(
      hash, [&](const a_constant& other) { return interchangeable_constants(constant, other); });
  if (!shared) {
    // The table gets the copy in the IL, not the caller's record, which may be gone when the next
    // search compares with it.
    shared = alloc_unshared_constant(constant);
    shareable_constants.insert(hash, shared);
  }
  return shared;
}

a_constant* alloc_unshared_constant(const a_constant& constant) {
  a_constant* copy = new_il(constant);
  // The source may be an enumerator or a member still in its chain, which the copy must not lead
  // into.
  copy->next = nullptr;
  break_source_corresp(copy->source_corresp);
  return copy;
}

a_constant* alloc_error_constant() {
  auto* constant = new_il<a_constant>();
  set_error_constant(*constant);
  return constant;
}

a_constant* make_string_constant(std::string_view text) {
  a_constant* string = alloc_constant(ck_string);
  // The terminator counts: "abc" gives an array of 4 chars and length 4, and comparisons cover all
  // 4 bytes.
  string->type = make_array_type(integer_type(ik_char), text.size() + 1);
  string->length = text.size() + 1;
  string->value = copy_string(text);
  return string;
}

}  // namespace fe
