; Each work-item stores through a `restrict` pointer, and reads its own place again after its neighbour has
; changed it. The barriers lie two calls deep.
declare i64 @get_local_id(i32)
declare void @barrier(i32)

define void @inner() {
  call void @barrier(i32 2)
  ret void
}

define void @outer() {
  call void @inner()
  ret void
}

define void @__OpenCL_k_kernel(i32 addrspace(1)* noalias %data, i32 addrspace(1)* noalias %out) {
  %id = call i64 @get_local_id(i32 0)
  %own = getelementptr i32, i32 addrspace(1)* %data, i64 %id
  store i32 1, i32 addrspace(1)* %own
  call void @outer()
  %isFirst = icmp eq i64 %id, 0
  br i1 %isFirst, label %change, label %read
change:
  %neighbour = getelementptr i32, i32 addrspace(1)* %own, i64 64
  %old = load i32, i32 addrspace(1)* %neighbour
  %new = add i32 %old, 10
  store i32 %new, i32 addrspace(1)* %neighbour
  br label %read
read:
  call void @outer()
  %value = load i32, i32 addrspace(1)* %own
  %result = getelementptr i32, i32 addrspace(1)* %out, i64 %id
  store i32 %value, i32 addrspace(1)* %result
  store i32 2, i32 addrspace(1)* %own
  ret void
}
