// Templates, their parameters and arguments, and their instances.
//
// A template is the tokens of its declarations. An instance is one more scan of them, in a scope where the
// parameters' names stand for the arguments: types as typedefs, values as constants, templates as templates.
// So no other part of the front end knows that it works for a template, and no statement ever has a dependent
// type.
//
// Only the types of function templates and the argument lists of partial specialisations are also scanned as
// patterns, in which each parameter stands for itself (tk_template_param, ck_template_param). Deduction
// compares them with the types of a program. What depends on a parameter in any other way is kept as tokens.
//
// Instances are found by template and arguments, and exist once. Compare and hash an instance by its address.
#pragma once

#include <deque>
#include <vector>

#include "frontend/lex/token_stream.h"
#include "frontend/symbols/symbol.h"

namespace fe {

struct a_template;
struct a_template_instance;
struct a_template_param;
using a_template_param_list = std::vector<a_template_param>;

enum a_template_param_kind : uint8_t { tpk_type, tpk_nontype, tpk_template };

struct a_template_param {
  a_template_param_kind kind = tpk_type;
  bool is_pack = false;
  a_symbol_header* name = nullptr;  // null for one without
  a_source_position position;
  a_type* type = nullptr;       // of a tpk_type the tk_template_param; of a tpk_nontype the declared type
  a_token_span declaration;     // of a tpk_nontype whose type depends on the parameters before it; else empty
  a_template* shape = nullptr;  // of a tpk_template: a template with its parameters
  a_token_span default_argument;                            // empty: none
  const a_template_param_list* names_in_default = nullptr;  // those of the declaration that gave it
  bool default_is_error = false;                            // and has had its message
};

struct a_template_arg;

// An argument for each parameter, in their order; the one of a pack is a list again. Typedefs have been taken
// off.
struct a_template_arg_list {
  const a_template_arg* args = nullptr;
  size_t count = 0;

  const a_template_arg* begin() const { return args; }
  const a_template_arg* end() const;
  const a_template_arg& operator[](size_t index) const;
};

struct a_template_arg {
  a_template_param_kind kind = tpk_type;
  bool is_pack = false;
  bool is_expansion = false;  // in a pattern: any number of such arguments
  uint32_t pack_element =
      0;  // in a pattern: which elements its packs stand for, from 1; 0 outside of expansions
  union {
    a_type* type = nullptr;
    const a_constant* constant;  // shared
    a_template* templ;
  };
  a_template_arg_list pack;  // instead
};
inline const a_template_arg* a_template_arg_list::end() const { return args + count; }
inline const a_template_arg& a_template_arg_list::operator[](size_t index) const { return args[index]; }

enum a_template_kind : uint8_t {
  templk_class,
  templk_function,
  templk_alias,
  templk_template_param,
};

// One declaration of a template. Each may give the parameters other names.
struct a_template_text {
  const a_template_param_list* params = nullptr;
  a_token_span tokens;  // behind the `template <...>`: a function's up to its body, a class's from ":" or "{"
  a_token_span body;    // of a function's definition
  uint64_t decl_seq_number = 0;  // the newest declaration before it: later ones aren't seen
  bool is_in_class = false;
  bool is_member_class = false;  // or a member class template, defined outside the class
  a_token_span attributes{};     // of a class, before its name; of an alias, behind it
  a_scope* seen_from = nullptr;  // if not from where the template is: the class that defines it as a friend
  an_alignment pack = 0;         // `#pragma pack` where a class is defined
  const a_template_text* around = nullptr;  // that declares it; it may name the class's parameters otherwise
  size_t behind_class_name = 0;  // the place in `tokens` where a member is named that is defined outside

  bool exists() const { return params != nullptr; }
};

struct a_template {
  a_template_kind kind = templk_class;
  a_token_kind class_key = tok_struct;
  a_symbol* symbol = nullptr;
  a_template_param_list params;  // of the first declaration, with the default arguments of all
  a_template_text declaration;   // the first
  a_template_text definition;
  a_scope* scope = nullptr;              // to which it belongs: the file, a namespace or a class
  a_scope* seen_from = nullptr;          // whose names it sees: for a friend that of the class, else the same
  int depth = 1;                         // of the parameters in patterns
  int position = 0;                      // templk_template_param: its own
  const char* dependent_name = nullptr;  // templk_template_param: instead, the tokens `T::template A`

  bool has_instances = false;  // complete classes, or functions

  // Of a function.
  a_type* pattern = nullptr;                         // its type, in which the parameters stand for themselves
  a_type_qualifier_set object_qualifiers = TQ_NONE;  // of a member function's `*this`
  bool is_exported = false;                          // another source may define it; see exported.h
  bool is_deleted = false;                           // whoever calls it is told so
  bool is_specialization = false;  // a member of an instance, which the program defines for that alone
  std::deque<a_template_text> further_defaults;  // later declarations with default arguments
  uint64_t pending_declarations = 0;             // that are being scanned for arguments, within each other

  // Of a class.
  a_template* primary = nullptr;        // null unless this is a partial specialisation
  a_template_arg_list specialized_for;  // its arguments for the primary template's parameters
  a_token_span specialized_name;        // the name with these arguments
  std::vector<a_template*> specializations;
  std::deque<a_template_text> member_definitions;  // those outside the class
};

struct a_scanned_declaration;

struct a_template_instance {
  a_template* templ = nullptr;
  a_template_arg_list arguments;
  a_symbol* symbol = nullptr;                    // the class, or the function once somebody calls it
  a_type* type = nullptr;                        // the class, or the function's type
  a_scanned_declaration* declaration = nullptr;  // the function's

  // The text that it is made from, and the arguments for its parameters. Of a class they are known when it is
  // complete, as a partial specialisation may serve.
  const a_template* source = nullptr;
  a_template_arg_list bindings;

  // Who asked for it first, which messages show and which bounds the depth. Null: the program itself.
  const a_template_instance* requested_by = nullptr;
  a_source_position position;
  int depth = 0;
  uint64_t repetitions = 0;  // how many of those that asked are made from the same text

  const char* kernel_name = nullptr;       // that the program gives a kernel
  const a_template_text* names = nullptr;  // of the parameters, if not those of the first declaration
  size_t scanned_member_definitions = 0;   // of a class: how many of those outside it

  bool is_explicit_specialization = false;  // the program defines it
  bool is_old_specialization = false;       // of a function: without `template <>`
  bool is_explicitly_instantiated = false;
  bool leaves_out_space = false;  // of a function or an alias: see type_without_space_of_argument
  bool is_elsewhere = false;      // another unit has what isn't inline
  bool is_being_scanned = false;  // a class, or the type of an alias template

  // For errors in the template itself. An argument may decide on what a name of its means.
  bool is_trial = false;
  bool has_unknown_names = false;
};

// The instance that the symbol is the class or function of, or null.
const a_template_instance* instance_with_symbol(const a_symbol& symbol);

// The class template that a name stands for where arguments follow it, or null. Within a class made from a
// template, its name means the class otherwise.
a_template* class_template_of(const a_symbol* symbol);
// Whether one of the functions is a template.
bool has_function_template(a_symbol* symbol);

// While the declaration of a template is scanned, whose parameters stand for themselves.
inline thread_local bool in_template_pattern = false;

// The function template whose declaration is scanned for arguments, or null. It may be a friend.
inline thread_local const a_template* declared_for_arguments = nullptr;

// For those who need a complete class, before they look into it: makes the members of an instance that has
// only been named so far. False, without a message, if the type stays incomplete.
bool complete_class_if_possible(a_type* type);

}  // namespace fe
