// One hash table for the members of all scopes.
#include "frontend/symbols/members.h"

#include "frontend/symbols/hash_table.h"

namespace fe {
namespace {

thread_local a_hash_table<a_symbol> member_table;

// The table is never walked, so no order depends on the scope's address.
uint32_t hash_of_member(const a_scope* scope, const a_symbol_header* name) {
  return name->hash_value + static_cast<uint32_t>(reinterpret_cast<uintptr_t>(scope));
}

}  // namespace

void add_to_member_table(a_symbol* member) {
  if (!find_in_member_table(member->member_of, member->header, member->is_tag()))
    member_table.insert(hash_of_member(member->member_of, member->header), member);
}

void replace_in_member_table(const a_symbol* member, a_symbol* successor) {
  member_table.replace(hash_of_member(member->member_of, member->header), member, successor);
}

a_symbol* find_in_member_table(const a_scope* scope, const a_symbol_header* name, bool is_tag) {
  return member_table.find(hash_of_member(scope, name), [=](const a_symbol& member) {
    return member.member_of == scope && member.header == name && member.is_tag() == is_tag &&
           !member.invisible;
  });
}

}  // namespace fe
