// Finds out where accesses to private and group memory go.
#include "sc/opt/memory/memory_location.h"

#include "sc/ir/cfg.h"
#include "sc/ir/inst_classes.h"

namespace sc {
namespace {

uint32_t DwordOf(const SCInst* inst, uint32_t src) {
  return static_cast<uint32_t>(BytesOfImmed(inst->GetSrcImmed(src), inst->GetSrcSubLoc(src), 4));
}

std::optional<MemoryLocation> LocateInScratch(const SCInstMemBuf* access, uint32_t size) {
  if (!access->scratch || access->IsTbuf() || access->idxen || access->addr64) return std::nullopt;
  if (access->offen && !access->SrcIsImmed(0)) return std::nullopt;
  return MemoryLocation{nullptr, 0, access->offset + (access->offen ? DwordOf(access, 0) : 0), size};
}

// The operations that can move an address by a constant.
struct Displacement {
  SCOpcode opcode;
  uint32_t constantSrc;
  bool subtracts;
};
constexpr Displacement kDisplacements[] = {
    {op::v_add_i32, 1, false},
    {op::v_add_i32, 0, false},
    {op::v_sub_i32, 1, true},
    {op::v_subrev_i32, 0, true},
};

const Displacement* FindDisplacement(const SCOperand* address) {
  const SCInstVectorAlu* def = address->Def() ? address->Def()->AsSCInstVectorAlu() : nullptr;
  if (!def || def->Dst() != address || def->ModifiersForceVop3() || def->dstWidth != 4) return nullptr;
  for (const Displacement& displacement : kDisplacements)
    if (def->Is(displacement.opcode) && def->SrcIsImmed(displacement.constantSrc) &&
        def->GetSrcSize(0) == 4 && def->GetSrcSize(1) == 4)
      return &displacement;
  return nullptr;
}

MemoryLocation LocateInDataShare(const SCInstDataShare* access, uint32_t size) {
  constexpr int kMostDisplacements = 32;  // each access of a long chain would walk all of it
  const SCInst* reader = access;
  uint32_t src = 0;
  uint32_t offset = access->offset0;
  for (int i = 0; i < kMostDisplacements; ++i) {
    const Displacement* displacement = FindDisplacement(reader->GetSrcOperand(src));
    if (!displacement) break;
    reader = reader->GetSrcDef(src);
    const uint32_t distance = DwordOf(reader, displacement->constantSrc);
    offset += displacement->subtracts ? 0 - distance : distance;
    src = 1 - displacement->constantSrc;
  }
  if (reader->SrcIsImmed(src)) return {nullptr, 0, offset + DwordOf(reader, src), size};
  return {reader->GetSrcOperand(src), reader->GetSrcSubLoc(src), offset, size};
}

}  // namespace

std::optional<MemoryLocation> FindPreciseLocation(const SCInst* inst) {
  const uint32_t size = inst->IsLoad()    ? inst->GetMemReadWidth()
                        : inst->IsStore() ? inst->GetMemWriteWidth()
                                          : 0;
  if (size == 0 || inst->NumDsts() != 1 || inst->block->cfg->IsInRootSet(inst)) return std::nullopt;
  if (const auto* access = inst->As<SCInstMemBuf>()) return LocateInScratch(access, size);
  const auto* access = inst->As<SCInstDataShare>();
  if (!access || access->DoubleReference()) return std::nullopt;
  return LocateInDataShare(access, size);
}

}  // namespace sc
