#pragma once
#include "ilc/ir/channels.h"
#include "ilc/ir/constant.h"
#include "ilc/ir/reg_type.h"
#include "ilc/opcodes/op.h"

namespace ilc {

// What instructions carry besides operands: a struct for each value of `Payload`, which shapes.def gives to
// each operation. Each begins as its members say. To add a field, add a member here, and a row to
// fields.h if texts should show it.

struct LiteralPayload {
  Konst value[4];
};

struct ComparePayload {
  RelOp relation = RelEq;
  bool forVertex = false;  // of an if: whether there is room for the vertex that its first path makes
};

// What inputs and outputs mean to the stage on the other side, in the IR's own numbers.
enum ImportUsage : uint8_t {
  UsagePosition = 0,
  UsagePointSize = 1,
  UsageColour = 2,
  UsageBackColour = 3,
  UsageFog = 4,
  UsageCoverage = 5,
  UsageGeneric = 6,
  UsagePrimaryColour = 7,
  UsageSecondaryColour = 8,
  UsageFace = 9,
  UsageWinCoord = 10,
  UsageRenderTarget = 12,
  UsageViewport = 13,
  UsageClipDistance = 14,
  UsageCullDistance = 15,
  UsagePrimitiveId = 16,
  UsageIsFrontFace = 17,
  UsageSampleIndex = 18,
  UsagePrimitiveCoord = 19,
  UsagePrimitiveType = 20,
  UsageObjectIndex = 21,
  UsageTimer = 22,
  UsageStreamId = 23
};

struct ComponentSemantic {
  uint16_t usageIndex = 0;
  uint8_t usage = UsageGeneric;
  uint8_t absent = 0;  // its value when nobody supplies it: 0 none is needed, 1 the value 0, 2 the value 1
};

// Exports and interpolated inputs.
struct InterfacePayload {
  ComponentSemantic channel[4];
  RegType type = RegU;
  int32_t number = 0;
  int32_t slot = -1;  // of an output, for the stage behind this one; -1: that can't read it
  int32_t stream = 0;
  bool indexed = false;   // the export's number comes from an index
  bool isFiller = false;  // the program writes nothing, but pixels can't end without an export
  bool half = false;      // it has 16 bits in each channel
  // Inputs or outputs n and n + 1 lie in one place. In a high half lies the second.
  bool paired = false;
  bool highHalf = false;

  // How an input comes out of those of the triangle's corners. By itself it is that of the pixel's centre.
  bool constant = false;  // the first corner's
  int32_t corner = 0;     // or by how much that of the second or third one differs
  bool custom = false;    // the program calculates with the corners' values itself
  bool noPerspective = false;
  bool centroid = false;
  bool atSample = false;
};

struct InterpolationPayload {
  RegType type = RegR;  // of the input
  int32_t number = 0;
  uint8_t mode = 0;  // barycentric
  bool half = false;
  bool highHalf = false;
  bool fine = false;  // a derivative of each quad's own rows and columns
};

// The sampler's state that a fetch asks for, in the codes of the program's declarations.
struct TextureParams {
  int16_t state[6] = {1, 0, 1, 0, 0, 0};
  int16_t offset[3] = {};  // in texels, with four fractional bits
  int16_t unshared = 0;    // not 0: equal fetches may differ
  int32_t sampler = 0;
  uint8_t gatherComponent = 0;
  bool gatherUsesLod = false;
};

// What a texture is, by the program's numbers.
enum TextureType : int32_t {
  Texture1d = 1,
  Texture2d,
  Texture3d,
  TextureCube,
  Texture2dMultisampled,
  TextureBuffer = 7,
  Texture1dArray,
  Texture2dArray,
  Texture2dArrayMultisampled,
  TextureCubeWithW = 12,
  TextureCubeArray
};

enum class CoordMode : int8_t { NotKnown = -1, Normalized, Unnormalized, Unknown };

struct FetchPayload {
  int32_t resource = -1;
  int32_t textureType = 0;  // of a fetch whose resource is in a register
  CoordMode coordinates = CoordMode::NotKnown;
  bool uavResource = false;
  bool wideResource = false;  // the register that holds the resource's number has two channels
  bool fetchStatus = false;   // gives a status code, too
  bool lodClamp = false;
  bool lodWarn = false;
  bool halfResult = false;
  bool mipLoad = false;
  bool fine = false;                  // a derivative of each quad's own rows and columns
  SwizzleOrMaskInfo swizzle = kXYZW;  // of the texel
  TextureParams params;

  // Of buffers.
  int32_t format = 0;
  int32_t numberFormat = 0;
  int32_t offset = 0;
  int32_t elements = 0;
  bool indexedAccess = false;
  int32_t usage = 0;  // see CFG::inputUsages

  // What a query reads: a field of the descriptor.
  uint8_t infoDword = 0;
  uint8_t infoOffset = 0;  // in bits
  uint8_t infoWidth = 32;
};

// Of elements that are smaller than a word.
enum ElementWidth : uint8_t { ElementByte = 6, ElementShort };

struct UavPayload {
  int16_t uav = -1;
  bool returnsOld = false;          // an atomic that gives the value from before
  bool resourceInRegister = false;  // one more input is added to the UAV's number
  bool wideResource = false;
  bool indexedAccess = false;
  bool address64 = false;
  bool glcRequest = false;
  bool fetchStatus = false;  // of a load: it gives a status code, too
  bool signExtend = false;
  bool atLevel = false;  // of an image: w of the address tells which
  bool cachedResourceLoad = false;
  bool wide = false;         // an atomic on 64 bits: pairs of channels
  uint8_t elementWidth = 0;  // see ElementWidth; 0: words
  uint8_t elementWords = 1;  // of a cached load: by which its resource counts
  int32_t format = 0;
  int32_t numberFormat = 0;
  int32_t offset = 0;  // in bytes
  int32_t returnBuffer = 0;
  int32_t stride = 1;  // of a store: words from one channel's place to the next
  SwizzleOrMaskInfo swizzle = kXYZW;
};

// Scratch memory and constant buffers.
struct MemoryPayload {
  int32_t buffer = 0;
  int32_t usage = 0;          // see CFG::inputUsages
  int32_t offset = 0;         // in elements of four channels
  RegType offsetKind = RegR;  // RegLOAD_STORE_OFFSET: `offsetValue` is added
  int32_t offsetValue = 0;
  SwizzleOrMaskInfo swizzle = kXYZW;
  bool exchanges = false;  // neighbouring lanes their channels, as Selk does it for Fourier transforms
};

struct LdsPayload {
  int32_t offset = 0;    // in bytes
  int32_t distance = 0;  // of the second element that some access
  int32_t usage = 0;     // see CFG::inputUsages
};

struct FencePayload {
  uint32_t kind = 0;
  bool threads = false;  // work-items of a group wait for each other
  bool lds = false;
  bool memory = false;
  bool sharedRegisters = false;
  bool gds = false;
};

struct FlatPayload {
  uint32_t kind = 0;  // how much it accesses, and how that is extended
  int32_t atomic = 0;
  bool atomic64 = false;
  bool slc = false;
  bool glc = false;
  bool tfe = false;
};

struct GdsPayload {
  int32_t counter = 0;  // or the barrier's or semaphore's number
  int32_t offset = 0;
  int32_t value = 0;
  int32_t mode = 0;
};

struct LanePayload {
  int32_t mode = 0;
  int32_t pattern = 0;
  uint8_t rowMask = 15;
  uint8_t bankMask = 15;
  uint8_t select = 0;
  bool bound = false;
};

struct ProjectionPayload {
  int32_t first = 0;
  bool output = false;  // of an indexed set: it is written
  bool status = false;  // the code that a fetch gives behind its channels
};

struct AllocationPayload {
  int32_t count = 0;
};

struct VertexInputPayload {
  int32_t input = 0;
  int32_t vertex = 0;
};

struct RegisterKeyPayload {
  int32_t key = 0;
};

template <class T>
constexpr Payload kPayloadOf = Payload::None;
template <>
inline constexpr Payload kPayloadOf<LiteralPayload> = Payload::Literal;
template <>
inline constexpr Payload kPayloadOf<ComparePayload> = Payload::Compare;
template <>
inline constexpr Payload kPayloadOf<InterfacePayload> = Payload::Interface;
template <>
inline constexpr Payload kPayloadOf<InterpolationPayload> = Payload::Interpolation;
template <>
inline constexpr Payload kPayloadOf<FetchPayload> = Payload::Fetch;
template <>
inline constexpr Payload kPayloadOf<UavPayload> = Payload::Uav;
template <>
inline constexpr Payload kPayloadOf<MemoryPayload> = Payload::Memory;
template <>
inline constexpr Payload kPayloadOf<LdsPayload> = Payload::Lds;
template <>
inline constexpr Payload kPayloadOf<FencePayload> = Payload::Fence;
template <>
inline constexpr Payload kPayloadOf<FlatPayload> = Payload::Flat;
template <>
inline constexpr Payload kPayloadOf<GdsPayload> = Payload::Gds;
template <>
inline constexpr Payload kPayloadOf<LanePayload> = Payload::Lane;
template <>
inline constexpr Payload kPayloadOf<ProjectionPayload> = Payload::Projection;
template <>
inline constexpr Payload kPayloadOf<AllocationPayload> = Payload::Allocation;
template <>
inline constexpr Payload kPayloadOf<VertexInputPayload> = Payload::VertexInput;
template <>
inline constexpr Payload kPayloadOf<RegisterKeyPayload> = Payload::RegisterKey;

}  // namespace ilc
