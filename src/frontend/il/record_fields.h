// The fields of every kind of record, each with its name and what it holds. The display of the IL and the
// walk over it read this one list.
#pragma once

#include <initializer_list>
#include <string_view>
#include <utility>
#include <variant>

#include "frontend/il/il_def.h"
#include "frontend/il/template_records.h"

namespace fe {

// A record that others can point to. Supplements, blocks and the like are parts of their owner.
using a_record =
    std::variant<const a_source_file*, const a_constant*, const a_param_type*, const a_type*,
                 const a_variable*, const a_field*, const an_exception_type*, const a_routine*,
                 const a_label*, const an_expr_node*, const a_switch_case_entry*, const a_handler*,
                 const a_statement*, const a_scope*, const a_namespace*, const a_dynamic_init*,
                 const a_base_class*, const a_class_type_supplement*, const a_constructor_init*,
                 const an_asm_entry*, const an_asm_operand*, const a_named_register_list*, const a_lambda*,
                 const a_lambda_capture*, const an_attribute*, const an_attribute_arg*, const an_il_template*,
                 const an_il_template_decl*, const an_il_template_parameter*>;

a_record record_of(const an_il_entity_list_entry& entry);  // null for a template
const void* address_of(const a_record& record);
std::string_view record_kind_name(const a_record& record);

// Is told the fields of a record in their order, and overrides what it cares for. Those that mostly say
// nothing, such as a flag that isn't set, are left out.
class a_field_reader {
 public:
  virtual void heading(const char* /*name*/) {}  // the fields behind it are parts of this one
  virtual void flag(const char* /*name*/, bool) {}
  virtual void number(const char* /*name*/, uint64_t) {}
  virtual void signed_number(const char* /*name*/, int64_t) {}
  virtual void word(const char* /*name*/, std::string_view /*enumerator*/) {}
  virtual void text(const char* /*name*/, const char* /*kind*/, std::string_view) {}
  virtual void qualifiers(const char* /*name*/, a_type_qualifier_set) {}
  virtual void position(const char* /*name*/, a_source_position) {}
  virtual void value(const char* /*name*/, const a_constant&) {}

  // A pointer to another record, perhaps null.
  virtual void reference(const char* /*name*/, const a_record&) {}
  // A record that belongs to this one. Its reference, or that of the first of its list, came before it.
  virtual void child(const a_record&) {}

  void flags(std::initializer_list<std::pair<const char*, bool>> all) {
    for (const auto& [name, is_set] : all)
      if (is_set) flag(name, true);
  }
  void positive(const char* name, uint64_t value) {
    if (value) number(name, value);
  }
  template <class Record>
  void reference_if_any(const char* name, const Record* record) {
    if (record) reference(name, record);
  }
  template <class Record>
  void owned(const char* name, const Record* record) {
    reference(name, record);
    if (record) child(record);
  }
  template <class Record>
  void owned_if_any(const char* name, const Record* record) {
    if (record) owned(name, record);
  }
  template <class Record>
  void list(const char* name, const Record* first) {
    reference(name, first);
    for (const Record* record : each(first)) child(record);
  }
  template <class Record>
  void list_if_any(const char* name, const Record* first) {
    if (first) list(name, first);
  }

 protected:
  ~a_field_reader() = default;
};

void read_fields(const a_record& record, a_field_reader& fields);

// A function's body is a region of its own, behind that of the file scope, which has number 1.
inline int64_t region_number(const a_scope& scope) { return scope.number + 1; }

}  // namespace fe
