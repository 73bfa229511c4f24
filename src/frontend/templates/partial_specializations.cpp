// Checks a new partial specialisation against its template and the classes that have been made from that.
#include "frontend/templates/partial_specializations.h"

#include "frontend/diag/diagnostics.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/deduction.h"
#include "frontend/templates/instances.h"
#include "frontend/templates/parameter_uses.h"

namespace fe {
namespace {

// `template <class T, T value>`, but the value is given before T is known.
bool has_value_of_unknown_type(const a_template& primary, const a_template_arg_list& arguments) {
  for (size_t i = 0; i < arguments.count; ++i) {
    const a_template_arg& argument = arguments[i];
    // An argument that merely names a parameter passes, as in `C<T, v>`; a constant whose own type
    // is dependent does not. The kind is tested first because `constant` is read only for a value.
    if (argument.kind == tpk_nontype && !argument.is_pack && !primary.params[i].declaration.empty() &&
        !parameter_named_by(argument) && is_dependent_type(argument.constant->type))
      return true;
  }
  return false;
}

const char* name_of_class_key(a_token_kind class_key) {
  return class_key == tok_union ? "union" : class_key == tok_class ? "class" : "struct";
}

}  // namespace

// Positions count from 1 and indices from 0. With `template <class T, class U>`, `C<T, U>` gives
// positions 1 and 2 and is a repetition; `C<U, T>` fails at once, as 2 is not 1.
bool repeats_parameters(const a_template& primary, const a_template_arg_list& arguments) {
  if (arguments.count != primary.params.size()) return false;  // `C<T...>` where C has no pack
  for (size_t i = 0; i < arguments.count; ++i) {
    const a_template_arg* argument = &arguments[i];
    // A pack is repeated only by one lone expansion: `Ts...` goes on to the test below, `T, Ts...`
    // has two elements and fails.
    if (argument->is_pack) {
      if (argument->pack.count != 1 || !argument->pack[0].is_expansion) return false;
      argument = &argument->pack[0];
    }
    const std::optional<a_template_param_coordinates> named = parameter_named_by(*argument);
    // The depth keeps out a parameter of an enclosing template that happens to have the same
    // position.
    if (!named || named->depth != primary.depth || size_t(named->position) != i + 1) return false;
  }
  return true;
}

// False means that the specialisation is rejected. A default argument or a wrong class key is
// reported too, but the checks go on and the result can still be true.
bool check_partial_specialization(const a_template& specialization, const a_template_instance& pattern,
                                  a_source_position position) {
  const a_template& primary = *specialization.primary;
  if (!are_dependent(pattern.arguments)) {
    pos_diagnostic(ec_bad_partial_specialization, position, pattern.symbol);
    return false;
  }
  if (repeats_parameters(primary, pattern.arguments)) {
    pos_diagnostic(ec_partial_spec_is_primary_template, position);
    return false;
  }
  for (const a_template_param& param : specialization.params)
    if (!param.default_argument.empty())
      pos_diagnostic(ec_default_not_allowed_on_partial_spec, param.position);
  // Only union against non-union counts, so `struct` and `class` may be mixed.
  if ((specialization.class_key == tok_union) != (primary.class_key == tok_union))
    pos_diagnostic(ec_tag_kind_incompatible_with_declaration, position,
                   name_of_class_key(specialization.class_key), primary.symbol);
  // Such a parameter could never get a value from a match, like U in `template <class T, class U>
  // struct C<T*>`.
  if (const a_template_param* param = parameter_without_deduction(specialization)) {
    pos_diagnostic(ec_not_used_in_partial_spec_arg_list, position, symbol_of_parameter(*param),
                   pattern.symbol);
    return false;
  }
  if (has_value_of_unknown_type(primary, pattern.arguments)) {
    pos_diagnostic(ec_partial_spec_arg_depends_on_templ_param, position);
    return false;
  }
  return true;
}

void report_instances_before_specialization(a_template& specialization, a_source_position position) {
  for (const a_template_instance* instance : complete_instances()) {
    if (instance->templ != specialization.primary || !deduce_for_class(specialization, instance->arguments))
      continue;
    const bool is_of_primary = instance->source == specialization.primary;
    // Negative means that the new one is more specialised than what the instance was made from,
    // which holds for the primary without comparing. If `C<int*>` came from the primary, a later
    // `C<T*>` gives -1. Zero leaves the choice ambiguous; a positive order leaves the instance as
    // it is, without a message.
    const int order = is_of_primary ? -1 : compare_templates(specialization, *instance->source, 0);
    if (order <= 0)
      pos_diagnostic(
          order < 0 ? ec_partial_spec_after_instantiation : ec_partial_spec_after_instantiation_ambiguous,
          position, instance->symbol);
  }
}

}  // namespace fe
