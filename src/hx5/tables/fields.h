#pragma once
#include "hx5/tables/tables.h"

namespace hx5 {

// Bit fields that lie in the same place on all four generations.
namespace tables {

using E = hx5_enc;
using B = hx5_field;

constexpr field_row common_fields[] = {
    {E::SOP1, B::OP, {8, 8}},       {E::SOP1, B::SDST, {16, 7}},     {E::SOP1, B::SSRC0, {0, 8}},

    {E::SOPC, B::OP, {16, 7}},      {E::SOPC, B::SSRC0, {0, 8}},     {E::SOPC, B::SSRC1, {8, 8}},

    {E::SOPP, B::OP, {16, 7}},      {E::SOPP, B::SIMM16, {0, 16}},

    {E::SOPK, B::OP, {23, 5}},      {E::SOPK, B::SDST, {16, 7}},     {E::SOPK, B::SIMM16, {0, 16}},

    {E::SOP2, B::OP, {23, 7}},      {E::SOP2, B::SDST, {16, 7}},     {E::SOP2, B::SSRC0, {0, 8}},
    {E::SOP2, B::SSRC1, {8, 8}},

    {E::VOP1, B::OP, {9, 8}},       {E::VOP1, B::VDST, {17, 8}},     {E::VOP1, B::SRC0, {0, 9}},

    {E::VOPC, B::OP, {17, 8}},      {E::VOPC, B::SRC0, {0, 9}},      {E::VOPC, B::VSRC1, {9, 8}},

    {E::VOP2, B::OP, {25, 6}},      {E::VOP2, B::VDST, {17, 8}},     {E::VOP2, B::SRC0, {0, 9}},
    {E::VOP2, B::VSRC1, {9, 8}},

    {E::VINTRP, B::OP, {16, 2}},    {E::VINTRP, B::VDST, {18, 8}},   {E::VINTRP, B::VSRC0, {0, 8}},
    {E::VINTRP, B::ATTR, {10, 6}},  {E::VINTRP, B::CHAN, {8, 2}},

    {E::VOP3, B::VDST, {0, 8}},     {E::VOP3, B::SDST, {8, 7}},      {E::VOP3, B::ABS, {8, 3}},
    {E::VOP3, B::SRC0, {32, 9}},    {E::VOP3, B::SRC1, {41, 9}},     {E::VOP3, B::SRC2, {50, 9}},
    {E::VOP3, B::OMOD, {59, 2}},    {E::VOP3, B::NEG, {61, 3}},

    {E::DS, B::OFFSET, {0, 16}},    {E::DS, B::OFFSET0, {0, 8}},     {E::DS, B::OFFSET1, {8, 8}},
    {E::DS, B::VADDR, {32, 8}},     {E::DS, B::VDATA, {40, 8}},      {E::DS, B::VDATA1, {48, 8}},
    {E::DS, B::VDST, {56, 8}},

    {E::MUBUF, B::OP, {18, 7}},     {E::MUBUF, B::OFFSET, {0, 12}},  {E::MUBUF, B::OFFEN, {12, 1}},
    {E::MUBUF, B::IDXEN, {13, 1}},  {E::MUBUF, B::GLC, {14, 1}},     {E::MUBUF, B::LDS, {16, 1}},
    {E::MUBUF, B::VADDR, {32, 8}},  {E::MUBUF, B::VDATA, {40, 8}},   {E::MUBUF, B::SRSRC, {48, 5}},
    {E::MUBUF, B::TFE, {55, 1}},    {E::MUBUF, B::SOFFSET, {56, 8}},

    {E::MTBUF, B::OFFSET, {0, 12}}, {E::MTBUF, B::OFFEN, {12, 1}},   {E::MTBUF, B::IDXEN, {13, 1}},
    {E::MTBUF, B::GLC, {14, 1}},    {E::MTBUF, B::DFMT, {19, 4}},    {E::MTBUF, B::NFMT, {23, 3}},
    {E::MTBUF, B::VADDR, {32, 8}},  {E::MTBUF, B::VDATA, {40, 8}},   {E::MTBUF, B::SRSRC, {48, 5}},
    {E::MTBUF, B::SLC, {54, 1}},    {E::MTBUF, B::TFE, {55, 1}},     {E::MTBUF, B::SOFFSET, {56, 8}},

    {E::MIMG, B::OP, {18, 7}},      {E::MIMG, B::DMASK, {8, 4}},     {E::MIMG, B::UNORM, {12, 1}},
    {E::MIMG, B::GLC, {13, 1}},     {E::MIMG, B::DA, {14, 1}},       {E::MIMG, B::R128, {15, 1}},
    {E::MIMG, B::TFE, {16, 1}},     {E::MIMG, B::LWE, {17, 1}},      {E::MIMG, B::SLC, {25, 1}},
    {E::MIMG, B::VADDR, {32, 8}},   {E::MIMG, B::VDATA, {40, 8}},    {E::MIMG, B::SRSRC, {48, 5}},
    {E::MIMG, B::SSAMP, {53, 5}},

    {E::EXP, B::EN, {0, 4}},        {E::EXP, B::TARGET, {4, 6}},     {E::EXP, B::COMPR, {10, 1}},
    {E::EXP, B::DONE, {11, 1}},     {E::EXP, B::VM, {12, 1}},        {E::EXP, B::VSRC0, {32, 8}},
    {E::EXP, B::VSRC1, {40, 8}},    {E::EXP, B::VSRC2, {48, 8}},     {E::EXP, B::VSRC3, {56, 8}},

    {E::FLAT, B::OP, {18, 7}},      {E::FLAT, B::GLC, {16, 1}},      {E::FLAT, B::SLC, {17, 1}},
    {E::FLAT, B::VADDR, {32, 8}},   {E::FLAT, B::VDATA, {40, 8}},    {E::FLAT, B::TFE, {55, 1}},
    {E::FLAT, B::VDST, {56, 8}},
};

}  // namespace tables

}  // namespace hx5
