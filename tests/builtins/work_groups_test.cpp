// What the items of a work-group do together, in groups of 1, 100, 256 and 600, in three dimensions and with
// an offset.
#include <algorithm>
#include <numeric>

#include "kernels.h"

namespace {

// The functions of OpenCL 2.0 stand under the library's names, which SPIR 1.2 doesn't know.
const char kPrelude[] = R"(
  size_t get_local_linear_id(void), get_global_linear_id(void);
  uint get_sub_group_size(void);
  #define PLACE get_local_linear_id()
  #define SIZE get_sub_group_size()
  #define GROUP (get_group_id(0) + get_num_groups(0) * (get_group_id(1) + get_num_groups(1) * get_group_id(2)))
)";

struct Shape {
  std::vector<uint32_t> group;
  wave::Chip chip;
};

class WorkGroups : public testing::TestWithParam<Shape> {
 protected:
  static constexpr size_t kGroups = 4;  // two in y and two in z

  void run(const std::string& source, const std::vector<wave::Argument>& arguments) {
    compile(kPrelude + source, GetParam().chip).run("run", {grid, group, offset}, arguments);
  }

  const std::vector<uint32_t> group = GetParam().group, grid{group[0], 2 * group[1], 2 * group[2]},
                              offset{7, 20, 300};
  const size_t size = group[0] * group[1] * group[2], items = kGroups * size;
};

INSTANTIATE_TEST_SUITE_P(Shapes, WorkGroups,
                         testing::Values(Shape{{1, 1, 1}, wave::Chip::Sabrel},
                                         Shape{{5, 10, 2}, wave::Chip::Vessa},
                                         Shape{{8, 4, 8}, wave::Chip::Sabrel},
                                         Shape{{20, 15, 2}, wave::Chip::Vessa}));

TEST_P(WorkGroups, KnowWhereTheyAre) {
  constexpr uint32_t kDimensions = 4;  // one more than there are
  std::vector<uint32_t> out(items * kDimensions * 8), expected;
  run(R"(kernel void run(global uint8* out, uint dimensions) {
    for (uint d = 0; d < dimensions; ++d)
      out[get_global_linear_id() * dimensions + d] = (uint8)(get_global_id(d), get_global_offset(d), get_global_size(d),
          get_local_id(d), get_local_size(d), get_group_id(d), get_num_groups(d), get_work_dim());
  })",
      {out, kDimensions});
  for (uint32_t item = 0; item < items; ++item) {
    const uint32_t at[] = {item % grid[0], item / grid[0] % grid[1], item / grid[0] / grid[1]};
    for (int d = 0; d < 3; ++d)
      expected.insert(expected.end(), {at[d] + offset[d], offset[d], grid[d], at[d] % group[d], group[d],
                                       at[d] / group[d], grid[d] / group[d], 3});
    expected.insert(expected.end(), {0, 0, 1, 0, 1, 0, 1, 3});
  }
  EXPECT_EQ(out, expected);
}

TEST_P(WorkGroups, ReduceScanAndBroadcast) {
  std::vector<int64_t> in(items), out(8 * items), expected;
  for (size_t i = 0; i < items; ++i) in[i] = int64_t(i * i * 37 % 1001) - 400;
  run(R"(
    long __work_group_reduce_add_i64(long), __work_group_scan_exclusive_min_i64(long);
    int __work_group_scan_inclusive_add_i32(int), work_group_all(int), sub_group_any(int);
    float __sub_group_scan_inclusive_max_f32(float);
    double __work_group_scan_exclusive_add_f64(double), __work_group_broadcast_f64_u64_u64_u64(double, size_t, size_t, size_t);
    kernel void run(global long8* out, global long* in) {
      const long x = in[GROUP * SIZE + PLACE];
      out[GROUP * SIZE + PLACE] = (long8)(__work_group_reduce_add_i64(x), __work_group_scan_exclusive_min_i64(x),
          __work_group_scan_inclusive_add_i32(x), __sub_group_scan_inclusive_max_f32(x),
          __work_group_scan_exclusive_add_f64(x), __work_group_broadcast_f64_u64_u64_u64(x, 0, 0, get_local_size(2) - 1),
          work_group_all(x > -400), sub_group_any(x > 598));
    })",
      {out, in});
  for (size_t i = 0; i < items; ++i) {
    const auto first = in.begin() + i / size * size, end = first + size, own = in.begin() + i;
    const int64_t before = std::accumulate(first, own, 0l);
    expected.insert(
        expected.end(),
        {std::accumulate(first, end, 0l), own == first ? INT64_MAX : *std::min_element(first, own),
         before + *own, *std::max_element(first, own + 1), before, *(end - group[0] * group[1]),
         *std::min_element(first, end) > -400, *std::max_element(first, end) > 598});
  }
  EXPECT_EQ(out, expected);
}

TEST(PartialGroups, KnowTheirSizes) {
  std::vector<int> out(4 * 100), expected;
  const std::string source = R"(
    uint get_max_sub_group_size(void); size_t get_enqueued_local_size(uint); int __work_group_reduce_add_i32(int);
    kernel void run(global int4* out) {
      out[get_global_linear_id()] = (int4)(SIZE, get_max_sub_group_size(), get_enqueued_local_size(0),
                                           __work_group_reduce_add_i32(1));
    })";
  compile(kPrelude + source, wave::Chip::Sabrel).run("run", {{100}, {64}}, {out});
  for (int i = 0; i < 100; ++i) {
    const int size = i < 64 ? 64 : 36;
    expected.insert(expected.end(), {size, 64, 64, size});
  }
  EXPECT_EQ(out, expected);
}

// One of them takes all the memory that a group may have.
TEST(KernelsOfAProgram, TakeGroupMemoryOnlyForTheirOwnReductions) {
  wave::Executable program = compile(R"(
    int __work_group_reduce_add_i32(int), __work_group_reduce_max_i32(int);
    kernel void sum(global int* out) { *out = __work_group_reduce_add_i32(get_local_id(0)); }
    kernel void most(global int* out) { *out = __work_group_reduce_max_i32(get_local_id(0)); }
    kernel void last(global int* out) {
      local int all[8192];
      for (int i = get_local_id(0); i < 8192; i += 64) all[i] = i;
      barrier(CLK_LOCAL_MEM_FENCE);
      *out = all[8191];
    })");
  for (const auto& [kernel, expected] : {std::pair("sum", 2016), {"most", 63}, {"last", 8191}}) {
    std::vector<int> out(1);
    program.run(kernel, {{64}, {64}}, {out});
    EXPECT_EQ(out[0], expected) << kernel;
  }
}

TEST_P(WorkGroups, CopyTogether) {
  constexpr size_t kCount = 300;
  std::vector<int> in(kGroups * kCount * 2), out(kGroups * kCount * 3, -1), expected = out;
  std::iota(in.begin(), in.end(), 0);
  run(R"(kernel void run(global int* out, global int* in) {
    local int tile[300], turned[300];
    event_t event = async_work_group_strided_copy(tile, in + GROUP * 600, 300, 2, 0);
    wait_group_events(1, &event);
    for (int i = PLACE; i < 300; i += SIZE) turned[i] = tile[299 - i];
    barrier(CLK_LOCAL_MEM_FENCE);
    event = async_work_group_copy((global int2*)(out + GROUP * 900), (local int2*)turned, 150, 0);
    event = async_work_group_strided_copy(out + GROUP * 900 + 300, tile, 300, 2, event);
    wait_group_events(1, &event);
  })",
      {out, in});
  for (size_t g = 0; g < kGroups; ++g)
    for (size_t i = 0; i < kCount; ++i)
      expected[g * 900 + 299 - i] = expected[g * 900 + 300 + 2 * i] = g * 600 + 2 * i;
  EXPECT_EQ(out, expected);
}

TEST_P(WorkGroups, ExchangeLocalMemoryAtAnyBarrier) {
  std::vector<int> out(items), expected(items);
  for (size_t i = 0; i < items; ++i) expected[i] = size - 1 - i % size;
  run(R"(kernel void run(global int* out) {
    local int places[600];
    places[PLACE] = PLACE;
    barrier(CLK_GLOBAL_MEM_FENCE);
    out[GROUP * SIZE + PLACE] = places[SIZE - 1 - PLACE];
  })",
      {out});
  EXPECT_EQ(out, expected);
}

TEST_P(WorkGroups, CountAtomically) {
  std::vector<int> counts{0, 0, 0, 0, 0, 0}, tickets(items);
  std::vector<int64_t> wide{0, 0};
  run(R"(
    int __atomic_fetch_max_explicit_gi32(volatile global int*, int, int, int), __atomic_fetch_add_li32(volatile local int*, int),
        __atomic_load_explicit_no_mem_scope_li32(volatile local int*, int), __atomic_fetch_xor_pi32(volatile int*, int);
    void __atomic_store_li32(volatile local int*, int), __atomic_work_item_fence(int, int, int);
    int __atomic_compare_exchange_strong_gi64(volatile global long*, long*, long),
        __atomic_flag_test_and_set_gi32(volatile global int*);
    kernel void run(global int* counts, global int* tickets, global long* wide, int order, int scope) {
      local int sum;
      if (PLACE == 0) __atomic_store_li32(&sum, 0);
      barrier(CLK_LOCAL_MEM_FENCE);
      __atomic_fetch_add_li32(&sum, 3);
      atomic_dec(&sum);
      __atomic_work_item_fence(CLK_LOCAL_MEM_FENCE, order, scope);
      barrier(CLK_LOCAL_MEM_FENCE | CLK_GLOBAL_MEM_FENCE);
      int own = 5;
      __atomic_fetch_xor_pi32(&own, 4);
      if (PLACE == 0) atomic_add(counts + 1, __atomic_load_explicit_no_mem_scope_li32(&sum, 1) * own);
      tickets[atomic_inc(counts)] += 1;
      __atomic_fetch_max_explicit_gi32(counts + 2, get_global_linear_id(), order, scope);
      if (!__atomic_flag_test_and_set_gi32(counts + 3)) atom_inc(counts + 4);
      atomic_cmpxchg(counts + 5, 0, 9);
      atom_sub(wide, 1l << 32);
      for (long seen = 0; !__atomic_compare_exchange_strong_gi64(wide + 1, &seen, seen + 2);) continue;
    })",
      {counts, tickets, wide, 3, 1});
  const int all = items;
  EXPECT_EQ(counts, (std::vector{all, 2 * all, all - 1, 1, 1, 9}));
  EXPECT_EQ(tickets, std::vector(items, 1));
  EXPECT_EQ(wide, (std::vector<int64_t>{-(int64_t{all} << 32), 2 * all}));
}

}  // namespace
