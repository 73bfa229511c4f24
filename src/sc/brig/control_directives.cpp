/*
 * Keeps the control directives of a kernel in one record and derives sizes and counts from them.
 * Each setter marks its directive in `enabled`, so a value of 0 that was given differs from one
 * that was never given. The questions about single dimensions fall back on the required number of
 * dimensions when no better directive is there. Answers reflect what has been set so far, so the
 * directives must all be in before code is generated from an answer.
 */
#include "sc/brig/control_directives.h"

#include <algorithm>

namespace sc {
namespace {

// As far as 32 bits tell.
uint32_t Product(const uint32_t (&sizes)[3]) {
  // Both factors are below 2^32, so the product fits 64 bits before it is cut down again. 65536 *
  // 65536 * 1 gives 4294967295, where 32 bits alone would wrap to 0.
  uint64_t product = 1;
  for (uint32_t size : sizes) product = std::min<uint64_t>(product * size, UINT32_MAX);
  return static_cast<uint32_t>(product);
}

}  // namespace

void ControlDirectivesManager::SetEnableBreakExceptions(uint32_t bits) {
  record_.enabled |= HSACONTROL_BREAK_EXCEPTIONS;
  // Repeated directives add up, and only the low 16 bits are kept.
  record_.enable_break_exceptions |= static_cast<uint16_t>(bits);
}
void ControlDirectivesManager::SetEnableDetectExceptions(uint32_t bits) {
  record_.enabled |= HSACONTROL_DETECT_EXCEPTIONS;
  record_.enable_detect_exceptions |= static_cast<uint16_t>(bits);
}
// From here on a second call replaces the value of the first, unlike with the exceptions above.
void ControlDirectivesManager::SetMaxDynamicGroupSize(uint32_t size) {
  record_.enabled |= HSACONTROL_MAX_DYNAMIC_GROUP_SIZE;
  record_.max_dynamic_group_size = size;
}
void ControlDirectivesManager::SetMaxFlatGridSize(uint32_t size) {
  record_.enabled |= HSACONTROL_MAX_FLAT_GRID_SIZE;
  record_.max_flat_grid_size = size;
}
void ControlDirectivesManager::SetMaxFlatWorkgroupSize(uint32_t size) {
  record_.enabled |= HSACONTROL_MAX_FLAT_WORKGROUP_SIZE;
  record_.max_flat_workgroup_size = size;
}
void ControlDirectivesManager::SetRequestedWorkgroupsPerCu(uint32_t count) {
  record_.enabled |= HSACONTROL_REQUESTED_WORKGROUPS_PER_CU;
  record_.requested_workgroups_per_cu = count;
}
void ControlDirectivesManager::SetRequiredDim(uint32_t dim) {
  record_.enabled |= HSACONTROL_REQUIRED_DIM;
  record_.required_dim = static_cast<uint8_t>(dim);
}
void ControlDirectivesManager::SetRequiredGridSize(uint32_t x, uint32_t y, uint32_t z) {
  record_.enabled |= HSACONTROL_REQUIRED_GRID_SIZE;
  record_.required_grid_size[0] = x;
  record_.required_grid_size[1] = y;
  record_.required_grid_size[2] = z;
}
void ControlDirectivesManager::SetRequiredWorkgroupSize(uint32_t x, uint32_t y, uint32_t z) {
  record_.enabled |= HSACONTROL_REQUIRED_WORKGROUP_SIZE;
  record_.required_workgroup_size[0] = x;
  record_.required_workgroup_size[1] = y;
  record_.required_workgroup_size[2] = z;
}
// There is no value to store. The bit in `enabled` is the whole directive.
void ControlDirectivesManager::SetRequireNoPartialWorkgroups() {
  record_.enabled |= HSACONTROL_NO_PARTIAL_WORKGROUPS;
}

bool ControlDirectivesManager::IsRequiredDim(uint32_t* dim) const {
  if (!Has(HSACONTROL_REQUIRED_DIM)) return false;
  *dim = record_.required_dim;
  return true;
}

bool ControlDirectivesManager::IsRequiredNoPartialWorkgroups() const {
  return Has(HSACONTROL_NO_PARTIAL_WORKGROUPS);
}

// A grid has the size 1 in the dimensions that it lacks.
bool ControlDirectivesManager::IsMissingDim(uint32_t dim, uint32_t* size) const {
  // With two required dimensions, dimension 2 has the size 1, while 0 and 1 stay open.
  if (!Has(HSACONTROL_REQUIRED_DIM) || dim < record_.required_dim) return false;
  *size = 1;
  return true;
}

bool ControlDirectivesManager::IsRequiredGridSize(uint32_t dim, uint32_t* size) const {
  if (!Has(HSACONTROL_REQUIRED_GRID_SIZE)) return IsMissingDim(dim, size);
  *size = record_.required_grid_size[dim];
  return true;
}

bool ControlDirectivesManager::IsRequiredWorkgroupSize(uint32_t dim, uint32_t* size) const {
  if (!Has(HSACONTROL_REQUIRED_WORKGROUP_SIZE)) return IsMissingDim(dim, size);
  *size = record_.required_workgroup_size[dim];
  return true;
}

bool ControlDirectivesManager::IsRequiredCurrentWorkgroupSize(uint32_t dim, uint32_t* size) const {
  // This is read before its directive is checked, which works because the record starts as zeros.
  // The test for 0 below also keeps the remainder from dividing by 0.
  const uint32_t group = record_.required_workgroup_size[dim];
  const bool fills =
      Has(HSACONTROL_REQUIRED_GRID_SIZE) && group && record_.required_grid_size[dim] % group == 0;
  // The last group is full if the grid is a multiple of the group size or partial groups are ruled
  // out. A grid of 100 with groups of 16 ends in a group of 4, so 16 wouldn't hold for every
  // group.
  if (!Has(HSACONTROL_REQUIRED_WORKGROUP_SIZE) || !(fills || IsRequiredNoPartialWorkgroups()))
    return IsMissingDim(dim, size);
  *size = group;
  return true;
}

bool ControlDirectivesManager::IsRequiredGridGroups(uint32_t dim, uint32_t* count) const {
  const uint32_t group = record_.required_workgroup_size[dim];
  // A group size of 0 stands for a missing directive too. In a dimension that the grid lacks, the
  // fallback's 1 is right as a count as well: one group covers it.
  if (!Has(HSACONTROL_REQUIRED_GRID_SIZE) || !group) return IsMissingDim(dim, count);
  // Rounds up, since a partial group counts: 100 / 16 is 6 with a remainder, so 7. Adding the
  // remainder's test, not group - 1 to the grid, can't overflow.
  const uint32_t grid = record_.required_grid_size[dim];
  *count = grid / group + (grid % group != 0);
  return true;
}

bool ControlDirectivesManager::IsMaxFlatWorkgroupSize(uint32_t* size) const {
  // The required size is exact, so it goes before a mere upper limit.
  if (Has(HSACONTROL_REQUIRED_WORKGROUP_SIZE)) {
    *size = Product(record_.required_workgroup_size);
  } else if (Has(HSACONTROL_MAX_FLAT_WORKGROUP_SIZE)) {
    *size = record_.max_flat_workgroup_size;
  } else {
    return false;
  }
  return true;
}

}  // namespace sc
