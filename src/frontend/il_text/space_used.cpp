#include "frontend/il_text/space_used.h"

#include <map>
#include <string>

#include "frontend/host/memory_use.h"
#include "frontend/host/output.h"
#include "frontend/il/record_walk.h"

namespace fe {
namespace {

struct a_space_row {
  size_t count = 0;
  size_t each = 0;
};

}  // namespace

void show_space_used() {
  std::map<std::string, a_space_row, std::less<>> rows;
  const auto count = [&](const a_record& record) {
    a_space_row& row = rows[std::string(record_kind_name(record))];
    ++row.count;
    row.each = std::visit([](const auto* each) { return sizeof *each; }, record);
  };
  an_il_record_walk walk;
  walk.walk_file_scope_il(count);
  for (const a_routine* routine : each(il_header.primary_scope->routines))
    if (routine->assoc_scope) walk.walk_routine_scope_il(*routine, count);

  f_debug->print("\n%s\n", "IL table use:");
  f_debug->print("%25s %8s %8s %8s\n", "Table", "Number", "Each", "Total");
  size_t total = 0;
  for (const auto& [kind, row] : rows) {
    f_debug->print("%25s %8zu %8zu %8zu\n", kind.c_str(), row.count, row.each, row.count * row.each);
    total += row.count * row.each;
  }
  f_debug->print("%25s %8s %8s %8zu\n", "Total", "", "", total);
  f_debug->print("%25s %8s %8s %8zu\n", "Memory of the run", "", "", memory_in_use());
}

}  // namespace fe
