// A kernel's code header, field by field.
#include <string>

#include "sc/core/chip.h"
#include "sc/dump/records.h"

namespace sc {
namespace {

// A line for HeaderDump::Flags, normally made by the FLAG macro.
struct Flag {
  const char* name;
  bool isSet;
};

// Each public method prints one section of the header, and the private ones print single lines in
// a common layout. Nothing is kept between calls, so the order of the sections affects just the
// text. The output and the header are held by reference and must outlive the object.
class HeaderDump {
 public:
  HeaderDump(const DumpOutput& out, const kiv_kernel_code_t& header) : out_(out), header_(header) {}

  void Program();
  void Resources();
  void Registers();
  void Modes();
  void Debug();

 private:
  // Names are padded to 46 characters so that the equal signs line up. Lines printed directly
  // elsewhere in the class repeat this width.
  void Text(const char* name, const char* text) { DumpPrint(out_, "%-46s = %s\n", name, text); }
  // Fields of different widths are widened to 64 bits, and the cast matches %llu where uint64_t is
  // another type.
  void Number(const char* name, uint64_t number) {
    DumpPrint(out_, "%-46s = %llu\n", name, static_cast<unsigned long long>(number));
  }
  // For fields whose zero isn't worth a line.
  void NumberIfSet(const char* name, uint64_t number) {
    if (number != 0) Number(name, number);
  }
  // The field's number is the index into the texts, so they must stand in the order of the
  // encoding. A number past the end prints UNKNOWN instead of reading beyond the array.
  template <size_t N>
  void Choice(const char* name, const char* const (&texts)[N], uint32_t choice) {
    Text(name, choice < N ? texts[choice] : "UNKNOWN");
  }
  // Flags that aren't set leave no line, so an absent name means false.
  void Flags(std::initializer_list<Flag> flags) {
    for (const Flag& flag : flags)
      if (flag.isSet) Text(flag.name, "TRUE");
  }

  const DumpOutput& out_;
  const kiv_kernel_code_t& header_;
};

// A field's name and its value.
#define FIELD(name) #name, header_.name
// The comparison turns an integer field into a bool, which the braces wouldn't accept as a
// narrowing conversion. Like FIELD, it names header_ and so works in members of HeaderDump alone.
#define FLAG(name) \
  { #name, header_.name != 0 }

// Names the set bits in brackets. A mask of 0x5 collects ", INVALID_OPERATON, OVERFLOW" and
// returns "[INVALID_OPERATON, OVERFLOW]"; a mask of zero returns an empty text.
std::string ExceptionMaskToString(uint32_t mask) {
  constexpr const char* kNames[] = {"INVALID_OPERATON", "DIVIDE_BY_ZERO", "OVERFLOW", "UNDERFLOW", "INEXACT"};
  std::string text;
  for (int bit = 0; bit < 5; ++bit)
    if (mask >> bit & 1) text += std::string(", ") + kNames[bit];
  // However many higher bits are set, they add one UNKNOWN.
  if (mask >> 5) text += ", UNKNOWN";
  // Each name was added with a comma and a space in front, so the first two characters are cut
  // off.
  return text.empty() ? text : "[" + text.substr(2) + "]";
}

// The enabled mask says which directives count. A field whose bit is clear is left out whatever it
// holds, and one whose bit is set is printed even if it is zero.
void DumpHsaControlDirectives(const DumpOutput& out, const char* title,
                              const hsa_control_directives_t& controls) {
  // Without directives the title is left out too.
  if (controls.enabled == 0) return;
  const auto has = [&](HsaControl control) { return (controls.enabled & control) != 0; };
  const uint32_t* grid = controls.required_grid_size;
  const uint32_t* group = controls.required_workgroup_size;
  DumpPrint(out, "%s\n", title);
  if (has(HSACONTROL_BREAK_EXCEPTIONS))
    DumpPrint(out, "  enable_break_exceptions = %s\n",
              ExceptionMaskToString(controls.enable_break_exceptions).c_str());
  if (has(HSACONTROL_DETECT_EXCEPTIONS))
    DumpPrint(out, "  enable_detect_exceptions = %s\n",
              ExceptionMaskToString(controls.enable_detect_exceptions).c_str());
  if (has(HSACONTROL_MAX_DYNAMIC_GROUP_SIZE))
    DumpPrint(out, "  max_dynamic_group_size = %u\n", controls.max_dynamic_group_size);
  if (has(HSACONTROL_MAX_FLAT_GRID_SIZE))
    DumpPrint(out, "  max_flat_grid_size = %u\n", controls.max_flat_grid_size);
  if (has(HSACONTROL_MAX_FLAT_WORKGROUP_SIZE))
    DumpPrint(out, "  max_flat_workgroup_size = %u\n", controls.max_flat_workgroup_size);
  if (has(HSACONTROL_REQUESTED_WORKGROUPS_PER_CU))
    DumpPrint(out, "   requested_workgroups_per_cu = %u\n", controls.requested_workgroups_per_cu);
  if (has(HSACONTROL_REQUIRED_GRID_SIZE))
    DumpPrint(out, "   required_grid_size = (%u, %u, %u)\n", grid[0], grid[1], grid[2]);
  if (has(HSACONTROL_REQUIRED_WORKGROUP_SIZE))
    DumpPrint(out, "   required_workgroup_size = (%u, %u, %u)\n", group[0], group[1], group[2]);
  if (has(HSACONTROL_REQUIRED_DIM)) DumpPrint(out, "   required_dim = %u\n", controls.required_dim);
  // This directive has no value of its own: its bit is the whole statement.
  if (has(HSACONTROL_NO_PARTIAL_WORKGROUPS)) DumpPrint(out, "   require_no_partial_workgroups = TRUE\n");
}

// Prints what describes the program itself. Sizes that may be absent go through NumberIfSet, while
// versions and the wavefront size are printed in any case.
void HeaderDump::Program() {
  constexpr const char* kProfiles[] = {"BASE", "FULL"};
  constexpr const char* kModels[] = {"SMALL", "LARGE"};
  DumpPrint(out_, "; ----------------- HSA Kernel Code Header ------------------------\n");
  Number(FIELD(size_bytes));
  // The precision stops the output after 16 characters, so a name that fills its field needs no
  // terminating zero.
  DumpPrint(out_, "%-46s = %.*s\n", "device_vendor", 16, header_.device_vendor);
  DumpPrint(out_, "%-46s = %.*s\n", "device_name", 16, header_.device_name);
  Number(FIELD(hsail_version_major));
  Number(FIELD(hsail_version_minor));
  Choice("hsail_profile", kProfiles, header_.hsail_profile);
  Choice("hsail_machine_model", kModels, header_.hsail_machine_model);
  // Shown in hexadecimal and without names, and just when something is set.
  if (header_.hsail_target_options != 0)
    DumpPrint(out_, "%-46s = 0x%X\n", "hsail_target_options", header_.hsail_target_options);
  NumberIfSet(FIELD(kernarg_segment_byte_size));
  NumberIfSet(FIELD(workgroup_group_segment_byte_size));
  NumberIfSet(FIELD(workitem_private_segment_byte_size));
  NumberIfSet(FIELD(workgroup_fbarrier_count));
  Number(FIELD(wavefront_size));
  Number(FIELD(optimization_level));
  DumpHsaControlDirectives(out_, ";Control Directives:", header_.control_directives);
}

void HeaderDump::Resources() {
  DumpPrint(out_, "; ----------------- HSA KIV Kernel Code Header ------------------------\n");
  Number(FIELD(kiv_version_major));
  Number(FIELD(kiv_version_minor));
  // The chip is stored as a number of the instruction set, and the same lookup that the dump
  // entries use gives its name.
  Text("target_chip", FactsOfInstructionSet(static_cast<uint32_t>(header_.target_chip)).name);
  Number(FIELD(wavefront_sgpr_count));
  Number(FIELD(workitem_vgpr_count));
  // The size of the arguments is printed when it differs from that of the whole segment, which
  // Program has shown unless it was zero.
  if (header_.kernarg_segment_arguments_byte_size != header_.kernarg_segment_byte_size)
    Number(FIELD(kernarg_segment_arguments_byte_size));
  Number(FIELD(max_scratch_backing_memory_byte_size));
  Number(FIELD(kernel_code_entry_byte_offset));
  Number(FIELD(gds_segment_byte_size));
}

void HeaderDump::Registers() {
  // The number says how many dimensions follow X: 0 gives "X", 2 gives "X, Y, Z", and 3 prints
  // UNKNOWN.
  constexpr const char* kWorkitemIds[] = {"X", "X, Y", "X, Y, Z"};
  Flags({FLAG(enable_sgpr_private_segment_buffer), FLAG(enable_sgpr_dispatch_ptr),
         FLAG(enable_sgpr_queue_ptr), FLAG(enable_sgpr_kernarg_segment_ptr), FLAG(enable_sgpr_dispatch_id),
         FLAG(enable_sgpr_flat_scratch_init), FLAG(enable_sgpr_grid_workgroup_count_x),
         FLAG(enable_sgpr_grid_workgroup_count_y), FLAG(enable_sgpr_grid_workgroup_count_z),
         FLAG(enable_sgpr_workgroup_id_x), FLAG(enable_sgpr_workgroup_id_y), FLAG(enable_sgpr_workgroup_id_z),
         FLAG(enable_sgpr_workgroup_info), FLAG(enable_sgpr_private_segment_wave_byte_offset)});
  Choice("enable_vgpr_workitem_id", kWorkitemIds, header_.enable_vgpr_workitem_id);
}

void HeaderDump::Modes() {
  // Each step doubles the size, so the number n stands for 2 << n bytes: 1 gives 4 bytes and 3
  // gives 16.
  constexpr const char* kElementSizes[] = {"WORD (2 bytes)", "DWORD (4 bytes)", "QWORD (8 bytes)",
                                           "16 bytes"};
  // The rounding and denormal texts each serve two fields, one for 32 bits and one for 16 and 64
  // bits.
  constexpr const char* kRounds[] = {"ROUND_TO_NEAREST_EVEN", "ROUND_TO_PLUS_INFINITY",
                                     "ROUND_TO_MINUS_INFINITY", "ROUND_TO_ZERO"};
  constexpr const char* kDenorms[] = {"FLUSH_SOURCE_OUTPUT", "FLUSH_OUTPUT", "FLUSH_SOURCE", "FLUSH_NONE"};
  Flags({FLAG(enable_trap_handler), FLAG(enable_dx10_clamp), FLAG(enable_ieee_mode),
         FLAG(enable_ordered_append_gds)});
  Choice("private_element_size", kElementSizes, header_.private_element_size);
  Flags({FLAG(is_debug_supported), FLAG(enable_exception_ieee_754_fp_invalid_operation),
         FLAG(enable_exception_fp_denormal_source), FLAG(enable_exception_ieee_754_fp_division_by_zero),
         FLAG(enable_exception_ieee_754_fp_overflow), FLAG(enable_exception_ieee_754_fp_underflow),
         FLAG(enable_exception_ieee_754_fp_inexact), FLAG(enable_exception_int_divide_by_zero),
         FLAG(enable_exception_address_watch), FLAG(enable_exception_memory_violation)});
  // Reserved bits have no names, so they are shown raw, and just when one is set.
  if (header_.enable_exception_reserved != 0)
    DumpPrint(out_, "%-46s = 0X%X\n", "enable_exception_reserved", header_.enable_exception_reserved);

  const SCFloatMode& mode = header_.float_mode;
  // The four modes are printed in any case, because zero is a real choice: it means rounding to
  // nearest even, or flushing source and output.
  Choice("float_mode_round_32", kRounds, mode.round32);
  Choice("float_mode_round_16_64", kRounds, mode.round16_64);
  Choice("float_mode_denorm_32", kDenorms, mode.denorm32);
  Choice("float_mode_denorm_16_64", kDenorms, mode.denorm16_64);
  if (header_.float_mode_reserved != 0)
    DumpPrint(out_, "%-46s = 0x%X\n", "float_mode_reserved", header_.float_mode_reserved);
}

// The two register fields are printed only for a kernel with debug support; for another the whole
// section is missing.
void HeaderDump::Debug() {
  if (!header_.is_debug_supported) return;
  const uint32_t buffer = header_.debug_private_segment_buffer_sgpr;
  Number(FIELD(debug_wavefront_private_segment_offset_sgpr));
  // The buffer takes four registers in a row and the header stores the first, so 8 prints as 8:11.
  DumpPrint(out_, "%-46s = %u:%u\n", "debug_private_segment_buffer_sgpr", buffer, buffer + 3);
}

}  // namespace

void DumpKivKernelCodeHeader(const DumpOutput& out, const kiv_kernel_code_t& header) {
  HeaderDump dump(out, header);
  dump.Program();
  dump.Resources();
  dump.Registers();
  dump.Modes();
  dump.Debug();
}

}  // namespace sc
