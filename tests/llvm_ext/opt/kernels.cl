// Kernels for the optimiser. Each reads 256 numbers and writes up to 256.
typedef float float4 __attribute__((ext_vector_type(4)));
typedef unsigned uint;

float __sin_f32(float), __cos_f32(float), __pow_f32(float, float), __sqrt_f32(float);
float __fma_f32(float, float, float);

#define KERNEL(name) kernel void name(global uint* out, const global uint* in, int n)

static float number(uint bits) { return (int)(bits % 2001) - 1000; }

KERNEL(loops) {
  for (int i = 0; i < n; ++i) {
    uint sum = in[0] * in[1];
    for (int j = i; j < n; j += 3) {
      if (in[j] % 7 == 0) break;
      if (in[j] % 5 == 0) continue;
      sum += in[j] ^ (in[2] + n);
    }
    out[i] = sum;
  }
  for (int i = 0; i < 16; ++i) out[n + i] = in[i + 1] - in[i];
}

KERNEL(private_arrays) {
  uint sorted[8], counts[5] = {0};
  for (int i = 0; i < 8; ++i) sorted[i] = in[i];
  for (int i = 0; i < 8; ++i)
    for (int j = 0; j < 7; ++j)
      if (sorted[j] > sorted[j + 1]) {
        uint larger = sorted[j];
        sorted[j] = sorted[j + 1];
        sorted[j + 1] = larger;
      }
  for (int i = 0; i < n; ++i) ++counts[in[i] % 5];
  for (int i = 0; i < 8; ++i) out[i] = sorted[i] + counts[i % 5];
}

typedef struct {
  char tag;
  long wide;
  short parts[3];
} Record;

static Record changed(Record record, uint by) {
  record.wide *= by;
  record.parts[by % 3] += record.tag;
  return record;
}

KERNEL(structs) {
  Record record = {in[0], in[1], {in[2], in[3], in[4]}};
  for (int i = 0; i < n; ++i) {
    const Record next = changed(record, in[i] | 1);
    out[i] = (next.wide >> 20) + next.parts[0] + next.parts[2] - record.parts[1];
    record = next;
  }
}

KERNEL(vectors) {
  global float4* rows = (global float4*)out;
  float4 sum = 0;
  for (int i = 0; i < 8; ++i) {
    const float4 row = {number(in[4 * i]), number(in[4 * i + 1]), number(in[4 * i + 2]), number(in[4 * i + 3])};
    sum = row > sum ? sum.wzyx + row : row * 0.5f;
    rows[i] = sum;
    ((global float*)out)[64 + i] = ((global float*)out)[4 * i + 2];
  }
}

KERNEL(math) {
  global float* results = (global float*)out;
  for (int i = 0; i < n; ++i) {
    const float x = number(in[i]);
    results[i] = __sin_f32(x) * __cos_f32(x) + __pow_f32(x, 2) + __fma_f32(x, 1, __sqrt_f32(16));
  }
}

__attribute__((noinline)) static uint mixed(uint a, uint b) { return a < b ? b - a : a * 3; }

static void bump(global uint* where, uint* total, uint by) {
  *where += by;
  *total += mixed(*where, by);
}

KERNEL(calls) {
  uint total = 0;
  for (int i = 0; i < n; ++i) {
    bump(out + in[i] % 4, &total, in[i]);
    if (total & 1) bump(out + 4 + i % 2, &total, 7);
  }
  out[8] = total;
}

// More invariants than there are registers.
#define TERM(k) sum = sum * (in[0] + k * n) + (seed ^ k);
#define TERMS(k) TERM(k) TERM(k + 1) TERM(k + 2) TERM(k + 3) TERM(k + 4) TERM(k + 5) TERM(k + 6) TERM(k + 7)
KERNEL(invariants) {
  const uint seed = in[1];
  uint sum = 1;
  for (int i = 0; i < n; ++i) {
    TERMS(2) TERMS(10) TERMS(18) TERMS(26) TERMS(34) TERMS(42) TERMS(50) TERMS(58) TERMS(66) TERMS(74)
  }
  out[0] = sum;
}
