// Uses of names whose kind isn't known yet.
//
// When a name is scanned nobody knows whether it will be read, modified or have its address taken. The
// reference travels with its operand and reaches the symbol table when the subexpression is finished.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

struct a_symbol;
struct an_operand;

struct a_ref_entry {
  unsigned kind;  // the symbol table's reference kinds
  a_symbol* symbol;
  a_source_position position;
  const a_type* naming_class;  // by way of which a member was named, or null
  a_ref_entry* next;
  a_ref_entry* also;  // the other variable of `c ? a : b`, which is used in the same way
};

struct a_ref_entry_list {
  a_ref_entry* head = nullptr;
  a_ref_entry* last = nullptr;
};

// A pending reference of the current context, or null when the reference could be recorded at once.
a_ref_entry* ref_entry(a_symbol* symbol, a_source_position position);

void reading_lvalue(an_operand& operand);
void modifying_lvalue(an_operand& operand, bool also_read);
void taking_address_of_lvalue(an_operand& operand);
void change_operand_refs_to_error(an_operand& operand);
// For an operand that may designate the objects of both.
a_ref_entry* join_ref_entries(a_ref_entry* first, a_ref_entry* second);

// Records and frees the pending references behind `mark` (all, when it is null), except `kept`.
void flush_ref_entries_except(a_ref_entry* mark, a_ref_entry* kept);

}  // namespace fe
