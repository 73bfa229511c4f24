/*
 * Splits 32-bit register words into named bit ranges, with one table for each register and one
 * entry for each field. An entry joins the text of a label to its range and to the chip
 * generations that have the field, so one table can serve both layouts. The tables are constant
 * data, and their reader has to heed the layout before it takes an entry's bits.
 */
#pragma once
#include <cstdint>

// The fields of the registers that a shader sets up, as the dumps of the chips before the PD family show
// them.
namespace sc::older {

// Both bits belong to the field, so its width is lastBit - firstBit + 1: 0 and 7 span eight bits,
// 29 and 29 just one. The tables fill the members by position, so their order matters.
struct RegisterField {
  const char* label;  // filled up with blanks
  uint8_t firstBit;
  uint8_t lastBit;
  enum Layout : uint8_t {
    All,
    Dovr,
    Marb
  } layout;  // the generations that have it: Dovr and Selk, Marb and Quen
};

// With 0x00000203, bits 0 to 7 give 3 for NUM_GPRS and bits 8 to 15 give 2 for STACK_SIZE.
constexpr RegisterField kSQ_PGM_RESOURCES[] = {
    {"SQ_PGM_RESOURCES:NUM_GPRS     ", 0, 7, RegisterField::All},
    {"SQ_PGM_RESOURCES:STACK_SIZE           ", 8, 15, RegisterField::All},
    {"SQ_PGM_RESOURCES:FETCH_CACHE_LINES    ", 24, 26, RegisterField::Dovr},
    {"SQ_PGM_RESOURCES:PRIME_CACHE_ENABLE   ", 29, 29, RegisterField::All},
};

constexpr RegisterField kSPI_PS_IN_CONTROL_0[] = {
    {"SPI0:NUM_INTERP           ", 0, 5, RegisterField::All},
    {"SPI0:POSITION_ENA         ", 8, 8, RegisterField::All},
    {"SPI0:POSITION_CENTROID    ", 9, 9, RegisterField::All},
    {"SPI0:POSITION_ADDR        ", 10, 14, RegisterField::All},
    {"SPI0:PARAM_GEN            ", 15, 18, RegisterField::All},
    {"SPI0:PARAM_GEN_ADDR       ", 19, 25, RegisterField::Dovr},
    {"SPI0:BARYC_SAMPLE_CNTL    ", 26, 27, RegisterField::Dovr},
    {"SPI0:PERSP_GRADIENT_ENA   ", 28, 28, RegisterField::All},
    {"SPI0:LINEAR_GRADIENT_ENA   ", 29, 29, RegisterField::All},
    {"SPI0:POSITION_SAMPLE   ", 30, 30, RegisterField::All},
    {"SPI0:BARYC_SAMPLE_ENA   ", 31, 31, RegisterField::Dovr},
};

// Entries don't follow bit order: bit 24 comes right after bit 0, and bit 1 begins the last entry.
constexpr RegisterField kSPI_PS_IN_CONTROL_1[] = {
    {"SPI1:GEN_INDEX_PIX        ", 0, 0, RegisterField::All},
    {"SPI1:FIXED_PT_POSITION_ENA       ", 24, 24, RegisterField::All},
    {"SPI1:FIXED_PT_POSITION_ADDR      ", 25, 29, RegisterField::All},
    {"SPI1:FRONT_FACE_ENA       ", 8, 8, RegisterField::All},
    {"SPI1:FRONT_FACE_ADDR      ", 12, 16, RegisterField::All},
    {"SPI1:FRONT_FACE_CHAN      ", 9, 10, RegisterField::Dovr},
    {"SPI1:FOG_ADDR             ", 17, 23, RegisterField::All},
    {"SPI1:GEN_INDEX_PIX_ADDR   ", 1, 7, RegisterField::Dovr},
};

constexpr RegisterField kSPI_PS_IN_CONTROL_2[] = {
    {"SPI2:LINE_STIPPLE_TEX_ENA        ", 8, 8, RegisterField::Marb},
    {"SPI2:LINE_STIPPLE_TEX_ADDR       ", 0, 7, RegisterField::Marb},
};

// Fields are two bits wide and start four bits apart, so a value can reach 3 despite the ENA in
// its label. 0x00000021 holds 1 for PERSP_CENTER_ENA and 2 for PERSP_CENTROID_ENA.
constexpr RegisterField kSPI_BARYC_CNTL[] = {
    {"SPI_BARYC_CNTL:PERSP_CENTER_ENA      ", 0, 1, RegisterField::Marb},
    {"SPI_BARYC_CNTL:PERSP_CENTROID_ENA    ", 4, 5, RegisterField::Marb},
    {"SPI_BARYC_CNTL:PERSP_SAMPLE_ENA      ", 8, 9, RegisterField::Marb},
    {"SPI_BARYC_CNTL:PERSP_PULL_MODEL_ENA  ", 12, 13, RegisterField::Marb},
    {"SPI_BARYC_CNTL:LINEAR_CENTER_ENA     ", 16, 17, RegisterField::Marb},
    {"SPI_BARYC_CNTL:LINEAR_CENTROID_ENA   ", 20, 21, RegisterField::Marb},
    {"SPI_BARYC_CNTL:LINEAR_SAMPLE_ENA     ", 24, 25, RegisterField::Marb},
};

constexpr RegisterField kSPI_INPUT_Z[] = {
    {"SPI:PROVIDE_Z_TO_SPI     ", 0, 0, RegisterField::All},
};

// The enclosing namespace sc has a table of this name with other bits: ALPHA_TO_MASK_DISABLE is
// bit 12 here and bit 11 there. Inside sc::older the plain name means this one.
constexpr RegisterField kDB_SHADER_CONTROL[] = {
    {"DB:Z_EXPORT_ENABLE           ", 0, 0, RegisterField::All},
    {"DB:STENCIL_REF_EXPORT_ENABLE ", 1, 1, RegisterField::All},
    {"DB:MASK_EXPORT_ENABLE        ", 8, 8, RegisterField::All},
    {"DB:ALPHA_TO_MASK_DISABLE     ", 12, 12, RegisterField::All},
    {"DB:Z_ORDER                   ", 4, 5, RegisterField::All},
    {"DB:KILL_ENABLE               ", 6, 6, RegisterField::All},
    {"DB:DB_SOURCE_FORMAT          ", 13, 14, RegisterField::Marb},
    {"DB:CONSERVATIVE_Z_EXPORT     ", 16, 17, RegisterField::Marb},
    {"DB:DEPTH_BEFORE_SHADER       ", 15, 15, RegisterField::Marb},
    {"DB:EXEC_ON_HIER_FAIL         ", 10, 10, RegisterField::Marb},
    {"DB:EXEC_ON_NOOP              ", 11, 11, RegisterField::Marb},
};

}  // namespace sc::older
