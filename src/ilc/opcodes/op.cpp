#include "ilc/opcodes/op.h"

#include <array>
#include <cstring>
#include <initializer_list>

#include "ilc/opcodes/op_tables.h"

namespace ilc {
namespace {

enum class ShapeId {
#define SHAPE(name, inputs, operationInputs, flags, payload, slot, coordinates, resource) name,
#include "ilc/opcodes/shapes.def"
#undef SHAPE
};

// Here the flags have short names.
struct Shapes : OpShape {
  static constexpr OpShape kRows[] = {
#define SHAPE(name, inputs, operationInputs, flags, payload, slot, coordinates, resource) \
  {inputs, operationInputs, flags, Payload::payload, AsmSlot::slot, coordinates, resource},
#include "ilc/opcodes/shapes.def"
#undef SHAPE
  };
};

// And here the attributes.
struct Opcodes {
#define ATTRIBUTE(name) static constexpr Attrs name{Attr::name};
#include "ilc/opcodes/attributes.def"
#undef ATTRIBUTE

  static constexpr OpcodeInfo kRows[] = {
#define OPCODE(number, name, shape, opClass, attributes) \
  {#name, ilc::name, OpClass::opClass, Shapes::kRows[static_cast<int>(ShapeId::shape)], attributes},
#include "ilc/opcodes/opcodes.def"
#undef OPCODE
  };
};

struct ChipOp {
  Op op;
  uint32_t flags[5];  // by generation
  int16_t codes[3];   // Selk's, which are Dovr's, too; Marb's; Quen's
  bool hasScOp;
};

constexpr bool IsNone(const char* name) { return name[0] == 'n' && name[1] == 'o' && name[2] == 'n'; }

// Here, too, flags have short names.
struct ChipFlags {
  static constexpr uint32_t Commutes = InstCommutes;
  static constexpr uint32_t Vector = InstVector;
  static constexpr uint32_t Scalar = InstScalar;
  static constexpr uint32_t Coissue = InstCoissue;
  static constexpr uint32_t Op2 = InstOp2;
  static constexpr uint32_t Projection = InstProjection;
  static constexpr uint32_t CrossChannel = InstCrossChannel;
  static constexpr uint32_t ScalarOut = InstScalarOut;
  static constexpr uint32_t NoPermute = InstNoPermute;
  static constexpr uint32_t NoResultShift = InstNoResultShift;
  static constexpr uint32_t Int = InstInt;
  static constexpr uint32_t FloatToInt = InstFloatToInt;
  static constexpr uint32_t ParallelLike = InstParallelLike;
  static constexpr uint32_t FloatResult = InstFloatResult;
  static constexpr uint32_t Reduction = uint32_t{FlavorReduction} << 24;
  static constexpr uint32_t Transcendental = uint32_t{FlavorTranscendental} << 24;
  static constexpr uint32_t Control = uint32_t{FlavorControl} << 24;
  static constexpr uint32_t Interpolation = uint32_t{FlavorInterpolation} << 24;
  static constexpr uint32_t Double = uint32_t{FlavorDouble} << 24;
  static constexpr uint32_t DoubleRoot = uint32_t{FlavorDoubleRoot} << 24;
  static constexpr uint32_t Missing = 1u << 31;

  struct Besides {
    uint32_t flags[5];
  };
#define CHIP_FLAGS(name, dovr, selk, marb, quen, newer) \
  static constexpr Besides name{{dovr, selk, marb, quen, newer}};
#include "ilc/opcodes/chip_ops.def"
};

constexpr ChipOp RowOf(Op op, uint32_t flags, const ChipFlags::Besides& besides, std::array<int16_t, 3> codes,
                       bool hasScOp) {
  ChipOp row{op, {}, {codes[0], codes[1], codes[2]}, hasScOp};
  for (int i = 0; i < 5; ++i)
    row.flags[i] = besides.flags[i] == ChipFlags::Missing ? 0 : flags | besides.flags[i];
  return row;
}

struct ChipOps : ChipFlags {
  static constexpr ChipOp kRows[] = {
#define CHIP_OP(name, flags, besides, selkCode, marbCode, quenCode, scName) \
  RowOf(ilc::name, flags, besides, {selkCode, marbCode, quenCode}, !IsNone(#scName)),
#include "ilc/opcodes/chip_ops.def"
  };
};

}  // namespace

Op OpByName(const char* name) {
  for (const OpcodeInfo& info : Opcodes::kRows)
    if (std::strcmp(info.name, name) == 0) return info.op;
  return IrNone;
}

Op GetOpFromExtOp(Op op) {
  constexpr struct {
    Op ext;
    Op op;
  } kPairs[] = {
      {IrFetchTextureMapExt, IrFetchTextureMap},
      {IrSample_B_EXT, IrFetchTextureMapBias},
      {IrSampleG_EXT, IrSampleG},
      {IrSample_L_EXT, IrSampleL},
      {IrSampleC_EXT, IrSampleC},
      {IrSampleCLZ_EXT, IrSampleCLZ},
      {IrSampleCL_EXT, IrSampleCL},
      {IrSampleCG_EXT, IrSampleCG},
      {IrSampleCB_EXT, IrSampleCB},
      {IrSample_B_EXT_PD, IrSample_B_PD},
      {IrSampleC_EXT_PD, IrSampleC_PD},
      {IrSampleCG_EXT_PD, IrSampleCG_PD},
      {IrSampleCLZ_EXT_PD, IrSampleCLZ_PD},
      {IrSampleCL_EXT_PD, IrSampleCL_PD},
      {IrSampleCB_EXT_PD, IrSampleCB_PD},
      {IrFetch4Ext, IrFetch4},
      {IrGather4_O_EXT, IrGather4_O},
      {IrGather4_C_EXT, IrGather4_C},
      {IrGather4_C_O_EXT, IrGather4_C_O},
      {IrGather4_B_EXT, IrGather4_B},
      {IrGather4_B_O_EXT, IrGather4_B_O},
      {IrGather4_L_EXT, IrGather4_L},
      {IrGather4_L_O_EXT, IrGather4_L_O},
      {IrGather4_C_LZ_EXT, IrGather4_C_LZ},
      {IrGather4_C_LZ_O_EXT, IrGather4_C_LZ_O},
      {IrGather4_C_EXT_PD, IrGather4_C_PD},
      {IrGather4_C_LZ_EXT_PD, IrGather4_C_LZ_PD},
      {IrGather4_C_O_EXT_PD, IrGather4_C_O_PD},
      {IrGather4_C_LZ_O_EXT_PD, IrGather4_C_LZ_O_PD},
      {IrGather4_B_EXT_PD, IrGather4_B_PD},
      {IrGather4_B_O_EXT_PD, IrGather4_B_O_PD},
      {IrFetchLoadExt, IrFetchLoad},
      {IrFetchLoadFptrExt, IrFetchLoadFptr},
      {IrLdBufferExt, IrLdBuffer},
      {IrLdSrvBufferPDExt, IrLdSrvBufferPD},
      {IrLdSrvStructBufferPDExt, IrLdSrvStructBufferPD},
      {IrGetResourceEXT, IrGetResource},
      {IrGetSampleInfoExt, IrGetSampleInfo},
      {IrGetBufferInfoExt, IrGetBufferInfo},
  };
  for (const auto& pair : kPairs)
    if (pair.ext == op) return pair.op;
  return IrNone;
}

const char* RelOpStr(int relation) {
  static constexpr const char* kNames[] = {"==", "!=", ">",  ">=", "<",  "<=",  "int_eq", "int_ne", "eq",
                                           "ne", "gt", "ge", "lt", "le", "gtu", "geu",    "ltu",    "leu"};
  return relation >= 0 && relation < RelNone ? kNames[relation] : nullptr;
}

OpTables::OpTables(Generation generation, const ShapeSwitches& switches) {
  for (const OpcodeInfo& info : Opcodes::kRows) rows_[info.op].info = info;
  for (Row& row : rows_) row.hwOpcode = -1;
  for (const ChipOp& chipOp : ChipOps::kRows) {
    Row& row = rows_[chipOp.op];
    row.flags = chipOp.flags[static_cast<int>(generation)];
    if (generation != Generation::PD)
      row.hwOpcode = chipOp.codes[generation == Generation::Dovr ? 0 : static_cast<int>(generation) - 1];
    row.supported = generation == Generation::PD ? chipOp.hasScOp : row.hwOpcode >= 0;
  }
  Adjust(switches);
}

void OpTables::Adjust(const ShapeSwitches& switches) {
  const auto setInputs = [this](Op op, int count) {
    OpShape& shape = rows_[op].info.shape;
    shape.inputs = shape.operationInputs = static_cast<int8_t>(count);
  };
  const auto set = [this](Op op, Attr attr, bool on) { rows_[op].info.attrs.Set(attr, on); };

  if (!switches.twoOperandPredicates)
    for (Op op : {IrPredSetE, IrPredSetNE, IrPredSetGT, IrPredSetGE, IrPredSetPop}) setInputs(op, 1);

  for (Op op : {IrDsx, IrDsx1, IrDsy, IrDsy1}) {
    set(op, Attr::NeedsDerivatives, true);
    if (!switches.aluDerivatives) continue;
    setInputs(op, 2);
    rows_[op].info.shape.slot = AsmSlot::Alu;
    rows_[op].info.shape.payload = Payload::Interpolation;
    set(op, Attr::Alu, true);
    for (Attr attr : {Attr::Texture, Attr::Derivative, Attr::Fetch, Attr::RealFetch}) set(op, attr, false);
  }

  if (switches.newIR) {
    for (Row& row : rows_)
      if (row.info.Is(Attr::Gds) && (row.info.Is(Attr::GdsWrite) || row.info.Is(Attr::GdsReturn)) &&
          row.info.shape.inputs == 1)
        setInputs(row.info.op, 2);
    for (Op op : {IrGDSMskor, IrGDSCmpStore, IrGDSMskor64, IrGDSCmpStore64, IrGDSReadMskor, IrGDSCmpXchg,
                  IrGDSReadMskor64, IrGDSCmpXchg64})
      setInputs(op, 3);
    for (Op op : {IrGdsAlloc, IrGdsConsume}) setInputs(op, 0);
  }

  if (switches.scratchViaVertexFetch) {
    set(IrScratchLoad, Attr::RealFetch, true);
    set(IrScratchLoad, Attr::FetchMemLoad, true);
    rows_[IrScratchLoad].info.shape.slot = AsmSlot::MemLoadViaVtxFetch;
  } else {
    set(IrScratchLoad, Attr::CFInst, true);
  }
  if (switches.scratchThroughMemory) {
    set(IrScratchLoad, Attr::Fetch, false);
    rows_[IrScratchLoad].info.shape.slot = AsmSlot::MemLoad;
    rows_[IrScratchStore].info.shape.slot = AsmSlot::MemStoreAlu;
  }
}

}  // namespace ilc
