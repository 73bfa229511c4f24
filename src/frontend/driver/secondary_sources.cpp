#include "frontend/driver/secondary_sources.h"

#include "frontend/decl/declarations.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/diag/termination.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/host/output.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/lex/scanner.h"
#include "frontend/preproc/precompiled_headers.h"
#include "frontend/symbols/correspondence.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/templates/exported.h"
#include "frontend/types/local_pack.h"

namespace fe {
namespace {

// The tokens of the source, or none after an error.
std::string_view preprocessed_text(const a_secondary_source& source,
                                   const a_source_preprocessor& preprocess) {
  std::string text, log;
  const an_exit_status status = preprocess(source, text, log);
  f_error->write(log);
  if (status == exit_terminated) throw a_terminated_compilation{};
  if (status == exit_errors) ++total_errors;
  return status == exit_compiled ? std::string_view(copy_string(text), text.size()) : std::string_view();
}

void read_source(const char* name, std::string_view text) {
  const a_translation_unit_trace trace(name);
  const a_local_pack pack(0, nullptr);
  const a_scoped_value fp_contract(curr_fp_contract_state, spv_default);
  const a_scoped_value fenv_access(curr_fenv_access_state, spv_default);
  const a_scoped_value cx_limited_range(curr_cx_limited_range_state, spv_default);
  begin_secondary_translation_unit(name, !settings.trans_unit_test_mode);
  replay_whole_source(text);
  skip_to_next_source();
  translation_unit();
  set_trans_unit_correspondences();
}

}  // namespace

void read_secondary_sources(const std::vector<a_secondary_source>& sources,
                            const a_source_preprocessor& preprocess) {
  if (!settings.trans_unit_test_mode && !lacks_exported_definitions()) return;
  for (const a_secondary_source& source : sources) {
    const std::string_view text = total_errors ? std::string_view() : preprocessed_text(source, preprocess);
    if (total_errors) break;
    read_source(copy_string(source.source_name), text);
  }
  if (translation_units) switch_translation_unit(translation_units);
}

}  // namespace fe
