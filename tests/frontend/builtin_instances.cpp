#include "frontend/builtin_instances.h"

#include "frontend/il_text/il_text.h"
#include "frontend/opencl/builtin_kinds.h"
#include "frontend/types/predicates.h"

namespace fe::test {

const char kEnableBuiltinExtensions[] = R"(
#pragma OPENCL EXTENSION cl_khr_global_int32_base_atomics : enable
#pragma OPENCL EXTENSION cl_khr_global_int32_extended_atomics : enable
#pragma OPENCL EXTENSION cl_khr_local_int32_base_atomics : enable
#pragma OPENCL EXTENSION cl_khr_local_int32_extended_atomics : enable
#pragma OPENCL EXTENSION cl_khr_int64_base_atomics : enable
#pragma OPENCL EXTENSION cl_khr_int64_extended_atomics : enable
#pragma OPENCL EXTENSION cl_khr_3d_image_writes : enable
#pragma OPENCL EXTENSION cl_khr_subgroups : enable
#pragma OPENCL EXTENSION cl_kiv_media_ops2 : enable
#pragma OPENCL EXTENSION cl_kiv_popcnt : enable
)";

std::string BuiltinInstance::caller(const std::string& callerName) const {
  std::string declarations, arguments;
  for (size_t i = 0; i < parameters.size(); ++i) {
    const std::string separator = i ? ", " : "", argument = 'a' + std::to_string(i);
    const bool needsAnnotation =
        i == 0 && name.rfind("write_image", 0) == 0 && parameters[i].rfind("image", 0) == 0;
    declarations += separator + (needsAnnotation ? "write_only " : "") + parameters[i] + ' ' + argument;
    arguments += separator + argument;
  }
  return result + ' ' + callerName + '(' + (parameters.empty() ? "void" : declarations) + ") { " +
         (result == "void" ? "" : "return ") + name + '(' + arguments + "); }\n";
}

std::vector<BuiltinInstance> allBuiltinInstances(Options options) {
  options.insert(options.end(), {"--no_lazy_builtin", "--no_remove_unneeded_entities"});
  std::vector<BuiltinInstance> instances;
  compile(kEnableBuiltinExtensions, options, [&] {
    for (const a_routine* routine : each(il_header.primary_scope->routines)) {
      const a_routine_type_supplement& type = *routine_type_info(routine->type);
      const a_builtin_function_kind kind = routine->builtin_function_kind;
      if ((!is_opencl_builtin_kind(kind) && kind != bfk_x86_vector) || type.has_ellipsis) continue;
      BuiltinInstance instance{form_name(routine->source_corresp),
                               routine->source_corresp.name,
                               form_type(routine->type->return_type),
                               {}};
      bool inRegion = false;
      for (const a_param_type* parameter : each(type.param_type_list)) {
        instance.parameters.push_back(form_type(parameter->type));
        inRegion |= get_pointee_address_space(parameter->type) == as_region;
      }
      // In a source, vec_step is an operator.
      if (!inRegion && instance.name != "vec_step") instances.push_back(instance);
    }
  });
  return instances;
}

}  // namespace fe::test
