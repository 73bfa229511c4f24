// Images that have one level, and how the fixed functions behind samplers read them.
#pragma once
#include <utility>

#include "descriptors.h"
#include "formats.h"

namespace wave {

// A texel's column, row and slice. An array's layer follows its last dimension.
using TexelPlace = std::array<int64_t, 3>;

TexelPlace placeOf(const Components& coordinates);

class Texels {
 public:
  // Throws Trouble for what lies outside.
  uint8_t* at(const TexelPlace& place, bool writes) const;
  Components load(const TexelPlace& place) const { return format.load(at(place, false)); }

  // The level that four lanes would take together, from `first` on. The first lane's neighbours are the
  // second, to its right, and the third, below it. `coordinates` has a row of 64 lanes for each dimension.
  float levelOf(const uint32_t* coordinates, unsigned first, bool isNormalized) const;

  Format format;
  bool isCube;
  unsigned dimensions, coordinates;
  TexelPlace sizes;

 protected:
  ~Texels() = default;
  void describe(const Descriptor<8>& image);

 private:
  virtual uint8_t* bytesAt(uint64_t offset, bool writes) const = 0;  // of the texel there
};

class Sampling {
 public:
  // The program may have coordinates in texels, whatever the sampler says.
  Sampling(const Texels& texels, const Descriptor<4>& sampler, bool mayBeNormalized);

  // Offsets have six bits for each dimension. With a reference, each texel counts as 1 or 0, as the
  // comparison says.
  Components at(const Components& coordinates, uint32_t offsets, const uint32_t* reference) const;

  // One component of the four texels that a filter would blend, anticlockwise from the lower left.
  Components gather(const Components& coordinates, uint32_t offsets, const uint32_t* reference,
                    unsigned component) const;

 private:
  std::pair<TexelPlace, TexelPlace> find(const Components& coordinates, uint32_t offsets,
                                         bool isLinear) const;
  Components fetch(TexelPlace place, const uint32_t* reference) const;
  Components fetch(TexelPlace place) const;
  Components blend(const TexelPlace& first, const TexelPlace& steps, const uint32_t* reference) const;

  const Texels& texels_;
  const Descriptor<4> sampler_;
  const bool isNormalized_, isLinear_;
};

}  // namespace wave
