#pragma once
#include "hx5/hx5.h"
#include "hx5/isa.h"

namespace hx5 {

// How the generations' listings differ, beyond what their tables tell.
struct hx5_listing_rules {
  uint64_t sop1_ends;  // opcodes after which the code doesn't go on, a bit for each
  uint64_t sopp_ends;
  uint32_t getreg;  // number of s_getreg_b32; s_setreg_b32 is the next
  int address_column;
  bool long_address;  // of at least 12 digits, not 8
  // The code is followed from the context's entry points, too; words without encoding are shown, as are
  // modifiers of sources that an instruction lacks, and dispatch_draw_en.
  bool wlx8;
};

const hx5_listing_rules& hx5_get_listing_rules(hx5_backend);

struct shader_to_print {
  uint64_t base;
  std::string_view name;
  int type;
  std::string_view text;
  uint64_t count;
  uint32_t flags;
};

// All of these write into the context's text.
void print_shader(hx5_state&, hx5_vm& image, const shader_to_print&);
void print_header(hx5_state&, int type, uint32_t flags);
// An instruction with its comments. `base` and `address` count bytes.
void print_line(hx5_state&, const hx5_inst&, uint64_t base, uint64_t address, uint32_t flags);
// The opcode, operands and modifiers.
void print_inst(hx5_text&, const hx5_inst&, uint64_t base, uint64_t address);
// The name of the word that lies so many words behind the shader's first; negative before it.
void print_label(hx5_text&, int64_t offset);

}  // namespace hx5
