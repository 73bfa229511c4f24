// The fundamental, vector and string types. Each is made when it is first asked for.
#include "frontend/driver/settings.h"
#include "frontend/il/alloc.h"
#include "frontend/il/make_types.h"
#include "frontend/types/integers.h"
#include "frontend/types/layout.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Hands out shared type records from a cache that belongs to the run. An accessor picks the slot
// for its kind and passes it to cached_type, which on the first request allocates the record, has
// a callback fill it in and sets its size; later requests get the same pointer. A change to a
// returned type would therefore show wherever that type is used. Vector types are built from the
// cached element types and string types from the character types, but long strings get a new type
// each time.
constexpr a_targ_size_t longest_cached_string = 80;

// A null slot means that the type has not been made yet, so the cache has to start out zeroed.
struct a_type_cache {
  a_type* error;
  a_type* unknown;
  a_type* void_;
  a_type* bool_;
  a_type* nullptr_;
  a_type* integers[ik_none];
  a_type* signed_integers[ik_none];
  a_type* floats[fk_none];
  a_type* complexes[fk_none];
  a_type* imaginaries[fk_none];
  a_type* integer_vectors[ik_none][MAX_VECTOR_ELEMENTS];
  a_type* float_vectors[fk_none][MAX_VECTOR_ELEMENTS];
  a_type* characters[std::size(character_size)];
  // Indexed by the count itself, from 0 to 80, hence the extra element; the vector tables are
  // indexed by the count less one.
  a_type* strings[std::size(character_size)][longest_cached_string + 1];
};

a_type_cache& cache() { return run_state<a_type_cache>(); }

template <class Describe>
a_type* cached_type(a_type*& slot, a_type_kind kind, Describe describe) {
  if (!slot) {
    slot = alloc_type(kind);
    // Fills in the fields before the size is set, since the size of an integer or vector depends
    // on them.
    describe(*slot);
    set_type_size(slot);
  }
  return slot;
}

a_type* cached_type(a_type*& slot, a_type_kind kind) {
  return cached_type(slot, kind, [](a_type&) {});
}

a_type* cached_floating_type(a_type*& slot, a_type_kind kind, a_float_kind float_kind) {
  return cached_type(slot, kind, [=](a_type& type) { type.float_kind = float_kind; });
}

}  // namespace

a_type* error_type() { return cached_type(cache().error, tk_error); }
a_type* unknown_type() { return cached_type(cache().unknown, tk_unknown); }
a_type* void_type() { return cached_type(cache().void_, tk_void); }

a_type* bool_type() {
  // Has its own slot because it shares its int_kind with an ordinary integer type and differs from
  // it by bool_type.
  return cached_type(cache().bool_, tk_integer, [](a_type& type) {
    type.int_kind = targ_bool_int_kind;
    type.bool_type = true;
  });
}

a_type* nullptr_type() { return cached_type(cache().nullptr_, tk_nullptr); }

a_type* integer_type(an_integer_kind kind) {
  return cached_type(cache().integers[kind], tk_integer, [=](a_type& type) { type.int_kind = kind; });
}

a_type* signed_integer_type(an_integer_kind kind) {
  // A different record from integer_type(kind), so the two can't be matched by address.
  return cached_type(cache().signed_integers[kind], tk_integer, [=](a_type& type) {
    type.int_kind = kind;
    type.explicitly_signed = true;
  });
}

a_type* other_signedness_integer_type(an_integer_kind kind) {
  // Plain char has the signedness of the target, so its neighbours in the enumeration don't help:
  // where chars are signed, the answer is unsigned char.
  if (kind == ik_char) return integer_type(targ_has_signed_chars ? ik_unsigned_char : ik_signed_char);
  // Each unsigned kind follows its signed one.
  return integer_type(an_integer_kind(int_kind_is_signed(kind) ? kind + 1 : kind - 1));
}

a_type* float_type(a_float_kind kind) { return cached_floating_type(cache().floats[kind], tk_float, kind); }

a_type* complex_type(a_float_kind kind) {
  return cached_floating_type(cache().complexes[kind], tk_complex, kind);
}

a_type* imaginary_type(a_float_kind kind) {
  return cached_floating_type(cache().imaginaries[kind], tk_imaginary, kind);
}

a_type* character_type(a_character_kind kind) {
  // Indexed by a_character_kind, so the order must be the same.
  static constexpr an_integer_kind kinds[] = {plain_char_int_kind, targ_wchar_t_int_kind,
                                              targ_char16_t_int_kind, targ_char32_t_int_kind};
  const bool is_own_type = kind == chk_wchar_t ? settings.wchar_t_is_keyword : settings.uliterals_enabled;
  // In C, or where the setting for the kind is off, the type is simply the integer type that
  // stands for it, and no slot is used.
  if (kind == chk_char || !is_cplusplus() || !is_own_type) return integer_type(kinds[kind]);
  return cached_type(cache().characters[kind], tk_integer, [=](a_type& type) {
    type.int_kind = kinds[kind];
    type.character_kind = kind;
  });
}

a_type* get_vector_type(const a_type* element_type, a_targ_size_t count) {
  const a_type* element = f_skip_typerefs(element_type);
  const bool is_integer = element->kind == tk_integer;
  // Must come before the tables are indexed: a count of 0 would wrap around in count - 1.
  if ((!is_integer && element->kind != tk_float) || count == 0 || count > MAX_VECTOR_ELEMENTS) return nullptr;
  a_type** row =
      is_integer ? cache().integer_vectors[element->int_kind] : cache().float_vectors[element->float_kind];
  return cached_type(row[count - 1], tk_vector, [=](a_type& vector) {
    // The element is looked up again by its kind, so a vector of a typedef or of const float
    // shares the record of a vector of float.
    vector.element_type = is_integer ? integer_type(element->int_kind) : float_type(element->float_kind);
    vector.number_of_elements = count;
  });
}

a_type* string_literal_type(a_character_kind kind, a_targ_size_t count) {
  const auto make = [=] {
    const bool is_const = !is_cplusplus() || settings.string_literals_are_const;
    const an_address_space space = settings.kiv_opencl_language_version ? as_constant : as_none;
    const a_type_qualifier_set qualifiers = (is_const ? TQ_CONST : TQ_NONE) | getAddressSpaceQualifier(space);
    return make_array_type(f_make_qualified_type(character_type(kind), qualifiers), count);
  };
  if (count > longest_cached_string) return make();
  // The slot doesn't tell which settings the type was made with, so those that `make` reads must
  // not change during a run.
  a_type*& slot = cache().strings[kind][count];
  if (!slot) slot = make();
  return slot;
}

}  // namespace fe
