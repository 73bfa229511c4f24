// Threads with records of their own take every road at once. scripts/test.sh also runs this under the thread
// sanitizer, so it needs nothing but the library.
#include <fstream>
#include <iterator>
#include <thread>
#include <vector>

#include "api/client.h"
#include "clang.h"

namespace {

using namespace client;

constexpr size_t kThreads = 4;

constexpr const char* kSource = R"(
    #define SQUARE(x) ((x) * (x))
    typedef struct { float4 place; int hits[3]; } Body;
    float weigh(Body body, int i) { return SQUARE(sin(body.place.x)) + body.hits[i % 3]; }
    kernel void sum(global const Body* bodies, global float* out, global int* count, int n) {
      local float parts[64];
      float part = 0;
      for (int i = get_local_id(0); i < n; i += 64) part += weigh(bodies[i], i);
      parts[get_local_id(0)] = part;
      barrier(CLK_LOCAL_MEM_FENCE);
      if (atomic_inc(count) == 0) *out = parts[0] / parts[63];
    })";

std::string textOfFile(const std::string& name) {
  std::ifstream file(sourcePath(name));
  return {std::istreambuf_iterator<char>(file), {}};
}

// One compilation: its input, the section that this goes into, the options, and the error that it
// must end with.
struct Job {
  kclType type;
  kclSection section;
  std::string program;
  const char* options;
  kclError expected = KCL_SUCCESS;
};

// The log and the binary's image.
std::string resultOf(const Compiler& compiler, const Job& job) {
  // The binary is new for each job while the compiler is reused, so what one job leaves in the
  // compiler could show in a later result.
  const Binary binary = create("hsail-64", "Sabrel");
  kclInsertSection(compiler.get(), binary.get(), job.program.data(), job.program.size(), job.section);
  const kclError error =
      kclCompile(compiler.get(), binary.get(), job.options, job.type, KCL_TYPE_ISA, nullptr);
  const std::string log = kclGetCompilerLog(compiler.get());
  EXPECT_EQ(error, job.expected) << log;
  // A job that fails as expected gets here too, so its log is compared like the others.
  return log + imageOf(binary);
}

// Runs each job once on one compiler, from first onwards and wrapping round: with 7 jobs and first
// 5 the order is 5, 6, 0, 1, 2, 3, 4. Results are stored by job number, so lists made in different
// orders can be compared.
std::vector<std::string> resultsOf(const std::vector<Job>& jobs, size_t first) {
  const Compiler compiler(kclCompilerInit(nullptr, nullptr));
  std::vector<std::string> results(jobs.size());
  for (size_t done = 0; done < jobs.size(); ++done) {
    const size_t job = (first + done) % jobs.size();
    results[job] = resultOf(compiler, jobs[job]);
  }
  return results;
}

TEST(Threads, GetWhatOneGetsAlone) {
  // The last job must fail: -Dpart=1 turns the declaration of part into "float 1 = 0".
  const std::vector<Job> jobs = {
      {KCL_TYPE_OPENCL, KCL_SECTION_SOURCE, kSource, ""},
      {KCL_TYPE_OPENCL, KCL_SECTION_SOURCE, kSource, "-O0 -g"},
      {KCL_TYPE_SPIR_BINARY, KCL_SECTION_SPIR, spirOf(kSource), "-cl-fast-relaxed-math"},
      {KCL_TYPE_HSAIL_TEXT, KCL_SECTION_SOURCE, textOfFile("tests/kernels/reduction.hsail"), ""},
      {KCL_TYPE_OPENCL, KCL_SECTION_SOURCE, kSource, "-Wb,-disable-kiv-inline-all"},
      {KCL_TYPE_LLVMIR_TEXT, KCL_SECTION_LLVMIR, textOfFile("examples/saxpy.ll"), ""},
      {KCL_TYPE_OPENCL, KCL_SECTION_SOURCE, kSource, "-Dpart=1", KCL_ERROR_FRONTEND},
  };
  // The threads come first, so that they also meet in what is set up once for the process.
  std::vector<std::string> results[kThreads];
  std::vector<std::thread> threads;
  // The number is copied because the loop changes i while threads run. Each thread writes only its
  // own element of results, so that needs no lock.
  for (size_t i = 0; i < kThreads; ++i) threads.emplace_back([&, i] { results[i] = resultsOf(jobs, i); });
  for (std::thread& thread : threads) thread.join();

  const std::vector<std::string> alone = resultsOf(jobs, 0);
  // EXPECT_TRUE on the comparison keeps a mismatch from printing two whole images; the job's
  // number is enough.
  for (const auto& together : results)
    for (size_t job = 0; job < jobs.size(); ++job) EXPECT_TRUE(together[job] == alone[job]) << "job " << job;
}

}  // namespace
