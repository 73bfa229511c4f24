; The local memory in which a work-group's items exchange values: 8 bytes for each of up to 256.
; OpenCL C can declare local memory only inside a kernel.

@__group_scratch = weak_odr addrspace(3) global [256 x i64] undef, align 8

define i8 addrspace(3)* @__get_group_scratch() nounwind readnone willreturn {
  ret i8 addrspace(3)* bitcast ([256 x i64] addrspace(3)* @__group_scratch to i8 addrspace(3)*)
}
