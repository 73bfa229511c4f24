// OpenCL C through the library's interface: every road from it, and what a wrong program leaves behind.
#include <filesystem>

#include "api/client.h"
#include "kcl_shader.h"
#include "runtime.h"

using namespace client;

namespace {

// Takes a program through the library's C interface: `holding` stores the source in a new binary,
// `compile` moves that binary from one representation to another, and the other helpers read the
// outcome back or run it. googletest makes a new fixture for each test, so compiler and log aren't
// shared between tests.
class Source : public testing::Test {
 protected:
  // The default has 64-bit pointers; "hsail" gives the same device with 32-bit ones, which the
  // tests of pointer width use.
  Binary holding(const std::string& source, const char* architecture = "hsail-64") {
    Binary binary = create(architecture, "Sabrel");
    EXPECT_EQ(
        kclInsertSection(compiler.get(), binary.get(), source.data(), source.size(), KCL_SECTION_SOURCE),
        KCL_SUCCESS);
    return binary;
  }
  // Nothing is returned but the error code. The result stays in the binary, so a later call can
  // start from the type at which an earlier one stopped.
  kclError compile(const Binary& binary, kclType from, kclType to, const char* options = "") {
    return kclCompile(compiler.get(), binary.get(), options, from, to, nullptr);
  }
  std::string log() const { return kclGetCompilerLog(compiler.get()); }

  std::string sectionOf(const Binary& binary, kclSection section) {
    size_t size = 0;
    const void* data = kclExtractSection(compiler.get(), binary.get(), &size, section, nullptr);
    return textOf(data, size);
  }

  // Looks up the kernel by its decorated name, so the tests that use this name their kernel `k`. A
  // binary without device code gives "(none)".
  std::string deviceCode(const Binary& binary) {
    size_t size = 0;
    const void* image =
        kclGetDeviceBinary(compiler.get(), binary.get(), "&__OpenCL_k_kernel", &size, nullptr);
    return textOf(image, size);
  }

  // Of a kernel that takes one buffer.
  int32_t resultOf(const Binary& binary) {
    const std::string image = deviceCode(binary);
    const auto record = kcl::loadAs<_SC_PD_HWSHADER>(image.data());
    // In the stored image `objectHeader` is an offset from the start and not an address, hence the
    // addition. `object` points into `image`, which therefore has to live until the run is over.
    const char* object = image.data() + reinterpret_cast<uintptr_t>(record.objectHeader);
    int32_t result = 0;
    wave::Machine machine;
    wave::Arguments arguments;
    // Three words go before the kernel's own argument, so the buffer's address comes fourth. They
    // match the three entries that TellsTheRuntimeOfItsKernels skips in the argument list.
    for (const uint64_t word : {0ul, 0ul, 0ul, machine.addBuffer(&result, sizeof result, "result")})
      arguments.add(word);
    machine.run(wave::readKernel(wave::Chip::Sabrel, object, record.codeLenInByte), {}, arguments.bytes);
    return result;
  }

  const Compiler compiler{kclCompilerInit(nullptr, nullptr)};
};

TEST_F(Source, ReachesDeviceCodeThroughEachRepresentation) {
  const std::string source = "kernel void k(global int* out) { *out = mad24((int)get_local_size(0), 2, 3); }";
  // First where one compilation stops, then where the next one starts. They differ only for
  // KCL_TYPE_CG, whose outcome is picked up again as HSAIL.
  const std::pair<kclType, kclType> stops[] = {{KCL_TYPE_LLVMIR_BINARY, KCL_TYPE_LLVMIR_BINARY},
                                               {KCL_TYPE_LLVMIR_TEXT, KCL_TYPE_LLVMIR_TEXT},
                                               {KCL_TYPE_SPIR_BINARY, KCL_TYPE_SPIR_BINARY},
                                               {KCL_TYPE_SPIR_TEXT, KCL_TYPE_SPIR_TEXT},
                                               {KCL_TYPE_CG, KCL_TYPE_HSAIL_BINARY},
                                               {KCL_TYPE_HSAIL_BINARY, KCL_TYPE_HSAIL_BINARY}};
  const Binary direct = holding(source);
  ASSERT_EQ(compile(direct, KCL_TYPE_OPENCL, KCL_TYPE_ISA), KCL_SUCCESS) << log();
  // The local size is 64 when nobody sets it, so mad24 gives 64 * 2 + 3 = 131.
  EXPECT_EQ(resultOf(direct), 131);
  for (const auto& [stop, start] : stops) {
    const Binary first = holding(source);
    ASSERT_EQ(compile(first, KCL_TYPE_OPENCL, stop), KCL_SUCCESS) << stop << log();
    // Relies on the order of the enumerators: the LLVM IR and SPIR types come before
    // KCL_TYPE_KIVIL_TEXT, and those of LLVM IR before KCL_TYPE_SPIR_TEXT. A new enumerator in
    // between would change which section is read.
    if (stop < KCL_TYPE_KIVIL_TEXT) {
      const bool isText = stop == KCL_TYPE_LLVMIR_TEXT || stop == KCL_TYPE_SPIR_TEXT;
      const std::string module =
          sectionOf(first, stop < KCL_TYPE_SPIR_TEXT ? KCL_SECTION_LLVMIR : KCL_SECTION_SPIR);
      // "define " is readable only in the text forms, so finding it in a binary form would mean
      // that the wrong form was stored.
      EXPECT_EQ(module.find("define ") != std::string::npos, isText) << stop;
    }
    // Goes through the written image, so the second compilation has only what a saved file would
    // keep, not what the first one left in memory.
    const Binary second = readImage(imageOf(first));
    ASSERT_EQ(compile(second, start, KCL_TYPE_ISA), KCL_SUCCESS) << stop << log();
    // Compares with == inside EXPECT_TRUE, as EXPECT_EQ would print both binary images on failure.
    EXPECT_TRUE(deviceCode(second) == deviceCode(direct)) << stop;
  }
}

TEST_F(Source, MayBeStoredAsAModuleWithAZeroBehindIt) {
  for (const auto& [type, section] : {std::pair(KCL_TYPE_LLVMIR_BINARY, KCL_SECTION_LLVMIR),
                                      std::pair(KCL_TYPE_SPIR_BINARY, KCL_SECTION_SPIR)}) {
    const Binary binary = holding("kernel void k(global int* out) { *out = 5; }");
    ASSERT_EQ(compile(binary, KCL_TYPE_OPENCL, type), KCL_SUCCESS) << log();
    // The string counts the added zero in its size, so the byte is stored as part of the section
    // and the reader has to put up with it.
    const std::string module = sectionOf(binary, section) + '\0';
    ASSERT_EQ(kclInsertSection(compiler.get(), binary.get(), module.data(), module.size(), section),
              KCL_SUCCESS);
    // Starts from the module's type rather than from the source, so the section with the extra
    // byte is what gets read.
    ASSERT_EQ(compile(binary, type, KCL_TYPE_ISA), KCL_SUCCESS) << log();
    EXPECT_EQ(resultOf(binary), 5);
  }
}

TEST_F(Source, BecomesOnlyWhatItsTargetHolds) {
  for (const kclType type : {KCL_TYPE_X86_TEXT, KCL_TYPE_X86_BINARY, KCL_TYPE_KIVIL_BINARY}) {
    const Binary binary = holding("kernel void k() {}");
    // Besides the error code, no device code may be left in the binary, as a caller could take
    // that for a result.
    EXPECT_EQ(compile(binary, KCL_TYPE_OPENCL, type), KCL_ERROR_UNSUPPORTED) << type;
    EXPECT_EQ(deviceCode(binary), "(none)") << type;
  }
}

// Each road leaves its traces in other sections.
TEST_F(Source, IsGoneFromABinaryThatKeepsASecret) {
  // The variable's name is what gets searched for. It stands in the source, and `-g` asks for
  // debug information that can carry it into later forms.
  const std::string source = R"(
    kernel void k(global int* out) { int secret = get_local_size(0) * 3; *out = secret + secret / 7; })";
  for (const kclType stop : {KCL_TYPE_OPENCL, KCL_TYPE_LLVMIR_BINARY, KCL_TYPE_SPIR_BINARY, KCL_TYPE_CG}) {
    const Binary binary = holding(source);
    ASSERT_EQ(compile(binary, KCL_TYPE_OPENCL, stop, "-g"), KCL_SUCCESS) << log();
    // Set only after the first step, so the sections written until then can already hold the name
    // and the second step has to get rid of them.
    binary->caps.encrypt = 1;
    ASSERT_EQ(compile(binary, stop == KCL_TYPE_CG ? KCL_TYPE_HSAIL_BINARY : stop, KCL_TYPE_ISA, "-g"),
              KCL_SUCCESS)
        << log();
    // Makes sure that there still is a kernel, since an emptied binary would pass the search for
    // the name too.
    EXPECT_GT(deviceCode(binary).size(), 256u) << stop;
    EXPECT_EQ(imageOf(binary).find("secret"), std::string::npos) << stop;
    // The callback takes no context argument and its lambda captures nothing, so the text goes
    // into a static, which has to be emptied for each road.
    static std::string printed;
    printed.clear();
    kclDisassemble(compiler.get(), binary.get(), "&__OpenCL_k_kernel",
                   [](const char* text, size_t size) { printed.append(text, size); });
    // Without this the check below would also hold if nothing had been printed.
    EXPECT_NE(printed, "");
    EXPECT_EQ(printed.find("secret"), std::string::npos) << stop;
  }
}

TEST_F(Source, TakesTheLastDefinitionOfAMacro) {
  const std::string source = "kernel void k(global int* out) { *out = N; }";
  // A warning is due only if the definitions differ: `-DN` alone means 1, so `-DN=1` after it
  // repeats it. `-UN` in between makes the second one a first definition, and `-w` silences the
  // warning without changing which one holds. In the last case only F is defined twice, and F(4)
  // is 4 + 1 = 5.
  const struct {
    const char* options;
    int32_t result;
    bool warns;
  } cases[] = {{"-DN=1 -DN=2", 2, true},          {"-D N=1 -DM -D N=2 -DN=3", 3, true},
               {"-DN=2 -DN=1 -w", 1, false},      {"-DN -DN=1", 1, false},
               {"-DN=1 -Wf,-UN -DN=2", 2, false}, {"-DN=F(4) -DF(x)=x -DF(y)=y+1", 5, true}};
  for (const auto& c : cases) {
    const Binary binary = holding(source);
    ASSERT_EQ(compile(binary, KCL_TYPE_OPENCL, KCL_TYPE_ISA, c.options), KCL_SUCCESS) << log();
    // Compares two truth values, so an unexpected warning fails the test as much as a missing one.
    EXPECT_EQ(log().find("the last definition holds") != std::string::npos, c.warns) << c.options << log();
    EXPECT_EQ(resultOf(binary), c.result) << c.options;
  }
}

TEST_F(Source, IsCompiledApartAndLinked) {
  const struct {
    const char* options;
    const char* user;
    const char* library;
  } cases[] = {
      {"",
       "static int own(int x) { return x + 1; } int twice(int);"
       "kernel void k(global int* out) { *out = own(twice(get_local_size(0))); }",
       "static int own(int x) { return 2 * x; } int twice(int x) { return own(x); }"},
      // What is inline is each program's own, and others see the definition that isn't.
      {"",
       "inline int one(int x) { return x + 1; } inline int two(int x) { return x + 2; } int twice(int);"
       "kernel void k(global int* out) { *out = one(twice(get_local_size(0)) - 2) + two(0); }",
       "inline int one(int x) { return 2 * x; } int two(int x) { return x; }"
       "int twice(int x) { return two(one(x)); }"},
      // Overloads keep apart, what is inline in both is one, and what is unnamed is each program's own.
      {"-x clc++",
       "inline int one() { return 1; } namespace { int own(int x) { return x + one(); } }"
       "namespace N { int twice(int); float twice(float); }"
       "kernel void k(global int* out) { *out = own(N::twice((int)get_local_size(0))) + (int)N::twice(0.0f); "
       "}",
       "inline int one() { return 1; } namespace { int own(int x) { return (x + one() - 1) * 2; } }"
       "namespace N { int twice(int x) { return own(x); } float twice(float x) { return x * 2.0f; } }"},
  };
  for (const auto& c : cases) {
    const Binary user = holding(c.user), library = holding(c.library);
    ASSERT_EQ(compile(user, KCL_TYPE_OPENCL, KCL_TYPE_LLVMIR_BINARY, c.options), KCL_SUCCESS) << log();
    ASSERT_EQ(compile(library, KCL_TYPE_OPENCL, KCL_TYPE_LLVMIR_BINARY, c.options), KCL_SUCCESS) << log();
    // Both programs are written out and read again before the link, so it works on what a stored
    // binary holds.
    const Binary joined = readImage(imageOf(user)), other = readImage(imageOf(library));
    // These are plain pointers, so the Binary objects that own them must outlive the link.
    kclBinary* others[] = {other.get()};
    // The first binary is also the place of the result: it takes in the others, and the
    // compilation after this goes on from it.
    ASSERT_EQ(kclLink(compiler.get(), joined.get(), 1, others, KCL_TYPE_LLVMIR_BINARY, "", nullptr),
              KCL_SUCCESS)
        << log();
    ASSERT_EQ(compile(joined, KCL_TYPE_LLVMIR_BINARY, KCL_TYPE_ISA), KCL_SUCCESS) << log();
    // In the first case the library makes 2 * 64 = 128 and the user's `own` adds 1. Mixing up the
    // two would give 66 or 256. In the second, one(128 - 2) is 127 and the user's own `two(0)`
    // adds 2, where the library's would add 0. In the third, (64 + 1 - 1) * 2 + 1 is 129 and the
    // float overload adds 0.
    EXPECT_EQ(resultOf(joined), 129);
  }
}

// In C++, what a header defines as `const` is each program's own; `extern` shows a constant to the others.
TEST_F(Source, SharesConstantsAsCPlusPlusDoes) {
  // Both programs get this text, so each defines `steps` while `one` and `step` are only declared.
  // The values of the last two can come to the kernel only from the library.
  const std::string header = "const int steps[2][2] = {{1, 2}, {3, 4}}; extern const int one; int step(int);";
  const Binary user =
      holding(header + "kernel void k(global int* out) { *out = step(*out) + steps[one][*out]; }");
  const Binary library =
      holding(header + "extern const int one = 1; int step(int x) { return steps[0][x] * 10; }");
  for (const Binary* binary : {&user, &library})
    ASSERT_EQ(compile(*binary, KCL_TYPE_OPENCL, KCL_TYPE_LLVMIR_BINARY, "-x clc++"), KCL_SUCCESS) << log();
  kclBinary* others[] = {library.get()};
  ASSERT_EQ(kclLink(compiler.get(), user.get(), 1, others, KCL_TYPE_LLVMIR_BINARY, "", nullptr), KCL_SUCCESS)
      << log();
  std::vector<int> out{1};
  wave::Executable(wave::Language::LlvmIr, sectionOf(user, KCL_SECTION_LLVMIR)).run("k", {{1}, {1}}, {out});
  // For an input of 1, step gives steps[0][1] * 10 = 20, and steps[one][1] is steps[1][1] = 4. A
  // missing `one` that was read as 0 would give 22.
  EXPECT_EQ(out[0], 24);
}

// A header's samplers are each program's own. What was never compiled isn't left out without a word.
TEST_F(Source, IsLinkedWithASamplerOfItsName) {
  // Both programs call their sampler `s` but end it differently, so a link that merged the two by
  // name would show up in the results below.
  const std::string sampler = "const sampler_t s = CLK_FILTER_NEAREST | CLK_ADDRESS_";
  const std::string body = "(read_only image2d_t i, global float4* to) { *to = read_imagef(i, s, (int2)9); }";
  const Binary one = holding(sampler + "CLAMP; kernel void a" + body);
  const Binary other = holding(sampler + "CLAMP_TO_EDGE; kernel void b" + body);
  kclBinary* others[] = {other.get()};
  // Only `one` is compiled at first, which makes the first link fail because of the other program.
  ASSERT_EQ(compile(one, KCL_TYPE_OPENCL, KCL_TYPE_LLVMIR_BINARY), KCL_SUCCESS) << log();
  const auto link = [&] {
    return kclLink(compiler.get(), one.get(), 1, others, KCL_TYPE_LLVMIR_BINARY, "", nullptr);
  };
  EXPECT_EQ(link(), KCL_ERROR_LINK);
  // The binary that takes the result counts as program 1, so the first of the others is number 2.
  EXPECT_NE(log().find("Program 2 of the link has no LLVM IR"), std::string::npos) << log();
  ASSERT_EQ(compile(other, KCL_TYPE_OPENCL, KCL_TYPE_LLVMIR_BINARY), KCL_SUCCESS) << log();
  // The same `one` is linked again, so the failed attempt must have left its module usable.
  ASSERT_EQ(link(), KCL_SUCCESS) << log();

  wave::Executable program(wave::Language::LlvmIr, sectionOf(one, KCL_SECTION_LLVMIR));
  // Coordinate 9 lies outside the 2 by 2 image. CLAMP reads the border, which is 0, and
  // CLAMP_TO_EDGE the nearest texel, which is 7.
  for (const auto& [kernel, expected] : {std::pair("a", 0.0f), std::pair("b", 7.0f)}) {
    // Two by two texels with four channels each make the 16 floats.
    std::vector<float> texels(4 * 4, 7.0f), out(4);
    program.run(kernel, {{1}, {1}}, {wave::Argument::image({wave::ImageType::Plane, {2, 2}}, texels), out});
    EXPECT_EQ(out[0], expected) << kernel;
  }
}

TEST_F(Source, IsNotLinkedWithAKernelOfItsName) {
  // Kernels are found by name alone, so different parameters don't keep the two apart.
  const Binary one = holding("kernel void k(global int* out) {}"), other = holding("kernel void k(int x) {}");
  for (const Binary* binary : {&one, &other})
    ASSERT_EQ(compile(*binary, KCL_TYPE_OPENCL, KCL_TYPE_LLVMIR_BINARY), KCL_SUCCESS) << log();
  kclBinary* others[] = {other.get()};
  EXPECT_EQ(kclLink(compiler.get(), one.get(), 1, others, KCL_TYPE_LLVMIR_BINARY, "", nullptr),
            KCL_ERROR_LINK);
  // The message has to name the kernel, since each program compiles without an error by itself and
  // only the link brings out the clash.
  EXPECT_NE(log().find("the kernel 'k'"), std::string::npos) << log();
}

// Their structs and functions wouldn't fit each other.
TEST_F(Source, IsNotLinkedWithPointersOfAnotherWidth) {
  const Binary wide = holding("kernel void k(global int* out) {}");
  // Here size_t is 4 bytes wide, while the other program is built for 8-byte pointers.
  const Binary narrow = holding("size_t f(size_t x) { return x; }", "hsail");
  for (const Binary* binary : {&wide, &narrow})
    ASSERT_EQ(compile(*binary, KCL_TYPE_OPENCL, KCL_TYPE_LLVMIR_BINARY), KCL_SUCCESS) << log();
  kclBinary* others[] = {narrow.get()};
  EXPECT_EQ(kclLink(compiler.get(), wide.get(), 1, others, KCL_TYPE_LLVMIR_BINARY, "", nullptr),
            KCL_ERROR_LINK);
  EXPECT_NE(log().find("32-bit pointers"), std::string::npos) << log();
}

TEST_F(Source, TellsTheRuntimeOfItsKernels) {
  const char* const source = R"(
    typedef struct { int a; } pair; struct S { int a; };
    kernel __attribute__((reqd_work_group_size(16, 4, 1)))
    void k(global const float4* restrict entry, local volatile uint* t, pair p, struct S s, write_only image2d_t i) {})";
  // The options, the expected text of the two pointers, and the keyword before `S`. In the last
  // row the empty macros erase the parameters' names, so the library makes some up: the first has
  // no number and the second ends in 1. `struct` becomes `class` there and has to be reported that
  // way.
  const std::tuple<const char*, const char*, const char*> told[] = {
      {"", "const float4* restrict entry; volatile uint* t; ", "struct"},
      {"-g", "const float4* restrict entry; volatile uint* t; ", "struct"},
      {"-x clc++ -Dstruct=class -Dentry= -Dt=",
       "const float4* restrict unnamedParam; volatile uint* unnamedParam1; ", "class"}};
  for (const auto& [options, pointers, tag] : told) {
    SCOPED_TRACE(options);
    const Binary binary = holding(source);
    ASSERT_EQ(compile(binary, KCL_TYPE_OPENCL, KCL_TYPE_ISA, options), KCL_SUCCESS) << log();
    // Asks twice: the first call has no buffer and only sets the size, the second fills the
    // buffer. A vector of 64-bit words keeps the answer aligned for the structs read from it, and
    // the size is rounded up, so 20 bytes get 3 words.
    const auto query = [&](kclQuery what) {
      size_t size = 0;
      kclQueryInfo(compiler.get(), binary.get(), what, "&__OpenCL_k_kernel", nullptr, &size);
      std::vector<uint64_t> answer((size + 7) / 8);
      EXPECT_EQ(kclQueryInfo(compiler.get(), binary.get(), what, "&__OpenCL_k_kernel", answer.data(), &size),
                KCL_SUCCESS);
      return answer;
    };
    EXPECT_EQ(query(KCL_QUERY_WORKGROUP_SIZE), (std::vector<uint64_t>{16, 4, 1}));

    const std::vector<uint64_t> arguments = query(KCL_QUERY_ARGUMENTS);
    std::string text;
    // The first three entries aren't in the kernel's source, so the walk begins behind them. An
    // entry of size 0 ends the list, as the answer has no count. `a` points into `arguments`,
    // which has to stay alive for the loop.
    for (const kclArgument* a = reinterpret_cast<const kclArgument*>(arguments.data()) + 3; a->size != 0;
         ++a) {
      // `info.pointer` is read only for pointers and `info.image` only for images, since the kind
      // decides which part of `info` has a meaning.
      const bool isPointer = a->kind == KCL_ARGUMENT_POINTER;
      text += std::string(a->isConstant ? "const " : "") +
              (isPointer && a->info.pointer.isVolatile ? "volatile " : "") +
              (a->kind == KCL_ARGUMENT_IMAGE && a->info.image.access == 2 ? "write_only " : "") +
              a->typeName + (isPointer && a->info.pointer.isRestrict ? " restrict " : " ") + a->name + "; ";
    }
    EXPECT_EQ(text, std::string(pointers) + "pair p; " + tag + " S s; write_only image2d_t i; ");
  }
}

TEST_F(Source, KnowsItsTarget) {
  // The checks run in the compiler and no kernel is needed. A missing macro reaches `#error`, and
  // a wrong width makes an array of size -1, which doesn't compile.
  const char* const checks = R"(
    #if !defined __Sabrel__ || !__GPU__ || !__HSAIL__ || !__ENDIAN_LITTLE__ || !defined cl_khr_fp64
    #error
    #endif
    typedef char check[sizeof(size_t) == BYTES && sizeof(global int*) == BYTES ? 1 : -1];)";
  // `-Werror` would turn a warning about the redefined `cl_khr_fp64` into a failure, so success
  // shows that a program may define it again. The second compilation leaves the macro alone and so
  // shows that it is defined anyway.
  EXPECT_EQ(
      compile(holding(checks), KCL_TYPE_OPENCL, KCL_TYPE_LLVMIR_BINARY, "-DBYTES=8 -Dcl_khr_fp64=2 -Werror"),
      KCL_SUCCESS)
      << log();
  EXPECT_EQ(compile(holding(checks, "hsail"), KCL_TYPE_OPENCL, KCL_TYPE_LLVMIR_BINARY, "-D BYTES=4"),
            KCL_SUCCESS)
      << log();
}

TEST_F(Source, IsToldOfSubgroupsWhereItHasThem) {
  const std::string source =
      "#ifdef cl_khr_subgroups\n#pragma OPENCL EXTENSION cl_khr_subgroups : enable\n"
      "kernel void k(global int* out) { *out = get_sub_group_size(); }\n"
      "#else\n#pragma OPENCL EXTENSION cl_khr_subgroups : enable\n"
      "kernel void k(global int* out) { *out = -1; }\n#endif";
  // Only CL2.0 brings the extension. Without a `-cl-std` the program is treated as with CL1.1 and
  // takes the other branch.
  for (const auto& [options, expected] : {std::pair("", -1), {"-cl-std=CL1.1", -1}, {"-cl-std=CL2.0", 64}}) {
    const Binary binary = holding(source);
    EXPECT_EQ(compile(binary, KCL_TYPE_OPENCL, KCL_TYPE_ISA, options), KCL_SUCCESS) << log();
    EXPECT_EQ(resultOf(binary), expected) << options;
  }
}

TEST_F(Source, WithBadOptionsIsRefused) {
  for (const char* options :
       {"-Wf,other.cl", "-Wf,-", "-Wf,-D\"open", "-Wf,-E", "-cl-std=x.1", "-Wf,--implicit_include"}) {
    // The kernel is correct, so only the options can be the cause of the failure, and the log must
    // not stay empty about it.
    EXPECT_NE(compile(holding("kernel void k() {}"), KCL_TYPE_OPENCL, KCL_TYPE_ISA, options), KCL_SUCCESS)
        << options;
    EXPECT_NE(log(), "");
  }
  // Unlike the malformed version above, an unsupported number only falls back to CL1.2. The
  // warning has to stand at the very start of the log.
  EXPECT_EQ(compile(holding("kernel void k() {}"), KCL_TYPE_OPENCL, KCL_TYPE_ISA, "-cl-std=CL3.0"),
            KCL_SUCCESS);
  EXPECT_EQ(log().find("Warning: invalid value for -cl-std, defaulting to CL1.2"), 0u);
}

TEST_F(Source, ThatIsWrongLeavesOnlyALog) {
  // The process id keeps test processes that run at the same time out of each other's folder,
  // which has to stay empty.
  const std::filesystem::path folder =
      std::filesystem::temp_directory_path() / ("kcl-source-" + std::to_string(getpid()));
  const std::filesystem::path before = std::filesystem::current_path();
  std::filesystem::create_directory(folder);
  // Both the working directory and TMP lead to the empty folder, so a stray file is noticed
  // whether it is written by a relative path or as a temporary one. This has to be set up before
  // the compilation.
  std::filesystem::current_path(folder);
  setenv("TMP", folder.c_str(), 1);
  testing::internal::CaptureStdout();
  testing::internal::CaptureStderr();
  const kclError error = compile(holding("kernel void k(global int* out) {\n  *out = missing;\n}\n"),
                                 KCL_TYPE_OPENCL, KCL_TYPE_ISA);
  // Fetching the text also ends each capture, so both are fetched before the other checks can
  // print anything.
  EXPECT_EQ(testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr(), "");
  unsetenv("TMP");
  // The process has to leave the folder before it is removed, and the folder has to be checked for
  // files before that too.
  std::filesystem::current_path(before);
  EXPECT_TRUE(std::filesystem::is_empty(folder));
  std::filesystem::remove_all(folder);

  EXPECT_EQ(error, KCL_ERROR_FRONTEND);
  // The log names the place as a user would look for it: a file name for source that never was a
  // file, the line, and a caret. The quoted line is indented by 4 and "*out = " is 7 long, so 11
  // blanks put the caret under the first letter of `missing`.
  EXPECT_NE(log().find("\"program.cl\", line 2: error: identifier \"missing\" is undefined\n    *out = "
                       "missing;\n           ^\n"),
            std::string::npos)
      << log();
}

}  // namespace
