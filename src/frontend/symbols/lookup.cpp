// Finds what a name stands for. The head of a name chain is the answer to most questions; a builtin is
// declared when it first would be.
#include "frontend/symbols/lookup.h"

#include "frontend/decl/declarations.h"
#include "frontend/decl/linkage.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/opencl/environment.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/hidden_friends.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/symbols/template_view.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/symbols/using_directives.h"
#include "frontend/templates/scopes.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Searches only if the locator has neither an error nor a symbol yet, and stores the answer in it,
// so a second lookup with the same locator is free and agrees with the first. A null answer isn't
// remembered as such: the next call searches again. A qualifier that already carries a template
// class makes the search unnecessary.
template <class Search>
a_symbol* look_up_once(a_locator& locator, Search search) {
  if (locator.error_name) return nullptr;
  if (!locator.symbol) {
    a_symbol* named = locator.qualified ? locator.qualified->template_class : nullptr;
    locator.symbol = named ? named : search(locator.header);
  }
  return locator.symbol;
}

a_symbol* find_in_scope(a_symbol_header* header, a_name_space name_space, a_scope_number scope) {
  // This has to come before the head of the chain is read, or a builtin declared here would be
  // missed.
  if (scope == file_scope_number && name_space == ns_ordinary) declare_pending_builtins(header);
  // Scope numbers fall along the chain, from inner to outer scopes. With symbols of 9, 5 and 2, a
  // search for 5 stops at the second; one for 4 stops at the third, whose number differs, and
  // gives null.
  a_symbol* symbol = header->current_symbols[name_space];
  while (symbol && symbol->scope_number > scope) symbol = symbol->next_in_name_chain;
  return symbol && symbol->scope_number == scope ? known_to_translation_unit(symbol) : nullptr;
}

// C++ alone.

// What a lookup sees of a symbol that belongs to the file scope or a namespace. One for a tag finds hidden
// friends, too: to name a class with its key declares it.
a_symbol* as_seen(a_symbol* symbol, a_sought sought) {
  // The template's view comes first, so that the hidden friends are taken out of the very set that
  // is returned.
  symbol = as_template_sees(symbol);
  return sought == a_sought::tag ? symbol : without_hidden_friends(symbol);
}

// The innermost of a name chain, without the locals of a function that an instantiation interrupts.
a_symbol* innermost_on_chain(const a_symbol_header* header, a_name_space name_space, a_sought sought) {
  // If locals below 12 are hidden, a symbol of scope 7 is passed by and one of scope 15 is found.
  // Those of the file scope have a low number, too, but stay visible.
  const a_scope_number hidden_below = innermost_scope().hides_locals_below;
  const auto is_passed_by = [=](const a_symbol* symbol) {
    const bool is_hidden = symbol->scope_number < hidden_below && symbol->scope_number != file_scope_number;
    return is_hidden || !is_sought(symbol, sought);
  };
  a_symbol* symbol = header->current_symbols[name_space];
  while (symbol && is_passed_by(symbol)) symbol = symbol->next_in_name_chain;
  // Only a symbol of the file scope depends on the translation unit, the template's view and
  // hidden friends. A local one is returned as it is.
  return symbol && symbol->scope_number == file_scope_number
             ? as_seen(known_to_translation_unit(symbol), sought)
             : symbol;
}

// A tag is an ordinary name, too; in one scope the other name hides it.
a_symbol* innermost_on_chains(const a_symbol_header* header, a_sought sought) {
  a_symbol* tag = innermost_on_chain(header, ns_tag, sought);
  if (sought == a_sought::tag) return tag;
  a_symbol* symbol = innermost_on_chain(header, ns_ordinary, sought);
  // With equal numbers the ordinary name wins: of a struct and a function `stat` in one scope, the
  // function is found. A tag in scope 8 wins over an ordinary name in scope 5.
  return symbol && (!tag || symbol->scope_number >= tag->scope_number) ? symbol : tag;
}

// Of a namespace.
a_symbol* own_member(const a_scope* scope, const a_symbol_header* header, a_sought sought) {
  // Ordinary names are tried first, then tags if there was nothing that fits. What the second
  // search finds is tested as well, since it may be of a kind that isn't sought.
  a_symbol* symbol = sought == a_sought::tag ? nullptr : as_seen(find_in_member_table(scope, header), sought);
  if (!symbol || !is_sought(symbol, sought))
    symbol = as_seen(find_in_member_table(scope, header, true), sought);
  return symbol && is_sought(symbol, sought) ? symbol : nullptr;
}

// What a scope's own symbol and the nominated namespaces whose members seem to stand beside it have.
a_found_name find_with_nominated(a_symbol* own, const a_scope* scope, const a_symbol_header* header,
                                 a_sought sought, bool follows_directives = true) {
  const std::vector<a_nomination>& nominations = active_nominations();
  // The usual case: with no nominations there is nothing to join with the scope's own symbol, and
  // no ambiguity can arise.
  if (nominations.empty() || !follows_directives) return {skip_projection(own)};
  a_lookup_set found;
  found.add(own);
  // A nomination counts at one scope alone, the one its members seem to stand in. The walk
  // outwards therefore meets its members there, not where the directive was written.
  for (const a_nomination& nomination : nominations)
    if (nomination.seen_in == scope) found.add(own_member(nomination.nominated, header, sought));
  return {found.symbol(), found.is_ambiguous()};
}

// The scopes with members are searched from the innermost outwards, up to that of the innermost local name.
enum class a_search_of_classes { none, without_dependent_bases, all };
a_found_name innermost_name_as_declared(const a_symbol_header* header, a_sought sought,
                                        a_search_of_classes classes) {
  // The local name comes first because its scope number limits the walk below. If it is in scope
  // 20, a class scope numbered 25 is searched before it is accepted, while one numbered 15 lies
  // further out and is hidden by it. Without a local name the limit is the file scope.
  a_symbol* local = innermost_on_chains(header, sought);
  const a_scope_number number_of_local = local ? local->scope_number : file_scope_number;
  // An entry's member_scope_depth leads to the nearest entry with members, which may be the entry
  // itself. The step therefore starts from the one below, or the loop would stay in place. Zero
  // means that there are no more.
  for (int depth = innermost_scope().member_scope_depth; depth;
       depth = scope_stack[depth - 1].member_scope_depth) {
    const a_scope_stack_entry& entry = scope_stack[depth];
    if (entry.number <= number_of_local) break;
    if (entry.kind != sck_namespace) {
      // Classes are passed over, but the walk goes on: a namespace further out may still have the
      // name.
      if (classes == a_search_of_classes::none) continue;
      const bool skips_dependent_bases = classes == a_search_of_classes::without_dependent_bases;
      const a_found_name member = find_class_member(entry.il_scope, header, sought, skips_dependent_bases);
      if (member.symbol) return member;
      continue;
    }
    const a_found_name found =
        find_with_nominated(own_member(entry.il_scope, header, sought), entry.il_scope, header, sought);
    if (found.symbol) return found;
  }
  // A name in a block is final. One of the file scope, or none at all, still has to be joined with
  // the members of nominated namespaces that seem to stand there.
  if (number_of_local != file_scope_number) return {skip_projection(local)};
  return find_with_nominated(local, scope_stack[file_scope_depth].il_scope, header, sought);
}

bool is_class_member(const a_symbol* symbol) {
  return symbol && symbol->member_of && symbol->member_of->kind == sck_class_struct_union;
}

// Adds what the name means at the place that needs the instance: an option for programs that rely on it.
void add_name_where_instance_is_needed(a_found_name& found, const a_symbol_header* header, a_sought sought) {
  // Stops at the innermost instantiation. Reaching the file scope means that none is under way, so
  // there is no other place to ask.
  int depth = depth_scope_stack;
  while (depth > file_scope_depth && scope_stack[depth].kind != sck_instantiation) --depth;
  if (depth == file_scope_depth || is_class_member(found.symbol)) return;
  // Makes the second lookup start just outside of the instantiation. The old depth returns at the
  // end of the function, on the early return as well.
  const a_scoped_value place(depth_scope_stack, depth - 1);
  const a_found_name other = innermost_name_as_declared(header, sought, a_search_of_classes::all);
  // Only functions can be joined. A variable that the template sees is kept, and a type seen at
  // the other place adds nothing. If the template sees no name, the other functions are the whole
  // answer.
  if (!other.symbol || !other.symbol->is_function() || (found.symbol && !found.symbol->is_function())) return;
  a_lookup_set functions;
  functions.add(found.symbol);
  functions.add(other.symbol);
  found = {functions.symbol(), functions.is_ambiguous()};
}

// Within a class that is made from a template, the template's name means the class. What the arguments decide
// is only searched for names that nobody else has.
a_found_name innermost_name(const a_symbol_header* header, a_sought sought) {
  const bool has_dependent_names = settings.do_dependent_name_processing || settings.gpp_mode;
  const bool is_template = innermost_scope().instance && has_dependent_names;
  // Within an instance the first search leaves out dependent bases, so a function of the file
  // scope wins over a member of the same name in a base that depends on the arguments. The second
  // search includes those bases and runs only if the first found nothing.
  a_found_name found = innermost_name_as_declared(
      header, sought, is_template ? a_search_of_classes::without_dependent_bases : a_search_of_classes::all);
  if (!found.symbol && is_template)
    found = innermost_name_as_declared(header, sought, a_search_of_classes::all);
  if (!has_dependent_names && settings.nonstandard_instantiation_lookup_enabled && innermost_scope().instance)
    add_name_where_instance_is_needed(found, header, sought);
  if (found.symbol && found.symbol->kind == sk_class_template)
    found.symbol = class_around_for_template(found.symbol);
  db_trace("scope_stack_lookup", [&] {
    return "Scope stack lookup of " + std::string(header->name) +
           ", initial lookup scope=" + std::to_string(depth_scope_stack) +
           (found.symbol ? "\nScope stack lookup returning it\n" : "\n");
  });
  return found;
}

// What `friend class name;` means: a class of the innermost namespace or block, if it has been declared
// there.
a_found_name name_for_friend_as_declared(const a_symbol_header* header, a_sought sought) {
  // In these modes the name is looked up like others, so a class of a scope further out is found
  // as well.
  const bool reaches_further = settings.microsoft_mode || (settings.gpp_mode && settings.gnu_version < 40000);
  if (reaches_further) return innermost_name(header, sought);
  const a_scope_stack_entry& around = scope_stack[decl_level_around_class()];
  // Covers the classes that lie between the friend declaration and the level around them, as their
  // members can be named, too. Other scopes on the way are skipped.
  for (int depth = innermost_scope().member_scope_depth; depth > around.depth;
       depth = scope_stack[depth - 1].member_scope_depth) {
    if (scope_stack[depth].kind != sck_class_struct_union) continue;
    const a_found_name member = find_class_member(scope_stack[depth].il_scope, header, sought);
    if (member.symbol) return member;
  }
  a_symbol* local = innermost_on_chains(header, sought);
  // Anything further out than the level around the class doesn't count. If that level is a block
  // numbered 12, a class of scope 9 isn't near, and the result is empty instead of that class.
  const bool is_near = local && local->scope_number >= around.number;
  if (is_near && local->scope_number > file_scope_number) return {local};
  if (around.kind != sck_namespace && around.kind != sck_file) return {};
  a_symbol* own = around.kind == sck_namespace ? own_member(around.il_scope, header, sought) : local;
  // The namespace's own members always count here, those of nominated namespaces only in GNU C++
  // mode.
  return find_with_nominated(own, around.il_scope, header, sought, settings.gpp_mode);
}

a_found_name name_for_friend(const a_symbol_header* header, a_sought sought) {
  a_found_name found = name_for_friend_as_declared(header, sought);
  if (found.symbol && found.symbol->kind == sk_class_template)
    found.symbol = class_around_for_template(found.symbol);
  return found;
}

// Builtins are declared once a name is looked up that nothing hides.
a_found_name innermost_declared_name(a_symbol_header* header) {
  const a_found_name found = innermost_name(header, a_sought::any);
  // A name of the file scope doesn't hide a builtin, as both would stand in the same scope. Only
  // one with a higher scope number leaves the builtins undeclared.
  const bool hides_builtins = found.symbol && found.symbol->scope_number > file_scope_number;
  if (!header->pending_builtins || hides_builtins) return found;
  declare_pending_builtins(header);
  // The first answer is out of date by now: the chain may have got a symbol where there was none.
  return innermost_name(header, a_sought::any);
}

// `__super::name`: functions of several bases are one set.
a_found_name name_in_bases(const a_type* type, const a_symbol_header* header, a_sought sought) {
  a_lookup_set found;
  for (const a_base_class* base : each(type->class_type_supplement->base_classes)) {
    const a_found_name member = find_class_member(base->type->assoc_scope, header, sought);
    // An ambiguity within one base settles the matter, whatever the others have. Otherwise the set
    // compares what the direct bases gave.
    if (member.is_ambiguous) return member;
    found.add(member.symbol);
  }
  a_symbol* symbol = found.symbol();
  if (symbol && !symbol->member_of)
    symbol->member_of = type->assoc_scope;  // a set of several bases' functions
  return {symbol, found.is_ambiguous()};
}

// `C::C`, which is the class where only a type can stand. Elsewhere it names the constructors.
a_symbol* class_named_by_itself(const a_locator& locator) {
  const a_type* type = locator.qualified->class_type;
  a_symbol* symbol = type && !locator.qualified->names_bases ? type->source_corresp.symbol : nullptr;
  // Comparing the headers compares the names. The result is null for a namespace, for `__super`,
  // and if the last name isn't that of the class.
  return symbol && symbol->header == locator.header ? symbol : nullptr;
}

// The order of the cases matters. `C::C` has to be caught before the members are searched, as it
// gives the constructors if anything is sought and the class if a tag or type is. `__super` comes
// before the search of a class, as it stands for the bases and not for the class itself.
a_found_name qualified_name(const a_locator& locator, a_sought sought = a_sought::any) {
  const a_scope* scope = locator.qualified->scope;
  if (!scope) return {};
  if (a_symbol* symbol = class_named_by_itself(locator))
    return {sought == a_sought::any ? symbol->type->class_type_supplement->constructors : symbol};
  if (locator.qualified->names_bases)
    return name_in_bases(locator.qualified->class_type, locator.header, sought);
  if (scope->kind == sck_class_struct_union || scope->kind == sck_enum)
    return find_class_member(scope, locator.header, sought);
  a_lookup_set found;
  if (scope->kind == sck_file) {
    // The file scope is read from the name chains instead of a member table, but in the same order
    // as in own_member: ordinary names, then tags.
    a_symbol* own = sought == a_sought::tag
                        ? nullptr
                        : as_seen(find_in_scope(locator.header, ns_ordinary, file_scope_number), sought);
    if (!own || !is_sought(own, sought))
      own = as_seen(find_in_scope(locator.header, ns_tag, file_scope_number), sought);
    if (own && is_sought(own, sought)) found.add(own);
  } else {
    found.add(own_member(scope, locator.header, sought));
  }
  // A scope's own member normally keeps nominated namespaces out, so they are asked only if it has
  // none. Strong directives are the exception: if the own member is a function, others may have to
  // join its set.
  if (found.is_empty() ? any_using_directives : any_strong_directives && found.symbol()->is_function())
    add_members_of_nominated(found, scope, locator.header, sought);
  return {found.symbol(), found.is_ambiguous()};
}

// Reports an ambiguity, and makes the name an error.
a_symbol* unambiguous(const a_found_name& found, a_locator& locator) {
  // If the candidates are instances of templates, a `<` that follows can still decide between
  // them, so the symbol is passed on without a message.
  if (!found.is_ambiguous || (found.is_of_several_instances && next_token() == tok_lt)) return found.symbol;
  pos_diagnostic(ec_ambiguous_name, locator.position, found.symbol);
  // Later lookups with this locator return null at once, so the ambiguity is reported only once.
  locator.error_name = true;
  return nullptr;
}

a_symbol* as_type_name(a_symbol* symbol) {
  return symbol && (symbol->kind == sk_type || symbol->is_tag()) ? symbol : nullptr;
}

// In C, a declaration within a block is no longer visible after the block, but the external entity
// is still known. It is declared anew with the same type, and a diagnostic says so. Null means
// that there is none, or only one that was declared implicitly.
a_symbol* redeclare_out_of_scope_extern(const a_locator& locator) {
  const a_symbol* external = find_external_symbol(locator);
  if (!external || external->extern_descr->implicitly_declared) return nullptr;

  pos_diagnostic(ec_using_out_of_scope_declaration, locator.position, external);
  // A copy, as the locator can't be changed here. The caller's gets its symbol from look_up_once.
  a_locator name = locator;
  a_symbol* symbol = decl_implicit_extern(name, external->extern_descr->type);
  source_corresp_entry_for_symbol(symbol)->referenced = true;
  return symbol;
}

// Entities of different namespaces are different, unless both have C linkage: `extern "C" void
// f(int)` in two namespaces is one function. Without a routine type a variable is meant. With one,
// the parameters have to agree, so f(int) isn't taken for f(long).
bool declares_same_entity(const a_symbol* external, const a_type* routine_type) {
  const an_extern_symbol_descr& descr = *external->extern_descr;
  if (external->member_of != innermost_namespace_scope() &&
      !(descr.has_c_linkage && in_c_linkage_specification))
    return false;
  if (!routine_type) return external->kind == sk_extern_variable;
  return external->kind == sk_extern_routine && is_function_type(descr.type) &&
         param_types_are_identical(routine_type, descr.type);
}

}  // namespace

// An ambiguity is neither reported nor noted here.
a_symbol* innermost_ordinary_name(const a_symbol_header* header) {
  return innermost_name(header, a_sought::any).symbol;
}

// The locator needs a qualifier record, even for a name without a qualifier. Nothing is stored in
// it and no ambiguity is reported, so a later lookup with the same locator starts afresh.
a_symbol* type_name_lookup(const a_locator& locator) {
  if (locator.qualified->template_class) return locator.qualified->template_class;
  if (locator.error_name) return nullptr;
  if (!locator.qualified->is_qualified()) return type_name_lookup(locator.header);
  // GNU C++ knows that a type is meant.
  a_symbol* itself = settings.gpp_mode ? class_named_by_itself(locator) : nullptr;
  // In other modes `C::C` gives the constructors, which are no type, and so the answer is null.
  return itself ? itself : as_type_name(qualified_name(locator).symbol);
}

a_symbol* normal_id_lookup(a_locator& locator, a_sought sought) {
  return look_up_once(locator, [&](a_symbol_header* header) {
    if (is_cplusplus()) {
      // Pending builtins matter only to an unqualified name of any kind. A search for a tag or
      // type skips them.
      const a_found_name found = is_qualified(locator)     ? qualified_name(locator, sought)
                                 : sought == a_sought::any ? innermost_declared_name(header)
                                                           : innermost_name(header, sought);
      return unambiguous(found, locator);
    }
    a_symbol* symbol = header->current_symbols[ns_ordinary];
    // In C the head of the chain is the innermost declaration, and within a block it is final. At
    // the file scope the chain is read again through find_in_scope, which first declares builtins.
    if (symbol && symbol->scope_number != file_scope_number) return symbol;
    symbol = find_in_scope(header, ns_ordinary, file_scope_number);
    return symbol || settings.strict_ansi_mode ? symbol : redeclare_out_of_scope_extern(locator);
  });
}

a_symbol* type_name_lookup(const a_symbol_header* header) {
  a_symbol* symbol = peek_id_lookup(header);
  // A name that is found but isn't a type gives null at once. The search in nested classes is for
  // names that nobody has declared.
  return symbol || !settings.anachronisms_allowed ? as_type_name(symbol) : find_nested_type(header);
}

// Before there were nested scopes, a type within a class belonged to the scope around it.
static a_symbol* find_nested_type_in(const a_scope* scope, const a_symbol_header* header, int& count) {
  // The recursion goes as deep as the classes are nested in the source.
  check_stack();
  a_symbol* found = nullptr;
  for (const a_type* type : each(scope->types)) {
    // A typedef of a class would lead to the same members again, and a single nested type would
    // then count as two.
    if (!is_class_struct_union_type(type) || !type->assoc_scope || type->kind == tk_typeref) continue;
    a_symbol* nested = as_type_name(find_in_member_table(type->assoc_scope, header));
    if (!nested) nested = as_type_name(find_in_member_table(type->assoc_scope, header, true));
    // The count covers all levels, while `found` merely holds the latest hit. With A::T and B::T
    // the count is 2, and find_nested_type gives null instead of choosing one.
    if (nested && ++count) found = nested;
    if (a_symbol* deeper = find_nested_type_in(type->assoc_scope, header, count)) found = deeper;
  }
  return found;
}

a_symbol* find_nested_type(const a_symbol_header* header) {
  int count = 0;
  a_symbol* found = find_nested_type_in(innermost_namespace_scope(), header, count);
  return count == 1 ? found : nullptr;
}

a_symbol* nonmember_operator_lookup(a_symbol_header* header) {
  // Leaves out the classes around the expression, as only functions outside of classes are wanted.
  // A name that isn't a function still ends the search and gives null.
  a_symbol* symbol = innermost_name_as_declared(header, a_sought::any, a_search_of_classes::none).symbol;
  return symbol && symbol->is_function() ? symbol : nullptr;
}

a_symbol* curr_scope_id_lookup(a_locator& locator, a_name_space name_space) {
  return look_up_once(locator, [=](a_symbol_header* header) {
    // Only the scope that declarations go to is searched, never one around it: an outer name is no
    // earlier declaration of a new one. In C++, classes and namespaces keep their names in a
    // member table, blocks on the chains.
    const a_scope_stack_entry& scope = decl_scope();
    if (is_cplusplus() && has_members(scope.kind))
      return find_in_member_table(scope.il_scope, header, name_space == ns_tag);
    return find_in_scope(header, name_space, scope.number);
  });
}

a_symbol* file_scope_id_lookup(a_locator& locator) {
  return look_up_once(
      locator, [](a_symbol_header* header) { return find_in_scope(header, ns_ordinary, file_scope_number); });
}

a_symbol* curr_tag_symbol(a_locator& locator) {
  return look_up_once(locator, [&](a_symbol_header* header) {
    // C has neither qualifiers nor namespaces, so the head of the tag chain is the innermost tag.
    if (!is_cplusplus()) return known_to_translation_unit(header->current_symbols[ns_tag]);
    return unambiguous(is_qualified(locator) ? qualified_name(locator, a_sought::tag)
                                             : innermost_name(header, a_sought::tag),
                       locator);
  });
}

a_symbol* friend_class_lookup(a_locator& locator, a_sought sought) {
  return look_up_once(locator, [&](a_symbol_header* header) {
    return unambiguous(name_for_friend(header, sought), locator);
  });
}

a_symbol* find_member(const a_scope* scope, const a_symbol_header* header) {
  // These go through the class lookup, while a namespace's table is read directly. An ambiguity
  // isn't passed on to the caller.
  const bool is_type = scope->kind == sck_class_struct_union || scope->kind == sck_enum;
  return is_type ? find_class_member(scope, header).symbol
                 : skip_projection(find_in_member_table(scope, header));
}

a_symbol* class_qualified_id_lookup(a_locator& locator, a_type* class_type) {
  return look_up_once(locator, [&](a_symbol_header* header) {
    // The scope belongs to the class itself, not to a typedef for it. For a qualified name, as in
    // `p->B::x`, the qualifier decides and this scope isn't used.
    const a_scope* scope = f_skip_typerefs(class_type)->assoc_scope;
    if (!is_cplusplus()) return find_in_member_table(scope, header);
    return unambiguous(is_qualified(locator) ? qualified_name(locator) : find_class_member(scope, header),
                       locator);
  });
}

// A member function of a local class doesn't see the labels around the class.
a_symbol* find_label_symbol(const a_symbol_header* header) {
  a_symbol* symbol = header->current_symbols[ns_label];
  if (!symbol || depth_innermost_function_scope == no_scope_depth) return symbol;
  // If the innermost function has scope 30, a label of scope 20 belongs to a function around it
  // and is hidden. Outside of a function no such limit applies.
  return symbol->scope_number >= scope_stack[depth_innermost_function_scope].number ? symbol : nullptr;
}

a_symbol* find_external_symbol(const a_locator& locator, const a_type* routine_type) {
  if (locator.error_name) return nullptr;
  declare_pending_builtins(locator.header);
  a_symbol* symbol = known_to_translation_unit(locator.header->current_symbols[ns_extern]);
  // In C++ several externals can share a name, differing in namespace or parameters, so the chain
  // is searched for the right one. In C the first is returned whatever its type, and the routine
  // type isn't looked at.
  while (is_cplusplus() && symbol && !declares_same_entity(symbol, routine_type))
    symbol = known_to_translation_unit(symbol->next_in_name_chain);
  return symbol;
}

}  // namespace fe
