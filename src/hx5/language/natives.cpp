// The functions that every program has.
#include "hx5/isa.h"
#include "hx5/language/program.h"

namespace hx5 {
namespace {

using C = parameter_class;
using arguments = std::vector<value>;
using settings = hx5_shader_settings;

// Without `whole`, call() splits a vector and calls the native once for each element. That is why
// the functions below can read a[0][0] of a `number` as the only word there is.
constexpr uint32_t any = parameter::flags(C::any), number = parameter::flags(C::integer),
                   maybe_number = number | parameter::optional, all = parameter::whole,
                   all_numbers = parameter::flags(C::numeric) | parameter::whole,
                   all_registers = parameter::flags(C::reg) | parameter::whole;

value integer(uint32_t word) { return value(value_kind::integer, word); }

// ---- Vectors ----

value len(program&, const char*, arguments& a) { return integer(static_cast<uint32_t>(a[0].size())); }

value filled(program& p, uint32_t count, uint32_t word) {
  // The count arrives as an unsigned word, so a negative number would otherwise ask for billions
  // of elements. For example, -1 is 0xFFFFFFFF.
  if (static_cast<int32_t>(count) < 0) et_error("ERANGE", "a vector's size can't be negative");
  value result(p.memory(), value_kind::integer, count);
  p.spend(count);
  std::fill_n(result.edit(), count, word);
  return result;
}
value zeros(program& p, const char*, arguments& a) { return filled(p, a[0][0], 0); }
value ones(program& p, const char*, arguments& a) { return filled(p, a[0][0], 1); }

value abs(program&, const char*, arguments& a) {
  // Vectors are split before they get here, so there is just one word. For the integer -5,
  // 0xFFFFFFFB, the negation gives 5. The smallest integer, 0x80000000, has no positive
  // counterpart and stays as it is.
  const uint32_t word = a[0][0];
  switch (a[0].kind()) {
    case value_kind::integer:
      return integer(static_cast<int32_t>(word) < 0 ? -word : word);
    case value_kind::real:
      return value(value_kind::real, word & 0x7FFFFFFF);
    case value_kind::reg:
      // A negation under the absolute value makes no difference, so its flag is dropped, and |-v|
      // becomes |v|.
      return value(value_kind::reg, (word & ~reg::negated) | reg::absolute);
    default:
      et_error("BADTYP", "abs() cannot be applied to this type");
  }
}

// ---- 16-bit constants of instructions ----

// A part of such a constant, by what the chip's constants tell of it.
struct part {
  // Finds the width and position of a part by name for the chip that is set now. Calling asic()
  // later doesn't change constants that were already made.
  part(program& p, const std::string& name) {
    const hx5_isa& isa = hx5_get_isa(asics[p.context().asic].backend);
    auto find = [&](const char* what) {
      const auto number = isa.lookup(hx5_nametree::consts, name + what);
      if (!number) et_error("INTERR", "could not lookup ASIC constant named '" + name + what + "'.");
      return *number;
    };
    size = find("_SIZE");
    shift = find("_SHIFT");
  }
  // The largest number that fits, such as 15 for a size of 4. The size has to be less than 32, as
  // a shift by the whole width of the word is undefined.
  uint32_t mask() const { return (1u << size) - 1; }
  // `what` begins the message that the number is out of range.
  uint32_t put(uint32_t n, const std::string& what) const {
    // With a size of 4 and a shift of 8, the number 5 gives 0x500 and 16 is an error. A negative
    // number is a huge unsigned one, so it is refused here too.
    if (n > mask()) {
      hx5_text text;
      bprintf(text, "%s argument 0x%x is out of range", what.c_str(), n);
      et_error("ERANGE", text.text);
    }
    return n << shift;
  }
  uint32_t size, shift;
};

// All counters but one at their maximum, which waits for nothing.
value wait_count(program& p, const char* name, arguments& a) {
  // The first letter is enough to tell vmcnt, expcnt and lgkmcnt apart, the only names registered
  // for this function. Another name would need a test of its own here, or it would count as the
  // last of the three.
  const std::string own = name[0] == 'v' ? "WAITCNT_VM" : name[0] == 'e' ? "WAITCNT_EXP" : "WAITCNT_LGKM";
  uint32_t result = 0;
  for (const char* counter : {"WAITCNT_VM", "WAITCNT_EXP", "WAITCNT_LGKM"}) {
    const part field(p, counter);
    result |= own == counter ? field.put(a[0][0], std::string(name) + "()") : field.mask() << field.shift;
  }
  return integer(result);
}

value hwreg(program& p, const char*, arguments& a) {
  const part size(p, "HWREG_SIZE");
  uint32_t result = part(p, "HWREG_ID").put(a[0][0], "hwreg() first");
  if (a[1]) result |= part(p, "HWREG_OFFSET").put(a[1][0], "hwreg() second");
  // The part holds the size minus one, so leaving the size out and filling the part with ones
  // means the largest size.
  if (!a[2]) return integer(result | size.mask() << size.shift);
  // For 0 the subtraction wraps to the largest word and so fails the test, like a size that is too
  // big. put() would accept 0 itself, so it is handed UINT32_MAX to raise the error. If the part
  // has 5 bits, 32 is stored as 31 and 33 is refused.
  if (a[2][0] - 1 > size.mask()) size.put(a[2][0] ? a[2][0] : UINT32_MAX, "hwreg() third");
  return integer(result | (a[2][0] - 1) << size.shift);
}

value sendmsg(program& p, const char*, arguments& a) {
  // The second and third parts stay zero when they are omitted, unlike the size of hwreg(), which
  // is then filled with ones.
  uint32_t result = part(p, "SENDMSG_MSG").put(a[0][0], "sendmsg() first");
  if (a[1]) result |= part(p, "SENDMSG_GSOP").put(a[1][0], "sendmsg() second");
  if (a[2]) result |= part(p, "SENDMSG_STREAMID").put(a[2][0], "sendmsg() third");
  return integer(result);
}

// ---- Shaders ----

value typed_shader(program& p, const char* name, arguments& a) {
  const uint32_t made = p.make_shader(a[0]);
  constexpr std::string_view letters = "pvge";
  // The letter after "set_" gives the type by its position: 0 for p, 1 for v, 2 for g and 3 for e.
  // The order of the letters therefore has to follow the numbers of the shader types.
  // make_shader() has added a new entry, so packing doesn't touch the shader passed in.
  pack_registers(static_cast<int>(letters.find(name[4])), p.shader(made));
  return value(value_kind::shader, made);
}

// No part of a shader holds its constants, so they are only checked.
void check_constants(const value& registers, const value& values) {
  size_t used = 0;
  for (uint32_t code : registers) {
    // A masked component uses up no value, so it is passed over before the other checks.
    if (reg::component(code) == reg::masked) continue;
    if (reg::component(code) > 3) et_error("CONSTS", "only .xyzw components are allowed");
    if (reg::number(code) > 255)
      et_error("CONSTS",
               "constant index out of range (" + std::to_string(reg::number(code)) + ", accepted 0..255)");
    // Fails at the first register without a value: with 2 values, the third register finds `used`
    // at 2. Values left over are accepted.
    if (used++ == values.size()) et_error("CONSTS", "not enough constant values supplied");
  }
}

value constants(program&, const char*, arguments& a) {
  check_constants(a[0], a[1]);
  return {};
}

value constant_buffer(program&, const char*, arguments& a) {
  if (a[0][0] > 15) et_error("KBUFSZ", "only 16 constant buffers are supported");
  check_constants(a[1], a[2]);
  return {};
}

// ---- Settings ----

value asic(program& p, const char*, arguments& a) {
  // No parameter class stands for chips, so the parameter is declared as any and the kind is
  // checked here.
  if (!a[0].is(value_kind::asic)) et_error("BADTYP", "asic() needs one of the Rxxx constants");
  p.context().asic = static_cast<int>(a[0][0]);
  return {};
}

value type(program& p, const char*, arguments& a) {
  int& type = p.build().settings.type;
  const int wanted = static_cast<int>(a[0][0]);
  if (wanted < HX5_PS || wanted > HX5_CS)
    et_error("ERANGE", "there is no shader type " + std::to_string(wanted));
  // Setting the same type again is fine. Only a change from one type to another is an error.
  if (type != HX5_NO_TYPE && type != wanted) et_error("RETYPE", "shader type redefined");
  type = wanted;
  update_sgpr_names(p.build().settings);
  check_read_sgprs(p.build().settings);
  return {};
}

value group_size(program& p, const char*, arguments& a) {
  // Serves both group_size and group_size3d. run() makes the list as long as the function's
  // parameters, so with one parameter the sizes 1 and 2 are set to 1, and group_size(64) gives 64,
  // 1, 1.
  for (size_t i = 0; i < 3; ++i)
    p.build().settings.group_size[i] = i < a.size() ? static_cast<int>(a[i][0]) : 1;
  return {};
}

value vertex_size(program& p, const char*, arguments& a) {
  // The index is compared as unsigned, so a negative one is refused as well and can't reach
  // outside the array.
  if (a[0][0] > 3) et_error("VERTSZ", "GS vertex size index has to be 0..3");
  p.build().settings.vertex_size[a[0][0]] = static_cast<int>(a[1][0]);
  return {};
}

value does_nothing(program& p, const char* name, arguments&) {
  et_warning(p.context(), "DEPRECATED", std::string(name) + " does not do anything anymore");
  return {};
}

value barrier_after(program&, const char*, arguments&) { return {}; }

// Settings that take one integer. add_natives() makes a function of each line, and set_setting()
// finds the line again by its name, so a new setting of this sort needs nothing but a line here.
constexpr struct {
  const char* name;
  int& (*of)(settings&);
} plain_settings[] = {
    {"user_sgpr_count", [](settings& s) -> int& { return s.user_sgpr_count; }},
    {"scratch_en", [](settings& s) -> int& { return s.scratch_en; }},
    {"dispatch_draw_en", [](settings& s) -> int& { return s.dispatch_draw_en; }},
    {"so_en", [](settings& s) -> int& { return s.so_en; }},
    {"so_base0_en", [](settings& s) -> int& { return s.so_base_en[0]; }},
    {"so_base1_en", [](settings& s) -> int& { return s.so_base_en[1]; }},
    {"so_base2_en", [](settings& s) -> int& { return s.so_base_en[2]; }},
    {"so_base3_en", [](settings& s) -> int& { return s.so_base_en[3]; }},
    {"oc_lds_en", [](settings& s) -> int& { return s.oc_lds_en; }},
    {"tg_size_en", [](settings& s) -> int& { return s.tg_size_en; }},
    {"tgid_x_en", [](settings& s) -> int& { return s.tgid_en[0]; }},
    {"tgid_y_en", [](settings& s) -> int& { return s.tgid_en[1]; }},
    {"tgid_z_en", [](settings& s) -> int& { return s.tgid_en[2]; }},
    {"wave_cnt_en", [](settings& s) -> int& { return s.wave_cnt_en; }},
    {"sgpr_count", [](settings& s) -> int& { return s.sgpr_count; }},
    {"vgpr_count", [](settings& s) -> int& { return s.vgpr_count; }},
    {"trap_present", [](settings& s) -> int& { return s.trap_present; }},
    {"tidig_comp_cnt", [](settings& s) -> int& { return s.tidig_comp_cnt; }},
    {"ring_itemsize", [](settings& s) -> int& { return s.ring_itemsize; }},
    {"scratch_itemsize", [](settings& s) -> int& { return s.scratch_itemsize; }},
    {"z_export_en", [](settings& s) -> int& { return s.z_export_en; }},
    {"stencil_test_export_en", [](settings& s) -> int& { return s.stencil_test_export_en; }},
    {"stencil_op_export_en", [](settings& s) -> int& { return s.stencil_op_export_en; }},
    {"mask_export_en", [](settings& s) -> int& { return s.mask_export_en; }},
    {"covmask_export_en", [](settings& s) -> int& { return s.covmask_export_en; }},
    {"kill_used", [](settings& s) -> int& { return s.kill_used; }},
    {"mrtz_export_format", [](settings& s) -> int& { return s.mrtz_export_format; }},
    {"alloc_lds", [](settings& s) -> int& { return s.alloc_lds; }},
};

value set_setting(program& p, const char* name, arguments& a) {
  settings& s = p.build().settings;
  for (const auto& setting : plain_settings)
    if (std::string_view(setting.name) == name) setting.of(s) = static_cast<int>(a[0][0]);
  // Done after every change, since the settings come one at a time and in any order.
  update_sgpr_names(s);
  check_read_sgprs(s);
  return {};
}

// A constant, so that the library, which runs no programs, needn't hold these functions.
constexpr struct {
  const char* name;
  native_function function;
  uint32_t count;
  // Only the first `count` of these are used. A native with more than three parameters needs a
  // longer array.
  uint32_t parameters[3];
} natives[] = {
    {"len", len, 1, {all}},
    {"zeros", zeros, 1, {number}},
    {"zeroes", zeros, 1, {number}},
    {"ones", ones, 1, {number}},
    {"abs", abs, 1, {any}},
    {"vmcnt", wait_count, 1, {number}},
    {"expcnt", wait_count, 1, {number}},
    {"lgkmcnt", wait_count, 1, {number}},
    {"hwreg", hwreg, 3, {number, maybe_number, maybe_number}},
    {"sendmsg", sendmsg, 3, {number, maybe_number, maybe_number}},
    {"set_ps", typed_shader, 1, {any}},
    {"set_vs", typed_shader, 1, {any}},
    {"set_gs", typed_shader, 1, {any}},
    {"set_es", typed_shader, 1, {any}},
    {"const", constants, 2, {all_registers, all_numbers}},
    {"kbuf", constant_buffer, 3, {number, all_registers, all_numbers}},
    {"asic", asic, 1, {any}},
    {"type", type, 1, {number}},
    {"group_size", group_size, 1, {number}},
    {"group_size3d", group_size, 3, {number, number, number}},
    {"vertex_size", vertex_size, 2, {number, number}},
    {"limit_threads", does_nothing, 1, {number}},
    {"compute_mode", does_nothing, 1, {number}},
    {"barrier_after", barrier_after, 0, {}},
};

}  // namespace

void program::add_natives() {
  auto add = [&](const char* name, native_function function, std::vector<uint32_t> parameters) {
    function_record native{};
    native.native = function;
    native.parameters = std::move(parameters);
    define_function(find_symbol(name), std::move(native));
  };
  // The two pointers are the ends of a range, so the vector gets the first `count` flags, or none
  // for a count of 0. In the line below, the braces hold a single element, the flags of the one
  // parameter.
  for (const auto& n : natives) add(n.name, n.function, {n.parameters, n.parameters + n.count});
  for (const auto& s : plain_settings) add(s.name, set_setting, {number});
}

}  // namespace hx5
