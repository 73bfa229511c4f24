#include <algorithm>

#include "sc/interp.h"

// Images have no pixels here, but tell what was asked of them.

namespace {

// What reads give: up to three coordinates, and the sum of the last dwords of both descriptors.
void Read(IROp& o) {
  const auto lastDword = [&](int source, size_t size) {
    uint32_t dword = 0;
    if (source >= 0)
      std::memcpy(&dword, o.Descriptor(static_cast<uint32_t>(source), size).bytes.data() + size - 4, 4);
    return dword;
  };
  const uint32_t w = lastDword(o.inst.ResourceIndex(), 32) + lastDword(o.inst.SamplerIndex(), 16);
  IRValue texel;
  std::copy_n(o.Bytes(0).bytes.begin(), std::min<size_t>(o.inst.GetSrcSize(0), 12), texel.bytes.begin());
  std::memcpy(texel.bytes.data() + 12, &w, sizeof(w));
  o.SetBytes(texel, o.inst.Dst()->size);
}

// What writes leave where the descriptor's first dwords point: four coordinates, then the data. Atomics give
// the data's first dword as it was.
void Write(IROp& o) {
  uint64_t address;
  std::memcpy(&address, o.Descriptor(2, 32).bytes.data(), sizeof(address));
  uint8_t* record = o.Flat(address, 32);
  uint32_t old;
  std::memcpy(&old, record + 16, sizeof(old));
  std::copy_n(o.Bytes(0).bytes.begin(), o.inst.GetSrcSize(0), record);
  std::copy_n(o.Bytes(1).bytes.begin(), o.inst.GetSrcSize(1), record + 16);
  if (o.inst.Dst() && !IsMemoryToken(o.inst.Dst()->kind)) o.Set(old);
}

}  // namespace

void AddImageOps(IROpTable& table) {
  table[op::image_sample] = table[op::image_load] = Read;
  for (int i = 0; i < op::kCount; ++i) {
    const SCOpcodeInfo& info = SCOpcodeInfoTable::Get(static_cast<SCOpcode>(i));
    if (info.flags & SCOP_IMAGE && info.flags & (SCOP_STORE | SCOP_ATOMIC))
      table[static_cast<size_t>(i)] = Write;
  }
}
