// Reads a KIVIL compile unit, and shows its kernel's text and arguments.
#include <kcl_kivil_text.h>

#include <iostream>

int main() {
  const llvm::CompUnit unit(
      "func 5 ; __OpenCL_scale_kernel\n"
      "mul r0, r1, r2\n"
      "ret\n"
      "endfunc ; __OpenCL_scale_kernel\n"
      ";ARGSTART:__OpenCL_scale_kernel\n"
      ";uniqueid:5\n"
      ";pointer:data:float:1:1:16:uav:8:4:RW:0:0\n"
      ";value:factor:float:1:1:32\n"
      ";ARGEND:__OpenCL_scale_kernel\n");
  std::cout << unit.syntaxError() << unit.getKernelStr(0);
  for (const llvm::argTypeRec& argument : unit.getKernelMDStruct(0).args) {
    const bool isPointer = argument.argKind == KCL_ARGUMENT_POINTER;
    std::cout << argument.argName << " at "
              << (isPointer ? argument.info.pointer.offset : argument.info.value.offset) << "\n";
  }
  // What has no inline code comes from the library, too.
  try {
    llvm::CompUnit(";DEBUGSTART\n.byte x\n;DEBUGEND\n").getDebugData();
  } catch (const llvm::KIVILDwarfError& error) {
    std::cout << error.what() << "\n";
  }
}
