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
  a_seq_number_lookup_entry* seq_number_lookup_entries = nullptr;
  const char* compiler_version = nullptr;
  const char* time_of_compilation = nullptr;
  an_alignment default_max_member_alignment = 0;  // 0: none
  bool plain_chars_are_signed = true;
  bool short_enums = false;
  bool default_nocommon = false;
  bool UCN_identifiers_used = false;
};

inline thread_local an_il_header il_header;

}  // namespace fe
