/* Sizes and offsets of the records that cross the interface. Callers built against an earlier library rely
 * on them, in C and in C++. */
#ifndef KCL_API_RECORD_LAYOUT_H
#define KCL_API_RECORD_LAYOUT_H

#include "kcl.h"

#ifdef __cplusplus
#define KCL_SIZE(type, bytes) static_assert(sizeof(type) == bytes, #type)
#define KCL_OFFSET(type, field, bytes) static_assert(offsetof(type, field) == bytes, #type "." #field)
#else
#define KCL_SIZE(type, bytes) _Static_assert(sizeof(type) == bytes, #type)
#define KCL_OFFSET(type, field, bytes) _Static_assert(offsetof(type, field) == bytes, #type "." #field)
#endif

KCL_SIZE(kclError, 4);
KCL_SIZE(kclType, 4);
KCL_SIZE(kclSection, 4);
KCL_SIZE(kclQuery, 4);
KCL_SIZE(kclPhase, 4);

KCL_SIZE(kclTargetInfo, 16);
KCL_OFFSET(kclTargetInfo, chip, 12);

KCL_SIZE(kclBinaryOptions, 48);
KCL_OFFSET(kclBinaryOptions, name, 16);
KCL_OFFSET(kclBinaryOptions, value, 24);
KCL_OFFSET(kclBinaryOptions, alloc, 32);

KCL_SIZE(kclDeviceCaps, 32);
KCL_OFFSET(kclDeviceCaps, encrypt, 24);

KCL_SIZE(kclBinary, 120);
KCL_OFFSET(kclBinary, container, 24);
KCL_OFFSET(kclBinary, options, 32);
KCL_OFFSET(kclBinary, binaryOptions, 40);
KCL_OFFSET(kclBinary, caps, 88);

KCL_SIZE(kclLoaderHeader, 48);
KCL_OFFSET(kclLoaderHeader, libraryPath, 16);
KCL_OFFSET(kclLoaderHeader, init, 32);
KCL_SIZE(kclClLoader, 184);
KCL_OFFSET(kclClLoader, dbgRemoveArgument, 176);
KCL_SIZE(kclFeLoader, 72);
KCL_SIZE(kclLinkLoader, 72);
KCL_SIZE(kclOptLoader, 56);
KCL_SIZE(kclCgLoader, 56);
KCL_SIZE(kclBeLoader, 72);
KCL_SIZE(kclScLoader, 64);
KCL_OFFSET(kclScLoader, exports, 56);

KCL_SIZE(kclCompilerOptions, 80);
KCL_OFFSET(kclCompilerOptions, alloc, 64);

KCL_SIZE(kclCompiler, 640);
KCL_OFFSET(kclCompiler, cl, 8);
KCL_OFFSET(kclCompiler, fe, 192);
KCL_OFFSET(kclCompiler, opt, 264);
KCL_OFFSET(kclCompiler, link, 320);
KCL_OFFSET(kclCompiler, cg, 392);
KCL_OFFSET(kclCompiler, be, 448);
KCL_OFFSET(kclCompiler, sc, 520);
KCL_OFFSET(kclCompiler, alloc, 584);
KCL_OFFSET(kclCompiler, log, 616);
KCL_OFFSET(kclCompiler, clData, 632);

KCL_SIZE(kclArgument, 88);
KCL_OFFSET(kclArgument, info, 40);
KCL_OFFSET(kclArgument, info.pointer.isVolatile, 72);
KCL_OFFSET(kclArgument, kind, 76);
KCL_OFFSET(kclArgument, isConstant, 80);
KCL_SIZE(kclPrintf, 48);
KCL_OFFSET(kclPrintf, sizes, 32);
KCL_SIZE(kclMetadata, 208);
KCL_OFFSET(kclMetadata, resourceIds, 36);
KCL_OFFSET(kclMetadata, workgroupSize, 56);
KCL_OFFSET(kclMetadata, kernelNameLength, 96);
KCL_OFFSET(kclMetadata, memorySizes, 112);
KCL_OFFSET(kclMetadata, argumentCount, 160);
KCL_OFFSET(kclMetadata, arguments, 176);

KCL_SIZE(oclTargetRecord, 24);

#undef KCL_SIZE
#undef KCL_OFFSET

#endif
