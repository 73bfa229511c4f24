/*
 * Works out, at the end of a class definition, which copying members and destructor the class
 * can't be given, and reports them. run() looks at the named fields, then at the direct bases, and
 * hands the type of each to check_part(). The verdicts stay in two sets shared by the whole run,
 * so a class that holds or derives from a suppressed one is found suppressed in its turn. This
 * relies on the classes of the parts having been checked earlier. Outside Microsoft mode, and for
 * dependent classes, nothing is recorded.
 */
#include "frontend/classes/suppressed_members.h"

#include <unordered_set>

#include "frontend/classes/special_members.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/entity_lists.h"
#include "frontend/symbols/access.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

struct the_suppressed_members {
  std::unordered_set<const a_type*> assignments, copy_constructors;  // by their classes
};

// A null set means that all such members are trivial, so there is nothing to be denied access to.
bool is_private_copy(a_symbol* functions, const a_type* class_type) {
  if (!functions) return false;
  const a_symbol* copy = find_overload(
      functions, [=](const a_symbol* member) { return source_of_copy(member, class_type) != nullptr; });
  return copy && !has_access_to(copy);
}

class a_suppression_check {
 public:
  explicit a_suppression_check(const a_type* class_type)
      : type_(class_type), position_(class_type->source_corresp.decl_position) {}

  void run() {
    const a_class_type_supplement& info = *type_->class_type_supplement;
    needs_assignment_ = !info.assignments;
    for (const a_field* field : each(type_->field_list)) {
      if (!field->source_corresp.name) continue;
      if (is_reference_type(field->type))
        suppress_assignment(ec_ref_mbr_suppresses_copy_asgn_decl, field->source_corresp.symbol);
      else if (is_const_qualified_type(skip_array_types(field->type)))
        suppress_assignment(ec_const_mbr_suppresses_copy_asgn_decl, field->source_corresp.symbol);
      check_part(field->type);
    }
    for (const a_base_class* base : each(info.base_classes)) check_part(base->type);
  }

 private:
  static the_suppressed_members& suppressed() { return run_state<the_suppressed_members>(); }

  void suppress_assignment(an_error_code message, an_insert reason) {
    // A class that declares an assignment isn't entered in the set, so it doesn't pass the
    // suppression on to classes that contain it. The insertion fails the second time, which limits
    // the message to one for each class, with the first reason found.
    if (!needs_assignment_ || !suppressed().assignments.insert(type_).second) return;
    pos_diagnostic(message, position_, type_, reason);
  }

  void suppress_copy_constructor(an_error_code message, const a_type* part) {
    if (type_->class_type_supplement->constructors || !suppressed().copy_constructors.insert(type_).second)
      return;
    pos_diagnostic(message, position_, type_, part);
  }

  void check_part(const a_type* type) {
    const a_type* part = f_skip_typerefs(skip_array_types(type));
    if (!is_class_struct_union_type(part) || !part->class_type_supplement) return;
    if (suppressed().assignments.count(part)) suppress_assignment(ec_subobj_copy_asgn_decl_suppressed, part);
    // From 1400 on, an inaccessible assignment or copy constructor of a part no longer suppresses
    // anything here.
    if (settings.microsoft_version < 1400) {
      if (is_private_copy(assignments_of(part), part))
        suppress_assignment(ec_access_suppresses_copy_asgn_decl, part);
      if (suppressed().copy_constructors.count(part))
        suppress_copy_constructor(ec_subobj_copy_ctor_decl_suppressed, part);
      else if (is_private_copy(constructors_of(part), part))
        suppress_copy_constructor(ec_access_suppresses_copy_ctor_decl, part);
    }
    const a_symbol* destructor = destructor_of(part);
    if (is_reported_ || !destructor || has_access_to(destructor) || type_->class_type_supplement->destructor)
      return;
    is_reported_ = true;
    pos_diagnostic(ec_access_prevents_dtor_generation, position_, type_, part);
  }

  const a_type* const type_;
  const a_source_position position_;
  bool needs_assignment_ = false;
  bool is_reported_ = false;
};

}  // namespace

void report_suppressed_members(const a_type* class_type) {
  if (settings.microsoft_mode && !class_type->class_type_supplement->is_dependent)
    a_suppression_check(class_type).run();
}

}  // namespace fe
