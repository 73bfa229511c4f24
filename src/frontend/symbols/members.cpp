// One hash table for the fields of all structs and unions.
#include "frontend/symbols/members.h"

#include "frontend/symbols/hash_table.h"

namespace fe {
namespace {

thread_local a_hash_table<a_symbol> member_table;

// The table is never walked, so no order depends on the type's address.
uint32_t hash_of_member(const a_type* class_type, const a_symbol_header* name) {
  return name->hash_value + static_cast<uint32_t>(reinterpret_cast<uintptr_t>(class_type));
}

}  // namespace

void add_to_member_table(a_symbol* field) {
  if (!find_in_member_table(field->member_of, field->header))
    member_table.insert(hash_of_member(field->member_of, field->header), field);
}

a_symbol* find_in_member_table(const a_type* class_type, const a_symbol_header* name) {
  return member_table.find(hash_of_member(class_type, name), [=](const a_symbol& field) {
    return field.member_of == class_type && field.header == name;
  });
}

}  // namespace fe
