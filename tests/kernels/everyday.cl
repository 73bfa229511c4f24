// Kernels as applications have them, of which everyday.cpp knows what a careful hand would need.

kernel void saxpy4(global const float4* x, global float4* y, float a, uint n) {
  uint i = get_global_id(0);
  if (i < n) y[i] = a * x[i] + y[i];
}

#define T 16  // a tile's width

kernel __attribute__((reqd_work_group_size(T, T, 1)))
void matmul(global const float* a, global const float* b, global float* c, int n) {
  local float as[T][T], bs[T][T];
  int x = get_local_id(0), y = get_local_id(1);
  int col = get_group_id(0) * T + x, row = get_group_id(1) * T + y;
  float sum = 0;
  for (int t = 0; t < n / T; t++) {
    as[y][x] = a[row * n + t * T + x];
    bs[y][x] = b[(t * T + y) * n + col];
    barrier(CLK_LOCAL_MEM_FENCE);
    for (int k = 0; k < T; k++) sum += as[y][k] * bs[k][x];
    barrier(CLK_LOCAL_MEM_FENCE);
  }
  c[row * n + col] = sum;
}

kernel void nbody(global const float4* p, global float4* f, int n, float eps) {
  int i = get_global_id(0);
  if (i >= n) return;
  float4 me = p[i];
  float3 acc = 0;
  for (int j = 0; j < n; j++) {
    float4 o = p[j];
    float3 d = o.xyz - me.xyz;
    float r2 = d.x * d.x + d.y * d.y + d.z * d.z + eps;
    float inv = rsqrt(r2);
    acc += d * (o.w * inv * inv * inv);
  }
  f[i] = (float4)(acc, 0);
}

kernel void conv5(global const float* in, global float* out, constant float* w, int width, int height) {
  int x = get_global_id(0), y = get_global_id(1);
  if (x >= width - 4 || y >= height - 4) return;
  float s = 0;
  for (int j = 0; j < 5; j++)
    for (int i = 0; i < 5; i++) s += w[j * 5 + i] * in[(y + j) * width + x + i];
  out[y * width + x] = s;
}

kernel void blur3(global const int* in, global int* out) {
  int x = get_global_id(0), y = get_global_id(1);
  int s = 0;
  for (int j = 0; j < 3; j++)
    for (int i = 0; i < 3; i++) s += in[(y + j - 1) * 1024 + (x + i - 1)];
  out[y * 1024 + x] = s;
}

kernel void sharpen(global const float* in, global float* out, int width) {
  int i = get_global_id(1) * width + get_global_id(0);
  out[i] = 9 * in[i] - in[i - width - 1] - in[i - width] - in[i - width + 1] - in[i - 1] - in[i + 1] -
           in[i + width - 1] - in[i + width] - in[i + width + 1];
}

kernel void stride_sum(global const float* x, global float* out, int n) {
  float s = 0;
  for (int i = get_global_id(0); i < n; i += get_global_size(0)) s += x[i];
  out[get_global_id(0)] = s;
}

kernel void group_sum(global const float* x, global float* sums, local float* s) {
  int item = get_local_id(0), size = get_local_size(0);
  s[item] = x[get_global_id(0)];
  barrier(CLK_LOCAL_MEM_FENCE);
  for (int i = size / 2; i > 0; i >>= 1) {
    if (item < i) s[item] += s[item + i];
    barrier(CLK_LOCAL_MEM_FENCE);
  }
  if (item == 0) sums[get_group_id(0)] = s[0];
}

kernel void histogram(global const uchar* x, global uint* out, int n, local uint* h) {
  for (int i = get_local_id(0); i < 256; i += get_local_size(0)) h[i] = 0;
  barrier(CLK_LOCAL_MEM_FENCE);
  for (int i = get_global_id(0); i < n; i += get_global_size(0)) atomic_inc(&h[x[i]]);
  barrier(CLK_LOCAL_MEM_FENCE);
  for (int i = get_local_id(0); i < 256; i += get_local_size(0)) atomic_add(&out[i], h[i]);
}

// One work-item writes the whole table.
kernel void first_histogram(global const uchar* x, global uint* out, int n) {
  local uint h[256];
  for (int i = get_local_id(0); i < 256; i += get_local_size(0)) h[i] = 0;
  barrier(CLK_LOCAL_MEM_FENCE);
  for (int i = get_local_id(0); i < n; i += get_local_size(0)) atomic_inc(&h[x[i]]);
  barrier(CLK_LOCAL_MEM_FENCE);
  if (get_local_id(0) == 0)
    for (int i = 0; i < 256; i++) out[i] = h[i];
}

kernel void spmv(global const int* rows, global const int* cols, global const float* vals, global const float* x,
                 global float* y, int n) {
  int i = get_global_id(0);
  if (i >= n) return;
  float s = 0;
  for (int j = rows[i]; j < rows[i + 1]; j++) s += vals[j] * x[cols[j]];
  y[i] = s;
}

kernel void stencil7(global const double* in, global double* out, int nx, int ny, int nz, double c0, double c1) {
  int x = get_global_id(0) + 1, y = get_global_id(1) + 1;
  if (x >= nx - 1 || y >= ny - 1) return;
  for (int z = 1; z < nz - 1; z++) {
    int i = (z * ny + y) * nx + x;
    out[i] = c0 * in[i] + c1 * (in[i - 1] + in[i + 1] + in[i - nx] + in[i + nx] + in[i - nx * ny] + in[i + nx * ny]);
  }
}

kernel void mandel(global int* out, int width, float scale, int limit) {
  int x = get_global_id(0), y = get_global_id(1);
  float cr = x * scale, ci = y * scale, zr = 0, zi = 0;
  int k = 0;
  while (k < limit && zr * zr + zi * zi < 4) {
    float t = zr * zr - zi * zi + cr;
    zi = 2 * zr * zi + ci;
    zr = t;
    k++;
  }
  out[y * width + x] = k;
}

uint rotate_left(uint x, uint bits) { return x << bits | x >> (32 - bits); }

kernel void sha1(global const uint* message, global uint* digest) {
  int item = get_global_id(0);
  uint w[16];
  for (int i = 0; i < 16; i++) w[i] = message[item * 16 + i];
  uint a = 0x67452301, b = 0xefcdab89, c = 0x98badcfe, d = 0x10325476, e = 0xc3d2e1f0;
  for (int i = 0; i < 80; i++) {
    if (i >= 16) w[i & 15] = rotate_left(w[(i + 13) & 15] ^ w[(i + 8) & 15] ^ w[(i + 2) & 15] ^ w[i & 15], 1);
    uint f, k;
    if (i < 20) f = (b & c) | (~b & d), k = 0x5a827999;
    else if (i < 40) f = b ^ c ^ d, k = 0x6ed9eba1;
    else if (i < 60) f = (b & c) | (b & d) | (c & d), k = 0x8f1bbcdc;
    else f = b ^ c ^ d, k = 0xca62c1d6;
    uint t = rotate_left(a, 5) + f + e + k + w[i & 15];
    e = d, d = c, c = rotate_left(b, 30), b = a, a = t;
  }
  global uint* own = digest + item * 5;
  own[0] = a, own[1] = b, own[2] = c, own[3] = d, own[4] = e;
}

kernel void text_length(global const uchar* text, global int* lengths) {
  int item = get_global_id(0);
  global const uchar* own = text + item * 200;
  int n;
  for (n = 0; n < 200; n++) if (own[n] == 'e') break;
  lengths[item] = n;
}

kernel void nearest(global const float4* points, constant float4* centres, global int* labels, int count) {
  int item = get_global_id(0);
  float4 point = points[item];
  float least = INFINITY;
  int label = 0;
  for (int i = 0; i < count; i++) {
    float4 way = point - centres[i];
    float square = dot(way, way);
    if (square < least) label = i;
    least = fmin(square, least);
  }
  labels[item] = label;
}

#define ROTATE(x, bits) ((x) << (bits) | (x) >> (64 - (bits)))

kernel void siphash(global const ulong* words, global ulong* hashes, int count) {
  int item = get_global_id(0);
  ulong a = 0x736f6d6570736575, b = 0x646f72616e646f6d, c = 0x6c7967656e657261, d = 0x7465646279746573;
  for (int i = 0; i < count; i++) {
    ulong word = words[i * 64 + item];
    d ^= word;
    for (int round = 0; round < 2; round++) {
      a += b, c += d;
      b = ROTATE(b, 13) ^ a, d = ROTATE(d, 16) ^ c, a = ROTATE(a, 32);
      a += d, c += b;
      d = ROTATE(d, 21) ^ a, b = ROTATE(b, 17) ^ c, c = ROTATE(c, 32);
    }
    a ^= word;
  }
  hashes[item] = a ^ b ^ c ^ d;
}
