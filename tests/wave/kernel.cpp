// Kernels as code objects hold them.
#include <strings.h>

#include <cstring>

#include "kcl_shader.h"
#include "wave_state.h"

namespace wave {

constexpr const char* names[] = {"Vessa", "Sabrel", "Brimmel"};

const char* nameOf(Chip chip) { return names[static_cast<size_t>(chip)]; }

std::optional<Chip> findChip(std::string_view name) {
  for (size_t chip = 0; chip < std::size(names); ++chip)
    if (strlen(names[chip]) == name.size() && strncasecmp(names[chip], name.data(), name.size()) == 0)
      return static_cast<Chip>(chip);
  return {};
}

Kernel readKernel(Chip chip, const void* object, size_t size) {
  static_assert(sizeof(kiv_kernel_code_t) == 256);
  if (size < sizeof(kiv_kernel_code_t)) throw Fault("The code object is shorter than a kernel's header.");
  const auto header = loadAs<kiv_kernel_code_t>(object);
  const uint64_t entry = header.kernel_code_entry_byte_offset;
  if (entry > size || entry % 4) throw Fault("The kernel's entry lies outside the code object.");

  Kernel kernel;
  kernel.chip = chip;
  kernel.model = header.hsail_machine_model ? Model::Large : Model::Small;
  kernel.code.resize((size - entry) / 4);
  if (!kernel.code.empty())
    std::memcpy(kernel.code.data(), static_cast<const uint8_t*>(object) + entry, kernel.code.size() * 4);

  kernel.groupBytes = header.workgroup_group_segment_byte_size;
  kernel.privateBytes = header.workitem_private_segment_byte_size;
  kernel.scalarRegisters = header.wavefront_sgpr_count;
  kernel.vectorRegisters = header.workitem_vgpr_count;

  kernel.privateSegmentBuffer = header.enable_sgpr_private_segment_buffer;
  kernel.dispatchPointer = header.enable_sgpr_dispatch_ptr;
  kernel.queuePointer = header.enable_sgpr_queue_ptr;
  kernel.kernargPointer = header.enable_sgpr_kernarg_segment_ptr;
  kernel.dispatchId = header.enable_sgpr_dispatch_id;
  kernel.flatScratchInit = header.enable_sgpr_flat_scratch_init;
  kernel.groupCount = {bool(header.enable_sgpr_grid_workgroup_count_x),
                       bool(header.enable_sgpr_grid_workgroup_count_y),
                       bool(header.enable_sgpr_grid_workgroup_count_z)};
  kernel.groupId = {bool(header.enable_sgpr_workgroup_id_x), bool(header.enable_sgpr_workgroup_id_y),
                    bool(header.enable_sgpr_workgroup_id_z)};
  kernel.groupInfo = header.enable_sgpr_workgroup_info;
  kernel.privateOffset = header.enable_sgpr_private_segment_wave_byte_offset;
  kernel.itemIdDimensions = header.enable_vgpr_workitem_id + 1u;

  kernel.dx10Clamp = header.enable_dx10_clamp;
  kernel.ieeeMode = header.enable_ieee_mode;
  std::memcpy(&kernel.floatMode, &header.float_mode, sizeof header.float_mode);
  return kernel;
}

}  // namespace wave
