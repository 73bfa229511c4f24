// The fields of types, constants and declared entities. One that isn't listed is neither shown nor followed:
// that holds for what only the parser or lowering needs.
#include "frontend/il/field_lists.h"
#include "frontend/symbols/symbol.h"

namespace fe {
namespace {

// Reports the fields of each record to an a_field_reader, in a fixed order. Callers enter through
// read_fields, which picks the `read` overload for the record's type; helpers such as read_header
// and read_template_param serve several overloads. A pointer that is merely mentioned goes out
// through `reference`, while a record that belongs to the current one also goes out through
// `child`. Nothing here descends by itself: the reader decides in `child` whether to call
// read_fields again. The enumerations turn stored values into words by position, so their order
// has to follow that of the enumerators.
constexpr an_enumeration int_kind{
    "**BAD INT KIND**",
    "ik_char ik_signed_char ik_unsigned_char ik_short ik_unsigned_short ik_int ik_unsigned_int "
    "ik_long ik_unsigned_long ik_long_long ik_unsigned_long_long"};
constexpr an_enumeration float_kind{"**BAD FLOAT KIND**", "fk_half fk_float fk_double fk_long_double"};
constexpr an_enumeration character_kind{"**BAD CHARACTER KIND**",
                                        "chk_char chk_wchar_t chk_char16_t chk_char32_t"};
constexpr an_enumeration calling_convention{"**BAD CALLING CONVENTION**",
                                            "<default> __cdecl __stdcall CL_KERNEL_CALL"};
// `none` at position 0 isn't shown, since read_routine_type asks for a word only if arg_pragma
// isn't zero.
constexpr an_enumeration arg_format{"**BAD PRAGMA KIND**", "none __printf_args __scanf_args"};
constexpr an_enumeration access_kind{"**BAD ACCESS SPECIFIER**", "public protected private inaccessible"};
constexpr an_enumeration inheritance_kind{"**BAD INHERITANCE KIND**",
                                          "none ihk_single ihk_multiple ihk_virtual"};
constexpr an_enumeration name_linkage_kind{"**BAD NAME LINKAGE**", "none internal external C++ merged"};
constexpr an_enumeration storage_class{"**BAD STORAGE CLASS**",
                                       "sc_extern sc_static sc_auto sc_unspecified sc_typedef sc_register"};
// Position 0, `evk_unspecified`, is left out by the readers of classes, variables and routines,
// which test the value first. `evk_default` stands last and is shown.
constexpr an_enumeration visibility_kind{"**BAD ELF VISIBILITY KIND**",
                                         "evk_unspecified evk_hidden evk_protected evk_internal evk_default"};
constexpr an_enumeration init_kind{"**BAD INITIALIZATION KIND**",
                                   "initk_none initk_static initk_dynamic initk_zero"};
constexpr an_enumeration stdc_pragma_value{"**BAD PRAGMA VALUE**", "none off on default"};
constexpr an_enumeration constant_kind{
    "**BAD CONSTANT KIND**",
    "ck_error ck_integer ck_string ck_float ck_complex ck_imaginary ck_address ck_dynamic_init "
    "ck_aggregate ck_init_repeat ck_designator ck_ptr_to_member ck_template_param"};
constexpr an_enumeration address_base_kind{"**BAD ADDRESS CONSTANT KIND**",
                                           "abk_routine abk_variable abk_constant abk_label"};
constexpr an_enumeration scope_kind{
    "**BAD SCOPE KIND**",
    "sck_file sck_func_prototype sck_block sck_class_struct_union sck_pragma sck_function "
    "sck_namespace sck_enum"};
constexpr an_enumeration attribute_location{
    "** BAD LOCATION **",
    "al_implicit al_prefix al_tag_name al_post_tag_definition al_specifier al_declarator_id "
    "al_post_ptr_or_ref al_postfix"};
constexpr an_enumeration template_kind{
    "**BAD TEMPLATE KIND**",
    "templk_none templk_class templk_function templk_member_function templk_static_data_member "
    "templk_member_class templk_template_template_param"};
constexpr an_enumeration template_param_kind{"**BAD KIND**", "tpk_error tpk_type tpk_nontype tpk_template"};
constexpr an_enumeration attribute_arg_kind{"** BAD KIND **", "aak_empty aak_token aak_constant aak_type"};

// Checks that the last name sits at the value of the last enumerator: ck_template_param has to be
// 12, as 12 names stand before it, and sck_enum 7. A name dropped or added in between stops the
// build, but two names that trade places don't.
static_assert(constant_kind(ck_template_param) == "ck_template_param" && scope_kind(sck_enum) == "sck_enum");
// The second half relies on ik_none lying outside the list, so that looking it up gives the `bad`
// text instead of a real kind.
static_assert(type_kind(tk_unknown) == "tk_unknown" && int_kind(ik_none) == int_kind.bad);

// By a_based_type_kind.
constexpr const char* based_type_labels[] = {"  qualified", "  reference", "  pointer", "  rvalue reference",
                                             "  ptr_to_member"};

// Shared start of the records that have a source_corresp. The two leading blanks in the names set
// these fields under the heading, apart from the record's own fields that follow.
void read_header(a_field_reader& fields, const a_source_correspondence& record) {
  fields.heading("source_corresp");
  read_text(fields, "  name", record.name, "id-name");
  read_text(fields, "  unmangled_name_or_mangled_encoding", record.unmangled_name_or_mangled_encoding,
            "id-name");
  fields.position("  decl_position", record.decl_position);
  fields.flags({{"  is_class_member", record.is_class_member}});
  // The access is kept in the symbol, not in the record, so it can be told only for a class member
  // that has a symbol.
  if (record.is_class_member && record.symbol)
    fields.word("  access", access_kind(size_t(record.symbol->access)));
  // The scope and the routine around an entity are references, not children. They lead upwards,
  // and a reader that descended here would go from an entity back into what contains it.
  fields.reference("  parent_scope", record.parent_scope);
  fields.reference("  enclosing_routine", record.enclosing_routine);
  // `flag` reports these two even when they are false, so their absence can be seen; `flags` drops
  // whatever isn't set.
  fields.flag("  referenced", record.referenced);
  fields.flag("  needed", record.needed);
  fields.flags({{"  is_local_to_function", record.is_local_to_function}});
  // Linkage is told only for an entity that has a name.
  if (record.name) fields.word("  name_linkage", name_linkage_kind(record.name_linkage));
  fields.flags({{"  has_unmangled_name", record.has_unmangled_name},
                {"  has_generated_name", record.has_generated_name},
                {"is_deprecated", record.is_deprecated}});
  fields.list_if_any("  attributes", record.attributes);
}

// FIELD supplies a field's name and its value together, which is why one argument fills two
// parameters here and in the pairs given to `flags`.
void read(const a_source_file& record, a_field_reader& fields) {
  read_text(fields, FIELD(file_name));
  fields.flags({{FIELD(is_include_file)}, {FIELD(from_system_include_dir)}});
}

// Used for constants, for types and for array bounds that depend on a template parameter. The
// depth goes out as a signed number, the position as an unsigned one.
void read_template_param(a_field_reader& fields, const a_template_param_type& record) {
  fields.flags({{FIELD(is_pack)}});
  fields.number("coordinates.position", record.coordinates.position);
  fields.signed_number("coordinates.depth", record.coordinates.depth);
  read_text(fields, FIELD(text));
}

// Reads an address as a base plus an offset; address.kind decides which member of the base is
// read. Only a constant base is owned and so passed on as a child. Routines, variables and labels
// are entities with a place of their own and are just referred to.
void read_address(a_field_reader& fields, const a_constant& record) {
  fields.word("address.kind", address_base_kind(record.address.kind));
  switch (record.address.kind) {
    case abk_routine:
      fields.reference(FIELD(address.routine));
      break;
    case abk_variable:
      fields.reference(FIELD(address.variable));
      break;
    case abk_constant:
      fields.owned(FIELD(address.constant));
      break;
    case abk_label:
      fields.reference(FIELD(address.label));
      break;
  }
  // Applies to all four kinds of base, and is signed so that an address ahead of its base keeps
  // its minus sign.
  fields.signed_number(FIELD(address.offset));
}

void read(const a_constant& record, a_field_reader& fields) {
  read_header(fields, record.source_corresp);
  // `next` is a reference here and in the other records, because `list` on the owner already
  // passes each element to `child`. If it were owned, a descending reader would meet the elements
  // again: in a list of A, B and C it would reach B twice and C three times.
  fields.reference(FIELD(next));
  fields.owned(FIELD(type));
  fields.flags({{FIELD(implicit_cast)},
                {FIELD(explicit_cast_applied)},
                {FIELD(non_arithmetic)},
                {FIELD(is_simple_zero)},
                {FIELD(from_undefined_preproc_id)}});
  fields.word("kind", constant_kind(record.kind));
  switch (record.kind) {
    case ck_error:
      break;
    case ck_integer:
      // The whole constant goes along, not just a number, so that the reader can consult its kind
      // and type when it renders the value. Float, imaginary and complex constants do the same.
      fields.value("integer_value", record);
      break;
    case ck_string:
      // chk_char is 0, so a plain string gets no word, and a wchar_t, char16_t or char32_t string
      // does.
      if (record.character_kind) fields.word("character_kind", character_kind(record.character_kind));
      // Reported ahead of the text on purpose: the view passed next has size 0 and carries just
      // the pointer. A reader that wants the characters has to keep this number until `text`
      // arrives, and can't take the size from the view.
      fields.number(FIELD(length));
      fields.text("value", "string-text", {record.value, 0});  // `length` tells where it ends
      break;
    case ck_float:
    case ck_imaginary:
      fields.value("float_value", record);
      break;
    case ck_complex:
      fields.value("complex_value", record);
      break;
    case ck_address:
      read_address(fields, record);
      break;
    case ck_dynamic_init:
      fields.owned(FIELD(dynamic_init));
      break;
    case ck_aggregate:
      fields.list(FIELD(first_constant));
      // A plain reference, since the last constant is already a child as the end of the list
      // above.
      fields.reference(FIELD(last_constant));
      break;
    case ck_init_repeat:
      // The repeated constant is passed on once, together with its count, and not once for each
      // repetition.
      fields.owned(FIELD(constant));
      fields.number(FIELD(count));
      break;
    case ck_designator:
      fields.reference(FIELD(field));
      break;
    case ck_ptr_to_member:
      // A non-null `routine` is what makes this a pointer to a member function. With a data member
      // the flag is false and `field` is named; if both pointers are null, just the false flag and
      // the offset are told. member_address itself must not be null for this kind.
      fields.flag("is_function_ptr", record.member_address->routine);
      fields.reference_if_any("routine", record.member_address->routine);
      fields.reference_if_any("field", record.member_address->field);
      fields.signed_number("offset", record.member_address->offset);
      break;
    case ck_template_param:
      // A constant of this kind must have its template_param set, as it is dereferenced without a
      // test.
      read_template_param(fields, *record.template_param);
      break;
  }
}

void read(const a_param_type& record, a_field_reader& fields) {
  fields.reference(FIELD(next));
  // Both types are owned, so if the two pointers are equal, the reader gets the same record as a
  // child twice and has to cope with that.
  fields.owned(FIELD(type));
  fields.owned(FIELD(declared_type));
  read_text(fields, FIELD(name), "id-name");
  // The supplement is optional. Of a default argument only its presence is told; the argument
  // itself isn't handed to the reader.
  if (record.supplement)
    fields.flags({{"has_default_arg", record.supplement->default_argument},
                  {"is_parameter_pack", record.supplement->is_parameter_pack}});
  if (record.qualifiers) fields.qualifiers(FIELD(qualifiers));
  fields.flags({{FIELD(is_transparent)}, {FIELD(nonnull)}});
  fields.number(FIELD(param_num));
  fields.list_if_any(FIELD(attributes));
}

void read(const an_exception_type& record, a_field_reader& fields) {
  fields.reference(FIELD(next));
  fields.owned(FIELD(type));
}

// The part of a function type that lies in its supplement. The return type and the class of `this`
// are read by the caller, just before this.
void read_routine_type(a_field_reader& fields, const a_routine_type_supplement& record) {
  fields.list(FIELD(param_type_list));
  // A reference, because the routine owns its type. Owning in both directions would send a
  // descending reader round in a circle.
  fields.reference_if_any(FIELD(assoc_routine));
  fields.flag(FIELD(prototyped));
  fields.flags({{FIELD(has_ellipsis)},
                {FIELD(lint_argsused_flag)},
                {FIELD(does_not_return)},
                {FIELD(result_should_be_used)},
                {FIELD(is_const)},
                {FIELD(explicit_calling_convention)}});
  // The value for "not given" is -1 here, not 0, so a count of 0 is shown.
  if (record.lint_varargs_count != -1) fields.signed_number(FIELD(lint_varargs_count));
  if (record.arg_pragma) {
    fields.word("arg_pragma", arg_format(record.arg_pragma));
    fields.signed_number(FIELD(fmt_arg));
  }
  if (record.sentinel_pos) fields.signed_number(FIELD(sentinel_pos));
  fields.word("calling_convention", calling_convention(record.calling_convention));
  fields.owned_if_any(FIELD(prototype_scope));
  fields.flags({{FIELD(has_exception_specification)}});
  fields.list_if_any(FIELD(exception_types));
}

// Enumerations come here too: they are integer types with enum_type set, and int_kind then gives
// the integer kind they are stored as.
void read_integer_type(a_field_reader& fields, const a_type& record) {
  fields.word("int_kind", int_kind(record.int_kind));
  fields.flags({{FIELD(explicitly_signed)},
                {FIELD(enum_type)},
                {FIELD(is_scoped_enum)},
                {FIELD(is_packed)},
                {FIELD(bool_type)},
                {FIELD(originally_unnamed)}});
  if (record.character_kind) fields.word("character_kind", character_kind(record.character_kind));
  if (record.is_scoped_enum) fields.owned_if_any("enum_info.assoc_scope", record.assoc_scope);
  // enum_type decides which part of enum_info is read: the constants of an enumeration, or else
  // the affiliated type, if there is one.
  if (record.enum_type)
    fields.list(FIELD(enum_info.constant_list));
  else
    fields.owned_if_any(FIELD(enum_info.affiliated_type));
}

// Serves structs and unions alike. The supplement goes out under the name `extra_info` and is a
// record in its own right, so a reader gets its fields by descending into it, not from here.
void read_class_type(a_field_reader& fields, const a_type& record) {
  fields.list(FIELD(field_list));
  fields.owned_if_any("extra_info", record.class_type_supplement);
  fields.owned_if_any(FIELD(assoc_scope));
  fields.flags({{FIELD(any_const_member)},
                {FIELD(any_volatile_member)},
                {FIELD(originally_unnamed)},
                {FIELD(is_nonstd_anonymous_union_type)},
                {FIELD(contains_flexible_array_member)},
                {FIELD(is_empty_class)},
                {FIELD(is_transparent)},
                {FIELD(is_packed)}});
  // 0 is left out, as with the other fields reported through `positive`.
  fields.positive(FIELD(max_member_alignment));
}

// What all types have in common comes first; then the kind decides which of the remaining members
// may be read. A member that belongs to another kind must not be touched.
void read(const a_type& record, a_field_reader& fields) {
  read_header(fields, record.source_corresp);
  fields.reference(FIELD(next));
  // The heading appears only if there is an entry to put under it.
  if (record.based_types) fields.heading("based_types");
  // Leads from a type to the types built on it, for example from a class to its qualified form.
  // Each is owned, so they are found even if nothing else reaches them. The label is taken by
  // index without a check: a kind must be 0 to 4, and a new one needs its own label.
  for (const a_based_type_list_member* member : each(record.based_types))
    fields.owned(based_type_labels[member->kind], member->type);
  fields.number(FIELD(size));
  fields.number(FIELD(alignment));
  fields.flags({{FIELD(incomplete)},
                {FIELD(declared_in_function_prototype)},
                {FIELD(alignment_set_explicitly)},
                {FIELD(variables_are_implicitly_referenced)},
                {FIELD(may_alias)}});
  fields.word("kind", type_kind(record.kind));
  switch (record.kind) {
    case tk_error:
    case tk_void:
    case tk_nullptr:
    case tk_unknown:
      break;
    case tk_integer:
      return read_integer_type(fields, record);
    // The three kinds differ only in the word for `kind`; the precision is in float_kind for all
    // of them.
    case tk_float:
    case tk_imaginary:
    case tk_complex:
      fields.word("float_kind", float_kind(record.float_kind));
      break;
    case tk_pointer:
      // Makes cycles possible. In `struct node { node* next; }` the path runs from the class to
      // its field, to the pointer type and back to the class, all through `child`. A reader that
      // descends has to remember where it has been, or it won't come to an end.
      fields.owned(FIELD(type_pointed_to));
      // C++ references are stored as pointer types. This flag is told for plain pointers too, as
      // false; the one for rvalue references only when it is set.
      fields.flag(FIELD(is_reference));
      fields.flags({{FIELD(is_rvalue_reference)}});
      break;
    case tk_routine:
      fields.owned(FIELD(return_type));
      fields.owned_if_any("this_class", record.object_type);
      // A routine type must have its supplement, which is dereferenced here without a test.
      return read_routine_type(fields, *record.routine_type_supplement);
    case tk_array:
      fields.owned(FIELD(element_type));
      if (record.qualifiers) fields.qualifiers(FIELD(qualifiers));
      fields.flags({{FIELD(is_static)}, {FIELD(bound_is_zero)}});
      fields.number(FIELD(number_of_elements));
      // Set if the bound is given by a template parameter; its coordinates and text then follow
      // the number of elements.
      if (record.template_param) read_template_param(fields, *record.template_param);
      break;
    case tk_struct:
    case tk_union:
      return read_class_type(fields, record);
    case tk_typeref:
      // The type behind the typeref is followed. Qualifiers are held by this record and not by the
      // type it refers to, so a reader that skips typerefs has to collect them on the way.
      fields.owned(FIELD(typeref_type));
      if (record.qualifiers) fields.qualifiers(FIELD(qualifiers));
      fields.flags({{FIELD(predeclared)},
                    {FIELD(is_ocltype)},
                    {FIELD(is_annotatedtype)},
                    {FIELD(is_typeof)},
                    {FIELD(for_type_attributes)}});
      break;
    case tk_vector:
      fields.owned(FIELD(element_type));
      fields.number(FIELD(number_of_elements));
      break;
    case tk_ptr_to_member:
      // The class is only named, while the member's type is followed. That type sits in
      // type_pointed_to, as for a pointer, but is reported as `type`.
      fields.reference(FIELD(class_of_which_a_member));
      fields.owned("type", record.type_pointed_to);
      break;
    case tk_template_param:
      read_template_param(fields, *record.template_param);
      break;
  }
}

// The part of a class that is split off from a_type; read_class_type passes it on as `extra_info`.
void read(const a_class_type_supplement& record, a_field_reader& fields) {
  fields.list(FIELD(base_classes));
  fields.list_if_any(FIELD(virtual_base_classes));
  fields.number(FIELD(size_without_virtual_base_classes));
  fields.number(FIELD(alignment_without_virtual_base_classes));
  fields.number(FIELD(highest_virtual_function_number));
  fields.reference_if_any(FIELD(table_pointer));
  // 0 means `none` and is left out.
  if (record.inheritance_kind) fields.word("inheritance_kind", inheritance_kind(record.inheritance_kind));
  if (record.ELF_visibility) fields.word("ELF_visibility", visibility_kind(record.ELF_visibility));
  fields.flags({{FIELD(declared_as_class)},
                {FIELD(sealed)},
                {FIELD(is_dependent)},
                {FIELD(is_interface)},
                {FIELD(abstract)},
                {FIELD(any_virtual_functions)},
                {FIELD(any_mutable_member)},
                {FIELD(is_pod)},
                {FIELD(has_standard_layout)},
                {FIELD(is_aggregate)}});
  // Friends are held as entity entries and not as records with a `next`, so they can't go through
  // `list`. Friend templates are skipped by read_entities.
  read_entities(fields, "friends", record.friends);
}

void read(const a_base_class& record, a_field_reader& fields) {
  fields.reference(FIELD(next));
  // The base and the derived class are references: this record describes the link between two
  // classes and owns neither.
  fields.reference(FIELD(type));
  fields.reference(FIELD(derived_class));
  fields.reference_if_any(FIELD(field));
  fields.position(FIELD(position));
  fields.word("access", access_kind(size_t(record.access)));
  fields.flag(FIELD(is_virtual));
  fields.flags({{FIELD(is_dependent)}});
}

// Optional properties are left out when they are null, zero or unset, so that an ordinary variable
// yields a short list. The initializer is read last but for the section, the alias and a few
// flags.
void read(const a_variable& record, a_field_reader& fields) {
  read_header(fields, record.source_corresp);
  fields.reference(FIELD(next));
  fields.owned(FIELD(type));
  fields.reference_if_any(FIELD(assoc_param_type));
  fields.word("storage_class", storage_class(record.storage_class));
  read_text(fields, FIELD(asm_name));
  fields.positive(FIELD(alignment));
  fields.positive(FIELD(pointer_target_alignment));
  fields.positive(FIELD(init_priority));
  fields.reference_if_any(FIELD(cleanup_routine));
  if (record.ELF_visibility) fields.word("ELF_visibility", visibility_kind(record.ELF_visibility));
  fields.flags({{FIELD(is_weak)},
                {FIELD(is_weakref)},
                {FIELD(has_gnu_unused_attribute)},
                {FIELD(has_gnu_used_attribute)},
                {FIELD(is_not_common)},
                {FIELD(is_thread_local)},
                {FIELD(is_common)},
                {FIELD(address_taken)},
                {FIELD(is_parameter)}});
  // These three say something only about parameters. There they are told even when false, since a
  // parameter that isn't changed is worth knowing too.
  if (record.is_parameter) {
    fields.flag(FIELD(param_value_has_been_changed));
    fields.flag(FIELD(param_used_as_lvalue));
    fields.flag(FIELD(param_used_more_than_once));
  }
  fields.word("init_kind", init_kind(record.init_kind));
  // init_kind tells which member of `initializer` holds the value, so neither may be read without
  // this test. With initk_none and initk_zero nothing is followed.
  if (record.init_kind == initk_static) fields.owned("constant", record.initializer.constant);
  if (record.init_kind == initk_dynamic) fields.owned("dynamic", record.initializer.dynamic);
  read_text(fields, FIELD(section));
  fields.owned_if_any(FIELD(aliased_variable));
  fields.flags({{FIELD(is_this_parameter)},
                {FIELD(initialization_rewritten_as_assignment)},
                {FIELD(superseded_external)},
                {FIELD(lowering_generated)},
                {FIELD(is_compound_literal)},
                {FIELD(is_function_result)}});
}

void read(const a_field& record, a_field_reader& fields) {
  read_header(fields, record.source_corresp);
  fields.reference(FIELD(next));
  fields.owned(FIELD(type));
  fields.number(FIELD(offset));
  // The place of a bit-field needs both numbers, the offset above and the remainder in bits, and
  // its width comes from bit_size rather than from its type.
  if (record.is_bit_field) {
    fields.number(FIELD(offset_bit_remainder));
    fields.number(FIELD(bit_size));
  }
  fields.positive(FIELD(alignment));
  fields.flags({{FIELD(is_packed)}, {FIELD(is_bit_field)}});
  // Told as true or false for every bit-field; for other fields the question doesn't arise.
  if (record.is_bit_field) fields.flag(FIELD(bit_field_is_signed));
  fields.flags({{FIELD(is_anonymous_parent_object)},
                {FIELD(is_base_subobject)},
                {FIELD(is_virtual_base)},
                {FIELD(is_mutable)},
                {FIELD(compiler_generated)}});
}

// The body is shown, and walked, by itself.
void read(const a_routine& record, a_field_reader& fields) {
  read_header(fields, record.source_corresp);
  fields.reference(FIELD(next));
  fields.owned(FIELD(type));
  // The scope is given as the number of its region and is neither referenced nor passed on, so
  // reading a routine doesn't lead into its body. The number is one higher than the scope's own:
  // scope 4 lies in region 5, and region 1 is the file scope.
  if (record.assoc_scope) fields.signed_number("assoc_scope", region_number(*record.assoc_scope));
  fields.word("storage_class", storage_class(record.storage_class));
  fields.positive(FIELD(builtin_function_kind));
  // Told in both states, so that a routine that is merely declared can be told from one with a
  // definition.
  fields.flag(FIELD(defined));
  fields.flag(FIELD(called));
  fields.flags({{FIELD(is_ocl_kernel)},
                {FIELD(compiler_generated)},
                {FIELD(address_taken)},
                {FIELD(superseded_external)},
                {FIELD(contains_statement_expression)},
                {FIELD(contains_local_static_variable)},
                {FIELD(contains_try_block)},
                {FIELD(is_inline)},
                {FIELD(always_inline)},
                {FIELD(never_inline)},
                {FIELD(gnu_c89_inline)},
                {FIELD(definition_for_inlining_only)},
                {FIELD(suppress_inline_body)},
                {FIELD(need_out_of_line_copy)},
                {FIELD(definition_needed)},
                {FIELD(never_throws)},
                {FIELD(is_initialization_routine)},
                {FIELD(is_finalization_routine)},
                {FIELD(is_pure)},
                {FIELD(is_weak)},
                {FIELD(is_weakref)},
                {FIELD(implicit_alias)},
                {FIELD(has_gnu_unused_attribute)},
                {FIELD(has_gnu_used_attribute)},
                {FIELD(allocates_memory)},
                {FIELD(no_instrument_function)},
                {FIELD(no_check_memory_usage)}});
  if (record.ELF_visibility) fields.word("ELF_visibility", visibility_kind(record.ELF_visibility));
  // The value left out for these three settings is spv_default, not 0 as for the visibility.
  if (record.fp_contract != spv_default) fields.word("fp_contract", stdc_pragma_value(record.fp_contract));
  if (record.fenv_access != spv_default) fields.word("fenv_access", stdc_pragma_value(record.fenv_access));
  if (record.cx_limited_range != spv_default)
    fields.word("cx_limited_range", stdc_pragma_value(record.cx_limited_range));
  read_text(fields, FIELD(section));
  // The alias target is owned, so a reader that descends goes on from this routine to the other
  // one.
  fields.owned_if_any(FIELD(aliased_routine));
  fields.positive(FIELD(ctor_priority));
  fields.positive(FIELD(dtor_priority));
  read_text(fields, FIELD(asm_name));
}

// A label only refers to its statement, which is part of the function's body and isn't a child of
// the label.
void read(const a_label& record, a_field_reader& fields) {
  read_header(fields, record.source_corresp);
  fields.reference(FIELD(next));
  fields.flags({{FIELD(reachable_by_fall_through)},
                {FIELD(break_label)},
                {FIELD(switch_break_label)},
                {FIELD(continue_label)},
                {FIELD(address_taken)},
                {FIELD(locally_declared)},
                {FIELD(has_gnu_unused_attribute)}});
  fields.reference(FIELD(exec_stmt));
}

// Contains the lists through which a reader reaches the entities of a scope and its inner scopes.
// These lists are told even when empty, as a null reference.
void read(const a_scope& record, a_field_reader& fields) {
  fields.reference(FIELD(next));
  fields.reference(FIELD(parent));
  fields.signed_number(FIELD(number));
  fields.word("kind", scope_kind(record.kind));
  // A scope refers back to the type, namespace or routine it was made for. Which of these members
  // holds a value depends on the kind, so each is read only behind its test.
  if (record.kind == sck_func_prototype || record.kind == sck_class_struct_union || record.kind == sck_enum)
    fields.reference(FIELD(assoc_type));
  if (record.kind == sck_namespace) fields.reference(FIELD(assoc_namespace));
  // A function scope is the root of a body: it owns its block, parameters and constructor
  // initializers. Other scopes only name their block, so that a reader doesn't enter it from
  // there.
  if (record.kind == sck_function) {
    fields.reference("routine.ptr", record.routine);
    fields.list(FIELD(parameters));
    fields.list_if_any(FIELD(constructor_inits));
    fields.owned(FIELD(assoc_block));
  } else {
    fields.reference(FIELD(assoc_block));
  }
  fields.list(FIELD(types));
  fields.list(FIELD(variables));
  fields.list(FIELD(nonstatic_variables));
  fields.list(FIELD(labels));
  fields.list(FIELD(routines));
  fields.list(FIELD(asm_entries));
  fields.list(FIELD(scopes));
  fields.list(FIELD(namespaces));
  // Templates are looked up by the address of the scope and not read from one of its fields.
  // `record` therefore has to be the scope itself; a copy has another address.
  for (const an_il_template* templ : each(templates_of_scope(&record))) fields.child(templ);
}

void read(const a_namespace& record, a_field_reader& fields) {
  read_header(fields, record.source_corresp);
  fields.reference(FIELD(next));
  // An alias shares the scope of the namespace it stands for, and that scope points back to the
  // original. After `namespace B = A;` the scope of B gives A, which differs from &B, so B is an
  // alias. The scope must not be null, even for an alias.
  const bool is_alias = record.assoc_scope->assoc_namespace != &record;
  fields.flag("is_namespace_alias", is_alias);
  // Only the original owns the scope. If an alias did too, its contents would be handed on once
  // more for each alias.
  if (is_alias)
    fields.reference("assoc_namespace", record.assoc_scope->assoc_namespace);
  else
    fields.owned(FIELD(assoc_scope));
}

void read(const an_asm_entry& record, a_field_reader& fields) {
  read_header(fields, record.source_corresp);
  fields.reference(FIELD(next));
  fields.owned(FIELD(asm_string));
  fields.list(FIELD(operands));
  fields.list(FIELD(clobbers));
  fields.flags({{FIELD(gnu_asm_form)}, {FIELD(is_volatile)}});
}

void read(const an_asm_operand& record, a_field_reader& fields) {
  fields.reference(FIELD(next));
  // An operand without a name gets no field for it, as read_text leaves out null.
  read_text(fields, FIELD(name));
  read_text(fields, FIELD(constraints_string));
  fields.owned(FIELD(expr));
  fields.position(FIELD(position));
  fields.flags({{FIELD(is_output_operand)}});
}

void read(const a_named_register_list& record, a_field_reader& fields) {
  fields.reference(FIELD(next));
  read_text(fields, FIELD(name));
}

void read(const an_attribute& record, a_field_reader& fields) {
  // Told as a bare number, unlike the kinds of other records, which are turned into words.
  fields.number(FIELD(kind));
  fields.reference(FIELD(next));
  fields.word("syntactic_location", attribute_location(record.syntactic_location));
  fields.flags({{FIELD(transforms_type_specifier)}, {FIELD(is_std)}, {FIELD(is_declspec)}});
  read_text(fields, FIELD(name), "id-name");
  fields.list(FIELD(arguments));
  fields.position(FIELD(position));
}

void read(const an_attribute_arg& record, a_field_reader& fields) {
  fields.word("kind", attribute_arg_kind(record.kind));
  fields.reference(FIELD(next));
  fields.position(FIELD(position));
  // An argument reports whichever of token, constant and type are set; the tests are on the
  // pointers, not on the kind.
  read_text(fields, FIELD(token), "id-name");
  fields.owned_if_any(FIELD(constant));
  fields.owned_if_any(FIELD(type));
}

void read(const an_il_template& record, a_field_reader& fields) {
  read_header(fields, record.source_corresp);
  fields.reference(FIELD(next));
  fields.word("kind", template_kind(record.kind));
  fields.flags({{FIELD(is_exported)}, {FIELD(is_pack)}});
  // Coordinates are read only for a template template parameter, which has a place in the
  // parameter list of another template.
  if (record.kind == iltk_template_template_param) {
    fields.number("coordinates.position", record.coordinates.position);
    fields.signed_number("coordinates.depth", record.coordinates.depth);
  }
  fields.owned(FIELD(template_decl));
  // Function templates and member functions stand for a routine, and other kinds for a type. A
  // static data member has neither, so it gets no such field.
  if (record.kind == iltk_function || record.kind == iltk_member_function)
    fields.owned(FIELD(routine));
  else if (record.kind != iltk_static_data_member)
    fields.owned(FIELD(type));
  fields.reference(FIELD(canonical_template));
  fields.reference(FIELD(definition_template));
}

void read(const an_il_template_decl& record, a_field_reader& fields) {
  fields.list(FIELD(param_list));
  // The declaration owns its parameters but only refers to the scope.
  fields.reference(FIELD(scope));
}

void read(const an_il_template_parameter& record, a_field_reader& fields) {
  read_header(fields, record.source_corresp);
  fields.reference(FIELD(next));
  fields.word("kind", template_param_kind(record.kind));
  fields.flags({{FIELD(is_pack)}});
  switch (record.kind) {
    case iltpk_error:
      break;
    case iltpk_type:
      // The parameter's own entity is followed for each kind. Default types and constants are
      // followed as well, while a default template is only referred to.
      fields.owned(FIELD(ptr));
      fields.owned_if_any(FIELD(default_arg_type));
      break;
    case iltpk_nontype:
      fields.owned(FIELD(constant));
      fields.owned_if_any(FIELD(default_arg_constant));
      break;
    case iltpk_template:
      fields.owned(FIELD(class_template));
      fields.reference_if_any(FIELD(default_arg_template));
      break;
  }
}

// By their places among the alternatives of a_record.
constexpr an_enumeration record_kind{
    "**BAD ENTRY KIND**",
    "source-file constant param-type type variable field exception-specification-type routine label "
    "expr-node "
    "switch-case-entry handler statement scope namespace dynamic-init base-class class-type-supplement "
    "constructor-init asm-entry asm-operand named-register-list lambda lambda-capture attribute "
    "attribute-arg template template-decl template-parameter"};
// Ties the names to a_record: with 29 alternatives, index 28 has to give the last name. An
// alternative added without a name stops the build here; one put at a different place in the two
// lists doesn't.
static_assert(record_kind(std::variant_size_v<a_record> - 1) == "template-parameter");

}  // namespace

// Null is left out, but an empty string is still reported. The text has to end in a zero
// character, as its length is measured when the view is made.
void read_text(a_field_reader& fields, const char* name, const char* text, const char* kind) {
  if (text) fields.text(name, kind, text);
}

// Reports each entry under the same name, first as a reference and then as a child. The entries
// themselves aren't records, so a reader sees only the entities they point to.
void read_entities(a_field_reader& fields, const char* name, const an_il_entity_list_entry* first) {
  for (const an_il_entity_list_entry* entry : each(first)) {
    const a_record entity = record_of(*entry);
    // record_of gives null for a template; without this test read_fields could be called on a null
    // pointer.
    if (!address_of(entity)) continue;
    fields.reference(name, entity);
    fields.child(entity);
  }
}

// The entry holds an untyped pointer, and `kind` is the only clue to its type. Each cast must
// match the type of the entity that was stored, since nothing checks it.
a_record record_of(const an_il_entity_list_entry& entry) {
  switch (entry.kind) {
    case iek_constant:
      return static_cast<const a_constant*>(entry.entity);
    case iek_type:
      return static_cast<const a_type*>(entry.entity);
    case iek_variable:
      return static_cast<const a_variable*>(entry.entity);
    case iek_routine:
      return static_cast<const a_routine*>(entry.entity);
    // The null has to have some type to fit into a_record, so its index says `routine`. Callers
    // should test address_of before they ask for the kind.
    default:
      return static_cast<const a_routine*>(nullptr);  // a template
  }
}

// Drops the type, so that records of different kinds can be compared or tested for null in the
// same way.
const void* address_of(const a_record& record) {
  return std::visit([](const void* address) { return address; }, record);
}

// Goes by the type that the variant holds and doesn't look at the pointer, so it answers for a
// null record too.
std::string_view record_kind_name(const a_record& record) { return record_kind(record.index()); }

// The static type of the pointer selects the overload, so an alternative of a_record without a
// fitting `read` doesn't compile. The pointer is dereferenced at once and must not be null.
void read_fields(const a_record& record, a_field_reader& fields) {
  std::visit([&](const auto* address) { read(*address, fields); }, record);
}

}  // namespace fe
