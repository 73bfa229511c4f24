; The kernels of loader_test.cpp as SPIR 1.2 has them.
target datalayout = "e-p:64:64:64-i64:64:64"
target triple = "spir64-unknown-unknown"

%opencl.image2d_t = type opaque

@reduce.partial = internal addrspace(3) global [64 x i32] undef
@kEdge = addrspace(2) constant i32 18

define spir_kernel void @saxpy(float addrspace(1)* %arg0, float addrspace(1)* %arg1, float %arg2) {
  %i = call spir_func i64 @_Z13get_global_idj(i32 0)
  %px = getelementptr float, float addrspace(1)* %arg1, i64 %i
  %x = load float, float addrspace(1)* %px
  %y = load float, float addrspace(1)* %arg0
  %sum = call spir_func float @_Z3madfff(float %arg2, float %x, float %y)
  store float %sum, float addrspace(1)* %arg0
  ret void
}

define spir_kernel void @reduce(i32 addrspace(1)* %arg0) {
  %own = call spir_func i64 @_Z12get_local_idj(i32 0)
  %p = getelementptr [64 x i32], [64 x i32] addrspace(3)* @reduce.partial, i64 0, i64 %own
  store i32 1, i32 addrspace(3)* %p
  call spir_func void @_Z7barrierj(i32 1)
  %first = load i32, i32 addrspace(3)* getelementptr ([64 x i32], [64 x i32] addrspace(3)* @reduce.partial, i64 0, i64 0)
  store i32 %first, i32 addrspace(1)* %arg0
  ret void
}

define spir_kernel void @histogram(i32 addrspace(1)* %arg0) {
  call spir_func i32 @_Z10atomic_incPVU3AS1j(i32 addrspace(1)* %arg0)
  ret void
}

define spir_kernel void @copy(%opencl.image2d_t addrspace(1)* %arg0, %opencl.image2d_t addrspace(1)* %arg1, i32 %arg2) {
  %edge = load i32, i32 addrspace(2)* @kEdge
  %a = call spir_func <4 x float> @_Z11read_imagef11ocl_image2d11ocl_samplerDv2_i(%opencl.image2d_t addrspace(1)* %arg0, i32 %edge, <2 x i32> zeroinitializer)
  %b = call spir_func <4 x float> @_Z11read_imagef11ocl_image2d11ocl_samplerDv2_f(%opencl.image2d_t addrspace(1)* %arg0, i32 %arg2, <2 x float> zeroinitializer)
  %in = call spir_func <2 x i32> @_Z13get_image_dim11ocl_image2d(%opencl.image2d_t addrspace(1)* %arg0)
  %out = call spir_func <2 x i32> @_Z13get_image_dim11ocl_image2d(%opencl.image2d_t addrspace(1)* %arg1)
  %at = sub <2 x i32> %in, %out
  %sum = fadd <4 x float> %a, %b
  call spir_func void @_Z12write_imagef11ocl_image2dDv2_iDv4_f(%opencl.image2d_t addrspace(1)* %arg1, <2 x i32> %at, <4 x float> %sum)
  ret void
}

declare spir_func i64 @_Z13get_global_idj(i32)
declare spir_func i64 @_Z12get_local_idj(i32)
declare spir_func float @_Z3madfff(float, float, float)
declare spir_func void @_Z7barrierj(i32)
declare spir_func i32 @_Z10atomic_incPVU3AS1j(i32 addrspace(1)*)
declare spir_func <4 x float> @_Z11read_imagef11ocl_image2d11ocl_samplerDv2_i(%opencl.image2d_t addrspace(1)*, i32, <2 x i32>)
declare spir_func <4 x float> @_Z11read_imagef11ocl_image2d11ocl_samplerDv2_f(%opencl.image2d_t addrspace(1)*, i32, <2 x float>)
declare spir_func <2 x i32> @_Z13get_image_dim11ocl_image2d(%opencl.image2d_t addrspace(1)*)
declare spir_func void @_Z12write_imagef11ocl_image2dDv2_iDv4_f(%opencl.image2d_t addrspace(1)*, <2 x i32>, <4 x float>)

!opencl.kernels = !{!0, !1, !2, !3}
!0 = !{void (float addrspace(1)*, float addrspace(1)*, float)* @saxpy,
       !{!"kernel_arg_access_qual", !"none", !"none", !"none"}, !{!"kernel_arg_type", !"float*", !"float*", !"float"},
       !{!"kernel_arg_type_qual", !"", !"restrict const", !""}, !{!"vec_type_hint", <4 x i32> undef, i32 0}}
!1 = !{void (i32 addrspace(1)*)* @reduce,
       !{!"kernel_arg_access_qual", !"none"}, !{!"kernel_arg_type", !"int*"}, !{!"kernel_arg_type_qual", !""},
       !{!"reqd_work_group_size", i32 64, i32 1, i32 1}, !{!"work_group_size_hint", i32 8, i32 8, i32 1}}
!2 = !{void (i32 addrspace(1)*)* @histogram,
       !{!"kernel_arg_access_qual", !"none"}, !{!"kernel_arg_type", !"uint*"}, !{!"kernel_arg_type_qual", !"volatile"}}
!3 = !{void (%opencl.image2d_t addrspace(1)*, %opencl.image2d_t addrspace(1)*, i32)* @copy,
       !{!"kernel_arg_access_qual", !"read_only", !"write_only", !"none"},
       !{!"kernel_arg_type", !"image2d_t", !"image2d_t", !"sampler_t"}, !{!"kernel_arg_type_qual", !"", !"", !""}}
