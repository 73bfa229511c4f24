// Images and samplers: reads, writes, atomic operations and queries.
#include "sc/brig/handlers.h"
#include "support/bytes.h"

namespace sc {

using namespace HSAIL_ASM;

// ---- geometries ----

namespace {

// Translates HSAIL's instructions for images and samplers: sampled reads, plain loads and stores,
// atomics, and queries. PlaceOf finds an object, either as a register with its address or as a
// fixed place in memory. Accesses then take the descriptor or that address, join the coordinates
// into one operand, emit an instruction for images or, with geometry 1DB, for buffers where there
// is one, and set its fields and memory tokens afterwards. Queries load one dword of the object
// and use it whole, cut a field out of it or translate that field. The layout constants must agree
// with the objects that the runtime writes.
struct Geometry {
  uint8_t dimension;  // SCInstImage::dimension
  uint8_t coordinates;
  bool isArray;  // the last coordinate is an index
};

// In the order of BrigImageGeometry.
constexpr Geometry kGeometries[] = {
    {1, 1, false},  // 1d
    {2, 2, false},  // 2d
    {3, 3, false},  // 3d
    {8, 2, true},   // 1da
    {7, 1, false},  // 1db: a buffer
    {9, 3, true},   // 2da
};

const Geometry& GeometryOf(BrigTranslator& t, uint32_t geometry) {
  // Relies on Fail not to return, since the index below would be out of range. Geometries past the
  // six of the table, such as those of depth images, end here.
  if (geometry >= std::size(kGeometries)) t.Fail(SCERR_BAD_PROGRAM, "An image has an unknown geometry");
  return kGeometries[geometry];
}

// ---- image and sampler objects ----

// A field of the dwords of an object, which begin with the hardware's descriptor.
struct ObjectField {
  uint32_t dword;
  uint32_t firstBit;
  uint32_t bits;
};
// With one taken off, 14 bits hold sizes from 1 to 16384, and 13 bits sizes up to 8192.
constexpr ObjectField kWidthLessOne = {2, 0, 14};
constexpr ObjectField kHeightLessOne = {2, 14, 14};
constexpr ObjectField kDepthLessOne = {4, 0, 13};
// The highest index of a layer, so adding one, as for a size, gives the number of layers.
constexpr ObjectField kLastLayer = {5, 13, 13};
// These three dwords follow the descriptor of 32 bytes, which fills dwords 0 to 7. They must be
// read from the object itself, since a loaded descriptor ends before them.
constexpr uint32_t kChannelType = 8;
constexpr uint32_t kChannelOrder = 9;
constexpr uint32_t kWidth = 10;
// From here on the dwords are those of a sampler, so their numbers may repeat those of the image
// fields above.
constexpr ObjectField kIsUnnormalized = {0, 15, 1};
constexpr ObjectField kFilter = {2, 20, 2};
constexpr uint32_t kBoundaryBits = 3;  // in dword 0, for x, y and z

constexpr uint32_t kImageDescriptor = 32;  // in bytes
constexpr uint32_t kBufferDescriptor = 16;
constexpr uint32_t kSamplerDescriptor = 16;

// An object is known by a register with its address, which lanes may not share, or by its place in memory.
struct ObjectPlace {
  // One of the two counts: `addr` has a meaning only while `handle` is none.
  AnyOperand handle;
  Addr addr;
};

// Arguments of calls hold addresses.
AnyOperand GenHandleOfArgument(BrigTranslator& t, const Addr& addr) {
  constexpr uint32_t kSize = 8;
  // The whole address has to lie inside the variable. In one of 8 bytes only offset 0 passes.
  if (!kcl::fits(addr.offset, kSize, addr.base->size))
    t.Fail(SCERR_BAD_PROGRAM, "An image or sampler lies outside of its variable");
  return t.GenMov(VTemp(kSize), AnyOperand(addr.base).Piece(static_cast<uint32_t>(addr.offset), kSize));
}

ObjectPlace PlaceOf(BrigTranslator& t, Inst inst, uint32_t i) {
  const OperandAddress operand = inst.operand(i);
  // An operand that isn't an address is a register that already holds the handle.
  if (!operand) return {t.GenBrigOperand(inst, i), {}};
  const Addr addr = t.DecomposeAddrOperand(inst, i);
  if (addr.memKind == ADDR_ARG) return {GenHandleOfArgument(t, addr), {}};
  // The runtime places the objects themselves in global memory, unless variables hold addresses.
  const bool holdsAddress = t.GetTypeSize(operand.symbol().type()) == 8 || (addr.spaces & ~SPACE_GLOBAL) != 0;
  // One more load gets the object's address out of the variable.
  if (holdsAddress) return {t.GenLoad(VTemp(8), BRIG_TYPE_B64, addr), {}};
  if (!addr.base && addr.offset % 4 != 0) t.Fail(SCERR_BAD_PROGRAM, "An image or sampler isn't aligned");
  // Without a base the place is a constant that all lanes share, so scalar loads can read from it.
  // With a base it may differ between lanes, and the address goes into a vector register instead.
  if (!addr.base) return {{}, t.UniformAddr(addr)};
  return {t.GenMovTruncate(VTemp(8), t.GenAddrValue(t.PerLaneAddr(addr))), {}};
}

// The address must be the same for all lanes, as s_load_dword is a scalar load. The size is in
// bytes and also sets the width of the result: 32 loads eight dwords at once.
SCInst* GenStaticDataLoad(BrigTranslator& t, uint32_t size, Addr addr, uint32_t offset) {
  addr.offset += offset;
  return t.GenMemoryOp(op::s_load_dword, STemp(size), addr, {});
}

// The descriptor in scalar registers, or the object's address, from which the instruction gets it later.
AnyOperand GenDescriptor(BrigTranslator& t, Inst inst, uint32_t i, uint32_t size) {
  const ObjectPlace place = PlaceOf(t, inst, i);
  if (!place.handle.IsNone()) return place.handle;
  return GenStaticDataLoad(t, size, place.addr, 0);
}

AnyOperand GenImageDescriptor(BrigTranslator& t, Inst inst, uint32_t i, uint32_t geometry) {
  // A buffer's descriptor has half the size of an image's, so the geometry must be known before
  // the load.
  return GenDescriptor(t, inst, i, geometry == BRIG_GEOMETRY_1DB ? kBufferDescriptor : kImageDescriptor);
}

AnyOperand GenSamplerDescriptor(BrigTranslator& t, Inst inst, uint32_t i) {
  return GenDescriptor(t, inst, i, kSamplerDescriptor);
}

// A dword of an object of which there is the descriptor or the address.
AnyOperand LoadResourceDword(BrigTranslator& t, const AnyOperand& object, uint32_t dword) {
  // An address has 8 bytes and a descriptor 16 or 32, so the size tells them apart. From a
  // descriptor only the dwords that it contains can be asked for.
  if (object.size() > 8) return object.Dword(dword);
  return t.GenLoad(VTemp(4), BRIG_TYPE_B32, t.GlobalAddr(object, 4 * dword));
}

// Serves the queries. It goes back to the object instead of loading a descriptor, so it also
// reaches the dwords behind that, such as kWidth.
AnyOperand LoadResourceDword(BrigTranslator& t, Inst inst, uint32_t i, uint32_t dword) {
  const ObjectPlace place = PlaceOf(t, inst, i);
  if (!place.handle.IsNone()) return LoadResourceDword(t, place.handle, dword);
  return GenStaticDataLoad(t, 4, place.addr, 4 * dword);
}

SCInst* ExtractField(BrigTranslator& t, const AnyOperand& dword, const ObjectField& field) {
  return t.GenBFExtract32(false, dword, field.firstBit, field.bits);
}

// The object stores sizes less one.
SCInst* GenSize(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& dword, const ObjectField& field) {
  return t.GenOpWithCarry(dst, op::v_add_i32, op::v_addc_u32, ExtractField(t, dword, field), 1);
}

// ---- queries ----

template <uint32_t dword>
void QueryDword(BrigTranslator& t, InstSourceType inst) {
  const AnyOperand value = LoadResourceDword(t, inst, 1, dword);
  t.GenMov(t.GenBrigOperand(inst, 0), value);
}

// The field is a template argument, so that each query becomes a function of its own which a row
// can name.
template <const ObjectField& field>
void QueryField(BrigTranslator& t, InstSourceType inst) {
  SCInst* value = ExtractField(t, LoadResourceDword(t, inst, 1, field.dword), field);
  t.GenMov(t.GenBrigOperand(inst, 0), value);
}

template <const ObjectField& field>
void QuerySize(BrigTranslator& t, InstSourceType inst) {
  const AnyOperand dword = LoadResourceDword(t, inst, 1, field.dword);
  GenSize(t, t.GenBrigOperand(inst, 0), dword, field);
}

// Packs a small table into one constant, three bits for each hardware mode, so that a lookup needs
// no memory. The entry for mode 2, BRIG_BOUNDARY_CLAMP, lies in bits 6 to 8. Eight entries take 24
// bits, and each value must stay below 8 or it would run into its neighbour.
constexpr uint32_t PackBoundaries() {
  // By the hardware's addressing mode. HSAIL has no word for two of them.
  constexpr BrigSamplerBoundaryMode kModes[] = {
      BRIG_BOUNDARY_WRAP,      BRIG_BOUNDARY_MIRROR,    BRIG_BOUNDARY_CLAMP,  BRIG_BOUNDARY_MIRRORONCE,
      BRIG_BOUNDARY_UNDEFINED, BRIG_BOUNDARY_UNDEFINED, BRIG_BOUNDARY_BORDER, BRIG_BOUNDARY_UNDEFINED};
  uint32_t packed = 0;
  for (uint32_t i = 0; i < std::size(kModes); ++i) packed |= uint32_t{kModes[i]} << kBoundaryBits * i;
  return packed;
}

void QuerySamplerBoundary(BrigTranslator& t, InstSourceType inst) {
  constexpr uint32_t kBoundaries = PackBoundaries();
  // The coordinate has to be a constant, as the position of the field is settled during
  // translation.
  const uint64_t coordinate = t.GetImmediate(inst, 2);
  // x, y and z have their modes at bits 0, 3 and 6. Any other number reads the mode of x.
  const uint32_t firstBit = coordinate <= 2 ? kBoundaryBits * static_cast<uint32_t>(coordinate) : 0;
  const AnyOperand dword = LoadResourceDword(t, inst, 1, 0);
  const AnyOperand mode = t.GenBFExtract32(false, dword, firstBit, kBoundaryBits);
  const AnyOperand dst = t.GenBrigOperand(inst, 0);
  // The mode is in a scalar register if the sampler lies at a fixed place, and then the lookup can
  // stay scalar up to the final move. Mode 2 gives a shift of 6, and the mask 7 keeps just that
  // entry.
  if (mode.IsScalar()) {
    SCInst* place = t.GenOp(STemp(4), op::s_mul_i32, mode, kBoundaryBits);
    SCInst* boundary = t.GenOp(STemp(4), op::s_lshr_b32, kBoundaries, place);
    t.GenMov(dst, t.GenOp(STemp(4), op::s_and_b32, boundary, (1 << kBoundaryBits) - 1));
  } else {
    // The same lookup for each lane by itself, where one instruction shifts and masks.
    SCInst* place = t.GenOp(op::v_mul_lo_i32, mode, kBoundaryBits);
    t.GenOp(dst, op::v_bfe_u32, kBoundaries, place, kBoundaryBits);
  }
}

}  // namespace

// ---- coordinates ----

namespace {

// The chip takes one, two or four coordinates.
AnyOperand GenJoinImageCoordinates(BrigTranslator& t, AnyOperand (&coords)[4], uint32_t count,
                                   uint32_t type) {
  // A zero fills the fourth place. `count` is a copy, so the caller's number stays 3, while its
  // array does get the zero.
  if (count == 3) coords[count++] = 0;
  return t.GenJoinOperands(coords, count, type);
}

// The texel's corner. `normalized` is a constant or a condition.
AnyOperand TruncateCoordinate(BrigTranslator& t, const AnyOperand& x, const AnyOperand& size,
                              const AnyOperand& normalized) {
  // Without normalization a coordinate counts texels already, so the size isn't needed.
  if (normalized.IsImmed(0)) return t.GenOp(op::v_floor_f32, x);
  AnyOperand scale = size.IsImmed() ? AnyOperand(static_cast<float>(size.immed()))
                                    : AnyOperand(t.GenOp(op::v_cvt_f32_u32, size));
  // If only the running program knows, lanes with an unnormalized sampler get a scale of 1, for
  // which the formula below comes down to a plain floor.
  if (!normalized.IsImmed()) scale = t.GenOp(op::v_cndmask_b32, normalized, 1.0f, scale);
  SCInst* texel = t.GenOp(op::v_rcp_f32, scale);
  // With a size of 4, 0.3 becomes 1.2, then 1, and times 1/4 it is 0.25, the corner of the second
  // texel.
  SCInst* corner = t.GenOp(op::v_floor_f32, t.GenOp(op::v_mul_f32, x, scale));
  return t.GenOp(op::v_mul_f32, corner, texel);
}

struct SamplerConditions {
  AnyOperand normalized;
  AnyOperand linear;  // none when the filter is known to be another
};

SamplerConditions GetSamplerConditions(BrigTranslator& t, const AnyOperand& sampler,
                                       DirectiveSamplerInit init) {
  // With a known initializer the first condition is a constant. The second can stay none because
  // the caller has already returned for a linear filter.
  if (init) return {init.modifier().isUnnormalized() ? 0 : 1, {}};
  const auto fieldIs = [&](const ObjectField& field, uint32_t value) {
    SCInst* now = ExtractField(t, LoadResourceDword(t, sampler, field.dword), field);
    return t.GenOp(op::v_cmp_u32, value, now, SCCMP_EQ);
  };
  SCInst* normalized = fieldIs(kIsUnnormalized, 0);
  return {normalized, fieldIs(kFilter, BRIG_FILTER_LINEAR)};
}

// An initializer sets all three sizes. Otherwise just the first `count` are generated and the
// others stay none, so the caller mustn't read past its count.
void GetImageSizes(BrigTranslator& t, AnyOperand (&sizes)[3], uint32_t count, const AnyOperand& image,
                   DirectiveImageInit init) {
  if (init) {
    sizes[0] = init.width();
    sizes[1] = init.height();
    sizes[2] = init.depth();
    return;
  }
  constexpr ObjectField kFields[] = {kWidthLessOne, kHeightLessOne, kDepthLessOne};
  for (uint32_t i = 0; i < count; ++i)
    sizes[i] = GenSize(t, VTemp(4), LoadResourceDword(t, image, kFields[i].dword), kFields[i]);
}

// What a readonly variable is known to hold.
template <class Init>
Init InitOf(Inst inst, uint32_t i) {
  const OperandAddress address = inst.operand(i);
  const DirectiveVariable symbol = address ? address.symbol() : DirectiveVariable();
  // Only a readonly variable is sure to keep its initial value while the program runs. In other
  // cases the empty Init tests as false, and the callers fall back on reading the object.
  return symbol && symbol.segment() == BRIG_SEGMENT_READONLY ? symbol.init<Init>() : Init();
}

// The chip rounds coordinates before it looks for the nearest texel. Those that lie on a texel's corner stay
// with it.
void AdjustImageFloatCoords(BrigTranslator& t, InstImage inst, AnyOperand (&coords)[4],
                            const AnyOperand& image, const AnyOperand& sampler) {
  BrigDenormScope flush(t, DENORM_FLUSH_FLUSH);
  const Geometry& geometry = GeometryOf(t, inst.geometry());
  uint32_t count = geometry.coordinates;
  // The layer is the last coordinate. It is rounded to a whole index and then left out of the
  // count, so it is neither scaled nor truncated: for 2da, coords[2] is rounded here and the loop
  // below handles coords[0] and coords[1].
  if (geometry.isArray) {
    --count;
    coords[count] = t.GenOp(op::v_rndne_f32, coords[count]);
  }
  const auto samplerInit = InitOf<DirectiveSamplerInit>(inst, 2);
  // A linear filter needs the exact position between texels. The return comes after the layer's
  // rounding, which such a filter needs as well.
  if (samplerInit && samplerInit.modifier().filter() == BRIG_FILTER_LINEAR) return;
  const SamplerConditions conditions = GetSamplerConditions(t, sampler, samplerInit);
  AnyOperand sizes[3];
  GetImageSizes(t, sizes, count, image, InitOf<DirectiveImageInit>(inst, 1));
  for (uint32_t i = 0; i < count; ++i) {
    const AnyOperand onTexel = TruncateCoordinate(t, coords[i], sizes[i], conditions.normalized);
    // If the filter isn't known beforehand, both coordinates are there and the condition picks:
    // the original for a linear filter, the corner for others.
    coords[i] = conditions.linear.IsNone()
                    ? onTexel
                    : AnyOperand(t.GenOp(op::v_cndmask_b32, conditions.linear, onTexel, coords[i]));
  }
}

}  // namespace

// ---- accesses ----

namespace {

// One bit for each dword: 4 bytes give 0x1, and 16 bytes give 0xf.
uint8_t ComponentsOf(uint32_t bytes) { return static_cast<uint8_t>((1u << bytes / 4) - 1); }

// Buffers are accessed by the index of an element.
void SetAccessFields(BrigTranslator& t, SCInst* inst, uint32_t geometry, uint32_t dataSize) {
  if (auto* buffer = inst->As<SCInstMemBuf>()) {
    buffer->idxen = true;
    buffer->offen = false;
  } else {
    auto* image = inst->As<SCInstImage>();
    image->dmask = ComponentsOf(dataSize);
    image->dimension = GeometryOf(t, geometry).dimension;
    // For image_sample the sampler says whether coordinates are normalized. The other instructions
    // address texels by their number.
    image->unorm = !inst->Is(op::image_sample);
  }
}

// What glc means depends on the instruction: an atomic returns the old value with it, while for a
// store it is a matter of coherence.
void SetGlc(SCInst* inst) {
  if (auto* buffer = inst->As<SCInstMemBuf>())
    buffer->glc = true;
  else
    inst->As<SCInstImage>()->glc = true;
}

AnyOperand GenAddress(BrigTranslator& t, Inst inst, uint32_t i, uint32_t type) {
  AnyOperand coords[4];
  const uint32_t count = t.GenBrigVecOperand(coords, inst, i);
  return GenJoinImageCoordinates(t, coords, count, type);
}

// The last source of a buffer's instructions, which images lack.
AnyOperand BufferOffset(bool isBuffer) { return isBuffer ? AnyOperand(0) : AnyOperand(); }

// The common end of sampled reads and loads. The load must already have its destination, whose
// size gives the components to fetch and the number of dwords to hand out to `dsts`. As a read it
// names global memory in just one of its two sets of spaces, where stores and atomics name it in
// both.
void SplitTexel(BrigTranslator& t, InstImage inst, SCInst* load, const AnyOperand* dsts) {
  const uint32_t size = load->Dst()->size;
  SetAccessFields(t, load, inst.geometry(), size);
  t.AddMemoryTokens(load, 0, SPACE_GLOBAL);
  t.GenSplitOperand(dsts, size / 4, 0, load, inst.type());
}

void ReadImage(BrigTranslator& t, InstImage inst) {
  // Sampling is for images alone. Elements of a buffer are read through ldimage.
  if (inst.geometry() == BRIG_GEOMETRY_1DB) return t.Unsupported(inst);
  const AnyOperand image = GenImageDescriptor(t, inst, 1, inst.geometry());
  const AnyOperand sampler = GenSamplerDescriptor(t, inst, 2);
  AnyOperand coords[4];
  const uint32_t count = t.GenBrigVecOperand(coords, inst, 3);
  // Whole numbers name their texel exactly, so they need only the conversion to the floats that
  // image_sample takes, not the adjustment.
  if (inst.coordType() == BRIG_TYPE_S32)
    for (uint32_t i = 0; i < count; ++i) coords[i] = t.GenOp(VTemp(4), op::v_cvt_f32_i32, coords[i]);
  else
    AdjustImageFloatCoords(t, inst, coords, image, sampler);
  const AnyOperand address = GenJoinImageCoordinates(t, coords, count, BRIG_TYPE_F32);

  AnyOperand dsts[4];
  const uint32_t size = 4 * t.GenBrigVecOperand(dsts, inst, 0);
  SplitTexel(t, inst, t.GenOp(VTemp(size), op::image_sample, address, image, sampler), dsts);
}

void LoadImage(BrigTranslator& t, InstImage inst) {
  const AnyOperand image = GenImageDescriptor(t, inst, 1, inst.geometry());
  // Without a sampler the coordinates are numbers of texels and go to the chip as they are.
  const AnyOperand address = GenAddress(t, inst, 2, inst.coordType());
  AnyOperand dsts[4];
  const uint32_t size = 4 * t.GenBrigVecOperand(dsts, inst, 0);
  const bool isBuffer = inst.geometry() == BRIG_GEOMETRY_1DB;
  const SCOpcode opcode = isBuffer ? op::buffer_load_format_xyzw : op::image_load;
  SplitTexel(t, inst, t.GenOp(VTemp(size), opcode, address, image, BufferOffset(isBuffer)), dsts);
}

void StoreImage(BrigTranslator& t, InstImage inst) {
  AnyOperand components[4];
  // Operand 0 is the data here, not a destination, so it is read first and joined into one
  // register.
  const uint32_t count = t.GenBrigVecOperand(components, inst, 0);
  const AnyOperand data = t.GenJoinOperands(components, count, inst.type());
  const AnyOperand image = GenImageDescriptor(t, inst, 1, inst.geometry());
  const AnyOperand address = GenAddress(t, inst, 2, inst.coordType());
  const bool isBuffer = inst.geometry() == BRIG_GEOMETRY_1DB;
  const SCOpcode opcode = isBuffer ? op::buffer_store_format_xyzw : op::image_store;
  SCInst* store = t.GenOp(AnyOperand(), opcode, address, data, image, BufferOffset(isBuffer));
  // A store has no destination to take the size from, so that of the data sets the component mask.
  SetAccessFields(t, store, inst.geometry(), data.size());
  t.AddMemoryTokens(store, SPACE_GLOBAL, SPACE_GLOBAL);
  if (t.compiler->OptFlagIsOn(SCFLAG_COHERENT_SMALL_STORES)) SetGlc(store);
}

// ---- atomics ----

struct AtomicOps {
  SCOpcode image;
  SCOpcode imageUnsigned;
  SCOpcode buffer;
  SCOpcode bufferUnsigned;
  SCOpcode buffer64;
  SCOpcode buffer64Unsigned;
};

// Where the sign makes no difference, the signed and unsigned columns repeat one opcode.
// ATOMIC_ORDER is for comparisons by size, which need two: with max it gives image_atomic_smax and
// image_atomic_umax.
#define ATOMIC(name)                                                                                      \
  {                                                                                                       \
    op::image_atomic_##name, op::image_atomic_##name, op::buffer_atomic_##name, op::buffer_atomic_##name, \
        op::buffer_atomic_##name##_x2, op::buffer_atomic_##name##_x2                                      \
  }
#define ATOMIC_ORDER(name)                                                                        \
  {                                                                                               \
    op::image_atomic_s##name, op::image_atomic_u##name, op::buffer_atomic_s##name,                \
        op::buffer_atomic_u##name, op::buffer_atomic_s##name##_x2, op::buffer_atomic_u##name##_x2 \
  }
// Keeps the places of ld and st in the table. AtomicImage reports them as unsupported.
constexpr AtomicOps kNoAtomic = {op::none, op::none, op::none, op::none, op::none, op::none};

// In the order of BrigAtomicOperation.
constexpr AtomicOps kAtomics[] = {
    ATOMIC(add),       ATOMIC(and),       ATOMIC(cmpswap), ATOMIC(dec), ATOMIC(swap), ATOMIC(inc),
    kNoAtomic,  // ld
    ATOMIC_ORDER(max), ATOMIC_ORDER(min),
    kNoAtomic,  // st
    ATOMIC(sub),       ATOMIC(or),        ATOMIC(xor),
};
// Checks the number of rows but not their order. A row in the wrong place would silently give
// another operation.
static_assert(std::size(kAtomics) == BRIG_ATOMIC_XOR + 1);
#undef ATOMIC
#undef ATOMIC_ORDER

// Gives none for an operation outside the table as well as for ld and st. A signed 64-bit max on a
// buffer, for example, gives buffer_atomic_smax_x2.
SCOpcode OpcodeFor(InstAtomicImage inst) {
  if (inst.atomicOperation() >= std::size(kAtomics)) return op::none;
  const AtomicOps& ops = kAtomics[inst.atomicOperation()];
  const bool isSigned = isSignedType(inst.type());
  if (inst.geometry() != BRIG_GEOMETRY_1DB) return isSigned ? ops.image : ops.imageUnsigned;
  if (getBitSize(inst.type()) == 64) return isSigned ? ops.buffer64 : ops.buffer64Unsigned;
  return isSigned ? ops.buffer : ops.bufferUnsigned;
}

void AtomicImage(BrigTranslator& t, InstAtomicImage inst) {
  const SCOpcode opcode = OpcodeFor(inst);
  if (opcode == op::none) return t.Unsupported(inst);
  const bool hasResult = inst.opcode() == BRIG_OPCODE_ATOMICIMAGE;
  // The form without a result lacks operand 0, so the others move down by one: the image is
  // operand 1 or 0, the address 2 or 1, the data 3 or 2.
  const uint32_t first = hasResult ? 1 : 0;
  const AnyOperand image = GenImageDescriptor(t, inst, first, inst.geometry());
  const AnyOperand address = GenAddress(t, inst, first + 1, inst.coordType());
  AnyOperand data = t.GenBrigOperand(inst, first + 2);
  // The chip takes the new value first, then the one to compare with.
  if (inst.atomicOperation() == BRIG_ATOMIC_CAS)
    data = t.GenOp(VTemp(2 * data.size()), op::merge, t.GenBrigOperand(inst, first + 3), data);

  const AnyOperand dst = hasResult ? t.GenBrigOperand(inst, 0) : AnyOperand();
  const bool isBuffer = inst.geometry() == BRIG_GEOMETRY_1DB;
  SCInst* atomic = t.GenOp(dst, opcode, address, data, image, BufferOffset(isBuffer));
  // For a compare-and-swap the data holds two values, and the mask must cover both: two of 4 bytes
  // make 8 bytes and a mask of 3.
  SetAccessFields(t, atomic, inst.geometry(), data.size());
  t.AddMemoryTokens(atomic, SPACE_GLOBAL, SPACE_GLOBAL);
  // Without glc the chip wouldn't return the old value, and `dst` would get nothing.
  if (hasResult) SetGlc(atomic);
}

// The width comes whole from a dword of its own, so unlike height, depth and layers it needs no
// one added.
constexpr BrigHandler kRows[] = {
    BrigHandler::Of<ReadImage>(BRIG_OPCODE_RDIMAGE),
    BrigHandler::Of<LoadImage>(BRIG_OPCODE_LDIMAGE),
    BrigHandler::Of<StoreImage>(BRIG_OPCODE_STIMAGE),
    BrigHandler::Of<AtomicImage>(BRIG_OPCODE_ATOMICIMAGE),
    BrigHandler::Of<AtomicImage>(BRIG_OPCODE_ATOMICIMAGENORET),
    BrigHandler::Of<QuerySize<kLastLayer>>(BRIG_OPCODE_QUERYIMAGEARRAY),
    BrigHandler::Of<QuerySize<kDepthLessOne>>(BRIG_OPCODE_QUERYIMAGEDEPTH),
    BrigHandler::Of<QueryDword<kChannelType>>(BRIG_OPCODE_QUERYIMAGEFORMAT),
    BrigHandler::Of<QuerySize<kHeightLessOne>>(BRIG_OPCODE_QUERYIMAGEHEIGHT),
    BrigHandler::Of<QueryDword<kChannelOrder>>(BRIG_OPCODE_QUERYIMAGEORDER),
    BrigHandler::Of<QueryDword<kWidth>>(BRIG_OPCODE_QUERYIMAGEWIDTH),
    BrigHandler::Of<QuerySamplerBoundary>(BRIG_OPCODE_QUERYSAMPLERBOUNDARY),
    BrigHandler::Of<QueryField<kIsUnnormalized>>(BRIG_OPCODE_QUERYSAMPLERCOORD),
    BrigHandler::Of<QueryField<kFilter>>(BRIG_OPCODE_QUERYSAMPLERFILTER),
};

}  // namespace

const BrigHandlers kImageHandlers = kRows;

}  // namespace sc
