// The demangler prints what it should, and survives what it shouldn't be given.
#include "llvm_ext/spir/demangle/demangle.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

namespace {

// The text, or else the status.
std::string demangled(const std::string& name) {
  int status = 0;
  char* text = KivSpir::__cxa_demangle(name.c_str(), nullptr, nullptr, &status);
  const std::string result = text ? text : std::to_string(status);
  std::free(text);
  return result;
}

const std::pair<const char*, const char*> kNames[] = {
    {"_Z3fooi", "foo(int)"},
    {"_Z3foov", "foo()"},
    {"_ZN1A1fEv", "A::f()"},
    {"_ZNK1A1fEv", "A::f() const"},
    {"i", "int"},
    {"PKc", "char const*"},
    {"_Z1fv.cold", "f() (.cold)"},
    {"_ZTv0_n24_N1A1fEv", "virtual thunk to A::f()"},
    {"_ZThn8_N1A1fEv", "non-virtual thunk to A::f()"},
    {"_ZTC1B0_1A", "construction vtable for A-in-B"},
    {"_ZGVZ1fvE1x_0", "guard variable for f()::x"},
    {"_Z1fIiEvT_", "void f<int>(int)"},
    {"_ZN1AcvT_IiEEv", "A::operator int<int>()"},
    {"_Z1fPA4_i", "f(int (*) [4])"},
    {"_Z1fA2_A3_i", "f(int [2][3])"},
    {"_Z1fPFviE", "f(void (*)(int))"},
    {"_Z1fM1AFviE", "f(void (A::*)(int))"},
    {"_Z1fM1AKFviE", "f(void (A::*)(int) const)"},
    {"_Z1fPA0_i", "f(int (*) [])"},
    {"_Z1fIiEPFvvEv", "void (*f<int>())()"},
    {"_Z1fIiERPFvvEv", "void (*& f<int>())()"},
    {"_ZNSsC1Ev", "std::basic_string<char, std::char_traits<char>, std::allocator<char> >::basic_string()"},
    {"_ZN1AIiED2Ev", "A<int>::~A()"},
    {"_ZNSt3vecIiSaIiEEixERKS1_",
     "std::vec<int, std::allocator<int> >::operator[](std::vec<int, std::allocator<int> > const&)"},
    {"_Z1fILi3EEvv", "void f<3>()"},
    {"_Z1fILin3EEvv", "void f<-3>()"},
    {"_Z1fILj3EEvv", "void f<3u>()"},
    {"_Z1fILb1ELf3fc00000EL1E2EEvv", "void f<true, 0x1.8p+0f, (E)2>()"},
    {"_Z1fI1AIiEEvv", "void f<A<int> >()"},
    {"_Z1fIJicEEvDpPT_", "void f<int, char>(int*, char*)"},
    {"_Z1fIJEEviDpT_", "void f<>(int)"},
    {"_Z1fIXgtLi1ELi2EEEvv", "void f<((1) > (2))>()"},
    {"_Z1fIiEDTclsrT_1gstS0_EEv", "decltype(int::g(sizeof (int))) f<int>()"},
    {"_Z1fIiEDTgsnw_T_piLi1EEEv", "decltype(::new int(1)) f<int>()"},
    {"_ZZ1fvENUliE0_clEi", "f()::'lambda0'(int)::operator()(int)"},
    {"_ZN12_GLOBAL__N_11fEv", "(anonymous namespace)::f()"},

    {"_Z3fooPU2A1f", "foo(float addrspace(1)*)"},
    {"_Z3fooPU2A1Kf", "foo(float const addrspace(1)*)"},
    {"_Z3fooU1Ru3i2d", "foo(image2d_t read_only)"},
    {"_Z11read_imagefU1Ru3i2du2sau2v2i", "read_imagef(image2d_t read_only, sampler_t, int2)"},
    {"_Z10async_copyPU2A3fPKU2A1fu2szu2ev",
     "async_copy(float addrspace(3)*, float const addrspace(1)*, spir_size_t, event_t)"},
    {"_Z3fooPU3AS1f", "foo(AS1*, float)"},
    {"_Z4sqrtDh", "sqrt(decimal16)"},
    {"_Z3fooDv4_f", "foo(float vector[4])"},
    {"_Z1fu2v4fu2v2iu3v16Dhu2v8c", "f(float4, int2, half16, uchar8)"},
    {"_Z1fu3i1du3i1bu3i1au3i2b", "f(image1d_t, image1d_buffer_t, image1d_array_t, image2d_buffer_t)"},
    {"_Z1fU2A5i", "f(int addrspace(5))"},
    {"_Z1fU2A7i", "f(A7, int)"},
    {"_Z1fu5vtypei", "f(vtype, int)"},

    {"", "-2"},
    {"_Z", "-2"},
    {"foo", "-2"},
    {"_Z1fu2v5f", "-2"},
    {"_Z1fu2v4z", "-2"},
    {"_Z1fu2v", "-2"},
    {"_Z1fU2A", "-2"},
    {"_Z1fT_", "-2"},
    {"_Z1fIPT_Evv", "-2"},
    {"_ZZ1fvEd_1x", "1"},
    {"_Z1fIiEDTfp_Ev", "1"},
};

TEST(Demangler, PrintsNames) {
  for (const auto& [name, text] : kNames) EXPECT_EQ(demangled(name), text) << name;
}

TEST(Demangler, GrowsTheCallersBufferOnlyWhenItMust) {
  int status = 0;
  size_t size = sizeof "foo(int)";
  char* buffer = static_cast<char*>(std::malloc(size));
  EXPECT_EQ(KivSpir::__cxa_demangle("_Z3fooi", buffer, nullptr, &status), nullptr);
  EXPECT_EQ(status, KivSpir::kInvalidArguments);
  EXPECT_EQ(KivSpir::__cxa_demangle("_Z3fooi", buffer, &size, &status), buffer);
  buffer = KivSpir::__cxa_demangle("_Z3fool", buffer, &size, nullptr);
  EXPECT_STREQ(buffer, "foo(long)");
  EXPECT_EQ(size, sizeof "foo(long)");
  std::free(buffer);
}

TEST(Demangler, RefusesEndlessNestingAndEndlessText) {
  EXPECT_EQ(demangled(std::string(100000, 'P') + "i"), "-2");
  std::string doubling = "_Z1f1AFS_S_E";
  for (const char entry : std::string("0123456789ABCDEFGHIJKLMNOPQRSTUVWXY"))
    doubling += std::string("FS") + entry + "_S" + entry + "_E";
  EXPECT_EQ(demangled(doubling.substr(0, 20)), "f(A, A ()(A), A ( ()(A ()(A)))(A))");
  EXPECT_EQ(demangled(doubling), "-2");
}

TEST(Demangler, SurvivesDamagedNames) {
  std::mt19937 random;
  const auto any = [&] { return std::string(kNames[random() % std::size(kNames)].first); };
  size_t accepted = 0;
  for (int i = 0; i < 100000; ++i) {
    std::string name = any();
    for (int changes = 1 + random() % 3; changes > 0; --changes) {
      const std::string donor = any();
      name.replace(random() % (name.size() + 1), random() % 3,
                   donor.substr(random() % (donor.size() + 1), random() % 5));
    }
    accepted += demangled(name).size() > 2;
  }
  EXPECT_GT(accepted, 1000u);
}

}  // namespace
