// The chips, and what each of them can do.
#include <strings.h>

#include "hx5/hx5.h"

namespace hx5 {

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

const std::array<asiccap_entry, 11> asiccaps = {{
    {"ASIC_THREAD_SIZE", ASIC_THREAD_SIZE},
    {"ASIC_FED_INSTRUCTIONS", ASIC_FED_INSTRUCTIONS},
    {"ASIC_LEGACY_LOG", ASIC_LEGACY_LOG},
    {"ASIC_LARGE_DS_READ", ASIC_LARGE_DS_READ},
    {"PS", ASIC_SHADER_TYPE + HX5_PS},
    {"VS", ASIC_SHADER_TYPE + HX5_VS},
    {"GS", ASIC_SHADER_TYPE + HX5_GS},
    {"ES", ASIC_SHADER_TYPE + HX5_ES},
    {"HS", ASIC_SHADER_TYPE + HX5_HS},
    {"LS", ASIC_SHADER_TYPE + HX5_LS},
    {"CS", ASIC_SHADER_TYPE + HX5_CS},
}};

int asic_capbyid(int asic, int id) {
  const asic_entry& row = asics[asic];
  switch (id) {
    case ASIC_THREAD_SIZE:
      return row.thread_size;
    case ASIC_FED_INSTRUCTIONS:
      return row.fed_instructions;
    case ASIC_LEGACY_LOG:
      return row.legacy_log;
    case ASIC_LARGE_DS_READ:
      return row.large_ds_read;
    default:
      return 0;
  }
}

int asic_capbyname(int asic, std::string_view capability) {
  for (const asiccap_entry& row : asiccaps)
    if (capability == row.name) return asic_capbyid(asic, row.id);
  return -1;
}

}  // namespace hx5
