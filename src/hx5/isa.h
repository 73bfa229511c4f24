#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "hx5/hx5.h"

// The instruction sets of the four generations: every encoding with its bit fields, every opcode with its
// number, flags and operands, and the names of special registers, constants and formats.
//
//   const hx5_isa& isa = hx5_get_isa(hx5_backend::wlx8);
//   hx5_inst inst = isa.decode(word, next_word);
//   inst.opcode->name;                  // "v_add_f32"; null when no opcode has that number
//   inst.get(hx5_field::SRC0);          // a field's value; 0 when the encoding lacks it
//   inst.length;                        // in words, a literal included
//
//   const hx5_opcode_rec* add = isa.find_opcode("v_add_f32");
//   isa.bits(add->encoding, hx5_field::VDST).put(5);
namespace hx5 {

// Encodings in the order of the tables; no generation has all. SDWA and DPP aren't encodings but the extra
// words of VOP1, VOP2 and VOPC instructions: they are here so that their fields can be looked up.
enum class hx5_enc : uint8_t {
  SOP1,
  SOPC,
  SOPP,
  SOPK,
  SOP2,
  SMRD,
  SMEM,
  VOP1,
  VOPC,
  VOP2,
  VINTRP,
  VOP3,
  DS,
  MUBUF,
  MTBUF,
  MIMG,
  EXP,
  FLAT,
  SDWA,
  DPP,
};
constexpr size_t hx5_num_enc = static_cast<size_t>(hx5_enc::DPP) + 1;

// Bit fields of instructions. VSRC fields hold a vector register's number; SRC and SSRC fields hold a source
// code, in which vector registers count from 256.
enum class hx5_field : uint8_t {
  OP,
  SIMM16,
  SDST,  // also a scalar store's data
  SSRC0,
  SSRC1,
  SBASE,    // half the first register's number
  SOFFSET,  // scalar register or constant
  OFFSET,
  OFFSET0,
  OFFSET1,
  IMM,  // scalar memory: OFFSET is a number, not a register
  VDST,
  SRC0,
  SRC1,
  SRC2,
  VSRC0,
  VSRC1,
  VSRC2,
  VSRC3,
  ABS,  // a bit for each source
  NEG,  // a bit for each source
  OMOD,
  CLAMP,
  ATTR,
  CHAN,
  HIGH,  // the attribute's upper half
  VADDR,
  VDATA,  // data of stores and loads alike; the first of two for DS
  VDATA1,
  SRSRC,  // a quarter of the first register's number
  SSAMP,  // a quarter of the first register's number
  OFFEN,
  IDXEN,
  ADDR64,
  GLC,
  SLC,
  TFE,
  LDS,
  GDS,
  DFMT,
  NFMT,
  DMASK,
  UNORM,
  DA,
  R128,
  LWE,
  D16,
  EN,
  TARGET,
  COMPR,
  DONE,
  VM,
  DST_SEL,
  DST_UNUSED,
  SRC0_SEL,
  SRC0_SEXT,
  SRC0_NEG,
  SRC0_ABS,
  SRC1_SEL,
  SRC1_SEXT,
  SRC1_NEG,
  SRC1_ABS,
  DPP_CTRL,
  BOUND_CTRL,
  BANK_MASK,
  ROW_MASK,
};
constexpr size_t hx5_num_field = static_cast<size_t>(hx5_field::ROW_MASK) + 1;

// Where a field lies in an instruction's 64 bits, of which the first word is the lower half.
struct hx5_bits {
  uint8_t low = 0;
  uint8_t width = 0;  // 0: the encoding has no such field

  constexpr explicit operator bool() const { return width != 0; }
  constexpr uint32_t mask() const { return static_cast<uint32_t>((uint64_t{1} << width) - 1); }
  constexpr uint32_t get(uint64_t words) const { return static_cast<uint32_t>(words >> low) & mask(); }
  constexpr uint64_t put(uint32_t value) const { return uint64_t{value & mask()} << low; }
};

// Sub-encodings: which of its encoding's operand forms an opcode takes.
enum class hx5_sen : uint8_t {
  DEFAULT,
  ATCPROBE,
  BUFCONST,
  CVT_F32_F64,
  CVT_F64_F32,
  CVT_F64_NUM,
  CVT_FLT_NUM,
  CVT_NUM_F64,
  CVT_NUM_FLT,
  DISS,
  G_FORK,
  INTERP_P1LL,
  INTERP_P1LV,
  INTERP_P2,
  INTMOV,
  JOIN,
  LABEL,  // the 16-bit constant is a branch's distance
  LIT1,   // source 1 is the literal
  LIT2,   // source 2 is the literal
  MAD_I64,
  MEMTIME,
  MEMWR,
  MOVRELD,
  MOVRELS,
  MQSAD_128BIT,
  NEVER,
  NODST,
  NOEXM0,
  NOLDS,
  NOLIT,
  NOOPR,
  NOSRC,
  RDLANE,
  SCLD0,
  SCLS0,
  SCLS01,
  SCLS1,
  SCLS1_3SRC,
  SETREG,
  SETREG_IMM32,
  VCCDST,
  VOP2,
  WRLANE,
};

// What an opcode does or needs. The D_ and S_ flags give the types of the destination and the sources on the
// generations whose operand forms are chosen by them.
enum class hx5_opf : uint8_t {
  ASIC_FED_INSTRUCTIONS,  // only on chips with this capability, as the next two
  ASIC_LARGE_DS_READ,
  ASIC_LEGACY_LOG,
  ATOMIC,
  ATOMIC64BIT,
  ATOMIC_CMPSWAP,
  BIAS,
  BUFCONST,
  CLAMP,
  COMP,
  D16,
  DACCUM,  // the destination is a source, too
  DERIV,
  DISS,
  DPFP,
  DS0A,
  DS1A,
  DS2A,  // two offsets of 8 bits
  DS1D,
  DS2D,
  DS8BIT,
  DS16BIT,
  DS64BIT,
  DS96BIT,
  DS128BIT,
  DS32FLT,
  DS64FLT,
  DSRTN,
  GATHER4,
  GDSONLY,
  INTERNAL,  // no name in the language
  INTERP,
  LOD,
  LZ,
  MEMFMT,
  MEM_ATOMIC,
  MEM_STORE,
  MEM_STORE_LDS,
  MIPID,
  MOV,
  MOVRELD,
  MOVRELS,
  NOEXM0,
  NOLDS,
  NOVOP3,
  OFFSET,
  RDEX,
  RDFLAT,
  RDM0,
  RDPC,
  RDSCC,
  RDVCC,
  SAMPLE,
  SIMM4,
  VCCD,  // the second destination is vcc, or in VOP3 any scalar pair
  VCCS,  // the last source is vcc, or in VOP3 any scalar pair
  WREX,
  WRPC,
  WRSCC,
  D_B16,
  D_B32,
  D_B64,
  D_F16,
  D_F32,
  D_F64,
  S0_B16,
  S0_B32,
  S0_B64,
  S0_F16,
  S0_F32,
  S0_F64,
  S1_B16,
  S1_B32,
  S1_B64,
  S1_F16,
  S1_F32,
  S1_F64,
  S2_B16,
  S2_B32,
  S2_B64,
  S2_F16,
  S2_F32,
  S2_F64,
};

struct hx5_opf_set {
  uint64_t words[2] = {};

  constexpr hx5_opf_set() = default;
  constexpr hx5_opf_set(hx5_opf flag) {
    words[static_cast<int>(flag) / 64] = uint64_t{1} << static_cast<int>(flag) % 64;
  }

  constexpr bool has(hx5_opf_set flags) const {
    return (flags.words[0] & ~words[0]) == 0 && (flags.words[1] & ~words[1]) == 0;
  }
  friend constexpr hx5_opf_set operator|(hx5_opf_set a, hx5_opf_set b) {
    a.words[0] |= b.words[0];
    a.words[1] |= b.words[1];
    return a;
  }
};
constexpr hx5_opf_set operator|(hx5_opf a, hx5_opf b) { return hx5_opf_set(a) | hx5_opf_set(b); }

// Formats of operands.
enum class hx5_fmt : uint8_t {
  ANY,
  BUF,
  IMG,
  NUM,
  NUM_B8,
  NUM_B16,
  NUM_B32,
  NUM_B64,
  NUM_B96,
  NUM_B128,
  NUM_F16,
  NUM_F32,
  NUM_F64,
  RSRC,
  RSRC_SCALAR,
  RSRC_SCRATCH,
  RSRC_TYPED,
  SAMP,
};

// Kinds of operands: what may stand there.
enum class hx5_opr : uint8_t {
  NONE,
  ATTR,
  LABEL,
  PARAM,
  SDST,
  SDST_NOEXM0,
  SDST_NOEXM0_OR_SIMM8,
  SGPR_OR_TRAP,
  SIMM4,
  SIMM8,
  SIMM16,
  SIMM32,
  SMRD_OFFSET,
  SMWR_OFFSET,
  SRC,
  SRC_NOLDS,
  SRC_NOLIT,
  SRC_OR_LIT,
  SRC_OR_LIT_NOLDS,
  SRC_SIMPLE,
  SRC_VGPR,
  SREG,
  SREG_NOVCC,
  SSRC,
  SSRC_LANESEL,
  SSRC_NOLDS,
  SSRC_NOLIT,
  SSRC_OR_LIT,
  SSRC_OR_LIT_NOLDS,
  TGT,
  VCC,
  VGPR,
  VGPR_OR_LDS,
};

struct hx5_encoding_rec {
  const char* name;
  hx5_enc id;
  uint32_t match;  // the first word, ANDed with `mask`
  uint32_t mask;
  uint32_t size;  // in bytes, without a literal
};

struct hx5_opcode_rec {
  char name[30];  // no pointer, which would have to be relocated whenever the library is loaded
  hx5_enc encoding;
  uint16_t opcode;  // its number; in VOP3 that of the VOP3 encoding
  hx5_sen sen = hx5_sen::DEFAULT;
  hx5_opf_set opf = {};
  uint8_t size = 1;  // of operands whose slot gives none, in dwords
};

struct hx5_operand_slot {
  hx5_opr kind = hx5_opr::NONE;
  uint8_t size = 0;  // in dwords; 0: the opcode's
  hx5_fmt format = hx5_fmt::ANY;
};

// The operands of the opcodes that have the sub-encoding and the required flags. Empty slots stand last.
struct hx5_operand_rec {
  hx5_enc encoding;  // that the instruction is written in
  hx5_enc native;    // of the opcode; differs when a short instruction is written as VOP3
  hx5_sen sen;
  hx5_opf_set required;
  hx5_operand_slot destination[2];
  hx5_operand_slot source[4];

  constexpr size_t destinations() const { return used(destination); }
  constexpr size_t sources() const { return used(source); }

 private:
  template <size_t N>
  static constexpr size_t used(const hx5_operand_slot (&slots)[N]) {
    size_t n = 0;
    while (n < N && slots[n].kind != hx5_opr::NONE) ++n;
    return n;
  }
};

struct hx5_enum_rec {
  const char* name;
  uint32_t value;
  uint32_t constant = 0;  // what an inline constant stands for
};

template <class T>
struct hx5_rows {
  const T* first = nullptr;
  size_t count = 0;

  constexpr const T* begin() const { return first; }
  constexpr const T* end() const { return first + count; }
  constexpr size_t size() const { return count; }
  constexpr const T& operator[](size_t i) const { return first[i]; }
};

// Tables of named values, with the names as listings write them.
enum class hx5_enum : uint8_t {
  sdst_special,  // vcc_lo, ttmp3, m0 ...
  ssrc_special,  // inline constants, src_vccz, src_execz, src_scc, src_literal
  hw_reg,        // HW_REG_MODE ...
  msg,
  gs_op,
  buf_num_format,
  buf_data_format,
  img_num_format,
  img_data_format,
};
constexpr size_t hx5_num_enum = static_cast<size_t>(hx5_enum::img_data_format) + 1;

// What the language's names stand for, by the place where they may be written.
enum class hx5_nametree : uint8_t {
  opcodes,         // row of the opcode
  opcodes_0arg,    // the same, of opcodes without operands
  vtx_fmts,        // a buffer's or image's format; number formats with hx5_number_format
  spec_sels,       // code of a special register or constant
  spec_vec_sels,   // code of a pair: vcc, tma, tba, exec
  sgpr_name_sels,  // system values in scalar registers: s_scratch ...
  consts,          // HW_REG_MODE, hw_reg_mode, WAITCNT_VM_SIZE, SQ_WAVE_STATUS_TRAP_EN_OFFSET ...
  deprecated,      // names that still work but are warned of
};

// An opcode's place in the numbers of an encoding.
struct hx5_opcode_number {
  hx5_enc encoding;
  uint32_t opcode;
};

class hx5_isa;
struct hx5_isa_tables;

// An instruction taken apart.
struct hx5_inst {
  const hx5_isa* isa = nullptr;
  uint64_t words = 0;  // the second word is the literal, SDWA or DPP word when there is one
  const hx5_encoding_rec* encoding = nullptr;  // null: no encoding has the first word
  hx5_opcode_number number = {};               // in the opcode's own encoding
  const hx5_opcode_rec* opcode = nullptr;      // null: none has that number
  const hx5_operand_rec* operands = nullptr;   // as the instruction is written; null: unknown
  uint32_t length = 1;                         // in words

  uint32_t first() const { return static_cast<uint32_t>(words); }
  uint32_t second() const { return static_cast<uint32_t>(words >> 32); }
  uint32_t get(hx5_field) const;
  uint32_t get_extra(hx5_field) const;  // of the SDWA or DPP word
  bool has(hx5_opf flag) const { return opcode && opcode->opf.has(flag); }
  // What the second word of a short instruction is; nothing for a literal or none.
  std::optional<hx5_enc> extra() const;
};

// Tells a number format from a data format, which is 0.
constexpr uint32_t hx5_number_format = 0x30000;

class hx5_isa {
 public:
  explicit constexpr hx5_isa(const hx5_isa_tables& tables) : t_(tables) {}
  hx5_backend backend() const;

  hx5_rows<hx5_encoding_rec> encodings() const;
  hx5_rows<hx5_opcode_rec> opcodes() const;
  hx5_rows<hx5_operand_rec> operands() const;

  // Any two words may be given.
  hx5_inst decode(uint32_t word, uint32_t next_word) const;

  // The first encoding, in table order, that has the word.
  const hx5_encoding_rec* get_encoding(uint32_t word) const;
  const hx5_encoding_rec* lookup_encoding(hx5_enc) const;
  // A field of an encoding, or of the SDWA or DPP word.
  hx5_bits bits(hx5_enc, hx5_field) const;

  // The opcode of a number read from an instruction. VOP3 holds the short encodings' opcodes, too.
  const hx5_opcode_rec* get_opcode(hx5_enc, uint32_t opcode) const;
  // By its name in small letters, as listings write it.
  const hx5_opcode_rec* find_opcode(std::string_view name) const;
  // From a number in VOP3 to that in the opcode's own encoding; others stay as they are.
  hx5_opcode_number native_opcode(hx5_enc, uint32_t opcode) const;
  // The number with which an opcode is written in VOP3.
  uint32_t vop3_opcode(const hx5_opcode_rec&) const;

  // The first form, in table order, whose required flags are all given.
  const hx5_operand_rec* get_operand(hx5_enc encoding, hx5_enc native, hx5_sen, hx5_opf_set) const;

  hx5_rows<hx5_enum_rec> names(hx5_enum) const;
  // The row of a value; null when it has none.
  const hx5_enum_rec* find_name(hx5_enum, uint32_t value) const;
  // What a name of the language stands for.
  std::optional<uint32_t> lookup(hx5_nametree, std::string_view name) const;
  // A buffer's data format (kind 0) or number format; "DFMT_UNK_16" for a value without name.
  std::string fmt_to_name(uint32_t kind, uint32_t value) const;

 private:
  const hx5_isa_tables& t_;
};

const hx5_isa& hx5_get_isa(hx5_backend);

// False when the opcode needs a capability that the chip lacks.
bool hx5_opcode_asic_compatible(const hx5_opcode_rec&, const asic_entry&);

}  // namespace hx5
