/* Containers of compiled programs for several chips, for runtimes that store such programs themselves. Plain
 * C.
 *
 * A program, here an encoding, is known by its machine number and its shader type. The record of many goes
 * into one image and comes out of it:
 *
 *     PEMabiMultiBinaryRec programs;
 *     pemABIMultiBinaryCreate(&programs);
 *     pemABIMultiBinaryAddEncoding(programs, &description);
 *     pemABIMultiBinaryPack(&size, &image, programs);
 *     pemABIMultiBinaryDestroy(programs);
 *     ...
 *     free(image);
 *
 * Functions return 1, or 0 on failure, unless they say otherwise. Lists stay where they are: those given to a
 * record have to outlive it, and so has the image that a record is unpacked from. */
#ifndef KCL_MULTI_BINARY_H
#define KCL_MULTI_BINARY_H

#include "kcl.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Records ---- */

/* What to write into a register, or one of the values that stand for such. */
typedef struct PEMabiProgramInfo {
  uint32_t address;
  uint32_t value;
} PEMabiProgramInfo;

typedef struct PEMabiLiteralConstant {
  uint32_t index;
  uint32_t kind;      /* 1 boolean, 2 integer, 3 float */
  uint32_t values[4]; /* a boolean has only the first */
} PEMabiLiteralConstant;

typedef struct PEMabiSymbol {
  const char* name;
  uint32_t value;
  uint32_t section;
} PEMabiSymbol;

/* The container copies the entries of the lists that are void here without looking at them. */
typedef struct PEMabiEncodingDescription {
  uint32_t machine;
  uint32_t type; /* 0 pixel, 1 vertex, 4 compute */
  uint32_t inputCount;
  const void* inputs; /* 4 bytes each */
  uint32_t outputCount;
  const void* outputs; /* 4 */
  uint32_t condOut;
  uint32_t earlyExit;
  uint32_t globalBufferCount;
  const void* globalBuffers; /* 4 */
  uint32_t scratchRegisterCount;
  uint32_t persistentBufferCount;
  const void* persistentBuffers; /* 4 */
  uint32_t literalConstantCount;
  const PEMabiLiteralConstant* literalConstants;
  uint32_t constantBufferCount;
  const void* constantBuffers; /* 8 */
  uint32_t inputSamplerCount;
  const void* inputSamplers; /* 8 */
  uint32_t programInfoCount;
  const PEMabiProgramInfo* programInfos;
  uint32_t textSize;
  const void* text; /* the code */
  uint32_t symbolCount;
  const PEMabiSymbol* symbols;
  uint32_t uavMailboxSize;
  uint32_t uavCount;
  const void* uavs; /* 16 */
  uint8_t uavMask[128];
} PEMabiEncodingDescription;

typedef struct PEMabiMultiBinaryInfo* PEMabiMultiBinaryRec;
typedef const struct PEMabiEncodingInfo* PEMabiEncodingRec;

/* ---- Many encodings ---- */

KCL_API int pemABIMultiBinaryCreate(PEMabiMultiBinaryRec* record);
KCL_API int pemABIMultiBinaryDestroy(PEMabiMultiBinaryRec record);
KCL_API int pemABIMultiBinaryAddEncoding(PEMabiMultiBinaryRec record,
                                         const PEMabiEncodingDescription* description);
/* Adds a copy of another record's encoding. */
KCL_API int pemABIMultiBinaryAddPEMEncoding(PEMabiMultiBinaryRec record, PEMabiEncodingRec encoding);
/* Gives a list to an encoding that is there already; 12 bytes for each entry. */
KCL_API int pemABIMultiBinaryAddSubConstantBuffers(PEMabiMultiBinaryRec record, uint32_t machine,
                                                   uint32_t type, uint32_t count, const void* buffers);

/* 0 and null when there is no such encoding. */
KCL_API int pemABIMultiBinaryFindEncoding(PEMabiEncodingRec* encoding, PEMabiMultiBinaryRec record,
                                          uint32_t machine, uint32_t type);
KCL_API int pemABIMultiBinaryGetEncodingCount(uint32_t* count, PEMabiMultiBinaryRec record);
/* 0 and null when the index isn't below the count. */
KCL_API int pemABIMultiBinaryGetEncoding(PEMabiEncodingRec* encoding, PEMabiMultiBinaryRec record,
                                         uint32_t index);

/* Fails when two encodings have the same machine and type. The image is released with free(). */
KCL_API int pemABIMultiBinaryPack(uint32_t* size, void** image, PEMabiMultiBinaryRec record);
/* Replaces what the record holds; after a failure it is empty. This function and the next refuse an image
 * whose numbers contradict each other. They can't see where it ends: give them whole images. */
KCL_API int pemABIMultiBinaryUnpack(PEMabiMultiBinaryRec record, const void* image);
KCL_API int pemABIMultiBinaryGetSize(uint32_t* size, const void* image);

/* ---- One encoding ---- */

KCL_API int pemABIEncodingGetSignature(uint32_t* machine, uint32_t* type, PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetInputResources(uint32_t* count, const void** inputs, PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetOutputs(uint32_t* count, const void** outputs, PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetCondOut(uint32_t* condOut, PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetEarlyExit(uint32_t* earlyExit, PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetGlobalBuffers(uint32_t* count, const void** buffers, PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetScratchRegisterCount(uint32_t* count, PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetPersistentBuffers(uint32_t* count, const void** buffers,
                                               PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetLitConsts(uint32_t* count, const PEMabiLiteralConstant** constants,
                                       PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetConstBuffers(uint32_t* count, const void** buffers, PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetInputSamplers(uint32_t* count, const void** samplers,
                                           PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetProgInfos(uint32_t* count, const PEMabiProgramInfo** infos,
                                       PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetText(uint32_t* size, const void** text, PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetSymbols(uint32_t* count, const PEMabiSymbol** symbols,
                                     PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetSubConstantBuffers(uint32_t* count, const void** buffers,
                                                PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetUAVMailboxSize(uint32_t* size, PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetUav(uint32_t* count, const void** uavs, PEMabiEncodingRec encoding);
KCL_API int pemABIEncodingGetUAVMask(uint8_t mask[128], PEMabiEncodingRec encoding);

/* ---- Machine numbers ---- */

/* 1 when programs for the machine are device code or, for the other function, KIVIL; else 0. */
KCL_API int pemABIMachineIsISA(uint32_t machine);
KCL_API int pemABIMachineIsIL(uint32_t machine);

/* ---- Programs for a target ---- */

/* Whether code for that machine runs on the target, whose architecture has to be a KIVIL one. */
KCL_API bool isEncodingValidForTarget(const kclTargetInfo* target, uint32_t machine);

/* Turns the first encoding that is valid for the target into the output record of the shader compiler for
 * that chip, with its code and lists behind it. Null when there is none. C++ callers release it with
 * delete[], as an array of bytes. */
struct _SC_HWSHADER;
KCL_API struct _SC_HWSHADER* convertPEMABIToSCHWSHADER(PEMabiMultiBinaryRec record, uint64_t* size,
                                                       const kclTargetInfo* target);
/* What it calls for the chips from the family PD on, for those of Thornwick, Blick, GM and WZ, and for those
 * of SelXX, whose programs can't be converted: the last one always gives null. */
KCL_API struct _SC_HWSHADER* convertPEMABIToSCHWSHADERPD(PEMabiMultiBinaryRec record, uint64_t* size,
                                                         const kclTargetInfo* target);
KCL_API struct _SC_HWSHADER* convertPEMABIToSCHWSHADERMQX(PEMabiMultiBinaryRec record, uint64_t* size,
                                                          const kclTargetInfo* target);
KCL_API struct _SC_HWSHADER* convertPEMABIToSCHWSHADERDovXX(PEMabiMultiBinaryRec record, uint64_t* size,
                                                            const kclTargetInfo* target);

#ifdef __cplusplus
}
#endif

#endif
