// Every builtin name gives device code or a message, and one of each family computes right.
#include "llvm_ext/target/intrinsics.h"

#include <set>

#include "kernels.h"
#include "llvm/IR/DerivedTypes.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm_ext/support/context.h"

namespace target_test {
namespace {

using llvm::HSAIL::allIntrinsics, llvm::HSAIL::findIntrinsic, llvm::HSAIL::Intrinsic, llvm::HSAIL::Slot,
    llvm::HSAIL::Treatment;

TEST(Names, AreFoundInEverySpelling) {
  std::set<std::string> names;
  for (const Intrinsic& intrinsic : allIntrinsics()) names.insert({intrinsic.builtinName, intrinsic.name});
  EXPECT_EQ(names.size(), 2 * 1735u);
  for (const auto& [name, builtin] :
       {std::pair("llvm.HSAIL.a.c.e.gi32.acq.cmp.i32", "__atomic_compare_exchange_strong_gi32_acq_cmp"),
        {"llvm.HSAIL.cvt.s64.neari.f32.f64.i32", "__cvt_s64_rte_f32"},
        {"llvm.HSAIL.rnd.f64", "__hsail_round_f64"},
        {"llvm.HSAIL.ld.imgui.1db.u32", "__hsail_ldimageui_1db_u32"},
        {"__atom_add_gi32", "__atomic_add_gi32"}})
    EXPECT_EQ(findIntrinsic(name), findIntrinsic(builtin)) << name;
  for (const char* name :
       {"", "__atom_", "get_cloc", "llvm.HSAIL.", "llvm.HSAIL.barrier.x", "__hsail_rnd_f32",
        "__atomic_xchg_gf64", "__atomic_load_explicit_gi32_rel_wg", "__hsail_rdimagef_1db_f32"})
    EXPECT_EQ(findIntrinsic(name), nullptr) << name;
}

// A call with values that nobody knows, whose result is stored.
std::string callOf(const Intrinsic& intrinsic, llvm::LLVMContext& context) {
  const llvm::FunctionType& type = *intrinsic.getType(context);
  const std::string result = "%r" + std::to_string(intrinsic.id);
  std::string text;
  llvm::raw_string_ostream out(text);
  const bool hasResult = !type.getReturnType()->isVoidTy();
  out << (hasResult ? result + " = " : "") << "call " << *type.getReturnType() << " @"
      << intrinsic.builtinName << "(";
  for (unsigned i = 0; i < type.getNumParams(); ++i) {
    const Slot::Kind kind = intrinsic.kindOfArgument(i);
    out << (i ? ", " : "");
    if (kind == Slot::Image)
      out << "%struct._image2d_t* %image";
    else if (kind == Slot::Address)
      out << "i8 addrspace(1)* %address";
    else if (kind == Slot::Immediate || kind == Slot::SamplerHandle)
      out << "i32 1";
    else
      out << *type.getParamType(i) << " %" << *type.getParamType(i);
  }
  out << ")\n";
  if (hasResult)
    out << result << "p = bitcast i8 addrspace(1)* %address to " << *type.getReturnType()
        << " addrspace(1)*\nstore volatile " << *type.getReturnType() << " " << result << ", "
        << *type.getReturnType() << " addrspace(1)* " << result << "p\n";
  return text;
}

std::string callerOf(const std::string& calls) {
  return "%struct._image2d_t = type opaque\n" + kernel(
                                                    "i8 addrspace(1)* %address, %struct._image2d_t* %image, "
                                                    "i32 %i32, i64 %i64, float %float, double %double",
                                                    calls);
}

class EveryName : public testing::TestWithParam<wave::Chip> {};
INSTANTIATE_TEST_SUITE_P(, EveryName, testing::Values(wave::Chip::Vessa, wave::Chip::Sabrel));

TEST_P(EveryName, GivesDeviceCodeOrAMessage) {
  const llvm::OwnedContext context = llvm::createContext();
  std::string calls;
  size_t missing = 0;
  const std::vector<Intrinsic> all = allIntrinsics();
  for (const Intrinsic& intrinsic : all) {
    if (intrinsic.treatment == Treatment::Missing) {
      ++missing;
      EXPECT_EQ(countOf(generate(callerOf(callOf(intrinsic, *context))).failure, intrinsic.builtinName), 1u);
    } else {
      calls += callOf(intrinsic, *context);
    }
    if ((&intrinsic - all.data()) % 128 != 0 && &intrinsic != &all.back()) continue;
    EXPECT_NO_THROW(compile(callerOf(std::exchange(calls, "")), {GetParam(), "-O0", wave::Model::Large}))
        << "up to " << intrinsic.builtinName;
  }
  EXPECT_EQ(missing, 12u);
}

// ---- values ----

struct Case {
  const char* type;
  const char* name;
  std::vector<std::pair<const char*, const char*>>
      operands;  // "@" is an address that holds 12 before the call
  const char* result;
  const char* stored = nullptr;  // at that address afterwards
};

const Case kCases[] = {
    {"i32",
     "__atomic_compare_exchange_strong_gi32_ar_cmp",
     {{"@", "1"}, {"i32", "12"}, {"i32", "5"}},
     "12",
     "5"},
    {"i64", "__atomic_fetch_min_explicit_li64_rlx_wg", {{"@", "3"}, {"i64", "-3"}}, "12", "-3"},
    {"i32", "__atomic_fetch_min_explicit_gu32_sc_sys", {{"@", "1"}, {"i32", "-3"}}, "12", "12"},
    {"i32", "__atomic_fetch_xor_explicit_lu32_acq_wg", {{"@", "3"}, {"i32", "5"}}, "12", "9"},
    {"i64", "__atomic_load_explicit_gi64_acq_cmp", {{"@", "1"}}, "12", "12"},
    {"i32", "__atomic_store_explicit_li32_rel_wg", {{"@", "3"}, {"i32", "4"}}, "4", "4"},
    {"i32", "__atomic_exchange_explicit_gu32_rlx_wg", {{"@", "1"}, {"i32", "4"}}, "12", "4"},
    {"i32", "__atom_sub_li32", {{"@", "3"}, {"i32", "20"}}, "12", "-8"},
    {"i64", "__atomic_and_gu64", {{"@", "1"}, {"i64", "6"}}, "12", "4"},
    {"i32", "__atomic_cmpxchg_lu32", {{"@", "3"}, {"i32", "11"}, {"i32", "5"}}, "12", "12"},
    {"i32", "__atomic_xchg_li32", {{"@", "3"}, {"i32", "1"}}, "12", "1"},
    {"i32", "__hsail_atomic_inc_gu32", {{"@", "1"}, {"i32", "12"}}, "12", "0"},
    {"i32", "__hsail_get_global_size", {{"i32", "0"}}, "1"},
    {"i32", "__hsail_get_num_groups", {{"i32", "7"}}, "1"},
    {"i32", "__hsail_get_local_id", {{"i32", "3"}}, "0"},
    {"i32", "__hsail_get_work_dim", {}, "1"},
    {"i32", "get_lane_id", {}, "0"},
    {"i64", "__hsail_abs_s64", {{"i64", "-9"}}, "9"},
    {"i32", "__hsail_abs_u32", {{"i32", "-9"}}, "-9"},
    {"i32", "__hsail_max_u32", {{"i32", "-9"}, {"i32", "2"}}, "-9"},
    {"i64", "__hsail_mulhi_s64", {{"i64", "-4611686018427387904"}, {"i64", "8"}}, "-2"},
    {"i32", "__hsail_mul24_s32", {{"i32", "-3"}, {"i32", "5"}}, "-15"},
    {"i32", "__hsail_mad24_u32", {{"i32", "3"}, {"i32", "5"}, {"i32", "1"}}, "16"},
    {"i32", "__hsail_mad_s32", {{"i32", "-3"}, {"i32", "5"}, {"i32", "1"}}, "-14"},
    {"i32", "__hsail_popcount_u32_b32", {{"i32", "255"}}, "8"},
    {"i32", "__hsail_firstbit_u32", {{"i32", "255"}}, "24"},
    {"i64", "__hsail_bitselect_u64", {{"i64", "3"}, {"i64", "5"}, {"i64", "8"}}, "9"},
    {"i32", "__hsail_bitalign_b32", {{"i32", "1"}, {"i32", "32"}, {"i32", "4"}}, "u0x10000002"},
    {"i32", "__hsail_bytealign_b32", {{"i32", "1"}, {"i32", "512"}, {"i32", "1"}}, "u0x1000002"},
    {"i32", "__hsail_lerp_u8x4", {{"i32", "1"}, {"i32", "4"}, {"i32", "1"}}, "3"},
    {"i32", "__hsail_sad_u32_u8x4", {{"i32", "u0x105"}, {"i32", "u0x401"}, {"i32", "100"}}, "107"},
    {"i32", "__hsail_sadhi_u16x2_u8x4", {{"i32", "5"}, {"i32", "1"}, {"i32", "2"}}, "u0x40002"},
    {"i32",
     "__hsail_packcvt_u8x4_f32",
     {{"float", "1.0"}, {"float", "2.0"}, {"float", "300.0"}, {"float", "4.0"}},
     "u0x04ff0201"},
    {"float", "__hsail_unpackcvt_f32_u8x4", {{"i32", "u0x700"}, {"!", "1"}}, "7.0"},
    {"float", "__hsail_round_f32", {{"float", "2.5"}}, "2.0"},
    {"double", "__hsail_ceil_f64", {{"double", "-2.5"}}, "-2.0"},
    {"double", "__hsail_abs_f64", {{"double", "-2.5"}}, "2.5"},
    {"float", "__hsail_copysign_f32", {{"float", "2.5"}, {"float", "-0.0"}}, "-2.5"},
    {"float", "__hsail_min_f32", {{"float", "0x7FF8000000000000"}, {"float", "3.0"}}, "3.0"},
    {"double", "__qrn_max_f64", {{"double", "1.0"}, {"double", "3.0"}}, "3.0"},
    {"double", "__hsail_fma_f64", {{"double", "2.0"}, {"double", "3.0"}, {"double", "1.0"}}, "7.0"},
    {"float", "__hsail_nfma_f32", {{"float", "2.0"}, {"float", "3.0"}, {"float", "1.0"}}, "7.0"},
    {"float", "__hsail_fraction_f32", {{"float", "-2.25"}}, "0.75"},
    {"float", "__hsail_sqrt_ftz_f32", {{"float", "6.25"}}, "2.5"},
    {"float", "__hsail_ftz_f32", {{"float", "0xB7D0000000000000"}}, "-0.0"},
    {"i1", "__hsail_class_f64", {{"double", "0x7FF0000000000000"}, {"i32", "512"}}, "true"},
    {"float", "__qrn_fldexp_f32", {{"float", "3.0"}, {"i32", "-1"}}, "1.5"},
    {"float", "__hsail_nrsqrt_f32", {{"float", "4.0"}}, "0.5"},
    {"float", "__hsail_nexp2_f32", {{"float", "3.0"}}, "8.0"},
    {"float", "__cvt_f32_f16", {{"i32", "u0x3e00"}}, "1.5"},
    {"float", "__cvt_f16_rtp_f32", {{"float", "2049.0"}}, "bitcast (i32 u0x6801 to float)"},
    {"float", "__cvt_f32_rtn_f64", {{"double", "-16777217.0"}}, "-16777218.0"},
    {"float", "__cvt_f32_rtp_u32", {{"i32", "16777217"}}, "16777218.0"},
    {"double", "__cvt_f64_rtz_i64", {{"i64", "-9007199254740995"}}, "-9007199254740994.0"},
    {"i32", "__cvt_s32_rtn_f32", {{"float", "-2.25"}}, "-3"},
    {"i32", "__cvt_u32_rte_f64", {{"double", "3.5"}}, "4"},
    {"i64", "__cvt_s64_rtn_f32", {{"float", "-0.5"}}, "-1"},
    {"i64", "__cvt_u64_rtp_f64", {{"double", "8589934591.5"}}, "8589934592"},
};

// Stores 1 when the call gives what it should. Operands pass through memory, so that nothing is folded.
std::string checkOf(const Case& c, size_t index) {
  std::string text, operands, place;
  for (size_t i = 0; i < c.operands.size(); ++i) {
    const std::string type = c.operands[i].first, value = c.operands[i].second;
    if (type == "@") {
      place = "$T addrspace(" + value + ")* %place$n";
      text += "%place$n = bitcast i64 addrspace(" + value + ")* %cell" + value + " to $T addrspace(" + value +
              ")*\nstore $T 12, " + place + "\n";
    } else if (type != "!") {
      text += substitute(
          "%m$n.$i = alloca $U\nstore volatile $U $v, $U* %m$n.$i\n%v$n.$i = load volatile $U, $U* %m$n.$i\n",
          {{"i", std::to_string(i)}, {"U", type}, {"v", value}});
    }
    operands += (i ? ", " : "") + (type == "@"   ? place
                                   : type == "!" ? "i32 " + value
                                                 : type + " %v$n." + std::to_string(i));
  }
  const std::string type = c.type, bits = type == "float" ? "i32" : type == "double" ? "i64" : type;
  text += "%r$n = call $T @" + std::string(c.name) + "(" + operands + ")\n%b$n = bitcast $T %r$n to $I\n" +
          "%e$n = icmp eq $I %b$n, bitcast ($T " + c.result + " to $I)\n";
  text += c.stored ? "call void @__hsail_sync()\n%s$n = load $T, " + place + "\n%f$n = icmp eq $T %s$n, " +
                         c.stored + "\n"
                   : "%f$n = or i1 1, 1\n";
  text +=
      "%ok$n = and i1 %e$n, %f$n\n%to$n = getelementptr i1, i1 addrspace(1)* %out, i32 $n\nstore i1 %ok$n, "
      "i1 addrspace(1)* %to$n\n";
  return substitute(text, {{"n", std::to_string(index)}, {"T", type}, {"I", bits}});
}

TEST_P(EveryName, OneOfEachFamilyComputesRight) {
  std::string body;
  for (size_t i = 0; i < std::size(kCases); ++i) body += checkOf(kCases[i], i);
  for (const char* level : {"-O0", "-O3"}) {
    std::vector<uint8_t> right(std::size(kCases));
    std::vector<uint64_t> cell(1);
    compile(kernel("i1 addrspace(1)* %out, i64 addrspace(1)* %cell1, i64 addrspace(3)* %cell3", body),
            {GetParam(), level, wave::Model::Large})
        .run("k", {{1}, {1}}, {right, cell, wave::Argument::local(8)});
    for (size_t i = 0; i < right.size(); ++i) EXPECT_EQ(right[i], 1) << kCases[i].name << level;
  }
}

TEST(Atomics, DropAResultThatNobodyReads) {
  const std::string text = generate(kernel("i32 addrspace(3)* %p", R"(
    call i32 @__atomic_fetch_add_explicit_li32_rel_wg(i32 addrspace(3)* %p, i32 1)
    call i32 @__atomic_xchg_li32(i32 addrspace(3)* %p, i32 2))"))
                               .text;
  EXPECT_EQ(countOf(text, "atomicnoret_add_group_rel_wg_s32"), 1u) << text;
  EXPECT_EQ(countOf(text, "atomic_exch_group"), 1u) << text;
}

}  // namespace
}  // namespace target_test
