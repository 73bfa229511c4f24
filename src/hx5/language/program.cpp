// Names, scopes and functions, and what the interface does with them.
#include "hx5/language/program.h"

#include <fstream>
#include <iostream>
#include <iterator>
#include <sstream>

#include "hx5/assemble/instruction.h"
#include "hx5/language/parser.h"
#include "hx5/language/scanner.h"

namespace hx5 {

// Keeps the tables behind names, strings, places, functions and declarations, and lets callers
// outside use them through functions that report failure in their result. A symbol holds indexes
// into those tables, with -1 for none, and closing a scope puts back what its declarations hid.
// Reading a text builds trees, then runs what stands outside functions; only after that does the
// interface look for functions that were used but not defined. The program stays in the context
// between calls, so a later text sees earlier declarations.
program::program(hx5_state& ctx) : ctx_(ctx), trees_(memory_), build_(&no_build_) { add_natives(); }

// ---- What texts name ----

symbol& program::find_symbol(std::string_view name) {
  auto found = symbols_.find(name);
  if (found != symbols_.end()) return found->second;
  memory_.take(sizeof(symbol) + name.size());
  // The map's key and the symbol's text are views of this string. A deque doesn't move its strings
  // when it grows at the end, so both views stay good.
  const std::string& kept = names_.emplace_back(name);
  symbol& made = symbols_[kept];
  made.text = kept;
  return made;
}

// Equal texts share a number: the first gets 0, another 1, and the first again 0. The size taken
// before the insertion is the index that a new string then gets in strings_.
uint32_t program::keep_string(std::string_view text) {
  auto [found, is_new] = string_of_.emplace(std::string(text), static_cast<uint32_t>(strings_.size()));
  if (is_new) {
    memory_.take(2 * text.size());
    strings_.emplace_back(text);
  }
  return found->second;
}

uint32_t program::keep_place(const hx5_place& place) {
  if (places_.empty() || places_.back().line != place.line || places_.back().file != place.file)
    places_.push_back(place);
  return static_cast<uint32_t>(places_.size() - 1);
}

void program::blame(uint32_t place) {
  if (place < places_.size()) ctx_.place = places_[place];
}

uint32_t program::function_of(symbol& name) {
  // A name gets its number at the first mention, so calls can be read before the definition; until
  // then the record waits with is_defined false.
  if (name.function < 0) {
    name.function = static_cast<int>(functions_.size());
    functions_.emplace_back().name = &name;
  }
  return static_cast<uint32_t>(name.function);
}

// ---- Scopes ----

void program::enter_function() {
  most_locals_ = 0;
  ++depth_;
  // Uses carry the generation in which they were read, so a new number keeps the jumps of this
  // function apart from earlier uses.
  ++generation_;
}

void program::leave_block() {
  close_scope();
  if (depth_ == 0) most_outside_ = std::max(most_outside_, most_locals_);
}

void program::close_scope() {
  --depth_;
  // Locals lie at the end in the order of their depth, above the globals, which have depth 0 and
  // are never popped.
  while (!declarations_.empty() && declarations_.back().depth > depth_) {
    declarations_.back().name->variable = declarations_.back().hidden;
    declarations_.pop_back();
    --live_locals_;
  }
  // Labels belong to the whole function and not to a block, so their names are forgotten only when
  // the outermost scope closes.
  if (depth_ > 0) return;
  for (symbol* name : label_names_) name->label = -1;
  most_labels_ = std::max(most_labels_, label_names_.size());
  label_names_.clear();
}

void program::leave_function(function_record& function) {
  // Counted first, as close_scope empties label_names_ at depth 0.
  function.labels = static_cast<uint32_t>(label_names_.size());
  close_scope();
  function.locals = std::exchange(most_locals_, 0);
  ++generation_;
}

static void declared_before(const symbol& name) {
  et_error("REDECL", "variable '" + std::string(name.text) + "' is already declared in this scope");
}

void program::declare_variable(symbol& name) {
  const bool is_local = name.variable >= 0 && declarations_[name.variable].depth > 0;
  if (depth_ == 0) {
    // A second declaration outside all blocks changes nothing: the variable keeps its slot and so
    // its value.
    if (name.variable >= 0) return;
    globals_.emplace_back();
    const auto slot = static_cast<uint32_t>(globals_.size() - 1) | slot::global;
    name.variable = static_cast<int>(declarations_.size());
    declarations_.push_back({&name, slot, 0, -1});
    return;
  }
  // A local may hide a global, but not another local, even one of an outer block, nor a label of
  // the function.
  if (is_local || name.label >= 0) declared_before(name);
  const int hidden = std::exchange(name.variable, static_cast<int>(declarations_.size()));
  // Slots are reused: two locals of a block get 0 and 1, and the next block starts at 0 again,
  // while most_locals_ stays 2.
  declarations_.push_back({&name, live_locals_++, depth_, hidden});
  most_locals_ = std::max(most_locals_, live_locals_);
}

void program::declare_label(symbol& name) {
  if ((name.variable >= 0 && declarations_[name.variable].depth > 0) || name.label >= 0)
    declared_before(name);
  name.label = static_cast<int>(label_names_.size());
  label_names_.push_back(&name);
  // Jumps that the function has made to it so far are the last ones that wait for the name.
  std::vector<function_record::use>& uses = functions_[name.function].uses;
  // Until now such a jump looked like a use of an undefined function. With uses of generations 1,
  // 1 and 3 while generation_ is 3, only the last node becomes a variable; the loop stops at the
  // older ones.
  for (; !uses.empty() && uses.back().generation == generation_; uses.pop_back()) {
    uses.back().node->kind = tree_kind::variable;
    uses.back().node->number = slot_of(name);
  }
}

uint32_t program::slot_of(const symbol& name) const {
  return name.variable >= 0 ? declarations_[name.variable].slot
                            : static_cast<uint32_t>(name.label) | slot::label;
}

void program::define_function(symbol& name, function_record&& definition) {
  function_record& function = functions_[function_of(name)];
  if (function.is_defined) et_error("REFUNC", "function '" + std::string(name.text) + "' redeclared");
  // Set before the move, which replaces the whole record, the waiting uses included. The number
  // stays, so it now leads to the body.
  definition.name = &name;
  definition.is_defined = true;
  function = std::move(definition);
}

// Warns of each name that is used as a function and is none, in the names' order.
void program::check_functions() {
  std::map<std::string_view, const function_record*> undefined;
  for (const function_record& f : functions_)
    if (!f.is_defined && !f.uses.empty()) undefined.emplace(f.name->text, &f);
  for (const auto& [name, function] : undefined) {
    std::string places;
    for (auto use = function->uses.rbegin(); use != function->uses.rend(); ++use) {
      const hx5_place& place = places_[use->node->place];
      places += (places.empty() ? "" : ", ") + *place.file + ":" + std::to_string(place.line);
    }
    *ctx_.messages << ctx_.error_header << "*W,UNDEFF: undefined function reference '" << name << "' ("
                   << places << ")\n";
  }
  ctx_.place = {};
  if (undefined.empty()) return;
  et_error("UNDEFF",
           std::to_string(undefined.size()) + " undefined reference" + (undefined.size() == 1 ? "" : "s"));
}

// ---- Texts ----

void program::parse(std::string text, const std::string& file) {
  // What an error has left open.
  while (depth_ > 0) leave_block();
  most_locals_ = 0;
  most_outside_ = 0;
  most_labels_ = 0;

  const tree* outside = nullptr;
  {
    // Lives in a block of its own, so that the source texts are gone before any statement runs.
    scanner tokens(*this, std::move(text), file);
    try {
      outside = &parser(*this, tokens).parse();
    } catch (const hx5_error&) {
      ctx_.place = tokens.place();
      for (function_record& f : functions_) f.uses.clear();  // nobody shall look for their definitions
      throw;
    }
  }
  ctx_.place = {};
  if (outside->count > 0) run_top_level(*outside);
}

// ---- The interface ----

static program& language_of(hx5_state& ctx) {
  if (!ctx.language) ctx.language = std::make_shared<program>(ctx);
  ctx.language->restart();
  return *ctx.language;
}

// The program is made inside et_catch too, so that an error in its constructor is handled like one
// in the operation.
static bool run(hx5_state& ctx, const std::function<void(program&)>& operation) {
  ctx.place = {};
  return et_catch(ctx, [&] { operation(language_of(ctx)); });
}

bool hx5_parse_file(hx5_state& ctx, const std::string& path) {
  return run(ctx, [&](program& p) {
    std::string text;
    if (path.empty()) {
      text.assign(std::istreambuf_iterator<char>(std::cin), {});
    } else {
      std::ifstream in(path, std::ios::binary);
      std::ostringstream all;
      // Inserting an empty buffer would set the fail bit of `all`, and an empty file would count
      // as not found.
      if (in.peek() != std::ifstream::traits_type::eof()) all << in.rdbuf();
      // A folder opens, but can't be read.
      if (!in.is_open() || in.bad() || !all) et_error("NOFILE", "source file '" + path + "' not found");
      text = all.str();
    }
    p.parse(std::move(text), path.empty() ? "<stdin>" : path);
    // Waits for the end of the text, so a function may be used above its definition. Statements
    // outside functions have already run by then.
    p.check_functions();
  });
}

bool hx5_parse_string(hx5_state& ctx, std::string_view text) {
  return run(ctx, [&](program& p) {
    p.parse(std::string(text), "<string>");
    p.check_functions();
  });
}

bool hx5_parse_library(hx5_state& ctx) {
  return run(ctx, [](program&) { et_error("NOLIBS", "this build does not have standard libraries"); });
}

// A result that tests false gives an empty string; an error gives no string at all.
std::optional<std::string> hx5_call(hx5_state& ctx, std::string_view name) {
  std::string text;
  if (!run(ctx, [&](program& p) {
        if (const value result = p.call(name)) p.print(result, text);
      }))
    return {};
  return text;
}

std::optional<hx5_shader> hx5_compile(hx5_state& ctx, std::string_view name) {
  std::optional<hx5_shader> shader;
  const bool is_done = run(ctx, [&](program& p) {
    shader = p.compile(name);
    ctx.place = {};
    ctx.shader_settings = shader->settings;
    if (shader->type == HX5_NO_TYPE)
      et_error("SPCOMP", "shader type (PS/VS/ES/GS/FS) not selected, generation failed");
  });
  // The shader may be set although its type was missing, so the outcome of run decides.
  return is_done ? std::move(shader) : std::nullopt;
}

static bool set_param(hx5_state& ctx, std::string_view name, value_kind kind, size_t count,
                      const uint32_t* words) {
  return run(ctx, [&](program& p) {
    value vector(p.memory(), kind, count);
    std::copy(words, words + count, vector.edit());
    p.set_global(name, vector);
  });
}

bool hx5_set_param_intvec(hx5_state& ctx, std::string_view name, size_t count, const int* values) {
  const std::vector<uint32_t> words(values, values + count);
  return set_param(ctx, name, value_kind::integer, count, words.data());
}

bool hx5_set_param_floatvec(hx5_state& ctx, std::string_view name, size_t count, const float* values) {
  std::vector<uint32_t> words;
  // as_word makes the word that a real holds; a plain conversion to uint32_t would drop the
  // fraction and turn 1.5 into 1.
  for (size_t i = 0; i < count; ++i) words.push_back(as_word(values[i]));
  return set_param(ctx, name, value_kind::real, count, words.data());
}

bool hx5_set_param_int(hx5_state& ctx, std::string_view name, int v) {
  return hx5_set_param_intvec(ctx, name, 1, &v);
}

bool hx5_set_param_float(hx5_state& ctx, std::string_view name, float v) {
  return hx5_set_param_floatvec(ctx, name, 1, &v);
}

}  // namespace hx5
