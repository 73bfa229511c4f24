// Who may use the private and protected members of a class.
#pragma once

#include <vector>

#include "frontend/symbols/qualified_names.h"

namespace fe {

// Whether what is being scanned belongs to the member's class, to a class within it, to a friend or, for a
// protected member, to a derived class.
bool has_access_to(const a_symbol* member);
bool has_access_to(const a_base_class& base);
// Whether a pointer to the class may become one to its base, direct or not. Who can't see a step of the way
// there may still be a friend of a class that inherits the base.
bool has_access_to_base(const a_type* derived, const a_type* base);

// Once a class has its first friend.
void note_befriending_class(const a_type* type);

// By way of which the member that is being named was found: that of an object, for instance. Null for the
// member's own, as for what is called implicitly.
inline thread_local const a_type* naming_class = nullptr;
// The class before the "::" or, without one, that in whose scope the member was found.
const a_type* class_naming(const a_symbol* member, const a_locator& name);

// While it is found out whether template arguments suit a declaration, an option may let all members be used.
inline thread_local bool is_access_ignored = false;

// Reports a member that may not be used here. Each reference to a symbol is checked, in
// record_symbol_reference.
void check_access(const a_symbol* member, a_source_position position);

void report_inaccessible(const a_symbol* member, a_source_position position);

// Reports what is protected in an object whose class neither is being scanned nor derives from the one that
// is.
void check_protected_access(const a_symbol* member, const a_type* object_class, a_source_position position);

// The same for the constructor or destructor of a whole object. Where that is a derived class's base,
// naming_class is the derived class.
void check_object_access(const a_symbol* function, const a_type* type, a_source_position position);

// The function that a declaration has just named again. As a friend it may use private types in its own
// signature.
inline thread_local const a_routine* declared_again = nullptr;

// While it lives, references wait: `C::type C::f()` uses a member before anybody knows that it belongs to
// one.
class a_delayed_access_check {
 public:
  a_delayed_access_check();
  ~a_delayed_access_check() { stop(); }
  a_delayed_access_check(const a_delayed_access_check&) = delete;
  a_delayed_access_check& operator=(const a_delayed_access_check&) = delete;

  // What follows is checked at once again.
  void stop();
  // Checks the references as if they stood here.
  void perform() const;

 private:
  friend void check_access(const a_symbol* member, a_source_position position);
  struct a_reference {
    const a_symbol* member;
    const a_type* named_in;
    a_source_position position;
  };
  std::vector<a_reference> references_;
  a_delayed_access_check* outer_;
  bool is_active_ = true;
};

// The one to which references go, if any. What is defined within a declaration's specifiers sets it aside.
inline thread_local a_delayed_access_check* delayed_access_check = nullptr;

}  // namespace fe
