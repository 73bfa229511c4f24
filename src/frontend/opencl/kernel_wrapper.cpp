// Writes the body of a kernel's wrapper as a program would: `{ kernel(a, b); }`.
#include "frontend/opencl/kernel_wrapper.h"

#include <cstring>

#include "frontend/decl/parse_state.h"
#include "frontend/host/memory.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/token_stream.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// A parameter that has none, or the kernel's own, gets another that no source can spell.
const char* name_for(const a_variable& parameter, const a_routine* kernel) {
  const char* name = parameter.source_corresp.name;
  // A parameter with the kernel's name would hide the kernel inside the wrapper, and the call in
  // the body would then name the parameter. The symbol's name is compared because the body calls
  // by that one.
  const bool is_usable = name && std::strcmp(name, kernel->source_corresp.symbol->name()) != 0;
  return is_usable ? name
                   : copy_string("<parameter " + std::to_string(parameter.assoc_param_type->param_num) + '>');
}

class a_token_writer {
 public:
  void add(a_token_kind kind, const char* name = nullptr) {
    a_cached_token token;
    token.kind = kind;
    // The size is taken before the token is appended, so the numbers run from 1 without gaps.
    token.sequence_number = tokens_.size() + 1;
    if (name) token.header = find_symbol_header(name);
    tokens_.push_back(token);
  }
  const a_token_cache& tokens() const { return tokens_; }

 private:
  // A reference to a separately allocated record, so that the tokens don't end with the writer.
  a_token_cache& tokens_ = *alloc_record<a_token_cache>();
};

}  // namespace

// Builds the wrapper's type, its parameter names and its tokens in one pass over the kernel's
// parameters, then has the parser read the tokens as a function body. For `foo(a, b)` the tokens
// are `{ foo ( a , b ) ; }`, nine in all.
a_routine* create_kernel_wrapper(const char* name, const a_routine* kernel) {
  a_type* type = make_routine_type(f_skip_typerefs(kernel->type)->return_type);
  a_func_info info;
  a_token_writer body;
  body.add(tok_lbrace);
  body.add(tok_identifier, kernel->source_corresp.symbol->name());
  body.add(tok_lparen);
  // The parameters come from the scope of the kernel's definition; a mere declaration wouldn't do.
  for (const a_variable* parameter : each(kernel->assoc_scope->parameters)) {
    add_param_type(type, parameter->assoc_param_type->type);
    const char* parameter_name = name_for(*parameter, kernel);
    // param_ids is still empty at the first parameter, so a comma stands before each one but the
    // first.
    if (!info.param_ids.empty()) body.add(tok_comma);
    body.add(tok_identifier, parameter_name);
    // The same spelling goes into the call and the parameter list, which is how the identifiers in
    // the body find the wrapper's parameters.
    info.param_ids.push_back({make_locator(parameter_name)});
  }
  for (const a_token_kind kind : {tok_rparen, tok_semicolon, tok_rbrace}) body.add(kind);

  a_locator locator = make_locator(name);
  // The type must have all its parameters by now, as the symbol is declared with it.
  a_symbol* symbol = decl_implicit_extern(locator, type);
  symbol->defined = true;
  a_routine* wrapper = symbol->routine;
  wrapper->storage_class = kernel->storage_class;
  wrapper->source_corresp.referenced = true;
  // Has to stay in scope until scan_function_body returns, for the body is read from these tokens
  // and not from the source.
  const a_token_replay replay(body.tokens());
  scan_function_body(wrapper, info, {}, true);
  return wrapper;
}

}  // namespace fe
