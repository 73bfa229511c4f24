/*
 * Keeps a set, for the run, of the symbols that only friend declarations have introduced, and
 * takes them out of lookup results. A friend enters the set at its first declaration and leaves it
 * once it is declared outside of a class; either change drops the reduced overload sets that were
 * cached. While any_hidden_friends is false, queries return before they touch that state.
 */
#include "frontend/symbols/hidden_friends.h"

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/symbols/symbol_table.h"

namespace fe {
namespace {

struct the_hidden_friends {
  std::unordered_set<const a_symbol*> symbols;
  // What is left of overload sets, by their newest members.
  std::unordered_map<const a_symbol*, a_symbol*> visible_sets;
};

// The option decides first. In GNU C++ mode the version does, with one limit for functions and one
// for the rest: at 40050 a function is still injected, a class no longer.
bool is_injected(const a_symbol* symbol) {
  if (friend_injection) return *friend_injection;
  if (settings.gpp_mode) return settings.gnu_version < (symbol->is_function() ? 40100 : 40001);
  return !settings.strict_ansi_mode;
}

a_symbol* make_visible_set(const a_symbol* set) {
  std::vector<a_symbol*> functions;
  for (a_symbol* member = set->overloads; member; member = member->next_in_name_chain)
    if (!is_hidden_friend(member)) functions.push_back(member);
  if (functions.empty()) return nullptr;
  // The copy keeps the set's own properties and gets another member list, so the original stays
  // whole for lookups that do see hidden friends.
  auto* visible = alloc_record<a_symbol>(*set);
  visible->overloads = make_joint_overload_set(functions)->overloads;
  return visible;
}

}  // namespace

void hide_new_friend(const a_symbol* symbol, uint64_t last_declaration) {
  if (symbol->decl_seq_number <= last_declaration || is_injected(symbol)) return;
  the_hidden_friends& hidden = run_state<the_hidden_friends>();
  hidden.symbols.insert(symbol);
  hidden.visible_sets.clear();
  any_hidden_friends = true;
}

void show_friend(const a_symbol* symbol) {
  if (!any_hidden_friends) return;
  the_hidden_friends& hidden = run_state<the_hidden_friends>();
  if (hidden.symbols.erase(symbol)) hidden.visible_sets.clear();
}

bool is_hidden_friend(const a_symbol* symbol) {
  return any_hidden_friends && run_state<the_hidden_friends>().symbols.count(symbol);
}

a_symbol* without_hidden_friends(a_symbol* symbol) {
  if (!any_hidden_friends || !symbol) return symbol;
  if (symbol->kind != sk_overloaded_function) return is_hidden_friend(symbol) ? nullptr : symbol;
  if (!find_overload(symbol, is_hidden_friend)) return symbol;
  // A null result is cached, too: is_new, not the value, tells whether the set has been made.
  const auto [entry, is_new] =
      run_state<the_hidden_friends>().visible_sets.try_emplace(symbol->overloads, nullptr);
  if (is_new) entry->second = make_visible_set(symbol);
  return entry->second;
}

}  // namespace fe
