// A shader's listing: which words are instructions, where labels stand, and the comments of a line.
#include "hx5/disasm.h"

#include <cstdio>

namespace hx5 {

// Lists a shader in two passes. code_walk first marks the words that begin instructions and those
// that branches aim at; print_code then goes through the marks by address and prints labels and
// lines. Marking has to be finished first, because a later branch may need a label at an earlier
// word. Word addresses are used up to print_line, which takes bytes. The rows of rules here must
// stay in the order of hx5_backend, which indexes them.
const hx5_listing_rules& hx5_get_listing_rules(hx5_backend backend) {
  constexpr auto bits = [](auto... numbers) { return ((uint64_t{1} << numbers) | ...); };
  static constexpr hx5_listing_rules all[] = {
      {bits(34), bits(1, 2), 18, 60, false, false},             // PD
      {bits(32, 33, 34), bits(1, 2), 18, 56, true, false},      // OX
      {bits(29, 30, 31), bits(1, 2, 27), 17, 56, true, true},   // wlx8
      {bits(29, 30, 31), bits(1, 2, 27), 17, 56, true, true}};  // wlx81
  return all[static_cast<size_t>(backend)];
}

namespace {

// Finds where the instructions and the labels are.
class code_walk {
 public:
  // Bits, since a word can be both.
  enum mark : uint32_t { instruction = 1, label = 2 };

  code_walk(hx5_vm& image, uint64_t base, const hx5_isa& isa)
      : image_(image), base_(base), isa_(isa), rules_(hx5_get_listing_rules(isa.backend())) {}

  // Takes the words one after the other. A literal isn't looked at: it may look like a branch. Returns the
  // first word that no encoding has.
  std::optional<uint32_t> sweep(uint64_t count) {
    std::optional<uint32_t> unknown;
    // An absent word has to have a length of at least 1 as well, or this loop wouldn't end.
    for (uint64_t offset = 0; offset < count;) {
      hx5_inst inst = take(offset);
      // The test of isa leaves out absent words; only the first word that is there but has no
      // encoding is reported.
      if (inst.isa && !inst.encoding && !unknown) unknown = inst.first();
      if (is_branch(inst)) add_mark(target(inst, offset), label);
      offset += inst.length;
    }
    return unknown;
  }

  // Marks what can be reached from a start. Branch targets wait in a list instead of a recursion,
  // and the walk stops at a word already marked as an instruction, so loops in the code end.
  void follow(uint64_t start) {
    std::vector<uint64_t> starts = {start};
    while (!starts.empty()) {
      uint64_t offset = starts.back();
      starts.pop_back();
      while (!is_known(offset)) {
        hx5_inst inst = take(offset);
        if (!inst.encoding) break;
        if (is_branch(inst)) {
          add_mark(target(inst, offset), label);
          // The target is left for later, while this walk goes on behind the branch unless the
          // opcode ends the code.
          starts.push_back(target(inst, offset));
        }
        if (ends(inst)) break;
        offset += inst.length;
      }
    }
  }

  // By word address.
  const std::map<uint64_t, std::vector<uint32_t>>& marks() const { return marks_.segments; }

 private:
  // Without an encoding for a word that is no instruction, and empty for one that is absent.
  hx5_inst take(uint64_t offset) {
    if (!hx5_vm_present(image_, base_ + offset)) return {};
    // The walk needs only the length and the first word's fields, so 0 stands in for the second
    // word. print_code decodes again with both.
    hx5_inst inst = isa_.decode(hx5_vm_read(image_, base_ + offset), 0);
    if (inst.encoding) add_mark(offset, instruction);
    return inst;
  }

  void add_mark(uint64_t offset, mark m) { *hx5_vm_find(marks_, base_ + offset, true) |= m; }
  bool is_known(uint64_t offset) { return hx5_vm_read(marks_, base_ + offset) & instruction; }

  static bool is_branch(const hx5_inst& inst) { return inst.opcode && inst.opcode->sen == hx5_sen::LABEL; }
  static uint64_t target(const hx5_inst& inst, uint64_t offset) {
    // The distance is signed and counts from the next word: 0xFFFE at offset 5 gives 5 + 1 - 2 =
    // 4.
    return offset + 1 + static_cast<int16_t>(inst.get(hx5_field::SIMM16));
  }

  // Needs an instruction with an encoding; follow has left its loop before otherwise.
  bool ends(const hx5_inst& inst) const {
    uint64_t all = inst.encoding->id == hx5_enc::SOP1   ? rules_.sop1_ends
                   : inst.encoding->id == hx5_enc::SOPP ? rules_.sopp_ends
                                                        : 0;
    // The comparison comes first because a shift by 64 or more is undefined.
    return inst.number.opcode < 64 && all >> inst.number.opcode & 1;
  }

  hx5_vm& image_;
  uint64_t base_;
  const hx5_isa& isa_;
  const hx5_listing_rules& rules_;
  hx5_vm marks_;
};

std::string no_encoding(uint32_t word) {
  char message[64];
  snprintf(message, sizeof message, "No encoding found for instruction pattern 0x%08x", word);
  return message;
}

void print_code(hx5_state& ctx, hx5_vm& image, const shader_to_print& shader) {
  const hx5_isa& isa = hx5_get_isa(asics[ctx.asic].backend);
  code_walk walk(image, shader.base, isa);
  if (shader.flags & HX5_DISASM_SWEEP) {
    if (auto unknown = walk.sweep(shader.count)) et_warning(ctx, "ENCODE", no_encoding(*unknown));
  } else {
    walk.follow(0);
    // Entry points are absolute word addresses. One below the base wraps here, and adding the base
    // again in the walk undoes that.
    if (hx5_get_listing_rules(isa.backend()).wlx8)
      for (uint64_t address : ctx.entry_points) walk.follow(address - shader.base);
  }

  for (const auto& [first, marks] : walk.marks()) {
    for (size_t i = 0; i < marks.size();) {
      uint64_t address = first + i;
      // A label is printed even where no instruction was found, so that the branch to it still has
      // a target in the listing.
      if (marks[i] & code_walk::label) {
        print_label(ctx.out, static_cast<int64_t>(address - shader.base));
        bprintf(ctx.out, ":\n");
      }
      if (!(marks[i] & code_walk::instruction)) {
        ++i;
        continue;
      }
      hx5_inst inst = isa.decode(hx5_vm_read(image, address), hx5_vm_read(image, address + 1));
      print_line(ctx, inst, shader.base * 4, address * 4, shader.flags);
      // Steps over a second word, which must not be listed as an instruction of its own.
      i += inst.length;
    }
  }
}

// An id of 0 means that the word has no comment.
std::optional<std::string> ask(const hx5_comment_fn& comment, uint32_t id) {
  return id && comment ? comment(id) : std::nullopt;
}

void print_address(hx5_text& out, const hx5_inst& inst, uint64_t address, const hx5_listing_rules& rules) {
  auto high = static_cast<uint32_t>(address >> 32);
  auto low = static_cast<uint32_t>(address);
  btab(out, rules.address_column);
  if (rules.long_address)
    bprintf(out, "// %04X%08X: %08X", high, low, inst.first());
  else
    bprintf(out, "// %08X: %08X", low, inst.first());
  if (inst.length == 2) bprintf(out, " %08X", inst.second());
}

}  // namespace

// Pads to four digits: 16 gives label_0010. A negative offset comes out as its 64-bit two's
// complement.
void print_label(hx5_text& out, int64_t offset) {
  bprintf(out, "label_%04llX", static_cast<unsigned long long>(offset));
}

void print_line(hx5_state& ctx, const hx5_inst& inst, uint64_t base, uint64_t address, uint32_t flags) {
  const hx5_listing_rules& rules = hx5_get_listing_rules(inst.isa->backend());
  // The comments' image holds an id for each word address, hence the division.
  uint32_t comment =
      flags & HX5_DISASM_COMMENTS && ctx.comments ? hx5_vm_read(*ctx.comments, address / 4) : 0;

  if (auto text = ask(ctx.comment_before, comment)) bcmt(ctx.out, *text, "  // ", "  // ", "\n");
  if (inst.encoding) {
    print_inst(ctx.out, inst, base, address);
  } else if (rules.wlx8) {
    bprintf(ctx.out, "  invalid_%08x ", inst.first());
  } else {
    et_error("ENCODE", no_encoding(inst.first()));
  }
  if (auto text = ask(ctx.comment_after, comment)) bcmt(ctx.out, *text, "  // ", "    // ", "\n");
  if (!(flags & HX5_DISASM_NO_ADDRESS)) print_address(ctx.out, inst, address, rules);
  bprintf(ctx.out, "\n");
}

void print_shader(hx5_state& ctx, hx5_vm& image, const shader_to_print& shader) {
  // An image that is filled on demand has no words until it is asked.
  if (!hx5_vm_present(image, shader.base) && image.segments.empty()) return;

  // The name and the text are copied because a string_view needn't end with a zero, which %s
  // requires.
  bprintf(ctx.out, "shader %s\n", std::string(shader.name).c_str());
  if (!(shader.flags & HX5_DISASM_NO_HEADER)) print_header(ctx, shader.type, shader.flags);
  bprintf(ctx.out, "%s\n", std::string(shader.text).c_str());
  print_code(ctx, image, shader);
  bprintf(ctx.out, "end\n");
}

}  // namespace hx5
