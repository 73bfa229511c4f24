// y[i] = a * x[i] + y[i] for the first `count` numbers. The grid may be larger.
#pragma OPENCL FP_CONTRACT OFF

kernel void saxpy(global const float* x, global float* y, float a, uint count) {
  uint i = get_global_id(0);
  if (i < count) y[i] = a * x[i] + y[i];
}
