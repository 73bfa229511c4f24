// c = a * b for square matrices, whose size is a multiple of 8, in tiles of 8 by 8.
#pragma OPENCL FP_CONTRACT OFF
#define TILE 8

kernel void matrix(global const float* a, global const float* b, global float* c, uint size) {
  local float tileA[TILE][TILE], tileB[TILE][TILE];
  uint x = get_local_id(0), y = get_local_id(1);
  uint column = get_global_id(0), row = get_global_id(1);
  float sum = 0;
  for (uint first = 0; first < size; first += TILE) {
    tileA[y][x] = a[row * size + first + x];
    tileB[y][x] = b[(first + y) * size + column];
    barrier(CLK_LOCAL_MEM_FENCE);
    for (int k = 0; k < TILE; ++k) sum += tileA[y][k] * tileB[k][x];
    barrier(CLK_LOCAL_MEM_FENCE);
  }
  c[row * size + column] = sum;
}
