#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <exception>

#include "finalizer/multi_binary/encoding.h"

// The functions of kcl_multi_binary.h.
using Encoding = PEMabiEncodingInfo;

PEMabiEncodingInfo* PEMabiMultiBinaryInfo::find(uint32_t machine, uint32_t type) const {
  for (const auto& encoding : encodings)
    if (encoding->machine == machine && encoding->type == type) return encoding.get();
  return nullptr;
}

namespace {

constexpr int kSuccess = 1, kFailure = 0;

// Nothing is thrown at callers, who may be C.
template <class Work>
int guard(Work work) {
  try {
    return work() ? kSuccess : kFailure;
  } catch (const std::exception&) {
    return kFailure;
  }
}

template <class Value>
int give(Value* to, const Value& value) {
  *to = value;
  return kSuccess;
}
template <class Entry>
int giveList(uint32_t* count, const Entry** entries, uint32_t theCount, const Entry* theEntries) {
  *count = theCount;
  *entries = theEntries;
  return kSuccess;
}

// Those of device code and those of KIVIL, a bit for each machine number.
constexpr uint32_t kMachineCount = 44;
constexpr uint64_t bitsOf(std::initializer_list<uint32_t> machines) {
  uint64_t bits = 0;
  for (const uint32_t machine : machines) bits |= uint64_t{1} << machine;
  return bits;
}
constexpr uint64_t kIL = bitsOf({5, 6, 10, 16, 25});
constexpr uint64_t kISA = ((uint64_t{1} << kMachineCount) - 1) & ~kIL & ~bitsOf({7, 8, 31, 38, 40});

}  // namespace

extern "C" {

// ---- many encodings ----

int pemABIMultiBinaryCreate(PEMabiMultiBinaryRec* record) {
  *record = nullptr;
  return guard([&] { return *record = new PEMabiMultiBinaryInfo(); });
}

int pemABIMultiBinaryDestroy(PEMabiMultiBinaryRec record) {
  delete record;
  return kSuccess;
}

int pemABIMultiBinaryAddEncoding(PEMabiMultiBinaryRec record, const PEMabiEncodingDescription* description) {
  return guard([&] {
    record->encodings.push_back(std::make_unique<Encoding>(*description));
    return true;
  });
}

int pemABIMultiBinaryAddPEMEncoding(PEMabiMultiBinaryRec record, PEMabiEncodingRec encoding) {
  return guard([&] {
    record->encodings.push_back(std::make_unique<Encoding>(*encoding));
    return true;
  });
}

int pemABIMultiBinaryAddSubConstantBuffers(PEMabiMultiBinaryRec record, uint32_t machine, uint32_t type,
                                           uint32_t count, const void* buffers) {
  Encoding* encoding = record->find(machine, type);
  if (!encoding) return kFailure;
  encoding->subConstantBufferCount = count;
  encoding->subConstantBuffers = buffers;
  return kSuccess;
}

int pemABIMultiBinaryFindEncoding(PEMabiEncodingRec* encoding, PEMabiMultiBinaryRec record, uint32_t machine,
                                  uint32_t type) {
  *encoding = record->find(machine, type);
  return *encoding ? kSuccess : kFailure;
}

int pemABIMultiBinaryGetEncodingCount(uint32_t* count, PEMabiMultiBinaryRec record) {
  return give(count, static_cast<uint32_t>(record->encodings.size()));
}

int pemABIMultiBinaryGetEncoding(PEMabiEncodingRec* encoding, PEMabiMultiBinaryRec record, uint32_t index) {
  *encoding = index < record->encodings.size() ? record->encodings[index].get() : nullptr;
  return *encoding ? kSuccess : kFailure;
}

int pemABIMultiBinaryPack(uint32_t* size, void** image, PEMabiMultiBinaryRec record) {
  return guard([&] {
    const std::optional<std::vector<uint8_t>> bytes = kcl::pemabi::pack(*record);
    void* copy = bytes ? std::malloc(bytes->size()) : nullptr;
    if (!copy) return false;
    std::memcpy(copy, bytes->data(), bytes->size());
    *size = static_cast<uint32_t>(bytes->size());
    *image = copy;
    return true;
  });
}

int pemABIMultiBinaryUnpack(PEMabiMultiBinaryRec record, const void* image) {
  record->encodings.clear();
  const int result = guard([&] { return kcl::pemabi::unpack(*record, static_cast<const uint8_t*>(image)); });
  if (result == kFailure) record->encodings.clear();
  return result;
}

int pemABIMultiBinaryGetSize(uint32_t* size, const void* image) {
  const uint32_t found = kcl::pemabi::sizeOf(static_cast<const uint8_t*>(image));
  return found == 0 ? kFailure : give(size, found);
}

// ---- one encoding ----

int pemABIEncodingGetSignature(uint32_t* machine, uint32_t* type, PEMabiEncodingRec encoding) {
  *machine = encoding->machine;
  return give(type, encoding->type);
}
int pemABIEncodingGetInputResources(uint32_t* count, const void** entries, PEMabiEncodingRec encoding) {
  return giveList(count, entries, encoding->inputCount, encoding->inputs);
}
int pemABIEncodingGetOutputs(uint32_t* count, const void** entries, PEMabiEncodingRec encoding) {
  return giveList(count, entries, encoding->outputCount, encoding->outputs);
}
int pemABIEncodingGetCondOut(uint32_t* value, PEMabiEncodingRec encoding) {
  return give(value, encoding->condOut);
}
int pemABIEncodingGetEarlyExit(uint32_t* value, PEMabiEncodingRec encoding) {
  return give(value, encoding->earlyExit);
}
int pemABIEncodingGetGlobalBuffers(uint32_t* count, const void** entries, PEMabiEncodingRec encoding) {
  return giveList(count, entries, encoding->globalBufferCount, encoding->globalBuffers);
}
int pemABIEncodingGetScratchRegisterCount(uint32_t* value, PEMabiEncodingRec encoding) {
  return give(value, encoding->scratchRegisterCount);
}
int pemABIEncodingGetPersistentBuffers(uint32_t* count, const void** entries, PEMabiEncodingRec encoding) {
  return giveList(count, entries, encoding->persistentBufferCount, encoding->persistentBuffers);
}
int pemABIEncodingGetLitConsts(uint32_t* count, const PEMabiLiteralConstant** entries,
                               PEMabiEncodingRec encoding) {
  return giveList(count, entries, encoding->literalConstantCount, encoding->literalConstants);
}
int pemABIEncodingGetConstBuffers(uint32_t* count, const void** entries, PEMabiEncodingRec encoding) {
  return giveList(count, entries, encoding->constantBufferCount, encoding->constantBuffers);
}
int pemABIEncodingGetInputSamplers(uint32_t* count, const void** entries, PEMabiEncodingRec encoding) {
  return giveList(count, entries, encoding->inputSamplerCount, encoding->inputSamplers);
}
int pemABIEncodingGetProgInfos(uint32_t* count, const PEMabiProgramInfo** entries,
                               PEMabiEncodingRec encoding) {
  return giveList(count, entries, encoding->programInfoCount, encoding->programInfos);
}
int pemABIEncodingGetText(uint32_t* count, const void** entries, PEMabiEncodingRec encoding) {
  return giveList(count, entries, encoding->textSize, encoding->text);
}
int pemABIEncodingGetSymbols(uint32_t* count, const PEMabiSymbol** entries, PEMabiEncodingRec encoding) {
  return giveList(count, entries, encoding->symbolCount, encoding->symbols);
}
int pemABIEncodingGetSubConstantBuffers(uint32_t* count, const void** entries, PEMabiEncodingRec encoding) {
  return giveList(count, entries, encoding->subConstantBufferCount, encoding->subConstantBuffers);
}
int pemABIEncodingGetUAVMailboxSize(uint32_t* value, PEMabiEncodingRec encoding) {
  return give(value, encoding->uavMailboxSize);
}
int pemABIEncodingGetUav(uint32_t* count, const void** entries, PEMabiEncodingRec encoding) {
  return giveList(count, entries, encoding->uavCount, encoding->uavs);
}
int pemABIEncodingGetUAVMask(uint8_t mask[128], PEMabiEncodingRec encoding) {
  std::memcpy(mask, encoding->uavMask, sizeof encoding->uavMask);
  return kSuccess;
}

// ---- machine numbers ----

int pemABIMachineIsISA(uint32_t machine) { return machine < kMachineCount && (kISA >> machine & 1); }
int pemABIMachineIsIL(uint32_t machine) { return machine < kMachineCount && (kIL >> machine & 1); }
}
