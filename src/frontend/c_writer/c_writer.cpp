// The order of the text: types, declarations, variables, routines.
#include "frontend/c_writer/c_writer.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <unordered_set>
#include <vector>

#include "frontend/c_writer/attributes.h"
#include "frontend/c_writer/code.h"
#include "frontend/host/characters.h"
#include "frontend/host/debug.h"
#include "frontend/host/files.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/walk.h"
#include "frontend/opencl/builtin_kinds.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// The type finder, the name reservation and `define` all ask this, and they must agree: a body
// that is written without having been searched could mention types that the text doesn't define.
// An aliased routine has no body, since its declaration carries the alias.
bool is_defined_here(const a_routine* routine) {
  return routine->assoc_scope && routine->definition_needed && !routine->suppress_inline_body &&
         !routine->aliased_routine;
}

// GNU C has these builtins, or another form for them.
bool is_known_to_c(a_builtin_function_kind kind) {
  // Depends on the order of the enumerators: a kind placed before `bfk_printf` counts as known,
  // and `declare` then writes nothing for it.
  return kind != bfk_none && kind != bfk_convert && kind < bfk_printf;
}

// Finds the types that the text will mention: those of the file scope in their order, and then the others.
class a_type_finder final : an_il_walker {
 public:
  // The walk over variables and routines fills `named_` in the order of discovery. Only then is
  // the result put in order.
  explicit a_type_finder(const a_scope* file_scope) {
    for (const a_variable* variable : each(file_scope->variables)) add(variable);
    for (const a_routine* routine : each(file_scope->routines)) {
      add(routine->type);
      if (!is_defined_here(routine)) continue;
      add(routine->assoc_scope);
      traverse(routine->assoc_scope->assoc_block);
    }
    // A type is taken from the file scope only if the walk found it, and erasing it keeps it from
    // being listed twice. If the walk found A, B, C and the file scope lists C, X, A, the result
    // is C, A, B: X is mentioned nowhere, and B is local to some block.
    std::unordered_set<const a_type*> others(named_.begin(), named_.end());
    for (const a_type* type : each(file_scope->types))
      if (others.erase(type)) types.push_back(type);
    for (const a_type* type : named_)
      if (others.count(type)) types.push_back(type);
  }

  std::vector<const a_type*> types;

 private:
  // The initializer's constant is read only for `initk_static`; other kinds of initialization
  // don't have their value there.
  void add(const a_variable* variable) {
    add(variable->type);
    if (variable->init_kind == initk_static) traverse(variable->initializer.constant);
  }

  // Covers the variables of all nested blocks. The expressions in the statements are reached by
  // `traverse` in the constructor instead.
  void add(const a_scope* scope) {
    check_stack();
    for (const a_variable* variable : each(scope->parameters)) add(variable);
    for (const a_variable* variable : each(scope->variables)) add(variable);
    for (const a_variable* variable : each(scope->nonstatic_variables)) add(variable);
    for (const a_scope* inner : each(scope->scopes)) add(inner);
  }

  void add(const a_type* type) {
    // The insertion comes before the descent and so ends cycles: a struct with a pointer to itself
    // is met again through its field and stops here.
    if (!type || !found_.insert(type).second) return;
    check_stack();
    const bool is_class = type->kind == tk_struct || type->kind == tk_union;
    // A vector is known by its own name.
    const bool is_named =
        type->kind == tk_typeref && type->source_corresp.name && !type->predeclared && !is_vector_type(type);
    // A type is listed before the types it is made of, so the order isn't one of dependency: a
    // struct that holds another one comes first if both are found by the walk alone.
    if (is_class || is_named || type->enum_type || type->kind == tk_vector) named_.push_back(type);
    switch (type->kind) {
      case tk_typeref:
        return add(type->typeref_type);
      case tk_pointer:
        return add(type->type_pointed_to);
      case tk_array:
      case tk_vector:
        return add(type->element_type);
      case tk_routine:
        add(type->return_type);
        add(type->object_type);
        for (const a_param_type* parameter : each(type->routine_type_supplement->param_type_list))
          add(parameter->type);
        return;
      case tk_struct:
      case tk_union:
        for (const a_field* field : each(type->field_list)) add(field->type);
        return;
      default:
        return;
    }
  }

  // A variable's own type is added besides the type of the node that mentions it, since the two
  // may differ.
  bool enter_expr(an_expr_node* node) override {
    add(node->type);
    if (node->kind == enk_variable) add(node->variable->type);
    return true;
  }
  bool enter_constant(a_constant* constant) override {
    add(constant->type);
    return true;
  }

  // Every type that was visited, whereas `named_` has only those that may need a definition, in a
  // stable order that a set wouldn't give.
  std::unordered_set<const a_type*> found_;
  std::vector<const a_type*> named_;
};

// Writes the unit in several passes over the same entities. Names are reserved first, types come
// next, and all declarations precede the definitions, so that bodies and initializers can refer to
// one another in whatever order the source had them.
class a_unit_writer {
 public:
  a_unit_writer(an_output& output, const a_scope* file_scope)
      : text_(output), types_(text_, names_), code_(text_, names_, types_), file_scope_(file_scope) {}

  void write() {
    text_ << "/* Translated by DIZ C/C++ Front End, version 4.4 */";
    text_.end_line();
    // `__SIZE_TYPE__` is predefined by GNU C, so the prototypes need no header.
    text_ << "void *memcpy(void *, const void *, __SIZE_TYPE__); void *memset(void *, int, __SIZE_TYPE__);";
    text_.end_line();
    // Must come before the loops below: it also fills `variables_`, which they go through.
    // Reserving the external names before the types are written keeps these names from being given
    // away first.
    reserve_names();
    types_.write_definitions(a_type_finder(file_scope_).types);
    for (const a_routine* routine : each(file_scope_->routines))
      write_if_needed(routine, [&] { declare(routine); });
    for (const a_variable* variable : variables_) write_if_needed(variable, [&] { declare(variable); });
    for (const an_asm_entry* entry : each(file_scope_->asm_entries)) {
      text_.set_output_position(entry->source_corresp.decl_position);
      code_.write_asm_entry(entry);
    }
    for (const a_variable* variable : variables_) write_if_needed(variable, [&] { define(variable); });
    for (const a_routine* routine : each(file_scope_->routines))
      write_if_needed(routine, [&] { define(routine); });
    text_.end_line_unless_empty();
  }

 private:
  // What nothing needs is left out, or in the debug layout switched off.
  template <class Entity, class Write>
  void write_if_needed(const Entity* entity, Write write) {
    // In the debug layout the unneeded entity is still written, between `#if 0` and `#endif`,
    // where a developer sees it but the C compiler doesn't.
    const bool is_switched_off = !entity->source_corresp.needed;
    if (is_switched_off && !text_.has_debug_layout) return;
    if (is_switched_off) text_.write_directive_line("#if 0");
    write();
    if (is_switched_off) text_.write_directive_line("#endif");
  }

  void reserve_names() {
    names_.reserve("memcpy");
    names_.reserve("memset");
    for (const a_variable* variable : each(file_scope_->variables)) {
      reserve_name(variable);
      variables_.push_back(variable);
    }
    for (const a_routine* routine : each(file_scope_->routines)) {
      reserve_name(routine);
      if (is_defined_here(routine)) reserve_names_of_blocks(routine->assoc_scope);
    }
  }

  // Called only for routines whose bodies are written. An extern declared in a block names
  // something the linker knows, so its name is reserved like one of the file scope. Variables that
  // are to be written at file scope join `variables_` behind the real ones.
  void reserve_names_of_blocks(const a_scope* scope) {
    check_stack();
    for (const a_variable* variable : each(scope->variables)) {
      if (variable->storage_class == sc_extern) reserve_name(variable);
      if (is_written_at_file_scope(variable)) variables_.push_back(variable);
    }
    for (const a_scope* inner : each(scope->scopes)) reserve_names_of_blocks(inner);
  }

  template <class Entity>
  void reserve_name(const Entity* entity) {
    // A static's name isn't visible to other units, so it may change in the text and needs no
    // reservation.
    if (entity->storage_class != sc_static && entity->source_corresp.name)
      names_.reserve(names_.name_of(entity));
  }

  // The linker knows an external by its own name. Only that of a C++ operator is lost.
  template <class Entity>
  void write_linker_name(const Entity* entity) {
    // An explicit assembler name takes precedence. If the entity `f` is called `f_1` in the text,
    // the declaration gets `__asm__("f")`. A name such as `operator+` isn't made of word
    // characters and gets none.
    const char* name = entity->asm_name ? entity->asm_name : entity->source_corresp.name;
    const bool is_identifier = name && std::all_of(name, name + std::strlen(name), is_word_char);
    if (entity->storage_class != sc_static && is_identifier && names_.name_of(entity) != name)
      text_ << form_asm_name(name);
  }

  // The order of the parts is fixed by GNU C: the assembler name follows the declarator, and the
  // attributes come behind it.
  void declare(const a_routine* routine) {
    if (is_known_to_c(routine->builtin_function_kind)) return;
    text_.set_output_position(routine->source_corresp.decl_position);
    text_ << (routine->storage_class == sc_static ? "static " : "extern ");
    types_.write_routine_head(routine->type, names_.name_of(routine));
    write_linker_name(routine);
    text_ << form_routine_attributes(routine) << ";";
  }

  // What isn't static is declared extern, even if `define` later gives it storage in this unit.
  void declare(const a_variable* variable) {
    text_.set_output_position(variable->source_corresp.decl_position);
    text_ << (variable->storage_class == sc_static ? "static " : "extern ");
    code_.write_variable_declaration(variable, false);
  }

  // One without a value that only this unit sees has been defined by its declaration.
  void define(const a_variable* variable) {
    const bool has_value = variable->init_kind != initk_none;
    // An alias is complete with its declaration. Without a value, `static int a;` and `extern int
    // b;` stop here as well, while `int c;` goes on, as its declaration said only `extern`.
    if (variable->aliased_variable || (!has_value && variable->storage_class != sc_unspecified)) return;
    text_.set_output_position(variable->source_corresp.decl_position);
    if (variable->storage_class == sc_static) text_ << "static ";
    code_.write_variable_declaration(variable, true);
  }

  // It holds from here on.
  void write_stdc_pragma(const std::string& name, a_stdc_pragma_value value) {
    static constexpr const char* words[] = {"", " OFF", " ON", " DEFAULT"};
    a_stdc_pragma_value& current = stdc_pragmas_.emplace(name, spv_default).first->second;
    if (value == spv_none || std::exchange(current, value) == value) return;
    text_.write_directive_line("#pragma STDC " + name + words[value]);
  }

  // The definition has no assembler name or attributes, as GNU C doesn't accept them between a
  // function's declarator and its body. `declare` has already given them.
  void define(const a_routine* routine) {
    if (!is_defined_here(routine)) return;
    text_.end_line_unless_empty();
    write_stdc_pragma("FP_CONTRACT", routine->fp_contract);
    write_stdc_pragma("FENV_ACCESS", routine->fenv_access);
    write_stdc_pragma("CX_LIMITED_RANGE", routine->cx_limited_range);
    // Comes before the head, which is handed the routine's scope and with it the parameters.
    names_.begin_routine();
    text_.set_output_position(routine->source_corresp.decl_position);
    if (routine->storage_class == sc_static) text_ << "static ";
    // A routine with an ellipsis is written without `__inline__`.
    if (routine->is_inline && !routine_type_info(routine->type)->has_ellipsis) text_ << "__inline__ ";
    types_.write_routine_head(routine->type, names_.name_of(routine), routine->assoc_scope);
    code_.write_routine_body(routine);
  }

  // The members are constructed in this order, and it matters: `types_` is given the text and the
  // names, and `code_` is given all three.
  a_c_text text_;
  a_name_table names_;
  a_type_writer types_;
  a_code_writer code_;
  const a_scope* file_scope_;
  std::vector<const a_variable*> variables_;
  std::map<std::string, a_stdc_pragma_value> stdc_pragmas_;
};

// A stream of its own: the program's stays open.
an_output* open_standard_output() {
  // The new stream has a buffer of its own, so what `stdout` still holds must go out first to stay
  // ahead of the generated text. Closing the new stream closes only the duplicated descriptor.
  std::fflush(stdout);
  return alloc_record<an_output>(fdopen(dup(STDOUT_FILENO), "w"));
}

}  // namespace

void generate_c_translation_unit(const char* gen_c_file_name) {
  const a_debug_trace trace(1, "generate_c_translation_unit");
  an_output* output = gen_c_file_name ? open_output_file(gen_c_file_name, ec_generated_c, es_catastrophe)
                                      : open_standard_output();
  // The writer refers to the output without owning it, so the file is closed only after the writer
  // has finished.
  a_unit_writer(*output, il_header.primary_scope).write();
  close_output_file(output, ec_generated_c);
}

}  // namespace fe
