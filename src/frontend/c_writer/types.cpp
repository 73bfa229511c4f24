/*
 * Writes the front end's types as C text: declarators, heads of functions, and the definitions of
 * enumerations, vectors, typedefs, structs and unions. A declarator takes two walks over the same
 * type, one for what stands before the name and one for what stands behind it, and both have to
 * resolve typedefs and brackets alike. Definitions take two passes: tags, enumerations and vectors
 * come first, then typedefs and class bodies, where a class pulls the classes it holds by value in
 * front of itself. Two sets remember which typedefs and classes have been written; declarators
 * consult the first to decide whether a typedef's name can be used yet.
 */
#include "frontend/c_writer/types.h"

#include <algorithm>

#include "frontend/c_writer/attributes.h"
#include "frontend/classes/class_traits.h"
#include "frontend/driver/settings.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/make_types.h"
#include "frontend/preproc/stdarg_header.h"
#include "frontend/types/integers.h"
#include "frontend/types/layout.h"
#include "frontend/types/passing.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Indexed by the kind, so the order has to be that of the enumerators before ik_none.
constexpr const char* integer_names[ik_none] = {"char",           "signed char", "unsigned char",     "short",
                                                "unsigned short", "int",         "unsigned int",      "long",
                                                "unsigned long",  "long long",   "unsigned long long"};
constexpr const char* float_names[fk_none] = {"_Float16", "float", "double", "long double"};

// The C compiler's long is as wide as a pointer, and its char has a sign.
std::string_view integer_name(an_integer_kind kind) {
  // Without this, a plain char holding 200 on a target with unsigned chars would be read as -56 by
  // the C compiler.
  if (kind == ik_char && !targ_has_signed_chars) kind = ik_unsigned_char;
  if (targ_sizeof_long != targ_sizeof_pointer && kind == ik_long) kind = ik_long_long;
  if (targ_sizeof_long != targ_sizeof_pointer && kind == ik_unsigned_long) kind = ik_unsigned_long_long;
  return integer_names[kind];
}

// In C++ an enumeration may have another size or sign than in C.
bool is_enum_of_c(const a_type* type) { return type->enum_type && !is_cplusplus(); }

std::string_view qualifier_words(a_type_qualifier_set qualifiers) {
  // The qualifier bits are the index, so const has to be 1 and volatile 2. Other qualifiers are
  // masked out and don't appear in the C text.
  static constexpr std::string_view words[] = {"", "const ", "volatile ", "const volatile "};
  return words[qualifiers & (TQ_CONST | TQ_VOLATILE)];
}

a_targ_size_t round_up(a_targ_size_t offset, an_alignment alignment) {
  // Offset 5 with alignment 4 gives (5 + 3) / 4 * 4 = 8, and offset 8 stays 8. The alignment must
  // not be zero.
  return (offset + alignment - 1) / alignment * alignment;
}

a_targ_size_t end_of(const a_field& field) {
  if (!field.is_bit_field) return field.offset + size_of_type(field.type);
  // A bit-field ends with the last byte it touches. At offset 4, with 3 bits before it and a size
  // of 6, it takes (3 + 6 + 7) / 8 = 2 bytes of eight bits and ends at 6.
  return field.offset + (field.offset_bit_remainder + field.bit_size + targ_char_bit - 1) / targ_char_bit;
}

std::string place_of(const a_field& field) {
  std::string text = "offset = " + std::to_string(field.offset) + (field.offset == 1 ? " byte" : " bytes");
  const int bits = field.offset_bit_remainder;
  return bits == 0 ? text : text + ", " + std::to_string(bits) + (bits == 1 ? " bit" : " bits");
}

// Its alignment doesn't follow from the members that are written.
bool has_part_without_member(const a_type* type) {
  for (const a_field* field : each(type->field_list))
    if (is_found_by_offset(field)) return true;
  return false;
}

}  // namespace

// ---- declarators ----

// What a chain of typedefs and qualifiers comes to: the first typedef that has been written, or the type
// itself.
struct a_type_writer::a_spelling {
  const a_type* type;
  a_type_qualifier_set qualifiers = TQ_NONE;

  // C has no members that may change in a constant object.
  a_spelling(const a_type_writer& writer, const a_type* chain, bool drops_const) : type(chain) {
    drops_const |= !is_array_type(chain) && has_mutable_part(chain);
    for (; type->kind == tk_typeref; type = type->typeref_type) {
      // Given `typedef const int ci;`, a variable that must not be const can't be declared as
      // `ci`. The loop then looks through the typedef, collects its const and removes it below,
      // which leaves `int`.
      const bool hides_const = drops_const && (get_original_type_qualifiers(type) & TQ_CONST);
      // A typedef that hasn't been written yet is looked through as well, so the text doesn't use
      // a name before its declaration.
      if (writer.typedefs_.count(type) && !hides_const) break;
      qualifiers |= type->qualifiers;
    }
    if (drops_const) qualifiers &= ~TQ_CONST;
  }
};

// The qualifiers of an array are those of its elements.
void a_type_writer::write_first_part(const a_type* whole, bool drops_const, a_type_qualifier_set outer,
                                     bool is_pointed_to) {
  check_stack();
  const a_spelling spelled(*this, whole, drops_const);
  const a_type_qualifier_set qualifiers = spelled.qualifiers | outer;
  const a_type* type = spelled.type;
  // The walk goes inwards before it writes. For an array of three pointers to functions it reaches
  // the result type first, writes `int `, then `(` for the function behind a pointer, then `*`.
  // With the second part this becomes `int (*name[3])(char)`.
  switch (type->kind) {
    case tk_pointer:
      write_first_part(type->type_pointed_to, false, TQ_NONE, true);
      text_ << "*" << qualifier_words(qualifiers);
      return;
    case tk_array:
      // C can't qualify an array as such, so the qualifiers collected so far travel down to the
      // element type as its outer ones.
      write_first_part(type->element_type, drops_const, qualifiers, false);
      break;
    case tk_routine:
      write_result_type(type);
      break;
    default:
      text_ << qualifier_words(qualifiers);
      write_specifier(type);
      return text_.write_blank_before_name();
  }
  // An array or function behind a pointer needs brackets round the star and the name, or
  // `*name[3]` would be an array of pointers. The second part closes them under the same
  // condition, so the two must change together.
  if (is_pointed_to) text_ << "(";
}

void a_type_writer::write_second_part(const a_type* whole, bool drops_const, bool is_pointed_to) {
  check_stack();
  // Resolved with the same flag as in the first part. If one walk stopped at a typedef and the
  // other looked through it, brackets and dimensions would be missing or written twice.
  const a_type* type = a_spelling(*this, whole, drops_const).type;
  switch (type->kind) {
    case tk_pointer:
      return write_second_part(type->type_pointed_to, false, true);
    case tk_array:
      if (is_pointed_to) text_ << ")";
      text_ << "[";
      // An array of unknown length keeps its empty brackets.
      if (!is_incomplete_array_type(type)) text_ << type->number_of_elements;
      text_ << "]";
      return write_second_part(type->element_type, drops_const, false);
    case tk_routine:
      if (is_pointed_to) text_ << ")";
      write_parameters(type, nullptr);
      // A result passed by address was replaced by void in the first part, so nothing of it may
      // follow here.
      if (!is_passed_by_address(type->return_type)) write_second_part(type->return_type, false, false);
      return;
    default:
      return;
  }
}

void a_type_writer::write_declarator(const a_type* type, std::string_view name, bool drops_const) {
  write_first_part(type, drops_const, TQ_NONE, false);
  text_ << name;
  write_second_part(type, drops_const, false);
}

void a_type_writer::write_pointer_to(const a_type* type) {
  write_first_part(type, false, TQ_NONE, true);
  text_ << "*";
  write_second_part(type, false, true);
}

void a_type_writer::write_specifier(const a_type* type) {
  switch (type->kind) {
    case tk_integer:
      if (is_enum_of_c(type))
        text_ << "enum " << names_.name_of(type);
      else
        text_ << integer_name(type->int_kind);
      return;
    case tk_float:
      text_ << float_names[type->float_kind];
      return;
    case tk_ptr_to_member:
      text_ << integer_name(targ_ptrdiff_t_int_kind);
      return;
    case tk_struct:
    case tk_union:
      text_ << (type->kind == tk_union ? "union " : "struct ") << names_.name_of(type);
      return;
    case tk_typeref:
    case tk_vector:
      text_ << names_.name_of(type);
      return;
    case tk_nullptr:
      text_ << "void *";
      return;
    default:
      text_ << "void";
  }
}

// ---- functions ----

void a_type_writer::write_result_type(const a_type* routine_type) {
  // Such a result is built where the first parameter points, and the function itself returns
  // nothing.
  const bool is_void = is_passed_by_address(routine_type->return_type);
  write_first_part(is_void ? void_type() : routine_type->return_type, false, TQ_NONE, false);
}

void a_type_writer::write_routine_head(const a_type* type, std::string_view name, const a_scope* scope) {
  type = f_skip_typerefs(type);
  write_result_type(type);
  text_ << name;
  write_parameters(type, scope);
  // The rest of the result type stands behind the parameters: a function that returns a pointer to
  // an array of three gives `int (*f(char c))[3]`.
  if (!is_passed_by_address(type->return_type)) write_second_part(type->return_type, false, false);
  if (scope && !routine_type_info(type)->prototyped) write_old_style_parameters(*scope);
}

void a_type_writer::write_parameter(const a_type* type, std::string_view name) {
  if (!is_passed_by_address(type)) return write_declarator(type, name, true);
  write_first_part(type, true, TQ_NONE, true);
  text_ << "*" << name;
}

// A definition has the object of a member function among its parameters; a type has it apart.
void a_type_writer::write_parameters(const a_type* type, const a_scope* scope) {
  const a_routine_type_supplement& info = *routine_type_info(type);
  // The first call of separate() writes nothing and leaves the comma for the next. An empty
  // separator below therefore means that no parameter has been written.
  std::string_view separator = "";
  const auto separate = [&] { text_ << std::exchange(separator, ", "); };
  text_ << "(";
  // The place for the result precedes the other parameters, the object of a member function
  // included. It has a name where there is a body to use it.
  if (is_passed_by_address(type->return_type)) {
    separate();
    write_parameter(type->return_type, scope ? result_name : "");
  }
  if (scope) {
    for (const a_variable* parameter : each(scope->parameters)) {
      separate();
      if (info.prototyped)
        write_parameter(parameter->type, names_.name_of(parameter));
      else
        text_ << names_.name_of(parameter);
    }
  } else {
    if (type->object_type) {
      separate();
      write_first_part(type->object_type, false, TQ_NONE, true);
      text_ << "*";
    }
    for (const a_param_type* parameter : each(info.param_type_list)) {
      // Without a prototype, the type gets empty parentheses, which tell C nothing about the
      // arguments.
      if (!info.prototyped) break;
      separate();
      write_parameter(parameter->type, "");
    }
  }
  // C traditionally wants a parameter before the ellipsis, so a function declared with `...` alone
  // comes out as `()`. Writing `(void)` for it would forbid arguments, which is why the next line
  // tests for the ellipsis, too.
  if (info.has_ellipsis && !separator.empty()) text_ << ", ...";
  if (info.prototyped && !info.has_ellipsis && separator.empty()) text_ << "void";
  text_ << ")";
}

void a_type_writer::write_old_style_parameters(const a_scope& scope) {
  // Follows a head that has bare names in its parentheses, as in `int f(a, b) int a; char b;`.
  for (const a_variable* parameter : each(scope.parameters)) {
    text_.set_output_position(parameter->source_corresp.decl_position);
    write_declarator(parameter->type, names_.name_of(parameter), true);
    text_ << ";";
  }
}

// ---- definitions ----

void a_type_writer::write_definitions(const std::vector<const a_type*>& types) {
  // Tags are declared at file level before the second loop. A struct that first appeared inside a
  // parameter list would be known in that list alone and be a different type from the later one.
  for (const a_type* type : types) {
    if (is_enum_of_c(type)) write_enum_definition(type);
    if (type->kind == tk_vector) write_vector_definition(type);
    if (!is_class_struct_union_type(type) || type->kind == tk_typeref || canonical_entry(type) != type)
      continue;
    text_.set_output_position(type->source_corresp.decl_position);
    write_specifier(type);
    text_ << ";";
  }
  for (const a_type* type : types) type->kind == tk_typeref ? write_typedef(type) : complete(type);
}

void a_type_writer::write_enum_definition(const a_type* type) {
  text_.set_output_position(type->source_corresp.decl_position);
  text_ << "enum " << names_.name_of(type) << " {";
  a_wide_integer expected = 0;
  for (const a_constant* enumerator : each(type->enum_info.constant_list)) {
    text_.set_output_position(enumerator->source_corresp.decl_position);
    text_ << names_.name_of(enumerator);
    const a_wide_integer value = value_of_integer_constant(*enumerator);
    // A value is written where counting on from the previous one wouldn't give it: 0, 5, 6 become
    // `a, b = 5, c`.
    if (value != expected) text_ << " = " << str_for_integer_constant(*enumerator);
    expected = value + 1;
    if (enumerator->next) text_ << ",";
  }
  text_ << "}" << form_type_attributes(type) << ";";
}

void a_type_writer::write_vector_definition(const a_type* type) {
  text_ << "typedef ";
  write_declarator(type->element_type, names_.name_of(type), true);
  // The attribute counts bytes, not elements, so the size of the whole vector is used, with any
  // unused room at its end.
  text_ << " __attribute__((__vector_size__(" << type->size << ")));";
}

// Where C needs a type's size, the structs in it are defined.
void a_type_writer::complete(const a_type* declared) {
  check_stack();
  const a_type* type = canonical_entry(f_skip_typerefs(declared));
  if (type->kind == tk_pointer) {
    // A pointer doesn't need its target complete, which lets a struct point to itself. An array's
    // elements must be complete even behind a pointer, so `node (*)[4]` leads on to node while
    // `node **` ends here.
    for (type = f_skip_typerefs(type->type_pointed_to); type->kind == tk_pointer;)
      type = f_skip_typerefs(type->type_pointed_to);
    if (type->kind != tk_array) return;
  }
  if (type->kind == tk_array) return complete(skip_array_types(type));
  // The insertion doubles as the test, so a class reached along several paths is defined once. An
  // incomplete one isn't entered and keeps just its declaration.
  if (is_class_struct_union_type(type) && !type->incomplete && classes_.insert(type).second)
    write_class_definition(type);
}

void a_type_writer::write_typedef(const a_type* type) {
  if (names_.name_of(type) == builtin_va_list_name) {  // the reader has it, too
    // Counts as written, so declarators use the name instead of the type behind it.
    typedefs_.insert(type);
    return;
  }
  if (is_array_type(type)) complete(type);
  text_.set_output_position(type->source_corresp.decl_position);
  text_ << "typedef ";
  write_declarator(type->typeref_type, names_.name_of(type));
  text_ << form_type_attributes(type) << ";";
  typedefs_.insert(type);
}

void a_type_writer::write_padding(a_targ_size_t bytes, const std::string& name) {
  text_ << "char " << name;
  if (bytes != 1) text_ << "[" << bytes << "]";
  text_ << ";";
}

void a_type_writer::write_field(const a_field* field) {
  text_.set_output_position(field->source_corresp.decl_position);
  if (!field->is_bit_field) {
    write_declarator(field->type, names_.name_of(field), true);
  } else if (field->bit_size == 0) {
    text_ << "char: 0";  // what follows begins with the next byte, whatever the field's type
  } else {
    const a_targ_size_t bits = size_of_type(field->type) * targ_char_bit;
    // The declared type may be an enumeration, so an integer of the same size and sign replaces
    // it: 4 bytes without a sign give 32 bits and the matching unsigned type. An unnamed bit-field
    // stays unnamed.
    text_ << integer_name(int_kind_for_bit_size(bits, field->bit_field_is_signed));
    if (field->source_corresp.name) text_ << " " << names_.name_of(field);
    text_ << ": " << field->bit_size;
  }
  text_ << form_field_attributes(field) << ";";
  text_.write_comment(place_of(*field) +
                      ", type alignment = " + std::to_string(alignment_of_type(field->type)));
}

void a_type_writer::write_class_definition(const a_type* type) {
  for (const a_field* field : each(type->field_list))
    if (!is_found_by_offset(field)) complete(field->type);

  const bool is_limited = type->max_member_alignment != 0 && !type->is_packed;
  if (is_limited)
    text_.write_directive_line("#pragma pack(" + std::to_string(type->max_member_alignment) + ")");
  text_.set_output_position(type->source_corresp.decl_position);
  write_specifier(type);
  text_ << " {";
  text_.write_comment("alignment = " + std::to_string(type->alignment));
  const a_scoped_value deeper(text_.indent, text_.indent + 2);
  a_targ_size_t end = 0;
  bool has_hole = false;
  for (const a_field* field : each(type->field_list)) {
    if (is_found_by_offset(field)) {
      has_hole = true;
      continue;
    }
    // Where C would put the field by itself. With end 5 and alignment 4 that is 8: a field at 8
    // needs no padding, one at 12 gets four bytes. Behind a skipped field the gap is counted from
    // the end itself, so 5 to 8 is filled with three bytes.
    const a_targ_size_t natural =
        field->is_bit_field || has_hole ? end : round_up(end, alignment_of_field(field));
    // Members of a union all begin at its start, and consecutive bit-fields are left to C's own
    // packing, so neither gets padding. A bit-field behind a skipped field does.
    const bool is_placed = type->kind == tk_struct && (has_hole || !field->is_bit_field);
    if (is_placed && field->offset > natural)
      write_padding(field->offset - natural, "__dummy" + std::to_string(end));
    has_hole = false;
    write_field(field);
    // The maximum matters for unions, where a shorter member may follow a longer one.
    end = std::max(end, end_of(*field));
  }
  // With size 8 and end 5, a struct gets the missing 3 bytes, but a union needs a member of all 8,
  // as its members overlap. Nothing may follow a flexible array member.
  if (type->size > end && !type->contains_flexible_array_member)
    write_padding(type->kind == tk_union ? type->size : type->size - end, "__dummy");
  text_ << "}" << form_type_attributes(type);
  if (has_part_without_member(type)) text_ << " __attribute__((__aligned__(" << type->alignment << ")))";
  text_ << ";";
  // Ends the limit set above, which would otherwise apply to the structs that follow.
  if (is_limited) text_.write_directive_line("#pragma pack()");
}

}  // namespace fe
