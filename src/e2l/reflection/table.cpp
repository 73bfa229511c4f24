// Fills the table of reflected types from the IL, and readies it for export.
#include "e2l/reflection/table.h"

#include <algorithm>
#include <numeric>

#include "e2l/il.h"

namespace diz2llvm {
namespace {

// Indexed by category. The scalars, char to double, come last because the vectors continue the
// numbering after them: each width in kWidths takes up another run of 11 categories.
constexpr const char* kCategoryNames[] = {
    "struct",    "array",     "pointer",   "bitfield", "typedef", "enum",  "union",
    "image2d_t", "image3d_t", "sampler_t", "event_t",  "void",    "bool",  "size_t",
    "ptrdiff_t", "intptr_t",  "uintptr_t", "char",     "uchar",   "short", "ushort",
    "int",       "uint",      "long",      "ulong",    "half",    "float", "double"};
constexpr int32_t kScalars = std::size(kCategoryNames) - CL_TYPE_CHAR;
constexpr unsigned kWidths[] = {2, 3, 4, 8, 16};

struct LangAttr {
  uint32_t bit;
  const char* text;
  a_type_qualifier_set qualifier;  // that sets it
};
constexpr LangAttr kLangAttrs[] = {{1, "P", TQ_NONE},
                                   {2, "L", getAddressSpaceQualifier(as_local)},
                                   {4, "G", getAddressSpaceQualifier(as_global)},
                                   {8, "C", getAddressSpaceQualifier(as_constant)},
                                   {16, "c", TQ_CONST},
                                   {32, "m", TQ_NONE},
                                   {64, "v", TQ_VOLATILE},
                                   {128, "r", TQ_RESTRICT},
                                   {1024, "RW", TQ_NONE},
                                   {2048, "RF", TQ_NONE}};

uint32_t langAttrsOf(a_type_qualifier_set qualifiers) {
  uint32_t bits = 0;
  for (const LangAttr& attribute : kLangAttrs) {
    // An address space is a field that must be compared whole; the other qualifiers are tested by
    // themselves. Rows with TQ_NONE are skipped below, since an empty mask would match any type.
    const a_type_qualifier_set field =
        attribute.qualifier & TQ_ADDRESS_SPACE ? TQ_ADDRESS_SPACE : attribute.qualifier;
    if (field != TQ_NONE && (qualifiers & field) == attribute.qualifier) bits |= attribute.bit;
  }
  return bits;
}

cl_type_category categoryOfNumber(const a_type* type) {
  // Different kinds share a category: the first two both give char, and the last two pairs both
  // give long and ulong.
  constexpr int32_t kIntegers[] = {0, 0, 1, 2, 3, 4, 5, 6, 7, 6, 7};  // by an_integer_kind
  const a_type* element = f_skip_typerefs(skip_vector_type(type));
  int32_t category = element->kind == tk_integer ? CL_TYPE_CHAR + kIntegers[element->int_kind]
                                                 : CL_TYPE_HALF + std::min(element->float_kind, fk_double);
  const unsigned* width = std::find(std::begin(kWidths), std::end(kWidths), type->number_of_elements);
  // An int4 is char + 4, then 11 * 3 more for width 4 at index 2, which makes char + 37. A width
  // that isn't in kWidths leaves the element's own category.
  if (type->kind == tk_vector && width != std::end(kWidths)) category += kScalars * (1 + (width - kWidths));
  return static_cast<cl_type_category>(category);
}

// Typerefs that say nothing are passed over, and so are OpenCL's own names of vectors.
const a_type* skipUnneedTyperef(const a_type* type) {
  while (type->kind == tk_typeref && !type->source_corresp.name && type->qualifiers == TQ_NONE)
    type = type->typeref_type;
  return type->kind == tk_typeref && type->is_ocltype && type->typeref_type->kind == tk_vector
             ? type->typeref_type
             : type;
}

}  // namespace

std::string categoryName(int32_t category) {
  if (category >= 0 && category < CL_TYPE_CHAR + kScalars) return kCategoryNames[category];
  // Undoes categoryOfNumber: char + 37 gives 37 / 11 - 1 = 2, which is width 4, and 37 % 11 = 4,
  // which is int, so "int4". A category below 0 may wrap round here, but the next line refuses it.
  const size_t width = (int64_t{category} - CL_TYPE_CHAR) / kScalars - 1;
  if (category < 0 || width >= std::size(kWidths)) return "";
  return kCategoryNames[CL_TYPE_CHAR + (category - CL_TYPE_CHAR) % kScalars] + std::to_string(kWidths[width]);
}

std::string langAttrText(uint32_t attributes) {
  std::string text;
  for (const LangAttr& attribute : kLangAttrs)
    if (attributes & attribute.bit) text += std::string("$") + attribute.text;
  return text;
}

uint32_t NameTable::add(std::string_view name) {
  // Identifiers count from 1 in the order of first use, which leaves 0 for no name; a known name
  // gives its old identifier.
  const auto [entry, isNew] = ids.emplace(name, size() + 1);
  if (isNew) names.emplace_back(name);
  return entry->second;
}

// ---- from the IL ----

void OclType::addKernelParamType(std::string_view kernel, const a_type* type) {
  const uint32_t id = transType(type);
  kernelParams[kernelNames.add(kernel)].push_back(id);
}

// A type has its identifier before it is filled, so one that points to itself finds itself.
uint32_t OclType::transType(const a_type* type) {
  check_stack();
  // Done before the lookup, so that spellings which differ only in skipped typerefs share one
  // identifier.
  type = skipUnneedTyperef(type);
  const auto [known, isNew] = typeMap.emplace(type, types.size() + 1);
  const uint32_t id = known->second;
  if (isNew) {
    types.emplace_back();
    useCounts.push_back(0);
    // Built as a value and stored afterwards: the recursion can add types, and a reference into
    // the vector would then dangle.
    const RefType entry = transNewType(type);
    types[id - 1] = entry;
  }
  ++useCounts[id - 1];
  return id;
}

RefType OclType::transNewType(const a_type* type) {
  RefType entry;
  // Without a name in the source the name stays 0 until deriveName makes one up.
  if (const std::string_view name = sourceName(type->source_corresp); !name.empty())
    entry.name = typeNames.add(name);
  entry.bitSize = size_of_type(type) * targ_char_bit;
  entry.bitAlign = f_skip_typerefs(type)->alignment * targ_char_bit;
  const auto deriveFrom = [&](const a_type* base, cl_type_category category) {
    entry.category = category;
    entry.baseType = transType(base);
  };
  if (type->kind == tk_typeref) {
    entry.langAttrs = langAttrsOf(type->qualifiers);
    deriveFrom(type->typeref_type, CL_TYPE_TYPEDEF);
  } else if (type->kind == tk_pointer) {
    deriveFrom(type->type_pointed_to, CL_TYPE_POINTER);
  } else if (type->kind == tk_array) {
    deriveFrom(type->element_type, CL_TYPE_ARRAY);
  } else if (type->enum_type || is_class_struct_union_type(type)) {
    transMembers(type, entry);
  } else if (type->kind == tk_routine) {
    entry.name = typeNames.add("__unsupportedtype");
  } else {
    if (type->kind == tk_integer || type->kind == tk_float || type->kind == tk_vector)
      entry.category = categoryOfNumber(type);
    entry.name = typeNames.add(categoryName(entry.category));
  }
  return entry;
}

void OclType::transMembers(const a_type* type, RefType& entry) {
  entry.category = type->enum_type ? CL_TYPE_ENUM : type->kind == tk_union ? CL_TYPE_UNION : CL_TYPE_STRUCT;
  // The members of one type must lie side by side. So they are all added first, without types;
  // translating a field's type can add the members of another struct, which then land behind them.
  const size_t first = members.size();
  const auto addMember = [&](const a_source_correspondence& member, uint64_t value) {
    members.push_back({memberNames.add(linkName(member, "__unnamedmember")), 0, static_cast<int64_t>(value)});
  };
  for (const a_constant* constant : each(type->enum_info.constant_list))
    addMember(constant->source_corresp, constant->integer_value);
  for (const a_field* field : each(type->field_list)) addMember(field->source_corresp, field->offset);
  entry.memberCount = members.size() - first;
  entry.firstMember = entry.memberCount ? first + 1 : 0;

  size_t member = first;
  for (const a_field* field : each(type->field_list)) {
    // Kept apart from the assignment, because this call may grow the vector of members and move
    // it.
    const uint32_t id = transType(f_skip_typerefs(field->type));
    members[member++].type = id;
  }
}

// ---- readying ----

// The most used types come first, those with members and arrays last.
void OclType::prepareExport() {
  // Identifiers change here, but typeMap and useCounts keep the old ones, so no type may be added
  // afterwards.
  std::vector<uint32_t> order(types.size());
  std::iota(order.begin(), order.end(), 1);
  std::stable_sort(order.begin(), order.end(),
                   [&](uint32_t a, uint32_t b) { return useCounts[a - 1] > useCounts[b - 1]; });
  const auto comesLast = [&](uint32_t id) {
    return type(id).hasMembers() || type(id).category == CL_TYPE_ARRAY;
  };
  // With S a struct, A an array and i and f scalars, S i A f becomes f i A S: S changes places
  // with f, then back moves down past A. The swaps don't keep the order by use among the types
  // they move.
  for (size_t front = 0, back = order.size(); front < back; ++front) {
    if (!comesLast(order[front])) continue;
    while (back > front && comesLast(order[back - 1])) --back;
    if (back > front) std::swap(order[front], order[--back]);
  }

  // newIds[0] stays 0, so a missing base or member type stays missing. For the order 3, 1, 2 the
  // old type 3 becomes 1, 1 becomes 2 and 2 becomes 3.
  std::vector<uint32_t> newIds(types.size() + 1);
  std::vector<RefType> sorted;
  for (const uint32_t id : order) {
    sorted.push_back(type(id));
    newIds[id] = sorted.size();
  }
  types = std::move(sorted);
  for (RefType& entry : types) entry.baseType = newIds[entry.baseType];
  for (RefMember& member : members) member.type = newIds[member.type];
  for (auto& [kernel, parameters] : kernelParams)
    for (uint32_t& id : parameters) id = newIds[id];

  // Names are derived after the renumbering, because deriveName follows baseType through the new
  // table.
  unsigned unnamed = 0;
  for (uint32_t id = 1; id <= types.size(); ++id) deriveName(id, unnamed);
}

// Goes down the bases until it finds a name, then adds a suffix per step on the way back: an
// unnamed pointer to a const global float becomes "float$G$c*". Each step stores its name, so a
// shared base is named once.
uint32_t OclType::deriveName(uint32_t id, unsigned& unnamed) {
  check_stack();
  RefType& entry = types[id - 1];
  if (entry.name) return entry.name;
  if (!entry.hasBase()) return entry.name = typeNames.add("__unnamedtype_" + std::to_string(unnamed++));
  const std::string suffix = entry.category == CL_TYPE_POINTER ? "*"
                             : entry.category == CL_TYPE_ARRAY ? "[]"
                             : entry.langAttrs                 ? langAttrText(entry.langAttrs)
                                                               : "$D";
  return entry.name = typeNames.add(typeNames[deriveName(entry.baseType, unnamed)] + suffix);
}

}  // namespace diz2llvm
