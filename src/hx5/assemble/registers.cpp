// A shader's settings as the registers that a driver writes, in both directions.
#include "hx5/assemble/build.h"
#include "hx5/isa.h"

namespace hx5 {
namespace {

using settings = hx5_shader_settings;

// Turns settings into address and value pairs, and such pairs back into settings. pack_registers
// checks the settings on a copy, builds the words and stores them in the shader only at the end,
// so a failed check leaves the shader as it was. hx5_setregs reads the words into the context's
// settings. Both directions work from the tables rows and lds_sizes, so a change to a row changes
// packing and unpacking together.
constexpr unsigned PS = 1 << HX5_PS, VS = 1 << HX5_VS, ES = 1 << HX5_ES, HS = 1 << HX5_HS, LS = 1 << HX5_LS,
                   CS = 1 << HX5_CS, ANY = ~0u;

// Indexed by shader type, in the order of the names in types_of. The register at the next address
// belongs to the same type.
constexpr uint32_t program_address[] = {0x2C08, 0x2C48, 0x2C88, 0x2CC8, 0x2D08, 0x2D48, 0x2E0C};
constexpr uint32_t resources[] = {0x2C0A, 0x2C4A, 0x2C8A, 0x2CCA, 0x2D0A, 0x2D4A, 0x2E12};

// A setting's place in the second word of resources. The first row of a setting tells its largest value.
struct setting_row {
  const char* name;
  // Gives a reference, so that one row serves to read the setting and to write it.
  int& (*of)(settings&);
  unsigned types;
  // Packing shifts by low alone and relies on check for the range; unpacking needs the width too.
  uint8_t low, width;
  // May be less than the field holds: user_sgpr_count has 5 bits, enough for 31, but stops at 16.
  uint8_t largest;
  const char* tag;  // of the message that the value is too large
};
#define OF(member) [](settings& s) -> int& { return s.member; }
constexpr setting_row rows[] = {
    {"trap_present", OF(trap_present), ANY, 6, 1, 1, "SPIINP"},
    {"user_sgpr_count", OF(user_sgpr_count), ANY, 1, 5, 16, "SPIINP"},
    {"wave_cnt_en", OF(wave_cnt_en), PS, 7, 1, 1, "SPIINT"},
    {"scratch_en", OF(scratch_en), ANY, 0, 1, 1, "SPIINP"},
    {"dispatch_draw_en", OF(dispatch_draw_en), VS, 24, 1, 1, "SPIINP"},
    {"so_en", OF(so_en), VS, 12, 1, 1, "SPIINP"},
    {"so_base0_en", OF(so_base_en[0]), VS, 8, 1, 1, "SPIINP"},
    {"so_base1_en", OF(so_base_en[1]), VS, 9, 1, 1, "SPIINP"},
    {"so_base2_en", OF(so_base_en[2]), VS, 10, 1, 1, "SPIINP"},
    {"so_base3_en", OF(so_base_en[3]), VS, 11, 1, 1, "SPIINP"},
    {"oc_lds_en", OF(oc_lds_en), VS | ES | HS, 7, 1, 1, "SPIINP"},
    {"tg_size_en", OF(tg_size_en), HS, 8, 1, 1, "SPIINT"},
    {"tg_size_en", OF(tg_size_en), CS, 10, 1, 1, "SPIINT"},
    {"tidig_comp_cnt", OF(tidig_comp_cnt), CS, 11, 2, 2, "SPIINT"},
    {"tgid_x_en", OF(tgid_en[0]), CS, 7, 1, 1, "SPIINT"},
    {"tgid_y_en", OF(tgid_en[1]), CS, 8, 1, 1, "SPIINT"},
    {"tgid_z_en", OF(tgid_en[2]), CS, 9, 1, 1, "SPIINT"},
};
#undef OF

// Group memory, in units of 64.
constexpr struct {
  unsigned types;
  hx5_bits bits;
} lds_sizes[] = {{PS, {8, 8}}, {LS, {7, 9}}, {CS, {15, 9}}};

bool is_wlx8(int asic) { return asics[asic].backend >= hx5_backend::wlx8; }
// PD and OX don't draw by dispatch.
bool knows(int asic, const setting_row& row) { return is_wlx8(asic) || row.low != 24; }

// Names the types for a message, in braces if there are several: VS | ES | HS gives {VS,ES,HS}, PS
// alone gives PS.
std::string types_of(const setting_row& row) {
  constexpr const char* names[] = {"PS", "VS", "GS", "ES", "HS", "LS", "CS"};
  // This setting has a row for HS and another for CS, so one row's mask can't name both.
  if (std::string_view(row.name) == "tg_size_en") return "{HS,CS}";
  std::string text;
  int count = 0;
  for (int type = 0; type < 7; ++type) {
    if (!(row.types >> type & 1)) continue;
    text += (count++ ? "," : "") + std::string(names[type]);
  }
  return count > 1 ? "{" + text + "}" : text;
}

bool has_colours(const settings& s) {
  return s.z_export_en || s.stencil_test_export_en || s.stencil_op_export_en || s.covmask_export_en ||
         s.mask_export_en || s.mrt_count;
}
bool has_vertices(const settings& s) { return s.pos_count || s.param_count; }

// Counts of registers in their units. A count that the field can't hold isn't cut.
uint32_t granules(const char* what, int count, int above, int unit, hx5_bits bits) {
  if (count == 0) return 0;
  // Rounds up and stores one less: 5 vector registers give (5 + 3) / 4 - 1 = 1, which stands for
  // 8. The sum is taken in 64 bits so that a huge count can't overflow.
  const int64_t value = (int64_t{count} + above) / unit - 1;
  // The sign needs its own test: -1 scalar registers on wlx8 give 12 / 8 - 1 = 0, which would pass
  // for a proper value.
  if (count < 0 || value < 0 || value > bits.mask())
    et_error("SPIINP", "shader " + std::string(what) + " cannot be " + std::to_string(count));
  return static_cast<uint32_t>(bits.put(static_cast<uint32_t>(value)));
}

// With 5 vector and 10 scalar registers both fields are 1, and the word is 1 | 1 << 6 = 0x41.
uint32_t first_resources(const settings& s, bool wlx8) {
  return granules("vgpr_count", s.vgpr_count, 3, 4, {0, 6}) |
         granules("sgpr_count", s.sgpr_count, wlx8 ? 13 : 9, 8, {6, 4});
}

void check(const setting_row& row, int value, int type) {
  const std::string name = row.name;
  if (value < 0 || value > row.largest) {
    if (name == "user_sgpr_count")
      et_error(row.tag, "shader requests " + std::to_string(value) + " user SGPRs, too many for SPI to load");
    et_error(row.tag, "shader " + name + " cannot be " + std::to_string(value));
  }
  // Looks through the rows of the same name, not just the given one; otherwise HS would be refused
  // tg_size_en because of the row for CS.
  for (const setting_row& other : rows)
    if (other.name == name && other.types >> type & 1) return;
  et_error("SPIINP", "non-" + types_of(row) + " shaders cannot set " + name);
}

// Takes a copy because the rows' accessors need settings that can be changed.
uint32_t second_resources(settings s, int type, int asic) {
  uint32_t word = 0;
  for (const setting_row& row : rows) {
    const int value = row.of(s);
    // A setting of 0 is allowed for every type. On PD and OX dispatch_draw_en is passed over
    // without an error.
    if (value == 0 || !knows(asic, row)) continue;
    check(row, value, type);
    if (row.types >> type & 1) word |= static_cast<uint32_t>(value) << row.low;
  }
  if (s.alloc_lds == 0) return word;
  for (const auto& size : lds_sizes) {
    if (!(size.types >> type & 1)) continue;
    // Rounds up to whole units: 65 gives 2. A negative size such as -1 would round to 0, hence the
    // test of the sign below.
    const int64_t units = (int64_t{s.alloc_lds} + 63) / 64;
    if (s.alloc_lds < 0 || units > size.bits.mask())
      et_error("SPIINP", "shader alloc_lds cannot be " + std::to_string(s.alloc_lds));
    return word | static_cast<uint32_t>(size.bits.put(static_cast<uint32_t>(units)));
  }
  et_error("SPIINP", "non-{PS,LS,CS} shaders cannot set lds_size");
}

void add_pixel_registers(const settings& s, std::vector<reg_write>& writes) {
  const int controls[][2] = {{s.z_export_en, 0}, {s.stencil_test_export_en, 1}, {s.stencil_op_export_en, 2},
                             {s.kill_used, 6},   {s.covmask_export_en, 7},      {s.mask_export_en, 8}};
  uint32_t word = 0, channels = 0;
  for (const auto& [value, bit] : controls) word |= (value & 1u) << bit;
  // Four bits for each target, the first lowest: 15 for target 1 alone gives 0xF0. The values
  // aren't masked, so they have to fit.
  for (int i = 0; i < 8; ++i) channels |= s.mrt_channels[i] << 4 * i;
  writes.push_back({0xA203, word});
  writes.push_back({0xA08F, channels});
  writes.push_back({0xA1C4, s.mrtz_export_format & 15u});
}

void add_vertex_registers(const settings& s, std::vector<reg_write>& writes) {
  if (!s.pos_count) et_error("VSPARM", "VS has to export position");
  if (!s.param_count) et_error("VSPARM", "VS has to export at least one parameter");
  // The check above keeps the subtraction from wrapping. Three parameters give (3 - 1) * 2 = 4
  // here and 3 in the next register.
  writes.push_back({0xA1B1, ((s.param_count - 1u) & 31) * 2});
  writes.push_back({0xA1B6, s.param_count & 63u});
}

}  // namespace

void pack_registers(int type, hx5_shader& shader) {
  if (type < HX5_PS || type > HX5_CS) et_error("SHTYPE", "there is no such shader type");
  // Registers that are already there mean that the shader was packed. Packing it again for the
  // same type does nothing, even if its settings have changed since.
  if (!shader.registers.empty()) {
    if (shader.type != type) et_error("SHTYPE", "this shader has been already mapped to a different type");
    return;
  }
  settings s = shader.settings;
  s.type = type;
  update_sgpr_names(s);
  check_read_sgprs(s);
  if (has_colours(s) && type != HX5_PS) et_error("EXTYPE", "non-PS shaders don't support Z/color exports");
  if (has_vertices(s) && type != HX5_VS)
    et_error("EXTYPE", "non-VS shaders don't support position/param exports");

  std::vector<reg_write> writes = {
      {program_address[type], 0},
      {program_address[type] + 1, 0},
      {resources[type], first_resources(s, is_wlx8(shader.asic))},
      {resources[type] + 1, second_resources(s, type, shader.asic)},
  };
  if (type != HX5_GS && type != HX5_ES && s.ring_itemsize)
    et_error("RINGEG", "only ES & GS can set ring sizes");
  for (int size : s.vertex_size)
    if (size && type != HX5_GS) et_error("RINGEG", "only GS can set vertex sizes");
  if (type == HX5_PS) add_pixel_registers(s, writes);
  if (type == HX5_VS) add_vertex_registers(s, writes);
  shader.type = type;
  shader.settings = s;
  shader.registers = std::move(writes);
}

bool hx5_pack_reg_stream(hx5_state& ctx, int type, hx5_shader& shader) {
  return et_catch(ctx, [&] { pack_registers(type, shader); });
}

// Colours are tested first, so a shader that exports both kinds is taken for a PS; pack_registers
// then refuses it.
int hx5_guess_shader_type(const hx5_shader& shader) {
  if (has_colours(shader.settings)) return HX5_PS;
  return has_vertices(shader.settings) ? HX5_VS : HX5_NO_TYPE;
}

void hx5_setregs(hx5_state& ctx, size_t count, const reg_write* writes, int type) {
  settings& s = ctx.shader_settings;
  s.sgpr_count = s.vgpr_count = s.alloc_lds = 0;
  // On PD and OX this leaves dispatch_draw_en as it was, as does the reading below.
  for (const setting_row& row : rows)
    if (knows(ctx.asic, row)) row.of(s) = 0;
  std::fill(std::begin(s.read_sgprs), std::end(s.read_sgprs), uint8_t{0});
  s.type = type < HX5_PS || type > HX5_CS ? HX5_NO_TYPE : type;
  // Without a type there is no pair of registers to look for, so the settings just stay reset.
  if (s.type == HX5_NO_TYPE) return;

  for (size_t i = 0; i < count; ++i) {
    const uint32_t value = writes[i].value;
    if (writes[i].address == resources[type]) {
      // Gives the largest count that packs into the same field: 1 means 10 registers on wlx8 and
      // 14 elsewhere, and first_resources turns either back into 1.
      s.sgpr_count = static_cast<int>(value >> 6 & 15) * 8 + (is_wlx8(ctx.asic) ? 2 : 6);
      s.vgpr_count = static_cast<int>(value & 63) * 4 + 4;
    } else if (writes[i].address == resources[type] + 1) {
      for (const setting_row& row : rows)
        if (row.types >> type & 1 && knows(ctx.asic, row))
          row.of(s) = static_cast<int>(hx5_bits{row.low, row.width}.get(value));
      // The size comes back in whole units: 65 was packed as 2 and is read as 128.
      for (const auto& size : lds_sizes)
        if (size.types >> type & 1) s.alloc_lds = static_cast<int>(size.bits.get(value)) * 64;
    }
  }
  update_sgpr_names(s);
}

}  // namespace hx5
