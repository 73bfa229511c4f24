// Images: what a program fetches from them, samples or not, and what their descriptors say.
#include <algorithm>
#include <vector>

#include "ilc/bridge/handlers.h"
#include "ilc/chip/usage.h"

namespace ilc {

using namespace sc;

namespace {

constexpr uint32_t kImageDwords = 8, kSamplerDwords = 4;

// By the texture's type: the positions of the input that hold coordinates, the last one an array's layer.
// Texel offsets are added to the first ones.
struct Geometry {
  uint8_t count;
  uint8_t offsets;
  uint8_t positions[3];
};
constexpr Geometry kGeometries[] = {
    {2, 2, {0, 1}},     // not declared
    {1, 1, {0}},        // 1d
    {2, 2, {0, 1}},     // 2d
    {3, 3, {0, 1, 2}},  // 3d
    {3, 2, {0, 1, 2}},  // cubemap: the face comes last
    {2, 2, {0, 1}},     // 2dmsaa
    {2, 0, {0, 1}},     // 4c
    {1, 0, {0}},        // buffer
    {2, 1, {0, 2}},     // 1darray
    {3, 2, {0, 1, 2}},  // 2darray
    {3, 2, {0, 1, 2}},  // 2darraymsaa
    {2, 2, {0, 1}},     // 2d_plus_w
    {3, 2, {0, 1, 2}},  // cubemap_plus_w
    {3, 2, {0, 1, 2}},  // cubemaparray
};
constexpr uint32_t k2dMultisampled = 5, k2dArrayMultisampled = 10;

const Geometry& GeometryOf(IRTranslator& t, const IRInst* inst, int32_t type) {
  if (type < 0 || static_cast<size_t>(type) >= std::size(kGeometries)) t.Unsupported(inst);
  return kGeometries[type];
}

// The pieces of an address, which the chip wants in one, two, four or eight registers.
class Address {
 public:
  explicit Address(IRTranslator& t) : t_(t) {}

  void Add(const SCSource& piece) { pieces_.push_back(piece); }
  void Add(const IRInst* inst, int i, int position) { Add(t_.Read(inst, i, position)); }
  void Add(const IRInst* inst, int i, const Geometry& geometry, uint32_t count) {
    for (uint32_t d = 0; d < count; ++d) Add(inst, i, geometry.positions[d]);
  }

  SCSource Join() {
    while (pieces_.size() & (pieces_.size() - 1)) Add(0);
    if (pieces_.size() == 1) return t_.b.vop(op::v_mov_b32, pieces_[0]);
    const auto count = static_cast<uint32_t>(pieces_.size());
    SCInst* merge = t_.b.emit(op::merge, SCREG_UNKNOWN, pieces_.data(), count);
    return t_.b.add(merge, SCREG_VTEMP, static_cast<uint16_t>(4 * count));
  }

 private:
  IRTranslator& t_;
  std::vector<SCSource> pieces_;
};

uint8_t ChannelsOf(const IRInst* inst) {
  uint8_t channels = 0;
  for (int c = 0; c < 4; ++c) channels |= (inst->mask[c] == kWritten) << c;
  return channels;
}

// The registers hold the channels that the mask names, without gaps.
void SetResults(IRTranslator& t, const IRInst* inst, SCInst* load) {
  int dword = 0;
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) t.SetResult(inst, c, load, dword++);
}

SCInstImage* Describe(SCInst* inst, int32_t type, uint8_t channels) {
  auto* image = inst->As<SCInstImage>();
  image->dimension = static_cast<uint32_t>(type);
  image->dmask = channels;
  return image;
}

// Loads leave out the channels that nobody wants.
SCInst* AddData(IRTranslator& t, SCInst* load, uint8_t channels) {
  t.b.add(load, SCREG_VTEMP, static_cast<uint16_t>(4 * __builtin_popcount(channels)));
  return load;
}

// Something that an input chooses. `first` is added to the index.
SCSource Indexed(IRTranslator& t, const IRInst* inst, int input, SCInterfaceKind kind, uint32_t first,
                 uint32_t dwords) {
  const SCSource index = t.Uniform(t.Read(inst, input, t.FirstPosition(inst, input)));
  return t.inputs.Descriptor(kind, first ? SCSource(t.b.sop(op::s_add_i32, index, first)) : index, dwords,
                             t.b);
}

SCSource ImageOf(IRTranslator& t, const IRInst* inst) {
  const FetchPayload& how = inst->Data<FetchPayload>();
  if (how.indexedAccess)
    return Indexed(t, inst, inst->OperationInputs() - ReadsSampler(inst), SC_INTF_RESOURCE,
                   static_cast<uint32_t>(how.resource), kImageDwords);
  return t.inputs.Descriptor(how.uavResource ? SC_INTF_UAV : SC_INTF_RESOURCE,
                             static_cast<uint32_t>(how.resource), kImageDwords, t.b);
}

// ---- fetches ----

int32_t TexelOffset(const FetchPayload& how, uint32_t d) { return how.params.offset[d] / 16; }

// A texel by its coordinates, which are integers.
void LoadTexel(IRTranslator& t, const IRInst* inst) {
  const FetchPayload& how = inst->Data<FetchPayload>();
  const uint8_t channels = ChannelsOf(inst);
  if (!channels) return;
  if (how.fetchStatus || how.halfResult) t.Unsupported(inst);
  const Geometry& geometry = GeometryOf(t, inst, how.textureType);
  Address address(t);
  for (uint32_t d = 0; d < geometry.count; ++d) {
    const SCSource coordinate = t.Read(inst, 1, geometry.positions[d]);
    const int32_t offset = d < geometry.offsets ? TexelOffset(how, d) : 0;
    address.Add(offset ? SCSource(t.b.vop(op::v_add_i32, offset, coordinate)) : coordinate);
  }
  address.Add(inst, 1, 3);  // the level, or the sample
  const bool hasSamples = how.textureType == k2dMultisampled || how.textureType == k2dArrayMultisampled;
  const SCSource place = address.Join();
  SCInst* load = t.b.run(hasSamples ? op::image_load : t.OpcodeOf(inst), place, ImageOf(t, inst));
  Describe(load, how.textureType, channels)->unorm = true;
  SetResults(t, inst, AddData(t, load, channels));
}

// ---- samples ----

// What a sample reads besides the coordinates: an input of its own each, in this order, or the coordinates'
// w.
enum : uint8_t { Bias = 1, Level = 2, Compared = 4, Gradients = 8, Offsets = 16, LevelInW = 32 };

uint8_t InputsOf(Op op) {
  switch (op) {
    case IrSampleL:
    case IrSample_L_EXT:
    case IrGather4_L:
    case IrGather4_L_EXT:
      return LevelInW;
    case IrSampleG:
    case IrSampleG_EXT:
      return Gradients;
    case IrSample_B_PD:
    case IrSample_B_EXT_PD:
    case IrGather4_B_PD:
    case IrGather4_B_EXT_PD:
      return Bias;
    case IrSampleC_PD:
    case IrSampleC_EXT_PD:
    case IrSampleCLZ_PD:
    case IrSampleCLZ_EXT_PD:
    case IrGather4_C_PD:
    case IrGather4_C_EXT_PD:
    case IrGather4_C_LZ_PD:
    case IrGather4_C_LZ_EXT_PD:
      return Compared;
    case IrSampleCL_PD:
    case IrSampleCL_EXT_PD:
      return Level | Compared;
    case IrSampleCG_PD:
    case IrSampleCG_EXT_PD:
      return Compared | Gradients;
    case IrSampleCB_PD:
    case IrSampleCB_EXT_PD:
      return Bias | Compared;
    case IrGather4_O:
    case IrGather4_O_EXT:
      return Offsets;
    case IrGather4_C_O_PD:
    case IrGather4_C_O_EXT_PD:
    case IrGather4_C_LZ_O_PD:
    case IrGather4_C_LZ_O_EXT_PD:
      return Compared | Offsets;
    case IrGather4_B_O_PD:
    case IrGather4_B_O_EXT_PD:
      return Bias | Offsets;
    case IrGather4_L_O:
    case IrGather4_L_O_EXT:
      return LevelInW | Offsets;
    default:
      return 0;
  }
}

struct Form {
  SCOpcode from, to;
};

SCOpcode Convert(IRTranslator& t, const IRInst* inst, SCOpcode opcode, const Form* forms, size_t count) {
  const Form* form = std::find_if(forms, forms + count, [=](const Form& f) { return f.from == opcode; });
  return t.Supported(form == forms + count ? op::none : form->to, inst);
}

// With texel offsets.
constexpr Form kOffsetForms[] = {
#define FORM(name) \
  { op::image_##name, op::image_##name##_o }
    FORM(sample),      FORM(sample_b),   FORM(sample_l),   FORM(sample_lz),
    FORM(sample_d),    FORM(sample_c),   FORM(sample_c_b), FORM(sample_c_l),
    FORM(sample_c_lz), FORM(sample_c_d), FORM(gather4),    FORM(gather4_l),
    FORM(gather4_lz),  FORM(gather4_b),  FORM(gather4_c),  FORM(gather4_c_lz),
#undef FORM
};
// Gathers that read level 0, not the one that a quad's derivatives ask for.
constexpr Form kFirstLevelForms[] = {
    {op::image_gather4, op::image_gather4_lz},
    {op::image_gather4_c, op::image_gather4_c_lz},
    {op::image_gather4_o, op::image_gather4_lz_o},
    {op::image_gather4_c_o, op::image_gather4_c_lz_o},
};

// The same for all lanes, or each lane's own: six bits for each dimension.
SCSource PackOffsets(IRTranslator& t, const IRInst* inst, int input) {
  SCSource packed = t.b.vop(op::v_and_b32, 63, t.Read(inst, input, 0));
  for (uint32_t d = 1; d < 3; ++d) {
    const SCSource offset = t.b.vop(op::v_and_b32, 63, t.Read(inst, input, static_cast<int>(d)));
    const SCSource shifted = t.b.vop(op::v_lshl_b32, offset, 8 * d);
    packed = t.b.vop(op::v_or_b32, packed, shifted);
  }
  return packed;
}

void Sample(IRTranslator& t, const IRInst* inst) {
  const FetchPayload& how = inst->Data<FetchPayload>();
  uint8_t channels = ChannelsOf(inst);
  if (!channels) return;
  if (how.fetchStatus || how.halfResult || how.lodClamp || how.lodWarn) t.Unsupported(inst);
  const Geometry& geometry = GeometryOf(t, inst, how.textureType);
  const uint8_t inputs = InputsOf(inst->op());
  SCOpcode opcode = t.OpcodeOf(inst);
  const bool isGather = SCOpcodeInfoTable::Get(opcode).flags & SCOP_GATHER4;
  if (isGather && !how.params.gatherUsesLod)
    for (const Form& form : kFirstLevelForms)
      if (form.from == opcode) {
        opcode = form.to;
        break;
      }

  Address address(t);
  uint32_t offsets = 0;
  for (uint32_t d = 0; d < 3; ++d) offsets |= (static_cast<uint32_t>(TexelOffset(how, d)) & 255) << 8 * d;
  if (inputs & Offsets) {
    address.Add(PackOffsets(t, inst, inst->OperationInputs() - (how.indexedAccess ? 2 : 0)));
  } else if (offsets) {
    address.Add(offsets);
    opcode = Convert(t, inst, opcode, kOffsetForms, std::size(kOffsetForms));
  }
  int next = 2;
  if (inputs & Bias) address.Add(inst, next++, 0);
  const int level = inputs & Level ? next++ : 0;
  if (inputs & Compared) address.Add(inst, next++, 0);
  for (int i = 0; inputs & Gradients && i < 2; ++i) address.Add(inst, next++, geometry, geometry.offsets);
  address.Add(inst, 1, geometry, geometry.count);
  if (inputs & LevelInW) address.Add(inst, 1, 3);
  if (level) address.Add(inst, level, 0);

  const SCSource place = address.Join(), image = ImageOf(t, inst);
  const auto number = static_cast<uint32_t>(how.params.sampler);
  const SCSource sampler =
      how.indexedAccess ? Indexed(t, inst, inst->OperationInputs(), SC_INTF_SAMPLER, number, kSamplerDwords)
                        : t.inputs.Descriptor(SC_INTF_SAMPLER, number, kSamplerDwords, t.b);
  SCInst* sample = t.b.run(opcode, place, image, sampler);
  // A comparison has one result.
  const bool isSingle = inputs & Compared && !isGather;
  const uint8_t mask = isGather   ? static_cast<uint8_t>(1 << how.params.gatherComponent)
                       : isSingle ? 1
                                  : channels;
  Describe(sample, how.textureType, mask)->unorm = how.coordinates == CoordMode::Unnormalized;
  AddData(t, sample, isGather ? 15 : mask);
  if (!isGather && !isSingle) return SetResults(t, inst, sample);
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) t.SetResult(inst, c, sample, isGather ? c : 0);
}

// ---- images that a program writes ----

SCInst* Access(IRTranslator& t, const IRInst* inst, SCOpcode opcode, uint8_t channels, bool isStore) {
  const UavPayload& how = inst->Data<UavPayload>();
  if (how.resourceInRegister) t.Unsupported(inst);
  const auto uav = static_cast<uint32_t>(how.uav);
  const int32_t type = std::as_const(t.il->uavs)[uav].textureType;
  Address address(t);
  const Geometry& geometry = GeometryOf(t, inst, type);
  address.Add(inst, 2, geometry, geometry.count);
  const SCSource place = address.Join();
  const SCSource image = t.inputs.Descriptor(SC_INTF_UAV, uav, kImageDwords, t.b);
  SCInst* access =
      isStore ? t.b.run(opcode, place, t.ReadWide(inst, 1, 0, 4), image) : t.b.run(opcode, place, image);
  SCInstImage* fields = Describe(access, type, channels);
  fields->unorm = true;
  fields->glc = how.glcRequest;
  t.info->SetUavResourceUsage(uav, isStore);
  return access;
}

}  // namespace

void LoadImage(IRTranslator& t, const IRInst* inst) {
  const uint8_t channels = ChannelsOf(inst);
  if (!channels) return;
  SCInst* load = AddData(t, Access(t, inst, op::image_load, channels, false), channels);
  t.order.Reads(load, MemoryGlobal);
  SetResults(t, inst, load);
}

// All channels of the texel.
void StoreImage(IRTranslator& t, const IRInst* inst) {
  t.order.Writes(Access(t, inst, op::image_store, 15, true), MemoryGlobal);
}

namespace {

// ---- queries ----

void GetSizes(IRTranslator& t, const IRInst* inst) {
  const FetchPayload& how = inst->Data<FetchPayload>();
  const uint8_t channels = ChannelsOf(inst);
  if (!channels) return;
  Address address(t);
  address.Add(inst, 1, t.FirstPosition(inst, 1));
  const SCSource level = address.Join();
  SCInst* query = t.b.run(t.OpcodeOf(inst), level, ImageOf(t, inst));
  Describe(query, how.textureType, channels);
  SetResults(t, inst, AddData(t, query, channels));
  if (how.uavResource) t.info->SetUavResourceUsage(static_cast<uint32_t>(how.resource), false);
}

constexpr Handler kRows[] = {
    {IrFetchLoad, LoadTexel},
    {IrFetchLoadExt, LoadTexel},
    {IrGetResource, GetSizes},
    {IrFetchTextureMap, Sample},
    {IrFetchTextureMapExt, Sample},
    {IrSampleL, Sample},
    {IrSample_L_EXT, Sample},
    {IrSampleLZ, Sample},
    {IrSample_LZ_EXT, Sample},
    {IrSampleG, Sample},
    {IrSampleG_EXT, Sample},
    {IrSample_B_PD, Sample},
    {IrSample_B_EXT_PD, Sample},
    {IrSampleC_PD, Sample},
    {IrSampleC_EXT_PD, Sample},
    {IrSampleCLZ_PD, Sample},
    {IrSampleCLZ_EXT_PD, Sample},
    {IrSampleCL_PD, Sample},
    {IrSampleCL_EXT_PD, Sample},
    {IrSampleCG_PD, Sample},
    {IrSampleCG_EXT_PD, Sample},
    {IrSampleCB_PD, Sample},
    {IrSampleCB_EXT_PD, Sample},
    {IrFetch4, Sample},
    {IrFetch4Ext, Sample},
    {IrGather4_O, Sample},
    {IrGather4_O_EXT, Sample},
    {IrGather4_L, Sample},
    {IrGather4_L_EXT, Sample},
    {IrGather4_L_O, Sample},
    {IrGather4_L_O_EXT, Sample},
    {IrGather4_C_PD, Sample},
    {IrGather4_C_EXT_PD, Sample},
    {IrGather4_C_O_PD, Sample},
    {IrGather4_C_O_EXT_PD, Sample},
    {IrGather4_C_LZ_PD, Sample},
    {IrGather4_C_LZ_EXT_PD, Sample},
    {IrGather4_C_LZ_O_PD, Sample},
    {IrGather4_C_LZ_O_EXT_PD, Sample},
    {IrGather4_B_PD, Sample},
    {IrGather4_B_EXT_PD, Sample},
    {IrGather4_B_O_PD, Sample},
    {IrGather4_B_O_EXT_PD, Sample},
};

}  // namespace

const Handlers kImageHandlers = kRows;

}  // namespace ilc
