// On a CPU, one call of a kernel's stub runs the whole work-group.
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "api/driver.h"
#include "api/llvm/optimizer_stage.h"
#include "kernels/library.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/cpu/passes.h"
#include "program.h"
#include "source_path.h"

namespace {

using Words = std::vector<uint32_t>;

struct ThreadInfo {
  uint64_t group[4], localSize[4], localId[4];
};

struct Block {
  uint32_t *out, *data;
  uint32_t rounds;
  ThreadInfo* info;
  void* records;
  uint32_t itemCount;
};

struct Nature {
  uint32_t flags, recordSize;
};

class CpuLevel : public testing::TestWithParam<const char*> {
 protected:
  // A library's functions come optimised: the getter is one address and one load.
  CpuLevel() {
    program.run("sroa instcombine");
    LibraryProgram records("Sabrel");
    EXPECT_EQ(kcl::prepareCompile(records.compiler(), GetParam(), records.binary()), KCL_SUCCESS);
    kivcl::CPUOptimizer stage(records.compiler(), records.binary(), nullptr);
    stage.hook.CPUWorkGroupLevel = true;
    const auto optimize = [&] { return stage.optimize(program.module()), true; };
    EXPECT_EQ(stage.run(reinterpret_cast<kclLlvmContext*>(&program.module().getContext()), KCL_ERROR_OPTIMIZE,
                        optimize),
              KCL_SUCCESS)
        << kclGetCompilerLog(records.compiler());
    EXPECT_EQ(program.run("verify").count("!{i32 " + std::to_string(offsetof(Block, info)) + "}"), 1u);
  }

  Nature natureOf(const std::string& kernel) {
    return *static_cast<Nature*>(program.addressOf("__OpenCL_" + kernel + "_nature"));
  }

  Words launch(const std::string& kernel, Words data, uint32_t width, uint32_t rounds = 0) {
    const uint32_t count = data.size();
    struct alignas(64) Line {
      char bytes[64];
    };
    std::vector<Line> records(natureOf(kernel).recordSize / sizeof(Line) * count);
    ThreadInfo info = {{}, {width, count / width, 1, 1}, {}};
    Words out(count);
    Block block = {out.data(), data.data(), rounds, &info, records.data(), count};
    program.function<void(Block*)>("__OpenCL_" + kernel + "_stub")(&block);
    return out;
  }

  Program program{readText(buildPath("tests/llvm_ext/opt/cpu_kernels.ll"))};
};
INSTANTIATE_TEST_SUITE_P(Levels, CpuLevel, testing::Values("-O1", "-O2", "-O3"));

Words rotation(Words values, uint32_t rounds) {
  const auto rotate = [&] { std::rotate(values.begin(), values.begin() + 1, values.end()); };
  Words sums(values.size());
  rotate();
  for (uint32_t round = 0; round < rounds; ++round) {
    for (size_t i = 0; i < values.size(); ++i) sums[i] += values[i] * (values[i] % 4 + 1);
    if (round % 2) rotate();
  }
  rotate();
  std::transform(sums.begin(), sums.end(), values.begin(), sums.begin(), std::plus<>());
  return sums;
}

TEST_P(CpuLevel, RunsAGroupInOneCall) {
  EXPECT_EQ(launch("plain", Words(6), 3), (Words{0, 1, 2, 100, 101, 102}));
  EXPECT_EQ(natureOf("plain").flags, llvm::kNatureWorkGroupLevel);
  EXPECT_EQ(natureOf("plain").recordSize, 0u);
  EXPECT_EQ(natureOf("scan").flags, llvm::kNatureWorkGroupLevel | llvm::kNatureHasBarrier);

  for (const uint32_t size : {1, 7, 64}) {
    Words data(size), sums(size);
    for (uint32_t i = 0; i < size; ++i) data[i] = i * i + 3 * i + 1;
    std::partial_sum(data.begin(), data.end(), sums.begin());
    EXPECT_EQ(launch("reduction", data, size), Words(size, sums.back()));
    EXPECT_EQ(launch("scan", data, size), sums);
    for (const uint32_t rounds : {0, 5})
      EXPECT_EQ(launch("rotation", data, size, rounds), rotation(data, rounds));
  }
}

TEST(Nature, TellsOnlyOfBarriersOutsideWorkGroupLevel) {
  Program program(readText(buildPath("tests/llvm_ext/opt/cpu_kernels.ll")));
  EXPECT_EQ(program.run("kivexportkernelnature").count("_nature = global <{ i32, i32 }> <{ i32 1, i32 0 }>"),
            3u);
  EXPECT_EQ(program.count("plain_nature"), 0u);
}

}  // namespace
