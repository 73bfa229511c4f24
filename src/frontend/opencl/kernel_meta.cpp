// Collects the data of kernels, and gives kernels their long names.
#include "frontend/opencl/kernel_meta.h"

#include <limits>
#include <utility>

#include "frontend/driver/settings.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

an_auto_array_block& arrays_in(OclKernel& kernel, an_address_space space) {
  if (space == as_local) return kernel.localArrays;
  // Whatever is neither local nor region lands in the private block, so callers must not pass an
  // array of another space that they want kept apart.
  return space == as_region ? kernel.regionArrays : kernel.privateArrays;
}

// Gives the name that the routine bears at the moment: the one in the source before cookName, the
// long one after it. Routines without a name share the empty text.
std::string_view name_of(const a_routine* routine) {
  return routine->source_corresp.name ? routine->source_corresp.name : "";
}

// `__constant float c[16]` tells the runtime how much constant memory the argument takes. 0 if it doesn't.
int size_of_constant_array(const a_param_type& parameter) {
  const a_type* type = parameter.declared_type;
  // declared_type is needed because C turns an array parameter into a pointer, which has lost the
  // length. A parameter without a name is left out, as the sizes are stored by name.
  if (!parameter.name || !is_array_type(type) || address_space_of(type) != as_constant) return 0;
  const a_targ_size_t size = size_of_type(type);
  // A size beyond the range of int counts as none. For `float c[16]` the result is 16 * 4 = 64.
  return size > a_targ_size_t(std::numeric_limits<int>::max()) ? 0 : int(size);
}

// Turns `foo` into `__OpenCL_foo_kernel`. The new name is built from the current one, so each
// routine may pass through here just once.
void cook_kernel_name(a_routine* routine) {
  std::string name(kernelNamePrefix);
  set_mangled_name(routine->source_corresp, name.append(name_of(routine)).append(kernelNameSuffix));
  routine_type_info(routine->type)->calling_convention = cc_kernel;
}

}  // namespace

// Only a kernel with a constant array gets an entry in `kernels` here; for others just the name is
// kept, and getKernelEntry may give null for them. The array's size replaces one that was stored
// for the same parameter before.
void OclMeta::recordKernel(const a_routine* routine) {
  recordedKernels.emplace(name_of(routine));
  for (const a_param_type* parameter : each(routine_type_info(routine->type)->param_type_list))
    if (const int size = size_of_constant_array(*parameter))
      kernelEntry(name_of(routine)).constPtrParamSizes[parameter->name] = size;
}

void OclMeta::renameKernel(const std::string& before, const a_routine* kernel) {
  // erase returns the number of names removed, so a kernel that wasn't recorded under the old name
  // doesn't become recorded by being renamed.
  if (recordedKernels.erase(before)) recordKernel(kernel);
  if (auto entry = kernels.extract(before)) {
    entry.key() = name_of(kernel);
    kernels.insert(std::move(entry));
  }
}

// The reference stays valid while other kernels are added, since a std::map doesn't move its
// elements.
OclKernel& OclMeta::kernelEntry(std::string_view name) { return kernels[std::string(name)]; }

const OclKernel* OclMeta::getKernelEntry(std::string_view name) const {
  // std::less<> lets the map compare with a string_view directly. Unlike kernelEntry, this lookup
  // never adds a record.
  const auto found = kernels.find(name);
  return found == kernels.end() ? nullptr : &found->second;
}

uint64_t OclMeta::recordKernelAutoArray(const a_routine* kernel, a_variable* variable, uint64_t alignment,
                                        uint64_t size, an_address_space space) {
  an_auto_array_block& block = arrays_in(kernelEntry(name_of(kernel)), space);
  // Rounds the block's size up to the next multiple of the alignment, which must not be 0. With 10
  // bytes used, an alignment of 8 and a size of 4, the offset is (10 + 7) / 8 * 8 = 16 and the
  // block grows to 20.
  const uint64_t offset = (block.size + alignment - 1) / alignment * alignment;
  block.variables.push_back(variable);
  block.size = offset + size;
  return offset;
}

bool OclMeta::hasKernelAutoArray(const a_routine* kernel) const {
  const OclKernel* entry = getKernelEntry(name_of(kernel));
  // Private arrays are recorded in any case but count only when the private space is enabled.
  return entry && (!entry->localArrays.variables.empty() || !entry->regionArrays.variables.empty() ||
                   (settings.kiv_opencl_enable_pvt_space && !entry->privateArrays.variables.empty()));
}

void OclMeta::cookName(a_scope* file_scope) const {
  // A kernel may share its name with the overloads of a builtin, or with a function of a block's own.
  for (a_routine* routine : each(file_scope->routines))
    if (routine->is_ocl_kernel && recordedKernels.count(name_of(routine))) cook_kernel_name(routine);
}

std::optional<std::string_view> OclMeta::decodeKernel(const a_routine* routine) {
  if (!routine->is_ocl_kernel) return std::nullopt;
  std::string_view name = name_of(routine);
  // The cuts go by length alone, without a look at the text, so the name must have been cooked:
  // `__OpenCL_foo_kernel` loses 9 characters in front and 7 behind, which leaves `foo`. The result
  // points into the routine's own name.
  name.remove_prefix(kernelNamePrefix.size());
  name.remove_suffix(kernelNameSuffix.size());
  return name;
}

}  // namespace fe
