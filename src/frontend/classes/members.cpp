// Scans the body of a class, struct or union, and declares its data members.
#include <algorithm>
#include <utility>

#include "frontend/classes/base_specifiers.h"
#include "frontend/classes/class_traits.h"
#include "frontend/classes/friends.h"
#include "frontend/classes/member_checks.h"
#include "frontend/classes/member_functions.h"
#include "frontend/classes/object_spaces.h"
#include "frontend/classes/override_checks.h"
#include "frontend/classes/pending_bodies.h"
#include "frontend/classes/special_members.h"
#include "frontend/classes/suppressed_members.h"
#include "frontend/classes/virtual_functions.h"
#include "frontend/decl/attribute_lists.h"
#include "frontend/decl/auto_types.h"
#include "frontend/decl/dll_attributes.h"
#include "frontend/decl/initializer_lists.h"
#include "frontend/decl/microsoft_attributes.h"
#include "frontend/decl/static_members.h"
#include "frontend/decl/tags.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/diag/severity.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/expr.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/opencl/opencl_types.h"
#include "frontend/preproc/pragmas.h"
#include "frontend/stmt/statements.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/befriended_members.h"
#include "frontend/templates/declarations.h"
#include "frontend/templates/parameters.h"
#include "frontend/templates/scopes.h"
#include "frontend/types/integers.h"
#include "frontend/types/layout.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Enters the fields of an anonymous member as the enclosing type's, each with the way that leads to it.
void promote_anonymous_members(const a_type* type, a_symbol* parent) {
  // The function calls itself once for each level of anonymous members within anonymous members,
  // so its depth follows the nesting in the program.
  check_stack();
  for (a_field* field : each(f_skip_typerefs(type)->field_list)) {
    if (field->is_anonymous_parent_object) {
      // The step gets a symbol of its own so that the way can be followed upwards. In `struct S {
      // union { struct { int a; }; }; };` the copy of `a` has the step for the inner struct as its
      // anonymous_parent, and that step has the symbol of the union's field.
      a_symbol* step = make_unnamed_symbol(sk_field, field->source_corresp.decl_position);
      step->field = field;
      step->anonymous_parent = parent;
      promote_anonymous_members(field->type, step);
    } else if (field->source_corresp.name) {
      const bool may_repeat_name = settings.gcc_mode || (is_cplusplus() && settings.microsoft_bugs);
      // A copy is entered, since the original symbol belongs to the inner type and has no
      // anonymous_parent. The scope at depth_scope_stack is that of the class whose body is being
      // scanned. A name that is already there is tolerated only under the modes in
      // may_repeat_name.
      enter_copy_of_symbol(field->source_corresp.symbol, depth_scope_stack, may_repeat_name)
          ->anonymous_parent = parent;
      // The answer isn't used: the field keeps its type here, while decl_nonstatic_data_member
      // would give it the error type.
      if (settings.gpp_mode && !is_union_type(type))
        is_valid_union_field(field->type, true, field->source_corresp.decl_position);
    }
  }
}

// Specifiers and a declarator behind it show that the program has only forgotten the ":".
bool is_member_start() {
  return curr_token == tok_identifier || curr_token == tok_compl || curr_token == tok_static ||
         curr_token == tok_typedef || is_type_name_start();
}

// What another type needs to see of it: a function that lists types of its own could never be defined.
bool returns_function_or_is_one(const a_type* type) {
  while (is_ptr_or_ref_type(type)) type = type_pointed_to(type);
  // Pointers and references at the outside are stripped first, so in `struct A {} (*p)();` the
  // pointer `p` counts as a function as well.
  return is_function_type(type);
}

// Keeps what has to be remembered from one member to the next while a single class body is
// scanned; a nested class gets an object of its own. link_ must point to the null link at the end
// of the field list whenever a field is about to be added, which is why the constructor first
// walks past the fields of the bases.
class a_class_definition_state {
 public:
  // The bases have their fields already.
  explicit a_class_definition_state(a_type* type) : type_(type), link_(&type->field_list) {
    while (*link_) link_ = &(*link_)->next;
  }

  // From behind the "{" up to the "}".
  void scan_members() {
    // This goes by the first token alone: `{ ; }` doesn't count as empty, though no field comes of
    // it.
    type_->is_empty_class = curr_token == tok_rbrace;
    while (curr_token != tok_rbrace && curr_token != tok_end_of_source) {
      const uint64_t first_token = curr_token_sequence_number;
      const a_stop_token semicolon(tok_semicolon);
      process_curr_token_pragmas();
      if (is_interface() && (curr_token == tok_private || curr_token == tok_protected))
        diagnostic(ec_interface_cannot_have_private_or_protected);
      // An interface's `private:` has been reported by now, but it is still scanned and still
      // changes the access, so that scanning goes on normally behind it.
      if (is_cplusplus() && scan_access_specifier()) continue;
      // In C, `struct S { ; }` goes on to class_member_declaration and gets the message for a
      // declaration without content. In `struct S { int a;; }` the field list is no longer null,
      // so the second semicolon is just an extra one.
      const bool declares_nothing = !is_cplusplus() && !type_->field_list && next_token() == tok_rbrace;
      if (curr_token == tok_semicolon && !declares_nothing) {
        diagnostic(ec_extra_semicolon);
      } else {
        class_member_declaration();
        // scan_class_definition sets the flag to false on entry and restores the old value on
        // return, so a value of true arose in this definition and not in the one around it. It
        // stays set for the remaining members.
        if (has_left_out_space) type_->class_type_supplement->leaves_out_space = true;
      }
      // Guarantees that the loop advances. A member that took no token would otherwise be tried
      // again forever; the extra semicolon above, which is merely reported there, is also passed
      // here.
      if (curr_token_sequence_number == first_token) get_token();
    }
    if (type_->is_empty_class && !is_cplusplus() && !is_gnu()) diagnostic(ec_exp_declaration);
    // `struct S { int : 4; };` comes to this in C: a bit-field without a name is read without a
    // declarator, and so has_named_member_ stays false.
    if (!type_->is_empty_class && !has_named_member_ && !is_cplusplus()) diagnostic(ec_no_named_fields);
    // A further data member would have reset flexible_array_, so if it is set here, the array is
    // the last field.
    if (flexible_array_) end_in_flexible_array();
  }

 private:
  // private:  protected:  public:    In OpenCL C++, `private` is also an address space.
  static bool scan_access_specifier() {
    // as_public is also the result for a token that is no access specifier; the test below tells
    // the two apart by the token itself.
    const an_access access = curr_token == tok_private     ? an_access::as_private
                             : curr_token == tok_protected ? an_access::as_protected
                                                           : an_access::as_public;
    const bool has_colon = next_token() == tok_colon;
    // In OpenCL `private int* p;` has no colon behind `private`, so the answer is false and the
    // word is left to the declaration's specifiers. Elsewhere the same text is taken for an access
    // specifier that lacks its colon.
    if (access == an_access::as_private ? !has_colon && is_opencl()
                                        : access == an_access::as_public && curr_token != tok_public)
      return false;
    decl_scope().access = access;
    get_token();
    // With `public int a;` the token `int` stays current after the message, so the next round of
    // the loop declares `a`, with the new access.
    if (curr_token != tok_colon && is_member_start())
      diagnostic(ec_exp_colon);
    else
      required_token(tok_colon, ec_exp_colon);
    return true;
  }

  // Sorts out what isn't an ordinary member, then reads the specifiers once and a declarator for
  // each part between commas. On return the closing "}" of the class must still be the current
  // token if the declaration ran up to it, since scan_members ends there.
  void class_member_declaration() {
    // The method hands itself over, so declarations within such a block take the same path as
    // those outside, and blocks may be nested.
    if (scan_tested_block([this] { class_member_declaration(); })) return;
    scan_microsoft_attributes_if_any();
    if (curr_token == tok_extern && next_token() == tok_template && is_cplusplus())
      return template_declaration();
    if ((curr_token == tok_template || curr_token == tok_export) && is_cplusplus()) {
      if (is_interface()) diagnostic(ec_interface_cannot_have_member_templates);
      return template_declaration();
    }
    loop_token(tok_extension);
    // The old value comes back when the declaration ends, however it ends, so a parenthesis that
    // was not closed has no effect on the next member.
    const a_scoped_value parenthesis(owes_parenthesis_, is_cplusplus() && open_stray_parenthesis());
    if (curr_token == tok_asm && is_cplusplus()) return void(asm_declaration(/*in_function=*/false));
    // This is a quick test of the first tokens. `A::x;` and `A::T y;` begin alike, so
    // scan_special_declaration has to decide, and when it answers false the specifiers are read as
    // usual.
    const bool may_be_special = curr_token == tok_using || curr_token == tok_namespace ||
                                curr_token == tok_static_assert ||
                                (curr_token == tok_identifier && next_token() == tok_colon_colon);
    if (may_be_special && scan_special_declaration()) return;
    a_decl_specifiers specifiers = decl_specifiers(a_decl_context::member);
    // Closes the parenthesis in `(int) a;`. In `(int a);` it comes later, so member_declarator
    // tries again behind the declarator.
    close_stray_parenthesis();
    // Has to come before the declarators, because their states are made from these specifiers and
    // should see the added is_virtual.
    if (is_interface()) check_specifiers_in_interface(specifiers);
    if (curr_token == tok_semicolon) {
      member_declaration_without_declarator(specifiers);
    } else {
      const a_stop_token comma(tok_comma);
      bool is_first = true;
      do {
        if (member_declarator(specifiers, std::exchange(is_first, false))) {
          // A semicolon behind a function's body is optional. It is taken here, or scan_members
          // would report the one in `void f() {};` as extra.
          loop_token(tok_semicolon);
          return;
        }
      } while (loop_token(tok_comma));
    }
    // The brace is left for scan_members; asking for a semicolon here would give the plain error
    // in place of the milder severities.
    if (curr_token == tok_rbrace) return report_missing_semicolon_at_end();
    required_token(tok_semicolon, ec_exp_semicolon);
  }

  // (int a);    for some versions of Microsoft's compiler that is a member like others.
  static bool open_stray_parenthesis() {
    if (!settings.microsoft_bugs || settings.microsoft_version < 1310 || curr_token != tok_lparen)
      return false;
    diagnostic(ec_microsoft_parenthesized_member);
    get_token();
    // For `()` both tokens are gone and nothing is owed, so the answer is false.
    return !loop_token(tok_rparen);
  }
  void close_stray_parenthesis() {
    // The flag is cleared once the ")" has been taken, so the second call for the same declaration
    // leaves a further ")" alone.
    if (owes_parenthesis_ && loop_token(tok_rparen)) owes_parenthesis_ = false;
  }

  bool is_interface() const { return is_cplusplus() && type_->class_type_supplement->is_interface; }

  // All functions of an interface are virtual, and it has nothing else.
  static void check_specifiers_in_interface(a_decl_specifiers& specifiers) {
    if (specifiers.is_friend) pos_diagnostic(ec_interface_cannot_have_friend, specifiers.position);
    if (specifiers.storage_class == sc_typedef)
      pos_diagnostic(ec_interface_cannot_have_typedef, specifiers.position);
    if (specifiers.defines_tag && is_class_struct_union_type(specifiers.type))
      pos_diagnostic(ec_interface_cannot_be_nested_class, specifiers.position);
    // A function becomes virtual without the keyword, unless it is a friend or has a storage
    // class. Data members get the mark as well, but suits_interface turns them away before
    // check_specifiers_of_other_member could object to it.
    specifiers.is_virtual |=
        !is_opencl() && !specifiers.is_friend && specifiers.storage_class == sc_unspecified;
  }

  static bool suits_interface(const a_decl_parse_state& state) {
    // Both have been reported by check_specifiers_in_interface, so they pass without a second
    // message.
    if (state.specifiers.is_friend || state.storage_class == sc_typedef) return true;
    // The first objection that fits is the one reported, so a static data member is called a data
    // member. A false answer makes the caller skip to the next comma, semicolon or brace.
    const an_error_code objection =
        !is_function_type(state.type)                 ? ec_interface_cannot_have_data_member
        : state.storage_class == sc_static            ? ec_interface_cannot_have_static_members
        : is_constructor_or_destructor(state.locator) ? ec_interface_cannot_have_ctor_or_dtor
        : state.locator.qualified                     ? ec_interface_cannot_have_operator
                                                      : ec_no_error;
    if (objection != ec_no_error) pos_diagnostic(objection, state.locator.position);
    return objection == ec_no_error;
  }

  static void report_missing_semicolon_at_end() {
    if (settings.C_dialect == C_dialect_pcc) return;
    if (settings.strict_ansi_mode) return diagnostic(strict_severity(), ec_exp_semicolon);
    diagnostic(is_cplusplus() ? es_discretionary_error : es_warning, ec_exp_semicolon);
  }

  // The order of the tests matters: anonymous members come first because they do declare
  // something, and an error type ends the matter before the messages about useless declarations.
  // Friends must be gone before the name is looked at, since `friend class X;` would otherwise
  // pass for a plain tag.
  void member_declaration_without_declarator(a_decl_specifiers& specifiers) {
    const a_type* type = f_skip_typerefs(specifiers.type);
    const bool has_storage_class = specifiers.storage_class != sc_unspecified;
    // A storage class rules out an anonymous member: `static union { int a; };` goes on to the end
    // in C++ and gets the warning for a useless declaration.
    if (is_anonymous_member(specifiers, type) && !has_storage_class && !specifiers.is_friend)
      return declare_anonymous_member(specifiers);
    if (is_error_type(type)) return;
    if (!is_cplusplus()) {
      if (specifiers.defines_tag) return diagnostic(es_warning, ec_exp_identifier);
      return diagnostic(specifiers.attributes ? ec_attributes_with_no_decl : ec_useless_decl);
    }
    if (specifiers.is_mutable) pos_diagnostic(ec_mutable_not_allowed, specifiers.position);
    if (specifiers.is_friend) {
      if (specifiers.is_inline || specifiers.is_virtual)
        pos_diagnostic(ec_bad_friend_decl, specifiers.position);
      return declare_friend_class(specifiers, decl_scope().type);
    }
    // `struct X;` and `struct X { int a; };` have a name that can be used later, `struct { int a;
    // };` has none. `enum { a, b };` has none either, but its enumerators are of use, so the next
    // line lets it pass too.
    const bool has_name =
        specifiers.declares_something && !(specifiers.defines_tag && type->originally_unnamed);
    if (has_name || (specifiers.defines_tag && type->enum_type)) return check_specifiers_of_tag(specifiers);
    if (specifiers.storage_class == sc_typedef) return diagnostic(ec_missing_typedef_name);
    const bool has_only_attributes = specifiers.attributes && !specifiers.defines_tag;
    if (has_only_attributes) return diagnostic(ec_attributes_with_no_decl);
    // An unnamed class that is defined and not used gets a warning, while `int;` is an error
    // except in g++ mode.
    diagnostic(specifiers.defines_tag || settings.gpp_mode ? es_warning : es_error, ec_useless_decl);
  }

  // A tag alone takes no specifiers that are for functions and variables.
  static void check_specifiers_of_tag(const a_decl_specifiers& specifiers) {
    if (settings.microsoft_mode) return;
    if (specifiers.storage_class == sc_typedef)
      diagnostic(ec_missing_typedef_name);
    else if (specifiers.storage_class != sc_unspecified)
      pos_diagnostic(is_cfront() ? es_warning : es_error, ec_storage_class_not_allowed, specifiers.position);
    if (specifiers.is_virtual) pos_diagnostic(ec_virtual_not_allowed, specifiers.position);
    if (specifiers.is_inline) pos_diagnostic(es_error, ec_inline_not_allowed, specifiers.inline_position);
    if (specifiers.is_explicit) pos_diagnostic(ec_explicit_not_allowed, specifiers.position);
    if (specifiers.has_qualifier) pos_diagnostic(ec_useless_type_qualifiers, specifiers.qualifier_position);
  }

  // An unnamed union or, as an extension, struct. One with functions can't lend them to the class around it.
  // Some compilers take a name for it, too: one that a typedef has given, and in C any.
  static bool is_anonymous_member(const a_decl_specifiers& specifiers, const a_type* type) {
    if (!is_class_struct_union_type(type) || type->incomplete) return false;
    const bool may_have_name = settings.microsoft_mode || is_gnu();
    const bool is_any_taken =
        may_have_name && !is_cplusplus() && (!settings.gcc_mode || settings.gnu_version <= 30299);
    // Two things are required: the type is defined on the spot or the mode takes one defined
    // before, and it has no name of its own or the mode takes those with one. After `typedef union
    // { int a; } U;` the member `U;` meets the second condition and needs may_have_name for the
    // first.
    if (!(specifiers.defines_tag || may_have_name) || !(type->originally_unnamed || is_any_taken))
      return false;
    // Unions are accepted here whatever they declare; the look at bases and functions is for
    // structs in C++.
    if (!is_cplusplus() || is_union_type(type)) return true;
    return !type->class_type_supplement->base_classes && !type->class_type_supplement->declares_functions;
  }

  // The object is no more than its members.
  static void drop_qualifiers_of_typedef(a_decl_specifiers& specifiers) {
    // Qualifiers on a type defined on the spot, as in `const union { int a; };`, are left as they
    // are; those that come with or beside a typedef are treated here.
    if (specifiers.defines_tag || !f_get_type_qualifiers(specifiers.type)) return;
    const bool is_kept = is_gnu() && settings.gnu_version <= 30399;
    diagnostic(is_kept ? ec_nonstandard_anonymous_union_qualifier : ec_anonymous_union_qualifier_ignored);
    if (!is_kept) specifiers.type = f_skip_typerefs(specifiers.type);
  }

  void declare_anonymous_member(a_decl_specifiers& specifiers) {
    // Must come first: the state, the field and the promoted members all take their type from
    // these specifiers.
    drop_qualifiers_of_typedef(specifiers);
    const bool is_standard = is_cplusplus() && is_union_type(specifiers.type);
    if (!is_standard && (settings.report_gnu_extensions || settings.strict_ansi_mode))
      diagnostic(is_cplusplus() ? ec_nonstd_unnamed_member : ec_nonstd_unnamed_field);
    if (specifiers.is_mutable) pos_diagnostic(ec_no_mutable_allowed_on_anonymous_union, specifiers.position);
    a_decl_parse_state state(specifiers, a_decl_context::member);
    // No declarator is read, so the position for messages has to be supplied. The locator stays
    // without a name, and decl_nonstatic_data_member then makes an unnamed symbol.
    state.locator.position = specifiers.position;
    a_field* field = decl_nonstatic_data_member(state);
    // If the class being scanned turns out to be anonymous too, promote_anonymous_members knows by
    // this flag that it must go down into the field.
    field->is_anonymous_parent_object = true;
    a_type* type = f_skip_typerefs(specifiers.type);
    type->is_nonstd_anonymous_union_type |= !type->source_corresp.name;
    attach_decl_attributes(state, field, iek_field);
    // The field's symbol must exist by now, as it is the first step on the way to the promoted
    // members.
    promote_anonymous_members(specifiers.type, state.symbol);
    // In C a struct with nothing but an anonymous member thus escapes the message about missing
    // named fields.
    has_named_member_ = true;
  }

  // Tells whether it was a function with its body, which ends the declaration.
  bool member_declarator(const a_decl_specifiers& specifiers, bool is_first) {
    const a_scope_depth_guard scopes;  // a friend may be qualified
    // The place is needed for friends alone, to look at the declarator's tokens again once it has
    // been read.
    const size_t start = specifiers.is_friend ? curr_token_place() : 0;
    a_decl_parse_state state(specifiers, a_decl_context::member);
    state.locator.position = pos_curr_token;
    // A ":" at the start means a bit-field without a name, as in `int : 3;`, and there is no
    // declarator to read. A typedef can't be a bit-field, so it goes to the declarator regardless.
    if (curr_token != tok_colon || state.storage_class == sc_typedef) {
      const a_stop_token colon(tok_colon);
      declarator(state);
      close_stray_parenthesis();
      has_named_member_ = true;
    }
    // A kernel with a body can't belong to a C struct, so it is taken as a sign that the struct's
    // "}" was forgotten before it.
    if (specifiers.is_kernel && curr_token == tok_lbrace && !is_cplusplus()) {
      closing_brace_missing_before(specifiers.position);
      return true;
    }
    // In `int a, f() { }` the body is reported, but the function is still declared below, so its
    // body is dealt with and not read as members.
    if (!is_first && curr_token == tok_lbrace && is_function_type(state.type))
      diagnostic(es_error, ec_exp_semicolon);
    if (state.qualifier_in_class && !is_function_type(state.type))
      pos_diagnostic(ec_qualified_name_not_allowed, state.locator.position);
    if (any_microsoft_attributes)
      apply_microsoft_attributes(is_function_type(state.type) ? mt_member_function : mt_data_member);
    if (is_interface() && !suits_interface(state)) {
      skip_initializer();
      return false;
    }
    if (is_cplusplus()) {
      const bool is_typedef = state.storage_class == sc_typedef;
      if (specifiers.defines_tag && returns_function_or_is_one(state.type) && !settings.microsoft_mode)
        pos_diagnostic(ec_type_def_not_allowed_in_func_type_decl, specifiers.position);
      // If F is a typedef for a function type, `F : 3;` has a function type but declares no
      // function. It goes on as a field, and checked_member_type rejects the type.
      const bool is_bit_field = curr_token == tok_colon && !state.is_named();
      if (is_function_type(state.type) && !is_typedef && !is_bit_field) {
        if (specifiers.is_friend) {
          if (specifiers.is_explicit) pos_diagnostic(ec_explicit_not_allowed, specifiers.position);
          // This must be asked before the friend is declared, which may read on through a body;
          // the tokens since start would then be more than the declarator. The message has to wait
          // until afterwards, because it needs the symbol.
          const bool lacks_template = is_friend_without_template(state, tokens_since(start));
          const bool has_body = declare_friend_function(state, type_);
          if (lacks_template && state.symbol)
            pos_diagnostic(ec_probable_guiding_friend, state.locator.position, state.symbol);
          return has_body;
        }
        const bool has_body = declare_member_function(state);
        // Functions of an interface are pure without `= 0`. The symbol may be null or of another
        // kind, for example a template, so it is tested first.
        if (is_interface() && state.symbol && state.symbol->kind == sk_routine && state.symbol->function)
          state.symbol->function->pure_virtual = state.symbol->function->is_virtual;
        return has_body;
      }
      if (specifiers.is_friend) {  // whose name may have opened another scope
        pos_diagnostic(ec_bad_friend_decl, specifiers.position);
        skip_initializer();
        return false;
      }
      // Functions and friends have left by now; typedefs, static members, properties, constants
      // and fields remain.
      check_specifiers_of_other_member(state);
      check_use_of_auto_type(state);
      if (is_typedef) {
        report_missing_type_specifier(state);
        decl_typedef(state);
        return false;
      }
      if (state.storage_class == sc_static && !is_opencl()) {
        declare_static_data_member(state);
        return false;
      }
      if (state.storage_class == sc_static) {
        pos_diagnostic(ec_bad_member_storage_class, specifiers.position);
        skip_initializer();
        return false;
      }
    }
    report_missing_type_specifier(state);
    if (is_cplusplus() && is_property(specifiers)) {
      declare_property(state);
      // A width behind a property is an error, but it is scanned all the same so that the comma or
      // semicolon behind it is the next token.
      if (curr_token == tok_colon) {
        diagnostic(ec_declspec_property_not_allowed);
        get_token();
        scan_integral_constant_expression();
      }
      return false;
    }
    if (state.asm_name) pos_diagnostic(ec_field_with_asm_name_not_allowed, state.asm_name_position);
    if (is_cplusplus() && curr_token == tok_assign) {
      // `const int n = 5;` becomes a constant without a field. `int n = 5;` is reported and loses
      // its initializer, but is still declared as a field below.
      if (is_member_constant(state)) {
        declare_member_constant(state);
        return false;
      }
      diagnostic(ec_bad_data_member_initialization);
      skip_initializer();
    }
    a_field* field = decl_nonstatic_data_member(state);
    if (curr_token == tok_colon) {
      // The call may leave more than this field at the end of the list, so link_ is moved on to
      // the new end afterwards; the next field would otherwise cut off what was added.
      apply_bit_field_size(field, state.is_named());
      while (*link_) link_ = &(*link_)->next;
      *f_last_attribute_link(&state.attributes) = scan_attributes(al_postfix);
    }
    // Comes last because attributes may also stand behind a bit-field's width, and those are
    // appended to the state's list just above.
    attach_decl_attributes(state, field, iek_field);
    return false;
  }

  static bool is_property(const a_decl_specifiers& specifiers) {
    for (const an_attribute* attribute : each(specifiers.attributes))
      if (attribute->kind == ak_property) return true;
    return false;
  }

  // It is a field for its type and its name, but no part of the object.
  void declare_property(a_decl_parse_state& state) {
    if (!state.is_named()) return syntax_error(ec_exp_identifier);
    // The field isn't attached to link_, so it doesn't appear in the type's field list, and what
    // walks that list, such as promote_anonymous_members, doesn't meet it. It is reached through
    // its symbol.
    a_field* field = new_il<a_field>();
    field->type = state.type;
    state.symbol = enter_symbol(sk_field, state.locator, depth_scope_stack);
    state.symbol->field = field;
    set_source_corresp(field->source_corresp, state.symbol);
    field->source_corresp.is_class_member = true;
    set_parent_scope(field->source_corresp, type_->assoc_scope);
    attach_decl_attributes(state, field, iek_field);
  }

  // const int name = value;    without `static`, which some compilers take for a name of the value
  static bool is_member_constant(const a_decl_parse_state& state) {
    return state.is_named() && is_const_qualified_type(state.type) && is_scalar_type(state.type);
  }
  void declare_member_constant(a_decl_parse_state& state) {
    // In a class defined in the middle of an expression the value isn't evaluated. The initializer
    // is skipped and no symbol is made.
    if (expr_stack) {
      syntax_error(ec_nonstd_const_member_decl_not_allowed);
      return skip_initializer();
    }
    diagnostic(ec_nonstd_const_member);
    get_token();
    state.symbol = enter_symbol(sk_constant, state.locator, depth_scope_stack);
    // The constant has to be in place before the next lines, which fill in its name and scope
    // through the symbol.
    state.symbol->constant = get_initializer(state.type, true)->constant;
    set_source_corresp(state.symbol->constant->source_corresp, state.symbol);
    set_parent_scope(state.symbol->constant->source_corresp, type_->assoc_scope);
    record_symbol_declaration(rk_declaration | rk_definition, state.symbol, state.locator.position);
  }

  // The token found stays current, so the caller's loop can go on with the next declarator at a
  // comma, or end the declaration at a semicolon or brace.
  static void skip_initializer() { skip_tokens_before({tok_comma, tok_semicolon, tok_rbrace}); }

  // A field may have the name of its class only if that declares no constructors.
  static void check_for_name_of_constructors(const a_decl_parse_state& state) {
    const a_type* type = decl_scope().type;
    const a_symbol* constructors = type->class_type_supplement->constructors;
    // Names are compared by their header. In `struct S { S(); int S; };` the field is reported,
    // since the constructor is known by then; a typedef or static member isn't this test's
    // concern.
    if (constructors && state.storage_class == sc_unspecified && state.is_named() &&
        state.locator.header == type->source_corresp.symbol->header)
      pos_diagnostic(ec_field_name_conflicts_with_class, state.locator.position);
  }

  static void check_specifiers_of_other_member(const a_decl_parse_state& state) {
    const a_decl_specifiers& specifiers = state.specifiers;
    check_for_name_of_constructors(state);
    if (specifiers.is_thread_local) pos_diagnostic(ec_cannot_use_thread_local_storage, specifiers.position);
    if (specifiers.is_virtual) pos_diagnostic(ec_virtual_not_allowed, specifiers.position);
    if (specifiers.is_explicit) pos_diagnostic(ec_explicit_not_allowed, specifiers.position);
    if (specifiers.is_inline) pos_diagnostic(es_error, ec_inline_and_nonfunction, specifiers.inline_position);
    // `mutable` makes sense for a field that could otherwise change only with its object, so it is
    // refused beside `static` or `typedef` and on a const type.
    if (specifiers.is_mutable &&
        (state.storage_class != sc_unspecified || is_const_qualified_type(state.type)))
      pos_diagnostic(ec_mutable_not_allowed, specifiers.position);
  }

  // Makes the field, links it in and returns it, never null. A member with an unusable type is
  // still declared, with the error type, so that later uses of its name find something. The
  // previous member must be judged first, since only now is it known that another one follows it.
  a_field* decl_nonstatic_data_member(a_decl_parse_state& state) {
    reject_flexible_array_before_member();
    a_field* field = new_il<a_field>();
    field->type = checked_member_type(state.type, state.locator.position);
    // In `struct S { int n; int a[]; int b; };` this is set at `a`. At `b` it leads to the error,
    // `a` gets the error type, and the pointer is null again.
    if (is_incomplete_array_type(field->type)) flexible_array_ = field;
    if (f_skip_typerefs(field->type)->contains_flexible_array_member) flexible_member_ = field;
    if (is_cplusplus() && is_union_type(type_) && state.is_named() &&
        !is_valid_union_field(field->type, false, state.locator.position))
      field->type = error_type();
    if (is_reference_type(field->type) && state.specifiers.is_mutable)
      pos_diagnostic(ec_reference_declared_mutable, state.locator.position);
    // Uses the field's type after the corrections above, so a rejected type adds nothing of its
    // own to the class.
    note_properties_of_member(field->type);
    if (state.specifiers.is_mutable) type_->class_type_supplement->any_mutable_member = true;

    state.symbol = state.is_named() ? enter_symbol(sk_field, state.locator, depth_scope_stack)
                                    : make_unnamed_symbol(sk_field, state.locator.position);
    state.symbol->field = field;
    set_source_corresp(field->source_corresp, state.symbol);
    field->source_corresp.is_class_member = true;
    field->is_mutable = state.specifiers.is_mutable;
    set_parent_scope(field->source_corresp, type_->assoc_scope);
    if (state.is_named()) {
      record_symbol_declaration(rk_declaration | rk_definition, state.symbol, state.locator.position);
      warn_about_use_of_deprecated_type(field->type, state.locator.position);
    } else {
      // An unnamed field is recognised by its null name; promote_anonymous_members passes over
      // unnamed bit-fields for this reason.
      field->source_corresp.name = nullptr;
    }
    *link_ = field;
    // Fields are added at the end, so the list keeps the order of declaration.
    link_ = &field->next;
    return field;
  }

  // C has such arrays since 1999, and some compilers had them before.
  void end_in_flexible_array() {
    const bool is_old_gnu = is_gnu() && settings.gnu_version < 30000;
    const a_source_position position = flexible_array_->source_corresp.decl_position;
    type_->contains_flexible_array_member = true;
    if (settings.c99_mode) return;
    if (settings.strict_ansi_mode || is_old_gnu) {
      // With a severity below an error the array stays usable and the class keeps its mark. As an
      // error it gets the error type, and the mark that was set above is taken back.
      pos_diagnostic(strict_severity(), ec_incomplete_type_not_allowed, position);
      if (strict_severity() < es_error) return;
      flexible_array_->type = error_type();
      type_->contains_flexible_array_member = false;
    } else if (is_gnu() && settings.report_gnu_extensions) {
      pos_diagnostic(ec_flexible_array_is_nonstandard, position);
    }
  }

  void reject_flexible_array_before_member() {
    if (flexible_array_) {
      // The array itself loses its type, while a member that merely ends in such an array is
      // reported and keeps it.
      pos_diagnostic(ec_incomplete_type_not_allowed, flexible_array_->source_corresp.decl_position);
      flexible_array_->type = error_type();
    } else if (flexible_member_ && must_end_class(flexible_member_->type)) {
      pos_diagnostic(ec_flexible_array_member_not_allowed, flexible_member_->source_corresp.decl_position);
    }
    // Cleared in either case, so that afterwards the two can describe just the member about to be
    // declared.
    flexible_array_ = flexible_member_ = nullptr;
  }

  // Of a member whose last one is an array of any size.
  bool must_end_class(const a_type* type) const {
    // Members of a union all begin at the same place, so none of them stands behind another.
    if (is_union_type(type_)) return false;
    if (settings.microsoft_bugs) return is_union_type(type);
    return settings.microsoft_mode || (settings.c99_mode && !settings.gcc_mode);
  }

  // The first group of errors replaces the type by the error type. What follows leaves a usable
  // type: an abstract class or a reference in a union is only reported, and a named address space
  // is reported and removed.
  a_type* checked_member_type(a_type* type, a_source_position position) const {
    an_error_code message = ec_no_error;
    if (is_function_type(type)) {
      message = ec_function_type_not_allowed;
    } else if (analyze_image_type(skip_array_types(type)) != not_an_image) {
      message = ec_opencl_sema_struct_image;
    } else if (is_incomplete_type(type) && !may_be_flexible_array(type)) {
      message = ec_incomplete_type_not_allowed;
    }
    if (message != ec_no_error) {
      pos_diagnostic(message, position);
      return error_type();
    }
    if (is_cplusplus()) check_not_abstract(type, position);
    if (is_reference_type(type) && is_union_type(type_))
      pos_diagnostic(ec_ref_not_allowed_in_union, position);
    type = type_without_space_of_argument(type);
    if (address_space_of(type) == as_none) return type;
    pos_diagnostic(ec_field_type_cannot_be_qualified_with_named_address_space, position);
    return type_without_named_address_space_qualifiers(type);
  }

  bool may_be_flexible_array(const a_type* type) const {
    // The element must be complete: `T a[];` with T merely declared isn't a flexible array but an
    // error.
    if (!is_incomplete_array_type(type) || is_incomplete_type(array_element_type(type))) return false;
    if (!settings.flexible_array_members_allowed || (is_cplusplus() && has_virtual_bases(type_)))
      return false;
    // Outside Microsoft mode something must precede the array. For `struct S { int a[]; };` the
    // field list is still null here, since a field is linked in only after its type has been
    // checked, and so the array is an incomplete type. In C++ the fields of bases count as
    // preceding.
    return settings.microsoft_mode || (type_->kind == tk_struct && type_->field_list);
  }

  // Passes properties of the members up, so that the class can be asked without a walk through its
  // parts. After `struct A { const int x; };` the member in `struct B { A a[2]; };` sets
  // any_const_member for B: the array is stripped, and A has the mark.
  void note_properties_of_member(const a_type* member_type) {
    const a_type_qualifier_set qualifiers = get_original_type_qualifiers(member_type);
    const a_type* element = f_skip_typerefs(skip_array_types(member_type));
    // A reference can't be changed either.
    type_->any_const_member |=
        (qualifiers & TQ_CONST) || element->any_const_member || is_reference_type(member_type);
    type_->any_volatile_member |= (qualifiers & TQ_VOLATILE) || element->any_volatile_member;
    type_->contains_flexible_array_member |= element->contains_flexible_array_member;
    if (has_mutable_part(element)) type_->class_type_supplement->any_mutable_member = true;
  }

  a_type* const type_;
  a_field** link_;
  a_field* flexible_array_ = nullptr;   // the last field so far, if it is one
  a_field* flexible_member_ = nullptr;  // the same, if it ends in one
  bool owes_parenthesis_ = false;       // a stray "(" stands before the member
  bool has_named_member_ = false;
};

}  // namespace

// Expects the ":" before the bases or the "{" as the current token. The steps build on each other:
// bases, scope, body, layout, then the checks of the finished class. If the "{" is missing, this
// is reported and the later steps are still taken, so the type doesn't remain half done.
void scan_class_definition(a_type* type) {
  // It may be needed in the middle of another declaration.
  const a_scoped_value explicit_one(explicit_declaration, an_explicit_declaration::none);
  const a_scoped_value access_is_checked_at_once(delayed_access_check, nullptr);
  const a_scoped_value lists(open_template_argument_lists, 0);
  const a_scoped_value declared(declared_for_arguments, nullptr);
  const a_scoped_value left_out(has_left_out_space, false);
  // A limit that has been set before is kept; otherwise the one in force where the definition
  // begins is taken.
  if (type->max_member_alignment == 0) type->max_member_alignment = current_max_alignment_for_class_members();
  if (curr_token == tok_colon) scan_base_specifiers(type);
  type->assoc_scope = push_scope(sck_class_struct_union, type);
  // The bases were scanned before the class had a scope, so their fields are given it now.
  for (a_field* base : each(type->field_list)) set_parent_scope(base->source_corresp, type->assoc_scope);
  if (is_cplusplus() && type->class_type_supplement->declared_as_class)
    decl_scope().access = an_access::as_private;
  an_attribute* attributes = nullptr;
  if (curr_token != tok_lbrace) {
    diagnostic(ec_missing_class_definition);
  } else {
    // Tokens at which the surrounding declaration would stop have no meaning between these braces,
    // so the set starts empty here and the old one returns afterwards.
    const a_fresh_stop_token_set stop_tokens;
    const a_stop_token brace(tok_rbrace);
    const a_source_position opening_brace = pos_curr_token;
    get_token();
    a_class_definition_state(type).scan_members();
    attributes = scan_end_of_tag_definition(opening_brace);
    if (is_cplusplus() && type->originally_unnamed && curr_token == tok_semicolon) share_anonymous_symbols();
  }
  // Takes no type and works on the current scope, so it has to run before pop_scope.
  if (is_cplusplus() && settings.std_attributes_enabled && type->class_type_supplement->base_classes)
    check_hiding_attributes();
  pop_scope();
  attach_attributes(attributes, type, iek_type);
  // Must precede the layout, which has to find room for these fields too.
  if (is_cplusplus()) add_fields_for_virtual_members(type);
  do_class_layout(type);
  if (is_cplusplus()) {
    check_special_member_functions(type);
    check_virtual_functions(type);
    report_suppressed_members(type);
    check_dll_interface_of_class(type);
    if (inside_statement_expression() && !type->class_type_supplement->is_pod &&
        !type->class_type_supplement->lambda)
      pos_diagnostic(ec_class_def_in_statement_expr, type->source_corresp.decl_position);
  }
  check_dependent_type_fixup_list(type->source_corresp.symbol);
  if (a_template_instance* instance = is_cplusplus() ? type->class_type_supplement->instance : nullptr)
    note_members_that_are_friends(*instance);
  // A template's class may be needed in the middle of another one.
  const bool is_own_declaration = innermost_function_scope || !innermost_scope().instance;
  // The scope has been popped, so decl_scope() is the one around the class. In `struct A { struct
  // B { int f() { return n; } }; static int n; };` the end of B finds A's scope and leaves the
  // body of `f` waiting. It is scanned at the end of A, when `n` is known.
  if (is_cplusplus() && decl_scope().kind != sck_class_struct_union && is_own_declaration)
    scan_pending_bodies(a_body_time::end_of_definition);
}

}  // namespace fe
