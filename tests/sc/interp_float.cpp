#include <cmath>

#include "sc/interp.h"

// What float operations and conversions compute.

namespace {

template <class T>
bool Compare(SCCmpCond cond, T a, T b) {
  switch (cond) {
    case SCCMP_F:
      return false;
    case SCCMP_EQ:
      return a == b;
    case SCCMP_NE:
      return a != b;
    case SCCMP_GT:
      return a > b;
    case SCCMP_GE:
      return a >= b;
    case SCCMP_LT:
      return a < b;
    case SCCMP_LE:
      return a <= b;
    case SCCMP_LG:
      return a < b || a > b;
    case SCCMP_NGT:
      return !(a > b);
    case SCCMP_NGE:
      return !(a >= b);
    case SCCMP_NLT:
      return !(a < b);
    case SCCMP_NLE:
      return !(a <= b);
    case SCCMP_NLG:
      return !(a < b || a > b);
  }
  return false;
}

template <uint32_t byte>
void ByteToFloat(IROp& o) {
  o.Set(static_cast<float>(o.U32(0) >> 8 * byte & 255));
}

// Replaces a byte of the third source.
void FloatToByte(IROp& o) {
  const float value = std::nearbyint(o.F32(0));
  const uint32_t byte = value >= 255 ? 255 : value > 0 ? static_cast<uint32_t>(value) : 0;
  const uint32_t from = 8 * (o.U32(1) & 3);
  o.Set((o.U32(2) & ~(255u << from)) | byte << from);
}

void AddByteConversions(IROpTable& table) {
  table[op::v_cvt_f32_ubyte0] = ByteToFloat<0>;
  table[op::v_cvt_f32_ubyte1] = ByteToFloat<1>;
  table[op::v_cvt_f32_ubyte2] = ByteToFloat<2>;
  table[op::v_cvt_f32_ubyte3] = ByteToFloat<3>;
  table[op::v_cvt_pk_u8_f32] = FloatToByte;
}

}  // namespace

void AddFloatOps(IROpTable& table) {
  AddByteConversions(table);
  table[op::v_add_f32] = [](IROp& o) { o.Set(o.F32(0) + o.F32(1)); };
  table[op::v_add_f64] = [](IROp& o) { o.Set(o.F64(0) + o.F64(1)); };
  table[op::v_sub_f32] = [](IROp& o) { o.Set(o.F32(0) - o.F32(1)); };
  table[op::v_mul_f32] = [](IROp& o) { o.Set(o.F32(0) * o.F32(1)); };
  table[op::v_mul_f64] = [](IROp& o) { o.Set(o.F64(0) * o.F64(1)); };
  table[op::v_fma_f32] = [](IROp& o) { o.Set(std::fma(o.F32(0), o.F32(1), o.F32(2))); };
  table[op::v_fma_f64] = [](IROp& o) { o.Set(std::fma(o.F64(0), o.F64(1), o.F64(2))); };
  table[op::v_cmp_f32] = [](IROp& o) { o.SetBit(Compare(o.inst.cond, o.F32(0), o.F32(1))); };
  table[op::v_cmp_f64] = [](IROp& o) { o.SetBit(Compare(o.inst.cond, o.F64(0), o.F64(1))); };
  table[op::v_max_f32] = [](IROp& o) { o.Set(std::fmax(o.F32(0), o.F32(1))); };
  table[op::v_max_f64] = [](IROp& o) { o.Set(std::fmax(o.F64(0), o.F64(1))); };
  table[op::v_trunc_f32] = [](IROp& o) { o.Set(std::trunc(o.F32(0))); };
  table[op::v_cvt_f32_u32] = [](IROp& o) { o.Set(static_cast<float>(o.U32(0))); };
  table[op::v_cvt_u32_f32] = [](IROp& o) {
    const float value = o.F32(0);
    o.Set(value >= 0x1p32f ? ~0u : value > 0 ? static_cast<uint32_t>(value) : 0u);
  };
}
