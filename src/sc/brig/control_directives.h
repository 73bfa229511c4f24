#pragma once
#include "kcl_shader.h"

namespace sc {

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
  bool IsMaxFlatWorkgroupSize(uint32_t* size) const;

 private:
  bool Has(HsaControl control) const { return record_.enabled & control; }
  bool IsMissingDim(uint32_t dim, uint32_t* size) const;

  hsa_control_directives_t record_ = {};
};

}  // namespace sc
