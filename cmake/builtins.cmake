# The built-in library. clang compiles each family of src/builtins, for each of its element types and both pointer
# widths, to a small module; a program of the build packs these into sources of the room llvm_ext.
find_program(KCL_CLANG clang-14 REQUIRED)

add_executable(kcl-pack-builtins src/builtins/pack/pack.cpp)
target_link_libraries(kcl-pack-builtins PRIVATE llvm)

set(builtins_folder ${CMAKE_SOURCE_DIR}/src/builtins)
# Inlining is left to the program's optimiser: the modules stay small, and quick to open.
set(builtins_flags -cl-std=CL1.2 -cl-no-stdinc -O2 -ffp-contract=off -fno-builtin -fno-jump-tables -fno-vectorize
  -fno-slp-vectorize -fno-inline-functions -Wall -Wno-unused-function -Werror -emit-llvm -c)
set(builtins_spir ${builtins_folder}/group_scratch.ll)
set(builtins_spir64 ${builtins_spir})
file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/builtins)

# kcl_builtins(FAMILIES file... [TYPES type...]): without types, a family is compiled once.
function(kcl_builtins)
  cmake_parse_arguments(PARSE_ARGV 0 the "" "" "FAMILIES;TYPES")
  if(NOT the_TYPES)
    set(the_TYPES void)
  endif()
  foreach(target spir spir64)
    foreach(family ${the_FAMILIES})
      get_filename_component(name ${family} NAME)
      foreach(type ${the_TYPES})
        set(module ${CMAKE_BINARY_DIR}/builtins/${name}.${type}.${target}.bc)
        add_custom_command(OUTPUT ${module}
          COMMAND ${KCL_CLANG} -target ${target} ${builtins_flags} -DT=${type} -MD -MF ${module}.d
                  ${builtins_folder}/${family}.cl -o ${module}
          DEPENDS ${builtins_folder}/${family}.cl DEPFILE ${module}.d VERBATIM)
        list(APPEND builtins_${target} ${module})
      endforeach()
    endforeach()
    set(builtins_${target} ${builtins_${target}} PARENT_SCOPE)
  endforeach()
endfunction()

set(integers char uchar short ushort int uint long ulong)
kcl_builtins(FAMILIES work_items fences images media half_loads runtime)
kcl_builtins(FAMILIES conversions selections loads_stores async_copies TYPES ${integers} float double)
kcl_builtins(FAMILIES integer TYPES ${integers})
kcl_builtins(FAMILIES atomics collectives TYPES int uint long ulong float double)
kcl_builtins(TYPES float double FAMILIES half_stores math/common math/erf math/exact math/exponentials math/gamma
  math/geometric math/hyperbolic math/inverse_trigonometry math/native math/powers math/relational math/remainders
  math/trigonometry)

function(kcl_pack_builtins variable)
  set(source ${CMAKE_BINARY_DIR}/builtins/${variable}.cpp)
  add_custom_command(OUTPUT ${source} COMMAND kcl-pack-builtins ${source} ${variable} ${ARGN}
    DEPENDS kcl-pack-builtins ${ARGN} VERBATIM)
  set(KCL_BUILTINS_SOURCES ${KCL_BUILTINS_SOURCES} ${source} PARENT_SCOPE)
endfunction()
kcl_pack_builtins(kLibrary32 ${builtins_spir})
kcl_pack_builtins(kLibrary64 ${builtins_spir64})

add_library(builtins STATIC ${KCL_BUILTINS_SOURCES})
target_include_directories(builtins PRIVATE src)
