// Turns builtins.def into rows, and finds them by name. The words in which the rows are written stand here.
#include "frontend/opencl/builtin_table.h"

#include <array>

#include "frontend/driver/settings.h"
#include "frontend/symbols/hash_table.h"

namespace fe {
namespace {

// Patterns hold names in a short form, and these marks are what spell_out replaces to get the full
// one. At compile time each full name is hashed into an entry, and the entries are reached through
// a hash table of slots. At run time a lookup follows the slots from the name's hash, spells the
// candidates again to compare them, and returns the row with the element and width that the name
// fixes.
constexpr char width_mark = '#';
constexpr char element_mark = '%';

constexpr int any_version = opencl_none;
constexpr int v1_0 = opencl_1_0;
constexpr int v1_1 = opencl_1_1;
constexpr int v1_2 = opencl_1_2;
constexpr int v2_0 = opencl_2_0;

// Sets of elements.

constexpr a_code_set scalars = {ec_char, ec_uchar, ec_short, ec_ushort, ec_int,
                                ec_uint, ec_long,  ec_ulong, ec_float,  ec_double};
constexpr a_code_set integers = {ec_char, ec_uchar, ec_short, ec_ushort, ec_int, ec_uint, ec_long, ec_ulong};
constexpr a_code_set signed_integers = {ec_char, ec_short, ec_int, ec_long};
constexpr a_code_set below_64_bits = {ec_char, ec_uchar, ec_short, ec_ushort, ec_int, ec_uint};
constexpr a_code_set words = {ec_int, ec_uint, ec_long, ec_ulong, ec_float, ec_double};
constexpr a_code_set integer_words = {ec_int, ec_uint, ec_long, ec_ulong};
constexpr a_code_set ints = {ec_int, ec_uint};
constexpr a_code_set longs = {ec_long, ec_ulong};
constexpr a_code_set floats = {ec_float, ec_double};
constexpr a_code_set nan_codes = {ec_uint, ec_ulong};
constexpr a_code_set int_only = {ec_int};
constexpr a_code_set uint_only = {ec_uint};
constexpr a_code_set float_only = {ec_float};

// A kind is a distance from ec_first_image, so kind 0 becomes code 10. The codes are bits of a
// 32-bit set and have to stay below 32.
template <class... Kinds>
constexpr a_code_set image_set(Kinds... kinds) {
  return {(ec_first_image + int{kinds})...};
}
constexpr a_code_set images =
    image_set(image1d, image1d_array, image1d_buffer, image2d, image2d_array, image3d);
constexpr a_code_set images_with_height = image_set(image2d, image2d_array, image3d);
constexpr a_code_set image_arrays = image_set(image1d_array, image2d_array);
constexpr a_code_set sampled_images = image_set(image1d, image1d_array, image2d, image2d_array, image3d);

// Sets of widths.

constexpr a_code_set vector_widths = {2, 3, 4, 8, 16};
constexpr a_code_set widths_to_4 = {1, 2, 3, 4};
constexpr a_code_set widths_3_4 = {3, 4};

// Sets of address spaces.

constexpr a_code_set shared = {sp_local, sp_global};
constexpr a_code_set writable = {sp_private, sp_local, sp_global};
constexpr a_code_set readable = {sp_private, sp_local, sp_global, sp_constant};
constexpr a_code_set shared_or_region = {sp_local, sp_global, sp_region};
constexpr a_code_set writable_or_region = {sp_private, sp_local, sp_global, sp_region};
constexpr a_code_set readable_or_region = {sp_private, sp_local, sp_global, sp_constant, sp_region};
constexpr a_code_set c11_spaces = {sp_none, sp_local, sp_global, sp_region};

// Domains.

constexpr a_builtin_domain once{};
// The two widths vary independently: ten elements, five widths and five second widths make 250
// instances of a name that spells no width.
constexpr a_builtin_domain shuffles{scalars, vector_widths, {sp_none}, vector_widths};

constexpr a_builtin_domain over(a_code_set elements, a_code_set widths = all_widths,
                                a_code_set spaces = {sp_none}) {
  return {elements, widths, spaces};
}
constexpr a_builtin_domain each_of(a_code_set elements) { return {elements}; }
constexpr a_builtin_domain atomics(a_code_set elements, a_code_set spaces) { return {elements, {1}, spaces}; }
// The destinations are the elements that the name spells, and the sources are what the overloads
// of that name differ in. With int_only as the sources, a name that spells its width has just one
// instance.
constexpr a_builtin_domain towards(a_code_set destinations, a_code_set sources = int_only) {
  return {sources, all_widths, {sp_none}, {1}, destinations};
}

// Types that are the same in all instances.

constexpr a_type_pattern Void{ec_void};
constexpr a_type_pattern Bool{ec_bool};
constexpr a_type_pattern Char{ec_char};
constexpr a_type_pattern Int{ec_int};
constexpr a_type_pattern Uint{ec_uint};
constexpr a_type_pattern Long{ec_long};
constexpr a_type_pattern Ulong{ec_ulong};
constexpr a_type_pattern LongLong{ec_long_long};
constexpr a_type_pattern UlongLong{ec_ulong_long};
constexpr a_type_pattern Half{ec_half};
constexpr a_type_pattern Float{ec_float};
constexpr a_type_pattern Double{ec_double};
constexpr a_type_pattern LongDouble{ec_long_double};
constexpr a_type_pattern Size{ec_size_t};
constexpr a_type_pattern Sampler{ec_sampler};
constexpr a_type_pattern Event{ec_event};
constexpr a_type_pattern Flags{ec_fence_flags};
constexpr a_type_pattern Order{ec_memory_order};
constexpr a_type_pattern Scope{ec_memory_scope};
constexpr a_type_pattern Counter32{ec_counter32};
constexpr a_type_pattern Counter64{ec_counter64};
constexpr a_type_pattern Sema{ec_sema};
constexpr a_type_pattern Image3d{static_cast<an_element_code>(ec_first_image + int{image3d})};

// Types that follow the instance. T is its element at its width.

constexpr a_type_pattern T{ec_generic, wc_generic};
constexpr a_type_pattern Scalar{ec_generic};
constexpr a_type_pattern Named{ec_named, wc_generic};
constexpr a_type_pattern Signed{ec_signed, wc_generic};
constexpr a_type_pattern Unsigned{ec_unsigned, wc_generic};
constexpr a_type_pattern Floating{ec_floating, wc_generic};
constexpr a_type_pattern Wider{ec_wider, wc_generic};
constexpr a_type_pattern Relation{ec_relation, wc_generic};
// Has as many elements as Shuffled, not as T. With float elements, a width of 4 and a second width
// of 8, T is float4 and this is uint8.
constexpr a_type_pattern Mask{ec_unsigned, wc_second};
constexpr a_type_pattern Shuffled{ec_generic, wc_second};
constexpr a_type_pattern Atomic{ec_generic, 1, sp_generic, TQ_VOLATILE};
constexpr a_type_pattern Image{ec_generic};
constexpr a_type_pattern ReadOnly{ec_read_only};
constexpr a_type_pattern WriteOnly{ec_write_only};
constexpr a_type_pattern Dimensions{ec_int, wc_image_dimension};

constexpr a_type_pattern N(a_type_pattern scalar) { return {scalar.element, wc_generic}; }
constexpr a_type_pattern four(a_type_pattern scalar) { return {scalar.element, 4}; }
constexpr a_type_pattern coordinate(a_type_pattern scalar) { return {scalar.element, wc_image_coordinate}; }
// The target's own space and qualifiers are not carried over, so a pointer to a pointer can't be
// written this way.
constexpr a_type_pattern pointer(a_type_pattern target, a_space_code space = sp_generic) {
  return {target.element, target.width, space};
}
constexpr a_type_pattern const_pointer(a_type_pattern target, a_space_code space = sp_generic) {
  return {target.element, target.width, space, TQ_CONST};
}

// At most seven patterns fit, the result's first. Those left out keep ec_none, at which
// resolve_signature stops, so a signature can't have a gap.
#define ROW(form, group, version, kind, domain, names, suffix, ...) \
  {a_builtin_form::form, a_builtin_group::group, version, kind, domain, names, suffix, {{__VA_ARGS__}}},
#define PLAIN(group, version, names, ...) ROW(plain, group, version, bfk_other, once, names, "", __VA_ARGS__)
#define GNU(kind, names, ...) ROW(plain, gnu, any_version, kind, once, names, "", __VA_ARGS__)
#define GNU_LANGUAGE(kind, names, ...) \
  ROW(plain, gnu_language, any_version, kind, once, names, "", __VA_ARGS__)
#define GNU_ARGUMENT_LIST(name) ROW(argument_list, gnu_language, any_version, bfk_none, once, name, "", )
#define VARIADIC(group, kind, domain, names, ...) \
  ROW(variadic, group, any_version, kind, domain, names, "", __VA_ARGS__)
#define FAMILY(group, version, ...) ROW(overloaded, group, version, bfk_other, __VA_ARGS__)
#define CONVERSION(...) ROW(overloaded, conversions, v1_0, bfk_convert, __VA_ARGS__)
#define ELEMENTWISE FAMILY
#define TABLED(...) FAMILY(tabled, __VA_ARGS__)
// No suffix is given, since suffix_of works it out for this group from the name and the number of
// parameters.
#define GENERATED(version, domain, names, ...) FAMILY(generated, version, domain, names, "", __VA_ARGS__)
#define MACRO(group, domain, name, text) \
  {a_builtin_form::macro, a_builtin_group::group, any_version, bfk_none, domain, name, text, {}},
#define OPENCL_MACRO(name, text) MACRO(macros, once, name, text)
#define C_MACRO(name, text) MACRO(c_words, once, name, text)
#define DOUBLE_MACRO(name, text) MACRO(double_macros, once, name, text)

// The first has words that the others use.
// clang-format off
constexpr a_builtin_row rows[] = {
#include "support/builtins.def"
#include "frontend/opencl/generated_builtins.def"
#include "frontend/opencl/gnu_builtins.def"
#include "frontend/opencl/macros.def"
};
// clang-format on

// The index of the names. It is made by the compiler, as a program uses only a few of them.

struct a_name_entry {
  uint32_t hash;
  uint16_t row;
  uint16_t pattern;  // where it begins in the row's names
  an_element_code element;
  uint8_t width;
};

// Calls `add` with each character of a text whose marks are replaced.
template <class Add>
constexpr void spell_out(std::string_view text, int element, int width, Add add) {
  // A width of 0 or 1 adds nothing, so "f#" gives f, f2 and f16 for 1, 2 and 16. The element is
  // read only at its mark, so ec_none does no harm in a text without one.
  for (const char c : text) {
    if (c == element_mark) {
      for (const char letter : std::string_view(opencl_scalar_name(element))) add(letter);
    } else if (c != width_mark) {
      add(c);
    } else if (width > 1) {
      if (width >= 10) add(static_cast<char>('0' + width / 10));
      add(static_cast<char>('0' + width % 10));
    }
  }
}

// Calls `visit` with each name, in the order of the rows.
template <class Visit>
constexpr void for_each_name(Visit visit) {
  for (const a_builtin_row& row : rows)
    for_each_word(row.names, [&](std::string_view pattern) {
      // Only the width mark is looked for, so an element mark has to come with one in the same
      // name; alone it would be spelled with ec_none, which has no spelling.
      if (pattern.find(width_mark) == pattern.npos) return visit(a_builtin_name{&row, pattern, ec_none, 0});
      for (const int element : row.domain.named_elements)
        for (const int width : row.domain.widths)
          visit(a_builtin_name{&row, pattern, static_cast<an_element_code>(element), width});
    });
}

constexpr size_t name_count = [] {
  size_t count = 0;
  for_each_name([&](const a_builtin_name&) { ++count; });
  return count;
}();

constexpr std::array<a_name_entry, name_count> entries = [] {
  std::array<a_name_entry, name_count> all{};
  size_t count = 0;
  for_each_name([&](const a_builtin_name& name) {
    a_name_entry& entry = all[count++];
    // The hash starts from 0 and takes one character at a time. builtins_of_name compares it with
    // its caller's hash, so names in the program must be hashed the same way or no builtin is
    // found.
    spell_out(name.pattern, name.element, name.width,
              [&](char c) { entry.hash = extend_hash(entry.hash, c); });
    entry.row = name.row - rows;
    entry.pattern = name.pattern.data() - name.row->names.data();
    entry.element = name.element;
    entry.width = name.width;
  });
  return all;
}();

constexpr int slot_bits = 12;
constexpr size_t slot_count = size_t{1} << slot_bits;
// With 4096 slots this allows 2048 names. At least half of the slots stay free, which keeps the
// runs short and lets the probing loops end, as they stop only at a free slot.
static_assert(2 * name_count <= slot_count);

constexpr size_t following_slot(size_t slot) { return (slot + 1) % slot_count; }

// Numbers of entries, counted from 1, so that 0 is a free slot. Those of one name follow in their order.
constexpr std::array<uint16_t, slot_count> slots = [] {
  std::array<uint16_t, slot_count> all{};
  for (size_t i = 0; i < name_count; ++i) {
    // Entries with one hash start at the same slot, so a later one lands behind the earlier ones
    // and a lookup meets them in row order.
    size_t slot = scatter_hash(entries[i].hash, slot_bits);
    while (all[slot]) slot = following_slot(slot);
    all[slot] = i + 1;
  }
  return all;
}();

// Undoes the packing: with the names "abs min" and an offset of 4, the rest is "min". At the last
// word find gives npos, and substr then takes all that is left.
a_builtin_name name_of(const a_name_entry& entry) {
  const a_builtin_row& row = rows[entry.row];
  const std::string_view rest = row.names.substr(entry.pattern);
  return {&row, rest.substr(0, rest.find(' ')), entry.element, entry.width};
}

// Compares while spelling, without building a string. Once a character differs is_same stays
// false, and what is left of the name at the end counts as a difference too, so "min3" doesn't
// match "min".
bool is_spelled(const a_builtin_name& builtin, std::string_view name) {
  bool is_same = true;
  spell_out(builtin.pattern, builtin.element, builtin.width, [&](char c) {
    is_same &= !name.empty() && name[0] == c;
    if (is_same) name.remove_prefix(1);
  });
  return is_same && name.empty();
}

}  // namespace

std::string a_builtin_name::spell(std::string_view text) const {
  std::string spelling;
  spell_out(text, element, width, [&](char c) { spelling += c; });
  return spelling;
}

// The hash must be that of the name. Several rows can have the same name, so the search goes on
// after a match until it meets a free slot.
std::vector<a_builtin_name> builtins_of_name(std::string_view name, uint32_t hash) {
  std::vector<a_builtin_name> found;
  for (size_t slot = scatter_hash(hash, slot_bits); slots[slot]; slot = following_slot(slot)) {
    const a_name_entry& entry = entries[slots[slot] - 1];
    // Names with other hashes can lie in the same run. Equal hashes don't prove equal names
    // either, hence the spelling check below.
    if (entry.hash != hash) continue;
    const a_builtin_name candidate = name_of(entry);
    if (is_spelled(candidate, name)) found.push_back(candidate);
  }
  return found;
}

// Goes through all entries, as the index is by name only. enter_builtin_group uses this when it
// can't wait for the program to mention the names.
std::vector<a_builtin_name> builtins_of_group(a_builtin_group group) {
  std::vector<a_builtin_name> found;
  for (const a_name_entry& entry : entries)
    if (rows[entry.row].group == group) found.push_back(name_of(entry));
  return found;
}

}  // namespace fe
