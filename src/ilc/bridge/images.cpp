// Images: what a program fetches from them, samples or not, and what their descriptors say.
#include <algorithm>
#include <vector>

#include "ilc/bridge/handlers.h"
#include "ilc/chip/usage.h"

namespace ilc {

using namespace sc;

namespace {

// Turns the program's image operations into the chip's image instructions. The handlers share one
// path: they find the channels that are wanted, gather the pieces of an address in the order of
// the registers, join them, get the descriptor and emit the instruction. Then they set its
// dimension and channel mask, and what returns a value gets result registers, which are handed
// back to the program's channels. Fetches, samples and queries take their settings from a
// FetchPayload and are found through the table at the end. Loads, stores and atomics of UAVs take
// theirs from a UavPayload, share `Access`, and are called from outside by name.
constexpr uint32_t kImageDwords = 8, kSamplerDwords = 4;

// By the texture's type: the positions of the input that hold coordinates, the last one an array's layer.
// Texel offsets are added to the first ones.
struct Geometry {
  uint8_t count;
  // Also the number of components in each derivative, as a layer has neither an offset nor a
  // gradient.
  uint8_t offsets;
  // Not always the first ones in a row: a 1d array has its layer in z, so {0, 2} skips y.
  uint8_t positions[3];
};
// The type's number is the index, so the rows have to stay in the order of those numbers.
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

const Geometry& GeometryOf(IRTranslator& t, const IRInst* inst, int32_t type) {
  // The sign is tested first, as a negative type would become a huge index in the cast.
  if (type < 0 || static_cast<size_t>(type) >= std::size(kGeometries)) t.Unsupported(inst);
  return kGeometries[type];
}

SCSource ImageDescriptor(IRTranslator& t, const IRInst* inst) {
  const FetchPayload& how = inst->Data<FetchPayload>();
  // A fetch from a UAV takes the full size whatever its type; for other resources the size depends
  // on the declared type.
  return ResourceDescriptor(t, inst, how.uavResource ? kImageDwords : t.inputs.ImageDwords(how.textureType));
}

// The pieces of an address, which the chip wants in one, two, four or eight registers.
class Address {
 public:
  explicit Address(IRTranslator& t) : t_(t) {}

  // The order of these calls is the order of the registers, so callers have to add the pieces as
  // the opcode expects them.
  void Add(const SCSource& piece) { pieces_.push_back(piece); }
  void Add(const IRInst* inst, int i, int position) { Add(t_.Read(inst, i, position)); }
  // `count` may be less than the geometry has: for a 2d array, coordinates take all 3 positions,
  // but a derivative only the first 2.
  void Add(const IRInst* inst, int i, const Geometry& geometry, uint32_t count) {
    for (uint32_t d = 0; d < count; ++d) Add(inst, i, geometry.positions[d]);
  }

  SCSource Join() {
    // A single piece needs no merge, but a move, since it may be a constant or lie in a scalar
    // register. Callers add at least one piece before they join.
    if (pieces_.size() == 1) return t_.b.vop(op::v_mov_b32, pieces_[0]);
    const auto count = static_cast<uint32_t>(pieces_.size());
    SCInst* merge = t_.b.emit(op::merge, SCREG_UNKNOWN, pieces_.data(), count);
    // The size is in bytes: three pieces make 12.
    return t_.b.add(merge, SCREG_VTEMP, static_cast<uint16_t>(4 * count));
  }

 private:
  IRTranslator& t_;
  std::vector<SCSource> pieces_;
};

// One bit for each channel that the instruction writes: x and z give 1 | 4 = 5. Other states of
// the mask don't count. With 0 the callers return before they emit anything.
uint8_t ChannelsOf(const IRInst* inst) {
  uint8_t channels = 0;
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) channels |= ChannelBit(c);
  return channels;
}

// The registers hold the channels that the mask names, without gaps.
void SetResults(IRTranslator& t, const IRInst* inst, SCInst* load) {
  // Counts registers, not channels. If x and z are written, x comes from dword 0 and z from dword
  // 1. This holds only if the instruction's dmask names the same channels.
  int dword = 0;
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) t.SetResult(inst, c, load, dword++);
}

// Gives back the image's fields, so that callers can set those that differ from one kind of access
// to another.
SCInstImage* Describe(SCInst* inst, int32_t type, uint8_t channels) {
  auto* image = inst->As<SCInstImage>();
  image->dimension = static_cast<uint32_t>(type);
  image->dmask = channels;
  return image;
}

// Loads leave out the channels that nobody wants.
SCInst* AddData(IRTranslator& t, SCInst* load, uint8_t channels, bool hasStatus = false) {
  // The status takes one more dword behind the channels: x and z with a status make 4 * (2 + 1) =
  // 12 bytes.
  t.b.add(load, SCREG_VTEMP, static_cast<uint16_t>(4 * (__builtin_popcount(channels) + hasStatus)));
  return load;
}

// The channels that `mask` names, and what else the program wants of a fetch.
SCInst* AddData(IRTranslator& t, const IRInst* inst, SCInst* load, uint8_t mask) {
  const FetchPayload& how = inst->Data<FetchPayload>();
  // Whether the chip can give 16-bit results is told by whether it has 16-bit additions.
  if (how.halfResult && !t.target.HasHwOpcode(op::v_add_f16)) t.Unsupported(inst);
  auto* image = load->As<SCInstImage>();
  image->tfe = how.fetchStatus;
  image->lwe = how.lodWarn;
  image->d16 = how.halfResult;
  // Both kinds of status share one dword, so asking for both still adds only one register.
  const bool hasStatus = how.fetchStatus || how.lodWarn;
  if (hasStatus) t.SetStatus(inst, load);
  return AddData(t, load, mask, hasStatus);
}

// ---- fetches ----

int32_t TexelOffset(const FetchPayload& how, uint32_t d) { return how.params.offset[d] / 16; }

// An image without a format has a pattern in its first two channels.
void SetWords(IRTranslator& t, const IRInst* inst, SCInst* load, const SCSource& image) {
  constexpr uint32_t kFormat = 20 | 6 << 16, kPattern[] = {0x76543210, 0xFEDCBA98};  // its bit and width
  // Takes bits 20 to 25 of the descriptor's second dword. It is read when the shader runs, as the
  // format isn't known before.
  const SCInst* format = t.b.sop(op::s_bfe_u32, image.Dword(1), kFormat);
  SCInst* hasFormat = t.b.run(op::v_cmp_u32, format, 0);
  // The condition holds if there is a format. The select below then takes the loaded channel, and
  // otherwise the pattern.
  hasFormat->cond = SCCMP_NE;
  t.b.add(hasFormat, SCREG_BOOL, 8);
  int dword = 0;
  for (int c = 0; c < 4; ++c) {
    if (inst->mask[c] != kWritten) continue;
    const SCSource channel = SCSource(load).Dword(static_cast<uint32_t>(dword));
    // The pattern goes by channel, the loaded value by register. If only y and w are written, y is
    // dword 0 but takes the second pattern, and w is dword 1.
    if (c < 2)
      t.SetResult(inst, c, t.b.vop(op::v_cndmask_b32, hasFormat, kPattern[c], channel));
    else
      t.SetResult(inst, c, load, dword);
    ++dword;
  }
}

// A texel by its coordinates, which are integers.
void LoadTexel(IRTranslator& t, const IRInst* inst) {
  const FetchPayload& how = inst->Data<FetchPayload>();
  const uint8_t channels = ChannelsOf(inst);
  if (!channels) return;
  const Geometry& geometry = GeometryOf(t, inst, how.textureType);
  Address address(t);
  for (uint32_t d = 0; d < geometry.count; ++d) {
    const SCSource coordinate = t.Read(inst, 1, geometry.positions[d]);
    // A load adds its offsets to the coordinates by itself, and an offset of 0 costs no
    // instruction. The layer of an array lies beyond `offsets` and stays as it is.
    const int32_t offset = d < geometry.offsets ? TexelOffset(how, d) : 0;
    address.Add(offset ? SCSource(t.b.vop(op::v_add_i32, offset, coordinate)) : coordinate);
  }
  const bool isPlain = inst->op() == IrFetchLoadFptr || inst->op() == IrFetchLoadFptrExt;
  if (!isPlain) address.Add(inst, 1, 3);  // the level, or the sample
  const bool hasSamples =
      how.textureType == Texture2dMultisampled || how.textureType == Texture2dArrayMultisampled;
  const SCSource place = address.Join();
  const SCSource image = ImageDescriptor(t, inst);
  // With samples, the last piece of the address is the sample's number. An opcode that takes a
  // level would read it as one, so the plain load is used.
  SCInst* load = t.b.run(hasSamples ? op::image_load : t.OpcodeOf(inst), place, image);
  // Integer coordinates count texels and must not be scaled by the image's size.
  Describe(load, how.textureType, channels)->unorm = true;
  AddData(t, inst, load, channels);
  // Runs after AddData, because the results refer to registers that it adds.
  isPlain ? SetWords(t, inst, load, image) : SetResults(t, inst, load);
}

// ---- samples ----

// What a sample reads besides the coordinates: an input of its own each, in this order, or the coordinates'
// w.
enum : uint8_t { Bias = 1, Level = 2, Compared = 4, Gradients = 8, Offsets = 16, LevelInW = 32 };

// The answer decides which inputs `Sample` reads and at which number it finds them, so a new
// operation with further inputs needs a case here.
uint8_t InputsOf(Op op) {
  switch (op) {
    case IrSampleL:
    case IrSample_L_EXT:
    case IrGather4_L:
    case IrGather4_L_EXT:
      // No input of its own: the level lies in the fourth position of the coordinates.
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
      // Forms that read level 0 are here too, as their opcode says the level and the address has
      // no piece for it.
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
      // Coordinates alone, as for plain samples, those of level 0 and the query for a level.
      return 0;
  }
}

struct Form {
  SCOpcode from, to;
};

SCOpcode Convert(IRTranslator& t, const IRInst* inst, SCOpcode opcode, const Form* forms, size_t count) {
  const Form* form = std::find_if(forms, forms + count, [=](const Form& f) { return f.from == opcode; });
  // An opcode without a row goes to `Supported` as op::none, together with the instruction it came
  // from.
  return t.Supported(form == forms + count ? op::none : form->to, inst);
}

// With texel offsets.
constexpr Form kOffsetForms[] = {
#define FORM(name) \
  { op::image_##name, op::image_##name##_o }
    FORM(sample),        FORM(sample_b),      FORM(sample_l),    FORM(sample_lz),    FORM(sample_d),
    FORM(sample_c),      FORM(sample_c_b),    FORM(sample_c_l),  FORM(sample_c_lz),  FORM(sample_c_d),
    FORM(gather4),       FORM(gather4_l),     FORM(gather4_lz),  FORM(gather4_b),    FORM(gather4_c),
    FORM(gather4_c_lz),  FORM(sample_cl),     FORM(sample_b_cl), FORM(sample_d_cl),  FORM(sample_c_cl),
    FORM(sample_c_b_cl), FORM(sample_c_d_cl), FORM(gather4_cl),  FORM(gather4_b_cl), FORM(gather4_c_cl),
#undef FORM
};
// Gathers that read level 0, not the one that a quad's derivatives ask for.
constexpr Form kFirstLevelForms[] = {
    {op::image_gather4, op::image_gather4_lz},
    {op::image_gather4_c, op::image_gather4_c_lz},
    {op::image_gather4_o, op::image_gather4_lz_o},
    {op::image_gather4_c_o, op::image_gather4_c_lz_o},
};

// That take no level below a given one. Those that name their level have none.
constexpr Form kClampForms[] = {
#define FORM(name) \
  { op::image_##name, op::image_##name##_cl }
    FORM(gather4),  FORM(gather4_b),  FORM(gather4_c), FORM(sample),     FORM(sample_b),
    FORM(sample_c), FORM(sample_c_b), FORM(sample_d),  FORM(sample_c_d),
#undef FORM
#define FORM(name) \
  { op::image_##name##_o, op::image_##name##_cl_o }
    FORM(gather4),  FORM(gather4_b),  FORM(gather4_c),
#undef FORM
};
SCOpcode FindClampForm(SCOpcode opcode) {
  for (const Form& form : kClampForms)
    if (form.from == opcode) return form.to;
  // Unlike `Convert`, this gives back the opcode itself if there is no such form. `Sample`
  // compares the two to learn whether it can clamp.
  return opcode;
}

// The same for all lanes, or each lane's own: six bits for each dimension.
SCSource PackOffsets(IRTranslator& t, const IRInst* inst, int input) {
  // The mask keeps the sign bits of a negative offset out of the next dimension's byte. Offsets of
  // -1, 2 and 0 give 63 | 2 << 8 = 575.
  SCSource packed = t.b.vop(op::v_and_b32, 63, t.Read(inst, input, 0));
  for (uint32_t d = 1; d < 3; ++d) {
    const SCSource offset = t.b.vop(op::v_and_b32, 63, t.Read(inst, input, static_cast<int>(d)));
    // Each dimension starts at a byte of its own, though it fills only six bits.
    const SCSource shifted = t.b.vop(op::v_lshl_b32, offset, 8 * d);
    packed = t.b.vop(op::v_or_b32, packed, shifted);
  }
  return packed;
}

// The sampler, without anisotropy where the image has a single level.
SCSource SamplerFor(IRTranslator& t, const SCSource& image, const SCSource& sampler) {
  constexpr uint32_t kLevels = 12 | 8 << 16, kAnisotropy = 7 << 9;
  // Takes 8 bits from bit 12 of the image's fourth dword; they are 0 if there is only the first
  // level.
  const SCInst* levels = t.b.sop(op::s_bfe_u32, image.Dword(3), kLevels);
  // Clears bits 9 to 11 and keeps the rest of the dword.
  const SCInst* plain = t.b.sop(op::s_and_b32, sampler.Dword(0), ~kAnisotropy);
  // Chosen when the shader runs, since both descriptors are known only then: the cleared dword if
  // the levels are 0, the sampler's own otherwise. The other three dwords pass unchanged.
  SCInst* first = t.b.sop(op::s_cmpsel_u32, levels, 0, plain, sampler.Dword(0));
  first->cond = SCCMP_EQ;
  return t.b.merge(SCREG_STEMP, {first, sampler.Dword(1), sampler.Dword(2), sampler.Dword(3)});
}

void Sample(IRTranslator& t, const IRInst* inst) {
  const FetchPayload& how = inst->Data<FetchPayload>();
  uint8_t channels = ChannelsOf(inst);
  if (!channels) return;
  const Geometry& geometry = GeometryOf(t, inst, how.textureType);
  const uint8_t inputs = InputsOf(inst->op());
  SCOpcode opcode = t.OpcodeOf(inst);
  // Asked before the opcode is exchanged for one of its variants; it decides below on the channel
  // mask and on where the results lie.
  const bool isGather = SCOpcodeInfoTable::Get(opcode).flags & SCOP_GATHER4;
  // If the opcode has no such form, the wish for a clamp is dropped and no piece is added for it.
  const bool clampsLevel = how.lodClamp && FindClampForm(opcode) != opcode;
  if (clampsLevel) opcode = FindClampForm(opcode);
  // The forms are chosen one on top of the other: first clamp or level 0, then constant offsets.
  // So image_gather4 may become image_gather4_lz here and image_gather4_lz_o below.
  if (isGather && !how.params.gatherUsesLod && !clampsLevel)
    for (const Form& form : kFirstLevelForms)
      if (form.from == opcode) {
        opcode = form.to;
        break;
      }

  Address address(t);
  uint32_t offsets = 0;
  // One byte for each dimension: offsets of -1 and 2 give 255 | 2 << 8 = 767. The cast and the
  // mask keep a negative offset within its byte.
  for (uint32_t d = 0; d < 3; ++d) offsets |= (static_cast<uint32_t>(TexelOffset(how, d)) & 255) << 8 * d;
  if (inputs & Offsets) {
    // Offsets are the last input before the two indices that an indexed access has at its end.
    // With coordinates, a compared value, offsets and two indices there are 5 inputs, and 5 - 2 =
    // 3 is the right one.
    address.Add(PackOffsets(t, inst, inst->OperationInputs() - (how.indexedAccess ? 2 : 0)));
  } else if (offsets) {
    address.Add(offsets);
    // A constant offset needs the opcode's offset form, or the chip would take the first piece for
    // something else.
    opcode = Convert(t, inst, opcode, kOffsetForms, std::size(kOffsetForms));
  }
  // Input 1 holds the coordinates. From here on, the order of the lines is that of the address:
  // offsets, bias, compared value, derivatives, coordinates, level or clamp.
  int next = 2;
  if (inputs & Bias) address.Add(inst, next++, 0);
  // The program gives the level before the compared value, but the chip wants it behind the
  // coordinates. So its number is only kept here; 0 means none, as inputs count from 1.
  const int level = inputs & Level ? next++ : 0;
  if (inputs & Compared) address.Add(inst, next++, 0);
  // Two inputs, one for each direction on the screen. A 3d image adds 3 + 3 pieces, a 2d array 2 +
  // 2.
  for (int i = 0; inputs & Gradients && i < 2; ++i) address.Add(inst, next++, geometry, geometry.offsets);
  address.Add(inst, 1, geometry, geometry.count);
  if (inputs & LevelInW) address.Add(inst, 1, 3);
  if (level) address.Add(inst, level, 0);
  // The lowest level allowed comes from w, too.
  if (clampsLevel) address.Add(inst, 1, 3);

  const SCSource place = address.Join(), image = ImageDescriptor(t, inst);
  const auto number = static_cast<uint32_t>(how.params.sampler);
  // The sampler's index is the last input of an indexed access.
  SCSource sampler = how.indexedAccess
                         ? ChosenDescriptor(t, inst, inst->OperationInputs(),
                                            {SC_INTF_SAMPLER, number, how.wideResource}, kSamplerDwords)
                         : t.inputs.Descriptor(SC_INTF_SAMPLER, number, kSamplerDwords, t.b);
  // Needs the image's descriptor, which is why the sampler comes second.
  if (t.compiler->OptFlagIsOn(SCFLAG_PLAIN_SINGLE_LEVELS)) sampler = SamplerFor(t, image, sampler);
  SCInst* sample = t.b.run(opcode, place, image, sampler);
  // A comparison has one result.
  const bool isSingle = inputs & Compared && !isGather;
  // For a gather, the mask names the one component to read from four texels, not the results:
  // component 1 gives mask 2, and still four registers are added below.
  const uint8_t mask = isGather ? ChannelBit(how.params.gatherComponent) : isSingle ? 1 : channels;
  Describe(sample, how.textureType, mask)->unorm = how.coordinates == CoordMode::Unnormalized;
  AddData(t, inst, sample, isGather ? 15 : mask);
  if (!isGather && !isSingle) return SetResults(t, inst, sample);
  // A gather fills all four registers, so channel c is dword c, without the closing of gaps in
  // SetResults. A comparison gives its one value to each channel that is written.
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) t.SetResult(inst, c, sample, isGather ? c : 0);
}

// ---- images that a program writes ----

// What it stores comes from `data`, if there is any.
SCInst* Access(IRTranslator& t, const IRInst* inst, SCOpcode opcode, uint8_t channels,
               const SCSource* data = nullptr) {
  const UavPayload& how = inst->Data<UavPayload>();
  const auto uav = static_cast<uint32_t>(how.uav);
  // The type comes from the UAV's declaration, as the payload only gives its number.
  const uav_info& declared = t.il->uavs.Get(uav);
  Address address(t);
  const Geometry& geometry = GeometryOf(t, inst, declared.textureType);
  address.Add(inst, 2, geometry, geometry.count);
  // Behind the coordinates, where the opcodes with a level expect it. `atLevel` also chooses the
  // callers' opcode, and the two have to agree.
  if (how.atLevel) address.Add(inst, 2, 3);
  const SCSource place = address.Join();
  const SCSource image = UavDescriptor(t, inst, kImageDwords);
  SCInst* access = data ? t.b.run(opcode, place, *data, image) : t.b.run(opcode, place, image);
  SCInstImage* fields = Describe(access, declared.textureType, channels);
  fields->unorm = true;
  fields->glc = how.glcRequest;
  // Whatever brings data counts as a write, atomics included.
  MarkUavUsed(t, how, data != nullptr);
  return access;
}

}  // namespace

void LoadImage(IRTranslator& t, const IRInst* inst) {
  const uint8_t channels = ChannelsOf(inst);
  if (!channels) return;
  const UavPayload& how = inst->Data<UavPayload>();
  const bool hasStatus = how.fetchStatus;
  SCInst* load = AddData(t, Access(t, inst, how.atLevel ? op::image_load_mip : op::image_load, channels),
                         channels, hasStatus);
  // Has to agree with the size given above: the extra register is there only if the instruction
  // returns a status.
  load->As<SCInstImage>()->tfe = hasStatus;
  if (hasStatus) t.SetStatus(inst, load);
  // Recorded as a read of global memory, the counterpart of the writes that stores and atomics
  // record.
  t.order.Reads(load, MemoryGlobal);
  SetResults(t, inst, load);
}

// The channels of the texel that are written lie side by side.
void StoreImage(IRTranslator& t, const IRInst* inst) {
  const uint8_t channels = ChannelsOf(inst);
  if (!channels) return;
  SCSource pieces[4] = {0, 0, 0, 0};
  uint32_t count = 0;
  for (int c = 0; c < 4; ++c)
    if (channels >> c & 1) pieces[count++] = t.Read(inst, 1, c);
  SCInst* all = t.b.emit(op::merge, SCREG_UNKNOWN, pieces, count);
  const SCSource texel = t.b.add(all, SCREG_VTEMP, static_cast<uint16_t>(4 * count));
  const bool atLevel = inst->Data<UavPayload>().atLevel;
  SCInst* store = Access(t, inst, atLevel ? op::image_store_mip : op::image_store, channels, &texel);
  // Adds to what the payload asked for in `Access`, and never clears it.
  store->As<SCInstImage>()->glc |= t.compiler->OptFlagIsOn(SCFLAG_COHERENT_SMALL_STORES);
  t.order.Writes(store, MemoryGlobal);
}

// Of texels that have one channel of 32 bits.
void AtomicImage(IRTranslator& t, const IRInst* inst, bool returnsOld) {
  // The operation's row names the instruction for buffers; this finds the one for images that does
  // the same.
  constexpr Form kForms[] = {
#define FORM(name) {op::buffer_atomic_##name, op::image_atomic_##name}
      FORM(add), FORM(sub), FORM(rsub), FORM(smin), FORM(smax),    FORM(umin), FORM(umax),
      FORM(and), FORM(or),  FORM(xor),  FORM(swap), FORM(cmpswap), FORM(inc),  FORM(dec),
#undef FORM
  };
  // Values of 64 bits are refused before an opcode is looked for.
  if (inst->Data<UavPayload>().wide) t.Unsupported(inst);
  const SCOpcode opcode = Convert(t, inst, t.OpcodeOf(inst), kForms, std::size(kForms));
  // The new value comes first, then the one to compare with.
  const int dwords = inst->op() == IrUavCmpSt ? 2 : 1;
  const SCSource data = t.ReadWide(inst, 1, t.FirstPosition(inst, 1), dwords);
  // Here the mask covers the dwords of data, not channels of the texel: 3 for the pair of a
  // compare, 1 otherwise.
  SCInst* atomic = Access(t, inst, opcode, dwords == 2 ? 3 : 1, &data);
  t.order.Writes(atomic, MemoryGlobal);
  // Without a use for the old value, the instruction gets no result register.
  if (!returnsOld) return;
  // One dword is enough even for a compare, since only the texel's old value comes back. Each
  // written channel gets it.
  t.b.add(atomic, SCREG_VTEMP, 4);
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] == kWritten) t.SetResult(inst, c, atomic);
}

namespace {

// ---- queries ----

void GetSizes(IRTranslator& t, const IRInst* inst) {
  const FetchPayload& how = inst->Data<FetchPayload>();
  const uint8_t channels = ChannelsOf(inst);
  if (!channels) return;
  Address address(t);
  // The address is just the level whose size is asked for. `Join` moves it into a vector register.
  address.Add(inst, 1, t.FirstPosition(inst, 1));
  const SCSource level = address.Join();
  SCInst* query = t.b.run(t.OpcodeOf(inst), level, ImageDescriptor(t, inst));
  // The mask picks which of the sizes come back, and they are packed like the channels of a load.
  Describe(query, how.textureType, channels);
  SetResults(t, inst, AddData(t, query, channels));
  MarkUavAsked(t, how);
}

// Operations that differ only in their inputs share a handler, which looks at the operation again.
// One with further inputs needs its row here and its case in `InputsOf`.
constexpr Handler kRows[] = {
    {IrFetchLoad, LoadTexel},
    {IrFetchLoadExt, LoadTexel},
    {IrFetchLoadFptr, LoadTexel},
    {IrFetchLoadFptrExt, LoadTexel},
    {IrFetchMultiSample, LoadTexel},
    {IrGetDX101LOD, Sample},
    {IrGetResource, GetSizes},
    {IrGetResourceEXT, GetSizes},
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

// Keeps a pointer to the rows and their number, not a copy, so the table has to live as long as
// the program.
const Handlers kImageHandlers = kRows;

}  // namespace ilc
