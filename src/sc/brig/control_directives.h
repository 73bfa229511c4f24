#pragma once
#include <cstddef>
#include <cstdint>

// Which of the record's fields are set.
enum HsaControl : uint64_t {
  HSACONTROL_BREAK_EXCEPTIONS = 1u << 0,
  HSACONTROL_DETECT_EXCEPTIONS = 1u << 1,
  HSACONTROL_MAX_DYNAMIC_GROUP_SIZE = 1u << 2,
  HSACONTROL_MAX_FLAT_GRID_SIZE = 1u << 3,
  HSACONTROL_MAX_FLAT_WORKGROUP_SIZE = 1u << 4,
  HSACONTROL_REQUESTED_WORKGROUPS_PER_CU = 1u << 5,
  HSACONTROL_REQUIRED_GRID_SIZE = 1u << 6,
  HSACONTROL_REQUIRED_WORKGROUP_SIZE = 1u << 7,
  HSACONTROL_REQUIRED_DIM = 1u << 8,
  HSACONTROL_NO_PARTIAL_WORKGROUPS = 1u << 9,
};

// What a kernel promises about its dispatches, as it stands in the kernel's code header.
struct hsa_control_directives_t {
  uint64_t enabled;  // HSACONTROL_ bits
  uint16_t enable_break_exceptions;
  uint16_t enable_detect_exceptions;
  uint32_t max_dynamic_group_size;
  uint32_t max_flat_grid_size;
  uint32_t max_flat_workgroup_size;
  uint32_t requested_workgroups_per_cu;
  uint32_t required_grid_size[3];
  uint32_t required_workgroup_size[3];
  uint8_t required_dim;
  uint8_t reserved[59];
};
static_assert(offsetof(hsa_control_directives_t, required_grid_size) == 28);
static_assert(offsetof(hsa_control_directives_t, required_dim) == 52);
static_assert(sizeof(hsa_control_directives_t) == 112);

// Collects a kernel's promises and draws conclusions from them. The questions answer false for what the
// kernel leaves open, and set the value only when they answer true. Dimensions count from 0.
class ControlDirectivesManager {
 public:
  const hsa_control_directives_t& record() const { return record_; }

  void SetEnableBreakExceptions(uint32_t bits);  // adds to those that are set
  void SetEnableDetectExceptions(uint32_t bits);
  void SetMaxDynamicGroupSize(uint32_t size);
  void SetMaxFlatGridSize(uint32_t size);
  void SetMaxFlatWorkgroupSize(uint32_t size);
  void SetRequestedWorkgroupsPerCu(uint32_t count);
  void SetRequiredDim(uint32_t dim);
  void SetRequiredGridSize(uint32_t x, uint32_t y, uint32_t z);
  void SetRequiredWorkgroupSize(uint32_t x, uint32_t y, uint32_t z);
  void SetRequireNoPartialWorkgroups();
  void Reset() { record_ = {}; }

  bool IsRequiredDim(uint32_t* dim) const;
  bool IsRequiredNoPartialWorkgroups() const;
  bool IsRequiredGridSize(uint32_t dim, uint32_t* size) const;
  bool IsRequiredWorkgroupSize(uint32_t dim, uint32_t* size) const;
  // Of every work-group, the last one included.
  bool IsRequiredCurrentWorkgroupSize(uint32_t dim, uint32_t* size) const;
  bool IsRequiredGridGroups(uint32_t dim, uint32_t* count) const;
  bool IsMaxFlatGridSize(uint32_t* size) const;
  bool IsMaxFlatWorkgroupSize(uint32_t* size) const;

 private:
  bool Has(HsaControl control) const { return record_.enabled & control; }
  bool IsMissingDim(uint32_t dim, uint32_t* size) const;

  hsa_control_directives_t record_ = {};
};

// Built in: control_directives.cpp
