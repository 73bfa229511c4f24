// GNU attributes: scanning them, and applying them to what they belong to.
#pragma once

#include <string_view>

#include "frontend/il/il_def.h"

namespace fe {

enum an_attribute_kind : uint8_t {
  ak_unrecognized,  // also one that couldn't take effect
#define ATTRIBUTE(name, arguments, targets, ignored_on, requirement, handler) ak_##name,
#include "frontend/decl/attributes.def"
  ak_last
};

// Scans any number of `__attribute__((...))`. A list that was given back by unscan_attributes comes first.
an_attribute* scan_attributes(an_attribute_location location = al_prefix);
void unscan_attributes(an_attribute* list);

// Appends the list to the entity's own and applies each attribute. `entity` is null for iek_none.
void attach_attributes(an_attribute* list, void* entity, an_il_entry_kind kind);

// The link behind the last attribute of the list at `link`.
an_attribute** f_last_attribute_link(an_attribute** link);

// False, after a warning, when the members of the union can't all be passed as its first one is.
bool check_transparent_union(a_type* union_type, const a_source_position& position);

// The limit on a kernel's work-group attributes; environment variables may change a device's own.
enum class a_work_group_device { cpu, gpu, small_gpu };
void setMaxWorkGroupSize(a_work_group_device device);

// For `#pragma GCC visibility`.
an_elf_visibility_kind ELF_visibility_from_string(std::string_view name);
void push_ELF_visibility(an_elf_visibility_kind visibility, bool is_of_namespace = false);
void pop_ELF_visibility(bool ends_namespace = false);
// Tells whether the attributes of a namespace have set one.
bool push_visibility_of_namespace(const an_attribute* attributes);

// Resolves the `alias` and `weakref` attributes; for the end of the file scope.
void process_alias_fixup_list();

}  // namespace fe
