// What the translator asks of the front end's IL, and how it refuses what has no translation.
#pragma once

#include <string_view>

#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/il_def.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace diz2llvm {

using namespace fe;  // the translator speaks of IL records in every line

// Reports an error at the position, or without one at that of the latest statement or declaration, and ends
// the translation.
[[noreturn]] void cannotTranslate(std::string_view what, a_source_position position = {});

// Aggregates stay in memory; everything else is an LLVM value.
inline bool astTypeIsAggregate(const a_type* type) { return is_aggregate_or_union_type(type); }

// Looks through vectors. A type that isn't made of integers isn't signed.
inline bool astTypeIsSigned(const a_type* type) { return is_signed_integral_type(skip_vector_type(type)); }

// An integer that C widens to int before it computes with it.
inline bool astTypeIsPromotable(const a_type* type) {
  return is_integral_type(type) && size_of_type(type) < sizeof(int32_t);
}

// The numbers of address spaces are LLVM's, too. Private memory has none there, whether or not it is named.
inline unsigned getAddrSpaceId(an_address_space space) { return space == as_private ? as_none : space; }
inline unsigned getAddrSpaceId(const a_type* objectType) {
  return getAddrSpaceId(address_space_of(objectType));
}
inline unsigned getPointeeAddrSpaceId(const a_type* type) {
  return getAddrSpaceId(get_pointee_address_space(type));
}

// The name that the program gave an entity; empty when it has none.
inline std::string_view sourceName(const a_source_correspondence& entity) {
  const char* name = entity.has_unmangled_name ? entity.unmangled_name_or_mangled_encoding : entity.name;
  return name && !entity.has_generated_name ? name : "";
}

// Its name in the module.
inline std::string_view linkName(const a_source_correspondence& entity, std::string_view otherwise = "") {
  return entity.name ? entity.name : otherwise;
}

// That of a function or variable, to which the program may give another one.
template <class Entity>
std::string_view linkNameOf(const Entity* entity, std::string_view otherwise = "") {
  return entity->asm_name ? entity->asm_name : linkName(entity->source_corresp, otherwise);
}

inline std::string_view textOf(const a_constant* string) { return {string->value, string->length - 1}; }

}  // namespace diz2llvm
