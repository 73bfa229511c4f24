// The identifier table, which gives each spelling its one header, and the locators that carry names about.
#include "frontend/diag/diagnostics.h"
#include "frontend/opencl/builtins.h"
#include "frontend/symbols/hash_table.h"
#include "frontend/symbols/symbol_table.h"

namespace fe {
namespace {

// Keywords and the macros of a device alone are about 150 names.
constexpr size_t expected_names = 500;

thread_local a_hash_table<a_symbol_header> symbol_table;

a_symbol_header* find_existing_header(std::string_view name, uint32_t hash) {
  return symbol_table.find(hash, [name](const a_symbol_header& header) { return header.text() == name; });
}

}  // namespace

a_symbol_header* find_symbol_header(std::string_view name) {
  const uint32_t hash = hash_source_string(name);
  if (a_symbol_header* header = find_existing_header(name, hash)) return header;

  auto* header = alloc_record<a_symbol_header>();
  header->name = copy_string(name);
  header->name_length = name.size();
  header->hash_value = hash;
  symbol_table.reserve(expected_names);
  symbol_table.insert(hash, header);
  enter_builtins_of_name(header);
  return header;
}

a_symbol* find_macro_symbol_by_name(std::string_view name) {
  const a_symbol_header* header = find_existing_header(name, hash_source_string(name));
  return header ? find_macro_symbol(header) : nullptr;
}

a_locator make_locator(std::string_view name, a_source_position position) {
  return {find_symbol_header(name), position};
}

a_locator make_error_locator() {
  a_locator locator;
  locator.position = error_position;
  locator.error_name = true;
  return locator;
}

}  // namespace fe
