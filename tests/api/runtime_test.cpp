/*
 * Drives the compiler through its C interface, with kernels read from tests/kernels or written in
 * place, and compares what comes out. The helpers insert a source, compile it to device code and
 * take the binary's image as a string, so that two ways of compiling can be compared byte by byte.
 * Callbacks and allocators are plain function pointers, so the tests hand them their state through
 * statics or the globals ahead of the memory tests. Results of a thread are read after it has been
 * joined.
 */
#include <pthread.h>

#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <thread>
#include <vector>

#include "api/client.h"
#include "hsail_asm/parser.h"

// Whole programs on their way through the interface, in the company that a runtime brings: threads, phase
// libraries, allocators that run dry.
namespace {

using namespace client;

// A file that can't be opened gives an empty text and no error here, so a misspelt name shows up
// later, in what the caller does with the text.
std::string kernelText(const std::string& name) {
  std::ifstream file(sourcePath("tests/kernels/") + name + ".hsail");
  return {std::istreambuf_iterator<char>(file), {}};
}

// Puts the text into the binary's source section and compiles from there to device code. The first
// error is returned, so a failed insertion keeps the compiler from running. No log callback is
// passed: callers read messages with kclGetCompilerLog.
kclError compileText(const Compiler& compiler, const Binary& binary, const std::string& text,
                     const char* options = "", kclType type = KCL_TYPE_HSAIL_TEXT) {
  const kclError error =
      kclInsertSection(compiler.get(), binary.get(), text.data(), text.size(), KCL_SECTION_SOURCE);
  if (error != KCL_SUCCESS) return error;
  return kclCompile(compiler.get(), binary.get(), options, type, KCL_TYPE_ISA, nullptr);
}

// The binary's image after a compile and a disassembly.
std::string compiledImage(const Compiler& compiler, const std::string& name, const char* options = "") {
  // The target is fixed, because callers compare images of different compiler records and a
  // difference should come from the record alone.
  const Binary binary = create("hsail-64", "Sabrel");
  EXPECT_EQ(compileText(compiler, binary, kernelText(name), options), KCL_SUCCESS) << name;
  EXPECT_EQ(kclDisassemble(compiler.get(), binary.get(), ("&" + name).c_str(), nullptr), KCL_SUCCESS);
  // A name that isn't there must fail and leave a message that lists the kernels present. For
  // "saxpy" the log has to contain "no kernel &other among &saxpy".
  EXPECT_EQ(kclDisassemble(compiler.get(), binary.get(), "&other", nullptr), KCL_ERROR_ELF);
  EXPECT_NE(std::string(kclGetCompilerLog(compiler.get())).find("no kernel &other among &" + name),
            std::string::npos);
  // Taken after both disassemblies, so whatever they leave in the binary takes part in the
  // comparison.
  return imageOf(binary);
}

// The member pointer picks which phase gets the library. The remaining fields stay zero, `size`
// among them, which the tests with allocators of their own do set.
Compiler compilerWith(const char* kclCompilerOptions::*phase, const char* library) {
  kclCompilerOptions options = {};
  options.*phase = library;
  return Compiler(kclCompilerInit(&options, nullptr));
}

Compiler ownCompiler() { return Compiler(kclCompilerInit(nullptr, nullptr)); }

// Parses the text directly with the assembler and compares the four BRIG sections with those that
// a compile leaves in the binary. It returns nothing because ASSERT_* may only stand in a void
// function; a failed one leaves this helper while its caller goes on.
void expectBrigOfDirectParse(const Compiler& compiler, const std::string& name) {
  using namespace HSAIL_ASM;
  const std::string text = kernelText(name);
  BrigContainer parsed;
  std::string report;
  ASSERT_TRUE(assemble(text, parsed, &report)) << report;
  const Binary binary = create("hsail-64", "Vessa");
  ASSERT_EQ(compileText(compiler, binary, text), KCL_SUCCESS) << kclGetCompilerLog(compiler.get());

  // Pairs the parser's number of a section with the section and symbol under which the binary
  // keeps the same bytes.
  const struct {
    BrigSectionId id;
    kclSection section;
    const char* symbol;
  } places[] = {{BRIG_SECTION_STRING, KCL_SECTION_BRIG_STRTAB, "__BRIG__strtab"},
                {BRIG_SECTION_DIRECTIVE, KCL_SECTION_BRIG_DIRECTIVES, "__BRIG__directives"},
                {BRIG_SECTION_CODE, KCL_SECTION_BRIG_CODE, "__BRIG__code"},
                {BRIG_SECTION_OPERAND, KCL_SECTION_BRIG_OPERANDS, "__BRIG__operands"}};
  for (const auto& place : places) {
    const auto* section = parsed.sectionById(place.id);
    EXPECT_EQ(symbolOf(compiler, binary, place.section, place.symbol),
              textOf(section->data(), section->size()))
        << place.symbol;
  }
}

TEST(Runtime, FindsTheBrigOfItsText) { expectBrigOfDirectParse(ownCompiler(), "calls"); }

// The shared library is another instance than the one that this program is made of.
TEST(Runtime, GetsTheSameFromAnotherInstanceAsPhaseLibrary) {
  const std::string own = compiledImage(ownCompiler(), "saxpy");
  for (const auto phase :
       {&kclCompilerOptions::commonLibrary, &kclCompilerOptions::beLibrary, &kclCompilerOptions::scLibrary}) {
    const Compiler compiler = compilerWith(phase, kLibrary.c_str());
    // Makes sure that the library is really in use. With both phases still built in, the
    // comparison below would hold this program against itself and prove nothing.
    ASSERT_FALSE(compiler->be.header.builtIn && compiler->sc.header.builtIn);
    EXPECT_EQ(compiledImage(compiler, "saxpy"), own);
  }
}

// The record keeps a shader compiler that the back end's library has made, until it is released itself.
TEST(Runtime, OutlivesItsBackEndsShaderCompiler) {
  const Binary binary = create("hsail-64", "Sabrel");
  // Leaves the binary with the HSAIL from which the next compile starts. The record that made it
  // is a temporary and gone after this statement, so the binary has to do without it.
  ASSERT_EQ(compileText(ownCompiler(), binary, kernelText("saxpy")), KCL_SUCCESS);
  const Compiler compiler = compilerWith(&kclCompilerOptions::beLibrary, kLibrary.c_str());
  EXPECT_EQ(kclCompile(compiler.get(), binary.get(), "", KCL_TYPE_HSAIL_BINARY, KCL_TYPE_ISA, nullptr),
            KCL_SUCCESS);
}

// This one makes loader data of its own, but takes no HSAIL text and doesn't disassemble.
TEST(Runtime, GetsFromTheLibraryWhatItsPhaseLibraryLacks) {
  EXPECT_EQ(compiledImage(compilerWith(&kclCompilerOptions::commonLibrary, kPhaseLibrary.c_str()), "saxpy"),
            compiledImage(ownCompiler(), "saxpy"));
}

// Its LLVM would wait for locks of ours.
TEST(Runtime, RefusesSinglePhasesOfAnotherInstanceThatShareModules) {
  for (const auto phase : {&kclCompilerOptions::feLibrary, &kclCompilerOptions::linkLibrary,
                           &kclCompilerOptions::optLibrary, &kclCompilerOptions::cgLibrary}) {
    const Compiler compiler = compilerWith(phase, kLibrary.c_str());
    const Binary binary = create("hsail-64", "Sabrel");
    // Starts from OpenCL C and not from HSAIL text, so that the compile has to pass through the
    // front end too.
    EXPECT_EQ(compileText(compiler, binary, "kernel void k(void) {}", "", KCL_TYPE_OPENCL),
              KCL_ERROR_LIBRARY);
  }
}

TEST(Runtime, GivesItsFrontEndItsOwnData) {
  const Compiler compiler = ownCompiler();
  compiler->fe.header.builtIn = 0;  // as a phase library has it that leaves the work to this one
  // Address 1 is no object. A front end that took this for its own data would crash on reading it,
  // so the successful compile below shows that it was given something else.
  compiler->fe.header.init = [](kclCompiler*, kclBinary*, kclLogCallback, kclError*) {
    return reinterpret_cast<kclLoaderData*>(1);
  };
  const Binary binary = create("hsail-64", "Sabrel");
  EXPECT_EQ(compileText(compiler, binary, "kernel void k(void) {}", "", KCL_TYPE_OPENCL), KCL_SUCCESS);
}

// A table in constant memory would need an address first.
TEST(Runtime, CompilesAKernelWithATableInOneStep) {
  const Compiler compiler = ownCompiler();
  // The index is known only when the kernel runs, so the table can't be folded away, and the mask
  // keeps it from 0 to 15, within the sixteen entries.
  const char* source =
      "kernel void k(global int* p) { const int t[] = {3, 1, 4, 1, 5, 9, 2, 6, 5, 3, 5, 8, 9, 7, 9, 3}; "
      "*p = t[*p & 15]; }";
  EXPECT_EQ(compileText(compiler, create("hsail-64", "Sabrel"), source, "", KCL_TYPE_OPENCL), KCL_SUCCESS)
      << kclGetCompilerLog(compiler.get());
}

TEST(Runtime, IsToldWhichKernelsThereAre) {
  const Compiler compiler = ownCompiler();
  // Asks for the kernel under its plain OpenCL name, which doesn't match the name in the binary,
  // and returns the log. Both calls share one compiler record and compare the whole log, so
  // messages of the first must not linger in the second.
  const auto logOfMissing = [&](const char* source) {
    const Binary binary = create("hsail-64", "Sabrel");
    EXPECT_EQ(compileText(compiler, binary, source, "", KCL_TYPE_OPENCL), KCL_SUCCESS);
    size_t size = 0;
    kclError error = KCL_SUCCESS;
    EXPECT_FALSE(kclGetDeviceBinary(compiler.get(), binary.get(), "saxpy", &size, &error));
    EXPECT_EQ(error, KCL_ERROR_ELF);
    return std::string(kclGetCompilerLog(compiler.get()));
  };
  EXPECT_EQ(logOfMissing("kernel void saxpy(void) {}"),
            "Error: There is no kernel saxpy among &__OpenCL_saxpy_kernel");
  // A function that isn't a kernel still compiles, but leaves no device code, so there is no name
  // to suggest.
  EXPECT_EQ(logOfMissing("void saxpy(void) {}"),
            "Error: There is no kernel saxpy, nor device code of any other");
}

TEST(Runtime, IsToldWhatATargetTakesInstead) {
  const Compiler compiler = ownCompiler();
  // Both targets refuse device code when the link is due. What is returned is the log up to its
  // first full stop, or all of it if there is none, so the tests fix only the opening sentence.
  const auto logFor = [&](const char* arch, const char* chip) {
    EXPECT_EQ(compileText(compiler, create(arch, chip), "kernel void k(void) {}", "", KCL_TYPE_OPENCL),
              KCL_ERROR_LINK);
    const std::string log = kclGetCompilerLog(compiler.get());
    return log.substr(0, log.find('.'));
  };
  EXPECT_EQ(logFor("x86-64", "Generic"), "Error: For an x86 target, programs are compiled to LLVM IR alone");
  EXPECT_EQ(logFor("kivil", "Vessa"), "Error: The target takes only KIVIL");
}

// ---- Callbacks ----

// Under the address sanitizer this also shows the binary that a failed compile leaves behind.
TEST(Runtime, MayThrowInItsLogCallback) {
  // Static because the callback has to be a lambda without captures to turn into a C function
  // pointer.
  static int texts = 0;
  const auto log = [](const char* text, size_t size) {
    EXPECT_EQ(std::strlen(text), size);
    ++texts;
    // The exception must not reach the caller: the calls below are expected to return their
    // ordinary result although each message ends in a throw.
    throw size;
  };
  const Compiler compiler = ownCompiler();
  const Binary binary = create("hsail-64", "Sabrel");
  ASSERT_EQ(compileText(compiler, binary, kernelText("saxpy")), KCL_SUCCESS);
  EXPECT_EQ(kclDisassemble(compiler.get(), binary.get(), "&saxpy", log), KCL_SUCCESS);
  EXPECT_EQ(texts, 2);  // device code and HSAIL
  EXPECT_EQ(kclDisassemble(compiler.get(), binary.get(), "&other", log), KCL_ERROR_ELF);
  EXPECT_EQ(kclCompile(compiler.get(), binary.get(), "-bogus", KCL_TYPE_HSAIL_TEXT, KCL_TYPE_ISA, log),
            KCL_ERROR_OPTION);
  // With no binaries to link, both option strings have to fail, the empty one as well, and each
  // must send one message.
  for (const char* options : {"-bogus", ""})
    EXPECT_NE(kclLink(compiler.get(), binary.get(), 0, nullptr, KCL_TYPE_LLVMIR_BINARY, options, log),
              KCL_SUCCESS);
  oclTargetRecord target;
  const char* source = "no program";
  oclGetTargetInfo(&target, "hsail-64", nullptr, "Sabrel");
  EXPECT_FALSE(oclCompileSource(compiler.get(), &source, 1, "", &target, log));
  EXPECT_FALSE(oclCompileSource(compiler.get(), nullptr, 1, "", &target, log));
  // Two texts from the first disassembly, then one each from the missing kernel, the bad option,
  // the two links and the two calls of oclCompileSource: 2 + 1 + 1 + 2 + 2 = 8.
  EXPECT_EQ(texts, 8);
}

// A thread that is cancelled ends where it next writes, as callbacks do.
TEST(Runtime, MayEndItsThreadInALogCallback) {
  // Carries the arguments into the thread and the result back out. It is static so that the
  // thread's function needs no captures. The join in `resultOfThread` comes before the next use,
  // so no lock is needed.
  static struct {
    kclCompiler* compiler;
    kclBinary* binary;
    kclLogCallback log;
    kclError error;
  } call;
  const Compiler compiler = ownCompiler();
  const Binary binary = create("hsail-64", "Sabrel");
  ASSERT_EQ(compileText(compiler, binary, kernelText("saxpy")), KCL_SUCCESS);
  const auto resultOfThread = [&](kclLogCallback log) {
    // The preset error differs from success, so a thread that ends before it has stored a result
    // can be told from one whose call returned.
    call = {compiler.get(), binary.get(), log, KCL_ERROR_UNKNOWN};
    const auto disassemble = [](void*) -> void* {
      call.error = kclDisassemble(call.compiler, call.binary, "&saxpy", call.log);
      // A cancellation that is still pending after the call takes effect here. Without this point
      // the thread could return null where the test expects PTHREAD_CANCELED.
      pthread_testcancel();
      return nullptr;
    };
    pthread_t thread;
    void* result = nullptr;
    pthread_create(&thread, nullptr, disassemble, nullptr);
    pthread_join(thread, &result);
    return result;
  };
  const auto cancel = [](const char*, size_t) { pthread_cancel(pthread_self()), pthread_testcancel(); };
  EXPECT_EQ(resultOfThread(cancel), PTHREAD_CANCELED);
  // Shows that the disassembly came back to the thread and stored its result before the
  // cancellation ended the thread.
  EXPECT_EQ(call.error, KCL_SUCCESS);
  // The exit value is an address that nothing else in the thread returns. The stored error isn't
  // looked at, since the thread may end before the assignment.
  EXPECT_EQ(resultOfThread([](const char*, size_t) { pthread_exit(&call); }), &call);
}

TEST(Runtime, MayEndItsThreadInAnAllocator) {
  // Its address serves as an exit value that can't be mistaken for a compiler record or null,
  // which is what a normal return of kclCompilerInit would give.
  static int end;
  const auto initialise = [](void*) -> void* {
    kclCompilerOptions options = {};
    options.size = sizeof options;
    options.alloc = [](size_t) -> void* { pthread_exit(&end); };
    return kclCompilerInit(&options, nullptr);
  };
  pthread_t thread;
  void* result = nullptr;
  pthread_create(&thread, nullptr, initialise, nullptr);
  pthread_join(thread, &result);
  EXPECT_EQ(result, &end);
}

// ---- Threads ----

void editInEveryLayout(const Compiler& compiler, const std::string& image, const std::string& kernel) {
  // The symbol of the device code keeps the ampersand of the kernel: "&int64" gives
  // "__ISA_&int64_binary".
  const std::string code = "__ISA_" + kernel + "_binary";
  const Binary original = readImage(image);
  for (uint32_t version = 1; version <= 3; ++version) {
    // Writes the same contents in each of the three layouts, adds and removes symbols, and reads
    // the result again. The device code has to come through unchanged.
    const Binary copy(kclCreateFromBinary(original.get(), version));
    for (const char* name : {"1", "22222", "333"})
      kclInsertSymbol(compiler.get(), copy.get(), name, std::strlen(name), KCL_SECTION_HEADER, name);
    // The removed symbol lies between two others and differs in length from both, so "333" is
    // found again only if its place is still right after the removal.
    EXPECT_EQ(kclRemoveSymbol(compiler.get(), copy.get(), KCL_SECTION_HEADER, "22222"), KCL_SUCCESS);
    std::string written = imageOf(copy);
    const Binary back = readImage(written);
    EXPECT_EQ(symbolOf(compiler, back, KCL_SECTION_HEADER, "333"), "333");
    EXPECT_EQ(symbolOf(compiler, back, KCL_SECTION_ISA, code.c_str()),
              symbolOf(compiler, original, KCL_SECTION_ISA, code.c_str()));
    // An image that lacks its last byte must be refused, not read as far as it goes.
    written.pop_back();
    EXPECT_FALSE(readImage(written));
  }
}

// Provokes three failures from one bad source. Callers then go on with the same compiler record,
// so this also shows that the record stays usable after errors.
void passOptions(const Compiler& compiler) {
  const Binary binary = create("hsail", "Sabrel");
  // "text" isn't HSAIL either, but the option is reported: options are checked before the source
  // is parsed. With acceptable options, the next compile gets as far as the source and fails
  // there.
  EXPECT_EQ(compileText(compiler, binary, "text", "-bogus"), KCL_ERROR_OPTION);
  EXPECT_STREQ(kclGetCompilerLog(compiler.get()),
               "Invalid option: -bogus\n\nAn invalid option was specified.\n");
  EXPECT_EQ(compileText(compiler, binary, "text", "-g -h"), KCL_ERROR_CODEGEN);
  EXPECT_EQ(kclCompile(compiler.get(), binary.get(), "-O0", KCL_TYPE_OPENCL, KCL_TYPE_ISA, nullptr),
            KCL_ERROR_FRONTEND);
}

TEST(Runtime, WorksInTwoThreadsWithRecordsOfTheirOwn) {
  // The thread sanitizer doesn't know of the lock under which libraries are set up, so this one stays loaded.
  const Compiler holder = compilerWith(&kclCompilerOptions::commonLibrary, kLibrary.c_str());
  // Each thread appends to its own element, and they are compared after the join, so no lock is
  // needed.
  std::vector<std::string> images[2];
  const auto work = [&images](int thread) {
    // The first path leads to no library, and the compiles have to succeed all the same, with the
    // same images in both threads.
    for (const char* library : {"/nowhere/libphase.so", kLibrary.c_str()}) {
      for (const std::string name : {"mandelbrot", "reduction", "private8", "int64"}) {
        const Compiler compiler = compilerWith(&kclCompilerOptions::commonLibrary, library);
        passOptions(compiler);
        expectBrigOfDirectParse(compiler, name);
        images[thread].push_back(compiledImage(compiler, name));
        editInEveryLayout(compiler, compiledImage(compiler, name, "-g"), "&" + name);
      }
    }
  };
  std::thread other(work, 1);
  work(0);
  other.join();
  EXPECT_EQ(images[0], images[1]);
}

// ---- Memory ----

int allocationsLeft = 0;  // the one after them fails
// Chooses between the two ways in which an allocator can fail, a null pointer and an exception.
bool failsByThrowing = false;
// Blocks handed out and not yet returned; it has to be back at zero after a compile, whether that
// succeeded or not.
int liveBlocks = 0;

void* scarceAlloc(size_t size) {
  // Just one allocation fails. From 2, the first two calls succeed, the third finds 0 and fails,
  // and the count goes on to -1, so later calls succeed again. A start at -1 therefore lets them
  // all through.
  if (allocationsLeft-- == 0) return failsByThrowing ? throw std::bad_alloc() : nullptr;
  return ++liveBlocks, std::malloc(size);
}
void scarceFree(void* memory) { --liveBlocks, std::free(memory); }

// Empty when anything said that it failed.
std::string compileWithScarceMemory(const std::string& text, kclType type) {
  kclCompilerOptions options = {};
  options.size = sizeof options;
  options.alloc = scarceAlloc;
  options.free = scarceFree;
  // The binary gets the same allocators as the compiler, so that the blocks of both are counted.
  const kclBinaryOptions binaryOptions = {sizeof binaryOptions, 2, 1, "", 0, scarceAlloc, scarceFree};
  const Compiler compiler(kclCompilerInit(&options, nullptr));
  const Binary binary = create("hsail-64", "Sabrel", &binaryOptions);
  if (!compiler || !binary || compileText(compiler, binary, text, "-O1", type) != KCL_SUCCESS) return {};
  // The conversion to another layout allocates too, and so takes its turn at failing. The three
  // records are destroyed on return, before the caller looks at `liveBlocks`.
  const Binary older(kclCreateFromBinary(binary.get(), 1));
  return older ? imageOf(older) : "";
}

void expectAllOrAnError(const std::string& text, kclType type) {
  allocationsLeft = -1;
  const std::string whole = compileWithScarceMemory(text, type);
  ASSERT_NE(whole, "");
  // Counting down from -1 tells how many allocations a full run makes: -41 at the end means 40.
  // The loop then makes 80 runs, two for each allocation.
  const int allocations = -1 - allocationsLeft;
  for (int failing = 0; failing < 2 * allocations; ++failing) {
    // Run 7, for example, lets three allocations through and fails the fourth by throwing; run 6
    // fails the same one with null.
    allocationsLeft = failing / 2;
    failsByThrowing = failing % 2;  // as `operator new` does
    const std::string image = compileWithScarceMemory(text, type);
    // A failure may be survived, but then the image must be the complete one. A different image
    // without an error is what this test is after.
    EXPECT_TRUE(image.empty() || image == whole) << failing;
    ASSERT_EQ(liveBlocks, 0) << failing;
  }
}

TEST(Runtime, GetsAllOrAnErrorWhicheverAllocationFails) {
  expectAllOrAnError(kernelText("saxpy"), KCL_TYPE_HSAIL_TEXT);
  // The warning takes memory for the log.
  expectAllOrAnError("#warning scarce\nkernel void k(global float* p) { *p = floor(*p); }", KCL_TYPE_OPENCL);
}

}  // namespace
