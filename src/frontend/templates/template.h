// Templates, their parameters and arguments, and their instances.
//
// A template is the tokens of its declaration. An instance is one more scan of them, in a scope where the
// parameters' names stand for the arguments: types as typedefs, values as constants, templates as templates.
// So no other part of the front end knows that it works for a template, and no statement ever has a dependent
// type.
//
// A class's declaration is also scanned once as a pattern, where each parameter stands for itself
// (tk_template_param, ck_template_param); so are the signatures of functions. What depends on such a
// parameter is kept as tokens.
//
// Instances are found by template and arguments, and exist once. Compare and hash an instance by its address.
#pragma once

#include <vector>

#include "frontend/lex/token_stream.h"
#include "frontend/symbols/symbol.h"

namespace fe {

struct a_template;
struct a_template_instance;

enum a_template_param_kind : uint8_t { tpk_type, tpk_nontype, tpk_template };

struct a_template_param {
  a_template_param_kind kind = tpk_type;
  bool is_pack = false;
  a_symbol_header* name = nullptr;
  a_source_position position;
  a_type* type = nullptr;  // of a tpk_type the tk_template_param; of a tpk_nontype the declared type
  const a_template* shape = nullptr;  // of a tpk_template: a template with its parameters
  a_token_span default_argument;      // empty: none
};

struct a_template_arg;

// An argument for each parameter, in their order; the one of a pack is a list again. Typedefs have been taken
// off.
struct a_template_arg_list {
  const a_template_arg* args = nullptr;
  size_t count = 0;

  const a_template_arg* begin() const { return args; }
  const a_template_arg* end() const;
};

struct a_template_arg {
  a_template_param_kind kind = tpk_type;
  bool is_pack = false;
  union {
    a_type* type = nullptr;
    const a_constant* constant;  // shared
    a_template* templ;
  };
  a_template_arg_list pack;  // instead
};
inline const a_template_arg* a_template_arg_list::end() const { return args + count; }

enum a_template_kind : uint8_t {
  templk_class,
  templk_function,
  templk_alias,
  templk_template_param,
};

struct a_template {
  a_template_kind kind = templk_class;
  a_symbol* symbol = nullptr;
  std::vector<a_template_param> params;

  a_token_span declaration;      // behind the `template <...>`, up to the body
  a_token_span body;             // from the "{" or ":" to the "}"; empty until the definition has been read
  a_scope* scope = nullptr;      // of the declaration: where its names are looked up
  uint64_t decl_seq_number = 0;  // names that were declared later aren't seen, but for arguments' own

  a_template_instance* enclosing = nullptr;  // of a member template: the instance of the class around it
  a_symbol* pattern = nullptr;  // the class or function in which the parameters stand for themselves

  // Of a class.
  a_template* primary = nullptr;        // null unless this is a partial specialisation
  a_template_arg_list specialized_for;  // its arguments for the primary template's parameters
  std::vector<a_template*> specializations;
};

struct a_template_instance {
  const a_template* templ = nullptr;
  a_template_arg_list arguments;
  a_symbol* symbol = nullptr;  // the class or function

  // Who asked for it first, which messages show and which bounds the depth. Null: the program itself.
  const a_template_instance* requested_by = nullptr;
  a_source_position position;
  int depth = 0;

  bool is_explicit_specialization = false;  // the program defines it
  bool is_explicitly_instantiated = false;
};

// For those who need a complete class, before they look into it: makes the members of an instance that has
// only been named so far. False, without a message, if the type stays incomplete.
bool complete_class_if_possible(a_type* type);

}  // namespace fe
