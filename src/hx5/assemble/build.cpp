// Clauses of a shader, and the references between them.
#include "hx5/assemble/build.h"

namespace hx5 {

// Collects a shader's code clause by clause and joins the clauses into one block at the end. While
// code is emitted, a reference is stored only as the position of the word that will hold it plus
// its target, because a clause's final start isn't known yet. Each call target becomes a clause of
// its own, and link_all lays the clauses out before it fills in distances. The rest assigns scalar
// registers to the values that the system supplies. Code that reads such a value leaves a note in
// the settings, so that a later change of settings which moves it can be detected.
void shader_build::start_clause() {
  memory_.take(128);
  clauses_.emplace_back();
  in_clause_ = true;
}

void shader_build::emit(const uint32_t* words, size_t count) {
  if (!in_clause_) et_error("CLAUSE", "It is not possible to emit opcodes outside a clause.");
  memory_.take(2 * count * sizeof(uint32_t));  // once more when clauses are joined
  clauses_.back().insert(clauses_.back().end(), words, words + count);
}

// Needs a clause to have been started, as it looks at the last one. The position is that of the
// next word to be emitted, so a reference has to be recorded before its instruction's words are.
code_position shader_build::here() const {
  return {static_cast<uint32_t>(clauses_.size() - 1), static_cast<uint32_t>(clauses_.back().size())};
}

void shader_build::define_label(uint32_t label) {
  if (!in_clause_) et_error("CLAUSE", "it's not possible to create labels outside a clause");
  memory_.take(64);
  // Labels are shared by all clauses of the shader, so the same one can't be defined in two of
  // them. A label behind a clause's last word ends up at the start of the clause that follows.
  if (!labels_.emplace(label, here()).second) et_error("LBLDEF", "label redefined");
}

void shader_build::refer_to_label(uint32_t label, uint32_t place) {
  memory_.take(2 * sizeof(reference));
  label_references_.push_back({here(), label, place});
}

void shader_build::refer_to_word(uint32_t word, uint32_t place) {
  memory_.take(2 * sizeof(reference));
  word_references_.push_back({here(), word, place});
}

void shader_build::refer_to_call(uint32_t closure, bool is_unique, uint32_t place) {
  auto next = static_cast<uint32_t>(calls_.size());
  // emplace keeps an entry that is already there, so a repeated closure yields its earlier index
  // and only a new one yields `next`. A unique call bypasses the map, and later equal calls won't
  // share its code.
  uint32_t call = is_unique ? next : call_of_.emplace(closure, next).first->second;
  // The clause number 0 is a placeholder until start_call sets it to the clause that start_clause
  // adds next, hence start_call has to come first.
  if (call == next) calls_.push_back({closure, 0});
  memory_.take(128);
  call_references_.push_back({here(), call, place});
}

void shader_build::patch(std::vector<uint32_t>& code, const reference& from, int64_t target) const {
  // Signed 64 bits, so that a backward distance comes out negative instead of wrapping around.
  const int64_t site = int64_t{starts_[from.from.clause]} + from.from.word;
  // Distances count from the word behind the reference. With the site at 13, target 20 gives 6,
  // and target 10 gives -4, stored as 0xFFFC.
  const int64_t distance = target - site - 1;
  if (distance < INT16_MIN || distance > INT16_MAX)
    et_error("RELOCS", "Target address too far away (" + std::to_string(distance) + " out of range).");
  // The distance is merged by OR, so the lower half of the emitted word has to be zero until now.
  code[site] |= static_cast<uint16_t>(distance);
}

std::vector<uint32_t> shader_build::link_all(blame_function blame, void* to) {
  std::vector<uint32_t> code;
  // All starts must be known before the first patch, since a reference may lead forward into a
  // later clause.
  for (const auto& clause : clauses_) {
    starts_.push_back(static_cast<uint32_t>(code.size()));
    code.insert(code.end(), clause.begin(), clause.end());
  }
  for (const reference& r : call_references_) {
    // Set before anything that can fail, so that an error is reported at the reference being
    // resolved.
    blame(to, r.place);
    const uint32_t clause = calls_[r.target].clause;
    // The clause number equals the count of clauses when a call was started but no clause followed
    // it.
    if (clause >= clauses_.size() || clauses_[clause].empty())
      et_error("SUBLEN", "clause length cannot be 0");
    patch(code, r, starts_[clause]);
  }
  for (const reference& r : label_references_) {
    blame(to, r.place);
    auto label = labels_.find(r.target);
    if (label == labels_.end()) et_error("NLABEL", "label referenced but not defined");
    // A label's word counts within its clause: word 3 of a clause that starts at 12 is word 15 of
    // the code.
    patch(code, r, int64_t{starts_[label->second.clause]} + label->second.word);
  }
  for (const reference& r : word_references_) {
    blame(to, r.place);
    // A plain number is a word index from the start of the clause that holds the reference, not
    // from the start of the code.
    patch(code, r, int64_t{starts_[r.from.clause]} + r.target);
  }
  return code;
}

void update_sgpr_names(hx5_shader_settings& s) {
  const bool is_gs = s.type == HX5_GS, is_es = s.type == HX5_ES;
  // System values follow the user registers without gaps. With 4 user registers, a VS with so_en
  // and so_base_en[0] set to 1 and nothing else on has its state in 4, the write index in 5, base
  // 0 in 6 and scratch in 7.
  uint32_t next = s.s_vs_state = s.user_sgpr_count;
  next += s.type == HX5_PS || (s.type == HX5_VS && (s.so_en || s.oc_lds_en));
  auto place = [&](int& position, int used) {
    // A value that is off still gets a position, the same as the next one's, so a position means
    // nothing without its setting.
    position = static_cast<int>(next);
    next += used;
  };
  place(s.s_wave_cnt, s.wave_cnt_en);
  place(s.s_so_write_index, s.so_en);
  for (int i = 0; i < 4; ++i) place(s.s_so_base_offset[i], s.so_base_en[i]);
  place(s.s_offchip_lds, s.oc_lds_en);
  // These registers have no field in the settings. find_system_sgpr works out their places again
  // from s_offchip_lds, so the two functions must change together.
  next += (s.oc_lds_en && is_es) + (is_gs || is_es) + is_gs;
  for (int i = 0; i < 3; ++i) place(s.s_tgid[i], s.tgid_en[i]);
  place(s.s_tg_size, s.tg_size_en);
  place(s.s_tf_base, s.type == HX5_HS);
  s.s_scratch = static_cast<int>(next);
}

system_sgpr find_system_sgpr(const hx5_shader_settings& s, uint32_t number) {
  const bool is_gs = s.type == HX5_GS, is_es = s.type == HX5_ES;
  const bool has_state = s.type == HX5_PS || (s.type == HX5_VS && (s.so_en || s.oc_lds_en));
  const char* const no_lds = "requires offchip LDS be enabled.";
  // The last three stand between the values that have a place in the settings.
  const int behind_lds = s.s_offchip_lds + s.oc_lds_en;
  const int behind_is_offchip = behind_lds + (s.oc_lds_en && is_es);
  // The index is the number of the value's name and also its index in read_sgprs, so the order of
  // the rows must not change.
  const system_sgpr values[] = {
      {false, 0, "not a named GPR."},
      {s.scratch_en != 0, s.s_scratch, "requires scratch be enabled."},
      {has_state, s.s_vs_state, "requires SO or offchip LDS be enabled."},
      {s.so_en != 0, s.s_so_write_index, "requires SO be enabled."},
      {s.so_base_en[0] != 0, s.s_so_base_offset[0], "requires SO base 0 be enabled."},
      {s.so_base_en[1] != 0, s.s_so_base_offset[1], "requires SO base 1 be enabled."},
      {s.so_base_en[2] != 0, s.s_so_base_offset[2], "requires SO base 2 be enabled."},
      {s.so_base_en[3] != 0, s.s_so_base_offset[3], "requires SO base 3 be enabled."},
      {s.oc_lds_en != 0, s.s_offchip_lds, no_lds},
      {s.oc_lds_en && is_es, behind_lds, no_lds},
      {is_gs || is_es, behind_is_offchip, "only available in GS and ES shaders."},
      {is_gs, behind_is_offchip + 1, "only available in GS shaders."},
      {s.tg_size_en != 0, s.s_tg_size, "requires threadgroup size be enabled."},
      {s.type == HX5_HS, s.s_tf_base, "only available in HS shaders."},
      {s.tgid_en[0] != 0, s.s_tgid[0], "requires threadgroup ID X be enabled."},
      {s.tgid_en[1] != 0, s.s_tgid[1], "requires threadgroup ID Y be enabled."},
      {s.tgid_en[2] != 0, s.s_tgid[2], "requires threadgroup ID Z be enabled."},
      {s.wave_cnt_en != 0, s.s_wave_cnt, "requires wave count be enabled."},
      {s.dispatch_draw_en != 0, s.s_global_wave_id, "only available in VS shaders."},
  };
  static_assert(std::size(values) == std::size(decltype(s.read_sgprs){}));
  // An unknown number falls back to row 0, which is never there, so the caller gets a message and
  // no read outside the table.
  return values[number < std::size(values) ? number : 0];
}

void check_read_sgprs(const hx5_shader_settings& s) {
  for (uint32_t i = 0; i < std::size(s.read_sgprs); ++i) {
    const system_sgpr now = find_system_sgpr(s, i);
    // An entry is the position plus one, with 0 for a value never read. A value read from register
    // 5 is noted as 6; if a setting then pushes it to 6, the comparison is 7 against 6 and fails.
    if (s.read_sgprs[i] && (!now.is_there || now.position + 1 != s.read_sgprs[i]))
      et_error("GPRNAM", "a setting moves a system value that an instruction has already read");
  }
}

}  // namespace hx5
