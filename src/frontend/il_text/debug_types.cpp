// Describes types in words, typeref by typeref.
#include "frontend/host/memory.h"
#include "frontend/il_text/debug_display.h"
#include "frontend/il_text/il_text.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Spells out a type from the outside in, each layer adding its words before those of the type it
// is made of. db_type chooses by kind, and typerefs are a layer of their own instead of being
// skipped. Pointers, arrays, routines, typerefs and fields pass their inner types to
// db_abbreviated_type, which gives a struct or union by name alone. That is what ends the
// recursion for a struct with a pointer to itself.
std::string routine_text(const a_type& type) {
  const a_routine_type_supplement& info = *type.routine_type_supplement;
  std::string text = info.prototyped ? "function(" : "function(<unprototyped>";
  for (const a_param_type* param : each(info.param_type_list))
    text += db_abbreviated_type(param->type) + (param->next ? ", " : "");
  return text + (info.has_ellipsis ? ", ..." : "") + ") returning " + db_abbreviated_type(type.return_type);
}

std::string typeref_text(const a_type& type) {
  // A typeref may have qualifiers and no name, so the parts are independent: a const one around
  // int reads "const typeref int".
  std::string text = type.qualifiers ? form_type_qualifier(type.qualifiers) + " typeref " : "typeref ";
  if (type.source_corresp.name) text += '"' + form_name(type.source_corresp) + "\" ";
  if (type.is_typeof) text += "__typeof__ ";
  if (type.alignment_set_explicitly) text += "aligned(" + std::to_string(type.alignment) + ") ";
  return text + db_abbreviated_type(type.typeref_type);
}

std::string field_text(const a_field& field) {
  std::string text = "\n  field \"" + form_name(field.source_corresp) +
                     "\", type = " + db_abbreviated_type(field.type) +
                     ", offset = " + std::to_string(field.offset);
  // A bit-field's place is its byte offset plus the bits left over: offset 4, remainder 3 and five
  // bits give "offset = 4+3, size = 5 bits".
  if (field.is_bit_field)
    text += '+' + std::to_string(field.offset_bit_remainder) + ", size = " + std::to_string(field.bit_size) +
            (field.bit_size == 1 ? " bit" : " bits");
  return text;
}

std::string class_text(const a_type& type) {
  // An incomplete type returns early, before its fields, size and alignment are read.
  if (type.incomplete) return form_type(&type) + " (undefined)";
  std::string text = form_type(&type) + " {";
  for (const a_field* field : each(type.field_list)) text += field_text(*field);
  return text + "\n} : size = " + std::to_string(type.size) +
         ", alignment = " + std::to_string(type.alignment);
}

}  // namespace

std::string db_abbreviated_type(const a_type* type) {
  // Tested before the kind is read, so a missing inner type shows as "<null>", while db_type given
  // null itself says "<null pointer>".
  if (!type) return "<null>";
  return type->kind == tk_struct || type->kind == tk_union ? form_type(type) : db_type(type);
}

std::string db_type(const a_type* type) {
  // Long chains of pointers, arrays and typerefs recurse once or twice per layer.
  check_stack();
  if (!type) return "<null pointer>";
  switch (type->kind) {
    case tk_pointer:
      return (type->is_rvalue_reference ? "rvalue ref to "
              : type->is_reference      ? "ref to "
                                        : "ptr to ") +
             db_abbreviated_type(type->type_pointed_to);
    case tk_routine:
      return routine_text(*type);
    case tk_array:
      return "array [" + std::to_string(type->number_of_elements) + "] of " +
             db_abbreviated_type(type->element_type);
    case tk_vector:
      return "vector of " + db_type(type->element_type) +
             " (size = " + std::to_string(type->number_of_elements) + " )";
    case tk_typeref:
      return typeref_text(*type);
    case tk_struct:
    case tk_union:
      return class_text(*type);
    default:
      return form_type(type);
  }
}

}  // namespace fe
