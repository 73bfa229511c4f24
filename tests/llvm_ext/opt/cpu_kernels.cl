// The work-item builtins as a CPU's library has them, and kernels with barriers, each with its stub.
typedef unsigned uint;
typedef unsigned long size_t;

typedef struct {
  size_t group[4], localSize[4], localId[4];
} ThreadInfo;

ThreadInfo* current_thread_info(void);

static size_t local_id_of(ThreadInfo* info, uint dimension) { return info->localId[dimension]; }
size_t get_local_id(uint dimension) { return local_id_of(current_thread_info(), dimension); }
size_t get_local_size(uint dimension) { return current_thread_info()->localSize[dimension]; }
void barrier(uint flags) {}

typedef struct {
  global uint* out;
  global uint* data;
  uint rounds;
} Arguments;

#define KERNEL(name)                                                                      \
  void __OpenCL_##name##_kernel(global uint* out, global uint* restrict data, uint rounds); \
  void __OpenCL_##name##_stub(Arguments* block) {                                         \
    __OpenCL_##name##_kernel(block->out, block->data, block->rounds);                     \
  }                                                                                       \
  void __OpenCL_##name##_kernel(global uint* out, global uint* restrict data, uint rounds)

KERNEL(plain) { out[get_local_id(1) * get_local_size(0) + get_local_id(0)] = get_local_id(0) + 100 * get_local_id(1); }

KERNEL(reduction) {
  const uint id = get_local_id(0), size = get_local_size(0);
  for (uint step = 1; step < size; step *= 2) {
    if (id % (2 * step) == 0 && id + step < size) data[id] += data[id + step];
    barrier(3);
  }
  out[id] = data[0];
}

static uint exchange(global uint* data, uint value, uint from) {
  data[get_local_id(0)] = value;
  barrier(3);
  value = data[from];
  barrier(3);
  return value;
}

KERNEL(scan) {
  const uint id = get_local_id(0);
  uint sum = data[id];
  for (uint step = 1; step < get_local_size(0); step *= 2) {
    const uint left = exchange(data, sum, id >= step ? id - step : id);
    if (id >= step) sum += left;
  }
  out[id] = sum;
}

// Barriers in a row, in a loop and in a branch, with a private array that lives across them all.
KERNEL(rotation) {
  const uint id = get_local_id(0), next = (id + 1) % get_local_size(0);
  uint seen[4] = {0};
  uint value = exchange(data, data[id], next);
  for (uint round = 0; round < rounds; ++round) {
    seen[value % 4] += value;
    if (round % 2) value = exchange(data, value, next);
  }
  out[id] = exchange(data, value, next) + seen[0] + 2 * seen[1] + 3 * seen[2] + 4 * seen[3];
}
