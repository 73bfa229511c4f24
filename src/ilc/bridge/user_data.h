#pragma once
#include "sc/client.h"
#include "sc/core/vector.h"

namespace sc {
class SCOperand;
}

// A shader gets what lies outside its code through user data: a few scalar registers that the client fills
// before the launch, and, when those don't suffice, a table in memory to which some of them point. Here is
// decided what goes where. Nothing in this file knows the program's IR.
namespace ilc {

// The kinds of things that a shader can ask for.
enum SCInterfaceKind : uint8_t {
  SC_INTF_RESOURCE,
  SC_INTF_SAMPLER,
  SC_INTF_UAV,
  SC_INTF_INTERNAL_RESOURCE,
  SC_INTF_CONST_BUFFER,
  SC_INTF_GDS_COUNTER_RANGE,
  SC_INTF_GDS_MEMORY_RANGE,
  SC_INTF_FETCH_SHADER,
  SC_INTF_VERTEX_BUFFER,
  SC_INTF_SO_BUFFER,
  SC_INTF_GWS_BASE,
  SC_INTF_EXTENDED_USER_DATA,
  SC_INTF_ALU_BOOL32_CONST,
  SC_INTF_INTERNAL_GLOBAL_TABLE,
  SC_INTF_LDS_ESGS_SIZE,
  SC_INTF_GENERIC_USER_DATA,
  SC_INTF_COUNT
};

// How an item is handed over. The program's first instructions carry these numbers to the assembler, which
// tells the client by its own SCUserDataClass.
enum ShaderInputDataType : uint8_t {
  InputNone = 0,
  // The item itself.
  InputResource = 1,
  InputSampler,
  InputConstBuffer,
  InputVertexBuffer,
  InputUav,
  InputFloatConst,
  InputBoolConst,
  InputGdsCounters,
  InputGdsMemory,
  InputGwsBase,
  // A table that holds it, ...
  InputFetchShader = 11,
  InputResourceTable,
  InputInternalResourceTable,
  InputSamplerTable,
  InputConstBufferTable,
  InputVertexBufferTable,
  InputStreamOutTable,
  InputUavTable,
  InputInternalTable,
  InputExtendedUserData = 29,
  // ... or a place that holds the table's address.
  InputIndirectResource,
  InputIndirectInternalResource,
  InputIndirectUav,
  // Again the item itself.
  InputLdsEsGsSize,
  InputGeneric = 35
};
constexpr bool IsImmediate(ShaderInputDataType type) {
  return (type >= InputResource && type <= InputGwsBase) || type >= InputLdsEsGsSize;
}
constexpr bool IsIndirect(ShaderInputDataType type) {
  return type >= InputIndirectResource && type <= InputIndirectUav;
}
// -1: no client's class.
int MapDataTypeToDataClass(ShaderInputDataType type);

// Something that is handed over, and its place.
struct SCInterfaceBase {
  ShaderInputDataType dataClass = InputNone;
  uint32_t size = 0;  // in dwords; 0: not decided
  uint32_t alignment = 0;
  uint32_t table = 0;  // 0: user registers; n: the extended table n
  uint32_t start = 0;  // the first register, or a dword of the table
  bool placed = false;
  bool listed = false;
  bool isBufferDescriptor = false;  // a pointer of four dwords, not two
  bool entriesAreBufferDescriptors = false;
  sc::SCOperand* value = nullptr;  // its registers, for the program
};

// A constant that lies in user data by itself.
struct SCInterfaceOffsetDescriptor : SCInterfaceBase {
  uint32_t offset = 0;   // in its buffer, in units of four dwords
  uint32_t channel = 0;  // its first one
  bool preloadable = false;
};

struct SCInterfaceIdDescriptor : SCInterfaceBase {
  explicit SCInterfaceIdDescriptor(sc::Arena* arena) : offsets(arena) {}
  uint32_t id = 0;                                   // the slot, or the buffer's number
  bool needsDescriptor = false;                      // although single constants are preloaded
  sc::Vector<SCInterfaceOffsetDescriptor*> offsets;  // sorted

  SCInterfaceOffsetDescriptor* FindOffset(uint32_t offset) const;
  SCInterfaceOffsetDescriptor* FindOrCreateOffset(uint32_t offset);
};

struct SCInterfaceKindDescriptor : SCInterfaceBase {
  explicit SCInterfaceKindDescriptor(sc::Arena* arena) : ids(arena) {}
  SCInterfaceKind kind = SC_INTF_COUNT;
  bool indexed = false;                      // has to be a table
  bool childrenPlaced = false;               // so the kind needs no place of its own
  sc::Vector<SCInterfaceIdDescriptor*> ids;  // sorted

  SCInterfaceIdDescriptor* FindId(uint32_t id) const;
  SCInterfaceIdDescriptor* FindOrCreateId(uint32_t id);
};

// What the client can take.
struct UserDataLimits {
  uint32_t registers;      // of user data
  uint32_t firstRegister;  // that the shader may use
  uint32_t elements;       // that the client's list holds
  uint32_t tableElements;  // the same for the extended table; 0: there is none
  uint32_t tableDwords;
  uint32_t launchModeFlags;  // SCLAUNCH_ bits
};

// What a shader asks for, and where it finds it.
class UserData {
 public:
  explicit UserData(sc::Arena* arena) : arena_(arena) {}

  SCInterfaceKindDescriptor* FindKind(SCInterfaceKind kind) const { return kinds_[kind]; }
  SCInterfaceIdDescriptor* FindId(SCInterfaceKind kind, uint32_t id) const {
    return kinds_[kind] ? kinds_[kind]->FindId(id) : nullptr;
  }
  SCInterfaceKindDescriptor* FindOrCreateKind(SCInterfaceKind kind);
  SCInterfaceIdDescriptor* FindOrCreateId(SCInterfaceKind kind, uint32_t id) {
    return FindOrCreateKind(kind)->FindOrCreateId(id);
  }
  // An item of this size. A size that is known already stays.
  SCInterfaceIdDescriptor* Need(SCInterfaceKind kind, uint32_t id, uint32_t size);
  // A table of these, as instructions choose by an index.
  void NeedTable(SCInterfaceKind kind);

  // Gives each item a place: by its own rules, or as the client's elements say. False when something fits
  // nowhere.
  bool Place(const UserDataLimits& limits);
  bool TakeClientPlaces(const _SC_PD_USER_DATA_ELEMENT* elements, uint32_t count, uint32_t registers);

  // Calls visit(item, number) for each item that lies in registers; the number tells the client which one.
  template <class Visit>
  void ForEachRegisterItem(Visit&& visit) const {
    ForEachItem([&](SCInterfaceBase* item, uint32_t number) {
      if (item->table == 0) visit(item, number);
    });
  }
  // The client's element for each item in an extended table.
  template <class Visit>
  void ForEachTableElement(Visit&& visit) const {
    ForEachItem([&](SCInterfaceBase* item, uint32_t number) {
      if (item->table != 0)
        visit(_SC_PD_USER_DATA_ELEMENT{static_cast<SCUserDataClass>(MapDataTypeToDataClass(item->dataClass)),
                                       number, item->start, item->table << 24 | item->size});
    });
  }

  // One past the last user register that is taken.
  uint32_t nextRegister = 0;

 private:
  template <class Visit>
  void ForEachItem(Visit&& visit) const;

  sc::Arena* arena_;
  SCInterfaceKindDescriptor* kinds_[SC_INTF_COUNT] = {};
};

template <class Visit>
void UserData::ForEachItem(Visit&& visit) const {
  const auto offer = [&](SCInterfaceBase* item, uint32_t number) {
    if (item->placed && item->size != 0) visit(item, number);
  };
  for (SCInterfaceKindDescriptor* kind : kinds_) {
    if (!kind) continue;
    offer(kind, 0);
    for (SCInterfaceIdDescriptor* id : kind->ids) {
      offer(id, id->id);
      for (SCInterfaceOffsetDescriptor* constant : id->offsets)
        offer(constant, id->id << 20 | constant->offset << 2 | constant->channel);
    }
  }
}

// Dwords of one item.
uint32_t ImmedUserDataDWSize(SCInterfaceKind kind, bool shortImageDescriptors);

}  // namespace ilc
