/* The types of kernels' parameters as plain records, for runtimes that tell them to their own clients. Plain
 * C.
 *
 * A front end describes them as a stream of bytes, which this function reads. This library's own compiles make
 * no such stream: there a runtime asks kclQueryInfo for KCL_QUERY_ARGUMENTS. The records and all that they
 * point to lie in one block:
 *
 *     cl_type_info* types;
 *     cl_kernel_info* kernels;
 *     uint64_t typeCount, kernelCount;
 *     if (openclImportReflectedTypes(stream, size, &types, &typeCount, NULL, &kernels, &kernelCount)) return;
 *     ...
 *     free(types); */
#ifndef KCL_REFLECTION_H
#define KCL_REFLECTION_H

#include "kcl.h"

#ifdef __cplusplus
#define KCL_I32 : int32_t
extern "C" {
#else
#define KCL_I32
#endif

/* Behind the named ones follow eleven scalars from char to double, then the same as vectors of 2, 3, 4, 8
 * and 16. */
typedef enum cl_type_category KCL_I32 {
  CL_TYPE_STRUCT,
  CL_TYPE_ARRAY,
  CL_TYPE_POINTER,
  CL_TYPE_BITFIELD,
  CL_TYPE_TYPEDEF,
  CL_TYPE_ENUM,
  CL_TYPE_UNION,
  CL_TYPE_VOID = 11,
  CL_TYPE_CHAR = 17,
  CL_TYPE_HALF = 25,
} cl_type_category;

typedef struct cl_type_member {
  const char* name;
  const char* type_name; /* null for an enumerator */
  int64_t value;         /* a field's offset, an enumerator's value */
} cl_type_member;

typedef struct cl_type_info {
  const char* name;
  cl_type_category category;
  uint32_t reserved;
  uint32_t lang_attrs;
  uint32_t reserved2;
  uint64_t num_attrs;
  const char** attrs;
  uint64_t size; /* in bytes, as the alignment */
  uint64_t alignment;
  uint64_t num_ele; /* of an array */
  const char* basetype;
  cl_type_member* members;
  uint64_t num_members;
} cl_type_info;

typedef struct cl_kernel_info {
  const char* name;
  uint64_t num_params;
  const char** params; /* the names of their types */
} cl_kernel_info;

/* Reads `size` bytes. `types` is the start of the block, which the caller frees with `free`. Any of the
 * results may be null. True on failure, which sets none of them. */
KCL_API bool openclImportReflectedTypes(const char* stream, uint64_t size, cl_type_info** types,
                                        uint64_t* typeCount, uint64_t* blockSize, cl_kernel_info** kernels,
                                        uint64_t* kernelCount);

#ifdef __cplusplus
}
#endif
#undef KCL_I32

#endif
