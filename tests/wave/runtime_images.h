// Images and samplers as a program's host describes them, and the objects that a kernel gets for them.
#pragma once
#include <string_view>
#include <vector>

#include "descriptors.h"
#include "formats.h"

namespace wave {

// With the numbers that the front end's CLK_ macros have.
enum class ChannelOrder : uint8_t { R, A, RG = 3, RA = 5, RGB, RGBA, BGRA = 9, ARGB, Intensity, Luminance };
enum class ChannelType : uint8_t {
  Snorm8,
  Snorm16,
  Unorm8,
  Unorm16,
  Unorm565,
  Unorm555,
  Unorm101010,
  Signed8,
  Signed16,
  Signed32,
  Unsigned8,
  Unsigned16,
  Unsigned32,
  Half,
  Float,
};

struct ImageShape {
  ImageType type;
  std::vector<uint32_t> sizes;  // width, height and depth as far as the type has them; then an array's layers
  ChannelOrder order = ChannelOrder::RGBA;
  ChannelType channelType = ChannelType::Float;

  // Of all texels. Throws when the chip has no such image.
  size_t bytes() const;
};

struct Sampler {
  Addressing addressing = Addressing::Edge;
  Filter filter = Filter::Nearest;
  bool isNormalized = false;
  Comparison comparison = Comparison::Never;
};

// They stand among a kernel's arguments themselves, not their addresses.
using ImageObject = Descriptor<12>;
using SamplerObject = Descriptor<8>;
constexpr size_t objectAlignment = 16;

ImageObject objectOf(const ImageShape&, uint64_t address);
SamplerObject objectOf(const Sampler&);

// As kclHsaLoader wants them, for the samplers that are constants of a program.
void tellSamplerSize(uint32_t* size, uint32_t* alignment);
void makeSampler(uint64_t context, uint32_t unnormalized, uint32_t filter, uint32_t modeU, uint32_t modeV,
                 uint32_t modeW, void* sampler);

// From the words of kcl-wave's command line; they throw for one that they don't know.
ImageShape parseImageShape(std::string_view kind, std::string_view order, std::string_view type,
                           std::vector<uint32_t> sizes);
Sampler parseSampler(std::string_view coordinates, std::string_view addressing, std::string_view filter);

}  // namespace wave
