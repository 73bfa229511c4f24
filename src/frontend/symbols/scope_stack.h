// The scopes that are open where the parser stands, with the file scope at depth 0.
//
// A block, a function or a prototype is opened once. A namespace or a class can be opened again, by
// reopen_scope, for a further part of the namespace, a member's body or a definition outside its class: what
// was declared in it is found again, as its members aren't tied to the entry but to the IL scope.
//
// An instance of a template is scanned wherever it is needed, but sees the names of the place where the
// template stands. So its scopes begin with an sck_instantiation. That hides all scopes below but the file's,
// and in that and in namespaces whatever was declared later than the template.
#pragma once

#include <exception>

#include "frontend/symbols/symbol.h"

namespace fe {

struct a_pending_pragma;

// An `extern` in a block may refine its entity's type; the earlier type comes back when the block ends.
struct an_etype_fixup {
  an_etype_fixup* next;
  a_type* earlier_type;
  a_variable* variable;
  a_routine* routine;  // instead
};

// `using namespace`: in lookups, the members of `nominated` seem to be declared in the scope that contains
// both it and the directive.
struct a_using_directive {
  a_using_directive* next;
  a_namespace* nominated;
  a_source_position position;
};

struct a_template_instance;
struct a_template_text;
struct a_translation_unit;

// What the names of a block belong to that a statement has opened for its head.
enum class a_declared_part : uint8_t { none, condition, for_init, handler, handler_of_function };

struct a_scope_stack_entry {
  a_scope_number number;  // greater than those of the entries below
  a_scope_kind kind;
  int depth;
  int loop_body_depth;     // of the innermost block that is a loop's body, this one included; else 0
  int member_scope_depth;  // of the innermost scope with members, this one included; else 0
  a_scope_number hides_locals_below;  // the number of the innermost sck_instantiation, or 0
  uint64_t newest_visible;            // in an instance: the last decl_seq_number that it sees; else 0

  a_symbol* symbols;  // in the order of their declarations
  a_symbol* last_symbol;
  a_scope* il_scope;         // null for a block or prototype until ensure_il_scope_exists
  a_type* type;              // the struct, union or enumeration, or a prototype's routine type
  a_routine* routine;        // of a function
  an_access access;          // of a class: that of the members which are being declared
  a_declared_part declares;  // of a block

  an_etype_fixup* etype_fixups;
  a_pending_pragma* curr_construct_pragmas;
  a_using_directive* using_directives;   // of a block or the file; a namespace keeps its own
  a_template_instance* instance;         // the innermost that is being scanned, or null
  const a_template_text* template_text;  // the declaration from which it is scanned

  uint16_t translation_unit;  // of a file scope: what its symbols are marked with

  uint64_t last_label_decl_seq;  // of a function: decl_seq_counter when its newest label was defined

  // The IL scopes of the blocks inside that have ended; they go to the nearest entry that has an IL scope.
  a_scope* first_child_scope;
  a_scope* last_child_scope;

  // What the pop restores.
  a_stdc_pragma_value fp_contract_at_push;
  a_stdc_pragma_value fenv_access_at_push;
  a_stdc_pragma_value cx_limited_range_at_push;
  int decl_scope_at_push;
  int function_depth;                // depth_innermost_function_scope while this entry is the innermost
  a_translation_unit* unit_at_push;  // null: the same
};

// Entries never move, so a reference to one stays good until it is popped.
struct a_scope_stack {
  a_scope_stack_entry** entries = nullptr;
  int capacity = 0;

  a_scope_stack_entry& operator[](int depth) const { return *entries[depth]; }
};

constexpr int file_scope_depth = 0;
constexpr a_scope_number file_scope_number = 0;

inline thread_local a_scope_stack scope_stack{};
inline thread_local int depth_scope_stack = -1;
// The entry that receives declarations: the innermost that isn't a struct or union.
inline thread_local int decl_scope_level = -1;
inline thread_local int depth_innermost_function_scope = -1;
inline thread_local a_scope* innermost_function_scope = nullptr;

// Whether the symbols of such a scope are members. In C, only the fields of a struct are.
constexpr bool has_members(a_scope_kind kind) {
  return kind == sck_class_struct_union || kind == sck_namespace || kind == sck_enum;
}

inline a_scope_stack_entry& innermost_scope() { return scope_stack[depth_scope_stack]; }
inline a_scope_stack_entry& decl_scope() { return scope_stack[decl_scope_level]; }

// Whether declarations go to the file scope or a namespace.
inline bool at_namespace_scope() {
  const a_scope_kind kind = decl_scope().kind;
  return kind == sck_file || kind == sck_namespace;
}
// The depth of the innermost scope that receives declarations and is neither a class nor a prototype.
int decl_level_around_class();
// The innermost namespace that is open, or the file scope.
a_scope* innermost_namespace_scope();

void push_file_scope(a_scope* file_scope);
// Returns the IL scope, which a block or prototype doesn't have at once.
a_scope* push_scope(a_scope_kind kind, a_type* type = nullptr, a_routine* routine = nullptr);
// Opens a class or namespace once more, within the scopes around it that aren't open. Around a class that is
// an instance of a template, the template's parameters are declared again; but a member that the program
// specialises has none, and sees what stands before it.
void reopen_scope(a_scope* scope, bool for_specialization = false);
// For an sck_instantiation that has just been opened: what is declared in it belongs to no open function.
void leave_open_function();
// For what is scanned there after all as a part of the function at that depth.
void return_to_function(int depth);
// Closes the scopes above that depth.
void pop_scopes_down_to(int depth);

// Closes, at its end, the scopes that have been opened since. When a fatal message ends the run, nothing is
// to be closed; and to close a scope may give one.
class a_scope_depth_guard {
 public:
  a_scope_depth_guard() = default;
  ~a_scope_depth_guard() noexcept(false) {
    if (depth_scope_stack != depth_ && std::uncaught_exceptions() == 0) pop_scopes_down_to(depth_);
  }
  a_scope_depth_guard(const a_scope_depth_guard&) = delete;
  a_scope_depth_guard& operator=(const a_scope_depth_guard&) = delete;

 private:
  const int depth_ = depth_scope_stack;
};

// The entry's IL scope. That of a block or a prototype is made when it is first asked for.
a_scope* ensure_il_scope_exists(a_scope_stack_entry& entry);

// Reports what the scope declared in vain and unlinks its symbols; a function's body is lowered. The list
// of the symbols stays linked, for reactivate_prototype_scope_symbols. The file scope is never popped.
void pop_scope();
// The end of the source: resolves aliases, and reports what is unused or missing.
void wrapup_file_scope();

// The depth of the symbol's scope, or -1 when that isn't open.
int scope_depth_of_symbol(const a_symbol* symbol);

// A cleared record on the innermost scope's list.
an_etype_fixup* alloc_etype_fixup();

// An array of an incomplete struct, union or enum gets its size when the tag is completed.
void add_to_dependent_type_fixup_list(a_type* incomplete_type, a_type* array_type,
                                      a_source_position position);
void check_dependent_type_fixup_list(a_symbol* tag);

// Whether the routine, or what it is an alias of, has a body.
bool routine_defined(const a_routine* routine);

}  // namespace fe
