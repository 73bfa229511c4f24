/*
 * For each chip, EveryOpcode walks through the opcode numbers and builds a Sample, an instruction
 * alone in its block. Fill gives it operands by its class, and Sample notes the registers that it
 * hands out. Check then assembles it, disassembles the words with hx5, compares name and
 * registers, and where CanBeAssembled allows it has hx5 turn the text into the same words again.
 * Fill and MachineName have to agree on widths and names, so a new opcode may need a case in
 * either.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <regex>

#include "hx5/hx5.h"
#include "sc/emit/assembler.h"
#include "sc/sc_test.h"

using namespace sc;
using namespace hx5;

// Encodes every operation that a chip has, on registers that are all different, and reads the code back: the
// listing has to name the operation and those registers.

namespace {

using Registers = std::vector<std::string>;  // the first of each operand: "v5"

constexpr SCRegType V = SCREG_V_FIX, S = SCREG_S_FIX, VCC = SCREG_VCC;

// An instruction that gets its operands one by one.
class Sample {
 public:
  // Nothing but the block and the instruction exists yet; operands come in the order of the calls
  // to Result, Read and Constant, each at the next free index.
  Sample(TargetChip chip, SCOpcode opcode) : compiler(chip) {
    compiler->cfg = compiler->irArena.New<SCCFG>(compiler.get());
    inst = MakeSCInst(compiler, opcode);
    compiler->cfg->CreateBlockAtEnd()->Append(inst);
  }

  // In bytes, but never less than a register.
  uint32_t Width(uint32_t i) const { return std::max(4u, (inst->GetInputWidth(i) + 3) / 4 * 4); }
  uint32_t ResultWidth() const { return std::max(4u, (inst->GetOutputWidth(0) + 3) / 4 * 4); }

  Sample& Result(SCRegType kind, uint32_t size) {
    inst->SetDstRegWithSize(inst->NumDsts(), kind, Next(kind, size), static_cast<uint16_t>(size));
    return *this;
  }
  Sample& Read(SCRegType kind, uint32_t size) {
    const int32_t num = Next(kind, size);
    inst->SetSrcOperand(inst->NumSrcs(),
                        compiler->irArena.New<SCOperand>(kind, num, static_cast<uint16_t>(size)));
    return *this;
  }
  Sample& Constant(uint32_t value) {
    inst->SetSrcImmed(inst->NumSrcs(), value);
    return *this;
  }

  TestCompiler compiler;
  SCInst* inst;
  Registers registers;

 private:
  // VCC, SCC and M0 have no number to tell apart, so they get 0 and aren't noted. Vector registers
  // are dealt without gaps from v1. Scalar ones go in groups of four from s8, so that pairs and
  // descriptors are aligned: after 8 bytes at s8 the next operand is s12. Neither starts at 0,
  // where a field that was left empty would go unnoticed.
  int32_t Next(SCRegType kind, uint32_t size) {
    if (kind != V && kind != S) return 0;
    int32_t& next = kind == V ? nextVector_ : nextScalar_;
    const int32_t first = next;
    next += kind == V ? static_cast<int32_t>(size / 4) : static_cast<int32_t>((size + 15) / 16 * 4);
    registers.push_back((kind == V ? "v" : "s") + std::to_string(first));
    return first;
  }

  int32_t nextVector_ = 1;
  int32_t nextScalar_ = 8;
};

// ---- operands by class ----

// M0 says which register is meant.
bool IsRelative(const SCInst* inst) {
  return std::string_view(inst->Info().mnemonic).find("_movrel") != std::string_view::npos;
}

void FillVectorAlu(Sample& s) {
  SCInst* inst = s.inst;
  if (inst->IsCmp()) {
    s.Result(VCC, 8);
  } else if (inst->Is(op::v_readlane_b32, op::v_readfirstlane_b32)) {
    s.Result(S, 4);
  } else {
    s.Result(V, s.ResultWidth());
  }
  if (inst->Class() == SCInstClass::VectorOp3WritesBool) s.Result(VCC, 8);
  for (uint32_t i = 0; i < inst->NumFunctionalInputs(); ++i) {
    // M0, the constant and the condition go first, since what is left takes plain registers. The
    // constant is the third input in madak and the second in the others of its class; only
    // reassembling the listing checks its value.
    if (IsRelative(inst) && i == 1)
      s.Read(SCREG_M_FIX, 4);
    else if (inst->Class() == SCInstClass::VectorOp2MadXk &&
             i == (inst->Is(op::v_madak_f16, op::v_madak_f32) ? 2 : 1))
      s.Constant(0x3456);
    else if (inst->InputBool(i))
      s.Read(VCC, 8);
    else if (inst->Is(op::v_writelane_b32) || (inst->Is(op::v_readlane_b32) && i == 1))
      s.Read(S, 4);
    else
      s.Read(V, s.Width(i));
  }
}

void FillMemory(Sample& s) {
  SCInst* inst = s.inst;
  if (inst->Class() == SCInstClass::MemBufOther) return;
  const bool storesData = inst->IsStore() || inst->IsAtomic();
  // What stores nothing gets a result, and so do flat atomics; other atomics have just the data
  // operand. Operands then follow as address, data, descriptor, and sampler or offset.
  if (!storesData || inst->Class() == SCInstClass::FlatAtomic) s.Result(V, s.ResultWidth());
  s.Read(V, inst->IsFlatMemoryOp() ? 8 : 4);
  if (storesData) s.Read(V, s.Width(1));
  if (auto* image = inst->As<SCInstImage>()) {
    image->dmask = 1;
    image->unorm = true;
    s.Read(S, 32);
    if (inst->SamplerIndex() >= 0) s.Read(S, 16);
  }
  if (inst->ResourceBuffer()) s.Read(S, 16).Read(S, 4);
}

void FillDataShare(Sample& s) {
  SCInst* inst = s.inst;
  const std::string_view name = inst->Info().mnemonic;
  const auto named = [&](const char* part) { return name.find(part) != name.npos; };
  inst->As<SCInstDataShare>()->gds = inst->IsGWS() || inst->Is(op::ds_ordered_count);
  if (inst->IsGWS()) {
    if (!inst->Is(op::ds_gws_sema_p, op::ds_gws_sema_v)) s.Read(V, 4);
    return;
  }
  const bool onlyCounts = inst->Is(op::ds_append, op::ds_consume);
  const bool onlyReads = onlyCounts || inst->IsLoad() || inst->Is(op::ds_ordered_count, op::ds_swizzle_b32);
  if (onlyReads || named("_rtn_")) s.Result(V, s.ResultWidth());
  if (!onlyCounts) s.Read(V, 4);
  if (onlyReads || inst->Class() == SCInstClass::DataShareSrc2) return;
  s.Read(V, s.Width(1));
  // The order is result, address, data. A cmpst with _rtn_ in its name and 4-byte data thus gets
  // v1, v2 and then both v3 and v4.
  if (inst->DoubleReference() || named("cmpst") || named("mskor") || named("wrap")) s.Read(V, s.Width(1));
}

void FillScalar(Sample& s) {
  SCInst* inst = s.inst;
  switch (inst->Class()) {
    case SCInstClass::ScalarOp1CF:
      if (inst->Is(op::s_swappc_b64)) s.Result(S, 8);
      // Jump addresses take a register pair, while s_cbranch_join reads a single register.
      s.Read(S, inst->Is(op::s_cbranch_join) ? 4 : 8);
      return;
    case SCInstClass::ScalarOp1:
    case SCInstClass::ScalarOp2:
      if (!inst->Is(op::s_set_gpr_idx_idx)) s.Result(S, s.ResultWidth());
      if (inst->Is(op::s_getpc_b64)) return;
      s.Read(S, s.Width(0));
      if (inst->NumFunctionalInputs() > 1) IsRelative(inst) ? s.Read(SCREG_M_FIX, 4) : s.Read(S, s.Width(1));
      return;
    case SCInstClass::ScalarOpc:
      s.Result(SCREG_SCC, 4).Read(S, s.Width(0));
      inst->Is(op::s_set_gpr_idx_on) ? s.Constant(1) : s.Read(S, 4);
      return;
    case SCInstClass::ScalarOpk:
      if (inst->Is(op::s_getreg_b32)) s.Result(S, 4);
      s.Constant(1);
      if (inst->Is(op::s_setreg_b32)) s.Read(S, 4);
      if (inst->Is(op::s_setreg_imm32_b32)) s.Constant(0x1234);
      return;
    case SCInstClass::ScalarOppMisc:
      inst->As<SCInstScalarOppMisc>()->message = 5;
      s.Constant(1);
      return;
    case SCInstClass::ScalarMemLoad:
      // 16 bytes are four dwords, which is why MachineName appends x4 to these. The offset of 64
      // is a multiple of 4, as older chips count it in dwords.
      s.Result(S, 16).Read(S, s.Width(0)).Constant(64);
      return;
    case SCInstClass::ScalarMemStore:
      s.Read(S, 16).Constant(64).Read(S, 16);
      return;
    case SCInstClass::InternalMisc:
      s.Result(S, 8);
      return;
    default:
      return;
  }
}

// The first match wins, and FillScalar takes all that is left; classes it doesn't know get no
// operands at all.
void Fill(Sample& s) {
  if (s.inst->IsVector() && s.inst->IsAlu()) return FillVectorAlu(s);
  if (s.inst->AccessDataShare()) return FillDataShare(s);
  if (s.inst->IsVector() && s.inst->AccessMemory()) return FillMemory(s);
  FillScalar(s);
}

// ---- names ----

bool HasConditions(const SCInst* inst) {
  // The exceptions compare too, but their names have no place for a condition, so they run once
  // instead of once per condition.
  return inst->IsCmp() &&
         !inst->Is(op::s_bitcmp0_b32, op::s_bitcmp1_b32, op::s_bitcmp0_b64, op::s_bitcmp1_b64, op::s_setvskip,
                   op::s_set_gpr_idx_on) &&
         std::string_view(inst->Info().mnemonic).find("class") == std::string_view::npos;
}

std::string MachineName(const SCInst* inst, bool newer, bool oldest) {
  const std::string name = inst->Info().mnemonic;
  if (HasConditions(inst)) {
    static constexpr const char* kConditions[] = {"f",  "eq",  "ne",  "gt",  "ge",  "lt", "le",
                                                  "lg", "ngt", "nge", "nlt", "nle", "nlg"};
    // The index is the SCCmpCond, so the names must keep its order. Inequality has three
    // spellings: ne, lg for scalars, and neq for floats, where the last test wins.
    std::string condition = kConditions[inst->cond];
    if (inst->cond == SCCMP_NE && inst->IsScalar()) condition = "lg";
    if (inst->cond == SCCMP_NE && inst->Info().inputType == SCTYPE_FLOAT) condition = "neq";
    // The condition goes before the type: a name such as v_cmp_f32 with gt gives v_cmp_gt_f32.
    return std::string(name).insert(name.rfind('_'), "_" + condition);
  }
  if (inst->Class() == SCInstClass::ScalarMemLoad || inst->Class() == SCInstClass::ScalarMemStore)
    return name + "x4";
  switch (inst->Opcode()) {
    case op::s_cbranch_fork:
      return "s_cbranch_i_fork";
    case op::v_read_other_b32:
      return "v_mov_b32";
    case op::v_add_i32:
      return newer ? "v_add_u32" : name;
    case op::v_sub_i32:
      return newer ? "v_sub_u32" : name;
    case op::v_subrev_i32:
      return newer ? "v_subrev_u32" : name;
    case op::v_mul_lo_i32:
      return newer ? "v_mul_lo_u32" : name;
    case op::v_qsad_pk_u16_u8:
      return oldest ? "v_qsad_u8" : name;
    case op::v_mqsad_pk_u16_u8:
      return oldest ? "v_mqsad_u8" : name;
    default:
      return name;
  }
}

struct Chip {
  TargetChip id;
  const char* asic;
};

// The words that the listing's line gives when it is assembled.
std::vector<uint32_t> Assemble(const char* asic, const std::string& line) {
  const std::unique_ptr<hx5_state> context = hx5_new();
  hx5_setasic(*context, asic);
  // The label stands behind the line for text that jumps to label_0001. A failure gives no words,
  // which never equals the code that Check has found not to be empty.
  if (!hx5_parse_string(*context, "shader main\ntype(CS)\n" + line + "label_0001:\nend\n")) return {};
  const std::optional<hx5_shader> shader = hx5_compile(*context, "main");
  return shader ? shader->code : std::vector<uint32_t>();
}

// The others' unused fields have no text, two scalar registers are one too many, or FN lacks the opcode.
bool CanBeAssembled(const SCInst* inst) {
  return !inst->Is(op::s_dcache_inv, op::s_dcache_inv_vol, op::s_setreg_imm32_b32) &&
         !inst->Is(op::v_writelane_b32, op::v_exp_legacy_f32, op::v_log_legacy_f32);
}

void Check(const Chip& chip, Sample& s) {
  _SC_HWSHADER record = {};
  s.compiler->output = &record;
  s.compiler->shaderInfo = s.compiler->irArena.New<SCShaderInfoCS>(s.compiler.get());
  // Output and shader info are in place before the assembler is made from the compiler.
  Assembler assembler(s.compiler);
  SCOPED_TRACE(std::string(s.inst->Info().mnemonic) + " on " + chip.asic);
  try {
    assembler.AssembleInst(s.inst);
  } catch (const CompileError&) {
    ADD_FAILURE() << "can't be encoded";
    return;
  }
  const Vector<uint32_t>& code = assembler.emitter.words;
  ASSERT_FALSE(code.empty());
  const uint32_t words[] = {code.begin()[0], code.size() > 1 ? code.begin()[1] : 0};
  const std::unique_ptr<hx5_state> listing = hx5_new();
  hx5_setasic(*listing, chip.asic);
  const std::string text = hx5_disasm_inst(*listing, words, 0, 0, HX5_DISASM_NO_ADDRESS).value_or("");

  // Takes the first number of a range, so v[3:4] counts as v3, just as Next notes it. Mnemonics
  // and vcc don't match, because a number has to follow the letter.
  static const std::regex kRegister("\\b([vs])\\[?([0-9]+)"), kMnemonic("\\w+");
  std::smatch mnemonic;
  std::regex_search(text, mnemonic, kMnemonic);
  EXPECT_EQ(mnemonic.str(), MachineName(s.inst, chip.id >= SCCHIP_BRIMMEL, chip.id == SCCHIP_VESSA));
  Registers registers;
  for (std::sregex_iterator found(text.begin(), text.end(), kRegister), end; found != end; ++found)
    registers.push_back((*found)[1].str() + (*found)[2].str());
  // Listings show an address that these don't have.
  if (s.inst->IsGWS()) return;
  // Listings may order operands differently from the IR, so both lists are sorted; the words
  // themselves are compared in full below.
  std::sort(registers.begin(), registers.end());
  std::sort(s.registers.begin(), s.registers.end());
  EXPECT_EQ(registers, s.registers) << text;
  if (!CanBeAssembled(s.inst)) return;
  EXPECT_EQ(Assemble(chip.asic, text), std::vector<uint32_t>(code.begin(), code.end())) << text;
}

// What becomes several instructions, or another one, or none.
bool IsExpanded(const SCInst* inst) {
  return inst->Class() == SCInstClass::VectorMove || inst->Class() == SCInstClass::InternalCF ||
         inst->IsInterp() || inst->IsExport() ||
         inst->Is(op::fence, op::init_flat_scratch, op::s_cmpsel_i32, op::s_cmpsel_u32) ||
         inst->Is(op::v_receivelane_b32, op::v_read_other_b32);
}

class EveryOpcode : public testing::TestWithParam<Chip> {};

TEST_P(EveryOpcode, DisassemblesToItself) {
  const Chip& chip = GetParam();
  int encoded = 0;
  for (int32_t i = 0; i < op::kCount; ++i) {
    const auto opcode = static_cast<SCOpcode>(i);
    if (opcode == op::sc_op_unknown || opcode == op::v_nop) continue;
    for (int cond = SCCMP_F; cond <= SCCMP_NLG; ++cond) {
      Sample s(chip.id, opcode);
      const TargetInfo& target = *s.compiler->target;
      // A break ends the opcode: it's expanded, unsupported, or has no conditions and was done in
      // the first round. The continue skips only this condition, which the chip may lack while it
      // has the next.
      if (IsExpanded(s.inst) || !target.OpcodeIsSupported(opcode)) break;
      if (cond != SCCMP_F && !HasConditions(s.inst)) break;
      const bool compares = target.ComparisonOpcode(opcode, static_cast<SCCmpCond>(cond)) >= 0;
      if (!compares && !target.HasHwOpcode(opcode)) continue;
      // Comes before Check, since both the encoding and the expected name depend on it.
      s.inst->cond = static_cast<SCCmpCond>(cond);
      Fill(s);
      Check(chip, s);
      ++encoded;
    }
  }
  // Without a lower bound the test would also pass if the conditions above skipped everything.
  EXPECT_GT(encoded, 600);
}

INSTANTIATE_TEST_SUITE_P(Chips, EveryOpcode,
                         testing::Values(Chip{SCCHIP_VESSA, "PD"}, Chip{SCCHIP_SABREL, "OX"},
                                         Chip{SCCHIP_BRIMMEL, "FN"}, Chip{SCCHIP_QUOR, "QUOR"}),
                         [](const auto& info) { return std::string(info.param.asic); });

}  // namespace
