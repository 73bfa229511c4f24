# The tables that TableGen makes of the HSAIL target's description. `llvm_ext` includes them as "hsail/NAME.inc".
find_program(TBLGEN NAMES llvm-tblgen-14 llvm-tblgen HINTS ${LLVM_TOOLS_BINARY_DIR} REQUIRED)

function(kcl_hsail_tables room)
  set(source ${CMAKE_SOURCE_DIR}/src/llvm_ext/target)
  set(made ${CMAKE_BINARY_DIR}/tables)
  file(GLOB_RECURSE descriptions CONFIGURE_DEPENDS ${source}/*.td)

  # LLVM's description of a target includes the intrinsics of all others. Empty files stand in for them.
  file(GLOB others RELATIVE ${LLVM_INCLUDE_DIRS} ${LLVM_INCLUDE_DIRS}/llvm/IR/Intrinsics?*.td)
  foreach(name ${others})
    file(CONFIGURE OUTPUT ${made}/empty/${name} CONTENT "")
  endforeach()

  file(MAKE_DIRECTORY ${made}/hsail)
  foreach(table register-info instr-info searchable-tables dag-isel)
    add_custom_command(OUTPUT ${made}/hsail/${table}.inc DEPENDS ${descriptions}
      COMMAND ${TBLGEN} --gen-${table} --write-if-changed -I ${made}/empty -I ${source} -I ${LLVM_INCLUDE_DIRS}
              ${source}/target.td -o ${made}/hsail/${table}.inc)
    target_sources(${room} PRIVATE ${made}/hsail/${table}.inc)
  endforeach()
  target_include_directories(${room} SYSTEM PRIVATE ${made})
endfunction()
