#pragma once
#include "ilc/il2ir/translator.h"

namespace ilc::il2ir {

// The resource that a fetch, a sample or a query names.
struct Access {
  Access(Translator& t, const Statement& statement);

  int32_t number;
  bool isIndexed;  // a source is added to the number, or has the address of the descriptor
  ResourceInfo info;
};

// Source i, which says where a resource or a sampler is.
Value IndexOf(Translator& t, const Statement& statement, size_t i);

// Texel offsets lie in bytes, with one fractional bit.
void SetOffsets(uint32_t offsets, FetchPayload& how);
// For clients that say that the chip doesn't know a texture's layers.
bool HasLayersToCheck(const Translator& t, int32_t textureType);
// In the sizes that a query gave. A texture that names none has one.
void CountLayers(Translator& t, const Value& sizes, int32_t textureType);
// For "sample_return_code", behind a fetch.
void KeepStatus(Translator& t, const Result& result);

// The channels of a 64-bit number.
constexpr SwizzleOrMaskInfo kPairMask = {{kWritten, kWritten, kMasked, kMasked}};
constexpr SwizzleOrMaskInfo kPair = {{0, 1, 0, 1}};

// An instruction that changes a memory defines the memory's new state. What it found there is read from that.
void FinishAtomic(Translator& t, const Statement& statement, VRegInfo* memory, bool isWide);
// What tells the order of accesses, for all UAVs.
std::vector<VRegInfo*> StatesOfAll(Translator& t);

// Of the first chips, by elements of four channels: "g[]", the memory in which they have all UAVs, and "p[]",
// which a lane keeps for the programs behind.
Value LoadElement(Translator& t, RegisterFile file, const Value& element);
void StoreElement(Translator& t, RegisterFile file, const Value& element, const Value& value,
                  SwizzleOrMaskInfo channels);

inline Op OpFor(const Access& access, Op indexed) {
  return access.isIndexed ? indexed : GetOpFromExtOp(indexed);
}

}  // namespace ilc::il2ir
