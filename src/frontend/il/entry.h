// What all IL entries share: their kinds, source positions, and the head of every declared entity.
#pragma once

#include <cstddef>
#include <cstdint>

namespace fe {

struct a_symbol;

struct a_constant;
struct a_dynamic_init;
struct a_field;
struct a_label;
struct a_namespace;
struct a_routine;
struct a_scope;
struct a_statement;
struct a_type;
struct a_variable;
struct an_asm_entry;
struct an_attribute;
struct an_expr_node;

using a_targ_size_t = uint64_t;
using a_targ_ptrdiff_t = int64_t;
using an_alignment = uint32_t;
using a_seq_number = uint32_t;  // counts the lines of all files, from 1
using a_line_number = uint64_t;
using a_column_number = uint32_t;
using a_scope_number = int64_t;

// Stands beside a pointer that can lead to entries of several kinds.
enum an_il_entry_kind : uint8_t {
  iek_none,
  iek_constant,
  iek_param_type,
  iek_type,
  iek_variable,
  iek_field,
  iek_routine,
  iek_label,
  iek_statement,
  iek_asm_entry,
  iek_namespace,
};

struct a_source_position {
  a_seq_number seq = 0;  // 0: no position
  a_column_number column = 0;
};
inline bool operator==(a_source_position a, a_source_position b) {
  return a.seq == b.seq && a.column == b.column;
}
inline bool operator!=(a_source_position a, a_source_position b) { return !(a == b); }

struct a_source_range {
  a_source_position start;
  a_source_position end;
};

inline constexpr a_source_position null_source_position{};

enum a_name_linkage_kind : uint8_t {
  nlk_none,
  nlk_internal,
  nlk_external,   // in C++, with C's language linkage
  nlk_cplusplus,  // external, under a mangled name
  nlk_merged,     // the same, and the equal definitions of several units become one when they are linked
};

// The head of every entry that a declaration introduces.
struct a_source_correspondence {
  a_symbol* symbol = nullptr;  // dead when the back end runs
  void* canonical =
      nullptr;  // of those that several sources declare alike, the one that stands for all; null: itself
  const char* name = nullptr;  // null: unnamed
  const char* unmangled_name_or_mangled_encoding = nullptr;
  a_scope* parent_scope = nullptr;
  a_routine* enclosing_routine = nullptr;
  an_attribute* attributes = nullptr;
  a_source_position decl_position;
  a_name_linkage_kind name_linkage = nlk_none;
  bool referenced = true;
  bool needed = false;  // the back end must see it
  bool is_local_to_function = false;
  bool is_class_member = false;
  bool has_unmangled_name = false;  // `name` is mangled; messages show the other one
  bool has_generated_name = false;  // the front end made the name up
  bool is_deprecated = false;
};

// A type, variable, field, routine or namespace, as all sources of the run know it.
template <class Entity>
Entity* canonical_entry(Entity* entity) {
  void* canonical = entity->source_corresp.canonical;
  return canonical ? static_cast<Entity*>(canonical) : entity;
}

struct an_il_entity_list_entry {
  an_il_entity_list_entry* next = nullptr;
  an_il_entry_kind kind = iek_none;
  void* entity = nullptr;
};

// The entries of a list that is linked through `next`: `for (a_field* field : each(type->field_list))`.
// The loop's body may unlink the entry that it looks at; what it puts directly behind it is passed over.
template <class Entry>
class each {
 public:
  explicit each(Entry* first) : current_(first), next_(first ? first->next : nullptr) {}

  each begin() const { return *this; }
  std::nullptr_t end() const { return nullptr; }
  bool operator!=(std::nullptr_t) const { return current_ != nullptr; }
  Entry* operator*() const { return current_; }
  void operator++() { *this = each(next_); }

 private:
  Entry* current_;
  Entry* next_;
};

template <class Entry>
size_t list_length(const Entry* first) {
  size_t length = 0;
  for (; first; first = first->next) ++length;
  return length;
}

}  // namespace fe
