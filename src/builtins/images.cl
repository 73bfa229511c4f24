// Reading, writing and asking about images.
#include "chip.h"

#define IMAGE(kind) global struct _##kind##_t*
#define SAMPLER constant struct _sampler_t*
struct _sampler_t;

#define READS __attribute__((pure)) UNMERGED

// Coordinates by their number, as the chip takes them. Only a store takes the fourth.
#define TYPES_(type) type
#define TYPES_2(type) type, type
#define TYPES_4(type) type, type, type
#define VALUES_(at) at
#define VALUES_2(at) at.x, at.y
#define VALUES_4(at) at.x, at.y, at.z
#define STORE_TYPES_ int
#define STORE_TYPES_2 int, int
#define STORE_TYPES_4 int, int, int, int
#define STORE_VALUES_(at) at
#define STORE_VALUES_2(at) at.x, at.y
#define STORE_VALUES_4(at) at.x, at.y, at.z, at.w

// In these, `kind` is the type's name, `geometry` the chip's word for it, and `k` the builtins' letters for
// the `Texel`.
#define DEFINE_ACCESSES(kind, geometry, n, k, Texel)                                                        \
  READS Texel __hsail_ldimage##k##_##geometry##_u32(IMAGE(kind), TYPES_##n(int));                           \
  Texel __read_image##k##_image##geometry(IMAGE(kind) image, int##n at) {                                   \
    return __hsail_ldimage##k##_##geometry##_u32(image, VALUES_##n(at));                                    \
  }                                                                                                         \
  UNMERGED void __hsail_stimage##k##_##geometry##_i32(CHANNEL_##k, CHANNEL_##k, CHANNEL_##k, CHANNEL_##k,   \
                                                      IMAGE(kind), STORE_TYPES_##n);                        \
  void __write_image##k##_image##geometry(IMAGE(kind) image, int##n at, Texel texel) {                      \
    __hsail_stimage##k##_##geometry##_i32(texel.x, texel.y, texel.z, texel.w, image, STORE_VALUES_##n(at)); \
  }
#define CHANNEL_f float
#define CHANNEL_i int
#define CHANNEL_ui uint

#define DEFINE_SAMPLING_AT(kind, geometry, n, k, Texel, Coordinate, chip_code)                            \
  READS Texel __hsail_rdimage##k##_##geometry##_##chip_code(IMAGE(kind), SAMPLER, TYPES_##n(Coordinate)); \
  Texel AND(__read_image##k##_image##geometry, , n, Coordinate)(IMAGE(kind) image, SAMPLER sampler,       \
                                                                Coordinate##n at) {                       \
    return __hsail_rdimage##k##_##geometry##_##chip_code(image, sampler, VALUES_##n(at));                 \
  }
#define DEFINE_SAMPLING(kind, geometry, n, k, Texel)          \
  DEFINE_SAMPLING_AT(kind, geometry, n, k, Texel, float, f32) \
  DEFINE_SAMPLING_AT(kind, geometry, n, k, Texel, int, s32)

// The chip can't sample a buffer: the texel is the one that the coordinate lies in.
#define DEFINE_BUFFER_SAMPLING(kind, geometry, n, k, Texel)                            \
  Texel __read_image##k##_image1db_i32(IMAGE(kind) image, SAMPLER sampler, int at) {   \
    return __read_image##k##_image1db(image, at);                                      \
  }                                                                                    \
  Texel __read_image##k##_image1db_f32(IMAGE(kind) image, SAMPLER sampler, float at) { \
    return __read_image##k##_image1db(image, __hsail_floor_f32(at));                   \
  }

#define EACH_TEXEL(define, kind, geometry, n) \
  define(kind, geometry, n, f, float4) define(kind, geometry, n, i, int4) define(kind, geometry, n, ui, uint4)

#define DEFINE_QUERY(Result, builtin, query, kind, geometry)          \
  PURE UNMERGED int __hsail_query_##query##_##geometry(IMAGE(kind));  \
  Result __get_image_##builtin##_image##geometry(IMAGE(kind) image) { \
    return __hsail_query_##query##_##geometry(image);                 \
  }

#define DEFINE_IMAGE(kind, geometry, n, define_sampling)       \
  struct _##kind##_t;                                          \
  EACH_TEXEL(DEFINE_ACCESSES, kind, geometry, n)               \
  EACH_TEXEL(define_sampling, kind, geometry, n)               \
  DEFINE_QUERY(int, width, width, kind, geometry)              \
  DEFINE_QUERY(int, channel_data_type, format, kind, geometry) \
  DEFINE_QUERY(int, channel_order, order, kind, geometry)

DEFINE_IMAGE(image1d, 1d, , DEFINE_SAMPLING)
DEFINE_IMAGE(image1d_array, 1da, 2, DEFINE_SAMPLING)
DEFINE_IMAGE(image1d_buffer, 1db, , DEFINE_BUFFER_SAMPLING)
DEFINE_IMAGE(image2d, 2d, 2, DEFINE_SAMPLING)
DEFINE_IMAGE(image2d_array, 2da, 4, DEFINE_SAMPLING)
DEFINE_IMAGE(image3d, 3d, 4, DEFINE_SAMPLING)

DEFINE_QUERY(int, height, height, image2d, 2d)
DEFINE_QUERY(int, height, height, image2d_array, 2da)
DEFINE_QUERY(int, height, height, image3d, 3d)
DEFINE_QUERY(size_t, array_size, array, image1d_array, 1da)
DEFINE_QUERY(size_t, array_size, array, image2d_array, 2da)

PURE UNMERGED int __hsail_depth_3d(IMAGE(image3d));
int get_image_depth(IMAGE(image3d) image) { return __hsail_depth_3d(image); }

int2 __get_image_dim_image2d(IMAGE(image2d) image) {
  return (int2)(__get_image_width_image2d(image), __get_image_height_image2d(image));
}

int2 __get_image_dim_image2da(IMAGE(image2d_array) image) {
  return (int2)(__get_image_width_image2da(image), __get_image_height_image2da(image));
}

int4 __get_image_dim_image3d(IMAGE(image3d) image) {
  return (int4)(__get_image_width_image3d(image), __get_image_height_image3d(image), get_image_depth(image),
                0);
}
