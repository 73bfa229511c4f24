#pragma once
#include <string>
#include <unordered_map>
#include <vector>

#include "hx5/hx5.h"
#include "hx5/language/value.h"

namespace hx5 {

// A word of a clause.
struct code_position {
  uint32_t clause;
  uint32_t word;
};

// A shader as it comes about: clauses of code, the places that refer to other code, and the settings. Every
// shader has its own, so that one may be built while another is.
class shader_build {
 public:
  explicit shader_build(memory_budget& budget) : memory_(budget) {}
  shader_build(const shader_build&) = delete;

  hx5_shader_settings settings;
  bool takes_clauses = false;  // while a shader is being built

  // ---- Clauses ----
  bool in_clause() const { return in_clause_; }
  void start_clause();
  void end_clause() { in_clause_ = false; }

  void emit(const uint32_t* words, size_t count);

  // ---- References, from the word that comes next, whose lower half takes the distance ----
  void define_label(uint32_t label);
  void refer_to_label(uint32_t label, uint32_t place);
  void refer_to_word(uint32_t word, uint32_t place);
  // To the code of a call, which is the same for equal calls.
  void refer_to_call(uint32_t closure, bool is_unique, uint32_t place);

  // The calls that the code refers to, in their order; more may come while their clauses are written.
  size_t calls() const { return calls_.size(); }
  uint32_t call(size_t i) const { return calls_[i].closure; }
  void start_call(size_t i) { calls_[i].clause = static_cast<uint32_t>(clauses_.size()); }

  // The clauses one after the other, all references resolved. An error's place is handed to `blame`.
  template <class Blame>
  std::vector<uint32_t> link(Blame blame) {
    return link_all([](void* b, uint32_t place) { (*static_cast<Blame*>(b))(place); }, &blame);
  }

 private:
  struct reference {
    code_position from;
    uint32_t target;
    uint32_t place;
  };
  struct called {
    uint32_t closure;
    uint32_t clause;
  };
  using blame_function = void (*)(void*, uint32_t place);

  code_position here() const;
  std::vector<uint32_t> link_all(blame_function, void*);
  void patch(std::vector<uint32_t>& code, const reference&, int64_t target) const;

  memory_share memory_;
  bool in_clause_ = false;
  std::vector<std::vector<uint32_t>> clauses_;
  std::vector<uint32_t> starts_;

  std::unordered_map<uint32_t, code_position> labels_;
  std::vector<reference> label_references_, word_references_, call_references_;
  std::vector<called> calls_;
  std::unordered_map<uint32_t, uint32_t> call_of_;  // by closure
};

// What hx5_pack_reg_stream does, but an error is thrown.
void pack_registers(int type, hx5_shader&);

// Where the system's values lie, by the settings that turn them on.
void update_sgpr_names(hx5_shader_settings&);

// One of them by the number of its name; `otherwise` tells what it lacks when it isn't there.
struct system_sgpr {
  bool is_there;
  int position;
  const char* otherwise;
};
system_sgpr find_system_sgpr(const hx5_shader_settings&, uint32_t number);
// Settings that move a value which the code has already read are an error.
void check_read_sgprs(const hx5_shader_settings&);

}  // namespace hx5
