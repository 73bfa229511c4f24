// The lines of a listing that tell the shader's settings.
#include <cstring>

#include "hx5/disasm.h"

namespace hx5 {
namespace {

// Prints the settings in the context as lines of a listing, leaving out those that are 0.
// print_header writes the ASIC and the type, then has a temporary object of this class write the
// rest. The type comes from the caller and not from the settings, and decides which lines of_type
// and off_chip add. Where a setting makes the hardware load a scalar register, a comment at column
// 60 names it, so the settings' register numbers have to be up to date before printing.
class header {
 public:
  header(hx5_state& ctx, int type) : ctx_(ctx), out_(ctx.out), s_(ctx.shader_settings), type_(type) {}

  void print(uint32_t flags) {
    if (!(flags & HX5_DISASM_NO_GPR_COUNTS)) {
      setting("sgpr_count", s_.sgpr_count);
      setting("vgpr_count", s_.vgpr_count);
    }
    setting("trap_present", s_.trap_present);
    setting("user_sgpr_count", s_.user_sgpr_count);
    setting("wave_cnt_en", s_.wave_cnt_en, "s_wave_cnt", s_.s_wave_cnt);
    setting("scratch_en", s_.scratch_en, "s_scratch", s_.s_scratch);
    if (hx5_get_listing_rules(asics[ctx_.asic].backend).wlx8)
      setting("dispatch_draw_en", s_.dispatch_draw_en, "s_global_wave_id", s_.s_global_wave_id);
    stream_out();
    off_chip();
    setting("tg_size_en", s_.tg_size_en, "s_tg_size", s_.s_tg_size);
    setting("tidig_comp_cnt", s_.tidig_comp_cnt);
    setting("tgid_x_en", s_.tgid_en[0], "s_tgid_x", s_.s_tgid[0]);
    setting("tgid_y_en", s_.tgid_en[1], "s_tgid_y", s_.s_tgid[1]);
    setting("tgid_z_en", s_.tgid_en[2], "s_tgid_z", s_.s_tgid[2]);
    of_type();
    setting("ring_itemsize", s_.ring_itemsize);
    setting("scratch_itemsize", s_.scratch_itemsize);
    for (int stream = 0; stream < 4; ++stream)
      if (s_.vertex_size[stream]) bprintf(out_, "  vertex_size(%d, %d)\n", stream, s_.vertex_size[stream]);
  }

 private:
  // Negative values are printed too; only 0 counts as unset.
  void setting(const char* name, int value) {
    if (value) bprintf(out_, "  %s(%d)\n", name, value);
  }

  // With the register that holds what the setting turns on.
  void setting(const char* name, int value, const char* what, int sgpr) {
    // Returns before the register is named, as its number means nothing while the setting is off.
    if (!value) return;
    bprintf(out_, "  %s(%d)", name, value);
    holds(what, sgpr);
  }

  void holds(const char* what, int sgpr) {
    btab(out_, 60);
    bprintf(out_, "// %s in s%d\n", what, sgpr);
  }

  void stream_out() {
    // Written out by hand because this one setting comes with two registers, and the helper names
    // one.
    if (s_.so_en) {
      bprintf(out_, "  so_en(%d)", s_.so_en);
      btab(out_, 60);
      bprintf(out_, "// s_vs_state in s%d, s_so_write_index in s%d\n", s_.s_vs_state, s_.s_so_write_index);
    }
    const char* const bases[][2] = {{"so_base0_en", "s_so_base_offset0"},
                                    {"so_base1_en", "s_so_base_offset1"},
                                    {"so_base2_en", "s_so_base_offset2"},
                                    {"so_base3_en", "s_so_base_offset3"}};
    // The four bases are independent of so_en and of one another, so a base can be listed alone.
    for (int i = 0; i < 4; ++i) setting(bases[i][0], s_.so_base_en[i], bases[i][1], s_.s_so_base_offset[i]);
  }

  void off_chip() {
    if (!s_.oc_lds_en) return;
    bprintf(out_, "  oc_lds_en(%d)", s_.oc_lds_en);
    btab(out_, 60);
    bprintf(out_, "// ");
    // In a VS the state register is named here as well, even if stream_out has named it already.
    if (type_ == HX5_VS) bprintf(out_, "s_vs_state in s%d, ", s_.s_vs_state);
    bprintf(out_, "s_offchip_lds in s%d\n", s_.s_offchip_lds);
  }

  void of_type() {
    // A PS keeps its state register in the same field as a VS, under another name in the text.
    // Like the line for HS below, this depends on no setting, so the comment stands on a line of
    // its own.
    if (type_ == HX5_PS) holds("s_ps_state", s_.s_vs_state);
    if (type_ == HX5_HS) holds("s_tf_base", s_.s_tf_base);
    // The first dimension decides for all three; a 0 in the others is printed as it is.
    if (type_ == HX5_CS && s_.group_size[0])
      bprintf(out_, "  group_size3d(%d, %d, %d)\n", s_.group_size[0], s_.group_size[1], s_.group_size[2]);
    // These are the types for which the packed registers have a place for group memory.
    if (type_ == HX5_PS || type_ == HX5_CS || type_ == HX5_LS) setting("alloc_lds", s_.alloc_lds);
  }

  const hx5_state& ctx_;
  hx5_text& out_;
  const hx5_shader_settings& s_;
  int type_;
};

char letter_of(int type) {
  constexpr char letters[] = "PVGEHLC?F";
  // Types index the string, so 0 gives P and 6 gives C. Numbers outside it give a question mark,
  // as 7 does.
  return type >= 0 && type < static_cast<int>(strlen(letters)) ? letters[type] : '?';
}

}  // namespace

void print_header(hx5_state& ctx, int type, uint32_t flags) {
  if (!(flags & HX5_DISASM_NO_ASIC)) bprintf(ctx.out, "  asic(%s)\n", hx5_getasic(ctx));
  if (type != HX5_NO_TYPE) bprintf(ctx.out, "  type(%cS)\n", letter_of(type));
  header(ctx, type).print(flags);
}

}  // namespace hx5
