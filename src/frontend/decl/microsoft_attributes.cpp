// Scans the lists, with one table for the names.
#include "frontend/decl/microsoft_attributes.h"

#include <algorithm>
#include <iterator>
#include <unordered_map>
#include <vector>

#include "frontend/decl/attribute_handlers.h"
#include "frontend/decl/declarations.h"
#include "frontend/expr/operators.h"
#include "frontend/host/characters.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/constants.h"
#include "frontend/lex/lexer.h"
#include "frontend/lex/token_stream.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// A name that may stand only at certain declarations. `targets` is a union of `mt_` bits, so
// `range` with mt_parameter | mt_member_function holds 64 + 32 = 96.
struct a_known_attribute {
  std::string_view name;
  unsigned targets;
};

constexpr a_known_attribute attributes_with_targets[] = {
    {"defaultbind", mt_member_function},
    {"displaybind", mt_member_function},
    {"immediatebind", mt_member_function},
    {"requestedit", mt_member_function},
    {"propget", mt_function | mt_member_function},
    {"propput", mt_function | mt_member_function},
    {"propputref", mt_function | mt_member_function},
    {"range", mt_parameter | mt_member_function},
    {"rdx", mt_data_member},
    {"progid", mt_class | mt_struct},
    {"vi_progid", mt_class | mt_struct},
    {"registration_script", mt_class | mt_struct},
    {"requires_category", mt_class | mt_struct},
    {"uuid", mt_class | mt_struct | mt_interface},
};

// They may stand anywhere.
constexpr std::string_view other_attributes[] = {
    "aggregatable",
    "aggregates",
    "appobject",
    "as_expression",
    "as_string",
    "async_uuid",
    "attribute",
    "bindable",
    "call_as",
    "case",
    "coclass",
    "com_interface_entry",
    "control",
    "cpp_quote",
    "custom",
    "db_accessor",
    "db_column",
    "db_command",
    "db_param",
    "db_source",
    "db_table",
    "default",
    "defaultcollelem",
    "default_value",
    "defaultvalue",
    "defaultvtable",
    "dispinterface",
    "dual",
    "emitidl",
    "entry",
    "event_receiver",
    "event_source",
    "export",
    "first_is",
    "helpcontext",
    "helpfile",
    "help_string",
    "helpstring",
    "helpstringcontext",
    "helpstringdll",
    "hidden",
    "hook",
    "id",
    "idl_module",
    "idl_quote",
    "iid_is",
    "implements",
    "implements_category",
    "import",
    "importidl",
    "importlib",
    "in",
    "include",
    "includelib",
    "last_is",
    "lcid",
    "length_is",
    "library_block",
    "licensed",
    "local",
    "max_is",
    "module",
    "ms_union",
    "multi_value",
    "no_injected_text",
    "nonbrowsable",
    "noncreatable",
    "nonextensible",
    "notify_atlprov",
    "odl",
    "object",
    "oleautomation",
    "optional",
    "out",
    "perfmon",
    "perf_counter",
    "perf_object",
    "pointer_default",
    "pragma",
    "process_early",
    "ptr",
    "provider",
    "public",
    "readonly",
    "ref",
    "repeatable",
    "request_handler",
    "requires_value",
    "restricted",
    "retval",
    "satype",
    "SA_FormatString",
    "SA_InvalidCheck",
    "SA_Post",
    "SA_Pre",
    "SA_PostBound",
    "SA_PostRange",
    "SA_PreBound",
    "SA_PreRange",
    "SA_Success",
    "source_annotation_attribute",
    "size_is",
    "soap_handler",
    "soap_header",
    "soap_method",
    "soap_namespace",
    "source",
    "string",
    "support_error_info",
    "switch_type",
    "switch_is",
    "synchronize",
    "tag_name",
    "threading",
    "transmit_as",
    "uidefault",
    "unhook",
    "unique",
    "usage",
    "usesgetlasterror",
    "v1_alttype",
    "v1_early",
    "v1_enum",
    "v1_name",
    "vararg",
    "version",
    "wire_marshal",
};
// The same words as the `SA_` names above without that prefix. targets_of accepts them in C++
// only; in C they are reported as unrecognized.
constexpr std::string_view other_cplusplus_attributes[] = {
    "FormatString", "InvalidCheck", "Post",     "Pre",     "PostBound",
    "PostRange",    "PreBound",     "PreRange", "Success",
};

// One scanned attribute that has not yet met its declaration. Its arguments are not kept, except
// the GUID of an unqualified `uuid` in C++.
struct a_microsoft_attribute {
  std::string name;
  a_source_position position;
  // A qualified name is never looked up, so it keeps this value and suits every declaration.
  unsigned targets = mt_any;
  std::string uuid;
};

struct the_microsoft_attributes {
  // any_microsoft_attributes mirrors whether this is non-empty, so whoever fills or empties it
  // must update the flag too.
  std::vector<a_microsoft_attribute> waiting;
  // Keyed by the address of the type, so two type objects have separate entries. The first GUID
  // recorded for a type stays.
  std::unordered_map<const a_type*, std::string> uuids;
};

the_microsoft_attributes& state() { return run_state<the_microsoft_attributes>(); }

template <class Names>
bool has_name(const Names& names, std::string_view name) {
  return std::find(std::begin(names), std::end(names), name) != std::end(names);
}

// mt_none for an unknown name.
unsigned targets_of(std::string_view name) {
  if (has_name(other_attributes, name) || (is_cplusplus() && has_name(other_cplusplus_attributes, name)))
    return mt_any;
  // In C `uuid` falls through to mt_none, and scan_attribute then treats it like any unknown name.
  for (const a_known_attribute& known : attributes_with_targets)
    if (known.name == name && (is_cplusplus() || name != "uuid")) return known.targets;
  return mt_none;
}

// Stops in front of the comma or bracket that ends the attribute, without consuming it, because
// the loop in scan_microsoft_attributes decides by that token whether another attribute follows.
void skip_to_end_of_attribute() {
  int depth = 0;
  while (curr_token != tok_end_of_source &&
         (depth > 0 || (curr_token != tok_comma && curr_token != tok_rbracket))) {
    // Each comparison counts as 0 or 1, so an opening token adds one and a closing one subtracts
    // one. In `custom(a, b), in` the first comma is met at depth 1 and passed, the second at depth
    // 0 and ends the loop.
    depth += (curr_token == tok_lparen || curr_token == tok_lbracket) -
             (curr_token == tok_rparen || curr_token == tok_rbracket);
    get_token();
  }
}

// "12345678-..."   or   __uuidof ( class )
std::string scan_uuid_value() {
  std::string guid;
  if (curr_token == tok_uuidof) {
    get_token();
    return scan_uuidof_operand();
  }
  if (curr_token == tok_string_literal && is_ordinary_string_constant(const_for_curr_token))
    guid = guid_in(const_for_curr_token.value);
  // A wrong kind of token and a string that is no GUID both end here with one diagnostic. The skip
  // also runs over the closing parenthesis of `uuid("x")`, so the caller may find itself at the
  // bracket already.
  if (guid.empty()) {
    diagnostic(ec_invalid_ms_attr_uuid_value, "uuid");
    skip_to_end_of_attribute();
  } else {
    get_token();
  }
  return guid;
}

// = value   or   ( [uuid =] value )
std::string scan_uuid_argument() {
  if (loop_token(tok_assign)) return scan_uuid_value();
  std::string guid;
  const a_stop_token parenthesis(tok_rparen);
  if (!loop_token(tok_lparen) || curr_token == tok_rparen) {
    diagnostic(ec_exp_ms_attr_arg_list, "uuid");
  } else if (curr_token == tok_identifier && next_token() == tok_assign &&
             !curr_token_is_identifier_string("uuid")) {
    diagnostic(ec_invalid_ms_attr_name, "uuid", locator_for_curr_id.header->text());
  } else {
    // Only `uuid =` gets this far, as another name before `=` was rejected above. The two calls
    // step over the name and the sign.
    if (curr_token == tok_identifier && next_token() == tok_assign) {
      get_token();
      get_token();
    }
    guid = scan_uuid_value();
    if (curr_token == tok_comma) diagnostic(ec_too_many_ms_attr_args);
  }
  // After an error or a surplus argument this moves on to the end of the arguments. It also stops
  // at the bracket, which must be left for the end of the list, and so the parenthesis behind the
  // loop is optional.
  while (curr_token != tok_rparen && curr_token != tok_rbracket && curr_token != tok_end_of_source)
    get_token();
  loop_token(tok_rparen);
  return guid;
}

// Keywords count as names because several attributes are spelled like one, such as `default`,
// `case`, `export` and `public`.
bool curr_token_is_word() { return curr_token == tok_identifier || is_keyword_token(curr_token); }

// [prefix :] name [= value | ( arguments )]
void scan_attribute() {
  if (curr_token_is_word() && next_token() == tok_colon) {
    get_token();
    get_token();
  }
  a_microsoft_attribute attribute;
  attribute.position = pos_curr_token;
  if (!curr_token_is_word() && curr_token != tok_colon_colon) {
    diagnostic(ec_exp_attribute_name);
    return skip_to_end_of_attribute();
  }
  attribute.name = curr_token_text;
  // Covers `::a`, `a::b` and `a<`. Such a name belongs to no table here, so it is neither looked
  // up nor reported, and its arguments are skipped.
  const bool is_qualified =
      curr_token == tok_colon_colon || next_token() == tok_colon_colon || next_token() == tok_lt;
  if (!is_qualified) {
    attribute.targets = targets_of(attribute.name);
    if (attribute.targets == mt_none) {
      diagnostic(ec_unrecognized_ms_attr);
      // The name has been reported once; with mt_any, apply_microsoft_attributes won't complain
      // about its place as well.
      attribute.targets = mt_any;
    }
  }
  get_token();
  if (attribute.name == "uuid" && is_cplusplus() && !is_qualified) {
    attribute.uuid = scan_uuid_argument();
    // Without a GUID the attribute has nothing to record, so it does not wait for a declaration.
    if (attribute.uuid.empty()) return;
  } else {
    skip_to_end_of_attribute();
  }
  state().waiting.push_back(std::move(attribute));
}

}  // namespace

// Takes adjacent lists, as in `[a][b, c]`, in one call and appends their attributes to those
// already waiting.
void scan_microsoft_attributes() {
  while (curr_token == tok_lbracket) {
    const a_stop_token bracket(tok_rbracket), comma(tok_comma);
    // Must be set before the next token is read, since that may already belong to the first
    // attribute. The old value returns at the end of each list.
    const a_scoped_value with_guids(guids_are_tokens, true);
    get_token();
    do scan_attribute();
    while (loop_token(tok_comma));
    required_token(tok_rbracket, ec_exp_rbracket);
  }
  any_microsoft_attributes = !state().waiting.empty();
}

// Those of the function wait for the end of its declarator.
void scan_microsoft_attributes_of_parameter() {
  // Set aside so that applying to the parameter takes only the parameter's own. Otherwise a
  // `propget` of the function, with targets 256 + 32, would be reported as misplaced at
  // mt_parameter.
  std::vector<a_microsoft_attribute> of_function = std::exchange(state().waiting, {});
  scan_microsoft_attributes();
  apply_microsoft_attributes(mt_parameter);
  state().waiting = std::move(of_function);
  // Applying has cleared the flag, so it is derived again from the restored list.
  any_microsoft_attributes = !state().waiting.empty();
}

void apply_microsoft_attributes(unsigned target, const a_type* type) {
  if (!any_microsoft_attributes) return;
  any_microsoft_attributes = false;
  // The list is emptied before the loop, and all its attributes are used up, whether or not they
  // suit the target.
  for (const a_microsoft_attribute& attribute : std::exchange(state().waiting, {})) {
    // `uuid` has targets 2 + 4 + 16 = 22. At a class, 22 & (2 | 2048) is 2 and it fits; at a
    // union, 22 & (8 | 2048) is 0 and it is reported.
    if (!(attribute.targets & (target | mt_any)))
      pos_diagnostic(ec_invalid_use_of_ms_attr, attribute.position, attribute.name);
    else if (type && !attribute.uuid.empty())
      record_uuid(type, attribute.uuid, attribute.position);
  }
}

void drop_microsoft_attributes(bool is_standalone) {
  if (!any_microsoft_attributes) return;
  // No entry of the table includes mt_standalone, so each attribute with restricted targets is
  // reported here, while the others pass.
  if (is_standalone) return apply_microsoft_attributes(mt_standalone);
  // One diagnostic at the first attribute speaks for the whole list. front() relies on the flag
  // being set only while something waits.
  pos_diagnostic(ec_ms_attr_not_allowed, state().waiting.front().position);
  state().waiting.clear();
  any_microsoft_attributes = false;
}

std::string guid_in(std::string_view text) {
  constexpr std::string_view form = "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx";
  if (!text.empty() && text.front() == '{') {
    // A lone "{" returns here too, because its last character is not "}". The length below is
    // therefore at least 2 and the subtraction can't wrap.
    if (text.back() != '}') return {};
    text = text.substr(1, text.size() - 2);
  }
  if (text.size() != form.size()) return {};
  std::string guid;
  for (size_t i = 0; i < form.size(); ++i) {
    if (form[i] == 'x' ? !is_hex_digit(text[i]) : text[i] != '-') return {};
    // Lower case lets record_uuid compare GUIDs as plain text, however they were written.
    guid += to_lower(text[i]);
  }
  return guid;
}

void record_uuid(const a_type* type, const std::string& guid, a_source_position position) {
  // emplace leaves an existing entry alone and returns it, so `recorded` is the first GUID given
  // to the type. Repeating the same one is silent; a different one is reported and not stored.
  const std::string& recorded = state().uuids.emplace(type, guid).first->second;
  if (recorded != guid) pos_diagnostic(ec_decl_modifiers_incompatible_with_previous_decl, position);
}

// The GUID goes into the same table as that of the bracketed form, so the two must agree on a
// type. The attribute must have an argument, which is dereferenced at once.
void apply_uuid(an_attribute_use& use) {
  const an_attribute_arg& argument = *use.attribute.arguments;
  const std::string guid = guid_in(use.string());
  if (guid.empty()) return pos_diagnostic(ec_bad_uuid_string, argument.position);
  if (is_enum_type(use.type()) && !is_cplusplus())
    return use.reject(es_discretionary_error, ec_wrong_entity_for_attribute, use.attribute.name);
  record_uuid(use.type(), guid, use.attribute.position);
}

std::string uuid_of(const a_type* type) {
  // Looks up without inserting: an empty entry left behind would make a later record_uuid report a
  // conflict.
  const auto found = state().uuids.find(type);
  return found == state().uuids.end() ? std::string() : found->second;
}

}  // namespace fe
