// OpenCL's image formats and samplers in the chip's terms.
#include "runtime_images.h"

#include <algorithm>
#include <stdexcept>
#include <string>

#include "support/bytes.h"

namespace wave {
namespace {

// Behind the descriptor stands what only the queries read.
constexpr Field channelTypeField = {8, 0, 32}, channelOrderField = {9, 0, 32}, widthField = {10, 0, 32};

template <class T>
struct Named {
  std::string_view name;
  T value;
};

constexpr Named<ImageType> kinds[] = {
    {"1d", ImageType::Line},  {"1d_array", ImageType::LineArray},  {"1d_buffer", ImageType::Buffer},
    {"2d", ImageType::Plane}, {"2d_array", ImageType::PlaneArray}, {"3d", ImageType::Volume},
    {"cube", ImageType::Cube}};
constexpr Named<bool> coordinateKinds[] = {{"unnormalized", false}, {"normalized", true}};
constexpr Named<Filter> filters[] = {{"nearest", Filter::Nearest}, {"linear", Filter::Linear}};
constexpr Named<Addressing> addressings[] = {{"none", Addressing::None},
                                             {"clamp_to_edge", Addressing::Edge},
                                             {"clamp", Addressing::Border},
                                             {"repeat", Addressing::Repeat},
                                             {"mirrored_repeat", Addressing::Mirror}};

constexpr struct {
  std::string_view name;
  ChannelOrder value;
  unsigned channels;
  uint32_t selects;
} orders[] = {
    {"r", ChannelOrder::R, 1, packSelects(FIRST, ZERO, ZERO, ONE)},
    {"a", ChannelOrder::A, 1, packSelects(ZERO, ZERO, ZERO, FIRST)},
    {"rg", ChannelOrder::RG, 2, packSelects(FIRST, SECOND, ZERO, ONE)},
    {"ra", ChannelOrder::RA, 2, packSelects(FIRST, ZERO, ZERO, SECOND)},
    {"rgb", ChannelOrder::RGB, 3, packSelects(THIRD, SECOND, FIRST, ONE)},  // packed, with red at the top
    {"rgba", ChannelOrder::RGBA, 4, packSelects(FIRST, SECOND, THIRD, FOURTH)},
    {"bgra", ChannelOrder::BGRA, 4, packSelects(THIRD, SECOND, FIRST, FOURTH)},
    {"argb", ChannelOrder::ARGB, 4, packSelects(SECOND, THIRD, FOURTH, FIRST)},
    {"intensity", ChannelOrder::Intensity, 1, packSelects(FIRST, FIRST, FIRST, FIRST)},
    {"luminance", ChannelOrder::Luminance, 1, packSelects(FIRST, FIRST, FIRST, ONE)},
};

constexpr struct {
  std::string_view name;
  ChannelType value;
  NumberFormat number;
  ComponentSizes sizes;  // one for every channel, or those of a packed texel
} channelTypes[] = {
    {"snorm_int8", ChannelType::Snorm8, SNORM, {8}},
    {"snorm_int16", ChannelType::Snorm16, SNORM, {16}},
    {"unorm_int8", ChannelType::Unorm8, UNORM, {8}},
    {"unorm_int16", ChannelType::Unorm16, UNORM, {16}},
    {"unorm_short_565", ChannelType::Unorm565, UNORM, {5, 6, 5}},
    {"unorm_short_555", ChannelType::Unorm555, UNORM, {5, 5, 5, 1}},
    {"unorm_int_101010", ChannelType::Unorm101010, UNORM, {10, 10, 10, 2}},
    {"signed_int8", ChannelType::Signed8, SINT, {8}},
    {"signed_int16", ChannelType::Signed16, SINT, {16}},
    {"signed_int32", ChannelType::Signed32, SINT, {32}},
    {"unsigned_int8", ChannelType::Unsigned8, UINT, {8}},
    {"unsigned_int16", ChannelType::Unsigned16, UINT, {16}},
    {"unsigned_int32", ChannelType::Unsigned32, UINT, {32}},
    {"half_float", ChannelType::Half, FLOAT, {16}},
    {"float", ChannelType::Float, FLOAT, {32}},
};

template <class Rows>
auto valueNamed(const Rows& rows, std::string_view name) {
  std::string names;
  for (const auto& row : rows) {
    if (row.name == name) return row.value;
    names += " " + std::string(row.name);
  }
  throw std::runtime_error("\"" + std::string(name) + "\" is none of" + names);
}

template <class Rows, class T>
const auto& rowOf(const Rows& rows, T value) {
  return *std::find_if(std::begin(rows), std::end(rows), [&](const auto& row) { return row.value == value; });
}

Format formatOf(const ImageShape& shape) {
  const auto& order = rowOf(orders, shape.order);
  const auto& type = rowOf(channelTypes, shape.channelType);
  ComponentSizes sizes = type.sizes;
  const bool isPacked = sizes[1] != 0;
  if (!isPacked) std::fill_n(sizes.begin(), order.channels, sizes[0]);
  const Format format = {dataFormatOf(sizes), type.number, order.selects};
  const bool fitsBuffer = format.data < 1u << buffer_field::dataFormat.bits;
  if (isPacked != (shape.order == ChannelOrder::RGB) || (shape.type == ImageType::Buffer && !fitsBuffer))
    throw std::runtime_error("there is no such image of " + std::string(order.name) + " and " +
                             std::string(type.name));
  return format;
}

// Where the descriptor holds one of the shape's sizes.
Field sizeField(ImageType type, unsigned index) {
  using namespace image_field;
  constexpr Field dimensions[] = {lastColumn, lastRow, lastSlice};
  if (type == ImageType::Buffer) return buffer_field::records;
  return index < dimensionsOf(type) ? dimensions[index] : lastLayer;
}

void describeBuffer(ImageObject& object, const ImageShape& shape, uint64_t address) {
  using namespace buffer_field;
  const Format format = formatOf(shape);
  object.set(baseLow, address);
  object.set(baseHigh, address >> 32);
  object.set(stride, format.bytes());
  object.set(records, shape.sizes[0]);
  object.set(dataFormat, format.data);
  object.set(numberFormat, format.number);
  object.set(selects, format.selects);
}

void describeImage(ImageObject& object, const ImageShape& shape, uint64_t address) {
  using namespace image_field;
  const Format format = formatOf(shape);
  object.set(baseLow, address >> baseShift);
  object.set(baseHigh, address >> baseShift >> 32);
  object.set(type, static_cast<uint32_t>(shape.type));
  for (unsigned i = 0; i < shape.sizes.size(); ++i) object.set(sizeField(shape.type, i), shape.sizes[i] - 1);
  object.set(dataFormat, format.data);
  object.set(numberFormat, format.number);
  object.set(selects, format.selects);
}

SamplerObject samplerObject(const std::array<Addressing, 3>& modes, Filter filter, bool isNormalized) {
  SamplerObject object;
  for (unsigned d = 0; d < modes.size(); ++d)
    object.set(sampler_field::addressing[d], static_cast<uint32_t>(modes[d]));
  object.set(sampler_field::filter, static_cast<uint32_t>(filter));
  object.set(sampler_field::isUnnormalized, !isNormalized);
  return object;
}

}  // namespace

size_t ImageShape::bytes() const {
  const unsigned count = dimensionsOf(type) + isArray(type);
  if (sizes.size() != count)
    throw std::runtime_error("an image of this kind has " + std::to_string(count) + " sizes");
  size_t product = formatOf(*this).bytes() * facesOf(type);
  for (unsigned i = 0; i < count; ++i) {
    if (sizes[i] == 0 || sizes[i] > uint64_t{1} << sizeField(type, i).bits)
      throw std::runtime_error("an image can't have the size " + std::to_string(sizes[i]));
    product *= sizes[i];
  }
  return product;
}

ImageObject objectOf(const ImageShape& shape, uint64_t address) {
  ImageObject object;
  (shape.type == ImageType::Buffer ? describeBuffer : describeImage)(object, shape, address);
  object.set(channelTypeField, static_cast<uint32_t>(shape.channelType));
  object.set(channelOrderField, static_cast<uint32_t>(shape.order));
  object.set(widthField, shape.sizes[0]);
  return object;
}

SamplerObject objectOf(const Sampler& sampler) {
  SamplerObject object = samplerObject({sampler.addressing, sampler.addressing, sampler.addressing},
                                       sampler.filter, sampler.isNormalized);
  object.set(sampler_field::comparison, static_cast<uint32_t>(sampler.comparison));
  return object;
}

void tellSamplerSize(uint32_t* size, uint32_t* alignment) {
  *size = sizeof(SamplerObject);
  *alignment = objectAlignment;
}

void makeSampler(uint64_t, uint32_t unnormalized, uint32_t filter, uint32_t modeU, uint32_t modeV,
                 uint32_t modeW, void* sampler) {
  // By the numbers that kclSamplerCallback tells.
  constexpr Addressing modes[] = {Addressing::Repeat, Addressing::Mirror, Addressing::MirrorOnce,
                                  Addressing::Edge,   Addressing::Border, Addressing::None};
  kcl::storeAs(sampler, samplerObject({modes[modeU], modes[modeV], modes[modeW]}, static_cast<Filter>(filter),
                                      !unnormalized));
}

ImageShape parseImageShape(std::string_view kind, std::string_view order, std::string_view type,
                           std::vector<uint32_t> sizes) {
  return {valueNamed(kinds, kind), std::move(sizes), valueNamed(orders, order),
          valueNamed(channelTypes, type)};
}

Sampler parseSampler(std::string_view coordinates, std::string_view addressing, std::string_view filter) {
  return {valueNamed(addressings, addressing), valueNamed(filters, filter),
          valueNamed(coordinateKinds, coordinates)};
}

}  // namespace wave
