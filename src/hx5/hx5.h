#pragma once
#include <array>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <map>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

// Device code of four instruction-set generations as text of the hx5 shader assembly language.
//
//   auto ctx = hx5_new();
//   hx5_setasic(*ctx, "FN");
//   hx5_vm code = hx5_vm_new_ptr(0, count, words);
//   std::optional<std::string> text = hx5_disasm(*ctx, code, 0, "main", HX5_CS, {}, count, HX5_DISASM_SWEEP);
//
// Contexts share nothing but constant tables: each thread may use its own.
namespace hx5 {

// ---- Chips ----

// The instruction sets of Vessa, Sabrel, Brimmel and Quor.
enum class hx5_backend : uint8_t { PD, OX, wlx8, wlx81 };

struct asic_entry {
  const char* name;
  hx5_backend backend;
  int thread_size;
  bool fed_instructions;
  bool legacy_log;
  bool large_ds_read;
};

// A chip's id is its row here.
extern const std::array<asic_entry, 16> asics;

// The row of that name, whatever its letters' case; -1 when no chip has it.
int find_asic(std::string_view name);

// What a program may ask of a chip. The shader types have ids among these, too: the type in the low byte.
enum asic_cap : int {
  ASIC_THREAD_SIZE = 1,
  ASIC_FED_INSTRUCTIONS,
  ASIC_LEGACY_LOG,
  ASIC_LARGE_DS_READ,
  ASIC_SHADER_TYPE = 0x8100,
};

struct asiccap_entry {
  const char* name;
  int id;
};
extern const std::array<asiccap_entry, 11> asiccaps;

// The value of a chip's capability; 0 for a shader type, -1 for a name that `asiccaps` lacks.
int asic_capbyid(int asic, int id);
int asic_capbyname(int asic, std::string_view capability);

// ---- Memory images ----

struct hx5_vm;
// Asked for a word that the image lacks; may write words into the image.
using hx5_fill_fn = std::function<void(hx5_vm&, uint64_t address)>;

// Sparse 32-bit words at 64-bit word addresses. Segments begin and end at multiples of 64 words, and those
// that touch are one.
struct hx5_vm {
  std::map<uint64_t, std::vector<uint32_t>> segments;  // by the address of the first word
  hx5_fill_fn fill;
};

hx5_vm hx5_vm_new_fill(hx5_fill_fn);
hx5_vm hx5_vm_new_ptr(uint64_t base, uint64_t count, const uint32_t* words);
// The word's place; null when it is absent and isn't to be created.
uint32_t* hx5_vm_find(hx5_vm&, uint64_t address, bool create);
bool hx5_vm_present(hx5_vm&, uint64_t address);
// 0 for a word that is absent.
uint32_t hx5_vm_read(hx5_vm&, uint64_t address);
void hx5_vm_write(hx5_vm&, uint64_t address, uint32_t value);

// ---- Shaders ----

enum hx5_shader_type : int {
  HX5_NO_TYPE = -1,
  HX5_PS,
  HX5_VS,
  HX5_GS,
  HX5_ES,
  HX5_HS,
  HX5_LS,
  HX5_CS,
};

// What the listing's header tells of a shader: every setting that isn't 0 gets its line.
struct hx5_shader_settings {
  int type = HX5_NO_TYPE;
  int sgpr_count = 0, vgpr_count = 0;
  int trap_present = 0, user_sgpr_count = 0, scratch_en = 0, dispatch_draw_en = 0;
  int so_en = 0;
  int so_base_en[4] = {};
  int oc_lds_en = 0, tg_size_en = 0, tidig_comp_cnt = 0;
  int tgid_en[3] = {};  // x, y, z
  int wave_cnt_en = 0;

  // Numbers of the scalar registers that hold the system's values.
  int s_scratch = 0;
  int s_vs_state = 0;  // shown as s_ps_state for pixel shaders
  int s_so_write_index = 0;
  int s_so_base_offset[4] = {};
  int s_offchip_lds = 0, s_global_wave_id = 0, s_tg_size = 0;
  int s_tgid[3] = {};  // x, y, z
  int s_tf_base = 0, s_wave_cnt = 0;
  // Where the code has read them, by the number of the name, counted from 1; 0 for those that it hasn't.
  uint8_t read_sgprs[19] = {};

  // What a pixel shader exports besides colours.
  int mrtz_export_format = 0, z_export_en = 0;
  int stencil_test_export_en = 0, stencil_op_export_en = 0;
  int kill_used = 0, covmask_export_en = 0, mask_export_en = 0;
  // How many targets the code exports to, and the channels that each render target gets.
  int mrt_count = 0, pos_count = 0, param_count = 0;
  uint32_t mrt_channels[8] = {};

  int scratch_itemsize = 0, ring_itemsize = 0;
  int vertex_size[4] = {};  // by stream
  int group_size[3] = {};   // x, y, z
  int alloc_lds = 0;
};

struct reg_write {
  uint32_t address;
  uint32_t value;
};

struct hx5_shader {
  int type = HX5_NO_TYPE;
  int asic = 0;
  hx5_shader_settings settings;
  std::vector<uint32_t> code;
  std::vector<reg_write> registers;
};

// ---- Context ----

// Ends the operation in progress. It never leaves the library: the function that was called writes the
// message and returns without a result.
struct hx5_error : std::runtime_error {
  hx5_error(std::string_view tag, const std::string& message) : std::runtime_error(message), tag(tag) {}
  std::string tag;  // short and in capitals, as "ENCODE"
};

// A comment for the word of the comment image at an instruction's address; nothing for no comment.
using hx5_comment_fn = std::function<std::optional<std::string>(uint32_t id)>;

// Where a text stands that messages tell of; nowhere without a file.
struct hx5_place {
  std::shared_ptr<const std::string> file;
  int line = 0;  // from 1
};

// Text that grows and knows its column, so that comments line up.
struct hx5_text {
  std::string text;
  int column = 0;
};

// The functions and variables that the context's texts have declared.
class program;

struct hx5_state {
  int asic = 0;  // row of `asics`
  hx5_shader_settings shader_settings;
  hx5_text out;

  hx5_vm* comments = nullptr;  // not owned
  hx5_comment_fn comment_before;
  hx5_comment_fn comment_after;
  std::vector<uint64_t> entry_points;  // word addresses

  std::shared_ptr<program> language;  // made when the first text is read
  // What one call of the interface may cost, in small steps, and what the programs may hold, in bytes. There
  // is room for a million instructions. Set them before the first text is read.
  uint64_t max_steps = 200'000'000;
  size_t max_memory = size_t{512} << 20;
  std::ostream* printed;  // what programs print: standard output unless the caller sets another

  std::ostream* messages;    // standard error unless the caller sets another
  hx5_place place;           // of the source, for the next message
  std::string error_header;  // stands before every message
  bool warnings_are_errors = false;
  int warning_count = 0;
};

const char* hx5_version();

// Those of the following that return a bool return false after an error, whose message they have written.

std::unique_ptr<hx5_state> hx5_new();
// Fails when there were warnings and these count as errors. A context that is just dropped isn't asked.
bool hx5_close(std::unique_ptr<hx5_state>);

bool hx5_setasic(hx5_state&, std::string_view name);
const char* hx5_getasic(const hx5_state&);
// A capability of the selected chip, as asic_capbyname tells it.
int hx5_asicinfo(const hx5_state&, std::string_view capability);

// "Werror" is the only option. It is turned on by "1", "on", "true" or no value, off by their opposites.
bool hx5_set_option(hx5_state&, std::string_view name, std::optional<std::string_view> value = {});
void hx5_set_error_header(hx5_state&, std::string text);

// For HX5_DISASM_COMMENTS: the image holds a comment's id at its instruction's address, and stays the
// caller's.
void hx5_setcomments(hx5_state&, hx5_vm* image, hx5_comment_fn before, hx5_comment_fn after);
// Word addresses from which the code is followed besides its base; PD and OX don't look at them.
void hx5_setentrypoint(hx5_state&, uint64_t address);
void hx5_clearentrypoints(hx5_state&);

// Flags of the disassembly.
enum : uint32_t {
  HX5_DISASM_NO_HEADER = 0x1,
  HX5_DISASM_NO_ADDRESS = 0x2,     // no comment with an instruction's address and words
  HX5_DISASM_COMMENTS = 0x4,       // ask the context's comment functions
  HX5_DISASM_NO_GPR_COUNTS = 0x8,  // no sgpr_count and vgpr_count lines
  HX5_DISASM_SWEEP = 0x10,         // every word of `count`; else along the control flow
  HX5_DISASM_NO_ASIC = 0x20,
};

// The listing of the code at the word address `base`: from the line "shader NAME" to the line "end", with
// `text` after the settings. Empty for an image without words; nothing, with a message written, after an
// error. A sweep leaves out words that no encoding has, and warns of the first.
std::optional<std::string> hx5_disasm(hx5_state&, hx5_vm& image, uint64_t base, std::string_view name,
                                      int type, std::string_view text, uint64_t count, uint32_t flags);

// One instruction, of which two words are read. `base` and `address` are byte addresses, for labels and the
// comment.
std::optional<std::string> hx5_disasm_inst(hx5_state&, const uint32_t words[2], uint64_t base,
                                           uint64_t address, uint32_t flags);

// ---- Programs ----
//
//   hx5_setasic(*ctx, "VESSA");  // its names are known while the text is read
//   hx5_parse_file(*ctx, "loop.hx5");
//   std::optional<hx5_shader> shader = hx5_compile(*ctx, "main");

// Reads a program, and runs what stands outside its functions. Without a path it comes from standard input.
bool hx5_parse_file(hx5_state&, const std::string& path);
bool hx5_parse_string(hx5_state&, std::string_view text);
bool hx5_parse_library(hx5_state&);  // there is none

// Calls a function without arguments. What it returns comes as `print` shows it.
std::optional<std::string> hx5_call(hx5_state&, std::string_view name);
// The shader that a function writes, with the registers that a driver has to set for it.
std::optional<hx5_shader> hx5_compile(hx5_state&, std::string_view name);

// Set a program's global variable, which is declared if need be.
bool hx5_set_param_int(hx5_state&, std::string_view name, int);
bool hx5_set_param_float(hx5_state&, std::string_view name, float);
bool hx5_set_param_intvec(hx5_state&, std::string_view name, size_t count, const int* values);
bool hx5_set_param_floatvec(hx5_state&, std::string_view name, size_t count, const float* values);

// The settings of the context from writes to a shader type's registers.
void hx5_setregs(hx5_state&, size_t count, const reg_write* writes, int type);
// Gives a shader a type and the writes to that type's registers. A shader that has them keeps them.
bool hx5_pack_reg_stream(hx5_state&, int type, hx5_shader&);
// By what the shader exports.
int hx5_guess_shader_type(const hx5_shader&);

// ---- Inside the library ----

// Writes one line, "*W,TAG (FILE:LINE): message", and counts it.
void et_warning(hx5_state&, std::string_view tag, const std::string& message);
// Writes such a line of what is as it should be, and doesn't count it.
void et_remark(hx5_state&, std::string_view tag, const std::string& message);
[[noreturn]] void et_error(std::string_view tag, const std::string& message);
// Runs an operation of the interface. When an error ends it, writes "*E,TAG: message" and returns false.
bool et_catch(hx5_state&, const std::function<void()>& operation);
// Ends the operation when there were warnings and these count as errors.
void et_check_warnings(const hx5_state&);

// Formats as printf does.
void bprintf(hx5_text&, const char* format, ...) __attribute__((format(printf, 2, 3)));
// Blanks up to the column, at least one.
void btab(hx5_text&, int column);
// A comment, with `line_prefix` after each of the text's newlines. The column stays as it was.
void bcmt(hx5_text&, std::string_view text, std::string_view prefix, std::string_view line_prefix,
          std::string_view suffix);
// Hands the text out and starts a new one.
std::string bget(hx5_text&);

}  // namespace hx5
