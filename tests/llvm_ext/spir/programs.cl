// Kernels that go through SPIR in programs_test.cpp.

kernel void saxpy(global float* y, global const float* x, float a, int n) {
  const int i = get_global_id(0);
  if (i < n) y[i] += a * x[i];
}

kernel void reduce(global int* sums, global const int* in) {
  local int partial[64];
  const int own = get_local_id(0);
  partial[own] = in[get_global_id(0)];
  for (int reach = 32; reach > 0; reach /= 2) {
    barrier(CLK_LOCAL_MEM_FENCE);
    if (own < reach) partial[own] += partial[own + reach];
  }
  if (own == 0) sums[get_group_id(0)] = partial[0];
}

kernel void multiply(global float* c, global const float* a, global const float* b, int n) {
  local float left[8][8], right[8][8];
  const int x = get_local_id(0), y = get_local_id(1), column = get_global_id(0), row = get_global_id(1);
  float sum = 0;
  for (int start = 0; start < n; start += 8) {
    left[y][x] = a[row * n + start + x];
    right[y][x] = b[(start + y) * n + column];
    barrier(CLK_LOCAL_MEM_FENCE);
    for (int k = 0; k < 8; ++k) sum += left[y][k] * right[k][x];
    barrier(CLK_LOCAL_MEM_FENCE);
  }
  c[row * n + column] = sum;
}

kernel void histogram(global uint* bins, global const int* in) { atomic_inc(bins + (in[get_global_id(0)] & 7)); }

typedef struct {
  int count;
  long sum;
  float3 place;
} Record;

kernel void records(global Record* out, Record start) {
  const int i = get_global_id(0);
  start.count += i;
  start.sum += out[i].sum;
  start.place *= i;
  out[i] = start;
}

constant short kPrimes[] = {2, 3, 5, 7, 11};
kernel void table(global int* out) { out[get_global_id(0)] = kPrimes[get_global_id(0) % 5]; }

kernel void mixed(global float2* out, float2 v, float s) {
  out[0] = fmax(v, s) + fmax(v, v);
  out[1] = step(s, v);
  out[2] = clamp(v, s, 2 * s);
  out[3] = mix(v, 2 * v, s);
  out[4] = smoothstep(0, 5 * s, v);
  out[5] = ldexp(v, (int)s);
  out[6] = convert_float2(min(convert_uint2(v), (uint)s));
  out[7] = convert_float2_rte(convert_char2_sat_rtp(v * 30.1f));
}

kernel void f(global int* out, int value) { out[get_global_id(0)] += value; }
kernel void calls_f(global int* out) { f(out, 5); }
