#pragma once
#include <type_traits>

#include "sc/core/eval/float_modes.h"
#include "sc/core/hash.h"
#include "sc/ir/inst.h"

// The types of instructions that have fields of their own. inst_classes.def tells which class of instructions
// is held by which type. Reach them by SCInst::As<>.
namespace sc {

// How a float operation treats denormal values, as result and as inputs: flushes them to zero, keeps them, or
// may do either.
enum DenormModeEnum : uint8_t {
  DENORM_UNSET,  // (result, inputs)
  DENORM_FLUSH_FLUSH,
  DENORM_FLUSH_KEEP,
  DENORM_KEEP_FLUSH,
  DENORM_KEEP_KEEP,
  DENORM_ANY_ANY,
  DENORM_FLUSH_ANY,
  DENORM_KEEP_ANY,
  DENORM_ANY_FLUSH,
  DENORM_ANY_KEEP,
  DENORM_COUNT
};
struct DenormModifierTraits {
  // [a][b]: an instruction of mode b may stand where a is wanted.
  static const uint8_t replaceability[DENORM_COUNT][DENORM_COUNT];
  // [a][b]: the mode that satisfies both, -1 when none does.
  static const int32_t compatibility[DENORM_COUNT][DENORM_COUNT];
  static const int32_t dont_care_out[DENORM_COUNT];  // the mode with any treatment of its result
  static const int32_t dont_care_in[DENORM_COUNT];
  static const int32_t dont_care_to_flush[DENORM_COUNT];

  // Whether a multiply and an add may become one multiply-add, and the mode that it has then.
  static bool MulAddToMadFMatch(DenormModeEnum mul, DenormModeEnum add);
  static DenormModeEnum MulAddToMadFCombine(DenormModeEnum mul, DenormModeEnum add);
};

enum SCIeeeMode : uint8_t { SCIEEE_ANY, SCIEEE_OFF, SCIEEE_ON };
enum SCExtendType : uint8_t { SCEXTEND_NONE, SCEXTEND_ZERO, SCEXTEND_SIGN };

// How v_read_other_b32 picks the lane that is read.
enum SCLaneControl : uint8_t {
  SCLANE_QUAD_PERMUTE,
  SCLANE_WAVE_MOVE,  // by one lane; see SCLaneDirection
  SCLANE_ROW_MOVE,
  SCLANE_ROW_MIRROR,
  SCLANE_ROW_HALF_MIRROR,
  SCLANE_BROADCAST15,
  SCLANE_BROADCAST31,
};
enum SCLaneDirection : uint8_t {
  SCLANE_SHIFT_LEFT,
  SCLANE_SHIFT_RIGHT,
  SCLANE_ROTATE_LEFT,
  SCLANE_ROTATE_RIGHT
};

class SCInstVectorAlu : public SCInst {
 public:
  // Sets the denormal mode that the compile's options give to the operation.
  SCInstVectorAlu(CompilerBase* compiler, Arena* arena, SCOpcode opcode, int32_t id);

  // Modifiers of source i. Sources above 7 have none.
  bool GetSrcNegate(uint32_t i) const { return Bit(negateMask, i); }
  bool GetSrcAbsVal(uint32_t i) const { return Bit(absMask, i); }
  void SetSrcNegate(uint32_t i, bool on) { SetBit(negateMask, i, on); }
  void SetSrcAbsVal(uint32_t i, bool on) { SetBit(absMask, i, on); }
  // How a source that is narrower than the operation's input is widened. Zero extension follows from the size
  // that is read; only sign extension is stored.
  SCExtendType GetSrcExtend(uint32_t i) const;
  void SetSrcExtend(uint32_t i, SCExtendType extend);

  // What makes the long encoding necessary: modifiers, a lane mask outside VCC, a source in a place where the
  // short encoding takes vector registers only. The last depends on the chip.
  bool ModifiersForceVop3() const;
  bool NonVccBoolsForceVop3() const;
  bool NonVRegsForceVop3(const TargetInfo& target) const;

  // The result's place in its register.
  uint8_t dstOffset = 0;  // in bytes
  uint8_t dstWidth = 4;   // 4, 2 or 1
  bool clamp = false;
  OutputModifier outputModifier = SCOMOD_NONE;
  DenormModeEnum denormMode = DENORM_UNSET;
  RoundMode roundMode = SCROUND_NEAREST;
  SCIeeeMode ieeeMode = SCIEEE_ANY;
  // A bit for each source.
  uint8_t negateMask = 0;
  uint8_t absMask = 0;
  uint8_t signExtendMask = 0;

  // v_read_other_b32
  SCLaneControl laneControl = SCLANE_QUAD_PERMUTE;
  SCLaneDirection laneDirection = SCLANE_SHIFT_LEFT;
  bool boundControl = false;  // a lane without a partner: true leaves its result alone, false gives it zero
  // v_receivelane_b32
  uint8_t receiveMode = 0;
  // v_interp_...
  bool interpMode = false;

 private:
  static bool Bit(uint8_t mask, uint32_t i) { return i < 8 && (mask >> i & 1); }
  static void SetBit(uint8_t& mask, uint32_t i, bool on) {
    if (i < 8) mask = static_cast<uint8_t>(on ? mask | 1u << i : mask & ~(1u << i));
  }
};

enum MemoryScopeEnum : uint8_t { SCSCOPE_NONE, SCSCOPE_WORKGROUP, SCSCOPE_COMPONENT, SCSCOPE_SYSTEM };
enum MemoryOrderEnum : uint8_t {
  SCORDER_NONE,
  SCORDER_SMALL_STORE,  // of bytes and shorts, under SCFLAG_COHERENT_SMALL_STORES
  SCORDER_RELAXED,
  SCORDER_ACQUIRE,
  SCORDER_RELEASE,
  SCORDER_ACQUIRE_RELEASE,
  SCORDER_SEQUENTIAL
};

class SCInstHsaMem : public SCInst {
 public:
  using SCInst::SCInst;
  MemoryScopeEnum scope = SCSCOPE_NONE;
  MemoryOrderEnum order = SCORDER_NONE;
};

// Sources of loads: address, descriptor, scalar offset. Of stores and atomics: address, data, descriptor,
// scalar offset. Memory tokens follow.
class SCInstMemBuf : public SCInstHsaMem {
 public:
  using SCInstHsaMem::SCInstHsaMem;
  uint32_t offset = 0;  // in bytes, added to the address; 12 bits are encoded
  uint32_t stride = 0;  // of the buffer's records, 0 when unknown; not encoded
  bool glc = false;
  bool idxen = false;  // the address has an index ...
  bool offen = true;   // ... and an offset
  bool slc = false;
  bool addr64 = false;   // the address is one 64-bit value
  bool scratch = false;  // private memory; not encoded
  bool tfe = false;
  bool lds = false;         // a load writes into the data share
  bool rangeCheck = false;  // the assembler compares the scalar offset with the buffer's size
  uint32_t dfmt = 0;        // typed buffers
  uint32_t nfmt = 0;
};

// Sources: address, data.
class SCInstFlatAddress : public SCInstHsaMem {
 public:
  using SCInstHsaMem::SCInstHsaMem;
  bool glc = false;
  bool slc = false;
  bool tfe = false;
  bool addr64 = false;
};

// Sources: address, data, second data.
class SCInstDataShare : public SCInst {
 public:
  using SCInst::SCInst;
  void SetOffset(uint32_t offset) { offset0 = offset; }
  void SetOffset0(uint32_t offset) { offset0 = offset; }
  void SetOffset1(uint32_t offset) { offset1 = offset; }

  uint32_t offset0 = 0;  // the only one, or the first of two
  uint32_t offset1 = 0;
  bool gds = false;
  uint32_t waveSyncOffset = 0;  // ds_gws_...
};

// Sources of loads: address, descriptor, sampler. Of stores and atomics: address, data, descriptor.
class SCInstImage : public SCInst {
 public:
  using SCInst::SCInst;
  uint8_t dmask = 0;       // bits 0 to 3: the data has x, y, z, w
  uint32_t dimension = 0;  // kind of image
  bool unorm = false;
  bool glc = false;
  bool slc = false;
  bool tfe = false;
  bool lwe = false;
  bool d16 = false;
};

class SCInstExport : public SCInst {
 public:
  using SCInst::SCInst;
  uint8_t channels = 0;  // bits 0 to 3: x, y, z, w are written
};

// Where a value comes from that the hardware or the client supplies.
class SCInstInternalOp0 : public SCInst {
 public:
  using SCInst::SCInst;
  uint32_t inputKind = 0;
  uint32_t inputValue = 0;
};

// killz, killnz, fence, timers.
class SCInstInternalMisc : public SCInstHsaMem {
 public:
  using SCInstHsaMem::SCInstHsaMem;
  bool syncBarrier = false;
  bool groupFence = false;
};

// s_sendmsg and other messages to the hardware.
class SCInstScalarOppMisc : public SCInst {
 public:
  using SCInst::SCInst;
  uint32_t message = 0;
  uint32_t messageOp = 0;
};

// The pseudo-instruction that defines the registers which have a name: one operand for each kind and number,
// handed out to everyone who asks. Nobody takes such an operand over or changes it.
class SCInstOperandTable : public SCInst {
 public:
  SCInstOperandTable(Arena* arena, SCOpcode opcode, int32_t id)
      : SCInst(arena, opcode, id), table_(arena, 256) {}

  // The size counts only when the operand is new, the value only for immediates.
  SCOperand* FindOrCreateOperand(SCRegType kind, int32_t num, uint16_t size, SCImmed value = 0);

 private:
  InternalHashTable<SCOperand*, SCOperandKey> table_;
};

// True when instructions of a class are held by T or a type derived from it.
template <class T>
constexpr bool HoldsClass(SCInstClass instClass) {
  switch (instClass) {
#define SC_CLASS(name, fields, ...) \
  case SCInstClass::name:           \
    return std::is_base_of_v<T, fields>;
#include "sc/ir/inst_classes.def"
#undef SC_CLASS
  }
  return false;
}

template <class T>
T* SCInst::As() {
  return HoldsClass<T>(Class()) ? static_cast<T*>(this) : nullptr;
}
inline SCInstVectorAlu* SCInst::AsSCInstVectorAlu() { return As<SCInstVectorAlu>(); }

}  // namespace sc
