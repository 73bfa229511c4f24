// Scans and checks `: outputs : inputs : clobbers` of an asm statement. The registers are those of x86-64.
#include "frontend/expr/extasm.h"

#include <algorithm>
#include <map>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operand_checks.h"
#include "frontend/expr/operators.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/lex/scanner.h"

namespace fe {
namespace {

// Outputs and inputs are counted together.
constexpr size_t kMaxAsmOperands = 30;

// One register under all its spellings. `name` is the one that diagnostics and the clobber list
// use, whichever the source has written.
struct a_register_info {
  const char* name;
  // Slots that aren't filled hold empty views, which is why `find_register` has to turn away an
  // empty name.
  std::string_view aliases[5];
  bool has_fixed_purpose = false;
};

// clang-format off
constexpr a_register_info kRegisters[] = {
    {"memory", {}},
    {"ax", {"al", "ah", "eax", "rax", "0"}}, {"bx", {"bl", "bh", "ebx", "rbx", "3"}},
    {"cx", {"cl", "ch", "ecx", "rcx", "2"}}, {"dx", {"dl", "dh", "edx", "rdx", "1"}},
    {"si", {"esi", "rsi", "sil", "4"}},      {"di", {"edi", "rdi", "dil", "5"}},
    {"bp", {"ebp", "rbp", "bpl", "6"}, true}, {"sp", {"esp", "rsp", "spl", "7"}, true},
    {"r8", {"r8b", "r8w", "r8d", "37"}},     {"r9", {"r9b", "r9w", "r9d", "38"}},
    {"r10", {"r10b", "r10w", "r10d", "39"}}, {"r11", {"r11b", "r11w", "r11d", "40"}},
    {"r12", {"r12b", "r12w", "r12d", "41"}}, {"r13", {"r13b", "r13w", "r13d", "42"}},
    {"r14", {"r14b", "r14w", "r14d", "43"}}, {"r15", {"r15b", "r15w", "r15d", "44"}},
    {"st", {"8"}},            {"st(1)", {"st1", "9"}},  {"st(2)", {"st2", "10"}}, {"st(3)", {"st3", "11"}},
    {"st(4)", {"st4", "12"}}, {"st(5)", {"st5", "13"}}, {"st(6)", {"st6", "14"}}, {"st(7)", {"st7", "15"}},
    {"mm0", {"29"}},   {"mm1", {"30"}},   {"mm2", {"31"}},   {"mm3", {"32"}},
    {"mm4", {"33"}},   {"mm5", {"34"}},   {"mm6", {"35"}},   {"mm7", {"36"}},
    {"xmm0", {"21"}},  {"xmm1", {"22"}},  {"xmm2", {"23"}},  {"xmm3", {"24"}},
    {"xmm4", {"25"}},  {"xmm5", {"26"}},  {"xmm6", {"27"}},  {"xmm7", {"28"}},
    {"xmm8", {"45"}},  {"xmm9", {"46"}},  {"xmm10", {"47"}}, {"xmm11", {"48"}},
    {"xmm12", {"49"}}, {"xmm13", {"50"}}, {"xmm14", {"51"}}, {"xmm15", {"52"}},
    {"flags", {"cc"}}, {"fpsr", {}}, {"dirflag", {}},
    {"16", {}}, {"17", {}}, {"18", {}}, {"19", {}}, {"20", {}},
};
// clang-format on

const a_register_info* find_register(std::string_view name) {
  // One sign is dropped: "%eax" is looked up as "eax" and gives "ax", just as "rax" and "0" do.
  if (!name.empty() && name[0] == '%') name.remove_prefix(1);
  // Without this, "" and "%" would match the unused alias slots of the first entry and come out as
  // "memory".
  if (name.empty()) return nullptr;
  // The result points into the constant table, so it stays valid and one register always has the
  // same address. `asm_clobbers_spec` uses that address as a key.
  for (const a_register_info& info : kRegisters)
    if (info.name == name || std::count(std::begin(info.aliases), std::end(info.aliases), name)) return &info;
  return nullptr;
}

// Takes the current token, a string literal.
const char* take_string() {
  // The copy has to be made before `get_token`, which overwrites the constant of the current
  // token. A literal that has no string value gives an empty text.
  const char* text = copy_string(const_for_curr_token.kind == ck_string ? const_for_curr_token.value : "");
  get_token();
  return text;
}

an_expr_node* scan_asm_operand_expression(bool is_output, bool is_also_read) {
  return in_expr_context(ek_normal, [&] {
    an_operand operand = scan_expr_full(prec_comma);
    // An output must remain an lvalue to be written to; an input is reduced to its value.
    do_operand_transformations(operand, is_output ? keep_all : keep_nothing);
    // Catches operations that yield an lvalue only by a special rule, where the usual result would
    // be a plain value. They are refused as outputs, though an ordinary lvalue expression such as
    // `*p` is fine.
    const bool is_compound = operand.is_lvalue() && operand.is_expression() &&
                             operand.expr->kind == enk_operation &&
                             operand.expr->operation.returns_lvalue_instead_of_usual_rvalue;
    if (is_output && is_compound) error_in_operand(ec_compound_lvalue_as_asm_operand, operand);
    if (is_output) check_modifiable_lvalue_operand(operand, is_also_read);
    return make_node_from_operand(operand);
  });
}

// A "::" is one token in C++, and two of the colons here.
bool loop_section_colon() {
  // The first call turns "::" into ":" without advancing and reports one colon; the next call
  // consumes that ":". With `"nop" :: "r"(x)` the outputs are thus found empty and `x` is scanned
  // as an input.
  if (curr_token != tok_colon_colon) return loop_token(tok_colon);
  curr_token = tok_colon;
  return true;
}

// [ identifier ]
const char* scan_symbolic_name() {
  a_stop_token stop(tok_rbracket);
  // Read before `required_token` moves on. Without an identifier the name stays null and the error
  // is reported there.
  const char* name = curr_token == tok_identifier ? locator_for_curr_id.header->name : nullptr;
  required_token(tok_identifier, ec_exp_identifier);
  required_token(tok_rbracket, ec_exp_rbracket);
  return name;
}

// [ identifier ]opt string-literal ( expression )
an_asm_operand* scan_asm_operand(bool is_output) {
  // These are the tokens at which an operand can end, so recovery from an error inside it doesn't
  // run on into the next operand or section.
  a_stop_token comma(tok_comma), colon(tok_colon), colons(tok_colon_colon), rparen(tok_rparen);
  an_asm_operand* operand = new_il<an_asm_operand>();
  operand->position = pos_curr_token;
  operand->is_output_operand = is_output;
  if (loop_token(tok_lbracket)) operand->name = scan_symbolic_name();
  // Even after an error the node is returned, half filled, because the caller links it and follows
  // its `next` without a test. `expr` may therefore be null.
  if (!required_token_no_advance(tok_string_literal, ec_exp_string_literal)) return operand;
  operand->constraints_string = take_string();
  if (!required_token(tok_lparen, ec_exp_lparen)) return operand;
  // A "+" in the constraint makes an output an input too, which the check of the lvalue has to
  // know.
  const bool is_also_read = std::string_view(operand->constraints_string).find('+') != std::string_view::npos;
  operand->expr = scan_asm_operand_expression(is_output, is_also_read);
  close_parenthesis();
  return operand;
}

bool at_asm_operand() { return curr_token == tok_lbracket || curr_token == tok_string_literal; }

an_asm_operand* asm_operands_spec() {
  an_asm_operand* first = nullptr;
  // Points to the link to fill next, so operands are appended in source order, outputs before
  // inputs.
  an_asm_operand** tail = &first;
  size_t count = 0;
  // Outputs, then inputs, each behind its own colon. If a colon is missing, the sections after it
  // are missing too.
  for (const bool is_output : {true, false}) {
    if (!loop_section_colon()) break;
    while (at_asm_operand()) {
      // Compares before counting, so the 31st operand is reported and those behind it aren't. All
      // of them are still scanned and linked.
      if (count++ == kMaxAsmOperands) pos_diagnostic(ec_too_many_asm_operands, pos_curr_token);
      *tail = scan_asm_operand(is_output);
      tail = &(*tail)->next;
      if (!loop_token(tok_comma)) break;
      // Reports a comma with no operand behind it; the loop condition then ends the section.
      if (!at_asm_operand()) pos_diagnostic(ec_exp_asm_operand, pos_curr_token);
    }
  }
  // Both sections split a "::" into two colons, so one that is left here holds a colon too many.
  // `asm_clobbers_spec` then takes it as a single one and goes on.
  if (curr_token == tok_colon_colon) pos_diagnostic(ec_too_many_asm_colons, pos_curr_token);
  return first;
}

a_named_register_list* asm_clobbers_spec() {
  if (!loop_token(tok_colon) && !loop_token(tok_colon_colon)) return nullptr;
  // An empty list behind the colon is reported in C only.
  if (curr_token == tok_rparen && !is_cplusplus()) pos_diagnostic(ec_empty_clobbers_list, pos_curr_token);
  a_named_register_list* first = nullptr;
  a_named_register_list** tail = &first;
  // Keyed by register and not by spelling, so "eax" and "%rax" count as two mentions of "ax".
  std::map<const a_register_info*, int> mentions;
  while (curr_token == tok_string_literal) {
    const a_source_position position = pos_curr_token;
    const char* name = take_string();
    if (const a_register_info* info = find_register(name)) {
      // Equality makes the second mention the only one reported, however many follow. Repeated
      // registers still enter the list.
      if (++mentions[info] == 2) pos_diagnostic(ec_register_clobbered_twice, position, info->name);
      if (info->has_fixed_purpose) pos_diagnostic(ec_fixed_register_clobbered, position, info->name);
      *tail = new_il(a_named_register_list{nullptr, info->name});
      tail = &(*tail)->next;
    } else {
      // An unknown name is reported and left out of the list, so each entry carries a name from
      // the table.
      pos_diagnostic(ec_bad_reg_name, position, name);
    }
    if (!loop_token(tok_comma)) break;
    if (curr_token != tok_string_literal) pos_diagnostic(ec_exp_asm_clobber, pos_curr_token);
  }
  return first;
}

bool has_operand_named(const an_asm_entry& entry, std::string_view name) {
  // Operands without a symbolic name have a null `name`, which mustn't be compared.
  for (const an_asm_operand* operand : each(entry.operands))
    if (operand->name && operand->name == name) return true;
  return false;
}

// %[name], or with one modifier before the bracket.
void check_symbolic_operand_names(const an_asm_entry& entry) {
  if (!entry.asm_string || entry.asm_string->kind != ck_string) return;
  std::string_view text = entry.asm_string->value;
  // `text` shrinks past each percent sign and each name found, so the loop ends when no sign is
  // left.
  for (size_t percent; (percent = text.find('%')) != std::string_view::npos;) {
    text.remove_prefix(percent + 1);
    // Two characters are enough: in "%[x]" the bracket is at 0, in "%w[x]" at 1. "%0, [x]" has
    // none in reach and is skipped as a numbered operand.
    const size_t bracket = text.substr(0, 2).find('[');
    if (bracket == std::string_view::npos) continue;
    text.remove_prefix(bracket + 1);
    // Without a closing bracket the whole rest of the text counts as the name.
    const std::string_view name = text.substr(0, text.find(']'));
    if (!has_operand_named(entry, name))
      pos_diagnostic(ec_invalid_symbolic_asm_operand_name, entry.source_corresp.decl_position, name);
    text.remove_prefix(name.size());
  }
}

}  // namespace

const char* name_to_register(std::string_view name) {
  const a_register_info* info = find_register(name);
  return info ? info->name : nullptr;
}

void scan_asm_operands_and_clobbers(an_asm_entry& entry) {
  if (settings.report_gnu_extensions) pos_diagnostic(ec_asm_operand_spec_is_gnu_extension, pos_curr_token);
  entry.operands = asm_operands_spec();
  entry.clobbers = asm_clobbers_spec();
  // Comes last, because the template may name any output or input and the list has to be complete.
  check_symbolic_operand_names(entry);
}

}  // namespace fe
