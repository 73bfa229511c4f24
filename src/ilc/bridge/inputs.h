#pragma once
#include "ilc/bridge/graph.h"
#include "ilc/bridge/stage_inputs.h"
#include "ilc/bridge/user_data.h"
#include "sc/emit/stage_info.h"
#include "sc/ir/builder.h"

namespace ilc {

// What a program has from outside its code: descriptors and tables in user data, and what the hardware puts
// into registers. All registers are read at the program's start. Subroutines get them from their callers.
class Inputs {
 public:
  // Looks at the program, gives user data its places, and defines the registers.
  Inputs(CFG* il, sc::SCCFG* graph, sc::SCShaderInfo* info, const BlockMap& blocks);

  // The descriptor of one item, in at least so many dwords. `b` stands where it is needed.
  sc::SCSource Descriptor(SCInterfaceKind kind, uint32_t id, uint32_t dwords, sc::SCBuilder& b);
  // The same for an index that is only known when the program runs. It has to be scalar.
  sc::SCSource Descriptor(SCInterfaceKind kind, const sc::SCSource& index, uint32_t dwords, sc::SCBuilder& b);
  // The one at a scalar address.
  sc::SCSource DescriptorAt(const sc::SCSource& address, uint32_t dwords, sc::SCBuilder& b) {
    return Load(address, 0, dwords, b);
  }
  // A constant that lies in user data by itself. False when it doesn't.
  bool FindConstant(uint32_t buffer, uint32_t offset, int channel, sc::SCBuilder& b, sc::SCSource* value);

  // A buffer's descriptor, for accesses by an index. Its elements may lie side by side in an extended table.
  sc::SCSource IndexedBuffer(uint32_t buffer, sc::SCBuilder& b);

  // The part of the global data share that holds its counters or its memory.
  sc::SCSource GdsRange(SCInterfaceKind kind, sc::SCBuilder& b);

  // Of a ring or another buffer of the driver's own, by its place in the internal table.
  sc::SCSource InternalBuffer(uint32_t dword, sc::SCBuilder& b);
  // Where the vertices that geometry programs make begin in the memory of a group.
  sc::SCSource RingStart(sc::SCBuilder& b);
  // A channel of an item of user data that means something to the program only.
  sc::SCSource UserValue(uint32_t number, int channel, sc::SCBuilder& b);
  // Of the descriptor of an image that a program only reads.
  uint32_t ImageDwords(int32_t textureType) const;
  // The client's word that has this boolean constant, and those around it.
  sc::SCSource Booleans(uint32_t number, sc::SCBuilder& b);
  // The wave's place among all that count in their order.
  sc::SCSource WaveOrder(sc::SCBuilder& b) const;

  // In a work-group, and that of the group. The program has to name the register that holds it.
  sc::SCSource WorkitemId(int dim) const { return workitemId_[dim]; }
  sc::SCSource GroupId(int dim) const { return groupId_[dim]; }

  // Of pixels and vertices.
  const StageInputs& stage() const { return stage_; }

  sc::SCSource ScratchBase() const { return graph_->scratchBase; }
  sc::SCSource ScratchOffset() const { return scratchOffset_; }
  // Where a scratch array begins, in bytes of each work-item.
  uint32_t ScratchPlace(int array) const { return scratchPlaces_[array]; }
  // The same for a private UAV.
  uint32_t PrivatePlace(int uav) const { return privatePlaces_[uav]; }

 private:
  struct Limits {
    uint32_t entries;
    uint32_t split;  // entries of each part; 0: the table has no parts
  };

  void LookAt(const IRInst* inst);
  void HandOverOwnConstants();
  void LookAtConstants(const IRInst* load);
  void LookAtFetch(const IRInst* inst);
  void LookAtRegister(RegType type, uint32_t channels);
  void PlaceUserData();
  void DefineUserData();
  void DefineIds(sc::SCShaderInfoCS* info);
  void LayOutScratch();
  void DefineScratch();
  sc::SCInst* SystemInput(sc::SCRegType kind, int32_t number);

  Limits LimitsOf(SCInterfaceKind kind) const;
  bool HasShortImages() const { return info_->client().launchModeFlags & SCLAUNCH_SHORT_IMAGES; }
  uint32_t DwordsHandedOver(uint32_t dwords) const;
  // The driver's own resources follow those of the program, and have a table of their own.
  bool IsInternal(uint32_t resource) const;
  sc::SCSource Item(const SCInterfaceBase& item, uint32_t dwords, sc::SCBuilder& b);
  sc::SCSource Load(const sc::SCSource& table, const sc::SCSource& offset, uint32_t dwords, sc::SCBuilder& b);
  template <class Index>
  sc::SCSource FromTable(SCInterfaceKind kind, const Index& index, uint32_t dwords, sc::SCBuilder& b);

  CFG* const il_;
  sc::SCCFG* const graph_;
  sc::SCShaderInfo* const info_;
  sc::SCBuilder start_;  // behind what is defined already
  UserData data_;
  StageInputs stage_;
  bool needsScratch_ = false;
  bool needsWaveOrder_ = false;
  sc::SCInst* waveOrder_ = nullptr;
  bool needsWorkitemId_[3] = {};
  bool needsGroupId_[3] = {};
  int32_t nextScalar_ = 0;
  sc::SCInst* workitemId_[3] = {};
  sc::SCInst* groupId_[3] = {};
  sc::SCInst* scratchOffset_ = nullptr;
  sc::Vector<uint32_t> scratchPlaces_;
  sc::Vector<uint32_t> privatePlaces_;
};

}  // namespace ilc
