// Sizes, alignments and offsets are those that a host program's compiler gives to the same OpenCL types.
#include "frontend/types/layout.h"

#include <gtest/gtest.h>

#include "frontend/fixture.h"

namespace fe::test {
namespace {

// "size/alignment: offset offset ...", a bit field's offset with "+bits".
std::string describe(const a_type* type) {
  std::string text = std::to_string(size_of_type(type)) + '/' + std::to_string(alignment_of_type(type)) + ':';
  for (const a_field* field : each(f_skip_typerefs(type)->field_list))
    text += ' ' + std::to_string(field->offset) +
            (field->is_bit_field ? '+' + std::to_string(field->offset_bit_remainder) : "");
  return text;
}

struct Laid {
  std::string layout;
  std::string messages;
};

// The source declares the type `T`.
Laid layOut(const std::string& source, const Options& options = {}) {
  std::string layout;
  const Compiled compiled = compile(source + "\nvoid f(T* p) {}\n", options, [&] {
    layout = describe(type_pointed_to(il_header.primary_scope->last.routine->assoc_scope->parameters->type));
  });
  return {layout, compiled.messages()};
}

struct Case {
  const char* source;
  const char* on32;
  const char* on64 = on32;
};

const Case cases[] = {
    {"typedef struct { char c; int i; } T;", "8/4: 0 4"},
    {"typedef struct { char c; double d; } T;", "16/8: 0 8"},
    {"typedef struct { int i; long l; char c; } T;", "24/8: 0 8 16"},
    {"typedef struct { char c; float3 v; char d; } T;", "48/16: 0 16 32"},
    {"typedef struct { char3 a, b; short3 s; } T;", "16/8: 0 4 8"},
    {"typedef struct { char c; double16 v; int i; } T;", "384/128: 0 128 256"},
    {"typedef struct { char c; float3 v[3]; } T;", "64/16: 0 16"},
    {"typedef struct { char c; __global int* p; size_t n; } T;", "12/4: 0 4 8", "24/8: 0 8 16"},
    {"typedef struct { char c; struct { char d; short s; } in; char e; } T;", "8/2: 0 2 6"},
    {"typedef struct { short s; double tail[]; } T;", "8/8: 0 8"},
    {"typedef struct { } T;", "0/1:"},
    {"typedef union { char c[17]; float3 v; } T;", "32/16: 0 0"},
    {"typedef union { char c[5]; __global int* p; } T;", "8/4: 0 0", "8/8: 0 0"},
    {"typedef double16 T[2][3];", "768/128:"},

    {"typedef struct __attribute__((packed)) { char c; float3 v; short s; } T;", "19/1: 0 1 17"},
    {"typedef struct { char c; double16 v; } __attribute__((packed)) T;", "129/1: 0 1"},
    {"typedef struct { char c; __global int* p; } __attribute__((packed)) T;", "5/1: 0 1", "9/1: 0 1"},
    {"typedef struct { char c; int i __attribute__((packed)); short s; } T;", "8/2: 0 1 6"},
    {"typedef union __attribute__((packed)) { char c[17]; float4 v; } T;", "17/1: 0 0"},

    {"typedef struct { char c; int i __attribute__((aligned(32))); } T;", "64/32: 0 32"},
    {"typedef struct { char c; } __attribute__((aligned(64))) T;", "64/64: 0"},
    {"typedef int A __attribute__((aligned(16))); typedef struct { char c; A a; char d; } T;",
     "32/16: 0 16 20"},
    {"typedef struct { char c; long l __attribute__((packed, aligned(2))); } T;", "10/2: 0 2"},
    {"typedef struct { char c; int i; } __attribute__((packed, aligned(2))) T;", "6/2: 0 1"},
    {"typedef struct { char c; int i __attribute__((aligned(16))); } __attribute__((packed, aligned(4))) T;",
     "32/16: 0 16"},

    {"#pragma pack(1)\ntypedef struct { char c; double d; } T;", "9/1: 0 1"},
    {"#pragma pack(4)\ntypedef struct { char c; float3 v; double16 w; } T;", "148/4: 0 4 20"},
    {"#pragma pack(2)\ntypedef struct { char c; __global int* p; } T;", "6/2: 0 2", "10/2: 0 2"},
    {"#pragma pack(2)\ntypedef union { char c[17]; float4 v; } T;", "18/2: 0 0"},
    {"#pragma pack(2)\ntypedef struct { char c; int i __attribute__((aligned(8))); } T;", "6/2: 0 2"},
    {"#pragma pack(1)\n#pragma pack()\ntypedef struct { char c; int i; } T;", "8/4: 0 4"},
    {"#pragma pack(2)\n#pragma pack(push, 1)\n#pragma pack(pop)\ntypedef struct { char c; int i; } T;",
     "6/2: 0 2"},
    {"#pragma pack(push, a, 2)\n#pragma pack(push, 1)\n#pragma pack(pop, a)\ntypedef struct { char c; int i; "
     "} T;",
     "8/4: 0 4"},
    {"#pragma pack(1)\ntypedef struct { char c; int i; } P;\n#pragma pack()\ntypedef struct { P p; int i; } "
     "T;",
     "12/4: 0 8"},
};

TEST(Layout, IsTheHostsOnBothTargets) {
  for (const Case& c : cases) {
    const Laid on32 = layOut(c.source, {"--march=gpu"});
    EXPECT_EQ(on32.layout, c.on32) << c.source;
    EXPECT_EQ(on32.messages, "") << c.source;
    EXPECT_EQ(layOut(c.source, {"--march=gpu-64"}).layout, c.on64) << c.source;
  }
}

// Only plain C has them.
TEST(Layout, ABitFieldStaysWithinAContainerOfItsType) {
  const std::pair<const char*, const char*> bitFields[] = {
      {"typedef struct { int a : 3, b : 5; char c; } T;", "4/4: 0+0 0+3 1"},
      {"typedef struct { int a : 30, b : 2, c : 1; } T;", "8/4: 0+0 3+6 4+0"},
      {"typedef struct { char c; int a : 25; } T;", "8/4: 0 4+0"},
      {"typedef struct { char a : 5, b : 5; short c : 7; } T;", "4/2: 0+0 1+0 2+0"},
      {"typedef struct { char a : 3; int : 0; char b : 3; } T;", "2/1: 0+0 1+0 1+0"},
      {"typedef struct { char c; int : 4; } T;", "2/1: 0 1+0"},
      {"typedef union { char c; int a : 9; } T;", "4/4: 0 0+0"},
      {"typedef struct { char a : 3; int b : 3 __attribute__((aligned(8))); } T;", "16/8: 0+0 8+0"},
      {"typedef struct { char a : 3; int b : 32; } __attribute__((packed)) T;", "5/1: 0+0 0+3"},
      {"#pragma pack(2)\ntypedef struct { char c; int a : 25; } T;", "6/2: 0 2+0"},
  };
  for (const auto& [source, layout] : bitFields)
    EXPECT_EQ(layOut(source, {"--opencl=0"}).layout, layout) << source;
}

TEST(Layout, TheOptionPacksUntilAPragmaSaysOtherwise) {
  const std::string type = "typedef struct { char c; long l; } T;";
  EXPECT_EQ(layOut(type, {"--pack_alignment=2"}).layout, "10/2: 0 2");
  EXPECT_EQ(layOut("#pragma pack(4)\n" + type, {"--pack_alignment=2"}).layout, "12/4: 0 4");
}

TEST(Layout, AlignmentIsLoweredOnlyWithPacked) {
  for (const char* source : {"typedef struct { char c; int i __attribute__((aligned(1))); } T;",
                             "typedef struct { char c; int i; } __attribute__((aligned(1))) T;"}) {
    const Laid laid = layOut(source);
    EXPECT_EQ(laid.layout, "8/4: 0 4") << source;
    EXPECT_EQ(laid.messages, "1: warning 1163") << source;
  }
}

// A class that is more than plain data isn't packed with the class that has it as a member.
TEST(Layout, OnlyPlainMembersArePacked) {
  const std::string classes = "struct N { int i; N() {} }; struct P { int i; };\n";
  const std::pair<const char*, const char*> cases[] = {
      {"#pragma pack(1)\nstruct T { char c; N n; };", "8/4: 0 4"},
      {"struct __attribute__((packed)) T { char c; N n; };", "8/4: 0 4"},
      {"struct T { char c; N n __attribute__((packed)); };", "5/1: 0 1"},
      {"struct __attribute__((packed)) T { char c; P p; };", "5/1: 0 1"},
  };
  for (const auto& [source, layout] : cases) {
    const Laid laid = layOut(classes + source, {"--c++"});
    EXPECT_EQ(laid.layout, layout) << source;
    const bool isKept = laid.layout[0] == '8';
    EXPECT_EQ(laid.messages.empty(), !isKept) << laid.messages;
  }
  EXPECT_EQ(
      layOut("struct __attribute__((aligned(1))) T { int a; };\ntypedef struct T T;", {"--strict"}).messages,
      "1: error 1884");
}

TEST(Layout, OldCompilersLookAtFewerTypedefs) {
  const std::string number =
      "typedef int A __attribute__((aligned(16))); typedef A B; typedef struct { char c; B b; } T;";
  const std::string array =
      "typedef int A[2] __attribute__((aligned(16))); typedef struct { char c; const A a; } T;";
  EXPECT_EQ(layOut(number).layout, "32/16: 0 16");
  EXPECT_EQ(layOut(number, {"--gnu_version=30300"}).layout, "8/4: 0 4");
  EXPECT_EQ(layOut(array).layout, "32/16: 0 16");
  EXPECT_EQ(layOut(array, {"--gnu_version=30400"}).layout, "12/4: 0 4");
}

TEST(Layout, ReportsWhatIsTooLargeAndBadPragmas) {
  const std::pair<const char*, const char*> wrong[] = {
      {"typedef double T[1L << 62];", "1: error 95"},
      {"typedef char T[65536][65536];", "1: error 95"},
      {"typedef struct { char a[0xc0000000], b[0xc0000000], c[0xc0000000]; } T;", "1: error 104"},
      {"#pragma pack(3)\ntypedef int T;", "1: error 663"},
      {"#pragma pack(pop)\ntypedef int T;", "1: warning 692"},
      {"#pragma pack(push)\n#pragma pack(pop, b)\ntypedef int T;", "2: warning 691"},
      {"#pragma pack(tight)\ntypedef int T;", "1: error 664"},
  };
  for (const auto& [source, messages] : wrong) EXPECT_EQ(layOut(source).messages, messages) << source;
}

}  // namespace
}  // namespace fe::test
