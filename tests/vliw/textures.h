// A texture that a program reads or, as a UAV, changes.
#pragma once
#include "vliw/wave.h"
#include "wave/sampling.h"
#include "wave/wave_state.h"

namespace vliw {

class BoundTexels final : public wave::Texels {
 public:
  explicit BoundTexels(const Machine::Texture& texture)
      : isArray(wave::isArray(static_cast<wave::ImageType>(texture.image.get(wave::image_field::type)))),
        texels_(texture.texels) {
    describe(texture.image);
  }

  // An array's layer stands in z.
  wave::Components placed(const wave::Components& coordinates) const {
    wave::Components place = coordinates;
    if (isArray) place[dimensions] = coordinates[2];
    return place;
  }

  uint8_t* at(const wave::TexelPlace& place) const {
    try {
      return Texels::at(place, true);
    } catch (const wave::Trouble& trouble) {
      throw Trouble{std::string("the store ") + trouble.what()};
    }
  }

  const bool isArray;

 private:
  uint8_t* bytesAt(uint64_t offset, bool) const override { return texels_ + offset; }

  uint8_t* const texels_;
};

}  // namespace vliw
