// Microsoft's `__uuidof`: the GUID that a class was declared with, as an object of the program's own `_GUID`.
#include "frontend/decl/declarations.h"
#include "frontend/decl/microsoft_attributes.h"
#include "frontend/decl/own_declarations.h"
#include "frontend/decl/parse_state.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operators.h"
#include "frontend/host/memory.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/template.h"
#include "frontend/types/folding.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

constexpr const char* nil_uuid = "00000000-0000-0000-0000-000000000000";

// That of the type, or of the only argument of its template that has one.
std::string find_uuid(const a_type* type) {
  check_stack();
  type = f_skip_typerefs(skip_array_types(type));
  if (is_ptr_or_ref_type(type)) type = f_skip_typerefs(type_pointed_to(type));
  std::string uuid = uuid_of(type);
  const a_template_instance* instance =
      is_class_struct_union_type(type) ? type->class_type_supplement->instance : nullptr;
  if (!uuid.empty() || !instance) return uuid;
  for (const a_template_arg& argument : instance->arguments) {
    const std::string other = !argument.is_pack && argument.kind == tpk_type ? find_uuid(argument.type) : "";
    if (!other.empty() && !uuid.empty()) return {};
    uuid += other;
  }
  return uuid;
}

// "_GUID name = {0x12345678, 0x1234, 0x1234, {0x12, ...}};"
std::string definition_of(const std::string& name, const std::string& uuid) {
  const auto number = [&](size_t start, size_t digits) { return "0x" + uuid.substr(start, digits); };
  std::string text = (is_opencl() ? "__constant _GUID " : "_GUID ") + name + " = {" + number(0, 8) + ", " +
                     number(9, 4) + ", " + number(14, 4) + ", {";
  for (const size_t start : {19, 21, 24, 26, 28, 30, 32, 34}) text += number(start, 2) + ", ";
  return text + "}};";
}

}  // namespace

// Behind the keyword: ( type-name )  or  ( expression ). Empty after an error.
std::string scan_uuidof_operand() {
  const a_source_position position = pos_curr_token;
  const a_stop_token parenthesis(tok_rparen);
  required_token(tok_lparen, ec_exp_lparen);
  std::string uuid;
  bool is_valid = true;
  if (is_type_name_start()) {
    const a_type* type = type_name();
    is_valid = !is_error_type(type);
    uuid = find_uuid(type);
  } else {
    an_operand operand = in_expr_context(ek_sizeof, [] { return scan_expr_full(prec_comma); });
    is_valid = !operand.is_error();
    uuid = is_valid && operand.is_constant() && is_null_pointer_constant(operand.constant)
               ? nil_uuid
               : find_uuid(operand.type);
  }
  close_parenthesis();
  if (is_valid && uuid.empty()) pos_diagnostic(ec_uuidof_requires_uuid_class_type, position);
  return uuid;
}

an_operand scan_uuidof_operator() {
  const a_source_position position = pos_curr_token;
  const bool is_allowed = check_address_is_allowed(position);
  get_token();
  const std::string uuid = scan_uuidof_operand();
  if (uuid.empty() || !is_allowed) return make_error_operand();
  std::string name = "__uuid_" + uuid;
  for (char& c : name)
    if (c == '-') c = '_';
  a_locator locator = make_locator(name, position);
  if (!file_scope_id_lookup(locator)) {
    scan_own_declarations(definition_of(name, uuid), position);
    locator.symbol = nullptr;
    if (!file_scope_id_lookup(locator)) return make_error_operand();
  }
  return operand_for_symbol(locator.symbol);
}

}  // namespace fe
