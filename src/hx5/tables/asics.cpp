#include <strings.h>

#include "hx5/hx5.h"

const std::array<asic_entry, 16> asics = {{
    {"PD", hx5_backend::PD, 64, true, false, false},
    {"VESSA", hx5_backend::PD, 64, true, false, false},
    {"OX", hx5_backend::OX, 64, false, false, false},
    {"TEVAN", hx5_backend::OX, 64, false, false, false},
    {"SORVELL", hx5_backend::OX, 64, false, false, true},
    {"TUVENNA", hx5_backend::OX, 64, false, false, true},
    {"CALBO", hx5_backend::OX, 64, false, true, true},
    {"WISTRE", hx5_backend::OX, 64, false, true, true},
    {"SABREL", hx5_backend::OX, 64, false, true, true},
    {"GUSTEL", hx5_backend::OX, 64, false, false, true},
    {"FN", hx5_backend::wlx8, 64, false, false, true},
    {"BRIMMEL", hx5_backend::wlx8, 64, false, false, true},
    {"ZELTRA", hx5_backend::wlx8, 64, false, false, true},
    {"WENDAL", hx5_backend::wlx8, 64, true, true, true},
    {"HOLLICK", hx5_backend::wlx8, 64, false, false, true},
    {"QUOR", hx5_backend::wlx81, 64, false, true, true},
}};

int find_asic(std::string_view name) {
  for (size_t i = 0; i < asics.size(); ++i) {
    std::string_view row = asics[i].name;
    if (row.size() == name.size() && strncasecmp(row.data(), name.data(), name.size()) == 0)
      return static_cast<int>(i);
  }
  return -1;
}

int asic_capbyname(int asic, std::string_view capability) {
  const asic_entry& row = asics[asic];
  if (capability == "ASIC_THREAD_SIZE") return row.thread_size;
  if (capability == "ASIC_FED_INSTRUCTIONS") return row.fed_instructions;
  if (capability == "ASIC_LEGACY_LOG") return row.legacy_log;
  if (capability == "ASIC_LARGE_DS_READ") return row.large_ds_read;
  for (const char* type : {"PS", "VS", "GS", "ES", "HS", "LS", "CS"})
    if (capability == type) return 0;
  return -1;
}
