# The builds with sanitizers make everything, and headers and templates would take most of their time. So they compile
# several files of a folder as one. All other builds compile each file alone.
if(KCL_SANITIZE)
  find_package(Python3 REQUIRED COMPONENTS Interpreter)
  # Classes with bases in unnamed namespaces, such as tests with fixtures: gcc warns of them only in included files.
  add_compile_options($<$<COMPILE_LANG_AND_ID:CXX,GNU>:-Wno-subobject-linkage>)
endif()

# kcl_join(VARIABLE NAME): puts the joined files, which lie in a folder of that name, into a list of sources, in place
# of those that they include.
function(kcl_join variable name)
  if(KCL_SANITIZE)
    execute_process(COMMAND ${Python3_EXECUTABLE} ${CMAKE_SOURCE_DIR}/cmake/join.py ${CMAKE_BINARY_DIR}/joined/${name}
      ${${variable}} OUTPUT_VARIABLE sources OUTPUT_STRIP_TRAILING_WHITESPACE COMMAND_ERROR_IS_FATAL ANY)
    string(REPLACE "\n" ";" sources "${sources}")
    set(${variable} ${sources} PARENT_SCOPE)
  endif()
endfunction()
