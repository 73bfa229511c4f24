/*
 * Maps bit ranges of 32-bit register words to the labels under which a dump prints them. The stage
 * dumps load a register as one word and hand it to DumpFields together with its table; that walks
 * the entries in order, cuts out each value and prints it behind the label. The order of entries
 * is therefore the order of the printed lines, and a new field needs only a new entry. Bits
 * without an entry show up only in the register's whole word.
 */
#pragma once
#include <cstdint>

// The fields of the registers that a shader sets up, as the dumps show them.
namespace sc {

// Both bits are part of the field, and firstBit must not exceed lastBit, as DumpFields shifts by
// their difference. Bits 1 and 5 make a field of five bits with values from 0 to 31. The tables
// fill the members by position.
struct PdRegisterField {
  const char* label;  // filled up with blanks
  uint8_t firstBit;
  uint8_t lastBit;
  bool isAlwaysShown;  // the others are when they aren't 0
};

// USER_SGPR is printed even when it is 0. The word 0x0000000C gives just one line, USER_SGPR with
// 6, because bits 1 to 5 hold 00110 and the rest are 0.
constexpr PdRegisterField kSPI_SHADER_PGM_RSRC2_VS[] = {
    {"SSPRV:SCRATCH_EN            ", 0, 0, false},   {"SSPRV:USER_SGPR             ", 1, 5, true},
    {"SSPRV:TRAP_PRESENT          ", 6, 6, false},   {"SSPRV:OC_LDS_EN             ", 7, 7, false},
    {"SSPRV:SO_BASE0_EN           ", 8, 8, false},   {"SSPRV:SO_BASE1_EN           ", 9, 9, false},
    {"SSPRV:SO_BASE2_EN           ", 10, 10, false}, {"SSPRV:SO_BASE3_EN           ", 11, 11, false},
    {"SSPRV:SO_EN                 ", 12, 12, false}, {"SSPRV:EXCP_EN               ", 13, 21, false},
};

// These are flags of one bit each, shown only when set, so a word of 0 leaves nothing below the
// register's own line. 0x00010003 prints CLIP_DIST_ENA_0, CLIP_DIST_ENA_1 and USE_VTX_POINT_SIZE.
constexpr PdRegisterField kPA_CL_VS_OUT_CNTL[] = {
    {"PCVOC:CLIP_DIST_ENA_0       ", 0, 0, false},
    {"PCVOC:CLIP_DIST_ENA_1       ", 1, 1, false},
    {"PCVOC:CLIP_DIST_ENA_2       ", 2, 2, false},
    {"PCVOC:CLIP_DIST_ENA_3       ", 3, 3, false},
    {"PCVOC:CLIP_DIST_ENA_4       ", 4, 4, false},
    {"PCVOC:CLIP_DIST_ENA_5       ", 5, 5, false},
    {"PCVOC:CLIP_DIST_ENA_6       ", 6, 6, false},
    {"PCVOC:CLIP_DIST_ENA_7       ", 7, 7, false},
    {"PCVOC:CULL_DIST_ENA_0       ", 8, 8, false},
    {"PCVOC:CULL_DIST_ENA_1       ", 9, 9, false},
    {"PCVOC:CULL_DIST_ENA_2       ", 10, 10, false},
    {"PCVOC:CULL_DIST_ENA_3       ", 11, 11, false},
    {"PCVOC:CULL_DIST_ENA_4       ", 12, 12, false},
    {"PCVOC:CULL_DIST_ENA_5       ", 13, 13, false},
    {"PCVOC:CULL_DIST_ENA_6       ", 14, 14, false},
    {"PCVOC:CULL_DIST_ENA_7       ", 15, 15, false},
    {"PCVOC:USE_VTX_POINT_SIZE    ", 16, 16, false},
    {"PCVOC:USE_VTX_EDGE_FLAG     ", 17, 17, false},
    {"PCVOC:USE_VTX_RENDER_TARGET_INDX   ", 18, 18, false},
    {"PCVOC:USE_VTX_VIEWPORT_INDX   ", 19, 19, false},
    {"PCVOC:USE_VTX_KILL_FLAG     ", 20, 20, false},
    {"PCVOC:VS_OUT_MISC_VEC_ENA   ", 21, 21, false},
    {"PCVOC:VS_OUT_CCDIST0_VEC_ENA   ", 22, 22, false},
    {"PCVOC:VS_OUT_CCDIST1_VEC_ENA   ", 23, 23, false},
    {"PCVOC:VS_OUT_MISC_SIDE_BUS_ENA   ", 24, 24, false},
    {"PCVOC:USE_VTX_GS_CUT_FLAG   ", 25, 25, false},
};

// The count starts at bit 1, not 0: the word 0x0000000A prints VS_EXPORT_COUNT as 5.
constexpr PdRegisterField kSPI_VS_OUT_CONFIG[] = {
    {"SVOC:VS_EXPORT_COUNT        ", 1, 5, true},
    {"SVOC:VS_HALF_PACK           ", 6, 6, true},
    {"SVOC:VS_EXPORTS_FOG         ", 7, 7, true},
    {"SVOC:VS_OUT_FOG_VEC_ADDR    ", 8, 12, true},
};

// Four bits for each position export; 0x00000044 prints 4 for POS0 and POS1 and 0 for the other
// two.
constexpr PdRegisterField kSPI_SHADER_POS_FORMAT[] = {
    {"SSPF:POS0_EXPORT_FORMAT     ", 0, 3, true},
    {"SSPF:POS1_EXPORT_FORMAT     ", 4, 7, true},
    {"SSPF:POS2_EXPORT_FORMAT     ", 8, 11, true},
    {"SSPF:POS3_EXPORT_FORMAT     ", 12, 15, true},
};

// RAST_STREAM and RAST_STREAM_MASK are left out because DumpStreamOut prints one or the other,
// which a table can't express.
constexpr PdRegisterField kVGT_STRMOUT_CONFIG[] = {
    {"VGT_STRMOUT_CONFIG:STREAMOUT_0_EN ", 0, 0, true},
    {"VGT_STRMOUT_CONFIG:STREAMOUT_1_EN ", 1, 1, true},
    {"VGT_STRMOUT_CONFIG:STREAMOUT_2_EN ", 2, 2, true},
    {"VGT_STRMOUT_CONFIG:STREAMOUT_3_EN ", 3, 3, true},
};

// Bits 0 to 6 are laid out as for the vertex stage, but from bit 7 on the fields differ, so the
// tables can't be shared.
constexpr PdRegisterField kSPI_SHADER_PGM_RSRC2_PS[] = {
    {"SSPRP:SCRATCH_EN            ", 0, 0, true},  {"SSPRP:USER_SGPR             ", 1, 5, true},
    {"SSPRP:TRAP_PRESENT          ", 6, 6, true},  {"SSPRP:WAVE_CNT_EN           ", 7, 7, true},
    {"SSPRP:EXTRA_LDS_SIZE        ", 8, 15, true}, {"SSPRP:EXCP_EN               ", 16, 24, true},
};

constexpr PdRegisterField kSPI_PS_IN_CONTROL[] = {
    {"SPIC:NUM_INTERP             ", 0, 5, true},   {"SPIC:PARAM_GEN              ", 6, 6, true},
    {"SPIC:FOG_ADDR               ", 7, 13, true},  {"SPIC:BC_OPTIMIZE_DISABLE    ", 14, 14, true},
    {"SPIC:PASS_FOG_THROUGH_PS    ", 15, 15, true},
};

// Flags that are 0 are skipped: 0x00000302 prints PERSP_CENTER_ENA, POS_X_FLOAT_ENA and
// POS_Y_FLOAT_ENA.
constexpr PdRegisterField kSPI_PS_INPUT_ADDR[] = {
    {"SPIA:PERSP_SAMPLE_ENA       ", 0, 0, false},   {"SPIA:PERSP_CENTER_ENA       ", 1, 1, false},
    {"SPIA:PERSP_CENTROID_ENA     ", 2, 2, false},   {"SPIA:PERSP_PULL_MODEL_ENA   ", 3, 3, false},
    {"SPIA:LINEAR_SAMPLE_ENA      ", 4, 4, false},   {"SPIA:LINEAR_CENTER_ENA      ", 5, 5, false},
    {"SPIA:LINEAR_CENTROID_ENA    ", 6, 6, false},   {"SPIA:LINE_STIPPLE_TEX_ENA   ", 7, 7, false},
    {"SPIA:POS_X_FLOAT_ENA        ", 8, 8, false},   {"SPIA:POS_Y_FLOAT_ENA        ", 9, 9, false},
    {"SPIA:POS_Z_FLOAT_ENA        ", 10, 10, false}, {"SPIA:POS_W_FLOAT_ENA        ", 11, 11, false},
    {"SPIA:FRONT_FACE_ENA         ", 12, 12, false}, {"SPIA:ANCILLARY_ENA          ", 13, 13, false},
    {"SPIA:SAMPLE_COVERAGE_ENA    ", 14, 14, false}, {"SPIA:POS_FIXED_PT_ENA       ", 15, 15, false},
};

// CONSERVATIVE_Z_EXPORT has no entry, since DumpPSDataTravo prints it with the name of its value.
// Z_ORDER is shown even when it is 0.
constexpr PdRegisterField kDB_SHADER_CONTROL[] = {
    {"DB:Z_EXPORT_ENABLE       ", 0, 0, false},          {"DB:STENCIL_TEST_VAL_EXPORT_ENABLE ", 1, 1, false},
    {"DB:STENCIL_OP_VAL_EXPORT_ENABLE   ", 2, 2, false}, {"DB:Z_ORDER                  ", 4, 5, true},
    {"DB:KILL_ENABLE              ", 6, 6, false},       {"DB:COVERAGE_TO_MASK_ENABLE  ", 7, 7, false},
    {"DB:MASK_EXPORT_ENABLE       ", 8, 8, false},       {"DB:EXEC_ON_HIER_FAIL        ", 9, 9, false},
    {"DB:EXEC_ON_NOOP             ", 10, 10, false},     {"DB:ALPHA_TO_MASK_DISABLE    ", 11, 11, false},
    {"DB:DEPTH_BEFORE_SHADER      ", 12, 12, false},
};

// Four bits for each output, and outputs with 0 are skipped. 0x000000F1 prints 1 for OUTPUT0 and
// 15 for OUTPUT1.
constexpr PdRegisterField kCB_SHADER_MASK[] = {
    {"CB:OUTPUT0_ENABLE           ", 0, 3, false},   {"CB:OUTPUT1_ENABLE           ", 4, 7, false},
    {"CB:OUTPUT2_ENABLE           ", 8, 11, false},  {"CB:OUTPUT3_ENABLE           ", 12, 15, false},
    {"CB:OUTPUT4_ENABLE           ", 16, 19, false}, {"CB:OUTPUT5_ENABLE           ", 20, 23, false},
    {"CB:OUTPUT6_ENABLE           ", 24, 27, false}, {"CB:OUTPUT7_ENABLE           ", 28, 31, false},
};

// Unlike in the tables of the other stages, USER_SGPR is left out when it is 0. EXCP_EN follows
// TRAP_PRESENT at once, at bit 7.
constexpr PdRegisterField kSPI_SHADER_PGM_RSRC2_GS[] = {
    {"SSPRP::SCRATCH_EN         ", 0, 0, false},
    {"SSPRP::USER_SGPR          ", 1, 5, false},
    {"SSPRP::TRAP_PRESENT       ", 6, 6, false},
    {"SSPRP::EXCP_EN            ", 7, 15, false},
};

// The types have six bits each but aren't evenly spaced: they start at bits 0, 8, 16 and 22.
constexpr PdRegisterField kVGT_GS_OUT_PRIM_TYPE[] = {
    {"VGOPT:OUTPRIM_TYPE        ", 0, 5, true},      {"VGOPT:OUTPRIM_TYPE_1      ", 8, 13, true},
    {"VGOPT:OUTPRIM_TYPE_2      ", 16, 21, true},    {"VGOPT:OUTPRIM_TYPE_3      ", 22, 27, true},
    {"VGOPT:UNIQUE_TYPE_PER_STREAM ", 31, 31, true},
};

// Bit 1 has no entry. 0x0000000D prints ENABLE as 1 and CNT as 3, which is 13 >> 2.
constexpr PdRegisterField kVGT_GS_INSTANCE_CNT[] = {
    {"VGIC:ENABLE               ", 0, 0, false},
    {"VGIC:CNT                  ", 2, 8, false},
};

// EXCP_EN starts at bit 9 here, after TG_SIZE_EN, which the other graphics stages don't list.
constexpr PdRegisterField kSPI_SHADER_PGM_RSRC2_HS[] = {
    {"SSPRH:SCRATCH_EN            ", 0, 0, false}, {"SSPRH:USER_SGPR             ", 1, 5, true},
    {"SSPRH:TRAP_PRESENT          ", 6, 6, false}, {"SSPRH:OC_LDS_EN             ", 7, 7, false},
    {"SSPRH:TG_SIZE_EN            ", 8, 8, false}, {"SSPRH:EXCP_EN              ", 9, 17, false},
};

// The entries cover bits 0 to 30 without a gap. 0x00000090 prints USER_SGPR as 8 and TGID_X_EN as
// 1.
constexpr PdRegisterField kCOMPUTE_PGM_RSRC2[] = {
    {"COMPUTE_PGM_RSRC2:SCRATCH_EN     ", 0, 0, false},
    {"COMPUTE_PGM_RSRC2:USER_SGPR      ", 1, 5, true},
    {"COMPUTE_PGM_RSRC2:TRAP_PRESENT   ", 6, 6, false},
    {"COMPUTE_PGM_RSRC2:TGID_X_EN      ", 7, 7, false},
    {"COMPUTE_PGM_RSRC2:TGID_Y_EN      ", 8, 8, false},
    {"COMPUTE_PGM_RSRC2:TGID_Z_EN      ", 9, 9, false},
    {"COMPUTE_PGM_RSRC2:TG_SIZE_EN     ", 10, 10, false},
    {"COMPUTE_PGM_RSRC2:TIDIG_COMP_CNT ", 11, 12, false},
    {"COMPUTE_PGM_RSRC2:EXCP_EN_MSB__OX__FN ", 13, 14, false},
    {"COMPUTE_PGM_RSRC2:LDS_SIZE       ", 15, 23, false},
    {"COMPUTE_PGM_RSRC2:EXCP_EN        ", 24, 30, false},
};

}  // namespace sc
