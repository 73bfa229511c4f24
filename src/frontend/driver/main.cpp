// A run from its start to its end.
#include <algorithm>
#include <ctime>
#include <utility>

#include "frontend/classes/pending_bodies.h"
#include "frontend/decl/declarations.h"
#include "frontend/decl/operator_functions.h"
#include "frontend/decl/own_declarations.h"
#include "frontend/diag/termination.h"
#include "frontend/driver/command_line.h"
#include "frontend/driver/secondary_sources.h"
#include "frontend/driver/settings.h"
#include "frontend/frontend.h"
#include "frontend/host/debug.h"
#include "frontend/host/files.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/needed.h"
#include "frontend/il_text/space_used.h"
#include "frontend/lex/keywords.h"
#include "frontend/lex/positions.h"
#include "frontend/lower/lower.h"
#include "frontend/lower/static_objects.h"
#include "frontend/lower/virtual_tables.h"
#include "frontend/mangle/mangle.h"
#include "frontend/opencl/environment.h"
#include "frontend/opencl/kernel_meta.h"
#include "frontend/preproc/directives.h"
#include "frontend/preproc/extensions.h"
#include "frontend/preproc/includes.h"
#include "frontend/preproc/listings.h"
#include "frontend/preproc/macros.h"
#include "frontend/preproc/precompiled_headers.h"
#include "frontend/symbols/inline_definitions.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/templates/il_templates.h"
#include "frontend/templates/trials.h"
#include "support/large_stack.h"

namespace fe {
namespace {

constexpr std::string_view kernel_exec_definition =
    "kernel_exec(X, typen)=kernel __attribute__((work_group_size_hint(X, 1, 1))) "
    "__attribute__((vec_type_hint(typen)))";

struct a_time_used {
  double processor = 0, elapsed = 0;
};

void display_time_used(const char* label, const a_time_used& time) {
  if (settings.display_compilation_time)
    f_error->print("%-30s %10.2f (CPU) %10.2f (elapsed)\n", label, time.processor, time.elapsed);
}

class a_timer {
 public:
  // The clocks take longer than some of what they measure.
  a_time_used time_used() const {
    if (!settings.display_compilation_time) return {};
    return {seconds(CLOCK_THREAD_CPUTIME_ID) - processor_, seconds(CLOCK_MONOTONIC) - elapsed_};
  }

 private:
  static double seconds(clockid_t clock) {
    timespec time{};
    clock_gettime(clock, &time);
    return time.tv_sec + time.tv_nsec * 1e-9;
  }

  double processor_ = seconds(CLOCK_THREAD_CPUTIME_ID);
  double elapsed_ = seconds(CLOCK_MONOTONIC);
};

// Enters all that the source finds in place.
void fe_translation_unit_init(std::vector<a_def_undef> defs_from_cmd_line) {
  const a_scoped_value level(debug_level, kiv_opencl_enable_debug_predefined_entities ? debug_level : 0);
  cl_khr_fp64_enable = settings.kiv_opencl_language_version == opencl_none || settings.kiv_enable_clang;
  keyword_init();
  defs_from_cmd_line.push_back({kernel_exec_definition, false});
  init_predefined_macros(defs_from_cmd_line);
  opencl_record_supported_extension();

  il_header.primary_scope = alloc_scope(sck_file, file_scope_number);
  push_file_scope(il_header.primary_scope);
  if (is_cplusplus() && settings.ignore_std_namespace) make_std_namespace_global();
  enter_system_specific_predeclared_symbols();
  if (is_cplusplus() && !is_opencl()) declare_global_allocation_functions();
  if (settings.microsoft_mode) declare_microsoft_names();
}

an_exit_status preprocess_secondary_source(const a_compilation& compilation, const a_secondary_source& source,
                                           std::string& text, std::string& log);

void parse(const a_compilation& compilation) {
  translation_unit();
  read_secondary_sources(compilation.secondary_sources,
                         [&](const a_secondary_source& source, std::string& text, std::string& log) {
                           return preprocess_secondary_source(compilation, source, text, log);
                         });
  if (is_cplusplus()) scan_pending_bodies(a_body_time::end_of_source);
}

void process_translation_unit(const a_compilation& compilation) {
  const a_translation_unit_trace trace(settings.primary_source_file_name);
  open_primary_source(compilation.source);
  settings.do_preprocessing_only ? cpp_driver() : parse(compilation);
  finish_listings();
  if (settings.list_macro_definitions) gen_pp_output_for_macro_definitions();
}

// Makes the IL what the back end expects.
void fe_wrapup() {
  const a_debug_trace trace(1, "fe_wrapup");
  for_each_translation_unit([] {
    oclMetaInstance->cookName(il_header.primary_scope);
    if (!reads_only_exported_templates()) wrapup_file_scope();
  });
  db_trace("source_file_for_seq_info", db_source_lines);
  if (!settings.trans_unit_test_mode) join_translation_units();
  if (is_cplusplus() && !total_errors) put_templates_into_il();
  if (is_cplusplus()) try_templates();
  if (is_cplusplus() && !settings.extern_inline_allowed) make_inline_functions_static();
  if (total_errors || settings.suppress_il_lowering) return;
  define_initialization_routines();
  define_virtual_tables();
  lower_names();
  lower_file_scope();
  set_needed_flags_at_end_of_file_scope();
  if (settings.remove_unneeded_entities) eliminate_unneeded_il_entries();
}

void close_listing_files() {
  close_output_file(f_pp_output, ec_preprocessing_output);
  close_output_file(f_raw_listing, ec_raw_listing);
  close_output_file(f_xref_info, ec_cross_reference);
}

// `total` is that of all sources so far.
an_exit_status compile(const a_compilation& compilation, a_time_used& total) {
  const a_timer timer;
  const OclMeta kernel_data;
  std::vector<a_def_undef> defs_from_cmd_line = proc_command_line(compilation.options);
  if (!compilation.further_sources.empty()) check_options_for_several_sources();
  if (compilation.change_settings) compilation.change_settings();
  fe_translation_unit_init(std::move(defs_from_cmd_line));
  process_translation_unit(compilation);
  if (!settings.do_preprocessing_only) fe_wrapup();
  close_listing_files();
  if (settings.display_space_used || debug_level > 0 || debug_flag_is_set("space_used")) show_space_used();
  display_time_used("Front end time", timer.time_used());

  if (!total_errors && !settings.suppress_back_end && compilation.back_end) {
    const a_timer back_end;
    compilation.back_end();
    display_time_used("Back end time", back_end.time_used());
  }
  write_signoff();
  const a_time_used time = timer.time_used();
  total = {total.processor + time.processor, total.elapsed + time.elapsed};
  if (compilation.further_sources.empty()) display_time_used("Total compilation time", total);
  return total_errors ? exit_errors : exit_compiled;
}

// The frame of every run. `work` gives the status unless a fatal message ends it.
an_exit_status run(const std::string& source_name, std::string& log,
                   const std::function<an_exit_status()>& work) {
  an_output log_output(log);
  f_error = f_debug = &log_output;
  settings.primary_source_file_name = source_name.c_str();
  a_run_memory memory;
  try {
    try {
      return work();
    } catch (const std::bad_alloc&) {
      pos_catastrophe(ec_out_of_memory, {});
    }
  } catch (const a_terminated_compilation&) {
    return exit_terminated;
  }
}

an_exit_status preprocess_secondary_source(const a_compilation& compilation, const a_secondary_source& source,
                                           std::string& text, std::string& log) {
  an_exit_status status = exit_terminated;
  const auto work = [&] {
    std::vector<a_def_undef> definitions =
        proc_command_line_for_preprocessor(compilation.options, source.options);
    if (compilation.change_settings) compilation.change_settings();
    settings.do_preprocessing_only = true;
    fe_translation_unit_init(std::move(definitions));
    open_primary_source(source.source);
    record_whole_source();
    text = take_whole_source();
    return total_errors ? exit_errors : exit_compiled;
  };
  kcl::runOnNewThread([&] { status = run(source.source_name, log, work); });
  return status;
}

an_exit_status run_on_own_thread(const a_compilation& compilation, a_time_used& total, std::string& log) {
  an_exit_status status = exit_terminated;
  const auto run_here = [&] {
    status = run(compilation.source_name, log, [&] { return compile(compilation, total); });
  };
  kcl::runOnLargeStack([&] {
    // A run begins with fresh thread-local variables.
    thread_local bool is_used = false;
    std::exchange(is_used, true) ? kcl::runOnNewThread(run_here) : run_here();
  });
  return status;
}

}  // namespace

an_exit_status dizcpfe(const a_compilation& compilation, std::string& log) {
  a_time_used total;
  an_exit_status worst = run_on_own_thread(compilation, total, log);
  if (compilation.further_sources.empty()) return worst;
  a_compilation next = compilation;
  for (const a_named_source& source : compilation.further_sources) {
    if (worst == exit_terminated) break;
    if (worst == exit_errors) next.back_end = nullptr;
    next.source_name = source.source_name;
    next.source = source.source;
    next.further_sources.erase(next.further_sources.begin());
    worst = std::max(worst, run_on_own_thread(next, total, log));
  }
  return worst;
}

}  // namespace fe
