// Collects the namespaces of the arguments' types, and looks for functions there.
#include "frontend/symbols/argument_lookup.h"

#include <algorithm>
#include <unordered_set>

#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/hidden_friends.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/template_view.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/symbols/using_directives.h"
#include "frontend/templates/template.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Gathers, from the types of a call's arguments, the namespace scopes to search and the classes
// whose hidden friends count, and then looks the name up in each scope. an_associated_namespaces
// must have been fed the argument types before its scopes are read, because befriend answers from
// the classes gathered by then. Functions found in the ordinary way come as overload sets, hidden
// friends one by one. At the end the result is cut down to what a template may see, if the call
// stands in one and doesn't depend on its parameters.
const a_scope* namespace_around(const a_scope* scope) {
  while (scope && scope->kind != sck_file && scope->kind != sck_namespace) scope = scope->parent;
  return scope ? scope : il_header.primary_scope;
}

class an_associated_namespaces {
 public:
  void add_those_of(const a_type* type) {
    check_stack();
    type = f_skip_typerefs(type);
    // The part is followed first, and the tests below still run for the type itself, so one type
    // may add through several of them.
    if (const a_type* part = f_underlying_type_of_derived_type(type)) add_those_of(part);
    if (is_ptr_to_member_type(type)) add_those_of(type->class_of_which_a_member);
    if (type->kind == tk_routine)
      for (const a_param_type* param : each(type->routine_type_supplement->param_type_list))
        add_those_of(param->type);
    if (type->enum_type) add_those_around(type);
    // insert tells whether the class is new, so a class that several arguments name is completed
    // and walked once.
    if (is_class_struct_union_type(type) && classes_.insert(type).second) add_those_of_class(type);
  }

  const std::vector<const a_scope*>& scopes() const { return scopes_; }

  // Whether one of the classes has declared the function or template a friend.
  bool befriend(const a_symbol* function) const {
    // The friend lists hold routines and templates, not symbols, so their addresses are compared
    // untyped.
    const void* entity =
        function->kind == sk_routine ? static_cast<void*>(function->routine) : function->templ;
    return std::any_of(befriending_.begin(), befriending_.end(), [=](const a_type* type) {
      const an_il_entity_list_entry* entry = type->class_type_supplement->friends;
      while (entry && entry->entity != entity) entry = entry->next;
      return entry != nullptr;
    });
  }

 private:
  void add_those_of_class(const a_type* type) {
    // Comes first because the bases and friends are read from lists that a class not yet completed
    // may lack.
    complete_class_if_possible(const_cast<a_type*>(type));
    add_those_around(type);
    for (const a_type* each_class : class_and_bases(type)) {
      befriending_.insert(each_class);
      add(namespace_around(each_class->source_corresp.parent_scope));
    }
    const a_class_type_supplement* supplement = type->class_type_supplement;
    // Only the class's own template arguments count, not those of its bases: for `struct D :
    // N::B<M::A>`, N is added but M isn't.
    if (supplement && supplement->instance) add_those_of(supplement->instance->arguments);
  }

  // A type brings the friends of the class to which it belongs.
  void add_those_around(const a_type* member) {
    const a_scope* scope = member->source_corresp.parent_scope;
    // Only the innermost class around the member counts for friends, while namespace_around climbs
    // past however many classes there are.
    if (scope && scope->kind == sck_class_struct_union) befriending_.insert(scope->assoc_type);
    add(namespace_around(scope));
  }

  // A type argument counts like the type of an argument, a template brings only the namespace
  // around it, and a pack is opened. Other kinds, such as numbers, add nothing.
  void add_those_of(const a_template_arg_list& arguments) {
    for (const a_template_arg& argument : arguments) {
      if (argument.is_pack)
        add_those_of(argument.pack);
      else if (argument.kind == tpk_type)
        add_those_of(argument.type);
      else if (argument.kind == tpk_template)
        add(namespace_around(argument.templ->scope));
    }
  }

  void add(const a_scope* scope) {
    if (std::find(scopes_.begin(), scopes_.end(), scope) != scopes_.end()) return;
    // Recorded before the recursion, so that scopes which lead back to each other end at the test
    // above.
    scopes_.push_back(scope);
    for (const a_scope* user : strong_users_of(scope)) add(user);
  }

  std::vector<const a_scope*> scopes_;
  std::unordered_set<const a_type*> classes_;      // that were looked at
  std::unordered_set<const a_type*> befriending_;  // whose hidden friends are found
};

a_symbol* function_in(const a_scope* scope, a_symbol_header* name) {
  if (scope->kind == sck_namespace) return find_member(scope, name);
  const a_translation_unit_guard unit(scope);
  a_locator locator;
  locator.header = name;
  return file_scope_id_lookup(locator);
}

// What a template calls without regard to its parameters means the same in all instances: only what stands
// before the template.
void leave_out_later_functions(std::vector<a_symbol*>& functions, const a_symbol_header* name,
                               a_source_position start) {
  const auto has_later = [](a_symbol* functions) { return as_template_sees(functions) != functions; };
  // If no set would change, the question about the parameters isn't asked. A call that may depend
  // on them keeps its later functions.
  if (std::none_of(functions.begin(), functions.end(), has_later) || may_depend_on_parameters(start, name))
    return;
  for (a_symbol*& set : functions) set = as_template_sees(set);
  // A set with nothing before the template has become null and must go, as callers get symbols
  // only.
  functions.erase(std::remove(functions.begin(), functions.end(), nullptr), functions.end());
}

}  // namespace

std::vector<a_symbol*> argument_dependent_lookup(a_symbol_header* name,
                                                 const std::vector<const a_type*>& argument_types,
                                                 const a_symbol* found, a_source_position start) {
  if (!settings.arg_dependent_lookup_enabled) return {};
  an_associated_namespaces namespaces;
  for (const a_type* type : argument_types) namespaces.add_those_of(type);
  std::vector<a_symbol*> functions;
  for (const a_scope* scope : namespaces.scopes()) {
    a_symbol* symbol = function_in(scope, name);
    if (!symbol || symbol == found || !symbol->is_function()) continue;
    // `found` is compared twice, since an ordinary lookup may have given either the whole set or
    // the set without its hidden friends. Nothing may be left when the set has hidden friends
    // only.
    if (a_symbol* visible = without_hidden_friends(symbol); visible && visible != found)
      functions.push_back(visible);
    for_each_overload(symbol, [&](a_symbol* function) {
      if (is_hidden_friend(function) && namespaces.befriend(function)) functions.push_back(function);
    });
  }
  leave_out_later_functions(functions, name, start);
  db_trace("argument_dependent_lookup", [&] {
    std::string text = "argument_dependent_lookup:\n";
    for (const a_symbol* function : functions)
      text += "  symbol list 0:" + std::string(function->name()) + '\n';
    return text;
  });
  return functions;
}

}  // namespace fe
