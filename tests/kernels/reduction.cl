// The sum of each work-group's numbers, by halving the number of adding work-items in group memory.

kernel void reduction(global const uint* numbers, global uint* sums) {
  local uint partial[256];
  uint item = get_local_id(0);
  partial[item] = numbers[get_global_id(0)];
  for (uint adding = get_local_size(0) / 2; adding > 0; adding /= 2) {
    barrier(CLK_LOCAL_MEM_FENCE);
    if (item < adding) partial[item] += partial[item + adding];
  }
  if (item == 0) sums[get_group_id(0)] = partial[0];
}
