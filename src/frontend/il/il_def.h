// The intermediate language: a graph of plain records that the parser builds and the back end reads.
//
// A record holds the fields of all its kinds side by side; those of another kind than its own stay zero.
#pragma once

#include "frontend/il/annotation_records.h"
#include "frontend/il/constant_records.h"
#include "frontend/il/entity_records.h"
#include "frontend/il/entry.h"
#include "frontend/il/expr_records.h"
#include "frontend/il/statement_records.h"
#include "frontend/il/type_records.h"

namespace fe {

// The root of the IL.
struct an_il_header {
  a_source_file* primary_source_file = nullptr;
  a_scope* primary_scope = nullptr;
  a_routine* main_routine = nullptr;
  bool short_enums = false;
  bool default_nocommon = false;
  bool near_and_far_are_enabled = false;  // machines with 16-bit and 32-bit pointers
  bool far_data_pointers = false;
  bool far_code_pointers = false;
};

inline thread_local an_il_header il_header;

}  // namespace fe
